// Batches of small matrices in compact storage: each thread takes whole packs, so that none share a vector register.
#include "core/blas/compact.h"

#include "blas/engine/region_cost.h"
#include "common/road.h"
#include "common/splits.h"
#include "common/team.h"
#include "core/common/compact.h"
#include "core/service/service.h"
#include "ozr/serv.h"

namespace ozr::blas {
namespace {

using kernel::Compact;
// The CBLAS values. The code tests only for these, so whatever else comes counts as row major,
// transposed or right side.
constexpr int32_t column_major = 102, not_transposed = 111, left_side = 141;
template <class T>
constexpr double copy_steps = is_complex<T> ? 12 : 25;  // an element copied takes as long as so many multiplications
// That a product or solve takes beside its own, to read and write so many elements.
template <class T>
constexpr double data_steps(int64_t elements) {
  // A real 4 by 4 product touches 48 elements and so costs 64 + 60 + 4 * 48 = 316 steps, most of
  // them for the data.
  return 60 + (is_complex<T> ? 2.0 : 4.0) * static_cast<double>(elements);
}

// run(first matrix, count) on whole packs. `steps`: multiplications for each matrix.
template <class T, class Run>
void on_packs(int32_t format, int64_t count, double steps, Run run) {
  // The lower bound of 1 keeps the division valid whatever pack_width returns. The last pack
  // counts even when partly filled: 10 matrices at width 4 are 3 packs.
  const int64_t width = std::max<int64_t>(core::pack_width<T>(format), 1), packs = (count + width - 1) / width;
  // A complex multiplication with its addition is 8 real operations, a real one 2.
  const double operations = (is_complex<T> ? 8 : 2) * steps * static_cast<double>(count);
  // More threads than packs would leave some idle, hence the cap; awake_threads also gets the
  // estimated time in microseconds.
  const int64_t threads = core::awake_threads(std::min(threads_for_operations<T>(operations), packs),
                                              operations / operations_a_microsecond<T>());
  if (threads <= 1) return run(0, count);
  OZR_ROAD("batch.packs");
  run_team(threads, [&](Team team) {
    const Range own = ceil_chunks(packs, team.size, team.rank);
    // Only the end of the batch may fall inside a pack: with 10 matrices at width 4, a thread that
    // starts at pack 2 calls run(8, 2).
    if (!own.empty()) run(own.first * width, std::min(own.end() * width, count) - own.first * width);
  });
}

// From one matrix of an operand to the next, in reals.
template <class T>
int64_t distance(int32_t layout, int64_t ld, int64_t rows, int64_t columns) {
  // One matrix takes ld times its other dimension, and a complex element is two reals: complex,
  // column major, ld 4 and 3 columns give 24. Since the matrices of a pack lie interleaved, first
  // * distance is a usable address only where first is a multiple of the width, as on_packs
  // ensures.
  return ld * (layout == column_major ? columns : rows) * static_cast<int64_t>(sizeof(T) / sizeof(real_t<T>));
}

// Complex factors come by address.
template <class T>
using Factor = std::conditional_t<is_complex<T>, const T*, T>;
template <class T>
T value(Factor<T> x) {
  if constexpr (is_complex<T>) return *x;
  else return x;
}

template <class T>
void gemm_compact(int32_t layout, int32_t transa, int32_t transb, int64_t m, int64_t n, int64_t k, Factor<T> alpha,
                  const real_t<T>* a, int64_t lda, const real_t<T>* b, int64_t ldb, Factor<T> beta, real_t<T>* c,
                  int64_t ldc, int32_t format, int64_t count) {
  // Conjugated transposes count as transposed as well: only the stored shape matters here, m by k
  // or k by m for A.
  const bool plain_a = transa == not_transposed, plain_b = transb == not_transposed;
  const int64_t next_a = distance<T>(layout, lda, plain_a ? m : k, plain_a ? k : m),
                next_b = distance<T>(layout, ldb, plain_b ? k : n, plain_b ? n : k),
                next_c = distance<T>(layout, ldc, m, n);
  on_packs<T>(format, count, 1.0 * m * n * k + data_steps<T>(m * k + k * n + m * n), [&](int64_t first, int64_t own) {
    Compact<T>::gemm(layout, transa, transb, m, n, k, value<T>(alpha), a + first * next_a, lda, b + first * next_b, ldb,
                     value<T>(beta), c + first * next_c, ldc, format, own);
  });
}

template <class T>
void trsm_compact(int32_t layout, int32_t side, int32_t uplo, int32_t transa, int32_t diag, int64_t m, int64_t n,
                  Factor<T> alpha, const real_t<T>* a, int64_t lda, real_t<T>* b, int64_t ldb, int32_t format,
                  int64_t count) {
  // A is square, of order m on the left of B and n on the right.
  const int64_t order = side == left_side ? m : n, next_a = distance<T>(layout, lda, order, order),
                next_b = distance<T>(layout, ldb, m, n);
  on_packs<T>(format, count, 1.0 * m * n * order + data_steps<T>(order * order + m * n),
              [&](int64_t first, int64_t own) {
                Compact<T>::trsm(layout, side, uplo, transa, diag, m, n, value<T>(alpha), a + first * next_a, lda,
                                 b + first * next_b, ldb, format, own);
              });
}

template <class T>
void gepack_compact(int32_t layout, int64_t rows, int64_t columns, const T* const* a, int64_t lda, real_t<T>* ap,
                    int64_t ldap, int32_t format, int64_t count) {
  const int64_t next = distance<T>(layout, ldap, rows, columns);
  on_packs<T>(format, count, copy_steps<T> * rows * columns, [&](int64_t first, int64_t own) {
    Compact<T>::gepack(layout, rows, columns, a + first, lda, ap + first * next, ldap, format, own);
  });
}
// The way back: here the threads write to the listed matrices at the same time, so none of these
// may overlap.
template <class T>
void geunpack_compact(int32_t layout, int64_t rows, int64_t columns, T* const* a, int64_t lda, const real_t<T>* ap,
                      int64_t ldap, int32_t format, int64_t count) {
  const int64_t next = distance<T>(layout, ldap, rows, columns);
  on_packs<T>(format, count, copy_steps<T> * rows * columns, [&](int64_t first, int64_t own) {
    Compact<T>::geunpack(layout, rows, columns, a + first, lda, ap + first * next, ldap, format, own);
  });
}

}  // namespace

// Factor<T> makes alpha and beta plain values in the real entries and pointers in the complex
// ones.
#define EXPORT(p, T)                                                                                          \
  OZR_EXPORT(void, ozr_blas_##p##gemm_compact, gemm_compact<T>, OZR_GEMM_COMPACT_TYPES(real_t<T>, Factor<T>)) \
  OZR_EXPORT(void, ozr_blas_##p##trsm_compact, trsm_compact<T>, OZR_TRSM_COMPACT_TYPES(real_t<T>, Factor<T>)) \
  OZR_EXPORT(void, ozr_blas_##p##gepack_compact, gepack_compact<T>, OZR_GEPACK_COMPACT_TYPES(T, real_t<T>))   \
  OZR_EXPORT(void, ozr_blas_##p##geunpack_compact, geunpack_compact<T>, OZR_GEUNPACK_COMPACT_TYPES(T, real_t<T>))
OZR_FOR_ELEMENTS(EXPORT)

// The widest packs that suit the processor.
extern "C" OZR_API int32_t ozr_blas_get_format_compact(void) {
  // The range test relies on the order of the classes between many_core and last_512_bit; a class
  // that neither test covers gets 181.
  const int32_t cpu_class = ozr_serv_cpu_detect();
  return cpu_class == cpu::avx || cpu_class == cpu::avx2                 ? 182
         : cpu_class >= cpu::many_core && cpu_class <= cpu::last_512_bit ? 183
                                                                         : 181;
}

}  // namespace ozr::blas
