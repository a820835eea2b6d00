// Vectors of Q from all reflectors at once, for up to `most_at_once` of them: the first columns of I - V*T*V^H are
// those of I less V times a small matrix. Every thread reads its elements of the reflectors twice and writes them once.
#pragma once

#include "core/lapack/block_reflector.h"
#include "lapack/orthogonal/factored.h"

namespace ozr::lapack {

constexpr int64_t most_at_once = 128;

template <class T>
struct FewVectors {
  Factorization kind;
  int64_t vectors, order, k;  // so many columns or rows, their length, the reflectors
  const T* a;                 // the first reflector's column or row
  int64_t lda;
  const T* tau;
  T* q;  // may be where the reflectors are
  int64_t ldq;

  int64_t work_size(int64_t threads) const { return k * vectors + threads * thread_size(); }

  void run(Team team, T* work) const {
    T *const anchor = work, *const slots = anchor + k * vectors;
    T* const products = slots + team.rank * thread_size();
    T *const factor = products + k * k, *const m = factor + k * k, *const scratch = m + k * vectors;
    const Range beside = block_split(order - k, team.size, team.rank);
    const int64_t first = beside.first + (kind.backward ? 0 : k), triangle = kind.backward ? order - k : 0;
    core::multiply_reflectors<T>(
        {k, beside.count, team.master() ? at(triangle) : nullptr, at(first), lda, kind.backward, kind.rowwise},
        products, k);
    if (team.master()) copy({kind.backward ? order - vectors : 0, vectors}, anchor);
    team.barrier();

    std::fill_n(factor, k * k, T(0));
    for (int thread = 0; thread < team.size; ++thread) {
      const T* const other = slots + thread * thread_size();
      for (int64_t j = 0; j < k; ++j)
        for (int64_t i = kind.backward ? j + 1 : 0; i < (kind.backward ? k : j); ++i)
          factor[i + j * k] += other[i + j * k];
    }
    core::finish_factor(kind.backward, k, tau, factor, k);
    serial::gemm('N', kind.rowwise ? 'N' : 'C', k, vectors, k, T(-1), factor, k, anchor, kind.rowwise ? k : vectors,
                 T(0), m, k);
    if (team.master()) write({triangle, k}, m, scratch);
    write({first, beside.count}, m, scratch);
  }

 private:
  static constexpr int64_t piece = 256;  // elements of each vector that stay in the cache

  int64_t thread_size() const { return 2 * k * k + k * vectors + k * piece; }
  const T* at(int64_t element) const { return a + element * (kind.rowwise ? lda : 1); }

  // Some elements of all reflectors, without gaps.
  void copy(Range elements, T* to) const {
    const T* const from = at(elements.first);
    const int64_t rows = kind.rowwise ? k : elements.count, columns = kind.rowwise ? elements.count : k;
    for (int64_t j = 0; j < columns; ++j) std::copy_n(from + j * lda, rows, to + j * rows);
    const int64_t triangle = kind.backward ? order - k : 0;
    const int64_t begin = std::max(elements.first, triangle), end = std::min(elements.end(), triangle + k);
    for (int64_t e = begin; e < end; ++e)
      for (int64_t v = kind.backward ? 0 : e; v < (kind.backward ? e - triangle + 1 : k); ++v)
        to[kind.rowwise ? v + (e - elements.first) * k : e - elements.first + v * rows] = T(v == e - triangle ? 1 : 0);
  }

  void write(Range elements, const T* m, T* scratch) const {
    const int64_t shift = kind.backward ? order - vectors : 0;
    // As m is a triangle, half of the vectors need only half of the reflectors.
    const int64_t half = k >= 32 ? k / 2 : 0;
    const Range of_half{kind.backward ? vectors - half : 0, half}, others{kind.backward ? 0 : half, vectors - half};
    for (int64_t e = elements.first; e < elements.end(); e += piece) {
      const int64_t count = std::min(piece, elements.end() - e);
      copy({e, count}, scratch);
      T* const to = q + e * (kind.rowwise ? ldq : 1);
      if (half) multiply(count, of_half, {kind.backward ? k - half : 0, half}, m, scratch, to);
      multiply(count, others, {0, k}, m, scratch, to);
      for (int64_t i = std::max(e, shift); i < std::min(e + count, shift + vectors); ++i)
        q[kind.rowwise ? i - shift + i * ldq : i + (i - shift) * ldq] += T(1);
    }
  }

  void multiply(int64_t elements, Range some, Range reflectors, const T* m, const T* v, T* to) const {
    const T* const part = m + reflectors.first + some.first * k;
    if (kind.rowwise)
      serial::gemm('C', 'N', some.count, elements, reflectors.count, T(1), part, k, v + reflectors.first, k, T(0),
                   to + some.first, ldq);
    else
      serial::gemm('N', 'N', elements, some.count, reflectors.count, T(1), v + reflectors.first * elements, elements,
                   part, k, T(0), to + some.first * ldq, ldq);
  }
};

}  // namespace ozr::lapack
