// Shared libraries at run time: the product's own are looked for beside the library that asks.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace ozr::platform {

// The folder of the library that holds this address, with its last slash; empty when unknown.
std::string module_directory(const void* inside);

// Where to look for a library of the product, best place first. Nothing for other libraries.
std::vector<std::string> module_paths(std::string_view name, std::string_view directory);

// Tries those places, then the system's own search. Null when there is no such library.
void* load_module(const char* name, const void* inside);

// The loaded library that holds this address, under whatever name it was installed.
void* module_around(const void* inside);

void* module_symbol(void* module, const char* name);

}  // namespace ozr::platform
