// What the option letters make of a stored matrix, said with dense matrices, and all letters to go through.
#pragma once

#include <string>

#include "support/matrices.h"
#include "support/run.h"
#include "support/sparse.h"

namespace ozr::test {

struct Letters {
  char op;
  std::string descr;  // four letters, and no more readable
};

// Every operation, type, triangle and diagonal that differ; indices from `base`.
inline std::vector<Letters> all_letters(const char* types, int base) {
  std::vector<Letters> all;
  for (const char* type = types; *type; ++type)
    for (const char uplo : {'L', 'U'})
      for (const char diag : {'N', 'U'})
        for (const char op : {'N', 'T', 'C'}) {
          if (*type == 'G' && (uplo == 'U' || diag == 'U')) continue;
          all.push_back({op, {*type, uplo, diag, base ? 'F' : 'C'}});
        }
  return all;
}

// op(M), where M is what `descr` says of the stored matrix: other triangles are junk, missing halves are implied.
template <class T>
Dense<T> meaning(const Letters& letters, const Dense<T>& stored) {
  const char type = letters.descr[0], uplo = letters.descr[1], diag = letters.descr[2];
  if (type == 'G') return test::apply(letters.op, stored);
  Dense<T> full(stored.rows, stored.columns);
  for (int64_t j = 0; j < stored.columns; ++j)
    for (int64_t i = 0; i < stored.rows; ++i) {
      const T v = stored(i, j);
      if (i == j) {
        full(i, i) = type == 'A' ? T(0) : diag == 'N' ? v : T(1);
      } else if ((uplo == 'L') == (i > j) && type != 'D') {
        full(i, j) = v;
        if (type == 'S') full(j, i) = v;
        if (type == 'H') full(j, i) = conjugate(v);
        if (type == 'A') full(j, i) = -v;
      }
    }
  return test::apply(letters.op, full);
}

// A square matrix whose stored diagonal is real, as Hermitian matrices have it, and large enough for solves.
template <class T, class I>
Csr<T, I> square_sparse(I n, double density, I base) {
  auto a = random_sparse<T, I>(n, n, density, 11, base, true);
  for (I i = 0; i < n; ++i)
    for (I p = a.start[i] - base; p < a.start[i + 1] - base; ++p)
      if (a.index[p] - base == i) a.value[p] = std::real(a.value[p]);
  return a;
}

// alpha*A*X + beta*Y
template <class T>
Dense<T> combine(T alpha, const Dense<T>& a, const Dense<T>& x, T beta, const Dense<T>& y) {
  auto result = multiply(a, x);
  for (int64_t j = 0; j < y.columns; ++j)
    for (int64_t i = 0; i < y.rows; ++i) result(i, j) = alpha * result(i, j) + beta * y(i, j);
  return result;
}

}  // namespace ozr::test
