// Which crew gets which task.
#include "lapack/panel_graph.h"

#include <mutex>

#include "core/service/service.h"

namespace ozr::lapack {

namespace {

struct Guard {
  explicit Guard(int32_t& word) : word_(&word) { ozr_serv_lock(word_); }
  ~Guard() { ozr_serv_unlock(word_); }
  int32_t* word_;
};

constexpr int64_t most_ahead = 4;     // the leading crew factors so many panels ahead of the slowest target
constexpr int64_t widest_task = 512;  // columns a thread updates in one task

}  // namespace

PanelGraph::PanelGraph(const Panels& panels, int64_t lead)
    : panels_(panels),
      lead_(static_cast<int>(std::max<int64_t>(lead, 1))),
      count_(panels.count()),
      to_factor_(panels.factored_count()),
      states_(count_),
      unfinished_(count_) {
  if (states_) std::fill_n(states_.data(), count_, State{});
}

PanelGraph::Task PanelGraph::wait_for_task(bool leading, int64_t crew, int64_t crews) {
  Task task;
  for (;;) {
    const int64_t seen = changes_.load(std::memory_order_acquire);
    if (stopped() || take(task, leading, crew, crews)) return task;
    wait_until([&] { return changes_.load(std::memory_order_acquire) != seen || stopped(); });
  }
}

// False when there is nothing to do right now.
bool PanelGraph::take(Task& task, bool leading, int64_t crew, int64_t crews) {
  Guard guard(lock_);
  task = {};
  if (unfinished_ == 0) return true;

  // The target that is furthest behind, the leftmost of equals. A panel that can be factored is left to the leading
  // crew.
  const bool factoring = next_ < to_factor_, ready = factoring && states_[next_].received == available(next_);
  int64_t slowest = -1, least = next_, behind = next_;
  for (int64_t t = next_ + ready; t < count_; ++t) {
    const int64_t received = states_[t].received;
    behind = std::min(behind, received);
    if (states_[t].held || received >= std::min(least, available(t))) continue;
    least = received;
    slowest = t;
  }

  if (leading && factoring && !states_[next_].held && (next_ - behind <= most_ahead || slowest < 0)) {
    task = {next_ == 0 ? -1 : states_[next_].received, {next_, 1}, ready};
    hold(task);
    return true;
  }
  if (slowest < 0) return false;

  // Neighbours in the same state go along, as long as enough is left for the others.
  int64_t alike = 1;
  while (slowest + alike < count_ && !states_[slowest + alike].held && states_[slowest + alike].received == least)
    ++alike;
  const int64_t most = std::max<int64_t>(1, widest_task / panels_.width) * crew;
  task = {least, {slowest, std::clamp<int64_t>(alike / (2 * crews), 1, most)}, false};
  hold(task);
  return true;
}

void PanelGraph::hold(const Task& task) {
  for (int64_t t = task.targets.first; t < task.targets.end(); ++t) states_[t].held = true;
}

void PanelGraph::commit(const Task& task) {
  {
    Guard guard(lock_);
    for (int64_t t = task.targets.first; t < task.targets.end(); ++t) {
      ++states_[t].received;
      states_[t].held = false;
      if (task.factor || (t >= to_factor_ && states_[t].received == to_factor_)) --unfinished_;
    }
    if (task.factor) ++next_;
  }
  changes_.fetch_add(1, std::memory_order_release);
}

}  // namespace ozr::lapack
