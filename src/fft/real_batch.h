// The road of a batch of real transforms, the same in both directions: whole transforms for every thread, and the
// few that would keep some threads longer are shared out inside.
#pragma once

#include "core/fft/kernels.h"
#include "fft/passes.h"

namespace ozr::fft {

// Whether transforms can run inside the data: a real line and its spectrum begin at the same place everywhere.
// `real` and `spectrum` are the members that hold the strides of the two sides.
inline bool lines_coincide(const dft_node* node, int64_t dft_node::*real, int64_t dft_node::*spectrum) {
  if (node->*real != 1 || node->*spectrum != 1) return false;
  for (const dft_node* d = node->child; d; d = d->child)
    if (d->*real != 2 * d->*spectrum) return false;
  return true;
}

// T gives serial(node, in, out, count, work), par(node, in, out, work) for one transform over threads, and for
// transforms in place suits(node) for a batch that can be cut.
template <class T, class In, class Out>
int32_t compute_batch(dft_node* node, const In* in, Out* out, void* work) {
  if (!in || !out) return no_data;
  const int64_t n = node->howmany;
  if (n == 1) return T::par(node, in, out, work);
  if (T::same_place && (static_cast<const void*>(in) != out || !T::batch_coincides(node)))
    return T::serial(node, in, out, n, work);

  int64_t done = n;
  const auto deal = [&](Team team) {
    const int64_t rest = n % team.size;
    const bool share_rest =
        node->rank != 1 && (node->node_flags & parallel_transform) && rest >= 1 && rest <= team.size / 2;
    if (!share_rest) return ceil_chunks(n, team.size, team.rank);
    if (team.master()) done = n - rest;
    const int64_t each = n / team.size;
    return Range{team.rank * each, each};
  };
  OZR_ROAD("fft.real.batch");
  int32_t status = deal_to_team(node, threads_for(node, n), work, deal, [&](Range r, void* buffer) {
    return T::serial(node, in + r.first * node->in_distance, out + r.first * node->out_distance, r.count, buffer);
  });
  for (; done < n && status == success; ++done)
    status = T::par(node, in + done * node->in_distance, out + done * node->out_distance, work);
  return status;
}

}  // namespace ozr::fft
