// The option letters of the sparse BLAS, read once for all formats.
#pragma once

#include <cstdint>

#include "common/builds.h"

namespace ozr::spblas {

// op: n the matrix, t its transpose, c its conjugate transpose, s its conjugate.
// type: g general, s symmetric, h Hermitian, a antisymmetric, t triangular, d diagonal; 0: not a type.
// triangle: l, u, the stored one.  diagonal: n stored, u ones.
struct Code {
  char op = 'n', type = 'g', triangle = 'l', diagonal = 'n';
  bool identity() const { return type == 'd' && diagonal == 'u'; }  // no array is read then
};

// The same product or solve, said of the transpose of the stored matrix.
constexpr Code of_transpose(Code code) {
  const char op = code.op;
  code.op = op == 'n' ? 't' : op == 't' ? 'n' : op == 'c' ? 's' : 'c';
  code.triangle = code.triangle == 'l' ? 'u' : 'l';
  return code;
}

inline bool is(char letter, char capital) { return letter == capital || letter == capital + ('a' - 'A'); }

// Every letter but N and T means the conjugate transpose.
template <class T>
char operation(char letter) {
  return is(letter, 'N') ? 'n' : is(letter, 'T') || !is_complex<T> ? 't' : 'c';
}
inline char lower_or_upper(char letter) { return is(letter, 'L') ? 'l' : 'u'; }
inline char upper_or_lower(char letter) { return is(letter, 'U') ? 'u' : 'l'; }
inline char stored_or_ones(char letter) { return is(letter, 'N') ? 'n' : 'u'; }
inline char ones_or_stored(char letter) { return is(letter, 'U') ? 'u' : 'n'; }

inline char matrix_type(char letter) {
  for (const char type : {'G', 'S', 'H', 'T', 'A', 'D'})
    if (is(letter, type)) return type + ('a' - 'A');
  return 0;
}

// Indices from 0 go with dense operands by rows, indices from 1 with dense operands by columns.
inline bool by_rows(const char* matdescra) { return is(matdescra[3], 'C'); }
inline int base(const char* matdescra) { return by_rows(matdescra) ? 0 : 1; }

}  // namespace ozr::spblas
