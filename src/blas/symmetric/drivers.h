// The two ways through a symmetric multiply on kernel interface 2.
#pragma once

#include "blas/symmetric/call.h"
#include "common/road.h"
#include "common/team.h"
#include "core/blas/kernels.h"
#include "core/service/waking.h"

namespace ozr::blas {

// One region. Threads take vectors of B and C, which need all of A; or, when there are too few of them, bands of A.
template <class T>
void omp_driver_leaf(const SymmetricCall<T>& call) {
  core::run_ranks(call.opts->domain_threads, [&](Team team) {
    const auto info = kernel_info(call.ctxt, call.a, call.b, call.c, *call.opts);
    const auto multiply = [&](const SymmetricCall<T>& x) {
      if (call.opts->strict) info.whole(&x.ctxt, &x.a, &x.b, &x.c, nullptr, &info);
      else x.run_serially();
    };
    const int64_t order = call.order(), vectors = call.vectors();
    SymmetricCall<T> own = call;
    // Bands from the left end within lines of the cache, which takes longer than to read a small A once more.
    const bool small = call.left() && order * order * sizeof(T) <= 128 << 10;
    if ((small ? 4 : 1) * vectors >= order || vectors / team.size >= 320 || call.opts->strict) {
      if (team.master()) OZR_ROAD("symm.whole_a");
      const Range part = block_split(vectors, team.size, team.rank);
      own.b = call.across(call.b, part);
      own.c = call.across(call.c, part);
      return multiply(own);
    }
    if (team.master()) OZR_ROAD("symm.bands_of_a");
    const Range band = block_split(order, team.size, team.rank);
    multiply(call.diagonal_block(band));
    own.ctxt.beta = 1;
    const auto serial = [](auto... x) { kernel::gemm(x...); };
    own.add_product(band, {0, band.first}, serial);
    own.add_product(band, {band.end(), order - band.end()}, serial);
  });
}

// Many-core processors go down the diagonal: each block with its part of B, and what lies beside it, are threaded
// products of their own.
template <class T>
void omp_driver_iterative(SymmetricCall<T> call) {
  OZR_ROAD("symm.sweep");
  const int64_t block = buffer_info(call.a, call.b, kernel_info(call.ctxt, call.a, call.b, call.c, *call.opts)).kb;
  const auto threaded = [](auto... x) { entry::gemm(x...); };
  for (int64_t i = 0; i < call.order(); i += block) {
    const Range part{i, std::min(block, call.order() - i)};
    call.add_product({0, i}, part, threaded);
    omp_driver_leaf(call.diagonal_block(part));
    call.add_product({part.end(), call.order() - part.end()}, part, threaded);
    call.ctxt.beta = 1;  // the first block has reached all of C
  }
}

}  // namespace ozr::blas
