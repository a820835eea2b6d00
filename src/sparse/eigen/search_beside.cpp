// The search beside huge eigenvalues that are wanted, too. No Krylov basis is more exact than its largest values are.
// So once these are found, the others get a search of their own, whose products leave out the known vectors.
#include "common/road.h"
#include "sparse/eigen/search.h"

namespace ozr::eigen {
namespace {

// The first vectors are known, and get an eigenvalue that nobody wants: 0, or beyond the other end.
template <class T>
class Others final : public Operator<T> {
 public:
  Others(const Wanted<T>& wanted, int64_t known)
      : Operator<T>(wanted.op.kind, wanted.op.order),
        wanted_(wanted),
        known_(known),
        overlaps_(wanted.wish.count),
        inner_(wanted.op) {}
  explicit operator bool() const { return overlaps_ && inner_; }

  int apply(const T* x, T* y, int64_t) override {
    T* const rest = wanted_.work.data();
    std::copy_n(x, this->order, rest);
    leave_out(known_, rest);
    if (const int status = wanted_.op.apply(rest, y)) return status;
    leave_out(known_, y);
    for (int64_t i = 0; i < this->order; ++i) y[i] += unwanted_ * (x[i] - rest[i]);
    return inner_.failure;
  }
  int weigh(const T* x, T* y) override { return wanted_.op.weigh(x, y); }

  // The first search knows the other end only as far as rounding beside the huge ones lets it.
  int find_unwanted() {
    T* const x = wanted_.basis.vector(wanted_.basis.size());
    Random{.seed = {17, 4, 2001, 5}}.fill(this->order, x);
    T size = 0;
    for (int step = 0; step < 4; ++step) {
      if (const int status = apply(x, x, 1)) return status;
      size = inner_.normalize(x);
    }
    unwanted_ = wanted_.wish.largest ? -2 * size : 2 * size;
    return inner_.failure;
  }
  // One more product clears the known vectors of what is small.
  int make_orthonormal(int64_t first) {
    T shortest = 1;
    for (int64_t j = first; j < wanted_.wish.count; ++j) {
      T* const x = wanted_.basis.vector(j);
      if (j < known_) {
        if (const int status = wanted_.op.apply(x, wanted_.work.data())) return status;
        for (int64_t i = 0; i < this->order; ++i) x[i] = wanted_.work[i] / wanted_.ritz.values[j];
      }
      leave_out(j, x);
      shortest = std::min(shortest, inner_.normalize(x));
    }
    each_has_its_own = shortest > T(0.5);
    return inner_.failure;
  }

  bool each_has_its_own = true;  // part, beside the vectors before it

 private:
  // Twice, as the first time leaves rounding, which is large beside a huge eigenvalue.
  void leave_out(int64_t count, T* x) {
    const int64_t& n = this->order;
    const T one = 1, minus_one = -1, zero = 0, *const known = wanted_.basis.vector(0);
    for (int pass = 0; pass < 2; ++pass) {
      entry::gemv("T", &n, &count, &one, known, &n, inner_.weigh(x), &unit, &zero, overlaps_.data(), &unit);
      entry::gemv("N", &n, &count, &minus_one, known, &n, overlaps_.data(), &unit, &one, x, &unit);
    }
  }

  const Wanted<T>& wanted_;
  const int64_t known_;
  const WorkArray<T> overlaps_;
  InnerProduct<T> inner_;
  T unwanted_ = 0;
};

}  // namespace

template <class T>
int search_beside(Wanted<T>& wanted, Errors<T>& errors) {
  const int64_t count = wanted.wish.count;
  T* const values = wanted.ritz.values.data();
  double largest = wanted.largest;
  constexpr double eps = std::numeric_limits<T>::epsilon();
  const auto is_huge = [&](int64_t j) { return least_gain * std::abs(values[j]) >= largest; };
  // What a known vector lacks mustn't matter even to the smallest of the others.
  const auto is_exact = [&](int64_t j) { return std::abs(wanted.ritz.couplings[j]) <= eps * std::abs(values[j]); };
  for (int64_t known = 0; !errors.exact;) {
    const int64_t before = known;
    while (known < count && is_huge(known) && is_exact(known)) ++known;
    if (known == before || known == count || is_huge(known)) break;
    // Solves with B lose digits, too. Only a gap shows that these aren't all that is lost.
    if (!wanted.op.symmetric() && least_gain * std::abs(values[known]) > std::abs(values[known - 1])) break;
    // Beside one as huge at the other end nothing is to gain. The first search may know only rounding there.
    const double other_end = std::abs(double{values[wanted.ritz.size - 1]});
    if (other_end > wanted.least_error() && 3 * other_end >= largest) break;
    const auto worst = [&] { return *std::max_element(&errors.sizes[known], errors.sizes.data() + count); };
    const double error = worst();
    if (error <= least_gain * roundings * eps * std::abs(values[count - 1])) break;
    OZR_ROAD("eigen.beside_huge");
    Others<T> others(wanted, known);
    if (!others) return OZR_SPARSE_NO_MEMORY;
    if (const int status = others.make_orthonormal(0)) return status;
    // Beside definite values of a pencil 0 does, and costs no digits. A graph has it itself.
    if (wanted.op.symmetric() || double{values[0]} * values[count - 1] <= 0)
      if (const int status = others.find_unwanted()) return status;
    Wish wish = wanted.wish;
    wish.count -= known;
    wish.iterations = many_fillings / 2;
    wish.vectors = wish.true_residuals = false;
    Wanted<T> rest(others, wish);
    if (search(rest) || !rest.settled) break;

    const auto exchange = [&] {
      const auto swap = [](T* mine, T* others, int64_t size) { std::swap_ranges(mine, mine + size, others); };
      swap(values + known, rest.ritz.values.data(), wish.count);
      swap(&wanted.ritz.couplings[known], rest.ritz.couplings.data(), wish.count);
      swap(&wanted.residuals[known], rest.residuals.data(), wish.count);
      swap(wanted.basis.vector(known), rest.basis.vector(0), wish.count * wanted.op.order);
    };
    exchange();
    if (const int status = others.make_orthonormal(known)) return status;
    if (const int status = errors.find(wanted)) return status;
    if (!others.each_has_its_own || 10 * worst() > error) {
      exchange();
      return errors.find(wanted);
    }
    if (wanted.wish.absolute && wanted.wish.vectors)
      if (const int status = wanted.find_true_residuals(wanted.basis)) return status;
    largest = std::abs(values[known]);
  }
  return OZR_SPARSE_SUCCESS;
}

template int search_beside(Wanted<float>&, Errors<float>&);
template int search_beside(Wanted<double>&, Errors<double>&);

}  // namespace ozr::eigen
