// Matrix times matrix through the public entry: with and without masks, every storage form, the block copy.
#include <algorithm>
#include <map>

#include "graph/support.h"
#include "support/run.h"

namespace ozr::test {
namespace {

using Places = std::map<std::pair<int64_t, int64_t>, int64_t>;

// The product of stored entries; the values of an input count as 1 where it is taken by structure.
Places product(const Entries& a, const Entries& b, bool a_values = true, bool b_values = true) {
  // Every pair of entries is tried, so repeated entries add up by themselves. A sum that cancels
  // to 0 keeps its place in the map, and a result must therefore store that 0 too in order to
  // compare equal.
  Places c;
  for (const Entry& x : a.list)
    for (const Entry& y : b.list)
      if (x.column == y.row) c[{x.row, y.column}] += int64_t{a_values ? x.value : 1} * (b_values ? y.value : 1);
  return c;
}

// Results of all types are brought to int64_t, so one integer reference serves every semiring. Any
// code other than the two tested is read as int32_t, and a fraction in a float would be cut off.
int64_t value_at(const void* values, int32_t type, int64_t k) {
  if (type == OZR_GRAPH_FP32) return static_cast<const float*>(values)[k];
  if (type == OZR_GRAPH_INT64) return static_cast<const int64_t*>(values)[k];
  return static_cast<const int32_t*>(values)[k];
}

// Reads rows and checks that their columns ascend.
Places read(graph_matrix_handle* c) {
  int64_t nrows, nnz;
  void *ptr, *idx, *values;
  int32_t ptr_type, idx_type, type;
  Places places;
  EXPECT_EQ(0, ozr_graph_matrix_get_csr_internal(c, &nrows, nullptr, &ptr, &ptr_type, &idx, &idx_type, &values, &type));
  EXPECT_EQ(0, ozr_graph_matrix_get_property_internal(c, OZR_GRAPH_NNZ, &nnz));
  // Pointers and indices carry their own type codes and may differ in width, so each array is read
  // by its own code: 1 for 32 bits, anything else for 64.
  const auto index = [](const void* array, int32_t index_type, int64_t k) {
    return index_type == 1 ? static_cast<const int32_t*>(array)[k] : static_cast<const int64_t*>(array)[k];
  };
  // Without row pointers the loop is skipped and the map stays empty, which then agrees only with
  // a count of 0 entries.
  for (int64_t i = 0; ptr && i < nrows; ++i)
    for (int64_t k = index(ptr, ptr_type, i); k < index(ptr, ptr_type, i + 1); ++k) {
      const int64_t j = index(idx, idx_type, k);
      const bool ascends = k == index(ptr, ptr_type, i) || index(idx, idx_type, k - 1) < j;
      EXPECT_TRUE(ascends) << "row " << i;
      places[{i, j}] = value_at(values, type, k);
    }
  // A place stored twice would fall together in the map and leave it smaller than the count the
  // matrix reports.
  EXPECT_EQ(nnz, static_cast<int64_t>(places.size()));
  return places;
}

// A matrix whose rows stand in reverse order inside, held by rows or by columns.
template <class V, class P, class I>
struct Held {
  Matrix matrix;
  Compressed<V, P, I> arrays;

