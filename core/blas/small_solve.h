// Solves one small triangular system for many right-hand sides, a vector lane each, or multiplies them with the
// triangle. The triangle's other half counts as not there: it could turn numbers into NaN even as zeros.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "common/builds.h"
#include "common/vectors.h"
#include "core/blas/complex_lanes.h"
#include "core/blas/pivot.h"
#include "core/blas/squares.h"

namespace ozr::core {

template <class T>
inline constexpr int64_t most_unknowns = sizeof(T) > 8 ? 32 : 64;  // the coefficients lie on the stack

// In the order of solving: coefficient (i, k), k <= i, of the triangle, and unknown i of right-hand side l.
template <class T>
struct SmallSystem {
  int64_t unknowns, sides;
  const T* triangle;
  int64_t row_step, column_step;
  bool conjugated;
  bool unit;  // the diagonal counts as 1
  T* values;
  int64_t unknown_step, side_step;

  T coefficient(int64_t i, int64_t k) const {
    const T c = triangle[i * row_step + k * column_step];
    return conjugated ? conjugate(c) : c;
  }
};

// For triangles with a subnormal pivot: its reciprocal, which the other solves multiply by, leaves the range.
template <class T>
void solve_by_division(const SmallSystem<T>& s, T alpha) {
  for (int64_t l = 0; l < s.sides; ++l)
    for (int64_t i = 0; i < s.unknowns; ++i) {
      const auto value = [&](int64_t k) -> T& { return s.values[k * s.unknown_step + l * s.side_step]; };
      T sum = alpha * value(i);
      for (int64_t k = 0; k < i; ++k) sum -= s.coefficient(i, k) * value(k);
      divide_by_pivot(1, s.coefficient(i, i), &sum);
      value(i) = sum;
    }
}

// The coefficients as the kernel reads them: from the caller's triangle, or copied to rows of a known length, which
// leaves the kernel's registers to other things.
struct AnySteps {
  int64_t row, column;
};
template <class T>
struct CopiedSteps {
  static constexpr int64_t row = most_unknowns<T>, column = 1;
};
template <class T, class Steps>
struct Coefficients {
  const T* below;     // the diagonal, by the steps
  const T* diagonal;  // reciprocals for a solve
  [[no_unique_address]] Steps step;

  Coefficients from(int64_t i) const { return {below + i * step.row, diagonal + i, step}; }
  const real_t<T>* at(int64_t i, int64_t k) const {
    return reinterpret_cast<const real_t<T>*>(below + i * step.row + k * step.column);
  }
};

enum class Lines {
  alone,
  followed,  // by those of the next group, which are fetched meanwhile
  crowding,  // likewise, but they drive each other out of the cache: a solve reads each once
};

// Right-hand sides that are worked on together: line i holds unknown i of them all. Each sum runs in the order of the
// unknowns, however they are grouped.
template <class T, int bytes, int vectors, Lines kind = Lines::alone>
struct SideGroup {
  using R = real_t<T>;
  using Vector = simd::Vector<R, bytes>;
  static constexpr int parts = sizeof(T) / sizeof(R), lanes = bytes / sizeof(R);
  static constexpr int64_t sides = vectors * bytes / sizeof(T);
  static constexpr int sums = vectors * parts, registers = vector_registers<bytes>;  // for a row
  static constexpr int most_rows = 16 * sums <= registers ? 8 : 5 * sums <= registers ? 4 : 2;

  R* lines;
  int64_t step;
  R* solved = nullptr;  // room for a copy of crowding lines

  template <class Steps>
  void solve(int64_t n, const Coefficients<T, Steps>& c) const {
    int64_t i = 0;
    for (; i + most_rows <= n; i += most_rows) solve_rows<most_rows>(i, c.from(i));
    if (most_rows > 4 && (n & 4)) solve_rows<4>(i, c.from(i)), i += 4;
    if (most_rows > 2 && (n & 2)) solve_rows<2>(i, c.from(i)), i += 2;
    if (n & 1) solve_rows<1>(i, c.from(i));
  }

  // The opposite: lines := alpha * triangle * lines, from the last ones on, which no other needs.
  template <class Steps>
  void multiply(int64_t n, const Coefficients<T, Steps>& c, T alpha) const {
    int64_t i = n;
    if (n & 1) i -= 1, multiply_rows<1>(i, c.from(i), alpha);
    if (most_rows > 2 && (n & 2)) i -= 2, multiply_rows<2>(i, c.from(i), alpha);
    if (most_rows > 4 && (n & 4)) i -= 4, multiply_rows<4>(i, c.from(i), alpha);
    while ((i -= most_rows) >= 0) multiply_rows<most_rows>(i, c.from(i), alpha);
  }

