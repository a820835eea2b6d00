// The steps on a packed front, and its serial partial factorizations.
#include "core/lapack/front.h"

#include "common/work.h"
#include "core/lapack/kernels.h"

namespace ozr::lapack {

// Sorts the panel's columns into triangle and rows. With width 2 and one row below, a00 a10 a20
// a11 a21 becomes a00 a10 a11 a20 a21.
template <class T>
void Front<T>::open(int64_t p, T* scratch) const {
  const View v = view(p);
  if (v.below == 0) return;  // the triangle is all there is
  // The rows move towards the end, so the last column goes first and nothing unread is
  // overwritten. The triangle waits in scratch, as the rows may land on its old place.
  for (int64_t u = v.width; u-- > 0;) {
    T* const column = v.triangle + packed_start(v.width + v.below, u);
    T* const rest = column + v.width - u;
    std::copy(column, rest, scratch + packed_start(v.width, u));
    std::copy_backward(rest, rest + v.below, v.rows + (u + 1) * v.below);
  }
  std::copy_n(scratch, packed_start(v.width, v.width), v.triangle);
}

// The reverse of open. The rows now move towards the front, so the columns go in ascending order.
template <class T>
void Front<T>::close(int64_t p, T* scratch) const {
  const View v = view(p);
  if (v.below == 0) return;
  std::copy_n(v.triangle, packed_start(v.width, v.width), scratch);
  for (int64_t u = 0; u < v.width; ++u) {
    T* const column = v.triangle + packed_start(v.width + v.below, u);
    std::copy_n(v.rows + u * v.below, v.below, column + v.width - u);
    std::copy_n(scratch + packed_start(v.width, u), v.width - u, column);
  }
}

// Adds -L*D*L^T of panel s, restricted to the columns of p, to the triangle of p.
template <class T>
void Front<T>::apply(int64_t s, int64_t p, T* scratch) const {
  const View from = view(s), to = view(p);
  // The rows of s start at its end. If s ends at column 64 and p starts at 128, the first 64 of
  // them are skipped.
  const T* const lines = from.rows + to.first - from.end();
  T *const multipliers = scratch, *const product = scratch + panels_.width * panels_.width;
  for (int64_t c = 0; c < from.width; ++c) {
    // Works for either form: the diagonal and rows hold D and L, or 1/D and L*D. Their product is
    // the other factor, and the sign turns the later additions into a subtraction.
    const T factor = -from.triangle[packed_start(from.width, c)];
    for (int64_t i = 0; i < to.width; ++i) multipliers[i + c * to.width] = factor * lines[i + c * from.below];
  }
  const T one = 1, zero = 0;
  kernel::gemm("N", "T", &to.width, &to.width, &from.width, &one, lines, &from.below, multipliers, &to.width, &zero,
               product, &to.width);
  // The product is a full square, of which only the packed lower triangle is wanted.
  for (int64_t c = 0; c < to.width; ++c)
    for (int64_t i = c; i < to.width; ++i) to.triangle[packed_start(to.width, c) + i - c] += product[i + c * to.width];
}

// Reads the multipliers that apply(s, p) left in scratch, so it must run before the next apply.
// Threads with disjoint rows write disjoint elements.
template <class T>
void Front<T>::apply_rows(int64_t s, int64_t p, Range rows, const T* scratch) const {
  const View from = view(s), to = view(p);
  const T one = 1;
  if (rows.empty()) return;
  kernel::gemm("N", "T", &rows.count, &to.width, &from.width, &one, from.rows + to.end() - from.end() + rows.first,
               &from.below, scratch, &to.width, &one, to.rows + rows.first, &to.below);
}

// Unpacks the triangle into a square in scratch, factors it there and packs it again in the form
// asked for.
template <class T>
void Front<T>::factor(int64_t p, T* scratch) const {
  const View v = view(p);
  const int64_t w = v.width;
  T* const l = scratch;
  for (int64_t c = 0; c < w; ++c) {
    std::fill_n(l + c * w, c, T(0));
    std::copy_n(v.triangle + packed_start(w, c), w - c, l + c + c * w);
  }
  eliminate(w, l, w, scratch + panels_.width * panels_.width);
  for (int64_t c = 0; c < w; ++c) {
    T *const to = v.triangle + packed_start(w, c), *const column = l + c + c * w;
    // With D = 4 and 8 below it, reciprocals stores 0.25 and 8, factors stores 4 and 2. scratch
    // ends with 0.25 and 2 in both cases, for finish_rows.
    const T pivot = column[0], reciprocal = inverse(pivot);
    if (form_ == FrontForm::reciprocals) std::copy_n(column, w - c, to);
    for (int64_t i = 1; i < w - c; ++i) column[i] *= reciprocal;
    if (form_ == FrontForm::factors) std::copy_n(column, w - c, to);
    to[0] = form_ == FrontForm::factors ? pivot : reciprocal;
    column[0] = reciprocal;
  }
}

template <class T>
void Front<T>::finish_rows(int64_t p, Range rows, const T* scratch) const {
  const View v = view(p);
  const T one = 1;
  if (rows.empty()) return;
  T* const mine = v.rows + rows.first;
  // The solve with L^T leaves L*D in the rows. It takes the diagonal as ones, so the reciprocals
  // stored there are not read.
  kernel::trsm("R", "L", "T", "U", &rows.count, &v.width, &one, scratch, &v.width, mine, &v.below);
  if (form_ == FrontForm::factors)
    for (int64_t c = 0; c < v.width; ++c)
      for (int64_t i = 0; i < rows.count; ++i) mine[i + c * v.below] *= scratch[c + c * v.width];
}

// Halves the order until at most 16 columns remain, which are eliminated one at a time. The block
// below the first half is solved, then its product is subtracted from the second half.
template <class T>
void Front<T>::eliminate(int64_t n, T* a, int64_t ld, T* spare) {
  if (n <= 16) {
    for (int64_t p = 0; p < n; ++p) {
      const T* const column = a + p * ld;
      const T reciprocal = inverse(column[p]);
      for (int64_t c = p + 1; c < n; ++c) {
        const T factor = reciprocal * column[c];
        for (int64_t i = c; i < n; ++i) a[i + c * ld] -= column[i] * factor;
      }
    }
    return;
  }
  const int64_t h = n / 2, rest = n - h;
  const T one = 1, minus = -1;
  T* const below = a + h;
  const auto divided = [&](const T* from, int64_t rows) {  // L instead of L*D
    for (int64_t c = 0; c < h; ++c) {
      const T reciprocal = inverse(a[c + c * ld]);
      for (int64_t i = 0; i < rows; ++i) spare[i + c * rows] = from[i + c * ld] * reciprocal;
    }
  };
  eliminate(h, a, ld, spare);
  // spare holds L of the upper half for the solve, then L of the rows below for the product. After
  // that it is free for the recursion.
  divided(a, h);
  kernel::trsm("R", "L", "T", "U", &rest, &h, &one, spare, &h, below, &ld);
  divided(below, rest);
  // L*D in below times L^T in spare gives the update without a separate multiplication by D.
  kernel::gemm("N", "T", &rest, &rest, &h, &minus, below, &ld, spare, &rest, &one, below + h * ld, &ld);
  eliminate(rest, below + h * ld, ld, spare);
}

// The header only declares these methods, so other sources link to the instances made here.
#define INSTANTIATE(p, T) template class Front<T>;
OZR_FOR_ELEMENTS(INSTANTIATE)

}  // namespace ozr::lapack

