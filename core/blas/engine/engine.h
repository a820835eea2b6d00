// The kernels behind all threaded level-3 routines on kernel interface 2, in four precisions.
//
// A driver describes its call (gemm_call_ctxt and three blas_matrix), and each thread asks for its kernels:
//   gemm_kernel_info<T> info;
//   map_thread_to_kernel<T>(&opts, &info.map);                      // after its thread options are known
//   initialize_kernel_info(&ctxt, &a, &b, &c, &info.map, &info);
// Then it either hands its block over whole,
//   info.whole(&ctxt, &a, &b, &c, nullptr, &info);
// or shares packed panels with others: initialize_buffers, change the block sizes, allocate; pack_a and pack_b into
// the views of the record, each thread its own columns; packed_kernel on the panels.
//
// Packed panels. A packed operand is a view of depth x extent (rows of op(A) or columns of op(B)). Its element
// (0, j) may be addressed, and is, for j a multiple of the granule (map.mr for A, map.nr for B): there a new strip
// begins, at data + j*rows elements. So block sizes and slices are multiples of the granule, and only the last one of
// an operand can be short; its strip is filled up with zeros, and a buffer holds whole strips.
//
// With strict reproducibility all sums run in the same order whatever the split of C is, with depth blocks of `kb`
// from 0 on: a driver that doesn't split the depth gives bit-identical results on every team. Without it, `whole`
// multiplies small blocks unpacked.
#pragma once

#include <algorithm>

#include "common/builds.h"
#include "core/blas/engine/matrix.h"

namespace ozr::blas {

enum class Operation : int32_t {
  gemm = 0,
  symm = 1,
  hemm = 2,
  syrk = 3,
  herk = 4,
  syr2k = 5,
  her2k = 6,
  trmm = 7,
  trsm = 8,
  gemmt = 9,
  syr2k_pass = 12,
  her2k_pass = 14
};

// The codes of absent options are 2 (side, uplo, diag) and 3 (transa, transb), of wrong letters -1.
enum : int32_t { side_left = 0, side_right = 1, uplo_upper = 0, uplo_lower = 1, diag_unit = 0, diag_nonunit = 1 };

// One call of a level-3 routine. Every thread works on its own copy and may change beta in it.
template <class T>
struct gemm_call_ctxt {
  const char *side, *uplo, *diag, *transa, *transb;  // the caller's letters, null where the routine has none
  T alpha, beta;
  int32_t side_code, uplo_code, diag_code, transa_code, transb_code;
  Operation operation;
};
static_assert(sizeof(gemm_call_ctxt<float>) == 72 && sizeof(gemm_call_ctxt<double>) == 80);
static_assert(sizeof(gemm_call_ctxt<cfloat>) == 80 && sizeof(gemm_call_ctxt<cdouble>) == 96);

inline int32_t option_code(const char* letter, const char* choices, int32_t absent) {
  if (!letter) return absent;
  for (int32_t code = 0; choices[code]; ++code)
    if (*letter == choices[code] || *letter == choices[code] - 'A' + 'a') return code;
  return -1;
}

// The letters of a multiply's two factors. Wrong ones stay wrong.
struct Factors {
  const char *a, *b;
};
// Those of op(A)*op(A)^T or op(A)*op(A)^H in a rank-k update.
template <class T, bool hermitian>
Factors factors_with_itself(const char* trans) {
  const char* const turned = hermitian ? "C" : "T";
  const int32_t code = option_code(trans, !is_complex<T> ? "NTC" : hermitian ? "NC" : "NT", -1);
  return code < 0 ? Factors{"?", "?"} : code == 0 ? Factors{"N", turned} : Factors{turned, "N"};
}

template <class T>
gemm_call_ctxt<T> call_ctxt(Operation operation, const char* side, const char* uplo, const char* diag,
                            const char* transa, const char* transb, T alpha, T beta) {
  return {side,
          uplo,
          diag,
          transa,
          transb,
          alpha,
          beta,
          option_code(side, "LR", 2),
          option_code(uplo, "UL", 2),
          option_code(diag, "UN", 2),
          option_code(transa, "NTC", 3),
          option_code(transb, "NTC", 3),
          operation};
}

// The place of the first wrong argument of a multiply, 0 if there is none.
inline int64_t wrong_gemm_argument(const char* transa, const char* transb, int64_t m, int64_t n, int64_t k, int64_t lda,
                                   int64_t ldb, int64_t ldc) {
  const int32_t a = option_code(transa, "NTC", -1), b = option_code(transb, "NTC", -1);
  const auto fits = [](int64_t ld, int64_t rows) { return ld >= std::max<int64_t>(1, rows); };
  if (a < 0 || b < 0) return a < 0 ? 1 : 2;
  if (m < 0 || n < 0 || k < 0) return m < 0 ? 3 : n < 0 ? 4 : 5;
  return !fits(lda, a == 0 ? m : k) ? 8 : !fits(ldb, b == 0 ? k : n) ? 10 : !fits(ldc, m) ? 13 : 0;
}
inline bool gemm_arguments_are_sound(const char* transa, const char* transb, int64_t m, int64_t n, int64_t k,
                                     int64_t lda, int64_t ldb, int64_t ldc) {
  return wrong_gemm_argument(transa, transb, m, n, k, lda, ldb, ldc) == 0;
}

template <class T>
constexpr const char* gemm_name = letter<T> == 's'   ? "SGEMM"
                                  : letter<T> == 'd' ? "DGEMM"
                                  : letter<T> == 'c' ? "CGEMM"
                                                     : "ZGEMM";

struct gemm_thread_opts;

// What the kernels want splits to be multiples of.
struct gemm_kernel_map {
  int64_t reserved0;
  int32_t reserved8, mode;  // mode: set by pack and compute, not read here
  int64_t reserved16;
  int64_t mr, nr;                              // granules along m and n
  int64_t ku, unroll_m, unroll_n, reserved64;  // depths, rows and columns of packed operands are filled up to these
  int64_t mb_unit, reserved80;
};
static_assert(sizeof(gemm_kernel_map) == 88 && offsetof(gemm_kernel_map, mode) == 12);
static_assert(offsetof(gemm_kernel_map, mr) == 24 && offsetof(gemm_kernel_map, mb_unit) == 72);

// Packing buffers. initialize_buffers fills in views and block sizes; the driver may change mode, mb, nb, kb and
// copies; allocate takes memory for what the record says then, and leaves `base` null when there is none.
struct gemm_buffer_info {
  enum Mode : int32_t { work = 0, packed_rows = 1, packed_columns = 2, column_slots = 4, row_slots = 5 };

