// The record kernel's factorization: the values go to the ranks that own their panels, and these go up the levels.
// A Schur complement takes all updates, is sent to rank 0, and only then is factored, if at all.
#include <optional>

#include "cluster/record/held_rows.h"
#include "common/road.h"
#include "core/cluster/levels.h"
#include "core/cluster/threaded/record.h"
#include "solver/factor/schur.h"
#include "solver/record/call.h"
#include "solver/record/export.h"

namespace ozr::cluster::record {
namespace {

using solver::Panel, solver::SolverData;

// Visits the rank's own panels level by level from 0 up, and by rising number within a level.
template <class I, class T, class Visit>
void for_own_panels(const Share<I, T>& share, Visit visit) {
  for (int level = 0; level < share.levels(); ++level)
    for (int64_t k = share.run(level).first; k < share.run(level).end(); ++k) visit(level, k);
}

// Out of core the values stay in `a2l_values`, and the factorization loads each chunk from there.
template <class I, class T>
int copy_values(SolverData<I>& data) {
  OZR_ROAD("cluster.record.values");
  RankRecord<I>& own = *data.on_rank;
  const T* const stored = own.local_values.template as<T>();
  HeldRows<I, T> rows(data);
  // The memory is agreed on first; `||` keeps every rank out of `bring` if one of them has none.
  if (!own.comm.agree_on_success(own.a2l_values.template at_least<T>(data, rows.size())) ||
      !rows.bring(
          stored, [&](I, int64_t entry) { return stored[entry]; }, own.a2l_values.template as<T>()))
    return OZR_SOLVER_NO_MEMORY;

  // Serves only to size the factor. The values are loaded through a second share, made after
  // take_factor has run.
  const Share<I, T> sizes = share_of<T>(data);
  const bool in_core = !data.settings.out_of_core;
  if (!own.comm.agree_on_success(
          data.template take_factor<T>(in_core ? sizes.l_size() : 0, in_core ? sizes.u_size() : 0)))
    return OZR_SOLVER_NO_MEMORY;
  if (!in_core) return OZR_SOLVER_SUCCESS;
  const Share<I, T> share = share_of<T>(data);
  for_own_panels(share, [&](int level, int64_t k) {
    solver::load(data.method(), share.view(), k, value_map_of(data), own.a2l_values.template as<T>(),
                 share.panel(share.own(level), k));
  });
  // In core the panels hold the values now, so this copy can go. Out of core the function has
  // returned above, since the factorization still reads it.
  own.a2l_values.release();
  return OZR_SOLVER_SUCCESS;
}

// One factorization on one rank. It keeps references to the record and its communicator, so both
// must outlive it, and copy_values must have run before.
template <class I, class T>
class Driver {
 public:
  explicit Driver(SolverData<I>& data)
      : data_(data),
        comm_(data.on_rank->comm),
        share_(share_of<T>(data)),
        top_(share_.levels() - 1),
        first_schur_(data.first_schur_supernode()) {
    // An empty file_ means in core, and the methods below test just that.
    if (data.settings.out_of_core) file_.emplace(share_, data.record.factor->file, data.settings.memory_bytes);
  }

