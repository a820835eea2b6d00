// Tests on real MPI ranks. One source of each such program says OZR_MAIN_ON_RANKS.
//
// Every rank runs every test. Use EXPECT, not ASSERT, on what can differ between ranks: one that left early would keep
// the others waiting.
#pragma once

#define OMPI_SKIP_MPICXX
#include <gtest/gtest.h>
#include <mpi.h>

#include "core/cluster/comm.h"

namespace ozr::test {

// As users pass it.
inline const int32_t* world_handle() {
  static const int32_t handle = MPI_Comm_c2f(MPI_COMM_WORLD);
  return &handle;
}
inline cluster::Comm world() { return cluster::Comm::of_caller(world_handle()).value(); }

inline int main_on_ranks(int count, char** words) {
  int granted;
  MPI_Init_thread(&count, &words, MPI_THREAD_FUNNELED, &granted);
  GTEST_FLAG_SET(brief, !world().root());
  ::testing::InitGoogleTest(&count, words);
  const int failed = world().agree(RUN_ALL_TESTS());
  MPI_Finalize();
  return failed;
}

}  // namespace ozr::test

#define OZR_MAIN_ON_RANKS \
  int main(int count, char** words) { return ozr::test::main_on_ranks(count, words); }
