// The serial kernels between real data and complex half spectra.
#include "core/fft/blocks.h"
#include "core/fft/kernels.h"
#include "core/fft/small_grids.h"

namespace ozr::fft {
namespace {

// A half spectrum without gaps: its steps in reals, and its size. Those of a batch are interleaved.
struct Compact {
  // A complex value is two reals, so the smallest step is 2. For a half spectrum of 5 x 4 and a
  // batch of 3, the batch gets step 2, dimension 0 step 6 and dimension 1 step 30, and the size is
  // 120. The extra element of the array is for the batch.
  int64_t steps[most_dimensions + 1], reals = 2;
  explicit Compact(const Grid& half, bool batch = false) {
    const int dimensions = half.rank - batch;
    if (batch) steps[dimensions] = reals, reals *= half.length[dimensions];
    for (int d = 0; d < dimensions; ++d) steps[d] = reals, reals *= half.length[d];
  }
};

// Memory for a half spectrum outside the data. In place it is part of the work memory: it's too late to fail when other
// transforms of the batch are done.
template <class R>
class Outside {
 public:
  Outside(Node node, bool in_place, int64_t reals, void* work) {
    // The reserved part may be empty or too small for several interleaved spectra; then memory is
    // allocated as for separate data, and data() can be null.
    if (in_place && reals * int64_t{sizeof(R)} <= node->spectrum_bytes) {
      // Follows the layout made at commit: the block ends the work memory and the spectrum lies
      // just before it.
      char* const end = static_cast<char*>(work) + node->thread_work_bytes - node->block_bytes;
      at_ = reinterpret_cast<R*>(end - node->spectrum_bytes);
    } else {
      own_ = WorkArray<R>(reals);
      at_ = own_.data();
    }
  }
  R* data() const { return at_; }  // null without memory

