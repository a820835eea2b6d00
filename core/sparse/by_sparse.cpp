// The user's products with a sparse result: they check, call a threaded driver, and keep the result's handle from one
// stage to the next.
#include "core/sparse/by_sparse.h"

namespace ozr::sparse {
namespace {

bool valid_stage(int stage, int last = OZR_SPARSE_STAGE_PATTERN_AFTER_COUNT) {
  return stage >= OZR_SPARSE_STAGE_ALL && stage <= last;
}

// Lends the arrays of c that a stage goes on with to run(the four arguments of a result), and takes back what is left.
template <class T, class I, class Run>
int run_stage(int stage, Matrix<T, I>& c, Run run) {
  if (stage != OZR_SPARSE_STAGE_FINISH) c.drop_entries();
  T* values = c.own_values.hand_over();
  I *index = c.own_index.hand_over(), *start = c.own_start.hand_over();
  const int status = run(std::tuple(c.base, &values, &index, &start));
  c.own_values = Array<T>(values);
  c.own_index = Array<I>(index);
  c.own_start = Array<I>(start);
  c.use_own_arrays();
  return status;
}

// Of a result. Other calls refuse blocks whose layout doesn't go with the base.
template <class T, class I>
int base_of(const Handle<T, I>& a, int layout) {
  return a.format == OZR_SPARSE_BSR ? layout : a.base;
}

template <class T, class I>
struct Job {
  int stage, format;
  Rows<T, I> shape;  // of the result
  Opaque<I>** out;

  // A later stage needs the result of an earlier one.
  int check(const Opaque<I>* a, const Opaque<I>* b) const {
    if (counts_rows(stage)) return OZR_SPARSE_SUCCESS;
    if (!*out) return OZR_SPARSE_NULL_ADDRESS;
    const Handle<T, I>* const h = typed<T>(*out);
    if (!h || h->format != format || h->block_size != shape.block_size) return OZR_SPARSE_NOT_SUPPORTED;
    const Matrix<T, I>& c = *h->inner;
    const bool fits = h != a && h != b && c.owns_arrays() && c.rows == shape.rows && c.cols == shape.cols &&
                      c.base == shape.base && c.block_layout == shape.block_layout;
    return fits ? OZR_SPARSE_SUCCESS : OZR_SPARSE_INVALID_VALUE;
  }

