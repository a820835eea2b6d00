// The table of engines. A new one is a file in this folder and a row here.
#include "core/solver/engines/table.h"

#include "core/solver/engines/in_core.h"
#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

template <class I, class T>
struct InCore : Engine<I, T> {
  using Engine<I, T>::Engine;
  int factor(const Exports<I, T>& exports) override { return factor_in_core(this->data_, exports); }
  int solve(const SolveCall<T>& call) override { return solve_in_core(this->data_, call); }
};

template <class I, class T>
EnginePointer<I, T> make_in_core_engine(SolverData<I>& data) {
  return EnginePointer<I, T>(new InCore<I, T>(data));
}

// Plain postorder: a run of supernodes then holds whole subtrees, and few panels are read again.
template <class I>
int64_t one_domain(const SolverData<I>&) {
  return 1;
}

using namespace offer;

// In the order of preference.
// clang-format off
template <class I, class T>
constexpr EngineRow<I, T> engines[] = {
    {OZR_SOLVER_ENGINE_LIST, in_core | single_precision | partial | schur | diagonals | bsr | vbsr, make_in_core_engine},

    {OZR_SOLVER_ENGINE_TREE, in_core | single_precision | partial | bsr | vbsr, make_in_core_engine},

    {OZR_SOLVER_ENGINE_FUSED, in_core | refactor_changes, make_fused_engine, fused_domains},
    {OZR_SOLVER_ENGINE_FUSED_SERIAL, in_core | refactor_changes, make_fused_engine, fused_domains},

    {engine_out_of_core, out_of_core | single_precision | diagonals, make_out_of_core_engine, one_domain},

    {OZR_SOLVER_ENGINE_RECORD,
     in_core | out_of_core | single_precision | partial | schur | sparse_schur | inverted_blocks | vbsr, make_record_engine},

    {engine_diagonal, in_core | single_precision, make_diagonal_engine},
};
// clang-format on

}  // namespace

template <class I, class T>
const EngineRow<I, T>* choose_engine(int number, const Settings& settings) {
  for (const EngineRow<I, T>& row : engines<I, T>)
    if ((number == 0 || number == row.number) && offers_all<T>(row.offers, settings)) return &row;
  return nullptr;
}

#define INSTANTIATE(I, T) template const EngineRow<I, T>* choose_engine(int, const Settings&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
