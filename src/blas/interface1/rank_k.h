// Updates of one triangle on kernel interface 1. C is cut along its diagonal: a square there is the work of the serial
// kernel of the operation, what lies beside it a plain multiply.
#pragma once

#include "blas/gemm/stripes.h"
#include "blas/rank_k/update.h"
#include "common/work.h"

namespace ozr::blas {

// The square of C in these rows and columns.
template <class T>
void update_square(const TriangleUpdate<T>& u, Range part) {
  using R = real_t<T>;
  const int64_t* const n = &part.count;
  // The rows of C come from op(A) and its columns from op(B), so the two steps mirror each other:
  // an untransposed A moves down by rows, an untransposed B along by columns.
  const T* const a = u.a + part.first * (is(u.transa, 'N') ? 1 : u.lda);
  const T* const b = u.b + part.first * (is(u.transb, 'N') ? u.ldb : 1);
  // A step of one column and one row stays on the diagonal: first = 3 with ldc = 10 lands on
  // element 33, row 3 of column 3.
  T* const c = u.c + part.first * (u.ldc + 1);
  switch (u.operation) {
    case Operation::syrk: return kernel::syrk(u.uplo, u.transa, n, &u.k, &u.alpha, a, &u.lda, &u.beta, c, &u.ldc);
    case Operation::syr2k_pass:
      return kernel::syr2k(u.uplo, u.transa, n, &u.k, &u.alpha, a, &u.lda, b, &u.ldb, &u.beta, c, &u.ldc);
    case Operation::gemmt:
      return kernel::gemmt(u.uplo, u.transa, u.transb, n, &u.k, &u.alpha, a, &u.lda, b, &u.ldb, &u.beta, c, &u.ldc);
    default: break;
  }
  if constexpr (is_complex<T>) {
    const R alpha = u.alpha.real(), beta = u.beta.real();
    if (u.operation == Operation::herk) kernel::herk(u.uplo, u.transa, n, &u.k, &alpha, a, &u.lda, &beta, c, &u.ldc);
    else kernel::her2k(u.uplo, u.transa, n, &u.k, &u.alpha, a, &u.lda, b, &u.ldb, &beta, c, &u.ldc);
  }
}

// Describes the full n by n product and lets tile cut it, so the offsets into A, B and C agree. An
// update with two passes needs two multiplies here, whereas update_square makes one kernel call
// for it.
template <class T, class Multiply>
void update_rectangle(const TriangleUpdate<T>& u, Range rows, Range columns, Multiply multiply) {
  if (rows.empty() || columns.empty()) return;
  const auto add = [&](const TriangleUpdate<T>& x) {
    multiply(
        GemmArguments<T>{x.transa, x.transb, x.n, x.n, x.k, x.alpha, x.a, x.lda, x.b, x.ldb, x.beta, x.c, x.ldc}.tile(
            rows, columns));
  };
  add(u);
  if (u.has_two_passes()) add(u.second_pass());
}

// A square on the diagonal and the rest of the triangle in its columns.
template <class T>
void update_columns(const TriangleUpdate<T>& u, Range part) {
  if (part.empty()) return;
  update_square(u, part);
  // With n = 100 and columns 40 to 59, lower adds rows 60 to 99 and upper adds rows 0 to 39.
  // Threads with separate columns thus write separate parts of C.
  const Range beside = u.is_lower() ? Range{part.end(), u.n - part.end()} : Range{0, part.first};
  update_rectangle(u, beside, part, [](const GemmArguments<T>& g) { g.run_serially(); });
}

// A square for each thread; then the team does what lies beside them, one after the other.
template <class T>
void diagonal_blocks(const TriangleUpdate<T>& u, int64_t threads) {
  OZR_ROAD("interface_1.diagonal_blocks");
  const int64_t team_size = run_team(threads, [&](Team team) {
    if (const Range own = last_takes_rest(u.n, team.size, team.rank); !own.empty()) update_square(u, own);
  });
  // Uses the size that the team really had, so the blocks match the squares already done. The last
  // block has nothing beside it. These multiplies start after the region has ended, so each can
  // have a team of its own.
  for (int64_t i = 0; i < team_size - 1; ++i) {
    const Range block = last_takes_rest(u.n, team_size, i), rest{block.end(), u.n - block.end()};
    update_rectangle(u, u.is_lower() ? rest : block, u.is_lower() ? block : rest, [](const GemmArguments<T>& g) {
      entry::gemm(g.transa, g.transb, &g.m, &g.n, &g.k, &g.alpha, g.a, &g.lda, g.b, &g.ldb, &g.beta, g.c, &g.ldc);
    });
  }
}

// Blocks of columns in multiples of 4. The wider ones, and the odd rest, stand where the columns are short.
inline Range staircase_block(int64_t n, int64_t blocks, int64_t i, bool lower) {
  // For n = 103 and 8 blocks, base is 12 and 7 columns remain, so wider = 1 and odd = 3. From the
  // short corner the widths are 15, 16 and then six times 12: the odd columns go to the first
  // block, each extra 4 to the ones after it.
  const int64_t base = n / blocks / 4 * 4, rest = n - blocks * base, wider = rest / 4, odd = rest % 4;
  const auto first = [&](int64_t j) { return j == 0 ? 0 : j * base + odd + 4 * std::min(j - (odd > 0), wider); };
  // Columns are short at the left of an upper triangle and at the right of a lower one, so lower
  // counts from the far end and the range is mirrored back.
  const int64_t from_corner = lower ? blocks - 1 - i : i;
  const Range r{first(from_corner), first(from_corner + 1) - first(from_corner)};
  return lower ? Range{n - r.end(), r.count} : r;
}

// Each thread has a block of long columns and one of short ones.
template <class T>
void paired_blocks(const TriangleUpdate<T>& u, int64_t threads) {
  OZR_ROAD("interface_1.paired_blocks");
  run_team(threads, [&](Team team) {
    if (team.size == 1) return update_square(u, {0, u.n});
    const int64_t blocks = 2 * team.size;
    // With 4 threads rank 0 gets blocks 0 and 7, and rank 3 gets 3 and 4, so the pairs hold about
    // the same area.
    for (const int64_t i : {int64_t{team.rank}, blocks - 1 - team.rank})
      update_columns(u, staircase_block(u.n, blocks, i, u.is_lower()));
  });
}

// A small C with a long depth: a triangle for each thread's part of it, and their sum. False without memory.
template <class T>
bool split_depth(const TriangleUpdate<T>& u, int64_t threads) {
  const int64_t n = u.n;
  // The first thread adds straight into C, so one square fewer than threads is enough. A failure
  // returns before C is touched, and the driver can go on another way.
  const WorkArray<T> partial((threads - 1) * n * n);
  if (partial.missing("syrk")) return false;
  OZR_ROAD("interface_1.triangle_depths");
  const int64_t team_size = run_team(threads, [&](Team team) {
    const Range depth = last_takes_rest(u.k, team.size, team.rank);
    TriangleUpdate<T> own = u;
    own.k = depth.count;
    // Depth runs along the columns of an untransposed A, the other way round from the step in
    // update_square.
    own.a += depth.first * (is(u.transa, 'N') ? u.lda : 1);
    if (!team.master()) {
      // The caller's beta must count once, in the first thread. Zero makes the kernel overwrite
      // the private square, so its earlier content does not matter.
      own.beta = T(0);
      own.c = partial.data() + (team.rank - 1) * n * n;
      own.ldc = n;
    }
    update_square(own, {0, n});
  });
  // Adds just the triangle that is updated; the other half of C stays as the caller left it.
  for (int64_t t = 0; t < team_size - 1; ++t)
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = u.is_lower() ? j : 0, end = u.is_lower() ? n : j + 1; i < end; ++i)
        u.c[i + j * u.ldc] += partial[(t * n + j) * n + i];
  return true;
}

