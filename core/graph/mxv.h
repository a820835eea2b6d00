// Serial kernels of a sparse matrix times a dense vector, on a range of rows or of columns.
#pragma once

#include <cstdint>

#include "common/builds.h"
#include "common/splits.h"
#include "core/graph/semiring.h"

namespace ozr::kernel {

// The value of one stored entry times its vector entry; by structure alone the matrix value is not read.
template <class Semiring, bool valued, class Out>
constexpr auto mxv_term(const Out* values, int64_t entry, Out x) {
  if constexpr (valued) return Semiring::term(values[entry], x);
  else return x;
}

// How the terms of a row are made and combined. Sums of min-plus need not be kept within 32 bits one by one.
template <class Semiring, class Out, bool valued>
struct InRows : Semiring {
  using Sum = Out;
};
template <class Out>
struct InRows<MinPlus, Out, true> : WideMinPlus {
  using Sum = int64_t;
};

// `ahead` asks for entries of x so many entries of A before they are needed.
template <class Semiring, class Out, class P, class I, bool valued, bool accumulate, int ahead>
void mxv_rows(int64_t first, int64_t end, Out* y, const P* row_ptr, const I* col_idx, const Out* values, const Out* x) {
  using Rows = InRows<Semiring, Out, valued>;
  using Sum = typename Rows::Sum;
  const auto combine_terms = [&](int64_t j, int64_t stop) {
    constexpr bool in_turn = std::is_same_v<Semiring, PlusTimes>;  // so that no sum waits for the last term
    Sum even = Semiring::template identity<Out>, odd = even;
    const auto combine = [&](Sum & result, int64_t entry) __attribute__((always_inline)) {
      if constexpr (ahead > 0) __builtin_prefetch(x + col_idx[entry + ahead]);
      result = Semiring::combine(result, Sum(mxv_term<Rows, valued>(values, entry, x[col_idx[entry]])));
    };
    if constexpr (!in_turn) {
      for (; j < stop; ++j) combine(even, j);
      return even;
    }
    for (; j + 4 <= stop; j += 4) combine(even, j), combine(odd, j + 1), combine(even, j + 2), combine(odd, j + 3);
    // Rows are of any length: without these hints the compiler takes what is left over for rare, and puts it far away.
    if (__builtin_expect_with_probability(j + 2 <= stop, true, 0.5)) combine(even, j), combine(odd, j + 1), j += 2;
    if (__builtin_expect_with_probability(j < stop, true, 0.5)) combine(even, j);
    return Semiring::combine(even, odd);
  };
  for (int64_t i = first; i < end; ++i) {
    int64_t j = row_ptr[i];
    const int64_t stop = row_ptr[i + 1];
    Sum result;
    if constexpr (std::is_same_v<Semiring, AnyTimes>) {
      result = combine_terms(j, std::min(stop, j + 1));
    } else if constexpr (std::is_integral_v<Sum>) {
      result = combine_terms(j, stop);
    } else {
      result = combine_terms(j, std::min(stop, j + most_terms));
      while (__builtin_expect((j += most_terms) < stop, false))
        result = Semiring::combine(result, combine_terms(j, std::min(stop, j + most_terms)));
    }
    if constexpr (accumulate) result = Semiring::combine(Sum(y[i]), result);
    if constexpr (!std::is_same_v<Sum, Out>) result = std::max<Sum>(result, std::numeric_limits<Out>::min());
    y[i] = static_cast<Out>(result);
  }
}

// y(i) for first <= i < end. `accumulate` combines it with the old y(i). `scattered` says that x is larger than the
// nearest caches: its entries lie anywhere, and are asked for as far as this range knows what comes.
template <class Semiring, class Out, class P, class I, bool valued, bool accumulate>
void mxv_rows(int64_t first, int64_t end, void* y_any, const void* row_ptr_any, const void* col_idx_any,
              const void* values_any, const void* x_any, bool scattered) {
  constexpr int ahead = 32;
  Out* y = static_cast<Out*>(y_any);
  const P* row_ptr = static_cast<const P*>(row_ptr_any);
  const I* col_idx = static_cast<const I*>(col_idx_any);
  const Out* values = static_cast<const Out*>(values_any);
  const Out* x = static_cast<const Out*>(x_any);
  int64_t known = first;
  if (scattered)
    for (known = end; known > first && int64_t{row_ptr[known]} + ahead > row_ptr[end];) --known;
  mxv_rows<Semiring, Out, P, I, valued, accumulate, ahead>(first, known, y, row_ptr, col_idx, values, x);
  mxv_rows<Semiring, Out, P, I, valued, accumulate, 0>(known, end, y, row_ptr, col_idx, values, x);
}

// Combines the columns first <= j < end into y, which holds all rows.
template <class Semiring, class Out, class P, class I, bool valued>
void mxv_columns(int64_t first, int64_t end, void* y_any, const void* col_ptr_any, const void* row_idx_any,
                 const void* values_any, const void* x_any, bool) {
  Out* y = static_cast<Out*>(y_any);
  const P* col_ptr = static_cast<const P*>(col_ptr_any);
  const I* row_idx = static_cast<const I*>(row_idx_any);
  const Out* values = static_cast<const Out*>(values_any);
  const Out* x = static_cast<const Out*>(x_any);
  for (int64_t c = first; c < end; ++c)
    for (int64_t j = col_ptr[c]; j < col_ptr[c + 1]; ++j) {
      Out& sum = y[row_idx[j]];
      sum = Semiring::combine(sum, mxv_term<Semiring, valued>(values, j, x[c]));
    }
}

// Packs the values of the first `kept` rows with entries from row `first` on, and lists them.
// Nothing predicts which rows are empty: every row is written, and an empty one is overwritten by the next.
template <class Out, class P, class I>
void pack_rows(int64_t first, int64_t kept, const P* row_ptr, const Out* y, Out* packed, I* indices) {
  for (int64_t i = first, k = 0; k < kept; ++i) {
    packed[k] = y[i];
    indices[k] = static_cast<I>(i);
    k += row_ptr[i + 1] != row_ptr[i];
  }
}

// The rows from the first to the last one that have an entry in the columns first <= j < end.
template <class P, class I>
OZR_HOT Range rows_reached(int64_t first, int64_t end, const P* col_ptr, const I* row_idx, int64_t nrows) {
  constexpr int64_t piece = 4096;
  I low = std::numeric_limits<I>::max(), high = -1;
  for (int64_t j = col_ptr[first], stop = col_ptr[end]; j < stop; j += piece) {
    for (int64_t k = j; k < std::min(stop, j + piece); ++k)
      low = std::min(low, row_idx[k]), high = std::max(high, row_idx[k]);
    if (high - low > nrows / 2) return {0, nrows};
  }
  return high < 0 ? Range{} : Range{low, high - low + 1};
}

// Combines a thread's own result into the common one, for first <= i < end.
template <class Semiring, class Out>
void fold(int64_t first, int64_t end, const void* part_any, void* y_any) {
  const Out* part = static_cast<const Out*>(part_any);
  Out* y = static_cast<Out*>(y_any);
  for (int64_t i = first; i < end; ++i) y[i] = Semiring::combine(y[i], part[i]);
}

}  // namespace ozr::kernel
