// Strips and tiles, compiled once for each instruction set. The including file has named the set, its vector width in
// bytes (OZR_VECTOR) and its registers (OZR_REGISTERS), and switched the compiler to it: nothing from a library may
// be used here, or other processors could meet its instructions.
//
// A complex number is two reals side by side. R: the real type; N: reals an element.

namespace ozr::core::OZR_SET {
namespace {

constexpr int lanes(int real_size) { return OZR_VECTOR / real_size; }

// A tile of C keeps its sums in registers: `vectors` x `columns` of them, twice as many for complex numbers.
template <int N>
struct Tile;
#if OZR_REGISTERS == 32
template <>
struct Tile<1> {
  static constexpr int vectors = 3, columns = 8;
};
template <>
struct Tile<2> {
  static constexpr int vectors = 3, columns = 4;
};
#else
template <>
struct Tile<1> {
  static constexpr int vectors = 3, columns = 4;
};
template <>
struct Tile<2> {
  static constexpr int vectors = 2, columns = 3;
};
#endif
template <class R, int N>
constexpr int strip_rows = Tile<N>::vectors* lanes(sizeof(R)) / N;
template <int N>
constexpr int strip_columns = Tile<N>::columns;

template <class R>
struct Vectors {
  typedef R Vector __attribute__((vector_size(OZR_VECTOR)));
  typedef R Anywhere __attribute__((vector_size(OZR_VECTOR), aligned(sizeof(R)), may_alias));
};

// i*v for a vector of complex numbers: (re, im) becomes (-im, re).
template <class R>
typename Vectors<R>::Vector times_i(typename Vectors<R>::Vector v) {
  using V = typename Vectors<R>::Vector;
  decltype(v < v) swapped;
  V sign;
  for (int x = 0; x < lanes(sizeof(R)); ++x) {
    swapped[x] = x ^ 1;
    sign[x] = x % 2 ? 1 : -1;
  }
  return __builtin_shuffle(v, swapped) * sign;
}

template <class R>
using VectorOf = typename Vectors<R>::Vector;

// Lane by lane; that of integers modulo 2^32.
template <class R>
VectorOf<R> sum_of_lanes(VectorOf<R> a, VectorOf<R> b) {
  return a + b;
}
template <>
VectorOf<int32_t> sum_of_lanes<int32_t>(VectorOf<int32_t> a, VectorOf<int32_t> b) {
  return (VectorOf<int32_t>)((VectorOf<uint32_t>)a + (VectorOf<uint32_t>)b);
}

// What a lane adds up: the product of two numbers ...
template <class R>
VectorOf<R> add_product(VectorOf<R> sum, VectorOf<R> row, VectorOf<R> factor) {
  return sum + row * factor;
}

// ... or those of the small integers that share an element, modulo 2^32: two of 16 bits in an int32_t; in a uint32_t
// four of 8 bits, signed in rows and unsigned in columns.
typedef short Words __attribute__((vector_size(OZR_VECTOR)));
typedef unsigned short UnsignedWords __attribute__((vector_size(OZR_VECTOR)));
VectorOf<int32_t> add_pairs(VectorOf<int32_t> sum, Words row, Words factor) {
#if defined OZR_VNNI
  return __builtin_ia32_vpdpwssd_v16si(sum, (VectorOf<int32_t>)row, (VectorOf<int32_t>)factor);
#elif OZR_VECTOR == 64
  return sum_of_lanes<int32_t>(sum, __builtin_ia32_pmaddwd512_mask(row, factor, VectorOf<int32_t>{}, 0xffff));
#elif OZR_VECTOR == 32
  return sum_of_lanes<int32_t>(sum, __builtin_ia32_pmaddwd256(row, factor));
#else
  return sum_of_lanes<int32_t>(sum, __builtin_ia32_pmaddwd128(row, factor));
#endif
}
template <>
VectorOf<int32_t> add_product<int32_t>(VectorOf<int32_t> sum, VectorOf<int32_t> row, VectorOf<int32_t> factor) {
  return add_pairs(sum, (Words)row, (Words)factor);
}
template <>
VectorOf<uint32_t> add_product<uint32_t>(VectorOf<uint32_t> sum, VectorOf<uint32_t> row, VectorOf<uint32_t> factor) {
#if defined OZR_VNNI
  return (VectorOf<uint32_t>)__builtin_ia32_vpdpbusd_v16si((VectorOf<int32_t>)sum, (VectorOf<int32_t>)factor,
                                                           (VectorOf<int32_t>)row);
#else
  const Words r = (Words)row;
  const UnsignedWords f = (UnsignedWords)factor;
  const Words even = (Words)((UnsignedWords)r << 8) >> 8, odd = r >> 8;
  const VectorOf<int32_t> half = add_pairs((VectorOf<int32_t>)sum, even, (Words)(f & 255));
  return (VectorOf<uint32_t>)add_pairs(half, odd, (Words)(f >> 8));
#endif
}

// Alpha times the sums, not the operands: those can lie at the ends of the range.
template <class R, int N>
VectorOf<R> scaled(VectorOf<R> sum, const R* alpha) {
  if constexpr (R(0.5) == 0) return sum;  // integers
  VectorOf<R> product = sum * alpha[0];
  if constexpr (N == 2)
    if (alpha[1] != 0) product += times_i<R>(sum) * alpha[1];
  asm("" : "+v"(product));  // rounded here in every tile, not in some together with the sum that follows
  return product;
}

// C := alpha*A*B or C + alpha*A*B for the first `vectors` of a tile; a and b are strips of depth k.
template <class R, int N, int vectors>
void multiply_tile(int64_t k, const R* a, const R* b, const R* alpha, R* c, int64_t ldc, bool add) {
  using V = typename Vectors<R>::Vector;
  using Anywhere = typename Vectors<R>::Anywhere;
  constexpr int columns = Tile<N>::columns, width = lanes(sizeof(R));
  V sum[N][columns][vectors] = {};  // complex: the products with the real and with the imaginary parts of B
  for (int j = 0; j < columns; ++j)
    for (int i = 0; i < vectors; ++i) __builtin_prefetch(c + j * ldc * N + i * width, 1);
  for (int64_t l = 0; l < k; ++l) {
    V rows[vectors];
#pragma GCC unroll 8
    for (int i = 0; i < vectors; ++i) rows[i] = *reinterpret_cast<const Anywhere*>(a + i * width);
#pragma GCC unroll 32
    for (int j = 0; j < columns; ++j)
#pragma GCC unroll 2
      for (int part = 0; part < N; ++part) {
        const V factor = b[j * N + part] - V{};
#pragma GCC unroll 8
        for (int i = 0; i < vectors; ++i) sum[part][j][i] = add_product<R>(sum[part][j][i], rows[i], factor);
      }
    a += Tile<N>::vectors * width;
    b += columns * N;
  }
#pragma GCC unroll 32
  for (int j = 0; j < columns; ++j)
#pragma GCC unroll 8
    for (int i = 0; i < vectors; ++i) {
      V product = sum[0][j][i];
      if constexpr (N == 2) {
        product += times_i<R>(sum[1][j][i]);
      }
      product = scaled<R, N>(product, alpha);
      auto* to = reinterpret_cast<Anywhere*>(c + j * ldc * N + i * width);
      *to = add ? sum_of_lanes<R>(*to, product) : product;
    }
}

// Turns a square of S lines, each with S elements next to each other, into depth order.
template <class R, int S>
void transpose_square(const R* source, int64_t line_step, R* strip, int64_t strip_width) {
  typedef R Line __attribute__((vector_size(S * sizeof(R))));
  typedef R Anywhere __attribute__((vector_size(S * sizeof(R)), aligned(sizeof(R)), may_alias));
  Line line[S];
#pragma GCC unroll 16
  for (int e = 0; e < S; ++e) line[e] = *reinterpret_cast<const Anywhere*>(source + e * line_step);
#pragma GCC unroll 4
  for (int step = 1; step < S; step *= 2) {  // swaps the off-diagonal blocks of every 2*step x 2*step square
    decltype(line[0] < line[0]) upper, lower;
    for (int x = 0; x < S; ++x) {
      upper[x] = x & step ? S + x - step : x;
      lower[x] = x & step ? S + x : x + step;
    }
#pragma GCC unroll 16
    for (int e = 0; e < S; ++e) {
      if (e & step) continue;
      const Line first = line[e], second = line[e + step];
      line[e] = __builtin_shuffle(first, second, upper);
      line[e + step] = __builtin_shuffle(first, second, lower);
    }
  }
#pragma GCC unroll 16
  for (int l = 0; l < S; ++l) *reinterpret_cast<Anywhere*>(strip + l * strip_width) = line[l];
}

// Fills one strip: `filled` <= W lines of `depth` elements; the other lines become zero. One of the two steps is 1.
template <class R, int N, int W>
void fill_strip(const R* source, int64_t line_step, int64_t depth_step, int64_t filled, int64_t depth, R* strip) {
  if (line_step == 1) {
    if (filled == W) {
      for (int64_t l = 0; l < depth; ++l)
        for (int x = 0; x < W * N; ++x) strip[l * W * N + x] = source[l * depth_step * N + x];
      return;
    }
    for (int64_t l = 0; l < depth; ++l) {
      for (int64_t x = 0; x < filled * N; ++x) strip[l * W * N + x] = source[l * depth_step * N + x];
      for (int64_t x = filled * N; x < W * N; ++x) strip[l * W * N + x] = 0;
    }
    return;
  }
  int64_t done = 0;
  constexpr int square = W % 8 == 0 ? 8 : 4;
  if constexpr (N == 1 && W % square == 0 && square * sizeof(R) <= OZR_VECTOR) {
    if (filled == W)
      for (; done + square <= depth; done += square)
        for (int e = 0; e < W; e += square)
          transpose_square<R, square>(source + e * line_step + done, line_step, strip + done * W + e, W);
  }
  for (int64_t l = done; l < depth && filled < W; ++l)
    for (int64_t x = filled * N; x < W * N; ++x) strip[l * W * N + x] = 0;
  // Pieces as long as a cache line, so that each line of the source is read once.
  constexpr int piece = 64 / sizeof(R) / N;
  for (int64_t l = done; l < depth; l += piece) {
    const int64_t length = depth - l < piece ? depth - l : piece;
    for (int64_t e = 0; e < filled; ++e) {
      const R* from = source + (e * line_step + l * depth_step) * N;
      R* to = strip + (l * W + e) * N;
      for (int64_t x = 0; x < length; ++x)
        for (int part = 0; part < N; ++part) to[x * W * N + part] = from[x * depth_step * N + part];
    }
  }
}

}  // namespace

template <class R, int N>
StripKernels<R> kernels() {
  constexpr int rows = strip_rows<R, N>, columns = strip_columns<N>;
  return {rows,
          columns,
          lanes(sizeof(R)) / N,
          {multiply_tile<R, N, 1>, multiply_tile<R, N, 2>, multiply_tile<R, N, Tile<N>::vectors>},
          fill_strip<R, N, rows>,
          fill_strip<R, N, columns>};
}
template StripKernels<int32_t> kernels<int32_t, 1>();
template StripKernels<uint32_t> kernels<uint32_t, 1>();
#ifndef OZR_VNNI
template StripKernels<float> kernels<float, 1>();
template StripKernels<double> kernels<double, 1>();
template StripKernels<float> kernels<float, 2>();
template StripKernels<double> kernels<double, 2>();
#endif

}  // namespace ozr::core::OZR_SET
