// Shared libraries at run time: the product's own are looked for beside the library that asks.
#pragma once

#include <climits>
#include <cstddef>
#include <string_view>

namespace ozr::platform {

using ModulePath = char[PATH_MAX];

// The folder of the library that holds this address, with its last slash; empty when unknown.
std::string_view module_directory(const void* inside);

// Where to look for a library of the product, the best place first. False when there are no more, and for other
// libraries. Takes no memory: a program's first cluster call can come when that is used up.
bool module_path(std::string_view name, std::string_view directory, size_t place, ModulePath& path);

// Tries those places, then the system's own search. Null when there is no such library.
void* load_module(const char* name, const void* inside);

// The loaded library that holds this address, under whatever name it was installed.
void* module_around(const void* inside);

void* module_symbol(void* module, const char* name);

}  // namespace ozr::platform
