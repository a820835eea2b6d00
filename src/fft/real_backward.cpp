// Backward transforms of complex half spectra of two and more dimensions into real data, over threads.
#include "core/fft/threaded.h"
#include "fft/long_columns.h"
#include "fft/real_batch.h"

namespace ozr::fft {
namespace {

// Copies of a chain whose input strides describe a half spectrum without gaps.
class CompactChain {
 public:
  // Walks from node to its children and links the copies to each other, so that strides can change
  // while the nodes of the plan stay as they are. Each input stride is the one before it times the
  // ce_length before it: with ce_length 5, 6 and 7 the strides are 1, 5 and 30.
  explicit CompactChain(const dft_node* node) {
    for (dft_node* before = nullptr; node && count_ < most_dimensions; node = node->child) {
      dft_node* copy = &copies_[count_++];
      *copy = *node;
      copy->parent = before;
      copy->child = nullptr;
      copy->in_stride = before ? before->in_stride * before->ce_length : 1;
      if (before) before->child = copy;
      before = copy;
    }
  }
  // The links point into this object, so the chain can be used only while the object lives, and a
  // copied object would still link to the old one.
  dft_node* top() { return copies_; }

 private:
  dft_node copies_[most_dimensions] = {};
  int count_ = 0;
};

// par_2d, interleaved and par_3d fall back on serial when they get no temporary, before they have
// written anything.
template <class R, bool in_place_build>
struct RealBackward {
  using C = std::complex<R>;
  static constexpr bool same_place = in_place_build, backward = true;

  static int32_t serial(dft_node* node, const C* in, R* out, int64_t count, void* work) {
    return same_place ? kernel::real_batch_backward(node, in, out, count, work)
                      : kernel::real_batch_backward_out(node, in, out, count, work);
  }

  // Columns 0 and, if n is even, n/2: only the real part of their results counts, which is the result of their
  // conjugate-even part. So both of them make one complex column.
  static int32_t edge_columns(const dft_node* node, const C* in, R* out, int64_t middle_place, C* line, void* work) {
    dft_node* const column = node->child;
    const int64_t lines = column->length;
    const bool even = node->length % 2 == 0;
    const auto even_part = [=](const C* x, int64_t k) {
      // Value k pairs with value lines - k, and value 0 with itself: of 5 lines, 2 goes with 3.
      const int64_t mirrored = k == 0 ? 0 : lines - k;
      return (x[k * column->in_stride] + std::conj(x[mirrored * column->in_stride])) * R(0.5);
    };
    // Both columns are read whole before the loop further down writes, because in place the
    // results go over the input.
    for (int64_t k = 0; k < lines; ++k) {
      const C first = even_part(in, k), middle = even ? even_part(in + node->length / 2 * node->in_stride, k) : C();
      // This is first + i * middle: 1 + 2i and 3 + 4i give -3 + 5i. Both results are real, so they
      // come back apart, as the real and the imaginary part of the line. For odd n the middle is
      // zero.
      line[k] = C(first.real() - middle.imag(), first.imag() + middle.real());
    }
    const int32_t status = complex_kernel<R>(column, true)(line, line, column, work);
    for (int64_t k = 0; k < lines && status == success; ++k, out += column->out_stride) {
      out[0] = line[k].real();
      if (even) out[middle_place * node->out_stride] = line[k].imag();
    }
    return status;
  }

