// An engine is a schedule for the kernels: it fills the arguments of its threaded drivers from the record and calls
// them. It sees only B, with the drivers' own scaling switched off, and rows in the order of B.
//
// There is one engine object for each factor of an analysis. During its calls `data.factor` is that factor,
// `data.nthreads` is what the caller allows now, and `data.parameters` are up to date. All give an ozr_solver_error.
#pragma once

#include <limits>
#include <memory>
#include <optional>

#include "core/service/regions.h"
#include "core/solver/data.h"
#include "ozr/serv.h"

namespace ozr::solver {

// What a factorization hands out beside the factor, where the settings ask for it.
template <class I, class T>
struct Exports {
  T* schur = nullptr;   // marked x marked, by rows, in the order of elimination
  T* pivots = nullptr;  // the diagonal of D or U, or the squares of Cholesky's, by scalar column in the factor's order
  // Only from engines with an order of their own: the row and the column of B that each pivot was in. They are -1
  // before.
  I *pivot_rows = nullptr, *pivot_columns = nullptr;
  // The same in sparse form, from 0, for the engine to take and fill. Every row is full, or for symmetric types full up
  // to the diagonal.
  Array<I>* schur_ia = nullptr;
  Array<I>* schur_ja = nullptr;
  Array<T>* schur_values = nullptr;

  // Makes room for the sparse form. False without memory.
  bool take_sparse_schur(SolverData<I>& data) const {
    const int64_t size = data.marked, entries = schur_entries(data.method().has_u(), size, size);
    return entries <= std::numeric_limits<I>::max() && schur_ia->at_least(data, size + 1) &&
           schur_ja->at_least(data, entries) && schur_values->at_least(data, entries);
  }
  // And fills all but the values.
  bool take_sparse_schur_with_pattern(SolverData<I>& data) const {
    if (!take_sparse_schur(data)) return false;
    const bool general = data.method().has_u();
    I p = (*schur_ia)[0] = 0;
    for (int64_t i = 0; i < data.marked; ++i) {
      for (int64_t j = 0; j < (general ? data.marked : i + 1); ++j) (*schur_ja)[p++] = j;
      (*schur_ia)[i + 1] = p;
    }
    return true;
  }
};

// x := op(B)^-1 b, or a stage of it. Both have `order` rows, and are different arrays.
//
// With a Schur complement the forward stage also solves with D, the diagonal stage solves with the complement on the
// marked rows, and the backward stage begins from the marked rows. In a partial solve b is already zero where it counts
// as zero, and rows of x that are not asked for may be left with anything.
template <class T>
struct SolveCall {
  Op op = Op::plain;
  Stage stage = Stage::all;
  int64_t nrhs = 1;  // at least 1
  const T* b = nullptr;
  T* x = nullptr;
  int partial = 0;  // what it may leave out: nothing, or SolverData::partial()
};

template <class I, class T>
class Engine : public Allocated {
 public:
  explicit Engine(SolverData<I>& data) : data_(data) {}
  virtual ~Engine() = default;

  // Factors `data.factor->values`, and sets the counts. A failure leaves no valid factor.
  virtual int factor(const Exports<I, T>& exports) = 0;
  virtual int solve(const SolveCall<T>& call) = 0;

  // For engines that gain by knowing of the first solve in advance.
  virtual int factor_and_solve(const Exports<I, T>& exports, const SolveCall<T>& call) {
    const int error = factor(exports);
    return error ? error : solve(call);
  }
  // Improves call.x by at most so many steps of the engine's own driver. Nothing where it has none.
  virtual std::optional<int> refine(const SolveCall<T>& call, int64_t most_steps, int64_t& steps_taken) {
    return std::nullopt;
  }

 protected:
  SolverData<I>& data_;
};

// A thread has to be given some tens of microseconds of work to be of use.
template <class I>
int64_t threads_worth(const SolverData<I>& data) {
  const int64_t most = std::clamp<int64_t>(data.nthreads, 1, data.supernode_count);
  if (!ozr_serv_get_dynamic()) return most;
  constexpr int64_t entries_a_thread = 10000, entries_a_microsecond = 250;
  const int64_t entries = data.l_size() + data.u_size();
  return core::useful_threads(std::clamp<int64_t>(entries / entries_a_thread, 1, most),
                              static_cast<double>(entries) / entries_a_microsecond, {.late = 30, .regions = 2});
}

// Null without memory. table.cpp says what each engine offers, and makes them.
template <class I, class T>
using EnginePointer = std::unique_ptr<Engine<I, T>>;

}  // namespace ozr::solver
