// Mathematical functions of vectors: serial kernels, and the functions that hand them to the threaded loops.
#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <concepts>
#include <cstddef>
#include <cstring>
#include <limits>
#include <utility>

#include "common/builds.h"
#include "common/vector_arguments.h"
#include "common/vectors.h"
#include "core/blas/complex_lanes.h"
#include "core/common/rounding.h"
#include "core/service/call_report.h"
#include "ozr/threaders.h"
#include "ozr/vector_math.h"
#include "platform/modules.h"

// The C library's functions as it has them for whole vectors: a loop over them becomes calls of those, for the
// instruction set that the loop is compiled for.
namespace ozr::in_vectors {
#define DECLARE(R, name, end, ...) [[gnu::simd("notinbranch"), gnu::const]] R name(__VA_ARGS__) noexcept asm(#name end);
DECLARE(float, log, "f", float)
DECLARE(double, log, "", double)
DECLARE(double, exp, "", double)
DECLARE(double, sin, "", double)
DECLARE(double, cos, "", double)
DECLARE(float, pow, "f", float, float)
DECLARE(double, pow, "", double, double)
DECLARE(double, sinh, "", double)
DECLARE(double, cosh, "", double)
DECLARE(double, atan2, "", double, double)
#undef DECLARE
}  // namespace ozr::in_vectors

namespace {

struct ThreadState {
  ozr_zpk_callback callback = nullptr;
  uint32_t mode = 0;
  const void* input = nullptr;
  int32_t status = 0;
  bool chosen = false;  // the program has set the status since the last call
};
thread_local ThreadState state;

enum Fault { outside_domain = 1, pole = 2 };

void report(Fault fault, const void* element) {
  state.status = fault;
  if (!state.callback || state.mode & 1) return;
  const void* const input = state.input;
  state.chosen = false;
  state.callback(fault, element, input);
  state.input = input;  // the callback may have called one of these functions
  if (!state.chosen) state.status = fault;
}

// Neither zero, subnormal, infinite nor NaN.
template <class R>
bool ordinary(R size) {
  return (size >= std::numeric_limits<R>::min()) & (size <= std::numeric_limits<R>::max());
}

// A complex number of single precision that was made double beforehand, as it is computed in double anyway. Loops over
// these take half as many at once.
struct Single : std::complex<double> {
  using complex::complex;
};
template <class C>
constexpr bool is_single = std::is_same_v<C, Single> || std::is_same_v<C, std::complex<float>>;

template <class V>
OZR_INLINE auto bits_of(V v) {
  return (ozr::simd::Indices<std::remove_cvref_t<decltype(v[0])>, sizeof v>)v;
}
// Integers that are negative where a number is zero.
OZR_INLINE auto zeros_of(auto v) {
  const auto size = bits_of(v) << 1;
  return (size - 1) & ~size;
}

// Each operation: nanoseconds for a number in double precision, and what it does with an element: `on` answers every
// argument and reports faults. Whole blocks go through `plainly`, but for the elements that are `special`: the
// library's vector functions would take long over them. What is only `arithmetic` has the same bits in a vector and
// alone; most of it stays `in_registers`, where `suspects` gives negative integers for all special elements, and maybe
// for others.
namespace operation {

namespace in_vectors = ozr::in_vectors;

struct magnitude {
  static constexpr float nanoseconds = 0.15f;
  static constexpr bool arithmetic = true;
  template <class T>
  static void on(const std::complex<T>& a, T& r) {
    r = std::abs(a);
  }
  template <class R>
  static R square(std::complex<R> a) {
    return a.real() * a.real() + a.imag() * a.imag();
  }
  template <class R>
  static bool special(std::complex<R> a, R) {
    constexpr R least = std::numeric_limits<R>::min() / std::numeric_limits<R>::epsilon();
    // Rounded down, a sum out of range is the largest number.
    return !((square(a) >= least) & (square(a) < std::numeric_limits<R>::max())) & !((a.real() == 0) & (a.imag() == 0));
  }
  template <class R>
  static void plainly(std::complex<R> a, R& r) {
    r = std::sqrt(square(a));
  }
};
struct log {
  static constexpr float nanoseconds = 0.8f;
  template <class T>
  static void on(const T& a, T& r) {
    if (a == T(0)) report(pole, &a);
    if constexpr (!ozr::is_complex<T>)
      if (a < 0) report(outside_domain, &a);
    r = std::log(a);
  }
  template <std::floating_point R>
  static bool special(R a, auto) {
    return !ordinary(a);
  }
  template <std::floating_point R>
  static void plainly(R a, R& r) {
    r = in_vectors::log(ordinary(a) ? a : 1);
  }
  static bool special(std::complex<double> a, auto) {
    const double square = magnitude::square(a);
    return !((square >= 0x1p-960) & (square < std::numeric_limits<double>::max()));
  }
  template <class C>
  static void plainly(C a, C& r) {
    const Sum square = square_of_size(a);
    r = C(half_of_logarithm(square), in_vectors::atan2(a.imag(), a.real()));
  }

