// The user's products with a sparse result: they check, call a threaded step, and keep the result's handle from one
// stage to the next.
#include "core/sparse/by_sparse.h"

namespace ozr::sparse {
namespace {

// Takes the codes from ALL up to `last` as one run. syrk ends it at FINISH, as make_square has no
// patterns.
bool valid_stage(int stage, int last = OZR_SPARSE_STAGE_PATTERN_AFTER_COUNT) {
  return stage >= OZR_SPARSE_STAGE_ALL && stage <= last;
}

// Of a result. Other calls refuse blocks whose layout doesn't go with the base.
template <class T, class I>
int base_of(const Handle<T, I>& a, int layout) {
  // For BSR the result's base is its layout, so the two agree and make_handle leaves
  // layout_mismatch false. A CSR result takes the base of the first operand, even where the second
  // has another.
  return a.format == OZR_SPARSE_BSR ? layout : a.base;
}

// One call's result. The callers fill `shape` with sizes, base and layout but no arrays, and must
// call check() before run(), which dereferences *out without testing it.
template <class T, class I>
struct Job {
  int stage, format;
  Rows<T, I> shape;  // of the result
  Opaque<I>** out;

  // A later stage needs the result of an earlier one.
  int check(const Opaque<I>* a, const Opaque<I>* b) const {
    // These stages make a new handle, so what *out holds beforehand is not read and may be
    // uninitialized.
    if (counts_rows(stage)) return OZR_SPARSE_SUCCESS;
    if (!*out) return OZR_SPARSE_NULL_ADDRESS;
    const Handle<T, I>* const h = typed<T>(*out);
    // typed() gives null when the earlier result has another element type than this call's
    // operands.
    if (!h || h->format != format || h->block_size != shape.block_size) return OZR_SPARSE_NOT_SUPPORTED;
    const Matrix<T, I>& c = *h->inner;
    // The result may not be an operand, because run() drops its copies and rewrites its matrix
    // while the step still reads a and b. It must also own its arrays, and have the very shape
    // that this call's operands lead to.
    const bool fits = h != a && h != b && c.owns_arrays() && c.rows == shape.rows && c.cols == shape.cols &&
                      c.base == shape.base && c.block_layout == shape.block_layout;
    return fits ? OZR_SPARSE_SUCCESS : OZR_SPARSE_INVALID_VALUE;
  }

