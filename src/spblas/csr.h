// Matrices in compressed rows: the entries of row i lie at pntrb[i]-pntrb[0] .. pntre[i]-pntrb[0], so the arrays of a
// block of rows can be passed as they are.
#pragma once

#include "common/any_index.h"
#include "common/vectors.h"
#include "spblas/line_shares.h"
#include "spblas/shape.h"

namespace ozr::spblas {

// I is the type of the indices, or AnyIndex.
template <class T, class I>
class Csr : public Shape {
  using Index = std::conditional_t<std::is_same_v<I, AnyIndex>, AnyIndex, const I*>;

 public:
  static constexpr bool line_is_row = true;

  Csr(Code code, int64_t rows, int64_t columns, int base, const T* val, const I* indx, const I* pntrb, const I* pntre)
      : Shape(code, rows, columns),
        joined_(pntre == pntrb + 1),
        base_(base),
        val_(val),
        indx_(indx),
        pntrb_(pntrb),
        pntre_(pntre) {
    if (order_ == 0 || !pntrb) return;
    // So that pointers are positions: short rows notice each instruction. A matrix without entries may have no arrays.
    if (val) val_ -= pntrb[0];
    if (indx) indx_ -= pntrb[0];
  }

  Csr<T, AnyIndex> of_any_index() const { return Csr<T, AnyIndex>(*this); }
  template <class F>
  OZR_INLINE void with_true_index(F f) const requires(std::is_same_v<I, AnyIndex>) {
    indx_.is_wide() ? f(Csr<T, int64_t>(*this)) : f(Csr<T, int32_t>(*this));
  }

  int64_t lines() const { return order_; }
  int64_t stored() const {  // the last row may lie first
    return order_ > 0 ? std::max<int64_t>(pntre_[order_ - 1] - pntrb_[0], 0) : 0;
  }
  int64_t row(int64_t line) const { return line; }
  bool is_empty(int64_t line) const { return pntre_[line] <= pntrb_[line]; }

  template <class F>
  OZR_INLINE void entries(int64_t line, F f) const {
    // Two loops, not a test for each index: the processor would learn fewer entries by heart.
    if constexpr (std::is_same_v<I, AnyIndex>)
      return with_true_index([&](const auto& a) __attribute__((always_inline)) { a.entries(line, f); });
    const int64_t end = pntre_[line];
    // Short rows leave the processor too little room to run ahead of memory by itself.
    __builtin_prefetch(val_ + end + ahead);
    __builtin_prefetch(indx_ + (end + ahead));
    for (int64_t p = pntrb_[line]; p < end; ++p) {
      if constexpr (sizeof(T) == 4) asm("" : "+r"(p));  // one index to count up, not a pointer for each array
      f(indx_[p] - base_, val_[p]);
    }
  }

  // For loops that write all over memory: calls f(stored index, value). Among their misses the processor no longer
  // sees that the entries lie in a row, so every line of them is asked for.
  template <class F>
  void stored_entries(int64_t line, F f) const {
    const int64_t end = pntre_[line];
    int64_t p = pntrb_[line];
    for (; p + 4 <= end; p += 4) {
      __builtin_prefetch(val_ + p + ahead);
      __builtin_prefetch(indx_ + (p + ahead));
      f(indx_[p], val_[p]), f(indx_[p + 1], val_[p + 1]), f(indx_[p + 2], val_[p + 2]), f(indx_[p + 3], val_[p + 3]);
    }
    for (; p < end; ++p) f(indx_[p], val_[p]);
  }

