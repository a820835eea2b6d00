// Sums and products of a sparse matrix with itself, on one thread and on all. Times are the best of several, in
// milliseconds, and include making and destroying the result. The square of the full grid takes 3 GB.
//
//   bench_sparse_by_sparse [side of the 27-point grid] [seconds a line] [only lines with this word]
#include "bench/beside_package.h"
#include "bench/sparse_patterns.h"
#include "support/handles.h"

namespace {

using namespace ozr;
using S = test::Sparse<double, int32_t>;

double budget = 1;
std::string wanted;

void compare(const std::string& name, const std::function<int(S::Matrix**)>& call) {
  // Without a third argument wanted is empty and is found in any name, so all lines run.
  if (name.find(wanted) == std::string::npos) return;
  const auto run = [&](int count) {
    // Declared before c and therefore destroyed after it: freeing the result still happens under
    // this thread count.
    const bench::Threads threads(count);
    test::Owner<double, int32_t> c;
    if (call(&c.handle)) std::abort();
  };
  const auto best = bench::best_in_turns<2>({[&] { run(1); }, [&] { run(bench::all_cores()); }}, budget);
  std::printf("%-28s %10.1f %10.1f %8.2f\n", name.c_str(), 1e3 * best[0], 1e3 * best[1], best[0] / best[1]);
  std::fflush(stdout);
}

// Keeps the pattern and values beside the handle made from them, so the arrays live as long as the
// matrix.
struct Problem : test::Owner<double, int32_t> {
  bench::Csr a;
  explicit Problem(bench::Csr pattern, int size = 1) : a(std::move(pattern)) {
    // A block has size * size values for one index: 16 with blocks of 4. a.rows then counts rows
    // of blocks.
    a.value.assign(a.index.size() * size * size, 0.5);
    int32_t* const start = a.start.data();
    // Row i ends where row i + 1 starts, so the one array of starts serves for both bounds,
    // shifted by one.
    if (size == 1) S::create_csr(&handle, 0, a.rows, a.rows, start, start + 1, a.index.data(), a.value.data());
    else
      S::create_bsr(&handle, 0, OZR_SPARSE_BY_ROWS, a.rows, a.rows, size, start, start + 1, a.index.data(),
                    a.value.data());
  }
};

// compare supplies c, the place for the new handle, and frees the result after each run.
void sparse_results(const std::string& name, const Problem& p) {
  S::Matrix* const a = p.handle;
  compare(name + " multiply", [&](auto c) { return S::multiply(OZR_SPARSE_STAGE_ALL, a, a, c); });
  compare(name + " syrk", [&](auto c) { return S::syrk(OZR_SPARSE_STAGE_ALL, OZR_SPARSE_PLAIN, a, c); });
  compare(name + " add", [&](auto c) { return S::add(OZR_SPARSE_TRANSPOSE, a, 2, a, c); });
}

// Runs the operations with dense results, which need n * n values whatever the sparsity; main
// therefore passes a small grid of fixed size, independent of side.
void small_results(const Problem& p) {
  S::Matrix* const a = p.handle;
  const int n = p.a.rows;
  const ozr_sparse_descriptor lower{OZR_SPARSE_SYMMETRIC, OZR_SPARSE_LOWER, OZR_SPARSE_NON_UNIT};
  compare("small sypr", [&](auto c) { return S::sypr(OZR_SPARSE_STAGE_ALL, OZR_SPARSE_PLAIN, a, lower, a, c); });
  // The product is formed in 64 bits: n = 65,536 would already overflow an int.
  std::vector<double> b(int64_t{n} * n, 1), c(b);
  for (const int layout : {OZR_SPARSE_BY_ROWS, OZR_SPARSE_BY_COLUMNS}) {
    const std::string by = layout == OZR_SPARSE_BY_ROWS ? " by rows" : " by columns";
    const int op = OZR_SPARSE_PLAIN;
    // These calls ignore the handle from compare and write into c, which is allocated once,
    // outside the timing.
    compare("sp2md" + by,
            [&](auto) { return S::sp2md(op, test::general, a, op, test::general, a, 1, 0, c.data(), layout, n); });
    compare("syrkd" + by, [&](auto) { return S::syrkd(op, a, 1, 0, c.data(), layout, n); });
    compare("syrkd transposed" + by,
            [&](auto) { return S::syrkd(OZR_SPARSE_TRANSPOSE, a, 1, 0, c.data(), layout, n); });
    compare("syprd" + by, [&](auto) { return S::syprd(op, a, b.data(), layout, n, 1, 0, c.data(), layout, n); });
  }
}

}  // namespace

int main(int argc, char** argv) {
  const int side = argc > 1 ? std::atoi(argv[1]) : 128;
  // budget and wanted are globals that compare reads, so they have to be set before the first
  // problem runs.
  if (argc > 2) budget = std::atof(argv[2]);
  if (argc > 3) wanted = argv[3];
  std::printf("%-28s %10s %10s %8s\n", "", "1 thread", "all", "gain");
  sparse_results("grid", Problem(bench::grid(side)));
  // The other problems scale with side: 128 gives scattered 128 * 128 * 128 / 8 = 262,144 as its
  // argument, and the blocked grid a side of 32.
  sparse_results("scattered", Problem(bench::scattered(side * side * side / 8)));
  sparse_results("4x4 blocks", Problem(bench::grid(side / 4), 4));
  small_results(Problem(bench::grid(16)));
}
