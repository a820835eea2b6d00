// ?laed2, the first half of a merge: two eigensystems become one, up to a rank-one modification rho*z*z^T.
// Eigenvalues that it leaves where they are drop out; the eigenvectors of the others are packed for ?laed3.
// Looking for them is serial, moving the eigenvectors is not.
#include "core/blas/kernels.h"
#include "lapack/support.h"

namespace ozr::lapack {
namespace {

// Where a column has nonzeros: the halves of the matrix, or nowhere that matters because it has dropped out.
enum Kind : int64_t { upper = 1, both, lower, deflated };

template <class T>
struct Merge {  // indices count from 1 in all arrays
  int64_t n, n1;
  T* d;
  T* q;
  int64_t ldq;
  T rho, *z, tolerance;
  int64_t* indxp;  // kept columns from the front, deflated ones from the back
  int64_t* coltyp;

  T& eigenvalue(int64_t column) const { return d[column - 1]; }
  T& weight(int64_t column) const { return z[column - 1]; }
  int64_t& kind(int64_t column) const { return coltyp[column - 1]; }
  T* vector(int64_t column) const { return q + (column - 1) * ldq; }

  // Turns two columns so that the first one loses its weight, when their eigenvalues are close enough for
  // that.
  bool rotate_away(int64_t column, int64_t next) const {
    const T tau = std::hypot(weight(next), weight(column));
    const T c = weight(next) / tau, s = -weight(column) / tau, gap = eigenvalue(next) - eigenvalue(column);
    if (!(std::abs(gap * c * s) <= tolerance)) return false;
    weight(next) = tau;
    weight(column) = 0;
    if (kind(next) != kind(column)) kind(next) = both;
    const int64_t one = 1;
    entry::rot(&n, vector(column), &one, vector(next), &one, &c, &s);
    const T first = eigenvalue(column), second = eigenvalue(next);
    eigenvalue(column) = first * c * c + second * s * s;
    eigenvalue(next) = first * s * s + second * c * c;
    return true;
  }

  // Sorts the columns of `order`, which come with ascending eigenvalues, into kept and deflated ones. Gives
  // the number of kept ones, with their eigenvalues and weights.
  int64_t deflate(const int64_t* order, T* dlamda, T* w) const {
    int64_t kept = 0, back = n, pending = 0;
    const auto keep = [&](int64_t column) {
      dlamda[kept] = eigenvalue(column);
      w[kept] = weight(column);
      indxp[kept++] = column;
    };
    const auto drop = [&](int64_t column) {  // rotated eigenvalues may have moved past their neighbours
      kind(column) = deflated;
      int64_t place = --back;
      for (; place + 1 < n && eigenvalue(column) < eigenvalue(indxp[place + 1]); ++place)
        indxp[place] = indxp[place + 1];
      indxp[place] = column;
    };
    for (int64_t j = 0; j < n; ++j) {
      const int64_t next = order[j];
      if (rho * std::abs(weight(next)) <= tolerance) {
        kind(next) = deflated;
        indxp[--back] = next;
        continue;
      }
      if (pending) rotate_away(pending, next) ? drop(pending) : keep(pending);
      pending = next;
    }
    keep(pending);
    return kept;
  }
};

// Eigenvectors move to q2: the upper halves of kinds `upper` and `both`, the lower halves of `both` and
// `lower`, then whole deflated vectors.
template <class T>
struct Packing {
  int64_t n, n1, count[4];
  T* q2;

  int64_t first(int kind) const {  // place of the first column of a kind, from 0
    int64_t place = 0;
    for (int k = upper; k < kind; ++k) place += count[k - 1];
    return place;
  }
  T* lower_halves() const { return q2 + n1 * first(lower); }
  T* whole() const { return lower_halves() + (n - n1) * (count[both - 1] + count[lower - 1]); }

