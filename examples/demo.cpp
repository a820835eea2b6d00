// The library's main jobs through its public entries, on one core and on all of them.
#include <malloc.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <complex>
#include <cstdio>
#include <vector>

#include "ozr/blas.h"
#include "ozr/fft.h"
#include "ozr/graph.h"
#include "ozr/lapack.h"
#include "ozr/pde.h"
#include "ozr/serv.h"
#include "ozr/solver.h"
#include "ozr/sparse.h"
#include "ozr/spblas.h"

namespace {

// Times library jobs on one thread and on all of them, and prints both times, the speed-up and an
// error against a known answer. A job function builds its data, runs its closure once to get the
// error, then hands the closure to show, which has seconds repeat it. Closures must therefore bear
// being run again, and data they change in place must be checked before the timing. The jobs
// follow one another from main, and three of them share one large grid.
template <class Job>
double seconds(Job job) {
  // At most three runs, and no new one once 0.2 s are spent: a job of 0.15 s runs twice, one of
  // 0.3 s once. The least time counts, as the one least disturbed by other work.
  double best = 1e30, spent = 0;
  for (int run = 0; run < 3 && spent < 0.2; ++run) {
    const auto start = std::chrono::steady_clock::now();
    job();
    const double took = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    best = std::min(best, took);
    spent += took;
  }
  return best;
}

// The thread count is global to the library, so the old maximum is read before it is set to 1 and
// put back before the second timing. Later jobs then start with all threads again. The job may run
// up to six times here, while value was fixed by the caller.
template <class Job>
void show(const char* name, const char* result, double value, Job job) {
  const int all = ozr_serv_get_max_threads();
  ozr_serv_set_num_threads(1);
  const double one = seconds(job);
  ozr_serv_set_num_threads(all);
  const double many = seconds(job);
  std::printf("%-34s %10.1f ms %10.1f ms %7.1fx   %s %.1e\n", name, one * 1e3, many * 1e3, one / many, result, value);
  std::fflush(stdout);
}

// Repeatable data without a random generator: the same count gives the same values in every run.
std::vector<double> waves(int64_t count) {
  std::vector<double> values(count);
  for (int64_t i = 0; i < count; ++i) values[i] = std::sin(static_cast<double>(i));
  return values;
}

void vector_update() {
  const int64_t n = 20'000'000, one = 1;
  const double half = 0.5;
  std::vector<double> x(n, 1.0), y(n, 2.0);
  const auto update = [&] { ozr_blas_daxpy(&n, &half, x.data(), &one, y.data(), &one); };
  update();
  // The error is worked out before show starts. Each further update adds another 0.5 to y, so 2 +
  // 0.5 * 1 = 2.5 holds after the first one only.
  show("vector update, 20 million", "error", std::abs(y[n - 1] - 2.5), update);
}

void matrix_product() {
  const int64_t n = 2000;
  const double one = 1, zero = 0;
  std::vector<double> a = waves(n * n), b(n * n, 0.0), c(n * n);
  // b is twice the identity, so the product must be 2 a, which gives a check of every entry
  // without a second multiply.
  for (int64_t i = 0; i < n; ++i) b[i + i * n] = 2;
  const auto product = [&] {
    ozr_blas_dgemm("N", "N", &n, &n, &n, &one, a.data(), &n, b.data(), &n, &zero, c.data(), &n);
  };
  product();
  double error = 0;
  for (int64_t i = 0; i < n * n; ++i) error = std::max(error, std::abs(c[i] - 2 * a[i]));
  show("matrix product, 2000 x 2000", "error", error, product);
}

void linear_system() {
  const int64_t n = 3000, one = 1;
  std::vector<double> a = waves(n * n), lu, x;
  // A larger diagonal keeps the matrix away from the plain sine pattern, whose columns are all
  // combinations of two vectors, sin(i) and cos(i), and which would be singular.
  for (int64_t i = 0; i < n; ++i) a[i + i * n] += 2;
  std::vector<double> b(n, 0.0);  // for a solution of ones
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < n; ++i) b[i] += a[i + j * n];
  std::vector<int64_t> pivots(n);
  const auto solve = [&] {
    int64_t info = 0;
    // The factors overwrite lu and the solution overwrites x, so each run starts from fresh
    // copies. Their cost is part of the measured time.
    lu = a;
    x = b;
    ozr_lapack_dgetrf(&n, &n, lu.data(), &n, pivots.data(), &info);
    ozr_lapack_dgetrs("N", &n, &one, lu.data(), &n, pivots.data(), x.data(), &n, &info);
  };
  solve();
  double error = 0;
  for (const double value : x) error = std::max(error, std::abs(value - 1));
  show("linear system, 3000 unknowns", "error", error, solve);
}

