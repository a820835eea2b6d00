// The entries of the sparse QR: their checks, and the state that they keep on the handle.
#include "core/sparse/handle.h"
#include "sparse/qr/state.h"

namespace ozr::sparse::qr {
namespace {

// Builds the analysis from the pattern alone, though a handle without values is refused. The state
// has the handle's own T, which later casts rely on.
template <class T, class I>
int reorder(Handle<T, I>& h) {
  // The old analysis and factors go first, so each failure below leaves a handle that
  // factorize_entry and solve_entry refuse with OZR_SPARSE_NULL_ADDRESS.
  h.qr_state = nullptr;
  if (h.format != OZR_SPARSE_CSR) return OZR_SPARSE_NOT_SUPPORTED;
  if (!h.has_values()) return OZR_SPARSE_INTERNAL_ERROR;
  const Rows<T, I>& a = *h.inner;
  // Square and tall matrices pass: 5 by 3 is accepted, 3 by 5 is not. A matrix without entries is
  // refused too.
  if (a.rows < a.cols || a.nnz() == 0) return OZR_SPARSE_INVALID_VALUE;

  const Pattern<I> pattern{a.rows, a.cols, 1, a.base, 0, a.row_start, a.row_end, a.col_index};
  auto state = make<State<T, I>>();
  // The order matters: describe_fronts reads the column positions and the tree of fronts, which it
  // does not make itself. The state reaches the handle only when both steps have succeeded.
  if (!state || !order_columns(pattern, state->analysis) || !describe_fronts(pattern, state->analysis))
    return OZR_SPARSE_NO_MEMORY;
  h.qr_state = std::move(state);
  return OZR_SPARSE_SUCCESS;
}

// The caller doesn't say which precision it means, so both are tried and the handle decides.
template <class H>
int reorder_entry(H* a, Descriptor d) {
  if (!a) return OZR_SPARSE_NULL_ADDRESS;
  if (d.type != OZR_SPARSE_GENERAL) return OZR_SPARSE_NOT_SUPPORTED;
  if (auto* const h = typed<double>(a)) return reorder(*h);
  if (auto* const h = typed<float>(a)) return reorder(*h);
  return OZR_SPARSE_INTERNAL_ERROR;
}

// Can be called again after one reorder, with other values for the same pattern. Null values mean
// those of the handle.
template <class T, class I>
int factorize_entry(Opaque<I>* a, const T* values) {
  if (!a || !a->qr_state) return OZR_SPARSE_NULL_ADDRESS;
  const Handle<T, I>* const h = typed<T>(a);
  if (!h) return OZR_SPARSE_NOT_SUPPORTED;
  // Changing the pointer in this copy leaves the handle's matrix as it was. The cast only fits the
  // field's type, as take_row just reads the values.
  Rows<T, I> matrix = *h->inner;
  if (values) matrix.values = const_cast<T*>(values);
  // The cast is unchecked here; it holds because typed<T> succeeded above and reorder made the
  // state with that same T.
  auto& state = *a->qr_state.template as<State<T, I>>();
  // A failed run overwrites an earlier true, so solve_entry won't use factors that are only partly
  // filled.
  state.factored = factorize(matrix, state.analysis, a->qr_pivoting, state.factors);
  return state.factored ? OZR_SPARSE_SUCCESS : OZR_SPARSE_NO_MEMORY;
}

template <class T, class I>
struct SolveCall {
  int op;
  Opaque<I>* a;
  int layout;
  I columns;
  T* x;
  I ldx;
  const T* b;
  I ldb;

