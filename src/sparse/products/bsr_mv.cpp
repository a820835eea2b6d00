// Analysed mv of BSR handles: the whole matrix or a triangle.
#include "common/road.h"
#include "sparse/products/procedures.h"
#include "sparse/products/shares.h"

namespace ozr::sparse {

template <class T, class I>
void BlockProcedures<T, I>::multiply(const Rows<T, I>& a, BlockCut cut, Range rows, const VectorProduct<T>& product) {
  multiply_blocks(a, cut, rows, product);
}

template <class T, class I>
int BlockProcedures<T, I>::mv(const Means<T, I>& means, const Call<T>& call) {
  OZR_ROAD("sparse.mv.bsr");
  const Rows<T, I> a = rows_of(means);
  const BlockCut cut = cut_of(means.side, call.descriptor);
  const auto product = product_of(call);
  const auto run = [&](int64_t, Range rows) { multiply(a, cut, rows, product); };
  if (means.before) {
    const int64_t* const before = means.before.data();
    Shares(a.rows, spblas::microseconds_for<T>(before[a.rows] * a.area()), [before](int64_t row) {
      return before[row];
    }).for_each(run);
  } else {
    shares_of_rows(a).for_each(run);
  }
  return OZR_SPARSE_SUCCESS;
}

#define INSTANTIATE(w, p, T, I) template struct BlockProcedures<T, I>;
OZR_FOR_SPARSE(INSTANTIATE)

}  // namespace ozr::sparse
