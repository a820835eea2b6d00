// The user's entry of the direct solver.
#include "core/solver/call.h"

namespace ozr::solver {
namespace {

template <class I>
int run(const EntryArguments<I>& arguments) {
  Call<I> call;
  if (call.read(arguments)) return call.refuse(call.fault);
  // A new analysis frees the old one first, so if it fails there is no earlier factor to go back
  // to.
  if (call.releases || call.analyses) release(call.handle);
  if (call.analyses) {
    // The lambda's argument only carries the element type; a null result means that memory ran
    // out.
    auto made = with_element(call, []<class T>(T) { return make_handle<I, T>(); });
    if (const int error = made ? analyse_and_keep(std::move(made), call) : OZR_SOLVER_NO_MEMORY) return error;
  }
  if (!call.factors && !call.solves) return OZR_SOLVER_SUCCESS;
  if (!call.handle[0]) return OZR_SOLVER_NOT_READY;
  // The width is read through the base, because the cast to Handle<I> is valid only if the
  // analysis used the same integer type.
  auto* const held = static_cast<HandleBase*>(call.handle[0]);
  if (held->index_bytes != sizeof(I)) return call.refuse("the analysis had integers of another width");
  return call.explain(static_cast<Handle<I>*>(held)->factor_and_solve(call));
}

}  // namespace
}  // namespace ozr::solver

// The underscore takes the place before the first comma, and is dropped with it. A null error
// loses the result.
#define EXPORT(infix, I)                                                                           \
  void ozr_qbx_##infix##quorbex(OZR_BUT_FIRST(_ OZR_QBX_ENTRY(OZR_NEXT_PARAMETER, I)), I* error) { \
    const int result = ozr::solver::run<I>({OZR_BUT_FIRST(_ OZR_QBX_ENTRY(OZR_NEXT_NAME, I))});    \
    if (error) *error = result;                                                                    \
  }
OZR_FOR_SOLVER_INDICES(EXPORT)
