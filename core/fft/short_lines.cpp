// Lines of a few points, whole or as small matrices in registers.
#include <algorithm>
#include <bit>

#include "core/fft/loops.h"
#include "core/fft/stages.h"

namespace ozr::fft {
namespace {

// All but the larger primes.
using OneStepLengths = std::integer_sequence<int, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20,
                                             21, 22, 24, 25, 26, 27, 28, 30, 32>;
using MatrixRadices = std::integer_sequence<int, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 18>;
// The array in through_matrix is sized by this, so it must stay the greatest of MatrixRadices.
constexpr int64_t largest_matrix_radix = 18;

template <class Vector>
OZR_INLINE Vector exchanged_parts(const Vector& a) {
  // l ^ 1 pairs lane 0 with 1 and 2 with 3, so each (re, im) becomes (im, re).
  return simd::shuffle(a, a, [](int l) { return l ^ 1; });
}

// Times -i, or i, of numbers whose parts lie side by side. The signs are factors, which a sum takes along for nothing.
template <class R, int bytes>
struct Turn {
  using Vector = simd::Vector<R, bytes>;
  // Starting one element further on flips the signs: (1, -1, ...) forward, (-1, 1, ...) backward.
  // The 17th element serves the shifted vector of 16 floats.
  static constexpr R every_second[] = {1, -1, 1, -1, 1, -1, 1, -1, 1, -1, 1, -1, 1, -1, 1, -1, 1};
  Vector signs;

  OZR_INLINE explicit Turn(bool backward) : signs(vector_at<bytes>(every_second + backward)) {}
  OZR_INLINE Vector operator()(const Vector& a) const { return exchanged_parts(a) * signs; }
  // Forward this is a * w, backward a * conj(w), as the signs turn the part of the sine round as
  // well. So a butterfly with forward roots serves both directions.
  OZR_INLINE Vector operator()(const Vector& a, std::complex<R> w) const {
    return a * w.real() - exchanged_parts(a) * factor(w.imag());
  }
  // A turn in pieces, for longer sums: the parts are exchanged here, the signs come in with the
  // multiplier from factor(), and nothing is left for after().
  static OZR_INLINE Vector before(const Vector& a) { return exchanged_parts(a); }
  OZR_INLINE Vector factor(R s) const { return signs * s; }  // once a loop
  static OZR_INLINE const Vector& after(const Vector& a) { return a; }
};

// Lines of N points through registers alone. A vector has the same element of several lines, whose parts stay together
// as they lie in memory: that takes half the registers of a Pair.
template <class R, int bytes>
struct OneStep {
  using Vector = simd::Vector<R, bytes>;
  static constexpr int L = bytes / (2 * sizeof(R));  // lines

  // Groups of neighbours in memory, or of contiguous lines, which change into the lanes and back. Their last square may
  // overlap the one before.
  template <int N>
  static void groups(const R* in, int64_t in_step, R* out, int64_t out_step, int64_t count, bool neighbours,
                     bool backward, R scale) {
    const Turn<R, bytes> turn(backward);
    // For neighbours the steps lie between the elements of a line, and the next L lines begin 2 *
    // L reals further. For contiguous lines they lie between whole lines.
    const int64_t next_in = neighbours ? 2 * L : L * in_step, next_out = neighbours ? 2 * L : L * out_step;
    for (; count > 0; --count, in += next_in, out += next_out) {
      Vector a[N], square[L];
      if (neighbours) {
#pragma GCC unroll 32
        for (int k = 0; k < N; ++k) a[k] = vector_at<bytes>(in + k * in_step) * scale;
      } else if constexpr (N >= L) {
#pragma GCC unroll 32
        for (int next = 0; next < N; next += L) {
          // N = 5 with L = 4 loads numbers 0 .. 3, then 1 .. 4. The second square comes from
          // memory again, so no number is scaled twice. With N < L nothing would be loaded, so
          // callers choose L <= N for contiguous lines.
          const int j = std::min(next, N - L);
#pragma GCC unroll 8
          for (int l = 0; l < L; ++l) square[l] = vector_at<bytes>(in + 2 * j + l * in_step);
          transpose_numbers(square);
#pragma GCC unroll 8
          for (int i = 0; i < L; ++i) a[j + i] = square[i] * scale;
        }
      }
      // The whole group is in registers by now, so its results may overwrite its own input.
      butterfly<N>(a, turn);
      if (neighbours) {
#pragma GCC unroll 32
        for (int k = 0; k < N; ++k) vector_at<bytes>(out + k * out_step) = a[k];
      } else if constexpr (N >= L) {
#pragma GCC unroll 32
        for (int next = 0; next < N; next += L) {
          const int j = std::min(next, N - L);
#pragma GCC unroll 8
          for (int i = 0; i < L; ++i) square[i] = a[j + i];
          transpose_numbers(square);
#pragma GCC unroll 8
          for (int l = 0; l < L; ++l) vector_at<bytes>(out + 2 * j + l * out_step) = square[l];
        }
      }
    }
  }

