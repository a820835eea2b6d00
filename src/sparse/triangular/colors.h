// The first step towards a threaded solve: rows are cut into supernodes, and supernodes are grouped into colours.
//
// Both are runs of consecutive rows. On a grid a supernode is a line and a colour is a plane. A supernode depends only
// on earlier ones of its own colour and on those of lower colours.
#pragma once

#include <span>

#include "core/sparse/memory.h"
#include "sparse/kernels/split_esb.h"

namespace ozr::sparse {

// A list of nodes for each node.
template <class I>
struct NodeLists {
  Array<I> ptr, list;

  std::span<const I> of(int64_t node) const { return {list.data() + ptr[node], list.data() + ptr[node + 1]}; }
};

template <class I>
struct ColorStructure {
  I nsupernodes = 0, ncolors = 0;
  Array<I> supernode_ptr;  // the first row of each supernode, and the number of rows
  Array<I> supernode_color;
  Array<I> color_first;  // the first supernode of each colour
  NodeLists<I> successors, predecessors;

  // The supernodes of a colour.
  Range members(I color) const {
    I end = color_first[color];
    while (end < nsupernodes && supernode_color[end] == color) ++end;
    return {color_first[color], end - color_first[color]};
  }
};

// Two supernodes are ordered if either has an entry in a column of the other. Where the pattern is `mirrored` it is
// enough to look right of the diagonal. False without memory.
template <class I>
[[nodiscard]] bool construct_color_structure(const SortedPattern<I>& a, bool mirrored, int threads,
                                             ColorStructure<I>& colors);

}  // namespace ozr::sparse
