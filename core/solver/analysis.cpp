// The analysis: prepare B, choose the engine, and find the structure of the factors.
#include "core/solver/analysis.h"

#include "core/service/service.h"
#include "core/solver/iterative/verdict.h"
#include "platform/pages.h"

namespace ozr::solver {

// find_engine comes last because it chooses by data.settings, which must hold the new wishes by
// then. Null from it becomes OZR_SOLVER_NOT_OFFERED.
template <class I, class T>
int Analysis<I, T>::set(const AnalysisOptions& wanted, const I* params) {
  options = wanted;
  data.settings = options.settings;
  data.parameters = data.resolved_parameters;
  resolve_parameters(options, params, data.parameters);
  engine = find_engine(data.settings.engine);
  return engine ? OZR_SOLVER_SUCCESS : OZR_SOLVER_NOT_OFFERED;
}

template <class I, class T>
int Analysis<I, T>::run(const UserPattern<I>& user, const T* values, const I* given_order) {
  // The marked rows form a dense block at the end of the factor. Many would make it far larger than a whole solve
  // needs.
  constexpr int64_t most_dense = 16;  // values for each entry given
  const int64_t entries = (user.ia[user.rows] - user.base) * user.block_size * user.block_size;
  // With 400 marked rows the dense block counts as 400 * 400 / 16 = 10000: 8000 entries are too
  // few and the marks are dropped, 10000 keep them. Only the count is cleared, not row_marks.
  if (data.settings.partial && !data.on_rank && data.marked * data.marked / most_dense > entries) data.marked = 0;
  int error = prepared.analyse(user, values, options.matching);
  if (error) return error;
  if (!find_long_sums()) return OZR_SOLVER_NO_MEMORY;

  // Asks options, not data.settings, whose engine is overwritten below with the number of the one
  // chosen. Without a diagonal engine the earlier choice stays.
  if (data.ja.size() == data.order && !options.settings.engine && !options.order)
    if (const auto* diagonal = find_engine(engine_diagonal)) engine = diagonal;
  data.settings.engine = engine->number;
  // Holds for a diagonal matrix, which has one value per row and needs no structure; the other
  // cases overwrite it.
  factor_values = data.order;
  const bool may_fall_apart = data.method().has_u() && !data.on_rank && !options.order &&
                              engine->number == OZR_SOLVER_ENGINE_LIST && !data.settings.export_diagonals;
  if (may_fall_apart && !find_irreducible(data)) return OZR_SOLVER_NO_MEMORY;
  // Blocks found here take the place of find_structure, and make_engine then gives the pivoting
  // engine.
  if (data.irreducible.count()) {
    factor_values = data.irreducible.factor_values();
  } else if (!is_diagonal()) {
    if ((error = find_structure(wishes_for(given_order)))) return error;
    factor_values = data.l_size() + data.u_size();
    // What the ordering has freed would else lie idle beside the factors.
    if (constexpr int64_t many = 1'000'000; data.ja.size() > many) platform::return_free_pages();
  }
  return OZR_SOLVER_SUCCESS;
}

// No row or column is longer than the order, so if even that makes no long sum, nothing is
// counted. Otherwise the longer of row i and column i decides, as one full column can hide among
// short rows.
template <class I, class T>
bool Analysis<I, T>::find_long_sums() {
  if (!Verdict<real_t<T>>::has_long_sums(data.order)) return true;
  Array<I> length;
  if (!length.take(data, data.order, 0)) return false;
  for (const I j : data.ja) ++length[j];
  for (int64_t i = 0; i < data.order; ++i)
    has_long_sums |= Verdict<real_t<T>>::has_long_sums(std::max<int64_t>(length[i], data.ia[i + 1] - data.ia[i]));
  return true;
}

// Blocks are used only if the engine offers them. For bsr the prepared matrix must also have kept
// them; vbsr is ruled out by a given order. Otherwise the default storage of AnalysisWishes stays.
template <class I, class T>
AnalysisWishes<I> Analysis<I, T>::wishes_for(const I* given_order) {
  AnalysisWishes<I> wishes{.given_order = given_order};
  if (given_order) data.partner.release();
  if (options.storage == Storage::bsr && (engine->offers & offer::bsr) && prepared.keeps_blocks()) {
    wishes.storage = Storage::bsr;
    wishes.block_size = options.block_size;
  } else if (options.storage == Storage::vbsr && (engine->offers & offer::vbsr) && !given_order) {
    wishes.storage = Storage::vbsr;
  }
  wishes.domains = engine->domains ? engine->domains(data) : domains_for(data.order);
  return wishes;
}

// The members are defined in this source, so other sources can link only to the types instantiated
// here.
#define INSTANTIATE(I, T) template class Analysis<I, T>;
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
