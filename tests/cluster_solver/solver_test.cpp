// The cluster solver through the user's entry, on real ranks.
#include <deque>
#include <functional>

#include "cluster_solver/kernels.h"

// All that goes between ranks while a system is solved, counted on its way to MPI.
static int64_t exchanges = 0;
extern "C" {
// The MPI standard lets a program define these names itself, since the library offers the same
// work under PMPI_. The solver's calls therefore land here first, and each adds one to the counter
// of its own process. Ranks don't share that counter, so just differences between two readings on
// one rank mean something.
int MPI_Bcast(void* data, int count, MPI_Datatype type, int root, MPI_Comm comm) {
  return ++exchanges, PMPI_Bcast(data, count, type, root, comm);
}
int MPI_Reduce(const void* from, void* to, int count, MPI_Datatype type, MPI_Op how, int root, MPI_Comm comm) {
  return ++exchanges, PMPI_Reduce(from, to, count, type, how, root, comm);
}
int MPI_Allreduce(const void* from, void* to, int count, MPI_Datatype type, MPI_Op how, MPI_Comm comm) {
  return ++exchanges, PMPI_Allreduce(from, to, count, type, how, comm);
}
// Counts as one exchange, though it both sends and receives.
int MPI_Sendrecv(const void* from, int sent, MPI_Datatype type, int to, int tag, void* into, int room,
                 MPI_Datatype received, int source, int its_tag, MPI_Comm comm, MPI_Status* status) {
  return ++exchanges, PMPI_Sendrecv(from, sent, type, to, tag, into, room, received, source, its_tag, comm, status);
}
}

