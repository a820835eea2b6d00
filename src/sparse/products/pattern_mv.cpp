// mv of a general matrix without values: each entry counts as 1.
#include "common/road.h"
#include "common/work.h"
#include "sparse/defaults.h"
#include "sparse/products/procedures.h"
#include "sparse/row_teams.h"

namespace ozr::sparse {
namespace {

// Each stored row gives one result, the sum of x at its column indices; a row without entries
// still stores a sum of zero.
template <class T, class I>
int sum_rows(const Rows<T, I>& a, const VectorProduct<T>& p) {
  for_rows(a, [a, p](int64_t i) {
    Sum<T> sum = 0;
    fetch_ahead(a.col_index + a.first(i));
    for (int64_t k = a.first(i), end = a.end(i); k < end; ++k) sum += Sum<T>(p.x[a.column(k)]);
    p.store(i, T(sum));
  });
  return OZR_SPARSE_SUCCESS;
}

// The product with the transpose. Each thread has sums of its own, unless there are more of them than entries.
template <class T, class I>
int sum_columns(const Rows<T, I>& a, const VectorProduct<T>& p) {
  // With 1000 columns and 5005 entries at most 1 + 5005 / 1001 = 6 threads run; with no more
  // entries than columns, one.
  const int64_t threads = std::min(threads_for(a), 1 + span(a) / (a.cols + 1));
  const WorkArray<Sum<T>> sums(threads * a.cols);
  if (!sums) return OZR_SPARSE_NO_MEMORY;
  run_team(threads, [&](Team team) {
    Sum<T>* const own = sums.data() + team.rank * a.cols;
    std::fill_n(own, a.cols, Sum<T>(0));
    const Range rows = rows_by_work(a, team.size, team.rank), columns = block_split(a.cols, team.size, team.rank);
    for (int64_t i = rows.first; i < rows.end(); ++i) {
      const Sum<T> x(p.x[i]);
      for (int64_t k = a.first(i), end = a.end(i); k < end; ++k) own[a.column(k)] += x;
    }
    // The totals below read the sums of every thread, so all rows must have been added first.
    team.barrier();
    for (int64_t j = columns.first; j < columns.end(); ++j) {
      Sum<T> sum = 0;
      // Goes up to the size of the team, as only its members have set their sums to zero.
      for (int64_t rank = 0; rank < team.size; ++rank) sum += sums[rank * a.cols + j];
      p.store(j, T(sum));
    }
  });
  return OZR_SPARSE_SUCCESS;
}

}  // namespace

template <class T, class I>
int pattern_product(const Handle<T, I>& h, const Call<T>& c) {
  OZR_ROAD("sparse.mv.pattern");
  // True for CSR as it lies and for other formats transposed: then each stored line is a row of
  // op(A). Conjugation changes nothing, as entries are 1.
  const bool by_rows = (c.op == OZR_SPARSE_PLAIN) == (h.format == OZR_SPARSE_CSR);
  return (by_rows ? sum_rows<T, I> : sum_columns<T, I>)(h.arrays(), product_of(c));
}

#define INSTANTIATE(w, p, T, I) template int pattern_product(const Handle<T, I>&, const Call<T>&);
OZR_FOR_SPARSE(INSTANTIATE)

}  // namespace ozr::sparse
