// Processors, cores and NUMA nodes of the machine, as far as this process may use them.
#pragma once

#include <string>

namespace ozr::platform {

struct Topology {
  int logical_cpus = 1;
  int physical_cores = 1;
  int numa_nodes = 1;
};

// Reads the files of the system below `root`, an empty path but in tests. Where it shows no devices, as in some
// sandboxes, each processor that this process may use counts as a core. Where its group has only a share of the
// processors' time, there are no more than that share.
Topology read_topology(const std::string& root = {});

}  // namespace ozr::platform
