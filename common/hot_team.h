// A team for short hot loops that one thread often runs alone.
#pragma once

#include "common/team.h"

namespace ozr {

// Like run_team, but the compiler knows where the caller alone runs the body, and keeps what it captures in registers.
template <class Body>
int run_hot_team(int64_t wanted, Body&& body) {
  if (wanted > 1) return run_team(wanted, body);
  body(Team{});
  return 1;
}

}  // namespace ozr
