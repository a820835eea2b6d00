// Matrices in coordinates: triples of value, row and column in any order.
#pragma once

#include "common/work.h"
#include "core/service/service.h"
#include "spblas/shape.h"

namespace ozr::spblas {

template <class T, class I>
class Triples : public Shape {
 public:
  static constexpr bool line_is_row = false;

  Triples(Code code, int64_t rows, int64_t columns, int base, const T* val, const I* rowind, const I* colind,
          const I* nnz)
      : Shape(code, rows, columns),
        count_(std::max<int64_t>(*nnz, 0)),
        base_(base),
        val_(val),
        row_(rowind),
        column_(colind) {}

  int64_t lines() const { return count_; }
  int64_t stored() const { return count_; }
  int64_t row(int64_t line) const { return row_[line] - base_; }
  Range cut(int64_t threads, int64_t rank) const { return even_cuts(count_, threads, rank); }
  Share share() const { return {500, ozr_serv_tarvo_cpu() ? 8 : 16}; }

  template <class F>
  void entries(int64_t line, F f) const {
    f(column_[line] - base_, val_[line]);
  }

 protected:
  int64_t count_, base_;
  const T* val_;
  const I *row_, *column_;
};

// The same triples with an order by rows. Without memory for it every row is searched for.
template <class T, class I>
class SortedTriples : public Triples<T, I> {
 public:
  static constexpr bool line_is_row = true;

  template <class... A>
  explicit SortedTriples(Code code, int64_t order, A... a)
      : Triples<T, I>(code, order, order, a...), start_(order + 2), place_(this->count_) {
    if (!sorted() || code.identity()) return;
    std::fill_n(start_.data(), order + 2, 0);
    for (int64_t e = 0; e < this->count_; ++e) ++start_[Triples<T, I>::row(e) + 2];
    for (int64_t i = 2; i <= order; ++i) start_[i] += start_[i - 1];
    // Filling row i moves start_[i + 1] from its start to its end, which is where the next row starts.
    for (int64_t e = 0; e < this->count_; ++e) place_[start_[Triples<T, I>::row(e) + 1]++] = e;
  }

  int64_t lines() const { return this->order_; }
  int64_t row(int64_t line) const { return line; }

  template <class F>
  void entries(int64_t line, F f) const {
    if (sorted()) {
      for (int64_t p = start_[line]; p < start_[line + 1]; ++p) Triples<T, I>::entries(place_[p], f);
    } else {
      for (int64_t e = 0; e < this->count_; ++e)
        if (Triples<T, I>::row(e) == line) Triples<T, I>::entries(e, f);
    }
  }

 private:
  bool sorted() const { return start_ && place_; }
  WorkArray<int64_t> start_, place_;
};

}  // namespace ozr::spblas
