// The road of a batch of real transforms, the same in both directions: whole transforms for every thread, and the
// few that would keep some threads longer are shared out inside.
#pragma once

#include "fft/interleaved.h"

namespace ozr::fft {

// Whether one thread alone should leave a transform to the serial kernel, which can move lines that are slow to reach.
// Backward that takes a temporary, which only counts for large ones.
inline bool better_serial(const dft_node* node) {
  constexpr int64_t in_cache = 2 << 20;
  const int64_t bytes = node->size_prod * (node->precision == single_precision ? 8 : 16);
  const bool moves_lines = node->rank == 2 && node->block_bytes > 0;
  return threads_for(node, INT64_MAX) == 1 && (moves_lines || bytes <= in_cache);
}

// One transform, shared out inside where that can be.
template <class T, class In, class Out>
int32_t compute_one(dft_node* node, const In* in, Out* out, void* work) {
  const bool moves = static_cast<const void*>(in) != out || !shares_lines(Grid::of_real(node, T::backward));
  if ((T::same_place && moves) || better_serial(node)) return T::serial(node, in, out, 1, work);
  return node->rank == 2 ? T::par_2d(node, in, out, work) : T::par_3d(node, in, out, work);
}

// T is a direction: serial(node, in, out, count, work); par_2d and par_3d for one transform of two or more dimensions;
// `backward`; and same_place for transforms inside the data.
template <class T, class In, class Out>
int32_t compute_batch(dft_node* node, const In* in, Out* out, void* work) {
  if (!in || !out) return no_data;
  const int64_t n = node->howmany;
  if (n == 1) return compute_one<T>(node, in, out, work);
  if (T::same_place && (static_cast<const void*>(in) != out || !transforms_stay_apart(node, T::backward)))
    return T::serial(node, in, out, n, work);
  if (!T::same_place && shares_interleaved(node, node->out_distance, node->out_stride, 64 / sizeof(Out)))
    return T::interleaved(node, in, out, work);

  using Real = std::conditional_t<T::backward, Out, In>;
  int64_t done = n;
  const Granule granule = batch_granule(node, node->out_distance, node->out_stride, out);
  const auto deal = [&](Team team) {
    if (granule.size > 1) return granule_chunks(n, granule, team);
    const int64_t rest = n % team.size;
    const bool share_rest = node->rank != 1 && (node->node_flags & parallel_transform) && rest >= 1 &&
                            rest <= team.size / 2 && (rest < n || gain_inside(node, n, sizeof(Real)));
    if (!share_rest) return ceil_chunks(n, team.size, team.rank);
    if (team.master()) done = n - rest;
    const int64_t each = n / team.size;
    return Range{team.rank * each, each};
  };
  OZR_ROAD("fft.real.batch");
  int32_t status =
      deal_to_team(node, threads_for(node, granule.most_threads(n)), work, deal, [&](Range r, void* buffer) {
        return T::serial(node, in + r.first * node->in_distance, out + r.first * node->out_distance, r.count, buffer);
      });
  for (; done < n && status == success; ++done)
    status = compute_one<T>(node, in + done * node->in_distance, out + done * node->out_distance, work);
  return status;
}

}  // namespace ozr::fft
