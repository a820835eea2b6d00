// The matching of largest product. Its scales prove it: no entry is larger than 1, and the matched ones hardly smaller.
#include "core/solver/prepare/matching.h"

#include <cmath>
#include <map>
#include <random>
#include <vector>

#include "support/run.h"

namespace ozr::test {
namespace {

using ValuedRows = std::vector<std::map<int64_t, double>>;

// Lines of points, each with its largest entry in the next point's column. The last point of a line finds its own
// column taken, and the nearest free one is that of the first point.
ValuedRows lines(int64_t length, int64_t count) {
  ValuedRows rows(length * count);
  for (int64_t i = 0; i < length * count; ++i) {
    rows[i][i] = 1;
    if ((i + 1) % length) rows[i][i + 1] = 100;
    if (i >= length) rows[i][i - length] = rows[i - length][i] = 0.5;
  }
  return rows;
}

ValuedRows random_rows(int64_t n, int entries) {
  std::mt19937_64 generator(1);
  ValuedRows rows(n);
  for (int64_t i = 0; i < n; ++i) {
    rows[i][(i + n / 3) % n] = 1e-3;
    for (int k = 0; k < entries; ++k)
      rows[i][generator() % n] = std::ldexp(1 + generator() % 1000, -int(generator() % 9));
  }
  return rows;
}

// A grid in which each point knows its eight neighbours alike but not itself, with shuffled rows. Some rows find a
// column only on the other side.
ValuedRows shuffled_grid(int64_t length) {
  ValuedRows rows(length * length);
  for (int64_t i = 0; i < length * length; ++i)
    for (int64_t y = std::max<int64_t>(i / length - 1, 0); y < std::min(i / length + 2, length); ++y)
      for (int64_t x = std::max<int64_t>(i % length - 1, 0); x < std::min(i % length + 2, length); ++x)
        if (y * length + x != i) rows[i][y * length + x] = 1;
  std::shuffle(rows.begin(), rows.end(), std::mt19937(1));
  return rows;
}

TEST(Matching, HasTheLargestProduct) {
  const struct {
    const char* name;
    ValuedRows rows;
    int64_t most_searches;  // each may read the whole matrix
  } cases[] = {{"lines", lines(120, 9), 5},
               {"sparse", random_rows(3000, 2), 30},
               {"small", random_rows(40, 3), 30},
               {"grid", shuffled_grid(250), 5}};
  for (const auto& [name, rows, most_searches] : cases) {
    SCOPED_TRACE(name);
    std::vector<int64_t> start{0}, column;
    std::vector<double> log2_size;
    for (const auto& row : rows) {
      for (const auto& [j, value] : row) column.push_back(j), log2_size.push_back(std::log2(value));
      start.push_back(column.size());
    }
    const int64_t n = rows.size();
    solver::Ledger ledger;
    solver::Matching<int64_t> found;
    const Road search("solver.match.search");
    ASSERT_TRUE(solver::match(ledger, {n, start.data(), column.data(), log2_size.data()}, found));
    std::vector<bool> taken(n);
    for (int64_t i = 0; i < n; ++i)
      for (int64_t p = start[i]; p < start[i + 1]; ++p) {
        const double size = log2_size[p] + found.log2_row_scale[i] + found.log2_column_scale[column[p]];
        ASSERT_LT(size, 1e-6);
        if (found.row_of_column[column[p]] != i) continue;
        ASSERT_GT(size, -0.11);
        taken[i] = true;
      }
    EXPECT_EQ(std::count(taken.begin(), taken.end(), true), n);
    EXPECT_GT(search.runs(), 0);
    EXPECT_LE(search.runs(), most_searches);
  }
}

}  // namespace
}  // namespace ozr::test
