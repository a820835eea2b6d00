// Singular values and vectors of general matrices, ?gesvd: reduction to bidiagonal form, Q and P, and the iteration on
// the bidiagonal matrix, whose rotations each thread applies to rows of U and columns of V of its own. Each step is a
// call of the entry, which runs on all threads.
#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "common/builds.h"
#include "common/splits.h"
#include "common/team.h"
#include "common/work.h"
#include "core/lapack/kernels.h"
#include "core/lapack/tuning.h"
#include "core/service/call_report.h"

namespace {

using namespace ozr;

template <class T>
struct SingularValueProblem {
  using R = real_t<T>;

  ozr_letter jobu, jobvt;
  ozr_in m, n;
  T* a;
  ozr_in lda;
  R* s;
  T* u;
  ozr_in ldu;
  T* vt;
  ozr_in ldvt;
  T* work;
  ozr_in lwork;
  R* rwork;  // complex matrices only
  int64_t* info;

  int64_t order() const { return std::min(*m, *n); }
  // Columns of U and rows of V^H: none, all of them, or as many as there are singular values.
  static int64_t vectors(ozr_letter job, int64_t all, int64_t few) {
    return (*job | 32) == 'n' ? 0 : (*job | 32) == 'a' ? all : few;
  }
  int64_t columns_of_u() const { return vectors(jobu, *m, order()); }
  int64_t rows_of_vt() const { return vectors(jobvt, *n, order()); }

  // The published driver answers questions, reports wrong arguments, and does small matrices, vectors that overwrite A,
  // and long matrices, which it first reduces to square ones.
  void published() const {
    if constexpr (is_complex<T>)
      kernel::gesvd(jobu, jobvt, m, n, a, lda, s, u, ldu, vt, ldvt, work, lwork, rwork, info);
    else kernel::gesvd(jobu, jobvt, m, n, a, lda, s, u, ldu, vt, ldvt, work, lwork, info);
  }

  bool suits() const {
    const int64_t query = query::crossover, none = -1, longer = std::max(*m, *n), k = order();
    if (k < 2 || k <= ozr_lapack_ilaenv(&query, "DGEBRD", " ", m, n, &none, &none, 6, 1) || 5 * longer > 8 * k)
      return false;
    const auto known = [](ozr_letter job) { return (*job | 32) == 'n' || (*job | 32) == 'a' || (*job | 32) == 's'; };
    return known(jobu) && known(jobvt) && *lda >= *m && *lwork >= (is_complex<T> ? 2 : 3) * k + longer &&
           *ldu >= (columns_of_u() ? *m : 1) && *ldvt >= std::max<int64_t>(rows_of_vt(), 1);
  }

  // The factor that takes very large and very small elements to where their squares are safe.
  static std::optional<R> scale(R largest) {
    const R smallest = std::sqrt(std::numeric_limits<R>::min()) / std::numeric_limits<R>::epsilon();
    if (largest > 0 && largest < smallest) return smallest / largest;
    if (largest > 1 / smallest) return 1 / smallest / largest;
    return {};
  }

  // Q of the reduction into U, P^H into V^H. The shorter side's reflectors begin one row or column further on.
  void form_q(const T* tau, T* rest, ozr_in left) const {
    const int64_t k = order(), columns = columns_of_u(), inner = k - 1;
    int64_t ignored;
    if (*m >= *n) {
      entry::lacpy("L", m, n, a, lda, u, ldu);
      return entry::orgqr(m, &columns, &k, u, ldu, tau, rest, left, &ignored);
    }
    T* const from_second = border(u, *ldu, k);
    entry::lacpy("L", &inner, &inner, a + 1, lda, from_second, ldu);
    entry::orgqr(&inner, &inner, &inner, from_second, ldu, tau, rest, left, &ignored);
  }
  void form_p(const T* tau, T* rest, ozr_in left) const {
    const int64_t k = order(), rows = rows_of_vt(), inner = k - 1;
    int64_t ignored;
    if (*m < *n) {
      entry::lacpy("U", m, n, a, lda, vt, ldvt);
      return entry::orglq(&rows, n, &k, vt, ldvt, tau, rest, left, &ignored);
    }
    T* const from_second = border(vt, *ldvt, k);
    entry::lacpy("U", &inner, &inner, a + *lda, lda, from_second, ldvt);
    entry::orglq(&inner, &inner, &inner, from_second, ldvt, tau, rest, left, &ignored);
  }
  // First row and column as those of the identity; gives the rest.
  static T* border(T* x, int64_t ld, int64_t order) {
    for (int64_t i = 1; i < order; ++i) x[i] = x[i * ld] = 0;
    x[0] = 1;
    return x + 1 + ld;
  }

