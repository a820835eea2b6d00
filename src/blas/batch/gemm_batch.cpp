// Many multiplies in one call: C_i := alpha*op(A_i)*op(B_i) + beta*C_i. ozr_blas_?gemm_batch takes groups with lists of
// matrices, ?gemm_batch_strided one group at equal distances, ?gemm3m_batch saves a quarter of the complex products.
#include "blas/batch/groups.h"
#include "blas/gemm/degenerate.h"
#include "common/road.h"
#include "ozr/blas_batch.h"

namespace ozr::blas {
namespace {

template <class T>
struct Matrices {  // a list, or the first one and the distance to the next
  T* const* list;
  T* first = nullptr;
  int64_t stride = 0;
  T* operator[](int64_t i) const { return list ? list[i] : first + i * stride; }
};

template <class T>
struct GemmBatch {
  const char *transa, *transb;  // these and the integers and factors: one for each group
  Integers m, n, k;
  const T* alpha;
  Matrices<const T> a;
  Integers lda;
  Matrices<const T> b;
  Integers ldb;
  const T* beta;
  Matrices<T> c;
  Integers ldc;
  BatchGroups groups;

  // i counts through the whole batch, as BatchWalk reports it, and not within the group: after a
  // first group of 3 matrices, the next group begins with g = 1, i = 3.
  GemmArguments<T> product(int64_t g, int64_t i) const {
    return {transa + g, transb + g, m[g], n[g], k[g], alpha[g], a[i], lda[g], b[i], ldb[g], beta[g], c[i], ldc[g]};
  }
  double weight(int64_t g) const { return static_cast<double>(m[g]) * n[g] * k[g]; }
  int64_t threads() const {
    return batch_threads<T>(groups, [&](int64_t g) { return (is_complex<T> ? 8 : 2) * weight(g); });
  }
};

// How one product is computed: serial for a thread's own share of the batch, threaded where the
// product may have a team to itself. knows_vectors opens the way to multiply_vectors, which
// ThreeProducts never takes.
struct General {
  static constexpr bool knows_vectors = true;
  template <class T>
  static void serial(const GemmArguments<T>& g) {
    g.run_serially();
  }
  template <class T>
  static void threaded(const GemmArguments<T>& g) {
    entry::gemm(g.transa, g.transb, &g.m, &g.n, &g.k, &g.alpha, g.a, &g.lda, g.b, &g.ldb, &g.beta, g.c, &g.ldc);
  }
};
struct ThreeProducts {
  static constexpr bool knows_vectors = false;
  template <class T>
  static void serial(const GemmArguments<T>& g) {
    kernel::gemm3m(g.transa, g.transb, &g.m, &g.n, &g.k, &g.alpha, g.a, &g.lda, g.b, &g.ldb, &g.beta, g.c, &g.ldc);
  }
  template <class T>
  static void threaded(const GemmArguments<T>& g) {
    entry::gemm3m(g.transa, g.transb, &g.m, &g.n, &g.k, &g.alpha, g.a, &g.lda, g.b, &g.ldb, &g.beta, g.c, &g.ldc);
  }
};

// Columns only: each matrix is a vector product.
template <class T>
void multiply_vectors(const GemmBatch<T>& x) {
  const BatchGroups& groups = x.groups;
  if (groups.count == 1 && groups.sizes[0] == 1) return multiply_column(x.product(0, 0));
  const auto rows = [&](int64_t g) { return x.m[g]; };
  const auto some_rows = [&](int64_t g, int64_t i, Range r) {
    multiply_column(x.product(g, i).tile(r, {0, 1}), [](auto... v) { kernel::gemv(v...); });
  };
  const int64_t threads = x.threads();
  // Matrices of a single group have the same sizes, so whole ones balance. Each is one line of the
  // sequence then, and the range says nothing about rows; hence {0, m}.
  if (groups.count == 1)
    return deal_chunks_of_matrices(threads, groups, [&](int64_t g, int64_t i, Range) { some_rows(g, i, {0, x.m[g]}); });
  const LineBlocks blocks(groups, rows);
  deal_ranges(std::min(threads, blocks.count()), blocks.count(), blocks, groups, rows, some_rows);
}

// Into how many pieces, and along which side of C, the matrices of a group are cut when there are few of them.
struct Cut {
  bool rows;
  int64_t length, pieces;

