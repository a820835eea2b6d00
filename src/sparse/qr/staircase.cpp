// Small fronts take their reflectors one at a time. Large ones go by panels, which reach the later columns as matrix
// products; while other threads are at these, one already factors the next panel.
#include "sparse/qr/staircase.h"

#include "common/road.h"
#include "common/vectors.h"
#include "core/lapack/panel_qr.h"

namespace ozr::sparse::qr {
namespace {

constexpr int64_t step_columns = 96;    // that a thread updates at a time
constexpr int64_t small_front = 16000;  // elements
constexpr int64_t tall_panel = 256;     // rows

template <class T>
using PanelQr = core::PanelQr<T, core::Alone>;

// Every lane gets the sum of all.
template <int distance = 1, class V>
V sum_of_lanes(V v) {
  if constexpr (distance * sizeof v[0] == sizeof v) return v;
  else return sum_of_lanes<2 * distance>(v + simd::shuffle(v, v, [](int l) { return l ^ distance; }));
}

// A reflector in whole, aligned vectors. The first one is a copy, with zeros in the place of the rows above the 1.
template <int bytes, class T>
struct Reflector {
  using V = simd::Vector<T, bytes>;
  static constexpr int64_t lanes = bytes / sizeof(T);

  V head;
  const T* v;
  int64_t first, end;  // rows; `first` is that of the head
  T tau;

  template <int count>
  void apply(T* c, int64_t ld) const {
    V w[count];
    for (int k = 0; k < count; ++k) w[k] = head * vector_at<bytes>(c + k * ld + first);
    for (int64_t i = first + lanes; i < end; i += lanes)
      for (int k = 0; k < count; ++k) w[k] += vector_at<bytes>(v + i) * vector_at<bytes>(c + k * ld + i);
    for (int k = 0; k < count; ++k) {
      w[k] = tau * sum_of_lanes(w[k]);
      vector_at<bytes>(c + k * ld + first) -= head * w[k];
    }
    for (int64_t i = first + lanes; i < end; i += lanes) {
      const V part = vector_at<bytes>(v + i);
      for (int k = 0; k < count; ++k) vector_at<bytes>(c + k * ld + i) -= part * w[k];
    }
  }
};

// Makes the reflector of rows `row` to `end` of a column.
template <int bytes, class T>
Reflector<bytes, T> reflect(T* column, int64_t row, int64_t end) {
  using V = simd::Vector<T, bytes>;
  constexpr int64_t lanes = bytes / sizeof(T);
  const int64_t first = row / lanes * lanes;
  V lane;
  for (int l = 0; l < lanes; ++l) lane[l] = l;
  const T diagonal = row - first;
  const auto below_diagonal = [&] { return lane > diagonal ? V(vector_at<bytes>(column + first)) : V{}; };

  V head = below_diagonal(), squares = head * head;
  for (int64_t i = first + lanes; i < end; i += lanes)
    squares += vector_at<bytes>(column + i) * vector_at<bytes>(column + i);
  const T alpha = column[row], rest = sum_of_lanes(squares)[0], square = rest + alpha * alpha;
  T tau = 0;
  if (rest >= kernel::smallest_square<T> && square <= 1 / kernel::smallest_square<T>) {
    const T beta = -std::copysign(std::sqrt(square), alpha), scale = 1 / (alpha - beta);
    tau = (beta - alpha) / beta;
    head *= scale;
    vector_at<bytes>(column + first) = lane > diagonal ? head : V(vector_at<bytes>(column + first));
    for (int64_t i = first + lanes; i < end; i += lanes) vector_at<bytes>(column + i) *= scale;
    column[row] = beta;
  } else if (const int64_t height = end - row, one = 1; height > 1) {
    kernel::larfg(&height, column + row, column + row + 1, &one, &tau);
    head = below_diagonal();
  }
  return {lane == diagonal ? V{} + 1 : head, column, first, end, tau};
}

// Takes the columns from j on, and applies their reflectors to the columns before `end`. Gives the column that stopped
// it, by being dropped or having no row, or else `end`.
template <int bytes, class T>
int64_t reflect_columns(Staircase<T>& a, int64_t j, int64_t end) {
  for (const int64_t ld = a.ld; j < end && a.stair[j] > a.n_reflectors; ++j) {
    const int64_t row = a.n_reflectors;
    T* c = a.column(j);
    const auto h = reflect<bytes>(c, row, a.stair[j]);
    if (j < a.droppable && std::abs(c[row]) <= a.thresholds[j]) break;
    a.lead[row] = j;
    a.tau[row] = h.tau;
    ++a.n_reflectors;
    int64_t left = h.tau == 0 ? 0 : end - j - 1;
    for (c += ld; left >= 4; left -= 4, c += 4 * ld) h.template apply<4>(c, ld);
    for (; left > 0; --left, c += ld) h.template apply<1>(c, ld);
  }
  return j;
}

template <class T>
int64_t reflect_columns(Staircase<T>& a, int64_t j, int64_t end) {
  return with_vectors([&]<int bytes> { return reflect_columns<bytes>(a, j, end); });
}

// The reflectors of neighbouring columns.
template <class T>
struct Panel {
  core::BlockReflector<T> v;  // may be empty
  int64_t first_row;
  T* t;
  int64_t next;     // the column that the next panel begins at
  int64_t pending;  // the first column that has not had these reflectors
};

template <class T>
class Panels {
 public:
  Panels(Staircase<T>& a, T* work) : a_(a), work_(work) {}

