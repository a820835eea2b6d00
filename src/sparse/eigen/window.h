// The interval in which the contour road searches: from the wanted end of the spectrum to where it holds a few more
// eigenvalues than were asked for.
#pragma once

#include "sparse/eigen/chebyshev.h"

namespace ozr::eigen {

struct Window {
  Interval spectrum, search;
  int64_t count = 0;        // of eigenvalues in it: exact, or for singular values as many as were asked for
  bool is_blurred = false;  // by products with a nearly dependent B
};

template <class T>
int find_window(Operator<T>& op, const Triangles<T>& matrices, const Wish& wish, Window& window);

// The number of eigenvalues below a point, from the inertia of a factorization.
template <class T>
OZR_API int count_below(const Triangles<T>& matrices, double point, int64_t& count);

}  // namespace ozr::eigen
