// C := alpha op(A) op(B) + beta C for two sparse matrices and a dense C. A thread adds to rows of its own.
#include "core/service/data_rates.h"
#include "sparse/by_sparse/dense.h"
#include "sparse/by_sparse/drivers.h"
#include "sparse/utilities.h"

namespace ozr::sparse {
namespace {

// From the first column of a row of a*b to the last.
template <class T, class I>
int64_t width_of_row(const Rows<T, I>& a, const Rows<T, I>& b, int64_t row) {
  int64_t first = b.cols, last = -1;
  for (int64_t p = a.first(row); p < a.end(row); ++p)
    for (int64_t j = a.column(p), q = b.first(j); q < b.end(j); ++q) {
      first = std::min(first, b.column(q));
      last = std::max(last, b.column(q));
    }
  return std::max<int64_t>(last - first + 1, 0);
}

// add_row(i) adds to block row i; `columns` counts blocks too.
template <class T, class I, class AddRow>
void update_rows(const Rows<T, I>& a, const Rows<T, I>& b, int64_t columns, const DenseResult<T>& c, AddRow add_row) {
  const int64_t size = a.block_size, m = a.rows * size, n = columns * size;
  const int64_t work = work_of(a, b);
  const double alone = 1.5e-3 * static_cast<double>(work) + core::time_to_read(static_cast<double>(m * n * sizeof(T)));
  // The result goes from cache to cache: by columns where two threads have entries in the same line.
  double late = 25;
  if (c.by_columns && a.rows > 0) {
    const int64_t entries = work / a.rows * static_cast<int64_t>(64 / sizeof(T)) / size;
    late = 12 + 0.14 * static_cast<double>(std::min(entries, width_of_row(a, b, a.rows / 2) * size));
  }
  spblas::RowDealer rows(a.rows);
  run_team(awake_threads_for(work + m * n / 4, alone, {.late = late}), [&](Team team) {
    if (c.by_columns) {
      const Range mine = even_cuts(n, team.size, team.rank);
      for (int64_t j = mine.first; j < mine.end(); ++j) c.apply_beta(j, {0, m});
      team.barrier();
      // Long runs of rows, for neighbours share cache lines in every column.
      const Range run = rows_by_work(a, team.size, team.rank);
      for (int64_t i = run.first; i < run.end(); ++i) add_row(i);
    } else {
      rows.deal(team, [&](int64_t i) {
        for (int64_t r = i * size; r < (i + 1) * size; ++r) c.apply_beta(r, {0, n});
        add_row(i);
      });
    }
  });
}

// Adds row i of alpha*A*B to elements that lie `step` apart. Out of line the loops have registers for all they need.
template <class T, class I>
[[gnu::noinline]] void add_row(const Rows<T, I>& a, const Rows<T, I>& b, int64_t i, T alpha, T* row, int64_t step) {
  for (int64_t p = a.first(i), end = a.end(i); p < end; ++p) {
    const int64_t j = a.column(p), first = b.first(j), count = b.end(j) - first;
    const T factor = alpha * a.values[p], *const values = b.values + first;
    const I* const column = b.col_index + first;
    T* const to = row - b.base * step;
    if (step == 1)
      for (int64_t q = 0; q < count; ++q) to[column[q]] += factor * values[q];
    else
      for (int64_t q = 0; q < count; ++q) to[column[q] * step] += factor * values[q];
  }
}

bool is_plain(Descriptor d) { return d.type == OZR_SPARSE_GENERAL && d.diagonal == OZR_SPARSE_NON_UNIT; }

template <class T, class I>
int sp2md(int op_a, Descriptor da, Opaque<I>* first, int op_b, Descriptor db, Opaque<I>* second, T alpha, T beta, T* c,
          int layout, I ldc) {
  if (!c || !first || !second) return OZR_SPARSE_NULL_ADDRESS;
  if (!valid_layout(layout) || !valid_operation(op_a) || !valid_operation(op_b) || ldc < 0)
    return OZR_SPARSE_INVALID_VALUE;
  Handle<T, I>*const ha = typed<T>(first), *const hb = typed<T>(second);
  if (!is_plain(da) || !is_plain(db) || !ha || !hb || ha->format != hb->format || ha->format == OZR_SPARSE_COO ||
      !ha->has_values() || !hb->has_values() || ha->layout_mismatch || hb->layout_mismatch)
    return OZR_SPARSE_NOT_SUPPORTED;
  if (ha->cols_of(op_a) / ha->block_size != hb->rows_of(op_b) / hb->block_size) return OZR_SPARSE_INVALID_VALUE;
  if (ha->block_size != hb->block_size) return OZR_SPARSE_NOT_SUPPORTED;
  if (!valid_dense(layout, ha->rows_of(op_a), hb->cols_of(op_b), ldc)) return OZR_SPARSE_INVALID_VALUE;

  const Applied<T, I> first_factor(*ha->inner, op_a), second_factor(*hb->inner, op_b);
  if (!first_factor || !second_factor) return OZR_SPARSE_INTERNAL_ERROR;
  Rows<T, I> a = first_factor, b = second_factor;
  if (ha->format == OZR_SPARSE_CSC) {  // these are the rows of the transposes
    std::swap(a, b);
    layout = layout == OZR_SPARSE_BY_ROWS ? OZR_SPARSE_BY_COLUMNS : OZR_SPARSE_BY_ROWS;
  }
  add_product<T, I>(a, b, {c, ldc, layout == OZR_SPARSE_BY_COLUMNS, alpha, beta});
  return OZR_SPARSE_SUCCESS;
}

}  // namespace

template <class T, class I>
void add_product(const Rows<T, I>& a, const Rows<T, I>& b, const DenseResult<T>& c) {
  if (a.rows <= 0) return;
  const int64_t size = a.block_size, down = c.by_columns ? size : size * c.ld,
                across = c.by_columns ? size * c.ld : size;
  if (size == 1) {
    update_rows(a, b, b.cols, c, [&](int64_t i) { add_row(a, b, i, c.alpha, c.c + i * down, across); });
  } else {
    const Product<T, I, BlockProduct<T>> product{
        a, b, {size, a.block_layout, b.block_layout, c.by_columns, c.ld, c.alpha}};
    update_rows(a, b, b.cols, c, [&](int64_t i) {
      product.template terms<true>(i, [&](int64_t j, auto add) { add(c.c + i * down + j * across); });
    });
  }
}

// clang-format off
#define EXPORT(w, p, T, I)                                                                                     \
  template void add_product(const Rows<T, I>&, const Rows<T, I>&, const DenseResult<T>&);                      \
  OZR_EXPORT(int32_t, ozr_sparse_##p##_sp2md_##w, (sp2md<T, I>), int32_t, Descriptor, Opaque<I>*, int32_t,     \
             Descriptor, Opaque<I>*, T, T, T*, int32_t, I)
OZR_FOR_SPARSE(EXPORT)
// clang-format on

}  // namespace ozr::sparse
