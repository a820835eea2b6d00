// Lanczos steps.
//
// Every vector is orthogonalized against the whole basis. Done at each step, that would read the basis twice, and take
// many times as long as the product. So new vectors wait, and are orthogonalized together by matrix products: while
// their overlaps with the basis stay below the root of the precision, this changes H only by rounding. Those of a
// pencil don't wait, since each would need a product with B of its own.
#include "sparse/eigen/krylov.h"

#include <limits>

#include "common/road.h"
#include "core/blas/kernels.h"
#include "core/service/local_threads.h"
#include "sparse/row_teams.h"

namespace ozr::eigen {
namespace {

template <class T>
constexpr T eps = std::numeric_limits<T>::epsilon();
constexpr int64_t tile_rows = 384;  // of the basis, combined at a time
constexpr int most_passes = 3;

}  // namespace

template <class T>
const T* InnerProduct<T>::weigh(const T* x) {
  if (op_.symmetric()) return x;
  if (const int status = op_.weigh(x, product_.data())) failure = status;
  return product_.data();
}

template <class T>
T InnerProduct<T>::normalize(T* x) {
  const int64_t n = op_.order;
  const T length = op_.symmetric() ? entry::nrm2(&n, x, &unit) : std::sqrt(entry::dot(&n, x, &unit, weigh(x), &unit));
  if (length < std::numeric_limits<T>::min()) return 0;
  const T inverse = 1 / length;
  entry::scal(&n, &inverse, x, &unit);
  if (!op_.symmetric()) entry::scal(&n, &inverse, product_.data(), &unit);
  return length;
}

template <class T>
void Waiting<T>::enclose(double value, double beside) {
  lowest_ = std::min(lowest_, value - beside);
  highest_ = std::max(highest_, value + beside);
}

// Overlaps obey the recurrence of the vectors, and each step adds its rounding.
template <class T>
bool Waiting<T>::may_go_on(double diagonal, double coupling_before, double coupling) {
  enclose(diagonal, coupling_before + coupling);
  const double error = eps<T> * std::max(std::abs(lowest_), std::abs(highest_)) + neglected_;
  const double drift = (spread_from(diagonal) * drift_ + coupling_before * drift_before_ + error) / coupling;
  drift_before_ = std::exchange(drift_, drift);
  // What is left out has changed H already; and two passes must be enough.
  const double accuracy = std::clamp<double>(neglected_ / (highest_ - lowest_), eps<T>, std::sqrt(eps<T>));
  return drift < std::sqrt(accuracy) / 8;
}

template <class T>
void Waiting<T>::settled(int64_t next) {
  first = next;
  drift_ = drift_before_ = eps<T>;
}

template <class T>
int Krylov<T>::start() {
  if (!inner_ || !grow(capacity_)) return OZR_SPARSE_NO_MEMORY;
  draw(0);
  return inner_.failure;
}

template <class T>
bool Krylov<T>::grow(int64_t capacity) {
  // All other steps on a small basis run on the calling thread, which has to get back what others have combined.
  const double alone = 5e-4 * static_cast<double>(n_ * capacity);
  const int64_t ld = capacity + 1, threads = std::clamp<int64_t>(
                                       n_ / tile_rows, 1, sparse::threads_for(n_ * capacity, alone, {.late = 50}));
  WorkArray<T> v(n_ * ld), h(ld * capacity), overlaps(ld * ld), tiles(threads * tile_rows * ld);
  if (!v || !h || !overlaps || !tiles) return false;
  std::fill_n(h.data(), ld * capacity, T(0));
  if (v_) std::copy_n(v_.data(), n_ * (kept_ + 1), v.data());
  for (int64_t j = 0; j < kept_; ++j) std::copy_n(&h_[j * ld_], kept_ + 1, &h[j * ld]);
  v_ = std::move(v);
  h_ = std::move(h);
  overlaps_ = std::move(overlaps);
  tiles_ = std::move(tiles);
  threads_ = threads;
  capacity_ = capacity;
  ld_ = ld;
  return true;
}

template <class T>
int Krylov<T>::extend() {
  for (int64_t j = kept_; j < capacity_; ++j)
    if (const int status = step(j)) return status;
  return OZR_SPARSE_SUCCESS;
}

template <class T>
int Krylov<T>::step(int64_t j) {
  OZR_ROAD("eigen.step");
  T* const w = vector(j + 1);
  if (const int status = op_.apply(vector(j), w)) return status;
  subtract_neighbours(j);
  T& coupling = h(j + 1, j) = inner_.normalize(w);
  if (!std::isfinite(coupling)) return inner_.failure ? inner_.failure : OZR_SPARSE_INTERNAL_ERROR;
  scale_ = std::max({scale_, coupling, std::abs(h(j, j))});
  const bool waits = waiting_.may_go_on(h(j, j), j > 0 ? std::abs(h(j, j - 1)) : 0, coupling);
  if (waits && op_.symmetric() && j + 1 < capacity_) return OZR_SPARSE_SUCCESS;

  coupling = settle(j + 1, coupling);
  if (j + 1 == n_) {
    coupling = 0;
  } else if (coupling <= 4 * eps<T> * scale_) {  // the space is invariant: go on outside it
    OZR_ROAD("eigen.breakdown");
    coupling = 0;
    draw(j + 1);
  }
  return inner_.failure;
}

// The three-term recurrence. The first vector after a restart has all that were kept as its neighbours.
template <class T>
void Krylov<T>::subtract_neighbours(int64_t j) {
  T* const w = vector(j + 1);
  const auto subtract = [&](T factor, int64_t i) {
    factor = -factor;
    entry::axpy(&n_, &factor, vector(i), &unit, w, &unit);
  };
  const T one = 1, minus_one = -1;
  if (j > kept_) subtract(h(j, j - 1), j - 1);
  else if (j > 0) entry::gemv("N", &n_, &j, &minus_one, vector(0), &n_, &h(j, 0), &ld_, &one, w, &unit);
  h(j, j) = entry::dot(&n_, vector(j), &unit, inner_.weigh(w), &unit);
  subtract(h(j, j), j);
}

// Orthogonalizes all waiting vectors. The last one, just normalized, stands for a vector of the given length; gives
// what is left of that, or 0 if that is mere rounding. Overlaps that stay are the rounding of products with a nearly
// dependent B.
template <class T>
T Krylov<T>::settle(int64_t last, T length) {
  const T clean = std::sqrt(eps<T>), mere_rounding = 0.1;
  T overlap = 1;
  for (int pass = 0; pass < most_passes && !(overlap < clean); ++pass) {
    overlap = orthogonalize(last);
    if (!(overlap < clean)) length *= inner_.normalize(vector(last));
  }
  waiting_.settled(last + 1);
  loses_digits_ |= !op_.symmetric() && last < n_ && !(overlap < clean);
  return overlap < mere_rounding ? length : 0;
}

// One pass of classical Gram-Schmidt, each waiting vector against all before it. Gives the largest overlap.
template <class T>
T Krylov<T>::orthogonalize(int64_t last) {
  const int64_t first = waiting_.first, count = last + 1 - first;
  const T one = 1, zero = 0;
  T* const c = overlaps_.data();
  const T* const weighed = inner_.left_by_normalize(vector(last));
  const LocalThreads small(threads_ == 1 ? 1 : 0);
  if (count == 1) entry::gemv("T", &n_, &last, &one, vector(0), &n_, weighed, &unit, &zero, c, &unit);
  else multiply("TN", last, count, n_, vector(0), n_, vector(first), n_, c, ld_);
  T largest = 0;
  for (int64_t k = 0; k < count; ++k)
    for (int64_t i = 0, own = first + k; i <= last; ++i) {
      T& overlap = c[i + k * ld_];
      if (i < own) largest = worse(largest, std::abs(overlap));
      if (i < own) overlap = -overlap;
      else overlap = i > own ? 0 : own == last ? 1 : (3 - overlap) / 2;  // a step of Newton's to length 1
    }
  if (count == 1) entry::gemv("N", &n_, &last, &one, vector(0), &n_, c, &unit, &one, vector(last), &unit);
  else combine(last + 1, c, ld_, first, count);
  return largest;
}

template <class T>
void Krylov<T>::draw(int64_t j) {
  random_.fill(n_, vector(j));
  inner_.normalize(vector(j));
  waiting_.settled(j);
  settle(j, 1);
}

// Vectors first .. first + count - 1 := the first `terms` vectors times c. Tile by tile, so that it needs no second
// basis and reads this one once.
template <class T>
void Krylov<T>::combine(int64_t terms, const T* c, int64_t ldc, int64_t first, int64_t count) {
  run_team(threads_, [&](Team team) {
    const T one = 1, zero = 0;
    const Range mine = block_split(n_, team.size, team.rank, 16);
    T* const tile = &tiles_[team.rank * tile_rows * ld_];
    for (int64_t row = mine.first; row < mine.end(); row += tile_rows) {
      const int64_t rows = std::min(tile_rows, mine.end() - row);
      kernel::gemm("N", "N", &rows, &count, &terms, &one, vector(0) + row, &n_, c, &ldc, &zero, tile, &rows);
      for (int64_t k = 0; k < count; ++k) std::copy_n(tile + k * rows, rows, vector(first + k) + row);
    }
  });
}

template <class T>
void Krylov<T>::keep(const RitzPairs<T>& ritz, int64_t count) {
  std::fill_n(h_.data(), ld_ * capacity_, T(0));
  for (int64_t j = 0; j < count; ++j) {
    h(j, j) = ritz.values[j];
    waiting_.enclose(ritz.values[j]);
  }
  kept_ = count;
}

template <class T>
void Krylov<T>::restart(const RitzPairs<T>& ritz, int64_t kept) {
  keep(ritz, kept);
  for (int64_t j = 0; j < kept; ++j) h(kept, j) = ritz.couplings[j];
  entry::copy(&n_, next_vector(), &unit, vector(kept), &unit);
  waiting_.settled(kept + 1);
}

template <class T>
void Krylov<T>::restart_apart(const RitzPairs<T>& ritz, int64_t kept) {
  keep(ritz, kept);
  for (int64_t j = 0; j < kept; ++j) waiting_.neglect(std::abs(double{ritz.couplings[j]}));
  draw(kept);
}

template class InnerProduct<float>;
template class InnerProduct<double>;
template class Waiting<float>;
template class Waiting<double>;
template class Krylov<float>;
template class Krylov<double>;

}  // namespace ozr::eigen
