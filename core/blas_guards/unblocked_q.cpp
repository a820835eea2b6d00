// Q applied to a matrix, one reflector after the other. The published routines write a one into each stored reflector
// meanwhile, and conjugate rows of them, though other threads may be using the same Q.
#include <algorithm>
#include <cstddef>

#include "common/letters.h"
#include "core/blas/complex_lanes.h"
#include "core/blas/folded.h"
#include "core/common/row_strides.h"
#include "ozr/blas.h"

namespace {

using namespace ozr;

// An H = I - tau*v*v^H. The one in v isn't stored.
template <class T>
struct StoredReflector {
  int64_t length;  // of v without its one
  const T* v;
  int64_t step;
  bool conjugated;
  T tau;

  T operator[](int64_t i) const { return is_complex<T> && conjugated ? conjugate(v[i * step]) : v[i * step]; }
  bool contiguous() const { return step == 1 && !conjugated; }
  void copy(int64_t from, int64_t count, T* to) const {
    const real_t<T> sign = conjugated ? -1 : 1;
    for (int64_t i = 0; i < count; ++i) {
      to[i] = v[(from + i) * step];
      if constexpr (is_complex<T>) to[i].imag(to[i].imag() * sign);
    }
  }
};

template <class T>
constexpr int64_t longest_copy = 2048 / sizeof(T);
// An array of complex numbers would be filled with zeros first.
template <class T>
class CopyRoom {
 public:
  T* data() { return reinterpret_cast<T*>(memory_); }

 private:
  alignas(widest_vector) std::byte memory_[longest_copy<T> * sizeof(T)];
};

template <class T, int bytes>
struct ReflectorLoops {
  using R = real_t<T>;
  static constexpr int64_t lanes = bytes / sizeof(T), ways = 4;
  static constexpr bool single = bytes == sizeof(R);
  using V = std::conditional_t<single, R, simd::Vector<R, bytes>>;
  using Shorter = ReflectorLoops<T, std::max<int>(bytes / 2, sizeof(T))>;

  static V get(const T* x) {
    if constexpr (single) return *x;
    else return vector_at<bytes>(reinterpret_cast<const R*>(x));
  }
  static void put(T* x, const V& v) {
    if constexpr (single) *x = v;
    else vector_at<bytes>(reinterpret_cast<R*>(x)) = v;
  }
  static V exchanged(const V& v) {
    return simd::shuffle(v, v, [](int l) { return l ^ 1; });
  }
  // The sum of the lanes of `straight` and of the last n < 2*lanes products; for complex numbers the odd lanes of
  // `crossed` count as negative imaginary parts, the even ones as positive.
  static T sum(V straight, V crossed, int64_t n, const T* v, const T* c) {
    if (n >= lanes) {
      add_products(v, c, straight, crossed);
      n -= lanes, v += lanes, c += lanes;
    }
    if constexpr (single) return straight;
    else if constexpr (bytes > sizeof(T)) return Shorter::sum(halved(straight), halved(crossed), n, v, c);
    else return T(straight[0] + straight[1], crossed[0] - crossed[1]);
  }
  static auto halved(const V& v) {
    if constexpr (bytes == 2 * sizeof(R)) return v[0] + v[1];
    else return core::folded<bytes, R>(v);
  }
  static void add_products(const T* v, const T* c, V& straight, V& crossed) {
    const V x = get(c), y = get(v);
    straight += x * y;
    if constexpr (is_complex<T>) crossed += exchanged(x) * y;
  }

  // v^H * c
  static T product(int64_t n, const T* v, const T* c) {
    if constexpr (lanes > 1)
      if (n < lanes) return Shorter::product(n, v, c);
    V straight{}, crossed{};
    int64_t i = 0;
    if (n >= ways * lanes) {
      V more[2][ways] = {};
      for (; i + ways * lanes <= n; i += ways * lanes)
        for (int way = 0; way < ways; ++way)
          add_products(v + i + way * lanes, c + i + way * lanes, more[0][way], more[1][way]);
      straight = (more[0][0] + more[0][1]) + (more[0][2] + more[0][3]);
      crossed = (more[1][0] + more[1][1]) + (more[1][2] + more[1][3]);
    }
    for (; i + lanes <= n; i += lanes) add_products(v + i, c + i, straight, crossed);
    return sum(straight, crossed, n - i, v + i, c + i);
  }
  // c -= v * factor
  static void subtract(int64_t n, const T* v, T factor, T* c) {
    int64_t i = 0;
    for (; i + lanes <= n; i += lanes) {
      const V y = get(v + i);
      V x = get(c + i) - y * std::real(factor);
      if constexpr (is_complex<T>) x -= core::times_i(y, factor.imag());
      put(c + i, x);
    }
    if constexpr (lanes > 1)
      if (i < n) Shorter::subtract(n - i, v + i, factor, c + i);
  }

