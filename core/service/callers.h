// The threads of the program that call at the same time. Each gets an even part of the processors, also where earlier
// calls have taken more: a long call keeps its team to the end, while short ones soon make room.
#pragma once

#include <algorithm>
#include <atomic>
#include <climits>
#include <utility>

namespace ozr::core {

class Callers {
 public:
  // What the calls under way have, of one thread or of all.
  struct Taken {
    int callers = 0, threads = 0;
  };

  // A region under way, whose team has `own.threads`. It also ends when code of the caller leaves it by an exception or
  // ends the thread, which can happen in a team of one.
  class Call {
   public:
    Call(Callers& callers, Taken& own, int wanted, int processors) : callers_(callers), own_(own), outer_(own) {
      own_ = callers_.replace(outer_, [&](Taken all) {
        return Taken{1, std::min(room_beside(outer_, all, processors), wanted)};
      });
    }
    ~Call() {
      callers_.replace(own_, [this](Taken) { return outer_; });
      own_ = outer_;
    }
    Call(const Call&) = delete;

   private:
    Callers& callers_;
    Taken& own_;
    const Taken outer_;  // of the region of one thread that this one is in
  };

  int under_way() const { return all_.load(std::memory_order_relaxed).callers; }

  // A forked child has none of the other callers.
  void keep_only(Taken own) { all_.store(own, std::memory_order_relaxed); }

 private:
  static int room_beside(Taken own, Taken all, int processors) {
    const int callers = all.callers - own.callers + 1, part = (processors + callers - 1) / callers;
    const int left = processors - (all.threads - own.threads);
    // Many that begin at once would be too many threads.
    const int at_least = std::min(processors / callers, left + processors);
    return std::max({std::min(part, left), at_least, 1});
  }

  // Gives what the thread has from now on.
  template <class Next>
  Taken replace(Taken own, Next next) {
    Taken before = all_.load(std::memory_order_relaxed), by, after;
    do {
      by = next(before);
      after = {before.callers - own.callers + by.callers, before.threads - own.threads + by.threads};
    } while (!all_.compare_exchange_weak(before, after, std::memory_order_relaxed));
    return by;
  }

  std::atomic<Taken> all_{};
};

// Where several threads make short calls, few of these are under way at any moment. If each took what the others leave
// just then, all would have threads that wait for more, and together too many. So it keeps to an even part.
class Crowd {
 public:
  int part(int callers, int processors) {
    ++calls_;
    most_ = std::max(most_, callers);
    return short_calls_ ? std::max(processors / std::max(most_, most_before_), 1) : INT_MAX;
  }
  void end_period() {
    short_calls_ = calls_ > 50;
    most_before_ = std::exchange(most_, 1);
    calls_ = 0;
  }

 private:
  int calls_ = 0, most_ = 1, most_before_ = 1;  // callers at a time, in this period and in the last one
  bool short_calls_ = false;
};

}  // namespace ozr::core
