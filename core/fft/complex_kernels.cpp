// The serial kernels of complex transforms.
#include "core/fft/blocks.h"
#include "core/fft/kernels.h"
#include "core/fft/small_grids.h"

namespace ozr::fft {
namespace {

// Transforms `count` grids one dimension at a time, each with the scale of its own node. In place,
// the node's output steps are ignored, because results must land where the input lay.
template <class R>
int32_t batch(Node node, const Complex<R>* in, Complex<R>* out, int64_t count, bool backward, bool in_place,
              void* work) {
  const int64_t out_stride = in_place ? node->in_stride : node->out_stride;
  const int64_t out_distance = in_place ? node->in_distance : node->out_distance;
  // A single dimension, or grids of one element, take one pass of the line plan, with the batch as
  // neighbouring lines.
  if (!node->child || node->size_prod == 1) {
    line_plan<R>(node).transform(complex_lines(in, node->in_stride, node->in_distance),
                                 complex_lines(out, out_stride, out_distance), count, backward,
                                 scale<R>(node, backward), work);
    return 0;
  }
  // The small grids may take part of the batch. The loop below does what they leave.
  const int64_t done = transform_small_grids(node, Spectra::complex, backward, reals(in), reals(out), count, work);
  in += done * node->in_distance, out += done * out_distance, count -= done;
  // The node's steps count complex numbers and the Grid's count reals, hence the twos.
  const Grid one = in_place ? Grid::of(node, 2, 2).at_input() : Grid::of(node, 2, 2);
  for (int64_t n; count > 0; count -= n, in += n * node->in_distance, out += n * out_distance) {
    // The batch becomes a further dimension of the Grid, so that one pass covers lines of `n`
    // grids.
    n = together<R>(one, 2 * node->in_distance, 2 * out_distance, count);
    Grid g = one.with_batch(n, 2 * node->in_distance, 2 * out_distance);
    const R* from = reals(in);
    for (Node d = node; d; d = d->child) {
      if (leaves_data_alone(d, node)) continue;
      transform_axis<R>(g, static_cast<int>(d->dim_index), d, from, reals(out), backward, work);
      // Only the first pass reads the input. Later ones work in place on the output, so the input
      // steps must become the output's too: in two dimensions, in to out, then out to out.
      from = reals(out);
      std::copy_n(g.out, g.rank, g.in);
    }
  }
  return 0;
}
template <class R>
int32_t complex_batch_forward(Node node, Complex<R>* data, int64_t count, void* work) {
  return batch<R>(node, data, data, count, false, true, work);
}
template <class R>
int32_t complex_batch_backward(Node node, Complex<R>* data, int64_t count, void* work) {
  return batch<R>(node, data, data, count, true, true, work);
}
template <class R>
int32_t complex_batch_forward_out(Node node, const Complex<R>* in, Complex<R>* out, int64_t count, void* work) {
  return batch<R>(node, in, out, count, false, false, work);
}
template <class R>
int32_t complex_batch_backward_out(Node node, const Complex<R>* in, Complex<R>* out, int64_t count, void* work) {
  return batch<R>(node, in, out, count, true, false, work);
}

// `line` is never called, only compared, to learn the direction. The steps with 0 lead along a
// line, those with 1 from line to line, both in complex numbers.
template <class R>
void complex_rows_out(const Complex<R>* in, Complex<R>* out, Step in_0, Step in_1, Step out_0, Step out_1, Step count,
                      Line line, Node node, int32_t*, void* work) {
  const bool backward = line == complex_kernel<R>(node, true);
  // Threads that share the lines have few each, which don't crowd their caches.
  const dft_node* top = node;
  while (top->parent) top = top->parent;
  const auto from = complex_lines(in, *in_0, *in_1);
  const auto to = complex_lines(out, *out_0, *out_1);
  if (top->thread_limit > 1) line_plan<R>(node).transform(from, to, *count, backward, scale<R>(node, backward), work);
  else transform_lines<R>(node, from, to, *count, backward, work);
}
template <class R>
void complex_rows(Complex<R>* data, Step s0, Step s1, Step count, Line line, Node node, int32_t* status, void* work) {
  complex_rows_out<R>(data, data, s0, s1, s0, s1, count, line, node, status, work);
}
// Gets the top node, like the rows, but transforms the dimension of its child.
template <class R>
void complex_columns(Complex<R>* data, Step s0, Step s1, Step count, Line line, Node node, int32_t* status,
                     void* work) {
  // Swapping the steps turns rows into columns: with s0 = 1 and s1 = 100, elements lie 100 apart
  // and neighbouring columns 1 apart. `line` must be a kernel of the child, as it is compared with
  // the child's backward one.
  complex_rows_out<R>(data, data, s1, s0, s1, s0, count, line, node->child, status, work);
}

// Transforms dimensions 0 and 1 of `count` planes. Both passes finish a group of `step` planes
// before the next group starts, so the second pass finds its data recently used.
template <class R>
int32_t planes(const Complex<R>* in, Complex<R>* out, Grid g, int64_t count, Line line, Node node, void* work) {
  const bool backward = line == complex_kernel<R>(node, true);
  const int last = g.rank - 1;
  const int64_t step = g.template take_planes<R>(count);
  const Grid inside = g.at_output();
  for (int64_t i = 0; i < count; i += step) {
    R* to = reals(out) + i * g.out[last];
    transform_axis<R>(g, 0, node, reals(in) + i * g.in[last], to, backward, work);
    // The first pass left its results at the output, so the output's steps hold for both sides
    // here.
    transform_axis<R>(inside, 1, node->child, to, to, backward, work);
  }
  return 0;
}
template <class R>
int32_t complex_planes(Complex<R>* data, Step count, Line line, Line, Node node, void* work) {
  return planes<R>(data, data, Grid::of(node, 2, 2).at_input(), *count, line, node, work);
}
template <class R>
int32_t complex_planes_out(const Complex<R>* in, Complex<R>* out, Step count, Line line, Line, Node node, void* work) {
  return planes<R>(in, out, Grid::of(node, 2, 2), *count, line, node, work);
}

// Dimension `axis` over `count` positions of the last other dimension.
template <class R>
int32_t dimension(Complex<R>* data, Grid g, int64_t axis, int64_t count, Line line, Node of_axis, void* work) {
  const bool backward = line == complex_kernel<R>(of_axis, true);
  // With three dimensions, axis 2 limits dimension 1 to `count` positions, and axis 0 or 1 limits
  // dimension 2. `data` must point to the first of these positions. The Grid is a copy, so the
  // limit ends with this call.
  g.length[axis == g.rank - 1 ? g.rank - 2 : g.rank - 1] = count;
  transform_axis<R>(g, static_cast<int>(axis), of_axis, reals(data), reals(data), backward, work);
  return 0;
}
template <class R>
int32_t complex_dimension(Complex<R>* data, Step count, Step axis, Node node, Line line, Node of_axis, void* work) {
  return dimension<R>(data, Grid::of(node, 2, 2).at_input(), *axis, *count, line, of_axis, work);
}
// This too works in place, but on data laid out by the output's steps, as complex_planes_out
// leaves it.
template <class R>
int32_t complex_dimension_out(Complex<R>* data, Step count, Step axis, Node node, Line line, Node of_axis, void* work) {
  return dimension<R>(data, Grid::of(node, 2, 2).at_output(), *axis, *count, line, of_axis, work);
}

// Element 0 is at the given pointer even for a negative step, where the BLAS would start from the
// other end.
template <class T>
void copy_strided(Step n, const T* x, Step incx, T* y, Step incy) {
  if (*incx == 1 && *incy == 1) std::copy_n(x, *n, y);
  else
    for (int64_t i = 0; i < *n; ++i) y[i * *incy] = x[i * *incx];
}

}  // namespace

OZR_FFT_EXPORT(OZR_FFT_COMPLEX_KERNELS)

}  // namespace ozr::fft
