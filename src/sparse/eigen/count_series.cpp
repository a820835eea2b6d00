/*
 * Turns moments into an estimated eigenvalue count as a function of the point, and finds the
 * points where it meets a target. expand comes first, as it makes the coefficients that everything
 * else reads. find looks for the crossing on a grid from one Fourier transform, then bisect
 * narrows it with count_at; subdivide needs bisect alone.
 */
#include "sparse/eigen/count_series.h"

#include "ozr/fft.h"

namespace ozr::eigen {
namespace {

constexpr double quarter_turn = 1.57079632675;
constexpr int most_halvings = 64;  // no double can tell the ends apart after that

// Works in place. A failed step skips the ones after it, and the plan is freed either way.
int transform(int64_t length, bool forward, cdouble* x) {
  ozr_fft* fft = nullptr;
  int status = ozr_fft_create(&fft, OZR_FFT_COMPLEX, OZR_FFT_DOUBLE, 1, &length);
  if (!status) status = ozr_fft_commit(fft);
  if (!status) status = forward ? ozr_fft_forward(fft, x, x) : ozr_fft_backward(fft, x, x);
  ozr_fft_free(fft);
  return !status ? OZR_SPARSE_SUCCESS : status == OZR_FFT_NO_MEMORY ? OZR_SPARSE_NO_MEMORY : OZR_SPARSE_INTERNAL_ERROR;
}

}  // namespace

int CountSeries::expand(int64_t terms, const double* moments) {
  // Later terms are built from earlier ones, so a value that overflowed shows in the last moment
  // too.
  if (!std::isfinite(moments[terms - 1])) return OZR_SPARSE_INTERNAL_ERROR;
  coefficients_ = WorkArray<cdouble>(terms);
  if (!coefficients_) return OZR_SPARSE_NO_MEMORY;
  terms_ = terms;
  const double from = largest_ ? 0 : quarter_turn, to = from + quarter_turn;
  coefficients_[0] = moments[0] / 2;
  for (int64_t k = 1; k < terms; ++k) {
    // The real part of this times e^(-ikt) is sin k(to + t) - sin k(from + t): the same window,
    // moved by t. count_at relies on that.
    const cdouble window(std::sin(k * to) - std::sin(k * from), std::cos(k * to) - std::cos(k * from));
    coefficients_[k] = window * (moments[k] / (k * quarter_turn));
  }
  return OZR_SPARSE_SUCCESS;
}

double CountSeries::count_at(double x) const {
  const double turn = domain_.angle(x) - quarter_turn;
  double sum = 0;
  for (int64_t k = 0; k < terms_; ++k) sum += (coefficients_[k] * std::polar(1.0, -k * turn)).real();
  return sum;
}

// Point 0 is the wanted end, point terms_ the other one.
double CountSeries::grid_point(int64_t j) const {
  const double angle = quarter_turn * (1 + static_cast<double>(largest_ ? j : -j) / terms_);
  return domain_.center() + domain_.half_width() * std::cos(angle);
}

int CountSeries::find(int64_t target, double& point) const {
  const WorkArray<cdouble> counts(4 * terms_);
  if (!counts) return OZR_SPARSE_NO_MEMORY;
  // With the zeros the transform has 4 terms_ points, of which the search reads the first terms_.
  // Its direction follows the sign of grid_point's step.
  std::fill_n(std::copy_n(coefficients_.data(), terms_, counts.data()), 3 * terms_, cdouble(0));
  if (const int status = transform(4 * terms_, largest_, counts.data())) return status;
  // Goes down from the far end, so an early ripple doesn't count: 0 2 6 4 9 with target 5 stops at
  // the 4, and the crossing lies between the last two points.
  int64_t j = terms_ - 1;
  while (j >= 0 && counts[j].real() >= target) --j;
  // A cluster at the very end is over the target everywhere.
  point = j < 0 ? grid_point(1) : bisect(grid_point(j), grid_point(j + 1), target);
  return OZR_SPARSE_SUCCESS;
}

double CountSeries::bisect(double outer, double inner, int64_t target) const {
  // Counts are cut to whole numbers, so 5.9 still meets a target of 5. outer is the end with the
  // smaller count.
  if (std::trunc(count_at(inner)) <= target) return inner;
  double middle = inner;
  for (int step = 0; step < most_halvings; ++step) {
    middle = (outer + inner) / 2;
    const double count = std::trunc(count_at(middle));
    if (count == target) break;
    (count > target ? inner : outer) = middle;
  }
  return middle;
}

void CountSeries::subdivide(int64_t count, int64_t pieces, double* ends) const {
  // The caller sets ends[0] and ends[pieces]. 10 eigenvalues in 3 pieces make each = 3: the
  // targets are 7 and 4 counted from the top, or 3 and 6 from the bottom, and either way the
  // pieces hold 3, 3 and 4.
  const int64_t each = count / pieces;
  for (int64_t i = 1; i < pieces; ++i)
    ends[i] =
        largest_ ? bisect(ends[pieces], ends[i - 1], count - i * each) : bisect(ends[i - 1], ends[pieces], i * each);
}

}  // namespace ozr::eigen