  // Some rows of C from the right; `one` is the column that meets the one in v, c the others.
  static void from_right(const StoredReflector<T>& h, int64_t rows, T* one, T* c, int64_t ldc) {
    const int64_t done = from_right<ways>(h, rows, one, c, ldc),
                  most = done + from_right<1>(h, rows - done, one + done, c + done, ldc);
    if constexpr (lanes > 1)
      if (most < rows) Shorter::from_right(h, rows - most, one + most, c + most, ldc);
  }
  // So many vectors of rows at a time. Gives the number of rows.
  template <int tall>
  static int64_t from_right(const StoredReflector<T>& h, int64_t rows, T* one, T* c, int64_t ldc) {
    constexpr int wide = ways / tall;
    int64_t r = 0;
    for (; r + tall * lanes <= rows; r += tall * lanes) {
      V real[ways] = {}, imaginary[ways] = {};
      const auto add = [&](int64_t j, int way) __attribute__((always_inline)) {
        const V x = get(c + r + way % tall * lanes + j * ldc);
        real[way] += x * std::real(h[j]);
        if constexpr (is_complex<T>) imaginary[way] += x * h[j].imag();
      };
      int64_t j = 0;
      for (; j + wide <= h.length; j += wide)
        for (int way = 0; way < ways; ++way) add(j + way / tall, way);
      for (; j < h.length; ++j)
        for (int way = 0; way < tall; ++way) add(j, way);
      V crossed[tall];
      for (int t = 0; t < tall; ++t) {
        for (int way = t + tall; way < ways; way += tall) real[t] += real[way], imaginary[t] += imaginary[way];
        T* const x = one + r + t * lanes;
        V w = real[t] + get(x);
        if constexpr (is_complex<T>) {
          w += core::times_i(imaginary[t], R(1));
          w = w * h.tau.real() + core::times_i(w, h.tau.imag());
          crossed[t] = core::times_i(w, R(1));
        } else {
          w *= h.tau;
        }
        put(x, get(x) - w);
        real[t] = w;
      }
      for (j = h.length; j-- > 0;)  // what was read last is still in the cache, even if neighbours drive each other out
        for (int t = 0; t < tall; ++t) {
          T* const place = c + r + t * lanes + j * ldc;
          V x = get(place) - real[t] * std::real(h[j]);
          if constexpr (is_complex<T>) x += crossed[t] * h[j].imag();
          put(place, x);
        }
    }
    return r;
  }

  // Columns of C from the left; `one` is the row that meets the one in v. `sums` has room for a number a column.
  static void from_left(const StoredReflector<T>& h, int64_t columns, T* one, T* c, int64_t ldc, T* sums) {
    if (h.contiguous())
      for (int64_t j = 0; j < columns; ++j) {
        T* const column = c + j * ldc;
        const T factor = h.tau * (one[j * ldc] + product(h.length, h.v, column));
        one[j * ldc] -= factor;
        subtract(h.length, h.v, factor, column);
      }
    else from_left_by_pieces(h, columns, one, c, ldc, sums);
  }
  static void from_left_by_pieces(const StoredReflector<T>& h, int64_t columns, T* one, T* c, int64_t ldc, T* sums) {
    CopyRoom<T> room;
    T* const copy = room.data();
    const auto for_pieces = [&](auto&& body) {
      for (int64_t i = 0, count; i < h.length; i += count) {
        count = std::min(longest_copy<T>, h.length - i);
        h.copy(i, count, copy);
        for (int64_t j = 0; j < columns; ++j) body(count, c + i + j * ldc, sums[j]);
      }
    };
    for (int64_t j = 0; j < columns; ++j) sums[j] = one[j * ldc];
    for_pieces([&](int64_t count, const T* part, T& sum) { sum += product(count, copy, part); });
    for (int64_t j = 0; j < columns; ++j) one[j * ldc] -= sums[j] *= h.tau;
    for_pieces([&](int64_t count, T* part, T factor) { subtract(count, copy, factor, part); });
  }
};

// The reflectors of one Q, in columns or rows of a matrix or in a packed triangle.
template <class T>
struct UnblockedQ {
  int64_t order, k;
  bool backward, rowwise;     // the last reflector ends with the one in the last row of Q; v^H is stored
  const T* first;             // the first v without its one
  int64_t step, next, later;  // to the next element, to the next v, and how much farther to each after that
  const T* tau;

  void apply(bool left, bool adjoint, int64_t others, T* c, int64_t ldc, T* work) const {
    const core::SpreadRows<T> own(left || k < 4 ? 0 : others, order, c, ldc);
    apply_in_place(left, adjoint, others, own.data(), *own.ld(), work);
  }

