// Matrix times dense vector through the public entries, for every semiring, storage form and operand type.
#include <cstring>
#include <map>
#include <set>

#include "common/team.h"
#include "graph/support.h"
#include "support/last_page.h"
#include "support/run.h"

namespace ozr::test {
namespace {

// Describes a semiring to the plain loops of expected(), which every_road and the smaller tests
// compare with the library. Where `uses_matrix` is false, a term is the x value alone and the
// matrix gives just the places.
struct Rule {
  int32_t semiring;
  bool uses_matrix;
  char combine;  // + sum, m minimum, a any
  int32_t output;
};
// Other tests pick rules by position: rules[2] goes with the semiring code 5, rules[3] with 7 and
// rules[1] with 2. A new rule belongs at the end.
constexpr Rule rules[] = {
    {OZR_GRAPH_PLUS_TIMES_FP32, true, '+', OZR_GRAPH_FP32},   {OZR_GRAPH_PLUS_TIMES_INT32, true, '+', OZR_GRAPH_INT32},
    {OZR_GRAPH_PLUS_SECOND_FP32, false, '+', OZR_GRAPH_FP32}, {OZR_GRAPH_MIN_PLUS_INT32, true, 'm', OZR_GRAPH_INT32},
    {OZR_GRAPH_ANY_SECOND_FP32, false, 'a', OZR_GRAPH_FP32},  {OZR_GRAPH_ANY_SECOND_INT32, false, 'a', OZR_GRAPH_INT32},
    {OZR_GRAPH_MIN_SECOND_INT32, false, 'm', OZR_GRAPH_INT32}};

// What each row with entries may hold.
std::map<int64_t, std::set<int64_t>> expected(const Entries& a, const std::vector<int32_t>& x, const Rule& rule) {
  // A sum or a minimum leaves one value in the set, "any" leaves each term of the row. With matrix
  // values 2 and 3 over x values 4 and 1, plus-times allows {11}, min-plus {4} and any-second {4,
  // 1}. A row without entries is not in the map at all.
  std::map<int64_t, std::set<int64_t>> rows;
  for (const Entry& e : a.list) {
    const int64_t term = !rule.uses_matrix     ? x[e.column]
                         : rule.combine == 'm' ? e.value + x[e.column]
                                               : int64_t{e.value} * x[e.column];
    auto& row = rows[e.row];
    if (rule.combine == 'a' || row.empty()) row.insert(term);
    else row = {rule.combine == '+' ? *row.begin() + term : std::min(*row.begin(), term)};
  }
  return rows;
}

// Equal sizes, and each wanted row present, together mean that there are no extra rows. A failed
// ASSERT leaves this function but not the test that called it.
void compare(const std::map<int64_t, std::set<int64_t>>& wanted, const graph_vector_handle* y) {
  const auto got = read(y);
  ASSERT_EQ(wanted.size(), got.size());
  for (const auto& [row, values] : wanted) {
    ASSERT_TRUE(got.count(row)) << row;
    EXPECT_TRUE(values.count(got.at(row))) << "row " << row << " holds " << got.at(row);
  }
}

template <class V, class P, class I>
void every_road(int threads) {
  const AllThreads team;
  const Threads use(threads);
  // Each pair says how rows are left empty and how far an entry may lie from the diagonal. A band
  // of 61 drops nothing in a matrix of 61 by 47. A band of 6 keeps a narrow strip, and the rows
  // from 53 on are then empty, since the last column is 46.
  for (const auto& [empty_every, band] : {std::pair{0, 61}, {3, 61}, {0, 6}}) {
    Entries a = random_entries(61, 47, 0.1, 5, empty_every);
    std::erase_if(a.list, [band](const Entry& e) { return std::abs(e.row - e.column) > band; });
    const Entries t = a.transposed();
    Compressed<V, P, I> rows(a), columns(t);
    // Long enough for both directions: A x reads the first 47 values, the two transposed ways read
    // all 61. The values run from 1 to 9, so sums stay small enough to be exact as floats.
    std::vector<int32_t> x(61);
    for (size_t i = 0; i < x.size(); ++i) x[i] = 1 + i % 9;
    std::vector<V> x_values(x.begin(), x.end());
    for (const Rule& rule : rules)
      for (const bool by_rows : {true, false})
        for (const int way : {0, 1, 2}) {  // A x, transposed by the descriptor, x A
          SCOPED_TRACE(testing::Message() << "semiring " << rule.semiring << " rows " << by_rows << " way " << way
                                          << " type " << type_code<V> << " empty " << empty_every << " band " << band);
          const Matrix m;
          ASSERT_EQ(0, by_rows ? rows.give_rows(m, 61, 47) : columns.give_columns(m, 61, 47));
          // Just the runs with 4 threads optimize the matrix first. The other thread counts take
          // it as it was given.
          EXPECT_EQ(0, threads == 4 ? ozr_graph_optimize_mxv_internal(m) : 0);
          const Vector vx, y;
          const Descriptor d;
          ASSERT_EQ(0, ozr_graph_vector_set_dense_internal(vx, way ? 61 : 47, x_values.data(), type_code<V>));
          if (way == 1) ozr_graph_descriptor_set_field_internal(d, OZR_GRAPH_FIRST_INPUT, OZR_GRAPH_TRANSPOSE);
          // Ways 1 and 2 ask for the same product, once through the descriptor and once through
          // vxm without one, so both are compared with the transposed entries.
          const int32_t status = way == 2 ? ozr_graph_vxm_internal(y, nullptr, 0, rule.semiring, vx, m, nullptr, 0, 0)
                                          : ozr_graph_mxv_internal(y, nullptr, 0, rule.semiring, m, vx, d, 0, 0);
          // The two minimum semirings take int32 operands only. For the other types the refusal is
          // the expected result, and there is nothing to compare.
          if (rule.combine == 'm' && !std::is_same_v<V, int32_t>) {
            EXPECT_EQ(5, status);
            continue;
          }
          ASSERT_EQ(0, status);
          compare(expected(way ? t : a, x, rule), y);
        }
  }
}

TEST(GraphMxv, AgreesWithPlainLoops) {
  for (const int threads : {1, 2, 4, 7}) every_road<int32_t, int32_t, int32_t>(threads);
  every_road<float, int64_t, int64_t>(4);
  every_road<int64_t, int32_t, int64_t>(4);
  every_road<double, int64_t, int32_t>(2);
  every_road<uint8_t, int32_t, int32_t>(2);
  // The switches last to the end of the test, so of all the runs just the last one has them,
  // asking for 7 threads against a limit of 2.
  const Switch smaller_team(&core::Switches::team_limit, 2);
  const Switch other_maker(&core::Switches::maker, 0);
  every_road<int32_t, int64_t, int64_t>(7);
}

// The vector is too long for the nearest caches: its entries are asked for ahead.
TEST(GraphMxv, EntriesMayEndWith32Bits) {
  constexpr int32_t end = INT32_MAX;
  // The offsets do not start at 0: row 0 has the 20 entries from end - 30, row 1 the last 10. They
  // stop at the greatest int32, so adding to such a position in 32 bits would overflow.
  int32_t start[] = {end - 30, end - 10, end};
  LastPage page(size_t{1} << 33);
  // Shifts the pointer so that the index end - 30 meets the first of the 30 held values and end -
  // 1 the last. The places below are never filled. As 4-byte values, `end` of them take 2^33 - 4
  // bytes, just under the size given to the page.
  int32_t* const columns = page.hold(std::vector<int32_t>(30, 7)) + 30 - end;
  std::vector<float> x(50000, 2);
  const Matrix a;
  const Vector vx, y;
  // Plus-second needs no matrix values, so null stands in their place. With each x value 2, the
  // rows sum to 20 * 2 = 40 and 10 * 2 = 20.
  ASSERT_EQ(0, ozr_graph_matrix_set_csr_internal(a, 2, 50000, start, OZR_GRAPH_INDEX32, columns, OZR_GRAPH_INDEX32,
                                                 nullptr, OZR_GRAPH_FP32));
  ASSERT_EQ(0, ozr_graph_vector_set_dense_internal(vx, 50000, x.data(), OZR_GRAPH_FP32));
  ASSERT_EQ(0, ozr_graph_mxv_internal(y, nullptr, 0, OZR_GRAPH_PLUS_SECOND_FP32, a, vx, nullptr, 0, 0));
  EXPECT_EQ(read(y), (std::map<int64_t, int64_t>{{0, 40}, {1, 20}}));
}

TEST(GraphMxv, AccumulatesIntoTheOldValues) {
  const Entries a = random_entries(40, 40, 0.1, 7, 4);  // rows without entries keep what they had
  Compressed<int32_t> rows(a), columns(a.transposed());
  std::vector<int32_t> x(40, 3);
  const auto sums = expected(a, x, rules[2]), least = expected(a, x, rules[3]);
  for (const bool by_rows : {true, false}) {
    const AllThreads team;
    const Threads use(3);
    const Matrix m;
    ASSERT_EQ(0, by_rows ? rows.give_rows(m, 40, 40) : columns.give_columns(m, 40, 40));
    const Vector vx, added, lowered;
    // The product writes into these arrays themselves, which is why the checks below read them and
    // not the vectors. A row with two entries goes from 100 to 100 + 3 + 3 = 106. For the minimum,
    // an entry of 1 gives 1 + 3 = 4 and replaces 5, while an entry of 4 gives 7 and leaves it.
    std::vector<float> old_sums(40, 100);
    std::vector<int32_t> old_least(40, 5);
    ozr_graph_vector_set_dense_internal(vx, 40, x.data(), 1);
    ozr_graph_vector_set_dense_internal(added, 40, old_sums.data(), 3);
    ozr_graph_vector_set_dense_internal(lowered, 40, old_least.data(), 1);
    ASSERT_EQ(0, ozr_graph_mxv_internal(added, nullptr, OZR_GRAPH_ADD, 5, m, vx, nullptr, 0, 0));
    ASSERT_EQ(0, ozr_graph_mxv_internal(lowered, nullptr, OZR_GRAPH_MINIMUM, 7, m, vx, nullptr, 0, 0));
    for (int i = 0; i < 40; ++i) {
      const bool empty = i % 4 == 0;
      EXPECT_EQ(empty ? 100 : 100 + *sums.at(i).begin(), old_sums[i]);
      EXPECT_EQ(empty ? 5 : std::min<int64_t>(5, *least.at(i).begin()), old_least[i]);
    }
    int32_t place = 0, one = 1;
    const Vector sparse;
    ozr_graph_vector_set_sparse_internal(sparse, 40, 1, &place, OZR_GRAPH_INDEX32, &one, OZR_GRAPH_INT32);
    // Accumulating is not served when x is sparse, nor, in the next line, for an operation that
    // does not go with min-plus.
    EXPECT_EQ(5, ozr_graph_mxv_internal(lowered, nullptr, OZR_GRAPH_MINIMUM, 7, m, sparse, nullptr, 0, 0));
    EXPECT_EQ(5, ozr_graph_mxv_internal(lowered, nullptr, 2, 7, m, vx, nullptr, 0, 0));
  }
}

TEST(GraphMxv, AWayNeverWrapsAround) {
  // The greatest int32 stands for "no way". Row 1 shows that it stays so even with a weight of -7,
  // and row 2 that a sum past the limit, infinite - 5 + 100, stops there as well.
  constexpr int32_t infinite = std::numeric_limits<int32_t>::max();
  std::vector<int32_t> ptr = {0, 1, 2, 3}, idx = {0, 1, 2}, weights = {7, -7, 100},
                       x = {infinite, infinite, infinite - 5};
  const Matrix m;
  const Vector vx, y;
  ozr_graph_matrix_set_csr_internal(m, 3, 3, ptr.data(), 1, idx.data(), 1, weights.data(), 1);
  ozr_graph_vector_set_dense_internal(vx, 3, x.data(), 1);
  ASSERT_EQ(0, ozr_graph_mxv_internal(y, nullptr, 0, OZR_GRAPH_MIN_PLUS_INT32, m, vx, nullptr, 0, 0));
  for (const auto& [row, way] : read(y)) EXPECT_EQ(infinite, way) << row;
}

TEST(GraphMxv, WorksInPlaceAndInsideParallelRegions) {
  const Entries a = random_entries(50, 50, 0.1, 8, 4);
  Compressed<int32_t> rows(a);
  const auto wanted = expected(a, std::vector<int32_t>(50, 2), rules[1]);
  // Each member of the team makes its own matrix and vector; the entries and the wanted result are
  // shared and only read.
  run_visible_team(3, [&](Team) {
    const Matrix m;
    rows.give_rows(m, 50, 50);
    std::vector<int32_t> x(50, 2);
    const Vector v;
    ozr_graph_vector_set_dense_internal(v, 50, x.data(), 1);
    // v is input and output at once, so no value may be overwritten while a row still needs it.
    // Without accumulating, the old values of empty rows must go too, since compare() would count
    // them as extra rows.
    EXPECT_EQ(0, ozr_graph_mxv_internal(v, nullptr, 0, 2, m, v, nullptr, 0, 0));
    compare(wanted, v);
  });
}

TEST(GraphMxv, ConvertsOperandsToTheOutputType) {
  std::vector<int32_t> ptr = {0, 1}, idx = {0};
  const auto product = [&](auto a, auto x) {
    const Matrix m;
    const Vector vx, y;
    ozr_graph_matrix_set_csr_internal(m, 1, 1, ptr.data(), 1, idx.data(), 1, &a, type_code<decltype(a)>);
    ozr_graph_vector_set_dense_internal(vx, 1, &x, type_code<decltype(x)>);
    EXPECT_EQ(0, ozr_graph_mxv_internal(y, nullptr, 0, OZR_GRAPH_PLUS_TIMES_INT32, m, vx, nullptr, 0, 0));
    return read(y).at(0);
  };
  constexpr int64_t lowest = INT32_MIN;
  // Both operands are cut to whole numbers before the product: 2 * 3 = 6, where 2.9 * 3.9 = 11.31
  // would give 11.
  EXPECT_EQ(6, product(2.9, 3.9));
  EXPECT_EQ(lowest, product(3e9, 1.0));
  EXPECT_EQ(lowest, product(std::nanf(""), 1.0f));
  EXPECT_EQ(10, product((int64_t{1} << 32) + 5, int64_t{2}));
  EXPECT_EQ(4, product(uint8_t{2}, uint8_t{2}));
  // Plus-times wraps where min-plus stops at the limit: 46341 squared is 2147488281, just above
  // the greatest int32, and comes back as -2147479015.
  EXPECT_EQ(int64_t{46341} * 46341 - (int64_t{1} << 32), product(46341, 46341));
}

TEST(GraphMxv, RefusesWithoutTouchingTheResult) {
  Compressed<float> rows(random_entries(6, 4, 0.5, 2));
  const Matrix m, none;
  rows.give_rows(m, 6, 4);
  std::vector<float> four(4, 1), six(6, 9);
  std::vector<int32_t> whole(4, 1), places = {0, 1, 2, 3};
  const Vector x, whole_x, y, fresh, mask;
  ozr_graph_vector_set_dense_internal(x, 4, four.data(), 3);
  ozr_graph_vector_set_dense_internal(whole_x, 4, whole.data(), 1);
  ozr_graph_vector_set_dense_internal(y, 6, six.data(), 3);
  ozr_graph_vector_set_sparse_internal(mask, 6, 4, places.data(), 1, four.data(), 3);
  const auto mxv = ozr_graph_mxv_internal;
  // In order: no matrix, a matrix never filled, an x and then an output of the wrong length, a
  // mask with a dense x, accumulating that is not served or has no old values, and types or
  // semirings that do not fit. The last call must succeed: plus-second ignores the matrix values,
  // so an int32 x may go with a float matrix. It writes y, so it comes after the refusals.
  const struct {
    int32_t expected, got;
  } cases[] = {
      {1, mxv(y, nullptr, 0, 0, nullptr, x, nullptr, 0, 0)},
      {3, mxv(y, nullptr, 0, 0, none, x, nullptr, 0, 0)},
      {3, mxv(y, nullptr, 0, 0, m, y, nullptr, 0, 0)},
      {3, mxv(x, nullptr, 0, 0, m, x, nullptr, 0, 0)},
      {5, mxv(y, mask, 0, 0, m, x, nullptr, 0, 0)},
      {5, mxv(y, nullptr, 1, 0, m, x, nullptr, 0, 0)},
      {5, mxv(fresh, nullptr, 1, 5, m, x, nullptr, 0, 0)},
      {5, mxv(y, nullptr, 0, 2, m, x, nullptr, 0, 0)},
      {5, mxv(y, nullptr, 0, 0, m, whole_x, nullptr, 0, 0)},
      {5, mxv(fresh, nullptr, 0, OZR_GRAPH_ANY_PAIR_BOOL, m, x, nullptr, 0, 0)},
      {5, mxv(fresh, nullptr, 0, 1, m, x, nullptr, 0, 0)},
      {0, mxv(y, nullptr, 0, 5, m, whole_x, nullptr, 0, 0)},
  };
  for (const auto& c : cases) EXPECT_EQ(c.expected, c.got) << "case " << &c - cases;
  // x was also passed as an output and refused; it must still be dense.
  EXPECT_EQ(0, ozr_graph_vector_get_dense_internal(x, nullptr, nullptr, nullptr));
  // A matrix without entries gives an empty vector.
  ASSERT_EQ(0, ozr_graph_matrix_set_csr_internal(none, 6, 4, nullptr, 0, nullptr, 0, nullptr, 0));
  ASSERT_EQ(0, mxv(fresh, nullptr, 0, 5, none, x, nullptr, 0, 0));
  // Starts at -1, so the 0 below can only have been written by the call.
  int64_t nnz = -1;
  EXPECT_EQ(0, ozr_graph_vector_get_sparse_internal(fresh, nullptr, &nnz, nullptr, nullptr, nullptr, nullptr));
  EXPECT_EQ(0, nnz);
}

TEST(GraphMxv, StepsCanBeCalledAlone) {
  const Entries a = random_entries(9, 9, 0.3, 3);
  Compressed<int32_t> rows(a);
  const Matrix m;
  rows.give_rows(m, 9, 9);
  std::vector<int32_t> x(9, 2);
  const Vector vx, real, whole;
  ozr_graph_vector_set_dense_internal(vx, 9, x.data(), 1);
  // The same int32 operands serve a float and an int32 result, each step called without the entry
  // that normally chooses it.
  EXPECT_EQ(0, ozr_graph_mxv_plus_times_fp32_thr(real, nullptr, 0, m, vx, nullptr, 0, 0));
  EXPECT_EQ(0, ozr_graph_mxv_plus_times_int32_thr(whole, nullptr, 0, m, vx, nullptr, 0, 0));
  compare(expected(a, x, rules[0]), real);
  compare(expected(a, x, rules[1]), whole);
  // Pairs of a semiring code and the type code expected for it. Even -1, which is no semiring,
  // gets an answer: 3, the code that float arrays have in these tests.
  for (const auto& [semiring, type] : {std::pair(19, 1), {21, 0}, {25, 2}, {10, 4}, {30, 3}, {-1, 3}})
    EXPECT_EQ(type, ozr_graph_compute_semiring_data_type_thr(semiring)) << semiring;
}

TEST(GraphMxv, FailedMemoryLeavesTheResult) {
  Compressed<float> rows(random_entries(30, 30, 0.1, 2, 4));
  const Matrix m;
  rows.give_rows(m, 30, 30);
  std::vector<float> x(30, 1), old(30, 9);
  // The product allocates at least twice, and a refusal of either one must give 2.
  for (int64_t which = 1; which <= 2; ++which) {
    const Vector vx, y;
    ozr_graph_vector_set_dense_internal(vx, 30, x.data(), 3);
    ozr_graph_vector_set_dense_internal(y, 30, old.data(), 3);
    // Made after both vectors are set, so the refused allocation is one of the product; it ends
    // with the round.
    const Switch fail(&core::Switches::fail_allocation, which);
    EXPECT_EQ(2, ozr_graph_mxv_internal(y, nullptr, 0, 0, m, vx, nullptr, 0, 0)) << which;
    // y was set from `old` itself, so a result written before the failure would show here.
    EXPECT_EQ(std::vector<float>(30, 9), old);
  }
}

}  // namespace
}  // namespace ozr::test
