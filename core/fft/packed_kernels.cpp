// The serial kernels between real data and spectra packed into as many reals.
//
// Along dimension 0 a spectrum has one or two real columns, which are real data of one dimension less, and pairs of
// columns, which are complex data. So a transform of any rank is rows, then real columns by recursion, then pairs.
#include "core/fft/blocks.h"
#include "core/fft/kernels.h"
#include "core/fft/small_grids.h"

namespace ozr::fft {
namespace {

// Complex transforms of the column pairs of dimension d along a later dimension.
template <class R>
void transform_pairs(const Grid& g, int d, int axis, Node node, const R* in, int64_t in_first, R* out,
                     int64_t out_first, bool backward, void* work) {
  Grid pairs = g;
  // A pair holds the real and the imaginary parts of one complex column, so the step along d
  // doubles, while the plain steps passed at the end lead from a real part to its imaginary one.
  // The first column and, for an even length, the middle one are real and stay out: 8 reals leave
  // (8 - 1) / 2 = 3 pairs, and so do 7.
  pairs.length[d] = (g.length[d] - 1) / 2, pairs.in[d] *= 2, pairs.out[d] *= 2;
  // Lengths 1 and 2 have real columns only.
  if (pairs.length[d] == 0) return;
  transform_axis<R>(pairs, axis, node, in + in_first, out + out_first, backward, work, d, g.in[d], g.out[d]);
}

// Real lines along dimension d, whose spectra have an order.
template <class R>
void rows_forward(const Grid& g, int d, Node node, const R* in, R* out, int32_t format, void* work) {
  const RealPlan<R>& plan = real_plan<R>(node);
  // The layout counts in steps of the side that holds the spectrum: the output here, the input on
  // the way back.
  const HalfLayout layout = HalfLayout::packed(format, node->length, g.out[d]);
  each_group(g, d, d, plan.enough_neighbours(), [&](const LineGroup& l) {
    plan.forward({in + l.in, g.in[d], l.in_distance}, out + l.out, l.out_distance, layout, l.count,
                 scale<R>(node, false), work);
  });
}
template <class R>
void rows_backward(const Grid& g, int d, Node node, const R* in, R* out, int32_t format, void* work) {
  const RealPlan<R>& plan = real_plan<R>(node);
  const HalfLayout layout = HalfLayout::packed(format, node->length, g.in[d]);
  each_group(g, d, d, plan.enough_neighbours(), [&](const LineGroup& l) {
    plan.backward(in + l.in, l.in_distance, layout, {out + l.out, g.out[d], l.out_distance}, l.count,
                  scale<R>(node, true), work);
  });
}

// The rows must come first, since only their spectra have the real columns and pairs that the
// other passes work on. From then on everything stays in place in the output. With 4 by 6 reals,
// the rows of 4 leave column 0, the middle column and one pair; along the 6, the two real columns
// take one real transform each, the pair a complex one.
template <class R>
void forward_some(const Grid& g, int d, Node node, const R* in, R* out, void* work) {
  const HalfLayout layout = HalfLayout::packed(node->packed_format, node->length, g.out[d]);
  rows_forward(g, d, node, in, out, node->packed_format, work);
  if (!node->child) return;
  const Grid inside = g.at_output();
  forward_some<R>(inside, d + 1, node->child, out, out, work);
  // An odd length has no middle column, and its layout.middle must not be used.
  if (node->length % 2 == 0) {
    R* middle = out + layout.middle;
    forward_some<R>(inside, d + 1, node->child, middle, middle, work);
  }
  // The recursion has dealt with the real columns alone, so the pairs still need a complex pass
  // along each later dimension, with the scale of that dimension's node.
  int axis = d + 1;
  for (Node later = node->child; later; later = later->child)
    transform_pairs<R>(inside, d, axis++, later, out, layout.first, out, layout.first, false, work);
}

// The passes of the forward transform in reverse: a row can become real data again only when all
// its columns are back from the later dimensions. The last dimension has no such columns and goes
// straight from input to output.
template <class R>
void backward_some(const Grid& g, int d, Node node, const R* in, R* out, void* work) {
  const HalfLayout from = HalfLayout::packed(node->packed_format, node->length, g.in[d]);
  if (!node->child) return rows_backward(g, d, node, in, out, node->packed_format, work);
  // Between the passes the columns lie in the inner order, which may differ from that of the
  // input. If input and output are the same memory, the two orders must agree: the pairs are
  // written first and could land on a middle column that is still to be read.
  const HalfLayout to = HalfLayout::packed(inner_format(node), node->length, g.out[d]);
  const Grid inside = g.at_output();
  int axis = d + 1;
  for (Node later = node->child; later; later = later->child, ++axis) {
    // The first pass carries the pairs from the input to their places in the output; the later
    // ones must go on from there, or they would lose its results.
    if (axis == d + 1) transform_pairs<R>(g, d, axis, later, in, from.first, out, to.first, true, work);
    else transform_pairs<R>(inside, d, axis, later, out, to.first, out, to.first, true, work);
  }
  // The real columns haven't been moved yet, so they are read from the input, with the steps of g
  // and not of `inside`. Column 0 begins at offset 0 in both orders, but the middle one may change
  // its place.
  backward_some<R>(g, d + 1, node->child, in, out, work);
  if (node->length % 2 == 0) backward_some<R>(g, d + 1, node->child, in + from.middle, out + to.middle, work);
  rows_backward<R>(inside, d, node, out, out, inner_format(node), work);
}

template <class R>
int32_t batch(const Grid& g, Node node, const R* in, R* out, int64_t out_distance, int64_t count, bool backward,
              void* work) {
  if (node->packed_format != packed_with_gaps) {
    // The small grids take as many transforms off the front as they can and return their number;
    // the code below does the rest, which may be none.
    const int64_t done = transform_small_grids(node, Spectra::packed, backward, in, out, count, work);
    in += done * node->in_distance, out += done * out_distance, count -= done;
  }
  if (!node->child) {  // lines: several at once
    const int64_t in_distance = node->in_distance;
    const HalfLayout layout = HalfLayout::packed(node->packed_format, node->length, backward ? g.in[0] : g.out[0]);
    const R factor = scale<R>(node, backward);
    if (backward)
      real_plan<R>(node).backward(in, in_distance, layout, {out, g.out[0], out_distance}, count, factor, work);
    else real_plan<R>(node).forward({in, g.in[0], in_distance}, out, out_distance, layout, count, factor, work);
    return 0;
  }
  // `n` transforms become a batch inside the grid, so that their lines can share groups. The count
  // must be at least 1, or the loop would not end.
  for (int64_t n; count > 0; count -= n, in += n * node->in_distance, out += n * out_distance) {
    n = together<R>(g, node->in_distance, out_distance, count);
    const Grid all = g.with_batch(n, node->in_distance, out_distance);
    backward ? backward_some(all, 0, node, in, out, work) : forward_some(all, 0, node, in, out, work);
  }
  return 0;
}
template <class R>
int32_t packed_batch_forward_out(Node node, const R* in, R* out, int64_t count, void* work) {
  return batch(Grid::of(node, 1, 1), node, in, out, node->out_distance, count, false, work);
}
template <class R>
int32_t packed_batch_backward_out(Node node, const R* in, R* out, int64_t count, void* work) {
  return batch(Grid::of(node, 1, 1), node, in, out, node->out_distance, count, true, work);
}
// In place the output takes over the steps and the distance of the input; the node's own
// out_distance plays no part.
template <class R>
int32_t packed_batch_forward(Node node, R* data, int64_t count, void* work) {
  return batch<R>(Grid::of(node, 1, 1).at_input(), node, data, data, node->in_distance, count, false, work);
}
template <class R>
int32_t packed_batch_backward(Node node, R* data, int64_t count, void* work) {
  return batch<R>(Grid::of(node, 1, 1).at_input(), node, data, data, node->in_distance, count, true, work);
}

template <class R>
void packed_rows_forward(R* data, Step s0, Step s1, Step count, Line, Node node, int32_t*, void* work) {
  const HalfLayout layout = HalfLayout::packed(node->packed_format, node->length, *s0);
  real_plan<R>(node).forward({data, *s0, *s1}, data, *s1, layout, *count, scale<R>(node, false), work);
}
template <class R>
void packed_rows_backward(R* data, Step s0, Step s1, Step count, Line, Node node, int32_t*, void* work) {
  // Backward rows are the last pass, so they find the inner order and not the node's
  // packed_format.
  const HalfLayout layout = HalfLayout::packed(inner_format(node), node->length, *s0);
  real_plan<R>(node).backward(data, *s1, layout, {data, *s0, *s1}, *count, scale<R>(node, true), work);
}

// The lines of dimension 0 between the passes of a backward transform have the same orders here and there.
template <class R>
void half_rows(R* data, Step s0, Step s1, Step count, Line line, Node node, int32_t* status, void* work) {
  packed_rows_backward<R>(data, s0, s1, count, line, node, status, work);
}

// The column pairs get the top node, but belong to the dimension of its child.
template <class R>
void pair_columns(Lines<const R> in, Lines<R> out, int64_t count, bool backward, Node node, void* work) {
  // Plan and scale must come from the same node, the child, which therefore has to exist.
  line_plan<R>(node->child).transform(in, out, count, backward, scale<R>(node->child, backward), work);
}
template <class R>
void packed_columns_forward(R* data, Step s0, Step s1, Step count, Line, Node node, int32_t*, void* work) {
  // A column runs along s1, its imaginary parts lie s0 behind the real ones, and the next pair
  // follows after 2 * s0. With s0 = 1 and s1 = 8, the first column has its real parts at 0, 8, 16
  // and its imaginary parts at 1, 9, 17; the second begins at 2.
  const Lines<R> pairs{data, *s1, 2 * *s0, *s0};
  pair_columns<R>(pairs, pairs, *count, false, node, work);
}
template <class R>
void packed_columns_backward(R* data, Step s0, Step s1, Step count, Line, Node node, int32_t*, void* work) {
  const Lines<R> pairs{data, *s1, 2 * *s0, *s0};
  pair_columns<R>(pairs, pairs, *count, true, node, work);
}
// Backward only, from one memory to another: the steps come from the nodes, as input and output
// may differ in them.
template <class R>
void packed_columns_out(const R* in, R* out, Step count, Line, Node node, int32_t*, void* work) {
  pair_columns<R>({in, node->child->in_stride, 2 * node->in_stride, node->in_stride},
                  {out, node->child->out_stride, 2 * node->out_stride, node->out_stride}, *count, true, node, work);
}

}  // namespace

OZR_FFT_EXPORT(OZR_FFT_PACKED_KERNELS)

}  // namespace ozr::fft
