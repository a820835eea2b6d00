// The nameless file of a factor.
#include "core/solver/store/file.h"

#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>

namespace ozr::solver {
namespace {

// An empty variable counts as unset. In a program run with raised rights secure_getenv() gives
// null, so the folder is /tmp there.
const char* folder() {
  for (const char* variable : {"OZR_QUORBEX_FOLDER", "TMPDIR"})
    if (const char* value = secure_getenv(variable); value && *value) return value;
  return "/tmp";
}

int open_nameless(const char* folder) {
  if (const int file = ::open(folder, O_TMPFILE | O_EXCL | O_RDWR | O_CLOEXEC, 0600); file >= 0) return file;
  // Not every file system has files without a name.
  char path[PATH_MAX];
  // snprintf() gives the length it wanted, so PATH_MAX or more means that the path was cut short.
  if (std::snprintf(path, sizeof path, "%s/quorbex.XXXXXX", folder) >= PATH_MAX) return -1;
  const int file = mkostemp(path, O_CLOEXEC);
  // The descriptor keeps the file alive once its name is gone.
  if (file >= 0) unlink(path);
  return file;
}

// Writing beyond the limit on the size of files would end the process by a signal.
bool may_reach(int64_t end) {
  rlimit limit;
  return getrlimit(RLIMIT_FSIZE, &limit) != 0 || static_cast<uint64_t>(end) <= limit.rlim_cur;
}

// pread and pwrite may move fewer bytes than asked, so this goes on from where they stopped. A
// call broken by a signal is repeated; a move of 0 bytes, as at the end of the file, is a failure.
template <class Byte, class Transfer>
bool transfer_all(Transfer transfer, int file, int64_t offset, Byte* memory, int64_t bytes) {
  for (int64_t done = 0; done < bytes;) {
    const ssize_t moved = transfer(file, memory + done, bytes - done, offset + done);
    if (moved > 0) done += moved;
    else if (moved == 0 || errno != EINTR) return false;
  }
  return true;
}

}  // namespace

bool ScratchFile::open(int64_t bytes) {
  close();
  if (!may_reach(bytes)) return false;
  descriptor_ = open_nameless(folder());
  // The size stays 0, so reading a part not yet written fails. Errors other than lack of room are
  // passed over, since some file systems cannot reserve.
  if (descriptor_ >= 0 && bytes > 0 && fallocate(descriptor_, FALLOC_FL_KEEP_SIZE, 0, bytes) != 0 &&
      (errno == ENOSPC || errno == EDQUOT || errno == EFBIG))
    close();
  return descriptor_ >= 0;
}

void ScratchFile::close() {
  if (descriptor_ >= 0) ::close(descriptor_);
  descriptor_ = -1;
}

bool ScratchFile::read(int64_t offset, void* to, int64_t bytes) const {
  return transfer_all(pread, descriptor_, offset, static_cast<char*>(to), bytes);
}

bool ScratchFile::write(int64_t offset, const void* from, int64_t bytes) const {
  return may_reach(offset + bytes) && transfer_all(pwrite, descriptor_, offset, static_cast<const char*>(from), bytes);
}

}  // namespace ozr::solver
