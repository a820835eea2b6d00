// The serial kernels that the threaded Fourier drivers run on their pieces. The exported names spell the precision
// (ozr_dft_xzforward, ozr_dft_xcforward); in templates ozr::kernel::complex_batch_forward picks by element type.
//
// The drivers' "kernel" arguments are the line functions of the nodes, and carry the direction. Strides and
// distances come by address. Kernels that take a status pointer report through it.
#pragma once

#include <complex>

#include "common/builds.h"
#include "core/fft/node.h"

// X(C++ name, exported name, result, argument types) for element types R and C = complex<R>.

// Whole transforms, `count` of them: (node, data.., count, work). Two dimensions: (data.., strides of dimensions 0
// and 1, count, line function, top node, status, work). More: dimensions 0 and 1 of `count` last indices, then one
// dimension after the other.
#define OZR_FFT_COMPLEX_KERNELS(X, R, C, z, d, dz, zd, ddz, zzd)                                                     \
  X(complex_batch_forward, x##z##forward, int32_t, Node, C*, int64_t, void*)                                         \
  X(complex_batch_backward, x##z##backward, int32_t, Node, C*, int64_t, void*)                                       \
  X(complex_batch_forward_out, x##z##forward_out, int32_t, Node, const C*, C*, int64_t, void*)                       \
  X(complex_batch_backward_out, x##z##backward_out, int32_t, Node, const C*, C*, int64_t, void*)                     \
  X(complex_rows, z##2_c_dft, void, C*, Step, Step, Step, Line, Node, int32_t*, void*)                               \
  X(complex_rows_out, z##2_c_out_dft, void, const C*, C*, Step, Step, Step, Step, Step, Line, Node, int32_t*, void*) \
  X(complex_columns, z##2_r_dft, void, C*, Step, Step, Step, Line, Node, int32_t*, void*)                            \
  X(complex_planes, z##2_nd_par, int32_t, C*, Step, Line, Line, Node, void*)                                         \
  X(complex_planes_out, z##2_nd_out_par, int32_t, const C*, C*, Step, Line, Line, Node, void*)                       \
  X(complex_dimension, z##1_nd_par, int32_t, C*, Step, Step, Node, Line, Node, void*)                                \
  X(complex_dimension_out, z##1_nd_out_par, int32_t, C*, Step, Step, Node, Line, Node, void*)                        \
  X(copy_strided, dft_##z##copy, void, Step, const C*, Step, C*, Step)                                               \
  X(copy_strided, dft_##d##copy, void, Step, const R*, Step, R*, Step)

// Between real data and complex half spectra.
#define OZR_FFT_REAL_KERNELS(X, R, C, z, d, dz, zd, ddz, zzd)                                                       \
  X(real_batch_forward, x##dz##forward, int32_t, Node, const R*, C*, int64_t, void*)                                \
  X(real_batch_forward_out, x##dz##forward_out, int32_t, Node, const R*, C*, int64_t, void*)                        \
  X(real_batch_backward, x##zd##backward, int32_t, Node, const C*, R*, int64_t, void*)                              \
  X(real_batch_backward_out, x##zd##backward_out, int32_t, Node, const C*, R*, int64_t, void*)                      \
  X(real_rows_out, ddz##2_c_out_dft, void, const R*, C*, Step, Step, Step, Step, Step, Line, Node, int32_t*, void*) \
  X(real_lines_out, zzd##2_c_out_dft, void, const C*, R*, Step, Step, Step, Step, Step, Node, void*)                \
  X(real_planes_out, ddz##2_nd_out_par, int32_t, const R*, C*, Step, Line, Line, Node, void*)                       \
  X(half_dimension, ddz##1_nd_out_par, int32_t, C*, Step, Step, Node, Line, Node, void*)                            \
  X(half_columns_out, zzd##2_r_out_dft, void, const C*, R*, Step, Line, Node, int32_t*, void*)                      \
  X(half_dimension_out, zzd##1_nd_out_par, int32_t, const C*, C*, Step, Step, Line, Node, Node, void*)              \
  X(half_planes_out, zzd##2_nd_out_par, int32_t, C*, R*, Step, Node, Node, void*)

// Between real data and spectra packed into as many reals.
#define OZR_FFT_PACKED_KERNELS(X, R, C, z, d, dz, zd, ddz, zzd)                                    \
  X(packed_batch_forward, x##d##forward, int32_t, Node, R*, int64_t, void*)                        \
  X(packed_batch_backward, x##d##backward, int32_t, Node, R*, int64_t, void*)                      \
  X(packed_batch_forward_out, x##d##forward_out, int32_t, Node, const R*, R*, int64_t, void*)      \
  X(packed_batch_backward_out, x##d##backward_out, int32_t, Node, const R*, R*, int64_t, void*)    \
  X(half_rows, zzd##2_c_dft, void, R*, Step, Step, Step, Line, Node, int32_t*, void*)              \
  X(packed_rows_forward, dz##2_c_dft, void, R*, Step, Step, Step, Line, Node, int32_t*, void*)     \
  X(packed_rows_backward, zd##2_c_dft, void, R*, Step, Step, Step, Line, Node, int32_t*, void*)    \
  X(packed_columns_forward, dz##2_r_dft, void, R*, Step, Step, Step, Line, Node, int32_t*, void*)  \
  X(packed_columns_backward, zd##2_r_dft, void, R*, Step, Step, Step, Line, Node, int32_t*, void*) \
  X(packed_columns_out, zd##2_r_out_dft, void, const R*, R*, Step, Line, Node, int32_t*, void*)

// The four-step method: columns (node, A, B, source, destination or null, line function, count, work, plan, first
// column, direction), rows (data, A, B, row step, line function, count, node, work, scale).
#define OZR_FFT_FOUR_STEP_KERNELS(X, R, C, z, d, dz, zd, ddz, zzd)                                         \
  X(four_step_columns, x##z##_4step_1_2, int32_t, Node, int64_t, int64_t, C*, C*, Line, int64_t, void*,    \
    ::ozr::fft::dft_fourstep_plan*, int64_t, int64_t)                                                      \
  X(four_step_rows, x##z##_4step_3, int32_t, C*, int64_t, int64_t, int64_t, Line, int64_t, Node, void*, R) \
  X(scatter, scatter_##z##_##z, void, int64_t, int64_t, const C*, int64_t, C*, int64_t, int64_t)           \
  X(scale_strided, dft_##zd##scal, void, Step, const R*, C*, Step)

#define OZR_FFT_BOTH_PRECISIONS(KERNELS, X)                          \
  KERNELS(X, double, ::std::complex<double>, z, d, dz, zd, ddz, zzd) \
  KERNELS(X, float, ::std::complex<float>, c, s, sc, cs, ssc, ccs)

// Exports the function templates of these names.
#define OZR_FFT_EXPORT_ONE(alias, name, ret, ...) OZR_EXPORT(ret, ozr_dft_##name, alias, __VA_ARGS__)
#define OZR_FFT_EXPORT(KERNELS) OZR_FFT_BOTH_PRECISIONS(KERNELS, OZR_FFT_EXPORT_ONE)

namespace ozr::fft {
using Node = dft_node*;
using Line = LineFunction;
using Step = const int64_t*;
}  // namespace ozr::fft

namespace ozr::kernel {
using fft::Line;
using fft::Node;
using fft::Step;
#define OZR_DECLARE(alias, name, ret, ...)            \
  extern "C" OZR_API ret ozr_dft_##name(__VA_ARGS__); \
  inline ret alias(OZR_PARAMS(__VA_ARGS__)) { return ozr_dft_##name(OZR_NAMES(__VA_ARGS__)); }
OZR_FFT_BOTH_PRECISIONS(OZR_FFT_COMPLEX_KERNELS, OZR_DECLARE)
OZR_FFT_BOTH_PRECISIONS(OZR_FFT_REAL_KERNELS, OZR_DECLARE)
OZR_FFT_BOTH_PRECISIONS(OZR_FFT_PACKED_KERNELS, OZR_DECLARE)
OZR_FFT_BOTH_PRECISIONS(OZR_FFT_FOUR_STEP_KERNELS, OZR_DECLARE)
#undef OZR_DECLARE
}  // namespace ozr::kernel
