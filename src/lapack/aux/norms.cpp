// lange, lansy, lanhe, lansp, lanhp, lantr: the largest element, the one, infinity and Frobenius norms; a NaN anywhere
// gives NaN.
//
// All loops work in double precision on squares or moduli of scaled elements. The scale is 1; only when that result
// has left the safe range is the norm formed again with a power of two that brings it back.
#include <array>
#include <bit>

#include "common/hot_team.h"
#include "core/blas/symmetric_columns.h"
#include "core/lapack/threads.h"
#include "lapack/support.h"

namespace ozr::lapack {
namespace {

constexpr int most_threads = 256;  // a partial result each, on the stack

enum class Norm { largest, columns, rows, frobenius, none };

Norm which(ozr_letter norm) {
  if (is(norm, 'M')) return Norm::largest;
  if (*norm == '1' || is(norm, 'O')) return Norm::columns;
  if (is(norm, 'I')) return Norm::rows;
  if (is(norm, 'F') || is(norm, 'E')) return Norm::frobenius;
  return Norm::none;
}

// ---- Loops over one column ----

template <class T>
double square(T x, double scale) {
  const double re = std::real(x) * scale;
  if constexpr (!is_complex<T>) return re * re;
  const double im = std::imag(x) * scale;
  return re * re + im * im;
}
template <class T>
double modulus(T x, double scale) {
  if constexpr (is_complex<T>) return std::sqrt(square(x, scale));
  else return std::abs(x) * scale;
}

// Numbers that are not negative compare like their bits, and NaN is above them all.
template <class T>
OZR_HOT double largest_square(const T* x, int64_t n, double scale) {
  int64_t most = 0;
  for (int64_t i = 0; i < n; ++i) {
    const int64_t bits = std::bit_cast<int64_t>(square(x[i], scale)) & INT64_MAX;
    most = bits > most ? bits : most;
  }
  return std::bit_cast<double>(most);
}

// Sums run in lanes, which the compiler may not make by itself.
constexpr int lanes = 16;
inline double total(const double (&part)[lanes]) {
  double sum = 0;
  for (double p : part) sum += p;
  return sum;
}
template <class T>
OZR_HOT double sum_of_squares(const T* x, int64_t n, double scale) {
  double part[lanes] = {};
  int64_t i = 0;
  for (; i + lanes <= n; i += lanes)
    for (int l = 0; l < lanes; ++l) part[l] += square(x[i + l], scale);
  for (; i < n; ++i) part[0] += square(x[i], scale);
  return total(part);
}
template <class T>
OZR_HOT double sum_of_moduli(const T* x, int64_t n, double scale) {
  double part[lanes] = {};
  int64_t i = 0;
  for (; i + lanes <= n; i += lanes)
    for (int l = 0; l < lanes; ++l) part[l] += modulus(x[i + l], scale);
  for (; i < n; ++i) part[0] += modulus(x[i], scale);
  return total(part);
}
template <class T>
OZR_HOT void add_moduli(const T* x, int64_t n, double scale, double* sums) {
  for (int64_t i = 0; i < n; ++i) sums[i] += modulus(x[i], scale);
}
// Both in one pass.
template <class T>
OZR_HOT double add_and_sum_moduli(const T* __restrict x, int64_t n, double scale, double* __restrict sums) {
  double part[lanes] = {};
  const auto add = [&](int64_t i, int l) {
    const double size = modulus(x[i + l], scale);
    part[l] += size;
    sums[i + l] += size;
  };
  int64_t i = 0;
  for (; i + lanes <= n; i += lanes)
    for (int l = 0; l < lanes; ++l) add(i, l);
  for (; i < n; ++i) add(i, 0);
  return total(part);
}

// ---- Frames ----

// The larger one; a NaN stays.
inline double larger(double a, double b) { return b > a || b != b ? b : a; }

// part(team) on every thread, merged in thread order so that equal calls give equal results.
template <class Part, class Merge>
[[gnu::always_inline]] inline double merged(int64_t threads, Part part, Merge merge) {
  std::array<double, most_threads> parts;
  const int ran =
      run_hot_team(std::min<int64_t>(threads, most_threads), [&](Team team) { parts[team.rank] = part(team); });
  double result = 0;
  for (int t = 0; t < ran; ++t) result = merge(result, parts[t]);
  return result;
}
inline double add(double a, double b) { return a + b; }

// The largest sum of a row, in double precision, as a float would lose the digits of a long row. add(group, rows, sums)
// adds what a group of the columns has in some rows. There are as many groups on any number of threads, so that the
// sums are the same. Each has sums of its own: strips of rows would lie in few sets of the cache.
template <class Add>
[[gnu::noinline]] double largest_row(int64_t rows, int64_t columns, int64_t threads, Add add) {
  constexpr int64_t few = 1024, columns_of_a_group = 32, most_groups = 8;
  const int groups = static_cast<int>(std::clamp<int64_t>(columns / columns_of_a_group, 1, most_groups));
  const auto add_group = [&](int group, Range strip, double* sums) {
    std::fill_n(sums, strip.count, 0);
    add(Team{group, groups}, strip, sums);
  };
  const auto largest = [](int64_t count, const double* sums) {
    double most = 0;
    for (int64_t i = 0; i < count; ++i) most = larger(most, sums[i]);
    return most;
  };
  // Threads would wait for each other's lines, and for those that the processor fetches beyond the end.
  constexpr int64_t gap = 64;
  const int64_t apart = rows / 8 * 8 + gap;
  const WorkArray<double> whole(threads == 1 ? -1 : apart * groups);
  if (!whole) {
    alignas(64) double sums[2 * few];
    double most = 0;
    for (Range strip{0, 0}; strip.end() < rows;) {
      strip = {strip.end(), std::min(few, rows - strip.end())};
      add_group(0, strip, sums);
      for (int g = 1; g < groups; ++g) {
        add_group(g, strip, sums + few);
        add_moduli(sums + few, strip.count, 1, sums);
      }
      most = larger(most, largest(strip.count, sums));
    }
    return most;
  }
  return merged(
      threads,
      [&](Team team) {
        for (int g = team.rank; g < groups; g += team.size) add_group(g, {0, rows}, whole.data() + g * apart);
        team.barrier();
        const Range own = block_split(rows, team.size, team.rank, 8);
        double* const sums = whole.data() + own.first;
        for (int g = 1; g < groups; ++g) add_moduli(sums + g * apart, own.count, 1, sums);
        return largest(own.count, sums);
      },
      larger);
}

// Runs norm(scale) with a scale that neither overflows nor loses small elements. Squares of floats need none.
template <class T, class Compute>
double in_safe_range(Compute norm) {
  if constexpr (std::is_same_v<real_t<T>, float>) return norm(1.0);
  constexpr double up = 0x1p600, down = 0x1p-600;
  const double plain = norm(1.0);
  if (plain == std::numeric_limits<double>::infinity()) return norm(down) / down;
  return plain < 0x1p-400 ? norm(up) / up : plain;
}

// For so many elements in n columns. As measured, the roots of complex moduli take most of the time.
template <class T>
int64_t norm_threads(Norm kind, int64_t elements, int64_t n) {
  constexpr int64_t serial_columns = 128;
  const bool moduli = kind == Norm::columns || kind == Norm::rows;
  const double elements_a_microsecond = !is_complex<T> ? 11'000 : moduli ? 3'600 : 5'800;
  // Threads that only read begin sooner than others. Sums of rows meet once more.
  return n < serial_columns ? 1
                            : threads_for(static_cast<double>(elements) / elements_a_microsecond,
                                          {.late = kind == Norm::rows ? 0 : -3.5});
}

template <class T>
struct General {
  Norm kind;
  int64_t m, n;
  const T* a;
  int64_t lda;
  int64_t threads;

