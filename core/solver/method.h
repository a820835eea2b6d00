// The words that all of the solver shares: how a matrix is factored, which system is solved, and how much of it.
#pragma once

#include <algorithm>
#include <cstdint>

#include "ozr/solver.h"

namespace ozr::solver {

enum class Kind {
  cholesky,       // L L^H
  diagonal,       // L D L^T or L D L^H with 1 x 1 pivots
  bunch_kaufman,  // the same with 1 x 1 and 2 x 2 pivots
  lu,
};

struct Method {
  Kind kind = Kind::cholesky;
  bool hermitian = false;  // a mirrored entry is the conjugate; false for real types

  bool has_u() const { return kind == Kind::lu; }
  bool has_d() const { return kind == Kind::diagonal || kind == Kind::bunch_kaufman; }
};

constexpr bool is_general(int64_t type) {
  return type == OZR_SOLVER_REAL_GENERAL || type == OZR_SOLVER_COMPLEX_GENERAL;
}
constexpr bool is_definite(int64_t type) {
  return type == OZR_SOLVER_REAL_DEFINITE || type == OZR_SOLVER_COMPLEX_DEFINITE;
}
constexpr bool is_hermitian(int64_t type) {
  return type == OZR_SOLVER_COMPLEX_DEFINITE || type == OZR_SOLVER_COMPLEX_HERMITIAN;
}
constexpr bool is_real_type(int64_t type) {
  return type == OZR_SOLVER_REAL_DEFINITE || type == OZR_SOLVER_REAL_SYMMETRIC || type == OZR_SOLVER_REAL_GENERAL;
}
constexpr bool is_complex_type(int64_t type) {
  return is_hermitian(type) || type == OZR_SOLVER_COMPLEX_SYMMETRIC || type == OZR_SOLVER_COMPLEX_GENERAL;
}
constexpr Method method_of(int64_t type, bool diagonal_pivots) {
  const Kind indefinite = diagonal_pivots ? Kind::diagonal : Kind::bunch_kaufman;
  return {is_general(type) ? Kind::lu : is_definite(type) ? Kind::cholesky : indefinite, is_hermitian(type)};
}

// Numbered as most drivers do. Beware: params[OZR_SOLVER_OPERATOR] has 1 and 2 the other way round.
enum class Op { plain = 0, transposed = 1, conjugate_transposed = 2 };
constexpr Op op_of(int64_t word) {
  return word == 0 ? Op::plain : word == 1 ? Op::transposed : Op::conjugate_transposed;
}
constexpr Op op_of_code(int64_t code) {
  return code == OZR_SOLVER_PLAIN                  ? Op::plain
         : code == OZR_SOLVER_CONJUGATE_TRANSPOSED ? Op::conjugate_transposed
                                                   : Op::transposed;
}
constexpr int operator_code(Op op) {
  return op == Op::plain        ? OZR_SOLVER_PLAIN
         : op == Op::transposed ? OZR_SOLVER_TRANSPOSED
                                : OZR_SOLVER_CONJUGATE_TRANSPOSED;
}
// The simplest operator that gives the same as `op`: a matrix may equal its transpose or its adjoint.
constexpr Op simplest(Op op, bool complex, bool general, bool hermitian) {
  const bool conjugated = complex && op == Op::conjugate_transposed;
  if (op == Op::plain || (!general && hermitian == conjugated)) return Op::plain;
  return conjugated ? Op::conjugate_transposed : Op::transposed;
}

enum class Stage { all = 0, forward = 1, diagonal = 2, backward = 3 };
constexpr bool runs(Stage asked, Stage stage) { return asked == Stage::all || asked == stage; }

// Whether the structure of a factor counts scalar rows, blocks of one size, or blocks of varying size.
enum class Storage { scalar, bsr, vbsr };

struct PivotCounts {
  int64_t replaced = 0;
  int64_t positive = 0, negative = 0;  // eigenvalues of D, or columns of a Cholesky factor; not for LU or complex D
  double growth = 0;   // the largest entry of the factors beside that of B; infinite if one is not a number
  int64_t kept = 0;    // of the replaced pivots: those that may be nothing but rounding errors, but serve as they are
  int64_t values = 0;  // of the factors, if an engine sought the pivots anywhere

  PivotCounts& operator+=(const PivotCounts& other) {
    replaced += other.replaced;
    positive += other.positive;
    negative += other.negative;
    growth = std::max(growth, other.growth);
    kept += other.kept;
    values += other.values;
    return *this;
  }
};

}  // namespace ozr::solver
