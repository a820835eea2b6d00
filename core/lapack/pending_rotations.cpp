// Rotations that gghrd and hgeqz have put off, on one thread.
#include "core/lapack/pending_rotations.h"

namespace {

using namespace ozr;

// A matrix whose flag has bit 0 clear goes in as null and is skipped. The count is copied into
// `pending` first, since forget needs it to reset the factors before it zeroes `sequences`.
template <class T, kernel::Order order>
void apply(int64_t* sequences, ozr_in n, ozr_in ilq, T* q, ozr_in ldq, ozr_in ilz, T* z, ozr_in ldz, ozr_in begin,
           ozr_in end, const real_t<T>* cq, const real_t<T>* cz, const T* sq, const T* sz, T* zscale) {
  const kernel::PendingRotations<T> pending{*sequences, *n, begin, end, cq, cz, sq, sz, zscale};
  pending.apply(order, *n, *ilq & 1 ? q : nullptr, *ldq, *ilz & 1 ? z : nullptr, *ldz);
  pending.forget(sequences);
}

}  // namespace

#define EXPORT(p, T) OZR_EXPORT_PENDING(x##p, apply, T)
OZR_FOR_COMPLEX(EXPORT)
