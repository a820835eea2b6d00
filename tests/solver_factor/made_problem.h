// A matrix with its structure made by hand, for direct calls of the drivers: two leaves that reach scattered rows, and
// a dense top of two supernodes.
#pragma once

#include <functional>
#include <numeric>

#include "core/solver/kernels/factor.h"
#include "core/solver/kernels/solve.h"
#include "core/solver/threaded/factor.h"
#include "support/matrices.h"

namespace ozr::test {

using namespace solver;

// The forms in which the input values reach a driver. With scaled, every value is stored divided
// by its scales, so a driver must multiply them back to arrive at `a`. The two block forms fix the
// block size at 3 and differ in the order of the nine values of a block.
enum class Given { scalars, scaled, blocks_by_columns, blocks_by_rows };

struct Shape {
  // With the defaults the matrix has 2 * 5 + 2 * 7 = 24 block columns.
  int64_t leaf = 5, top = 7;  // blocks in a supernode
  Storage storage = Storage::scalar;
  Given given = Given::scalars;
};

// The constructor lays out the structure, fills the dense `a` on it and maps each input value to
// its place in the factor. factor() has a driver build l and u from that map, and backward_error()
// solves with them through the kernels and measures against `a`, so factor() must come first. The
// lists that begin with {1} count from 1; row_offset, update_start and input_start count from 0.
template <class I, class T>
struct MadeProblem {
  using R = real_t<T>;
  using Entry = std::function<T(int64_t i, int64_t j)>;

  Method method;
  Shape shape;
  I n, block_size, supernodes = 4, error = 0, replaced = 0, positive = 0, negative = 0;
  I threads = 1, schur_mode = 0, work_size = 0;  // 0: as much as the kernels take
  R tolerance = std::sqrt(std::numeric_limits<R>::epsilon());
  Dense<T> a;  // what is factored, after any scaling
  std::vector<I> first, index, update_source, update_rows, new_to_old, pivots, column_pivots;
  std::vector<int64_t> block_first{1}, index_start{1}, row_offset, l_start{1}, u_start{1}, value_start{1};
  std::vector<int64_t> update_start{0}, l_position, u_position, input_start;
  std::vector<I> l_entries{1}, u_entries{1}, input_position, input_row, input_column;
  std::vector<R> scales;
  std::vector<T> values, l, u, schur, input_diagonal, factor_diagonal;
  std::vector<T> work;  // longer than the drivers are told

  // Of a symmetric matrix `entry` is asked for the lower triangle.
  MadeProblem(Method m, Shape s, const Entry& entry) : method(m), shape(s), n(2 * s.leaf + 2 * s.top) {
    const bool in_blocks = s.given == Given::blocks_by_columns || s.given == Given::blocks_by_rows;
    block_size = in_blocks ? 3 : 1;
    // Variable blocks take the sizes 1, 2, 2 over and over, since b * b % 3 is 0, 1, 1 for b = 0,
    // 1, 2.
    for (int64_t b = 0; b < n; ++b)
      block_first.push_back(block_first[b] + (s.storage == Storage::vbsr ? 1 + b * b % 3 : block_size));
    // The defaults give 1, 6, 11, 18, 25. The fifth entry is one past the end, so first[k + 1]
    // also holds for the last supernode.
    for (int64_t b : {int64_t{0}, s.leaf, 2 * s.leaf, 2 * s.leaf + s.top, int64_t{n}}) first.push_back(b + 1);
    for (int64_t b = 0; b < n; ++b) new_to_old.push_back(n - b);
    // Powers of two from 1/4 to 4, so dividing a value by its scales and multiplying it back does
    // not round. The second half holds the row scales of an unsymmetric matrix.
    for (int64_t b = 0; b < 2 * n; ++b) scales.push_back(R(1 << b % 5) / 4);
    make_lists();
    a = Dense<T>(order(), order());
    for_blocks([&](int64_t, int64_t i, int64_t j, int64_t) {
      for_scalars(i, j, [&](int64_t row, int64_t column) {
        // Each pair of scalars is set once, from its lower member, so the structure of `a` is
        // symmetric even where its values are not.
        if (row < column) return;
        a(row, column) = row == column && method.hermitian ? T(std::real(entry(row, row))) : entry(row, column);
        if (row > column) a(column, row) = method.has_u() ? entry(column, row) : mirror(a(row, column));
      });
    });
    // The map reads `a`, which must be complete by now. Both calls append to the same input lists,
    // so the entries of U follow those of L.
    make_map(false);
    if (method.has_u()) make_map(true);
  }

