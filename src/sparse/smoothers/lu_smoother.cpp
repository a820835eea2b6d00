// The LU smoother: a residual on threads, then two sweeps on one. The analysis copies each side of the diagonal in the
// order of its sweep.
#include "sparse/kernels/lu_smoother.h"

#include "common/road.h"
#include "common/work.h"
#include "core/sparse/analyses.h"
#include "sparse/defaults.h"
#include "sparse/row_teams.h"

namespace ozr::sparse {
namespace {

using lu_smoother::BlockRows;

// The blocks on one side of the diagonal.
template <class T, class I>
struct PackedSide {
  Array<I> start, end, index;
  Array<T> values;

  // The upper side goes last row first. Later ones only get new values.
  bool fill(const Rows<T, I>& a, bool lower) {
    const auto taken = [&](int64_t row, int64_t k) {
      return lower ? a.column(k) < row : a.column(k) > row && a.column(k) < a.rows;
    };
    if (!values && !lay_out(a, lower, taken)) return false;
    for_rows(a, [&](int64_t row) {
      for (int64_t k = a.first(row), to = start[row]; k < a.end(row); ++k)
        if (taken(row, k)) std::copy_n(a.block(k), a.area(), &values[to++ * a.area()]);
    });
    return true;
  }

  BlockRows<T, I> view() const { return {start.data(), end.data(), index.data(), values.data()}; }

 private:
  template <class Taken>
  bool lay_out(const Rows<T, I>& a, bool lower, Taken taken) {
    if (!start.take(a.rows) || !end.take(a.rows)) return false;
    I count = 0;
    for (int64_t step = 0; step < a.rows; ++step) {
      const int64_t row = lower ? step : a.rows - 1 - step;
      start[row] = count;
      for (int64_t k = a.first(row); k < a.end(row); ++k) count += taken(row, k);
      end[row] = count;
    }
    if (!index.take(count) || !values.take(count * a.area())) return false;
    for_rows(a, [&](int64_t row) {
      for (int64_t k = a.first(row), to = start[row]; k < a.end(row); ++k)
        if (taken(row, k)) index[to++] = static_cast<I>(a.column(k));
    });
    return true;
  }
};

}  // namespace

template <class T, class I>
struct PackedSides : Record {
  PackedSide<T, I> lower, upper;
};

namespace {

template <class T, class I>
int smooth(const Rows<T, I> a, BlockRows<T, I> lower, BlockRows<T, I> upper, const Call<T>& call) {
  const WorkArray<T> space(2 * a.rows * a.block_size);
  if (!space) return OZR_SPARSE_NO_MEMORY;
  T* const work = space.data();
  with_constant_size(a.block_size, [&](auto constant) {
    constexpr int Size = constant;
    const int64_t size = Size ? Size : a.block_size;
    for_rows(a, [&](int64_t row) {
      std::copy_n(call.x + row * size, size, work + row * size);
      update_block<Size>(work + row * size, [&](T* residual) {
        for (int64_t k = a.first(row); k < a.end(row); ++k)
          subtract_block<Size>(size, true, a.values + k * size * size, call.y + a.column(k) * size, residual);
      });
    });
    lu_smoother::sweep<Size, T, I>({.rows = a.rows,
                                    .block_size = size,
                                    .lower = lower,
                                    .upper = upper,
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
  return smooth<T, I>(*means.matrix, sides.lower.view(), sides.upper.view(), call);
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
    if (!sides || !sides->lower.fill(*h.inner, true) || !sides->upper.fill(*h.inner, false)) return OZR_SPARSE_SUCCESS;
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
  const BlockRows<T, I> both{a.row_start, a.row_end, a.col_index, a.values};
  return smooth(a, both, both, call);
}

template int default_lu_smoother(Handle<float, int32_t>&, const Call<float>&);
template int default_lu_smoother(Handle<float, int64_t>&, const Call<float>&);
template int default_lu_smoother(Handle<double, int32_t>&, const Call<double>&);
template int default_lu_smoother(Handle<double, int64_t>&, const Call<double>&);

OZR_SPARSE_EXPORT_ANALYSIS(bsr_lu_smoother, analyse_smoother)

}  // namespace ozr::sparse
