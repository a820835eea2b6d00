// Blocks of up to a few megabytes, cut side by side from large pages. A first call pays for every page that it touches,
// and a large one costs no more than about 15 small ones, as measured in a virtual machine.
//
// There is no lock, so that a child can be forked at any moment.
#pragma once

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstddef>
#include <cstdint>

#include "platform/pages.h"

namespace ozr::core {

class PageCuts {
 public:
  // A row of units in one of the sheets, marked by their bits; or more than a sheet, with pages of its own.
  struct Cut {
    char* memory = nullptr;
    uint64_t units = 0;  // `alone`: bytes
    int32_t sheet = alone;
  };

  static constexpr size_t unit = size_t{64} << 10, largest = 64 * unit;

  // Without memory where there is no room.
  static Cut take(size_t bytes) {
    if (bytes > largest) {
      const size_t whole = whole_pages(bytes);
      return {static_cast<char*>(platform::take_large_pages(whole)), whole, alone};
    }
    const auto count = static_cast<int>((bytes + unit - 1) / unit);
    const uint64_t wanted = ~uint64_t{0} >> (64 - count);
    const int first = platform::memory_node() * (sheets / 4);
    for (int i = 0; i < sheets; ++i) {
      const int number = (first + i) % sheets;
      const Cut cut{nullptr, reserve(all_[number], wanted, count), number};
      if (cut.units != 0) return all_[number].fill(cut);
    }
    return {};
  }
  static void give_back(const Cut& cut) {
    if (cut.sheet == alone) platform::free_pages(cut.memory, cut.units);
    else all_[cut.sheet].free(cut.units);
  }

 private:
  static constexpr int32_t alone = -1;

  // The last one is a large page only if much of it will be used.
  static size_t whole_pages(size_t bytes) {
    constexpr size_t small = 4096, large = size_t{2} << 20;
    const size_t page = bytes % large < large / 4 ? small : large;
    return (bytes + page - 1) / page * page;
  }

  struct Sheet {
    std::atomic<uint64_t> taken{0};
    std::atomic<char*> memory{nullptr};

    Cut fill(Cut cut) {
      char* start = memory.load(std::memory_order_acquire);
      if (!start) {
        char* const own = static_cast<char*>(platform::take_large_pages(largest));
        if (!own) return free(cut.units), Cut{};
        if (memory.compare_exchange_strong(start, own)) start = own;
        else platform::free_pages(own, largest);  // another thread was faster
      }
      cut.memory = start + unit * std::countr_zero(cut.units);
      return cut;
    }
    // The last one lets the pages go, while nobody else finds room here.
    void free(uint64_t units) {
      uint64_t none = 0;
      if (taken.fetch_and(~units) != units || !taken.compare_exchange_strong(none, ~uint64_t{0})) return;
      if (char* const start = memory.exchange(nullptr)) platform::free_pages(start, largest);
      taken.store(0);
    }
  };

  // The bits of the first free row that is long enough, 0 if there is none.
  static uint64_t reserve(Sheet& sheet, uint64_t wanted, int count) {
    for (uint64_t taken = sheet.taken.load(std::memory_order_relaxed);;) {
      uint64_t starts = ~taken;
      for (int have = 1; have < count && starts != 0;) {
        const int more = std::min(have, count - have);
        starts &= starts >> more;
        have += more;
      }
      if (starts == 0) return 0;
      const uint64_t units = wanted << std::countr_zero(starts);
      if (sheet.taken.compare_exchange_weak(taken, taken | units, std::memory_order_acquire)) return units;
    }
  }

  static constexpr int sheets = 64;
  static Sheet all_[sheets];
};

constinit inline PageCuts::Sheet PageCuts::all_[sheets];

}  // namespace ozr::core
