// Small matrices are factored in a copy in which each column is a number of whole vectors, so that no step has ends.
#include "core/lapack/small_factors.h"

#include <bit>
#include <cmath>
#include <limits>

#include "common/vectors.h"
#include "core/blas/complex_lanes.h"
#include "core/blas/folded.h"
#include "core/blas/pivot.h"
#include "core/lapack/householder.h"

namespace ozr::core {
namespace {

// Copies n >= 1 numbers without a loop over single ones: the last vector overlaps the one before it.
template <int bytes, class R>
void copy_short(int64_t n, const R* from, R* to) {
  constexpr int64_t lanes = bytes / sizeof(R);
  if constexpr (lanes > 1) {
    // Too few numbers for one vector go on to vectors half as wide, so nothing outside the n is
    // touched. Five doubles end with 32 bytes: one vector takes 0 to 3, the last one 1 to 4.
    if (n < lanes) return copy_short<bytes / 2>(n, from, to);
    const simd::Vector<R, bytes> last = vector_at<bytes>(from + n - lanes);
    for (int64_t i = 0; i + lanes < n; i += lanes) vector_at<bytes>(to + i) = vector_at<bytes>(from + i);
    vector_at<bytes>(to + n - lanes) = last;
  } else {
    *to = *from;
  }
}

// Holds the columns of a matrix, and any right-hand sides after them, padded to whole vectors.
// Columns are fetched first, then the steps k run in rising order, as each builds on what earlier
// ones left.
template <class T, int bytes, int64_t columns = most_small + most_small_sides>
class SmallCopy {
 public:
  explicit SmallCopy(int64_t rows) : rows_(rows), vectors_((rows * parts + lanes - 1) / lanes) {}

  T* column(int64_t j) { return reinterpret_cast<T*>(reals(j)); }

  void fetch(int64_t j, const T* from) {
    // Must come before the copy: it leaves zeros behind the last row, which add nothing to the
    // sums over whole vectors in reflect and apply_reflector.
    vector(vectors_ - 1, j) = Vector{};
    copy_short<bytes>(rows_ * parts, reinterpret_cast<const R*>(from), reals(j));
  }
  void give_back(int64_t j, int64_t first, int64_t end, T* to) {
    copy_short<bytes>((end - first) * parts, reals(j) + first * parts, reinterpret_cast<R*>(to + first));
  }

  // Exchanges row k with the pivot's, and eliminates column k from those after it, up to `end`. Vectors are only ever
  // stored whole: those with a number that was just stored alone are slow to read.
  void eliminate(int64_t k, int64_t end, int64_t pivot, T column_factor) {
    T row[columns];
    const int64_t top = k * parts / lanes, of_pivot = pivot * parts / lanes;
    // The vector with row k also holds rows above and below it. For doubles in 4 lanes and k = 5,
    // top is 1, `here` marks lane 1, and `below` lanes 2 and 3.
    const Places places = numbered(), here = places == place_in(top, k), below = places > place_in(top, k);
    for (int64_t j = k; j < end; ++j) {
      // The pivot's row waits in `row` while the old row k takes its place. Row k itself is
      // written at the end, with the top vector.
      const T old = column(j)[k];
      row[j] = column(j)[pivot];
      vector(of_pivot, j) = places == place_in(of_pivot, pivot) ? filled(old) : Vector(vector(of_pivot, j));
    }
    for (int64_t v = vectors_ - 1; v > top; --v) {
      const Vector l = vector(v, k) = times(Vector(vector(v, k)), column_factor);
      const Vector crossed = imaginary(l);
      for (int64_t j = k + 1; j < end; ++j) vector(v, j) = reduced(vector(v, j), l, crossed, row[j]);
    }
    const Vector l = times(Vector(vector(top, k)), column_factor), crossed = imaginary(l);
    vector(top, k) = below ? l : here ? filled(row[k]) : Vector(vector(top, k));
    for (int64_t j = k + 1; j < end; ++j) {
      const Vector old = vector(top, j);
      vector(top, j) = below ? reduced(old, l, crossed, row[j]) : here ? filled(row[j]) : old;
    }
  }

