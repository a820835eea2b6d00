#include "core/fft/small_grids.h"

#include <new>

#include "common/road.h"
#include "core/fft/loops.h"

namespace ozr::fft {

namespace {

constexpr int64_t most_bytes = 1 << 19;  // of the numbers, which should stay in the first caches

template <class R, int bytes>
struct GridLoops {
  using P = Pair<R, bytes>;
  static constexpr int V = bytes / sizeof(R);

  // Two rows of reals are the parts of a complex one, whose spectrum holds both of theirs, here twice as large. The
  // last one of an odd grid goes with itself: another transform's may be far larger, and its rounding errors, too.
  static void part_rows(const P* spectrum, int64_t n, P* first, P* second) {
    part(spectrum[0], spectrum[0], first[0], second[0]);
    for (int64_t k = 1; k <= n / 2; ++k) part(spectrum[k], spectrum[n - k], first[k], second[k]);
  }

  // The way back. The parts of all numbers are exchanged.
  static void join_rows(const P* first, const P* second, int64_t n, P* spectrum) {
    spectrum[0] = real_values(first[0], second[0]);
    if (n % 2 == 0) spectrum[n / 2] = real_values(first[n / 2], second[n / 2]);
    for (int64_t k = 1; k < n - k; ++k) join(first[k], second[k], spectrum[k], spectrum[n - k]);
  }

