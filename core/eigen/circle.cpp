// The contour solver for sparse matrices. Its filter is the integral of (z B - A)^-1 B along the circle over the
// interval, by Gauss points on the upper half; the lower half gives the conjugate.
#include <numbers>

#include "common/road.h"
#include "core/eigen/calls.h"
#include "core/eigen/dense.h"
#include "core/eigen/factors.h"
#include "core/eigen/iterate.h"
#include "platform/pages.h"

namespace ozr::contour {
namespace {

using namespace eigen;

constexpr int64_t most_points = 64;
constexpr int64_t unrefined_loops = 3;  // most searches end before the errors of the solves can matter

struct Node {
  cdouble z, weight;
};

// Point k of `count`: a root of the Legendre polynomial, by Newton's method.
Node gauss_node(int64_t k, int64_t count, double emin, double emax) {
  // The guess falls from near 1 towards -1 as k grows and lies close to the root with that number,
  // so that different k end at different roots.
  double x = std::cos(std::numbers::pi * (k + 0.75) / (count + 0.5)), slope = 1;
  for (int step = 0; step < 8; ++step) {
    double value = 1, before = 0;
    for (int64_t j = 1; j <= count; ++j)
      before = std::exchange(value, ((2 * j - 1) * x * value - (j - 1) * before) / j);
    // The recurrence has left the polynomial of degree `count` in `value` and the one below it in
    // `before`; both are needed for the derivative. The last slope also enters the weight.
    slope = count * (x * value - before) / (x * x - 1);
    x -= value / slope;
  }
  const cdouble spoke = std::polar((emax - emin) / 2, std::numbers::pi * (1 + x) / 2);
  // The 2 of the usual Gauss weight has cancelled against the scaling of the angle. One point
  // gives x = 0 and slope 1, hence z = middle + ir and weight ir for a circle of radius r.
  return {(emin + emax) / 2 + spoke, spoke / ((1 - x * x) * slope * slope)};
}

// The sparse handles and the direct solver have their own codes for lack of memory, so the caller
// passes the one that applies.
Info info_of(int error, int lack_of_memory) { return !error ? success : error == lack_of_memory ? no_memory : failed; }

// Products with blocks by rows. A missing matrix is the identity.
template <class T>
class Product {
 public:
  Info prepare(const Triangle<T>& a) {
    if (!a) return success;
    ozr_sparse_matrix_i8* made = nullptr;
    int64_t* const start = const_cast<int64_t*>(a.start);
    int status =
        With::create_csr(&made, 1, a.n, a.n, start, start + 1, const_cast<int64_t*>(a.index), const_cast<T*>(a.values));
    // Owned before the status is looked at, so that a later failure of the request or of the
    // optimization does not leak the handle.
    handle_.reset(made);
    if (!status)
      status = With::request(made, OZR_SPARSE_MM, OZR_SPARSE_PLAIN, upper, OZR_SPARSE_BY_ROWS, expected_calls);
    return info_of(status ? status : With::optimize(made), OZR_SPARSE_NO_MEMORY);
  }
  Info apply(int64_t n, int64_t m, const T* x, T* y) const {
    if (handle_)
      return info_of(With::mm(OZR_SPARSE_PLAIN, 1, handle_.get(), upper, OZR_SPARSE_BY_ROWS, x, m, m, 0, y, m),
                     OZR_SPARSE_NO_MEMORY);
    const int64_t elements = n * m;
    entry::copy(&elements, x, &unit, y, &unit);
    return success;
  }

 private:
  using With = Calls<T, int64_t>;
  static constexpr sparse::Descriptor upper{OZR_SPARSE_SYMMETRIC, OZR_SPARSE_UPPER, OZR_SPARSE_NON_UNIT};
  sparse::Owned<ozr_sparse_matrix_i8> handle_;
};

// The constructor places the points, prepare() gets memory and the one analysis, and only then may
// filter() run. Factors outlive a call of filter() as far as the slots allow, so later loops
// mostly just solve.
template <class T>
class Circle {
 public:
  Circle(const Triangle<T>& a, const Triangle<T>& b, const Search<T>& search)
      : a_(a), b_(b), search_(search), n_(search.n), m_(search.m0), count_(search.fpm[points]), factors_(count_) {
    for (int64_t k = 0; k < count_; ++k) nodes_[k] = gauss_node(k, count_, search.emin, search.emax);
  }

