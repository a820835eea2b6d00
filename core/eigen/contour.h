// The contour solver: all eigenpairs of a real symmetric matrix or definite pencil that lie in [emin, emax].
//
// It iterates on a subspace of m0 vectors: filter, orthonormalize, Rayleigh-Ritz, residuals. With info 0 the m pairs
// inside come first, ascending. A residual is the largest element of A x - e B x, over the length of B x and the larger
// of |emin| and |emax|. Integers have 64 bits, and all goes by address.
#pragma once

#include "common/builds.h"
#include "ozr/blas.h"

namespace ozr::contour {

// Entries of fpm.
enum Param {
  points = 1,  // on the half circle
  double_digits = 2,
  most_loops = 3,
  single_digits = 6,
  block_first = 23,  // of the vectors that a request is about, from 1
  block_count = 24,
  absolute = 30,  // nonzero: residuals are not divided by the interval's end
  words = 128
};

enum Info { success = 0, not_converged = 2, subspace_too_small = 3, no_memory = -1, failed = -3, bad_input = -4 };

// Reverse communication: begin with `start`, do what each return asks, and call again until `done`. Blocks are n x m0,
// by rows; in the end `work` holds the vectors.
enum Request {
  start = -1,
  done = 0,
  multiply_by_a = 30,     // work := A q
  multiply_by_b = 40,     // work := B q
  apply_filter = -100,    // q := filter(work)
  evaluate_filter = -101  // filter_values := filter(e)
};

}  // namespace ozr::contour

extern "C" {
OZR_API void ozr_feast_feastinit(int64_t* fpm);

// clang-format off
#define OZR_DECLARE(p, T)                                                                                              \
  /* The filter is a quadrature on the circle over the interval. Matrices are upper triangles (uplo "U") in compressed \
   * rows from 1; x gets the vectors by columns. */                                                                    \
  OZR_API void ozr_feast_##p##feast_scsrev(const char* uplo, ozr_in n, const T* a, ozr_in ia, ozr_in ja, int64_t* fpm, \
                                           T* worst, int64_t* loop, const T* emin, const T* emax, ozr_in m0, T* e,     \
                                           T* x, int64_t* m, T* res, int64_t* info);                                   \
  OZR_API void ozr_feast_##p##feast_scsrgv(const char* uplo, ozr_in n, const T* a, ozr_in ia, ozr_in ja, const T* b,   \
                                           ozr_in ib, ozr_in jb, int64_t* fpm, T* worst, int64_t* loop, const T* emin, \
                                           const T* emax, ozr_in m0, T* e, T* x, int64_t* m, T* res, int64_t* info);   \
  /* The filter is the caller's. workc is a complex block, aq and sq are m0 x m0; ze is not used. */                   \
  OZR_API void ozr_feast_##p##feast_srci_pfilter(int64_t* job, ozr_in n, std::complex<T>* ze, T* work,                 \
                                                 std::complex<T>* workc, T* aq, T* sq, int64_t* fpm, T* worst,         \
                                                 int64_t* loop, const T* emin, const T* emax, ozr_in m0, T* e, T* q,   \
                                                 int64_t* m, T* res, int64_t* info, T* filter_values);
OZR_FOR_REAL(OZR_DECLARE)
#undef OZR_DECLARE
// clang-format on
}

namespace ozr::contour {

template <class T>
struct Entries;
#define OZR_ENTRIES(p, T)                                              \
  template <>                                                          \
  struct Entries<T> {                                                  \
    static constexpr auto standard = ozr_feast_##p##feast_scsrev;      \
    static constexpr auto pencil = ozr_feast_##p##feast_scsrgv;        \
    static constexpr auto reverse = ozr_feast_##p##feast_srci_pfilter; \
  };
OZR_FOR_REAL(OZR_ENTRIES)
#undef OZR_ENTRIES

// A search as its caller sees it; the arrays have room for m0 pairs.
template <class T>
struct Search {
  int64_t n, m0;
  T emin, emax;
  int64_t* fpm;
  T *values, *vectors, *residuals;
  int64_t found = 0, loop = 0;
  T worst = 0;  // of the residuals inside
};

}  // namespace ozr::contour
