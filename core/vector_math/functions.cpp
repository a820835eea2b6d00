// Mathematical functions of vectors: serial kernels, and the functions that hand them to the threaded loops.
#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <concepts>
#include <cstddef>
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

// Each operation: nanoseconds for a number in double precision, and what it does with an element: `on` answers every
// argument and reports faults. Whole blocks go through `plainly`, but for the elements that are `special`: the
// library's vector functions would take long over them. What is only `arithmetic` has the same bits in a vector and
// alone.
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
    if constexpr (std::is_same_v<C, std::complex<float>>) return ordered_sum(larger * larger, smaller * smaller);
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
  static constexpr bool arithmetic = true;
  static constexpr bool cubes = false;
};
struct cube : multiply {
  static constexpr bool cubes = true;  // both factors are one vector, which is read once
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
    // The C library's vectors can go beyond.
    const auto within_one = [](double x) { return std::min(1.0, std::max(-1.0, x)); };
    sine = within_one(in_vectors::sin(angle));
    cosine = within_one(in_vectors::cos(angle));
  }
  // The C library's vectors would take angles over 10,000 one by one.
  static void plainly(float a, float& sine, float& cosine) {
    constexpr double right = 0x1.921fb54p0, rest = 0x1.10b4611a62633p-30;  // angle; its multiples are exact
    constexpr double whole = 0x1.8p52;                                     // beside it numbers lose their fractions
    const double angle = a, turns = (angle * (1 / (right + rest)) + whole) - whole;
    const float r = static_cast<float>((angle - turns * right) - turns * rest), square = r * r;
    const float sum = r + r * square * (-0x1.555546p-3f + square * (0x1.110738p-7f - square * 0x1.994314p-13f));
    const float odd = std::copysign(sum, r);  // the sine of -0 is -0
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
    } else if (exponent == T(0.5)) {  // the way over the logarithm makes NaN of infinite parts
      r = std::sqrt(a);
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
    if constexpr (std::is_same_v<C, std::complex<float>>) {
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
    const double square = std::norm(a), size = std::abs(a);  // which may both have left the range
    if (!(square > 4 || square < 0.25) || !ordinary(size)) return false;
    const double result = std::pow(size, exponent);
    if (!std::isfinite(result)) return false;
    r = std::polar(result, exponent * std::arg(a));
    return true;
  }
};
// Roots of complex numbers, which have a function of their own.
struct root : power {
  template <class T>
  static constexpr bool one_by_one = true;
};
// Those of real numbers that plain arithmetic gives, beside squares and cubes.
struct common_power : power {
  static constexpr float nanoseconds = 0.2f;
  static constexpr bool arithmetic = true;
  static bool is(auto exponent) { return exponent == -1 || exponent == 0.5; }
  template <class R>
  static bool special(R a, R exponent, R) {
    return exponent < 0 ? a == 0 : a < 0;
  }
  template <class R>
  static void plainly(R a, R exponent, R& r) {
    r = exponent < 0 ? 1 / a : std::sqrt(a) + 0;  // the root of -0 is 0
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
  static constexpr bool arithmetic = true;
  template <class T>
  static void on(const T& a, const T& b, T c1, T c2, T c3, T c4, T& r) {
    const T below = c3 * b + c4;
    if (below == 0) report(pole, &b);
    r = (c1 * a + c2) / below;
  }
  static bool special(auto, auto b, auto, auto, auto c3, auto c4, auto) { return c3 * b + c4 == 0; }
  template <class R>
  static void plainly(R a, R b, R c1, R c2, R c3, R c4, R& r) {
    r = (c1 * a + c2) / (c3 * b + c4);
  }
};

}  // namespace operation

