// One panel of the factorization A = L*D*L' or U*D*U' with diagonal pivoting, for symmetric and Hermitian
// matrices, full and packed. Lower triangles lose their first columns, upper ones their last.
//
// A team does all of it, and each thread keeps its rows. For a column, every thread brings its rows up to date
// with the finished columns and posts its largest element; after a meeting all of them choose the same pivot.
// Often that takes a second column, and a second meeting. An interchange ends with a third one.
// Then the rest of the matrix is updated, tile by tile.
#include "core/lapack/indefinite_panel.h"

#include <atomic>
#include <bit>
#include <cmath>

#include "common/meeting.h"
#include "common/splits.h"
#include "common/team.h"
#include "core/blas/pivot.h"
#include "core/blas/symmetric_columns.h"
#include "core/lapack/serial.h"
#include "core/lapack/threads.h"
#include "core/lapack/tuning.h"

namespace ozr::lapack {
namespace {

// The pivot search measures complex numbers by |Re| + |Im|. As the bits of a real number: they have the same
// order, compare faster, and put what is not a number on top.
template <class T>
using SizeBits = std::conditional_t<sizeof(real_t<T>) == 8, int64_t, int32_t>;
template <class T>
SizeBits<T> size_bits(T x) {
  if constexpr (is_complex<T>) return std::bit_cast<SizeBits<T>>(std::abs(x.real()) + std::abs(x.imag()));
  else return std::bit_cast<SizeBits<T>>(std::abs(x));
}

template <class T>
OZR_HOT SizeBits<T> largest_size(int64_t n, const T* x) {
  SizeBits<T> largest = -1;
  for (int64_t i = 0; i < n; ++i) largest = std::max(largest, size_bits(x[i]));
  return largest;
}

template <class T>
OZR_HOT void scaled_copy(int64_t n, T factor, const T* x, T* y) {
  for (int64_t i = 0; i < n; ++i) y[i] = factor * x[i];
}

// y := factor * (multiple * x - other)
template <class T>
OZR_HOT void scaled_difference(int64_t n, T factor, T multiple, const T* x, const T* other, T* y) {
  for (int64_t i = 0; i < n; ++i) y[i] = factor * (multiple * x[i] - other[i]);
}

// Some columns of a matrix in an array of their own; `first` is the matrix column that comes first.
template <class T>
struct ColumnStrip {
  T* data;
  int64_t ld, first;
  T* operator()(int64_t c) const { return data + (c - first) * ld; }
};

template <class T, bool hermitian, class Columns>
class IndefinitePanel {
 public:
  static constexpr bool packed = !std::is_same_v<Columns, kernel::FullColumns<T>>;
  static constexpr int64_t most_threads = 12;  // in the columns; tiles take any number

  // w has nb columns; for a packed matrix nb more, where the panel lies in full storage, and nb for each thread.
  IndefinitePanel(ozr_letter uplo, int64_t n, int64_t nb, Columns columns, int64_t* ipiv, T* w, int64_t ldw)
      : upper_((*uplo | 32) == 'u'), n_(n), nb_(nb), matrix_(columns), ipiv_(ipiv), w_{w, ldw, upper_ ? n - nb : 0} {
    if constexpr (packed) factor_ = {w + nb * ldw, ldw, w_.first};
    else factor_ = {columns.a, columns.lda, 0};
  }

  // Gives the number of finished columns, and the first one of zeros (from 1; 0: none).
  void run(int64_t threads, int64_t* kb, int64_t* info) {
    const int64_t crossover = query::crossover, none = -1;
    const int64_t bytes_a_thread = ozr_lapack_ilaenv(&crossover, "?LASYF", "", &none, &none, &none, &none, 6, 0);
    const int64_t bytes = n_ * std::min(n_, nb_) * static_cast<int64_t>(sizeof(T));
    run_team(std::clamp<int64_t>(bytes / bytes_a_thread, 1, std::min(threads, most_threads)),
             [&](Team team) { factor_columns(team); });

    constexpr double products_a_thread = 2e6 / (is_complex<T> ? 4 : 1);  // outweigh a region, and take 60 microseconds
    const double shares = 0.5 * (n_ - done_) * (n_ - done_) * done_ / products_a_thread;
    const int64_t useful = std::min(static_cast<int64_t>(shares), threads);
    run_team(lapack::threads_for(60 * shares, {.a_thread = 30}, useful), [&](Team team) { update_rest(team); });
    *kb = done_;
    *info = zero_column_;
  }