  void pack(int64_t place, const T* vector) const {
    const int64_t c1 = first(both), c2 = first(lower), c3 = first(deflated);
    if (place >= c3) {
      std::copy_n(vector, n, whole() + (place - c3) * n);
      return;
    }
    if (place < c2) std::copy_n(vector, n1, q2 + place * n1);
    if (place >= c1) std::copy_n(vector + n1, n - n1, lower_halves() + (place - c1) * (n - n1));
  }
};

template <class T>
void laed2(int64_t* k, ozr_in n, ozr_in n1, T* d, T* q, ozr_in ldq, int64_t* indxq, T* rho, T* z, T* dlamda, T* w,
           T* q2, int64_t* indx, int64_t* indxc, int64_t* indxp, int64_t* coltyp, int64_t* info) {
  constexpr int64_t serial_up_to = sizeof(T) == 8 ? 100 : 200;
  const int threads = *n > serial_up_to ? ozr_serv_get_max_threads() : 1;
  if (threads <= 1) {
    const WorkArray<int64_t> longer(*n + 1);  // the published kernel reads one element beyond indx
    int64_t* const order = longer ? longer.data() : indx;
    kernel::laed2(k, n, n1, d, q, ldq, indxq, rho, z, dlamda, w, q2, order, indxc, indxp, coltyp, info);
    if (longer && *info == 0) std::copy_n(order, *n, indx);
    return;
  }
  *info = *ldq < *n ? -6 : *n1 < 1 || *n1 > *n / 2 ? -3 : 0;
  if (rejected<T>("LAED2", *info)) return;
  OZR_ROAD("lapack.laed2");

  // Columns in the order of their eigenvalues, and z of unit length.
  const int64_t order = *n, n2 = order - *n1, one = 1;
  const T half = std::sqrt(T(0.5));
  for (int64_t i = 0; i < order; ++i) {
    if (i >= *n1) indxq[i] += *n1;
    z[i] *= i >= *n1 && *rho < 0 ? -half : half;
    dlamda[i] = d[indxq[i] - 1];
  }
  *rho = std::abs(2 * *rho);
  kernel::lamrg(n1, &n2, dlamda, &one, &one, indxc);
  for (int64_t i = 0; i < order; ++i) indx[i] = indxq[indxc[i] - 1];

  const T largest_z = std::abs(z[kernel::iamax(n, z, &one) - 1]);
  const T largest_d = std::abs(d[kernel::iamax(n, d, &one) - 1]);
  const T tolerance = 4 * std::numeric_limits<T>::epsilon() * std::max(largest_d, largest_z);
  if (*rho * largest_z <= tolerance) {  // nothing is left to do but to sort
    *k = 0;
    run_team(threads, [&](Team team) {
      const Range mine = block_split(order, team.size, team.rank);
      for (int64_t j = mine.first; j < mine.end(); ++j) {
        std::copy_n(q + (indx[j] - 1) * *ldq, order, q2 + j * order);
        dlamda[j] = d[indx[j] - 1];
      }
    });
    entry::lacpy("A", n, n, q2, n, q, ldq);
    std::copy_n(dlamda, order, d);
    return;
  }

  std::fill_n(coltyp, *n1, int64_t{upper});
  std::fill_n(coltyp + *n1, n2, int64_t{lower});
  const Merge<T> merge{order, *n1, d, q, *ldq, *rho, z, tolerance, indxp, coltyp};
  *k = merge.deflate(indx, dlamda, w);

  Packing<T> packing{order, *n1, {}, q2};
  for (int64_t j = 0; j < order; ++j) ++packing.count[coltyp[j] - 1];
  int64_t next[4];
  for (int kind = upper; kind <= deflated; ++kind) next[kind - 1] = packing.first(kind);
  for (int64_t j = 0; j < order; ++j) {
    const int64_t place = next[merge.kind(indxp[j]) - 1]++;
    indx[place] = indxp[j];
    indxc[place] = j + 1;
  }
  run_team(threads, [&](Team team) {
    const Range mine = block_split(order, team.size, team.rank);
    for (int64_t i = mine.first; i < mine.end(); ++i) {
      packing.pack(i, merge.vector(indx[i]));
      z[i] = merge.eigenvalue(indx[i]);
    }
  });
  const int64_t left = order - *k;
  entry::lacpy("A", n, &left, packing.whole(), n, q + *k * *ldq, ldq);
  std::copy_n(z + *k, left, d + *k);
  std::copy_n(packing.count, 4, coltyp);
}

}  // namespace

#define EXPORT(p, T)                                                                                                \
  OZR_EXPORT(void, ozr_lapack_##p##laed2, laed2<T>, int64_t*, ozr_in, ozr_in, T*, T*, ozr_in, int64_t*, T*, T*, T*, \
             T*, T*, int64_t*, int64_t*, int64_t*, int64_t*, int64_t*)
OZR_FOR_REAL(EXPORT)

}  // namespace ozr::lapack
