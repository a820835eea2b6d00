// The exported names of the factorizations in memory.
#include "solver/factor/by_list.h"
#include "solver/factor/by_tree.h"

using namespace ozr;
using namespace ozr::solver;
using namespace ozr::solver::threaded;

// The cast drops the result where a driver has none.
#define EXPORT_ONE(result, name, body, ...) OZR_EXPORT_DRIVER(result, name, (result)body, __VA_ARGS__)
#define EXPORT(b, I, R) OZR_FOR_FACTOR_DRIVERS(EXPORT_ONE, factor_by_list, factor_by_tree, b, I, R)
OZR_FOR_SOLVER(EXPORT)
