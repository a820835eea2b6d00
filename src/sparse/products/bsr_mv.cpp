// Analysed mv of BSR handles.
#include "common/road.h"
#include "sparse/defaults.h"
#include "sparse/products/procedures.h"
#include "sparse/products/shares.h"

namespace ozr::sparse {

// Complex blocks go through AnyIndex, so one kernel serves every index type; real ones keep their
// own.
template <class T, class I>
void BlockProcedures<T, I>::multiply(const Rows<T, I>& a, Range rows, const VectorProduct<T>& product) {
  if constexpr (is_complex<T>) multiply_blocks(of_any_index(a), rows, product);
  else multiply_blocks(a, rows, product);  // small blocks are read as fast as their indices
}

template <class T, class I>
int BlockProcedures<T, I>::mv(const Means<T, I>& means, const Call<T>& call) {
  OZR_ROAD("sparse.mv.bsr");
  const Rows<T, I> a = rows_of(means);
  const Descriptor d = call.descriptor;
  // The analysis lets only triangular descriptors come here besides these two. The 'n' is fixed
  // because the operation is already in the rows that `means` gives. Unit can only be block
  // triangular, as a plain unit triangle is turned down at analysis.
  if (d.type != OZR_SPARSE_GENERAL && d.type != OZR_SPARSE_SYMMETRIC)
    multiply_classic({'n', 't', means.side == Side::lower ? 'l' : 'u', is_unit(d) ? 'u' : 'n'}, a, call);
  else shares_of_rows(a).for_each([&, product = product_of(call)](int64_t, Range rows) { multiply(a, rows, product); });
  return OZR_SPARSE_SUCCESS;
}

#define INSTANTIATE(w, p, T, I) template struct BlockProcedures<T, I>;
OZR_FOR_SPARSE(INSTANTIATE)

}  // namespace ozr::sparse
