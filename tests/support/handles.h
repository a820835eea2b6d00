// Sparse handles for tests: the entries without letters and widths, seeded matrices in every format, and the dense
// matrices that they stand for.
//
//   Stored<T, I> a({.format = OZR_SPARSE_BSR, .base = 1, .block_size = 3}, 20, 20);
//   Sparse<T, I>::mv(op, alpha, a.handle, d, x.data(), beta, y.data());
//   const Dense<T> reference = applied(op, described(a.dense, d, 3));
#pragma once

#include <utility>

#include "ozr/sparse.h"
#include "support/sparse.h"

namespace ozr::test {

// Lets one templated test drive the sparse library for several element and index types, and gives
// it dense results to compare with. Sparse maps a type pair to the C entries, while Stored lays
// out a random or given matrix in the wanted format and creates a handle on its arrays, which the
// base Owner destroys. A test calls an entry on that handle, with vectors or an Operand, and
// repeats the computation on the dense copy with described, applied, combined or gauss_seidel.
template <class T, class I>
struct Sparse;

// clang-format off
#define OZR_TYPED(name, p, w) static constexpr auto name = ozr_sparse_##p##_##name##_##w;
#define OZR_UNTYPED(name, w) static constexpr auto name = ozr_sparse_##name##_##w;
#define OZR_ENTRIES(w, p, T, I)                                                                                        \
  template <>                                                                                                          \
  struct Sparse<T, I> {                                                                                                \
    using Matrix = ozr_sparse_matrix_##w;                                                                              \
    using Arrays = ozr_sparse_arrays_##w;                                                                              \
    OZR_TYPED(create_csr, p, w) OZR_TYPED(create_csc, p, w) OZR_TYPED(create_bsr, p, w) OZR_TYPED(create_coo, p, w)    \
    OZR_TYPED(mv, p, w) OZR_TYPED(dotmv, p, w) OZR_TYPED(dot, p, w) OZR_TYPED(mm, p, w) OZR_TYPED(trsv, p, w)          \
    OZR_TYPED(trsm, p, w) OZR_TYPED(symgs, p, w) OZR_TYPED(symgs_mv, p, w) OZR_TYPED(lu_smoother, p, w)                \
    OZR_TYPED(add, p, w) OZR_TYPED(sp2md, p, w) OZR_TYPED(syrkd, p, w) OZR_TYPED(syprd, p, w)                          \
    OZR_UNTYPED(destroy, w) OZR_UNTYPED(view, w) OZR_UNTYPED(order, w) OZR_UNTYPED(convert_csr, w)                     \
    OZR_UNTYPED(to_bsr, w) OZR_UNTYPED(request, w) OZR_UNTYPED(set_mv_hint, w) OZR_UNTYPED(set_mm_hint, w)             \
    OZR_UNTYPED(set_memory_hint, w) OZR_UNTYPED(optimize, w) OZR_UNTYPED(multiply, w) OZR_UNTYPED(syrk, w)             \
    OZR_UNTYPED(sypr, w)                                                                                               \
  };
// A type pair that this list does not name leaves Sparse incomplete, so a test that uses it fails
// to compile.
OZR_FOR_SPARSE(OZR_ENTRIES)
#undef OZR_ENTRIES
#undef OZR_UNTYPED
#undef OZR_TYPED
// clang-format on

inline constexpr ozr_sparse_descriptor general{OZR_SPARSE_GENERAL, OZR_SPARSE_FULL, OZR_SPARSE_NON_UNIT};
inline constexpr int operations[] = {OZR_SPARSE_PLAIN, OZR_SPARSE_TRANSPOSE, OZR_SPARSE_CONJUGATE_TRANSPOSE};

// All that mean something different, the general one first.
inline std::vector<ozr_sparse_descriptor> descriptors() {
  std::vector<ozr_sparse_descriptor> all{general};
  // Counts through the types, so their constants must be consecutive. The diagonal types ignore
  // the fill and come with the lower one alone, which gives two descriptors each instead of four.
  for (int type = OZR_SPARSE_SYMMETRIC; type <= OZR_SPARSE_BLOCK_DIAGONAL; ++type)
    for (const int fill : {OZR_SPARSE_LOWER, OZR_SPARSE_UPPER})
      for (const int diagonal : {OZR_SPARSE_NON_UNIT, OZR_SPARSE_UNIT})
        if (fill == OZR_SPARSE_LOWER || (type != OZR_SPARSE_DIAGONAL && type != OZR_SPARSE_BLOCK_DIAGONAL))
          all.push_back({type, fill, diagonal});
  return all;
}

// The matrix that a descriptor makes of the stored one.
template <class T>
Dense<T> described(const Dense<T>& a, ozr_sparse_descriptor d, int64_t block_size = 1) {
  if (d.type == OZR_SPARSE_GENERAL) return a;
  // Block types compare block numbers instead of element numbers: with blocks of 3, element (4, 3)
  // lies in diagonal block 1, though it is below the diagonal. `order` is the size of the leading
  // square, beyond which a mirrored type has no partner to read and stays zero.
  const int64_t cut = d.type >= OZR_SPARSE_BLOCK_TRIANGULAR ? block_size : 1, order = std::min(a.rows, a.columns);
  const bool diagonal = d.type == OZR_SPARSE_DIAGONAL || d.type == OZR_SPARSE_BLOCK_DIAGONAL;
  const bool mirrored = d.type <= OZR_SPARSE_HERMITIAN;
  Dense<T> m(a.rows, a.columns);
  for (int64_t j = 0; j < a.columns; ++j)
    for (int64_t i = 0; i < a.rows; ++i) {
      // A unit diagonal replaces the whole diagonal block by the identity, not just its diagonal
      // elements. Otherwise the block is taken as stored, whatever the fill, and a Hermitian
      // diagonal keeps any imaginary part it has.
      if (i / cut == j / cut) m(i, j) = d.diagonal == OZR_SPARSE_UNIT ? T(i == j) : a(i, j);
      else if (diagonal || (mirrored && std::max(i, j) >= order)) continue;
      else if ((i > j) == (d.fill == OZR_SPARSE_LOWER)) m(i, j) = a(i, j);
      else if (mirrored) m(i, j) = d.type == OZR_SPARSE_HERMITIAN ? conjugate(a(j, i)) : a(j, i);
    }
  return m;
}
// Solves take the triangle of a symmetric matrix.
inline ozr_sparse_descriptor as_solved(ozr_sparse_descriptor d) {
  // Fill and diagonal stay, so `described` then leaves the other half zero instead of mirroring
  // it.
  if (d.type == OZR_SPARSE_SYMMETRIC || d.type == OZR_SPARSE_HERMITIAN) d.type = OZR_SPARSE_TRIANGULAR;
  return d;
}
template <class T>
Dense<T> applied(int op, const Dense<T>& a) {
  // Picks the letter by the distance from the plain operation, so the three constants must be
  // consecutive, in the order of `operations`.
  return test::apply("NTC"[op - OZR_SPARSE_PLAIN], a);
}

// A handle that is destroyed at the end of its scope.   Sparse<T, I>::convert_csr(a.handle, op, &c.handle);
template <class T, class I>
struct Owner {
  typename Sparse<T, I>::Matrix* handle = nullptr;

