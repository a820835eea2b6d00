// Entries for matrices in skyline storage (SKY): the rows of a lower triangle, or the columns of an upper one, each
// from its first entry to the diagonal. The base of the pointers is what the first one says.
#include "spblas/entries.h"
#include "spblas/threaded.h"

namespace ozr::spblas {
namespace {

template <class T, class I>
class Rows : public Shape {
 public:
  static constexpr bool line_is_row = true;

  Rows(Code code, int64_t rows, int64_t columns, const T* val, const I* pntr)
      : Shape(code, rows, columns), val_(val), pntr_(pntr) {}

  int64_t lines() const { return order_; }
  int64_t stored() const { return pntr_[order_] - pntr_[0]; }
  int64_t row(int64_t line) const { return line; }
  Range cut(int64_t threads, int64_t rank) const { return even_cuts(order_, threads, rank); }

  template <class F>
  void entries(int64_t line, F f) const {
    const int64_t first = pntr_[line] - pntr_[0], count = pntr_[line + 1] - pntr_[line];
    for (int64_t p = 0; p < count; ++p) f(line + 1 - count + p, val_[first + p]);
  }

 private:
  const T* val_;
  const I* pntr_;
};

struct Format : BlockLetters {
  // A general or unknown type is the identity.
  template <class T>
  static Code product(char transa, const char* matdescra) {
    const char type = matrix_type(matdescra[0]);
    if (!type || type == 'g') return {operation<T>(transa), 'd', 'l', 'u'};
    return {operation<T>(transa), type, lower_or_upper(matdescra[1]), ones_or_stored(matdescra[2])};
  }

  // Calls f(code, rows). The columns of an upper triangle are the rows of its transpose.
  template <class T, class I, class F>
  static void with_rows(Code code, int64_t m, int64_t k, const T* val, const I* pntr, F f) {
    if (code.triangle == 'l') f(code, Rows<T, I>(code, m, k, val, pntr));
    else f(of_transpose(code), Rows<T, I>(code, k, m, val, pntr));
  }

  template <class T, class I>
  static void multiply(Code code, int, bool, const I* m, const I* n, const I* k, const T* alpha, const T* val,
                       const I* pntr, const I*, const I*, const T* b, const I* ldb, T* c, const I* ldc, const T* beta) {
    if (*m == 0 || *n == 0 || *k == 0) return;
    with_rows(code, *m, *k, val, pntr, [&](Code of_rows, const auto& a) {
      spblas::multiply(of_rows, a, *alpha, View<const T, false>{b, *ldb}, *beta, View<T, false>{c, *ldc}, *n);
    });
  }
  template <class T, class I>
  static void solve(Code code, int, bool, const I* m, const I* n, const T* alpha, const T* val, const I* pntr, const I*,
                    const I*, const T* b, const I* ldb, T* c, const I* ldc) {
    with_rows(code, *m, *m, val, pntr, [&](Code of_rows, const auto& a) {
      spblas::solve(of_rows, a, *alpha, View<const T, false>{b, *ldb}, View<T, false>{c, *ldc}, *n);
    });
  }
};

// Two arrays hold a skyline; the places of the other two are not looked at.
constexpr auto skymv = [](auto op, auto m, auto k, auto alpha, auto descr, auto val, auto pntr, auto... a) {
  mv(Format(), op, m, k, alpha, descr, val, pntr, pntr, pntr, a...);
};
constexpr auto skymm = [](auto op, auto m, auto n, auto k, auto alpha, auto descr, auto val, auto pntr, auto... a) {
  mm(Format(), op, m, n, k, alpha, descr, val, pntr, pntr, pntr, a...);
};
constexpr auto skysv = [](auto op, auto m, auto alpha, auto descr, auto val, auto pntr, auto... a) {
  sv(Format(), op, m, alpha, descr, val, pntr, pntr, pntr, a...);
};
constexpr auto skysm = [](auto op, auto m, auto n, auto alpha, auto descr, auto val, auto pntr, auto... a) {
  sm(Format(), op, m, n, alpha, descr, val, pntr, pntr, pntr, a...);
};

}  // namespace

OZR_SPBLAS_FOR_BUILDS(OZR_SPBLAS_SKY, OZR_SPBLAS_EXPORT)

}  // namespace ozr::spblas
