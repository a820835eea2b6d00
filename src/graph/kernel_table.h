// How a kernel is found for operand types that are known only when the call comes.
//
// A family has one member for each combination of types and flags. The combination is a number in mixed radix, the
// slot. Its table is filled at compile time: a slot is decoded into types, and gets the kernel instantiated for
// them, or null where the family has none.
//
//   constexpr auto table = build_table<Kernel, 20>([]<int slot>() -> Kernel* {
//     return &kernel<pointer_at<digit(slot, 10, 2)>, index_at<digit(slot, 5, 2)>, value_at<digit(slot, 1, 5)>>;
//   });
//   Kernel* k = table[10 * pointer_digit(ptr_type) + 5 * index_digit(idx_type) + value_digit(value_type)];
//
// Products have no such digit for their values: those of another type are copied first (as_type in forms.h).
#pragma once

#include <array>
#include <cstdint>
#include <tuple>
#include <type_traits>
#include <utility>

namespace ozr::graph {

using boolean = uint8_t;

// Digits of the type codes. A code that isn't one has a digit too, so a slot is always inside its table.
constexpr int value_digit(int32_t type) { return type == 0 ? 4 : type >= 1 && type <= 4 ? type - 1 : 0; }
constexpr int pointer_digit(int32_t type) { return type == 1; }
constexpr int index_digit(int32_t type) { return type == 2; }

// And back: the type that a digit stands for.
template <int digit>
using value_at = std::tuple_element_t<digit, std::tuple<int32_t, int64_t, float, double, boolean>>;
template <int digit>
using pointer_at = std::conditional_t<digit == 1, int32_t, int64_t>;
template <int digit>
using index_at = std::conditional_t<digit == 1, int64_t, int32_t>;

// The result of a matrix times matrix product has one of three types.
constexpr int product_digit(int32_t type) { return type == 3 ? 2 : type == 2; }
template <int digit>
using product_at = std::tuple_element_t<digit, std::tuple<int32_t, int64_t, float>>;

constexpr int digit(int slot, int weight, int radix) { return slot / weight % radix; }

// What products with vectors tell apart.
constexpr int pattern_slot(int32_t ptr_type, int32_t idx_type, bool structure_only) {
  return 4 * pointer_digit(ptr_type) + 2 * index_digit(idx_type) + !structure_only;
}

template <class Kernel, int slots, class Member>
consteval std::array<Kernel*, slots> build_table(Member member) {
  return [&]<int... slot>(std::integer_sequence<int, slot...>) {
    return std::array<Kernel*, slots>{member.template operator()<slot>()...};
  }
  (std::make_integer_sequence<int, slots>());
}

}  // namespace ozr::graph
