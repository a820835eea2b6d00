#include "core/fft/lanes.h"

#include <algorithm>

namespace ozr::fft {
namespace {

template <class R, int bytes>
struct Moves {
  using Vector = simd::Vector<R, bytes>;
  static constexpr int V = bytes / sizeof(R);

  static void load(Lines<const R> in, int64_t n, int64_t count, R* to, bool swap) {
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
    } else if (in.side_by_side() && moves_whole(count)) {
      std::fill_n(to, 2 * V * n, R(0));
      copy_runs({in.at, in.stride, 0}, n, 1, 2 * count, {to, 2 * V, 0});
      for (int64_t j = 0; j < n; ++j) {
        const Pair<R, bytes> a = parted<bytes>(to + 2 * V * j);
        put(re + 2 * V * j, a.re), put(im + 2 * V * j, a.im);
      }
    } else if (in.distance == 1 && moves_whole(count)) {
      std::fill_n(to, 2 * V * n, R(0));
      copy_runs({in.at, in.stride, in.imaginary}, n, 2, count, {re, 2 * V, im - re});
    } else if (in_squares(in, n)) {
      load_squares(in, n, count, re, im);
    } else {
      if (count < V) std::fill(to, to + 2 * V * n, R(0));
      each_element(n, count, in.distance < in.stride, [&](int64_t j, int64_t l) {
        const R* from = in.at + j * in.stride + l * in.distance;
        re[2 * V * j + l] = from[0], im[2 * V * j + l] = from[in.imaginary];
      });
    }
  }

  static void copy_runs(const Lines<const R>& from, int64_t n, int64_t runs, int64_t reals, const Lines<R>& to) {
    from.imaginary == 1 ? copy_parts<1>(from, n, runs, reals, to) : copy_parts<2>(from, n, runs, reals, to);
  }
  // By the widest vectors that a run fills; the second of two may overlap the first.
  template <int parts, int size = bytes>
  static void copy_parts(Lines<const R> from, int64_t n, int64_t runs, int64_t reals, Lines<R> to) {
    constexpr int64_t width = size / sizeof(R);
    if constexpr (width > 1)
      if (reals < width) return copy_parts<parts, size / 2>(from, n, runs, reals, to);
    const auto each_run = [&](auto copy) {
      for (int64_t j = 0; j < n; ++j, from.at += from.stride, to.at += to.stride) {
        const R* a = from.at;
        R* b = to.at;
        for (int64_t i = 0; i < runs; ++i, a += from.distance, b += to.distance) {
          copy(a, b);
          if constexpr (parts == 2) copy(a + from.imaginary, b + to.imaginary);
        }
      }
    };
    const int64_t second = reals - width;
    if (second == 0) return each_run([](const R* a, R* b) { vector_at<size>(b) = vector_at<size>(a); });
    each_run([second](const R* a, R* b) {
      const simd::Vector<R, size> low = vector_at<size>(a), high = vector_at<size>(a + second);
      vector_at<size>(b) = low, vector_at<size>(b + second) = high;
    });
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
    } else if ((out.distance == 1 || out.side_by_side()) && moves_whole(count)) {
      constexpr int64_t at_once = 16;
      alignas(bytes) R results[2 * V * at_once];
      for (int64_t j = 0, rows; j < n; j += rows) {
        rows = std::min(at_once, n - j);
        R* const at_j = out.at + j * out.stride;
        for (int64_t i = 0; i < rows; ++i) {
          const Pair<R, bytes> a = Pair<R, bytes>{at(re + 2 * V * (j + i)), at(im + 2 * V * (j + i))} * scale;
          if (out.side_by_side()) put_joined(results + 2 * V * i, a);
          else put(results + 2 * V * i, a.re), put(results + 2 * V * i + V, a.im);
        }
        if (out.side_by_side()) {
          copy_runs({results, 2 * V, 0}, rows, 1, 2 * count, {at_j, out.stride, 0});
        } else {
          copy_runs({results, 2 * V, V}, rows, 2, count, {at_j, out.stride, out.imaginary});
        }
      }
    } else if (in_squares(out, n) && !crowded(out)) {
      store_squares(re, im, n, count, out, scale);
    } else {
      each_element(n, count, out.distance < out.stride, [&](int64_t j, int64_t l) {
        R* to = out.at + j * out.stride + l * out.distance;
        to[0] = re[2 * V * j + l] * scale, to[out.imaginary] = im[2 * V * j + l] * scale;
      });
    }
  }

 private:
  static constexpr size_t short_line_bytes = 2560;
  static constexpr int narrowest = 16 / sizeof(R);

  static Vector at(const R* from) { return vector_at<bytes>(from); }
  static void put(R* to, const Vector& v) { vector_at<bytes>(to) = v; }
  static bool moves_whole(int64_t count) { return count >= 2 && 4 * count > V; }  // a row, not element by element
  static bool in_squares(Lines<const R> lines, int64_t n) { return lines.imaginary == 1 && n >= narrowest / 2; }
  // Elements whole pages apart push each other out of the cache before all of a square's are written.
  static bool crowded(const Lines<R>& lines) {
    constexpr int64_t page = 4096 / sizeof(R);
    return !lines.contiguous() && (lines.stride % page == 0 || lines.distance % page == 0);
  }

