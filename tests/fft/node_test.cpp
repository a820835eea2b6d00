// What a commit decides, and the callbacks and memory methods that the library's parts share.
#include <thread>

#include "core/fft/commit.h"
#include "core/fft/threaded.h"
#include "core/service/service.h"
#include "fft/memory.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

using namespace ozr::fft;

// Commits single nodes with the library's inner functions and looks at what they leave behind: the
// chosen method, the flags, the scales and the thread limit. Node turns a Settings into a dft_node
// in the order create, fill in, ozr_dft_bless_node_thr, and the tests then commit it where they
// need a plan. From there they call the compute functions and the thread methods straight from the
// node, with Switch, Threads and AllThreads changing the surroundings for a scope. The last test
// needs no node and checks the memory methods alone.
struct Settings {
  std::vector<int64_t> lengths;
  // The cases fill these by position: {{4096}, 16, out_of_place, 5, 4} has 16 threads, cpu 5 and 4
  // callers, and one more number would be the count.
  int32_t threads = 16, placement = out_of_place, cpu = 5, callers = 1;
  int64_t count = 1;
};

class Node {
 public:
  explicit Node(const Settings& s) {
    std::vector<dft_dimension> dimensions;
    int64_t step = 1;
    // Dense strides: {5, 1, 8} gives 1, 5 and 5, and step ends as 40, the distance from one
    // transform of the batch to the next.
    for (int64_t n : s.lengths) dimensions.push_back({n, step, step, {}}), step *= n;
    EXPECT_EQ(ozr_dft_fxtr_create_node(&node_, double_precision, complex_domain, dimensions.size(), dimensions.data(),
                                       nullptr),
              0);
    *node_->batch_record = {s.count, step, step, 0, 0};
    node_->complex_storage = complex_storage_code;
    node_->placement = s.placement;
    node_->desc_scale_fwd = 0.5, node_->desc_scale_bwd = 3;
    node_->user_threads = s.callers, node_->thread_limit = s.threads;
    ozr_dft_bless_node_thr(node_);
  }
  ~Node() {
    node_->prepare_fn(node_);
    ozr_serv_free(node_);
  }
  // Gives a pointer to non-const even from a const Node, which lets tests change fs_mode in a
  // committed plan.
  dft_node* operator->() const { return node_; }
  operator dft_node*() const { return node_; }

 private:
  dft_node* node_ = nullptr;
};

