// Eigenvectors of a symmetric tridiagonal matrix for given eigenvalues, ?stein, by inverse iteration. Vectors
// of close eigenvalues are made orthogonal one after the other; so threads take runs of eigenvalues that end
// at wide gaps.
#include "lapack/support.h"

namespace ozr::lapack {
namespace {

// A matrix without couplings to the others, and its eigenvalues first ... end-1.
template <class T>
struct Block {
  // Row counts from 0 in the whole matrix; first and end index w and the columns of Z.
  int64_t row, size, first, end;
  T norm, scale;          // which brings the norm near 1, or iterates would leave the range
  T close, large_enough;  // closer eigenvalues need orthogonal vectors; an iterate that has grown this far is one

  Block(const T* d, const T* e, int64_t row, int64_t size, int64_t first, int64_t end)
      : row(row), size(size), first(first), end(end), norm(0) {
    // The norm is the largest absolute row sum. Couplings across the block's edges are left out,
    // and a block of size 1 keeps norm 0.
    for (int64_t i = row; size > 1 && i < row + size; ++i) {
      const T before = i > row ? std::abs(e[i - 1]) : T(0), after = i + 1 < row + size ? std::abs(e[i]) : T(0);
      norm = std::max(norm, std::abs(d[i]) + before + after);
    }
    using Limits = std::numeric_limits<T>;
    // A power of two changes exponents and not digits: norm 6 has ilogb 2, so scale is 0.25 and
    // the scaled norm 1.5. The cap keeps the power finite for tiny norms; a zero or infinite norm
    // gets 1.
    scale = norm > 0 && norm <= Limits::max() ? std::scalbn(T(1), std::min(-std::ilogb(norm), Limits::max_exponent - 1))
                                              : T(1);
    close = T(0.001) * norm;
    // For size 10 this is 0.1, for size 1000 it is 0.01.
    large_enough = std::sqrt(T(0.1) / static_cast<T>(size));
  }
};

template <class T>
struct Matrix {
  const T *d, *e, *w;
  T* z;
  int64_t ldz;
  int64_t *ifail, *info;

  // Threads share the counter, so the atomic increment gives each failure a slot of its own. Slots
  // fill in any order, which is why stein() sorts them at the end. It relies on info being 0 at
  // the start.
  void failed(int64_t j) const { ifail[std::atomic_ref(*info)++] = j + 1; }
};

// Runs through neighbouring eigenvalues; each vector leans on those before it.
template <class T>
class InverseIteration {
 public:
  static constexpr int64_t vectors = 5;
  // Work memory of 5*n numbers and n integers.
  InverseIteration(const Matrix<T>& matrix, const Block<T>& block, int64_t* seed, T* work, int64_t* pivots)
      : m_(matrix),
        b_(block),
        seed_(seed),
        x_(work),
        diagonal_(x_ + block.size),
        above_(diagonal_ + block.size),
        below_(above_ + block.size),
        second_(below_ + block.size),
        pivots_(pivots) {}

  void run(int64_t first, int64_t end) {
    const int64_t one = 1;
    int64_t group = first;  // where the close eigenvalues begin
    T before = 0;
    for (int64_t j = first; j < end; ++j) {
      T* const z = m_.z + b_.row + j * m_.ldz;
      // The only vector of a 1 by 1 block is 1; stein() has already zeroed the other rows.
      if (b_.size == 1) {
        *z = T(1);
        continue;
      }
      T lambda = m_.w[j];
      const T step = 10 * std::abs(epsilon * lambda);
      // Equal eigenvalues would give the same shifted matrix again, so the later one moves up by
      // ten epsilons of its size. As before holds the moved value, a third equal one moves further
      // still. At zero the step is zero too.
      if (j > first && lambda - before < step) lambda = before + step;
      // Only neighbours are compared, so groups can chain: with close at 0.001, the values 0,
      // 0.0008 and 0.0016 form one group.
      if (j > first && std::abs(lambda - before) > b_.close) group = j;
      // After a failure the last iterate is still normalized and stored, and later vectors of the
      // group are made orthogonal to it.
      if (!iterate(lambda, group, j)) m_.failed(j);
      T scale = 1 / kernel::nrm2(&b_.size, x_, &one);
      // Fixes the sign, which is otherwise arbitrary: the component of largest size becomes
      // positive.
      if (x_[largest()] < 0) scale = -scale;
      for (int64_t i = 0; i < b_.size; ++i) z[i] = scale * x_[i];
      before = lambda;
    }
  }

 private:
  static constexpr T epsilon = std::numeric_limits<T>::epsilon();
  static constexpr int most_solves = 5, good_solves = 3;