  int run() {
    OZR_ROAD("cluster.factor.record");
    if (data_.message_level == 1) print_memory();
    const solver::Method method = data_.method();
    const WorkArray<int64_t> index_map(data_.block_count);
    const WorkArray<T> work(solver::factor_work_size<T>(method, data_.widest, data_.tallest));
    // Counts width times list length over the own panels only, so the progress that rank 0 shows
    // is that of its own share.
    int64_t total = 0;
    for_own_panels(share_, [&](int, int64_t k) { total += share_.view().width(k) * share_.view().list(k).count; });
    solver::Progress progress(total, comm_.root() && data_.message_level, "Quorbex for Clusters: factorization phase");
    LevelFactor<I, T> levels(share_,
                             {method,
                              {.tolerance = real_t<T>(data_.factor->tolerance), .lost = real_t<T>(data_.factor->lost)},
                              data_.updates(),
                              data_.column_supernode.data(),
                              {index_map.data(), work.data()},
                              comm_.root() ? &progress : nullptr,
                              first_schur_,
                              file_ ? &*file_ : nullptr,
                              value_map_of(data_),
                              data_.on_rank->a2l_values.template as<T>()});
    const bool schur = first_schur_ < data_.supernode_count;
    // schur_panel_ holds one panel at a time, hence the widest panel times the marked rows. It is
    // taken only if there is a Schur complement.
    const bool ready = index_map && work && levels.take_buffers() &&
                       (!schur || schur_panel_.take(data_.widest * data_.marked, method.has_u()));
    if (!comm_.agree_on_success(ready)) return OZR_SOLVER_NO_MEMORY;

    // Levels go up in order, and the Schur complement is gathered after the last, when all updates
    // are in it. Factoring it comes after that, so rank 0 stores the unfactored values even if a
    // factored one is asked for.
    with_level_comms(comm_, share_, [&](const OwnedComm* members) {
      for (int level = 0; level <= top_; ++level) levels.factor(members[level], level);
      if (!schur) return;
      levels.file_failed |= !gather_schur_complement();
      if (data_.settings.schur == OZR_SOLVER_SCHUR_FACTORED) levels.factor_schur(members[top_], top_);
    });
    // A rank that gives up leaves later ones with values that mean nothing, so their pivots are asked last.
    int error = comm_.agree(levels.stopped       ? OZR_SOLVER_STOPPED
                            : levels.file_failed ? OZR_SOLVER_FILE_ERROR
                                                 : OZR_SOLVER_SUCCESS);
    if (!error) error = comm_.agree(levels.failed_block >= 0 ? OZR_SOLVER_NOT_DEFINITE : OZR_SOLVER_SUCCESS);
    progress.finish(!error);
    if (error) return error;
    publish(levels.counts);
    // give_pivots reads the diagonal from panels in memory, so it is left out when the factor is
    // in a file.
    const bool gives_pivots = schur && method.kind == solver::Kind::cholesky && !file_;
    return gives_pivots && !give_pivots() ? int{OZR_SOLVER_NO_MEMORY} : int{OZR_SOLVER_SUCCESS};
  }

 private:
  static constexpr int l_tag = 91, u_tag = 92;

  // Each rank in turn broadcasts its bytes, which puts the lines in rank order. All ranks must
  // enter, so message_level has to be the same on each. The factor 2^-20 turns 3145728 bytes into
  // 3.
  void print_memory() const {
    for (int rank = 0; rank < comm_.size(); ++rank) {
      int64_t bytes = data_.mem_allocated + data_.on_rank->pattern.mem_allocated;
      comm_.broadcast(&bytes, 1, rank);
      if (comm_.root())
        ozr_serv_printf_s("Memory allocated on phase %3d on Rank # %d\t%4.4lf MB\n", OZR_SOLVER_FACTOR, rank,
                          bytes * 0x1p-20);
    }
  }

  // The marked panels lie in the root node. False after an error of the file.
  bool gather_schur_complement() const {
    // A failed read is remembered but doesn't end the loop: the owner still sends, as rank 0 waits
    // for every panel.
    bool read = true;
    for (int owner = 0; owner < comm_.size(); ++owner) {
      const bool mine = owner == comm_.rank();
      const Range run = share_.distribution.run(owner, top_);
      // Only the owner and rank 0 go through the panels; for the others the loop is empty. The
      // lower bound skips panels of the root node that come before the Schur complement.
      for (int64_t k = std::max(run.first, first_schur_); k < run.end() && (mine || comm_.root()); ++k) {
        // In core the owner uses its panel in place. Otherwise the one buffer is used again for
        // each panel, filled from the file on the owner or by the messages on rank 0.
        const auto values = mine && !file_ ? share_.own(top_) : schur_panel_.holding({k, 1});
        if (mine && file_) read &= file_->read(values);
        const Panel<I, T> panel = share_.panel(values, k);
        // The same call sends on the owner and receives on rank 0, so order, counts and tags
        // match. Panels of rank 0 itself need no message.
        const auto move = [&](T* part, int64_t count, int tag) {
          mine ? comm_.send(part, count, 0, tag) : comm_.receive(part, count, owner, tag);
        };
        if (owner > 0) move(panel.l, share_.l_size({k, 1}), l_tag);
        if (owner > 0 && data_.method().has_u()) move(panel.u, share_.u_size({k, 1}), u_tag);
        if (comm_.root()) solver::SchurStore<I, T>(data_).store(panel);
      }
    }
    return read;
  }

