// Products and solves for matrices in compressed rows.
#include "spblas/csr.h"

#include "ozr/spblas.h"
#include "spblas/export.h"
#include "spblas/run.h"

namespace ozr::spblas {
namespace {

// Only a general matrix can be other than square: the call may then leave the other size unset.
struct Sizes {
  int64_t rows, result;
  Sizes(Code code, int64_t m, int64_t k) {
    rows = code.type == 'g' || code.op == 'n' ? m : std::min(m, k);
    result = code.op == 'n' ? m : k;
    rows = std::max<int64_t>(rows, 0);
    result = std::max<int64_t>(result, 0);
  }
};

template <class T, class I>
void csrmv(ozr_letter transa, const I* m, const I* k, const T* alpha, ozr_letter matdescra, const T* val,
           const I* indx, const I* pntrb, const I* pntre, const T* x, const T* beta, T* y) {
  const Code code = product_code<T>(transa, matdescra);
  if (!code.type) return;
  const Sizes size(code, *m, *k);
  const Csr<T, I> a(size.rows, val, indx, pntrb, pntre, from_zero(matdescra) ? 0 : 1);
  multiply_vector(code, a, *alpha, x, *beta, y, size.result);
}

}  // namespace

OZR_SPBLAS_FOR_BUILDS(OZR_SPBLAS_CSR, OZR_SPBLAS_EXPORT)

}  // namespace ozr::spblas