  // Looks at nothing inside the handle, so it can run before any state is touched. Null pointers
  // are reported before bad sizes, and those before unsupported requests.
  int check() const {
    if (!a || !x || !b) return OZR_SPARSE_NULL_ADDRESS;
    if (ldx < 0 || ldb < 0 || columns < 1) return OZR_SPARSE_INVALID_VALUE;
    // By rows, neighbours in x lie ldx apart, so ldx = 2 is refused while 0 and 1 pass. By columns
    // a vector is contiguous whatever ldx is, so the number of columns decides.
    const bool no_single_vector =
        layout == OZR_SPARSE_BY_ROWS ? ldx > 1 : layout == OZR_SPARSE_BY_COLUMNS && columns > 1;
    return op != OZR_SPARSE_PLAIN || no_single_vector ? OZR_SPARSE_NOT_SUPPORTED : OZR_SPARSE_SUCCESS;
  }
};

template <class T, class I>
int solve_entry(SolveKind kind, const SolveCall<T, I>& call) {
  if (const int status = call.check()) return status;
  if (!call.a->qr_state) return OZR_SPARSE_NULL_ADDRESS;
  if (!typed<T>(call.a)) return OZR_SPARSE_NOT_SUPPORTED;
  const auto& state = *call.a->qr_state.template as<State<T, I>>();
  if (!state.factored) return OZR_SPARSE_NULL_ADDRESS;
  // A zero pivot rules out solving with R, but qmult is let through. The flag is set only by a
  // factorization without pivoting.
  if (state.factors.singular && kind != SolveKind::qmult) return OZR_SPARSE_INVALID_VALUE;
  return solve(state.analysis, state.factors, kind, call.b, call.x) ? OZR_SPARSE_SUCCESS : OZR_SPARSE_NO_MEMORY;
}

template <class T, class I>
int all_phases(Descriptor d, const SolveCall<T, I>& call) {
  using OtherPrecision = std::conditional_t<std::is_same_v<T, float>, double, float>;
  // Must come before reorder_entry, which discards the earlier state: a call with bad arguments
  // then leaves the old factors usable.
  if (const int status = call.check()) return status;
  if (typed<OtherPrecision>(call.a)) return OZR_SPARSE_NOT_SUPPORTED;  // before its factors are lost
  if (const int status = reorder_entry(call.a, d)) return status;
  if (const int status = factorize_entry<T, I>(call.a, nullptr)) return status;
  return solve_entry(SolveKind::solve, call);
}

}  // namespace

// clang-format off
#define VECTORS(T, I) int32_t layout, I columns, T* x, I ldx, const T* b, I ldb
// Takes its names from the parameters of the function around it. Their order must follow the
// fields of SolveCall, which has x before b.
#define CALL(T, I) SolveCall<T, I>{op, a, layout, columns, x, ldx, b, ldb}
// The unnamed pointer of the solve entry is ignored, because solving needs only the stored
// factors.
#define EXPORT(w, p, T, I)                                                                                         \
  extern "C" OZR_API int32_t ozr_sparse_##p##_qr_factorize_##w(Opaque<I>* a, const T* values) {                    \
    return factorize_entry<T, I>(a, values);                                                                       \
  }                                                                                                                \
  extern "C" OZR_API int32_t ozr_sparse_##p##_qr_solve_##w(int32_t op, Opaque<I>* a, const T*, VECTORS(T, I)) {    \
    return solve_entry(SolveKind::solve, CALL(T, I));                                                              \
  }                                                                                                                \
  extern "C" OZR_API int32_t ozr_sparse_##p##_qr_qmult_##w(int32_t op, Opaque<I>* a, VECTORS(T, I)) {              \
    return solve_entry(SolveKind::qmult, CALL(T, I));                                                              \
  }                                                                                                                \
  extern "C" OZR_API int32_t ozr_sparse_##p##_qr_rsolve_##w(int32_t op, Opaque<I>* a, VECTORS(T, I)) {             \
    return solve_entry(SolveKind::rsolve, CALL(T, I));                                                             \
  }                                                                                                                \
  extern "C" OZR_API int32_t ozr_sparse_##p##_qr_##w(int32_t op, Opaque<I>* a, Descriptor d, VECTORS(T, I)) {      \
    return all_phases(d, CALL(T, I));                                                                              \
  }
OZR_FOR_QR(EXPORT)

#define EXPORT_REORDER(w, I) OZR_EXPORT(int32_t, ozr_sparse_qr_reorder_##w, reorder_entry, Opaque<I>*, Descriptor)
OZR_FOR_WIDTHS(EXPORT_REORDER)
// clang-format on

}  // namespace ozr::sparse::qr