  // The squares of a Cholesky factor's diagonal, by which rank 0 judges the Schur complement. False without memory.
  bool give_pivots() const {
    const WorkArray<double> pivots(data_.order);
    if (!comm_.agree_on_success(static_cast<bool>(pivots))) return false;
    // Each rank fills in only the columns of its own panels, so the zeros elsewhere let the sum
    // put the whole diagonal together.
    std::fill_n(pivots.data(), data_.order, 0.0);
    for_own_panels(share_, [&](int level, int64_t k) {
      const Panel<I, T> panel = share_.panel(share_.own(level), k);
      // Columns lie `height` apart, so the diagonal is at steps of height + 1: 0, 6, 12 for height
      // 5. An entry of 3 gives 9.
      for (int64_t j = 0; j < panel.width; ++j) pivots[panel.first + j] = std::norm(panel.l[j * (panel.height + 1)]);
    });
    comm_.all_reduce(pivots.data(), pivots.data(), data_.order);
    if (comm_.root() && data_.record.pivots)
      std::copy_n(pivots.data(), data_.order, static_cast<T*>(data_.record.pivots));
    return true;
  }

  // Collective. The counts are summed, while growth takes the largest of the ranks. Cholesky
  // leaves the parameters as they are, and only a method that has no U goes on to share its column
  // pivots.
  void publish(const solver::PivotCounts& own) const {
    int64_t counts[] = {own.replaced, own.positive, own.negative};
    comm_.all_reduce(counts, counts, 3);
    data_.factor->counts = {counts[0], counts[1], counts[2], comm_.all_reduce(own.growth, Reduction::most)};
    if (data_.method().kind == solver::Kind::cholesky) return;
    data_.parameters[OZR_SOLVER_REPLACED_PIVOTS] = counts[0];
    data_.parameters[OZR_SOLVER_POSITIVE] = counts[1];
    data_.parameters[OZR_SOLVER_NEGATIVE] = counts[2];
    if (data_.method().has_u()) return;
    I* const pivots = data_.factor->column_pivots.data();
    // With SCHUR_ONLY the last `marked` columns aren't factored, so they have no pivots of their
    // own and get 0.
    if (data_.settings.schur == OZR_SOLVER_SCHUR_ONLY)
      std::fill_n(pivots + data_.order - data_.marked, data_.marked, 0);
    // The sum is right only if each entry is nonzero on at most one rank, so this must come before
    // it.
    share_.keep_own(pivots);
    comm_.all_reduce(pivots, pivots, data_.order);
  }

  // The order of these members matters: top_ is computed from share_, and file_ is built from it
  // in the constructor's body.
  SolverData<I>& data_;
  const Comm& comm_;
  const Share<I, T> share_;
  const int top_;
  const int64_t first_schur_;
  std::optional<ShareFile<I, T>> file_;
  PanelBuffer<I, T> schur_panel_;
};

template <class I, class T>
int factor(SolverData<I>& data) {
  return Driver<I, T>(data).run();
}

}  // namespace

// copy_a2l_value has to be called before fct_omp_driver, as it takes the factor's memory and puts
// in the values that the driver works on.
#define EXPORT(b, I, R)                                              \
  OZR_EXPORT_RECORD(ozr_cqbx_##b##copy_a2l_value, copy_values, I, R) \
  OZR_EXPORT_RECORD(ozr_cqbx_##b##fct_omp_driver, factor, I, R)
OZR_FOR_SOLVER(EXPORT)

}  // namespace ozr::cluster::record
