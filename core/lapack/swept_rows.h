// Published routines that rotate rows, one after the other, or read single ones. They get matrices whose rows don't
// collide in the cache.
#pragma once

#include <array>
#include <string_view>
#include <tuple>

#include "core/common/row_strides.h"
#include "core/lapack/published.h"

namespace ozr::core {

// Where a matrix stands among the arguments, from 0 on, before its leading dimension, and where its sizes do.
struct SweptRows {
  int matrix = -1, rows = 0, columns = 0;
  char only_for[2] = {};  // these options as the first argument; else its rows aren't swept
  int integers = -1;      // where an array of integers stands, which an empty matrix may lack
};
using SweptMatrices = std::array<SweptRows, 2>;

constexpr SweptMatrices swept_rows(std::string_view routine) {
  struct Rule {
    std::string_view routine;
    SweptMatrices matrices;
  };
  constexpr Rule rules[] = {
      {"lasr", {{{7, 3, 4, {'l', 'l'}}}}},
      {"bdsqr", {{{7, 1, 2}, {11, 1, 4}}}},
      {"gbbrd", {{{12, 2, 2, {'p', 'b'}}, {14, 1, 3}}}},
      {"gghrd", {{{5, 2, 2}, {7, 2, 2}}}},
      {"hgeqz", {{{6, 3, 3}, {8, 3, 3}}}},
      {"ggev", {{{3, 2, 2}, {5, 2, 2}}}},
      {"gees", {{{4, 3, 3}}}},
      {"trsen", {{{4, 3, 3, {}, 2}}}},
      {"sytrs", {{{6, 1, 2, {}, 5}}}},
      {"hetrs", {{{6, 1, 2, {}, 5}}}},
      {"gerqf", {{{2, 0, 1}}}},
      {"geqlf", {{{2, 0, 1}}}},
      {"orglq", {{{3, 0, 1}}}},
      {"unglq", {{{3, 0, 1}}}},
  };
  for (const Rule& rule : rules)
    if (rule.routine == routine) return rule.matrices;
  return {};
}

template <SweptRows swept, class... A>
auto spread_rows(bool sound, const std::tuple<A...>& arguments) {
  if constexpr (swept.matrix < 0) {
    return 0;
  } else {
    auto* const matrix = std::get<swept.matrix>(arguments);
    bool wanted = sound;
    if constexpr (swept.only_for[0] != 0) {
      const char option = static_cast<char>(*std::get<0>(arguments) | 32);
      wanted = wanted && (option == swept.only_for[0] || option == swept.only_for[1]);
    }
    return SpreadRows(wanted ? *std::get<swept.rows>(arguments) : 0, *std::get<swept.columns>(arguments), matrix,
                      *std::get<swept.matrix + 1>(arguments));
  }
}

template <SweptMatrices swept, class R, class... A>
R call_on_rows(R (*routine)(...), A... arguments) {
  if constexpr (swept[0].matrix < 0) {
    return call_lapack(routine, arguments...);
  } else {
    // Questions for work sizes needn't bring a matrix.
    const auto sound = [](auto argument) {
      if constexpr (std::is_same_v<decltype(argument), ozr_in>) return *argument >= 0;
      else return true;
    };
    std::tuple all(arguments...);
    const bool has_matrix = [&]<int... i>(std::integer_sequence<int, i...>) {
      return ((i == swept[0].integers || sound(arguments)) && ...);
    }
    (std::make_integer_sequence<int, sizeof...(A)>());
    const auto first = spread_rows<swept[0]>(has_matrix, all);
    const auto second = spread_rows<swept[1]>(has_matrix, all);
    const auto replace = [&]<SweptRows which>(const auto& own) {
      if constexpr (which.matrix >= 0) {
        std::get<which.matrix>(all) = own.data();
        std::get<which.matrix + 1>(all) = own.ld();
      }
    };
    replace.template operator()<swept[0]>(first);
    replace.template operator()<swept[1]>(second);
    std::apply([&](auto... own) { call_lapack(routine, own...); }, all);
  }
}

}  // namespace ozr::core
