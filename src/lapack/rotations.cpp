// Many sweeps of plane rotations on one matrix, ?lasr3: as the QR iterations for eigenvalues and singular
// values make them.
//
// A sweep rotates planes 0, 1, ... in turn, plane p being rows (or columns) p and p+1. The next sweep may
// follow one plane behind. So the sweeps go through the matrix in windows: window w has planes w*k-j ...
// (w+1)*k-j-1 of sweep j, which all lie in 2*k rows. With few sweeps their rotations are applied as they are;
// with many, a window becomes one small orthogonal matrix and a product. Threads share the other dimension,
// which no rotation mixes.
#include "lapack/support.h"

namespace ozr::lapack {
namespace {

constexpr int64_t sweeps_worth_products = 8;

template <class T>
struct Sweeps {
  ozr_letter side, direct;
  bool left, forward;
  int64_t length, k;  // the dimension that is rotated, sweeps
  const T* cs;
  int64_t ldcs;

  int64_t planes() const { return length - 1; }
  int64_t windows() const { return (planes() + k - 1 + k - 1) / k; }
  // Planes of sweep j in a window; backward sweeps are forward ones seen from the other end.
  Range planes(int64_t window, int64_t j) const {
    const int64_t begin = std::clamp<int64_t>(window * k - j, 0, planes());
    const int64_t end = std::clamp<int64_t>((window + 1) * k - j, 0, planes());
    return {forward ? begin : planes() - end, end - begin};
  }
  // What they touch.
  Range rows(int64_t window) const {
    const int64_t begin = std::max<int64_t>(window * k - k + 1, 0), end = std::min((window + 1) * k, planes()) + 1;
    return {forward ? begin : length - end, end - begin};
  }
  const T* cosines(int64_t j) const { return cs + 2 * j * ldcs; }
  const T* sines(int64_t j) const { return cosines(j) + ldcs; }
};

// Sweeps as they are, on `count` columns (left) or rows (right) that begin at a.
template <class T>
void rotate(const Sweeps<T>& s, int64_t count, T* a, int64_t lda) {
  for (int64_t w = 0; w < s.windows(); ++w)
    for (int64_t j = 0; j < s.k; ++j) {
      const Range planes = s.planes(w, j);
      if (planes.empty()) continue;
      const int64_t touched = planes.count + 1;
      kernel::lasr(s.side, "V", s.direct, s.left ? &touched : &count, s.left ? &count : &touched,
                   s.cosines(j) + planes.first, s.sines(j) + planes.first, a + planes.first * (s.left ? 1 : lda), &lda);
    }
}

// The transposed product of a window's rotations, whose column i is row rows(window).first + i. Columns fill
// up from the diagonal; only what is filled is rotated.
template <class T>
void form_product(const Sweeps<T>& s, int64_t window, T* product, Range* filled) {
  const Range rows = s.rows(window);
  const int64_t size = rows.count, one = 1;
  std::fill_n(product, size * size, T(0));
  for (int64_t i = 0; i < size; ++i) {
    product[i * (size + 1)] = 1;
    filled[i] = {i, 1};
  }
  for (int64_t j = 0; j < s.k; ++j) {
    const Range planes = s.planes(window, j);
    for (int64_t i = 0; i < planes.count; ++i) {
      const int64_t p = s.forward ? planes.first + i : planes.end() - 1 - i, column = p - rows.first;
      const int64_t begin = std::min(filled[column].first, filled[column + 1].first);
      const Range both{begin, std::max(filled[column].end(), filled[column + 1].end()) - begin};
      filled[column] = filled[column + 1] = both;
      T* const x = product + column * size + begin;
      kernel::rot(&both.count, x, &one, x + size, &one, s.cosines(j) + p, s.sines(j) + p);
    }
  }
}

template <class T>
class ProductRoad {
 public:
  ProductRoad(const Sweeps<T>& sweeps, int64_t others, T* a, int64_t lda, int threads)
      : s_(sweeps),
        others_(others),
        a_(a),
        lda_(lda),
        threads_(threads),
        area_(4 * sweeps.k * sweeps.k),
        copy_(2 * sweeps.k * at_once),
        memory_((area_ + copy_) * threads),
        filled_(2 * sweeps.k * threads) {}
  explicit operator bool() const { return memory_ && filled_; }