// Where paired blocks beat diagonal ones in a real rank-2k update.
struct Rank2kWindow {
  static constexpr int64_t any = INT64_MAX;
  int32_t cpu_class, least_threads;
  int64_t most_threads;
  char trans;     // N, T for the transposed ones, or * for all
  char triangle;  // L, U or *
  int64_t least_k, most_k, least_n, most_n;
};
inline constexpr int64_t any = Rank2kWindow::any;
// Bounds are inclusive and one matching row is enough. On avx2 with 14 threads, trans N and k =
// 40, updates pair up to n = 3680; n = 4000 matches no row and goes to diagonal blocks.
inline constexpr Rank2kWindow double_windows[] = {
    {cpu::avx, 0, any, '*', '*', 100, any, 100, any}, {cpu::avx, 24, 24, 'N', '*', 0, 64, 0, 4384},
    {cpu::avx, 12, 12, 'N', '*', 0, 64, 0, 3232},     {cpu::avx, 16, 16, 'N', '*', 0, 32, 0, 3296},
    {cpu::avx, 16, 16, 'N', '*', 33, 99, 0, 6368},    {cpu::avx, 8, 8, 'N', 'L', 0, 32, 0, 1248},
    {cpu::avx, 8, 8, 'N', 'U', 0, 32, 0, 3168},       {cpu::avx2, 0, any, '*', '*', 100, any, 100, any},
    {cpu::avx2, 28, 28, 'N', '*', 0, 32, 0, 3744},    {cpu::avx2, 28, 28, 'N', '*', 33, 64, 0, 5024},
    {cpu::avx2, 14, 14, 'N', '*', 0, 32, 0, 2656},    {cpu::avx2, 14, 14, 'N', '*', 33, 64, 0, 3680},
    {cpu::avx2, 4, 4, 'N', '*', 0, 32, 0, 1376}};
