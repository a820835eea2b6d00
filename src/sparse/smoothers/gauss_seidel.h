// Products and solves that the data of an analysed Gauss-Seidel step can serve.
#pragma once

#include <optional>

#include "core/sparse/handle.h"

namespace ozr::sparse {

// The status of the call, if a plan for a step has what it needs.
template <class T, class I>
std::optional<int> borrow_from_step(const Handle<T, I>& h, int kind, const Call<T>& call);

}  // namespace ozr::sparse
