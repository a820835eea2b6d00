// Work along the rows of a matrix. If neighbouring elements of a row lie a multiple of 512 bytes apart, they meet in
// few sets of the cache and drive each other out: rotations take up to 16 times as long on 512 columns as on 500. And a
// processor takes a load for one of what it stored just now if the addresses differ by a multiple of 4 KB, as they do
// in neighbouring rows with one column more or less.
#pragma once

#include "common/work.h"
#include "ozr/lapack.h"

namespace ozr::core {

template <class T>
bool rows_collide(int64_t ld) {
  const auto bytes = static_cast<size_t>(ld) * sizeof(T);
  return bytes % 512 == 0 || (bytes + sizeof(T)) % 4096 <= 2 * sizeof(T);
}

// A leading dimension of an odd number of cache lines.
template <class T>
int64_t spread_ld(int64_t rows) {
  constexpr int64_t line = 64 / sizeof(T);
  return (rows + line - 1) / line * line | line;
}

// A matrix while some routine works along its rows: where these would collide, a copy, which goes back at the end.
template <class T>
class SpreadRows {
 public:
  // `part`: of the matrix, as for lacpy.
  SpreadRows(int64_t rows, int64_t columns, T* x, int64_t ld, ozr_letter part = "A")
      : part_(part),
        rows_(rows),
        columns_(columns),
        x_(x),
        ld_(ld),
        copy_ld_(spread_ld<T>(rows)),
        copy_(rows > 0 && ld > 1 && columns >= worth_a_copy && ld >= rows && rows_collide<T>(ld) ? copy_ld_ * columns
                                                                                                 : -1) {
    if (copy_) copy(x_, ld_, copy_.data(), copy_ld_);
  }
  ~SpreadRows() {
    if (copy_) copy(copy_.data(), copy_ld_, x_, ld_);
  }
  SpreadRows(const SpreadRows&) = delete;

  T* data() const { return copy_ ? copy_.data() : x_; }
  ozr_in ld() const { return copy_ ? &copy_ld_ : &ld_; }

 private:
  static constexpr int64_t worth_a_copy = 32;

  void copy(const T* from, int64_t ld_from, T* to, int64_t ld_to) const {
    entry::lacpy(part_, &rows_, &columns_, from, &ld_from, to, &ld_to);
  }

  const ozr_letter part_;
  const int64_t rows_, columns_;
  T* const x_;
  const int64_t ld_, copy_ld_;
  const WorkArray<T> copy_;
};

// The same while matrix products work on it: they only suffer from columns some KB apart.
template <class T>
class SpreadColumns : public SpreadRows<T> {
 public:
  SpreadColumns(int64_t rows, int64_t columns, T* x, int64_t ld, ozr_letter part = "A")
      : SpreadRows<T>(collide(ld) ? rows : 0, columns, x, ld, part) {}

 private:
  static bool collide(int64_t ld) {
    const auto bytes = static_cast<size_t>(ld) * sizeof(T);
    return bytes % 2048 == 0 || (bytes + sizeof(T)) % 4096 <= 2 * sizeof(T);
  }
};

}  // namespace ozr::core
