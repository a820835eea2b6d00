// Deals the lines of a matrix (rows, block rows or slices) to the threads that a call may have.
#pragma once

#include <numeric>

#include "common/work.h"
#include "core/service/waking.h"
#include "sparse/kernels/row_products.h"
#include "sparse/row_teams.h"
#include "spblas/shape.h"

namespace ozr::sparse {

// Runs of lines of about equal work, one for each thread that is allowed at the moment.
template <class Before>
class Shares {
 public:
  // A line costs one, and one for each of its entries; before(line) counts the entries of all earlier lines, up to
  // line = lines. One thread takes so many microseconds for all.
  Shares(int64_t lines, double microseconds, Before before)
      : lines_(lines), microseconds_(microseconds), before_(before) {
    constexpr core::TeamCost cost = spblas::product_cost;
    const bool small = microseconds <= cost.late && ozr_serv_get_dynamic();
    const auto threads = [&] { return std::clamp<int64_t>(lines, 1, ozr_serv_get_max_threads()); };
    count_ = small ? 1 : core::useful_threads(threads(), microseconds, cost);
  }

  int64_t count() const { return count_; }

  // Calls f(share, its lines) for each of them.
  template <class F>
  void for_each(F f) const {
    run_team(core::awake_threads(count_, microseconds_), [&](Team team) {
      const Range mine = block_split(count_, team.size, team.rank);
      for (int64_t k = mine.first, first = end_of(k - 1); k < mine.end(); ++k) {
        const int64_t end = end_of(k);
        f(k, Range{first, end - first});
        first = end;
      }
    });
  }

  // Runs kernel(lines) for each. Its results add up to *dot, if that is wanted, in the same order with any team.
  template <class T, class Kernel>
  int run(T* dot, Kernel kernel) const {
    if (count_ == 1) {
      const Sum<T> all = kernel(Range{0, lines_});
      if (dot) *dot = static_cast<T>(all);
      return OZR_SPARSE_SUCCESS;
    }
    const WorkArray<Sum<T>> parts = dot ? WorkArray<Sum<T>>(count_) : WorkArray<Sum<T>>();
    if (dot && !parts) return OZR_SPARSE_NO_MEMORY;
    for_each([&](int64_t k, Range lines) {
      const Sum<T> part = kernel(lines);
      if (dot) parts[k] = part;
    });
    if (dot) *dot = static_cast<T>(std::accumulate(parts.data(), parts.data() + count_, Sum<T>(0)));
    return OZR_SPARSE_SUCCESS;
  }

 private:
  int64_t end_of(int64_t k) const {
    return k < 0 ? 0 : k == count_ - 1 ? lines_ : line_at_share(lines_, k + 1, count_, before_);
  }

  int64_t lines_, count_;
  double microseconds_;
  Before before_;
};

// What the cost of a product depends on.
struct ProductSizes {
  static constexpr bool line_is_row = true;
  int64_t height, width, entries, gone_through = height;
  int64_t lines() const { return gone_through; }
  int64_t rows() const { return height; }
  int64_t columns() const { return width; }
  int64_t results() const { return height; }
  int64_t stored() const { return entries; }
};

// Of the rows of a matrix without gaps, for a product with so many columns. Elements of blocks take longer with
// several.
template <class T, class I>
auto shares_of_rows(const Rows<T, I>& a, int64_t columns = 1, bool by_rows = true) {
  const int64_t size = a.block_size, entries = span(a) * a.area() * (size > 1 && columns > 1 ? 2 : 1);
  const ProductSizes sizes{a.rows * size, a.cols * size, entries};
  return Shares(a.rows, spblas::microseconds_alone<T>(sizes, columns, by_rows), entries_before(a));
}

}  // namespace ozr::sparse