  // Makes the reflector that clears column k below its row k, and gives its factor tau.
  T reflect(int64_t k) {
    T* const x = column(k) + k;
    const int64_t top = k * parts / lanes, rest = rows_ - k - 1;
    const Places places = numbered(), here = places == place_in(top, k), below = places > place_in(top, k);
    Vector squares{};
    for (int64_t v = vectors_ - 1; v > top; --v) squares += vector(v, k) * vector(v, k);
    const Vector first = below ? Vector(vector(top, k)) : Vector{};
    const auto [even, odd] = pairs(Vector(squares + first * first));
    T norm = even + odd, tau;  // of the rest, and then what turns it into the reflector
    int64_t unsafe;
    kernel::checkvec<T>(1, &norm, kernel::smallest_square<T>, &unsafe);
    kernel::larfgn(rest + 1, x, x + 1, 1, &norm, &tau, &unsafe);
    for (int64_t v = vectors_ - 1; v >= top; --v) {
      const Vector scaled = times(Vector(vector(v, k)), norm);
      // With 1 at row k and zeros above it, apply_reflector can multiply whole vectors. There is
      // room for one reflector, so it has to be applied before the next is made.
      reflector_[v] = v > top ? scaled : below ? scaled : here ? filled(T(1)) : Vector{};
      vector(v, k) = v > top || unsafe ? scaled : below ? scaled : Vector(vector(v, k));
    }
    return tau;
  }
  // Applies it, with the factor conj(tau), to the columns after k.
  void apply_reflector(int64_t k, int64_t end, T factor) {
    const int64_t top = k * parts / lanes;
    const Places above = numbered() < place_in(top, k);
    for (int64_t j = k + 1; j < end; ++j) {
      Vector straight{}, crossed{};
      for (int64_t v = vectors_ - 1; v >= top; --v) {
        straight += reflector_[v] * vector(v, j);
        if constexpr (is_complex<T>)
          crossed += reflector_[v] * simd::shuffle(vector(v, j), vector(v, j), [](int l) { return l ^ 1; });
      }
      const auto [even, odd] = pairs(straight);
      T sum = even + odd;
      if constexpr (is_complex<T>) {
        const auto [re_im, im_re] = pairs(crossed);
        // This is conj(v) * x for the reflector v. With v = 1+2i and x = 3+4i the straight
        // products give 3 + 8 = 11 and the crossed ones 4 - 6 = -2, so 11-2i.
        sum = T(even + odd, re_im - im_re);
      }
      sum *= factor;
      for (int64_t v = vectors_ - 1; v >= top; --v) {
        const Vector old = vector(v, j), changed = reduced(old, reflector_[v], imaginary(reflector_[v]), sum);
        // The reflector is zero in the rows above k, but zero times an infinite sum is not a
        // number, so the mask keeps those rows.
        vector(v, j) = v > top ? changed : above ? old : changed;
      }
    }
  }

  // The solution of U * solution = x, where U is the upper triangle, and x one of the columns. Destroys x.
  void solve_upper(int64_t n, int64_t side, T* solution) {
    // Needs a diagonal without zeros. For U with rows (2, 1) and (0, 4) and x = (7, 12), the last
    // value is 12 / 4 = 3, `next` becomes 7 - 3 * 1 = 4, and the first value is 4 / 2 = 2.
    T* const x = column(side);
    T next = x[n - 1];  // what waits for the last value only
    for (int64_t k = n - 1; k > 0; --k) {
      const T* const u = column(k);
      const T value = next / u[k];
      solution[k] = value;
      next = x[k - 1] - value * u[k - 1];
      // Covers the rows up to k - 2. The last vector may change later rows too, but `next` was
      // taken before, and those are not read again.
      for (int64_t v = 0; v * lanes < (k - 1) * parts; ++v) {
        const Vector l = vector(v, k);
        vector(v, side) = reduced(vector(v, side), l, imaginary(l), value);
      }
    }
    solution[0] = next / *column(0);
  }

 private:
  using R = real_t<T>;
  using Vector = simd::Vector<R, bytes>;
  using Places = simd::Indices<R, bytes>;
  static constexpr int64_t parts = sizeof(T) / sizeof(R), lanes = bytes / sizeof(R);

  R* reals(int64_t j) { return memory_ + j * vectors_ * lanes; }
  Vector& vector(int64_t v, int64_t j) { return *reinterpret_cast<Vector*>(reals(j) + v * lanes); }

