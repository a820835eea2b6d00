#include "core/fft/small_grids.h"

#include "common/road.h"
#include "core/fft/blocks.h"
#include "core/fft/loops.h"

namespace ozr::fft {
namespace {

// Of lines that are one butterfly. The other ones need plans, which are slow for large primes.
using Lengths = std::integer_sequence<int, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 19, 23, 29, 31>;

// Of the numbers, which should stay in the first caches; of grids that are slow alone, in the next one.
constexpr int64_t most_bytes = 49152, most_bytes_of_slow = 1 << 20;

template <class R, int bytes>
struct GridLoops {
  using P = Pair<R, bytes>;
  static constexpr int V = bytes / sizeof(R);

  // All lines among n numbers that have N points, `apart` numbers from each other.
  template <int N>
  static void along(P* x, int64_t n, int64_t apart) {
    for (const P* const end = x + n; x < end; x += N * apart)
      for (int64_t p = 0; p < apart; ++p) {
        P a[N];
#pragma GCC unroll 16
        for (int k = 0; k < N; ++k) a[k] = x[p + k * apart];
        butterfly<N>(a);
#pragma GCC unroll 16
        for (int k = 0; k < N; ++k) x[p + k * apart] = a[k];
      }
  }

  // Two rows of reals are the parts of a complex one, whose spectrum holds both of theirs, here twice as large. An odd
  // last row goes with itself. The reals may end where the spectra do.
  template <int N>
  static void rows_forward(const R* in, int64_t step, int64_t rows, P* out) {
    constexpr int half = N / 2 + 1;
    for (int64_t r = 0; r < rows; r += 2, in += 2 * step, out += 2 * half) {
      const int64_t next = r + 1 < rows;
      P a[N];
#pragma GCC unroll 16
      for (int k = 0; k < N; ++k) a[k] = {vector_at<bytes>(in + k * V), vector_at<bytes>(in + next * step + k * V)};
      butterfly<N>(a);
#pragma GCC unroll 16
      for (int k = 0; k < half; ++k) {
        const P &low = a[k], &high = a[(N - k) % N];
        out[next * half + k] = {low.im + high.im, high.re - low.re};
        out[k] = {low.re + high.re, low.im - high.im};
      }
    }
  }

