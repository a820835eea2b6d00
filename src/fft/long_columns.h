// Grids with few long columns, on several threads. Where the columns lie, threads would share most of their cache
// lines, and often take longer than one alone. So the columns are transformed as lines of a copy.
#pragma once

#include "core/fft/kernels.h"
#include "fft/passes.h"

namespace ozr::fft {

template <class R>
class LongColumns {
  using C = std::complex<R>;

 public:
  // `count` columns, `step` elements from one to the next.
  LongColumns(dft_node* top, int64_t count, int64_t step)
      : top_(top),
        count_(step == 1 && pays(top, count) ? count : 0),
        apart_(((top->child->length + 7) / 8 | 1) * 8),  // never whole pages, which would crowd the caches
        copy_(count_ * apart_ * sizeof(C), 64) {}

  // False if they are better off where they are, or without memory.
  explicit operator bool() const { return count_ > 0 && copy_; }
  C* lines() const { return copy_.template as<C>(); }
  int64_t apart() const { return apart_; }

  // Transforms the lines, which the pass before has written, unless they are still the columns of `in`. The results
  // become the columns of `out`, unless the pass after reads the lines. Rows of either lie `row_step` apart.
  int32_t transform(const C* in, C* out, int64_t row_step, bool backward, void* work) const {
    OZR_ROAD("fft.long_columns");
    dft_node* const column = top_->child;
    const auto transform_lines = [&](Range r, void* buffer) {
      const int64_t next = 1;
      C* const first = lines() + r.first * apart_;
      int32_t own = success;
      kernel::complex_rows_out(first, first, &next, &apart_, &next, &apart_, &r.count,
                               complex_kernel<R>(column, backward), column, &own, buffer);
      return own;
    };
    SharedStatus status;
    CallersBuffer callers{work};
    run_team(threads_for(top_, INT64_MAX), [&](Team team) {
      const Range rows = block_split(column->length, team.size, team.rank);
      C* const mine = lines() + rows.first;
      if (in) {
        kernel::scatter(count_, rows.count, in + rows.first * row_step, row_step, mine, apart_, 1);
        team.barrier();
      }
      ThreadBuffer buffer(top_->thread_work_bytes, team, callers);
      status.add(run_piece(block_split(count_, team.size, team.rank), buffer, transform_lines));
      if (!out) return;
      team.barrier();
      kernel::scatter(rows.count, count_, mine, apart_, out + rows.first * row_step, row_step, 1);
    });
    return status;
  }

 private:
  // As measured. Threads share less of wider rows, and shorter columns fit the first caches where they are.
  static bool pays(const dft_node* top, int64_t count) {
    const int64_t cache_lines = count * sizeof(C) / 64;  // of a row
    return threads_for(top, INT64_MAX) > 1 && cache_lines <= 8 && top->child->length >= 1000;
  }

  dft_node* const top_;
  const int64_t count_, apart_;
  const Temporary copy_;
};

}  // namespace ozr::fft
