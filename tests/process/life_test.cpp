// The library in the life of a process: its start, forks, its end, and little room for stacks and buffers.
#include <pthread.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <thread>

#include "ozr/fft.h"
#include "ozr/gemm.h"
#include "ozr/lapack.h"
#include "ozr/serv.h"
#include "ozr/threaders.h"
#include "support/child.h"
#include "support/matrices.h"
#include "support/run.h"
#include "support/solver.h"

namespace ozr::test {
namespace {

// Runs `job` in a process that has just loaded the library. It must end well, and in time.
template <class Job>
void in_new_process(Job job) {
  // The style "threadsafe" starts the test program anew for the child, where a plain fork would
  // copy a library already in use. The alarm kills a child that hangs, which is no exit with code
  // 0.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT((alarm(20), std::exit(job() ? 0 : 1)), ::testing::ExitedWithCode(0), "");
}

// Its kernels take buffers of the published BLAS.
bool solves(int64_t n) {
  // The right side is made before the call, as gesv overwrites `a` with its factors and b with the
  // solution. info starts at -1, so a call that sets nothing counts as failed.
  auto a = random_definite<double>(n);
  const auto x = random_matrix<double>(n, 1);
  auto b = multiply(a, x);
  std::vector<int64_t> pivots(n);
  int64_t info = -1;
  entry::gesv(&n, &b.columns, a.ptr(), &n, pivots.data(), b.ptr(), &n, &info);
  return info == 0 && difference(b, x) < tolerance<double>(n);
}

// Linux keeps one entry in this directory for each thread of the process.
int64_t threads_of_process() {
  return std::distance(std::filesystem::directory_iterator("/proc/self/task"), std::filesystem::directory_iterator());
}

TEST(Process, LoadingStartsNoThread) {
  // The child inherits the variable: four threads are asked for, and yet none may start before the
  // first call.
  setenv("OPENBLAS_NUM_THREADS", "4", 1);
  in_new_process([] { return threads_of_process() == 1; });
}

TEST(Process, EndsWhileOthersCompute) {
  in_new_process([] {
    // Static, because the detached threads go on counting after this function has returned.
    static std::atomic<int> calls{0};
    for (int t = 0; t < 2; ++t)
      std::thread([] {
        // The loop has no end, so both threads still compute while the process exits. A wrong
        // result leaves at once with code 2.
        for (const Threads use(2);; ++calls)
          if (!solves(100)) _exit(2);
      }).detach();
    while (calls < 4) usleep(1000);
    // Streams are flushed after all destructors have run. This one takes its time.
    const auto slowly = [](void*, const char*, size_t size) -> ssize_t { return usleep(200'000), size; };
    // The stream is never closed, so the 'x' waits in its buffer until exit writes it.
    return std::fputc('x', fopencookie(nullptr, "w", {nullptr, slowly, nullptr, nullptr})) != EOF;
  });
}

TEST(Process, ParentAndChildGoOnAfterAFork) {
  const Threads use(4);
  const AllThreads all;
  ASSERT_TRUE(solves(400));
  // The parent must have workers at the fork. Only the thread that forks lives on in the child,
  // which has to start workers of its own.
  ASSERT_GT(threads_of_process(), 1);
  const auto child = [] {
    alarm(20);
    if (solves(400) && threads_of_process() > 1) std::printf("solved on threads");
  };
  EXPECT_EQ(output_of({}, child), "solved on threads");
  EXPECT_TRUE(solves(400));
}

template <class Job>
bool succeeds_in_child(Job job) {
  // A child does not inherit a pending alarm and sets its own. _exit leaves out the exit handlers
  // and stream buffers copied from the parent. A death by signal gives a status other than 0 and
  // so fails too.
  const pid_t child = fork();
  if (child == 0) {
    alarm(10);
    _exit(job() ? 0 : 1);
  }
  int status = -1;
  return waitpid(child, &status, 0) == child && status == 0;
}

TEST(Process, AChildComputesWhoseParentOnlyHadRegionsOfItsOwn) {
  in_new_process([] {
#pragma omp parallel num_threads(3)
    // This team is the test's own; the library has not been called when the fork comes.
    usleep(1);
    return succeeds_in_child([] {
      const Threads use(4);
      const AllThreads all;
      return solves(400);
    });
  });
}

TEST(Process, AChildComputesThatWasForkedDuringTheFirstCall) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "its allocator can hang in a child forked while others allocate";
#endif
  in_new_process([] {
    bool right = true;
    // Each round runs in a child of its own, as a process has only one first call. This process
    // must not call the library itself, or the children would inherit a start already done. The
    // delay moves the inner fork along the course of that call.
    for (int delay = 0; delay < 60 && right; ++delay)
      right = succeeds_in_child([&] {
        std::atomic<bool> begun = false;
        std::thread first([&] {
          begun = true;
          for (int i = 0; i < 300 * delay; ++i) __builtin_ia32_pause();
          ozr_serv_get_max_threads();
        });
        while (!begun) continue;
        const bool child_right = succeeds_in_child([] { return ozr_serv_get_max_threads() > 0; });
        first.join();
        return child_right;
      });
    return right;
  });
}

TEST(Process, AChildEntersWhatAnotherThreadWasIn) {
  in_new_process([] {
    // Static, as the function handed to the threader is a plain pointer and cannot capture.
    static std::atomic<bool> entered = false, over = false;
    std::thread inside([] {
      ozr_hrq_serv_threader_ordered(nullptr, nullptr, nullptr, nullptr, [](void*, void*, void*, void*) {
        for (entered = true; !over;) usleep(1000);
      });
    });
    while (!entered) usleep(1000);
    // The thread that is inside does not exist in the child and can never leave there. A child
    // that waited for it would be ended by its alarm.
    const bool child_enters = succeeds_in_child([] {
      ozr_hrq_serv_threader_ordered(nullptr, nullptr, nullptr, nullptr, [](void*, void*, void*, void*) {});
      return true;
    });
    over = true;
    inside.join();
    return child_enters;
  });
}

TEST(Process, AChildFactorsThatWasForkedWhileOthersDid) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "its allocator can hang in a child forked while others allocate";
#endif
  in_new_process([] {
    const auto factors = [](int times) {
      DirectSolver<int32_t, double> s(grid_system<double>(OZR_SOLVER_REAL_DEFINITE, {3, 2}));
      int error = s.run(OZR_SOLVER_ANALYSE);
      for (int k = 0; k < times && !error; ++k) error = s.run(OZR_SOLVER_FACTOR);
      return error == 0;
    };
    std::atomic<bool> over = false;
    std::vector<std::thread> others;
    for (int t = 0; t < 3; ++t)
      others.emplace_back([&] {
        while (!over) factors(200);
      });
    bool right = true;
    for (int forks = 0; forks < 150 && right; ++forks) right = succeeds_in_child([&] { return factors(5); });
    // Must come before the joins, as the loops end on nothing else.
    over = true;
    for (std::thread& other : others) other.join();
    return right;
  });
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // which need much of both

TEST(Process, SolvesWithLittleAddressSpaceLeft) {
  in_new_process([] {
    const Threads use(4);
    const AllThreads all;
    rlim_t pages = 0;
    // The first number in statm is the size of the address space in pages. The limit leaves 64 MiB
    // on top of it for all new stacks and buffers.
    std::ifstream("/proc/self/statm") >> pages;
    const rlim_t most = pages * getpagesize() + (64 << 20);
    const rlimit limit{most, most};
    return setrlimit(RLIMIT_AS, &limit) == 0 && solves(400);
  });
}

TEST(Process, AThreadMayComeFirstWhenNoMemoryIsLeft) {
  in_new_process([] {
    // Only the soft limit drops to zero. The hard one stays open, so that the limit can be raised
    // again below.
    const rlimit none{0, RLIM_INFINITY}, any{RLIM_INFINITY, RLIM_INFINITY};
    setrlimit(RLIMIT_AS, &none);
    void** taken = nullptr;
    // Takes what the heap still has, in blocks from 1 MiB down to the size of a pointer. Each
    // block holds the address of the one taken before it, so the list needs no memory of its own.
    for (size_t bytes = 1 << 20; bytes >= sizeof(void*); bytes /= 2)
      while (auto** const block = static_cast<void**>(std::malloc(bytes))) {
        *block = taken;
        taken = block;
      }
    const int64_t n = 300;
    const bool counts = ozr_serv_get_max_threads() > 0, refused = !ozr_blas_dgemm_alloc("A", &n, &n, &n);
    while (taken) std::free(std::exchange(taken, static_cast<void**>(*taken)));
    setrlimit(RLIMIT_AS, &any);
    return counts && refused && solves(400);
  });
}

TEST(Process, ALengthBeyondAllMemoryIsRefusedAtOnce) {
  in_new_process([] {
    // Over 2^52 points of 16 bytes make more than 2^56 bytes, a number that still fits 64 bits.
    const int64_t n = (int64_t{1} << 52) + 21;
    ozr_fft* fft = nullptr;
    ozr_fft_create(&fft, OZR_FFT_COMPLEX, OZR_FFT_DOUBLE, 1, &n);
    return ozr_fft_commit(fft) == OZR_FFT_NO_MEMORY;
  });
}

bool multiplies() {
  // One product in two ways: gemm on plain matrices, and gemm_compute on an A packed beforehand.
  // The larger error decides.
  const int64_t n = 300;
  const double one = 1, zero = 0;
  const auto a = random_matrix<double>(n, n), expected = multiply(a, a);
  Dense<double> plain(n, n), from_packed(n, n);
  entry::gemm("N", "N", &n, &n, &n, &one, a.ptr(), &n, a.ptr(), &n, &zero, plain.ptr(), &n);
  double* const packed = ozr_blas_dgemm_alloc("A", &n, &n, &n);
  entry::gemm_pack("A", "N", &n, &n, &n, &one, a.ptr(), &n, packed);
  entry::gemm_compute("P", "N", &n, &n, &n, packed, &n, a.ptr(), &n, &zero, from_packed.ptr(), &n);
  ozr_blas_dgemm_free(packed);
  return std::max(difference(plain, expected), difference(from_packed, expected)) < tolerance<double>(n);
}

bool factors_a_band(int64_t side) {
  const int64_t n = 300;
  // gbtrf wants 2 kl + ku + 1 rows, of which kl are room for what row exchanges fill in: 10 rows
  // for a side of 3, 301 for 100.
  auto band = random_matrix<cdouble>(3 * side + 1, n);
  std::vector<int64_t> pivots(n);
  int64_t info = -1;
  entry::gbtrf(&n, &n, &side, &side, band.ptr(), &band.ld, pivots.data(), &info);
  return info == 0;
}

TEST(Process, WorksOnSmallStacks) {
  in_new_process([] {
    pthread_attr_t small;
    pthread_attr_init(&small);
    pthread_attr_setstacksize(&small, 128 << 10);
    pthread_attr_setguardsize(&small, 1 << 20);  // so that no frame can leap over it
    // Holds for threads started from now on without attributes of their own, so the work goes to a
    // new thread; the present one keeps its stack.
    pthread_setattr_default_np(&small);
    bool right = true;
    std::thread([&] {
      for (const int threads : {1, 3}) {
        const Threads use(threads);
        right &= multiplies() && solves(400) && factors_a_band(3) && factors_a_band(100);
      }
    }).join();
    return right;
  });
}

#endif

}  // namespace
}  // namespace ozr::test
