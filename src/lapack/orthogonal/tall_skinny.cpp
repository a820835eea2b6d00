// getsqr: QR of a tall matrix in two levels, and gemtsqr: its Q times a matrix C.
//
// The rows are cut into one part a thread. A part is reduced to a triangle R block after block: the first block by
// itself, each later one together with the R so far. The triangles of all parts, one above the other, are factored in
// the end. Everything stays in A: below the diagonal of a part's first rows the first block's reflectors, in its later
// rows those of the later blocks (less their unit part, which acts on the first rows), and in the upper triangles the
// reflectors of the second level. The first part has the final R there.
#include "core/lapack/block_reflector.h"
#include "lapack/support.h"

namespace ozr::lapack {
namespace {

// Where everything is: both routines and their callers know it from the head of the factor array t.
struct Layout {
  static constexpr int64_t head = 5;  // length of t, 2, columns, block height, parts

  int64_t m, n, height, parts;

  int64_t step() const { return height - n; }  // rows that each later block adds
  int64_t blocks_a_part() const { return (m / parts + step()) / step(); }
  int64_t factors_size() const { return head + n + parts * blocks_a_part() * n; }
  Range part(int64_t p) const { return block_split(m, parts, p); }
  int64_t blocks(int64_t p) const {
    const int64_t later = part(p).count - height;
    return 1 + (later > 0 ? (later + step() - 1) / step() : 0);
  }
  Range block(int64_t p, int64_t b) const {
    const Range rows = part(p);
    const int64_t first = b == 0 ? 0 : height + (b - 1) * step();
    return {rows.first + first, std::min(b == 0 ? height : step(), rows.count - first)};
  }
  template <class T>
  T* second_scalars(T* t) const {
    return t + head;
  }
  template <class T>
  T* scalars(T* t, int64_t p, int64_t b) const {
    return t + head + n + (p * blocks_a_part() + b) * n;
  }
};

template <class Body>
void on_parts(const Layout& layout, int64_t threads, Body body) {
  run_team(threads, [&](Team team) {
    const Range mine = block_split(layout.parts, team.size, team.rank);
    for (int64_t p = mine.first; p < mine.end(); ++p) body(p, team.rank);
  });
}

// The upper triangle of `from`, and zeros below it.
template <class T>
void copy_triangle(int64_t n, const T* from, int64_t ldf, T* to, int64_t ldt) {
  for (int64_t j = 0; j < n; ++j) {
    std::copy_n(from + j * ldf, j + 1, to + j * ldt);
    std::fill_n(to + j + 1 + j * ldt, n - j - 1, T(0));
  }
}

// ---- Factorization ----

template <class T>
void getsqr(ozr_in m, ozr_in n, T* a, ozr_in lda, T* t, ozr_in tsize, T* work, ozr_in lwork, int64_t* info) {
  *info = *m < 0 ? -1 : *n < 0 || *n > *m ? -2 : *lda < std::max<int64_t>(1, *m) ? -4 : 0;
  if (rejected<T>("GETSQR", *info)) return;

  const int64_t most = ozr_serv_get_max_threads(), columns = *n, stacked_parts = columns ? *m / columns : 1;
  const int64_t height = std::min<int64_t>(columns * tuning<T>(query::block_size, "GETSQR", " ", *m, *n), 10000);
  Layout layout{*m, columns, std::max(columns + 1, height), std::clamp<int64_t>(stacked_parts, 1, most)};
  // The sizes may have been asked for with fewer threads.
  if (*tsize != -1 && *lwork != -1)
    while (layout.parts > 1 && layout.factors_size() > *tsize) --layout.parts;
  const int64_t parts = layout.parts, stacked = columns * parts, buffer_size = layout.height * columns;
  const int64_t needed = std::max<int64_t>(1, stacked * columns + parts * (buffer_size + columns));
  t[0] = work_size<T>(layout.factors_size());
  t[1] = T(2), t[2] = T(real_t<T>(columns)), t[3] = T(real_t<T>(layout.height)), t[4] = T(real_t<T>(parts));
  const T answer = work[0] = work_size<T>(needed);
  if (*tsize == -1 || *lwork == -1) return;
  if (*tsize < layout.factors_size()) {
    *info = -6;
    return;
  }
  const WorkArray<T> own(*lwork < needed ? needed : -1);
  T* const memory = own ? own.data() : work;
  if (*lwork < needed && !own) {
    *info = -8;
    return;
  }
  if (columns == 0) return;

  OZR_ROAD("lapack.getsqr");
  T *const triangles = memory, *const buffers = memory + stacked * columns;
  on_parts(layout, parts, [&](int64_t p, int rank) {
    T *const buffer = buffers + rank * (buffer_size + columns), *const scratch = buffer + buffer_size;
    int64_t ignored;
    const Range first = layout.block(p, 0);
    T* const top = a + first.first;
    kernel::geqrf(&first.count, n, top, lda, layout.scalars(t, p, 0), scratch, n, &ignored);
    copy_triangle(columns, top, *lda, buffer, layout.height);
    for (int64_t b = 1; b < layout.blocks(p); ++b) {
      const Range rows = layout.block(p, b);
      const int64_t together = columns + rows.count;
      kernel::lacpy("A", &rows.count, n, a + rows.first, lda, buffer + columns, &layout.height);
      kernel::geqrf(&together, n, buffer, &layout.height, layout.scalars(t, p, b), scratch, n, &ignored);
      kernel::lacpy("A", &rows.count, n, buffer + columns, &layout.height, a + rows.first, lda);
    }
    copy_triangle(columns, buffer, layout.height, triangles + p * columns, stacked);
  });
  const int64_t room = parts * (buffer_size + columns);
  entry::geqrf(&stacked, n, triangles, &stacked, layout.second_scalars(t), buffers, &room, info);
  on_parts(layout, parts, [&](int64_t p, int) {
    kernel::lacpy("U", n, n, triangles + p * columns, &stacked, a + layout.part(p).first, lda);
  });
  work[0] = answer;
}

// ---- Q times C ----

// C, seen so that Q acts on its rows: from the right these are the columns.
template <class T>
struct Target {
  bool left;
  int64_t others;
  T* c;
  int64_t ldc;
  T* row(int64_t i) const { return left ? c + i : c + i * ldc; }

