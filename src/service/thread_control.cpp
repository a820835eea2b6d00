// The thread settings: their one-time set-up from the environment and the machine, and the questions and setters
// ozr_serv_* that every threaded entry and every user goes by.
#include "service/thread_control.h"

#include <pthread.h>

#include <algorithm>
#include <cstdlib>
#include <string_view>

#include "common/switches.h"
#include "core/service/service.h"
#include "ozr/serv.h"
#include "platform/openmp.h"
#include "platform/thread_slot.h"
#include "platform/topology.h"
#include "service/unload.h"

namespace ozr::service {
namespace {

// Decides how many threads a call may use and answers questions about the machine. The environment
// is read under a lock when a question first needs it, and fills thread counts only where they are
// still -1, so what a setter stored earlier stays. The machine is read separately, once its size
// matters. decide() goes from the calling thread's own count over the domain and process settings
// to the platform's default, and may cap the result by cores and MPI ranks. Fields are mostly
// relaxed atomics; not_initialised and physical_cores are stored last, with release, to publish
// the others.
constexpr auto relaxed = std::memory_order_relaxed;

thread_control_state state;
local_thread_count_slot slot{platform::no_thread_slot, nullptr, 0, 0};
std::atomic<int32_t> mpi_ppn_cache{0};  // 0 not looked up, -1 nothing found
// Guards both the environment set-up and the reading of the topology. Neither calls the other, so
// one thread doesn't ask for the lock twice.
int32_t thread_env_lock = 0;

// ---- environment ----

class Variable {
 public:
  explicit Variable(const char* name) : length_(ozr_serv_getenv(name, text_, sizeof text_)) {}
  bool present() const { return length_ > 0; }
  // A length of zero or below counts as absent; the maximum keeps a negative one from becoming a
  // huge size.
  std::string_view text() const { return {text_, static_cast<size_t>(std::max(length_, 0))}; }
  const char* c_str() const { return text_; }

