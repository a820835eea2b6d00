// The factorization in two levels: two groups of threads take a half of the domains each, then all threads take what
// lies above. Within its range a group works from the leaves up.
#pragma once

#include "solver/factor/factorization.h"

namespace ozr::solver {

template <class I>
struct TreeSchedule {
  const I* pairs;  // of a TreeTable
  int64_t domains;
  const I* super_parent;
  // Work space, one for each supernode.
  int64_t* children;
  I* order;
};

template <class I, class T>
void factor_by_tree(Factorization<I, T>& job, const TreeSchedule<I>& tree, int64_t threads);

}  // namespace ozr::solver