 private:
  using R = real_t<T>;

  // The largest element of a column beside the diagonal, and the diagonal element.
  struct alignas(64) Found {
    SizeBits<T> size = -1;
    int64_t row = -1;
    T value{}, diagonal{};
    R largest() const { return row < 0 ? R(0) : std::bit_cast<R>(size); }
  };

  // A block of D: a, or a and c with b between them. p is the column, q the next one.
  struct Pivot {
    int64_t p, q, other;  // the last row of the block was interchanged with this one
    T a, b{}, c{};
    bool both = false, from_next = false;  // from_next: the column stands in q's place in W
    int64_t last() const { return both ? q : p; }
    // The column has nothing but zeros, or nothing else beside a diagonal that is not a number.
    bool zero() const { return !both && !(diagonal_size(a) > 0); }
  };

  struct Thread {
    Team team;
    Range rows;
    int board = 0;  // a thread can already post again while others still read
  };

  static T mirrored(T x) {
    if constexpr (hermitian) return conjugate(x);
    else return x;
  }
  static R diagonal_size(T x) {
    if constexpr (hermitian) return std::abs(std::real(x));
    else return std::bit_cast<R>(size_bits(x));
  }
  static void make_real(T& x) {
    if constexpr (hermitian) x = std::real(x);
  }
  static Range common(Range a, int64_t first, int64_t end) {
    const int64_t from = std::max(a.first, first);
    return {from, std::max<int64_t>(0, std::min(a.end(), end) - from)};
  }

  // The finished columns, and the rows of a column that come with row p or after it.
  int64_t first_done(int64_t done) const { return upper_ ? n_ - done : 0; }
  Range from_row(Range rows, int64_t p) const { return upper_ ? common(rows, 0, p + 1) : common(rows, p, n_); }
  Range beyond_row(Range rows, int64_t p) const { return upper_ ? common(rows, 0, p) : common(rows, p + 1, n_); }

  void factor_columns(Team team) {
    Thread me{team, block_split(n_, team.size, team.rank, 16)};
    int64_t done = 0;
    while (done < n_ && (done < nb_ - 1 || nb_ >= n_)) {
      const Pivot pivot = choose(me, upper_ ? n_ - 1 - done : done, done);
      eliminate(me, pivot, done);
      done += pivot.both ? 2 : 1;
    }
    if (team.master()) done_ = done;
  }

  Pivot choose(Thread& me, int64_t p, int64_t done) {
    const R alpha = (1 + std::sqrt(R(17))) / 8;
    const int64_t q = upper_ ? p - 1 : p + 1;
    const Range rows = from_row(me.rows, p);
    bring_up_to_date(rows, p, done, w_(p));
    const Found column = find_largest(me, rows, w_(p), p);
    const R diagonal = diagonal_size(column.diagonal), largest = column.largest();
    const Pivot plain{p, q, p, column.diagonal};
    if (column.row < 0 || largest == 0 || diagonal >= alpha * largest) return plain;

    const int64_t r = column.row;
    bring_up_to_date(rows, r, done, w_(q));
    const Found next = find_largest(me, rows, w_(q), r);
    if (diagonal >= alpha * largest * (largest / next.largest())) return plain;
    if (diagonal_size(next.diagonal) >= alpha * next.largest()) return {p, q, r, next.diagonal, T(), T(), false, true};
    return {p, q, r, column.diagonal, column.value, next.diagonal, true};
  }