namespace ozr::test {
namespace {

// The four builds cross the index widths with the element types: each width meets one real and one
// complex type, and one of each precision. The plain TESTs below share the name without a clash,
// because GoogleTest adds a number to the name of a typed suite.
template <class B>
struct Cluster : ::testing::Test {};
using Builds =
    ::testing::Types<Build<double, int32_t>, Build<cdouble, int64_t>, Build<float, int64_t>, Build<cfloat, int32_t>>;
TYPED_TEST_SUITE(Cluster, Builds);

TYPED_TEST(Cluster, SolvesEveryTypeInEveryStorage) {
  using T = typename TypeParam::Element;
  for_kernels_and_types<T>([](const KernelCase& kernel, int type) {
    // 5 * 4 * 3 * 3 = 180 rows, so blocks of 3 divide the order.
    SparseSystem<T> a = grid_system<T>(type, {5, 4, 3, 3});
    for (const int blocks : {0, 3, -80}) {
      // The roads are set up before the first run and read after the last, so they cover the
      // analysis as well as the solves. Each rank checks its own: a kernel that ran on rank 0
      // alone fails the test on the others.
      const std::deque<Road> roads(kernel.roads.begin(), kernel.roads.end());
      ClusterSolver<typename TypeParam::Index, T> s(a, kernel, {{OZR_SOLVER_BLOCKS, blocks}});
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
      // One factorization serves all four solves. Operator and number of right sides change
      // together and go back down, so room or state kept from a larger solve must not disturb the
      // next one.
      for (const auto& [op, nrhs] : {std::pair{0, 1}, {2, 5}, {1, 1}, {0, 5}}) {
        s.params[OZR_SOLVER_OPERATOR] = op;
        s.random_right_sides(nrhs);
        ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
        EXPECT_LT(s.error_of(a), rounding) << "blocks " << blocks << ", operator " << op;
      }
      // The operator is still 0 from the last pair above. There is one right side without blocks,
      // and two with them. The three stages have to run in this order, since each takes what the
      // one before has left.
      s.random_right_sides(1 + (blocks != 0));
      ASSERT_EQ(s.run_stages({OZR_SOLVER_FORWARD, OZR_SOLVER_DIAGONAL, OZR_SOLVER_BACKWARD}), 0);
      EXPECT_LT(s.error_of(a), rounding) << "stages, blocks " << blocks;
      for (size_t k = 0; k < roads.size(); ++k) EXPECT_GT(roads[k].runs(), 0) << kernel.roads[k];
    }
  });
}

using Real = ClusterSolver<int32_t, double>;

TEST(Cluster, KeepsSeveralFactorsAndCountsEigenvalues) {
  for_kernels_and_types<double>([](const KernelCase& kernel, int type) {
    // The second element is a copy of the first, which is complete by then because the
    // initializers of an array are evaluated in order. Both have the same pattern, so one analysis
    // can serve both.
    SparseSystem<double> a[] = {grid_system<double>(type, {9, 8, 2}), a[0]};
    for (int64_t i = 0; i < a[1].n(); ++i)
      if (a[1].definite() || a[1].rows[i][i] == 0) a[1].set(i, i, 30);  // other pivots
    Real s(a[0], kernel, {{OZR_SOLVER_MATCHING, type == OZR_SOLVER_REAL_GENERAL ? 0 : 1}});
    // Room for two factors under one handle; `mnum` below chooses between them, counting from 1.
    s.maxfct = 2;
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
    s.random_right_sides(1);
    ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0);  // leaves the counts as they are
    // The signs of the pivots are those of the eigenvalues (Sylvester's law of inertia), and for
    // these grids they can be read off the diagonal: a zero or a value below -5 stands for a
    // negative one. The two counts must add up to n = 9 * 8 * 2 = 144. For a general matrix both
    // stay 0.
    int negative = 0;
    for (int64_t i = 0; i < a[0].n(); ++i) negative += a[0].rows[i][i] == 0 || a[0].rows[i][i] < -5;
    EXPECT_EQ(s.params[OZR_SOLVER_NEGATIVE], a[0].general() ? 0 : negative);
    EXPECT_EQ(s.params[OZR_SOLVER_POSITIVE], a[0].general() ? 0 : a[0].n() - negative);
    s.params[OZR_SOLVER_REFINEMENT] = 0;
    // The second matrix is factored and solved first. Then come solves alone, with the first
    // matrix and again with the second: they fail if one factor was written over the other, or if
    // `mnum` picks the wrong one.
    for (const auto& [mnum, phase] : {std::pair{2, 23}, {1, 33}, {2, 33}}) {
      s.give(a[mnum - 1]);
      s.mnum = mnum;
      s.random_right_sides(2);
      ASSERT_EQ(s.run(phase), 0);
      EXPECT_LT(s.error_of(a[mnum - 1]), rounding);
      EXPECT_LE(s.params[OZR_SOLVER_STEPS_TAKEN], 1);
    }
  });
}

// Two dense blocks that are joined to a third, which is wider than a panel.
SparseSystem<double> wide_separator(int type) {
  // The order is 200 + 2 * 60 = 320. Rows 200 to 259 and 260 to 319 are the two blocks, each dense
  // in itself and joined to all of the first 200. Between the blocks there is nothing: for i = 270
  // and j = 230 just one of the two comparisons with 260 holds, so no entry is set. That lets an
  // ordering treat them apart and leaves the 200 as separator.
  constexpr int64_t wide = 200, leaf = 60;
  SparseSystem<double> a = grid_system<double>(type, {1, 1, 1, wide});
  a.rows.resize(wide + 2 * leaf);
  for (int64_t i = wide; i < a.n(); ++i) {
    a.set(i, i, 100);
    for (int64_t j = 0; j < i; ++j)
      if (j < wide || (j < wide + leaf) == (i < wide + leaf)) a.set(j, i, 0.1 * ((i + j) % 7));
  }
  return a;
}

TEST(Cluster, SolvesOddShapes) {
  for_kernels_and_types<double>([](const KernelCase& kernel, int type) {
    // One row, two, a chain, a separator wider than a panel; then a diagonal, and a forest.
    std::vector<SparseSystem<double>> systems;
    for (const GridShape shape : {GridShape{1, 1}, {2, 1}, {7, 1}}) systems.push_back(grid_system<double>(type, shape));
    systems.push_back(wide_separator(type));
    systems.push_back({type, std::vector<std::map<int64_t, double>>(30)});
    // The diagonal runs from 2 to 31. No row depends on another, so each is a tree of its own.
    for (int64_t i = 0; i < 30; ++i) systems.back().set(i, i, i + 2);
    systems.push_back(systems.back());
    // Joins the rows (0, 29) to (9, 20) in pairs and leaves 10 to 19 alone. The matrix stays
    // definite: even the smallest product of two joined diagonal entries, 2 * 31, is far above 1 *
    // 1.
    for (int64_t i = 0; i < 10; ++i) systems.back().set(i, 29 - i, 1);
    for (const SparseSystem<double>& a : systems) {
      Real s(a, kernel);
      s.random_right_sides(1);
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0) << a.n();
      EXPECT_LT(s.error_of(a), rounding) << a.n();
    }
  });
}

