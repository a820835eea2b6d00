// The serial matrix copy ozr_trans_ozr_<p>omatcopy2_seq, and what its option letters mean.
#pragma once

#include <cstdint>

#include "ozr/types.h"

namespace ozr::transposition {

// Decodes the two option letters once into flags. The same letter differs by position: 'r' as
// ordering means rows, but as trans it conjugates without transposing.
struct Layout {
  bool by_rows, transposed, conjugated, known;
  Layout(char ordering, char trans) {
    // Setting bit 32 folds ASCII capitals to small letters, so 'T' (84) becomes 't' (116) and
    // either case is accepted.
    const char order = ordering | 32, operation = trans | 32;
    by_rows = order == 'r';
    transposed = operation == 't' || operation == 'c';
    conjugated = operation == 'r' || operation == 'c';
    // An unknown letter leaves its flags false, just as column order or 'n' does, so the other
    // flags mean something only when this one is true.
    known = (by_rows || order == 'c') && (transposed || conjugated || operation == 'n');
  }
};

}  // namespace ozr::transposition

// The C symbols differ by prefix, while the inline wrappers share one name and overload on T, so
// templates can call them for any of the four element types.
#define OZR_DECLARE_COPY(p, T)                                                                                       \
  extern "C" OZR_API void ozr_trans_ozr_##p##omatcopy2_seq(char ordering, char trans, int64_t rows, int64_t cols,    \
                                                           T alpha, const T* a, int64_t lda, int64_t stridea, T* b,  \
                                                           int64_t ldb, int64_t strideb);                            \
  namespace ozr::kernel {                                                                                            \
  inline void omatcopy2_seq(char ordering, char trans, int64_t rows, int64_t cols, T alpha, const T* a, int64_t lda, \
                            int64_t stridea, T* b, int64_t ldb, int64_t strideb) {                                   \
    ozr_trans_ozr_##p##omatcopy2_seq(ordering, trans, rows, cols, alpha, a, lda, stridea, b, ldb, strideb);          \
  }                                                                                                                  \
  }
OZR_DECLARE_COPY(s, float)
OZR_DECLARE_COPY(d, double)
OZR_DECLARE_COPY(c, ozr_complex8)
OZR_DECLARE_COPY(z, ozr_complex16)
#undef OZR_DECLARE_COPY
