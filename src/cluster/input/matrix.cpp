// One matrix on rank 0 from the pieces of all ranks. Disjoint pieces are just gathered. Where they overlap, the rows
// are cut anew, each rank sums all contributions to its part, one at a time, and the sums are gathered.
#include <numeric>

#include "cluster/input/ranges.h"
#include "common/road.h"
#include "common/work.h"
#include "core/cluster/distribution.h"
#include "ozr/spblas.h"

namespace ozr::cluster {
namespace {

// Every rank makes one and calls run() once. All take the same branches, because these rest on
// gathered ranges and agreed results. The arrays counts_ and starts_ are scratch space that one
// step after another refills.
template <class I, class R>
class Assembly {
 public:
  Assembly(const Comm& comm, const threaded::AssembleArguments<I, R>& a)
      : comm_(comm),
        a_(a),
        n_(*a.n),
        ranks_(comm.size()),
        size_(block_size(a.params)),
        reals_(reals_of_type(*a.type)),
        given_{own_rows(a.params), a.ia, a.ja, a.values},
        base_(a.params[OZR_SOLVER_ZERO_BASED] == 1 ? 0 : 1) {}

  int run() {
    if (!comm_.agree_on_success(ranges_ && parts_ && counts_ && starts_)) return OZR_SOLVER_NO_MEMORY;
    // Sends a range as two int64_t, its first row and its count.
    comm_.all_gather(&given_.rows.first, &ranges_[0].first, 2);
    std::copy_n(ranges_.data(), ranks_, parts_.data());
    // Sorted by first row to look for gaps, while ranges_ stays in the order of the ranks.
    std::sort(parts_.data(), parts_.data() + ranks_, [](Range x, Range y) { return x.first < y.first; });
    int64_t covered = 0, held = 0;
    for (int r = 0; r < ranks_; ++r) {
      // A start beyond what is covered so far leaves a gap: with ranges {0, 4} and {5, 5}, row 4
      // belongs to nobody. Overlaps are allowed.
      if (parts_[r].first < 0 || parts_[r].first > covered) return OZR_SOLVER_BAD_INPUT;
      covered = std::max(covered, parts_[r].end());
      held += parts_[r].count;
    }
    if (covered != n_) return OZR_SOLVER_BAD_INPUT;
    // With no gaps, a sum of exactly n_ means that no row is held twice.
    if (held == n_) {
      OZR_ROAD("cluster.assemble.gather");
      return gather(given_, ranges_.data(), base_);
    }

    // No range is longer than n_, so this sum is reached only if every rank holds all the rows.
    // Each part also needs at least one row, and add() works on single entries, not on blocks.
    const bool copies = held == n_ * ranks_ && n_ >= ranks_ && size_ == 1;
    if (copies) cut_by_fullest_copy();
    else cut_evenly();
    Owned sum;
    // Beside the sum a rank keeps the contribution of only one source at a time, which bounds the
    // memory.
    for (int source = 0; source < ranks_; ++source) {
      Owned term;
      if (!receive_from(source, term)) return OZR_SOLVER_NO_MEMORY;
      if (source == 0) sum = std::move(term);
      else if (!comm_.agree_on_success(copies ? add(sum, term) : merge(sum, term))) return OZR_SOLVER_NO_MEMORY;
    }
    // The sums count from 1 whatever the input did, hence the base of 1.
    return gather({mine(), sum.ia.data(), sum.ja.data(), sum.values.data()}, parts_.data(), 1);
  }

 private:
  struct Rows {
    Range rows;
    const I *ia, *ja;
    const R* values;

    // Entries of this piece that lie ahead of a row, which may be outside the piece. With rows 4
    // to 6 and ia = 1, 3, 6, 8, row 2 gives 0, row 5 gives 2 and row 99 gives 7.
    int64_t before(int64_t row) const {
      return rows.empty() ? 0 : ia[std::clamp<int64_t>(row - rows.first, 0, rows.count)] - ia[0];
    }
    int64_t entries() const { return before(rows.end()); }
  };
  // The rows of this rank's part, counted from 1.
  struct Owned {
    WorkArray<I> ia, ja;
    WorkArray<R> values;
    int64_t room = 0;
  };

  Range mine() const { return parts_[comm_.rank()]; }
  int64_t block() const { return size_ * size_ * reals_; }  // reals
  bool take(Owned& rows, int64_t entries) const {
    // The closing start is entries + 1, and it too must fit in the index type.
    if (entries >= std::numeric_limits<I>::max()) return false;
    rows = {WorkArray<I>(mine().count + 1), WorkArray<I>(entries), WorkArray<R>(entries * block()), entries};
    return rows.ia && rows.ja && rows.values;
  }
  // Changes the counts in place, so indices have to be sent before this and values after it.
  void entries_to_values() const {
    for (int r = 0; r < ranks_; ++r) {
      counts_[r] *= block();
      starts_[r] *= block();
    }
  }

  void cut_evenly() {
    OZR_ROAD("cluster.assemble.merge");
    for (int r = 0; r < ranks_; ++r) parts_[r] = last_takes_rest(n_, ranks_, r);
  }

