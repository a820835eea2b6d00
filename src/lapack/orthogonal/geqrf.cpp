// geqrf: QR factorization. Tall matrices go panel by panel, all threads on each; others on a team whose leading crew
// factors panels ahead while the rest apply them. Of a wide one only the square part is factored, if it is small, and Q
// multiplies the other columns.
#include "lapack/orthogonal/by_rows.h"
#include "lapack/panel_graph.h"

namespace ozr::lapack {
namespace {

template <class T>
struct QrOnTeam {
  static constexpr int64_t at_a_time = 256;  // columns that receive a panel together
  using Panel = core::PanelQr<T, MeetingTeam>;

  int64_t m;
  T* a;
  int64_t lda;
  T* tau;
  Panels panels;
  int64_t lead;
  T* work = nullptr;
  Meeting meeting = {};  // of the leading crew

  T* at(int64_t i, int64_t j) const { return a + i + j * lda; }

  // Work memory: the triangular factors of all panels, what the leading crew needs, and scratch of each thread.
  int64_t factors_size() const { return panels.width * panels.factored; }
  int64_t spare_size() const { return panels.width * panels.width; }
  int64_t panel_size() const { return Panel::work_size(lead, panels.width, 0); }
  int64_t scratch_size() const { return panels.width * at_a_time; }
  int64_t work_size(int64_t threads) const {
    return factors_size() + panel_size() + lead * spare_size() + threads * scratch_size();
  }
  T* factor_of(Range panel) const { return work + panel.first * panels.width; }
  T* panel_work() const { return work + factors_size(); }
  T* spare(int member) const { return panel_work() + panel_size() + member * spare_size(); }
  T* scratch(int thread) const { return spare(lead) + thread * scratch_size(); }

  void update(const Crew& crew, int64_t from, Range targets) const {
    const Range source = panels[from], columns = panels[targets], share = crew.share(columns.count);
    const int64_t rows = m - source.first;
    for (int64_t j = share.first; j < share.end(); j += at_a_time) {
      const int64_t count = std::min(at_a_time, share.end() - j);
      kernel::larfb("L", "C", "F", "C", &rows, &count, &source.count, at(source.first, source.first), &lda,
                    factor_of(source), &panels.width, at(source.first, columns.first + j), &lda,
                    scratch(crew.first + crew.rank), &count);
    }
  }

  bool factor(const Crew& crew, int64_t panel) {
    const Range columns = panels[panel];
    T* const factor = crew.leads() ? factor_of(columns) : spare(crew.rank);
    Panel({crew.rank, crew.size, &meeting}, panels.width, 0, panel_work())
        .factor(m - columns.first, columns.count, at(columns.first, columns.first), lda, tau + columns.first, factor,
                panels.width);
    return !crew.leads() || !must_stop<T>("GEQRF", columns.end());
  }
};

template <class T>
bool factor_on_team(QrOnTeam<T>& qr, int64_t threads, int64_t* info) {
  PanelGraph graph(qr.panels, qr.lead);
  if (!graph) return false;
  OZR_ROAD("lapack.geqrf.team");
  run_team(threads, [&](Team team) { graph.run(team, qr); });
  if (graph.stopped()) *info = stopped_by_request;
  return true;
}

// One panel after the other keeps all threads busier than panels ahead of updates.
bool tall(int64_t m, int64_t n) { return m >= 4 * n; }
constexpr int64_t worth_threads = 1 << 17;  // elements of a tall matrix, however few its columns

// All of them meet several times a column, and a few columns take one thread longer than more do.
template <class T>
int64_t threads_for_rows(double operations, int64_t order) {
  const auto columns = static_cast<double>(order);
  return threads_for(microseconds_for<T>(operations, std::min(20'000 + 280 * columns, 65'000.0)),
                     {.late = 4 * columns, .regions = 1 + columns / 50});
}

// Larger ones go by panels on one thread, too, and a few columns are factored in its registers.
bool has_small_square(int64_t m, int64_t n) { return m > 1 && m <= 70 && n > 32 && n >= 2 * m; }

template <class T>
void geqrf(ozr_in m, ozr_in n, T* a, ozr_in lda, T* tau, T* work, ozr_in lwork, int64_t* info) {
  *info = *m < 0 ? -1 : *n < 0 ? -2 : *lda < std::max<int64_t>(1, *m) ? -4 : 0;
  if (rejected<T>("GEQRF", *info)) return;
  const int64_t order = std::min(*m, *n);
  if (order == 0) {
    work[0] = T(1);
    return;
  }
  const bool by_rows = tall(*m, *n), wide_enough = order >= tuning<T>(query::crossover, "GEQRF", " ", order);
  const double operations = 2.0 * order * order * (std::max(*m, *n) - order / 3.0);
  int64_t threads = 1;
  if (wide_enough && !by_rows) threads = threads_for_qr<T>(*m, *n);
  else if (wide_enough || (by_rows && *m * *n >= worth_threads)) threads = threads_for_rows<T>(operations, order);
  if (threads <= 1 && has_small_square(*m, *n) && *lwork >= *n) {
    const int64_t others = *n - *m;
    T* const right = a + *m * *lda;
    kernel::geqrf(m, m, a, lda, tau, work, lwork, info);
    entry::ormqr("L", is_complex<T> ? "C" : "T", m, &others, m, a, lda, tau, right, lda, work, lwork, info);
    work[0] = work_size<T>(*n);
    return;
  }
  if (threads <= 1) return kernel::geqrf(m, n, a, lda, tau, work, lwork, info);

  const int64_t width = std::min(order, tuning<T>(query::block_size, "GEQRF", " ", order));
  const QrByRows<T> rows{*m, *n, a, *lda, tau, width};
  QrOnTeam<T> team{
      *m, a, *lda, tau, {*n, order, width}, std::min(threads, tuning<T>(query::step_threads, "GEQRF", " ", threads))};
  const int64_t needed = std::max(*n, by_rows ? rows.work_size(threads) : team.work_size(threads));
  if (*lwork != -1) {
    const WorkArray<T> own(*lwork < needed ? needed : -1);
    team.work = *lwork < needed ? own.data() : work;
    if (team.work && by_rows) {
      OZR_ROAD("lapack.geqrf.rows");
      const auto stop = [](int64_t done) { return must_stop<T>("GEQRF", done); };
      if (!rows.run(threads, team.work, nullptr, 1, stop)) *info = stopped_by_request;
    } else if (!team.work || !factor_on_team(team, threads, info)) {
      kernel::geqrf(m, n, a, lda, tau, work, lwork, info);
    }
  }
  work[0] = work_size<T>(needed);
}

}  // namespace

#define EXPORT(p, T) \
  OZR_EXPORT(void, ozr_lapack_##p##geqrf, geqrf<T>, ozr_in, ozr_in, T*, ozr_in, T*, T*, ozr_in, int64_t*)
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::lapack
