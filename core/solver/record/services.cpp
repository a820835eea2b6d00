// The way of right sides through the record drivers, and the inversion of diagonal blocks.
#include "core/solver/record/services.h"

#include "core/solver/kernels/solve_loops.h"
#include "core/solver/threaded/record.h"

namespace ozr::solver {
namespace {

// Each column is multiplied by the part that is inverted already.
template <class T>
void invert_triangle(int64_t order, T* a, SolveTriangle shape) {
  const SolveBlock<T> whole{a, order, order, order};
  for (int64_t done = 0; done < order; ++done) {
    // A lower triangle is worked from its last column back, an upper one from its first forward,
    // so the finished columns always form one triangle next to column j. With order 3 and lower, j
    // runs 2, 1, 0 and `inverted` starts at 3, 2, 1 with lengths 0, 1, 2.
    const int64_t j = shape.lower ? order - 1 - done : done;
    const Range inverted{shape.lower ? j + 1 : 0, done};
    T& pivot = a[j + j * order];
    if (!shape.unit) pivot = 1 / pivot;
    if (inverted.empty()) continue;
    T* const column = a + inverted.first + j * order;
    // For the lower triangle with columns (2, 4) and (0, 5), the last pivot is already 1/5. The 4
    // becomes 4/5 here, then -2/5 by the scale of -1/2.
    multiply_triangle(whole.part(inverted, inverted), shape, Columns<T>{column, 1, order});
    const T scale = shape.unit ? -1 : -pivot;
    for (int64_t i = 0; i < done; ++i) column[i] *= scale;
  }
}

}  // namespace

template <class I, class T>
int solving(SolverData<I>& data) {
  namespace driver = threaded::record;
  driver::gather<T>(data);
  const int error = data.record.nrhs == 1 ? driver::solve_one<T>(data) : driver::solve_many<T>(data);
  return error ? error : driver::scatter<T>(data);
}

template <class I, class T>
void invert_block(Method method, const Panel<I, T>& panel, T* inverse) {
  const int64_t width = panel.width;
  for (int64_t j = 0; j < width; ++j) std::copy_n(panel.l + j * panel.height, width, inverse + j * width);
  invert_triangle(width, inverse, {.unit = method.kind != Kind::cholesky});
  // The unit pass above left the diagonal alone, so this one still finds the pivots of U there and
  // inverts them.
  if (method.has_u()) invert_triangle(width, inverse, {.lower = false});
}

#define INSTANTIATE(b, I, R)                                \
  template int solving<I, R>(SolverData<I>&);               \
  template int solving<I, std::complex<R>>(SolverData<I>&); \
  template void invert_block(Method, const Panel<I, R>&, R*);
OZR_FOR_SOLVER(INSTANTIATE)

}  // namespace ozr::solver