  void scale(int64_t n, T factor) const {
    for (int64_t i = 0; i < n; ++i)
      for (int q = 0; q < vectors; ++q) vector_at<bytes>(place(i, q)) = times(at(i, q), factor);
  }

 private:
  R* place(int64_t i, int q) const { return lines + i * step + q * lanes; }
  Vector at(int64_t i, int q) const { return vector_at<bytes>(place(i, q)); }
  R* solved_place(int64_t i, int q) const {
    if constexpr (kind == Lines::crowding) return solved + (i * vectors + q) * lanes;
    else return place(i, q);
  }

  // Complex: the products with the real and the imaginary parts of the coefficients are summed apart.
  static Vector joined(const Vector (&s)[parts]) {
    if constexpr (is_complex<T>) return s[0] + times_i(s[1], R(1));
    else return s[0];
  }

  template <int rows, class Steps>
  void solve_rows(int64_t i, const Coefficients<T, Steps> c) const {
    Vector s[rows][vectors][parts] = {};
    for (int r = 0; r < rows; ++r)
      for (int q = 0; q < vectors; ++q) {
        s[r][q][0] = at(i + r, q);
        if constexpr (kind != Lines::alone) __builtin_prefetch(place(i + r, q) + vectors * lanes);
      }
    for (int64_t k = 0; k < i; ++k)
      for (int r = 0; r < rows; ++r)
        for (int q = 0; q < vectors; ++q)
          for (int part = 0; part < parts; ++part)
            s[r][q][part] -= c.at(r, k)[part] * vector_at<bytes>(solved_place(k, q));
    Vector result[rows][vectors];
#pragma GCC unroll 8
    for (int r = 0; r < rows; ++r)
#pragma GCC unroll 4
      for (int q = 0; q < vectors; ++q) {
        for (int p = 0; p < r; ++p)
          for (int part = 0; part < parts; ++part) s[r][q][part] -= c.at(r, i + p)[part] * result[p][q];
        result[r][q] = times(joined(s[r][q]), c.diagonal[r]);
        vector_at<bytes>(place(i + r, q)) = result[r][q];
        if constexpr (kind == Lines::crowding) vector_at<bytes>(solved_place(i + r, q)) = result[r][q];
      }
  }

  template <int rows, class Steps>
  void multiply_rows(int64_t i, const Coefficients<T, Steps> c, T alpha) const {
    Vector s[rows][vectors][parts] = {};
    for (int64_t k = 0; k < i; ++k)
      for (int r = 0; r < rows; ++r)
        for (int q = 0; q < vectors; ++q)
          for (int part = 0; part < parts; ++part) s[r][q][part] += c.at(r, k)[part] * at(k, q);
#pragma GCC unroll 8
    for (int p = 0; p < rows; ++p)
#pragma GCC unroll 4
      for (int q = 0; q < vectors; ++q) {
        const Vector old = at(i + p, q);
        for (int part = 0; part < parts; ++part) {
          s[p][q][part] += reinterpret_cast<const R*>(c.diagonal + p)[part] * old;
          for (int r = p + 1; r < rows; ++r) s[r][q][part] += c.at(r, i + p)[part] * old;
        }
      }
#pragma GCC unroll 8
    for (int r = 0; r < rows; ++r)
#pragma GCC unroll 4
      for (int q = 0; q < vectors; ++q) vector_at<bytes>(place(i + r, q)) = times(joined(s[r][q]), alpha);
  }
};

// Lines with room for a group, to which some right-hand sides are copied.
template <class T, int bytes, int vectors>
struct SideCopy {
  using Group = SideGroup<T, bytes, vectors>;

  alignas(bytes) real_t<T> memory[most_unknowns<T> * Group::sides * Group::parts];

  explicit SideCopy(int64_t unknowns) { std::fill_n(memory, unknowns * Group::sides * Group::parts, real_t<T>(0)); }
  Group group() { return {memory, Group::sides * Group::parts}; }

  // `count` right-hand sides from `first` on, to the lines or back.
  template <bool fetch>
  void move(const SmallSystem<T> s, int64_t first, int64_t count) {
    T *const values = s.values + first * s.side_step, *const lines = reinterpret_cast<T*>(memory);
    if (moved_vectors<fetch, bytes>(s, count, values, lines)) return;
    const auto move_line = [](T* value, int64_t value_step, T* copy, int64_t copy_step, int64_t length) {
#pragma GCC unroll 4
      for (int64_t i = 0; i < length; ++i) {  // a complex number in one go
        if constexpr (fetch) std::memcpy(static_cast<void*>(copy + i * copy_step), value + i * value_step, sizeof(T));
        else std::memcpy(static_cast<void*>(value + i * value_step), copy + i * copy_step, sizeof(T));
      }
    };
    const bool crowding = s.side_step * sizeof(T) % 1024 == 0;  // each side's cache lines are best touched once
    if (count > s.unknowns && !crowding)
      for (int64_t i = 0; i < s.unknowns; ++i)
        move_line(values + i * s.unknown_step, s.side_step, lines + i * Group::sides, 1, count);
    else
      for (int64_t l = 0; l < count; ++l)
        move_line(values + l * s.side_step, s.unknown_step, lines + l, Group::sides, s.unknowns);
  }