// The last pivots of a Hilbert matrix are near 1e-12, and true.
TEST(Cluster, KeepsSmallPivots) {
  for_kernels_and_types<double>([](const KernelCase& kernel, int type) {
    // The condition number of this 9 x 9 matrix is above 1e11, so x itself may have few good
    // digits. The test looks at the backward error, which a stable factorization keeps small all
    // the same. A pivot taken for zero because of its size would show up in the count of replaced
    // ones.
    SparseSystem<double> a{type, std::vector<std::map<int64_t, double>>(9)};
    for (int64_t i = 0; i < a.n(); ++i)
      for (int64_t j = 0; j < a.n(); ++j) a.set(i, j, 1.0 / (i + j + 1));
    Real s(a, kernel, {{OZR_SOLVER_REFINEMENT, 0}});
    s.random_right_sides(1);
    EXPECT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
    EXPECT_EQ(s.params[OZR_SOLVER_REPLACED_PIVOTS], 0);
    EXPECT_LT(s.error_of(a), rounding);
  });
}

TEST(Cluster, ScalesAlsoWithoutAMatching) {
  for_kernels_and_types<double>([](const KernelCase& kernel, int type) {
    SparseSystem<double> a = grid_system<double>(type, {9, 8});
    // Multiplies row and column i by 2^(5 * (i % 7)), so entries grow by up to 2^60, about 1e18.
    // The exponent is the same for (i, j) and (j, i), which keeps symmetric types symmetric, and
    // powers of two add no rounding. Next to the largest entries an unscaled pivot of 9 would look
    // like zero.
    for (int64_t i = 0; i < a.n(); ++i)
      for (auto& [j, value] : a.rows[i]) value = std::ldexp(i == j ? 9 : value, 5 * (i % 7 + j % 7));
    Real s(a, kernel, {{OZR_SOLVER_MATCHING, -1}});
    s.random_right_sides(1);
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
    EXPECT_EQ(s.params[OZR_SOLVER_REPLACED_PIVOTS], 0);
  });
}

// The analysis knows only zeros, and finds neither an order of the rows nor pairs for 2 x 2 pivots.
TEST(Cluster, FindsGoodPivotsForValuesUnlikeTheAnalysedOnes) {
  for_kernels_and_types<double>([](const KernelCase& kernel, int type) {
    SparseSystem<double> a = grid_system<double>(type, {9, 8});
    // A definite matrix can't have the zero diagonal that is set below. This leaves the body for
    // one type, not the whole test.
    if (a.definite()) return;
    // i ^ 1 pairs the rows (0, 1), (2, 3) and so on; with 72 rows each has its partner. The large
    // values are then the 3s beside an empty diagonal, so a good factorization must exchange rows
    // or take 2 x 2 pivots.
    for (int64_t i = 0; i < a.n(); ++i) {
      for (auto& [j, value] : a.rows[i]) value *= 0.1;
      a.set(i, i, 0);
      a.set(i, i ^ 1, 3);
    }
    Real s(a, kernel, {{OZR_SOLVER_REFINEMENT, 0}});
    // Puts as many zeros in place of the values, so that the analysis can read the array but
    // learns nothing from it. The true values come back before the factorization.
    const auto values = std::exchange(s.values, std::vector<double>(s.values.size()));
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE), 0);
    s.values = values;
    for (const int phase : {OZR_SOLVER_FACTOR_SOLVE, OZR_SOLVER_SOLVE}) {
      s.random_right_sides(2);
      ASSERT_EQ(s.run(phase), 0);
      EXPECT_LT(s.error_of(a), rounding);
    }
  });
}

// The analysis and the factorization are told to iterate, the solve is not. By then the values are
// gone, and refinement is off as well: a solve that still went by the earlier setting would have
// no matrix to multiply with.
TEST(Cluster, IteratesOnlyIfTheSolveAsksForIt) {
  const SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_GENERAL, {6, 5});
  Real s(a, kernel_cases[0], {{OZR_SOLVER_ITERATE, 3}});
  s.random_right_sides(1);
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
  s.params[OZR_SOLVER_ITERATE] = 0;
  s.values = std::vector<double>();
  ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
  EXPECT_LT(s.error_of(a), rounding);
}