  [[gnu::always_inline]] double operator()(double scale) const {  // or a tiny norm would take twice as long
    const auto over_columns = [&](auto column, auto merge) {
      return merged(
          threads,
          [&](Team team) {
            double result = 0;
            const Range r = block_split(n, team.size, team.rank);
            for (int64_t j = r.first; j < r.end(); ++j) result = merge(result, column(a + j * lda, m, scale));
            return result;
          },
          merge);
    };
    switch (kind) {
      case Norm::largest: return std::sqrt(over_columns(largest_square<T>, larger));
      case Norm::columns: return over_columns(sum_of_moduli<T>, larger);
      case Norm::frobenius: return std::sqrt(over_columns(sum_of_squares<T>, add));
      default: return rows(scale);
    }
  }

  [[gnu::noinline]] double rows(double scale) const {
    return largest_row(m, n, threads, [&](Team group, Range r, double* sums) {
      const Range own = block_split(n, group.size, group.rank);
      for (int64_t j = own.first; j < own.end(); ++j) add_moduli(a + j * lda + r.first, r.count, scale, sums);
    });
  }
};

template <class T, bool hermitian, class Columns>
struct Symmetric {
  Norm kind;
  bool upper;
  int64_t n;
  Columns columns;  // of a full or packed triangle
  int64_t threads;

