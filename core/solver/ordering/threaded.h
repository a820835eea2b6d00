// The fill-reducing ordering: nested dissection on a team of threads.
//
// A graph comes as lists of neighbours, every edge in the lists of both its ends and once in each. The lists may be
// unsorted; a vertex that lists itself is no harm. Vertices have no weights: a group of rows counts as one. The order
// depends on the graph and the options alone, not on the threads. Most callers want only fill_reducing_order();
// a single bisection is find_separator() in kernels.h.
#pragma once

#include <cstdint>

#include "common/callback.h"
#include "core/solver/threaded.h"

namespace ozr::solver {

// Words of the options.
namespace ordering_option {
enum : int {
  given,         // 0: the defaults, and no other word is read
  coarsening,    // the three schemes: there is one of each, whatever the code
  first_cut,     //
  refinement,    //
  debug,         // ordering_flag::timings
  flags,         // ordering_flag::compress, by_components
  prune_factor,  // f > 0: vertices with more than f / 10 times the mean degree come last; no compression then
  separators,    // tried for each bisection
  count
};
}  // namespace ordering_option

namespace ordering_flag {
inline constexpr int timings = 1;
inline constexpr int compress = 1;       // vertices with the same neighbours are ordered as one
inline constexpr int by_components = 2;  // each connected piece on its own, on one thread
}  // namespace ordering_flag

template <class I>
inline constexpr I default_ordering_options[ordering_option::count] = {1, 3, 1, 2, 0, ordering_flag::compress, -1, 1};
inline constexpr int usual_prune_factor = 200;

// clang-format off
#define OZR_QBX_NODEND(X, I)                                                                                       \
  X(const I*, n)                                                                                                   \
  X(I*, xadj) X(I*, adjncy) /* written only with numbering 1, and restored */                                      \
  X(const I*, numbering)    /* 1: all arrays count from 1; else from 0 */                                          \
  X(const I*, options)                                                                                             \
  X(I*, perm)               /* the vertex at each position */                                                      \
  X(I*, iperm)              /* the position of each vertex */                                                      \
  X(const I*, threads)                                                                                             \
  X(I*, range_table)        /* 2 D pairs of first and last position: D domains, a gap, separators in pre-order */  \
  X(I*, domains)            /* wanted; returns D, the next power of two */                                         \
  X(I*, status)             /* 0 on entry; nonzero without memory */
// clang-format on

template <class I>
struct OrderingArguments {
  OZR_QBX_NODEND(OZR_FIELD, I)
};

namespace threaded {
#define OZR_DECLARE(b, I) \
  OZR_DECLARE_DRIVER(void, ozr_qbx_##b##metis_nodend_quorbex_kxn, nodend, OrderingArguments, OZR_QBX_NODEND, I)
OZR_FOR_SOLVER_INDICES(OZR_DECLARE)
#undef OZR_DECLARE
}  // namespace threaded

// Orders a graph whose arrays, and the results, count from `base`. Vertices with few neighbours come first where there
// are many, and dense ones last; a graph without any is compressed. False without memory.
template <class I>
[[nodiscard]] OZR_API bool fill_reducing_order(I n, I* xadj, I* adjncy, I base, I* new_to_old, I* old_to_new,
                                               int64_t threads);

// The same for callers that have a dissection of their own. It isn't called if nothing is left for it.
template <class I>
using Dissect = Callback<bool(I n, I* xadj, I* adjncy, I base, I* new_to_old, I* old_to_new)>;
template <class I>
[[nodiscard]] bool fill_reducing_order(I n, I* xadj, I* adjncy, I base, I* new_to_old, I* old_to_new,
                                       Dissect<I> dissect);

}  // namespace ozr::solver
