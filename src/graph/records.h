// The graph objects behind the public handles: matrices, vectors, descriptors and block copies.
#pragma once

#include <atomic>
#include <memory>
#include <new>
#include <utility>

#include "common/work.h"
#include "core/service/service.h"
#include "ozr/graph.h"

namespace ozr::graph {

inline constexpr int32_t alignment = 4096;

// Small arrays come and go by the thousand, and are had sooner without it.
constexpr int32_t alignment_of(int64_t bytes) { return bytes < alignment ? 64 : alignment; }

// Width of an element of an index array or of a product's values.
constexpr int64_t ozr_graph_sizeof_type(int32_t code) {
  return code == 2 || code == 4 ? 8 : code == 0 || code == 1 || code == 3 ? 4 : 0;
}

// An array with the code of its element type: the caller's, or made by the component and freed with this object.
class Array {
 public:
  Array() = default;
  static Array lent(void* data, int32_t type) { return Array(data, type, false); }
  // Null without memory.
  static Array create(int64_t bytes, int32_t type) { return owned(ozr_serv_malloc(bytes, alignment_of(bytes)), type); }
  // Takes over a block of ozr_serv_malloc.
  static Array owned(void* data, int32_t type) { return Array(data, type, true); }
  Array(Array&& other) noexcept { swap(other); }
  Array& operator=(Array&& other) noexcept {
    Array taken(std::move(other));
    swap(taken);
    return *this;
  }
  ~Array() {
    if (owned_) ozr_serv_free(data_);
  }

  explicit operator bool() const { return data_ != nullptr; }
  void* data() const { return data_; }
  template <class T>
  T* as() const {
    return static_cast<T*>(data_);
  }
  int32_t type() const { return type_; }
  bool is_owned() const { return owned_; }
  // Entry i of an index array.
  int64_t index_at(int64_t i) const { return type_ == OZR_GRAPH_INDEX32 ? as<int32_t>()[i] : as<int64_t>()[i]; }
  // Takes an array of the user. One that this object owns already stays its own.
  void lend(void* data, int32_t type) {
    if (data != data_) *this = lent(data, type);
    type_ = type;
  }
  // Takes `data` over from `holder`, if that owns it.
  void adopt(void* data, Array& holder) {
    if (holder.owned_ && holder.data_ == data) *this = std::move(holder);
  }
  // Gives an owned block away.
  void* release() {
    owned_ = false;
    return std::exchange(data_, nullptr);
  }

 private:
  Array(void* data, int32_t type, bool owned) : data_(data), type_(type), owned_(owned) {}
  void swap(Array& other) {
    std::swap(data_, other.data_);
    std::swap(type_, other.type_);
    std::swap(owned_, other.owned_);
  }

  void* data_ = nullptr;
  int32_t type_ = 0;
  bool owned_ = false;
};

// Cuts rows (or columns) into parts of about equal work: part p begins at bounds[p].
struct Partition {
  WorkArray<int64_t> bounds;
  int64_t count = 0;
};

// Rows (or columns) with so many entries that one real sum over them would lose digits.
struct LongLines {
  WorkArray<int64_t> lines;
  int64_t count = -1;  // until they are looked for
};

// Memory that calls leave for the next one. Threads may read one matrix at the same time, so a call takes it away while
// it uses it. Others get none, and what they give back may be dropped.
class Spare {
 public:
  Spare() = default;
  Spare(Spare&& other) noexcept : words_(std::move(other.words_)) {}
  Spare& operator=(Spare&& other) noexcept {
    words_ = std::move(other.words_);
    return *this;
  }

  WorkArray<uint64_t> take() {
    WorkArray<uint64_t> words;
    exchange(words);
    return words;
  }
  void give(WorkArray<uint64_t> words) { exchange(words); }

 private:
  void exchange(WorkArray<uint64_t>& words) {
    if (busy_.exchange(true, std::memory_order_acquire)) return;
    std::swap(words_, words);
    busy_.store(false, std::memory_order_release);
  }

  WorkArray<uint64_t> words_;
  std::atomic<bool> busy_ = false;
};

}  // namespace ozr::graph

