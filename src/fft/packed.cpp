// Transforms between real data and spectra packed into real storage, over threads: batches of any rank, and single
// transforms of two dimensions.
//
// Along dimension 0 a packed spectrum has one or two real columns, which one thread transforms, and pairs of columns
// that hold complex values, which the team shares.
#include "core/fft/kernels.h"
#include "core/fft/real_lines.h"
#include "core/fft/threaded.h"
#include "fft/passes.h"

namespace ozr::fft {
namespace {

// For a single two-dimensional transform the direction sets the order of passes: forward does rows
// then columns, backward columns then rows. The second pass finds its data in out, whatever the
// placement.
template <class R, bool backward, bool same_place>
class Packed {
  static int64_t step(const dft_node* d) { return same_place ? d->in_stride : d->out_stride; }

  static int32_t serial(dft_node* node, const R* in, R* out, int64_t count, void* work) {
    if constexpr (same_place)
      return backward ? kernel::packed_batch_backward(node, out, count, work)
                      : kernel::packed_batch_forward(node, out, count, work);
    else
      return backward ? kernel::packed_batch_backward_out(node, in, out, count, work)
                      : kernel::packed_batch_forward_out(node, in, out, count, work);
  }

  static int32_t batch(dft_node* node, const R* in, R* out, void* work) {
    OZR_ROAD("fft.packed.batch");
    const int64_t out_distance = same_place ? node->in_distance : node->out_distance;
    return in_pieces(
        node, node->howmany, work,
        [&](Range r, void* buffer) {
          return serial(node, in + r.first * node->in_distance, out + r.first * out_distance, r.count, buffer);
        },
        batch_granule(node, out_distance, step(node), out));
  }

  // Both pointers are already at the first row of the piece. The dimension with the smaller output
  // step becomes the inner loop: with steps of 100 along a row and 1 between rows, the copy runs
  // across the rows and writes adjacent elements.
  static void copy_rows(const dft_node* node, const R* in, R* out, int64_t count) {
    struct Steps {
      int64_t n, in, out;
    };
    Steps inner{node->length, node->in_stride, node->out_stride};
    Steps outer{count, node->child->in_stride, node->child->out_stride};
    if (outer.out < inner.out) std::swap(inner, outer);
    for (int64_t i = 0; i < outer.n; ++i)
      kernel::copy_strided(&inner.n, in + i * outer.in, &inner.in, out + i * outer.out, &inner.out);
  }

  // The kernels work inside out. Backward, in is not read at all, because the columns pass has
  // already left its results in out; forward, out of place, each piece first copies its own rows
  // there.
  static int32_t rows(dft_node* node, const R* in, R* out, void* work) {
    const int64_t s0 = step(node), s1 = step(node->child);
    return in_pieces(node, node->child->length, work, [&](Range r, void* buffer) {
      R* const first = out + r.first * s1;
      int32_t own = 0;
      if (backward) {
        kernel::packed_rows_backward(first, &s0, &s1, &r.count, real_kernel<R>(node, true), node, &own, buffer);
        return own;
      }
      if (!same_place) copy_rows(node, in + r.first * node->child->in_stride, first, r.count);
      kernel::packed_rows_forward(first, &s0, &s1, &r.count, real_kernel<R>(node, false), node, &own, buffer);
      return own;
    });
  }

  static int32_t pairs(dft_node* node, const R* in, const HalfLayout& from, R* out, const HalfLayout& to, Range r,
                       void* buffer) {
    const int64_t s0 = step(node), s1 = step(node->child);
    const LineFunction line = complex_kernel<R>(node->child, backward);
    // Pair p takes the places first + 2p and the one after it, in steps of s0. If first is 2, a
    // piece starting at pair 3 begins at place 8.
    R* const first = out + (to.first + 2 * r.first) * s0;
    int32_t own = 0;
    // Only the backward transform out of place reads the input here, and its places may differ
    // from those of the output, hence the two layouts. In the other cases the data are already in
    // out.
    if constexpr (!backward) kernel::packed_columns_forward(first, &s0, &s1, &r.count, line, node, &own, buffer);
    else if constexpr (same_place) kernel::packed_columns_backward(first, &s0, &s1, &r.count, line, node, &own, buffer);
    else
      kernel::packed_columns_out(in + (from.first + 2 * r.first) * node->in_stride, first, &r.count, line, node, &own,
                                 buffer);
    return own;
  }

