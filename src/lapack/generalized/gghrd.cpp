// ?gghrd: a pair (A, B), B triangular, to (H, T), H Hessenberg and T triangular, by rotations from both sides.
//
// Column after column of A is cleared from the bottom up. Its left rotations depend on nothing else, so every thread
// makes them for itself and turns its columns of A and B. That fills B's first subdiagonal. The right rotations that
// clear it again depend on each other through all of B: blocks of rows, from the bottom up, each follow the rotations
// that come from below and then make their own. The rest of A and B follows as well. Q and Z wait in the store.
#include "core/lapack/threads.h"
#include "core/service/service.h"
#include "lapack/generalized/store.h"

namespace ozr::lapack {
namespace {

using kernel::Run;

// Rows and columns count from 0; the active block ends before `end`.
template <class T>
class PairReduction {
 public:
  PairReduction(int64_t n, int64_t end, T* a, int64_t lda, T* b, int64_t ldb, int64_t threads)
      : n_(n), end_(end), a_(a), b_(b), lda_(lda), ldb_(ldb), cosines_(n * threads), sines_(n * threads) {}
  explicit operator bool() const { return cosines_ && sines_; }

  // Columns first ... first+count-1; all threads of a team call it.
  void reduce(Team team, int64_t first, int64_t count, const RotationStore<T>& store) {
    for (int64_t k = 0; k < count; ++k) {
      const int64_t column = first + k;
      const auto kept = store.next(k);
      auto own = kept;
      if (!team.master()) own.cq = cosines_.data() + team.rank * n_, own.sq = sines_.data() + team.rank * n_;
      else ready_.restart();
      const T top = clear(column, own);
      turn_from_left(team, column, own);
      meeting_.wait(team.size);
      if (team.master()) {
        *a(column + 1, column) = top;
        std::fill_n(a(column + 2, column), end_ - column - 2, T(0));
      }
      clear_subdiagonal(team, column, kept);
      turn_from_right(team, column, kept);
      meeting_.wait(team.size);
    }
  }

 private:
  using Sequence = typename RotationStore<T>::Sequence;
  static constexpr int64_t block = 128, at_once = 32, tile = kernel::tile_width<T>;

  T* a(int64_t i, int64_t j) const { return a_ + i + j * lda_; }
  T* b(int64_t i, int64_t j) const { return b_ + i + j * ldb_; }
  // Rotations i = last ... column+2 of rows or columns i-1 and i.
  Run<T> left_run(const Sequence& s, int64_t column, int64_t last) const {
    return {s.cq + last, s.sq + last, last - column - 1, -1, kernel::carries_y};
  }
  Run<T> right_run(const Sequence& s, int64_t last_one) const {
    return {s.cz + end_ - 1, s.sz + end_ - 1, end_ - last_one, -1, kernel::carries_x};
  }

  // The left rotations, and what remains below the diagonal. The column itself is still being read by others.
  T clear(int64_t column, const Sequence& own) const {
    T below = *a(end_ - 1, column);
    for (int64_t i = end_ - 1; i > column + 1; --i) {
      T kept = *a(i - 1, column);
      own.set_left(i, kernel::annihilate(kept, below));
      below = kept;
    }
    return below;
  }

  void turn_from_left(Team team, int64_t column, const Sequence& own) const {
    for (int64_t j = column + 1 + team.rank * tile; j < n_; j += team.size * tile) {
      const int64_t width = std::min(tile, n_ - j), last = std::min(end_ - 1, j + width);
      kernel::turn_rows(left_run(own, column, end_ - 1), width, a(end_ - 1, j), lda_);
      kernel::turn_rows(left_run(own, column, last), width, b(last, j), ldb_);
    }
  }

  void clear_subdiagonal(Team team, int64_t column, const Sequence& kept) {
    for (int64_t hi = end_ - 1 - team.rank * block; hi > column + 1; hi -= team.size * block) {
      const int64_t lo = std::max(column + 2, hi - block + 1);
      follow(right_run(kept, hi + 1), hi - lo + 1, b(lo, end_ - 1), ldb_);
      for (int64_t i = hi; i >= lo; --i) {
        const auto rotation = kernel::annihilate(*b(i, i), *b(i, i - 1));
        *b(i, i - 1) = 0;
        kept.set_right(i, rotation);
        if (i == lo || (hi - i + 1) % at_once == 0) ready_.publish(end_ - i);
        kernel::rotate(i - lo, b(lo, i), 1, b(lo, i - 1), 1, rotation);
      }
    }
  }