  int64_t order() const { return block_first[n] - 1; }

  template <class Arguments>
  void factor_by() {
    // A NaN in every place of the factor and the workspace carries into the result if a driver or
    // kernel reads what nobody wrote.
    const T junk = std::numeric_limits<R>::quiet_NaN();
    const I unsymmetric = method.has_u(), sign = method.hermitian ? -1 : 1, quiet = 0, one = 1, two = 2;
    const I kind = method.kind == Kind::cholesky ? 0 : 2, paired = method.kind == Kind::bunch_kaufman;
    const I scaled = shape.given == Given::scaled, marked = 2 * shape.top;
    // Supernodes 1 and 3 have as many blocks as 0 and 2, but with variable blocks their widths can
    // differ by one scalar; the 3 more covers that.
    const I kernels_take = factor_work_size<T>(method, std::max(view().width(0), view().width(2)) + 3, order());
    const I given = work_size ? work_size : kernels_take;
    const int64_t total_work = 4 * n * order(), schur_order = order() - view().first_column(2);
    // A work_size below what the kernels take shrinks the figure the driver is told, not the
    // memory behind it.
    work.assign(threads * std::max(given, kernels_take) * block_size * block_size, junk);
    std::vector<int64_t> maps(threads * n), rows(threads * n);
    std::vector<I> ready(4, shape.given == Given::blocks_by_rows), node_order(4), column_supernode;
    // The counts must agree with make_lists(): the leaves receive no updates, supernode 3 those of
    // both leaves, supernode 4 those of all three before it.
    const std::vector<I> update_count{0, 0, 2, 3}, list{2, -1, 3, 4}, parent{3, 3, 4, 0}, tree{1, 1, 2, 2, 3, 4, 3, 4};
    // resize() fills just the places it adds, so each turn marks the columns of supernode k + 1
    // and leaves the earlier ones alone.
    for (int k = 0; k < 4; ++k) column_supernode.resize(first[k + 1] - 1, k + 1);
    // view() serves here for its layout alone, while l and u may still be empty; the start of
    // supernode 4, one past the last, is the length of the whole array.
    l.assign(view().l_start(4), junk), u.assign(view().u_start(4), junk), schur.assign(schur_order * schur_order, junk);
    pivots.resize(order()), column_pivots.resize(order());
    input_diagonal.resize(order()), factor_diagonal.resize(order());

    // clang-format off
    Arguments x{.col_index = input_column.data(), .values = values.data(), .thread_count = &threads, .n = &n,
        .supernode_count = &supernodes, .total_work = &total_work, .supernode_index_start = index_start.data(),
        .supernode_index = index.data(), .factor_column_start = l_start.data(), .l_values = l.data(),
        .thread_index_map = maps.data(), .thread_update_rows = rows.data(), .thread_work_size = &given,
        .thread_work = work.data(), .update_count = update_count.data(), .update_list_start = update_start.data(),
        .column_supernode = column_supernode.data(), .supernode_first = first.data(), .column_pivots = pivots.data(),
        .map_column_start = l_entries.data(), .map_factor_pos = l_position.data(),
        .map_input_pos = input_position.data(), .new_to_old = new_to_old.data(), .msglvl = &quiet, .error = &error,
        .u_column_start = u_start.data(), .u_values = u.data(), .u_map_column_start = u_entries.data(),
        .u_map_factor_pos = u_position.data(), .column_fct_info = column_pivots.data(), .replaced_pivots = &replaced,
        .fct_tolerance = &tolerance, .scale_factors = scales.data(), .pivot_kind = &paired, .scaling_on = &scaled,
        .negative_pivots = &negative, .positive_pivots = &positive, .map_input_row = input_row.data(),
        .ready_count = ready.data(), .update_source = update_source.data(), .update_row_count = update_rows.data(),
        .unsymmetric = &unsymmetric, .factor_kind = &kind, .conjugation_sign = &sign, .block_size = &block_size};
    // clang-format on
    if constexpr (requires { x.block_first; }) {
      // The argument types differ in their fields, and naming one that a type lacks would not
      // compile, hence the test for it.
      x.block_first = block_first.data(), x.vbsr_value_start = value_start.data();
      x.vbsr_row_offset = row_offset.data(), x.vbsr_input_value_start = input_start.data();
    }
    if constexpr (requires { x.node_order; }) {
      x.subtree_ranges = tree.data(), x.subtree_count = &two;
      x.node_order = node_order.data(), x.super_parent = parent.data();
    } else {
      x.supernode_order = list.data(), x.schur_mode = &schur_mode, x.schur_size = &marked,
      x.schur_matrix = schur.data();
      x.export_diagonal = &one, x.input_diagonal = input_diagonal.data(), x.factor_diagonal = factor_diagonal.data();
    }
    threaded::factor(x);
  }
  void factor(bool by_tree = false) {
    using namespace threaded;
    if (varying()) by_tree ? factor_by<FactorVbsrByTree<I, T>>() : factor_by<FactorVbsrByList<I, T>>();
    else by_tree ? factor_by<FactorByTree<I, T>>() : factor_by<FactorByList<I, T>>();
  }

