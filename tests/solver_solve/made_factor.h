// A factor of random values and pivots, made up without factoring anything, with the matrix that it stands for and
// the drivers' arguments for it.
#pragma once

#include <numeric>

#include "core/solver/factor_view.h"
#include "core/solver/threaded/solve.h"
#include "core/solver/tree_table.h"
#include "support/matrices.h"

namespace ozr::test {

using solver::Kind;
using solver::Method;
using solver::Op;
using solver::Stage;
using solver::Storage;

// Makes a supernodal factor from random numbers, keeps the same factor as lists of coordinates,
// and runs the solve drivers on it, so that a test can hold a solution against a product with the
// matrix. The constructor lays out supernodes and tree table, then the panels, then writes each
// value both into the drivers' arrays and into left_, middle_ and right_. times works from those
// three lists alone and never reads the arrays. The solve methods hand out pointers to members, so
// one object serves one solve at a time.
template <class T>
std::vector<Method> all_methods() {
  std::vector<Method> methods{{Kind::cholesky, is_complex<T>}, {Kind::diagonal}, {Kind::bunch_kaufman}, {Kind::lu}};
  // A real type would only repeat the methods above, so it has four and a complex type six.
  if (is_complex<T>) methods.insert(methods.end(), {{Kind::diagonal, true}, {Kind::bunch_kaufman, true}});
  return methods;
}

// Each domain gets one supernode for each of domain_widths, 70 blocks together by default, and an
// inner node one for each of node_widths, 36 blocks.
struct FactorShape {
  Storage storage = Storage::scalar;
  int domains = 2;
  std::vector<int> domain_widths{1, 2, 4, 5, 9, 10, 19, 20}, node_widths{33, 3};  // of supernodes, in blocks
};

// The order of the members matters: block_size_ and the flags at the end are initialised from
// method and storage, so these have to be declared before them.
template <class I, class T>
class MadeFactor {
 public:
  MadeFactor(Method method, const FactorShape& shape) : method(method), storage(shape.storage), domains(shape.domains) {
    // make_panels needs the bounds that make_tree sets, and fill writes through raw pointers into
    // the vectors, so it has to wait until they have their final sizes.
    make_tree(shape);
    make_panels();
    for (int64_t k = 0; k < supernodes; ++k) fill(view().panel(k));
  }

  // op(A) x, for whole columns.
  std::vector<T> times(std::vector<T> x, Op op = Op::plain) const {
    const bool plain = op == Op::plain;
    // A = left * middle * right, so the plain product applies right_ first. Transposing reverses
    // the order and swaps i and j, so left_ comes first then.
    for (const std::vector<Entry>* factor : {plain ? &right_ : &left_, &middle_, plain ? &left_ : &right_}) {
      std::vector<T> y(x.size());
      for (size_t first = 0; first < x.size(); first += rows)
        for (const auto& [i, j, value] : *factor)
          y[first + (plain ? i : j)] +=
              (op == Op::conjugate_transposed ? conjugate(value) : value) * x[first + (plain ? j : i)];
      x = y;
    }
    return x;
  }

  // The pivot of D that each row of the matrix has become.
  std::vector<T> pivot_of_rows() const {
    std::vector<T> pivots(rows);
    // Except with Cholesky, column c of left_ has its unit diagonal in the row that the exchanges
    // brought to place c. An entry of exactly 1 therefore ties a row of the matrix to a pivot in
    // middle_.
    for (const auto& [row, column, value] : left_)
      if (value == T(1)) pivots[row] = std::ranges::find(middle_, column, &Entry::i)->value;
    return pivots;
  }

  // Each gives the driver's status.
  I solve_columns(std::vector<T>& x, Op op, Stage stage, I threads) {
    // Supernodes count from 1, so the range from first to supernodes is the whole factor.
    const I nrhs = x.size() / rows, first = 1, options[2] = {}, no = 0;
    const auto a = in_place(solver::threaded::SolveColumnsArguments<I, T>{.threads = &threads,
                                                                          .nrhs = &nrhs,
                                                                          .first_supernode = &first,
                                                                          .last_supernode = &supernodes,
                                                                          .options = options,
                                                                          .diagonal_with_forward = &no},
                            x, op, stage);
    storage == Storage::vbsr ? solve_columns_vbsr(a) : solver::threaded::solve_columns(a);
    return status_;
  }
  I solve_tree(std::vector<T>& x, Op op, Stage stage, const I* domain_table = nullptr) {
    // The marks are set anew before each solve, since those of an earlier one must not carry over;
    // the starting value tells whether the caller brings its own domain table.
    marks.assign(supernodes, domain_table ? solver::threaded::own_domain_table : 0);
    const auto a = in_place(
        solver::threaded::SolveTreeArguments<I, T>{
            .domain_table = domain_table, .domains = &domains, .tree = tree.data(), .marks = marks.data()},
        x, op, stage);
    storage == Storage::vbsr ? solve_tree_vbsr(a) : solver::threaded::solve_tree(a);
    return status_;
  }