  // Column c as the finished columns leave it, on some rows.
  void bring_up_to_date(Range rows, int64_t c, int64_t done, T* to) const {
    const Range stored = upper_ ? common(rows, 0, c + 1) : common(rows, c, n_);
    const Range across = upper_ ? common(rows, c + 1, n_) : common(rows, 0, c);
    std::copy_n(matrix_(c) + stored.first, stored.count, to + stored.first);
    for (int64_t r = across.first; r < across.end(); ++r) to[r] = mirrored(matrix_(r)[c]);

    constexpr int64_t at_once = 128;
    T factors[at_once];
    for (int64_t k = 0; k < done; k += at_once) {
      const int64_t count = std::min(at_once, done - k), first = first_done(done) + k;
      for (int64_t i = 0; i < count; ++i) factors[i] = mirrored(w_(first + i)[c]);
      serial::gemv('N', rows.count, count, T(-1), factor_(first) + rows.first, factor_.ld, factors, 1, T(1),
                   to + rows.first);
    }
    if (rows.first <= c && c < rows.end()) make_real(to[c]);
  }

  Found find_largest(Thread& me, Range rows, const T* column, int64_t diagonal) {
    Found* const board = posts_[me.board];
    me.board ^= 1;
    Found mine;
    for (const Range part : {common(rows, 0, diagonal), common(rows, diagonal + 1, n_)}) {
      const SizeBits<T> size = largest_size(part.count, column + part.first);
      if (size <= mine.size) continue;
      int64_t r = part.first;
      while (r + 1 < part.end() && size_bits(column[r]) != size) ++r;
      mine.size = size, mine.row = r, mine.value = column[r];
    }
    if (rows.first <= diagonal && diagonal < rows.end()) mine.diagonal = column[diagonal];
    board[me.team.rank] = mine;
    meeting_.wait(me.team.size);

    Found best;
    T on_diagonal = 0;
    for (int t = 0; t < me.team.size; ++t) {
      if (board[t].size > best.size) best = board[t];
      on_diagonal += board[t].diagonal;  // one thread has it, the others have 0
    }
    best.diagonal = on_diagonal;
    return best;
  }

  void eliminate(Thread& me, const Pivot& v, int64_t done) {
    const int64_t last = v.last();
    const Range rows = beyond_row(me.rows, last);
    const bool interchange = v.other != last;
    if (interchange) {
      for (const Range part : {common(rows, 0, v.other), common(rows, v.other + 1, n_)}) {
        move_column(part, last, v.other);
        store_multipliers(part, v);
      }
      const Range share = block_split(done, me.team.size, me.team.rank);
      for (int64_t c = first_done(done) + share.first, end = c + share.count; c < end; ++c) {
        std::swap(factor_(c)[last], factor_(c)[v.other]);
        w_(c)[v.other] = w_(c)[last];
      }
    } else {
      store_multipliers(rows, v);
    }
    if (me.team.master()) {
      if (interchange) {
        matrix_(v.other)[v.other] = matrix_(last)[last];
        make_real(matrix_(v.other)[v.other]);
        for (const int64_t c : {v.p, v.q}) w_(c)[v.other] = w_(c)[last];
        store_multipliers({v.other, 1}, v);
      }
      store_block(v);
    }
    if (interchange) meeting_.wait(me.team.size);
  }

  // Column `from` of the rest of the matrix takes the place of column `to`, on some rows.
  void move_column(Range rows, int64_t from, int64_t to) const {
    const T* const column = matrix_(from);
    const Range stored = beyond_row(rows, to);
    const Range across = upper_ ? common(rows, to + 1, from) : common(rows, from + 1, to);
    std::copy_n(column + stored.first, stored.count, matrix_(to) + stored.first);
    for (int64_t r = across.first; r < across.end(); ++r) matrix_(r)[to] = mirrored(column[r]);
  }

