/*
 * Carries right sides into the rows and units of B before a stage of a solve, and its results back
 * afterwards. begin() points the engines' call at work arrays, or at the user's own where nothing
 * has to change, and end() writes the result from there. The two share the user's pointers and the
 * work arrays, so each end() belongs to the begin() before it. For each kind of row a Passage
 * holds the permutation and scales, and share_rows divides the work among threads. Both methods
 * also test for values that aren't finite.
 */
#include "core/solver/prepare/vectors.h"

#include "common/hot_team.h"
#include "core/solver/prepare/input.h"
#include "core/solver/prepare/sizes.h"
#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

// How rows of one meaning change between the user's arrays and those of B.
template <class I, class T>
struct Passage {
  const I* q = nullptr;
  const real_t<T>* scales = nullptr;
  bool divide = false;

  // From B = Dr Q A Dc, a plain solve has B y = Dr Q b and x = Dc y. So right sides go by the rows
  // of A and solutions by its columns, and a transposed solve swaps them. Both multiply on their
  // usual way, a right side into B and a solution out of it, and divide on the opposite way: with
  // a scale of 4, a 3 goes in as 12 and comes back as 3.
  Passage(const Scales<I, T>& all, Op op, Meaning meaning, bool into_b) {
    if (!all || meaning == Meaning::inner) return;
    const bool right_side = meaning == Meaning::right_side, rows_of_a = right_side == (op == Op::plain);
    q = rows_of_a ? all.q() : nullptr;
    scales = rows_of_a ? all.rows() : all.columns();
    divide = right_side != into_b;
  }
  int64_t outer(int64_t i) const { return q ? q[i] : i; }
  T changed(T value, int64_t outer) const {
    return !scales ? value : divide ? value / scales[outer] : value * scales[outer];
  }
  // Some rows of one column, where all pass in the same way.
  void into_b(Range rows, const T* from, T* to) const {
    for (int64_t i = rows.first; i < rows.end(); ++i) to[i] = changed(from[outer(i)], outer(i));
  }
  // Here the permutation is on the target. It has each row once, so threads with different rows
  // never write to the same place.
  void out_of_b(Range rows, const T* from, T* to) const {
    for (int64_t i = rows.first; i < rows.end(); ++i) to[outer(i)] = changed(from[i], outer(i));
  }
};

// body(first value of a column, rows): the threads share the columns, or if there are few the rows.
template <class I, class Body>
void share_rows(const SolverData<I>& data, int64_t nrhs, Body body) {
  run_hot_team(threads_for_pass(data, data.order * nrhs), [&](Team team) {
    // With 8 threads and 3 columns, each thread takes an eighth of the rows in all 3 columns.
    const bool by_columns = nrhs >= team.size;
    const Range part = block_split(by_columns ? nrhs : data.order, team.size, team.rank);
    const Range columns = by_columns ? part : Range{0, nrhs}, rows = by_columns ? Range{0, data.order} : part;
    for (int64_t j = columns.first; j < columns.end(); ++j) body(j * data.order, rows);
  });
}

}  // namespace

template <class I, class T>
int Vectors<I, T>::begin(const Scales<I, T>& scales, bool by_factor, const SolveCall<T>& user, SolveCall<T>& solve) {
  const Settings& s = data_.settings;
  by_factor_ = by_factor;
  solve = user;
  given_ = user.b;
  result_ = user.x;
  const bool only_marked = leaves_out_b(s.partial) && runs(user.stage, Stage::forward);
  // One array for b and x also needs the copies, or the engines' result would overwrite the b that
  // has to last until end().
  if (scales || s.partial || user.b == user.x) {
    const int64_t count = data_.order * user.nrhs;
    if (!right_.at_least(data_, count) || !solution_.at_least(data_, count)) return OZR_SOLVER_NO_MEMORY;
    const Passage<I, T> others(scales, solve.op, way_of(solve.stage, by_factor_, false).in, true),
        schur(scales, solve.op, way_of(solve.stage, by_factor_, true).in, true);
    share_rows(data_, solve.nrhs, [&](int64_t column, Range rows) {
      if (!s.schur && !s.partial) return others.into_b(rows, user.b + column, &right_[column]);
      for (int64_t i = rows.first; i < rows.end(); ++i) {
        const Passage<I, T>& passage = s.schur && data_.row_marks[i] ? schur : others;
        const int64_t outer = passage.outer(i);
        // A row that doesn't count enters as 0 and its value is never read, so the user may leave
        // anything there.
        const bool counts = !only_marked || data_.row_marks[outer];
        right_[column + i] = counts ? passage.changed(user.b[column + outer], outer) : T(0);
      }
      // The array stays from solve to solve, so a row that the engines don't write would else show
      // an old result.
      if (s.partial) std::fill_n(&solution_[column + rows.first], rows.count, T(0));
    });
    solve.b = right_.data();
    solve.x = solution_.data();
  }
  if (is_finite(data_, solve.b, user.nrhs)) return OZR_SOLVER_SUCCESS;
  // Only after a failure is the user's b tested, to tell bad input from an overflow by the scales.
  // Good input costs one pass.
  if (!is_finite(data_, user.b, user.nrhs, only_marked)) return OZR_SOLVER_BAD_INPUT;
  // Scaled, a column left its range. The others can still be solved, and end() sees what became of it.
  return s.partial ? OZR_SOLVER_POOR_SOLUTION : OZR_SOLVER_SUCCESS;
}

