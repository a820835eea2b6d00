// The user's vectors on their way into the engines and back. Only this class knows which rows and units each of them
// has between the stages of a solve.
#pragma once

#include "core/solver/engines/engine.h"
#include "core/solver/prepare/scales.h"

namespace ozr::solver {

// What a row of the user's arrays holds: a right side or a solution, in the rows and units of A, or anything that the
// next stage needs, as B has it.
enum class Meaning { right_side, solution, inner };

struct Way {
  Meaning in, out;
};

// The marked rows of a Schur complement are the user's to read and to change between the stages. So are the others,
// unless the stages are those of one factor (stages.cpp).
constexpr Way way_of(Stage stage, bool by_factor, bool marked) {
  using enum Meaning;
  constexpr Way of_factor[] = {{right_side, solution}, {right_side, inner}, {inner, inner}, {inner, solution}},
                unmarked[] = {{right_side, solution},
                              {right_side, right_side},
                              {right_side, right_side},
                              {right_side, solution}},
                in_schur[] = {
                    {right_side, solution}, {right_side, right_side}, {right_side, solution}, {solution, solution}};
  return (marked ? in_schur : by_factor ? of_factor : unmarked)[static_cast<int>(stage)];
}

// Whether only the marked rows of b count in a partial solve, and whether only those of x are written.
constexpr bool leaves_out_b(int partial) { return partial && partial != OZR_SOLVER_MARKED_X; }
constexpr bool leaves_out_x(int partial) { return partial && partial != OZR_SOLVER_MARKED_B; }

// Of the user's columns or the engines', or of their marked rows alone.
template <class I, class T>
bool is_finite(const SolverData<I>& data, const T* x, int64_t nrhs, bool only_marked = false);

template <class I, class T>
class Vectors {
 public:
  explicit Vectors(SolverData<I>& data) : data_(data) {}

  // Makes the engines' call from the user's, whose b and x may be one. That b stays as it is until the end, so
  // with other scales one can begin again. Gives an ozr_solver_error.
  int begin(const Scales<I, T>& scales, bool by_factor, const SolveCall<T>& user, SolveCall<T>& solve);
  // Writes the result to the user's. False if that isn't finite.
  bool end(const Scales<I, T>& scales, const SolveCall<T>& solve);
  // Frees its memory, which else stays for the next solve.
  void release() {
    right_.release();
    solution_.release();
  }

 private:
  SolverData<I>& data_;
  const T* given_ = nullptr;
  T* result_ = nullptr;
  bool by_factor_ = false;
  Array<T> right_, solution_;
};

}  // namespace ozr::solver
