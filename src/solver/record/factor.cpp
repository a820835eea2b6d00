// The factorization driver of the record engine. A first pass factors all but the Schur complement and hands that out;
// a second one may factor it. Out of core a pass goes chunk by chunk; in core it is one chunk that needs no moving.
#include "common/work.h"
#include "core/service/service.h"
#include "core/solver/record/services.h"
#include "solver/record/chunks.h"
#include "solver/record/export.h"
#include "solver/record/schur.h"

namespace ozr::solver::record {
namespace {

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

template <class I, class T>
class Passes {
  using Worker = typename Factorization<I, T>::Worker;

 public:
  // `lists` has room for two numbers a supernode.
  Passes(const SolverData<I>& data, Factorization<I, T>& job, I* lists)
      : data_(data), job_(job), targets_(lists), batch_room_(lists + data.supernode_count) {}

  void run(Team team) {
    Worker worker(job_, team.rank);
    const int64_t count = data_.supernode_count;
    const Range schur{schur_first_, count - schur_first_};
    pass(team, worker, {.targets = {0, count}, .sources = {0, schur_first_}, .resumed = false});
    if (data_.settings.schur == OZR_SOLVER_SCHUR_FACTORED && !schur.empty())
      pass(team, worker, {.targets = schur, .sources = schur, .resumed = true});
  }

 private:
  struct Pass {
    Range targets, sources;
    bool resumed;  // the panels have their values from the first pass
  };

  // After a failure the steps do nothing, but all threads still come to every barrier.
  void pass(Team team, Worker& worker, const Pass& pass) {
    if (!data_.settings.out_of_core) return factor_chunk(team, worker, pass, pass.targets);
    chunks_.ascending(pass.targets, [&](Range chunk) {
      if (team.master()) job_.factor = chunks_.window(chunk);
      if (pass.resumed) use_file([&] { return chunks_.read(team, chunk); });
      update_from_file(team, worker, pass, chunk);
      factor_chunk(team, worker, pass, chunk);
      team.barrier();
      use_file([&] { return chunks_.write(team, chunk); });
      team.barrier();
    });
  }

  void update_from_file(Team team, Worker& worker, const Pass& pass, Range chunk) {
    const int64_t end = std::min(chunk.first, pass.sources.end());
    alone(team, [&] { list_waiting_targets(chunk, {pass.sources.first, end - pass.sources.first}); });
    if (!pass.resumed) deal(listed_, [&](int64_t k) { worker.load(k, job_.factor.panel(k)); });
    for (int64_t next = pass.sources.first;;) {
      alone(team, [&] {
        chunks_.drop(batch_);
        batch_ = chunks_.next_batch({next, end - next}, batch_room_);
      });
      if (batch_.empty()) return;
      const Range sources{next, batch_.back() + 1 - next};
      next = sources.end();
      deal(batch_, [&](int64_t k) { use_file([&] { return chunks_.fetch(k); }); });
      alone(team, [] {});
      deal(listed_, [&](int64_t k) {
        worker.update(k, job_.factor.panel(k), sources, [&](int64_t source) { return chunks_.source(source); });
      });
    }
  }

  void factor_chunk(Team team, Worker& worker, const Pass& pass, Range chunk) {
    alone(team, [&] { list_targets(chunk, team.size); });
    const Range sources{chunk.first, pass.sources.end() - chunk.first};
    deal(listed_, [&](int64_t k) {
      const Panel<I, T> panel = job_.factor.panel(k);
      if (!pass.resumed && !waits_for_file(k, chunk)) worker.load(k, panel);
      worker.update(k, panel, sources);
      if (k < pass.sources.end()) factor(worker, k, panel);
      else if (!job_.failed()) schur_.store(panel);
      if (!pass.resumed) worker.count(panel);
    });
  }

  void factor(Worker& worker, int64_t k, const Panel<I, T>& panel) {
    worker.factor(k, panel);
    if constexpr (!is_complex<T>)
      if (panel.inverse && !job_.failed()) invert_block(job_.method(), panel, panel.inverse);
  }

