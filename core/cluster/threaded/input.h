// The drivers that bring a matrix and right sides from the ranks to rank 0, hand solutions back, and share a product
// and the column counts among the ranks. All are collective on `comm`, the user's handle, and give every rank the same
// `error`. Of `params` they read the base, the block size and the rank's range of rows. Values are reals or pairs of
// them, as `type` says.
#pragma once

#include "common/splits.h"
#include "core/solver/threaded.h"
#include "ozr/cluster.h"

namespace ozr::cluster::threaded {

// From 0.
template <class I>
Range own_rows(const I* params) {
  const int64_t first = params[OZR_CLUSTER_FIRST_ROW], last = params[OZR_CLUSTER_LAST_ROW];
  return last < first ? Range{} : Range{first - 1, last - first + 1};
}

// clang-format off
// Rank 0 gets the sum of all pieces, counted from 1 and with blocks by columns, in arrays from ozr_serv_malloc.
// Every row must lie in some range.
#define OZR_CQBX_ASSEMBLE(X, I, R) \
  X(const void*, unused_1) X(const I*, n) X(const I*, type) X(const I*, params) X(const I*, ia) X(const I*, ja) \
  X(const R*, values) X(I**, whole_ia) X(I**, whole_ja) X(R**, whole_values) X(const void*, unused_11) \
  X(const void*, unused_12) X(const void*, unused_13) X(const I*, phase) X(const int32_t*, comm) X(I*, error)
#define OZR_CQBX_ASSEMBLE_RHS(X, I, R) \
  X(const void*, unused_1) X(const I*, n) X(const I*, nrhs) X(const I*, type) X(const I*, params) \
  X(const void*, unused_6) X(const R*, piece) X(R**, whole) X(const int32_t*, comm) X(I*, error)
#define OZR_CQBX_DISTRIBUTE(X, I, R) \
  X(const void*, unused_1) X(const I*, n) X(const I*, nrhs) X(const I*, type) X(const I*, params) X(const R*, whole) \
  X(R*, piece) X(const int32_t*, comm) X(I*, error)

// y := A x on rank 0. All ranks hold A, counted from 1; elsewhere x and y are room for n x ceil(nrhs / ranks) values.
#define OZR_CQBX_PRODUCT(X, I, T) \
  X(I*, error) X(const I*, n) X(const I*, nrhs) X(const I*, type) X(const I*, ranks) X(const void*, unused_6) \
  X(const I*, ia) X(const I*, ja) X(const T*, values) X(T*, x) X(T*, y) X(void*, unused_work) X(const int32_t*, comm)

// Entries of L in each row, left of the diagonal, and in each column, with it. All counts from 1. Rank 0 calls this,
// the others the form with `_slave`. `error` is written only on failure.
#define OZR_CQBX_COUNTS(X, I) \
  X(const I*, n) X(const I*, ia) X(const I*, ja) X(const I*, perm) X(const I*, inverse) X(const I*, parent) \
  X(int64_t*, total) X(I*, row_counts) X(I*, column_counts) X(const void*, unused_10) X(I*, error) \
  X(const int32_t*, comm)
#define OZR_CQBX_HELP_COUNT(X, I) X(const I*, n) X(const int32_t*, comm)

template <class I, class R> struct AssembleArguments { OZR_CQBX_ASSEMBLE(OZR_FIELD, I, R) };
template <class I, class R> struct AssembleRhsArguments { OZR_CQBX_ASSEMBLE_RHS(OZR_FIELD, I, R) };
template <class I, class R> struct DistributeArguments { OZR_CQBX_DISTRIBUTE(OZR_FIELD, I, R) };
template <class I, class T> struct ProductArguments { OZR_CQBX_PRODUCT(OZR_FIELD, I, T) };
template <class I> struct CountArguments { OZR_CQBX_COUNTS(OZR_FIELD, I) };
template <class I> struct HelpCountArguments { OZR_CQBX_HELP_COUNT(OZR_FIELD, I) };

// D(result, exported name, name in C++, record, list, types)
#define OZR_CQBX_MATRIX_DRIVERS(D, b, I, R) \
  D(void, ozr_qbx_##b##assemble_csr_full, assemble, AssembleArguments, OZR_CQBX_ASSEMBLE, I, R)
#define OZR_CQBX_VECTOR_DRIVERS(D, b, I, R) \
  D(void, ozr_qbx_##b##assemble_rhs_full, assemble_rhs, AssembleRhsArguments, OZR_CQBX_ASSEMBLE_RHS, I, R) \
  D(void, ozr_qbx_##b##distr_sol, distribute, DistributeArguments, OZR_CQBX_DISTRIBUTE, I, R) \
  D(void, ozr_qbx_##b##amuxy_cquorbex, product, ProductArguments, OZR_CQBX_PRODUCT, I, R) \
  D(void, ozr_qbx_##b##c_amuxy_cquorbex, product, ProductArguments, OZR_CQBX_PRODUCT, I, std::complex<R>)
#define OZR_CQBX_COUNT_DRIVERS(D, b, I) \
  D(void, ozr_qbx_##b##lnnt_cquorbex, count, CountArguments, OZR_CQBX_COUNTS, I) \
  D(void, ozr_qbx_##b##lnnt_cquorbex_slave, help_count, HelpCountArguments, OZR_CQBX_HELP_COUNT, I)

#define OZR_DECLARE_BUILD(b, I, R) \
  OZR_CQBX_MATRIX_DRIVERS(OZR_DECLARE_DRIVER, b, I, R) OZR_CQBX_VECTOR_DRIVERS(OZR_DECLARE_DRIVER, b, I, R)
OZR_FOR_SOLVER(OZR_DECLARE_BUILD)
#undef OZR_DECLARE_BUILD
#define OZR_DECLARE_BUILD(b, I) OZR_CQBX_COUNT_DRIVERS(OZR_DECLARE_DRIVER, b, I)
OZR_FOR_SOLVER_INDICES(OZR_DECLARE_BUILD)
#undef OZR_DECLARE_BUILD
// clang-format on

}  // namespace ozr::cluster::threaded
