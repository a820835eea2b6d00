// The Krylov-Schur road: fill a basis, keep its best part, and fill it again until the wanted pairs have converged.
//
// A pair has converged if its residual is small beside its eigenvalue, or as small as rounding lets it be: that of the
// eigenvalue 0 can't be the former.
#include <limits>

#include "common/road.h"
#include "sparse/eigen/inverse.h"
#include "sparse/eigen/missed.h"

namespace ozr::eigen {
namespace {

constexpr double roundings = 32;  // of the size of the largest eigenvalue, in a residual

// A basis that has filled so often is too small for the problem. It grows while it stays handy, and at once to a whole
// one where that is.
constexpr int64_t many_fillings = 100, most_vectors = 1024, most_elements = int64_t{1} << 24;
constexpr int64_t whole_order = 50;  // a whole basis takes no longer, and can't miss anything
constexpr int64_t handy_bytes = int64_t{1} << 24, bearable_bytes = int64_t{1} << 28;  // of factors
constexpr int64_t room_for_copies = 10;  // beside the wanted pairs; without it each restart would forget them

// A basis without room beside the wanted pairs couldn't see the rest of the spectrum: as if the caller had set none.
Wish with_usable_basis(Wish wish, int64_t order) {
  if (wish.basis < std::min(wish.count + 2, order)) wish.basis = 0;
  return wish;
}

int64_t basis_size(const Wish& wish, int64_t order) {
  const int64_t k = wish.count, by_count = k < 200 ? std::max<int64_t>(2 * k + 10, 28) : k + k / 2 + k / 10;
  if (!wish.basis && order <= whole_order) return order;
  return std::min(wish.basis ? wish.basis : by_count, order);
}

template <class T>
class KrylovSchur {
 public:
  KrylovSchur(Operator<T>& op, const Wish& wish)
      : op_(op),
        wish_(with_usable_basis(wish, op.order)),
        size_(basis_size(wish_, op.order)),
        tolerance_(tolerance_of(wish.digits)),
        far_end_(wish.largest ? INFINITY : -INFINITY),
        basis_(op, size_, {Random::uniform, {1254, 234, 154, 2001}}),
        residuals_(wish.count),
        work_(op.order) {}

  int run(Pairs<T>& pairs) {
    if (const int status = search()) return status;
    if (settled_)
      if (const int status = uncover()) return status;
    return finish(pairs);
  }

 private:
  int search() {
    if (!residuals_ || !work_) return OZR_SPARSE_NO_MEMORY;
    if (const int status = basis_.start()) return status;
    for (int64_t iteration = 1;; ++iteration) {
      if (const int status = basis_.extend()) return status;
      if (const int status = basis_.find_ritz_pairs(wish_.largest, wish_.count, ritz_)) return status;
      estimate_residuals();
      const bool whole = size_ == op_.order;
      const int64_t estimated = converged();
      once_converged_ = std::max(once_converged_, estimated);
      const int64_t kept = whole ? 0 : to_keep(once_converged_);
      basis_.rotate(ritz_, std::max(kept, wish_.count));
      if (wish_.true_residuals || (wish_.vectors && estimated == wish_.count))
        if (const int status = find_true_residuals(basis_)) return status;
      // Those of a pencil are in A's unit, and alone would accept anything where B's elements are tiny.
      const int64_t agreed =
          estimated == wish_.count && is_at_rounding() ? estimated : std::min(estimated, converged());

      bool done = iteration >= wish_.iterations || whole;
      if (!done && agreed == wish_.count && (count_before(gap_) >= expected_ || iteration >= patience_))
        if (const int status = look_for_missed(iteration, kept, done)) return status;
      if (!done && should_invert(iteration, agreed))
        if (const int status = search_inverse(iteration > many_tries() ? bearable_bytes : handy_bytes, done))
          return status;
      settled_ = whole || iteration < wish_.iterations;
      if (done) return OZR_SPARSE_SUCCESS;
      if (goes_apart_ && firmly_converged()) {
        neglected_ = std::max(neglected_, largest_coupling());
        basis_.restart_apart(ritz_, wish_.count);
        if (size_ < wish_.count + room_for_copies) grow();
        goes_apart_ = false;
        patience_ = 2 * iteration + 10;
      } else {
        basis_.restart(ritz_, kept);
        if (!wish_.basis && iteration % fillings_before_growth() == 0) grow();  // never a small order
      }
    }
  }

  void grow() {
    const int64_t size = op_.order <= most_vectors ? op_.order : 2 * size_;
    if (size <= most_vectors && size * op_.order <= most_elements && basis_.grow(size)) size_ = size;
  }

