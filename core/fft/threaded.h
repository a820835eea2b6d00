// The threaded entries that the descriptor functions call: callbacks, commit and compute drivers.
#pragma once

#include "common/builds.h"
#include "core/fft/node.h"

// X(C++ name, exported name, argument types) for element types R and C = complex<R>. The drivers take the address of
// the node pointer first and the work buffer of the calling thread last.
#define OZR_FFT_DRIVERS(X, R, C, z, d, dz, zd)                                         \
  X(complex_forward, compute_forward_##z##_par, Handle, C*, void*)                     \
  X(complex_backward, compute_backward_##z##_par, Handle, C*, void*)                   \
  X(complex_forward_out, compute_forward_##z##_out_par, Handle, const C*, C*, void*)   \
  X(complex_backward_out, compute_backward_##z##_out_par, Handle, const C*, C*, void*) \
  X(real_forward, compute_forward_##dz##_par, Handle, const R*, C*, void*)             \
  X(real_forward_out, compute_forward_##dz##_out_par, Handle, const R*, C*, void*)     \
  X(real_backward, compute_backward_##zd##_par, Handle, const C*, R*, void*)           \
  X(real_backward_out, compute_backward_##zd##_out_par, Handle, const C*, R*, void*)   \
  X(packed_forward, compute_forward_##d##_par, Handle, R*, void*)                      \
  X(packed_backward, compute_backward_##d##_par, Handle, R*, void*)                    \
  X(packed_forward_out, compute_forward_##d##_out_par, Handle, const R*, R*, void*)    \
  X(packed_backward_out, compute_backward_##d##_out_par, Handle, const R*, R*, void*)

namespace ozr::fft {

using Handle = dft_node* const*;

namespace driver {
#define OZR_DECLARE(alias, name, ...)                     \
  extern "C" OZR_API int32_t ozr_dft_##name(__VA_ARGS__); \
  inline int32_t alias(OZR_PARAMS(__VA_ARGS__)) { return ozr_dft_##name(OZR_NAMES(__VA_ARGS__)); }
OZR_FFT_DRIVERS(OZR_DECLARE, double, cdouble, z, d, dz, zd)
OZR_FFT_DRIVERS(OZR_DECLARE, float, cfloat, c, s, sc, cs)
#undef OZR_DECLARE
}  // namespace driver

extern "C" {
// The four-step method for one long line. They sit in the compute slots of nodes that the commit chose it for.
OZR_API int32_t ozr_dft_z1d_via_2d_f(const void* in, void* out, dft_node*);
OZR_API int32_t ozr_dft_z1d_via_2d_b(const void* in, void* out, dft_node*);
OZR_API int32_t ozr_dft_c1d_via_2d_f(const void* in, void* out, dft_node*);
OZR_API int32_t ozr_dft_c1d_via_2d_b(const void* in, void* out, dft_node*);

// Commits: by precision, complex (c2c) or real data (r2c), and one (1d) or any number of dimensions (md).
OZR_API int32_t ozr_dft_commit_node_d_c2c_1d_omp(dft_node*);
OZR_API int32_t ozr_dft_commit_node_d_c2c_md_omp(dft_node*);
OZR_API int32_t ozr_dft_commit_node_d_r2c_1d_omp(dft_node*);
OZR_API int32_t ozr_dft_commit_node_d_r2c_md_omp(dft_node*);
OZR_API int32_t ozr_dft_commit_node_s_c2c_1d_omp(dft_node*);
OZR_API int32_t ozr_dft_commit_node_s_c2c_md_omp(dft_node*);
OZR_API int32_t ozr_dft_commit_node_s_r2c_1d_omp(dft_node*);
OZR_API int32_t ozr_dft_commit_node_s_r2c_md_omp(dft_node*);
}

// Fills the node's table of thread callbacks, once.
extern "C" OZR_API dft_thread_methods* ozr_dft_bless_node_thr(dft_node* node);
// Chooses the memory methods of the process: internal ones, or external ones when the first caller has its own memory.
extern "C" OZR_API void ozr_dft_fxtr_mem_methods_init(void* ext_memory);

}  // namespace ozr::fft
