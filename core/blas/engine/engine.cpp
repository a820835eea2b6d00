// The routines behind gemm_kernel_info and gemm_buffer_info.
#include "core/blas/engine/engine.h"

#include "core/blas/engine/products.h"
#include "core/blas/kernels.h"
#include "core/blas/small_multiply.h"

namespace ozr::core {
namespace {

using namespace ozr::blas;

// Fills the tables of function pointers through which the level-3 drivers work, for one element
// type. A driver asks first for the granules, then for the kernels, and for a buffer record if it
// shares packed panels; it may change that record until it calls allocate through it. The one-call
// kernels turn a call's context into a packed, unpacked or triangular product, while the packing
// kernels and packed_kernel do the same work in separate steps. Nothing is kept here: all state
// lies in the caller's records.
template <class T>
struct Engine {
  using Ctxt = const gemm_call_ctxt<T>*;
  using Matrix = const blas_matrix*;
  using Info = const gemm_kernel_info<T>*;

  static T* elements(Matrix m) { return reinterpret_cast<T*>(m->data); }
  // Target keeps only the pointer to `part`, so the Triangle must live until the product is done.
  static Target<T> target(Matrix c, const Triangle* part = nullptr) { return {elements(c), c->ld, part}; }

  static void scale_c(Matrix c, const T* beta) { scale(c->rows, c->cols, *beta, target(c)); }

  static void pack_a(Matrix source, Matrix packed, const T* alpha, const int64_t*) {
    // Only the data pointer of `packed` is read. It must stand at the start of a strip, with room
    // for source->rows rounded up to whole strips.
    pack(Lines<T>::of_a(*source), true, source->rows, source->cols, *alpha, elements(packed));
  }
  static void pack_b(Matrix source, Matrix packed, const T* alpha, const int64_t*) {
    // Lines of B are its columns, so columns are counted and rows are the depth, the reverse of
    // pack_a.
    pack(Lines<T>::of_b(*source), false, source->cols, source->rows, *alpha, elements(packed));
  }

  static void packed_kernel(const T* alpha, Matrix a, Matrix b, const T* beta, Matrix c) {
    // packed_product can only overwrite or add, so any other beta is applied beforehand. A driver
    // that splits the depth must pass beta 1 after the first block: 0.5 given twice would leave a
    // quarter of C.
    if (*beta != T(0) && *beta != T(1)) scale_c(c, beta);
    // Packed views are depth x extent, so a->rows is the depth. It must be the depth used in
    // packing, because the strip of row i is sought at i * depth.
    packed_product(c->rows, c->cols, a->rows, *alpha, elements(a), elements(b), *beta != T(0), target(c));
  }

  // C := alpha*A*B + beta*C, all of it or one triangle.
  static void general(T alpha, T beta, Matrix a, Matrix b, const Target<T>& c, int64_t m, int64_t n) {
    multiply(m, n, a->cols, alpha, General<T>{Lines<T>::of_a(*a), true}, General<T>{Lines<T>::of_b(*b), false}, beta,
             c);
  }

  // The rows of A are packed, and `shared` has memory for columns of B.
  static void with_shared_rows(T alpha, T beta, Matrix b, const Target<T>& c, int64_t m, int64_t n,
                               const gemm_buffer_info* shared) {
    // The depth comes from the packed view and is also the block depth below, so multiply_in makes
    // a single pass over it. Packed ignores the depth offset, and a second pass would read the
    // first strips again.
    const int64_t depth = shared->packed_a.rows;
    // Columns of B are packed at `base`, so packed_a must point to other memory by now, although
    // allocate sets it to `base`.
    multiply_in(Blocks{blocks<T>().rows, widest_panel<T>(), depth}, reinterpret_cast<T*>(shared->base), m, n, depth,
                alpha, Packed<T>{elements(&shared->packed_a)}, General<T>{Lines<T>::of_b(*b), false}, beta, c);
  }

  static void symmetric(Ctxt x, Matrix a, Matrix b, Matrix c) {
    const bool lower = (a->flags & flag::lower) != 0, hermitian = x->operation == Operation::hemm;
    // On the right the product is B*A: the general matrix b supplies the rows and the symmetric a
    // the columns, hence of_a(*b) and of_b(*a).
    if (x->side_code != side_right)
      multiply(c->rows, c->cols, a->rows, x->alpha, Symmetric<T>{Lines<T>::of_a(*a), lower, hermitian, true},
               General<T>{Lines<T>::of_b(*b), false}, x->beta, target(c));
    else
      multiply(c->rows, c->cols, a->rows, x->alpha, General<T>{Lines<T>::of_a(*b), true},
               Symmetric<T>{Lines<T>::of_b(*a), lower, hermitian, false}, x->beta, target(c));
  }

