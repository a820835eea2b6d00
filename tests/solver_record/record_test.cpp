// The record engine where the table of engines doesn't reach: many chunks, large Schur complements, faults of the file,
// and what its drivers do that no user can ask for.
#include "core/solver/threaded/record.h"

#include <sys/resource.h>

#include "common/team.h"
#include "solver/engines.h"
#include "solver/record/refinement.h"

namespace ozr::test {
namespace {

namespace driver = solver::threaded::record;

// The two settings go in front, so the caller's own come after them in the list.
SolverParams record_engine(SolverParams more = {}) {
  more.insert(more.begin(), {{OZR_SOLVER_ENGINE, OZR_SOLVER_ENGINE_RECORD}, {OZR_SOLVER_REFINEMENT, -1}});
  return more;
}

template <class I, class T>
solver::SolverData<I>& record_of(DirectSolver<I, T>& s) {
  return *static_cast<solver::SolverData<I>*>(s.handle[1]);
}

template <class B>
struct Record : ::testing::Test {};
using Two = ::testing::Types<Build<double, int32_t>, Build<cdouble, int64_t>>;
TYPED_TEST_SUITE(Record, Two);
#define SOLVER_TYPES                     \
  using T = typename TypeParam::Element; \
  using I = typename TypeParam::Index;   \
  using Solver = DirectSolver<I, T>;     \
  const AllThreads all

// With no memory at all each panel is a chunk.
constexpr int64_t in_core = -1, few_panels = 100'000, no_memory = 0;
struct Setup {
  int threads;
  // In bytes, where `in_core` switches the out-of-core mode off altogether. The other two limits,
  // 0 among them, switch it on.
  int64_t bytes;
  int blocks;
  bool inverted;
};
constexpr Setup setups[] = {
    {2, in_core, 0, false}, {8, in_core, -80, true}, {2, few_panels, -80, false}, {1, no_memory, 0, true}};

// body(solver, system), analysed with every tenth point marked: more rows than a panel has columns.
template <class I, class T, class Body>
void for_setups(const SolverParams& params, Body body) {
  for (const int type : solver_types<T>()) {
    const SparseSystem<T> a = grid_system<T>(type, {33, 31, 1, 2}, false);
    for (const Setup& setup : setups) {
      SCOPED_TRACE(::testing::Message() << "type " << type << ", setup " << &setup - setups);
      const Threads threads(setup.threads);
      DirectSolver<I, T> s(a, record_engine(params));
      s.params[OZR_SOLVER_BLOCKS] = setup.blocks;
      s.params[OZR_SOLVER_INVERTED_BLOCKS] = setup.inverted;
      s.params[OZR_SOLVER_OUT_OF_CORE] = setup.bytes != in_core;
      // i / 2 is the point of row i, so both rows of points 3, 13 and 23 are marked: 6, 7, 26, 27,
      // 46, 47 and so on.
      for (int64_t i = 0; i < a.n(); ++i) s.perm.push_back(i / 2 % 10 == 3);
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE), 0);
      // The parameter counts in MiB, too coarse for 100,000 bytes, so the limit is written into
      // the record itself. That has to happen after the analysis, which makes the record, and
      // before `body` factors.
      record_of(s).settings.memory_bytes = setup.bytes;
      body(s, a);
    }
  }
}

// `x` may hold several columns; the remainder applies the marks to each of them. With marks 0, 1,
// 1 and six entries, entries 1, 2, 4 and 5 remain.
template <class T, class I>
std::vector<T> marked_rows(const std::vector<T>& x, const std::vector<I>& marks) {
  std::vector<T> rows;
  for (size_t k = 0; k < x.size(); ++k)
    if (marks[k % marks.size()]) rows.push_back(x[k]);
  return rows;
}