  // The rotations depend on the bidiagonal matrix alone, so each thread finds all of them.
  void iterate(R* e) const {
    const int64_t k = order(), rows = columns_of_u() ? *m : 0, columns = rows_of_vt() ? *n : 0, each = 6 * k;
    const int64_t threads = rows + columns > 0 ? std::min<int64_t>(ozr_serv_get_max_threads(), k) : 1;
    const char* const uplo = *m >= *n ? "U" : "L";
    const WorkArray<R> copies(threads * each);
    const int64_t none = 0, one = 1;
    if (!copies) {  // e begins the work memory, and the reflectors behind it are used up
      T* const nothing = nullptr;
      return kernel::bdsqr(uplo, &k, &columns, &rows, &none, s, e, vt, ldvt, u, ldu, nothing, &one, e + k, info);
    }
    run_team(threads, [&](Team team) {
      const Range of_u = block_split(rows, team.size, team.rank), of_v = block_split(columns, team.size, team.rank);
      R* const d = copies.data() + team.rank * each;
      std::copy_n(s, k, d);
      std::copy_n(e, k - 1, d + k);
      T unused;
      int64_t own;
      kernel::bdsqr(uplo, &k, &of_v.count, &of_u.count, &none, d, d + k, vt + of_v.first * *ldvt, ldvt, u + of_u.first,
                    ldu, &unused, &one, d + 2 * k, &own);
      if (team.master()) *info = own;
    });
    std::copy_n(copies.data(), k, s);
    std::copy_n(copies.data() + k, k - 1, e);
  }

  void solve(R largest) const {
    const int64_t k = order(), zero = 0, one_column = 1;
    const R one = 1;
    int64_t ignored;
    const auto factor = scale(largest);
    if (factor) entry::lascl("G", &zero, &zero, &one, &*factor, m, n, a, lda, &ignored);

    R* e;
    T* tauq;
    if constexpr (is_complex<T>) e = rwork, tauq = work;
    else e = work, tauq = work + k;
    T *const taup = tauq + k, *const rest = taup + k;
    const int64_t left = *lwork - (rest - work);
    entry::gebrd(m, n, a, lda, s, e, tauq, taup, rest, &left, &ignored);
    if (columns_of_u()) form_q(tauq, rest, &left);
    if (rows_of_vt()) form_p(taup, rest, &left);
    iterate(e);
    if (factor) entry::lascl("G", &zero, &zero, &*factor, &one, &k, &one_column, s, &k, &ignored);
    // What did not converge is handed out behind the work size.
    if constexpr (!is_complex<T>)
      if (*info > 0) std::copy_backward(e, e + k - 1, work + k);
  }

  void run() const {
    const R largest = suits() ? entry::lange("M", m, n, a, lda, s) : std::numeric_limits<R>::infinity();
    if (!std::isfinite(largest)) return published();
    solve(largest);
    const int64_t ask = -1, result = *info;  // the work size belongs to the results
    SingularValueProblem question = *this;
    question.lwork = &ask;
    question.published();
    *info = result;
  }
};

}  // namespace

#define EXPORT_REAL(p, T)                                                                                        \
  extern "C" OZR_API void ozr_lapack_##p##gesvd(ozr_letter jobu, ozr_letter jobvt, ozr_in m, ozr_in n, T* a,     \
                                                ozr_in lda, T* s, T* u, ozr_in ldu, T* vt, ozr_in ldvt, T* work, \
                                                ozr_in lwork, int64_t* info) {                                   \
    const core::CallReport report("ozr_lapack_" #p "gesvd");                                                     \
    SingularValueProblem<T>{jobu, jobvt, m, n, a, lda, s, u, ldu, vt, ldvt, work, lwork, nullptr, info}.run();   \
  }
OZR_FOR_REAL(EXPORT_REAL)

#define EXPORT_COMPLEX(p, T)                                                                                    \
  extern "C" OZR_API void ozr_lapack_##p##gesvd(ozr_letter jobu, ozr_letter jobvt, ozr_in m, ozr_in n, T* a,    \
                                                ozr_in lda, real_t<T>* s, T* u, ozr_in ldu, T* vt, ozr_in ldvt, \
                                                T* work, ozr_in lwork, real_t<T>* rwork, int64_t* info) {       \
    const core::CallReport report("ozr_lapack_" #p "gesvd");                                                    \
    SingularValueProblem<T>{jobu, jobvt, m, n, a, lda, s, u, ldu, vt, ldvt, work, lwork, rwork, info}.run();    \
  }
OZR_FOR_COMPLEX(EXPORT_COMPLEX)
