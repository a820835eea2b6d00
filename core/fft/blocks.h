// Lines that are slow to reach where they lie are copied to the work memory, side by side, and their results back:
//
//   bundles   a few neighbours each, as the channels of a picture: those of several rows fill the lanes together
//   crowded   elements whole pages apart, which push each other out of the caches: wide runs of each page move at once
#pragma once

#include "core/fft/grid.h"

namespace ozr::fft {

// What a line has on one side: so many elements, each of some reals in a row. The imaginary parts of those with one
// lie further on, unless that is 0.
struct Elements {
  int64_t count, reals, imaginary = 0;

  bool split() const { return reals == 1 && imaginary != 0; }
  int64_t size() const { return reals + split(); }
  bool same_block(const Elements& e) const { return count == e.count && reals == e.reals && split() == e.split(); }
};

// Lines as they lie in memory: bundles of neighbours.
struct Bundles {
  int64_t stride, width, far, count;  // from element to element, and from bundle to bundle
};

// Groups of lines, one after the other. Bundles fill one of them, a single one may fill several.
template <class R>
class LineBlock {
 public:
  static int64_t group_bytes(const Elements& e) { return (e.count * e.size() * vector_bytes() + 63) / 64 * 64; }

  LineBlock(const Elements& elements, void* at) : e_(elements), at_(static_cast<R*>(at)) {}

  Lines<R> group(int64_t k) const { return {at_ + k * apart(), step(), e_.reals, e_.split() ? lanes<R>() : 1}; }
  void load(const R* from, const Bundles& b) const {
    each_copy(b, [=, this](const Steps& outside, const Steps& inside, int64_t rows, int64_t runs, int64_t reals) {
      Group<R>::copy_runs(outside.in(from), rows, runs, reals, inside.in(at_));
    });
  }
  void store(R* to, const Bundles& b) const {
    each_copy(b, [=, this](const Steps& outside, const Steps& inside, int64_t rows, int64_t runs, int64_t reals) {
      Group<R>::copy_runs(inside.in(at_), rows, runs, reals, outside.in(to));
    });
  }

 private:
  struct Steps {
    int64_t first, stride, distance, imaginary;
    template <class T>
    Lines<T> in(T* x) const {
      return {x + first, stride, distance, imaginary};
    }
  };

  int64_t step() const { return e_.size() * lanes<R>(); }
  int64_t apart() const { return group_bytes(e_) / int64_t{sizeof(R)}; }

  // In the order of the memory outside.
  template <class Visit>
  void each_copy(const Bundles& b, Visit visit) const {
    const int64_t V = lanes<R>(), out_imaginary = e_.split() ? e_.imaginary : 1, in_imaginary = e_.split() ? V : 1;
    const auto copy = [&](int64_t outside, int64_t far, int64_t inside, int64_t apart, int64_t runs, int64_t reals) {
      if (std::abs(far) < std::abs(b.stride))
        visit({outside, b.stride, far, out_imaginary}, {inside, step(), apart, in_imaginary}, e_.count, runs, reals);
      else visit({outside, far, b.stride, out_imaginary}, {inside, apart, step(), in_imaginary}, runs, e_.count, reals);
    };
    const int64_t full = b.width / V, rest = b.width % V * e_.reals, group = V * e_.reals;
    if (full > 0) copy(0, group, 0, apart(), full, group);
    if (rest > 0) copy(full * group, b.far, full * apart(), rest, b.count, rest);
  }