  Info prepare() {
    sum_ = WorkArray<T>(n_ * m_);
    solutions_ = WorkArray<Complex>(n_ * m_);
    if (!sum_ || !solutions_) return no_memory;
    if (const Info info = by_a_.prepare(a_)) return info;
    if (const Info info = by_b_.prepare(b_)) return info;
    if (const int error = analyse()) return info_of(error, OZR_SOLVER_NO_MEMORY);
    // Known only after the analysis. The 1 keeps the divisor from zero when the size is reported
    // as 0 MiB. With half the memory at 8 GiB and factors of 1 GiB it makes the quotient 7, not 8.
    const auto affordable = static_cast<int64_t>(platform::physical_memory() / 2) / (factors_.bytes_of_a_factor() + 1);
    slots_ = std::clamp<int64_t>(affordable, 1, count_);
    return success;
  }

  Info times_a(const T* x, T* y) const { return by_a_.apply(n_, m_, x, y); }
  Info times_b(const T* x, T* y) const { return by_b_.apply(n_, m_, x, y); }

  // Here `sum_` first holds B x by rows, then the sum by columns, while y keeps the right sides
  // until the last point is done. As x is read only by the first product, x and y may be the same
  // block.
  Info filter(const T* x, T* y) {
    if (const Info info = times_b(x, sum_.data())) return info;
    entry::omatcopy('C', 'T', m_, n_, T(1), sum_.data(), m_, y, n_);  // the solver takes columns
    std::fill_n(sum_.data(), n_ * m_, T(0));
    for (int64_t k = 0; k < count_; ++k)
      if (const int error = add_point(k, y)) return info_of(error, OZR_SOLVER_NO_MEMORY);
    entry::omatcopy('C', 'T', n_, m_, T(1), sum_.data(), n_, y, m_);
    return success;
  }

  // What filter() does to an eigenvector with eigenvalue e, up to the errors of the solves. With a
  // single point it is 1 in the middle of the interval and 1/2 at both ends.
  T filter_at(T e) const {
    double sum = 0;
    for (int64_t k = 0; k < count_; ++k) sum += (nodes_[k].weight / (nodes_[k].z - double{e})).real();
    return sum;
  }

 private:
  using Complex = std::complex<T>;

  // One analysis serves all points, since z changes the values but not the pattern.
  int analyse() {
    OwnedTriangle<Complex> shifted;
    return shift(a_, b_, Complex(nodes_[0].z), shifted) ? factors_.analyse(shifted.view()) : OZR_SOLVER_NO_MEMORY;
  }

  // The points beyond the slots share the last one.
  int64_t slot_of(int64_t k) const { return std::min(k, slots_ - 1); }

  // Leaves the factors of point k in its slot. Points must come in ascending order, because
  // `kept_` can only describe an unbroken run from the first.
  int factor(int64_t k) {
    if (k < kept_) return OZR_SOLVER_SUCCESS;
    OwnedTriangle<Complex> shifted;
    int error = OZR_SOLVER_NO_MEMORY;
    if (shift(a_, b_, Complex(nodes_[k].z), shifted)) error = factors_.factor(shifted.view(), slot_of(k));
    // Without memory, this slot is given up and the one before becomes the shared one, so its
    // point is no longer kept. If point 2 fails with 4 slots, 2 slots remain, only point 0 stays,
    // and point 2 overwrites slot 1. Slot 0 cannot be given up, which ends the recursion.
    if (error == OZR_SOLVER_NO_MEMORY && slot_of(k) > 0) {
      OZR_ROAD("contour.fewer_factors");
      slots_ = slot_of(k);
      kept_ = slots_ - 1;
      return factor(k);
    }
    // A point is kept only if no other will overwrite its slot. With 8 points and 7 slots, points
    // 0 to 5 stay, while 6 and 7 take turns in slot 6 and are factored again in every filter.
    if (k < slots_ - 1 || slots_ == count_) kept_ = k + 1;
    return error;
  }