  // Whether lines are short and of lengths that follow no pattern, more than all threads can learn.
  bool is_ragged(int64_t columns) const {
    constexpr int64_t learned = 56000;  // lines and entries, as each decides on a jump
    const int64_t most_entries = columns > 1 ? 2 : 3;
    const int64_t all = order_ + stored();
    return joined_ && all >= learned && stored() <= most_entries * order_ &&
           all >= learned * ozr_serv_get_max_threads() &&
           lengths_surprise(order_, [this](int64_t line) { return pntre_[line] - pntrb_[line]; });
  }
  // Calls f(line, column, value) for the entries of up to `ragged_run` lines, in one loop for all.
  static constexpr int64_t ragged_run = 256;
  template <class F>
  OZR_INLINE void ragged_entries(Range lines, F f) const {
    constexpr int64_t usual = 8, most = 4 * ragged_run;
    const int64_t first = pntrb_[lines.first], count = pntre_[lines.end() - 1] - first;
    if (count > most) {
      for (int64_t i = lines.first; i < lines.end(); ++i)
        for (int64_t p = pntrb_[i]; p < pntre_[i]; ++p) f(i, indx_[p] - base_, val_[p]);
      return;
    }
    uint16_t line_of[most + usual];  // of each entry: what a line writes too much, the next one sets right
    for (int64_t i = 0; i < lines.count; ++i) {
      const int64_t start = pntrb_[lines.first + i] - first, length = pntre_[lines.first + i] - first - start;
      std::fill_n(line_of + start, usual, static_cast<uint16_t>(i));
      if (length > usual) [[unlikely]]
        std::fill_n(line_of + start, length, static_cast<uint16_t>(i));
    }
    const T* const val = val_ + first;
    for (int64_t p = 0; p < count; ++p) f(lines.first + line_of[p], indx_[first + p] - base_, val[p]);
  }

  int64_t base() const { return base_; }
  // For solves: f(stored index, value) for the entries of a line on one side of the diagonal, and that itself, null if
  // it isn't stored. False if the line doesn't ascend, which f may have found out late.
  template <bool below, class F>
  OZR_INLINE bool ascending_entries(int64_t line, const T*& diagonal, F f) const {
    const int64_t end = pntre_[line], here = line + base_;
    int64_t p = pntrb_[line];
    if (below && p < end && indx_[end - 1] >= here)
      for (int64_t j; (j = indx_[p]) < here; ++p) f(j, val_[p]);
    else if (below)
      for (; p < end; ++p) {
        if (indx_[p] >= here) [[unlikely]]
          return false;
        f(indx_[p], val_[p]);
      }
    else
      while (p < end && indx_[p] < here) ++p;
    const bool stored = p < end && indx_[p] == here;
    diagonal = stored ? &val_[p++] : nullptr;
    bool ascends = true;
    if (below)
      for (; p < end; ++p) ascends &= indx_[p] > here;
    else
      for (const int64_t last = order_ + base_; p < end; ++p) {
        const int64_t j = indx_[p];
        if (j <= here || j >= last) [[unlikely]]
          return false;
        f(j, val_[p]);
      }
    return ascends;
  }
  // The same in two steps, where the diagonal has to be known first.
  OZR_INLINE bool find_side(bool below, int64_t line, const T*& diagonal, Range& side) const {
    using Number = std::conditional_t<std::is_same_v<I, AnyIndex>, int64_t, I>;
    const int64_t first = pntrb_[line], end = pntre_[line];
    const auto own = static_cast<Number>(line + base_), last = static_cast<Number>(order_ - 1 + base_);
    const bool ends_here = below && first < end && indx_[end - 1] <= own;
    int64_t p = first;
    Number wrong = 0;
    if (ends_here) {
      p = end - (indx_[end - 1] == own);
      for (int64_t k = first; k < p; ++k) wrong |= own - 1 - indx_[k];
    } else {
      while (p < end && indx_[p] < own) ++p;
    }
    const bool stored = p < end && indx_[p] == own;
    diagonal = stored ? &val_[p] : nullptr;
    side = below ? Range{first, p - first} : Range{p + stored, end - p - stored};
    for (int64_t k = p + stored; k < end; ++k) wrong |= (indx_[k] - own - 1) | (below ? 0 : last - indx_[k]);
    return wrong >= 0;
  }
  template <class F>
  OZR_INLINE void stored_entries(Range places, F f) const {
    for (int64_t p = places.first; p < places.end(); ++p) f(indx_[p], val_[p]);
  }

