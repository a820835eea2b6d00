// Symmetric and Hermitian indefinite factorizations through their drivers: the factors must give the matrix
// back, and the solves must accept them.
#include <atomic>
#include <string>
#include <thread>

#include "core/lapack/kernels.h"
#include "core/lapack/tuning.h"
#include "ozr/lapack.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

// Factors symmetric and Hermitian matrices, full and packed, and checks the factors by multiplying
// them out and by solving with them. The constructor of Factored poisons what the routines mustn't
// read, calls the driver for its Kind and unpacks packed factors into f, so that rebuild reads
// both storages alike, while solve passes them on in the storage they were made in. The tests vary
// the pivots that a matrix leads to, the threads, the team limit and failing allocations. Others
// compare the inverse with the serial kernel, call the panel routines directly and change the
// thread count during factorizations.
template <class T>
class Indefinite : public ::testing::Test {};
TYPED_TEST_SUITE(Indefinite, Elements);

struct Kind {
  char uplo;
  bool hermitian, packed;
  // The name is also the key for the tuning of the block size: Hermitian and packed gives HPTRF,
  // symmetric and full gives SYTRF.
  std::string routine() const {
    return std::string(hermitian ? "H" : "S") + (packed ? 'P' : hermitian ? 'E' : 'Y') + "TRF";
  }
  bool stores(int64_t i, int64_t j) const { return uplo == 'U' ? i <= j : i >= j; }
};
template <class T>
std::vector<Kind> kinds() {
  // Complex elements get eight kinds, real ones four, as Hermitian would be the same as symmetric
  // there.
  std::vector<Kind> all;
  for (char uplo : {'U', 'L'})
    for (bool packed : {false, true})
      for (bool hermitian : {false, true})
        if (is_complex<T> || !hermitian) all.push_back({uplo, hermitian, packed});
  return all;
}
std::string text(const Kind& k) {
  return std::string(k.hermitian ? "Hermitian " : "symmetric ") + (k.packed ? "packed " : "full ") + k.uplo;
}

// A factored matrix. The triangle that isn't stored holds no numbers, before and after, nor do the imaginary parts of a
// Hermitian diagonal, before.
template <class T>
struct Factored {
  Kind kind;
  Dense<T> f;
  std::vector<T> ap;
  std::vector<int64_t> pivots;
  // No routine returns -99, so an info that was never set stands out.
  int64_t n, info = -99;

