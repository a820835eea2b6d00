// The one table of engines that all tests of the user's entry go through.
#pragma once

#include "core/solver/engines/table.h"
#include "support/run.h"
#include "support/solver.h"

namespace ozr::test {

struct EngineCase {
  const char* name;
  SolverParams params;
  unsigned offers;                 // of solver::offer
  std::vector<const char*> roads;  // taken by a factorization and a solve of one and of several right sides
  bool reports_progress = true;

  bool has(unsigned what) const { return (offers & what) == what; }
  // With refinement off: it would hide a wrong factor.
  SolverParams with(SolverParams more = {}) const {
    more.insert(more.begin(), {OZR_SOLVER_REFINEMENT, -1});
    more.insert(more.begin(), params.begin(), params.end());
    return more;
  }
};

// Those that offer all of `wanted` for this element type.
template <class T>
std::vector<EngineCase> engine_cases(unsigned wanted = 0) {
  using namespace solver::offer;
  // clang-format off
  std::vector<EngineCase> cases = {
      {"list", {{OZR_SOLVER_ENGINE, OZR_SOLVER_ENGINE_LIST}}, single_precision | partial | schur | diagonals | bsr | vbsr,
       {"solver.factor.list", "solver.record.solve", "solver.record.solve_nrhs"}},

      {"tree", {{OZR_SOLVER_ENGINE, OZR_SOLVER_ENGINE_TREE}}, single_precision | partial | bsr | vbsr,
       {"solver.factor.tree", "solver.record.solve"}},

      {"fused", {{OZR_SOLVER_ENGINE, OZR_SOLVER_ENGINE_FUSED}}, refactor_changes,
       {"solver.fused.team", "solver.fused.many"}},
      {"fused, serial", {{OZR_SOLVER_ENGINE, OZR_SOLVER_ENGINE_FUSED_SERIAL}}, refactor_changes,
       {"solver.fused.serial", "solver.fused.many"}},

      {"record", {{OZR_SOLVER_ENGINE, OZR_SOLVER_ENGINE_RECORD}},
       single_precision | partial | schur | sparse_schur | diagonals | vbsr,
       {"solver.record.factor", "solver.record.solve", "solver.record.solve_nrhs"}},

      {"out of core", {{OZR_SOLVER_OUT_OF_CORE, 1}, {OZR_SOLVER_MEMORY_MIB, 1}, {OZR_SOLVER_INVERTED_BLOCKS, 1}},
       single_precision | partial | schur | sparse_schur | diagonals | vbsr, {"solver.record.chunks", "solver.solve.file"}},
  };
  // clang-format on
  if (std::is_same_v<real_t<T>, float>) wanted |= single_precision;
  std::erase_if(cases, [&](const EngineCase& c) { return !c.has(wanted); });
  return cases;
}

// body(engine, type) for each of them and each type of matrix, on all threads allowed however small the matrix is.
template <class T, class Body>
void for_engines_and_types(unsigned wanted, Body body) {
  const AllThreads all;
  for (const EngineCase& engine : engine_cases<T>(wanted))
    for (const int type : solver_types<T>()) {
      SCOPED_TRACE(::testing::Message() << "engine " << engine.name << ", type " << type);
      body(engine, type);
    }
}

inline constexpr double rounding = 100;  // the backward error of a sound factor, in units of the precision

}  // namespace ozr::test
