// Transforms along one dimension of a grid, for every position of the other dimensions.
#pragma once

#include <algorithm>
#include <utility>

#include "common/caches.h"
#include "core/fft/real_lines.h"

namespace ozr::fft {

template <class R>
using Complex = std::complex<R>;

// Lengths and steps of up to seven dimensions; steps in reals, for the input and the output of a pass.
struct Grid {
  int rank = 0;
  int64_t length[most_dimensions + 1], in[most_dimensions + 1], out[most_dimensions + 1];  // and a batch

  // The chain from `node` on. A unit is 2 where the strides count complex elements.
  static Grid of(const dft_node* node, int in_unit, int out_unit) {
    Grid g;
    for (; node; node = node->child, ++g.rank) {
      g.length[g.rank] = node->length;
      g.in[g.rank] = node->in_stride * in_unit;
      g.out[g.rank] = node->out_stride * out_unit;
    }
    return g;
  }
  static Grid of_real(const dft_node* node, bool backward) { return of(node, backward ? 2 : 1, backward ? 1 : 2); }
  // With a dimension more, the transforms of a batch; distances in reals.
  Grid with_batch(int64_t count, int64_t in_distance, int64_t out_distance) const {
    Grid g = *this;
    g.length[rank] = count, g.in[rank] = in_distance, g.out[rank] = out_distance;
    ++g.rank;
    return g;
  }
  Grid at_output() const { return with(out, out); }  // both sides as the output
  Grid at_input() const { return with(in, in); }
  Grid with(const int64_t* in_steps, const int64_t* out_steps) const {
    Grid g = *this;
    std::copy_n(in_steps, rank, g.in);
    std::copy_n(out_steps, rank, g.out);
    return g;
  }
  // The dimension, other than `axis` and at least `from`, whose neighbours lie closest, of those with so many; -1 when
  // there is none. What counts is the side where the lines themselves are more spread out.
  int nearest(int axis, int from = 0, int64_t least = 2) const {
    const int64_t* step = axis >= 0 && std::abs(in[axis]) > std::abs(out[axis]) ? in : out;
    int best = -1;
    for (int a = from; a < rank; ++a)
      if (a != axis && length[a] >= least && (best < 0 || std::abs(step[a]) < std::abs(step[best]))) best = a;
    return best;
  }
  // Makes the last dimension as long as the planes to transform at once, of `count`: one, while it is in the cache,
  // unless neighbours in memory belong to different planes, or a plane has too few of them.
  template <class R>
  int64_t take_planes(int64_t count) {
    int64_t& planes = length[rank - 1] = count;
    return planes = length[0] < lanes<R>() / 2 || (count >= lanes<R>() && nearest(-1) == rank - 1) ? count : 1;
  }
};

// How many of `count` transforms to take through each pass together: interleaved ones would each fetch the cache lines
// of all. The more there are, the longer are the runs of neighbours, as long as the caches hold them.
template <class R>
int64_t together(const Grid& g, int64_t in_distance, int64_t out_distance, int64_t count) {
  constexpr int64_t least = 64 / sizeof(R);  // two cache lines of complex numbers
  const bool interleaved = std::abs(in_distance) < std::abs(g.in[0]) && std::abs(out_distance) < std::abs(g.out[0]);
  if (!interleaved) return 1;
  int64_t bytes = least * sizeof(std::complex<R>);
  for (int d = 0; d < g.rank; ++d) bytes *= g.length[d];
  const int64_t enough = least * std::max<int64_t>(cached_bytes / bytes, 1);
  return count < 2 * enough ? count : enough;
}

// Whether a dimension has nothing to do: a longer one applies the scale.
inline bool leaves_data_alone(const dft_node* dimension, const dft_node* top) {
  return dimension->length == 1 && top->size_prod > 1;
}

// The grid of the half spectrum of g.
inline Grid halved(Grid g) {
  g.length[0] = g.length[0] / 2 + 1;
  return g;
}

// Whether a real line and its spectrum begin at the same place everywhere, so that both can use the same memory.
inline bool shares_lines(const Grid& g) {
  const auto [real, complex] = std::minmax(g.in[0], g.out[0]);
  return real == 1 && complex == 2 && std::equal(g.in + 1, g.in + g.rank, g.out + 1);
}

// Whether the real transforms of a batch in place leave each other's data alone: they share their lines, or each ends
// before the next begins.
inline bool transforms_stay_apart(const dft_node* node, bool backward) {
  const Grid g = Grid::of_real(node, backward);
  const int64_t in_distance = node->in_distance * (backward ? 2 : 1);
  const int64_t out_distance = node->out_distance * (backward ? 1 : 2);
  int64_t first = 0, end = 0;  // of the memory that data and spectrum take together
  const auto reach = [&](const int64_t* step, bool spectrum) {
    int64_t low = 0, high = spectrum ? 2 : 1;
    for (int d = 0; d < g.rank; ++d)
      (step[d] < 0 ? low : high) += (d == 0 && spectrum ? g.length[d] / 2 : g.length[d] - 1) * step[d];
    first = std::min(first, low), end = std::max(end, high);
  };
  reach(g.in, backward), reach(g.out, !backward);
  return in_distance == out_distance && (shares_lines(g) || end - first <= std::abs(in_distance));
}

// Calls visit(input offset, output offset) for every position of the dimensions from `from` on, without a and b.
template <class Visit>
OZR_INLINE void each_position(const Grid& g, int from, int a, int b, Visit visit) {
  int64_t index[most_dimensions + 1] = {}, in = 0, out = 0;
  for (int d = from; d < g.rank; ++d)
    if (d != a && d != b && g.length[d] < 1) return;
  for (;;) {
    visit(in, out);
    int d = from;
    for (; d < g.rank; ++d) {
      if (d == a || d == b) continue;
      in += g.in[d], out += g.out[d];
      if (++index[d] < g.length[d]) break;
      in -= g.length[d] * g.in[d], out -= g.length[d] * g.out[d];
      index[d] = 0;
    }
    if (d >= g.rank) return;
  }
}

// Lines along one dimension that are neighbours along another.
struct LineGroup {
  int64_t in, out;  // offsets of the first line
  int64_t in_distance, out_distance, count;
};

// The lines along `axis` that are neighbours along dimension `next`, and the grid that their groups leave.
struct Neighbours {
  Grid rest;
  int axis, next;
  LineGroup lines{0, 0, 0, 0, 1};