  // Steps of a pencil cost no more with the inverse, and there are factors of that size already. For a matrix it comes
  // before a whole basis that costs more.
  bool should_invert(int64_t iteration, int64_t converged) const {
    const bool takes_whole_basis = op_.symmetric() && op_.order <= most_vectors;
    return (iteration == many_tries() && (converged == 0 || takes_whole_basis)) || iteration == 2 * many_tries();
  }
  int64_t many_tries() const {
    constexpr int64_t cheap_whole_basis = 220;  // vectors
    if (!op_.symmetric()) return many_fillings / 10;
    return op_.order < cheap_whole_basis ? many_fillings : fillings_before_growth();
  }
  int64_t fillings_before_growth() const { return std::min(many_fillings, op_.order / 8); }

  // Wanted eigenvalues that lie close together beside the spectrum's width are far apart in an inverse, the more the
  // nearer its shift is; so each round brings a better one. If no factors can be had, the search goes on as before.
  int search_inverse(int64_t bytes, bool& found) {
    Inverse<T> inverse(op_, wish_.largest);
    return inverse.read() ? int{OZR_SPARSE_SUCCESS} : search_in(inverse, bytes, found);
  }
  int search_in(Inverse<T>& inverse, int64_t bytes, bool& found) {
    OZR_ROAD("eigen.inverse");
    const int64_t most_bytes = std::max<int64_t>(4 * size_ * op_.order * sizeof(T), bytes);
    if (!inverse.prepare(op_.symmetric() ? most_bytes : INT64_MAX)) return OZR_SPARSE_SUCCESS;
    constexpr double eps = std::numeric_limits<T>::epsilon();
    double first = ritz_.values[0], last = ritz_.values[wish_.count - 1], next = ritz_.values[wish_.count];
    double error = least_error();
    rows_ = size_of_rows(inverse, basis_, first);
    const double accuracy = wish_.absolute ? 1e3 * eps : tolerance_;  // of values, beside their sizes
    const auto size_of_first = [&] { return std::abs(first) > error ? std::abs(first) : std::abs(last - first); };
    double limit = 1e-24 * largest_;  // what is smaller counts as 0
    const auto best_distance = [&] {
      // Rounding costs the first value some of the distance, and others more than that if they lie much further away.
      const double enough = std::min(std::abs(next - first), accuracy * size_of_first() / (roundings * eps));
      return std::max({enough, std::abs(last - first) / 16, error, 100 * eps * rows_, limit});
    };
    double distance = best_distance(), settled_at = 0;
    int64_t fillings = 3;
    constexpr int most_rounds = 20;
    for (int round = 0; round < most_rounds; ++round) {
      KrylovSchur inner(inverse, {.count = wish_.count, .digits = 16, .iterations = fillings, .vectors = false});
      if (!inverse.factor(first, distance) || inner.search()) {
        if (settled_at > 0) distance = limit = settled_at;
        else distance *= 8;
        continue;
      }
      const auto value = [&](int64_t j) { return inverse.value_of(inner.ritz_.values[j]); };
      first = value(0), last = value(wish_.count - 1), next = value(std::min(wish_.count, inner.size_ - 1));
      error = roundings * eps * distance, rows_ = size_of_rows(inverse, inner.basis_, first);
      const double nearer = best_distance();
      const bool is_near = nearer > distance / 4;
      // Far from the shift all values look alike, and seem to have converged.
      if (inner.settled_ && (is_near || error <= accuracy * size_of_first()))
        return take_over(inverse, inner.basis_, inner.ritz_.values.data(), found);
      if (inner.settled_) settled_at = distance;
      if (!is_near) distance = nearer;
      else if ((fillings *= 4) > many_fillings) break;
    }
    return OZR_SPARSE_SUCCESS;
  }