 private:
  void apply_in_place(bool left, bool adjoint, int64_t others, T* c, int64_t ldc, T* work) const {
    with_vectors<16, 32>([=, q = *this]<int bytes> {
      CopyRoom<T> room;
      const int64_t down = left ? 1 : ldc;
      const bool ascending = (left == adjoint) == (q.backward == q.rowwise);
      for (int64_t done = 0; done < q.k; ++done) {
        const int64_t i = ascending ? done : q.k - 1 - done, one = q.backward ? q.order - q.k + i : i;
        if (q.tau[i] == T(0)) continue;
        StoredReflector<T> h{q.backward ? one : q.order - 1 - one, q.first + i * q.next + i * (i - 1) / 2 * q.later,
                             q.step, q.rowwise, adjoint != q.rowwise ? conjugate(q.tau[i]) : q.tau[i]};
        if (!h.contiguous() && h.length <= longest_copy<T>) {
          h.copy(0, h.length, room.data());
          h.v = room.data(), h.step = 1, h.conjugated = false;
        }
        T *const at_one = c + one * down, *const rest = q.backward ? c : at_one + down;
        if (left) ReflectorLoops<T, bytes>::from_left(h, others, at_one, rest, ldc, work);
        else ReflectorLoops<T, bytes>::from_right(h, others, at_one, rest, ldc);
      }
    });
  }
};

template <class T>
struct ApplyArguments {
  ozr_letter side, trans;
  int64_t m, n;
  T* c;
  int64_t ldc;
  T* work;

  bool left() const { return is(side, 'l'); }
  int64_t order() const { return left() ? m : n; }
  int64_t others() const { return left() ? n : m; }
  bool right() const {
    return (left() || is(side, 'r')) && (is(trans, 'n') || is(trans, is_complex<T> ? 'c' : 't')) &&
           std::min(m, n) >= 0 && ldc >= std::max<int64_t>(m, 1);
  }
  void run(const UnblockedQ<T>& q) const { q.apply(left(), !is(trans, 'n'), others(), c, ldc, work); }
};

// Gives false, and does nothing, if an argument is wrong.
template <bool backward, bool rowwise, class T>
bool apply_full(const ApplyArguments<T>& to, int64_t k, const T* a, int64_t lda, const T* tau) {
  const int64_t order = to.order();
  if (!to.right() || k < 0 || k > order || lda < std::max<int64_t>(rowwise ? k : order, 1)) return false;
  const int64_t step = rowwise ? lda : 1, across = rowwise ? 1 : lda;
  to.run({order, k, backward, rowwise, backward ? a : a + step, step, backward ? across : across + step, 0, tau});
  return true;
}
template <class T>
bool apply_packed(const ApplyArguments<T>& to, ozr_letter uplo, const T* ap, const T* tau) {
  const bool upper = is(uplo, 'u');
  const int64_t order = to.order(), k = order - 1;
  if (!to.right() || !(upper || is(uplo, 'l'))) return false;
  if (k < 1) return true;
  auto below = to;
  if (!upper) below.c += to.left() ? 1 : to.ldc;
  below.run({k, k, upper, false, ap + (upper ? 1 : 2), 1, upper ? 2 : order, upper ? 1 : -1, tau});
  return true;
}

}  // namespace

// The published routines report wrong arguments.
#define EXPORT_FULL(name, T, backward, rowwise)                                                                    \
  extern "C" void __real_##name##_(ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in, const T*, T*, \
                                   ozr_in, T*, int64_t*, size_t, size_t);                                          \
  extern "C" void __wrap_##name##_(ozr_letter side, ozr_letter trans, ozr_in m, ozr_in n, ozr_in k, const T* a,    \
                                   ozr_in lda, const T* tau, T* c, ozr_in ldc, T* work, int64_t* info, size_t,     \
                                   size_t) {                                                                       \
    if (apply_full<backward, rowwise, T>({side, trans, *m, *n, c, *ldc, work}, *k, a, *lda, tau)) *info = 0;       \
    else __real_##name##_(side, trans, m, n, k, a, lda, tau, c, ldc, work, info, 1, 1);                            \
  }
#define EXPORT_PACKED(name, T)                                                                                         \
  extern "C" void __real_##name##_(ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, const T*, T*, ozr_in, \
                                   T*, int64_t*, size_t, size_t, size_t);                                              \
  extern "C" void __wrap_##name##_(ozr_letter side, ozr_letter uplo, ozr_letter trans, ozr_in m, ozr_in n,             \
                                   const T* ap, const T* tau, T* c, ozr_in ldc, T* work, int64_t* info, size_t,        \
                                   size_t, size_t) {                                                                   \
    if (apply_packed<T>({side, trans, *m, *n, c, *ldc, work}, uplo, ap, tau)) *info = 0;                               \
    else __real_##name##_(side, uplo, trans, m, n, ap, tau, c, ldc, work, info, 1, 1, 1);                              \
  }
#define EXPORT(form, packed, T)          \
  EXPORT_FULL(form##2r, T, false, false) \
  EXPORT_FULL(form##2l, T, true, false)  \
  EXPORT_FULL(form##l2, T, false, true)  \
  EXPORT_FULL(form##r2, T, true, true)   \
  EXPORT_PACKED(packed##mtr, T)
#define EXPORT_REAL(p, T) EXPORT(p##orm, p##op, T)
#define EXPORT_COMPLEX(p, T) EXPORT(p##unm, p##up, T)
OZR_FOR_REAL(EXPORT_REAL)
OZR_FOR_COMPLEX(EXPORT_COMPLEX)
