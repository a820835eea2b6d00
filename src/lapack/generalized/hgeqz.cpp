// ?hgeqz: eigenvalues and generalized Schur form of a pair (H, T), H Hessenberg and T triangular, by single-shift QZ
// sweeps. The calling thread looks for deflations and shifts; teams do the long sweeps and turn Q and Z.
#include "core/lapack/threads.h"
#include "lapack/generalized/sweep.h"

namespace ozr::lapack {
namespace {

using kernel::annihilate;
using kernel::Rotation;

// A cheap measure without a square root, between |x| and 1.42 |x|: for 3+4i it gives 7 instead of
// 5. The tests for small elements of H use it on both sides.
template <class T>
real_t<T> size_of(T x) {
  return std::abs(x.real()) + std::abs(x.imag());
}

// Rows and columns count from 0.
template <class T>
class QzIteration {
 public:
  using R = real_t<T>;

  QzIteration(const Pair<T>& pair, int64_t n, int64_t lo, int64_t hi, bool schur, T* alpha, T* beta,
              const Accumulated<T>& q, const Accumulated<T>& z, RotationStore<T>& store, int64_t threads,
              int64_t crossover)
      : p_(pair),
        n_(n),
        lo_(lo),
        hi_(hi),
        schur_(schur),
        alpha_(alpha),
        beta_(beta),
        q_(q),
        z_(z),
        store_(store),
        threads_(threads),
        crossover_(crossover),
        last_(hi),
        extent_{schur ? 0 : lo, schur ? n - 1 : hi} {
    const int64_t active = hi + 1 - lo;
    const R precision = std::numeric_limits<R>::epsilon();  // epsilon times base of the published code
    const R h_norm = kernel::lanhs("F", &active, &p_.h(lo, lo), &p_.ldh, nullptr);
    const R t_norm = kernel::lanhs("F", &active, &p_.t(lo, lo), &p_.ldt, nullptr);
    // Elements up to these bounds count as zero. The lower limit keeps the bounds positive, and
    // the scales below finite, even when a block is all zero.
    h_small_ = std::max(safe, precision * h_norm);
    t_small_ = std::max(safe, precision * t_norm);
    h_scale_ = 1 / std::max(safe, h_norm);
    t_scale_ = 1 / std::max(safe, t_norm);
    // The norms here cover the whole matrices, not just the active block, so a NaN or infinity
    // anywhere in the Hessenberg part shows up.
    const auto finite = [n](const T* m, ozr_in ld) { return std::isfinite(kernel::lanhs("F", &n, m, ld, nullptr)); };
    finite_ = finite(&p_.h(0, 0), &p_.ldh) && finite(&p_.t(0, 0), &p_.ldt);
  }

  // Whether it can converge, and all eigenvalues and vectors come out.
  bool finite() const { return finite_; }
  // Gives info.
  int64_t run() {
    // Each pass either sweeps a block or takes one eigenvalue off the end. The budget is 30 passes
    // for each active row, so 10 rows get 300. On failure the result is the last unfinished row
    // counted from 1, and eigenvalues behind it are valid; those in front of lo_ are then not set.
    // The store is flushed either way, so that Q and Z match H and T.
    for (int64_t j = hi_ + 1; j < n_; ++j) finish_outside(j);
    for (int64_t passes = 30 * (hi_ - lo_ + 1); last_ >= lo_; --passes) {
      if (passes == 0) {
        store_.flush();
        return last_ + 1;
      }
      if (const int64_t first = find_block(); first <= last_) step(first);
      else deflate();
    }
    store_.flush();
    for (int64_t j = 0; j < lo_; ++j) finish_outside(j);
    return 0;
  }

 private:
  static constexpr R safe = std::numeric_limits<R>::min();

  // ---- Eigenvalues that stand alone ----

