/*
 * Moves groups of lines between memory and the vector layout that the transforms work on, and
 * multiplies groups by factors. The Group methods go through with_vectors, which supplies the
 * vector size as a template argument; loads, stores and row copies then run in Moves for that
 * size. Load and store choose their route in the same order, by how the lines lie: neighbours,
 * real parts side by side, contiguous lines transposed in squares, or single elements. A group
 * spans V lanes even if fewer lines fill it: a load puts zeros in the spare lanes, and a store
 * leaves memory beyond `count` lines untouched.
 */
#include "core/fft/lanes.h"

#include <algorithm>

namespace ozr::fft {
namespace {

// The loops for one vector size. V must agree with lanes<R>(), by which callers size their
// buffers, and `count` must not exceed it.
template <class R, int bytes>
struct Moves {
  using Vector = simd::Vector<R, bytes>;
  static constexpr int V = bytes / sizeof(R);

  static void load(Lines<const R> in, int64_t n, int64_t count, R* to, bool swap) {
    // With V = 4 a swap sends the real parts to reals 4 to 7 of each number and the imaginary
    // parts to 0 to 3.
    R *const re = to + (swap ? V : 0), *const im = to + (swap ? 0 : V);
    if (count == V && in.side_by_side()) {
      for (int64_t j = 0; j < n; ++j) {
        const Pair<R, bytes> a = parted<bytes>(in.at + j * in.stride);
        put(re + 2 * V * j, a.re), put(im + 2 * V * j, a.im);
      }
    } else if (count == V && in.distance == 1) {  // their real parts lie side by side
      for (int64_t j = 0; j < n; ++j) {
        put(re + 2 * V * j, at(in.at + j * in.stride));
        put(im + 2 * V * j, at(in.at + j * in.stride + in.imaginary));
      }
    } else if (in.side_by_side()) {
      // Whole vectors read straight from `in` would run past the last line, so partial groups pass
      // through this buffer. The copies write just the first 2 * count reals of a row, so the
      // zeros behind them last through all passes.
      alignas(bytes) R rows[2 * V * at_once] = {};
      for (int64_t j = 0; j < n; j += at_once) {
        const int64_t some = std::min(at_once, n - j);
        Group<R>::copy_rows(in.at + j * in.stride, in.stride, some, 2 * count, rows, 2 * V);
        for (int64_t i = 0; i < some; ++i) {
          const Pair<R, bytes> a = parted<bytes>(rows + 2 * V * i);
          put(re + 2 * V * (j + i), a.re), put(im + 2 * V * (j + i), a.im);
        }
      }
    } else if (in_squares(in, n)) {
      each_square(n, [=]<int size>(int64_t l) { load_squares<size>(in.from(l), n, count - l, re + l, im + l); });
    } else {
      // The loops below visit `count` lanes only, so the spare ones are cleared first.
      if (count < V) std::fill(to, to + 2 * V * n, R(0));
      const auto move = [=](int64_t distance, int64_t imaginary) {
        each_element(n, count, distance < in.stride, [=](int64_t j, int64_t l) {
          const R* from = in.at + j * in.stride + l * distance;
          re[2 * V * j + l] = from[0], im[2 * V * j + l] = from[imaginary];
        });
      };
      in.distance == 1 ? move(1, in.imaginary) : move(in.distance, in.imaginary);  // a constant makes vectors
    }
  }

  // By the widest vectors that a row fills; the second of two may overlap the first.
  template <int size = bytes>
  static void copy_rows(const R* from, int64_t from_stride, int64_t n, int64_t reals, R* to, int64_t to_stride) {
    // Halves the vector until a row fills it. Six doubles with 32-byte vectors give width 4 and
    // second 2, so the copies cover 0 to 3 and 2 to 5. A row beyond 2 * width would keep a gap in
    // its middle, and an empty one would still be read and written.
    constexpr int64_t width = size / sizeof(R);
    if constexpr (width > 1)
      if (reals < width) return copy_rows<size / 2>(from, from_stride, n, reals, to, to_stride);
    for (const int64_t second = reals - width; n > 0; --n, from += from_stride, to += to_stride) {
      const simd::Vector<R, size> low = vector_at<size>(from), high = vector_at<size>(from + second);
      vector_at<size>(to) = low, vector_at<size>(to + second) = high;
    }
  }

