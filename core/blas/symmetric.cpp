// Serial multiplies with symmetric matrices and updates of one triangle on our own kernels. Multiplies that are wrong
// or empty, and in strict mode small ones, go to the published BLAS as they are.
#include "common/work.h"
#include "core/blas/engine/engine.h"
#include "core/blas/engine/products.h"
#include "core/blas/free_cuts.h"
#include "core/blas/kernels.h"
#include "core/blas/small_multiply.h"
#include "core/common/published.h"
#include "core/common/rejected.h"

// Each entry point describes its arguments, checks them, and picks a way to the result by size and
// mode. Updates of a triangle share TriangleUpdate: small ones form a whole product on the stack
// and add its triangle to C, larger ones multiply into a target that knows the triangle.
// Multiplies with a symmetric or Hermitian A go to NarrowProduct when A is small or C is narrow,
// to the packed engine when both sizes suffice, and otherwise to the published routine. Beta must
// reach C once, so where several products add up, the later ones use 1.
#define DECLARE(name, op, ret, ...) extern "C" ret name##_(...);
OZR_BLAS_PUBLISHED(DECLARE)

namespace ozr::core {
namespace {

// Declared but not defined, so a type without a specialization fails to compile.
template <class T>
struct Published;
template <>
struct Published<float> {
  static constexpr auto symm = ssymm_;
};
template <>
struct Published<double> {
  static constexpr auto symm = dsymm_;
};
// Just the complex types have hemm, so code that names it must sit behind a compile-time branch,
// as in symm.
template <>
struct Published<cfloat> {
  static constexpr auto symm = csymm_, hemm = chemm_;
};
template <>
struct Published<cdouble> {
  static constexpr auto symm = zsymm_, hemm = zhemm_;
};

// Orders from which packing pays; measured.
template <class T>
int64_t least_order() {
  // With 16 rows in a strip this gives 48, with 32 rows it gives 64.
  return std::max<int64_t>(48, 2 * strip_kernels<T>().rows);
}

// The triangle of C := W + beta*C, or W + its transpose + beta*C. W has no gaps between its columns.
template <bool hermitian, class T>
OZR_HOT void add_triangle(int64_t n, bool lower, bool both, const T* __restrict w, real_t<T> beta, T* __restrict c,
                          int64_t ldc) {
  // The diagonal belongs to both triangles: for n = 3 and j = 1, lower takes rows 1 and 2, upper
  // takes rows 0 and 1.
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = lower ? j : 0, end = lower ? n : j + 1; i < end; ++i) {
      T sum = w[i + j * n];
      // With W = alpha*A*op(B), the mirrored element of W is the matching element of the second
      // product, so one multiply serves both. If w(1,0) = 2 and w(0,1) = 5, c(1,0) gets 7.
      if (both) sum += hermitian ? conjugate(w[j + i * n]) : w[j + i * n];
      // When beta is zero C is not read, so a NaN or unset value in it can't reach the result.
      c[i + j * ldc] = beta == 0 ? sum : sum + beta * c[i + j * ldc];
    }
}

// The triangle of alpha*op(A)*op(B) + beta*C.
template <class T, bool hermitian>
struct TriangleUpdate {
  // Negative if the letter is neither U nor L. It must be declared before part, whose initializer
  // reads it.
  int32_t uplo;
  blas::Factors op;
  int64_t n, k;
  // Holds the address of part, which limits writes to the triangle.
  Target<T> target;
  Triangle part{uplo == blas::uplo_lower, 0, hermitian};

  TriangleUpdate(ozr_letter uplo, blas::Factors op, int64_t n, int64_t k, T* c, int64_t ldc)
      : uplo(blas::option_code(uplo, "UL", -1)), op(op), n(n), k(k), target{c, ldc, &part} {}
  // A copy's target would still point to the part of the object it was copied from.
  TriangleUpdate(const TriangleUpdate&) = delete;

  // Without products, and A and B are not read.
  bool only_scales(T alpha) const { return n == 0 || k == 0 || alpha == T(0); }
  void scale_only(T beta) const { scale(n, n, beta, target); }
  // op(A) is n by k and op(B) is k by n. The call names the full n by n result, and the target
  // narrows it to the triangle.
  void add(T alpha, const T* a, int64_t lda, const T* b, int64_t ldb, T beta) const {
    const auto rows = blas::blas_initialize_matrix(nullptr, nullptr, op.a, n, k, a, lda);
    const auto columns = blas::blas_initialize_matrix(nullptr, nullptr, op.b, k, n, b, ldb);
    multiply(n, n, k, alpha, General<T>{Lines<T>::of_a(rows), true}, General<T>{Lines<T>::of_b(columns), false}, beta,
             target);
  }

