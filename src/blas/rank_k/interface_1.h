// The road of updates of one triangle on kernel interface 1.
#pragma once

namespace ozr::blas {

// `serially` makes the call on the serial kernel.
template <class Serially>
void rank_k_omp_driver_v1(Serially serially) { serially(); }

}  // namespace ozr::blas
