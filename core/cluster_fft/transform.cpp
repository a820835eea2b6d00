// The operations of a cluster transform, and its entries.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "common/builds.h"
#include "common/road.h"
#include "common/splits.h"
#include "common/work.h"
#include "core/cluster/comm.h"
#include "core/cluster_fft/records.h"
#include "core/fft/kept.h"
#include "core/fft/lines.h"
#include "core/service/call_report.h"
#include "ozr/cluster_fft.h"
#include "ozr/fft.h"
#include "platform/openmp.h"

namespace {

using namespace ozr;

// Walks down from the rounded `near` to the first divisor of n, and ends at 1 at the latest. For n
// = 12 and near = 5.2 it tries 5 and returns 4. The rounding also absorbs a cube root that comes
// out as 7.9999 instead of 8.
int64_t largest_divisor(int64_t n, double near) {
  int64_t limit = std::max<int64_t>(1, std::llround(near));
  while (n % limit != 0) --limit;
  return limit;
}

// A batch of lines of one length with the work memory of every thread.
template <class R>
class Lines {
 public:
  // Each thread's share of the work memory is rounded up to whole 64 bytes, 100 to 128 for
  // instance, so that the shares are a multiple of a cache line apart. Without a plan the step is
  // 0, and the object then tests false.
  explicit Lines(int64_t n)
      : plan_(fft::LinePlan<R>::create(n)),
        step_(plan_ ? (plan_->work_bytes() + 63) / 64 * 64 : 0),
        threads_(platform::default_threads()),
        work_(std::max<int64_t>(step_ * threads_, 1)) {}
  explicit operator bool() const { return plan_ && work_; }
  void transform(std::complex<R>* at, int64_t stride, int64_t distance, int64_t count, bool backward) const {
    const auto lines = fft::complex_lines(at, stride, distance);
    // A team of one can sit inside a larger region, and takes any place.
    const int64_t place = platform::thread_number() % threads_;
    // Transforms in place and unscaled. The work memory is picked by thread number, so threads of
    // one team can share this object.
    plan_->transform(lines, lines, count, backward, R(1), work_.data() + step_ * place);
  }

 private:
  // The order of the members matters: step_ is computed from plan_, and work_ from step_ and
  // threads_.
  std::unique_ptr<fft::LinePlan<R>> plan_;
  int64_t step_, threads_;
  WorkArray<char> work_;
};

template <class R>
constexpr int32_t precision = std::is_same_v<R, double> ? OZR_FFT_DOUBLE : OZR_FFT_SINGLE;

// The whole line on this process.
template <class R>
bool transform_alone(int64_t n, std::complex<R>* x, bool backward) {
  // False if the plan couldn't be made or the transform failed; the callers report both as lack of
  // memory.
  const fft::KeptTransform line({.precision = precision<R>, .length = n});
  return line && (backward ? line.backward(x) : line.forward(x));
}

// The sizes, plans and communicator of one transform; the callbacks get it as plan, table or
// communicator. For n = 4096 on 2 processes, d1 = 2 * 8 = 16, d2 = 16 and d3 = 16. d2 divides n /
// d1 / processes, which leaves a factor of the processes in d3.
template <class R>
struct Transform {
  using T = std::complex<R>;

  // n is a multiple of the square of the processes, so that d1 and d3 can be multiples of them.
  Transform(int64_t n, bool backward, const cluster::Comm& comm)
      : comm(comm),
        processes(comm.size()),
        backward(backward),
        d1(processes * largest_divisor(n / processes / processes, std::cbrt(n) / processes)),
        d2(largest_divisor(n / d1 / processes, std::sqrt(n / d1))),
        d3(n / d1 / d2),
        along1(d1),
        along2(d2) {
    // The lines along d3 lie across the whole buffer: the threaded transforms know how to walk them.
    const int64_t ld = plane();
    // Neighbours on a line are a whole plane with its gap apart. The batch counts the plane
    // without the gap: in the example, 128 lines with a stride of 132 in double precision.
    ozr_fft_create(&along3, OZR_FFT_COMPLEX, precision<R>, 1, &d3);
    ozr_fft_set_strides(along3, &ld, &ld);
    ozr_fft_set_batch(along3, d1 / processes * d2, 1, 1);
    ready = along1 && along2 && ozr_fft_commit(along3) == OZR_FFT_SUCCESS;
  }
  ~Transform() { ozr_fft_free(along3); }
  Transform(const Transform&) = delete;

