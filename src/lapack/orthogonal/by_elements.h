// Long reflectors applied by threads that have elements of all of them, and the rows or columns of C that these change.
// So they share V too, and C can be as narrow as it likes. They meet once or twice for each block.
#pragma once

#include "core/lapack/block_reflector.h"
#include "lapack/orthogonal/factored.h"

namespace ozr::lapack {

// Subtracts V * op(T) * (V^H * C) from C for one block after another, or (C * V) * op(T) * V^H on
// the right, where V holds a block's reflectors and T is its triangular factor. Each thread keeps
// one range of elements throughout. It first adds its share to the squares V^H * V of all blocks,
// from which the factors are finished, a block per thread in turn. Then, for each block, every
// thread multiplies its part of V and C, the shares are added up and multiplied by T, and each
// thread changes only its own part of C.
template <class T>
struct ByElements {
  Application<T> by;

  int64_t work_size(int64_t threads) const { return by.factors_size() + product_size() + threads * own_size(); }

  void run(int64_t threads, T* work) const {
    const auto& q = by.q;
    // The factors and the common sum are shared; after them comes one slot of own_size() for each
    // thread. Others read the squares and products in it at a fixed step, so its layout must agree
    // with own_size().
    T *const factors = work, *const common_sum = factors + by.factors_size(),
             *const slots = common_sum + product_size();
    run_team(threads, [&](Team team) {
      const Range mine = block_split(q.order, team.size, team.rank);
      T *const squares = slots + team.rank * own_size(), *const products = squares + by.factors_size();
      T *const own_sum = products + 2 * product_size(), *const triangle = own_sum + product_size();
      // The triangle of a block counts once in the sum, so a single thread takes it, whoever's
      // elements lie there.
      for (int64_t b = 0; b < q.blocks(); ++b) square(b, mine, b % team.size == team.rank, squares);
      team.barrier();
      for (int64_t b = team.rank; b < q.blocks(); b += team.size) finish_factor(b, {slots, own_size()}, team, factors);

      const bool narrow = by.others() <= 8;  // each thread adds up everything sooner than they meet
      T* const sum = narrow ? own_sum : common_sum;
      for (int64_t step = 0; step < q.blocks(); ++step) {
        const int64_t b = by.block_at(step), turn = step % 2 * product_size();  // others may still read the last one
        const auto r = q.block(b);
        multiply(r, mine, triangle, products + turn);
        // Completes the products of all threads and, in the first step, the factors too, since
        // finish_factor has no barrier after it.
        team.barrier();
        finish(r.count, factors + b * q.width * q.width, narrow ? Range{0, by.others()} : by.part(team),
               {slots + by.factors_size() + turn, own_size()}, team.size, sum);
        if (!narrow) team.barrier();
        // No barrier is needed after this: the next multiply reads only the elements of C that the
        // same thread changed, and a common sum is not overwritten before the next barrier.
        subtract(r, mine, triangle, sum);
      }
    });
  }

 private:
  int64_t product_size() const { return by.q.width * by.others(); }
  // Squares of all blocks, products for two alternating steps, a sum of its own and a copied
  // triangle.
  int64_t own_size() const { return by.factors_size() + 3 * product_size() + by.q.width * by.q.width; }

  struct Slots {
    const T* first;
    int64_t step;
  };
  // Overwrites `to` with the first thread's share, so it needs no clearing.
  static void add(Slots slots, int threads, int64_t count, T* to) {
    std::copy_n(slots.first, count, to);
    for (int thread = 1; thread < threads; ++thread) {
      const T* const other = slots.first + thread * slots.step;
      for (int64_t i = 0; i < count; ++i) to[i] += other[i];
    }
  }

  // The count is negative if the ranges are apart: {0, 4} and {10, 5} give {10, -6}.
  static Range common(Range a, Range b) {
    const int64_t first = std::max(a.first, b.first);
    return {first, std::min(a.end(), b.end()) - first};
  }
  // With rows 0 to 99 and 8 reflectors, the triangle is 0 to 7 going forward and 92 to 99 going
  // backward; the rectangle is the rest.
  Range triangle_of(const ReflectorsInPlace<T>& r) const {
    return {by.q.kind.backward ? r.rows.end() - r.count : r.rows.first, r.count};
  }
  Range rectangle_of(const ReflectorsInPlace<T>& r) const {
    return {r.rows.first + (by.q.kind.backward ? 0 : r.count), r.rows.count - r.count};
  }
  const T* at(const ReflectorsInPlace<T>& r, int64_t element) const {
    return r.v + (element - r.rows.first) * (by.q.kind.rowwise ? by.q.lda : 1);
  }

  void square(int64_t b, Range mine, bool with_triangle, T* to) const {
    const auto r = by.q.block(b);
    const Range own = common(rectangle_of(r), mine);
    core::multiply_reflectors<T>(
        {r.count, std::max<int64_t>(own.count, 0), with_triangle ? at(r, triangle_of(r).first) : nullptr,
         at(r, own.first), by.q.lda, by.q.kind.backward, by.q.kind.rowwise},
        to + b * by.q.width * by.q.width, by.q.width);
  }

