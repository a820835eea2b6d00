// The five drivers of w = A u for dense u. The product runs over rows, each thread with its own rows of the result,
// or over columns, each thread with a result of its own that is folded into the common one. Rows of A without an
// entry have no place in w: it becomes sparse when there are any. With an accumulator w keeps all its rows.
#include "graph/mxv/dense.h"

#include <cstring>
#include <limits>

#include "common/hot_team.h"
#include "common/road.h"
#include "common/splits.h"
#include "core/graph/balance.h"
#include "graph/forms.h"
#include "graph/mxv/kernels.h"
#include "graph/threads.h"

namespace ozr::graph {
namespace {

// All that sets one semiring apart from another in multiply(). The defaults fit a product that
// starts from zero bits and cannot join old values.
struct Product {
  int32_t output_type;
  const MxvTable *rows, *columns;
  FoldKernel* fold;
  uint32_t identity = 0;                    // bits of a row's value before its first term
  int32_t accumulator = OZR_GRAPH_REPLACE;  // that can join the old values, besides none
  const MxvTable* added_rows = nullptr;     // the kernels that do so
  // By columns, long rows are then summed in pieces through LongSums.
  bool sums_reals = false;
};

using Word = uint32_t;  // all results are 4 bytes wide

constexpr int64_t most_near = 40000;  // entries of x that the nearest caches hold beside the matrix

template <class Semiring, class Out>
constexpr Product plain{std::is_same_v<Out, float> ? OZR_GRAPH_FP32 : OZR_GRAPH_INT32, &by_rows<Semiring, Out>,
                        &by_columns<Semiring, Out>, kernel::fold<Semiring, Out>};
constexpr Product plus_times_int32 = plain<kernel::PlusTimes, int32_t>, any_times_fp32 = plain<kernel::AnyTimes, float>,
                  any_times_int32 = plain<kernel::AnyTimes, int32_t>;
// The initializers go by position, so they must follow the order of the fields in Product.
constexpr Product plus_times_fp32{OZR_GRAPH_FP32,
                                  &by_rows<kernel::PlusTimes, float>,
                                  &by_columns<kernel::PlusTimes, float>,
                                  kernel::fold<kernel::PlusTimes, float>,
                                  0,
                                  OZR_GRAPH_ADD,
                                  &by_rows<kernel::PlusTimes, float, true>,
                                  true};
// The identity is the largest int32_t, so that the first term of a row replaces it under the
// minimum.
constexpr Product min_plus_int32{OZR_GRAPH_INT32,
                                 &by_rows<kernel::MinPlus, int32_t>,
                                 &by_columns<kernel::MinPlus, int32_t>,
                                 kernel::fold<kernel::MinPlus, int32_t>,
                                 std::numeric_limits<int32_t>::max(),
                                 OZR_GRAPH_MINIMUM,
                                 &by_rows<kernel::MinPlus, int32_t, true>};

// One storage form of A, ready for the kernel.
struct Operand {
  const void *ptr, *idx, *values, *x;
  // Part p holds the lines from bounds[p] up to bounds[p + 1], so there is one bound more than
  // parts.
  const int64_t* bounds;
  int64_t parts;
  bool scattered;

