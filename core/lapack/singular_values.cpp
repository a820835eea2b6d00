// Singular values and vectors of general matrices, ?gesvd: a long matrix to its triangular factor, that to bidiagonal
// form, divide and conquer, and the reflectors of the reductions times what that gives. Each step is a call of the
// entry, which runs on all threads.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <optional>
#include <utility>

#include "common/builds.h"
#include "common/letters.h"
#include "common/splits.h"
#include "common/team.h"
#include "common/work.h"
#include "core/blas_guards/products.h"
#include "core/common/row_strides.h"
#include "core/lapack/kernels.h"
#include "core/lapack/published.h"
#include "core/lapack/threads.h"
#include "core/lapack/tuning.h"
#include "core/service/call_report.h"

extern "C" void sbdsdc_(...), dbdsdc_(...);

namespace {

using namespace ozr;

template <class T>
struct VectorsAt {
  T* x;
  int64_t ld;
};

// A real bidiagonal matrix. Its singular values come into d; what did not converge stays in e.
template <class R>
struct Bidiagonal {
  ozr_letter uplo;
  int64_t k;
  R *d, *e;
  bool left, right;  // the vectors that are wanted

  // The order from which divide and conquer finds vectors sooner than iterations do.
  static int64_t divided_from() {
    const int64_t query = query::crossover, none = -1;
    return ozr_lapack_ilaenv(&query, "DGESVD", " ", &none, &none, &none, &none, 6, 1);
  }

  static int64_t work_size(int64_t k) { return 3 * k * k + 8 * k; }

  int64_t values(R* work) const {
    const int64_t none = 0, one = 1;
    R* const nothing = nullptr;
    int64_t info;
    kernel::bdsqr(uplo, &k, &none, &none, &none, d, e, nothing, &one, nothing, &one, nothing, &one, work, &info);
    return info;
  }

  // Left vectors into columns of q, right ones into rows of p. Divide and conquer comes with the values that are asked
  // for alone, as small ones have more right digits than it gives them.
  int64_t solve(VectorsAt<R> q, VectorsAt<R> p, R* work, int64_t* iwork) const {
    if (k < divided_from()) return iterate(q, p, work);
    const Bidiagonal alone = copy(work), divided = copy(work + 2 * k);
    R* const rest = work + 4 * k;
    if (alone.values(rest) != 0 || alone.graded() || !divided.divide(q, p, rest, iwork)) return iterate(q, p, work);
    std::copy_n(alone.d, k, d);
    return 0;
  }

 private:
  Bidiagonal copy(R* to) const {
    std::copy_n(d, k, to);
    std::copy_n(e, k - 1, to + k);
    return {uplo, k, to, to + k, left, right};
  }

  // Divide and conquer finds vectors as exactly as the largest value allows. Values far below the rounding of a matrix
  // without full rank are meant to be there, and deserve exact vectors of their own.
  bool graded() const {
    const R noise = std::numeric_limits<R>::epsilon() * d[0] / (static_cast<R>(k) * static_cast<R>(k));
    return std::any_of(d, d + k, [=](R x) { return x > 0 && x < noise; });
  }

  bool divide(VectorsAt<R> q, VectorsAt<R> p, R* work, int64_t* iwork) const {
    R* const compact = nullptr;
    int64_t info;
    const core::ThreadedProducts threaded;
    core::call_lapack(std::is_same_v<R, float> ? &sbdsdc_ : &dbdsdc_, uplo, "I", &k, d, e, q.x, &q.ld, p.x, &p.ld,
                      compact, iwork, work, iwork, &info);
    return info == 0;
  }

  // The rotations depend on the matrix alone, so each thread finds all of them. They go to rows of q and columns of p.
  int64_t iterate(VectorsAt<R> q, VectorsAt<R> p, R* work) const {
    const R outside = 0, diagonal = 1;
    if (left) entry::laset("A", &k, &k, &outside, &diagonal, q.x, &q.ld);
    if (right) entry::laset("A", &k, &k, &outside, &diagonal, p.x, &p.ld);
    const int64_t each = 6 * k, most = std::max<int64_t>(k / 2, 1), none = 0, one = 1;
    int64_t info;
    const double order = static_cast<double>(k), to_find = 0.04 * order * order;
    run_team(lapack::threads_for(5e-4 * order * order * order, {.late = to_find}, most), [&](Team team) {
      const Range mine = block_split(k, team.size, team.rank);
      const Bidiagonal own = copy(work + team.rank * each);
      R* const nothing = nullptr;
      const int64_t columns = right ? mine.count : 0, rows = left ? mine.count : 0;
      int64_t result;
      kernel::bdsqr(uplo, &k, &columns, &rows, &none, own.d, own.e, p.x + mine.first * p.ld, &p.ld, q.x + mine.first,
                    &q.ld, nothing, &one, own.e + k, &result);
      if (team.master()) info = result;
    });
    std::copy_n(work, k, d);
    std::copy_n(work + k, k - 1, e);
    return info;
  }
};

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
  int64_t longer() const { return std::max(*m, *n); }
  bool is_long() const { return 5 * longer() > 8 * order(); }

