// Conversions that give BSR: from and to CSR arrays, to another block size, transposed.
#include "core/sparse/conversions.h"
#include "sparse/convert/blocks.h"
#include "sparse/utilities.h"

namespace ozr::sparse {
namespace {

// Entries in one place add up. Blocks that lie apart are made close together first.
template <class T, class I>
int csr_to_bsr(const BlockJob<I>& job, const Rows<T, I>& csr, Rows<T, I> bsr, int64_t stride) {
  // A block must fit into its stride, tested by division to avoid overflow: size 3 with stride 8
  // is refused, as 8 / 3 is 2.
  if (csr.rows < 0 || bsr.block_size < 1 || bsr.block_size > stride / bsr.block_size) return OZR_SPARSE_INVALID_VALUE;
  const Grouped<T, I> groups{csr, bsr.block_size};
  const int64_t threads = threads_for(csr), area = bsr.area();
  // Rounded up, so 7 rows in blocks of 3 give 3 block rows, the last with one row of entries.
  bsr.rows = (csr.rows + bsr.block_size - 1) / bsr.block_size;
  // The number of columns isn't passed in, so the largest index gives it. Starting below the base
  // makes a matrix without entries come out with 0 block columns.
  I last = static_cast<I>(job.base - 1);
  for (int64_t p = 0, entries = span(csr); p < entries; ++p) last = std::max(last, csr.col_index[p]);
  bsr.cols = (last - job.base + bsr.block_size) / bsr.block_size;

  if (job.output == job.count) {
    const Result<T, I> result{bsr, threads};
    if (!result.count(groups) || result.add_up()) return OZR_SPARSE_NO_MEMORY;
    // The caller finds the number of blocks in the first row start. With base 1 and starts 1, 3, 5
    // it becomes 4.
    bsr.row_start[0] = static_cast<I>(bsr.first(bsr.rows));
    return OZR_SPARSE_SUCCESS;
  }
  // Undoes what a counting call left there, before the first row is read.
  bsr.row_start[0] = job.base;
  T* const spread = bsr.values;
  const bool apart = job.output > 0 && stride != area;
  const int64_t count = bsr.first(bsr.rows);
  // fill_groups puts blocks one area apart, so for a wider stride it works in this array.
  const WorkArray<T> close(apart ? count * area : 0);
  if (!close) return OZR_SPARSE_NO_MEMORY;
  if (apart) bsr.values = close.data();
  if (job.output == job.pattern) bsr.values = nullptr;
  const int status = fill_groups(groups, bsr, threads);
  // With area 4 and stride 6, block 3 moves from 12 to 18. The elements between blocks are left as
  // they were.
  for (int64_t d = 0; apart && d < count; ++d) std::copy_n(&close[d * area], area, spread + d * stride);
  return status;
}

// Goes over each block row once for each row of elements in it. It runs in one thread, since with
// zeros dropped the place of an entry depends on all before it.
template <class T, class I>
int bsr_to_csr(const BlockJob<I>& job, const Rows<T, I>& csr, const Rows<T, I>& bsr, int64_t stride) {
  const int64_t size = bsr.block_size;
  int64_t next = 0;
  csr.row_start[0] = job.base;
  for (int64_t i = 0; i < bsr.rows; ++i)
    for (int64_t r = 0; r < size; ++r) {
      for (int64_t p = bsr.first(i); p < bsr.end(i); ++p)
        for (int64_t c = 0; c < size; ++c) {
          const int64_t element = p * stride + bsr.in_block(r, c);
          // Skipping before next moves on keeps the output without gaps, and the row ends count
          // just what was kept.
          if (job.drop_zeros == 1 && bsr.values[element] == T(0)) continue;
          if (job.output != job.pattern) csr.values[next] = bsr.values[element];
          csr.col_index[next++] = static_cast<I>(bsr.column(p) * size + c + job.base);
        }
      // The ends lie one past the starts in the same array, so this is also the start of the next
      // row.
      csr.row_end[i * size + r] = static_cast<I>(next + job.base);
    }
  return OZR_SPARSE_SUCCESS;
}

// Both views get the same row count, which is in elements when going to BSR and in blocks when
// going to CSR. csr_to_bsr works out the block rows and columns itself.
template <class T, class I>
int csrbsr(const BlockJob<I>* job, const I* rows, const I* size, const I* stride, T* csr_values, I* csr_index,
           I* csr_start, T* bsr_values, I* bsr_index, I* bsr_start) {
  const int base = job->base;
  const Rows<T, I> csr{*rows, 0, 1, base, 0, csr_start, csr_start + 1, csr_index, csr_values};
  const Rows<T, I> bsr{*rows, 0, *size, base, job->block_layout != 0, bsr_start, bsr_start + 1, bsr_index, bsr_values};
  return job->to_csr ? bsr_to_csr(*job, csr, bsr, *stride) : csr_to_bsr(*job, csr, bsr, *stride);
}

// Blocks in one place add up. Null without memory.
template <class T, class I>
Owned<Matrix<T, I>> group_blocks(const Rows<T, I>& a, int64_t size) {
  // The new size must be a multiple of the old one and divide the matrix evenly; bsrbsr checks
  // both. With equal sizes r is 1, and the effect is to merge repeated blocks.
  const int64_t r = size / a.block_size, threads = threads_for(a);
  auto c = Matrix<T, I>::shaped({a.rows / r, a.cols / r, size, a.base, a.block_layout});
  if (!c) return nullptr;
  const Grouped<T, I> groups{a, r};
  const Result<T, I> result{*c, threads};
  if (!result.count(groups) || result.add_up() || !c->take_entries(c->nnz(), true)) return nullptr;
  return fill_groups<T, I>(groups, *c, threads) ? nullptr : std::move(c);
}

// Needs sorted rows, where equal columns are neighbours: 1, 4, 4 is found, but 4, 1, 4 would not
// be.
template <class T, class I>
bool repeats_blocks(const Rows<T, I>& sorted) {
  for (int64_t i = 0; i < sorted.rows; ++i) {
    const I *const first = sorted.col_index + sorted.first(i), *const end = sorted.col_index + sorted.end(i);
    if (std::adjacent_find(first, end) != end) return true;
  }
  return false;
}

template <class T, class I>
I bsrbsr(Opaque<I>* a, I size, int layout, int, Opaque<I>** out) {
  const Handle<T, I>* const h = typed<T>(a);
  if (!h || !h->inner) return OZR_SPARSE_INTERNAL_ERROR;
  if (!h->has_values()) return OZR_SPARSE_NOT_SUPPORTED;
  if (size < 1) return OZR_SPARSE_INVALID_VALUE;
  // From blocks of 4, size 8 groups, 2 splits and 6 is refused. An equal size counts as grouping.
  const bool group = size % h->block_size == 0;
  if (!group && h->block_size % size) return sizes_unrelated;
  if (group && (h->rows_of(OZR_SPARSE_PLAIN) % size || h->cols_of(OZR_SPARSE_PLAIN) % size)) return sizes_not_divisible;
  Matrix<T, I> sorted(h->arrays());
  if (make_sorted(sorted)) return no_work_memory;
  // The parts of repeated blocks would alternate.
  const bool merge = !group && repeats_blocks(sorted);
  // Splitting two blocks in column 3 into halves would give columns 6, 7, 6, 7. Added up first,
  // they give 6, 7.
  const Owned<Matrix<T, I>> merged = merge ? group_blocks(sorted, sorted.block_size) : nullptr;
  if (merge && !merged) return no_work_memory;
  auto c = group ? group_blocks(sorted, size) : split_blocks<T, I>(merged ? *merged : sorted, size);
  if (!c || !valid_layout(layout)) return no_result;
  c->block_layout = block_layout_of(layout);
  return publish(make_handle(OZR_SPARSE_BSR, std::move(c)), out) ? no_result : 0;
}

// Block size and layout are ignored here. Values are conjugated for the conjugate op alone; any
// other op gives the plain transpose.
template <class T, class I>
int transpose_bsr(Opaque<I>* a, I, int, int op, Opaque<I>** out) {
  const Handle<T, I>* const h = typed<T>(a);
  if (!h || !h->inner) return OZR_SPARSE_INTERNAL_ERROR;
  return publish(make_handle(OZR_SPARSE_BSR, transpose_of(*h->inner, op == OZR_SPARSE_CONJUGATE_TRANSPOSE)), out);
}

}  // namespace

// clang-format off
#define EXPORT(w, p, T, I)                                                                                            \
  OZR_EXPORT(int32_t, ozr_sparse_##p##_csrbsr_##w, csrbsr, const BlockJob<I>*, const I*, const I*, const I*,          \
             T*, I*, I*, T*, I*, I*)                                                                                  \
  OZR_EXPORT(I, ozr_sparse_##p##_bsrbsr_##w, bsrbsr<T>, Opaque<I>*, I, int32_t, int32_t, Opaque<I>**)                 \
  OZR_EXPORT(int32_t, ozr_sparse_##p##_convert_bsr_transpose_##w, transpose_bsr<T>, Opaque<I>*, I, int32_t, int32_t,  \
             Opaque<I>**)
OZR_FOR_SPARSE(EXPORT)
// clang-format on

}  // namespace ozr::sparse
