// ?laed0 for real matrices: eigenvalues of a symmetric tridiagonal matrix, with its eigenvectors or with
// those of the full matrix that it comes from. Threads solve the leaves; merges run side by side while they
// are many and small, later ones have all threads to themselves.
#include "lapack/divide_conquer/history.h"

namespace ozr::lapack {
namespace {

// The numbers are those that icompq takes, and laed0 tests the range by comparing with the first
// and the last of them, so a new value between or beyond them changes what is accepted.
enum Wanted : int64_t { values_only, full_vectors, own_vectors };

// The constructor and solve_own_vectors both decide by this order whether merges run side by side.
// They must agree, because the memory for each thread is sized by that decision.
constexpr int64_t merges_threaded_below = 1200;

// Gives the largest order a leaf may have; Tree halves until none is larger. With history, leaves
// grow so that each thread gets about one, but stay at 512 or less. For full vectors with n = 3000
// and 4 threads, 150 rises to 751, then k = 2 gives 3000 / 8 + 1 = 376, and halving ends with 8
// leaves of 375.
template <class T>
int64_t leaf_size(int64_t wanted, int64_t n, int64_t threads) {
  constexpr int64_t smallest = 25, largest = 512;
  if (wanted == own_vectors) return std::max(smallest, tuning<T>(query::leaf_size, "LAED0", " ", n));
  int64_t size = n == 400 || n <= 50 ? 25 : n <= 500 ? 50 : n < 2500 ? 100 : 150;
  if (wanted == values_only) return size;
  size = std::max(size, n / threads + 1);
  for (int64_t k = 2; size > largest; ++k) size = std::max(smallest, n / (k * threads) + 1);
  return size;
}

// Works on its own copy of the tree, but both copies point to the same ends in the caller's
// integer memory. Once merged() has run, the caller's tree no longer describes them.
template <class T>
class RealSolver {
 public:
  RealSolver(int64_t n, T* d, T* e, T* q, int64_t ldq, T* work, int64_t* iwork, int threads, const Tree& tree)
      : n_(n), d_(d), e_(e), q_(q), ldq_(ldq), work_(work), iwork_(iwork), threads_(threads), tree_(tree) {
    const bool merges_side_by_side = n < merges_threaded_below && tree.pairs() > 1;
    // Each share must hold the largest piece a thread can take. Side by side that is a pair
    // covering half the matrix, for n = 101 at most 51 rows; otherwise it is a leaf, and the last
    // leaf is the largest because odd rows go to the right half.
    const int64_t largest = merges_side_by_side ? n / 2 + 1 : tree.leaf(tree.count() - 1).size;
    share_ = 1 + 4 * largest + largest * largest;
    integer_share_ = 3 + 5 * largest;
    own_ = WorkArray<T>(share_ * threads);
    own_integers_ = WorkArray<int64_t>(integer_share_ * threads);
  }
  explicit operator bool() const { return own_ && own_integers_; }