  static void store(const R* from, int64_t n, int64_t count, Lines<R> out, bool swap, R scale) {
    const R *const re = from + (swap ? V : 0), *const im = from + (swap ? 0 : V);
    if (count == V && out.side_by_side()) {
      for (int64_t j = 0; j < n; ++j)
        put_joined(out.at + j * out.stride, Pair<R, bytes>{at(re + 2 * V * j), at(im + 2 * V * j)} * scale);
    } else if (count == V && out.distance == 1) {
      for (int64_t j = 0; j < n; ++j) {
        put(out.at + j * out.stride, at(re + 2 * V * j) * scale);
        put(out.at + j * out.stride + out.imaginary, at(im + 2 * V * j) * scale);
      }
    } else if (out.side_by_side()) {
      // Needs no zeros: each row is joined whole before copy_rows passes on its first 2 * count
      // reals.
      alignas(bytes) R rows[2 * V * at_once];
      for (int64_t j = 0; j < n; j += at_once) {
        const int64_t some = std::min(at_once, n - j);
        for (int64_t i = 0; i < some; ++i)
          put_joined(rows + 2 * V * i, Pair<R, bytes>{at(re + 2 * V * (j + i)), at(im + 2 * V * (j + i))} * scale);
        Group<R>::copy_rows(rows, 2 * V, some, 2 * count, out.at + j * out.stride, out.stride);
      }
    } else if (in_squares(out, n)) {
      each_square(n,
                  [=]<int size>(int64_t l) { store_squares<size>(re + l, im + l, n, count - l, out.from(l), scale); });
    } else {
      const auto move = [=](int64_t distance, int64_t imaginary) {
        each_element(n, count, distance < out.stride, [=](int64_t j, int64_t l) {
          R* to = out.at + j * out.stride + l * distance;
          to[0] = re[2 * V * j + l] * scale, to[imaginary] = im[2 * V * j + l] * scale;
        });
      };
      out.distance == 1 ? move(1, out.imaginary) : move(out.distance, out.imaginary);
    }
  }

 private:
  static constexpr int64_t at_once = 16;  // rows of neighbours that don't fill a group
  static constexpr size_t short_line_bytes = 2560;
  static constexpr int narrowest = 16 / sizeof(R);

  static Vector at(const R* from) { return vector_at<bytes>(from); }
  static void put(R* to, const Vector& v) { vector_at<bytes>(to) = v; }
  // One square of the narrowest vectors must fit into a line: two elements of float, one of
  // double.
  static bool in_squares(Lines<const R> lines, int64_t n) { return lines.contiguous() && n >= narrowest / 2; }

  // Short lines end before the processor's own prefetching has found them. Where they follow each other, each square
  // asks for as much of the next group. Unless this is inlined, the compiler sees no effect and drops the call.
  static OZR_INLINE void prefetch_next_group(Lines<const R> lines, int64_t j) {
    // The product is unsigned, so a negative distance counts as huge and asks for nothing.
    if (lines.distance * sizeof(R) > short_line_bytes) return;
    // From square to square j grows by V / 2, so this start moves on by V * V reals, just what one
    // square asks for. Lines without gaps are thus fetched in one sweep. After the last group this
    // points past the data, which a prefetch tolerates.
    const R* const next = lines.at + V * lines.distance + 2 * j * V;
    for (int i = 0; i < V * V; i += 64 / sizeof(R)) __builtin_prefetch(next + i);
  }

  // Calls move.operator()<size>(first lane) for squares of the widest vectors that a line fills.
  template <int size = bytes, class Move>
  static OZR_INLINE void each_square(int64_t n, Move move) {
    // A square is W lines by W / 2 elements. For doubles with V = 8 and n = 3, W = 8 would need
    // four elements, so W = 4 is taken, with squares at lanes 0 and 4.
    constexpr int W = size / sizeof(R);
    if constexpr (W > narrowest)
      if (n < W / 2) return each_square<size / 2>(n, move);
    for (int64_t l = 0; l < V; l += W) move.template operator()<size>(l);
  }