template <class I, class T>
bool Vectors<I, T>::end(const Scales<I, T>& scales, const SolveCall<T>& solve) {
  const Settings& s = data_.settings;
  const Way others_way = way_of(solve.stage, by_factor_, false);
  // Around a Schur complement the unmarked rows of b go on to the next stage as they are.
  const bool hands_on = others_way.out == Meaning::right_side;
  // The engines wrote straight into the user's x, so there is nothing to move.
  if (solve.x == result_ && !hands_on) return is_finite(data_, result_, solve.nrhs);
  const Passage<I, T> others(scales, solve.op, others_way.out, false),
      schur(scales, solve.op, way_of(solve.stage, by_factor_, true).out, false);
  const bool only_marked = leaves_out_x(s.partial) && runs(solve.stage, Stage::backward);
  share_rows(data_, solve.nrhs, [&](int64_t column, Range rows) {
    if (!s.schur && !s.partial) return others.out_of_b(rows, solve.x + column, result_ + column);
    // In a partial solve without a Schur complement the marks only select rows, and must not
    // choose the passage.
    const I* const marks = s.schur ? data_.row_marks.data() : nullptr;
    for (int64_t i = rows.first; i < rows.end(); ++i) {
      const bool marked = marks && marks[i];
      if (hands_on && !marked) {
        // Both arrays are the user's, so the value needs neither another row nor a scale.
        result_[column + i] = given_[column + i];
        continue;
      }
      const Passage<I, T>& passage = marked ? schur : others;
      const int64_t outer = passage.outer(i);
      // Rows of x that were not asked for keep what the user had there, and the test below leaves
      // them out too.
      if (!only_marked || data_.row_marks[outer]) result_[column + outer] = passage.changed(solve.x[column + i], outer);
    }
  });
  return is_finite(data_, result_, solve.nrhs, only_marked);
}

template <class I, class T>
bool is_finite(const SolverData<I>& data, const T* x, int64_t nrhs, bool only_marked) {
  std::atomic<bool> all{true};
  if (only_marked) {
    const auto finite = [](T value) {  // the absolute value of finite parts can overflow
      return std::isfinite(std::real(value)) && std::isfinite(std::imag(value));
    };
    share_rows(data, nrhs, [&](int64_t column, Range rows) {
      for (int64_t i = rows.first; i < rows.end(); ++i)
        if (data.row_marks[i] && !finite(x[column + i])) all = false;
    });
    return all;
  }
  const int64_t count = data.order * nrhs;
  run_hot_team(threads_for_pass(data, count / 4), [&](Team team) {
    // Complex values are tested as twice as many reals, so a split may fall between the two parts
    // of one. NaN comes out of largest_size as infinity, so one test finds both.
    const Range mine = block_split(count * (is_complex<T> ? 2 : 1), team.size, team.rank);
    const auto* const parts = reinterpret_cast<const real_t<T>*>(x);
    if (!std::isfinite(largest_size(parts + mine.first, mine.count))) all = false;
  });
  return all;
}

#define INSTANTIATE(I, T)                                                 \
  template bool is_finite(const SolverData<I>&, const T*, int64_t, bool); \
  template class Vectors<I, T>;
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