TYPED_TEST(Record, HandsOutAndFactorsASchurComplementOfSeveralPanels) {
  SOLVER_TYPES;
  for (const int exported : {0, int{OZR_SOLVER_EXPORT_SPARSE_SCHUR}})
    for_setups<I, T>({{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_FACTORED}, {OZR_SOLVER_EXPORT, exported}},
                     [&](Solver& s, const SparseSystem<T>& a) {
                       const int64_t m = record_of(s).marked;
                       // Makes sure that the marked rows really span more than one supernode, or
                       // the test would prove nothing about several panels.
                       ASSERT_GT(record_of(s).supernode_count - record_of(s).first_marked_supernode(), 1);
                       // Without the sparse export the dense complement comes back in `x`, by
                       // rows. An entry that was never written stays NaN and spoils the check
                       // below.
                       s.x.assign(m * m, T(NAN));
                       ASSERT_EQ(s.run(OZR_SOLVER_FACTOR), 0);
                       SparseSystem<T> schur{a.type, std::vector<std::map<int64_t, T>>(m)};
                       const I *ia = static_cast<I*>(s.handle[8]), *ja = static_cast<I*>(s.handle[9]);
                       for (int64_t i = 0; i < m; ++i) {
                         for (int64_t j = 0; !exported && j < m; ++j) schur.rows[i][j] = s.x[i * m + j];
                         if (!exported) continue;
                         // A sparse complement of a general matrix has full rows, one of the other
                         // types only the lower triangle with its diagonal: row 2 then has three
                         // entries. The dense one is read in full for each type.
                         ASSERT_EQ(ia[i + 1] - ia[i], a.general() ? m : i + 1);
                         ASSERT_TRUE(std::is_sorted(ja + ia[i], ja + ia[i + 1]));
                         for (int64_t p = ia[i]; p < ia[i + 1]; ++p)
                           schur.set(i, ja[p], static_cast<T*>(s.handle[10])[p]);
                       }
                       const int op = s.params[OZR_SOLVER_OPERATOR] =
                           exported ? OZR_SOLVER_CONJUGATE_TRANSPOSED : OZR_SOLVER_PLAIN;
                       for (const int nrhs : {1, 3}) {
                         s.random_right_sides(nrhs);
                         ASSERT_EQ(s.run(OZR_SOLVER_FORWARD), 0);
                         // After the forward stage the marked rows hold the right side of the
                         // Schur system. They're copied now because the staged run below starts
                         // again from `b` and overwrites `x`. At its end the marked rows of the
                         // solution have to solve that smaller system.
                         const std::vector<T> reduced = marked_rows(s.x, s.perm);
                         ASSERT_EQ(s.run_stages({OZR_SOLVER_FORWARD, OZR_SOLVER_DIAGONAL, OZR_SOLVER_BACKWARD}), 0);
                         EXPECT_LT(a.backward_error(s.b, s.x, op), rounding) << nrhs;
                         EXPECT_LT(schur.backward_error(reduced, marked_rows(s.x, s.perm), op), rounding) << nrhs;
                       }
                     });
}

TYPED_TEST(Record, SolvesPartlyAsTheWholeSolveDoes) {
  SOLVER_TYPES;
  for_setups<I, T>({{OZR_SOLVER_PARTIAL, OZR_SOLVER_MARKED_B}}, [&](Solver& s, const SparseSystem<T>& a) {
    ASSERT_EQ(s.run(OZR_SOLVER_FACTOR), 0);
    for (const int nrhs : {1, 2}) {
      s.random_right_sides(nrhs);
      // `perm` holds 0 or 1, so this clears the right side outside the marked rows, which is what
      // the partial mode for a marked `b` takes for granted.
      for (size_t k = 0; k < s.b.size(); ++k) s.b[k] *= s.perm[k % a.n()];
      // Set again for the second count of right sides, since the inner loop has left another mode
      // in the record.
      record_of(s).settings.partial = OZR_SOLVER_MARKED_B;
      ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
      EXPECT_LT(a.backward_error(s.b, s.x), rounding) << nrhs;
      for (const int mode : {OZR_SOLVER_MARKED_X, OZR_SOLVER_MARKED_B_AND_X}) {
        record_of(s).settings.partial = mode;
        // The marked entries are spoilt and the others kept from the solve before. A partial solve
        // therefore has to write each marked entry to get the whole residual down.
        for (size_t k = 0; k < s.x.size(); ++k) s.x[k] = s.perm[k % a.n()] ? T(NAN) : s.x[k];
        ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
        EXPECT_LT(a.backward_error(s.b, s.x), rounding) << nrhs << ", mode " << mode;
      }
    }
  });
}