  // Small ones take a whole product W = alpha*op(A)*op(B), whose transpose is the second product of a rank-2k update.
  static constexpr int64_t most_elements = 48 * 48 * 16 / sizeof(T);
  // For double the limit is 4608 elements, so n = 67 (4489) is small and n = 68 (4624) is not.
  // add_small relies on this bound, because W must fit its fixed array.
  bool is_small() const { return n * n <= most_elements && !cbwr::strict(); }
  // With packed operands only the triangle's tiles are multiplied; measured.
  bool packing_pays() const {
    // Example with 16 rows: least is 24 + 16 + 4 = 44, or 41 for complex elements once k reaches
    // 60. Real elements need n of at least 48 in any case.
    const int64_t rows = strip_kernels<T>().rows;
    const int64_t least = 24 + rows + (is_complex<T> && k >= 60 ? 1 : rows / 4);
    return k >= (sizeof(T) > 8 ? 6 : 12) && n >= (is_complex<T> ? least : std::max<int64_t>(48, least));
  }
  // Requires is_small(). C is not touched until W is complete; with both set, the mirror image of
  // W is added too.
  void add_small(T alpha, const T* a, int64_t lda, const T* b, int64_t ldb, T beta, bool both) const {
    using R = real_t<T>;
    // Declared as real numbers, so no constructor of a complex type runs over it. It takes 36864
    // bytes for each element type.
    alignas(64) R memory[most_elements * parts];
    T* const w = reinterpret_cast<T*>(memory);
    const auto multiply = [&](T factor, const T* x, int64_t ldx, const T* y, int64_t ldy, T old) {
      // W is stored with n as its column step, as add_triangle expects. If the unpacked kernels
      // decline, the same arguments run through the serial multiply.
      const blas::GemmArguments<T> g{op.a, op.b, n, n, k, factor, x, ldx, y, ldy, old, w, n};
      if (!multiply_unpacked(g)) g.run_serially();
    };
    multiply(alpha, a, lda, b, ldb, T(0));
    // add_triangle takes a real beta. A truly complex one is applied to the triangle beforehand,
    // and 1 then keeps it from being applied twice.
    if (std::imag(beta) != 0) {
      scale(n, n, beta, target);
      beta = 1;
    }
    add_triangle<hermitian>(n, part.lower, both, w, std::real(beta), target.c, target.ld);
    // A Hermitian matrix has a real diagonal, but rounding or the old C may leave imaginary parts
    // there.
    if constexpr (hermitian)
      for (int64_t j = 0; j < n; ++j) target.clear_imaginary({j, 1}, j);
  }

