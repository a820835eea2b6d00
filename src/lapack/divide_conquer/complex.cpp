// ?laed0 for complex matrices: eigenvalues of the real tridiagonal matrix of a Hermitian one, and the
// eigenvectors of the Hermitian one.
//
// A merge has two parts. The first one finds its place in the history behind the merge before, so these parts
// run in turn; the second one, where the time goes, runs side by side with those of other merges. Levels of
// few merges run one after the other, with threads inside the matrix product.
#include "lapack/divide_conquer/history.h"

namespace ozr::lapack {
namespace {

// Picks the size of the leaves. Above 250 the number of parts grows by `threads` until a part has
// at most 700 rows: n = 10000 on 4 threads gives 2500, 1250, 834 and then 625. Parts smaller than
// 25 are raised to 25.
int64_t leaf_size(int64_t n, int64_t threads) {
  constexpr int64_t smallest = 25, largest = 700;
  if (n <= 250) return n < 200 ? 50 : 100;
  int64_t size = largest + 1;
  for (int64_t k = threads; size > largest; k += threads) size = std::max(smallest, (n + k - 1) / k);
  return size;
}

// Eigenvectors go back and forth between two arrays. The leaves multiply q into qstore; each merge
// packs the columns it keeps into q and multiplies them back into qstore; sort() finally copies
// all columns to q in ascending order of the eigenvalues.
template <class T>
class HermitianSolver {
  using R = real_t<T>;

 public:
  HermitianSolver(int64_t rows, int64_t n, R* d, R* e, T* q, int64_t ldq, T* qstore, int64_t ldqs, R* work,
                  int64_t* iwork, int threads, const Tree& tree)
      : rows_(rows),
        n_(n),
        d_(d),
        e_(e),
        q_(q),
        ldq_(ldq),
        qstore_(qstore),
        ldqs_(ldqs),
        threads_(threads),
        tree_(tree),
        history_(n, work, iwork, tree) {
    const int64_t leaf = tree.leaf(tree.count() - 1).size, pair = n / enough_pairs_ + 1;
    // A thread needs room for one leaf, or for one merge of at most `pair` columns: three vectors,
    // then the scratch of laed9 and of the product, which use the same place in turn. For n = rows
    // = 2000, pair is 126 and the second figure is 504378, if leaves are no larger.
    share_ = std::max(1 + 4 * leaf + leaf * leaf, 3 * pair + 2 * rows * std::max(leaf, pair));
    // deflate() uses 4 integers for each column of its pair, and the last pair spans all n.
    integer_share_ = std::max(3 + 5 * leaf, 4 * n);
    // The second size is for merge_with_all_threads(), which takes the array as a whole.
    own_ = WorkArray<R>(std::max(share_ * threads, 3 * n + 2 * rows * n));
    own_integers_ = WorkArray<int64_t>(integer_share_ * threads);
  }
  explicit operator bool() const { return own_ && own_integers_; }

  int64_t solve() {
    Failure failure;
    run_team(threads_, [&](Team team) {
      const Range mine = block_split(tree_.count(), team.size, team.rank);
      for (int64_t i = mine.first; i < mine.end(); ++i) {
        const Subproblem leaf = tree_.leaf(i);
        R* const vectors = history_.leaf_vectors(i);
        // A failure ends only this thread's leaves. The others finish theirs, and then the loop
        // over the levels does not start.
        if (solve_leaf(leaf, d_, e_, vectors, own(team), own_integers(team)))
          return failure.report(tree_.failure(leaf));
        kernel::lacrm(&rows_, &leaf.size, q_ + leaf.first * ldq_, &ldq_, vectors, &leaf.size,
                      qstore_ + leaf.first * ldqs_, &ldqs_, own(team));
      }
    });
    // Each round is one level of the tree. All merges of a level end before the next begins, since
    // that one reads their vectors, eigenvalues and history.
    for (; !failure.code() && tree_.count() > 1; tree_.merged()) {
      if (tree_.pairs() < enough_pairs_) {
        for (int64_t i = 0; i < tree_.pairs() && !failure.code(); ++i) merge_with_all_threads(i, failure);
        continue;
      }
      std::atomic<int64_t> next{0};
      OrderedTurns turns;
      run_team(threads_, [&](Team team) {
        for (int64_t i; (i = next++) < tree_.pairs();) {
          Merge merge{};
          // Merge i reads history pointers that merge i - 1 has written, hence the strict order.
          // After a failure a turn is still taken, but left empty, so that the numbers have no
          // gap.
          turns.take(i, [&] {
            if (!failure.code()) merge = deflate(i, own(team), own_integers(team), failure);
          });
          if (failure.code()) continue;
          if (merge.kept > 0 && update(merge, own(team), failure))
            multiply(merge, {0, rows_}, own(team) + 3 * merge.pair.size);
          order_values(merge);
        }
      });
    }
    if (!failure.code()) sort();
    return failure.code();
  }