  void copy_rows(int64_t count, int64_t row_here, const Target& to, int64_t row_there) const {
    const int64_t m = left ? count : others, n = left ? others : count;
    kernel::lacpy("A", &m, &n, row(row_here), &ldc, to.row(row_there), &to.ldc);
  }
};

template <class T>
struct TallApplication {
  const Layout layout;
  const T* a;
  int64_t lda;
  const T* t;
  int64_t k;
  bool adjoint;
  Target<T> target;

  int64_t scratch_size() const { return k * k + k * target.others; }
  char op() const { return adjoint ? 'C' : 'N'; }

  void apply_block(int64_t p, int64_t b, T* scratch) const {
    const Range rows = layout.block(p, b);
    const T *const v = a + rows.first, *const scalars = layout.scalars(t, p, b);
    T *const factor = scratch, *const products = scratch + k * k;
    if (b > 0) {
      core::form_factor<T>({k, rows.count, nullptr, v, lda}, scalars, factor, k);
      return apply_later_block(v, rows, layout.part(p).first, factor, products);
    }
    kernel::larft("F", "C", &rows.count, &k, v, &lda, scalars, factor, &k);
    const char trans = op();
    const int64_t m = target.left ? rows.count : target.others, n = target.left ? target.others : rows.count;
    kernel::larfb(target.left ? "L" : "R", &trans, "F", "C", &m, &n, &k, v, &lda, factor, &k, target.row(rows.first),
                  &target.ldc, products, &target.others);
  }

  // H = I - [E; V] * T * [E; V]^H, where E picks the first k rows of the part.
  void apply_later_block(const T* v, Range rows, int64_t first_row, const T* factor, T* w) const {
    const int64_t others = target.others, h = rows.count, ldc = target.ldc;
    T *const head = target.row(first_row), *const c = target.row(rows.first);
    const int64_t m = target.left ? k : others, n = target.left ? others : k;
    kernel::lacpy("A", &m, &n, head, &ldc, w, &m);
    if (target.left) serial::gemm('C', 'N', k, others, h, T(1), v, lda, c, ldc, T(1), w, k);
    else serial::gemm('N', 'N', others, k, h, T(1), c, ldc, v, lda, T(1), w, others);
    serial::trmm(target.left ? 'L' : 'R', 'U', op(), 'N', m, n, T(1), factor, k, w, m);
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < m; ++i) head[i + j * ldc] -= w[i + j * m];
    if (target.left) serial::gemm('N', 'N', h, others, k, T(-1), v, lda, w, k, T(1), c, ldc);
    else serial::gemm('N', 'C', others, h, k, T(-1), w, others, v, lda, T(1), c, ldc);
  }