  // One more product clears the vectors of all that the inverse has made small, and the matrix would make large. It
  // also turns them a little towards the first one.
  int take_over(Inverse<T>& inverse, const Krylov<T>& basis, T* values, bool& found) {
    const int64_t n = op_.order;
    InnerProduct<T> inner(op_);
    const WorkArray<T> overlaps(wish_.count);
    if (!inner || !overlaps) return OZR_SPARSE_NO_MEMORY;
    const T one = 1, minus_one = -1, zero = 0;
    for (int64_t j = 0; j < wish_.count; ++j) {
      T* const x = basis.vector(j);
      if (const int status = inverse.apply(x, work_.data(), 1)) return status;
      const T factor = 1 / values[j];
      entry::scal(&n, &factor, work_.data(), &unit);
      entry::copy(&n, work_.data(), &unit, x, &unit);
      inner.normalize(x);
      if (j > 0) {
        const T* const weighed = inner.left_by_normalize(x);
        entry::gemv("T", &n, &j, &one, basis.vector(0), &n, weighed, &unit, &zero, overlaps.data(), &unit);
        entry::gemv("N", &n, &j, &minus_one, basis.vector(0), &n, overlaps.data(), &unit, &one, x, &unit);
      }
      values[j] = inverse.value_of(values[j]);
    }
    if (inner.failure) return inner.failure;
    std::swap_ranges(values, values + wish_.count, ritz_.values.data());
    if (const int status = find_true_residuals(basis)) return status;
    found = inverted_ = converged() == wish_.count;
    if (found) {
      std::copy_n(basis.vector(0), n * wish_.count, basis_.vector(0));
      return OZR_SPARSE_SUCCESS;
    }
    std::swap_ranges(values, values + wish_.count, ritz_.values.data());
    return find_true_residuals(basis_);
  }

  // Rounding beside huge eigenvalues, such as those of supports that a penalty holds, hides small ones. An inverse
  // still has them if their rows are small, too. If it can't be had, the residuals tell what is missing.
  int uncover() {
    if (op_.kind == Kind::gram || inverted_ || wish_.count == size_ || all_within_tolerance())
      return OZR_SPARSE_SUCCESS;
    const WorkArray<T> errors(wish_.count), quotients(wish_.count);
    if (!errors || !quotients) return OZR_SPARSE_NO_MEMORY;
    bool exact = false;
    if (const int status = find_errors(errors.data(), quotients.data(), exact)) return status;
    if (exact) return OZR_SPARSE_SUCCESS;
    Inverse<T> inverse(op_, wish_.largest);
    if (const int status = inverse.read()) return status == OZR_SPARSE_NOT_SUPPORTED ? int{OZR_SPARSE_SUCCESS} : status;
    constexpr double least_gain = 100;  // in accuracy; less isn't worth factors
    rows_ = size_of_rows(inverse, basis_, ritz_.values[0]);
    if (least_gain * rows_ > largest_) return OZR_SPARSE_SUCCESS;
    // No factors know more of an eigenvalue that is 0 beside its rows, such as that of a graph.
    bool all_zero = true;
    for (int64_t j = 0; j < wish_.count; ++j) {
      const double rounding =
          roundings * std::numeric_limits<T>::epsilon() * inverse.rows().under_most(basis_.vector(j));
      if (std::abs(double{quotients[j]}) <= rounding) errors[j] = 0;
      else all_zero = false;
    }
    if (all_zero) {
      std::copy_n(quotients.data(), wish_.count, ritz_.values.data());
      return OZR_SPARSE_SUCCESS;
    }
    // Else they may well be 0, as those of a graph's parts, and are exact beside all others.
    const bool lost = *std::max_element(errors.data(), errors.data() + wish_.count) >
                      tolerance_ * inverse.rows().smallest((op_.order + 1) / 2);
    bool found = false;
    if (const int status = search_in(inverse, lost ? bearable_bytes : handy_bytes, found)) return status;
    if (found || !lost || wish_.absolute || least_gain * rows_ > largest_) return OZR_SPARSE_SUCCESS;
    rounding_ = 0;
    for (int64_t j = 0; j < wish_.count; ++j) {
      // A vector may still confirm its value, unless rounding is as large as its rows.
      const double value = quotients[j];
      const bool is_confirmed = std::abs(value - ritz_.values[j]) <= tolerance_ * std::abs(value) &&
                                least_error() <= inverse.rows().under_most(basis_.vector(j));
      residuals_[j] = errors[j] == 0 || is_confirmed ? std::min<T>(residuals_[j], tolerance_ * size_of(j) / 2)
                                                     : std::max(residuals_[j], errors[j]);
    }
    return OZR_SPARSE_SUCCESS;
  }

  // In a pencil's unit a small residual needn't mean much.
  bool all_within_tolerance() const {
    bool all = wish_.vectors && (op_.symmetric() || wish_.absolute);
    for (int64_t j = 0; j < wish_.count; ++j) all &= residuals_[j] < tolerance_ * size_of(j);
    return all;
  }

