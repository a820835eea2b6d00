#include "platform/modules.h"

#include <dlfcn.h>

namespace ozr::platform {

std::string module_directory(const void* inside) {
  Dl_info found;
  if (!dladdr(inside, &found) || !found.dli_fname) return {};
  const std::string_view file = found.dli_fname;
  return std::string(file.substr(0, file.rfind('/') + 1));
}

std::vector<std::string> module_paths(std::string_view name, std::string_view directory) {
  // Where a module lies, seen from the library: two runtimes that programs may load late have folders of their own.
  struct Home {
    std::string_view prefix, folder;
  };
  static constexpr Home homes[] = {{"libozr_", ""}, {"libwvq.so", "../wvq/vc_mt/"}, {"libzarn5md.so", "../compiler/"}};
  std::vector<std::string> paths;
  if (directory.empty()) return paths;
  for (const Home& home : homes) {
    if (!name.starts_with(home.prefix)) continue;
    if (!home.folder.empty()) paths.push_back(std::string(directory).append(home.folder).append(name));
    paths.push_back(std::string(directory).append(name));
    break;
  }
  return paths;
}

void* load_module(const char* name, const void* inside) {
  for (const std::string& path : module_paths(name, module_directory(inside)))
    if (void* module = dlopen(path.c_str(), RTLD_LAZY)) return module;
  return dlopen(name, RTLD_LAZY);
}

void* module_around(const void* inside) {
  Dl_info found;
  return dladdr(inside, &found) ? dlopen(found.dli_fname, RTLD_LAZY | RTLD_NOLOAD) : nullptr;
}

void* module_symbol(void* module, const char* name) { return dlsym(module, name); }

}  // namespace ozr::platform