  // Near 1 the logarithm needs digits of the square that one number doesn't hold.
  struct Sum {
    double sum, rest;
  };
  static double half_of_logarithm(Sum a) { return 0.5 * (in_vectors::log(a.sum) + a.rest / a.sum); }
  template <class C>
  static Sum square_of_size(C a) {
    const double x = std::abs(a.real()), y = std::abs(a.imag()), larger = std::max(x, y), smaller = std::min(x, y);
    if constexpr (is_single<C>) return ordered_sum(larger * larger, smaller * smaller);
    const Sum first = square(larger), second = square(smaller);
    const Sum high = ordered_sum(first.sum, second.sum), low = sum_of(first.rest, second.rest);
    const Sum rest = sum_of(high.rest, low.sum), all = ordered_sum(high.sum, rest.sum);
    return {all.sum, all.rest + (rest.rest + low.rest)};
  }

 private:
  static Sum ordered_sum(double larger, double smaller) {
    const double sum = larger + smaller;
    return {sum, smaller - (sum - larger)};
  }
  static Sum sum_of(double a, double b) {
    const double sum = a + b, from_b = sum - a;
    return {sum, (a - (sum - from_b)) + (b - from_b)};
  }
  static Sum square(double a) {
    const double shifted = a * 0x8000001p0, upper = shifted - (shifted - a), lower = a - upper, high = a * a;
    return {high, ((upper * upper - high) + 2 * upper * lower) + lower * lower};
  }
};
struct multiply {
  static constexpr float nanoseconds = 0.1f;
  static constexpr bool in_registers = true;
  static constexpr bool without_faults = true;
  template <class T>
  static void plainly(T a, T b, T& r) {
    r = a * b;
  }
};
struct waves {
  static constexpr float nanoseconds = 1.2f;
  template <class R>
  static constexpr R largest_angle = sizeof(R) == 4 ? 0x1p24 : 0x1p23;  // of the vector functions
  template <class T>
  static constexpr bool one_by_one = std::is_same_v<T, std::complex<double>>;  // the errors of four functions add up
  template <class T>
  static void on(const T& a, T& sine, T& cosine) {
    if (std::isinf(std::real(a))) report(outside_domain, &a);
    const T angle = a;  // an output may be the input
    sine = std::sin(angle);
    cosine = std::cos(angle);
  }
  template <std::floating_point R>
  static bool special(R a, auto...) {
    return !(std::abs(a) <= largest_angle<R>);
  }
  static void plainly(double a, double& sine, double& cosine) {
    const double angle = special(a) ? 0 : a;
    sine = in_vectors::sin(angle);
    cosine = in_vectors::cos(angle);
  }
  // The C library's vectors would take angles over 10,000 one by one.
  static void plainly(float a, float& sine, float& cosine) {
    constexpr double right = 0x1.921fb54p0, rest = 0x1.10b4611a62633p-30;  // angle; its multiples are exact
    constexpr double whole = 0x1.8p52;                                     // beside it numbers lose their fractions
    const double angle = a, turns = (angle * (1 / (right + rest)) + whole) - whole;
    const float r = static_cast<float>((angle - turns * right) - turns * rest), square = r * r;
    const float odd = r + r * square * (-0x1.555546p-3f + square * (0x1.110738p-7f - square * 0x1.994314p-13f));
    const float even =
        1 - square * (0.5f - square * (0x1.55554ap-5f - square * (0x1.6c0c2cp-10f - square * 0x1.99e998p-16f)));
    const auto quarter = static_cast<uint32_t>(static_cast<int32_t>(turns));
    const auto turned = [](float size, uint32_t quarter) {
      return std::bit_cast<float>(std::bit_cast<uint32_t>(size) ^ (quarter & 2) << 30);
    };
    sine = turned(quarter & 1 ? even : odd, quarter);
    cosine = turned(quarter & 1 ? odd : even, quarter + 1);
  }
  template <class C>
  static bool special(C a, auto...) {
    return special(double{a.real()}) | !(std::abs(a.imag()) <= 700);
  }
  template <class C>
  static void plainly(C a, C& sine, C& cosine) {
    double s, c;
    plainly(double{a.real()}, s, c);
    const double even = in_vectors::cosh(a.imag()), odd = in_vectors::sinh(a.imag());
    sine = C(s * even, c * odd);
    cosine = C(c * even, -s * odd);
  }
};
struct power {
  static constexpr float nanoseconds = 3;
  template <class T>
  static constexpr bool judged_by_results = ozr::is_complex<T>;
  template <class T>
  static void on(const T& a, T exponent, T& r) {
    if constexpr (!ozr::is_complex<T>) {
      if (a == 0 && exponent < 0) report(pole, &a);
      if (a < 0 && exponent != std::floor(exponent)) report(outside_domain, &a);
    } else if (exponent == T(0)) {  // as for real numbers, 0 among them
      r = 1;
      return;
    } else if (a == T(0) && !(exponent.real() > 0)) {
      report(exponent.real() < 0 ? pole : outside_domain, &a);
    }
    // A large power has a large logarithm, whose angle would keep few digits in single precision.
    using Precise = std::conditional_t<std::is_same_v<T, std::complex<float>>, std::complex<double>, T>;
    if constexpr (std::is_same_v<T, std::complex<double>>)
      if (exponent.imag() == 0 && without_logarithm(a, exponent.real(), r)) return;
    r = static_cast<T>(std::pow(Precise(a), Precise(exponent)));
  }
  template <std::floating_point R>
  static bool special(R a, R exponent, R) {
    const R nothing = exponent > 0 ? 0 : -1;
    return !ordinary(exponent == std::floor(exponent) ? std::abs(a) : a) & !(std::abs(a) <= nothing);
  }
  template <std::floating_point R>
  static void plainly(R a, R exponent, R& r) {
    using Bits = std::conditional_t<sizeof(R) == 4, uint32_t, uint64_t>;
    const R size = std::abs(a), half = exponent / 2, power = in_vectors::pow(ordinary(size) ? size : 1, exponent);
    const bool odd = exponent == std::floor(exponent) && half != std::floor(half);
    const Bits sign = odd ? std::bit_cast<Bits>(R(-0.0)) : 0;
    const R result = power * (size == 0 ? 0 : 1);  // a choice between results would become a branch
    r = std::bit_cast<R>(std::bit_cast<Bits>(result) | (std::bit_cast<Bits>(a) & sign));
  }
  template <class R>
  static bool special(std::complex<double> a, std::complex<R> exponent, auto result) {
    const std::complex<R> r(result);
    constexpr R most = std::numeric_limits<R>::max();
    return (exponent == std::complex<R>(0)) | log::special(a, r) |
           !((std::abs(r.real()) <= most) & (std::abs(r.imag()) <= most));
  }
  template <class C>
  static void plainly(C a, auto exponent, C& r) {
    const double real = exponent.real(), imaginary = exponent.imag();
    const log::Sum square = log::square_of_size(a);
    const double logarithm = log::half_of_logarithm(square), angle = in_vectors::atan2(a.imag(), a.real());
    const double turned = real * angle + imaginary * logarithm;
    double size;  // which the logarithm alone would give only the digits that single precision needs
    if constexpr (is_single<C>) {
      size = in_vectors::exp(real * logarithm - imaginary * angle);
    } else {
      const double half = real / 2, power = in_vectors::pow(square.sum, half),
                   turn = in_vectors::exp(-imaginary * angle);
      const double none = 0 * (0x1p60 / std::min(power, turn));  // NaN if one is so small that digits are lost
      size = power * (1 + half * (square.rest / square.sum)) * turn + none;
    }
    r = C(size * in_vectors::cos(turned), size * in_vectors::sin(turned));
  }

