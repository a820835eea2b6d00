#include "platform/topology.h"

#include <algorithm>
#include <climits>
#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>

#include "platform/openmp.h"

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

// The machine's own; without cores if the system doesn't show them.
Topology read_devices(const std::string& root) {
  Topology found{.logical_cpus = 0, .physical_cores = 0};
  // A core is named by the list of its own hardware threads.
  std::set<std::string> cores;
  for (int cpu : parse_list(first_line(root + "/cpu/online"))) {
    const auto folder = root + "/cpu/cpu" + std::to_string(cpu) + "/topology/";
    auto siblings = first_line(folder + "core_cpus_list");
    if (siblings.empty()) siblings = first_line(folder + "thread_siblings_list");
    cores.insert(siblings.empty() ? std::to_string(cpu) : siblings);
    ++found.logical_cpus;
  }
  found.physical_cores = static_cast<int>(cores.size());
  found.numa_nodes = std::max<int>(parse_list(first_line(root + "/node/online")).size(), 1);
  return found;
}

// The processors whose whole time a control group gets, rounded up. Its folder has both numbers in one file, or in two.
int share_of_group(const std::filesystem::path& folder) {
  std::istringstream both(first_line(folder / "cpu.max"));  // "max 100000" means all
  std::istringstream quota(first_line(folder / "cpu.cfs_quota_us")), period(first_line(folder / "cpu.cfs_period_us"));
  int64_t time = 0, of = 0;
  if (!(both >> time >> of) && !(quota >> time && period >> of)) return INT_MAX;
  return time > 0 && of > 0 ? static_cast<int>(std::min<int64_t>((time - 1) / of + 1, INT_MAX)) : INT_MAX;
}

// The least share of this process's group and of those around it. Inside a container the path of a group may count from
// outside: what isn't there is passed over, up to the root, which is then the container's own group.
int processor_share(const std::string& root) {
  int share = INT_MAX;
  std::ifstream groups(root + "/proc/self/cgroup");
  for (std::string number, controllers, path;  // "4:cpu,cpuacct:/path", or "0::/path"
       std::getline(groups, number, ':') && std::getline(groups, controllers, ':') && std::getline(groups, path);) {
    std::istringstream names(controllers);
    std::string name;
    while (std::getline(names, name, ',') && name != "cpu") continue;
    if (!controllers.empty() && name != "cpu") continue;
    const auto top = std::filesystem::path(root + "/sys/fs/cgroup") / name;
    for (auto group = std::filesystem::path(path).relative_path();; group = group.parent_path()) {
      share = std::min(share, share_of_group(top / group));
      if (group.empty()) break;
    }
  }
  return share;
}

}  // namespace

Topology read_topology(const std::string& root) {
  Topology found = read_devices(root + "/sys/devices/system");
  if (found.physical_cores == 0) found.logical_cpus = found.physical_cores = available_processors();
  const int share = processor_share(root);
  found.logical_cpus = std::min(found.logical_cpus, share);
  found.physical_cores = std::min(found.physical_cores, share);
  found.numa_nodes = std::min(found.numa_nodes, found.physical_cores);
  return found;
}

}  // namespace ozr::platform