  // Makes t(j, j) real and not negative; gives the factor of column j.
  T standardise(int64_t j, int64_t top) {
    T& diagonal = p_.t(j, j);
    const R size = std::abs(diagonal);
    T factor = 1;
    if (size > safe) {
      // The factor has length one, so scaling column j in both matrices leaves the eigenvalue
      // unchanged. For t = 3i it is -i, which makes the diagonal 3.
      factor = conjugate(diagonal / size);
      diagonal = size;
      // Only the Schur form needs the rows above the diagonal; for eigenvalues alone the diagonal
      // pair is enough.
      if (schur_)
        for (int64_t i = top; i < j; ++i) p_.t(i, j) *= factor, p_.h(i, j) *= factor;
      p_.h(j, j) *= factor;
    } else {
      // A negligible diagonal becomes exactly zero, so beta is zero and the eigenvalue is
      // infinite.
      diagonal = 0;
    }
    alpha_[j] = p_.h(j, j);
    beta_[j] = diagonal;
    return factor;
  }
  void finish_outside(int64_t j) {
    const T factor = standardise(j, 0);
    if (z_.wanted())
      for (int64_t i = 0; i < n_; ++i) z_.matrix[i + j * *z_.ld] *= factor;
  }
  void deflate() {
    const T factor = standardise(last_, extent_.top);
    // Z may lag behind by the rotations that still wait in the store, so the factor goes there as
    // well instead of to Z directly. The range of rotations is empty.
    if (z_.wanted() && factor != T(1)) store_.record(last_ + 2, last_ + 1, factor);
    --last_;
    steps_ = 0;
    exceptional_ = 0;
    // For the Schur form the extent stays the whole matrix. Otherwise finished columns need no
    // more updates, and once the last block is used up the rows start again at lo_.
    if (schur_) return;
    extent_.right = last_;
    if (extent_.top > last_) extent_.top = lo_;
  }

  // ---- Where the matrix splits ----

  // The first row of the block that ends at last_ and can't be split, or last_ + 1 when last_ stands alone.
  int64_t find_block() {
    // Gives last_ + 1 when the last eigenvalue can be taken off, else the first row of a block for
    // step. The search goes upwards and ends at lo_ at the latest, where `splits` holds without
    // reading the element left of the active block. Zeros on T's diagonal are dealt with on the
    // way, since step divides by these elements.
    if (last_ == lo_ || cut(last_)) return last_ + 1;
    if (std::abs(p_.t(last_, last_)) <= t_small_) {
      p_.t(last_, last_) = 0;
      return clear_last_row();
    }
    for (int64_t j = last_ - 1;; --j) {
      const bool splits = j == lo_ || cut(j);
      if (std::abs(p_.t(j, j)) < t_small_) {
        p_.t(j, j) = 0;
        // The element left of h(j, j) is not small by itself, but its product with the next
        // subdiagonal element is small against h(j, j). The block may then be treated as if it
        // began at j. Scaling one factor on each side keeps the products from overflowing.
        const bool nearly = !splits && size_of(p_.h(j, j - 1)) * (h_scale_ * size_of(p_.h(j + 1, j))) <=
                                           size_of(p_.h(j, j)) * (h_scale_ * h_small_);
        store_.flush();  // Q and Z are turned at once below
        return splits || nearly ? split_at_zero(j, nearly) : chase_zero(j);
      }
      if (splits) return j;
    }
  }
  bool cut(int64_t j) const {
    // Written as a negation so that a NaN does not count as small and is not wiped out.
    if (!(size_of(p_.h(j, j - 1)) <= h_small_)) return false;
    p_.h(j, j - 1) = 0;
    return true;
  }

