// What the drivers do that the entry doesn't ask of them.
#include "cluster_solver/kernels.h"
#include "core/cluster/threaded/block.h"
#include "core/cluster/threaded/input.h"
#include "core/solver/kernels/factor.h"

namespace ozr::test {
namespace {

namespace threaded = cluster::threaded;

// Calls the product, the factorisation and the solve of the cluster directly, with argument
// records filled by hand. The matrices, the vectors and, for the factorisation, the whole analysis
// come from a DirectSolver that each rank runs for itself. The factorisation leaves its results in
// a RankStore, which the solve then reads on all ranks but 0. Rank 0 judges the results by the
// residual of the original matrix.
TEST(ClusterProduct, SharesRowsOrColumns) {
  const int64_t ranks = world().size();
  // The sizes make either side the scarce one: 2 rows with 7 right sides, or 20 rows with a single
  // one.
  for (const int type : solver_types<cdouble>())
    for (const GridShape shape : {GridShape{2, 1}, {5, 4}})
      for (const int64_t nrhs : {1, 2, 7}) {
        const SparseSystem<cdouble> a = grid_system<cdouble>(type, shape);
        DirectSolver<int64_t, cdouble> s(a);
        // The second argument differs from rank to rank, while rank 0 alone checks the product,
        // with its own b. So the result has to be that of rank 0's vectors, whatever the others
        // hold.
        s.random_right_sides(nrhs, 1 + world().rank());
        // Starts at 1 so that a call that never writes its error can't pass.
        int64_t error = 1;
        threaded::product(threaded::ProductArguments<int64_t, cdouble>{
            &error, &s.n, &nrhs, &s.type, &ranks, nullptr, s.ia.data(), s.ja.data(), s.values.data(), s.b.data(),
            s.x.data(), nullptr, world_handle()});
        EXPECT_EQ(error, 0);
        // Here b is the vector that was multiplied and x the product, so they change places
        // against the check after a solve: this is the residual of A b = x.
        EXPECT_TRUE(!world().root() || a.backward_error(s.x, s.b) < 4) << type << ' ' << s.n << ' ' << nrhs;
      }
}

// With one leaf all ranks share every panel. The entries are scaled while they are loaded: by 2 on either side.
TEST(BlockDrivers, ShareALeafAndScaleTheMatrix) {
  using I = int32_t;
  // Has to come before the analysis, whose tree must have the one leaf that the arguments below
  // speak of.
  const Threads one_domain(1);
  const SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_GENERAL, {9, 8}, false);
  DirectSolver<I, double> s(a, {{OZR_SOLVER_MATCHING, -1}});
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
  // The finished analysis lends its elimination structure, its maps and its order to the cluster
  // driver, so only the numbers are computed anew.
  auto& d = *static_cast<solver::SolverData<I>*>(s.handle[1]);
  const solver::FactorView<I, double> own = d.view<double>();
  // The store merely points to these two arrays, so they have to live until the solve is done.
  solver::Array<double> l_values, u_values;
  threaded::RankStore<I, double> store;
  store.l_values = &l_values;
  store.u_values = &u_values;
  // Ones do for the column and the row of each entry because all scales are equal: whichever two
  // an index picks, the entry is multiplied by 2 * 2 = 4.
  const std::vector<I> ones(d.ja.size(), 1);
  const std::vector<double> scales(2 * a.n(), 2);
  // Scalars go in by address, so they are variables that outlive both calls. Being const, one and
  // zero can serve many fields at once.
  const I zero = 0, one = 1, two = 2, work = solver::factor_work_size<double>(d.method(), d.widest, d.tallest);
  const double tolerance = 1e-8;
  // status has no value until factor sets it. counts takes three results: the replaced, the
  // negative and the positive pivots, in this order.
  I flags[2] = {}, counts[3], status;
  // Every rank passes its own copy of the same analysis. What differs is where the panels are
  // found afterwards: the solve below takes them from own on rank 0 and from the store on the
  // others.
  threaded::factor(threaded::Factor<I, double>{.rank_store = &store,
                                               .row_start = d.ia.data(),
                                               .col_index = ones.data(),
                                               .values = d.factor->values.as<double>(),
                                               .n = &d.block_count,
                                               .supernode_count = &d.supernode_count,
                                               .supernode_index_start = own.supernode_index_start,
                                               .supernode_index = own.supernode_index,
                                               .factor_column_start = own.factor_column_start,
                                               .l_values = own.l_values,
                                               .update_work_blocks = &work,
                                               .update_list_start = d.update_list_start.data(),
                                               .column_supernode = d.column_supernode.data(),
                                               .supernode_first = own.supernode_first,
                                               .pivots = own.pivots,
                                               .map_column_start = d.map_column_start.data(),
                                               .map_factor_pos = d.map_factor_pos.data(),
                                               .map_input_pos = d.map_input_pos.data(),
                                               .new_to_old = d.new_to_old.data(),
                                               .tree_ranges = d.tree_words.data(),
                                               .leaves = &one,
                                               .msglvl = &zero,
                                               .status = &status,
                                               .u_column_start = own.u_column_start,
                                               .u_values = own.u_values,
                                               .u_map_column_start = d.u_map_column_start.data(),
                                               .u_map_factor_pos = d.u_map_factor_pos.data(),
                                               .column_pivots = own.column_pivots,
                                               .replaced_pivots = counts,
                                               .fct_tolerance = &tolerance,
                                               .scale_factors = scales.data(),
                                               .pivot_kind = &one,
                                               .scaling_on = &one,
                                               .negative_pivots = counts + 1,
                                               .positive_pivots = counts + 2,
                                               .map_input_row = ones.data(),
                                               .ready_flag = flags,
                                               .update_source = d.update_source.data(),
                                               .update_row_count = d.update_row_count.data(),
                                               .unsymmetric = &one,
                                               .factor_kind = &two,
                                               .conjugation_sign = &one,
                                               .factor_slot = &one,
                                               .block_size = &one,
                                               .comm = world_handle()});
  ASSERT_EQ(status, 0);
  // The other ranks must have got the row pointers into their store, equal to those of the
  // analysis.
  EXPECT_TRUE(world().root() || std::ranges::equal(store.row_start, d.ia));  // for products with the matrix

