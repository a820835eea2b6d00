// Analysed mm of CSR and BSR handles, and products of blocks that need no analysis. They run on the rows of op(A):
//   one column   as mv does
//   by rows      with vectors along the rows of Y (panel_products.h); CSR by the classic run where columns fill its own
//   by columns   by the classic run, but blocks meet up to three real columns one after the other
// Some products with A^T are left to the default procedure: suits_default says which.
#include "common/road.h"
#include "sparse/kernels/panel_products.h"
#include "sparse/products/classic_run.h"
#include "sparse/products/procedures.h"
#include "sparse/products/shares.h"
#include "spblas/engine.h"

namespace ozr::sparse {
namespace {

template <class T>
void by_rows(const Rows<T, AnyIndex>& a, Range rows, const PanelProduct<T>& p) {
  if (a.block_size == 1) return with_vectors<32>([&]<int bytes> { multiply_panel_by_rows<bytes, false>(a, rows, p); });
  const int64_t row = p.columns * sizeof(T);
  const auto multiply = [&]<int bytes> { multiply_panel_by_rows<bytes, true>(a, rows, p); };
  if (row >= widest_vector) return with_vectors<32>(multiply);
  if (row >= 32) return with_vectors<32, 32>(multiply);
  with_vectors<32, 32>([&]<int bytes> {
    with_constant_size<bytes / sizeof(T) - 1>(p.columns, [&](auto count) {
      if constexpr (count > 0) multiply_few_columns<count>(a, rows, p);
    });
  });
}

// Blocks with operands by columns: some rows at a time, which stay in the cache while the columns go by.
template <class T, class I>
void blocks_by_columns(const Rows<T, I>& a, const PanelProduct<T>& all) {
  constexpr int64_t cached_elements = 1 << 14;
  const int64_t run = 1 + cached_elements * a.rows / (a.rows + span(a) * a.area() + 1);
  shares_of_rows(a, all.columns, false).for_each([&](int64_t, Range rows) {
    for (int64_t first = rows.first; first < rows.end(); first += run)
      for (int64_t c = 0; c < all.columns; ++c) {
        VectorProduct<T> p = all;
        p.x += c * all.ldx;
        p.y += c * all.ldy;
        BlockProcedures<T, I>::multiply(a, {first, std::min(run, rows.end() - first)}, p);
      }
  });
}

// Whether the rows of X are long, and don't stay in the cache.
template <class T, class I>
bool fetches_rows(const Rows<T, I>& a, const Call<T>& call) {
  const int64_t row = call.columns * sizeof(T), cache = int64_t{1} << 20;
  return row > (is_complex<T> ? 32 : 64) && a.cols * row > cache;
}

// Whether the kernels here are quicker than the classic run: by rows, where the rows of X are longer than two cache
// lines, unless the processor is an old one.
template <class T>
bool suits_own_kernels(const Call<T>& call) {
  return call.by_rows() && vector_bytes() > 16 && call.columns * sizeof(T) > 128;
}

// Whether a product with a transpose had better add its entries to zeros than go through the rows of the copy, which
// mostly have none. An entry takes the longer, the more of Y it meets, and a row of blocks saves more.
template <class T, class I>
bool adds_to_zeros(const Rows<T, I>& a, const Call<T>& call) {
  if (!mostly_empty(a)) return false;
  if (a.rows >= 4 * a.cols || 16 * span(a) < a.rows) return true;
  return a.block_size == 1 && (!call.by_rows() || call.columns * sizeof(T) <= 64);
}

// The default procedure multiplies with a transpose as it goes through the matrix itself. A few rows are done before it
// has begun; else that is quicker
// - on one thread, where it leaves zeros, or where few columns meet short rows of many lengths;
// - on more, where threads that share out the columns have less to do than with all those rows.
template <class T, class I>
bool suits_default(const Rows<T, I>& a, const Means<T, I>& means, const Call<T>& call) {
  if (call.descriptor.type != OZR_SPARSE_GENERAL || call.op == OZR_SPARSE_PLAIN) return false;
  const int64_t columns = call.columns;
  if (a.rows * (call.by_rows() ? 1 : columns) < 64) return false;
  const int64_t threads = shares_of_rows(a, columns, call.by_rows()).count();
  const bool few = columns <= (is_complex<T> ? 2 : 4);
  const int64_t height = a.rows * a.block_size, width = a.cols * a.block_size;
  const ProductSizes by_default{height, width, span(a) * a.area(), width};
  const double alone = spblas::microseconds_alone<T>(by_default, columns, call.by_rows());
  if (threads == 1 || (mostly_empty(a) && !core::worth_a_team(alone, threads, spblas::product_cost)))
    return adds_to_zeros(a, call) || (means.uneven && few);
  return mostly_empty(a) && !call.by_rows() && columns * a.rows > threads * (3 * span(a) + a.rows / 5);
}

// A single column without gaps is as well by columns, which is faster.
template <class T>
bool are_vectors(const Call<T>& call) {
  return call.columns == 1 && (!call.by_rows() || (call.ldx == 1 && call.ldy == 1));
}

// A product with whole blocks. False, with nothing done, where the classic run is quicker.
template <class T, class I>
bool multiply_blocks_of(const Rows<T, I>& a, const Call<T>& call) {
  constexpr int64_t few = is_complex<T> ? 1 : 3;
  const PanelProduct<T> p{product_of(call), call.columns, call.ldx, call.ldy};
  if (call.by_rows() && !are_vectors(call) && vector_bytes() > 16)
    shares_of_rows(a, call.columns).for_each([&](int64_t, Range rows) { by_rows(of_any_index(a), rows, p); });
  else if (are_vectors(call) || (!call.by_rows() && call.columns <= few)) blocks_by_columns(a, p);
  else return false;
  return true;
}

}  // namespace

template <class T, class I>
int analysed_mm(const Means<T, I>& means, const Call<T>& call) {
  const Rows<T, I> a = rows_of(means);
  if (suits_default(a, means, call)) return left_to_default;
  if (a.block_size > 1) {
    OZR_ROAD("sparse.mm.bsr");
    if (!multiply_blocks_of(a, call)) run_classic({'n', 'g'}, a, blocks_of(a), call);
    return OZR_SPARSE_SUCCESS;
  }
  OZR_ROAD("sparse.mm.csr");
  if (are_vectors(call) && span(a) > 3 * a.rows)  // the classic run is at its best with short rows
    return VectorProcedures<T, I>::csr(means, call);
  if (suits_own_kernels(call)) {
    const PanelProduct<T> p{product_of(call), call.columns, call.ldx, call.ldy, fetches_rows(a, call)};
    shares_of_rows(a, call.columns).for_each([&](int64_t, Range rows) { by_rows(of_any_index(a), rows, p); });
  } else {
    run_classic({'n', 'g'}, a, blocks_of(a), call);
  }
  return OZR_SPARSE_SUCCESS;
}

template <class T, class I>
bool multiply_whole_blocks(const Rows<T, I>& a, const Call<T>& call) {
  const bool whole = call.op == OZR_SPARSE_PLAIN && call.descriptor.type == OZR_SPARSE_GENERAL;
  return whole && a.block_size > 1 && a.rows > 0 && a.three_array() && call.alpha != T(0) &&
         multiply_blocks_of(a, call);
}

#define INSTANTIATE(w, p, T, I)                                 \
  template int analysed_mm(const Means<T, I>&, const Call<T>&); \
  template bool multiply_whole_blocks(const Rows<T, I>&, const Call<T>&);
OZR_FOR_SPARSE(INSTANTIATE)

}  // namespace ozr::sparse
