// Analysed triangular solves: with a diagonal, on one thread, level by level, or along a schedule.
#include "sparse/triangular/solves.h"

#include "sparse/defaults.h"
#include "sparse/kernels/row_solves.h"
#include "sparse/row_teams.h"
#include "sparse/triangular/dag.h"
#include "sparse/triangular/levels.h"
#include "sparse/utilities.h"

namespace ozr::sparse {
namespace {

// Carries out triangular solves from what an analysis left in `means`: the matrix, the side and,
// where rows are solved in parallel, level sets or a schedule. The vectors and alpha come from
// `call`. Except along a schedule, the work goes through a solver that with_solver picks; it gets
// a range of positions and an order, and no_order is the null one for rows taken as they lie.
// by_levels can hand a call on to sequential or to solve_by_blocks.
template <class I>
constexpr const I* no_order = nullptr;

template <class T>
void divide_by_conjugates(Range rows, const T* inv_diag, const Call<T>& call) {
  // The inverses are kept unconjugated, and the conjugate of an inverse is the inverse of the
  // conjugate, so no division is needed.
  for (int64_t i = rows.first; i < rows.end(); ++i) call.y[i] = call.alpha * call.x[i] * conjugate(inv_diag[i]);
}

template <class T>
void scale(Range rows, const Call<T>& call) {
  for (int64_t j = 0; j < call.columns; ++j)
    std::transform(call.x + j * call.ldx + rows.first, call.x + j * call.ldx + rows.end(),
                   call.y + j * call.ldy + rows.first, [alpha = call.alpha](T x) { return alpha * x; });
}

}  // namespace

template <class T, class I>
int Solves<T, I>::diagonal(const Means<T, I>& means, const Call<T>& call) {
  OZR_ROAD("sparse.solve.diagonal");
  const Matrix<T, I>& a = *means.matrix;
  const bool conjugated = means.op == OZR_SPARSE_CONJUGATE_TRANSPOSE && !is_unit(call.descriptor);  // CSR only
  run_team(threads_for(a.rows * a.area() * call.columns), [&](Team team) {
    const Range mine = block_split(a.rows, team.size, team.rank);
    // With ones on the diagonal and blocks of one number the solve is just y = alpha * x, and no
    // inverses are read.
    if (a.block_size == 1 && is_unit(call.descriptor)) return scale(mine, call);
    if (conjugated) return divide_by_conjugates(mine, a.diagonal.inv_diag.data(), call);
    with_solver(a, call.descriptor, Side::lower, [&](const auto& solver) {
      for (int64_t j = 0; j < call.columns; ++j)
        solver.solve(mine, no_order<I>, call.alpha, call.x + j * call.ldx, call.y + j * call.ldy);
    });
  });
  return OZR_SPARSE_SUCCESS;
}

template <class T, class I>
int Solves<T, I>::sequential(const Means<T, I>& means, const Call<T>& call) {
  OZR_ROAD("sparse.solve.sequential");
  const Matrix<T, I>& a = *means.matrix;
  with_solver(a, call.descriptor, means.side, [&](const auto& solver) {
    solver.solve({0, a.rows}, no_order<I>, call.alpha, call.x, call.y);
  });
  return OZR_SPARSE_SUCCESS;
}

template <class T, class I>
int Solves<T, I>::by_levels(const Means<T, I>& means, const Call<T>& call) {
  const Matrix<T, I>& a = *means.matrix;
  const LevelSets<I>& levels = *means.levels;
  // Old factors would not go with new entries.
  const bool factored = by_blocks(call.descriptor) && !is_unit(call.descriptor) && a.block_size > 1;
  if (factored && call.op == OZR_SPARSE_PLAIN && diagonal_has_changed(a)) return solve_by_blocks<T, I>(a, call);
  // Every level costs a barrier, and its rows lie apart.
  const int64_t threads = threads_for(2 * span(a) * a.area() / std::max<I>(levels.nlevels, 1));
  if (threads == 1) return sequential(means, call);
  OZR_ROAD("sparse.solve.levels");
  run_team(threads, [&](Team team) {
    with_solver(a, call.descriptor, means.side, [&](const auto& solver) {
      for (I level = 0; level < levels.nlevels; ++level) {
        const I first = levels.level_ptr[level];
        // Positions count from the start of the level: with level_ptr 0, 3, 7 level 1 is 4
        // positions from level_order[3] on.
        solver.solve(block_split(levels.level_ptr[level + 1] - first, team.size, team.rank),
                     levels.level_order.data() + first, call.alpha, call.x, call.y);
        // Rows of later levels read the y of this one, so nobody goes on before all shares are
        // written. A thread with an empty share must come here too.
        team.barrier();
      }
    });
  });
  return OZR_SPARSE_SUCCESS;
}

template <class T, class I>
int Solves<T, I>::by_schedule(const Means<T, I>& means, const Call<T>& call) {
  OZR_ROAD("sparse.solve.dag");
  // Null stands for a diagonal of ones.
  const T* const inv_diag = is_unit(call.descriptor) ? nullptr : means.matrix->diagonal.inv_diag.data();
  means.dag->solve(means.side, {call.alpha, call.x, inv_diag, call.y});
  return OZR_SPARSE_SUCCESS;
}

#define INSTANTIATE(w, p, T, I) template struct Solves<T, I>;
OZR_FOR_SPARSE(INSTANTIATE)

}  // namespace ozr::sparse
