// The factorization driver of the record engines: by list, by the tree, or out of core by chunks.
#include "common/work.h"
#include "core/service/service.h"
#include "solver/factor/by_chunks.h"
#include "solver/factor/by_tree.h"
#include "solver/record/call.h"
#include "solver/record/export.h"
#include "solver/small_work.h"

namespace ozr::solver::record {
namespace {

// A supernode of width w needs w * w values: widths 2, 3, 1 give the starts 0, 4, 13, 14, and the
// last of them is the size to reserve. False without memory.
template <class I, class T>
bool take_inverse_blocks(SolverData<I>& data) {
  RecordFactor& own = *data.record.factor;
  const Layout<I> layout = data.layout();
  if (!own.inverse_block_start.at_least(data, layout.supernode_count + 1)) return false;
  int64_t* const start = own.inverse_block_start.data();
  start[0] = 0;
  for (int64_t k = 0; k < layout.supernode_count; ++k) start[k + 1] = start[k] + layout.width(k) * layout.width(k);
  return own.inverse_blocks.at_least<T>(data, start[layout.supernode_count]);
}

// These two give false without memory.
template <class I, class T>
bool run_by_tree(const SolverData<I>& data, Factorization<I, T>& job, int64_t threads) {
  const WorkArray<int64_t> children(data.supernode_count);
  const WorkArray<I> order(data.supernode_count);
  if (!children || !order) return false;
  // The schedule holds bare pointers to the two work arrays, so they have to live until
  // factor_by_tree returns.
  const TreeSchedule<I> tree{data.tree_words.data(), data.domains, data.super_parent.data(), children.data(),
                             order.data()};
  factor_by_tree(job, tree, threads);
  return true;
}

template <class I, class T>
bool run_by_chunks(SolverData<I>& data, Factorization<I, T>& job, int64_t threads) {
  OZR_ROAD("solver.record.chunks");
  PanelBuffers<I, T> buffers;
  // The only way to false, and it comes before any panel is factored.
  if (!buffers.take(data, data.l_size())) return false;
  const PanelStore<I, T> store(*data.record.factor, data.method(), data.layout());
  factor_by_chunks(job, data.supernode_order.data(), schur_option_of<I, T>(data), store, buffers.room(), buffers.size,
                   threads);
  return true;
}

template <class I, class T>
int factor(SolverData<I>& data) {
  OZR_ROAD("solver.record.factor");
  if (data.message_level == 1)
    ozr_serv_printf_s("Memory allocated on phase %3d \t%4.4lf MB\n", OZR_SOLVER_FACTOR, data.mem_allocated / 1048576.0);
  // Has to come before factor_of below, which puts the addresses of these arrays into the view;
  // taking them later could leave it with old ones.
  if (!is_complex<T> && data.settings.inverted_blocks && !take_inverse_blocks<I, T>(data)) return OZR_SOLVER_NO_MEMORY;

  const int64_t threads = std::max<I>(data.nthreads, 1);
  const int64_t work_size = factor_work_size<T>(data.method(), data.widest, data.tallest);
  // One array serves all threads, with work_size values for each; the index maps likewise have
  // block_count entries per thread. So 4 threads with 1000 values each take 4000.
  const SmallWork<T, 4096> thread_work(threads * work_size);
  const SmallWork<int64_t, 512> index_maps(threads * data.block_count);
  const SmallWork<I, 256> ready(data.supernode_count);
  Array<T> blocks;
  // Only bsr storage fills `blocks`. Otherwise it stays empty, and the job below gets the values
  // as they are. The job keeps a pointer into it, so it must last as long as the factorization.
  if (!thread_work || !index_maps || !ready || (data.storage == Storage::bsr && !data.values_in_blocks(blocks)))
    return OZR_SOLVER_NO_MEMORY;

  std::fill_n(ready.data(), data.supernode_count, 0);
  FactorJob<I, T> job = factor_job_of<T>(
      data, data.method(), blocks ? blocks.data() : data.factor->values.template as<T>(), data.factor->tolerance);
  job.factor = factor_of<T>(data);
  job.ready = ready.data();
  job.threads = threads;
  job.work = {index_maps.data(), thread_work.data()};
  job.work_size = work_size;
  job.prints = data.message_level != 0;
  job.factor_diagonal = static_cast<T*>(data.record.pivots);
  // The carried sweep works in the working copy, so the right sides must have been gathered there
  // before this call.
  if (data.record.carries_right_side) {
    OZR_ROAD("solver.record.carried");
    job.x = working_copy<T>(data).x;
    job.op = operator_of(data);
  }
  Factorization<I, T> shared(job);
  bool had_memory = true;
  // Out of core takes precedence over the choice of engine. The tree road is given neither the
  // supernode order nor the Schur option.
  if (data.settings.out_of_core) had_memory = run_by_chunks(data, shared, threads);
  else if (data.settings.engine == OZR_SOLVER_ENGINE_TREE) had_memory = run_by_tree(data, shared, threads);
  else factor_by_list(shared, data.supernode_order.data(), schur_option_of<I, T>(data), threads);
  // Leaves before the parameters are written, so they keep what they held before the call.
  if (!had_memory) return OZR_SOLVER_NO_MEMORY;

  PivotCounts& counts = data.factor->counts;
  // A positive error means that the matrix is not definite, and the pivot it stopped at is counted
  // with the replaced ones: error 7 after 2 replaced pivots reports 3. Zero and negative errors
  // are returned unchanged.
  const I error = shared.finish(counts);
  const bool not_definite = error > 0;
  data.parameters[OZR_SOLVER_REPLACED_PIVOTS] = counts.replaced + not_definite;
  data.parameters[OZR_SOLVER_POSITIVE] = counts.positive;
  data.parameters[OZR_SOLVER_NEGATIVE] = counts.negative;
  return not_definite ? int{OZR_SOLVER_NOT_DEFINITE} : static_cast<int>(error);
}

}  // namespace

#define EXPORT(b, I, R) OZR_EXPORT_RECORD(ozr_qbx_##b##qbx_fct_omp_driver, factor, I, R)
OZR_FOR_SOLVER(EXPORT)

}  // namespace ozr::solver::record
