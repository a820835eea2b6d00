// The same question asked in several ways has one answer: through other routines, in parts or in a batch, packed or
// full, with wide leading dimensions and strides, on other threads. Operands times a power of two give results that are
// exactly that much larger.
#include <string>
#include <tuple>

#include "ozr/blas_batch.h"
#include "ozr/lapack.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

// One manner of asking: which branch of a question runs, on how many threads, and how its operands
// are laid out and scaled. The defaults give the answers that all other ways are held against.
struct Way {
  int road = 0, threads = 1;
  int64_t padding = 0;  // unused rows of every matrix, and the stride of vectors less 1
  int exponent = 0;     // of the power of two
};

// What a question gets its operands from, the same in every way, and gives its answers to. `degree` says how often the
// power of two is a factor.
template <class T>
class Ask {
 public:
  // Ways can be compared because equal seeds draw equal operands. So a question must make its
  // draws in the same order whatever the way, which means outside the branches that `road` picks.
  Ask(Way way, uint64_t seed) : way_(way), draw_(seed) {}
  std::vector<std::vector<T>> answers;
  int roads = 1;

  // Also counts the roads: one run with road 0 leaves the highest number asked for plus 1 in
  // `roads`. A question must therefore ask for its numbers even when another one was taken. The
  // count may depend on the seed: `triangular` has 7 roads when it solves and 4 when it
  // multiplies.
  bool road(int number) {
    roads = std::max(roads, number + 1);
    return way_.road == number;
  }
  // Two times in three at most 20, otherwise at most 140, and at least 1. The work lengths of 64 *
  // 140 below rest on that upper bound, so raise them together.
  int64_t size() { return 1 + static_cast<int64_t>(draw_() % (draw_() % 3 ? 20 : 140)); }
  char letter(const char* two) { return two[draw_() % 2]; }
  T value() { return random_value<T>(draw_); }
  uint64_t seed() { return draw_(); }
  Dense<T> lay(const Dense<T>& a, int degree = 1) const {
    Dense<T> b(a.rows, a.columns, way_.padding);
    // Whatever `a` doesn't overwrite stays NaN, so a routine that computes with the padding spoils
    // its answer.
    std::fill(b.data.begin(), b.data.end(), T(std::numeric_limits<real_t<T>>::quiet_NaN()));
    for (int64_t j = 0; j < a.columns; ++j)
      for (int64_t i = 0; i < a.rows; ++i) b(i, j) = a(i, j) * std::ldexp(real_t<T>(1), degree * way_.exponent);
    return b;
  }
  // Takes a single number from the generator whatever the shape, so later draws don't depend on
  // the size of this matrix.
  Dense<T> matrix(int64_t m, int64_t n, int degree = 1) { return lay(random_matrix<T>(m, n, seed()), degree); }

  template <class V>
  void answer(const std::vector<V>& values, int degree = 0) {
    answers.emplace_back();
    // Takes the power of two out again: with exponent 5 and degree 3 the operands made the result
    // 2^15 times larger, and this multiplies by 2^-15. Such factors change no digits, which lets
    // the test ask for equality.
    for (const V& v : values) answers.back().push_back(T(v) * std::ldexp(real_t<T>(1), -degree * way_.exponent));
  }
  // All of a matrix, or the triangle 'U' or 'L'.
  void answer(const Dense<T>& a, int degree = 0, char part = 'A') {
    std::vector<T> values;
    for (int64_t j = 0; j < a.columns; ++j)
      for (int64_t i = part == 'L' ? j : 0; i < (part == 'U' ? std::min(j + 1, a.rows) : a.rows); ++i)
        values.push_back(a(i, j));
    answer(values, degree);
  }

 private:
  Way way_;
  std::mt19937_64 draw_;
};

