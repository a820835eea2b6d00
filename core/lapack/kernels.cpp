// The published LAPACK behind every serial kernel, and behind every entry that the threaded library leaves alone.
#include "core/lapack/kernels.h"

#include "core/common/published.h"

#define DECLARE(name, op, ret, ...) extern "C" ret name##_(...);
OZR_LAPACK_ENTRIES(DECLARE)

#define DEFINE(name, op, ret, ...)                                       \
  OZR_FORWARD_TO_PUBLISHED(ozr_lapack_x##name, name, ret, __VA_ARGS__)   \
  OZR_FORWARD_TO_PUBLISHED(ozr_lapack_##name, name, ret, __VA_ARGS__)
OZR_LAPACK_ENTRIES(DEFINE)
