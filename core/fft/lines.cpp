#include "core/fft/lines.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <numeric>

#include "common/builds.h"
#include "common/caches.h"
#include "common/splits.h"

namespace ozr::fft {
namespace {

constexpr int64_t long_line_minimum = 64;

// How many long lines are gathered at once: as many as share their cache lines, but no more than the cache holds.
template <class R>
int64_t lines_at_once(int64_t n) {
  return std::clamp<int64_t>(65536 / std::max<int64_t>(n, 1), 1, lanes<R>());
}

template <class R>
OZR_HOT void multiply(const std::complex<R>* a, int64_t n, std::complex<R>* x) {
  for (int64_t j = 0; j < n; ++j) x[j] *= a[j];
}

// Rows of numbers side by side, at most a vector's worth, times others. All steps are from row to row, in reals.
template <class R>
struct Products {
  const R* in;
  int64_t in_step;
  const std::complex<R>* factors;
  int64_t factor_step;
  R* out;
  int64_t out_step;
  bool swap_in = false, swap_out = false;  // the parts
  R scale = 1;

  Products from(int64_t row) const {
    Products p = *this;
    p.in += row * in_step, p.factors += row * factor_step / 2, p.out += row * out_step;
    return p;
  }
  void run(int64_t rows, int64_t count) const {
    if (count == lanes<R>()) return with_vectors([rows, p = *this]<int bytes> { p.template whole<bytes>(rows); });
    for (int64_t j = 0; j < rows; ++j)
      for (int64_t l = 0; l < count; ++l) {
        const R* const from = in + j * in_step + 2 * l;
        R* const to = out + j * out_step + 2 * l;
        const std::complex<R> value =
            std::complex<R>(from[swap_in], from[!swap_in]) * factors[j * factor_step / 2 + l] * scale;
        to[swap_out] = value.real(), to[!swap_out] = value.imag();
      }
  }

