// The table of engines. A new one is a file in this folder and a row here.
#include "core/solver/engines/table.h"

#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

// Out of core in plain postorder: a run of supernodes then holds whole subtrees, and few panels are read again.
template <class I>
int64_t record_domains(const SolverData<I>& data) {
  return data.settings.out_of_core ? 1 : domains_for(data.order);
}

using namespace offer;

// In the order of preference.
// clang-format off
template <class I, class T>
constexpr EngineRow<I, T> engines[] = {
    {OZR_SOLVER_ENGINE_LIST, in_core | single_precision | partial | schur | diagonals | bsr | vbsr, make_record_engine},

    {OZR_SOLVER_ENGINE_TREE, in_core | single_precision | partial | bsr | vbsr, make_record_engine},

    {OZR_SOLVER_ENGINE_FUSED, in_core | refactor_changes, make_fused_engine, fused_domains},
    {OZR_SOLVER_ENGINE_FUSED_SERIAL, in_core | refactor_changes, make_fused_engine, fused_domains},

    {OZR_SOLVER_ENGINE_RECORD,
     in_core | out_of_core | single_precision | partial | schur | sparse_schur | diagonals | inverted_blocks | vbsr,
     make_record_engine, record_domains},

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
