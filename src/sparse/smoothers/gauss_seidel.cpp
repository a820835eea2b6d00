// Analysed symmetric Gauss-Seidel steps, and the products and solves that borrow their data.
#include "sparse/smoothers/gauss_seidel.h"

#include "core/sparse/analyses.h"
#include "sparse/row_teams.h"
#include "sparse/triangular/dag.h"
#include "sparse/utilities.h"

namespace ozr::sparse {
namespace {

template <class T, class I>
int step(const Means<T, I>& means, const Call<T>& call) {
  OZR_ROAD("sparse.symgs.dag");
  const auto& diagonal = means.matrix->diagonal;
  const bool done = means.dag->sweep({.alpha = call.alpha,
                                      .b = call.x,
                                      .diag = diagonal.diag_values.data(),
                                      .inv_diag = diagonal.inv_diag.data(),
                                      .x = call.y,
                                      .product = call.product});
  return done ? OZR_SPARSE_SUCCESS : OZR_SPARSE_NO_MEMORY;
}

// Whether a triangle has short rows that are alike, and its mirror image has not: the processor guesses their ends
// wrong. On one thread the default step is then faster, as it goes through the triangle alone.
template <class T, class I>
bool mirrors_unevenly(const Matrix<T, I>& a, int fill) {
  constexpr int64_t learned = 16000;  // rows whose lengths the processor knows by heart
  if (fill == OZR_SPARSE_FULL || a.rows <= learned || span(a) >= 6 * a.rows) return false;
  const auto& d = a.diagonal;
  const bool lower = fill == OZR_SPARSE_LOWER;
  const auto first = [&](int64_t i) { return lower ? a.first(i) : d.upper_start[i]; };
  const auto end = [&](int64_t i) { return lower ? d.lower_end[i] : a.end(i); };
  Array<I> mirrored;
  if (!mirrored.take(a.rows, 0)) return false;
  for (int64_t i = 0; i < a.rows; ++i)
    for (int64_t p = first(i); p < end(i); ++p) ++mirrored[a.column(p)];
  return !lengths_vary(a.rows, [&](int64_t i) { return end(i) - first(i); }) &&
         lengths_vary(a.rows, [&](int64_t i) { return mirrored[i]; });
}

// Without the memory for a schedule, the default step serves.
template <class T, class I>
int analyse_symgs(Handle<T, I>& h, Plan<T, I>& plan) {
  const Purpose& purpose = plan.purpose;
  const Descriptor d = purpose.descriptor;
  if (d.type != OZR_SPARSE_SYMMETRIC || purpose.op != OZR_SPARSE_PLAIN || is_unit(d) || h.rows != h.cols)
    return OZR_SPARSE_NOT_SUPPORTED;
  if (const int status = make_sorted_form(h)) return status;
  if (const int status = prepare_diagonal(*h.sorted, d)) return status;
  auto dag = find_schedule(h, d.fill);
  plan.means = {};
  if (!dag) {
    const bool uneven = mirrors_unevenly(*h.sorted, d.fill);
    if (uneven && ozr_serv_get_max_threads() <= 2) return OZR_SPARSE_SUCCESS;
    dag = make_schedule(h, d.fill, uneven ? Unshared::refused_to_sweeps : Unshared::for_one_thread);
  }
  if (!dag) return OZR_SPARSE_SUCCESS;
  plan.means.procedure = step<T, I>;
  plan.means.matrix = h.sorted;
  plan.means.dag = std::move(dag);
  return OZR_SPARSE_SUCCESS;
}

// The data have both triangles as they are stored. A sweep multiplies with the upper one, and adds the lower one.
// Products by default take more threads than a schedule for one.
template <class T>
bool lends(const DagMatrix<T>& dag, int kind, const Call<T>& call) {
  const Descriptor d = call.descriptor;
  if (dag.fill != OZR_SPARSE_FULL || call.op != OZR_SPARSE_PLAIN || is_unit(d)) return false;
  const bool triangle = d.type == OZR_SPARSE_TRIANGULAR && d.fill != OZR_SPARSE_FULL;
  const bool mirrored = d.type == OZR_SPARSE_SYMMETRIC;
  if (kind == OZR_SPARSE_TRSV) return triangle || mirrored;
  if ((kind != OZR_SPARSE_MV && kind != OZR_SPARSE_DOTMV) || call.alpha != T(1)) return false;
  if (dag.threads() == 1 && dag.allowed_threads > 1) return false;
  return triangle ? call.beta == T(is_lower(d) ? 1 : 0) : mirrored && dag.symmetric && call.beta == T(0);
}

}  // namespace

template <class T, class I>
std::optional<int> borrow_from_step(const Handle<T, I>& h, int kind, const Call<T>& call) {
  const auto* const plan = h.plans.find([&](const Plan<T, I>& p) {
    return p.purpose.kind == OZR_SPARSE_SYMGS && p.means.dag && lends(*p.means.dag, kind, call);
  });
  if (!plan) return {};
  const DagMatrix<T>& dag = *plan->means.dag;
  const auto& diagonal = plan->means.matrix->diagonal;
  const Descriptor d = call.descriptor;
  if (kind == OZR_SPARSE_TRSV) {
    OZR_ROAD("sparse.solve.symgs_data");
    dag.solve(side_of(d, call.op), {call.alpha, call.x, diagonal.inv_diag.data(), call.y});
    return OZR_SPARSE_SUCCESS;
  }
  OZR_ROAD("sparse.mv.symgs_data");
  const bool whole = d.type != OZR_SPARSE_TRIANGULAR;
  const bool done = dag.multiply({.lower = whole || is_lower(d),
                                  .upper = whole || !is_lower(d),
                                  .add = call.beta != T(0),
                                  .diag = diagonal.diag_values.data(),
                                  .x = call.x,
                                  .y = call.y},
                                 call.dot);
  return done ? OZR_SPARSE_SUCCESS : OZR_SPARSE_NO_MEMORY;
}

#define INSTANTIATE(w, p, T, I) template std::optional<int> borrow_from_step(const Handle<T, I>&, int, const Call<T>&);
OZR_FOR_SPARSE(INSTANTIATE)

OZR_SPARSE_EXPORT_ANALYSIS(csr_symgs, analyse_symgs)

}  // namespace ozr::sparse
