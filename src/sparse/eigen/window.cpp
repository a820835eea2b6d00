// Bounds of the spectrum by a few Krylov steps, the inner end by an estimated count, and then an exact count.
#include "sparse/eigen/window.h"

#include <limits>

#include "common/road.h"
#include "sparse/eigen/count_series.h"
#include "sparse/eigen/krylov.h"

namespace ozr::eigen {
namespace {

struct Rules {
  double widening;
  int64_t margin;  // the target is one in so many more than was asked for
  int64_t first_terms, last_terms, probes;
};
// By Kind.
constexpr Rules all_rules[] = {{1.1, 3, 1024, 4096, 100}, {1.05, 5, 128, 512, 100}, {1.001, 10, 512, 512, 50}};

constexpr int64_t bounding_steps = 100;

// Ritz values lie inside the spectrum, and the polynomials explode outside their domain: so add the residuals.
template <class T>
int find_bounds(Operator<T>& op, Window& window) {
  Krylov<T> basis(op, std::min(bounding_steps, op.order), {});
  RitzPairs<T> ritz;
  int status = basis.start();
  if (!status) status = basis.extend();
  if (!status) status = basis.find_ritz_pairs(false, 1, ritz);
  if (status) return status;
  const int64_t last = ritz.size - 1;
  Interval& bounds = window.spectrum;
  bounds = {ritz.values[0] - std::abs(double{ritz.couplings[0]}),
            ritz.values[last] + std::abs(double{ritz.couplings[last]})};
  window.is_blurred = basis.loses_digits();
  if (op.kind == Kind::gram) bounds.low = std::max(bounds.low, 0.0);
  const double rounding = 32 * std::numeric_limits<T>::epsilon() * std::abs(bounds.center());
  return bounds.half_width() > rounding ? OZR_SPARSE_SUCCESS : OZR_SPARSE_INTERNAL_ERROR;
}

template <class T>
class Finder {
 public:
  Finder(Operator<T>& op, const Triangles<T>& matrices, const Wish& wish, Window& window)
      : op_(op),
        matrices_(matrices),
        wish_(wish),
        window_(window),
        rules_(all_rules[static_cast<int>(op.kind)]),
        target_(std::min(wish.count + wish.count / rules_.margin, op.order)) {}

  int run() {
    if (const int status = find_bounds(op_, window_); status || window_.is_blurred) return status;
    OZR_ROAD("eigen.window");
    window_.search = window_.spectrum = window_.spectrum.widened(rules_.widening);
    Cut cut = whole();
    if (target_ < op_.order) {
      if (counted())
        if (const int status = count_below(matrices_, outer(), below_outer_)) return status;
      if (const int status = estimate(cut)) return status;
      if (counted() && !accepted(cut.count))
        if (const int status = bisect(cut)) return status;
    }
    (wish_.largest ? window_.search.low : window_.search.high) = cut.point;
    window_.count = cut.count;
    return counted() && target_ < op_.order ? approach(cut.point) : int{OZR_SPARSE_SUCCESS};
  }

 private:
  // An inner end of the window, and the eigenvalues from there to the outer one.
  struct Cut {
    double point;
    int64_t count;
  };
  Cut whole() const { return {wish_.largest ? window_.spectrum.low : window_.spectrum.high, op_.order}; }
  bool counted() const { return op_.kind != Kind::gram; }
  double outer() const { return wish_.largest ? window_.spectrum.high : window_.spectrum.low; }
  bool accepted(int64_t count) const {
    if (op_.kind == Kind::pencil) return count >= target_ && count - target_ < target_ / 2;
    return std::abs(count - target_) <= target_ / 3;
  }
  int count_up_to(double point, int64_t& count) const {
    const int status = count_below(matrices_, point, count);
    count = wish_.largest ? below_outer_ - count : count - below_outer_;
    return status;
  }

  int estimate(Cut& cut) const {
    CountSeries series(window_.spectrum, wish_.largest);
    Moments<T> probes(op_, series.domain(), rules_.probes);
    const WorkArray<double> moments(rules_.last_terms);
    if (!moments) return OZR_SPARSE_NO_MEMORY;
    cut.count = wish_.count;
    for (int64_t terms = rules_.first_terms; terms <= rules_.last_terms; terms *= 2) {
      int status = probes.extend(terms, moments.data());
      if (!status) status = series.expand(terms, moments.data());
      if (!status) status = series.find(target_, cut.point);
      if (!status && counted()) status = count_up_to(cut.point, cut.count);
      if (status || accepted(cut.count) || cut.count == 0) return status;  // empty: far below what terms can resolve
    }
    return OZR_SPARSE_SUCCESS;
  }

  // On exact counts, where the estimate is too blunt. A multiple eigenvalue draws the bracket onto itself, so of all
  // points with the same count the window keeps the first.
  int bisect(Cut& cut) const {
    OZR_ROAD("eigen.exact_bisection");
    double few = outer();
    if (cut.count < wish_.count) few = std::exchange(cut, whole()).point;
    double enough = cut.point;
    constexpr int most_halvings = 40;
    for (int step = 0; step < most_halvings && std::abs(enough - few) > rounding(); ++step) {
      if (cut.count <= target_ || accepted(cut.count)) break;
      const double middle = (few + enough) / 2;
      int64_t count = 0;
      if (const int status = count_up_to(middle, count)) return status;
      (count < wish_.count ? few : enough) = middle;
      if (count >= wish_.count && count < cut.count) cut = {middle, count};
    }
    return OZR_SPARSE_SUCCESS;
  }

  // Brings the outer end near the eigenvalues: beside an interval that is mostly empty, the filter couldn't tell those
  // inside from their neighbours outside.
  int approach(double inner) {
    double& end = wish_.largest ? window_.search.high : window_.search.low;
    while (std::abs(end - inner) > 4 * rounding()) {
      const double nearer = inner + (end - inner) / 4;
      int64_t count = 0;
      if (const int status = count_below(matrices_, nearer, count)) return status;
      if (count != below_outer_) break;
      end = nearer;
    }
    return OZR_SPARSE_SUCCESS;
  }
  double rounding() const {
    return 64 * std::numeric_limits<T>::epsilon() * (std::abs(outer()) + std::abs(whole().point));
  }

  Operator<T>& op_;
  const Triangles<T>& matrices_;
  const Wish& wish_;
  Window& window_;
  const Rules rules_;
  const int64_t target_;
  int64_t below_outer_ = 0;
};

}  // namespace

template <class T>
int count_below(const Triangles<T>& matrices, double point, int64_t& count) {
  OwnedTriangle<T> shifted;
  if (!shift(matrices.a, matrices.b, static_cast<T>(point), shifted)) return OZR_SPARSE_NO_MEMORY;
  Factors<T> factors;
  const int error = factors.analyse_and_factor(shifted.view());
  count = factors.positive_eigenvalues();
  return status_of_solver(error);
}

template <class T>
int find_window(Operator<T>& op, const Triangles<T>& matrices, const Wish& wish, Window& window) {
  return Finder<T>(op, matrices, wish, window).run();
}

#define INSTANTIATE(p, T)                                          \
  template int count_below(const Triangles<T>&, double, int64_t&); \
  template int find_window(Operator<T>&, const Triangles<T>&, const Wish&, Window&);
OZR_FOR_REAL(INSTANTIATE)

}  // namespace ozr::eigen