  template <class Run>
  int run(Run driver) const {
    if (!counts_rows(stage)) {
      Handle<T, I>& h = *typed<T>(*out);
      h.forget_copies();
      h.qr_state = nullptr;
      return run_stage(stage, *h.inner, driver);
    }
    auto c = make<Matrix<T, I>>();
    if (!c) return OZR_SPARSE_NO_MEMORY;
    static_cast<Rows<T, I>&>(*c) = shape;
    if (const int status = run_stage(stage, *c, driver)) return status;
    return publish(make_handle(format, std::move(c)), out);
  }
};

template <class T, class I>
int multiply(int stage, Handle<T, I>& ha, Opaque<I>* second, Opaque<I>** out) {
  using Drivers = ProductDrivers<T, I>;
  if (!second || !out) return OZR_SPARSE_NULL_ADDRESS;
  if (!valid_stage(stage)) return OZR_SPARSE_INVALID_VALUE;
  if (!go_together(&ha, typed<T>(second))) return OZR_SPARSE_NOT_SUPPORTED;
  const Rows<T, I>&a = *ha.inner, &b = *typed<T>(second)->inner;
  if (a.cols != b.rows) return OZR_SPARSE_INVALID_VALUE;
  const int layout = a.block_layout & b.block_layout;
  const Job<T, I> job{stage, ha.format, {a.rows, b.cols, a.block_size, base_of(ha, layout), layout}, out};
  if (const int status = job.check(&ha, second)) return status;
  return job.run([&](auto c) {
    return drive(ha.format, Drivers::csr_spmm, Drivers::bsr_spmm,
                 std::tuple_cat(std::tuple(a.rows, b.cols), arguments_of(a), arguments_of(b), c, std::tuple(stage)),
                 a.block_layout, b.block_layout, a.block_size);
  });
}

// What the drivers of syrk and sypr begin with.
template <class T, class I>
auto both_factors(int stage, int op, const Handle<T, I>& h) {
  return std::tuple_cat(std::tuple(stage, op, h.rows, h.cols), arguments_of(*h.inner),
                        arguments_of(applied(h, OZR_SPARSE_CONJUGATE_TRANSPOSE)));
}

template <class T, class I>
int syrk(int stage, int op, Handle<T, I>& h, Opaque<I>** out) {
  using Drivers = ProductDrivers<T, I>;
  if (!out) return OZR_SPARSE_NULL_ADDRESS;
  if (!valid_stage(stage, OZR_SPARSE_STAGE_FINISH) || !valid_operation(op)) return OZR_SPARSE_INVALID_VALUE;
  if (!go_together(&h, &h)) return OZR_SPARSE_NOT_SUPPORTED;
  const int64_t order = h.rows_of(op) / h.block_size;
  const int layout = h.inner->block_layout;
  const Job<T, I> job{stage, h.format, {order, order, h.block_size, base_of(h, layout), layout}, out};
  if (const int status = job.check(&h, &h)) return status;
  if (const int status = Drivers::prepare_factors(&h, op != OZR_SPARSE_PLAIN)) return status;
  if (stage == OZR_SPARSE_STAGE_FINISH) typed<T>(*out)->inner->drop_entries();  // this driver always makes new ones
  return job.run([&](auto c) {
    return drive(h.format, Drivers::csr_syrk, Drivers::bsr_syrk, std::tuple_cat(both_factors(stage, op, h), c), layout,
                 h.block_size);
  });
}

template <class T, class I>
int sypr(int stage, int op, Handle<T, I>& h, Descriptor db, Opaque<I>* b, Opaque<I>** out) {
  using Drivers = ProductDrivers<T, I>;
  if (!b || !out) return OZR_SPARSE_NULL_ADDRESS;
  if (!valid_stage(stage) || !valid_operation(op) || !valid(db)) return OZR_SPARSE_INVALID_VALUE;
  if (!go_together(&h, typed<T>(b))) return OZR_SPARSE_NOT_SUPPORTED;
  if (b->rows != b->cols || b->rows * b->block_size != h.cols_of(op)) return OZR_SPARSE_INVALID_VALUE;
  if (const int status = check_middle(db)) return status;
  const int64_t order = h.rows_of(op) / h.block_size;
  const int a_layout = h.inner->block_layout, b_layout = typed<T>(b)->inner->block_layout, layout = a_layout & b_layout;
  const Job<T, I> job{stage, h.format, {order, order, h.block_size, base_of(h, layout), layout}, out};
  if (const int status = job.check(&h, b)) return status;
  // The driver sorts B, which must not move the arrays of A while it holds them.
  if (const int status = Drivers::prepare_factors(&h, b == &h)) return status;
  return job.run([&](auto c) {
    return drive(h.format, Drivers::csr_sypr, Drivers::bsr_sypr,
                 std::tuple_cat(both_factors(stage, op, h), std::tuple(&db, b), c), a_layout, b_layout, h.block_size);
  });
}

}  // namespace

// clang-format off
#define EXPORT(w, I)                                                                                                \
  extern "C" OZR_API int32_t ozr_sparse_multiply_##w(int32_t stage, Opaque<I>* a, Opaque<I>* b, Opaque<I>** c) {    \
    return visit(a, [&](auto& h) { return multiply(stage, h, b, c); });                                             \
  }                                                                                                                 \
  extern "C" OZR_API int32_t ozr_sparse_syrk_##w(int32_t stage, int32_t op, Opaque<I>* a, Opaque<I>** c) {          \
    return visit(a, [&](auto& h) { return syrk(stage, op, h, c); });                                                \
  }                                                                                                                 \
  extern "C" OZR_API int32_t ozr_sparse_sypr_##w(int32_t stage, int32_t op, Opaque<I>* a, Descriptor db,            \
                                                 Opaque<I>* b, Opaque<I>** c) {                                     \
    return visit(a, [&](auto& h) { return sypr(stage, op, h, db, b, c); });                                         \
  }
OZR_FOR_WIDTHS(EXPORT)
// clang-format on

}  // namespace ozr::sparse
