// Multiplies of small elements on kernel interface 1. Only the many-core model has kernels for integers there:
// elsewhere they are widened to double precision, multiplied, and rounded back.
#pragma once

#include "blas/gemm/stripes.h"
#include "core/blas/low_precision/call.h"

namespace ozr::blas {

struct ThreadGrid {
  int64_t rows, columns;
  int64_t tasks() const { return rows * columns; }
};

// run(rows, columns) for every cell, whatever the size of the team.
template <class Run>
void on_grid(ThreadGrid g, int64_t m, int64_t n, Run&& run) {
  run_team(g.tasks(), [&](Team team) {
    // The team may be smaller than the grid, so each thread steps by the team's size: of 6 cells,
    // thread 0 of 4 takes cells 0 and 4.
    for (int64_t t = team.rank; t < g.tasks(); t += team.size)
      run(last_takes_rest(m, g.rows, t % g.rows), last_takes_rest(n, g.columns, t / g.rows));
  });
}

inline ThreadGrid conversion_grid(int64_t m, int64_t n) {
  const int64_t t = ozr_serv_domain_get_max_threads(OZR_DOMAIN_BLAS);
  // Columns are cut first, about 50 to a task, and the threads left over cut the rows: 8 threads,
  // m = 1000 and n = 200 give 2 rows by 4 columns of tasks. With m = 60 the rows drop to 1.
  const int64_t columns = std::clamp<int64_t>(n / 50, 1, t), rows = std::max<int64_t>(t / columns, 1);
  return {m < 50 * rows ? std::max<int64_t>(m / 50, 1) : rows, columns};
}

inline ThreadGrid multiply_grid(int64_t m, int64_t n) {
  int64_t t = ozr_serv_domain_get_max_threads(OZR_DOMAIN_BLAS);
  const int64_t least_columns = m < 144 ? 4 : m < 288 ? 2 : 1;
  if (n < least_columns * t) t = std::max<int64_t>(n / least_columns, 1);
  if (const int64_t stripes = ozr_serv_get_num_stripes(); stripes > 0) {
    const int64_t rows = std::min(stripes, t);
    return {rows, std::max<int64_t>(t / rows, 1)};
  }
  ThreadGrid g{1, t};
  // Each step halves an even number of columns and doubles the rows, so the product stays t. For t
  // = 8, m = 600 and n = 400 it goes from 1 x 8 to 2 x 4 and stops there, since 100 columns a task
  // exceed 96.
  while (g.columns % 2 == 0 && !(n / t <= 192 && n / g.columns > 96) && m / g.rows >= 144 && g.rows < 4) {
    g.rows *= 2;
    g.columns /= 2;
  }
  return g;
}

// An operand or a result in double precision.
struct Widened {
  int64_t ld;
  WorkArray<double> memory;
  // The 8 extra keep ld off multiples of 64, so that columns don't all start at the same offset in
  // a page: 500 rows give 520, not 512.
  Widened(int64_t rows, int64_t columns) : ld((rows + 63) / 64 * 64 + 8), memory(ld * columns, 4096) {}
  double* at(int64_t i, int64_t j) const { return memory.data() + i + j * ld; }

  template <class E>
  void fill(const blas_matrix& x, double offset) const {
    on_grid(conversion_grid(x.rows, x.cols), x.rows, x.cols, [&](Range rows, Range columns) {
      const auto lines = core::Lines<E>::of_a(x);
      for (int64_t j = columns.first; j < columns.end(); ++j)
        for (int64_t i = rows.first; i < rows.end(); ++i) *at(i, j) = offset + *lines.from(i, j).data;
    });
  }
};

// C := alpha*sums + beta*C + co, rounded once; sum(i, j) gives one of the sums.
template <class F, class Sum>
void round_sums(const LowCall<F>& g, const Sum& sum) {
  const auto kind = core::offset_of_c(g.offsetc);
  const auto offset = [&](int64_t i, int64_t j) -> double {
    using core::OffsetOfC;
    if (kind == OffsetOfC::none) return 0;
    // With one_a_row co is indexed by row, otherwise by column. Without an offset the function has
    // returned by now, so co isn't read.
    return g.co[kind == OffsetOfC::one ? 0 : kind == OffsetOfC::one_a_row ? i : j];
  };
  on_grid(conversion_grid(g.m, g.n), g.m, g.n, [&](Range rows, Range columns) {
    for (int64_t j = columns.first; j < columns.end(); ++j)
      for (int64_t i = rows.first; i < rows.end(); ++i) {
        int32_t& to = g.c[i + j * g.ldc];
        const double product = g.alpha * sum(i, j) + (g.beta == 0 ? 0 : g.beta * double(to));
        // co is added before the value is limited to int32_t: a product of 3e9 with co = -1e9
        // gives 2e9, where limiting first would give 1147483647.
        to = core::round_and_saturate(product + offset(i, j));
      }
  });
}

template <class F>
void multiply_in_double(const LowCall<F>& g) {
  const Widened a(g.m, g.k), b(g.k, g.n), c(g.m, g.n);
  if (a.memory.missing(F::routine) || b.memory.missing(F::routine) || c.memory.missing(F::routine)) {
    // Not by the integer kernels: those round before they add offsets, and their sums run over.
    const auto rows = core::Lines<typename F::A>::of_a(g.matrix_a());
    const auto columns = core::Lines<typename F::B>::of_b(g.matrix_b());
    return round_sums(g, [&](int64_t i, int64_t j) {
      // Double keeps these sums exact for long: 16-bit elements with 16-bit offsets make factors
      // of at most 65536 in size and products of at most 2^32, so 2^21 of them fit in its 53 bits.
      double sum = 0;
      for (int64_t l = 0; l < g.k; ++l)
        sum += (double(*rows.from(i, l).data) + g.ao) * (double(*columns.from(j, l).data) + g.bo);
      return sum;
    });
  }
  OZR_ROAD("low_precision.in_double");
  // The offsets go into the widened operands, so the multiply needs none; alpha, beta and co wait
  // for round_sums.
  a.fill<typename F::A>(g.matrix_a(), g.ao);
  b.fill<typename F::B>(g.matrix_b(), g.bo);
  const double one = 1, zero = 0;
  on_grid(multiply_grid(g.m, g.n), g.m, g.n, [&](Range rows, Range columns) {
    kernel::gemm("N", "N", &rows.count, &columns.count, &g.k, &one, a.at(rows.first, 0), &a.ld, b.at(0, columns.first),
                 &b.ld, &zero, c.at(rows.first, columns.first), &c.ld);
  });
  round_sums(g, [&](int64_t i, int64_t j) { return *c.at(i, j); });
}

template <class F>
void low_precision_driver_v1(const LowCall<F>& g) {
  ThreadGrid grid = multiply_grid(g.m, g.n);
  if constexpr (g.is_integer) {
    if (!ozr_serv_cpuisqjx()) return multiply_in_double(g);
  } else {
    const int64_t t = ozr_serv_domain_get_max_threads(OZR_DOMAIN_BLAS);
    // Looks for a divisor of t near its square root: for t = 12 rows stops at 4 and stays, giving
    // 4 x 3; for t = 7 it falls from 3 to 1, giving 1 x 7.
    int64_t rows = 1;
    while (rows * rows < t) ++rows;
    while (t % rows) --rows;
    grid = {rows, t / rows};
  }
  on_grid(grid, g.m, g.n, [&](Range rows, Range columns) { kernel::gemm(g.block(rows, columns)); });
}

}  // namespace ozr::blas