// Calls a routine with the addresses of its arguments; a matrix gives that of its leading dimension too.
template <class T>
auto addresses(Dense<T>& a) {
  return std::tuple(a.ptr(), &a.ld);
}
template <class T>
auto addresses(std::vector<T>& a) {
  return std::tuple(a.data());
}
// Matrices and vectors match the more special overloads above, so this one gets the letters, sizes
// and numbers.
template <class T>
auto addresses(T& scalar) {
  return std::tuple(&scalar);
}
// The lambda leaves the choice of the overload until the pointer types are known. CALL(trtrs,
// uplo, trans, diag, m, n, a, b, info) passes ten pointers, as `a` and `b` bring their leading
// dimensions.
#define CALL(routine, ...) call([](auto... arguments) { return entry::routine(arguments...); }, __VA_ARGS__)
template <class Routine, class... A>
auto call(Routine routine, A&&... arguments) {
  // Arguments have names here, so even a temporary such as `column(j)` gives its address. It lives
  // until the full expression of the call ends, after the routine has returned.
  return std::apply(routine, std::tuple_cat(addresses(arguments)...));
}

template <class T>
std::vector<T> packed(char uplo, const Dense<T>& a) {
  // Column after column without gaps: an upper triangle of order 3 becomes a00, a01, a11, a02,
  // a12, a22. The elements come from the matrix as laid out, so they already carry the power of
  // two.
  std::vector<T> p;
  for (int64_t j = 0; j < a.columns; ++j)
    for (int64_t i = uplo == 'U' ? 0 : j; i < (uplo == 'U' ? j + 1 : a.rows); ++i) p.push_back(a(i, j));
  return p;
}
// Band storage that holds the whole triangle.
template <class T>
Dense<T> banded(char uplo, const Dense<T>& a) {
  // The diagonal lies in the last row for 'U' and in the first for 'L'. With order 3 and 'U', a(0,
  // 2) goes to b(0, 2) and a(2, 2) to b(2, 2). Callers pass the order less 1 as the number of
  // diagonals beside it.
  Dense<T> b(a.rows, a.columns);
  for (int64_t j = 0; j < a.columns; ++j)
    for (int64_t i = uplo == 'U' ? 0 : j; i < (uplo == 'U' ? j + 1 : a.rows); ++i)
      b(uplo == 'U' ? a.rows - 1 + i - j : i - j, j) = a(i, j);
  return b;
}
// Applies `one`(x) to each column of b as a vector with a stride.
template <class T, class One>
void by_columns(Ask<T>& q, Dense<T>& b, One one) {
  for (int64_t j = 0; j < b.columns; ++j) {
    // A matrix of one row is a vector whose stride is its leading dimension. CALL passes pointer
    // and leading dimension in turn, just where the vector routines expect the vector and its
    // increment.
    Dense<T> x(1, b.rows);
    for (int64_t i = 0; i < b.rows; ++i) x(0, i) = b(i, j);
    // Degree 0, because the elements of b were scaled when b was laid out. This step only spreads
    // them by the padding of the way.
    x = q.lay(x, 0);
    one(x, j);
    for (int64_t i = 0; i < b.rows; ++i) b(i, j) = x(0, i);
  }
}

