// The search in an inverse. Wanted eigenvalues that lie close together beside the spectrum's width are far apart there,
// the more the nearer its shift is; so each round brings a better one.
#include "common/road.h"
#include "sparse/eigen/search.h"

namespace ozr::eigen {
namespace {

template <class T>
double size_of_rows(const Inverse<T>& inverse, const Wanted<T>& wanted, double shift) {
  return inverse.rows().under(wanted.basis.vector(0), wanted.wish.count, shift);
}

// One more product clears the vectors of all that the inverse has made small, and the matrix would make large. It
// also turns them a little towards the first one. True residuals of the matrix decide whether the pairs count.
template <class T>
int take_over(Wanted<T>& wanted, Inverse<T>& inverse, Wanted<T>& found) {
  const int64_t n = wanted.op.order, count = wanted.wish.count;
  const Krylov<T>& basis = found.basis;
  T* const values = found.ritz.values.data();
  InnerProduct<T> inner(wanted.op);
  const WorkArray<T> overlaps(count);
  if (!inner || !overlaps) return OZR_SPARSE_NO_MEMORY;
  const T one = 1, minus_one = -1, zero = 0;
  for (int64_t j = 0; j < count; ++j) {
    T* const x = basis.vector(j);
    if (const int status = inverse.apply(x, wanted.work.data(), 1)) return status;
    const T factor = 1 / values[j];
    entry::scal(&n, &factor, wanted.work.data(), &unit);
    entry::copy(&n, wanted.work.data(), &unit, x, &unit);
    inner.normalize(x);
    if (j > 0) {
      const T* const weighed = inner.left_by_normalize(x);
      entry::gemv("T", &n, &j, &one, basis.vector(0), &n, weighed, &unit, &zero, overlaps.data(), &unit);
      entry::gemv("N", &n, &j, &minus_one, basis.vector(0), &n, overlaps.data(), &unit, &one, x, &unit);
    }
    values[j] = inverse.value_of(values[j]);
  }
  if (inner.failure) return inner.failure;
  const auto exchange = [&] {
    std::swap_ranges(values, values + count, wanted.ritz.values.data());
    std::swap_ranges(basis.vector(0), basis.vector(count), wanted.basis.vector(0));
  };
  // Beside a nearly dependent B rounding explains any residual.
  const bool compares = wanted.basis.loses_digits();
  Errors<T> before(count), after(count);
  if (!before || !after) return OZR_SPARSE_NO_MEMORY;
  if (compares)
    if (const int status = before.find(wanted)) return status;
  exchange();
  if (const int status = wanted.find_true_residuals(wanted.basis)) return status;
  wanted.inverted = wanted.converged() == count;
  if (wanted.inverted && compares) {
    if (const int status = after.find(wanted)) return status;
    const auto worst = [&](const Errors<T>& e) { return *std::max_element(e.sizes.data(), e.sizes.data() + count); };
    wanted.inverted = !(worst(before) < worst(after));
  }
  if (wanted.inverted) return OZR_SPARSE_SUCCESS;
  exchange();
  return wanted.find_true_residuals(wanted.basis);
}

}  // namespace

template <class T>
int search_inverse(Wanted<T>& wanted, Inverse<T>& inverse, int64_t most_bytes) {
  OZR_ROAD("eigen.inverse");
  const int64_t count = wanted.wish.count;
  if (wanted.op.symmetric())
    most_bytes = std::max<int64_t>(4 * wanted.basis.size() * wanted.op.order * sizeof(T), most_bytes);
  else most_bytes = INT64_MAX;
  if (!inverse.prepare(most_bytes)) return OZR_SPARSE_SUCCESS;
  constexpr double eps = std::numeric_limits<T>::epsilon();
  double first = wanted.ritz.values[0], last = wanted.ritz.values[count - 1], next = wanted.ritz.values[count];
  double error = wanted.least_error();
  wanted.rows = size_of_rows(inverse, wanted, first);
  const double accuracy = wanted.wish.absolute ? 1e3 * eps : wanted.tolerance;  // of values, beside their sizes
  const auto size_of_first = [&] { return std::abs(first) > error ? std::abs(first) : std::abs(last - first); };
  double limit = 1e-36 * wanted.largest;  // what is smaller counts as 0: single precision has no room for it
  const auto best_distance = [&] {
    // Rounding costs the first value some of the distance, and others more than that if they lie much further away.
    const double enough = std::min(std::abs(next - first), accuracy * size_of_first() / (roundings * eps));
    return std::max({enough, std::abs(last - first) / 16, error, 100 * eps * wanted.rows, limit});
  };
  double distance = best_distance(), settled_at = 0;
  int64_t fillings = 3;
  constexpr int most_rounds = 40;  // of which each brings it nearer by a factor of 9 or so
  for (int round = 0; round < most_rounds; ++round) {
    Wanted<T> found(inverse, {.count = count, .digits = 16, .iterations = fillings, .vectors = false});
    if (!inverse.factor(first, distance) || search(found)) {
      if (settled_at > 0) distance = limit = settled_at;
      else distance *= 8;
      continue;
    }
    const auto value = [&](int64_t j) { return inverse.value_of(found.ritz.values[j]); };
    first = value(0), last = value(count - 1), next = value(std::min(count, found.basis.size() - 1));
    error = roundings * eps * distance, wanted.rows = size_of_rows(inverse, found, first);
    const double nearer = best_distance();
    const bool is_near = nearer > distance / 4;
    // Far from the shift all values look alike, and seem to have converged.
    if (found.settled && (is_near || (!wanted.basis.loses_digits() && error <= accuracy * size_of_first())))
      return take_over(wanted, inverse, found);
    if (found.settled) settled_at = distance;
    if (!is_near) distance = nearer;
    else if ((fillings *= 4) > many_fillings) break;
  }
  return OZR_SPARSE_SUCCESS;
}

template int search_inverse(Wanted<float>&, Inverse<float>&, int64_t);
template int search_inverse(Wanted<double>&, Inverse<double>&, int64_t);

}  // namespace ozr::eigen
