// ormqr, ormql, ormlq, ormrq (unm.. for complex elements): Q or its adjoint times a matrix C, from either side.
// The threads share out the triangular factors of all blocks; then each applies every block to columns of C of its
// own, or to rows if Q stands on the right. If Q is long beside C, they share out its elements instead, and if it is
// small, they multiply by Q itself.
#include "core/service/data_rates.h"
#include "lapack/orthogonal/by_elements.h"

namespace ozr::lapack {
namespace {

constexpr int64_t piece = 256;  // columns or rows of C that stay in the cache while all blocks pass

// Reflectors in a block. Its triangular factor costs more with every one of them, which few columns don't repay.
template <class T>
int64_t block_width(int64_t k, int64_t others) {
  return std::min(tuning<T>(query::block_size, "LARFB", " ", k), std::max<int64_t>(16, others / 64 * 8));
}

template <class T>
struct ByColumns {
  Application<T> by;

  int64_t work_size(int64_t threads) const { return by.factors_size() + threads * piece * by.q.width; }

  void run(int64_t threads, T* work) const {
    std::atomic<int64_t> next{0};
    run_team(threads, [&](Team team) {
      for (int64_t b; (b = next.fetch_add(1, std::memory_order_relaxed)) < by.q.blocks();) by.q.form_factor(b, work);
      team.barrier();
      T* const scratch = work + by.factors_size() + team.rank * piece * by.q.width;
      const Range mine = by.part(team);
      for (int64_t i = mine.first; i < mine.end(); i += piece)
        for (int64_t step = 0; step < by.q.blocks(); ++step)
          apply(by.block_at(step), {i, std::min(piece, mine.end() - i)}, work, scratch);
    });
  }

 private:
  void apply(int64_t b, Range part, const T* factors, T* scratch) const {
    // On the left, the kernel takes a shorter way if its block has no gaps. On the right these are the fastest, as
    // measured.
    constexpr int64_t apart = std::is_same_v<T, cfloat> ? piece : 64;
    const int64_t ld = by.left ? part.count : (part.count + apart - 1) / apart * apart;
    const auto r = by.q.block(b);
    const Range rows = by.left ? r.rows : part, columns = by.left ? part : r.rows;
    kernel::larfb(by.left ? "L" : "R", by.factor_op(), by.q.direct(), by.q.storev(), &rows.count, &columns.count,
                  &r.count, r.v, &by.q.lda, factors + b * by.q.width * by.q.width, &by.q.width,
                  by.c + rows.first + columns.first * by.ldc, &by.ldc, scratch, &ld);
  }
};

// The same with Q itself: one product instead of five.
template <class T>
struct SmallQ {
  Application<T> by;

  int64_t square() const { return by.q.order * by.q.order; }
  ByColumns<T> on_unit(T* q) const { return {{by.q, true, by.adjoint, by.q.order, by.q.order, q, by.q.order}}; }
  int64_t work_size(int64_t threads) const {
    return square() + std::max(on_unit(nullptr).work_size(1), threads * piece * by.q.order);
  }