 private:
  R* at_;
  WorkArray<R> own_;
};

// The lines of dimension 0, for every position of the others.
template <class R>
void rows_forward(const Grid& g, Node node, const R* in, R* out, void* work) {
  const RealPlan<R>& plan = real_plan<R>(node);
  // A grid counts its steps in reals, the layout in complex values, hence the half.
  const HalfLayout layout = HalfLayout::complex(node->length, g.out[0] / 2);
  each_group(g, 0, 0, plan.enough_neighbours(), [&](const LineGroup& l) {
    plan.forward({in + l.in, g.in[0], l.in_distance}, out + l.out, l.out_distance, layout, l.count,
                 scale<R>(node, false), work);
  });
}
template <class R>
void rows_backward(const Grid& g, Node node, const R* in, R* out, void* work) {
  const RealPlan<R>& plan = real_plan<R>(node);
  // Here the spectrum is the input, so the layout comes from the input steps.
  const HalfLayout layout = HalfLayout::complex(node->length, g.in[0] / 2);
  each_group(g, 0, 0, plan.enough_neighbours(), [&](const LineGroup& l) {
    plan.backward(in + l.in, l.in_distance, layout, {out + l.out, g.out[0], l.out_distance}, l.count,
                  scale<R>(node, true), work);
  });
}

// One transform, or `count` interleaved ones. Where the spectrum would overwrite real data still to be read, it grows
// in a temporary.
template <class R>
int32_t forward(Node node, const R* in, R* out, int64_t count, void* work) {
  // The factors 1 and 2 turn the node's steps into reals on both sides: input elements are real,
  // output ones complex. The batch becomes one more dimension, the last.
  const Grid g = Grid::of(node, 1, 2).with_batch(count, node->in_distance, 2 * node->out_distance);
  const Grid half = halved(g.at_output());
  // Out of place, or if each spectrum line lies on its own real line, the rows can write to the
  // output at once and the other axes work there in place.
  if (in != out || shares_lines(Grid::of(node, 1, 2))) {
    rows_forward(g, node, in, out, work);
    int axis = 1;
    for (Node d = node->child; d; d = d->child) transform_axis<R>(half, axis++, d, out, out, false, work);
    return 0;
  }
  // This path needs at least one child, because only the pass over the last axis carries the
  // spectrum to the output. The callers send single lines elsewhere.
  const Compact compact(half, true);
  const Outside<R> temporary(node, true, compact.reals, work);
  R* const spectrum = temporary.data();
  // Nothing has been written yet, so the data in place are still whole.
  if (!spectrum) return 1;
  rows_forward(g.with(g.in, compact.steps), node, in, spectrum, work);
  // All passes but the last stay within the temporary; the last one reads its compact steps and
  // writes the steps of the output. By then the rows have read all real data, so overwriting them
  // does no harm.
  const Grid inside = half.with(compact.steps, compact.steps), leaving = half.with(compact.steps, half.out);
  int axis = 1;
  for (Node d = node->child; d; d = d->child, ++axis)
    transform_axis<R>(d->child ? inside : leaving, axis, d, spectrum, d->child ? spectrum : out, false, work);
  return 0;
}

template <class R>
int32_t backward(Node node, const R* in, R* out, int64_t count, void* work) {
  const Grid g = Grid::of(node, 2, 1).with_batch(count, 2 * node->in_distance, node->out_distance);
  // The reverse order of the way forward: from the deepest child up to axis 1, then the rows,
  // which turn the half spectrum into reals. Like `forward`, it relies on a child: without one
  // nothing would bring the input into the spectrum.
  const auto pass_all = [&](R* spectrum, const int64_t* steps) {
    Node d = node;
    while (d->child) d = d->child;
    for (int axis = node->rank - 1; axis > 0; --axis, d = d->parent) {
      // The first pass reads the input with its own steps and writes the spectrum; later ones find
      // their data there and work in place.
      const bool entering = axis == node->rank - 1;
      transform_axis<R>(halved(g.with(entering ? g.in : steps, steps)), axis, d, entering ? in : spectrum, spectrum,
                        true, work);
    }
    rows_backward<R>(g.with(steps, g.out), node, spectrum, out, work);
    return 0;
  };
  // In place with shared lines the data are their own workspace. In all other cases the passes run
  // in a temporary, which also keeps the input of an out-of-place transform unchanged.
  if (in == out && shares_lines(Grid::of(node, 2, 1))) return pass_all(out, g.in);
  const Compact compact(halved(g), true);
  const Outside<R> temporary(node, in == out, compact.reals, work);
  return temporary.data() ? pass_all(temporary.data(), compact.steps) : 1;
}

// The input of a batch in place whose results would overwrite other transforms' data before they are read.
template <class R>
class InputCopy {
 public:
  // Finds the span of reals the batch touches, relative to `in`, and copies it with its gaps.
  // Three lines of 8 with distance 10 reach from 0 to 1 + 20 + 7 = 28. With distance -10 they
  // reach from -20 to 8, as negative steps move the start and positive ones the end.
  InputCopy(const R* in, const Grid& g, int64_t distance, int64_t count, int64_t reals_a_value) : end_(reals_a_value) {
    const auto reach = [&](int64_t steps) { (steps < 0 ? start_ : end_) += steps; };
    reach((count - 1) * distance);
    for (int d = 0; d < g.rank; ++d) reach((g.length[d] - 1) * g.in[d]);
    copy_ = WorkArray<R>(end_ - start_);
    if (copy_) std::copy(in + start_, in + end_, copy_.data());
  }
  explicit operator bool() const { return static_cast<bool>(copy_); }
  // Shifted so that the offsets valid for the original input are valid for the copy too.
  const R* data() const { return copy_.data() - start_; }
  // Gives the status, and the data back if that is an error.
  int32_t restore(int32_t status, R* data) const {
    // Writes back the whole span, and with it what finished transforms had already put there.
    if (status != 0) std::copy(copy_.data(), copy_.data() + (end_ - start_), data + start_);
    return status;
  }

