// Products with packed operands. Plain packed matrices are ordinary operands of an ordinary multiply; with strips, a
// grid of tasks runs the kernels on them where they lie, and packs the other operand piece by piece.
//
// `Result` says what becomes of the sums. begin(rows, columns, c, ldc) prepares a block of C for the kernels and gives
// the beta of its first panel. A result that can't always take them in C also has direct(), and where that says no
// start(rows, columns, sums, ld) and finish(rows, columns, sums, ld, c, ldc) stand around the sums of a block.
#pragma once

#include <optional>

#include "blas/gemm/split_depth.h"
#include "blas/packed/pack.h"
#include "common/work.h"
#include "core/blas/packed/sums.h"

namespace ozr::blas::packed {

struct Operand {
  const char* letter;  // "P" for a packed matrix
  const void* data;
  int64_t ld;

  bool is_packed() const { return is(letter, 'P'); }
  bool is_blocked() const { return is_packed() && header_of(data)[layout] == blocked; }

  Operand as_matrix(int64_t rows, int64_t element_size) const {
    if (!is_packed()) return *this;
    const int64_t* const header = header_of(data);
    return {"N", static_cast<const char*>(data) + header[data_offset] * element_size,
            plain_ld(header[layout], rows, element_size)};
  }
};

template <class F>
struct Operands {
  gemm_kernel_info<typename F::Panel> info;
  gemm_buffer_info buffers;  // fresh
  int64_t kb;
  std::optional<Strips> a, b;
  blas_matrix plain_a, plain_b;  // where there are no strips
  typename F::Panel alpha;
};

// One thread's products of blocks, with memory for pieces of the operand that isn't packed yet.
template <class F>
class BlockProducts {
 public:
  using Panel = typename F::Panel;

  explicit BlockProducts(const Operands<F>& x) : x_(x), memory_(x.buffers) {
    if (x.a && x.b) return;
    memory_.mode = x.a ? gemm_buffer_info::packed_columns : gemm_buffer_info::packed_rows;
    memory_.kb = x.kb;
    memory_.allocate(&memory_);
    piece_ = x.a ? memory_.packed_b : memory_.packed_a;
    lines_ = x.a ? memory_.nb : memory_.mb;
  }
  ~BlockProducts() {
    if (memory_.base) memory_.release(&memory_);
  }
  BlockProducts(const BlockProducts&) = delete;

  // C := A*B + beta*C for a block that begins at granules, over a depth that begins at a panel.
  void multiply(Range rows, Range columns, Range depth, Panel beta, const blas_matrix& c) {
    if (memory_.base || (x_.a && x_.b)) in_pieces(rows, columns, depth, beta, c);
    else in_pieces_on_stack(rows, columns, depth, beta, c);
  }

 private:
  // When there is no other memory. Not inlined, or every product would reserve this much of the stack.
  [[gnu::noinline, gnu::cold]] void in_pieces_on_stack(Range rows, Range columns, Range depth, Panel beta,
                                                       const blas_matrix& c) {
    alignas(64) char few[128 << 10];
    const int64_t line_bytes = ceil_div(x_.kb, F::depth_a_step) * sizeof(Panel);
    const int64_t granule = x_.a ? x_.info.map.nr : x_.info.map.mr;
    lines_ = static_cast<int64_t>(sizeof few) / line_bytes / granule * granule;
    piece_.data = few;
    in_pieces(rows, columns, depth, beta, c);
    piece_.data = nullptr;
  }

  void in_pieces(Range rows, Range columns, Range depth, Panel beta, const blas_matrix& c) {
    const int64_t lines = x_.a ? columns.count : rows.count, step = x_.a && x_.b ? lines : lines_;
    const auto product = [&](int64_t s, int64_t p) {
      const Range part{s, std::min(step, lines - s)};
      const Range r = x_.a ? Range{0, rows.count} : part, q = x_.a ? part : Range{0, columns.count};
      const int64_t d = std::min(x_.kb, depth.end() - p);
      const blas_matrix to = getSubmatrix(r.first, r.count, q.first, q.count, c);
      const blas_matrix a = x_.a ? x_.a->part(p, d, rows.first + r.first, r.count)
                                 : pack(getSubmatrix(rows.first + r.first, r.count, p, d, x_.plain_a), d, r.count);
      const blas_matrix b = x_.b ? x_.b->part(p, d, columns.first + q.first, q.count)
                                 : pack(getSubmatrix(p, d, columns.first + q.first, q.count, x_.plain_b), d, q.count);
      const Panel factor = p == depth.first ? beta : Panel(1);
      x_.info.packed_kernel(&x_.alpha, &a, &b, &factor, &to);
    };
    // A panel of packed columns stays in the cache for all rows.
    if (!x_.a)
      for (int64_t p = depth.first; p < depth.end(); p += x_.kb)
        for (int64_t s = 0; s < lines; s += step) product(s, p);
    else
      for (int64_t s = 0; s < lines; s += step)
        for (int64_t p = depth.first; p < depth.end(); p += x_.kb) product(s, p);
  }

  blas_matrix pack(const blas_matrix& source, int64_t depth, int64_t count) {
    blas_matrix packed = piece_;
    packed.rows = depth;
    packed.cols = count;
    const Panel one = 1;
    (x_.a ? x_.info.pack_b : x_.info.pack_a)(&source, &packed, &one, nullptr);
    return packed;
  }

