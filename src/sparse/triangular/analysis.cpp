// The analyses of triangular solves: which procedure serves a request, and what it needs.
#include "core/sparse/analyses.h"
#include "sparse/triangular/dag.h"
#include "sparse/triangular/levels.h"
#include "sparse/triangular/solves.h"

namespace ozr::sparse {
namespace {

constexpr int least_calls = 4;  // that pay for a schedule
constexpr int least_rows_a_color = 4;

bool is_solvable(const Head& h, Descriptor d) { return h.rows == h.cols && d.type != OZR_SPARSE_GENERAL; }

template <class T, class I>
int install(Request<T, I>& request, Matrix<T, I>& a, typename Request<T, I>::Procedure procedure) {
  const int status = prepare_diagonal(a, request.descriptor);
  if (status == OZR_SPARSE_SUCCESS) request.procedure = procedure;
  return status;
}

// Leaves a schedule on the general form of the triangle, unless its colours offer nothing to share. False without
// memory.
template <class T, class I>
bool try_schedule(Handle<T, I>& h, Mirror form, int threads) {
  if (make_general_form(h, form) != OZR_SPARSE_SUCCESS) return false;
  Matrix<T, I>& a = *general_form(h, form);
  ColorStructure<I> colors;
  if (!construct_color_structure(SortedPattern<I>(a), true, threads, colors)) return false;
  if (colors.ncolors <= 1 || a.rows / least_rows_a_color < colors.ncolors) return true;
  a.optimized.symgs_data = DagMatrix<T, I>::build(a, colors, threads, h.wide_vectors());
  return static_cast<bool>(a.optimized.symgs_data);
}

template <class T, class I>
int analyse_csr_trsv(Handle<T, I>& h, Request<T, I>& request, TrsvAnalysisOptions&) {
  const Descriptor d = request.descriptor;
  if (!is_solvable(h, d) || d.fill == OZR_SPARSE_FULL) return OZR_SPARSE_NOT_SUPPORTED;
  const bool conjugated = request.op == OZR_SPARSE_CONJUGATE_TRANSPOSE;
  if (is_diagonal(d))
    return install(request, matrix_of(h, request.op), conjugated && !is_complex<T> ? nullptr : Solves<T, I>::diagonal);
  if (conjugated) return make_sorted(*h.inner);

  const Mirror form = scheduled_form(d);
  const auto scheduled = [&] { return DagMatrix<T, I>::of(general_form(h, form).get()) != nullptr; };
  const int threads = ozr_serv_get_max_threads();
  if (!scheduled() && threads > 1 && h.memory_hint != OZR_SPARSE_SAVE_MEMORY && request.expected_calls >= least_calls) {
    if (const int status = prepare_diagonal(*h.inner, d)) return status;
    if (!try_schedule(h, form, threads)) return OZR_SPARSE_INTERNAL_ERROR;
  }
  return scheduled() ? install(request, *h.inner, Solves<T, I>::by_schedule)
                     : install(request, matrix_of(h, request.op), Solves<T, I>::sequential);
}

template <class T, class I>
int analyse_bsr_trsv(Handle<T, I>& h, Request<T, I>& request, TrsvAnalysisOptions&) {
  const Descriptor d = request.descriptor;
  if (!is_solvable(h, d)) return OZR_SPARSE_NOT_SUPPORTED;
  if (ozr_serv_get_max_threads() <= 1 || request.op == OZR_SPARSE_CONJUGATE_TRANSPOSE) return make_sorted(*h.inner);
  Matrix<T, I>& a = matrix_of(h, request.op);
  if (is_diagonal(d)) return install(request, a, Solves<T, I>::diagonal);

  if (const int status = prepare_diagonal(a, d)) return status;
  const Side side = side_of(d, request.op);
  if (Slot& slot = level_slot(a, side); !slot) {
    auto levels = make<LevelSets<I>>();
    if (!levels || !levels->build(SortedPattern<I>(a), side)) return OZR_SPARSE_NO_MEMORY;
    slot = std::move(levels);
  }
  request.procedure = Solves<T, I>::by_levels;
  return OZR_SPARSE_SUCCESS;
}

// Of other types the diagonal is only tested.
template <class T, class I>
int analyse_bsr_trsm(Handle<T, I>& h, Request<T, I>& request) {
  if (!is_solvable(h, request.descriptor)) return OZR_SPARSE_NOT_SUPPORTED;
  if (request.op == OZR_SPARSE_CONJUGATE_TRANSPOSE) return make_sorted(*h.inner);
  const bool served = request.descriptor.type == OZR_SPARSE_BLOCK_DIAGONAL && request.layout == OZR_SPARSE_BY_COLUMNS;
  return install(request, matrix_of(h, request.op), served ? Solves<T, I>::diagonal : nullptr);
}

}  // namespace

OZR_SPARSE_EXPORT_TRSV_ANALYSIS(csr_trsv, analyse_csr_trsv)
OZR_SPARSE_EXPORT_TRSV_ANALYSIS(bsr_trsv, analyse_bsr_trsv)
OZR_SPARSE_EXPORT_ANALYSIS(bsr_trsm, analyse_bsr_trsm)

}  // namespace ozr::sparse
