// Brings something that each entry of B has, its column or its value, from the even ranges to the ranks that hold the
// rows. Both sides know who sends what in which order, so no index travels.
#pragma once

#include "core/cluster/record/rank_record.h"

namespace ozr::cluster::record {

template <class I, class V>
class HeldRows {
 public:
  explicit HeldRows(solver::SolverData<I>& data)
      : data_(data),
        comm_(data.on_rank->comm),
        pattern_(data.on_rank->pattern),
        full_ptr_(data.on_rank->full_ptr.data()),
        own_(rows_of_rank(data, comm_.rank())) {}

  // `stored` goes by the rank's `ja`. mirrored(row, entry) is what an entry off the diagonal of a symmetric matrix
  // gives to its image. Collective; false on all ranks without memory.
  template <class Mirrored>
  bool bring(const V* stored, Mirrored mirrored, V* held) {
    if (!take_on_all(data_, table_, 4 * comm_.size())) return false;
    if (data_.method().has_u()) return deal(stored, held);
    solver::Array<V> whole;
    return complete(stored, mirrored, whole) && deal(whole.data(), held);
  }

  int64_t size() const { return size_of(leaf_panels(data_, comm_.rank())) + size_of(shared_panels(data_)); }

 private:
  int64_t length(int64_t row) const { return full_ptr_[row + 1] - full_ptr_[row]; }
  int64_t start(int64_t own_row) const { return full_ptr_[own_row] - full_ptr_[own_.first]; }
  int64_t size_of(Range panels) const {
    int64_t size = 0;
    for (const I row : rows_of_panels(data_, panels)) size += length(row);
    return size;
  }
  int owner(int64_t row) const { return ((row + 1) * comm_.size() - 1) / data_.order; }

  // For each rank.
  int64_t* sent() const { return table_.data(); }
  int64_t* sent_start() const { return table_.data() + comm_.size(); }
  int64_t* received() const { return table_.data() + 2 * comm_.size(); }
  int64_t* received_start() const { return table_.data() + 3 * comm_.size(); }

  // From `sent` and the pieces one behind the other.
  bool exchange(const solver::Array<V>& outgoing, solver::Array<V>& incoming) {
    const int ranks = comm_.size();
    comm_.all_to_all(sent(), received(), 1);
    std::exclusive_scan(sent(), sent() + ranks, sent_start(), int64_t{0});
    std::exclusive_scan(received(), received() + ranks, received_start(), int64_t{0});
    if (!take_on_all(data_, incoming, received_start()[ranks - 1] + received()[ranks - 1])) return false;
    comm_.all_to_all(outgoing.data(), sent(), sent_start(), incoming.data(), received(), received_start());
    return true;
  }

  // The own rows with both triangles, ascending: the images from each rank in turn, then what is stored.
  template <class Mirrored>
  bool complete(const V* stored, Mirrored mirrored, solver::Array<V>& whole) {
    const I *const ia = pattern_.ia.data(), *const column_start = pattern_.at_ptr.data();
    solver::Array<V> transposed, images;
    solver::Array<I> next;
    if (!take_on_all(data_, next, data_.order, transposed, ia[own_.count], whole, start(own_.end()))) return false;
    std::copy_n(column_start, data_.order, next.data());
    for (int64_t i = 0; i < own_.count; ++i)
      for (int64_t e = ia[i]; e < ia[i + 1]; ++e) transposed[next[pattern_.ja[e]]++] = mirrored(own_.first + i, e);
    for (int rank = 0; rank < comm_.size(); ++rank)
      sent()[rank] = column_start[rows_of_rank(data_, rank).end()] - column_start[rows_of_rank(data_, rank).first];
    if (!exchange(transposed, images)) return false;

    V* to = whole.data();
    for (int64_t i = 0, row = own_.first; i < own_.count; ++i, ++row) {
      for (int rank = 0; rank <= comm_.rank(); ++rank) {
        const bool self = rank == comm_.rank();  // then the last one is the diagonal entry
        const int64_t count =
            self ? column_start[row + 1] - column_start[row] : pattern_.row_block_work[rank * own_.count + i];
        to = std::copy_n(images.data() + received_start()[rank], count - self, to);
        received_start()[rank] += count;
      }
      to = std::copy(stored + ia[i], stored + ia[i + 1], to);
    }
    return true;
  }

  // The shared rows go to rank 0, and from there to all.
  template <class Visit>
  void for_rows_sent_to(int rank, Visit visit) const {
    for (const Range panels : {leaf_panels(data_, rank), rank == 0 ? shared_panels(data_) : Range{}})
      for (const I row : rows_of_panels(data_, panels)) visit(row);
  }

  bool deal(const V* whole, V* held) {
    const int ranks = comm_.size();
    std::fill_n(sent(), ranks, 0);
    for (int rank = 0; rank < ranks; ++rank)
      for_rows_sent_to(rank, [&](I row) { sent()[rank] += own_.has(row) ? length(row) : 0; });
    solver::Array<V> outgoing, incoming;
    if (!take_on_all(data_, outgoing, std::reduce(sent(), sent() + ranks))) return false;
    V* to = outgoing.data();
    for (int rank = 0; rank < ranks; ++rank)
      for_rows_sent_to(rank, [&](I row) {
        if (own_.has(row)) to = std::copy_n(whole + start(row), length(row), to);
      });
    if (!exchange(outgoing, incoming)) return false;

    to = held;
    for_rows_sent_to(comm_.rank(), [&](I row) {
      to = std::copy_n(incoming.data() + received_start()[owner(row)], length(row), to);
      received_start()[owner(row)] += length(row);
    });
    comm_.broadcast(held + size_of(leaf_panels(data_, comm_.rank())), size_of(shared_panels(data_)));
    return true;
  }

  solver::SolverData<I>& data_;
  const Comm& comm_;
  const solver::PatternData<I>& pattern_;
  const I* const full_ptr_;
  const Range own_;
  solver::Array<int64_t> table_;
};

}  // namespace ozr::cluster::record