  // Rows stay in their order; `control` says the rest. The solution goes to x.
  std::vector<int64_t> control(int type) const {
    namespace word = solver::threaded::solve_word;
    // Words that are not listed stay zero. For varying blocks block_size_ is 1 and varying_blocks
    // is set; bsr has 3 and 0.
    std::vector<int64_t> c(word::count);
    const std::pair<int, int64_t> words[] = {{word::n, blocks},
                                             {word::real, !is_complex<T>},
                                             {word::type, type},
                                             {word::threads, 8},
                                             {word::work_rows, work_rows_},
                                             {word::supernodes, supernodes},
                                             {word::pivoting, method.kind != Kind::diagonal},
                                             {word::domains, domains},
                                             {word::block_size, block_size_},
                                             {word::varying_blocks, storage == Storage::vbsr}};
    for (const auto& [place, value] : words) c[place] = value;
    return c;
  }
  void dispatch(std::vector<int64_t>& control, std::vector<T>& b, std::vector<T>& x, const I* q = nullptr,
                const real_t<T>* scales = nullptr) {
    using R = real_t<T>;
    const I nrhs = b.size() / rows;
    const int64_t options[solver::threaded::solve_option::count] = {};
    // The permutation is of blocks, not rows, and counts from 1. The block bounds are copied
    // because block_first_ holds int64_t and the driver takes I.
    std::vector<I> perm(blocks), input_blocks(block_first_.begin(), block_first_.end());
    std::iota(perm.begin(), perm.end(), 1);
    std::vector<T> work(b.size());
    // A row of the solution that the driver fails to write stays NaN and so cannot pass a
    // comparison.
    x.assign(b.size(), T(NAN));
    marks.assign(supernodes, 0);
    dispatch_solve(with_factor(solver::threaded::SolveArguments<I, R>{.nrhs = &nrhs,
                                                                      .x = reinterpret_cast<R*>(x.data()),
                                                                      .b = reinterpret_cast<R*>(b.data()),
                                                                      .perm = perm.data(),
                                                                      .control = control.data(),
                                                                      .options = options,
                                                                      .work = reinterpret_cast<R*>(work.data()),
                                                                      .q = q,
                                                                      .scales = scales,
                                                                      .tree = tree.data(),
                                                                      .marks = marks.data(),
                                                                      .input_block_first = input_blocks.data()}));
  }

  const Method method;
  const Storage storage;
  const I domains;
  // Blocks and rows differ unless storage is scalar: the first 5 blocks have 15 rows in bsr, and 1
  // + 2 + 3 + 1 + 2 = 9 in vbsr.
  I supernodes = 0, blocks = 0;
  int64_t rows = 0;
  std::vector<I> tree, marks;

 private:
  // Places count from 0, unlike those in the drivers' arrays, because times uses them directly as
  // indices.
  struct Entry {
    int64_t i, j;
    T value;
  };

  // Made afresh at each call, as it only points into the vectors. The block bounds are null unless
  // the blocks vary in size.
  solver::FactorView<I, T> view() {
    const bool varying = storage == Storage::vbsr;
    return {{supernodes, first_.data(), list_start_.data(), lists_.data(), l_start_.data(), u_start_.data(),
             block_size_, varying ? block_first_.data() : nullptr, value_start_.data(), row_offsets_.data()},
            l_.data(),
            u_.data(),
            pivots_.data(),
            column_pivots_.data()};
  }

  template <class Arguments>
  Arguments with_factor(Arguments a) {
    const solver::FactorView<I, T> factor = view();
    a.supernode_first = factor.supernode_first;
    a.supernode_index_start = factor.supernode_index_start;
    a.supernode_index = factor.supernode_index;
    a.factor_column_start = factor.factor_column_start;
    // Some argument structs take T* and others pointers to its real type; decltype lets one
    // template serve both.
    a.l_values = reinterpret_cast<decltype(a.l_values)>(factor.l_values);
    a.u_column_start = factor.u_column_start;
    a.u_values = reinterpret_cast<decltype(a.u_values)>(factor.u_values);
    a.pivots = factor.pivots;
    a.column_pivots = factor.column_pivots;
    a.vbsr_value_start = factor.vbsr_value_start;
    a.vbsr_row_offset = factor.vbsr_row_offset;
    a.block_first = factor.block_first;
    return a;
  }
  template <class Arguments>
  Arguments in_place(Arguments a, std::vector<T>& x, Op op, Stage stage) {
    // The returned struct holds addresses, so op and stage are first copied to members; the
    // parameters themselves are gone once this returns.
    op_ = static_cast<I>(op);
    stage_ = static_cast<I>(stage);
    a.block_size = &block_size_, a.n = &blocks, a.work_rows = &work_rows_, a.supernodes = &supernodes, a.x = x.data();
    a.diagonal_pivots = &diagonal_pivots_, a.factor_kind = &factor_kind_, a.unsymmetric = &unsymmetric_;
    a.symmetry = &symmetry_, a.stage = &stage_, a.op = &op_, a.status = &status_;
    return with_factor(a);
  }

