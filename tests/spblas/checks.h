// Checks of one product or solve against dense matrices, for every storage format: what the option letters make of a
// stored matrix, all letters to go through, and the teams to run on.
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

// A square matrix whose diagonal is real, as Hermitian matrices have it, and large enough for solves.
template <class T>
Dense<T> square_matrix(int64_t n, double density) {
  auto a = random_sparse<T, int64_t>(n, n, density, 11, 0, true).dense();
  for (int64_t i = 0; i < n; ++i) a(i, i) = std::real(a(i, i));
  return a;
}

// A dense operand as a call takes it, by rows or by columns, with some padding.
template <class T>
struct Operand {
  int64_t rows, columns, ld;
  bool by_rows;
  std::vector<T> data;
  Operand(const Dense<T>& a, bool rows_first, int64_t padding)
      : rows(a.rows),
        columns(a.columns),
        ld((rows_first ? columns : rows) + padding),
        by_rows(rows_first),
        data(ld * (rows_first ? rows : columns)) {
    for (int64_t j = 0; j < columns; ++j)
      for (int64_t i = 0; i < rows; ++i) data[place(i, j)] = a(i, j);
  }
  int64_t place(int64_t i, int64_t j) const { return by_rows ? i * ld + j : i + j * ld; }
  Dense<T> dense() const {
    Dense<T> a(rows, columns);
    for (int64_t j = 0; j < columns; ++j)
      for (int64_t i = 0; i < rows; ++i) a(i, j) = data[place(i, j)];
    return a;
  }
};

// One thread, a full team, and a team smaller than asked for.
template <class F>
void on_each_team(F f) {
  const AllThreads all;
  for (const auto& [threads, granted] : {std::pair{1, 0}, {4, 0}, {7, 2}}) {
    const Threads use(threads);
    const Switch limit(&core::Switches::team_limit, granted);
    SCOPED_TRACE(::testing::Message() << "threads " << threads << " granted " << granted);
    f();
  }
}

// call(alpha, b, ldb, beta, c, ldc) computes C := alpha*op(A)*B + beta*C; a vector product leaves ldb and ldc alone.
template <class T, class Call>
void check_product(const Letters& letters, const Dense<T>& stored, int64_t columns, Call call) {
  const bool by_rows = letters.descr[3] == 'C';
  const auto a = meaning(letters, stored);
  const auto b0 = random_matrix<T>(a.columns, columns, 2), c0 = random_matrix<T>(a.rows, columns, 3);
  const T alpha = T(1.5), beta = T(-0.5);
  auto expected = multiply(a, b0);
  for (int64_t j = 0; j < columns; ++j)
    for (int64_t i = 0; i < a.rows; ++i) expected(i, j) = alpha * expected(i, j) + beta * c0(i, j);
  const Operand<T> b(b0, by_rows, columns > 1 ? 3 : 0);
  on_each_team([&] {
    Operand<T> c(c0, by_rows, columns > 1 ? 1 : 0);
    call(&alpha, b.data.data(), b.ld, &beta, c.data.data(), c.ld);
    EXPECT_LE(difference(c.dense(), expected), tolerance<T>(30)) << letters.op << letters.descr << " n=" << a.rows;
  });
}

// call(alpha, b, ldb, c, ldc) computes C := alpha*inverse(op(A))*B.
template <class T, class Call>
void check_solve(const Letters& letters, const Dense<T>& stored, int64_t columns, Call call) {
  const bool by_rows = letters.descr[3] == 'C';
  const auto a = meaning(letters, stored), b0 = random_matrix<T>(a.rows, columns, 2);
  const T alpha = T(-2);
  auto scaled = b0;
  for (T& v : scaled.data) v *= alpha;
  const Operand<T> b(b0, by_rows, columns > 1 ? 3 : 0);
  on_each_team([&] {
    Operand<T> c(b0, by_rows, columns > 1 ? 1 : 0);
    call(&alpha, b.data.data(), b.ld, c.data.data(), c.ld);
    EXPECT_LE(difference(multiply(a, c.dense()), scaled), tolerance<T>(30)) << letters.op << letters.descr;
  });
}

}  // namespace ozr::test