  // The factor's columns from those of W, which are the factor times D.
  void store_multipliers(Range rows, const Pivot& v) const {
    if (rows.empty()) return;
    T *const wp = w_(v.p) + rows.first, *const factor = factor_(v.p) + rows.first;
    const R lift = !v.zero() && core::is_subnormal(v.both ? v.b : v.a) ? core::lift<R> : R(1);
    if (v.both) {
      const T b = v.b * lift, cb = v.c * lift / b, ab = v.a * lift / mirrored(b);
      T t = T(1) / (cb * ab - T(1));
      make_real(t);
      T *const wq = w_(v.q) + rows.first, *const next = factor_(v.q) + rows.first;
      scaled_difference(rows.count, t / mirrored(b), cb, wp, wq, factor);
      scaled_difference(rows.count, t / b, ab, wq, wp, next);
      if (lift != 1) scaled_copy(rows.count, T(lift), next, next);
    } else {
      if (v.from_next) std::copy_n(w_(v.q) + rows.first, rows.count, wp);
      scaled_copy(rows.count, v.zero() ? T(1) : T(1) / (v.a * lift), wp, factor);
    }
    if (lift != 1) scaled_copy(rows.count, T(lift), factor, factor);
  }

  void store_block(const Pivot& v) {
    factor_(v.p)[v.p] = v.a;
    if (v.both) {
      factor_(v.p)[v.q] = v.b;
      factor_(v.q)[v.q] = v.c;
      ipiv_[v.p] = ipiv_[v.q] = -(v.other + 1);
    } else {
      ipiv_[v.p] = v.other + 1;
      if (v.zero() && zero_column_ == 0) zero_column_ = v.p + 1;
    }
  }

  void update_rest(Team team) {
    const int64_t left = n_ - done_;
    auto edge = static_cast<int64_t>(left / std::sqrt(8.0 * team.size));  // some tiles for every thread
    edge = (std::clamp<int64_t>(edge, 48, 256) + 15) / 16 * 16;
    if constexpr (packed)  // a tile must fit into a thread's part of w
      edge = std::min(edge, static_cast<int64_t>(std::sqrt(static_cast<double>(nb_) * w_.ld)));
    const int64_t count = (left + edge - 1) / edge;
    for (int64_t tile; (tile = next_tile_++) < count * (count + 1) / 2;) {
      int64_t i = tile, j = 0;  // block row and column of a lower triangle
      for (; i >= count - j; ++j) i -= count - j;
      Range rows = tile_lines(i + j, edge), columns = tile_lines(j, edge);
      if (upper_) std::swap(rows, columns);
      if constexpr (packed) update_packed_tile(rows, columns, w_.data + (team.rank + 2) * nb_ * w_.ld);
      else update_tile(rows, columns, matrix_(columns.first) + rows.first, matrix_.lda);
    }
    if constexpr (!packed) team.barrier();  // the others still read the panel
    const Range mine = block_split(done_, team.size, team.rank);
    for (int64_t c = first_done(done_) + mine.first, end = c + mine.count; c < end; ++c) finish_column(c);
  }
  Range tile_lines(int64_t block, int64_t edge) const {
    const int64_t begin = upper_ ? 0 : done_, end = begin + n_ - done_, first = begin + block * edge;
    return {first, std::min(edge, end - first)};
  }

  void update_tile(Range rows, Range columns, T* c, int64_t ldc) const {
    const int64_t first = first_done(done_);
    const T *const factor = factor_(first) + rows.first, *const w = w_(first) + columns.first;
    const char across = hermitian ? 'C' : 'T';
    if (rows.first != columns.first)
      return serial::gemm('N', across, rows.count, columns.count, done_, T(-1), factor, factor_.ld, w, w_.ld, T(1), c,
                          ldc);
    const T minus = -1, plus = 1;
    kernel::gemmt(upper_ ? "U" : "L", "N", &across, &rows.count, &done_, &minus, factor, &factor_.ld, w, &w_.ld, &plus,
                  c, &ldc);
    for (int64_t i = 0; i < rows.count; ++i) make_real(c[i * (ldc + 1)]);
  }

