// The factorization out of core. A chunk is the longest run of supernodes that leaves room for a window. First the
// earlier supernodes that update it pass through the window, by their last rows; then it is factored as in core, and
// written as it is finished. The first chunk has no sources, and takes the whole buffer: a factor that fits is never
// read back. Updates come in ascending order, so the result depends neither on the threads nor on the memory.
#include "solver/factor/by_chunks.h"

#include <numeric>

#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

template <class I, class T>
class ByChunks {
  using Worker = typename Factorization<I, T>::Worker;

 public:
  // `order` as for factor_by_list, or null.
  ByChunks(Factorization<I, T>& job, const I* order, const SchurOption<I, T>& schur, const PanelStore<I, T>& store,
           Room<T> buffer, int64_t buffer_size)
      : job_(job), order_(order), schur_(schur), store_(store), buffer_(buffer), buffer_size_(buffer_size) {}

  void run(int64_t threads) {
    if (!places_in_order_ || !members_ || !tails_ || !places_ || !targets_ || !window_ || !pieces_) {
      job_.fail(OZR_SOLVER_NO_MEMORY);
      return;
    }
    if (buffer_size_ < largest_) return fail(FileFault::buffer_too_small);
    for (int64_t place = 0; order_ && place < count_; ++place) places_in_order_[std::abs(order_[place]) - 1] = place;
    // After a failure the steps do nothing, but all threads still come to every barrier.
    run_team(threads, [&](Team team) {
      Worker worker(job_, team.rank);
      pass(team, worker, {.targets = {0, count_}, .sources = {0, schur_.first}});
      const Range marked{schur_.first, count_ - schur_.first};
      if (schur_.factored) pass(team, worker, {.targets = marked, .sources = marked, .resumed = true});
    });
  }

  FileFault fault() const { return fault_; }

 private:
  struct Pass {
    Range targets, sources;
    bool resumed = false;  // the panels have their values from the first pass
  };
  // Neighbouring panels are moved together, and written by whoever finishes the last of them.
  struct Piece {
    I first;       // for each supernode
    I end, to_do;  // for the first of a piece
  };
  static constexpr int64_t piece_size = (1 << 19) / sizeof(T);

  void pass(Team team, Worker& worker, const Pass& pass) {
    for (Range chunk{pass.targets.first, 0}; chunk.end() < pass.targets.end();) {
      chunk = chunk_from(chunk.end());
      alone(team, [&] { begin_chunk(pass, chunk, team.size); });
      if (pass.resumed) deal(chunk.count, [&](int64_t i) { read_piece(chunk.first + i); });
      for (;;) {
        alone(team, [&] { plan_window(); });
        if (window_count_ == 0) break;
        deal(window_count_, [&](int64_t i) { read_source(window_[i]); });
        alone(team, [] {});
        deal(target_count_, [&](int64_t i) { update_from_window(worker, pass, targets_[i]); });
      }
      deal(chunk.count, [&](int64_t i) { finish(worker, pass, chunk, members_[i]); });
    }
  }

  Range chunk_from(int64_t first) const {
    const int64_t window = first == 0 ? 0 : std::max(largest_, buffer_size_ / 4);
    return {first, std::max<int64_t>(1, run_that_fits(whole_, first, buffer_size_ - window).count)};
  }

  void begin_chunk(const Pass& pass, Range chunk, int threads) {
    job_.factor = view_of_run(whole_, chunk.first, buffer_);
    window_start_ = whole_.l_start(chunk.end()) - whole_.l_start(chunk.first);
    std::iota(members_.data(), members_.data() + chunk.count, chunk.first);
    if (threads > 1 && order_)
      std::sort(members_.data(), members_.data() + chunk.count,
                [&](I a, I b) { return places_in_order_[a] < places_in_order_[b]; });
    for (int64_t first = chunk.first, end; first < chunk.end(); first = end) {
      end = std::clamp(run_that_fits(whole_, first, piece_size).end(), first + 1, chunk.end());
      std::fill(&pieces_[first], pieces_.data() + end, Piece{I(first), I(end), I(end - first)});
    }
    find_needs(chunk, {pass.sources.first, std::min(chunk.first, pass.sources.end()) - pass.sources.first});
  }

  // Which supernodes of the chunk these update, and how many rows of each that takes.
  void find_needs(Range chunk, Range sources) {
    std::fill_n(&tails_[sources.first], sources.count, 0);
    target_count_ = 0;
    stored_ = sources;
    in_view_ = {sources.first, 0};
    for (int64_t k = chunk.first; k < chunk.end(); ++k) {
      const Range entries = job_.entries(k, sources);
      if (!entries.empty()) targets_[target_count_++] = k;
      for (int64_t e = entries.first; e < entries.end(); ++e) {
        I& tail = tails_[job_.updates().source(e)];
        tail = std::max<I>(tail, job_.updates().tail(e));
      }
    }
    // The large ones first, so that the small ones even out the threads.
    std::sort(targets_.data(), targets_.data() + target_count_, [&](I a, I b) { return size_of(a) > size_of(b); });
  }

