// The four-step plan of a long complex line, and the serial kernels of its phases.
#include <new>

#include "common/vectors.h"
#include "core/fft/commit.h"
#include "core/fft/grid.h"
#include "core/fft/kernels.h"
#include "core/fft/plans.h"

namespace ozr::fft {
namespace {

// A node for the rows or the columns: their line functions run on it. It scales nothing.
template <class R>
Node step_node(Node top, int64_t length, bool side_by_side) {
  const dft_dimension line{length, 1, 1, {}};
  Node node = nullptr;
  if (ozr_dft_fxtr_create_node(&node, top->precision, complex_domain, 1, &line, top->ext_memory) != 0) return nullptr;
  node->length = length;
  node->line_plan = LinePlan<R>::create(length, {.neighbours = true, .fill_lanes = side_by_side}).release();
  scale<R>(node, false) = scale<R>(node, true) = 1;
  if (make_plans<R>(node, false) == 0) return node;
  free_node(node);
  return nullptr;
}

// Nonzero for a length that is no product, and when memory is short.
template <class R>
int32_t init_four_step(Node node) {
  const Sharing sharing{.threads = node->thread_limit, .rows_one_by_one = node->placement == in_place};
  if (!node->line_plan) node->line_plan = LinePlan<R>::create(node->length, sharing).release();
  if (!node->line_plan) return 1;
  const LinePlan<R>& line = line_plan<R>(node);
  if (!line.has_matrix()) return 1;
  auto* plan = new (std::nothrow) dft_fourstep_plan{};
  if (!plan) return 1;
  node->fourstep_plan = plan;
  plan->fs_len_a = line.rows();
  plan->fs_len_b = line.columns();
  plan->fs_ld = line.row_step();
  plan->fs_node_1 = step_node<R>(node, plan->fs_len_a, false);
  plan->fs_node_2 = step_node<R>(node, plan->fs_len_b, node->placement != in_place);
  if (!plan->fs_node_1 || !plan->fs_node_2) return 1;
  plan->fs_node_1->step_work_bytes = line.column_work_bytes();
  plan->fs_node_2->step_work_bytes = line_plan<R>(plan->fs_node_2).work_bytes();
  // Out of place the output serves as work area: less to keep in the cache, and rows are transformed side by side.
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
  const auto out = !to ? in : plan->fs_mode == 0 ? complex_lines(to, plan->fs_ld, 1) : complex_lines(to, 1, a);
  line_plan<R>(node).transform_columns(in, out, start, count, backward, backward, work);
  return 0;
}

// Rows inside the data: element b of a row lies b * A further on, where its result belongs.
template <class R>
int32_t four_step_rows(Complex<R>* data, int64_t a, int64_t, int64_t, Line line, int64_t count, Node node, void* work,
                       R factor) {
  const auto rows = complex_lines(data, a, 1);
  line_plan<R>(node).transform(rows, rows, count, line == complex_kernel<R>(node, true), factor, work);
  return 0;
}

// The columns are in other threads' caches, and whole vectors keep more of their lines under way than single numbers.
template <int bytes, class R>
void scatter_squares(int64_t n, int64_t rows, const Complex<R>* from, int64_t step, Complex<R>* to, int64_t to_stride) {
  constexpr int side = bytes / sizeof(Complex<R>);
  for (int64_t next_j = 0; next_j < n; next_j += side)
    for (int64_t next_r = 0; next_r < rows; next_r += side) {
      const int64_t j = std::min(next_j, n - side), r = std::min(next_r, rows - side);  // the last ones overlap
      simd::Vector<R, bytes> square[side];
#pragma GCC unroll 8
      for (int i = 0; i < side; ++i)
        square[i] = vector_at<bytes>(reinterpret_cast<const R*>(from + (r + i) * step + j));
      simd::transpose(square);
#pragma GCC unroll 8
      for (int i = 0; i < side; ++i) vector_at<bytes>(reinterpret_cast<R*>(to + (j + i) * to_stride + r)) = square[i];
    }
}

// Copies rows of n elements to columns.
template <class R>
void scatter(int64_t n, int64_t rows, const Complex<R>* from, int64_t step, Complex<R>* to, int64_t to_stride,
             int64_t to_step) {
  if (to_step == 1 && std::min(n, rows) >= lanes<R>() / 2)
    return with_vectors([=]<int bytes> { scatter_squares<bytes>(n, rows, from, step, to, to_stride); });
  for (int64_t j = 0; j < n; ++j)
    for (int64_t r = 0; r < rows; ++r) to[j * to_stride + r * to_step] = from[r * step + j];
}

template <class R>
void scale_strided(Step n, const R* factor, Complex<R>* x, Step stride) {
  if (const int64_t step = *stride; step != 1) {
    for (int64_t i = 0; i < *n; ++i) x[i * step] *= *factor;
    return;
  }
  with_vectors([values = reals(x), length = 2 * *n, by = *factor]<int> {
    for (int64_t i = 0; i < length; ++i) values[i] *= by;
  });
}

}  // namespace

OZR_FFT_EXPORT(OZR_FFT_FOUR_STEP_KERNELS)

extern "C" int32_t ozr_dft_xz_init_data_1d_via_2d(dft_node* node, dft_node*) { return init_four_step<double>(node); }
extern "C" int32_t ozr_dft_xc_init_data_1d_via_2d(dft_node* node, dft_node*) { return init_four_step<float>(node); }

}  // namespace ozr::fft
