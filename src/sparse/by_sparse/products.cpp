// Products of sparse matrices into a sparse one: all of A B, the upper triangle of X X^H, and L B R.
#include "sparse/by_sparse/drivers.h"
#include "sparse/utilities.h"

namespace ozr::sparse {
namespace {

template <Cut cut, class T, class I>
int multiply(int stage, const Rows<T, I>& a, const Rows<T, I>& b, Matrix<T, I>& c) {
  // An upper triangle is rated at three quarters of the whole product: 1000 multiplications count
  // as 750. The figure goes to build_stage to choose the threads and doesn't change the result.
  const int64_t size = a.block_size, work = (cut == Cut::whole ? 4 : 3) * work_of(a, b) / 4;
  if (size == 1) return build_stage(stage, Product<T, I, Scalars, cut>{a, b}, work, c);
  const BlockProduct<T> blocks(size, a.block_layout, b.block_layout, c.block_layout, size);
  return build_stage(stage, Product<T, I, BlockProduct<T>, cut>{a, b, blocks}, work, c);
}

}  // namespace

template <class T, class I>
int make_product(int stage, const Rows<T, I>& a, const Rows<T, I>& b, Matrix<T, I>& c) {
  return multiply<Cut::whole>(stage, a, b, c);
}

template <class T, class I>
int make_square(int stage, const Rows<T, I>& a, const Rows<T, I>& adjoint, Matrix<T, I>& c) {
  // In a finishing stage build_stage would take columns still held by c as given. Without them it
  // makes new columns and values from the row starts.
  c.drop_entries();
  return multiply<Cut::upper>(stage, a, adjoint, c);
}

// Expands the stored triangle to a general matrix, builds all of L B as a matrix of its own, and
// multiplies that by R in the stage asked for.
template <class T, class I>
int make_triple(int stage, const Rows<T, I>& left, const Rows<T, I>& triangle, Descriptor db, const Rows<T, I>& right,
                Matrix<T, I>& c) {
  if (const int status = check_middle(db)) return status;
  Matrix<T, I> sorted(triangle);
  if (const int status = find_diagonal(sorted)) return status;
  const auto middle = general_form_of(sorted, {.upper = !is_lower(db), .conjugated = true, .unit = is_unit(db)});
  if (!middle) return OZR_SPARSE_INTERNAL_ERROR;
  const bool with_values = stage == OZR_SPARSE_STAGE_ALL || stage == OZR_SPARSE_STAGE_FINISH;
  const auto half = Matrix<T, I>::shaped({left.rows, middle->cols, left.block_size, 0, c.block_layout});
  // Even a count of c needs the columns of L B, and a finish needs its values too, so half is
  // built in one go whatever the stage.
  const int status =
      half ? make_product<T, I>(with_values ? OZR_SPARSE_STAGE_ALL : OZR_SPARSE_STAGE_PATTERN, left, *middle, *half)
           : int{OZR_SPARSE_NO_MEMORY};
  if (status == OZR_SPARSE_SUCCESS) return make_product<T, I>(stage, *half, right, c);
  // The failure was in half, so build_stage never saw c. Its arrays are dropped here, as
  // build_stage does after its own failures.
  c.own_start = {};
  c.drop_entries();
  return status;
}

// The conjugated transpose. With sorted set, a itself is put in order first, and a failure of that
// gives null.
template <class T, class I>
Owned<Matrix<T, I>> adjoint_of(Matrix<T, I>& a, bool sorted) {
  return sorted && make_sorted(a) ? nullptr : transpose_of(a, true);
}

// clang-format off
#define INSTANTIATE(w, p, T, I)                                                                    \
  template int make_product(int, const Rows<T, I>&, const Rows<T, I>&, Matrix<T, I>&);             \
  template int make_square(int, const Rows<T, I>&, const Rows<T, I>&, Matrix<T, I>&);              \
  template int make_triple(int, const Rows<T, I>&, const Rows<T, I>&, Descriptor, const Rows<T, I>&, Matrix<T, I>&); \
  template Owned<Matrix<T, I>> adjoint_of(Matrix<T, I>&, bool);
OZR_FOR_SPARSE(INSTANTIATE)
// clang-format on

}  // namespace ozr::sparse
