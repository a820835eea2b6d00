// Products after a request, beside the same calls without one and the classic csrmv, and what the analysis costs.
// Times are the best of several, in milliseconds.
//
//   bench_sparse_products [side of the 27-point grid] [seconds a line] [threads] [part of a line's name] [vector bytes]
#include "bench/beside_package.h"
#include "bench/sparse_patterns.h"
#include "common/vectors.h"
#include "ozr/spblas.h"

namespace {

using namespace ozr;
using Owner = test::Owner<double, int32_t>;

// Goes with a matrix that holds only its lower triangle: measure passes `lower` for this type and
// the whole `a` for others.
constexpr ozr_sparse_descriptor symmetric{OZR_SPARSE_SYMMETRIC, OZR_SPARSE_LOWER, OZR_SPARSE_NON_UNIT};
constexpr ozr_sparse_descriptor triangle{OZR_SPARSE_TRIANGULAR, OZR_SPARSE_LOWER, OZR_SPARSE_NON_UNIT};

// One case of the table. The defaults describe a plain product of one vector with a general
// matrix, so an entry names only what differs. For mv and dotmv `columns` must stay 1, as their
// calls don't pass it on, while x and y are sized by it.
struct Line {
  const char* name;
  int kind = OZR_SPARSE_MV, op = OZR_SPARSE_PLAIN;
  ozr_sparse_descriptor d = test::general;
  int columns = 1, layout = OZR_SPARSE_BY_ROWS, hint = OZR_SPARSE_ALLOW_COPIES;
};
// Plain mv has to stay first: compare recognises it by its address and adds the csrmv column for
// it alone.
const Line lines[] = {
    {.name = "mv"},
    {.name = "mv, no copies", .hint = OZR_SPARSE_SAVE_MEMORY},
    {.name = "mv, transposed", .op = OZR_SPARSE_TRANSPOSE},
    {.name = "mv, symmetric", .d = symmetric},
    {.name = "mv, triangle", .d = triangle},
    {.name = "dotmv", .kind = OZR_SPARSE_DOTMV},
    {.name = "mm, 4 by rows", .kind = OZR_SPARSE_MM, .columns = 4},
    {.name = "mm, 50 by rows", .kind = OZR_SPARSE_MM, .columns = 50},
    {.name = "mm, 100 by rows", .kind = OZR_SPARSE_MM, .columns = 100},
    {.name = "mm, 50, symmetric", .kind = OZR_SPARSE_MM, .d = symmetric, .columns = 50},
    {.name = "mm, 16 by columns", .kind = OZR_SPARSE_MM, .columns = 16, .layout = OZR_SPARSE_BY_COLUMNS},
    {"mm, 16 columns, tr.", OZR_SPARSE_MM, OZR_SPARSE_TRANSPOSE, test::general, 16, OZR_SPARSE_BY_COLUMNS},
};

// Copies the pattern alone and leaves the values empty for compare to fill. For blocks the indices
// are those of blocks, so diagonal blocks stay whole.
bench::Csr lower_triangle(const bench::Csr& a) {
  bench::Csr lower{a.rows, a.columns, 0, {0}, {}, {}};
  for (int i = 0; i < a.rows; ++i) {
    std::copy_if(&a.index[a.start[i]], a.index.data() + a.start[i + 1], std::back_inserter(lower.index),
                 [&](int j) { return j <= i; });
    lower.start.push_back(lower.index.size());
  }
  return lower;
}

// One array gives both row bounds: row i runs from start[i] up to start[i + 1], hence `start + 1`
// for the ends. For blocks, a.rows counts block rows.
void create(Owner& h, bench::Csr& a, int size) {
  int32_t *start = a.start.data(), *index = a.index.data();
  if (size == 1) ozr_sparse_d_create_csr_i4(&h.handle, 0, a.rows, a.rows, start, start + 1, index, a.value.data());
  else
    ozr_sparse_d_create_bsr_i4(&h.handle, 0, OZR_SPARSE_BY_ROWS, a.rows, a.rows, size, start, start + 1, index,
                               a.value.data());
}

void compare(const std::string& name, bench::Csr& a, int size, const Line& l, double budget) {
  // An entry takes size * size values, 16 for 4x4 blocks. Later lines on the same matrix find the
  // length right and change nothing.
  a.value.resize(a.index.size() * size * size, 0.5);
  // By rows, the values of one row for all vectors lie together, so 50 vectors give ld = 50; by
  // columns ld is the vector length n.
  const int32_t n = a.rows * size, ld = l.layout == OZR_SPARSE_BY_ROWS ? l.columns : n;
  std::vector<double> x(int64_t{n} * l.columns, 1), y(x);
  Owner plain, analysed;
  create(plain, a, size);
  create(analysed, a, size);
  // Hint and request must precede optimize, which acts on them. `plain` gets none of the three and
  // is the base of the gain.
  ozr_sparse_set_memory_hint_i4(analysed.handle, l.hint);
  ozr_sparse_request_i4(analysed.handle, l.kind, l.op, l.d, l.layout, 1000);
  const double analysis = bench::seconds([&] {
    if (ozr_sparse_optimize_i4(analysed.handle) != OZR_SPARSE_SUCCESS) std::exit(EXIT_FAILURE);
  });

  // Both handles go through the same call with the same arguments. A failed status ends the
  // program, so no time is printed for a product that wasn't computed.
  const auto run = [&](ozr_sparse_matrix_i4* h) {
    double dot = 0;
    const int status = l.kind == OZR_SPARSE_MV ? ozr_sparse_d_mv_i4(l.op, 1, h, l.d, x.data(), 0, y.data())
                       : l.kind == OZR_SPARSE_DOTMV
                           ? ozr_sparse_d_dotmv_i4(l.op, 1, h, l.d, x.data(), 0, y.data(), &dot)
                           : ozr_sparse_d_mm_i4(l.op, 1, h, l.d, l.layout, x.data(), l.columns, ld, 0, y.data(), ld);
    if (status != OZR_SPARSE_SUCCESS) std::exit(EXIT_FAILURE);
  };
  const auto classic = [&] {
    const double one = 1, zero = 0;
    entry::csrmv("N", &n, &n, &one, "GLNC", a.value.data(), a.index.data(), a.start.data(), a.start.data() + 1,
                 x.data(), &zero, y.data());
  };
  const auto [none, with] =
      bench::best_in_turns<2>({[&] { run(plain.handle); }, [&] { run(analysed.handle); }}, budget);
  std::printf("%-32s %10.3f %10.3f %6.2f %10.0f", name.c_str(), 1e3 * none, 1e3 * with, none / with, 1e3 * analysis);
  // Ratio of the csrmv time to the analysed one, above 1 if the handle is faster. It needs size 1,
  // because csrmv reads the arrays as single entries.
  if (size == 1 && &l == lines) std::printf(" %10.2f", bench::best_in_turns<1>({classic}, budget / 2)[0] / with);
  std::printf("\n");
  std::fflush(stdout);
}

}  // namespace