namespace {

using namespace ozr;
using lapack::Front, lapack::FrontForm;

// Takes the panels from left to right, each updated by the factored panels before it, and then
// factored or closed.
template <class T>
void eliminate(const Front<T>& front, T* scratch) {
  const lapack::Panels& panels = front.panels();
  const int64_t factored = panels.factored_count();
  for (int64_t p = 0; p < panels.count(); ++p) {
    const Range rows{0, front.rows_below(p)};
    front.open(p, scratch);
    for (int64_t s = 0; s < std::min(p, factored); ++s) {
      front.apply(s, p, scratch);
      front.apply_rows(s, p, rows, scratch);
    }
    if (p < factored) {
      front.factor(p, scratch);
      front.finish_rows(p, rows, scratch);
    } else {
      front.close(p, scratch);
    }
  }
  // Factored panels stay open until now because later panels read their rows.
  for (int64_t p = 0; p < factored; ++p) front.close(p, scratch);
}

// An empty front or no columns to eliminate leaves ap as it is.
template <class T, FrontForm form>
int64_t factor(T* ap, ozr_in n, ozr_in k, T*, T*) {
  constexpr int64_t width = 64, narrow = 16;
  if (*n <= 0 || *k <= 0) return 0;
  if (const WorkArray<T> scratch(Front<T>::scratch_size(width)); scratch) {
    eliminate(Front<T>(ap, {*n, *k, width}, form), scratch.data());
  } else {
    // If memory cannot be had, panels of 16 columns make do with 512 elements on the stack instead
    // of 8192, at the price of smaller matrix products.
    T local[2 * narrow * narrow];
    eliminate(Front<T>(ap, {*n, *k, narrow}, form), local);
  }
  return 0;
}

}  // namespace

#define EXPORT(p, T)                                                                                             \
  OZR_EXPORT(int64_t, ozr_lapack_x##p##spffrt2, (factor<T, FrontForm::reciprocals>), T*, ozr_in, ozr_in, T*, T*) \
  OZR_EXPORT(int64_t, ozr_lapack_x##p##spffrtx, (factor<T, FrontForm::factors>), T*, ozr_in, ozr_in, T*, T*)
OZR_FOR_ELEMENTS(EXPORT)