 private:
  char text_[256];
  int32_t length_;
};

// Plain digits only: a sign or a blank makes a text no number. Too large a number is the largest one.
bool is_number(std::string_view text) {
  return !text.empty() && text.find_first_not_of("0123456789") == std::string_view::npos;
}
int32_t number(std::string_view text) {
  int64_t value = 0;
  // The cap at every step keeps the product far inside 64 bits however long the text is. The
  // caller must have checked that there are only digits.
  for (char c : text) value = std::min<int64_t>(value * 10 + (c - '0'), INT32_MAX);
  return static_cast<int32_t>(value);
}
// "four" and "-4" both give 1, while "0" gives 0, which the callers drop by their test for count >
// 0.
int32_t number_or_1(std::string_view text) { return is_number(text) ? number(text) : 1; }

// In one step: another thread may just be setting it by a call, which wins.
void set_if_unset(Setting& field, int32_t value) {
  // Only -1 is unset: a 0 from a setter, such as dynamic switched off, is a choice and stays.
  int32_t unset = -1;
  field.compare_exchange_strong(unset, value, relaxed);
}

// "OZR_DOMAIN_BLAS=4, OZR_DOMAIN_FFT 2": names and counts with blanks, quotes, commas, colons between them.
void read_domain_list(std::string_view text) {
  constexpr std::string_view separators = " ,;:\"'";
  static constexpr std::pair<std::string_view, int32_t> names[] = {{"OZR_DOMAIN_ALL", 0},
                                                                   {"OZR_DOMAIN_BLAS", 1},
                                                                   {"OZR_DOMAIN_FFT", 2},
                                                                   {"OZR_DOMAIN_ZPK", 3},
                                                                   {"OZR_DOMAIN_QUORBEX", 4}};
  // Runs from a position to the next ending character or the end of the text. The position may not
  // lie beyond the end, or substr throws; hence the minimum wherever at moves on.
  const auto word = [&](size_t from, std::string_view ends) {
    return text.substr(from, std::min(text.find_first_of(ends, from), text.size()) - from);
  };
  size_t at = 0;
  while ((at = text.find_first_not_of(separators, at)) != std::string_view::npos) {
    const auto name = word(at, "=\"' ");
    // A stray "=" is no separator but ends a name, so the name is empty here and the rest of the
    // list is dropped.
    if (name.empty()) return;
    // In the example above, at moves from 0 to 16, where the "4" stands, and then to 18, just
    // behind the comma.
    at = std::min(text.find_first_not_of(" =", at + name.size()), text.size());
    const auto value = word(at, separators);
    at = std::min(at + value.size() + 1, text.size());
    const int32_t count = number_or_1(value);
    // The first mention of a domain wins, as later ones find the field set. OZR_DOMAIN_ALL goes to
    // global_threads and so yields to OZR_NUM_THREADS, which is read before the list.
    for (const auto& [known, domain] : names)
      if (name == known && count > 0) set_if_unset(state.of_domain(domain), count);
  }
}

bool says_false(std::string_view text) {
  constexpr std::string_view blanks = " \"'";
  // Text of blanks alone is removed entirely and leaves an empty word, which is not false. Only
  // the two spellings below count: "False" or "0" keeps the setting on.
  text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
  const auto word = text.substr(0, text.find_first_of(blanks));
  return word == "FALSE" || word == "false";
}

// MPI ranks on this node, from the first launcher variable that tells: a count, for the pin mapping "count:cores".
int32_t find_ranks_per_node() {
  struct Source {
    const char* name;
    char end;
  };
  static constexpr Source sources[] = {{"OZR_MPI_PPN", '\0'},
                                       {"Q_MPI_NUMBER_OF_MPI_PROCESSES_PER_NODE", '\0'},
                                       {"Q_MPI_PIN_MAPPING", ':'},
                                       {"OMPI_COMM_WORLD_LOCAL_SIZE", '\0'},
                                       {"MPI_LOCALNRANKS", '\0'}};
  // A remembered -1 is returned as well, so a fruitless search isn't repeated, and later changes
  // to the environment go unnoticed.
  if (const int32_t known = mpi_ppn_cache.load(relaxed)) return known;
  for (const auto& source : sources) {
    const Variable variable(source.name);
    if (!variable.present()) continue;
    char* end = nullptr;
    const long count = std::clamp<long>(std::strtol(variable.c_str(), &end, 10), INT32_MIN, INT32_MAX);
    // The number must end exactly where the source says: "4:2" gives 4 for the pin mapping but is
    // refused for the others, and the search goes on with the next variable.
    if (count > 0 && end != variable.c_str() && *end == source.end) {
      mpi_ppn_cache.store(static_cast<int32_t>(count), relaxed);
      return static_cast<int32_t>(count);
    }
  }
  mpi_ppn_cache.store(-1, relaxed);
  return -1;
}

void ozr_serv_read_thread_env() {
  if (const Variable v("OZR_NUM_THREADS"); v.present())
    if (const int32_t count = number_or_1(v.text()); count > 0) set_if_unset(state.global_threads, count);
  // Unlike the thread counts, 0 is accepted here, and text that is no number is ignored instead of
  // becoming 1.
  if (const Variable v("OZR_NUM_STRIPES"); is_number(v.text())) set_if_unset(state.stripes, number(v.text()));
  if (const Variable v("OZR_DOMAIN_NUM_THREADS"); v.present()) read_domain_list(v.text());
  const Variable dynamic("OZR_DYNAMIC");
  // Leaves 0 or 1 in the field whatever the environment holds, so -1 can't be met after the
  // set-up.
  set_if_unset(state.dynamic, dynamic.present() && says_false(dynamic.text()) ? 0 : 1);
  if (const Variable v("OMP_NUM_THREADS"); v.present())
    if (const int32_t count = number_or_1(v.text()); count > 0) state.omp_num_threads.store(count, relaxed);
  state.ranks_per_node.store(find_ranks_per_node(), relaxed);
  // Levels above 3 and text that is no number become 0. For decide() that equals the unset -1:
  // ranks that share a node then get one thread each.
  if (const Variable v("Q_MPI_THREAD_LEVEL"); v.present())
    state.mpi_thread_level.store(is_number(v.text()) && number(v.text()) <= 3 ? number(v.text()) : 0, relaxed);
}

// Not before somebody asks: the files of the system take longer than many a short program's calls on one thread.
void ozr_serv_detect_topology() {
  if (state.physical_cores.load(std::memory_order_acquire) > 0) return;
  ServLock guard(thread_env_lock);
  // Another thread may have finished the reading while this one waited for the lock.
  if (state.physical_cores.load(relaxed) > 0) return;
  const auto machine = platform::read_topology();
  state.logical_cpus.store(machine.logical_cpus, relaxed);
  state.numa_nodes.store(machine.numa_nodes, relaxed);
  state.cores_per_node.store(machine.physical_cores / machine.numa_nodes, relaxed);
  state.hyperthreading.store(machine.physical_cores != machine.logical_cpus, relaxed);
  // Stored last: whoever sees a positive count through the acquire load above also sees the other
  // four fields.
  state.physical_cores.store(machine.physical_cores, std::memory_order_release);
}

// What the machine has, or the one that a test claims.
int32_t claimed_or_real(std::atomic<int32_t> core::Switches::*claimed, const Setting& real) {
  static const core::Switches& fake = *ozr_core_switches();
  const int32_t value = (fake.*claimed).load(relaxed);
  return value > 0 ? value : real.load(relaxed);
}
// Detects nothing itself. Before ozr_serv_detect_topology() the real value is still -1, so
// decide() and topology() call that first.
int32_t physical_cores() { return claimed_or_real(&core::Switches::fake_cores, state.physical_cores); }

// A forked child has none of the threads that may have held a lock, or just have been setting up a static variable.
[[gnu::constructor]] void prepare_for_children() {
  pthread_atfork(nullptr, nullptr, [] {
    for (int32_t* const lock : {&thread_env_lock, &slot.lock}) ozr_serv_unlock(lock);
  });
  // Called for its side effect: the static reference in claimed_or_real() is set up while the
  // library loads, so that a later fork can't catch it half done.
  physical_cores();
}

platform::Topology topology() {
  ozr_serv_detect_topology();
  return {claimed_or_real(&core::Switches::fake_logical, state.logical_cpus), physical_cores(),
          claimed_or_real(&core::Switches::fake_nodes, state.numa_nodes)};
}

// ---- the calling thread's own count ----

std::atomic<bool> some_thread_has_own{false};

// The acquire pairs with the release store of the flag, so a thread that sees bit 0 also sees the
// index.
bool slot_allocated() { return std::atomic_ref(slot.flags).load(std::memory_order_acquire) & 1; }

void ozr_serv_ensure_local_slot() {
  if (slot_allocated()) return;
  ServLock guard(slot.lock);
  if (slot_allocated()) return;
  const uint32_t index = platform::allocate_thread_slot();
  // Without a free slot the flag stays 0: local_count() gives 0, and the next call tries again.
  if (index == platform::no_thread_slot) return;
  slot.index = index;
  slot.initial_value = nullptr;
  std::atomic_ref(slot.flags).store(1, std::memory_order_release);
  // Only a slot that exists is registered: failed tries would fill the list.
  ozr_serv_register_unload_callback(ozr_serv_free_tls_slot, &slot);
}

int32_t local_count() {
  ozr_serv_ensure_local_slot();
  if (!slot_allocated()) return 0;
  // The slot holds the number itself in place of a pointer. A null value reads as 0, which means
  // no own count.
  return static_cast<int32_t>(reinterpret_cast<intptr_t>(platform::thread_slot_value(slot.index)));
}

// ---- the decision ----

// Every call asks, also those that take less than a microsecond.
int32_t decide(int32_t domain) {
  // Spares the slot lookup until some thread sets a count of its own. Relaxed is enough, since the
  // thread that set one sees its own store. An own count is returned as it is, without the cap by
  // cores and even inside a parallel region.
  if (some_thread_has_own.load(relaxed))
    if (const int32_t own = local_count(); own > 0) return own;
  if (state.not_initialised.load(std::memory_order_acquire)) [[unlikely]]
    ozr_serv_init_thread_control();
  const bool dynamic = state.dynamic.load(relaxed) != 0;
  if (dynamic && platform::in_active_region()) return 1;

  // A domain at 0 or below follows the process-wide count, and if that isn't positive either, the
  // platform's default applies.
  int32_t count = state.of_domain(domain).load(relaxed);
  if (count <= 0) count = state.global_threads.load(relaxed);
  const bool chosen = count > 0;
  if (!chosen) count = platform::default_threads();
  // With dynamic off, the count stands even above the number of cores. A count of 1 can't shrink,
  // so the topology needn't be read for it.
  if (!dynamic || count == 1) return count;

  ozr_serv_detect_topology();
  const int32_t cores = physical_cores();
  count = std::min(count, cores);
  const int32_t ranks = state.ranks_per_node.load(relaxed);
  // A count that somebody chose is only capped by the cores, never divided among the ranks. Past
  // this line ranks is positive, as the lookup gives a positive count or -1.
  if (ranks == -1 || chosen || state.omp_num_threads.load(relaxed) > 0) return count;
  // Several MPI ranks share this node and nobody said how many threads each may have: share the cores out.
  if (state.mpi_thread_level.load(relaxed) <= 0) return 1;
  // 16 cores and 4 ranks give at most 4 threads each; 32 ranks would give 0, which the maximum
  // lifts to 1.
  return std::max(1, std::min(cores / ranks, count));
}

}  // namespace

thread_control_state& thread_control() { return state; }

void ozr_serv_init_thread_control() {
  if (!state.not_initialised.load(std::memory_order_acquire)) return;
  ServLock guard(thread_env_lock);
  if (!state.not_initialised.load(relaxed)) return;
  ozr_serv_read_thread_env();
  // Cleared only after all fields are filled: a thread that finds 0 here skips the lock and reads
  // them at once.
  state.not_initialised.store(0, std::memory_order_release);
}

int32_t ozr_serv_free_tls_slot(void* argument) {
  auto* freed = static_cast<local_thread_count_slot*>(argument);
  // The exchange clears the flag and tells whether it was set, so a second call frees nothing.
  if (std::atomic_ref(freed->flags).exchange(0) & 1) platform::free_thread_slot(freed->index);
  return 0;
}

}  // namespace ozr::service