  // Aims at about one piece for each thread: two matrices of 1000 by 500 on 8 threads are cut by
  // rows into blocks of 250, so 4 pieces each.
  Cut(int64_t m, int64_t n, int64_t matrices, int64_t threads) : rows(m > n), length(rows ? m : n) {
    const int64_t most = rows ? 1920 : 256;
    int64_t block = std::max<int64_t>((length * matrices + threads - 1) / threads, 32);
    while (block > most) block /= 2;
    block = std::clamp<int64_t>(block, 1, std::max<int64_t>(length, 1));
    // Below 64 the count rounds down, which lengthens the pieces: 100 rows in blocks of 32 make 3
    // pieces, not 4.
    pieces = std::max<int64_t>(block >= 64 ? (length + block - 1) / block : length / block, 1);
  }
  Range piece(int64_t i, int64_t granule) const {
    if (pieces == 1) return {0, length};
    // Pieces grow to whole granules, so the last ones may be shorter or empty: those 100 rows at
    // granule 8 become 40, 40 and 20.
    const int64_t each = ((length + pieces - 1) / pieces + granule - 1) / granule * granule;
    return i * each < length ? Range{i * each, std::min(each, length - i * each)} : Range{};
  }
};

template <class Method, class T>
void multiply_pieces(const GemmBatch<T>& x, int64_t threads) {
  OZR_ROAD("batch.pieces");
  const BatchGroups& groups = x.groups;
  // Uses the threads asked for and not team.size: tasks is summed with these cuts, and each thread
  // must find the same ones.
  const auto cut = [&](int64_t g) { return Cut(x.m[g], x.n[g], groups.sizes[g], threads); };
  const auto pieces = [&](int64_t g) { return cut(g).pieces; };
  const int64_t tasks = groups.total(pieces);
  run_team(threads, [&](Team team) {
    BatchWalk(groups, pieces).visit(block_split(tasks, team.size, team.rank), [&](int64_t g, int64_t i, Range own) {
      const Cut c = cut(g);
      for (int64_t p = own.first; p < own.end(); ++p) {
        const Range part = c.piece(p, 64 / sizeof(T));
        if (part.empty()) continue;
        // Cutting C and never k gives each piece its own part of C to write, with no sums to add
        // up afterwards.
        Method::serial(c.rows ? x.product(g, i).tile(part, {0, x.n[g]}) : x.product(g, i).tile({0, x.m[g]}, part));
      }
    });
  });
}

// Whole matrices are better when those of the heaviest group fill the team and leave others enough to do.
template <class T>
bool whole_matrices_balance(const GemmBatch<T>& x, int64_t threads) {
  double largest = 0, total = 0;
  int64_t size = 0;
  for (int64_t g = 0; g < x.groups.count; ++g) {
    total += x.groups.sizes[g] * x.weight(g);
    if (x.weight(g) <= largest) continue;
    largest = x.weight(g);
    size = x.groups.sizes[g];
  }
  // The others must add more than about 5 percent to the heaviest group: 8 matrices of weight 1000
  // on 4 threads need over 421 beside them. A lone group never passes.
  return size % threads == 0 && 0.95 * total > size * largest;
}

// Tries the ways of sharing in this order: vectors, a lone product, whole matrices, blocks of
// rows, one matrix after another with threads inside, single matrices in turn, and pieces at last.
// Later tests build on the earlier ones having failed.
template <class Method, class T>
void gemm_batch(const GemmBatch<T>& x) {
  const BatchGroups& groups = x.groups;
  // Comes before the arrays are read: without groups they may hold nothing, and m[0] is read
  // below.
  if (groups.count < 1) return;
  // B must be a plain column here. Products with a negative m or without a positive k take the
  // general way.
  const auto is_column = [&](int64_t g) { return x.m[g] >= 0 && x.n[g] == 1 && x.k[g] > 0 && is(x.transb + g, 'N'); };
  if (Method::knows_vectors && groups.all(is_column)) return multiply_vectors(x);
  if (groups.count == 1 && groups.sizes[0] == 1) return Method::threaded(x.product(0, 0));

  const int64_t threads = x.threads(), first_m = x.m[0];
  const auto whole = [&](int64_t g, int64_t i, Range) { Method::serial(x.product(g, i)); };
  if (threads == 1 || (groups.count == 1 && threads <= groups.sizes[0]))
    return deal_chunks_of_matrices(threads, groups, whole);
  const auto rows = [&](int64_t g) { return x.m[g]; };
  // Blocks hold at least the rows of the tallest matrix: 10 matrices of 100 rows and 10 of 200
  // make 3000 lines in blocks of 288, so 11 blocks. With a negative m the count is 0, and the test
  // fails.
  if (const LineBlocks blocks(groups, rows); groups.count > 1 && blocks.count() >= threads) {
    OZR_ROAD("batch.rows");
    return deal_ranges(threads, blocks.count(), blocks, groups, rows, [&](int64_t g, int64_t i, Range r) {
      Method::serial(x.product(g, i).tile(r, {0, x.n[g]}));
    });
  }
  // A single group has fewer matrices than threads here. Large square ones, from 249 on with 8
  // threads, go one after another, each threaded inside.
  if (groups.count == 1 && first_m > 31 * threads && first_m == x.n[0] && first_m == x.k[0]) {
    for (int64_t i = 0; i < groups.sizes[0]; ++i) Method::threaded(x.product(0, i));
    return;
  }
  // Dealt one at a time in turn: as the size of the heaviest group is a multiple of the threads, a
  // full team gets equally many of its matrices each.
  if (whole_matrices_balance(x, threads)) return deal_single_matrices(threads, groups, whole);
  multiply_pieces<Method>(x, threads);
}

template <class Method, class T>
void grouped(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, ozr_in k, const T* alpha, const T* const* a,
             ozr_in lda, const T* const* b, ozr_in ldb, const T* beta, T* const* c, ozr_in ldc, ozr_in group_count,
             ozr_in group_size, int32_t int32_arrays) {
  const auto integers = [&](ozr_in array) { return Integers(array, int32_arrays != 0); };
  gemm_batch<Method, T>({transa,
                         transb,
                         integers(m),
                         integers(n),
                         integers(k),
                         alpha,
                         {a},
                         integers(lda),
                         {b},
                         integers(ldb),
                         beta,
                         {c},
                         integers(ldc),
                         {integers(group_count)[0], integers(group_size)}});
}

template <class T>
void strided(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, ozr_in k, const T* alpha, const T* a, ozr_in lda,
             ozr_in stridea, const T* b, ozr_in ldb, ozr_in strideb, const T* beta, T* c, ozr_in ldc, ozr_in stridec,
             ozr_in batch_size) {
  if (*batch_size < 1) return;
  const auto wide = [](ozr_in value) { return Integers(value, false); };
  // One group: the scalars serve as arrays of length 1, of which only index 0 is read, and
  // batch_size as the list of sizes.
  gemm_batch<General, T>({transa,
                          transb,
                          wide(m),
                          wide(n),
                          wide(k),
                          alpha,
                          {nullptr, a, *stridea},
                          wide(lda),
                          {nullptr, b, *strideb},
                          wide(ldb),
                          beta,
                          {nullptr, c, *stridec},
                          wide(ldc),
                          {1, wide(batch_size)}});
}

}  // namespace

#define EXPORT_GROUPED(name, Method, T)                               \
  extern "C" OZR_API void name(OZR_PARAMS(OZR_GEMM_BATCH_TYPES(T))) { \
    grouped<Method, T>(OZR_NAMES(OZR_GEMM_BATCH_TYPES(T)));           \
  }
#define EXPORT(p, T)                                   \
  EXPORT_GROUPED(ozr_blas_##p##gemm_batch, General, T) \
  OZR_EXPORT(void, ozr_blas_##p##gemm_batch_strided, strided<T>, OZR_GEMM_STRIDED_TYPES(T))
// For complex types only, and without a strided entry.
#define EXPORT_3M(p, T) EXPORT_GROUPED(ozr_blas_##p##gemm3m_batch, ThreeProducts, T)
OZR_FOR_ELEMENTS(EXPORT)
OZR_FOR_COMPLEX(EXPORT_3M)

}  // namespace ozr::blas