 private:
  // The widest that fit, where the caller's elements are neighbours; the last ones overlap others. False: none fits, or
  // only some that save nothing.
  template <bool fetch, int width>
  static bool moved_vectors(const SmallSystem<T>& s, int64_t count, T* values, T* lines) {
    using Part = Square<T, width>;
    constexpr int64_t order = Part::order;
    if (s.side_step == 1 && count >= order) {
      for (int64_t i = 0; i < s.unknowns; ++i)
        for (int64_t next = 0; next < count; next += order) {
          const int64_t l = std::min(next, count - order);
          T *const value = values + i * s.unknown_step + l, *const line = lines + i * Group::sides + l;
          if constexpr (fetch) Part::copy_vector(value, line);
          else Part::copy_vector(line, value);
        }
      return true;
    }
    if (std::abs(s.unknown_step) == 1 && std::min(s.unknowns, count) >= order) {
      for (int64_t next_side = 0; next_side < count; next_side += order)
        for (int64_t next = 0; next < s.unknowns; next += order) {
          const int64_t l = std::min(next_side, count - order), i = std::min(next, s.unknowns - order);
          const int64_t lowest = s.unknown_step > 0 ? i : i + order - 1;  // in memory
          T* const value = values + lowest * s.unknown_step + l * s.side_step;
          T* const line = lines + lowest * Group::sides + l;
          if constexpr (fetch) Part::copy_transposed(value, s.side_step, line, s.unknown_step * Group::sides);
          else Part::copy_transposed(line, s.unknown_step * Group::sides, value, s.side_step);
        }
      return true;
    }
    if constexpr (order > (sizeof(T) > 8 ? 2 : 4)) return moved_vectors<fetch, width / 2>(s, count, values, lines);
    return false;
  }
};

template <bool solves, class T, class Steps>
struct SmallRun {
  SmallSystem<T> s;
  Coefficients<T, Steps> c;
  T alpha;

  // Each kind of groups is compiled as a function of its own: in one with all their loops, the compiler would no longer
  // choose registers for each of these.
  void run() const {
    // The processor reads so many single numbers ahead that they drive each other out before they are written.
    const bool far = s.unknowns == 1 && s.sides > 1024 && s.side_step * sizeof(T) % 1024 == 0;
    if constexpr (!is_complex<T>)
      if (s.side_step != 1 && s.unknowns <= 3 && !far)
        return with_vectors([own = *this]<int> {
          if (own.s.unknowns == 1) own.template one_by_one<1>();
          else if (own.s.unknowns == 2) own.template one_by_one<2>();
          else own.template one_by_one<3>();
        });
    int64_t done = 0;
    if (s.side_step == 1) {
      const bool few_lines = s.unknowns <= 8, crowding = !few_lines && s.unknown_step * sizeof(T) % 1024 == 0;
      if (few_lines) {
        done = with_vectors([this]<int bytes> { return ends_in_place<bytes>(in_place<bytes, many<bytes>>(0)); });
      } else if constexpr (solves && std::is_same_v<Steps, CopiedSteps<T>>) {  // others have few sides
        done = crowding ? with_vectors([this]<int bytes> { return in_place<bytes, many<bytes>, Lines::crowding>(0); })
                        : with_vectors([this]<int bytes> { return in_place<bytes, many<bytes>, Lines::followed>(0); });
      }
      if (!few_lines && !crowding)
        done = with_vectors([this, done]<int bytes> { return in_place<bytes, many<bytes>>(done); });
    }
    if (done < s.sides) with_vectors([this, done]<int bytes> { copied<bytes>(done); });
  }

 private:
  template <int bytes>
  static constexpr int many = vector_registers<bytes> == 32 ? (is_complex<T> ? 2 : 4)
                              : is_complex<T>               ? 2
                                                            : 3;

  template <int bytes>
  void copied(int64_t done) const {
    constexpr int most = many<bytes>;
    // More sides than the nearest cache holds of them are fetched again to be written.
    if (s.side_step * sizeof(T) % 4096 == 0) return void(copied<bytes, 1>(done));
    if constexpr (most > 2) done = copied<bytes, most>(done);
    done = copied<bytes, 2>(done);
    copied<bytes, 1>(done);
  }

