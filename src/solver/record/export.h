// Exports a record driver for real and complex values. Its body is  template <class I, class T> int(SolverData<I>&).
#pragma once

#include "core/solver/threaded/record.h"

// clang-format off
#define OZR_EXPORT_RECORD(name, body, I, R) \
  extern "C" OZR_API int32_t name##_real(SolverData<I>* data) { return body<I, R>(*data); } \
  extern "C" OZR_API int32_t name##_cmplx(SolverData<I>* data) { return body<I, std::complex<R>>(*data); }
// clang-format on
