// Bad input, phases out of turn, and memory that runs out.
#include "sparse_qr/problem.h"

namespace ozr::test {
namespace {

using P = Problem<double, int32_t>;
using Qr = P::Qr;
using OtherQr = SparseQr<float, int32_t>;

// Has at least as many rows as columns, and independent columns, so all phases succeed without the
// hint to drop columns.
Csr<double, int32_t> small() { return grid_gradient<double>(4, 2, 1.0); }

TEST(SparseQrFailures, ArgumentsAreCheckedInOrder) {
  enum Null { none, no_a, no_x, no_b };
  // Cases with two errors show the order. A null pointer gives 1 even with 0 columns or operation
  // 11. 0 columns give 3 even with operation 11, and so do negative strides. Operation 11 gives 6
  // when nothing else is wrong. A stride of 0 for b passes in the last case.
  const struct {
    Null null;
    int op, layout, columns, ldx, ldb, status;
  } cases[] = {
      {no_a, 10, 102, 0, 1, 1, 1},  {no_x, 11, 102, 1, 1, 1, 1},  {no_b, 10, 102, 1, 1, 1, 1},
      {none, 11, 102, 0, 1, 1, 3},  {none, 10, 102, 2, -1, 1, 3}, {none, 10, 102, 1, 1, -1, 3},
      {none, 11, 102, 1, 1, 1, 6},  {none, 10, 101, 1, 2, 1, 6},  {none, 10, 102, 2, 99, 99, 6},
      {none, 10, 101, 3, 1, 99, 0}, {none, 10, 0, 2, 2, 0, 0},
  };
  P p(small());
  ASSERT_EQ(p.all(), 0);
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    // Room for m values, because qmult yields that many; a solution has n, which is no more.
    p.fresh(p.m);
    auto* const a = c.null == no_a ? nullptr : p.handle;
    double* const x = c.null == no_x ? nullptr : p.x.data();
    const double* const b = c.null == no_b ? nullptr : p.b.data();
    EXPECT_EQ(Qr::solve(c.op, a, nullptr, c.layout, c.columns, x, c.ldx, b, c.ldb), c.status);
    EXPECT_EQ(Qr::qmult(c.op, a, c.layout, c.columns, x, c.ldx, b, c.ldb), c.status);
    EXPECT_EQ(Qr::rsolve(c.op, a, c.layout, c.columns, x, c.ldx, b, c.ldb), c.status);
    EXPECT_EQ(Qr::all(c.op, a, general, c.layout, c.columns, x, c.ldx, b, c.ldb), c.status);
    // x must be written if the call succeeds and left alone if it fails.
    EXPECT_EQ(p.untouched(), c.status != 0);
  }
  const ozr_sparse_descriptor symmetric{OZR_SPARSE_SYMMETRIC, OZR_SPARSE_LOWER, OZR_SPARSE_NON_UNIT};
  EXPECT_EQ(Qr::reorder(p.handle, symmetric), 6);
  EXPECT_EQ(Qr::all(10, p.handle, symmetric, 102, 1, p.fresh(p.n), 1, p.b.data(), 1), 6);
  EXPECT_EQ(Qr::reorder(nullptr, symmetric), 1);
  EXPECT_EQ(Qr::factorize(nullptr, nullptr), 1);
  EXPECT_EQ(Qr::set_hint(nullptr, 0), 1);
  EXPECT_EQ(p.hint(2), 3);

