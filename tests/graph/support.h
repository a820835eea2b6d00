// Graph handles that end themselves, for the tests of this folder.
#pragma once

#include <vector>

#include "ozr/graph.h"

namespace ozr::test {

template <class Record, int32_t (*create)(Record**), int32_t (*destroy)(Record**)>
class Handle {
 public:
  Handle() { create(&record_); }
  Handle(const Handle&) = delete;
  ~Handle() { destroy(&record_); }
  operator Record*() const { return record_; }

 private:
  Record* record_ = nullptr;
};
using Matrix = Handle<graph_matrix_handle, ozr_graph_matrix_create_internal, ozr_graph_matrix_destroy_internal>;
using Vector = Handle<graph_vector_handle, ozr_graph_vector_create_internal, ozr_graph_vector_destroy_internal>;
using Descriptor =
    Handle<graph_descriptor, ozr_graph_descriptor_create_internal, ozr_graph_descriptor_destroy_internal>;

template <class T>
std::vector<T> copy_of(const void* data, int64_t count) {
  const T* first = static_cast<const T*>(data);
  return std::vector<T>(first, first + count);
}

template <class T> inline constexpr int32_t type_code = -1;
template <> inline constexpr int32_t type_code<uint8_t> = OZR_GRAPH_BOOL;
template <> inline constexpr int32_t type_code<int32_t> = OZR_GRAPH_INT32;
template <> inline constexpr int32_t type_code<int64_t> = OZR_GRAPH_INT64;
template <> inline constexpr int32_t type_code<float> = OZR_GRAPH_FP32;
template <> inline constexpr int32_t type_code<double> = OZR_GRAPH_FP64;

}  // namespace ozr::test
