// Calls into the published LAPACK, so that a wrong argument always reaches `info`.
#pragma once

#include <algorithm>
#include <complex>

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

// Asked for the size of `work`, some published routines answer for an empty matrix what they then refuse.
class WorkSizeGuard {
 public:
  template <class T>
  void look_at(T* work, const int64_t* lwork, int64_t* info) {
    if constexpr (!std::is_const_v<T> && !std::is_integral_v<T>)
      if (empty_ && *lwork == -1 && *info == 0 && reported_argument() == 0 && std::real(*work) < largest_)
        *work = static_cast<T>(largest_);
  }
  template <class A, class... More>
  void look_at(A argument, More... more) {
    if constexpr (std::is_same_v<A, const int64_t*>) {
      if (sizes_) empty_ |= *argument == 0, largest_ = std::max(largest_, *argument);
    } else if constexpr (!std::is_same_v<A, const char*>) {
      sizes_ = false;
    }
    if constexpr (sizeof...(More) > 2) look_at(more...);
  }

 private:
  bool sizes_ = true, empty_ = false;  // the sizes come before the first matrix
  int64_t largest_ = 1;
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