  int add_point(int64_t k, const T* right_sides) {
    if (const int error = factor(k)) return error;
    const int64_t elements = n_ * m_, two = 2;
    // The solver overwrites its right sides, and the next point needs them again.
    std::copy_n(right_sides, elements, solutions_.data());
    const int error = factors_.solve(m_, solutions_.data(), search_.loop >= unrefined_loops, slot_of(k));
    if (error && error != OZR_SOLVER_POOR_SOLUTION) return error;  // the residuals will judge a poor one
    const T* const parts = reinterpret_cast<const T*>(solutions_.data());
    // The real part of weight times solution is Re w Re s - Im w Im s. Real and imaginary parts
    // alternate in memory, hence the stride of 2 and the start at `parts + 1`.
    const T of_real = nodes_[k].weight.real(), of_imaginary = -nodes_[k].weight.imag();
    entry::axpy(&elements, &of_real, parts, &two, sum_.data(), &unit);
    entry::axpy(&elements, &of_imaginary, parts + 1, &two, sum_.data(), &unit);
    return OZR_SOLVER_SUCCESS;
  }

  const Triangle<T> a_, b_;
  const Search<T>& search_;
  // `count_` must stay declared before `factors_`, whose number of slots is initialized from it.
  const int64_t n_, m_, count_;
  Node nodes_[most_points];
  Product<T> by_a_, by_b_;
  Factors<Complex> factors_;
  int64_t slots_ = 1, kept_ = 0;  // the factors of the first kept_ points stay
  WorkArray<T> sum_;
  WorkArray<Complex> solutions_;
};

template <class T>
int64_t solve(char uplo, const Triangle<T>& a, const Triangle<T>& b, Search<T>& s) {
  // Checked before a Circle exists, as its constructor already fills `nodes_`, which has room for
  // `most_points`. The negated comparison of the ends also refuses a NaN.
  const bool sizes_fit = s.m0 >= 1 && s.m0 <= s.n && s.fpm[points] >= 1 && s.fpm[points] <= most_points;
  if (uplo != 'U' || !sizes_fit || !(s.emin < s.emax)) return bad_input;
  Circle<T> circle(a, b, s);
  if (const Info info = circle.prepare()) return info;
  return iterate(s, circle);
}

}  // namespace
}  // namespace ozr::contour

// clang-format off
#define DEFINE(p, T)                                                                                                  \
  void ozr_feast_##p##feast_scsrgv(const char* uplo, ozr_in n, const T* a, ozr_in ia, ozr_in ja, const T* b,          \
                                   ozr_in ib, ozr_in jb, int64_t* fpm, T* worst, int64_t* loop, const T* emin,        \
                                   const T* emax, ozr_in m0, T* e, T* x, int64_t* m, T* res, int64_t* info) {         \
    ozr::contour::Search<T> s{*n, *m0, *emin, *emax, fpm, e, x, res};                                                 \
    *info = ozr::contour::solve<T>(*uplo, {*n, ia, ja, a}, {*n, ib, jb, b}, s);                                       \
    *worst = s.worst, *loop = s.loop, *m = s.found;                                                                   \
  }                                                                                                                   \
  void ozr_feast_##p##feast_scsrev(const char* uplo, ozr_in n, const T* a, ozr_in ia, ozr_in ja, int64_t* fpm,        \
                                   T* worst, int64_t* loop, const T* emin, const T* emax, ozr_in m0, T* e, T* x,      \
                                   int64_t* m, T* res, int64_t* info) {                                               \
    ozr_feast_##p##feast_scsrgv(uplo, n, a, ia, ja, nullptr, nullptr, nullptr, fpm, worst, loop, emin, emax, m0, e,   \
                                x, m, res, info);                                                                     \
  }
// The standard problem passes null arrays for B, which its Triangle reports as missing. Refused
// input still sets the worst residual, the loops and the number found, all to 0.
OZR_FOR_REAL(DEFINE)
// clang-format on
