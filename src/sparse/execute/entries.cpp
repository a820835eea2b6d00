// The entries with dense operands. Each checks its call, and answers it by the plan that serves it, by the data of an
// analysed Gauss-Seidel step, or else by the default procedure.
#include "sparse/defaults.h"
#include "sparse/smoothers/gauss_seidel.h"

namespace ozr::sparse {
namespace {

// Every entry but the Gauss-Seidel and LU steps passes through here, and nothing of the matrix is
// read before the null test. With op applied, x has as many rows as op(A) has columns and y as
// many as it has rows, hence cols_of for ldx and rows_of for ldy. The vector entries leave layout,
// columns and strides at the defaults of Call.
template <class T>
int check(const Head* a, const Call<T>& c) {
  if (!a || !c.x || !c.y) return OZR_SPARSE_NULL_ADDRESS;
  const bool fits = valid_operation(c.op) && valid(c.descriptor) && c.columns >= 1 &&
                    valid_dense(c.layout, a->cols_of(c.op), c.columns, c.ldx) &&
                    valid_dense(c.layout, a->rows_of(c.op), c.columns, c.ldy);
  return fits ? OZR_SPARSE_SUCCESS : OZR_SPARSE_INVALID_VALUE;
}

// Adds what a solve needs to the checks of a product. A general descriptor names no triangle or
// diagonal to solve with, so it is turned down before the shape is looked at.
template <class T>
int check_solve(const Head* a, const Call<T>& c) {
  if (const int status = check(a, c)) return status;
  if (c.descriptor.type == OZR_SPARSE_GENERAL) return OZR_SPARSE_NOT_SUPPORTED;
  if (a->rows != a->cols) return OZR_SPARSE_INVALID_VALUE;
  return a->layout_mismatch ? OZR_SPARSE_NOT_SUPPORTED : OZR_SPARSE_SUCCESS;
}

// Null unless it has values of this type.
template <class T, class H>
auto* usable(H* a) {
  // A matrix of another element type and one that has only a pattern both give null, and callers
  // answer both with "not supported".
  auto* const h = typed<T>(a);
  return h && h->has_values() ? h : nullptr;
}

// What is left of a product or solve with alpha 0; x is not read.
template <class T, class I>
int scale_result(const Handle<T, I>& h, const Call<T>& c) {
  // A line is what lies together in memory. For a result of 3 rows and 2 columns, storage by rows
  // gives 3 lines of 2 elements and storage by columns 2 lines of 3. Whatever lies between the
  // length and ldy stays untouched.
  const int64_t rows = h.rows_of(c.op), lines = c.by_rows() ? rows : c.columns, length = c.by_rows() ? c.columns : rows;
  // With beta 0 the old y is not multiplied, as a NaN or infinity in it would survive. Solves pass
  // beta 0 and so get zeros.
  for (int64_t line = 0; line < lines; ++line)
    for (T *y = c.y + line * c.ldy, *const end = y + length; y < end; ++y) *y = c.beta == T(0) ? T(0) : c.beta * *y;
  return OZR_SPARSE_SUCCESS;
}

// mv without values. A result whose rows are only counted so far has no pattern either.
template <class T, class I>
int multiply_pattern(const Handle<T, I>& h, const Call<T>& c) {
  // The test of col_index keeps out a result that has row counts but no columns yet.
  const bool served = (h.format == OZR_SPARSE_CSR || h.format == OZR_SPARSE_CSC) && h.inner->col_index &&
                      c.descriptor.type == OZR_SPARSE_GENERAL;
  if (!served) return OZR_SPARSE_NOT_SUPPORTED;
  return c.alpha == T(0) ? scale_result(h, c) : pattern_product(h, c);
}

// Nothing where the call is left to the default procedure.
template <class T, class I>
std::optional<int> run_analysed(const Handle<T, I>& h, int kind, const Call<T>& call) {
  const Plan<T, I>* const plan = h.plans.serving(kind, call);
  // For these two kinds alpha 0 does not make the result zero: b still counts, so scale_result
  // would be wrong for them.
  const bool step = kind == OZR_SPARSE_SYMGS || kind == OZR_SPARSE_LU_SMOOTHER;
  // With alpha 0 a plan need not run, since scaling y is all that remains. If a dot product is
  // wanted too, scaling alone would leave it unset, so the call goes to the default procedure.
  if (call.alpha == T(0) && !step) return plan && !call.dot ? std::optional(scale_result(h, call)) : std::nullopt;
  if (!plan) return borrow_from_step(h, kind, call);
  // A plan may decline a call with left_to_default. That value is turned into nothing here, so
  // that it cannot reach the caller as a status.
  const int status = plan->means.procedure(plan->means, call);
  return status == left_to_default ? std::nullopt : std::optional(status);
}

// Except in CSR, base 0 goes with rows and base 1 with columns.
template <class T>
bool layout_fits(const Head& a, const Call<T>& c) {
  // A by-row layout thus fits a CSC or BSR matrix of base 0, and a by-column layout one of base 1.
  return a.format == OZR_SPARSE_CSR || c.by_rows() == (a.base == 0);
}

// What an analysis serves is served without one.
template <class T>
bool default_mm_takes(const Head& a, const Call<T>& c) {
  if (a.format != OZR_SPARSE_BSR) return layout_fits(a, c);
  if (!layout_fits(a, c)) return Purpose::of(OZR_SPARSE_MM, c).is_whole();
  return !(is_complex<T> && c.descriptor.type == OZR_SPARSE_TRIANGULAR && c.op == OZR_SPARSE_CONJUGATE_TRANSPOSE);
}

// A BSR matrix with a block diagonal descriptor is taken in either layout. Otherwise the layout
// has to fit, and for BSR a conjugate transpose is taken with a plain diagonal only.
template <class T>
bool default_trsm_takes(const Head& a, const Call<T>& c) {
  if (a.format == OZR_SPARSE_BSR && c.descriptor.type == OZR_SPARSE_BLOCK_DIAGONAL) return true;
  if (!layout_fits(a, c)) return false;
  return a.format != OZR_SPARSE_BSR || c.descriptor.type == OZR_SPARSE_DIAGONAL ||
         c.op != OZR_SPARSE_CONJUGATE_TRANSPOSE;
}

// Uses typed and not usable, because a matrix without values still has an answer here:
// multiply_pattern.
template <class T, class H>
int mv(int op, T alpha, H* a, Descriptor d, const T* x, T beta, T* y) {
  const Call<T> call{op, d, alpha, beta, x, y};
  if (const int status = check(a, call)) return status;
  auto* const h = typed<T>(a);
  if (!h) return OZR_SPARSE_NOT_SUPPORTED;
  if (!h->has_values()) return multiply_pattern(*h, call);
  const auto status = run_analysed(*h, OZR_SPARSE_MV, call);
  return status ? *status : default_product(*h, call);
}

// The dot address is tested before anything else. It enters the call only after the checks, and
// from then on tells run_analysed that scaling y is not enough.
template <class T, class H>
int dotmv(int op, T alpha, H* a, Descriptor d, const T* x, T beta, T* y, T* dot) {
  Call<T> call{op, d, alpha, beta, x, y};
  if (const int status = dot ? check(a, call) : OZR_SPARSE_NULL_ADDRESS) return status;
  auto* const h = usable<T>(a);
  if (!h || h->layout_mismatch) return OZR_SPARSE_NOT_SUPPORTED;
  call.dot = dot;
  // A plan that answers has to have written the dot product as well, since nothing is added after
  // it.
  if (const auto status = run_analysed(*h, OZR_SPARSE_DOTMV, call)) return *status;
  // Here product and dot product are two steps in this order, so that the second reads the
  // finished y.
  if (const int status = default_product(*h, call)) return status;
  *dot = dot_product(h->rows_of(op), x, y);
  return OZR_SPARSE_SUCCESS;
}

// A plan is asked before default_mm_takes, so a layout that the default procedure refuses can
// still be served after an analysis.
template <class T, class H>
int mm(int op, T alpha, H* a, Descriptor d, int layout, const T* b, int64_t columns, int64_t ldb, T beta, T* c,
       int64_t ldc) {
  const Call<T> call{op, d, alpha, beta, b, c, layout, columns, ldb, ldc};
  if (const int status = check(a, call)) return status;
  auto* const h = usable<T>(a);
  if (!h || h->layout_mismatch) return OZR_SPARSE_NOT_SUPPORTED;
  if (const auto status = run_analysed(*h, OZR_SPARSE_MM, call)) return *status;
  return default_mm_takes(*h, call) ? default_product(*h, call) : OZR_SPARSE_NOT_SUPPORTED;
}

// Beta is a fixed 0: a solve overwrites y and has no use for its old contents.
template <class T, class H>
int trsv(int op, T alpha, H* a, Descriptor d, const T* x, T* y) {
  const Call<T> call{op, d, alpha, T(0), x, y};
  if (const int status = check_solve(a, call)) return status;
  auto* const h = usable<T>(a);
  if (!h) return OZR_SPARSE_NOT_SUPPORTED;
  const auto status = run_analysed(*h, OZR_SPARSE_TRSV, call);
  return status ? *status : default_solve(*h, call);
}

// As in mm, the limits of the default procedure are looked at only when no plan has answered.
template <class T, class H>
int trsm(int op, T alpha, H* a, Descriptor d, int layout, const T* x, int64_t columns, int64_t ldx, T* y, int64_t ldy) {
  const Call<T> call{op, d, alpha, T(0), x, y, layout, columns, ldx, ldy};
  if (const int status = check_solve(a, call)) return status;
  auto* const h = usable<T>(a);
  if (!h) return OZR_SPARSE_NOT_SUPPORTED;
  if (const auto status = run_analysed(*h, OZR_SPARSE_TRSM, call)) return *status;
  return default_trsm_takes(*h, call) ? default_solve(*h, call) : OZR_SPARSE_NOT_SUPPORTED;
}

// Both symgs entries end here. The x of the call holds the right-hand side b, and its y holds the
// iterate, which is read as the old x and overwritten with the new one. With alpha 0 the default
// step takes the old x as zero.
template <class T, class H>
int sweep(H* a, const Call<T>& call, bool with_product) {
  if (call.op != OZR_SPARSE_PLAIN) return OZR_SPARSE_NOT_SUPPORTED;
  // The address of the product is required only of the entry that returns one.
  if (!a || !call.x || !call.y || (with_product && !call.product)) return OZR_SPARSE_NULL_ADDRESS;
  if (a->format != OZR_SPARSE_CSR) return OZR_SPARSE_NOT_SUPPORTED;
  // The step does not go through check, so descriptor and shape are tested here, after the null
  // test that makes reading them possible.
  if (!valid(call.descriptor) || a->rows != a->cols) return OZR_SPARSE_INVALID_VALUE;
  auto* const h = usable<T>(a);
  if (!h) return OZR_SPARSE_NOT_SUPPORTED;
  const auto status = run_analysed(*h, OZR_SPARSE_SYMGS, call);
  return status ? *status : default_symgs(*h, call);
}
template <class T, class H>
int symgs(int op, H* a, Descriptor d, T alpha, const T* b, T* x) {
  return sweep<T>(a, {.op = op, .descriptor = d, .alpha = alpha, .x = b, .y = x}, false);
}
template <class T, class H>
int symgs_mv(int op, H* a, Descriptor d, T alpha, const T* b, T* x, T* y) {
  return sweep<T>(a, {.op = op, .descriptor = d, .alpha = alpha, .x = b, .y = x, .product = y}, true);
}

// Takes the diagonal and its inverses from the caller. If either is missing the answer is "not
// supported", while a missing matrix, x or b is a null address.
template <class T, class H>
int lu_smoother(int op, H* a, Descriptor d, const T* diag, const T* diag_inv, T* x, const T* b) {
  if (!a || !x || !b) return OZR_SPARSE_NULL_ADDRESS;
  if (!diag || !diag_inv || op != OZR_SPARSE_PLAIN || d.type != OZR_SPARSE_GENERAL) return OZR_SPARSE_NOT_SUPPORTED;
  // Under if constexpr the other branch is not compiled for complex types, so default_lu_smoother
  // is not needed for them.
  if constexpr (is_complex<T>) {
    return OZR_SPARSE_NOT_SUPPORTED;
  } else {
    auto* const h = usable<T>(a);
    if (!h || h->format != OZR_SPARSE_BSR || h->base != 0 || h->layout_mismatch) return OZR_SPARSE_NOT_SUPPORTED;
    if (h->rows != h->cols) return OZR_SPARSE_INVALID_VALUE;
    // Alpha is not set, and run_analysed does not look at it for this kind.
    const Call<T> call{.descriptor = d, .x = b, .y = x, .diag = diag, .diag_inv = diag_inv};
    const auto status = run_analysed(*h, OZR_SPARSE_LU_SMOOTHER, call);
    return status ? *status : default_lu_smoother(*h, call);
  }
}

}  // namespace

// clang-format off
#define ENTRY(name, w, p, ...) OZR_EXPORT(int32_t, ozr_sparse_##p##_##name##_##w, name, int32_t, __VA_ARGS__)
#define EXPORT(w, p, T, I)                                                                 \
  ENTRY(mv, w, p, T, Opaque<I>*, Descriptor, const T*, T, T*)                              \
  ENTRY(dotmv, w, p, T, Opaque<I>*, Descriptor, const T*, T, T*, T*)                       \
  ENTRY(mm, w, p, T, Opaque<I>*, Descriptor, int32_t, const T*, I, I, T, T*, I)            \
  ENTRY(trsv, w, p, T, Opaque<I>*, Descriptor, const T*, T*)                               \
  ENTRY(trsm, w, p, T, Opaque<I>*, Descriptor, int32_t, const T*, I, I, T*, I)             \
  ENTRY(symgs, w, p, Opaque<I>*, Descriptor, T, const T*, T*)                              \
  ENTRY(symgs_mv, w, p, Opaque<I>*, Descriptor, T, const T*, T*, T*)                       \
  ENTRY(lu_smoother, w, p, Opaque<I>*, Descriptor, const T*, const T*, T*, const T*)
OZR_FOR_SPARSE(EXPORT)
// clang-format on

}  // namespace ozr::sparse