template <class T>
void multiply_matrices(Ask<T>& q) {
  char trans = q.letter("NT"), plain = 'N';
  int64_t m = q.size(), n = q.size(), k = q.size(), half = k / 2, rest = k - half, count = 3;
  // The degrees add up: alpha * a * b has 1 + 2 and beta * c has 3, so both terms grow alike and
  // the sum is exactly 2^(3 * exponent) times larger.
  auto a = trans == 'N' ? q.matrix(m, k) : q.matrix(k, m), b = q.matrix(k, n, 2), c = q.matrix(m, n, 3);
  T alpha = q.value(), beta = q.value(), one = 1;
  if (q.road(0)) CALL(gemm, trans, plain, m, n, k, alpha, a, b, beta, c);
  if (q.road(1)) {
    by_columns(q, c, [&](Dense<T>& y, int64_t j) {
      std::vector<T> x(&b(0, j), &b(0, j) + k);
      int64_t step = 1;
      CALL(gemv, trans, a.rows, a.columns, alpha, a, x, step, beta, y);
    });
  }
  if (q.road(2)) {
    // Splits the inner dimension, for k = 7 into 3 and 4. The first product applies beta and the
    // second adds with factor 1, or c would be scaled twice. For k = 1 the first has no terms and
    // just scales c.
    CALL(gemm, trans, plain, m, n, half, alpha, a, b, beta, c);
    // The second part of op(a) starts at column `half` of a plain matrix but at row `half` of one
    // that is to be transposed.
    const T* second = trans == 'N' ? &a(0, 0) + half * a.ld : &a(0, 0) + half;
    entry::gemm(&trans, &plain, &m, &n, &rest, &alpha, second, &a.ld, b.ptr() + half, &b.ld, &one, c.ptr(), &c.ld);
  }
  if (q.road(3)) {
    // A stride of 0 lets all three products share a and b, while each has its own copy of c,
    // padding included. The last copy is answered, as a wrong stride would show there.
    int64_t same = 0, apart = c.data.size();
    std::vector<T> all;
    for (int64_t i = 0; i < count; ++i) all.insert(all.end(), c.data.begin(), c.data.end());
    CALL(gemm_batch_strided, trans, plain, m, n, k, alpha, a, same, b, same, beta, all, c.ld, apart, count);
    std::copy(all.end() - apart, all.end(), c.data.begin());
  }
  q.answer(c, 3);
}

template <class T>
void triangular(Ask<T>& q) {
  char uplo = q.letter("UL"), trans = q.letter("NC"), diag = q.letter("NU"), left = 'L';
  const bool solve = q.letter("sp") == 's';
  int64_t m = q.size(), n = q.size(), band = m - 1, info;
  // The triangle has degree 0: a unit diagonal is taken as 1 and can't grow with the other
  // elements, so only b may carry the power of two.
  auto a = q.matrix(m, m, 0), b = q.matrix(m, n);
  // Shrinks the elements beside the diagonal before 2 is added to it, so that solving stays well
  // conditioned even for large m. The packed and banded copies must be made after both steps.
  for (T& x : a.data) x /= real_t<T>(m);
  for (int64_t i = 0; i < m; ++i) a(i, i) += real_t<T>(2);
  auto p = packed(uplo, a);
  auto bands = banded(uplo, a);
  T one = 1;
  if (solve) {
    if (q.road(0)) CALL(trsm, left, uplo, trans, diag, m, n, one, a, b);
    if (q.road(1)) by_columns(q, b, [&](Dense<T>& x, int64_t) { CALL(trsv, uplo, trans, diag, m, a, x); });
    if (q.road(2)) by_columns(q, b, [&](Dense<T>& x, int64_t) { CALL(tpsv, uplo, trans, diag, m, p, x); });
    if (q.road(3)) by_columns(q, b, [&](Dense<T>& x, int64_t) { CALL(tbsv, uplo, trans, diag, m, band, bands, x); });
    if (q.road(4)) CALL(trtrs, uplo, trans, diag, m, n, a, b, info);
    if (q.road(5)) CALL(tptrs, uplo, trans, diag, m, n, p, b, info);
    if (q.road(6)) CALL(tbtrs, uplo, trans, diag, m, band, n, bands, b, info);
  } else {
    if (q.road(0)) CALL(trmm, left, uplo, trans, diag, m, n, one, a, b);
    if (q.road(1)) by_columns(q, b, [&](Dense<T>& x, int64_t) { CALL(trmv, uplo, trans, diag, m, a, x); });
    if (q.road(2)) by_columns(q, b, [&](Dense<T>& x, int64_t) { CALL(tpmv, uplo, trans, diag, m, p, x); });
    if (q.road(3)) by_columns(q, b, [&](Dense<T>& x, int64_t) { CALL(tbmv, uplo, trans, diag, m, band, bands, x); });
  }
  q.answer(b, 1);
}