  const Operands<F>& x_;
  gemm_buffer_info memory_;
  blas_matrix piece_{};
  int64_t lines_ = 0;
};

template <class F>
struct Target {
  typename F::C* c;
  int64_t m, n, ld;
  typename F::C* at(Range rows, Range columns) const { return c + rows.first + columns.first * ld; }
};

template <class C>
blas_matrix block_of_c(C* c, int64_t ld, Range rows, Range columns) {
  return blas_initialize_matrix(nullptr, nullptr, nullptr, rows.count, columns.count, c, ld);
}

// The result of kernels that take any alpha and beta.
template <class T>
struct Scaled {
  T beta;
  T begin(Range, Range, T*, int64_t) const { return beta; }
};

template <class Result>
bool is_direct(const Result& result) {
  if constexpr (requires { result.direct(); }) return result.direct();
  else return true;
}

template <class F, class Result>
void multiply_strips(const Operands<F>& x, int64_t k, const gemm_thread_opts& opts, const Result& result,
                     const Target<F>& to) {
  using C = typename F::C;
  Grid g = choose_grid(to.m, to.n, k, x.info.map, x.buffers, x.kb, opts.domain_threads, opts.cpu_class, F::grid_rules);
  Panels<C> panels{nullptr, Panels<C>::padded(to.m), Panels<C>::padded(to.m) * to.n};
  WorkArray<C> memory;
  if (g.layers > 1 && is_direct(result)) memory = WorkArray<C>((g.layers - 1) * panels.stride, 4096);
  if (!memory) g.layers = 1, g.depth = k;
  panels.first = memory.data();

  OZR_ROAD("compute.strips");
  if (g.layers > 1) OZR_ROAD("compute.layers");
  const int64_t plane = g.m_tasks * g.n_tasks;
  run_team(std::min<int64_t>(opts.domain_threads, plane * g.layers), [&](Team team) {
    const auto for_each_task = [&](auto&& run) {
      for (int64_t t = team.rank; t < plane * g.layers; t += team.size) {
        const int64_t i = t % g.m_tasks * g.rows, j = t % plane / g.m_tasks * g.columns;
        run(Range{i, std::min(g.rows, to.m - i)}, Range{j, std::min(g.columns, to.n - j)}, t / plane);
      }
    };
    {
      BlockProducts<F> products(x);
      for_each_task([&](Range rows, Range columns, int64_t layer) {
        if constexpr (requires { result.direct(); })
          if (!result.direct())
            // The operand that isn't packed yet is packed once only.
            return core::multiply_through_sums(rows, columns,
                                               {x.a ? rows.count : x.buffers.mb, x.a ? x.buffers.nb : columns.count},
                                               {x.info.map.mr, x.info.map.nr}, result, to.at(rows, columns), to.ld,
                                               [&](Range r, Range q, auto beta, C* sums, int64_t ld) {
                                                 products.multiply(r, q, {0, k}, beta, block_of_c(sums, ld, r, q));
                                               });
        const Range depth{layer * g.depth, std::min(g.depth, k - layer * g.depth)};
        if (layer > 0) {
          C* const partial = panels.at(layer - 1, rows.first, columns.first);
          return products.multiply(rows, columns, depth, 0, block_of_c(partial, panels.ld, rows, columns));
        }
        C* const c = to.at(rows, columns);
        const auto beta = result.begin(rows, columns, c, to.ld);
        products.multiply(rows, columns, depth, beta, block_of_c(c, to.ld, rows, columns));
      });
    }
    if (g.layers == 1) return;
    team.barrier();
    for_each_task([&](Range rows, Range columns, int64_t layer) {
      sum_and_scale_matrices(rows.count, block_split(columns.count, g.layers, layer), C(1), to.at(rows, columns), to.ld,
                             panels.at(0, rows.first, columns.first), panels.ld, panels.stride, g.layers - 1);
    });
  });
}

// Either runs multiply(a, b), the ordinary multiply of matrices, or the product with strips.
template <class F, class Result, class Multiply>
void compute(Operand a, Operand b, int64_t k, typename F::Panel alpha, Result& result, const Target<F>& to,
             Multiply&& multiply) {
  if (to.m < 1 || to.n < 1) return;
  constexpr int64_t element_size = sizeof(typename F::A);
  const bool strips = k > 0 && (a.is_blocked() || b.is_blocked());
  if (!strips || !a.is_blocked()) a = a.as_matrix(to.m, element_size);
  if (!strips || !b.is_blocked()) b = b.as_matrix(k, element_size);
  if (!strips) return multiply(a, b);

  gemm_thread_opts opts = thread_options();
  opts.domain_threads = static_cast<int32_t>(threads_for_operations<typename F::A>(1.0 * to.m * to.n * k));
  Operands<F> x{F::kernels(opts), {}, 0, {}, {}, {}, {}, alpha};
  x.buffers = F::buffers(x.info);
  const auto attach = [&](const Operand& o, bool is_a, std::optional<Strips>& strips_of, blas_matrix& matrix) {
    if (!o.is_packed()) {
      matrix = blas_initialize_matrix(nullptr, nullptr, is(o.letter, 'N') ? "N" : "T", is_a ? to.m : k, is_a ? k : to.n,
                                      static_cast<const typename F::A*>(o.data), o.ld);
      if constexpr (F::stores_sums) result.use_matrix(is_a, matrix);
      return;
    }
    x.kb = header_of(o.data)[panel_depth];
    const Attached<F> found(x.buffers, x.info.map, is_a, is_a ? to.m : to.n,
                            static_cast<char*>(const_cast<void*>(o.data)), x.kb);
    strips_of = found.strips;
    if constexpr (F::stores_sums) result.use_sums(is_a, found.sums);
  };
  attach(a, true, x.a, x.plain_a);
  attach(b, false, x.b, x.plain_b);
  multiply_strips(x, k, opts, result, to);
}

}  // namespace ozr::blas::packed
