// How the core declares and calls the solver's threaded drivers, and how the threaded library exports them.
//
// A driver's arguments are listed once. The list makes the prototype, and a record with named fields for both sides:
//   #define OZR_QBX_SCALE(X, I, T) X(const I*, n) X(T*, x)
//   template <class I, class T> struct ScaleArguments { OZR_QBX_SCALE(OZR_FIELD, I, T) };
//   #define DECLARE(b, I, R) OZR_DECLARE_DRIVER(void, ozr_qbx_##b##scale, scale, ScaleArguments, OZR_QBX_SCALE, I, R)
//   OZR_FOR_SOLVER(DECLARE)
// The core calls  threaded::scale(ScaleArguments<I, T>{.n = &n, .x = x});  and the threaded library defines it by
//   OZR_EXPORT_DRIVER(void, ozr_qbx_##b##scale, body, ScaleArguments, OZR_QBX_SCALE, I, R)
// where body takes the record. Each family has its lists in a header of core/solver/threaded/.
#pragma once

#include <cstdint>

#include "common/builds.h"

// clang-format off
// X(infix of the exported names, index, real)
#define OZR_FOR_SOLVER(X) \
  X(, int64_t, double) X(sp_, int64_t, float) X(lp64_, int32_t, double) X(lp64_sp_, int32_t, float)
// X(infix, index), for what reads no values or exists in double precision only
#define OZR_FOR_SOLVER_INDICES(X) X(, int64_t) X(lp64_, int32_t)
// X(index, element), for explicit instantiations
#define OZR_FOR_SOLVER_TYPES(X) \
  X(int32_t, float) X(int32_t, double) X(int32_t, ::ozr::cfloat) X(int32_t, ::ozr::cdouble) \
  X(int64_t, float) X(int64_t, double) X(int64_t, ::ozr::cfloat) X(int64_t, ::ozr::cdouble)

#define OZR_FIELD(type, name) type name{};
#define OZR_NEXT_PARAMETER(type, name) , type name
#define OZR_NEXT_NAME(type, name) , name
#define OZR_NEXT_MEMBER(type, name) , arguments.name
#define OZR_BUT_FIRST_(first, ...) __VA_ARGS__
#define OZR_BUT_FIRST(...) OZR_BUT_FIRST_(__VA_ARGS__)

#define OZR_DECLARE_DRIVER(result, name, overload, Record, LIST, ...)                     \
  extern "C" OZR_API result name(OZR_BUT_FIRST(_ LIST(OZR_NEXT_PARAMETER, __VA_ARGS__))); \
  inline result overload(const Record<__VA_ARGS__>& arguments) {                          \
    return name(OZR_BUT_FIRST(_ LIST(OZR_NEXT_MEMBER, __VA_ARGS__)));                     \
  }
#define OZR_EXPORT_DRIVER(result, name, body, Record, LIST, ...)                           \
  extern "C" OZR_API result name(OZR_BUT_FIRST(_ LIST(OZR_NEXT_PARAMETER, __VA_ARGS__))) { \
    return body(Record<__VA_ARGS__>{OZR_BUT_FIRST(_ LIST(OZR_NEXT_NAME, __VA_ARGS__))});   \
  }
// clang-format on

#define OZR_DECLARE_SERVICES(b, I)                                        \
  extern "C" OZR_API void ozr_qbx_##b##qbx_get_num_threads(I* count);     \
  extern "C" OZR_API void ozr_qbx_##b##qbx_get_omp_num_threads(I* count); \
  extern "C" OZR_API I ozr_qbx_##b##get_dynamic_quorbex();                \
  extern "C" OZR_API int32_t ozr_qbx_##b##quorbex_max_threads();
OZR_FOR_SOLVER_INDICES(OZR_DECLARE_SERVICES)
#undef OZR_DECLARE_SERVICES

// Each hands out the value of a counter and moves it on: that of number k, from 1, or the given one, upwards or
// downwards. With a selector other than 0 and 1 nothing happens.
#define OZR_DECLARE_COUNTER(b, I, R)                                                                     \
  extern "C" OZR_API void ozr_qbx_##b##get_jpanel(I k, int64_t* position, int64_t* counters);            \
  extern "C" OZR_API void ozr_qbx_##b##get_panel(int64_t* position, int64_t* counter, int32_t selector); \
  extern "C" OZR_API void ozr_qbx_##b##get_inv_panel(int64_t* position, int64_t* counter, int32_t selector);
OZR_FOR_SOLVER(OZR_DECLARE_COUNTER)
#undef OZR_DECLARE_COUNTER

namespace ozr::solver {

// Threads that the solver may use now.
inline int64_t allowed_threads() {
  int64_t count;
  ozr_qbx_qbx_get_num_threads(&count);
  return count;
}

}  // namespace ozr::solver
