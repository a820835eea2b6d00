// ev, gv and svd: each checks its call and makes its operator; the rest is the same for all.
#include <numeric>

#include "sparse/eigen/operators.h"

namespace ozr::eigen {
namespace {

using sparse::Descriptor, sparse::Head, sparse::Opaque;

constexpr double most_negative_square = -0.001;  // beside the operator's largest eigenvalue

// The arguments that all three have.
template <class T, class I>
struct Job {
  // Only the first letter counts: L for the largest, S for the smallest.
  const char* which;
  // The caller's options. solve writes to them too, when it fills in an iteration limit.
  I* pm;
  I k0;
  I* k;
  // x may be null, and deliver then gives no vectors; e and res are required.
  T *e, *x, *res;
};

// Has to run before anything else reads the arguments, since the later checks follow these
// pointers without a test.
template <class T, class I>
int check(const Job<T, I>& job, const Head* a, const Head* b) {
  if (!job.which || !job.pm || !job.k || !job.e || !job.res || !a || !b) return OZR_SPARSE_NULL_ADDRESS;
  const I* const pm = job.pm;
  const bool numbers_fit = job.k0 >= 1 && pm[OZR_EIGEN_DIGITS] >= 1 && pm[OZR_EIGEN_BASIS] >= 0 &&
                           pm[OZR_EIGEN_ITERATIONS] >= 0 && (pm[OZR_EIGEN_TERMS] == 0 || pm[OZR_EIGEN_TERMS] >= 2);
  return numbers_fit && (*job.which == 'L' || *job.which == 'S') ? OZR_SPARSE_SUCCESS : OZR_SPARSE_INVALID_VALUE;
}

// Where there is no B, A stands for it.
template <class T, class H>
int check_matrices(H* a, Descriptor da, H* b, Descriptor db, bool square) {
  const bool by_rows = a->format == OZR_SPARSE_CSR || a->format == OZR_SPARSE_BSR;
  if (a->base != b->base || a->format != b->format || !by_rows) return OZR_SPARSE_NOT_SUPPORTED;
  const bool same_order = a->rows_of(OZR_SPARSE_PLAIN) == b->rows_of(OZR_SPARSE_PLAIN);
  if (square && (a->rows != a->cols || b->rows != b->cols || !same_order)) return OZR_SPARSE_INVALID_VALUE;
  // Fill and diagonal say nothing about a general matrix, so they need to agree only for the other
  // types.
  if (da.type != db.type || (da.type != OZR_SPARSE_GENERAL && (da.fill != db.fill || da.diagonal != db.diagonal)))
    return OZR_SPARSE_NOT_SUPPORTED;
  for (H* const matrix : {a, b}) {
    const auto* const h = sparse::typed<T>(matrix);
    if (!h || !h->has_values() || h->layout_mismatch) return OZR_SPARSE_NOT_SUPPORTED;
  }
  return OZR_SPARSE_SUCCESS;
}

template <class T, class I>
Wish wish_of(const Job<T, I>& job, int64_t order) {
  // No more pairs than the order are wanted: k0 = 10 with a matrix of order 4 asks for 4. The
  // iteration limit is copied here, so it must be settled before.
  return {.largest = *job.which == 'L',
          .count = std::min<int64_t>(job.k0, order),
          .digits = job.pm[OZR_EIGEN_DIGITS],
          .basis = job.pm[OZR_EIGEN_BASIS],
          .iterations = job.pm[OZR_EIGEN_ITERATIONS],
          .terms = job.pm[OZR_EIGEN_TERMS],
          .vectors = job.pm[OZR_EIGEN_VECTORS] != 0,
          .absolute = job.pm[OZR_EIGEN_ABSOLUTE] != 0,
          .true_residuals = job.pm[OZR_EIGEN_TRUE_RESIDUALS] != 0};
}

// Absolute residuals have the caller's unit, so his numbers stay as they are.
template <class T, class I>
int moderate(Operand<T, I>& matrix, const Job<T, I>& job, int& exponent) {
  // Left out, this keeps the exponent at the 0 its callers start with, and deliver then multiplies
  // by 1.
  return job.pm[OZR_EIGEN_ABSOLUTE] ? int{OZR_SPARSE_SUCCESS} : matrix.moderate(exponent);
}

// Writes the outermost pairs, ascending, with the values times 2^exponent.
template <class T, class I>
int deliver(const Operator<T>& op, const Wish& wish, const Pairs<T>& pairs, const Job<T, I>& job, int exponent) {
  const WorkArray<int64_t> sorted(pairs.count);
  if (!sorted) return OZR_SPARSE_NO_MEMORY;
  std::iota(sorted.data(), sorted.data() + pairs.count, 0);
  // The index breaks ties, so equal values keep the order in which the solver gave them.
  std::sort(sorted.data(), sorted.data() + pairs.count,
            [&](int64_t i, int64_t j) { return std::pair(pairs.values[i], i) < std::pair(pairs.values[j], j); });
  const bool roots = op.kind == Kind::gram;
  // The gram eigenvalues are squares of singular values, so rounding alone should bring them below
  // zero. Beside a largest one of 100, -0.05 passes and becomes 0 below, but -0.2 is a failure.
  if (roots && pairs.count > 0 && pairs.values[sorted[0]] < most_negative_square * pairs.largest)
    return OZR_SPARSE_INTERNAL_ERROR;
  const int64_t count = std::min(pairs.count, wish.count), n = op.order;
  for (int64_t i = 0; i < count; ++i) {
    // Of 5 pairs with 3 wanted, the largest are sorted places 2 to 4 and the smallest 0 to 2,
    // ascending in both cases.
    const int64_t j = sorted[wish.largest ? pairs.count - count + i : i];
    // The exponent is that of the matrix, not of its square, so it is applied after the root.
    job.e[i] = std::ldexp(roots ? std::sqrt(std::max(pairs.values[j], T(0))) : pairs.values[j], exponent);
    job.res[i] = pairs.residuals[j];
    if (job.x && pairs.vectors) entry::copy(&n, &pairs.vectors[j * n], &unit, job.x + i * n, &unit);
  }
  *job.k = static_cast<I>(count);
  return OZR_SPARSE_SUCCESS;
}

// The common end of ev, gv and svd: settles the options, runs one of the two solvers and delivers.
// The operator comes in checked, and for gv already factored. b stays empty unless there is a
// second matrix.
template <class T, class I>
int solve(MatrixOperator<T, I>& op, const Job<T, I>& job, int exponent = 0, const Triangle<T>& b = {}) {
  const I method = job.pm[OZR_EIGEN_METHOD];
  // Every method other than these two takes the contour road.
  const bool contour = method != OZR_EIGEN_AUTOMATIC && method != OZR_EIGEN_KRYLOV_SCHUR;
  // A limit of 0 means the default of the chosen road. It is written through the reference into
  // the caller's pm, before wish_of reads it.
  if (I& limit = job.pm[OZR_EIGEN_ITERATIONS]; limit == 0) limit = contour ? contour_iterations : krylov_iterations;
  const Wish wish = wish_of(job, op.order);
  Pairs<T> pairs;
  // An empty matrix needs no solver: deliver finds no pairs and sets *k to 0.
  if (op.order > 0) {
    OwnedTriangle<T> a;
    int status = op.prepare(contour);
    // Only quadrature reads the triangle of A. Krylov-Schur works through the operator and a gram
    // problem through its polynomial, so a stays empty for them.
    if (!status && contour && op.kind != Kind::gram) status = op.a.cut_triangle(a);
    if (!status) status = contour ? contour_road<T>(op, {a.view(), b}, wish, pairs) : krylov_schur<T>(op, wish, pairs);
    if (status) return status;
  }
  return deliver<T>(op, wish, pairs, job, exponent);
}

// Passes A as the second matrix too, which makes the comparisons of the two hold trivially. The
// values are never scaled here, so solve keeps its exponent of 0.
template <class T, class I>
int ev(const char* which, I* pm, Opaque<I>* a, Descriptor d, I k0, I* k, T* e, T* x, T* res) {
  const Job<T, I> job{which, pm, k0, k, e, x, res};
  if (const int status = check(job, a, a)) return status;
  if (const int status = check_matrices<T>(a, d, a, d, true)) return status;
  Operand<T, I> matrix(*sparse::typed<T>(a), d);
  if (!matrix.handle) return OZR_SPARSE_NO_MEMORY;
  if (const int status = matrix.check_symmetry()) return status;
  MatrixOperator op(matrix);
  return solve(op, job);
}

template <class T, class I>
int gv(const char* which, I* pm, Opaque<I>* a, Descriptor da, Opaque<I>* b, Descriptor db, I k0, I* k, T* e, T* x,
       T* res) {
  const Job<T, I> job{which, pm, k0, k, e, x, res};
  if (const int status = check(job, a, b)) return status;
  if (const int status = check_matrices<T>(a, da, b, db, true)) return status;
  Operand<T, I> first(*sparse::typed<T>(a), da), second(*sparse::typed<T>(b), db);
  if (!first.handle || !second.handle) return OZR_SPARSE_NO_MEMORY;
  // Both matrices have to pass, as the solvers take the pencil to be symmetric.
  for (const auto* operand : {&first, &second})
    if (const int status = operand->check_symmetry()) return status;
  int exponent = 0, exponent_of_b = 0;
  if (const int status = moderate(first, job, exponent)) return status;
  if (const int status = moderate(second, job, exponent_of_b)) return status;
  // Cut after both matrices were moderated, so it has the scale that the operator works with. It
  // serves the factorization and then the contour road, so it must live until solve returns.
  OwnedTriangle<T> triangle;
  if (const int status = second.cut_triangle(triangle)) return status;
  PencilOperator op(first, second);
  if (const int status = op.factor(triangle.view())) return status;
  // If A was divided by 2^10 and B by 2^4, the eigenvalues found are too small by 2^6, the
  // difference.
  return solve<T, I>(op, job, exponent - exponent_of_b, triangle.view());
}

template <class T, class I>
int svd(const char* which, const char* side, I* pm, Opaque<I>* a, Descriptor d, I k0, I* k, T* e, T* xl, T* xr,
        T* res) {
  // side is read while the job is built, so this test can't wait for check.
  if (!side) return OZR_SPARSE_NULL_ADDRESS;
  const Job<T, I> job{which, pm, k0, k, e, *side == 'L' ? xl : xr, res};
  if (const int status = check(job, a, a)) return status;
  // Any letter but L has put xr into the job by now; this stops the call before that is used.
  if (*side != 'L' && *side != 'R') return OZR_SPARSE_INVALID_VALUE;
  // The matrix may be rectangular, so neither equal dimensions nor symmetry are asked for.
  if (const int status = check_matrices<T>(a, d, a, d, false)) return status;
  Operand<T, I> matrix(*sparse::typed<T>(a), d);
  if (!matrix.handle) return OZR_SPARSE_NO_MEMORY;
  int exponent = 0;
  if (const int status = moderate(matrix, job, exponent)) return status;
  GramOperator op(matrix, *side == 'L');
  // One exponent is enough, although the operator has the matrix twice: deliver takes the root
  // first.
  return solve<T, I>(op, job, exponent);
}

}  // namespace

// clang-format off
#define ENTRY(name, w, p, ...) OZR_EXPORT(int32_t, ozr_sparse_##p##_##name##_##w, name, const char*, __VA_ARGS__)
#define EXPORT(w, p, T, I)                                                                   \
  ENTRY(ev, w, p, I*, Opaque<I>*, Descriptor, I, I*, T*, T*, T*)                             \
  ENTRY(gv, w, p, I*, Opaque<I>*, Descriptor, Opaque<I>*, Descriptor, I, I*, T*, T*, T*)     \
  ENTRY(svd, w, p, const char*, I*, Opaque<I>*, Descriptor, I, I*, T*, T*, T*, T*)
OZR_FOR_REAL_SPARSE(EXPORT)
// clang-format on

}  // namespace ozr::eigen