  Factored(const Dense<T>& a, Kind k) : kind(k), f(a.rows, a.rows, 3), pivots(a.rows), n(a.rows) {
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < n; ++i) {
        // A routine that reads the other triangle carries the NaN into its factors, where rebuild
        // brings it to light.
        f(i, j) = kind.stores(i, j) ? a(i, j) : T(NAN);
        if constexpr (is_complex<T>)
          if (kind.hermitian && i == j) f(i, j) = T(std::real(a(i, j)), NAN);
        // Column by column is the order of packed storage. For 'L' and n = 3 that is (0,0), (1,0),
        // (2,0), (1,1), (2,1), (2,2).
        if (kind.stores(i, j)) ap.push_back(f(i, j));
      }
    if (kind.packed) {
      if constexpr (is_complex<T>) {
        if (kind.hermitian) entry::hptrf(&kind.uplo, &n, ap.data(), pivots.data(), &info);
      }
      if (!kind.hermitian) entry::sptrf(&kind.uplo, &n, ap.data(), pivots.data(), &info);
      // Walks the elements in the order in which they were pushed, which puts each factor entry
      // back in its place.
      auto next = ap.begin();
      for (int64_t j = 0; j < n; ++j)
        for (int64_t i = 0; i < n; ++i)
          if (kind.stores(i, j)) f(i, j) = *next++;
    } else {
      // A length of -1 only asks for the work space, and the answer comes back in the first
      // element of work, as a T.
      T size;
      const int64_t ask = -1;
      full(&size, &ask);
      std::vector<T> work(static_cast<int64_t>(std::real(size)));
      const int64_t lwork = work.size();
      full(work.data(), &lwork);
      // Full storage hands the unused triangle to the routine, so it must still be NaN afterwards.
      for (int64_t j = 0; j < n; ++j)
        for (int64_t i = 0; i < n; ++i) EXPECT_TRUE(kind.stores(i, j) || std::isnan(std::real(f(i, j))));
    }
  }
  void full(T* work, ozr_in lwork) {
    // The Hermitian routines exist for complex elements only, so the branch mustn't be compiled
    // for real ones.
    if constexpr (is_complex<T>)
      if (kind.hermitian) return entry::hetrf(&kind.uplo, &n, f.ptr(), &f.ld, pivots.data(), work, lwork, &info);
    entry::sytrf(&kind.uplo, &n, f.ptr(), &f.ld, pivots.data(), work, lwork, &info);
  }

  // b is a copy that the solver overwrites with the solution.
  Dense<T> solve(Dense<T> b) const {
    int64_t failed = 0;
    const int64_t* const p = pivots.data();
    if constexpr (is_complex<T>)
      if (kind.hermitian) {
        if (kind.packed) entry::hptrs(&kind.uplo, &n, &b.columns, ap.data(), p, b.ptr(), &b.ld, &failed);
        else entry::hetrs(&kind.uplo, &n, &b.columns, f.ptr(), &f.ld, p, b.ptr(), &b.ld, &failed);
        return b;
      }
    if (kind.packed) entry::sptrs(&kind.uplo, &n, &b.columns, ap.data(), p, b.ptr(), &b.ld, &failed);
    else entry::sytrs(&kind.uplo, &n, &b.columns, f.ptr(), &f.ld, p, b.ptr(), &b.ld, &failed);
    return b;
  }

  // Step by step from the last one: the step's multipliers around what is there, then its interchange.
  Dense<T> rebuild() const {
    // Complex symmetric matrices are mirrored without conjugation.
    const auto mirrored = [&](T x) { return kind.hermitian ? conjugate(x) : x; };
    Dense<T> a(n, n);
    // The factorization with 'U' runs from the last column to the first, with 'L' from the first
    // to the last.
    const int64_t on = kind.uplo == 'U' ? -1 : 1;
    struct Step {
      int64_t p, last;
    };
    std::vector<Step> steps;
    for (int64_t p = on < 0 ? n - 1 : 0; p >= 0 && p < n; p = steps.back().last + on) {
      // A negative pivot marks a block of two, p and its neighbour in the direction of travel.
      // With 'L' and pivots 1, -3, -3 the steps are {0, 0} and {1, 2}, and the next p = 3 ends the
      // loop.
      steps.push_back({p, pivots[p] < 0 ? p + on : p});
      a(p, p) = f(p, p);
      if (const int64_t q = steps.back().last; q != p) {
        EXPECT_EQ(pivots[p], pivots[q]);
        // Both rows of a block carry the same pivot. f(q, p) lies in the stored triangle for
        // either uplo, and f(p, q) is NaN in full storage.
        a(q, q) = f(q, q), a(q, p) = f(q, p), a(p, q) = mirrored(f(q, p));
      }
    }
    // The matrix is a nest of steps around the block diagonal, the last step innermost, so they
    // are undone in reverse.
    for (auto step = steps.rbegin(); step != steps.rend(); ++step) {
      const auto [p, last] = *step;
      // The multipliers of a step lie in the rows that were still to be factored: above the block
      // for 'U', below it for 'L'.
      const int64_t first = on < 0 ? 0 : last + 1, end = on < 0 ? last : n;
      // Visits p and, for a block of two, last as well. The rows c that are read lie outside first
      // to end, so the additions don't disturb them.
      for (int64_t c = p;; c = last) {
        for (int64_t j = 0; j < n; ++j)
          for (int64_t r = first; r < end; ++r) a(r, j) += f(r, c) * a(c, j);
        if (c == last) break;
      }
      // The same multipliers from the right, mirrored, which makes a symmetric or Hermitian again.
      for (int64_t c = p;; c = last) {
        for (int64_t r = first; r < end; ++r)
          for (int64_t i = 0; i < n; ++i) a(i, r) += a(i, c) * mirrored(f(r, c));
        if (c == last) break;
      }
      // Pivots count from 1 and the sign only marks the block: -7 means row 6. In a block of two
      // it is last, not p, that was interchanged. The factorization swaps before it eliminates, so
      // here the swap comes after the multipliers.
      const int64_t other = std::abs(pivots[p]) - 1;
      for (int64_t j = 0; j < n; ++j) std::swap(a(last, j), a(other, j));
      for (int64_t i = 0; i < n; ++i) std::swap(a(i, last), a(i, other));
    }
    return a;
  }
};

