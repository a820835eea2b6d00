// The contour road: find a window at the wanted end, and let the core's contour solver find all eigenpairs in it.
#include <limits>

#include "common/road.h"
#include "core/eigen/iterate.h"
#include "core/service/service.h"
#include "sparse/eigen/row_sizes.h"
#include "sparse/eigen/window.h"

namespace ozr::eigen {
namespace {

constexpr int64_t default_terms = 1024;
constexpr int nothing_found = 1415;   // a message
constexpr int64_t small_order = 256;  // the whole space costs no more than a search that fails

// Singular values need no factorization: their filter is a polynomial.
template <class T>
struct GramProblem {
  Operator<T>& op;
  int64_t columns;
  PolynomialFilter<T> polynomial;

  static contour::Info info_of(int status) {
    return !status ? contour::success : status == OZR_SPARSE_NO_MEMORY ? contour::no_memory : contour::failed;
  }
  contour::Info times_a(const T* x, T* y) { return info_of(op.apply(x, y, columns)); }
  contour::Info times_b(const T* x, T* y) {
    std::copy_n(x, op.order * columns, y);
    return contour::success;
  }
  contour::Info filter(const T* x, T* y) { return info_of(polynomial.apply(x, y)); }
  T filter_at(T value) const { return polynomial.at(value); }
};

template <class T>
int64_t by_polynomial(Operator<T>& op, const Wish& wish, const Window& window, contour::Search<T>& s) {
  const Interval domain = window.spectrum.widened(1.001).doubled(true);
  GramProblem<T> problem{op, s.m0, {op, domain, window.search, wish.terms ? wish.terms : default_terms, s.m0}};
  s.fpm[contour::absolute] = wish.absolute;
  if (!problem.polynomial) return contour::no_memory;
  return contour::iterate(s, problem);
}

template <class T>
int64_t by_quadrature(const Triangles<T>& matrices, contour::Search<T>& s) {
  const auto& [a, b] = matrices;
  int64_t info = 0;
  const auto call = [&](auto entry, auto... second_matrix) {
    entry("U", &s.n, a.values, a.start, a.index, second_matrix..., s.fpm, &s.worst, &s.loop, &s.emin, &s.emax, &s.m0,
          s.values, s.vectors, &s.found, s.residuals, &info);
  };
  if (b) call(contour::Entries<T>::pencil, b.values, b.start, b.index);
  else call(contour::Entries<T>::standard);
  return info;
}

// No residual gets smaller than rounding lets it be; beside a tiny interval that can be too few digits.
template <class T>
int64_t digits_within_rounding(const Wish& wish, const Window& window, bool absolute) {
  const double rounding = 32 * std::numeric_limits<T>::epsilon() * window.spectrum.farthest();
  return std::min(wish.digits,
                  int64_t(std::floor(1 - std::log10(rounding / (absolute ? 1 : window.search.farthest())))));
}

// Gives a contour::Info.
template <class T>
int64_t search(Operator<T>& op, const Triangles<T>& matrices, const Wish& wish, const Window& window, int64_t subspace,
               Pairs<T>& pairs) {
  pairs = {};
  pairs = {0, WorkArray<T>(subspace), WorkArray<T>(subspace), WorkArray<T>(op.order * subspace), window.spectrum.high};
  if (!pairs.values || !pairs.residuals || !pairs.vectors) return contour::no_memory;
  int64_t fpm[contour::words];
  ozr_feast_feastinit(fpm);
  const int64_t digits = digits_within_rounding<T>(wish, window, wish.absolute && op.kind == Kind::gram);
  fpm[contour::double_digits] = fpm[contour::single_digits] = digits;
  fpm[contour::most_loops] = wish.iterations;
  contour::Search<T> s{op.order,
                       subspace,
                       T(window.search.low),
                       T(window.search.high),
                       fpm,
                       pairs.values.data(),
                       pairs.vectors.data(),
                       pairs.residuals.data()};
  const int64_t info = op.kind == Kind::gram ? by_polynomial(op, wish, window, s) : by_quadrature(matrices, s);
  pairs.count = s.found;
  const T as_wished = tolerance_of(wish.digits) / tolerance_of(digits);
  entry::scal(&s.found, &as_wished, pairs.residuals.data(), &unit);
  return info;
}

// An estimated window can end just before the first eigenvalue. False if it is the whole spectrum.
bool enlarge(Window& window, bool largest) {
  const Interval before = window.search, all = window.spectrum;
  const double more = std::max(before.high - before.low, all.half_width() / 256);
  if (largest) window.search.low = std::max(before.low - more, all.low);
  else window.search.high = std::min(before.high + more, all.high);
  return window.search.half_width() > before.half_width();
}

// Whether some wanted eigenvalues are small, as their rows are, but not to the filter, which is as blunt as the
// spectrum is wide.
template <class T>
bool hides_small(const Triangles<T>& matrices, const Wish& wish, const Window& window) {
  const Interval &search = window.search, &all = window.spectrum;
  const double rounding = 32 * std::numeric_limits<T>::epsilon() * all.farthest();
  const double nearest = search.low * search.high > 0 ? std::min(std::abs(search.low), std::abs(search.high)) : 0;
  if (nearest > 1.5 * search.half_width() + 16 * rounding) return false;
  RowSizes<T> rows;
  if (!rows.read(matrices.a, matrices.b)) return false;
  const double size = std::max(nearest, rows.under_last(wish.count, wish.largest));
  return 100 * size < all.farthest() && rounding > tolerance_of(wish.digits) * std::min(size, search.farthest());
}

template <class T>
Interval range_of(const Pairs<T>& pairs) {
  const auto [low, high] = std::minmax_element(pairs.values.data(), pairs.values.data() + pairs.count);
  return {*low, *high};
}

// Finds what the filter can't, as far as rounding lets it. The residuals tell.
template <class T>
int by_steps(Operator<T>& op, const Wish& wish, int64_t most_iterations, Pairs<T>& pairs) {
  OZR_ROAD("eigen.contour_by_steps");
  const Wish same{.largest = wish.largest, .count = wish.count, .digits = wish.digits, .iterations = most_iterations};
  if (const int status = krylov_schur(op, same, pairs)) return status;
  // As everywhere on this road, relative to the interval's larger end.
  const T farthest = range_of(pairs).farthest();
  for (int64_t j = 0; j < pairs.count; ++j)
    if (const T size = std::abs(pairs.values[j]); size > 0) pairs.residuals[j] *= size / farthest;
  return OZR_SPARSE_SUCCESS;
}

template <class T>
int by_filter(Operator<T>& op, const Triangles<T>& matrices, const Wish& wish, Window window, Pairs<T>& pairs) {
  int64_t subspace = std::min(window.count + window.count / (op.kind == Kind::standard ? 4 : 2), op.order);
  Wish limited = wish;
  while (true) {
    const int64_t info = search(op, matrices, limited, window, subspace, pairs);
    // The exact count tells. The filter can lose an eigenvector that a nearly singular B makes almost nothing of.
    const bool lost_some =
        info == contour::success && pairs.count > 0 && op.kind == Kind::pencil && pairs.count < window.count;
    if (info == contour::subspace_too_small && subspace < op.order) {
      subspace = std::min(2 * subspace, op.order);
    } else if ((info == contour::not_converged || lost_some) && subspace < op.order && op.order <= small_order) {
      // Eigenvalues on both sides of the window's end can be too close for the filter. The whole space needs none.
      subspace = op.order;
      limited.iterations = std::min<int64_t>(wish.iterations, 2);
    } else if (info != contour::success) {
      return info == contour::no_memory ? OZR_SPARSE_NO_MEMORY : OZR_SPARSE_INTERNAL_ERROR;
    } else if (pairs.count > 0) {
      return OZR_SPARSE_SUCCESS;
    } else if (!enlarge(window, wish.largest)) {
      ozr_serv_print(0, nothing_found, 0);
      return OZR_SPARSE_INTERNAL_ERROR;
    }
  }
}

// Where steps leave some pairs fewer digits than rounding does, the filter may have them all. It can lose the outermost
// one, though.
template <class T>
void try_filter(Operator<T>& op, const Triangles<T>& matrices, const Wish& wish, const Window& window,
                Pairs<T>& pairs) {
  const double tolerance = tolerance_of(wish.digits),
               rounding = std::numeric_limits<T>::epsilon() * window.spectrum.farthest();
  const double error = *std::max_element(pairs.residuals.data(), pairs.residuals.data() + pairs.count);
  const Interval known = range_of(pairs);
  if (error <= tolerance || rounding > tolerance * known.farthest()) return;
  Pairs<T> filtered;
  if (by_filter(op, matrices, wish, window, filtered) || filtered.count < wish.count) return;
  const Interval found = range_of(filtered);
  const double apart = wish.largest ? found.high - known.high : found.low - known.low;
  if (std::abs(apart) <= error * known.farthest()) pairs = std::move(filtered);
}

}  // namespace

template <class T>
int contour_road(Operator<T>& op, const Triangles<T>& matrices, const Wish& wish, Pairs<T>& pairs) {
  OZR_ROAD("eigen.contour");
  Window window;
  const int status = find_window(op, matrices, wish, window);
  // Beside a nearly dependent B no window has the right end.
  if (window.is_blurred) return by_steps(op, wish, wish.iterations, pairs);
  if (status) return status;
  if (op.kind == Kind::gram || !hides_small(matrices, wish, window))
    return by_filter(op, matrices, wish, window, pairs);
  if (const int failed = by_steps(op, wish, krylov_iterations, pairs)) return failed;
  try_filter(op, matrices, wish, window, pairs);
  return OZR_SPARSE_SUCCESS;
}

template int contour_road(Operator<float>&, const Triangles<float>&, const Wish&, Pairs<float>&);
template int contour_road(Operator<double>&, const Triangles<double>&, const Wish&, Pairs<double>&);

}  // namespace ozr::eigen
