// The small eigenproblem of a Krylov basis.
#include "core/lapack/kernels.h"
#include "sparse/eigen/krylov.h"

namespace ozr::eigen {

template <class T>
int RitzPairs<T>::find(int64_t order, const T* h, bool symmetric, bool largest) {
  const int64_t m = order;
  if (size != m) {
    for (auto* square : {&s, &q, &y}) *square = WorkArray<T>(square != &y || !symmetric ? m * m : 0);
    for (auto* line : {&values, &imaginary, &estimates}) *line = WorkArray<T>(m);
    if (!s || !q || !y || !values || !imaginary || !estimates) return OZR_SPARSE_NO_MEMORY;
    size = m;
  }
  for (int64_t j = 0; j < m; ++j) std::copy_n(h + j * (m + 1), m, symmetric ? &q[j * m] : &s[j * m]);
  if (const int status = symmetric ? by_diagonal_form(largest) : by_schur_form(largest)) return status;

  const T coupling = h[(m + 1) * m - 1];
  for (int64_t j = 0; j < m; ++j) {
    const T last = symmetric ? q[m - 1 + j * m] : kernel::dot(&m, &q[m - 1], &m, &y[j * m], &unit);
    estimates[j] = std::abs(last) * coupling + std::abs(imaginary[j]);
  }
  return OZR_SPARSE_SUCCESS;
}

template <class T>
int RitzPairs<T>::by_diagonal_form(bool largest) {
  const int64_t m = size;
  if (const int status = diagonalize(m, q.data(), values.data())) return status;
  for (int64_t j = 0; largest && j < m / 2; ++j) {
    std::swap(values[j], values[m - 1 - j]);
    std::swap_ranges(&q[j * m], &q[(j + 1) * m], &q[(m - 1 - j) * m]);
  }
  std::fill_n(imaginary.data(), m, T(0));
  std::fill_n(s.data(), m * m, T(0));
  for (int64_t j = 0; j < m; ++j) s[j + j * m] = values[j];
  return OZR_SPARSE_SUCCESS;
}

template <class T>
int RitzPairs<T>::by_schur_form(bool largest) {
  int status = with_workspace<T>([&](T* work, int64_t* room, int64_t* info) {
    int64_t sorted = 0;
    kernel::gees("V", "N", nullptr, &size, s.data(), &size, &sorted, values.data(), imaginary.data(), q.data(), &size,
                 work, room, nullptr, info);
  });
  if (!status) status = sort_schur_form(largest);
  return status ? status : find_schur_eigenvectors();
}

// By real parts. Blocks that are too close to be exchanged stay as they are.
template <class T>
int RitzPairs<T>::sort_schur_form(bool largest) {
  const WorkArray<int64_t> leading(size);
  const WorkArray<T> work(size);
  if (!leading || !work) return OZR_SPARSE_NO_MEMORY;
  for (int64_t place = 0; place<size; place += imaginary[place]> 0 ? 2 : 1) {
    T *const first = &values[place], *const end = values.data() + size;
    const int64_t best = (largest ? std::max_element(first, end) : std::min_element(first, end)) - values.data();
    if (best == place) continue;
    for (int64_t j = 0; j < size; ++j) leading[j] = j < place || j == best;
    int64_t moved = 0, iwork = 0, info = 0;
    T unused = 0;
    kernel::trsen("N", "V", leading.data(), &size, s.data(), &size, q.data(), &size, values.data(), imaginary.data(),
                  &moved, &unused, &unused, work.data(), &size, &iwork, &unit, &info);
  }
  return OZR_SPARSE_SUCCESS;
}

// A complex pair gets the real and the imaginary part of its vector: rounding makes such pairs of a double eigenvalue.
template <class T>
int RitzPairs<T>::find_schur_eigenvectors() {
  const WorkArray<T> work(3 * size);
  if (!work) return OZR_SPARSE_NO_MEMORY;
  int64_t columns = 0, info = 0;
  kernel::trevc("R", "A", nullptr, &size, s.data(), &size, static_cast<T*>(nullptr), &unit, y.data(), &size, &size,
                &columns, work.data(), &info);
  for (int64_t j = 0; j < size; ++j) {
    const T inverse = 1 / kernel::nrm2(&size, &y[j * size], &unit);
    kernel::scal(&size, &inverse, &y[j * size], &unit);
  }
  return info == 0 ? OZR_SPARSE_SUCCESS : OZR_SPARSE_INTERNAL_ERROR;
}

template struct RitzPairs<float>;
template struct RitzPairs<double>;

}  // namespace ozr::eigen
