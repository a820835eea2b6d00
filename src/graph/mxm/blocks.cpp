/*
 * Cuts the rows of a matrix into blocks of equal height and computes a masked product block by
 * block. The conversion only records where each block starts and how large the largest one is, and
 * hangs that on the row form. fits_blocks looks for this record, so a matrix that was never
 * converted takes the general way. multiply_blocks reads the record without a check and sizes each
 * thread's scratch by it, so it may run only after fits_blocks agreed.
 */
#include "graph/mxm/blocks.h"

#include "common/team.h"
#include "core/graph/blocks.h"
#include "graph/mxm/operands.h"
#include "graph/threads.h"
#include "ozr/serv.h"

namespace ozr::graph {
namespace {

// Few rows make low blocks, so that all threads get some.
int64_t block_height(int64_t nrows) { return nrows < 1000 ? 10 : 32; }

bool has_wide_integers(const Form& form) {
  return form.ptr && form.ptr.type() == OZR_GRAPH_INDEX64 && form.idx.type() == OZR_GRAPH_INDEX64 &&
         form.values.type() == OZR_GRAPH_INT32;
}

}  // namespace

bool fits_blocks(int32_t output, const graph_matrix_handle* a, const graph_matrix_handle* b,
                 const graph_descriptor* d) {
  // The descriptor's fields are compared whole, not bit by bit, so one further bit in any of them
  // refuses the blocks. B is judged by its columns, A by its rows.
  return output != OZR_GRAPH_FP32 && a->csr.blocks && a->nrows == a->ncols && b->nrows == b->ncols &&
         has_wide_integers(a->csr) && has_wide_integers(b->csc) && d && d->output == keep_mask_structure_bit &&
         d->mask == structure_only_bit && d->first_input == 0 && d->second_input == 0;
}

int32_t multiply_blocks(int32_t output, const graph_matrix_handle* a, const kernel::MaskedProduct& product,
                        int64_t threads) {
  const graph_vbsr_matrix& blocks = *a->csr.blocks;
  RowQueue queue(blocks.nblock_rows, threads);
  run_team(threads, [&](Team) {
    const int64_t words = a->ncols / 64 + 1;
    const WorkArray<kernel::PackedEntry> entries(blocks.most_entries);
    const WorkArray<int64_t> run(a->ncols), sums(blocks.most_rows);
    const WorkArray<uint64_t> bits(words);
    // A thread without scratch takes no blocks. Whether the product is complete is read from the
    // queue at the end.
    if (!entries || !run || !sums || !bits) return;
    std::fill_n(bits.data(), words, 0);
    const kernel::BlockScratch scratch{entries.data(), run.data(), bits.data(), sums.data()};
    queue.drain([&](int64_t first, int64_t end) {
      for (int64_t block = first; block < end; ++block) {
        const int64_t begin = blocks.block_row_starts[block], stop = blocks.block_row_starts[block + 1];
        if (output == OZR_GRAPH_INT32) kernel::multiply_block<int32_t>(begin, stop, product, scratch);
        else kernel::multiply_block<int64_t>(begin, stop, product, scratch);
      }
    });
  });
  return queue.finished() ? OZR_GRAPH_SUCCESS : OZR_GRAPH_NO_MEMORY;
}

}  // namespace ozr::graph

using namespace ozr::graph;

extern "C" {

int32_t ozr_graph_convert_to_vbsr_thr(graph_matrix_handle* matrix) {
  Form& rows = matrix->csr;
  if (rows.blocks) return OZR_GRAPH_SUCCESS;
  if (!rows.usable(matrix->nnz)) return OZR_GRAPH_NOT_SUPPORTED;
  if (rows.ptr && !is_index_type(rows.ptr.type())) return OZR_GRAPH_INVALID_VALUE;  // kept by a setter that refused it
  Owner<graph_vbsr_matrix> blocks = make_record<graph_vbsr_matrix>();
  if (!blocks) return OZR_GRAPH_INTERNAL_ERROR;
  const int64_t height = block_height(matrix->nrows);
  // Rounded up: 1005 rows at height 32 give 32 blocks, and the last start, 1024, is cut to 1005,
  // so the last block has 13 rows.
  blocks->nblock_rows = (matrix->nrows + height - 1) / height;
  blocks->block_row_starts = ozr::WorkArray<int64_t>(blocks->nblock_rows + 1);
  if (!blocks->block_row_starts) return OZR_GRAPH_NO_MEMORY;
  for (int64_t b = 0; b <= blocks->nblock_rows; ++b) blocks->block_row_starts[b] = std::min(matrix->nrows, b * height);
  blocks->most_rows = height;
  for (int64_t b = 0; b < blocks->nblock_rows && rows.ptr; ++b) {
    const int64_t entries =
        rows.ptr.index_at(blocks->block_row_starts[b + 1]) - rows.ptr.index_at(blocks->block_row_starts[b]);
    blocks->most_entries = std::max(blocks->most_entries, entries);
  }
  // Attached only when complete, so an early return leaves the matrix without blocks.
  rows.blocks = std::move(blocks);
  return OZR_GRAPH_SUCCESS;
}

int32_t ozr_graph_optimize_mxm_thr(graph_matrix_handle* matrix) {
  if (!matrix->csr.usable(matrix->nnz)) return OZR_GRAPH_NOT_SUPPORTED;
  if (ozr_serv_tarvo_cpu() == 0) return OZR_GRAPH_SUCCESS;
  // All failures of the conversion, lack of memory too, become one code here.
  return ozr_graph_convert_to_vbsr_thr(matrix) ? OZR_GRAPH_INTERNAL_ERROR : OZR_GRAPH_SUCCESS;
}

int32_t ozr_graph_optimize_mxm_internal(graph_matrix_handle* matrix) {
  return matrix ? ozr_graph_optimize_mxm_thr(matrix) : OZR_GRAPH_NULL_HANDLE;
}

}  // extern "C"
