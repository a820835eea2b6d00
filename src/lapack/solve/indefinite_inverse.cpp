// sytri: the inverse from the factors of sytrf, P*A*P^T = L*D*L^T. L is inverted as a whole, and blocks of columns of
// L^-T*D^-1*L^-1 return to A. An upper factor is a lower one with rows and columns in reverse order.
#include <numeric>

#include "core/lapack/threads.h"
#include "core/service/local_threads.h"
#include "lapack/support.h"
#include "ozr/blas.h"
#include "ozr/lapack.h"

namespace ozr::lapack {
namespace {

template <class T>
class IndefiniteInverse {
 public:
  IndefiniteInverse(bool upper, int64_t n, T* a, int64_t lda)
      : upper_(upper),
        n_(n),
        a_(a),
        lda_(lda),
        l_(n * n),
        columns_(n * std::min(width, n)),
        diagonal_(n),
        beside_(n + 1),
        partner_(n),
        order_(n) {}
  explicit operator bool() const { return l_ && columns_ && diagonal_ && beside_ && partner_ && order_; }

  // False if D is singular.
  bool run(const int64_t* ipiv) const {
    if (!invert_pivots(ipiv)) return false;
    on_columns(0, n_, [&](int64_t j) { read_column(j); });
    int64_t info;
    entry::trtri("L", "U", &n_, l_.data(), &n_, &info);
    const T one = 1;
    for (int64_t first = 0; first < n_; first += width) {
      const int64_t rows = n_ - first, count = std::min(width, rows);
      on_columns(first, count, [&](int64_t j) { divide_column(first, j); });
      entry::trmm("L", "L", "T", "U", &rows, &count, &one, l_.data() + first * (n_ + 1), &n_, columns_.data(), &rows);
      on_columns(first, count, [&](int64_t j) { write_column(first, j); });
    }
    return true;
  }

 private:
  static constexpr int64_t width = 256, first_of_two = -1;
  static constexpr double elements_a_microsecond = 2000;

  int64_t place(int64_t i) const { return upper_ ? n_ - 1 - i : i; }
  T& element(int64_t i, int64_t j) const { return a_[place(i) + place(j) * lda_]; }

  template <class Body>
  void on_columns(int64_t first, int64_t count, Body body) const {
    run_team(threads_for(static_cast<double>((n_ - first) * count) / elements_a_microsecond),
             [&](Team team) { on_triangle_columns(count, team, [&](int64_t j) { body(first + j); }); });
  }

  // Fills D^-1, the rows that changed places, and the order that results.
  bool invert_pivots(const int64_t* ipiv) const {
    std::fill_n(beside_.data(), n_ + 1, T(0));
    std::iota(order_.data(), order_.data() + n_, int64_t{0});
    for (int64_t i = 0; i < n_; ++i) {
      const int64_t pivot = ipiv[place(i)], other = place(std::abs(pivot) - 1);
      if (pivot > 0) {
        if (element(i, i) == T(0)) return false;
        diagonal_[i] = T(1) / element(i, i);
      } else {  // two rows and columns at once
        const T b = element(i + 1, i), x = element(i, i) / b, y = element(i + 1, i + 1) / b, d = b * (x * y - T(1));
        diagonal_[i] = y / d, diagonal_[i + 1] = x / d, beside_[i + 1] = T(-1) / d;
        partner_[i++] = first_of_two;
      }
      partner_[i] = other;
      std::swap(order_[i], order_[other]);
    }
    return true;
  }

  void read_column(int64_t j) const {
    T* const column = l_.data() + j * n_;
    const int64_t below = partner_[j] == first_of_two ? j + 2 : j + 1;
    std::fill(column + j + 1, column + below, T(0));
    for (int64_t i = below; i < n_; ++i) column[i] = element(i, j);
    for (int64_t i = below; i < n_; ++i)
      if (partner_[i] != first_of_two) std::swap(column[i], column[partner_[i]]);
  }

  // D^-1 times the column of L^-1.
  void divide_column(int64_t first, int64_t j) const {
    const T* const column = l_.data() + j * n_;
    T* const x = columns_.data() + (j - first) * (n_ - first) - first;
    const auto at = [&](int64_t i) { return i == j ? T(1) : i < j || i == n_ ? T(0) : column[i]; };
    std::fill(x + first, x + j, T(0));
    for (int64_t i = j; i < n_; ++i) x[i] = diagonal_[i] * at(i) + beside_[i] * at(i - 1) + beside_[i + 1] * at(i + 1);
  }

  void write_column(int64_t first, int64_t j) const {
    const T* const x = columns_.data() + (j - first) * (n_ - first) - first;
    for (int64_t i = j; i < n_; ++i) element(std::max(order_[i], order_[j]), std::min(order_[i], order_[j])) = x[i];
  }

  const bool upper_;
  const int64_t n_;
  T* const a_;
  const int64_t lda_;
  const WorkArray<T> l_, columns_;
  const WorkArray<T> diagonal_, beside_;  // of D^-1; beside_[i] couples i-1 and i
  const WorkArray<int64_t> partner_;      // the row that changed places with row i, or first_of_two: it stayed
  const WorkArray<int64_t> order_;
};

template <class T>
void sytri(ozr_letter uplo, ozr_in n, T* a, ozr_in lda, ozr_in ipiv, T* work, int64_t* info) {
  // The kernel does half as many operations, but waits for memory; the complex one is slow.
  const bool worth = is_complex<T> ? *n >= 28 : *n >= 400 && ozr_serv_get_max_threads() > 1;
  const bool sound = (is(uplo, 'U') || is(uplo, 'L')) && *lda >= *n;
  if (sound && !Pivots::indefinite(uplo, *n, ipiv).are_sound()) return void(rejected<T>("SYTRI", *info = -5));
  const double order = static_cast<double>(*n);
  if (worth && sound) {
    const LocalThreads alone(
        threads_for(microseconds_for<T>(order * order * order, 45'000), {.late = 100, .regions = 6}) <= 1 ? 1 : 0);
    const IndefiniteInverse<T> inverse(is(uplo, 'U'), *n, a, *lda);
    if (inverse && inverse.run(ipiv)) {
      OZR_ROAD("lapack.sytri.columns");
      *info = 0;
      return;
    }
  }
  kernel::sytri(uplo, n, a, lda, ipiv, work, info);  // also answers wrong arguments and names a zero pivot
}

}  // namespace

#define EXPORT(p, T) \
  OZR_EXPORT(void, ozr_lapack_##p##sytri, sytri<T>, ozr_letter, ozr_in, T*, ozr_in, ozr_in, T*, int64_t*)
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::lapack
