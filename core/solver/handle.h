// The phases of the solver for one index and element type: everything between the user's call and an engine.
// analyse.cpp has the first phase, factor_and_solve.cpp the others.
#pragma once

#include <optional>
#include <string_view>

#include "core/solver/engines/table.h"
#include "core/solver/exported.h"
#include "core/solver/iterative/system.h"
#include "core/solver/prepare/prepared.h"
#include "core/solver/settings.h"
#include "core/solver/symbolic/analysis.h"
#include "core/solver/threaded.h"
#include "core/solver/vectors.h"

namespace ozr::solver {

constexpr int64_t mebibytes(int64_t bytes) { return (bytes + (1 << 20) - 1) >> 20; }

template <class I, class T>
class Solver : public Handle<I> {
 public:
  ~Solver() override {
    for (Slot* slot : slots_) delete slot;
  }
  int analyse(const Call<I>& call) override;
  int factor_and_solve(const Call<I>& call) override;

 protected:
  using Handle<I>::data;

  // What the cluster solver does in its own way.
  virtual const EngineRow<I, T>* find_engine(int number) const { return choose_engine<I, T>(number, data.settings); }
  virtual int find_structure(const AnalysisWishes<I>& wishes) { return analyse_structure(data, wishes); }
  virtual EnginePointer<I, T> make_engine(int64_t factor) {
    return data.irreducible.count() ? make_pivoting_engine<I, T>(data) : engine_->make(data);
  }
  virtual bool offers_last_resort() const { return true; }

 private:
  using Rule = Verdict<real_t<T>>;
  struct Slot : Allocated {
    Factor<I> factor;
    Scales<I, T> scales;
    EnginePointer<I, T> engine;
    bool valid = false;
    bool lapsed = false;             // the factor made room for a better one, which failed
    bool last_resort = false;        // the engine is the one that takes over where the first factor is poor
    bool outgrown = false;           // a new analysis may find better pivots for these values
    int64_t lost_at_best = 0;        // pivots that the last resort replaced with an analysis of the same values
    std::optional<bool> as_general;  // whether the engine takes an indefinite B for a general one, once that was tried
    RowNorms norms[2];               // plain, transposed
    std::optional<bool> sound;       // what a trial said of the factor, once there was need of one
  };

  UserPattern<I> pattern_of(const Call<I>& call) const {
    return {call.n, options_.block_size, options_.base, !is_general(call.type), call.ia, call.ja};
  }
  void begin_call(const Call<I>& call) {
    data.nthreads = allowed_threads();
    data.message_level = call.msglvl;
  }

  bool take_slots(int64_t count);
  bool find_long_sums();
  int read_marks(const I* perm);
  int read_order(const I* perm, Array<I>& order);
  AnalysisWishes<I> wishes_for(const I* given_order);
  int write_order(I* perm);

  int64_t columns_at_once(const Call<I>& call) const;
  int factor_and_solve_at_once(const Call<I>& call);
  int check(const Call<I>& call, const SolveOptions& options) const;
  void set_tolerance(Factor<I>& factor, double largest) const;
  uint64_t fingerprint_of_values(const Call<I>& call) const {
    const std::string_view bytes(static_cast<const char*>(call.values), prepared_.given_values() * sizeof(T));
    return std::hash<std::string_view>()(bytes);
  }
  int take_new_values(const Call<I>& call, Slot& slot);
  int factor(const Call<I>& call, Slot& slot, const SolveCall<T>* first_solve);
  bool has_last_resort(const Slot& slot) const;
  bool may_be_general(const Slot& slot) const;
  int factor_as_general(const Call<I>& call, Slot& slot);
  bool needs_last_resort(const PivotCounts& counts) const;
  int take_last_resort(const Call<I>& call, Slot& slot, const Exports<I, T>& exports);
  int replace_factor(const Call<I>& call, Slot& slot);
  int factor_again(const Call<I>& call, Slot& slot);
  int factor_with_new_scales(Slot& slot, bool by_matching, const Exports<I, T>& exports);
  bool by_matching() const { return !data.irreducible.count(); }  // the scales that a factorization begins with
  // Whether the first factorization of the last resort would only repeat that of B.
  bool is_pivoted(const Slot& slot) const { return data.irreducible.count() && slot.scales; }
  bool hides_pivots(const Factor<I>& factor) const;
  int find_hidden_pivots(Slot& slot, const Exports<I, T>& exports);
  int iterate_on_new_values(const Call<I>& call, const SolveOptions& options, Slot& slot, const SolveCall<T>& solve);
  int solve_well(const Call<I>& call, const SolveOptions& options, Slot& slot, const SolveCall<T>& solve, bool solved);
  int try_factor(Slot& slot, bool without_marks, bool& sound);
  bool hides_b(const SolveCall<T>& solve, const Factor<I>& factor) const;
  void keep_little(int64_t nrhs);

  AnalysisOptions options_;
  uint64_t fingerprint_ = 0, analysed_values_ = 0;  // of the pattern and of its values
  Prepared<I, T> prepared_{data};
  Exported<I, T> exported_{data};
  const EngineRow<I, T>* engine_ = nullptr;
  bool has_long_sums_ = false;
  Array<Slot*> slots_;
  Array<Factor<I>*> factors_;  // those of the slots, for the drivers that pick one by its number
  Vectors<I, T> vectors_{data};
};

}  // namespace ozr::solver