TEST(Commit, ChoosesTheMethod) {
  const Switch cache(&core::Switches::cache_bytes, 1);  // the least sizes that count: 32 KiB and 1 MiB
  struct {
    Settings setup;
    bool four_step, parallel;
  } const cases[] = {
      {{{4096}}, true, true},
      {{{4096}, 8, out_of_place, 2}, false, true},  // a power of two on an old processor
      {{{4096}, 8, in_place, 2}, true, true},
      {{{3000}, 8, out_of_place, 2}, true, true},
      {{{2039}}, false, true},
      {{{4099}}, false, true},  // prime: no such plan
      {{{4096}, 16, out_of_place, 5, 4}, false, true},
      {{{4096}, 16, out_of_place, 5, 1, 2}, false, true},
      {{{256}}, false, false},
      {{{257}}, false, true},
      {{{64, 40}}, false, false},
      {{{13, 256}}, false, true},  // as large, but with a factor that serial plans dislike
      {{{64, 1025}}, false, true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(std::to_string(c.setup.lengths[0]) + " x " + std::to_string(c.setup.lengths.size()));
    const Switch cpu(&core::Switches::cpu_class, c.setup.cpu);
    const Node node(c.setup);
    ASSERT_EQ(
        c.setup.lengths.size() == 1 ? ozr_dft_commit_node_d_c2c_1d_omp(node) : ozr_dft_commit_node_d_c2c_md_omp(node),
        0);
    EXPECT_EQ(node->compute_z_fwd != nullptr, c.four_step);
    EXPECT_EQ((node->node_flags & parallel_transform) != 0, c.parallel);
    // Several callers leave one thread to each: 16 threads with 4 callers become 1, while 16 with
    // one caller stay 16.
    EXPECT_EQ(node->thread_limit, c.setup.callers > 1 ? 1 : c.setup.threads);
  }
}

// Inside the data, transposed first or not, gives what the way through a work area does.
TEST(FourStep, Layouts) {
  const Threads use(3);
  struct {
    int64_t length;
    int32_t placement, mode;
  } const cases[] = {{4096, out_of_place, 1},
                     {4096, out_of_place, -1},
                     {4096, in_place, 1},
                     {3000, out_of_place, -1},
                     {3000, in_place, -1}};
  for (const auto& c : cases) {
    SCOPED_TRACE(std::to_string(c.length) + ", placement " + std::to_string(c.placement) + ", mode " +
                 std::to_string(c.mode));
    const Node node(Settings{{c.length}, 3, c.placement});
    ASSERT_EQ(ozr_dft_commit_node_d_c2c_1d_omp(node), 0);
    ASSERT_NE(node->fourstep_plan, nullptr);
    for (const auto compute : {node->compute_z_fwd, node->compute_z_bwd}) {
      const auto transform = [&](int32_t mode) {
        // The same seed gives both modes the same input. In place the copy in out is transformed,
        // otherwise in is only read.
        auto in = random_vector<cdouble>(c.length, 4), out = in;
        node->fourstep_plan->fs_mode = mode;
        EXPECT_EQ(compute(c.placement == in_place ? out.data() : in.data(), out.data(), node), 0);
        return out;
      };
      // Each call sets its own mode first, so the order in which the two arguments are evaluated
      // does not matter.
      EXPECT_LT(difference(transform(c.mode), transform(0)), 1e-14);
    }
  }
}

// Whichever thread finds none.
TEST(FourStep, LeavesTheDataAloneWithoutMemory) {
  const Threads use(3);
  auto& switches = *ozr_core_switches();
  const Node node(Settings{{9000}, 3, in_place});
  ASSERT_EQ(ozr_dft_commit_node_d_c2c_1d_omp(node), 0);
  ASSERT_EQ(node->fourstep_plan->fs_mode, 0);
  const auto before = random_vector<cdouble>(9000, 4);
  int reported = 0;
  // The break skips the increment, so reported counts just the calls that failed: if the seventh
  // call is the first to succeed, it is 6.
  for (int64_t nth = 1;; ++nth, ++reported) {
    auto data = before;
    switches.fail_allocation = nth;
    const int32_t status = node->compute_z_fwd(data.data(), data.data(), node);
    if (switches.fail_allocation.exchange(0) > 0) break;
    EXPECT_EQ(status, 1) << nth;
    // The transform is in place, so a shortage must be noticed before the first value is written.
    EXPECT_EQ(data, before) << nth;
  }
  EXPECT_GE(reported, 4);  // a column's and a row's buffer for each thread
}

// The buffers are one block, for which a new thread takes what it has freed.
TEST(FourStep, StaysInItsBuffersOnMoreThreadsThanAtTheCommit) {
  const Node node(Settings{{4096}, 4, in_place});
  ASSERT_EQ(ozr_dft_commit_node_d_c2c_1d_omp(node), 0);
  dft_fourstep_plan& plan = *node->fourstep_plan;
  plan.fs_mode = 1;  // as without a work area
  const int64_t each = std::max(plan.fs_node_1->step_work_bytes, plan.fs_node_2->step_work_bytes);
  // One buffer for each of the 4 threads of the commit, rounded up to pages: 5000 bytes would take
  // 8192 each and 32768 together.
  const int64_t buffers = 4 * ((each + 4095) / 4096 * 4096);
  std::thread([&] {
    const AllThreads all;
    const Threads use(7);
    const auto block = [&] { return static_cast<char*>(ozr_serv_allocate(2 * buffers, 4096)); };
    char* const before = block();
    // The mark covers twice the size, so that buffers for more than 4 threads would run into the
    // second half.
    std::fill_n(before, 2 * buffers, 'x');
    ozr_serv_deallocate(before);
    auto data = random_vector<cdouble>(4096, 4);
    EXPECT_EQ(node->compute_z_fwd(data.data(), data.data(), node), 0);
    char* const after = block();
#ifndef __SANITIZE_ADDRESS__  // which finds writes behind a block itself
    // Without this check the next one would prove nothing, as a transform that took its buffers
    // elsewhere would leave the marks alone.
    EXPECT_NE(std::count(after, after + buffers, 'x'), buffers);
    EXPECT_EQ(std::count(after + buffers, after + 2 * buffers, 'x'), buffers);
#endif
    ozr_serv_deallocate(after);
  }).join();
}

TEST(Commit, DescribesEveryDimension) {
  const Node node(Settings{{5, 1, 8}});
  ASSERT_EQ(ozr_dft_commit_node_d_c2c_md_omp(node), 0);
  const dft_node *second = node->child, *third = second->child;
  EXPECT_EQ(node->size_prod, 40);
  EXPECT_EQ(second->size_prod, 5);
  // Equals (5 / 2 + 1) * 1 * 8, with the first length halved.
  EXPECT_EQ(third->ce_size_prod, 24);
  EXPECT_EQ(third->max_length, 8);
  EXPECT_EQ(third->parent, second);
  // The scale sits on one dimension and the others keep 1; on all three, 3 would become 27.
  EXPECT_EQ(node->scale_bwd_d, 3);  // on the shortest real dimension
  EXPECT_EQ(second->scale_bwd_d, 1);
  EXPECT_EQ(third->scale_fwd_d, 1);
}

struct Calls {
  std::mutex lock;
  std::vector<std::array<int64_t, 4>> seen;  // groups, group, size, member
  std::vector<void*> blocks;
};

TEST(Callbacks, GroupTheTeam) {
  const Threads use(7);
  const Node node(Settings{{8}});
  Calls calls;
  const auto record = [](void* sync, int64_t groups, int64_t group, int64_t size, int64_t member,
                         void* argument) -> int64_t {
    auto& c = *static_cast<Calls*>(argument);
    const std::lock_guard guard(c.lock);
    c.seen.push_back({groups, group, size, member});
    c.blocks.push_back(sync);
    // One member's status has to come back as the status of the team. In groups of one there is no
    // member 2, so the second run gives 0.
    return group == 1 && member == 2 ? 17 : 0;
  };
  EXPECT_EQ(node->thread_methods->ttl_parallel_syncable_nested_team(0, 7, 2, record, &calls), 17);
  std::sort(calls.seen.begin(), calls.seen.end());
  const std::vector<std::array<int64_t, 4>> expected = {{2, 0, 3, 0}, {2, 0, 3, 1}, {2, 0, 3, 2},
                                                        {2, 1, 3, 0}, {2, 1, 3, 1}, {2, 1, 3, 2}};
  EXPECT_EQ(calls.seen, expected);  // the seventh thread fits no group
  std::sort(calls.blocks.begin(), calls.blocks.end());
  // Six calls, but two distinct blocks: the members of a group share one.
  EXPECT_EQ(std::unique(calls.blocks.begin(), calls.blocks.end()) - calls.blocks.begin(), 2);

  calls.seen.clear();
  const Switch limit(&core::Switches::team_limit, 3);  // too few for groups: each thread is one, and they do it all
  EXPECT_EQ(node->thread_methods->ttl_parallel_syncable_nested_team(0, 7, 2, record, &calls), 0);
  std::sort(calls.seen.begin(), calls.seen.end());
  EXPECT_EQ(calls.seen, (std::vector<std::array<int64_t, 4>>{{3, 0, 1, 0}, {3, 1, 1, 0}, {3, 2, 1, 0}}));
}

TEST(Callbacks, RunTeamsOfTheRightSize) {
  const Threads use(4);
  const Node node(Settings{{8}});
  const dft_thread_methods& methods = *node->thread_methods;
  const TeamWork size = [](int64_t thread, int64_t team, void* argument) -> int64_t {
    static_cast<dft_thread_methods*>(argument)->ttl_barrier(thread);
    return team;
  };
  ozr_serv_set_dynamic(0);
  EXPECT_EQ(methods.ttl_parallel_team(3, size, node->thread_methods), 4);
  EXPECT_EQ(methods.ttl_parallel_dynamic_team(3, size, node->thread_methods), 3);
  ozr_serv_set_dynamic(1);
  EXPECT_EQ(methods.ttl_lib_specific_dispatcher(0, 3, size, node->thread_methods), 3);
  EXPECT_EQ(methods.ttl_parallel_team(1, size, node->thread_methods), 1);
}

TEST(Memory, ExternalMethodsCountThenCut) {
  const dft_memory_methods methods = methods_for(true);
  fxtr_bump_state sizing{0, 0};
  EXPECT_EQ(methods.malloc(100, 64, &sizing), nullptr);
  EXPECT_EQ(methods.calloc(3, 10, 64, &sizing), nullptr);
  // 100 bytes take 128 and 3 * 10 take 64 at an alignment of 64, which makes 192.
  EXPECT_EQ(sizing.cursor, 192u);

  alignas(64) char region[192];
  std::fill_n(region, sizeof region, 'x');
  // With 1 as its second member the state hands out memory instead of counting; the cursor is now
  // an address.
  fxtr_bump_state cutting{reinterpret_cast<uint64_t>(region), 1};
  EXPECT_EQ(methods.malloc(100, 64, &cutting), region);
  EXPECT_EQ(methods.calloc(3, 10, 64, &cutting), region + 128);
  // Only the 30 bytes of calloc are cleared; the padding and the block of malloc keep their marks.
  EXPECT_EQ(std::count(region, region + 192, '\0'), 30);

  void* buffer = methods.allocate(1000, 64, nullptr);  // the drivers have no state
  EXPECT_NE(buffer, nullptr);
  ozr_serv_deallocate(buffer);
}

}  // namespace
}  // namespace ozr::test
