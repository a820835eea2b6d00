// The transforms that users create. A commit turns the settings into one chain of nodes, or into one for each
// direction where data and spectrum lie differently.
#include <cmath>
#include <functional>
#include <new>
#include <numeric>

#include "common/caches.h"
#include "core/fft/commit.h"
#include "core/fft/grid.h"
#include "core/fft/kernels.h"
#include "core/fft/plans.h"
#include "core/fft/small.h"
#include "core/fft/threaded.h"
#include "core/service/regions.h"
#include "core/service/waking.h"
#include "ozr/fft.h"
#include "ozr/serv.h"

namespace ozr::fft {
namespace {

struct Side {  // where data or spectra lie
  bool has_strides = false;
  int64_t strides[most_dimensions] = {};
  int64_t distance = 0;  // 0: one after the other
};

struct Settings {
  int32_t kind, precision, rank;
  int64_t lengths[most_dimensions];
  double forward_scale = 1, backward_scale = 1;
  int32_t placement = in_place, packing = OZR_FFT_PACK_ENDS_FIRST, callers = 1;
  int64_t count = 1;
  Side data = {}, spectrum = {};
};

}  // namespace
}  // namespace ozr::fft

struct ozr_fft : ozr::fft::Settings {
  ozr::fft::dft_node *forward = nullptr, *backward = nullptr;        // may be one
  ozr::fft::SmallTransform small_forward = {}, small_backward = {};  // empty for large ones
  double alone = 0;                                                  // microseconds that one thread takes

  void forget() {
    if (backward != forward) ozr::fft::free_node(backward);
    ozr::fft::free_node(forward);
    forward = backward = nullptr;
    small_forward = ozr::fft::SmallTransform();
    small_backward = ozr::fft::SmallTransform();
  }
};

