// Entries for matrices in compressed rows of square blocks (BSR). Indices from 0 go with blocks by rows.
#include "spblas/entries.h"
#include "spblas/runs.h"

namespace ozr::spblas {
namespace {

// Fits the argument lists of the BSR entries to the shared procedures mv, mm, sv, sm and
// ThreeArrays. Each entry is a lambda that takes the pointer to the block size out of its list and
// wraps it in a BlockFormat, which goes along with the other arguments. The format turns letters
// into a Code and passes products and solves on to bsr_mm and bsr_sm.
struct BlockFormat : BlockLetters {
  int64_t lb;
  template <class I>
  explicit BlockFormat(const I* order) : lb(*order) {}

  // An unknown type is symmetric with its lower triangle stored. An unknown operation transposes, and also conjugates a
  // Hermitian matrix, which leaves it as it is.
  template <class T>
  static Code product(char transa, const char* matdescra) {
    // An operation that is neither N nor a known transpose also comes out as 't', so the letter
    // itself is looked at again below.
    const char op = operation<T>(transa), type = matrix_type(matdescra[0]);
    if (!type) return {op, 's', 'l', 'n'};
    const bool unknown = op == 't' && !is(transa, 'T');
    return {type == 'h' && unknown ? 'c' : op, type, upper_or_lower(matdescra[1]), ones_or_stored(matdescra[2])};
  }

  template <class T, class I, class... A>
  void multiply(Code code, int base, bool by_rows, const I* m, const I* n, const I* k, const T* alpha, A... a) const {
    // Nothing is touched then, so c isn't scaled by beta either.
    if (*m == 0 || *n == 0 || *k == 0 || lb == 0) return;
    bsr_mm<T, I>(code, base, by_rows, {lb, base == 0}, m, n, k, alpha, a...);
  }
  template <class T, class I, class... A>
  void solve(Code code, int base, bool by_rows, const I* m, const I* n, const T* alpha, A... a) const {
    // `by_rows` is the layout of the dense matrices; that of the blocks follows from the base
    // alone.
    bsr_sm<T, I>(code, base, by_rows, {lb, base == 0}, m, n, alpha, a...);
  }
};

constexpr auto bsrmv = [](auto op, auto m, auto k, auto lb, auto... a) { mv(BlockFormat(lb), op, m, k, a...); };
constexpr auto bsrmm = [](auto op, auto m, auto n, auto k, auto lb, auto... a) {
  mm(BlockFormat(lb), op, m, n, k, a...);
};
constexpr auto bsrsv = [](auto op, auto m, auto lb, auto... a) { sv(BlockFormat(lb), op, m, a...); };
constexpr auto bsrsm = [](auto op, auto m, auto n, auto lb, auto... a) { sm(BlockFormat(lb), op, m, n, a...); };

// The base is fixed by the entry's name, not by a descriptor: 1 for the plain names, 0 for those
// with cspblas.
template <int base>
struct Simple : ThreeArrays {
  static void gemv(auto op, auto m, auto lb, auto... a) { ThreeArrays::gemv(BlockFormat(lb), base, op, m, a...); }
  static void symv(auto uplo, auto m, auto lb, auto... a) {
    // The letter is decoded here, while trsv passes its letters on as they are.
    ThreeArrays::symv(BlockFormat(lb), base, upper_or_lower(*uplo), m, a...);
  }
  static void trsv(auto uplo, auto op, auto diag, auto m, auto lb, auto... a) {
    ThreeArrays::trsv(BlockFormat(lb), base, uplo, op, diag, m, a...);
  }
};
constexpr auto bsrgemv = [](auto... a) { Simple<1>::gemv(a...); };
constexpr auto bsrsymv = [](auto... a) { Simple<1>::symv(a...); };
constexpr auto bsrtrsv = [](auto... a) { Simple<1>::trsv(a...); };
constexpr auto cspblas_bsrgemv = [](auto... a) { Simple<0>::gemv(a...); };
constexpr auto cspblas_bsrsymv = [](auto... a) { Simple<0>::symv(a...); };
constexpr auto cspblas_bsrtrsv = [](auto... a) { Simple<0>::trsv(a...); };

}  // namespace

OZR_SPBLAS_FOR_BUILDS(OZR_SPBLAS_BSR, OZR_SPBLAS_EXPORT)

}  // namespace ozr::spblas
