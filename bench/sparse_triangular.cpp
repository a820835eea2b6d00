// Triangular solves and Gauss-Seidel steps on all cores after a request, beside the same calls without one and on one
// thread, and what their analysis costs. Times are the best of several, in milliseconds.
//
//   bench_sparse_triangular [side of the 27-point grid] [seconds a line] [processor class]
#include "bench/beside_package.h"
#include "bench/sparse_patterns.h"

namespace {

using namespace ozr;
using bench::Csr, bench::grid, bench::scattered;
using Handle = ozr_sparse_matrix_i4;

// One matrix with its vectors and the time of its product, which is the unit for the analysis
// columns. The constructor has to finish that timing before compare can divide by it.
class Problem {
 public:
  Problem(const char* name, Csr pattern, int block_size, double budget)
      : name_(name), a_(std::move(pattern)), size_(block_size), budget_(budget), b_(a_.rows * size_, 1), x_(b_) {
    // All entries are -1 but the diagonal, which is 30 * size_. A grid row has at most 27 * size_
    // - 1 others, for blocks of 4 that is 107 against 120, so the diagonal dominates and repeated
    // solves stay bounded. In block k, entry (r, r) lies at (k * size_ + r) * size_ + r: for k =
    // 2, r = 1 and size 4 at 37.
    a_.value.assign(a_.index.size() * size_ * size_, -1);
    for (int64_t i = 0; i < a_.rows; ++i)
      for (int64_t k = a_.start[i]; k < a_.start[i + 1]; ++k)
        for (int r = 0; r < size_ && a_.index[k] == i; ++r) a_.value[(k * size_ + r) * size_ + r] = 30 * size_;
    test::Owner<double, int32_t> a;
    analyse(a, OZR_SPARSE_MV, test::general);
    product_ = bench::best_in_turns<1>(
        {[&] { ozr_sparse_d_mv_i4(OZR_SPARSE_PLAIN, 1, a.handle, test::general, b_.data(), 0, x_.data()); }},
        budget_)[0];
  }

  // Any kind but TRSV runs a Gauss-Seidel step. The three handles share b_ and x_, which works
  // because they run one after another.
  void compare(const char* what, int kind, ozr_sparse_descriptor d) {
    const auto run = [&](Handle* a) {
      if (kind == OZR_SPARSE_TRSV) ozr_sparse_d_trsv_i4(OZR_SPARSE_PLAIN, 1, a, d, b_.data(), x_.data());
      else ozr_sparse_d_symgs_i4(OZR_SPARSE_PLAIN, a, d, 1, b_.data(), x_.data());
    };
    test::Owner<double, int32_t> plain, alone, shared;
    create(plain);
    // Each call builds a new handle, so the second time is again that of a complete analysis.
    const double first = analyse(shared, kind, d), again = analyse(shared, kind, d);  // the first may meet fresh pages
    {
      // The single thread holds for this analysis only and ends with the brace. The runs below use
      // the count from main, so whatever keeps `alone` sequential must come from its analysis.
      const bench::Threads one(1);
      analyse(alone, kind, d);
    }
    const auto [none, sequential, all] = bench::best_in_turns<3>(
        {[&] { run(plain.handle); }, [&] { run(alone.handle); }, [&] { run(shared.handle); }}, budget_);
    // The gain is taken against the better of the other two: 12 and 10 ms beside 2.5 ms print 4.0.
    // An analysis of 40 ms with a product of 4 ms prints 10.0.
    std::printf("%-10s %-13s %10.2f %10.2f %10.2f %8.1f %12.1f %7.1f\n", name_, what, 1e3 * none, 1e3 * sequential,
                1e3 * all, std::min(none, sequential) / all, first / product_, again / product_);
    std::fflush(stdout);
  }

 private:
  void create(test::Owner<double, int32_t>& a) {
    // Frees what the owner held, so that analyse can be called twice on one owner without losing a
    // handle.
    ozr_sparse_destroy_i4(a.handle);
    int32_t *start = a_.start.data(), *index = a_.index.data();
    if (size_ == 1)
      ozr_sparse_d_create_csr_i4(&a.handle, 0, a_.rows, a_.rows, start, start + 1, index, a_.value.data());
    else
      ozr_sparse_d_create_bsr_i4(&a.handle, 0, OZR_SPARSE_BY_ROWS, a_.rows, a_.rows, size_, start, start + 1, index,
                                 a_.value.data());
  }

  // Gives the seconds that it took.
  double analyse(test::Owner<double, int32_t>& a, int kind, ozr_sparse_descriptor d) {
    // Creation and request stay outside the clock, which covers optimize alone.
    create(a);
    ozr_sparse_request_i4(a.handle, kind, OZR_SPARSE_PLAIN, d, 0, 1000);
    return bench::seconds([&] {
      if (ozr_sparse_optimize_i4(a.handle) != OZR_SPARSE_SUCCESS) std::exit(EXIT_FAILURE);
    });
  }

  const char* name_;
  // Declaration order matters: b_ is sized from a_ and size_, and x_ is a copy of b_, so they must
  // follow in this order.
  Csr a_;
  int size_;
  double budget_, product_ = 0;
  std::vector<double> b_, x_;
};

}  // namespace

int main(int argc, char** argv) {
  const int side = argc > 1 ? std::atoi(argv[1]) : 128;
  const double budget = argc > 2 ? std::atof(argv[2]) : 1;
  if (argc > 3) ozr_core_switches()->cpu_class = std::atoi(argv[3]);
  const bench::Threads all(bench::all_cores());
  std::printf("%-24s %10s %10s %10s %8s %12s %7s\n", "", "no request", "1 thread", "all", "gain", "analysis/mv",
              "again");
  const auto measure = [&](const char* name, Csr pattern, int block_size) {
    Problem p(name, std::move(pattern), block_size, budget);
    // The handle holds the whole matrix in every line; the descriptor selects the triangle to
    // solve with.
    p.compare("lower solve", OZR_SPARSE_TRSV, {OZR_SPARSE_TRIANGULAR, OZR_SPARSE_LOWER, OZR_SPARSE_NON_UNIT});
    p.compare("upper solve", OZR_SPARSE_TRSV, {OZR_SPARSE_TRIANGULAR, OZR_SPARSE_UPPER, OZR_SPARSE_NON_UNIT});
    // Gauss-Seidel steps are measured for single entries only, so blocks end here.
    if (block_size > 1) return;
    p.compare("step, stored", OZR_SPARSE_SYMGS, {OZR_SPARSE_SYMMETRIC, OZR_SPARSE_FULL, OZR_SPARSE_NON_UNIT});
    p.compare("step, lower", OZR_SPARSE_SYMGS, {OZR_SPARSE_SYMMETRIC, OZR_SPARSE_LOWER, OZR_SPARSE_NON_UNIT});
  };
  measure("grid", grid(side), 1);
  measure("scattered", scattered(side * side * side / 2), 1);
  measure("4x4 blocks", grid(side * 3 / 8), 4);
}