// How the rows are dealt out: in order from the last rank to the first, with nothing for odd
// ranks, with up to two rows shared between neighbours, or all rows to each rank.
enum class Ranges { reversed, some_empty, overlapping, whole };

// The result depends on the arguments alone, so keep_piece can work out the rows of other ranks
// without a message. With n = 16 and 4 ranks, `reversed` gives rank 3 rows 0 to 3 and rank 0 rows
// 12 to 15; `overlapping` extends rank 3 to row 5, while rank 0 is cut off at n.
Range range_of(Ranges kind, int64_t n, int rank, int size) {
  if (kind == Ranges::whole) return {0, n};
  // An empty range begins at 3 rather than at 0, so that its first row is a number without
  // meaning. With 3 ranks, the even ones 0 and 2 share all rows as parts 0 and 1 of 2.
  if (kind == Ranges::some_empty) return rank % 2 ? Range{3, 0} : even_cuts(n, (size + 1) / 2, rank / 2);
  const Range even = even_cuts(n, size, size - 1 - rank);
  return kind == Ranges::reversed ? even : Range{even.first, std::min(even.count + 2, n - even.first)};
}

// Leaves the solver with its own rows of the matrix and of b. Of an entry that several ranks hold, each gives a share,
// or the first all of it: so their patterns differ.
template <class Solver>
Range keep_piece(Solver& s, Ranges kind) {
  // Needs the whole matrix and the right sides in the solver, the same on each rank, so
  // random_right_sides comes before it. Rows are counted in blocks of `size` unknowns here, and
  // `base` is the number of the first row, 0 or 1.
  const int rank = world().rank(), ranks = world().size();
  const int64_t size = s.order() / s.n, base = s.ia[0];
  const Range mine = range_of(kind, s.n, rank, ranks);
  // The parameters count from 1 and include the last row: {4, 4} becomes 5 and 8. The empty {3, 0}
  // becomes 4 and 3, a last row before the first.
  s.params[OZR_CLUSTER_FIRST_ROW] = mine.first + 1;
  s.params[OZR_CLUSTER_LAST_ROW] = mine.end();
  const auto ia = std::exchange(s.ia, {}), ja = std::exchange(s.ja, {});
  const auto values = std::exchange(s.values, {}), b = std::exchange(s.b, {});
  s.b.resize(mine.count * size * s.nrhs);
  if (!mine.empty()) s.ia.push_back(base);
  for (int64_t i = mine.first; i < mine.end(); ++i) {
    // `holders` is at least 1, as this rank has the row too. `earlier` counts the holders of lower
    // rank, so it is 0 on exactly one of them.
    double holders = 0, earlier = 0;
    for (int r = 0; r < ranks; ++r)
      if (const Range other = range_of(kind, s.n, r, ranks); i >= other.first && i < other.end())
        ++holders, earlier += r < rank;
    // Goes backwards, so the columns of a row come in falling order. Every third entry goes whole
    // to the first holder; of the others each holder gives an equal part. With two holders, a 6 at
    // p = 3 becomes 6 and no entry, and at p = 4 it becomes 3 and 3. The sum over the ranks is the
    // original matrix in both cases.
    for (int64_t p = ia[i + 1] - base - 1; p >= ia[i] - base; --p) {
      if (p % 3 == 0 && earlier) continue;
      s.ja.push_back(ja[p]);
      for (int64_t k = 0; k < size * size; ++k) s.values.push_back(values[p * size * size + k] / (p % 3 ? holders : 1));
    }
    s.ia.push_back(s.ja.size() + base);
    // k / size is the right side and k % size the unknown within the block. The distance between
    // two right sides shrinks from n to mine.count blocks. The shares of b add up over the holders
    // as those of the matrix do.
    for (int64_t k = 0; k < size * s.nrhs; ++k)
      s.b[(k / size * mine.count + i - mine.first) * size + k % size] =
          b[(k / size * s.n + i) * size + k % size] / holders;
  }
  // In single unknowns, no longer in blocks, as x is compared by them.
  return {mine.first * size, mine.count * size};
}

