// Out of core, beyond the table of engines: buffers far smaller than the factor, faults of the file, and what only a
// direct call of the drivers reaches.
#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

#include <filesystem>

#include "solver/engines.h"
#include "solver_out_of_core/driver_call.h"

namespace ozr::test {
namespace {

namespace fs = std::filesystem;

// Tests the solver with its factor in a file: against the in-core solver, by backward errors and
// with faults made on purpose. Cramped leaves an analysed solver with a memory limit of one byte.
// Faults gives it a folder of its own, and after each test demands that the same solver works
// again. Direct goes past the solver to the exported drivers, and the progress function at the end
// lets a test act in the middle of a factorization.
const SolverParams out_of_core = {{OZR_SOLVER_OUT_OF_CORE, 1}, {OZR_SOLVER_REFINEMENT, -1}};

template <class I, class T>
solver::SolverData<I>& data_of(DirectSolver<I, T>& s) {
  return *static_cast<solver::SolverData<I>*>(s.handle[1]);
}

// Analysed, and left with the least memory that works, which params can't ask for so small a matrix.
template <class I, class T>
struct Cramped : DirectSolver<I, T> {
  explicit Cramped(const SparseSystem<T>& a, int pivoting = 0) : DirectSolver<I, T>(a, out_of_core) {
    this->params[OZR_SOLVER_PIVOTING] = pivoting;
    EXPECT_EQ(this->run(OZR_SOLVER_ANALYSE), 0);
    data_of(*this).settings.memory_bytes = 1;
  }
};

template <class T>
double distance(const std::vector<T>& a, const std::vector<T>& b) {
  double difference = 0, size = 0;
  for (size_t i = 0; i < a.size(); ++i) {
    // The negated test lets a NaN in, which a plain comparison would skip; it becomes infinity and
    // then stays the largest. For a = 1.5 and b = 1 the result is 0.5 in units of epsilon.
    if (!(std::abs(a[i] - b[i]) <= difference))
      difference = std::isnan(std::abs(a[i] - b[i])) ? INFINITY : std::abs(a[i] - b[i]);
    size = std::max<double>(size, std::abs(b[i]));
  }
  return difference / size / std::numeric_limits<real_t<T>>::epsilon();
}

template <class B>
struct OutOfCore : ::testing::Test {};
TYPED_TEST_SUITE(OutOfCore, SparseBuilds);

TYPED_TEST(OutOfCore, EqualsInCoreCarryingTheRightSideOrNot) {
  using T = typename TypeParam::Element;
  using I = typename TypeParam::Index;
  const AllThreads all;
  for (const int type : solver_types<T>())
    for (const int pivoting : {0, 2}) {
      const SparseSystem<T> a = grid_system<T>(type, {7, 6, 5, 2}, pivoting == 0 || type > 10);
      if (a.definite() && pivoting) continue;
      DirectSolver<I, T> in_core(a);
      ASSERT_EQ(in_core.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
      Cramped<I, T> s(a, pivoting);
      for (const auto& [count, op] : {std::pair{1, 0}, {3, 0}, {1, 1}, {2, 2}}) {
        SCOPED_TRACE(::testing::Message() << "type " << type << ", pivoting " << pivoting << ", threads " << count);
        const Threads threads(count);
        const Road windows("solver.factor.window"), carried("solver.record.carried");
        s.params[OZR_SOLVER_OPERATOR] = in_core.params[OZR_SOLVER_OPERATOR] = op;
        // Phase 0 stands for a solve in three separate stages. Both solvers have to draw the same
        // right sides for their results to compare.
        for (const auto& [phase, nrhs] : {std::pair{23, 1}, {33, 1}, {23, 4}, {0, 2}}) {
          in_core.random_right_sides(nrhs);
          s.random_right_sides(nrhs);
          ASSERT_EQ(in_core.run(OZR_SOLVER_SOLVE), 0);
          ASSERT_EQ(phase ? s.run(phase) : s.run_stages({331, 332, 333}), 0);
          EXPECT_LT(distance(s.x, in_core.x), rounding) << "phase " << phase << ", operator " << op;
        }
        EXPECT_EQ(s.params[OZR_SOLVER_NEGATIVE], in_core.params[OZR_SOLVER_NEGATIVE]);
        // The counts show that the intended paths ran; equal results alone would not tell.
        EXPECT_EQ(carried.runs(), 1);
        EXPECT_GT(windows.runs(), 2);
      }
    }
}

TYPED_TEST(OutOfCore, EveryExportedDriverSolves) {
  using T = typename TypeParam::Element;
  using I = typename TypeParam::Index;
  const AllThreads all;
  for (const int type : solver_types<T>())
    for (const int pivoting : {0, 2}) {
      const SparseSystem<T> a = grid_system<T>(type, {7, 6, 5, 2}, pivoting == 0);
      DirectSolver<I, T> s(a, {{OZR_SOLVER_MATCHING, -1}, {OZR_SOLVER_PIVOTING, pivoting}});
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
      solver::SolverData<I>& data = data_of(s);
      for (const auto& [mode, op, fused] : {std::tuple{0, 0, true}, {2, 1, false}, {3, 2, true}}) {
        SCOPED_TRACE(::testing::Message() << "type " << type << ", pivoting " << pivoting << ", operator " << op);
        DriverCall<I, T> call(data);
        call.op = op;
        call.control.mode = mode;
        call.control.phase = fused ? OZR_SOLVER_FACTOR_SOLVE : OZR_SOLVER_SOLVE;
        s.random_right_sides(1);
        // The drivers work in the order of the factor. new_to_old counts from 1, so x[k] takes
        // b[new_to_old[k] - 1], and the loop after the solve puts the results back the same way.
        for (const I row : data.new_to_old) call.x.push_back(s.b[row - 1]);
        ASSERT_EQ(call.factor(), 0);
        ASSERT_EQ(call.solve(), 0);
        for (int64_t i = 0; i < data.order; ++i) s.x[data.new_to_old[i] - 1] = call.x[i];
        EXPECT_LT(a.backward_error(s.b, s.x, solver::operator_code(solver::op_of(op))),
                  pivoting ? 1e4 * rounding : rounding);
      }
    }
}

// Panels tall enough to be read by their tails, and the limit as a user sets it.
TEST(OutOfCoreMemory, StaysWithinItsLimitAndTheResultDoesNotDependOnThreads) {
  using T = cdouble;
  for (const int type : solver_types<T>()) {
    const SparseSystem<T> a = grid_system<T>(type, {18, 18, 18});
    DirectSolver<int32_t, T> s(a, out_of_core);
    constexpr int limit = 6;
    s.params[OZR_SOLVER_MEMORY_MIB] = limit;
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE), 0);
    EXPECT_GT(s.params[OZR_SOLVER_FACTOR_MIB], limit);
    std::vector<T> first;
    for (const int count : {1, 4}) {
      const Threads threads(count);
      auto& data = data_of(s);
      // The peak starts again from what is held now, so it shows this run alone.
      const int64_t before = data.mem_peak = data.mem_allocated;
      s.random_right_sides(1);
      ASSERT_EQ(s.run(OZR_SOLVER_FACTOR_SOLVE), 0);
      EXPECT_LT(a.backward_error(s.b, s.x), rounding) << type << ' ' << count;
      // The run on one thread sets the result that the other must match exactly. The memory bound,
      // 6.25 MiB above the start, is tested with four threads only.
      if (count == 1) {
        first = s.x;
        continue;
      }
      EXPECT_EQ(s.x, first) << type;
      EXPECT_LT(data.mem_peak - before, (limit + 0.25) * (1 << 20)) << type;
    }
  }
}

// A new folder for the files of factors.
class Faults : public ::testing::TestWithParam<int> {
 protected:
  // The members, and with them the analysis, are made before SetUp, so the folder is set in time
  // for the factorizations only. mkdtemp writes the real name into folder itself.
  void SetUp() override {
    ASSERT_TRUE(mkdtemp(folder.data()));
    setenv("OZR_QUORBEX_FOLDER", folder.c_str(), 1);
    s.random_right_sides(1);
  }
  // The same solver must factor and solve again after the fault. The folder has to be empty even
  // before the release, so the file may have no name there while it is open.
  void TearDown() override {
    EXPECT_EQ(s.run(OZR_SOLVER_FACTOR_SOLVE), 0);
    EXPECT_LT(a.backward_error(s.b, s.x), rounding);
    EXPECT_TRUE(fs::is_empty(folder));
    s.run(OZR_SOLVER_RELEASE);
    EXPECT_TRUE(open_file().empty());
    unsetenv("OZR_QUORBEX_FOLDER");
    fs::remove(folder);
  }
  // Finds the file by its descriptor, as Linux keeps the old path in the link even when the name
  // is gone. The last part of the result is the descriptor number. A link that can't be read gives
  // an empty path and is passed over.
  fs::path open_file() const {
    std::error_code gone;
    for (const auto& entry : fs::directory_iterator("/proc/self/fd"))
      if (fs::read_symlink(entry, gone).string().starts_with(folder)) return entry;
    return {};
  }

