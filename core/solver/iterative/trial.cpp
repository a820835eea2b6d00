// One system solved as a whole, to learn whether a factor serves where solutions can't be measured.
#include <random>

#include "core/solver/iterative/system.h"
#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

// The system of the rows without a mark, through the stages around a Schur complement.
template <class I, class T>
class WithoutMarks : public Engine<I, T> {
 public:
  explicit WithoutMarks(const System<I, T>& whole) : Engine<I, T>(whole.data), whole_(whole) {}

  int factor(const Exports<I, T>&) override { return OZR_SOLVER_NOT_OFFERED; }

  int solve(const SolveCall<T>& call) override {
    Array<T> between;
    if (!between.take(data_, data_.order * call.nrhs)) return OZR_SOLVER_NO_MEMORY;
    SolveCall<T> stage = call;
    stage.stage = Stage::forward;
    stage.x = between.data();
    if (const int error = whole_.engine.solve(stage)) return error;
    clear_marked(call.nrhs, between.data());
    stage = call;
    stage.stage = Stage::backward;
    stage.b = between.data();
    return whole_.engine.solve(stage);
  }

  bool multiply(Op op, const T* x, T* y) override {
    System<I, T>{whole_.data, whole_.scales, whole_.engine, op, whole_.values}.multiply(x, y);
    clear_marked(1, y);
    return true;
  }

  void clear_marked(int64_t nrhs, T* x) const {
    for (int64_t j = 0; j < nrhs; ++j)
      for (int64_t i = 0; i < data_.order; ++i)
        if (data_.row_marks[i]) x[i + j * data_.order] = 0;
  }

 private:
  using Engine<I, T>::data_;
  const System<I, T>& whole_;
};

}  // namespace

template <class I, class T>
int try_factor(const System<I, T>& system, RowNorms& norms, bool without_marks, bool& sound) {
  SolverData<I>& data = system.data;
  Array<T> b, x;
  if (!b.take(data, data.order) || !x.take(data, data.order)) return OZR_SOLVER_NO_MEMORY;
  std::minstd_rand generator;
  for (T& value : b) value = real_t<T>(generator() % 2001) / 1000 - 1;
  WithoutMarks<I, T> others(system);
  if (without_marks) others.clear_marked(1, b.data());
  const System<I, T> tried{data, system.scales, without_marks ? others : system.engine, system.op, system.values};
  if (const int error = tried.solve(1, b.data(), x.data())) return error;
  int64_t steps = 0;
  const int error = refine(tried, norms, 1, b.data(), x.data(), {.most_steps = 0, .limited = true}, steps);
  sound = !error;
  return error == OZR_SOLVER_POOR_SOLUTION ? int{OZR_SOLVER_SUCCESS} : error;
}

#define INSTANTIATE(I, T) template int try_factor(const System<I, T>&, RowNorms&, bool, bool&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