// Values that differ a little from those of the factor make each step gain the same few digits.
TYPED_TEST(Record, RefinementTakesItsStepsAndLowersTheResidual) {
  SOLVER_TYPES;
  const Threads threads(3);
  for (const int type : solver_types<T>())
    for (const int op : {0, 1, 2}) {
      SparseSystem<T> a = grid_system<T>(type, {6, 5, 1, 2});
      // Out of core a solution may keep half of its errors before another engine takes over.
      Solver s(a, record_engine({{OZR_SOLVER_OPERATOR, op}, {OZR_SOLVER_OUT_OF_CORE, a.general()}}));
      s.random_right_sides(1 + op);
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
      solver::SolverData<I>& data = record_of(s);
      // The stored values and the system both grow by the factor 1 + 1e-5 while the factored
      // panels stay as they were. A solve alone is then wrong by about 1e-5, and each step gains
      // about five digits.
      for (int64_t p = 0; p < data.ja.size(); ++p) data.factor->values.template as<T>()[p] *= 1 + 1e-5;
      for (auto& row : a.rows)
        for (auto& entry : row) entry.second *= 1 + 1e-5;
      // Backward errors are counted in units of epsilon here, so the start is 1e-5 / 2.2e-16,
      // about 4.5e10. One step has to get below 9e7, and two steps 500 times below what one step
      // reached.
      double last = 1e-5 / std::numeric_limits<double>::epsilon();
      for (const int steps : {1, 2}) {
        const Road road("solver.record.refine");
        s.params[OZR_SOLVER_REFINEMENT] = steps;
        EXPECT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
        EXPECT_EQ(road.runs(), 1);
        EXPECT_EQ(s.params[OZR_SOLVER_STEPS_TAKEN], steps);
        EXPECT_LT(a.backward_error(s.b, s.x, op), last / 500) << "type " << type << ", operator " << op;
        last = a.backward_error(s.b, s.x, op);
      }
    }
}

using Real = DirectSolver<int64_t, double>;

TEST(RecordDrivers, SolvesUseTheInvertedBlocks) {
  for (const int type : solver_types<double>()) {
    const SparseSystem<double> a = grid_system<double>(type, {3, 2, 1, 40});
    Real s(a, {{OZR_SOLVER_INVERTED_BLOCKS, 1}, {OZR_SOLVER_REFINEMENT, -1}});
    const Threads threads(2);
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
    const auto factor = record_of(s).view<double>();
    // Overwrites the part of each diagonal block below its diagonal, for a width of 3 rows 1 and 2
    // of column 0 and row 2 of column 1. A solve that still read it would give NaN, so a good
    // residual shows that the inverted blocks were used.
    for (int64_t k = 0; k < factor.supernode_count; ++k)
      for (int64_t j = 0; j < factor.width(k); ++j)
        std::fill_n(factor.panel(k).l + j * factor.height(k) + j + 1, factor.width(k) - j - 1, NAN);
    for (const auto& [nrhs, op] : {std::pair{1, 0}, {1, 2}, {40, 0}, {40, 2}}) {
      s.params[OZR_SOLVER_OPERATOR] = op;
      s.random_right_sides(nrhs);
      ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
      EXPECT_LT(a.backward_error(s.b, s.x, op), rounding) << type << ' ' << nrhs << ' ' << op;
    }
  }
}

