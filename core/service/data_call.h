// Calls that take as long as reading their data. Where the calling thread has just written them, as most programs do,
// it is done with them before others have fetched them from its cache. After a long pause it is done before the others
// are awake.
#pragma once

#include <algorithm>
#include <cstdint>
#include <initializer_list>

#include "ozr/types.h"

namespace ozr::core {

// A matrix, or a vector as its only column.
struct Elements {
  const void* first;  // the lowest address
  int64_t size;       // bytes of an element
  int64_t rows, columns;
  int64_t row_step, column_step;  // elements from one to the next

  // With those beside them in their cache lines.
  int64_t bytes() const {
    const int64_t apart = columns > 1 ? std::min(row_step, column_step) : row_step;
    return rows * columns * std::clamp<int64_t>(apart * size, size, 64);
  }

  template <class T>
  static Elements vector(int64_t n, const T* x, int64_t increment) {
    return {x, sizeof(T), n, 1, increment < 0 ? -increment : increment, 0};
  }
  // With a negative increment the others lie before the first element.
  template <class T>
  static Elements vector_from(int64_t n, const T* first, int64_t increment) {
    return vector(n, first + std::min<int64_t>((n - 1) * increment, 0), increment);
  }
  template <class T>
  static Elements matrix(int64_t rows, int64_t columns, const T* a, int64_t ld) {
    return {a, sizeof(T), rows, columns, 1, ld};
  }
};

// Lives as long as the call works. Results must not depend on what it answers, as that can change from call to call.
class DataCall {
 public:
  // `threads`: what the call is worth if the data don't lie here. `microseconds`: what one thread takes, if that can be
  // longer than reading the data.
  DataCall(int64_t threads, std::initializer_list<Elements> data, double microseconds = 0) : threads_(threads) {
    if (threads > 1) begin(data, microseconds);
  }
  ~DataCall() {
    if (timed_) end();
  }
  DataCall(const DataCall&) = delete;

  int64_t threads() const { return threads_; }

 private:
  OZR_API void begin(std::initializer_list<Elements> data, double microseconds);
  OZR_API void end();

  int64_t threads_;
  bool timed_ = false;
};

// While it lives, calls of this thread take the threads they are worth: a team goes on with the result.
class OZR_API DataForTeam {
 public:
  DataForTeam();
  ~DataForTeam();
  DataForTeam(const DataForTeam&) = delete;

 private:
  bool before_;
};

}  // namespace ozr::core
