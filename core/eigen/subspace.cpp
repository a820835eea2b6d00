// The contour solver's iteration, by reverse communication. The request that was just served says where it stands:
//
//   start -> apply_filter -> multiply_by_a -> multiply_by_b -> evaluate_filter -> apply_filter ...
#include "core/eigen/contour.h"
#include "core/eigen/dense.h"
#include "ozr/transpose.h"

namespace ozr::contour {
namespace {

using namespace eigen;

// A block by rows is, to the BLAS, its m0 x n transpose.
template <class T>
struct Subspace : Search<T> {
  using Search<T>::n, Search<T>::m0, Search<T>::values, Search<T>::residuals, Search<T>::fpm, Search<T>::loop;
  T *work, *spare, *aq, *sq;  // spare: two blocks
  const T* filter_values;
  int64_t info = success;

  // Takes the request that the caller has just answered, does the work its answer allows, and
  // names the next one. An unknown number ends with bad_input.
  Request serve(int64_t served) {
    switch (served) {
      case start: return begin();
      case apply_filter: return after_filter();
      case multiply_by_a: project(aq, spare); return multiply_by_b;
      case multiply_by_b: project(sq, spare + n * m0); return after_products();
      case evaluate_filter: return apply_filter;
      default: return end(bad_input);
    }
  }

 private:
  T* q() const { return this->vectors; }
  bool inside(int64_t j) const { return values[j] >= this->emin && values[j] <= this->emax; }
  bool converged(int64_t j) const {
    return residuals[j] < tolerance_of(fpm[std::is_same_v<T, float> ? single_digits : double_digits]);
  }
  Request end(Info how) {
    info = how;
    return done;
  }
  Request fail(int status) { return end(status == OZR_SPARSE_NO_MEMORY ? no_memory : failed); }

  // The negated comparison also rejects NaN bounds. The random start goes to `work`, because the
  // filter reads there and writes to `vectors`.
  Request begin() {
    if (m0 < 1 || m0 > n || !(this->emin < this->emax)) return end(bad_input);
    loop = this->found = 0;
    fpm[block_first] = 1;
    fpm[block_count] = m0;
    Random{}.fill(n * m0, work);
    return apply_filter;
  }

  Request after_filter() {
    // The first filter pass had random input, with no values to judge. Later, `work` still holds
    // the Ritz vectors as they went into the filter, and q() what came out.
    if (loop > 0) {
      // Vectors from both sides of the interval can mix to a Ritz value inside. The filter shows them up.
      const WorkArray<double> before = lengths(work), after = lengths(q());
      if (!before || !after) return end(no_memory);
      // The filter multiplies an eigenvector by its value at the eigenvalue: with length 2 and
      // filter value 0.5, about 1 comes out. A mixture from outside shrinks more, and below 0.25 *
      // 0.5 * 2 = 0.25 it no longer counts, unless it has converged.
      const auto genuine = [&](int64_t j) {
        return inside(j) && (converged(j) || !(after[j] < 0.25 * filter_values[j] * before[j]));
      };
      if (finish(genuine)) return done;
      // `work` still holds the Ritz vectors that go with the values and residuals, so a stop here
      // leaves results that match.
      if (loop >= fpm[most_loops]) return end(not_converged);
    }
    const int status = orthonormalize();
    return status ? fail(status) : multiply_by_a;
  }

  Request after_products() {
    if (const int status = rayleigh_ritz()) return fail(status);
    ++loop;
    // In sorted order, first and last inside mean that all m0 are, and the interval may hold more.
    // With m0 == n there can't be more.
    if (m0 < n && inside(0) && inside(m0 - 1)) return end(subspace_too_small);
    // A spurious value inside still counts here, and its residual keeps the loop going. The next
    // filter pass can rule it out, for which the filter is needed at the new values.
    return finish([&](int64_t j) { return inside(j); }) ? done : evaluate_filter;
  }

  // By reflections: the filtered vectors can be all but dependent.
  int orthonormalize() {
    // `aq` and `spare` are free at this point: the next products fill them anew.
    T* const tau = aq;
    entry::omatcopy('C', 'T', m0, n, T(1), q(), m0, spare, n);
    int status = with_workspace<T>([&](T* w, auto... rest) { entry::geqrf(&n, &m0, spare, &n, tau, w, rest...); });
    if (status) return status;
    status = with_workspace<T>([&](T* w, auto... rest) { entry::orgqr(&n, &m0, &m0, spare, &n, tau, w, rest...); });
    entry::omatcopy('C', 'T', n, m0, T(1), spare, n, q(), m0);
    return status;
  }

  // For blocks stored as m0 x n, q() times the transpose of `work` is the projection. The product
  // itself is kept, since `work` is soon overwritten and the residuals need it.
  void project(T* small, T* kept) {
    const int64_t elements = n * m0;
    multiply("NT", m0, m0, n, q(), m0, work, m0, small, m0);
    entry::copy(&elements, work, &unit, kept, &unit);
  }

