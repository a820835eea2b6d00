// What solutions of op(B) x = b leave of b.
#pragma once

#include <array>

#include "core/solver/iterative/product.h"
#include "core/solver/iterative/system.h"
#include "core/solver/prepare/sizes.h"

namespace ozr::solver {

template <class I, class T>
class Measure {
 public:
  Measure(const System<I, T>& system, const RowNorms& norms) : system_(system), norms_(norms) {}

  // Before anything is measured. False without memory.
  bool take_arrays() {
    SolverData<I>& data = system_.data;
    return list_columns(data, system_.op) && (!is_complex<T> || sizes_of_x_.take(data, data.order));
  }

  // r := b - op(B) x for so many columns side by side, and what that says of each x.
  void operator()(int64_t columns, const T* b, const T* x, T* r, Quality* found) const;
  Quality operator()(const T* b, const T* x, T* r) const {
    Quality found;
    (*this)(1, b, x, r, &found);
    return found;
  }

 private:
  using Rule = Verdict<real_t<T>>;
  static constexpr int64_t most_columns = 8, most_by_rows = is_complex<T> ? 1 : 4;
  // The largest sizes in each column, in the units of B and in those of A.
  enum { r_of_b, x_of_b, b_of_b, r_of_a, x_of_a, b_of_a, largest_sizes };

  void measure(int64_t columns, const T* b, const T* x, T* r, Quality* found) const;
  template <class Largests>
  Quality judge(const Largests& largest) const;
  bool find_largest(Range rows, int64_t columns, const T* b, const T* x, T* r,
                    std::array<Largest, largest_sizes>* largest) const;
  bool solves_all(Range rows, int64_t columns, const T* b, const T* x, const T* r) const;
  void measure_rows(int64_t columns, const T* b, const T* x, const T* r, Quality* found) const;

  const System<I, T>& system_;
  const RowNorms& norms_;
  const double least_in_rows_ = Rule::allowed_in_rows(system_.scales.own_unevenness());  // less counts as nothing
  Array<double> sizes_of_x_;  // of one column; only for complex types
};

}  // namespace ozr::solver
