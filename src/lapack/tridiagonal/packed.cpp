// Reduction of a packed symmetric or Hermitian matrix to tridiagonal form. Panels work on a copy of their
// columns in full storage, and the update takes one block of columns after the other through such a copy.
#include "core/lapack/threads.h"
#include "lapack/tridiagonal/panel.h"
#include "lapack/tridiagonal/update.h"

namespace ozr::lapack {
namespace {

template <class T>
constexpr const char* sptrd_name = is_complex<T> ? "HPTRD" : "SPTRD";

template <class T>
class PackedReduction {
 public:
  PackedReduction(bool upper, int64_t n, int64_t nb, T* ap, real_t<T>* d, real_t<T>* e, T* tau, int threads)
      : upper_(upper),
        n_(n),
        nb_(nb),
        ap_(ap),
        d_(d),
        e_(e),
        tau_(tau),
        threads_(threads),
        v_(n * nb),
        w_(n * nb),
        blocks_(threads * n * PanelUpdate<T>::width) {}
  explicit operator bool() const { return v_ && w_ && blocks_; }

  void run() const {
    if constexpr (is_complex<T>) kernel::make_diagonal_real(n_, rest(n_));
    int64_t left = n_;
    while (left > nb_ && panel(left)) left -= nb_;
    const int64_t corner = upper_ ? 0 : n_ - left;
    int64_t ignored;
    kernel::sptrd(upper_ ? "U" : "L", &left, rest(left).ap, d_ + corner, e_ + corner, tau_ + corner, &ignored);
  }

 private:
  // The matrix of order `left` that is not reduced yet is a packed matrix itself.
  kernel::PackedColumns<T> rest(int64_t left) const {
    return {upper_ ? ap_ : ap_ + packed_size(n_) - packed_size(left), left, upper_};
  }
  static int64_t packed_size(int64_t n) { return n * (n + 1) / 2; }

  // False when it finds no memory.
  bool panel(int64_t left) const {
    const auto matrix = rest(left);
    const int64_t first = upper_ ? left - nb_ : 0, corner = upper_ ? 0 : n_ - left;
    unpack(matrix, {first, nb_}, v_.data());
    PanelReduction reduction(Panel<T>{upper_, left, nb_, v_.data(), n_, e_ + corner, tau_ + corner, w_.data(), n_},
                             matrix, threads_);
    if (!reduction) return false;
    reduction.run();

    const int64_t outer = upper_ ? 0 : nb_;
    const PanelUpdate<T> update{upper_, left - nb_, nb_, v_.data() + outer, n_, w_.data() + outer, n_};
    const auto inner = rest(left - nb_);
    update.on_blocks(threads_, [&](int rank, Range block) {
      T* const c = blocks_.data() + rank * n_ * update.width;
      unpack(inner, block, c);
      update.apply(block, c + update.rows(block).first, n_);
      pack(inner, block, c);
    });

    for (int64_t c = 0; c < nb_; ++c) {
      const int64_t j = first + c;
      T* const column = v_.data() + c * n_;
      if (upper_) column[j - 1] = e_[j - 1];
      else column[j + 1] = e_[corner + j];
      column[j] = d_[corner + j] = std::real(column[j]);
    }
    pack(matrix, {first, nb_}, v_.data());
    return true;
  }

  // Columns of a packed triangle to an array with all its rows, and back.
  void unpack(const kernel::PackedColumns<T>& from, Range columns, T* to) const {
    for (int64_t j = columns.first; j < columns.end(); ++j, to += n_)
      std::copy(from(j) + (upper_ ? 0 : j), from(j) + (upper_ ? j + 1 : from.n), to + (upper_ ? 0 : j));
  }
  void pack(const kernel::PackedColumns<T>& to, Range columns, const T* from) const {
    for (int64_t j = columns.first; j < columns.end(); ++j, from += n_)
      std::copy(from + (upper_ ? 0 : j), from + (upper_ ? j + 1 : to.n), to(j) + (upper_ ? 0 : j));
  }

  const bool upper_;
  const int64_t n_, nb_;
  T* const ap_;
  real_t<T>*const d_, *const e_;
  T* const tau_;
  const int threads_;
  const WorkArray<T> v_, w_, blocks_;
};

template <class T>
void sptrd(ozr_letter uplo, ozr_in n, T* ap, real_t<T>* d, real_t<T>* e, T* tau, int64_t* info) {
  const bool upper = is(uplo, 'U');
  *info = !upper && !is(uplo, 'L') ? -1 : *n < 0 ? -2 : 0;
  if (rejected<T>(sptrd_name<T>, *info) || *n == 0) return;

  const int64_t nb = tuning<T>(query::block_size, sptrd_name<T>, uplo, *n);
  const bool dynamic = ozr_serv_get_dynamic() & 1;
  int64_t threads = ozr_serv_get_max_threads();
  if (dynamic) threads = std::min(threads, *n / nb - 1);
  // Each column has the threads meet and read what others wrote, and each panel takes two regions.
  constexpr double a_column = 1.5, operations_a_microsecond = 12'000 / (is_complex<T> ? 2.3 : 1);
  const double order = static_cast<double>(*n), alone = 4.0 / 3 * order * order * order / operations_a_microsecond;
  threads = threads_for(alone, {.regions = 2 * order / nb, .a_thread = a_column * order}, threads);
  // A smaller team may still find enough memory.
  for (; threads > 1 && 1 < nb && nb < *n; threads = dynamic ? threads / 2 : 0) {
    PackedReduction<T> reduction(upper, *n, nb, ap, d, e, tau, static_cast<int>(threads));
    if (!reduction) continue;
    OZR_ROAD("lapack.sptrd");
    return reduction.run();
  }
  kernel::sptrd(uplo, n, ap, d, e, tau, info);
}

}  // namespace

#define EXPORT_SPTRD(name, T) \
  OZR_EXPORT(void, ozr_lapack_##name, sptrd<T>, ozr_letter, ozr_in, T*, real_t<T>*, real_t<T>*, T*, int64_t*)
EXPORT_SPTRD(ssptrd, float)
EXPORT_SPTRD(dsptrd, double)
EXPORT_SPTRD(chptrd, cfloat)
EXPORT_SPTRD(zhptrd, cdouble)

}  // namespace ozr::lapack
