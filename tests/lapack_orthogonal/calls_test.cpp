// Wrong arguments, missing memory, questions for work memory, calls from inside a region, requests to stop.
#include <sys/mman.h>
#include <unistd.h>

#include <functional>

#include "common/team.h"
#include "core/lapack/kernels.h"
#include "support/matrices.h"
#include "support/run.h"

// Set by the last but one test and cleared at its end. It is atomic because several threads may
// ask for it at the same time.
static std::atomic<bool> stop{false};

// Answers 0 until stop is set and 1 from then on, which the routines are expected to turn into
// info -1002.
extern "C" int32_t ozr_serv_progress(const int32_t*, const int32_t*, const char*, size_t) { return stop; }

namespace ozr::test {
namespace {

// One set of arguments for five routines. A test names just the members it changes and the rest
// keep valid defaults. Its copies are independent, as the matrices and vectors are held by value.
struct Call {
  const char *side = "L", *trans = "T";
  int64_t m = 300, n = 200, k = 200, lda = 300, lwork = 1 << 10;
  // The memory has a fixed size whatever m, n and k are set to, so a test may shrink the problem
  // without touching the storage.
  Dense<double> a = random_matrix<double>(300, 200), c = random_matrix<double>(300, 200, 2);
  std::vector<double> t = std::vector<double>(1 << 14), work = std::vector<double>(1 << 10);