 private:
  // Of two opposite values. The results may be one, which keeps the first.
  static OZR_INLINE void part(const P& low, const P& high, P& first, P& second) {
    const P of_first = {low.re + high.re, low.im - high.im};
    second = {low.im + high.im, high.re - low.re};
    first = of_first;
  }
  static OZR_INLINE void join(const P& first, const P& second, P& low, P& high) {
    low = {first.re + second.im, first.im - second.re}, high = {second.im - first.re, first.im + second.re};
  }
  static OZR_INLINE P real_values(const P& first, const P& second) { return {second.im, first.im}; }
};

// Calls move(lines, n, numbers in the lanes) for each piece of the grids that has even steps.
template <class T, class R, class Move>
void each_piece(const Grid& g, const int64_t* step, T* at, int64_t distance, R* x, Move move) {
  int first = 0;
  while (first + 1 < g.rank && g.length[first] == 1) ++first;
  int64_t n = g.length[first];
  int d = first + 1;
  for (; d < g.rank && (g.length[d] == 1 || step[d] == n * step[first]); ++d) n *= g.length[d];
  each_position(g.with(step, step), d, -1, -1, [&](int64_t offset, int64_t) {
    move(Lines<T>{at + offset, step[first], distance}, n, x);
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

// Whether passes over the lines of a single grid take longer than a group that is empty but for it. Packed spectra take
// more of them, the more the more dimensions they have.
static bool quicker_whole(const dft_node* top) {
  const int64_t most = top->packed_format == packed_with_gaps ? 32 : top->rank == 2 ? 64 : 256;
  return top->child && top->size_prod <= most;
}

template <class R>
bool SmallGrids<R>::needs_row_plan(const dft_node* top) {
  if (!has_avx2() || top->size_prod == 1 || (top->howmany == 1 && !quicker_whole(top))) return false;
  if (top->length <= 16) return true;
  if (!top->child) return top->length % 2 == 1;  // an even line has a quicker way, as half as many complex numbers
  return large_factor(top->length) <= 127 && !real_plan<R>(top).quicker_alone();
}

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
  const auto side_by_side = [&](int64_t in, int64_t out) { return in == 1 + backward && out == 2 - backward; };
  const bool dense = side_by_side(grid_.in[0], grid_.out[0]) || side_by_side(in_distance_, out_distance_);
  if (!top->child && !packed_ && dense && RealPlan<R>::goes_in_registers(top->length)) return;
  int64_t plans = 0;
  for (const dft_node* d = top; d; d = d->child) {
    scale_ *= scale<R>(const_cast<dft_node*>(d), backward);
    count_ *= numbers_.length[d->dim_index];
    plans = std::max(plans, line_work_bytes(d));
  }
  const int64_t V = lanes<R>(), bytes = Group<R>::reals(count_) * sizeof(R);
  if (bytes > most_bytes) return;
  if (!real_ && count_ >= 64 * V && top->length % V == 0) return;  // long rows of complex grids fill the lanes alone
  work_bytes_ = bytes + (packed_ ? std::max(plans, bytes) : plans);
  // A group takes as long however full it is, and few numbers take long alone. As measured.
  enough_ = real_ ? V / 2 + 1 : 3 * V / 4;
  if (top->child) enough_ = std::min(real_ ? 2 + V * count_ / 1024 : V / 4 + 2 + count_ / 32, enough_);
  if (real_ && quicker_whole(top)) enough_ = 1;
}

template <class R>
int64_t SmallGrids<R>::prepare(dft_node* top, bool real) {
  int64_t work = 0;
  const bool suits = real ? needs_row_plan(top) : has_avx2() && top->child && top->howmany > 1 && top->size_prod > 1;
  if (!suits) return work;
  const Spectra spectra = !real                                    ? Spectra::complex
                          : top->packed_format == packed_with_gaps ? Spectra::half
                                                                   : Spectra::packed;
  for (bool backward : {false, true}) {
    if (top->one_way == (backward ? forward_only : backward_only)) continue;
    const SmallGrids grids(top, spectra, backward);
    if (grids.suited(top->howmany) == 0) continue;
    top->small_grids[slot(spectra, backward)] = new (std::nothrow) SmallGrids(grids);
    work = std::max(work, grids.work_bytes_);
  }
  return work;
}

template <class R>
void SmallGrids<R>::forget(dft_node* top) {
  for (void*& grids : top->small_grids) delete static_cast<SmallGrids*>(std::exchange(grids, nullptr));
}

template <class R>
int64_t SmallGrids<R>::suited(int64_t count) const {
  if (work_bytes_ == 0) return 0;
  const int64_t rest = count % lanes<R>();
  return rest < enough_ ? count - rest : count;
}

template <class R>
int64_t SmallGrids<R>::line_work_bytes(const dft_node* d) const {
  const LinePlan<R>& plan = line_plan<R>(d);
  const bool row = real_ && d == top_;
  return plan.groups_work_bytes() + row * plan.groups_at_once() * Group<R>::reals(d->length) * sizeof(R);
}

template <class R>
void SmallGrids<R>::along_columns(R* x) const {
  const int64_t V = lanes<R>();
  int64_t apart = real_ ? numbers_.length[0] : 1;
  for (const dft_node* d = real_ ? top_->child : top_; d; d = d->child) {
    const int64_t row = d->length * apart;
    const GroupLines<R> lines{x, Group<R>::reals(apart), V, 2 * V, apart, Group<R>::reals(row)};
    if (d->length > 1) line_plan<R>(d).transform(lines, lines, count_ / row * apart, end(x));
    apart = row;
  }
}

// Two rows go as the parts of one; the last of an odd number alone. The spectra are twice as large.
template <class R>
void SmallGrids<R>::rows_forward(const R* reals, int64_t step, R* x) const {
  const int64_t V = lanes<R>(), n = top_->length, row = numbers_.length[0];
  const LinePlan<R>& plan = line_plan<R>(top_);
  const GroupLines<R> spectra{end(x), 2 * V, V, Group<R>::reals(n)};
  R* const work = spectra[plan.groups_at_once()].at;
  for (int64_t r = 0, lines, next; r < rows(); r += (1 + next) * lines) {
    lines = std::clamp<int64_t>((rows() - r) / 2, 1, plan.groups_at_once()), next = r + 1 < rows();
    plan.transform({reals + r * step, V, next * step, (1 + next) * step}, spectra, lines, work);
    with_vectors<32>([=, to = x + Group<R>::reals(r * row)]<int bytes> {
      auto* first = as_pairs<bytes>(to);
      for (int64_t l = 0; l < lines; ++l, first += (1 + next) * row)
        GridLoops<R, bytes>::part_rows(as_pairs<bytes>(spectra[l].at), n, first, first + next * row);
    });
  }
}

// The other way round, from the last rows on.
template <class R>
void SmallGrids<R>::rows_backward(R* x, R* reals, int64_t step) const {
  const int64_t V = lanes<R>(), n = top_->length, row = numbers_.length[0];
  const LinePlan<R>& plan = line_plan<R>(top_);
  const GroupLines<R> spectra{end(x), 2 * V, V, Group<R>::reals(n)};
  R* const work = spectra[plan.groups_at_once()].at;
  for (int64_t r = rows(); r > 0;) {
    const int64_t next = r % 2 == 0, lines = next ? std::min(r / 2, plan.groups_at_once()) : 1;
    r -= (1 + next) * lines;
    with_vectors<32>([=, from = x + Group<R>::reals(r * row)]<int bytes> {
      const auto* first = as_pairs<bytes>(from);
      for (int64_t l = 0; l < lines; ++l, first += (1 + next) * row)
        GridLoops<R, bytes>::join_rows(first, first + next * row, n, as_pairs<bytes>(spectra[l].at));
    });
    plan.transform(spectra, {reals + (r + next) * step, V, -next * step, (1 + next) * step}, lines, work);
  }
}

template <class R>
void SmallGrids<R>::pack(const R* x, R* packed) const {
  with_vectors<32>([&]<int bytes> {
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
  with_vectors<32>([&]<int bytes> {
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
  if (!packed_ && in == out && grid_.rank > 1 && steps[0] == 1 && steps[1] == gapped) reals.length[0] = gapped;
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