  // Between the passes a line of the output holds its half spectrum: with the imaginary part of value 0 where it was
  // read, in place; else packed, with the middle value beside value 0.
  static int32_t par_2d(dft_node* node, const C* in, R* out, void* work) {
    OZR_ROAD("fft.real.backward_2d");
    const dft_node* column = node->child;
    // n = 8 has columns 0 to 4, and 0 and 4 go together, which leaves 4 items. n = 7 has columns 0
    // to 3, also 4 items, and the edge item is column 0 alone.
    const int64_t n = node->length, lines = column->length, columns = (n + 1) / 2;  // both edges count as one
    // Places count reals. Packed, n = 8 puts columns 0 and 4 at 0 and 1 and column 1 at 2; n = 7
    // has no middle value, so column 1 begins at 1 and the line still ends after 7 reals. In
    // place, column j stays at 2 * j, which puts the middle one at n.
    const int64_t first_place = same_place || n % 2 == 0 ? 2 : 1, middle_place = same_place ? n : 1;
    if (const LongColumns<R> few(node, n / 2 + 1, node->in_stride); few) {
      const int32_t status = few.transform(in, nullptr, column->in_stride, true, work);
      if (status != success) return status;
      return in_pieces(node, lines, work, [&](Range r, void* buffer) {
        // Neighbouring lines start 1 apart in the buffer of few, and the points of one line lie
        // few.apart() apart.
        const int64_t next = 1, apart = few.apart();
        kernel::real_lines_out(few.lines() + r.first, out + r.first * column->out_stride, &apart, &next,
                               &node->out_stride, &column->out_stride, &r.count, node, buffer);
        return int32_t{success};
      });
    }
    // Both passes run with this count, taken from the longer of them. A thread left without a
    // piece does nothing, as run_piece returns at once.
    const int64_t threads = threads_for(node, std::max(lines, columns));
    // One column of room serves the whole team, since only the thread that gets item 0 uses it.
    const Temporary edges(lines * sizeof(C), 4096);
    if (!edges) return serial(node, in, out, 1, work);
    const auto chunks = [](int64_t items) {
      return [items](Team team) { return ceil_chunks(items, team.size, team.rank); };
    };
    const int32_t status = deal_to_team(node, threads, work, chunks(columns), [&](Range r, void* buffer) {
      int32_t own = success;
      // Item 0 stands for both edge columns. After it the piece begins at column 1 and may be
      // empty.
      if (r.first == 0) {
        own = edge_columns(node, in, out, middle_place, edges.template as<C>(), buffer);
        ++r.first, --r.count;
      }
      if (own == success && !r.empty())
        kernel::half_columns_out(in + r.first * node->in_stride,
                                 out + (first_place + 2 * (r.first - 1)) * node->out_stride, &r.count,
                                 complex_kernel<R>(node->child, true), node, &own, buffer);
      return own;
    });
    // Each line of the second pass holds values from many threads of the first, so the passes are
    // two separate teams and a failure ends the work between them.
    if (status != success) return status;

    return deal_to_team(node, threads, work, chunks(lines), [&](Range r, void* buffer) {
      int32_t own = 0;
      kernel::half_rows(out + r.first * column->out_stride, &node->out_stride, &column->out_stride, &r.count,
                        real_kernel<R>(node, true), node, &own, buffer);
      return own;
    });
  }

  // Between the passes the half spectra lie in a temporary.
  static int32_t interleaved(dft_node* node, const C* in, R* out, void* work) {
    OZR_ROAD("fft.real.backward_interleaved");
    const Grid g = Grid::of(node, 1, 1).with_batch(node->howmany, node->in_distance, node->out_distance);
    const Grid half = halved(g);
    const int batch = node->rank;
    int64_t steps[most_dimensions + 1], size = node->howmany;
    // The transforms of the batch lie side by side at step 1. With howmany 4 and half lengths 5
    // and 6, the steps are 4 and 20 and the size is 120.
    steps[batch] = 1;
    for (int d = 0; d < batch; ++d) steps[d] = size, size *= half.length[d];
    const Temporary temporary(size * sizeof(C), 4096);
    if (!temporary) return serial(node, in, out, node->howmany, work);
    C* const spectra = temporary.template as<C>();

    dft_node* last = node;
    while (last->child) last = last->child;
    // Only this pass reads the input; it moves the data into the temporary, where the passes over
    // the dimensions between work in place.
    int32_t status = share_complex_lines<R>(node, last, half.with(half.in, steps), in, spectra, true, work);
    for (dft_node* d = last->parent; d != node && status == success; d = d->parent)
      status = share_complex_lines<R>(node, d, half.with(steps, steps), spectra, spectra, true, work);
    if (status != success) return status;
    // The real lines come last, since they need every other dimension done. They read with the
    // steps of the temporary and write with the caller's output strides.
    const Grid leaving = g.with(steps, g.out);
    return share_lines(node, leaving, 0, RealPlan<R>::enough_neighbours(), work,
                       [&](int64_t from, int64_t to, const LineGroup& l, void* buffer) {
                         kernel::real_lines_out(spectra + from, out + to, &leaving.in[0], &l.in_distance,
                                                &leaving.out[0], &l.out_distance, &l.count, node, buffer);
                       });
  }

