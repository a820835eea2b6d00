#include "platform/topology.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <climits>
#include <new>
#include <string_view>
#include <vector>

#include "platform/openmp.h"

namespace ozr::platform {
namespace {

// A program's first call waits for this, and the standard library's streams take most of a millisecond for it.
std::string read_file(const std::string& path) {
  std::string text;
  const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (file < 0) return text;
  char part[1024];
  for (ssize_t length; (length = read(file, part, sizeof part)) > 0;) text.append(part, length);
  close(file);
  return text;
}

// The text up to the separator, which goes too.
std::string_view take_part(std::string_view& text, char separator) {
  const size_t length = std::min(text.find(separator), text.size());
  const auto part = text.substr(0, length);
  text.remove_prefix(std::min(length + 1, text.size()));
  return part;
}

bool parse(std::string_view text, int64_t& number) {
  return std::from_chars(text.data(), text.data() + text.size(), number).ec == std::errc();
}

// The numbers of a list such as "0-3,8".
std::vector<int64_t> parse_list(std::string_view text) {
  std::vector<int64_t> numbers;
  while (!text.empty()) {
    std::string_view range = take_part(text, ',');
    int64_t first = 0, last = 0;
    if (!parse(take_part(range, '-'), first)) continue;
    if (!parse(range, last)) last = first;
    for (int64_t i = first; i <= last; ++i) numbers.push_back(i);
  }
  return numbers;
}

// The machine's own; without cores if the system doesn't show them.
Topology read_devices(const std::string& root) {
  Topology found{.logical_cpus = 0, .physical_cores = 0};
  const bool single_threads = read_file(root + "/cpu/smt/active") == "0\n";
  std::vector<int64_t> siblings;  // of the cores that were counted
  for (const int64_t cpu : parse_list(read_file(root + "/cpu/online"))) {
    ++found.logical_cpus;
    if (std::find(siblings.begin(), siblings.end(), cpu) != siblings.end()) continue;
    ++found.physical_cores;
    if (single_threads) continue;
    const auto folder = root + "/cpu/cpu" + std::to_string(cpu) + "/topology/";
    auto own = parse_list(read_file(folder + "core_cpus_list"));
    if (own.empty()) own = parse_list(read_file(folder + "thread_siblings_list"));
    siblings.insert(siblings.end(), own.begin(), own.end());
  }
  found.numa_nodes = std::max<int>(parse_list(read_file(root + "/node/online")).size(), 1);
  return found;
}

// The processors whose whole time a control group gets, rounded up. Its folder has both numbers in one file, or in two.
int share_of_group(const std::string& folder) {
  std::string text = read_file(folder + "/cpu.max");  // "max 100000" means all
  if (text.empty()) text = read_file(folder + "/cpu.cfs_quota_us") + " " + read_file(folder + "/cpu.cfs_period_us");
  std::string_view period = text;
  const auto quota = take_part(period, ' ');
  int64_t time = 0, of = 0;
  if (!parse(quota, time) || !parse(period, of) || time <= 0 || of <= 0) return INT_MAX;
  return static_cast<int>(std::min<int64_t>((time - 1) / of + 1, INT_MAX));
}

// The least share of this process's group and of those around it. Inside a container the path of a group may count from
// outside: what isn't there is passed over, up to the root, which is then the container's own group.
int processor_share(const std::string& root) {
  int share = INT_MAX;
  const std::string groups = read_file(root + "/proc/self/cgroup");
  for (std::string_view rest = groups; !rest.empty();) {  // "4:cpu,cpuacct:/path", or "0::/path"
    std::string_view path = take_part(rest, '\n');
    take_part(path, ':');
    std::string_view controllers = take_part(path, ':'), name;
    const bool one_tree = controllers.empty();
    while (!controllers.empty() && name != "cpu") name = take_part(controllers, ',');
    if (!one_tree && name != "cpu") continue;
    const std::string top = root + "/sys/fs/cgroup/" + std::string(name);
    for (size_t slash = 0; slash != std::string_view::npos; path = path.substr(0, slash)) {
      share = std::min(share, share_of_group(top + std::string(path)));
      slash = path == "/" ? std::string_view::npos : path.rfind('/');
    }
  }
  return share;
}

}  // namespace

Topology read_topology(const std::string& root) {
  Topology found{.physical_cores = 0};
  int share = INT_MAX;
  try {
    found = read_devices(root + "/sys/devices/system");
    share = processor_share(root);
  } catch (const std::bad_alloc&) {  // a program's first call can come when its memory is used up
  }
  if (found.physical_cores == 0) found.logical_cpus = found.physical_cores = available_processors();
  found.logical_cpus = std::min(found.logical_cpus, share);
  found.physical_cores = std::min(found.physical_cores, share);
  found.numa_nodes = std::min(found.numa_nodes, found.physical_cores);
  return found;
}

}  // namespace ozr::platform
