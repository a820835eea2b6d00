// The general matrix-vector product. Threads take rows or columns of the output; where the output is too short for
// that they take pieces of the input, and their partial results are added up.
#include "blas/level2/gate.h"
#include "common/builds.h"
#include "common/caches.h"
#include "common/road.h"
#include "common/team.h"
#include "common/work.h"
#include "core/blas/kernels.h"
#include "core/blas/small_multiply.h"
#include "ozr/serv.h"

namespace ozr::blas {
namespace {

// Adds the other partial vectors to the first one, elements r of each.
template <class T>
OZR_HOT void add_partials(T* first, int64_t length, int64_t partials, Range r) {
  for (int64_t u = 1; u < partials; ++u) {
    const T* other = first + u * length;
    for (int64_t i = r.first; i < r.end(); ++i) first[i] += other[i];
  }
}

template <class T>
struct Product {
  ozr_letter trans;
  int64_t m, n;
  const T* alpha;
  const T* a;
  ozr_in lda;
  const T* x;
  ozr_in incx;
  const T* beta;
  T* y;
  ozr_in incy;

  bool transposed() const { return (*trans | 32) != 'n'; }
  int64_t outputs() const { return transposed() ? n : m; }
  int64_t inputs() const { return transposed() ? m : n; }

  // Whether the columns stay in the nearest cache, even if they drive each other out of it, while rows go in bands
  // whose sums lie in registers.
  bool is_small() const {
    return (*trans | 32) == 'n' && m * n * sizeof(T) <= 8192 && n <= 64 && *lda >= m && *incx > 0 && *incy == 1;
  }

  // What the kernel can check only on the whole problem.
  bool sound() const {
    const char letter = *trans | 32;
    return (letter == 'n' || letter == 't' || letter == 'c') && *lda >= m && *incx != 0 && *incy != 0;
  }

  // to := alpha * piece of op(A) * its part of x + factor * to
  void piece(Range out, Range in, const T* factor, T* to, ozr_in increment) const {
    const Range &rows = transposed() ? in : out, &columns = transposed() ? out : in;
    kernel::gemv(trans, &rows.count, &columns.count, alpha, a + rows.first + columns.first * *lda, lda,
                 slice_base(x, inputs(), *incx, in), incx, factor, to, increment);
  }
  void outputs_of(Range out) const { piece(out, {0, inputs()}, beta, slice_base(y, outputs(), *incy, out), incy); }
  void whole() const { outputs_of({0, outputs()}); }