 private:
  template <int bytes>
  OZR_INLINE void whole(int64_t rows) const {
    const R *from = in, *w = reals(factors);
    for (R* to = out; rows > 0; --rows, from += in_step, w += factor_step, to += out_step) {
      Pair<R, bytes> value = quickly_parted<bytes>(from);
      if (swap_in) value = {value.im, value.re};
      value = value * quickly_parted<bytes>(w) * scale;
      if (swap_out) value = {value.im, value.re};
      put_quickly_joined(to, value);
    }
  }
};

// How many lines, or columns of one, take as long as a group of them by sums if each is a convolution: more registers
// let each load serve more sums.
template <class R>
int64_t least_for_sums(int64_t prime) {
  const int64_t most = vector_bytes() == 64 ? 180 : 95;  // as measured
  return (lanes<R>() * prime + most - 1) / most;
}

// Where a full group begins that ends with the last line. Lines left over are slow to move, so where the input
// survives, this group takes some of its neighbour's again.
template <class R>
int64_t last_group(int64_t lines) {
  return std::max<int64_t>(lines - lanes<R>(), 0);
}

// The number of rows that leaves the busiest thread the fewest vectors, counting half-empty ones; of equals the most
// square matrix, which is kindest to the cache. The factors are as measured.
template <class R>
int64_t best_rows(int64_t n, Sharing sharing) {
  const int64_t threads = sharing.threads;
  const auto groups_each = [&](int64_t lines) { return (lines - 1) / (lanes<R>() * threads) + 1; };
  int64_t best = 0;
  double best_cost = 0;
  for (int64_t rows = 2; rows * rows <= 4 * n && rows < n; ++rows) {
    if (n % rows) continue;
    const int64_t columns = n / rows;
    double cost = (groups_each(columns) * rows + groups_each(rows) * columns) * threads;
    // Results lie `rows` apart: unless that is whole cache lines, neighbouring threads write into the same ones.
    const int64_t apart = rows * sizeof(std::complex<R>);
    const bool between_lines = threads > 1 && apart % 64 != 0;
    if (sharing.rows_one_by_one) {
      cost *= 1 + std::abs(std::log2(double(columns) / double(rows))) / 12;
      if (!FoldedLine<R>::suits(columns)) cost *= 1.25;
      if (apart % 4096 == 0) cost *= 1.25 + 0.6 / threads;  // pages apart, results share a few places in the cache
      if (between_lines) cost *= 1.125;
    } else {
      cost += std::max(rows, columns);
      if (between_lines) cost *= 1.25;
      if (columns > 4 * rows) cost *= 1.25;  // long rows leave the first cache
    }
    if (best == 0 || cost < best_cost) best = rows, best_cost = cost;
  }
  return best;
}

}  // namespace

template <class R>
std::unique_ptr<LinePlan<R>> LinePlan<R>::create(int64_t n, Sharing sharing) {
  std::unique_ptr<LinePlan> plan(new (std::nothrow) LinePlan(n));
  if (!plan) return plan;
  const int64_t factor = large_factor(n);
  bool prime = factor <= 127 && least_for_sums<R>(factor) <= lanes<R>();
  for (int p = 17; p * p <= factor && prime; p += 2) prime = factor % p != 0;
  const int64_t V = lanes<R>(), columns = n / factor, groups = (columns + V - 1) / V;
  // Few columns leave most lanes empty, unless other lines lie beside this one. The first factor is as measured: in the
  // first cache convolutions are quicker.
  const bool filled =
      (V > 8 && n <= 512 ? 14 : 20) * columns >= factor + 32 && columns >= groups * least_for_sums<R>(factor);
  const bool smooth = factor == 1 || (prime && filled);
  const bool needs_chirp = !smooth && !(prime && ShortLine<R>::suits(n));
  bool ready = smooth ? plan->prepare_smooth(sharing) : !needs_chirp || plan->prepare_chirp(sharing);
  if (!smooth && !prime) plan->least_group_ = 3 * V / 4;
  if (ready && !smooth && prime) {
    const UnitRoots<R> roots(n);
    plan->least_group_ = std::min(V, std::max<int64_t>(least_for_sums<R>(factor), 3));
    ready = plan->direct_.prepare(roots) && (needs_chirp || plan->short_.prepare(roots));
    plan->work_bytes_ = std::max(plan->work_bytes_, plan->direct_.work_bytes());
  }
  return ready ? std::move(plan) : nullptr;
}

template <class R>
bool LinePlan<R>::prepare_smooth(Sharing sharing) {
  const bool direct = sharing.fill_lanes || n_ <= (sharing.neighbours ? neighbours_limit : side_by_side_limit);
  // A longer line would pass through memory once for each stage.
  const bool folds = sharing.threads == 1 && FoldedLine<R>::suits(n_) && n_ <= cached_bytes / int64_t{sizeof(Complex)};
  const bool needs_all = direct || folds || ShortLine<R>::suits(n_);
  // Else they are most of what a long line costs, and nearly all are the first of a group.
  UnitRoots<R> roots(needs_all ? n_ : n_ / std::gcd(n_, lanes<R>()), needs_all);
  if (direct && !direct_.prepare(roots)) return false;
  work_bytes_ = direct_.work_bytes();
  if (sharing.fill_lanes) return true;
  if ((folds && !folded_.prepare(roots)) || (ShortLine<R>::suits(n_) && !short_.prepare(roots))) return false;
  if (!prepare_two_level(roots, sharing)) return false;
  const int64_t V = lanes<R>(), half = folds || short_ ? std::max<int64_t>(V / 2, 3) : V / 2;
  if ((n_ > 16 || !direct_.in_one_step()) && n_ <= neighbours_limit) {
    // As measured. The sums of a large prime leave more lanes empty where a line is alone.
    least_group_ = std::min({V, half, large_factor(n_) > 1 ? n_ / 128 + 2 : n_ / 64 + 3});
    work_bytes_ = std::max<int64_t>(work_bytes_, (n_ + 8) * sizeof(Complex) + one_line_work_bytes());
  }
  return true;
}

template <class R>
bool LinePlan<R>::prepare_two_level(UnitRoots<R>& roots, Sharing sharing) {
  if (n_ < long_line_minimum) return true;
  const int64_t V = lanes<R>(), best = best_rows<R>(n_, sharing);
  const int64_t groups = (n_ / best + V - 1) / V;
  lane_factors_ = WorkArray<R>(Group<R>::reals(best));
  group_factors_ = WorkArray<Complex>(best * (groups + 1));
  if (!rows_.prepare(best) || !columns_.prepare(n_ / best) || !lane_factors_ || !group_factors_) return false;
  roots.keep();
  const int64_t apart = n_ / roots.length();
  const auto root = [&](int64_t k) { return apart == 1 ? roots[k % n_] : unit_root<R>(k, n_); };
  for (int64_t k = 0; k < best; ++k) {
    for (int l = 0; l < V; ++l) {
      const Complex w = root(k * l);
      lane_factors_[2 * k * V + l] = w.real(), lane_factors_[(2 * k + 1) * V + l] = w.imag();
    }
    for (int64_t g = 0; g < groups; ++g) group_factors_[g * best + k] = roots[k * g * (V / apart)];
    group_factors_[groups * best + k] = root(k * last_group<R>(n_ / best));
  }
  const int64_t matrix = best * row_step() * sizeof(Complex);
  matrix_work_bytes_ = matrix + step_bytes();
  work_bytes_ = std::max(work_bytes_, matrix_work_bytes_);
  return true;
}

template <class R>
bool LinePlan<R>::prepare_chirp(Sharing sharing) {
  chirp_ = WorkArray<Complex>(n_);
  if (!chirp_) return false;         // first: for a length beyond all memory the search below takes hours
  int64_t m = (2 * n_ + 6) / 8 * 8;  // at least 2n - 1
  const auto convenient = [](int64_t k) {
    for (int p : {2, 3, 5})
      while (k % p == 0) k /= p;
    return k == 1;
  };
  while (!convenient(m)) m += 8;
  convolution_ = create(m, {.threads = sharing.threads, .neighbours = sharing.neighbours});
  spectrum_ = WorkArray<Complex>(m);
  if (!convolution_ || !spectrum_) return false;
  WorkArray<char> work(convolution_->work_bytes_);
  if (!work) return false;
  int64_t square = 0;  // j * j modulo 2n, without the product that overflows
  const auto next_square = [&](int64_t j) {
    const int64_t now = square;
    square += 2 * j + 1;
    if (square >= 2 * n_) square -= 2 * n_;
    return now;
  };
  each_root(n_, 2 * n_, next_square, [this](int64_t j, cdouble w) { chirp_[j] = Complex(w); });
  std::fill_n(spectrum_.data(), m, Complex());
  for (int64_t j = 0; j < n_; ++j) spectrum_[j] = spectrum_[(m - j) % m] = std::conj(chirp_[j]);
  const auto whole = complex_lines(spectrum_.data(), 1, m);
  convolution_->transform(whole, whole, 1, false, R(1) / R(m), work.data());
  work_bytes_ = std::max(lines_at_once<R>(m) * m, sharing.neighbours ? lanes<R>() * m : 0) * sizeof(Complex) +
                convolution_->work_bytes_;
  return true;
}

template <class R>
void LinePlan<R>::transform(const Lines<const R>& in, const Lines<R>& out, int64_t count, bool backward, R scale,
                            void* work) const {
  if (n_ == 1) {
    if (in.at == out.at && in.distance == out.distance && scale == 1) return;
    for (int64_t l = 0; l < count; ++l) {
      const R re = in.at[l * in.distance], im = in.at[l * in.distance + in.imaginary];
      out.at[l * out.distance] = re * scale, out.at[l * out.distance + out.imaginary] = im * scale;
    }
    return;
  }
  const bool contiguous = in.contiguous() && out.contiguous();
  const int64_t V = lanes<R>();
  const bool together = in.imaginary == 1 && out.imaginary == 1;  // the parts
  const bool few = count <= std::clamp<int64_t>(V / 4, 1, 3);
  // Lines that are neither neighbours nor contiguous go one by one, which suits the shortest, or a few.
  const bool as_vectors = contiguous || (in.side_by_side() && out.side_by_side());
  const bool at_once = !together ? count <= 2 : few ? !(contiguous && short_) : as_vectors || n_ <= 16;
  if (direct_.in_one_step() && at_once) return direct_.in_registers(in, out, count, backward, scale);
  const auto short_lines = [&] { return contiguous && short_ && count <= short_.most_lines(); };
  if (direct_.length() == 0 && convolution_) return chirp_lines(in, out, count, backward, scale, work);
  if (folded_ && contiguous && !short_lines())
    return folded_.transform(in, out, count, backward, scale, static_cast<R*>(work));
  Lines<const R> source = in;
  Lines<R> target = out;
  for (int64_t group; count > 0; source = source.from(group), target = target.from(group), count -= group) {
    if (short_lines())
      return short_.transform(source.at, source.distance, target.at, target.distance, count, backward, scale);
    group = std::min(count, V);
    if (better_alone(group) && !contiguous) return line_by_line(source, target, group, backward, scale, work);
    if (convolution_ && group < least_group_) return chirp_lines(source, target, group, backward, scale, work);
    // A long line alone fills its vectors better than a few lines side by side do.
    if (!has_matrix() || side_by_side(source, target, group)) {
      direct_.transform(source, target, group, backward, backward, scale, static_cast<R*>(work));
    } else {
      for (int64_t l = 0; l < group; ++l) long_line(source.from(l), target.from(l), backward, scale, work);
    }
  }
}

template <class R>
void LinePlan<R>::transform(const GroupLines<const R>& in, const GroupLines<R>& out, int64_t lines, void* work) const {
  if (direct_.length() > 0) return direct_.transform(in, out, lines, static_cast<R*>(work));
  for (int64_t l = 0; l < lines; ++l) transform(in[l], out[l], lanes<R>(), false, R(1), work);
}

// Few lines with gaps, as those of stereo sound: without them each is quicker than a group that is nearly empty.
template <class R>
[[gnu::noinline]] void LinePlan<R>::line_by_line(Lines<const R> in, Lines<R> out, int64_t count, bool backward, R scale,
                                                 void* work) const {
  const auto line = complex_lines(static_cast<Complex*>(work), 1, n_);
  R *const re = line.at, *const im = re + 1;
  for (int64_t l = 0; l < count; ++l) {
    const R* from = in.from(l).at;
    for (int64_t j = 0; j < n_; ++j, from += in.stride) re[2 * j] = from[0], im[2 * j] = from[in.imaginary];
    transform(line, line, 1, backward, scale, static_cast<Complex*>(work) + (n_ + 7) / 8 * 8);
    R* to = out.from(l).at;
    for (int64_t j = 0; j < n_; ++j, to += out.stride) to[0] = re[2 * j], to[out.imaginary] = im[2 * j];
  }
}

template <class R>
void LinePlan<R>::column_group(Lines<const R> in, Lines<R> out, int64_t count, int64_t group, bool swap_in,
                               bool swap_out, void* work) const {
  const int64_t n = rows();
  R* const y = rows_.transform(in, count, swap_in, static_cast<R*>(work));
  Group<R>::twist(y, n, lane_factors_.data(), group_factors_.data() + group * n);
  Group<R>::store(y, n, count, out, swap_out, R(1));
}

template <class R>
void LinePlan<R>::transform_columns(Lines<const R> in, Lines<R> out, int64_t first, int64_t count, bool swap_in,
                                    bool swap_out, void* work) const {
  const int64_t V = lanes<R>();
  for (int64_t c = 0; c < count; c += V)
    column_group(in.from(c), out.from(c), std::min(V, count - c), (first + c) / V, swap_in, swap_out, work);
}

template <class R>
void LinePlan<R>::long_line(Lines<const R> in, Lines<R> out, bool backward, R scale, void* work) const {
  const int64_t V = lanes<R>();
  const int64_t rows = rows_.length(), columns = columns_.length(), step = row_step();
  auto* matrix = static_cast<Complex*>(work);
  R* const rest = reinterpret_cast<R*>(matrix + rows * step);
  const Lines<const R> from{in.at, in.stride * columns, in.stride, in.imaginary};
  const Lines<R> to = complex_lines(matrix, step, 1), results{out.at, rows * out.stride, out.stride, out.imaginary};
  transform_columns(from, to, 0, columns / V * V, backward, false, rest);
  if (const int64_t c = last_group<R>(columns); columns % V != 0)
    column_group(from.from(c), to.from(c), columns - c, columns / V + 1, backward, false, rest);
  for (int64_t next = 0; next < rows; next += V) {
    const int64_t k = std::min(next, last_group<R>(rows));
    columns_.transform(complex_lines(matrix + k * step, 1, step), results.from(k), std::min(V, rows), false, backward,
                       scale, rest);
  }
}

template <class R>
void LinePlan<R>::chirp_lines(Lines<const R> in, Lines<R> out, int64_t count, bool backward, R scale,
                              void* work) const {
  const int64_t V = lanes<R>();
  for (; 4 * count >= 3 * V && convolution_->side_by_side(in, out, std::min(count, V)) && in.distance < in.stride;
       in = in.from(V), out = out.from(V), count -= V)
    chirp_group(in, out, std::min(count, V), backward, scale, static_cast<R*>(work));
  const int64_t m = convolution_->n_, most = lines_at_once<R>(m);
  auto* const first = static_cast<Complex*>(work);
  const auto lines = complex_lines(first, 1, m);
  void* rest = first + most * m;
  const int64_t re = backward, im = !backward;  // a backward transform is a forward one with the parts exchanged
  for (; count > 0; count -= most, in = in.from(most), out = out.from(most)) {
    const int64_t group = std::min(count, most);
    for (int64_t l = 0; l < group; ++l) {
      const R* from = in.from(l).at;
      Complex* x = first + l * m;
      for (int64_t j = 0; j < n_; ++j, from += in.stride)
        x[j] = Complex(from[re * in.imaginary], from[im * in.imaginary]) * chirp_[j];
      std::fill(x + n_, x + m, Complex());
    }
    convolution_->transform(lines, lines, group, false, R(1), rest);
    for (int64_t l = 0; l < group; ++l) multiply(spectrum_.data(), m, first + l * m);
    convolution_->transform(lines, lines, group, true, R(1), rest);
    for (int64_t l = 0; l < group; ++l) {
      R* to = out.from(l).at;
      const Complex* x = first + l * m;
      for (int64_t j = 0; j < n_; ++j, to += out.stride) {
        const Complex value = x[j] * chirp_[j] * scale;
        to[re * out.imaginary] = value.real(), to[im * out.imaginary] = value.imag();
      }
    }
  }
}

template <class R>
void LinePlan<R>::chirp_group(Lines<const R> in, Lines<R> out, int64_t count, bool backward, R scale, R* x) const {
  const int64_t m = convolution_->n_;
  const Lines<R> numbers = Group<R>::as_lines(x);
  const auto convolve = [&](bool back) {
    convolution_->direct_.transform(numbers, numbers, lanes<R>(), back, back, R(1), x + Group<R>::reals(m));
  };
  Group<R>::load(in, n_, count, x, backward);
  std::fill_n(x + Group<R>::reals(n_), Group<R>::reals(m - n_), R(0));
  Group<R>::multiply(x, n_, chirp_.data());
  convolve(false);
  Group<R>::multiply(x, m, spectrum_.data());
  convolve(true);
  Group<R>::multiply(x, n_, chirp_.data());
  Group<R>::store(x, n_, count, out, backward, scale);
}

template <class R>
int64_t LinePlan<R>::team_work_bytes(int64_t threads) const {
  if (has_matrix()) return threads * step_bytes();
  return convolution_->n_ * sizeof(Complex) + threads * convolution_->convolution_bytes();
}

template <class R>
void LinePlan<R>::transform_by_team(const Team& team, const Complex* in, Complex* out, bool backward, R scale,
                                    void* work) const {
  has_matrix() ? matrix_by_team(team, in, out, backward, scale, static_cast<char*>(work))
               : chirp_by_team(team, in, out, backward, scale, static_cast<char*>(work));
}

template <class R>
void LinePlan<R>::matrix_by_team(const Team& team, const Complex* in, Complex* out, bool backward, R scale,
                                 char* work) const {
  const int64_t V = lanes<R>(), unit = std::max<int64_t>(V, 64 / sizeof(Complex));
  const int64_t a = rows(), b = columns();
  R* const own = reinterpret_cast<R*>(work + team.rank * step_bytes());
  const Range c = block_split(b, team.size, team.rank, unit);
  transform_columns(complex_lines(in + c.first, b, 1), complex_lines(out + c.first * a, 1, a), c.first, c.count,
                    backward, false, own);
  team.barrier();
  const Range r = split_by_lines(a, team.size, team.rank, unit, before_in_line(out, unit));
  for (int64_t k = r.first; k < r.end(); k += V) {  // each ends where its results belong
    const Lines<R> lines = complex_lines(out + k, a, 1);
    columns_.transform(lines, lines, std::min(V, r.end() - k), false, backward, scale, own);
  }
}

// The spectrum's columns stay with the threads that made its rows, so the data change hands only twice.
template <class R>
void LinePlan<R>::chirp_by_team(const Team& team, const Complex* in, Complex* out, bool backward, R scale,
                                char* work) const {
  const LinePlan& c = *convolution_;
  const int64_t V = lanes<R>(), a = c.rows(), b = c.columns();
  auto* const x = reinterpret_cast<Complex*>(work);  // value j of column k at k * a + j
  char* const own = work + c.n_ * sizeof(Complex) + team.rank * c.convolution_bytes();
  auto* const group = reinterpret_cast<Complex*>(own);  // V columns or rows side by side
  R* const rest = reinterpret_cast<R*>(group + std::max(a, b) * V);
  const Lines<R> lines = complex_lines(group, V, 1), numbers = Group<R>::as_lines(rest);
  const Range columns = block_split(b, team.size, team.rank, V), rows = block_split(a, team.size, team.rank, V);

  // Of V columns from k on, those rows that lie inside the line, and how much of the next one.
  const auto inside = [=, n = n_](int64_t k, int64_t count) {
    return std::clamp<int64_t>((n - k - count) / b + 1, 0, a);
  };
  const auto left = [=, n = n_](int64_t k, int64_t row, int64_t count) {
    return row < a ? std::clamp<int64_t>(n - k - row * b, 0, count) : 0;
  };

  for (int64_t k = columns.first; k < columns.end(); k += V) {
    const int64_t count = std::min(V, columns.end() - k), whole = inside(k, count), rest_count = left(k, whole, count);
    std::fill_n(group, a * V, Complex());
    const Products<R> enter{reals(in + k), 2 * b, chirp_.data() + k, 2 * b, reals(group), 2 * V, backward};
    enter.run(whole, count);
    enter.from(whole).run(1, rest_count);
    c.column_group(lines, complex_lines(x + k * a, 1, a), count, k / V, false, false, rest);
  }
  team.barrier();
  for (int64_t k = rows.first; k < rows.end(); k += V) {
    const int64_t count = std::min(V, rows.end() - k);
    const Lines<R> row = complex_lines(x + k, a, 1);
    c.columns_.transform(row, lines, count, false, false, R(1), rest);
    Products<R>{reals(group), 2 * V, spectrum_.data() + k, 2 * a, reals(group), 2 * V}.run(b, count);
    c.columns_.transform(lines, row, count, true, true, R(1), rest);
  }
  team.barrier();
  for (int64_t k = columns.first; k < columns.end(); k += V) {
    const int64_t count = std::min(V, columns.end() - k), whole = inside(k, count), rest_count = left(k, whole, count);
    Group<R>::load(complex_lines(x + k * a, 1, a), a, count, rest, true);
    Group<R>::twist(rest, a, c.lane_factors_.data(), c.group_factors_.data() + k / V * a);
    c.rows_.transform(numbers, lines, V, false, true, R(1), rest + Group<R>::reals(a));
    const Products<R> leave{reals(group), 2 * V, chirp_.data() + k, 2 * b, reals(out + k),
                            2 * b,        false, backward,          scale};
    leave.run(whole, count);
    leave.from(whole).run(1, rest_count);
  }
}

template class LinePlan<float>;
template class LinePlan<double>;

}  // namespace ozr::fft