 private:
  int64_t start_ = 0, end_;
  WorkArray<R> copy_;
};

template <class R>
int32_t real_batch_forward(Node node, const R* in, Complex<R>* out, int64_t count, void* work) {
  // The call below gets the copy as input, which differs from the output, so this branch isn't
  // entered twice.
  if (count > 1 && in == reinterpret_cast<R*>(out) && !transforms_stay_apart(node, false)) {
    const InputCopy<R> copy(in, Grid::of(node, 1, 2), node->in_distance, count, 1);
    return copy ? real_batch_forward(node, copy.data(), out, count, work) : 1;
  }
  // Takes as many transforms as it can from the front of the batch and tells their number. The
  // pointers move past them, and the code below does the remaining ones, perhaps none.
  const int64_t done = transform_small_grids(node, Spectra::half, false, in, reinterpret_cast<R*>(out), count, work);
  in += done * node->in_distance, out += done * node->out_distance, count -= done;
  if (!node->child || node->size_prod == 1) {
    // A chain with a single line, or a grid of one element, needs no pass but the real plan's. The
    // output distance is doubled into reals, while the layout takes its stride in complex values.
    real_plan<R>(node).forward({in, node->in_stride, node->in_distance}, reinterpret_cast<R*>(out),
                               2 * node->out_distance, HalfLayout::complex(node->length, node->out_stride), count,
                               scale<R>(node, false), work);
    return 0;
  }
  int32_t status = 0;
  for (int64_t n; count > 0 && status == 0; count -= n, in += n * node->in_distance, out += n * node->out_distance) {
    // The number of transforms interleaved in one turn. The loop header moves on by just that
    // number, and an error ends it before the next turn.
    n = together<R>(Grid::of(node, 1, 2), node->in_distance, 2 * node->out_distance, count);
    status = forward(node, in, reinterpret_cast<R*>(out), n, work);
  }
  return status;
}
template <class R>
int32_t real_batch_forward_out(Node node, const R* in, Complex<R>* out, int64_t count, void* work) {
  return real_batch_forward(node, in, out, count, work);
}
template <class R>
int32_t real_batch_backward(Node node, const Complex<R>* in, R* out, int64_t count, void* work) {
  const R* from = reinterpret_cast<const R*>(in);
  if (count > 1 && from == out && !transforms_stay_apart(node, true)) {
    // The input is a half spectrum, so the span is measured on the halved grid, with two reals for
    // its last value.
    const InputCopy<R> copy(from, halved(Grid::of(node, 2, 1)), 2 * node->in_distance, count, 2);
    if (!copy) return 1;
    const auto* const copied = reinterpret_cast<const Complex<R>*>(copy.data());
    // The transform writes over its own input, so an error halfway would leave neither input nor
    // result; the copy brings the input back.
    return copy.restore(real_batch_backward(node, copied, out, count, work), out);
  }
  const int64_t done = transform_small_grids(node, Spectra::half, true, from, out, count, work);
  // `from` counts reals and the input distance complex values, hence the factor 2 that the output
  // doesn't have.
  from += 2 * done * node->in_distance, out += done * node->out_distance, count -= done;
  if (!node->child || node->size_prod == 1) {
    real_plan<R>(node).backward(from, 2 * node->in_distance, HalfLayout::complex(node->length, node->in_stride),
                                {out, node->out_stride, node->out_distance}, count, scale<R>(node, true), work);
    return 0;
  }
  int32_t status = 0;
  for (int64_t n; count > 0 && status == 0;
       count -= n, from += 2 * n * node->in_distance, out += n * node->out_distance) {
    n = together<R>(Grid::of(node, 2, 1), 2 * node->in_distance, node->out_distance, count);
    status = backward(node, from, out, n, work);
  }
  return status;
}
template <class R>
int32_t real_batch_backward_out(Node node, const Complex<R>* in, R* out, int64_t count, void* work) {
  return real_batch_backward(node, in, out, count, work);
}

template <class R>
void real_rows_out(const R* in, Complex<R>* out, Step in_0, Step in_1, Step out_0, Step out_1, Step count, Line,
                   Node node, int32_t*, void* work) {
  // The first step of each pair goes along a line and the second from line to line. Only the
  // spectrum side is doubled, as in the batch kernels.
  real_plan<R>(node).forward({in, *in_0, *in_1}, reinterpret_cast<R*>(out), 2 * *out_1,
                             HalfLayout::complex(node->length, *out_0), *count, scale<R>(node, false), work);
}

template <class R>
void real_lines_out(const Complex<R>* in, R* out, Step in_0, Step in_1, Step out_0, Step out_1, Step count, Node node,
                    void* work) {
  real_plan<R>(node).backward(reinterpret_cast<const R*>(in), 2 * *in_1, HalfLayout::complex(node->length, *in_0),
                              {out, *out_0, *out_1}, *count, scale<R>(node, true), work);
}

template <class R>
int32_t real_planes_out(const R* in, Complex<R>* out, Step count, Line, Line, Node node, void* work) {
  Grid g = Grid::of(node, 1, 2);
  const int last = g.rank - 1;
  // Comes before `half` is derived from the grid, so that both describe the same number of planes.
  const int64_t step = g.take_planes<R>(*count);
  const Grid half = halved(g.at_output());
  for (int64_t i = 0; i < *count; i += step) {
    // Rows and columns of a few planes are finished before the next ones begin, so the columns
    // find their data still near. Further dimensions are left to other calls.
    R* to = reinterpret_cast<R*>(out) + i * g.out[last];
    rows_forward(g, node, in + i * g.in[last], to, work);
    transform_axis<R>(half, 1, node->child, to, to, false, work);
  }
  return 0;
}

template <class R>
int32_t half_dimension(Complex<R>* data, Step count, Step axis, Node node, Line, Node of_axis, void* work) {
  Grid half = halved(Grid::of(node, 1, 2).at_output());
  // The part to work on is `count` long in a dimension other than the axis itself. In a grid of
  // rank 3, axis 2 is cut along dimension 1, and axis 1 along dimension 2.
  half.length[*axis == half.rank - 1 ? half.rank - 2 : half.rank - 1] = *count;
  R* at = reinterpret_cast<R*>(data);
  transform_axis<R>(half, static_cast<int>(*axis), of_axis, at, at, false, work);
  return 0;
}

// Columns of the half spectrum that have a distinct conjugate, into two places each of the real lines.
template <class R>
void half_columns_out(const Complex<R>* in, R* out, Step count, Line, Node node, int32_t*, void* work) {
  // The result of a complex column lands in two real columns: real parts in one, imaginary parts
  // one row element further. With row stride 1, column c of this call fills places 2c and 2c + 1.
  Node column = node->child;
  line_plan<R>(column).transform(complex_lines(in, column->in_stride, node->in_stride),
                                 Lines<R>{out, column->out_stride, 2 * node->out_stride, node->out_stride}, *count,
                                 true, scale<R>(column, true), work);
}

// An out-of-place transform works on a half spectrum without gaps: the last dimension moves it there, the middle
// ones get a chain that describes it, the planes leave it.
bool in_temporary(const dft_node* node) { return node->placement == out_of_place; }

template <class R>
int32_t half_dimension_out(const Complex<R>* in, Complex<R>* out, Step count, Step axis, Line, Node top, Node of_axis,
                           void* work) {
  // Both sides use the input's steps at first, since the passes of the middle axes stay where they
  // are.
  const Grid half = halved(Grid::of(top, 2, 2).at_input());
  const Compact compact(half);
  const bool last = *axis == half.rank - 1;
  // Only the pass over the last dimension changes the steps, from the caller's input to the
  // compact ones. It comes first on the way back, so the caller's input is read just once.
  Grid g = last && in_temporary(top) ? half.with(half.in, compact.steps) : half;
  g.length[last ? g.rank - 2 : g.rank - 1] = *count;
  transform_axis<R>(g, static_cast<int>(*axis), of_axis, reinterpret_cast<const R*>(in), reinterpret_cast<R*>(out),
                    true, work);
  return 0;
}
template <class R>
int32_t half_planes_out(Complex<R>* in, R* out, Step count, Node node, Node, void* work) {
  Grid g = Grid::of(node, 2, 1);
  // These have to be the very steps that half_dimension_out wrote, so both get them from Compact.
  if (in_temporary(node)) g = g.with(Compact(halved(g)).steps, g.out);
  const int last = g.rank - 1;
  const int64_t step = g.take_planes<R>(*count);
  const Grid half = halved(g.at_input());
  for (int64_t i = 0; i < *count; i += step) {
    R* from = reinterpret_cast<R*>(in) + i * g.in[last];
    // The columns are transformed within `in`, which is overwritten, and the rows then read the
    // result from there.
    transform_axis<R>(half, 1, node->child, from, from, true, work);
    rows_backward<R>(g, node, from, out + i * g.out[last], work);
  }
  return 0;
}

}  // namespace

OZR_FFT_EXPORT(OZR_FFT_REAL_KERNELS)

}  // namespace ozr::fft
