// The published LAPACK behind every serial kernel, and behind every entry that the threaded library leaves alone.
#include "core/lapack/kernels.h"

#include "core/common/published.h"
#include "core/service/call_report.h"

namespace {

// Some published routines report a wrong argument but leave `info`, their last argument, as it was.
class InfoGuard {
 public:
  template <class... A>
  explicit InfoGuard(A... arguments) {
    (look_at(arguments), ...);
    if (!info_) return;
    *info_ = 0;
    ozr::core::reported_argument() = 0;
  }
  ~InfoGuard() {
    if (info_ && *info_ == 0) *info_ = -ozr::core::reported_argument();
  }

 private:
  void look_at(int64_t* last) { info_ = last; }
  template <class A> void look_at(A) { info_ = nullptr; }
  int64_t* info_ = nullptr;
};

}  // namespace

#define DECLARE(name, op, ret, ...) extern "C" ret name##_(...);
OZR_LAPACK_ENTRIES(DECLARE)

#define DEFINE(name, op, ret, ...)                                       \
  extern "C" OZR_API ret ozr_lapack_x##name(OZR_PARAMS(__VA_ARGS__)) {   \
    const InfoGuard guard(OZR_NAMES(__VA_ARGS__));                       \
    return ozr::core::call_published(&name##_, OZR_NAMES(__VA_ARGS__));  \
  }                                                                      \
  OZR_REPORTED_ENTRY(ozr_lapack_##name, ozr_lapack_x##name, ret, __VA_ARGS__)
OZR_LAPACK_ENTRIES(DEFINE)
