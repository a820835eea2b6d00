// The record kernel's analysis, in which all ranks take part.
#pragma once

#include "core/cluster/record/rank_record.h"

namespace ozr::cluster {

// Collective, once each rank has its range of the pattern. The wishes, marks and pairs are those of rank 0. Leaves the
// whole structure on every rank. False on all of them without memory. R names the build.
template <class I, class R>
bool analyse_together(solver::SolverData<I>& data, const solver::AnalysisWishes<I>& wishes);

}  // namespace ozr::cluster
