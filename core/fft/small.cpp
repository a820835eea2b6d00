/*
 * Settles once which function runs a small transform, so that later calls go straight through one
 * pointer. The static builder stores the node, then picks by precision, direction and kind, which
 * become template arguments and need no test at run time. A single contiguous line may go to its
 * plan without work memory; other shapes use a stack buffer. The chosen function reads the node
 * again on each call, so the node must outlive this object.
 */
#include "core/fft/small.h"

#include "core/fft/grid.h"
#include "core/fft/kernels.h"
#include "ozr/fft.h"

namespace ozr::fft {
namespace {

// The first bounds the stack buffer, the second one grid counted as complex numbers: 8192 of
// double or 16384 of float.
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

template <class R, bool backward, int32_t kind>
int32_t SmallTransform::any(const SmallTransform& t, const void* from, void* to) {
  using C = std::complex<R>;
  // Choosing has already turned down whatever needs more than this, so the kernels get no size to
  // check.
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

template <class R, bool backward>
SmallTransform::Function SmallTransform::choose(int32_t kind) {
  const dft_node& n = *node_;
  // The functions for one line pass on bare pointers without strides or a count, so all four must
  // be one.
  const bool one = n.rank == 1 && n.howmany == 1 && n.in_stride == 1 && n.out_stride == 1;
  if (kind == OZR_FFT_COMPLEX && one && line_plan<R>(node_).needs_no_work()) return one_line<R, backward>;
  if (kind == OZR_FFT_REAL && one && real_plan<R>(node_).needs_no_work()) return one_real_line<R, backward>;
  // A single packed line takes its need from the real plan, too.
  const int64_t work = !one                      ? n.thread_work_bytes
                       : kind == OZR_FFT_COMPLEX ? line_plan<R>(node_).one_line_work_bytes()
                                                 : real_plan<R>(node_).one_line_work_bytes();
  if (work > most_work) return nullptr;
  // A 64 by 128 grid of doubles has 8192 * 16 = 131072 bytes and still passes; howmany doesn't
  // count here.
  if (n.rank > 1 && n.size_prod * int64_t{sizeof(std::complex<R>)} > largest_grid) return nullptr;
  if (kind == OZR_FFT_REAL) return any<R, backward, OZR_FFT_REAL>;
  if (kind == OZR_FFT_PACKED) return any<R, backward, OZR_FFT_PACKED>;
  return any<R, backward, OZR_FFT_COMPLEX>;
}

SmallTransform SmallTransform::of(dft_node* node, int32_t kind, bool backward) {
  SmallTransform t;
  t.node_ = node;
  // The function stays null, which makes the result test false; it must not be called then.
  if (node->thread_limit > 1) return t;
  if (node->precision == double_precision)
    t.function_ = backward ? t.choose<double, true>(kind) : t.choose<double, false>(kind);
  else t.function_ = backward ? t.choose<float, true>(kind) : t.choose<float, false>(kind);
  return t;
}

}  // namespace ozr::fft