void eigenvalues() {
  const int64_t n = 1000;
  std::vector<double> a(n * n), values(n), work(1);
  std::vector<int64_t> iwork(1);
  // The matrix is filled anew in each run because dsyevd leaves the eigenvectors in a. Only the
  // diagonal and the entries below it are set, to go with "L".
  const auto run = [&] {  // second differences: the eigenvalues are known
    std::fill(a.begin(), a.end(), 0.0);
    for (int64_t i = 0; i < n; ++i) {
      a[i + i * n] = 2;
      if (i + 1 < n) a[i + 1 + i * n] = -1;
    }
    // Lengths of -1 make the first call a query that puts the sizes it wants into work[0] and
    // iwork[0]. That is why both vectors start with one element. The second call does the work.
    int64_t info = 0, room = -1, iroom = -1;
    ozr_lapack_dsyevd("V", "L", &n, a.data(), &n, values.data(), work.data(), &room, iwork.data(), &iroom, &info);
    work.resize(room = static_cast<int64_t>(work[0]));
    iwork.resize(iroom = iwork[0]);
    ozr_lapack_dsyevd("V", "L", &n, a.data(), &n, values.data(), work.data(), &room, iwork.data(), &iroom, &info);
  };
  run();
  const double pi = std::acos(-1.0);
  double error = 0;
  // The k-th eigenvalue, ascending from k = 1, is 2 - 2 cos(k pi / (n + 1)). With i counted from
  // 0, k is i + 1.
  for (int64_t i = 0; i < n; ++i)
    error = std::max(error, std::abs(values[i] - 2 + 2 * std::cos(pi * static_cast<double>(i + 1) / (n + 1))));
  show("eigenvalues and vectors, 1000", "error", error, run);
}

void fourier_transforms() {
  const int64_t sides[] = {2048, 1024}, points = sides[0] * sides[1];
  std::vector<std::complex<double>> wave(points, 1.0);
  wave[5] = 3;
  ozr_fft* fft = nullptr;
  ozr_fft_create(&fft, OZR_FFT_COMPLEX, OZR_FFT_DOUBLE, 2, sides);
  // A forward and a backward transform together multiply by the number of points. One factor of 1
  // / points undoes this, so wave returns to its input and can be transformed in place again and
  // again.
  ozr_fft_set_scale(fft, 1, 1.0 / points);
  ozr_fft_commit(fft);
  const auto there_and_back = [&] {
    ozr_fft_forward(fft, wave.data(), wave.data());
    ozr_fft_backward(fft, wave.data(), wave.data());
  };
  there_and_back();
  show("Fourier transforms, 2048 x 1024", "error", std::abs(wave[5] - 3.0), there_and_back);
  ozr_fft_free(fft);
}