inline constexpr Rank2kWindow single_windows[] = {
    {cpu::avx, 0, any, 'N', 'L', 100, any, 100, any},   {cpu::avx, 0, any, 'T', 'L', 100, any, 100, 2500},
    {cpu::avx, 16, any, 'N', 'L', 64, 99, 0, 7000},     {cpu::avx, 12, 12, 'N', 'L', 64, 99, 0, 4600},
    {cpu::avx, 8, 8, 'N', 'L', 64, 99, 0, any},         {cpu::avx, 0, any, '*', 'U', 100, any, 0, 2300},
    {cpu::avx, 17, any, 'N', 'U', 64, 99, 0, 6000},     {cpu::avx, 16, 16, 'N', 'U', 64, 99, 0, 7000},
    {cpu::avx, 12, 15, 'N', 'U', 64, 99, 0, 4600},      {cpu::avx, 8, 8, 'N', 'U', 64, 99, 0, any},
    {cpu::avx2, 0, any, 'N', '*', 100, any, 100, any},  {cpu::avx2, 0, any, 'T', 'L', 100, any, 100, any},
    {cpu::avx2, 0, any, 'T', 'U', 100, any, 100, 3600}, {cpu::avx2, 28, any, 'N', '*', 64, 99, 0, 7000},
    {cpu::avx2, 14, 27, 'N', '*', 64, 99, 0, 5000},     {cpu::avx2, 0, 4, 'N', '*', 64, 99, 0, any}};

template <class T>
bool rank_2k_in_pairs(const TriangleUpdate<T>& u, int64_t threads) {
  if constexpr (is_complex<T>) return false;
  const int32_t cpu_class = ozr_serv_cpu_detect(), mode = cbwr::mode();
  const int32_t branch = mode == cbwr::automatic ? ozr_serv_cbwr_get_auto_branch() : mode;
  // Under a reproducibility mode the windows count only on branch 9 or 10; automatic has been
  // resolved to its branch before this test.
  if (mode != cbwr::off && branch != 9 && branch != 10) return false;
  const auto holds = [&](const Rank2kWindow& w) {
    return w.cpu_class == cpu_class && w.least_threads <= threads && threads <= w.most_threads &&
           (w.trans == '*' || (w.trans == 'N') == is(u.transa, 'N')) &&
           (w.triangle == '*' || (w.triangle == 'L') == u.is_lower()) && w.least_k <= u.k && u.k <= w.most_k &&
           w.least_n <= u.n && u.n <= w.most_n;
  };
  return letter<T> == 's' ? std::ranges::any_of(single_windows, holds) : std::ranges::any_of(double_windows, holds);
}

// Old processors, and the reproducibility modes that promise their results.
inline bool rank_k_in_diagonal_blocks() {
  const int32_t mode = cbwr::mode(), branch = ozr_serv_cbwr_get_auto_branch();
  return ozr_serv_cpu_detect() < cpu::ssse3 || (mode >= cbwr::compatible && mode <= cbwr::sse4_1) ||
         (mode == cbwr::automatic && branch >= cbwr::sse2 && branch <= cbwr::sse4_1);
}

template <class T>
void rank_k_omp_driver_v1(const TriangleUpdate<T>& u) {
  const int64_t threads = ozr_serv_domain_get_max_threads(OZR_DOMAIN_BLAS);
  const auto whole = [&] { update_square(u, {0, u.n}); };
  // With alpha = 0 or k = 0 only beta is left to apply, so one kernel call does it.
  if (threads <= 1 || u.alpha == T(0) || u.k == 0) return whole();
  if (u.operation == Operation::gemmt) {
    OZR_ROAD("interface_1.triangle_columns");
    run_team(threads, [&](Team team) { update_columns(u, triangle_split(u.n, team.size, team.rank, !u.is_lower())); });
    return;
  }
  if (u.has_two_passes()) {
    if (u.n <= 16) return whole();
    return rank_2k_in_pairs(u, threads) ? paired_blocks(u, threads) : diagonal_blocks(u, threads);
  }
  if (rank_k_in_diagonal_blocks()) return u.n <= 16 ? whole() : diagonal_blocks(u, threads);
  // Needs a depth of at least 20 * n, such as n = 100 with k = 2000. When memory is missing,
  // split_depth returns false and the choices below go on.
  if (!is_complex<T> && u.k >= 20 * u.n && u.n >= 16 && u.n <= 499 && split_depth(u, threads)) return;
  // From here on each of the 2 * threads blocks has at least 4 columns: 16 threads want n >= 128,
  // where base is 128 / 32 = 4.
  if (8 * threads > u.n) return whole();
  paired_blocks(u, threads);
}

}  // namespace ozr::blas