TEST(Cluster, TakesPiecesInEveryForm) {
  const SparseSystem<cdouble> a = grid_system<cdouble>(OZR_SOLVER_COMPLEX_GENERAL, {4, 4, 1, 2});
  // Each rank solves the whole system by itself for comparison. That works because both solvers
  // draw the same right sides.
  DirectSolver<int64_t, cdouble> alone(a);
  alone.random_right_sides(2);
  ASSERT_EQ(alone.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
  int turn = 0;
  for (const KernelCase& kernel : kernel_cases)
    for (const Ranges kind : {Ranges::reversed, Ranges::some_empty, Ranges::overlapping, Ranges::whole})
      for (const auto& [blocks, zero_based] : {std::pair{0, 0}, {0, 1}, {2, 0}, {2, 1}}) {
        // The form goes round in threes while the blocks and bases go round in fours, so over the
        // turns they meet in different pairs. Turn 1 has form 2, turn 2 form 3, turn 3 form 1.
        const int form = 1 + ++turn % 3, in_place = form == OZR_CLUSTER_ALL_IN_RANGES && turn % 2;
        SCOPED_TRACE(::testing::Message() << "turn " << turn);
        ClusterSolver<int64_t, cdouble> s(a, kernel,
                                          {{OZR_CLUSTER_FORM, form},
                                           {OZR_SOLVER_BLOCKS, blocks},
                                           {OZR_SOLVER_ZERO_BASED, zero_based},
                                           {OZR_SOLVER_IN_PLACE, in_place}});
        s.random_right_sides(2);
        Range mine = keep_piece(s, kind);
        ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE), 0);
        // Odd ranks drop their pattern in turns 2 and 3, even ones in turns 4 and 5, and so on.
        // With several ranks, those that still have it and those that don't meet in one call.
        if (turn / 2 % 2 == world().rank() % 2) {  // each rank still knows its pattern
          s.ia = std::vector<int64_t>();
          s.ja = std::vector<int64_t>();
        }
        ASSERT_EQ(s.run(OZR_SOLVER_FACTOR_SOLVE), 0);
        if (form != OZR_CLUSTER_ALL_IN_RANGES)
          mine = {0, form == OZR_CLUSTER_X_EVERYWHERE || world().root() ? a.n() : 0};
        // k / mine.count is the right side and k % mine.count the row. With n = 32 and a range of
        // 8 rows from row 8, k = 10 is compared with alone.x[32 + 8 + 2]. A rank without a part of
        // x has a count of 0 and never divides by it.
        for (int64_t k = 0; k < 2 * mine.count; ++k)
          EXPECT_LT(std::abs((in_place ? s.b : s.x)[k] - alone.x[k / mine.count * a.n() + mine.first + k % mine.count]),
                    1e-13);
      }
}

TEST(Cluster, SendsAllRightSidesTogether) {
  for_kernels_and_types<double>([](const KernelCase& kernel, int type) {
    const SparseSystem<double> a = grid_system<double>(type, {7, 6, 5});
    for (const int form : {OZR_CLUSTER_ALL_ON_FIRST, OZR_CLUSTER_ALL_IN_RANGES}) {
      Real s(a, kernel, {{OZR_SOLVER_REFINEMENT, 0}, {OZR_CLUSTER_FORM, form}});
      s.random_right_sides(1);
      if (form) keep_piece(s, Ranges::reversed);
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
      int64_t of_one = 0;
      // The solve with one right side sets the measure for the one with 40. Sent one by one, these
      // would take about 40 times as many exchanges, far beyond the limit of twice as many and 10.
      for (const int64_t many : {1, 40}) {
        s.random_right_sides(many);
        const int64_t before = exchanges;
        ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
        if (many == 1) of_one = exchanges - before;
        else EXPECT_LE(exchanges - before, 2 * of_one + 10) << "form " << form;  // some may need a correction
        // error_of wants all of b and x on rank 0, which ranges don't give.
        EXPECT_TRUE(form || s.error_of(a) < rounding);
      }
    }
  });
}