namespace ozr::fft {
namespace {

// Elements along dimension d in an array without gaps.
int64_t extent(const Settings& fft, int d, bool spectrum) {
  const int64_t n = fft.lengths[d];
  const bool room = spectrum || fft.placement == in_place;  // data in place leave room for their spectrum
  if (fft.kind == OZR_FFT_PACKED) return fft.packing == packed_with_gaps && room ? n + 2 : n;
  if (fft.kind == OZR_FFT_COMPLEX || d > 0) return n;
  return spectrum ? n / 2 + 1 : room ? 2 * (n / 2 + 1) : n;
}

// The side as the settings mean it, with every stride and distance filled in.
Side complete(const Settings& fft, bool spectrum) {
  const bool shared = fft.placement == in_place && fft.kind != OZR_FFT_REAL;
  Side side = spectrum && !shared ? fft.spectrum : fft.data;
  int64_t size = 1;
  for (int d = 0; d < fft.rank; ++d) {
    if (!side.has_strides) side.strides[d] = size;
    size *= extent(fft, d, spectrum);
  }
  if (side.distance == 0) side.distance = size;
  return side;
}

// Every stride and distance filled in. Dimensions of one point are left out, which take as long as others, unless they
// tell how a spectrum lies.
Settings in_full(const Settings& fft) {
  Settings full = fft;
  full.data = complete(fft, false), full.spectrum = complete(fft, true);
  if (fft.kind == OZR_FFT_PACKED) return full;
  const int first = fft.kind == OZR_FFT_REAL;
  full.rank = first;
  for (int d = first; d < fft.rank; ++d) {
    if (fft.lengths[d] == 1 && (d + 1 < fft.rank || full.rank > 0)) continue;
    const int to = full.rank++;
    full.lengths[to] = fft.lengths[d];
    for (Side* side : {&full.data, &full.spectrum}) side->strides[to] = side->strides[d];
  }
  return full;
}

bool equal(const Side& a, const Side& b) {
  return a.distance == b.distance && std::equal(a.strides, a.strides + most_dimensions, b.strides);
}

double points_of(const Settings& fft) {
  return std::accumulate(fft.lengths, fft.lengths + fft.rank, 1.0, std::multiplies<>());
}

// What one thread takes, as measured: within a factor of 1.5 for most.
double microseconds(const Settings& fft) {
  const double points = points_of(fft);
  int64_t prime = 1;
  for (int d = 0; d < fft.rank; ++d) prime = std::max(prime, large_factor(fft.lengths[d]));
  const double slower = prime > 127 ? 5 : prime > 1 ? 1.7 : 1;  // the largest by lines of twice the length
  const bool twice = fft.precision == OZR_FFT_DOUBLE, line = fft.rank == 1, one = fft.count == 1;
  const double a_point = line && one ? std::max(0.25e-3, 0.07e-3 * std::log2(points) - 0.26e-3) * (twice ? 2 : 1)
                                     : (0.35e-3 + 0.05e-3 * std::log2(points)) * (twice ? 1.5 : 1);
  // Real numbers go in pairs as complex ones, unless they are odd, and batches of powers of two leave no lane empty.
  const int64_t n = fft.lengths[0];
  const bool real = fft.kind != OZR_FFT_COMPLEX, odd = n % 2 != 0, power = line && (n & (n - 1)) == 0;
  const double less = n < 64 ? 1 : one && real ? (!odd ? 0.6 : line ? 1.6 : 1) : !one && power ? 0.6 : 1;
  return points * static_cast<double>(fft.count) * a_point * slower * less;
}

// More than any memory holds, and few enough that sizes in bytes stay far from overflow.
constexpr double most_elements = 0x1p56;

bool has_sound_size(const Settings& fft) { return points_of(fft) * fft.count <= most_elements; }

// No dimension stays on one spot, and all of them end within reach of an address.
bool has_sound_strides(const Settings& fft, const Side& side) {
  double reach = std::abs(static_cast<double>(side.distance)) * (fft.count - 1);
  for (int d = 0; d < fft.rank; ++d) {
    if (side.strides[d] == 0 && fft.lengths[d] > 1) return false;
    reach += std::abs(static_cast<double>(side.strides[d])) * (fft.lengths[d] - 1);
  }
  return reach <= most_elements;
}

// Two or three threads gain on one line only where one would need more than its cache.
bool leaves_cache(const Settings& fft) {
  const double real = fft.precision == OZR_FFT_DOUBLE ? 8 : 4, parts = fft.kind == OZR_FFT_COMPLEX ? 2 : 1;
  const double bytes = points_of(fft) * real * parts;
  return bytes >= (fft.placement == in_place ? 2 : 1.1) * cached_bytes;
}

// As measured, half of the calls with data that the caller has just written, which the others have to fetch. Inside one
// transform threads exchange all data, most of all inside one line.
bool worth_threads(const Settings& fft, double alone) {
  const int32_t threads = ozr_serv_domain_get_max_threads(OZR_DOMAIN_FFT);
  const bool batch = fft.count > 1, grid = !batch && fft.rank > 1;
  // They share out the last dimension by its neighbours, and few of those leave most lanes of a vector empty.
  const double last = static_cast<double>(fft.lengths[fft.rank - 1]);
  const bool thin = grid && fft.rank > 2 && points_of(fft) < (fft.precision == OZR_FFT_SINGLE ? 64 : 16) * last;
  const bool interleaved = batch && std::abs(fft.data.distance) < std::abs(fft.data.strides[0]);
  const double least = interleaved ? 18 : batch ? 11 : grid ? 30 : 33;
  const bool exchanges_more = !batch && !grid && threads < 4 && !leaves_cache(fft);
  return alone >= least && !thin && !exchanges_more &&
         core::worth_a_team(alone, threads, {.regions = batch ? 1.0 : 4.0});
}

int32_t commit_chain(dft_node* node) {
  const bool one = node->dimension_count == 1, real = node->domain == real_domain;
  if (node->precision == double_precision) {
    if (real) return one ? ozr_dft_commit_node_d_r2c_1d_omp(node) : ozr_dft_commit_node_d_r2c_md_omp(node);
    return one ? ozr_dft_commit_node_d_c2c_1d_omp(node) : ozr_dft_commit_node_d_c2c_md_omp(node);
  }
  if (real) return one ? ozr_dft_commit_node_s_r2c_1d_omp(node) : ozr_dft_commit_node_s_r2c_md_omp(node);
  return one ? ozr_dft_commit_node_s_c2c_1d_omp(node) : ozr_dft_commit_node_s_c2c_md_omp(node);
}

int32_t make_chain(const Settings& fft, double alone, Way way, dft_node* lender, dft_node** slot) {
  const bool backward = way == backward_only;
  const Side &in = backward ? fft.spectrum : fft.data, &out = backward ? fft.data : fft.spectrum;
  dft_dimension dimensions[most_dimensions];
  for (int d = 0; d < fft.rank; ++d) dimensions[d] = {fft.lengths[d], in.strides[d], out.strides[d], {}};
  const int32_t domain = fft.kind == OZR_FFT_COMPLEX ? complex_domain : real_domain;
  if (const int32_t status = ozr_dft_fxtr_create_node(slot, fft.precision, domain, fft.rank, dimensions, nullptr))
    return status;
  dft_node& node = **slot;
  *node.batch_record = {fft.count, in.distance, out.distance, 0, 0};
  node.complex_storage = complex_storage_code;
  node.placement = fft.placement;
  // In place a half spectrum lies as if packed with gaps.
  node.packed_format = fft.kind == OZR_FFT_PACKED ? fft.packing : packed_with_gaps;
  node.desc_scale_fwd = fft.forward_scale;
  node.desc_scale_bwd = fft.backward_scale;
  node.user_threads = fft.callers;
  const bool small = ozr_serv_get_dynamic() && !worth_threads(fft, alone);
  node.thread_limit = small ? 1 : ozr_serv_domain_get_max_threads(OZR_DOMAIN_FFT);
  node.lender = lender;
  node.one_way = way;
  ozr_dft_bless_node_thr(&node);
  return commit_chain(&node);
}

// The threaded drivers, except for a single real line, which has nothing to share out.
template <class R>
int32_t run(const ozr_fft& fft, dft_node* node, const void* from, void* to, bool backward, void* work) {
  using C = std::complex<R>;
  const auto* in = static_cast<const R*>(from);
  const auto* complex_in = static_cast<const C*>(from);
  auto* out = static_cast<R*>(to);
  auto* complex_out = static_cast<C*>(to);
  const Handle handle = &node;
  const bool apart = fft.placement == out_of_place;
  switch (fft.kind) {
    case OZR_FFT_COMPLEX:
      if (apart)
        return backward ? driver::complex_backward_out(handle, complex_in, complex_out, work)
                        : driver::complex_forward_out(handle, complex_in, complex_out, work);
      return backward ? driver::complex_backward(handle, complex_out, work)
                      : driver::complex_forward(handle, complex_out, work);
    case OZR_FFT_PACKED:
      if (apart)
        return backward ? driver::packed_backward_out(handle, in, out, work)
                        : driver::packed_forward_out(handle, in, out, work);
      return backward ? driver::packed_backward(handle, out, work) : driver::packed_forward(handle, out, work);
    default:
      if (!node->child && fft.count == 1)
        return backward ? kernel::real_batch_backward(node, complex_in, out, 1, work)
                        : kernel::real_batch_forward(node, in, complex_out, 1, work);
      if (apart)
        return backward ? driver::real_backward_out(handle, complex_in, out, work)
                        : driver::real_forward_out(handle, in, complex_out, work);
      return backward ? driver::real_backward(handle, complex_in, out, work)
                      : driver::real_forward(handle, in, complex_out, work);
  }
}

template <class R>
int32_t compute(const ozr_fft& fft, dft_node* node, const void* from, void* to, bool backward) {
  if (const ComputeFunction whole = compute_slot<R>(node, backward)) return whole(from, to, node);
  if (const ComputeFunction by_team = team_slot(node, backward)) return by_team(from, to, node);
  const WorkArray<char> work(node->thread_work_bytes, 64);
  return work ? run<R>(fft, node, from, to, backward, work.data()) : OZR_FFT_NO_MEMORY;
}

int32_t compute(const ozr_fft* fft, const void* from, void* to, bool backward) {
  if (!fft || !from || !to) return OZR_FFT_NULL_ADDRESS;
  dft_node* const node = backward ? fft->backward : fft->forward;
  if (!node) return OZR_FFT_NOT_COMMITTED;
  if ((from == to) != (fft->placement == in_place)) return OZR_FFT_INVALID_VALUE;
  if (const SmallTransform& small = backward ? fft->small_backward : fft->small_forward) return small(from, to);
  const bool by_team = fft->kind != OZR_FFT_COMPLEX && fft->rank == 2;  // the results may depend on it
  const core::AloneAfterPause alone(by_team ? 1 : node->thread_limit, fft->alone);
  return fft->precision == OZR_FFT_DOUBLE ? compute<double>(*fft, node, from, to, backward)
                                          : compute<float>(*fft, node, from, to, backward);
}

// Changes settings, which ends the effect of an earlier commit.
template <class Change>
int32_t set(ozr_fft* fft, bool valid, Change change) {
  if (!fft) return OZR_FFT_NULL_ADDRESS;
  if (!valid) return OZR_FFT_INVALID_VALUE;
  fft->forget();
  change(*fft);
  return OZR_FFT_SUCCESS;
}

}  // namespace
}  // namespace ozr::fft

