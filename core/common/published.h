// Calls into the published BLAS/LAPACK, which wants the length of every option letter after the arguments.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>
#include <utility>

namespace ozr::core {

// The last wrong argument that the published code reported on this thread.
int64_t& reported_argument();

// Some published routines know only capital letters.
template <class A>
A capital(A argument) {
  if constexpr (std::is_same_v<A, const char*>)
    if (argument && *argument >= 'a' && *argument <= 'z') return &"ABCDEFGHIJKLMNOPQRSTUVWXYZ"[*argument - 'a'];
  return argument;
}

template <class R, class... A>
R call_published(R (*routine)(...), A... args) {
  constexpr std::size_t letters = (std::size_t{std::is_same_v<A, const char*>} + ... + 0);
  return [&]<std::size_t... i>(std::index_sequence<i...>) {
    return routine(capital(args)..., (std::size_t{1} + 0 * i)...);
  }
  (std::make_index_sequence<letters>{});
}

}  // namespace ozr::core

// Defines `exported` as the published routine of that name. A kernel of our own with the same name takes its place.
#define OZR_FORWARD_TO_PUBLISHED(exported, name, ret, ...)                 \
  extern "C" OZR_API [[gnu::weak]] ret exported(OZR_PARAMS(__VA_ARGS__)) { \
    return ozr::core::call_published(&name##_, OZR_NAMES(__VA_ARGS__));    \
  }
