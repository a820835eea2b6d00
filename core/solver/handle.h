// The phases of the solver for one index and element type: everything between the user's call and an engine.
// analyse.cpp has the first phase, factor_and_solve.cpp the others, and ladder.cpp what follows where a factor is poor.
#pragma once

#include "core/solver/attempt.h"

namespace ozr::solver {

constexpr int64_t mebibytes(int64_t bytes) { return (bytes + (1 << 20) - 1) >> 20; }

// A handle is the analysis that its user asked for, with the factors.
template <class I, class T>
class Solver : public Handle<I>, public Analysis<I, T> {
 public:
  Solver() : Analysis<I, T>(Handle<I>::data) {}
  ~Solver() override {
    for (auto* slot : slots_) delete slot;
  }
  int analyse(const Call<I>& call) override;
  int factor_and_solve(const Call<I>& call) override;

 protected:
  using Handle<I>::data;

 private:
  using Rule = Verdict<real_t<T>>;
  static constexpr bool is_single = std::is_same_v<real_t<T>, float>;
  using Analysis<I, T>::options, Analysis<I, T>::prepared;
  using Slot = solver::Slot<I, T>;
  using Attempt = solver::Attempt<I, T>;

  UserPattern<I> pattern_of(const Call<I>& call) const {
    return {call.n, options.block_size, options.base, !is_general(call.type), call.ia, call.ja};
  }
  void begin_call(const Call<I>& call) {
    data.nthreads = allowed_threads();
    data.message_level = call.msglvl;
  }

  // analyse.cpp
  bool take_slots(int64_t count);
  int read_marks(const I* perm);
  int read_order(const I* perm, Array<I>& order);
  int write_order(I* perm);

  // A solve on its way.
  struct Solving {
    const Call<I>& call;
    const SolveOptions& options;
    const SolveCall<T> user;
    SolveCall<T> inner = {};        // as the engines get it
    int64_t begun = 0, solved = 0;  // the numbers of the attempts for which `inner` is right, and has a solution
    Rung above = Rung::top;         // the attempt that could follow
  };

  // factor_and_solve.cpp
  int64_t columns_at_once(const Call<I>& call) const;
  int factor_and_solve_at_once(const Call<I>& call);
  int check(const Call<I>& call, const SolveOptions& wanted) const;
  // Solutions can only be refined and judged as a whole. So A counts as the diagonal matrix, or as the right factor of
  // a general type, and the other stages copy. Not where their vectors are of use: with the factors of a definite
  // matrix, and around a Schur complement.
  bool solves_in_one_stage() const { return !is_definite(data.settings.type) && !data.settings.schur; }
  int take_new_values(const Call<I>& call, Slot& slot, double& largest);
  int factor(Slot& slot, Solving& solving);
  int begin_solve(Slot& slot, Solving& solving);
  int solve(Slot& slot, Solving& solving);
  int solve_with(Attempt& attempt, Solving& solving);
  int judge(Attempt& attempt, const System<I, T>& system, RowNorms& norms, Solving& solving, const SolveCall<T>& solve);
  int iterate_on_new_values(Slot& slot, Solving& solving);
  int iterate_with(Slot& slot, Solving& solving);
  bool hides_b(const SolveCall<T>& solve, const Factor<I>& factor) const;
  void keep_little(int64_t nrhs);

  // stages.cpp
  int solve_stage(Attempt& attempt, Solving& solving);
  bool keep_b(const Solving& solving);
  const T* known_b(const Solving& solving) const;

  // ladder.cpp
  // What a factorization hands out. Nothing during a solve.
  struct Output {
    T* x = nullptr;
    void** handle = nullptr;
  };
  Rung next(Slot& slot, bool whole = false) const;
  // As far as the best precision can tell.
  static bool is_singular(const Attempt& attempt) {
    return !is_single && (attempt.norms[0].singular || attempt.norms[1].singular);
  }
  bool may_need_analysis(Slot& slot) const;
  bool is_curable(Slot& slot) const;
  bool fits_in_memory() const;
  bool hides_pivots(const Attempt& attempt) const;
  bool is_dear(Rung above) const;
  int climb(Slot& slot, Rung above, const Output& output, bool for_steps = false);
  int compare(Attempt& made, const Attempt& old, bool& better);
  bool may_save_steps(Slot& slot, Rung above) const;
  int save_steps(Slot& slot);
  int analyse_anew(const Slot& slot, Rung rung, std::unique_ptr<OwnAnalysis<I, T>>& made, bool& singular);
  int make(Slot& slot, Attempt& attempt, const Output& output);
  int make_ready(Slot& slot, const Output& output);
  int factor(Attempt& attempt, double largest, const Output& output, const SolveCall<T>* first_solve = nullptr);
  int factor_into(Exported<I, T>& exported, Attempt& attempt, const Output& output, const SolveCall<T>* first_solve);
  int make_schur_exact(Attempt& attempt, const Exports<I, T>& exports);
  int judge_factor(Attempt& attempt, Rung above, bool& good, bool& has_signs);
  int try_factor(Attempt& attempt);
  static int try_signs(Attempt& attempt);
  int check_signs(Attempt& attempt) const;

  uint64_t fingerprint_ = 0;  // of the user's pattern
  Array<Slot*> slots_;
  Array<Factor<I>*> factors_;  // those of the slots, for the drivers that pick one by its number
};

}  // namespace ozr::solver
