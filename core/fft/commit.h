// What the threaded commit needs of the core: nodes for further dimensions, plans, and the four-step plan.
#pragma once

#include "core/fft/node.h"
#include "ozr/types.h"

namespace ozr::fft {
extern "C" {
// Creates the node of one dimension and stores its address in the slot. 0, or an error status.
OZR_API int32_t ozr_dft_fxtr_create_node(dft_node** slot, int32_t precision, int32_t domain, int32_t dimension_count,
                                         const dft_dimension* dimension, void* ext_memory);

// Make the four-step plan of the node; nonzero when its length has none.
OZR_API int32_t ozr_dft_xz_init_data_1d_via_2d(dft_node* node, dft_node* same);
OZR_API int32_t ozr_dft_xc_init_data_1d_via_2d(dft_node* node, dft_node* same);

// Make the serial plans of a chain: complex (c2c) or real (r2c), of one (1d) or any number of dimensions (md).
OZR_API int32_t ozr_dft_commit_descriptor_core_d_c2c_1d(dft_node* node);
OZR_API int32_t ozr_dft_commit_descriptor_core_d_c2c_md(dft_node* node);
OZR_API int32_t ozr_dft_commit_descriptor_core_d_r2c_1d(dft_node* node);
OZR_API int32_t ozr_dft_commit_descriptor_core_d_r2c_md(dft_node* node);
OZR_API int32_t ozr_dft_commit_descriptor_core_s_c2c_1d(dft_node* node);
OZR_API int32_t ozr_dft_commit_descriptor_core_s_c2c_md(dft_node* node);
OZR_API int32_t ozr_dft_commit_descriptor_core_s_r2c_1d(dft_node* node);
OZR_API int32_t ozr_dft_commit_descriptor_core_s_r2c_md(dft_node* node);
}  // extern "C"
}  // namespace ozr::fft
