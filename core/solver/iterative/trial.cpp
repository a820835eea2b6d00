// Trials with random vectors: whether a factor serves where solutions can't be measured, and whether its signs are
// right.
#include <cmath>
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

template <class T>
void fill_with_random(Array<T>& x) {
  std::minstd_rand generator;
  for (T& value : x) value = real_t<T>(generator() * 2.0 / generator.max() - 1);
}

}  // namespace

template <class I, class T>
int try_factor(const System<I, T>& system, RowNorms& norms, bool without_marks, double& left) {
  SolverData<I>& data = system.data;
  Array<T> b, x;
  if (!b.take(data, data.order) || !x.take(data, data.order)) return OZR_SOLVER_NO_MEMORY;
  fill_with_random(b);
  WithoutMarks<I, T> others(system);
  if (without_marks) others.clear_marked(1, b.data());
  const System<I, T> tried{data, system.scales, without_marks ? others : system.engine, system.op, system.values};
  if (const int error = tried.solve(1, b.data(), x.data())) return error;
  int64_t steps = 0;
  const Demand demand{.allowed = Verdict<real_t<T>>::allowed(Purpose::part, false), .insists = true};
  const int error = refine(tried, norms, 1, b.data(), x.data(), demand, steps, &left);
  return error == OZR_SOLVER_POOR_SOLUTION ? int{OZR_SOLVER_SUCCESS} : error;
}

// The factor is that of B + E, with replaced pivots and rounding errors in E. If an eigenvalue has another sign there,
// B + t E is singular for some t between 0 and 1. Then (B + E)^-1 E, which is what a correction leaves of an error, has
// an eigenvalue of 1 or more. Let w be its left eigenvector. For a random e in [-1, 1]^n, chances are less than
// 1.5 s sqrt(n) that |w^T e| is below s |w|_1, and so are those that the product with e has no element above s.
template <class I, class T>
int try_signs(const System<I, T>& system, bool& right) {
  SolverData<I>& data = system.data;
  Array<T> error_left, product, correction;
  if (!error_left.take(data, data.order) || !product.take(data, data.order) || !correction.take(data, data.order))
    return OZR_SOLVER_NO_MEMORY;
  fill_with_random(error_left);
  const double small = 1e-5 / std::sqrt(data.order);
  right = false;
  for (double before = 2;;) {  // the first product may bring out a part that was small
    system.multiply(error_left.data(), product.data());
    if (const int error = system.solve(1, product.data(), correction.data())) return error;
    double size = 0;
    for (int64_t i = 0; i < data.order; ++i) {
      error_left[i] -= correction[i];
      size = std::max(size, double(size_of(error_left[i])));
    }
    if (!(size < 0.5 * before)) return OZR_SOLVER_SUCCESS;
    if ((right = size < small)) return OZR_SOLVER_SUCCESS;
    before = size;
  }
}

#define INSTANTIATE(I, T)                                                 \
  template int try_factor(const System<I, T>&, RowNorms&, bool, double&); \
  template int try_signs(const System<I, T>&, bool&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