 private:
  struct Merge {
    Subproblem pair;
    int64_t kept;
    R* vectors;  // of the rank-one problem, kept x kept
    R rho;
  };
  // The vectors of a merge in the thread's memory.
  struct Vectors {
    R *z, *dlamda, *w, *rest;
    Vectors(R* work, int64_t size) : z(work), dlamda(z + size), w(dlamda + size), rest(w + size) {}
  };

  Merge deflate(int64_t i, R* work, int64_t* iwork, Failure& failure) const {
    const int64_t levels = tree_.levels(), level = tree_.level();
    // With 3 levels there are 8 leaves, so the merges of level 1 have places 8 to 11, those of
    // level 2 places 12 and 13, and the last one place 14.
    int64_t place = int64_t{1} << levels;  // of this merge in the history: after the leaves and the levels before
    for (int64_t l = 1; l < level; ++l) place += int64_t{1} << (levels - l);
    place += i;
    const MergeHistory<R>& h = history_;
    const Subproblem pair = tree_.pair(i);
    const Vectors v(work, pair.size);
    // The off-diagonal element that joins the two halves: for first = 100 and cut = 50 it is
    // e_[149].
    Merge merge{pair, 0, nullptr, e_[pair.first + pair.cut - 1]};
    int64_t info = 0;
    // Builds z from the history of the merges below. This must come before the pointers are reset
    // for the last level, as it still follows the old ones.
    kernel::laeda(&pair.size, &levels, &level, &i, h.prmptr, h.perm, h.givptr, h.givcol, h.givnum, h.q, h.qptr, v.z,
                  v.dlamda, &info);
    if (level == levels) h.qptr[place] = h.prmptr[place] = h.givptr[place] = 1;  // nobody reads the old ones again
    // Each rotation has two entries in givcol and givnum, and the pointers count from 1: givptr =
    // 6 means 5 earlier rotations and an offset of 10.
    const int64_t rotations = 2 * (h.givptr[place] - 1);
    if (info == 0)
      kernel::laed8(&merge.kept, &pair.size, &rows_, qstore_ + pair.first * ldqs_, &ldqs_, d_ + pair.first, &merge.rho,
                    &pair.cut, v.z, v.dlamda, packed(merge), &rows_, v.w, iwork + 3 * pair.size, iwork,
                    h.indxq + pair.first, h.perm + h.prmptr[place] - 1, &h.givptr[place + 1], h.givcol + rotations,
                    h.givnum + rotations, &info);
    if (info) failure.report(tree_.failure(pair));
    merge.vectors = h.q + h.qptr[place] - 1;
    h.prmptr[place + 1] = h.prmptr[place] + pair.size;
    // laed8 leaves the bare number of its rotations here; adding the start makes it the start for
    // the next merge. From 6, with 4 new rotations, it becomes 10.
    h.givptr[place + 1] += h.givptr[place];
    h.qptr[place + 1] = h.qptr[place] + merge.kept * merge.kept;
    return merge;
  }

  // Eigenvalues and eigenvectors of the rank-one problem; false after a failure.
  bool update(const Merge& merge, R* work, Failure& failure) const {
    const Vectors v(work, merge.pair.size);
    const int64_t k = merge.kept, one = 1;
    int64_t info = 0;
    // The eigenvalues go to the front of the pair's part of d. The vectors go into the history,
    // where both multiply() and laeda for later merges find them; v.rest is scratch of k x k.
    kernel::laed9(&k, &one, &k, &merge.pair.size, d_ + merge.pair.first, v.rest, &k, &merge.rho, v.dlamda, v.w,
                  merge.vectors, &k, &info);
    if (info) failure.report(tree_.failure(merge.pair));
    return info == 0;
  }

  // Some rows of the updated eigenvectors; the scratch has 2 elements for each new one.
  void multiply(const Merge& merge, Range rows, R* scratch) const {
    // Happens when there are more threads than rows.
    if (rows.empty()) return;
    // Fills the first `kept` columns of the pair in qstore; the deflated ones behind them stay as
    // laed8 left them.
    kernel::lacrm(&rows.count, &merge.kept, packed(merge) + rows.first, &rows_, merge.vectors, &merge.kept,
                  qstore_ + rows.first + merge.pair.first * ldqs_, &ldqs_, scratch);
  }
  T* packed(const Merge& merge) const { return q_ + merge.pair.first * ldq_; }

