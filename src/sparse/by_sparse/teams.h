// How many threads a sum or product is worth.
#pragma once

#include "core/service/waking.h"
#include "sparse/row_teams.h"
#include "spblas/csr_with_csr.h"

namespace ozr::sparse {

using spblas::Cut;
using spblas::Product;
using spblas::Result;
using spblas::Scalars;

// The multiplications of a*b, but no more than are sure to be worth all threads, and none for one: counting them is
// serial work.
template <class T, class I>
int64_t work_of(const Rows<T, I>& a, const Rows<T, I>& b) {
  const int64_t threads = ozr_serv_get_max_threads(), plenty = threads > 1 ? 20000 * threads : 0;
  const int64_t each = a.area() * a.block_size;
  int64_t work = a.rows;
  for (int64_t i = 0; i < a.rows && work < plenty; ++i)
    for (int64_t p = a.first(i); p < a.end(i); ++p) work += 1 + (b.end(a.column(p)) - b.first(a.column(p))) * each;
  return work;
}

constexpr double a_product = 3e-3;  // microseconds
inline int64_t threads_for_products(int64_t rows, int64_t work) {
  return std::clamp<int64_t>(rows, 1, threads_for(work, a_product));
}
// The same for a dense result, whose rows don't depend on the team: one thread where it is done before others wake.
inline int64_t awake_threads_for(int64_t elements, double microseconds, core::TeamCost cost) {
  return core::awake_threads(threads_for(elements, microseconds, cost), microseconds);
}
// Of a result that is counted and then filled: it goes from cache to cache. As measured, products of a matrix with its
// own transpose take three quarters of the time.
inline int64_t threads_for_stages(int64_t rows, int64_t work, bool blocks) {
  const double alone = (blocks ? 1.2e-3 : 4e-3) * static_cast<double>(work);
  return std::clamp<int64_t>(rows, 1, threads_for(work, alone, {.late = 60}));
}

}  // namespace ozr::sparse
