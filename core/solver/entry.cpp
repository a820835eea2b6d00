// The user's entry of the direct solver: reads the phase, and keeps the handle.
#include "core/solver/call.h"
#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

void release(void** handle) {
  delete static_cast<HandleBase*>(handle[0]);
  std::fill_n(handle, OZR_SOLVER_WORDS, nullptr);
}

// 0 for an unknown type.
int64_t known_type(int64_t type) {
  if (type == 1 || type == 3) type += 10;
  const bool known = is_general(type) || is_definite(type) || is_hermitian(type) || type == OZR_SOLVER_REAL_SYMMETRIC ||
                     type == OZR_SOLVER_COMPLEX_SYMMETRIC;
  return known ? type : 0;
}

template <class I>
int analyse(const Call<I>& call) {
  const I single = call.params[OZR_SOLVER_SINGLE];
  if (single != 0 && single != 1) return OZR_SOLVER_BAD_INPUT;
  release(call.handle);
  const bool real = std::abs(call.type) == OZR_SOLVER_REAL_DEFINITE || call.type == OZR_SOLVER_REAL_GENERAL;
  std::unique_ptr<Handle<I>> made = real ? (single ? make_handle<I, float>() : make_handle<I, double>())
                                         : (single ? make_handle<I, cfloat>() : make_handle<I, cdouble>());
  if (!made) return OZR_SOLVER_NO_MEMORY;
  if (const int error = made->analyse(call)) return error;
  call.handle[1] = &made->data;
  call.handle[0] = static_cast<HandleBase*>(made.release());
  return OZR_SOLVER_SUCCESS;
}

template <class I>
int run(void* handle, const I* maxfct, const I* mnum, const I* type, const I* phase, const I* n, const void* values,
        const I* ia, const I* ja, I* perm, const I* nrhs, I* params, const I* msglvl, void* b, void* x) {
  if (!handle || !phase) return OZR_SOLVER_BAD_INPUT;
  Call<I> call{.handle = static_cast<void**>(handle),
               .values = values,
               .ia = ia,
               .ja = ja,
               .perm = perm,
               .params = params,
               .b = b,
               .x = x};
  if (*phase == OZR_SOLVER_RELEASE) {
    release(call.handle);
    return OZR_SOLVER_SUCCESS;
  }
  if (!call.set_phase(*phase) || !maxfct || !mnum || !type || !n || !params || !msglvl || (call.solves && !nrhs))
    return OZR_SOLVER_BAD_INPUT;
  call.maxfct = *maxfct;
  call.mnum = *mnum;
  call.type = known_type(*type);
  call.n = *n;
  call.nrhs = call.solves ? *nrhs : 0;
  call.msglvl = *msglvl;
  if (call.mnum < 1 || call.mnum > call.maxfct || !call.type || call.n < 0 || call.nrhs < 0)
    return OZR_SOLVER_BAD_INPUT;

  if (call.analyses)
    if (const int error = analyse(call)) return error;
  if (!call.factors && !call.solves) return OZR_SOLVER_SUCCESS;
  if (!call.handle[0]) return OZR_SOLVER_NOT_READY;
  auto* const held = dynamic_cast<Handle<I>*>(static_cast<HandleBase*>(call.handle[0]));
  return held ? held->factor_and_solve(call) : OZR_SOLVER_BAD_INPUT;
}

}  // namespace
}  // namespace ozr::solver

#define EXPORT(infix, I)                                                                                          \
  void ozr_qbx_##infix##quorbex(void* handle, const I* maxfct, const I* mnum, const I* type, const I* phase,      \
                                const I* n, const void* values, const I* ia, const I* ja, I* perm, const I* nrhs, \
                                I* params, const I* msglvl, void* b, void* x, I* error) {                         \
    const int result =                                                                                            \
        ozr::solver::run(handle, maxfct, mnum, type, phase, n, values, ia, ja, perm, nrhs, params, msglvl, b, x); \
    if (error) *error = result;                                                                                   \
  }
OZR_FOR_SOLVER_INDICES(EXPORT)
