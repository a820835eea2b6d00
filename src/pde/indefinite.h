// Tridiagonal systems that may be indefinite, as q < 0 makes them:
//   -e[k-1] u[k-1] + (e[k-1] + g[k] + e[k]) u[k] - e[k] u[k+1] = f[k]
// A pivot may then come close to zero. Such an unknown waits, and the next equation gives it.
#pragma once

#include "pde/lanes.h"

namespace ozr::pde {

// `chain` has coupling(k) for e, own(k) for g, right(k) for f and set(k, u). A first or last point with a derivative
// has no coupling beyond it. Needs memory for two vectors a point, and gives false for a singular system.
template <class V, class Chain>
[[gnu::always_inline]] inline bool solve_indefinite(const Chain& chain, int64_t first, int64_t last, void* memory) {
  struct Point {
    V a, s;
  };  // u[k] = a u[k+1] + s, or, with a = 0, what equation k+1 says
  using Mask = decltype(V{} == V{});
  if (last < first) return true;
  auto* const points = static_cast<Point*>(memory);
  const auto diagonal = [&](int64_t k) -> V { return chain.coupling(k - 1) + chain.own(k) + chain.coupling(k); };

  // Of the point before: what is missing to a = 1 (Pivot in tridiagonal.cpp tells why), or, if it waits, its pivot.
  V rest = V{} + 1, pivot{}, s{};
  Mask waits{}, failed{};
  for (int64_t k = first; k <= last; ++k) {
    const V before = V{} + chain.coupling(k - 1), after = V{} + chain.coupling(k), own = chain.own(k);
    const V above = waits ? pivot : V{} + 1;
    const V below = waits ? pivot * (before + own) - before * before : own + before * rest;
    const V divisor = below + above * after;
    s = above * chain.right(k) + before * s;
    Mask small{};
    if (k < last) {
      const V next = diagonal(k + 1), size = next > after ? next : -next > after ? -next : after;
      const V limit = after * after / 2;
      small = ~waits & (divisor * size < limit) & (-divisor * size < limit);
    }
    const V inverse = guarded_quotient(V{} + 1, small ? V{} + 1 : divisor, failed);
    points[k].a = small ? V{} : above * after * inverse;
    points[k].s = s *= inverse;
    rest = below * inverse;
    pivot = divisor;
    waits = small;
  }

  V u = s, beyond{};  // points k+1 and k+2
  for (int64_t k = last;; --k) {
    const V right = chain.right(k);
    chain.set(k, u);
    if (k <= first) break;
    const V said = (diagonal(k) * u - chain.coupling(k) * beyond - right) / (V{} + chain.coupling(k - 1));
    beyond = u;
    u = points[k - 1].a == 0 ? said : points[k - 1].a * u + points[k - 1].s;
  }
  return !any(failed);
}

}  // namespace ozr::pde