template <class T>
void symmetric_products(Ask<T>& q) {
  char uplo = q.letter("UL"), left = 'L', plain = 'N';
  int64_t m = q.size(), n = q.size();
  auto a = q.lay(random_symmetric<T>(m, q.seed(), false)), b = q.matrix(m, n), c = q.matrix(m, n, 2);
  auto p = packed(uplo, a);
  T alpha = q.value(), beta = q.value();
  // Copies a column of b without padding, hence the step of 1, while y comes from `by_columns`
  // with the stride of the way.
  const auto column = [&](int64_t j) { return std::vector<T>(&b(0, j), &b(0, j) + m); };
  int64_t step = 1;
  if (q.road(0)) CALL(symm, left, uplo, m, n, alpha, a, b, beta, c);
  if (q.road(1)) CALL(gemm, plain, plain, m, n, m, alpha, a, b, beta, c);
  if (q.road(2)) {
    by_columns(q, c, [&](Dense<T>& y, int64_t j) { CALL(symv, uplo, m, alpha, a, column(j), step, beta, y); });
  }
  if (q.road(3)) {
    by_columns(q, c, [&](Dense<T>& y, int64_t j) { CALL(spmv, uplo, m, alpha, p, column(j), step, beta, y); });
  }
  q.answer(c, 2);
}

template <class T>
void rank_k(Ask<T>& q) {
  char uplo = q.letter("UL"), plain = 'N', turned = 'T';
  int64_t n = q.size(), k = q.size();
  auto a = q.matrix(n, k), c = q.lay(random_symmetric<T>(n, q.seed(), false), 2);
  T alpha = q.value(), beta = q.value();
  if (q.road(0)) CALL(syrk, uplo, plain, n, k, alpha, a, beta, c);
  if (q.road(1)) CALL(gemm, plain, turned, n, n, k, alpha, a, a, beta, c);
  if (q.road(2)) CALL(gemmt, uplo, plain, turned, n, k, alpha, a, a, beta, c);
  // Only the chosen triangle can be compared: syrk and gemmt leave the other one as it was, while
  // gemm computes both.
  q.answer(c, 2, uplo);
}

template <class T>
void definite_systems(Ask<T>& q) {
  char uplo = q.letter("UL");
  int64_t n = q.size(), columns = q.size(), band = n - 1, info = 0;
  // Degree 2 because Cholesky factors take square roots: that of 2^10 is 2^5, but that of 2^5 is
  // no power of two and would round differently. The solution then has degree 3 - 2 = 1.
  auto a = q.lay(random_definite<T>(n, q.seed()), 2), b = q.matrix(n, columns, 3);
  auto p = packed(uplo, a);
  auto bands = banded(uplo, a);
  std::vector<int64_t> pivots(n);
  if (q.road(0)) CALL(posv, uplo, n, columns, a, b, info);
  if (q.road(1)) {
    CALL(potf2, uplo, n, a, info);
    CALL(potrs, uplo, n, columns, a, b, info);
  }
  if (q.road(2)) {
    CALL(pptrf, uplo, n, p, info);
    CALL(pptrs, uplo, n, columns, p, b, info);
  }
  if (q.road(3)) {
    CALL(pbtrf, uplo, n, band, bands, info);
    CALL(pbtrs, uplo, n, band, columns, bands, b, info);
  }
  if (q.road(4)) CALL(gesv, n, columns, a, pivots, b, info);
  q.answer(b, 1);
  // All roads must report the same outcome too, not just the same solution.
  q.answer(std::vector<double>{double(info)});
}

