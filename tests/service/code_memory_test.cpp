/*
 * Writes a few bytes of machine code into a block from ozr_serv_jit_alloc, makes the block
 * executable, calls it and frees it again.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "core/service/service.h"

TEST(CodeMemory, RunsWhatWasWritten) {
  const unsigned char code[] = {0xb8, 42, 0, 0, 0, 0xc3};  // return 42
  void* const memory = ozr_serv_jit_alloc(sizeof code);
  ASSERT_NE(memory, nullptr);
  std::memcpy(memory, code, sizeof code);
  ASSERT_EQ(ozr_serv_jit_set_exec(memory), 0);
  EXPECT_EQ(reinterpret_cast<int (*)()>(memory)(), 42);
  ozr_serv_jit_free(memory);
  ozr_serv_jit_free(nullptr);
}
