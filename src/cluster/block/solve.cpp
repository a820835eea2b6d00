// The block kernel's solve: every rank gets the right sides and keeps its own rows, goes up the levels and down again,
// and rank 0 collects the solution.
#include "common/road.h"
#include "core/cluster/levels.h"
#include "core/cluster/threaded/block.h"
#include "ozr/cluster.h"

namespace ozr::cluster {
namespace {

using solver::Stage;

template <class I, class T, class Arguments>
int solve_on(const Comm& comm, const Arguments& a) {
  OZR_ROAD("cluster.solve.block");
  Distribution<I> tables{a.panel_dist, a.tree_node_ranks, comm.size(), *a.leaves};
  // Only rank 0 receives into this, but all ranks take it and agree, so that rank 1 doesn't send
  // to a rank that has given up.
  const WorkArray<I> received(tables.panel_dist_size() + tables.tree_node_ranks_size());
  if (!comm.agree_on_success(static_cast<bool>(received))) return OZR_SOLVER_NO_MEMORY;
  // Rank 0 gets the tables from rank 1, the others use those in their arguments. A single rank has
  // nobody to ask and uses its own as well.
  if (comm.size() > 1 && comm.rank() <= 1) {
    if (comm.root())
      tables = {received.data(), received.data() + tables.panel_dist_size(), tables.ranks, tables.leaves};
    // Both ranks run the same two moves in the same order, one receiving and the other sending;
    // each table has its tag.
    const auto move = [&](const I* table, int64_t size, int tag) {
      comm.root() ? comm.receive(table, size, 1, tag) : comm.send(table, size, 0, tag);
    };
    move(tables.panel_dist, tables.panel_dist_size(), 17);
    move(tables.tree_node_ranks, tables.tree_node_ranks_size(), 18);
  }

  const solver::Method method = solver::threaded::method_of_words<T>(*a.unsymmetric, *a.factor_kind,
                                                                     *a.diagonal_pivots != 0, *a.conjugation_sign);
  // Off rank 0 the arrays hold only the rank's pieces, and the record tells where these belong.
  const Share<I, T> share(solver::threaded::view_in<I, T>(a, method, a.pivots, a.column_pivots), tables, comm.rank(),
                          a.tree_ranges, comm.root() ? nullptr : a.rank_record);
  const solver::Columns<T> x{a.x, *a.nrhs, share.view().order()};
  // A stage that wasn't asked for gets an empty range: a call for the forward stage alone gives
  // all panels to it and none to the other two.
  const auto panels = [&](Stage stage) {
    return Range{0, runs(static_cast<Stage>(*a.stage), stage) ? *a.supernode_count : 0};
  };
  // Sends all right sides in one message, which works because the distance between columns equals
  // the order. It overwrites x on the other ranks.
  comm.broadcast(x.x, x.ld * x.count);
  return LevelSolve<I, T>(share, method, static_cast<solver::Op>(*a.transpose), x)
      .solve(comm, {panels(Stage::forward), panels(Stage::diagonal), panels(Stage::backward)});
}

template <template <class, class> class Arguments, class I, class T>
I solve(const Arguments<I, T>& a) {
  const std::optional<Comm> comm = Comm::of_caller(a.comm);
  return *a.status = comm ? solve_on<I, T>(*comm, a) : OZR_CLUSTER_NO_MPI;
}

}  // namespace

using threaded::SolveOne, threaded::SolveMany, threaded::SolveOneVbsr, threaded::SolveManyVbsr;
#define EXPORT_ONE(result, name, body, ...) OZR_EXPORT_DRIVER(result, name, cluster::body, __VA_ARGS__)
#define EXPORT(b, I, R) OZR_CQBX_REAL_AND_COMPLEX(OZR_CQBX_SOLVE_DRIVERS, EXPORT_ONE, b, I, R)
OZR_FOR_SOLVER(EXPORT)

}  // namespace ozr::cluster