  Owner() = default;
  Owner(const Owner&) = delete;
  ~Owner() { Sparse<T, I>::destroy(handle); }

  typename Sparse<T, I>::Arrays arrays() const {
    typename Sparse<T, I>::Arrays v{};
    Sparse<T, I>::view(handle, &v);
    return v;
  }
  // What the arrays hold now; not for COO.
  Dense<T> viewed() const {
    // Goes from `start` to `end` of each line, so gaps between lines are skipped, and adds, so
    // duplicates sum up. A line is a column for CSC, hence the swapped indices at the end. In
    // blocks of 2, value 1 belongs to element (0, 1) by rows and to (1, 0) by columns.
    const auto v = arrays();
    const int64_t s = v.bs;
    const bool csc = v.format == OZR_SPARSE_CSC, by_rows = v.block_layout == OZR_SPARSE_BY_ROWS;
    Dense<T> a(v.rows * s, v.cols * s);
    for (int64_t line = 0; line < (csc ? v.cols : v.rows); ++line)
      for (int64_t p = v.start[line] - v.base; p < v.end[line] - v.base; ++p)
        for (int64_t e = 0; e < s * s; ++e) {
          const int64_t i = line * s + (by_rows ? e / s : e % s),
                        j = (v.index[p] - v.base) * s + (by_rows ? e % s : e / s);
          (csc ? a(j, i) : a(i, j)) += static_cast<const T*>(v.values)[p * s * s + e];
        }
    return a;
  }
};

struct Storage {
  // Only BSR is told the block size, so other formats need 1 here.
  int format = OZR_SPARSE_CSR, base = 0, block_size = 1;
  bool untidy = false;         // unsorted rows, with gaps that hold nonsense
  // By rows goes with base 0 and by columns with base 1; this swaps them.
  bool mismatched = false;     // the block layout that does not go with the base
  bool real_diagonal = false;  // as a Hermitian matrix has it
};

// A matrix with its arrays and a handle around them.
template <class T, class I>
struct Stored : Owner<T, I> {
  // The create calls get pointers into these vectors, so they come after the last append, which
  // could move the memory. The base class goes last: the handle is destroyed when the vectors are
  // already gone.
  std::vector<I> start, end, index;  // COO: rows in `start`
  std::vector<T> values;
  Dense<T> dense;  // of the random ones only