template <class Operation, class... A>
[[gnu::noinline]] void on_element(int32_t i, ozr::VectorArguments<A...> arguments) {
  arguments.call_on_element(i, [](auto&&... elements) { Operation::on(elements...); });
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

// Some elements of a vector, side by side: where they lie, or in a room of their own.
template <class T>
struct Block {
  T* first;
  int64_t increment;
  T* packed;
  static constexpr bool is_output = !std::is_const_v<T>;

  void store(int from, int end) const {
    if constexpr (is_output) {
      if (packed == first) return;
      if (increment == 1 && end - from > 16) return void(std::copy(packed + from, packed + end, first + from));
#pragma GCC unroll 4
      for (int l = from; l < end; ++l) first[l * increment] = packed[l];
    }
  }
};

// What an operation gets of a block or a constant.
template <class Operand>
decltype(auto) element(const Operand& operand, int l) {
  if constexpr (requires { operand.packed; }) return (operand.packed[l]);
  else return Operand(operand);
}
template <class Operand>
void store(const Operand& operand, int from, int end) {
  if constexpr (requires { operand.packed; }) operand.store(from, end);
}
// Whether results may go to their place at once: no argument lies there that is still needed if it turns out special.
template <class T, class Operand>
bool apart(const Block<T>& result, const Operand& operand, int count) {
  if constexpr (requires { requires !Operand::is_output; }) {
    const void *const end = result.first + count, *const end_of_operand = operand.first + count;
    return operand.packed == operand.first && (end <= operand.first || end_of_operand <= result.first);
  }
  return true;
}

// All elements go through whole vectors, also the last ones, so that no result hangs on the place of its element.
template <class Operation, class T, class... A>
OZR_INLINE void in_blocks(int32_t n, const ozr::VectorArguments<const T*, A...>& arguments) {
  using R = ozr::real_t<T>;
  using Computed = std::conditional_t<ozr::is_complex<T>, double, R>;
  constexpr int least = is_arithmetic<Operation> ? 1 : 64 / sizeof(Computed), most = 256;
  constexpr int vectors = 1 + (std::is_pointer_v<A> + ...);
  alignas(64) std::byte rooms[vectors][most * sizeof(std::complex<R>)];
  int count;
  for (int32_t i = 0; i < n; i += count) {
    const int padded = std::clamp((n - i) / least, 1, most / least) * least;
    count = std::min(padded, n - i);
    auto* next_room = rooms;
    const auto block = [&]<class E>(E* first, int64_t increment) {
      auto* const room = reinterpret_cast<std::remove_const_t<E>*>(next_room++);
      first += i * increment;
      if constexpr (std::is_const_v<E>) {
        if (increment == 1 && count == padded) return Block<E>{first, increment, first};
        const auto pack = [=](int64_t step) __attribute__((always_inline)) {
#pragma GCC unroll 4
          for (int l = 0; l < count; ++l) room[l] = first[l * step];
        };
        increment == 2 ? pack(2) : pack(increment);  // the parts of complex numbers
        std::fill(room + count, room + padded, room[count - 1]);
      }
      return Block<E>{first, increment, room};
    };
    arguments.call_with(
        block, [&](auto... all) __attribute__((always_inline)) {
          const auto special = [&](int l) { return Operation::special(element(all, l)...); };
          const auto place = [&]<class Operand>(Operand& result) {
            if constexpr (requires { requires Operand::is_output; })
              if (result.increment == 1 && count == padded && (apart(result, all, count) && ...))
                result.packed = result.first;
          };
          (place(all), ...);
          std::conditional_t<sizeof(R) == 8, int64_t, int32_t> any = 0;
          {
            [[maybe_unused]] const std::conditional_t<is_arithmetic<Operation>, int, ozr::ToNearest> rounding{};
#pragma GCC ivdep
#pragma GCC unroll 1
            for (int l = 0; l < padded; ++l) {
              if constexpr (!judged_by_results<Operation, T>) any |= special(l);
              Operation::plainly(element(all, l)...);
            }
          }
          if constexpr (judged_by_results<Operation, T>)
            for (int l = 0; l < padded; ++l) any |= special(l);
          if (!any) return (store(all, 0, count), ...);
          for (int l = 0; l < count; ++l) {
            if (special(l)) on_element<Operation>(i + l, arguments);
            else (store(all, l, l + 1), ...);
          }
        });
  }
}

// Products of whole vectors. Left to the compiler, those of some complex numbers would be fused.
template <bool cubes, class T, class Vector>
OZR_INLINE Vector products(Vector x, Vector y) {
  const auto times_y = [=](Vector x) __attribute__((always_inline))->Vector {
    if constexpr (ozr::is_complex<T>) return ozr::core::products(x, y);
    else return x * y;
  };
  return cubes ? times_y(times_y(x)) : times_y(x);
}
template <int bytes, bool cubes, class T>
OZR_INLINE void multiply_neighbours(const T* a, const T* b, T* r) {
  using R = ozr::real_t<T>;
  if constexpr (bytes == sizeof(R)) {  // a vector of one number would go through memory
    *r = products<cubes, T>(*a, *b);
  } else {
    const auto at = [](const T* x) -> auto& { return ozr::vector_at<bytes>(reinterpret_cast<const R*>(x)); };
    const ozr::simd::Vector<R, bytes> x = at(a), y = cubes ? x : at(b);
    ozr::vector_at<bytes>(reinterpret_cast<R*>(r)) = products<cubes, T>(x, y);
  }
}
// Two complex numbers of half a vector each.
template <bool cubes, class T>
OZR_INLINE void multiply_pair(const T* a, int64_t step_a, const T* b, int64_t step_b, T* r, int64_t step_r) {
  using Pair = ozr::simd::Vector<double, 16>;
  using Vector = ozr::simd::Vector<float, 16>;
  const auto pair = [](const T* x, int64_t step) {
    return Vector(Pair{std::bit_cast<double>(x[0]), std::bit_cast<double>(x[step])});
  };
  const Vector x = pair(a, step_a), y = cubes ? x : pair(b, step_b);
  const auto both = Pair(products<cubes, T>(x, y));
  r[0] = std::bit_cast<T>(double{both[0]});
  r[step_r] = std::bit_cast<T>(double{both[1]});
}
template <int bytes, bool cubes, class T>
OZR_INLINE void multiply(int32_t n, const T* a, int64_t step_a, const T* b, int64_t step_b, T* r, int64_t step_r) {
  constexpr int32_t lanes = bytes / sizeof(T);
  int32_t i = 0;
  if (step_a == 1 && step_b == 1 && step_r == 1)
#pragma GCC unroll 4
    for (; i + lanes <= n; i += lanes) multiply_neighbours<bytes, cubes>(a + i, b + i, r + i);
  if constexpr (std::is_same_v<T, std::complex<float>>)
#pragma GCC unroll 2
    for (; i + 2 <= n; i += 2)
      multiply_pair<cubes>(a + i * step_a, step_a, b + i * step_b, step_b, r + i * step_r, step_r);
  const auto apart = [=](int64_t step_a, int64_t step_b, int64_t step_r) __attribute__((always_inline)) {
#pragma GCC unroll 4
    for (int32_t l = i; l < n; ++l)
      multiply_neighbours<sizeof(T), cubes>(a + l * step_a, b + l * step_b, r + l * step_r);
  };
  const bool parts = step_a == 2 && step_b == 2 && step_r == 2;  // of complex numbers
  parts ? apart(2, 2, 2) : apart(step_a, step_b, step_r);
}

// Processors without AVX2 take one element after the other. Inlined, it would wait for the arguments, which the entry
// keeps in memory during its first call.
template <class Operation, class T, class... A>
[[gnu::noinline]] void kernel(int32_t n, const T* input, A... others) {
  const ozr::VectorArguments<const T*, A...> arguments(input, others...);
  if constexpr (std::is_base_of_v<operation::multiply, Operation>)
    ozr::with_vectors([=]<int bytes> { multiply<bytes, Operation::cubes>(n, input, others...); });
  else if (one_by_one<Operation, T> || ozr::vector_bytes() < 32)
    for (int32_t i = 0; i < n; ++i) on_element<Operation>(i, arguments);
  else if constexpr (!one_by_one<Operation, T>)
    ozr::with_vectors<32>([&arguments, n]<int> { in_blocks<Operation>(n, arguments); });
}

void* this_module() {
  static constinit std::atomic<void*> module{nullptr};  // with a guard, a child could wait for a thread of its parent
  if (!module) module = ozr::platform::module_around(reinterpret_cast<const void*>(&this_module));
  return module;
}

template <class Operation, class Input, class... A>
void run(int32_t n, const Input* input, A... others) {
  if constexpr (std::is_same_v<Operation, operation::power>) {
    const auto& [step, exponent, result, result_step] = std::tie(others...);
    if (exponent == Input(2)) return run<operation::multiply>(n, input, step, input, step, result, result_step);
    if (exponent == Input(3)) return run<operation::cube>(n, input, step, input, step, result, result_step);
    if constexpr (!ozr::is_complex<Input>) {
      if (operation::common_power::is(exponent)) return run<operation::common_power>(n, input, others...);
    } else if (exponent == Input(0.5)) {
      return run<operation::root>(n, input, others...);
    }
  }
  constexpr float for_input = ozr::is_complex<Input> && !is_arithmetic<Operation> ? 2.5f : sizeof(Input) / 8.0f;
  constexpr float nanoseconds = one_by_one<Operation, Input> ? 50 : Operation::nanoseconds * for_input;
  constexpr float least_worth_asking = 250;
  ThreadState& own = state;
  own.status = 0;
  own.input = input;
  if (nanoseconds * static_cast<float>(n) < least_worth_asking) kernel<Operation>(n, input, others...);
  else ozr::entry::vector_loop(&kernel<Operation, Input, A...>, 50 * nanoseconds, this_module(), n, input, others...);
  own.input = nullptr;
  own.chosen = false;
}

// Increments cost less to use than loops without them to compile.
template <class Operation, class... A>
void run_with_increments(int32_t n, A... all) {
  if constexpr ((std::is_same_v<A, int32_t> || ...)) {
    run<Operation>(n, all...);
  } else {
    const auto with_increment = [](auto argument) {
      if constexpr (std::is_pointer_v<decltype(argument)>) return std::tuple(argument, 1);
      else return std::tuple(argument);
    };
    std::apply([n](auto... each) { run<Operation>(n, each...); }, std::tuple_cat(with_increment(all)...));
  }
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

#define DEFINE(name, op, ...)                                   \
  void ozr_zpk_##name(OZR_PARAMS(__VA_ARGS__)) {                \
    const ozr::core::CallReport report("ozr_zpk_" #name);       \
    run_with_increments<operation::op>(OZR_NAMES(__VA_ARGS__)); \
  }
OZR_ZPK_FUNCTIONS(DEFINE)

}  // extern "C"
