// The solver's product, its diagonal solve, and the steps of conjugate gradients squared.
#include "common/hot_team.h"
#include "common/road.h"
#include "common/splits.h"
#include "core/solver/iterative/cgs_loop.h"
#include "core/solver/method.h"
#include "ozr/spblas.h"

namespace ozr::solver::iterative {
namespace {

using namespace threaded;

// Counts from 0 while it lives: the classic entries take blocks by rows only with that base.
template <class I>
class ZeroBased {
 public:
  // The count has to be read while ia still counts from 1, and it is kept because the destructor
  // needs the same number. With n = 2, ia = {1, 3, 4} gives 3 entries and becomes {0, 2, 3}. The
  // caller's own arrays are changed, so nobody else may read them during the product.
  ZeroBased(int64_t n, I* ia, I* ja) : n_(n), count_(ia[n] - 1), ia_(ia), ja_(ja) { shift(-1); }
  ~ZeroBased() { shift(1); }

 private:
  void shift(I by) {
    for (int64_t i = 0; i <= n_; ++i) ia_[i] += by;
    for (int64_t p = 0; p < count_; ++p) ja_[p] += by;
  }
  int64_t n_, count_;
  I *ia_, *ja_;
};

template <class I, class T>
void product(const ProductArguments<I, T>& a) {
  const bool zero_based = *a.block_size > 1 && *a.blocks_by_rows == 1;
  const auto [op, kind] = ProductLetters::of<T>(*a.type, static_cast<Op>(*a.transpose), zero_based ? 0 : 1);
  const T one = 1, zero = 0;
  const I ld = *a.n * *a.block_size;
  // A positive control[2] sends even a single vector through the entries for many, except with
  // blocks by rows.
  const bool one_vector = *a.nrhs == 1 && a.control[2] <= 0;

  if (*a.block_size == 1) {
    if (one_vector) entry::csrmv(&op, a.n, a.n, &one, kind, a.values, a.ja, a.ia, a.ia + 1, a.x, &zero, a.y);
    else entry::csrmm(&op, a.n, a.nrhs, a.n, &one, kind, a.values, a.ja, a.ia, a.ia + 1, a.x, &ld, &zero, a.y, &ld);
    return;
  }
  const auto vector_by_vector = [&] {
    for (int64_t j = 0; j < *a.nrhs; ++j)
      entry::bsrmv(&op, a.n, a.n, a.block_size, &one, kind, a.values, a.ja, a.ia, a.ia + 1, a.x + j * ld, &zero,
                   a.y + j * ld);
  };
  if (zero_based) {
    // It needs a name to live until the end of this branch; a temporary would shift the indices
    // back before the products run.
    const ZeroBased<I> shifted(*a.n, a.ia, a.ja);
    vector_by_vector();
  } else if (one_vector) {
    vector_by_vector();
  } else {
    entry::bsrmm(&op, a.n, a.nrhs, a.n, a.block_size, &one, kind, a.values, a.ja, a.ia, a.ia + 1, a.x, &ld, &zero, a.y,
                 &ld);
  }
}

template <class Arguments>
void divide(const Arguments& a) {
  using T = std::remove_pointer_t<decltype(a.x)>;
  // `checked` is the index of the first zero on the diagonal, or n without one. With n = 5 and a
  // zero at index 2 the error becomes -3, its place counted from 1, and the signs are counted only
  // for the two elements before it.
  const int64_t n = *a.n, checked = std::find(a.diagonal, a.diagonal + n, T(0)) - a.diagonal;
  bool conjugated = false;
  if constexpr (is_complex<T>) {
    conjugated = *a.conjugated == 1;
  } else {
    *a.positive = std::count_if(a.diagonal, a.diagonal + checked, [](T d) { return d > 0; });
    *a.not_positive = checked - *a.positive;
  }
  *a.error = checked < n ? -(checked + 1) : 0;
  // A call may want only the check and the counts; x and b stay as they are then, as they do after
  // a zero.
  if (checked < n || *a.divide != 1) return;
  OZR_ROAD("solver.diagonal");
  run_hot_team(*a.threads, [&](Team team) {
    const Range mine = even_cuts(n, team.size, team.rank);
    for (int64_t j = 0; j < *a.nrhs; ++j)
      for (int64_t i = mine.first; i < mine.end(); ++i)
        a.x[i + j * n] = a.b[i + j * n] / (conjugated ? conjugate(a.diagonal[i]) : a.diagonal[i]);
  });
  if (*a.copy_back == 1) std::copy_n(a.x, n * *a.nrhs, a.b);
}

// Beyond these the recurrences have broken down.
constexpr double largest_ratio = 1e15, least_beta = 1e-45, least_alpha = 1e-10;

template <class I, class T>
T with_shadow(const CgsStepArguments<I, T>& a, const T* x, int64_t column) {
  // The sum is kept in double precision whatever T is and rounded once at the end. One thread adds
  // in index order, so the result doesn't depend on the team.
  std::conditional_t<is_complex<T>, cdouble, double> sum = 0;
  for (int64_t i = column * *a.n; i < (column + 1) * *a.n; ++i) sum += x[i] * conjugate(a.shadow[i]);
  return static_cast<T>(sum);
}

template <class I, class T, class Body>
void for_rows(const CgsStepArguments<I, T>& a, int64_t column, Body body) {
  // The body gets an index into the whole array, not a row: row 7 of column 2 is 207 with n = 100.
  // Each index goes to one thread, so a body may write freely at its own index.
  run_team(*a.threads, [&](Team team) {
    const Range mine = block_split(*a.n, team.size, team.rank);
    for (int64_t i = mine.first; i < mine.end(); ++i) body(column * *a.n + i);
  });
}

template <class I, class T>
void cgs_begin(const CgsStepArguments<I, T>& a) {
  OZR_ROAD("solver.cgs");
  *a.pass = *a.status = 0;
  std::fill_n(a.q, int64_t{*a.n} * *a.nrhs, T(0));
  std::fill_n(a.p, int64_t{*a.n} * *a.nrhs, T(0));
  for (int64_t j = 0; j < *a.nrhs; ++j) a.scalars[j * cgs::scalar_count + cgs::rho_previous] = 1;
}

template <class I, class T>
int new_directions(const CgsStepArguments<I, T>& a) {
  using namespace cgs;
  for (int64_t j = 0; j < *a.nrhs; ++j) a.scalars[j * scalar_count + rho] = with_shadow(a, a.r, j);
  if (*a.pass == 1) std::copy_n(a.r, int64_t{*a.n} * *a.nrhs, a.p);
  for (int64_t j = 0; j < *a.nrhs; ++j) {
    T* const s = a.scalars + j * scalar_count;
    if (*a.pass == 1) {
      // q is still 0 in the first pass, so this value has no effect on u = r + beta q in
      // new_iterates().
      s[beta] = s[rho];
      continue;
    }
    // Comparing by a product also catches a previous rho of 0 when rho is not 0, before the
    // division below.
    if (std::abs(s[rho]) > largest_ratio * std::abs(s[rho_previous])) return rho_exploded;
    const T b = s[beta] = s[rho] / s[rho_previous];
    if (std::abs(b) < least_beta) return beta_vanished;
    // This is p = u + b (q + b p) with u = r + b q put in, so u needs no array; new_iterates()
    // forms it again from the same r and q.
    for_rows(a, j, [&](int64_t i) { a.p[i] = a.r[i] + b * (a.q[i] + a.q[i] + b * a.p[i]); });
  }
  return running;
}

template <class I, class T>
int new_iterates(const CgsStepArguments<I, T>& a) {
  using namespace cgs;
  for (int64_t j = 0; j < *a.nrhs; ++j) {
    T* const s = a.scalars + j * scalar_count;
    s[sigma] = with_shadow(a, a.v, j);
    // Stops before the division when rho / sigma would exceed the largest ratio. The columns
    // before this one have been advanced by then, so a status other than running has to end the
    // iteration.
    if (*a.pass >= 2 && std::abs(s[rho]) > largest_ratio * std::abs(s[sigma])) return sigma_vanished;
    const T step = s[alpha] = s[rho] / s[sigma], b = s[beta];
    if (*a.pass >= 2 && std::abs(step) < least_alpha) return alpha_vanished;
    // Kept for the beta of the next pass, so it may only change once this column has passed its
    // tests.
    s[rho_previous] = s[rho];
    for_rows(a, j, [&](int64_t i) {
      const T u = a.r[i] + b * a.q[i];
      a.q[i] = u - step * a.v[i];
      // The new q above needs the old v, so v is overwritten only now. It then holds the change of
      // x, while r is only read here.
      a.v[i] = step * (u + a.q[i]);
      a.x[i] += a.v[i];
    });
    s[beta_last] = b;
    s[alpha_last] = step;
  }
  return running;
}

template <class I, class T>
void cgs_before_product(const CgsStepArguments<I, T>& a) {
  // Counted before the directions are made, because both steps know the first pass by the number
  // 1.
  ++*a.pass;
  *a.status = new_directions(a);
}

template <class I, class T>
void cgs_after_product(const CgsStepArguments<I, T>& a) {
  *a.status = new_iterates(a);
}

template <class I, class T>
void cgs_iterate(const CgsArguments<I, T>& a) {
  cgs::loop(a, cgs_begin<I, T>, cgs_before_product<I, T>, cgs_after_product<I, T>);
}

}  // namespace

#define EXPORT_ONE(result, name, body, ...) OZR_EXPORT_DRIVER(result, name, iterative::body, __VA_ARGS__)
#define EXPORT(b, I, R) OZR_QBX_ITERATIVE_DRIVERS(EXPORT_ONE, b, I, R)
OZR_FOR_SOLVER(EXPORT)

}  // namespace ozr::solver::iterative
