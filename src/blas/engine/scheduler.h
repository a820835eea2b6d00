// The look-ahead schedule of a large multiply. Its tasks are the blocks of C times the blocks of the depth, numbered so
// that those of one block of A follow each other. A is packed block by block into two buffers in turn: while groups of
// threads work on one block, others already pack pieces of the next.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <memory>

#include "blas/engine/splits.h"
#include "common/wait.h"
#include "core/service/service.h"

namespace ozr::blas {

struct work_task {
  enum Command : int64_t { pack_a = -1, pack_b = -2, nothing_yet = -998, stop = -999 };  // >= 0: multiply that task
  int64_t i, j, p;  // block of rows, of columns, of the depth
  int64_t command;
  int64_t piece;  // which of `pieces` slices of the A block to pack
  int64_t pieces;
  int32_t buffer;  // the A buffer that the task reads or fills
};

struct gemm_scheduler {
  int32_t groups;
  int32_t lock;    // for everything below but the sizes
  int64_t window;  // tasks of one block of A
  int64_t m, n, k, mb, nb, kb;
  int64_t m_blocks, n_blocks, k_blocks, nk_blocks, total;
  int64_t done;      // every task below is complete
  int64_t next;      // the next one to hand out
  int64_t a_next;    // the first one whose block of A isn't packed
  int64_t* current;  // what each group works on: a task, pack_a, or `stop` for none
  struct team_info* teams;
  int32_t parity;  // the buffer that the tasks now read
  int32_t a_claimed, a_done, a_pieces;

  Range rows(const work_task& t) const { return block(t.i, mb, m); }
  Range columns(const work_task& t) const { return block(t.j, nb, n); }
  Range depth(const work_task& t) const { return block(t.p, kb, k); }

  // The next thing for a group to do.
  void claim(int32_t group, work_task& task) {
    ozr_serv_lock(&lock);
    int64_t number = next;
    if (next == total) {
      task.command = work_task::stop;
    } else if (a_next < total && a_claimed < a_pieces && a_next - done <= window) {
      number = a_next;  // the buffer is free: all tasks that read it are complete
      task.command = work_task::pack_a;
      task.piece = a_claimed++;
      task.buffer = 1 - parity;
    } else if (next - done >= window || a_next <= next) {
      task.command = work_task::nothing_yet;
    } else {
      task.command = next++;
      task.buffer = parity;
      if (next % n_blocks == 0) parity = 1 - parity;
    }
    if (task.command == work_task::pack_a || task.command >= 0) {
      task.i = number / nk_blocks;
      task.j = number % n_blocks;
      task.p = number / n_blocks % k_blocks;
      current[group] = task.command;
    }
    ozr_serv_unlock(&lock);
  }

  void complete(int32_t group) {
    ozr_serv_lock(&lock);
    const int64_t finished = current[group];
    if (finished == work_task::pack_a) {
      if (++a_done == a_pieces) {
        a_claimed = a_done = 0;
        a_next += window;
      }
    } else {
      current[group] = work_task::stop;
      int64_t lowest = total + 1;
      for (int32_t g = 0; g < groups; ++g)
        if (current[g] >= 0) lowest = std::min(lowest, current[g]);
      if (lowest > total) done = finished + 1;
      else if (finished < lowest) done = lowest;
    }
    ozr_serv_unlock(&lock);
  }

 private:
  static Range block(int64_t i, int64_t size, int64_t of) { return {i * size, std::min(size, of - i * size)}; }
};
static_assert(sizeof(gemm_scheduler) == 160);

// How the leader of a group shares its task with the others: it posts one step after the other, and the next only when
// all have finished.
struct team_info {
  work_task task;
  int32_t count;                  // threads of the group
  std::atomic<int32_t> finished;  // others that are done with the step
  std::atomic<int64_t> posted;    // steps so far
};

inline void init_team_info(team_info* team, int32_t count) {
  std::construct_at(team);
  team->count = count;
  team->finished.store(0, std::memory_order_relaxed);
  team->posted.store(0, std::memory_order_release);
}

// The leader's side of one task; do_work(task, rank, count) does one thread's share. A multiply takes two steps.
template <class Work>
void work_and_manage_friends(team_info& team, const work_task& task, Work&& do_work) {
  const auto step = [&](int64_t command) {
    team.task = task;
    team.task.command = command;
    team.finished.store(0, std::memory_order_relaxed);
    team.posted.fetch_add(1, std::memory_order_release);
    if (command == work_task::stop) return;
    do_work(team.task, 0, team.count);
    wait_until([&] { return team.finished.load(std::memory_order_acquire) == team.count - 1; });
  };
  if (task.command >= 0) step(work_task::pack_b);
  step(task.command);
}

// The others' side, until the leader says stop.
template <class Work>
void wait_for_work(team_info& team, int32_t rank, Work&& do_work) {
  for (int64_t seen = 1;; ++seen) {
    wait_until([&] { return team.posted.load(std::memory_order_acquire) == seen; });
    const work_task task = team.task;
    if (task.command == work_task::stop) return;
    do_work(task, rank, team.count);
    team.finished.fetch_add(1, std::memory_order_release);
  }
}

// A leader's life: claim, work, report.
template <class Work>
void lead_group(gemm_scheduler& s, int32_t group, Work&& do_work) {
  work_task task{};
  task.pieces = s.a_pieces;
  for (Waiter waiter;;) {
    s.claim(group, task);
    if (task.command == work_task::nothing_yet) {
      waiter.step();
      continue;
    }
    waiter = {};
    work_and_manage_friends(s.teams[group], task, do_work);
    if (task.command == work_task::stop) return;
    s.complete(group);
  }
}

// Sizes and block sizes must be set. False: no memory, nothing to free.
inline bool start_scheduler(gemm_scheduler& s, int32_t groups) {
  const auto blocks = [](int64_t n, int64_t size) { return (n + size - 1) / size; };
  s.groups = groups;
  s.lock = 0;
  s.m_blocks = blocks(s.m, s.mb);
  s.n_blocks = blocks(s.n, s.nb);
  s.k_blocks = blocks(s.k, s.kb);
  s.nk_blocks = s.n_blocks * s.k_blocks;
  s.total = s.m_blocks * s.nk_blocks;
  s.window = s.a_next = s.n_blocks;  // the first block of A is packed before the schedule starts
  s.done = s.next = 0;
  s.parity = s.a_claimed = s.a_done = 0;
  s.a_pieces = std::max(8, groups);
  s.teams = static_cast<team_info*>(ozr_serv_allocate(sizeof(team_info) * groups, 128));
  s.current = static_cast<int64_t*>(ozr_serv_allocate(sizeof(int64_t) * groups, 128));
  if (!s.teams || !s.current) {
    ozr_serv_deallocate(s.teams);
    ozr_serv_deallocate(s.current);
    return false;
  }
  std::fill_n(s.current, groups, int64_t{work_task::stop});
  return true;
}
inline void free_scheduler(gemm_scheduler& s) {
  ozr_serv_deallocate(s.teams);
  ozr_serv_deallocate(s.current);
}

}  // namespace ozr::blas
