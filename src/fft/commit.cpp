// The threaded commit: builds the chain of nodes, chooses the four-step method, and marks transforms that are large
// enough to share out inside.
#include "core/fft/commit.h"

#include <algorithm>
#include <bit>

#include "core/fft/threaded.h"
#include "core/service/service.h"

namespace ozr::fft {
namespace {

// `node` may be `top` itself. The batch values come from the batch record, so choose_four_step can
// rely on them only after this.
void copy_settings(const dft_node& top, dft_node* node) {
  node->howmany = top.batch_record->howmany;
  node->in_distance = top.batch_record->in_distance;
  node->out_distance = top.batch_record->out_distance;
  node->batch_extra_1 = top.batch_record->extra_1;
  node->batch_extra_2 = top.batch_record->extra_2;
  node->setting_248 = top.setting_248;
  node->user_threads = top.user_threads;
  node->complex_storage = top.complex_storage;
  node->placement = top.placement;
  node->packed_format = top.packed_format;
  node->setting_204 = top.setting_204;
  node->setting_208 = top.setting_208;
  node->setting_244 = top.setting_244;
  node->setting_772 = top.setting_772;
}

void describe_dimension(dft_node* node, int64_t k, const dft_dimension& record) {
  node->dim_index = k;
  node->length = record.length;
  // Only the first dimension is halved: length 10 gives 6, as a real transform has n / 2 + 1
  // distinct outputs.
  node->ce_length = k == 0 ? record.length / 2 + 1 : record.length;
  node->in_stride = record.in_stride;
  node->out_stride = record.out_stride;
  node->non_pow2 = (record.length & (record.length - 1)) != 0;
  // Rounded down: 12 gives 3, and 2048 is the first length to give 11.
  node->log2_length = std::bit_width(static_cast<uint64_t>(record.length)) - 1;
  node->aux_656 = 0;
  node->scale_fwd_d = node->scale_bwd_d = 1;
  node->scale_fwd_s = node->scale_bwd_s = 1;
}

// Links one node per dimension below `top`, then fills them in two passes.
int32_t build_legacy_tree(dft_node* top) {
  top->rank = top->dimension_count;
  dft_node* last = top;
  for (int32_t k = 1; k < top->rank; ++k) {
    // A child that is already there would be lost if overwritten, so the commit stops instead.
    if (last->child) return 7;
    const int32_t status =
        ozr_dft_fxtr_create_node(&last->child, top->precision, top->domain, 1, &top->dim_records[k], top->ext_memory);
    if (status != 0) return status;
    last->child->parent = last;
    last = last->child;
  }

  // `top` accumulates the products, so it ends with the totals while each other node keeps those
  // up to itself. Lengths 4, 8, 3 give 96 in `top`, 32 in the second node and 96 in the third.
  top->size_prod = top->ce_size_prod = 1;
  int64_t k = 0, longest = 1;
  dft_node* scaled = nullptr;  // the shortest dimension applies the scale: it does so on the fewest passes
  for (dft_node* node = top; node; node = node->child, ++k) {
    describe_dimension(node, k, top->dim_records[k]);
    node->rank = top->rank;
    top->size_prod *= node->length;
    top->ce_size_prod *= node->ce_length;
    node->size_prod = top->size_prod;
    node->ce_size_prod = top->ce_size_prod;
    longest = std::max(longest, node->length);
    // Length 1 is passed over, and of equal lengths the first wins.
    if (node->length > 1 && (!scaled || node->length < scaled->length)) scaled = node;
  }
  // All dimensions have length 1; the scale must still be applied once.
  if (!scaled) scaled = top;
  scaled->scale_fwd_d = top->desc_scale_fwd;
  scaled->scale_bwd_d = top->desc_scale_bwd;
  scaled->scale_fwd_s = static_cast<float>(top->desc_scale_fwd);
  scaled->scale_bwd_s = static_cast<float>(top->desc_scale_bwd);
  // A second pass, as the longest dimension is known only after the first.
  for (dft_node* node = top; node; node = node->child) {
    node->max_length = longest;
    copy_settings(*top, node);
  }
  return 0;
}

// Whether a prime above p is left: 84 gives true for p = 5, because 7 remains, and false for 11. b
// must not be 0, or the division never ends; the caller has b >= l1 by then.
bool has_factor_above(int64_t b, int p) {
  for (int factor : {2, 3, 5, 7, 11})
    while (factor <= p && b % factor == 0) b /= factor;
  return b > 1;
}

// Whether one transform is worth a team of its own; `element` is the size that the thresholds count in.
bool ok_to_parallel_1(const dft_node* node, int64_t element, bool any_rank) {
  const auto cache = node->thread_methods->cache_bytes;
  const int64_t l1 = std::max<int64_t>(cache(1), 32768), l2 = std::max<int64_t>(cache(0), 1048576);
  const double n = static_cast<double>(node->length);
  // In double, since n * n can exceed 64 bits. With 16-byte elements and l2 at its minimum, 256 is
  // not enough and 257 is.
  if (!any_rank || node->rank == 1) return element * n * n > l2;
  int64_t b = element * node->length;
  for (const dft_node* d = node->child; d; d = d->child) {
    b *= d->length;
    if (b > l2) return true;
  }
  if (b < l1) return false;
  // The larger the data, the smaller the prime that tips it. With l1 at 32768 and 8-byte elements,
  // 64 x 64 is refused as a pure power of two, while 64 x 65 passes through its factor 13.
  if (b < 2 * l1) return has_factor_above(b, 11);
  if (b < 3 * l1) return has_factor_above(b, 5);
  if (b < 4 * l1) return has_factor_above(b, 3);
  return true;
}

template <class R>
void choose_four_step(dft_node* node, bool any_rank) {
  constexpr bool twice = std::is_same_v<R, double>;
  const bool suits = node->thread_limit > 1 && node->complex_storage == complex_storage_code && node->howmany == 1 &&
                     node->in_stride == 1 && node->out_stride == 1 && node->log2_length >= 11 &&
                     (!any_rank || node->rank == 1);
  if (!suits) return;
  // All of these must hold to turn the method down; an in-place transform, for instance, still
  // gets it.
  const bool old_processor = twice && !node->non_pow2 && ozr_serv_cpu_detect() < cpu::avx && node->thread_limit <= 8 &&
                             std::has_single_bit(static_cast<uint32_t>(node->thread_limit)) &&
                             node->placement != in_place && node->length <= int64_t{1} << 26;
  if (old_processor) return;
  int32_t status;
  if constexpr (twice) {
    // A failure here is no error: the function pointers stay null, as commit set them, and the
    // commit goes on without the four-step method.
    status = ozr_dft_xz_init_data_1d_via_2d(node, node);
    if (status == 0) node->compute_z_fwd = ozr_dft_z1d_via_2d_f, node->compute_z_bwd = ozr_dft_z1d_via_2d_b;
  } else {
    status = ozr_dft_xc_init_data_1d_via_2d(node, node);
    if (status == 0) node->compute_c_fwd = ozr_dft_c1d_via_2d_f, node->compute_c_bwd = ozr_dft_c1d_via_2d_b;
  }
}

// The order matters: the chain supplies the strides, lengths and batch count that choose_four_step
// tests.
template <class R>
int32_t commit(dft_node* node, bool real, bool any_rank, int32_t (*core_commit)(dft_node*)) {
  ozr_dft_fxtr_mem_methods_init(node->ext_memory);
  node->prepare_fn(node);
  if (const int32_t status = build_legacy_tree(node)) return status;
  // A limit of 1 also rules out the four-step method below.
  if (node->user_threads > 1) node->thread_limit = 1;
  // Nothing chosen by an earlier commit may survive.
  node->compute_c_bwd = node->compute_c_fwd = node->compute_z_bwd = node->compute_z_fwd = nullptr;
  if (node->fourstep_plan && node->commit_hook) node->commit_hook(node);
  if (!real) choose_four_step<R>(node, any_rank);
  if (const int32_t status = core_commit(node)) return status;
  const bool parallel = ok_to_parallel_1(node, sizeof(R) * (real ? 1 : 2), any_rank);
  // The old flag is cleared first, so a node committed again can lose it.
  node->node_flags = (node->node_flags & ~parallel_transform) | (parallel ? parallel_transform : 0);
  return 0;
}

}  // namespace

// The first letters of the pasted names become the arguments: r2c means real, and md allows more
// than one dimension.
#define EXPORT_ONE(p, R, kind, rank)                                                                                \
  extern "C" int32_t ozr_dft_commit_node_##p##_##kind##_##rank##_omp(dft_node* node) {                              \
    return commit<R>(node, #kind[0] == 'r', #rank[0] == 'm', ozr_dft_commit_descriptor_core_##p##_##kind##_##rank); \
  }
#define EXPORT(p, R) \
  EXPORT_ONE(p, R, c2c, 1d) EXPORT_ONE(p, R, c2c, md) EXPORT_ONE(p, R, r2c, 1d) EXPORT_ONE(p, R, r2c, md)
OZR_FOR_REAL(EXPORT)

}  // namespace ozr::fft