  static void triangular(Ctxt x, Matrix a, Matrix b) {
    if (b->rows < 1 || b->cols < 1) return;
    // Triangle and transposition are taken from the flags of the matrix, side and unit diagonal
    // from the context.
    const char *side = x->side_code == side_right ? "R" : "L", *uplo = a->flags & flag::lower ? "L" : "U";
    const char* trans = a->flags & flag::conjugated ? "C" : a->flags & flag::transposed ? "T" : "N";
    const char* diag = x->diag_code == diag_unit ? "U" : "N";
    const int64_t lda = std::max<int64_t>(1, a->ld), ldb = std::max<int64_t>(1, b->ld);
    const auto run = [&](auto kernel) {
      kernel(side, uplo, trans, diag, &b->rows, &b->cols, &x->alpha, elements(a), &lda, elements(b), &ldb);
    };
    // The lambdas put off the choice of the function for T until the argument types are known; a
    // bare overloaded name can't be passed to `run`.
    if (x->operation == Operation::trsm) run([](auto... args) { ozr::kernel::trsm(args...); });
    else run([](auto... args) { ozr::kernel::trmm(args...); });
  }

  static bool is_hermitian_update(Ctxt x) {
    return x->operation == Operation::herk || x->operation == Operation::her2k_pass;
  }

  static blas::GemmArguments<T> arguments(Ctxt x, Matrix a, Matrix b, Matrix c) {
    // The conjugated flag is tested first, since is_transposed() is true for it too and would turn
    // "C" into "T".
    const auto op = [](Matrix m) { return m->flags & flag::conjugated ? "C" : m->is_transposed() ? "T" : "N"; };
    return {op(a), op(b),       c->rows, c->cols, a->cols,     x->alpha, elements(a),
            a->ld, elements(b), b->ld,   x->beta, elements(c), c->ld};
  }

  static void plain(Ctxt x, Matrix a, Matrix b, Matrix c) {
    switch (x->operation) {
      case Operation::gemm:
        // A false result leads on to the packed product, which applies beta itself, so C must
        // still be untouched then.
        if (!cbwr::strict() && multiply_unpacked(arguments(x, a, b, c))) return;
        return general(x->alpha, x->beta, a, b, target(c), c->rows, c->cols);
      case Operation::symm:
      case Operation::hemm: return symmetric(x, a, b, c);
      case Operation::trmm:
      case Operation::trsm: return triangular(x, a, b);
      default: {
        // Diagonal 0 means that the block must begin on the diagonal of C.
        const Triangle part{x->uplo_code == uplo_lower, 0, is_hermitian_update(x)};
        return general(x->alpha, x->beta, a, b, target(c, &part), c->rows, c->cols);
      }
    }
  }
  static void whole(Ctxt x, Matrix a, Matrix b, Matrix c, const gemm_buffer_info* shared, Info) {
    if (shared && x->operation == Operation::gemm)
      return with_shared_rows(x->alpha, x->beta, b, target(c), c->rows, c->cols, shared);
    plain(x, a, b, c);
  }
  static int32_t triangle_hook(Ctxt x, Matrix, Matrix b, Matrix c, const int64_t* diagonal,
                               const gemm_buffer_info* shared, Info) {
    // Nothing has been written to C when this returns 1; the caller still has to compute the
    // triangle.
    if (!shared) return 1;  // blocks of full rectangles and one triangle are as good then
    // For a block that begins at row 300 and column 200 of C, *diagonal is 100: in a lower
    // triangle its row 0 keeps columns 0 to 100.
    const Triangle part{x->uplo_code == uplo_lower, *diagonal, is_hermitian_update(x)};
    with_shared_rows(x->alpha, x->beta, b, target(c, &part), c->rows, c->cols, shared);
    return 0;
  }

  // The offset uses the view's current rows as depth: with 336 rows, column 8 begins 2688 elements
  // on. resetMatrix sets the new sizes before it asks for the address, getSubmatrix asks the
  // source with its old ones.
  static char* strip_start(int64_t i, int64_t j, const blas_matrix* m) {
    return m->data + (i + j * m->rows) * m->element_size;
  }