// -Laplace(u) = f with u = x (1 - x) y (1 - y), zero on all sides, where central differences make no error.
void poisson_problem() {
  // 1500 intervals have 1501 points on a line, the boundary included. The grid is stored with both
  // ends of each line.
  const int64_t intervals[] = {1500, 1500}, line = 1501;
  const double lower[] = {0, 0}, upper[] = {1, 1};
  std::vector<double> grid(line * line);
  const auto bump = [](int64_t i) { return i / 1500.0 * (1 - i / 1500.0); };
  // For u = x (1 - x) y (1 - y), -Laplace(u) is 2 (x (1 - x) + y (1 - y)).
  for (int64_t i = 0; i < line * line; ++i) grid[i] = 2 * (bump(i % line) + bump(i / line));
  ozr_pde* pde = nullptr;
  ozr_pde_create(&pde, OZR_PDE_DOUBLE, 2, intervals, lower, upper, "dddd");
  ozr_pde_commit(pde);
  ozr_pde_solve(pde, grid.data(), nullptr);
  const double error = std::abs(grid[line * line / 2] - 1.0 / 16);
  show("Poisson problem, 1500 x 1500", "error", error, [&] { ozr_pde_solve(pde, grid.data(), nullptr); });
  ozr_pde_free(pde);
}

// Five-point differences on a square grid, by compressed rows
struct Grid {
  // side must stay declared before n, because members are initialized in this order and n is
  // computed from side.
  int64_t side, n = side * side;
  std::vector<int64_t> start{0}, column;
  std::vector<double> value;

  explicit Grid(int64_t points) : side(points) {
    start.reserve(n + 1), column.reserve(5 * n), value.reserve(5 * n);
    for (int64_t i = 0; i < n; ++i) {
      // The index j may lie outside the grid when inside is false; it is then dropped unused. The
      // calls below go by ascending j, so the columns of a row are sorted.
      const auto add = [&](bool inside, int64_t j, double entry) {
        if (inside) column.push_back(j), value.push_back(entry);
      };
      add(i >= side, i - side, -1);
      // Without the tests on i % side, the end of one grid line would be joined to the start of
      // the next, such as points 1999 and 2000 for side 2000.
      add(i % side > 0, i - 1, -1);
      add(true, i, 4);
      add(i % side < side - 1, i + 1, -1);
      add(i < n - side, i + side, -1);
      // start began with a 0, so row i lies from start[i] up to, but not including, start[i + 1].
      start.push_back(static_cast<int64_t>(column.size()));
    }
  }
};

// The static grid is built by the first caller and lives until the program ends. Callers get the
// same object, so a change by one would reach the others.
Grid& wide_grid() {  // takes longer to make than to use
  static Grid grid(2000);
  return grid;
}

void sparse_product() {
  Grid& grid = wide_grid();
  std::vector<double> x(grid.n, 1.0), y(grid.n);
  const double one = 1, zero = 0;
  const auto product = [&] {
    ozr_spblas_ozr_dcsrmv("N", &grid.n, &grid.n, &one, "GLNC", grid.value.data(), grid.column.data(), grid.start.data(),
                          grid.start.data() + 1, x.data(), &zero, y.data());
  };
  product();
  show("sparse product, 4 million rows", "error", std::abs(y[0] - 2) + std::abs(y[grid.n / 2 + 7]), product);
}

void analysed_product() {  // the same matrix in a handle that knows what is coming
  Grid& grid = wide_grid();
  std::vector<double> x(grid.n, 1.0), y(grid.n);
  const ozr_sparse_descriptor general{OZR_SPARSE_GENERAL, OZR_SPARSE_FULL, OZR_SPARSE_NON_UNIT};
  ozr_sparse_matrix_i8* a = nullptr;
  int analysed_for = 0;
  const auto product = [&] {
    // analysed_for starts at 0, so the first call always makes the handle. When show changes the
    // thread count, the next run makes it again, and that run's time includes the analysis.
    if (analysed_for != ozr_serv_get_max_threads()) {  // an analysis keeps its number of threads
      analysed_for = ozr_serv_get_max_threads();
      ozr_sparse_destroy_i8(a);
      ozr_sparse_d_create_csr_i8(&a, 0, grid.n, grid.n, grid.start.data(), grid.start.data() + 1, grid.column.data(),
                                 grid.value.data());
      ozr_sparse_set_mv_hint_i8(a, OZR_SPARSE_PLAIN, general, 1000);
      ozr_sparse_optimize_i8(a);
    }
    ozr_sparse_d_mv_i8(OZR_SPARSE_PLAIN, 1.0, a, general, x.data(), 0.0, y.data());
  };
  product();
  show("the same after an analysis", "error", std::abs(y[0] - 2) + std::abs(y[grid.n / 2 + 7]), product);
  ozr_sparse_destroy_i8(a);
}