  bool waits_for_file(int64_t k, Range chunk) const {
    const Range entries = updates_.entries(k);
    return !entries.empty() && updates_.source(entries.first) < chunk.first;
  }

  void list_waiting_targets(Range chunk, Range sources) {
    I* next = targets_;
    for (int64_t k = chunk.first; k < chunk.end(); ++k) {
      if (!waits_for_file(k, chunk)) continue;
      *next++ = k;
      const Range entries = updates_.entries(k);
      for (int64_t e = entries.first; e < entries.end(); ++e)
        if (sources.has(updates_.source(e))) chunks_.want(updates_.source(e));
    }
    listed_ = {targets_, next};
  }

  // A team takes long paths first; one thread does best in the order of memory.
  void list_targets(Range chunk, int threads) {
    I* next = targets_;
    for (int64_t place = 0; place < data_.supernode_count; ++place)
      if (const int64_t k = threads > 1 ? std::abs(data_.supernode_order[place]) - 1 : place; chunk.has(k)) *next++ = k;
    listed_ = {targets_, next};
  }

  template <class Transfer>
  void use_file(Transfer transfer) {
    if (!job_.failed() && !transfer()) job_.fail(OZR_SOLVER_FILE_ERROR);
  }

  // One thread works while the others wait. This also ends a deal and makes ready for the next.
  template <class Work>
  void alone(Team team, Work work) {
    team.barrier();
    if (team.master()) {
      next_ = 0;
      work();
    }
    team.barrier();
  }

  template <class Work>
  void deal(std::span<I> supernodes, Work work) {
    for (size_t place; (place = next_.fetch_add(1, std::memory_order_relaxed)) < supernodes.size();)
      work(supernodes[place]);
  }

  const SolverData<I>& data_;
  Factorization<I, T>& job_;
  const UpdateLists<I> updates_ = data_.updates();
  const int64_t schur_first_ = first_schur_supernode(data_);
  const Chunks<I, T> chunks_{data_};
  const SchurStore<I, T> schur_{data_};
  I *const targets_, *const batch_room_;
  std::span<I> listed_, batch_;
  alignas(64) std::atomic<size_t> next_{0};
};

template <class I, class T>
int factor(SolverData<I>& data) {
  OZR_ROAD("solver.record.factor");
  if (data.settings.out_of_core) OZR_ROAD("solver.record.factor.chunks");
  if (data.storage == Storage::vbsr) OZR_ROAD("solver.factor.vbsr");
  if (data.message_level == 1)
    ozr_serv_printf_s("Memory allocated on phase %3d \t%4.4lf MB\n", OZR_SOLVER_FACTOR, data.mem_allocated / 1048576.0);
  if (!is_complex<T> && data.settings.inverted_blocks && !take_inverse_blocks<I, T>(data)) return OZR_SOLVER_NO_MEMORY;

  const int64_t threads = std::max<I>(data.nthreads, 1);
  const int64_t work_size = factor_work_size<T>(data.method(), data.widest, data.tallest);
  const WorkArray<T> thread_work(threads * work_size);
  const WorkArray<int64_t> index_maps(threads * data.block_count);
  const WorkArray<I> supernode_state(data.supernode_count), lists(2 * int64_t{data.supernode_count});
  if (!thread_work || !index_maps || !supernode_state || !lists) return OZR_SOLVER_NO_MEMORY;

  std::fill_n(supernode_state.data(), data.supernode_count, 0);
  Factorization<I, T> job(data, data.method(), data.factor->values.template as<T>(), data.factor->tolerance,
                          supernode_state.data(), {index_maps.data(), thread_work.data()}, work_size,
                          data.message_level != 0);
  job.factor = factor_of<T>(data);
  Passes<I, T> passes(data, job, lists.data());
  run_team(threads, [&](Team team) { passes.run(team); });

  PivotCounts& counts = data.factor->counts;
  const I error = job.finish(counts);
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
