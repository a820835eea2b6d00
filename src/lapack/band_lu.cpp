// gbtrf: LU factorization of band matrices with partial pivoting, panel by panel.
//
// A panel is factored in full storage, where its rows reach from the diagonal to the end of the band of its last
// column. Seen with the leading dimension ldab-1, the columns behind it are an ordinary matrix, as long as their part
// of the panel's rows lies inside the band; the few columns further right are updated in full storage too.
#include "core/lapack/threads.h"
#include "lapack/lookahead.h"
#include "lapack/support.h"

namespace ozr::lapack {
namespace {

template <class T>
struct BandMatrix {
  int64_t m, n, kl, ku;
  T* ab;
  int64_t ldab;

  int64_t kv() const { return kl + ku; }  // superdiagonals of U
  T* at(int64_t i, int64_t j) const { return ab + kv() + i - j + j * ldab; }
};

template <class T>
class BandLu {
 public:
  BandLu(const BandMatrix<T>& a, int64_t* pivots, int64_t block, int64_t threads, T* work)
      : a_(a),
        pivots_(pivots),
        block_(block),
        ld_(a.kl + block),
        work_(work),
        strip_(std::clamp<int64_t>(a.kv() / (2 * threads), 8, block)) {}
  // Two panels, the one that is put back, and an area a thread.
  static int64_t work_size(int64_t kl, int64_t block, int64_t threads) { return (threads + 3) * (kl + block) * block; }

  int64_t info() const { return info_; }
  int64_t count() const { return (std::min(a_.m, a_.n) + block_ - 1) / block_; }

  // What the pivoting may fill holds anything at first.
  void clear_fill(Team team) const {
    const Range own = block_split(a_.n, team.size, team.rank);
    for (int64_t j = own.first; j < own.end(); ++j) std::fill_n(a_.ab + j * a_.ldab, a_.kl, T(0));
  }

  bool prepare(int64_t k) {
    const Range b = block(k);
    if (k > 0) apply(k - 1, b.first, std::min(b.end(), reach_[(k - 1) % 2]), area(2));
    T* const panel = area(k % 2);
    load(b.first, b, panel);
    const int64_t height = rows(b);
    int64_t zero_pivot;
    kernel::getrf(&height, &b.count, panel, &ld_, pivots_ + b.first, &zero_pivot);
    if (zero_pivot > 0 && info_ == 0) info_ = b.first + zero_pivot;
    int64_t& reach = reach_[k % 2] = k > 0 ? reach_[(k - 1) % 2] : 0;
    for (int64_t c = 0; c < b.count; ++c)  // a pivot row brings its own end of the band along
      reach = std::max(reach, std::min(a_.n, b.first + a_.ku + pivots_[b.first + c]));
    put_back(b, panel);
    const bool stop = must_stop<T>("GBTRF", b.end());
    if (stop) info_ = stopped_by_request;
    return !stop;
  }
  int64_t pieces(int64_t k) const { return std::max<int64_t>(0, (reach_[k % 2] - behind(k) + strip_ - 1) / strip_); }
  void update(int64_t k, int64_t piece, int rank) {
    const int64_t first = behind(k) + piece * strip_;
    apply(k, first, std::min(first + strip_, reach_[k % 2]), area(3 + rank));
  }
  // Pivots count from the first row of their panel until all is done. Once a column has a NaN, its panel may have found
  // them below the band, where solves don't look for any.
  void finish() {
    for (int64_t k = 0; k < count(); ++k)
      for (int64_t i = block(k).first; i < block(k).end(); ++i)
        pivots_[i] = std::min(pivots_[i] + block(k).first, i + 1 + a_.kl);
  }

 private:
  Range block(int64_t k) const { return {k * block_, std::min(block_, std::min(a_.m, a_.n) - k * block_)}; }
  int64_t rows(Range b) const { return std::min(a_.m, b.end() + a_.kl) - b.first; }
  int64_t behind(int64_t k) const { return k + 1 < count() ? block(k + 1).end() : block(k).end(); }
  T* area(int64_t number) const { return work_ + number * ld_ * block_; }

  // The stored rows of column j among the `height` rows from `first` on.
  Range stored(int64_t j, int64_t first, int64_t height) const {
    const int64_t from = std::max(first, j - a_.kv());
    return {from, std::min(first + height, j + a_.kl + 1) - from};
  }
  void load(int64_t first, Range columns, T* to) const {
    const int64_t height = std::min(a_.m - first, ld_);
    for (int64_t c = 0; c < columns.count; ++c) {
      const Range r = stored(columns.first + c, first, height);
      std::fill_n(to + c * ld_, height, T(0));
      if (!r.empty()) std::copy_n(a_.at(r.first, columns.first + c), r.count, to + c * ld_ + r.first - first);
    }
  }
  void store(int64_t first, Range columns, const T* from) const {
    const int64_t height = std::min(a_.m - first, ld_);
    for (int64_t c = 0; c < columns.count; ++c) {
      const Range r = stored(columns.first + c, first, height);
      if (!r.empty()) std::copy_n(from + c * ld_ + r.first - first, r.count, a_.at(r.first, columns.first + c));
    }
  }

