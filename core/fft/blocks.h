// Complex transforms along one dimension of a grid. Lines that are slow to reach where they lie are copied to the work
// memory, side by side, and their results back:
//
//   crowded   elements whole pages apart, which push each other out of the caches: wide runs of each page move at once
//   few       neighbours that leave half of the lanes empty, as the channels of a picture: others join them
#pragma once

#include "core/fft/grid.h"

namespace ozr::fft {

inline constexpr int64_t page_bytes = 4096, run_bytes = 512;  // so much of each page at once
inline constexpr int64_t row_bytes = run_bytes + 64;          // of a copy, whose rows mustn't crowd the caches again
inline constexpr int64_t enough_pages = 32;                   // to be crowded
inline constexpr int64_t smallest_bytes = 65536;              // of transforms

template <class R>
bool crowds_caches(int64_t stride, int64_t elements) {
  return elements >= enough_pages && stride * int64_t{sizeof(R)} % page_bytes == 0;
}

template <class R>
bool few_neighbours(int64_t count, int64_t in_distance, int64_t out_distance) {  // in reals
  return in_distance == 2 && out_distance == 2 && count > 1 && 2 * count <= lanes<R>();
}

// The memory that copies for a chain can take.
template <class R>
int64_t block_bytes(const dft_node* top) {
  bool crowded = false, few = few_neighbours<R>(top->howmany, 2 * top->in_distance, 2 * top->out_distance);
  for (const dft_node* d = top; d; d = d->child) {
    crowded |= crowds_caches<R>(2 * d->in_stride, d->length) || crowds_caches<R>(2 * d->out_stride, d->length);
    few |= top->rank > 2 && few_neighbours<R>(d->length, 2 * d->in_stride, 2 * d->out_stride);
  }
  few &= top->max_length * row_bytes <= cached_bytes && top->max_length * lanes<R>() <= top->size_prod * top->howmany;
  const int64_t bytes = top->size_prod * top->howmany * sizeof(std::complex<R>);
  return top->child && (crowded || few) && bytes >= smallest_bytes ? top->max_length * row_bytes : 0;
}

template <class R>
void transform_lines(dft_node* node, const Lines<const R>& in, const Lines<R>& out, int64_t count, bool backward,
                     void* work) {
  constexpr int64_t run = run_bytes / sizeof(std::complex<R>);
  const LinePlan<R>& plan = line_plan<R>(node);
  const R factor = scale<R>(node, backward);
  const bool crowded = node->block_bytes > 0 && 2 * count >= run && in.side_by_side() && out.side_by_side() &&
                       crowds_caches<R>(out.stride, plan.length());  // the input is read but once
  if (!crowded) return plan.transform(in, out, count, backward, factor, work);
  char* const block = static_cast<char*>(work) + node->thread_work_bytes - node->block_bytes;
  const Lines<R> copies{reinterpret_cast<R*>(block), row_bytes / int64_t{sizeof(R)}, 2};
  for (int64_t first = 0; first < count; first += run) {
    const int64_t lines = std::min(count - first, run);
    for (int64_t j = 0; j < plan.length(); ++j)
      std::copy_n(in.from(first).at + j * in.stride, 2 * lines, copies.at + j * copies.stride);
    plan.transform(copies, copies, lines, backward, factor, work);
    for (int64_t j = 0; j < plan.length(); ++j)
      std::copy_n(copies.at + j * copies.stride, 2 * lines, out.from(first).at + j * out.stride);
  }
}

// The neighbours of several positions fill a group.
template <class R>
void transform_few(const Neighbours& nearest, int from, dft_node* node, const R* in, int64_t in_stride, R* out,
                   int64_t out_stride, bool backward, void* work) {
  const LinePlan<R>& plan = line_plan<R>(node);
  const int64_t V = lanes<R>(), n = plan.length(), width = nearest.lines.count;
  R* const block = reinterpret_cast<R*>(static_cast<char*>(work) + node->thread_work_bytes - node->block_bytes);
  std::fill_n(block, 2 * V * n, R(0));
  const Lines<R> copies{block, 2 * V, 2};
  R* results[widest_vector / sizeof(R)];
  int64_t lines = 0;
  const auto finish = [&] {
    plan.transform(copies, copies, V, backward, scale<R>(node, backward), work);
    for (int64_t l = 0; l < lines; l += width)
      Group<R>::copy_rows(copies.from(l).at, copies.stride, n, 2 * width, results[l], out_stride);
    lines = 0;
  };
  nearest.each(from, [&](const LineGroup& l) {
    Group<R>::copy_rows(in + l.in, in_stride, n, 2 * width, copies.from(lines).at, copies.stride);
    results[lines] = out + l.out;
    lines += width;
    if (lines + width > V) finish();
  });
  if (lines > 0) finish();
}

// All lines along `axis`, whose node is `node`, for every position of the other dimensions from `from` on. The parts of
// their numbers can lie apart.
template <class R>
void transform_axis(const Grid& g, int axis, dft_node* node, const R* in, R* out, bool backward, void* work,
                    int from = 0, int64_t in_imaginary = 1, int64_t out_imaginary = 1) {
  if (node->block_bytes > 0 && in_imaginary == 1 && out_imaginary == 1) {
    const Neighbours nearest(g, from, axis, g.nearest(axis, from));
    const LineGroup& l = nearest.lines;
    if (few_neighbours<R>(l.count, l.in_distance, l.out_distance))
      return transform_few(nearest, from, node, in, g.in[axis], out, g.out[axis], backward, work);
  }
  each_group(g, from, axis, line_plan<R>(node).enough_neighbours(), [&](const LineGroup& l) {
    transform_lines<R>(node, {in + l.in, g.in[axis], l.in_distance, in_imaginary},
                       {out + l.out, g.out[axis], l.out_distance, out_imaginary}, l.count, backward, work);
  });
}

}  // namespace ozr::fft
