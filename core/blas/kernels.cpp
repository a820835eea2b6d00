// The published BLAS behind every serial kernel, and behind every entry that the threaded library leaves alone.
#include "core/blas/kernels.h"

#include "core/common/published.h"
#include "core/service/call_report.h"

#define DECLARE(name, op, ret, ...) extern "C" ret name##_(...);
OZR_BLAS_PUBLISHED(DECLARE)

#define DEFINE(name, op, ret, ...)                                   \
  OZR_FORWARD_TO_PUBLISHED(ozr_blas_x##name, name, ret, __VA_ARGS__) \
  OZR_REPORTED_ENTRY(ozr_blas_##name, ozr_blas_x##name, ret, __VA_ARGS__)
OZR_BLAS_PUBLISHED(DEFINE)
