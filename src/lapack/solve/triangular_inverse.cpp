// trtri: inverts the diagonal blocks side by side, then joins neighbours until one triangle is left. Joining inverts
//   [ A  B ]   to  [ A^-1  -A^-1 B D^-1 ]   (upper; lower likewise),
//   [    D ]       [           D^-1     ]
// and the products of all pairs of one level are dealt to the team as one long row of columns, then of rows.
#include "core/common/row_strides.h"
#include "core/lapack/threads.h"
#include "lapack/support.h"

namespace ozr::lapack {
namespace {

template <class T>
class TriangularInverse {
 public:
  TriangularInverse(char uplo, char diag, int64_t n, T* a, int64_t lda)
      : uplo_(uplo), diag_(diag), n_(n), a_(a), lda_(lda) {
    const int64_t block = tuning<T>(query::block_size, "TRTRI", &uplo, n);
    while (n / (int64_t{1} << levels_) > block) ++levels_;
  }

  void run(Team team) const {
    const int64_t blocks = int64_t{1} << levels_;
    for (int64_t k = team.rank; k < blocks; k += team.size) {
      const int64_t first = cut(k, levels_), order = cut(k + 1, levels_) - first;
      int64_t info;
      kernel::trtri(&uplo_, &diag_, &order, at(first, first), &lda_, &info);
    }
    for (int level = levels_ - 1; level >= 0; --level) {
      team.barrier();
      multiply(team, level, 'L');
      team.barrier();
      multiply(team, level, 'R');
    }
  }

 private:
  // Where triangle k of 2^level begins; the cuts of one level are among those of the next.
  int64_t cut(int64_t k, int level) const { return k * n_ >> level; }
  T* at(int64_t i, int64_t j) const { return a_ + i + j * lda_; }

  // Multiplies the blocks between all pairs by the inverse on their left or right side, each thread its columns or
  // rows of them.
  void multiply(Team team, int level, char side) const {
    const bool upper = uplo_ == 'U', left = side == 'L';
    const T factor = left ? T(-1) : T(1);
    const auto pair = [&](int64_t k) {
      struct {
        int64_t first, middle, end;
      } p{cut(k, level), cut(2 * k + 1, level + 1), cut(k + 1, level)};
      return p;
    };
    // The block lies beside the first triangle and below or above the second; its lines are columns for the left
    // side and rows for the right one.
    const bool lines_of_second = upper == left;
    const auto lines = [&](const auto& p) { return lines_of_second ? p.end - p.middle : p.middle - p.first; };
    int64_t total = 0;
    for (int64_t k = 0; k < int64_t{1} << level; ++k) total += lines(pair(k));
    const Range own = block_split(total, team.size, team.rank);
    int64_t before = 0;
    for (int64_t k = 0; k < int64_t{1} << level; ++k) {
      const auto p = pair(k);
      const int64_t from = std::max(own.first - before, int64_t{0}), to = std::min(own.end() - before, lines(p));
      before += lines(p);
      if (to <= from) continue;
      const int64_t count = to - from;
      T* const block = upper ? at(p.first, p.middle) : at(p.middle, p.first);
      T* const piece = block + (left ? from * lda_ : from);
      const T* const inverse = lines_of_second ? at(p.first, p.first) : at(p.middle, p.middle);
      const int64_t order = lines_of_second ? p.middle - p.first : p.end - p.middle;
      kernel::trmm(&side, &uplo_, "N", &diag_, left ? &order : &count, left ? &count : &order, &factor, inverse, &lda_,
                   piece, &lda_);
    }
  }

  char uplo_, diag_;
  int64_t n_;
  T* a_;
  int64_t lda_;
  int levels_ = 0;
};

// Products of inverses lose accuracy on a badly scaled diagonal.
template <class T>
bool well_scaled(int64_t n, const T* a, int64_t lda) {
  const auto size = [&](int64_t i) {
    const T d = a[i * (lda + 1)];
    return std::abs(std::real(d)) + std::abs(std::imag(d));
  };
  real_t<T> least = size(0), most = least;
  for (int64_t i = 1; i < n; ++i) {
    least = std::min(least, size(i));
    most = std::max(most, size(i));
  }
  return least / most >= std::sqrt(n * std::numeric_limits<real_t<T>>::epsilon() / 2);
}

template <class T>
void trtri(ozr_letter uplo, ozr_letter diag, ozr_in n, T* a, ozr_in lda, int64_t* info) {
  const double order = static_cast<double>(*n);
  // Larger ones go in products on a single thread, too: that is up to three times as fast.
  constexpr int64_t smallest = 80;
  const int64_t threads = threads_for(microseconds_for<T>(order * order * order, 220'000), {.late = 50, .regions = 4});
  const bool sound = (is(uplo, 'U') || is(uplo, 'L')) && (is(diag, 'U') || is(diag, 'N')) && *lda >= *n;
  // The kernel also answers wrong arguments and zeros on the diagonal.
  if (*n < smallest || !sound || (is(diag, 'N') && !well_scaled(*n, a, *lda)))
    return kernel::trtri(uplo, diag, n, a, lda, info);
  *info = 0;
  OZR_ROAD("lapack.trtri.levels");
  const core::SpreadColumns<T> own(*n, *n, a, *lda, uplo);
  const TriangularInverse<T> inverse(is(uplo, 'U') ? 'U' : 'L', is(diag, 'U') ? 'U' : 'N', *n, own.data(), *own.ld());
  run_team(threads, [&](Team team) { inverse.run(team); });
}

}  // namespace

#define EXPORT(p, T) \
  OZR_EXPORT(void, ozr_lapack_##p##trtri, trtri<T>, ozr_letter, ozr_letter, ozr_in, T*, ozr_in, int64_t*)
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::lapack
