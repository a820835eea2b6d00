/* Threads for the loops of other domains. The core library calls these with its own kernels and loop bodies; a program
 * may do the same. Integers and scalars go by value. */
#ifndef OZR_THREADERS_H
#define OZR_THREADERS_H

#include "ozr/args.h"
#include "ozr/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* body(index, thread, team size, context) */
typedef void (*ozr_loop_body)(int64_t, int64_t, int64_t, void*);
typedef void (*ozr_ordered_body)(void*, void*, void*, void*);
typedef void (*ozr_team_body)(int32_t, int32_t, void*); /* thread, team size, context */

/* Statistics (hrq) and data fitting (df): n indices in one block a thread, on `requested` threads or, for 0, on all
 * that vector math may use. Of the ordered forms only that of data fitting keeps an order. */
OZR_API void ozr_hrq_serv_threader_for(int64_t n, int64_t requested, void* context, ozr_loop_body body);
OZR_API void ozr_hrq_serv_threader_for_ordered(int64_t n, int64_t requested, void* context, ozr_loop_body body);
OZR_API void ozr_df_serv_threader_for(int64_t n, int64_t requested, void* context, ozr_loop_body body);
/* Here a body may call threader_ordered, and those calls run in the order of the indices. */
OZR_API void ozr_df_serv_threader_for_ordered(int64_t n, int64_t requested, void* context, ozr_loop_body body);
/* One call a thread; the index is the thread number. */
OZR_API void ozr_hrq_serv_threader_sections(int64_t requested, void* context, ozr_loop_body body);
OZR_API void ozr_df_serv_threader_sections(int64_t requested, void* context, ozr_loop_body body);
/* body(a1, a2, a3, a4), one at a time. */
OZR_API void ozr_hrq_serv_threader_ordered(void* a1, void* a2, void* a3, void* a4, ozr_ordered_body body);
OZR_API void ozr_df_serv_threader_ordered(void* a1, void* a2, void* a3, void* a4, ozr_ordered_body body);
OZR_API int32_t ozr_hrq_serv_threader_get_num_threads_limit(void);
OZR_API int32_t ozr_df_serv_threader_get_num_threads_limit(void);

/* Every thread of a team calls the body once: as many as Fourier transforms may use, or the default team. */
OZR_API void ozr_conv_do_parallel(ozr_team_body body, void* context);
OZR_API void ozr_cfft_do_parallel(ozr_team_body body, void* context);

/* Vector math: lowers *count to the threads that n elements of cost w keep busy, and gives it back. */
OZR_API int32_t ozr_zpk_serv_GetMinN(int32_t* count, int32_t n, float w);
OZR_API int32_t ozr_zpk_serv_openmp_get_num_procs(void);
/* Looks the seven functions of ozr/vector_math.h that keep a thread's state up in a module. */
OZR_API void ozr_zpk_serv_LoadFunctions(void* module, void** get_callback, void** set_callback, void** get_mode,
                                        void** set_mode, void** set_input, void** get_status, void** set_status);

/* clang-format off */

/* ozr_zpk_serv_threader_<name>(kernel, arguments of the kernel, w, module): name, argument types of the kernel. The
 * first argument is n; behind a vector can stand its increment (forms with an I). */
#define OZR_ZPK_THREADERS_COMMON(K, p, T)                                                        \
  K(p##_1i_1o, int32_t, const T*, T*)                                                            \
  K(p##_1iI_1oI, int32_t, const T*, int32_t, T*, int32_t)                                        \
  K(p##_2i_1o, int32_t, const T*, const T*, T*)                                                  \
  K(p##_2iI_1oI, int32_t, const T*, int32_t, const T*, int32_t, T*, int32_t)                     \
  K(p##_1i_2o, int32_t, const T*, T*, T*)                                                        \
  K(p##_1iI_2oI, int32_t, const T*, int32_t, T*, int32_t, T*, int32_t)                           \
  K(p##_c##p##_2i_##p##_1o, int32_t, const T*, T, T*)                                            \
  K(p##_c##p##_2iI_##p##_1oI, int32_t, const T*, int32_t, T, T*, int32_t)
#define OZR_ZPK_THREADERS_REAL(K, p, T, z, Z)                                                    \
  K(z##_1i_##p##_1o, int32_t, const Z*, T*)                                                      \
  K(z##_1iI_##p##_1oI, int32_t, const Z*, int32_t, T*, int32_t)                                  \
  K(p##_1i_##z##_1o, int32_t, const T*, Z*)                                                      \
  K(p##_1iI_##z##_1oI, int32_t, const T*, int32_t, Z*, int32_t)                                  \
  K(p##_6i_1o, int32_t, const T*, const T*, T, T, T, T, T*)                                      \
  K(p##_6iI_1oI, int32_t, const T*, int32_t, const T*, int32_t, T, T, T, T, T*, int32_t)
#define OZR_ZPK_THREADERS(K)                                                                     \
  OZR_ZPK_THREADERS_COMMON(K, s, float) OZR_ZPK_THREADERS_COMMON(K, d, double)                   \
  OZR_ZPK_THREADERS_COMMON(K, c, ozr_complex8) OZR_ZPK_THREADERS_COMMON(K, z, ozr_complex16)     \
  OZR_ZPK_THREADERS_REAL(K, s, float, c, ozr_complex8) OZR_ZPK_THREADERS_REAL(K, d, double, z, ozr_complex16)

#define OZR_DECLARE_THREADER(name, ...) \
  OZR_API void ozr_zpk_serv_threader_##name(void (*kernel)(__VA_ARGS__), OZR_PARAMS(__VA_ARGS__), float w, void* module);
OZR_ZPK_THREADERS(OZR_DECLARE_THREADER)
#undef OZR_DECLARE_THREADER

/* Matrix copies: the work of ozr_trans_ozr_<p>omatcopy2 on threads, and a kernel(n, a, lda, thread, team size) for the
 * square transposition in place. That one gives 0, and does nothing, when threads can't share the matrix evenly. */
#define OZR_DECLARE_TRANSPOSITION(p, T)                                                                            \
  typedef void (*ozr_##p##square_kernel)(int64_t, T*, int64_t, int32_t, int32_t);                                  \
  OZR_API void ozr_trans_ozr_##p##omatcopy2_par(char ordering, char trans, int64_t rows, int64_t cols, T alpha,    \
                                                const T* a, int64_t lda, int64_t stridea, T* b, int64_t ldb,       \
                                                int64_t strideb);                                                  \
  OZR_API int32_t ozr_trans_ozr_##p##imatcopy_square_t_par(int64_t n, T* a, int64_t lda, ozr_##p##square_kernel kernel);
OZR_DECLARE_TRANSPOSITION(s, float)
OZR_DECLARE_TRANSPOSITION(d, double)
OZR_DECLARE_TRANSPOSITION(c, ozr_complex8)
OZR_DECLARE_TRANSPOSITION(z, ozr_complex16)
#undef OZR_DECLARE_TRANSPOSITION
/* clang-format on */

#ifdef __cplusplus
}

namespace ozr {
namespace entry {
#define OZR_OVERLOAD(name, ...)                                                                          \
  inline void vector_loop(void (*kernel)(__VA_ARGS__), float w, void* module, OZR_PARAMS(__VA_ARGS__)) { \
    ozr_zpk_serv_threader_##name(kernel, OZR_NAMES(__VA_ARGS__), w, module);                             \
  }
OZR_ZPK_THREADERS(OZR_OVERLOAD)
#undef OZR_OVERLOAD
}  // namespace entry
}  // namespace ozr
#endif
#endif
