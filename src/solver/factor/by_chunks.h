// The factorization out of core.
#pragma once

#include "core/solver/store/panel_store.h"
#include "solver/factor/by_list.h"

namespace ozr::solver {

enum class FileFault { none, reading, writing, buffer_too_small };

// The whole factor ends up in the store. `order` as for factor_by_list, or null; the buffer has room for `size` values.
template <class I, class T>
FileFault factor_by_chunks(Factorization<I, T>& job, const I* order, const SchurOption<I, T>& schur,
                           const PanelStore<I, T>& store, Room<T> buffer, int64_t size, int64_t threads);

}  // namespace ozr::solver
