// spffrt2, spffrtx: partial factorization of a packed front on a thread team.
#include "core/lapack/front.h"
#include "lapack/panel_graph.h"
#include "lapack/support.h"

namespace ozr::lapack {
namespace {

// The work that graph.run is given: update applies one source panel to a range of targets, factor
// finishes a panel. The crew's leader does the steps that aren't shared out by rows.
template <class T>
struct TeamFront {
  Front<T> front;
  T* scratch;  // a part for each thread; a crew uses its leader's

  T* part(int thread) const { return scratch + thread * Front<T>::scratch_size(front.panels().width); }

  // The first barrier holds apply_rows back until the leader's apply is done; the second keeps the
  // shared scratch from being reused for the next target while a member still works with it.
  void update(const Crew& crew, int64_t source, Range targets) {
    T* const mine = part(crew.first);
    const int64_t factored = front.panels().factored_count();
    for (int64_t t = targets.first; t < targets.end(); ++t) {
      const Range rows = crew.share(front.rows_below(t));
      // Opening here and closing below rely on a target getting its sources in order: with 3
      // factored panels, panel 5 is opened at source 0 and closed after source 2.
      if (source == 0 && crew.leads()) front.open(t, mine);
      if (crew.leads()) front.apply(source, t, mine);
      crew.barrier();
      front.apply_rows(source, t, rows, mine);
      crew.barrier();
      if (t >= factored && source == factored - 1 && crew.leads()) front.close(t, mine);
    }
  }

  bool factor(const Crew& crew, int64_t panel) {
    T* const mine = part(crew.first);
    if (crew.leads()) {
      if (panel == 0) front.open(0, mine);  // nothing was applied to it
      front.factor(panel, mine);
    }
    // finish_rows builds on what the leader's factor left, so no member may start earlier.
    crew.barrier();
    front.finish_rows(panel, crew.share(front.rows_below(panel)), mine);
    return true;
  }
};

// The limits are exclusive: n = 450 gets 48. More than 4 threads halve the width up to n = 5000,
// so n = 1000 drops from 64 to 32.
int64_t panel_width(int64_t n, int64_t threads) {
  constexpr struct { int64_t below, width; } steps[] = {{450, 32}, {750, 48}, {1200, 64}, {2500, 96}, {3500, 128}};
  int64_t width = 192;
  for (const auto& step : steps)
    if (n < step.below) {
      width = step.width;
      break;
    }
  return threads > 4 && n <= 5000 ? width / 2 : width;
}

// Returns false without memory, before ap is touched, so that the caller can still use the kernel.
template <class T>
bool factor_on_team(T* ap, int64_t n, int64_t k, int64_t threads, FrontForm form) {
  const Panels panels{n, k, panel_width(n, threads)};
  const int64_t factored = panels.factored_count();
  const WorkArray<T> scratch(threads * Front<T>::scratch_size(panels.width));
  PanelGraph graph(panels, tuning<T>(query::step_threads, "SPFFRT", " ", threads));
  if (!scratch || !graph) return false;
  OZR_ROAD("spffrt.team");
  TeamFront<T> work{{ap, panels, form}, scratch.data()};
  std::atomic<int64_t> next{0};
  run_team(threads, [&](Team team) {
    graph.run(team, work);
    team.barrier();
    // Factored panels are sources for later updates, so they are closed only after the barrier,
    // when all threads have left the graph. The counter just hands out numbers, so relaxed order
    // is enough.
    for (int64_t p; (p = next.fetch_add(1, std::memory_order_relaxed)) < factored;)
      work.front.close(p, work.part(team.rank));
  });
  return true;
}

template <class T, FrontForm form>
int64_t spffrt(T* ap, ozr_in n, ozr_in k, T* work, T* work2) {
  if (*n == 0 || *k == 0) return 0;
  constexpr double a_panel = 15;  // microseconds until its successor is ready, beside the work
  const double order = static_cast<double>(*n), rest = static_cast<double>(*n - *k);
  const double operations = (order * order * order - rest * rest * rest) / 3;
  // An estimate, as the thread count isn't settled yet: k = 100 at width 32 gives 4 panels, so 60
  // microseconds for `late`.
  const int64_t most = ozr_serv_get_max_threads(), panels = *k / panel_width(*n, most) + 1;
  const int64_t threads =
      threads_for(microseconds_for<T>(operations, 65'000), {.late = a_panel * panels, .regions = 2});
  if (threads > 1 && factor_on_team(ap, *n, *k, threads, form)) return 0;
  return form == FrontForm::reciprocals ? kernel::spffrt2(ap, n, k, work, work2)
                                        : kernel::spffrtx(ap, n, k, work, work2);
}

}  // namespace

#define EXPORT(p, T)                                                                                            \
  OZR_EXPORT(int64_t, ozr_lapack_##p##spffrt2, (spffrt<T, FrontForm::reciprocals>), T*, ozr_in, ozr_in, T*, T*) \
  OZR_EXPORT(int64_t, ozr_lapack_##p##spffrtx, (spffrt<T, FrontForm::factors>), T*, ozr_in, ozr_in, T*, T*)
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::lapack
