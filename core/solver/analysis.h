// One analysis of the user's matrix A: how B is made of it (prepare/), the structure of B's factors, and the engine
// that suits. A handle begins with the one that its user asked for, and may get others (attempt.h).
#pragma once

#include "core/solver/engines/table.h"
#include "core/solver/exported.h"
#include "core/solver/prepare/prepared.h"
#include "core/solver/prepare/vectors.h"
#include "core/solver/settings.h"
#include "core/solver/symbolic/analysis.h"
#include "core/solver/threaded.h"

namespace ozr::solver {

template <class I, class T>
class Analysis {
 public:
  explicit Analysis(SolverData<I>& data) : data(data) {}
  virtual ~Analysis() = default;

  // The pattern is valid, and the record has its order and marks. `given_order` may be null. Both give an
  // ozr_solver_error; the second means that no engine offers what is asked.
  int set(const AnalysisOptions& wanted, const I* params);
  int run(const UserPattern<I>& user, const T* values, const I* given_order);

  bool is_diagonal() const { return engine->number == engine_diagonal; }

  SolverData<I>& data;
  AnalysisOptions options;
  Prepared<I, T> prepared{data};
  Exported<I, T> exported{data};
  Vectors<I, T> vectors{data};
  const EngineRow<I, T>* engine = nullptr;
  bool has_long_sums = false;
  int64_t factor_values = 0;

  // What the cluster solver does in its own way.
  virtual EnginePointer<I, T> make_engine(int64_t factor) {
    return data.irreducible.count() ? make_pivoting_engine<I, T>(data) : engine->make(data);
  }

 protected:
  virtual const EngineRow<I, T>* find_engine(int number) const { return choose_engine<I, T>(number, data.settings); }
  virtual int find_structure(const AnalysisWishes<I>& wishes) { return analyse_structure(data, wishes); }

 private:
  bool find_long_sums();
  AnalysisWishes<I> wishes_for(const I* given_order);
};

}  // namespace ozr::solver
