// A worker's steps on one supernode.
#include "solver/factor/factorization.h"

#include "core/solver/threaded.h"

namespace ozr::solver {

// A supernode goes from the matrix's values to a finished panel: it is loaded, takes the updates
// of its sources, is factored and then counted as progress. The ready flag set in factor is what
// the updates of other workers wait for, and the first failure turns the remaining steps into
// nothing. Work space is checked once, before any Worker exists, because each takes its share at
// rank times work_size.
template <class I, class T>
bool Factorization<I, T>::enough_work() {
  int64_t widest = 0, tallest = 0;
  for (int64_t k = 0; k < factor.supernode_count; ++k) {
    widest = std::max(widest, factor.width(k));
    tallest = std::max(tallest, factor.height(k));
  }
  // The widest and the tallest panel may be different ones, so this is enough for each of them.
  const int64_t needed = factor_work_size<T>(method(), widest, tallest);
  if (needed <= job_.work_size) return true;
  own_work_ = WorkArray<T>(job_.threads * needed);
  job_.work.values = own_work_.data();
  job_.work_size = needed;
  return static_cast<bool>(own_work_);
}

template <class I, class T>
void Factorization<I, T>::Worker::run(int64_t k) {
  const Panel<I, T> panel = shared_.factor.panel(k);
  load(k, panel);
  update(panel, job_.updates.entries(k));
  factor(k, panel);
  count(panel);
}

// Without a map the panel keeps what it holds.
template <class I, class T>
void Factorization<I, T>::Worker::load(int64_t k, const Panel<I, T>& panel) const {
  if (!shared_.failed() && job_.input.map.map_column_start)
    job_.input.load(shared_.factor, k, panel, job_.input_diagonal);
}

template <class I, class T>
void Factorization<I, T>::Worker::update(const Panel<I, T>& panel, Range entries) const {
  update(panel, entries, [&](int64_t source) { return shared_.factor.panel(source); });
}

template <class I, class T>
void Factorization<I, T>::Worker::factor(int64_t k, const Panel<I, T>& panel) {
  if (shared_.failed()) return;
  if (const int64_t column = factor_panel(job_.input.method, job_.pivoting, panel, work_, counts_)) {
    // Finds the block that holds the failing column, which counts from 1 within the panel. With
    // first = 6, blocks of 2 and column 3, the first block ends at 8, before 9, so place becomes
    // 1. The error is then that block's number in the old order.
    int64_t place = 0;
    while (panel.list.rows(place).end() < panel.first + column) ++place;
    shared_.fail(job_.input.new_to_old[panel.list.block(place)]);
    return;
  }
  if constexpr (!is_complex<T>)
    if (panel.inverse) invert_block(job_.input.method, panel, panel.inverse);
  // This must come before the flag: whoever sees the flag may read this supernode's part of x in
  // take_forward.
  if (job_.x) forward_block(sweep_, panel, x());
  // Pairs with the acquire in update, so a thread that reads 1 also sees the finished panel.
  std::atomic_ref(job_.ready[k]).store(1, std::memory_order_release);
  for (int64_t j = 0; job_.factor_diagonal && j < panel.width; ++j) {
    const T pivot = panel.l[j * (panel.height + 1)];
    // Cholesky keeps the root of a pivot: a 3 in the factor is written as 9.
    job_.factor_diagonal[panel.first + j] = job_.input.method.kind == Kind::cholesky ? pivot * pivot : pivot;
  }
}

template <class I, class T>
void Factorization<I, T>::Worker::count(const Panel<I, T>& panel) {
  if (shared_.failed()) return;
  shared_.add(Progress::work_of(panel));
  if (reports_) shared_.report();
}

// The tail is the last blocks of the source's list, from the first one that the target needs. Of
// these, the ones that start within the target's columns are taken. The count stops at the first
// block beyond them, so it needs rows in ascending order.
template <class I, class T>
void Factorization<I, T>::Worker::take_forward(const Panel<I, T>& source, int64_t tail,
                                               const Panel<I, T>& target) const {
  const int64_t first = source.list.count - tail;
  int64_t count = 0;
  while (count < tail && source.list.rows(first + count).first < target.first + target.width) ++count;
  forward_rows(sweep_, source, {first, count}, x(), x());
}

#define INSTANTIATE(I, T) template class Factorization<I, T>;
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
