// Entries for matrices in diagonal storage (DIA): column d of val holds the diagonal at distance idiag[d] from the main
// one, the entry of row i in place i.
#include "spblas/entries.h"
#include "spblas/threaded.h"

namespace ozr::spblas {
namespace {

template <class T, class I>
class Diagonals : public Shape {
 public:
  static constexpr bool line_is_row = true;

  Diagonals(Code code, int64_t rows, int64_t columns, const T* val, const I* lval, const I* idiag, const I* ndiag)
      : Shape(code, rows, columns), val_(val), lval_(*lval), count_(*ndiag), distance_(idiag) {}

  int64_t lines() const { return order_; }
  int64_t stored() const { return order_ * count_; }
  int64_t row(int64_t line) const { return line; }
  Range cut(int64_t threads, int64_t rank) const { return even_cuts(order_, threads, rank); }

  template <class F>
  void entries(int64_t line, F f) const {
    for (int64_t d = 0; d < count_; ++d) {
      const int64_t j = line + distance_[d];
      if (0 <= j && j < columns_) f(j, val_[line + d * lval_]);
    }
  }

 private:
  const T* val_;
  int64_t lval_, count_;
  const I* distance_;
};

// Distances have no base, and dense matrices lie by columns whatever the last letter says.
struct Format : Letters {
  template <class T, class I>
  static void multiply(Code code, int, bool, const I* m, const I* n, const I* k, const T* alpha, const T* val,
                       const I* lval, const I* idiag, const I* ndiag, const T* b, const I* ldb, T* c, const I* ldc,
                       const T* beta) {
    const Diagonals<T, I> a(code, *m, *k, val, lval, idiag, ndiag);
    spblas::multiply(code, a, *alpha, View<const T, false>{b, *ldb}, *beta, View<T, false>{c, *ldc}, *n);
  }
  template <class T, class I>
  static void solve(Code code, int, bool, const I* m, const I* n, const T* alpha, const T* val, const I* lval,
                    const I* idiag, const I* ndiag, const T* b, const I* ldb, T* c, const I* ldc) {
    const Diagonals<T, I> a(code, *m, *m, val, lval, idiag, ndiag);
    spblas::solve(code, a, *alpha, View<const T, false>{b, *ldb}, View<T, false>{c, *ldc}, *n);
  }
};

constexpr auto diamv = [](auto... a) { mv(Format(), a...); };
constexpr auto diamm = [](auto... a) { mm(Format(), a...); };
constexpr auto diasv = [](auto... a) { sv(Format(), a...); };
constexpr auto diasm = [](auto... a) { sm(Format(), a...); };
constexpr auto diagemv = [](auto... a) { gemv(Format(), 1, a...); };
constexpr auto diasymv = [](auto uplo, auto... a) { symv(Format(), 1, lower_or_upper(*uplo), a...); };
constexpr auto diatrsv = [](auto... a) { trsv(Format(), 1, a...); };

}  // namespace

OZR_SPBLAS_FOR_BUILDS(OZR_SPBLAS_DIA, OZR_SPBLAS_EXPORT)

}  // namespace ozr::spblas
