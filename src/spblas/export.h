// Exports the table of a format from the public header: every name gets the template of its operation, which picks
// element and index type from its arguments.  OZR_SPBLAS_FOR_BUILDS(OZR_SPBLAS_CSR, OZR_SPBLAS_EXPORT)
#pragma once

#include "common/builds.h"
#include "ozr/spblas.h"

#define OZR_SPBLAS_EXPORT(name, op, ...) OZR_EXPORT(void, ozr_spblas_##name, ::ozr::spblas::op, __VA_ARGS__)