 private:
  // 1 for real elements, 2 for complex ones.
  static constexpr int64_t parts = sizeof(T) / sizeof(real_t<T>);
};

// An update's name without the precision, and the places of some arguments.
struct Signature {
  const char* name;
  // Places count from 1 in the routine's own argument list. For SYRK, n is third, lda seventh and
  // ldc tenth.
  int64_t n, lda, ldb, ldc;
};

// True tells the caller to return without doing the update. The check borrows the numbering of a
// general multiply and translates it: there ldc is argument 13, which for SYRK becomes 10. A wrong
// uplo is argument 1 and so wins over whatever else was found.
template <class T, bool hermitian>
bool reports_wrong_argument(const Signature& routine, const TriangleUpdate<T, hermitian>& update, int64_t lda,
                            int64_t ldb) {
  const int64_t found =
      blas::wrong_gemm_argument(update.op.a, update.op.b, update.n, update.n, update.k, lda, ldb, update.target.ld);
  if (update.uplo >= 0 && found == 0) return false;
  const int64_t wrong = update.uplo < 0 ? 1
                        : found <= 2    ? found + (found > 0)  // the letters come after uplo
                        : found == 3    ? routine.n
                        : found == 5    ? routine.n + 1
                        : found == 8    ? routine.lda
                        : found == 10   ? routine.ldb
                                        : routine.ldc;
  return rejected<T>(routine.name, -wrong);
}

// A vector times itself, or its conjugate. Single sums of the whole depth would wait for themselves, and lose digits.
template <bool hermitian, class T>
T square(int64_t n, const T* x, int64_t step) {
  T sum = 0;
  // The body sets count before the loop's increment reads it. If the limit were 400, n = 1000
  // would go as 400, 400 and 200.
  for (int64_t count; n > 0; n -= count, x += count * step) {
    count = std::min(n, deepest_small_multiply);
    if constexpr (!is_complex<T>) sum += kernel::dot(&count, x, &step, x, &step);
    else if constexpr (hermitian) sum += std::real(kernel::dotc(&count, x, &step, x, &step));
    else sum += kernel::dotu(&count, x, &step, x, &step);
  }
  return sum;
}

// S is the type of alpha and beta.
template <class T, bool hermitian, class S>
void rank_k(ozr_letter uplo, ozr_letter trans, ozr_in n, ozr_in k, const S* alpha, const T* a, ozr_in lda,
            const S* beta, T* c, ozr_in ldc) {
  const TriangleUpdate<T, hermitian> update(uplo, blas::factors_with_itself<T, hermitian>(trans), *n, *k, c, *ldc);
  // A is both factors, so lda is checked twice and both places lead to argument 7.
  if (reports_wrong_argument({hermitian ? "HERK" : "SYRK", 3, 7, 7, 10}, update, *lda, *lda)) return;
  if (update.only_scales(*alpha)) return update.scale_only(*beta);
  // C is a single element here, so a sum of squares replaces the whole multiply. With FreeCuts in
  // use, neither this nor the small path is taken.
  if (*n == 1 && !FreeCuts::in_use() && !cbwr::strict()) {
    // Untransposed, A is one row whose elements lie lda apart; otherwise it is one column of
    // neighbours.
    const T product = *alpha * square<hermitian>(*k, a, is(update.op.a, 'N') ? *lda : 1);
    // As in add_triangle, C is not read when beta is zero.
    const T sum = *beta == S(0) ? product : product + *beta * *c;
    *c = hermitian ? T(std::real(sum)) : sum;
    return;
  }
  // Even a small update is packed if k and n are large enough for the saved half of the product to
  // matter.
  if (!FreeCuts::in_use() && update.is_small() && !update.packing_pays())
    return update.add_small(*alpha, a, *lda, a, *lda, *beta, false);
  update.add(*alpha, a, *lda, a, *lda, *beta);
}

// S is the type of beta.
template <class T, bool hermitian, class S>
void rank_2k(ozr_letter uplo, ozr_letter trans, ozr_in n, ozr_in k, const T* alpha, const T* a, ozr_in lda, const T* b,
             ozr_in ldb, const S* beta, T* c, ozr_in ldc) {
  const TriangleUpdate<T, hermitian> update(uplo, blas::factors_with_itself<T, hermitian>(trans), *n, *k, c, *ldc);
  if (reports_wrong_argument({hermitian ? "HER2K" : "SYR2K", 3, 7, 9, 12}, update, *lda, *ldb)) return;
  if (update.only_scales(*alpha)) return update.scale_only(*beta);
  // packing_pays() is not asked here, since one whole product already yields both terms, while the
  // packed way needs two multiplies.
  if (update.is_small()) return update.add_small(*alpha, a, *lda, b, *ldb, T(*beta), true);
  // This call applies beta, so it must come first. The second one adds to its result with 1;
  // swapped, the first product would be scaled by beta as well.
  update.add(*alpha, a, *lda, b, *ldb, *beta);
  // The second term is the mirror image of the first: the conjugate transpose of alpha*A*B^H is
  // conj(alpha)*B*A^H.
  update.add(hermitian ? conjugate(*alpha) : *alpha, b, *ldb, a, *lda, T(1));
}

// One triangle of a general product, which the published BLAS lacks.
template <class T>
void gemmt(ozr_letter uplo, ozr_letter transa, ozr_letter transb, ozr_in n, ozr_in k, const T* alpha, const T* a,
           ozr_in lda, const T* b, ozr_in ldb, const T* beta, T* c, ozr_in ldc) {
  // The two letters are independent and nothing is conjugated beyond what they ask for. The result
  // need not be symmetric; the other triangle of C is simply left alone.
  const TriangleUpdate<T, false> update(uplo, {transa, transb}, *n, *k, c, *ldc);
  if (reports_wrong_argument({"GEMMT", 4, 8, 10, 13}, update, *lda, *ldb)) return;
  if (update.only_scales(*alpha)) return update.scale_only(*beta);
  if (update.is_small() && !update.packing_pays()) return update.add_small(*alpha, a, *lda, b, *ldb, *beta, false);
  update.add(*alpha, a, *lda, b, *ldb, *beta);
}

// C := alpha*A*B + beta*C, or alpha*B*A + beta*C. Small A are mirrored. Others go by halves, if C has few columns or
// rows: what lies beside the small squares on A's diagonal is a product with the stored block and one with its mirror
// image.
template <class T, bool hermitian>
struct NarrowProduct {
  bool left, lower;
  // The size of B and C that A does not act on: their columns if A is on the left, else their
  // rows.
  int64_t others;
  T alpha;
  const T* a;
  int64_t lda;
  const T* b;
  int64_t ldb;
  T* c;
  int64_t ldc;