  char* base;
  int64_t* header;  // of the packed matrix that `attach` found
  blas_matrix packed_a, packed_b;
  int32_t mode;  // work: what `whole` needs beside a shared packed A
  int64_t mb, nb, kb;
  int64_t extra_a, alignment_a, extra_b, alignment_b;  // slot s begins at base + extra (or alignment) +
  int64_t copies;                                      //   s * (its bytes + extra, rounded up to the alignment)
  void (*allocate)(gemm_buffer_info*);
  void* reserved256;
  void (*attach)(char* packed_matrix, gemm_buffer_info*);  // mode packed_rows or packed_columns
  void (*release)(gemm_buffer_info*);
};
static_assert(sizeof(gemm_buffer_info) == 280 && offsetof(gemm_buffer_info, mode) == 176);
static_assert(offsetof(gemm_buffer_info, copies) == 240 && offsetof(gemm_buffer_info, release) == 272);

template <class T>
struct gemm_kernel_info {
  using Matrix = const blas_matrix*;
  using Ctxt = const gemm_call_ctxt<T>*;

  void* reserved[4];
  // C := beta*C; beta 0 gives zeros whatever C holds.
  void (*scale_c)(Matrix c, const T* beta);
  // A block of op(A) (rows x depth) or op(B) (depth x columns) into a packed view (depth x rows, depth x columns),
  // times alpha, which is for operands that the caller packs himself.
  void (*pack_a)(Matrix source, Matrix packed, const T* alpha, const int64_t* unused);
  void (*pack_b)(Matrix source, Matrix packed, const T* alpha, const int64_t* unused);
  void* reserved56;
  // C := alpha*PA*PB + beta*C.
  void (*packed_kernel)(const T* alpha, Matrix packed_a, Matrix packed_b, const T* beta, Matrix c);
  void* reserved72;
  // The operation of ctxt on these blocks: gemm, symm, hemm, trmm, trsm (result in B). For gemm, `shared` can bring
  // the packed rows of A in its packed_a; a then gives only the sizes.
  void (*whole)(Ctxt, Matrix a, Matrix b, Matrix c, const gemm_buffer_info* shared, const gemm_kernel_info*);
  // The same without work memory; for the rank-k operations, the triangle of a square block of C.
  void (*plain)(Ctxt, Matrix a, Matrix b, Matrix c);
  const char* routine;  // the name for warnings
  // One triangle of a block of C whose elements (i, i + *diagonal) are the diagonal, wherever that lies. 0: done.
  int32_t (*triangle_hook)(Ctxt, Matrix a, Matrix b, Matrix c, const int64_t* diagonal, const gemm_buffer_info* shared,
                           const gemm_kernel_info*);
  gemm_kernel_map map;
};
static_assert(sizeof(gemm_kernel_info<double>) == 200 && offsetof(gemm_kernel_info<double>, map) == 112);
static_assert(offsetof(gemm_kernel_info<cdouble>, whole) == 80);

}  // namespace ozr::blas