  // Of the parts the neighbours that one thread of a team takes.
  Range share(Team team) const {
    // If 8 parts are split evenly among 4 threads, rank 1 takes parts 2 and 3, the lines from
    // bounds[2] up to bounds[4].
    const Range mine = block_split(parts, team.size, team.rank);
    return {bounds[mine.first], bounds[mine.end()] - bounds[mine.first]};
  }
  void run(MxvKernel* kernel, int64_t first, int64_t end, Word* y) const {
    kernel(first, end, y, ptr, idx, values, x, scattered);
  }
};

// By columns a long row is summed in pieces: its sum is put aside after some thousand columns. Only `reached` rows have
// places in y.
class LongSums {
 public:
  // The list of long rows must ascend for the binary searches. With long rows 3, 90 and 500 and
  // reached rows 50 to 399, only row 90 is kept. If there is no memory for the sums, count_ stays
  // 0 and the columns run in one piece.
  LongSums(const LongLines& rows, Range reached, Word* y) : y_(reinterpret_cast<float*>(y)) {
    const int64_t* const all = rows.lines.data();
    // A negative count is taken as no long rows.
    const int64_t* const end = all + std::max<int64_t>(rows.count, 0);
    rows_ = std::lower_bound(all, end, reached.first);
    const int64_t count = std::lower_bound(rows_, end, reached.end()) - rows_;
    sums_ = WorkArray<float>(count);
    if (sums_) count_ = count;
    std::fill_n(sums_.data(), count_, 0.0F);
  }
  void run(MxvKernel* kernel, const Operand& a, Range columns) {
    // A piece has at least as many columns as there are long rows, so putting the sums aside costs
    // no more than one step per column. Without long rows the first piece reaches the end.
    const int64_t piece = count_ > 0 ? std::max(kernel::most_terms, count_) : columns.end();
    for (int64_t first = columns.first; first < columns.end(); first += piece) {
      a.run(kernel, first, std::min(columns.end(), first + piece), reinterpret_cast<Word*>(y_));
      // Setting the place back to zero lets the next piece start with a small sum again. What y
      // held before the first piece moves along into the sum, so old values are kept when
      // accumulating.
      for (int64_t r = 0; r < count_; ++r) sums_[r] += std::exchange(y_[rows_[r]], 0.0F);
    }
  }
  // Must follow run(): until then the places of the long rows in y hold zero and not their sums.
  void finish() {
    for (int64_t r = 0; r < count_; ++r) y_[rows_[r]] = sums_[r];
  }

