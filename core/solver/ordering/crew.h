// Lets the threads of a group help their master with a bisection, instead of waiting for it. The master runs serial
// code and shares out loops of independent jobs; it never waits for a helper that has not come.
#pragma once

#include <atomic>
#include <cstdint>

#include "common/wait.h"
#include "core/solver/ordering/arena.h"

namespace ozr::solver::ordering {

class Crew {
 public:
  explicit Crew(int size) : size_(size) {}
  int size() const { return size_; }

  // The master: runs job(k, arena of the thread that got it) for k = 0 .. count - 1.
  template <class Job>
  void share(int count, Arena& arena, Job& job) {
    job_ = &job;
    run_ = [](void* j, int k, Arena& a) { (*static_cast<Job*>(j))(k, a); };
    first_ = posted_;
    posted_ = first_ + count;
    wait_until([&] {
      work(arena);
      return done_ == first_ + count;
    });
    if (failed_) throw NoMemory{};
  }
  void dismiss() { dismissed_ = true; }

  // The others: returns when dismissed.
  void help() {
    Arena arena;
    wait_until([&] {
      work(arena);
      return dismissed_.load();
    });
  }

 private:
  void work(Arena& arena) {
    for (int64_t ticket = taken_; ticket < posted_; ticket = taken_) {
      if (!taken_.compare_exchange_weak(ticket, ticket + 1)) continue;
      try {
        run_(job_, static_cast<int>(ticket - first_), arena);
      } catch (const NoMemory&) {
        failed_ = true;
      }
      ++done_;
    }
  }

  int size_;
  void* job_ = nullptr;
  void (*run_)(void*, int, Arena&) = nullptr;
  int64_t first_ = 0;  // tickets count on from loop to loop, so that a late helper can't take an old one
  std::atomic<int64_t> posted_{0}, taken_{0}, done_{0};
  std::atomic<bool> failed_{false}, dismissed_{false};
};

// What a kernel works with: its thread's memory, and perhaps a crew.
struct Hands {
  Arena& arena;
  Crew* crew = nullptr;

  // Into how many pieces a loop over so many vertices is worth cutting.
  int pieces(int64_t vertices) const { return crew ? std::clamp<int64_t>(vertices / 2048, 1, crew->size()) : 1; }

  // What a job takes from its arena is gone when it ends.
  template <class Job>
  void for_each(int count, Job job) const {
    auto scoped = [&](int k, Arena& own) {
      const Arena::Scope scope(own);
      job(k, own);
    };
    if (crew && count > 1) return crew->share(count, arena, scoped);
    for (int k = 0; k < count; ++k) scoped(k, arena);
  }
};

}  // namespace ozr::solver::ordering
