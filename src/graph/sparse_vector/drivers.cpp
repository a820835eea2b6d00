// The six drivers of w = A u for sparse u. All runs on the calling thread: the rows met are listed, the terms of each
// are collected in a table, and a mask goes over the list before it becomes w.
#include "graph/sparse_vector/drivers.h"

#include <cstdio>

#include "common/road.h"
#include "core/graph/mxspv.h"
#include "core/graph/vector_mask.h"
#include "graph/forms.h"
#include "graph/kernel_table.h"

namespace ozr::graph {
namespace {

using kernel::RowTable;
using kernel::SelectedColumns;
using kernel::VectorMask;

using Collect = kernel::Found(const SelectedColumns& a, const RowTable& table);
// `any` only takes values of the vector.
template <class Semiring, class Out>
constexpr auto collect = build_table<Collect, 8>([]<int slot>() -> Collect* {
  // Holds for AnyTimes and whatever derives from it. In slot 6 the pointer and index digits are 1
  // and the value digit is 0.
  constexpr bool valued = digit(slot, 1, 2) == 1 && !std::is_base_of_v<kernel::AnyTimes, Semiring>;
  return &kernel::collect<Semiring, Out, pointer_at<digit(slot, 4, 2)>, index_at<digit(slot, 2, 2)>, valued>;
});

using CountTerms = int64_t(const SelectedColumns& a);
constexpr auto count_terms = build_table<CountTerms, 4>([]<int slot>() -> CountTerms* {
  return &kernel::count_terms<pointer_at<digit(slot, 2, 2)>, index_at<digit(slot, 1, 2)>>;
});

using SpreadMask = void(const VectorMask& mask, uint8_t* bytes, bool back);
constexpr auto spread_masks = build_table<SpreadMask, 10>([]<int slot>() -> SpreadMask* {
  return &kernel::spread_mask<index_at<digit(slot, 5, 2)>, value_at<digit(slot, 1, 5)>>;
});

using KeepSelected = int64_t(const VectorMask& mask, int64_t count, void* rows);
// Digits from the top: index type of the mask, its value type, index type of the rows found. The
// largest slot is 10 + 2 * 4 + 1 = 19.
constexpr auto keep_selected = build_table<KeepSelected, 20>([]<int slot>() -> KeepSelected* {
  return &kernel::keep_selected<index_at<digit(slot, 10, 2)>, value_at<digit(slot, 2, 5)>, index_at<digit(slot, 1, 2)>>;
});

// What sets one semiring's driver apart from the others. With `sums_reals` the table holds
// doubles, which become floats only when w is written.
struct Product {
  int32_t output_type;
  const std::array<Collect*, 8>* collect;
  bool sums_reals = false;
};
constexpr Product plus_times_fp32{OZR_GRAPH_FP32, &collect<kernel::PlusTimes, float>, true};
constexpr Product plus_times_int32{OZR_GRAPH_INT32, &collect<kernel::PlusTimes, int32_t>};
constexpr Product min_plus_int32{OZR_GRAPH_INT32, &collect<kernel::MinPlus, int32_t>};
constexpr Product any_times_fp32{OZR_GRAPH_FP32, &collect<kernel::AnyTimes, float>};
constexpr Product any_times_int32{OZR_GRAPH_INT32, &collect<kernel::AnyTimes, int32_t>};
constexpr Product any_pair_bool{OZR_GRAPH_BOOL, &collect<kernel::AnyPair, boolean>};

// Sees to it that A has compressed columns, building them from the rows if need be, with indices
// as wide as those of u. Neither form usable is an invalid matrix.
int32_t make_columns(graph_matrix_handle* a, int32_t idx_type, bool structure_only) {
  if (!a->csc.usable(a->nnz, structure_only)) {
    if (!a->csr.usable(a->nnz, structure_only)) return OZR_GRAPH_INVALID_VALUE;
    const int32_t status = ozr_graph_create_transposed_format_thr(a, 0, idx_type == OZR_GRAPH_INDEX64, structure_only);
    if (status != OZR_GRAPH_SUCCESS) return status;
  }
  // A matrix prepared for vectors takes them with indices of either width.
  const bool narrow = idx_type == OZR_GRAPH_INDEX32 && a->csr.narrow_idx;
  // The narrow copy on the rows is the sign of such preparation. Without it, 64-bit columns and a
  // 32-bit u are refused later in multiply().
  return narrow ? store_narrow_indices(*a, a->csc) : int32_t{OZR_GRAPH_SUCCESS};
}

// A mask without entries counts as none, also when complemented.
int32_t check_mask(const graph_vector_handle* mask, int64_t nrows) {
  if (!mask || mask->nnz == 0) return OZR_GRAPH_SUCCESS;
  const bool dense = mask->format == 0;
  // A mask of the wrong shape or without its arrays is invalid; one whose index type is unknown is
  // merely not supported.
  if (mask->format < 0 || mask->length != nrows || !mask->values || (!dense && !mask->indices))
    return OZR_GRAPH_INVALID_VALUE;
  return dense || is_index_type(mask->indices.type()) ? OZR_GRAPH_SUCCESS : OZR_GRAPH_NOT_SUPPORTED;
}

// Where one product collects its rows: the space that the form of A keeps for this, so that each product costs only
// what it meets, or a hash table.
struct Space {
  RowTable table{};
  uint8_t* marks = nullptr;  // a byte for each row, and a bit: 0 between uses, and null beside a hash table
  uint64_t* bits = nullptr;
  WorkArray<uint64_t> words;
  Spare* spare = nullptr;  // where the words go afterwards