 private:
  // In double precision the size goes its own way, except near 1, where the logarithm is short and has more digits.
  static bool without_logarithm(const std::complex<double>& a, double exponent, std::complex<double>& r) {
    const double square = std::norm(a);  // which may have left the range
    if (!(square > 4 || square < 0.25) || a == 0.0) return false;
    const double result = std::pow(std::abs(a), exponent);
    if (!std::isfinite(result)) return false;
    r = std::polar(result, exponent * std::arg(a));
    return true;
  }
};
struct complex_root : power {
  template <class T>
  static constexpr bool one_by_one = true;
  template <class T>
  static void on(const T& a, T, T& r) {
    r = std::sqrt(a);
  }
};
// Common powers, which plain arithmetic gives.
struct square : multiply {
  template <class T>
  static void plainly(T a, auto, T& r) {
    r = a * a;
  }
};
struct cube : square {
  template <class T>
  static void plainly(T a, auto, T& r) {
    r = a * a * a;
  }
};
struct reciprocal : power {
  static constexpr float nanoseconds = 0.12f;
  static constexpr bool in_registers = true;
  static bool special(auto a, auto...) { return a == 0; }
  static auto suspects(auto a, auto...) { return zeros_of(a); }
  template <class V>
  static void plainly(V a, auto, V& r) {
    r = 1 / a;
  }
};
struct root : reciprocal {
  static constexpr float nanoseconds = 0.2f;
  static bool special(auto a, auto...) { return a < 0; }
  static auto suspects(auto a, auto...) { return bits_of(a); }
  template <class V>
  static void plainly(V a, auto, V& r) {
    if constexpr (std::is_floating_point_v<V>) {
      r = std::sqrt(a);
    } else {
#pragma GCC unroll 16
      for (size_t l = 0; l < sizeof(V) / sizeof a[0]; ++l) r[l] = std::sqrt(a[l]);
    }
    r += 0;  // of -0 it is 0
  }
};
struct phase {
  static constexpr float nanoseconds = 1.2f;
  template <class T>
  static void on(const T& a, std::complex<T>& r) {
    if (std::isinf(a)) report(outside_domain, &a);
    r = {std::cos(a), std::sin(a)};
  }
  template <class R>
  static bool special(R a, std::complex<R>) {
    return waves::special(a);
  }
  template <class R>
  static void plainly(R a, std::complex<R>& r) {
    R sine, cosine;
    waves::plainly(a, sine, cosine);
    r = {cosine, sine};
  }
};
struct ratio {
  static constexpr float nanoseconds = 0.15f;
  static constexpr bool in_registers = true;
  template <class T>
  static void on(const T& a, const T& b, T c1, T c2, T c3, T c4, T& r) {
    const T below = c3 * b + c4;
    if (below == 0) report(pole, &b);
    r = (c1 * a + c2) / below;
  }
  static bool special(auto, auto b, auto, auto, auto c3, auto c4, auto) { return c3 * b + c4 == 0; }
  static auto suspects(auto, auto b, auto, auto, auto c3, auto c4, auto) { return zeros_of(c3 * b + c4); }
  template <class V>
  static void plainly(V a, V b, auto c1, auto c2, auto c3, auto c4, V& r) {
    r = (c1 * a + c2) / (c3 * b + c4);
  }
};

}  // namespace operation

template <class Operation, class... A>
[[gnu::noinline]] void on_element(int32_t i, ozr::VectorArguments<A...> arguments) {
  arguments.call_on_element(i, [](auto&&... elements) { Operation::on(elements...); });
}

template <class V>
constexpr int lanes = sizeof(V) / sizeof(std::declval<V>()[0]);
template <bool upper, class V>
OZR_INLINE auto half(V v) {
  return [&]<int... l>(std::integer_sequence<int, l...>) {
    return __builtin_shufflevector(v, v, (l + upper * lanes<V> / 2)...);
  }
  (std::make_integer_sequence<int, lanes<V> / 2>{});
}
template <class V>
OZR_INLINE auto joined(V lower, V upper) {
  return [&]<int... l>(std::integer_sequence<int, l...>) { return __builtin_shufflevector(lower, upper, l...); }
  (std::make_integer_sequence<int, 2 * lanes<V>>{});
}

constexpr int any = 0, few = -1;

// So many elements of one vector as a register holds, or a `few` that don't fill it. The increment is known to be 1 or
// 2, or it can be `any`.
template <int bytes, int known, class T>
struct Elements {
  using R = ozr::real_t<std::remove_const_t<T>>;
  using Vector = ozr::simd::Vector<R, bytes>;
  static constexpr int count = bytes / sizeof(T), parts = sizeof(T) / sizeof(R);

