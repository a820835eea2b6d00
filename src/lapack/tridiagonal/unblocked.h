// The unblocked reduction to tridiagonal form on a team, for matrices that get no panels. The rank-2 update
// of each column waits for the next one: then every thread updates a few columns and multiplies them while
// they are in cache. The threads meet once a column; each has its own copies of the vectors v and w of the
// update.
#pragma once

#include "core/lapack/householder.h"
#include "lapack/tridiagonal/team_product.h"

namespace ozr::lapack {

template <class T>
class UnblockedReduction {
 public:
  // All but the last `rest` columns, which stay fully updated.
  UnblockedReduction(bool upper, int64_t n, int64_t rest, T* a, int64_t lda, real_t<T>* d, real_t<T>* e, T* tau,
                     int threads)
      : upper_(upper),
        n_(n),
        rest_(rest),
        matrix_{a, lda},
        d_(d),
        e_(e),
        tau_(tau),
        threads_(threads),
        product_(upper, n, 5, 0, threads) {}
  explicit operator bool() const { return static_cast<bool>(product_); }

  void run() {
    run_team(threads_, [&](Team team) { columns(team); });
  }

 private:
  // Vectors of each thread. A slow thread can still sum one product when a fast one begins the next.
  enum { even_product, odd_product, vector_w, even_v, odd_v };

  void columns(Team team) {
    T* const w = product_.vector(team.rank, vector_w);
    const T* waiting = nullptr;  // the v whose update, with w, the rest still lacks
    for (int64_t done = 0; done < n_ - rest_; ++done) {
      const int64_t i = upper_ ? n_ - 1 - done : done, begin = upper_ ? 0 : i + 1, end = upper_ ? i : n_;
      const int64_t pivot = upper_ ? i - 1 : i + 1, k = upper_ ? i - 1 : i;
      const int number = static_cast<int>(done % 2);
      T* const v = product_.vector(team.rank, even_v + number);
      T* const av = product_.vector(team.rank, number);

      std::copy(matrix_(i) + begin, matrix_(i) + end, v + begin);
      T diagonal = matrix_(i)[i], tau = 0;
      if (waiting) {
        kernel::add_two(end - begin, waiting + begin, w + begin, conjugate(w[i]), conjugate(waiting[i]), v + begin);
        diagonal -= real_t<T>(2) * std::real(waiting[i] * conjugate(w[i]));
      }
      kernel::reflect(end - begin, v + pivot, v + (upper_ ? 0 : pivot + 1), 1, &tau);
      const T beta = std::real(v[pivot]);
      v[pivot] = T(1);
      const bool reflects = tau != T(0);
      if (reflects) std::fill(av + begin, av + end, T(0));
      update_and_multiply(team, number, begin, end, waiting, w, reflects ? v : nullptr);
      product_.meet(team);

      if (team.master()) {
        std::copy(v + begin, v + end, matrix_(i) + begin);
        matrix_(i)[pivot] = beta;
        matrix_(i)[i] = d_[i] = std::real(diagonal);
        e_[k] = std::real(beta);
        tau_[k] = tau;
      }
      if (reflects) {
        product_.sum(team, number, {begin, end - begin}, w);
        const T vav = serial::dot(end - begin, v + begin, 1, w + begin, 1);
        const T multiple = real_t<T>(-0.5) * std::norm(tau) * std::real(vav);
        for (int64_t r = begin; r < end; ++r) w[r] = tau * w[r] + multiple * v[r];
      }
      waiting = reflects ? v : nullptr;
    }
    const int64_t begin = upper_ ? 0 : n_ - rest_;
    update_and_multiply(team, 0, begin, begin + rest_, waiting, w, nullptr);
  }

  // This thread's columns of the triangle begin ... end-1; either vector can be absent.
  void update_and_multiply(Team team, int number, int64_t begin, int64_t end, const T* waiting, const T* w,
                           const T* v) {
    constexpr int64_t few = 4 * kernel::column_group;
    const Range mine = product_.columns(team, begin, end);
    const int64_t steps = (mine.count + few - 1) / few;
    const bool backwards = number % 2;
    for (int64_t i = 0; i < steps; ++i) {
      const int64_t c = mine.first + (backwards ? steps - 1 - i : i) * few, last = std::min(c + few, mine.end());
      if (waiting) kernel::syr2_columns(upper_, begin, end, c, last, matrix_, waiting, w);
      if (v) product_.add(team, number, begin, end, {c, last - c}, matrix_, v, backwards);
    }
  }

  const bool upper_;
  const int64_t n_, rest_;
  const kernel::FullColumns<T> matrix_;
  real_t<T>*const d_, *const e_;
  T* const tau_;
  const int threads_;
  TeamProduct<T> product_;
};

template <class T>
void sytd3(ozr_letter uplo, ozr_in n, T* a, ozr_in lda, real_t<T>* d, real_t<T>* e, T* tau, int64_t* info) {
  constexpr const char* name = is_complex<T> ? "HETD2" : "SYTD2";
  int64_t threads = ozr_serv_get_max_threads();
  const int64_t rest = std::max<int64_t>(1, tuning<T>(query::crossover, name, uplo, *n));
  if (threads > 1 && *n > rest) {
    const bool upper = is(uplo, 'U');
    if (ozr_serv_get_dynamic() & 1)
      threads = std::min(tuning<T>(query::step_threads, name, uplo, *n, 1, threads), threads);
    if (UnblockedReduction<T> reduction(upper, *n, rest, a, *lda, d, e, tau, std::max<int64_t>(threads, 1));
        reduction) {
      OZR_ROAD("lapack.sytd3");
      reduction.run();
      const int64_t corner = upper ? 0 : *n - rest;
      return kernel::sytd2(uplo, &rest, a + corner * (*lda + 1), lda, d + corner, e + corner, tau + corner, info);
    }
  }
  kernel::sytd2(uplo, n, a, lda, d, e, tau, info);
}

}  // namespace ozr::lapack