  // One after the other from line `done` on, however they lie.
  template <int N>
  static void singles(const Lines<const R>& lines, const Lines<R>& results, int64_t done, int64_t count, bool backward,
                      R scale) {
    static_assert(bytes == 16);
    const Turn<R, bytes> turn(backward);
    // Strides and the places of the parts are taken from each side's own layout, so input and
    // results may differ in both.
    const R* in = lines.at + done * lines.distance;
    R* out = results.at + done * results.distance;
    for (; done < count; ++done, in += lines.distance, out += results.distance) {
      Vector a[N];
      if (lines.imaginary == 1)
#pragma GCC unroll 32
        for (int k = 0; k < N; ++k) a[k] = one_number(in + k * lines.stride) * scale;
      else
#pragma GCC unroll 32
        for (int k = 0; k < N; ++k) a[k] = Vector{in[k * lines.stride], in[k * lines.stride + lines.imaginary]} * scale;
      butterfly<N>(a, turn);
      if (results.imaginary == 1)
#pragma GCC unroll 32
        for (int k = 0; k < N; ++k) put_one_number(out + k * results.stride, a[k]);
      else
#pragma GCC unroll 32
        for (int k = 0; k < N; ++k)
          out[k * results.stride] = a[k][0], out[k * results.stride + results.imaginary] = a[k][1];
    }
  }

 private:
  // Moves a number of two floats at once. may_alias permits that on memory of floats, and the
  // lower alignment lets it begin at any float.
  typedef double Half __attribute__((may_alias, aligned(alignof(R))));

  // With floats the vector has room for two numbers. The upper one is zero, goes through the
  // butterfly unused and is dropped by put_one_number.
  static OZR_INLINE Vector one_number(const R* from) {
    if constexpr (L == 1) return vector_at<bytes>(from);
    else return (Vector)simd::Vector<double, 16>{*reinterpret_cast<const Half*>(from), 0};
  }
  static OZR_INLINE void put_one_number(R* to, const Vector& a) {
    if constexpr (L == 1) vector_at<bytes>(to) = a;
    else *reinterpret_cast<Half*>(to) = ((simd::Vector<double, 16>)a)[0];
  }

  // Transposes L x L numbers in log2(L) rounds, each exchanging blocks twice as large as the last.
  // For L = 2 the rows (a0, a1), (b0, b1) become (a0, b0), (a1, b1). Lanes count reals, hence the
  // bit 2 * block, and indices from 2 * L on select from the second row.
  template <int block = 1>
  static OZR_INLINE void transpose_numbers(Vector (&rows)[L]) {
    if constexpr (block < L) {
#pragma GCC unroll 8
      for (int i = 0; i < L; ++i) {
        if (i & block) continue;
        const Vector a = rows[i], b = rows[i + block];
        rows[i] = simd::shuffle(a, b, [](int l) { return l & 2 * block ? 2 * L + l - 2 * block : l; });
        rows[i + block] = simd::shuffle(a, b, [](int l) { return l & 2 * block ? 2 * L + l : l + 2 * block; });
      }
      transpose_numbers<2 * block>(rows);
    }
  }
};

template <class R, int bytes>
struct ShortLoops {
  using P = Pair<R, bytes>;
  static constexpr int V = bytes / sizeof(R);