  // Random, sizes in blocks. The diagonal is there and dominant, and all triangles are well conditioned, with ones too.
  Stored(Storage how, int64_t rows, int64_t cols, double density = 0.2, uint64_t seed = 1) {
    const int64_t s = how.block_size;
    auto pattern = random_sparse<T, I>(rows, cols, density, seed, 0, true);
    std::mt19937_64 generator(seed);
    // Keeps the sum of a row below its diagonal of about 3. With 20 columns, density 0.2 and
    // blocks of 3 this is 1 / (2 + 4) / 3 = 1/18, so 15 real elements in a row add up to at most
    // 15/18.
    const real_t<T> small = 1 / (2 + density * cols) / s;
    dense = Dense<T>(rows * s, cols * s);
    std::vector<Entry> entries;
    for (I i = 0; i < rows; ++i)
      for (I p = pattern.start[i]; p < pattern.start[i + 1]; ++p) {
        // Values are drawn in the order of the pattern, before any shuffling or sorting, so the
        // same seed and sizes give the same `dense` in every format, base and layout. The place is
        // not needed, as values are looked up in `dense`.
        entries.push_back({i, pattern.index[p], 0});
        for (int64_t r = i * s; r < (i + 1) * s; ++r)
          for (int64_t c = pattern.index[p] * s; c < (pattern.index[p] + 1) * s; ++c)
            dense(r, c) = small * random_value<T>(generator) + T(r == c ? 3 : 0);
      }
    for (int64_t i = 0; how.real_diagonal && i < std::min(rows, cols) * s; ++i) dense(i, i) = std::real(dense(i, i));
    store(how, rows, cols, entries,
          [&](const Entry& e, int64_t r, int64_t c) { return dense(e.row * s + r, e.col * s + c); });
  }
  // A given matrix, of any size; block size 1.
  Stored(Storage how, const Csr<T, I>& a) {
    // Entries remember their place in the given values, so duplicates keep their own values
    // through sorting. `dense` stays empty.
    std::vector<Entry> entries;
    for (I i = 0; i < a.rows; ++i)
      for (I p = a.start[i] - a.base; p < a.start[i + 1] - a.base; ++p)
        entries.push_back({i, I(a.index[p] - a.base), p});
    store(how, a.rows, a.columns, entries, [&](const Entry& e, int64_t, int64_t) { return a.value[e.place]; });
  }

