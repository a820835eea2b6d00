// What a sparse handle owns: arrays and records from the core's allocator. Nothing throws; test what you take.
#pragma once

#include <memory>

#include "common/array.h"

namespace ozr::sparse {

// The base of all records.
struct Record {
  int owners = 0;  // Shared ones

  virtual ~Record() = default;
  static void* operator new(size_t bytes) noexcept { return ozr_serv_malloc(bytes, 128); }
  static void operator delete(void* block) noexcept { ozr_serv_free(block); }
};

template <class R>
using Owned = std::unique_ptr<R>;

// Null without memory.
template <class R, class... Arguments>
Owned<R> make(const Arguments&... arguments) {
  return Owned<R>(new R(arguments...));
}

// One of the owners of a record, whose type may be known by name only. The count needs no care: only calls that have a
// handle to themselves change it.
template <class R>
class Shared {
 public:
  Shared() = default;
  Shared(std::nullptr_t) {}
  Shared(Owned<R> record) : record_(record.release()) {
    if (record_) record_->owners = 1;
  }
  Shared(const Shared& other) : record_(other.record_) {
    if (record_) ++record_->owners;
  }
  Shared& operator=(Shared other) {
    std::swap(record_, other.record_);
    return *this;
  }
  ~Shared() {
    if (record_ && --record_->owners == 0) delete record_;
  }

  explicit operator bool() const { return record_ != nullptr; }
  bool alone() const { return record_ && record_->owners == 1; }
  bool operator==(const Shared&) const = default;
  R* get() const { return static_cast<R*>(record_); }
  R& operator*() const { return *get(); }
  R* operator->() const { return get(); }

 private:
  Record* record_ = nullptr;
};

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