  // The reflectors of the second level as one matrix, applied to the first rows of all parts.
  void apply_second_level(T* reflectors, const Target<T>& heads, int64_t* info) const {
    const int64_t n = layout.n, order = n * layout.parts;
    for (int64_t p = 0; p < layout.parts; ++p) {
      copy_triangle(n, a + layout.part(p).first, lda, reflectors + p * n, order);
      target.copy_rows(n, layout.part(p).first, heads, p * n);
    }
    const char* const side = target.left ? "L" : "R";
    const char trans = adjoint ? is_complex<T> ? 'C' : 'T' : 'N';
    const int64_t rows = target.left ? order : target.others, columns = target.left ? target.others : order;
    entry::ormqr(side, &trans, &rows, &columns, &k, reflectors, &order, layout.second_scalars(t), heads.c, &heads.ldc,
                 reflectors + reflectors_size(), &target.others, info);
    for (int64_t p = 0; p < layout.parts; ++p) heads.copy_rows(n, p * n, target, layout.part(p).first);
  }
  int64_t reflectors_size() const { return layout.n * layout.parts * layout.n; }

  int64_t work_size() const {
    return reflectors_size() + target.others * (1 + layout.n * layout.parts) + layout.parts * scratch_size();
  }

  void run(T* work, int64_t* info) const {
    T* const heads = work + reflectors_size() + target.others;
    T* const scratch = heads + target.others * layout.n * layout.parts;
    const Target<T> first_rows{target.left, target.others, heads,
                               std::max<int64_t>(1, target.left ? layout.n * layout.parts : target.others)};
    const bool outwards = target.left == adjoint;  // the first block first, the second level last
    if (!outwards) apply_second_level(work, first_rows, info);
    on_parts(layout, layout.parts, [&](int64_t p, int rank) {
      const int64_t blocks = layout.blocks(p);
      for (int64_t b = 0; b < blocks; ++b)
        apply_block(p, outwards ? b : blocks - 1 - b, scratch + rank * scratch_size());
    });
    if (outwards) apply_second_level(work, first_rows, info);
  }
};

template <class T>
void gemtsqr(ozr_letter side, ozr_letter trans, ozr_in m, ozr_in n, ozr_in k, const T* a, ozr_in lda, const T* t,
             ozr_in tsize, T* c, ozr_in ldc, T* work, ozr_in lwork, int64_t* info) {
  const bool left = is(side, 'L'), adjoint = !is(trans, 'N');
  const int64_t order = left ? *m : *n, others = left ? *n : *m;
  const auto head = [&](int i) { return static_cast<int64_t>(std::real(t[i])); };
  const Layout layout{order, head(2), head(3), head(4)};
  const bool fits = layout.n >= 0 && layout.height > layout.n && layout.parts > 0 && layout.n * layout.parts <= order;
  *info = !left && !is(side, 'R')                            ? -1
          : adjoint && !is(trans, is_complex<T> ? 'C' : 'T') ? -2
          : *m < 0                                           ? -3
          : *n < 0                                           ? -4
          : !fits                                            ? -8
          : *k < 0 || *k > layout.n                          ? -5
          : *lda < std::max<int64_t>(1, order)               ? -7
          : *ldc < std::max<int64_t>(1, *m)                  ? -11
                                                             : 0;
  if (rejected<T>("GEMTSQR", *info)) return;

  const TallApplication<T> application{layout, a, *lda, t, *k, adjoint, {left, others, c, *ldc}};
  const int64_t needed = std::max<int64_t>(1, application.work_size());
  const T answer = work[0] = work_size<T>(needed);
  if (*lwork == -1 || *k == 0 || others == 0) return;
  const WorkArray<T> own(*lwork < needed ? needed : -1);
  if (*lwork < needed && !own) {
    *info = -13;
    return;
  }
  OZR_ROAD("lapack.gemtsqr");
  application.run(own ? own.data() : work, info);
  work[0] = answer;
}

}  // namespace

#define EXPORT(p, T)                                                                                                \
  OZR_EXPORT(void, ozr_lapack_##p##getsqr, getsqr<T>, ozr_in, ozr_in, T*, ozr_in, T*, ozr_in, T*, ozr_in, int64_t*) \
  OZR_EXPORT(void, ozr_lapack_##p##gemtsqr, gemtsqr<T>, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*,   \
             ozr_in, const T*, ozr_in, T*, ozr_in, T*, ozr_in, int64_t*)
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::lapack
