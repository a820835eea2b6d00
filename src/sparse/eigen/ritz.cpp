// The small eigenproblem of a Krylov basis.
#include "sparse/eigen/krylov.h"

namespace ozr::eigen {

template <class T>
int RitzPairs<T>::take(int64_t order) {
  if (size == order) return OZR_SPARSE_SUCCESS;
  vectors = WorkArray<T>(order * order);
  for (auto* line : {&values, &couplings}) *line = WorkArray<T>(order);
  if (!vectors || !values || !couplings) return OZR_SPARSE_NO_MEMORY;
  size = order;
  return OZR_SPARSE_SUCCESS;
}

template <class T>
int RitzPairs<T>::find(int64_t order, const T* h, bool largest) {
  const int64_t m = order;
  if (const int status = take(m)) return status;
  // Each column of h has m + 1 elements. The last row, which couples the basis to its next vector,
  // is left out of the square matrix.
  for (int64_t j = 0; j < m; ++j) std::copy_n(h + j * (m + 1), m, &vectors[j * m]);
  if (const int status = diagonalize(m, vectors.data(), values.data())) return status;
  for (int64_t j = 0; largest && j < m / 2; ++j) {
    std::swap(values[j], values[m - 1 - j]);
    std::swap_ranges(&vectors[j * m], &vectors[(j + 1) * m], &vectors[(m - 1 - j) * m]);
  }
  // The last element of h times the last component of each eigenvector. For m = 3 that element is
  // h[11], row 3 of column 2, counted from 0.
  for (int64_t j = 0; j < m; ++j) couplings[j] = h[(m + 1) * m - 1] * vectors[m - 1 + j * m];
  return OZR_SPARSE_SUCCESS;
}

// Few vectors come sooner from inverse iteration. It needs an h in one piece, as it is without multiple eigenvalues.
template <class T>
int RitzPairs<T>::find_outer(int64_t order, const T* h, bool largest, int64_t count) {
  const int64_t m = order;
  if (count > m / 4) return find(order, h, largest);
  const WorkArray<T> diagonal(m), beside(m), work(5 * m);
  const WorkArray<int64_t> block(m), integers(m), failures(m);
  if (!diagonal || !beside || !work || !block || !integers || !failures) return OZR_SPARSE_NO_MEMORY;
  if (const int status = take(m)) return status;
  bool in_one_piece = true;
  for (int64_t j = 0; j < m; ++j) {
    // The diagonal and the element below it are all that is read of h, which must therefore be
    // tridiagonal. Both are stored twice, because sterf overwrites its input and stein needs the
    // original.
    values[j] = diagonal[j] = h[j * (m + 2)];
    couplings[j] = beside[j] = h[j * (m + 2) + 1];
    // The last element beside the diagonal belongs to the next vector and may be 0 without
    // splitting the matrix.
    in_one_piece &= j + 1 == m || beside[j] != 0;
  }
  int64_t info = !in_one_piece;
  if (!info) entry::sterf(&m, values.data(), couplings.data(), &info);
  if (info) return find(order, h, largest);
  std::fill_n(block.data(), m, 1);
  // sterf sorts upwards, so the largest are at the end: for m = 28 and count = 3, places 25 to 27.
  T* const wanted = values.data() + (largest ? m - count : 0);
  entry::stein(&m, diagonal.data(), beside.data(), &count, wanted, block.data(), &m, vectors.data(), &m, work.data(),
               integers.data(), failures.data(), &info);
  if (info) return find(order, h, largest);
  // Those of neighbours lack some digits of their right angles, and of nothing else.
  for (int64_t j = 0; j < count; ++j) {
    T* const x = &vectors[j * m];
    for (int64_t i = 0; i < j; ++i) {
      const T overlap = -entry::dot(&m, &vectors[i * m], &unit, x, &unit);
      entry::axpy(&m, &overlap, &vectors[i * m], &unit, x, &unit);
    }
    const T inverse = 1 / entry::nrm2(&m, x, &unit);
    entry::scal(&m, &inverse, x, &unit);
  }
  // They were work space for sterf. Unlike find(), this way yields no couplings to estimate
  // residuals from.
  std::fill_n(couplings.data(), m, T(0));
  if (!largest) return OZR_SPARSE_SUCCESS;
  // All m values are reversed, but only the first count columns hold vectors, so these are
  // reversed among themselves to match.
  std::reverse(values.data(), values.data() + m);
  for (int64_t j = 0; j < count / 2; ++j)
    std::swap_ranges(&vectors[j * m], &vectors[(j + 1) * m], &vectors[(count - 1 - j) * m]);
  return OZR_SPARSE_SUCCESS;
}

template struct RitzPairs<float>;
template struct RitzPairs<double>;

}  // namespace ozr::eigen
