// A complex transform of one dimension whose data are spread over processes, as three dimensions d1 x d2 x d3 in nine
// steps. The threaded library orders the steps and shares the local work out; these records bring the operations.
//
// Element i1 + d1 * (i2 + d2 * i3) goes in, result k3 + d3 * (k2 + d2 * k1) comes out. A process holds d3/P planes i3,
// or d1/P of the i1 in all planes. Planes lie `data_offset` bytes further apart than they are long.
#pragma once

#include <cstdint>

#include "ozr/types.h"

namespace ozr {

struct cfft_descriptor;
using ClusterTransform = void (*)(void* plan, void* data);

struct cfft_methods {
  // `count` values of the type (35 float, 36 double) to and from each process.
  void (*exchange)(const void* from, int32_t count, int32_t type, void* to, int32_t receive_count, int32_t receive_type,
                   void* communicator);
  int32_t (*fallback)(cfft_descriptor* descriptor, void* data, void* result, int64_t direction);
  // Sorts `chunks` pieces of rows by the process that wants them.
  void (*stage1)(void* to, const void* from, int64_t chunks, int64_t process_bytes, int64_t chunk_bytes,
                 int32_t processes, int32_t d2, int32_t data_offset);
  // Twiddle factors and transforms along d2 in `count` planes from `first` on; `planes` is the first of them.
  void (*stage2)(void* table, ClusterTransform transform, void* planes, void* scratch, void* extra1, void* extra2,
                 int64_t first, int64_t count, int64_t q1, int64_t ld, int64_t d2, int64_t direction);
  // The same along d1, whose elements come in a chunk a process.
  void (*stage3)(void* table, ClusterTransform transform, void* result, const void* data, void* scratch, int64_t first,
                 int64_t count, int64_t q1, int64_t ld, int64_t d2, int64_t q3, int64_t processes);
  ClusterTransform transform_a, transform_b;  // along d3: for direction 1, and for any other
  // Nonzero on all processes if any has failed: none may go into an exchange that another leaves out.
  int32_t (*agree)(int32_t failed, void* communicator) = nullptr;
};

struct cfft_cluster_info {
  int32_t processes;
  void* communicator;
  int32_t element_type;  // 36: double-precision complex
  void* buffer;
  void *stage3_table, *stage2_table;
  int64_t local_count;  // elements, with the gaps between planes
};

struct cfft_descriptor {
  void* plan;
  int32_t data_offset;
  void *extra1, *extra2;
  int64_t d1, d2, d3;
  const cfft_methods* methods;
  cfft_cluster_info* cluster;
};

}  // namespace ozr

extern "C" {
// 0, or 1 when a thread found no scratch memory, or what the fallback says. The result is in `work`.
OZR_API int32_t ozr_cfft_compute_1d_c2c_9step_double(ozr::cfft_descriptor* descriptor, void* data, void* work,
                                                     int64_t direction);
OZR_API int32_t ozr_cfft_compute_1d_c2c_9step_single(ozr::cfft_descriptor* descriptor, void* data, void* work,
                                                     int64_t direction);
// Lines of n that the calling thread takes.
OZR_API void ozr_cfft_get_thread_band_info(int64_t n, int64_t* first, int64_t* count);
// Another method that this library doesn't have: 1001.
OZR_API int32_t ozr_cfft_dsoi_create_par();
OZR_API int32_t ozr_cfft_dsoi_compute_par();
OZR_API void ozr_cfft_dsoi_free_par();
}
