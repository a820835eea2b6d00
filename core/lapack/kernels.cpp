// The published LAPACK behind every serial kernel, and behind every entry that the threaded library leaves alone.
// A kernel of our own with the same name takes its place.
#include "core/lapack/kernels.h"

#include "core/lapack/published.h"
#include "core/lapack/swept_rows.h"
#include "core/service/call_report.h"

#define DECLARE(name, op, ret, ...) extern "C" ret name##_(...);
OZR_LAPACK_ENTRIES(DECLARE)

#define DEFINE(name, op, ret, ...)                                                                \
  extern "C" OZR_API [[gnu::weak]] ret ozr_lapack_x##name(OZR_PARAMS(__VA_ARGS__)) {              \
    return ozr::core::call_on_rows<ozr::core::swept_rows(#op)>(&name##_, OZR_NAMES(__VA_ARGS__)); \
  }                                                                                               \
  OZR_REPORTED_ENTRY(ozr_lapack_##name, ozr_lapack_x##name, ret, __VA_ARGS__)
OZR_LAPACK_ENTRIES(DEFINE)
