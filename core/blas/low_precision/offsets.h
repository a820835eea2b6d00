// What stands around the plain product of small integers: alpha*(op(A) + ao)*(op(B) + bo) + beta*C + co.
//
// (a + ao)*(b + bo) summed over the depth k is the plain product plus bo times the sum of A's row, ao times the sum of
// B's column, and k*ao*bo. All of that is known beforehand, so C (or a block of sums) starts with it and the kernels
// add their products.
#pragma once

#include <algorithm>

#include "common/splits.h"
#include "core/blas/engine/products.h"
#include "core/blas/low_precision/families.h"

namespace ozr::core {

// Sums of lines modulo 2^32.
template <class E>
OZR_HOT void sum_lines(const E* data, int64_t line_step, int64_t depth_step, int64_t count, int64_t depth,
                       int32_t* to) {
  if (depth_step == 1) {
    for (int64_t x = 0; x < count; ++x) {
      uint32_t sum = 0;
      for (int64_t l = 0; l < depth; ++l) sum += static_cast<int32_t>(data[x * line_step + l]);
      to[x] = sum;
    }
    return;
  }
  std::fill_n(to, count, 0);
  for (int64_t l = 0; l < depth; ++l)
    for (int64_t x = 0; x < count; ++x) to[x] = uint32_t(to[x]) + static_cast<int32_t>(data[x + l * depth_step]);
}
template <class E>
void sum_lines(const Lines<E>& lines, int64_t first, int64_t count, int64_t depth, int32_t* to) {
  sum_lines(lines.from(first, 0).data, lines.line_step, lines.depth_step, count, depth, to);
}

// Halves go away from zero, and what is too large stays at the end of the range.
inline int32_t round_and_saturate(double x) {
  return x >= 0 ? static_cast<int32_t>(std::min(2147483647.0, x + 0.5))
                : static_cast<int32_t>(std::max(-2147483648.0, x - 0.5));
}
OZR_HOT inline void round_column(int64_t count, double alpha, const int32_t* sums, double beta, int32_t* c) {
  if (beta == 0)
    for (int64_t i = 0; i < count; ++i) c[i] = round_and_saturate(alpha * sums[i]);
  else
    for (int64_t i = 0; i < count; ++i) c[i] = round_and_saturate(alpha * sums[i] + beta * c[i]);
}

enum class OffsetOfC { one, one_a_column, one_a_row, none };
inline OffsetOfC offset_of_c(const char* letter) {
  switch (*letter | 32) {
    case 'f': return OffsetOfC::one;
    case 'r': return OffsetOfC::one_a_column;
    case 'c': return OffsetOfC::one_a_row;
    default: return OffsetOfC::none;
  }
}

template <class F>
class IntegerResult {
 public:
  IntegerResult(float alpha, float beta, int32_t ao, int32_t bo, const char* offsetc, const int32_t* co, int64_t depth)
      : alpha_(alpha), beta_(beta), ao_(ao), bo_(bo), kind_(offset_of_c(offsetc)), co_(co), depth_(depth) {
    if (kind_ == OffsetOfC::one && *co == 0) kind_ = OffsetOfC::none;
  }
  // Where the sums of rows and columns come from: the matrices, or the buffers of packed ones.
  void use_matrix(bool is_a, const blas_matrix& x) {
    if (is_a) a_ = Lines<typename F::A>::of_a(x);
    else b_ = Lines<typename F::B>::of_b(x);
  }
  void use_sums(bool is_a, const int32_t* sums) { (is_a ? row_sums_ : column_sums_) = sums; }

  bool direct() const { return alpha_ == 1 && (beta_ == 0 || beta_ == 1); }
  bool has_offsets() const { return ao_ != 0 || bo_ != 0 || kind_ != OffsetOfC::none; }

  typename F::Panel begin(Range rows, Range columns, int32_t* c, int64_t ld) const {
    if (!has_offsets()) return beta_ != 0;
    put_offsets(rows, columns, beta_ != 0, true, c, ld);
    return 1;
  }
  typename F::Panel start(Range rows, Range columns, int32_t* sums, int64_t ld) const {
    if (ao_ == 0 && bo_ == 0) return 0;
    put_offsets(rows, columns, false, false, sums, ld);
    return 1;
  }
  void finish(Range rows, Range columns, const int32_t* sums, int64_t ld, int32_t* c, int64_t ldc) const {
    for (int64_t j = 0; j < columns.count; ++j) {
      int32_t* const column = c + j * ldc;
      round_column(rows.count, alpha_, sums + j * ld, beta_, column);
      if (kind_ == OffsetOfC::none) continue;
      for (int64_t i = 0; i < rows.count; ++i)
        column[i] = uint32_t(column[i]) + offset(rows.first + i, columns.first + j);
    }
  }

 private:
  uint32_t offset(int64_t i, int64_t j) const {
    return kind_ == OffsetOfC::none ? 0 : co_[kind_ == OffsetOfC::one_a_row ? i : kind_ == OffsetOfC::one ? 0 : j];
  }

  static constexpr int64_t most = 256;  // lines at a time
  template <class E>
  static void sums(const int32_t* known, const Lines<E>& lines, Range r, int64_t depth, int32_t* to) {
    if (known) std::copy_n(known + r.first, r.count, to);
    else sum_lines(lines, r.first, r.count, depth, to);
  }

  // C := all that offsets contribute, added to what is there if `add`.
  void put_offsets(Range rows, Range columns, bool add, bool with_co, int32_t* c, int64_t ld) const {
    for (int64_t j0 = 0; j0 < columns.count; j0 += most) {
      const Range q{columns.first + j0, std::min(most, columns.count - j0)};
      int32_t column_sums[most] = {};
      if (ao_ != 0) sums(column_sums_, b_, q, depth_, column_sums);
      for (int64_t i0 = 0; i0 < rows.count; i0 += most) {
        const Range r{rows.first + i0, std::min(most, rows.count - i0)};
        int32_t row_sums[most] = {};
        if (bo_ != 0) sums(row_sums_, a_, r, depth_, row_sums);
        for (int64_t i = 0; i < r.count; ++i) {
          const uint32_t co = with_co && kind_ == OffsetOfC::one_a_row ? offset(r.first + i, 0) : 0;
          row_sums[i] = uint32_t(row_sums[i]) * uint32_t(bo_) + co;
        }
        for (int64_t j = 0; j < q.count; ++j) {
          uint32_t all = (uint32_t(column_sums[j]) + uint32_t(depth_) * uint32_t(bo_)) * uint32_t(ao_);
          if (with_co && kind_ != OffsetOfC::one_a_row) all += offset(0, q.first + j);
          int32_t* const to = c + i0 + (j0 + j) * ld;
          if (add)
            for (int64_t i = 0; i < r.count; ++i) to[i] = uint32_t(to[i]) + uint32_t(row_sums[i]) + all;
          else
            for (int64_t i = 0; i < r.count; ++i) to[i] = uint32_t(row_sums[i]) + all;
        }
      }
    }
  }

  float alpha_, beta_;
  int32_t ao_, bo_;
  OffsetOfC kind_;
  const int32_t* co_;
  int64_t depth_;
  Lines<typename F::A> a_{};
  Lines<typename F::B> b_{};
  const int32_t *row_sums_ = nullptr, *column_sums_ = nullptr;
};

}  // namespace ozr::core
