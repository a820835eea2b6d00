// ormqr, ormql, ormlq, ormrq (unm.. for complex elements): Q or its adjoint times a matrix C, from either side.
// The threads share out the triangular factors of all blocks; then each applies every block to columns of C of its
// own, or to rows if Q stands on the right. If Q is small beside C, they multiply by Q itself.
#include "lapack/orthogonal/few_vectors.h"

namespace ozr::lapack {
namespace {

constexpr int64_t smallest_blocked = 16;  // order from which reflectors are applied in blocks
constexpr int64_t piece = 256;            // columns or rows of C that stay in the cache while all blocks pass

// Reflectors in a block. Its triangular factor costs more with every one of them, which few columns don't repay.
template <class T>
int64_t block_width(int64_t k, int64_t others) {
  return std::min(tuning<T>(query::block_size, "LARFB", " ", k), std::max<int64_t>(16, others / 64 * 8));
}

template <class T, class Kind>
struct Application {
  FactoredQ<T, Kind> q;
  bool left, adjoint;
  int64_t m, n;
  T* c;
  int64_t ldc;

  int64_t others() const { return left ? n : m; }  // what the threads divide
  int64_t factors_size() const { return q.width * q.k; }
  int64_t work_size(int64_t threads) const { return factors_size() + threads * piece * q.width; }

  void run(int64_t threads, T* work) const {
    std::atomic<int64_t> next{0};
    run_team(threads, [&](Team team) {
      for (int64_t b; (b = next.fetch_add(1, std::memory_order_relaxed)) < q.blocks();) q.form_factor(b, work);
      team.barrier();
      T* const scratch = work + factors_size() + team.rank * piece * q.width;
      const Range mine = ceil_chunks(others(), team.size, team.rank);
      for (int64_t i = mine.first; i < mine.end(); i += piece)
        apply_all({i, std::min(piece, mine.end() - i)}, work, scratch);
    });
  }

 private:
  void apply_all(Range part, const T* factors, T* scratch) const {
    const bool ascending = (left == adjoint) == (Kind::backward == Kind::rowwise);
    for (int64_t b = 0; b < q.blocks(); ++b) apply(ascending ? b : q.blocks() - 1 - b, part, factors, scratch);
  }

  void apply(int64_t b, Range part, const T* factors, T* scratch) const {
    const auto r = q.block(b);
    const Range rows = left ? r.rows : part, columns = left ? part : r.rows;
    kernel::larfb(left ? "L" : "R", adjoint == Kind::rowwise ? "N" : "C", q.direct, q.storev, &rows.count,
                  &columns.count, &r.count, r.v, &q.lda, factors + b * q.width * q.width, &q.width,
                  c + rows.first + columns.first * ldc, &ldc, scratch, &piece);
  }
};

// The same with Q itself: one product instead of five.
template <class T, class Kind>
struct SmallQ {
  Application<T, Kind> by;

  int64_t order() const { return by.q.order; }
  FewVectors<T, Kind> vectors(T* to) const {
    return {order(), order(), by.q.k, by.q.a, by.q.lda, by.q.tau, to, order()};
  }
  int64_t work_size(int64_t threads) const {
    return order() * order() + std::max(vectors(nullptr).work_size(1), threads * piece * order());
  }

  void run(int64_t threads, T* work) const {
    T *const q = work, *const scratch = work + order() * order();
    vectors(q).run({}, scratch);
    run_team(threads, [&](Team team) {
      T* const copy = scratch + team.rank * piece * order();
      const Range mine = ceil_chunks(by.others(), team.size, team.rank);
      for (int64_t i = mine.first; i < mine.end(); i += piece) multiply(q, {i, std::min(piece, mine.end() - i)}, copy);
    });
  }

