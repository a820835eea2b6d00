// A communicator with typed operations and 64-bit counts. Without MPI it is this process alone, and they are copies.
//
// Operations block, and are called from the user's thread only. Buffers may be null where nothing is read or written,
// and so may the counts and starts of a gather or scatter off its root. A rank that fails must still meet the others:
// call agree() after each group of allocations, before the collective stage that needs them.
#pragma once

#include <optional>
#include <utility>

#include "common/builds.h"
#include "common/splits.h"
#include "core/cluster/mpi_module.h"

namespace ozr::cluster {

template <class T>
constexpr Type type_of() {
  static_assert(sizeof(T) >= 4);
  if constexpr (std::is_integral_v<T>) return sizeof(T) == 4 ? Type::int32 : Type::int64;
  else if constexpr (is_complex<T>) return sizeof(T) == 8 ? Type::complex8 : Type::complex16;
  else return sizeof(T) == 4 ? Type::real4 : Type::real8;
}

// An array of any element type.
struct Buffer {
  void* data;
  Type type;

  template <class T>
  Buffer(const T* values) : data(const_cast<T*>(values)), type(type_of<T>()) {}
  Buffer(const void* values, Type of) : data(const_cast<void*>(values)), type(of) {}
  int64_t element_bytes() const {
    return type == Type::complex16 ? 16 : type == Type::int32 || type == Type::real4 ? 4 : 8;
  }
  Buffer operator+(int64_t count) const {
    return {count ? static_cast<char*>(data) + count * element_bytes() : data, type};
  }
};

// A count or a start for each rank, from an array of either width.
class PerRank {
 public:
  PerRank(std::nullptr_t = nullptr) {}
  PerRank(const int32_t* values) : narrow_(values) {}
  PerRank(const int64_t* values) : wide_(values) {}
  int64_t operator[](int rank) const { return narrow_ ? narrow_[rank] : wide_[rank]; }

 private:
  const int32_t* narrow_ = nullptr;
  const int64_t* wide_ = nullptr;
};

class OwnedComm;

class OZR_API Comm {
 public:
  static constexpr int64_t one_process = -1;  // as a number

  Comm() = default;
  // The user's Fortran handle; null is this process alone. Nothing if the module is missing or MPI isn't running.
  static std::optional<Comm> of_caller(const int32_t* comm);
  // Drivers pass communicators as numbers: the Fortran handle plus 1, since 0 means none.
  static Comm of_number(int64_t number);
  int64_t number() const { return module_ ? int64_t{handle_} + 1 : one_process; }

  int rank() const { return rank_; }
  int size() const { return size_; }
  bool root() const { return rank_ == 0; }

  // The ranks of each colour, which is not negative, by key and then in their old order.
  OwnedComm split(int colour, int key = 0) const;
  // The same ranks, with messages that never meet those of the original.
  OwnedComm duplicate() const;

  // For all ranks the status of the lowest one whose status is not 0. A rank on which MPI has failed since the last
  // question counts as one without memory, as nothing else lets MPI fail here.
  int agree(int status) const;
  bool agree_on_success(bool succeeded) const { return agree(!succeeded) == 0; }
  void barrier() const;

  // At the root `from` may be `to`.
  void broadcast(Buffer data, int64_t count, int root = 0) const;
  void reduce(Buffer from, Buffer to, int64_t count, int root = 0, Reduction how = Reduction::sum) const;
  void all_reduce(Buffer from, Buffer to, int64_t count, Reduction how = Reduction::sum) const {
    reduce(from, to, count, nobody, how);
  }
  template <class T>
  T all_reduce(T value, Reduction how = Reduction::sum) const {
    all_reduce(&value, &value, 1, how);
    return value;
  }

  void send(Buffer data, int64_t count, int destination, int tag) const;
  void receive(Buffer data, int64_t count, int source, int tag) const;

  // `count` elements from each rank, or for each.
  void all_gather(Buffer from, Buffer to, int64_t count) const;
  void all_to_all(Buffer from, Buffer to, int64_t count) const;
  void gather(Buffer from, int64_t count, Buffer to, PerRank counts, PerRank starts, int root = 0) const;
  void scatter(Buffer from, PerRank counts, PerRank starts, Buffer to, int64_t count, int root = 0) const;
  void all_to_all(Buffer from, PerRank sent, PerRank sent_starts, Buffer to, PerRank received,
                  PerRank received_starts) const;

  // Longer messages go in pieces, and so do sums, of which MPI keeps copies. Tests lower it.
  int64_t longest_message = int64_t{1} << 26;

 private:
  friend class OwnedComm;
  Comm(const MpiModule* module, int32_t handle);
  void release();
  void exchange(Buffer from, int64_t sent, int destination, Buffer to, int64_t received, int source, int tag) const;
  template <class Body>
  void for_each_shift(Body body) const;

  const MpiModule* module_ = nullptr;
  int32_t handle_ = 0;
  int rank_ = 0, size_ = 1;
};

// Neighbouring ranks of a communicator that exchange messages without having one of their own.
class OZR_API Neighbours {
 public:
  Neighbours(const Comm& comm, Range ranks) : comm_(comm), ranks_(ranks) {}
  int rank() const { return comm_.rank() - ranks_.first; }
  int size() const { return ranks_.count; }
  void send(Buffer data, int64_t count, int destination, int tag) const {
    comm_.send(data, count, ranks_.first + destination, tag);
  }
  void receive(Buffer data, int64_t count, int source, int tag) const {
    comm_.receive(data, count, ranks_.first + source, tag);
  }
  void broadcast(Buffer data, int64_t count, int root, int tag) const;

 private:
  const Comm& comm_;
  const Range ranks_;
};

// Frees its communicator, which all its ranks must do in the same order.
class OwnedComm : public Comm {
 public:
  OwnedComm() = default;
  explicit OwnedComm(Comm comm) : Comm(comm) {}
  OwnedComm(OwnedComm&& other) noexcept : Comm(other.give_up()) {}
  OwnedComm& operator=(OwnedComm&& other) noexcept {
    std::swap<Comm>(*this, other);
    return *this;
  }
  ~OwnedComm() { release(); }
  Comm give_up() { return std::exchange<Comm>(*this, Comm()); }
};

}  // namespace ozr::cluster