  // Of the eigenvalues: a residual matters where the vector is. What can't be told from 0 is measured by the distance
  // to the others. The next one doesn't count: beside huge ones all that are hidden look like copies of one.
  int find_errors(T* errors, T* quotients, bool& exact) {
    const double spread = std::abs(double{ritz_.values[wish_.count - 1]} - ritz_.values[0]);
    exact = true;
    for (int64_t j = 0; j < wish_.count; ++j) {
      const T* const x = basis_.vector(j);
      if (const int status = op_.defect(x, ritz_.values[j], work_.data())) return status;
      double error = 0, change = 0;
      for (int64_t i = 0; i < op_.order; ++i) {
        const double part = double{work_[i]} * x[i];
        change += part;
        error += std::abs(part);
      }
      errors[j] = error;
      quotients[j] = ritz_.values[j] + change;
      const double size = std::abs(double{ritz_.values[j]}), length = entry::nrm2(&op_.order, x, &unit);
      exact &= error <= tolerance_ * (wish_.absolute ? length * length : size > error ? size : spread);
    }
    return OZR_SPARSE_SUCCESS;
  }
  double size_of_rows(const Inverse<T>& inverse, const Krylov<T>& basis, double shift) const {
    return inverse.rows().under(basis.vector(0), wish_.count, shift);
  }

  double residual_of(int64_t j) const { return std::hypot(ritz_.couplings[j], neglected_); }
  double size_of(int64_t j) const { return wish_.absolute ? 1 : std::abs(ritz_.values[j]); }
  bool has_converged(int64_t j) const { return residuals_[j] < tolerance_ * size_of(j) || residuals_[j] <= rounding_; }
  int64_t converged() const {
    int64_t count = 0;
    for (int64_t j = 0; j < wish_.count; ++j) count += has_converged(j);
    return count;
  }
  // What is left in true residuals then is rounding, which no step takes away. Long rows leave more than others.
  bool is_at_rounding() {
    for (int64_t j = 0; j < wish_.count; ++j)
      if (residual_of(j) > least_error()) return false;
    for (int64_t j = 0; j < wish_.count; ++j)
      if (!has_converged(j)) rounding_ = 2 * residuals_[j];
    return true;
  }
  int64_t to_keep(int64_t converged) const {
    return std::min(std::max(size_ / 2, converged) + std::max<int64_t>(converged / 2, 1), size_ - 2);
  }

  void estimate_residuals() {
    largest_ = std::max<double>({largest_, std::abs(ritz_.values[0]), std::abs(ritz_.values[size_ - 1])});
    far_end_ = wish_.largest ? std::min(far_end_, end_of_bulk()) : std::max(far_end_, end_of_bulk());
    for (int64_t j = 0; j < wish_.count; ++j) residuals_[j] = residual_of(j);
    // The values still gain by steps that no true residual shows. Not for long.
    rounding_ = least_error();
    if (allowed_ < roundings && converged() == wish_.count)
      rounding_ *= std::exchange(allowed_, 2 * allowed_) / roundings;
  }

  // Without outliers at the far end, each of which costs Lanczos steps no more than one.
  double end_of_bulk() const {
    const auto apart = [&](int64_t i, int64_t j) { return std::abs(double{ritz_.values[i]} - ritz_.values[j]); };
    int64_t i = size_ - 1;
    while (i > wish_.count && apart(i, i - 1) > apart(i - 1, wish_.count - 1) &&
           std::abs(ritz_.couplings[i]) < apart(i, i - 1) / 10)
      --i;
    return ritz_.values[i];
  }

  // Of vectors of length 1; those of a pencil have another one.
  int find_true_residuals(const Krylov<T>& basis) {
    rounding_ = least_error() * op_.weight();
    for (int64_t j = 0; j < wish_.count; ++j) {
      const T* const x = basis.vector(j);
      if (const int status = op_.defect(x, ritz_.values[j], work_.data())) return status;
      double largest = 0;
      for (int64_t i = 0; i < op_.order; ++i) largest = worse(largest, std::abs(work_[i]));
      residuals_[j] = op_.symmetric() ? largest : largest / entry::nrm2(&op_.order, x, &unit);
    }
    return OZR_SPARSE_SUCCESS;
  }

  int64_t count_before(double point) const {
    int64_t count = 0;
    while (count < size_ && (wish_.largest ? ritz_.values[count] > point : ritz_.values[count] < point)) ++count;
    return count;
  }

