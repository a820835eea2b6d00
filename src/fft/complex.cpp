// Complex transforms over threads. A batch is dealt in whole transforms; large transforms, and single ones, run one
// after the other, each shared out inside.
#include "core/fft/threaded.h"
#include "fft/interleaved.h"
#include "fft/long_columns.h"

namespace ozr::fft {
namespace {

// With same_place the caller passes one pointer as both in and out, and step and distance then
// give the input's layout, so every pass below can address its results through out alone.
template <class R, bool backward, bool same_place>
class Complex {
  using C = std::complex<R>;
  // Elements in 64 bytes: 8 of complex<float>, 4 of complex<double>. Pieces cut in such units keep
  // two threads from writing the same cache line.
  static constexpr int64_t granule = 64 / sizeof(C);

  // The results lie by the output strides, or where the input was.
  static int64_t step(const dft_node* d) { return same_place ? d->in_stride : d->out_stride; }
  static int64_t distance(const dft_node* d) { return same_place ? d->in_distance : d->out_distance; }
  static LineFunction line(dft_node* d) { return complex_kernel<R>(d, backward); }

  static int32_t serial(dft_node* node, const C* in, C* out, int64_t count, void* work) {
    if constexpr (same_place)
      return backward ? kernel::complex_batch_backward(node, out, count, work)
                      : kernel::complex_batch_forward(node, out, count, work);
    else
      return backward ? kernel::complex_batch_backward_out(node, in, out, count, work)
                      : kernel::complex_batch_forward_out(node, in, out, count, work);
  }

  // Two passes: lines along node, dealt out over column->length, then lines along the child, dealt
  // out over node->length. Only the first reads in; the second works on out, so it can't start
  // before the whole first pass has succeeded.
  static int32_t par_2d(dft_node* node, const C* in, C* out, void* work) {
    OZR_ROAD("fft.complex.inside_2d");
    const dft_node* column = node->child;
    const int64_t s0 = step(node), s1 = step(column);
    // The copy is used only if s0 is 1, several threads run, a column has at least 1000 elements
    // and a row covers at most 8 cache lines. A row of 64 complex<float> is 512 bytes, so 8 lines,
    // and qualifies; one of 72 makes 9 and doesn't.
    if (const LongColumns<R> few(node, node->length, s0); few) {
      const int64_t next = 1, apart = few.apart();
      const int32_t status = in_pieces(node, column->length, work, [&](Range r, void* buffer) {
        int32_t own = 0;
        // Element k of row r goes to lines[k * apart + r], so the row transforms leave each column
        // contiguous. That is the form in which transform expects its lines.
        kernel::complex_rows_out(in + r.first * column->in_stride, few.lines() + r.first, &node->in_stride,
                                 &column->in_stride, &apart, &next, &r.count, line(node), node, &own, buffer);
        return own;
      });
      // The null input says that the lines are already filled. Nothing has reached out until now;
      // transform puts the columns back there, with rows s1 apart.
      return status == success ? few.transform(nullptr, out, s1, backward, work) : status;
    }
    const int32_t status =
        in_pieces(node, column->length, work,
                  [&](Range r, void* buffer) {
                    // The kernels report failure through a pointer, so each piece has a status of
                    // its own and threads never write a common one.
                    int32_t own = 0;
                    C* to = out + r.first * s1;
                    if constexpr (same_place)
                      kernel::complex_rows(to, &s0, &s1, &r.count, line(node), node, &own, buffer);
                    else
                      kernel::complex_rows_out(in + r.first * column->in_stride, to, &node->in_stride,
                                               &column->in_stride, &s0, &s1, &r.count, line(node), node, &own, buffer);
                    return own;
                  },
                  {s1 == 1 ? granule : 1, out});
    // If each column has a single element, its transform is that element, and the second pass is
    // left out.
    if (status != success || column->length == 1) return status;
    return in_pieces(node, node->length, work,
                     [&](Range r, void* buffer) {
                       int32_t own = 0;
                       kernel::complex_columns(out + r.first * s0, &s0, &s1, &r.count, line(node->child), node, &own,
                                               buffer);
                       return own;
                     },
                     {s0 == 1 ? granule : 1, out});
  }

  // Dimension `axis` of the results, over pieces of another one.
  static int32_t one_dimension(dft_node* node, dft_node* of_axis, const dft_node* split, C* out, void* work) {
    // The pieces come from split, which must be another dimension than of_axis: a line being
    // transformed can't be divided between threads. The data are already in out and are changed
    // there.
    return in_pieces(node, split->length, work, [&](Range r, void* buffer) {
      C* to = out + r.first * step(split);
      const int64_t* axis = &of_axis->dim_index;
      if constexpr (same_place)
        return kernel::complex_dimension(to, &r.count, axis, node, line(of_axis), of_axis, buffer);
      else return kernel::complex_dimension_out(to, &r.count, axis, node, line(of_axis), of_axis, buffer);
    });
  }

  // Needs a rank of at least three. The first pass moves the data to out and handles the first two
  // dimensions, the loop those between them and the last, and the final call the last one. With
  // rank three the loop has no turns.
  static int32_t par_Dd(dft_node* node, const C* in, C* out, void* work) {
    OZR_ROAD("fft.complex.inside_nd");
    dft_node* last = node;
    while (last->child) last = last->child;
    int32_t status = in_pieces(node, last->length, work, [&](Range r, void* buffer) {
      C* to = out + r.first * step(last);
      if constexpr (same_place)
        return kernel::complex_planes(to, &r.count, line(node), line(node->child), node, buffer);
      else
        return kernel::complex_planes_out(in + r.first * last->in_stride, to, &r.count, line(node), line(node->child),
                                          node, buffer);
    });
    for (dft_node* d = node->child->child; d != last && status == success; d = d->child)
      status = one_dimension(node, d, last, out, work);
    // The last dimension served as the split so far. Now that its own lines are transformed, its
    // parent is divided instead.
    return status == success ? one_dimension(node, last, last->parent, out, work) : status;
  }

