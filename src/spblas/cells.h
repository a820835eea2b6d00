// Neighbouring elements of a row as one value: a vector of `bytes`, or with 0 bytes the element itself. The compiler
// doesn't find these vectors alone, as it can't know that operand and result lie apart.
#pragma once

#include <bit>

#include "common/builds.h"
#include "common/vectors.h"

namespace ozr::spblas {

// A value as it is or conjugated, without a branch in the loop.
template <class T>
struct Conjugation {
  real_t<T> sign = 1;
  explicit Conjugation(bool on = false) : sign(on ? -1 : 1) {}
  T operator()(T v) const {
    if constexpr (is_complex<T>) return T(v.real(), sign * v.imag());
    else return v;
  }
};

// Vectors of complex numbers: real and imaginary parts in each other's place, and the numbers times i.
template <class V>
OZR_INLINE V swap_parts(const V& v) {
  return simd::shuffle(v, v, [](int l) { return l ^ 1; });
}
template <class V>
OZR_INLINE V times_i(const V& v) {
  constexpr int lanes = sizeof v / sizeof v[0];
  return simd::shuffle(-v, v, [](int l) { return l & 1 ? lanes + l - 1 : l + 1; });
}

// Both parts at once. The number may lie where a double may not.
inline double parts_together(const cfloat& v) { return std::bit_cast<double>(v); }

// A condition that loops over short rows jump for, not over. A jump in each row, between those of its entries, can hide
// from the processor how long the rows are, by where the loop happens to lie in memory: they then take twice as long.
OZR_INLINE bool is_rare(bool condition) {
  asm("" : "+r"(condition));  // or the compiler moves the test, and forgets what it was told
  return __builtin_expect(condition, false);
}

template <class T, int bytes>
struct Cells {
  using R = real_t<T>;
  using Cell = simd::Vector<R, bytes>;
  static constexpr int elements = bytes / sizeof(T);

  static Cell load(const T& first) { return vector_at<bytes>(reinterpret_cast<const R*>(&first)); }
  static void store(T& first, const Cell& cell) { vector_at<bytes>(reinterpret_cast<R*>(&first)) = cell; }
  static Cell times(T factor, const Cell& cell) {
    if constexpr (is_complex<T>) return factor.real() * cell + factor.imag() * times_i(cell);
    else return factor * cell;
  }
  // from -= factor * cell, where nothing waits for the cell longer than it must.
  static void subtract(Cell& from, T factor, const Cell& cell) {
    const auto factors = factor_of_conjugated(factor, 1);
    from -= factors.real * cell;
    if constexpr (is_complex<T>) from -= factors.crossed * swap_parts(cell);
  }
  // Many factors, ready to multiply cells element by element.
  struct Factors {
    Cell real, crossed;
    Cell operator*(const Cell& cell) const {
      if constexpr (is_complex<T>) return real * cell + crossed * swap_parts(cell);
      else return real * cell;
    }
  };
  static Factors factors(const Cell& values) {
    if constexpr (is_complex<T>) {
      const Cell real = simd::shuffle(values, values, [](int l) { return l & ~1; });
      const Cell imaginary = simd::shuffle(values, -values, [](int l) { return l & 1 ? l : 2 * elements + l + 1; });
      return {real, imaginary};
    } else {
      return {values, values};
    }
  }

  // The same for one factor and the cells, or their conjugates with the sign -1.
  static Factors factor_of_conjugated(T factor, R sign) {
    if constexpr (is_complex<T>) {
      const Cell one = Cell{} + 1, other = one * sign;
      const auto mixed = [](const Cell& a, const Cell& b) {
        return simd::shuffle(a, b, [](int l) { return l & 1 ? 2 * elements + l : l; });
      };
      return {factor.real() * mixed(one, other), factor.imag() * mixed(-other, one)};
    } else {
      const Cell same = Cell{} + factor;
      return {same, same};
    }
  }

  // The sum of both halves.
  static auto folded(const Cell& cell) {
    const R* const lanes = reinterpret_cast<const R*>(&cell);
    return typename Cells<T, bytes / 2>::Cell(vector_at<bytes / 2>(lanes)) +
           vector_at<bytes / 2>(lanes + sizeof(Cell) / sizeof(R) / 2);
  }
};

template <class T>
struct Cells<T, 0> {
  using Cell = T;
  static constexpr int elements = 1;

