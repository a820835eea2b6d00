// The search beside huge eigenvalues that are wanted, too. No Krylov basis is more exact than its largest values are.
// So once these are found, the others get a search of their own, whose products leave out the known vectors.
#include "common/road.h"
#include "sparse/eigen/search.h"

namespace ozr::eigen {
namespace {

// The first vectors are known, and get an eigenvalue that nobody wants: far beyond the other end.
template <class T>
class Others final : public Operator<T> {
 public:
  Others(const Wanted<T>& wanted, int64_t known)
      : Operator<T>(wanted.op.kind, wanted.op.order),
        op_(wanted.op),
        known_(wanted.basis.vector(0)),
        count_(known),
        rest_(this->order),
        overlaps_(known),
        inner_(wanted.op) {
    const T far_end = wanted.ritz.values[wanted.basis.size() - 1];
    const T beyond = std::abs(far_end) + std::abs(wanted.ritz.values[known]);
    unwanted_ = far_end + (wanted.wish.largest ? -beyond : beyond);
  }
  explicit operator bool() const { return rest_ && overlaps_ && inner_; }

  int apply(const T* x, T* y, int64_t) override {
    std::copy_n(x, this->order, rest_.data());
    leave_out_known(rest_.data());
    if (const int status = op_.apply(rest_.data(), y)) return status;
    leave_out_known(y);
    for (int64_t i = 0; i < this->order; ++i) y[i] += unwanted_ * (x[i] - rest_[i]);
    return inner_.failure;
  }
  int weigh(const T* x, T* y) override { return op_.weigh(x, y); }

  void leave_out_known(T* x) {
    const int64_t& n = this->order;
    const T one = 1, minus_one = -1, zero = 0;
    entry::gemv("T", &n, &count_, &one, known_, &n, inner_.weigh(x), &unit, &zero, overlaps_.data(), &unit);
    entry::gemv("N", &n, &count_, &minus_one, known_, &n, overlaps_.data(), &unit, &one, x, &unit);
  }

 private:
  Operator<T>& op_;
  const T* const known_;
  const int64_t count_;
  const WorkArray<T> rest_, overlaps_;
  InnerProduct<T> inner_;
  T unwanted_;
};

}  // namespace

template <class T>
int search_beside(Wanted<T>& wanted) {
  OZR_ROAD("eigen.beside_huge");
  constexpr double eps = std::numeric_limits<T>::epsilon(), much_smaller = 16;
  const int64_t count = wanted.wish.count;
  T* const values = wanted.ritz.values.data();
  double largest = wanted.largest, error = wanted.least_error();
  // What a known vector lacks mustn't matter even to the smallest of the others.
  const auto is_known = [&](int64_t j) {
    return much_smaller * std::abs(values[j]) >= largest &&
           std::abs(wanted.ritz.couplings[j]) <= eps * std::abs(values[j]);
  };
  for (int64_t known = 0; error > wanted.tolerance * std::abs(values[count - 1]);) {
    const int64_t before = known;
    while (known < count && is_known(known)) ++known;
    if (known == before || known == count) break;
    Others<T> others(wanted, known);
    if (!others) return OZR_SPARSE_NO_MEMORY;
    Wish wish = wanted.wish;
    wish.count -= known;
    wish.iterations = many_fillings;
    wish.vectors = wish.true_residuals = false;
    Wanted<T> rest(others, wish);
    if (search(rest) || !rest.settled) break;
    for (int64_t j = 0; j < wish.count; ++j) others.leave_out_known(rest.basis.vector(j));
    std::copy_n(rest.basis.vector(0), wanted.op.order * wish.count, wanted.basis.vector(known));
    std::copy_n(rest.ritz.values.data(), wish.count, values + known);
    std::copy_n(rest.ritz.couplings.data(), wish.count, &wanted.ritz.couplings[known]);
    std::copy_n(rest.residuals.data(), wish.count, &wanted.residuals[known]);
    largest = std::abs(values[known]), error = rest.least_error();
  }
  return OZR_SPARSE_SUCCESS;
}

template int search_beside(Wanted<float>&);
template int search_beside(Wanted<double>&);

}  // namespace ozr::eigen