  // Canonical, because the links in /proc hold resolved paths and open_file compares how they
  // begin.
  std::string folder = fs::canonical(fs::temp_directory_path()) / "ozr_test.XXXXXX";
  const AllThreads all;
  const Threads threads{GetParam()};
  const SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_GENERAL, {8, 8, 8});
  Cramped<int32_t, double> s{a};
};
INSTANTIATE_TEST_SUITE_P(Threads, Faults, ::testing::Values(1, 3));

TEST_P(Faults, FolderThatIsMissing) {
  setenv("OZR_QUORBEX_FOLDER", (folder + "/missing").c_str(), 1);
  EXPECT_EQ(s.run(OZR_SOLVER_FACTOR), OZR_SOLVER_FILE_ERROR);
  EXPECT_EQ(s.run(OZR_SOLVER_SOLVE), OZR_SOLVER_NOT_READY);
  setenv("OZR_QUORBEX_FOLDER", folder.c_str(), 1);
}

TEST_P(Faults, FileThatCannotBeReadInASolve) {
  ASSERT_EQ(s.run(OZR_SOLVER_FACTOR), 0);
  EXPECT_EQ(fs::status(open_file()).permissions(), fs::perms::owner_read | fs::perms::owner_write);
  // One byte less is enough to make reading the end of the file fail.
  fs::resize_file(open_file(), fs::file_size(open_file()) - 1);
  EXPECT_EQ(s.run(OZR_SOLVER_SOLVE), OZR_SOLVER_FILE_ERROR);
}

