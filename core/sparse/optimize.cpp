// Requests leave plans on their handle. optimize has each made by the analysis of its format and kind, and made anew
// when the expected calls, the allowed threads or the memory hint have changed.
#include "core/sparse/analyses.h"
#include "ozr/serv.h"

// Turns announced calls into plans and keeps these up to date. A request only files a purpose and
// a number of calls on the handle; no analysis runs before optimize, which walks the plans, skips
// those whose setting still holds and hands the others to the table of analyses for their index
// width. The hint setters change fields of the handle alone, so a new hint shows its effect in a
// later optimize. One list of analyses yields both the declarations and the tables, so the two
// cannot drift apart.
#define DECLARE(w, name, format, kind, ...) OZR_SPARSE_ANALYSIS(name, w, __VA_ARGS__);
OZR_SPARSE_ANALYSES(DECLARE, i4)
OZR_SPARSE_ANALYSES(DECLARE, i8)

namespace ozr::sparse {
namespace {

// A row of the table. The lambdas in ROW bring all analyses to this one signature, and pass a null
// pointer to those that take a further argument.
template <class I>
struct Analysis {
  int format, kind;
  int32_t (*run)(Opaque<I>*, Record*);
};
// Leads from the index type to the functions of its width, so that the templates below need no
// suffix.
template <class I>
struct Threaded;

// clang-format off
#define ROW(w, name, format, kind, ...)                                        \
  {OZR_SPARSE_##format, OZR_SPARSE_##kind, [](ozr_sparse_matrix_##w* a, Record* plan) { \
    return ozr_sparse_optimize_##name##_##w(a, plan __VA_OPT__(, nullptr));    \
  }},
#define TABLE(w, I)                                                            \
  template <>                                                                  \
  struct Threaded<I> {                                                         \
    static inline const Analysis<I> analyses[] = {OZR_SPARSE_ANALYSES(ROW, w)}; \
    static constexpr auto follow_values = ozr_sparse_follow_values_##w;        \
    static constexpr auto settle_copies = ozr_sparse_settle_copies_##w;        \
  };
OZR_FOR_WIDTHS(TABLE)
// clang-format on

template <class T, class I>
int analyse(Handle<T, I>& h, Plan<T, I>& plan) {
  // A mere pattern has nothing to multiply or solve with, so its plans are dropped like
  // unsupported ones.
  if (!h.has_values()) return OZR_SPARSE_NOT_SUPPORTED;
  for (const Analysis<I>& analysis : Threaded<I>::analyses)
    if (analysis.format == h.format && analysis.kind == plan.purpose.kind) return analysis.run(&h, &plan);
  return OZR_SPARSE_NOT_SUPPORTED;
}

template <class T, class I>
int optimize(Handle<T, I>& h) {
  // Comes before any plan is looked at; if it fails, all plans stay as they are.
  if (const int status = Threaded<I>::follow_values(&h)) return status;
  int first_failure = OZR_SPARSE_SUCCESS;
  h.plans.keep_if([&](Plan<T, I>& plan) {
    // A new or forgotten plan has -1 calls in made_for. Requests refuse negative counts, so it
    // never equals this and is always analysed.
    const typename Plan<T, I>::Setting now{plan.expected_calls, ozr_serv_get_max_threads(), h.memory_hint};
    if (plan.made_for == now) return true;
    const int status = analyse(h, plan);
    if (status == OZR_SPARSE_SUCCESS) plan.made_for = now;
    // An unsupported plan goes without a word, since the default procedure serves its calls. Of
    // real failures the first is reported, but the plans after it still get their turn.
    if (status != OZR_SPARSE_NOT_SUPPORTED && !first_failure) first_failure = status;
    return status == OZR_SPARSE_SUCCESS || status == OZR_SPARSE_NO_MEMORY;  // next time there may be some
  });
  // Runs after the last analysis, even if some have failed.
  Threaded<I>::settle_copies(&h);
  return first_failure;
}

template <class T, class I>
int add_request(Handle<T, I>& h, int kind, int op, Descriptor d, int layout, int64_t calls) {
  if (kind < 0 || kind >= kinds || !valid_operation(op) || !valid(d) || calls < 0) return OZR_SPARSE_INVALID_VALUE;
  // Other kinds ignore the layout: Purpose::of leaves it at its default, and the mv hint passes 0.
  if ((kind == OZR_SPARSE_MM || kind == OZR_SPARSE_TRSM) && !valid_layout(layout)) return OZR_SPARSE_INVALID_VALUE;
  const auto purpose = Purpose::of<T>(kind, {.op = op, .descriptor = d, .layout = layout});
  // Equal, not merely covered: a block plan with a non-unit diagonal also serves unit calls, yet a
  // request for these gets its own plan. The reference is to the link itself, so filling an empty
  // one appends to the list.
  auto& plan = h.plans.place([&](const Plan<T, I>& p) { return p.purpose.equals(purpose); });
  if (!plan) plan = make<Plan<T, I>>();
  if (!plan) return OZR_SPARSE_NO_MEMORY;
  plan->purpose = purpose;
  // Replaces the older number, not added to it: 100 and then 10 leaves 10, and a plan made for 100
  // is made anew.
  plan->expected_calls = calls;
  return OZR_SPARSE_SUCCESS;
}

int set_memory_hint(Head* a, int hint) {
  if (!a) return OZR_SPARSE_NULL_ADDRESS;
  if (hint != OZR_SPARSE_SAVE_MEMORY && hint != OZR_SPARSE_ALLOW_COPIES) return OZR_SPARSE_INVALID_VALUE;
  // Part of a plan's setting: a changed hint makes the next optimize renew the plans, but one
  // changed back before then costs nothing.
  a->memory_hint = hint;
  return OZR_SPARSE_SUCCESS;
}

int set_qr_hint(Head* a, int hint) {
  if (!a) return OZR_SPARSE_NULL_ADDRESS;
  if (hint != OZR_SPARSE_QR_KEEP_COLUMNS && hint != OZR_SPARSE_QR_DROP_COLUMNS) return OZR_SPARSE_INVALID_VALUE;
  // Not part of the setting, so this alone renews no plan.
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
// The mm hint checks its columns but does not store them: one plan serves any number. It leaves a
// null handle to visit.
OZR_FOR_WIDTHS(EXPORT)
// clang-format on

}  // namespace ozr::sparse
