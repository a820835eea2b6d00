// The cluster transform on real ranks.
#include "common/splits.h"
#include "ozr/cluster_fft.h"
#include "ozr/fft.h"
#include "support/matrices.h"
#include "support/ranks.h"
#include "support/run.h"

namespace ozr::test {
namespace {

// Compares the transform that the ranks share with the ordinary one, for both precisions and
// directions. Every rank makes the whole vector, own_piece cuts its even share out of it, and the
// shared call works on that piece in place. The references are cut the same way, so each rank
// checks just its own share.
template <class T>
std::vector<T> own_piece(const std::vector<T>& whole) {
  const Range mine = even_cuts(whole.size(), world().size(), world().rank());
  return {whole.begin() + mine.first, whole.begin() + mine.end()};
}

template <class T>
void equals_the_ordinary_transform(int32_t (*transform)(int64_t, T*, int32_t, const int32_t*)) {
  const int64_t square = world().size() * world().size();
  for (const int64_t n : {2, 36, 144, 1009, 30030, 144 * 35})
    for (const int32_t direction : {1, -1}) {
      std::vector<T> whole = random_vector<T>(n), piece = own_piece(whole);
      ozr_fft* fft;
      ozr_fft_create(&fft, OZR_FFT_COMPLEX, sizeof(T) == 16 ? OZR_FFT_DOUBLE : OZR_FFT_SINGLE, 1, &n);
      ozr_fft_commit(fft);
      (direction == 1 ? ozr_fft_forward : ozr_fft_backward)(fft, whole.data(), whole.data());
      ozr_fft_free(fft);
      const Road alone("cluster_fft.one_rank");
      EXPECT_EQ(transform(n, piece.data(), direction, world_handle()), OZR_CFFT_SUCCESS);
      EXPECT_LE(difference(piece, own_piece(whole)), tolerance<T>(20)) << n;
      // If the square of the number of ranks divides n the work is shared, otherwise the one-rank
      // road is taken once. On 2 ranks 36 is shared, as 36 % 4 is 0, and 30030 isn't, as it leaves
      // 2.
      EXPECT_EQ(alone.runs(), n % square != 0) << n;
    }
}

TEST(ClusterTransform, EqualsTheOrdinaryOne) {
  equals_the_ordinary_transform(ozr_cfft_ztransform);
  equals_the_ordinary_transform(ozr_cfft_ctransform);
}

// The spectrum of a 1 among zeros is made of the roots themselves.
TEST(ClusterTransform, LongLinesLoseNoDigits) {
  const int64_t n = 36 << 14, at = n / 3 + 1;
  std::vector<cdouble> whole(n), exact(n);
  whole[at] = 1;
  // k * at is reduced modulo n in integers, so whole turns cost the angle no digits. As n = 589824
  // and at = 196609 have no common factor, every root turns up once.
  for (int64_t k = 0; k < n; ++k) exact[k] = cdouble(std::polar(1.0L, -2 * M_PIl * (k * at % n) / n));
  std::vector<cdouble> piece = own_piece(whole);
  ASSERT_EQ(ozr_cfft_ztransform(n, piece.data(), 1, world_handle()), OZR_CFFT_SUCCESS);
  EXPECT_LT(difference(piece, own_piece(exact)), 3e-15);
}

TEST(ClusterTransform, FailsOnAllRanksIfOneHasNoMemory) {
  for (const int64_t n : {144, 101})
    for (const int failing : {0, world().size() - 1})
      for (int64_t k = 1, unused = 0; unused == 0; ++k) {
        const std::vector<cdouble> given = own_piece(random_vector<cdouble>(n));
        std::vector<cdouble> x = given, expected = given;
        ozr_cfft_ztransform(n, expected.data(), 1, world_handle());
        const Switch fail(&core::Switches::fail_allocation, world().rank() == failing ? k : 0);
        const int32_t status = ozr_cfft_ztransform(n, x.data(), 1, world_handle());
        // A rest above 0 means that the k-th allocation never came, so all were tried and the loop
        // ends.
        unused = world().all_reduce(std::max<int64_t>(ozr_core_switches()->fail_allocation, 0));
        // Holds on every rank only if all statuses are equal.
        EXPECT_EQ(world().all_reduce(status), status * world().size());
        // A failed call has to leave the piece as it was given.
        EXPECT_LE(difference(x, status ? given : expected), tolerance<cdouble>(20)) << n << ' ' << k;
      }
}

}  // namespace
}  // namespace ozr::test
