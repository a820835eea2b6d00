// One long complex line over threads, as a matrix of A rows by B columns: columns first, with their twiddle factors,
// then rows, whose results go back as columns. The columns go to a work area, or they stay inside the data, each of
// them in one piece.
#include <atomic>

#include "common/builds.h"
#include "common/caches.h"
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
  C* work_area;             // the destination itself when the transform goes on inside the data
  char* buffers = nullptr;  // of all threads, if they are taken before the data change
  SharedStatus columns{};
  Meeting meeting{};

  bool inside_data() const { return plan->fs_mode != 0; }
  int64_t buffer_bytes() const {
    return (std::max(plan->fs_node_1->step_work_bytes, plan->fs_node_2->step_work_bytes) + 4095) / 4096 * 4096;
  }
  // The columns are in one piece before they are transformed, not only afterwards.
  bool transposed_first() const { return inside_data() && (node->placement == in_place || plan->fs_mode == -1); }
};

// The plan's own area serves one call at a time; calls beside it take their own.
void* cache_alloc(dft_fourstep_plan* plan, int64_t bytes) {
  const std::atomic_ref busy(plan->fs_cache_busy);
  if (busy.load(std::memory_order_relaxed) == 0) {
    ozr_serv_lock(&plan->fs_lock);
    const bool free = busy.exchange(1, std::memory_order_relaxed) == 0;
    ozr_serv_unlock(&plan->fs_lock);
    if (free) return plan->fs_cache;
  }
  return take_buffer(bytes, 64);
}
void cache_free(dft_fourstep_plan* plan, void* area) {
  if (area != plan->fs_cache) return give_back_buffer(area);
  ozr_serv_lock(&plan->fs_lock);
  std::atomic_ref(plan->fs_cache_busy).store(0, std::memory_order_relaxed);
  ozr_serv_unlock(&plan->fs_lock);
}

template <class R>
int32_t transform_columns(const fourstep_args<R>& a, Range r, void* buffer) {
  const dft_fourstep_plan& plan = *a.plan;
  const int64_t column = r.first * plan.fs_len_a;
  auto* source = const_cast<std::complex<R>*>(a.source) + (a.transposed_first() ? column : r.first);
  auto* to = a.transposed_first() ? nullptr : a.work_area + (a.inside_data() ? column : r.first);
  return kernel::four_step_columns(a.node, plan.fs_len_a, plan.fs_len_b, source, to,
                                   complex_kernel<R>(plan.fs_node_1, a.backward), r.count, buffer, a.plan, r.first,
                                   a.backward ? -1 : 1);
}

template <class R>
int32_t transform_rows(const fourstep_args<R>& a, Range r, int64_t unit, void* buffer) {
  const dft_fourstep_plan& plan = *a.plan;
  const int64_t length = plan.fs_len_b, rows = plan.fs_len_a, ld = plan.fs_ld, one = 1;
  const R factor = scale<R>(a.node, a.backward);
  const LineFunction line = complex_kernel<R>(plan.fs_node_2, a.backward);
  if (a.inside_data())
    return kernel::four_step_rows(a.destination + r.first, rows, length, ld, line, r.count, plan.fs_node_2, buffer,
                                  factor);
  int32_t status = success;
  for (int64_t row = r.first; row < r.end(); row += unit) {  // as many rows as share the results' cache lines
    const int64_t count = std::min(unit, r.end() - row);
    auto* const first = a.work_area + row * ld;
    for (int64_t i = 0; i < count; ++i) {
      auto* const at = first + i * ld;
      status |= line(at, at, plan.fs_node_2, buffer);
      if (factor != R(1)) kernel::scale_strided(&length, &factor, at, &one);
    }
    kernel::scatter(length, count, first, ld, a.destination + row, rows, 1);
  }
  return status;
}

template <class R>
int64_t step1234(int64_t thread, int64_t size, void* argument) {
  auto& a = *static_cast<fourstep_args<R>*>(argument);
  const Team team{static_cast<int>(thread), static_cast<int>(size), &a.meeting};
  constexpr int64_t unit = 128 / sizeof(std::complex<R>);
  char* const mine = a.buffers ? a.buffers + thread * a.buffer_bytes() : nullptr;
  const auto buffer_for = [mine](Range share, const dft_node* step) {
    return Temporary(mine || share.empty() ? 0 : step->step_work_bytes, 4096);
  };
  const auto data_of = [mine](const Temporary& buffer) { return mine ? mine : buffer.template as<void>(); };
  const Range columns = block_split(a.plan->fs_len_b, size, thread, unit);
  {
    const Temporary buffer = buffer_for(columns, a.plan->fs_node_1);
    if (!buffer) a.columns.add(no_memory);
    else if (!columns.empty()) a.columns.add(transform_columns(a, columns, data_of(buffer)));
  }
  // Before the threads meet: once results have gone to the destination it's too late to fail.
  const Range rows = split_by_lines(a.plan->fs_len_a, size, thread, unit, before_in_line(a.destination, unit));
  const Temporary buffer = buffer_for(rows, a.plan->fs_node_2);
  if (!buffer) a.columns.add(no_memory);
  team.barrier();
  if (a.columns != success) return a.columns;  // for all threads alike
  return rows.empty() ? success : transform_rows(a, rows, unit, data_of(buffer));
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
  const auto run = [&] {  // on no more threads than have buffers
    return static_cast<int32_t>(node->thread_methods->ttl_parallel_dynamic_team(node->thread_limit, step1234<R>, &a));
  };
  const bool changes_data = a.inside_data() && node->placement == in_place;
  const Temporary buffers(changes_data ? node->thread_limit * a.buffer_bytes() : 0, 4096);
  if (!buffers) return no_memory;
  a.buffers = buffers.template as<char>();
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
