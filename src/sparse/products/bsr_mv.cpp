// Analysed mv of BSR handles: the whole matrix or a triangle.
#include "common/road.h"
#include "sparse/products/procedures.h"

namespace ozr::sparse {

template <class T, class I>
void BlockProcedures<T, I>::multiply(const Rows<T, I>& a, BlockCut cut, Range rows, const VectorProduct<T>& product) {
  multiply_blocks(a, cut, rows, product);
}

template <class T, class I>
int BlockProcedures<T, I>::mv(const Request<T, I>&, Handle<T, I>& h, const Call<T>& call) {
  if (call.alpha == T(0)) return declined;
  OZR_ROAD("sparse.mv.bsr");
  const Operands<T, I> a(h, call);
  a.partition().for_parts(1, [&](Team, int64_t, Range rows) { multiply(a.rows, a.cut, rows, a.product); });
  return OZR_SPARSE_SUCCESS;
}

#define INSTANTIATE(w, p, T, I) template struct BlockProcedures<T, I>;
OZR_FOR_SPARSE(INSTANTIATE)

}  // namespace ozr::sparse
