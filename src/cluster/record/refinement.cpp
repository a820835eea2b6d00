// Refinement by a given number of steps, with either kernel: each rank multiplies by its range of rows, and rank 0
// forms the residual and the new solution. Vectors that lie in ranges are brought there first.
#include "solver/record/refinement.h"

#include "common/road.h"
#include "core/cluster/threaded/record.h"
#include "ozr/cluster.h"
#include "solver/record/export.h"

namespace ozr::cluster::record {
namespace {

using solver::Array, solver::SolverData;

// Steps of x -= d, where d solves A d = A x - b. While an object lives, the caller's form, right
// side and solution in `data` are replaced by its own, because the solver that step() runs reads
// all three from there. The destructor puts them back on each way out of run(), errors included.
template <class I, class T>
class Refinement {
 public:
  explicit Refinement(SolverData<I>& data)
      : data_(data),
        comm_(data.on_rank->comm),
        rows_(rows_of_rank(data, comm_.rank())),
        nrhs_(data.record.nrhs),
        size_(data.order * nrhs_),
        form_(std::exchange(data.parameters[OZR_CLUSTER_FORM], OZR_CLUSTER_ALL_ON_FIRST)),
        b_(static_cast<T*>(data.record.rhs)),
        x_(static_cast<T*>(data.record.solution)) {}
  ~Refinement() {
    data_.parameters[OZR_CLUSTER_FORM] = form_;
    data_.record.rhs = b_;
    data_.record.solution = x_;
  }

  int run() {
    OZR_ROAD("cluster.refinement");
    const bool b_in_ranges = form_ != OZR_CLUSTER_ALL_ON_FIRST, x_in_ranges = form_ == OZR_CLUSTER_ALL_IN_RANGES;
    // Each rank multiplies with a whole x and fills a whole residual, but only rank 0 has a
    // correction.
    if (!take_on_all(data_, residual_, size_, correction_, comm_.root() ? size_ : 0, whole_x_, size_))
      return OZR_SOLVER_NO_MEMORY;
    if (x_in_ranges) {
      // The reduction adds the ranks' vectors, so rows of other ranks must be 0 here.
      std::fill_n(whole_x_.data(), size_, T(0));
      for_own_rows([&](int64_t whole, int64_t own) { whole_x_[whole] = x_[own]; });
      comm_.reduce(whole_x_.data(), whole_x_.data(), size_);
    } else if (comm_.root()) {
      std::copy_n(x_, size_, whole_x_.data());
    }

    I steps = 0;
    for (; steps < data_.parameters[OZR_SOLVER_REFINEMENT]; ++steps)
      if (const int error = step(b_in_ranges)) return error;
    // Not reached when a step fails; the caller's x is then left as it was given.
    data_.parameters[OZR_SOLVER_STEPS_TAKEN] = steps;

    const bool everywhere = form_ == OZR_CLUSTER_X_EVERYWHERE;
    // After the last step only rank 0 has the newest x; the others still hold the one from before
    // that correction.
    if (x_in_ranges || everywhere) comm_.broadcast(whole_x_.data(), size_);
    if (x_in_ranges) for_own_rows([&](int64_t whole, int64_t own) { x_[own] = whole_x_[whole]; });
    else if (comm_.root() || everywhere) std::copy_n(whole_x_.data(), size_, x_);
    return OZR_SOLVER_SUCCESS;
  }

 private:
  // visit(place in whole vectors, place in the rank's pieces)
  template <class Visit>
  void for_own_rows(Visit visit) const {
    // With order 10 and own rows 4 to 6, i = 2 of column j = 1 is place 16 in the whole and 5 in
    // the piece.
    for (int64_t j = 0; j < nrhs_; ++j)
      for (int64_t i = 0; i < rows_.count; ++i) visit(j * data_.order + rows_.first + i, j * rows_.count + i);
  }

  int step(bool b_in_ranges) {
    const RankRecord<I>& own = *data_.on_rank;
    comm_.broadcast(whole_x_.data(), size_);
    solver::record::multiply_rows<I, T>(
        data_, {rows_, own.pattern.ia.data(), own.pattern.ja.data(), own.local_values.template as<T>()},
        {whole_x_.data(), nrhs_, data_.order}, residual_.data());
    // b must be taken off once per row: by the row's owner before the sum, or by rank 0 after it.
    if (b_in_ranges) for_own_rows([&](int64_t whole, int64_t local) { residual_[whole] -= b_[local]; });
    comm_.reduce(residual_.data(), residual_.data(), size_);
    for (int64_t i = 0; i < size_ && comm_.root() && !b_in_ranges; ++i) residual_[i] -= b_[i];

    data_.record.rhs = residual_.data();
    data_.record.solution = correction_.data();
    if (const int error = own.solver->solving()) return error;
    // Empty except on rank 0. With A = 2, b = 6, x = 2.5 the residual is -1, the correction -0.5,
    // and x becomes 3.
    for (int64_t i = 0; i < correction_.size(); ++i) whole_x_[i] -= correction_[i];
    return OZR_SOLVER_SUCCESS;
  }

  SolverData<I>& data_;
  const Comm& comm_;
  const Range rows_;
  // `size_` is computed from `nrhs_`, so `nrhs_` must stay declared before it.
  const int64_t nrhs_, size_;
  const I form_;
  T *const b_, *const x_;
  Array<T> residual_, correction_, whole_x_;
};

template <class I, class T>
int refine(SolverData<I>& data) {
  return Refinement<I, T>(data).run();
}

}  // namespace

#define EXPORT(b, I, R) OZR_EXPORT_RECORD(ozr_cqbx_##b##refinement, refine, I, R)
OZR_FOR_SOLVER(EXPORT)

}  // namespace ozr::cluster::record
