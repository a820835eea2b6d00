// pptrf: Cholesky factorization in packed storage. Blocks are unpacked, updated with the kernels for full matrices and
// packed again; without memory for that, the packed columns are factored where they are.
#include "core/lapack/small_factors.h"
#include "core/lapack/threads.h"
#include "lapack/lookahead.h"
#include "lapack/packed/storage.h"
#include "lapack/support.h"

namespace ozr::lapack {
namespace {

constexpr int64_t unblocked_order = 20;

template <class T>
class PackedCholesky {
 public:
  PackedCholesky(PackedTriangle<T> a, int64_t block, T* work)
      : a_(a), block_(block), ld_(a.upper ? a.n : block), work_(work) {}
  static int64_t work_size(int64_t n, int64_t block, int64_t threads) { return (threads + 2) * n * block; }

  int64_t info() const { return info_; }
  int64_t count() const { return (a_.n + block_ - 1) / block_; }
  int64_t pieces(int64_t k) const { return std::max<int64_t>(0, count() - k - 2); }
  void update(int64_t k, int64_t piece, int rank) { extend(k, k + 2 + piece, area(2 + rank)); }

  // Panel k is block column k (upper) or block row k (lower) of the factor, from the edge to the diagonal.
  bool prepare(int64_t k) {
    const Range b = block(k);
    T* const panel = area(k % 2);
    T* const diagonal = at(panel, b.first);
    if (k > 0) extend(k - 1, k, panel);
    a_.unpack(b.first, b.first, b.count, b.count, diagonal, ld_);
    const real_t<T> one = 1, minus_one = -1;
    const char* const uplo = a_.upper ? "U" : "L";
    const char* const trans = a_.upper ? "C" : "N";
    if constexpr (is_complex<T>)
      kernel::herk(uplo, trans, &b.count, &b.first, &minus_one, panel, &ld_, &one, diagonal, &ld_);
    else kernel::syrk(uplo, trans, &b.count, &b.first, &minus_one, panel, &ld_, &one, diagonal, &ld_);
    kernel::potrf(uplo, &b.count, diagonal, &ld_, &info_);
    a_.pack(b.first, b.first, b.count, b.count, diagonal, ld_);  // up to a minor that isn't positive, too
    if (info_ != 0) info_ += b.first;
    else if (must_stop<T>("PPTRF", b.end())) info_ = stopped_by_request;
    return info_ == 0;
  }

 private:
  Range block(int64_t k) const { return {k * block_, std::min(block_, a_.n - k * block_)}; }
  T* area(int64_t number) const { return work_ + number * a_.n * block_; }
  T* at(T* area, int64_t i) const { return area + (a_.upper ? i : i * ld_); }

  // Adds panel k's rows to block column `to` of the factor, or its columns to that block row: unpacked in `w` first.
  void extend(int64_t k, int64_t to, T* w) {
    const Range b = block(k), c = block(to);
    const T one = 1, minus_one = -1;
    const T* const panel = area(k % 2);
    const T* const diagonal = at(area(k % 2), b.first);
    T* const x = at(w, b.first);
    if (a_.upper) {
      a_.unpack(0, c.first, b.end(), c.count, w, ld_);
      kernel::gemm("C", "N", &b.count, &c.count, &b.first, &minus_one, panel, &ld_, w, &ld_, &one, x, &ld_);
      kernel::trsm("L", "U", "C", "N", &b.count, &c.count, &one, diagonal, &ld_, x, &ld_);
      a_.pack(b.first, c.first, b.count, c.count, x, ld_);
    } else {
      a_.unpack(c.first, 0, c.count, b.end(), w, ld_);
      kernel::gemm("N", "C", &c.count, &b.count, &b.first, &minus_one, w, &ld_, panel, &ld_, &one, x, &ld_);
      kernel::trsm("R", "L", "C", "N", &c.count, &b.count, &one, diagonal, &ld_, x, &ld_);
      a_.pack(c.first, b.first, c.count, b.count, x, ld_);
    }
  }

  PackedTriangle<T> a_;
  int64_t block_, ld_;
  T* work_;
  int64_t info_ = 0;
};

template <class T>
T dot(int64_t n, const T* x, const T* y) {
  const int64_t one = 1;
  if constexpr (is_complex<T>) return kernel::dotc(&n, x, &one, y, &one);
  else return kernel::dot(&n, x, &one, y, &one);
}

// Needs no memory. Threads bring the columns of a block up to date with all columns before it; the calling thread
// then finishes them one by one.
template <class T>
int64_t factor_in_place(const PackedTriangle<T>& a, int64_t block, int64_t threads) {
  const int64_t n = a.n, one = 1;
  const auto subtract = [&](int64_t k, int64_t c) {  // lower: column k from column c
    const int64_t count = n - c;
    const T factor = -conjugate(a.column(k)[c]);
    kernel::axpy(&count, &factor, a.column(k) + c, &one, a.column(c) + c, &one);
  };
  for (int64_t first = 0; first < n; first += block) {
    const int64_t end = std::min(n, first + block);
    run_team(first > 0 ? threads : 1, [&](Team team) {
      const Range own = block_split(end - first, team.size, team.rank);
      for (int64_t c = first + own.first; c < first + own.end(); ++c) {
        if (a.upper) kernel::tpsv("U", "C", "N", &first, a.data, a.column(c), &one);
        else
          for (int64_t k = 0; k < first; ++k) subtract(k, c);
      }
    });
    if (must_stop<T>("PPTRF", end)) return stopped_by_request;
    for (int64_t c = first; c < end; ++c) {
      T* const x = a.column(c);
      for (int64_t k = first; k < c; ++k) {
        if (a.upper) x[k] = (x[k] - dot(k, a.column(k), x)) / conjugate(a.column(k)[k]);
        else subtract(k, c);
      }
      const real_t<T> pivot = std::real(x[c]) - (a.upper ? std::real(dot(c, x, x)) : 0);
      x[c] = pivot;
      if (!(pivot > 0)) return c + 1;
      x[c] = std::sqrt(pivot);
      if (!a.upper)
        for (int64_t i = c + 1; i < n; ++i) x[i] /= std::real(x[c]);
    }
  }
  return 0;
}

template <class T>
void pptrf(ozr_letter uplo, ozr_in n, T* ap, int64_t* info) {
  if (*n < 1 || !(is(uplo, 'U') || is(uplo, 'L'))) return kernel::pptrf(uplo, n, ap, info);
  const PackedTriangle<T> a{is(uplo, 'U'), *n, ap};
  if (*n <= unblocked_order) {
    *info = core::factor_small_definite<T>(a.upper, *n, [a](int64_t j) { return a.column(j); });
    return;
  }
  const double order = static_cast<double>(*n), alone = microseconds_for<T>(order * order * order, 200'000);
  const int64_t block = tuning<T>(query::block_size, "PPTRF", " ", *n);
  // More threads than this would wait for the next panel.
  const int64_t busy_threads = threads_for(alone, {}, *n / (4 * block));
  const WorkArray<T> work(PackedCholesky<T>::work_size(*n, block, busy_threads));
  if (!work) {
    OZR_ROAD("lapack.pptrf.in_place");
    *info = factor_in_place(a, block, threads_for(alone));
    return;
  }
  OZR_ROAD("lapack.pptrf.panels");
  PackedCholesky<T> steps(a, block, work.data());
  run_panels(busy_threads, steps.count(), steps);
  *info = steps.info();
}

}  // namespace

#define EXPORT(p, T) OZR_EXPORT(void, ozr_lapack_##p##pptrf, pptrf<T>, ozr_letter, ozr_in, T*, int64_t*)
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::lapack
