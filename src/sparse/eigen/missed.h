// Whether a Krylov basis has missed eigenvalues. A Krylov space holds one vector of each eigenspace, so all copies of a
// multiple eigenvalue are orthogonal to it. And where eigenvalues lie close together, a neighbour may converge before
// one that the start vector had little of.
//
// Let the basis have the Ritz values r_i, with couplings c_i to the next vector f, and let p be a point between Ritz
// values. By Sylvester's law, the operator has as many eigenvalues below p as there are Ritz values, and as
//
//   the rest = operator - (V c + t f) f^T   on the complement of V,   with t = sum of c_i^2 / (r_i - p)
//
// has. Lanczos steps on the rest from a random vector tell, without keeping a basis: the pivots of their tridiagonal
// matrix minus p show an eigenvalue below p, and Chebyshev polynomials tell how soon one would have shown. Since V
// holds the neighbours of the wanted eigenvalues too, that is much sooner than it took to find these.
#pragma once

#include "sparse/eigen/krylov.h"

namespace ozr::eigen {

// What is looked for lies before `point`, away from the far end, where the spectrum's bulk ends. If eigenvalues right
// behind the point keep others from being excluded soon, it is enough that none lies further before it than `distance`.
struct Before {
  double point, far_end, distance;
};

// `kept` vectors of the basis are Ritz vectors.
template <class T>
int find_missed(Operator<T>& op, const Krylov<T>& basis, const RitzPairs<T>& ritz, int64_t kept, Before where,
                bool& missed);

}  // namespace ozr::eigen
