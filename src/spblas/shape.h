// What all storage formats say about a matrix, and how many threads a call asks for. While the library may choose the
// count, a problem must be worth its team.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>

#include "common/builds.h"
#include "common/splits.h"
#include "core/service/regions.h"
#include "ozr/serv.h"
#include "spblas/code.h"

namespace ozr::spblas {

// Only general matrices are other than square; of the rest counts what lies in rows and columns that both exist.
class Shape {
 public:
  static constexpr bool dense_by_rows = true;  // dense operands may also lie by rows

  Shape(Code code, int64_t rows, int64_t columns)
      : rows_(std::max<int64_t>(rows, 0)),
        columns_(std::max<int64_t>(columns, 0)),
        order_(code.type == 'g' ? rows_ : std::min(rows_, columns_)),
        results_(result(code).count) {}

  int64_t rows() const { return rows_; }
  int64_t columns() const { return columns_; }
  int64_t order() const { return order_; }
  int64_t results() const { return results_; }
  // The rows of a product's result and operand.
  Range result(Code code) const { return {0, code.op == 't' || code.op == 'c' ? columns_ : rows_}; }
  Range operand(Code code) const { return {0, code.op == 't' || code.op == 'c' ? rows_ : columns_}; }

  // Lines a thread is worth where all write one result vector, and the most threads that pay.
  struct Share {
    int64_t lines, most;
  };
  Share share() const { return {100, 8}; }
  // Threads that pay where they share out the columns of dense matrices.
  int64_t worth_by_columns(int64_t) const { return std::max(rows_, columns_) < 100 ? 1 : INT32_MAX; }

 protected:
  int64_t rows_, columns_, order_, results_;
};

// To ask for the thread count takes as long as a small product, so it comes last.
inline int64_t threads_for_rows(int64_t lines) {
  return lines <= 1 ? 1 : std::clamp<int64_t>(ozr_serv_get_max_threads(), 1, lines);
}

// That one thread takes for so many entries of T, if each meets so many columns. These lie together by rows, where they
// fill vectors if their number is a power of two, and more than two by columns are mostly copied so.
template <class T>
double microseconds_for(int64_t entries, int64_t columns = 1, bool by_rows = true) {
  const auto count = static_cast<double>(columns);
  const double gaps = std::has_single_bit(static_cast<uint64_t>(columns)) ? 0 : 1.7e-4;
  const double together = 5e-4 + gaps + (by_rows ? 5e-6 * sizeof(real_t<T>) : 2e-5) * (count - 1);
  const double an_entry = by_rows ? together : columns > 2 ? together + 4e-5 * count : 4.5e-4 + 2e-4 * (count - 1);
  return (is_complex<T> ? 2 : 1) * an_entry * static_cast<double>(entries);
}

constexpr core::TeamCost product_cost{.late = 6, .regions = 1};

// A line takes as long as an entry, and by columns some more for each of them. All take twice as long where the longer
// dense operand leaves the nearest cache. Blocks and triples take longer with several columns. The result is written,
// also where it is longer than all that the entries reach.
template <class T, class Matrix>
double microseconds_alone(const Matrix& a, int64_t columns, bool by_rows) {
  constexpr int64_t near = 1 << 20;
  const int64_t lines = Matrix::line_is_row ? a.lines() : 0, length = std::max(a.rows(), a.columns());
  const bool far = length * columns * static_cast<int64_t>(sizeof(T)) > near;
  const bool blocks = requires { a.block_size(); };
  const int64_t times = columns == 1 ? 1 : blocks ? 2 : Matrix::line_is_row || by_rows ? 1 : 3;
  const double ends =
      by_rows || columns == 1 ? 0 : (is_complex<T> ? 8e-4 : 3e-4) * static_cast<double>(lines * columns);
  const double written = 7e-6 * sizeof(T) * static_cast<double>(a.results() * columns);
  return (far ? 2 : 1) * (microseconds_for<T>(a.stored() * times + lines, columns, by_rows) + ends) + written;
}

template <class T, class Matrix>
int64_t threads_for_entries(int64_t threads, const Matrix& a, int64_t columns, bool by_rows) {
  return core::useful_threads(threads, microseconds_alone<T>(a, columns, by_rows), product_cost);
}

// The same, or one if a team costs more than it saves: it takes as long as some thousand multiplications.
template <class T, class Matrix>
int64_t threads_for_lines(const Matrix& a, int64_t columns, int64_t least_work, bool by_rows = false) {
  const bool small = a.stored() < (columns == 1 ? least_work : (least_work + columns - 1) / columns);
  return small && ozr_serv_get_dynamic() ? 1 : threads_for_entries<T>(threads_for_rows(a.lines()), a, columns, by_rows);
}

template <class T, class Matrix>
int64_t threads_for_one_result(const Matrix& a, int64_t columns, bool by_rows = false) {
  const int64_t threads = threads_for_lines<T>(a, columns, 40000, by_rows);
  if (threads <= 1 || !ozr_serv_get_dynamic()) return threads;
  const auto share = a.share();
  const int64_t busy = std::clamp<int64_t>(a.lines() / share.lines, 1, std::min(threads, share.most));
  // What they add to one result goes from cache to cache.
  return core::worth_a_team(microseconds_alone<T>(a, columns, by_rows), busy, {.late = 12}) ? busy : 1;
}

// What threads lose that share out the columns of a result, where two of them write into one cache line: by columns
// only at the ends, by rows in each row, once for each entry there.
template <class T, class Matrix>
double microseconds_in_same_lines(const Matrix& a, bool by_rows, int64_t rows, int64_t ld) {
  constexpr int64_t line = 64 / sizeof(T);
  if (ld % line == 0 || (!by_rows && ld - rows >= line)) return 0;
  const auto entries = static_cast<double>(a.stored());
  return by_rows ? 0.015 * entries : 0.03 * line * entries / static_cast<double>(rows);
}

template <class T, class Matrix>
int64_t threads_for_columns(const Matrix& a, int64_t columns, int64_t pieces, bool by_rows, double same_lines) {
  if (pieces <= 1) return 1;
  const int64_t worth = ozr_serv_get_dynamic() ? a.worth_by_columns(columns) : INT32_MAX;
  if (worth <= 1) return 1;
  core::TeamCost cost = product_cost;
  cost.late += same_lines;
  const int64_t threads =
      core::useful_threads(std::min(threads_for_rows(pieces), worth), microseconds_alone<T>(a, columns, by_rows), cost);
  // Two columns of long rows take as long as four, which fill a vector.
  const bool as_long = !by_rows && columns <= 4 && 2 * threads >= columns && threads < columns;
  return as_long && a.stored() > 8 * a.lines() && ozr_serv_get_dynamic() ? 1 : threads;
}

// A solve starts a team for more than 500 right-hand sides a thread.
inline int64_t threads_for_solves(int64_t columns) {
  constexpr int64_t least = 500;
  if (columns <= 2 * least) return 1;
  const int64_t threads = ozr_serv_get_max_threads();
  return threads < 2 || least * threads >= columns ? 1 : threads;
}

}  // namespace ozr::spblas