  s.random_right_sides(1);
  std::vector<double> x;
  // Puts the right side into the order of elimination; new_to_old counts from 1. The factor is
  // that of 4 * A, so 4 * b gives the x of A x = b itself.
  for (const I i : d.new_to_old) x.push_back(4 * s.b[i - 1]);
  const bool root = world().root();
  // Rank 0 describes the spread by hand: one range of all supernodes, from 1 to the last, and
  // zeros for the ranks of the tree. The others use what the factorisation noted in their store.
  const I alone[] = {1, d.supernode_count}, its_ranks[4] = {};
  // x goes in as the right side and comes out as the solution, still in the order of elimination.
  threaded::solve(
      threaded::SolveOne<I, double>{.rank_record = store.rank_record.data(),
                                    .n = &d.block_count,
                                    .nrhs = &one,
                                    .supernode_count = &d.supernode_count,
                                    .supernode_first = own.supernode_first,
                                    .supernode_index_start = own.supernode_index_start,
                                    .supernode_index = root ? own.supernode_index : store.supernode_index.data(),
                                    .factor_column_start = own.factor_column_start,
                                    .l_values = root ? own.l_values : l_values.data(),
                                    .u_column_start = own.u_column_start,
                                    .u_values = root ? own.u_values : u_values.data(),
                                    .pivots = root ? own.pivots : store.pivots.data(),
                                    .column_pivots = root ? own.column_pivots : store.column_pivots.data(),
                                    .x = x.data(),
                                    .diagonal_pivots = &zero,
                                    .leaves = &one,
                                    .tree_ranges = d.tree_words.data(),
                                    .panel_dist = root ? alone : store.panel_dist.data(),
                                    .tree_node_ranks = root ? its_ranks : store.tree_node_ranks.data(),
                                    .unsymmetric = &one,
                                    .factor_kind = &two,
                                    .conjugation_sign = &one,
                                    .stage = &zero,
                                    .transpose = &zero,
                                    .block_size = &one,
                                    .status = &status,
                                    .comm = world_handle()});
  ASSERT_EQ(status, 0);
  // Undoes the order: if new_to_old[0] is 5, x[0] began as 4 * b[4] and now goes to s.x[4].
  for (int64_t k = 0; k < a.n(); ++k) s.x[d.new_to_old[k] - 1] = x[k];
  // Neither a nor s.b was scaled, so a small residual shows that the 4 on both sides cancelled.
  EXPECT_TRUE(!root || a.backward_error(s.b, s.x) < rounding);
}

}  // namespace
}  // namespace ozr::test