  Space() = default;
  Space(const Space&) = delete;
  // Runs on every way out of multiply(), also after errors, so flags, marks and bits must be 0
  // again by then. Words of a hash table have no spare and are simply freed.
  ~Space() {
    if (spare) spare->give(std::move(words));
  }

  // False without memory, or for a vector far longer than the matrix has entries.
  bool take_from(Form& form, int64_t nrows, int64_t entries) {
    // The caller passes columns plus entries of A. With 1,000,000 rows and 400,000 of those,
    // 500,000 is more, so the hash table is used.
    if (nrows / 2 > entries) return false;
    // For 1000 rows, flags and marks take 126 words each and the bits 16, so 268 words must start
    // at 0. Values and list follow with 1000 words each.
    const int64_t bytes = nrows / 8 + 1, clean = 2 * bytes + nrows / 64 + 1;  // in words
    words = form.row_space.take();
    // Nothing comes back on first use or while another thread has the space. Words that do come
    // back are not cleared again: the last product left their front part at 0.
    if (!words) {
      words = WorkArray<uint64_t>(clean + 2 * nrows);
      if (!words) return false;
      std::fill_n(words.data(), clean, 0);
    }
    spare = &form.row_space;
    table.rows.flags = reinterpret_cast<uint8_t*>(&words[0]);
    marks = reinterpret_cast<uint8_t*>(&words[bytes]);
    bits = &words[2 * bytes];
    table.values = &words[clean];
    table.list = &words[clean + nrows];
    return true;
  }
  // `most` bounds the number of different rows that can be met. Marks and bits stay null, by which
  // later steps know this case. Only the first third, the keys, has to start at 0.
  bool hash(int64_t most) {
    const int64_t size = kernel::RowHash::size_for(most);
    words = WorkArray<uint64_t>(3 * size);
    if (!words) return false;
    std::fill_n(words.data(), size, 0);
    table.hash = {words.data(), size};
    table.values = &words[size];
    table.list = &words[2 * size];
    return true;
  }
};

// Resets only the rows listed, so the cost follows the work and not the number of rows. It needs
// the full list, and so runs before a mask shortens it.
template <class Row>
void clear_flags(const RowTable& table, int64_t count) {
  const Row* const list = static_cast<const Row*>(table.list);
  for (int64_t i = 0; i < count; ++i) table.rows.flags[list[i]] = 0;
}

// Sorts the rows in the list and makes them w.
template <class Row>
int32_t take_result(const Product& product, const Space& space, int64_t count, int32_t idx_type, int64_t nrows,
                    graph_vector_handle* w) {
  Row* const found = static_cast<Row*>(space.table.list);
  // Only the list is sorted. The values stay where they were collected and are looked up by row
  // below.
  kernel::sort_rows(count, found, space.bits);
  Array rows = Array::create(count * sizeof(Row), idx_type);
  const bool flags = product.output_type == OZR_GRAPH_BOOL;
  Array values = Array::create(count * (flags ? 1 : 4), product.output_type);
  if (!rows || !values) return OZR_GRAPH_NO_MEMORY;
  std::copy_n(found, count, rows.as<Row>());
  // A row that was found is true, so flags need no lookup.
  if (flags) std::fill_n(values.as<uint8_t>(), count, 1);
  else if (product.sums_reals) kernel::look_up<double>(space.table, count, found, values.as<float>());
  else kernel::look_up<uint32_t>(space.table, count, found, values.as<uint32_t>());
  // Comes last, so a lack of memory leaves w as it was, and w may be the same vector as u or the
  // mask, which have been read by now.
  become_sparse(w, nrows, count, std::move(rows), std::move(values));
  return OZR_GRAPH_SUCCESS;
}

// Checks the operands, gets the columns, finds space, settles how the mask is applied, collects
// the rows and hands them to take_result(). Results only replace w; accumulation is refused.
int32_t multiply(const Product& product, graph_vector_handle* w, const graph_vector_handle* mask, int32_t accumulate,
                 graph_matrix_handle* a, const graph_vector_handle* u, const graph_descriptor* descriptor) {
  if (accumulate != OZR_GRAPH_REPLACE) return OZR_GRAPH_NOT_SUPPORTED;
  const int32_t idx_type = u->indices.type(), output = product.output_type;
  const bool structure_only = is_set(descriptor, &graph_descriptor::first_input, structure_only_bit);
  int32_t status = check_mask(mask, a->nrows);
  if (status == OZR_GRAPH_SUCCESS) status = make_columns(a, idx_type, structure_only);
  if (status != OZR_GRAPH_SUCCESS) return status;
  Form& form = a->csc;
  // Nothing to multiply: w becomes empty but still gets its index and value types.
  if (u->nnz == 0 || !form.ptr) {
    become_sparse(w, a->nrows, 0, Array::lent(nullptr, idx_type), Array::lent(nullptr, output));
    return OZR_GRAPH_SUCCESS;
  }
  // The form's own indices if their width suits u, else the narrow copy, whose type is then
  // checked as well.
  const Array& idx = form.idx.type() == idx_type ? form.idx : form.narrow_idx;
  if (!is_index_type(form.ptr.type()) || !is_index_type(idx_type) || idx.type() != idx_type)
    return OZR_GRAPH_NOT_SUPPORTED;
  if (form.values.type() != u->values.type() && !structure_only) return OZR_GRAPH_NOT_SUPPORTED;

  // Flags alone are never read.
  const bool reads_values = !structure_only && output != OZR_GRAPH_BOOL, reads_x = output != OZR_GRAPH_BOOL;
  const Array values = reads_values ? as_type(output, form, a->ncols) : Array();
  const Array x = reads_x ? as_type(output, u->values, 0, u->nnz) : Array();
  if ((reads_values && !values) || (reads_x && !x)) return OZR_GRAPH_NO_MEMORY;
  const SelectedColumns columns{form.ptr.data(), idx.data(), values.data(), u->nnz, u->indices.data(), x.data()};
  // A function and not a number, since it is needed only for a hash table or a sparse mask.
  const auto terms = [&] { return count_terms[2 * pointer_digit(form.ptr.type()) + index_digit(idx_type)](columns); };
  Space space;
  // The terms are counted only if the kept space cannot be had. No more rows can be met than there
  // are terms, nor than A has rows.
  if (!space.take_from(form, a->nrows, a->ncols + a->nnz) && !space.hash(std::min(a->nrows, terms())))
    return OZR_GRAPH_NO_MEMORY;

  // The product reads a mask of bytes beside its own, and a sparse one spread out. What else there is goes over the
  // rows found: other dense masks, and sparse ones that are far larger than the work.
  VectorMask rows{};
  bool spread = false, filtered = false;
  if (mask && mask->nnz > 0) {
    const bool dense = mask->format == 0;
    rows = {mask->nnz, mask->indices.data(), mask->values.data(), dense,
            is_set(descriptor, &graph_descriptor::mask, complement_bit)};
    // With 50 terms, a mask of 5000 entries is spread and one of 5001 is not. Doubles keep the
    // product with 100 from overflowing.
    spread = !dense && space.marks && static_cast<double>(mask->nnz) <= 100.0 * static_cast<double>(terms());
    // Without marks, that is beside a hash table, every mask is applied afterwards. With them, a
    // dense mask of flags is read in place, while one of another type is left for later.
    filtered = !spread && !(dense && space.marks && mask->values.type() == OZR_GRAPH_BOOL);
    if (!filtered) {
      space.table.rows.mask = spread ? space.marks : mask->values.as<uint8_t>();
      space.table.rows.complement = rows.complement;
    }
  }
  const auto spread_mask = [&](bool back) {
    if (spread)
      spread_masks[5 * index_digit(mask->indices.type()) + value_digit(mask->values.type())](rows, space.marks, back);
  };
  spread_mask(false);
  auto [count, sound] =
      (*product.collect)[pattern_slot(form.ptr.type(), idx_type, structure_only)](columns, space.table);
  // Takes the marks back at once, before any return, since the space goes to the next product.
  spread_mask(true);
  const bool narrow = idx_type == OZR_GRAPH_INDEX32;
  // Done also when the product failed, for the same reason. The flags of a hash table are not
  // kept.
  if (space.marks) (narrow ? clear_flags<int32_t> : clear_flags<int64_t>)(space.table, count);
  if (!sound) {
    std::fputs("Failed to compute the balancing array \n", stdout);
    return OZR_GRAPH_INTERNAL_ERROR;
  }
  if (spread) OZR_ROAD("graph.mxspv.marked");
  if (filtered) {
    OZR_ROAD("graph.mxspv.filtered");
    const int slot = 10 * index_digit(mask->indices.type()) + 2 * value_digit(mask->values.type());
    // Shortens the list in place and gives the new count. Values of dropped rows stay in the table
    // and are never looked up.
    count = keep_selected[slot + index_digit(idx_type)](rows, count, space.table.list);
  }
  return (narrow ? take_result<int32_t> : take_result<int64_t>)(product, space, count, idx_type, a->nrows, w);
}

// Turns a Product into a plain function that can be returned as an MxvDriver. The two unnamed
// arguments are not used here.
template <const Product& product>
int32_t driver(graph_vector_handle* w, graph_vector_handle* mask, int32_t accumulate, graph_matrix_handle* a,
               graph_vector_handle* u, graph_descriptor* descriptor, int32_t, int32_t) {
  return multiply(product, w, mask, accumulate, a, u, descriptor);
}

}  // namespace

// Null for a semiring that has no driver for sparse vectors.
MxvDriver* sparse_vector_driver(int32_t semiring) {
  switch (semiring) {
    case OZR_GRAPH_PLUS_TIMES_FP32: return driver<plus_times_fp32>;
    case OZR_GRAPH_PLUS_TIMES_INT32: return driver<plus_times_int32>;
    case OZR_GRAPH_MIN_PLUS_INT32: return driver<min_plus_int32>;
    case OZR_GRAPH_ANY_SECOND_FP32: return driver<any_times_fp32>;
    case OZR_GRAPH_ANY_SECOND_INT32: return driver<any_times_int32>;
    case OZR_GRAPH_ANY_PAIR_BOOL: return driver<any_pair_bool>;
    default: return nullptr;
  }
}

}  // namespace ozr::graph

// Does the same as the driver returned for OZR_GRAPH_PLUS_TIMES_FP32, under a public name; the
// last two arguments are ignored.
extern "C" int32_t ozr_graph_mxspv_plus_times_fp32_thr(graph_vector_handle* y, graph_vector_handle* mask,
                                                       int32_t accumulate, graph_matrix_handle* a,
                                                       graph_vector_handle* x, graph_descriptor* descriptor, int32_t,
                                                       int32_t) {
  return ozr::graph::multiply(ozr::graph::plus_times_fp32, y, mask, accumulate, a, x, descriptor);
}
