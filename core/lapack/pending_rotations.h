// Rotations of a reduction of a matrix pair, put off until many can be applied to Q and Z together.
//
// A sequence is one column of gghrd or one sweep of hgeqz: a left rotation for Q and a right one for Z in each plane
// between its bounds. Rows don't mix, so any thread can take some.
#pragma once

#include "core/lapack/plane_runs.h"

namespace ozr::kernel {

enum class Order {
  falling,  // gghrd: rotation i mixes columns i-1 and i, the last one comes first
  rising,   // hgeqz: rotation i mixes columns i and i+1
};

template <class T>
struct PendingRotations {
  int64_t count, n;
  const int64_t *begin, *end;  // bounds of each sequence, counted from 1
  const real_t<T>*cq, *cz;     // one column of n a sequence
  const T *sq, *sz;
  T* zscale;  // a factor for column `end` of Z, before the rotations

  // To `rows` rows of Q and Z, each of which can be null.
  void apply(Order order, int64_t rows, T* q, int64_t ldq, T* z, int64_t ldz) const {
    constexpr int64_t in_cache = tile_width<T>;
    for (int64_t r = 0; q && r < rows; r += in_cache)
      for (int64_t j = 0; j < count; ++j)
        turn(order, j, cq, sq, (order == Order::falling ? carries_y : carries_x).conjugated(),
             std::min(in_cache, rows - r), q + r, ldq);
    for (int64_t r = 0; z && r < rows; r += in_cache)
      for (int64_t j = 0; j < count; ++j) {
        const int64_t height = std::min(in_cache, rows - r);
        if (zscale[j] != T(1))
          for (int64_t i = 0; i < height; ++i) z[r + i + (end[j] - 1) * ldz] *= zscale[j];
        turn(order, j, cz, sz, order == Order::falling ? carries_x : carries_y, height, z + r, ldz);
      }
  }

  void forget(int64_t* sequences) const {
    std::fill_n(zscale, count, T(1));
    *sequences = 0;
  }

 private:
  void turn(Order order, int64_t j, const real_t<T>* c, const T* s, Reading reading, int64_t rows, T* m,
            int64_t ld) const {
    if (end[j] <= begin[j]) return;
    const bool rising = order == Order::rising;
    const int64_t line = (rising ? begin[j] : end[j]) - 1, rotation = j * n + line;
    turn_columns(Run<T>{c + rotation, s + rotation, end[j] - begin[j], rising ? 1 : -1, reading}, rows, m + line * ld,
                 ld);
  }
};

}  // namespace ozr::kernel

// Exports body<T, order> as both routines that apply them.
#define OZR_EXPORT_PENDING_(name, body, T, order)                                                                  \
  OZR_EXPORT(void, name, (body<T, ::ozr::kernel::Order::order>), int64_t*, ozr_in, ozr_in, T*, ozr_in, ozr_in, T*, \
             ozr_in, ozr_in, ozr_in, const ::ozr::real_t<T>*, const ::ozr::real_t<T>*, const T*, const T*, T*)
// Both routines for one precision; p is its letter, behind an x for the serial ones.
#define OZR_EXPORT_PENDING(p, body, T)                                 \
  OZR_EXPORT_PENDING_(ozr_lapack_##p##gghrd_applycr, body, T, falling) \
  OZR_EXPORT_PENDING_(ozr_lapack_##p##hgeqz_applycr, body, T, rising)
