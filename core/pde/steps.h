// The record that a solver and its threaded steps share, and the steps. A step reads the record of the caller and
// writes the grid and `status`; after a failure the steps that follow do nothing.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "ozr/types.h"

namespace ozr::pde {

// Two values a word: one for steps in double, one for steps in single precision.
template <class Double, class Single>
struct ByPrecision {
  Double d;
  Single s;
  template <class T>
  auto get() const {
    if constexpr (std::is_same_v<T, double>) return d;
    else return s;
  }
  template <class T, class V>
  void set(V value) {
    if constexpr (std::is_same_v<T, double>) d = value;
    else s = value;
  }
};
using Array = ByPrecision<double*, float*>;
using ConstArray = ByPrecision<const double*, const float*>;

struct WorkBlock {
  void* data;
  int64_t bytes;
};

struct pdepl_params {
  Array f;  // point (i, j, k) at i + (nx + 1) * (j + (ny + 1) * k)
  ConstArray real_params;
  ConstArray eig;         // diagonal terms of the modes: plane grids,
  ConstArray eig1, eig2;  // and both transformed directions of space grids
  const int64_t* int_params;
  ConstArray sph_weights;
  alignas(8) ByPrecision<double, float> sph_scale;
  int64_t nx, ny, nz;      // intervals
  int64_t zero_mode_flag;  // 1: the problem has no unique solution, and any will do; see eigenvalues_alone
  int64_t status;          // negative after a failure
  int64_t shift;           // 1: Dirichlet ends are unknowns too, a period has n + 1 points (space, single precision)
  void *handle_2d, *handle_3d_1, *handle_3d_2;
  int64_t loop_count;
  WorkBlock work[7];  // each thread has its own
};
#define OZR_AT(field, word) static_assert(offsetof(pdepl_params, field) == 8 * word)
OZR_AT(int_params, 10);
OZR_AT(sph_scale, 13);
OZR_AT(nx, 15);
OZR_AT(shift, 20);
OZR_AT(handle_2d, 21);
OZR_AT(loop_count, 24);
OZR_AT(work, 25);
#undef OZR_AT
static_assert(sizeof(pdepl_params) == 39 * 8);

// The diagonal of a mode's system on a box is 2 and an eigenvalue, of which a sum may keep nothing. With this added to
// zero_mode_flag the arrays `eig` (or `eig1` and `eig2`) hold the eigenvalues alone, without the 2.
inline constexpr int64_t eigenvalues_alone = 1 << 16;

// Where a transform along one direction finds its settings: entries of int_params. A periodic line is split into a
// symmetric and an antisymmetric half, and the second instance belongs to the symmetric one. If that is of the kind
// `period`, lines go as a whole, many at once.
struct Instance {
  int integers;  // its own integers begin here
  int reals;     // holds the place of its reals in real_params, counted from 1
};
struct Instances {
  Instance first, second;
};
inline constexpr Instances instances_x{{40, 19}, {80, 25}}, instances_y{{60, 21}, {100, 27}};
inline constexpr Instances instances_z = instances_x;

// The work arrays of the calling thread, from a solver that can't run out of memory once it has changed the grid. As
// long as there is no `data`, steps only raise `bytes` to what they need.
struct SolversMemory {
  int64_t bytes = 0;
  void* data = nullptr;

  void give_to(pdepl_params& block) { block.work[6] = {this, mark}; }
  static SolversMemory* of(const pdepl_params& block) {
    const WorkBlock& last = block.work[6];
    return last.bytes == mark ? static_cast<SolversMemory*>(last.data) : nullptr;
  }

 private:
  static constexpr int64_t mark = -1;  // no size of a work array
};

// Settings of the grid whose x steps vary.
inline constexpr int int_param_sign = 3;    // nonzero: the solution is stored negated
inline constexpr int int_param_mesh = 120;  // where in real_params the reciprocal steps begin, counted from 0
inline constexpr int real_param_coefficient = 3;

// X(p, step, pair) for the conditions at both ends: d Dirichlet, n Neumann, p periodic.
#define OZR_PDE_PAIRS(X, p, step) X(p, step, dd) X(p, step, dn) X(p, step, nd) X(p, step, nn) X(p, step, pp)
// clang-format off
#define OZR_PDE_TRANSFORMS(X)                                                                        \
  OZR_PDE_PAIRS(X, d, 2d) OZR_PDE_PAIRS(X, d, 3d_x) OZR_PDE_PAIRS(X, d, 3d_y)                        \
  OZR_PDE_PAIRS(X, s, 2d) OZR_PDE_PAIRS(X, s, 3d_x) OZR_PDE_PAIRS(X, s, 3d_y) OZR_PDE_PAIRS(X, s, 3d_z)
#define OZR_PDE_SOLVES(X)                                                                            \
  OZR_PDE_PAIRS(X, d, 2d) OZR_PDE_PAIRS(X, d, 3d) X(d, sph_2d, dd) X(d, sph_2d, pp)                  \
  OZR_PDE_PAIRS(X, s, 2d) OZR_PDE_PAIRS(X, s, 3d) X(s, sph_2d, dd) X(s, sph_2d, pp)                  \
  OZR_PDE_PAIRS(X, s, nonuniform_3d)
// clang-format on

extern "C" {
#define OZR_DECLARE(p, step, pair)                                \
  OZR_API void ozr_pdepl_##p##_ft_##step##_##pair(pdepl_params*); \
  OZR_API void ozr_pdepl_##p##_inv_ft_##step##_##pair(pdepl_params*);
OZR_PDE_TRANSFORMS(OZR_DECLARE)
#undef OZR_DECLARE
#define OZR_DECLARE(p, step, pair) OZR_API void ozr_pdepl_##p##_lu_##step##_##pair(pdepl_params*);
OZR_PDE_SOLVES(OZR_DECLARE)
#undef OZR_DECLARE

// The loop of all steps: body(block of its own, first, last) gives 0, or -1 when a line failed.
using StepBody = int64_t (*)(const pdepl_params* block, int64_t first, int64_t last);
OZR_API void ozr_pdepl_pl_parallel_for(StepBody body, pdepl_params* block);
OZR_API void ozr_pdepl_pl_get_max_thread(int64_t* threads, int64_t* status);

// The core's transform of one line, in place. Threads may use one handle at once. `status` is nonzero after a failure.
#define OZR_DECLARE(p, T, direction)                                                                               \
  OZR_API void ozr_pdett_##p##_##direction##_trig_transform(T* line, void* const* handle, const int64_t* integers, \
                                                            const T* reals, int64_t* status);
OZR_DECLARE(d, double, forward)
OZR_DECLARE(d, double, backward)
OZR_DECLARE(s, float, forward)
OZR_DECLARE(s, float, backward)
#undef OZR_DECLARE
}

}  // namespace ozr::pde
