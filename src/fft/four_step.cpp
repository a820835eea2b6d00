// One long complex line over threads, as a matrix of A rows by B columns: columns first, with their twiddle factors,
// each of which then lies in one piece, in a work area or inside the data; then rows, from there to where their results
// belong.
#include "common/builds.h"
#include "core/fft/kernels.h"
#include "core/fft/threaded.h"
#include "core/service/service.h"
#include "fft/passes.h"
#include "ozr/transpose.h"

namespace ozr::fft {
namespace {

template <class R>
struct fourstep_args {
  using C = std::complex<R>;
  dft_node* node;
  dft_fourstep_plan* plan;
  bool backward;
  const C* source;
  C* destination;
  C* work_area;  // the destination itself when the transform goes on inside the data
  SharedStatus columns{};
  Meeting meeting{};

  bool inside_data() const { return plan->fs_mode != 0; }
  // The columns are in one piece before they are transformed, not only afterwards.
  bool transposed_first() const { return inside_data() && (node->placement == in_place || plan->fs_mode == -1); }
};

// The plan's own area serves one call at a time; calls beside it take their own.
void* cache_alloc(dft_fourstep_plan* plan, int64_t bytes) {
  ozr_serv_lock(&plan->fs_lock);
  const bool free = !plan->fs_cache_busy;
  plan->fs_cache_busy = 1;
  ozr_serv_unlock(&plan->fs_lock);
  return free ? plan->fs_cache : take_buffer(bytes, 64);
}
void cache_free(dft_fourstep_plan* plan, void* area) {
  if (area != plan->fs_cache) return give_back_buffer(area);
  ozr_serv_lock(&plan->fs_lock);
  plan->fs_cache_busy = 0;
  ozr_serv_unlock(&plan->fs_lock);
}

template <class R>
int32_t transform_columns(const fourstep_args<R>& a, Range r, void* buffer) {
  const dft_fourstep_plan& plan = *a.plan;
  const int64_t column = r.first * plan.fs_len_a;
  auto* source = const_cast<std::complex<R>*>(a.source) + (a.transposed_first() ? column : r.first);
  auto* to = a.transposed_first() ? nullptr : a.work_area + column;
  return kernel::four_step_columns(a.node, plan.fs_len_a, plan.fs_len_b, source, to,
                                   complex_kernel<R>(plan.fs_node_1, a.backward), r.count, buffer, a.plan, r.first,
                                   a.backward ? -1 : 1);
}

template <class R>
int32_t transform_rows(const fourstep_args<R>& a, Range r, void* buffer) {
  dft_node* const row = a.plan->fs_node_2;
  const int64_t rows = a.plan->fs_len_a, one = 1;
  int32_t status = success;
  kernel::complex_rows_out(a.work_area + r.first, a.destination + r.first, &rows, &one, &rows, &one, &r.count,
                           complex_kernel<R>(row, a.backward), row, &status, buffer);
  return status;
}

template <class R>
int64_t step1234(int64_t thread, int64_t size, void* argument) {
  auto& a = *static_cast<fourstep_args<R>*>(argument);
  const Team team{static_cast<int>(thread), static_cast<int>(size), &a.meeting};
  constexpr int64_t unit = 128 / sizeof(std::complex<R>);
  // For both phases: once results have gone to the destination it's too late to fail.
  const int64_t bytes = std::max(a.plan->fs_node_1->step_work_bytes, a.plan->fs_node_2->step_work_bytes);
  const Temporary buffer(bytes, 4096);
  const auto phase = [&](int64_t n, auto kernel) {
    const Range piece = block_split(n, size, thread, unit);
    return piece.empty() ? success : kernel(piece, buffer.template as<void>());
  };
  a.columns.add(bytes > 0 && !buffer ? no_memory : phase(a.plan->fs_len_b, [&](Range r, void* work) {
    return transform_columns(a, r, work);
  }));
  team.barrier();
  if (a.columns != success) return a.columns;  // for all threads alike
  return phase(a.plan->fs_len_a, [&](Range r, void* work) { return transform_rows(a, r, work); });
}

// Nonzero, with nothing changed, when there is no memory for it.
template <class R>
int32_t transpose(fourstep_args<R>& a) {
  const int64_t rows = a.plan->fs_len_b, columns = a.plan->fs_len_a;
  const std::complex<R> one = 1;
  if (a.node->placement == in_place) return entry::imatcopy('C', 'T', rows, columns, one, a.destination, rows, columns);
  entry::omatcopy('C', 'T', rows, columns, one, a.source, rows, a.destination, columns);
  a.source = a.destination;
  return success;
}

template <class R, bool backward>
int32_t via_2d(const void* in, void* out, dft_node* node) {
  using C = std::complex<R>;
  OZR_ROAD("fft.four_step");
  dft_fourstep_plan* plan = node->fourstep_plan;
  fourstep_args<R> a{node, plan, backward, static_cast<const C*>(in), static_cast<C*>(out), static_cast<C*>(out)};
  const auto run = [&] {
    return static_cast<int32_t>(node->thread_methods->ttl_parallel_team(node->thread_limit, step1234<R>, &a));
  };
  if (a.transposed_first() && transpose(a) != success) return no_memory;
  if (a.inside_data()) return run();
  a.work_area = static_cast<C*>(cache_alloc(plan, plan->fs_ld * plan->fs_len_a * sizeof(C)));
  if (!a.work_area) return no_memory;
  const int32_t status = run();
  cache_free(plan, a.work_area);
  return status;
}

}  // namespace

#define EXPORT(z, R)                                                                               \
  OZR_EXPORT(int32_t, ozr_dft_##z##1d_via_2d_f, (via_2d<R, false>), const void*, void*, dft_node*) \
  OZR_EXPORT(int32_t, ozr_dft_##z##1d_via_2d_b, (via_2d<R, true>), const void*, void*, dft_node*)
EXPORT(c, float)
EXPORT(z, double)

}  // namespace ozr::fft
