// The entry of the ordering: reduces the caller's graph, chooses the road of the dissection, and carries order and
// range table back to the caller's vertices.
#include <bit>
#include <optional>

#include "common/road.h"
#include "common/splits.h"
#include "common/team.h"
#include "common/work.h"
#include "core/service/service.h"
#include "solver/ordering/dissection.h"

namespace ozr::solver::ordering {
namespace {

// Orders the vertices of a sparse graph by nested dissection and returns the permutation, its
// inverse and a table of position ranges. nodend makes the arrays count from 0 and runs an
// Ordering, which prunes or compresses the graph, orders what is left, and maps the result back in
// a fixed sequence: ranges are repaired, pruned vertices or groups are put back, and the inverse
// is formed. Until that last step a_.perm is scratch space. A step that returns false ends the
// run, and the caller gets the status no_memory.
constexpr int most_workers = 32;
constexpr int spread = 4;  // of a team that has so many threads for each worker, only every fourth works

template <class I>
void shift(int64_t threads, I by, std::initializer_list<std::span<I>> arrays) {
  run_team(threads, [&](Team team) {
    for (const std::span<I> array : arrays) {
      const Range range = block_split(array.size(), team.size, team.rank);
      for (I& entry : array.subspan(range.first, range.count)) entry += by;
    }
  });
}

template <class I>
bool dissect_on_team(const Dissection<I>& job, metis_ctrl& control, metis_graph& graph, Place<I> place, I threads) {
  // A request for 200 threads gives 32 workers and a team of 128, in which ranks 0, 4 and so on up
  // to 124 work; a request for 20 gives 16 workers with stride 1.
  const auto stride_of = [](int64_t size) { return size >= spread * most_workers ? spread : 1; };
  const auto workers_of = [](int64_t size) -> int {
    return std::bit_floor<uint64_t>(std::min<int64_t>(size, most_workers));
  };
  alignas(128) ozr_barrier barriers[2 * most_workers];
  std::optional<nd_task_record<I>> root;
  std::atomic<bool> failed{false};
  run_team(workers_of(threads) * stride_of(threads), [&](Team team) {
    const int workers = workers_of(team.size), stride = stride_of(team.size);
    if (workers == 1) {
      failed = !dissect<I>(job, control, graph, place, 1, 1);
      return;
    }
    if (team.master()) {
      OZR_ROAD("ordering.groups");
      root.emplace(workers);
      root->control = &control;
      root->graph = &graph;
      root->place = place;
    }
    // The other threads dereference root, so they must not go on before the master has built it.
    team.barrier();
    if (team.rank % stride == 0 && team.rank / stride < workers)
      dissect_in_group(job, barriers, team.rank / stride, *root, failed);
  });
  return !failed;
}

// One call, with all arrays counted from 0.
template <class I>
class Ordering {
 public:
  Ordering(const OrderingArguments<I>& arguments, I domains)
      : a_(arguments), n_(*a_.n), domains_(domains), job_{a_.iperm, a_.range_table, usual_imbalance} {}

  bool run() {
    const I* const options = a_.options[ordering_option::given] ? a_.options : default_ordering_options<I>;
    control_.debug = options[ordering_option::debug];
    control_.flags = options[ordering_option::flags];
    control_.separators = std::clamp<I>(options[ordering_option::separators], 1, INT32_MAX);
    const bool timed = control_.debug & ordering_flag::timings;
    const double start = timed ? ozr_serv_dsecnd() : 0;

    // Each domain has two rows of two entries. A row still at -1 was not recorded, which
    // repair_ranges and expand_groups test for.
    std::fill_n(a_.range_table, 4 * int64_t{domains_}, -1);
    if (!reduce(options[ordering_option::prune_factor]) || !allocate_workspace(control_, graph_) || !dissect())
      return false;
    repair_ranges();
    if (piperm_) append_pruned();
    if (cptr_) expand_groups();
    if (by_components()) job_.record(0, 0, n_ - 1);
    // This comes last because append_pruned and expand_groups overwrite a_.perm and change
    // a_.iperm.
    for (I v = 0; v < n_; ++v) a_.perm[a_.iperm[v]] = v;

    if (timed) {
      control_.total_seconds = ozr_serv_dsecnd() - start;
      print_timers(control_);
    }
    return true;
  }

 private:
  bool by_components() const { return control_.flags & ordering_flag::by_components; }
  I* row(I r) const { return a_.range_table + 2 * r; }

  bool reduce(I prune_factor) {
    const Pattern<I> pattern{n_, a_.xadj, a_.adjncy};
    if (prune_factor > 0) {
      piperm_ = WorkArray<I>(n_);
      return piperm_ &&
             prune_graph(graph_, pattern, piperm_.data(), static_cast<float>(0.1 * prune_factor), *a_.threads);
    }
    if (!(control_.flags & ordering_flag::compress)) return setup_graph(graph_, pattern, *a_.threads);
    cptr_ = WorkArray<I>(n_ + int64_t{1});
    cind_ = WorkArray<I>(n_);
    if (!cptr_ || !cind_ || !compress_graph(graph_, pattern, cptr_.data(), cind_.data(), *a_.threads)) return false;
    // If nothing was merged, the empty cptr_ makes run skip expand_groups. Otherwise there are
    // fewer groups than vertices, which gives a_.perm the spare entry needed there.
    if (graph_.n == n_) cptr_ = {}, cind_ = {};
    else if (2 * int64_t{graph_.n} < n_) control_.separators = std::max(control_.separators, 2);
    return true;
  }