  bool iterate(T lambda, int64_t group, int64_t j) const {
    const int64_t one = 1, uniform = 2, solve = -1;
    int64_t ignored;
    T tolerance = 0;
    kernel::larnv(&uniform, seed_, &b_.size, x_);
    // lagtf overwrites these arrays with its factors, so they are filled anew for every
    // eigenvalue. Matrix and lambda must carry the same scale; run() keeps its own unscaled
    // lambda.
    for (int64_t i = 0; i < b_.size; ++i) diagonal_[i] = b_.scale * m_.d[b_.row + i];
    for (int64_t i = 0; i + 1 < b_.size; ++i) above_[i] = below_[i] = b_.scale * m_.e[b_.row + i];
    lambda *= b_.scale;
    kernel::lagtf(&b_.size, diagonal_, &lambda, above_, below_, &tolerance, second_, pivots_, &ignored);
    // Good solves need not follow one another, but three are required, so success takes three to
    // five solves.
    for (int solves = 0, good = 0; solves < most_solves; ++solves) {
      const T pivot = std::max(epsilon, std::abs(diagonal_[b_.size - 1]));
      // Brings the largest entry of the right-hand side to size times scaled norm times last
      // pivot, so that growth in the solve can be held against large_enough. The floor of epsilon
      // keeps a zero pivot from wiping out x.
      const T scale = static_cast<T>(b_.size) * (b_.scale * b_.norm) * pivot / std::abs(x_[largest()]);
      kernel::scal(&b_.size, &scale, x_, &one);
      kernel::lagts(&solve, &b_.size, diagonal_, above_, below_, second_, pivots_, x_, &tolerance, &ignored);
      // This comes before the growth test, so growth counts only in what is left beside the
      // earlier vectors.
      if (group < j) separate(group, j);
      if (std::abs(x_[largest()]) >= b_.large_enough && ++good == good_solves) return true;
    }
    return false;
  }
  // Makes x orthogonal to the vectors of a group. What is left of an x that lay near them is mostly rounding, which
  // leans on them again.
  void separate(int64_t group, int64_t j) const {
    const int64_t one = 1;
    constexpr int most_times = 4;
    for (int times = 0; times < most_times; ++times) {
      T taken = 0;
      for (int64_t i = group; i < j; ++i) {
        const T* const z = m_.z + b_.row + i * m_.ldz;
        const T share = -kernel::dot(&b_.size, x_, &one, z, &one);
        kernel::axpy(&b_.size, &share, z, &one, x_, &one);
        taken = std::max(taken, std::abs(share));
      }
      // Another pass follows while more was taken than remains. For x = (3, 1) and z = (1, 0) the
      // first pass takes 3 and leaves 1; the second takes 0 and ends it.
      if (taken <= kernel::nrm2(&b_.size, x_, &one)) return;
    }
  }
  int64_t largest() const {
    const int64_t one = 1;
    return kernel::iamax(&b_.size, x_, &one) - 1;
  }

