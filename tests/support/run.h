// How tests set the machine up: thread counts, test switches, road counters and type lists.
#pragma once

#include <gtest/gtest.h>

#include "common/builds.h"
#include "common/switches.h"
#include "ozr/serv.h"

namespace ozr::test {

using Elements = ::testing::Types<float, double, cfloat, cdouble>;

template <class T, class I>
struct Build {
  using Element = T;
  using Index = I;
};
using SparseBuilds =
    ::testing::Types<Build<float, int32_t>, Build<double, int32_t>, Build<cfloat, int32_t>, Build<cdouble, int32_t>,
                     Build<float, int64_t>, Build<double, int64_t>, Build<cfloat, int64_t>, Build<cdouble, int64_t>>;

// The calling thread may use `count` threads, more than there are cores too, until the end of the scope.
class Threads {
 public:
  explicit Threads(int count) : before_(ozr_serv_set_num_threads_local(count)) {}
  ~Threads() { ozr_serv_set_num_threads_local(before_); }
  Threads(const Threads&) = delete;

 private:
  int before_;
};

// While it lives the library takes all threads allowed, whatever the size of the problem.
class AllThreads {
 public:
  AllThreads() : before_(ozr_serv_get_dynamic()) { ozr_serv_set_dynamic(0); }
  ~AllThreads() { ozr_serv_set_dynamic(before_); }

 private:
  int32_t before_;
};

// Sets one test switch until the end of the scope:  Switch cpu(&core::Switches::cpu_class, cpu::avx512);
template <class V>
class Switch {
 public:
  Switch(std::atomic<V> core::Switches::*which, std::type_identity_t<V> value)
      : field_(ozr_core_switches()->*which), before_(field_.exchange(value)) {}
  ~Switch() { field_ = before_; }
  Switch(const Switch&) = delete;

 private:
  std::atomic<V>& field_;
  V before_;
};

// Calls since its creation that took the road of this name.
class Road {
 public:
  explicit Road(const char* name) : count_(*ozr_core_road(name)), before_(count_) {}
  int64_t runs() const { return count_ - before_; }

 private:
  std::atomic<int64_t>& count_;
  int64_t before_;
};

}  // namespace ozr::test
