// What the tests of this folder share.
#pragma once

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <vector>

#include "tests/support/graph.h"

namespace ozr::test {

// Makes sparse test matrices, hands them to the graph interface and reads results back in a form
// that is easy to compare. Data runs from a list of entries through the compressed arrays into a
// matrix handle; product vectors come back as a map from index to value. Raw arrays are copied out
// by a count the caller must know, as nothing here can check it.
template <class T>
std::vector<T> copy_of(const void* data, int64_t count) {
  const T* first = static_cast<const T*>(data);
  return std::vector<T>(first, first + count);
}

// A type without a specialization gets -1, so it still compiles and the mistake appears only in
// the answer of the setter.
template <class T>
inline constexpr int32_t type_code = -1;
template <>
inline constexpr int32_t type_code<uint8_t> = OZR_GRAPH_BOOL;
template <>
inline constexpr int32_t type_code<int32_t> = OZR_GRAPH_INT32;
template <>
inline constexpr int32_t type_code<int64_t> = OZR_GRAPH_INT64;
template <>
inline constexpr int32_t type_code<float> = OZR_GRAPH_FP32;
template <>
inline constexpr int32_t type_code<double> = OZR_GRAPH_FP64;

// The entries of a product vector. Checks that the indices of a sparse one ascend.
inline std::map<int64_t, int64_t> read(const graph_vector_handle* y) {
  int64_t length, nnz;
  void *indices, *values;
  int32_t index_type, type;
  std::map<int64_t, int64_t> result;
  // Understands float, bool and 32-bit integers; another type would be read as 32-bit integers.
  // Fractions are cut off, which is harmless for whole values.
  const auto value = [&](int64_t k) -> int64_t {
    if (type == OZR_GRAPH_FP32) return static_cast<float*>(values)[k];
    return type == OZR_GRAPH_BOOL ? static_cast<uint8_t*>(values)[k] : static_cast<int32_t*>(values)[k];
  };
  // The dense form is asked for first, and each of its places counts as an entry, zeros included.
  // If neither getter succeeds the map is empty, just as for a sparse vector without entries.
  if (ozr_graph_vector_get_dense_internal(y, &length, &values, &type) == 0) {
    for (int64_t i = 0; i < length; ++i) result[i] = value(i);
  } else if (ozr_graph_vector_get_sparse_internal(y, &length, &nnz, &indices, &index_type, &values, &type) == 0) {
    for (int64_t k = 0; k < nnz; ++k) {
      const int64_t index =
          index_type == OZR_GRAPH_INDEX32 ? static_cast<int32_t*>(indices)[k] : static_cast<int64_t*>(indices)[k];
      // The last key of the map is the largest so far, so an equal index fails as well as a
      // smaller one.
      EXPECT_TRUE(result.empty() || result.rbegin()->first < index) << index;
      result[index] = value(k);
    }
  }
  return result;
}

// A sparse matrix as a list of places, with small whole values: exact in every type.
struct Entry {
  int64_t row, column;
  int32_t value;
};
struct Entries {
  int64_t nrows, ncols;
  std::vector<Entry> list;  // by rows, columns ascending

  // Goes through the whole list once for each column. As the list is ordered by rows, the entries
  // found for one column have ascending rows, and the result keeps the same order rule.
  Entries transposed() const {
    Entries t{ncols, nrows, {}};
    for (int64_t c = 0; c < ncols; ++c)
      for (const Entry& e : list)
        if (e.column == c) t.list.push_back({c, e.row, e.value});
    return t;
  }
};

// Rows that `empty_every` divides stay empty (0: none does).
inline Entries random_entries(int64_t nrows, int64_t ncols, double density, uint64_t seed, int64_t empty_every = 0) {
  std::mt19937_64 generator(seed);
  std::uniform_real_distribution<double> chance(0, 1);
  Entries a{nrows, ncols, {}};
  for (int64_t i = 0; i < nrows; ++i) {
    if (empty_every && i % empty_every == 0) continue;
    // This place is filled whatever the density, so a row that is not skipped has at least one
    // entry. It needs `ncols` above 0.
    const int64_t always = generator() % ncols;
    for (int64_t j = 0; j < ncols; ++j)
      if (j == always || chance(generator) < density) a.list.push_back({i, j, int32_t(1 + generator() % 5)});
  }
  return a;
}

// The arrays of one storage form. For columns compress the transposed entries.
template <class V, class P = int32_t, class I = int32_t>
struct Compressed {
  std::vector<P> ptr;
  std::vector<I> idx;
  std::vector<V> values;

  // Counts the entries of row i in ptr[i + 1], then sums up: rows with 2, 0 and 3 entries give 0,
  // 2, 0, 3 and then 0, 2, 2, 5. Indices and values are appended in list order, so the list must
  // be ordered by rows.
  explicit Compressed(const Entries& a) : ptr(a.nrows + 1) {
    for (const Entry& e : a.list) {
      ++ptr[e.row + 1];
      idx.push_back(static_cast<I>(e.column));
      values.push_back(static_cast<V>(e.value));
    }
    for (int64_t i = 0; i < a.nrows; ++i) ptr[i + 1] += ptr[i];
  }
  // Passes addresses only, so this object must outlive the use of the matrix.
  int32_t give_rows(graph_matrix_handle* m, int64_t nrows, int64_t ncols) {
    return ozr_graph_matrix_set_csr_internal(m, nrows, ncols, ptr.data(), type_code<P>, idx.data(), type_code<I>,
                                             values.data(), type_code<V>);
  }
  // The sizes are those of the matrix, not of the compressed entries: `ptr` must have ncols + 1
  // elements here.
  int32_t give_columns(graph_matrix_handle* m, int64_t nrows, int64_t ncols) {
    return ozr_graph_matrix_set_csc_internal(m, nrows, ncols, ptr.data(), type_code<P>, idx.data(), type_code<I>,
                                             values.data(), type_code<V>);
  }
};

}  // namespace ozr::test
