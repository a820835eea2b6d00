// One QZ sweep: a bulge goes down the pair (H, T). In each plane a left rotation clears an element of H and fills one
// of T, which a right rotation clears again.
//
// The next plane depends on the last one, but only near the diagonal. So blocks of columns take turns: a thread turns
// the columns of its block by the left rotations that come from blocks before, makes those of its own planes, and
// while others go on from there it does so for its next block. The columns behind the sweep follow the left rotations;
// the rows above the diagonal wait for all right ones.
#pragma once

#include "lapack/generalized/store.h"

namespace ozr::lapack {

template <class T>
struct Pair {
  T *h_first, *t_first;
  int64_t ldh, ldt;
  T& h(int64_t i, int64_t j) const { return h_first[i + j * ldh]; }
  T& t(int64_t i, int64_t j) const { return t_first[i + j * ldt]; }

  // Rows or columns i and j of both matrices as crot(i, j), on `count` elements from the given one on.
  void rotate_rows(int64_t i, int64_t j, int64_t from, int64_t count, kernel::Rotation<T> by) const {
    kernel::rotate(count, &h(i, from), ldh, &h(j, from), ldh, by);
    kernel::rotate(count, &t(i, from), ldt, &t(j, from), ldt, by);
  }
  void rotate_columns(int64_t i, int64_t j, int64_t from, int64_t count, kernel::Rotation<T> by) const {
    kernel::rotate(count, &h(from, i), 1, &h(from, j), 1, by);
    kernel::rotate(count, &t(from, i), 1, &t(from, j), 1, by);
  }
};

// What transformations touch: rows from `top` on, columns up to `right`.
struct Extent {
  int64_t top, right;
};

template <class T>
class Sweep {
 public:
  // Planes first ... last-1, counted from 0; the first left rotation is already in `kept`.
  Sweep(const Pair<T>& pair, int64_t first, int64_t last, Extent extent,
        const typename RotationStore<T>::Sequence& kept)
      : p_(pair), first_(first), last_(last), extent_(extent), kept_(kept) {}

  // All threads of a team call it.
  void run(Team team) {
    for (int64_t j = first_ + team.rank * block; j < last_; j += team.size * block)
      chase(j, std::min(j + block, last_));
    for (int64_t j = last_ + 1 + team.rank * tile; j <= extent_.right; j += team.size * tile)
      follow_left(last_, j, std::min(tile, extent_.right + 1 - j));
    right_.beyond(last_ - first_ - 1, last_ - first_);
    for (int64_t i = extent_.top + team.rank * tile; i < last_; i += team.size * tile)
      turn_rows_above(i, std::min(i + tile, last_));
  }

 private:
  static constexpr int64_t block = 64, at_once = 16, tile = kernel::tile_width<T>;

  // Planes begin ... end-1, with columns begin+1 ... end.
  void chase(int64_t begin, int64_t end) {
    follow_left(begin, begin + 1, end - begin);
    if (begin > first_) right_.beyond(begin - first_ - 1, begin - first_);
    for (int64_t j = begin; j < end; ++j) {
      const bool tell = j == end - 1 || (j - begin + 1) % at_once == 0;
      if (j > first_) {
        kept_.set_left(j, kernel::annihilate(p_.h(j, j - 1), p_.h(j + 1, j - 1)));
        p_.h(j + 1, j - 1) = 0;
      }
      if (tell) left_.publish(j - first_ + 1);
      p_.rotate_rows(j, j + 1, j, end - j + 1, {kept_.cq[j], kept_.sq[j]});
      const auto right = kernel::annihilate(p_.t(j + 1, j + 1), p_.t(j + 1, j));
      p_.t(j + 1, j) = 0;
      kept_.set_right(j, right);
      kernel::rotate(std::min(j + 2, last_) - j, &p_.h(j + 1, j + 1), 1, &p_.h(j + 1, j), 1, right);
    }
    right_.publish(end - first_);
  }

  // The left rotations before `plane`, on some columns.
  void follow_left(int64_t plane, int64_t column, int64_t columns) const {
    const kernel::Run<T> run{kept_.cq + first_, kept_.sq + first_, plane - first_, 1, kernel::carries_x};
    left_.follow(run, [&](const kernel::Run<T>& part, int64_t done) {
      kernel::turn_rows(part, columns, &p_.h(first_ + done, column), p_.ldh);
      kernel::turn_rows(part, columns, &p_.t(first_ + done, column), p_.ldt);
    });
  }

  // Right rotation j turns rows up to j here; those below had their turn in the chase.
  void turn_rows_above(int64_t begin, int64_t end) const {
    int64_t j = std::max(first_, begin);
    for (; j < end - 1; ++j) p_.rotate_columns(j + 1, j, begin, j - begin + 1, {kept_.cz[j], kept_.sz[j]});
    const kernel::Run<T> run{kept_.cz + j, kept_.sz + j, last_ - j, 1, kernel::carries_y};
    kernel::turn_columns(run, end - begin, &p_.h(begin, j), p_.ldh);
    kernel::turn_columns(run, end - begin, &p_.t(begin, j), p_.ldt);
  }

  const Pair<T> p_;
  const int64_t first_, last_;
  const Extent extent_;
  const typename RotationStore<T>::Sequence kept_;
  Progress left_, right_;
};

}  // namespace ozr::lapack
