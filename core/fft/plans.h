// The life of the nodes: plans that a commit hangs on them, and their end.
#pragma once

#include "core/fft/node.h"

namespace ozr::fft {

// Makes the plans of every node of the chain and sets its line functions and work size. Nonzero without memory.
template <class R>
int32_t make_plans(dft_node* top, bool real);

void forget_commit(dft_node* node);  // children, plans: all that a commit made
void free_node(dft_node* node);

}  // namespace ozr::fft
