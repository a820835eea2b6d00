// Products and solves without analysis: the classic threaded runs, on the handle's arrays as they are.
#include "sparse/defaults.h"

#include "common/road.h"
#include "sparse/products/classic_run.h"
#include "sparse/products/procedures.h"
#include "spblas/runs.h"

namespace ozr::sparse {
namespace {

using spblas::Code;

// Said of the rows that the handle stores.
Code code_of(const Head& a, int op, Descriptor d) {
  // Both strings are indexed by the distance from the first constant, so they hold only while the
  // constants keep this order without gaps. The letters t and d occur twice: for those types the
  // code alone can't tell blocks from elements, and the descriptor has to be asked.
  const Code code{"ntc"[op - OZR_SPARSE_PLAIN], "gshtdtd"[d.type - OZR_SPARSE_GENERAL], is_lower(d) ? 'l' : 'u',
                  is_unit(d) ? 'u' : 'n'};
  // Stored columns are the rows of the transpose, so op and triangle have to turn over together.
  return a.format == OZR_SPARSE_CSC ? of_transpose(code) : code;
}

// Only the row pointers move on. Values and column indices are shared with the whole matrix, so
// columns keep their numbers.
template <class T, class I>
Rows<T, I> some_rows(Rows<T, I> a, int64_t first, int64_t count) {
  a.rows = count;
  a.row_start += first;
  a.row_end += first;
  return a;
}

// A general product with the blocks that count, and then the identity.
template <class T, class I>
void multiply_by_blocks(Code code, const Rows<T, I>& a, Call<T> call) {
  const bool unit = code.diagonal == 'u';
  spblas::Blocks blocks = blocks_of(a);
  // These limit column minus row, counted in blocks. A unit lower triangle ends at -1, and a unit
  // upper one begins at 1. A unit diagonal gets both limits, which leave no block: the first run
  // then only applies beta, and the second adds alpha * x.
  if (code.type == 'd' || code.triangle == 'l') blocks.highest = unit ? -1 : 0;
  if (code.type == 'd' || code.triangle == 'u') blocks.lowest = unit ? 1 : 0;
  run_classic({code.op, 'g'}, a, blocks, call);
  // The first run has applied beta. A second time it would scale the sum just made.
  call.beta = T(1);
  if (unit) run_classic({code.op, 'd', 'l', 'u'}, a, blocks, call);
}

// The lower triangle of a tall matrix: a square one, and general rows below it.
template <class T, class I>
void multiply_trapezoid(Code code, const Rows<T, I>& a, Call<T> call) {
  run_classic(code, some_rows(a, 0, a.cols), blocks_of(a), call);
  // With 5 rows and 3 columns, rows 0 to 2 form the triangle, and rows 3 and 4 lie wholly below
  // the diagonal. In blocks of 2, the second part begins at element 6.
  const int64_t done = a.cols * a.block_size;
  if (code.op == 't' || code.op == 'c') {
    call.x += done * (call.by_rows() ? call.ldx : 1);
    // Both parts add to the same y here, so the second mustn't scale what the first has written.
    call.beta = T(1);
  } else {
    // These rows of y belong to the second part alone and are still unscaled, so beta stays.
    call.y += done * (call.by_rows() ? call.ldy : 1);
  }
  run_classic({code.op, 'g'}, some_rows(a, a.cols, a.rows - a.cols), blocks_of(a), call);
}

}  // namespace

template <class T, class I>
void multiply_classic(Code code, const Rows<T, I>& a, const Call<T>& c) {
  // Blocks of one element need no limits, as their block triangle is the ordinary one.
  if (by_blocks(c.descriptor) && a.block_size > 1) multiply_by_blocks(code, a, c);
  else if (code.type == 't' && code.triangle == 'l' && a.rows > a.cols) multiply_trapezoid(code, a, c);
  else run_classic(code, a, blocks_of(a), c);
}

template <class T, class I>
int default_product(Handle<T, I>& h, const Call<T>& c) {
  OZR_ROAD("sparse.default_product");
  const Code code = code_of(h, c.op, c.descriptor);
  if (h.format == OZR_SPARSE_COO) {
    const I m = h.rows, k = h.cols, n = c.columns, ldx = c.ldx, ldy = c.ldy;
    spblas::coo_mm<T, I>(code, h.base, c.by_rows(), &m, &n, &k, &c.alpha, h.coo.values, h.coo.row, h.coo.col,
                         &h.coo.count, c.x, &ldx, c.y, &ldy, &c.beta);
    return OZR_SPARSE_SUCCESS;
  }
  const Rows<T, I>& a = *h.inner;
  // The result says whether the product is done. If it isn't, the classic run does it.
  if (!multiply_whole_blocks(a, c)) multiply_classic(code, a, c);
  return OZR_SPARSE_SUCCESS;
}

template <class T, class I>
int default_solve(Handle<T, I>& h, const Call<T>& c) {
  OZR_ROAD("sparse.default_solve");
  Code code = code_of(h, c.op, c.descriptor);
  // A solve with a mirrored matrix takes just the triangle that the descriptor names.
  if (is_mirrored(c.descriptor)) code.type = 't';
  const I m = h.rows, n = c.columns, ldx = c.ldx, ldy = c.ldy;
  if (h.format == OZR_SPARSE_COO) {
    spblas::coo_sm<T, I>(code, h.base, c.by_rows(), &m, &n, &c.alpha, h.coo.values, h.coo.row, h.coo.col, &h.coo.count,
                         c.x, &ldx, c.y, &ldy);
    return OZR_SPARSE_SUCCESS;
  }
  const Rows<T, I>& a = *h.inner;
  // This solve reads op and triangle from the call itself, not from code.
  if (by_blocks(c.descriptor) && a.block_size > 1) return solve_by_blocks(a, c);
  // Both pointers begin at the first entry of row 0, while row_start goes along as stored. So the
  // kernels have to count from row_start[0], which needn't equal the base.
  const T* const values = a.block(a.first(0));
  const I* const index = a.col_index + a.first(0);
  if (a.block_size == 1)
    spblas::csr_sm<T, I>(code, a.base, c.by_rows(), &m, &n, &c.alpha, values, index, a.row_start, a.row_end, c.x, &ldx,
                         c.y, &ldy);
  else
    spblas::bsr_sm<T, I>(code, a.base, c.by_rows(), blocks_of(a), &m, &n, &c.alpha, values, index, a.row_start,
                         a.row_end, c.x, &ldx, c.y, &ldy);
  return OZR_SPARSE_SUCCESS;
}

#define INSTANTIATE(w, p, T, I)                                            \
  template void multiply_classic(Code, const Rows<T, I>&, const Call<T>&); \
  template int default_product(Handle<T, I>&, const Call<T>&);             \
  template int default_solve(Handle<T, I>&, const Call<T>&);
OZR_FOR_SPARSE(INSTANTIATE)

}  // namespace ozr::sparse