  const Matrix<T>& m_;
  const Block<T>& b_;
  // larnv advances the seed, so successive eigenvalues start from different vectors.
  int64_t* const seed_;
  T *const x_, *const diagonal_, *const above_, *const below_, *const second_;
  int64_t* const pivots_;
};

// As many threads as the megabytes of Z are worth, and fewer again for huge ones.
template <class T>
int64_t choose_threads(int64_t n, int64_t m) {
  const int64_t most = ozr_serv_get_max_threads();
  if (most <= 1 || n < 1000) return 1;
  const float megabytes = static_cast<float>(sizeof(T) * n * m + 8 * n) * 1e-6f;
  const auto worth = std::max<int64_t>(1, static_cast<int64_t>(20 * megabytes));
  // For doubles with n = m = 10000, Z has about 800 megabytes and the last bound gives 9 threads.
  // Beyond 8000 megabytes it gives 0, which the outer max lifts to 1.
  return std::max<int64_t>(1, std::min({worth, most, m, static_cast<int64_t>(8000 / megabytes)}));
}

// Cuts the eigenvalues of a block at gaps that no vector has to look across. Gives the number of pieces.
template <class T>
int64_t cut(const Block<T>& block, const T* w, int64_t pieces, int64_t* bounds) {
  // Rounded up, so there are at most `pieces` cuts and bounds needs pieces + 1 entries. Ten
  // eigenvalues in 4 pieces try cuts after 3, 6 and 9; where a gap is too narrow, the search moves
  // on one by one.
  const int64_t each = (block.end - block.first + pieces - 1) / pieces;
  int64_t count = 0;
  bounds[0] = block.first;
  for (int64_t j = block.first + each; j < block.end;) {
    // The gap has to exceed close, the distance at which run() begins a new group, and also the
    // small shifts it gives to equal eigenvalues.
    const T gap = std::max(100 * std::abs(std::numeric_limits<T>::epsilon() * w[j - 1]), block.close);
    const bool wide = std::abs(w[j] - w[j - 1]) > gap;
    if (wide) bounds[++count] = j;
    j += wide ? each : 1;
  }
  bounds[++count] = block.end;
  return count;
}

// Results are negated argument positions of stein(). Blocks must not descend, nor eigenvalues
// within a block, because stein() takes runs of equal iblock and run() looks only at the
// predecessor.
template <class T>
int64_t check(int64_t n, int64_t m, const T* w, ozr_in iblock, int64_t ldz) {
  if (n < 0) return -1;
  if (m < 0 || m > n) return -4;
  if (ldz < std::max<int64_t>(1, n)) return -9;
  if (m > 0 && iblock[0] < 1) return -6;
  for (int64_t j = 1; j < m; ++j) {
    if (iblock[j] < iblock[j - 1]) return -6;
    if (iblock[j] == iblock[j - 1] && w[j] < w[j - 1]) return -5;
  }
  return 0;
}

template <class T>
void stein(ozr_in n, const T* d, const T* e, ozr_in m, const T* w, ozr_in iblock, ozr_in isplit, T* z, ozr_in ldz,
           T* work, int64_t* iwork, int64_t* ifail, int64_t* info) {
  if (*m > 0) std::fill_n(ifail, *m, int64_t{0});
  *info = check(*n, *m, w, iblock, *ldz);
  if (rejected<T>("STEIN", *info) || *n == 0 || *m == 0) return;

  int64_t threads = choose_threads<T>(*n, *m);
  constexpr int64_t vectors = InverseIteration<T>::vectors;
  const WorkArray<T> own(threads > 1 ? threads * vectors * *n : 0);
  // With 4 threads and n = 1000 these are 4005 integers: 4000 pivots, then 5 bounds.
  const WorkArray<int64_t> own_integers(threads > 1 ? threads * (*n + 1) + 1 : 0);  // pivots, then bounds
  if (!own || !own_integers) threads = 1;

  const T zero = 0;
  // Vectors are written only in the rows of their own block, so the rest must be zero beforehand.
  entry::laset("F", n, m, &zero, &zero, z, ldz);
  const Matrix<T> matrix{d, e, w, z, *ldz, ifail, info};
  int64_t seed[4] = {1, 1, 1, 1};
  for (int64_t first = 0, end; first < *m; first = end) {
    // isplit holds the last row of each block, counted from 1. With isplit = {3, 5}, block 2
    // begins at row 3 from 0 and has size 2.
    const int64_t k = iblock[first], row = k > 1 ? isplit[k - 2] : 0;
    for (end = first + 1; end < *m && iblock[end] == k;) ++end;
    const Block<T> block(d, e, row, isplit[k - 1] - row, first, end);
    int64_t* const bounds = own_integers.data() + threads * *n;
    const int64_t wanted = std::min({threads, block.size, end - first});
    const int64_t pieces = wanted > 1 ? cut(block, w, wanted, bounds) : 1;
    if (pieces == 1) {
      InverseIteration<T>(matrix, block, seed, work, iwork).run(first, end);
      continue;
    }
    OZR_ROAD("lapack.stein");
    run_team(pieces, [&](Team team) {
      for (int64_t p = team.rank; p < pieces; p += team.size) {
        // The seed follows the piece and not the thread, so start vectors do not depend on who
        // takes it. Work memory goes by rank, since a thread runs its pieces one after the other.
        int64_t own_seed[4] = {p + 5, 1, 1, 1};
        InverseIteration<T>(matrix, block, own_seed, own.data() + team.rank * vectors * *n,
                            own_integers.data() + team.rank * *n)
            .run(bounds[p], bounds[p + 1]);
      }
    });
  }
  std::sort(ifail, ifail + *info);
}

// The vectors are real ones.
template <class T>
void complex_stein(ozr_in n, const real_t<T>* d, const real_t<T>* e, ozr_in m, const real_t<T>* w, ozr_in iblock,
                   ozr_in isplit, T* z, ozr_in ldz, real_t<T>* work, int64_t* iwork, int64_t* ifail, int64_t* info) {
  *info = check(*n, *m, w, iblock, *ldz);
  // Rejecting here keeps negative sizes out of the allocation below.
  if (rejected<T>("STEIN", *info)) return;
  const WorkArray<real_t<T>> own(*n * *m);
  if (!own) return kernel::stein(n, d, e, m, w, iblock, isplit, z, ldz, work, iwork, ifail, info);
  const int64_t ld = std::max<int64_t>(1, *n);
  stein(n, d, e, m, w, iblock, isplit, own.data(), &ld, work, iwork, ifail, info);
  // Copying turns the real numbers into complex ones with zero imaginary part, from columns packed
  // at distance n to those at ldz.
  for (int64_t j = 0; j < *m; ++j) std::copy_n(own.data() + j * *n, *n, z + j * *ldz);
}

}  // namespace

#define EXPORT(p, T)                                                                                                  \
  OZR_EXPORT(void, ozr_lapack_##p##stein, stein<T>, ozr_in, const T*, const T*, ozr_in, const T*, ozr_in, ozr_in, T*, \
             ozr_in, T*, int64_t*, int64_t*, int64_t*)
OZR_FOR_REAL(EXPORT)

#define EXPORT_COMPLEX(p, T)                                                                                    \
  OZR_EXPORT(void, ozr_lapack_##p##stein, complex_stein<T>, ozr_in, const real_t<T>*, const real_t<T>*, ozr_in, \
             const real_t<T>*, ozr_in, ozr_in, T*, ozr_in, real_t<T>*, int64_t*, int64_t*, int64_t*)
OZR_FOR_COMPLEX(EXPORT_COMPLEX)

}  // namespace ozr::lapack
