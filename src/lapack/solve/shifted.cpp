// latrsm_uxny: triangular systems (A - w(k)*I) x = scale(k)*b, a shift and an order for each right-hand side, safe
// from overflow. The largest are handed out first.
#include "core/lapack/threads.h"
#include "lapack/support.h"

namespace ozr::lapack {
namespace {

template <class T>
auto size(T x) {
  return std::abs(std::real(x)) + std::abs(std::imag(x));
}

template <class T>
struct ShiftedTriangle {
  using R = real_t<T>;
  int64_t order;
  const T* a;
  int64_t lda;
  T shift;
  R least;   // smaller diagonal elements are replaced by it
  R factor;  // of the matrix

  const T* column(int64_t j) const { return a + j * lda; }
  T diagonal(int64_t j) const {
    const T d = column(j)[j] - shift;
    return factor * (size(d) < least ? T(least) : d);
  }
};

// One solve. `bounds` are those of the columns of A beside the diagonal.
template <class T>
class ScaledSolve {
  using R = real_t<T>;

 public:
  ScaledSolve(const ShiftedTriangle<T>& a, const R* bounds, T* x) : a_(a), bounds_(bounds), x_(x) {
    for (int64_t i = 0; i < a.order; ++i) largest_ = std::max(largest_, size(x[i] * R(0.5)));
    if (largest_ > big / 2) {
      shrink(big / 2 / largest_);
      largest_ = big;
    } else {
      largest_ *= 2;
    }
  }

  R backwards() {
    for (int64_t j = a_.order - 1; j >= 0; --j) {
      divide(j, a_.diagonal(j), bounds_[j]);
      const R xj = size(x_[j]), room = big - largest_;
      if (xj > 1) {
        if (bounds_[j] > room / xj) shrink(R(0.5) / xj);
      } else if (xj * bounds_[j] > room) {
        shrink(R(0.5));
      }
      if (j == 0) break;
      const T minus_xj = -(a_.factor * x_[j]);
      kernel::axpy(&j, &minus_xj, a_.column(j), &one, x_, &one);
      largest_ = size(x_[kernel::iamax(&j, x_, &one) - 1]);
    }
    return scale_;
  }

  R forwards_conjugated() {
    for (int64_t j = 0; j < a_.order; ++j) {
      const T diagonal = conjugate(a_.diagonal(j));
      const R room = (big - size(x_[j])) / std::max(largest_, R(1));
      // Where the sum could overflow, its terms are divided by a large diagonal element beforehand.
      bool divided = false;
      if (bounds_[j] > room) {
        divided = size(diagonal) > 1;
        const R f = room_factor(divided ? size(diagonal) : R(1));
        if (f < 1) {
          shrink(f);
          largest_ *= f;
        }
      }
      const T sum = dot(j, divided ? a_.factor / diagonal : T(a_.factor));
      if (divided) {
        x_[j] = x_[j] / diagonal - sum;
      } else {
        x_[j] -= sum;
        divide(j, diagonal, 1);
      }
      largest_ = std::max(largest_, size(x_[j]));
    }
    return scale_ / a_.factor;
  }

 private:
  static constexpr R small = std::numeric_limits<R>::min() / std::numeric_limits<R>::epsilon(), big = 1 / small;
  static constexpr int64_t one = 1;

  void shrink(R f) {
    kernel::scal(&a_.order, &f, x_, &one);
    scale_ *= f;
  }
  R room_factor(R diagonal) const { return std::min(R(1), R(0.5) / std::max(largest_, R(1)) * diagonal); }

  T dot(int64_t n, T factor) const {
    const T* const column = a_.column(n);
    if (factor == T(1)) return kernel::dotc(&n, column, &one, x_, &one);
    T sum = 0;
    for (int64_t i = 0; i < n; ++i) sum += conjugate(column[i]) * factor * x_[i];
    return sum;
  }

  // x(j) := x(j) / diagonal. Without a diagonal the answer is a null vector, with scale 0.
  void divide(int64_t j, T diagonal, R bound) {
    const R d = size(diagonal), xj = size(x_[j]);
    if (!(d > 0)) {
      std::fill_n(x_, a_.order, T(0));
      x_[j] = 1;
      scale_ = largest_ = 0;
      return;
    }
    if (d < 1 && xj > d * big) {
      const R f = d > small ? 1 / xj : d * big / xj / std::max(bound, R(1));
      shrink(f);
      largest_ *= f;
    }
    x_[j] /= diagonal;
  }

  const ShiftedTriangle<T>& a_;
  const R* bounds_;
  T* x_;
  R largest_ = 0, scale_ = 1;
};

template <class T>
void latrsm_uxny(ozr_letter trans, ozr_in n, ozr_in nrhs, const T* a, ozr_in lda, T* x, ozr_in ldx, real_t<T>* scale,
                 const real_t<T>* cnorm, const T* w, const real_t<T>* smin, const real_t<T>* tscal) {
  if (*n <= 0 || *nrhs <= 0) return;
  const bool plain = is(trans, 'N');
  const double operations = 0.5 * *nrhs * *n * *n;
  const int64_t threads = threads_for(operations / 4096, {}, *nrhs);
  if (threads > 1) OZR_ROAD("lapack.latrsm.columns");
  std::atomic<int64_t> next{0};
  run_team(threads, [&](Team) {
    for (int64_t q; (q = next++) < *nrhs;) {
      // The order falls by one from system to system; plain ones lose the last row, the others the first.
      const int64_t k = plain ? *nrhs - 1 - q : q, first = plain ? 0 : q;
      const auto least = std::max(*smin, std::numeric_limits<real_t<T>>::epsilon() * size(w[k]));
      const ShiftedTriangle<T> triangle{
          std::max<int64_t>(*n - q, 0), a + first * (*lda + 1), *lda, w[k], least, *tscal};
      ScaledSolve<T> solve(triangle, cnorm, x + first + k * *ldx);
      scale[k] = plain ? solve.backwards() : solve.forwards_conjugated();
    }
  });
}

}  // namespace

#define EXPORT(p, T)                                                                                              \
  OZR_EXPORT(void, ozr_lapack_##p##latrsm_uxny, latrsm_uxny<T>, ozr_letter, ozr_in, ozr_in, const T*, ozr_in, T*, \
             ozr_in, real_t<T>*, const real_t<T>*, const T*, const real_t<T>*, const real_t<T>*)
OZR_FOR_COMPLEX(EXPORT)

}  // namespace ozr::lapack