  Neighbours(const Grid& grid, int from, int along, int neighbours) : rest(grid), axis(along), next(neighbours) {
    constexpr int64_t few = 64;  // they would often leave lanes empty, so the lines that follow join them
    if (next < 0) return;
    lines = {0, 0, rest.in[next], rest.out[next], rest.length[next]};
    for (int d = from; d < rest.rank; ++d) {
      const bool follows =
          rest.in[d] == lines.count * lines.in_distance && rest.out[d] == lines.count * lines.out_distance;
      if (d != axis && d != next && lines.count < few && follows) lines.count *= std::exchange(rest.length[d], 1);
    }
  }
  template <class Visit>
  OZR_INLINE void each(int from, Visit visit) const {
    each_position(rest, from, axis, next, [&](int64_t in, int64_t out) {
      visit(LineGroup{in, out, lines.in_distance, lines.out_distance, lines.count});
    });
  }
};

// All lines along `axis`, for every position of the other dimensions from `from` on. Where fewer than `enough` are
// neighbours, as the channels of a picture, the groups go along a longer dimension.
template <class Visit>
OZR_INLINE void each_group(const Grid& grid, int from, int axis, int64_t enough, Visit visit) {
  Neighbours nearest(grid, from, axis, grid.nearest(axis, from));
  const int64_t count = nearest.lines.count;
  const int longer = count < enough ? grid.nearest(axis, from, count + 1) : -1;
  if (longer >= 0) Neighbours(grid, from, axis, longer).each(from, visit);
  else nearest.each(from, visit);
}

// Which packed order a line of a real backward transform has between the passes: its real lines hold no gaps unless
// the data are transformed in place.
inline int32_t inner_format(const dft_node* node) {
  return node->packed_format == packed_with_gaps && node->placement != in_place ? packed_ends_first
                                                                                : node->packed_format;
}

template <class R>
const LinePlan<R>& line_plan(const dft_node* node) {
  return *static_cast<const LinePlan<R>*>(node->line_plan);
}
template <class R>
const RealPlan<R>& real_plan(const dft_node* node) {
  return *static_cast<const RealPlan<R>*>(node->real_plan);
}

}  // namespace ozr::fft