TEST(RecordDrivers, OutOfCoreStaysWithinItsMemoryAndReportsFaultsOfTheFile) {
  const Threads threads(4);
  const SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_GENERAL, {150, 150});
  Real s(a, record_engine({{OZR_SOLVER_OUT_OF_CORE, 1}, {OZR_SOLVER_MEMORY_MIB, 2}}));
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE), 0);
  // The factor has to be more than four times the 2 MiB allowed, or staying within them would show
  // nothing.
  ASSERT_GT(s.params[OZR_SOLVER_FACTOR_MIB], 8);
  solver::SolverData<int64_t>& data = record_of(s);
  // Sets the peak back to what is held now, so that it measures the factorization alone.
  const int64_t before = data.mem_peak = data.mem_allocated;
  ASSERT_EQ(s.run(OZR_SOLVER_FACTOR), 0);
  // Bytes of the arrays that come on top of the limit: a value for each entry, four numbers a row
  // and one a supernode, each of eight bytes.
  const int64_t values_pivots_and_scales = 8 * (data.ja.size() + 4 * data.order + data.supernode_count);
  EXPECT_LE(data.mem_peak - before - values_pivots_and_scales, 2 << 20);

  // The factor in memory still counts as finished, but its panels can't be read back, so a solve
  // has to report the file.
  ASSERT_TRUE(data.record.factor->file.open(0));  // an empty one
  for (const int nrhs : {1, 4}) {
    s.random_right_sides(nrhs);
    EXPECT_EQ(s.run(OZR_SOLVER_SOLVE), OZR_SOLVER_FILE_ERROR);
  }
  setenv("OZR_QUORBEX_FOLDER", "/no/such/folder", 1);
  EXPECT_EQ(s.run(OZR_SOLVER_FACTOR), OZR_SOLVER_FILE_ERROR);
  unsetenv("OZR_QUORBEX_FOLDER");
  rlimit usual;
  getrlimit(RLIMIT_FSIZE, &usual);
  // The soft limit of 3 MiB is below the size of the factor, so writing fails midway. The hard
  // limit stays as it is, because a process without privileges couldn't raise it again.
  const rlimit small_disk{3 << 20, usual.rlim_max};
  setrlimit(RLIMIT_FSIZE, &small_disk);
  // Kept in a variable so that the usual limit is back before anything is checked or printed.
  const int error = s.run(OZR_SOLVER_FACTOR);
  setrlimit(RLIMIT_FSIZE, &usual);
  EXPECT_EQ(error, OZR_SOLVER_FILE_ERROR);
  // After all these faults the same handle has to factor and solve again without a new analysis.
  ASSERT_EQ(s.run(OZR_SOLVER_FACTOR_SOLVE), 0);
  EXPECT_LT(a.backward_error(s.b, s.x), rounding);
}

TEST(RecordDrivers, TakeTheRecordAsItStands) {
  const SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_DEFINITE, {7, 6});
  Real s(a, record_engine());
  s.random_right_sides(2);
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
  solver::SolverData<int64_t>& data = record_of(s);
  ASSERT_EQ(data.record.solution, s.x.data());

  // An empty Schur complement is none.
  data.settings.schur = OZR_SOLVER_SCHUR_FACTORED;
  // Copies, since the drivers below work on the arrays of `s` themselves. A dense Schur complement
  // would land in `x`, so `x` must come through the factorization unchanged.
  const std::vector<double> solution = s.x, b = s.b;
  ASSERT_EQ(driver::factor<double>(data), 0);
  EXPECT_EQ(data.parameters[OZR_SOLVER_POSITIVE], a.n());
  EXPECT_EQ(s.x, solution);

  data.parameters[OZR_SOLVER_REFINEMENT] = 2;
  ASSERT_TRUE(data.record.solution_copy.take<double>(data, s.x.size()));
  // The refinement may borrow memory and redirect the pointers of the record while it runs, but
  // has to leave both as it found them.
  const int64_t held = data.mem_allocated;
  ASSERT_EQ(driver::refine<double>(data), 0);
  EXPECT_EQ(data.record.rhs, s.b.data());
  EXPECT_EQ(data.record.solution, s.x.data());
  EXPECT_EQ(data.mem_allocated, held);

  data.parameters[OZR_SOLVER_IN_PLACE] = 1;
  // Rank 1 comes first because it must leave `b` alone. Rank 0 then overwrites `b` with the
  // solution, after which the other check couldn't be made.
  for (const int rank : {1, 0}) {
    data.process_rank = rank;
    driver::gather<double>(data);
    driver::solve_many<double>(data);
    driver::scatter<double>(data);
    EXPECT_EQ(s.b, rank ? b : solution);
  }
}

TEST(RecordDrivers, TheSymmetricProductSkipsAnEmptyRow) {
  const int starts[] = {0, 0, 1, 2}, columns[] = {0, 2};  // after the empty row 0 comes an entry of column 0
  const double values[] = {2, 3}, x[] = {1, 10, 100};
  // Row 1 has a 2 in column 0 and row 2 a 3 on the diagonal. The first counts twice, as 2 * 1 in
  // y[1] and mirrored as 2 * 10 in y[0], the second once, as 3 * 100 in y[2].
  std::vector<double> y(3);
  solver::record::add_symmetric_product<int, double>(false, solver::Op::plain, {{0, 3}, starts, columns, values}, x,
                                                     y.data());
  EXPECT_EQ(y, (std::vector<double>{20, 2, 300}));
}