  // A vector of each line, transposed, is half as many numbers. The last square may overlap the one before; those of a
  // single number never do, and their short loop is the quicker for it.
  template <int size>
  static OZR_INLINE void load_squares(Lines<const R> in, int64_t n, int64_t count, R* re, R* im) {
    constexpr int W = size / sizeof(R);
    for (int64_t next = 0; next < n; next += W / 2) {
      // With W = 4 and n = 3 the squares begin at elements 0 and 1, so element 1 is moved twice,
      // to the same place.
      const int64_t j = W == 2 ? next : std::min(next, n - W / 2);
      simd::Vector<R, size> square[W];
#pragma GCC unroll 16
      // `count` is what remains from this square's first lane on. It may be zero or negative, and
      // then the whole square is zeros.
      for (int l = 0; l < W; ++l)
        square[l] = l < count ? vector_at<size>(in.at + 2 * j + l * in.distance) : simd::Vector<R, size>{};
      if constexpr (W == V) prefetch_next_group(in, j);
      simd::transpose(square);
#pragma GCC unroll 16
      // After transposing, vector i holds real i of each line: even ones are real parts, odd ones
      // imaginary parts, of element j + i / 2.
      for (int i = 0; i < W; ++i) vector_at<size>((i % 2 ? im : re) + 2 * V * (j + i / 2)) = square[i];
    }
  }
  template <int size>
  static OZR_INLINE void store_squares(const R* re, const R* im, int64_t n, int64_t count, Lines<R> out, R scale) {
    constexpr int W = size / sizeof(R);
    for (int64_t next = 0; next < n; next += W / 2) {
      const int64_t j = W == 2 ? next : std::min(next, n - W / 2);
      simd::Vector<R, size> square[W];
#pragma GCC unroll 16
      for (int i = 0; i < W; ++i) square[i] = vector_at<size>((i % 2 ? im : re) + 2 * V * (j + i / 2)) * scale;
      simd::transpose(square);
      if constexpr (W == V) prefetch_next_group(out, j);
#pragma GCC unroll 16
      // Spare lanes took part in the transposition but have no line to go to.
      for (int l = 0; l < W; ++l)
        if (l < count) vector_at<size>(out.at + 2 * j + l * out.distance) = square[l];
    }
  }
};

}  // namespace

template <class R>
void Group<R>::load(Lines<const R> in, int64_t n, int64_t count, R* to, bool swap) {
  with_vectors([&]<int bytes> { Moves<R, bytes>::load(in, n, count, to, swap); });
}

template <class R>
void Group<R>::store(const R* from, int64_t n, int64_t count, Lines<R> out, bool swap, R scale) {
  with_vectors([&]<int bytes> { Moves<R, bytes>::store(from, n, count, out, swap, scale); });
}

template <class R>
[[gnu::noinline]] void Group<R>::copy_rows(const R* from, int64_t from_stride, int64_t n, int64_t reals, R* to,
                                           int64_t to_stride) {
  with_vectors([=]<int bytes> { Moves<R, bytes>::copy_rows(from, from_stride, n, reals, to, to_stride); });
}

// Number k of every lane takes the same factor, as all lanes hold the same element of different
// lines.
template <class R>
void Group<R>::multiply(R* x, int64_t n, const std::complex<R>* factors) {
  with_vectors([=]<int bytes> {
    auto* const numbers = as_pairs<bytes>(x);
    for (int64_t k = 0; k < n; ++k) numbers[k] = numbers[k] * factors[k];
  });
}

// Splitting the factor saves a full table. LinePlan keeps powers k * l for lane l and k * g * V
// for group g: with V = 4, lane 3 of group 2 gets k * 3 + k * 8 = k * 11, which is right for
// column 11.
template <class R>
void Group<R>::twist(R* x, int64_t n, const R* lane_factors, const std::complex<R>* group_factors) {
  with_vectors([=]<int bytes> {
    auto* const numbers = as_pairs<bytes>(x);
    for (int64_t k = 0; k < n; ++k) numbers[k] = numbers[k] * (as_pairs<bytes>(lane_factors)[k] * group_factors[k]);
  });
}

// The member definitions are visible only here, so another element type needs its own line.
template struct Group<float>;
template struct Group<double>;

}  // namespace ozr::fft