  bool dissect() {
    control_.brief = graph_.n <= small_graph;
    if (!by_components())
      return dissect_on_team(job_, control_, graph_, {graph_.n, 0, domains_, domains_}, *a_.threads);
    if (graph_.n > 0) job_.record(0, 0, graph_.n - 1);
    return dissect_components<I>(control_, graph_, a_.iperm, job_.imbalance, graph_.n);
  }

  // Domains without vertices get empty ranges, and no empty range begins behind the last position.
  void repair_ranges() {
    I reached = 0;
    for (I r = 0; r < domains_; ++r) {
      if (row(r)[0] == -1) job_.record(r, reached + 1, reached);
      else reached = std::max({reached, row(r)[0], row(r)[1]});
    }
    // With graph_.n = 10, an unrecorded domain after positions 0 to 9 got (10, 9), which becomes
    // (9, 8): still empty, but beginning at a valid position.
    for (I r = 0; r < 2 * domains_; ++r)
      if (std::max(row(r)[0], row(r)[1]) >= graph_.n) --row(r)[0], --row(r)[1];
  }

  // With 8 of 10 vertices kept, the reduced order is the first 8 entries of a_.iperm, copied first
  // because the loop overwrites them. Vertices piperm_[8] and piperm_[9] take positions 8 and 9,
  // and the top separator's range then ends at 9.
  void append_pruned() {
    const I kept = graph_.n;
    std::copy_n(a_.iperm, kept, a_.perm);
    for (I i = 0; i < n_; ++i) a_.iperm[piperm_[i]] = i < kept ? a_.perm[i] : i;
    I* const last = row(domains_ == 1 ? 1 : domains_ + 1);
    if (last[0] > last[1]) last[0] = kept;  // an empty separator was moved down, into a domain
    last[1] = n_ - 1;
  }

  // If group 1 with one vertex comes before group 0 with two, start goes from {1, 0} to {0, 1, 3},
  // and the range 0 to 1 becomes 0 to 2. An empty range (f, f - 1) becomes (start[f], start[f] -
  // 1) and stays empty.
  void expand_groups() {
    const I groups = graph_.n;
    I* const start = a_.perm;  // first the group at each position, then where it begins; there is room for one more
    for (I c = 0; c < groups; ++c) start[a_.iperm[c]] = c;
    I position = 0;
    for (I k = 0; k < groups; ++k) {
      const I c = std::exchange(start[k], position);
      for (I j = cptr_[c]; j < cptr_[c + 1]; ++j) a_.iperm[cind_[j]] = position++;
    }
    start[groups] = position;
    for (I r = 0; r < 2 * domains_; ++r)
      if (row(r)[0] >= 0) job_.record(r, start[row(r)[0]], start[row(r)[1] + 1] - 1);
  }

  const OrderingArguments<I>& a_;
  const I n_, domains_;
  const Dissection<I> job_;
  OwnedControl control_;
  OwnedGraph graph_;
  WorkArray<I> piperm_, cptr_, cind_;
};

template <class I>
void nodend(const OrderingArguments<I>& a) {
  const size_t n = *a.n;
  const bool from_one = *a.numbering == 1;
  // Counted from 1, xadj[n] is one more than the number of entries in adjncy.
  const std::span<I> xadj(a.xadj, n + 1), adjncy(a.adjncy, a.xadj[n] - from_one);
  if (from_one) shift<I>(*a.threads, -1, {xadj, adjncy});

  // Rounding up to a power of two turns 3 into 4, and a.range_table needs four entries for each
  // domain of the rounded number.
  const I domains = std::bit_ceil<uint64_t>(std::max<I>(*a.domains, 1));
  const bool done = Ordering<I>(a, domains).run();
  if (done) *a.domains = domains;
  else *a.status = no_memory;

  if (!from_one) return;
  // The caller's graph was shifted in place, so it is restored on failure too. The results are
  // shifted only when complete, and a range entry still at -1 becomes 0.
  if (done) shift<I>(*a.threads, 1, {xadj, adjncy, {a.perm, n}, {a.iperm, n}, {a.range_table, size_t{4} * domains}});
  else shift<I>(*a.threads, 1, {xadj, adjncy});
}

}  // namespace

#define EXPORT(b, I) \
  OZR_EXPORT_DRIVER(void, ozr_qbx_##b##metis_nodend_quorbex_kxn, nodend, OrderingArguments, OZR_QBX_NODEND, I)
OZR_FOR_SOLVER_INDICES(EXPORT)

}  // namespace ozr::solver::ordering