  // Bytes between planes, so that long ones don't all begin in the same set of the cache.
  int32_t gap() const { return d1 / processes * d2 < 64 ? 0 : 64; }
  int64_t plane() const { return d1 / processes * d2 + gap() / static_cast<int64_t>(sizeof(T)); }
  std::complex<double> root(int64_t k, int64_t n) const {
    const auto w = fft::unit_root<double>(k, n);
    return backward ? std::conj(w) : w;
  }

  // A reference, so the communicator must outlive this object.
  const cluster::Comm& comm;
  int64_t processes;
  bool backward;
  int64_t d1, d2, d3;
  Lines<R> along1, along2;
  ozr_fft* along3 = nullptr;
  // Set by the constructor and again by along_third; agree reads it.
  bool ready;
};

// The last argument is the Transform, which transform() puts in the place of the communicator. The
// count is in real numbers, two for each complex element.
template <class R>
void exchange(const void* from, int32_t count, int32_t, void* to, int32_t, int32_t, void* transform) {
  static_cast<Transform<R>*>(transform)->comm.all_to_all(static_cast<const R*>(from), static_cast<R*>(to), count);
}

// Adds failures that the threaded library can't see, since a ClusterTransform returns nothing.
template <class R>
int32_t agree(int32_t failed, void* transform) {
  const auto& t = *static_cast<Transform<R>*>(transform);
  return t.comm.agree(failed || !t.ready);
}

template <class R, auto compute>
void along_third(void* transform, void* data) {
  auto& t = *static_cast<Transform<R>*>(transform);
  t.ready = compute(t.along3, data, data) == OZR_FFT_SUCCESS;
}

// Chunk i goes to process i % processes as its row i / processes: with 2 processes, chunk 5 is row
// 2 of process 1. After each d2 rows a plane is full and the gap is skipped.
void stage1(void* to, const void* from, int64_t chunks, int64_t process_bytes, int64_t chunk_bytes, int32_t processes,
            int32_t d2, int32_t data_offset) {
  for (int64_t i = 0; i < chunks; ++i) {
    const int64_t row = i / processes, process = i % processes;
    std::memcpy(static_cast<char*>(to) + process * process_bytes + row * chunk_bytes + row / d2 * data_offset,
                static_cast<const char*>(from) + i * chunk_bytes, chunk_bytes);
  }
}

// `planes` already points at plane `first`, so the address uses k3 - first, but the twiddle factor
// needs k3 itself.
template <class R>
void stage2(void* table, ClusterTransform, void* planes, void*, void*, void*, int64_t first, int64_t count, int64_t q1,
            int64_t ld, int64_t d2, int64_t) {
  const auto& t = *static_cast<const Transform<R>*>(table);
  for (int64_t k3 = first; k3 < first + count; ++k3) {
    auto* plane = static_cast<std::complex<R>*>(planes) + (k3 - first) * ld;
    // Row 0 is left out because its factor is 1. For i2 = 3, k3 = 5 and d2 = d3 = 16 the factor is
    // root(15, 256), computed in double precision and rounded once to R.
    for (int64_t i2 = 1; i2 < d2; ++i2) {
      const std::complex<R> factor(t.root(i2 * k3, d2 * t.d3));
      for (int64_t i1 = 0; i1 < q1; ++i1) plane[i2 * q1 + i1] *= factor;
    }
    t.along2.transform(plane, q1, 1, q1, t.backward);
  }
}

// So many powers of a root of unity in order. Products of two exact ones, or each would add its rounding to the last.
template <class R>
class Powers {
 public:
  // Fills near_ by doubling: the first power gives entry 1, the second gives 2 and 3, the fourth
  // gives 4 to 7. The last doubling starts at 16 at most, so it ends within the 32 entries.
  Powers(const Transform<R>& t, int64_t k, int64_t n, int64_t count) : t_(t), k_(k), n_(n) {
    near_[0] = 1;
    for (int known = 1; known < std::min<int64_t>(block, count); known *= 2) {
      const std::complex<double> further = t.root(k * known % n, n);
      for (int i = 0; i < known; ++i) near_[known + i] = near_[i] * further;
    }
  }
  // Call 70, counted from 0, returns power 64, computed afresh at call 64, times near_[6]. The
  // position advances with each call, so elements must be asked for in order.
  std::complex<double> next() {
    if (next_ % block == 0) far_ = t_.root(k_ * next_ % n_, n_);
    return far_ * near_[next_++ % block];
  }