  void cut_by_fullest_copy() {
    OZR_ROAD("cluster.assemble.sum");
    const int64_t entries = given_.entries();
    comm_.all_gather(&entries, counts_.data(), 1);
    for (int64_t r = 0, first = 0; r < ranks_; first = parts_[r++].end()) {
      const int64_t last_end = n_ - (ranks_ - 1 - r);  // leaves a row for each later rank
      // Takes at least one row, then goes on until the part has more than an even share. Rows with
      // 3, 3, 2 and 2 entries on two ranks give an end of 2, as 6 is the first sum above 10 / 2.
      int64_t end = r + 1 == ranks_ ? n_ : first + 1;
      while (end < last_end && given_.before(end) - given_.before(first) <= entries / ranks_) ++end;
      parts_[r] = {first, end - first};
    }
    // Each rank has cut by its own copy; the cut by the copy with the most entries holds for all.
    // If several are equally full, the first is taken, so all ranks name the same sender.
    comm_.broadcast(&parts_[0].first, 2 * ranks_,
                    std::max_element(counts_.data(), counts_.data() + ranks_) - counts_.data());
  }

  // What the source holds of this rank's part.
  bool receive_from(int source, Owned& term) {
    // Every rank fills this from its own piece, but only what the source found survives the
    // broadcast.
    for (int r = 0; r < ranks_; ++r) counts_[r] = given_.before(parts_[r].end()) - given_.before(parts_[r].first);
    comm_.broadcast(counts_.data(), ranks_, source);
    const int64_t entries = counts_[comm_.rank()];
    if (!comm_.agree_on_success(take(term, entries))) return false;
    std::exclusive_scan(counts_.data(), counts_.data() + ranks_, starts_.data(), int64_t{0});
    comm_.scatter(given_.ja, counts_.data(), starts_.data(), term.ja.data(), entries, source);
    entries_to_values();
    comm_.scatter(given_.values, counts_.data(), starts_.data(), term.values.data(), entries * block(), source);
    for (int64_t p = 0; p < entries; ++p) term.ja[p] += 1 - base_;

    // From here the counts are of rows, for the scatter of the row starts.
    for (int r = 0; r < ranks_; ++r) {
      const Range rows = overlap(ranges_[source], parts_[r]);
      counts_[r] = rows.count;
      starts_[r] = rows.empty() ? 0 : rows.first - ranges_[source].first;
    }
    const Range rows = overlap(ranges_[source], mine());
    I* const first = term.ia.data() + (rows.empty() ? 0 : rows.first - mine().first);
    comm_.scatter(given_.ia, counts_.data(), starts_.data(), first, rows.count, source);
    // Backwards, since first[0] is needed until the end: 7, 9, 12 become 1, 3, 6.
    for (int64_t i = rows.count - 1; i >= 0; --i) first[i] += 1 - first[0];
    // Rows that the source doesn't have become empty. If it has rows 1 and 2 of five, with 2
    // entries and 1, the starts are 1, 1, 3, 4, 4, 4.
    std::fill(term.ia.data(), first, 1);
    std::fill(first + rows.count, term.ia.data() + mine().count + 1, entries + 1);
    return true;
  }

  bool take_for_sum(Owned& result, const Owned& x, const Owned& y) const {
    // Each closing start is one above its number of entries, hence the 2. The sum is an upper
    // bound, as entries at the same place become one.
    return take(result, int64_t{x.ia[mine().count]} + y.ia[mine().count] - 2);
  }

  bool add(Owned& sum, const Owned& term) const {
    Owned result;
    if (!take_for_sum(result, sum, term)) return false;
    const I zero = 0, rows = mine().count, room = result.room;
    I info = 0;
    const auto add = [&]<class T>(T one) {
      // Complex values are stored as pairs of reals, which may be read as std::complex.
      const auto values = [](const Owned& x) { return reinterpret_cast<T*>(x.values.data()); };
      entry::csradd("N", &zero, &zero, &rows, a_.n, values(sum), sum.ja.data(), sum.ia.data(), &one, values(term),
                    term.ja.data(), term.ia.data(), values(result), result.ja.data(), result.ia.data(), &room, &info);
    };
    reals_ == 2 ? add(std::complex<R>(1)) : add(R(1));
    sum = std::move(result);
    return info == 0;
  }

