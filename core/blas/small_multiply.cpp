// Tiles of C are summed in registers straight from the operands; only a transposed A, and one of few rows, is copied,
// to the stack.
//
// Nothing but the operands is touched: the last vector of a tile is moved back to end with the rows, and fewer
// rows than a vector holds take narrower vectors. Complex numbers are pairs of reals, side by side.
#include "core/blas/small_multiply.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <type_traits>
#include <utility>

#include "common/vectors.h"
#include "core/blas/complex_lanes.h"
#include "core/blas/engine/engine.h"
#include "core/blas/folded.h"
#include "core/blas/free_cuts.h"
#include "core/service/data_rates.h"
#include "platform/openmp.h"

namespace ozr::core {
namespace {

template <class T>
constexpr int parts = sizeof(T) / sizeof(real_t<T>);

// C := alpha*A*op(B) + beta*C.
template <class T>
struct Product {
  int64_t m, n, k;
  T alpha, beta;
  const T* a;
  int64_t lda;
  const T* b;
  int64_t depth_step, column_step;  // in B
  bool conjugated;                  // B
  T* c;
  int64_t ldc, row_step = 1;            // in C; only multiply_columns knows others
  int64_t longest_sum = most_in_order;  // that is made in one piece, as the packed kernel does it
};

template <class T>
Product<T> product_of(const blas::GemmArguments<T>& g) {
  const bool plain_b = is(g.transb, 'N'), empty = g.k == 0 || g.alpha == T(0);
  return {.m = g.m,
          .n = g.n,
          .k = empty ? 0 : g.k,
          .alpha = empty ? T(0) : g.alpha,
          .beta = g.beta,
          .a = g.a,
          .lda = g.lda,
          .b = g.b,
          .depth_step = plain_b ? 1 : g.ldb,
          .column_step = plain_b ? g.ldb : 1,
          .conjugated = is(g.transb, 'C'),
          .c = g.c,
          .ldc = g.ldc};
}

// The compiler keeps vectors of one lane in memory, so these are numbers.
template <int bytes, class R>
using Lanes = std::conditional_t<bytes == sizeof(R), R, simd::Vector<R, bytes>>;
template <int bytes, class R>
[[gnu::always_inline]] inline Lanes<bytes, R> load(const R* first) {
  if constexpr (bytes == sizeof(R)) return *first;
  else return vector_at<bytes>(first);
}
template <int bytes, class R>
[[gnu::always_inline]] inline void store(const Lanes<bytes, R>& v, R* first) {
  if constexpr (bytes == sizeof(R)) *first = v;
  else vector_at<bytes>(first) = v;
}

// Some rows, which need all of the `vectors`, of columns j .. j+columns-1; those beyond n repeat the last one.
template <int bytes, int vectors, int columns, class T>
[[gnu::always_inline]] inline void multiply_tile(const Product<T>& p, Range rows, int64_t j) {
  using R = real_t<T>;
  using V = Lanes<bytes, R>;
  constexpr int lanes = bytes / sizeof(R);
  const int64_t last = rows.count * parts<T> - lanes;
  const auto place = [last](int i) { return i == vectors - 1 && i > 0 ? last : i * lanes; };

  // Few sums would wait for themselves, so long ones are made of two.
  constexpr int together = columns * parts<T> * vectors, chains = together > 4 ? 1 : 2;
  V sums[chains][columns][parts<T>][vectors] = {};  // complex: the products with the real and imaginary parts of B
  const R* column[columns];
#pragma GCC unroll 8
  for (int s = 0; s < columns; ++s)
    column[s] = reinterpret_cast<const R*>(p.b + std::min(j + s, p.n - 1) * p.column_step);
  const R* a = reinterpret_cast<const R*>(p.a + rows.first);
  const int64_t a_step = p.lda * parts<T>, b_step = p.depth_step * parts<T>;
  int64_t left = p.k, l = 0;
  const auto add = [&](V(&sum)[columns][parts<T>][vectors]) __attribute__((always_inline)) {
    // Without this the compiler makes vectors of single lanes' products, and rounds these before it adds them.
    if constexpr (bytes == sizeof(R)) asm("");
    V x[vectors];
#pragma GCC unroll 4
    for (int i = 0; i < vectors; ++i) x[i] = load<bytes>(a + place(i));
#pragma GCC unroll 8
    for (int s = 0; s < columns; ++s)
#pragma GCC unroll 2
      for (int part = 0; part < parts<T>; ++part)
#pragma GCC unroll 4
        for (int i = 0; i < vectors; ++i) sum[s][part][i] += x[i] * column[s][l + part];
    --left, a += a_step, l += b_step;
  };
  if (chains > 1 && left > p.longest_sum) {
    while (left >= chains)
#pragma GCC unroll 4
      for (auto& sum : sums) add(sum);
#pragma GCC unroll 4
    for (int c = 1; c < chains; ++c)
#pragma GCC unroll 4
      for (int s = 0; s < columns; ++s)
#pragma GCC unroll 2
        for (int part = 0; part < parts<T>; ++part)
#pragma GCC unroll 4
          for (int i = 0; i < vectors; ++i) sums[0][s][part][i] += sums[c][s][part][i];
  }
  while (left > 0) add(sums[0]);

  const T alpha = p.alpha, beta = p.beta;
  const int64_t count = p.n - j, c_step = p.ldc * parts<T>;
  const R sign = p.conjugated ? -1 : 1;
  R* c = reinterpret_cast<R*>(p.c + rows.first + j * p.ldc);
#pragma GCC unroll 8
  for (int s = 0; s < columns; ++s, c += c_step) {
    if (s >= count) break;
    V x[vectors];  // all are read before any is written, since the last two can overlap
#pragma GCC unroll 4
    for (int i = 0; i < vectors; ++i) {
      x[i] = sums[0][s][0][i];
      if constexpr (is_complex<T>) x[i] += times_i(sums[0][s][1][i], sign);
      x[i] = times(x[i], alpha);
    }
    if (beta != T(0))
#pragma GCC unroll 4
      for (int i = 0; i < vectors; ++i) x[i] += times(load<bytes>(c + place(i)), beta);
#pragma GCC unroll 4
    for (int i = 0; i < vectors; ++i) store<bytes>(x[i], c + place(i));
  }
}

// A band of rows that takes at most `vectors`. Flat ones get wider tiles, for enough sums that don't wait for each
// other.
template <int bytes, int vectors, bool one_column = false, int registers = vector_registers<bytes>, class T>
[[gnu::always_inline]] inline void multiply_band(const Product<T>& p, Range rows) {
  constexpr int64_t each = bytes / sizeof(T);
  if constexpr (vectors > 1)
    if (rows.count <= (vectors - 1) * each) return multiply_band<bytes, vectors - 1, one_column, registers>(p, rows);
  if constexpr (one_column) {
    multiply_tile<bytes, vectors, 1>(p, rows, 0);
  } else {
    constexpr int columns = 4 / parts<T>;
    int64_t j = 0;
    if constexpr ((bytes >= 32 || registers == 32) && 16 * vectors <= registers)
      for (; p.n - j > columns; j += 2 * columns) multiply_tile<bytes, vectors, 2 * columns>(p, rows, j);
    for (; p.n - j > 1; j += columns) multiply_tile<bytes, vectors, columns>(p, rows, j);
    if (j < p.n) multiply_tile<bytes, vectors, 1>(p, rows, j);
  }
}

template <int bytes, bool one_column, int registers, class T>
[[gnu::always_inline]] inline void multiply_few_rows(const Product<T>& p) {
  if constexpr (bytes == sizeof(T)) multiply_band<bytes, 1, one_column, registers>(p, {0, p.m});
  else if (p.m * sizeof(T) < bytes) multiply_few_rows<bytes / 2, one_column, registers>(p);
  else multiply_band<bytes, 2, one_column, registers>(p, {0, p.m});
}

template <int bytes, bool one_column = false, class T>
void multiply_rows(const Product<T>& p) {
  constexpr int vectors = one_column || vector_registers<bytes> == 32 ? 4 : 3;
  constexpr int64_t each = bytes / sizeof(T), band = vectors * each;
  if constexpr (each > 1)
    if (p.m < each) return multiply_few_rows<bytes / 2, one_column, vector_registers<bytes>>(p);
  for (Range rows; rows.end() < p.m;) {
    const int64_t left = p.m - rows.end();
    rows = {rows.end(), left <= band ? left : left <= band + each ? band - each : band};  // leaves a whole vector
    multiply_band<bytes, vectors, one_column>(p, rows);
  }
}

template <class T>
[[gnu::noinline]] void multiply_plain(const Product<T>& p) {
  constexpr int64_t few = 8, line = 64;
  const int64_t column = p.ldc * sizeof(T);
  if (p.k <= 16 && p.n > 2 * few && column > 2 * line && (column + line) % 4096 <= 2 * line) {
    // Such columns of C drive each other out of the cache, so a few are finished at a time.
    Product<T> piece = p;
    for (int64_t left = p.n; left > 0; left -= few, piece.b += few * p.column_step, piece.c += few * p.ldc) {
      piece.n = std::min(few, left);
      multiply_plain(piece);
    }
    return;
  }
  with_vectors([&]<int bytes> { multiply_rows<bytes>(p); });
}

// C := alpha*A*B^T + beta*C for equally short columns, as coordinates of points have. A vector of A holds several, and
// is multiplied by one number of each column of B for each column of C.
template <int bytes, int ld, class R>
[[gnu::always_inline]] inline void multiply_points(Product<R> p) {
  static constexpr int lanes = bytes / sizeof(R), group = ld == 2 ? 2 : 4, steps = lanes / group;
  constexpr int chains = 8 / ld;  // sums that don't wait for each other
  simd::Vector<R, bytes> sums[chains][ld] = {};
  for (; (p.k - 1) * ld >= chains * lanes; p.k -= chains * steps)
#pragma GCC unroll 4
    for (int c = 0; c < chains; ++c, p.a += steps * ld, p.b += steps * ld) {
      const simd::Vector<R, bytes> x = vector_at<bytes>(p.a);
      simd::Vector<R, bytes> y = vector_at<bytes>(p.b);
      asm("" : "+v"(y));  // otherwise each product loads it again
      const auto spread = simd::shuffle(x, x, [](int l) { return l / group * ld + l % group % ld; });
      [&]<int... j>(std::integer_sequence<int, j...>) {
        ((sums[c][j] += spread * simd::shuffle(y, y, [](int l) { return l / group * ld + j; })), ...);
      }
      (std::make_integer_sequence<int, ld>{});
    }
  multiply_plain(p);
#pragma GCC unroll 4
  for (int c = 1; c < chains; ++c)
#pragma GCC unroll 4
    for (int j = 0; j < ld; ++j) sums[0][j] += sums[c][j];
  for (int64_t j = 0; j < p.n; ++j)
    for (int64_t i = 0; i < p.m; ++i) {
      R sum = 0;
      for (int l = 0; l < lanes; l += group) sum += sums[0][j][l + i];
      p.c[i + j * p.ldc] += p.alpha * sum;
    }
}

template <class R>
[[gnu::noinline]] void multiply_points(const Product<R>& p) {
  with_vectors<32>([p]<int bytes> {
    if (p.lda == 2) multiply_points<bytes, 2>(p);
    else if (p.lda == 3) multiply_points<bytes, 3>(p);
    else multiply_points<bytes, 4>(p);
  });
}

// put(to, x) for each element of some columns, whose rows lie in `to` one after the other. A few columns at a time:
// many can drive each other out of the cache.
template <int few, class T, class Put>
[[gnu::always_inline]] inline void transpose(const T* from, int64_t ld, int64_t columns, int64_t rows, T* to,
                                             int64_t to_ld, Put put) {
  for (; columns >= few; columns -= few, from += few * ld, to += few)
    for (int64_t l = 0; l < rows; ++l)
#pragma GCC unroll 8
      for (int s = 0; s < few; ++s) put(to[s + l * to_ld], from[l + s * ld]);
  if constexpr (few > 1)
    if (columns > 0) transpose<few - 1>(from, ld, columns, rows, to, to_ld, put);
}
template <class T>
constexpr int transposed_at_once = std::min<int>(8, 64 / sizeof(T));

template <class T>
[[gnu::always_inline]] inline void copy_conjugated(T& to, const T& x) {
  if constexpr (std::is_same_v<T, cfloat>) {  // in one piece
    constexpr uint64_t sign = uint64_t{1} << 63;
    const uint64_t bits = std::bit_cast<uint64_t>(x) ^ sign;
    std::memcpy(static_cast<void*>(&to), &bits, sizeof bits);
  } else {
    to = conjugate(x);
  }
}

// `p.a` holds the transpose.
template <class T>
[[gnu::noinline]] void multiply_transposed(const Product<T>& p, bool conjugated) {
  constexpr int64_t each = widest_vector / sizeof(T);
  alignas(widest_vector) real_t<T> memory[deepest_small_multiply * each * parts<T>];
  T* const copy = reinterpret_cast<T*>(memory);
  const int64_t most = deepest_small_multiply / std::max<int64_t>(p.k, 1) * each;
  Product<T> band = p;
  band.a = copy;
  for (int64_t first = 0; first < p.m; first += most) {
    const int64_t rows = band.m = band.lda = std::min(most, p.m - first);
    band.c = p.c + first;
    const auto copy_all = [=](auto put) {
      transpose<transposed_at_once<T>>(p.a + first * p.lda, p.lda, rows, p.k, copy, rows, put);
    };
    if (conjugated) copy_all([](T& to, const T& x) { copy_conjugated(to, x); });
    else
      copy_all(
          [](T& to, const T& x) { std::memcpy(static_cast<void*>(&to), &x, sizeof x); });  // complex ones in one piece
    multiply_plain(band);
  }
}

// Elements of C = alpha*A^T*B + beta*C from row i and column j on: dot products of long columns, which fill a vector.
// The imaginary parts of C come from columns of B with exchanged parts.
enum class Conjugated { none, a, b };
template <int bytes, int columns, class T>
[[gnu::always_inline]] inline void multiply_some_columns(const Product<T>& p, int64_t i, int64_t j,
                                                         Conjugated conjugated) {
  if constexpr (columns > 1)
    if (p.n - j < columns) return multiply_some_columns<bytes, columns - 1>(p, i, j, conjugated);
  using R = real_t<T>;
  using V = simd::Vector<R, bytes>;
  constexpr int lanes = bytes / sizeof(R), rows = std::min(lanes, 4);
  const R *a[rows], *b[columns];
  for (int r = 0; r < rows; ++r)  // those beyond C repeat the last one
    a[r] = reinterpret_cast<const R*>(p.a + std::min(i + r, p.m - 1) * p.lda);
  for (int s = 0; s < columns; ++s) b[s] = reinterpret_cast<const R*>(p.b + (j + s) * p.column_step);
  V sum[columns][parts<T>][rows] = {};
  const auto add = [&](auto piece) __attribute__((always_inline)) {
    V y[columns][parts<T>];
#pragma GCC unroll 4
    for (int s = 0; s < columns; ++s) {
      y[s][0] = piece(b[s]);
      if constexpr (is_complex<T>) y[s][1] = simd::shuffle(y[s][0], y[s][0], [](int l) { return l ^ 1; });
    }
#pragma GCC unroll 4
    for (int r = 0; r < rows; ++r) {
      V x = piece(a[r]);
      asm("" : "+v"(x));  // otherwise each product loads it again
#pragma GCC unroll 4
      for (int s = 0; s < columns; ++s)
#pragma GCC unroll 2
        for (int part = 0; part < parts<T>; ++part) sum[s][part][r] += x * y[s][part];
    }
  };
  const int64_t length = p.k * parts<T>;
  int64_t l = 0;
  for (; l + lanes <= length; l += lanes) add([l](const R* column) { return vector_at<bytes>(column + l); });
  if (l < length) add([=](const R* column) { return last_lanes<bytes>(column + length, length - l); });
#pragma GCC unroll 4
  for (int s = 0; s < columns; ++s) {
    if constexpr (is_complex<T>) {
      const V all = V{} + 1, less = simd::shuffle(all, -all, [](int l) { return l % 2 ? l + lanes : l; });
      const bool plain = conjugated == Conjugated::none;
      const V signs[] = {plain ? less : all, plain ? all : conjugated == Conjugated::a ? less : -less};
#pragma GCC unroll 4
      for (int r = 0; r < rows; ++r) sum[s][0][r] *= signs[0], sum[s][1][r] *= signs[1];
    }
    const auto real = lane_sums<bytes, R>(sum[s][0]);
    const auto imaginary = lane_sums<bytes, R>(sum[s][parts<T> - 1]);
    for (int r = 0; r < std::min<int64_t>(rows, p.m - i); ++r) {
      T total = real[r];
      if constexpr (is_complex<T>) total = {real[r], imaginary[r]};
      T& c = p.c[(i + r) * p.row_step + (j + s) * p.ldc];
      c = p.beta == T(0) ? p.alpha * total : p.alpha * total + p.beta * c;
    }
  }
}

// All of them. A is mostly the larger one, so it is read once.
template <int bytes, class T>
[[gnu::always_inline]] inline void multiply_columns(const Product<T>& p, Conjugated conjugated) {
  constexpr int rows = std::min<int>(bytes / sizeof(real_t<T>), 4);
  constexpr int columns = (vector_registers<bytes> == 32 ? 4 : 3) / parts<T>;
  for (int64_t i = 0; i < p.m; i += rows)
    for (int64_t j = 0; j < p.n; j += columns) multiply_some_columns<bytes, columns>(p, i, j, conjugated);
}

// Whether it is better done as C^T: the other operand then fills more of its fours, or is the larger one.
constexpr bool better_turned(int64_t m, int64_t n) {
  const auto filled = [](int64_t rows) { return (rows + 3) / 4 * 4; };
  const int64_t work = filled(m) * n, turned = filled(n) * m;
  return work > turned || (work == turned && n > m);
}

template <class T>
[[gnu::noinline]] void multiply_long_columns(Product<T> p, bool conjugated_a) {
  const bool turned = better_turned(p.m, p.n);
  if (turned) {
    std::swap(p.m, p.n);
    std::swap(p.a, p.b);
    std::swap(p.lda, p.column_step);
    std::swap(p.row_step, p.ldc);
  }
  const auto conjugated = !conjugated_a ? Conjugated::none : turned ? Conjugated::b : Conjugated::a;
  with_vectors<32>([p, conjugated]<int bytes> { multiply_columns<bytes>(p, conjugated); });
}

// The same if one operand has few rows and the other one columns of the depth's length: the former is transposed first.
template <class R>
[[gnu::noinline]] void multiply_copied_columns(Product<R> p, bool plain_a) {
  constexpr int64_t each = widest_vector / sizeof(R);
  alignas(widest_vector) R columns[deepest_small_multiply * each];
  const int64_t column = (p.k + each - 1) / each * each;  // whole vectors, which are read at once
  const auto transpose = [&](const R* from, int64_t ld, int64_t count) {
    for (int64_t l = 0; l < p.k; ++l)
      for (int64_t i = 0; i < count; ++i) columns[l + i * column] = from[i + l * ld];
  };
  if (plain_a) {
    transpose(p.a, p.lda, p.m);
    p.a = columns, p.lda = column;
  } else {
    transpose(p.b, p.depth_step, p.n);
    p.b = columns, p.column_step = column;
  }
  multiply_long_columns(p, false);
}

// The ways of a product on one thread.
enum class Way {
  plain,        // vectors of A's columns times numbers of B; a transposed A is copied first
  turned,       // C^T = op(B)^T*op(A)^T, for few rows: B needn't be transposed, and its columns fill vectors
  dots,         // A^T*B: dot products of columns
  copied_dots,  // the same for A*B or A^T*B^T: the one that lies by rows has few, and is soon transposed
  points,       // A*B^T with columns of two to four numbers: long vectors of them
  packed        // both operands are copied, and each copy is used many times
};
struct Choice {
  Way way;
  double nanoseconds;
};

// The way that takes the least time, as told by the products of vectors and by what is copied and stored beside them.
template <class T>
Choice choose_way(const blas::GemmArguments<T>& g, bool in_order) {
  constexpr int64_t size = sizeof(T), parts = core::parts<T>;
  // Nanoseconds, as measured: products of vectors, those that wait for the next cache or memory, and results.
  constexpr double product = 0.14, packed_product = 0.16, far_product = 0.17;
  constexpr double vector_stored = 0.7, number_stored = 0.3, lanes_summed = 1.5;
  const int widest = vector_bytes(), shift = std::countr_zero(static_cast<unsigned>(widest));
  const auto vectors = [=](int64_t elements) { return (elements * size + widest - 1) >> shift; };
  const auto fours = [](int64_t count) { return (count + 3) & ~int64_t{3}; };
  const auto time = [](double each, int64_t count) { return each * static_cast<double>(count); };
  const auto copy = [=](int64_t elements) { return time(0.025 * size, elements); };
  const bool plain_a = is(g.transa, 'N'), plain_b = is(g.transb, 'N');
  const auto each_product = [&](int64_t slice) {
    return (g.m + g.n) * std::min(g.k, slice) * size > 1 << 20 ? far_product : product;
  };

  const auto plain = [&](int64_t m, int64_t n, bool plain_a, int64_t lda, bool plain_b, int64_t ldb) {
    // Columns of A 4 KB apart drive each other out of the nearest cache before the next tile reads them. So do many
    // that are other multiples of 512 bytes apart, and many rows of B.
    const auto apart = [=](int64_t ld, int64_t bytes) { return ld * size % bytes == 0; };
    const bool slow = (plain_a && ((apart(lda, 4096) && g.k > 12) || (apart(lda, 512) && g.k > 64))) ||
                      (!plain_b && apart(ldb, 4096) && g.k > 48);
    const int64_t bytes = m * size;
    const int64_t height = bytes > widest || (bytes & (bytes - 1)) == 0 ? vectors(m) : 2;  // narrower ones
    return time((slow ? 1.4 : 1) * each_product(128), g.k * height * fours(n * parts)) +
           time(vector_stored, vectors(m) * n * parts) + (plain_a ? 0 : 10 + copy(m * g.k));
  };
  Choice best{Way::plain, plain(g.m, g.n, plain_a, g.lda, plain_b, g.ldb)};
  const auto consider = [&](Way way, double nanoseconds) {
    if (nanoseconds < best.nanoseconds) best = {way, nanoseconds};
  };
  const bool conjugated = is_complex<T> && (is(g.transa, 'C') || is(g.transb, 'C'));
  // This rounds beta*C before it adds, as the packed kernel doesn't.
  if (!(plain_a && plain_b) && !conjugated && !(in_order && (is_complex<T> || (g.beta != T(0) && g.beta != T(1)))))
    consider(Way::turned,
             10 + time(number_stored * parts, g.m * g.n) + plain(g.n, g.m, !plain_b, g.ldb, !plain_a, g.lda));
  if (!in_order && widest > 16 && g.k * size >= widest) {  // these read whole vectors
    const int64_t products = std::min(fours(g.m) * g.n, fours(g.n) * g.m) * parts * vectors(g.k);
    const double each = widest > 32 || is_complex<T> ? far_product : each_product(deepest_small_multiply);
    const double dots = 10 + time(each, products) + time(lanes_summed, g.m * g.n * (g.k / deepest_small_multiply + 1));
    const int64_t few = plain_a ? g.m : g.n;
    if (!plain_a && plain_b) consider(Way::dots, dots);
    else if (!is_complex<T> && plain_a == plain_b && few * size <= widest_vector)
      consider(Way::copied_dots, 10 + dots + copy(few * g.k));
  }
  if (!is_complex<T> && !in_order && widest > 16 && plain_a && !plain_b && g.lda == g.ldb && 2 <= g.lda && g.lda <= 4)
    consider(Way::points, 30 + time(1.5 * product, vectors(g.k * g.lda) * g.lda));
  // A team's updates find their operands in other threads' caches, from where they are best fetched once. Longer sums
  // would be rounded in another way than alone.
  const bool elsewhere =
      g.beta != T(0) && g.k <= most_in_order && g.m * g.n * g.k * size >= 1 << 22 && platform::team_size() > 1;
  if (g.k >= 24)
    consider(
        Way::packed,
        200 + time(elsewhere ? 0.08 : packed_product, g.k * std::max<int64_t>(vectors(g.m), 3) * fours(g.n) * parts) +
            copy(g.k * (g.m + g.n)) + time(10, fours(g.n) / 4));
  return best;
}

// In pieces of the depth, so that copies of A fit the stack.
template <class T, class Multiply>
void in_slices(const blas::GemmArguments<T>& g, Multiply multiply, int64_t depth = deepest_small_multiply) {
  if (g.k <= depth || g.alpha == T(0)) return multiply(product_of(g));
  const int64_t pieces = (g.k + depth - 1) / depth;
  depth = (g.k + pieces - 1) / pieces;
  blas::GemmArguments<T> rest = g;
  for (int64_t done = 0; done < g.k; done += depth) {
    multiply(product_of(rest.at_depth({done, std::min(depth, g.k - done)})));
    rest.beta = 1;
  }
}

// Nothing may be written then.
template <class T>
bool leaves_c_as_it_is(const blas::GemmArguments<T>& g) {
  return g.m < 1 || g.n < 1 || ((g.k == 0 || g.alpha == T(0)) && g.beta == T(1));
}

template <class T>
void multiply_plain_or_copied(const blas::GemmArguments<T>& g) {
  constexpr int64_t slice = 128;  // of which four columns of vectors fit the nearest cache
  if (!is(g.transa, 'N')) {       // the copy holds a band of up to four vectors of rows
    const int64_t vectors = std::clamp<int64_t>((g.m * sizeof(T) + widest_vector - 1) / widest_vector, 1, 4);
    return in_slices(
        g, [c = is(g.transa, 'C')](const Product<T>& p) { multiply_transposed(p, c); },
        deepest_small_multiply / vectors);
  }
  // A thread's neighbours may write to the same lines of C, so short columns are finished at once.
  const bool is_short = g.m <= 128 && g.m * sizeof(T) <= 16 * widest_vector;
  in_slices(
      g, [](const Product<T>& p) { multiply_plain(p); }, is_short ? deepest_small_multiply : slice);
}

// C^T = alpha*op(B)^T*op(A)^T + beta*C^T, a piece at a time: the columns of op(B) fill vectors instead of op(A)'s.
template <class T>
[[gnu::noinline]] void multiply_turned(const blas::GemmArguments<T>& g) {
  constexpr int64_t most = 4096, longest = 496, line = 16;  // elements; columns of 4 KB would crowd the cache
  real_t<T> memory[most * parts<T>];
  T* const turned = reinterpret_cast<T*>(memory);
  // So narrow that few rows fit at once: each piece copies its columns of a B that must be transposed.
  const int64_t width = std::min({g.n, longest, most / std::min<int64_t>(g.m, 64) / line * line});
  const int64_t height = std::min(g.m, most / width);
  for (int64_t i = 0; i < g.m; i += height)
    for (int64_t j = 0; j < g.n; j += width) {
      const blas::GemmArguments<T> piece = g.tile({i, std::min(height, g.m - i)}, {j, std::min(width, g.n - j)});
      const blas::GemmArguments<T> other{is(g.transb, 'N') ? "T" : "N",
                                         is(g.transa, 'N') ? "T" : "N",
                                         piece.n,
                                         piece.m,
                                         g.k,
                                         g.alpha,
                                         piece.b,
                                         g.ldb,
                                         piece.a,
                                         g.lda,
                                         T(0),
                                         turned,
                                         piece.n};
      multiply_plain_or_copied(other);
      const auto store = [&](auto put) {
        transpose<8 / parts<T>>(turned, piece.n, piece.m, piece.n, piece.c, g.ldc, put);
      };
      if (g.beta == T(0)) store([](T& c, const T& x) { c = x; });
      else store([beta = g.beta](T & c, const T& x) __attribute__((always_inline)) { c = x + beta * c; });
    }
}

template <class T>
void multiply_by(Way way, const blas::GemmArguments<T>& g) {
  if (way == Way::turned) return multiply_turned(g);
  if (way == Way::dots)
    return in_slices(g,
                     [conjugated = is(g.transa, 'C')](const Product<T>& p) { multiply_long_columns(p, conjugated); });
  if constexpr (!is_complex<T>) {
    if (way == Way::points)
      return in_slices(
          g, [](const Product<T>& p) { multiply_points(p); }, 8 * deepest_small_multiply);
    if (way == Way::copied_dots)
      return in_slices(g, [plain_a = is(g.transa, 'N')](const Product<T>& p) { multiply_copied_columns(p, plain_a); });
  }
  multiply_plain_or_copied(g);
}

template <class T>
void gemm(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, ozr_in k, const T* alpha, const T* a, ozr_in lda,
          const T* b, ozr_in ldb, const T* beta, T* c, ozr_in ldc) {
  const blas::GemmArguments<T> g{transa, transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc};
  if (!blas::gemm_arguments_are_sound(transa, transb, *m, *n, *k, *lda, *ldb, *ldc) || !multiply_unpacked(g))
    g.run_serially();
}

}  // namespace

template <class T>
double time_of_product(const blas::GemmArguments<T>& g) {
  if (g.k == 0 || g.alpha == T(0)) return 0;
  const int64_t operands = g.a == g.b ? std::max(g.m, g.n) : g.m + g.n;
  const double read = time_to_read(static_cast<double>(operands * g.k * sizeof(T)));
  return std::max(1e-3 * choose_way(g, false).nanoseconds, read);
}

template <class T>
bool multiply_unpacked(const blas::GemmArguments<T>& g, double longest) {
  if (leaves_c_as_it_is(g)) return true;
  // The choice would take a good part of the shortest products' time.
  const bool soon_done = is(g.transa, 'N') && g.k <= 32 && g.m * sizeof(T) >= widest_vector && g.m * g.n <= 1024;
  if ((g.m | g.n | g.k) < 16 || soon_done) return multiply_plain_or_copied(g), true;
  const bool in_order = FreeCuts::in_use();
  if (in_order && g.k > most_in_order) return false;
  const auto [way, nanoseconds] = choose_way(g, in_order);
  if (way == Way::packed || nanoseconds > 1000 * longest) return false;
  multiply_by(way, g);
  return true;
}

template <class T>
void multiply_in_order(const blas::GemmArguments<T>& g) {
  if (!leaves_c_as_it_is(g)) multiply_by(choose_way(g, true).way, g);
}

template <class T>
void multiply_small_vector(int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* x, int64_t incx, T beta,
                           T* y) {
  const Product<T> p{m, 1, alpha == T(0) ? 0 : n, alpha, beta, a, lda, x, incx, 0, false, y, m, 1, 1};
  with_vectors([&]<int bytes> { multiply_rows<bytes, true>(p); });
}

#define INSTANTIATE(p, T)                                                                                \
  template void multiply_small_vector(int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, T*); \
  template void multiply_in_order(const blas::GemmArguments<T>&);                                        \
  template double time_of_product(const blas::GemmArguments<T>&);                                        \
  template bool multiply_unpacked(const blas::GemmArguments<T>&, double);
OZR_FOR_ELEMENTS(INSTANTIATE)

}  // namespace ozr::core

#define EXPORT(p, T) OZR_EXPORT(void, ozr_blas_ozr_##p##gemm_jit, ozr::core::gemm<T>, OZR_GEMM_TYPES(T))
OZR_FOR_ELEMENTS(EXPORT)