template <class T>
void general_systems(Ask<T>& q) {
  int64_t n = q.size(), columns = q.size(), info = 0;
  auto shifted = random_matrix<T>(n, n, q.seed());
  // For n = 5 the large element of column 0 lies in row 2, that of column 3 in row 0. Without
  // interchanges the factorization would start from small pivots.
  for (int64_t j = 0; j < n; ++j) shifted((j + n / 2) % n, j) += real_t<T>(2 * n);  // well conditioned, with pivots
  auto a = q.lay(shifted), b = q.matrix(n, columns, 2);
  std::vector<int64_t> pivots(n);
  char trans = 'N';
  if (q.road(0)) CALL(gesv, n, columns, a, pivots, b, info);
  if (q.road(1)) {
    int64_t one = 1;
    CALL(getf2, n, n, a, pivots, info);
    by_columns(q, b, [&](Dense<T>& x, int64_t) {
      std::vector<T> v(n);
      for (int64_t i = 0; i < n; ++i) v[i] = x(0, i);
      CALL(getrs, trans, n, one, a, pivots, v, n, info);
      for (int64_t i = 0; i < n; ++i) x(0, i) = v[i];
    });
  }
  if (q.road(2)) {
    // Factors the transposed matrix and then solves with its transpose, which is the first system
    // again. Degree 0, since `a` already has its power of two.
    auto turned = q.lay(test::apply('T', a), 0);
    trans = 'T';
    CALL(getrf, n, n, turned, pivots, info);
    CALL(getrs, trans, n, columns, turned, pivots, b, info);
  }
  q.answer(b, 1);
}

template <class T>
void indefinite_systems(Ask<T>& q) {
  char uplo = q.letter("UL");
  int64_t n = q.size(), columns = q.size(), info = 0, length = 64 * 140;
  auto shifted = random_symmetric<T>(n, q.seed(), false);
  // Adds along the other diagonal, where (n - 1 - j, j) and (j, n - 1 - j) both get their share,
  // so the matrix stays symmetric. For n = 5 only the element (2, 2) lies on the main diagonal
  // too; the others call for pivots of two rows.
  for (int64_t j = 0; j < n; ++j) shifted(n - 1 - j, j) += real_t<T>(2 * n);  // pivots of both kinds
  auto a = q.lay(shifted), b = q.matrix(n, columns, 2);
  auto p = packed(uplo, a);
  std::vector<int64_t> pivots(n);
  std::vector<T> work(length);
  if (q.road(0)) CALL(sytrf, uplo, n, a, pivots, work, length, info);
  if (q.road(1)) CALL(sytf2, uplo, n, a, pivots, info);
  // Both factorizations leave what sytrs reads. Road 1 was asked for just above, so it is counted
  // even if `||` stops early.
  if (q.road(0) || q.road(1)) CALL(sytrs, uplo, n, columns, a, pivots, b, info);
  if (q.road(2)) {
    CALL(sptrf, uplo, n, p, pivots, info);
    CALL(sptrs, uplo, n, columns, p, pivots, b, info);
  }
  if (q.road(3)) CALL(gesv, n, columns, a, pivots, b, info);
  q.answer(b, 1);
}

template <class T>
void band_systems(Ask<T>& q) {
  char trans = q.letter("NC");
  int64_t n = q.size(), columns = q.size(), info = 0;
  int64_t below = std::min(n - 1, q.size() / 4), above = std::min(n - 1, q.size() / 4);
  auto full = random_matrix<T>(n, n, q.seed());
  for (int64_t j = 0; j < n; ++j) {
    // Pairs up neighbours: columns 0 and 1 have their large elements in each other's row, and so
    // have 2 and 3. An odd last column keeps its own. This takes a diagonal on either side;
    // without both, the large elements stay on the main diagonal.
    const int64_t other = std::min(j ^ 1, n - 1),
                  pivot = below && above ? other : j;  // interchanges where there's room
    // The factor is 1 within the band and 0 outside, so getrf on the full matrix solves the same
    // system.
    for (int64_t i = 0; i < n; ++i) full(i, j) *= real_t<T>(i - j <= below && j - i <= above);
    full(pivot, j) += real_t<T>(4 * (below + above + 1));
  }
  auto a = q.lay(full), b = q.matrix(n, columns, 2);
  // The upper `below` rows are room for what interchanges fill in. With below = 2 and above = 1
  // there are 6 rows, the main diagonal in row 3 and the lowest one in row 5.
  Dense<T> bands(2 * below + above + 1, n);
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = std::max<int64_t>(0, j - above); i < std::min(n, j + below + 1); ++i)
      bands(below + above + i - j, j) = a(i, j);
  std::vector<int64_t> pivots(n);
  if (q.road(0)) CALL(getrf, n, n, a, pivots, info);
  if (q.road(0)) CALL(getrs, trans, n, columns, a, pivots, b, info);
  if (q.road(1)) CALL(gbtrf, n, n, below, above, bands, pivots, info);
  if (q.road(2)) CALL(gbtf2, n, n, below, above, bands, pivots, info);
  if (!q.road(0)) CALL(gbtrs, trans, n, below, above, columns, bands, pivots, b, info);
  q.answer(b, 1);
}