  static void allocate(gemm_buffer_info* r) {
    const auto& k = strip_kernels<T>();
    const int64_t row_bytes = round_up(r->mb, k.rows) * r->kb * sizeof(T);
    const int64_t column_bytes = round_up(r->nb, k.columns) * r->kb * sizeof(T);
    // Three copies of 1000 bytes with no extra and alignment 128 take 128 + 3 * 1024 = 3200 bytes.
    // The leading term leaves room to shift the first slot. The alignment must not be 0, as
    // round_up divides by it.
    const auto slots = [&](int64_t bytes, int64_t extra, int64_t alignment) {
      return alignment + extra + r->copies * round_up(bytes + extra, alignment);
    };
    int64_t bytes = 0;
    switch (r->mode) {
      case gemm_buffer_info::packed_rows: bytes = row_bytes; break;
      case gemm_buffer_info::packed_columns: bytes = column_bytes; break;
      case gemm_buffer_info::column_slots: bytes = slots(column_bytes, r->extra_b, r->alignment_b); break;
      case gemm_buffer_info::row_slots: bytes = slots(row_bytes, r->extra_a, r->alignment_a); break;
      // Room for the columns of B that with_shared_rows packs at once; nb has no influence here.
      default: bytes = widest_panel<T>() * r->kb * sizeof(T);
    }
    r->base = static_cast<char*>(ozr_serv_allocate(bytes, 4096));
    // Both views start at `base` in every mode, so with slots the driver has to move them to its
    // own slot.
    r->packed_a.data = r->packed_b.data = r->base;
  }
  static void release(gemm_buffer_info* r) {
    if (r->base) ozr_serv_deallocate(r->base);
    // A second release then does nothing. The views keep the old address and must not be used any
    // more.
    r->base = nullptr;
  }
  // The data of a packed matrix follow its header, both on a multiple of 128 bytes.
  static void attach(char* packed_matrix, gemm_buffer_info* r) {
    // The unsigned negation gives the distance to the next multiple: address 200 moves on by 56 to
    // 256, an aligned one by 0. `base` isn't set, so release won't free the caller's matrix.
    char* const header = packed_matrix + -reinterpret_cast<uintptr_t>(packed_matrix) % 128;
    r->header = reinterpret_cast<int64_t*>(header);
    (r->mode == gemm_buffer_info::packed_columns ? r->packed_b : r->packed_a).data = header + 128;
  }

  static void map_thread_to_kernel(const gemm_thread_opts*, gemm_kernel_map* map) {
    const auto& k = strip_kernels<T>();
    *map = {};
    map->mr = map->unroll_m = map->mb_unit = k.rows;
    map->nr = map->unroll_n = k.columns;
    // Depth needs no filling up, unlike rows and columns.
    map->ku = 1;
  }
  // `map` may point into *info, as kernel_info has it: the new value is built completely before it
  // is assigned.
  static void initialize_kernel_info(Ctxt, Matrix, Matrix, Matrix, const gemm_kernel_map* map,
                                     gemm_kernel_info<T>* info) {
    *info = {{},      scale_c, pack_a, pack_b,       nullptr,       packed_kernel,
             nullptr, whole,   plain,  gemm_name<T>, triangle_hook, *map};
  }
  static void initialize_buffers(Matrix, Matrix, const gemm_kernel_map*, gemm_buffer_info* r) {
    const Blocks size = blocks<T>();
    // The views have no data until allocate or attach, and keep this depth when the driver changes
    // kb, so it must resize them too.
    const auto view = [&](int64_t extent) {
      return blas_matrix{nullptr,    size.depth, extent,      size.depth, {0, 0},
                         size.depth, sizeof(T),  flag::plain, strip_start};
    };
    *r = {nullptr,
          nullptr,
          view(size.rows),
          view(size.columns),
          gemm_buffer_info::work,
          size.rows,
          size.columns,
          size.depth,
          0,
          128,
          0,
          128,
          1,
          allocate,
          nullptr,
          attach,
          release};
  }
};

}  // namespace
}  // namespace ozr::core

// The names pasted here must match the declarations in engine.h, from which EngineSetup picks by
// element type.
#define DEFINE(p, T)                                                                                               \
  extern "C" {                                                                                                     \
  void ozr_blas_##p##gemm_map_thread_to_kernel(const ozr::blas::gemm_thread_opts* opts,                            \
                                               ozr::blas::gemm_kernel_map* map) {                                  \
    ozr::core::Engine<T>::map_thread_to_kernel(opts, map);                                                         \
  }                                                                                                                \
  void ozr_blas_##p##gemm_initialize_kernel_info(const ozr::blas::gemm_call_ctxt<T>* ctxt,                         \
                                                 const ozr::blas::blas_matrix* a, const ozr::blas::blas_matrix* b, \
                                                 const ozr::blas::blas_matrix* c,                                  \
                                                 const ozr::blas::gemm_kernel_map* map,                            \
                                                 ozr::blas::gemm_kernel_info<T>* info) {                           \
    ozr::core::Engine<T>::initialize_kernel_info(ctxt, a, b, c, map, info);                                        \
  }                                                                                                                \
  void ozr_blas_##p##gemm_initialize_buffers(const ozr::blas::blas_matrix* a, const ozr::blas::blas_matrix* b,     \
                                             const ozr::blas::gemm_kernel_map* map,                                \
                                             ozr::blas::gemm_buffer_info* record) {                                \
    ozr::core::Engine<T>::initialize_buffers(a, b, map, record);                                                   \
  }                                                                                                                \
  }
// Engine is instantiated only through these functions, once for each element type in the list.
OZR_FOR_ELEMENTS(DEFINE)