  // Each leaf's eigenvectors go to its diagonal block of q, and each merge joins two neighbouring
  // blocks in place. The sort at the end is needed because merges leave the order only in indxq.
  int64_t solve_own_vectors() {
    // The front of iwork_ holds the tree's ends. At the last merge these are two, and the 4n
    // integers of laed1 behind them stop just before indxq.
    int64_t* const indxq = iwork_ + 4 * n_ + 2;
    const Tree& tree = tree_;
    Failure failure;
    on_pieces(tree.count(), [&](int64_t i, T* work, int64_t* iwork) {
      const Subproblem leaf = tree.leaf(i);
      const int64_t wanted = own_vectors;
      int64_t info = 0;
      kernel::laed0(&wanted, &leaf.size, &leaf.size, d_ + leaf.first, e_ + leaf.first, block(leaf), &ldq_, work,
                    &leaf.size, work, iwork, &info);
      if (info) failure.report(tree.failure(leaf));
      for (int64_t k = 0; k < leaf.size; ++k) indxq[leaf.first + k] = k + 1;
    });
    // `tree` refers to tree_, so the pairs read inside the loop follow each call of merged(). A
    // failure at one level keeps the next from starting on unfinished blocks.
    for (; !failure.code() && tree_.count() > 1; tree_.merged()) {
      const auto merge = [&](auto laed1, int64_t i, T* work, int64_t* iwork) {
        const Subproblem pair = tree.pair(i);
        int64_t info = 0;
        // The element of e at the cut is the coupling that tear took out of the diagonal; the
        // merge puts it back as a rank-one change.
        laed1(&pair.size, d_ + pair.first, block(pair), &ldq_, indxq + pair.first, e_ + pair.first + pair.cut - 1,
              &pair.cut, work, iwork, &info);
        if (info) failure.report(tree.failure(pair));
      };
      if (n_ < merges_threaded_below && tree.pairs() > 1) {
        on_pieces(tree.pairs(), [&](int64_t i, T* work, int64_t* iwork) {
          merge([](auto... arguments) { kernel::laed1(arguments...); }, i, work, iwork);
        });
      } else {
        // One merge at a time may use the caller's whole work memory and all threads. Its integers
        // start behind the ends, which are still needed for the pairs to come.
        for (int64_t i = 0; i < tree.pairs() && !failure.code(); ++i)
          merge([](auto... arguments) { entry::laed1(arguments...); }, i, work_, iwork_ + tree.count());
      }
    }
    if (failure.code()) return failure.code();
    // The first n places of work_ take the sorted eigenvalues, so the columns are gathered behind
    // them.
    sort(indxq, q_, ldq_, n_, work_ + n_, n_);
    return 0;
  }

  int64_t solve_with_history(int64_t wanted, int64_t rows, T* qstore, int64_t ldqs) {
    const MergeHistory<T> history(n_, work_, iwork_, tree_);
    const Tree& tree = tree_;
    Failure failure;
    on_pieces(tree.count(), [&](int64_t i, T* work, int64_t* iwork) {
      const Subproblem leaf = tree.leaf(i);
      T* const vectors = history.leaf_vectors(i);
      // A failed leaf skips the product, since its vectors are of no use; the other leaves still
      // run, so the lowest code comes out whatever the timing.
      if (solve_leaf(leaf, d_, e_, vectors, work, iwork)) return failure.report(tree.failure(leaf));
      if (wanted == full_vectors)
        serial::gemm('N', 'N', rows, leaf.size, leaf.size, T(1), q_ + leaf.first * ldq_, ldq_, vectors, leaf.size, T(0),
                     qstore + leaf.first * ldqs, ldqs);
    });
    if (failure.code()) return failure.code();

    const int64_t levels = tree.levels();
    // Merges go strictly in order: each one adds to the history at places that the pointer arrays
    // give, and later ones read what earlier ones left.
    for (; tree_.count() > 1; tree_.merged())
      for (int64_t i = 0; i < tree.pairs(); ++i) {
        const Subproblem pair = tree.pair(i);
        const int64_t level = tree.level();
        int64_t info = 0;
        kernel::laed7(&wanted, &pair.size, &rows, &levels, &level, &i, d_ + pair.first, qstore + pair.first * ldqs,
                      &ldqs, history.indxq + pair.first, e_ + pair.first + pair.cut - 1, &pair.cut, history.q,
                      history.qptr, history.prmptr, history.perm, history.givptr, history.givcol, history.givnum,
                      history.rest, iwork_ + tree.count(), &info);
        if (info) return tree.failure(pair);
      }
    // For eigenvalues alone, zero rows make the column copies empty, and only d is put in order.
    sort(history.indxq, qstore, ldqs, wanted == full_vectors ? rows : 0, q_, ldq_);
    return 0;
  }

