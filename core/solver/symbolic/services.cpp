// What the threaded steps of the analysis ask of the core.
#include <numeric>

#include "core/solver/threaded/analysis.h"

namespace ozr::solver {
namespace {

using threaded::SortArguments;

// Serves a single array and refuses other codes. `graph_nnz` must be set before, as it gives the
// length.
template <class I>
int32_t take_array(PatternData<I>& data, int32_t code) {
  if (code != threaded::graph_adjncy_code) return OZR_SOLVER_BAD_INPUT;
  return data.graph_adjncy.take(data, data.graph_nnz) ? OZR_SOLVER_SUCCESS : OZR_SOLVER_NO_MEMORY;
}

// Quadratic, but on vectors and without a branch.
template <class I>
OZR_HOT void count_places(int64_t n, const I* keys, int64_t* places) {
  // The number of smaller keys is the sorted place of a key, and equal keys move on to the next
  // free one. Keys 7 3 7 give the places 1 0 2. Free places must hold -1 beforehand.
  for (int64_t i = 0; i < n; ++i) {
    I smaller = 0;
    for (int64_t j = 0; j < n; ++j) smaller += keys[j] < keys[i];
    while (places[smaller] >= 0) ++smaller;
    places[smaller] = i;
  }
}

template <class I>
void sort_with_companions(const SortArguments<I>& a) {
  constexpr int64_t by_insertion = 48, by_counting = 200;
  const int64_t n = *a.length;
  if (n <= by_insertion) {
    for (int64_t i = 1; i < n; ++i) {
      const I key = a.keys[i], companion = a.companions[i];
      int64_t j = i;
      // Only greater keys move, so equal ones keep their order.
      for (; j > 0 && a.keys[j - 1] > key; --j) {
        a.keys[j] = a.keys[j - 1];
        a.companions[j] = a.companions[j - 1];
      }
      a.keys[j] = key;
      a.companions[j] = companion;
    }
    return;
  }
  if (n <= by_counting) {
    std::fill_n(a.places, n, -1);
    count_places(n, a.keys, a.places);
  } else {
    // Equal keys may change their order here, unlike in the two branches above.
    std::iota(a.places, a.places + n, 0);
    std::sort(a.places, a.places + n, [&](int64_t i, int64_t j) { return a.keys[i] < a.keys[j]; });
  }
  // places[i] says where the i-th smallest key was. Each array is read from a copy, so `work`
  // needs room for n entries.
  for (I* const array : {a.keys, a.companions}) {
    std::copy_n(array, n, a.work);
    for (int64_t i = 0; i < n; ++i) array[i] = a.work[a.places[i]];
  }
}

}  // namespace

#define EXPORT_ALLOCATION(b, I, R)                                                      \
  int32_t threaded::ozr_qbx_##b##qbx_f_alloc_data(PatternData<I>* data, int32_t code) { \
    return take_array(*data, code);                                                     \
  }
OZR_FOR_SOLVER(EXPORT_ALLOCATION)

#define EXPORT_SORT(b, I) \
  OZR_EXPORT_DRIVER(void, ozr_qbx_##b##kgiqsort_quorbex, sort_with_companions, SortArguments, OZR_QBX_SORT, I)
OZR_FOR_SOLVER_INDICES(EXPORT_SORT)

}  // namespace ozr::solver
