// Forward transforms of real data of two and more dimensions into complex half spectra, over threads.
#include "core/fft/threaded.h"
#include "fft/long_columns.h"
#include "fft/real_batch.h"

namespace ozr::fft {
namespace {

// An even share for every thread but the last, so that shares begin on even columns.
Range half_spectrum_columns(int64_t columns, Team team) {
  // With 11 columns and 4 threads each is 2, so shares begin at 0, 2, 4 and 6 and the last one
  // holds 5 columns. An odd quotient would make odd beginnings, so that case goes to ceil_chunks.
  const int64_t each = columns / team.size;
  return each % 2 == 0 ? last_takes_rest(columns, team.size, team.rank) : ceil_chunks(columns, team.size, team.rank);
}

// The mirror of the backward order: real lines come first and the last dimension at the end. The
// half spectra are built in the output itself, except where par_2d uses the buffer of LongColumns.
template <class R, bool in_place_build>
struct RealForward {
  using C = std::complex<R>;
  static constexpr bool same_place = in_place_build, backward = false;

  static int32_t serial(dft_node* node, const R* in, C* out, int64_t count, void* work) {
    return same_place ? kernel::real_batch_forward(node, in, out, count, work)
                      : kernel::real_batch_forward_out(node, in, out, count, work);
  }

  static int32_t par_2d(dft_node* node, const R* in, C* out, void* work) {
    OZR_ROAD("fft.real.forward_2d");
    dft_node* column = node->child;
    const int64_t rows = column->length, columns = node->length / 2 + 1;
    const LongColumns<R> few(node, columns, node->out_stride);
    // With few, the rows are written crosswise: point j of row r goes to j * apart + r, so that
    // the points of a column become neighbours. Otherwise they go straight to their place in the
    // output.
    C* const spectra = few ? few.lines() : out;
    const int64_t step = few ? few.apart() : node->out_stride, distance = few ? 1 : column->out_stride;
    const auto transform_rows = [&](Range r, void* buffer) {
      int32_t own = 0;
      kernel::real_rows_out(in + r.first * column->in_stride, spectra + r.first * distance, &node->in_stride,
                            &column->in_stride, &step, &distance, &r.count, real_kernel<R>(node, false), node, &own,
                            buffer);
      return own;
    };
    // Works in place on what the rows left in the output, so it may begin only when all rows are
    // done.
    const auto transform_columns = [&](Range r, void* buffer) {
      int32_t own = 0;
      kernel::complex_columns(out + r.first * node->out_stride, &node->out_stride, &column->out_stride, &r.count,
                              complex_kernel<R>(column, false), node, &own, buffer);
      return own;
    };
    SharedStatus status;
    CallersBuffer callers{work};
    // One team makes both passes and keeps its buffers between them. The count follows the longer
    // pass, and a thread without rows still goes on to the barrier.
    run_team(threads_for(node, std::max(rows, columns)), [&](Team team) {
      ThreadBuffer buffer(node->thread_work_bytes, team, callers);
      status.add(run_piece(ceil_chunks(rows, team.size, team.rank), buffer, transform_rows));
      // The value of few is the same for the whole team, so either all threads reach the barrier
      // or none does. The columns then follow after the team has ended.
      if (few) return;
      team.barrier();
      // After the barrier every failure among the rows is known, and columns are not started on
      // broken rows. A single row needs no column pass, as a transform of one point changes
      // nothing.
      if (status != success || rows == 1) return;
      status.add(run_piece(half_spectrum_columns(columns, team), buffer, transform_columns));
    });
    return few && status == success ? few.transform(nullptr, out, column->out_stride, false, work) : status;
  }

  static int32_t interleaved(dft_node* node, const R* in, C* out, void* work) {
    OZR_ROAD("fft.real.forward_interleaved");
    const Grid g = Grid::of(node, 1, 1).with_batch(node->howmany, node->in_distance, node->out_distance);
    // Real lines go directly from input to output. No temporary is needed, because the output has
    // room for the complex half spectra.
    int32_t status =
        share_lines(node, g, 0, RealPlan<R>::enough_neighbours(), work,
                    [&](int64_t from, int64_t to, const LineGroup& l, void* buffer) {
                      int32_t unused = success;
                      kernel::real_rows_out(in + from, out + to, &g.in[0], &l.in_distance, &g.out[0], &l.out_distance,
                                            &l.count, real_kernel<R>(node, false), node, &unused, buffer);
                    });
    const Grid half = halved(g.at_output());
    // The first dimension is done, so this starts at the child and goes through the others inside
    // the output, stopping at the first failure.
    for (dft_node* d = node->child; d && status == success; d = d->child)
      status = share_complex_lines<R>(node, d, half, out, out, false, work);
    return status;
  }

  // Transforms the dimension of_axis in place, sharing out the indices of split. The two must
  // differ, since a line along of_axis has to stay with one thread.
  static int32_t one_dimension(dft_node* node, dft_node* of_axis, const dft_node* split, C* out, void* work) {
    return in_pieces(node, split->length, work, [&](Range r, void* buffer) {
      return kernel::half_dimension(out + r.first * split->out_stride, &r.count, &of_axis->dim_index, node,
                                    complex_kernel<R>(of_axis, false), of_axis, buffer);
    });
  }

  static int32_t par_3d(dft_node* node, const R* in, C* out, void* work) {
    OZR_ROAD("fft.real.forward_nd");
    dft_node* last = node;
    while (last->child) last = last->child;
    // Each thread takes whole planes of the first two dimensions, one for each index of the last.
    int32_t status = in_pieces(node, last->length, work, [&](Range r, void* buffer) {
      return kernel::real_planes_out(in + r.first * last->in_stride, out + r.first * last->out_stride, &r.count,
                                     real_kernel<R>(node, false), complex_kernel<R>(node->child, false), node, buffer);
    });
    // Covers the third dimension up to the one before the last; with three dimensions it does
    // nothing.
    for (dft_node* d = node->child->child; d != last && status == success; d = d->child)
      status = one_dimension(node, d, last, out, work);
    // The last dimension can't be split along itself, so its parent is shared out instead.
    return status == success ? one_dimension(node, last, last->parent, out, work) : status;
  }
};

// The handle is dereferenced unchecked, while null data is turned away in compute_batch.
template <class R, bool same_place>
int32_t compute(Handle handle, const R* in, std::complex<R>* out, void* work) {
  return compute_batch<RealForward<R, same_place>>(*handle, in, out, work);
}

}  // namespace

// Gives each precision its in-place and out-of-place entry; compute stands in parentheses because
// of the comma in its template arguments.
#define EXPORT(dz, R)                                                                                                  \
  OZR_EXPORT(int32_t, ozr_dft_compute_forward_##dz##_par, (compute<R, true>), Handle, const R*, std::complex<R>*,      \
             void*)                                                                                                    \
  OZR_EXPORT(int32_t, ozr_dft_compute_forward_##dz##_out_par, (compute<R, false>), Handle, const R*, std::complex<R>*, \
             void*)
EXPORT(sc, float)
EXPORT(dz, double)

}  // namespace ozr::fft