TEST(RecordDrivers, CopyValuesIntoSlabsOfBlocks) {
  solver::SolverData<int32_t> data;
  solver::Factor<int32_t> factor;
  const auto give = [&](auto& array, std::initializer_list<int> entries) {
    ASSERT_TRUE(array.take(data, entries.size()));
    std::ranges::copy(entries, array.begin());
  };
  // Blocks of 2, 1 and 2 rows. Entry (0, 2) lies in no listed block.
  auto& copy = data.record.vbsr;
  // Block row 0 holds two blocks of 2 by 2, block row 1 none and block row 2 one, so 8 + 0 + 4 =
  // 12 values. `vbsr_input_block_first` counts from 1, the other index arrays from 0.
  data.factor = &factor, data.block_count = 3, data.nthreads = 4, copy.value_count = 12;
  give(data.vbsr_input_block_first, {1, 3, 4, 6});
  give(data.ia, {0, 3, 5, 5, 6, 7});
  give(data.ja, {0, 2, 4, 1, 3, 3, 4});
  give(copy.value_start, {0, 8, 8, 12});
  ASSERT_TRUE(factor.values.take<cfloat>(data, 7));
  for (int p = 0; p < 7; ++p) factor.values.as<cfloat>()[p] = cfloat(0, p + 1);
  ASSERT_EQ(driver::copy_to_blocks<cfloat>(data), 0);
  EXPECT_FALSE(copy.values) << "scalar storage has no copy";

  data.storage = solver::Storage::vbsr;
  give(copy.block_row_start, {0, 2, 2, 3});
  give(copy.block_col, {0, 2, 2});
  give(copy.block_row_start_sym, {0, 2, 2, 3});
  give(copy.block_col_sym, {0, 2, 0});
  const int64_t before = data.mem_allocated;
  for (const int type : {OZR_SOLVER_COMPLEX_GENERAL, OZR_SOLVER_COMPLEX_HERMITIAN}) {
    data.settings.type = type;
    ASSERT_EQ(driver::copy_to_blocks<cfloat>(data), 0);
    const float last = type == OZR_SOLVER_COMPLEX_GENERAL;
    // A slab runs by rows across all blocks of its block row. Row 0 gives 1, 0, 0, 3 for columns
    // 0, 1, 3, 4, and row 1 gives 0, 4, 5, 0. In the symmetric lists the last block row names
    // block column 0 instead of 2, so 6 and 7 find no place.
    const float expected[] = {1, 0, 0, 3, 0, 4, 5, 0, 6 * last, 0, 0, 7 * last};
    for (int p = 0; p < 12; ++p) EXPECT_EQ(copy.values.as<cfloat>()[p], cfloat(0, expected[p])) << p;
    // The same amount after both passes: the second must not add a further array to the first.
    EXPECT_EQ(data.mem_allocated - before, 13 * 8);
  }
  ozr_core_switches()->fail_allocation = 1;
  EXPECT_EQ(driver::copy_to_blocks<cfloat>(data), OZR_SOLVER_NO_MEMORY);
  EXPECT_TRUE(copy.values);
}

TEST(RecordDrivers, CountersHandOutEachValueOnce) {
  int64_t up = 7, down = 0, drawn[2][4000];
  run_team(4, [&](Team team) {
    // Each thread fills its own slots, rank, rank + size and so on, so the calls share nothing but
    // the two counters.
    for (int i = team.rank; i < 4000; i += team.size) {
      ozr_qbx_get_panel(&drawn[0][i], &up, 0);
      ozr_qbx_lp64_sp_get_inv_panel(&drawn[1][i], &down, 1);
    }
  });
  // Which thread draws which value is open. Once sorted, a value given twice or left out shifts
  // the sequence.
  for (auto& values : drawn) std::ranges::sort(values);
  for (int i = 0; i < 4000; ++i) ASSERT_TRUE(drawn[0][i] == 7 + i && drawn[1][i] == i - 3999) << i;
  // A mode other than 0 or 1 changes neither argument. Both counters hand out the value from
  // before the step: 7 to 4006 leaves 4007, and 0 to -3999 leaves -4000.
  ozr_qbx_get_panel(&down, &up, 2);
  EXPECT_TRUE(up == 4007 && down == -4000);
}

}  // namespace
}  // namespace ozr::test
