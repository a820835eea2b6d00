// Analysed mv and dotmv of CSR handles: on the rows, or on a copy in slices.
#include "common/road.h"
#include "sparse/products/procedures.h"
#include "sparse/products/shares.h"
#include "sparse/products/slices.h"

namespace ozr::sparse {
namespace {

// Old processors, with narrow vectors, go row by row.
template <SliceLayout layout, bool with_dot, class T>
[[gnu::noinline]] Sum<T> multiply(const SliceArrays<T>& a, const Rows<T, AnyIndex>& pattern, Range slices,
                                  const VectorProduct<T>& p) {
  if (vector_bytes() > 16)
    return with_vectors<32>([&]<int bytes> { return multiply_slices<bytes, layout, with_dot>(a, pattern, slices, p); });
  // Here `p.with_dot` decides about the dot product, not the template argument.
  Sum<T> dot = 0;
  // The last slice may be short: of 20 rows, slice 2 starts at row 16 and has min(8, 20 - 16) = 4,
  // so nothing is stored past the end of y.
  for (int64_t s = slices.first; s < slices.end(); ++s) dot += multiply_slice_by_rows<layout>(a, pattern, s, p);
  return dot;
}

template <SliceLayout layout, bool with_dot, class T, class I>
int on_slices(const Means<T, I>& means, const Call<T>& call) {
  // Plans on the same matrix with the same layout share one copy, whatever their operation. So its
  // values stay unconjugated, and each call says whether the kernel shall conjugate them.
  const Slices<T>& copy = *means.slices;
  const SliceArrays<T> arrays{copy.start.data(), copy.columns.data(), copy.values.data(), copy.order.data(),
                              means.op == OZR_SPARSE_CONJUGATE_TRANSPOSE};
  // The ranges count slices, not rows. The matrix goes along as the pattern, since short slices
  // and those with a NaN sum are redone from it row by row.
  return copy.shares().run(call.dot,
                           [&, pattern = of_any_index<T, I>(*means.matrix), product = product_of(call)](Range slices) {
                             return multiply<layout, with_dot>(arrays, pattern, slices, product);
                           });
}

}  // namespace

template <class T, class I>
int VectorProcedures<T, I>::csr(const Means<T, I>& means, const Call<T>& call) {
  OZR_ROAD("sparse.mv.csr");
  const Rows<T, I> a = rows_of(means);
  return shares_of_rows(a).run(call.dot, [&, product = product_of(call)](Range rows) {
    return with_vectors<16, 32>([&]<int> { return multiply_rows(a, rows, product); });
  });
}

template <class T, class I>
int VectorProcedures<T, I>::esb(const Means<T, I>& means, const Call<T>& call) {
  OZR_ROAD("sparse.mv.esb");
  // Choosing here makes `with_dot` a constant in the kernels, so a plain mv has no test for it in
  // its loops.
  return call.dot ? on_slices<SliceLayout::esb, true>(means, call) : on_slices<SliceLayout::esb, false>(means, call);
}

template <class T, class I>
int VectorProcedures<T, I>::dia(const Means<T, I>& means, const Call<T>& call) {
  OZR_ROAD("sparse.mv.dia");
  // Needs a null `call.dot`: slices summed in vectors would add nothing to it.
  return on_slices<SliceLayout::dia, false>(means, call);
}

#define INSTANTIATE(w, p, T, I) template struct VectorProcedures<T, I>;
OZR_FOR_SPARSE(INSTANTIATE)

}  // namespace ozr::sparse
