#include "core/blas/free_cuts.h"

namespace ozr::core {
namespace {

constinit thread_local int scopes = 0;

}  // namespace

FreeCuts::FreeCuts() { ++scopes; }
FreeCuts::~FreeCuts() { --scopes; }
bool FreeCuts::in_use() { return scopes > 0; }

}  // namespace ozr::core