using namespace ozr::fft;

extern "C" int32_t ozr_fft_create(ozr_fft** fft, int32_t kind, int32_t precision, int32_t rank,
                                  const int64_t* lengths) {
  if (fft) *fft = nullptr;  // callers may release it after any error
  if (!fft || !lengths) return OZR_FFT_NULL_ADDRESS;
  const bool valid = kind >= OZR_FFT_COMPLEX && kind <= OZR_FFT_PACKED && rank >= 1 && rank <= most_dimensions &&
                     (precision == OZR_FFT_SINGLE || precision == OZR_FFT_DOUBLE) &&
                     std::all_of(lengths, lengths + rank, [](int64_t n) { return n >= 1; });
  if (!valid) return OZR_FFT_INVALID_VALUE;
  *fft = new (std::nothrow) ozr_fft{kind, precision, rank, {}};
  if (!*fft) return OZR_FFT_NO_MEMORY;
  std::copy_n(lengths, rank, (*fft)->lengths);
  return OZR_FFT_SUCCESS;
}

extern "C" void ozr_fft_free(ozr_fft* fft) {
  if (fft) fft->forget();
  delete fft;
}

extern "C" int32_t ozr_fft_set_scale(ozr_fft* fft, double forward, double backward) {
  return set(fft, true, [&](ozr_fft& f) { f.forward_scale = forward, f.backward_scale = backward; });
}
extern "C" int32_t ozr_fft_set_out_of_place(ozr_fft* fft, int32_t flag) {
  return set(fft, true, [&](ozr_fft& f) { f.placement = flag ? out_of_place : in_place; });
}
extern "C" int32_t ozr_fft_set_batch(ozr_fft* fft, int64_t count, int64_t data_distance, int64_t spectrum_distance) {
  return set(fft, count >= 1, [&](ozr_fft& f) {
    f.count = count, f.data.distance = data_distance, f.spectrum.distance = spectrum_distance;
  });
}
extern "C" int32_t ozr_fft_set_strides(ozr_fft* fft, const int64_t* data, const int64_t* spectrum) {
  if (!data || !spectrum) return OZR_FFT_NULL_ADDRESS;
  return set(fft, true, [&](ozr_fft& f) {
    f.data.has_strides = f.spectrum.has_strides = true;
    std::copy_n(data, f.rank, f.data.strides);
    std::copy_n(spectrum, f.rank, f.spectrum.strides);
  });
}
extern "C" int32_t ozr_fft_set_packing(ozr_fft* fft, int32_t packing) {
  const bool known = packing >= OZR_FFT_PACK_COMPLEX && packing <= OZR_FFT_PACK_ENDS_FIRST;
  return set(fft, known, [&](ozr_fft& f) { f.packing = packing; });
}
extern "C" int32_t ozr_fft_set_callers(ozr_fft* fft, int32_t count) {
  return set(fft, count >= 1, [&](ozr_fft& f) { f.callers = count; });
}