#define OZR_DECLARE_ENGINE(p, T)                                                                                       \
  extern "C" {                                                                                                         \
  OZR_API void ozr_blas_##p##gemm_map_thread_to_kernel(const ozr::blas::gemm_thread_opts*,                             \
                                                       ozr::blas::gemm_kernel_map*);                                   \
  OZR_API void ozr_blas_##p##gemm_initialize_kernel_info(                                                              \
      const ozr::blas::gemm_call_ctxt<T>*, const ozr::blas::blas_matrix* a, const ozr::blas::blas_matrix* b,           \
      const ozr::blas::blas_matrix* c, const ozr::blas::gemm_kernel_map*, ozr::blas::gemm_kernel_info<T>*);            \
  OZR_API void ozr_blas_##p##gemm_initialize_buffers(const ozr::blas::blas_matrix* a, const ozr::blas::blas_matrix* b, \
                                                     const ozr::blas::gemm_kernel_map*, ozr::blas::gemm_buffer_info*); \
  }
OZR_FOR_ELEMENTS(OZR_DECLARE_ENGINE)
#undef OZR_DECLARE_ENGINE

namespace ozr::blas {

template <class T>
struct EngineSetup;
#define OZR_ENGINE_SETUP(p, T)                                                                \
  template <>                                                                                 \
  struct EngineSetup<T> {                                                                     \
    static constexpr auto map_thread_to_kernel = ozr_blas_##p##gemm_map_thread_to_kernel;     \
    static constexpr auto initialize_kernel_info = ozr_blas_##p##gemm_initialize_kernel_info; \
    static constexpr auto initialize_buffers = ozr_blas_##p##gemm_initialize_buffers;         \
  };
OZR_FOR_ELEMENTS(OZR_ENGINE_SETUP)
#undef OZR_ENGINE_SETUP

// Both steps of a thread that has its options.
template <class T>
gemm_kernel_info<T> kernel_info(const gemm_call_ctxt<T>& ctxt, const blas_matrix& a, const blas_matrix& b,
                                const blas_matrix& c, const gemm_thread_opts& opts) {
  gemm_kernel_info<T> info;
  EngineSetup<T>::map_thread_to_kernel(&opts, &info.map);
  EngineSetup<T>::initialize_kernel_info(&ctxt, &a, &b, &c, &info.map, &info);
  return info;
}
template <class T>
gemm_buffer_info buffer_info(const blas_matrix& a, const blas_matrix& b, const gemm_kernel_info<T>& info) {
  gemm_buffer_info buffers;
  EngineSetup<T>::initialize_buffers(&a, &b, &info.map, &buffers);
  return buffers;
}

}  // namespace ozr::blas
