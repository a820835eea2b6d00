// Finds the schedules of a handle, makes new ones, and gives them new values.
#include <atomic>

#include "common/vectors.h"
#include "common/work.h"
#include "sparse/row_teams.h"
#include "sparse/triangular/dag.h"
#include "sparse/utilities.h"

namespace ozr::sparse {
namespace {

template <class T, class I>
OZR_INLINE void fetch_row(const Rows<T, I>& a, int64_t row) {
  constexpr int64_t line = 64 / sizeof(T), most_lines = 64;
  const int64_t first = a.first(row), end = std::min(a.end(row), first + most_lines * line);
  for (int64_t k = first; k < end; k += line) __builtin_prefetch(a.values + k);
  __builtin_prefetch(a.col_index + first);
}

// Whether the entries right of the diagonal in `rows` have equal images, by one pass: they are met in the order of the
// other rows. next[j] is the position after the last image in row j, 0 before the first.
template <class T, class I>
bool find_images(const Matrix<T, I>& matrix, Range rows, I* next) {
  const Rows<T, I> a = matrix;
  const SortedPattern<I> pattern(matrix);
  std::fill_n(next + rows.first, a.rows - rows.first, I(0));
  for (int64_t i = rows.first; i < rows.end(); ++i) {
    const Range upper = pattern.side(Side::upper, i);
    if (upper.empty()) continue;
    fetch_row(a, std::min<int64_t>(a.column(upper.end() - 1) + 16, a.rows - 1));  // the next one that is new
    for (int64_t k = upper.first; k < upper.end(); ++k) {
      const int64_t j = a.column(k);
      if (next[j] == 0) {
        const Range lower = pattern.side(Side::lower, j);
        const I *const first = a.col_index + lower.first, *const end = first + lower.count;
        next[j] =
            static_cast<I>((rows.first ? std::lower_bound(first, end, rows.first + a.base) : first) - a.col_index);
      }
      const I image = next[j]++;
      if (image >= pattern.lower_end[j] || a.column(image) != i || a.values[image] != a.values[k]) return false;
    }
  }
  return true;
}

// Without memory the answer is no.
template <class T, class I>
bool is_symmetric(const Matrix<T, I>& a) {
  const int64_t parts = std::min(threads_for(a), 2 + span(a) / (a.rows + 1));  // a list is as long as the matrix
  const WorkArray<I> lists(parts * a.rows);
  if (!lists) return false;
  std::atomic<int64_t> surplus{0};  // of the lower side
  std::atomic<bool> mirrored{true};
  run_team(parts, [&](Team team) {
    for (int64_t part = team.rank; part < parts && mirrored; part += team.size) {
      const Range mine = rows_by_work(a, parts, part);
      int64_t more = 0;
      for (int64_t i = mine.first; i < mine.end(); ++i)
        more += a.diagonal.lower_end[i] - a.first(i) - (a.end(i) - a.diagonal.upper_start[i]);
      surplus += more;
      if (!find_images(a, mine, &lists[part * a.rows])) mirrored = false;
    }
  });
  return mirrored && surplus == 0;
}

// A sweep also waits for all who still read its old values. That holds threads up unless colours have several
// supernodes.
template <class I>
bool is_worth_sharing(const ColorStructure<I>& colors, int64_t rows, bool sweeps) {
  constexpr int64_t least_rows_a_color = 4, least_supernodes_a_color = 2;
  if (colors.ncolors <= 1 || rows / least_rows_a_color < colors.ncolors) return false;
  return !sweeps || !ozr_serv_get_dynamic() || colors.nsupernodes / least_supernodes_a_color >= colors.ncolors;
}

// Null without memory.
template <class T, class I>
const Matrix<T, I>* scheduled_matrix(Handle<T, I>& h, int fill) {
  if (fill == OZR_SPARSE_FULL) return make_sorted_form(h) || find_diagonal(*h.sorted) ? nullptr : h.sorted.get();
  const Mirror form{.upper = fill == OZR_SPARSE_UPPER, .conjugated = false, .unit = false};
  return make_general_form(h, form) == OZR_SPARSE_SUCCESS ? general_form(h, form).get() : nullptr;
}

}  // namespace

// One thread can run any schedule.
template <class T, class I>
Shared<DagMatrix<T>> find_schedule(const Handle<T, I>& h, int fill) {
  const int threads = ozr_serv_get_max_threads();
  const auto* const plan = h.plans.find([&](const Plan<T, I>& p) {
    const auto& dag = p.means.dag;
    return dag && dag->fill == fill && (threads == 1 || threads == dag->allowed_threads);
  });
  return plan ? plan->means.dag : nullptr;
}

template <class T, class I>
Shared<DagMatrix<T>> make_schedule(Handle<T, I>& h, int fill, Unshared then) {
  if (h.rows > std::numeric_limits<Index>::max()) return nullptr;
  const Matrix<T, I>* const scheduled = scheduled_matrix(h, fill);
  if (!scheduled) return nullptr;
  const Matrix<T, I>& a = *scheduled;
  const bool symmetric = fill != OZR_SPARSE_FULL || is_symmetric(a);
  const int allowed = ozr_serv_get_max_threads();
  const bool alone = then != Unshared::refused && !DagMatrix<T>::team_pays(a.rows + span(a), allowed);
  for (int threads = alone ? 1 : allowed;; threads = 1) {
    ColorStructure<I> colors;
    if (!construct_color_structure(SortedPattern<I>(a), symmetric, threads, colors)) return nullptr;
    const bool shared = is_worth_sharing(colors, a.rows, then != Unshared::refused);
    if (!shared && then != Unshared::for_one_thread) return nullptr;
    if (!shared && threads > 1) continue;
    Schedule schedule;
    if (!schedule.build(colors, threads)) return nullptr;
    auto dag = DagMatrix<T>::build(a, std::move(schedule));
    if (!dag) return nullptr;
    OZR_ROAD("sparse.dag.made");
    dag->fill = fill;
    dag->allowed_threads = allowed;
    dag->symmetric = symmetric;
    return dag;
  }
}

template <class T, class I>
bool renew_schedule(Handle<T, I>& h, DagMatrix<T>& dag) {
  if (!dag.renew(*h.sorted)) return false;
  dag.symmetric = dag.fill != OZR_SPARSE_FULL || is_symmetric(*h.sorted);
  return true;
}

#define INSTANTIATE(w, p, T, I)                                              \
  template Shared<DagMatrix<T>> find_schedule(const Handle<T, I>&, int);     \
  template Shared<DagMatrix<T>> make_schedule(Handle<T, I>&, int, Unshared); \
  template bool renew_schedule(Handle<T, I>&, DagMatrix<T>&);
OZR_FOR_SPARSE(INSTANTIATE)

}  // namespace ozr::sparse
