// LU without pivoting, the inverse from it, Cholesky and QR for batches in compact storage.
#include "core/lapack/compact.h"
#include "lapack/compact_packs.h"
#include "lapack/support.h"

namespace ozr::lapack {
namespace {

using core::Compact;

template <class T>
void getrfnp_compact(int32_t layout, int64_t m, int64_t n, real_t<T>* ap, int64_t ldap, int64_t* info, int32_t format,
                     int64_t nm) {
  // The product m * n * min(m, n) only serves to choose the number of threads.
  const int64_t threads = compact_threads<T>(format, nm, m * n * std::min(m, n));
  if (threads > 1) OZR_ROAD("lapack.compact.packs");
  on_packs<T>(format, nm, threads, info, [&](int64_t first, int64_t count, int, int64_t* own_info) {
    // `first` counts matrices, and compact_offset turns it into elements. With layout 102, ldap =
    // 8, n = 8 and first = 4 the offset is 4 * 8 * 8 = 256 reals, or 512 for complex elements.
    Compact<T>::getrfnp(&layout, &m, &n, ap + compact_offset<T>(layout, m, n, ldap, first), &ldap, own_info, &format,
                        &count);
  });
}

template <class T>
void potrf_compact(int32_t layout, int32_t uplo, int64_t n, real_t<T>* ap, int64_t ldap, int64_t* info, int32_t format,
                   int64_t nm) {
  // The division is in integers: n = 10 counts as 333 operations, n = 1 as none.
  const int64_t threads = compact_threads<T>(format, nm, n * n * n / 3);
  if (threads > 1) OZR_ROAD("lapack.compact.packs");
  on_packs<T>(format, nm, threads, info, [&](int64_t first, int64_t count, int, int64_t* own_info) {
    Compact<T>::potrf(&layout, &uplo, &n, ap + compact_offset<T>(layout, n, n, ldap, first), &ldap, own_info, &format,
                      &count);
  });
}

template <class T>
void getrinp_compact(int32_t layout, int64_t n, real_t<T>* ap, int64_t ldap, real_t<T>* work, int64_t lwork,
                     int64_t* info, int32_t format, int64_t nm) {
  // When one thread is enough, the kernel gets the call unchanged, a size query included.
  const int64_t wanted = compact_threads<T>(format, nm, 2 * n * n * n), query = -1;
  if (wanted <= 1) return Compact<T>::getrinp(&layout, &n, ap, &ldap, work, &lwork, info, &format, &nm);
  real_t<T> answer = 0;
  // Asks for the work size of one call. The same call checks the other arguments, and a nonzero
  // info ends the routine before anything is split.
  Compact<T>::getrinp(&layout, &n, ap, &ldap, &answer, &query, info, &format, &nm);
  if (*info != 0) return;
  const auto slice = static_cast<int64_t>(answer);  // of `work`, for each thread
  if (lwork != query) {
    // Short work memory means fewer threads: with lwork = 300, slice = 100 and 8 wanted, 3 run. If
    // less than two slices fit, on_packs makes one call for the whole batch.
    const int64_t threads = std::min(wanted, lwork / slice);
    if (threads > 1) OZR_ROAD("lapack.compact.packs");
    on_packs<T>(format, nm, threads, info, [&](int64_t first, int64_t count, int rank, int64_t* own_info) {
      // Slices start rank * slice apart, so threads never share work memory. A single call gets
      // the caller's real lwork instead, so that the kernel judges it itself.
      Compact<T>::getrinp(&layout, &n, ap + compact_offset<T>(layout, n, n, ldap, first), &ldap, work + rank * slice,
                          threads > 1 ? &slice : &lwork, own_info, &format, &count);
    });
    // A negative info is about an argument, and work[0] is left alone; after a positive one the
    // size is still reported.
    if (*info < 0) return;
  }
  // Tells the size for all wanted threads, even if fewer ran, so that a caller can learn what
  // would let all of them work.
  work[0] = work_size<real_t<T>>(slice * wanted);
}

template <class T>
void geqrf_compact(int32_t layout, int64_t m, int64_t n, real_t<T>* ap, int64_t ldap, real_t<T>* taup, real_t<T>* work,
                   int64_t lwork, int64_t* info, int32_t format, int64_t nm) {
  // A size query takes the path of one thread, where the kernel sees the whole batch and answers
  // into `work`.
  const int64_t order = std::min(m, n), threads = lwork == -1 ? 1 : compact_threads<T>(format, nm, 2 * m * n * order);
  if (threads > 1) OZR_ROAD("lapack.compact.packs");
  on_packs<T>(format, nm, threads, info, [&](int64_t first, int64_t count, int rank, int64_t* own_info) {
    real_t<T> answer;  // the kernel wants no other work memory
    // Only rank 0 passes on the caller's `work`; each other thread has its own `answer`, so no two
    // of them write to the same place. The offset of taup is fixed to layout 102 with one column,
    // which gives first * order: matrix 8 with order 5 begins at 40.
    Compact<T>::geqrf(&layout, &m, &n, ap + compact_offset<T>(layout, m, n, ldap, first), &ldap,
                      taup + compact_offset<T>(102, m, 1, order, first), rank == 0 ? work : &answer, &lwork, own_info,
                      &format, &count);
  });
}

}  // namespace

#define EXPORT(p, T)                                                                                                \
  OZR_EXPORT(void, ozr_lapack_##p##getrfnp_compact, getrfnp_compact<T>, int32_t, int64_t, int64_t, real_t<T>*,      \
             int64_t, int64_t*, int32_t, int64_t)                                                                   \
  OZR_EXPORT(void, ozr_lapack_##p##getrinp_compact, getrinp_compact<T>, int32_t, int64_t, real_t<T>*, int64_t,      \
             real_t<T>*, int64_t, int64_t*, int32_t, int64_t)                                                       \
  OZR_EXPORT(void, ozr_lapack_##p##potrf_compact, potrf_compact<T>, int32_t, int32_t, int64_t, real_t<T>*, int64_t, \
             int64_t*, int32_t, int64_t)                                                                            \
  OZR_EXPORT(void, ozr_lapack_##p##geqrf_compact, geqrf_compact<T>, int32_t, int64_t, int64_t, real_t<T>*, int64_t, \
             real_t<T>*, real_t<T>*, int64_t, int64_t*, int32_t, int64_t)
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::lapack
