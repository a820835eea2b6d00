// Q^T b from the leaves up, and back substitution with R from the roots down. Between the two, each entry of the vector
// stands at the row of A that its row of R descends from.
#include "common/builds.h"
#include "common/vectors.h"
#include "common/work.h"
#include "sparse/qr/state.h"
#include "sparse/row_teams.h"

namespace ozr::sparse::qr {
namespace {

// Most vectors here are so short that a call of BLAS would cost more than their sum.
template <class T>
OZR_INLINE T dot(int64_t n, const T* x, const T* y) {
  constexpr int lanes = 8;
  // Eight separate sums can go into vector registers, while the rules of floating point keep a
  // single sum in order. With n = 19, two rounds take 16 products and the tail loop the last 3.
  T sums[lanes] = {}, sum = 0;
  int64_t i = 0;
  for (; i + lanes <= n; i += lanes)
    for (int l = 0; l < lanes; ++l) sums[l] += x[i + l] * y[i + l];
  for (; i < n; ++i) sum += x[i] * y[i];
  for (const T part : sums) sum += part;
  return sum;
}

// Reflector i leaves row i final, as later ones begin below it, so that entry returns to `by_rows`
// at once. Rows from n_reflectors on aren't written back: neither R nor the parent takes them.
template <class T, class I>
OZR_HOT void apply_reflectors(const FrontFactor<T, I>& factor, T* by_rows, T* __restrict g) {
  for (int64_t i = 0; i < factor.n_rows; ++i) g[i] = by_rows[factor.row_keys[i]];
  for (int64_t i = 0; i < factor.n_reflectors; ++i) {
    const T* const v = factor.v_block + factor.v_start[i];
    const int64_t length = factor.v_start[i + 1] - factor.v_start[i];
    // g[i] is added by itself because the 1 of the reflector isn't stored.
    const T w = factor.tau[i] * (g[i] + dot(length, v, g + i + 1));
    by_rows[factor.row_keys[i]] = g[i] - w;
    for (int64_t k = 0; k < length; ++k) g[i + 1 + k] -= w * v[k];
  }
}

template <class T, class I>
OZR_HOT void substitute(const Front<I>& front, const FrontFactor<T, I>& factor, const T* by_rows, T* by_positions,
                        T* z) {
  std::copy_n(by_positions + front.first, front.n_piv, z);
  // These positions are pivots of fronts nearer the root, which must be solved by now.
  for (int64_t j = front.n_piv; j < front.n_cols; ++j) z[j] = by_positions[front.cols[j]];
  // A pivot that leads no row keeps the zero from `solve`. Row i has n_cols - i places in r_block:
  // with 5 columns, rows start at 0, 5 and 9. If lead[1] is 2, row 1 fills 3 of its 4.
  for (int64_t i = factor.n_r_rows - 1; i >= 0; --i) {
    const T* const row = factor.r_block + factor.r_start(i, front.n_cols);
    const int64_t j = factor.lead[i];
    z[j] = (by_rows[factor.row_keys[i]] - dot(front.n_cols - j - 1, row + 1, z + j + 1)) / row[0];
  }
  // Only the pivots go back, so fronts visited at the same time write to separate ranges.
  std::copy_n(z, front.n_piv, by_positions + front.first);
}

}  // namespace

// The last read of b comes before the first write to x, so both may be the same array.
template <class T, class I>
bool solve(const Analysis<I>& s, const Factors<T, I>& factors, SolveKind kind, const T* b, T* x) {
  const int64_t threads = threads_for(s.front_elements / 8);
  const int64_t slice = std::max(factors.max_front_rows, s.max_front_cols) + 32;  // no cache line is shared
  const WorkArray<T> by_rows(s.m), by_positions(s.positions), gathered(threads * slice);
  if (!by_rows || !by_positions || !gathered) return false;

  if (kind != SolveKind::rsolve) {
    std::copy_n(b, s.m, by_rows.data());
    // The steps below then read Q^T b; for rsolve they read the caller's vector as it is.
    b = by_rows.data();
    const auto visit = [&](int64_t f, const Board& board) {
      apply_reflectors(factors.fronts[f], by_rows.data(), &gathered[board.owner() * slice]);
    };
    if (!walk_up(s.tree, threads, visit)) return false;
  }
  if (kind == SolveKind::qmult) {
    std::fill_n(x, s.m, T(0));
    for (const FrontFactor<T, I>& factor : std::span(factors.fronts.data(), s.n_fronts))
      for (const I row : std::span(factor.row_keys, factor.n_r_rows)) x[row] = b[row];
    return true;
  }
  std::fill_n(by_positions.data(), s.positions, T(0));
  const auto visit = [&](int64_t f, const Board& board) {
    substitute(s.fronts[f], factors.fronts[f], b, by_positions.data(), &gathered[board.owner() * slice]);
  };
  if (!walk_down(s.tree, threads, visit)) return false;
  // Columns without entries have no position, so their places in x aren't written.
  for (int64_t p = 0; p < s.positions; ++p) x[s.col_perm[p]] = by_positions[p];
  return true;
}

#define INSTANTIATE(w, p, T, I) template bool solve(const Analysis<I>&, const Factors<T, I>&, SolveKind, const T*, T*);
OZR_FOR_QR(INSTANTIATE)

}  // namespace ozr::sparse::qr
