// X X^H and X B X^H into a dense matrix. A thread owns whole lines of it, whatever the layout: column j of these
// products is made as row j is, with the conjugates on the other side.
#include "core/service/data_rates.h"
#include "core/sparse/by_sparse.h"
#include "sparse/by_sparse/dense.h"
#include "sparse/by_sparse/teams.h"
#include "sparse/utilities.h"

namespace ozr::sparse {
namespace {

template <class T>
T conjugate_if(bool wanted, T v) {
  return wanted ? conjugate(v) : v;
}

// What the upper triangle of order n has of line i.
Range upper_part(bool by_columns, int64_t n, int64_t i) { return by_columns ? Range{0, i + 1} : Range{i, n - i}; }

// The upper triangle of A A^H, given both factors.
template <class T, class I>
void products_of_rows(const Rows<T, I>& a, const Rows<T, I>& adjoint, const DenseResult<T>& c) {
  const int64_t n = a.rows;
  const int64_t work = work_of(a, adjoint);
  const double alone =
      7.5e-4 * static_cast<double>(work) + core::time_to_read(static_cast<double>(n * n / 2 * sizeof(T)));
  spblas::RowDealer lines(n);
  run_team(awake_threads_for(work + n * n / 8, alone, {.late = 30}), [&](Team team) {
    const Product<T, I, Scalars, Cut::upper> row{a, adjoint};
    const Product<T, I, Scalars, Cut::lower> column{a, adjoint};
    lines.deal(team, [&, alpha = c.alpha](int64_t i) {
      T* const line = c.line(i);
      c.apply_beta(i, upper_part(c.by_columns, n, i));
      if (c.by_columns) column.template terms<true>(i, [=](int64_t j, T v) { line[j] += alpha * conjugate(v); });
      else row.template terms<true>(i, [=](int64_t j, T v) { line[j] += alpha * v; });
    });
  });
}

// The upper triangle of A^H A without a transpose: every thread goes through A and picks the columns that are its
// lines.
template <class T, class I>
void products_of_columns(const Rows<T, I>& a, const DenseResult<T>& result) {
  const int64_t n = a.cols, work = (span(a) / (a.rows + 1) / 2 + 1) * span(a) + n * n / 8;
  run_team(threads_for_products(n, work), [&](Team team) {
    const DenseResult<T> c = result;
    const Range mine = triangle_split(n, team.size, team.rank, c.by_columns);
    for (int64_t i = mine.first; i < mine.end(); ++i) c.apply_beta(i, upper_part(c.by_columns, n, i));
    for (int64_t r = 0; r < a.rows; ++r)
      for (int64_t first = a.first(r), end = a.end(r), p = first; p < end; ++p) {
        const int64_t i = a.column(p);
        if (i < mine.first || i >= mine.end()) continue;
        const T factor = c.alpha * conjugate_if(!c.by_columns, a.values[p]);
        for (int64_t q = first; q < end; ++q)
          if (const int64_t j = a.column(q); c.by_columns ? j <= i : j >= i)
            c.line(i)[j] += factor * conjugate_if(c.by_columns, a.values[q]);
      }
  });
}

constexpr int lanes = 4;  // lines of X B X^H that share one pass over X

// Up to `lanes` lines of the result. `work` gets those of X B, or of B X^H, interleaved.
template <class T, class I>
OZR_HOT void triple_lines(Rows<T, I> x, const T* b, int64_t ldb, const DenseResult<T>& c, Range lines,
                          T* __restrict work) {
  std::fill_n(work, x.cols * lanes, T(0));
  for (int64_t lane = 0, i = lines.first; lane < lines.count; ++lane, ++i) {
    c.apply_beta(i, {0, x.rows});
    for (int64_t p = x.first(i); p < x.end(i); ++p) {
      const T factor = conjugate_if(c.by_columns, x.values[p]), *const line = b + x.column(p) * ldb;
      for (int64_t l = 0; l < x.cols; ++l) work[l * lanes + lane] += factor * line[l];
    }
  }
  for (int64_t j = 0; j < x.rows; ++j) {
    T sum[lanes] = {};
    for (int64_t p = x.first(j); p < x.end(j); ++p) {
      const T factor = conjugate_if(!c.by_columns, x.values[p]);
      for (int lane = 0; lane < lanes; ++lane) sum[lane] += work[x.column(p) * lanes + lane] * factor;
    }
    for (int64_t lane = 0; lane < lines.count; ++lane) c.line(lines.first + lane)[j] += c.alpha * sum[lane];
  }
}

template <class T, class I>
int triple_product(const Rows<T, I>& x, const T* b, int64_t ldb, const DenseResult<T>& c) {
  const int64_t groups = (x.rows + lanes - 1) / lanes, each = x.cols * lanes + 16;  // apart by a cache line
  const int64_t threads = threads_for_products(groups, (x.rows + x.cols) * (x.rows + span(x)) / lanes);
  const WorkArray<T> work(threads * each);
  if (!work) return OZR_SPARSE_NO_MEMORY;
  spblas::RowDealer dealer(groups);
  run_team(threads, [&](Team team) {
    dealer.deal(team, [&](int64_t group) {
      const int64_t first = group * lanes;
      triple_lines(x, b, ldb, c, {first, std::min<int64_t>(lanes, x.rows - first)}, &work[team.rank * each]);
    });
  });
  return OZR_SPARSE_SUCCESS;
}

// Null unless it is CSR with values of this precision.
template <class T, class H>
auto* usable_csr(H* a) {
  auto* const h = typed<T>(a);
  return h && h->format == OZR_SPARSE_CSR && h->has_values() ? h : nullptr;
}

template <class T, class H>
int syrkd(int op, H* a, T alpha, T beta, T* c, int layout, int64_t ldc) {
  if (!c || !a) return OZR_SPARSE_NULL_ADDRESS;
  if (!valid_operation(op) || ldc < 0) return OZR_SPARSE_INVALID_VALUE;
  auto* const h = usable_csr<T>(a);
  if (!h) return OZR_SPARSE_NOT_SUPPORTED;
  if (!valid_dense(layout, a->rows_of(op), a->rows_of(op), ldc)) return OZR_SPARSE_INVALID_VALUE;
  const DenseResult<T> result{c, ldc, layout == OZR_SPARSE_BY_COLUMNS, alpha, beta};
  if (op == OZR_SPARSE_PLAIN) {
    const Applied adjoint(*h->inner, OZR_SPARSE_CONJUGATE_TRANSPOSE);
    if (!adjoint) return OZR_SPARSE_INTERNAL_ERROR;
    products_of_rows(*h->inner, adjoint, result);
  } else {
    products_of_columns(*h->inner, result);
  }
  return OZR_SPARSE_SUCCESS;
}

template <class T, class H>
int syprd(int op, H* a, const T* b, int layout_b, int64_t ldb, T alpha, T beta, T* c, int layout_c, int64_t ldc) {
  if (!a || !b || !c) return OZR_SPARSE_NULL_ADDRESS;
  if (!valid_operation(op) || ldb < 0 || ldc < 0) return OZR_SPARSE_INVALID_VALUE;
  auto* const h = usable_csr<T>(a);
  if (layout_b != layout_c || !h) return OZR_SPARSE_NOT_SUPPORTED;
  if (!valid_dense(layout_b, a->cols_of(op), a->cols_of(op), ldb) ||
      !valid_dense(layout_c, a->rows_of(op), a->rows_of(op), ldc))
    return OZR_SPARSE_INVALID_VALUE;
  const Applied x(*h->inner, op == OZR_SPARSE_PLAIN ? op : OZR_SPARSE_CONJUGATE_TRANSPOSE);
  if (!x) return OZR_SPARSE_INTERNAL_ERROR;
  return triple_product(x, b, ldb, {c, ldc, layout_c == OZR_SPARSE_BY_COLUMNS, alpha, beta});
}

}  // namespace

// clang-format off
#define EXPORT(w, p, T, I)                                                                                           \
  OZR_EXPORT(int32_t, ozr_sparse_##p##_syrkd_##w, syrkd, int32_t, Opaque<I>*, T, T, T*, int32_t, I)                  \
  OZR_EXPORT(int32_t, ozr_sparse_##p##_syprd_##w, syprd, int32_t, Opaque<I>*, const T*, int32_t, I, T, T, T*, int32_t, I)
OZR_FOR_SPARSE(EXPORT)
// clang-format on

}  // namespace ozr::sparse