  // Sides of so few unknowns are done sooner than copied.
  template <int unknowns>
  void one_by_one() const {
    T coefficients[unknowns][unknowns];
    for (int i = 0; i < unknowns; ++i) {
      for (int k = 0; k < i; ++k) coefficients[i][k] = *c.at(i, k);
      coefficients[i][i] = c.diagonal[i];
    }
    T* side = s.values;
    for (int64_t l = 0; l < s.sides; ++l, side += s.side_step) {
      T x[unknowns];
      for (int i = 0; i < unknowns; ++i) x[i] = side[i * s.unknown_step];
      asm("" : "+x"(x[0]));  // sides gathered into vectors take longer
      if constexpr (solves)
        for (int i = 0; i < unknowns; ++i) {
          x[i] *= alpha;
          for (int k = 0; k < i; ++k) x[i] -= coefficients[i][k] * x[k];
          x[i] *= coefficients[i][i];
        }
      else
        for (int i = unknowns - 1; i >= 0; --i) {
          T sum = coefficients[i][0] * x[0];
          for (int k = 1; k <= i; ++k) sum += coefficients[i][k] * x[k];
          x[i] = alpha * sum;
        }
      for (int i = 0; i < unknowns; ++i) side[i * s.unknown_step] = x[i];
    }
  }

  template <class Group>
  void run_group(const Group& group) const {
    if constexpr (solves) {
      if (alpha != T(1)) group.scale(s.unknowns, alpha);
      group.solve(s.unknowns, c);
    } else {
      group.multiply(s.unknowns, c, alpha);
    }
  }

  // Whole groups from `first` on; gives the first side that is left.
  template <int bytes, int vectors, Lines kind = Lines::alone>
  int64_t in_place(int64_t first) const {
    using Group = SideGroup<T, bytes, vectors, kind>;
    alignas(bytes) real_t<T> solved[kind == Lines::crowding ? most_unknowns<T> * Group::sides * Group::parts : 1];
    constexpr int64_t least = kind == Lines::alone ? Group::sides : 2 * Group::sides;
    for (; first + least <= s.sides; first += Group::sides)
      run_group(Group{reinterpret_cast<real_t<T>*>(s.values + first), s.unknown_step * Group::parts, solved});
    return first;
  }
  template <int bytes>
  int64_t ends_in_place(int64_t first) const {
    first = in_place<bytes, 1>(first);
    if constexpr (bytes > 16) first = ends_in_place<bytes / 2>(first);
    return first;
  }

  // Groups with a side in every vector; gives the first side that is left.
  template <int bytes, int vectors>
  int64_t copied(int64_t first) const {
    constexpr int64_t sides = SideGroup<T, bytes, vectors>::sides, least = sides - bytes / sizeof(T) + 1;
    if (s.sides - first < least) return first;
    SideCopy<T, bytes, vectors> copy(s.unknowns);
    for (; s.sides - first >= least; first += sides) {
      const int64_t count = std::min(sides, s.sides - first);
      copy.template move<true>(s, first, count);
      run_group(copy.group());
      copy.template move<false>(s, first, count);
    }
    return first;
  }
};

// values := the solutions for alpha * values, or alpha * triangle * values.
template <bool solves, class T>
void run_small(const SmallSystem<T>& s, T alpha) {
  using R = real_t<T>;
  if constexpr (is_complex<T>)
    if (s.conjugated && 6 * s.sides <= s.unknowns) {  // fewer to conjugate than in the triangle
      const auto conjugate_values = [&s] {
        for (int64_t l = 0; l < s.sides; ++l)
          for (int64_t i = 0; i < s.unknowns; ++i) {
            T& value = s.values[i * s.unknown_step + l * s.side_step];
            value = conjugate(value);
          }
      };
      SmallSystem<T> other = s;
      other.conjugated = false;
      conjugate_values();
      run_small<solves, T>(other, conjugate(alpha));
      return conjugate_values();
    }
  constexpr int64_t row = most_unknowns<T>, parts = sizeof(T) / sizeof(R);
  alignas(widest_vector) R memory[row * (row + 1) * parts];
  T *const diagonal = reinterpret_cast<T*>(memory), *const copied = diagonal + row;
  for (int64_t i = 0; i < s.unknowns; ++i) {
    const T c = s.unit ? T(1) : s.coefficient(i, i);
    diagonal[i] = solves ? T(1) / c : c;
  }
  const auto run = [&](const auto& coefficients) {
    SmallRun<solves, T, decltype(coefficients.step)>{s, coefficients, alpha}.run();
  };
  if (!s.conjugated && s.sides <= 16)  // a copy would hardly be used again
    return run(Coefficients<T, AnySteps>{s.triangle, diagonal, {s.row_step, s.column_step}});
  for (int64_t i = 0; i < s.unknowns; ++i)
    for (int64_t k = 0; k < i; ++k) copied[i * row + k] = s.coefficient(i, k);
  run(Coefficients<T, CopiedSteps<T>>{copied, diagonal, {}});
}

}  // namespace ozr::core
