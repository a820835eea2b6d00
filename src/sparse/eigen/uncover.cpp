// The look afterwards. Rounding beside huge eigenvalues, such as those of supports that a penalty holds, hides small
// ones. An inverse still has them if their rows are small, too. If it can't be had, the residuals tell what is missing.
#include "sparse/eigen/search.h"

namespace ozr::eigen {
namespace {

constexpr double least_gain = 100;  // in accuracy; less isn't worth factors

// In a pencil's unit a small residual needn't mean much.
template <class T>
bool all_within_tolerance(const Wanted<T>& wanted) {
  const Wish& wish = wanted.wish;
  bool all = wish.vectors && (wanted.op.symmetric() || wish.absolute);
  for (int64_t j = 0; j < wish.count; ++j) all &= wanted.residuals[j] < wanted.tolerance * wanted.size_of(j);
  return all;
}

// How far the eigenvalues may be off, and better ones.
template <class T>
struct Errors {
  WorkArray<T> sizes, quotients;
  bool exact = true;     // all values have the wanted digits
  bool all_zero = true;  // beside the rows that their vectors live on
  bool lost = false;     // some lack digits even beside these rows
  bool hidden = false;   // and far more than rounding there explains

  explicit Errors(int64_t count) : sizes(count), quotients(count) {}
  explicit operator bool() const { return sizes && quotients; }

  // A residual matters where the vector is. What can't be told from 0 is measured by the distance to the others. The
  // next one doesn't count: beside huge ones all that are hidden look like copies of one.
  int find(const Wanted<T>& wanted) {
    Operator<T>& op = wanted.op;
    const T* const values = wanted.ritz.values.data();
    const int64_t count = wanted.wish.count;
    const double spread = std::abs(double{values[count - 1]} - values[0]);
    for (int64_t j = 0; j < count; ++j) {
      const T* const x = wanted.basis.vector(j);
      if (const int status = op.defect(x, values[j], wanted.work.data())) return status;
      double error = 0, change = 0;
      for (int64_t i = 0; i < op.order; ++i) {
        const double part = double{wanted.work[i]} * x[i];
        change += part;
        error += std::abs(part);
      }
      sizes[j] = error;
      quotients[j] = values[j] + change;
      const double size = std::abs(double{values[j]}), length = entry::nrm2(&op.order, x, &unit);
      exact &= error <= wanted.tolerance * (wanted.wish.absolute ? length * length : size > error ? size : spread);
    }
    return OZR_SPARSE_SUCCESS;
  }
  // No factors know more of an eigenvalue that is 0 beside its rows, such as that of a graph. Others may well be 0,
  // too, as those of a graph's parts, and are exact beside their rows.
  void compare(const Wanted<T>& wanted, const RowSizes<T>& rows) {
    all_zero = true, lost = hidden = false;
    for (int64_t j = 0; j < wanted.wish.count; ++j) {
      const double size = rows.under_most(wanted.basis.vector(j));
      const double rounding = roundings * std::numeric_limits<T>::epsilon() * size;
      const bool is_zero = std::abs(double{quotients[j]}) <= rounding;
      if (is_zero) sizes[j] = 0;
      all_zero &= is_zero;
      lost |= sizes[j] > wanted.tolerance * size;
      hidden |= sizes[j] > least_gain * rounding;
    }
  }
};

// Residuals of values that nothing has brought their digits back.
template <class T>
void tell(Wanted<T>& wanted, const Errors<T>& errors, const RowSizes<T>& rows) {
  const T* const values = wanted.ritz.values.data();
  wanted.rounding = 0;
  for (int64_t j = 0; j < wanted.wish.count; ++j) {
    // A vector may still confirm its value, unless rounding is as large as its rows.
    const double value = errors.quotients[j], error = errors.sizes[j];
    const bool is_confirmed = !wanted.basis.loses_digits() &&
                              std::abs(value - values[j]) <= wanted.tolerance * std::abs(value) &&
                              wanted.least_error() <= rows.under_most(wanted.basis.vector(j));
    T& residual = wanted.residuals[j];
    residual = error == 0 || is_confirmed ? std::min<T>(residual, wanted.tolerance * wanted.size_of(j) / 2)
                                          : std::max<T>(residual, error);
  }
}

}  // namespace

template <class T>
int uncover(Wanted<T>& wanted) {
  const int64_t count = wanted.wish.count;
  const bool exact_inverse = wanted.inverted && !wanted.basis.loses_digits();
  if (wanted.op.kind == Kind::gram || exact_inverse || count == wanted.basis.size() || all_within_tolerance(wanted))
    return OZR_SPARSE_SUCCESS;
  Errors<T> errors(count);
  if (!errors) return OZR_SPARSE_NO_MEMORY;
  if (const int status = errors.find(wanted)) return status;
  if (errors.exact) return OZR_SPARSE_SUCCESS;
  Inverse<T> inverse(wanted.op, wanted.wish.largest);
  if (const int status = inverse.read()) return status == OZR_SPARSE_NOT_SUPPORTED ? int{OZR_SPARSE_SUCCESS} : status;
  const RowSizes<T>& rows = inverse.rows();
  wanted.rows = rows.under(wanted.basis.vector(0), count, wanted.ritz.values[0]);

  errors.compare(wanted, rows);
  // Nor do factors know more of values beside a huge one that is wanted, too.
  if (wanted.inverted || least_gain * wanted.rows > wanted.largest) {
    if (!errors.hidden) return OZR_SPARSE_SUCCESS;
    if (!wanted.inverted)
      if (const int status = search_beside(wanted)) return status;
    if (wanted.wish.absolute)
      return wanted.wish.vectors ? wanted.find_true_residuals(wanted.basis) : OZR_SPARSE_SUCCESS;
    if (const int status = errors.find(wanted)) return status;
    errors.compare(wanted, rows);
    tell(wanted, errors, rows);
    return OZR_SPARSE_SUCCESS;
  }
  if (errors.all_zero) {
    std::copy_n(errors.quotients.data(), count, wanted.ritz.values.data());
    return OZR_SPARSE_SUCCESS;
  }
  if (const int status = search_inverse(wanted, inverse, errors.lost ? bearable_bytes : handy_bytes)) return status;
  if (wanted.inverted || !errors.lost || wanted.wish.absolute || least_gain * wanted.rows > wanted.largest)
    return OZR_SPARSE_SUCCESS;
  tell(wanted, errors, rows);
  return OZR_SPARSE_SUCCESS;
}

template int uncover(Wanted<float>&);
template int uncover(Wanted<double>&);

}  // namespace ozr::eigen