  static constexpr int64_t most_mirrored = 48 * 48 * 16 / sizeof(T);  // elements
  // For complex double the limit is 2304 elements, exactly order 48. run_square may be given
  // nothing larger, as its array has this size.
  static bool is_small(int64_t order) { return order * order <= most_mirrored; }

  void run(int64_t order, T beta) const {
    if (order == 1) {  // C is a vector, and so is B
      // The imaginary part of a Hermitian diagonal is ignored, here as in mirror. B then acts as a
      // matrix with one row or column, multiplied by a vector of length one.
      const T value = hermitian ? T(std::real(*a)) : *a;
      const int64_t one = 1;
      if (left) return kernel::gemv("T", &one, &others, &alpha, b, &ldb, &value, &one, &beta, c, &ldc);
      return kernel::gemv("N", &others, &one, &alpha, b, &ldb, &value, &one, &beta, c, &one);
    }
    // If this fails for lack of memory, C is unchanged and the ways below still give the result.
    if (others == 1 && multiplied_vector(order, beta)) return;
    if (is_small(order)) return run_square({0, order}, beta);
    // Each part of C receives several products in the recursion, so beta is applied beforehand and
    // all of them add with 1.
    scale(left ? order : others, left ? others : order, beta, Target<T>{c, ldc});
    run({0, order});
  }

 private:
  // Example for double: order 200 splits into 100 and 100, then into four squares of 50, which are
  // small. Every split also adds the two products beside its halves.
  void run(Range part) const {
    if (is_small(part.count)) return run_square(part, T(1));
    // For an odd count the second half is one longer: 101 gives 50 and 51.
    const Range first{part.first, part.count / 2}, second{first.end(), part.count - first.count};
    run(first);
    run(second);
    // The stored block between the halves lies below the diagonal for lower, above it for upper.
    const Range rows = lower ? second : first, columns = lower ? first : second;
    const T* const block = a + rows.first + columns.first * lda;
    // On the left, rows of C take the block times the matching columns' share of B. On the right
    // the roles of rows and columns swap, as B*block is summed over the block's rows.
    add(block, lda, left ? rows : columns, left ? columns : rows, "N");
    add(block, lda, left ? columns : rows, left ? rows : columns, hermitian ? "C" : "T");
  }

