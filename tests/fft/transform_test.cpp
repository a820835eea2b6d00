// Transforms of every kind against the definition, through the public functions.
#include "problem.h"
#include "support/rounding.h"
#include "support/run.h"
#include "support/widths.h"

namespace ozr::test {
namespace {

// Runs a table of shapes through the public functions and compares both directions with the naive
// reference of problem.h. For each shape and precision a Problem is built once; a fresh descriptor
// is then committed for each vector width and thread count, and with four threads the road named
// in the table must have been taken. Further tests do without Problem: one measures accuracy
// against roots of unity in long double, the others set up layouts that a Shape cannot express,
// such as overlapping windows, or lines that run backwards in place.
struct Case {
  Shape shape;
  const char* road = nullptr;  // taken with four threads

  // Call this only where road is set, since comparing a null pointer with a string would read
  // through it; the one caller tests c.road first.
  bool needs_avx2() const { return road == std::string("fft.small_grids") || road == std::string("fft.short_reals"); }
};

constexpr auto C = OZR_FFT_COMPLEX, R = OZR_FFT_REAL, P = OZR_FFT_PACKED;
constexpr auto dense = Layout::dense, gaps = Layout::gaps, interleaved = Layout::interleaved,
               last_first = Layout::last_first;

// Shape and road by position: {{R, {101}, 27, true, gaps}, "fft.real.batch"} is 27 real lines of
// 101 points, out of place with gaps, which four threads must share out on that road. What is left
// out takes the defaults of Shape: one transform, in place, dense, ends first. The reference costs
// the number of points times the sum of the lengths, about 67 million products for {8192}, and is
// worked out for both precisions, so long lengths make the suite slow.
const Case cases[] = {
    {{C, {1}}},
    {{C, {13}}},
    {{C, {360}, 1, true, gaps}},
    {{C, {8}}},
    {{C, {16}}},
    {{C, {16}, 9}},
    {{C, {32}, 3, true}},
    {{C, {64}}},
    {{C, {128}}},
    {{C, {256}, 1, true}},
    {{C, {6}}},  // butterflies of two factors
    {{C, {9}, 11}},
    {{C, {12}, 11, true, interleaved}},
    {{C, {14}, 1, true}},
    {{C, {15}, 9}},
    {{C, {24}, 11}},
    {{C, {27}, 9, true, interleaved}},
    {{C, {70}, 2}},  // small matrices in registers
    {{C, {54}}},
    {{C, {143}}},
    {{C, {252}}},  // the largest
    {{C, {270}}},  // beyond them
    {{C, {180}, 1, true}},
    {{C, {130}, 1, true}},
    {{C, {16 * 21}, 3, true}},  // contiguous lines fold, here with a last square that overlaps
    {{C, {160, 35}}},
    {{C, {997}}},  // prime
    {{C, {31}}},   // primes that go by sums, alone and in groups
    {{C, {58}, 3, true}},
    {{C, {67}, 21, true, gaps}},
    {{C, {2 * 127}, 18, true, interleaved}},
    {{C, {340}}},
    {{C, {220}, 2, true}},
    {{C, {8192}}, "fft.four_step"},
    {{C, {9000}, 1, true}, "fft.four_step"},
    {{C, {2205}}, "fft.four_step"},  // odd: rows and columns are left over at every width
    {{C, {2205}, 1, true}, "fft.four_step"},
    {{C, {2 * 1511}}, "fft.line_by_team"},  // long, with a large prime factor
    {{C, {2053}, 1, true}, "fft.line_by_team"},
    {{C, {100}, 30}, "fft.complex.batch"},
    {{C, {77}, 30, true, interleaved}, "fft.complex.batch"},
    {{C, {8, 9}}},
    {{C, {10, 16}, 3, true}},  // rows and columns that stay in registers
    {{C, {60, 44}}, "fft.complex.inside_2d"},
    {{C, {512, 16}}, "fft.complex.inside_2d"},  // columns that share one place in the cache
    {{C, {39, 60}, 1, true, gaps}, "fft.complex.inside_2d"},
    {{C, {21, 1100}}, "fft.complex.inside_2d"},  // long columns side by side
    {{C, {21, 1031}, 1, true}, "fft.complex.inside_2d"},
    {{C, {2, 4096}}, "fft.long_columns"},
    {{C, {19, 1}, 120}, "fft.complex.batch"},
    {{C, {256, 256}, 2}, "fft.complex.inside_2d"},
    {{C, {16, 14, 12}}, "fft.complex.inside_nd"},
    {{C, {10, 8, 6, 6}, 1, true}, "fft.complex.inside_nd"},
    {{C, {5, 4, 3, 6}, 9, true, interleaved}, "fft.complex.batch"},
    {{C, {4, 3, 4, 5, 1, 4, 3}}, "fft.complex.inside_nd"},
    {{C, {96, 90}, 9, false, interleaved}, "fft.complex.interleaved"},
    {{C, {20, 18}, 3, true, interleaved}},    // channels of a picture
    {{C, {45, 60}, 5, true, interleaved}},    // enough of them to copy lines together
    {{C, {128, 40}, 4, false, interleaved}},  // and with a row a page
    {{C, {3, 50, 61}}},                       // and with a row left over
    {{C, {200}, 2, true, interleaved}},
    {{C, {1, 50}, 9, true, interleaved}},
    {{C, {33, 2, 24}}},
    {{C, {4, 6}, 37}, "fft.small_grids"},  // lanes left over
    {{C, {3, 5, 17}, 40, true, interleaved}, "fft.small_grids"},
    {{C, {2, 9}, 70, true, gaps}, "fft.small_grids"},
    {{C, {30, 18}, 64}, "fft.small_grids"},  // lines of several stages
    {{R, {1}}},
    {{R, {8}}},
    {{R, {5}}},
    {{R, {6}, 1, true}},
    {{R, {45}}},
    {{R, {37}}},
    {{R, {60}}},
    {{R, {100}, 1, true}},
    {{R, {150}, 1, true}},
    {{R, {32 * 33}, 3}},  // long enough to go one by one
    {{R, {101}, 27, true, gaps}, "fft.real.batch"},
    {{R, {18}, 40, false, interleaved}},
    {{R, {1000}, 2, true, interleaved}},  // few with gaps, which are copied
    {{R, {2200}}, "fft.line_by_team"},
    {{R, {2056}, 1, true}, "fft.line_by_team"},
    {{R, {2079}, 1, true}, "fft.line_by_team"},  // odd
    {{R, {2 * 1511}}, "fft.line_by_team"},
    {{R, {1, 1}, 1, true}},
    {{R, {3, 5}}},             // tiny and alone
    {{R, {25, 17}, 1, true}},  // odd rows go in pairs
    {{R, {48, 50}}, "fft.real.forward_2d"},
    {{R, {75, 33}, 1, true}, "fft.real.backward_2d"},
    {{R, {56, 39}, 1, true, gaps}, "fft.real.backward_2d"},
    {{R, {3, 4100}, 1, true}, "fft.long_columns"},
    {{R, {6, 1000}}, "fft.long_columns"},
    {{R, {2, 8}, 130}, "fft.real.batch"},
    {{R, {1, 2100}, 1, true}, "fft.real.backward_2d"},
    {{R, {256, 200}, 5}, "fft.real.forward_2d"},  // the fifth is shared out inside
    {{R, {16, 15, 12}}, "fft.real.forward_nd"},
    {{R, {19, 14, 12}, 1, true}, "fft.real.backward_nd"},
    {{R, {10, 8, 6, 6}, 1, true, gaps}, "fft.real.backward_nd"},
    {{R, {8, 9, 6, 5}}, "fft.real.backward_nd"},
    {{R, {4, 3, 4, 5, 1, 4, 3}, 1, true}, "fft.real.backward_nd"},
    {{R, {12, 5, 20}, 1, false, last_first}},
    {{R, {13, 7, 24}, 1, true, last_first}, "fft.real.backward_nd"},
    {{R, {8, 8}, 70}, "fft.small_grids"},
    {{R, {5, 17}, 75, true}, "fft.small_grids"},  // odd rows, too
    {{R, {37, 21}, 37}, "fft.small_grids"},
    {{R, {30, 18}, 37}, "fft.small_grids"},  // rows that would crowd a cache
    {{R, {1, 3}, 130, true}, "fft.small_grids"},
    {{R, {1025, 2}, 64, true}, "fft.small_grids"},  // long rows
    {{R, {21}, 130}, "fft.small_grids"},
    {{R, {7}, 130}, "fft.short_reals"},
    {{R, {12}, 37, true}, "fft.short_reals"},
    {{R, {16}, 130, true}, "fft.short_reals"},
    {{R, {3}, 37, true}, "fft.short_reals"},
    {{R, {5}, 37, true, interleaved}, "fft.short_reals"},
    {{R, {9}, 37, true, interleaved}, "fft.short_reals"},
    {{R, {21}, 37, true, interleaved}, "fft.small_grids"},
    {{R, {4, 3, 20}, 68, true, gaps}, "fft.small_grids"},
    {{R, {18, 3}, 70, true, interleaved}, "fft.small_grids"},
    {{R, {63, 100}, 3, true, interleaved}},
    {{R, {190, 90}, 9, true, interleaved}, "fft.real.forward_interleaved"},
    {{R, {12, 10, 11}, 5, true, interleaved}, "fft.real.backward_interleaved"},
    {{P, {50}, 1, true, dense, OZR_FFT_PACK_IN_ORDER}},
    {{P, {51}, 60, false, dense, OZR_FFT_PACK_COMPLEX}, "fft.packed.batch"},
    {{P, {1024}, 2, false, dense, OZR_FFT_PACK_IN_ORDER}},
    {{P, {90}, 3, false, interleaved, OZR_FFT_PACK_IN_ORDER}},
    {{P, {2100}, 1, true}, "fft.line_by_team"},
    {{P, {2100}, 1, true, dense, OZR_FFT_PACK_IN_ORDER}, "fft.line_by_team"},
    {{P, {2115}}, "fft.line_by_team"},
    {{P, {1, 1}}},
    {{P, {1, 1}, 1, true, gaps, OZR_FFT_PACK_COMPLEX}},
    {{P, {48, 50}, 1, false, dense, OZR_FFT_PACK_COMPLEX}, "fft.packed.inside_2d"},
    {{P, {54, 45}, 1, true, dense, OZR_FFT_PACK_COMPLEX}, "fft.packed.inside_2d"},
    {{P, {63, 40}, 1, true, gaps, OZR_FFT_PACK_COMPLEX}, "fft.packed.inside_2d"},
    {{P, {60, 39}, 1, false, dense, OZR_FFT_PACK_IN_ORDER}, "fft.packed.inside_2d"},
    {{P, {65, 40}, 1, true, gaps, OZR_FFT_PACK_IN_ORDER}, "fft.packed.inside_2d"},
    {{P, {60, 50}}, "fft.packed.inside_2d"},
    {{P, {55, 42}, 1, true}, "fft.packed.inside_2d"},
    {{P, {2100, 1}, 1, true}, "fft.packed.inside_2d"},
    {{P, {1, 2100}}, "fft.packed.inside_2d"},
    {{P, {2100, 1}, 1, true, gaps, OZR_FFT_PACK_COMPLEX}, "fft.packed.inside_2d"},
    {{P, {74, 1}, 3, false, interleaved, OZR_FFT_PACK_COMPLEX}},
    {{P, {12, 5, 20}, 3, true, last_first}, "fft.packed.batch"},
    {{P, {6, 5, 4}, 20, true, dense, OZR_FFT_PACK_COMPLEX}, "fft.packed.batch"},
    {{P, {20, 18, 3}, 3, true, interleaved}},
    {{P, {64, 90}, 5, true, interleaved}, "fft.packed.batch"},
    {{P, {61, 80}, 4, false, interleaved, OZR_FFT_PACK_IN_ORDER}, "fft.packed.batch"},
    {{P, {8, 6}, 37}, "fft.small_grids"},
    {{P, {22, 21}, 35}, "fft.small_grids"},
    {{P, {5, 4, 6}, 70, true, gaps, OZR_FFT_PACK_IN_ORDER}, "fft.small_grids"},
    {{P, {16, 15, 12}, 1, false, dense, OZR_FFT_PACK_IN_ORDER}},  // one dimension after the other, by the caller
};

// Identifies a failing case in the trace, because the loops run the whole table within one test.
std::string name(const Shape& s, int threads) {
  std::string text = "kind " + std::to_string(s.kind) + ", lengths";
  for (int64_t n : s.lengths) text += " " + std::to_string(n);
  return text + ", count " + std::to_string(s.count) + (s.out_of_place ? ", out of place" : ", in place") +
         ", layout " + std::to_string(int(s.layout)) + ", packing " + std::to_string(s.packing) + ", threads " +
         std::to_string(threads);
}

template <class T>
struct Fft : testing::Test {};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(Fft, Precisions);

TYPED_TEST(Fft, BothDirectionsFollowTheDefinition) {
  // Held for the whole test so that short cases use their threads, too.
  const AllThreads all;
  for (const Case& c : cases) {
    // Built outside check, since the naive reference is slow and serves each width and thread
    // count.
    const Problem<TypeParam> problem(c.shape);
    const auto check = [&](int threads) {
      SCOPED_TRACE(name(c.shape, threads));
      const Threads use(threads);
      // Counts the runs of the named road while it exists; for a case without one the count is not
      // read.
      const Road road(c.road ? c.road : "none");
      // Committed after the threads are set and anew for each check, as the commit chooses a
      // method by their number.
      ozr_fft* fft = problem.committed();
      ASSERT_NE(fft, nullptr);
      EXPECT_LT(problem.error(fft, false), tolerance<TypeParam>(6));
      EXPECT_LT(problem.error(fft, true), tolerance<TypeParam>(6));
      // Two roads need vectors of more than 16 bytes and are not demanded on narrower ones, where
      // the results must still be right. Other thread counts are free to go another way.
      if (threads == 4 && c.road && (vector_bytes() > 16 || !c.needs_avx2())) {
        EXPECT_GT(road.runs(), 0) << c.road;
      }
      ozr_fft_free(fft);
    };
    // One thread and four at each width; two and seven only at the width in force outside this
    // loop.
    for_each_width([&] { check(1), check(4); });
    check(2), check(7);
  }
}

// A single 1 has the roots of unity as its spectrum, however the program rounds while it prepares the transform.
TEST(FftAccuracy, RootsOfUnityKeepTheirDigits) {
  for (const auto& [n, mode] : {std::pair<int64_t, int>{10, FE_TONEAREST},
                                {100, FE_TONEAREST},
                                {1013, FE_TONEAREST},
                                {100, FE_DOWNWARD},
                                {1000, FE_UPWARD}}) {
    std::vector<cdouble> x(n);
    // A 1 at place 1 makes the sum for k a single term, exp(-2 pi i k / n), so no other value's
    // rounding hides an error in the roots.
    x[1] = 1;
    ozr_fft* fft = nullptr;
    ozr_fft_create(&fft, OZR_FFT_COMPLEX, OZR_FFT_DOUBLE, 1, &n);
    {
      // Covers the commit alone: the roots have to come out right under the program's rounding,
      // while the transform and the reference run after the mode is restored.
      const Rounding program(mode);
      ozr_fft_commit(fft);
    }
    ASSERT_EQ(ozr_fft_forward(fft, x.data(), x.data()), OZR_FFT_SUCCESS);
    ozr_fft_free(fft);
    long double squares = 0;
    for (int64_t k = 0; k < n; ++k)
      squares += std::norm(std::complex<long double>(x[k]) - std::polar(1.0L, -2 * M_PIl * k / n));
    // The root of the mean square, so the bound is for a typical value and does not grow with n.
    EXPECT_LT(std::sqrt(squares / n), n == 1013 ? 5e-16 : 1.2e-16) << n;  // a prime length is a convolution
  }
}

// Half spectra of odd columns fill one row less than there is room for.
TEST(FftLayouts, PackedColumnsEndWithTheirSpectrum) {
  const AllThreads all;
  const Threads use(4);
  // Rows of 10 numbers hold 8 points and two more for the spectrum. The arrays have 7 rows for
  // columns of 5, of which the complex packing fills 6: two for index 0 and two for each of the
  // indices 1 and 2.
  constexpr int64_t n[] = {8, 5}, row = n[0] + 2;
  const std::vector<double> data(row * (n[1] + 2), 1);
  std::vector<double> spectrum(data.size(), 7);
  ozr_fft* fft = nullptr;
  ozr_fft_create(&fft, OZR_FFT_PACKED, OZR_FFT_DOUBLE, 2, n);
  ozr_fft_set_out_of_place(fft, 1);
  ozr_fft_set_packing(fft, OZR_FFT_PACK_COMPLEX);
  const int64_t strides[] = {1, row};
  ozr_fft_set_strides(fft, strides, strides);
  ASSERT_EQ(ozr_fft_commit(fft), OZR_FFT_SUCCESS);
  ASSERT_EQ(ozr_fft_forward(fft, data.data(), spectrum.data()), OZR_FFT_SUCCESS);
  ozr_fft_free(fft);
  // Index 0 is the plain sum of 8 * 5 ones, and small integers add up without rounding.
  EXPECT_EQ(spectrum[0], 40);
  // The last row, the seventh, must keep its filling of 7.
  EXPECT_EQ(std::vector<double>(spectrum.end() - row, spectrum.end()), std::vector<double>(row, 7));
}

// Data may overlap where they are only read, as the windows of a signal do.
TEST(FftLayouts, WindowsShareTheirSignal) {
  constexpr int64_t n = 20, most = 5, values = n / 2 + 1;
  // 24 samples: the fifth window starts at 4 and ends at 23, the last of them.
  const auto signal = random_vector<double>(n + most - 1, 1);
  const auto spectra = [&](const double* from, int64_t windows) {
    std::vector<cdouble> result(windows * values);
    ozr_fft* fft = nullptr;
    ozr_fft_create(&fft, OZR_FFT_REAL, OZR_FFT_DOUBLE, 1, &n);
    ozr_fft_set_out_of_place(fft, 1);
    // Windows start one sample apart in the data, while each spectrum gets 11 places of its own;
    // only out of place can the inputs overlap like this.
    ozr_fft_set_batch(fft, windows, 1, values);
    EXPECT_EQ(ozr_fft_commit(fft), OZR_FFT_SUCCESS);
    EXPECT_EQ(ozr_fft_forward(fft, from, result.data()), OZR_FFT_SUCCESS);
    ozr_fft_free(fft);
    return result;
  };
  for_each_width([&] {
    for (int64_t windows : {3, 5}) {
      std::vector<cdouble> expected;
      for (int64_t w = 0; w < windows; ++w)
        for (const cdouble& value : spectra(signal.data() + w, 1)) expected.push_back(value);
      EXPECT_LT(difference(spectra(signal.data(), windows), expected), 1e-14) << windows;
    }
  });
}

// Real lines whose spectra would overwrite others that are still to come.
TEST(FftLayouts, RealLinesMoveInPlace) {
  constexpr int64_t n = 8, lines = 20, size = 500;
  const struct {
    int64_t start, data_stride, spectrum_stride, data_distance, spectrum_distance;
  } cases[] = {{0, 2 * lines + 10, lines, 2, 1},  // side by side, closer together in the spectrum
               {8, -1, 1, 10, 5}};                // data before the start of their line, the spectrum behind it
  const AllThreads all;
  for (const auto& c : cases)
    for (int threads : {1, 4}) {
      const Threads use(threads);
      std::vector<double> data(size), results[2];
      const auto place = [&](int64_t j, int64_t l) { return c.start + j * c.data_stride + l * c.data_distance; };
      for (int64_t j = 0; j < n; ++j)
        for (int64_t l = 0; l < lines; ++l) data[place(j, l)] = std::sin(3 * j + l * l);
      // The same lines in place and then into a second array, where nothing can be overwritten;
      // the two spectra are compared after the loop.
      for (int apart : {0, 1}) {
        ozr_fft* fft = nullptr;
        ozr_fft_create(&fft, OZR_FFT_REAL, OZR_FFT_DOUBLE, 1, &n);
        ozr_fft_set_batch(fft, lines, c.data_distance, c.spectrum_distance);
        ozr_fft_set_strides(fft, &c.data_stride, &c.spectrum_stride);
        ozr_fft_set_out_of_place(fft, apart);
        ASSERT_EQ(ozr_fft_commit(fft), OZR_FFT_SUCCESS);
        std::vector<double> x = data, y(size);
        double *const from = x.data() + c.start, *const spectrum = apart ? y.data() + c.start : from;
        ASSERT_EQ(ozr_fft_forward(fft, from, spectrum), OZR_FFT_SUCCESS);
        // Copied before the way back, which overwrites the spectrum in place. In both cases the 20
        // lines of 5 complex values fill 200 numbers without gaps.
        results[apart].assign(spectrum, spectrum + 2 * (n / 2 + 1) * lines);
        ASSERT_EQ(ozr_fft_backward(fft, spectrum, from), OZR_FFT_SUCCESS);
        // No scale was set, so forward and backward together multiply by n = 8.
        for (int64_t j = 0; j < n; ++j)
          for (int64_t l = 0; l < lines; ++l) EXPECT_NEAR(x[place(j, l)], n * data[place(j, l)], 1e-13);
        ozr_fft_free(fft);
      }
      EXPECT_LT(difference(results[0], results[1]), 1e-14) << c.start << " " << threads;
    }
}

}  // namespace
}  // namespace ozr::test
