/*
 * Puts a head before the values of each array, so that release_array finds the ledger and the
 * bytes from their address alone.
 */
#include "core/solver/array.h"

namespace ozr::solver {

void* take_array(Ledger& ledger, int64_t count, int64_t value_bytes) noexcept {
  constexpr int64_t before = ArrayHead::alignment;
  // Dividing keeps the sizes below from overflowing. A count of 0 passes and gives a head without
  // values.
  if (count < 0 || count > (INT64_MAX - before) / value_bytes) return nullptr;
  const int64_t bytes = count * value_bytes;
  auto* const block = static_cast<std::byte*>(ozr_serv_malloc(before + bytes, before));
  if (!block) return nullptr;
  new (block) ArrayHead{&ledger, count, bytes};
  ledger.mem_allocated += bytes;
  ledger.mem_peak = std::max(ledger.mem_peak, ledger.mem_allocated);
  return block + before;
}

void release_array(void* values) noexcept {
  ArrayHead& head = ArrayHead::of(values);
  head.ledger->mem_allocated -= head.bytes;
  ozr_serv_free(&head);
}

}  // namespace ozr::solver