  // Columns of U and rows of V^H: none, all of them, or as many as there are singular values.
  static int64_t vectors(ozr_letter job, int64_t all, int64_t few) {
    return is(job, 'n') ? 0 : is(job, 'a') ? all : few;
  }
  int64_t columns_of_u() const { return vectors(jobu, *m, order()); }
  int64_t rows_of_vt() const { return vectors(jobvt, *n, order()); }
  static bool overwrites(ozr_letter job) { return is(job, 'o'); }
  bool overwrites() const { return overwrites(jobu) || overwrites(jobvt); }

  // The published driver answers questions, reports wrong arguments, and does small matrices.
  void published() const {
    if constexpr (is_complex<T>)
      kernel::gesvd(jobu, jobvt, m, n, a, lda, s, u, ldu, vt, ldvt, work, lwork, rwork, info);
    else kernel::gesvd(jobu, jobvt, m, n, a, lda, s, u, ldu, vt, ldvt, work, lwork, info);
  }

  // As measured: the steps take less time than the published driver from 10 x 10, 40 x 5 or 250 x 2 elements.
  bool is_small() const {
    const int64_t side = Bidiagonal<R>::divided_from();
    return order() * order() * longer() < side * side;
  }
  // What the published driver asks for: little where only the triangular factor of a long matrix matters.
  int64_t least_work() const {
    const int64_t k = order(), longer_vectors = *m >= *n ? columns_of_u() : rows_of_vt();
    if (is_long() && longer_vectors == 0) return (is_complex<T> ? 3 : 5) * k;
    return (is_complex<T> ? 2 : 3) * k + longer();
  }
  bool suits() const {
    const auto known = [](ozr_letter job) { return std::strchr("naso", *job | 32) != nullptr; };
    return order() > 0 && !is_small() && known(jobu) && known(jobvt) && !(overwrites(jobu) && overwrites(jobvt)) &&
           *lda >= *m && *lwork >= least_work() && *ldu >= (columns_of_u() && !overwrites(jobu) ? *m : 1) &&
           *ldvt >= (overwrites(jobvt) ? 1 : std::max<int64_t>(rows_of_vt(), 1));
  }

  // The factor that takes very large and very small elements to where their squares are safe.
  static std::optional<R> scale(R largest) {
    const R smallest = std::sqrt(std::numeric_limits<R>::min()) / std::numeric_limits<R>::epsilon();
    if (largest > 0 && largest < smallest) return smallest / largest;
    if (largest > 1 / smallest) return 1 / smallest / largest;
    return {};
  }

  // The matrix becomes the identity with `part`, which may lie there already, in its first k rows and columns.
  static void embed(VectorsAt<R> part, int64_t k, int64_t rows, int64_t columns, VectorsAt<T> whole) {
    constexpr double bytes_a_microsecond = 20'000;
    const double alone = static_cast<double>(rows * columns) * sizeof(T) / bytes_a_microsecond;
    const bool there = static_cast<const void*>(part.x) == whole.x;
    run_team(lapack::threads_for(alone), [&](Team team) {
      const Range mine = block_split(columns, team.size, team.rank);
      for (int64_t j = mine.first; j < mine.end(); ++j) {
        T* const column = whole.x + j * whole.ld;
        const int64_t filled = j < k ? k : 0;
        if (!there) std::copy_n(part.x + j * part.ld, filled, column);
        std::fill(column + filled, column + rows, T(0));
        if (!filled && j < rows) column[j] = 1;
      }
    });
  }

  // What has become of A: reflectors around a bidiagonal matrix. A long matrix was first reduced to its triangular
  // factor, which lies elsewhere then, with reflectors for the longer side left in A.
  struct Reduced {
    T* x;
    int64_t rows, columns, ld;
    T *tau, *tauq, *taup;
    bool upper() const { return rows >= columns; }
  };

  // False if the program has stopped it.
  bool reduce(Reduced& form, R* e) const {
    const int64_t k = order();
    if (is_long()) {
      const bool tall = *m >= *n;
      if (tall) entry::geqrf(m, n, a, lda, form.tau, work, lwork, info);
      else entry::gelqf(m, n, a, lda, form.tau, work, lwork, info);
      if (*info != 0) return false;
      const T nothing = 0;
      entry::laset("A", &k, &k, &nothing, &nothing, form.x, &form.ld);
      entry::lacpy(tall ? "U" : "L", &k, &k, a, lda, form.x, &form.ld);
    }
    entry::gebrd(&form.rows, &form.columns, form.x, &form.ld, s, e, form.tauq, form.taup, work, lwork, info);
    return true;
  }

  // U, of the left vectors q of the bidiagonal matrix.
  void multiply_left(const Reduced& form, VectorsAt<R> q, VectorsAt<T> whole) const {
    const int64_t k = order(), all = columns_of_u(), some = is_long() ? k : all, below = k - 1;
    const auto& [b, rows, columns, ldb, tau, tauq, taup] = form;
    const auto& [x, ldx] = whole;
    int64_t ignored;
    embed(q, k, *m, all, whole);
    if (form.upper()) entry::ormqr("L", "N", &rows, &some, &k, b, &ldb, tauq, x, &ldx, work, lwork, &ignored);
    else entry::ormqr("L", "N", &below, &k, &below, b + 1, &ldb, tauq, x + 1, &ldx, work, lwork, &ignored);
    if (is_long() && *m > *n) entry::ormqr("L", "N", m, &all, &k, a, lda, tau, x, &ldx, work, lwork, &ignored);
  }

