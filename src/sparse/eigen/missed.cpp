#include "sparse/eigen/missed.h"

#include <array>
#include <limits>

#include "common/road.h"

namespace ozr::eigen {
namespace {

// Follows the smallest eigenvalue of a growing tridiagonal matrix, by the signs of pivots at points above 0.
class Lookout {
 public:
  Lookout(double width, int64_t order) {
    const double chance = 100 * std::sqrt(order);  // a random vector has a hundredth of its share at the least
    for (size_t i = 0; i < points_.size(); ++i) {
      const double at = width * std::pow(0.5, 0.25 * (i + 1)), beyond = width - at;
      points_[i] = {at, 1 + std::acosh(chance * std::sqrt(width / at)) / std::acosh(1 + 2 * at / beyond), 1};
    }
    points_.back() = {0, INFINITY, 1};
  }

  void add(double diagonal, double coupling_before) {
    ++steps_;
    for (size_t i = above_; i < points_.size(); ++i) {
      double& pivot = points_[i].pivot;
      pivot = diagonal - points_[i].at - coupling_before * coupling_before / pivot;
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
        weighed_(op.symmetric() ? 0 : n_) {}

  int look(double point, double far_end, bool& missed) {
    if (!x_ || !before_ || !next_ || !beside_f_ || !overlaps_ || !weighed_f_ || !weighed_) return OZR_SPARSE_NO_MEMORY;
    int status = start(point);
    Lookout lookout(std::abs(far_end - point), n_);
    double coupling = 0;
    // Without a basis, rounding makes it take longer than the dimension says.
    for (int64_t left = 3 * (n_ - kept_); !status && left > 0; --left) {
      double diagonal = 0;
      status = step(coupling, diagonal);
      lookout.add(far_end < point ? point - diagonal : diagonal - point, coupling);
      missed = lookout.sees_negative();
      if (status || missed || lookout.has_seen_all()) break;
      status = advance(diagonal, coupling);
      if (coupling <= 4 * std::numeric_limits<T>::epsilon() * basis_.spread_from(point)) break;
    }
    return status;
  }

 private:
  static void add(int64_t n, T factor, const T* x, T* y) { entry::axpy(&n, &factor, x, &unit, y, &unit); }
  T dot(const T* x, const T* y) const { return entry::dot(&n_, x, &unit, y, &unit); }
  // B x, or x itself where there is no B. The next call overwrites it.
  int weigh(const T* x, const T*& product) {
    product = op_.symmetric() ? x : weighed_.data();
    return op_.symmetric() ? OZR_SPARSE_SUCCESS : op_.weigh(x, weighed_.data());
  }

  int start(double point) {
    const T* const f = basis_.next_vector();
    f_ = op_.symmetric() ? f : weighed_f_.data();
    int status = op_.symmetric() ? OZR_SPARSE_SUCCESS : op_.weigh(f, weighed_f_.data());

    double t = 0;
    for (int64_t i = 0; i < kept_; ++i) {
      t += double{ritz_.couplings[i]} * ritz_.couplings[i] / (ritz_.values[i] - point);
      waiting_.enclose(ritz_.values[i]);
    }
    const T one = 1, zero = 0;
    entry::gemv("N", &n_, &kept_, &one, basis_.vector(0), &n_, ritz_.couplings.data(), &unit, &zero, beside_f_.data(),
                &unit);
    add(n_, static_cast<T>(t), f, beside_f_.data());

    Random{.seed = {17, 4, 2001, 5}}.fill(n_, x_.data());
    std::fill_n(before_.data(), n_, T(0));
    T length = 0;
    for (int pass = 0; !status && pass < 2; ++pass) {
      status = clear(x_.data());
      if (!status) status = normalize(x_.data(), length);
    }
    return status;
  }

  // next := rest x, less what it has of the two vectors before it
  int step(double coupling, double& diagonal) {
    OZR_ROAD("eigen.step_on_rest");
    if (const int status = op_.apply(x_.data(), next_.data())) return status;
    add(n_, -dot(f_, x_.data()), beside_f_.data(), next_.data());
    add(n_, static_cast<T>(-coupling), before_.data(), next_.data());
    const T* weighed = nullptr;
    const int status = weigh(x_.data(), weighed);
    const T along = dot(weighed, next_.data());
    add(n_, -along, x_.data(), next_.data());
    diagonal = along;
    return status;
  }

  int advance(double diagonal, double& coupling) {
    T length = 0;
    int status = normalize(next_.data(), length);
    if (!status && !waiting_.may_go_on(diagonal, coupling, length)) {
      status = clear(x_.data());
      if (!status) status = clear(next_.data());
      waiting_.settled(0);
    }
    coupling = length;
    std::swap(before_, x_);
    std::swap(x_, next_);
    return status;
  }

  int normalize(T* x, T& length) {
    const T* weighed = nullptr;
    const int status = weigh(x, weighed);
    length = std::sqrt(dot(x, weighed));
    const T inverse = length > 0 ? 1 / length : 0;
    entry::scal(&n_, &inverse, x, &unit);
    return status;
  }

  // Takes away what x has of the basis.
  int clear(T* x) {
    const T one = 1, minus_one = -1, zero = 0;
    const T* weighed = nullptr;
    const int status = weigh(x, weighed);
    entry::gemv("T", &n_, &kept_, &one, basis_.vector(0), &n_, weighed, &unit, &zero, overlaps_.data(), &unit);
    entry::gemv("N", &n_, &kept_, &minus_one, basis_.vector(0), &n_, overlaps_.data(), &unit, &one, x, &unit);
    return status;
  }

  Operator<T>& op_;
  const Krylov<T>& basis_;
  const RitzPairs<T>& ritz_;
  const int64_t n_, kept_;
  WorkArray<T> x_, before_, next_, beside_f_, overlaps_;
  WorkArray<T> weighed_f_, weighed_;  // of a pencil
  const T* f_ = nullptr;              // B f
  Waiting<T> waiting_;
};

}  // namespace

template <class T>
int find_missed(Operator<T>& op, const Krylov<T>& basis, const RitzPairs<T>& ritz, int64_t kept, double point,
                double far_end, bool& missed) {
  return Rest<T>(op, basis, ritz, kept).look(point, far_end, missed);
}

template int find_missed(Operator<float>&, const Krylov<float>&, const RitzPairs<float>&, int64_t, double, double,
                         bool&);
template int find_missed(Operator<double>&, const Krylov<double>&, const RitzPairs<double>&, int64_t, double, double,
                         bool&);

}  // namespace ozr::eigen