  // Makes the permutation that sorts the pair. The kept values ascend and the deflated ones behind
  // them descend, hence the strides 1 and -1: values 1, 4, 9 and 7, 2 give 1, 5, 2, 4, 3.
  void order_values(const Merge& merge) const {
    const int64_t up = 1, down = -1, left = merge.pair.size - merge.kept;
    int64_t* const indxq = history_.indxq + merge.pair.first;
    if (merge.kept > 0) return kernel::lamrg(&merge.kept, &left, d_ + merge.pair.first, &up, &down, indxq);
    // With nothing kept, laed8 has already sorted all columns.
    for (int64_t k = 0; k < merge.pair.size; ++k) indxq[k] = k + 1;
  }

  void merge_with_all_threads(int64_t i, Failure& failure) const {
    R* const work = own_.data();  // all of it: no other merge runs
    const Merge merge = deflate(i, work, own_integers_.data(), failure);
    if (failure.code()) return;
    if (merge.kept > 0 && update(merge, work, failure))
      run_team(threads_, [&](Team team) {
        const Range rows = block_split(rows_, team.size, team.rank);
        // Each thread's scratch takes 2 * count * kept elements, so the pieces lie end to end:
        // with 100 kept, the thread that starts at row 250 begins at 50000. They may overwrite the
        // vectors z, dlamda and w, which are done with.
        multiply(merge, rows, work + 2 * rows.first * merge.kept);
      });
    if (!failure.code()) order_values(merge);
  }

  void sort() const {
    R* const values = own_.data();
    run_team(threads_, [&](Team team) {
      const Range mine = block_split(n_, team.size, team.rank);
      for (int64_t i = mine.first; i < mine.end(); ++i) {
        const int64_t from = history_.indxq[i] - 1;
        // The new order is collected aside because other threads still read d_; it is copied back
        // after the team has ended.
        values[i] = d_[from];
        std::copy_n(qstore_ + from * ldqs_, rows_, q_ + i * ldq_);
      }
    });
    std::copy_n(values, n_, d_);
  }

  R* own(Team team) const { return own_.data() + team.rank * share_; }
  int64_t* own_integers(Team team) const { return own_integers_.data() + team.rank * integer_share_; }

  const int64_t rows_, n_;
  // Levels with fewer pairs than this go through merge_with_all_threads(). The constructor also
  // derives the largest pair for a thread's memory from it, so both uses must agree.
  const int64_t enough_pairs_ = n_ > 1000 ? 16 : 2;  // for merges side by side
  R *const d_, *const e_;
  T* const q_;
  const int64_t ldq_;
  T* const qstore_;
  const int64_t ldqs_;
  const int threads_;
  Tree tree_;
  const MergeHistory<R> history_;
  int64_t share_, integer_share_;
  WorkArray<R> own_;
  WorkArray<int64_t> own_integers_;
};

template <class T>
void laed0(ozr_in qsiz, ozr_in n, real_t<T>* d, real_t<T>* e, T* q, ozr_in ldq, T* qstore, ozr_in ldqs,
           real_t<T>* rwork, int64_t* iwork, int64_t* info) {
  const auto serially = [&] { kernel::laed0(qsiz, n, d, e, q, ldq, qstore, ldqs, rwork, iwork, info); };
  const int threads = ozr_serv_get_max_threads();
  if (threads < 2) return serially();
  const int64_t least = std::max<int64_t>(1, *n);
  *info = *qsiz < std::max<int64_t>(0, *n) ? -1 : *n < 0 ? -2 : *ldq < least ? -6 : *ldqs < least ? -8 : 0;
  if (rejected<T>("LAED0", *info) || *n == 0) return;
  constexpr int64_t threaded_from = 100;
  if (*n < threaded_from) return serially();
  const Tree tree(*n, leaf_size(*n, threads), iwork);
  HermitianSolver<T> solver(*qsiz, *n, d, e, q, *ldq, qstore, *ldqs, rwork, iwork, threads, tree);
  // Without memory the serial kernel can still take over, as d and e have not been changed before
  // tear().
  if (!solver) return serially();
  OZR_ROAD("lapack.laed0_complex");
  tree.tear(d, e);
  *info = solver.solve();
}

}  // namespace

#define EXPORT(p, T)                                                                                                \
  OZR_EXPORT(void, ozr_lapack_##p##laed0, laed0<T>, ozr_in, ozr_in, real_t<T>*, real_t<T>*, T*, ozr_in, T*, ozr_in, \
             real_t<T>*, int64_t*, int64_t*)
OZR_FOR_COMPLEX(EXPORT)

}  // namespace ozr::lapack
