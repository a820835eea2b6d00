// Entries for matrices in coordinates (COO): triples of value, row and column in any order. Products take them as they
// come; a solve has them sorted by rows first.
#include "core/service/service.h"
#include "spblas/entries.h"
#include "spblas/runs.h"
#include "spblas/threaded.h"

namespace ozr::spblas {
namespace {

template <class T, class I>
class Triples : public Shape {
 public:
  static constexpr bool line_is_row = false;

  Triples(Code code, int64_t rows, int64_t columns, int base, const T* val, const I* rowind, const I* colind,
          const I* nnz)
      : Shape(code, rows, columns),
        count_(std::max<int64_t>(*nnz, 0)),
        base_(base),
        val_(val),
        row_(rowind),
        column_(colind) {}

  int64_t lines() const { return count_; }
  int64_t stored() const { return count_; }
  int64_t row(int64_t line) const { return row_[line] - base_; }
  Range cut(int64_t threads, int64_t rank) const { return even_cuts(count_, threads, rank); }
  Share share() const { return {500, ozr_serv_tarvo_cpu() ? 8 : 16}; }

  template <class F>
  void entries(int64_t line, F f) const {
    f(column_[line] - base_, val_[line]);
  }

 protected:
  int64_t count_, base_;
  const T* val_;
  const I *row_, *column_;
};

// The same triples with an order by rows. Without memory for it every row is searched for.
template <class T, class I>
class SortedTriples : public Triples<T, I> {
 public:
  static constexpr bool line_is_row = true;

  template <class... A>
  explicit SortedTriples(Code code, int64_t order, A... a)
      : Triples<T, I>(code, order, order, a...), start_(order + 2), place_(this->count_) {
    if (!sorted() || code.identity()) return;
    std::fill_n(start_.data(), order + 2, 0);
    for (int64_t e = 0; e < this->count_; ++e) ++start_[Triples<T, I>::row(e) + 2];
    for (int64_t i = 2; i <= order; ++i) start_[i] += start_[i - 1];
    // Filling row i moves start_[i + 1] from its start to its end, which is where the next row starts.
    for (int64_t e = 0; e < this->count_; ++e) place_[start_[Triples<T, I>::row(e) + 1]++] = e;
  }

  int64_t lines() const { return this->order_; }
  int64_t row(int64_t line) const { return line; }

  template <class F>
  void entries(int64_t line, F f) const {
    if (sorted()) {
      for (int64_t p = start_[line]; p < start_[line + 1]; ++p) Triples<T, I>::entries(place_[p], f);
    } else {
      for (int64_t e = 0; e < this->count_; ++e)
        if (Triples<T, I>::row(e) == line) Triples<T, I>::entries(e, f);
    }
  }

 private:
  bool sorted() const { return start_ && place_; }
  WorkArray<int64_t> start_, place_;
};

struct Format : Letters {
  static constexpr auto multiply = [](Code code, auto... a) { coo_mm(code, a...); };
  static constexpr auto solve = [](Code code, auto... a) { coo_sm(code, a...); };
};

constexpr auto coomv = [](auto... a) { mv(Format(), a...); };
constexpr auto coomm = [](auto op, auto m, auto n, auto k, auto alpha, auto descr, auto... a) {
  if (matrix_type(*descr)) mm(Format(), op, m, n, k, alpha, descr, a...);
};
constexpr auto coosv = [](auto... a) { sv(Format(), a...); };
constexpr auto coosm = [](auto... a) { sm(Format(), a...); };
constexpr auto coogemv = [](auto... a) { gemv(Format(), 1, a...); };
constexpr auto coosymv = [](auto uplo, auto... a) { symv(Format(), 1, lower_or_upper(*uplo), a...); };
constexpr auto cootrsv = [](auto... a) { trsv(Format(), 1, a...); };
constexpr auto cspblas_coogemv = [](auto... a) { gemv(Format(), 0, a...); };
constexpr auto cspblas_coosymv = [](auto uplo, auto... a) { symv(Format(), 0, lower_or_upper(*uplo), a...); };
constexpr auto cspblas_cootrsv = [](auto... a) { trsv(Format(), 0, a...); };

}  // namespace

template <class T, class I>
void coo_mm(Code code, int base, bool by_rows, const I* m, const I* n, const I* k, const T* alpha, const T* val,
            const I* rowind, const I* colind, const I* nnz, const T* b, const I* ldb, T* c, const I* ldc,
            const T* beta) {
  const Triples<T, I> a(code, *m, *k, base, val, rowind, colind, nnz);
  multiply(code, a, by_rows, *alpha, b, *ldb, *beta, c, *ldc, *n);
}

template <class T, class I>
void coo_sm(Code code, int base, bool by_rows, const I* m, const I* n, const T* alpha, const T* val, const I* rowind,
            const I* colind, const I* nnz, const T* b, const I* ldb, T* c, const I* ldc) {
  if (*m < 1 || *n < 1) return;
  const SortedTriples<T, I> a(code, *m, base, val, rowind, colind, nnz);
  solve(code, a, by_rows, *alpha, b, *ldb, c, *ldc, *n);
}

#define INSTANTIATE(w, p, T, I)                                                                               \
  template void coo_mm(Code, int, bool, const I*, const I*, const I*, const T*, const T*, const I*, const I*, \
                       const I*, const T*, const I*, T*, const I*, const T*);                                 \
  template void coo_sm(Code, int, bool, const I*, const I*, const T*, const T*, const I*, const I*, const I*, \
                       const T*, const I*, T*, const I*);
OZR_FOR_SPARSE(INSTANTIATE)

OZR_SPBLAS_FOR_BUILDS(OZR_SPBLAS_COO, OZR_SPBLAS_EXPORT)

}  // namespace ozr::spblas