  // Whether some of these lines are long. Short rows would notice a look at each, so where they lie one after the
  // other, many are looked at together.
  bool has_long(Range lines) const {
    const int64_t step = joined_ ? 64 : 1;
    for (int64_t i = lines.first; i < lines.end(); i += step) {
      const int64_t end = std::min(i + step, lines.end());
      if (pntre_[end - 1] - pntrb_[i] > piece)
        for (int64_t line = i; line < end; ++line)
          if (pntre_[line] - pntrb_[line] > piece) return true;
    }
    return false;
  }
  template <class F>
  void split_long(Range lines, F f) const requires(std::is_same_v<I, AnyIndex>) {
    with_true_index([&](const auto& a) {
      a.split_long(lines, [&](const auto& some, Range rows, bool goes_on) { f(Csr(some), rows, goes_on); });
    });
  }
  template <class F>
  void split_long(Range lines, F f) const {
    int64_t first = lines.first;
    for (int64_t i = first; i < lines.end(); ++i) {
      const int64_t begin = pntrb_[i], end = pntre_[i];
      if (end - begin <= piece) continue;
      f(*this, {first, i - first}, false);
      first = i + 1;
      for (int64_t p = begin; p < end; p += piece) {
        const I ends[] = {static_cast<I>(p), static_cast<I>(std::min(p + piece, end))};
        Csr some = *this;
        some.pntrb_ = ends - i;
        some.pntre_ = ends + 1 - i;
        f(some, {i, 1}, p > begin);
      }
    }
    f(*this, {first, lines.end() - first}, false);
  }

  // The rows of one thread: by work where the rows lie one after the other, else by number.
  Range cut(int64_t threads, int64_t rank) const {
    const int64_t first = row_at(threads, rank);
    return {first, row_at(threads, rank + 1) - first};
  }

  Range reach(Range lines, bool own, bool mirrored) const {
    Range columns{0, 0};
    const int64_t step = joined_ ? lines.count : 1;
    for (int64_t i = lines.first; i < lines.end() && mirrored; i += step) {
      const int64_t first = pntrb_[i];
      columns = hull(columns, range_of(AnyIndex(indx_), first, pntre_[i + step - 1] - first));
    }
    columns.first -= columns.empty() ? 0 : base_;
    return own ? hull(lines, columns) : columns;
  }

  // Grows with the work up to the cores of one processor, stays there for a while, and then goes on more slowly.
  int64_t worth_by_columns(int64_t columns) const {
    const double work = static_cast<double>(columns) * std::max<int64_t>(stored(), 1);
    const double cores = ozr_serv_get_ncorespercpu();
    const double worth = work < 400 * cores ? work * 0.0025 : work < 10000 * cores ? cores : work * 0.0002;
    return static_cast<int64_t>(std::clamp<double>(worth, 1, INT32_MAX));
  }

 private:
  template <class, class>
  friend class Csr;
  template <class J>
  explicit Csr(const Csr<T, J>& a)
      : Shape(a),
        joined_(a.joined_),
        base_(a.base_),
        val_(a.val_),
        indx_(a.indx_),
        pntrb_(a.pntrb_),
        pntre_(a.pntre_) {}

  static constexpr int64_t ahead = 256, piece = 4096;

  int64_t row_at(int64_t threads, int64_t rank) const {
    if (rank == threads || order_ == 0 || !joined_) return rank * order_ / threads;
    return line_at_share(order_, rank, threads, [&](int64_t row) { return pntrb_[row] - pntrb_[0]; });
  }

  bool joined_;  // each row ends where the next one starts
  int64_t base_;
  const T* val_;
  Index indx_, pntrb_, pntre_;
};

}  // namespace ozr::spblas
