// The loops that other domains run on threads, and the functions of data arrays that use them.
#include <omp.h>

#include <atomic>
#include <mutex>
#include <numeric>

#include "common/team.h"
#include "core/cluster_fft/records.h"
#include "ozr/data.h"
#include "ozr/threaders.h"
#include "support/matrices.h"
#include "support/rounding.h"
#include "support/run.h"
#include "support/widths.h"

namespace ozr::test {
namespace {

// Checks threaded loops by recording which thread ran which index, and checks summaries,
// interpolation and convolution of arrays against references. These are direct sums, values known
// by hand, or the same function's answer under other conditions. Scoped objects set the thread
// count, the rounding mode or a failing allocation for the calls that follow them in their block.
// Many comparisons are exact, because a result must not depend on the team, on spare memory or on
// scaling by a power of two.
struct Call {
  int64_t index, thread, team;
};
using Loop = void (*)(int64_t, int64_t, void*, ozr_loop_body);

// The body has to be a plain function pointer and can't capture, so the log travels through the
// context. Bodies run on several threads at once, hence the lock, and they finish in varying
// order, hence the sort by index.
std::vector<Call> calls_of(Loop loop, int64_t n, int64_t requested) {
  struct Log {
    std::mutex mutex;
    std::vector<Call> calls;
  } log;
  loop(n, requested, &log, [](int64_t index, int64_t thread, int64_t team, void* context) {
    Log& log = *static_cast<Log*>(context);
    const std::lock_guard guard(log.mutex);
    log.calls.push_back({index, thread, team});
  });
  std::sort(log.calls.begin(), log.calls.end(), [](const Call& a, const Call& b) { return a.index < b.index; });
  return log.calls;
}

TEST(Loops, BlocksGoToThreadsInOrder) {
  const Threads use(4);
  // Ten blocks on four threads split as 3, 3, 2, 2: the remainder goes to the first threads, one
  // block each.
  const int64_t thread_of[] = {0, 0, 0, 1, 1, 1, 2, 2, 3, 3};
  for (Loop loop : {ozr_hrq_serv_threader_for, ozr_hrq_serv_threader_for_ordered, ozr_df_serv_threader_for,
                    ozr_df_serv_threader_for_ordered}) {
    // Neither 0 nor a request above the limit changes the team of 4, while the request for 2 below
    // does lower it.
    for (int64_t requested : {0, 9}) {
      const auto calls = calls_of(loop, 10, requested);
      ASSERT_EQ(calls.size(), 10u);
      for (int64_t i = 0; i < 10; ++i) {
        EXPECT_EQ(calls[i].index, i);
        EXPECT_EQ(calls[i].thread, thread_of[i]);
        EXPECT_EQ(calls[i].team, 4);
      }
    }
    EXPECT_EQ(calls_of(loop, 10, 2).back().team, 2);
    EXPECT_TRUE(calls_of(loop, -1, 0).empty());
  }
  // Sections take no separate count, so this adapter drops the first argument to fit the Loop
  // type. Three requested sections give three calls.
  const auto sections = [](int64_t, int64_t requested, void* context, ozr_loop_body body) {
    ozr_hrq_serv_threader_sections(requested, context, body);
  };
  EXPECT_EQ(calls_of(sections, 0, 3).size(), 3u);
  EXPECT_EQ(ozr_df_serv_threader_get_num_threads_limit(), 4);
}

TEST(Loops, OrderedPartsRunInIndexOrder) {
  const Threads use(4);
  std::vector<int64_t> order;
  ozr_df_serv_threader_for_ordered(40, 0, &order, [](int64_t index, int64_t, int64_t, void* context) {
    // Leaves out 1, 4, ..., 37, which is 13 of 40 and explains the 27 below. Later indices must
    // not wait for a turn that is never taken.
    if (index % 3 == 1) return;  // not every index has an ordered part
    // The vector has no lock of its own: the pushes rely on ordered parts running one at a time.
    ozr_df_serv_threader_ordered(context, &index, nullptr, nullptr, [](void* order, void* index, void*, void*) {
      static_cast<std::vector<int64_t>*>(order)->push_back(*static_cast<int64_t*>(index));
    });
  });
  EXPECT_EQ(order.size(), 27u);
  EXPECT_TRUE(std::is_sorted(order.begin(), order.end()));
}

// Every team covers all lines, also a team of one inside somebody else's region.
TEST(Loops, BandsOfATeamCoverAllLines) {
  const auto covered = [] {
    std::atomic<int64_t> lines = 0;
    ozr_conv_do_parallel(
        [](int32_t, int32_t, void* lines) {
          int64_t first, count;
          ozr_cfft_get_thread_band_info(10, &first, &count);
          // A band outside the 10 lines adds nothing, so the total falls short. The band has to
          // follow the innermost team: thread 2 of an outer region that calls with a team of one
          // needs all 10 lines, not the last third.
          if (first >= 0 && first + count <= 10) *static_cast<std::atomic<int64_t>*>(lines) += count;
        },
        &lines);
    return lines.load();
  };
  const Threads use(3);
  EXPECT_EQ(covered(), 10);
  run_team(3, [&](Team team) {
    if (!team.master()) {
      EXPECT_EQ(covered(), 10) << "thread " << team.rank;
    }
  });
}

TEST(Data, SummaryDoesNotDependOnThreads) {
  const auto x = random_vector<double>(100001);
  const double mean = std::accumulate(x.begin(), x.end(), 0.0) / 100001;
  ozr_hrq_summary one, many;
  {
    const Threads use(1);
    EXPECT_EQ(ozr_hrq_dsummary(100001, x.data(), &one), 0);
  }
  const Threads use(7);
  ozr_hrq_dsummary(100001, x.data(), &many);
  EXPECT_NEAR(many.mean, mean, 1e-13);
  // Values spread evenly over -1 to 1 have the variance 2 * 2 / 12 = 1/3. The wide tolerance
  // allows for a random sample.
  EXPECT_NEAR(many.variance, 1.0 / 3, 0.01);
  EXPECT_EQ(many.minimum, *std::min_element(x.begin(), x.end()));
  // Exact equality is meant: a sum whose grouping followed the number of threads would differ in
  // its last bits.
  EXPECT_EQ(many.mean, one.mean);
  EXPECT_EQ(many.variance, one.variance);
  const Switch fail(&core::Switches::fail_allocation, 1);
  ozr_hrq_dsummary(100001, x.data(), &many);
  EXPECT_EQ(many.variance, one.variance) << "without work memory";
}

TEST(Data, SummaryOfAwkwardValues) {
  ozr_hrq_summary s;
  for (const int n : {10, 100000}) {
    std::vector<double> x(n);
    // The deviations of 2^-16 are exact beside 1e9, and the variance is 2^-32 * n / (n - 1).
    // Squares near 1e18 are 128 apart in double precision, so a mean of squares minus a squared
    // mean would lose it entirely.
    for (int i = 0; i < n; ++i) x[i] = 1e9 + (i % 2 ? 0x1p-16 : -0x1p-16);
    ozr_hrq_dsummary(n, x.data(), &s);
    EXPECT_NEAR(s.variance * 0x1p32 * (n - 1) / n, 1, 1e-9);
    x[3] = std::numeric_limits<double>::infinity();
    ozr_hrq_dsummary(n, x.data(), &s);
    EXPECT_EQ(s.mean, x[3]) << n;
  }
  std::vector<double> spike(100000, 1.0 / 3);
  spike.front() = spike.back() = 1e10;
  ozr_hrq_dsummary(100000, spike.data(), &s);
  // The two spikes add 2e10 / 1e5 = 2e5 to the mean, and the other 99998 values add 0.99998 / 3.
  EXPECT_NEAR(s.mean, 2e5 + (1 - 2e-5) / 3, 1e-9);
  const double far_apart[] = {1e200, -1e200}, nan = std::nan("");
  ozr_hrq_dsummary(2, far_apart, &s);
  EXPECT_EQ(s.mean, 0);
  EXPECT_EQ(s.variance, std::numeric_limits<double>::infinity());
  // The sum, 4e308, is beyond the range of a double although the mean, 8e307, is not.
  const double huge[] = {1.5e308, -1e308, 1e308, 1.5e308, 1e308};
  ozr_hrq_dsummary(5, huge, &s);
  EXPECT_DOUBLE_EQ(s.mean, 8e307);
  // Each squared deviation is 1e306 and fits, but the sum of 40000 of them would overflow before
  // the division.
  std::vector<double> large(40000, 1e153);
  std::fill_n(large.begin(), 20000, -1e153);
  ozr_hrq_dsummary(40000, large.data(), &s);
  EXPECT_NEAR(s.variance / 1e306, 40000.0 / 39999, 1e-12);
  ozr_hrq_dsummary(1, &nan, &s);
  EXPECT_TRUE(std::isnan(s.minimum) && std::isnan(s.maximum));
}

// Whole numbers, of which sums are exact in any order. Each result gets its own products only, also of an infinity.
TEST(Data, ShortConvolutions) {
  for_each_width([] {
    for (const int nx : {1, 2, 7, 33, 100})
      for (const int ny : {1, 3, 8, 31, 64, 200})
        for (const int infinite : {-1, 0, nx - 1}) {
          // All y are at least 1, so an infinity in x gives infinite products and no NaN, which
          // would never compare equal. With the infinity at x[0], only results 0 to ny - 1 become
          // infinite.
          std::vector<double> x(nx), y(ny), z(nx + ny - 1), expected(nx + ny - 1);
          for (int i = 0; i < nx; ++i) x[i] = i == infinite ? std::numeric_limits<double>::infinity() : i % 9 - 5.0;
          for (int j = 0; j < ny; ++j) y[j] = j % 7 + 1.0;
          for (int i = 0; i < nx; ++i)
            for (int j = 0; j < ny; ++j) expected[i + j] += x[i] * y[j];
          ozr_conv_dconvolve(nx, x.data(), ny, y.data(), z.data());
          ASSERT_EQ(z, expected) << nx << " by " << ny << ", infinite " << infinite;
        }
  });
}

TEST(Data, InterpolationAtAwkwardSites) {
  const double infinite = std::numeric_limits<double>::infinity(), nan = std::nan("");
  // The NaN and 5 count as outside. Site 1 lies on a breakpoint beside an infinite value and must
  // give exactly 4, whereas zero times infinity would make it NaN.
  const double x[] = {0, 1, 2}, y[] = {3, 4, infinite}, sites[] = {nan, 1, 5};
  double values[3];
  int64_t outside[3];
  ASSERT_EQ(ozr_df_dinterpolate(3, x, y, 3, sites, values, outside), 2);
  EXPECT_EQ(outside[0], 0);
  EXPECT_EQ(outside[1], 2);
  EXPECT_TRUE(std::isnan(values[0]));
  EXPECT_EQ(values[1], 4);

  // The width of the single interval, 3e308, overflows. In open_ends the outer intervals are
  // infinitely long, and sites there take the value at their finite end: -5 gives 3 and 5 gives 4.
  const double ends[] = {-1.5e308, 1.5e308}, open_ends[] = {-infinite, 0, 1, infinite}, levels[] = {2, 3, 4, 5};
  std::vector<double> many(20, 0.75e308);
  ozr_df_dinterpolate(2, ends, ends, 20, many.data(), many.data(), nullptr);
  EXPECT_EQ(many, std::vector<double>(20, 0.75e308)) << "differences out of range";
  const double far[] = {-5, 0.5, 5};
  ozr_df_dinterpolate(4, open_ends, levels, 3, far, values, nullptr);
  EXPECT_EQ(std::vector(values, values + 3), (std::vector<double>{3, 3.5, 4}));
}

TEST(Data, InterpolationFindsSitesInAnyOrder) {
  std::vector<double> x(1000), y(1000), values(3000);
  // The breakpoints are squares, so between i * i and its successor the line stays between i and i
  // + 1, as the root does. Site 10 gives 3 + 1/7 against 3.16, and both round down to 3.
  for (int i = 0; i < 1000; ++i) x[i] = i * i, y[i] = i;
  std::vector<double> sites = random_vector<double>(3000, 1);
  for (double& site : sites) site = std::abs(site) * x.back();
  // The first third ascends, the second descends and the last stays in random order.
  std::sort(sites.begin(), sites.begin() + 1000);
  std::sort(sites.begin() + 1000, sites.begin() + 2000, std::greater<>());
  ASSERT_EQ(ozr_df_dinterpolate(1000, x.data(), y.data(), 3000, sites.data(), values.data(), nullptr), 0);
  for (int i = 0; i < 3000; ++i) ASSERT_EQ(std::floor(values[i]), std::floor(std::sqrt(sites[i]))) << i;
  ozr_df_dinterpolate(1000, x.data(), y.data(), 3000, sites.data(), sites.data(), nullptr);
  EXPECT_EQ(sites, values) << "in place";
}

TEST(Data, InterpolationListsSitesOutsideInOrder) {
  const double x[] = {0, 1, 3}, y[] = {0, 2, -2};
  std::vector<double> sites(20000), values(20000);
  for (int i = 0; i < 20000; ++i) sites[i] = i % 5 - 1;  // -1 0 1 2 3
  std::vector<int64_t> outside(20000);
  const Threads use(4);
  EXPECT_EQ(ozr_df_dinterpolate(3, x, y, 20000, sites.data(), values.data(), outside.data()), 4000);
  for (int i = 0; i < 4000; ++i) ASSERT_EQ(outside[i], 5 * i);
  // One value for each site in the cycle: -1 takes the value at the first breakpoint, 2 lies
  // halfway between 2 and -2, and 3 is the last breakpoint, which still counts as inside.
  const double expected[] = {0, 0, 2, 0, -2};
  for (int i = 0; i < 20000; ++i) ASSERT_EQ(values[i], expected[i % 5]);

  auto again = outside;
  EXPECT_EQ(ozr_df_dinterpolate(3, x, y, 20000, sites.data(), sites.data(), again.data()), 4000) << "in place";
  EXPECT_EQ(again, outside);
  EXPECT_EQ(sites, values);
}

// A site gets the same value and the same place in the list alone and among others, on any team, in place and scaled.
TEST(Data, OneAnswerOnEveryRoad) {
  constexpr int count = 30000;
  const double special[] = {std::nan(""), std::numeric_limits<double>::infinity(), -1e9};
  for (const int points : {1, 2, 7, 4000}) {
    auto x = random_vector<double>(points, 1), y = random_vector<double>(points, 2);
    std::sort(x.begin(), x.end());
    auto sites = random_vector<double>(count, 3);
    std::sort(sites.begin() + 9000, sites.begin() + 20000);
    std::sort(sites.begin() + 20000, sites.end(), std::greater<>());
    // Every 500th site becomes a breakpoint or, at multiples of 1500, a special value: NaN at 0,
    // infinity at 1500, -1e9 at 3000. This comes after the sorting because NaN would break the
    // order that std::sort requires.
    for (int i = 0; i < count; i += 500) sites[i] = i % 1500 ? x[i % points] : special[i / 1500 % 3];
    std::vector<double> alone(count);
    std::vector<int64_t> outside;
    // The reference: each site in a call of its own, where a nonzero return marks it as outside.
    for (int i = 0; i < count; ++i)
      if (ozr_df_dinterpolate(points, x.data(), y.data(), 1, &sites[i], &alone[i], nullptr)) outside.push_back(i);
    // Powers of two change only the exponents, so scaled input must give exactly scaled output.
    // The division at the end of the round restores x and y for the next scale.
    for (const double scale : {1.0, 0x1p200, 0x1p-200}) {
      for (double* v : {x.data(), y.data()}) std::for_each_n(v, points, [=](double& value) { value *= scale; });
      for (const int threads : {1, 5}) {
        const Threads use(threads);
        std::vector<double> values = sites;
        for (double& site : values) site *= scale;
        std::vector<int64_t> listed(count);
        // The list needs room for every site before the call and is then cut to the number
        // returned.
        listed.resize(
            ozr_df_dinterpolate(points, x.data(), y.data(), count, values.data(), values.data(), listed.data()));
        EXPECT_EQ(listed, outside) << points;
        for (int i = 0; i < count; ++i)
          ASSERT_TRUE(values[i] == scale * alone[i] || std::isnan(alone[i])) << points << " points, site " << i;
      }
      ozr_hrq_summary plain, scaled;
      auto data = random_vector<double>(count, 4);
      ozr_hrq_dsummary(count, data.data(), &plain);
      // The negative factor also swaps the extremes, so the new minimum comes from the old
      // maximum.
      for (double& v : data) v *= -scale;
      ozr_hrq_dsummary(count, data.data(), &scaled);
      EXPECT_EQ(scaled.mean, -scale * plain.mean);
      EXPECT_EQ(scaled.variance, scale * scale * plain.variance);
      EXPECT_EQ(scaled.minimum, -scale * plain.maximum);
      for (double* v : {x.data(), y.data()}) std::for_each_n(v, points, [=](double& value) { value /= scale; });
    }
  }
}

TEST(Data, Convolution) {
  const auto x = random_vector<double>(700, 1), y = random_vector<double>(300, 2);
  std::vector<double> z(999), expected(999);
  for (int i = 0; i < 700; ++i)
    for (int j = 0; j < 300; ++j) expected[i + j] += x[i] * y[j];
  const Threads use(5);
  ozr_conv_dconvolve(700, x.data(), 300, y.data(), z.data());
  EXPECT_LE(difference(z, expected), tolerance<double>(30));
}

// How far result k of a convolution is off, as a share of what is allowed.
long double error_of_result(const std::vector<double>& x, const std::vector<double>& y, int k, double result) {
  const int nx = static_cast<int>(x.size()), ny = static_cast<int>(y.size());
  long double due = 0, sizes = 0;
  for (int i = std::max(0, k - ny + 1); i <= std::min(k, nx - 1); ++i) {
    const long double product = static_cast<long double>(x[i]) * y[k - i];
    due += product;
    sizes += std::abs(product);
  }
  return std::abs(result - due) / (1e-12L * sizes + 1e-320L);
}

// Rounding errors, infinities and NaN stay where direct sums would keep them.
TEST(Data, LongConvolutionsStayLocal) {
  using Values = std::vector<double>;
  const auto convolve = [](const Values& x, const Values& y) {
    Values z(x.size() + y.size() - 1);
    ozr_conv_dconvolve(x.size(), x.data(), y.size(), y.data(), z.data());
    return z;
  };
  const double nan = std::nan(""), infinite = std::numeric_limits<double>::infinity();
  struct Case {
    const char* what;
    double (*envelope)(int i);
  };
  for (const Case& c :
       {Case{"noise", [](int) { return 1.0; }}, Case{"decay", [](int i) { return std::exp(-i / 100.0); }},
        Case{"silence", [](int i) { return i / 900 % 3 ? 0.0 : 1.0; }},
        Case{"a click", [](int i) { return i == 1000 ? 1e20 : 1.0; }}, Case{"tiny", [](int) { return 1e-140; }}}) {
    for (const int ny : {3000, 40000}) {
      Values x = random_vector<double>(2000, 1), y = random_vector<double>(ny, 2);
      for (int i = 0; i < 2000; ++i) x[i] *= c.envelope(i);
      for (int i = 0; i < ny; ++i) y[i] *= c.envelope(i);
      const Values z = convolve(x, y);
      for (int k = 0; k < ny + 1999; k += 97) ASSERT_LE(error_of_result(x, y, k, z[k]), 1) << c.what << " " << k;
      {
        const Threads use(5);
        EXPECT_EQ(convolve(y, x), z) << c.what << ": the other way round, on threads";
      }
      Values larger = x;
      for (double& v : larger) v *= 0x1p500;
      larger = convolve(larger, y);
      for (double& v : larger) v *= 0x1p-500;
      EXPECT_EQ(larger, z) << c.what << ": scaled";

      // The 2000 values of x carry y[1500] into results 1500 to 3499 and y[2500] into 2500 to
      // 4499. Results before 1500 and from 4500 on must therefore stay close to z. Between 1500
      // and 2499 a zero in x can turn the infinity into NaN, so the check only asks for something
      // not finite.
      y[1500] = infinite;
      y[2500] = nan;
      const Values with_nan = convolve(x, y);
      for (int k = 0; k < ny + 1999; ++k) {
        if (k < 1500 || k >= 4500) ASSERT_NEAR(with_nan[k], z[k], 1e-11 * std::abs(z[k]) + 1e-9) << c.what << " " << k;
        else if (k >= 2500) ASSERT_TRUE(std::isnan(with_nan[k])) << c.what << " " << k;
        else ASSERT_FALSE(std::isfinite(with_nan[k])) << c.what << " " << k;
      }
    }
  }
  const Values x(3000, 1.0);
  const Switch fail(&core::Switches::fail_allocation, 1);
  EXPECT_EQ(convolve(x, x)[2999], 3000) << "without work memory";
}

// Results that are weak beside others keep their digits, and few of them take sums of all their products.
TEST(Data, ConvolutionsOfDecayingDataTakeFewSums) {
  struct Case {
    const char* what;
    double (*x)(int i);
    double (*y)(int j);
    int ny = 20000;
    bool whole = false, many_sums = false;
  };
  constexpr auto noise = [](int) { return 1.0; };
  // Falls from 1 to about 2e-9 and starts again every 4000 values, so weak stretches recur in both
  // inputs.
  constexpr auto decays = [](int i) { return std::exp(-(i % 4000) / 200.0); };
  constexpr int nx = 10000;
  for (const Case& c :
       {Case{"reverberation", noise, [](int j) { return std::exp(-j / 500.0); }},
        Case{"a lossy line", noise, [](int j) { return std::pow(j + 1, -1.5); }},
        Case{"both decay", [](int i) { return std::exp(-i / 300.0); }, [](int j) { return std::exp(-j / 900.0); }},
        Case{"a click", [](int i) { return i == 4000 ? 1e20 : 1.0; }, noise},
        Case{"more than the range", noise, [](int j) { return 1e290 * std::exp(-std::abs(j - 100000) / 75.0); },
             200000},
        Case{"a click among whole numbers", [](int i) { return i == 4000 ? 1e20 : 1e4; }, [](int) { return 1e3; },
             20000, true},
        Case{"many decays in both", decays, decays, 20000, false, true}}) {
    std::vector<double> x = random_vector<double>(nx, 1), y = random_vector<double>(c.ny, 2), z(nx + c.ny - 1);
    for (int i = 0; i < nx; ++i) x[i] *= c.x(i);
    for (int j = 0; j < c.ny; ++j) y[j] *= c.y(j);
    if (c.whole)
      for (auto* values : {&x, &y})
        for (double& v : *values) v = std::round(v);
    for (const int threads : {1, 4}) {
      const Threads use(threads);
      const Road many_sums("data.convolution.many_sums");
      ozr_conv_dconvolve(nx, x.data(), c.ny, y.data(), z.data());
      // Only the case marked many_sums may take this road, and it must do so on one thread and on
      // four.
      EXPECT_EQ(many_sums.runs(), c.many_sums) << c.what;
      // Whole numbers before the click at 4000 must come out exact, with an allowed error of 0,
      // since no product of those results contains it.
      for (int k = 0; k < nx + c.ny - 1; k += 397)
        ASSERT_LE(error_of_result(x, y, k, z[k]), c.whole && k < 4000 ? 0 : 1) << c.what << " " << k;
    }
  }
}

TEST(Data, LongConvolutionsOfWholeNumbersAreExact) {
  for (const auto& [nx, ny] : {std::pair(1500, 1500), {1500, 30000}, {25000, 30000}}) {
    std::vector<double> x(nx), y(ny), z(nx + ny - 1);
    // The products are taken in 64 bits, since 29999 * 104729 exceeds 32. Sums stay below 25000 *
    // 1000 * 10000 = 2.5e11, far under 2^53, so the reference is exact in any order.
    for (int i = 0; i < nx; ++i) x[i] = i * int64_t{7919} % 2001 - 1000;
    for (int j = 0; j < ny; ++j) y[j] = j * int64_t{104729} % 20001 - 10000;
    // The first round checks all results. Then the last y becomes NaN, which enters results from
    // ny - 1 on, so the second round checks only those before it.
    for (const int results : {nx + ny - 1, ny - 1}) {
      ozr_conv_dconvolve(nx, x.data(), ny, y.data(), z.data());
      for (int k = 0; k < results; k += 13) {
        double due = 0;
        for (int i = std::max(0, k - ny + 1); i <= std::min(k, nx - 1); ++i) due += x[i] * y[k - i];
        ASSERT_EQ(z[k], due) << nx << " x " << ny << " " << k;
      }
      for (const int mode : other_roundings) {
        const Threads use(4);
        std::vector<double> other(z.size());
        {
          // The mode applies to the convolution alone. Exact sums need no rounding, so each mode
          // must give equal results.
          const Rounding rounding(mode);
          ozr_conv_dconvolve(nx, x.data(), ny, y.data(), other.data());
        }
        EXPECT_TRUE(std::equal(z.begin(), z.begin() + results, other.begin())) << nx << " x " << ny << ", " << mode;
      }
      y.back() = std::nan("");  // reaches the last results alone
    }
  }
}

TEST(CallersCode, SeesTheSameTeamInTheRuntime) {
  const auto agreeing = [](int threads) {
    const Threads use(threads);
    std::atomic<int> count{0};
    ozr_conv_do_parallel(
        [](int32_t thread, int32_t team, void* count) {
          if (team != omp_get_num_threads() || thread != omp_get_thread_num()) return;
#pragma omp barrier
          // The barrier belongs to the innermost OpenMP team, and the count is complete only if
          // every thread of the team saw matching numbers.
          ++*static_cast<std::atomic<int>*>(count);
        },
        &count);
    return count.load();
  };
  // A region of eight runs first, so the team of two follows a larger one.
  run_team(8, [](Team) {});
  EXPECT_EQ(agreeing(2), 2);
  run_team(2, [&](Team team) {
    if (team.master()) {
      EXPECT_EQ(agreeing(1), 1);
    }
  });
}

}  // namespace
}  // namespace ozr::test
