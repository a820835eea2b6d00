// Large entries for the diagonal: a matching of rows with columns whose product is nearly the largest, and scales under
// which its entries have nearly size 1 and no other is larger. Pivots stay inside a supernode, so they have to be there
// already.
#pragma once

#include "core/solver/array.h"
#include "ozr/types.h"

namespace ozr::solver {

// Both triangles of a square matrix, from 0.
template <class I>
struct Magnitudes {
  int64_t n = 0;
  const I* start = nullptr;
  const I* column = nullptr;
  const double* log2_size = nullptr;  // minus infinity for a zero
  const I* marks = nullptr;           // rows with 1 are matched among themselves; may be null

  bool marked(int64_t i) const { return marks && marks[i] == 1; }
};

template <class I>
struct Matching {
  Array<I> row_of_column;  // a permutation, also where the pattern allows no full matching
  Array<double> log2_row_scale, log2_column_scale;
};

// All are false without memory.
template <class I>
OZR_API bool match(Ledger& ledger, const Magnitudes<I>& a, Matching<I>& matching);

// Whether no order of the rows brings entries other than zero to the whole diagonal. A is singular then, whatever its
// entries are.
template <class I>
bool find_singular_pattern(Ledger& ledger, const Magnitudes<I>& a, bool& singular);

// Leaves a row in its place unless that gains much: moved rows cost fill, and where the matrix comes from a flow or a
// circuit elimination in its own order makes entries grow far less. Under its scales unmatched entries can be larger
// than matched ones on the diagonal.
template <class I>
bool match_near_diagonal(Ledger& ledger, const Magnitudes<I>& a, Matching<I>& matching);

// For a symmetric matrix: makes both scales their mean, and finds the partners that SolverData describes, by cutting
// the cycles of the matching into pairs. `partner` stays null if no row needs one.
template <class I>
bool make_symmetric(Ledger& ledger, const Magnitudes<I>& a, Matching<I>& matching, Array<I>& partner);

}  // namespace ozr::solver
