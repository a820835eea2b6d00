// Analysed symmetric Gauss-Seidel steps, and the products and solves that borrow their data.
#include "core/sparse/analyses.h"
#include "sparse/row_teams.h"
#include "sparse/triangular/dag.h"
#include "sparse/triangular/solves.h"

namespace ozr::sparse {
namespace {

// What a step runs on: both triangles as stored, or one of them with its mirror image.
template <class T, class I>
Matrix<T, I>* swept_matrix(Handle<T, I>& h, Descriptor d) {
  return d.fill == OZR_SPARSE_FULL ? h.inner.get() : general_form(h, scheduled_form(d)).get();
}

template <class T, class I>
int step(const Request<T, I>&, Handle<T, I>& h, const Call<T>& call) {
  OZR_ROAD("sparse.symgs.dag");
  const auto& diagonal = h.inner->diagonal;
  DagMatrix<T, I>::of(swept_matrix(h, call.descriptor))
      ->sweep({.alpha = call.alpha,
               .b = call.x,
               .diag = diagonal.diag_values.data(),
               .inv_diag = diagonal.inv_diag.data(),
               .x = call.y,
               .product = call.product});
  return OZR_SPARSE_SUCCESS;
}

// The entry offers calls with alpha 1 only: the whole matrix or its upper triangle with beta 0, the lower with beta 1.
template <class T, class I>
int lent_product(const Request<T, I>&, Handle<T, I>& h, const Call<T>& call) {
  const auto* dag = DagMatrix<T, I>::of(h.inner.get());
  const Descriptor d = call.descriptor;
  const bool whole = d.type != OZR_SPARSE_TRIANGULAR;
  if (!dag || (whole && !dag->symmetric)) return declined;  // a product mirrors one triangle, whatever the other holds
  OZR_ROAD("sparse.mv.symgs_data");
  const T dot = dag->multiply({.lower = whole || is_lower(d),
                               .upper = whole || !is_lower(d),
                               .add = call.beta != T(0),
                               .diag = h.inner->diagonal.diag_values.data(),
                               .x = call.x,
                               .y = call.y});
  if (call.dot) *call.dot = dot;
  return OZR_SPARSE_SUCCESS;
}

template <class T, class I>
int lent_solve(const Request<T, I>&, Handle<T, I>& h, const Call<T>& call) {
  const auto* dag = DagMatrix<T, I>::of(h.inner.get());
  if (!dag || call.descriptor.fill == OZR_SPARSE_FULL) return declined;
  OZR_ROAD("sparse.solve.symgs_data");
  dag->solve(side_of(call.descriptor, call.op), {call.alpha, call.x, h.inner->diagonal.inv_diag.data(), call.y});
  return OZR_SPARSE_SUCCESS;
}

// Repeated entries count as not symmetric.
template <class T, class I>
bool is_symmetric(const Matrix<T, I>& a) {
  const SortedPattern<I> pattern(a);
  const auto has_image = [&](int64_t row, int64_t k) {
    const Range other = pattern.side(Side::lower, a.column(k));
    const I* const end = a.col_index + other.end();
    const I* const image = std::lower_bound<const I*>(a.col_index + other.first, end, row + a.base);
    return image != end && *image == row + a.base && a.values[image - a.col_index] == a.values[k];
  };
  std::atomic<int64_t> surplus{0};  // of the lower side
  std::atomic<bool> mirrored{true};
  run_team(threads_for(a), [&](Team team) {
    const Range mine = rows_by_work(a, team.size, team.rank);
    int64_t more = 0;
    for (int64_t row = mine.first; row < mine.end() && mirrored.load(std::memory_order_relaxed); ++row) {
      const Range upper = pattern.side(Side::upper, row);
      more += pattern.side(Side::lower, row).count - upper.count;
      for (int64_t k = upper.first; k < upper.end(); ++k)
        if (!has_image(row, k) || (k > upper.first && a.column(k) == a.column(k - 1))) mirrored = false;
    }
    surplus += more;
  });
  return mirrored && surplus == 0;
}

template <class T, class I>
bool schedule(Matrix<T, I>& a, bool symmetric, bool wide_vectors) {
  const int threads = ozr_serv_get_max_threads();
  ColorStructure<I> colors;
  if (!construct_color_structure(SortedPattern<I>(a), symmetric, threads, colors)) return false;
  auto dag = DagMatrix<T, I>::build(a, colors, threads, wide_vectors);
  if (!dag) return false;
  dag->symmetric = symmetric;
  a.optimized.symgs_data = std::move(dag);
  return true;
}

template <class T, class I>
int analyse_symgs(Handle<T, I>& h, Request<T, I>& request) {
  const Descriptor d = request.descriptor;
  if (d.type != OZR_SPARSE_SYMMETRIC || request.op != OZR_SPARSE_PLAIN || is_unit(d) || h.rows != h.cols)
    return OZR_SPARSE_NOT_SUPPORTED;
  if (const int status = prepare_diagonal(*h.inner, d)) return status;
  const bool as_stored = d.fill == OZR_SPARSE_FULL;
  if (!as_stored && make_general_form(h, scheduled_form(d)) != OZR_SPARSE_SUCCESS) return OZR_SPARSE_INTERNAL_ERROR;
  Matrix<T, I>& a = *swept_matrix(h, d);
  if (!a.optimized.symgs_data && !schedule(a, !as_stored || is_symmetric(a), h.wide_vectors()))
    return OZR_SPARSE_INTERNAL_ERROR;
  request.procedure = step<T, I>;
  request.lent_product = lent_product<T, I>;
  request.lent_solve = lent_solve<T, I>;
  return OZR_SPARSE_SUCCESS;
}

}  // namespace

OZR_SPARSE_EXPORT_ANALYSIS(csr_symgs, analyse_symgs)

}  // namespace ozr::sparse