TEST(Cluster, GivesAllRanksOneErrorAndStaysUsable) {
  const SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_DEFINITE, {9, 9});
  const bool last = world().rank() == world().size() - 1, several = world().size() > 1;
  // Makes a function that spoils the diagonal entry of row i on the rank that has it. keep_piece
  // turned the rows round, so the diagonal, first in a row of the upper triangle, is now the last
  // entry: ia counts from 1, hence the 2. The inner function copies i, as it is called long after
  // this one has returned.
  const auto diagonal = [&](int64_t i) {
    return [&, i](Real& s) {
      if (const int64_t row = i + 1 - s.params[OZR_CLUSTER_FIRST_ROW]; row >= 0 && i < s.params[OZR_CLUSTER_LAST_ROW])
        s.values[s.ia[row + 1] - 2] = -1;
    };
  };
  // All ranks must duplicate, since MPI makes that a collective call; then just the last one
  // sends.
  const auto without_room_for_messages = [&](Real&) {
    const cluster::OwnedComm comm = world().duplicate();
    const int rank = comm.rank();
    if (last) comm.send(&rank, 1, rank + 1, 1);  // MPI fails: there is no such rank
  };
  // What to spoil after a good factorization, the phase to run then, and the code that every rank
  // must return, though often the last rank alone has the bad input.
  const struct {
    const char* what;
    int phase;
    std::function<void(Real&)> spoil;
    int error = OZR_SOLVER_BAD_INPUT;
  } cases[] = {
      {"not definite in a corner", 22, diagonal(0), OZR_SOLVER_NOT_DEFINITE},
      {"not definite in the middle", 22, diagonal(40), OZR_SOLVER_NOT_DEFINITE},
      {"column", 11, [&](Real& s) { s.ja[0] = last ? 82 : s.ja[0]; }},
      {"NaN", 22, [&](Real& s) { s.values[0] = last ? NAN : s.values[0]; }},
      {"gap", 11, [&](Real& s) { s.params[OZR_CLUSTER_LAST_ROW] -= last; }},
      {"beyond the matrix", 11, [&](Real& s) { s.params[OZR_CLUSTER_LAST_ROW] += last ? 81 : 0; }},
      {"unlike operators", 33, [&](Real& s) { s.params[OZR_SOLVER_OPERATOR] = last; },
       several ? OZR_SOLVER_BAD_INPUT : 0},
      {"no b", 33,
       [&](Real& s) {
         if (last) s.b = std::vector<double>();
       }},
      {"in place", 33, [](Real& s) { s.params[OZR_SOLVER_IN_PLACE] = 1; }},
      {"iteration", 33, [](Real& s) { s.params[OZR_SOLVER_ITERATE] = 5; }, OZR_SOLVER_NOT_OFFERED},
      {"engine of one machine", 11, [](Real& s) { s.params[OZR_SOLVER_ENGINE] = 1; }, OZR_SOLVER_NOT_OFFERED},
      {"solve without memory", 33, without_room_for_messages, OZR_SOLVER_NO_MEMORY},
      {"release without memory", OZR_SOLVER_RELEASE, without_room_for_messages, 0},
  };
  for (const KernelCase& kernel : kernel_cases)
    for (const auto& c : cases) {
      Real s(a, kernel, {{OZR_CLUSTER_FORM, OZR_CLUSTER_X_ON_FIRST}});
      s.random_right_sides(1);
      // Taken while b is whole: error_of needs all of it at the end, and keep_piece leaves a part.
      const std::vector<double> b = s.b;
      keep_piece(s, Ranges::reversed);
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
      const auto good = std::tuple(s.params, s.ja, s.values, s.b);
      c.spoil(s);
      s.msglvl = 1;
      ::testing::internal::CaptureStdout();
      const int error = s.run(c.phase);
      const std::string text = ::testing::internal::GetCapturedStdout();
      EXPECT_EQ(error, c.error) << c.what;
      // For bad input the message must come from rank 0 and from no other, so the two sides of the
      // comparison have to agree on each rank.
      EXPECT_TRUE(error != OZR_SOLVER_BAD_INPUT || text.starts_with("Quorbex: ") == world().root()) << c.what << text;
      s.msglvl = 0;
      std::tie(s.params, s.ja, s.values, s.b) = good;
      // The same solver must work again once its input is restored. If the handle is gone, as
      // after a release, it starts with the analysis; otherwise the analysis that it has must
      // still be good.
      ASSERT_EQ(s.run(s.handle[0] ? OZR_SOLVER_FACTOR_SOLVE : OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0) << c.what;
      s.b = b;
      EXPECT_LT(s.error_of(a), rounding) << c.what;
    }
}

