// Memory for machine code: written first, then run, never both at a time.
#include "core/service/service.h"
#include "platform/pages.h"

namespace {

// In front of the code, in the same pages.
struct alignas(64) CodeRecord {
  size_t bytes;
};
CodeRecord* record_of_code(void* code) { return static_cast<CodeRecord*>(code) - 1; }

}  // namespace

extern "C" {

void* ozr_serv_jit_alloc(size_t bytes) {
  if (bytes > SIZE_MAX / 2) return nullptr;
  bytes += sizeof(CodeRecord);
  auto* const record = static_cast<CodeRecord*>(ozr::platform::take_pages(bytes));
  if (!record) return nullptr;
  record->bytes = bytes;
  return record + 1;
}

int32_t ozr_serv_jit_set_exec(void* code) {
  return ozr::platform::make_executable(record_of_code(code), record_of_code(code)->bytes) ? 0 : 1;
}

void ozr_serv_jit_free(void* code) {
  if (code) ozr::platform::free_pages(record_of_code(code), record_of_code(code)->bytes);
}

}  // extern "C"
