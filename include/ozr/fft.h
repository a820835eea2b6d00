/* Fourier transforms of any length, of one to seven dimensions, one or many at a time.
 *
 *   static ozr_complex16 x[768][1024], spectrum[768][1024];
 *   const int64_t n[] = {1024, 768};  // the last dimension of a C array comes first
 *   ozr_fft* fft;
 *   ozr_fft_create(&fft, OZR_FFT_COMPLEX, OZR_FFT_DOUBLE, 2, n);
 *   ozr_fft_set_out_of_place(fft, 1);
 *   ozr_fft_set_scale(fft, 1, 1.0 / (1024 * 768));
 *   ozr_fft_commit(fft);
 *   ozr_fft_forward(fft, x, spectrum);
 *   ozr_fft_backward(fft, spectrum, x);
 *   ozr_fft_free(fft);
 *
 * Forward: spectrum[k] = scale * sum of data[j] exp(-2 pi i j k / n); backward has exp(+...) and its own scale.
 * Back to real data any spectrum gives the real part of its complex transform. Where a half spectrum has both x[k] and
 * x[-k], at 0 and n/2 of the first dimension, their conjugate-even part counts, (x[k] + conj(x[-k])) / 2.
 * Every function returns an ozr_fft_status. A committed transform may be computed by several threads at once. */
#ifndef OZR_FFT_H
#define OZR_FFT_H

#include "ozr/types.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct ozr_fft ozr_fft;

enum ozr_fft_status {
  OZR_FFT_SUCCESS = 0,
  OZR_FFT_NO_MEMORY = 1,
  OZR_FFT_NULL_ADDRESS = 3,
  OZR_FFT_INVALID_VALUE = 4,
  OZR_FFT_NOT_COMMITTED = 5 /* never, or settings have changed since */
};

enum ozr_fft_kind {
  OZR_FFT_COMPLEX = 0,
  /* Real data; complex spectrum with values 0 .. n/2 of the first dimension. That is more than the data: in place, the
   * default, a line of n reals needs room for 2 * (n / 2 + 1). */
  OZR_FFT_REAL = 1,
  OZR_FFT_PACKED = 2 /* real data; the same spectrum packed into reals */
};

enum ozr_fft_precision { OZR_FFT_SINGLE = 35, OZR_FFT_DOUBLE = 36 };

/* The order of a packed line, r and i being the parts of its values. With more dimensions the real columns are packed
 * in the same way along the next dimension, and the others hold pairs of columns, real and imaginary parts. */
enum ozr_fft_packing {
  OZR_FFT_PACK_COMPLEX = 54,   /* r0 0 r1 i1 .. : needs two reals more than the line */
  OZR_FFT_PACK_IN_ORDER = 55,  /* r0 r1 i1 .. r(n/2) */
  OZR_FFT_PACK_ENDS_FIRST = 56 /* r0 r(n/2) r1 i1 .. ; the default */
};

/* The first length belongs to the dimension whose elements are neighbours in memory: the last one of a C array. */
OZR_API int32_t ozr_fft_create(ozr_fft** fft, int32_t kind, int32_t precision, int32_t rank, const int64_t* lengths);
OZR_API void ozr_fft_free(ozr_fft* fft);

/* Settings take effect with the next commit. */
OZR_API int32_t ozr_fft_set_scale(ozr_fft* fft, double forward, double backward);
/* Nonzero: data and spectrum are different arrays. Otherwise, the default, pass the same address for both. */
OZR_API int32_t ozr_fft_set_out_of_place(ozr_fft* fft, int32_t flag);
/* `count` transforms, so many elements apart; 0: one after the other. */
OZR_API int32_t ozr_fft_set_batch(ozr_fft* fft, int64_t count, int64_t data_distance, int64_t spectrum_distance);
/* From element to element of each dimension, counted in elements of the array. Without this call arrays have no gaps,
 * except that real data in place leave room for their spectrum: 2 * (n / 2 + 1) reals for a line of n. In place,
 * complex data keep their own strides. */
OZR_API int32_t ozr_fft_set_strides(ozr_fft* fft, const int64_t* data, const int64_t* spectrum);
OZR_API int32_t ozr_fft_set_packing(ozr_fft* fft, int32_t packing);
/* How many threads of the program will compute with it at once. From 2 on each of them works alone. */
OZR_API int32_t ozr_fft_set_callers(ozr_fft* fft, int32_t count);

/* Prepares the transform for as many threads as the caller may use now (ozr/serv.h). A stride of 0 and sizes
 * beyond all addresses are invalid values. */
OZR_API int32_t ozr_fft_commit(ozr_fft* fft);
OZR_API int32_t ozr_fft_forward(const ozr_fft* fft, const void* data, void* spectrum);
OZR_API int32_t ozr_fft_backward(const ozr_fft* fft, const void* spectrum, void* data);

#ifdef __cplusplus
}
#endif
#endif