  std::vector<float> single(p.m);
  EXPECT_EQ(OtherQr::factorize(p.handle, nullptr), 6);
  EXPECT_EQ(OtherQr::solve(10, p.handle, nullptr, 102, 1, single.data(), 1, single.data(), 1), 6);
  EXPECT_EQ(OtherQr::all(10, p.handle, general, 102, 1, single.data(), 1, single.data(), 1), 6);
  EXPECT_EQ(p.solve(), 0);  // none of these has cost the factors
}

TEST(SparseQrFailures, ReorderRefusesWhatItCannotFactor) {
  const Csr<double, int32_t> wide{1, 2, 0, {0, 2}, {0, 1}, {1, 1}}, empty{2, 2, 0, {0, 0, 0}, {}, {}},
      no_columns{2, 0, 0, {0, 0, 0}, {}, {}}, nothing{0, 0, 0, {0}, {}, {}};
  for (const auto& a : {wide, empty, no_columns, nothing}) {
    P p(a);
    EXPECT_EQ(p.reorder(), 3);
    // A refused reorder leaves no analysis behind, so factorize reports 1 as if it had never been
    // called.
    EXPECT_EQ(p.factorize(), 1);
  }
  for (const int format : {OZR_SPARSE_COO, OZR_SPARSE_CSC, OZR_SPARSE_BSR})
    EXPECT_EQ(P(small(), {.format = format}).reorder(), 6);

  EXPECT_EQ(Qr::reorder(Stored<cdouble, int32_t>({}, 3, 3).handle, general), 5);
  auto a = small();
  Owner<double, int32_t> pattern;
  ozr_sparse_d_create_csr_i4(&pattern.handle, 0, a.rows, a.columns, &a.start[0], &a.start[1], a.index.data(), nullptr);
  EXPECT_EQ(Qr::reorder(pattern.handle, general), 5);
}

TEST(SparseQrFailures, PhasesComeInTurn) {
  P p(small());
  const auto expect_no_factors = [&] {
    EXPECT_EQ(p.solve(), 1);
    EXPECT_EQ(p.qmult(), 1);
    EXPECT_EQ(p.rsolve(p.b), 1);
  };
  EXPECT_EQ(p.factorize(), 1);
  expect_no_factors();
  ASSERT_EQ(p.all(), 0);
  // A new analysis drops the factors made with the one before, so solving needs another factorize.
  ASSERT_EQ(p.reorder(), 0);
  expect_no_factors();

  ASSERT_EQ(p.factorize(), 0);
  // Makes the next allocation fail. A failed factorize costs the old factors too, and a failed
  // reorder costs the analysis as well, so factorize returns 1 in the end.
  ozr_core_switches()->fail_allocation = 1;
  EXPECT_EQ(p.factorize(), 2);
  expect_no_factors();
  ozr_core_switches()->fail_allocation = 1;
  EXPECT_EQ(p.reorder(), 2);
  EXPECT_EQ(p.factorize(), 1);
}

TEST(SparseQrFailures, AnyAllocationMayFail) {
  const AllThreads all_threads;
  const auto grid = grid_gradient<double>(6, 3, 1.0);
  Dense<double> powers(40, 30);  // some of which are dropped
  for (int64_t j = 0; j < powers.columns; ++j)
    for (int64_t i = 0; i < powers.rows; ++i) powers(i, j) = std::pow((i + 1) / 40.0, j);
  auto& switches = *ozr_core_switches();
  const int64_t blocks = switches.live_blocks;
  for (const int count : {1, 3}) {
    const Threads threads(count);
    // Three threads get the grid; one thread gets the powers, together with the hint that lets
    // columns be dropped.
    P p(count > 1 ? grid : compressed<double, int32_t>(powers));
    p.hint(count == 1);
    ASSERT_EQ(p.all(), 0);
    const auto solution = p.x;
    int failures = 0;
    // Calls p.all on the same handle, failing a later allocation each time, until unused shows
    // that the failure was not reached. This also proves that a handle recovers. A call can
    // succeed despite a failure, and then its solution must match the undisturbed one.
    for (int64_t n = 1, unused = 0; !unused; ++n) {
      switches.fail_allocation = n;
      const int status = p.all();
      unused = switches.fail_allocation.exchange(0);
      // The matrix products get by without their memory.
      if (status == 0) ASSERT_LT(difference(p.x, solution), tolerance<double>(30)) << n;
      else ASSERT_TRUE(status == OZR_SPARSE_NO_MEMORY && p.untouched() && unused <= 0) << n;
      failures += status != 0;
    }
    // Guards against a loop that ends early and so tests next to nothing.
    EXPECT_GT(failures, 50);
  }
  EXPECT_EQ(switches.live_blocks, blocks);
}

TEST(SparseQrFailures, ThreadSettingsStayAsTheyWere) {
  const AllThreads all_threads;
  const Threads none_of_its_own(0);
  ASSERT_EQ(P(small()).all(), 0);
  // Setting the number returns the one set before, so 0 shows that the solver has put back what it
  // found.
  EXPECT_EQ(ozr_serv_set_num_threads_local(0), 0);
}

}  // namespace
}  // namespace ozr::test
