/*
 * Gives a transform node its plans, line functions and work sizes, and takes them away again. The
 * create function lays out a zeroed node with its records; the exported commit functions run
 * make_plans, which walks from the top node down its children, borrows plans from a lender or
 * creates them, and stores them in the nodes. The line functions installed there read those plans
 * back when a transform runs. forget_commit undoes a commit and leaves the node, free_node ends
 * both. Plans are untyped pointers, so the node's precision must match the type that made them.
 */
#include "core/fft/plans.h"

#include <unistd.h>

#include "common/builds.h"
#include "common/road.h"
#include "common/switches.h"
#include "core/fft/blocks.h"
#include "core/fft/commit.h"
#include "core/fft/small_grids.h"
#include "ozr/serv.h"

namespace ozr::fft {
namespace {

template <class R, bool backward>
int32_t complex_line(const void* in, void* out, dft_node* node, void* work) {
  using Complex = std::complex<R>;
  // A single line has no next one, hence the distance 0 beside the stride 1.
  line_plan<R>(node).transform(complex_lines(static_cast<const Complex*>(in), 1, 0),
                               complex_lines(static_cast<Complex*>(out), 1, 0), 1, backward, scale<R>(node, backward),
                               work);
  return 0;
}
template <class R>
int32_t real_line_forward(const void* in, void* out, dft_node* node, void* work) {
  const HalfLayout layout = HalfLayout::packed(node->packed_format, node->length, 1);
  real_plan<R>(node).forward({static_cast<const R*>(in), 1, 0}, static_cast<R*>(out), 0, layout, 1,
                             scale<R>(node, false), work);
  return 0;
}
template <class R>
int32_t real_line_backward(const void* in, void* out, dft_node* node, void* work) {
  const HalfLayout layout = HalfLayout::packed(inner_format(node), node->length, 1);
  real_plan<R>(node).backward(static_cast<const R*>(in), 0, layout, {static_cast<R*>(out), 1, 0}, 1,
                              scale<R>(node, true), work);
  return 0;
}

// Whether the threads of a team share one line, which isn't the four-step method's.
bool shares_one_line(const dft_node* node) {
  // The plans of a shared line are made for thread_limit threads, so make_plans asks this before
  // it creates them.
  return node->thread_limit > 1 && !node->child && node->howmany == 1 && node->in_stride == 1 &&
         node->out_stride == 1 && !node->fourstep_plan && node->length >= 2048;
}

template <class R, bool backward>
int32_t line_by_team(const void* in, void* out, dft_node* node) {
  OZR_ROAD("fft.line_by_team");
  using Complex = std::complex<R>;
  const bool real = node->domain == real_domain;
  // The team may have become smaller since the commit, but it never exceeds the limit the plan was
  // made for.
  const int64_t threads = std::min(ozr_serv_domain_get_max_threads(OZR_DOMAIN_FFT), node->thread_limit);
  // One block for the whole team, sized for its actual number of threads. It is allocated before
  // the team starts, so a failure is reported while the output is still untouched.
  const WorkArray<char> work(real ? real_plan<R>(node).team_work_bytes(threads)
                                  : line_plan<R>(node).team_work_bytes(threads));
  if (!work) return 1;
  const R factor = scale<R>(node, backward);
  const HalfLayout layout = HalfLayout::packed(node->packed_format, node->length, 1);
  run_team(threads, [&](Team team) {
    if (!real)
      line_plan<R>(node).transform_by_team(team, static_cast<const Complex*>(in), static_cast<Complex*>(out), backward,
                                           factor, work.data());
    else if (backward)
      real_plan<R>(node).backward_by_team(team, static_cast<const R*>(in), layout, static_cast<R*>(out), factor,
                                          work.data());
    else
      real_plan<R>(node).forward_by_team(team, static_cast<const R*>(in), static_cast<R*>(out), layout, factor,
                                         work.data());
  });
  return 0;
}

template <class R>
void forget_plans(dft_node* node) {
  // A borrowed plan is recognized by its pointer being equal to the lender's. The lender must
  // therefore still exist and hold its plans here; otherwise a plan would be deleted twice.
  const dft_node* const lender = node->lender;
  SmallGrids<R>::forget(node);
  if (!lender || node->line_plan != lender->line_plan) delete static_cast<LinePlan<R>*>(node->line_plan);
  if (!lender || node->real_plan != lender->real_plan) delete static_cast<RealPlan<R>*>(node->real_plan);
}

// Level 1 asks for the first cache, level 0 for the one behind it.
int64_t cache_bytes(int64_t level) {
  // A positive switch replaces the size of either cache; with 0 or less the system is asked.
  const int64_t pretended = ozr_core_switches()->cache_bytes;
  return pretended > 0 ? pretended : sysconf(level == 1 ? _SC_LEVEL1_DCACHE_SIZE : _SC_LEVEL2_CACHE_SIZE);
}

// A node with its dimension, batch and thread-method records in one block.
struct Block {
  // Has to stay the first member: free_node passes the node's address to the allocator, and that
  // must be the address of the whole block.
  dft_node node;
  dft_thread_methods methods;
  dft_batch batch;
  dft_dimension dimensions[most_dimensions];
};

// Whether something lies closer to a line along this dimension than the line's own elements do.
bool has_neighbours(const dft_node* top, const dft_node* line) {
  // Only the sizes of steps count, not their signs. In a grid with row step 1 and column step 8
  // the columns have neighbours, as 1 < 8, and the rows have none. Dimensions of length 1 are
  // passed over, since their step is never taken.
  const auto closer = [line](int64_t step) { return std::abs(step) < std::abs(line->in_stride); };
  if (top->howmany > 1 && closer(top->in_distance)) return true;
  for (const dft_node* node = top; node; node = node->child)
    if (node->length > 1 && closer(node->in_stride)) return true;
  return false;
}

// Of a real transform in place whose lines and spectra lie apart. Packed ones never do.
template <class R>
int64_t spectrum_bytes(const dft_node* top) {
  // Rounded up to a multiple of 64 to keep what follows aligned: 100 bytes become 163 / 64 * 64 =
  // 128. If the direction is left open nothing is reserved, and the kernels allocate a temporary
  // when they need one.
  const bool needed = top->child && top->placement == in_place && top->one_way != any_way &&
                      !shares_lines(Grid::of_real(top, top->one_way == backward_only));
  return needed ? (top->ce_size_prod * int64_t{sizeof(std::complex<R>)} + 63) / 64 * 64 : 0;
}

}  // namespace

// After a failure the plans made so far stay in the nodes, where forget_commit finds them.
template <class R>
int32_t make_plans(dft_node* top, bool real) {
  int64_t work = 0;
  const bool shared = shares_one_line(top);
  const int64_t threads = shared ? top->thread_limit : 1;
  for (dft_node* node = top; node; node = node->child) {
    // The two chains are walked in step: a child borrows from the child of its parent's lender.
    // Parents come first in this loop, so their lender is already known.
    if (node->parent && node->parent->lender) node->lender = node->parent->lender->child;
    if (const dft_node* other = node->lender) {
      // A line plan is created for lines with or without neighbours, so it is borrowed only if the
      // answer is the same in both chains.
      if (!node->line_plan && has_neighbours(top, node) == has_neighbours(top->lender, other))
        node->line_plan = other->line_plan;
      node->real_plan = other->real_plan;
    }
    if (real && !node->real_plan) {
      node->real_plan =
          RealPlan<R>::create(node->length, !top->child && top->howmany == 1, {.threads = threads}).release();
      if (!node->real_plan) return 1;
    }
    // The rows of a real transform go through the real plan, so the top node gets a complex one
    // only if the small grids want it. The other dimensions work on complex values and need theirs
    // in both cases.
    if ((!real || node != top || SmallGrids<R>::needs_row_plan(top)) && !node->line_plan) {
      node->line_plan = LinePlan<R>::create(
                            node->length, {.neighbours = has_neighbours(top, node), .fill_lanes = real && node == top})
                            .release();
      if (!node->line_plan) return 1;
    }
    // The largest need, not the sum: the same memory serves one plan after the other.
    if (real) work = std::max(work, real_plan<R>(node).work_bytes());
    if (node->line_plan) work = std::max(work, line_plan<R>(node).work_bytes());
    complex_kernel<R>(node, false) = complex_line<R, false>;
    complex_kernel<R>(node, true) = complex_line<R, true>;
    real_kernel<R>(node, false) = real_line_forward<R>;
    real_kernel<R>(node, true) = real_line_backward<R>;
  }
  // The slots stay as they were if the plan has no use for a team, even when the line is long
  // enough.
  if (shared && (real ? real_plan<R>(top).suits_team() : line_plan<R>(top).convolves()))
    team_slot(top, false) = line_by_team<R, false>, team_slot(top, true) = line_by_team<R, true>;
  work = std::max(work, SmallGrids<R>::prepare(top, real));
  // The end of the work memory is laid out backwards: the block comes last and the spectrum right
  // before it. With work 100, spectrum 128 and block 256 the total is 128 + 384 = 512, the
  // spectrum starts at 128 and the block at 256.
  const int64_t block = block_bytes<R>(top), spectrum = real ? spectrum_bytes<R>(top) : 0, last = block + spectrum;
  const int64_t all = last ? (work + 63) / 64 * 64 + last : work;
  for (dft_node* node = top; node; node = node->child)
    node->thread_work_bytes = all, node->block_bytes = block, node->spectrum_bytes = spectrum;
  return 0;
}
template int32_t make_plans<float>(dft_node*, bool);
template int32_t make_plans<double>(dft_node*, bool);

void forget_commit(dft_node* node) {
  // The nodes of the four-step method have plans of their own, so they go the same way as
  // children.
  if (dft_fourstep_plan* plan = std::exchange(node->fourstep_plan, nullptr)) {
    free_node(plan->fs_node_1);
    free_node(plan->fs_node_2);
    ozr_serv_free(plan->fs_cache);
    delete plan;
  }
  node->precision == double_precision ? forget_plans<double>(node) : forget_plans<float>(node);
  // make_plans creates only what is null, so a pointer left here would be taken for a usable plan
  // by the next commit.
  node->line_plan = node->real_plan = nullptr;
  node->by_team_bwd = node->by_team_fwd = nullptr;
  free_node(std::exchange(node->child, nullptr));
}

void free_node(dft_node* node) {
  if (!node) return;
  forget_commit(node);
  ozr_serv_free(node);
}

// Gives 3 for a bad number of dimensions and 1 without memory; in both cases the slot isn't
// written.
extern "C" int32_t ozr_dft_fxtr_create_node(dft_node** slot, int32_t precision, int32_t domain, int32_t dimension_count,
                                            const dft_dimension* dimensions, void* ext_memory) {
  if (dimension_count < 1 || dimension_count > most_dimensions) return 3;
  // Zeroed memory matters: null plans, children and lender let free_node end a node that was never
  // committed.
  auto* block = static_cast<Block*>(ozr_serv_calloc(1, sizeof(Block), 64));
  if (!block) return 1;
  std::copy_n(dimensions, dimension_count, block->dimensions);
  dft_node& node = block->node;
  node.dimension_count = dimension_count;
  // These pointers lead into the block itself, so a node can't be copied or moved by its bytes.
  node.dim_records = block->dimensions;
  node.batch_record = &block->batch;
  node.thread_methods = &block->methods;
  node.thread_methods->cache_bytes = cache_bytes;
  node.prepare_fn = forget_commit;
  node.precision = precision;
  node.domain = domain;
  node.ext_memory = ext_memory;
  *slot = &node;
  return 0;
}

// The names for one and for more dimensions lead to the same call, because the chain of children
// already tells how many there are.
#define EXPORT(p, R)                                                                                                   \
  extern "C" int32_t ozr_dft_commit_descriptor_core_##p##_c2c_1d(dft_node* node) {                                     \
    return make_plans<R>(node, false);                                                                                 \
  }                                                                                                                    \
  extern "C" int32_t ozr_dft_commit_descriptor_core_##p##_c2c_md(dft_node* node) {                                     \
    return make_plans<R>(node, false);                                                                                 \
  }                                                                                                                    \
  extern "C" int32_t ozr_dft_commit_descriptor_core_##p##_r2c_1d(dft_node* node) { return make_plans<R>(node, true); } \
  extern "C" int32_t ozr_dft_commit_descriptor_core_##p##_r2c_md(dft_node* node) { return make_plans<R>(node, true); }
OZR_FOR_REAL(EXPORT)

}  // namespace ozr::fft
