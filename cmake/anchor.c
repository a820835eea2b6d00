/* Goes into every program that links -lozr. The linker drops a library of which the program names nothing, but the
 * core's drivers need the threaded one all the same. */
#include "ozr/serv.h"

__attribute__((used, retain)) static int32_t (*const anchor)(void) = ozr_serv_get_max_threads;
