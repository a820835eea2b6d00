// The drivers of the solver's iterations: its product, its diagonal solve, and conjugate gradients squared.
#pragma once

#include "core/solver/method.h"
#include "core/solver/threaded.h"

namespace ozr::solver {

template <class T>
struct Preconditioner {
  // y := the solution with the factor at hand, for the columns of `x`. Gives an ozr_solver_error.
  virtual int solve(int64_t nrhs, const T* x, T* y) const = 0;
  // y := op(A) x, if it has a way of its own. Else the matrix among the driver's arguments is taken.
  virtual bool multiply(int64_t nrhs, const T* x, T* y) const { return false; }

 protected:
  ~Preconditioner() = default;
};

// op(A) for a matrix of the solver, in the letters of the classic sparse BLAS.
struct ProductLetters {
  char operation;
  char descriptor[4];

  template <class T>
  static ProductLetters of(int64_t type, Op op, int base) {
    const bool general = type % 2 != 0, hermitian = is_complex<T> && is_hermitian(type);
    constexpr char letters[] = {'N', 'T', 'C'};
    return {letters[static_cast<int>(simplest(op, is_complex<T>, general, hermitian))],
            {general     ? 'G'
             : hermitian ? 'H'
                         : 'S',
             'U', 'N', base ? 'F' : 'C'}};
  }
};

namespace cgs {
// Words of the driver's control block, and of its real one.
enum Word {
  reals_a_value = 4,
  prints = 10,
  matrix_type = 11,
  threads = 14,
  divergence_limit = 39,
  most_passes = 40,
  patience = 41,  // from this pass on half of the digits must be there
  failed = 42,
  solve_error = 49,
  transpose = 67,  // an Op
  word_count
};
enum RealWord { tolerance = 12, real_word_count };
enum Status {
  wrong_work_length = -4,
  out_of_passes,
  too_slow,
  diverged,
  running,  // or converged
  rho_exploded,
  beta_vanished,
  sigma_vanished,
  alpha_vanished
};
// What the steps keep of each right side.
enum Scalar { rho, rho_previous, beta, alpha, beta_last, alpha_last, sigma, scalar_count };

// Five vectors, the scalars, the first norms, and a reserve; counted in values.
constexpr int64_t work_values(int64_t n, int64_t nrhs, int64_t threads) { return (5 * n + 9 + 2 * threads) * nrhs; }
}  // namespace cgs

namespace threaded {

// clang-format off
// y := op(A) x, for compressed rows or block rows counted from 1. `transpose` is an Op; control[2] > 0 takes the road
// of many vectors also for one. With blocks by rows the indices are shifted during the call.
#define OZR_QBX_PRODUCT(X, I, T) \
  X(const I*, transpose) X(const I*, n) X(const I*, nrhs) X(const I*, type) X(const I*, blocks_by_rows) \
  X(const I*, control) X(I*, ia) X(I*, ja) X(const T*, values) X(const T*, x) X(T*, y) \
  X(const void*, unused) X(const I*, block_size)

// x := D^-1 b. `error` is minus the first row with a zero; the real form counts the signs up to there.
#define OZR_QBX_DIAGONAL(X, I, T) \
  X(const I*, n) X(const I*, nrhs) X(const void*, unused_3) X(const void*, unused_4) X(const T*, diagonal) X(T*, b) \
  X(T*, x) X(I*, error) X(const I*, copy_back) X(const I*, divide) X(const I*, threads)
#define OZR_QBX_REAL_DIAGONAL(X, I, T) OZR_QBX_DIAGONAL(X, I, T) X(I*, positive) X(I*, not_positive)
#define OZR_QBX_COMPLEX_DIAGONAL(X, I, T) OZR_QBX_DIAGONAL(X, I, T) X(const I*, conjugated)

// The three steps of an iteration whose caller applies the operator (iterative/cgs_loop.h).
#define OZR_QBX_CGS_STEP(X, I, T) \
  X(const I*, nrhs) X(const I*, n) X(const T*, r) X(T*, x) X(T*, q) X(T*, p) X(T*, v) X(const T*, shadow) \
  X(I*, status) X(I*, pass) X(T*, scalars) X(const void*, unused_12) X(const void*, unused_13) \
  X(const void*, unused_14) X(const int32_t*, threads)

// A whole iteration on M^-1 op(A). x comes as the right side and leaves as the solution; `work_length` counts reals.
#define OZR_QBX_CGS(X, I, T) \
  X(const I*, n) X(const I*, nrhs) X(const T*, values) X(I*, ia) X(I*, ja) X(T*, shadow) X(T*, x) \
  X(const Preconditioner<T>*, preconditioner) X(const void*, unused_9) X(const void*, unused_10) \
  X(const void*, unused_11) X(const void*, unused_12) X(const void*, unused_13) X(const void*, unused_14) \
  X(const void*, unused_15) X(const void*, unused_16) X(const void*, unused_17) X(const void*, unused_18) \
  X(const void*, unused_19) X(I*, status) X(int64_t*, words) X(const double*, real_words) X(const void*, unused_23) \
  X(T*, work) X(const I*, work_length) X(I*, pass) X(const I*, copy_to_shadow) X(const void*, unused_28) \
  X(const void*, unused_29) X(const void*, unused_30) X(const void*, unused_31) X(const void*, unused_32) \
  X(const void*, unused_33) X(const void*, unused_34)

template <class I, class T> struct ProductArguments { OZR_QBX_PRODUCT(OZR_FIELD, I, T) };
template <class I, class T> struct RealDiagonalArguments { OZR_QBX_REAL_DIAGONAL(OZR_FIELD, I, T) };
template <class I, class T> struct ComplexDiagonalArguments { OZR_QBX_COMPLEX_DIAGONAL(OZR_FIELD, I, T) };
template <class I, class T> struct CgsStepArguments { OZR_QBX_CGS_STEP(OZR_FIELD, I, T) };
template <class I, class T> struct CgsArguments { OZR_QBX_CGS(OZR_FIELD, I, T) };

// D(result, exported name, name in C++, record, list, index, element)
#define OZR_QBX_ITERATIVE_DRIVERS(D, b, I, R) \
  D(void, ozr_qbx_##b##amuxy_quorbex, product, ProductArguments, OZR_QBX_PRODUCT, I, R) \
  D(void, ozr_qbx_##b##c_amuxy_quorbex, product, ProductArguments, OZR_QBX_PRODUCT, I, std::complex<R>) \
  D(void, ozr_qbx_##b##diag_quorbex, divide, RealDiagonalArguments, OZR_QBX_REAL_DIAGONAL, I, R) \
  D(void, ozr_qbx_##b##c_diag_quorbex, divide, ComplexDiagonalArguments, OZR_QBX_COMPLEX_DIAGONAL, I, std::complex<R>) \
  D(void, ozr_qbx_##b##cgs_i, cgs_begin, CgsStepArguments, OZR_QBX_CGS_STEP, I, R) \
  D(void, ozr_qbx_##b##cgs_a, cgs_before_product, CgsStepArguments, OZR_QBX_CGS_STEP, I, R) \
  D(void, ozr_qbx_##b##cgs_b, cgs_after_product, CgsStepArguments, OZR_QBX_CGS_STEP, I, R) \
  D(void, ozr_qbx_##b##c_pre_cgs_quorbex, cgs_iterate, CgsArguments, OZR_QBX_CGS, I, std::complex<R>)
#define OZR_DECLARE_BUILD(b, I, R) OZR_QBX_ITERATIVE_DRIVERS(OZR_DECLARE_DRIVER, b, I, R)
OZR_FOR_SOLVER(OZR_DECLARE_BUILD)
#undef OZR_DECLARE_BUILD
// clang-format on

}  // namespace threaded
}  // namespace ozr::solver
