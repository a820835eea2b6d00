// Analysed mv and dotmv of CSR handles: on the rows, or on a copy in slices.
#include "common/road.h"
#include "sparse/products/procedures.h"
#include "sparse/products/slices.h"

namespace ozr::sparse {
namespace {

template <SliceLayout layout, class T, class I>
int on_slices(Handle<T, I>& h, const Call<T>& call) {
  const Operands<T, I> a(h, call);
  const auto& copy = *slot_of(a.matrix.optimized, layout).template as<Slices<T, I>>();
  const SliceArrays<T, I> arrays{copy.start.data(), copy.columns.data(), copy.values.data(),
                                 call.op == OZR_SPARSE_CONJUGATE_TRANSPOSE};
  return copy.partition.run(call.dot, [&](Range slices) {
    return with_vectors([&]<int bytes> { return multiply_slices<bytes, layout>(arrays, a.rows, slices, a.product); });
  });
}

}  // namespace

template <class T, class I>
int VectorProcedures<T, I>::csr(const Request<T, I>&, Handle<T, I>& h, const Call<T>& call) {
  if (call.alpha == T(0)) return declined;
  OZR_ROAD("sparse.mv.csr");
  const Operands<T, I> a(h, call);
  return a.partition().run(
      call.dot, [&](Range rows) { return with_vectors([&]<int> { return multiply_rows(a.rows, rows, a.product); }); });
}

template <class T, class I>
int VectorProcedures<T, I>::esb(const Request<T, I>&, Handle<T, I>& h, const Call<T>& call) {
  if (call.alpha == T(0)) return declined;
  OZR_ROAD("sparse.mv.esb");
  return on_slices<SliceLayout::esb>(h, call);
}

template <class T, class I>
int VectorProcedures<T, I>::dia(const Request<T, I>&, Handle<T, I>& h, const Call<T>& call) {
  if (call.alpha == T(0)) return declined;
  OZR_ROAD("sparse.mv.dia");
  return on_slices<SliceLayout::dia>(h, call);
}

#define INSTANTIATE(w, p, T, I) template struct VectorProcedures<T, I>;
OZR_FOR_SPARSE(INSTANTIATE)

}  // namespace ozr::sparse
