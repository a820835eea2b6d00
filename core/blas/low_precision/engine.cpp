// The routines behind gemm_kernel_info and gemm_buffer_info for strips of small elements.
#include "core/blas/low_precision/panels.h"
#include "core/blas/packed/sizes.h"

namespace ozr::core {
namespace {

using namespace ozr::blas;

// Supplies the kernels and buffer layout that drivers of packed panels call through
// gemm_kernel_info and gemm_buffer_info. The map is made first, initialize_kernel_info installs
// the static functions along with it, and initialize_buffers describes the memory for packed
// blocks. Matrices and views count depth in elements of the matrix, while the kernels count steps
// of 32-bit strip elements; strip_steps converts at each call. C is handled as Panel, whatever its
// declared type.
template <class F>
struct LowEngine {
  using Panel = typename F::Panel;
  using Matrix = const blas_matrix*;
  using Ctxt = const gemm_call_ctxt<Panel>*;

  static Panel* elements(Matrix m) { return reinterpret_cast<Panel*>(m->data); }
  static Target<Panel> target(Matrix c) { return {elements(c), c->ld}; }
  // Here `a` is op(A), so its columns are the depth; for op(B) below, its rows are.
  static Small<F, typename F::A> rows(Matrix a) { return {Lines<typename F::A>::of_a(*a), true, a->cols}; }
  static Small<F, typename F::B> columns(Matrix b) { return {Lines<typename F::B>::of_b(*b), false, b->rows}; }

  static void scale_c(Matrix c, const Panel* beta) { scale(c->rows, c->cols, *beta, target(c)); }
  static void pack_a(Matrix source, Matrix packed, const Panel*, const int64_t*) {
    pack_small<F>(Lines<typename F::A>::of_a(*source), true, source->rows, source->cols, elements(packed));
  }
  // The lines of B's strips are columns, hence columns first and depth second, the reverse of the
  // view's order.
  static void pack_b(Matrix source, Matrix packed, const Panel*, const int64_t*) {
    pack_small<F>(Lines<typename F::B>::of_b(*source), false, source->cols, source->rows, elements(packed));
  }
  static void packed_kernel(const Panel* alpha, Matrix a, Matrix b, const Panel* beta, Matrix c) {
    // The product below can only overwrite or add, so any other beta is applied to C beforehand.
    if (*beta != Panel(0) && *beta != Panel(1)) scale_c(c, beta);
    // The view of a packed block holds its depth in `rows`, unlike the view of A in place, where
    // `plain` reads `cols`.
    packed_product(c->rows, c->cols, strip_steps<F>(a->rows), *alpha, elements(a), elements(b), *beta != Panel(0),
                   target(c));
  }
  static void plain(Ctxt x, Matrix a, Matrix b, Matrix c) {
    multiply(c->rows, c->cols, strip_steps<F>(a->cols), x->alpha, rows(a), columns(b), x->beta, target(c));
  }
  static void whole(Ctxt x, Matrix a, Matrix b, Matrix c, const gemm_buffer_info* shared,
                    const gemm_kernel_info<Panel>*) {
    // Without shared buffers there is no packed A, and both operands are read in place.
    if (!shared) return plain(x, a, b, c);
    // From here on A comes from shared->packed_a and `a` is not read. The block depth equals the
    // full number of steps, so the depth is not divided again; shared->base serves as working
    // memory.
    const int64_t steps = strip_steps<F>(shared->packed_a.rows);
    multiply_in(Blocks{blocks<Panel>().rows, widest_panel<Panel>(), steps}, reinterpret_cast<Panel*>(shared->base),
                c->rows, c->cols, steps, x->alpha, Packed<Panel>{elements(&shared->packed_a)}, columns(b), x->beta,
                target(c));
  }

  // `map` may point into *info, as LowPrecision::kernels passes it. The braced value is complete
  // before it is assigned, so the map is read in time; clearing *info first would lose it.
  static void initialize_kernel_info(const gemm_kernel_map* map, gemm_kernel_info<Panel>* info) {
    *info = {{}, scale_c, pack_a, pack_b, nullptr, packed_kernel, nullptr, whole, plain, F::routine, nullptr, *map};
  }
  static void map_thread_to_kernel(const gemm_thread_opts* opts, gemm_kernel_map* map) {
    ozr_blas_sgemm_map_thread_to_kernel(opts, map);  // floats have strips of the same shape
    // Set after the float routine has filled the map: 4 for s8u8s32, 2 for s16s16s32 and 1 for
    // bf16bf16f32.
    map->ku = LowPrecision<F>::depth_a_step;
  }

  // The row index is ignored, so this holds for j at the start of a strip. With 256 rows of
  // s8u8s32 and j = 8, the offset is 8 * 64 * 4 = 2048 bytes.
  static char* strip_start(int64_t, int64_t j, const blas_matrix* m) {
    return m->data + j * strip_steps<F>(m->rows) * sizeof(Panel);
  }
  // Memory as floats need it; what differs is that the depth counts several integers to an element.
  static void initialize_buffers(Matrix a, Matrix b, const gemm_kernel_map* map, gemm_buffer_info* r) {
    ozr_blas_sgemm_initialize_buffers(a, b, map, r);
    constexpr int64_t joined = LowPrecision<F>::depth_a_step;
    // A float depth of 256 becomes 1024 for s8u8s32 in the same memory, as four of its integers
    // fill one 4-byte element. The views below must grow by the same factor, or strip_start would
    // find too few steps.
    r->kb *= joined;
    for (blas_matrix* view : {&r->packed_a, &r->packed_b}) {
      view->rows *= joined;
      view->accessor = strip_start;
    }
  }
};

}  // namespace
}  // namespace ozr::core

// Gives each family's templates plain C names, through which LowEngineSetup and EngineSetup reach
// them.
#define DEFINE(f)                                                                                               \
  extern "C" {                                                                                                  \
  void ozr_blas_gemm_##f##_map_thread_to_kernel(const ozr::blas::gemm_thread_opts* opts,                        \
                                                ozr::blas::gemm_kernel_map* map) {                              \
    ozr::core::LowEngine<ozr::blas::f>::map_thread_to_kernel(opts, map);                                        \
  }                                                                                                             \
  void ozr_blas_gemm_##f##_initialize_kernel_info(const ozr::blas::gemm_kernel_map* map,                        \
                                                  ozr::blas::gemm_kernel_info<ozr::blas::f::Panel>* info) {     \
    ozr::core::LowEngine<ozr::blas::f>::initialize_kernel_info(map, info);                                      \
  }                                                                                                             \
  void ozr_blas_gemm_##f##_initialize_buffers(const ozr::blas::blas_matrix* a, const ozr::blas::blas_matrix* b, \
                                              const ozr::blas::gemm_kernel_map* map,                            \
                                              ozr::blas::gemm_buffer_info* record) {                            \
    ozr::core::LowEngine<ozr::blas::f>::initialize_buffers(a, b, map, record);                                  \
  }                                                                                                             \
  size_t ozr_blas_gemm_##f##_pack_get_size(ozr_letter which, ozr_in m, ozr_in n, ozr_in k) {                    \
    return ozr::core::packed_bytes<ozr::blas::LowPrecision<ozr::blas::f>>(which, *m, *n, *k);                   \
  }                                                                                                             \
  }
OZR_FOR_LOW_PRECISION(DEFINE)
