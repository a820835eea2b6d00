// Requests wait on their handle until optimize hands each to the analysis of its format and kind.
#include "core/sparse/analyses.h"

#define DECLARE(w, name, format, kind) OZR_SPARSE_ANALYSIS(name, w);
#define DECLARE_TRSV(w, name, format, kind) OZR_SPARSE_TRSV_ANALYSIS(name, w);
OZR_SPARSE_ANALYSES(DECLARE, DECLARE_TRSV, i4)
OZR_SPARSE_ANALYSES(DECLARE, DECLARE_TRSV, i8)

namespace ozr::sparse {
namespace {

template <class I>
struct Analysis {
  int format, kind;
  int32_t (*plain)(Opaque<I>*, Record*);
  int32_t (*with_options)(Opaque<I>*, Record*, TrsvAnalysisOptions*);
};
template <class I>
struct Threaded;

// clang-format off
#define ROW(w, name, format, kind) {OZR_SPARSE_##format, OZR_SPARSE_##kind, ozr_sparse_optimize_##name##_##w, nullptr},
#define TRSV_ROW(w, name, format, kind) {OZR_SPARSE_##format, OZR_SPARSE_##kind, nullptr, ozr_sparse_optimize_##name##_##w},
#define TABLE(w, I)                                                                     \
  template <>                                                                           \
  struct Threaded<I> {                                                                  \
    static inline const Analysis<I> analyses[] = {OZR_SPARSE_ANALYSES(ROW, TRSV_ROW, w)}; \
    static constexpr auto transpose = ozr_sparse_transposeMatrix_##w;                   \
  };
OZR_FOR_WIDTHS(TABLE)
// clang-format on

template <class T, class I>
int analyse(Handle<T, I>& h, Request<T, I>& request) {
  const Descriptor d = request.descriptor;
  const bool no_triangle = request.kind == OZR_SPARSE_TRSV && !is_diagonal(d) && d.fill == OZR_SPARSE_FULL;
  if (no_triangle || !h.has_values()) return OZR_SPARSE_NOT_SUPPORTED;
  for (const Analysis<I>& analysis : Threaded<I>::analyses) {
    if (analysis.format != h.format || analysis.kind != request.kind) continue;
    if (request.op != OZR_SPARSE_PLAIN)
      if (const int status = Threaded<I>::transpose(&h, request.op)) return status;
    return analysis.plain ? analysis.plain(&h, &request)
                          : analysis.with_options(&h, &request, &h.trsv_analysis_options);
  }
  return OZR_SPARSE_NOT_SUPPORTED;
}

template <class T, class I>
int optimize(Handle<T, I>& h) {
  int first_failure = OZR_SPARSE_SUCCESS;
  while (Owned<Request<T, I>> request = h.waiting.pop()) {
    const int status = analyse(h, *request), kind = request->kind;
    if (status == OZR_SPARSE_SUCCESS && request->procedure) h.lists[kind].append(std::move(request));
    if (status != OZR_SPARSE_NOT_SUPPORTED && !first_failure) first_failure = status;
  }
  return first_failure;
}

template <class T, class I>
int add_request(Handle<T, I>& h, int kind, int op, Descriptor d, int layout, int64_t calls) {
  if (kind < 0 || kind >= kinds || !valid_operation(op) || !valid(d) || calls < 0) return OZR_SPARSE_INVALID_VALUE;
  const bool has_layout = kind == OZR_SPARSE_MM || kind == OZR_SPARSE_TRSM;
  if (has_layout && !valid_layout(layout)) return OZR_SPARSE_INVALID_VALUE;
  auto request = make<Request<T, I>>();
  if (!request) return OZR_SPARSE_NO_MEMORY;
  request->kind = kind;
  request->op = op;
  request->descriptor = d;
  if (has_layout) request->layout = layout;
  request->expected_calls = calls;
  h.waiting.append(std::move(request));
  return OZR_SPARSE_SUCCESS;
}

int set_memory_hint(Head* a, int hint) {
  if (!a) return OZR_SPARSE_NULL_ADDRESS;
  if (hint != OZR_SPARSE_SAVE_MEMORY && hint != OZR_SPARSE_ALLOW_COPIES) return OZR_SPARSE_INVALID_VALUE;
  a->memory_hint = hint;
  return OZR_SPARSE_SUCCESS;
}

int set_qr_hint(Head* a, int hint) {
  if (!a) return OZR_SPARSE_NULL_ADDRESS;
  if (hint != OZR_SPARSE_QR_KEEP_COLUMNS && hint != OZR_SPARSE_QR_DROP_COLUMNS) return OZR_SPARSE_INVALID_VALUE;
  a->qr_pivoting = hint == OZR_SPARSE_QR_DROP_COLUMNS;
  return OZR_SPARSE_SUCCESS;
}

}  // namespace

// clang-format off
#define EXPORT(w, I)                                                                                                   \
  extern "C" OZR_API int32_t ozr_sparse_request_##w(Opaque<I>* a, int32_t kind, int32_t op, Descriptor d, int32_t layout,      \
                                            I calls) {                                                                 \
    return visit(a, [&](auto& h) { return add_request(h, kind, op, d, layout, calls); });                              \
  }                                                                                                                    \
  extern "C" OZR_API int32_t ozr_sparse_set_mv_hint_##w(Opaque<I>* a, int32_t op, Descriptor d, I calls) {             \
    return ozr_sparse_request_##w(a, OZR_SPARSE_MV, op, d, 0, calls);                                                  \
  }                                                                                                                    \
  extern "C" OZR_API int32_t ozr_sparse_set_mm_hint_##w(Opaque<I>* a, int32_t op, Descriptor d, int32_t layout, I columns,     \
                                                I calls) {                                                             \
    if (a && columns < 0) return OZR_SPARSE_INVALID_VALUE;                                                             \
    return ozr_sparse_request_##w(a, OZR_SPARSE_MM, op, d, layout, calls);                                             \
  }                                                                                                                    \
  extern "C" OZR_API int32_t ozr_sparse_set_memory_hint_##w(Opaque<I>* a, int32_t hint) { return set_memory_hint(a, hint); }   \
  extern "C" OZR_API int32_t ozr_sparse_set_qr_hint_##w(Opaque<I>* a, int32_t hint) { return set_qr_hint(a, hint); }   \
  extern "C" OZR_API int32_t ozr_sparse_optimize_##w(Opaque<I>* a) { return visit(a, [](auto& h) { return optimize(h); }); }
OZR_FOR_WIDTHS(EXPORT)
// clang-format on

}  // namespace ozr::sparse
