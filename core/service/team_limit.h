// How many threads a team may have while others need the processors too. A team waits for its slowest thread, and one
// that lost its processor is back only after whole time slices: fewer threads that keep theirs are much quicker.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace ozr::core {

class TeamLimit {
 public:
  static constexpr int none = INT32_MAX;
  int most() const { return most_; }

  // Before the first look: how many processors others are using, of how many. A few may be free again at once.
  void begin(int used, int processors) {
    if (2 * used < processors) return;
    most_ = std::max(processors - used, 1);
    full_ = processors;
  }

  // After a look at a team of so many threads: how many of them were waiting for a processor, on average, and how many
  // milliseconds they lost in all.
  void judge(int team, double waiting, double lost) {
    if (waiting < 0.4) {
      lost_ = 0;
      if (team >= most_ || most_ == none) grow();
      return;
    }
    quiet_ = 0;
    lost_ += lost;
    // Less can be a hiccup of the machine.
    if (team == 1 || (most_ == none && !tried_ && lost_ < 50)) return;
    if (most_ == none) full_ = team;
    if (tried_) patience_ = std::min(2 * patience_, 16);
    tried_ = false;
    lost_ = 0;
    most_ = std::clamp(team - static_cast<int>(std::lround(waiting)), 1, team - 1);
  }

 private:
  // After enough quiet looks one thread more is tried; the oftener in vain, the more it takes.
  void grow() {
    if (tried_) patience_ = std::max(patience_ / 4, 1);
    tried_ = false;
    if (most_ == none || ++quiet_ < patience_) return;
    quiet_ = 0;
    tried_ = true;
    most_ = most_ + 1 < full_ ? most_ + 1 : none;
  }

  int most_ = none;
  int full_ = 0;        // the team's size without a limit
  double lost_ = 0;     // in looks one after the other that found threads waiting
  int quiet_ = 0;       // looks one after the other that did not
  int patience_ = 2;    // how many of those it takes
  bool tried_ = false;  // the last change was one thread more
};

}  // namespace ozr::core
