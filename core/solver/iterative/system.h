// op(B) x = b with a factor at hand, and the iterations that make a good solution of an approximate one.
#pragma once

#include <optional>

#include "common/callback.h"
#include "core/solver/engines/engine.h"
#include "core/solver/iterative/product.h"
#include "core/solver/iterative/verdict.h"
#include "core/solver/prepare/scales.h"

namespace ozr::solver {

// Of op(B), found once for a factor. All but the first three wait until a large solution needs them.
struct RowNorms {
  double of_a = 0, of_b = 0;  // the largest sums of sizes in a row of op(A) and of op(B); 0 until they are first needed
  double unevenness = 1;      // what the scales of B would make up for if it has none
  double condition = 0;       // the largest sum in a row of |op(B)^-1| |op(B)|, in even units, as the factor has it
  std::optional<bool> singular_pattern;  // no values could make it regular
  bool singular = false;                 // a solve has shown it
};

template <class I, class T>
struct System;
// These are false without memory.
template <class I, class T>
bool find_norms(const System<I, T>& system, RowNorms& norms);
template <class I, class T>
bool find_singular_pattern(const System<I, T>& system, RowNorms& norms);
template <class I, class T>
int find_condition(const System<I, T>& system, RowNorms& norms);
// terms += |op(B)| |x|, where values that may be meant as zeros have some size.
template <class I, class T>
void add_terms(const System<I, T>& system, const T* x, double* terms);

template <class I, class T>
struct System {
  SolverData<I>& data;
  const Scales<I, T>& scales;
  Engine<I, T>& engine;
  Op op;
  const T* values;  // of B

  // Or the factor is that of other values.
  bool is_factored() const { return values == data.factor->values.template as<T>(); }
  void multiply(const T* x, T* y) const { multiply_by_b(data, values, op, x, y); }
  int solve(int64_t nrhs, const T* b, T* x) const { return engine.solve({.op = op, .nrhs = nrhs, .b = b, .x = x}); }
};

// These give an ozr_solver_error.

struct Demand {
  Purpose purpose = Purpose::solution;
  bool strict = false;  // as good as another factor would make it, which is cheaper than to insist on this by GMRES
  int64_t most_steps = 0;
  bool every_row = false;  // a better factor may keep equations that are lost among larger ones
  bool is_exact = false;   // x comes from a higher precision, and only what b has lost in this one can be wrong
};
// Of all columns, and of what was there before.
struct Refined {
  int64_t steps = 0;
  double backward_error = 0;  // infinite where that says nothing, because the matrix may be singular
  double worst_row = 0;       // beside its own terms
};
// Measures x, refines it where that is needed, and gives the verdict.
template <class I, class T>
int refine(const System<I, T>& system, RowNorms& norms, int64_t nrhs, const T* b, T* x, const Demand& demand,
           Refined& refined);

// For what can't be measured. `left` keeps what was worse there already.
template <class I, class T>
int try_factor(const System<I, T>& system, RowNorms& norms, Trial& left);

// Whether the rows without a mark are singular by themselves, as far as twice the digits can tell. Then there is no S,
// though one may seem right: where the marked rows don't meet the null space.
template <class I, class T>
int find_singular_others(const System<I, T>& system, bool& singular);
// Whether S v is right in every row for a random v, where S was handed out. That is half the work of a trial.
template <class I, class T>
int compare_schur(const System<I, T>& system, const Exports<I, T>& schur, bool& right);
// The error of a Schur complement that was handed out, beside its size: the larger of those in B and in A. `lost` are
// the rows that are not exact, and it is useless if one of them has lost more than half of its digits.
template <class I, class T>
int try_schur(const System<I, T>& system, const Exports<I, T>& schur, double& error_of_s, bool& useless,
              Array<bool>& lost);

// What is asked of op(B) x = b. Marked rows are those of a Schur complement S.
enum class Sought {
  all,     // x
  others,  // its rows without a mark, which solve their equations for the marked ones that x has
  left,    // what the marked equations leave of b then, in the marked rows of x
  marked,  // the marked rows of x, where b is zero in the others: they solve with S
};
// It is as exact as T can hold it, whatever the factor. `error` is what may be missing. No b counts as zeros.
template <class I, class T>
int solve_exactly(const System<I, T>& system, Sought sought, int64_t columns, const T* b, T* x, double& error);
// Corrects x in the same way, until it serves.
template <class I, class T>
int correct_exactly(const System<I, T>& system, const T* b, T* x, int64_t most_steps, int64_t& steps,
                    Callback<bool()> serves);
// So it makes rows of S anew, a few at once.
template <class I, class T>
int make_schur(const System<I, T>& system, const Exports<I, T>& schur, const Array<bool>& rows, int64_t at_once,
               double& error_of_s);
// By rows, all of it. False without memory.
template <class I, class T>
bool copy_schur(SolverData<I>& data, const Exports<I, T>& schur, Array<T>& copy);

// What the signs of the pivots are worth where entries grew beside replaced pivots.
enum class Signs {
  right,  // they are those of the eigenvalues of B
  unsure,
  none,  // B looks singular, and other pivots would tell no more
};
template <class I, class T>
int try_signs(const System<I, T>& system, Signs& signs);

// Solves by conjugate gradients squared, for values that are no longer those of the factor.
template <class I, class T>
int iterate(const System<I, T>& system, int64_t nrhs, const T* b, T* x, int64_t digits, int64_t& steps);

}  // namespace ozr::solver
