/* Thread control: how many threads the library may use, for the process, a domain or the calling thread.
 *
 * Environment, read once at the first question: OZR_NUM_THREADS, OZR_DOMAIN_NUM_THREADS, OZR_DYNAMIC,
 * OZR_NUM_STRIPES, OMP_NUM_THREADS. A value set by a call wins over the environment. */
#ifndef OZR_SERV_H
#define OZR_SERV_H

#include "ozr/types.h"

#ifdef __cplusplus
extern "C" {
#endif

enum threading_domain {
  OZR_DOMAIN_ALL = 0,
  OZR_DOMAIN_BLAS = 1,
  OZR_DOMAIN_FFT = 2,
  OZR_DOMAIN_ZPK = 3,    /* vector math, statistics, data fitting */
  OZR_DOMAIN_QUORBEX = 4 /* direct sparse solver */
};

OZR_API int32_t ozr_serv_get_max_threads(void);
OZR_API int32_t ozr_serv_domain_get_max_threads(int32_t domain);
OZR_API void ozr_serv_set_num_threads(int32_t count); /* below 1: changes nothing */
/* A domain keeps its count whatever set_num_threads says, until it gets 0. Gives 1, or 0 for a wrong argument. */
OZR_API int32_t ozr_serv_domain_set_num_threads(int32_t count, int32_t domain);
/* For calls from this thread, before all other counts; 0 takes it back. Gives the previous one. */
OZR_API int32_t ozr_serv_set_num_threads_local(int32_t count);
OZR_API void ozr_serv_set_dynamic(int32_t flag);
OZR_API int32_t ozr_serv_get_dynamic(void);
OZR_API void ozr_serv_set_num_stripes(int32_t count);
OZR_API int32_t ozr_serv_get_num_stripes(void);

/* The same seven under their second names. */
OZR_API int32_t ozr_serv_ozr_get_max_threads(void);
OZR_API int32_t ozr_serv_ozr_domain_get_max_threads(int32_t domain);
OZR_API void ozr_serv_ozr_set_num_threads(int32_t count);
OZR_API int32_t ozr_serv_ozr_domain_set_num_threads(int32_t count, int32_t domain);
OZR_API int32_t ozr_serv_ozr_set_num_threads_local(int32_t count);
OZR_API void ozr_serv_ozr_set_dynamic(int32_t flag);
OZR_API int32_t ozr_serv_ozr_get_dynamic(void);

/* Strict reproducibility, also switched on by OZR_STRICT_REPRODUCIBILITY=1: ?gemm, ?symm and ?hemm give the same bits
 * on any number of threads of one machine. It holds for the whole process. Gives the previous flag. */
OZR_API int32_t ozr_serv_set_strict_reproducibility(int32_t flag);

/* The machine, as the library sees it. */
OZR_API int32_t ozr_serv_get_ncpus(void); /* NUMA nodes, which stand for processor packages */
OZR_API int32_t ozr_serv_get_ncorespercpu(void);
OZR_API int32_t ozr_serv_get_ht(void);
OZR_API int32_t ozr_serv_get_nlogicalcores(void);
OZR_API int32_t ozr_serv_mpi_get_ppn(void); /* MPI ranks on this node, -1 when unknown */
OZR_API int32_t ozr_serv_get_thread_layer(void);
OZR_API int32_t ozr_serv_omp_in_parallel(void);

/* Call reports, also switched on by OZR_VERBOSE=1: a line with time and thread settings for each call of the routines
 * that the README lists, on standard output or at the end of the file that OZR_VERBOSE_OUTPUT_FILE names. */
OZR_API int32_t ozr_serv_verbose(int32_t mode); /* 1 on, 0 off; gives the previous mode */
/* Prints such a line. `interface_code` names the caller's interface: 2 for 64-bit integers, 1 for 32-bit ones. */
OZR_API void ozr_serv_print_verbose_info(int32_t interface_code, const char* text, double seconds);

/* Long factorizations, those of LAPACK on several threads, call this between steps. The library's own says 0. Define
 * yours, and bit 0 of its answer stops the work: info is -1002 then. `stage` names the routine, as in "DPOTRF". The
 * direct solver calls it, too, with a percentage for `step`, and any answer but 0 stops that. */
OZR_API int32_t ozr_serv_progress(const int32_t* thread, const int32_t* step, const char* stage, size_t length);

#ifdef __cplusplus
}
#endif
#endif
