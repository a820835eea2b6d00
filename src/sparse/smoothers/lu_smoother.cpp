// The LU smoother: a residual on threads, then two sweeps on one. The analysis copies each side of the diagonal in the
// order of its sweep, and the diagonal.
#include "sparse/kernels/lu_smoother.h"

#include "common/road.h"
#include "common/work.h"
#include "core/sparse/analyses.h"
#include "sparse/defaults.h"
#include "sparse/row_teams.h"

namespace ozr::sparse {
namespace {

using lu_smoother::BlockRows;

enum class Part { lower, diagonal, upper };

// The blocks on one side of the diagonal, or those on it.
template <class T, class I>
struct PackedPart {
  Array<I> start, end, index;
  Array<T> values;

  // The upper side goes last row first. Later fills keep each row's room; its entries may have been sorted since.
  bool fill(const Rows<T, I>& a, Part part) {
    const auto taken = [&](int64_t row, int64_t k) {
      const int64_t column = a.column(k);
      return part == (column < row ? Part::lower : column > row ? Part::upper : Part::diagonal);
    };
    if (!values && !lay_out(a, part, taken)) return false;
    for_rows(a, [&](int64_t row) {
      for (int64_t k = a.first(row), to = start[row]; k < a.end(row); ++k)
        if (taken(row, k)) {
          index[to] = static_cast<I>(a.column(k));
          std::copy_n(a.block(k), a.area(), &values[to++ * a.area()]);
        }
    });
    return true;
  }

  BlockRows<T> view() const { return {start.data(), end.data(), index.data(), values.data()}; }

 private:
  template <class Taken>
  bool lay_out(const Rows<T, I>& a, Part part, Taken taken) {
    if (!start.take(a.rows) || !end.take(a.rows)) return false;
    I count = 0;
    for (int64_t step = 0; step < a.rows; ++step) {
      const int64_t row = part == Part::upper ? a.rows - 1 - step : step;
      start[row] = count;
      for (int64_t k = a.first(row); k < a.end(row); ++k) count += taken(row, k);
      end[row] = count;
    }
    return index.take(count) && values.take(count * a.area());
  }
};

}  // namespace

// All of the matrix: with the caller's own values in the residual, a step could mix new ones with old.
template <class T, class I>
struct PackedSides : Record {
  PackedPart<T, I> lower, diagonal, upper;

  bool fill(const Rows<T, I>& a) {
    return lower.fill(a, Part::lower) && diagonal.fill(a, Part::diagonal) && upper.fill(a, Part::upper);
  }
};

namespace {

// `parts` make up the matrix. The sweeps take the first and the last one.
template <class T>
int smooth(const Rows<T, AnyIndex> a, std::initializer_list<BlockRows<T>> parts, const Call<T>& call) {
  const WorkArray<T> space(2 * a.rows * a.block_size);
  if (!space) return OZR_SPARSE_NO_MEMORY;
  T* const work = space.data();
  with_constant_size(a.block_size, [&](auto constant) {
    constexpr int Size = constant;
    const int64_t size = Size ? Size : a.block_size;
    for_rows(a, [&](int64_t row) {
      std::copy_n(call.x + row * size, size, work + row * size);
      update_block<Size>(work + row * size, [&](T* residual) {
        for (const BlockRows<T>& part : parts)
          for (int64_t k = part.start[row], end = part.end[row]; k < end; ++k)
            subtract_block<Size>(size, true, part.values + k * size * size, call.y + part.index[k] * size, residual);
      });
    });
    lu_smoother::sweep<Size, T>({.rows = a.rows,
                                 .block_size = size,
                                 .lower = *parts.begin(),
                                 .upper = *(parts.end() - 1),
                                 .diag_inv = call.diag_inv,
                                 .residual = work,
                                 .change = work + a.rows * size,
                                 .x = call.y});
  });
  return OZR_SPARSE_SUCCESS;
}

template <class T, class I>
int packed_step(const Means<T, I>& means, const Call<T>& call) {
  OZR_ROAD("sparse.lu_smoother.packed");
  const PackedSides<T, I>& sides = *means.packed;
  return smooth<T>(of_any_index<T, I>(*means.matrix), {sides.lower.view(), sides.diagonal.view(), sides.upper.view()},
                   call);
}

// Without the memory for copies, the default step serves.
template <class T, class I>
int analyse_smoother(Handle<T, I>& h, Plan<T, I>& plan) {
  constexpr int packed_size = 4;  // other blocks gain nothing
  const Purpose& purpose = plan.purpose;
  if (is_complex<T> || purpose.descriptor.type != OZR_SPARSE_GENERAL || purpose.op != OZR_SPARSE_PLAIN ||
      h.block_size != packed_size || h.rows != h.cols)
    return OZR_SPARSE_NOT_SUPPORTED;
  if constexpr (!is_complex<T>) {
    Shared<PackedSides<T, I>> sides = std::exchange(plan.means, {}).packed;
    if (!sides) sides = make<PackedSides<T, I>>();
    if (!sides || !sides->fill(*h.inner)) return OZR_SPARSE_SUCCESS;
    plan.means.procedure = packed_step<T, I>;
    plan.means.matrix = h.inner;
    plan.means.packed = std::move(sides);
  }
  return OZR_SPARSE_SUCCESS;
}

}  // namespace

template <class T, class I>
int default_lu_smoother(Handle<T, I>& h, const Call<T>& call) {
  const Rows<T, I>& a = *h.inner;
  return smooth<T>(of_any_index(a), {{a.row_start, a.row_end, a.col_index, a.values}}, call);
}

template int default_lu_smoother(Handle<float, int32_t>&, const Call<float>&);
template int default_lu_smoother(Handle<float, int64_t>&, const Call<float>&);
template int default_lu_smoother(Handle<double, int32_t>&, const Call<double>&);
template int default_lu_smoother(Handle<double, int64_t>&, const Call<double>&);

OZR_SPARSE_EXPORT_ANALYSIS(bsr_lu_smoother, analyse_smoother)

}  // namespace ozr::sparse
