// Solves with a finished factor or a triangular matrix: right-hand sides are independent, so each thread runs the
// serial kernel on its own columns of B.
#include <tuple>

#include "core/blas/small_multiply.h"
#include "core/lapack/threads.h"
#include "core/lapack/unpivoted_tridiagonal.h"
#include "core/service/data_rates.h"
#include "core/service/waking.h"
#include "lapack/solve/dividing.h"
#include "lapack/support.h"

namespace ozr::lapack {
namespace {

// Spreads the right-hand sides of a solve over threads when the estimated time is worth it. An
// exported solve enters through solve, or through SolveWithPivots, which checks the pivots and
// then goes on to solve. There the kind of factor and the sizes give the time of one thread, and
// from it the number of threads. One thread gets the call as it is. For more, a call without
// columns first checks the arguments, then each thread takes its own block of B while all read the
// same factor. dttrfb is the one factorization here and bypasses all this.
enum Factor { full, triangle, indefinite, band };  // a band without widths is tridiagonal

// That one thread takes, as measured: a band costs something for each unknown, however narrow it is.
template <class T>
double microseconds(Factor factor, double width, double unknowns) {
  // A band of width 1 has the flat rate: 1000 unknowns in 10 columns make 10000 * 0.012 = 120
  // microseconds for real elements and 240 for complex ones. With kl = 2 and ku = 3 the width is
  // 6, and an unknown costs 0.018 + 6 * 0.00024 = 0.01944.
  if (factor == band) return (is_complex<T> ? 2 : 1) * unknowns * (width > 1 ? 0.018 + 2.4e-4 * width : 0.012);
  // Outside bands the width is n, so the product is n * n * nrhs operations.
  return microseconds_for<T>(unknowns * width, factor == full ? 33'000 : factor == triangle ? 80'000 : 8'000);
}

// All these routines take: options, n, the widths of a band, nrhs, the factor, b, ldb, info. `n_at` and `nrhs_at` are
// places in that list, and a thread gets at least `least` columns.
template <auto serial, Factor factor, int n_at, int nrhs_at, int least, class... A>
void solve(A... arguments) {
  // The list is counted from its end, since b, ldb and info close it whatever stands before.
  constexpr int info_at = sizeof...(A) - 1, ldb_at = info_at - 1, b_at = info_at - 2;
  const std::tuple<A...> call(arguments...);
  const int64_t n = *std::get<n_at>(call), nrhs = *std::get<nrhs_at>(call), ldb = *std::get<ldb_at>(call);
  const auto b = std::get<b_at>(call);
  int64_t* const info = std::get<info_at>(call);

  // A band starts with its diagonal and adds the widths that stand between n and nrhs: none for
  // gttrs, kd for pbtrs and tbtrs, kl and ku for gbtrs.
  int64_t width = factor == band ? 1 : n;
  if constexpr (nrhs_at - n_at > 1) width += *std::get<n_at + 1>(call);
  if constexpr (nrhs_at - n_at > 2) width += *std::get<n_at + 2>(call);
  using T = std::remove_pointer_t<decltype(b)>;
  // Widths may be given larger than the matrix; the cap keeps them from inflating the estimate.
  width = std::min(width, 2 * n);
  const double order = static_cast<double>(n), elements = order * static_cast<double>(width);
  const double shared = factor == band ? 0 : 0.2;  // in a band each step waits for the last one, not for memory
  const double alone = microseconds<T>(factor, width, order * nrhs);
  // The cap of nrhs / least threads gives each its minimum: 7 columns with least = 2 allow 3
  // threads, and a single column allows none, so it stays serial.
  const int64_t threads =
      threads_for(alone, {.late = core::time_to_spread(elements * sizeof(T))}, nrhs / least, shared);
  if (threads <= 1) return serial(arguments...);

  // Only three entries of the copied list change: the number of columns, the start in B and info.
  // A private info keeps threads from writing to the same variable.
  const auto on_columns = [&](int64_t first, int64_t count, int64_t* own_info) {
    auto own = call;
    std::get<nrhs_at>(own) = &count;
    std::get<b_at>(own) = b + first * ldb;
    std::get<info_at>(own) = own_info;
    std::apply(serial, own);
  };
  on_columns(0, 0, info);  // with nothing to solve, the kernel checks the arguments and the diagonal
  // An error ends the call here, before any thread has started. Later values of own_info are
  // dropped, because this check has already covered what the blocks have in common.
  if (*info != 0) return;
  OZR_ROAD("lapack.solve.columns");
  // Longer sums can be added up in another order.
  const core::AloneAfterPause pause(threads, alone, factor == band || n <= core::most_in_order);
  core::run_ranks(threads, [&](Team team) {
    // The split goes by the size of the team that really runs, not by the number asked for, so
    // that the blocks cover all columns. A rank with an empty block does nothing.
    const Range r = block_split(nrhs, team.size, team.rank);
    int64_t own_info = 0;
    if (!r.empty()) on_columns(r.first, r.count, &own_info);
  });
}

// The same for a factor with pivots, which stand before B.
template <auto serial, Factor factor, int n_at, int nrhs_at, int least>
struct SolveWithPivots {
  // The name under which wrong pivots are reported.
  const char* routine;

  // Pivots are used as row numbers in B, so they are checked once, before any thread exchanges
  // rows by them. Sound ones lead to the ordinary solve, others to an error with B unchanged.
  template <class... A>
  void operator()(A... arguments) const {
    constexpr int b_at = sizeof...(A) - 3;
    std::tuple<A...> call(arguments...);
    const int64_t n = *std::get<n_at>(call), nrhs = *std::get<nrhs_at>(call), ldb = *std::get<b_at + 1>(call), none = 0;
    const ozr_in rows = std::get<b_at - 1>(call);
    // The kind decides which rows a pivot may name. For a band that depends on the subdiagonals:
    // kl for gbtrs, where widths follow n, and 1 for the tridiagonal gttrs.
    Pivots pivots = factor == indefinite ? Pivots::indefinite(std::get<0>(call), n, rows)
                                         : Pivots{n, rows, nrhs_at - n_at > 1 ? *std::get<n_at + 1>(call) : 1};
    if constexpr (factor == full) {
      // A single column may be longer than its leading dimension tells: as long as those of a tall factor.
      const int64_t lda = *std::get<b_at - 2>(call);
      pivots = Pivots::general(n, rows, nrhs == 1 ? std::max(lda, ldb) : ldb);
    }
    // Pivots count only if the solve would read them. Without columns, with a short ldb or in a
    // band without subdiagonals they may hold anything, and must not cause an error.
    const bool reads_them = nrhs > 0 && ldb >= n && (factor != band || pivots.below > 0);
    if (!reads_them || pivots.are_sound()) return solve<serial, factor, n_at, nrhs_at, least>(arguments...);

    std::get<nrhs_at>(call) = &none;
    std::apply(serial, call);  // reports other wrong arguments, which come first
    using T = std::remove_pointer_t<std::tuple_element_t<b_at, decltype(call)>>;
    // Only if the kernel found nothing else. The pivots stand just before B, so the zero-based
    // place of B is their place counted from one: for getrs b_at is 6 and info becomes -6.
    if (int64_t* const info = std::get<b_at + 2>(call); *info == 0) rejected<T>(routine, *info = -b_at);
  }
};

// The published solves are faster for some columns of small systems.
bool has_few_elements(int64_t n, int64_t nrhs) { return nrhs > 1 && n < 16 && n * nrhs < 32; }

// Overwrites B with the solution for one triangle. A single column goes to the vector kernel,
// which needs a step between elements instead of ldb.
template <class T>
void solve_triangle(ozr_letter uplo, ozr_letter trans, ozr_letter diag, ozr_in n, ozr_in nrhs, const T* a, ozr_in lda,
                    T* b, ozr_in ldb) {
  const int64_t step = 1;
  const T factor = 1;
  if (*nrhs == 1) kernel::trsv(uplo, trans, diag, n, a, lda, b, &step);
  else kernel::trsm("L", uplo, trans, diag, n, nrhs, &factor, a, lda, b, ldb);
}

// Solves with P * L * U in place. Wrong arguments, empty systems and small ones go to the
// published solve, which also sets info. A small system with a subnormal pivot stays here.
template <class T>
void getrs_columns(ozr_letter trans, ozr_in n, ozr_in nrhs, const T* a, ozr_in lda, ozr_in ipiv, T* b, ozr_in ldb,
                   int64_t* info) {
  const int64_t first = 1, forwards = 1, backwards = -1;
  const bool plain = is(trans, 'N'), sound = plain || is(trans, 'T') || is(trans, 'C');
  // For example, n = 4 with 7 columns has 28 elements and counts as small; with 8 columns it has
  // 32 and does not.
  if (!sound || std::min(*n, *nrhs) < 1 || std::min(*lda, *ldb) < *n ||
      (has_few_elements(*n, *nrhs) && !core::has_subnormal_pivot(*n, a, *lda)))
    return kernel::getrs(trans, n, nrhs, a, lda, ipiv, b, ldb, info);
  *info = 0;
  // Without transposition the order is exchanges, L, U. Transposed, the product turns round: first
  // U, then L, and the exchanges come last and backwards.
  if (plain) kernel::laswp(nrhs, b, ldb, &first, n, ipiv, &forwards);
  // L has an implied unit diagonal, as its place in the array holds the diagonal of U; hence "U"
  // for diag whenever L is meant.
  solve_triangle(plain ? "L" : "U", trans, plain ? "U" : "N", n, nrhs, a, lda, b, ldb);
  solve_triangle(plain ? "U" : "L", trans, plain ? "N" : "U", n, nrhs, a, lda, b, ldb);
  if (!plain) kernel::laswp(nrhs, b, ldb, &first, n, ipiv, &backwards);
}

// Solves with a Cholesky factor, U' * U or L * L', so the lower or transposed upper triangle comes
// first in both cases. Small systems go to the published solve without a look at the diagonal.
template <class T>
void potrs_columns(ozr_letter uplo, ozr_in n, ozr_in nrhs, const T* a, ozr_in lda, T* b, ozr_in ldb, int64_t* info) {
  const bool upper = is(uplo, 'U'), sound = upper || is(uplo, 'L');
  if (!sound || std::min(*n, *nrhs) < 1 || std::min(*lda, *ldb) < *n || has_few_elements(*n, *nrhs))
    return kernel::potrs(uplo, n, nrhs, a, lda, b, ldb, info);
  *info = 0;
  solve_triangle(uplo, upper ? "C" : "N", "N", n, nrhs, a, lda, b, ldb);
  solve_triangle(uplo, upper ? "N" : "C", "N", n, nrhs, a, lda, b, ldb);
}

// Checks its own arguments, as no kernel does it here; solve relies on that when it calls with
// zero columns. The first wrong argument wins, and info is its negative place in the list.
template <class T>
void dttrsb_columns(ozr_letter trans, ozr_in n, ozr_in nrhs, const T* dl, const T* d, const T* du, T* b, ozr_in ldb,
                    int64_t* info) {
  const char op = capital(trans);
  *info = op != 'N' && op != 'T' && op != 'C' ? -1 : *n < 0 ? -2 : *nrhs < 0 ? -3 : *ldb < *n ? -8 : 0;
  if (rejected<T>("DTTRSB", *info) || *n == 0) return;
  core::solve_tridiagonal(op, *n, *nrhs, dl, d, du, b, *ldb);
}

// A negative n gives -1 before the arrays are touched; otherwise info is what the factorization
// returns.
template <class T>
void dttrfb(ozr_in n, T* dl, T* d, T* du, int64_t* info) {
  *info = *n < 0 ? -1 : core::factor_tridiagonal(*n, dl, d, du);
  rejected<T>("DTTRFB", *info);
}

}  // namespace

// The parentheses around the template keep its commas from splitting the macro arguments.
#define SOLVE(name, serial, factor, n_at, nrhs_at, least, ...) \
  OZR_EXPORT(void, ozr_lapack_##name, (solve<serial, factor, n_at, nrhs_at, least>), __VA_ARGS__)
// Exports a call of an object instead of a function, because the routine name has to travel along.
#define SOLVE_WITH_PIVOTS(name, routine, serial, factor, n_at, nrhs_at, least, ...) \
  OZR_EXPORT(void, ozr_lapack_##name, (SolveWithPivots<serial, factor, n_at, nrhs_at, least>{routine}), __VA_ARGS__)
#define KERNEL(name) ozr_lapack_x##name

// The numbers are n_at, nrhs_at and least, with places counted from zero. Sizes share one type, so
// a wrong place would still compile; compare them with the list of types behind them. Bands take
// single columns, the other factors at least two for a thread.
#define EXPORT(p, T)                                                                                                   \
  SOLVE_WITH_PIVOTS(p##getrs, "GETRS", getrs_columns<T>, full, 1, 2, 2, ozr_letter, ozr_in, ozr_in, const T*, ozr_in,  \
                    ozr_in, T*, ozr_in, int64_t*)                                                                      \
  SOLVE(p##potrs, potrs_columns<T>, full, 1, 2, 2, ozr_letter, ozr_in, ozr_in, const T*, ozr_in, T*, ozr_in, int64_t*) \
  SOLVE(p##pptrs, pptrs_columns<T>, full, 1, 2, 2, ozr_letter, ozr_in, ozr_in, const T*, T*, ozr_in, int64_t*)         \
  SOLVE(p##tptrs, packed_triangle_columns<T>, triangle, 3, 4, 2, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in,   \
        const T*, T*, ozr_in, int64_t*)                                                                                \
  SOLVE_WITH_PIVOTS(p##sytrs, "SYTRS", (full_indefinite_columns<T, KERNEL(p##sytrs), false>), indefinite, 1, 2, 2,     \
                    ozr_letter, ozr_in, ozr_in, const T*, ozr_in, ozr_in, T*, ozr_in, int64_t*)                        \
  SOLVE_WITH_PIVOTS(p##sptrs, "SPTRS", (packed_indefinite_columns<T, KERNEL(p##sptrs), false>), indefinite, 1, 2, 2,   \
                    ozr_letter, ozr_in, ozr_in, const T*, ozr_in, T*, ozr_in, int64_t*)                                \
  SOLVE_WITH_PIVOTS(p##gbtrs, "GBTRS", gbtrs_columns<T>, band, 1, 4, 1, ozr_letter, ozr_in, ozr_in, ozr_in, ozr_in,    \
                    const T*, ozr_in, ozr_in, T*, ozr_in, int64_t*)                                                    \
  SOLVE(p##pbtrs, KERNEL(p##pbtrs), band, 1, 3, 1, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in, T*, ozr_in,   \
        int64_t*)                                                                                                      \
  SOLVE(p##tbtrs, tbtrs_columns<T>, band, 3, 5, 1, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in,         \
        const T*, ozr_in, T*, ozr_in, int64_t*)                                                                        \
  SOLVE_WITH_PIVOTS(p##gttrs, "GTTRS", KERNEL(p##gttrs), band, 1, 2, 1, ozr_letter, ozr_in, ozr_in, const T*,          \
                    const T*, const T*, const T*, ozr_in, T*, ozr_in, int64_t*)                                        \
  SOLVE(p##dttrsb, dttrsb_columns<T>, band, 1, 2, 1, ozr_letter, ozr_in, ozr_in, const T*, const T*, const T*, T*,     \
        ozr_in, int64_t*)                                                                                              \
  OZR_EXPORT(void, ozr_lapack_##p##dttrfb, dttrfb<T>, ozr_in, T*, T*, T*, int64_t*)
// pttrs is left to the two macros below, since its complex form has a leading letter that moves n
// from place 0 to place 1.
OZR_FOR_ELEMENTS(EXPORT)

#define EXPORT_REAL(p, T) \
  SOLVE(p##pttrs, KERNEL(p##pttrs), band, 0, 1, 1, ozr_in, ozr_in, const T*, const T*, T*, ozr_in, int64_t*)
OZR_FOR_REAL(EXPORT_REAL)

#define EXPORT_COMPLEX(p, T)                                                                                           \
  SOLVE(p##pttrs, KERNEL(p##pttrs), band, 1, 2, 1, ozr_letter, ozr_in, ozr_in, const real_t<T>*, const T*, T*, ozr_in, \
        int64_t*)                                                                                                      \
  SOLVE_WITH_PIVOTS(p##hetrs, "HETRS", (full_indefinite_columns<T, KERNEL(p##hetrs), true>), indefinite, 1, 2, 2,      \
                    ozr_letter, ozr_in, ozr_in, const T*, ozr_in, ozr_in, T*, ozr_in, int64_t*)                        \
  SOLVE_WITH_PIVOTS(p##hptrs, "HPTRS", (packed_indefinite_columns<T, KERNEL(p##hptrs), true>), indefinite, 1, 2, 2,    \
                    ozr_letter, ozr_in, ozr_in, const T*, ozr_in, T*, ozr_in, int64_t*)
OZR_FOR_COMPLEX(EXPORT_COMPLEX)

}  // namespace ozr::lapack