 private:
  struct Entry {
    I row, col, place;
  };
  template <class Value>
  void store(Storage how, I rows, I cols, std::vector<Entry> entries, Value value) {
    const bool coo = how.format == OZR_SPARSE_COO, csc = how.format == OZR_SPARSE_CSC;
    const bool by_rows = (how.base == 0) != how.mismatched;
    const I s = how.block_size, base = how.base;
    const auto line = [&](const Entry& e) { return csc ? e.col : e.row; };
    // Shuffling must come before the stable sort, which then groups the entries by line but leaves
    // them unsorted within it. Without shuffling, entries that come row by row give ascending rows
    // in each CSC column.
    if (how.untidy) std::shuffle(entries.begin(), entries.end(), std::mt19937_64(7));
    if (!coo) std::stable_sort(entries.begin(), entries.end(), [&](auto& x, auto& y) { return line(x) < line(y); });
    const auto put = [&](const Entry& e) {
      index.push_back((csc ? e.row : e.col) + base);
      for (I k = 0; k < s * s; ++k) values.push_back(by_rows ? value(e, k / s, k % s) : value(e, k % s, k / s));
    };
    values.reserve(1);  // no pattern, even without entries
    if (coo) {
      for (const Entry& e : entries) put(e), start.push_back(e.row + base);
      Sparse<T, I>::create_coo(&this->handle, base, rows, cols, index.size(), start.data(), index.data(),
                               values.data());
      return;
    }
    // One pass suffices because the entries are sorted by line; an empty line gets equal start and
    // end.
    auto next = entries.begin();
    for (I l = 0; l < (csc ? cols : rows); ++l) {
      if (how.untidy && l % 3 == 0) {
        index.push_back(-1000000);
        values.insert(values.end(), s * s, T(NAN));
      }
      start.push_back(index.size() + base);
      for (; next != entries.end() && line(*next) == l; ++next) put(*next);
      end.push_back(index.size() + base);
    }
    start.push_back(index.size() + base);
    // Without gaps each line ends where the next starts, so the starts shifted by one serve as
    // ends; this needs the closing start above.
    I* const ends = how.untidy ? end.data() : start.data() + 1;
    if (how.format == OZR_SPARSE_BSR)
      Sparse<T, I>::create_bsr(&this->handle, base, by_rows ? OZR_SPARSE_BY_ROWS : OZR_SPARSE_BY_COLUMNS, rows, cols, s,
                               start.data(), ends, index.data(), values.data());
    else
      (csc ? Sparse<T, I>::create_csc : Sparse<T, I>::create_csr)(&this->handle, base, rows, cols, start.data(), ends,
                                                                  index.data(), values.data());
  }
};

// A dense operand in either layout, with padding.
template <class T>
struct Operand {
  int layout;
  Dense<T> stored;  // by rows: the transpose

  Operand(int layout_, const Dense<T>& a) : layout(layout_) {
    const Dense<T> b = layout == OZR_SPARSE_BY_ROWS ? test::apply('T', a) : a;
    // Two padding elements follow each column, or each row when stored by rows. They remain NaN,
    // so a routine that computes with them spoils its result visibly.
    stored = Dense<T>(b.rows, b.columns, 2);
    std::fill(stored.data.begin(), stored.data.end(), T(NAN));
    for (int64_t j = 0; j < b.columns; ++j) std::copy_n(&b(0, j), b.rows, &stored(0, j));
  }
  T* ptr() { return stored.ptr(); }
  int64_t ld() const { return stored.ld; }
  Dense<T> matrix() const { return layout == OZR_SPARSE_BY_ROWS ? test::apply('T', stored) : stored; }
};

// alpha*A + beta*B; with beta = 0, B is not read.
template <class T>
Dense<T> combined(T alpha, Dense<T> a, T beta, const Dense<T>& b) {
  // Zero times NaN is NaN, so a zero beta must skip B altogether for outputs that begin as NaN.
  for (int64_t j = 0; j < a.columns; ++j)
    for (int64_t i = 0; i < a.rows; ++i) a(i, j) = alpha * a(i, j) + (beta == T(0) ? beta : beta * b(i, j));
  return a;
}

// One symmetric Gauss-Seidel step from alpha*x.
template <class T>
std::vector<T> gauss_seidel(const Dense<T>& a, T alpha, const std::vector<T>& b, std::vector<T> x) {
  // A zero alpha clears x even where it holds NaN.
  for (T& v : x) v = alpha == T(0) ? alpha : alpha * v;
  for (int64_t step = 0; step < 2 * a.rows; ++step) {
    // Runs forward, then backward: for 3 rows the order is 0, 1, 2, 2, 1, 0. The matrix must be
    // square.
    const int64_t i = step < a.rows ? step : 2 * a.rows - 1 - step;
    T rest = b[i];
    for (int64_t j = 0; j < a.rows; ++j)
      if (j != i) rest -= a(i, j) * x[j];
    // Stored at once, so the rows that follow already use the new value; the diagonal must not be
    // zero.
    x[i] = rest / a(i, i);
  }
  return x;
}

}  // namespace ozr::test
