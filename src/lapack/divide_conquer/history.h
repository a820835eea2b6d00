// What a divide-and-conquer solver keeps of its merges when it updates the eigenvectors of a full matrix:
// later merges need the last rows of eigenvectors that nobody has formed. The published ?laed7 and ?laeda
// read it, in this layout of the caller's memory.
#pragma once

#include "core/lapack/serial.h"
#include "lapack/divide_conquer/tree.h"

namespace ozr::lapack {

template <class R>
struct MergeHistory {
  // Everything counts from 1 in these arrays; qptr, prmptr and givptr hold places in q, perm, and givcol and
  // givnum.
  int64_t *indxq, *prmptr, *perm, *qptr, *givptr, *givcol;
  R *givnum, *q, *rest;

  MergeHistory(int64_t n, R* work, int64_t* iwork, const Tree& tree) {
    int64_t levels = 0;
    while ((int64_t{1} << levels) < n) ++levels;
    indxq = iwork + 4 * n + 2;
    prmptr = indxq + n + 1;
    perm = prmptr + n * levels;
    qptr = perm + n * levels;
    givptr = qptr + n + 2;
    givcol = givptr + n * levels;
    givnum = work;
    q = givnum + 2 * n * levels;
    rest = q + n * n + 1;

    std::fill_n(prmptr, tree.count() + 1, int64_t{1});
    std::fill_n(givptr, tree.count() + 1, int64_t{1});
    qptr[0] = 1;
    for (int64_t i = 0; i < tree.count(); ++i) {
      const Subproblem leaf = tree.leaf(i);
      qptr[i + 1] = qptr[i] + leaf.size * leaf.size;
      for (int64_t k = 0; k < leaf.size; ++k) indxq[leaf.first + k] = k + 1;
    }
  }
  R* leaf_vectors(int64_t i) const { return q + qptr[i] - 1; }
};

// Eigenvalues and eigenvectors of one leaf, by a serial kernel; `work` has stedc's sizes.
template <class R>
int64_t solve_leaf(const Subproblem& leaf, R* d, R* e, R* vectors, R* work, int64_t* iwork) {
  const int64_t lwork = 1 + 4 * leaf.size + leaf.size * leaf.size, liwork = 3 + 5 * leaf.size;
  int64_t info = 0;
  kernel::stedc("I", &leaf.size, d + leaf.first, e + leaf.first, vectors, &leaf.size, work, &lwork, iwork, &liwork,
                &info);
  return info;
}

}  // namespace ozr::lapack
