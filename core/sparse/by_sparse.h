// The threaded drivers of sparse products, which work on plain arrays; sizes count blocks.
//
// A sparse result goes in and out by three places: values, columns, row pointers. Its arrays go back by
// ozr_serv_free. The stages FINISH and PATTERN_AFTER_COUNT take the row pointers from their place; FINISH keeps
// columns that it finds, and fills the values it finds, as does ALL (syrk does neither). A failure frees all that was
// taken and leaves null. Block layouts are 0 by rows, else by columns; a result lies by columns if both factors do.
#pragma once

#include <tuple>

#include "core/sparse/handle.h"

namespace ozr::sparse {

inline bool counts_rows(int stage) {
  return stage != OZR_SPARSE_STAGE_FINISH && stage != OZR_SPARSE_STAGE_PATTERN_AFTER_COUNT;
}

// The operands of a sparse result: CSR or BSR, alike, with values.
template <class T, class I>
bool go_together(const Handle<T, I>* a, const Handle<T, I>* b) {
  return a && b && a->format == b->format && (a->format == OZR_SPARSE_CSR || a->format == OZR_SPARSE_BSR) &&
         a->has_values() && b->has_values() && a->block_size == b->block_size;
}

// The middle factor of sypr is the Hermitian matrix of one triangle, whatever its type.
inline int check_middle(Descriptor d) {
  if (d.type <= OZR_SPARSE_GENERAL || d.type > OZR_SPARSE_BLOCK_DIAGONAL) return OZR_SPARSE_NOT_SUPPORTED;
  return d.fill == OZR_SPARSE_LOWER || d.fill == OZR_SPARSE_UPPER ? OZR_SPARSE_SUCCESS : OZR_SPARSE_INTERNAL_ERROR;
}

template <class T, class I>
struct ProductDrivers;

}  // namespace ozr::sparse

// clang-format off
#define OZR_OPERAND(x, Base, T, I) Base x##_base, const T* x##_values, const I* x##_index, const I* x##_start, const I* x##_end
#define OZR_PLACES(Base, T, I) Base c_base, T** c_values, I** c_index, I** c_start

/* A B, of m rows and n columns. */
#define OZR_SPMM(T, I) I m, I n, OZR_OPERAND(a, I, T, I), OZR_OPERAND(b, I, T, I), OZR_PLACES(I, T, I), int32_t stage
/* The upper triangle of A At for op PLAIN, else of At A, where A is m by k. The right factor has sorted rows. */
#define OZR_SYRK(T, I)                                                                                                 \
  int32_t stage, int32_t op, I m, I k, OZR_OPERAND(a, int32_t, T, I), OZR_OPERAND(at, int32_t, T, I),                  \
  OZR_PLACES(int32_t, T, I)
/* A B At for op PLAIN, else At B A. At has the base of A, whatever at_base says. */
#define OZR_SYPR(w, T, I)                                                                                              \
  int32_t stage, int32_t op, I m, I k, OZR_OPERAND(a, int32_t, T, I), OZR_OPERAND(at, int32_t, T, I),                  \
  const ozr_sparse_descriptor* db, ozr_sparse_matrix_##w* b, OZR_PLACES(int32_t, T, I)
/* C := alpha A B + beta C, dense. */
#define OZR_SPMMD(T, I)                                                                                                \
  I m, I n, OZR_OPERAND(a, I, T, I), OZR_OPERAND(b, I, T, I), T* c, int32_t layout, I ldc, T alpha, T beta

#define OZR_DECLARE(w, p, T, I)                                                                                        \
  extern "C" {                                                                                                         \
  OZR_API int32_t ozr_sparse_##p##_csr__g_n_spmm_##w(OZR_SPMM(T, I));                                                  \
  OZR_API int32_t ozr_sparse_##p##_bsr__g_n_spmm_##w(OZR_SPMM(T, I), I a_layout, I b_layout, I block_size);            \
  OZR_API int32_t ozr_sparse_##p##_csr__g_n_syrk_##w(OZR_SYRK(T, I));                                                  \
  OZR_API int32_t ozr_sparse_##p##_bsr__g_n_syrk_##w(OZR_SYRK(T, I), I a_layout, I block_size);                        \
  OZR_API int32_t ozr_sparse_##p##_csr__g_n_sypr_##w(OZR_SYPR(w, T, I));                                               \
  OZR_API int32_t ozr_sparse_##p##_bsr__g_n_sypr_##w(OZR_SYPR(w, T, I), I a_layout, I b_layout, I block_size);         \
  OZR_API int32_t ozr_sparse_##p##_csr_ng_n_spmmd_##w(OZR_SPMMD(T, I));                                                \
  OZR_API int32_t ozr_sparse_##p##_bsr_ng_n_spmmd_##w(OZR_SPMMD(T, I), I a_layout, I b_layout, I block_size);          \
  /* Keeps A^H in the handle; `sorted` also sorts A itself, in a private copy if it is not. */                         \
  OZR_API int32_t ozr_sparse_##p##_prepare_factors_##w(ozr_sparse_matrix_##w* a, int32_t sorted);                      \
  }                                                                                                                    \
  template <>                                                                                                          \
  struct ozr::sparse::ProductDrivers<T, I> {                                                                           \
    static constexpr auto csr_spmm = ozr_sparse_##p##_csr__g_n_spmm_##w;                                               \
    static constexpr auto bsr_spmm = ozr_sparse_##p##_bsr__g_n_spmm_##w;                                               \
    static constexpr auto csr_syrk = ozr_sparse_##p##_csr__g_n_syrk_##w;                                               \
    static constexpr auto bsr_syrk = ozr_sparse_##p##_bsr__g_n_syrk_##w;                                               \
    static constexpr auto csr_sypr = ozr_sparse_##p##_csr__g_n_sypr_##w;                                               \
    static constexpr auto bsr_sypr = ozr_sparse_##p##_bsr__g_n_sypr_##w;                                               \
    static constexpr auto csr_spmmd = ozr_sparse_##p##_csr_ng_n_spmmd_##w;                                             \
    static constexpr auto bsr_spmmd = ozr_sparse_##p##_bsr_ng_n_spmmd_##w;                                             \
    static constexpr auto prepare_factors = ozr_sparse_##p##_prepare_factors_##w;                                      \
  };
OZR_FOR_SPARSE(OZR_DECLARE)
#undef OZR_DECLARE
// clang-format on

namespace ozr::sparse {

// The five arguments of an operand, for std::apply.
template <class T, class I>
auto arguments_of(const Rows<T, I>& a) {
  return std::tuple(a.base, a.values, a.col_index, a.row_start, a.row_end);
}

// Calls the driver of a format with `common`, that of BSR with `of_blocks` as well.
template <class Csr, class Bsr, class Common, class... OfBlocks>
int drive(int format, Csr csr, Bsr bsr, Common common, OfBlocks... of_blocks) {
  if (format != OZR_SPARSE_BSR) return std::apply(csr, common);
  return std::apply(bsr, std::tuple_cat(common, std::tuple(of_blocks...)));
}

// op(A), once the handle has the transposed matrix that it needs.
template <class T, class I>
Rows<T, I> applied(const Handle<T, I>& h, int op) {
  if (op == OZR_SPARSE_PLAIN) return *h.inner;
  Rows<T, I> a = *h.transposed;
  a.values = h.transposed->values_for(op);
  return a;
}

}  // namespace ozr::sparse