// Returning true asks the solver to stop. The tests put in lambdas that refer to their locals, so
// they must clear it before they end: TearDown factors once more.
std::function<bool(int percent)> on_progress;

// At the start, where the room is reserved, and on the way. The limit on the size of files stands for a full disk.
TEST_P(Faults, DiskThatFillsUp) {
  const Switch limit(&core::Switches::team_limit, 1);
  rlimit before;
  getrlimit(RLIMIT_FSIZE, &before);
  // Room for L and half of U. Only the soft limit is lowered, so it can be raised again.
  const rlimit small{(data_of(s).l_size() + data_of(s).u_size() / 2) * sizeof(double), before.rlim_max};
  // With -1 the limit is there before the run starts; with 30 it comes at the first report of 30
  // percent or more. setrlimit gives 0 on success, so the callback does not ask to stop.
  for (const int from : {-1, 30}) {
    if (from < 0) setrlimit(RLIMIT_FSIZE, &small);
    on_progress = [&](int percent) { return percent >= from && setrlimit(RLIMIT_FSIZE, &small) != 0; };
    const int error = s.run(OZR_SOLVER_FACTOR_SOLVE);
    on_progress = nullptr;
    setrlimit(RLIMIT_FSIZE, &before);
    EXPECT_EQ(error, OZR_SOLVER_FILE_ERROR);
    EXPECT_EQ(s.run(OZR_SOLVER_SOLVE), OZR_SOLVER_NOT_READY);
    EXPECT_TRUE(open_file().empty());
  }
}

TEST_P(Faults, FileThatCannotBeReadInAFactorization) {
  // Alone in its team the reporting thread takes every supernode.
  const Switch limit(&core::Switches::team_limit, 1);
  on_progress = [&, file = fs::path()](int percent) mutable {
    if (percent < 50 || !file.empty()) return false;
    // Puts a write-only descriptor under the same number: writing still works, reading fails. file
    // is kept between reports, so this is done once.
    file = open_file();
    const int write_only = open(file.c_str(), O_WRONLY);
    dup2(write_only, std::stoi(file.filename()));
    close(write_only);
    return false;
  };
  EXPECT_EQ(s.run(OZR_SOLVER_FACTOR), OZR_SOLVER_FILE_ERROR);
  on_progress = nullptr;
}

TEST_P(Faults, StopAtTheStartOnTheWayOrAtTheEnd) {
  const Switch limit(&core::Switches::team_limit, 1);
  for (const int from : {0, 50, 100}) {
    int last = -1;
    // A stop wanted from 50 percent on must take effect soon: the last report has to be below 70.
    on_progress = [&](int percent) { return (last = percent) >= from; };
    EXPECT_EQ(s.run(OZR_SOLVER_FACTOR), OZR_SOLVER_STOPPED) << from;
    EXPECT_TRUE(open_file().empty());
    EXPECT_LT(last, from + 20);
  }
  on_progress = nullptr;
}