  // Adds only the strict triangle that the factor needs. Of 3 reflectors going forward, column 2
  // takes rows 0 and 1; going backward, column 0 takes rows 1 and 2.
  void finish_factor(int64_t b, Slots squares, Team team, T* factors) const {
    const int64_t width = by.q.width, first = b * width * width, count = by.q.block(b).count;
    for (int64_t j = 0; j < count; ++j) {
      const int64_t column = first + j * width, above = by.q.kind.backward ? j + 1 : 0;
      add({squares.first + column + above, squares.step}, team.size, by.q.kind.backward ? count - above : j,
          factors + column + above);
    }
    core::finish_factor(by.q.kind.backward, count, by.q.tau + b * width, factors + first, width);
  }

  // body(elements, these of V, leading dimension)
  template <class Body>
  void on_own(const ReflectorsInPlace<T>& r, Range mine, T* scratch, Body&& body) const {
    // The triangle is copied because its ones and zeros are not stored in place. Going forward
    // with 4 reflectors, element 2 gets two stored values, then 1 and 0. The body may run twice,
    // once or not at all.
    const Range triangle = triangle_of(r), in_it = common(triangle, mine), beside = common(rectangle_of(r), mine);
    if (!in_it.empty()) {
      const int64_t down = by.q.kind.rowwise ? r.count : 1, across = by.q.kind.rowwise ? 1 : in_it.count;
      for (int64_t i = 0; i < in_it.count; ++i)
        for (int64_t v = 0, e = in_it.first + i - triangle.first; v < r.count; ++v) {
          const bool stored = by.q.kind.backward ? v > e : v < e;
          scratch[i * down + v * across] =
              stored ? at(r, in_it.first + i)[v * (by.q.kind.rowwise ? 1 : by.q.lda)] : T(v == e ? 1 : 0);
        }
      body(in_it, scratch, by.q.kind.rowwise ? r.count : in_it.count);
    }
    if (!beside.empty()) body(beside, at(r, beside.first), by.q.lda);
  }

  // Rowwise storage holds the adjoint of V, so the two letters change places.
  char plain() const { return by.q.kind.rowwise ? 'C' : 'N'; }  // V
  char adjoint() const { return by.q.kind.rowwise ? 'N' : 'C'; }

  void multiply(const ReflectorsInPlace<T>& r, Range mine, T* scratch, T* product) const {
    const int64_t others = by.others();
    // The products below add to this, and a thread without elements in the block must still leave
    // zeros, as finish adds every slot.
    std::fill_n(product, r.count * others, T(0));
    on_own(r, mine, scratch, [&](Range own, const T* v, int64_t ldv) {
      if (by.left)
        serial::gemm(adjoint(), 'N', r.count, others, own.count, T(1), v, ldv, by.c + own.first, by.ldc, T(1), product,
                     r.count);
      else
        serial::gemm('N', plain(), others, r.count, own.count, T(1), by.c + own.first * by.ldc, by.ldc, v, ldv, T(1),
                     product, others);
    });
  }

  // Some columns of the whole product, or rows, times the triangular factor.
  void finish(int64_t count, const T* factor, Range some, Slots products, int threads, T* whole) const {
    const char uplo = by.q.kind.backward ? 'L' : 'U', op = *by.factor_op();
    const int64_t others = by.others(), width = by.q.width;
    if (some.empty()) return;
    if (by.left) {
      const int64_t first = some.first * count;
      add({products.first + first, products.step}, threads, count * some.count, whole + first);
      serial::trmm('L', uplo, op, 'N', count, some.count, T(1), factor, width, whole + first, count);
    } else {
      // Some rows of a product are not contiguous, unlike the columns above, so each column is
      // added by itself.
      for (int64_t j = 0; j < count; ++j) {
        const int64_t first = some.first + j * others;
        add({products.first + first, products.step}, threads, some.count, whole + first);
      }
      serial::trmm('R', uplo, op, 'N', some.count, count, T(1), factor, width, whole + some.first, others);
    }
  }

  void subtract(const ReflectorsInPlace<T>& r, Range mine, T* scratch, const T* whole) const {
    const int64_t others = by.others();
    on_own(r, mine, scratch, [&](Range own, const T* v, int64_t ldv) {
      if (by.left)
        serial::gemm(plain(), 'N', own.count, others, r.count, T(-1), v, ldv, whole, r.count, T(1), by.c + own.first,
                     by.ldc);
      else
        serial::gemm('N', adjoint(), others, own.count, r.count, T(-1), whole, others, v, ldv, T(1),
                     by.c + own.first * by.ldc, by.ldc);
    });
  }
};

}  // namespace ozr::lapack