  // Inner nodes are numbered level by level; the drivers need no more than that children come first.
  void make_tree(const FactorShape& shape) {
    const int64_t by_thread = solver::TreeTable<I>::by_thread, levels = solver::TreeTable<I>{nullptr, domains}.levels();
    tree.assign(by_thread + 2 * domains * levels, 0);
    for (int64_t level = 0; level < levels; ++level)
      for (int64_t leader = 0; leader < domains; leader += 1 << level) {
        // If no supernode follows, the range written below ends at first - 1, which marks the node
        // as empty.
        const I first = supernodes + 1;
        // One node of a larger tree stays empty.
        for (const int width : level == 0                  ? shape.domain_widths
                               : level == 1 && leader == 2 ? std::vector<int>{}
                                                           : shape.node_widths) {
          // One-based running sum: widths 1, 2, 4 give 1, 2, 4, 8, and supernode k, from 0, has
          // the blocks first_[k] to first_[k + 1] - 1.
          first_.push_back(first_.back() + width);
          place_.push_back({leader, level});
          ++supernodes;
        }
        // Every thread below a node gets the same range for that level. The number of domains has
        // to be a power of two, or t would run past the table.
        for (int64_t t = leader; t < leader + (1 << level); ++t) {
          tree[by_thread + 2 * (t * levels + level)] = first;
          tree[by_thread + 2 * (t * levels + level) + 1] = supernodes;
        }
      }
    blocks = first_.back() - 1;
    // In vbsr the sizes go 1, 2, 3, 1 and so on, so the bounds are 1, 2, 4, 7, 8; in bsr they are
    // 1, 4, 7.
    for (I b = 0; b < blocks; ++b)
      block_first_.push_back(block_first_.back() + (storage == Storage::vbsr ? 1 + b % 3 : block_size_));
    rows = block_first_.back() - 1;
  }

  void make_panels() {
    const auto size = [&](I block) { return block_first_[block] - block_first_[block - 1]; };
    for (I k = 0; k < supernodes; ++k) {
      int64_t height = 0, width = block_first_[first_[k + 1] - 1] - block_first_[first_[k] - 1];
      for (I above = k; above < supernodes; ++above) {
        const auto [leader, level] = place_[above];
        // Only supernodes of the same node or of one above it in the tree can have rows here. For
        // leader 3 and level 1, 3 >> 1 equals 2 >> 1, so the node led by 2 counts.
        if (place_[k].first >> level != leader >> level) continue;
        for (I b = first_[above]; b < first_[above + 1]; ++b) {
          // A supernode's own blocks are all listed, and come first. Of the others about one in
          // four is kept for a domain and three in four for an inner node. Going upwards keeps the
          // list sorted.
          if (above != k && generator_() % 4 >= (place_[k].second ? 3u : 1u)) continue;
          lists_.push_back(b);
          row_offsets_.push_back(height);
          height += size(b);
        }
      }
      const int64_t count = lists_.size() + 1 - list_start_.back(), own = first_[k + 1] - first_[k];
      list_start_.push_back(lists_.size() + 1);
      for (I b = first_[k]; b < first_[k + 1]; ++b) {
        // l_start_ counts blocks and value_start_ single values: with 5 listed blocks of size 3 a
        // block column adds 5 to one and 15 * 3 = 45 to the other. u_start_ counts values for vbsr
        // and blocks otherwise.
        l_start_.push_back(l_start_.back() + count);
        value_start_.push_back(value_start_.back() + height * size(b));
        u_start_.push_back(u_start_.back() + (storage == Storage::vbsr ? (height - width) * size(b) : count - own));
      }
      work_rows_ = std::max<I>(work_rows_, height / block_size_);
    }
    l_.assign(value_start_.back() - 1, T(NAN));
    // More than enough, as U needs only the rows below the diagonal block.
    u_.assign(l_.size(), T(NAN));
    pivots_.resize(rows);
    column_pivots_.resize(rows);
  }