  auto diagonal(int64_t j) const {  // a Hermitian one is real, whatever the imaginary part says
    if constexpr (hermitian) return std::real(columns(j)[j]);
    else return columns(j)[j];
  }
  const T* beside(int64_t j) const { return columns(j) + (upper ? 0 : j + 1); }  // column j without its diagonal
  int64_t height(int64_t j) const { return upper ? j : n - 1 - j; }

  [[gnu::always_inline]] double operator()(double scale) const {
    const auto over_columns = [&](auto column, double times, auto merge) {
      return merged(
          threads,
          [&](Team team) {
            double result = 0;
            on_triangle_columns(n, team, [&](int64_t j) {
              result = merge(result, times * column(beside(j), height(j), scale));
              result = merge(result, square(diagonal(j), scale));
            });
            return result;
          },
          merge);
    };
    switch (kind) {
      case Norm::largest: return std::sqrt(over_columns(largest_square<T>, 1, larger));
      case Norm::frobenius: return std::sqrt(over_columns(sum_of_squares<T>, 2, add));
      default: return sums(scale);
    }
  }

  // Each element counts in its row and, mirrored, in that of its column.
  [[gnu::noinline]] double sums(double scale) const {
    return largest_row(n, n, threads, [&](Team group, Range r, double* sums) {
      on_triangle_columns(n, group, [&](int64_t j) {
        const int64_t above = upper ? 0 : j + 1, first = std::max(r.first, above),
                      end = std::min(r.end(), above + height(j));
        const double part =
            first < end ? add_and_sum_moduli(columns(j) + first, end - first, scale, sums + first - r.first) : 0;
        if (j < r.first || j >= r.end()) return;
        const double column = end - first == height(j) ? part : sum_of_moduli(beside(j), height(j), scale);
        sums[j - r.first] += modulus(diagonal(j), scale) + column;
      });
    });
  }
};

template <class T>
real_t<T> lange(ozr_letter norm, ozr_in m, ozr_in n, const T* a, ozr_in lda, real_t<T>*) {
  if (*m <= 0 || *n <= 0 || which(norm) == Norm::none) return 0;
  return static_cast<real_t<T>>(
      in_safe_range<T>(General<T>{which(norm), *m, *n, a, *lda, norm_threads<T>(which(norm), *m * *n, *n)}));
}

template <class T, bool hermitian, class Columns>
real_t<T> norm_of_triangle(ozr_letter norm, bool upper, int64_t n, Columns columns) {
  if (n <= 0 || which(norm) == Norm::none) return 0;
  const Norm kind = which(norm);
  const bool sums = kind == Norm::columns || kind == Norm::rows;  // each element counts in two
  const int64_t threads = sums ? norm_threads<T>(Norm::rows, n * n, n) : norm_threads<T>(kind, n * n * 2 / 3, n);
  return static_cast<real_t<T>>(in_safe_range<T>(Symmetric<T, hermitian, Columns>{kind, upper, n, columns, threads}));
}
template <class T, bool hermitian>
real_t<T> lansy(ozr_letter norm, ozr_letter uplo, ozr_in n, const T* a, ozr_in lda, real_t<T>*) {
  return norm_of_triangle<T, hermitian>(norm, is(uplo, 'U'), *n, kernel::FullColumns<const T>{a, *lda});
}
template <class T, bool hermitian>
real_t<T> lansp(ozr_letter norm, ozr_letter uplo, ozr_in n, const T* ap, real_t<T>* work) {
  const bool upper = is(uplo, 'U');
  if constexpr (!is_complex<T>) {  // the published one takes less time for tiny matrices, but rounds the Frobenius norm
    const Norm kind = which(norm);
    if (kind != Norm::frobenius && *n <= (kind == Norm::largest ? 4 : 32))
      return kernel::lansp(norm, uplo, n, ap, work);
  }
  return norm_of_triangle<T, hermitian>(norm, upper, *n, kernel::PackedColumns<const T>{ap, *n, upper});
}

// Of an upper or lower trapezoid.
template <class T>
real_t<T> lantr(ozr_letter norm, ozr_letter uplo, ozr_letter diag, ozr_in m, ozr_in n, const T* a, ozr_in lda,
                real_t<T>* work) {
  constexpr int64_t few_elements = 1024;
  const Norm kind = which(norm);
  if (*m <= 0 || *n <= 0 || *m * *n < few_elements || kind == Norm::none)
    return kernel::lantr(norm, uplo, diag, m, n, a, lda, work);
  const bool upper = is(uplo, 'U'), ones = is(diag, 'U');
  const auto stored = [=, m = *m](Range rows, int64_t j) {  // of column j; none if negative
    const int64_t first = upper ? 0 : j + ones, end = upper ? j + 1 - ones : m;
    return Range{std::max(rows.first, first), std::min(rows.end(), end) - std::max(rows.first, first)};
  };
  const int64_t threads = norm_threads<T>(kind, *m * *n * 2 / 3, *n);
  const auto compute = [&](double scale) {
    if (kind == Norm::rows)
      return largest_row(*m, *n, threads, [&](Team group, Range r, double* sums) {
        on_triangle_columns(*n, group, [&](int64_t j) {
          const Range part = stored(r, j);
          add_moduli(a + j * *lda + part.first, part.count, scale, sums + part.first - r.first);
          if (ones && r.first <= j && j < r.end()) sums[j - r.first] += scale;
        });
      });
    // `with` joins a column and the 1 on its diagonal.
    const auto over_columns = [&](auto column, double one, auto with, auto merge) {
      return merged(
          threads,
          [&](Team team) {
            double result = 0;
            on_triangle_columns(*n, team, [&](int64_t j) {
              const Range part = stored({0, *m}, j);
              const double of_column = column(a + j * *lda + part.first, part.count, scale);
              result = merge(result, with(of_column, ones && j < *m ? one : 0));
            });
            return result;
          },
          merge);
    };
    if (kind == Norm::columns) return over_columns(sum_of_moduli<T>, scale, add, larger);
    return std::sqrt(kind == Norm::largest ? over_columns(largest_square<T>, scale * scale, larger, larger)
                                           : over_columns(sum_of_squares<T>, scale * scale, add, add));
  };
  return static_cast<real_t<T>>(in_safe_range<T>(compute));
}

}  // namespace

#define EXPORT_LANGE(p, T) \
  OZR_EXPORT(real_t<T>, ozr_lapack_##p##lange, lange<T>, ozr_letter, ozr_in, ozr_in, const T*, ozr_in, real_t<T>*)
#define EXPORT_TRIANGLE(full, packed, T, hermitian)                                                                 \
  OZR_EXPORT(real_t<T>, ozr_lapack_##full, (lansy<T, hermitian>), ozr_letter, ozr_letter, ozr_in, const T*, ozr_in, \
             real_t<T>*)                                                                                            \
  OZR_EXPORT(real_t<T>, ozr_lapack_##packed, (lansp<T, hermitian>), ozr_letter, ozr_letter, ozr_in, const T*,       \
             real_t<T>*)
#define EXPORT_SYMMETRIC(p, T) EXPORT_TRIANGLE(p##lansy, p##lansp, T, false)
#define EXPORT_HERMITIAN(p, T) EXPORT_TRIANGLE(p##lanhe, p##lanhp, T, true)
#define EXPORT_LANTR(p, T)                                                                                             \
  OZR_EXPORT(real_t<T>, ozr_lapack_##p##lantr, lantr<T>, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, \
             ozr_in, real_t<T>*)
OZR_FOR_ELEMENTS(EXPORT_LANGE)
OZR_FOR_ELEMENTS(EXPORT_SYMMETRIC)
OZR_FOR_ELEMENTS(EXPORT_LANTR)
OZR_FOR_COMPLEX(EXPORT_HERMITIAN)

}  // namespace ozr::lapack