  T* first;
  int64_t increment;
  int32_t present = count;

  OZR_INLINE Vector load(int k) const { return at(k).load(); }
  OZR_INLINE void store(int k, Vector v) const { at(k).store(v); }

 private:
  template <int, int, class>
  friend struct Elements;
  using Piece = std::conditional_t<sizeof(T) == 4, float, double>;  // an element, moved at once
  using Pieces = ozr::simd::Vector<Piece, bytes>;

  OZR_INLINE Elements at(int k) const { return {first + k * count * increment, increment, present}; }
  OZR_INLINE auto half(int which) const {
    return Elements<bytes / 2, known, T>{first + which * (count / 2) * increment, increment,
                                         present - which * (count / 2)};
  }
  // Of a few it repeats the last one, which may lie before `first` in the second half of a vector.
  OZR_INLINE T* element(int l) const {
    return first + int64_t{known == few ? std::min(l, present - 1) : l} * increment;
  }
  OZR_INLINE Vector load() const {
    const R* const from = reinterpret_cast<const R*>(element(0));
    if constexpr (known == 1 || count == 1) {
      return ozr::vector_at<bytes>(from);
    } else if constexpr (known == 2) {
      constexpr int all = count * parts, overlap = parts;  // not beyond the last element
      const Vector lower = ozr::vector_at<bytes>(from), upper = ozr::vector_at<bytes>(from + all - overlap);
      return ozr::simd::shuffle(lower, upper, [](int l) {
        const int at = 2 * l - l % parts;
        return at < all ? at : at + overlap;
      });
    } else if constexpr (bytes > 16) {
      return joined(half(0).load(), half(1).load());
    } else {
      Pieces pieces;
#pragma GCC unroll 4
      for (int l = 0; l < count; ++l) {
        Piece piece;
        std::memcpy(&piece, static_cast<const void*>(element(l)), sizeof piece);
        pieces[l] = piece;
      }
      return (Vector)pieces;
    }
  }
  OZR_INLINE void store(Vector v) const {
    if constexpr (known == 1 || count == 1) {
      ozr::vector_at<bytes>(reinterpret_cast<R*>(first)) = v;
    } else if constexpr (bytes > 16) {
      half(0).store(::half<false>(v));
      half(1).store(::half<true>(v));
    } else {
#pragma GCC unroll 4
      for (int l = 0; l < count; ++l)
        if (known != few || l < present) store_one(l, v);
    }
  }
  OZR_INLINE void store_one(int l, Vector v) const {
    const Piece piece = ((Pieces)v)[l];
    std::memcpy(static_cast<void*>(first + l * increment), &piece, sizeof piece);
  }
};

// Copies elements side by side, and repeats the last one up to `padded`. They are put together in registers, as a
// vector takes long to load where its elements were just stored one by one.
template <int bytes, class T, class Computed>
OZR_INLINE void pack(const T* first, int64_t increment, int32_t count, int32_t padded, Computed* room) {
  constexpr int32_t together = bytes / sizeof(Computed), loaded = together * sizeof(T);
  for (int32_t l = 0; l < padded; l += together) {
    const T* const from = first + l * increment;
    const auto numbers = count - l >= together ? Elements<loaded, any, const T>{from, increment}.load(0)
                                               : Elements<loaded, few, const T>{from, increment, count - l}.load(0);
    if constexpr (std::is_same_v<Computed, Single>)
      ozr::vector_at<bytes>(reinterpret_cast<double*>(room + l)) =
          __builtin_convertvector(numbers, ozr::simd::Vector<double, bytes>);
    else ozr::vector_at<bytes>(reinterpret_cast<ozr::real_t<T>*>(room + l)) = numbers;
  }
}

// Some elements of a vector, side by side: where they lie, or in a room of their own.
template <class T, class Computed>
struct Block {
  T* first;
  int64_t increment;
  std::remove_const_t<Computed>* room;
  Computed* packed;
};
template <class Operand>
constexpr bool is_block = requires(Operand block) {
  block.packed;
};
template <class Operand>
constexpr bool is_output = requires(Operand block) {
  *block.packed = *block.room;
};

// What an operation gets of a block or a constant.
template <class Operand>
auto& element(Operand& operand, int l) {
  if constexpr (is_block<Operand>) return operand.packed[l];
  else return operand;
}

// Results may go to their place at once, unless an argument lies there that is still needed if it turns out special.
template <class Output, class Operand>
void keep_apart(Output& output, const Operand& input, int count) {
  if constexpr (is_output<Output> && is_block<Operand> && !is_output<Operand>) {
    const void *const end = output.first + count, *const end_of_input = input.first + count;
    if (input.packed == input.room || (input.first < end && output.first < end_of_input)) output.packed = output.room;
  }
}

// A number in one register. The compiler would move the parts of a complex one by one, and a few numbers by an
// instruction that takes long to begin.
template <class T>
OZR_INLINE auto whole(const T& number) {
  using Half = std::conditional_t<sizeof(T) == 4, float, double>;
  std::conditional_t<sizeof(T) == 16, ozr::simd::Vector<double, 16>, Half> all;
  std::memcpy(&all, &number, sizeof all);
  asm("" : "+x"(all));
  return all;
}
template <class T>
void copy_whole(const T& from, T& to) {
  const auto all = whole(from);
  std::memcpy(static_cast<void*>(&to), &all, sizeof all);
}
inline void copy_whole(const Single& from, std::complex<float>& to) { to = std::complex<float>(from); }

template <class Operand>
void store(const Operand& operand, int first, int end) {
  if constexpr (is_output<Operand>) {
    if (operand.packed != operand.room) return;
    if constexpr (std::is_same_v<decltype(operand.first), decltype(operand.room)>)
      if (operand.increment == 1 && end - first > 16)
        return void(std::memcpy(static_cast<void*>(operand.first + first), operand.room + first,
                                static_cast<size_t>(end - first) * sizeof *operand.room));
#pragma GCC unroll 4
    for (int l = first; l < end; ++l) copy_whole(operand.room[l], operand.first[l * operand.increment]);
  }
}

template <class Operation>
constexpr bool is_arithmetic = requires {
  Operation::arithmetic;
};
template <class Operation, class T>
constexpr bool one_by_one = requires {
  requires Operation::template one_by_one<T>;
};
// Whether an element is special shows in its results, too.
template <class Operation, class T>
constexpr bool judged_by_results = requires {
  requires Operation::template judged_by_results<T>;
};
template <class Operation>
constexpr bool has_faults = !requires {
  Operation::without_faults;
};

// All elements go through whole vectors, also the last ones, so that no result hangs on the place of its element.
template <int bytes, class Operation, bool single = false, class T, class... A>
void in_blocks(int32_t n, ozr::VectorArguments<const T*, A...> arguments) {
  using R = std::conditional_t<single, double, ozr::real_t<T>>;
  constexpr int least = is_arithmetic<Operation> ? 1 : 64 / sizeof(R), most = 256;
  constexpr bool looks_later =
      judged_by_results<Operation, T> || (bytes == 16 && sizeof(R) == 8);  // SSE2 can't compare such numbers in a loop
  constexpr int vectors = 1 + (std::is_pointer_v<A> + ...);
  alignas(64) std::byte rooms[vectors][most * sizeof(std::complex<R>)];
  int count;
  for (int32_t i = 0; i < n; i += count) {
    const int padded = std::clamp((n - i) / least, 1, most / least) * least;
    count = std::min(padded, n - i);
    auto* next_room = rooms;
    const auto block = [&](auto* first, int64_t increment) {
      using Element = std::remove_pointer_t<decltype(first)>;
      using InDouble = std::conditional_t<std::is_const_v<Element>, const Single, Single>;
      using Computed = std::conditional_t<single, InDouble, Element>;
      auto* const room = reinterpret_cast<std::remove_const_t<Computed>*>(next_room++);
      first += i * increment;
      if constexpr (!single)
        if (increment == 1 && count == padded) return Block<Element, Computed>{first, increment, room, first};
      if constexpr (std::is_const_v<Element>) pack<bytes>(first, increment, count, padded, room);
      return Block<Element, Computed>{first, increment, room, room};
    };
    arguments.call_with(block, [&](auto... all) {
      const auto special = [&](int l) {
        if constexpr (has_faults<Operation>) return Operation::special(element(all, l)...);
        else return false;
      };
      const auto keep_from_all = [&](auto& output) { (keep_apart(output, all, count), ...); };
      if constexpr (has_faults<Operation>) (keep_from_all(all), ...);
      std::conditional_t<sizeof(R) == 8, int64_t, int32_t> any = 0;
      {
        [[maybe_unused]] const std::conditional_t<is_arithmetic<Operation> && !judged_by_results<Operation, T>, int,
                                                  ozr::ToNearest>
            rounding{};
#pragma GCC ivdep
#pragma GCC unroll 1
        for (int l = 0; l < padded; ++l) {
          if constexpr (!looks_later) any |= special(l);
          Operation::plainly(element(all, l)...);
        }
      }
      if constexpr (looks_later)
        for (int l = 0; l < padded; ++l) any |= special(l);
      if (!any) {
        (store(all, 0, count), ...);
      } else {
        for (int l = 0; l < count; ++l) {
          if (special(l)) on_element<Operation>(i + l, arguments);
          else (store(all, l, l + 1), ...);
        }
      }
    });
  }
}

template <class... A>
bool all_increments(const ozr::VectorArguments<A...>& arguments, int64_t same) {
  bool all = true;
  const auto look = [&](auto* first, int64_t increment) {
    all &= increment == same;
    return first;
  };
  arguments.call_with(look, [](auto...) {});
  return all;
}

// ---- arithmetic: in registers from end to end, with the same bits in any place ----

template <class R, int bytes>
struct Complexes {
  ozr::simd::Vector<R, bytes> parts;
  friend OZR_INLINE Complexes operator*(Complexes a, Complexes b) { return {ozr::core::products(a.parts, b.parts)}; }
  OZR_INLINE operator ozr::simd::Vector<R, bytes>() const { return parts; }
};

template <class V>
OZR_INLINE bool any_negative(V integers) {
  if constexpr (sizeof(V) > 16) return any_negative(half<false>(integers) | half<true>(integers));
  else if constexpr (sizeof integers[0] == 8) return __builtin_ia32_movmskpd((ozr::simd::Vector<double, 16>)integers);
  else return __builtin_ia32_movmskps((ozr::simd::Vector<float, 16>)integers);
}

template <class Operation, class... A>
void alone(int32_t i, A... all) {
  ozr::VectorArguments(all...).call_on_element(i, [=](auto&&... elements) {
    if (Operation::special(elements...)) on_element<Operation>(i, ozr::VectorArguments(all...));
    else Operation::plainly(elements...);
  });
}

// As many elements as so many registers hold, or the `few` that are present.
template <class Operation, int bytes, int known, int registers, class T, class... A>
OZR_INLINE void in_registers(int32_t i, int32_t present, const T* input, A... others) {
  using Vector = ozr::simd::Vector<ozr::real_t<T>, bytes>;
  using Number = std::conditional_t<ozr::is_complex<T>, Complexes<ozr::real_t<T>, bytes>, Vector>;
  using Input = Elements<bytes, known, const T>;
  using Output = Elements<bytes, known, T>;
  const auto elements = [=](auto* first, int64_t increment) {
    return Elements<bytes, known, std::remove_pointer_t<decltype(first)>>{first + i * increment, increment, present};
  };
  const ozr::VectorArguments arguments(input, others...);
  arguments.call_with(
      elements, [&](auto... all) __attribute__((always_inline)) {
        Number results[registers];
        const auto operand = [&](auto of, int k) -> decltype(auto) {
          if constexpr (std::is_same_v<decltype(of), Output>) return (results[k]);
          else if constexpr (std::is_same_v<decltype(of), Input>) return Number{of.load(k)};
          else return of;
        };
#pragma GCC unroll 4
        for (int k = 0; k < registers; ++k) Operation::plainly(operand(all, k)...);
        const Output output = std::get<Output>(std::tuple(all...));
        if constexpr (has_faults<Operation>) {
          auto suspects = Operation::suspects(operand(all, 0)...);
#pragma GCC unroll 4
          for (int k = 1; k < registers; ++k) suspects |= Operation::suspects(operand(all, k)...);
          if (any_negative(suspects)) [[unlikely]] {
            for (int l = 0; l < present; ++l) alone<Operation>(i + l, input, others...);
            return;
          }
        }
#pragma GCC unroll 4
        for (int k = 0; k < registers; ++k) output.store(k, results[k]);
      });
}

// Gives how many elements are done: the others don't fill the smallest register.
template <class Operation, int bytes, int known, int registers, class... A>
OZR_INLINE int32_t arithmetic(int32_t i, int32_t n, A... all) {
  constexpr int together = registers * bytes / sizeof(*std::get<0>(std::tuple(all...)));
  for (; n - i >= together; i += together) in_registers<Operation, bytes, known, registers>(i, together, all...);
  if constexpr (registers > 1) return arithmetic<Operation, bytes, known, 1>(i, n, all...);
  else if constexpr (bytes > 16) return arithmetic<Operation, bytes / 2, known, 1>(i, n, all...);
  else return i;
}

// GCC would load neighbours as a vector where they were just stored one by one, which takes longer than a short call.
template <class A>
OZR_INLINE A apart(A argument) {
  if constexpr (std::is_pointer_v<A> || std::is_integral_v<A>) asm("" : "+r"(argument));
  else if constexpr (std::is_same_v<A, std::complex<double>>) return {apart(argument.real()), apart(argument.imag())};
  else copy_whole(A(argument), argument);
  return argument;
}

template <class Operation, class... A>
void one_at_a_time(int32_t n, ozr::VectorArguments<A...> arguments) {
#pragma GCC unroll 4
  for (int32_t i = 0; i < n; ++i)
    arguments.call_on_element(i, [](auto&&... elements) { Operation::plainly(elements...); });
}

template <class Operation, class T, class... A>
void kernel(int32_t n, const T* input, A... others) {
  const ozr::VectorArguments<const T*, A...> arguments(input, others...);
  constexpr bool gaps = (std::is_same_v<A, int32_t> || ...);
  if constexpr (requires { Operation::in_registers; }) {
    if constexpr (gaps)
      if (all_increments(arguments, 1))
        return arguments.call_with([](auto* first, int64_t) { return first; },
                                   [n](auto... all) { kernel<Operation>(n, all...); });
    const bool twos = all_increments(arguments, 2);
    // Products are done sooner than their operands are put together.
    if constexpr (gaps && !has_faults<Operation> && !ozr::is_complex<T>)
      if (!twos) return one_at_a_time<Operation>(n, arguments);
    ozr::with_vectors([=]<int bytes> {
      constexpr int eight = std::min<int>(bytes, 8 * sizeof(T));  // more would take long to put together
      int32_t done = 0;
      if constexpr (!gaps) done = arithmetic<Operation, bytes, 1, 4>(0, n, apart(input), apart(others)...);
      else if (twos) done = arithmetic<Operation, eight, 2, 1>(0, n, apart(input), apart(others)...);
      else done = arithmetic<Operation, eight, any, 1>(0, n, apart(input), apart(others)...);
      if (done < n) in_registers<Operation, 16, few, 1>(done, n - done, apart(input), apart(others)...);
    });
  } else if constexpr (one_by_one<Operation, T>) {
    for (int32_t i = 0; i < n; ++i) on_element<Operation>(i, arguments);
  } else if constexpr (!gaps) {  // the loops cost more to compile than increments to use
    const auto with_increment = [](auto argument) {
      if constexpr (std::is_pointer_v<decltype(argument)>) return std::tuple(argument, 1);
      else return std::tuple(argument);
    };
    std::apply([n](auto... all) { kernel<Operation>(n, all...); },
               std::tuple_cat(with_increment(input), with_increment(others)...));
  } else {
    ozr::with_vectors([=]<int bytes> {
      const ozr::VectorArguments<const T*, A...> all(apart(input), apart(others)...);
      if constexpr (std::is_same_v<T, std::complex<float>> && !is_arithmetic<Operation>) {
        const int32_t rest = n % 16, few = rest <= 8 ? rest : 0;
        in_blocks<bytes, Operation>(n - few, all);
        all.call_from(n - few, [=](auto... last) {
          in_blocks<bytes, Operation, true>(few, ozr::VectorArguments<const T*, A...>(last...));
        });
      } else {
        in_blocks<bytes, Operation>(n, all);
      }
    });
  }
}

void* this_module() {
  static constinit std::atomic<void*> module{nullptr};  // with a guard, a child could wait for a thread of its parent
  if (!module) module = ozr::platform::module_around(reinterpret_cast<const void*>(&this_module));
  return module;
}

template <class Operation, class Input, class... A>
void run(int32_t n, const Input* input, A... others) {
  if constexpr (std::is_same_v<Operation, operation::power>) {
    const Input exponent = std::get<Input>(std::tuple(others...));
    if (exponent == Input(2)) return run<operation::square>(n, input, others...);
    if (exponent == Input(3)) return run<operation::cube>(n, input, others...);
    if constexpr (!ozr::is_complex<Input>) {
      if (exponent == Input(-1)) return run<operation::reciprocal>(n, input, others...);
      if (exponent == Input(0.5)) return run<operation::root>(n, input, others...);
    } else if (exponent == Input(0.5)) {
      return run<operation::complex_root>(n, input, others...);
    }
  }
  constexpr bool plain = Operation::nanoseconds < 0.5f;
  constexpr float for_input = ozr::is_complex<Input> && !plain ? 2.5f : sizeof(Input) / 8.0f;
  constexpr float nanoseconds = one_by_one<Operation, Input> ? 50 : Operation::nanoseconds * for_input;
  constexpr float from_memory = 0.022f * sizeof(Input), least_worth_asking = 250;
  const bool waits = plain && n > static_cast<int32_t>((512 << 10) / sizeof(Input));
  const float cost = 50 * (waits ? std::max(nanoseconds, from_memory) : nanoseconds);
  ThreadState& own = *apart(&state);  // looked up once
  own.status = 0;
  own.input = input;
  if (nanoseconds * static_cast<float>(n) < least_worth_asking) kernel<Operation>(n, input, apart(others)...);
  else ozr::entry::vector_loop(&kernel<Operation, Input, A...>, cost, this_module(), n, input, others...);
  own.input = nullptr;
  own.chosen = false;
}

}  // namespace

extern "C" {

ozr_zpk_callback ozr_zpk_kernel_GetErrorCallBack() { return state.callback; }
void ozr_zpk_kernel_SetErrorCallBack(ozr_zpk_callback callback) { state.callback = callback; }
uint32_t ozr_zpk_kernel_GetMode() { return state.mode; }
uint32_t ozr_zpk_kernel_SetMode(uint32_t mode) { return std::exchange(state.mode, mode); }
void ozr_zpk_kernel_SetInterfInputVectorPointer(const void* input) { state.input = input; }
int32_t ozr_zpk_kernel_GetErrStatus() { return state.status; }
void ozr_zpk_kernel_SetErrStatus(int32_t status) {
  state.status = status;
  state.chosen = true;
}

#define DEFINE(name, op, ...)                             \
  void ozr_zpk_##name(OZR_PARAMS(__VA_ARGS__)) {          \
    const ozr::core::CallReport report("ozr_zpk_" #name); \
    run<operation::op>(OZR_NAMES(__VA_ARGS__));           \
  }
OZR_ZPK_FUNCTIONS(DEFINE)

}  // extern "C"
