// What a sparse handle owns: arrays and records from the core's allocator. Nothing throws; test what you take.
#pragma once

#include <memory>

#include "common/array.h"

namespace ozr::sparse {

// The base of all records. An analysis derives its own, in its own folder, and hangs it into a Slot.
struct Record {
  virtual ~Record() = default;
  static void* operator new(size_t bytes) noexcept { return ozr_serv_malloc(bytes, 128); }
  static void operator delete(void* block) noexcept { ozr_serv_free(block); }
};

template <class R>
using Owned = std::unique_ptr<R>;

// Null without memory.
template <class R>
Owned<R> make() {
  return Owned<R>(new R());
}

// The place of a record whose type only its maker knows. Put in finished records only: what is there counts as built.
class Slot {
 public:
  void operator=(Owned<Record> record) { record_ = std::move(record); }
  explicit operator bool() const { return record_ != nullptr; }
  template <class R>
  R* as() const {
    return static_cast<R*>(record_.get());
  }

 private:
  Owned<Record> record_;
};

}  // namespace ozr::sparse
