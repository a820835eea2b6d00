// Products with packed operands, and of small elements, beside the ordinary multiply, in turns: the best of all runs
// counts.
//
//   bench_packed [milliseconds a shape] [threads]
#include "bench/support.h"
#include "ozr/gemm.h"
#include "tests/support/matrices.h"

namespace {

// C is m x n, A is m x k and B is k x n.
struct Shape {
  int64_t m, n, k;
};
// Three cubes, then two shapes with a thin side: 4000, 64, 4000 makes B and C narrow, and 64,
// 4000, 4000 makes A and C flat.
const Shape shapes[] = {{256, 256, 256}, {1000, 1000, 1000}, {2000, 2000, 2000}, {4000, 64, 4000}, {64, 4000, 4000}};

// Packs A and B once, outside the timing, then times four ways to add the same product onto c. The
// factor one goes in when packing, which is why gemm_compute takes no factor for the product, only
// the one for C.
template <class T>
void compare_packed(const Shape& s, double budget) {
  using namespace ozr;
  const auto a = test::random_matrix<T>(s.m, s.k, 1), b = test::random_matrix<T>(s.k, s.n, 2);
  auto c = test::random_matrix<T>(s.m, s.n, 3);
  const T one = 1;
  const auto packed = [&](const char* which, const test::Dense<T>& x) {
    // The size is in bytes. The division rounds down and the + 1 makes up for it: 1001 bytes give
    // 125 + 1 = 126 doubles, which is 1008 bytes.
    std::vector<T> to((ozr_blas_dgemm_pack_get_size(which, &s.m, &s.n, &s.k)) / sizeof(T) + 1);
    entry::gemm_pack(which, "N", &s.m, &s.n, &s.k, &one, x.ptr(), &x.ld, to.data());
    return to;
  };
  const auto pa = packed("A", a), pb = packed("B", b);
  // Returns a closure that runs later, so this lambda's own parameters are captured by value; by
  // reference they would dangle. "P" marks an operand that is already packed.
  const auto compute = [&](const char* ta, const T* x, const char* tb, const T* y) {
    return
        [&, ta, x, tb, y] { entry::gemm_compute(ta, tb, &s.m, &s.n, &s.k, x, &a.ld, y, &b.ld, &one, c.ptr(), &c.ld); };
  };
  // The order of this list fixes the meaning of t: 0 plain, 1 A packed, 2 B packed, 3 both. A
  // printed ratio t[0] / t[i] above 1 means that the packed form is faster.
  const auto t = bench::best_in_turns<4>(
      {[&] { entry::gemm("N", "N", &s.m, &s.n, &s.k, &one, a.ptr(), &a.ld, b.ptr(), &b.ld, &one, c.ptr(), &c.ld); },
       compute("P", pa.data(), "N", b.ptr()), compute("N", a.ptr(), "P", pb.data()),
       compute("P", pa.data(), "P", pb.data())},
      budget);
  // A multiplication and an addition for each of the m * n * k steps, in units of 1e9: 1000 cubed
  // gives 2, so 0.02 seconds are 100 Gflop/s.
  const double work = 2e-9 * s.m * s.n * s.k;
  std::printf("%cgemm %5ld %5ld %5ld %8.1f Gflop/s   A packed %5.2f   B packed %5.2f   both %5.2f of its speed\n",
              letter<T>, s.m, s.n, s.k, work / t[0], t[0] / t[1], t[0] / t[2], t[0] / t[3]);
  std::fflush(stdout);
}

// Small elements, as they are and with A packed, beside single precision.
template <class A, class B, class Multiply, class Pack, class Compute>
void compare_small(const char* name, const Shape& s, double budget, Multiply multiply, Pack pack, Compute compute) {
  using namespace ozr;
  const auto x = test::random_matrix<float>(s.m, s.k, 1), y = test::random_matrix<float>(s.k, s.n, 2);
  auto z = test::random_matrix<float>(s.m, s.n, 3);
  const std::vector<A> a(s.m * s.k, 3);
  const std::vector<B> b(s.k * s.n, 5);
  // Raw bytes, because the result is int32_t for the integer products and float for bfloat16, both
  // 4 bytes an element. The callers cast the pointer.
  std::vector<char> c(4 * s.m * s.n);
  std::vector<float> packed(ozr_blas_sgemm_pack_get_size("A", &s.m, &s.n, &s.k) / 4 + 1);
  pack("A", "N", &s.m, &s.n, &s.k, a.data(), &s.m, packed.data());
  const float one = 1;
  // Here t[0] is sgemm on float matrices of the same shape, t[1] the small elements as they are
  // and t[2] with A packed. The Gop/s come from t[1].
  const auto t = bench::best_in_turns<3>(
      {[&] { entry::gemm("N", "N", &s.m, &s.n, &s.k, &one, x.ptr(), &x.ld, y.ptr(), &y.ld, &one, z.ptr(), &z.ld); },
       [&] { multiply(s, a.data(), b.data(), c.data()); }, [&] { compute(s, packed.data(), b.data(), c.data()); }},
      budget);
  std::printf("%-12s %5ld %5ld %5ld %8.1f Gop/s   %5.2f, with A packed %5.2f of sgemm's speed\n", name, s.m, s.n, s.k,
              2e-9 * s.m * s.n * s.k / t[1], t[0] / t[1], t[0] / t[2]);
  std::fflush(stdout);
}

// A and B are the element types and O is the type of the offsets, which need not match B: for
// s8u8s32 B is uint8_t and O is int8_t.
template <class A, class B, class O, class Multiply, class Pack, class Compute>
void compare_integers(const char* name, const Shape& s, double budget, Multiply multiply, Pack pack, Compute compute) {
  // Adapts a routine with the long argument list to the short call that compare_small makes. The
  // pointer a is generic because the same wrapper receives either the plain A array or the float
  // buffer with packed data.
  const auto call = [](auto routine, const char* ta) {
    return [routine, ta](const Shape& s, const auto* a, const B* b, char* c) {
      const float one = 1;
      const O none = 0;
      const int32_t zero = 0;
      routine(ta, "N", "F", &s.m, &s.n, &s.k, &one, reinterpret_cast<const A*>(a), &s.m, &none, b, &s.k, &none, &one,
              reinterpret_cast<int32_t*>(c), &s.m, &zero);
    };
  };
  compare_small<A, B>(name, s, budget, call(multiply, "N"), pack, call(compute, "P"));
}

// The same adapter without offsets, and with a float result.
void compare_bfloat16(const Shape& s, double budget) {
  const auto call = [](auto routine, const char* ta) {
    return [routine, ta](const Shape& s, const auto* a, const ozr_bfloat16* b, char* c) {
      const float one = 1;
      routine(ta, "N", &s.m, &s.n, &s.k, &one, reinterpret_cast<const ozr_bfloat16*>(a), &s.m, b, &s.k, &one,
              reinterpret_cast<float*>(c), &s.m);
    };
  };
  compare_small<ozr_bfloat16, ozr_bfloat16>("bf16bf16f32", s, budget, call(ozr_blas_gemm_bf16bf16f32, "N"),
                                            ozr_blas_gemm_bf16bf16f32_pack,
                                            call(ozr_blas_gemm_bf16bf16f32_compute, "P"));
}

}  // namespace

int main(int argc, char** argv) {
  // The argument is in milliseconds and the budget in seconds: 500 becomes 0.5. Without it a shape
  // gets 1.
  const double budget = argc > 1 ? std::atof(argv[1]) / 1e3 : 1;
  const ozr::bench::Threads threads(argc > 2 ? std::atoi(argv[2]) : ozr::bench::all_cores());
  for (const Shape& s : shapes) compare_packed<float>(s, budget);
  for (const Shape& s : shapes) compare_packed<double>(s, budget);
  for (const Shape& s : shapes) {
    compare_integers<int8_t, uint8_t, int8_t>("s8u8s32", s, budget, ozr_blas_gemm_s8u8s32, ozr_blas_gemm_s8u8s32_pack,
                                              ozr_blas_gemm_s8u8s32_compute);
    compare_integers<int16_t, int16_t, int16_t>("s16s16s32", s, budget, ozr_blas_gemm_s16s16s32,
                                                ozr_blas_gemm_s16s16s32_pack, ozr_blas_gemm_s16s16s32_compute);
    compare_bfloat16(s, budget);
  }
}