  // False: there is no memory, and nothing is done.
  bool multiplied_vector(int64_t order, T beta) const {
    const int64_t one = 1, b_step = left ? one : ldb, c_step = left ? one : ldc;
    const char* const uplo = lower ? "L" : "U";
    if constexpr (!hermitian) {
      // This serves both sides: a row times a symmetric A is, transposed, A times that row, so
      // just the steps differ.
      kernel::symv(uplo, &order, &alpha, a, &lda, b, &b_step, &beta, c, &c_step);
    } else if (left) {
      kernel::hemv(uplo, &order, &alpha, a, &lda, b, &one, &beta, c, &one);
    } else {  // the conjugate of a row times A is A times the conjugated row
      const WorkArray<T> row(order);
      // Checked before C is conjugated, so that a failure leaves it as it was.
      if (!row) return false;
      const auto conjugate_c = [&] {
        for (int64_t i = 0; i < order; ++i) c[i * ldc] = conjugate(c[i * ldc]);
      };
      for (int64_t i = 0; i < order; ++i) row.data()[i] = conjugate(b[i * ldb]);
      // Conjugating the whole equation also conjugates alpha, beta and the old C. The second
      // conjugate_c() turns the result back.
      const T factor = conjugate(alpha), old = conjugate(beta);
      conjugate_c();
      kernel::hemv(uplo, &order, &factor, a, &lda, row.data(), &one, &old, c, &ldc);
      conjugate_c();
    }
    return true;
  }
  // C[to] := op(x)*B[from] + beta*C[to], or B[from]*op(x) + beta*C[to].
  void add(const T* x, int64_t ldx, Range to, Range from, const char* op, T beta = 1) const {
    // Ranges count rows when A is on the left and columns when it is on the right, hence the step
    // of ldb or ldc.
    const T* const source = b + from.first * (left ? 1 : ldb);
    T* const target = c + to.first * (left ? 1 : ldc);
    if (left)
      blas::GemmArguments<T>{op, "N", to.count, others, from.count, alpha, x, ldx, source, ldb, beta, target, ldc}
          .run_serially();
    else
      blas::GemmArguments<T>{"N", op, others, to.count, from.count, alpha, source, ldb, x, ldx, beta, target, ldc}
          .run_serially();
  }
  void run_square(Range part, T beta) const {
    real_t<T> memory[most_mirrored * sizeof(T) / sizeof(real_t<T>)];
    T* const whole = reinterpret_cast<T*>(memory);
    const int64_t n = part.count;
    // One step along the diagonal is lda + 1 elements: with lda = 200, part.first = 50 starts at
    // 10050, row 50 of column 50.
    mirror(n, a + part.first * (lda + 1), whole);
    // A single vector gets past this point when multiplied_vector had no memory. On the right, the
    // row times the square is computed as the transposed square times the row.
    if (others > 1) return add(whole, n, part, part, "N", beta);
    const int64_t b_step = left ? 1 : ldb, c_step = left ? 1 : ldc;
    kernel::gemv(left ? "N" : "T", &n, &n, &alpha, whole, &n, b + part.first * b_step, &b_step, &beta,
                 c + part.first * c_step, &c_step);
  }

  // Both triangles from the stored one.
  void mirror(int64_t n, const T* from, T* whole) const {
    for (int64_t j = 0; j < n; ++j) {
      const T pivot = from[j + j * lda];
      whole[j + j * n] = hermitian ? T(std::real(pivot)) : pivot;
      // Reads just the stored triangle. For lower and n = 2, a value 3+4i at (1,0) goes to
      // whole[1], and 3-4i, or 3+4i if symmetric, to whole[2].
      for (int64_t i = lower ? j + 1 : 0, end = lower ? n : j; i < end; ++i) {
        const T value = from[i + j * lda];
        whole[i + j * n] = value;
        whole[j + i * n] = hermitian ? conjugate(value) : value;
      }
    }
  }
};

// Tries the cheapest way that fits and falls through to the published routine, which also receives
// unsound arguments.
template <class T, bool hermitian>
void symm(ozr_letter side, ozr_letter uplo, ozr_in m, ozr_in n, const T* alpha, const T* a, ozr_in lda, const T* b,
          ozr_in ldb, const T* beta, T* c, ozr_in ldc) {
  const auto ctxt = blas::call_ctxt(hermitian ? blas::Operation::hemm : blas::Operation::symm, side, uplo, nullptr,
                                    nullptr, nullptr, *alpha, *beta);
  // A is m by m on the left and n by n on the right.
  const int64_t order = ctxt.side_code == blas::side_left ? *m : *n;
  const int64_t others = ctxt.side_code == blas::side_left ? *n : *m;
  const bool sound = ctxt.side_code >= 0 && ctxt.uplo_code >= 0 && *lda >= order && *ldb >= *m && *ldc >= *m;
  if (sound && *alpha == T(0)) return scale(*m, *n, *beta, Target<T>{c, *ldc});  // A and B are not read
  using Narrow = NarrowProduct<T, hermitian>;
  // With a least order of 48, this means order of at least 48 and fewer than 12 others. Packing A
  // would then be spread over too few columns or rows.
  const bool few_others = order >= least_order<T>() && others < least_order<T>() / 4;
  if (sound && order > 0 && others > 0 && (Narrow::is_small(order) || few_others) && !cbwr::strict())
    return Narrow{ctxt.side_code == blas::side_left,
                  ctxt.uplo_code == blas::uplo_lower,
                  others,
                  *alpha,
                  a,
                  *lda,
                  b,
                  *ldb,
                  c,
                  *ldc}
        .run(order, *beta);
  // In strict mode small orders can arrive here as well, since the branch above is closed to them.
  if (sound && order >= least_order<T>() && others >= least_order<T>() / 4) {
    const auto matrix = blas::blas_initialize_matrix(uplo, nullptr, nullptr, order, order, a, *lda);
    const auto source = blas::blas_initialize_matrix(nullptr, nullptr, nullptr, *m, *n, b, *ldb);
    const auto target = blas::blas_initialize_matrix(nullptr, nullptr, nullptr, *m, *n, c, *ldc);
    blas::gemm_kernel_info<T> info;
    // The map is filled first because initialize_kernel_info takes it as input; info.plain can be
    // called after both.
    blas::EngineSetup<T>::map_thread_to_kernel(nullptr, &info.map);
    blas::EngineSetup<T>::initialize_kernel_info(&ctxt, &matrix, &source, &target, &info.map, &info);
    return info.plain(&ctxt, &matrix, &source, &target);
  }
  // The branch is resolved at compile time, so the real types never name the hemm they lack.
  const auto published = [&] {
    if constexpr (hermitian) return Published<T>::hemm;
    else return Published<T>::symm;
  }();
  call_published(published, side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc);
}

}  // namespace
}  // namespace ozr::core

