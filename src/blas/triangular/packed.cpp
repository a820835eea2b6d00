// ozr_blas_?ptrmm: the multiply with a triangle in packed storage. Threads take columns of B, or rows when the triangle
// stands on the right.
#include "blas/engine/region_cost.h"
#include "common/road.h"
#include "common/splits.h"
#include "common/team.h"
#include "core/blas/packed_triangle.h"
#include "ozr/serv.h"

namespace ozr::blas {
namespace {

template <class T>
void ptrmm(ozr_letter side, ozr_letter uplo, ozr_letter transa, ozr_letter diag, ozr_in m, ozr_in n, const T* alpha,
           const T* ap, T* b, ozr_in ldb) {
  if (*n == 0) return;
  const bool left = *side == 'L' || *side == 'l';
  const auto run = [&](Range own) {
    kernel::ptrmm(side, uplo, transa, diag, left ? m : &own.count, left ? &own.count : n, alpha, ap,
                  b + own.first * (left ? *ldb : 1), ldb);
  };
  const int64_t vectors = left ? *n : *m;
  const double order = static_cast<double>(left ? *m : *n), work = order * (order + 1) * static_cast<double>(vectors);
  const int64_t threads = threads_for_operations<T>(work);
  const bool small = !left && work < 200'000 * static_cast<double>(threads);
  const bool wrong = wrong_ptrmm_argument(uplo, transa, diag, *m, *ldb) != 0;  // the kernel reports it
  if (threads <= 1 || *m == 0 || small || wrong) return run({0, vectors});
  OZR_ROAD("triangular.packed");
  run_team(threads, [&](Team team) { run(block_split(vectors, team.size, team.rank)); });
}

}  // namespace

#define EXPORT(p, T) OZR_EXPORT(void, ozr_blas_##p##ptrmm, ptrmm<T>, OZR_PTRMM_TYPES(T))
OZR_FOR_REAL(EXPORT)

}  // namespace ozr::blas
