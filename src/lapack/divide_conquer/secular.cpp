// ?laed3, the second half of a merge: the eigenvalues that ?laed2 kept change to the roots of a secular
// equation. Threads share the roots, then the columns of the rank-one problem's eigenvectors; two matrix
// products lead back to the basis of the merged matrix.
#include "lapack/support.h"

namespace ozr::lapack {
namespace {

// w[i] *= q[i] / (poles[i] - pole)
template <class T>
OZR_HOT void multiply_ratios(int64_t count, const T* q, const T* poles, T pole, T* w) {
  for (int64_t i = 0; i < count; ++i) w[i] *= q[i] / (poles[i] - pole);
}
// Gives the squared length of v = w / q.
template <class T>
OZR_HOT T divide(int64_t count, const T* w, const T* q, T* v) {
  T sum = 0;
#pragma GCC ivdep
  for (int64_t i = 0; i < count; ++i) v[i] = w[i] / q[i];
  for (int64_t i = 0; i < count; ++i) sum += v[i] * v[i];
  return sum;
}

template <class T>
struct Secular {
  int64_t k;
  T* d;
  T* q;
  int64_t ldq;
  T rho;
  const T* poles;
  const int64_t* indx;
  T *w, *signs, *vectors;
  int64_t* status;

  // Root j, and in column j of q its distances from the poles.
  void find_roots(Range mine) const {
    for (int64_t j = mine.first; j < mine.end(); ++j) {
      const int64_t number = j + 1;
      kernel::laed4(&k, &number, poles, w, q + j * ldq, &rho, d + j, status + j);
    }
  }

  // The weights for which these roots are exact keep the eigenvectors orthogonal.
  void correct_weights(Range mine) const {
    T* const own = w + mine.first;
    std::copy_n(own, mine.count, signs + mine.first);
    for (int64_t i = mine.first; i < mine.end(); ++i) w[i] = q[i * (ldq + 1)];
    for (int64_t j = 0; j < k; ++j) {
      const T* const column = q + j * ldq;
      const auto multiply = [&](int64_t first, int64_t end) {
        if (first < end) multiply_ratios(end - first, column + first, poles + first, poles[j], w + first);
      };
      multiply(mine.first, std::min(mine.end(), j));
      multiply(std::max(mine.first, j + 1), mine.end());
    }
    for (int64_t i = mine.first; i < mine.end(); ++i) w[i] = std::copysign(std::sqrt(-w[i]), signs[i]);
  }

  void form_vectors(Range mine, T* v) const {
    const int64_t one = 1;
    for (int64_t j = mine.first; j < mine.end(); ++j) {
      T* const column = q + j * ldq;
      const T square = divide(k, w, column, v);
      const bool safe = square > std::numeric_limits<T>::min() / std::numeric_limits<T>::epsilon() &&
                        square < std::numeric_limits<T>::max();
      const T length = safe ? std::sqrt(square) : kernel::nrm2(&k, v, &one);
      for (int64_t i = 0; i < k; ++i) column[i] = v[indx[i] - 1] / length;
    }
  }
};

template <class T>
void laed3(ozr_in k, ozr_in n, ozr_in n1, T* d, T* q, ozr_in ldq, const T* rho, T* dlamda, const T* q2, ozr_in indx,
           ozr_in ctot, T* w, T* s, int64_t* info) {
  constexpr int64_t serial_up_to = sizeof(T) == 8 ? 400 : 1000;
  const int threads = *n > serial_up_to ? ozr_serv_get_max_threads() : 1;
  const auto serially = [&] { kernel::laed3(k, n, n1, d, q, ldq, rho, dlamda, q2, indx, ctot, w, s, info); };
  if (threads <= 1) return serially();
  *info = *k < 0 ? -1 : *n < *k ? -2 : *ldq < *n ? -6 : 0;
  if (rejected<T>("LAED3", *info) || *k == 0) return;
  const WorkArray<T> vectors(*k * threads);
  const WorkArray<int64_t> status(*k);
  if (!vectors || !status) return serially();
  OZR_ROAD("lapack.laed3");

  const Secular<T> secular{*k, d, q, *ldq, *rho, dlamda, indx, w, s, vectors.data(), status.data()};
  std::atomic<bool> failed{false};
  run_team(threads, [&](Team team) {
    const Range mine = block_split(*k, team.size, team.rank);
    secular.find_roots(mine);
    for (int64_t j = mine.first; j < mine.end(); ++j)
      if (status[j]) failed = true;
    team.barrier();
    if (failed || *k < 3) return;
    secular.correct_weights(mine);
    team.barrier();
    secular.form_vectors(mine, vectors.data() + team.rank * *k);
  });
  if (failed) {
    *info = *std::find_if(status.data(), status.data() + *k, [](int64_t code) { return code != 0; });
    return;
  }
  if (*k == 2)  // the vectors are there already
    for (int64_t j = 0; j < 2; ++j) {
      T* const column = q + j * *ldq;
      std::copy_n(column, 2, w);
      for (int64_t i = 0; i < 2; ++i) column[i] = w[indx[i] - 1];
    }

  const int64_t n2 = *n - *n1, n12 = ctot[0] + ctot[1], n23 = ctot[1] + ctot[2];
  const auto back = [&](int64_t rows, int64_t depth, const T* basis, const T* from, T* to) {
    const T zero = 0, one = 1;
    if (depth == 0) return entry::laset("A", &rows, k, &zero, &zero, to, ldq);
    entry::lacpy("A", &depth, k, from, ldq, s, &depth);
    entry::gemm("N", "N", &rows, k, &depth, &one, basis, &rows, s, &depth, &zero, to, ldq);
  };
  back(n2, n23, q2 + *n1 * n12, q + ctot[0], q + *n1);  // leaves the rows that the upper half needs
  back(*n1, n12, q2, q, q);
}

}  // namespace

#define EXPORT(p, T)                                                                                                \
  OZR_EXPORT(void, ozr_lapack_##p##laed3, laed3<T>, ozr_in, ozr_in, ozr_in, T*, T*, ozr_in, const T*, T*, const T*, \
             ozr_in, ozr_in, T*, T*, int64_t*)
OZR_FOR_REAL(EXPORT)

}  // namespace ozr::lapack
