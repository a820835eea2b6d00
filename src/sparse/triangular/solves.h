// The procedures that the analyses of triangular solves install.
#pragma once

#include "core/sparse/plan.h"

namespace ozr::sparse {

template <class T, class I>
struct Solves {
  // CSR and BSR, also with many right-hand sides by columns.
  static int diagonal(const Means<T, I>& means, const Call<T>& call);
  static int sequential(const Means<T, I>& means, const Call<T>& call);
  static int by_levels(const Means<T, I>& means, const Call<T>& call);
  static int by_schedule(const Means<T, I>& means, const Call<T>& call);
};

}  // namespace ozr::sparse