  // V / 2 numbers of a line, which may lie apart: joined and cut by halves.
  template <int size = bytes>
  static OZR_INLINE simd::Vector<R, size> numbers(const R* from, int64_t stride, bool dense) {
    constexpr int reals = size / sizeof(R);
    if (dense || reals == 2) return vector_at<size>(from);
    if constexpr (reals > 2) {
      const auto low = numbers<size / 2>(from, stride, false);
      const auto high = numbers<size / 2>(from + reals / 4 * stride, stride, false);
      return [&]<int... l>(std::integer_sequence<int, l...>) { return __builtin_shufflevector(low, high, l...); }
      (std::make_integer_sequence<int, reals>{});
    }
  }
  template <int size = bytes>
  static OZR_INLINE void put_numbers(R* to, int64_t stride, bool dense, const simd::Vector<R, size>& v) {
    constexpr int reals = size / sizeof(R);
    if (dense || reals == 2) {
      vector_at<size>(to) = v;
    } else if constexpr (reals > 2) {
      [&]<int... l>(std::integer_sequence<int, l...>) {
        put_numbers<size / 2>(to, stride, false, __builtin_shufflevector(v, v, l...));
        put_numbers<size / 2>(to + reals / 4 * stride, stride, false, __builtin_shufflevector(v, v, reals / 2 + l...));
      }
      (std::make_integer_sequence<int, reals / 2>{});
    }
  }

  // Short lines end before the processor's own prefetching has found them. Where they follow each other, each square
  // asks for as much of the next group. Unless this is inlined, the compiler sees no effect and drops the call.
  static OZR_INLINE void prefetch_next_group(Lines<const R> lines, int64_t j) {
    if (!lines.contiguous() || lines.distance * sizeof(R) > short_line_bytes) return;
    const R* const next = lines.at + V * lines.distance + 2 * j * V;
    for (int i = 0; i < V * V; i += 64 / sizeof(R)) __builtin_prefetch(next + i);
  }

  // Calls move.operator()<size>(first lane) for squares of the widest vectors that a line fills.
  template <int size = bytes, class Move>
  static OZR_INLINE void each_square(int64_t n, Move move) {
    constexpr int W = size / sizeof(R);
    if constexpr (W > narrowest)
      if (n < W / 2) return each_square<size / 2>(n, move);
    for (int64_t l = 0; l < V; l += W) move.template operator()<size>(l);
  }

  // A vector of each line, transposed, is half as many numbers. The last square may overlap the one before; those of a
  // single number never do, and their short loop is the quicker for it.
  static void load_squares(Lines<const R> in, int64_t n, int64_t count, R* re, R* im) {
    each_square(n, [=]<int size>(int64_t l) {
      in.stride == 2 ? load_squares<size>(in.from(l), n, count - l, re + l, im + l, true)
                     : load_squares<size>(in.from(l), n, count - l, re + l, im + l, false);
    });
  }
  template <int size>
  static OZR_INLINE void load_squares(Lines<const R> in, int64_t n, int64_t count, R* re, R* im, bool dense) {
    constexpr int W = size / sizeof(R);
    for (int64_t next = 0; next < n; next += W / 2) {
      const int64_t j = W == 2 ? next : std::min(next, n - W / 2);
      simd::Vector<R, size> square[W];
#pragma GCC unroll 16
      for (int l = 0; l < W; ++l)
        square[l] = l < count ? numbers<size>(in.at + j * in.stride + l * in.distance, in.stride, dense)
                              : simd::Vector<R, size>{};
      if constexpr (W == V) prefetch_next_group(in, j);
      simd::transpose(square);
#pragma GCC unroll 16
      for (int i = 0; i < W; ++i) vector_at<size>((i % 2 ? im : re) + 2 * V * (j + i / 2)) = square[i];
    }
  }
  static void store_squares(const R* re, const R* im, int64_t n, int64_t count, Lines<R> out, R scale) {
    each_square(n, [=]<int size>(int64_t l) {
      out.stride == 2 ? store_squares<size>(re + l, im + l, n, count - l, out.from(l), scale, true)
                      : store_squares<size>(re + l, im + l, n, count - l, out.from(l), scale, false);
    });
  }
  template <int size>
  static OZR_INLINE void store_squares(const R* re, const R* im, int64_t n, int64_t count, Lines<R> out, R scale,
                                       bool dense) {
    constexpr int W = size / sizeof(R);
    for (int64_t next = 0; next < n; next += W / 2) {
      const int64_t j = W == 2 ? next : std::min(next, n - W / 2);
      simd::Vector<R, size> square[W];
#pragma GCC unroll 16
      for (int i = 0; i < W; ++i) square[i] = vector_at<size>((i % 2 ? im : re) + 2 * V * (j + i / 2)) * scale;
      simd::transpose(square);
      if constexpr (W == V) prefetch_next_group(out, j);
#pragma GCC unroll 16
      for (int l = 0; l < W; ++l)
        if (l < count) put_numbers<size>(out.at + j * out.stride + l * out.distance, out.stride, dense, square[l]);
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
void Group<R>::copy_runs(Lines<const R> from, int64_t n, int64_t runs, int64_t reals, Lines<R> to) {
  with_vectors([=]<int bytes> { Moves<R, bytes>::copy_runs(from, n, runs, reals, to); });
}

template <class R>
void Group<R>::multiply(R* x, int64_t n, const std::complex<R>* factors) {
  with_vectors([=]<int bytes> {
    auto* const numbers = as_pairs<bytes>(x);
    for (int64_t k = 0; k < n; ++k) numbers[k] = numbers[k] * factors[k];
  });
}

template <class R>
void Group<R>::twist(R* x, int64_t n, const R* lane_factors, const std::complex<R>* group_factors) {
  with_vectors([=]<int bytes> {
    auto* const numbers = as_pairs<bytes>(x);
    for (int64_t k = 0; k < n; ++k) numbers[k] = numbers[k] * (as_pairs<bytes>(lane_factors)[k] * group_factors[k]);
  });
}

template struct Group<float>;
template struct Group<double>;

}  // namespace ozr::fft