  static Places numbered() {  // the elements of a vector
    Places p;
    for (int l = 0; l < lanes; ++l) p[l] = l / parts;
    return p;
  }
  // Counts from the first row of vector v: with complex numbers in 8 lanes, row 5 has place 5 - 1
  // * 8 / 2 = 1 in vector 1. Both parts of a number share a place.
  static Places place_in(int64_t v, int64_t row) { return Places{} + static_cast<int32_t>(row - v * lanes / parts); }
  static Vector filled(T x) {
    if constexpr (is_complex<T>)
      return simd::shuffle(Vector{} + x.real(), Vector{} + x.imag(), [](int l) { return l % 2 ? l + int(lanes) : l; });
    else return Vector{} + x;
  }
  static Vector imaginary(const Vector& l) {  // i*l
    if constexpr (is_complex<T>) return times_i(l, R(1));
    else return l;
  }
  // Gives x - l * factor, where `crossed` is i*l. For l = 1+2i and factor = 3+4i it takes off 3 *
  // (1+2i) + 4 * (-2+i) = -5+10i.
  static Vector reduced(Vector x, const Vector& l, const Vector& crossed, T factor) {
    x -= l * std::real(factor);
    if constexpr (is_complex<T>) x -= crossed * std::imag(factor);
    return x;
  }

  // The sums of the lanes with even and with odd places.
  template <int size>
  static std::pair<R, R> pairs_in(const simd::Vector<R, size>& v) {
    if constexpr (size > 2 * sizeof(R)) return pairs_in<size / 2>(folded<size, R>(v));
    else return {v[0], v[1]};
  }
  static std::pair<R, R> pairs(const Vector& v) { return pairs_in<bytes>(v); }

  int64_t rows_, vectors_;
  // Rounding up to whole vectors adds less than one widest vector to a column. More than
  // most_small_rows rows, or more than `columns` columns, would run past the end.
  alignas(widest_vector) R memory_[(most_small_rows * sizeof(T) + widest_vector) * columns / sizeof(R)];
  Vector reflector_[(most_small_rows * sizeof(T) + widest_vector) /
                    bytes];  // behind the matrix, which needs the short offsets
};

// The first of the largest numbers from `row` on, where one that is not a number counts as zero. Without branches: they
// would be guessed wrong.
template <class T>
int64_t largest_from(int64_t row, int64_t rows, const T* x) {
  using R = real_t<T>;
  using Bits = std::conditional_t<sizeof(R) == 8, int64_t, int32_t>;  // in the order of the positive numbers
  // The bits of numbers that are not negative have the order of the numbers, and those of NaN
  // without a sign lie above infinity, so an integer comparison finds it.
  constexpr Bits infinite = std::bit_cast<Bits>(std::numeric_limits<R>::infinity());
  const auto size = [x](int64_t i) {
    const Bits bits = std::bit_cast<Bits>(size_of(x[i]));
    return bits > infinite ? Bits(0) : bits;
  };
  Bits most = size(row);
  int64_t place = row;
  for (int64_t i = row + 1; i < rows; ++i) {
    const Bits other = size(i);
    // Only a strictly larger number moves the place: sizes 3, 5, 5 give the second, and a column
    // of zeros gives `row`.
    const bool larger = __builtin_expect_with_probability(other > most, 1, 0.5);
    place = larger ? i : place;
    most = larger ? other : most;
  }
  return place;
}

// Factors a matrix into triangles with row exchanges, and solves for the right-hand sides. Both
// ways give pivots that count from 1, and return 0 or the column, from 1, of the first zero pivot;
// sides.b is then left as it was.
template <class T>
struct GeneralCall {
  int64_t m, n;
  T* a;
  int64_t lda;
  int64_t* pivots;
  SmallSides<T> sides;

  // For so few numbers that copies take longer than the work.
  static constexpr int64_t few = 4;
  int64_t run_in_place() const {
    int64_t zero = 0;
    for (int64_t k = 0; k < n; ++k) {
      T* const column = a + k * lda;
      const int64_t p = largest_from(k, n, column);
      pivots[k] = p + 1;
      for (int64_t j = 0; j < n && p != k; ++j) std::swap(a[k + j * lda], a[p + j * lda]);
      const T pivot = column[k];
      if (pivot == T(0) && !zero) zero = k + 1;
      // The reciprocal of a subnormal pivot can overflow: 1 / 1e-310 is beyond the largest double.
      // After a zero pivot the column stays undivided.
      if (is_subnormal(pivot)) {
        if (pivot != T(0)) divide_by_pivot(n - k - 1, pivot, column + k + 1);
      } else {
        const T reciprocal = T(1) / pivot;
        for (int64_t i = k + 1; i < n; ++i) column[i] *= reciprocal;
      }
      for (int64_t j = k + 1; j < n; ++j)
        for (int64_t i = k + 1; i < n; ++i) a[i + j * lda] -= column[i] * a[k + j * lda];
    }
    for (int64_t s = 0; s < sides.count && !zero; ++s) {
      T* const x = sides.b + s * sides.ldb;
      for (int64_t k = 0; k < n; ++k) {
        // Later exchanges leave x[k] alone, so it can be reduced at once by the values found
        // before it.
        std::swap(x[k], x[pivots[k] - 1]);
        for (int64_t i = 0; i < k; ++i) x[k] -= a[k + i * lda] * x[i];
      }
      for (int64_t k = n; k-- > 0;) {
        for (int64_t i = k + 1; i < n; ++i) x[k] -= a[k + i * lda] * x[i];
        x[k] /= a[k + k * lda];
      }
    }
    return zero;
  }

