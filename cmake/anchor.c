/* Goes into every program that links -lozr. The linker drops a library of which the program has named nothing so far,
 * but the core's drivers need the threaded one all the same, and -lozr may stand before the program's sources. */
#include "ozr/serv.h"

__attribute__((used, retain)) static int32_t (*const threaded)(void) = ozr_serv_get_max_threads;
__attribute__((used, retain)) static int32_t (*const core)(int32_t) = ozr_serv_verbose;