void direct_solver() {  // analysis, factorization and solve, for a solution of ones
  Grid grid(300);
  std::vector<double> b(grid.n), x(grid.n);
  // Row sums are the right side for a solution of ones.
  for (int64_t i = 0; i < grid.n; ++i)
    for (int64_t p = grid.start[i]; p < grid.start[i + 1]; ++p) b[i] += grid.value[p];
  void* handle[OZR_SOLVER_WORDS] = {};
  // handle and params live outside run because they carry the solver's state from one phase to the
  // next, up to the release after the timing.
  int64_t params[OZR_SOLVER_WORDS] = {};
  params[OZR_SOLVER_ZERO_BASED] = 1;
  const auto run = [&](int64_t phase) {
    const int64_t one = 1, quiet = 0, type = OZR_SOLVER_REAL_GENERAL;
    int64_t error = 0;
    ozr_qbx_quorbex(handle, &one, &one, &type, &phase, &grid.n, grid.value.data(), grid.start.data(),
                    grid.column.data(), nullptr, &one, params, &quiet, b.data(), x.data(), &error);
  };
  run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE);
  double error = 0;
  for (const double value : x) error = std::max(error, std::abs(value - 1));
  show("sparse system, 90000 unknowns", "error", error, [&] { run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE); });
  run(OZR_SOLVER_RELEASE);
}

void sparse_least_squares() {  // heights of a grid from their differences and the first one, by QR
  const int64_t side = 300, n = side * side;
  const std::vector<double> heights = waves(n);
  // The first equation, x[0] = heights[0], is already in place. Differences alone would leave a
  // constant free, and the matrix would lack full column rank.
  std::vector<int64_t> start{0, 1}, column{0};
  std::vector<double> value{1}, b{heights[0]}, x(n);
  // At the right edge j is set to n, and below the last line i + side is at least n, so one test
  // skips both. This leaves 1 + 2 * 300 * 299 = 179401 equations. They agree with each other, so
  // the fit must return the heights themselves.
  for (int64_t i = 0; i < n; ++i)
    for (const int64_t j : {i % side < side - 1 ? i + 1 : n, i + side}) {
      if (j >= n) continue;
      column.insert(column.end(), {i, j});
      value.insert(value.end(), {-1, 1});
      start.push_back(std::ssize(column));
      b.push_back(heights[j] - heights[i]);
    }
  const int64_t m = std::ssize(b);
  const ozr_sparse_descriptor general{OZR_SPARSE_GENERAL, OZR_SPARSE_FULL, OZR_SPARSE_NON_UNIT};
  ozr_sparse_matrix_i8* a = nullptr;
  ozr_sparse_d_create_csr_i8(&a, 0, m, n, start.data(), start.data() + 1, column.data(), value.data());
  const auto fit = [&] {
    ozr_sparse_d_qr_i8(OZR_SPARSE_PLAIN, a, general, OZR_SPARSE_BY_COLUMNS, 1, x.data(), n, b.data(), m);
  };
  fit();
  double error = 0;
  for (int64_t i = 0; i < n; ++i) error = std::max(error, std::abs(x[i] - heights[i]));
  show("least squares, 90000 unknowns", "error", error, fit);
  ozr_sparse_destroy_i8(a);
}

