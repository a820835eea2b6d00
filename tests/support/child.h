// Runs code in a process of its own, since the library reads its environment once: on 16 cores with 32 hardware
// threads in two nodes, without any setting but the given ones.
#pragma once

#include <sys/wait.h>
#include <unistd.h>

#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "common/switches.h"

namespace ozr::test {

using Environment = std::vector<std::pair<const char*, const char*>>;

// What the action printed to standard output.
inline std::string output_of(const Environment& environment, const std::function<void()>& action) {
  int channel[2];
  if (pipe(channel) != 0) return "no pipe";
  std::fflush(nullptr);
  const pid_t child = fork();
  if (child == 0) {
    dup2(channel[1], STDOUT_FILENO);
    close(channel[0]);
    for (const char* name : {"OMP_NUM_THREADS", "OZR_NUM_THREADS", "OZR_DYNAMIC", "OZR_VERBOSE"}) unsetenv(name);
    for (const auto& [name, value] : environment) setenv(name, value, 1);
    auto* machine = ozr_core_switches();
    machine->fake_logical = 32;
    machine->fake_cores = 16;
    machine->fake_nodes = 2;
    action();
    std::fflush(nullptr);
    _exit(0);
  }
  close(channel[1]);
  std::string output;
  char part[4096];
  for (ssize_t count; (count = read(channel[0], part, sizeof part)) > 0;) output.append(part, count);
  close(channel[0]);
  waitpid(child, nullptr, 0);
  return output;
}

}  // namespace ozr::test
