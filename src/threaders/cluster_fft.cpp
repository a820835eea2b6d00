// The nine steps of a cluster transform: exchanges between processes, and local work on threads between them.
#include <atomic>

#include "common/builds.h"
#include "common/splits.h"
#include "common/team.h"
#include "core/cluster_fft/records.h"
#include "core/service/service.h"
#include "ozr/transpose.h"
#include "platform/openmp.h"

namespace ozr {
namespace {

// The destination comes first. Element c of row r in `a` goes to b[c * ldb + r], with lda and ldb
// counted in elements.
void transpose(cdouble* b, const cdouble* a, int64_t rows, int64_t columns, int64_t lda, int64_t ldb) {
  ozr_trans_ozr_zomatcopy2('R', 'T', rows, columns, 1, a, lda, 1, b, ldb, 1);
}
void transpose(cfloat* b, const cfloat* a, int64_t rows, int64_t columns, int64_t lda, int64_t ldb) {
  ozr_trans_ozr_comatcopy2('R', 'T', rows, columns, 1, a, lda, 1, b, ldb, 1);
}

// Stage1 takes the input from x_ to b_, each exchange then moves everything between b_ and w_, and
// the sorted result ends in w_, the caller's work array. Every step reads what the one before it
// wrote, so their order is fixed. The class owns none of the three arrays, and b_ is the cluster's
// own buffer, overwritten by each run.
template <class T>
class NineSteps {
 public:
  // ld_ is the distance in elements from one line to the next, while data_offset counts bytes.
  // With 16-byte elements, q1_ = 4, d2 = 8 and an offset of 64, it is 64 / 16 + 32 = 36.
  NineSteps(const cfft_descriptor& d, T* data, T* work, int64_t direction)
      : d_(d),
        methods_(*d.methods),
        cluster_(*d.cluster),
        x_(data),
        w_(work),
        b_(static_cast<T*>(cluster_.buffer)),
        direction_(direction),
        processes_(cluster_.processes),
        q1_(d.d1 / processes_),
        q3_(d.d3 / processes_),
        ld_(d.data_offset / size + q1_ * d.d2) {}

  int32_t run() {
    on_bands(q3_, [&](Range r) {
      // With more threads than lines some bands are empty: 4 threads for q3_ = 2 leave at least
      // two without work.
      if (r.empty()) return;
      methods_.stage1(b_ + ld_ * r.first, x_ + d_.d1 * d_.d2 * r.first, d_.d2 * r.count * processes_,
                      cluster_.local_count * size / processes_, q1_ * size, static_cast<int32_t>(processes_),
                      static_cast<int32_t>(d_.d2), d_.data_offset);
    });
    exchange(b_, w_);
    const ClusterTransform transform = direction_ == 1 ? methods_.transform_a : methods_.transform_b;
    transform(d_.plan, w_);
    const bool second = on_bands_with_scratch(d_.d3, d_.d2, [&](Range r, void* scratch) {
      methods_.stage2(cluster_.stage2_table, transform, w_ + ld_ * r.first, scratch, d_.extra1, d_.extra2, r.first,
                      r.count, q1_, ld_, d_.d2, direction_);
    });
    if (!second) return 1;
    exchange(w_, b_);
    const bool third = on_bands_with_scratch(q3_, d_.d1, [&](Range r, void* scratch) {
      methods_.stage3(cluster_.stage3_table, transform, w_, b_, scratch, r.first, r.count, q1_, ld_, d_.d2, q3_,
                      processes_);
    });
    if (!third) return 1;
    exchange(w_, b_);
    // The copy is by the cluster's own element type, whatever this routine's.
    if (cluster_.element_type == 36) sort_result<cdouble>();
    else sort_result<cfloat>();
    return 0;
  }

 private:
  static constexpr int64_t size = sizeof(T);

  template <class Body>
  void on_bands(int64_t n, Body body) {
    run_visible_team(platform::default_threads(), [&](Team team) { body(last_take_more(n, team.size, team.rank)); });
  }

  // False when a thread of any process found no scratch memory.
  template <class Body>
  bool on_bands_with_scratch(int64_t n, int64_t elements, Body body) {
    // Several threads may set this at once, hence the atomic.
    std::atomic<bool> failed{false};
    on_bands(n, [&](Range r) {
      void* scratch = ozr_serv_malloc(elements * size, 128);
      if (scratch) body(r, scratch);
      else failed = true;
      ozr_serv_free(scratch);
    });
    // All processes have to take the same way out: one that returned alone would be missing from
    // the next exchange, where the others wait for it. Without `agree` only this process's own
    // threads count.
    return !(methods_.agree ? methods_.agree(failed, cluster_.communicator) : failed.load());
  }

  void exchange(const T* from, T* to) {
    constexpr int32_t type = sizeof(T) == sizeof(cdouble) ? 36 : 35;
    // What goes to each process, at twice the number of complex elements: a local_count of 1024 on
    // 4 processes gives 512.
    const auto count = static_cast<int32_t>(2 * cluster_.local_count / processes_);
    methods_.exchange(from, count, type, to, count, type, cluster_.communicator);
  }

  template <class Element>
  void sort_result() {
    run_visible_team(platform::default_threads(), [&](Team team) {
      const Range mine = block_split(d_.d2, team.size, team.rank);
      // Here b_[c + q1_ * i + ld_ * r] goes to w_[r + d3 * (i + d2 * c)]. With q1_ = 2, d2 = 3, d3
      // = 4 and ld_ = 6, the element at i = 1, r = 2, c = 1 moves from 15 to 18. Different i write
      // to different places, so threads can share them out freely.
      for (int64_t i = mine.first; i < mine.end(); ++i)
        transpose(reinterpret_cast<Element*>(w_) + i * d_.d3, reinterpret_cast<const Element*>(b_) + i * q1_, d_.d3,
                  q1_, ld_, d_.d2 * d_.d3);
    });
  }

  const cfft_descriptor& d_;
  const cfft_methods& methods_;
  const cfft_cluster_info& cluster_;
  T *x_, *w_, *b_;
  int64_t direction_, processes_, q1_, q3_, ld_;
};

template <class T>
int32_t compute(cfft_descriptor* d, void* data, void* work, int64_t direction) {
  // q1_ is a whole quotient: d1 = 10 on 4 processes would give 2 and lose two elements, so such
  // lengths go to the fallback, whose status is passed on. Otherwise 0 means success and 1 that
  // scratch memory ran out.
  if (d->d1 % d->cluster->processes != 0) return d->methods->fallback(d, data, work, direction);
  return NineSteps<T>(*d, static_cast<T*>(data), static_cast<T*>(work), direction).run();
}

}  // namespace
}  // namespace ozr

extern "C" {

int32_t ozr_cfft_compute_1d_c2c_9step_double(ozr::cfft_descriptor* d, void* data, void* work, int64_t direction) {
  return ozr::compute<ozr::cdouble>(d, data, work, direction);
}
int32_t ozr_cfft_compute_1d_c2c_9step_single(ozr::cfft_descriptor* d, void* data, void* work, int64_t direction) {
  return ozr::compute<ozr::cfloat>(d, data, work, direction);
}

// These three keep no state: create and compute only return a fixed status, so there is nothing to
// free.
int32_t ozr_cfft_dsoi_create_par() { return 1001; }
int32_t ozr_cfft_dsoi_compute_par() { return 1001; }
void ozr_cfft_dsoi_free_par() {}

}  // extern "C"
