// The last resort for indefinite types, where pivots can't be good: because of a given order, 1 x 1 pivots or no
// matching, or because the values have changed since the analysis. It gives B to a solver of its own with the usual
// settings, whose analysis finds pairs for small pivots. A Schur complement can't be refined. So if its pivots are
// still doubtful, B goes to that solver as a general matrix, which has its own last resort.
#include <algorithm>
#include <cmath>
#include <numeric>

#include "common/road.h"
#include "core/service/service.h"
#include "core/solver/call.h"
#include "core/solver/engines/table.h"
#include "core/solver/kernels/dense.h"
#include "core/solver/prepare/matching.h"
#include "core/solver/prepare/sizes.h"

namespace ozr::solver {
namespace {

template <class I, class T>
class Usual : public Engine<I, T> {
 public:
  Usual(SolverData<I>& data, bool as_general)
      : Engine<I, T>(data), type_(as_general ? general_type : data.settings.type) {}

  // The analysis serves later values too. Whoever finds its pivots poor makes a new engine.
  int factor(const Exports<I, T>& exports) override {
    const int64_t marked = data_.settings.schur ? data_.marked : 0;
    Array<T> schur;
    if (marked && !schur.take(data_, marked * marked)) return OZR_SOLVER_NO_MEMORY;
    int error = factor_as(type_, schur.data());
    if (error == OZR_SOLVER_POOR_SOLUTION && marked && !is_general(type_)) {
      solver_ = nullptr;
      error = factor_as(general_type, schur.data());
    }
    if (error == OZR_SOLVER_BAD_INPUT) return OZR_SOLVER_POOR_SOLUTION;  // values out of range once scaled
    if (error && error != OZR_SOLVER_POOR_SOLUTION) return error;        // B's solver sees it by the counts
    if (!solver_) return error;
    data_.factor->counts = solver_->data.factor->counts;
    if (exports.pivots) give_pivots(exports.pivots);
    return marked ? give_schur(schur.data(), exports) : OZR_SOLVER_SUCCESS;
  }

  int solve(const SolveCall<T>& solve) override {
    params_[OZR_SOLVER_OPERATOR] = operator_code(solve.op);
    Call<I> call = this->call();
    call.solves = true;
    call.stage = solve.stage;
    call.nrhs = solve.nrhs;
    call.b = const_cast<T*>(solve.b);
    call.x = solve.x;
    const int error = solver_->factor_and_solve(call);
    if (error == OZR_SOLVER_BAD_INPUT) return OZR_SOLVER_POOR_SOLUTION;     // a vector has left its range
    return error == OZR_SOLVER_POOR_SOLUTION ? OZR_SOLVER_SUCCESS : error;  // B's solver measures
  }

 private:
  using Engine<I, T>::data_;
  static constexpr int64_t general_type = is_complex<T> ? OZR_SOLVER_COMPLEX_GENERAL : OZR_SOLVER_REAL_GENERAL;

  int factor_as(int64_t type, T* schur) {
    type_ = type;
    Call<I> call = this->call();
    call.ia = data_.ia.data();
    call.ja = data_.ja.data();
    call.values = data_.factor->values.template as<T>();
    Both both;
    if (is_general(type)) {
      if (!both.take(data_)) return OZR_SOLVER_NO_MEMORY;
      if (!schur && !solver_) {
        bool singular;
        if (!both.is_singular_by_pattern(data_, singular)) return OZR_SOLVER_NO_MEMORY;
        if (singular) return OZR_SOLVER_POOR_SOLUTION;  // no pivots could help
        OZR_ROAD("solver.as_general");
      }
      call.ia = both.ia.data();
      call.ja = both.ja.data();
      call.values = both.values.data();
    }
    call.perm = data_.row_marks.data();
    call.x = schur;
    call.factors = true;
    if (!solver_)
      if (const int error = analyse(call)) return error;
    return solver_->factor_and_solve(call);
  }

  int analyse(Call<I> call) {
    const Settings& settings = data_.settings;
    if (!(solver_ = make_handle<I, T>())) return OZR_SOLVER_NO_MEMORY;
    params_[OZR_SOLVER_ZERO_BASED] = 1;
    params_[OZR_SOLVER_SINGLE] = std::is_same_v<real_t<T>, float>;
    params_[OZR_SOLVER_REFINEMENT] = -1;  // B's solver refines
    params_[OZR_SOLVER_SCHUR] = settings.schur;
    params_[OZR_SOLVER_EXPORT] = settings.export_diagonals ? OZR_SOLVER_EXPORT_DIAGONALS : 0;
    params_[OZR_SOLVER_OUT_OF_CORE] = settings.out_of_core;
    params_[OZR_SOLVER_MEMORY_MIB] = std::max<int64_t>(settings.memory_bytes >> 20, 1);
    // So that results don't depend on the threads of this call.
    solver_->data.given_domains = data_.domains;
    solver_->data.is_last_resort = true;
    call.analyses = true;
    const int error = solver_->analyse(call);
    if (error) solver_ = nullptr;
    return error;
  }

