// Mathematical functions of vectors: serial kernels, and the functions that hand them to the threaded loops.
#include <cmath>
#include <utility>

#include "common/builds.h"
#include "common/vector_arguments.h"
#include "core/service/call_report.h"
#include "ozr/threaders.h"
#include "ozr/vector_math.h"
#include "platform/modules.h"

namespace {

struct ThreadState {
  ozr_zpk_callback callback = nullptr;
  uint32_t mode = 0;
  const void* input = nullptr;
  int32_t status = 0;
};
thread_local ThreadState state;

enum Fault { outside_domain = 1, pole = 2 };

void report(Fault fault, const void* element) {
  state.status = fault;
  if (state.callback && !(state.mode & 1)) state.callback(fault, element, state.input);
}

// Each operation: its cost for an element, compared with others, and what it does with one.
namespace operation {

struct log {
  static constexpr float cost = 1;
  template <class T>
  static void on(const T& a, T& r) {
    if (a == T(0)) report(pole, &a);
    if constexpr (!ozr::is_complex<T>)
      if (a < 0) report(outside_domain, &a);
    r = std::log(a);
  }
};
struct multiply {
  static constexpr float cost = 0.1f;
  template <class T>
  static void on(const T& a, const T& b, T& r) {
    r = a * b;
  }
};
struct waves {
  static constexpr float cost = 2;
  template <class T>
  static void on(const T& a, T& sine, T& cosine) {
    if (std::isinf(std::real(a))) report(outside_domain, &a);
    const T angle = a;  // an output may be the input
    sine = std::sin(angle);
    cosine = std::cos(angle);
  }
};
struct power {
  static constexpr float cost = 3;
  template <class T>
  static void on(const T& a, T exponent, T& r) {
    if constexpr (!ozr::is_complex<T>) {
      if (a == 0 && exponent < 0) report(pole, &a);
      if (a < 0 && exponent != std::floor(exponent)) report(outside_domain, &a);
    } else if (a == T(0) && !(exponent.real() > 0)) {
      report(exponent.real() < 0 ? pole : outside_domain, &a);
    }
    // A large power has a large logarithm, whose angle would keep few digits in single precision.
    using Precise = std::conditional_t<std::is_same_v<T, std::complex<float>>, std::complex<double>, T>;
    if constexpr (std::is_same_v<T, std::complex<double>>)
      if (exponent.imag() == 0 && without_logarithm(a, exponent.real(), r)) return;
    r = static_cast<T>(std::pow(Precise(a), Precise(exponent)));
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
struct magnitude {
  static constexpr float cost = 0.3f;
  template <class T>
  static void on(const std::complex<T>& a, T& r) {
    r = std::abs(a);
  }
};
struct phase {
  static constexpr float cost = 2;
  template <class T>
  static void on(const T& a, std::complex<T>& r) {
    if (std::isinf(a)) report(outside_domain, &a);
    r = {std::cos(a), std::sin(a)};
  }
};
struct ratio {
  static constexpr float cost = 0.3f;
  template <class T>
  static void on(const T& a, const T& b, T c1, T c2, T c3, T c4, T& r) {
    const T below = c3 * b + c4;
    if (below == 0) report(pole, &b);
    r = (c1 * a + c2) / below;
  }
};

}  // namespace operation

template <class Operation, class... A>
void kernel(int32_t n, A... all) {
  const ozr::VectorArguments<A...> arguments(all...);
#pragma GCC unroll 2  // else the shortest loops take half as long again where they lie badly in memory
  for (int32_t i = 0; i < n; ++i) arguments.call_on_element(i, [](auto&&... elements) { Operation::on(elements...); });
}

void* this_module() {
  static void* const module = ozr::platform::module_around(reinterpret_cast<const void*>(&this_module));
  return module;
}

template <class Operation, class Input, class... A>
void run(int32_t n, const Input* input, A... others) {
  state.status = 0;
  state.input = input;
  ozr::entry::vector_loop(&kernel<Operation, const Input*, A...>, Operation::cost, this_module(), n, input, others...);
  state.input = nullptr;
}

}  // namespace

extern "C" {

ozr_zpk_callback ozr_zpk_kernel_GetErrorCallBack() { return state.callback; }
void ozr_zpk_kernel_SetErrorCallBack(ozr_zpk_callback callback) { state.callback = callback; }
uint32_t ozr_zpk_kernel_GetMode() { return state.mode; }
uint32_t ozr_zpk_kernel_SetMode(uint32_t mode) { return std::exchange(state.mode, mode); }
void ozr_zpk_kernel_SetInterfInputVectorPointer(const void* input) { state.input = input; }
int32_t ozr_zpk_kernel_GetErrStatus() { return state.status; }
void ozr_zpk_kernel_SetErrStatus(int32_t status) { state.status = status; }

#define DEFINE(name, op, ...)                             \
  void ozr_zpk_##name(OZR_PARAMS(__VA_ARGS__)) {          \
    const ozr::core::CallReport report("ozr_zpk_" #name); \
    run<operation::op>(OZR_NAMES(__VA_ARGS__));           \
  }
OZR_ZPK_FUNCTIONS(DEFINE)

}  // extern "C"