#define EXPORT_SYMM(name, T, hermitian)                                                                         \
  extern "C" OZR_API void name(OZR_PARAMS(ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, const T*, ozr_in,   \
                                          const T*, ozr_in, const T*, T*, ozr_in)) {                            \
    ozr::core::symm<T, hermitian>(OZR_NAMES(ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, const T*, ozr_in, \
                                            const T*, ozr_in, const T*, T*, ozr_in));                           \
  }
// OZR_PARAMS and OZR_NAMES must get the same list of types, in the order of rank_k's parameters. S
// is deduced from alpha and beta.
#define EXPORT_RANK_K(name, T, S, hermitian)                                                                  \
  extern "C" OZR_API void name(                                                                               \
      OZR_PARAMS(ozr_letter, ozr_letter, ozr_in, ozr_in, const S*, const T*, ozr_in, const S*, T*, ozr_in)) { \
    ozr::core::rank_k<T, hermitian>(                                                                          \
        OZR_NAMES(ozr_letter, ozr_letter, ozr_in, ozr_in, const S*, const T*, ozr_in, const S*, T*, ozr_in)); \
  }
// Unlike in rank_k, alpha keeps the element type T; S applies to beta alone.
#define EXPORT_RANK_2K(name, T, S, hermitian)                                                                      \
  extern "C" OZR_API void name(OZR_PARAMS(ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, const T*, ozr_in,      \
                                          const T*, ozr_in, const S*, T*, ozr_in)) {                               \
    ozr::core::rank_2k<T, hermitian>(OZR_NAMES(ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, const T*, ozr_in, \
                                               const T*, ozr_in, const S*, T*, ozr_in));                           \
  }
#define EXPORT_SYMMETRIC(p, T)               \
  EXPORT_SYMM(ozr_blas_x##p##symm, T, false) \
  EXPORT_RANK_K(ozr_blas_x##p##syrk, T, T, false) EXPORT_RANK_2K(ozr_blas_x##p##syr2k, T, T, false)
// Beta is real here, and so is alpha of herk, as a complex factor would spoil the real diagonal.
#define EXPORT_HERMITIAN(p, T)                                \
  EXPORT_SYMM(ozr_blas_x##p##hemm, T, true)                   \
  EXPORT_RANK_K(ozr_blas_x##p##herk, T, ozr::real_t<T>, true) \
  EXPORT_RANK_2K(ozr_blas_x##p##her2k, T, ozr::real_t<T>, true)
// Complex elements get both families, since a symmetric matrix and a Hermitian one differ there;
// for real elements they would be the same.
OZR_FOR_ELEMENTS(EXPORT_SYMMETRIC)
OZR_FOR_COMPLEX(EXPORT_HERMITIAN)

#define EXPORT_AS(name, T) OZR_EXPORT(void, name, ozr::core::gemmt<T>, OZR_GEMMT_TYPES(T))
#define EXPORT(p, T) EXPORT_AS(ozr_blas_x##p##gemmt, T) EXPORT_AS(ozr_blas_##p##gemmt, T)
OZR_FOR_ELEMENTS(EXPORT)
