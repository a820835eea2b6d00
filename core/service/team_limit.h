// How many threads a team may have while others need the processors too. A team waits for its slowest thread, and one
// that lost its processor is back only after whole time slices: fewer threads that keep theirs are much quicker.
#pragma once

#include <algorithm>
#include <cmath>

namespace ozr::core {

// What a look at a team showed.
struct TeamSight {
  int team = 1;
  double waiting = 0;  // how many of its threads were waiting for a processor, on average
  double lost = 0;     // how many milliseconds they lost in all
  int periods = 1;     // how long that was, in the time between looks at short calls
  int others = 0;      // threads of others that ran or could have run; matters only if some waited or there is a limit
};

class TeamLimit {
 public:
  int most() const { return most_; }
  bool shares() const { return most_ < processors_; }

  // Before the first look: how many processors the caller may use, and how many threads of others do. These may be gone
  // at once, but a thread too few costs little, and one too many whole time slices in every call.
  void begin(int processors, int others) {
    processors_ = processors;
    share_ = std::max(processors / 2, 1);
    most_ = std::max(processors - others, 1);
  }
  // The same where nobody knows about others: the first look that finds some will do.
  void begin(int processors) {
    begin(processors, 0);
    tried_ = true;
  }

  void judge(const TeamSight& seen) {
    if (seen.waiting >= 0.4) return shrink(seen);
    lost_ = 0;
    crowded_ = 0;
    if (!shares()) settle();
    else if (seen.team >= most_) grow(seen);
  }

 private:
  static constexpr double much = 50;  // milliseconds

  // The room that others leave, but no less than our share: two programs that both want all processors get half of them
  // each. If it stays crowded, there are more programs, less yielding ones, or some that come before us.
  void shrink(const TeamSight& seen) {
    quiet_ = 0;
    lost_ += seen.lost;
    const int kept = std::max(seen.team - std::max(static_cast<int>(std::lround(seen.waiting)), 1), 1);
    if (seen.team <= share_ && (++crowded_ == 3 || seen.lost >= much)) {
      crowded_ = 0;
      share_ = kept;
    }
    // Less can be a hiccup of the machine.
    if (seen.team == 1 || (!shares() && !tried_ && lost_ < much)) return;
    if (tried_) patience_ = std::min(2 * patience_, 24);
    tried_ = false;
    lost_ = 0;
    most_ = std::max(std::min(processors_ - seen.others, kept), std::min(share_, seen.team));
  }

  // Where there seems to be no room, one thread more is tried seldom; and the oftener in vain, the seldomer.
  void grow(const TeamSight& seen) {
    settle();
    if (quiet_ == 0) others_ = 0;
    quiet_ += seen.periods;
    others_ = std::max(others_, seen.others);
    const int room = std::max(processors_ - others_, share_), half = std::max(processors_ / 2, 1);
    if (quiet_ < (room > most_ ? patience_ : most_ < half ? 2 * patience_ : 8 * patience_)) return;
    quiet_ = 0;
    tried_ = true;
    most_ = std::max(room, most_ + 1);
    share_ = std::clamp(most_, share_, half);
  }

  void settle() {
    if (tried_) patience_ = std::max(patience_ / 4, 3);
    tried_ = false;
  }

  int processors_ = 1, share_ = 1, most_ = 1;
  double lost_ = 0;     // in looks one after the other that found threads waiting
  int crowded_ = 0;     // how many of those found them in a team no larger than our share
  int quiet_ = 0;       // periods one after the other that had none
  int others_ = 0;      // the most others in those
  int patience_ = 3;    // how many of those it takes to try a larger team
  bool tried_ = false;  // the last change was a larger team
};

}  // namespace ozr::core
