// The patterns that the benchmarks of sparse handles run on, without values.
#pragma once

#include "support/handles.h"

namespace ozr::bench {

using Csr = test::Csr<double, int32_t>;

// 27 points
inline Csr grid(int side) {
  Csr a{side * side * side, side * side * side, 0, {0}, {}, {}};
  const auto inside = [&](int coordinate) { return coordinate >= 0 && coordinate < side; };
  for (int i = 0; i < a.rows; ++i) {
    for (int k = 0; k < 27; ++k) {
      const int x = i % side + k % 3 - 1, y = i / side % side + k / 3 % 3 - 1, z = i / side / side + k / 9 - 1;
      if (inside(x) && inside(y) && inside(z)) a.index.push_back(x + side * (y + side * z));
    }
    a.start.push_back(a.index.size());
  }
  return a;
}

// The diagonal, and in each row 19 random entries, give or take `spread`.
inline Csr scattered(int rows, int spread = 0) {
  Csr a{rows, rows, 0, {0}, {}, {}};
  std::mt19937_64 generator(7);
  for (int i = 0; i < rows; ++i) {
    a.index.push_back(i);
    const int length = spread ? 19 - spread + generator() % (2 * spread + 1) : 19;
    for (int k = 0; k < length; ++k) a.index.push_back(generator() % rows);
    std::sort(a.index.begin() + a.start[i], a.index.end());
    a.index.erase(std::unique(a.index.begin() + a.start[i], a.index.end()), a.index.end());
    a.start.push_back(a.index.size());
  }
  return a;
}

}  // namespace ozr::bench