  // Calls on the same object build on each other: geqrf leaves its reflectors in a and their
  // factors in t, where ormqr and orgqr look for them. An unknown name runs nothing and returns 7.
  int64_t run(const std::string& routine) {
    int64_t info = 7, size = t.size();
    double *const q = a.ptr(), *const w = work.data();
    if (routine == "geqrf") entry::geqrf(&m, &n, q, &lda, t.data(), w, &lwork, &info);
    if (routine == "gelqf") entry::gelqf(&m, &n, q, &lda, t.data(), w, &lwork, &info);
    if (routine == "orgqr") entry::orgqr(&m, &n, &k, q, &lda, t.data(), w, &lwork, &info);
    if (routine == "ormqr") entry::ormqr(side, trans, &m, &n, &k, q, &lda, t.data(), c.ptr(), &c.ld, w, &lwork, &info);
    if (routine == "getsqr") entry::getsqr(&m, &n, q, &lda, t.data(), &size, w, &lwork, &info);
    return info;
  }
};

TEST(OrthogonalCalls, WrongArgumentsAreNamedAndNothingIsWritten) {
  const Threads use(4);
  const auto expect = [&](const char* routine, Call call, int64_t info) {
    SCOPED_TRACE(testing::Message() << routine << info);
    EXPECT_EQ(call.run(routine), info);
    // A newly built Call holds the same numbers as the argument did before the run, so it serves
    // as the copy to compare with.
    EXPECT_EQ(call.a.data, Call().a.data);
    EXPECT_EQ(call.c.data, Call().c.data);
  };
  // A result of -i names the i-th argument. Most cases miss a limit by one: lda 299 for 300 rows,
  // k 201 for 200 columns, lwork 199 where 200 are needed.
  expect("geqrf", {.m = -1}, -1);
  expect("geqrf", {.n = -1}, -2);
  expect("geqrf", {.lda = 299}, -4);
  expect("orgqr", {.m = 100}, -2);
  expect("orgqr", {.k = 201}, -3);
  expect("orgqr", {.lda = 299}, -5);
  expect("orgqr", {.lwork = 199}, -8);
  expect("ormqr", {.side = "X"}, -1);
  expect("ormqr", {.trans = "X"}, -2);
  expect("ormqr", {.k = 301}, -5);
  expect("ormqr", {.lda = 299}, -7);
  expect("getsqr", {.m = 199}, -2);  // wider than tall
  expect("getsqr", {.lda = 299}, -4);
}

// The size that a routine asks for is one that it takes, also for an empty matrix. Options may be small letters.
TEST(PublishedCalls, TakeTheirOwnWorkSizeAndSmallLetters) {
  const int64_t none = 0, three = 3, one = 1;
  // By columns, a is upper triangular with rows (2, 1, 1), (0, 1, 1), (0, 0, 1). The system with b
  // = (4, 2, 1) is solved from below: 1, then 2 - 1 = 1, then (4 - 1 - 1) / 2 = 1.
  double a[9] = {2, 0, 0, 1, 1, 0, 1, 1, 1}, b[3] = {4, 2, 1}, tau[3], work[1000];
  int64_t pivots[3];
  using Routine = std::function<void(const int64_t*, int64_t*)>;
  // The calls that are given a or b have a dimension of zero, so both arrays are still intact for
  // the triangular solves after the loop.
  for (const Routine& call :
       {Routine([&](auto lwork, auto info) { entry::getri(&none, a, &one, pivots, work, lwork, info); }),
        Routine([&](auto lwork, auto info) { entry::geqlf(&none, &three, a, &one, tau, work, lwork, info); }),
        Routine([&](auto lwork, auto info) { entry::orglq(&none, &three, &none, a, &one, tau, work, lwork, info); }),
        Routine([&](auto lwork, auto info) { entry::orgql(&three, &none, &none, a, &three, tau, work, lwork, info); }),
        Routine([&](auto lwork, auto info) {
          const int64_t many = 100;  // columns without reflectors, which are not read
          std::vector<double> q(many * many);
          entry::orgqr(&many, &many, &none, q.data(), &many, tau, work, lwork, info);
        }),
        Routine([&](auto lwork, auto info) {
          entry::ormrq("L", "N", &three, &none, &one, a, &three, tau, b, &three, work, lwork, info);
        })}) {
    // A size of -1 asks for the size, which comes back in work[0]. The second call gets exactly
    // that much and must accept it.
    int64_t size = -1, info = 7;
    call(&size, &info);
    size = static_cast<int64_t>(work[0]);
    call(&size, &info);
    EXPECT_EQ(info, 0);
  }
  int64_t info = 7;
  entry::trtrs("u", "n", "n", &three, &one, a, &three, b, &three, &info);
  EXPECT_EQ(info, 0);
  for (const double x : b) EXPECT_EQ(x, 1);
  // Arguments 2 and 3 are both wrong here, and the lower number is the one to report.
  entry::trtrs("u", "?", "?", &three, &one, a, &three, b, &three, &info);
  EXPECT_EQ(info, -2);  // the first of several
}

// As far as the address space is wide, whichever processor's kernels the published routines take.
TEST(PublishedCalls, TakeColumnsFarApart) {
  const auto factored = [](int64_t ld) {
    const int64_t n = 24, width = 8;
    auto a = random_matrix<float>(n, n);
    // With a distance of 2^29 floats, 24 columns span 48 GiB. Neighbouring columns are 2^31 bytes
    // apart, and column 4 starts at element 2^31, so neither distance fits a signed 32-bit
    // integer.
    const size_t bytes = ld * n * sizeof(float);
    void* const memory =
        mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    // Any code other than 0 fails the test, so a mapping that is refused does not pass for a good
    // result.
    if (memory == MAP_FAILED) std::exit(2);
    float *const apart = static_cast<float*>(memory), t[width * n], work[width * n];
    int64_t info;
    kernel::lacpy("A", &n, &n, a.ptr(), &a.ld, apart, &ld);
    entry::geqrt(&n, &n, &width, apart, &ld, t, &width, work, &info);
    kernel::lacpy("A", &n, &n, apart, &ld, a.ptr(), &a.ld);
    munmap(memory, bytes);
    return a;
  };
  // In this style the child process starts the test program anew, so it begins with the
  // environment as it is after the variable has been removed.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  unsetenv("OPENBLAS_CORETYPE");
  EXPECT_EXIT(std::exit(difference(factored(1 << 29), factored(24)) < tolerance<float>(24) ? 0 : 1),
              ::testing::ExitedWithCode(0), "");
}

// Beside its last element the others of the second row vanish: that column changes its sign, and no other.
TEST(PublishedCalls, ReflectorsMayHoldNothingButTheirOne) {
  const int64_t m = 2, n = 3;
  // By columns, so the rows are (1, 2, 3) and (1e-200, 0, 1e200). The reflector for the second row
  // would hold about 1e-200 / 2e200, which underflows to zero. What is left is 1 - 2 = -1 for the
  // last column, turning the 3 into -3.
  double a[] = {1, 1e-200, 2, 0, 3, 1e200}, tau[2], work[2];
  int64_t info;
  entry::gerq2(&m, &n, a, &m, tau, work, &info);
  EXPECT_EQ(a[4], -3);
}

// Each routine after the factorization, with little work memory and none to be had, or inside a region.
void compare(const char* when, const std::function<void(Call&, const char*)>& run) {
  Call expected, found;
  const Threads use(4);
  // The order counts: ormqr and orgqr read what geqrf has left in the same Call, and orgqr comes
  // last because it overwrites the reflectors with Q.
  for (const char* routine : {"geqrf", "ormqr", "orgqr"}) {
    SCOPED_TRACE(testing::Message() << routine << " " << when);
    {
      // The reference is computed on one thread, and the inner scope ends that setting before the
      // run under test.
      const Threads one(1);
      EXPECT_EQ(expected.run(routine), 0);
    }
    run(found, routine);
    EXPECT_LT(difference(found.a, expected.a), tolerance<double>(300));
    EXPECT_LT(difference(found.c, expected.c), tolerance<double>(300));
  }
}

TEST(OrthogonalCalls, GiveTheirResultWithoutMemory) {
  compare("without memory", [](Call& call, const char* routine) {
    // Lives only inside this function, so the serial reference in compare still gets its memory.
    const Switch fail(&core::Switches::fail_allocation, 1);
    EXPECT_EQ(call.run(routine), 0);
  });
}

TEST(OrthogonalCalls, KeepWithinTheMemoryTheyGet) {
  const Threads use(4);
  Call call{.m = 30, .n = 20, .k = 20};
  EXPECT_EQ(call.run("geqrf"), 0);
  const auto before = call.work;
  // One element is less than the 20 columns of C, yet the call must succeed. The elements behind
  // the first are compared with their state before it, so writing past lwork is caught.
  call.lwork = 1;
  EXPECT_EQ(call.run("ormqr"), 0);
  EXPECT_TRUE(std::equal(before.begin() + 1, before.end(), call.work.begin() + 1));
}

TEST(OrthogonalCalls, ReadNothingBeyondTheMatrix) {
  const int64_t page = sysconf(_SC_PAGESIZE), m = 3, n = 2, lwork = 64;
  void* const memory = mmap(nullptr, 2 * page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  ASSERT_NE(memory, MAP_FAILED);
  // The second page is closed to all access, and the matrix is placed to end right at its start.
  // Touching even one element past the last stops the test with a fault.
  char* const end = static_cast<char*>(memory) + page;
  ASSERT_EQ(mprotect(end, page, PROT_NONE), 0);
  cdouble *const a = reinterpret_cast<cdouble*>(end) - m * n, tau[2], work[lwork];
  std::fill_n(a, m * n, cdouble(1, 2));
  int64_t info = 7;
  entry::gelqf(&m, &n, a, &m, tau, work, &lwork, &info);
  EXPECT_EQ(info, 0);

  const int64_t none = 0, one = 1;
  const double v = 1, factor = 1;
  double space;
  // C has no rows, and its pointer leads straight into the closed page, so it must not be read at
  // all.
  entry::larf("L", &none, &one, &v, &one, &factor, reinterpret_cast<double*>(end), &one, &space);
  munmap(memory, 2 * page);
}

TEST(OrthogonalCalls, EndAndAreRightInsideARegion) {
  ozr_serv_set_dynamic(0);
  compare("inside a region", [](Call& call, const char* routine) {
    // Copied before the region starts, because the master changes call while the other members
    // still need the input as it was.
    const Call before = call;
    run_team(3, [&](Team team) {
      const Threads use(4);
      Call other = before;
      // The master works on call, which compare examines afterwards. Each of the others runs on a
      // copy of its own, so no two members write to the same matrix.
      EXPECT_EQ((team.master() ? call : other).run(routine), 0);
    });
  });
  ozr_serv_set_dynamic(1);
}

TEST(OrthogonalCalls, StopWhenTheProgramAsks) {
  const Threads use(4);
  stop = true;
  EXPECT_EQ(Call{}.run("geqrf"), -1002);
  EXPECT_EQ((Call{.n = 70}.run("geqrf")), -1002);  // a tall one
  EXPECT_EQ(Call{}.run("gelqf"), -1002);
  const int64_t n = 450, one = 1, room = 4 * n;
  auto a = random_matrix<cdouble>(n, n), b = random_matrix<cdouble>(n, n, 2);
  std::vector<cdouble> alpha(n), beta(n), space(room);
  std::vector<double> reals(8 * n);
  int64_t info = 7;
  // With N for both sides no eigenvectors are wanted and their arrays are not referenced, so a can
  // stand in for them with a leading dimension of 1.
  entry::ggev("N", "N", &n, a.ptr(), &n, b.ptr(), &n, alpha.data(), beta.data(), a.ptr(), &one, a.ptr(), &one,
              space.data(), &room, reals.data(), &info);
  EXPECT_EQ(info, -1002);
  // The flag is shared by the whole program and would stop the tests that run later.
  stop = false;
}

TEST(OrthogonalCalls, AnswerHowMuchMemoryTheyTake) {
  const Threads use(4);
  for (const char* routine : {"geqrf", "ormqr", "orgqr"}) {
    // Asking for the size must leave both matrices alone. The answer in work[0] has to cover at
    // least one element for each of the 200 columns.
    Call call{.lwork = -1};
    EXPECT_EQ(call.run(routine), 0);
    EXPECT_EQ(call.a.data, Call().a.data);
    EXPECT_EQ(call.c.data, Call().c.data);
    EXPECT_GE(call.work[0], 200);
  }
}

}  // namespace
}  // namespace ozr::test