  // The same for blocks; rows come out sorted.
  bool merge(Owned& sum, const Owned& term) const {
    Owned result;
    const bool taken = take_for_sum(result, sum, term);
    // Room for the longest possible row. It holds pointers to the blocks, so sorting doesn't move
    // the values.
    const WorkArray<std::pair<I, const R*>> row(result.room);
    if (!taken || !row) return false;
    int64_t count = 0;
    for (int64_t i = 0; i < mine().count; ++i) {
      result.ia[i] = count + 1;
      auto* end = row.data();
      for (const Owned* x : {&std::as_const(sum), &term})
        for (int64_t p = x->ia[i] - 1; p < x->ia[i + 1] - 1; ++p) *end++ = {x->ja[p], &x->values[p * block()]};
      std::sort(row.data(), end, [](const auto& x, const auto& y) { return x.first < y.first; });
      for (const auto* entry = row.data(); entry != end; ++entry) {
        // A new column opens a zeroed block, and a repeated one adds to the last: columns 2, 5 and
        // 5, 7 come out as 2, 5, 7.
        if (entry == row.data() || entry->first != entry[-1].first) {
          result.ja[count] = entry->first;
          std::fill_n(&result.values[count++ * block()], block(), R(0));
        }
        for (int64_t k = 0; k < block(); ++k) result.values[(count - 1) * block() + k] += entry->second[k];
      }
    }
    result.ia[mine().count] = count + 1;
    // Only at the end, as the row list points into the old sum.
    sum = std::move(result);
    return true;
  }

  // The ranges tile the rows, in any order of the ranks.
  int gather(const Rows& piece, const Range* ranges, int64_t base) {
    const int64_t entries = piece.entries();
    comm_.all_gather(&entries, counts_.data(), 1);
    const int64_t total = std::accumulate(counts_.data(), counts_.data() + ranks_, int64_t{0});
    // The closing start total + 1 has to fit in the index type.
    if (total >= std::numeric_limits<I>::max()) return OZR_SOLVER_NO_MEMORY;
    // Is 1 on rank 0 and 0 elsewhere, so the others ask for no room for the result.
    const int64_t here = comm_.root();
    Result<I> ia = take_result<I>(here * (n_ + 1)), ja = take_result<I>(here * total);
    Result<R> values = take_result<R>(here * total * block());
    const WorkArray<int64_t> lengths(ranks_), firsts(ranks_);
    if (!comm_.agree_on_success(ia && ja && values && lengths && firsts)) return OZR_SOLVER_NO_MEMORY;

    for (int r = 0; r < ranks_; ++r) {
      lengths[r] = ranges[r].count;
      firsts[r] = ranges[r].first;
      starts_[r] = 0;
      // A rank's entries come behind those of all ranges that begin earlier: ranges {5, 5} and {0,
      // 5} with 7 and 4 entries start at 4 and 0.
      for (int other = 0; other < ranks_; ++other)
        starts_[r] += ranges[other].first < ranges[r].first ? counts_[other] : 0;
    }
    comm_.gather(piece.ia, piece.rows.count, ia.get(), lengths.data(), firsts.data());
    // Each piece has starts of its own, which are shifted to its place: with base 0 and 4 entries
    // ahead, 0 and 2 become 5 and 7.
    for (int r = 0; here && r < ranks_; ++r)
      for (int64_t i = ranges[r].first; i < ranges[r].end(); ++i) ia[i] += starts_[r] + 1 - base;
    comm_.gather(piece.ja, entries, ja.get(), counts_.data(), starts_.data());
    // Only after the indices have been gathered with the counts in entries.
    entries_to_values();
    comm_.gather(piece.values, entries * block(), values.get(), counts_.data(), starts_.data());
    if (!here) return OZR_SOLVER_SUCCESS;

    // The pieces are gathered without their closing starts, so the last one is set here.
    ia[n_] = total + 1;
    for (int64_t p = 0; p < total; ++p) {
      ja[p] += 1 - base;
      // Transposes each block in place if the caller counts from zero. This goes by base_, not
      // base: merged sums count from 1 by now, but their blocks still have the caller's layout.
      for (int64_t i = 1; base_ == 0 && i < size_; ++i)
        for (int64_t j = 0; j < i; ++j) {
          R* const left = &values[p * block() + (i * size_ + j) * reals_];
          std::swap_ranges(left, left + reals_, &values[p * block() + (j * size_ + i) * reals_]);
        }
    }
    *a_.whole_ia = ia.release();
    *a_.whole_ja = ja.release();
    *a_.whole_values = values.release();
    return OZR_SOLVER_SUCCESS;
  }

  const Comm& comm_;
  const threaded::AssembleArguments<I, R>& a_;
  const int64_t n_, ranks_, size_, reals_;
  const Rows given_;
  const int64_t base_;
  // These take their length from ranks_, which therefore has to be declared before them.
  const WorkArray<Range> ranges_{ranks_}, parts_{ranks_};  // as given, and as cut anew
  const WorkArray<int64_t> counts_{ranks_}, starts_{ranks_};
};

template <class I, class R>
void assemble(const threaded::AssembleArguments<I, R>& a) {
  const std::optional<Comm> comm = Comm::of_caller(a.comm);
  *a.error = comm ? Assembly<I, R>(*comm, a).run() : OZR_CLUSTER_NO_MPI;
}

}  // namespace

using threaded::AssembleArguments;
#define EXPORT_ONE(result, name, body, ...) OZR_EXPORT_DRIVER(result, name, cluster::body, __VA_ARGS__)
#define EXPORT(b, I, R) OZR_CQBX_MATRIX_DRIVERS(EXPORT_ONE, b, I, R)
OZR_FOR_SOLVER(EXPORT)

}  // namespace ozr::cluster
