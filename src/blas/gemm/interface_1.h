// The road of a multiply on kernel interface 1.
#pragma once

#include "blas/gemm/stripes.h"

namespace ozr::blas {

template <class T>
void gemm_omp_driver_v1(const GemmArguments<T>& g) { g.run_serially(); }

}  // namespace ozr::blas
