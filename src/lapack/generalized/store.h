// Where gghrd and hgeqz keep the rotations for Q and Z until there are enough to apply, and how a thread that makes
// rotations tells the others.
#pragma once

#include "common/meeting.h"
#include "core/common/row_strides.h"
#include "core/lapack/plane_runs.h"
#include "core/lapack/threads.h"
#include "lapack/support.h"

namespace ozr::lapack {

// For sweeps of rotations: threads follow the one that makes them, and wait for it.
inline int64_t threads_for_sweep(int64_t turned, int64_t most) {
  constexpr double turned_a_microsecond = 500;  // elements
  return threads_for(static_cast<double>(turned) / turned_a_microsecond, {.late = 100, .a_thread = 50}, most);
}

inline constexpr int64_t smallest_pair = 16;  // published routines take no longer for those below

// compq or compz with its matrix.
template <class T>
struct Accumulated {
  ozr_letter option;
  T* matrix;
  ozr_in ld;

  bool starts_as_identity() const { return is(option, 'I'); }
  bool wanted() const { return is(option, 'V') || starts_as_identity(); }
  bool known() const { return wanted() || is(option, 'N'); }
  bool fits(int64_t n) const { return *ld >= 1 && (!wanted() || *ld >= n); }
  void begin(ozr_in n) const {
    const T zero = 0, one = 1;
    if (starts_as_identity()) entry::laset("F", n, n, &zero, &one, matrix, ld);
  }
};

// A pair and its Q and Z while rotations work along their rows, in copies where these would collide in the cache.
template <class T>
class SpreadPair {
 public:
  SpreadPair(int64_t n, T*& a, ozr_in& lda, T*& b, ozr_in& ldb, Accumulated<T>& q, Accumulated<T>& z)
      : a_(n, n, a, *lda),
        b_(n, n, b, *ldb),
        q_(q.wanted() ? n : 0, n, q.matrix, *q.ld),
        z_(z.wanted() ? n : 0, n, z.matrix, *z.ld) {
    a = a_.data(), b = b_.data(), q.matrix = q_.data(), z.matrix = z_.data();
    lda = a_.ld(), ldb = b_.ld(), q.ld = q_.ld(), z.ld = z_.ld();
  }

 private:
  const core::SpreadRows<T> a_, b_, q_, z_;
};

template <class T>
class RotationStore {
 public:
  using R = real_t<T>;
  using Apply = void (*)(int64_t*, ozr_in, ozr_in, T*, ozr_in, ozr_in, T*, ozr_in, ozr_in, ozr_in, const R*, const R*,
                         const T*, const T*, T*);

  RotationStore(int64_t n, int64_t capacity, const Accumulated<T>& q, const Accumulated<T>& z, Apply apply)
      : n_(n),
        capacity_(capacity),
        q_(q),
        z_(z),
        apply_(apply),
        cosines_(2 * n * capacity),
        numbers_((2 * n + 1) * capacity),
        bounds_(2 * capacity) {
    if (*this) std::fill_n(scales(), capacity, T(1));
  }
  explicit operator bool() const { return cosines_ && numbers_ && bounds_; }
  int64_t room() const { return capacity_ - count_; }

  // Rotations of a sequence not yet recorded: for Q (left) and for Z (right), one a plane.
  struct Sequence {
    R *cq, *cz;
    T *sq, *sz;
    void set_left(int64_t i, kernel::Rotation<T> by) const { cq[i] = by.c, sq[i] = by.s; }
    void set_right(int64_t i, kernel::Rotation<T> by) const { cz[i] = by.c, sz[i] = by.s; }
  };
  Sequence next(int64_t ahead = 0) const {
    const int64_t first = (count_ + ahead) * n_, all = n_ * capacity_;
    R* const c = cosines_.data() + first;
    T* const s = numbers_.data() + first;
    return {c, c + all, s, s + all};
  }

  // The next sequence is complete; bounds count from 1.
  void record(int64_t begin, int64_t end, T scale = T(1)) {
    bounds_[count_] = begin;
    bounds_[capacity_ + count_] = end;
    scales()[count_] = scale;
    if (++count_ == capacity_) flush();
  }
  void flush() {
    const int64_t with_q = -q_.wanted(), with_z = -z_.wanted();
    const Sequence all{cosines_.data(), cosines_.data() + n_ * capacity_, numbers_.data(),
                       numbers_.data() + n_ * capacity_};
    apply_(&count_, &n_, &with_q, q_.matrix, q_.ld, &with_z, z_.matrix, z_.ld, bounds_.data(),
           bounds_.data() + capacity_, all.cq, all.cz, all.sq, all.sz, scales());
  }

 private:
  T* scales() const { return numbers_.data() + 2 * n_ * capacity_; }

  const int64_t n_, capacity_;
  int64_t count_ = 0;
  const Accumulated<T> q_, z_;
  const Apply apply_;
  const WorkArray<R> cosines_;
  const WorkArray<T> numbers_;
  const WorkArray<int64_t> bounds_;
};

// How many rotations of a run are ready. One thread at a time makes them, the others follow some at a time: who
// sleeps has to be woken.
class Progress {
 public:
  void restart() { ready_.store(0, std::memory_order_relaxed); }
  void publish(int64_t ready) { tell(ready_, static_cast<int32_t>(ready)); }
  // Waits for more than `done` rotations and gives their number, at most `all`.
  int64_t beyond(int64_t done, int64_t all) const {
    sleep_until(ready_, [done](int32_t ready) { return ready > done; });
    return std::min<int64_t>(all, ready_.load(std::memory_order_acquire));
  }
  // Calls turn(part of the run, rotations before it) for the whole run, as it becomes ready.
  template <class T, class Turn>
  void follow(const kernel::Run<T>& run, Turn&& turn) const {
    for (int64_t done = 0; done < run.count;) {
      const int64_t ready = beyond(done, run.count);
      turn(run.part(done, ready - done), done);
      done = ready;
    }
  }

 private:
  alignas(64) std::atomic<int32_t> ready_{0};
};

}  // namespace ozr::lapack
