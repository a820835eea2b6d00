// Matrices in compressed rows: the entries of row i lie at pntrb[i]-pntrb[0] .. pntre[i]-pntrb[0], so the arrays of a
// block of rows can be passed as they are.
#pragma once

#include "spblas/engine.h"

namespace ozr::spblas {

template <class T, class I>
class Csr {
 public:
  static constexpr bool line_is_row = true;

  Csr(int64_t rows, const T* val, const I* indx, const I* pntrb, const I* pntre, int base)
      : rows_(std::max<int64_t>(rows, 0)), base_(base), start_(rows > 0 ? pntrb[0] : 0), val_(val), indx_(indx),
        pntrb_(pntrb), pntre_(pntre) {}

  int64_t lines() const { return rows_; }
  int64_t row(int64_t line) const { return line; }
  int64_t count() const { return rows_ > 0 ? std::max<int64_t>(pntre_[rows_ - 1] - start_, 0) : 0; }

  template <class F>
  void entries(int64_t line, F f) const {
    const int64_t end = pntre_[line] - start_;
    for (int64_t p = pntrb_[line] - start_; p < end; ++p) f(indx_[p] - base_, val_[p]);
  }

  // The rows of one thread: by work where the rows lie one after the other, else by number.
  Range cut(int64_t threads, int64_t rank) const {
    const int64_t first = row_at(threads, rank);
    return {first, row_at(threads, rank + 1) - first};
  }

 private:
  int64_t row_at(int64_t threads, int64_t rank) const {
    if (rank == threads || pntre_ != pntrb_ + 1) return rank * rows_ / threads;
    const int64_t goal = (rows_ + count()) * rank / threads;
    int64_t low = 0, high = rows_;
    while (low < high) {
      const int64_t middle = (low + high) / 2;
      if (pntrb_[middle] - start_ + middle < goal) low = middle + 1;
      else high = middle;
    }
    return low;
  }

  int64_t rows_, base_, start_;
  const T* val_;
  const I *indx_, *pntrb_, *pntre_;
};

}  // namespace ozr::spblas