  // V^H, of the right vectors p of the bidiagonal matrix.
  void multiply_right(const Reduced& form, VectorsAt<R> p, VectorsAt<T> whole) const {
    const int64_t k = order(), all = rows_of_vt(), beside = k - 1;
    const auto& [b, rows, columns, ldb, tau, tauq, taup] = form;
    const auto& [x, ldx] = whole;
    int64_t ignored;
    embed(p, k, all, *n, whole);
    if (form.upper())
      entry::ormlq("R", "N", &k, &beside, &beside, b + ldb, &ldb, taup, x + ldx, &ldx, work, lwork, &ignored);
    else entry::ormlq("R", "N", &all, n, &k, b, &ldb, taup, x, &ldx, work, lwork, &ignored);
    if (is_long() && *n > *m) entry::ormlq("R", "N", &all, n, &k, a, lda, tau, x, &ldx, work, lwork, &ignored);
  }

  // False without memory: three to six matrices of the order of the shorter side, and one for vectors that replace A.
  bool solve(R largest) const {
    const int64_t k = order(), ld = core::spread_ld<T>(k), real_ld = core::spread_ld<R>(k);
    const bool vectors = columns_of_u() + rows_of_vt() > 0;
    const int64_t ld_aside = core::spread_ld<T>(overwrites(jobu) ? *m : k);
    const int64_t triangle = is_long() ? k * ld : 0;
    const int64_t replacing = overwrites() ? ld_aside * (overwrites(jobu) ? k : *n) : 0;
    const WorkArray<T> elements(triangle + replacing + 3 * k);
    if (!elements) return false;
    T *const aside = elements.data() + triangle, *const tau = aside + replacing;
    const VectorsAt<T> left = overwrites(jobu) ? VectorsAt<T>{aside, ld_aside} : VectorsAt<T>{u, *ldu};
    const VectorsAt<T> right = overwrites(jobvt) ? VectorsAt<T>{aside, ld_aside} : VectorsAt<T>{vt, *ldvt};

    // Vectors of the bidiagonal matrix can lie where those of A will, if these are real and wanted.
    const auto in_place = [](int64_t wanted, VectorsAt<T> whole) {
      return !is_complex<T> && wanted && !core::rows_collide<T>(whole.ld);
    };
    const bool q_in_place = in_place(columns_of_u(), left), p_in_place = in_place(rows_of_vt(), right);
    const int64_t beside = vectors ? (!q_in_place + !p_in_place) * k * real_ld : 0;
    const WorkArray<R> reals(beside + k + (vectors ? Bidiagonal<R>::work_size(k) : 4 * k));
    const WorkArray<int64_t> integers(8 * k);
    if (!reals || !integers) return false;
    auto place = [&, next = reals.data()](bool there, VectorsAt<T> whole) mutable {
      if constexpr (!is_complex<T>)
        if (there) return whole;
      return VectorsAt<R>{std::exchange(next, next + k * real_ld), real_ld};
    };
    const VectorsAt<R> q = place(q_in_place, left), p = place(p_in_place, right);
    R *const e = reals.data() + beside, *const rest = e + k;

    const int64_t zero = 0, one_column = 1;
    const R one = 1;
    int64_t ignored;
    const auto factor = scale(largest);
    if (factor) entry::lascl("G", &zero, &zero, &one, &*factor, m, n, a, lda, &ignored);
    Reduced form{a, *m, *n, *lda, tau, tau + k, tau + 2 * k};
    if (is_long()) form.x = elements.data(), form.rows = form.columns = k, form.ld = ld;
    if (!reduce(form, e)) return true;
    const Bidiagonal<R> bidiagonal{form.upper() ? "U" : "L", k, s, e, columns_of_u() > 0, rows_of_vt() > 0};
    *info = vectors ? bidiagonal.solve(q, p, rest, integers.data()) : bidiagonal.values(rest);
    if (columns_of_u()) multiply_left(form, q, left);
    if (rows_of_vt()) multiply_right(form, p, right);
    if (overwrites(jobu)) entry::lacpy("A", m, &k, aside, &ld_aside, a, lda);
    if (overwrites(jobvt)) entry::lacpy("A", &k, n, aside, &ld_aside, a, lda);
    if (factor) entry::lascl("G", &zero, &zero, &*factor, &one, &k, &one_column, s, &k, &ignored);
    // What did not converge is handed out behind the work size.
    if (*info > 0) {
      if constexpr (is_complex<T>) std::copy_n(e, k - 1, rwork);
      else std::copy_n(e, k - 1, work + 1);
    }
    return true;
  }

  void run() const {
    const R largest = suits() ? entry::lange("M", m, n, a, lda, s) : std::numeric_limits<R>::infinity();
    if (!std::isfinite(largest) || !solve(largest)) return published();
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
