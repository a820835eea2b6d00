#include "sparse/eigen/missed.h"

#include <array>
#include <limits>

#include "common/road.h"

namespace ozr::eigen {
namespace {

// Follows the smallest eigenvalue of a growing tridiagonal matrix, by the signs of pivots at points above 0.
class Lookout {
 public:
  Lookout(double width, double distance, int64_t order) : chance_(100 * std::sqrt(order)) {
    const double enough = steps_to_see(distance, width + distance);
    for (size_t i = 0; i < points_.size(); ++i) {
      const double at = width * std::pow(0.5, 0.25 * (i + 1));
      points_[i] = {at, std::min(steps_to_see(at, width), enough), 1};
    }
    points_.back() = {0, enough, 1};
  }

  void add(double diagonal, double coupling_before) {
    ++steps_;
    for (size_t i = above_; i < points_.size(); ++i) {
      double& pivot = points_[i].pivot;
      pivot = diagonal - points_[i].at - coupling_before / pivot * coupling_before;  // the square may be out of range
    }
    while (above_ < points_.size() && points_[above_].pivot <= 0) ++above_;
  }
  bool sees_negative() const { return above_ == points_.size(); }
  // An eigenvalue below 0 would by now have drawn the smallest one below a point that it is still above.
  bool has_seen_all() const { return !sees_negative() && steps_ >= points_[above_].steps; }

 private:
  struct Point {
    double at, steps, pivot;
  };

  // After so many the smallest Ritz value is nearer to the smallest eigenvalue than this.
  double steps_to_see(double distance, double width) const {
    return 1 + std::acosh(chance_ * std::sqrt(width / distance)) / std::acosh(1 + 2 * distance / (width - distance));
  }

  const double chance_;  // a random vector has a hundredth of its share at the least
  std::array<Point, 128> points_;
  size_t above_ = 0;  // the first point that the smallest eigenvalue is above
  int64_t steps_ = 0;
};

// Lanczos steps on the rest; see the header for its letters.
template <class T>
class Rest {
 public:
  Rest(Operator<T>& op, const Krylov<T>& basis, const RitzPairs<T>& ritz, int64_t kept)
      : op_(op),
        basis_(basis),
        ritz_(ritz),
        n_(op.order),
        kept_(kept),
        x_(n_),
        before_(n_),
        next_(n_),
        beside_f_(n_),
        overlaps_(kept),
        weighed_f_(op.symmetric() ? 0 : n_),
        inner_(op) {}

  int look(Before where, bool& missed) {
    const auto [point, far_end, distance] = where;
    if (!x_ || !before_ || !next_ || !beside_f_ || !overlaps_ || !weighed_f_ || !inner_) return OZR_SPARSE_NO_MEMORY;
    missed = false;
    start(point);
    Lookout lookout(std::abs(far_end - point), distance, n_);
    T coupling = 0;
    // Without a basis, rounding makes it take longer than the dimension says.
    for (int64_t left = 3 * (n_ - kept_); left > 0 && !lookout.has_seen_all(); --left) {
      T diagonal = 0;
      if (const int status = step(coupling, diagonal)) return status;
      lookout.add(far_end < point ? point - diagonal : diagonal - point, coupling);
      missed = lookout.sees_negative();
      if (missed) break;
      coupling = advance(diagonal, coupling);
      if (!(coupling > 4 * std::numeric_limits<T>::epsilon() * basis_.spread_from(point))) break;  // or isn't a number
    }
    return inner_.failure;
  }

 private:
  void add(T factor, const T* x, T* y) const { entry::axpy(&n_, &factor, x, &unit, y, &unit); }
  T dot(const T* x, const T* y) const { return entry::dot(&n_, x, &unit, y, &unit); }

  void start(double point) {
    const T* const f = basis_.next_vector();
    const T* const weighed = inner_.weigh(f);
    if (weighed != f) entry::copy(&n_, weighed, &unit, weighed_f_.data(), &unit);
    f_ = weighed == f ? f : weighed_f_.data();

    double t = 0;
    for (int64_t i = 0; i < kept_; ++i) {
      t += ritz_.couplings[i] / (ritz_.values[i] - point) * ritz_.couplings[i];
      waiting_.enclose(ritz_.values[i]);
    }
    const T one = 1, zero = 0;
    entry::gemv("N", &n_, &kept_, &one, basis_.vector(0), &n_, ritz_.couplings.data(), &unit, &zero, beside_f_.data(),
                &unit);
    add(static_cast<T>(t), f, beside_f_.data());

    Random{.seed = {17, 4, 2001, 5}}.fill(n_, x_.data());
    std::fill_n(before_.data(), n_, T(0));
    for (int pass = 0; pass < 2; ++pass) {
      clear(x_.data());
      inner_.normalize(x_.data());
    }
  }

  // next := rest x, less what it has of the two vectors before it
  int step(T coupling, T& diagonal) {
    OZR_ROAD("eigen.step_on_rest");
    if (const int status = op_.apply(x_.data(), next_.data())) return status;
    add(-dot(f_, x_.data()), beside_f_.data(), next_.data());
    add(-coupling, before_.data(), next_.data());
    diagonal = dot(inner_.weigh(x_.data()), next_.data());
    add(-diagonal, x_.data(), next_.data());
    return OZR_SPARSE_SUCCESS;
  }

  // Gives the next coupling.
  T advance(T diagonal, T coupling) {
    T length = inner_.normalize(next_.data());
    if (!waiting_.may_go_on(diagonal, coupling, length)) {
      clear(x_.data());
      for (int pass = 0; pass < 2; ++pass) {
        clear(next_.data());
        const T left = inner_.normalize(next_.data());
        if (!(left > T(0.5))) return 0;  // mere rounding: the rest has no more
        length *= left;
      }
      waiting_.settled(0);
    }
    std::swap(before_, x_);
    std::swap(x_, next_);
    return length;
  }

  // Takes away what x has of the basis.
  void clear(T* x) {
    const T one = 1, minus_one = -1, zero = 0;
    entry::gemv("T", &n_, &kept_, &one, basis_.vector(0), &n_, inner_.weigh(x), &unit, &zero, overlaps_.data(), &unit);
    entry::gemv("N", &n_, &kept_, &minus_one, basis_.vector(0), &n_, overlaps_.data(), &unit, &one, x, &unit);
  }

  Operator<T>& op_;
  const Krylov<T>& basis_;
  const RitzPairs<T>& ritz_;
  const int64_t n_, kept_;
  WorkArray<T> x_, before_, next_, beside_f_, overlaps_;
  WorkArray<T> weighed_f_;  // of a pencil
  const T* f_ = nullptr;    // B f
  InnerProduct<T> inner_;
  Waiting<T> waiting_;
};

}  // namespace

template <class T>
int find_missed(Operator<T>& op, const Krylov<T>& basis, const RitzPairs<T>& ritz, int64_t kept, Before where,
                bool& missed) {
  return Rest<T>(op, basis, ritz, kept).look(where, missed);
}

template int find_missed(Operator<float>&, const Krylov<float>&, const RitzPairs<float>&, int64_t, Before, bool&);
template int find_missed(Operator<double>&, const Krylov<double>&, const RitzPairs<double>&, int64_t, Before, bool&);

}  // namespace ozr::eigen
