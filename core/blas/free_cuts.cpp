#include "core/blas/free_cuts.h"

namespace ozr::core {
namespace {

[[gnu::tls_model("initial-exec")]] constinit thread_local int scopes = 0;  // asked by the smallest products

}  // namespace

FreeCuts::FreeCuts() { ++scopes; }
FreeCuts::~FreeCuts() { --scopes; }
bool FreeCuts::in_use() { return scopes > 0; }

}  // namespace ozr::core