  static int32_t interleaved(dft_node* node, const C* in, C* out, void* work) {
    OZR_ROAD("fft.complex.interleaved");
    const Grid whole = Grid::of(node, 1, 1).with_batch(node->howmany, node->in_distance, node->out_distance);
    // Same-place results keep the input strides, so the grid must describe both sides by them.
    const Grid g = same_place ? whole.at_input() : whole;
    int32_t status = share_complex_lines<R>(node, node, g, in, out, backward, work);
    // The first pass has moved everything to out, so the later ones read by the output strides
    // too.
    for (dft_node* d = node->child; d && status == success; d = d->child)
      status = share_complex_lines<R>(node, d, g.at_output(), out, out, backward, work);
    return status;
  }

  // A batch of rank one goes to serial in one call. Otherwise each transform gets the whole team,
  // and the first failure ends the loop with the later transforms untouched.
  static int32_t in_turn(dft_node* node, const C* in, C* out, void* work) {
    if (node->rank == 1) return serial(node, in, out, node->howmany, work);
    int32_t status = success;
    for (int64_t k = 0; k < node->howmany && status == success; ++k, in += node->in_distance, out += distance(node))
      status = node->rank == 2 ? par_2d(node, in, out, work) : par_Dd(node, in, out, work);
    return status;
  }

  // Few transforms, each of them large: threads pay inside.
  static bool large(const dft_node* node) {
    if (node->rank != 2 && node->rank != 3) return false;
    const dft_node* last = node->rank == 2 ? node->child : node->child->child;
    const int64_t most = std::min({int64_t{node->thread_limit}, last->length, last->parent->length});
    const int shift = node->thread_methods->getNumCoresPerSocket() < 4 ? 18 : 16;
    const int64_t volume =
        (node->placement == in_place ? 1 : 2) * (node->precision == single_precision ? 1 : 2) * node->size_prod;
    // Out of place and double precision each double the volume. With shift 16 and 4 transforms the
    // bound is 262144, which complex<double> in place reaches at 131072 points each. The second
    // test then asks for at least 8 threads and 8 elements in both of the last two dimensions.
    return volume >= node->howmany << shift && 2 * node->howmany <= most;
  }

 public:
  // The order of the tests matters: interleaved batches are caught before in_turn, which would
  // pass over the same cache lines again for each transform.
  static int32_t compute(dft_node* node, const C* in, C* out, void* work) {
    if (!in || !out) return no_data;
    constexpr int64_t in_cache = 131072;  // bytes of a transform that gains nothing by going plane by plane
    const int64_t n = node->howmany, threads = threads_for(node, INT64_MAX);
    if (threads == 1 && node->size_prod * int64_t{sizeof(C)} <= in_cache) return serial(node, in, out, n, work);
    if (shares_interleaved(node, distance(node), step(node), granule)) return interleaved(node, in, out, work);
    if (threads == 1 && std::abs(distance(node)) < std::abs(step(node))) return serial(node, in, out, n, work);
    if (n == 1 || threads == 1 || large(node)) return in_turn(node, in, out, work);
    const Granule unit = batch_granule(node, distance(node), step(node), out);
    const bool crowded = unit.size > 1 && (node->node_flags & parallel_transform);  // would share most cache lines
    // Counts the units there are to deal out. With 16 transforms in units of 8 and 8 threads there
    // are 2, not more than 4, so half the team or more would idle and sharing inside each
    // transform is considered.
    if (n / unit.size <= threads / 2 && (crowded || gain_inside(node, n, sizeof(C))))
      return in_turn(node, in, out, work);
    OZR_ROAD("fft.complex.batch");
    return in_pieces(
        node, n, work,
        [&](Range r, void* buffer) {
          return serial(node, in + r.first * node->in_distance, out + r.first * distance(node), r.count, buffer);
        },
        unit);
  }
};

template <class R, bool backward>
int32_t compute(Handle handle, std::complex<R>* data, void* work) {
  return Complex<R, backward, true>::compute(*handle, data, data, work);
}
template <class R, bool backward>
int32_t compute(Handle handle, const std::complex<R>* in, std::complex<R>* out, void* work) {
  return Complex<R, backward, false>::compute(*handle, in, out, work);
}

}  // namespace

// Two templates are named compute; the parameter list in each entry selects the one with or
// without a separate output. The parentheses keep the comma in the template arguments from
// splitting the macro argument.
#define EXPORT(z, R)                                                                                              \
  OZR_EXPORT(int32_t, ozr_dft_compute_forward_##z##_par, (compute<R, false>), Handle, std::complex<R>*, void*)    \
  OZR_EXPORT(int32_t, ozr_dft_compute_backward_##z##_par, (compute<R, true>), Handle, std::complex<R>*, void*)    \
  OZR_EXPORT(int32_t, ozr_dft_compute_forward_##z##_out_par, (compute<R, false>), Handle, const std::complex<R>*, \
             std::complex<R>*, void*)                                                                             \
  OZR_EXPORT(int32_t, ozr_dft_compute_backward_##z##_out_par, (compute<R, true>), Handle, const std::complex<R>*, \
             std::complex<R>*, void*)
EXPORT(c, float)
EXPORT(z, double)

}  // namespace ozr::fft
