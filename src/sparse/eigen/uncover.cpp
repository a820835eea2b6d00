// The look afterwards. Rounding beside huge eigenvalues, such as those of supports that a penalty holds, hides small
// ones. An inverse still has them if their rows are small, too. If it can't be had, the residuals tell what is missing.
#include "sparse/eigen/search.h"

namespace ozr::eigen {
namespace {

// In a pencil's unit a small residual needn't mean much.
template <class T>
bool all_within_tolerance(const Wanted<T>& wanted) {
  const Wish& wish = wanted.wish;
  bool all = wish.vectors && (wanted.op.symmetric() || wish.absolute);
  for (int64_t j = 0; j < wish.count; ++j) all &= wanted.residuals[j] < wanted.tolerance * wanted.size_of(j);
  return all;
}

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
  const bool is_final = wanted.inverted || count == wanted.basis.size(), is_exact = !wanted.basis.loses_digits();
  if (wanted.op.kind == Kind::gram || (is_final && is_exact) || all_within_tolerance(wanted)) return OZR_SPARSE_SUCCESS;
  Errors<T> errors(count);
  if (!errors) return OZR_SPARSE_NO_MEMORY;
  if (const int status = errors.find(wanted)) return status;
  if (errors.exact) return OZR_SPARSE_SUCCESS;
  Inverse<T> inverse(wanted.op, wanted.wish.largest);
  if (const int status = inverse.read()) return status == OZR_SPARSE_NOT_SUPPORTED ? int{OZR_SPARSE_SUCCESS} : status;
  const RowSizes<T>& rows = inverse.rows();
  wanted.rows = rows.under(wanted.basis.vector(0), count, wanted.ritz.values[0]);

  const bool beside_huge = is_final || least_gain * wanted.rows > wanted.largest;
  if (beside_huge && !is_final)
    if (const int status = search_beside(wanted, errors)) return status;

  // No factors know more of an eigenvalue that is 0 beside its rows, such as that of a graph. Others may well be 0,
  // too, as those of a graph's parts, and are exact beside their rows.
  bool all_zero = true, lost = false, hidden = false;
  for (int64_t j = 0; j < count; ++j) {
    const double size = rows.under_most(wanted.basis.vector(j));
    const double rounding = roundings * std::numeric_limits<T>::epsilon() * size;
    const bool is_zero = std::abs(double{errors.quotients[j]}) <= rounding;
    if (is_zero) errors.sizes[j] = 0;
    all_zero &= is_zero;
    lost |= errors.sizes[j] > wanted.tolerance * size;
    hidden |= errors.sizes[j] > least_gain * rounding;
  }
  // Nor do they of values beside a huge one that is wanted, too.
  if (beside_huge) {
    if (hidden && !wanted.wish.absolute) tell(wanted, errors, rows);
    return OZR_SPARSE_SUCCESS;
  }
  if (all_zero) {
    std::copy_n(errors.quotients.data(), count, wanted.ritz.values.data());
    return OZR_SPARSE_SUCCESS;
  }
  if (const int status = search_inverse(wanted, inverse, lost ? bearable_bytes : handy_bytes)) return status;
  if (wanted.inverted || !lost || wanted.wish.absolute || least_gain * wanted.rows > wanted.largest)
    return OZR_SPARSE_SUCCESS;
  tell(wanted, errors, rows);
  return OZR_SPARSE_SUCCESS;
}

template int uncover(Wanted<float>&);
template int uncover(Wanted<double>&);

}  // namespace ozr::eigen
