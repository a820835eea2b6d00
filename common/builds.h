// The element types and index widths that every family is built for, once.
//
// A family is one template and one table of exported names:
//   template <class T> void axpy(ozr_in n, const T* alpha, const T* x, ozr_in incx, T* y, ozr_in incy) { ... }
//   #define EXPORT(p, T) OZR_EXPORT(void, ozr_blas_##p##axpy, axpy<T>, ozr_in, const T*, const T*, ozr_in, T*, ozr_in)
//   OZR_FOR_ELEMENTS(EXPORT)
#pragma once

#include <complex>
#include <cstdint>
#include <type_traits>

#include "ozr/args.h"
#include "ozr/types.h"

namespace ozr {

using cfloat = std::complex<float>;
using cdouble = std::complex<double>;

// Exports `body` under a C name with these argument types.
#define OZR_EXPORT(ret, name, body, ...) \
  extern "C" OZR_API ret name(OZR_PARAMS(__VA_ARGS__)) { return body(OZR_NAMES(__VA_ARGS__)); }

#define OZR_FOR_REAL(X) X(s, float) X(d, double)
#define OZR_FOR_COMPLEX(X) X(c, ::ozr::cfloat) X(z, ::ozr::cdouble)
#define OZR_FOR_ELEMENTS(X) OZR_FOR_REAL(X) OZR_FOR_COMPLEX(X)

// Sparse interfaces: X(width suffix, precision, element, index). 64-bit names end in _i8, 32-bit ones in _i4.
// clang-format off
#define OZR_FOR_SPARSE(X)                                                                          \
  X(i4, s, float, int32_t) X(i4, d, double, int32_t) X(i4, c, ::ozr::cfloat, int32_t)              \
  X(i4, z, ::ozr::cdouble, int32_t) X(i8, s, float, int64_t) X(i8, d, double, int64_t)             \
  X(i8, c, ::ozr::cfloat, int64_t) X(i8, z, ::ozr::cdouble, int64_t)
// clang-format on

template <class T>
struct real_part {
  using type = T;
};
template <class R>
struct real_part<std::complex<R>> {
  using type = R;
};
template <class T>
using real_t = typename real_part<T>::type;
template <class T>
inline constexpr bool is_complex = !std::is_same_v<T, real_t<T>>;

// The precision letter, for routine names in messages and for parameter tables.
template <class T>
inline constexpr char letter = std::is_same_v<T, float>    ? 's'
                               : std::is_same_v<T, double> ? 'd'
                               : std::is_same_v<T, cfloat> ? 'c'
                                                           : 'z';

template <class T>
constexpr T conjugate(T x) {
  if constexpr (is_complex<T>) return std::conj(x);
  else return x;
}

// Compiles a hot loop for AVX-512, AVX2 and plain x86-64; the machine picks at load time. Works on templates, not
// on lambdas, and such a function is not inlined: put the whole loop inside.
#define OZR_HOT __attribute__((target_clones("arch=x86-64-v4", "arch=x86-64-v3", "default")))
// The same without long vectors, where AVX-512 gains nothing.
#define OZR_SCALAR __attribute__((target_clones("arch=x86-64-v3", "default")))

}  // namespace ozr
