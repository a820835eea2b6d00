// Graph handles that end themselves.
#pragma once

#include "ozr/graph.h"

namespace ozr::test {

// Ties a graph record to a scope: the constructor creates it, the destructor destroys it through
// the same pointer, and the implicit conversion passes it to library calls. Copies are forbidden,
// since two would destroy one record twice.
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

}  // namespace ozr::test