template <class T>
void orthogonal_factors(Ask<T>& q) {
  int64_t m = q.size(), n = q.size(), info, length = 64 * 140;
  auto a = q.matrix(m, n), turned = q.lay(test::apply('C', a), 0);
  std::vector<T> tau(std::min(m, n)), work(length);
  if (q.road(0)) CALL(geqrf, m, n, a, tau, work, length, info);
  if (q.road(1)) CALL(geqr2, m, n, a, tau, work, info);
  if (q.road(2)) {
    CALL(gelqf, n, m, turned, tau, work, length, info);
    // If the turned matrix is L * Q, then `a` is Q^H * L^H, so L turned back is the triangle that
    // the other roads find.
    a = test::apply('C', turned);
  }
  // Below the triangle lie the reflectors, which are not part of the question.
  q.answer(a, 1, 'U');
}

template <class T>
void eigenvalues(Ask<T>& q) {
  char uplo = q.letter("UL"), job = 'N';
  int64_t n = q.size(), info, length = 64 * 140;
  auto a = q.lay(random_symmetric<T>(n, q.seed()));
  auto p = packed(uplo, a);
  std::vector<T> tau(n), work(length);
  std::vector<real_t<T>> d(n), e(n), more(3 * n);
  if (q.road(0)) {
    // The complex routine takes a real work array as well, so the calls differ in their number of
    // arguments.
    if constexpr (is_complex<T>) CALL(heev, job, uplo, n, a, d, work, length, more, info);
    else CALL(syev, job, uplo, n, a, d, work, length, info);
  }
  if (q.road(1)) CALL(sytrd, uplo, n, a, d, e, tau, work, length, info);
  if (q.road(2)) CALL(sptrd, uplo, n, p, d, e, tau, info);
  if (q.road(3)) {
    char lower = 'L';
    int64_t band = n + 1, ask = -1;  // more diagonals than there are
    Dense<T> ab(2 * band, n), unused;
    for (int64_t j = 0; j < n; ++j) std::copy(&a(j, j), &a(j, j) + n - j, &ab(0, j));
    const auto reduce = [&](int64_t& room) { CALL(sbrdbm, job, lower, n, band, ab, d, e, unused, work, room, info); };
    {
      // Asks for the work size on one thread, while the reduction after this block runs on the
      // threads of the way. The size told here has to do for them as well.
      const Threads alone(1);
      reduce(ask);
    }
    length = static_cast<int64_t>(std::real(work[0]));
    reduce(length);
  }
  // The other roads have only reduced the matrix to tridiagonal form in d and e. Like the routine
  // of road 0, sterf gives the values in ascending order, so they can be compared one by one.
  if (!q.road(0)) CALL(sterf, n, d, e, info);
  q.answer(d, 1);
}

