#include "platform/topology.h"

#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>

namespace ozr::platform {
namespace {

std::string first_line(const std::filesystem::path& file) {
  std::string line;
  std::ifstream in(file);
  std::getline(in, line);
  return line;
}

// The numbers of a list such as "0-3,8".
std::set<int> parse_list(const std::string& text) {
  std::set<int> numbers;
  std::istringstream in(text);
  for (std::string range; std::getline(in, range, ',');) {
    int first = 0, last = 0;
    char dash = 0;
    std::istringstream part(range);
    if (!(part >> first)) continue;
    if (!(part >> dash >> last)) last = first;
    for (int i = first; i <= last; ++i) numbers.insert(i);
  }
  return numbers;
}

}  // namespace

Topology read_topology(const std::string& root) {
  Topology found;
  const std::set<int> online = parse_list(first_line(root + "/cpu/online"));
  if (online.empty()) return found;
  // A core is named by the list of its own hardware threads.
  std::set<std::string> cores;
  for (int cpu : online) {
    const auto folder = root + "/cpu/cpu" + std::to_string(cpu) + "/topology/";
    auto siblings = first_line(folder + "core_cpus_list");
    if (siblings.empty()) siblings = first_line(folder + "thread_siblings_list");
    cores.insert(siblings.empty() ? std::to_string(cpu) : siblings);
  }
  const auto nodes = parse_list(first_line(root + "/node/online"));
  found.logical_cpus = static_cast<int>(online.size());
  found.physical_cores = static_cast<int>(cores.size());
  found.numa_nodes = nodes.empty() ? 1 : static_cast<int>(nodes.size());
  return found;
}

}  // namespace ozr::platform
