// What the fused drivers have in common: the record, its work block, and the way of vectors into the factor's order.
#pragma once

#include "common/meeting.h"
#include "core/solver/threaded/fused.h"
#include "solver/solve/sweeps.h"

namespace ozr::solver::fused {

using threaded::FusedArguments;

// Also makes the factor of the call the current one.
template <class I, class T>
SolverData<I>& record_of(const FusedArguments<I, T>& a) {
  auto& data = *static_cast<SolverData<I>*>(a.handle[threaded::record_word]);
  data.factor = data.fused.factors[*a.mnum - 1];
  return data;
}

// An analysis may have kept blocks, or found that B falls apart and needs no structure.
template <class I>
bool has_structure(const SolverData<I>& data) {
  return data.supernode_count > 0 && data.storage == Storage::scalar;
}

// The work block, in order: 24 integers of the core; a word for each supernode; counters; a slot for each thread;
// vectors for solutions; and the residuals and corrections of a refinement.
//
// It only grows, and each driver asks for the last part too: a refinement's vectors stay where they are in its solves.
template <class I, class T>
class WorkBlock {
 public:
  // By the tree there is a vector for each right side; else one for each thread that has any.
  WorkBlock(SolverData<I>& data, int64_t nrhs, bool by_tree) {
    const int64_t threads = data.fused.most_threads, vector = data.order * sizeof(T);
    counters_ = aligned((leading_words + data.supernode_count) * sizeof(I));
    vectors_ = aligned(counters_ + counter_bytes + slot_bytes * threads);
    residuals_ = vectors_ + vector * (by_tree ? nrhs : std::min(threads, nrhs));
    if (data.fused.work_block.at_least(data, residuals_ + 2 * vector * nrhs)) bytes_ = data.fused.work_block.data();
  }

  explicit operator bool() const { return bytes_ != nullptr; }
  I* supernode_words() const { return at<I>(0) + leading_words; }
  int64_t* counters() const { return at<int64_t>(counters_); }
  Meeting* meetings() const { return at<Meeting>(counters_ + counter_bytes); }
  T* vectors() const { return at<T>(vectors_); }
  T* residuals() const { return at<T>(residuals_); }

 private:
  static constexpr int64_t leading_words = 24, counter_bytes = 8192, slot_bytes = 160;
  static_assert(sizeof(Meeting) <= slot_bytes);

  static int64_t aligned(int64_t bytes) { return (bytes + 127) / 128 * 128; }
  template <class V>
  V* at(int64_t offset) const {
    return reinterpret_cast<V*>(bytes_ + offset);
  }

  std::byte* bytes_ = nullptr;
  int64_t counters_, vectors_, residuals_;
};

// Right sides meet the rows of the caller's matrix, and solutions its columns, or with `swapped` the other way round.
// What passes between stages is only permuted as B is.
template <class I, class T>
class RowMaps {
 public:
  RowMaps(const SolverData<I>& data, bool swapped, Steps steps) : n_(data.order), perm_(data.new_to_old.data()) {
    const FusedData<I>& f = data.fused;
    const Side rows{f.row_perm, f.scaling ? f.scaling + n_ : nullptr}, columns{nullptr, f.scaling};
    if (steps.forward) in_ = swapped ? columns : rows;
    if (steps.backward) out_ = swapped ? rows : columns;
    if (!f.row_perm) in_.scales = nullptr;
  }

  // Both move these rows of the factor's order, in so many columns.
  void gather(const T* b, T* x, Range rows, int64_t columns) const {
    for (; columns > 0; --columns, b += n_, x += n_)
      for (int64_t j = rows.first; j < rows.end(); ++j) {
        const int64_t i = in_.row(perm_[j] - 1);
        x[j] = in_.scaled(b[i], i);
      }
  }
  void scatter(const T* x, T* to, Range rows, int64_t columns) const {
    for (; columns > 0; --columns, x += n_, to += n_)
      for (int64_t j = rows.first; j < rows.end(); ++j) {
        const int64_t i = out_.row(perm_[j] - 1);
        to[i] = out_.scaled(x[j], i);
      }
  }

 private:
  struct Side {
    const I* perm = nullptr;
    const double* scales = nullptr;

    int64_t row(int64_t i) const { return perm ? perm[i] - 1 : i; }
    T scaled(T value, int64_t i) const { return scales ? value * scales[i] : value; }
  };

  int64_t n_;
  const I* perm_;
  Side in_, out_;
};

}  // namespace ozr::solver::fused

// X(index, element), for explicit instantiations
#define OZR_FOR_FUSED(X) X(int32_t, double) X(int64_t, double) X(int32_t, cdouble) X(int64_t, cdouble)
