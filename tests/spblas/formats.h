// Every storage format made from a dense matrix, with its four operations under one signature.
#pragma once

#include <algorithm>

#include "ozr/spblas.h"
#include "support/matrices.h"

namespace ozr::test {

// mv, mm, sv and sm of a format; MATRIX are its arguments, ORDER the block order with its comma.
#define OPERATIONS(format, ORDER, ...)                                                                                \
  void mv(const char* op, const I* m, const I* k, const T* alpha, const char* descr, const T* x, const T* beta, T* y) \
      const {                                                                                                         \
    entry::format##mv(op, m, k ORDER, alpha, descr, __VA_ARGS__, x, beta, y);                                         \
  }                                                                                                                   \
  void mm(const char* op, const I* m, const I* n, const I* k, const T* alpha, const char* descr, const T* b,          \
          const I* ldb, const T* beta, T* c, const I* ldc) const {                                                    \
    entry::format##mm(op, m, n, k ORDER, alpha, descr, __VA_ARGS__, b, ldb, beta, c, ldc);                            \
  }                                                                                                                   \
  void sv(const char* op, const I* m, const T* alpha, const char* descr, const T* x, T* y) const {                    \
    entry::format##sv(op, m ORDER, alpha, descr, __VA_ARGS__, x, y);                                                  \
  }                                                                                                                   \
  void sm(const char* op, const I* m, const I* n, const T* alpha, const char* descr, const T* b, const I* ldb, T* c,  \
          const I* ldc) const {                                                                                       \
    entry::format##sm(op, m, n ORDER, alpha, descr, __VA_ARGS__, b, ldb, c, ldc);                                     \
  }

// Defaults for the formats below. A format that differs declares a member of the same name, which
// hides the one here; nothing is virtual, as the tests read these constants from the concrete
// type.
struct Usual {
  static constexpr bool has_base = true;  // and with it dense matrices by rows
  static constexpr int order = 1;         // sizes count blocks of this order
  static constexpr const char* types = "GSHTAD";
};

template <class T, class I>
struct CsrFormat : Usual {
  std::vector<T> val;
  std::vector<I> indx, start;
  // The braces give `start` one element, the base itself; parentheses would give it `base`
  // elements.
  CsrFormat(const Dense<T>& a, I base, char) : start{base} {
    for (int64_t i = 0; i < a.rows; ++i) {
      for (int64_t j = 0; j < a.columns; ++j)
        if (a(i, j) != T(0)) {
          val.push_back(a(i, j));
          indx.push_back(j + base);
        }
      // Written once for each row, also for an empty one, whose start is then repeated: rows of 2,
      // 0 and 1 entries from base 1 give 1, 3, 3, 4.
      start.push_back(val.size() + base);
    }
  }
  OPERATIONS(csr, , val.data(), indx.data(), start.data(), start.data() + 1)
};

template <class T, class I>
struct CscFormat : CsrFormat<T, I> {
  using CsrFormat<T, I>::val, CsrFormat<T, I>::indx, CsrFormat<T, I>::start;
  // The rows of the transpose are the columns of a, so the row builder yields compressed columns.
  // The operations below hide the inherited ones, which would read the arrays as rows.
  CscFormat(const Dense<T>& a, I base, char uplo) : CsrFormat<T, I>(test::apply('T', a), base, uplo) {}
  OPERATIONS(csc, , val.data(), indx.data(), start.data(), start.data() + 1)
};

// In no order, and each entry in two parts.
template <class T, class I>
struct CooFormat : Usual {
  std::vector<T> val;
  std::vector<I> row, column;
  I nnz;
  CooFormat(const Dense<T>& a, I base, char) {
    // The parts add up to 1, so an entry is right only if both its occurrences are summed. They
    // come from separate passes and so do not lie side by side.
    for (const real_t<T> part : {0.25, 0.75})
      for (int64_t e = 0; e < a.rows * a.columns; ++e) {
        // While e passes through one column, the prime 7919 steps through the rows and meets each
        // once, unless their number is a multiple of it. With 6 rows the order is 0, 5, 4, 3, 2,
        // 1.
        const int64_t i = e * 7919 % a.rows, j = e / a.rows;
        if (a(i, j) == T(0)) continue;
        val.push_back(part * a(i, j));
        row.push_back(i + base);
        column.push_back(j + base);
      }
    // Counts stored parts, thus two for each nonzero of the matrix.
    nnz = val.size();
  }
  OPERATIONS(coo, , val.data(), row.data(), column.data(), &nnz)
};

// Diagonals in no order; what lies outside the matrix is not a number.
template <class T, class I>
struct DiaFormat : Usual {
  static constexpr bool has_base = false;
  std::vector<T> val;
  std::vector<I> distance;
  I lval, ndiag;
  // The leading dimension is two more than the rows, so each diagonal ends in padding that stays
  // NaN and would spoil a result that used it.
  DiaFormat(const Dense<T>& a, I, char) : lval(a.rows + 2) {
    const int64_t all = a.rows + a.columns - 1;
    for (int64_t e = 0; e < all; ++e) {
      // Takes diagonals in turn from the lower left and the upper right corner, each once. For 3
      // rows and 4 columns the distances are -2, 3, -1, 2, 0, 1.
      const int64_t d = e % 2 ? a.columns - 1 - e / 2 : e / 2 + 1 - a.rows;
      std::vector<T> line(lval, std::numeric_limits<real_t<T>>::quiet_NaN());
      bool used = false;
      // Only rows where column i + d exists. Values are placed by their row, so a diagonal below
      // the main one has its NaNs in front, one above it may have them behind.
      for (int64_t i = std::max<int64_t>(0, -d); i < std::min(a.rows, a.columns - d); ++i) {
        line[i] = a(i, i + d);
        used |= line[i] != T(0);
      }
      if (!used) continue;
      distance.push_back(d);
      val.insert(val.end(), line.begin(), line.end());
    }
    ndiag = distance.size();
  }
  OPERATIONS(dia, , val.data(), &lval, distance.data(), &ndiag)
};

// Rows and columns of the dense matrix must be multiples of the order, or the blocks at the edge
// would read beyond it. Column numbers and starts count blocks, not elements.
template <class T, class I, int block_order = 3>
struct BsrFormat : Usual {
  static constexpr int order = block_order;
  std::vector<T> val;
  std::vector<I> indx, start;
  I lb = order;
  BsrFormat(const Dense<T>& a, I base, char) : start{base} {
    for (int64_t i = 0; i < a.rows; i += order) {
      for (int64_t j = 0; j < a.columns; j += order) {
        std::vector<T> block;
        // Blocks lie by rows with base 0 and by columns with base 1. For order 3, element e = 1 is
        // the right neighbour of the corner in the first case and the one below it in the second.
        for (int e = 0; e < order * order; ++e)
          block.push_back(base == 0 ? a(i + e / order, j + e % order) : a(i + e % order, j + e / order));
        // A block is dropped only if it is zero throughout; zeros within a kept block are stored.
        if (std::all_of(block.begin(), block.end(), [](T v) { return v == T(0); })) continue;
        val.insert(val.end(), block.begin(), block.end());
        indx.push_back(j / order + base);
      }
      start.push_back(indx.size() + base);
    }
  }
// The comma sits inside a macro because a bare one would split the arguments of OPERATIONS. It is
// expanded only after they have been told apart.
#define WITH_ORDER , &lb
  OPERATIONS(bsr, WITH_ORDER, val.data(), indx.data(), start.data(), start.data() + 1)
};

// Only one triangle is stored, by rows for 'L' and by columns for 'U', so there is no general
// type, and a matrix has to be built for the triangle that the letters name.
template <class T, class I>
struct SkyFormat : Usual {
  static constexpr bool has_base = false;
  static constexpr const char* types = "SHTAD";
  std::vector<T> val;
  std::vector<I> pntr{1};
  SkyFormat(const Dense<T>& a, I, char uplo) {
    for (int64_t i = 0; i < a.rows; ++i) {
      bool begun = false;
      for (int64_t j = 0; j <= i; ++j) {
        const T v = uplo == 'L' ? a(i, j) : a(j, i);
        // Once the first nonzero is met, the rest of the line up to the diagonal is stored, zeros
        // included: 0 5 0 7 becomes 5 0 7. The diagonal is stored even if it is zero, so no line
        // is empty.
        if (begun |= v != T(0) || i == j) val.push_back(v);
      }
      pntr.push_back(val.size() + 1);
    }
  }
  OPERATIONS(sky, , val.data(), pntr.data())
};

}  // namespace ozr::test