 private:
  static constexpr int block = 32;
  const Transform<R>& t_;
  const int64_t k_, n_;
  std::complex<double> near_[block], far_;
  int64_t next_ = 0;
};

template <class R>
void stage3(void* table, ClusterTransform, void* result, const void* data, void* scratch, int64_t first, int64_t count,
            int64_t q1, int64_t ld, int64_t d2, int64_t q3, int64_t processes) {
  const auto& t = *static_cast<const Transform<R>*>(table);
  auto* line = static_cast<std::complex<R>*>(scratch);
  for (int64_t k3 = first; k3 < first + count; ++k3)
    for (int64_t k2 = 0; k2 < d2; ++k2) {
      const int64_t row = k3 * ld + k2 * q1;
      // k3 counts from this process's first plane, so rank * q3 makes it global. For rank 1, q3 =
      // 8, k3 = 2, k2 = 3 and d3 = 16 the exponent is 58 for each step of i1.
      Powers<R> factors(t, t.comm.rank() * q3 + k3 + t.d3 * k2, t.d1 * d2 * t.d3, t.d1);
      for (int64_t p = 0; p < processes; ++p) {
        // The line lies in one piece per process, q3 planes apart. The scratch memory has to hold
        // d1 elements to join them, and the result goes back in the same layout.
        const auto* chunk = static_cast<const std::complex<R>*>(data) + p * q3 * ld + row;
        for (int64_t i = 0; i < q1; ++i) line[p * q1 + i] = chunk[i] * std::complex<R>(factors.next());
      }
      t.along1.transform(line, 1, t.d1, 1, t.backward);
      for (int64_t p = 0; p < processes; ++p)
        std::copy_n(line + p * q1, q1, static_cast<std::complex<R>*>(result) + p * q3 * ld + row);
    }
}

// For lengths that the processes can't share evenly: rank 0 gathers the line, d3 long, and transforms it alone.
template <class R>
int32_t on_one_rank(cfft_descriptor* descriptor, void* data, void* result, int64_t direction) {
  using T = std::complex<R>;
  OZR_ROAD("cluster_fft.one_rank");
  const cluster::Comm& comm = *static_cast<cluster::Comm*>(descriptor->cluster->communicator);
  // transform() describes this case with d1 = d2 = 1, so d3 is the whole length.
  const int64_t n = descriptor->d3, mine = descriptor->cluster->local_count;
  const WorkArray<T> line(comm.root() ? n : 0);
  const WorkArray<int64_t> counts(comm.size()), starts(comm.size());
  if (!comm.agree_on_success(line && counts && starts)) return OZR_CFFT_NO_MEMORY;
  for (int r = 0; r < comm.size(); ++r) {
    // The same cuts gave each process its local count in transform(); gather and scatter rely on
    // both being equal.
    const Range piece = even_cuts(n, comm.size(), r);
    starts[r] = piece.first;
    counts[r] = piece.count;
  }
  comm.gather(static_cast<T*>(data), mine, line.data(), counts.data(), starts.data());
  // The other ranks vote yes and learn here whether rank 0 succeeded, before they wait for the
  // scatter.
  if (!comm.agree_on_success(!comm.root() || transform_alone(n, line.data(), direction != 1)))
    return OZR_CFFT_NO_MEMORY;
  // data and result may be the same array, as they are when transform() calls, because the gather
  // is done by now.
  comm.scatter(line.data(), counts.data(), starts.data(), static_cast<T*>(result), mine);
  return 0;
}

template <class R>
int32_t transform(const char* routine, int64_t n, std::complex<R>* x, int32_t direction, const int32_t* callers,
                  int32_t (*nine_steps)(cfft_descriptor*, void*, void*, int64_t)) {
  const core::CallReport report(routine);
  const std::optional<cluster::Comm> given = cluster::Comm::of_caller(callers);
  if (!given) return OZR_CFFT_NO_MPI;
  if (n < 1) return 0;
  // One process needs neither a duplicate nor an exchange.
  if (given->size() == 1) return transform_alone(n, x, direction != 1) ? OZR_CFFT_SUCCESS : OZR_CFFT_NO_MEMORY;
  cluster::OwnedComm comm = given->duplicate();  // the caller may wait for messages on his
  static constexpr cfft_methods methods = {exchange<R>,
                                           on_one_rank<R>,
                                           stage1,
                                           stage2<R>,
                                           stage3<R>,
                                           along_third<R, ozr_fft_forward>,
                                           along_third<R, ozr_fft_backward>,
                                           agree<R>};
  const int32_t processes = comm.size();
  const int64_t mine = even_cuts(n, processes, comm.rank()).count;
  // Tests for a multiple of processes squared without forming the square. With 4 processes, 32
  // passes, while 24 leaves 6, which 4 doesn't divide.
  if (n % processes != 0 || n / processes % processes != 0) {
    // Here the communicator is a plain Comm, as on_one_rank casts it back to that type; the cast
    // to Comm* has to come before the conversion to void*.
    cfft_cluster_info cluster{processes, static_cast<cluster::Comm*>(&comm), precision<R>, nullptr, nullptr, nullptr,
                              mine};
    cfft_descriptor descriptor{nullptr, 0, nullptr, nullptr, 1, 1, n, &methods, &cluster};
    return nine_steps(&descriptor, x, x, direction);
  }

  Transform<R> t(n, direction != 1, comm);
  const int64_t local = t.plane() * t.d3;
  // local follows from n and the number of processes, so all ranks leave here together and need no
  // agreement.
  if (2 * local > INT32_MAX) return OZR_CFFT_NO_MEMORY;  // exchanges count in 32 bits
  const WorkArray<std::complex<R>> work(local), buffer(local);
  if (!comm.agree_on_success(t.ready && work && buffer)) return OZR_CFFT_NO_MEMORY;
  cfft_cluster_info cluster{processes, &t, precision<R>, buffer.data(), &t, &t, local};
  cfft_descriptor descriptor{&t, t.gap(), nullptr, nullptr, t.d1, t.d2, t.d3, &methods, &cluster};
  if (const int32_t status = nine_steps(&descriptor, x, work.data(), direction)) return status;
  // work holds room for the gaps as well, 2112 elements in the example, but x has just the 2048 of
  // this process.
  std::copy_n(work.data(), mine, x);
  return 0;
}

}  // namespace

// x is this process's share, replaced by the result. Direction 1 is forward, and other values are
// backward.
extern "C" int32_t ozr_cfft_ztransform(int64_t n, cdouble* x, int32_t direction, const int32_t* comm) {
  return transform("ozr_cfft_ztransform", n, x, direction, comm, ozr_cfft_compute_1d_c2c_9step_double);
}
extern "C" int32_t ozr_cfft_ctransform(int64_t n, cfloat* x, int32_t direction, const int32_t* comm) {
  return transform("ozr_cfft_ctransform", n, x, direction, comm, ozr_cfft_compute_1d_c2c_9step_single);
}
