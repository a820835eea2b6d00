// Seeded sparse matrices in compressed rows, for all sparse tests and benchmarks.
#pragma once

#include <cstdint>
#include <numeric>
#include <random>
#include <vector>

#include "support/matrices.h"

namespace ozr::test {

template <class T, class I = int64_t>
struct Csr {
  I rows = 0, columns = 0, base = 0;
  std::vector<I> start, index;  // columns ascend in each row
  std::vector<T> value;

  int64_t count() const { return static_cast<int64_t>(value.size()); }
  Dense<T> dense() const {
    Dense<T> a(rows, columns);
    for (I i = 0; i < rows; ++i)
      for (I p = start[i] - base; p < start[i + 1] - base; ++p) a(i, index[p] - base) += value[p];
    return a;
  }
};

// Keeps each place with the given probability; always the diagonal, made dominant, if `dominant`.
template <class T, class I = int64_t>
Csr<T, I> random_sparse(I rows, I columns, double density, uint64_t seed = 1, I base = 0, bool dominant = false) {
  std::mt19937_64 generator(seed);
  std::uniform_real_distribution<double> chance(0, 1);
  Csr<T, I> a{rows, columns, base, {base}, {}, {}};
  for (I i = 0; i < rows; ++i) {
    for (I j = 0; j < columns; ++j) {
      const bool diagonal = dominant && i == j;
      if (!diagonal && chance(generator) >= density) continue;
      a.index.push_back(j + base);
      a.value.push_back(random_value<T>(generator) + (diagonal ? T(4 + 2 * density * columns) : T(0)));
    }
    a.start.push_back(static_cast<I>(a.value.size()) + base);
  }
  return a;
}

// The five-point (depth 1) or seven-point Laplacian of a grid: symmetric, definite.
template <class T, class I = int64_t>
Csr<T, I> grid_laplacian(I width, I height, I depth = 1, I base = 0) {
  const I n = width * height * depth;
  Csr<T, I> a{n, n, base, {base}, {}, {}};
  for (I z = 0; z < depth; ++z)
    for (I y = 0; y < height; ++y)
      for (I x = 0; x < width; ++x) {
        const I i = x + width * (y + height * z);
        const auto put = [&](bool inside, I j, double v) {
          if (!inside) return;
          a.index.push_back(j + base);
          a.value.push_back(T(v));
        };
        put(z > 0, i - width * height, -1);
        put(y > 0, i - width, -1);
        put(x > 0, i - 1, -1);
        put(true, i, depth > 1 ? 6 : 4);
        put(x + 1 < width, i + 1, -1);
        put(y + 1 < height, i + width, -1);
        put(z + 1 < depth, i + width * height, -1);
        a.start.push_back(static_cast<I>(a.value.size()) + base);
      }
  return a;
}

}  // namespace ozr::test
