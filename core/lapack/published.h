// Calls into the published LAPACK, so that a wrong argument always reaches `info`.
#pragma once

#include <algorithm>
#include <cmath>
#include <complex>
#include <limits>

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
    if (succeeded()) *info_ = -reported_argument();
  }
  bool succeeded() const { return info_ && *info_ == 0; }

 private:
  void look_at(int64_t* last) { info_ = last; }
  template <class A>
  void look_at(A) {
    info_ = nullptr;
  }
  int64_t* info_ = nullptr;
};

// Asked for the size of `work`, some published routines answer for an empty matrix what they then refuse, and those in
// single precision round the size of a large one down.
class WorkSizeGuard {
 public:
  explicit WorkSizeGuard(const InfoGuard& guard) : sound_(guard.succeeded() && reported_argument() == 0) {}

  template <class T>
  void look_at(T* work, const int64_t* lwork, int64_t* info) {
    round_up(work, lwork);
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
    if constexpr (sizeof...(More) > 2) {
      if constexpr (std::is_same_v<A, float*> || std::is_same_v<A, std::complex<float>*>) round_up(argument, more...);
      look_at(more...);
    }
  }

 private:
  void round_up(float* work, const int64_t* lwork, ...) const {
    constexpr float exact = 1 << std::numeric_limits<float>::digits;
    if (sound_ && *lwork == -1 && *work > exact) *work = std::nextafter(*work, std::numeric_limits<float>::max());
  }
  void round_up(std::complex<float>* work, const int64_t* lwork, ...) const {
    round_up(reinterpret_cast<float*>(work), lwork);
  }
  template <class T>
  void round_up(T*, int64_t*, ...) const {}  // results, maybe none, not a size
  void round_up(...) const {}

  bool sound_;
  bool sizes_ = true, empty_ = false;  // the sizes come before the first matrix
  int64_t largest_ = 1;
};

template <class R, class... A>
R call_lapack(R (*routine)(...), A... arguments) {
  const InfoGuard guard(arguments...);
  if constexpr (std::is_void_v<R>) {
    call_published(routine, arguments...);
    WorkSizeGuard(guard).look_at(arguments...);
  } else {
    return call_published(routine, arguments...);
  }
}

}  // namespace ozr::core