  // In band storage later interchanges don't move the multipliers of earlier columns, or they would leave the band.
  void put_back(Range b, const T* panel) const {
    T* const copy = area(2);
    std::copy_n(panel, ld_ * b.count, copy);
    for (int64_t c = b.count - 1; c > 0; --c)
      if (const int64_t p = pivots_[b.first + c] - 1; p != c) kernel::swap(&c, copy + c, &ld_, copy + p, &ld_);
    store(b.first, b, copy);
  }

  // Applies panel k to the columns first .. end-1.
  void apply(int64_t k, int64_t first, int64_t end, T* area_for_far_columns) {
    const Range b = block(k);
    const int64_t far = std::clamp(b.first + a_.kv() + 1, first, std::max(first, end)), near_ld = a_.ldab - 1;
    if (first < far) eliminate(k, far - first, a_.at(b.first, first), near_ld);
    if (far >= end) return;
    const Range columns{far, end - far};
    load(b.first, columns, area_for_far_columns);
    eliminate(k, columns.count, area_for_far_columns, ld_);
    store(b.first, columns, area_for_far_columns);
  }
  void eliminate(int64_t k, int64_t width, T* x, int64_t ld) const {
    const Range b = block(k);
    const int64_t one_step = 1, below = rows(b) - b.count;
    const T one = 1, minus_one = -1;
    const T* const panel = area(k % 2);
    kernel::laswp(&width, x, &ld, &one_step, &b.count, pivots_ + b.first, &one_step);
    kernel::trsm("L", "L", "N", "U", &b.count, &width, &one, panel, &ld_, x, &ld);
    if (below > 0)
      kernel::gemm("N", "N", &below, &width, &b.count, &minus_one, panel + b.count, &ld_, x, &ld, &one, x + b.count,
                   &ld);
  }

  BandMatrix<T> a_;
  int64_t* pivots_;
  int64_t block_, ld_;
  T* work_;
  int64_t strip_;
  int64_t reach_[2] = {0, 0};  // first column that panel k does not change
  int64_t info_ = 0;
};

bool small_or_narrow(int64_t m, int64_t n, int64_t kv) {
  const int64_t most = std::max(m, n);
  return most <= 50 || (most <= 200 && kv <= (m + n) / 10);
}

template <class T>
void gbtrf(ozr_in m, ozr_in n, ozr_in kl, ozr_in ku, T* ab, ozr_in ldab, int64_t* ipiv, int64_t* info) {
  const int64_t order = std::min(*m, *n), width = *kl + *ku;
  const bool sound = order > 0 && *kl >= 0 && *ku >= 0 && *ldab > *kl + width;
  const int64_t block =
      sound && !small_or_narrow(*m, *n, width) ? tuning<T>(query::block_size, "GBTRF", " ", *m, *n, *kl, *ku) : 0;
  // Panels are factored one after the other, so a narrow band leaves nothing to do for many threads.
  const bool in_panels = block > 1 && block <= *kl;
  const int64_t busy_threads = in_panels ? std::max<int64_t>(width / (4 * block), 1) : 1;
  const double operations = 2.0 * order * *kl * width;
  const int64_t threads = threads_for(operations / 52'000, {}, busy_threads);
  // The published routine keeps two blocks on the stack, and in this precision they overflow one of 128 KB.
  constexpr bool spare_stack = std::is_same_v<T, cdouble>;
  const bool own_panels = threads > 1 || (spare_stack && in_panels);
  const WorkArray<T> work = own_panels ? WorkArray<T>(BandLu<T>::work_size(*kl, block, threads)) : WorkArray<T>();
  if (!work) {
    if (spare_stack && sound) kernel::gbtf2(m, n, kl, ku, ab, ldab, ipiv, info);
    else kernel::gbtrf(m, n, kl, ku, ab, ldab, ipiv, info);
    if (sound && must_stop<T>("GBTRF", order)) *info = stopped_by_request;
    return;
  }
  if (threads > 1) OZR_ROAD("lapack.gbtrf.panels");
  BandLu<T> steps({*m, *n, *kl, *ku, ab, *ldab}, ipiv, block, threads, work.data());
  run_team(threads, [&](Team team) { steps.clear_fill(team); });
  run_panels(threads, steps.count(), steps);
  steps.finish();
  *info = steps.info();
}

}  // namespace

#define EXPORT(p, T) \
  OZR_EXPORT(void, ozr_lapack_##p##gbtrf, gbtrf<T>, ozr_in, ozr_in, ozr_in, ozr_in, T*, ozr_in, int64_t*, int64_t*)
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::lapack