  // Looks for eigenvalues before the last wanted value. Copies of that one would change nothing.
  int look_for_missed(int64_t iteration, int64_t kept, bool& complete) {
    if (largest_ == 0) {  // the matrix is 0, and has no widths to measure by
      complete = true;
      return OZR_SPARSE_SUCCESS;
    }
    const double direction = wish_.largest ? 1 : -1, accuracy = std::max(strictest_tolerance() / 10, least_error());
    const auto distance = [&](int64_t i, int64_t j) { return direction * (double{ritz_.values[i]} - ritz_.values[j]); };
    int64_t first = wish_.count - 1, next = wish_.count;  // of the values that equal the last one; behind them
    while (first > 0 && distance(first - 1, first) <= 2 * accuracy) --first;
    while (next < size_ - 1 && distance(first, next) <= 2 * accuracy) ++next;
    const double behind = distance(first, next), before = first > 0 ? distance(first - 1, first) : behind;
    // The steps favour what lies further out, so the first vector still has as large a part of it as the start vector
    // had beside its own, and a residual to match. To make that tiny takes less time than to look, if it is soon done.
    if (first == 0 && neglected_ == 0 && behind > 100 * least_error()) {
      complete = residual_of(0) <= std::min(behind / 10000, firm_residual());
      if (looks_from_ == 0) looks_from_ = iteration + iteration / 2 + 1;
      if (complete || (residual_of(0) <= behind / 100 && iteration < looks_from_)) return OZR_SPARSE_SUCCESS;
    }
    gap_ = ritz_.values[first] + direction * accuracy;
    expected_ = first + 1;
    patience_ = INT64_MAX;
    const int status = find_missed(op_, basis_, ritz_, kept, {gap_, far_end_, before / 2}, goes_apart_);
    complete = !goes_apart_;
    return status;
  }

  double strictest_tolerance() const {
    double strictest = INFINITY;
    for (int64_t j = 0; j < wish_.count; ++j) strictest = std::min(strictest, tolerance_ * size_of(j));
    return strictest;
  }
  // Of vectors that the basis may treat as exact.
  double firm_residual() const { return std::max(strictest_tolerance(), least_error()) / 10; }
  bool firmly_converged() const { return largest_coupling() <= firm_residual(); }
  // Of the wanted pairs with the next vector, all together.
  double largest_coupling() const { return entry::nrm2(&wish_.count, ritz_.couplings.data(), &unit); }
  double least_error() const { return roundings * std::numeric_limits<T>::epsilon() * largest_; }

  int finish(Pairs<T>& pairs) {
    for (int64_t j = 0; j < wish_.count; ++j)
      if (const double size = wish_.absolute ? 1 : std::max(size_of(j), rounding_ / tolerance_); size > 0)
        residuals_[j] /= size;
    pairs = {wish_.count, std::move(ritz_.values), std::move(residuals_), {}, largest_};
    if (!wish_.vectors) return OZR_SPARSE_SUCCESS;
    for (int64_t j = 0; j < wish_.count && !op_.symmetric(); ++j) {
      const T inverse = 1 / entry::nrm2(&op_.order, basis_.vector(j), &unit);
      entry::scal(&op_.order, &inverse, basis_.vector(j), &unit);
    }
    pairs.vectors = basis_.hand_over();
    return OZR_SPARSE_SUCCESS;
  }

  Operator<T>& op_;
  const Wish wish_;
  int64_t size_;  // of the basis
  const double tolerance_;
  double far_end_;  // of the spectrum's bulk
  Krylov<T> basis_;
  RitzPairs<T> ritz_;
  WorkArray<T> residuals_, work_;
  double largest_ = 0;     // eigenvalue, by size
  double rounding_ = 0;    // of a residual
  double neglected_ = 0;   // couplings that H lacks
  double allowed_ = 1;     // of the roundings, in an estimate
  double rows_ = 0;        // how large those are on which the wanted vectors live
  bool settled_ = false;   // ended before its limit
  bool inverted_ = false;  // the pairs are those of an inverse
  // An arriving copy disturbs the one that is there for a while, and must not be dropped for that.
  int64_t once_converged_ = 0;
  int64_t looks_from_ = 0;  // this iteration on for missed values, if only one is wanted
  // After some were missed:
  double gap_ = 0;
  int64_t expected_ = 0;     // values before the gap
  bool goes_apart_ = false;  // as soon as all wanted pairs have firmly converged
  int64_t patience_ = 0;     // the iteration that looks again even if no copy has come
};

}  // namespace

template <class T>
int krylov_schur(Operator<T>& op, const Wish& wish, Pairs<T>& pairs) {
  OZR_ROAD("eigen.krylov_schur");
  return KrylovSchur<T>(op, wish).run(pairs);
}

template int krylov_schur(Operator<float>&, const Wish&, Pairs<float>&);
template int krylov_schur(Operator<double>&, const Wish&, Pairs<double>&);

}  // namespace ozr::eigen