extern "C" int32_t ozr_fft_commit(ozr_fft* fft) {
  if (!fft) return OZR_FFT_NULL_ADDRESS;
  fft->forget();
  if (!has_sound_size(*fft)) return OZR_FFT_INVALID_VALUE;
  const Settings full = in_full(*fft);
  if (!has_sound_strides(full, full.data) || !has_sound_strides(full, full.spectrum)) return OZR_FFT_INVALID_VALUE;
  const bool one_chain = fft->kind != OZR_FFT_REAL && equal(full.data, full.spectrum);
  fft->alone = microseconds(full);
  int32_t status = make_chain(full, fft->alone, one_chain ? any_way : forward_only, nullptr, &fft->forward);
  if (status == OZR_FFT_SUCCESS && !one_chain)
    status = make_chain(full, fft->alone, backward_only, fft->forward, &fft->backward);
  if (status != OZR_FFT_SUCCESS) fft->forget();
  else if (one_chain) fft->backward = fft->forward;
  if (status == OZR_FFT_SUCCESS) {
    fft->small_forward = SmallTransform::of(fft->forward, fft->kind, false);
    fft->small_backward = SmallTransform::of(fft->backward, fft->kind, true);
  }
  return status;
}

extern "C" int32_t ozr_fft_forward(const ozr_fft* fft, const void* data, void* spectrum) {
  return compute(fft, data, spectrum, false);
}
extern "C" int32_t ozr_fft_backward(const ozr_fft* fft, const void* spectrum, void* data) {
  return compute(fft, spectrum, data, true);
}