 private:
  void multiply(const T* q, Range part, T* copy) const {
    const int64_t n = order(), rows = by.left ? n : part.count, columns = by.left ? part.count : n;
    T* const c = by.c + part.first * (by.left ? by.ldc : 1);
    for (int64_t j = 0; j < columns; ++j) std::copy_n(c + j * by.ldc, rows, copy + j * rows);
    const char op = by.adjoint ? 'C' : 'N';
    if (by.left) serial::gemm(op, 'N', n, columns, n, T(1), q, n, copy, n, T(0), c, by.ldc);
    else serial::gemm('N', op, rows, n, n, T(1), copy, rows, q, n, T(0), c, by.ldc);
  }
};

// One thread forms it. From the right even plain loops go along columns, so a few of them are soon done.
bool worth_forming(bool left, int64_t order, int64_t k, int64_t others) {
  if (order > most_at_once || order > 2 * k || 6 * others < order * order) return false;
  return left ? others >= 2 * order && others * order >= 50 : others >= 4 * order && others * order >= 1000;
}

template <class T, class Kind>
void apply_q(ozr_letter side, ozr_letter trans, ozr_in m, ozr_in n, ozr_in k, const T* a, ozr_in lda, const T* tau,
             T* c, ozr_in ldc, T* work, ozr_in lwork, int64_t* info) {
  const bool left = is(side, 'L'), adjoint = !is(trans, 'N'), query = *lwork == -1;
  const int64_t order = left ? *m : *n, others = left ? *n : *m;
  const int64_t width = std::min(*k, block_width<T>(*k, others));
  // From the right, the kernels prepare the reflectors anew for each thread's rows.
  const double elements = 1.0 * order * *k, late = 8 + fetching<T>(elements) + (left ? 0 : 3e-3 * elements);
  const double alone = microseconds_for<T>(elements * (4.0 * others + width + 32), is_complex<T> ? 110'000 : 80'000);
  const int64_t lines = others * sizeof(T) / 64;  // of the cache, in each column of C
  const int64_t threads = threads_for(alone, {.late = late, .regions = 3}, left ? others : lines);
  // One column, as in least squares: the triangular factors would cost more than the product, and threads make up for
  // them only with many reflectors, as they share out nothing else.
  const bool one_by_one = left && others == 1 && !Kind::rowwise && (threads <= 4 || *k < 512);
  const bool small = worth_forming(left, order, *k, others);

  const std::string routine = std::string(is_complex<T> ? "UNM" : "ORM") + Kind::suffix;
  *info = !left && !is(side, 'R')                                   ? -1
          : adjoint && !is(trans, is_complex<T> ? 'C' : 'T')        ? -2
          : *m < 0                                                  ? -3
          : *n < 0                                                  ? -4
          : *k < 0 || *k > order                                    ? -5
          : *lda < std::max<int64_t>(1, Kind::rowwise ? *k : order) ? -7
          : *ldc < std::max<int64_t>(1, *m)                         ? -10
                                                                    : 0;
  if (rejected<T>(routine.c_str(), *info)) return;
  if (*m == 0 || *n == 0 || *k == 0) {
    work[0] = T(1);
    return;
  }

  const auto unblocked = [&] {
    const WorkArray<T> own(*lwork < others ? others : -1);  // any lwork will do
    if (*lwork < others && !own) *info = -12;
    else Kind::apply_unblocked(side, trans, m, n, k, a, lda, tau, c, ldc, own ? own.data() : work, info);
  };
  if (!small && (one_by_one || std::max({*m, *n, *k}) < smallest_blocked)) {
    if (!query) unblocked();
    work[0] = work_size<T>(others);
    return;
  }

  const Application<T, Kind> application{{order, *k, a, *lda, tau, width}, left, adjoint, *m, *n, c, *ldc};
  const SmallQ<T, Kind> itself{application};
  const int64_t needed = std::max(others, small ? itself.work_size(threads) : application.work_size(threads));
  if (!query) {
    const bool enough = *lwork >= needed;
    const WorkArray<T> own(enough ? -1 : needed);
    if (enough || own) {
      OZR_ROAD("lapack.orthogonal.apply");
      T* const memory = enough ? work : own.data();
      if (small) itself.run(threads, memory);
      else application.run(threads, memory);
    } else {
      unblocked();
    }
  }
  work[0] = work_size<T>(needed);
}

}  // namespace

#define EXPORT(name, T, Kind)                                                                                       \
  OZR_EXPORT(void, ozr_lapack_##name, (apply_q<T, Kind>), ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, \
             ozr_in, const T*, T*, ozr_in, T*, ozr_in, int64_t*)
#define EXPORT_REAL(p, T) OZR_FOR_FACTORIZATIONS(EXPORT, p## or, m, T)
#define EXPORT_COMPLEX(p, T) OZR_FOR_FACTORIZATIONS(EXPORT, p##un, m, T)
OZR_FOR_REAL(EXPORT_REAL)
OZR_FOR_COMPLEX(EXPORT_COMPLEX)

}  // namespace ozr::lapack
