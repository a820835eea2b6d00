// The search: fill a basis, keep its best part, and fill it again until the wanted pairs have converged.
//
// A pair has converged if its residual is small beside its eigenvalue, or as small as rounding lets it be: that of the
// eigenvalue 0 can't be the former.
#include "sparse/eigen/search.h"

#include "sparse/eigen/missed.h"

namespace ozr::eigen {
namespace {

// A basis that is too small grows while it stays handy, and at once to a whole one where that is.
constexpr int64_t most_vectors = 1024, most_elements = int64_t{1} << 24;
constexpr int64_t whole_order = 50;      // a whole basis takes no longer, and can't miss anything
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
class Search {
 public:
  explicit Search(Wanted<T>& wanted)
      : wanted_(wanted),
        op_(wanted.op),
        wish_(wanted.wish),
        basis_(wanted.basis),
        ritz_(wanted.ritz),
        far_end_(wanted.wish.largest ? INFINITY : -INFINITY) {}

  int run() {
    if (!wanted_.residuals || !wanted_.work) return OZR_SPARSE_NO_MEMORY;
    if (const int status = basis_.start()) return status;
    for (int64_t iteration = 1;; ++iteration) {
      if (const int status = basis_.extend()) return status;
      if (const int status = basis_.find_ritz_pairs(wish_.largest, wish_.count, ritz_)) return status;
      estimate_residuals();
      const bool whole = basis_.size() == op_.order;
      const int64_t estimated = wanted_.converged();
      once_converged_ = std::max(once_converged_, estimated);
      const int64_t kept = whole ? 0 : to_keep(once_converged_);
      basis_.rotate(ritz_, std::max(kept, wish_.count));
      if (wish_.true_residuals || (wish_.vectors && estimated == wish_.count))
        if (const int status = wanted_.find_true_residuals(basis_)) return status;
      // Those of a pencil are in A's unit, and alone would accept anything where B's elements are tiny.
      const int64_t agreed =
          estimated == wish_.count && is_at_rounding() ? estimated : std::min(estimated, wanted_.converged());

      bool done = iteration >= wish_.iterations || whole || (basis_.loses_digits() && iteration >= many_fillings);
      if (!done && agreed == wish_.count && (count_before(gap_) >= expected_ || iteration >= patience_))
        if (const int status = look_for_missed(iteration, kept, done)) return status;
      // No step brings back what products with B lose.
      const bool must_invert = iteration == 1 && basis_.loses_digits() && basis_.size() > wish_.count;
      if (must_invert || (!done && should_invert(iteration, agreed))) {
        if (const int status = invert(iteration > many_tries() ? bearable_bytes : handy_bytes)) return status;
        done |= wanted_.inverted;
      }
      wanted_.settled = whole || iteration < wish_.iterations;
      if (done) return OZR_SPARSE_SUCCESS;
      if (goes_apart_ && firmly_converged()) {
        neglected_ = std::max(neglected_, largest_coupling());
        basis_.restart_apart(ritz_, wish_.count);
        if (basis_.size() < wish_.count + room_for_copies) grow();
        goes_apart_ = false;
        patience_ = 2 * iteration + 10;
      } else {
        basis_.restart(ritz_, kept);
        if (!wish_.basis && iteration % fillings_before_growth() == 0) grow();  // never a small order
      }
    }
  }

 private:
  void grow() {
    const int64_t size = op_.order <= most_vectors ? op_.order : 2 * basis_.size();
    if (size <= most_vectors && size * op_.order <= most_elements) basis_.grow(size);
  }

  // Wanted eigenvalues that lie close together beside the spectrum's width are far apart in an inverse. Steps of a
  // pencil cost no more with it, and there are factors of that size already. For a matrix it comes before a whole basis
  // that costs more.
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
  int invert(int64_t most_bytes) {
    Inverse<T> inverse(op_, wish_.largest);
    return inverse.read() ? int{OZR_SPARSE_SUCCESS} : search_inverse(wanted_, inverse, most_bytes);
  }

  double residual_of(int64_t j) const { return std::hypot(ritz_.couplings[j], neglected_); }
  // What is left in true residuals then is rounding, which no step takes away. Long rows leave more than others.
  bool is_at_rounding() {
    for (int64_t j = 0; j < wish_.count; ++j)
      if (residual_of(j) > wanted_.least_error()) return false;
    for (int64_t j = 0; j < wish_.count; ++j)
      if (!wanted_.has_converged(j)) wanted_.rounding = 2 * wanted_.residuals[j];
    return true;
  }
  int64_t to_keep(int64_t converged) const {
    const int64_t size = basis_.size();
    return std::min(std::max(size / 2, converged) + std::max<int64_t>(converged / 2, 1), size - 2);
  }

