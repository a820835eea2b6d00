#include "spblas/csr_runs.h"

#include "spblas/csr.h"
#include "spblas/run.h"

namespace ozr::spblas {
namespace {

// How many lines a matrix of this type has: all but general ones are square.
template <class I>
int64_t lines_of(Code code, const I* m, const I* k) {
  return code.type == 'g' ? *m : std::min(*m, *k);
}
template <class I>
int64_t result_length(Code code, const I* m, const I* k) {
  const bool plain = code.op == 'n' || code.op == 's';
  return std::max<int64_t>(0, code.type != 'g' ? lines_of(code, m, k) : plain ? *m : *k);
}

}  // namespace

template <class T, class I>
void csr_mv(Code code, int base, const I* m, const I* k, const T* alpha, const T* val, const I* indx,
            const I* pntrb, const I* pntre, const T* x, T* y, const T* beta) {
  const Csr<T, I> a(lines_of(code, m, k), val, indx, pntrb, pntre, base);
  multiply_vector(code, a, *alpha, x, *beta, y, result_length(code, m, k));
}

template <class T, class I>
void csr_mm(Code code, int base, bool by_rows, const I* m, const I* n, const I* k, const T* alpha, const T* val,
            const I* indx, const I* pntrb, const I* pntre, const T* b, const I* ldb, T* c, const I* ldc,
            const T* beta) {
  if (*n < 1) return;
  const Csr<T, I> a(lines_of(code, m, k), val, indx, pntrb, pntre, base);
  const auto run = [&]<bool rows>() {
    multiply_columns(code, a, *alpha, View<const T, rows>{b, *ldb}, *beta, View<T, rows>{c, *ldc},
                     result_length(code, m, k), *n);
  };
  by_rows ? run.template operator()<true>() : run.template operator()<false>();
}

template <class T, class I>
void csr_sm(Code code, int base, bool by_rows, const I* m, const I* n, const T* alpha, const T* val, const I* indx,
            const I* pntrb, const I* pntre, const T* b, const I* ldb, T* c, const I* ldc) {
  if (*n < 1) return;
  const Csr<T, I> a(*m, val, indx, pntrb, pntre, base);
  const auto run = [&]<bool rows>() {
    solve_columns(code, a, *alpha, View<const T, rows>{b, *ldb}, View<T, rows>{c, *ldc}, *n);
  };
  by_rows ? run.template operator()<true>() : run.template operator()<false>();
}

template <class T, class I>
void csr_sm(Code code, int base, bool by_rows, const I* m, const I* n, const T* alpha, const T* val, const I* indx,
            const I* pntrb, const I* pntre, T* c, const I* ldc) {
  const T one = 1;
  csr_sm(code, base, by_rows, m, n, code.type == 'd' ? alpha : &one, val, indx, pntrb, pntre, c, ldc, c, ldc);
}

#define INSTANTIATE(w, p, T, I)                                                                                  \
  template void csr_mv(Code, int, const I*, const I*, const T*, const T*, const I*, const I*, const I*,          \
                       const T*, T*, const T*);                                                                  \
  template void csr_mm(Code, int, bool, const I*, const I*, const I*, const T*, const T*, const I*, const I*,    \
                       const I*, const T*, const I*, T*, const I*, const T*);                                    \
  template void csr_sm(Code, int, bool, const I*, const I*, const T*, const T*, const I*, const I*, const I*,    \
                       const T*, const I*, T*, const I*);                                                        \
  template void csr_sm(Code, int, bool, const I*, const I*, const T*, const T*, const I*, const I*, const I*,    \
                       T*, const I*);
OZR_FOR_SPARSE(INSTANTIATE)

}  // namespace ozr::spblas