  int64_t threads() const;
  bool adds_partials(int64_t threads) const;
  Range rows_of(int64_t parts, int64_t part) const;
  void run(int64_t threads) const;
  void run_with_partials(int64_t threads, const WorkArray<T>& work) const;
};

// A short output with a long input.
template <class T>
bool Product<T>::adds_partials(int64_t threads) const {
  constexpr int64_t tall_rows = 80'000 / sizeof(T), few_columns = 800 / sizeof(T);
  if (transposed()) return m >= tall_rows && n <= few_columns;
  if constexpr (is_complex<T>) {
    const bool large = std::is_same_v<T, cfloat> && ozr_serv_cpu_detect() == cpu::avx512;
    const int64_t columns = std::is_same_v<T, cdouble> ? 4 : large ? 356 : 260;
    return m <= (large ? 436 : 340) && m < n && n > columns;
  } else {
    return m / threads <= 500 && n >= 512 / static_cast<int64_t>(sizeof(T)) * threads;
  }
}

template <class T>
int64_t Product<T>::threads() const {
  // Shorter dot products take as long, but for those that become vectors of columns.
  constexpr int64_t least_column = (is_complex<T> ? 80 : 40) / sizeof(T), tiny = is_complex<T> ? 0 : 4;
  const int64_t elements = (transposed() && m > tiny ? std::max(m, least_column) : m) * n;
  // Long vectors beside few columns take as long as these.
  const int64_t bytes =
      core::Elements::vector(inputs(), x, *incx).bytes() + core::Elements::vector(outputs(), y, *incy).bytes();
  const int64_t most = threads_for_elements<T>(elements + bytes / static_cast<int64_t>(sizeof(T)));
  if (most <= 1 || !processor_threads()) return 1;
  return outputs() >= most || adds_partials(most) ? most : 1;
}

// Rows of the output, cut where no two threads write into one cache line of y.
template <class T>
Range Product<T>::rows_of(int64_t parts, int64_t part) const {
  if constexpr (is_complex<T>) {
    const int64_t each = m / parts / 8 * 8, first = part * each;
    return {first, part == parts - 1 ? m - first : each};
  } else {
    // A reproducible split may not depend on where y lies.
    const bool by_address = *incy == 1 && cbwr::mode() == cbwr::off;
    return split_by_lines(m, parts, part, cache_line<T>, by_address ? before_in_line(y) : 0);
  }
}

template <class T>
void Product<T>::run_with_partials(int64_t threads, const WorkArray<T>& work) const {
  OZR_ROAD("blas.gemv.partials");
  const core::DataCall call(threads, {core::Elements::matrix(m, n, a, *lda)});
  run_team(call.threads(), [&](Team team) {
    const int64_t length = outputs(), one = 1;
    const T zero = 0, unit = 1;
    const Range mine = block_split(threads, team.size, team.rank);
    for (int64_t part = mine.first; part < mine.end(); ++part) {
      const Range in = block_split(inputs(), threads, part);
      T* const sums = work.data() + part * length;
      if (in.empty()) std::fill_n(sums, length, zero);
      else piece({0, length}, in, &zero, sums, &one);
    }
    team.barrier();
    const Range out = block_split(length, team.size, team.rank);
    if (out.empty()) return;
    add_partials(work.data(), length, threads, out);
    T* to = slice_base(y, length, *incy, out);
    if (*beta == zero) kernel::copy(&out.count, work.data() + out.first, &one, to, incy);
    else kernel::axpby(&out.count, &unit, work.data() + out.first, &one, beta, to, incy);
  });
}

template <class T>
void Product<T>::run(int64_t threads) const {
  if (adds_partials(threads)) {
    const WorkArray<T> work(outputs() * threads);
    return work ? run_with_partials(threads, work) : whole();
  }
  OZR_ROAD("blas.gemv.split");
  const auto part_of = [&](int64_t k) { return transposed() ? block_split(n, threads, k) : rows_of(threads, k); };
  // The kernel adds up few rows in another order, so a smaller team must not join them.
  const bool together = transposed() || m * static_cast<int64_t>(sizeof(T)) > 256 * threads;
  const core::DataCall call(threads, {core::Elements::matrix(m, n, a, *lda)});
  run_team(call.threads(), [&](Team team) {
    const Range mine = block_split(threads, team.size, team.rank);
    const int64_t step = together ? mine.count : 1;
    for (int64_t part = mine.first; part < mine.end(); part += step) {
      const int64_t first = part_of(part).first, end = part_of(part + step - 1).end();
      if (end > first) outputs_of({first, end - first});
    }
  });
}

template <class T>
void gemv(ozr_letter trans, ozr_in m, ozr_in n, const T* alpha, const T* a, ozr_in lda, const T* x, ozr_in incx,
          const T* beta, T* y, ozr_in incy) {
  if (*m < 1 || *n < 1) return;
  const Product<T> product{trans, *m, *n, alpha, a, lda, x, incx, beta, y, incy};
  if constexpr (!is_complex<T>)
    if (product.is_small()) return core::multiply_small_vector(*m, *n, *alpha, a, *lda, x, *incx, *beta, y);
  const int64_t threads = product.sound() && *alpha != T(0) ? product.threads() : 1;
  if (threads > 1) product.run(threads);
  else kernel::gemv(trans, m, n, alpha, a, lda, x, incx, beta, y, incy);
}

}  // namespace

#define EXPORT(p, T)                                                                                              \
  OZR_EXPORT(void, ozr_blas_##p##gemv, gemv<T>, ozr_letter, ozr_in, ozr_in, const T*, const T*, ozr_in, const T*, \
             ozr_in, const T*, T*, ozr_in)
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::blas
