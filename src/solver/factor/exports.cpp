// The exported factorizations in memory: they read their lists of arguments, and take the schedules of the engines.
#include "core/solver/threaded/factor.h"
#include "solver/factor/by_list.h"
#include "solver/factor/by_tree.h"

namespace ozr::solver {
namespace {

// Flat argument lists become a FactorJob, which a Factorization shares among the threads of one of
// two schedules. Both ways start with job_among and end with finish, which writes the pivot counts
// and the error back through the arguments. The arrays stay the caller's: the job holds pointers
// to them, and the ready flags, panels and work space are written in place.
template <template <class, class> class Arguments, class I, class T>
FactorJob<I, T> job_among(const Arguments<I, T>& a) {
  const Method method = threaded::method_in<T>(a);
  // Without scaling the job gets a null pointer, by which Input::load knows to leave the values as
  // they are.
  const bool scaled = *a.factor_kind == threaded::indefinite_factor && *a.scaling_on >= 1;
  // The work size is widened to 64 bits before it is multiplied by the square of the block size,
  // so the product can't overflow a 32-bit I.
  FactorJob<I, T> job{.factor = threaded::view_in<I, T>(a, method, a.column_pivots, a.column_fct_info),
                      .input = {.method = method,
                                .map = {*a.n, a.map_column_start, a.map_factor_pos, a.map_input_pos,
                                        a.u_map_column_start, a.u_map_factor_pos},
                                .values = a.values,
                                .blocks_by_rows = a.ready_count[0] != 0,
                                .scale_factors = scaled ? a.scale_factors : nullptr,
                                .col_index = a.col_index,
                                .map_input_row = a.map_input_row,
                                .new_to_old = a.new_to_old},
                      .updates = {a.update_list_start, a.update_source, a.update_row_count},
                      .pivoting = {*a.fct_tolerance},
                      .ready = a.ready_count,
                      .threads = *a.thread_count,
                      .work = {a.thread_index_map, a.thread_work},
                      .work_size = int64_t{*a.thread_work_size} * *a.block_size * *a.block_size,
                      .total_work = *a.total_work,
                      .prints = *a.msglvl != 0};
  if constexpr (requires { a.block_first; }) job.input.vbsr_input_value_start = a.vbsr_input_value_start;
  // On entry ready_count[0] tells how the blocks are stored, so it is cleared after the job has
  // read it. It must be cleared before any worker starts: a leftover 1 would let an update read a
  // source that isn't factored yet.
  std::fill_n(a.ready_count, *a.supernode_count, 0);
  return job;
}

// Call it after the team has ended, since workers add their pivot counts to the shared sum as they
// are destroyed. The counts are written on failure too.
template <class I, class T, class Arguments>
I finish(Factorization<I, T>& job, const Arguments& a) {
  PivotCounts counts;
  const I error = job.finish(counts);
  *a.replaced_pivots = counts.replaced;
  *a.positive_pivots = counts.positive;
  *a.negative_pivots = counts.negative;
  return *a.error = error;
}

template <template <class, class> class Arguments, class I, class T>
I by_list(const Arguments<I, T>& a) {
  FactorJob<I, T> job = job_among(a);
  if (*a.export_diagonal == 1) job.input_diagonal = a.input_diagonal, job.factor_diagonal = a.factor_diagonal;
  const bool has_schur = *a.schur_mode != threaded::no_schur && *a.schur_mode != threaded::schur_off;
  // The marked columns are the last ones. With n = 10 and schur_size = 3 this looks up column 7,
  // counted from 0, and takes 1 off its supernode's number. Without a complement every supernode
  // lies before first.
  const int64_t first = has_schur ? a.column_supernode[*a.n - *a.schur_size] - 1 : *a.supernode_count;
  const int64_t size = job.factor.order() - job.factor.first_column(first);
  Factorization<I, T> shared(job);
  factor_by_list(shared, a.supernode_order,
                 {first, *a.schur_mode == threaded::factor_schur, {job.input.method, size, a.schur_matrix}},
                 job.threads);
  return finish(shared, a);
}

template <template <class, class> class Arguments, class I, class T>
I by_tree(const Arguments<I, T>& a) {
  Factorization<I, T> shared(job_among(a));
  // The last two arrays are work space, which order_from_leaves overwrites for each range.
  const TreeSchedule<I> tree{a.subtree_ranges, *a.subtree_count, a.super_parent, a.thread_update_rows, a.node_order};
  factor_by_tree(shared, tree, *a.thread_count);
  return finish(shared, a);
}

}  // namespace

using namespace threaded;
// The cast drops the result where a driver has none.
#define EXPORT_ONE(result, name, body, ...) OZR_EXPORT_DRIVER(result, name, (result)body, __VA_ARGS__)
#define EXPORT(b, I, R) OZR_FOR_FACTOR_DRIVERS(EXPORT_ONE, by_list, by_tree, b, I, R)
OZR_FOR_SOLVER(EXPORT)

}  // namespace ozr::solver
