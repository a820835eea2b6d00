// The dense steps of the sparse eigensolvers, with sizes by value. Results of type int are an ozr_sparse_status.
#pragma once

#include <algorithm>
#include <cmath>

#include "common/work.h"
#include "ozr/lapack.h"
#include "ozr/sparse.h"

namespace ozr::eigen {

inline constexpr int64_t unit = 1;

// What a residual must stay below.
inline double tolerance_of(int64_t digits) { return std::pow(10.0, 1.0 - static_cast<double>(digits)); }

// The larger one; unlike std::max it never loses a NaN.
inline double worse(double a, double b) { return a > b || std::isnan(a) ? a : b; }

// Runs routine(work, &lwork, &info) as a query, and then with the room that it asked for.
template <class T, class Routine>
int with_workspace(Routine routine) {
  T wish = 0;
  int64_t room = -1, info = 0;
  routine(&wish, &room, &info);
  room = static_cast<int64_t>(wish * 1.001) + 1;  // single precision rounds large numbers down
  const WorkArray<T> work(room);
  if (!work) return OZR_SPARSE_NO_MEMORY;
  routine(work.data(), &room, &info);
  return info == 0 ? OZR_SPARSE_SUCCESS : OZR_SPARSE_INTERNAL_ERROR;
}

// Replaces the lower triangle of a symmetric n x n matrix by its eigenvectors; the values ascend.
template <class T>
int diagonalize(int64_t n, T* a, T* values) {
  const int64_t integers = 3 + 5 * n;
  const WorkArray<int64_t> iwork(integers);
  if (!iwork) return OZR_SPARSE_NO_MEMORY;
  return with_workspace<T>([&](T* work, int64_t* room, int64_t* info) {
    entry::syevd("V", "L", &n, a, &n, values, work, room, iwork.data(), &integers, info);
  });
}

// C := op(A) op(B), with the two letters in `ops`.
template <class T>
void multiply(const char* ops, int64_t m, int64_t n, int64_t k, const T* a, int64_t lda, const T* b, int64_t ldb, T* c,
              int64_t ldc) {
  const T one = 1, zero = 0;
  entry::gemm(ops, ops + 1, &m, &n, &k, &one, a, &lda, b, &ldb, &zero, c, &ldc);
}

// Random numbers that are the same in every call of the library.
struct Random {
  enum Distribution { uniform = 2, normal = 3 };
  int64_t distribution = normal, seed[4] = {0, 0, 0, 1};

  template <class T>
  void fill(int64_t count, T* x) {
    entry::larnv(&distribution, seed, &count, x);
  }
};

}  // namespace ozr::eigen
