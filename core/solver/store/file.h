// The file that holds a factor out of core. It has no name, so it goes away with its descriptor, also after a crash.
#pragma once

#include <cstdint>

#include "common/builds.h"

namespace ozr::solver {

class OZR_API ScratchFile {
 public:
  ScratchFile() = default;
  ScratchFile(const ScratchFile&) = delete;
  ScratchFile& operator=(const ScratchFile&) = delete;
  ~ScratchFile() { close(); }

  // Drops what it held and makes an empty file, for its owner only, in OZR_QUORBEX_FOLDER, else TMPDIR, else /tmp.
  // Room for so many bytes is reserved where the file system can, so that a full disk shows before the work begins.
  [[nodiscard]] bool open(int64_t bytes);
  void close();
  explicit operator bool() const { return descriptor_ >= 0; }

  // All of the bytes, or false. Any threads may call these at once for different parts of the file.
  [[nodiscard]] bool read(int64_t offset, void* to, int64_t bytes) const;
  [[nodiscard]] bool write(int64_t offset, const void* from, int64_t bytes) const;

 private:
  int descriptor_ = -1;
};

}  // namespace ozr::solver