  // t(last, last) is zero: so can be h(last, last-1).
  int64_t clear_last_row() {
    // annihilate leaves the combined element in its first argument, so only the rows above last_
    // remain to be turned. T keeps its triangle because t(last, last) is zero.
    const auto rotation = annihilate(p_.h(last_, last_), p_.h(last_, last_ - 1));
    p_.h(last_, last_ - 1) = 0;
    p_.rotate_columns(last_, last_ - 1, extent_.top, last_ - extent_.top, rotation);
    // Left and right rotations are recorded together; the left one has nothing to do here, so it
    // is the identity.
    store_.next().set_left(last_ - 1, {1, 0});
    store_.next().set_right(last_ - 1, rotation);
    store_.record(last_, last_ + 1);
    return last_ + 1;
  }

  // t(j, j) is zero and the block begins at j: its first eigenvalue splits off.
  int64_t split_at_zero(int64_t j, bool nearly) {
    for (; j < last_; ++j) {
      // Turning rows j and j+1 clears the subdiagonal of H, and T gets no fill below its diagonal
      // because t(j, j) is zero.
      const auto rotation = annihilate(p_.h(j, j), p_.h(j + 1, j));
      p_.h(j + 1, j) = 0;
      p_.rotate_rows(j, j + 1, j + 1, extent_.right - j, rotation);
      turn_q(j, rotation);
      // Only the first row can still have an element to its left. The part that the rotation would
      // put below it is negligible by the test in find_block and is dropped.
      if (nearly) p_.h(j, j - 1) *= rotation.c;
      nearly = false;
      // With last_ = 5, j = 3 gives the block 4 to 5, while j = 4 leaves row 5 alone and gives 6.
      // If the next diagonal element of T is small too, the loop splits off another eigenvalue.
      if (size_of(p_.t(j + 1, j + 1)) >= t_small_) return j + 1 < last_ ? j + 1 : last_ + 1;
      p_.t(j + 1, j + 1) = 0;
    }
    return clear_last_row();
  }

  // t(j, j) is zero inside the block: moves the zero to the end.
  int64_t chase_zero(int64_t j) {
    for (; j < last_; ++j) {
      // The left rotation moves the zero from t(j, j) to t(j+1, j+1) but fills h(j+1, j-1). The
      // right rotation of columns j and j-1 clears that again. Both matrices have their shape back
      // before j advances.
      const auto left = annihilate(p_.t(j, j + 1), p_.t(j + 1, j + 1));
      p_.t(j + 1, j + 1) = 0;
      if (const int64_t after = extent_.right - j - 1; after > 0)
        kernel::rotate(after, &p_.t(j, j + 2), p_.ldt, &p_.t(j + 1, j + 2), p_.ldt, left);
      kernel::rotate(extent_.right - j + 2, &p_.h(j, j - 1), p_.ldh, &p_.h(j + 1, j - 1), p_.ldh, left);
      turn_q(j, left);
      const auto right = annihilate(p_.h(j + 1, j), p_.h(j + 1, j - 1));
      p_.h(j + 1, j - 1) = 0;
      kernel::rotate(j + 1 - extent_.top, &p_.h(extent_.top, j), 1, &p_.h(extent_.top, j - 1), 1, right);
      // One row fewer than for H: in row j of T both columns are zero, so there is nothing to
      // turn.
      kernel::rotate(j - extent_.top, &p_.t(extent_.top, j), 1, &p_.t(extent_.top, j - 1), 1, right);
      if (z_.wanted()) kernel::rotate(n_, column(z_, j), 1, column(z_, j - 1), 1, right);
    }
    return clear_last_row();
  }
  void turn_q(int64_t j, Rotation<T> by) const {
    // Q gathers the conjugate transposes of the left rotations, hence the conjugate sine. It is
    // turned at once, which is right only because find_block flushed the store before.
    if (q_.wanted()) kernel::rotate(n_, column(q_, j), 1, column(q_, j + 1), 1, {by.c, conjugate(by.s)});
  }
  static T* column(const Accumulated<T>& m, int64_t j) { return m.matrix + j * *m.ld; }

  // ---- Sweeps ----

