#include "core/fft/small_grids.h"

#include <bit>
#include <new>

#include "common/road.h"
#include "core/fft/blocks.h"
#include "core/fft/loops.h"

namespace ozr::fft {

// The rows of several grids, so many in each.
struct Rows {
  int64_t count, in_grid;

  // 0 if row r, or the one before it, is the odd one.
  int64_t pairs_after(int64_t r) const { return in_grid == 1 ? 0 : (in_grid - r % in_grid) / 2; }
  int64_t pairs_before(int64_t r) const {
    const int64_t left = in_grid == 1 ? 1 : (r - 1) % in_grid + 1;
    return left % 2 ? 0 : left / 2;
  }
  // How many lines to make of `left` rows and of those pairs.
  int64_t lines(int64_t pairs, int64_t left, int64_t most) const {
    return pairs > 0 ? std::min(pairs, most) : in_grid == 1 ? std::min(left, most) : 1;
  }
};

namespace {

// Of the numbers, which should stay in the first caches; of grids that are slow alone, in the next one.
constexpr int64_t most_bytes = 1 << 19, most_bytes_of_slow = 1 << 20;

// As measured: rows that are worth a group, if they are odd real lines alone, or become convolutions.
constexpr int64_t longest_line = 5120, longest_convolution = 1024;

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

// Calls move(lines, n, numbers in the lanes) for each piece of the grids that has even steps. A gap follows each row in
// the lanes.
template <class T, class R, class Move>
void each_piece(const Grid& g, const int64_t* step, T* at, int64_t distance, int64_t gap, R* x, Move move) {
  int first = 0;
  while (first + 1 < g.rank && g.length[first] == 1) ++first;
  int64_t n = g.length[first];
  int d = first + 1;
  for (; gap == 0 && d < g.rank && (g.length[d] == 1 || step[d] == n * step[first]); ++d) n *= g.length[d];
  each_position(g.with(step, step), d, -1, -1, [&](int64_t offset, int64_t) {
    move(Lines<T>{at + offset, step[first], distance}, n, x);
    x += Group<R>::reals(n + gap);
  });
}

// The same for reals, which go in pairs, as the parts of a number. The last one of an odd piece goes with its neighbour
// again.
template <class T, class R, class Move>
void each_real_piece(const Grid& g, const int64_t* step, T* at, int64_t distance, R* x, Move move) {
  each_piece(g, step, at, distance, 0, x, [&](const Lines<T>& reals, int64_t n, R*) {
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
// dimension d on, whose neighbours are so many numbers and places apart. Rows of numbers are `row` apart. The last
// dimension of the grid are the groups, of which this is one.
template <class Visit>
void each_packed(const Grid& g, int32_t format, int64_t row, int d, int64_t number, int64_t place,
                 int64_t numbers_apart, int64_t places_apart, Visit visit) {
  const int rank = g.rank - 1;
  const int64_t n = g.length[d];
  const HalfLayout layout = HalfLayout::packed(format, n, places_apart);
  const int64_t next_numbers = (d == 0 ? row : numbers_apart * n), next_places = places_apart * n;
  const auto real_column = [&](int64_t k, int64_t at) {
    if (d + 1 == rank) visit(number + k * numbers_apart, at, int64_t{-1}, false);
    else each_packed(g, format, row, d + 1, number + k * numbers_apart, at, next_numbers, next_places, visit);
  };
  real_column(0, place);
  if (n % 2 == 0) real_column(n / 2, place + layout.middle);
  int64_t inside = 1;
  for (int later = d + 1; later < rank; ++later) inside *= g.length[later];
  for (int64_t k = 1; k < n - k; ++k) {
    const int64_t at = place + layout.first + (k - 1) * layout.step;
    for (int64_t i = 0; i < inside; ++i)
      visit(number + k * numbers_apart + i * next_numbers, at + i * next_places,
            at + i * next_places + layout.imaginary, d > 0);
  }
}

}  // namespace

template <class R>
bool SmallGrids<R>::needs_row_plan(const dft_node* top) {
  if (!has_avx2() || top->size_prod == 1 || (top->howmany == 1 && !top->child)) return false;
  if (top->length <= 16) return true;
  if (top->howmany == 1) return false;
  const bool even = top->length % 2 == 0, convolves = large_factor(top->length) > 127;
  if (convolves && (top->length > longest_convolution || even)) return false;
  if (!top->child) return !even && top->length <= longest_line;  // even ones have a quicker way
  const bool long_power = std::has_single_bit(static_cast<uint64_t>(top->length)) && top->length * sizeof(R) >= 4096;
  if (top->in_stride == 1 && top->out_stride == 1 && (long_power || real_plan<R>(top).quicker_alone())) return false;
  const int64_t numbers = top->size_prod / top->length * (top->length / 2 + 1);
  return Group<R>::reals(numbers) * int64_t{sizeof(R)} <= most_bytes_of_slow;
}

template <class R>
bool SmallGrids<R>::suit(const dft_node* top, bool real) {
  if (!has_avx2() || top->size_prod == 1 || (top->howmany == 1 ? !real || !top->child : !real && !top->child))
    return false;
  return !real || needs_row_plan(top);
}

template <class R>
SmallGrids<R>::SmallGrids(const dft_node* top, Spectra spectra, bool backward)
    : top_(top),
      packed_(spectra == Spectra::packed),
      real_(spectra != Spectra::complex),
      backward_(backward),
      in_distance_(top->in_distance * (packed_ || (real_ && !backward) ? 1 : 2)),
      out_distance_(top->out_distance * (packed_ || (real_ && backward) ? 1 : 2)),
      grid_((packed_ ? Grid::of(top, 1, 1)
             : real_ ? Grid::of_real(top, backward)
                     : Grid::of(top, 2, 2))
                .with_batch(1, lanes<R>() * in_distance_, lanes<R>() * out_distance_)),
      numbers_(real_ ? halved(grid_) : grid_) {
  const auto side_by_side = [&](int64_t in, int64_t out) { return in == 1 + backward && out == 2 - backward; };
  const bool dense = side_by_side(grid_.in[0], grid_.out[0]) || side_by_side(in_distance_, out_distance_);
  if (!top->child && !packed_ && dense && RealPlan<R>::goes_in_registers(top->length)) return;
  // Alone, interleaved ones would each fetch the cache lines of all, and lines of large primes become convolutions.
  const bool interleaved = std::abs(in_distance_) < std::abs(grid_.in[0]);
  bool primes = false, crowded = false;
  int64_t plans = 0;
  for (const dft_node* d = top; d; d = d->child) {
    const int64_t k = d->dim_index;
    crowded |= crowds_caches<R>(grid_.in[k], d->length) || crowds_caches<R>(grid_.out[k], d->length);
    scale_ *= scale<R>(const_cast<dft_node*>(d), backward);
    count_ *= numbers_.length[k];
    plans = std::max(plans, line_work_bytes(d));
    primes |= large_factor(d->length) > 1;
  }
  // Columns whose elements share a few places of the first cache would push each other out.
  row_ = numbers_.length[0];
  const int64_t rows = count_ / row_;
  if (rows > 16 && Group<R>::reals(row_) * sizeof(R) % 2048 == 0) count_ += rows, ++row_;
  const int64_t V = lanes<R>(), bytes = Group<R>::reals(count_) * sizeof(R);
  if (!top->child && top->length % 2 == 0 && top->howmany < 2 * V) return;  // each is half of a pair
  const bool slow = interleaved || primes;
  if (bytes > (slow ? most_bytes_of_slow : most_bytes)) return;
  // Complex lines of large grids fill the lanes alone, too. And whole pages apart, grids would push each other out.
  const auto pages = [](int64_t distance) { return distance * int64_t{sizeof(R)} % page_bytes == 0; };
  const bool filled = count_ >= 64 * V && (interleaved ? !crowded : top->length % V == 0);
  const bool on_pages = !slow && top->length >= V && (pages(in_distance_) || pages(out_distance_));
  if (!real_ && (filled || on_pages)) return;
  // Several groups make each loop longer.
  const int64_t groups = std::clamp<int64_t>(64 / count_, 1, std::max<int64_t>(top->howmany / V, 1));
  work_bytes_ = groups * bytes + (packed_ ? std::max(plans, groups * bytes) : plans);
  // A group takes as long however full it is, and few numbers, or interleaved ones, take long alone. As measured.
  enough_ = 3 * V / 4;
  if (top->child && (real_ || !interleaved))
    enough_ = std::min(real_ ? 2 + V * count_ / 1024 : V / 4 + 2 + count_ / 32, enough_);
  set_groups(groups);
}

template <class R>
int64_t SmallGrids<R>::prepare(dft_node* top, bool real) {
  int64_t work = 0;
  if (!suit(top, real)) return work;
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
Rows SmallGrids<R>::rows() const {
  const int64_t count = count_ / row_;
  return {count, count / grid_.length[grid_.rank - 1]};
}

template <class R>
void SmallGrids<R>::set_groups(int64_t groups) {
  int64_t& length = grid_.length[grid_.rank - 1];
  count_ = count_ / length * groups;
  length = numbers_.length[grid_.rank - 1] = groups;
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
  if (gap() > 0)
    for (int64_t r = 1; r <= count_ / row_; ++r)
      std::fill_n(x + Group<R>::reals(r * row_ - gap()), Group<R>::reals(gap()), 0);
  int64_t apart = real_ ? row_ : 1;
  for (const dft_node* d = real_ ? top_->child : top_; d; d = d->child) {
    const int64_t row = d == top_ ? row_ : d->length * apart;
    const GroupLines<R> lines{x, Group<R>::reals(apart), V, 2 * V, apart, Group<R>::reals(row)};
    if (d->length > 1) line_plan<R>(d).transform(lines, lines, count_ / row * apart, end(x));
    apart = row;
  }
}

// The spectra are twice as large.
template <class R>
void SmallGrids<R>::rows_forward(const R* reals, int64_t step, R* x) const {
  const int64_t V = lanes<R>(), n = top_->length;
  const LinePlan<R>& plan = line_plan<R>(top_);
  const GroupLines<R> spectra{end(x), 2 * V, V, Group<R>::reals(n)};
  R* const work = spectra[plan.groups_at_once()].at;
  const Rows all = rows();
  for (int64_t r = 0; r < all.count;) {
    const int64_t pairs = all.pairs_after(r), next = pairs > 0;
    const int64_t lines = all.lines(pairs, all.count - r, plan.groups_at_once());
    plan.transform({reals + r * step, V, next * step, (1 + next) * step}, spectra, lines, work);
    with_vectors<32>([=, to = x + Group<R>::reals(r * row_), row = row_]<int bytes> {
      auto* first = as_pairs<bytes>(to);
      for (int64_t l = 0; l < lines; ++l, first += (1 + next) * row)
        GridLoops<R, bytes>::part_rows(as_pairs<bytes>(spectra[l].at), n, first, first + next * row);
    });
    r += (1 + next) * lines;
  }
}

template <class R>
void SmallGrids<R>::rows_backward(R* x, R* reals, int64_t step) const {
  const int64_t V = lanes<R>(), n = top_->length;
  const LinePlan<R>& plan = line_plan<R>(top_);
  const GroupLines<R> spectra{end(x), 2 * V, V, Group<R>::reals(n)};
  R* const work = spectra[plan.groups_at_once()].at;
  const Rows all = rows();
  for (int64_t r = all.count; r > 0;) {
    const int64_t pairs = all.pairs_before(r), next = pairs > 0;
    const int64_t lines = all.lines(pairs, r, plan.groups_at_once());
    r -= (1 + next) * lines;
    with_vectors<32>([=, from = x + Group<R>::reals(r * row_), row = row_]<int bytes> {
      const auto* first = as_pairs<bytes>(from);
      for (int64_t l = 0; l < lines; ++l, first += (1 + next) * row)
        GridLoops<R, bytes>::join_rows(first, first + next * row, n, as_pairs<bytes>(spectra[l].at));
    });
    plan.transform(spectra, {reals + (r + next) * step, V, -next * step, (1 + next) * step}, lines, work);
  }
}

// Calls visit as above for each group: the order of the reals in memory, which follow the numbers.
template <class R>
template <class Visit>
void SmallGrids<R>::each_place(Visit visit) const {
  const int64_t groups = grid_.length[grid_.rank - 1], numbers = count_ / groups, places = top_->size_prod;
  for (int64_t g = 0; g < groups; ++g)
    each_packed(grid_, top_->packed_format, row_, 0, g * numbers, g * places, 1, 1, visit);
}

template <class R>
void SmallGrids<R>::pack(const R* x, R* packed) const {
  with_vectors<32>([&]<int bytes> {
    constexpr int V = bytes / sizeof(R);
    const auto* const numbers = as_pairs<bytes>(x);
    each_place([&](int64_t number, int64_t re, int64_t im, bool) {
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
    each_place([&](int64_t number, int64_t re, int64_t im, bool both) {
      const R factor = both ? 2 : 1;
      numbers[number].im = vector_at<bytes>(packed + re * V) * factor;
      if (im >= 0) numbers[number].re = vector_at<bytes>(packed + im * V) * factor;
    });
  });
}

// A backward transform is a forward one with the parts of all numbers exchanged.
template <class R>
void SmallGrids<R>::groups(const R* in, R* out, int64_t count, R* x) const {
  const auto load = [&](const Lines<const R>& lines, int64_t n, R* to) {
    Group<R>::load(lines, n, count, to, backward_);
  };
  const auto store = [&](const Lines<R>& lines, int64_t n, const R* from) {
    Group<R>::store(from, n, count, lines, backward_, real_ ? scale_ / 2 : scale_);
  };
  if (!real_) {
    each_piece(numbers_, numbers_.in, in, in_distance_, gap(), x, load);
    along_columns(x);
    return each_piece(numbers_, numbers_.out, out, out_distance_, gap(), x, store);
  }

  // In place the gaps after the rows move with them, which leaves no pieces.
  Grid reals = grid_;
  const int64_t* const steps = backward_ ? grid_.out : grid_.in;
  const int64_t gapped = 2 * numbers_.length[0];
  if (!packed_ && in == out && steps[0] == 1 && steps[1] == gapped) reals.length[0] = gapped;
  // They end where the spectra do: each row is read before a spectrum, or another row, takes its place.
  const int64_t step = reals.length[0] * lanes<R>();
  R* const data = end(x) - rows().count * step;
  if (backward_) {
    if (packed_) {
      each_real_piece(grid_, grid_.in, in, in_distance_, end(x), [&](const Lines<const R>& lines, int64_t n, R* to) {
        Group<R>::load(lines, n, count, to, false);
      });
      unpack(end(x), x);
    } else {
      each_piece(numbers_, numbers_.in, in, in_distance_, gap(), x, load);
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
    if (!packed_) return each_piece(numbers_, numbers_.out, out, out_distance_, gap(), x, store);
    pack(x, end(x));
    each_real_piece(grid_, grid_.out, out, out_distance_, end(x), store);
  }
}

template <class R>
void SmallGrids<R>::transform(const R* in, R* out, int64_t suited, void* work) const {
  OZR_ROAD("fft.small_grids");
  const int64_t V = lanes<R>(), most = V * grid_.length[grid_.rank - 1];
  int64_t l = 0;
  for (; l + most <= suited || (most == V && l < suited); l += most)
    groups(in + l * in_distance_, out + l * out_distance_, std::min(V, suited - l), static_cast<R*>(work));
  if (l >= suited) return;
  SmallGrids fewer = *this;
  for (int64_t count; l < suited; l += count) {
    const int64_t groups = std::max<int64_t>((suited - l) / V, 1);
    fewer.set_groups(groups);
    count = std::min(groups * V, suited - l);
    fewer.groups(in + l * in_distance_, out + l * out_distance_, std::min(V, count), static_cast<R*>(work));
  }
}

template class SmallGrids<float>;
template class SmallGrids<double>;

}  // namespace ozr::fft
