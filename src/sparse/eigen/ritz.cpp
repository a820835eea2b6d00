// The small eigenproblem of a Krylov basis.
#include "sparse/eigen/krylov.h"

namespace ozr::eigen {

template <class T>
int RitzPairs<T>::find(int64_t order, const T* h, bool largest) {
  const int64_t m = order;
  if (size != m) {
    vectors = WorkArray<T>(m * m);
    for (auto* line : {&values, &couplings}) *line = WorkArray<T>(m);
    if (!vectors || !values || !couplings) return OZR_SPARSE_NO_MEMORY;
    size = m;
  }
  for (int64_t j = 0; j < m; ++j) std::copy_n(h + j * (m + 1), m, &vectors[j * m]);
  if (const int status = diagonalize(m, vectors.data(), values.data())) return status;
  for (int64_t j = 0; largest && j < m / 2; ++j) {
    std::swap(values[j], values[m - 1 - j]);
    std::swap_ranges(&vectors[j * m], &vectors[(j + 1) * m], &vectors[(m - 1 - j) * m]);
  }
  for (int64_t j = 0; j < m; ++j) couplings[j] = h[(m + 1) * m - 1] * vectors[m - 1 + j * m];
  return OZR_SPARSE_SUCCESS;
}

template struct RitzPairs<float>;
template struct RitzPairs<double>;

}  // namespace ozr::eigen