  T scaled_h(int64_t i, int64_t j) const { return h_scale_ * p_.h(i, j); }
  T scaled_t(int64_t i, int64_t j) const { return t_scale_ * p_.t(i, j); }

  struct Shift {
    T value;
    T start;  // what a sweep over two rows begins with; exact where the general formula cancels
    bool exceptional;
  };

  // The eigenvalue of the last two rows that is closer to the last quotient; from time to time another one, against
  // cycles.
  Shift shift() {
    const int64_t l = last_, k = last_ - 1;
    // step counts before it calls this, so the tenth, twentieth and later tenth sweeps since a
    // deflation take the exceptional shift. It adds up from one to the next until deflate clears
    // it.
    if (steps_ % 10 == 0) {
      exceptional_ += p_.h(l, k) / p_.t(k, k);
      return {exceptional_, 0, true};
    }
    // Neither divisor is zero, since find_block has passed both diagonal elements of T as not
    // small. With T the identity, scales of 1 and H = (4 1; 2 3), half is 0.5 and root 1.5, so the
    // candidates are 5 and 2. The last quotient is 3, so 2 is chosen, and start is (0.5 + 1.5) * 1
    // = 2, the same as 4 - 2.
    const T first = scaled_h(k, k) / scaled_t(k, k), last = scaled_h(l, l) / scaled_t(l, l);
    const T above = (scaled_h(k, l) - scaled_t(k, l) * first) / scaled_t(l, l);
    const T below = scaled_h(l, k) / scaled_t(k, k), coupling = p_.t(k, l) / p_.t(l, l);
    const T half = R(0.5) * (first - last + coupling * below), root = std::sqrt(half * half + below * above);
    const T one = first - half + root, other = first - half - root;
    if (std::abs(other - last) < std::abs(one - last)) return {other, (half + root) * scaled_t(k, k), false};
    return {one, (half - root) * scaled_t(k, k), false};
  }

  void step(int64_t block) {
    ++steps_;
    // For eigenvalues alone, rows above the block no longer matter, so rotations start at it.
    if (!schur_) extent_.top = block;
    const Shift shift = this->shift();
    const auto start_of = [&](int64_t j) { return scaled_h(j, j) - shift.value * scaled_t(j, j); };

    // Two small subdiagonal elements in a row let the sweep begin later.
    int64_t first = last_ - 1;
    for (; first > block; --first) {
      R size = size_of(start_of(first)), below = h_scale_ * size_of(p_.h(first + 1, first));
      // Scaling the larger of the two to one keeps the product below from underflowing; the
      // comparison is homogeneous in them and does not change.
      if (const R larger = std::max(size, below); larger < 1 && larger != 0) size /= larger, below /= larger;
      if (size_of(p_.h(first, first - 1)) * below <= size * h_small_) break;
    }
    // With two rows the search above has not moved, so `first` is the row that shift.start was
    // worked out for. An exceptional shift has no such value and uses the general formula.
    T start = block == last_ - 1 && !shift.exceptional ? shift.start : start_of(first);
    const auto kept = store_.next();
    // Only the first left rotation comes from the shift. It is set before the sweep exists, since
    // the sweep starts from it.
    kept.set_left(first, annihilate(start, scaled_h(first + 1, first)));

    Sweep<T> sweep(p_, first, last_, extent_, kept);
    const int64_t turned = (last_ - first) * (extent_.right - extent_.top);
    // Short rows do not repay a team, so below the crossover the calling thread sweeps alone.
    const int64_t threads = extent_.right - first < crossover_ ? 1 : threads_for_sweep(turned, threads_);
    run_team(threads, [&](Team team) { sweep.run(team); });
    store_.record(first + 1, last_ + 1);
  }

