// Partial factorization of packed fronts against plain elimination, in both forms.
#include "core/lapack/kernels.h"
#include "lapack_lu/teams.h"

namespace ozr::test {
namespace {

template <class T>
struct Front : ::testing::Test {};
TYPED_TEST_SUITE(Front, Elements);

template <class T>
using Routine = int64_t (*)(T*, ozr_in, ozr_in, T*, T*);

// Copies each column from its diagonal down, so column j gives rows - j entries. A 3 x 3 matrix is
// laid out as (0,0), (1,0), (2,0), (1,1), (2,1), (2,2).
template <class T>
std::vector<T> pack_lower(const Dense<T>& a) {
  std::vector<T> packed;
  for (int64_t j = 0; j < a.columns; ++j) packed.insert(packed.end(), &a(j, j), &a(j, j) + a.rows - j);
  return packed;
}

// Column after column: L*D below the diagonal and 1/D on it, or L and D.
template <class T>
std::vector<T> eliminated(Dense<T> a, int64_t k, bool divided) {
  for (int64_t p = 0; p < k; ++p) {
    // A zero pivot takes 0 as its reciprocal, so the update below subtracts nothing. The divided
    // form then clears the column below that pivot.
    const T reciprocal = a(p, p) == T(0) ? T(0) : T(1) / a(p, p);
    // Only the lower triangle is updated, and both a(i, p) and a(j, p) must still be undivided
    // here. That is why column p is scaled after this loop.
    for (int64_t j = p + 1; j < a.columns; ++j)
      for (int64_t i = j; i < a.rows; ++i) a(i, j) -= a(i, p) * reciprocal * a(j, p);
    if (divided)
      for (int64_t i = p + 1; i < a.rows; ++i) a(i, p) *= reciprocal;
    else a(p, p) = reciprocal;
  }
  return pack_lower(a);
}

template <class T>
Dense<T> dominant(int64_t n) {
  auto a = random_symmetric<T>(n, 9, false);
  // Rows 0, 3, 6 and so on move by -20 and the others by 20, so the diagonal gets pivots of both
  // signs.
  for (int64_t i = 0; i < n; ++i) a(i, i) += real_t<T>(i % 3 ? 20 : -20);
  a(0, 0) = a(1, 0) = a(0, 1) = 0;  // a zero pivot is stepped over
  return a;
}

template <class T>
void check(Routine<T> factor, const Dense<T>& a, int64_t k, bool divided) {
  auto packed = pack_lower(a);
  EXPECT_EQ(factor(packed.data(), &a.columns, &k, nullptr, nullptr), 0);
  EXPECT_LT(difference(packed, eliminated(a, k, divided)), tolerance<T>(a.columns));
}

TYPED_TEST(Front, MatchesPlainEliminationOnEveryTeam) {
  using T = TypeParam;
  const auto a = dominant<T>(161);
  for (const TeamKind& kind : team_kinds)
    for (const int64_t k : {7, 90, 161}) {
      SCOPED_TRACE(testing::Message() << kind << ", " << k << " columns");
      const UseTeam use("SPFFRT", kind);
      const Road team("spffrt.team");
      check<T>(entry::spffrt2, a, k, false);
      check<T>(entry::spffrtx, a, k, true);
      // Each of the two checks above has to go through the team once.
      EXPECT_EQ(team.runs(), 2);
    }
}

TYPED_TEST(Front, GivesItsResultWithoutWorkMemory) {
  using T = TypeParam;
  const auto a = dominant<T>(130);
  check<T>(kernel::spffrtx, a, 100, true);
  // Set after the first check, so only the second one runs with allocations failing.
  const Switch fail(&core::Switches::fail_allocation, 1);
  check<T>(kernel::spffrt2, a, 100, false);
}

}  // namespace
}  // namespace ozr::test