  template <int bytes>
  int64_t run() const {
    SmallCopy<T, bytes> copy(m);
    const int64_t steps = std::min(m, n);
    for (int64_t j = 0; j < n; ++j) copy.fetch(j, a + j * lda);
    // As further columns the sides get the exchanges and the lower triangle's part from eliminate,
    // so that only solve_upper remains.
    for (int64_t s = 0; s < sides.count; ++s) copy.fetch(n + s, sides.b + s * sides.ldb);
    int64_t zero = 0;
    for (int64_t k = 0; k < steps; ++k) {
      const int64_t p = largest_from(k, m, copy.column(k));
      pivots[k] = p + 1;
      // eliminate exchanges rows from column k on only, so the multipliers in earlier columns are
      // moved here.
      for (int64_t j = 0; j < k; ++j) std::swap(copy.column(j)[k], copy.column(j)[p]);
      const T pivot = copy.column(k)[p];
      if (pivot == T(0) && !zero) zero = k + 1;
      // Here the division is done before eliminate, which then gets the factor 1. Row p is left
      // out, as the pivot itself goes undivided into the upper triangle.
      if (is_subnormal(pivot) && pivot != T(0))
        for (int64_t i = k; i < m; ++i)
          if (i != p) divide_by_pivot(1, pivot, copy.column(k) + i);
      copy.eliminate(k, n + sides.count, p, is_subnormal(pivot) ? T(1) : T(1) / pivot);
    }
    for (int64_t j = 0; j < n; ++j) copy.give_back(j, 0, m, a + j * lda);
    for (int64_t s = 0; s < sides.count && !zero; ++s) copy.solve_upper(n, n + s, sides.b + s * sides.ldb);
    return zero;
  }
};

// Factors a matrix by reflectors: each is made from column k and applied to the columns after it
// before the next. The upper triangle stays in a, with the reflectors below the diagonal and their
// factors in tau.
template <class T>
struct ReflectorCall {
  int64_t m, n;
  T* a;
  int64_t lda;
  T* tau;

  template <int bytes>
  int64_t run() const {
    SmallCopy<T, bytes, most_small_reflectors> copy(m);
    for (int64_t j = 0; j < n; ++j) copy.fetch(j, a + j * lda);
    for (int64_t k = 0; k < std::min(m, n); ++k) {
      tau[k] = copy.reflect(k);
      // With a factor of zero the reflector is the identity, and the other columns stay as they
      // are.
      if (tau[k] != T(0)) copy.apply_reflector(k, n, conjugate(tau[k]));
    }
    for (int64_t j = 0; j < n; ++j) copy.give_back(j, 0, m, a + j * lda);
    return 0;
  }
};

template <class Call>
int64_t run(const Call& call) {
  return with_vectors([call]<int bytes> { return call.template run<bytes>(); });
}

}  // namespace

// The way through the copy needs m >= 1, as copy_short does, and n plus the number of sides within
// the columns of SmallCopy.
template <class T>
int64_t factor_small(int64_t m, int64_t n, T* a, int64_t lda, int64_t* pivots, const SmallSides<T>& sides) {
  const GeneralCall<T> call{m, n, a, lda, pivots, sides};
  return m == n && n <= call.few ? call.run_in_place() : run(call);
}
template <class T>
void factor_small_orthogonal(int64_t m, int64_t n, T* a, int64_t lda, T* tau) {
  run(ReflectorCall<T>{m, n, a, lda, tau});
}

// The templates are defined in this source file, so other files can link only to the types
// instantiated here.
#define INSTANTIATE(p, T)                                                                          \
  template int64_t factor_small<T>(int64_t, int64_t, T*, int64_t, int64_t*, const SmallSides<T>&); \
  template void factor_small_orthogonal<T>(int64_t, int64_t, T*, int64_t, T*);
OZR_FOR_ELEMENTS(INSTANTIATE)

}  // namespace ozr::core
