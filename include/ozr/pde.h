/* Poisson and Helmholtz problems, -Laplace(u) + q u = f, on boxes of two or three dimensions and on the sphere.
 *
 *   const int64_t intervals[] = {512, 256};
 *   const double lower[] = {0, 0}, upper[] = {2, 1};
 *   static double grid[257][513];  // f at all points, then u
 *   ozr_pde* pde;
 *   ozr_pde_create(&pde, OZR_PDE_DOUBLE, 2, intervals, lower, upper, "ddnn");
 *   ozr_pde_commit(pde);
 *   ozr_pde_solve(pde, grid, NULL);
 *   ozr_pde_free(pde);
 *
 * The grid has a point at both ends of every interval, the first direction's points being neighbours in memory. Its
 * solution is exact for central differences, so that the error falls with the square of the steps. In single precision
 * rounding soon outweighs that. On boxes with even steps it stays near 1e-4 if their sides are about as long as each
 * other, and can reach 3e-2 if one is 100 times as long. On the sphere and with ozr_pde_set_mesh it grows with the
 * square of the number of intervals, and of the box's width over its extent in the first direction. Every function
 * returns an ozr_pde_status. Several threads may solve with one committed problem at once. */
#ifndef OZR_PDE_H
#define OZR_PDE_H

#include "ozr/types.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct ozr_pde ozr_pde;

enum ozr_pde_status {
  OZR_PDE_SUCCESS = 0,
  OZR_PDE_NO_MEMORY = 1, /* a solve has left the grid as it was */
  OZR_PDE_NULL_ADDRESS = 3,
  OZR_PDE_INVALID_VALUE = 4,
  OZR_PDE_NOT_COMMITTED = 5, /* never, or settings have changed since */
  OZR_PDE_FAILED = 6         /* a pivot was exactly zero */
};

enum ozr_pde_precision { OZR_PDE_SINGLE = 35, OZR_PDE_DOUBLE = 36 };

/* `boundary` has two letters a direction, for its lower and its upper end: d where u is given, n where its outward
 * derivative is, pp for a periodic direction, which needs an even number of intervals. Two intervals are the least. */
OZR_API int32_t ozr_pde_create(ozr_pde** pde, int32_t precision, int32_t rank, const int64_t* intervals,
                               const double* lower, const double* upper, const char* boundary);
/* The unit sphere: longitude, then the angle from the north pole. With `lower` and `upper` a part of it that touches no
 * pole, with u given on its four sides; without (both null) the whole, on an even number of longitudes. */
OZR_API int32_t ozr_pde_create_sphere(ozr_pde** pde, int32_t precision, const int64_t* intervals, const double* lower,
                                      const double* upper);
OZR_API void ozr_pde_free(ozr_pde* pde);

/* Settings take effect with the next commit. */

/* 0, the Poisson problem, if never called. With some q < 0 the equations have no unique solution. Rounding mostly hides
 * that: only a pivot of exactly zero gives OZR_PDE_FAILED, else u comes out far too large. */
OZR_API int32_t ozr_pde_set_coefficient(ozr_pde* pde, double q);
/* All points of the first direction, in rising order, where its steps vary. For boxes of rank 3 in single precision. */
OZR_API int32_t ozr_pde_set_mesh(ozr_pde* pde, const double* points);

OZR_API int32_t ozr_pde_commit(ozr_pde* pde);

/* `grid` holds f and receives u; where u is given, its own values aren't read. `sides` has an array for the lower and
 * the upper end of each direction, with the given values at all its points in the order of the grid; null stands for
 * zeros, for one side or for all. Grid and sides are in the precision of the problem.
 * Where only derivatives are given and q is 0, u is free up to a constant, and f must balance the derivatives: what is
 * out of balance is taken off f evenly. */
OZR_API int32_t ozr_pde_solve(const ozr_pde* pde, void* grid, const void* const* sides);

#ifdef __cplusplus
}
#endif
#endif
