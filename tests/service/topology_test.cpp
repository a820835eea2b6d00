// What the library takes the machine for, from the files of the system.
#include "platform/topology.h"

#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <map>

#include "platform/openmp.h"
#include "support/run.h"

namespace ozr::test {
namespace {

using Files = std::map<std::string, std::string>;

// Builds a small tree of system files below a temporary folder, lets read_topology take that
// folder for the root, and removes it. The process id keeps runs at the same time apart.
platform::Topology read(const Files& files) {
  const std::string root = ::testing::TempDir() + "topology." + std::to_string(getpid());
  for (const auto& [name, text] : files) {
    // The names begin with a slash, so they are joined as strings; the path operator would drop
    // the root and write to the real system.
    std::filesystem::create_directories(std::filesystem::path(root + name).parent_path());
    std::ofstream(root + name) << text << "\n";
  }
  const platform::Topology found = platform::read_topology(root);
  // All cases use the same folder, so a file left here would count in the next one.
  std::filesystem::remove_all(root);
  return found;
}

// Four cores on two nodes, with two hardware threads each.
Files machine() {
  const std::string devices = "/sys/devices/system/";
  Files files{{devices + "cpu/online", "0-3,4-7"}, {devices + "node/online", "0-1"}};
  // Processors 1 and 5 both list "1,5": a number and the one four above it share a core.
  for (int cpu = 0; cpu < 8; ++cpu)
    files[devices + "cpu/cpu" + std::to_string(cpu) + "/topology/thread_siblings_list"] =
        std::to_string(cpu % 4) + "," + std::to_string(cpu % 4 + 4);
  return files;
}

TEST(Topology, CountsWhatTheProcessMayUse) {
  // The limit of the real process, which is the answer when there are no device files.
  const int allowed = platform::available_processors();
  const std::string groups = "/sys/fs/cgroup/", mine = "/proc/self/cgroup";
  struct Case {
    const char* what;
    Files files;
    int logical, cores, nodes;
  };
  // A quota is divided by its period and rounded up: 250000 / 100000 gives 3 processors, 20000 /
  // 100000 gives 1. Cores and nodes never exceed that number. Of nested groups the tightest
  // counts, so 2 around 3 gives 2; a group whose path isn't found leaves the limit at the top.
  const Case cases[] = {
      {"hardware threads switched off", {{"/sys/devices/system/cpu/smt/active", "0"}}, 8, 8, 2},
      {"no limit", {{mine, "0::/a"}, {groups + "a/cpu.max", "max 100000"}}, 8, 4, 2},
      {"a share, rounded up", {{mine, "0::/"}, {groups + "cpu.max", "250000 100000"}}, 3, 3, 2},
      {"less than a processor", {{mine, "0::/"}, {groups + "cpu.max", "20000 100000"}}, 1, 1, 1},
      {"of a group around",
       {{mine, "0::/a/b"}, {groups + "a/cpu.max", "200000 100000"}, {groups + "a/b/cpu.max", "300000 100000"}},
       2,
       2,
       2},
      {"in two files",
       {{mine, "7:memory:/a\n4:cpuacct,cpu:/a"},
        {groups + "cpu/a/cpu.cfs_quota_us", "150000"},
        {groups + "cpu/a/cpu.cfs_period_us", "50000"}},
       3,
       3,
       2},
      {"two files, no limit",
       {{mine, "4:cpu:/"}, {groups + "cpu/cpu.cfs_quota_us", "-1"}, {groups + "cpu/cpu.cfs_period_us", "100000"}},
       8,
       4,
       2},
      {"the path counts from outside the container",
       {{mine, "0::/outside/b"}, {groups + "cpu.max", "200000 100000"}},
       2,
       2,
       2},
  };
  for (const Case& c : cases) {
    Files files = machine();
    // insert keeps entries that exist, so a case can add files to the machine but not replace one
    // of them.
    files.insert(c.files.begin(), c.files.end());
    const auto found = read(files);
    EXPECT_EQ(found.logical_cpus, c.logical) << c.what;
    EXPECT_EQ(found.physical_cores, c.cores) << c.what;
    EXPECT_EQ(found.numa_nodes, c.nodes) << c.what;
  }
  // With neither processors nor nodes listed, the count falls back to what the process may use.
  EXPECT_EQ(read({{mine, "0::/"}}).physical_cores, allowed) << "no devices shown";
}

}  // namespace
}  // namespace ozr::test
