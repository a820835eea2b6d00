// Solves with a block triangle or the block diagonal, without analysis: each diagonal block is factored as it is met.
#include "common/work.h"
#include "core/lapack/kernels.h"
#include "core/sparse/handle.h"
#include "sparse/defaults.h"
#include "sparse/kernels/block_sums.h"

namespace ozr::sparse {
namespace {

// The work arrays hold one diagonal block and one right-hand side at a time. run is const but
// writes them, so threads can't share an object. Test it before run, as any of the arrays may lack
// memory.
template <class T, class I>
class BlockSolve {
 public:
  BlockSolve(const Rows<T, I>& a, const Call<T>& call)
      : a_(a), call_(call), size_(a.block_size), lu_(a.area()), part_(size_), pivots_(size_) {}
  explicit operator bool() const { return lu_ && part_ && pivots_; }

  // The plain solve gathers what is known into the next row; a transposed one spreads each new row over the rest.
  void run() const {
    // With three lower block rows the plain solve goes 0, 1, 2 and the transposed one 2, 1, 0, as
    // the transpose of a lower triangle is an upper one. Upper triangles go the other way round.
    // Either way no row is used before it is final.
    const bool spread = call_.op != OZR_SPARSE_PLAIN, forward = is_lower(call_.descriptor) != spread;
    // From here on y holds the right-hand sides, and the solve works in place. With a zero alpha x
    // isn't read and no block is factored, so neither NaNs in x nor a singular block reach the
    // result.
    for (int64_t i = 0; i < a_.rows * size_; ++i)
      for (int64_t c = 0; c < call_.columns; ++c)
        y(i, c) = call_.alpha == T(0) ? T(0) : call_.alpha * call_.x[place(i, c, call_.ldx)];
    if (call_.alpha == T(0)) return;
    for (int64_t step = 0; step < a_.rows; ++step) {
      const int64_t i = forward ? step : a_.rows - 1 - step;
      if (!spread) for_triangle(i, [&](int64_t j, const T* block) { subtract(block, j, i); });
      if (!is_unit(call_.descriptor)) divide(i);
      if (spread) for_triangle(i, [&](int64_t j, const T* block) { subtract(block, i, j); });
    }
  }

 private:
  int64_t place(int64_t i, int64_t c, int64_t ld) const { return call_.by_rows() ? i * ld + c : i + c * ld; }
  T& y(int64_t i, int64_t c) const { return call_.y[place(i, c, call_.ldy)]; }
  // Of op(block).
  T element(const T* block, int64_t r, int64_t k) const {
    if (call_.op == OZR_SPARSE_PLAIN) return block[a_.in_block(r, k)];
    return call_.op == OZR_SPARSE_TRANSPOSE ? block[a_.in_block(k, r)] : conjugate(block[a_.in_block(k, r)]);
  }

  // Strictly beside the diagonal, so the row that subtract reads is never the one it writes.
  // Columns needn't be sorted, and blocks of the other triangle are passed over.
  template <class F>
  void for_triangle(int64_t i, F f) const {
    if (is_diagonal(call_.descriptor)) return;
    for (int64_t p = a_.first(i); p < a_.end(i); ++p)
      if (const int64_t j = a_.column(p); is_lower(call_.descriptor) ? j < i : j > i) f(j, a_.block(p));
  }

  void subtract(const T* block, int64_t from, int64_t to) const {
    for (int64_t r = 0; r < size_; ++r)
      for (int64_t c = 0; c < call_.columns; ++c) {
        T sum = 0;
        for (int64_t k = 0; k < size_; ++k) sum += element(block, r, k) * y(from * size_ + k, c);
        y(to * size_ + r, c) -= sum;
      }
  }

  // The block is laid out with op already applied, so one kind of solve with its factors serves
  // plain and transposed calls. Adding sums up duplicates, and a missing block stays zero, which
  // counts as singular.
  void divide(int64_t i) const {
    std::fill_n(lu_.data(), a_.area(), T(0));
    for (int64_t p = a_.first(i); p < a_.end(i); ++p)
      if (a_.column(p) == i)
        for (int64_t k = 0; k < size_; ++k)
          for (int64_t r = 0; r < size_; ++r) lu_[r + k * size_] += element(a_.block(p), r, k);
    int64_t info = 0;  // a singular block gives infinities, as a zero does in the solves by elements
    kernel::getrf(&size_, &size_, lu_.data(), &size_, pivots_.data(), &info);
    for (int64_t c = 0; c < call_.columns; ++c) {
      // The elements of a right-hand side may lie ldy apart in y, so they are gathered first.
      for (int64_t r = 0; r < size_; ++r) part_[r] = y(i * size_ + r, c);
      divide_by_factors(size_, lu_.data(), pivots_.data(), part_.data());
      for (int64_t r = 0; r < size_; ++r) y(i * size_ + r, c) = part_[r];
    }
  }

  const Rows<T, I> a_;
  const Call<T> call_;
  const int64_t size_;
  WorkArray<T> lu_, part_;
  WorkArray<int64_t> pivots_;
};

}  // namespace

template <class T, class I>
int solve_by_blocks(const Rows<T, I>& a, const Call<T>& call) {
  const BlockSolve<T, I> solve(a, call);
  if (!solve) return OZR_SPARSE_NO_MEMORY;
  solve.run();
  return OZR_SPARSE_SUCCESS;
}

#define INSTANTIATE(w, p, T, I) template int solve_by_blocks(const Rows<T, I>&, const Call<T>&);
OZR_FOR_SPARSE(INSTANTIATE)

}  // namespace ozr::sparse
