// Calls into the published LAPACK, so that a wrong argument always reaches `info`.
#pragma once

#include "core/common/published.h"

namespace ozr::core {

// Some published routines report a wrong argument but leave `info`, their last argument, as it was.
class InfoGuard {
 public:
  template <class... A>
  explicit InfoGuard(A... arguments) {
    (look_at(arguments), ...);
    if (!info_) return;
    *info_ = 0;
    reported_argument() = 0;
  }
  ~InfoGuard() {
    if (info_ && *info_ == 0) *info_ = -reported_argument();
  }

 private:
  void look_at(int64_t* last) { info_ = last; }
  template <class A>
  void look_at(A) {
    info_ = nullptr;
  }
  int64_t* info_ = nullptr;
};

template <class R, class... A>
R call_lapack(R (*routine)(...), A... arguments) {
  const InfoGuard guard(arguments...);
  return call_published(routine, arguments...);
}

}  // namespace ozr::core
