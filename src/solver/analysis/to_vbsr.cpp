// Copies a matrix into dense blocks of varying size. Rows are compared by the pattern of A + A^T.
#include <limits>

#include "core/solver/threaded/analysis.h"
#include "solver/analysis/lists.h"

namespace ozr::solver {
namespace {

using threaded::VbsrArguments;

// The caller's array, or a new one that becomes the caller's only if all goes well.
template <class T>
class Result {
 public:
  explicit Result(T** slot) : slot_(slot), data_(*slot) {}
  Result(const Result&) = delete;
  ~Result() {
    // The two differ only while a new array has not been handed over; an array that the caller
    // brought is not freed here.
    if (data_ != *slot_) ozr_serv_free(data_);
  }

  // An array from the caller is taken as it is, whatever the count, so it must already be long
  // enough. A new one gets room for at least one element.
  [[nodiscard]] bool take(int64_t count) {
    if (!data_) data_ = static_cast<T*>(ozr_serv_malloc(std::max<int64_t>(count, 1) * sizeof(T), 128));
    return data_ != nullptr;
  }
  void hand_over() { *slot_ = data_; }
  T& operator[](int64_t i) const { return data_[i]; }
  T* data() const { return data_; }

 private:
  T** const slot_;
  T* data_;
};

template <class I, class R>
class Conversion {
 public:
  explicit Conversion(const VbsrArguments<I, R>& arguments) : a_(arguments) {}

  // Each step sizes the next: the blocks of rows give the block starts, and these give the lengths
  // of columns and values. The counts and the caller's pointers are set after the last step that
  // can fail, so an early return leaves them as they were.
  void run() {
    if (!find_blocks() || !count_blocks() || !columns_.take(starts_[count_] - 1) ||
        !values_.take(value_starts_[count_] * a_.value_words))
      return;
    on_block_rows([&](I b, int64_t* offsets) { fill(b, offsets); });
    *a_.block_count = count_;
    *a_.value_count = value_starts_[count_];
    *a_.max_block_size = 1;
    for (I b = 0; b < count_; ++b) *a_.max_block_size = std::max<I>(*a_.max_block_size, height(b));
    for (Result<I>* result : {&first_, &starts_, &columns_}) result->hand_over();
    values_.hand_over();
  }

 private:
  int64_t height(I b) const { return first_[b + 1] - first_[b]; }

  bool make_full_pattern(OwnedGraph<I>& full) {
    Array<I> starts, entries, filled;
    if (!starts.take(ledger_, n_ + 1) || !entries.take(ledger_, rows_.size()) || !filled.take(ledger_, n_))
      return false;
    transpose(rows_, starts.data(), entries.data(), filled.data(), threads_);
    return unite(ledger_, rows_, {n_, starts.data(), entries.data(), 1}, Loops::kept, threads_, full);
  }

  bool find_blocks() {
    OwnedGraph<I> sum;
    if (!make_full_pattern(sum) || !block_of_.take(ledger_, n_)) return false;
    const Graph<I> full{n_, sum.starts.data(), sum.entries.data(), 1};
    // The share of a row that may differ, rounded in R as the matrix values are: 80 percent gives
    // about 0.2.
    const double tolerance = R{1} - static_cast<R>(static_cast<R>(a_.similarity_percent) * 0.01);
    count_ = label_rows(n_, threads_, block_of_.data(), [&](int64_t row) {
      const double above = full[row - 1].size(), here = full[row].size();
      // Both shares are taken of the upper row, and an empty row joins nothing. With a tolerance
      // of 0.2, rows of 10 and 9 entries join if 9 are shared (0.1 and 0.1), but not if 7 are
      // (0.3).
      return above * here > 0 && std::abs(above - here) / above <= tolerance &&
             (above - shared_entries(full[row - 1], full[row])) / above <= tolerance;
    });
    if (!first_.take(count_ + 1)) return false;
    first_[count_] = n_ + 1;
    // Downwards, so that the lowest row of each block is the one that stays. Rows count from 1
    // here, while the numbers in block_of_ count from 0.
    for (int64_t row = n_ - 1; row >= 0; --row) first_[block_of_[row]] = row + 1;
    return true;
  }

