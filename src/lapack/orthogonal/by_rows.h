// QR of tall matrices: one panel after the other, each by all threads, which have rows of their own.
#pragma once

#include "common/meeting.h"
#include "core/lapack/panel_qr.h"
#include "lapack/support.h"
#include "platform/regions.h"
#include "platform/spreading.h"

namespace ozr::lapack {

struct MeetingTeam {
  int rank, size;
  Meeting* meeting;
  bool leads() const { return rank == 0; }
  void barrier() const { meeting->wait(size); }
  Range share(int64_t n) const { return block_split(n, size, rank); }
};

template <class T>
struct QrByRows {
  using Panel = core::PanelQr<T, MeetingTeam>;
  static constexpr int64_t at_a_time = 256;  // columns that receive a panel together

  int64_t m, n;
  T* a;
  int64_t lda;
  T* tau;
  int64_t width;  // of a panel

  int64_t columns() const { return std::min(n, at_a_time); }
  int64_t work_size(int64_t threads) const {
    return Panel::work_size(threads, width, columns()) + threads * width * width;
  }

  // `t`, if wanted, gets the triangular factor of the last panel.
  void run(int64_t threads, T* work, T* t = nullptr, int64_t ldt = 1) const {
    run(threads, work, t, ldt, [](int64_t) { return false; });
  }

  // Ends early, and gives false, when must_stop(columns done) says so after a panel.
  template <class Stop>
  bool run(int64_t threads, T* work, T* t, int64_t ldt, Stop must_stop) const {
    std::atomic<bool> stopped{false};
    Meeting meeting;
    platform::Spreading spreading;
    T* const spare = work + Panel::work_size(threads, width, columns());
    run_team(threads, [&](Team team) {
      if (platform::threads_sleep()) spreading.join(team.rank, team.size);  // two on one processor would be late always
      const MeetingTeam crew{team.rank, team.size, &meeting};
      Panel panel(crew, width, columns(), work);
      const bool result = team.master() && t;
      T* const own = result ? t : spare + team.rank * width * width;
      const int64_t ld = result ? ldt : width, order = std::min(m, n);
      for (int64_t j = 0; j < order; j += width) {
        const int64_t count = std::min(width, order - j), right = j + count;
        panel.factor(m - j, count, a + j * (lda + 1), lda, tau + j, own, ld);
        panel.apply(own, ld, a + j + right * lda, lda, n - right);
        if (team.master() && must_stop(right)) stopped = true;
        crew.barrier();
        if (stopped) return;
      }
    });
    return !stopped;
  }
};

}  // namespace ozr::lapack