  // Compressing the transposed entries by rows yields the columns of a, so one array builder
  // serves both forms. The sizes given to the handle are those of a itself either way.
  Held(const Entries& a, bool by_rows) : arrays(by_rows ? a : a.transposed()) {
    // Indices and values are turned around together so that each value stays with its index:
    // columns 2, 5, 7 become 7, 5, 2. An operation that counts on ascending input, or passes the
    // order on, then shows up in read.
    for (size_t i = 0; i + 1 < arrays.ptr.size(); ++i) {
      std::reverse(arrays.idx.begin() + arrays.ptr[i], arrays.idx.begin() + arrays.ptr[i + 1]);
      std::reverse(arrays.values.begin() + arrays.ptr[i], arrays.values.begin() + arrays.ptr[i + 1]);
    }
    if (by_rows) arrays.give_rows(matrix, a.nrows, a.ncols);
    else arrays.give_columns(matrix, a.nrows, a.ncols);
  }
  operator graph_matrix_handle*() const { return matrix; }
};

// The array behind an initializer_list made in a call lasts until that call expression ends. This
// suffices because set hands the fields on at once and keeps nothing.
struct Options {
  std::initializer_list<std::pair<int32_t, int32_t>> fields;
};
void set(graph_descriptor* d, const Options& options) {
  for (const auto& [field, value] : options.fields) ozr_graph_descriptor_set_field_internal(d, field, value);
}

template <class V, class P, class I>
void unmasked(int threads) {
  const AllThreads team;
  const Threads use(threads);
  // The three sizes differ, so inputs or dimensions that are mixed up cannot pass unnoticed.
  const Entries a = random_entries(23, 31, 0.2, 1, 4), b = random_entries(31, 17, 0.2, 2);
  const Places wanted = product(a, b);
  constexpr int32_t semirings[] = {OZR_GRAPH_PLUS_TIMES_FP32, OZR_GRAPH_PLUS_TIMES_INT32, OZR_GRAPH_PLUS_TIMES_INT64};
  // The four bits of how choose independently: 1 and 2 turn the inputs, 4 and 8 hold A and B by
  // rows. With how = 6, B is turned, A is held by rows, B by columns, and the semiring is number 6
  // % 3 = 0.
  for (int how = 0; how < 16; ++how) {
    SCOPED_TRACE(how);
    const bool a_turned = how & 1, b_turned = how & 2;
    // A turned input is handed over transposed and the descriptor turns it back, so the same
    // product is wanted in all 16 cases.
    const Held<V, P, I> ha(a_turned ? a.transposed() : a, how & 4), hb(b_turned ? b.transposed() : b, how & 8);
    const Matrix c;
    const Descriptor d;
    if (a_turned) set(d, {{{OZR_GRAPH_FIRST_INPUT, OZR_GRAPH_TRANSPOSE}}});
    if (b_turned) set(d, {{{OZR_GRAPH_SECOND_INPUT, OZR_GRAPH_TRANSPOSE}}});
    ASSERT_EQ(0, ozr_graph_mxm_internal(c, nullptr, 0, semirings[how % 3], ha, hb, d, 0, 0));
    EXPECT_EQ(wanted, read(c));
  }
}

TEST(GraphMxm, MultipliesWithoutMask) {
  for (const int threads : {1, 4}) unmasked<int32_t, int32_t, int32_t>(threads);
  unmasked<double, int64_t, int64_t>(7);
  // Set only now, so that the runs above are made without this limit and just the last one meets
  // it.
  const Switch smaller_team(&core::Switches::team_limit, 2);
  unmasked<uint8_t, int64_t, int32_t>(4);
}

TEST(GraphMxm, TakesTheSparseMask) {
  const AllThreads team;
  Entries a = random_entries(40, 30, 0.2, 1, 5), m = random_entries(40, 40, 0.3, 3, 7);
  const Entries b = random_entries(30, 40, 0.2, 2);
  // A loses rows 3 to 14 and the mask, one line further on, rows 12 to 23. This gives rows empty
  // in A only, in both (12 to 14) and in the mask only.
  std::erase_if(a.list, [](const Entry& e) { return e.row >= 3 && e.row < 15; });  // vertices without edges in a row
  std::erase_if(m.list, [](const Entry& e) { return e.row >= 12 && e.row < 24; });
  // Every third mask entry gets the value 0. It closes its place when the mask is taken by values,
  // but still counts when only the structure matters.
  for (size_t k = 0; k < m.list.size(); k += 3) m.list[k].value = 0;
  // The two flags tell the reference product which values to use. PLUS_FIRST, for example, takes
  // those of A and counts each entry of B as 1, while PLUS_PAIR just counts the meeting pairs.
  const struct {
    int32_t semiring;
    bool a_values, b_values;
  } rules[] = {{OZR_GRAPH_PLUS_TIMES_FP32, true, true},   {OZR_GRAPH_PLUS_FIRST_FP32, true, false},
               {OZR_GRAPH_PLUS_SECOND_FP32, false, true}, {OZR_GRAPH_PLUS_PAIR_INT32, false, false},
               {OZR_GRAPH_PLUS_TIMES_INT64, true, true},  {OZR_GRAPH_PLUS_PAIR_INT64, false, false}};
  for (const int threads : {1, 3})
    for (const auto& rule : rules)
      for (const int kind : {0, 1, 2})  // by values, by structure, keeping its structure
        for (const bool by_rows : {true, false}) {
          SCOPED_TRACE(testing::Message() << "semiring " << rule.semiring << " kind " << kind << " rows " << by_rows);
          const Threads use(threads);
          Places wanted;
          const Places all = product(a, b, rule.a_values, rule.b_values);
          // The mask decides which places can appear at all. Kind 0 drops mask entries of value 0,
          // kind 1 lets them through, and kind 2 also keeps the places that no product reaches,
          // with a stored 0.
          for (const Entry& e : m.list) {
            const auto found = all.find({e.row, e.column});
            if (found != all.end() && (kind != 0 || e.value != 0)) wanted.insert(*found);
            else if (kind == 2) wanted[{e.row, e.column}] = 0;
          }
          const Held<int64_t, int32_t, int32_t> ha(a, by_rows), hb(b, by_rows);
          const Held<uint8_t, int32_t, int32_t> hm(m, by_rows);
          const Matrix c;
          const Descriptor d;
          if (kind == 1) set(d, {{{OZR_GRAPH_MASK, OZR_GRAPH_STRUCTURE_ONLY}}});
          if (kind == 2) set(d, {{{OZR_GRAPH_OUTPUT, OZR_GRAPH_KEEP_MASK_STRUCTURE}}});
          ASSERT_EQ(0, ozr_graph_mxm_internal(c, hm, 0, rule.semiring, ha, hb, d, 0, 0));
          // The places stand in the mask's own order.
          ASSERT_EQ(0, ozr_graph_transpose_internal(c, nullptr, 0, c, nullptr));
          // The mask is held in reverse, so its order would fail the ascending check in read.
          // Transposing c in place sorts it, and the wanted places must be swapped to match.
          Places turned;
          for (const auto& [place, value] : wanted) turned[{place.second, place.first}] = value;
          EXPECT_EQ(turned, read(c));
        }
}

// All vertices know the first one, so its column is far longer than any row that meets it.
TEST(GraphMxm, TakesTheMaskOfAHub) {
  // Column 0 has 300 entries, while a row has one or two: row 4 holds columns 0 and 3. The second
  // column is at least 1, so no place occurs twice.
  Entries a{300, 300, {}};
  for (int i = 0; i < 300; ++i) {
    a.list.push_back({i, 0, i % 5 + 1});
    if (i % 3 == 1) a.list.push_back({i, 1 + i / 2, 3});
  }
  Compressed<float, int32_t, int32_t> arrays(a);
  const Matrix m, c;
  arrays.give_rows(m, 300, 300);
  const Places all = product(a, a);
  Places wanted;
  for (const Entry& e : a.list)
    if (const auto found = all.find({e.row, e.column}); found != all.end()) wanted.insert(*found);
  // One handle is mask, A and B at once. Its rows were given in ascending order, so the result can
  // be read without a transpose first.
  ASSERT_EQ(0, ozr_graph_mxm_internal(c, m, 0, OZR_GRAPH_PLUS_TIMES_FP32, m, m, nullptr, 0, 0));
  EXPECT_EQ(wanted, read(c));
}

// The columns of the first vertices are long and their rows short, so most rows of C are summed up from rows of B.
// With B held as its transpose there are only columns.
TEST(GraphMxm, TakesTheShorterWayUnderAMask) {
  // Row i has min(i, 50) entries, all left of the diagonal. Values of A run from -2 to 2, so sums
  // may cancel, and the mask holds zeros wherever i + j is a multiple of 7.
  Entries a{300, 300, {}}, m{300, 300, {}};
  for (int i = 0; i < 300; ++i)
    for (int j = 0; j < i && j < 50; ++j) {
      a.list.push_back({i, j, (i + j) % 5 - 2});
      m.list.push_back({i, j, (i + j) % 7});
    }
  // The loop has already put 348 % 5 - 2 = 1 at this place, so the list now holds both 1 and 3
  // there.
  a.list.push_back({299, 49, 3});  // once more
  // Both stand for the same B, the second one through the transpose option. The two products must
  // therefore be equal although they are reached in different ways.
  const Held<int64_t, int32_t, int32_t> plain(a, true), turned(a.transposed(), true);
  const Held<uint8_t, int32_t, int32_t> mask(m, true);
  const Road by_rows("graph.mxm.masked_by_rows");
  int64_t runs = 0;
  for (const int threads : {1, 3})
    for (const int32_t semiring : {OZR_GRAPH_PLUS_TIMES_FP32, OZR_GRAPH_PLUS_FIRST_FP32, OZR_GRAPH_PLUS_SECOND_FP32,
                                   OZR_GRAPH_PLUS_PAIR_INT32, OZR_GRAPH_PLUS_TIMES_INT64})
      for (const bool keep : {false, true}) {
        const Threads use(threads);
        const Matrix shorter, wanted;
        const Descriptor d, transposed;
        for (const Descriptor* each : {&d, &transposed})
          if (keep) set(*each, {{{OZR_GRAPH_OUTPUT, OZR_GRAPH_KEEP_MASK_STRUCTURE}}});
        set(transposed, {{{OZR_GRAPH_SECOND_INPUT, OZR_GRAPH_TRANSPOSE}}});
        ASSERT_EQ(0, ozr_graph_mxm_internal(shorter, mask, 0, semiring, plain, plain, d, 0, 0));
        // The counter proves which way was taken: this call must add one run, and the call with
        // the turned B none. Without that, a change in the choice could leave the comparison
        // testing one way against itself.
        EXPECT_EQ(++runs, by_rows.runs());
        ASSERT_EQ(0, ozr_graph_mxm_internal(wanted, mask, 0, semiring, plain, turned, transposed, 0, 0));
        EXPECT_EQ(runs, by_rows.runs());
        for (const Matrix* each : {&shorter, &wanted})  // in ascending order
          ASSERT_EQ(0, ozr_graph_transpose_internal(*each, nullptr, 0, *each, nullptr));
        EXPECT_EQ(read(wanted), read(shorter)) << "semiring " << semiring << " keep " << keep;
      }
}

TEST(GraphMxm, RepeatedEntriesAddUpUnderAMask) {
  // Both inputs hold 1 and 2 at the same place, so four pairs meet: 1 + 2 + 2 + 4 = 9. The mask is
  // a separate matrix with a single entry.
  const Held<float, int32_t, int32_t> a({1, 1, {{0, 0, 1}, {0, 0, 2}}}, true), one({1, 1, {{0, 0, 1}}}, true);
  const Matrix c;
  ASSERT_EQ(0, ozr_graph_mxm_internal(c, one, 0, OZR_GRAPH_PLUS_TIMES_FP32, a, a, nullptr, 0, 0));
  EXPECT_EQ((Places{{{0, 0}, 9}}), read(c));
}

TEST(GraphMxm, StepsCanBeCalledAlone) {
  const Entries a = random_entries(12, 12, 0.3, 1), b = random_entries(12, 12, 0.3, 2);
  const Held<int32_t, int32_t, int32_t> ha(a, true), hb(b, true);
  const Places wanted = product(a, b);
  Places masked;
  for (const Entry& e : a.list)
    if (const auto found = wanted.find({e.row, e.column}); found != wanted.end()) masked.insert(*found);
  const Descriptor d;
  set(d, {{{OZR_GRAPH_MASK, OZR_GRAPH_STRUCTURE_ONLY}}});
  // The two steps share one signature, and dispatch has two more arguments at its end. Taking the
  // types from the fp32 functions makes the table fail to compile if another type's functions
  // differ.
  const struct {
    decltype(&ozr_graph_mxm_plus_times_fp32_dispatch_thr) dispatch;
    decltype(&ozr_graph_mxm_plus_times_fp32_gus_thr) gus, dot;
  } types[] = {{ozr_graph_mxm_plus_times_fp32_dispatch_thr, ozr_graph_mxm_plus_times_fp32_gus_thr,
                ozr_graph_mxm_plus_times_fp32_dot_thr},
               {ozr_graph_mxm_plus_times_int32_dispatch_thr, ozr_graph_mxm_plus_times_int32_gus_thr,
                ozr_graph_mxm_plus_times_int32_dot_thr},
               {ozr_graph_mxm_plus_times_int64_dispatch_thr, ozr_graph_mxm_plus_times_int64_gus_thr,
                ozr_graph_mxm_plus_times_int64_dot_thr}};
  for (const auto& t : types) {
    const Matrix all, direct, some;
    EXPECT_EQ(0, t.dispatch(all, nullptr, 0, ha, hb, nullptr, 0, 0));
    EXPECT_EQ(0, t.gus(direct, nullptr, 0, ha, hb, nullptr));
    EXPECT_EQ(0, t.dot(some, ha, 0, ha, hb, d));
    // gus refuses a mask and dot refuses to go without one. Both refused calls are aimed at some,
    // whose earlier result is read below and must have survived them.
    EXPECT_EQ(5, t.gus(some, ha, 0, ha, hb, nullptr));
    EXPECT_EQ(5, t.dot(some, nullptr, 0, ha, hb, d));
    EXPECT_EQ(wanted, read(all));
    EXPECT_EQ(wanted, read(direct));
    ASSERT_EQ(0, ozr_graph_transpose_internal(some, nullptr, 0, some, nullptr));
    Places turned;
    for (const auto& [place, value] : masked) turned[{place.second, place.first}] = value;
    EXPECT_EQ(turned, read(some));
  }
}

TEST(GraphMxm, CountsTriangles) {
  // A ring of 12 vertices with chords of length 2: one triangle a vertex.
  constexpr int64_t n = 12;
  // Only edges to smaller numbers are kept. The distance goes around the ring, so 11 and 0 are
  // neighbours: min(11, 1) = 1.
  Entries lower{n, n, {}};
  for (int64_t i = 0; i < n; ++i)
    for (int64_t j = 0; j < i; ++j)
      if (const int64_t distance = std::min(i - j, n - i + j); distance <= 2) lower.list.push_back({i, j, 1});
  for (const bool by_rows : {true, false}) {
    const Held<float, int64_t, int32_t> l(lower, by_rows);
    const Matrix c;
    const Descriptor d;
    set(d, {{{OZR_GRAPH_MASK, OZR_GRAPH_STRUCTURE_ONLY}, {OZR_GRAPH_SECOND_INPUT, OZR_GRAPH_TRANSPOSE}}});
    // The entry at (i, j) counts the k below both that are joined to both, and the mask asks for
    // an edge between i and j. Each triangle is thus found once, with i > j > k: vertices 0, 1, 2
    // count at (2, 1) only.
    ASSERT_EQ(0, ozr_graph_mxm_internal(c, l, 0, OZR_GRAPH_PLUS_PAIR_INT64, l, l, d, 0, 0));
    ASSERT_EQ(0, ozr_graph_transpose_internal(c, nullptr, 0, c, nullptr));
    int64_t triangles = 0;
    for (const auto& entry : read(c)) triangles += entry.second;
    EXPECT_EQ(n, triangles);
  }
}

TEST(GraphMxm, LaysDenseMasksOverTheProduct) {
  const Entries a = random_entries(9, 8, 0.4, 4), b = random_entries(8, 7, 0.4, 5);
  std::vector<float> selected(9 * 7);
  for (size_t k = 0; k < selected.size(); ++k) selected[k] = k % 3 == 0 ? 0.0f : 1.5f;
  const Held<double, int32_t, int32_t> ha(a, true), hb(b, true);
  for (const bool complement : {false, true}) {
    const Matrix m, c;
    const Descriptor d;
    // A matrix given values but neither pointers nor indices is dense, row after row, so place (i,
    // j) is number i * 7 + j.
    ozr_graph_matrix_set_csr_internal(m, 9, 7, nullptr, 0, nullptr, 0, selected.data(), OZR_GRAPH_FP32);
    if (complement) set(d, {{{OZR_GRAPH_MASK, OZR_GRAPH_COMPLEMENT}}});
    ASSERT_EQ(0, ozr_graph_mxm_internal(c, m, 0, OZR_GRAPH_PLUS_TIMES_FP32, ha, hb, d, 0, 0));
    Places wanted;
    // Place (1, 2) is number 9, a multiple of 3 and so 0 in the mask. It is wanted only with the
    // complement.
    for (const auto& [place, value] : product(a, b))
      if ((selected[place.first * 7 + place.second] != 0) != complement) wanted[place] = value;
    EXPECT_EQ(wanted, read(c));
    // The same call with an integer semiring is refused for this float mask, and c must keep what
    // the call before gave it.
    EXPECT_EQ(5, ozr_graph_mxm_internal(c, m, 0, OZR_GRAPH_PLUS_TIMES_INT32, ha, hb, d, 0, 0));
    EXPECT_EQ(wanted, read(c));
  }
}

TEST(GraphMxm, BlockCopyGivesTheSameProduct) {
  const Entries a = random_entries(95, 95, 0.1, 6, 9), b = random_entries(95, 95, 0.1, 7);
  const Held<int32_t, int64_t, int64_t> ha(a, true), hb(b, true);
  const Descriptor d;
  set(d, {{{OZR_GRAPH_OUTPUT, OZR_GRAPH_KEEP_MASK_STRUCTURE}}});
  const AllThreads team;
  const Threads use(3);
  for (const int32_t semiring : {OZR_GRAPH_PLUS_TIMES_INT32, OZR_GRAPH_PLUS_TIMES_INT64}) {
    const Matrix general, blocked;
    const Road blocks("graph.mxm.blocks");
    {
      // plain has the same entries as ha but is prepared under another maker setting, and must
      // then go the general way. The inner scope ends that setting before ha is prepared.
      const Held<int32_t, int64_t, int64_t> plain(a, true);
      const Switch other_maker(&core::Switches::maker, 0);
      ASSERT_EQ(0, ozr_graph_optimize_mxm_internal(plain));
      ASSERT_EQ(0, ozr_graph_mxm_internal(general, plain, 0, semiring, plain, hb, d, 0, 0));
    }
    EXPECT_EQ(0, blocks.runs());
    ASSERT_EQ(0, ozr_graph_optimize_mxm_internal(ha));
    ASSERT_EQ(0, ozr_graph_mxm_internal(blocked, ha, 0, semiring, ha, hb, d, 0, 0));
    // Without this count the comparison below could pass with both products made the general way.
    EXPECT_EQ(1, blocks.runs());
    for (const auto& m : {&general, &blocked}) ASSERT_EQ(0, ozr_graph_transpose_internal(*m, nullptr, 0, *m, nullptr));
    EXPECT_EQ(read(general), read(blocked));
  }
}

TEST(GraphMxm, FailureLeavesTheResult) {
  const Entries a = random_entries(6, 6, 0.5, 8), wide = random_entries(6, 7, 0.5, 9);
  const Held<float, int32_t, int32_t> ha(a, true), hw(wide, true);
  // These two differ from ha in one respect each: the width of the row pointers here, the type of
  // the values in the next. Shapes and entries are the same, so only the types can be the cause of
  // a refusal.
  const Held<float, int64_t, int32_t> other_type(a, true);
  const Held<int64_t, int32_t, int32_t> whole(a, true);
  const Matrix empty_mask, c;
  const Descriptor complement, d;
  set(complement, {{{OZR_GRAPH_MASK, OZR_GRAPH_COMPLEMENT}}});
  const auto mxm = ozr_graph_mxm_internal;
  // c needs a real result first, because the refused calls below are judged by whether it is still
  // there.
  ASSERT_EQ(0, mxm(c, nullptr, 0, 0, ha, ha, nullptr, 0, 0));
  const Places before = read(c);
  // The calls run in order while this table is filled, before any status is looked at. All of them
  // aim at c, so a single reading after the loop covers them all.
  const struct {
    int32_t expected, got;
  } cases[] = {
      {1, mxm(c, nullptr, 0, 0, nullptr, ha, nullptr, 0, 0)},
      {5, mxm(c, nullptr, 1, 0, ha, ha, nullptr, 0, 0)},
      {5, mxm(c, nullptr, 0, 1, ha, ha, nullptr, 0, 0)},
      {5, mxm(c, nullptr, 0, 0, ha, ha, nullptr, 1, 0)},
      {5, mxm(c, nullptr, 0, 0, ha, ha, nullptr, 0, 1)},
      {3, mxm(c, nullptr, 0, 0, hw, ha, nullptr, 0, 0)},
      {5, mxm(c, nullptr, 0, 0, ha, other_type, nullptr, 0, 0)},
      {5, mxm(c, nullptr, 0, 0, ha, whole, nullptr, 0, 0)},
      {5, mxm(c, nullptr, 0, 5, ha, ha, nullptr, 0, 0)},
      {5, mxm(c, empty_mask, 0, 0, ha, ha, nullptr, 0, 0)},
      {3, mxm(c, hw, 0, 0, ha, ha, nullptr, 0, 0)},
      {5, mxm(c, ha, 0, 0, ha, ha, complement, 0, 0)},
      {5, mxm(c, other_type, 0, 0, ha, ha, nullptr, 0, 0)},
      {5, mxm(c, whole, 0, 0, ha, ha, nullptr, 0, 0)},
  };
  for (const auto& t : cases) EXPECT_EQ(t.expected, t.got) << "case " << &t - cases;
  EXPECT_EQ(before, read(c));

  // Memory that ends at any point: no leak, no change, until the call has all it needs.
  const int64_t blocks = ozr_core_switches()->live_blocks;
  // With one thread the allocations come in a fixed order, so which can step through them one by
  // one.
  const Threads use(1);
  for (graph_matrix_handle* mask : {static_cast<graph_matrix_handle*>(nullptr), static_cast<graph_matrix_handle*>(ha)})
    for (int64_t which = 1;; ++which) {
      // Both handles are new in every turn, so nothing that an earlier, failed call worked out for
      // left can spare this one an allocation.
      const Matrix left, fresh;
      Compressed<float> arrays(a.transposed());
      arrays.give_columns(left, 6, 6);
      // The countdown begins only after left has its arrays, so it falls on the multiplication and
      // not on the setup.
      const Switch fail(&core::Switches::fail_allocation, which);
      const int32_t status = mxm(fresh, mask, 0, 0, left, ha, d, 0, 0);
      // A countdown still above 0 means the call asked for memory fewer than which times. Nothing
      // failed, so it must succeed, and this is the only way out of the endless loop.
      if (ozr_core_switches()->fail_allocation > 0) {
        EXPECT_EQ(0, status);
        break;
      }
      EXPECT_TRUE(status == 2 || status == 4) << which;
    }
  EXPECT_LE(ozr_core_switches()->live_blocks - blocks, 3);  // ha has gained its columns
}

TEST(GraphMxm, MatricesWithoutArrays) {
  const Entries a = random_entries(5, 5, 0.5, 8);
  const Held<float, int32_t, int32_t> ha(a, true);
  const Matrix none;
  // This matrix has a shape but no arrays, and it counts as one without entries. A handle that was
  // never given anything is refused as a mask, as empty_mask above shows.
  ASSERT_EQ(0, ozr_graph_matrix_set_csr_internal(none, 5, 5, nullptr, 0, nullptr, 0, nullptr, 0));
  const Descriptor keep;
  set(keep, {{{OZR_GRAPH_OUTPUT, OZR_GRAPH_KEEP_MASK_STRUCTURE}}});
  // An input or a mask without entries leaves nothing in the product. The last case keeps the
  // mask's structure, so all places of ha must be there although B is empty.
  const struct {
    graph_matrix_handle *mask, *a, *b;
    graph_descriptor* d;
    size_t entries;
  } cases[] = {{nullptr, none, ha, nullptr, 0},
               {nullptr, ha, none, nullptr, 0},
               {ha, none, ha, nullptr, 0},
               {none, ha, ha, nullptr, 0},
               {ha, ha, none, keep, a.list.size()}};
  for (const auto& t : cases) {
    const Matrix c;
    ASSERT_EQ(0, ozr_graph_mxm_internal(c, t.mask, 0, 0, t.a, t.b, t.d, 0, 0)) << &t - cases;
    // Beginning at -1 makes a property call that writes nothing fail the comparison with 0
    // entries.
    int64_t nnz = -1;
    EXPECT_EQ(0, ozr_graph_matrix_get_property_internal(c, OZR_GRAPH_NNZ, &nnz));
    EXPECT_EQ(t.entries, static_cast<size_t>(nnz)) << &t - cases;
  }
}

// Empty vectors have no address, and whoever reads a result begins with its row pointers.
TEST(GraphMxm, GraphsWithoutEdgesAreMatricesToo) {
  // start holds six zeros, the pointers of five rows without entries. The matrices are square, so
  // the same arrays are valid as rows and as columns.
  std::vector<int32_t> start(6), nowhere;
  std::vector<float> no_values, ones(5, 1);
  const Held<float, int32_t, int32_t> ha(random_entries(5, 5, 0.5, 8), true);
  for (const auto set_form : {ozr_graph_matrix_set_csr_internal, ozr_graph_matrix_set_csc_internal}) {
    const Matrix none, left, right, masked;
    ASSERT_EQ(0, set_form(none, 5, 5, start.data(), 1, nowhere.data(), 1, no_values.data(), 3));
    ASSERT_EQ(0, ozr_graph_mxm_internal(left, nullptr, 0, 0, none, ha, nullptr, 0, 0));
    // The empty product from the line above goes in as an input here, so a result must be usable
    // like a matrix given by the caller.
    ASSERT_EQ(0, ozr_graph_mxm_internal(right, nullptr, 0, 0, ha, left, nullptr, 0, 0));
    ASSERT_EQ(0, ozr_graph_mxm_internal(masked, none, 0, 0, ha, ha, nullptr, 0, 0));
    for (graph_matrix_handle* c : {(graph_matrix_handle*)none, (graph_matrix_handle*)left, (graph_matrix_handle*)right,
                                   (graph_matrix_handle*)masked})
      for (const auto get_form : {ozr_graph_matrix_get_csr_internal, ozr_graph_matrix_get_csc_internal}) {
        void *ptr = nullptr, *index, *values;
        int32_t type;
        ASSERT_EQ(0, get_form(c, nullptr, nullptr, &ptr, &type, &index, nullptr, &values, nullptr));
        ASSERT_NE(nullptr, ptr);
        EXPECT_EQ(1, type);
        // Either form of each result must offer six 32-bit zeros as pointers, whichever form none
        // was given in.
        EXPECT_EQ(start, copy_of<int32_t>(ptr, 6));
      }
    const Vector x, y;
    ASSERT_EQ(0, ozr_graph_vector_set_dense_internal(x, 5, ones.data(), 3));
    ASSERT_EQ(0, ozr_graph_mxv_internal(y, nullptr, 0, 0, none, x, nullptr, 0, 0));
    EXPECT_TRUE(read(y).empty());
    // The handle may get edges later, and then has no values until they are given.
    std::vector<int32_t> loop = {0, 1, 1, 1, 1, 1}, to = {0};
    // The pointers now announce one entry, at (0, 0), while the values are null. Unlike the empty
    // case this cannot be multiplied, so any status but 0 will do.
    ASSERT_EQ(0, set_form(none, 5, 5, loop.data(), 1, to.data(), 1, nullptr, 3));
    EXPECT_NE(0, ozr_graph_mxm_internal(left, nullptr, 0, 0, none, ha, nullptr, 0, 0));
  }
}

}  // namespace
}  // namespace ozr::test
