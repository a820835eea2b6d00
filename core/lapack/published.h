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

// Asked for the size of `work`, some published routines answer 0 for an empty matrix, and then refuse it.
struct WorkSizeGuard {
  template <class T>
  void look_at(T* work, const int64_t* lwork, int64_t* info) const {
    if constexpr (!std::is_const_v<T> && !std::is_integral_v<T>)
      if (*lwork == -1 && *info == 0 && reported_argument() == 0 && *work == T(0)) *work = T(1);
  }
  template <class A, class... More>
  void look_at(A, More... more) const {
    if constexpr (sizeof...(More) > 2) look_at(more...);
  }
};

template <class R, class... A>
R call_lapack(R (*routine)(...), A... arguments) {
  const InfoGuard guard(arguments...);
  if constexpr (std::is_void_v<R>) {
    call_published(routine, arguments...);
    WorkSizeGuard{}.look_at(arguments...);
  } else {
    return call_published(routine, arguments...);
  }
}

}  // namespace ozr::core
