// Analysed mm of CSR and BSR handles, and products of blocks that need no analysis.
#include <bit>

#include "common/road.h"
#include "sparse/products/panels.h"
#include "sparse/products/procedures.h"
#include "sparse/products/shares.h"
#include "spblas/runs.h"

namespace ozr::sparse {
namespace {

template <class T, class I>
void by_rows(const Rows<T, I>& a, Range rows, const PanelProduct<T>& p) {
  if (a.block_size == 1) multiply_by_vectors<false>(a, rows, p);
  else multiply_by_vectors<true>(a, rows, p);
}

// The run of the classic entries, which is at its best where rows of X fill a cache line.
template <class T, class I>
void by_classic_run(const Rows<T, I>& a, bool by_rows, const PanelProduct<T>& p) {
  const I m = a.rows, n = p.columns, k = a.cols, ldx = p.ldx, ldy = p.ldy;
  spblas::csr_mm<T, I>({'n', 'g'}, a.base, by_rows, &m, &n, &k, &p.alpha, a.values, a.col_index, a.row_start, a.row_end,
                       p.x, &ldx, p.y, &ldy, &p.beta);
}

// Some columns at a time, and some rows, which stay in the cache while the columns go by. Scattered ones would fetch
// much of X again for each run of rows, so all of them go by for the same columns.
template <class T, class I>
void by_columns(const Rows<T, I>& a, bool scattered, const PanelProduct<T>& all) {
  constexpr int64_t cached_elements = 1 << 14, together = 4;
  const int64_t run = scattered ? a.rows : 1 + cached_elements * a.rows / (a.rows + span(a) + 1);
  shares_of_rows(a, all.columns, false).for_each([&](int64_t, Range rows) {
    for (int64_t first = rows.first; first < rows.end(); first += run)
      for (int64_t c = 0; c < all.columns; c += together) {
        const Range some{first, std::min(run, rows.end() - first)};
        PanelProduct<T> p = all;
        p.x += c * p.ldx;
        p.y += c * p.ldy;
        with_vectors([&]<int> {
          with_constant_size<together>(std::min(together, all.columns - c), [&](auto count) {
            if constexpr (count == 1) multiply_rows(a, some, p);
            else if constexpr (count > 1) multiply_few_columns<count, false, false>(a, some, p);
          });
        });
      }
  });
}

// Blocks with operands by columns: some rows at a time, which stay in the cache while the columns go by.
template <class T, class I>
void blocks_by_columns(const Rows<T, I>& a, const PanelProduct<T>& all) {
  constexpr int64_t cached_elements = 1 << 14;
  const int64_t run = 1 + cached_elements * a.rows / (a.rows + span(a) * a.area() + 1);
  shares_of_rows(a, all.columns, false).for_each([&](int64_t, Range rows) {
    for (int64_t first = rows.first; first < rows.end(); first += run)
      for (int64_t c = 0; c < all.columns; ++c) {
        VectorProduct<T> p = all;
        p.x += c * all.ldx;
        p.y += c * all.ldy;
        BlockProcedures<T, I>::multiply(a, {}, {first, std::min(run, rows.end() - first)}, p);
      }
  });
}

// The block rows from `first` on.
template <class T, class I>
Rows<T, I> rest_of(Rows<T, I> a, int64_t first) {
  a.rows -= first;
  a.row_start += first;
  a.row_end += first;
  return a;
}

// Operands by columns, through a copy of some columns of X by rows: an entry then meets them all in a cache line or
// two. False, with nothing done, where the copy costs more than it saves, or without memory for it.
template <class T, class I>
bool through_copy(const Rows<T, I>& a, bool scattered, const PanelProduct<T>& all) {
  if (all.columns <= 4) return false;
  // As measured: what a row of the copy and one of the result cost, in entries. A large team reads most of the copy
  // from the caches of other cores.
  constexpr bool slow = std::is_same_v<T, cdouble>;
  const int64_t threads = shares_of_rows(a, all.columns).count(), far = threads > 2 ? threads : 1;
  const int64_t for_x = far * (all.columns < 9 ? (scattered && far == 1 ? 5 : 12) : slow ? 8 : far == 1 ? 3 : 4);
  const int64_t for_y = slow ? 4 : 0;
  if (a.block_size > 1 ? span(a) * a.block_size <= 5 * std::max(a.rows, a.cols)
                       : span(a) <= for_x * a.cols + for_y * a.rows)
    return false;
  const int64_t size = a.block_size, ld = std::min<int64_t>(all.columns, 128 / sizeof(T));
  const int64_t run = 1 + 63 / size, tile_size = run * size * ld;
  const auto shares = shares_of_rows(a, ld);
  const WorkArray<T> x(a.cols * size * ld), tiles(shares.count() * tile_size);
  if (!x || !tiles) return false;
  OZR_ROAD("sparse.mm.through_copy");
  for (int64_t done = 0; done < all.columns; done += ld) {
    const int64_t width = std::min(ld, all.columns - done);
    shares.for_each([&](int64_t k, Range) {
      const Range mine = block_split(a.cols * size, shares.count(), k);
      for (int64_t top = mine.first; top < mine.end(); top += 32)
        for (int64_t c = 0; c < width; ++c)
          for (int64_t i = top; i < std::min(top + 32, mine.end()); ++i)
            x[i * ld + c] = all.x[i + (done + c) * all.ldx];
    });
    shares.for_each([&](int64_t k, Range rows) {
      T* const tile = tiles.data() + k * tile_size;
      const VectorProduct<T> result = all;
      for (int64_t first = rows.first; first < rows.end(); first += run) {
        const int64_t count = std::min(run, rows.end() - first);
        by_rows<T>(rest_of(a, first), {0, count}, {{T(1), T(0), x.data(), tile}, width, ld, ld, all.fetches});
        for (int64_t c = 0; c < width; ++c)
          for (int64_t i = 0; i < count * size; ++i)
            result.store(first * size + i + (done + c) * all.ldy, tile[i * ld + c]);
      }
    });
  }
  return true;
}

// The other kernel takes any number of columns at once, and can ask for rows of X ahead of time. As measured, that is
// worth more than the leaner loop where rows of A are long, or those of X and lie apart.
template <class T, class I>
bool suits_classic_run(const Rows<T, I>& a, const Means<T, I>& means, const Call<T>& call) {
  if (a.block_size > 1 || !call.by_rows()) return false;
  const int64_t bytes = call.columns * sizeof(T), entries = span(a);
  if (call.columns == 3) return sizeof(real_t<T>) == 4;
  if (!std::has_single_bit(static_cast<uint64_t>(call.columns)) || bytes > 128) return false;
  if (bytes == 128) return entries < 12 * a.rows && !(means.scattered && is_complex<T>);
  return entries < 32 * a.rows || (bytes == 64 && !means.scattered);
}

// Whether the rows of X that follow each other lie apart, are long, and don't stay in the cache.
template <class T, class I>
bool fetches_rows(const Rows<T, I>& a, const Means<T, I>& means, const Call<T>& call) {
  const int64_t row = call.columns * sizeof(T), cache = int64_t{1} << 20;
  return means.scattered && row > (is_complex<T> ? 32 : 64) && a.cols * row > cache;
}

// Whether the default procedure has a better loop for A^T than the transposed copy, on one thread: it meets 1, 2, 4 ..
// columns in one vector. The copy is better where its rows are long, or have next to nothing. As measured.
template <class T, class I>
bool suits_default_loop(const Rows<T, I>& a, const Means<T, I>& means, const Call<T>& call) {
  const int64_t columns = call.columns, entries = span(a);
  const bool wide = sizeof(T) == 16;
  if (!std::has_single_bit(static_cast<uint64_t>(columns)) || entries < 4 * a.rows) return false;
  if (means.made_uneven && (call.by_rows() ? columns * sizeof(T) <= 32 : columns <= 2)) return true;
  if (call.by_rows() || columns < 4) return false;
  if (columns == 4) return !wide || means.made_uneven;
  return columns <= 16 && entries < 32 * a.rows && (means.scattered || (columns == 8 && !wide));
}

// With the transpose of a flat matrix the default procedure only touches the rows of Y that have entries, after it has
// scaled Y. Without it most of a call would go into rows with none or few. On one thread the same goes for short rows
// that only the transposed copy has in many lengths. It pays while rows of Y are short and, unless neighbours are used
// together, the cache holds them; by columns also where it can't hold X.
template <class T, class I>
bool suits_default(const Rows<T, I>& a, const Means<T, I>& means, const Call<T>& call) {
  if (call.descriptor.type != OZR_SPARSE_GENERAL || call.op == OZR_SPARSE_PLAIN || a.block_size > 1) return false;
  const int64_t row = call.columns * sizeof(T), cache = int64_t{4} << 20;
  const bool cached = a.rows * row < cache, flat = a.rows >= 2 * a.cols;
  if (ozr_serv_get_max_threads() > 1)
    return (call.by_rows() ? a.rows >= 4 * a.cols && call.columns <= 8 : flat) && 2 * span(a) < a.rows &&
           a.rows * call.columns > 5000 && cached;
  if (suits_default_loop(a, means, call)) return true;
  const bool uneven = means.made_uneven && span(a) < 6 * std::min(a.rows, a.cols);
  if (!uneven && !(flat && span(a) < 3 * a.rows)) return false;
  if (flat && 4 * span(a) < a.rows && cached) return true;  // most rows of Y have none
  if (!means.scattered) return row <= (call.by_rows() ? 64 : 256);
  if (call.by_rows()) return row <= 64 && (cached || span(a) < a.rows);
  return a.cols * row >= 4 * cache || (row <= 64 && (cached || sizeof(T) < 16));
}

// Going through A itself, it also reads X in order. A transposed copy reads it as the columns of A lie, which costs
// more than all else on one thread if X is larger than the cache and the result. By columns that begins sooner, as each
// entry reaches for a line in every column.
template <class T, class I>
bool reads_too_much(const Rows<T, I>& a, const Call<T>& call) {
  const int64_t row_of_x = call.columns * sizeof(T), size = a.cols * row_of_x;
  const int threads = ozr_serv_get_max_threads();
  if (call.descriptor.type != OZR_SPARSE_GENERAL || call.op == OZR_SPARSE_PLAIN || a.block_size > 1 ||
      a.cols < 2 * a.rows)
    return false;
  if (threads == 1 && a.cols >= 8 * a.rows && size >= 3 << 19 &&
      (call.by_rows() ? row_of_x <= 16 && !is_complex<T> : call.columns >= 4 || (call.columns == 2 && !is_complex<T>)))
    return reaches_far(a);
  if (size < int64_t{16} << 20 || threads > (call.by_rows() ? 1 : 2)) return false;
  return (call.by_rows() && row_of_x >= 128 && a.cols >= 4 * a.rows) || reaches_far(a);
}

// The default procedure goes through copies by rows for so many scattered columns, also for those of the rows of A^T.
template <class T, class I>
bool suits_classic_copies(const Rows<T, I>& a, const Means<T, I>& means, const Call<T>& call) {
  if (a.block_size > 1 || !means.scattered || a.cols <= 4096 || a.cols > 4 * a.rows || ozr_serv_get_max_threads() > 1)
    return false;
  return sizeof(T) == 16 ? call.columns >= 8 : call.columns * sizeof(T) == 64;
}

// The same for blocks by columns, which the default procedure takes some columns at a time. It needs a layout that goes
// with the base.
template <class T, class I>
bool suits_default_by_blocks(const Rows<T, I>& a, const Means<T, I>& means, const Call<T>& call) {
  const int64_t least_columns = call.op == OZR_SPARSE_PLAIN ? 4 : 8;
  return call.descriptor.type == OZR_SPARSE_GENERAL && a.base == 1 && call.columns >= least_columns && means.scattered;
}

}  // namespace

template <class T, class I>
int analysed_mm(const Means<T, I>& means, const Call<T>& call) {
  const Rows<T, I> a = rows_of(means);
  if (suits_default(a, means, call) || reads_too_much(a, call)) return left_to_default;
  if (a.block_size == 1) OZR_ROAD("sparse.mm.csr");
  else OZR_ROAD("sparse.mm.bsr");
  const PanelProduct<T> p{product_of(call), call.columns, call.ldx, call.ldy, fetches_rows(a, means, call)};
  const bool vectors = a.block_size == 1 && call.columns == 1 && call.ldx == 1 && call.ldy == 1;  // any layout is right
  const bool copies = !call.by_rows() && suits_classic_copies(a, means, call);
  if (!call.by_rows() && !copies && through_copy(a, means.scattered, p)) return OZR_SPARSE_SUCCESS;
  if (copies) by_classic_run(a, false, p);
  else if (vectors) by_columns(a, means.scattered, p);
  else if (suits_classic_run(a, means, call)) by_classic_run(a, true, p);
  else if (call.by_rows()) shares_of_rows(a, call.columns).for_each([&](int64_t, Range rows) { by_rows(a, rows, p); });
  else if (a.block_size == 1) by_columns(a, means.scattered, p);
  else if (suits_default_by_blocks(a, means, call)) return left_to_default;
  else blocks_by_columns(a, p);
  return OZR_SPARSE_SUCCESS;
}

template <class T, class I>
bool multiply_whole_blocks(const Rows<T, I>& a, const Call<T>& call) {
  if (a.block_size == 1 || a.rows == 0 || !a.three_array() || call.op != OZR_SPARSE_PLAIN ||
      call.descriptor.type != OZR_SPARSE_GENERAL || call.alpha == T(0))
    return false;
  const PanelProduct<T> p{product_of(call), call.columns, call.ldx, call.ldy};
  if (call.by_rows()) shares_of_rows(a, call.columns).for_each([&](int64_t, Range rows) { by_rows(a, rows, p); });
  else if (call.columns < 4) blocks_by_columns(a, p);
  else return through_copy(a, false, p);  // the classic run reads the blocks once for four columns
  return true;
}

#define INSTANTIATE(w, p, T, I)                                 \
  template int analysed_mm(const Means<T, I>&, const Call<T>&); \
  template bool multiply_whole_blocks(const Rows<T, I>&, const Call<T>&);
OZR_FOR_SPARSE(INSTANTIATE)

}  // namespace ozr::sparse