// Consecutive rows grouped into block rows, which one product with B serves together.
struct graph_vbsr_matrix {
  int64_t nblock_rows = 0;
  ozr::WorkArray<int64_t> block_row_starts;  // first row of each block row, and the end
  int64_t most_rows = 0, most_entries = 0;   // of one block row
};

namespace ozr::graph {

// Makes and ends the records behind the public handles.
template <class Record>
struct Destroy {
  void operator()(Record* record) const {
    record->~Record();
    ozr_serv_free(record);
  }
};
template <class Record>
using Owner = std::unique_ptr<Record, Destroy<Record>>;
template <class Record>
Owner<Record> make_record() {
  void* memory = ozr_serv_malloc(sizeof(Record), alignment_of(sizeof(Record)));
  return Owner<Record>(memory ? new (memory) Record : nullptr);
}

// One storage form of a matrix. For compressed rows `ptr` counts rows and `idx` holds columns; for compressed
// columns the other way round. The second group is derived from the first.
struct Form {
  Array ptr, idx, values;

  Array narrow_idx;     // 32-bit copy of 64-bit indices, for products with vectors
  int64_t nempty = -1;  // rows (columns) without an entry; -1 until counted
  Partition parts;
  LongLines long_lines;
  Owner<graph_vbsr_matrix> blocks;
  Spare row_space;  // of compressed columns, for products with sparse vectors

  bool moved = false;  // here by a transposition: the user gave one form, and gave it as the other one

  // Not what the user gave as this form, so it goes when the other one is set.
  bool is_built() const { return moved || ptr.is_owned() || idx.is_owned() || values.is_owned(); }

  // A matrix without entries needs no arrays.
  bool has_structure(int64_t nnz) const { return (ptr && idx) || (!ptr && !idx && nnz == 0); }
  bool usable(int64_t nnz) const { return (ptr && idx && values) || (!ptr && !idx && !values && nnz == 0); }
  bool usable(int64_t nnz, bool structure_only) const { return usable(nnz) || (structure_only && has_structure(nnz)); }
  void drop_derived() {
    narrow_idx = Array();
    nempty = -1;
    parts = Partition();
    long_lines = LongLines();
    blocks.reset();
    row_space = Spare();
  }
};

// Whether `wanted` can be read. A matrix without entries does without arrays only if it has none in either form.
inline bool is_there(const Form& wanted, const Form& other, int64_t nnz, bool structure_only) {
  return wanted.usable(nnz, structure_only) && (wanted.ptr || !other.ptr);
}

}  // namespace ozr::graph

struct graph_matrix_handle {
  int64_t nrows = 0, ncols = 0, nnz = 0;
  ozr::graph::Form csr, csc;
};

struct graph_vector_handle {
  int64_t length = 0;
  int32_t declared_format = -1;  // what the last setter was asked for: 0 dense, 1 sparse
  int32_t format = -1;           // what the arrays are
  ozr::graph::Array values, indices;
  int64_t nnz = 0;  // a dense vector has `length`
};

struct graph_descriptor {
  int32_t output = 0, mask = 0, first_input = 0, second_input = 0;
  int32_t reserved[2] = {};
};

namespace ozr::graph {

// Bits of the descriptor's words.
enum : int32_t { structure_only_bit = 1, keep_mask_structure_bit = 2, complement_bit = 4, transpose_bit = 8 };

inline bool is_set(const graph_descriptor* d, int32_t graph_descriptor::*word, int32_t bit) {
  return d && (d->*word & bit);
}

// Makes `w` the sparse vector that these arrays hold; what it had before goes.
inline void become_sparse(graph_vector_handle* w, int64_t length, int64_t nnz, Array indices, Array values) {
  w->length = length;
  w->nnz = nnz;
  w->format = w->declared_format = 1;
  w->indices = std::move(indices);
  w->values = std::move(values);
}

constexpr bool is_index_type(int32_t type) { return type == OZR_GRAPH_INDEX32 || type == OZR_GRAPH_INDEX64; }

}  // namespace ozr::graph
