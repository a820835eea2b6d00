// What the factorizations share: wrong arguments, calls from inside a region, and a program that wants them to stop.
#include <atomic>

#include "common/team.h"
#include "lapack_lu/teams.h"
#include "ozr/lapack.h"

// Checks how the LU and Cholesky drivers treat wrong arguments, nested calls, whole solves and a
// request to stop. Call bundles valid arguments for a system of order 300, and each test changes
// only what it is about. The program's own ozr_serv_progress answers with stop, which is false
// except during the last test; as the tests share it, that test has to set it back.
static std::atomic<bool> stop{false};

extern "C" int32_t ozr_serv_progress(const int32_t*, const int32_t*, const char*, size_t) { return stop; }

namespace ozr::test {
namespace {

struct Call {
  const char* uplo = "L";
  int64_t m = 300, n = 300, nfact = 200, lda = 300;
  Dense<double> a = random_definite<double>(300);
  // With braces, {300} would be a list of one pivot instead of 300 zeros.
  std::vector<int64_t> pivots = std::vector<int64_t>(300);

  // The first letter picks the routine, so "npi" runs getrfnpi. info starts as 7, which no check
  // expects, so a call that doesn't set it fails.
  int64_t run(const char* routine) {
    int64_t info = 7;
    if (*routine == 'g') entry::getrf(&m, &n, a.ptr(), &lda, pivots.data(), &info);
    if (*routine == 'n') entry::getrfnpi(&m, &n, &nfact, a.ptr(), &lda, &info);
    if (*routine == 'p') entry::potrf(uplo, &n, a.ptr(), &lda, &info);
    return info;
  }
};

TEST(Factorizations, WrongArgumentsAreNamedAndNothingIsWritten) {
  const Threads use(4);
  const auto before = Call().a.data;
  const auto expect = [&](const char* routine, Call call, int64_t info) {
    SCOPED_TRACE(testing::Message() << routine << info);
    EXPECT_EQ(call.run(routine), info);
    EXPECT_EQ(call.a.data, before);
  };
  expect("getrf", {.m = -1}, -1);
  expect("getrf", {.n = -1}, -2);
  expect("getrf", {.lda = 299}, -4);
  expect("npi", {.nfact = 301}, -3);
  // getrfnpi takes nfact as third argument, so lda is its fifth, where getrf has it fourth.
  expect("npi", {.lda = 299}, -5);
  expect("potrf", {.uplo = "X"}, -1);
  expect("potrf", {.n = -1}, -2);
  expect("potrf", {.lda = 299}, -4);
}

TEST(Factorizations, EndAndAreRightInsideARegion) {
  ozr_serv_set_dynamic(0);
  const UseTeam narrow("GETRF", {4, 2, 0});
  // Each of the three members factors matrices of its own while asking for four threads.
  run_team(3, [](Team) {
    const Threads use(4);
    for (const char* routine : {"getrf", "potrf"}) {
      Call nested, alone;
      EXPECT_EQ(nested.run(routine), 0);
      // Declared after the nested call, so that only the reference runs on one thread.
      const Threads one(1);
      alone.run(routine);
      EXPECT_LT(difference(nested.a, alone.a), tolerance<double>(300));
    }
  });
  ozr_serv_set_dynamic(1);
}

TEST(Factorizations, SolveSystemsInOneCall) {
  const Threads use(4);
  const Road lu("lu.team"), cholesky("potrf.team");
  const auto x = random_matrix<double>(300, 5);
  for (const bool definite : {false, true}) {
    Call c;
    const int64_t columns = 5;
    int64_t info = 7;
    // The right-hand side is made from x, so the solution is known.
    auto b = multiply(c.a, x);
    if (definite) entry::posv("L", &c.n, &columns, c.a.ptr(), &c.lda, b.ptr(), &b.ld, &info);
    else entry::gesv(&c.n, &columns, c.a.ptr(), &c.lda, c.pivots.data(), b.ptr(), &b.ld, &info);
    EXPECT_EQ(info, 0);
    EXPECT_LT(difference(b, x), tolerance<double>(300));
  }
  EXPECT_EQ(lu.runs() + cholesky.runs(), 2);
}

TEST(Factorizations, StopWhenTheProgramAsks) {
  stop = true;
  const UseTeam use("GETRF", {4, 2, 0});
  // Both routines must return the code for a stopped run instead of the 0 they give otherwise.
  for (const char* routine : {"getrf", "potrf"}) EXPECT_EQ(Call().run(routine), -1002);
  stop = false;
}

}  // namespace
}  // namespace ozr::test