 private:
  T* block(const Subproblem& s) const { return q_ + s.first * (ldq_ + 1); }

  // Threads take the pieces one by one, each with work memory of its own.
  template <class Body>
  void on_pieces(int64_t pieces, Body&& body) const {
    std::atomic<int64_t> next{0};
    run_team(std::min<int64_t>(threads_, pieces), [&](Team team) {
      for (int64_t i; (i = next++) < pieces;)
        body(i, own_.data() + team.rank * share_, own_integers_.data() + team.rank * integer_share_);
    });
  }

  // Eigenvalues in ascending order, and columns of `from` in that order to `to`; both may be the same place
  // as q.
  void sort(const int64_t* indxq, const T* from, int64_t ld_from, int64_t rows, T* to, int64_t ld_to) const {
    run_team(threads_, [&](Team team) {
      const Range mine = block_split(n_, team.size, team.rank);
      for (int64_t i = mine.first; i < mine.end(); ++i) {
        work_[i] = d_[indxq[i] - 1];
        std::copy_n(from + (indxq[i] - 1) * ld_from, rows, to + i * ld_to);
      }
      // A column may come from any thread's part of q, so nobody writes back before all have read.
      team.barrier();
      if (from != q_) return;
      for (int64_t i = mine.first; i < mine.end(); ++i) std::copy_n(to + i * ld_to, rows, q_ + i * ldq_);
    });
    // d_ is replaced only after the team is done, as every thread reads it through indxq. For d =
    // 3, 5, 1 and indxq = 3, 1, 2 the result is 1, 3, 5.
    std::copy_n(work_, n_, d_);
  }

  const int64_t n_;
  T *const d_, *const e_, *const q_;
  const int64_t ldq_;
  T* const work_;
  int64_t* const iwork_;
  const int threads_;
  Tree tree_;
  int64_t share_, integer_share_;
  WorkArray<T> own_;
  WorkArray<int64_t> own_integers_;
};

template <class T>
void laed0(ozr_in icompq, ozr_in qsiz, ozr_in n, T* d, T* e, T* q, ozr_in ldq, T* qstore, ozr_in ldqs, T* work,
           int64_t* iwork, int64_t* info) {
  const int64_t wanted = *icompq, least = std::max<int64_t>(1, *n);
  *info = wanted < values_only || wanted > own_vectors                 ? -1
          : wanted == full_vectors && *qsiz < std::max<int64_t>(0, *n) ? -2
          : *n < 0                                                     ? -3
          : *ldq < least                                               ? -7
          : *ldqs < least                                              ? -9
                                                                       : 0;
  if (rejected<T>("LAED0", *info) || *n == 0) return;
  const auto serially = [&] { kernel::laed0(icompq, qsiz, n, d, e, q, ldq, qstore, ldqs, work, iwork, info); };
  constexpr int64_t threaded_from = 50;
  const int threads = *n >= threaded_from ? ozr_serv_get_max_threads() : 1;
  if (threads < 2) return serially();
  const Tree tree(*n, leaf_size<T>(wanted, *n, threads), iwork);
  RealSolver<T> solver(*n, d, e, q, *ldq, work, iwork, threads, tree);
  // Must come before tear: the serial kernel does its own tearing and needs d as the caller gave
  // it.
  if (!solver) return serially();
  OZR_ROAD("lapack.laed0");
  tree.tear(d, e);
  *info = wanted == own_vectors ? solver.solve_own_vectors() : solver.solve_with_history(wanted, *qsiz, qstore, *ldqs);
}

}  // namespace

#define EXPORT(p, T)                                                                                            \
  OZR_EXPORT(void, ozr_lapack_##p##laed0, laed0<T>, ozr_in, ozr_in, ozr_in, T*, T*, T*, ozr_in, T*, ozr_in, T*, \
             int64_t*, int64_t*)
OZR_FOR_REAL(EXPORT)

}  // namespace ozr::lapack