  Call<I> call() {
    Call<I> call;
    call.handle = words_;
    call.type = type_;
    call.n = data_.order;
    call.params = params_;
    return call;
  }

  // B with both triangles.
  struct Both {
    Array<I> ia, ja;
    Array<T> values;

    bool take(SolverData<I>& data) {
      const int64_t n = data.order, count = 2 * data.ja.size() - n;
      if (!ia.take(data, n + 2, 0) || !ja.take(data, count) || !values.take(data, count)) return false;
      const T* const upper = data.factor->values.template as<T>();
      const auto for_each_entry = [&](auto visit) {
        for (I i = 0; i < n; ++i)
          for (int64_t p = data.ia[i]; p < data.ia[i + 1]; ++p) {
            visit(i, data.ja[p], upper[p]);
            if (data.ja[p] != i) visit(data.ja[p], i, conjugate_if(is_hermitian(data.settings.type), upper[p]));
          }
      };
      for_each_entry([&](I i, I, T) { ++ia[i + 2]; });
      std::partial_sum(ia.begin(), ia.end(), ia.begin());
      for_each_entry([&](I i, I j, T value) {
        const int64_t place = ia[i + 1]++;
        ja[place] = j;
        values[place] = value;
      });
      return true;
    }
    bool is_singular_by_pattern(SolverData<I>& data, bool& singular) const {
      Array<double> log2_size;
      if (!log2_size.take(data, values.size())) return false;
      std::transform(values.begin(), values.end(), log2_size.begin(), [](T v) { return std::log2(size_of(v)); });
      return find_singular_pattern<I>(data, {data.order, ia.data(), ja.data(), log2_size.data()}, singular);
    }
  };

  // visit(place in the order of elimination, row of B), of the first marked block or of all.
  template <class Visit>
  void for_rows_from(int64_t first_block, Visit visit) const {
    for (int64_t block = first_block, k = 0; block < data_.block_count; ++block) {
      const Range rows = data_.rows_of_block(data_.new_to_old[block] - 1);
      for (int64_t i = rows.first; i < rows.end(); ++i) visit(k++, i);
    }
  }

  void give_pivots(T* pivots) const {
    const T* const by_row = static_cast<const T*>(words_[OZR_SOLVER_FIRST_EXPORT + 1]);
    for_rows_from(0, [&](int64_t k, int64_t row) { pivots[k] = by_row[row]; });
  }

  // The rows of `schur` ascend, those of the exports are in the order of elimination.
  int give_schur(const T* schur, const Exports<I, T>& exports) {
    const int64_t size = data_.marked;
    Array<int64_t> number, from;
    if (!number.take(data_, data_.order) || !from.take(data_, size)) return OZR_SOLVER_NO_MEMORY;
    for (int64_t i = 0, k = 0; i < data_.order; ++i) number[i] = data_.row_marks[i] ? k++ : -1;
    for_rows_from(data_.block_count - data_.marked_blocks, [&](int64_t k, int64_t row) { from[k] = number[row]; });
    if (exports.schur)
      for (int64_t i = 0; i < size; ++i)
        for (int64_t j = 0; j < size; ++j) exports.schur[i * size + j] = schur[from[i] * size + from[j]];
    if (!exports.schur_ia) return OZR_SOLVER_SUCCESS;
    const int64_t entries = schur_entries(false, size, size);
    if (!exports.schur_ia->at_least(data_, size + 1) || !exports.schur_ja->at_least(data_, entries) ||
        !exports.schur_values->at_least(data_, entries))
      return OZR_SOLVER_NO_MEMORY;
    for (int64_t i = 0, p = 0; i <= size; ++i) {
      (*exports.schur_ia)[i] = p;
      for (int64_t j = 0; i < size && j <= i; ++j, ++p) {
        (*exports.schur_ja)[p] = j;
        (*exports.schur_values)[p] = schur[from[i] * size + from[j]];
      }
    }
    return OZR_SOLVER_SUCCESS;
  }

  int64_t type_;  // as which B is factored
  std::unique_ptr<Handle<I>> solver_;
  I params_[OZR_SOLVER_WORDS] = {};
  void* words_[OZR_SOLVER_WORDS] = {};  // for the addresses of exports
};

}  // namespace

template <class I, class T>
EnginePointer<I, T> make_usual_engine(SolverData<I>& data, bool as_general) {
  return EnginePointer<I, T>(new Usual<I, T>(data, as_general));
}

#define INSTANTIATE(I, T) template EnginePointer<I, T> make_usual_engine(SolverData<I>&, bool);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
