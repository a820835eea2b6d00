// A matrix operand as the level-3 drivers see it: op(X), wherever and however it is stored. A view of a part is a
// copy with other sizes and another first element.
#pragma once

#include <cstddef>
#include <cstdint>

namespace ozr::blas {

namespace flag {
enum : uint32_t { plain = 1, transposed = 2, conjugated = 4, lower = 8, upper = 16, nonunit = 32, unit = 64 };
}

struct blas_matrix {
  using Accessor = char* (*)(int64_t i, int64_t j, const blas_matrix*);

  char* data;
  int64_t rows, cols;  // of op(X)
  int64_t ld;          // of the stored array, in elements
  int64_t zero[2];
  int64_t rows_at_creation;
  int64_t element_size;
  uint32_t flags;  // `conjugated` means the conjugate transpose; lower/upper name the stored triangle
  Accessor accessor;

  char* at(int64_t i, int64_t j) const { return accessor(i, j, this); }
  bool is_transposed() const { return (flags & (flag::transposed | flag::conjugated)) != 0; }
};
static_assert(sizeof(blas_matrix) == 80 && offsetof(blas_matrix, accessor) == 72);

inline char* getPointer_notrans(int64_t i, int64_t j, const blas_matrix* m) {
  return m->data + (i + j * m->ld) * m->element_size;
}
inline char* getPointer_trans(int64_t i, int64_t j, const blas_matrix* m) {
  return m->data + (j + i * m->ld) * m->element_size;
}

inline blas_matrix getSubmatrix(int64_t i, int64_t rows, int64_t j, int64_t cols, const blas_matrix& source) {
  blas_matrix part = source;
  part.rows = rows;
  part.cols = cols;
  part.data = source.at(i, j);
  return part;
}
// Narrows in place. An accessor that looks at the sizes sees the new ones, as packed panels want it.
inline void resetMatrix(int64_t i, int64_t rows, int64_t j, int64_t cols, blas_matrix& m) {
  m.rows = rows;
  m.cols = cols;
  m.data = m.at(i, j);
}

// Each letter can be null. Rows and columns are those of op(X).
template <class T>
blas_matrix blas_initialize_matrix(const char* uplo, const char* diag, const char* trans, int64_t rows, int64_t cols,
                                   const T* data, int64_t ld) {
  const auto is = [](const char* letter, char x) { return letter && (*letter == x || *letter == x - 'A' + 'a'); };
  blas_matrix m{const_cast<char*>(reinterpret_cast<const char*>(data)),
                rows,
                cols,
                ld,
                {0, 0},
                rows,
                sizeof(T),
                0,
                getPointer_notrans};
  constexpr uint32_t none = 0;
  m.flags |= is(uplo, 'U') ? flag::upper : is(uplo, 'L') ? flag::lower : none;
  m.flags |= is(diag, 'U') ? flag::unit : is(diag, 'N') ? flag::nonunit : none;
  m.flags |= is(trans, 'T')   ? flag::transposed
             : is(trans, 'C') ? flag::conjugated
             : is(trans, 'N') ? flag::plain
                              : none;
  if (trans && !is(trans, 'N')) m.accessor = getPointer_trans;
  return m;
}

}  // namespace ozr::blas
