// Small problems on the roads of large ones: narrow panels, and teams of every kind.
#pragma once

#include <ostream>

#include "core/lapack/tuning.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {

struct TeamKind {
  int threads;
  int lead;     // threads that factor panels together
  int granted;  // the region is smaller than asked for; 0: as asked
};
inline constexpr TeamKind team_kinds[] = {{2, 1, 0}, {4, 2, 0}, {7, 4, 0}, {7, 4, 2}, {4, 2, 1}};
inline std::ostream& operator<<(std::ostream& out, const TeamKind& k) {
  return out << k.threads << " threads, " << k.lead << " lead, " << k.granted << " granted";
}

class UseTeam {
 public:
  UseTeam(const char* routine, const TeamKind& kind, int64_t panel = 12)
      : threads_(kind.threads), limit_(&core::Switches::team_limit, kind.granted) {
    ozr_core_set_tuning(query::block_size, routine, panel);
    ozr_core_set_tuning(query::crossover, routine, 0);
    ozr_core_set_tuning(query::step_threads, routine, kind.lead);
  }
  ~UseTeam() { ozr_core_clear_tuning(); }

 private:
  Threads threads_;
  Switch<int32_t> limit_;
};

// L*U, plus what is left below and right of the first k columns and rows.
template <class T>
Dense<T> multiply_factors(const Dense<T>& f, int64_t k) {
  Dense<T> l(f.rows, k), u(k, f.columns);
  for (int64_t j = 0; j < k; ++j)
    for (int64_t i = j; i < f.rows; ++i) l(i, j) = i == j ? T(1) : f(i, j);
  for (int64_t j = 0; j < f.columns; ++j)
    for (int64_t i = 0; i <= std::min(j, k - 1); ++i) u(i, j) = f(i, j);
  auto a = multiply(l, u);
  for (int64_t j = k; j < f.columns; ++j)
    for (int64_t i = k; i < f.rows; ++i) a(i, j) += f(i, j);
  return a;
}

}  // namespace ozr::test
