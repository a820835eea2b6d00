// The Krylov-Schur road: fill a basis, keep its best part, and fill it again until the wanted pairs have converged.
#include <limits>

#include "common/road.h"
#include "sparse/eigen/krylov.h"

namespace ozr::eigen {
namespace {

constexpr double largest_imaginary_part = 0.001;

int64_t basis_size(const Wish& wish, int64_t order) {
  const int64_t k = wish.count, by_count = k < 200 ? std::max<int64_t>(2 * k + 10, 28) : k + k / 2 + k / 10;
  return std::clamp(wish.basis ? wish.basis : by_count, std::min(k + 2, order), order);
}

template <class T>
class KrylovSchur {
 public:
  KrylovSchur(Operator<T>& op, const Wish& wish)
      : op_(op),
        wish_(wish),
        size_(basis_size(wish, op.order)),
        basis_(op, size_, {Random::uniform, {1254, 234, 154, 2001}}),
        residuals_(wish.count),
        work_(2 * op.order) {}

  int run(Pairs<T>& pairs) {
    if (!residuals_ || !work_) return OZR_SPARSE_NO_MEMORY;
    if (const int status = basis_.start()) return status;
    for (int64_t iteration = 1;; ++iteration) {
      if (const int status = basis_.extend()) return status;
      if (const int status = basis_.find_ritz_pairs(wish_.largest, ritz_)) return status;
      for (int64_t j = 0; j < wish_.count; ++j) residuals_[j] = relative(ritz_.estimates[j], j);
      const int64_t kept = to_keep(converged());
      basis_.rotate(ritz_, std::max(kept, wanted_columns()));
      if (wish_.true_residuals || (wish_.vectors && converged() == wish_.count))
        if (const int status = find_true_residuals()) return status;
      if (converged() == wish_.count || iteration >= wish_.iterations || size_ == op_.order) return finish(pairs);
      basis_.restart(ritz_, kept);
    }
  }

 private:
  T relative(double residual, int64_t j) const {
    const T size = std::abs(ritz_.values[j]);
    return wish_.absolute || size <= std::numeric_limits<T>::min() ? residual : residual / size;
  }
  int64_t converged() const {
    const double tolerance = tolerance_of(wish_.digits);
    return std::count_if(residuals_.data(), residuals_.data() + wish_.count, [&](T r) { return r < tolerance; });
  }
  int64_t wanted_columns() const { return wish_.count + ritz_.splits_a_pair(wish_.count); }
  int64_t to_keep(int64_t converged) const {
    const int64_t kept = std::min(std::max(size_ / 2, converged) + std::max<int64_t>(converged / 2, 1), size_ - 2);
    return kept + ritz_.splits_a_pair(kept);
  }

  // The rotated basis of a symmetric operator holds the Ritz vectors, that of a pencil Schur vectors.
  const T* ritz_vector(int64_t j) {
    if (op_.symmetric()) return basis_.vector(j);
    const int64_t n = op_.order, terms = wanted_columns();
    const T one = 1, zero = 0;
    entry::gemv("N", &n, &terms, &one, basis_.vector(0), &n, &ritz_.y[j * size_], &unit, &zero, &work_[n], &unit);
    return &work_[n];
  }

  int find_true_residuals() {
    for (int64_t j = 0; j < wish_.count; ++j) {
      if (const int status = op_.defect(ritz_vector(j), ritz_.values[j], work_.data())) return status;
      double largest = 0;
      for (int64_t i = 0; i < op_.order; ++i) largest = worse(largest, std::abs(work_[i]));
      residuals_[j] = relative(largest, j);
    }
    return OZR_SPARSE_SUCCESS;
  }

  int finish(Pairs<T>& pairs) {
    // Ritz values of a sound pencil may be complex on the way, but not in the end.
    for (int64_t j = 0; j < wish_.count; ++j)
      if (ritz_.imaginary[j] > largest_imaginary_part && !(residuals_[j] < tolerance_of(wish_.digits)))
        return OZR_SPARSE_INTERNAL_ERROR;
    if (wish_.vectors && !op_.symmetric()) basis_.combine(wanted_columns(), ritz_.y.data(), size_, 0, wish_.count);
    pairs = {wish_.count, std::move(ritz_.values), std::move(residuals_), {}};
    if (wish_.vectors) pairs.vectors = basis_.hand_over();
    return OZR_SPARSE_SUCCESS;
  }

  Operator<T>& op_;
  const Wish wish_;
  const int64_t size_;
  Krylov<T> basis_;
  RitzPairs<T> ritz_;
  WorkArray<T> residuals_, work_;
};

}  // namespace

template <class T>
int krylov_schur(Operator<T>& op, const Wish& wish, Pairs<T>& pairs) {
  OZR_ROAD("eigen.krylov_schur");
  return KrylovSchur<T>(op, wish).run(pairs);
}

template int krylov_schur(Operator<float>&, const Wish&, Pairs<float>&);
template int krylov_schur(Operator<double>&, const Wish&, Pairs<double>&);

}  // namespace ozr::eigen