  // Works in place on its copy of the right side, in the order of the factor and without scales,
  // because `a` is already the matrix after both. The forward sweep needs the supernodes in rising
  // order, the backward sweep in falling order.
  Dense<T> solve(Dense<T> x) {
    std::vector<T> work(solve_work_size<T>(order(), 1));
    const Sweep<T> sweep{method, Op::plain, work.data()};
    const Columns<T> column{x.ptr(), 1, order()};
    for (int k = 0; k < 4; ++k) forward(sweep, view().panel(k), column, column);
    for (int k = 0; k < 4; ++k) diagonal(sweep, view().panel(k), column);
    for (int k = 3; k >= 0; --k) backward(sweep, view().panel(k), column);
    return x;
  }
  // In units of the rounding error.
  double backward_error() {
    const Dense<T> b = random_matrix<T>(order(), 1, 5), x = solve(b), found = multiply(a, x);
    double size = 0;
    for (const T& value : x.data) size += std::abs(value);
    // The 1 keeps the divisor from vanishing when the solution is zero.
    return difference(found, b) / (size + 1) / std::numeric_limits<R>::epsilon();
  }

  // The view points into the vectors of this object, so take a new one after anything that resizes
  // them.
  FactorView<I, T> view() {
    Layout<I> layout{4, first.data(), index_start.data(), index.data(), l_start.data(), u_start.data(), block_size};
    if (varying()) layout.block_first = block_first.data(), layout.vbsr_value_start = value_start.data();
    return {layout, l.data(), u.data(), pivots.data(), column_pivots.data()};
  }

 private:
  bool varying() const { return shape.storage == Storage::vbsr; }
  int64_t size(int64_t block) const { return block_first[block + 1] - block_first[block]; }
  T mirror(T x) const { return method.hermitian ? conjugate(x) : x; }

  void make_lists() {
    for (int k = 0; k < 4; ++k) {
      int64_t height = 0;
      for (int64_t b = first[k] - 1; b < n; ++b) {
        // The first leaf skips every third block of the top and the second leaf one in forty,
        // which leaves gaps in their row lists. Blocks of the other leaf lie below 2 * leaf and
        // are not reached.
        const bool reached = b >= 2 * shape.leaf && (k == 0 ? b % 3 != 1 : k > 1 || b % 40 != 7);
        // The first and the last block of the top stay in every list. Each leaf thus reaches both
        // top supernodes, as the fixed update counts in factor_by() require.
        if (b >= first[k + 1] - 1 && !reached && b != first[2] - 1 && b != n - 1) continue;
        index.push_back(b + 1), row_offset.push_back(height), height += size(b);
      }
      index_start.push_back(index.size() + 1);
      const int64_t count = index_start[k + 1] - index_start[k], own = first[k + 1] - first[k];
      const int64_t below = height - (block_first[first[k + 1] - 1] - block_first[first[k] - 1]);
      for (int64_t b = first[k] - 1; b < first[k + 1] - 1; ++b) {
        // l_start counts blocks and value_start scalars. With the defaults the first leaf holds 5
        // blocks of its own and 10 of the top, so its columns start at 1, 16, 31 in L and at 1,
        // 11, 21 in U.
        l_start.push_back(l_start[b] + count), value_start.push_back(value_start[b] + height * size(b));
        u_start.push_back(u_start[b] + (varying() ? below * size(b) : count - own));
      }
      for (int d = 0; d < k && k > 1; ++d) {
        const auto end = index.begin() + index_start[d + 1] - 1;
        update_source.push_back(d + 1);
        // Counts the rows of d from the first column of k to the end of the list, those beyond k
        // included. With the defaults the first leaf gives 10 rows to supernode 3 and 5 to
        // supernode 4.
        update_rows.push_back(end - std::lower_bound(index.begin() + index_start[d] - 1, end, first[k]));
      }
      update_start.push_back(update_source.size());
    }
  }

