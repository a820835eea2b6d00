// Real symmetric products and updates, over blocks of whole columns of the stored triangle.
#include <cmath>

#include "blas/level2/gate.h"
#include "common/builds.h"
#include "common/road.h"
#include "common/team.h"
#include "common/work.h"
#include "core/blas/kernels.h"
#include "core/blas/symmetric_columns.h"

namespace ozr::blas {
namespace {

// Products and updates both split the triangle by columns but keep threads apart in different
// ways. A product writes to rows that other blocks also reach, so symv_on gives each block its own
// partial vector and adds these up afterwards. An update writes only into its own columns, so
// on_column_groups lets the threads work on the matrix directly. Calls with unsound arguments, a
// zero alpha or too little work go whole to the one-thread kernel, as does a product that gets no
// work memory.
bool is_upper(ozr_letter uplo) { return (*uplo | 32) == 'u'; }
// Threads may cut the triangle only if this holds; otherwise the kernel receives the arguments
// unchanged.
bool triangle_sound(ozr_letter uplo, int64_t n, int64_t lda) {
  return (is_upper(uplo) || (*uplo | 32) == 'l') && lda >= n;
}

// ---- product ----

// Columns of block j of t, all with about the same number of elements, cut at multiples of `step`.
Range triangle_block(int64_t n, int64_t t, int64_t j, bool upper, int64_t step) {
  // The first k columns at the short end hold k(k + 1)/2 elements. Setting this equal to each *
  // blocks and solving for k gives the root in `columns`.
  const double each = static_cast<double>(n * (n + 1) / 2 / t);
  const auto columns = [&](int64_t blocks) {  // at the short end, that hold so many blocks
    return static_cast<int64_t>((std::sqrt(each * 8.0 * blocks + 1) - 1) * 0.5);
  };
  // The upper triangle has its short columns first, the lower one last, so there the cut is
  // counted back from n. For n = 1000, t = 4 and step 8, the upper cuts are 0, 496, 704, 864, 1000
  // and the lower ones 0, 128, 288, 496, 1000. The ends are set outright, as rounding could miss
  // them; sharing a cut between neighbours leaves no gap or overlap.
  const auto cut = [&](int64_t i) {
    return i == 0 ? 0 : i == t ? n : (upper ? columns(i) : n - columns(t - i)) / step * step;
  };
  return {cut(j), cut(j + 1) - cut(j)};
}

// A partial result a block, then the sum in block order: the rounding depends on t, not on the team that ran.
template <class T>
void symv_on(int64_t t, ozr_letter uplo, ozr_in n, const T* alpha, const T* a, ozr_in lda, const T* x, ozr_in incx,
             const T* beta, T* y, ozr_in incy) {
  constexpr int64_t line = 64 / sizeof(T), one = 1;
  // Rounded up to whole cache lines, 1001 doubles to 1008, so that partials of neighbouring blocks
  // share no line if the memory starts on one.
  const int64_t length = (*n + line - 1) / line * line;
  // One vector for each of the t blocks, and a last one for alpha * x.
  const WorkArray<T> work(length * (t + 1));
  if (!work) return kernel::symv(uplo, n, alpha, a, lda, x, incx, beta, y, incy);
  OZR_ROAD("blas.symv.blocks");
  const bool upper = is_upper(uplo);
  const T unit = 1;
  T* const factors = work.data() + t * length;
  // The copy makes x contiguous and takes in alpha once, so the blocks need neither the increment
  // nor alpha. It must be finished before the team starts, since all blocks read it.
  kernel::copy(n, x, incx, factors, &one);
  kernel::scal(n, alpha, factors, &one);
  const auto block = [&](int64_t j) { return triangle_block(*n, t, j, upper, line); };
  // A stored element also stands for its mirror image, so a block writes to more rows than its
  // column numbers. Upper columns 496 to 703 reach rows 0 to 703; lower columns 496 to 999 reach
  // rows 496 to 999.
  const auto touched = [&](Range columns) {
    return upper ? Range{0, columns.end()} : Range{columns.first, *n - columns.first};
  };
  const core::DataCall call(t, {core::Elements::matrix(*n, *n, a, *lda)});
  run_team(call.threads(), [&](Team team) {
    const Range mine = block_split(t, team.size, team.rank);
    for (int64_t b = mine.first; b < mine.end(); ++b) {
      const Range columns = block(b);
      if (columns.empty()) continue;
      T* out = work.data() + b * length;
      // Only the touched rows are zeroed. The rest of the partial is not set here and must not be
      // read when the blocks are added up.
      std::fill_n(out + touched(columns).first, touched(columns).count, T(0));
      kernel::symv_columns(upper, 0, *n, columns.first, columns.end(), kernel::FullColumns<const T>{a, *lda}, factors,
                           out);
    }
  });
  // The block that touches all rows collects the others.
  T* total = work.data() + (upper ? t - 1 : 0) * length;
  // The collecting block must not be empty, or its vector would never have been zeroed. The 32
  // lines a thread that triangle_threads asks for ensure this, as they leave it at least 16
  // columns.
  for (int64_t b = upper ? 0 : 1; b < (upper ? t - 1 : t); ++b) {
    const Range rows = touched(block(b));
    // An empty block was skipped above, so its partial holds nothing to add.
    if (!block(b).empty()) {
      kernel::axpy(&rows.count, &unit, work.data() + b * length + rows.first, &one, total + rows.first, &one);
    }
  }
  // With a zero beta y is only written, so a NaN left in it does not reach the result.
  if (*beta == T(0)) kernel::copy(n, total, &one, y, incy);
  else kernel::axpby(n, &unit, total, &one, beta, y, incy);
}

template <class T>
void symv(ozr_letter uplo, ozr_in n, const T* alpha, const T* a, ozr_in lda, const T* x, ozr_in incx, const T* beta,
          T* y, ozr_in incy) {
  if (*n < 1) return;
  // With a zero alpha the matrix does not matter and only beta * y is left, which is no work for
  // threads.
  const bool sound = triangle_sound(uplo, *n, *lda) && *incx != 0 && *incy != 0 && *alpha != T(0);
  const int64_t threads = sound ? triangle_threads<T>(*n, 1) : 1;
  if (threads > 1) symv_on(threads, uplo, n, alpha, a, lda, x, incx, beta, y, incy);
  else kernel::symv(uplo, n, alpha, a, lda, x, incx, beta, y, incy);
}

// ---- updates ----

template <class T>
struct Vector {
  const T* data;
  // Kept as a pointer because the kernels take it so; the caller's variable must outlive the
  // update.
  ozr_in increment;
};

template <class T>
struct Pair {
  // Stands for the product u * v'. One pair of x with itself makes syr, two crossed pairs make
  // syr2.
  Vector<T> u, v;
};

// a := a + alpha * (the sum of u * v' over all pairs), on the stored part of some columns.
template <class T>
void update_columns(bool upper, int64_t n, Range columns, T alpha, std::initializer_list<Pair<T>> pairs, T* a,
                    int64_t lda) {
  const int64_t one = 1;
  for (int64_t j = columns.first; j < columns.end(); ++j) {
    // The diagonal belongs to both forms: for n = 5, column 2 covers rows 0 to 2 in the upper
    // triangle and 2 to 4 in the lower.
    const Range rows = upper ? Range{0, j + 1} : Range{j, n - j};
    for (const auto& [u, v] : pairs) {
      // Column j of u * v' is u times element j of v, so one axpy a pair updates it. No column
      // depends on another, so the grouping into threads does not change the values.
      const T factor = alpha * *slice_base(v.data, n, *v.increment, Range{j, 1});
      kernel::axpy(&rows.count, &factor, slice_base(u.data, n, *u.increment, rows), u.increment,
                   a + rows.first + j * lda, &one);
    }
  }
}

// Runs update(columns) on the threads' columns, or gives false when the update is not worth threads.
template <class T, class Update>
bool on_column_groups(ozr_letter uplo, int64_t n, const T* a, int64_t lda, bool sound, Update update) {
  // Two passes, as the triangle is both read and written.
  const int64_t threads = sound && triangle_sound(uplo, n, lda) ? triangle_threads<T>(n, 2) : 1;
  // Nothing has been written yet, so the caller can still run the whole update through the kernel.
  if (threads <= 1) return false;
  OZR_ROAD("blas.syr.columns");
  // Two thirds of the columns at the short end hold about 4/9 of the elements. For n = 960 and a
  // team of 4, the upper triangle gives 320, 320, 160 and 160 columns, the lower one 160, 160, 320
  // and 320.
  const int64_t short_columns = is_upper(uplo) ? 2 * n / 3 : n / 3;  // what the first half of the threads shares
  const core::DataCall call(threads, {core::Elements::matrix(n, n, a, lda)});
  run_team(call.threads(), [&](Team team) { update(two_group_split(n, short_columns, team.size, team.rank)); });
  return true;
}

template <class T>
void syr(ozr_letter uplo, ozr_in n, const T* alpha, const T* x, ozr_in incx, T* a, ozr_in lda) {
  if (*n < 1) return;
  const Vector<T> vx{x, incx};
  const bool threaded = on_column_groups(uplo, *n, a, *lda, *incx != 0 && *alpha != T(0), [&](Range columns) {
    update_columns(is_upper(uplo), *n, columns, *alpha, {{vx, vx}}, a, *lda);
  });
  if (!threaded) kernel::syr(uplo, n, alpha, x, incx, a, lda);
}

template <class T>
void syr2(ozr_letter uplo, ozr_in n, const T* alpha, const T* x, ozr_in incx, const T* y, ozr_in incy, T* a,
          ozr_in lda) {
  if (*n < 1) return;
  const Vector<T> vx{x, incx}, vy{y, incy};
  const bool threaded =
      on_column_groups(uplo, *n, a, *lda, *incx != 0 && *incy != 0 && *alpha != T(0), [&](Range columns) {
        // Both orders are needed to keep the result symmetric. With alpha = 1, x = (1, 2) and y =
        // (3, 4), element (0, 1) grows by 1 * 4 + 3 * 2 = 10, as (1, 0) would.
        update_columns(is_upper(uplo), *n, columns, *alpha, {{vx, vy}, {vy, vx}}, a, *lda);
      });
  if (!threaded) kernel::syr2(uplo, n, alpha, x, incx, y, incy, a, lda);
}

}  // namespace

#define EXPORT(p, T)                                                                                                  \
  OZR_EXPORT(void, ozr_blas_##p##symv, symv<T>, ozr_letter, ozr_in, const T*, const T*, ozr_in, const T*, ozr_in,     \
             const T*, T*, ozr_in)                                                                                    \
  OZR_EXPORT(void, ozr_blas_##p##syr, syr<T>, ozr_letter, ozr_in, const T*, const T*, ozr_in, T*, ozr_in)             \
  OZR_EXPORT(void, ozr_blas_##p##syr2, syr2<T>, ozr_letter, ozr_in, const T*, const T*, ozr_in, const T*, ozr_in, T*, \
             ozr_in)
OZR_FOR_REAL(EXPORT)

}  // namespace ozr::blas