  void run(int64_t threads, T* q) const {
    const int64_t n = by.q.order;
    T* const scratch = q + square();
    std::fill(q, scratch, T(0));
    for (int64_t i = 0; i < n; ++i) q[i * (n + 1)] = T(1);
    on_unit(q).run(1, scratch);
    run_team(threads, [&](Team team) {
      T* const copy = scratch + team.rank * piece * n;
      const Range mine = by.part(team);
      for (int64_t i = mine.first, count; i < mine.end(); i += count) {
        count = std::min(piece, mine.end() - i);
        const int64_t rows = by.left ? n : count, columns = by.left ? count : n;
        T* const c = by.c + i * (by.left ? by.ldc : 1);
        for (int64_t j = 0; j < columns; ++j) std::copy_n(c + j * by.ldc, rows, copy + j * rows);
        const T *const first = by.left ? q : copy, *const second = by.left ? copy : q;
        serial::gemm('N', 'N', rows, columns, n, T(1), first, rows, second, n, T(0), c, by.ldc);
      }
    });
  }
};

// One thread forms it, which many columns or rows of C repay.
bool worth_forming(bool left, int64_t order, int64_t k, int64_t others) {
  return order <= 128 && order <= 2 * k && 6 * others >= order * order && order * others >= (left ? 500 : 1000);
}

// Whether threads should share out the elements of the reflectors. Many columns of C can be shared out as well.
template <class T>
bool is_long(bool left, int64_t order, int64_t k, int64_t others) {
  if (!left || others <= 4) return order >= 1000 && others * k <= 150 * order;
  return order >= std::max<int64_t>(16'000 / sizeof(T), 10 * k) && others * k <= 10 * order;
}

enum class Way { one_by_one, by_columns, by_elements, small };
struct Plan {
  Way way;
  int64_t threads, width;  // of a block
};

template <class T>
Plan plan(Factorization kind, bool left, int64_t order, int64_t k, int64_t others) {
  const double elements = (order - k / 2.0) * k, rate = !is_complex<T> ? 80'000 : left ? 110'000 : 75'000;
  const bool long_enough = is_long<T>(left, order, k, others);
  const int64_t width = std::min(k, block_width<T>(k, others));
  const double product = microseconds_for<T>(elements * (12 + 4 * others), rate);
  const double factors = microseconds_for<T>(elements * (width + 24), rate) + static_cast<double>(k / width);
  const double blocks = product + factors;
  // The triangular factors may cost more than so few columns or rows save.
  const double unblocked =
      microseconds_for<T>(elements * (5 + (left ? 13 : 7) * others), is_complex<T> ? 80'000 : 55'000);
  const bool with_gaps = kind.rowwise && order > 128;  // each reflector then passes through the whole cache
  const bool small = worth_forming(left, order, k, others);
  const bool one_by_one = !small && unblocked * (with_gaps ? 4 : 1) < blocks;
  const double alone = one_by_one ? unblocked : blocks;
  if (one_by_one && !long_enough && elements < 100'000) return {Way::one_by_one, 1, 1};

  const auto team_for = [&](core::TeamCost cost) {
    const int64_t threads = threads_for(blocks, cost);
    cost.late += (blocks - alone) / static_cast<double>(threads);
    return threads_for(alone, cost, threads);
  };
  if (!small && long_enough) {
    const int64_t wide = std::min(k, std::clamp<int64_t>(others, 16, 48));
    const double meetings = (others > 8 ? 2.0 : 1.0) * ((k + wide - 1) / wide) + 1;
    const int64_t threads = team_for({.late = 5 * meetings, .regions = 1 + meetings});
    if (threads > 1) return {Way::by_elements, threads, wide};
  }

  double late = 8 + core::time_to_spread(elements * sizeof(T));
  const int64_t parts = parts_of<T>(left, others);
  if (parts < 8) late += product / parts - product / 8;
  // The kernels prepare the reflectors anew for each thread's rows.
  if (!left && parts > 1) late += 2.5e-3 * static_cast<double>(order * k);
  const int64_t threads = team_for({.late = late, .regions = 3});
  return {small ? Way::small : one_by_one && threads == 1 ? Way::one_by_one : Way::by_columns, threads, width};
}

template <class T>
void apply_q(Factorization kind, ozr_letter side, ozr_letter trans, ozr_in m, ozr_in n, ozr_in k, const T* a,
             ozr_in lda, const T* tau, T* c, ozr_in ldc, T* work, ozr_in lwork, int64_t* info) {
  const bool left = is(side, 'L'), adjoint = !is(trans, 'N'), query = *lwork == -1;
  const int64_t order = left ? *m : *n, others = left ? *n : *m;
  const std::string routine = std::string(is_complex<T> ? "UNM" : "ORM") + kind.name();
  *info = !left && !is(side, 'R')                                  ? -1
          : adjoint && !is(trans, is_complex<T> ? 'C' : 'T')       ? -2
          : *m < 0                                                 ? -3
          : *n < 0                                                 ? -4
          : *k < 0 || *k > order                                   ? -5
          : *lda < std::max<int64_t>(1, kind.rowwise ? *k : order) ? -7
          : *ldc < std::max<int64_t>(1, *m)                        ? -10
                                                                   : 0;
  if (rejected<T>(routine.c_str(), *info)) return;
  if (*m == 0 || *n == 0 || *k == 0) {
    work[0] = T(1);
    return;
  }

  const auto unblocked = [&] {
    const WorkArray<T> own(*lwork < others ? others : -1);  // any lwork will do
    if (*lwork < others && !own) *info = -12;
    else kind.apply_unblocked(side, trans, m, n, k, a, lda, tau, c, ldc, own ? own.data() : work, info);
  };
  const Plan best = plan<T>(kind, left, order, *k, others);
  if (best.way == Way::one_by_one) {
    if (!query) unblocked();
    work[0] = work_size<T>(others);
    return;
  }

  const Application<T> application{{kind, order, *k, a, *lda, tau, best.width}, left, adjoint, *m, *n, c, *ldc};
  int64_t needed = others;
  const auto apply = [&](auto way) {
    needed = std::max(needed, way.work_size(best.threads));
    if (query) return;
    const bool enough = *lwork >= needed;
    const WorkArray<T> own(enough ? -1 : needed);
    if (!enough && !own) return unblocked();
    OZR_ROAD("lapack.orthogonal.apply");
    way.run(best.threads, enough ? work : own.data());
  };
  if (best.way == Way::small) apply(SmallQ<T>{application});
  else if (best.way == Way::by_elements) apply(ByElements<T>{application});
  else apply(ByColumns<T>{application});
  work[0] = work_size<T>(needed);
}

}  // namespace

#define EXPORT(name, T, kind)                                                                                      \
  OZR_EXPORT(void, ozr_lapack_##name, ([](auto... a) { apply_q<T>(kind, a...); }), ozr_letter, ozr_letter, ozr_in, \
             ozr_in, ozr_in, const T*, ozr_in, const T*, T*, ozr_in, T*, ozr_in, int64_t*)
#define EXPORT_REAL(p, T) OZR_FOR_FACTORIZATIONS(EXPORT, p## or, m, T)
#define EXPORT_COMPLEX(p, T) OZR_FOR_FACTORIZATIONS(EXPORT, p##un, m, T)
OZR_FOR_REAL(EXPORT_REAL)
OZR_FOR_COMPLEX(EXPORT_COMPLEX)

}  // namespace ozr::lapack