  // visit(supernode, block row, block column, place in the list); a column's diagonal block comes first.
  template <class Visit>
  void for_blocks(Visit visit) const {
    for (int k = 0; k < 4; ++k)
      for (int64_t j = first[k] - 1, count = index_start[k + 1] - index_start[k]; j < first[k + 1] - 1; ++j)
        for (int64_t turn = 0; turn < count; ++turn) {
          // Starts at the diagonal and wraps round: the second column of a supernode with 15 rows
          // visits places 1 to 14 and then 0, so blocks above the diagonal come last.
          const int64_t place = (turn + j - (first[k] - 1)) % count;
          visit(k, index[index_start[k] - 1 + place] - 1, j, place);
        }
  }
  template <class Visit>
  void for_scalars(int64_t i, int64_t j, Visit visit) const {
    for (int64_t column = block_first[j] - 1; column < block_first[j + 1] - 1; ++column)
      for (int64_t row = block_first[i] - 1; row < block_first[i + 1] - 1; ++row) visit(row, column);
  }

  void add_entry(bool of_u, int64_t position, int64_t row_scale, int64_t column_scale) {
    (of_u ? u_position : l_position).push_back(position);
    // The start is the present length of `values`, so add_entry() must run before the values of
    // the entry are appended.
    input_position.push_back(input_position.size() + 1), input_start.push_back(values.size());
    input_row.push_back(row_scale), input_column.push_back(column_scale);
  }

  // Every third entry of a symmetric matrix is given in the other triangle.
  void make_map(bool of_u) {
    std::vector<I>& entries = of_u ? u_entries : l_entries;
    entries.resize(n + 1);
    for_blocks([&](int64_t k, int64_t i, int64_t j, int64_t place) {
      const int64_t own = first[k + 1] - first[k];
      // The diagonal square of an unsymmetric supernode lies whole in L, and U takes just the rows
      // below it. A symmetric matrix gives its lower blocks alone.
      const bool wanted = of_u ? place >= own : method.has_u() || i >= j;
      // A negative position marks a value that comes from the other triangle, as for i = 4, j = 2,
      // where the sum 6 divides by 3.
      const bool mirrored = !method.has_u() && i != j && (i + j) % 3 == 0;
      const int64_t sign = mirrored ? -1 : 1;
      if (wanted && block_size > 1) {
        add_entry(of_u, of_u ? u_start[j] + place - own : sign * (l_start[j] + place), 1, 1);
        const bool other_side = of_u || mirrored, by_rows = shape.given == Given::blocks_by_rows;
        // for_scalars() runs down columns. Passing the blocks exchanged and swapping each pair
        // back makes it run along rows instead; for a block of the other side the two exchanges
        // cancel.
        for_scalars(other_side != by_rows ? j : i, other_side != by_rows ? i : j, [&](int64_t row, int64_t column) {
          if (by_rows) std::swap(row, column);
          // The strict lower triangle of a symmetric diagonal block holds a wrong number, so a
          // driver that reads it gets a wrong factor.
          values.push_back(i == j && row > column && !method.has_u() ? T(99) : a(row, column));
        });
      } else if (wanted) {
        const int64_t height = view().height(k), width = view().width(k), left = view().first_column(k);
        for_scalars(i, j, [&](int64_t row, int64_t column) {
          const int64_t top = row_offset[index_start[k] - 1 + place] + row - (block_first[i] - 1);
          // Positions count from 1 down the columns of the supernode. Those in U leave out the
          // rows of the diagonal square, hence the shorter column and the width taken off.
          add_entry(of_u,
                    of_u ? view().u_start(k) + 1 + top - width + (column - left) * (height - width)
                         : sign * (view().l_start(k) + 1 + top + (column - left) * height),
                    i + 1, (i + j) % n + 1);
          // The column scale is found through the index just appended, which is not j, or through
          // new_to_old for a mirrored entry. For n = 24, i = 12, j = 1 the index is 14, the
          // symmetric scales are 2 and 1, and half the entry is stored.
          const R scale = scales[(mirrored ? new_to_old[j] : input_column.back()) - 1] * scales[i + n * method.has_u()];
          values.push_back((of_u || mirrored ? a(column, row) : a(row, column)) /
                           (shape.given == Given::scaled ? scale : 1));
        });
      }
      entries[j + 1] = (of_u ? u_position : l_position).size() + 1;
    });
  }
};

}  // namespace ozr::test