  // The next sources that are needed, as many as fit.
  void plan_window() {
    window_count_ = 0;
    if (job_.failed()) return;
    int64_t k = in_view_.end();
    for (int64_t place = window_start_; k < stored_.end(); ++k) {
      if (!tails_[k]) continue;
      places_[k] = place;
      const Panel<I, T> cut = in_window(k);
      if ((place += cut.height * cut.width) > buffer_size_) break;
      window_[window_count_++] = k;
    }
    in_view_ = {in_view_.end(), k - in_view_.end()};
    if (window_count_ > 0) OZR_ROAD("solver.factor.window");
    else if (k < stored_.end()) fail(FileFault::buffer_too_small);
  }

  void update_from_window(Worker& worker, const Pass& pass, int64_t k) {
    const Range entries = job_.entries(k, in_view_);
    if (entries.empty()) return;
    const Panel<I, T> panel = job_.factor.panel(k);
    if (!pass.resumed && entries.first == job_.updates().entries(k).first) worker.load(k, panel);
    worker.update(panel, entries, [&](int64_t source) { return in_window(source); });
  }

  void finish(Worker& worker, const Pass& pass, Range chunk, int64_t k) {
    const Panel<I, T> panel = job_.factor.panel(k);
    if (!pass.resumed && job_.entries(k, stored_).empty()) worker.load(k, panel);
    const int64_t end = std::min(k, pass.sources.end());
    if (chunk.first < end) worker.update(panel, job_.entries(k, {chunk.first, end - chunk.first}));
    if (pass.sources.has(k)) {
      worker.factor(k, panel);
      if (!job_.failed()) store_.keep_diagonal(panel);
    } else if (!job_.failed()) {
      schur_.store.store(panel);
    }
    if (!pass.resumed) worker.count(panel);
    Piece& piece = pieces_[pieces_[k].first];
    if (std::atomic_ref(piece.to_do).fetch_sub(1, std::memory_order_acq_rel) > 1 || job_.failed()) return;
    if (!store_.write({piece.first, piece.end - piece.first}, room_of(piece.first))) fail(FileFault::writing);
  }

  void read_piece(int64_t k) {
    const Piece& piece = pieces_[k];
    if (piece.first == k && !store_.read({k, piece.end - k}, room_of(k))) fail(FileFault::reading);
  }
  void read_source(int64_t k) {
    if (!store_.read_tail(k, in_window(k))) fail(FileFault::reading);
  }
  void fail(FileFault fault) {
    if (job_.fail(OZR_SOLVER_FILE_ERROR)) fault_ = fault;
  }

  int64_t size_of(int64_t k) const { return whole_.l_start(k + 1) - whole_.l_start(k); }
  Room<T> room_of(int64_t k) const {
    const Panel<I, T> panel = job_.factor.panel(k);
    return {panel.l, panel.u};
  }
  Panel<I, T> in_window(int64_t k) const {
    const Room<T> room = buffer_ + places_[k];
    return store_.cut_to_tail(whole_.panel_at(k, room.l, room.u), tails_[k]);
  }

  // One thread works while the others wait. This also ends a deal and makes ready for the next.
  template <class Work>
  void alone(Team team, Work work) {
    team.barrier();
    if (team.master()) {
      work();
      next_ = 0;
    }
    team.barrier();
  }
  template <class Body>
  void deal(int64_t count, Body body) {
    for (int64_t i; !job_.failed() && (i = next_.fetch_add(1, std::memory_order_relaxed)) < count;) body(i);
  }

  Factorization<I, T>& job_;
  const I* const order_;
  const SchurOption<I, T> schur_;
  const PanelStore<I, T>& store_;
  const Room<T> buffer_;
  const int64_t buffer_size_;
  const FactorView<I, T> whole_ = job_.factor;  // without values
  const int64_t count_ = whole_.supernode_count, largest_ = largest_panel(whole_);

  const WorkArray<I> places_in_order_{count_};
  const WorkArray<I> members_{count_};  // of the chunk, in the order in which threads take them
  int64_t window_start_ = 0;            // in the buffers
  Range stored_, in_view_;              // all sources of the chunk in the file, and those in the window
  const WorkArray<I> tails_{count_}, window_{count_}, targets_{count_};
  int64_t window_count_ = 0, target_count_ = 0;
  const WorkArray<int64_t> places_{count_};
  const WorkArray<Piece> pieces_{count_};
  std::atomic<FileFault> fault_{FileFault::none};
  alignas(64) std::atomic<int64_t> next_{0};
};

}  // namespace

template <class I, class T>
FileFault factor_by_chunks(Factorization<I, T>& job, const I* order, const SchurOption<I, T>& schur,
                           const PanelStore<I, T>& store, Room<T> buffer, int64_t size, int64_t threads) {
  ByChunks<I, T> chunks(job, order, schur, store, buffer, size);
  chunks.run(threads);
  return chunks.fault();
}

#define INSTANTIATE(I, T)                                                                       \
  template FileFault factor_by_chunks(Factorization<I, T>&, const I*, const SchurOption<I, T>&, \
                                      const PanelStore<I, T>&, Room<T>, int64_t, int64_t);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