  // The last dimension first, the real lines at the end. Between them the half spectrum lies in a temporary, or in the
  // data where real and complex lines coincide.
  static int32_t par_3d(dft_node* node, const C* in, R* out, void* work) {
    OZR_ROAD("fft.real.backward_nd");
    dft_node* last = node;
    while (last->child) last = last->child;
    dft_node* const before_last = last->parent;
    const bool direct = node->placement != out_of_place && shares_lines(Grid::of_real(node, true));
    // Room for the half spectrum, counted in reals. Lengths 8, 6 and 10 make 2 * 5 * 60 = 600
    // reals, or 300 complex values.
    const int64_t reals = 2 * (node->length / 2 + 1) * (node->size_prod / node->length);
    const Temporary temporary(direct ? 0 : reals * sizeof(R), 4096);
    if (!temporary) return serial(node, in, out, 1, work);
    CompactChain copies(node);
    // The kernels take their strides from a node chain, so the temporary needs the gapless copies,
    // while work inside the data needs the node itself.
    dft_node* const layout = direct ? node : copies.top();
    R* const spectrum = direct ? out : temporary.template as<R>();
    // This step counts reals and the next one complex values. For lengths 8, 6 and 10 they are 600
    // / 10 = 60 reals and 600 / 120 = 5 complex values.
    const int64_t last_step = direct ? last->out_stride : reals / last->length;
    const int64_t before_last_step = direct ? before_last->in_stride : reals / (last->length * before_last->length * 2);

    const int64_t threads = threads_for(node, before_last->length);
    // Lines along the last dimension can't be cut, so the threads share out the dimension before
    // it.
    int32_t status = in_pieces(node, before_last->length, work, [&](Range r, void* buffer) {
      return kernel::half_dimension_out(in + r.first * before_last->in_stride,
                                        reinterpret_cast<C*>(spectrum) + r.first * before_last_step, &r.count,
                                        &last->dim_index, complex_kernel<R>(last, true), node, last, buffer);
    });
    const auto planes = [&](Team team) { return ceil_chunks(last->length, team.size, team.rank); };
    // Takes the dimensions between the second and the last, in place. With three dimensions there
    // are none and the loop is skipped.
    for (dft_node* d = node->child->child; d != last && status == success; d = d->child)
      status = deal_to_team(node, threads, work, planes, [&](Range r, void* buffer) {
        C* const at = reinterpret_cast<C*>(spectrum + r.first * last_step);
        return kernel::half_dimension_out(at, at, &r.count, &d->dim_index, complex_kernel<R>(d, true), layout, d,
                                          buffer);
      });
    if (status != success) return status;
    // The first two dimensions remain, and they lie whole within one plane of the last, so each
    // thread finishes its own planes.
    return in_pieces(node, last->length, work, [&](Range r, void* buffer) {
      return kernel::half_planes_out(reinterpret_cast<C*>(spectrum + r.first * last_step),
                                     out + r.first * last->out_stride, &r.count, node, last, buffer);
    });
  }
};

// The handle must not be null, as it is dereferenced here; compute_batch answers null data with
// no_data.
template <class R, bool same_place>
int32_t compute(Handle handle, const std::complex<R>* in, R* out, void* work) {
  return compute_batch<RealBackward<R, same_place>>(*handle, in, out, work);
}

}  // namespace

// Makes the in-place and the out-of-place entry for one precision. The parentheses around compute
// keep the comma of its template arguments from splitting the macro's argument.
#define EXPORT(zd, R)                                                                                               \
  OZR_EXPORT(int32_t, ozr_dft_compute_backward_##zd##_par, (compute<R, true>), Handle, const std::complex<R>*, R*,  \
             void*)                                                                                                 \
  OZR_EXPORT(int32_t, ozr_dft_compute_backward_##zd##_out_par, (compute<R, false>), Handle, const std::complex<R>*, \
             R*, void*)
EXPORT(cs, float)
EXPORT(zd, double)

}  // namespace ozr::fft
