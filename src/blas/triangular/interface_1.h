// The road of triangular solves and multiplies on kernel interface 1.
#pragma once

namespace ozr::blas {

// `whole` makes the serial call.
template <class Whole>
void triangular_omp_driver_v1(Whole whole) { whole(); }

}  // namespace ozr::blas