struct Direct {
  explicit Direct(const SparseSystem<double>& a, int pivoting = 0)
      : s(a, {{OZR_SOLVER_MATCHING, -1}, {OZR_SOLVER_PIVOTING, pivoting}}) {
    // The result is not checked, as one test passes a matrix that is not positive definite. The
    // driver call needs the analysis.
    s.run(OZR_SOLVER_ANALYSE_FACTOR);
    call.emplace(data_of(s));
  }
  const AllThreads all;
  DirectSolver<int32_t, double> s;
  // Optional, since it can be built only after the analysis. Declared after s, it is destroyed
  // first and does not outlive the data it refers to.
  std::optional<DriverCall<int32_t, double>> call;
};

TEST(OutOfCoreDrivers, LuRaisesAndCountsSmallPivotsAlsoWithRowInterchangesOnly) {
  // All four entries are 1, so the second pivot is 1 - 1 * 1 = 0 and gets replaced. The counts are
  // cleared below because the solver's own factorization came first.
  Direct d({OZR_SOLVER_REAL_GENERAL, {{{0, 1}, {1, 1}}, {{0, 1}, {1, 1}}}}, 2);
  data_of(d.s).factor->counts = {};
  ASSERT_EQ(d.call->factor(), 0);
  EXPECT_EQ(data_of(d.s).factor->counts.replaced, 1);
}

TEST(OutOfCoreDrivers, NameTheInputColumnOfAPivotThatIsNotPositive) {
  SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_DEFINITE, {9, 8});
  a.set(30, 30, -1);
  Direct d(a);
  // Column 30, counted from 0, is 31 in the error, by the numbering of the input and not of the
  // factor. control.error stays 0, as the file is not at fault.
  for (const auto& [mode, error] : {std::pair{0, 31}, {2, 31}, {3, 31}, {1, 0}}) {
    d.call->control.mode = mode;
    EXPECT_EQ(d.call->factor(), error) << "mode " << mode;
    EXPECT_EQ(d.call->control.error, 0);
  }
  d.call->control.buffer_size = 1;
  d.call->control.mode = 0;
  EXPECT_EQ(d.call->factor(), threaded::no_room);
  EXPECT_EQ(d.call->control.error, OZR_SOLVER_FILE_ERROR);
}

TEST(OutOfCoreDrivers, ScaleWhileLoadingAndHandOutTheUnscaledDiagonal) {
  for (const int type : {OZR_SOLVER_REAL_SYMMETRIC, OZR_SOLVER_REAL_GENERAL}) {
    const SparseSystem<double> a = grid_system<double>(type, {9, 8}, false);
    Direct d(a);
    ASSERT_EQ(d.call->factor(), 0);
    std::vector<double> expected = d.call->pivots, scales(a.n(), 2), diagonal(a.n());
    // resize fills only the new half: n scales of 2, then n of 4. A general matrix takes one from
    // each half, 2 * 4 = 8, a symmetric one 2 * 2 = 4. Powers of two keep the comparison below
    // exact.
    scales.resize(2 * a.n(), 4);
    for (double& pivot : expected) pivot *= a.general() ? 8 : 4;
    // Indices that are all 1 do here, because the scales within a half are equal.
    const std::vector<int32_t> first(data_of(d.s).ja.size(), 1);
    const int32_t on = 1;
    const auto scaled = [&](auto& arguments) {
      if constexpr (requires { arguments.scaling_on; }) {
        arguments.scaling_on = &on;
        arguments.scale_factors = scales.data();
        arguments.col_index = arguments.map_input_row = first.data();
        arguments.input_diagonal = diagonal.data();
      }
    };
    ASSERT_EQ(d.call->factor(scaled), 0);
    EXPECT_EQ(d.call->pivots, expected);
    for (int64_t j = 0; !a.general() && j < a.n(); ++j) {
      const int64_t row = data_of(d.s).new_to_old[j] - 1;
      EXPECT_EQ(diagonal[j], a.rows[row].at(row));
    }
  }
}

}  // namespace
}  // namespace ozr::test

// Without a callback this gives 0, and the run goes on.
int32_t ozr_serv_progress(const int32_t*, const int32_t* percent, const char*, size_t) {
  return ozr::test::on_progress && ozr::test::on_progress(*percent);
}