  void run(fronts::Board& board) {
    T *t = work_of(board.owner()), *other_t = t + t_size;
    for (Panel<T> panel = factor(0, t, board.owner()); panel.next < a_.cols;) {
      std::swap(t, other_t);
      const Panel<T> last = panel;
      const int64_t ahead = window_end(last.next);
      const auto make_next_panel = [&](int rank) {
        update(last, last.pending, ahead, rank);
        panel = factor(last.next, t, rank);
      };
      const auto update_behind_it = [&](int64_t block, int rank) {
        const int64_t first = ahead + block * step_columns;
        update(last, first, std::min(first + step_columns, a_.cols), rank);
      };
      const int64_t blocks = last.v.k > 0 ? (a_.cols - ahead + step_columns - 1) / step_columns : 0;
      board.share(1 + blocks, [&](int64_t step, int rank) {
        if (step == 0) make_next_panel(rank);
        else update_behind_it(step - 1, rank);
      });
    }
  }

  static int64_t work_size() {
    return 2 * t_size + std::max(panel_width * step_columns, PanelQr<T>::work_size(1, panel_width, panel_width));
  }

 private:
  static constexpr int64_t t_size = panel_width * panel_width;

  // A thread has room for the T of two panels of its own front, and behind them scratch for a step of any front.
  T* work_of(int rank) const { return work_ + rank * work_size(); }
  T* scratch_of(int rank) const { return work_of(rank) + 2 * t_size; }
  int64_t window_end(int64_t first) const { return std::min(first + panel_width, a_.cols); }

  // A panel ends early at a column without a reflector.
  Panel<T> factor(int64_t first, T* t, int rank) {
    const int64_t end = window_end(first), row = a_.n_reflectors;
    while (first < end && a_.stair[first] <= row) ++first;
    if (first >= a_.droppable && a_.stair[end - 1] - row >= tall_panel) return factor_by_halves(first, end, t, rank);

    const int64_t stop = reflect_columns(a_, first, end);
    const Panel<T> panel{reflectors(row, first, stop), row, t, std::min(stop + 1, end), end};
    if (stop > first && end < a_.cols) core::form_factor(panel.v, a_.tau + row, t, panel_width);
    return panel;
  }

  Panel<T> factor_by_halves(int64_t first, int64_t end, T* t, int rank) {
    OZR_ROAD("sparse_qr.tall_panel");
    const int64_t row = a_.n_reflectors;
    int64_t stop = first;
    while (stop < end && a_.stair[stop] > a_.n_reflectors) a_.lead[a_.n_reflectors++] = stop++;
    PanelQr<T>({}, panel_width, panel_width, scratch_of(rank))
        .factor(a_.stair[stop - 1] - row, stop - first, a_.column(first) + row, a_.ld, a_.tau + row, t, panel_width);
    return {reflectors(row, first, stop), row, t, stop, stop};
  }

  core::BlockReflector<T> reflectors(int64_t row, int64_t first, int64_t stop) const {
    if (stop == first) return {};
    return core::BlockReflector<T>::stored(false, false, a_.stair[stop - 1] - row, stop - first, a_.column(first) + row,
                                           a_.ld);
  }

  void update(const Panel<T>& panel, int64_t first, int64_t end, int rank) const {
    if (panel.v.k == 0 || first >= end) return;
    T *const c = a_.column(first) + panel.first_row, *const w = scratch_of(rank);
    panel.v.multiply(c, a_.ld, end - first, w);
    serial::trmm('L', 'U', 'T', 'N', panel.v.k, end - first, T(1), panel.t, panel_width, w, panel.v.k);
    panel.v.subtract(w, end - first, c, a_.ld);
  }

  Staircase<T>& a_;
  T* const work_;
};

}  // namespace

template <class T>
int64_t staircase_work_size() {
  return Panels<T>::work_size();
}

template <class T>
void triangularize(Staircase<T>& a, fronts::Board& board, T* work) {
  if (a.rows * a.cols > small_front) {
    OZR_ROAD("sparse_qr.panels");
    return Panels<T>(a, work).run(board);
  }
  for (int64_t j = 0; j < a.cols && a.n_reflectors < a.rows; ++j) j = reflect_columns(a, j, a.cols);
}

#define INSTANTIATE(p, T)                    \
  template int64_t staircase_work_size<T>(); \
  template void triangularize(Staircase<T>&, fronts::Board&, T*);
OZR_FOR_REAL(INSTANTIATE)

}  // namespace ozr::sparse::qr