// Matrices that lead to every kind of pivot.
template <class T>
Dense<T> matrix(const std::string& what, int64_t n, bool hermitian) {
  auto a = random_symmetric<T>(n, 5, hermitian);
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < n; ++i) {
      // No single diagonal element can start the elimination, which forces blocks of two.
      if (what == "zero diagonal" && i == j) a(i, j) = 0;
      // Rows and columns 4, 13, 22 and so on vanish entirely, so the matrix is singular from order
      // 5 on.
      if (what == "zero lines" && (i % 9 == 4 || j % 9 == 4)) a(i, j) = 0;
      // Element (2, 1) is 4 * 2 = 8. Powers of two leave no rounding, so one step cancels
      // everything exactly.
      if (what == "rank one") a(i, j) = T(real_t<T>(1 << (i % 3 + j % 3)));  // the rest becomes exactly zero
      if (what == "definite" && i == j) a(i, j) = real_t<T>(2 * n);
    }
  return a;
}

TYPED_TEST(Indefinite, FactorsGiveTheMatrixBack) {
  using T = TypeParam;
  for (const char* what : {"random", "zero diagonal", "zero lines", "rank one", "definite"})
    for (const Kind& kind : kinds<T>())
      for (int64_t n : {1, 2, 97}) {
        // Blocks of 10 make order 97 pass through several panels.
        const core::TuningAnswer narrow(query::block_size, kind.routine().c_str(), 10);
        const auto a = matrix<T>(what, n, kind.hermitian);
        for (int threads : {1, 2, 7}) {
          const Threads use(threads);
          const Factored<T> factored(a, kind);
          SCOPED_TRACE(text(kind) + ", " + what + " " + std::to_string(n) + " on " + std::to_string(threads));
          EXPECT_LT(difference(factored.rebuild(), a), tolerance<T>(n));
          // Small orders break the rule for info below: "zero diagonal" of order 1 is a zero
          // matrix, and "zero lines" has no row 4 yet.
          if (n < 97) continue;
          const std::string name = what;
          // After the first pivot the rest is zero, so info names the second column to be
          // factored: 2 for 'L', and 96 for 'U', which begins at 97.
          if (name == "rank one") EXPECT_EQ(factored.info, kind.uplo == 'U' ? 96 : 2);
          else EXPECT_EQ(factored.info > 0, name == "zero lines");
        }
      }
}

// Threads share the columns of the panels too.
TYPED_TEST(Indefinite, SolvesOnTeams) {
  using T = TypeParam;
  // Six blocks of 50 and a single column left over.
  const int64_t n = 301, nb = 50;
  const auto b = random_matrix<T>(n, 2, 3);
  for (const Kind& kind : kinds<T>()) {
    const core::TuningAnswer shared(query::crossover, "LASYF", 2048);
    ozr_core_set_tuning(query::block_size, kind.routine().c_str(), nb);
    const auto a = random_symmetric<T>(n, 7, kind.hermitian);
    for (const auto& [threads, granted] : {std::pair{1, 0}, {4, 0}, {7, 0}, {7, 3}}) {
      const Threads use(threads);
      const Switch limit(&core::Switches::team_limit, granted);
      const Road road(kind.packed ? "lapack.indefinite.packed" : "lapack.indefinite.full");
      const auto x = Factored<T>(a, kind).solve(b);
      double largest = 0;  // the random matrix can be badly conditioned: then x is large
      for (const T& element : x.data) largest = std::max<double>(largest, std::abs(element));
      EXPECT_LT(difference(multiply(a, x), b) / largest, tolerance<T>(n)) << text(kind) << " on " << threads;
      // A limit of 3 on 7 threads still leaves a team, so only the run on one thread stays off
      // this road.
      EXPECT_EQ(road.runs() > 0, threads > 1);
    }
  }
}

TYPED_TEST(Indefinite, InversesMatchTheKernel) {
  using T = TypeParam;
  const int64_t n = 421;
  std::vector<T> work(n);
  const Threads use(3);
  for (const char* what : {"zero diagonal", "zero lines"})
    for (const char uplo : {'U', 'L'}) {
      const Road road("lapack.sytri.columns");
      const Factored<T> factored(matrix<T>(what, n, false), {uplo, false, false});
      const auto inverted = [&](auto invert) {
        // Each inversion overwrites its own copy, so both start from the same factors.
        auto f = factored.f;
        int64_t info;
        invert(&uplo, &n, f.ptr(), &f.ld, factored.pivots.data(), work.data(), &info);
        // A zero pivot makes the block diagonal singular, and info then names it.
        EXPECT_EQ(info > 0, std::string(what) == "zero lines");
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = 0; i < n; ++i)
            if (!factored.kind.stores(i, j)) {
              EXPECT_TRUE(std::isnan(std::abs(f(i, j))));
              // Once found untouched, the NaNs have to go, or no difference could be taken.
              f(i, j) = 0;
            }
        return f;
      };
      // The lambdas stand in for the routines because an overloaded name can't be passed as an
      // argument of deduced type.
      const auto expected = inverted([](auto... a) { kernel::sytri(a...); });
      EXPECT_LE(difference(inverted([](auto... a) { entry::sytri(a...); }), expected), tolerance<T>(100 * n))
          << what << uplo;
      // Only the entry routine is to count here, once for a matrix that can be inverted and not at
      // all for a singular one.
      EXPECT_EQ(road.runs(), std::string(what) == "zero diagonal");
    }
}

