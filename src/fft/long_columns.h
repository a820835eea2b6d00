// Grids with few long columns, as those of sound with several channels. Where they lie, threads would share each of
// their cache lines, and a line alone is quicker without gaps. So the pass before writes them as lines of a copy.
#pragma once

#include "core/fft/grid.h"
#include "core/fft/kernels.h"
#include "fft/passes.h"

namespace ozr::fft {

template <class R>
class LongColumns {
  using C = std::complex<R>;

 public:
  // Of a grid with `count` columns, whose results lie side by side if they are `neighbours`.
  LongColumns(dft_node* top, int64_t count, bool neighbours)
      : top_(top),
        count_(neighbours && pays(top, count) ? count : 0),
        apart_((top->child->length + 7) / 8 * 8 + 8),  // not whole pages
        copies_(count_ * apart_ * sizeof(C), 64) {}

  // False if they are better off where they are, or without memory.
  explicit operator bool() const { return count_ > 0 && copies_; }
  C* lines() const { return copies_.template as<C>(); }
  int64_t apart() const { return apart_; }

  // Transforms the lines. Where they come from the columns themselves, or go back there, the elements of those lie
  // `stride` apart.
  int32_t transform(const C* in, C* out, int64_t stride, bool backward, void* work) const {
    OZR_ROAD("fft.long_columns");
    dft_node* const column = top_->child;
    const auto each_line = [&](Range mine, void* buffer) {
      int32_t status = success;
      for (int64_t c = mine.first; c < mine.end() && status == success; ++c) {
        C* const line = lines() + c * apart_;
        status = complex_kernel<R>(column, backward)(line, line, column, buffer);
      }
      return status;
    };
    SharedStatus status;
    CallersBuffer callers{work};
    run_team(threads_for(top_, INT64_MAX), [&](Team team) {
      constexpr int64_t tile = 64;
      const Range rows = block_split(column->length, team.size, team.rank, tile);
      const auto each_element = [&](auto copy) {
        for (int64_t first = rows.first; first < rows.end(); first += tile)
          for (int64_t c = 0; c < count_; ++c)
            for (int64_t i = first; i < std::min(first + tile, rows.end()); ++i)
              copy(lines()[c * apart_ + i], i * stride + c);
      };
      if (in) {
        each_element([in](C& element, int64_t place) { element = in[place]; });
        team.barrier();
      }
      ThreadBuffer buffer(top_->thread_work_bytes, team, callers);
      status.add(run_piece(block_split(count_, team.size, team.rank), buffer, each_line));
      if (!out) return;
      team.barrier();
      each_element([out](const C& element, int64_t place) { out[place] = element; });
    });
    return status;
  }

 private:
  // As measured. One thread takes nearly full groups of columns as quickly where they are, while these fit its caches.
  static bool pays(const dft_node* top, int64_t count) {
    const LinePlan<R>& plan = line_plan<R>(top->child);
    const int64_t threads = threads_for(top, INT64_MAX);
    if (threads >= 8) {  // they share more cache lines, and gain more from the copy
      const bool whole_lines = top->domain == complex_domain && plan.length() < 3000;  // enough of them for the team
      return plan.length() >= 1000 && count <= (sizeof(R) == 8 ? 33 : whole_lines ? 56 : 64);
    }
    if (plan.length() < 4096 || count > 32) return false;
    return threads > 1 || (plan.folds() &&
                           (count <= std::min<int64_t>(3 * lanes<R>() / 4 - 1, 8) || plan.length() > neighbours_limit));
  }

  dft_node* const top_;
  const int64_t count_, apart_;
  const Temporary copies_;
};

}  // namespace ozr::fft
