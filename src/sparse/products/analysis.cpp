// The analyses of mv, dotmv and mm: which procedure serves a plan, and what it needs.
#include "core/sparse/analyses.h"
#include "sparse/products/procedures.h"
#include "sparse/products/slices.h"
#include "sparse/utilities.h"

namespace ozr::sparse {
namespace {

// The default procedure multiplies a vector with a transpose by adding its entries to zeros. Where they are far fewer,
// most rows of a transposed copy would be empty.
template <class T, class I>
bool leaves_zeros(const Handle<T, I>& h, const Plan<T, I>& plan) {
  const Purpose& p = plan.purpose;
  const int64_t entries = span(*h.inner);
  return p.op != OZR_SPARSE_PLAIN && p.descriptor.type == OZR_SPARSE_GENERAL && p.kind == OZR_SPARSE_MV &&
         plan.expected_calls != OZR_SPARSE_CALLS_FORCE_ESB && plan.expected_calls != OZR_SPARSE_CALLS_FORCE_DIA &&
         h.cols >= 4 * h.rows && h.cols > 2 * entries && (entries < 8000 || ozr_serv_get_max_threads() == 1);
}

// Rows with gaps are left to the default procedure.
template <class T, class I>
int choose_rows(Handle<T, I>& h, const Purpose& purpose, Means<T, I>& means) {
  const bool on_inner = purpose.op == OZR_SPARSE_PLAIN || purpose.descriptor.type == OZR_SPARSE_SYMMETRIC;
  if (on_inner && !h.inner->without_gaps()) return OZR_SPARSE_NOT_SUPPORTED;
  return choose_matrix(h, purpose, means);
}

// The copy that the plan shall use; none where the rows are better, or without memory. dotmv has no DIA kernel.
template <class T, class I>
Shared<Slices<T>> choose_slices(Handle<T, I>& h, const Plan<T, I>& plan, const Shared<Matrix<T, I>>& matrix) {
  const bool dot = plan.purpose.kind == OZR_SPARSE_DOTMV, force_dia = plan.expected_calls == OZR_SPARSE_CALLS_FORCE_DIA;
  if (h.memory_hint != OZR_SPARSE_ALLOW_COPIES || (dot && force_dia)) return nullptr;
  const Rows<T, I>& a = *matrix;
  auto slices = force_dia                                           ? Slices<T>::measure(a, SliceLayout::dia)
                : plan.expected_calls == OZR_SPARSE_CALLS_FORCE_ESB ? Slices<T>::measure(a, SliceLayout::esb)
                                                                    : Slices<T>::choose(a, !dot);
  if (!slices) return nullptr;
  const auto* const other = h.plans.find([&](const Plan<T, I>& p) {
    return p.means.matrix == matrix && p.means.slices && p.means.slices->layout == slices->layout;
  });
  if (other) return other->means.slices;
  return slices->fill(a) ? std::move(slices) : nullptr;
}

// In single precision such sums would lose half of their digits. The default procedure adds them up in pieces.
template <class T, class I>
bool has_endless_row(const Rows<T, I>& a) {
  constexpr int64_t most = 1 << 16;
  if (sizeof(real_t<T>) > 4 || a.block_size > 1 || span(a) <= most) return false;
  for (int64_t i = 0; i < a.rows; ++i)
    if (a.end(i) - a.first(i) > most) return true;
  return false;
}

// Plans a product with the whole matrix: choose_procedure(means) knows its rows. Where the default is as good, the plan
// stays empty.
template <class T, class I, class Choose>
int analyse_whole(Handle<T, I>& h, Plan<T, I>& plan, Choose choose_procedure) {
  if (!plan.purpose.is_whole()) return OZR_SPARSE_NOT_SUPPORTED;
  Means<T, I> means;
  if (!leaves_zeros(h, plan)) {
    if (const int status = choose_rows(h, plan.purpose, means)) return status;
    if (has_endless_row<T, I>(*means.matrix)) means = {};
    else choose_procedure(means);
  }
  plan.means = std::move(means);
  return OZR_SPARSE_SUCCESS;
}

// Also dotmv. Where a copy in slices can't be made, the rows serve; if these vary, the default procedure is as good for
// real numbers, and on one thread better than a transposed copy with such rows.
template <class T, class I>
int analyse_csr_mv(Handle<T, I>& h, Plan<T, I>& plan) {
  using Procedures = VectorProcedures<T, I>;
  return analyse_whole(h, plan, [&](Means<T, I>& means) {
    means.procedure = Procedures::csr;
    if ((means.slices = choose_slices(h, plan, means.matrix)))
      means.procedure = means.slices->layout == SliceLayout::esb ? Procedures::esb : Procedures::dia;
    else if (means.matrix == h.inner && plan.purpose.kind == OZR_SPARSE_MV && !is_complex<T> &&
             lengths_vary<T, I>(*h.inner))
      means = {};
    else if (means.matrix == h.transposed && has_uneven_rows<T, I>(*means.matrix) &&
             shares_of_rows<T, I>(*means.matrix).count() == 1)
      means = {};
  });
}

template <class T, class I>
int analyse_bsr_mv(Handle<T, I>& h, Plan<T, I>& plan) {
  const Descriptor d = plan.purpose.descriptor;
  const bool triangle = d.type == OZR_SPARSE_BLOCK_TRIANGULAR || (d.type == OZR_SPARSE_TRIANGULAR && !is_unit(d));
  const bool whole = plan.purpose.is_whole() && (d.type == OZR_SPARSE_GENERAL || !h.layout_mismatch);
  if (!whole && !triangle) return OZR_SPARSE_NOT_SUPPORTED;
  Means<T, I> means;
  if (const int status = choose_rows(h, plan.purpose, means)) return status;
  means.procedure = BlockProcedures<T, I>::mv;
  plan.means = std::move(means);
  return OZR_SPARSE_SUCCESS;
}

// Other descriptors take the classic runs, which the default procedure picks at the call.
template <class T, class I>
int analyse_mm(Handle<T, I>& h, Plan<T, I>& plan) {
  return analyse_whole(h, plan, [&](Means<T, I>& means) {
    means.procedure = analysed_mm<T, I>;
    means.uneven = has_uneven_rows<T, I>(*means.matrix);
  });
}

}  // namespace

OZR_SPARSE_EXPORT_ANALYSIS(csr_mv, analyse_csr_mv)
OZR_SPARSE_EXPORT_ANALYSIS(csr_dotmv, analyse_csr_mv)
OZR_SPARSE_EXPORT_ANALYSIS(bsr_mv, analyse_bsr_mv)
OZR_SPARSE_EXPORT_ANALYSIS(csr_mm, analyse_mm)
OZR_SPARSE_EXPORT_ANALYSIS(bsr_mm, analyse_mm)

}  // namespace ozr::sparse
