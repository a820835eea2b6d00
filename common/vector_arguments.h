// The arguments of an element-wise operation on vectors: addresses, each with an optional 32-bit increment behind it,
// and constants. One rule moves all of them to a later element.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>
#include <tuple>
#include <type_traits>

namespace ozr {

template <class... A>
class VectorArguments {
 public:
  explicit VectorArguments(A... all) : all_(all...) {}

  // The address of element s of vector i; any other argument as it is.
  template <size_t i>
  auto from(int64_t s) const {
    if constexpr (is_vector<i>) return std::get<i>(all_) + s * increment<i>();
    else return std::get<i>(all_);
  }

  // Whether later elements can be taken before or with earlier ones: no element of a result may lie where another one's
  // results or arguments do.
  bool divisible(int64_t n) const {
    return [&]<size_t... i>(std::index_sequence<i...>) { return (can_cut<i>(n) && ...); }
    (std::index_sequence_for<A...>{});
  }

  // f(arguments that begin at element s)
  template <class F>
  void call_from(int64_t s, F&& f) const {
    [&]<size_t... i>(std::index_sequence<i...>) { f(from<i>(s)...); }
    (std::index_sequence_for<A...>{});
  }

  // f(element s of every vector, the constants)
  template <class F>
  void call_on_element(int64_t s, F&& f) const {
    call_with(
        [s](auto* first, int64_t increment) -> auto& { return first[s * increment]; }, f);
  }

  // f(of_vector(address, increment) for every vector, the constants)
  template <class OfVector, class F>
  [[gnu::always_inline]] decltype(auto) call_with(OfVector&& of_vector, F&& f) const {
    return [&]<size_t... i>(std::index_sequence<i...>) __attribute__((always_inline))->decltype(auto) {
      return f(argument<without_increments[i]>(of_vector)...);
    }
    (std::make_index_sequence<without_increments.size()>{});
  }

 private:
  template <size_t i>
  using Type = std::tuple_element_t<i, std::tuple<A...>>;
  template <size_t i>
  static constexpr bool is_vector = std::is_pointer_v<Type<i>>;
  template <size_t i>
  static constexpr bool is_increment = std::is_same_v<Type<i>, int32_t>;
  static constexpr auto without_increments = [] {
    constexpr bool skipped[] = {std::is_same_v<A, int32_t>...};
    std::array<size_t, sizeof...(A) - (std::is_same_v<A, int32_t> + ...)> places;
    for (size_t i = 0, place = 0; i < sizeof...(A); ++i)
      if (!skipped[i]) places[place++] = i;
    return places;
  }();

  template <size_t i>
  int64_t increment() const {
    if constexpr (i + 1 < sizeof...(A)) {
      if constexpr (is_increment<i + 1>) return std::get<i + 1>(all_);
    }
    return 1;
  }
  template <size_t i>
  static constexpr bool is_result = is_vector<i> && !std::is_const_v<std::remove_pointer_t<Type<i>>>;

  struct Place {
    int64_t first, step, size;  // in bytes
    int64_t begin(int64_t n) const { return first + std::min<int64_t>(0, (n - 1) * step); }
    int64_t end(int64_t n) const { return first + std::max<int64_t>(0, (n - 1) * step) + size; }
  };
  template <size_t i>
  Place place() const {
    constexpr int64_t size = sizeof(*std::get<i>(all_));
    return {reinterpret_cast<intptr_t>(std::get<i>(all_)), increment<i>() * size, size};
  }
  template <size_t i>
  bool can_cut(int64_t n) const {
    if constexpr (is_result<i>) {
      return increment<i>() != 0 && [&]<size_t... j>(std::index_sequence<j...>) { return (are_apart<i, j>(n) && ...); }
      (std::index_sequence_for<A...>{});
    }
    return true;
  }
  // In place and interleaved vectors move on together.
  template <size_t i, size_t j>
  bool are_apart(int64_t n) const {
    if constexpr (i != j && is_vector<j>) {
      const Place a = place<i>(), b = place<j>();
      const int64_t step = std::abs(a.step), apart = b.first - a.first;
      const bool together = a.step == b.step && apart + b.size <= step && a.size - apart <= step;
      return together || a.end(n) <= b.begin(n) || b.end(n) <= a.begin(n);
    }
    return true;
  }
  template <size_t i, class OfVector>
  [[gnu::always_inline]] decltype(auto) argument(OfVector& of_vector) const {
    if constexpr (is_vector<i>) return of_vector(std::get<i>(all_), increment<i>());
    else return std::get<i>(all_);
  }

  std::tuple<A...> all_;
};

}  // namespace ozr
