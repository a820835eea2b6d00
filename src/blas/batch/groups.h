// Batches of independent problems on a team. The matrices of a batch come in groups that share their sizes; the arrays
// of matrices list them group after group.
//
// All ways of sharing the work are ranges of one sequence: every matrix contributes some lines to it (its rows, its
// right-hand sides, or a single one when it is not cut), and a thread works on the pieces of matrices in its ranges.
#pragma once

#include <algorithm>

#include "blas/engine/region_cost.h"
#include "common/splits.h"
#include "common/team.h"
#include "ozr/serv.h"

namespace ozr::blas {

// The caller chooses the width of all integers of a call.
class Integers {
 public:
  Integers(const int64_t* data, bool narrow) : data_(data), narrow_(narrow) {}
  int64_t operator[](int64_t i) const { return narrow_ ? reinterpret_cast<const int32_t*>(data_)[i] : data_[i]; }

 private:
  const int64_t* data_;
  bool narrow_;
};

struct BatchGroups {
  int64_t count;
  Integers sizes;

  int64_t matrices() const {
    return total([](int64_t) { return 1; });
  }
  template <class Lines>
  int64_t total(Lines lines) const {
    int64_t sum = 0;
    for (int64_t g = 0; g < count; ++g) sum += sizes[g] * lines(g);
    return sum;
  }
  template <class Test>
  bool all(Test test) const {
    for (int64_t g = 0; g < count; ++g)
      if (!test(g)) return false;
    return true;
  }
};

// Threads for problems of operations(g) each.
template <class T, class Operations>
int64_t batch_threads(const BatchGroups& groups, Operations operations) {
  constexpr double a_call = 1500;  // takes as long as so many
  double work = 0;
  for (int64_t g = 0; g < groups.count; ++g) work += groups.sizes[g] * (a_call + operations(g));
  return threads_for_operations<T>(work);
}

// Finds the matrices behind ranges of lines, where each of group g has lines(g) of them. The ranges must ascend.
template <class Lines>
class BatchWalk {
 public:
  BatchWalk(const BatchGroups& groups, Lines lines) : groups_(groups), lines_(lines) {}

  // piece(group, matrix, lines of that matrix)
  template <class Piece>
  void visit(Range range, Piece piece) {
    for (; group_ < groups_.count; ++group_) {
      const int64_t size = groups_.sizes[group_], each = lines_(group_), end = first_line_ + size * each;
      if (each > 0)
        for (int64_t i = std::max<int64_t>(range.first - first_line_, 0) / each; i < size; ++i) {
          const int64_t start = first_line_ + i * each, from = std::max(range.first, start);
          const int64_t to = std::min(range.end(), start + each);
          if (from >= to) break;
          piece(group_, first_matrix_ + i, Range{from - start, to - from});
        }
      if (end > range.end()) return;  // the next range may begin in this group
      first_line_ = end;
      first_matrix_ += size;
    }
  }

 private:
  const BatchGroups& groups_;
  Lines lines_;
  int64_t group_ = 0, first_line_ = 0, first_matrix_ = 0;
};

// Threads take the ranges range_of(0 .. count-1) in turn.
template <class Lines, class RangeOf, class Piece>
void deal_ranges(int64_t threads, int64_t count, RangeOf range_of, const BatchGroups& groups, Lines lines,
                 Piece piece) {
  run_team(threads, [&](Team team) {
    BatchWalk<Lines> walk(groups, lines);
    for (int64_t r = team.rank; r < count; r += team.size) walk.visit(range_of(r), piece);
  });
}

// One group: as many matrices in a row to each thread.
template <class Piece>
void deal_chunks_of_matrices(int64_t threads, const BatchGroups& groups, Piece piece) {
  const int64_t matrices = groups.matrices();
  deal_ranges(
      threads, threads, [=](int64_t r) { return ceil_chunks(matrices, threads, r); }, groups, [](int64_t) { return 1; },
      piece);
}
template <class Piece>
void deal_single_matrices(int64_t threads, const BatchGroups& groups, Piece piece) {
  deal_ranges(
      threads, groups.matrices(),
      [](int64_t r) {
        return Range{r, 1};
      },
      groups, [](int64_t) { return 1; }, piece);
}

// Blocks of lines, at least as long as any matrix, so that each is cut once at most. None when a size is wrong: whole
// matrices remain then, and the kernel reports the wrong ones.
class LineBlocks {
 public:
  template <class Lines>
  LineBlocks(const BatchGroups& groups, Lines lines) : total_(groups.total(lines)) {
    for (int64_t g = 0; g < groups.count; ++g) size_ = std::max(size_, (lines(g) + unit - 1) / unit * unit);
    if (!groups.all([&](int64_t g) { return lines(g) >= 0; })) total_ = 0;
  }
  int64_t count() const { return (total_ + size_ - 1) / size_; }
  Range operator()(int64_t block) const { return {block * size_, std::min(size_, total_ - block * size_)}; }

 private:
  static constexpr int64_t unit = 144;
  int64_t total_, size_ = unit;
};

}  // namespace ozr::blas
