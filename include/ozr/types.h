/* Types and markers shared by every public header. Works in C and C++.
 *
 * Element types carry the letters s, d, c, z; a complex value is a (real, imaginary) pair. */
#ifndef OZR_TYPES_H
#define OZR_TYPES_H

#include <stddef.h>
#include <stdint.h>

#define OZR_API __attribute__((visibility("default")))

#ifdef __cplusplus
#include <complex>
typedef std::complex<float> ozr_complex8;
typedef std::complex<double> ozr_complex16;
#define OZR_EXTERN_C extern "C"
#else
typedef float _Complex ozr_complex8;
typedef double _Complex ozr_complex16;
#define OZR_EXTERN_C extern
#endif

#endif