  // A line as a matrix of N rows: first the columns, then the rows, which lie in the lanes. The last V of either may
  // overlap the ones before.
  template <int N>
  static void matrix_columns(const R* in, int64_t columns, bool swap, const P* w, P* x) {
    constexpr int blocks = (N + V - 1) / V;
    for (int64_t next = 0; next < columns; next += V, w += N - 1) {
      // 9 columns with V = 8 are done as 0 .. 7 and 1 .. 8, so the twiddles of the last vector
      // must be those of columns 1 .. 8. It needs columns >= V, or the start would be negative.
      const int64_t c = std::min(next, columns - V);
      P a[N];
#pragma GCC unroll 32
      for (int k = 0; k < N; ++k) a[k] = quickly_parted<bytes>(in + 2 * (k * columns + c));
      // Exchanging real and imaginary parts before and after a forward transform makes it a
      // backward one, so the same butterflies and twiddles do for both. The second exchange is in
      // matrix_rows.
      if (swap) exchange_parts<N>(a);
      butterfly<N>(a);
#pragma GCC unroll 32
      // Row 0 would be multiplied by 1, so w has only N - 1 factors for each vector of columns.
      for (int k = 1; k < N; ++k) a[k] = a[k] * w[k - 1];
#pragma GCC unroll 8
      // Leaves the N results of each column in `blocks` consecutive elements of x, lane by lane.
      // The last of them begins at result N - V, as matrix_rows expects.
      for (int b = 0; b < blocks; ++b)
        turn(a + std::min(b * V, N - V), [&](int l, const P& number) { x[(c + l) * blocks + b] = number; });
    }
  }
  template <int N>
  static void matrix_rows(const P* x, int64_t rows, bool swap, R* out, R scale) {
    // This count and the overlapping start below must agree with matrix_columns, which laid out x
    // by them. Results that overlap are written twice with equal values.
    const int64_t blocks = (rows + V - 1) / V;
    for (int64_t b = 0; b < blocks; ++b) {
      R* const to = out + 2 * std::min(b * V, rows - V);
      P a[N];
#pragma GCC unroll 32
      for (int k = 0; k < N; ++k) a[k] = x[k * blocks + b];
      butterfly<N>(a);
      if (swap) exchange_parts<N>(a);
#pragma GCC unroll 32
      for (int k = 0; k < N; ++k) put_quickly_joined(to + 2 * k * rows, a[k] * scale);
    }
  }

