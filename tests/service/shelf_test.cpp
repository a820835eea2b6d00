// Freed work buffers wait for the thread that used them, within one limit for all threads.
#include <gtest/gtest.h>
#include <malloc.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <thread>
#include <vector>

#include "common/memory.h"

namespace ozr::test {
namespace {

constexpr size_t megabyte = size_t{1} << 20;

void* use_buffer(size_t bytes) {
  void* const block = ozr_serv_allocate(bytes, 64);
  ozr_serv_deallocate(block);
  return block;
}

TEST(Shelf, ABufferComesBackToItsOwnThreadOnly) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "a freed buffer must not come back there";
#endif
  void* const mine = use_buffer(megabyte);
  std::thread([&] { EXPECT_NE(use_buffer(megabyte), mine); }).join();
  EXPECT_EQ(use_buffer(megabyte), mine);
}

TEST(Shelf, KeepsArraysUnlessTheyAreLarge) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "the sanitizers' allocators have an order of their own";
#endif
  const auto comes_back = [](size_t bytes, size_t next) {
    void* const block = ozr_serv_malloc(bytes, 64);
    ozr_serv_free(block);
    void* const other = std::malloc(bytes);  // takes the place of a block that was freed
    void* const again = ozr_serv_malloc(next, 64);
    ozr_serv_free(again);
    std::free(other);
    return again == block;
  };
  EXPECT_TRUE(comes_back(megabyte, megabyte - 1000));
  EXPECT_FALSE(comes_back(megabyte + 64, megabyte / 2));  // half of it would lie idle
  EXPECT_FALSE(comes_back(5 * megabyte, 5 * megabyte));
}

TEST(Shelf, AnArrayKeepsItsAlignmentWhenItGrows) {
  constexpr size_t alignment = 1024, bytes = 313 * 64 - 96;  // neighbours lie an odd number of lines apart
  std::vector<void*> blocks(32);
  for (void*& block : blocks) block = ozr_serv_malloc(bytes, 64);
  for (void* block : blocks) ozr_serv_free(block);
  for (void*& block : blocks) {  // some of them lie on such an address by chance
    block = ozr_serv_realloc(ozr_serv_malloc(bytes, alignment), 3 * bytes);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % alignment, 0u);
  }
  for (void* block : blocks) ozr_serv_free(block);
}

TEST(Shelf, ThreadsShareOneLimitAndLeaveNothingBehind) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "the sanitizers' allocators keep no such statistics";
#endif
  constexpr size_t large = 150 * megabyte;  // two are above the limit
  const size_t before = mallinfo2().hblkhd;
  const auto held = [&] { return (mallinfo2().hblkhd + large / 2 - before) / large; };
  std::thread([&] {
    use_buffer(large);
    EXPECT_EQ(held(), 1u);
    std::thread([&] {
      use_buffer(large);
      EXPECT_EQ(held(), 1u);
    }).join();
  }).join();
  EXPECT_EQ(held(), 0u);
}

TEST(Shelf, GivesUpWhatWaitsBeforeARequestFails) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "the sanitizers reserve all addresses";
#endif
  std::vector<void*> blocks(32);
  for (void*& block : blocks) block = ozr_serv_malloc(4 * megabyte, 64);
  for (void* block : blocks) ozr_serv_free(block);
  size_t pages = 0;
  std::ifstream("/proc/self/statm") >> pages;
  rlimit before;
  getrlimit(RLIMIT_AS, &before);
  const rlimit tight{pages * static_cast<size_t>(getpagesize()) + 16 * megabyte, before.rlim_max};
  setrlimit(RLIMIT_AS, &tight);
  void* const block = ozr_serv_malloc(100 * megabyte, 64);
  setrlimit(RLIMIT_AS, &before);
  EXPECT_NE(block, nullptr);
  ozr_serv_free(block);
}

}  // namespace
}  // namespace ozr::test