  static T load(const T& first) { return first; }
  static void store(T& first, T cell) { first = cell; }
  static T times(T factor, T cell) { return factor * cell; }
  static void subtract(T& from, T factor, T cell) { from -= factor * cell; }
};

// A sum of products of matrix entries with cells, which goes on for a whole row. Its total is that times a factor.
template <class T, int bytes, bool apart = false>
class Products {
 public:
  using C = Cells<T, bytes>;
  struct Factor {
    T value;
    Conjugation<T> conjugate;
  };

  void add(const T& entry, Conjugation<T> conjugate, const T& x) { sum_ += C::times(conjugate(entry), C::load(x)); }
  void add(const Products& other) { sum_ += other.sum_; }
  typename C::Cell total(const Factor& factor) const { return C::times(factor.value, sum_); }

 private:
  typename C::Cell sum_{};
};

// For complex numbers with registers to spare: what the imaginary parts of the entries give is summed apart, so only
// the totals need their parts exchanged.
template <class T, int bytes>
class Products<T, bytes, true> {
 public:
  using C = Cells<T, bytes>;
  struct Factor {
    T value;
    Conjugation<T> conjugate;
  };

  void add(const T& entry, Conjugation<T>, const T& x) {
    real_ += entry.real() * C::load(x);
    imaginary_ += entry.imag() * C::load(x);
  }
  void add(const Products& other) { real_ += other.real_, imaginary_ += other.imaginary_; }
  typename C::Cell total(const Factor& factor) const {
    return C::times(factor.value, real_ + factor.conjugate.sign * times_i(imaginary_));
  }

 private:
  typename C::Cell real_{}, imaginary_{};
};

// In single precision one vector holds both sums of an element.
template <>
class Products<cfloat, 0, true> {
  using Vector = simd::Vector<float, 16>;
  using Pair = simd::Vector<double, 16>;

 public:
  // For the real and the imaginary part of the total.
  struct Factor {
    Vector real, imaginary;
    Factor(cfloat value, Conjugation<cfloat> conjugate) {
      const float r = value.real(), i = value.imag(), sign = conjugate.sign;
      real = Vector{r, -i, -sign * i, -sign * r};
      imaginary = Vector{i, r, sign * r, -sign * i};
      asm("" : "+x"(real), "+x"(imaginary));  // or short rows would make them anew
    }
  };

  void add(const cfloat& entry, Conjugation<cfloat>, const cfloat& x) {
    const double both = parts_together(x);
    const auto parts = Vector(Pair{parts_together(entry), 0});
    sum_ += simd::shuffle(parts, parts, [](int l) { return l / 2; }) * Vector(Pair{both, both});
  }
  void add(const Products& other) { sum_ += other.sum_; }
  cfloat total(const Factor& factor) const {
    const Vector real = sum_ * factor.real, imaginary = sum_ * factor.imaginary;
    const Vector halves = simd::shuffle(real, imaginary, [](int l) { return l / 2 + l % 2 * 4; }) +
                          simd::shuffle(real, imaginary, [](int l) { return 2 + l / 2 + l % 2 * 4; });
    const Vector whole = halves + simd::shuffle(halves, halves, [](int l) { return l ^ 2; });
    return {whole[0], whole[1]};
  }

 private:
  Vector sum_{};
};

// y += factor * x, with x as it is or conjugated. Ever shorter vectors take what is left over.
template <int bytes, class T>
void add_scaled(int64_t n, T factor, Conjugation<T> conjugate, const T* x, T* y) {
  using C = Cells<T, bytes>;
  const auto factors = C::factor_of_conjugated(factor, conjugate.sign);
  for (; n >= C::elements; n -= C::elements, x += C::elements, y += C::elements)
    C::store(*y, C::load(*y) + factors * C::load(*x));
  if constexpr (bytes > 16 || bytes / 2 > sizeof(T)) return add_scaled<bytes / 2>(n, factor, conjugate, x, y);
  for (int64_t j = 0; j < n; ++j) y[j] += conjugate(x[j]) * factor;
}

}  // namespace ozr::spblas
