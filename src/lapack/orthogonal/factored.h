// Q as a factorization leaves it: reflectors in columns (QR, QL) or rows (LQ, RQ) of a matrix. They are used in
// blocks, and here is where each block's reflectors are and what they act on.
#pragma once

#include "core/lapack/threads.h"
#include "lapack/support.h"

namespace ozr::lapack {

// One of the four factorizations. Backward: the reflectors end at the last row or column.
struct Factorization {
  bool backward, rowwise;

  const char* name() const { return rowwise ? backward ? "RQ" : "LQ" : backward ? "QL" : "QR"; }

  // The serial kernels.
  template <class... A>
  void apply_unblocked(A... a) const {
    if (rowwise) backward ? kernel::ormr2(a...) : kernel::orml2(a...);
    else backward ? kernel::orm2l(a...) : kernel::orm2r(a...);
  }
  template <class... A>
  void generate(A... a) const {
    if (rowwise) backward ? kernel::orgrq(a...) : kernel::orglq(a...);
    else backward ? kernel::orgql(a...) : kernel::orgqr(a...);
  }
  template <class... A>
  void generate_unblocked(A... a) const {
    if (rowwise) backward ? kernel::orgr2(a...) : kernel::orgl2(a...);
    else backward ? kernel::org2l(a...) : kernel::org2r(a...);
  }
};
constexpr Factorization QR{false, false}, QL{true, false}, LQ{false, true}, RQ{true, true};

// X(name, T, kind) for an operation on Q of every factorization: ?or<operation>qr ... for real, ?un... for complex T.
// clang-format off
#define OZR_FOR_FACTORIZATIONS(X, group, operation, T)                                 \
  X(group##operation##qr, T, QR) X(group##operation##ql, T, QL) X(group##operation##lq, T, LQ) \
  X(group##operation##rq, T, RQ)
// clang-format on

// Neighbouring reflectors: their V, and the rows that they change in a matrix on their right.
template <class T>
struct ReflectorsInPlace {
  int64_t count;
  const T* v;
  Range rows;
};

template <class T>
struct FactoredQ {
  Factorization kind;
  int64_t order;  // of Q
  int64_t k;      // reflectors
  const T* a;     // the first one's column or row
  int64_t lda;
  const T* tau;
  int64_t width;  // of a block

  const char* direct() const { return kind.backward ? "B" : "F"; }
  const char* storev() const { return kind.rowwise ? "R" : "C"; }

  int64_t blocks() const { return (k + width - 1) / width; }
  ReflectorsInPlace<T> block(int64_t b) const {
    const int64_t first = b * width, count = std::min(width, k - first);
    const T* const v = a + first * (kind.rowwise ? 1 : lda);
    if (kind.backward) return {count, v, {0, order - k + first + count}};
    return {count, v + first * (kind.rowwise ? lda : 1), {first, order - first}};
  }

  // The triangular factors together have `width` rows, and a column for each reflector.
  void form_factor(int64_t b, T* factors) const {
    const auto r = block(b);
    kernel::larft(direct(), storev(), &r.rows.count, &r.count, r.v, &lda, tau + b * width, factors + b * width * width,
                  &width);
  }
};

// Threads that can have columns of C of their own, or rows if Q stands on the right: these share lines of the cache.
template <class T>
constexpr int64_t parts_of(bool left, int64_t others) {
  return left ? others : std::max<int64_t>(others * sizeof(T) / 64, 1);
}

// Q or its adjoint times C, or C times it.
template <class T>
struct Application {
  FactoredQ<T> q;
  bool left, adjoint;
  int64_t m, n;
  T* c;
  int64_t ldc;

  int64_t others() const { return left ? n : m; }  // columns of C, or rows if Q stands on the right
  Range part(Team team) const {
    const int64_t parts = std::min<int64_t>(team.size, parts_of<T>(left, others()));
    return team.rank < parts ? block_split(others(), parts, team.rank) : Range{};
  }

  int64_t factors_size() const { return q.width * q.k; }
  const char* factor_op() const { return adjoint == q.kind.rowwise ? "N" : "C"; }
  int64_t block_at(int64_t step) const {  // as they are applied
    const bool ascending = (left == adjoint) == (q.kind.backward == q.kind.rowwise);
    return ascending ? step : q.blocks() - 1 - step;
  }
};

}  // namespace ozr::lapack