  void update_packed_tile(Range rows, Range columns, T* scratch) const {
    const int64_t ld = rows.count;
    const auto each_column = [&](auto copy) {
      for (int64_t j = 0; j < columns.count; ++j) {
        const int64_t c = columns.first + j;
        const Range stored = upper_ ? common(rows, 0, c + 1) : common(rows, c, n_);
        copy(matrix_(c) + stored.first, stored.count, scratch + j * ld + stored.first - rows.first);
      }
    };
    each_column([](const T* in_matrix, int64_t count, T* in_tile) { std::copy_n(in_matrix, count, in_tile); });
    update_tile(rows, columns, scratch, ld);
    each_column([](T* in_matrix, int64_t count, const T* in_tile) { std::copy_n(in_tile, count, in_matrix); });
  }

  // The solves expect each column in the row order of its own step: later interchanges are taken back.
  void finish_column(int64_t c) const {
    T* const column = matrix_(c);
    if constexpr (packed) {
      const int64_t first = upper_ ? 0 : c, end = upper_ ? c + 1 : n_;
      std::copy(factor_(c) + first, factor_(c) + end, column + first);
    }
    const int64_t back = upper_ ? 1 : -1;
    for (int64_t k = upper_ ? n_ - done_ : done_ - 1; k != c; k += back) {
      const int64_t row = k, other = std::abs(ipiv_[k]) - 1;
      if (ipiv_[k] < 0 && (k += back) == c) return;
      std::swap(column[row], column[other]);
    }
  }

  const bool upper_;
  const int64_t n_, nb_;
  const Columns matrix_;
  int64_t* const ipiv_;
  const ColumnStrip<T> w_;  // the panel's columns of the factor, times D
  ColumnStrip<T> factor_;
  int64_t done_ = 0, zero_column_ = 0;
  std::atomic<int64_t> next_tile_{0};
  Meeting meeting_;
  Found posts_[2][most_threads];
};

}  // namespace

template <class T, bool hermitian>
void factor_full_panel(int64_t threads, ozr_letter uplo, int64_t n, int64_t nb, int64_t* kb, T* a, int64_t lda,
                       int64_t* ipiv, T* w, int64_t ldw, int64_t* info) {
  using Columns = kernel::FullColumns<T>;
  IndefinitePanel<T, hermitian, Columns>(uplo, n, nb, {a, lda}, ipiv, w, ldw).run(threads, kb, info);
}
template <class T, bool hermitian>
void factor_packed_panel(int64_t threads, ozr_letter uplo, int64_t n, int64_t nb, int64_t* kb, T* ap, int64_t* ipiv,
                         T* w, int64_t ldw, int64_t* info) {
  using Columns = kernel::PackedColumns<T>;
  const bool upper = (*uplo | 32) == 'u';
  IndefinitePanel<T, hermitian, Columns>(uplo, n, nb, {ap, n, upper}, ipiv, w, ldw).run(threads, kb, info);
}

#define INSTANTIATE_PANELS(T, hermitian)                                                                             \
  template void factor_full_panel<T, hermitian>(int64_t, ozr_letter, int64_t, int64_t, int64_t*, T*, int64_t,        \
                                                int64_t*, T*, int64_t, int64_t*);                                    \
  template void factor_packed_panel<T, hermitian>(int64_t, ozr_letter, int64_t, int64_t, int64_t*, T*, int64_t*, T*, \
                                                  int64_t, int64_t*);
#define SYMMETRIC(p, T) INSTANTIATE_PANELS(T, false)
#define HERMITIAN(p, T) INSTANTIATE_PANELS(T, true)
OZR_FOR_ELEMENTS(SYMMETRIC)
OZR_FOR_COMPLEX(HERMITIAN)

}  // namespace ozr::lapack
