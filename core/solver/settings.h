// The user's params, checked and put into words.
#pragma once

#include <optional>

#include "core/solver/call.h"

namespace ozr::solver {

// What only the analysis itself needs.
struct AnalysisOptions {
  Settings settings;  // `engine` is the user's number
  // On unless the user's entry is negative; 0 keeps it on.
  bool matching = true;
  int64_t base = 1;
  Storage storage = Storage::scalar;
  int64_t block_size = 1;
  int order = 0;  // an ozr_solver_order

  bool marks() const { return settings.partial || settings.schur; }
};

// Nothing for a value out of range.
template <class I>
std::optional<AnalysisOptions> analysis_options(int64_t type, const I* params) {
  bool valid = true;
  // A bad entry only clears `valid`, and reading goes on. The number returned for it means
  // nothing, so `valid` must be tested after the last call.
  const auto up_to = [&](int entry, int most) {
    valid &= params[entry] >= 0 && params[entry] <= most;
    return static_cast<int>(params[entry]);
  };
  // The limit keeps the shift to bytes in range: 2^30 MiB becomes 2^50 bytes. An entry of 0 takes
  // the default, 1024 << 20 = 2^30 bytes.
  constexpr int most_mib = 1 << 30, default_mib = 1024, only_1x1 = 2;
  // One entry sets both export flags below, so at most one of them can be true.
  const int exported = up_to(OZR_SOLVER_EXPORT, OZR_SOLVER_EXPORT_SPARSE_SCHUR);
  const int64_t mib = up_to(OZR_SOLVER_MEMORY_MIB, most_mib), blocks = params[OZR_SOLVER_BLOCKS];
  // The calls of up_to() in this initializer also do the checking, so `valid` isn't final until
  // `options` is built. The sign of `blocks` picks the storage: 3 gives bsr with blocks of 3, -5
  // gives vbsr with a block size of 1, and 0 or 1 give scalar.
  const AnalysisOptions options{.settings = {.type = type,
                                             .engine = up_to(OZR_SOLVER_ENGINE, OZR_SOLVER_ENGINE_RECORD),
                                             .diagonal_pivots = up_to(OZR_SOLVER_PIVOTING, only_1x1) == only_1x1,
                                             .partial = up_to(OZR_SOLVER_PARTIAL, OZR_SOLVER_MARKED_X),
                                             .schur = up_to(OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_FACTORED),
                                             .export_diagonals = exported == OZR_SOLVER_EXPORT_DIAGONALS,
                                             .sparse_schur = exported == OZR_SOLVER_EXPORT_SPARSE_SCHUR,
                                             .refactor_changes = up_to(OZR_SOLVER_REFACTOR_CHANGES, 1) == 1,
                                             .inverted_blocks = up_to(OZR_SOLVER_INVERTED_BLOCKS, 1) == 1,
                                             .out_of_core = params[OZR_SOLVER_OUT_OF_CORE] != 0,
                                             .memory_bytes = (mib ? mib : default_mib) << 20},
                                .matching = params[OZR_SOLVER_MATCHING] >= 0,
                                .base = params[OZR_SOLVER_ZERO_BASED] ? 0 : 1,
                                .storage = blocks > 1   ? Storage::bsr
                                           : blocks < 0 ? Storage::vbsr
                                                        : Storage::scalar,
                                .block_size = std::max<int64_t>(blocks, 1),
                                .order = up_to(OZR_SOLVER_ORDER, OZR_SOLVER_ORDER_RETURNED)};
  // These rules join several entries, so no single range check can cover them: an order other than
  // 0 excludes marked rows, and a sparse Schur export needs a Schur complement.
  valid &= blocks >= -100 && !(options.order && options.marks()) &&
           (options.settings.schur || !options.settings.sparse_schur);
  return valid ? std::optional(options) : std::nullopt;
}

// The drivers' copy. There 0 means "off", so Bunch-Kaufman pivots need a 1, and their own scaling stays 0.
template <class I>
void resolve_parameters(const AnalysisOptions& options, const I* params, I* resolved) {
  // Only the listed entries and the pivoting are written. All others keep what the caller put into
  // `resolved`.
  for (const int entry : {OZR_SOLVER_PARTIAL, OZR_SOLVER_SCHUR, OZR_SOLVER_BLOCKS, OZR_SOLVER_REFACTOR_CHANGES,
                          OZR_SOLVER_INVERTED_BLOCKS, OZR_SOLVER_ENGINE, OZR_SOLVER_OUT_OF_CORE})
    resolved[entry] = params[entry];
  // The user's 0 and 1 both become 1 here; only 2 stays 2.
  resolved[OZR_SOLVER_PIVOTING] = options.settings.diagonal_pivots ? 2 : 1;
}

struct SolveOptions {
  Op op = Op::plain;
  bool in_place = false;
  int64_t refinement = 0;
  int64_t digits = 0;  // of an iteration on new values
};

template <class I>
std::optional<SolveOptions> solve_options(const I* params) {
  const I op = params[OZR_SOLVER_OPERATOR];
  // The operator is checked before op_of_code() sees it, and a negative number of digits is
  // refused too. The refinement isn't limited here and passes on with its sign.
  if (op < OZR_SOLVER_PLAIN || op > OZR_SOLVER_TRANSPOSED || params[OZR_SOLVER_ITERATE] < 0) return std::nullopt;
  // The values go in by position, so they must follow the order of the fields. The last two have
  // the same type, and swapping them would still compile.
  return SolveOptions{op_of_code(op), params[OZR_SOLVER_IN_PLACE] != 0, params[OZR_SOLVER_REFINEMENT],
                      params[OZR_SOLVER_ITERATE]};
}

}  // namespace ozr::solver
