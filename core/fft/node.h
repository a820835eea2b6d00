// The records of a Fourier transform that the core and the threaded library share: one node a dimension, chained
// from dimension 0 on, with its table of thread callbacks and its four-step plan.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

namespace ozr::fft {

struct dft_node;

inline constexpr int most_dimensions = 7;

// Transforms one contiguous line of this node's dimension and applies this node's scale.
using LineFunction = int32_t (*)(const void* in, void* out, dft_node* node, void* work);
using ComputeFunction = int32_t (*)(const void* in, void* out, dft_node* node);

using TeamWork = int64_t (*)(int64_t thread, int64_t team, void* argument);
using SyncableWork = int64_t (*)(void* sync, int64_t thread, int64_t team, void* argument);
using NestedWork = int64_t (*)(void* sync, int64_t groups, int64_t group, int64_t group_size, int64_t member,
                               void* argument);

struct dft_thread_methods {
  int32_t (*getDynamic)();
  void (*setDynamic)(int32_t);
  int32_t (*getMaxThreadsDFT)();
  int32_t (*getNumCoresPerSocket)();
  int32_t (*getNumSockets)();
  int64_t (*cache_bytes)(int64_t level);  // the core's: 1 first-level cache, 0 the last level
  int64_t (*ttl_parallel_team)(int64_t n, TeamWork, void*);
  int64_t (*ttl_parallel_dynamic_team)(int64_t n, TeamWork, void*);
  int64_t (*ttl_parallel_syncable_team)(int64_t n, SyncableWork, void*);
  int64_t (*ttl_parallel_syncable_dynamic_team)(int64_t n, SyncableWork, void*);
  int64_t (*ttl_parallel_syncable_nested_team)(int32_t cap, int64_t n, int64_t groups, NestedWork, void*);
  void (*ttl_barrier)(int64_t thread);
  int32_t (*isSequentialOZR)();
  int64_t (*ttl_lib_specific_dispatcher)(int32_t dynamic, int64_t n, TeamWork, void*);
};
static_assert(sizeof(dft_thread_methods) == 14 * 8);

struct dft_dimension {
  int64_t length, in_stride, out_stride, unused[2];
};
static_assert(sizeof(dft_dimension) == 40);

struct dft_batch {
  int64_t howmany, in_distance, out_distance, extra_1, extra_2;
};

// The codes in the records.
enum Code : int32_t {
  complex_domain = 32,
  real_domain = 33,
  single_precision = 35,
  double_precision = 36,
  complex_storage_code = 39,
  in_place = 43,
  out_of_place = 44,
  packed_with_gaps = 54,  // r0, -, r1, i1, ...: as complex numbers
  packed_in_order = 55,   // r0, r1, i1, ..., r(n/2);  any other: r0, r(n/2), r1, i1, ...
  packed_ends_first = 56,
};
// The reals that a line of n has as a packed spectrum.
constexpr int64_t packed_places(int32_t format, int64_t n) { return format == packed_with_gaps ? n / 2 * 2 + 2 : n; }

enum Way : int32_t { any_way, forward_only, backward_only };

inline constexpr uint8_t parallel_transform = 0x10;  // in node_flags: one transform is worth a team of its own

struct dft_fourstep_plan {
  int64_t fs_len_a, fs_len_b;  // the line as A rows of B elements
  int64_t unused_16;
  int64_t fs_ld;        // from row to row in the work area
  dft_node* fs_node_1;  // transforms of length A
  dft_node* fs_node_2;  // transforms of length B
  int64_t unused_48;
  int32_t fs_mode;  // 0 work area; 1 columns to the output; -1, and in place 1: data transposed first
  int32_t fs_lock;
  int32_t fs_cache_busy;
  void* fs_cache;
};
static_assert(offsetof(dft_fourstep_plan, fs_ld) == 24 && offsetof(dft_fourstep_plan, fs_mode) == 56 &&
              offsetof(dft_fourstep_plan, fs_cache) == 72);

template <size_t N>
struct Gap {
  char bytes[N];
};

struct dft_node {
  Gap<32> gap_0;
  void* ext_memory;
  Gap<12> gap_40;
  uint8_t node_flags;
  Gap<47> gap_53;
  int32_t rank, dimension_count;
  Gap<4> gap_108;
  dft_dimension* dim_records;
  Gap<8> gap_120;
  dft_batch* batch_record;
  void (*prepare_fn)(dft_node*);
  Gap<16> gap_144;
  dft_thread_methods* thread_methods;
  Gap<16> gap_168;
  int32_t domain, precision;
  int64_t howmany;
  int32_t complex_storage, setting_204, setting_208, placement, packed_format;
  Gap<4> gap_220;
  int64_t in_stride, out_stride;
  Gap<4> gap_240;
  int32_t setting_244, setting_248;
  Gap<4> gap_252;
  int64_t dim_index, length, ce_length;
  Gap<40> gap_280;
  double scale_fwd_d, scale_bwd_d;
  float scale_fwd_s, scale_bwd_s;
  double desc_scale_fwd, desc_scale_bwd;
  int64_t log2_length;
  Gap<16> gap_368;
  int64_t in_distance, out_distance;
  int32_t non_pow2;
  Gap<4> gap_404;
  int64_t size_prod, ce_size_prod;
  dft_node *parent, *child;
  LineFunction kernel_c_bwd, kernel_c_fwd, kernel_z_bwd, kernel_z_fwd;
  ComputeFunction compute_c_bwd, compute_c_fwd, compute_z_bwd, compute_z_fwd;
  LineFunction kernel_cs_bwd, kernel_sc_fwd, kernel_zd_bwd, kernel_dz_fwd;
  void *line_plan, *real_plan;  // the core's own: LinePlan and RealPlan of this length
  dft_node* lender;  // the same dimension of the other direction's chain, which outlives this one: its plans may do
  ComputeFunction by_team_bwd, by_team_fwd;  // the core's own way to share out one line
  void* small_grids[4];                      // the core's own: SmallGrids, by their spectra and the direction
  int32_t one_way;                           // the core's own: a Way, if this chain goes only there
  Gap<36> gap_612;
  int64_t max_length;
  int32_t aux_656;
  Gap<68> gap_660;
  int64_t step_work_bytes, thread_work_bytes;
  int64_t block_bytes;     // the last ones of the thread's work memory
  int64_t spectrum_bytes;  // before those: the core's own, for a half spectrum that can't grow in its data
  int32_t user_threads, thread_limit;
  Gap<4> gap_768;
  int32_t setting_772;
  Gap<16> gap_776;
  dft_fourstep_plan* fourstep_plan;
  void (*commit_hook)(dft_node*);
  Gap<24> gap_808;
  int64_t batch_extra_1;
  Gap<8> gap_840;
  int64_t batch_extra_2;
  Gap<8> gap_856;
};

#define OZR_AT(field, offset) static_assert(offsetof(dft_node, field) == offset)
OZR_AT(ext_memory, 32);
OZR_AT(node_flags, 52);
OZR_AT(rank, 100);
OZR_AT(dim_records, 112);
OZR_AT(batch_record, 128);
OZR_AT(prepare_fn, 136);
OZR_AT(thread_methods, 160);
OZR_AT(domain, 184);
OZR_AT(howmany, 192);
OZR_AT(packed_format, 216);
OZR_AT(in_stride, 224);
OZR_AT(setting_244, 244);
OZR_AT(dim_index, 256);
OZR_AT(ce_length, 272);
OZR_AT(scale_fwd_d, 320);
OZR_AT(desc_scale_bwd, 352);
OZR_AT(log2_length, 360);
OZR_AT(in_distance, 384);
OZR_AT(non_pow2, 400);
OZR_AT(size_prod, 408);
OZR_AT(child, 432);
OZR_AT(kernel_z_fwd, 464);
OZR_AT(compute_z_fwd, 496);
OZR_AT(kernel_dz_fwd, 528);
OZR_AT(max_length, 648);
OZR_AT(step_work_bytes, 728);
OZR_AT(thread_work_bytes, 736);
OZR_AT(user_threads, 760);
OZR_AT(setting_772, 772);
OZR_AT(fourstep_plan, 792);
OZR_AT(batch_extra_1, 832);
OZR_AT(batch_extra_2, 848);
#undef OZR_AT
static_assert(sizeof(dft_node) == 864);

// The fields that exist once for each precision and direction.
template <class R>
LineFunction& complex_kernel(dft_node* node, bool backward) {
  if constexpr (std::is_same_v<R, double>) return backward ? node->kernel_z_bwd : node->kernel_z_fwd;
  else return backward ? node->kernel_c_bwd : node->kernel_c_fwd;
}
template <class R>
LineFunction& real_kernel(dft_node* node, bool backward) {
  if constexpr (std::is_same_v<R, double>) return backward ? node->kernel_zd_bwd : node->kernel_dz_fwd;
  else return backward ? node->kernel_cs_bwd : node->kernel_sc_fwd;
}
template <class R>
ComputeFunction& compute_slot(dft_node* node, bool backward) {
  if constexpr (std::is_same_v<R, double>) return backward ? node->compute_z_bwd : node->compute_z_fwd;
  else return backward ? node->compute_c_bwd : node->compute_c_fwd;
}
inline ComputeFunction& team_slot(dft_node* node, bool backward) {
  return backward ? node->by_team_bwd : node->by_team_fwd;
}
template <class R>
R& scale(dft_node* node, bool backward) {
  if constexpr (std::is_same_v<R, double>) return backward ? node->scale_bwd_d : node->scale_fwd_d;
  else return backward ? node->scale_bwd_s : node->scale_fwd_s;
}

}  // namespace ozr::fft