  // step(c) is one of the threaded steps.
  template <class Step>
  int run(Step step) const {
    if (!counts_rows(stage)) {
      Handle<T, I>& h = *typed<T>(*out);
      // Plans and other forms made of the old result go before the step changes it, so none
      // outlive it even if the step fails. forget_copies leaves qr_state alone, hence the next
      // line.
      h.forget_copies();
      h.qr_state = nullptr;
      return step(*h.inner);
    }
    auto c = make<Matrix<T, I>>();
    if (!c) return OZR_SPARSE_NO_MEMORY;
    static_cast<Rows<T, I>&>(*c) = shape;
    // On failure the new matrix is freed here and *out keeps its old value.
    if (const int status = step(*c)) return status;
    return publish(make_handle(format, std::move(c)), out);
  }
};

template <class T, class I>
int multiply(int stage, Handle<T, I>& ha, Opaque<I>* second, Opaque<I>** out) {
  if (!second || !out) return OZR_SPARSE_NULL_ADDRESS;
  if (!valid_stage(stage)) return OZR_SPARSE_INVALID_VALUE;
  // Comes before the operands are read: it refuses a second operand of another element type, for
  // which typed() is null, and COO, which has no inner matrix.
  if (!go_together(&ha, typed<T>(second))) return OZR_SPARSE_NOT_SUPPORTED;
  const Rows<T, I>&a = *ha.inner, &b = *typed<T>(second)->inner;
  // Both sides count blocks, which is enough because go_together has found the block sizes equal.
  // With A of 2 x 3 blocks and B of 3 x 4, C gets 2 x 4.
  if (a.cols != b.rows) return OZR_SPARSE_INVALID_VALUE;
  // Layouts are 0 or 1, so the result has layout 1 only if both operands do; a mixed pair gives 0.
  const int layout = a.block_layout & b.block_layout;
  const Job<T, I> job{stage, ha.format, {a.rows, b.cols, a.block_size, base_of(ha, layout), layout}, out};
  if (const int status = job.check(&ha, second)) return status;
  return job.run([&](Matrix<T, I>& c) { return make_product(stage, a, b, c); });
}

// X and X^H, where X is A for op PLAIN, else A^H.
template <class T, class I>
std::pair<Rows<T, I>, Rows<T, I>> factors_of(const Rows<T, I>& a, const Rows<T, I>& adjoint, int op) {
  return op == OZR_SPARSE_PLAIN ? std::pair(a, adjoint) : std::pair(adjoint, a);
}

template <class T, class I>
int syrk(int stage, int op, Handle<T, I>& h, Opaque<I>** out) {
  if (!out) return OZR_SPARSE_NULL_ADDRESS;
  if (!valid_stage(stage, OZR_SPARSE_STAGE_FINISH) || !valid_operation(op)) return OZR_SPARSE_INVALID_VALUE;
  if (!go_together(&h, &h)) return OZR_SPARSE_NOT_SUPPORTED;
  // rows_of counts elements, the shape counts blocks. For 6 x 4 blocks of size 2, PLAIN gives 12 /
  // 2 = 6, the other operations 8 / 2 = 4.
  const int64_t order = h.rows_of(op) / h.block_size;
  const int layout = h.inner->block_layout;
  const Job<T, I> job{stage, h.format, {order, order, h.block_size, base_of(h, layout), layout}, out};
  if (const int status = job.check(&h, &h)) return status;
  Matrix<T, I> a(h.arrays());  // may be sorted
  // make_square needs sorted rows in its second factor. For PLAIN that is the adjoint; otherwise
  // it is A itself, which is then sorted through the local `a`, so the handle's own matrix stays
  // as it is.
  const auto turned = adjoint_of(a, op != OZR_SPARSE_PLAIN);
  if (!turned) return OZR_SPARSE_NO_MEMORY;
  // Must follow adjoint_of, which can move `a` to private arrays. The factors only point into `a`
  // and `turned`, so both have to live until run() returns.
  const auto [x, adjoint] = factors_of<T, I>(a, *turned, op);
  return job.run([&, &x = x, &adjoint = adjoint](Matrix<T, I>& c) { return make_square(stage, x, adjoint, c); });
}

template <class T, class I>
int sypr(int stage, int op, Handle<T, I>& h, Descriptor db, Opaque<I>* b, Opaque<I>** out) {
  if (!b || !out) return OZR_SPARSE_NULL_ADDRESS;
  if (!valid_stage(stage) || !valid_operation(op) || !valid(db)) return OZR_SPARSE_INVALID_VALUE;
  if (!go_together(&h, typed<T>(b))) return OZR_SPARSE_NOT_SUPPORTED;
  // The sizes of b are in blocks and cols_of is in elements. For 6 x 4 blocks of size 2 and PLAIN,
  // cols_of is 8, so b must have 4 x 4 blocks, and the result 6 x 6.
  if (b->rows != b->cols || b->rows * b->block_size != h.cols_of(op)) return OZR_SPARSE_INVALID_VALUE;
  if (const int status = check_middle(db)) return status;
  const int64_t order = h.rows_of(op) / h.block_size;
  const int layout = h.inner->block_layout & typed<T>(b)->inner->block_layout;
  const Job<T, I> job{stage, h.format, {order, order, h.block_size, base_of(h, layout), layout}, out};
  if (const int status = job.check(&h, b)) return status;
  Matrix<T, I> a(h.arrays());
  // A need not be sorted here, as make_triple asks for no order in its factors.
  const auto turned = adjoint_of(a, false);
  if (!turned) return OZR_SPARSE_NO_MEMORY;
  const auto [x, adjoint] = factors_of<T, I>(a, *turned, op);
  return job.run([&, &x = x, &adjoint = adjoint, &middle = *typed<T>(b)->inner](Matrix<T, I>& c) {
    return make_triple<T, I>(stage, x, middle, db, adjoint, c);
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
// visit() refuses a null first operand and finds T from its handle, so the functions above test
// only the other pointers.
OZR_FOR_WIDTHS(EXPORT)
// clang-format on

}  // namespace ozr::sparse