  // body(block row, a word for each block column, negative at first).
  template <class Body>
  void on_block_rows(Body&& body) {
    run_team(threads_, [&](Team team) {
      int64_t* const words = words_.data() + int64_t{team.rank} * count_;
      // -1 lies below every block row and every offset, so both users of the words see each column
      // as not yet met.
      std::fill_n(words, count_, -1);
      const Range mine = block_split(count_, team.size, team.rank);
      for (I b = mine.first; b < mine.end(); ++b) body(b, words);
    });
  }
  // The block columns of all entries of a block row.
  template <class Visit>
  void for_each_entry(I b, Visit&& visit) const {
    // The rows of a block are neighbours, so their entries form one run, from the start of its
    // first row to the start of the next block's first row.
    for (I k = a_.row_start[first_[b] - 1]; k < a_.row_start[first_[b + 1] - 1]; ++k)
      visit(block_of_[a_.col_index[k - 1] - 1]);
  }

  bool count_blocks() {
    if (!starts_.take(count_ + 1) || !value_starts_.take(ledger_, count_ + 1, 0) ||
        !words_.take(ledger_, threads_ * count_))
      return false;
    starts_[0] = 1;
    on_block_rows([&](I b, int64_t* seen) {
      // Set here because the array may be the caller's, with old contents. Block row b writes only
      // to b + 1, so threads do not meet.
      starts_[b + 1] = 0;
      for_each_entry(b, [&](I d) {
        // The word holds the last block row that met column d. A second entry in the same block is
        // thus passed over, and nothing needs clearing between block rows.
        if (std::exchange(seen[d], b) == b) return;
        ++starts_[b + 1];
        value_starts_[b + 1] += height(b) * height(d);
      });
    });
    // Turns counts into starts: 2 and 1 blocks after the leading 1 give 1, 3, 4.
    std::partial_sum(starts_.data(), starts_.data() + count_ + 1, starts_.data());
    std::partial_sum(value_starts_.begin(), value_starts_.end(), value_starts_.begin());
    // Ends the conversion if the number of values does not fit the index type.
    return value_starts_[count_] <= std::numeric_limits<I>::max();
  }

  // An offset below the start of this block row is left from an earlier one.
  void fill(I b, int64_t* offsets) const {
    const int64_t words = a_.value_words, h = height(b), start = value_starts_[b];
    I *const list = columns_.data() + (starts_[b] - 1), *end = list;
    for_each_entry(b, [&](I d) {
      // Setting the offset to start marks the column as listed, since later entries no longer find
      // it below start. This needs each thread to take its block rows in ascending order.
      if (std::exchange(offsets[d], start) < start) *end++ = d + 1;
    });
    // Must come before the offsets are dealt out, as the blocks lie in memory in the order of this
    // list.
    std::sort(list, end);
    int64_t next = start;
    for (const I d : std::span(list, end)) offsets[d - 1] = std::exchange(next, next + h * height(d - 1));
    // A block also has places for which the matrix has no entry, and the memory may hold anything.
    std::fill(values_.data() + start * words, values_.data() + next * words, R{0});
    for (I row = first_[b]; row < first_[b + 1]; ++row)
      for (int64_t k = a_.row_start[row - 1] - 1; k < a_.row_start[row] - 1; ++k) {
        const I column = a_.col_index[k], d = block_of_[column - 1];
        // Blocks are stored by columns: with h = 2, the second row of the second column is at 1 *
        // 2 + 1 = 3 from the block's offset. If an entry is repeated, the last one stays.
        const int64_t place = offsets[d] + (column - first_[d]) * h + (row - first_[b]);
        std::copy_n(a_.values + k * words, words, values_.data() + place * words);
      }
  }

  const VbsrArguments<I, R>& a_;
  const int64_t n_ = *a_.n;
  const Graph<I> rows_{n_, a_.row_start, a_.col_index, 1};
  // At least three rows a thread: 10 rows get at most 3 threads, and fewer than 6 get one.
  const int64_t threads_ = std::clamp<int64_t>(n_ / 3, 1, allowed_threads());
  Ledger ledger_;
  I count_ = 0;
  Array<I> block_of_;
  Array<int64_t> value_starts_, words_;
  Result<I> first_{a_.block_first}, starts_{a_.block_row_start}, columns_{a_.block_col_index};
  Result<R> values_{a_.block_values};
};

template <class I, class R>
void convert(const VbsrArguments<I, R>& arguments) {
  Conversion<I, R>(arguments).run();
}

}  // namespace

#define EXPORT(b, I, R) \
  OZR_EXPORT_DRIVER(void, ozr_qbx_##b##convert_to_vbsr, convert, VbsrArguments, OZR_QBX_TO_VBSR, I, R)
OZR_FOR_SOLVER(EXPORT)

}  // namespace ozr::solver
