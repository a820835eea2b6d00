// Freed work buffers wait for the thread that used them, within one limit for all threads.
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <random>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "common/memory.h"

namespace ozr::test {
namespace {

constexpr size_t megabyte = size_t{1} << 20;

// The block is already freed when its address is returned: compare the address, but don't read or
// write through it.
void* use_buffer(size_t bytes, size_t alignment = 64) {
  void* const block = ozr_serv_allocate(bytes, alignment);
  ozr_serv_deallocate(block);
  return block;
}

TEST(Shelf, ABufferComesBackToItsOwnThreadOnly) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "a freed buffer must not come back there";
#endif
  // The second pair has an alignment far above its size, 2 MB for 1000 bytes.
  for (const auto& [bytes, alignment] : {std::pair{megabyte, size_t{64}}, {size_t{1000}, 2 * megabyte}}) {
    void* const mine = use_buffer(bytes, alignment);
    // The other thread has ended before the last check, so neither its request nor its end may
    // have cost this thread its block.
    std::thread([&] { EXPECT_NE(use_buffer(bytes, alignment), mine); }).join();
    EXPECT_EQ(use_buffer(bytes, alignment), mine);
  }
}

TEST(Shelf, KeepsArraysUnlessTheyAreLarge) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "the sanitizers' allocators have an order of their own";
#endif
  // Tells whether a freed block serves the next request. The std::malloc of the same size between
  // the two would take a block that went back to the heap, so that an equal address means the
  // block was kept.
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
  // At 5 MB a block isn't kept, even for a request of exactly the same size.
  EXPECT_FALSE(comes_back(5 * megabyte, 5 * megabyte));
}

TEST(Shelf, AnArrayKeepsItsAlignmentWhenItGrows) {
  constexpr size_t alignment = 1024, bytes = 313 * 64 - 96;  // neighbours lie an odd number of lines apart
  std::vector<void*> blocks(32);
  for (void*& block : blocks) block = ozr_serv_malloc(bytes, 64);
  for (void* block : blocks) ozr_serv_free(block);
  for (void*& block : blocks) {  // some of them lie on such an address by chance
    // The realloc is given no alignment and has to know the 1024 from the block itself. An address
    // on a multiple of 64 is a multiple of 1024 once in 16 times, so a lucky pass of all 32 blocks
    // is very unlikely.
    block = ozr_serv_realloc(ozr_serv_malloc(bytes, alignment), 3 * bytes);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % alignment, 0u);
  }
  for (void* block : blocks) ozr_serv_free(block);
}

TEST(Shelf, ThreadsShareOneLimitAndLeaveNothingBehind) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "the sanitizers map large memory of their own";
#endif
  constexpr size_t large = 150 * megabyte;  // two are above the limit
  // Counts large mappings by whole division: a mapping below 150 MB adds 0, and two buffers that
  // the system shows as one mapping of 300 MB add 2.
  const auto mapped = [] {
    size_t count = 0, first, end;
    std::ifstream maps("/proc/self/maps");
    for (std::string line; std::getline(maps, line);)
      if (std::sscanf(line.c_str(), "%zx-%zx", &first, &end) == 2) count += (end - first) / large;
    return count;
  };
  // Mappings that were there before the test are taken off all later counts.
  const size_t before = mapped();
  const auto held = [&] { return mapped() - before; };
  std::thread([&] {
    use_buffer(large);
    // The buffer is freed but still mapped, as it waits for this thread.
    EXPECT_EQ(held(), 1u);
    std::thread([&] {
      use_buffer(large);
      // The outer thread still lives, so both buffers could be waiting. Only one may stay, since
      // 300 MB are above the common limit.
      EXPECT_EQ(held(), 1u);
    }).join();
  }).join();
  // Both threads have ended, and what waited for them must be unmapped.
  EXPECT_EQ(held(), 0u);
}

// Each thread writes its own number to blocks of many sizes, in a heap of pages that all share.
TEST(Shelf, BlocksOfManyThreadsDontOverlap) {
  std::atomic<int> spoilt{0};
  std::vector<std::thread> threads;
  for (int number = 1; number <= 8; ++number)
    threads.emplace_back([&, number] {
      std::mt19937 random(number);
      struct Block {
        int* data = nullptr;
        size_t count = 0;
      } blocks[6];
      for (int step = 0; step < 150; ++step) {
        Block& block = blocks[random() % std::size(blocks)];
        // One number in every 4096 bytes is read back before the block is freed; a foreign number
        // means that another block overlapped this one.
        for (size_t i = 0; i < block.count; i += 1024) spoilt += block.data[i] != number;
        ozr_serv_free(block.data);
        // Sizes go from nothing to just under 5 MB. A count of 0 is possible, and then no element
        // is touched.
        block.count = (random() % (5 * megabyte)) / sizeof(int);
        block.data = static_cast<int*>(ozr_serv_malloc(block.count * sizeof(int), 64));
        for (size_t i = 0; i < block.count; i += 1024) block.data[i] = number;
      }
      for (Block& block : blocks) ozr_serv_free(block.data);
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(spoilt, 0);
}

TEST(Shelf, GivesUpWhatWaitsBeforeARequestFails) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "the sanitizers reserve all addresses";
#endif
  std::vector<void*> blocks(32);
  for (void*& block : blocks) block = ozr_serv_malloc(4 * megabyte, 64);
  // Up to 128 MB now wait for this thread, which is what the request below has to live on.
  for (void* block : blocks) ozr_serv_free(block);
  size_t pages = 0;
  std::ifstream("/proc/self/statm") >> pages;
  rlimit before;
  getrlimit(RLIMIT_AS, &before);
  // Only the soft limit is lowered, to 16 MB above the present size; with the hard limit
  // unchanged, the old value can be set again. The 100 MB fit only if waiting blocks are unmapped
  // first.
  const rlimit tight{pages * static_cast<size_t>(getpagesize()) + 16 * megabyte, before.rlim_max};
  setrlimit(RLIMIT_AS, &tight);
  void* const block = ozr_serv_malloc(100 * megabyte, 64);
  // The limit is lifted before the check, because a failure message needs memory too.
  setrlimit(RLIMIT_AS, &before);
  EXPECT_NE(block, nullptr);
  ozr_serv_free(block);
}

}  // namespace
}  // namespace ozr::test