  // One real column through a buffer. `squeeze` drops the imaginary places of its real values on the way.
  static int32_t real_column(dft_node* column, const R* in, int64_t in_step, R* out, int64_t out_step, bool squeeze,
                             R* buffer, void* work) {
    const int64_t n = column->length, one = 1;
    const int64_t spectrum = packed_places(column->packed_format, n);
    // Packed spectra may need more places than there are real values, so the amounts read and
    // written differ and change roles with the direction.
    const int64_t read = backward ? spectrum : n, written = backward ? n : spectrum;
    if (squeeze) {
      // For n = 8 the input has places 0 to 9, of which 1 and 9 are dropped: place 0 goes to
      // buffer[0], place 8 to buffer[1] and places 2 to 7 follow. For n = 7 only place 1 is
      // dropped, and places 2 to 7 follow buffer[0].
      const int64_t real_values = n % 2 == 0 ? 2 : 1, others = n - real_values;
      buffer[0] = in[0];
      if (real_values == 2) buffer[1] = in[n * in_step];
      kernel::copy_strided(&others, in + 2 * in_step, &in_step, buffer + real_values, &one);
    } else {
      kernel::copy_strided(&read, in, &in_step, buffer, &one);
    }
    const int32_t status = real_kernel<R>(column, backward)(buffer, buffer, column, work);
    // Results are copied out only on success, so a failed column leaves its output as it was.
    if (status == success) kernel::copy_strided(&written, buffer, &one, out, &out_step);
    return status;
  }

  // Place 0 always holds a real column. A second one, at the middle place, exists only for an even
  // node->length. Both go through the same line buffer, one after the other.
  static int32_t real_columns(dft_node* node, const R* in, int64_t in_middle, R* out, int64_t out_middle, R* line,
                              void* work) {
    dft_node* const column = node->child;
    const bool from_input = backward && !same_place;  // otherwise the rows have left them in the output
    const R* const source = from_input ? in : out;
    const int64_t s0 = from_input ? node->in_stride : step(node), s1 = from_input ? column->in_stride : step(column);
    // Must agree with no_gaps in two_dimensions, which chooses the places the results are written
    // to.
    const bool squeeze = from_input && in != out && node->packed_format == packed_with_gaps;
    int32_t status = real_column(column, source, s1, out, step(column), squeeze, line, work);
    if (status == success && node->length % 2 == 0)
      status = real_column(column, source + in_middle * s0, s1, out + out_middle * step(node), step(column), squeeze,
                           line, work);
    return status;
  }

  // The real columns are dealt out as if they were one pair more, in front of the others.
  static int32_t columns(dft_node* node, const R* in, const HalfLayout& from, R* out, const HalfLayout& to, R* line,
                         void* work) {
    constexpr int64_t pairs_in_a_line = 32 / sizeof(R);
    // A pair is two values of R, so the units are counted in pairs: 8 for float and 4 for double,
    // 64 bytes either way. The cast lets the granule measure the address of out in pairs as well.
    const Granule granule(step(node) == 1 ? pairs_in_a_line : 1, reinterpret_cast<const std::complex<R>*>(out));
    // For a length of 8 there are 4 items: item 0 stands for both real columns, items 1 to 3 for
    // pairs 0 to 2. A length of 7 also gives 4, with one real column in item 0.
    return in_pieces(
        node, 1 + (node->length - 1) / 2, work,
        [&](Range r, void* buffer) {
          // Pair numbers are one less than item numbers. A piece of items 0 to 2 does the real
          // columns and then pairs 0 and 1. Only the piece with item 0 uses line, so one such
          // buffer serves the team without a lock.
          if (r.first > 0) return pairs(node, in, from, out, to, {r.first - 1, r.count}, buffer);
          const int32_t status = real_columns(node, in, from.middle, out, to.middle, line, buffer);
          return status == success && r.count > 1 ? pairs(node, in, from, out, to, {0, r.count - 1}, buffer) : status;
        },
        granule);
  }

