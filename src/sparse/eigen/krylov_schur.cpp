// The Krylov-Schur road: search, look how exact the values are, and hand them over.
#include "common/road.h"
#include "sparse/eigen/search.h"

namespace ozr::eigen {

template <class T>
int krylov_schur(Operator<T>& op, const Wish& wish, Pairs<T>& pairs) {
  OZR_ROAD("eigen.krylov_schur");
  Wanted<T> wanted(op, wish);
  if (const int status = search(wanted)) return status;
  if (wanted.settled)
    if (const int status = uncover(wanted)) return status;

  // The floor under a relative size spares tiny values: with rounding 1e-15 and tolerance 1e-10 it
  // is 1e-5, so a residual of 1e-15 becomes at most 1e-10. A size of 0 leaves the residual
  // undivided.
  for (int64_t j = 0; j < wish.count; ++j)
    if (const double size = wish.absolute ? 1 : std::max(wanted.size_of(j), wanted.rounding / wanted.tolerance);
        size > 0)
      wanted.residuals[j] /= size;
  pairs = {wish.count, std::move(wanted.ritz.values), std::move(wanted.residuals), {}, wanted.largest};
  if (!wish.vectors) return OZR_SPARSE_SUCCESS;
  // A pencil's vectors have length 1 in B's inner product. They get Euclidean length 1 while the
  // basis still owns them.
  for (int64_t j = 0; j < wish.count && !op.symmetric(); ++j) {
    T* const x = wanted.basis.vector(j);
    const T inverse = 1 / entry::nrm2(&op.order, x, &unit);
    entry::scal(&op.order, &inverse, x, &unit);
  }
  // Moves the whole basis uncopied, so more columns than the wanted first ones may follow.
  pairs.vectors = wanted.basis.hand_over();
  return OZR_SPARSE_SUCCESS;
}

template int krylov_schur(Operator<float>&, const Wish&, Pairs<float>&);
template int krylov_schur(Operator<double>&, const Wish&, Pairs<double>&);

}  // namespace ozr::eigen
