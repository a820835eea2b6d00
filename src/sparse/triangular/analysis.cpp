// The analyses of triangular solves: which procedure serves a plan, and what it needs.
#include "core/sparse/analyses.h"
#include "sparse/row_teams.h"
#include "sparse/triangular/dag.h"
#include "sparse/triangular/levels.h"
#include "sparse/triangular/solves.h"
#include "sparse/utilities.h"

namespace ozr::sparse {
namespace {

template <class T, class I>
using Procedure = decltype(Means<T, I>::procedure);

bool is_solvable(const Head& h, Descriptor d) { return h.rows == h.cols && d.type != OZR_SPARSE_GENERAL; }

// Means on the matrix of the plan's operation, whose diagonal must allow it.
template <class T, class I>
int on_matrix(Handle<T, I>& h, const Purpose& purpose, Procedure<T, I> procedure, Means<T, I>& means) {
  if (const int status = choose_matrix(h, purpose, means)) return status;
  if (const int status = prepare_diagonal(*means.matrix, purpose.descriptor)) return status;
  means.procedure = procedure;
  return OZR_SPARSE_SUCCESS;
}

// Calls that pay for a schedule. Making it takes as long as 10 to 40 of them on one thread, and two threads seldom save
// a third of that, eight a half. Where a team never runs it, its slices still help rows the more, the longer they are,
// and harm short ones; complex numbers gain sooner, and always by a transpose. So do matrices whose lengths of rows are
// too many for the processor to know by heart: without slices it guesses each wrongly.
template <class T, class I>
int64_t least_calls(const Rows<T, I>& a, bool transposed) {
  const int threads = ozr_serv_get_max_threads();
  if (!ozr_serv_get_dynamic()) return 4;
  if (DagMatrix<T>::team_pays(a.rows + span(a), threads)) return std::max(4, 160 / threads);
  constexpr int64_t known = 75000;
  if ((is_complex<T> && transposed) || a.rows + span(a) > known) return 100;
  const int64_t few = !is_complex<T> ? 12 : sizeof(T) == 16 ? 7 : 4;
  return span(a) <= few * a.rows ? INT64_MAX : 2400 * a.rows / span(a);
}

// Along a schedule. Sets no procedure where that can't pay, or without the memory for it.
template <class T, class I>
int along_schedule(Handle<T, I>& h, Plan<T, I>& plan, Means<T, I>& means) {
  const Descriptor d = plan.purpose.descriptor;
  if (h.memory_hint == OZR_SPARSE_SAVE_MEMORY) return OZR_SPARSE_SUCCESS;
  means.dag = find_schedule(h, d.fill);
  const bool transposed = plan.purpose.op != OZR_SPARSE_PLAIN;
  if (!means.dag && (ozr_serv_get_max_threads() == 1 || plan.expected_calls < least_calls(*h.inner, transposed)))
    return OZR_SPARSE_SUCCESS;
  if (const int status = make_sorted_form(h)) return status;
  if (const int status = prepare_diagonal(*h.sorted, d)) return status;
  if (!means.dag) {
    plan.means = {};  // may hold a schedule for other threads
    means.dag = make_schedule(h, d.fill, Unshared::refused);
    if (!means.dag) return OZR_SPARSE_SUCCESS;
  }
  means.matrix = h.sorted;
  means.side = side_of(d, plan.purpose.op);
  means.procedure = Solves<T, I>::by_schedule;
  return OZR_SPARSE_SUCCESS;
}

// Row by row on one thread. The default procedure is quicker where the caller's rows ascend and hold nothing beside
// this triangle, unless most rows wait for the one before.
template <class T, class I>
int in_sequence(Handle<T, I>& h, const Purpose& purpose, Means<T, I>& means) {
  if (const int status = on_matrix(h, purpose, Solves<T, I>::sequential, means)) return status;
  const Rows<T, I>& given = *h.inner;
  const SortedPattern<I> pattern(*means.matrix);
  int64_t entries = 0, waiting = 0;
  bool ascend = true;
  for (int64_t i = 0; i < given.rows && ascend; ++i) {
    ascend = std::is_sorted(given.col_index + given.first(i), given.col_index + given.end(i));
    const Range row = pattern.side(means.side, i);
    entries += row.count;
    if (row.count > 0)
      waiting += std::abs(pattern.column(means.side == Side::lower ? row.end() - 1 : row.first) - i) == 1;
  }
  const bool alone = 2 * (span(given) - entries) <= 3 * given.rows;
  if (ascend && alone && 2 * waiting < given.rows) means = {};
  return OZR_SPARSE_SUCCESS;
}

template <class T, class I>
int analyse_csr_trsv(Handle<T, I>& h, Plan<T, I>& plan) {
  const Purpose& purpose = plan.purpose;
  if (!is_solvable(h, purpose.descriptor)) return OZR_SPARSE_NOT_SUPPORTED;
  Means<T, I> means;
  int status = OZR_SPARSE_SUCCESS;
  if (is_diagonal(purpose.descriptor)) {
    status = on_matrix(h, purpose, Solves<T, I>::diagonal, means);
  } else {
    if (purpose.op == OZR_SPARSE_CONJUGATE_TRANSPOSE) return OZR_SPARSE_NOT_SUPPORTED;
    status = along_schedule(h, plan, means);
    if (!status && !means.procedure) status = in_sequence(h, purpose, means);
  }
  plan.means = std::move(means);
  return status;
}

template <class T, class I>
Shared<LevelSets<I>> levels_of(Handle<T, I>& h, const Means<T, I>& means) {
  const auto* const other = h.plans.find([&](const Plan<T, I>& plan) {
    return plan.means.levels && plan.means.matrix == means.matrix && plan.means.side == means.side;
  });
  if (other) return other->means.levels;
  auto levels = make<LevelSets<I>>();
  return levels && levels->build(SortedPattern<I>(*means.matrix), means.side) ? std::move(levels) : nullptr;
}

template <class T, class I>
int analyse_bsr_trsv(Handle<T, I>& h, Plan<T, I>& plan) {
  const Descriptor d = plan.purpose.descriptor;
  if (!is_solvable(h, d) || plan.purpose.op == OZR_SPARSE_CONJUGATE_TRANSPOSE) return OZR_SPARSE_NOT_SUPPORTED;
  Means<T, I> means;
  if (ozr_serv_get_max_threads() > 1) {
    const auto procedure = is_diagonal(d) ? Solves<T, I>::diagonal : Solves<T, I>::by_levels;
    if (const int status = on_matrix(h, plan.purpose, procedure, means)) return status;
    if (!is_diagonal(d) && !(means.levels = levels_of(h, means))) return OZR_SPARSE_NO_MEMORY;
  }
  plan.means = std::move(means);
  return OZR_SPARSE_SUCCESS;
}

// Of other types the diagonal is only tested.
template <class T, class I>
int analyse_bsr_trsm(Handle<T, I>& h, Plan<T, I>& plan) {
  const Purpose& purpose = plan.purpose;
  if (!is_solvable(h, purpose.descriptor) || purpose.op == OZR_SPARSE_CONJUGATE_TRANSPOSE)
    return OZR_SPARSE_NOT_SUPPORTED;
  if (purpose.descriptor.type == OZR_SPARSE_BLOCK_DIAGONAL && purpose.layout == OZR_SPARSE_BY_COLUMNS) {
    plan.means = {};
    return on_matrix(h, purpose, Solves<T, I>::diagonal, plan.means);
  }
  Matrix<T, I> tested(h.arrays());
  const int status = prepare_diagonal(tested, purpose.descriptor);
  return status == OZR_SPARSE_SUCCESS ? OZR_SPARSE_NOT_SUPPORTED : status;
}

}  // namespace

OZR_SPARSE_EXPORT_ANALYSIS(csr_trsv, analyse_csr_trsv, void*)
OZR_SPARSE_EXPORT_ANALYSIS(bsr_trsv, analyse_bsr_trsv, void*)
OZR_SPARSE_EXPORT_ANALYSIS(bsr_trsm, analyse_bsr_trsm)

}  // namespace ozr::sparse