 private:
  const int64_t* rows_;
  float* y_;
  int64_t count_ = 0;
  WorkArray<float> sums_;
};

// Calls `f` with typed pointers for one of four type pairs. Any type but the 32-bit one is read as
// 64 bits wide, so the types must have been checked before, as multiply() does.
template <class F>
auto with_indices(const Form& form, F f) {
  const auto with_pointers = [&](const auto* ptr) {
    return form.idx.type() == OZR_GRAPH_INDEX32 ? f(ptr, form.idx.as<int32_t>()) : f(ptr, form.idx.as<int64_t>());
  };
  return form.ptr.type() == OZR_GRAPH_INDEX32 ? with_pointers(form.ptr.as<int32_t>())
                                              : with_pointers(form.ptr.as<int64_t>());
}

// Each thread also fills and folds the rows that its columns reach: a few of those in the middle tell how many.
int64_t threads_by_columns(const graph_matrix_handle& a) {
  constexpr int64_t least = 15000, samples = 16, near = 1 << 20;
  // Small matrices are not worth the sampling.
  if (a.nnz < least) return threads_for(a.nnz, least);
  const Form& form = a.csc;
  // Takes as many columns from the middle as one thread would get. With 1600 columns and 16
  // threads these are 100 columns from 750 on, sampled at 750, 756, 762 and so on.
  const int64_t columns = a.ncols / ozr_serv_get_max_threads(), first = (a.ncols - columns) / 2;
  int64_t low = a.nrows, high = 0;
  for (int64_t s = 0; s < samples; ++s) {
    const int64_t c = first + s * columns / samples, k = form.ptr.index_at(c), end = form.ptr.index_at(c + 1);
    if (k == end) continue;
    // Only the first and last entry of a column are read. This is an estimate that affects the
    // number of threads, not the result.
    const int64_t one = form.idx.index_at(k), other = form.idx.index_at(end - 1);
    low = std::min({low, one, other}), high = std::max({high, one, other});
  }
  // When all samples are empty, high lies below low and the difference is raised to 0. A reach of
  // 300000 rows takes 1.2 million bytes, more than `near`, so the lower rate of 700 applies and
  // `late` becomes 760.
  const double reached = std::max<int64_t>(high - low, 0), rate = reached * sizeof(Word) > near ? 700 : 1600;
  return threads_for(a.nnz, least, rate, {.late = 10 + 2.5e-3 * reached});
}

// Every thread multiplies into a strip of its own with nrows places, then the threads fold all
// strips into y, each for its own block of rows. Old values of y take part simply because y is not
// filled with the identity.
void multiply_by_columns(const Product& product, MxvKernel* kernel, const Operand& a, const Form& form,
                         const LongLines& long_rows, int64_t threads, int64_t nrows, bool accumulate, Word* y) {
  const auto add = [&](Range columns, Range reached, Word* to) {
    LongSums sums(long_rows, reached, to);
    sums.run(kernel, a, columns);
    sums.finish();
  };
  const WorkArray<Word> own_results(threads > 1 ? threads * nrows : 0);
  const WorkArray<Range> reached(threads);
  // Without memory for the strips the calling thread does all parts alone, straight into y.
  if (threads == 1 || !own_results || !reached) {
    if (!accumulate) std::fill_n(y, nrows, product.identity);
    return add(a.share(Team{}), {0, nrows}, y);
  }
  run_team(threads, [&](Team team) {
    const Range columns = a.share(team);  // fixed, as the rounding of a sum depends on it
    const auto reach = [&](const auto* ptr, const auto* idx) {
      return kernel::rows_reached(columns.first, columns.end(), ptr, idx, nrows);
    };
    const Range own = with_indices(form, reach);
    Word* const result = &own_results[team.rank * nrows];
    // The rest of the strip stays unset, so nothing may read it outside the reached rows.
    std::fill_n(result + own.first, own.count, product.identity);
    add(columns, own, result);
    reached[team.rank] = own;
    // The fold reads the strips and reached ranges of all threads, so all must be finished here.
    team.barrier();
    // The blocks do not overlap, so the threads write to y without locks.
    const Range rows = block_split(nrows, team.size, team.rank);
    if (!accumulate) std::fill_n(y + rows.first, rows.count, product.identity);
    // The strips are folded in order of rank, which keeps the rounding the same from run to run. A
    // strip may not touch this block: rows 0 to 99 against a reach of 250 to 399 give first 250
    // and end 100, which the fold must take as nothing.
    for (int other = 0; other < team.size; ++other)
      product.fold(std::max(rows.first, reached[other].first), std::min(rows.end(), reached[other].end()),
                   &own_results[other * nrows], y);
  });
}

// Moves the values of the rows with entries to the front and lists these rows. A thread's values may go where another's
// still are, so they wait in a copy until all have been read.
template <class I, class P>
void drop_empty_rows(int64_t threads, int64_t nrows, const P* row_ptr, Word* y, I* indices) {
  const WorkArray<int64_t> kept(threads);
  const WorkArray<Word> copy(threads > 1 ? nrows : 0);
  // One thread can pack in place, since a value moves to its own place or further to the front,
  // never onto one still to be read.
  if (threads == 1 || !kept || !copy)
    return kernel::pack_rows(0, nrows - kernel::count_empty(nrows, row_ptr), row_ptr, y, y, indices);
  run_team(threads, [&](Team team) {
    const Range rows = block_split(nrows, team.size, team.rank);
    const int64_t count = kept[team.rank] = rows.count - kernel::count_empty(rows.count, row_ptr + rows.first);
    team.barrier();
    // The rows kept by the threads before this one: with counts 5, 3 and 4, the third thread
    // writes from place 8 on.
    const int64_t place = std::reduce(kept.data(), kept.data() + team.rank);
    kernel::pack_rows(rows.first, count, row_ptr, y, &copy[place], indices + place);
    // Only now has every thread read its part of y, so that it can be overwritten.
    team.barrier();
    std::copy_n(&copy[place], count, y + place);
  });
}
void drop_empty_rows(int64_t nrows, const Array& row_ptr, Word* y, const Array& indices) {
  const int64_t threads = threads_for(nrows, 5e4);
  const auto with_pointers = [&](auto* out) {
    if (row_ptr.type() == OZR_GRAPH_INDEX32) drop_empty_rows(threads, nrows, row_ptr.as<int32_t>(), y, out);
    else drop_empty_rows(threads, nrows, row_ptr.as<int64_t>(), y, out);
  };
  if (indices.type() == OZR_GRAPH_INDEX32) with_pointers(indices.as<int32_t>());
  else with_pointers(indices.as<int64_t>());
}

// Checks the types, picks storage form and kernel, takes the memory, runs the product and then
// gives w its final shape. A w of length 0 gets a new array; a filled one must be dense.
int32_t multiply(const Product& product, graph_vector_handle* w, int32_t accumulate, graph_matrix_handle* a,
                 const graph_vector_handle* u, const graph_descriptor* descriptor) {
  const bool filled = w->length > 0, keeps_old = accumulate != OZR_GRAPH_REPLACE;
  if (filled && w->format != 0) return OZR_GRAPH_INVALID_VALUE;
  // Old values can only be joined if there are any, and only by the one accumulator that the
  // product names.
  if (keeps_old && (!filled || accumulate != product.accumulator)) return OZR_GRAPH_NOT_SUPPORTED;
  const bool structure_only = is_set(descriptor, &graph_descriptor::first_input, structure_only_bit);
  // Rows come first, as they need no strips and no fold.
  const bool by_rows = a->csr.usable(a->nnz, structure_only);
  if (!by_rows && !a->csc.usable(a->nnz, structure_only)) return OZR_GRAPH_INTERNAL_ERROR;
  const Form& form = by_rows ? a->csr : a->csc;
  if (!form.ptr) {  // a matrix without entries
    if (keeps_old) return OZR_GRAPH_SUCCESS;
    become_sparse(w, a->nrows, 0, Array(), Array::lent(nullptr, product.output_type));
    return OZR_GRAPH_SUCCESS;
  }
  if (!is_index_type(form.ptr.type()) || !is_index_type(form.idx.type())) return OZR_GRAPH_INVALID_VALUE;

  if (form.values.type() != u->values.type() && !structure_only) return OZR_GRAPH_NOT_SUPPORTED;
  // The kernel must be chosen by the type of this array and not by that of form.idx, as the two
  // can differ.
  const Array& idx = by_rows && form.narrow_idx ? form.narrow_idx : form.idx;
  // The others convert what they read.
  if (product.accumulator == OZR_GRAPH_MINIMUM && u->values.type() != OZR_GRAPH_INT32) return OZR_GRAPH_NOT_SUPPORTED;
  const Array x = as_type(product.output_type, u->values, 0, u->length);
  const Array values = structure_only ? Array() : as_type(product.output_type, form, by_rows ? a->nrows : a->ncols);
  if (!x || (!values && !structure_only)) return OZR_GRAPH_NO_MEMORY;
  // By columns the same kernels serve with and without an accumulator, since they add to what y
  // holds.
  const MxvTable* const kernels = !by_rows ? product.columns : keeps_old ? product.added_rows : product.rows;
  MxvKernel* const kernel = (*kernels)[pattern_slot(form.ptr.type(), idx.type(), structure_only)];

  const int64_t threads = by_rows ? threads_for(a->nnz, 1e4, 2000, {.late = 6}) : threads_by_columns(*a);
  Partition fresh;
  int64_t nempty = form.nempty;
  if (!form.parts.bounds) {
    // With 100000 entries and 8 threads this gives 3, and so 24 parts unless parts_per_thread is
    // lower.
    const int64_t enough = a->nnz / (4000 * threads);  // parts that are worth it
    const int64_t parts = threads == 1 ? 1 : threads * std::clamp<int64_t>(enough, 1, parts_per_thread);
    const int32_t status = make_partition(by_rows ? a->nrows : a->ncols, form.ptr, parts, fresh, nempty);
    if (status != OZR_GRAPH_SUCCESS) return status;
  }
  if (!by_rows) {
    // The column form tells only about empty columns. The row pointers made here give the number
    // of empty rows, and drop_empty_rows() and find_long_lines() read them too.
    const int32_t status = ozr_graph_compute_csr_ia_and_nempty_rows_thr(a);
    if (status != OZR_GRAPH_SUCCESS) return status;
    nempty = a->csr.nempty;
    if (product.sums_reals) find_long_lines(a->nrows, a->csr);
  }
  // A row without an entry keeps its old value, so no row may be dropped.
  if (keeps_old) nempty = 0;

  // All memory is taken before w is touched.
  const int64_t kept = a->nrows - nempty;
  Array result, indices;
  // x may be the very array of u, so when w shares it, writing the result there would change the
  // input during the product.
  if (!filled || w->values.data() == u->values.data()) {
    // Room for all rows even if some are dropped, since packing comes after the product.
    result = Array::create(a->nrows * sizeof(Word), product.output_type);
    if (!result) return OZR_GRAPH_NO_MEMORY;
  }
  if (nempty > 0) {
    constexpr int64_t most = std::numeric_limits<int32_t>::max();
    const int64_t last = a->nrows - 1;
    // With 32-bit row pointers the last row number has to fit, with 64-bit ones the number of rows
    // must be below the limit. For 2147483647 rows the first case gives 32-bit indices and the
    // second 64-bit ones.
    const bool narrow = a->csr.ptr.type() == OZR_GRAPH_INDEX32 ? last <= most : a->nrows < most;
    const int32_t type = narrow ? OZR_GRAPH_INDEX32 : OZR_GRAPH_INDEX64;
    indices = Array::create(kept * ozr_graph_sizeof_type(type), type);
    if (!indices) return OZR_GRAPH_NO_MEMORY;
  }
  Word* y = result ? result.as<Word>() : w->values.as<Word>();

  const LongLines none;
  const Partition& parts = form.parts.bounds ? form.parts : fresh;
  const Operand operand{form.ptr.data(),     idx.data(),  values.data(),        x.data(),
                        parts.bounds.data(), parts.count, u->length > most_near};
  if (by_rows) {
    OZR_ROAD("graph.mxv.rows");
    // Any thread may take any part, because a row lies in one part only and so is written by one
    // thread.
    RowQueue parts_left(operand.parts, threads);  // they differ in time even where they are equal in entries
    run_team(threads, [&](Team) {
      parts_left.drain(
          [&](int64_t first, int64_t end) { operand.run(kernel, operand.bounds[first], operand.bounds[end], y); });
    });
  } else {
    OZR_ROAD("graph.mxv.columns");
    multiply_by_columns(product, kernel, operand, form, product.sums_reals ? a->csr.long_lines : none, threads,
                        a->nrows, keeps_old, y);
  }

  if (nempty > 0) drop_empty_rows(a->nrows, a->csr.ptr, y, indices);
  // w shared its array with u and keeps it, so the result is copied back, after packing only the
  // kept values.
  if (result && filled) std::memcpy(w->values.data(), y, (nempty > 0 ? kept : a->nrows) * sizeof(Word));
  if (!filled) w->values = std::move(result);
  if (nempty > 0) {
    become_sparse(w, a->nrows, kept, std::move(indices), std::move(w->values));
  } else if (!filled) {
    w->length = w->nnz = a->nrows;
    w->format = w->declared_format = 0;
  }
  return OZR_GRAPH_SUCCESS;
}

// Gives each product a function with the common signature of a driver. The mask is not passed on:
// ozr_graph_mxv_internal refuses a mask with a length when x is dense.
template <const Product& product>
int32_t driver(graph_vector_handle* w, graph_vector_handle* mask, int32_t accumulate, graph_matrix_handle* a,
               graph_vector_handle* u, graph_descriptor* descriptor, int32_t, int32_t) {
  return multiply(product, w, accumulate, a, u, descriptor);
}

}  // namespace

// The semirings that take the second operand share the kernels of the times ones, because
// ozr_graph_mxv_internal sets the structure-only bit for them and the matrix values are left out.
MxvDriver* dense_vector_driver(int32_t semiring) {
  switch (semiring) {
    case OZR_GRAPH_PLUS_TIMES_FP32:
    case OZR_GRAPH_PLUS_SECOND_FP32: return driver<plus_times_fp32>;
    case OZR_GRAPH_PLUS_TIMES_INT32: return driver<plus_times_int32>;
    case OZR_GRAPH_MIN_PLUS_INT32:
    case OZR_GRAPH_MIN_SECOND_INT32: return driver<min_plus_int32>;
    case OZR_GRAPH_ANY_SECOND_FP32: return driver<any_times_fp32>;
    case OZR_GRAPH_ANY_SECOND_INT32: return driver<any_times_int32>;
    default: return nullptr;
  }
}

}  // namespace ozr::graph

extern "C" {

// Goes straight to multiply() without the checks of ozr_graph_mxv_internal, so the handles must
// not be null and the lengths must fit. A transpose bit in the descriptor has no effect here.
int32_t ozr_graph_mxv_plus_times_fp32_thr(graph_vector_handle* y, graph_vector_handle*, int32_t accumulate,
                                          graph_matrix_handle* a, graph_vector_handle* x, graph_descriptor* descriptor,
                                          int32_t, int32_t) {
  return ozr::graph::multiply(ozr::graph::plus_times_fp32, y, accumulate, a, x, descriptor);
}

int32_t ozr_graph_mxv_plus_times_int32_thr(graph_vector_handle* y, graph_vector_handle*, int32_t accumulate,
                                           graph_matrix_handle* a, graph_vector_handle* x, graph_descriptor* descriptor,
                                           int32_t, int32_t) {
  return ozr::graph::multiply(ozr::graph::plus_times_int32, y, accumulate, a, x, descriptor);
}

}  // extern "C"