// The matrix from its eigenvalues and vectors, as signs and the vectors of close values may differ. Inverse iteration
// has limits that don't grow with the matrix, so there is no power of two.
template <class T>
void tridiagonal_vectors(Ask<T>& q) {
  using R = real_t<T>;
  char own = 'I', all = 'A', by_blocks = 'B';
  int64_t n = q.size(), room = 6 * n * n + 100 * n, found, blocks, info;
  const auto elements = q.matrix(n, 2, 0);
  std::vector<R> d(n), e(n), w(n), more(room);
  for (int64_t i = 0; i < n; ++i) d[i] = std::real(elements(i, 0)), e[i] = std::real(elements(i, 1));
  // These random elements must not show in the answer: the 'I' of steqr and stedc starts from the
  // identity, and stein just writes its vectors here.
  auto z = q.matrix(n, n, 0);
  std::vector<T> work(room);
  std::vector<int64_t> integers(room), block(n), split(n), failed(n);
  if (q.road(0)) CALL(steqr, own, n, d, e, z, more, info);
  if (q.road(1)) {
    if constexpr (is_complex<T>) CALL(stedc, own, n, d, e, z, work, room, more, room, integers, room, info);
    else CALL(stedc, own, n, d, e, z, work, room, integers, room, info);
  }
  if (q.road(2)) {
    R exact = 0;
    // With 'A' the bounds of the range don't count, so zeros and n fill their places. The order by
    // blocks is the one that stein needs.
    CALL(stebz, all, by_blocks, n, exact, exact, n, n, exact, d, e, found, blocks, w, block, split, more, integers,
         info);
    CALL(stein, n, d, e, found, w, block, split, z, more, integers, failed, info);
    // stein still needs the diagonal in d. Afterwards the values must replace it in the order of
    // their vectors, as the product below pairs d[j] with column j.
    d = w;
  }
  auto scaled = z;
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < n; ++i) scaled(i, j) *= d[j];
  q.answer(test::multiply(scaled, test::apply('C', z)));
}

template <class T>
class DenseRelations : public ::testing::Test {};
TYPED_TEST_SUITE(DenseRelations, Elements);

TYPED_TEST(DenseRelations, OneQuestionOneAnswer) {
  using T = TypeParam;
  const struct {
    const char* name;
    void (*ask)(Ask<T>&);
  } questions[] = {
      {"multiply_matrices", multiply_matrices<T>},
      {"triangular", triangular<T>},
      {"symmetric_products", symmetric_products<T>},
      {"rank_k", rank_k<T>},
      {"definite_systems", definite_systems<T>},
      {"general_systems", general_systems<T>},
      {"orthogonal_factors", orthogonal_factors<T>},
      {"eigenvalues", eigenvalues<T>},
      {"tridiagonal_vectors", tridiagonal_vectors<T>},
      {"indefinite_systems", indefinite_systems<T>},
      {"band_systems", band_systems<T>},
  };
  const AllThreads whole_teams;
  for (const auto& question : questions)
    for (uint64_t seed = 1; seed <= 8; ++seed) {
      const auto answers = [&](Way way) {
        const Threads use(way.threads);
        Ask<T> q(way, seed);
        question.ask(q);
        return std::pair(q.answers, q.roads);
      };
      const auto [expected, roads] = answers({});
      for (int road = 0; road < roads; ++road) {
        SCOPED_TRACE(::testing::Message() << question.name << ", seed " << seed << ", road " << road);
        // Seed 3 on road 2 gives 1 + 5 % 8 = 6 threads and a padding of 3. Seeds 4 and 8 have no
        // padding, so those ways differ from the plain one at most in their threads.
        const Way plain{road}, wide{road, static_cast<int>(1 + (seed + road) % 8), static_cast<int64_t>(seed % 4)};
        for (const Way& way : {plain, wide}) {
          const auto found = answers(way).first;
          for (size_t i = 0; i < expected.size(); ++i)
            ASSERT_LT(difference(found[i], expected[i]), tolerance<T>(400)) << way.threads << " threads";
        }
        Way larger = wide;
        larger.exponent = 5;
        // Equality is asked between two runs with the same road, threads and padding, which round
        // alike. Other roads round differently and are held to a tolerance above.
        ASSERT_EQ(answers(larger).first, answers(wide).first) << wide.threads << " threads";
      }
    }
}

}  // namespace
}  // namespace ozr::test
