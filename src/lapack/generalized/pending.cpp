// ?gghrd_applycr and ?hgeqz_applycr: rotations that were put off, on Q and Z. Each thread takes some rows.
#include "core/lapack/pending_rotations.h"
#include "core/service/service.h"
#include "lapack/generalized/store.h"

namespace ozr::lapack {
namespace {

template <class T, kernel::Order order>
void apply(int64_t* sequences, ozr_in n, ozr_in ilq, T* q, ozr_in ldq, ozr_in ilz, T* z, ozr_in ldz, ozr_in begin,
           ozr_in end, const real_t<T>* cq, const real_t<T>* cz, const T* sq, const T* sz, T* zscale) {
  constexpr bool falling = order == kernel::Order::falling;
  const bool with_q = *ilq & 1, with_z = *ilz & 1;
  if (!(with_q || with_z) || *sequences == 0) {
    *sequences = 0;
    return;
  }
  int64_t planes = 0;
  for (int64_t j = 0; j < *sequences; ++j) planes += std::max<int64_t>(end[j] - begin[j], 0);
  // Rows of neighbours share cache lines, which go to and fro while all threads are at the same columns.
  constexpr int64_t least = 2 * kernel::tile_width<T>;
  constexpr double turned_a_microsecond = 16'000 / sizeof(real_t<T>);  // elements
  const double turned = static_cast<double>(planes * *n * (with_q + with_z));
  const int64_t threads = threads_for(turned / turned_a_microsecond, {.late = 100}, *n / least);
  if (threads <= 1 || (falling && cbwr::mode() != cbwr::off)) {
    const auto serial = [](auto... all) {
      if constexpr (falling) kernel::gghrd_applycr(all...);
      else kernel::hgeqz_applycr(all...);
    };
    return serial(sequences, n, ilq, q, ldq, ilz, z, ldz, begin, end, cq, cz, sq, sz, zscale);
  }
  OZR_ROAD("lapack.applycr");
  const kernel::PendingRotations<T> pending{*sequences, *n, begin, end, cq, cz, sq, sz, zscale};
  run_team(threads, [&](Team team) {
    const Range rows = block_split(*n, team.size, team.rank);
    pending.apply(order, rows.count, with_q ? q + rows.first : nullptr, *ldq, with_z ? z + rows.first : nullptr, *ldz);
  });
  pending.forget(sequences);
}

}  // namespace

#define EXPORT(p, T) OZR_EXPORT_PENDING(p, apply, T)
OZR_FOR_COMPLEX(EXPORT)

}  // namespace ozr::lapack