  const Pair<T> p_;
  const int64_t n_, lo_, hi_;
  const bool schur_;
  T *const alpha_, *const beta_;
  const Accumulated<T> q_, z_;
  RotationStore<T>& store_;
  const int64_t threads_, crossover_;
  int64_t last_;  // rows behind it are done
  // The rows from the top and columns up to the right end that rotations must reach: everything
  // for the Schur form, otherwise what is still active.
  Extent extent_;
  int64_t steps_ = 0;  // since the last deflation
  T exceptional_ = 0;
  R h_small_, t_small_, h_scale_, t_scale_;
  bool finite_;
};

// Falls back to the serial kernel for small active blocks, when memory is short and when an
// element is not finite. All of these are settled before Q and Z are begun and before the
// iteration changes H or T.
template <class T>
void hgeqz(ozr_letter job, ozr_letter compq, ozr_letter compz, ozr_in n, ozr_in ilo, ozr_in ihi, T* h, ozr_in ldh, T* t,
           ozr_in ldt, T* alpha, T* beta, T* q, ozr_in ldq, T* z, ozr_in ldz, T* work, ozr_in lwork, real_t<T>* rwork,
           int64_t* info) {
  const auto serial = [&] {
    kernel::hgeqz(job, compq, compz, n, ilo, ihi, h, ldh, t, ldt, alpha, beta, q, ldq, z, ldz, work, lwork, rwork,
                  info);
  };
  int64_t threads = ozr_serv_get_max_threads();
  const auto answer = [&](int64_t query) { return tuning<T>(query, "HGEQZ", " ", *n, threads); };
  if (threads > 1 && ozr_serv_get_dynamic()) threads = std::min(threads, answer(query::step_threads));
  if (*ihi - *ilo + 1 < smallest_pair) return serial();

  Accumulated<T> left{compq, q, ldq}, right{compz, z, ldz};
  const bool schur = is(job, 'S'), question = *lwork == -1;
  const int64_t room = std::max<int64_t>(1, *n);
  const auto wrong_argument = [&]() -> int64_t {
    if (!schur && !is(job, 'E')) return -1;
    if (!left.known()) return -2;
    if (!right.known()) return -3;
    if (*n < 0) return -4;
    if (*ilo < 1) return -5;
    if (*ihi > *n || *ihi < *ilo - 1) return -6;
    if (*ldh < *n) return -8;
    if (*ldt < *n) return -10;
    if (!left.fits(*n)) return -14;
    if (!right.fits(*n)) return -16;
    return *lwork < room && !question ? -18 : 0;
  };
  *info = wrong_argument();
  // The size is given even for a wrong argument; a question with lwork = -1 ends right after it.
  work[0] = work_size<T>(room);
  if (rejected<T>("HGEQZ", *info) || question) return;

  const SpreadPair<T> own(*n, h, ldh, t, ldt, left, right);
  // `serial` captures these by reference, so a later fallback uses the places that left and right
  // name now.
  q = left.matrix, ldq = left.ld, z = right.matrix, ldz = right.ld;
  RotationStore<T> store(*n, std::max<int64_t>(1, answer(query::block_size)), left, right, &entry::hgeqz_applycr);
  if (!store) return serial();
  // ilo and ihi count from 1 and include both ends; the iteration counts from 0 and includes both
  // ends too.
  QzIteration<T> iteration({h, t, *ldh, *ldt}, *n, *ilo - 1, *ihi - 1, schur, alpha, beta, left, right, store, threads,
                           answer(query::crossover));
  if (!iteration.finite()) return serial();
  OZR_ROAD("lapack.hgeqz");
  left.begin(n);
  right.begin(n);
  *info = iteration.run();
}

}  // namespace

#define EXPORT(p, T)                                                                                                \
  OZR_EXPORT(void, ozr_lapack_##p##hgeqz, hgeqz<T>, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, T*, \
             ozr_in, T*, ozr_in, T*, T*, T*, ozr_in, T*, ozr_in, T*, ozr_in, real_t<T>*, int64_t*)
OZR_FOR_COMPLEX(EXPORT)

}  // namespace ozr::lapack
