// What every driver with a list of arguments is told about the supernodes.
#pragma once

namespace ozr::solver {

// `from` is the solver's record, or a rank's copy of these arrays.
template <class From, class Arguments>
void give_supernodes(const From& from, Arguments& a) {
  a.supernode_first = from.supernode_first.data();
  a.supernode_index_start = from.supernode_index_start.data();
  a.supernode_index = from.supernode_index.data();
  a.factor_column_start = from.factor_column_start.data();
  if constexpr (requires { a.u_column_start; }) a.u_column_start = from.u_column_start.data();
}

}  // namespace ozr::solver
