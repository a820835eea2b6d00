// Packs small elements into the engine's strips.
#pragma once

#include <cstring>

#include "core/blas/engine/products.h"
#include "core/blas/low_precision/families.h"

namespace ozr::core {

// One strip element for each of `count` lines that lie side by side: the next `deep` elements of each, which lie
// `step` apart.
template <class F, class E>
OZR_HOT void join_across(const E* source, int64_t step, int64_t deep, int64_t count, uint32_t* to) {
  using Bits = std::make_unsigned_t<E>;
  constexpr int64_t joined = blas::LowPrecision<F>::depth_a_step, bits = 8 * sizeof(E);
  if constexpr (joined == 1) {
    for (int64_t x = 0; x < count; ++x) to[x] = uint32_t{source[x]} << 16;  // a float begins like its bfloat16
  } else if (deep == joined) {
    for (int64_t x = 0; x < count; ++x) {
      uint32_t all = 0;
      // Bits is unsigned, so that a negative element does not spread its sign over its neighbours:
      // the bytes 1, -1, 2, 3 give 0x0302FF01, with the first one lowest.
      for (int64_t y = 0; y < joined; ++y) all |= uint32_t{static_cast<Bits>(source[x + y * step])} << y * bits;
      to[x] = all;
    }
  } else {
    for (int64_t x = 0; x < count; ++x) {
      // A last group may be short. The places it lacks stay zero and add nothing to a sum of
      // products.
      to[x] = 0;
      for (int64_t y = 0; y < deep; ++y) to[x] |= uint32_t{static_cast<Bits>(source[x + y * step])} << y * bits;
    }
  }
}

// The same for one line whose elements are neighbours.
template <class F, class E>
void join_along(const E* source, int64_t depth, uint32_t* to) {
  if constexpr (blas::LowPrecision<F>::depth_a_step == 1) {
    join_across<F>(source, 1, 1, depth, to);
  } else {
    const int64_t bytes = depth * sizeof(E);
    // Five single bytes fill to[0] and one byte of to[1]. The last word is cleared first, since
    // the copy leaves the rest of it as it was.
    if (bytes % 4) to[bytes / 4] = 0;
    std::memcpy(to, source, bytes);
  }
}

// Within a strip the `width` elements of one depth step are neighbours. Lines that lie side by
// side in the source are joined straight into the strip. Others go one by one into joined_lines,
// from which the kernel fills the strip.
template <class F, class E>
void pack_small(const Lines<E>& source, bool rows, int64_t count, int64_t depth, typename F::Panel* strips) {
  using Panel = typename F::Panel;
  constexpr int64_t joined = blas::LowPrecision<F>::depth_a_step, piece = 64;
  const auto& k = strip_kernels<Panel>();
  // The depth is rounded up to whole groups: 10 elements joined by 4 take 3 steps, the last with 2
  // of them.
  const int64_t width = rows ? k.rows : k.columns, steps = (depth + joined - 1) / joined;
  Panel joined_lines[widest_strip * piece];
  for (int64_t e = 0; e < count; e += width) {
    const int64_t filled = std::min(width, count - e);
    // Since e grows by whole widths, each strip begins after full ones of width * steps elements,
    // and a narrow last one takes as much room.
    Panel* const strip = strips + e * steps;
    if (source.line_step == 1 && source.depth_step != 1) {
      for (int64_t l = 0; l < steps; ++l) {
        auto* const to = reinterpret_cast<uint32_t*>(strip + l * width);
        const int64_t deep = std::min(joined, depth - l * joined);
        join_across<F>(source.from(e, l * joined).data, source.depth_step, deep, filled, to);
        std::fill(to + filled, to + width, 0u);
      }
    } else {
      for (int64_t l = 0; l < steps; l += piece) {
        const int64_t now = std::min(piece, steps - l);
        for (int64_t x = 0; x < filled; ++x)
          join_along<F>(source.from(e + x, l * joined).data, std::min(now * joined, depth - l * joined),
                        reinterpret_cast<uint32_t*>(joined_lines + x * piece));
        (rows ? k.fill_rows : k.fill_columns)(joined_lines, piece, 1, filled, now, strip + l * width);
      }
    }
  }
}

// Source for `multiply`, which counts the depth in strip elements.
template <class F, class E>
struct Small {
  Lines<E> lines;
  bool rows;
  // Counted in elements of the source, while `deep` and `steps` of panel() count joined groups.
  // The last piece is therefore cut at this depth.
  int64_t depth;
  const typename F::Panel* panel(int64_t first, int64_t count, int64_t deep, int64_t steps,
                                 typename F::Panel* memory) const {
    constexpr int64_t joined = blas::LowPrecision<F>::depth_a_step;
    pack_small<F>(lines.from(first, deep * joined), rows, count, std::min(steps * joined, depth - deep * joined),
                  memory);
    return memory;
  }
};

template <class F>
int64_t strip_steps(int64_t depth) {
  constexpr int64_t joined = blas::LowPrecision<F>::depth_a_step;
  return (depth + joined - 1) / joined;
}

}  // namespace ozr::core
