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

template <class I, class T>
class Prepared {
 public:
  explicit Prepared(SolverData<I>& data) : data_(data) {}

  // Makes the pattern of B and the pairs in the record, whose marks are set. This and the next four give
  // an ozr_solver_error.
  int analyse(const UserPattern<I>& user, const T* user_values, bool matching);
  // The values of a new B, its scales, and the size of its largest value. The scales begin with those of the analysis,
  // or from 1.
  int new_b(const T* user_values, bool by_matching, Scales<I, T>& scales, T* values, double& largest) const;
  // Scales the values of a B anew: from 1, or for general types by a matching of their own.
  int renew_scales(bool by_matching, Scales<I, T>& scales, T* values, double& largest) const;
  // The scales of `new_b` once more.
  int restore_scales(bool by_matching, Scales<I, T>& scales, T* values, double& largest) const;
  // The values of a new B with scales that are there already.
  int values_of_b(const T* user_values, const Scales<I, T>& scales, T* values, double& largest) const;

  bool keeps_blocks() const { return keeps_blocks_; }  // no row has left its block
  int64_t given_values() const { return map_.place.size(); }

 private:
  int find_matching(const T* values);
  bool prefer_even_scales(const Magnitudes<I>& a, const Array<I>& q, const T* values);
  bool find_scales(const Array<int32_t>& of_matching, bool prefers_matching, const T* values,
                   Scales<I, T>& scales) const;
  int find_first_scales(bool by_matching, Scales<I, T>& scales, T* values, double& largest) const;
  void unscale(Scales<I, T>& scales, T* values) const;
  int scale(const Scales<I, T>& scales, T* values, double& largest) const;

  SolverData<I>& data_;
  InputMap<I> map_;
  Array<I> q_;                   // the row of A for each of B; null if that is the same
  Array<int32_t> log2_scales_;   // of the analysis, as `equilibrate` takes them; null if nothing is scaled
  double least_unevenness_ = 1;  // of the matching, where even scales took its place: unknowns may differ by as much
  bool keeps_blocks_ = true;
};

}  // namespace ozr::solver
