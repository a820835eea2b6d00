// The dense dot product of sparse solvers: a piece a thread, added up in their order.
#include "common/work.h"
#include "sparse/defaults.h"
#include "sparse/kernels/row_products.h"
#include "sparse/row_teams.h"

namespace ozr::sparse {
namespace {

template <class T>
OZR_HOT T serial_dot(int64_t n, const T* x, const T* y) {
  constexpr int lanes = 128 / sizeof(T);  // sums of their own, so that the compiler may use vectors
  T sums[lanes] = {}, total = 0;
  int64_t i = 0;
  for (; i + lanes <= n; i += lanes)
    for (int k = 0; k < lanes; ++k) sums[k] += conjugate(x[i + k]) * y[i + k];
  for (; i < n; ++i) total += conjugate(x[i]) * y[i];
  for (const T sum : sums) total += sum;
  return total;
}

template <class T>
Sum<T> dot_of_piece(Range piece, const T* x, const T* y) {
  constexpr int64_t most = 1 << 13;  // terms that may be added up in single precision
  Sum<T> total = 0;
  for (int64_t i = piece.first; i < piece.end(); i += most)
    total += Sum<T>(serial_dot(std::min(most, piece.end() - i), x + i, y + i));
  return total;
}

template <class T>
int dot(int64_t n, const T* x, const T* y, T* result) {
  if (!result || (n != 0 && (!x || !y))) return OZR_SPARSE_NULL_ADDRESS;
  if (n < 0) return OZR_SPARSE_INVALID_VALUE;
  *result = dot_product(n, x, y);
  return OZR_SPARSE_SUCCESS;
}

}  // namespace

template <class T>
T dot_product(int64_t n, const T* x, const T* y) {
  const int64_t pieces = threads_for(n);
  const WorkArray<Sum<T>> sums = pieces > 1 ? WorkArray<Sum<T>>(pieces) : WorkArray<Sum<T>>();
  if (!sums) return static_cast<T>(dot_of_piece({0, n}, x, y));
  run_team(pieces, [&](Team team) {
    for (int64_t k = team.rank; k < pieces; k += team.size) sums[k] = dot_of_piece(last_takes_rest(n, pieces, k), x, y);
  });
  Sum<T> total = 0;
  for (int64_t k = 0; k < pieces; ++k) total += sums[k];
  return static_cast<T>(total);
}

#define INSTANTIATE(p, T) template T dot_product(int64_t, const T*, const T*);
OZR_FOR_ELEMENTS(INSTANTIATE)

#define EXPORT(w, p, T, I) OZR_EXPORT(int32_t, ozr_sparse_##p##_dot_##w, dot<T>, I, const T*, const T*, T*)
OZR_FOR_SPARSE(EXPORT)

}  // namespace ozr::sparse