  void run() const {
    run_team(threads_, [&](Team team) {
      const Range mine = block_split(others_, team.size, team.rank);
      for (int64_t first = 0; first < s_.windows(); first += team.size) {
        const int64_t count = std::min<int64_t>(team.size, s_.windows() - first);
        if (team.rank < count)
          form_product(s_, first + team.rank, product(team.rank), filled_.data() + team.rank * 2 * s_.k);
        team.barrier();
        for (int64_t i = mine.first; i < mine.end(); i += at_once)
          for (int64_t w = 0; w < count; ++w)
            multiply(first + w, product(w), {i, std::min(at_once, mine.end() - i)}, copy(team.rank));
        team.barrier();
      }
    });
  }

 private:
  static constexpr int64_t at_once = 128;  // columns or rows that stay in cache from window to window

  void multiply(int64_t window, const T* product, Range others, T* before) const {
    const Range rows = s_.rows(window);
    const int64_t size = rows.count, count = others.count;
    const T zero = 0, one = 1;
    if (s_.left) {
      T* const part = a_ + rows.first + others.first * lda_;
      kernel::lacpy("A", &size, &count, part, &lda_, before, &size);
      kernel::gemm("T", "N", &size, &count, &size, &one, product, &size, before, &size, &zero, part, &lda_);
    } else {
      T* const part = a_ + others.first + rows.first * lda_;
      kernel::lacpy("A", &count, &size, part, &lda_, before, &count);
      kernel::gemm("N", "N", &count, &size, &size, &one, before, &count, product, &size, &zero, part, &lda_);
    }
  }
  T* product(int64_t rank) const { return memory_.data() + rank * area_; }
  T* copy(int64_t rank) const { return memory_.data() + threads_ * area_ + rank * copy_; }

  const Sweeps<T> s_;
  const int64_t others_;
  T* const a_;
  const int64_t lda_;
  const int threads_;
  const int64_t area_, copy_;
  const WorkArray<T> memory_;
  const WorkArray<Range> filled_;
};

template <class T>
void lasr3(ozr_letter side, ozr_letter pivot, ozr_letter direct, ozr_in m, ozr_in n, ozr_in k, const T* cs, ozr_in ldcs,
           T* a, ozr_in lda, T* work, const void* aux1, const void* aux2) {
  const bool left = is(side, 'L'), forward = is(direct, 'F');
  const int64_t length = left ? *m : *n, others = left ? *n : *m;
  if (length <= 1) return;
  const char* const user = left ? "BDSQR" : "STEQR";
  const bool chains = is(pivot, 'V') && (forward || is(direct, 'B'));
  const int threads =
      chains && *k > 0 && tuning<T>(query::crossover, user, " ", 1) < others ? ozr_serv_get_max_threads() : 1;
  if (threads <= 1) return kernel::lasr3(side, pivot, direct, m, n, k, cs, ldcs, a, lda, work, aux1, aux2);

  const Sweeps<T> sweeps{left ? "L" : "R", direct, left, forward, length, *k, cs, *ldcs};
  if (*k >= sweeps_worth_products && others > tuning<T>(query::crossover, user, " ", 3))
    if (const ProductRoad<T> road(sweeps, others, a, *lda, threads); road) {
      OZR_ROAD("lapack.lasr3_products");
      return road.run();
    }
  OZR_ROAD("lapack.lasr3");
  run_team(threads, [&](Team team) {
    const Range mine = block_split(others, team.size, team.rank);
    constexpr int64_t in_cache = 64;
    const int64_t width = left ? in_cache : mine.count;
    for (int64_t i = mine.first; i < mine.end(); i += width)
      rotate(sweeps, std::min(width, mine.end() - i), a + i * (left ? *lda : 1), *lda);
  });
}

}  // namespace

// Both names have the same convention for a rotation.
#define EXPORT_AS(name, T) OZR_EXPORT(void, ozr_lapack_##name, lasr3<T>, OZR_LASR3_TYPES(T))
#define EXPORT(p, T) EXPORT_AS(p##lasr3, T) EXPORT_AS(p##lasr3_csd, T)
OZR_FOR_REAL(EXPORT)

}  // namespace ozr::lapack