void sparse_eigenvalues() {  // the largest of a grid is known
  Grid grid(150);
  ozr_sparse_matrix_i8* a = nullptr;
  ozr_sparse_d_create_csr_i8(&a, 0, grid.n, grid.n, grid.start.data(), grid.start.data() + 1, grid.column.data(),
                             grid.value.data());
  int64_t pm[OZR_EIGEN_WORDS] = {0, 8, 0, 0, 0, 0, 1, 0, 0}, found = 0;
  std::vector<double> values(6), residuals(6), vectors(6 * grid.n);
  const auto solve = [&] {
    ozr_sparse_d_ev_i8("L", pm, a, {OZR_SPARSE_GENERAL, OZR_SPARSE_FULL, OZR_SPARSE_NON_UNIT}, 6, &found, values.data(),
                       vectors.data(), residuals.data());
  };
  solve();
  // The eigenvalues are 4 - 2 cos(..) - 2 cos(..), and both cosines are least at -cos(pi / (side +
  // 1)). For side 150 that gives about 7.9991. The check expects it in values[5], the last of the
  // six.
  const double largest = 4 + 4 * std::cos(std::acos(-1.0) / (grid.side + 1));
  show("6 eigenpairs, 22500 sparse rows", "error", std::abs(values[5] - largest), solve);
  ozr_sparse_destroy_i8(a);
}

void shortest_paths() {  // one round over all edges: the least distance over every neighbour
  Grid& grid = wide_grid();
  // The column numbers are narrowed to 32 bits, which 4 million points fit easily. Each edge has
  // length 1, and 9 stands for a point not reached yet.
  std::vector<int32_t> column(grid.column.begin(), grid.column.end()), length(column.size(), 1), distance(grid.n, 9);
  distance[grid.side + 1] = 0;
  graph_matrix_handle* a = nullptr;
  graph_vector_handle *x = nullptr, *y = nullptr;
  ozr_graph_matrix_create_internal(&a);
  ozr_graph_vector_create_internal(&x);
  ozr_graph_vector_create_internal(&y);
  ozr_graph_matrix_set_csr_internal(a, grid.n, grid.n, grid.start.data(), OZR_GRAPH_INDEX64, column.data(),
                                    OZR_GRAPH_INDEX32, length.data(), OZR_GRAPH_INT32);
  ozr_graph_vector_set_dense_internal(x, grid.n, distance.data(), OZR_GRAPH_INT32);
  // Min-plus puts the least of length + distance into y and reads from x, so repeated rounds do
  // the same work. Point side + 1 at distance 0 is a neighbour of point 1, which must get 0 + 1 =
  // 1.
  const auto round = [&] { ozr_graph_mxv_internal(y, nullptr, 0, OZR_GRAPH_MIN_PLUS_INT32, a, x, nullptr, 0, 0); };
  round();
  int64_t length_of_y = 0;
  int32_t type = 0;
  void* values = nullptr;
  ozr_graph_vector_get_dense_internal(y, &length_of_y, &values, &type);
  // With no values to read, the error is reported as 1 rather than through a null pointer.
  const double error = values ? std::abs(static_cast<int32_t*>(values)[1] - 1.0) : 1.0;
  show("shortest paths, 20 million edges", "error", error, round);
  ozr_graph_vector_destroy_internal(&y);
  ozr_graph_vector_destroy_internal(&x);
  ozr_graph_matrix_destroy_internal(&a);
}

}  // namespace

int main() {
  // Each job takes the memory of the one before: making new pages would take longer than most jobs.
  mallopt(M_MMAP_MAX, 0);
  // A threshold of -1 turns off trimming, so freed memory at the top of the heap stays with the
  // process. The setting above keeps large blocks on that heap in the first place.
  mallopt(M_TRIM_THRESHOLD, -1);
  std::printf("%-34s %13s %10d cores %8s\n", "", "1 core", ozr_serv_get_max_threads(), "speed-up");
  vector_update();
  matrix_product();
  linear_system();
  eigenvalues();
  fourier_transforms();
  poisson_problem();
  sparse_product();
  analysed_product();
  direct_solver();
  sparse_least_squares();
  sparse_eigenvalues();
  shortest_paths();
}
