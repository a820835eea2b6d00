// Serial kernels of a sparse matrix times a dense vector, on a range of rows or of columns.
#pragma once

#include <cstdint>

#include "core/graph/semiring.h"

namespace ozr::kernel {

// The value of one stored entry times its vector entry; by structure alone the matrix value is not read.
template <class Semiring, class Out, bool valued, class V>
constexpr Out mxv_term(const V* values, int64_t entry, V x) {
  if constexpr (valued) return Semiring::term(convert<Out>(values[entry]), convert<Out>(x));
  else return convert<Out>(x);
}

// y(i) for first <= i < end. `accumulate` combines it with the old y(i).
template <class Semiring, class Out, class P, class I, class V, bool valued, bool accumulate>
void mxv_rows(int64_t first, int64_t end, void* y_any, const void* row_ptr_any, const void* col_idx_any,
              const void* values_any, const void* x_any) {
  Out* y = static_cast<Out*>(y_any);
  const P* row_ptr = static_cast<const P*>(row_ptr_any);
  const I* col_idx = static_cast<const I*>(col_idx_any);
  const V* values = static_cast<const V*>(values_any);
  const V* x = static_cast<const V*>(x_any);
  const auto term = [&](int64_t j) { return mxv_term<Semiring, Out, valued>(values, j, x[col_idx[j]]); };

  // The entries of x lie anywhere: ask for them some way ahead, as far as this range knows what comes.
  constexpr int64_t ahead = 32;
  const int64_t known = row_ptr[end] - ahead;

  const auto combine_terms = [&](int64_t j, int64_t stop) {
    Out result = Semiring::template identity<Out>;
    if (stop <= known)
      for (; j < stop; ++j) {
        __builtin_prefetch(x + col_idx[j + ahead]);
        result = Semiring::combine(result, term(j));
      }
    for (; j < stop; ++j) result = Semiring::combine(result, term(j));
    return result;
  };

  for (int64_t i = first; i < end; ++i) {
    int64_t j = row_ptr[i];
    const int64_t stop = row_ptr[i + 1];
    Out result;
    if constexpr (std::is_same_v<Semiring, AnyTimes>) {
      result = j < stop ? term(j) : Semiring::template identity<Out>;
    } else {
      result = combine_terms(j, std::min(stop, j + most_terms));
      while ((j += most_terms) < stop)
        result = Semiring::combine(result, combine_terms(j, std::min(stop, j + most_terms)));
    }
    y[i] = accumulate ? Semiring::combine(y[i], result) : result;
  }
}

// Combines the columns first <= j < end into y, which holds all rows.
template <class Semiring, class Out, class P, class I, class V, bool valued>
void mxv_columns(int64_t first, int64_t end, void* y_any, const void* col_ptr_any, const void* row_idx_any,
                 const void* values_any, const void* x_any) {
  Out* y = static_cast<Out*>(y_any);
  const P* col_ptr = static_cast<const P*>(col_ptr_any);
  const I* row_idx = static_cast<const I*>(row_idx_any);
  const V* values = static_cast<const V*>(values_any);
  const V* x = static_cast<const V*>(x_any);
  for (int64_t c = first; c < end; ++c)
    for (int64_t j = col_ptr[c]; j < col_ptr[c + 1]; ++j) {
      Out& sum = y[row_idx[j]];
      sum = Semiring::combine(sum, mxv_term<Semiring, Out, valued>(values, j, x[c]));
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

// Combines a thread's own result into the common one, for first <= i < end.
template <class Semiring, class Out>
void fold(int64_t first, int64_t end, const void* part_any, void* y_any) {
  const Out* part = static_cast<const Out*>(part_any);
  Out* y = static_cast<Out*>(y_any);
  for (int64_t i = first; i < end; ++i) y[i] = Semiring::combine(y[i], part[i]);
}

}  // namespace ozr::kernel