TEST(Cluster, SurvivesEachAllocationThatFailsOnOneRank) {
  if (world().size() > 3) GTEST_SKIP() << "more ranks add no allocation, only time";
  // A few loose ends, and a rest that has to be dissected.
  SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_GENERAL, {4, 1, 1, 5});
  for (int64_t i = 20; i < 23; ++i) a.rows.emplace_back(), a.set(i, i, 3), a.set(i, i - 20, 1);
  auto& switches = *ozr_core_switches();
  // Compared after each release below: a block lost on the way out of a failed call would leave
  // the count higher.
  const int64_t before = switches.live_blocks;
  for (const KernelCase& kernel : kernel_cases)
    for (int failing = 0; failing < world().size(); failing += std::max(1, world().size() - 1))
      for (int64_t k = 1, left = 0; left == 0; ++k) {
        // Round k lets the k-th allocation on one rank fail. The loop ends with the first round in
        // which the count isn't used up, so that the whole call went through without a failure.
        Real s(a, kernel, {{OZR_CLUSTER_FORM, OZR_CLUSTER_X_ON_FIRST}, {OZR_SOLVER_REFINEMENT, 0}});
        s.random_right_sides(1);
        const std::vector<double> b = s.b;
        keep_piece(s, Ranges::overlapping);
        switches.fail_allocation = world().rank() == failing ? k : 0;
        const int error = s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE);
        // Turns the failure off for the calls that follow and sums what was left of the count.
        // Through the sum all ranks leave the loop in the same round; otherwise one would wait for
        // the others forever.
        left = world().all_reduce(std::max<int64_t>(switches.fail_allocation.exchange(0), 0));
        // Either all ranks report the lack of memory or none does: a mixture gives a sum that fits
        // neither case.
        ASSERT_EQ(world().all_reduce(error), error ? OZR_SOLVER_NO_MEMORY * world().size() : 0) << k;
        if (error) {
          ASSERT_EQ(s.run(s.handle[0] ? OZR_SOLVER_FACTOR_SOLVE : OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0) << k;
        }
        s.b = b;
        EXPECT_LT(s.error_of(a), rounding) << k;
        s.run(OZR_SOLVER_RELEASE);
        EXPECT_EQ(switches.live_blocks, before) << k;
      }
}

TEST(Cluster, WorksOnPartsOfTheRanksAndWithoutAny) {
  // Two halves solve different matrices at the same time, so a message that strayed outside its
  // own half would meet the wrong system.
  const cluster::OwnedComm half = world().split(world().rank() % 2);
  const int32_t of_half = half.number() - 1, of_none = 12345;
  const SparseSystem<double> a = grid_system<double>(world().rank() % 2 ? 2 : 11, {12, 11});
  for (const KernelCase& kernel : kernel_cases)
    for (const int32_t* comm : {&of_half, static_cast<const int32_t*>(nullptr), &of_none}) {
      Real s(a, kernel);
      s.comm = comm;
      s.random_right_sides(1);
      EXPECT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), comm == &of_none ? OZR_CLUSTER_NO_MPI : 0);
      // x is on the first rank of the half. With no communicator each rank solves alone and checks
      // its own x.
      EXPECT_TRUE(comm == &of_none || (comm && !half.root()) || a.backward_error(s.b, s.x) < rounding);
    }
}

TEST(Cluster, SharesTheFactorEvenly) {
  if (world().size() != 4) GTEST_SKIP();
  Real s(grid_system<double>(OZR_SOLVER_REAL_DEFINITE, {28, 28, 28}), kernel_cases[0]);
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE), 0);
  const int32_t share = s.params[OZR_SOLVER_FACTOR_MIB];
  // No rank may hold more than one and a half times the mean of the four. The sizes are whole
  // numbers of MiB, so the matrix is large enough that rounding doesn't decide.
  EXPECT_LE(share, 1.5 * world().all_reduce(share) / 4);
  EXPECT_GT(share, 3);
}

}  // namespace
}  // namespace ozr::test

OZR_MAIN_ON_RANKS