int main(int argc, char** argv) {
  const int side = argc > 1 ? std::atoi(argv[1]) : 128;
  const double budget = argc > 2 ? std::atof(argv[2]) : 1;
  const bench::Threads threads(argc > 3 ? std::atoi(argv[3]) : bench::all_cores());
  // The minimum lets the argument only narrow the vectors: where 64 bytes are in use, 32 takes
  // effect and 128 changes nothing.
  if (argc > 5) *ozr_core_vector_bytes() = std::min(vector_bytes(), std::atoi(argv[5]));
  std::printf("%-32s %10s %10s %6s %10s %10s\n", "", "no request", "analysed", "gain", "analysis", "on csrmv");
  const auto measure = [&](const std::string& matrix, bench::Csr a, int size) {
    bench::Csr lower = lower_triangle(a);
    for (const Line& l : lines) {
      const std::string name = matrix + ": " + l.name;
      const bool bsr_lacks =
          l.kind == OZR_SPARSE_DOTMV || (l.op != OZR_SPARSE_PLAIN && l.layout == OZR_SPARSE_BY_COLUMNS);
      // Blocks skip dotmv and transposed products by columns, but keep "mv, transposed", whose
      // layout is by rows. The triangle line runs on blocks only.
      if (size > 1 ? bsr_lacks : l.d.type == OZR_SPARSE_TRIANGULAR) continue;
      if (argc > 4 && name.find(argv[4]) == name.npos) continue;
      compare(name, l.d.type == OZR_SPARSE_SYMMETRIC ? lower : a, size, l, budget);
    }
  };
  measure("grid", bench::grid(side), 1);
  measure("scattered", bench::scattered(side * side * side / 2), 1);
  measure("uneven", bench::scattered(side * side * side / 2, 7), 1);
  // Side 128 gives 48 here, so 110592 block rows of order 4. With 16 values a block that is
  // roughly 0.84 times the values of the first grid.
  measure("4x4 blocks", bench::grid(side * 3 / 8), 4);
}