  // The way back, last rows first. The parts of all numbers are exchanged.
  template <int N>
  static void rows_backward(const P* in, int64_t rows, R* out, int64_t step) {
    constexpr int half = N / 2 + 1;
    for (int64_t r = (rows - 1) / 2 * 2; r >= 0; r -= 2) {
      const int64_t next = r + 1 < rows;
      const P *const first = in + r * half, *const second = first + next * half;
      P a[N];
      a[0] = {second[0].im, first[0].im};
      if (N % 2 == 0) a[N / 2] = {second[N / 2].im, first[N / 2].im};
#pragma GCC unroll 16
      for (int k = 1; k < N - k; ++k) {
        const P u = first[k], v = second[k];
        a[k] = {u.re + v.im, u.im - v.re};
        a[N - k] = {v.im - u.re, u.im + v.re};
      }
      butterfly<N>(a);
      R* const to = out + r * step;
#pragma GCC unroll 16
      for (int k = 0; k < N; ++k) vector_at<bytes>(to + next * step + k * V) = a[k].re;
#pragma GCC unroll 16
      for (int k = 0; k < N; ++k) vector_at<bytes>(to + k * V) = a[k].im;
    }
  }
};

// Calls move(lines, n, numbers in the lanes) for each piece of the grids that has even steps.
template <class T, class R, class Move>
void each_piece(const Grid& g, const int64_t* step, T* at, int64_t distance, R* x, Move move) {
  int64_t n = g.length[0];
  int d = 1;
  for (; d < g.rank && (g.length[d] == 1 || step[d] == n * step[0]); ++d) n *= g.length[d];
  each_position(g.with(step, step), d, -1, -1, [&](int64_t offset, int64_t) {
    move(Lines<T>{at + offset, step[0], distance}, n, x);
    x += Group<R>::reals(n);
  });
}

// The same for reals, which go in pairs, as the parts of a number. The last one of an odd piece goes with its neighbour
// again.
template <class T, class R, class Move>
void each_real_piece(const Grid& g, const int64_t* step, T* at, int64_t distance, R* x, Move move) {
  each_piece(g, step, at, distance, x, [&](const Lines<T>& reals, int64_t n, R*) {
    const auto pairs = [&](int64_t j) {
      return Lines<T>{reals.at + j * reals.stride, 2 * reals.stride, distance, reals.stride};
    };
    move(pairs(0), n / 2, x);
    if (n % 2) move(pairs(n - 2), 1, x + (n - 2) * lanes<R>());
    x += n * lanes<R>();
  });
}

// Calls visit(number of the half spectrum, place of its real part, of its imaginary part, whether its conjugate is a
// number too) for all that a packed spectrum holds. Real values have -1 for the imaginary part. This is the part from
// dimension d on, whose neighbours are so many numbers and places apart.
template <class Visit>
void each_packed(const Grid& g, int32_t format, int d, int64_t number, int64_t place, int64_t numbers_apart,
                 int64_t places_apart, Visit visit) {
  const int64_t n = g.length[d];
  const HalfLayout layout = HalfLayout::packed(format, n, places_apart);
  const int64_t next_numbers = numbers_apart * (d == 0 ? n / 2 + 1 : n), next_places = places_apart * n;
  const auto real_column = [&](int64_t k, int64_t at) {
    if (d + 1 == g.rank) visit(number + k * numbers_apart, at, int64_t{-1}, false);
    else each_packed(g, format, d + 1, number + k * numbers_apart, at, next_numbers, next_places, visit);
  };
  real_column(0, place);
  if (n % 2 == 0) real_column(n / 2, place + layout.middle);
  int64_t inside = 1;
  for (int later = d + 1; later < g.rank; ++later) inside *= g.length[later];
  for (int64_t k = 1; k < n - k; ++k) {
    const int64_t at = place + layout.first + (k - 1) * layout.step;
    for (int64_t i = 0; i < inside; ++i)
      visit(number + k * numbers_apart + i * next_numbers, at + i * next_places,
            at + i * next_places + layout.imaginary, d > 0);
  }
}

}  // namespace

template <class R>
SmallGrids<R>::SmallGrids(const dft_node* top, Spectra spectra, bool backward)
    : top_(top),
      packed_(spectra == Spectra::packed),
      real_(spectra != Spectra::complex),
      backward_(backward),
      in_distance_(top->in_distance * (packed_ || (real_ && !backward) ? 1 : 2)),
      out_distance_(top->out_distance * (packed_ || (real_ && backward) ? 1 : 2)),
      grid_(packed_ ? Grid::of(top, 1, 1)
            : real_ ? Grid::of_real(top, backward)
                    : Grid::of(top, 2, 2)),
      numbers_(real_ ? halved(grid_) : grid_) {
  const bool real = real_;
  if (top->howmany == 1 || !top->child || (real && top->length == 1)) return;
  // Interleaved ones would each fetch the cache lines of all, and lines of large primes become convolutions.
  const bool interleaved = std::abs(in_distance_) < std::abs(grid_.in[0]);
  bool primes = false, crowded = false;
  int64_t plans = 0, shortest = top->length;
  for (const dft_node* d = top; d; d = d->child) {
    shortest = std::min(shortest, d->length);
    crowded |=
        crowds_caches<R>(grid_.in[d->dim_index], d->length) || crowds_caches<R>(grid_.out[d->dim_index], d->length);
    scale_ *= scale<R>(const_cast<dft_node*>(d), backward);
    count_ *= numbers_.length[d->dim_index];
    if (contains(Lengths{}, d->length)) primes |= d->length > 16;
    else if (d->length > 1)
      plans = std::max(plans, real && d == top ? real_plan<R>(d).work_bytes() : line_plan<R>(d).work_bytes());
  }
  const int64_t V = lanes<R>(), bytes = Group<R>::reals(count_) * sizeof(R);
  const bool slow = interleaved || primes;
  if (bytes > (slow ? most_bytes_of_slow : most_bytes)) return;
  // Passes over interleaved grids can fill the lanes, too, and are quicker then unless they meet short lines of real
  // data, or crowded ones. All limits are as measured.
  const bool short_reals =
      real && (contains(Lengths{}, top->length) || shortest < 5 || (packed_ && (bytes <= most_bytes || shortest < 16)));
  const bool in_passes = interleaved && !crowded && !short_reals;
  const int64_t rest = top->howmany % V;
  const bool filled = rest == 0 || 2 * rest > V || top->howmany < V;
  if (in_passes && filled && shortest >= 8 && plans > 0 && bytes > (packed_ ? 4 : 1) * most_bytes) return;
  if (!real && !slow && top->length >= V && count_ > 16 * V) return;  // columns that fill the vectors themselves
  work_bytes_ = bytes + (packed_ ? std::max(plans, bytes) : plans);
  enough_ = V / 4 + count_ / 32;
  if (slow) enough_ = std::min(enough_, V / 2);
  if (in_passes && top->howmany < V) enough_ = real || primes ? V / 2 + 1 : V;
  else if (in_passes && shortest >= 16) enough_ = 3 * V / 4;
}

template <class R>
int64_t SmallGrids<R>::suited(int64_t count) const {
  if (work_bytes_ == 0) return 0;
  const int64_t rest = count % lanes<R>();
  return rest < enough_ ? count - rest : count;
}

template <class R>
void SmallGrids<R>::along_columns(R* x) const {
  const int64_t V = lanes<R>();
  int64_t apart = real_ ? numbers_.length[0] : 1;
  for (const dft_node* d = real_ ? top_->child : top_; d; apart *= d->length, d = d->child) {
    if (d->length == 1) continue;
    if (contains(Lengths{}, d->length)) {
      with_radix(Lengths{}, static_cast<int>(d->length), [=, n = count_]<int N, int bytes> {
        GridLoops<R, bytes>::template along<N>(as_pairs<bytes>(x), n, apart);
      });
      continue;
    }
    for (int64_t first = 0; first < count_; first += d->length * apart)
      for (int64_t p = first; p < first + apart; ++p) {
        const Lines<R> lines{x + Group<R>::reals(p), Group<R>::reals(apart), 1, V};
        line_plan<R>(d).transform(lines, lines, V, false, R(1), end(x));
      }
  }
}

// The spectra are twice as large.
template <class R>
void SmallGrids<R>::rows_forward(const R* reals, int64_t step, R* x) const {
  const int64_t V = lanes<R>(), n = top_->length, half = Group<R>::reals(numbers_.length[0]);
  if (contains(Lengths{}, n))
    return with_radix(Lengths{}, static_cast<int>(n), [=, rows = rows()]<int N, int bytes> {
      GridLoops<R, bytes>::template rows_forward<N>(reals, step, rows, as_pairs<bytes>(x));
    });
  const HalfLayout layout{2 * V, 2 * V, V, n * V, true};
  for (int64_t r = 0; r < rows(); ++r)
    real_plan<R>(top_).forward({reals + r * step, V, 1}, x + r * half, 1, layout, V, R(2), end(x));
}

template <class R>
void SmallGrids<R>::rows_backward(R* x, R* reals, int64_t step) const {
  const int64_t V = lanes<R>(), n = top_->length, half = Group<R>::reals(numbers_.length[0]);
  if (contains(Lengths{}, n))
    return with_radix(Lengths{}, static_cast<int>(n), [=, rows = rows()]<int N, int bytes> {
      GridLoops<R, bytes>::template rows_backward<N>(as_pairs<bytes>(x), rows, reals, step);
    });
  const HalfLayout exchanged{2 * V, 2 * V, -V, n * V, true};
  for (int64_t r = rows() - 1; r >= 0; --r)
    real_plan<R>(top_).backward(x + r * half + V, 1, exchanged, {reals + r * step, V, 1}, V, R(1), end(x));
}

// The order of the reals in memory, which follow the numbers.
template <class R>
void SmallGrids<R>::pack(const R* x, R* packed) const {
  with_vectors([&]<int bytes> {
    constexpr int V = bytes / sizeof(R);
    const auto* const numbers = as_pairs<bytes>(x);
    each_packed(grid_, top_->packed_format, 0, 0, 0, 1, 1, [&](int64_t number, int64_t re, int64_t im, bool) {
      vector_at<bytes>(packed + re * V) = numbers[number].re;
      if (im >= 0) vector_at<bytes>(packed + im * V) = numbers[number].im;
    });
  });
}

// Of two conjugates one takes the value of both, and the other is zero. The parts are exchanged.
template <class R>
void SmallGrids<R>::unpack(const R* packed, R* x) const {
  std::fill_n(x, Group<R>::reals(count_), R(0));
  with_vectors([&]<int bytes> {
    constexpr int V = bytes / sizeof(R);
    auto* const numbers = as_pairs<bytes>(x);
    each_packed(grid_, top_->packed_format, 0, 0, 0, 1, 1, [&](int64_t number, int64_t re, int64_t im, bool both) {
      const R factor = both ? 2 : 1;
      numbers[number].im = vector_at<bytes>(packed + re * V) * factor;
      if (im >= 0) numbers[number].re = vector_at<bytes>(packed + im * V) * factor;
    });
  });
}

// A backward transform is a forward one with the parts of all numbers exchanged.
template <class R>
void SmallGrids<R>::group(const R* in, R* out, int64_t count, R* x) const {
  const auto load = [&](const Lines<const R>& lines, int64_t n, R* to) {
    Group<R>::load(lines, n, count, to, backward_);
  };
  const auto store = [&](const Lines<R>& lines, int64_t n, const R* from) {
    Group<R>::store(from, n, count, lines, backward_, real_ ? scale_ / 2 : scale_);
  };
  if (!real_) {
    each_piece(numbers_, numbers_.in, in, in_distance_, x, load);
    along_columns(x);
    return each_piece(numbers_, numbers_.out, out, out_distance_, x, store);
  }

  // In place the gaps after the rows move with them, which leaves no pieces.
  Grid reals = grid_;
  const int64_t* const steps = backward_ ? grid_.out : grid_.in;
  const int64_t gapped = 2 * numbers_.length[0];
  if (!packed_ && in == out && steps[0] == 1 && steps[1] == gapped) reals.length[0] = gapped;
  // They end where the spectra do: each row is read before a spectrum, or another row, takes its place.
  const int64_t step = reals.length[0] * lanes<R>();
  R* const data = end(x) - rows() * step;
  if (backward_) {
    if (packed_) {
      each_real_piece(grid_, grid_.in, in, in_distance_, end(x), [&](const Lines<const R>& lines, int64_t n, R* to) {
        Group<R>::load(lines, n, count, to, false);
      });
      unpack(end(x), x);
    } else {
      each_piece(numbers_, numbers_.in, in, in_distance_, x, load);
    }
    along_columns(x);
    rows_backward(x, data, step);
    each_real_piece(reals, reals.out, out, out_distance_, data, [&](const Lines<R>& lines, int64_t n, const R* from) {
      Group<R>::store(from, n, count, lines, false, scale_);
    });
  } else {
    each_real_piece(reals, reals.in, in, in_distance_, data, load);
    rows_forward(data, step, x);
    along_columns(x);
    if (!packed_) return each_piece(numbers_, numbers_.out, out, out_distance_, x, store);
    pack(x, end(x));
    each_real_piece(grid_, grid_.out, out, out_distance_, end(x), store);
  }
}

template <class R>
void SmallGrids<R>::transform(const R* in, R* out, int64_t suited, void* work) const {
  OZR_ROAD("fft.small_grids");
  const int64_t V = lanes<R>();
  for (int64_t l = 0; l < suited; l += V)
    group(in + l * in_distance_, out + l * out_distance_, std::min(V, suited - l), static_cast<R*>(work));
}

template class SmallGrids<float>;
template class SmallGrids<double>;

}  // namespace ozr::fft