  // All of a line of M * V points, in registers.
  template <int M, bool swap>
  static OZR_INLINE void whole(const R* in, const P* w, R* out, R scale) {
    // All input is in x before the first result is written, so a line may be replaced by its own
    // transform.
    P x[M];
#pragma GCC unroll 8
    // M is a multiple of V, as both are powers of two and V * V <= M * V. So no columns are left
    // over and nothing overlaps here.
    for (int p = 0; p < M; p += V, w += V - 1) {
      P a[V];
#pragma GCC unroll 16
      for (int k = 0; k < V; ++k) a[k] = quickly_parted<bytes>(in + 2 * (p + k * M));
      if (swap) exchange_parts<V>(a);
      butterfly<V>(a);
#pragma GCC unroll 16
      for (int k = 1; k < V; ++k) a[k] = a[k] * w[k - 1];
      turn(a, [&](int l, const P& number) { x[p + l] = number; });
    }
    // Lane l of x[k] ends as result V * k + l, so each vector goes out contiguously.
    butterfly<M>(x);
#pragma GCC unroll 16
    for (int k = 0; k < M; ++k) put_quickly_joined(out + 2 * V * k, (swap ? P{x[k].im, x[k].re} : x[k]) * scale);
  }
};

// The widest vectors that a short line fills as a square.
template <class R>
constexpr int short_lanes(int64_t n, int bytes) {
  // Floats in 32 bytes start with V = 8. For 32 points 8 * 8 is too many, so V = 4 and the matrix
  // is 4 x 8.
  int V = bytes / sizeof(R);
  while (V * V > n) V /= 2;
  return V;
}

template <class R, int points, bool backward>
void short_lines(const R* in, int64_t in_distance, R* out, int64_t out_distance, int64_t count, const R* twiddles,
                 R scale) {
  with_vectors<32>([=]<int bytes> {
    constexpr int V = short_lanes<R>(points, bytes), width = V * sizeof(R);
    if constexpr (width >= 16 && points <= 16 * V)
      for (int64_t l = 0; l < count; ++l)
        ShortLoops<R, width>::template whole<points / V, backward>(in + l * in_distance, as_pairs<width>(twiddles),
                                                                   out + l * out_distance, scale);
  });
}

// The lengths that have such kernels.
template <class Visit>
void with_short_length(int64_t n, Visit visit) {
  // Turns a length known at run time into a constant. For a length that isn't in the list, visit
  // isn't called at all, which ShortLine::whole uses as its test.
  const auto run = [&]<int points>(std::integral_constant<int, points> p) {
    if (n == points) visit(p);
  };
  [&]<int... points>(std::integer_sequence<int, points...>) { (run(std::integral_constant<int, points>()), ...); }
  (std::integer_sequence<int, 4, 8, 16, 32, 64, 128, 256>());
}

}  // namespace

template <class R>
bool Stages<R>::goes_in_one_step(int64_t n) {
  return has_avx2() && contains(OneStepLengths{}, n);
}

template <class R>
void Stages<R>::in_registers(const Lines<const R>& in, const Lines<R>& out, int64_t count, bool backward,
                             R scale) const {
  // Groups need the same arrangement on both sides. If one side has neighbours and the other
  // contiguous lines, all go through singles.
  const bool columns = in.side_by_side() && out.side_by_side(), rows = in.contiguous() && out.contiguous();
  int64_t done = 0;
  const auto in_groups = [&]<int N, int bytes> __attribute__((always_inline)) {
    // Contiguous lines are transposed in squares, which can't be wider than the line is long: 3
    // points with room for four lines go two lines at a time. Neighbours need no square.
    constexpr int lines = bytes / (2 * sizeof(R)), square = std::min<int>(lines, std::bit_floor(unsigned{N}));
    const auto run = [&]<int L>(std::integral_constant<int, L>) __attribute__((always_inline)) {
      const Lines<const R> from = in.from(done);
      const Lines<R> to = out.from(done);
      // Only full groups are done. `done` carries on to narrower vectors and then to singles: 21
      // lines of 16 points in floats may go as two groups of eight, one of four and one line
      // alone.
      const int64_t groups = (count - done) / L;
      OneStep<R, L * 2 * sizeof(R)>::template groups<N>(from.at, columns ? from.stride : from.distance, to.at,
                                                        columns ? to.stride : to.distance, groups, columns, backward,
                                                        scale);
      done += groups * L;
    };
    if (columns || square == lines) run(std::integral_constant<int, lines>());
    else run(std::integral_constant<int, square>());
  };
  const int n = static_cast<int>(n_);
  // Asks for two full vectors of lines at least: 16 lines of floats or 8 of doubles.
  if ((columns || rows) && vector_bytes() == 64 && count * sizeof(R) >= 64)
    with_radix<32>(OneStepLengths{}, n, [&]<int N, int bytes> {
      if constexpr (bytes == 64) in_groups.template operator()<N, bytes>();
    });
  // Few lines are sooner done by narrower vectors.
  if (done < count)
    with_radix<32, 32>(OneStepLengths{}, n, [&]<int N, int bytes> {
      if (count > 1 && (columns || rows)) in_groups.template operator()<N, bytes>();
      if (done < count) OneStep<R, 16>::template singles<N>(in, out, done, count, backward, scale);
    });
}

template <class R>
constexpr int ShortLine<R>::most_lanes(int64_t rows, int bytes) {
  // through_matrix derives the width of its first pass from the rows by this same rule, so it must
  // match the lanes that best_matrix has chosen.
  return rows >= 8 && bytes >= int{8 * sizeof(R)} ? 8 : 4;
}

template <class R>
bool ShortLine<R>::whole(int64_t n) {
  // Must accept just what short_lines compiles a loop for, since that does nothing for other
  // sizes. 8 floats give V = 2, only 8 bytes, and are refused.
  bool known = false;
  with_short_length(n, [&](auto) { known = true; });
  const int V = short_lanes<R>(n, vector_bytes());
  return known && V * sizeof(R) >= 16 && n <= 16 * V;
}

// More are sooner done side by side.
template <class R>
int64_t ShortLine<R>::most_lines(int64_t n, int64_t V, int64_t cost) {
  // A matrix whose vectors are all full costs 2 * n / V, so this allows for 30 or 40 percent of
  // waste. 64 points as 8 x 8 with V = 8 cost 16: 640 <= 832, so they count as filled.
  const bool filled = 5 * cost * V <= (FoldedLine<R>::suits(n) ? 14 : 13) * n;  // folding is the slower alternative
  if (filled && V == lanes<R>()) return INT64_MAX;
  const int64_t group_cost = vector_bytes() == 64 ? 3 * n + 5 : 2 * n + 15;  // as measured, however full it is
  // 81 points as 9 x 9 with V = 8 cost 36, too much to count as filled. With 32-byte vectors and
  // eight lanes that gives min(6, 177 / 36) = 4 lines.
  return std::min(3 * lanes<R>() / 4, group_cost / cost);
}

template <class R>
typename ShortLine<R>::Matrix ShortLine<R>::best_matrix(int64_t n) {
  Matrix best;
  int64_t best_cost = INT64_MAX;
  for (int64_t V = 4; V <= std::min<int64_t>(8, lanes<R>()); V *= 2)
    for (int64_t rows = V; rows <= std::min(n / V, largest_matrix_radix); ++rows) {
      // Rows run from V to n / V, so rows and columns are both at least V, which the overlapping
      // last vectors need.
      const int64_t columns = n / rows;
      if (n % rows || !contains(MatrixRadices{}, rows) || !contains(MatrixRadices{}, columns)) continue;
      if (V < most_lanes(rows, vector_bytes())) continue;  // never the best, so it isn't compiled
      // Counts the vectors that go through the butterflies: 9 x 9 with V = 8 takes 2 * 9 for the
      // columns and 2 * 9 for the rows.
      const int64_t cost = (columns + V - 1) / V * rows + (rows + V - 1) / V * columns;
      if (cost < best_cost) best = {rows, columns, V, most_lines(n, V, cost)}, best_cost = cost;
    }
  // If no pair of radices fits, rows is still 0, and prepare turns to sums.
  return best;
}

template <class R>
bool ShortLine<R>::prepare(const UnitRoots<R>& roots) {
  // Chooses among three ways: a kernel for the whole line, a matrix of two radices, or sums over
  // pairs of elements. False means that there was no memory for the factors.
  const int64_t n = n_ = roots.length();
  if (!whole(n)) {
    matrix_ = best_matrix(n);
    if (matrix_.rows == 0) return prepare_sums(roots);
    const auto [rows, columns, V, lines] = matrix_;
    most_lines_ = lines;
    return bool(twiddles_ = fold_twiddles(roots, rows, V, quick_element<R>(V * sizeof(R))));
  }
  // The kernel's matrix has as many rows as a vector has lanes, so V is passed both as the radix
  // and as the width.
  const int V = short_lanes<R>(n, vector_bytes());
  if (!(twiddles_ = fold_twiddles(roots, V, V, quick_element<R>(V * sizeof(R))))) return false;
  with_short_length(n, [&]<int points>(std::integral_constant<int, points>) {
    forward_ = short_lines<R, points, false>, backward_ = short_lines<R, points, true>;
  });
  return true;
}

template <class R>
void ShortLine<R>::through_matrix(const R* in, R* out, bool backward, R scale) const {
  // Columns are limited to 18 like the rows, and 18 rows with V = 8 are rounded up to 24. So 18 *
  // 24 numbers of two reals suffice.
  alignas(widest_vector) R x[2 * 24 * largest_matrix_radix];  // up to 3 vectors of rows
  const int64_t rows = matrix_.rows, columns = matrix_.columns;
  const R* const w = twiddles_.data();
  // The second pass has the columns as its radix, which don't tell the width, so the lanes are
  // looked up at run time. V = 8 implies at least 8 columns, so smaller N needs no wide version.
  const auto with_lanes = [V = matrix_.lanes](auto body) {
    return [=]<int N, int bytes> {
      if constexpr (8 * sizeof(R) <= bytes && N >= 8)
        if (V == 8) return body.template operator()<N, 8 * sizeof(R)>();
      if constexpr (4 * sizeof(R) <= bytes) body.template operator()<N, 4 * sizeof(R)>();
    };
  };
  // The lambdas capture by value, and capturing x itself would copy the whole array, leaving the
  // results of the first pass in the copy.
  R* const numbers = x;
  with_radix<32>(MatrixRadices{}, rows, [=]<int N, int widest> {
    constexpr int bytes = most_lanes(N, widest) * sizeof(R);
    if constexpr (bytes <= widest)
      ShortLoops<R, bytes>::template matrix_columns<N>(in, columns, backward, as_pairs<bytes>(w),
                                                       as_pairs<bytes>(numbers));
  });
  with_radix<32>(MatrixRadices{}, columns, with_lanes([=]<int N, int bytes> {
                   ShortLoops<R, bytes>::template matrix_rows<N>(as_pairs<bytes>(numbers), rows, backward, out, scale);
                 }));
}

// For each vector of results, and for each pair of opposite elements: the cosines, then the sines.
template <class R>
bool ShortLine<R>::prepare_sums(const UnitRoots<R>& roots) {
  const int64_t V = lanes<R>(), pairs = n_ / 2;
  most_lines_ = std::max<int64_t>(V / (large_factor(n_) > 1 ? 2 : 4), 1);
  // Results 0 .. n/2 fill pairs / V + 1 vectors, and each needs V cosines and V sines for each
  // pair. 23 points with V = 8 take 2 * 11 * 16 = 352 reals.
  twiddles_ = WorkArray<R>((pairs / V + 1) * pairs * 2 * V);
  if (!twiddles_) return false;
  R* to = twiddles_.data();
  for (int64_t k = 0; k <= pairs; k += V) {
    int64_t products[widest_vector / sizeof(R)] = {};  // modulo n; V <= n
    for (int64_t j = 0; j < pairs; ++j, to += 2 * V)
      for (int64_t l = 0; l < V; ++l) {
        // Adding k + l each time steps through its multiples modulo n without a division. For n =
        // 23 and k + l = 15 they are 15, 7, 22, 14, and so on.
        const int64_t product = products[l] + k + l;
        const std::complex<R> w = roots[products[l] = product < n_ ? product : product - n_];
        // The roots are exp(-i angle), so the minus makes the stored value the sine itself.
        to[l] = w.real(), to[V + l] = -w.imag();
      }
  }
  return true;
}

template <class R, int bytes>
OZR_INLINE void sum_line(const R* in, R* out, int64_t n, const R* roots, bool backward, R scale) {
  using Vector = simd::Vector<R, bytes>;
  using P = Pair<R, bytes>;
  // `terms` has room for 64 pairs, so n may be 129 at most. The one extra place takes the unused
  // copy of result 0 in `second`, which lands at `end`.
  constexpr int64_t V = bytes / sizeof(R), most = 64 + V + 1;
  const int64_t pairs = n / 2, end = (pairs / V + 1) * V;
  R terms[4 * 64];  // sums and differences of opposite elements
  // Elements j and n - j have equal cosines and opposite sines. So the sums need only cosines and
  // the differences only sines, which halves the multiplications.
  for (int64_t j = 1; 2 * j < n; ++j) {
    const R *const low = in + 2 * j, *const high = in + 2 * (n - j);
    R* const to = terms + 4 * (j - 1);
    to[0] = low[0] + high[0], to[1] = low[1] + high[1], to[2] = low[0] - high[0], to[3] = low[1] - high[1];
  }
  // The middle element of an even line is its own opposite, and its sine is zero for every result.
  if (n % 2 == 0) {
    R* const to = terms + 4 * (pairs - 1);
    to[0] = in[n], to[1] = in[n + 1], to[2] = to[3] = 0;
  }
  alignas(bytes) R first[2 * most], second[2 * most];  // results k, and n - k in front of `end`
  // The negative scale turns the -i below into i, which is all that a backward transform changes.
  const R sign = backward ? -scale : scale, re = in[0], im = in[1];
  for (int64_t k = 0; k < end; k += V) {
    const P zero(Vector{}, Vector{});
    // Element 0 has the factor 1 everywhere, so it is put in at the start. Two sums each take
    // every other pair, so an addition needn't wait for the one just before.
    P u[2] = {P(Vector{} + re, Vector{} + im), zero}, v[2] = {zero, zero};
    const auto add = [&](int i, const R* t) {
      const Vector cosine = vector_at<bytes>(roots), sine = vector_at<bytes>(roots + V);
      u[i] = {u[i].re + cosine * t[0], u[i].im + cosine * t[1]};
      v[i] = {v[i].re + sine * t[2], v[i].im + sine * t[3]};
      roots += 2 * V;
    };
    // Reads the table in just the order in which prepare_sums wrote it: by vectors of results,
    // then by pairs.
    int64_t j = 0;
    for (; j + 2 <= pairs; j += 2) add(0, terms + 4 * j), add(1, terms + 4 * j + 4);
    if (j < pairs) add(0, terms + 4 * j);
    // Results k and n - k differ only in the sign of the sines' part, so one pass gives both. The
    // second vector is mirrored because n - k falls as k rises.
    const P sum = (u[0] + u[1]) * scale, turned = minus_i((v[0] + v[1]) * sign), other = sum - turned;
    const auto mirror = [](int l) { return int(V) - 1 - l; };
    put_joined(first + 2 * k, sum + turned);
    put_joined(second + 2 * (end - k - V + 1),
               P{simd::shuffle(other.re, other.re, mirror), simd::shuffle(other.im, other.im, mirror)});
  }
  // For n = 10, results 0 .. 5 come from `first` and 6 .. 9 from `second`. Both arrays hold whole
  // vectors, more than is needed, so only the valid part is copied out.
  const int64_t others = (n - 1) / 2;
  std::copy_n(first, 2 * (pairs + 1), out);
  std::copy_n(second + 2 * (end - others), 2 * others, out + 2 * (n - others));
}

template <class R>
void ShortLine<R>::by_sums(const R* in, R* out, bool backward, R scale) const {
  // The vectors here must have as many lanes as lanes<R>() gave prepare_sums, as the table is laid
  // out by that number.
  with_vectors<32>(
      [=, n = n_, roots = twiddles_.data()]<int bytes> { sum_line<R, bytes>(in, out, n, roots, backward, scale); });
}

#define INSTANTIATE(R)                                                                                   \
  template bool Stages<R>::goes_in_one_step(int64_t);                                                    \
  template void Stages<R>::in_registers(const Lines<const R>&, const Lines<R>&, int64_t, bool, R) const; \
  template class ShortLine<R>;
// The bodies are in this file alone, so other element types wouldn't link.
INSTANTIATE(float)
INSTANTIATE(double)
#undef INSTANTIATE

}  // namespace ozr::fft
