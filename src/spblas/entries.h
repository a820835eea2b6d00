// The user entries, once for all formats. They read the option letters, and leave the work to the format:
//   struct Format : Letters {
//     void multiply(code, base, by_rows, m, n, k, alpha, four arrays, b, ldb, c, ldc, beta) const;
//     void solve(code, base, by_rows, m, n, alpha, four arrays, b, ldb, c, ldc) const;
//   };
// as in runs.h. A vector is a dense matrix of one column.
#pragma once

#include "common/builds.h"
#include "ozr/spblas.h"
#include "spblas/code.h"

namespace ozr::spblas {

// What the letters mean; formats that read them otherwise have functions of their own.
struct Letters {
  template <class T>
  static char operation(char letter) {
    return spblas::operation<T>(letter);
  }

  template <class T>
  static Code product(char transa, const char* matdescra) {
    return {spblas::operation<T>(transa), matrix_type(matdescra[0]), lower_or_upper(matdescra[1]),
            stored_or_ones(matdescra[2])};
  }
  template <class T>
  static Code solve_with(char transa, const char* matdescra) {
    return {spblas::operation<T>(transa), is(matdescra[0], 'T') ? 't' : 'd', lower_or_upper(matdescra[1]),
            stored_or_ones(matdescra[2])};
  }
};

// For block rows and skylines only C means the conjugate transpose, and an unknown matrix type is a triangle to solve.
struct BlockLetters : Letters {
  template <class T>
  static char operation(char letter) {
    return is(letter, 'N') ? 'n' : is(letter, 'C') && is_complex<T> ? 'c' : 't';
  }
  template <class T>
  static Code solve_with(char transa, const char* matdescra) {
    return {operation<T>(transa), is(matdescra[0], 'D') ? 'd' : 't', lower_or_upper(matdescra[1]),
            stored_or_ones(matdescra[2])};
  }
};

template <class Format, class T, class I>
void mm(Format format, ozr_letter transa, const I* m, const I* n, const I* k, const T* alpha, ozr_letter matdescra,
        const T* val, const I* a1, const I* a2, const I* a3, const T* b, const I* ldb, const T* beta, T* c,
        const I* ldc) {
  format.multiply(format.template product<T>(*transa, matdescra), base(matdescra), by_rows(matdescra), m, n, k, alpha,
                  val, a1, a2, a3, b, ldb, c, ldc, beta);
}

template <class Format, class T, class I>
void mv(Format format, ozr_letter transa, const I* m, const I* k, const T* alpha, ozr_letter matdescra, const T* val,
        const I* a1, const I* a2, const I* a3, const T* x, const T* beta, T* y) {
  const I one = 1;
  format.multiply(format.template product<T>(*transa, matdescra), base(matdescra), false, m, &one, k, alpha, val, a1,
                  a2, a3, x, m, y, m, beta);
}

template <class Format, class T, class I>
void sm(Format format, ozr_letter transa, const I* m, const I* n, const T* alpha, ozr_letter matdescra, const T* val,
        const I* a1, const I* a2, const I* a3, const T* b, const I* ldb, T* c, const I* ldc) {
  format.solve(format.template solve_with<T>(*transa, matdescra), base(matdescra), by_rows(matdescra), m, n, alpha, val,
               a1, a2, a3, b, ldb, c, ldc);
}

template <class Format, class T, class I>
void sv(Format format, ozr_letter transa, const I* m, const T* alpha, ozr_letter matdescra, const T* val, const I* a1,
        const I* a2, const I* a3, const T* x, T* y) {
  const I one = 1;
  format.solve(format.template solve_with<T>(*transa, matdescra), base(matdescra), false, m, &one, alpha, val, a1, a2,
               a3, x, m, y, m);
}

// The simple forms: a square matrix, no factors, the base in the name.
template <class Format, class T, class I>
void simple_product(Format format, Code code, int base, const I* m, const T* val, const I* a1, const I* a2, const I* a3,
                    const T* x, T* y) {
  const I columns = 1;
  const T one = 1, zero = 0;
  format.multiply(code, base, false, m, &columns, m, &one, val, a1, a2, a3, x, m, y, m, &zero);
}
template <class Format, class T, class... A>
void gemv(Format format, int base, ozr_letter transa, const auto* m, const T* val, A... a) {
  simple_product(format, {format.template operation<T>(*transa)}, base, m, val, a...);
}
template <class Format, class... A>
void symv(Format format, int base, char triangle, A... a) {
  simple_product(format, {'n', 's', triangle}, base, a...);
}
template <class Format, class T, class I>
void trsv(Format format, int base, ozr_letter uplo, ozr_letter transa, ozr_letter diag, const I* m, const T* val,
          const I* a1, const I* a2, const I* a3, const T* x, T* y) {
  const I columns = 1;
  const T one = 1;
  format.solve({format.template operation<T>(*transa), 't', lower_or_upper(*uplo), stored_or_ones(*diag)}, base, false,
               m, &columns, &one, val, a1, a2, a3, x, m, y, m);
}

// The simple forms of compressed rows take a, ia, ja: each row ends where the next one starts.
struct ThreeArrays {
  static void gemv(auto format, int base, auto transa, auto m, auto a, auto ia, auto ja, auto x, auto y) {
    spblas::gemv(format, base, transa, m, a, ja, ia, ia + 1, x, y);
  }
  static void symv(auto format, int base, char triangle, auto m, auto a, auto ia, auto ja, auto x, auto y) {
    spblas::symv(format, base, triangle, m, a, ja, ia, ia + 1, x, y);
  }
  static void trsv(auto format, int base, auto uplo, auto transa, auto diag, auto m, auto a, auto ia, auto ja, auto x,
                   auto y) {
    spblas::trsv(format, base, uplo, transa, diag, m, a, ja, ia, ia + 1, x, y);
  }
};

}  // namespace ozr::spblas

// Exports the table of a format from the public header: every name gets the template of its operation, which picks
// element and index type from its arguments.  OZR_SPBLAS_FOR_BUILDS(OZR_SPBLAS_CSR, OZR_SPBLAS_EXPORT)
#define OZR_SPBLAS_EXPORT(name, op, ...) OZR_EXPORT(void, ozr_spblas_##name, ::ozr::spblas::op, __VA_ARGS__)
