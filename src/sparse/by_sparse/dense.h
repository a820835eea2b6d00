// A dense result, as lines that lie ld apart: its rows, or its columns.
#pragma once

#include <algorithm>

#include "common/splits.h"

namespace ozr::sparse {

template <class T>
struct DenseResult {
  T* c;
  int64_t ld;
  bool by_columns;
  T alpha, beta;

  T* line(int64_t i) const { return c + i * ld; }
  void apply_beta(int64_t i, Range part) const {
    T* const x = line(i) + part.first;
    if (beta == T(0)) std::fill_n(x, part.count, T(0));
    else if (beta != T(1)) std::transform(x, x + part.count, x, [factor = beta](T v) { return factor * v; });
  }
};

}  // namespace ozr::sparse