  void estimate_residuals() {
    double& largest = wanted_.largest;
    largest = std::max<double>({largest, std::abs(ritz_.values[0]), std::abs(ritz_.values[basis_.size() - 1])});
    far_end_ = wish_.largest ? std::min(far_end_, end_of_bulk()) : std::max(far_end_, end_of_bulk());
    for (int64_t j = 0; j < wish_.count; ++j) wanted_.residuals[j] = residual_of(j);
    // The values still gain by steps that no true residual shows. Not for long.
    wanted_.rounding = wanted_.least_error();
    if (allowed_ < roundings && wanted_.converged() == wish_.count)
      wanted_.rounding *= std::exchange(allowed_, 2 * allowed_) / roundings;
  }

  // Without outliers at the far end, each of which costs Lanczos steps no more than one.
  double end_of_bulk() const {
    const auto apart = [&](int64_t i, int64_t j) { return std::abs(double{ritz_.values[i]} - ritz_.values[j]); };
    int64_t i = basis_.size() - 1;
    while (i > wish_.count && apart(i, i - 1) > apart(i - 1, wish_.count - 1) &&
           std::abs(ritz_.couplings[i]) < apart(i, i - 1) / 10)
      --i;
    return ritz_.values[i];
  }

  int64_t count_before(double point) const {
    int64_t count = 0;
    while (count < basis_.size() && (wish_.largest ? ritz_.values[count] > point : ritz_.values[count] < point))
      ++count;
    return count;
  }

  // Looks for eigenvalues before the last wanted value. Copies of that one would change nothing.
  int look_for_missed(int64_t iteration, int64_t kept, bool& complete) {
    if (wanted_.largest == 0) {  // the matrix is 0, and has no widths to measure by
      complete = true;
      return OZR_SPARSE_SUCCESS;
    }
    const double direction = wish_.largest ? 1 : -1, least_error = wanted_.least_error();
    const auto distance = [&](int64_t i, int64_t j) { return direction * (double{ritz_.values[i]} - ritz_.values[j]); };
    // What hasn't come since the last look may have been mere rounding.
    const double rounding = (count_before(gap_) < expected_ ? 4 : 1) * least_error;
    // Missed copies would shift those that equal the last value. In a dense row many small shifts add up.
    const double allowed = wanted_.tolerance * wanted_.size_of(wish_.count - 1);
    const double finest = std::max(strictest_tolerance() / 10, rounding);
    double accuracy = allowed;
    int64_t first, next = wish_.count;  // of the values that equal the last one; behind them
    do {
      accuracy = std::max(accuracy / 10, finest);
      for (first = wish_.count - 1; first > 0 && distance(first - 1, first) <= 2 * accuracy;) --first;
    } while (accuracy > finest && distance(first, wish_.count - 1) > allowed);
    while (next < basis_.size() - 1 && distance(first, next) <= 2 * accuracy) ++next;
    const double behind = distance(first, next), before = first > 0 ? distance(first - 1, first) : behind;
    // The steps favour what lies further out, so the first vector still has as large a part of it as the start vector
    // had beside its own, and a residual to match. To make that tiny takes less time than to look, if it is soon done.
    if (first == 0 && neglected_ == 0 && behind > 100 * least_error) {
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
    for (int64_t j = 0; j < wish_.count; ++j) strictest = std::min(strictest, wanted_.tolerance * wanted_.size_of(j));
    return strictest;
  }
  // Of vectors that the basis may treat as exact.
  double firm_residual() const { return std::max(strictest_tolerance(), wanted_.least_error()) / 10; }
  bool firmly_converged() const { return largest_coupling() <= firm_residual(); }
  // Of the wanted pairs with the next vector, all together.
  double largest_coupling() const { return entry::nrm2(&wish_.count, ritz_.couplings.data(), &unit); }

  Wanted<T>& wanted_;
  Operator<T>& op_;
  const Wish& wish_;
  Krylov<T>& basis_;
  RitzPairs<T>& ritz_;
  double far_end_;        // of the spectrum's bulk
  double neglected_ = 0;  // couplings that H lacks
  double allowed_ = 1;    // of the roundings, in an estimate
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
Wanted<T>::Wanted(Operator<T>& matrix, const Wish& wishes)
    : op(matrix),
      wish(with_usable_basis(wishes, op.order)),
      tolerance(tolerance_of(wish.digits)),
      basis(op, basis_size(wish, op.order), {Random::uniform, {1254, 234, 154, 2001}}),
      residuals(wish.count),
      work(op.order) {}

// Of vectors of length 1; those of a pencil have another one.
template <class T>
int Wanted<T>::find_true_residuals(const Krylov<T>& vectors) {
  rounding = least_error() * op.weight();
  for (int64_t j = 0; j < wish.count; ++j) {
    const T* const x = vectors.vector(j);
    if (const int status = op.defect(x, ritz.values[j], work.data())) return status;
    double worst = 0;
    for (int64_t i = 0; i < op.order; ++i) worst = worse(worst, std::abs(work[i]));
    residuals[j] = op.symmetric() ? worst : worst / entry::nrm2(&op.order, x, &unit);
  }
  return OZR_SPARSE_SUCCESS;
}

template <class T>
int search(Wanted<T>& wanted) {
  return Search<T>(wanted).run();
}

template struct Wanted<float>;
template struct Wanted<double>;
template int search(Wanted<float>&);
template int search(Wanted<double>&);

}  // namespace ozr::eigen
