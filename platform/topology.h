// Processors, cores and NUMA nodes of the machine.
#pragma once

#include <string>

namespace ozr::platform {

struct Topology {
  int logical_cpus = 1;
  int physical_cores = 1;
  int numa_nodes = 1;
};

// Reads the system's device tree below `root`. What can't be read keeps the value 1.
Topology read_topology(const std::string& root = "/sys/devices/system");

}  // namespace ozr::platform
