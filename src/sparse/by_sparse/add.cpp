// C = alpha op(A) + B in a new handle.
#include "core/sparse/by_sparse.h"
#include "sparse/by_sparse/teams.h"
#include "sparse/utilities.h"
#include "spblas/merged_sum.h"

namespace ozr::sparse {
namespace {

// Adds a block to one of the result.
struct BlockSum {
  // 0 by rows, 1 by columns, as in the result; operator() compares each operand's layout with it.
  int layout;

  template <class T, class I, class Scale>
  void operator()(const Rows<T, I>& x, int64_t position, Scale scale, T* to) const {
    add(x.block_size, x.block_layout == layout, x.block(position), scale, to);
  }

  // Apart from the search for its place, which needs the registers.
  template <class T, class Scale>
  [[gnu::noinline]] static void add(int64_t size, bool alike, const T* from, Scale scale, T* to) {
    // Blocks that lie alike add place by place. Otherwise the place r * size + c takes from c *
    // size + r: with size 2, to[1] gets from[2]. That one swap serves both ways round, rows to
    // columns and back.
    if (alike)
      for (int64_t e = 0; e < size * size; ++e) to[e] += scale(from[e]);
    else
      for (int64_t r = 0; r < size; ++r)
        for (int64_t c = 0; c < size; ++c) to[r * size + c] += scale(from[c * size + r]);
  }
};

template <class T, class I, class Blocks>
bool build(const spblas::Sum<T, I, Blocks>& sum, Matrix<T, I>& c) {
  constexpr int64_t quick = 3;  // the entries are counted and then added, with a team for each: as measured
  // With 1000 rows, spans of 4000 and 5000 and an area of 4, this asks for threads for (1000 +
  // 9000 * 4) / 3 = 12333 units of work.
  const int64_t threads = threads_for_products(c.rows, (c.rows + (span(sum.a) + span(sum.b)) * c.area()) / quick);
  const auto make_room = [&] { return !Result<T, I>{c, threads}.add_up() && c.take_entries(c.nnz(), true); };
  if constexpr (spblas::scalar<Blocks>)
    if (spblas::MergedSum<T, I> merged(sum, c.rows, threads); merged.merge(c)) {
      // copy_to() writes into the entries taken here, so it has to come after.
      if (!make_room()) return false;
      merged.copy_to(c);
      return true;
    }
  // Also the way for scalars when the merge gives false. The order matters: the counts give the
  // size of the room, and fill() needs the room.
  return Result<T, I>{c, threads}.count(sum) && make_room() && !Result<T, I>{c, threads}.fill(sum);
}

template <class T, class I>
int add(int op, Opaque<I>* first, T alpha, Opaque<I>* second, Opaque<I>** out) {
  if (!first || !second || !out) return OZR_SPARSE_NULL_ADDRESS;
  if (!valid_operation(op)) return OZR_SPARSE_INVALID_VALUE;
  Handle<T, I>*const ha = typed<T>(first), *const hb = typed<T>(second);
  if (!go_together(ha, hb)) return OZR_SPARSE_NOT_SUPPORTED;
  if (ha->rows_of(op) != hb->rows_of(OZR_SPARSE_PLAIN) || ha->cols_of(op) != hb->cols_of(OZR_SPARSE_PLAIN))
    return OZR_SPARSE_INVALID_VALUE;
  *out = nullptr;

  // The checks above leave *out as the caller had it; from here on a return for want of memory
  // leaves it null.
  const Applied<T, I> a(*ha->inner, op);
  const Rows<T, I> b = *hb->inner;
  if (!a) return OZR_SPARSE_NO_MEMORY;
  // The & gives base 1, or blocks by columns, only where both operands have it. With mixed layouts
  // the result lies by rows, and BlockSum turns the blocks of the other operand.
  auto c = Matrix<T, I>::shaped({b.rows, b.cols, b.block_size, a.base & b.base, a.block_layout & b.block_layout});
  if (!c) return OZR_SPARSE_NO_MEMORY;
  // B comes first in the sum, and op(A) second with the alpha that scales it.
  const bool built = c->block_size == 1 ? build<T, I, Scalars>({b, a, alpha}, *c)
                                        : build<T, I, BlockSum>({b, a, alpha, {c->block_layout}}, *c);
  auto h = built ? make_handle(ha->format, std::move(c)) : nullptr;
  if (h) {
    h->memory_hint = ha->memory_hint;
  }
  return publish(std::move(h), out);
}

}  // namespace

#define EXPORT(w, p, T, I) \
  OZR_EXPORT(int32_t, ozr_sparse_##p##_add_##w, (add<T, I>), int32_t, Opaque<I>*, T, Opaque<I>*, Opaque<I>**)
OZR_FOR_SPARSE(EXPORT)

}  // namespace ozr::sparse
