// a + factor*b where the rows of both ascend, as they nearly always do: they are merged into work memory, and go to
// their places when all lengths are known. Counting the columns first takes twice as long.
#pragma once

#include "common/array.h"
#include "common/road.h"
#include "spblas/csr_with_csr.h"
#include "spblas/line_shares.h"

namespace ozr::spblas {

template <class T, class I>
class MergedSum {
 public:
  MergedSum(const Sum<T, I>& sum, int64_t rows, int64_t threads) : sum_(sum), threads_(threads), parts_(threads + 1) {
    const auto before = [&](const Rows<T, I>& x, int64_t row) {
      return (row < rows ? x.first(row) : x.end(rows - 1)) - x.first(0);
    };
    int64_t first = 0;
    for (int64_t part = 0; parts_ && part < threads; ++part) {
      parts_[part].first = first;
      if (rows > 0 && part + 1 < threads)
        first = std::max(first, line_at_share(rows, part + 1, threads,
                                              [&](int64_t row) { return before(sum.a, row) + before(sum.b, row); }));
    }
    if (parts_) parts_[threads].first = rows;
  }

  // Leaves the length of each row in c.row_end, or compares those that are `known`. False where a row doesn't ascend or
  // has another length, or without memory.
  bool merge(const Rows<T, I>& c, bool known = false) {
    std::atomic<bool> merged = find_room();
    if (merged)
      for_parts([&](Part& part, int64_t end) {
        if (!merge_part(sum_, c, known, {part.first, end - part.first}, &columns_[part.room], &values_[part.room]))
          merged = false;
      });
    if (merged) OZR_ROAD("spblas.merged_sum");
    return merged;
  }
  void copy_to(const Rows<T, I>& c) {
    for_parts([&](const Part& part, int64_t end) {
      if (part.first == end) return;
      const int64_t to = c.first(part.first), count = c.end(end - 1) - to;
      std::copy_n(&columns_[part.room], count, c.col_index + to);
      std::copy_n(&values_[part.room], count, c.values + to);
    });
  }

 private:
  struct Part {
    int64_t first, room;  // a row, and where its results go in the work memory
  };

  // One thread takes the memory of all: what the others give back goes to the system each time, and costs them more to
  // get again than the sum.
  bool find_room() {
    if (!parts_) return false;
    for_parts([&](Part& part, int64_t end) {
      part.room = 0;
      for (const Rows<T, I>& x : {sum_.a, sum_.b}) {
        if (x.three_array()) part.room += x.first(end) - x.first(part.first);
        else
          for (int64_t i = part.first; i < end; ++i) part.room += x.end(i) - x.first(i);
      }
    });
    int64_t all = 0;
    for (int64_t part = 0; part < threads_; ++part) all += std::exchange(parts_[part].room, all);
    columns_ = WorkArray<I>(all);
    values_ = WorkArray<T>(all);
    return columns_ && values_;
  }

  template <class F>
  void for_parts(F f) {
    if (!parts_) return;
    run_hot_team(threads_, [&](Team team) {
      for (int64_t part = team.rank; part < threads_; part += team.size) f(parts_[part], parts_[part + 1].first);
    });
  }

  // Rows that go together have patterns that do, so the processor mostly guesses whose turn it is; to compute that
  // instead takes twice as long.
  [[gnu::noinline]] static bool merge_part(const Sum<T, I>& sum, const Rows<T, I>& c, bool known, Range rows, I* column,
                                           T* value) {
    const Rows<T, I>&a = sum.a, &b = sum.b;
    const I *const a_index = a.col_index, *const b_index = b.col_index;
    const T *const a_values = a.values, *const b_values = b.values, factor = sum.factor;
    const I from_a = static_cast<I>(c.base - a.base), from_b = static_cast<I>(c.base - b.base);
    for (int64_t i = rows.first; i < rows.end(); ++i) {
      int64_t length = 0;
      I last = -1, order = -1;  // the sign of `order` stays while the columns ascend
      const auto put = [&](I j, T v) __attribute__((always_inline)) {
        column[length] = j;
        value[length++] = v;
        order &= last - j;
        last = j;
      };
      int64_t p = a.first(i), q = b.first(i);
      const int64_t a_end = a.end(i), b_end = b.end(i);
      while (p < a_end && q < b_end) {
        const I j = a_index[p] + from_a, k = b_index[q] + from_b;
        if (j == k) put(j, a_values[p++] + factor * b_values[q++]);
        else if (j < k) put(j, a_values[p++]);
        else put(k, factor * b_values[q++]);
      }
      for (; p < a_end; ++p) put(a_index[p] + from_a, a_values[p]);
      for (; q < b_end; ++q) put(b_index[q] + from_b, factor * b_values[q]);
      if (order >= 0 || (known && length != c.end(i) - c.first(i))) return false;
      if (!known) c.row_end[i] = static_cast<I>(length);
      column += length;
      value += length;
    }
    return true;
  }

  const Sum<T, I> sum_;
  const int64_t threads_;
  Objects<Part> parts_;
  WorkArray<I> columns_;
  WorkArray<T> values_;
};

}  // namespace ozr::spblas
