// Analysed mm of CSR and BSR handles, and products of blocks that need no analysis.
#include <bit>

#include "common/road.h"
#include "sparse/products/classic_run.h"
#include "sparse/products/panels.h"
#include "sparse/products/procedures.h"
#include "sparse/products/shares.h"

namespace ozr::sparse {
namespace {

template <class T, class I>
void by_rows(const Rows<T, I>& a, Range rows, const PanelProduct<T>& p) {
  if (a.block_size == 1) multiply_by_vectors<false>(a, rows, p);
  else multiply_by_vectors<true>(a, rows, p);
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

// Blocks with operands by columns, through a copy of some columns of X by rows: an entry then meets them all in a cache
// line or two. False, with nothing done, where the copy costs more than it saves, or without memory for it.
template <class T, class I>
bool through_copy(const Rows<T, I>& a, const PanelProduct<T>& all) {
  if (all.columns <= 4 || span(a) * a.block_size <= 5 * std::max(a.rows, a.cols)) return false;
  if (shares_of_rows(a, all.columns, false).count() > 2) return false;  // most of it would lie in other cores' caches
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
        by_rows<T>(rest_of(a, first), {0, count}, {{T(1), T(0), x.data(), tile}, width, ld, ld});
        for (int64_t c = 0; c < width; ++c)
          for (int64_t i = 0; i < count * size; ++i)
            result.store(first * size + i + (done + c) * all.ldy, tile[i * ld + c]);
      }
    });
  }
  return true;
}

// Whether the rows of X that follow each other lie apart, are long, and don't stay in the cache.
template <class T, class I>
bool fetches_rows(const Rows<T, I>& a, const Means<T, I>& means, const Call<T>& call) {
  const int64_t row = call.columns * sizeof(T), cache = int64_t{1} << 20;
  return means.scattered && row > (is_complex<T> ? 32 : 64) && a.cols * row > cache;
}

// The kernels here are quicker than the classic run
// - by rows, where the columns leave gaps in its vectors, or the rows of X are longer than two cache lines;
// - by columns, in double precision, for complex numbers that it doesn't copy by rows;
// - for two columns of complex numbers and long rows, whose sums would wait for themselves.
template <class T, class I>
bool suits_own_kernels(const Rows<T, I>& a, const Call<T>& call) {
  constexpr bool wide = sizeof(T) == 16;
  const int64_t columns = call.columns;
  if (is_complex<T> && columns == 2 && span(a) >= 12 * a.rows) return true;
  if (!call.by_rows())
    return wide && (shares_of_rows(a, columns, false).count() > 1 ||
                    !spblas::gains_by_copies(span(a), columns, a.rows + a.cols));
  const bool gaps = !std::has_single_bit(static_cast<uint64_t>(columns)) && (columns > 4 || wide);
  return gaps || columns * sizeof(T) > 128;
}

// The default procedure multiplies with a transpose as it goes through the matrix itself. That is quicker
// - where most rows of the transposed copy have next to nothing, on one thread or with enough columns to share out;
// - on one thread, where few columns meet short rows that only the copy has in many lengths, or four real ones fill the
//   vectors of its own copies;
// - where the result stays near, and the copy would reach all over a far longer X for each of its rows.
template <class T, class I>
bool suits_default(const Rows<T, I>& a, const Means<T, I>& means, const Call<T>& call) {
  if (call.descriptor.type != OZR_SPARSE_GENERAL || call.op == OZR_SPARSE_PLAIN) return false;
  const int64_t columns = call.columns;
  const bool few = columns <= (is_complex<T> ? 2 : call.by_rows() ? 4 : 5);
  const bool full = !is_complex<T> && a.block_size == 1 && !call.by_rows() && columns == 4;
  const bool long_x = a.cols >= 32 * a.rows, flat = a.rows >= 4 * a.cols && span(a) < 4 * a.rows;
  if (long_x && !call.by_rows()) return true;
  const int64_t threads = shares_of_rows(a, columns, call.by_rows()).count();
  if (threads == 1) return flat || full || (few && (means.made_uneven || long_x));
  if (flat && columns <= (sizeof(T) == 16 ? 2 : 3) && 8 * span(a) < a.rows)
    return true;  // threads would only share out zeros
  return flat && !call.by_rows() && columns * a.rows > threads * (span(a) + a.rows / 3);
}

// A single column without gaps is as well by columns, which is faster.
template <class T>
bool are_vectors(const Call<T>& call) {
  return call.columns == 1 && (!call.by_rows() || (call.ldx == 1 && call.ldy == 1));
}

// A product with whole blocks. False, with nothing done, where the classic run is quicker: it reads the blocks once for
// four columns.
template <class T, class I>
bool multiply_blocks_of(const Rows<T, I>& a, const Call<T>& call) {
  constexpr int64_t one_by_one = sizeof(T) == 4 ? 4 : 3;
  const PanelProduct<T> p{product_of(call), call.columns, call.ldx, call.ldy};
  if (call.by_rows() && !are_vectors(call))
    shares_of_rows(a, call.columns).for_each([&](int64_t, Range rows) { by_rows(a, rows, p); });
  else if (call.columns <= one_by_one) blocks_by_columns(a, p);
  else return through_copy(a, p);
  return true;
}

}  // namespace

template <class T, class I>
int analysed_mm(const Means<T, I>& means, const Call<T>& call) {
  const Rows<T, I> a = rows_of(means);
  if (suits_default(a, means, call)) return left_to_default;
  const auto by_classic_run = [&] { run_classic({'n', 'g'}, a, blocks_of(a), call); };
  if (a.block_size > 1) {
    OZR_ROAD("sparse.mm.bsr");
    if (!multiply_blocks_of(a, call)) by_classic_run();
    return OZR_SPARSE_SUCCESS;
  }
  OZR_ROAD("sparse.mm.csr");
  if (are_vectors(call) && span(a) > 3 * a.rows)  // the classic run is at its best with short rows
    return shares_of_rows(a).run(call.dot, [&, product = product_of(call)](Range rows) {
      return with_vectors([&]<int> { return multiply_rows(a, rows, product); });
    });
  const PanelProduct<T> p{product_of(call), call.columns, call.ldx, call.ldy, fetches_rows(a, means, call)};
  if (!suits_own_kernels(a, call)) by_classic_run();
  else if (call.by_rows()) shares_of_rows(a, call.columns).for_each([&](int64_t, Range rows) { by_rows(a, rows, p); });
  else by_columns(a, means.scattered, p);
  return OZR_SPARSE_SUCCESS;
}

template <class T, class I>
bool multiply_whole_blocks(const Rows<T, I>& a, const Call<T>& call) {
  const bool whole = call.op == OZR_SPARSE_PLAIN && call.descriptor.type == OZR_SPARSE_GENERAL;
  return whole && a.block_size > 1 && a.rows > 0 && a.three_array() && call.alpha != T(0) &&
         multiply_blocks_of(a, call);
}

#define INSTANTIATE(w, p, T, I)                                 \
  template int analysed_mm(const Means<T, I>&, const Call<T>&); \
  template bool multiply_whole_blocks(const Rows<T, I>&, const Call<T>&);
OZR_FOR_SPARSE(INSTANTIATE)

}  // namespace ozr::sparse
