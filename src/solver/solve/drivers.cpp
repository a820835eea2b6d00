// The drivers that solve in place, with right sides already in the order of the factor.
#include <algorithm>

#include "common/road.h"
#include "core/solver/threaded/solve.h"
#include "solver/solve/sweeps.h"

namespace ozr::solver {
namespace {

using threaded::SolveColumnsArguments;
using threaded::SolveTreeArguments;

// Unpacks the pointer arguments of the drivers into a SolveJob and runs it by columns or along the
// tree, in place on x. A lack of memory comes back in the status. The tree driver takes a single
// right side, and its thread count from the surroundings rather than from an argument.
template <class I, class T, class Arguments>
SolveJob<I, T> job_of(const Arguments& a, int64_t nrhs, Steps steps) {
  // Matters only for a symmetric matrix with factor kind 2: the unsymmetric flag is asked first,
  // and other kinds mean Cholesky.
  const Kind indefinite = *a.diagonal_pivots ? Kind::diagonal : Kind::bunch_kaufman;
  const Method method{*a.unsymmetric        ? Kind::lu
                      : *a.factor_kind == 2 ? indefinite
                                            : Kind::cholesky,
                      is_complex<T> && !*a.unsymmetric && *a.symmetry != 1};
  // Varying blocks give the row count through their last start, which is one past the end.
  const int64_t block_size = *a.block_size, rows = a.block_first ? a.block_first[*a.n] - 1 : block_size * *a.n;
  return {factor_among<T, I>(a, *a.supernodes, block_size, a.block_first, method.has_u()),
          method,
          op_of(*a.op),
          steps,
          block_size * *a.work_rows,
          {a.x, nrhs, rows}};
}

template <class I, class T>
void drive(const SolveColumnsArguments<I, T>& a) {
  OZR_ROAD("solver.solve.columns");
  const auto job = job_of<I, T>(a, *a.nrhs, steps_of(static_cast<Stage>(*a.stage), *a.diagonal_with_forward != 0));
  // From inclusive numbers that count from one: 3 to 7 becomes first 2, count 5.
  const Range supernodes{*a.first_supernode - 1, *a.last_supernode - *a.first_supernode + 1};
  *a.status = sweep_by_columns(job, supernodes, a.options[1], *a.threads) ? 0 : threaded::solve_without_memory;
}

template <class I, class T>
void drive(const SolveTreeArguments<I, T>& a) {
  OZR_ROAD("solver.solve.tree");
  // Has to be read before the fill below overwrites marks[0], which exists only if there are
  // supernodes.
  const bool own_table = *a.supernodes > 0 && a.marks[0] == threaded::own_domain_table;
  std::fill_n(a.marks, *a.supernodes, -1);
  const SolveTree<I> tree{{a.tree, std::max<int64_t>(1, *a.domains)}, own_table ? a.domain_table : nullptr};
  const auto job = job_of<I, T>(a, 1, steps_of(static_cast<Stage>(*a.stage)));
  *a.status = sweep_by_tree(job, tree, allowed_threads()) ? 0 : threaded::solve_without_memory;
}

}  // namespace

// The twins without varying blocks leave the last fields of their record null.
#define EXPORT_DRIVER(name, overload, ...) OZR_EXPORT_DRIVER(void, name, drive, __VA_ARGS__)
#define EXPORT_BUILD(b, I, R) OZR_SOLVE_DRIVERS(EXPORT_DRIVER, b, I, R)
OZR_FOR_SOLVER(EXPORT_BUILD)

}  // namespace ozr::solver