  const Elements e_;
  R* const at_;
};

inline constexpr int64_t page_bytes = 4096, run_bytes = 512;  // so much of each page at once
inline constexpr int64_t enough_pages = 32;                   // to be crowded
inline constexpr int64_t shortest = 36;                       // line that is worth a copy, in reals
inline constexpr int64_t smallest_bytes = 65536;              // of transforms
inline constexpr int64_t most_bundle_bytes = 1 << 22;

template <class R>
bool crowds_caches(int64_t stride, int64_t elements) {
  return elements >= enough_pages && stride * int64_t{sizeof(R)} % page_bytes == 0;
}
// The memory that blocks of a chain can take.
template <class R>
int64_t block_bytes(const dft_node* top) {
  bool crowded = false, few = false;
  int dimensions = 0;
  const auto look_at = [&](int64_t length, int64_t in_stride, int64_t out_stride) {
    if (length == 1) return;
    ++dimensions;
    crowded |= crowds_caches<R>(2 * in_stride, length) || crowds_caches<R>(2 * out_stride, length);
    few |= length < lanes<R>() && std::min(std::abs(in_stride), std::abs(out_stride)) == 1;
  };
  for (const dft_node* d = top; d; d = d->child) look_at(d->length, d->in_stride, d->out_stride);
  if (std::abs(top->in_distance) < std::abs(top->in_stride) || std::abs(top->out_distance) < std::abs(top->out_stride))
    look_at(top->howmany, top->in_distance, top->out_distance);  // interleaved transforms share their passes
  // Bundles of long lines would leave the caches.
  few &= top->max_length * 2 * vector_bytes() <= most_bundle_bytes;
  const int64_t bytes = top->size_prod * top->howmany * sizeof(std::complex<R>);
  if (!top->child || bytes < smallest_bytes || !(crowded || (few && dimensions > 2))) return 0;
  return (top->max_length + 2) * (crowded ? run_bytes : 2 * vector_bytes()) / 64 * 64 + 256;
}

// Whether bundles of so many neighbours are better off together in a block than by `each_group`, as measured. That
// takes lines farther apart for fewer than `enough`, which fills the lanes, too, but costs more the more lanes there
// are: runs that take as many moves as they have lines are no cheaper. Else it leaves lanes empty. Those a block has to
// fill with a second bundle, except that real lines move slowly where they don't fill them.
template <class R>
bool gain_together(int64_t width, int64_t enough, const Elements& in, const Elements& out, bool crowded) {
  const int64_t V = lanes<R>(), reals = std::min(in.reals, out.reals);
  if (width < enough) return V > 8 || (width * reals >= 4 && (width != 3 || crowded));
  return 2 * width <= V || (reals == 1 && !in.split());
}

// Does the work of `each_lines` below, if blocks gain something.
template <class R, class Transform>
[[gnu::noinline]] bool through_blocks(const Grid& g, int from, int axis, int64_t enough, const R* in,
                                      const Elements& in_side, R* out, const Elements& out_side, const dft_node* node,
                                      void* work, Transform transform) {
  const int64_t V = lanes<R>(), in_step = g.in[axis], out_step = g.out[axis];
  Neighbours nearest(g, from, axis, g.nearest(axis, from));
  const int64_t width = nearest.lines.count;
  const bool side_by_side = nearest.lines.in_distance == in_side.reals && nearest.lines.out_distance == out_side.reals;
  const bool far = crowds_caches<R>(out_step, out_side.count);  // the input is read but once
  const bool crowded = side_by_side && width >= 2 * V && far;
  const bool bundled = side_by_side && width < V && gain_together<R>(width, enough, in_side, out_side, far);
  int rows = bundled ? nearest.other(from) : -1;
  if (rows >= 0 && 2 * width * nearest.rest.length[rows] <= V) rows = -1;
  const int64_t groups = crowded ? run_bytes / (2 * vector_bytes()) : 1;
  const int64_t in_bytes = in_side.same_block(out_side) ? 0 : groups * LineBlock<R>::group_bytes(in_side);
  const int64_t bytes = in_bytes + groups * LineBlock<R>::group_bytes(out_side);
  if ((rows < 0 && !crowded) || bytes > node->block_bytes) return false;
  char* const rest = static_cast<char*>(work) + node->thread_work_bytes - node->block_bytes;
  const LineBlock<R> before(in_side, rest), after(out_side, rest + in_bytes);
  const int64_t most = rows < 0 ? groups * V : V / width * width;  // lines at once
  // Full groups are the fastest. Their spare lanes hold zeros at first, and nothing that isn't finite later on.
  if (most % V != 0 || width % V != 0) std::fill_n(rest, bytes, 0);
  const auto one_block = [&](int64_t in_first, int64_t out_first, int64_t neighbours, int64_t bundles) {
    before.load(in + in_first, {in_step, neighbours, rows < 0 ? 0 : g.in[rows], bundles});
    const int64_t lines = neighbours * bundles;
    for (int64_t l = 0; l < lines; l += V) transform(before.group(l / V), after.group(l / V), V);
    after.store(out + out_first, {out_step, neighbours, rows < 0 ? 0 : g.out[rows], bundles});
  };
  if (crowded) {
    nearest.each(from, [&](const LineGroup& l) {
      for (int64_t first = 0; first < width; first += most)
        one_block(l.in + first * in_side.reals, l.out + first * out_side.reals, std::min(most, width - first), 1);
    });
  } else {
    const int64_t bundles = std::exchange(nearest.rest.length[rows], 1), at_once = most / width;
    nearest.each(from, [&](const LineGroup& l) {
      for (int64_t first = 0; first < bundles; first += at_once)
        one_block(l.in + first * g.in[rows], l.out + first * g.out[rows], width, std::min(at_once, bundles - first));
    });
  }
  return true;
}

// Calls transform(input lines, output lines, their number) for all lines along `axis`, for every position of the other
// dimensions from `from` on.
template <class R, class Transform>
void each_lines(const Grid& g, int from, int axis, int64_t enough, const R* in, const Elements& in_side, R* out,
                const Elements& out_side, const dft_node* node, void* work, Transform transform) {
  if (node->block_bytes > 0 && in_side.count * in_side.size() >= shortest &&
      through_blocks(g, from, axis, enough, in, in_side, out, out_side, node, work, transform))
    return;
  const int64_t in_imaginary = in_side.split() ? in_side.imaginary : 1;
  const int64_t out_imaginary = out_side.split() ? out_side.imaginary : 1;
  each_group(g, from, axis, enough, [&](const LineGroup& l) {
    transform(Lines<const R>{in + l.in, g.in[axis], l.in_distance, in_imaginary},
              Lines<R>{out + l.out, g.out[axis], l.out_distance, out_imaginary}, l.count);
  });
}

// Complex transforms along `axis`, whose node is `node`.
template <class R>
void transform_axis(const Grid& g, int axis, dft_node* node, const R* in, R* out, bool backward, void* work) {
  const LinePlan<R>& plan = line_plan<R>(node);
  const Elements complex{plan.length(), 2};
  each_lines(g, 0, axis, plan.enough_neighbours(), in, complex, out, complex, node, work,
             [&](const Lines<const R>& from, const Lines<R>& to, int64_t count) {
               plan.transform(from, to, count, backward, scale<R>(node, backward), work);
             });
}

}  // namespace ozr::fft