TYPED_TEST(Indefinite, NotANumberStaysOne) {
  using T = TypeParam;
  for (const Kind& kind : kinds<T>()) {
    auto a = random_symmetric<T>(60, 7, kind.hermitian);
    // Set on both sides of the diagonal, so the stored triangle holds it for either uplo.
    a(20, 30) = a(30, 20) = T(NAN);
    const Threads use(4);
    const auto x = Factored<T>(a, kind).solve(random_matrix<T>(60, 1, 3));
    EXPECT_TRUE(std::isnan(std::abs(x(20, 0)))) << text(kind);

    const Switch no_memory(&core::Switches::fail_allocation, 1);
    // The solvers use pivots as row numbers, so they must stay between 1 and 60 in size even when
    // comparisons with NaN choose them. The loop's range keeps the whole temporary Factored alive.
    for (const int64_t pivot : Factored<T>(a, kind).pivots)
      EXPECT_TRUE(pivot != 0 && std::abs(pivot) <= 60) << text(kind) << " " << pivot;
  }
}

TYPED_TEST(Indefinite, PanelAnswersQuestionsAndEmptyCalls) {
  using T = TypeParam;
  const Threads use(3);
  const int64_t n = 5, none = 0, one = 1, nb = 4;
  int64_t kb = 77, info = 77;
  T* const nothing = nullptr;
  entry::laspf("t", &n, &nb, &kb, nothing, nullptr, nothing, &n, &info);
  EXPECT_EQ(info, 3);
  // One call has order 0, the other a width of 1 for order 5. Null matrices show that neither call
  // may touch an element.
  for (const auto& [order, width] : {std::pair{&none, &nb}, {&n, &one}}) {
    info = 77;
    entry::lasyf("L", order, width, &kb, nothing, &n, nullptr, nothing, &n, &info);
    EXPECT_EQ(info, 0);
    if constexpr (is_complex<T>) {
      info = 77;
      entry::lahef("L", order, width, &kb, nothing, &n, nullptr, nothing, &n, &info);
      // Unlike lasyf, lahef is expected to leave info as it was on these calls.
      EXPECT_EQ(info, 77);
    }
  }
  EXPECT_EQ(kb, 77);
}

TYPED_TEST(Indefinite, WrongArgumentsAndNoMemory) {
  using T = TypeParam;
  const auto a = random_symmetric<T>(80, 7, false);
  auto f = a;
  std::vector<int64_t> pivots(80);
  T work;
  int64_t info = 0;
  const int64_t n = 80, one = 1;
  ::testing::internal::CaptureStderr();
  // A leading dimension of 1 is too small for order 80, and it is the fourth argument.
  entry::sytrf("L", &n, f.ptr(), &one, pivots.data(), &work, &one, &info);
  ::testing::internal::GetCapturedStderr();
  EXPECT_EQ(info, -4);
  EXPECT_EQ(f.data, a.data);

  const Threads use(4);
  for (const Kind& kind : kinds<T>()) {
    const auto b = random_symmetric<T>(80, 7, kind.hermitian);
    // With allocation failing, the factorization still has to finish with right factors on four
    // threads asked for.
    const Switch fails(&core::Switches::fail_allocation, 1);
    const Factored<T> factored(b, kind);
    EXPECT_LT(difference(factored.rebuild(), b), tolerance<T>(n)) << text(kind);
  }
}

TEST(PackedIndefinite, KeepsItsWorkMemoryWhileOthersChangeTheThreads) {
  const AllThreads all;
  const int before = ozr_serv_get_max_threads();
  std::atomic<bool> over = false;
  std::thread other([&] {
    // Switches between 2 and 8 threads until told to stop.
    for (int count = 2; !over; count = 10 - count) ozr_serv_set_num_threads(count);
    ozr_serv_set_num_threads(before);
  });
  const auto a = random_symmetric<double>(1000);
  for (int k = 0; k < 30; ++k) EXPECT_EQ(Factored<double>(a, {'L', false, true}).info, 0);
  // Has to come before the join, since the other thread loops until it sees this.
  over = true;
  other.join();
}

}  // namespace
}  // namespace ozr::test
