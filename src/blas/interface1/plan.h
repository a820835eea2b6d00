// How a team shares one multiply on kernel interface 1. Each thread makes the same plan for itself.
#pragma once

#include "blas/gemm/stripes.h"
#include "core/blas/interface1/descriptor.h"

namespace ozr::blas {

enum class CpuKind : int32_t {
  other,
  class_2,
  class_2_vkt,
  class_3,
  class_2_vkt_small_cache,
  class_4,
  barcelona,
  class_5,
  bulldozer
};

// What all threads of a team must see alike. It is read before the region, as others may change the settings.
struct TeamView {
  CpuKind cpu_kind;
  bool dynamic = ozr_serv_get_dynamic() != 0;
  bool reproducible = cbwr::mode() != cbwr::off;
};

template <class T>
struct gemm_v1_prototype;
template <class T>
using Scheme = void (*)(const GemmArguments<T>&, const gemm_v1_prototype<T>&, Team);

template <class T>
struct gemm_v1_prototype {
  int64_t nthreads;  // that take part; the others pass the barriers
  int64_t grid_rows = 1, grid_cols = 1;
  Scheme<T> scheme = nullptr;
  int32_t kernel_mode = in_place;
  int64_t packed_a_count = 0, packed_b_count = 0;  // blocks that the team shares
  T *packed_a_area = nullptr, *packed_b_area = nullptr;
  TeamView view;
  bool has_descriptor = false;
  gemm_kernel_desc<T> desc{};  // with the block sizes of the scheme

  // A product of blocks, packed ones as the kernel mode says.
  void multiply(const GemmArguments<T>& g) const {
    if (!has_descriptor) return g.run_serially();
    Interface1<T>::multiply(g.transa, g.transb, &g.m, &g.n, &g.k, &g.alpha, g.a, &g.lda, g.b, &g.ldb, &g.beta, g.c,
                            &g.ldc, kernel_mode, &desc);
  }
};

}  // namespace ozr::blas