using namespace ozr::service;

extern "C" {

int32_t ozr_serv_get_max_threads() { return decide(0); }
int32_t ozr_serv_domain_get_max_threads(int32_t domain) { return decide(domain); }

void ozr_serv_set_num_threads(int32_t count) {
  // Needs no set-up first: the environment doesn't replace a count that is already there.
  if (count > 0) state.global_threads.store(count, relaxed);
}

int32_t ozr_serv_domain_set_num_threads(int32_t count, int32_t domain) {
  // The cast turns a negative domain into a huge number, so one comparison covers both ends. A
  // count of 0 is allowed and sends the domain back to the process-wide count.
  if (count < 0 || static_cast<uint32_t>(domain) > 4) return 0;
  state.of_domain(domain).store(count, relaxed);
  return 1;
}

int32_t ozr_serv_set_num_threads_local(int32_t count) {
  // Read before the new value is stored, and also what allocates the slot on first use. Setting 0
  // lets the thread follow the process settings again.
  const int32_t previous = local_count();
  some_thread_has_own.store(true, relaxed);
  if (slot_allocated())
    ozr::platform::set_thread_slot_value(slot.index, reinterpret_cast<void*>(static_cast<intptr_t>(count)));
  return previous;
}

void ozr_serv_set_dynamic(int32_t flag) { state.dynamic.store(flag != 0, relaxed); }
int32_t ozr_serv_get_dynamic() {
  // Without this the answer could be the unset -1.
  ozr_serv_init_thread_control();
  return state.dynamic.load(relaxed);
}

void ozr_serv_set_num_stripes(int32_t count) {
  if (count >= 0) state.stripes.store(count, relaxed);
}
int32_t ozr_serv_get_num_stripes() {
  ozr_serv_init_thread_control();
  return state.stripes.load(relaxed);
}

int32_t ozr_serv_mpi_get_ppn() { return find_ranks_per_node(); }
int32_t ozr_serv_get_thread_layer() { return 0; }
int32_t ozr_serv_omp_in_parallel() { return ozr::platform::in_active_region(); }

// Counts NUMA nodes, real or claimed by a test.
int32_t ozr_serv_get_ncpus() { return topology().numa_nodes; }
int32_t ozr_serv_get_ncorespercpu() { return topology().physical_cores / topology().numa_nodes; }
// Compares the counts anew instead of reading state.hyperthreading, so that claimed counts matter
// here too.
int32_t ozr_serv_get_ht() { return topology().physical_cores != topology().logical_cpus; }
int32_t ozr_serv_get_nlogicalcores() { return topology().logical_cpus; }

// The second names.
int32_t ozr_serv_ozr_get_max_threads() { return ozr_serv_get_max_threads(); }
int32_t ozr_serv_ozr_domain_get_max_threads(int32_t domain) { return ozr_serv_domain_get_max_threads(domain); }
void ozr_serv_ozr_set_num_threads(int32_t count) { ozr_serv_set_num_threads(count); }
int32_t ozr_serv_ozr_domain_set_num_threads(int32_t count, int32_t domain) {
  return ozr_serv_domain_set_num_threads(count, domain);
}
int32_t ozr_serv_ozr_set_num_threads_local(int32_t count) { return ozr_serv_set_num_threads_local(count); }
void ozr_serv_ozr_set_dynamic(int32_t flag) { ozr_serv_set_dynamic(flag); }
int32_t ozr_serv_ozr_get_dynamic() { return ozr_serv_get_dynamic(); }

}  // extern "C"
