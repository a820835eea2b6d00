/*
 * Finds and loads shared libraries by the place of the library that asks. load_module turns an
 * address inside that library into its folder, lets module_path build one candidate after another
 * until dlopen takes one, and falls back to the bare name. Paths are built in the caller's buffer,
 * without the heap.
 */
#include "platform/modules.h"

#include <dlfcn.h>

namespace ozr::platform {

std::string_view module_directory(const void* inside) {
  Dl_info found;
  if (!dladdr(inside, &found) || !found.dli_fname) return {};
  const std::string_view file = found.dli_fname;
  // Without a slash, npos + 1 wraps to 0 and the folder is empty.
  return file.substr(0, file.rfind('/') + 1);
}

bool module_path(std::string_view name, std::string_view directory, size_t place, ModulePath& path) {
  // Where a module lies, seen from the library: two runtimes that programs may load late have folders of their own.
  struct Home {
    std::string_view prefix, folder;
  };
  static constexpr Home homes[] = {{"libozr_", ""},
                                   {"libwvq.so", "../wvq/vc_mt/"},
                                   {"libwvq.so", ""},
                                   {"libzarn5md.so", "../compiler/"},
                                   {"libzarn5md.so", ""}};
  if (directory.empty()) return false;
  for (const Home& home : homes) {
    // Counts down over matching entries only: for libwvq.so, place 0 gives ../wvq/vc_mt/ and 1 the
    // asking library's own folder.
    if (!name.starts_with(home.prefix) || place-- > 0) continue;
    size_t length = 0;
    for (const std::string_view part : {directory, home.folder, name}) {
      // One byte must stay free for the closing zero.
      if (part.size() >= sizeof path - length) return false;
      length += part.copy(path + length, part.size());
    }
    path[length] = 0;
    return true;
  }
  return false;
}

void* load_module(const char* name, const void* inside) {
  const std::string_view directory = module_directory(inside);
  ModulePath path;
  for (size_t place = 0; module_path(name, directory, place, path); ++place)
    if (void* module = dlopen(path, RTLD_LAZY)) return module;
  return dlopen(name, RTLD_LAZY);
}

void* module_around(const void* inside) {
  Dl_info found;
  // RTLD_NOLOAD loads nothing new, but a handle it gives still counts as one more reference.
  return dladdr(inside, &found) ? dlopen(found.dli_fname, RTLD_LAZY | RTLD_NOLOAD) : nullptr;
}

void* module_symbol(void* module, const char* name) { return dlsym(module, name); }

}  // namespace ozr::platform
