// The drivers that bring right sides into the order of a factor and solutions back, scaling on the way.
// Permutations count from 1. `scales` has n factors for columns, then, for general types, n for rows.
#pragma once

#include "core/solver/threaded.h"

namespace ozr::solver::threaded {

// clang-format off
// x(i) = b(perm(i)), scaled; a general type, scaled and not transposed, takes row q(perm(i)).
#define OZR_QBX_GATHER(X, I, T) \
  X(const I*, threads) X(const I*, n) X(const I*, type) X(const I*, nrhs) X(T*, x) X(const T*, b) X(const I*, perm) \
  X(const I*, q) X(const real_t<T>*, scales) X(const I*, scaling) X(const I*, divide) X(const I*, first_row) \
  X(const I*, transpose)
// The way back, from x to x through `work` (n for each thread), or with `into_b` to b.
#define OZR_QBX_SCATTER(X, I, T) \
  X(const I*, into_b) X(I*, threads) X(const I*, n) X(const I*, type) X(const I*, nrhs) X(T*, x) X(T*, b) X(T*, work) \
  X(const I*, perm) X(const real_t<T>*, scales) X(const I*, q) X(const I*, most_threads) X(const I*, scaling) \
  X(const I*, divide) X(const I*, first_row) X(const I*, transpose)

template <class I, class T> struct GatherArguments { OZR_QBX_GATHER(OZR_FIELD, I, T) };
template <class I, class T> struct ScatterArguments { OZR_QBX_SCATTER(OZR_FIELD, I, T) };

// Threads share the columns, or in the `_kxn` forms the rows.
#define OZR_DECLARE_FORMS(prefix, I, T) \
  OZR_DECLARE_DRIVER(void, prefix##fwgath_quorbex, gather_by_columns, GatherArguments, OZR_QBX_GATHER, I, T) \
  OZR_DECLARE_DRIVER(void, prefix##fwgath_quorbex_kxn, gather_by_rows, GatherArguments, OZR_QBX_GATHER, I, T) \
  OZR_DECLARE_DRIVER(void, prefix##bwscat_quorbex, scatter_by_columns, ScatterArguments, OZR_QBX_SCATTER, I, T) \
  OZR_DECLARE_DRIVER(void, prefix##bwscat_quorbex_kxn, scatter_by_rows, ScatterArguments, OZR_QBX_SCATTER, I, T)
#define OZR_DECLARE_BUILD(b, I, R) \
  OZR_DECLARE_FORMS(ozr_qbx_##b##psol_, I, R) OZR_DECLARE_FORMS(ozr_qbx_##b##c_psol_, I, std::complex<R>)
OZR_FOR_SOLVER(OZR_DECLARE_BUILD)
#undef OZR_DECLARE_BUILD
#undef OZR_DECLARE_FORMS
// clang-format on

}  // namespace ozr::solver::threaded
