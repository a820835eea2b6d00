// LU factorization with partial pivoting of one panel by all members of a crew, by halves of the columns.
//
// Each member keeps the same rows throughout, so they stay in its cache. The leader's include the square on top: it
// alone solves for U and interchanges rows, over the whole width at once. The pivots are those of the serial kernel.
#pragma once

#include "common/meeting.h"
#include "common/vectors.h"
#include "core/blas/pivot.h"
#include "lapack/crew.h"
#include "lapack/support.h"
#include "ozr/blas.h"

namespace ozr::lapack {

// What the members share: each one's best row for the next pivot, and a meeting that holds up on a busy machine,
// since there are up to three for each column.
template <class T>
struct PivotSearch {
  struct alignas(64) Candidate {
    real_t<T> size;
    int64_t row;
  };
  WorkArray<Candidate> candidates;  // one for each member
  Meeting meeting;
};

template <class T>
class CrewLu {
 public:
  // An m x n panel, m >= n. Every member makes its own object.
  CrewLu(const Crew& crew, PivotSearch<T>& search, int64_t m, int64_t n, T* a, int64_t lda, int64_t* pivots)
      : crew_(crew), search_(search), n_(n), a_(a), lda_(lda), pivots_(pivots) {
    const Range share = crew.share(m, widest_vector / sizeof(T));
    first_ = crew.leads() ? 0 : std::max(share.first, n);
    end_ = std::max(share.end(), n);
  }

  // Pivots count from 1 at the panel's first row. Gives the first column with a zero pivot, from 1, or 0.
  int64_t factor() { return factor({0, n_}); }

 private:
  static constexpr int64_t one = 1;

  T* at(int64_t i, int64_t j) const { return a_ + i + j * lda_; }
  Range own_rows_from(int64_t row) const { return {std::max(first_, row), end_ - std::max(first_, row)}; }
  void meet() { search_.meeting.wait(crew_.size); }

  int64_t factor(Range columns) {
    if (columns.count == 1) return eliminate(columns.first) ? 0 : columns.end();
    const Range left{columns.first, columns.count / 2}, right{left.end(), columns.count - left.count};
    const int64_t first = factor(left);
    update(left, right);
    const int64_t second = factor(right);
    return first ? first : second;
  }

  void update(Range left, Range right) {
    const T minus = -1, plus = 1;
    T* const u = at(left.first, right.first);
    if (left.count > 1) {
      if (crew_.leads())
        kernel::trsm("L", "L", "N", "U", &left.count, &right.count, &plus, at(left.first, left.first), &lda_, u, &lda_);
      meet();
    }
    if (const Range rows = own_rows_from(left.end()); !rows.empty())
      kernel::gemm("N", "N", &rows.count, &right.count, &left.count, &minus, at(rows.first, left.first), &lda_, u,
                   &lda_, &plus, at(rows.first, right.first), &lda_);
  }

  // False when the pivot of column j is zero, and divides nothing.
  bool eliminate(int64_t j) {
    propose(j);
    meet();
    if (crew_.leads()) bring_up_pivot(j);
    meet();
    const T pivot = *at(j, j);
    if (pivot == T(0)) return false;
    const Range rows = own_rows_from(j + 1);
    core::divide_by_pivot(rows.count, pivot, at(rows.first, j));
    return true;
  }

  void propose(int64_t j) {
    auto& mine = search_.candidates[crew_.rank];
    mine = {-1, j};
    const Range rows = own_rows_from(j);
    if (rows.empty()) return;
    const int64_t found = kernel::iamax(&rows.count, at(rows.first, j), &one);
    const int64_t row = rows.first + std::clamp<int64_t>(found, 1, rows.count) - 1;  // also in a column of NaN
    mine = {std::abs(std::real(*at(row, j))) + std::abs(std::imag(*at(row, j))), row};
  }

  void bring_up_pivot(int64_t j) {
    const auto* const all = search_.candidates.data();
    const auto smaller = [](const auto& x, const auto& y) { return x.size < y.size; };
    const int64_t row = std::max_element(all, all + crew_.size, smaller)->row;  // the first of equals
    pivots_[j] = row + 1;
    if (row != j)
      for (int64_t column = 0; column < n_; ++column) std::swap(*at(j, column), *at(row, column));
  }

  const Crew& crew_;
  PivotSearch<T>& search_;
  int64_t n_;
  T* a_;
  int64_t lda_;
  int64_t* pivots_;
  int64_t first_, end_;  // of this member's rows
};

}  // namespace ozr::lapack
