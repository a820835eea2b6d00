// Symmetric matrices as the direct solver takes them, and their factors.
#pragma once

#include <algorithm>

#include "common/builds.h"
#include "common/work.h"
#include "ozr/solver.h"

namespace ozr::eigen {

// An upper triangle in compressed rows from 1. Rows may be unsorted, and repeated entries add up.
template <class T>
struct Triangle {
  int64_t n = 0;
  const int64_t *start = nullptr, *index = nullptr;
  const T* values = nullptr;

  explicit operator bool() const { return start != nullptr; }
  int64_t count() const { return start[n] - 1; }
};

template <class T>
struct OwnedTriangle {
  int64_t n = 0;
  WorkArray<int64_t> start, index;
  WorkArray<T> values;

  [[nodiscard]] bool take(int64_t order, int64_t count) {
    *this = {order, WorkArray<int64_t>(order + 1), WorkArray<int64_t>(count), WorkArray<T>(count)};
    return start && index && values;
  }
  Triangle<T> view() const { return {n, start.data(), index.data(), values.data()}; }
};

// z B - A, where a missing B is the identity. The pattern is the same for every z. False without memory.
template <class T, class V>
[[nodiscard]] bool shift(const Triangle<T>& a, const Triangle<T>& b, V z, OwnedTriangle<V>& c) {
  if (!c.take(a.n, a.count() + (b ? b.count() : a.n))) return false;
  int64_t next = 0;
  const auto put = [&](int64_t column, V value) { c.index[next] = column, c.values[next++] = value; };
  for (int64_t i = 0; i < a.n; ++i) {
    c.start[i] = next + 1;
    if (!b) put(i + 1, z);
    else
      for (int64_t p = b.start[i] - 1; p < b.start[i + 1] - 1; ++p) put(b.index[p], z * b.values[p]);
    for (int64_t p = a.start[i] - 1; p < a.start[i + 1] - 1; ++p) put(a.index[p], -a.values[p]);
  }
  c.start[a.n] = next + 1;
  return true;
}

// Factors of real or complex symmetric matrices of one pattern, each in a slot. Results are an ozr_solver_error.
template <class V>
class Factors {
 public:
  explicit Factors(int64_t slots = 1, bool definite = false)
      : type_(definite        ? OZR_SOLVER_REAL_DEFINITE
              : is_complex<V> ? OZR_SOLVER_COMPLEX_SYMMETRIC
                              : OZR_SOLVER_REAL_SYMMETRIC),
        slots_(slots) {
    if (definite) params_[OZR_SOLVER_EXPORT] = OZR_SOLVER_EXPORT_DIAGONALS;
    params_[OZR_SOLVER_IN_PLACE] = 1;
    params_[OZR_SOLVER_SINGLE] = std::is_same_v<real_t<V>, float>;
  }
  Factors(const Factors&) = delete;
  ~Factors() { release(); }

  int analyse(const Triangle<V>& a) { return run(OZR_SOLVER_ANALYSE, 0, a); }
  int factor(const Triangle<V>& a, int64_t slot = 0) {
    const int error = run(OZR_SOLVER_FACTOR, slot, a);
    perturbed_ |= !error && params_[OZR_SOLVER_REPLACED_PIVOTS] > 0;
    return error;
  }
  int analyse_and_factor(const Triangle<V>& a) {
    const int error = analyse(a);
    return error ? error : factor(a);
  }
  // In place, by columns. Solutions are refined if asked for, or if a pivot was replaced.
  int solve(int64_t columns, V* b, bool refined, int64_t slot = 0) {
    params_[OZR_SOLVER_REFINEMENT] = refined || perturbed_ ? 0 : -1;
    return run(OZR_SOLVER_SOLVE, slot, {.n = n_}, columns, b);
  }
  void release() { run(OZR_SOLVER_RELEASE, 0, {}); }

  // The smallest pivot of a definite matrix, beside its diagonal element.
  V smallest_pivot() const {
    const V *diagonal = static_cast<V*>(handle_[OZR_SOLVER_FIRST_EXPORT]),
            *pivots = static_cast<V*>(handle_[OZR_SOLVER_FIRST_EXPORT + 1]);
    V smallest = 1;
    for (int64_t i = 0; i < n_; ++i) smallest = std::min(smallest, pivots[i] / diagonal[i]);
    return smallest;
  }
  int64_t positive_eigenvalues() const { return params_[OZR_SOLVER_POSITIVE]; }
  int64_t bytes_of_a_factor() const { return params_[OZR_SOLVER_FACTOR_MIB] << 20; }

 private:
  int run(int64_t phase, int64_t slot, const Triangle<V>& a, int64_t columns = 1, V* b = nullptr) {
    const int64_t number = slot + 1, quiet = 0;
    int64_t error = 0;
    n_ = a.n;
    ozr_qbx_quorbex(handle_, &slots_, &number, &type_, &phase, &n_, a.values, a.start, a.index, nullptr, &columns,
                    params_, &quiet, b, nullptr, &error);
    return static_cast<int>(error);
  }

  const int64_t type_;
  void* handle_[OZR_SOLVER_WORDS] = {};
  int64_t params_[OZR_SOLVER_WORDS] = {};
  int64_t slots_, n_ = 0;
  bool perturbed_ = false;
};

}  // namespace ozr::eigen