  void turn_from_right(Team team, int64_t column, const Sequence& kept) const {
    const Run<T> all = right_run(kept, column + 2);
    for (int64_t i = team.rank * tile; i < end_; i += team.size * tile)
      follow(all, std::min(tile, end_ - i), a(i, end_ - 1), lda_);
    for (int64_t i = team.rank * tile; i < column + 2; i += team.size * tile)
      follow(all, std::min(tile, column + 2 - i), b(i, end_ - 1), ldb_);
  }

  void follow(const Run<T>& run, int64_t rows, T* carried, int64_t ld) const {
    ready_.follow(run,
                  [=](const Run<T>& part, int64_t done) { kernel::turn_columns(part, rows, carried - done * ld, ld); });
  }

  const int64_t n_, end_;
  T *const a_, *const b_;
  const int64_t lda_, ldb_;
  const WorkArray<real_t<T>> cosines_;
  const WorkArray<T> sines_;
  Progress ready_;  // right rotations
  Meeting meeting_;
};

template <class T>
int64_t wrong_argument(const Accumulated<T>& q, const Accumulated<T>& z, int64_t n, int64_t ilo, int64_t ihi,
                       int64_t lda, int64_t ldb) {
  if (!q.known()) return -1;
  if (!z.known()) return -2;
  if (n < 0) return -3;
  if (ilo < 1) return -4;
  if (ihi > n || ihi < ilo - 1) return -5;
  if (lda < std::max<int64_t>(1, n)) return -7;
  if (ldb < std::max<int64_t>(1, n)) return -9;
  if (!q.fits(n)) return -11;
  return z.fits(n) ? 0 : -13;
}

template <class T>
void gghrd(ozr_letter compq, ozr_letter compz, ozr_in n, ozr_in ilo, ozr_in ihi, T* a, ozr_in lda, T* b, ozr_in ldb,
           T* q, ozr_in ldq, T* z, ozr_in ldz, int64_t* info) {
  const auto serial = [&] { kernel::gghrd(compq, compz, n, ilo, ihi, a, lda, b, ldb, q, ldq, z, ldz, info); };
  if (*n < smallest_pair || cbwr::mode() != cbwr::off) return serial();
  const auto answer = [n](int64_t query, int64_t threads) { return tuning<T>(query, "GGHRD", " ", *n, threads); };
  int64_t threads = ozr_serv_get_max_threads();
  if (ozr_serv_get_dynamic()) threads = std::min(threads, answer(query::step_threads, threads));

  Accumulated<T> left{compq, q, ldq}, right{compz, z, ldz};
  *info = wrong_argument(left, right, *n, *ilo, *ihi, *lda, *ldb);
  if (rejected<T>("GGHRD", *info)) return;
  const SpreadPair<T> own(*n, a, lda, b, ldb, left, right);
  q = left.matrix, ldq = left.ld, z = right.matrix, ldz = right.ld;
  RotationStore<T> store(*n, std::max<int64_t>(2, answer(query::block_size, threads)), left, right,
                         &entry::gghrd_applycr);
  PairReduction<T> pair(*n, *ihi, a, *lda, b, *ldb, threads);
  if (!store || !pair) return serial();

  OZR_ROAD("lapack.gghrd");
  left.begin(n);
  right.begin(n);
  for (int64_t j = 0; j < *n - 1; ++j) std::fill_n(b + j + 1 + j * *ldb, *n - j - 1, T(0));
  for (int64_t column = *ilo - 1; column < *ihi - 2;) {
    const int64_t count = std::min(store.room(), *ihi - 2 - column);
    const int64_t turned = (*ihi - column) * 2 * *n;  // for each column
    run_team(threads_for_sweep(turned, threads), [&](Team team) { pair.reduce(team, column, count, store); });
    for (const int64_t after = column + count; column < after; ++column) store.record(column + 2, *ihi);
  }
  store.flush();
}

}  // namespace

#define EXPORT(p, T)                                                                                                \
  OZR_EXPORT(void, ozr_lapack_##p##gghrd, gghrd<T>, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, T*, ozr_in, T*, \
             ozr_in, T*, ozr_in, T*, ozr_in, int64_t*)
OZR_FOR_COMPLEX(EXPORT)

}  // namespace ozr::lapack
