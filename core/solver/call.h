// One call of the user's entry, and what a handle holds. The cluster solver's entry uses the same.
#pragma once

#include <memory>

#include "core/service/service.h"
#include "core/solver/data.h"
#include "core/solver/threaded.h"

namespace ozr::solver {

// clang-format off
#define OZR_QBX_ENTRY(X, I) \
  X(void*, handle) X(const I*, maxfct) X(const I*, mnum) X(const I*, type) X(const I*, phase) X(const I*, n) \
  X(const void*, values) X(const I*, ia) X(const I*, ja) X(I*, perm) X(const I*, nrhs) X(I*, params) \
  X(const I*, msglvl) X(void*, b) X(void*, x)
template <class I> struct EntryArguments { OZR_QBX_ENTRY(OZR_FIELD, I) };
// clang-format on

// Word 2 of a handle in use points to it, which tells it from one that wasn't zeroed.
inline constinit char handle_mark = 0;

template <class I>
struct Call {
  void** handle = nullptr;
  int64_t maxfct = 1, mnum = 1;
  int64_t type = 0;  // an ozr_solver_type, without the second names of the general ones
  int64_t n = 0, nrhs = 0, msglvl = 0;
  int64_t first_column = 0;  // where right sides come in parts
  bool releases = false, analyses = false, factors = false, solves = false;
  Stage stage = Stage::all;
  bool is_judged = false;  // by the caller, where it is a stage
  const void* values = nullptr;
  const I *ia = nullptr, *ja = nullptr;
  I *perm = nullptr, *params = nullptr;
  void *b = nullptr, *x = nullptr;
  const char* fault = nullptr;  // what `read` found wrong

  // Bad input, and the reason for those who want messages.
  int refuse(const char* reason) const {
    if (msglvl) ozr_serv_printf_s("Quorbex: %s\n", reason);
    return OZR_SOLVER_BAD_INPUT;
  }

  // Gives the error, with the reason where that is the matrix.
  int explain(int error) const {
    if (!msglvl) return error;
    if (error == OZR_SOLVER_NOT_DEFINITE)
      ozr_serv_printf_s("Quorbex: the matrix isn't definite, as a pivot is not positive\n");
    if (error == OZR_SOLVER_POOR_SOLUTION)
      ozr_serv_printf_s("Quorbex: %s, as a rule because the matrix is singular or nearly so; %ld pivots replaced\n",
                        solves ? "x doesn't solve the system" : "the Schur complement or diagonal lost its digits",
                        int64_t{params[OZR_SOLVER_REPLACED_PIVOTS]});
    return error;
  }

  // Checks what needs no handle, and prints nothing. Gives an ozr_solver_error.
  int read(const EntryArguments<I>& a) {
    if (!a.handle || !a.phase) return OZR_SOLVER_BAD_INPUT;
    *this = {.handle = static_cast<void**>(a.handle),
             .releases = *a.phase == OZR_SOLVER_RELEASE,
             .values = a.values,
             .ia = a.ia,
             .ja = a.ja,
             .perm = a.perm,
             .params = a.params,
             .b = a.b,
             .x = a.x};
    const bool known = !handle[0] || handle[2] == &handle_mark;
    if (releases) return known ? OZR_SOLVER_SUCCESS : OZR_SOLVER_BAD_INPUT;
    msglvl = a.msglvl ? *a.msglvl : 0;
    if (!set_phase(*a.phase)) fault = "the phase is unknown";
    else if (!a.maxfct || !a.mnum || !a.type || !a.n || !params || !a.msglvl || (solves && !a.nrhs))
      fault = "an argument is null";
    else if (!known) fault = "the handle wasn't zero before its first call";
    if (fault) return OZR_SOLVER_BAD_INPUT;
    maxfct = *a.maxfct;
    mnum = *a.mnum;
    type = *a.type;
    if (type == 1) type = OZR_SOLVER_REAL_GENERAL;
    if (type == 3) type = OZR_SOLVER_COMPLEX_GENERAL;
    n = *a.n;
    nrhs = solves ? *a.nrhs : 0;
    const bool precision = !analyses || params[OZR_SOLVER_SINGLE] == 0 || params[OZR_SOLVER_SINGLE] == 1;
    if (!is_real_type(type) && !is_complex_type(type)) fault = "the type of the matrix is unknown";
    else if (!precision) fault = "OZR_SOLVER_SINGLE is neither 0 nor 1: are params zero but for what you set?";
    else if (mnum < 1 || mnum > maxfct) fault = "mnum is not one of 1 to maxfct";
    else if (n < 0 || nrhs < 0) fault = "n or nrhs is negative";
    return fault ? OZR_SOLVER_BAD_INPUT : OZR_SOLVER_SUCCESS;
  }

 private:
  // False for an unknown phase.
  bool set_phase(int64_t phase) {
    analyses = phase >= OZR_SOLVER_ANALYSE && phase <= OZR_SOLVER_ANALYSE_FACTOR_SOLVE;
    const bool staged = phase >= OZR_SOLVER_FORWARD && phase <= OZR_SOLVER_BACKWARD;
    const bool both = phase == OZR_SOLVER_FACTOR_SOLVE || phase == OZR_SOLVER_ANALYSE_FACTOR_SOLVE;
    factors = both || phase == OZR_SOLVER_FACTOR || phase == OZR_SOLVER_ANALYSE_FACTOR;
    solves = both || staged || phase == OZR_SOLVER_SOLVE;
    if (staged) stage = static_cast<Stage>(phase - OZR_SOLVER_FORWARD + static_cast<int>(Stage::forward));
    return analyses || factors || solves;
  }
};

// body(element) with the element type of an analysis.
template <class I, class Body>
auto with_element(const Call<I>& call, Body body) {
  const bool single = call.params[OZR_SOLVER_SINGLE];
  if (is_real_type(call.type)) return single ? body(float()) : body(double());
  return single ? body(cfloat()) : body(cdouble());
}

// Word 0 of a handle points to it, and word 1 to its record.
struct HandleBase : Allocated {
  explicit HandleBase(size_t index_bytes) : index_bytes(index_bytes) {}
  virtual ~HandleBase() = default;

  const size_t index_bytes;  // of the entry that made it
};

// Both give an ozr_solver_error.
template <class I>
struct Handle : HandleBase {
  SolverData<I> data;

  Handle() : HandleBase(sizeof(I)) {}
  virtual int analyse(const Call<I>& call) = 0;
  // Whichever of the two the call asks for.
  virtual int factor_and_solve(const Call<I>& call) = 0;
};

// Null without memory.
template <class I, class T>
std::unique_ptr<Handle<I>> make_handle();

template <class I>
int analyse_and_keep(std::unique_ptr<Handle<I>> made, const Call<I>& call) {
  if (const int error = made->analyse(call)) return error;
  call.handle[1] = &made->data;
  call.handle[2] = &handle_mark;
  call.handle[0] = static_cast<HandleBase*>(made.release());
  return OZR_SOLVER_SUCCESS;
}

inline void release(void** handle) {
  delete static_cast<HandleBase*>(handle[0]);
  std::fill_n(handle, OZR_SOLVER_WORDS, nullptr);
}

}  // namespace ozr::solver
