// The columns of a matrix cut into panels. The first `factored` columns are cut by themselves, so that no panel is
// factored in part.
#pragma once

#include <algorithm>

#include "common/splits.h"

namespace ozr::lapack {

struct Panels {
  int64_t columns = 0;
  int64_t factored = 0;
  int64_t width = 1;  // of every panel but the last one of each group

  int64_t factored_count() const { return (factored + width - 1) / width; }
  int64_t count() const { return factored_count() + (columns - factored + width - 1) / width; }

  // Columns of panel p, and of a range of neighbours.
  Range operator[](int64_t p) const { return operator[](Range{p, 1}); }
  Range operator[](Range panels) const {
    const int64_t first = edge(panels.first);
    return {first, edge(panels.end()) - first};
  }

 private:
  int64_t edge(int64_t p) const {
    const int64_t done = factored_count();
    return p < done ? p * width : std::min(columns, factored + (p - done) * width);
  }
};

}  // namespace ozr::lapack
