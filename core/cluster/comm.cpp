// The operations of a communicator: copies for one process, and pieces for what MPI can't count.
#include "core/cluster/comm.h"

#include <algorithm>
#include <atomic>
#include <cstring>

#include "ozr/solver.h"
#include "platform/modules.h"

namespace ozr::cluster {
namespace {

// Messages of one sender with equal tags are told apart by their order alone, so a send() with
// this tag could be taken for a piece of a collective.
constexpr int collective_tag = 32000;     // of the collectives that are made of single messages
// Divided by the element size in reduce(): 65536 elements of complex16, or 131072 of real8.
constexpr int64_t longest_sum = 1 << 20;  // bytes

const MpiModule* loaded_module() {
  static constinit std::atomic<const MpiModule*> table{nullptr};  // with a guard, a child could wait for its parent
  // A failed load isn't remembered, so the next call tries again. Threads that get here together
  // may both load, and each stores what the module's function returns.
  if (const MpiModule* const loaded = table) return loaded;
  void* const module = platform::load_module("libozr_mpi.so", reinterpret_cast<const void*>(loaded_module));
  void* const symbol = module ? platform::module_symbol(module, "ozr_mpi_module") : nullptr;
  if (symbol) table = reinterpret_cast<decltype(&ozr_mpi_module)>(symbol)();
  return table;
}

void copy(Buffer from, Buffer to, int64_t count) {
  // Without elements the pointers may be null, and memmove lets the two arrays overlap.
  if (count > 0 && from.data != to.data) std::memmove(to.data, from.data, count * from.element_bytes());
}

}  // namespace

Comm::Comm(const MpiModule* module, int32_t handle)
    : module_(module), handle_(handle), rank_(module->rank(handle)), size_(module->size(handle)) {}

std::optional<Comm> Comm::of_caller(const int32_t* comm) {
  if (!comm) return Comm();
  const MpiModule* const module = loaded_module();
  return module && module->usable(*comm) ? std::optional(Comm(module, *comm)) : std::nullopt;
}

Comm Comm::of_number(int64_t number) {
  const int32_t handle = static_cast<int32_t>(number - 1);
  // Number 5 is handle 4. For 0 and -1 the handle computed above goes unused, and a communicator
  // that can't be used becomes this process alone.
  return number == one_process || number == 0 ? Comm() : of_caller(&handle).value_or(Comm());
}

// Collective over the old communicator. The part starts with the default longest_message, even if
// this one was lowered.
OwnedComm Comm::split(int colour, int key) const {
  const int32_t part = module_ ? module_->split(handle_, colour, key) : 0;
  return OwnedComm(module_ && module_->usable(part) ? Comm(module_, part) : Comm());
}
// One colour and equal keys keep all ranks in their old order, so each has the same number in
// both.
OwnedComm Comm::duplicate() const { return split(0); }

void Comm::release() {
  if (module_) module_->free(handle_);
}

// Packs rank and status into one number, of which the least wins. Status -1 on rank 2 gives
// 12884901887 and status 5 on rank 3 gives 12884901893, so all return -1. Success is the largest
// number and loses to any failure.
int Comm::agree(int status) const {
  // The failure is asked for, and so taken, even if the status is already set; otherwise it would
  // turn up in a later question.
  if (module_ && module_->take_failure() && !status) status = OZR_SOLVER_NO_MEMORY;
  // The cast to unsigned keeps the sign of a negative status out of the upper half, where the rank
  // is.
  const int64_t mine = status ? int64_t{rank_} << 32 | static_cast<uint32_t>(status) : INT64_MAX;
  const int64_t first = all_reduce(mine, Reduction::least);
  return first == INT64_MAX ? 0 : static_cast<int32_t>(first);
}

void Comm::barrier() const {
  if (size_ > 1) module_->barrier(handle_);
}

void Comm::broadcast(Buffer data, int64_t count, int root) const {
  // All ranks must pass the same count and have the same longest_message, or they would make
  // different numbers of calls.
  for (int64_t done = 0; size_ > 1 && done < count; done += longest_message)
    module_->broadcast((data + done).data, std::min(longest_message, count - done), data.type, root, handle_);
}

void Comm::reduce(Buffer from, Buffer to, int64_t count, int root, Reduction how) const {
  if (size_ == 1) return copy(from, to, count);
  // With `nobody` as root all ranks receive. Elsewhere `to` may be null, so no offset is added to
  // it.
  const bool receives = root == nobody || root == rank_;
  const int64_t longest = std::min(longest_message, longest_sum / from.element_bytes());
  for (int64_t done = 0; done < count; done += longest)
    module_->reduce((from + done).data, receives ? (to + done).data : nullptr, std::min(longest, count - done),
                    from.type, how, root, handle_);
}

void Comm::exchange(Buffer from, int64_t sent, int destination, Buffer to, int64_t received, int source,
                    int tag) const {
  // A message to oneself needs no module, which one process may not have.
  if (destination == rank_ && source == rank_) return copy(from, to, sent);
  // Both directions advance together, and one that is finished becomes null with `nobody`. With
  // pieces of 4, sending 10 and receiving 3 goes as 4, 4, 2 out and 3, 0, 0 in. The partner must
  // cut its pieces alike.
  for (int64_t done = 0; done < std::max(sent, received); done += longest_message) {
    const int64_t out = std::clamp<int64_t>(sent - done, 0, longest_message),
                  in = std::clamp<int64_t>(received - done, 0, longest_message);
    module_->exchange(out ? (from + done).data : nullptr, out, out ? destination : nobody,
                      in ? (to + done).data : nullptr, in, in ? source : nobody, from.type, tag, handle_);
  }
}

void Comm::send(Buffer data, int64_t count, int destination, int tag) const {
  exchange(data, count, destination, data, 0, nobody, tag);
}
void Comm::receive(Buffer data, int64_t count, int source, int tag) const {
  exchange(data, 0, nobody, data, count, source, tag);
}

// body(destination, source), so that all pairs of ranks meet and none waits in a circle.
template <class Body>
void Comm::for_each_shift(Body body) const {
  // Of 4 ranks, rank 1 first meets itself, then sends to 2, 3, 0 while it receives from 0, 3, 2.
  for (int shift = 0; shift < size_; ++shift) body((rank_ + shift) % size_, (rank_ + size_ - shift) % size_);
}

void Comm::all_gather(Buffer from, Buffer to, int64_t count) const {
  // MPI forbids overlapping buffers, so a rank whose part is already in place goes through single
  // messages, where the copy to itself does nothing. All ranks must make the same choice, as the
  // two ways don't meet.
  if (size_ > 1 && count <= longest_message && from.data != (to + rank_ * count).data)
    return module_->all_gather(from.data, to.data, count, from.type, handle_);
  for_each_shift(
      [&](int next, int last) { exchange(from, count, next, to + last * count, count, last, collective_tag); });
}

void Comm::all_to_all(Buffer from, Buffer to, int64_t count) const {
  if (size_ > 1 && count <= longest_message) return module_->all_to_all(from.data, to.data, count, from.type, handle_);
  for_each_shift([&](int next, int last) {
    exchange(from + next * count, count, next, to + last * count, count, last, collective_tag);
  });
}

void Comm::all_to_all(Buffer from, PerRank sent, PerRank sent_starts, Buffer to, PerRank received,
                      PerRank received_starts) const {
  // What one rank sends to another must equal what that one expects from it; a pair with 0 on both
  // sides exchanges nothing.
  for_each_shift([&](int next, int last) {
    exchange(from + sent_starts[next], sent[next], next, to + received_starts[last], received[last], last,
             collective_tag);
  });
}

void Comm::gather(Buffer from, int64_t count, Buffer to, PerRank counts, PerRank starts, int root) const {
  if (rank_ != root) return send(from, count, root, collective_tag);
  // Equal pointers mean that the root's part already lies at its start.
  if (from.data != to.data) copy(from, to + starts[root], count);
  for (int r = 0; r < size_; ++r)
    if (r != root) receive(to + starts[r], counts[r], r, collective_tag);
}

void Comm::scatter(Buffer from, PerRank counts, PerRank starts, Buffer to, int64_t count, int root) const {
  if (rank_ != root) return receive(to, count, root, collective_tag);
  for (int r = 0; r < size_; ++r)
    if (r != root) send(from + starts[r], counts[r], r, collective_tag);
  // Copied after the sends, so that a `to` within `from` can't overwrite parts that are still to
  // go out.
  if (from.data != to.data) copy(from + starts[root], to, std::min(count, counts[root]));
}

// Whoever has the data passes them on, to twice as many ranks each time.
void Neighbours::broadcast(Buffer data, int64_t count, int root, int tag) const {
  // Places count from the root. Of 6 ranks with root 4, rank 1 has place 3: it sits out the first
  // round, receives from place 1, which is rank 5, in the second, and has nobody left to serve in
  // the third.
  const int place = (rank() + size() - root) % size();
  for (int reached = 1; reached < size(); reached *= 2) {
    if (place >= 2 * reached) continue;
    if (place >= reached) receive(data, count, (place - reached + root) % size(), tag);
    else if (place + reached < size()) send(data, count, (place + reached + root) % size(), tag);
  }
}

}  // namespace ozr::cluster
