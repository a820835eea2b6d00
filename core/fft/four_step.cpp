// The four-step plan of a long complex line, and the serial kernel of its columns.
#include <new>

#include "core/fft/commit.h"
#include "core/fft/grid.h"
#include "core/fft/kernels.h"
#include "core/fft/plans.h"

namespace ozr::fft {
namespace {

// A node for the rows or the columns.
template <class R>
Node step_node(Node top, int64_t length, bool neighbours) {
  const dft_dimension line{length, 1, 1, {}};
  Node node = nullptr;
  if (ozr_dft_fxtr_create_node(&node, top->precision, complex_domain, 1, &line, top->ext_memory) != 0) return nullptr;
  node->length = length;
  node->line_plan = LinePlan<R>::create(length, {.neighbours = neighbours}).release();
  scale<R>(node, false) = scale<R>(node, true) = 1;
  if (make_plans<R>(node, false) == 0) return node;
  free_node(node);
  return nullptr;
}

// Nonzero for a length that is no product, and when memory is short.
template <class R>
int32_t init_four_step(Node node) {
  if (!node->line_plan) node->line_plan = LinePlan<R>::create(node->length, {.threads = node->thread_limit}).release();
  if (!node->line_plan) return 1;
  const LinePlan<R>& line = line_plan<R>(node);
  if (!line.has_matrix()) return 1;
  auto* plan = new (std::nothrow) dft_fourstep_plan{};
  if (!plan) return 1;
  node->fourstep_plan = plan;
  plan->fs_len_a = line.rows();
  plan->fs_len_b = line.columns();
  plan->fs_ld = plan->fs_len_b;
  plan->fs_node_1 = step_node<R>(node, plan->fs_len_a, false);
  plan->fs_node_2 = step_node<R>(node, plan->fs_len_b, true);  // the rows are neighbours
  if (!plan->fs_node_1 || !plan->fs_node_2) return 1;
  for (bool backward : {false, true}) scale<R>(plan->fs_node_2, backward) = scale<R>(node, backward);
  plan->fs_node_1->step_work_bytes = line.column_work_bytes();
  plan->fs_node_2->step_work_bytes = line_plan<R>(plan->fs_node_2).work_bytes();
  // Out of place the output serves as work area, which leaves less to keep in the cache.
  if (node->placement == in_place)
    plan->fs_cache = ozr_serv_malloc(plan->fs_ld * plan->fs_len_a * sizeof(Complex<R>), 4096);
  if (plan->fs_cache) return 0;
  plan->fs_cache_busy = 1;  // nothing to lend
  plan->fs_mode = 1;
  // In place the data are then transposed first, which only a square needs no memory for.
  return node->placement == in_place && plan->fs_len_a != plan->fs_len_b ? 1 : 0;
}

template <class R>
int32_t four_step_columns(Node node, int64_t a, int64_t b, Complex<R>* source, Complex<R>* to, Line line, int64_t count,
                          void* work, dft_fourstep_plan* plan, int64_t start, int64_t) {
  const bool backward = line == complex_kernel<R>(plan->fs_node_1, true);
  const auto in = to ? complex_lines(source, b, 1) : complex_lines(source, 1, a);  // no target: columns in one piece
  const auto out = !to ? in : complex_lines(to, 1, a);
  line_plan<R>(node).transform_columns(in, out, start, count, backward, backward, work);
  return 0;
}

}  // namespace

OZR_FFT_EXPORT(OZR_FFT_FOUR_STEP_KERNELS)

extern "C" int32_t ozr_dft_xz_init_data_1d_via_2d(dft_node* node, dft_node*) { return init_four_step<double>(node); }
extern "C" int32_t ozr_dft_xc_init_data_1d_via_2d(dft_node* node, dft_node*) { return init_four_step<float>(node); }

}  // namespace ozr::fft