  // Random pivots, and the row of the matrix that each row of the block then is.
  std::vector<int64_t> choose_pivots(const solver::Panel<I, T>& p, I* pivots) {
    std::vector<int64_t> order(p.width);
    std::iota(order.begin(), order.end(), p.first);
    for (int64_t j = 0; j < p.width && method.kind != Kind::cholesky; ++j) {
      const bool pair = method.kind == Kind::bunch_kaufman && j + 1 < p.width && generator_() % 3 == 0;
      // A pair takes two columns but exchanges only its second row, and both get the same negative
      // pivot. With j = 4 and other = 6, rows 5 and 6 swap and pivots 4 and 5 become -7.
      j += pair;
      const I other = j + generator_() % (p.width - j);
      std::swap(order[j], order[other]);
      pivots[j] = pivots[j - pair] = pair ? -other - 1 : other + 1;
    }
    return order;
  }

  // Values that no solve may read stay NaN.
  void fill(const solver::Panel<I, T>& p) {
    std::vector<int64_t> row_of = choose_pivots(p, p.pivots);
    // Without a U the matrix is permuted alike on both sides, so columns follow the rows.
    std::vector<int64_t> column_of = method.has_u() ? choose_pivots(p, p.column_pivots) : row_of;
    for (auto* list : {&row_of, &column_of})
      p.list.for_each_row(p.list.below(), [&](int64_t row) { list->push_back(row); });
    // Dividing by the root of the height keeps tall columns as small in norm as short ones, so the
    // solves stay well conditioned. For height 100 the divisor is 40.
    const auto small = [&] { return random_value<T>(generator_) / std::sqrt(real_t<T>(16 * p.height)); };
    const auto mirrored = [&](T value) { return method.hermitian ? conjugate(value) : value; };
    const auto at = [&](int64_t i, int64_t j) -> T& { return p.l[i + j * p.height]; };
    bool second = false;
    for (int64_t j = 0; j < p.width; ++j) {
      const int64_t c = p.first + j;
      // Both columns of a pair have a negative pivot; `second` keeps the latter from starting
      // another pair.
      const bool pair = !second && method.has_d() && p.pivots[j] < 0;
      // A single pivot lies around 2. In a pair the diagonal lies around 0 and the entry beside it
      // around 3, so that entry dominates the determinant and keeps it from zero.
      const T pivot = random_value<T>(generator_) / T(2) + T(pair || second ? 0 : 2);
      at(j, j) = method.hermitian ? T(std::real(pivot)) : pivot;
      middle_.push_back({c, c, method.has_d() ? at(j, j) : T(1)});
      if (pair) {
        // The entry of D goes above the diagonal, where L has nothing, but it stands for row c +
        // 1, column c; its mirror image is the one that gets conjugated.
        at(j, j + 1) = random_value<T>(generator_) + T(3);
        middle_.insert(middle_.end(), {{c + 1, c, at(j, j + 1)}, {c, c + 1, mirrored(at(j, j + 1))}});
      }
      second = pair;
      for (int64_t i = j; i < p.height; ++i) {
        // Within a pair L is the identity, so the place under its first diagonal entry is zero.
        if (i > j) at(i, j) = pair && i == j + 1 ? T(0) : small();
        // The stored diagonal is the pivot. Only Cholesky has it in L; for the others L has an
        // implied 1, and the pivot goes to middle_ or, with LU, to U.
        const T l = i == j && method.kind != Kind::cholesky ? T(1) : at(i, j);
        left_.push_back({row_of[i], c, l});
        if (!method.has_u()) {
          right_.push_back({c, column_of[i], mirrored(l)});
          continue;
        }
        // U lies in the upper triangle of the diagonal block and, beyond that, by rows in p.u. For
        // i = j this is the pivot, already set, which must not be overwritten.
        T& u = i < p.width ? at(j, i) : p.u[i - p.width + j * p.below()];
        if (i > j) u = small();
        right_.push_back({c, column_of[i], u});
      }
    }
  }

  const I block_size_ = storage == Storage::bsr ? 3 : 1;
  const I diagonal_pivots_ = method.kind == Kind::diagonal, unsymmetric_ = method.has_u();
  const I factor_kind_ = method.has_d() ? 2 : 0, symmetry_ = method.hermitian ? -1 : 1;
  // status_ starts at -1, so a first solve that never reports does not look like a success.
  I work_rows_ = 0, op_ = 0, stage_ = 0, status_ = -1;
  std::mt19937_64 generator_{7};
  std::vector<std::pair<int64_t, int64_t>> place_;  // of each supernode: leader and level
  std::vector<I> first_{1}, lists_, pivots_, column_pivots_;
  // Each list of starts begins with 1 and ends one past its last element, so back() is where the
  // next one begins. row_offsets_ counts from 0 within a panel.
  std::vector<int64_t> list_start_{1}, l_start_{1}, u_start_{1}, value_start_{1}, block_first_{1}, row_offsets_;
  std::vector<T> l_, u_;
  std::vector<Entry> left_, middle_, right_;  // A is their product
};

}  // namespace ozr::test