  // Leaves the Ritz vectors in `work`.
  int rayleigh_ritz() {
    const T one = 1;
    int64_t error = 0;
    // The basis is orthonormal, but not with respect to B, so the small problem is a generalized
    // one. With sq = L L^T it becomes that of L^-1 aq L^-T, and the trsm below turns its
    // eigenvectors y into L^-T y. Fails if sq isn't positive definite.
    entry::potrf("L", &m0, sq, &m0, &error);
    if (error) return OZR_SPARSE_INTERNAL_ERROR;
    entry::sygst(&unit, "L", &m0, aq, &m0, sq, &m0, &error);
    if (!std::all_of(aq, aq + m0 * m0, [](T v) { return std::isfinite(v); })) return OZR_SPARSE_INTERNAL_ERROR;
    if (const int status = diagonalize(m0, aq, values)) return status;
    entry::trsm("L", "L", "T", "N", &m0, &m0, &one, sq, &m0, aq, &m0);
    const auto rotate = [&](const T* from, T* to) { multiply("TN", m0, n, m0, aq, m0, from, m0, to, m0); };
    // The order matters: each target after the first is the source that the step before has
    // finished with. In the end q() holds A times the Ritz vectors, and `spare` B times them.
    rotate(q(), work);
    rotate(spare, q());
    rotate(spare + n * m0, spare);
    return measure(q(), spare);
  }

  int measure(const T* ax, const T* bx) {
    const WorkArray<double> length = lengths(bx);
    if (!length) return OZR_SPARSE_NO_MEMORY;
    std::fill_n(residuals, m0, T(0));
    for (int64_t row = 0; row < n * m0; row += m0)
      for (int64_t j = 0; j < m0; ++j)
        residuals[j] = worse(residuals[j], std::abs(ax[row + j] - values[j] * bx[row + j]));
    // For an interval from -2 to 5 this is 5. It can't be zero, as emin < emax leaves one of them
    // nonzero.
    const double scale = fpm[absolute] ? 1 : std::max(std::abs(this->emin), std::abs(this->emax));
    for (int64_t j = 0; j < m0; ++j) residuals[j] /= length[j] * scale;
    return OZR_SPARSE_SUCCESS;
  }

  // Sums in double, where the squares of large floats don't overflow. The result is empty when
  // memory runs out, so callers must test it.
  WorkArray<double> lengths(const T* block) const {
    WorkArray<double> sums(m0);
    if (!sums) return sums;
    std::fill_n(sums.data(), m0, 0.0);
    for (int64_t row = 0; row < n * m0; row += m0)
      for (int64_t j = 0; j < m0; ++j) sums[j] += double{block[row + j]} * block[row + j];
    for (int64_t j = 0; j < m0; ++j) sums[j] = std::sqrt(sums[j]);
    return sums;
  }

  // If all pairs that count have converged, moves them to the front.
  template <class Counts>
  bool finish(Counts counts) {
    int64_t count = 0;
    bool all = true;
    this->worst = 0;
    for (int64_t j = 0; j < m0; ++j) {
      if (!counts(j)) continue;
      ++count;
      all &= converged(j);
      this->worst = worse(this->worst, residuals[j]);
    }
    this->found = count;
    if (!all || (count == 0 && loop < 2)) return false;  // one pass proves no interval empty
    // `place` never passes j, so counts(j) still finds pair j at its first index, where its filter
    // value and lengths are. If pairs 1 and 3 of four count, the order becomes 1, 3, 2, 0.
    for (int64_t j = 0, place = 0; j < m0; ++j) {
      if (!counts(j)) continue;
      std::swap(values[place], values[j]);
      std::swap(residuals[place], residuals[j]);
      if (place != j) entry::swap(&n, work + place, &m0, work + j, &m0);
      ++place;
    }
    return true;
  }
};

}  // namespace
}  // namespace ozr::contour

using namespace ozr::contour;

// Entries not set here stay zero, among them `absolute`, so by default residuals are relative to
// the bound of larger magnitude.
void ozr_feast_feastinit(int64_t* fpm) {
  std::fill_n(fpm, words, 0);
  fpm[points] = 16;
  fpm[double_digits] = 12;
  fpm[single_digits] = 5;
  fpm[most_loops] = 20;
}

// clang-format off
#define DEFINE(p, T)                                                                                                  \
  void ozr_feast_##p##feast_srci_pfilter(int64_t* job, ozr_in n, std::complex<T>*, T* work, std::complex<T>* workc,   \
                                         T* aq, T* sq, int64_t* fpm, T* worst, int64_t* loop, const T* emin,          \
                                         const T* emax, ozr_in m0, T* e, T* q, int64_t* m, T* res, int64_t* info,     \
                                         T* filter_values) {                                                          \
    Subspace<T> s{{*n, *m0, *emin, *emax, fpm, e, q, res, *m, *loop, *worst},                                         \
                  work, reinterpret_cast<T*>(workc), aq, sq, filter_values};                                          \
    *job = s.serve(*job);                                                                                             \
    *worst = s.worst, *loop = s.loop, *m = s.found, *info = s.info;                                                   \
  }
// The object lives for one call. The state lasts in the caller's variables and arrays, which must
// come back as they were, but for the answer. `workc` serves as 2 * n * m0 reals, the two blocks
// of `spare`.
OZR_FOR_REAL(DEFINE)
// clang-format on
