// The way between the user's A and the engines' B = Dr Q A Dc.
//   general types      Q comes from the matching
//   indefinite types   Q = I and Dr = Dc; the matching gives the pairs
//   definite types     B = A
// The analysis finds Q and the pattern of B. Each factorization has scales of its own (scales.h), for its values.
#pragma once

#include "core/solver/prepare/input.h"
#include "core/solver/prepare/matching.h"
#include "core/solver/prepare/scales.h"

namespace ozr::solver {

// Where the scales of a factorization come from.
enum class ScalesOf {
  analysis,  // begin with those of its matching
  one,       // begin with 1, unless entries of very uneven units would stay near zero then
  units,     // begin with 1, to stay near the units of A
  matching,  // begin with those of a new matching, for general types
};

// Both triangles, or for other types the upper one, by sorted rows from 0.
template <class I, class T>
struct RowsOfA {
  Array<I> ia, ja;
  Array<T> values;
};

template <class I, class T>
class Prepared {
 public:
  explicit Prepared(SolverData<I>& data) : data_(data) {}

  // Makes the pattern of B and the pairs in the record, whose marks are set. This and the next three give
  // an ozr_solver_error.
  int analyse(const UserPattern<I>& user, const T* user_values, bool matching);
  // The values of a new B, its scales, and the size of its largest value.
  int new_b(const T* user_values, Scales<I, T>& scales, T* values, double& largest) const;
  // Finds scales for the values of a B that has none, and applies them.
  int find_scales(ScalesOf from, Scales<I, T>& scales, T* values, double& largest) const;
  // The values of a new B without scales.
  void copy(const T* user_values, T* values) const { copy_values(data_, map_, user_values, values); }
  // The values of a new B with scales that are there already.
  int values_of_b(const T* user_values, const Scales<I, T>& scales, T* values, double& largest) const;
  void unscale(const Scales<I, T>& scales, T* values) const;
  // The way back, for another analysis. False without memory.
  bool give_a(const Scales<I, T>& scales, const T* values, bool both_triangles, RowsOfA<I, T>& a) const;

  // Tells other values from those of the analysis.
  uint64_t fingerprint(const Scales<I, T>& scales, const T* values) const;
  uint64_t analysed_values() const { return analysed_values_; }

  bool keeps_blocks() const { return keeps_blocks_; }  // no row has left its block
  int64_t given_values() const { return map_.place.size(); }

 private:
  int find_matching(const T* values);
  bool prefer_even_scales(const Magnitudes<I>& a, const Array<I>& q, const T* values);
  bool choose_scales(const Array<int32_t>& of_matching, bool prefers_matching, const T* values,
                     Scales<I, T>& scales) const;
  int find_first_scales(Scales<I, T>& scales, T* values, double& largest) const;
  int scale(const Scales<I, T>& scales, T* values, double& largest) const;

  SolverData<I>& data_;
  InputMap<I> map_;
  Array<I> q_;                   // the row of A for each of B; null if that is the same
  Array<int32_t> log2_scales_;   // of the analysis, as `equilibrate` takes them; null if nothing is scaled
  double least_unevenness_ = 1;  // of the matching, where even scales took its place: unknowns may differ by as much
  bool keeps_blocks_ = true;
  uint64_t analysed_values_ = 0;
};

}  // namespace ozr::solver