  static int32_t two_dimensions(dft_node* node, const R* in, R* out, void* work) {
    OZR_ROAD("fft.packed.inside_2d");
    const int64_t n = node->length, lines = node->child->length;
    const HalfLayout outer = HalfLayout::packed(node->packed_format, n, 1);
    // Two places more than the column's length, for a spectrum that keeps the zero imaginary
    // parts.
    const Temporary column((lines + 2) * sizeof(R), 4096);
    // Nothing has been changed yet, so the transform can still be done whole by one thread.
    if (!column) return serial(node, in, out, 1, work);
    R* const line = column.template as<R>();
    if constexpr (!backward) {
      const int32_t status = rows(node, in, out, work);
      const bool done = lines == 1 && node->packed_format != packed_with_gaps;  // else the real columns get their zeros
      return status != success || done ? status : columns(node, in, outer, out, outer, line, work);
    } else {
      if (!same_place && (n == 1 || lines == 1)) return serial(node, in, out, 1, work);
      // Real lines of their own have no room for gaps.
      const bool no_gaps = !same_place && in != out && node->packed_format == packed_with_gaps;
      const HalfLayout inner = no_gaps ? HalfLayout::packed(packed_ends_first, n, 1) : outer;
      // The columns are read by the outer layout and written by the inner one; rows then finishes
      // inside out. A failure here skips the rows, though out may already be partly written.
      const int32_t status = columns(node, in, outer, out, inner, line, work);
      return status != success ? status : rows(node, in, out, work);
    }
  }

 public:
  // Any howmany other than one goes to batch, whatever the rank. A single transform is shared only
  // with rank two and more than one thread; the rest run on the calling thread.
  static int32_t compute(dft_node* node, const R* in, R* out, void* work) {
    if (!in || !out) return no_data;
    if (node->howmany != 1) return batch(node, in, out, work);
    const bool shared = node->rank == 2 && threads_for(node, INT64_MAX) > 1;
    return shared ? two_dimensions(node, in, out, work) : serial(node, in, out, 1, work);
  }
};

template <class R, bool backward>
int32_t compute(Handle handle, R* data, void* work) {
  return Packed<R, backward, true>::compute(*handle, data, data, work);
}
template <class R, bool backward>
int32_t compute(Handle handle, const R* in, R* out, void* work) {
  return Packed<R, backward, false>::compute(*handle, in, out, work);
}

}  // namespace

// Each real type gets four entries, and the parameter list chooses between the two compute
// templates: a single data pointer means same place, an input and an output mean separate ones.
#define EXPORT(d, R)                                                                                           \
  OZR_EXPORT(int32_t, ozr_dft_compute_forward_##d##_par, (compute<R, false>), Handle, R*, void*)               \
  OZR_EXPORT(int32_t, ozr_dft_compute_backward_##d##_par, (compute<R, true>), Handle, R*, void*)               \
  OZR_EXPORT(int32_t, ozr_dft_compute_forward_##d##_out_par, (compute<R, false>), Handle, const R*, R*, void*) \
  OZR_EXPORT(int32_t, ozr_dft_compute_backward_##d##_out_par, (compute<R, true>), Handle, const R*, R*, void*)
OZR_FOR_REAL(EXPORT)

}  // namespace ozr::fft
