#include "core/fft/small.h"

#include "core/fft/grid.h"
#include "core/fft/kernels.h"
#include "core/fft/small_grids.h"
#include "ozr/fft.h"

namespace ozr::fft {
namespace {

constexpr int64_t most_work = 32768, largest_grid = 131072;  // in bytes

}  // namespace

template <class R, bool backward>
int32_t SmallTransform::one_line(const SmallTransform& t, const void* in, void* out) {
  line_plan<R>(t.node_).transform_alone(static_cast<const R*>(in), static_cast<R*>(out), backward,
                                        scale<R>(t.node_, backward));
  return OZR_FFT_SUCCESS;
}

template <class R, bool backward>
int32_t SmallTransform::one_real_line(const SmallTransform& t, const void* from, void* to) {
  const R* const in = static_cast<const R*>(from);
  R* const out = static_cast<R*>(to);
  if (backward) real_plan<R>(t.node_).backward_alone(in, out, scale<R>(t.node_, true));
  else real_plan<R>(t.node_).forward_alone(in, out, scale<R>(t.node_, false));
  return OZR_FFT_SUCCESS;
}

template <class R, bool backward>
int32_t SmallTransform::grids(const SmallTransform& t, const void* from, void* to) {
  alignas(64) char work[most_work];
  const R* in = static_cast<const R*>(from);
  R* out = static_cast<R*>(to);
  const Pass *const first = t.passes_, *const end = first + t.pass_count_;
  for (int64_t k = 0; k < t.node_->howmany; k += t.together_) {
    for (const Pass* p = first; p < end; ++p)
      line_plan<R>(p->line).transform({(p->line == first->line ? in : out) + p->in, p->in_stride, p->in_distance},
                                      {out + p->out, p->out_stride, p->out_distance}, p->count, backward,
                                      scale<R>(const_cast<dft_node*>(p->line), backward), work);
    in += 2 * t.together_ * t.node_->in_distance, out += 2 * t.together_ * t.node_->out_distance;
  }
  return OZR_FFT_SUCCESS;
}

template <class R, bool backward, int32_t kind>
int32_t SmallTransform::any(const SmallTransform& t, const void* from, void* to) {
  using C = std::complex<R>;
  alignas(64) char work[most_work];
  const auto* in = static_cast<const R*>(from);
  const auto* complex_in = static_cast<const C*>(from);
  auto* out = static_cast<R*>(to);
  auto* complex_out = static_cast<C*>(to);
  dft_node* const node = t.node_;
  const int64_t n = node->howmany;
  if constexpr (kind == OZR_FFT_COMPLEX)
    return backward ? kernel::complex_batch_backward_out(node, complex_in, complex_out, n, work)
                    : kernel::complex_batch_forward_out(node, complex_in, complex_out, n, work);
  else if constexpr (kind == OZR_FFT_REAL)
    return backward ? kernel::real_batch_backward(node, complex_in, out, n, work)
                    : kernel::real_batch_forward(node, in, complex_out, n, work);
  else
    return backward ? kernel::packed_batch_backward_out(node, in, out, n, work)
                    : kernel::packed_batch_forward_out(node, in, out, n, work);
}

// What complex_batch_forward_out finds out anew in each call. Groups of lines that follow each other become one.
template <class R>
bool SmallTransform::list_passes() {
  const Grid whole = Grid::of(node_, 2, 2).with_batch(together_, 2 * node_->in_distance, 2 * node_->out_distance);
  const Grid inside = whole.at_output();
  const auto each_pass = [&](auto visit) {
    bool moved = false;
    for (const dft_node* line = node_; line; line = line->child) {
      if (leaves_data_alone(line, node_)) continue;
      const Grid& g = std::exchange(moved, true) ? inside : whole;
      const int axis = static_cast<int>(line->dim_index);
      Pass last{};
      each_group(g, 0, axis, line_plan<R>(line).enough_neighbours(), [&](const LineGroup& l) {
        const bool follows = last.count > 0 && l.in == last.in + last.count * l.in_distance &&
                             l.out == last.out + last.count * l.out_distance;
        if (follows) {
          last.count += l.count;
        } else {
          if (last.count > 0) visit(last);
          last = {line, l.in, g.in[axis], l.in_distance, l.out, g.out[axis], l.out_distance, l.count};
        }
      });
      visit(last);
    }
  };
  int64_t count = 0;
  each_pass([&](const Pass&) { ++count; });
  own_passes_ = WorkArray<Pass>(count);
  if (own_passes_) each_pass([&](const Pass& pass) { own_passes_[pass_count_++] = pass; });
  passes_ = own_passes_.data();
  return passes_;
}

template <class R, bool backward>
SmallTransform::Function SmallTransform::choose(int32_t kind, const SmallTransform* other) {
  const dft_node& n = *node_;
  const bool one = n.rank == 1 && n.howmany == 1 && n.in_stride == 1 && n.out_stride == 1;
  if (kind == OZR_FFT_COMPLEX && one && line_plan<R>(node_).needs_no_work()) return one_line<R, backward>;
  if (kind == OZR_FFT_REAL && one && real_plan<R>(node_).needs_no_work()) return one_real_line<R, backward>;
  const int64_t work = !one                      ? n.thread_work_bytes
                       : kind == OZR_FFT_COMPLEX ? line_plan<R>(node_).one_line_work_bytes()
                                                 : real_plan<R>(node_).one_line_work_bytes();
  if (work > most_work) return nullptr;
  if (n.rank > 1 && n.size_prod * int64_t{sizeof(std::complex<R>)} > largest_grid) return nullptr;
  if (kind == OZR_FFT_REAL) return any<R, backward, OZR_FFT_REAL>;
  if (kind == OZR_FFT_PACKED) return any<R, backward, OZR_FFT_PACKED>;
  together_ = together<R>(Grid::of(node_, 2, 2), 2 * n.in_distance, 2 * n.out_distance, n.howmany);
  const bool even = n.howmany % together_ == 0;
  if (n.rank == 1 || !even || n.block_bytes > 0 || SmallGrids<R>::of(node_, Spectra::complex, backward))
    return any<R, backward, OZR_FFT_COMPLEX>;
  if (other && other->node_ == node_ && other->passes_) passes_ = other->passes_, pass_count_ = other->pass_count_;
  return passes_ || list_passes<R>() ? grids<R, backward> : nullptr;
}

SmallTransform SmallTransform::of(dft_node* node, int32_t kind, bool backward, const SmallTransform* other) {
  SmallTransform t;
  t.node_ = node;
  if (node->thread_limit > 1) return t;
  if (node->precision == double_precision)
    t.function_ = backward ? t.choose<double, true>(kind, other) : t.choose<double, false>(kind, other);
  else t.function_ = backward ? t.choose<float, true>(kind, other) : t.choose<float, false>(kind, other);
  return t;
}

}  // namespace ozr::fft
