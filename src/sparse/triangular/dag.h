// A square matrix prepared for threaded triangular solves and Gauss-Seidel sweeps: a schedule, and both sides of the
// diagonal in the split ESB layout.
#pragma once

#include "core/sparse/handle.h"
#include "sparse/triangular/layout.h"

namespace ozr::sparse {

template <class T>
class DagMatrix : public Record {
 public:
  // Null without memory.
  template <class I>
  static Owned<DagMatrix> build(const Matrix<T, I>& a, Schedule schedule);
  // Gives it the values that the caller's matrix has now, for the same pattern. False without memory.
  template <class I>
  [[nodiscard]] bool renew(const Matrix<T, I>& a);

  int fill = OZR_SPARSE_FULL;  // the triangle that stands beside its mirror image; FULL: both as stored
  int allowed_threads = 1;     // when it was made
  bool symmetric = false;      // the upper side is known to mirror the lower one

  int threads() const { return schedule_.threads; }
  // Whether threads share work on so many rows and entries.
  static bool team_pays(int64_t work, int64_t threads);

  void solve(Side side, split_esb::Substitution<T> call) const;

  struct Sweep {
    T alpha;
    const T *b, *diag, *inv_diag;
    T* x;
    T* product;  // if wanted: A times the new x
  };
  [[nodiscard]] bool sweep(Sweep call) const;  // false without memory

  // With a `dot` also x^H y, for the new y. False without memory.
  [[nodiscard]] bool multiply(split_esb::Product<T> call, T* dot) const;

 private:
  bool team_pays() const { return team_pays(work_, schedule_.threads); }

  Schedule schedule_;
  SplitHalf<T> lower_, upper_;
  int64_t rows_ = 0, work_ = 0;  // rows; these and their entries
};

// The schedules of a handle, by their `fill`. Plans share them. Null if no plan has one that fits the threads now.
template <class T, class I>
Shared<DagMatrix<T>> find_schedule(const Handle<T, I>& h, int fill);
// A new one; null without memory, or for more than 2^31 rows. What if threads would mostly wait for each other?
// The last two are for sweeps.
enum class Unshared { refused, refused_to_sweeps, for_one_thread };
template <class T, class I>
Shared<DagMatrix<T>> make_schedule(Handle<T, I>& h, int fill, Unshared then);
// Gives one the handle's new values. False without memory.
template <class T, class I>
bool renew_schedule(Handle<T, I>& h, DagMatrix<T>& dag);

}  // namespace ozr::sparse
