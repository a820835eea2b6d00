// The triple product L B R into a sparse matrix. Only one row of L B exists at a time, with the thread that needs it.
#include "sparse/by_sparse/drivers.h"
#include "sparse/utilities.h"

namespace ozr::sparse {
namespace {

template <class T, class I, class Blocks>
class TripleOfThread {
 public:
  using Two = Product<T, I, Blocks>;

  TripleOfThread(const Two& first, const Two& second, bool with_values)
      : first_(first),
        second_(second),
        place_(first.b.rows),
        index_(first.b.rows),
        values_(with_values ? first.b.rows * first.b.area() : 0) {
    if (place_) std::fill_n(place_.data(), first.b.rows, I(0));
  }
  bool has_memory() const { return place_ && index_ && values_; }

  template <bool Values, class F>
  void terms(int64_t row, F f) {
    I *const place = place_.data(), *const index = index_.data(), count = 0;
    const auto is_new = [&](int64_t j) {
      if (place[j]) return false;
      index[count] = static_cast<I>(j);
      place[j] = ++count;
      return true;
    };
    if constexpr (Values) {
      first_.template terms<true>(row, [&, area = first_.a.area()]<class Term>(int64_t j, Term term) {
        if (is_new(j)) spblas::clear_entry<Term>(values_.data(), place[j] - 1, area);
        spblas::add_term(values_.data(), place[j] - 1, area, term);
      });
    } else {
      first_.template terms<false>(row, is_new);
    }
    for (I p = 0; p < count; ++p) place[index[p]] = 0;

    I ends[] = {0, count};
    Two rest = second_;
    rest.a = {1, first_.b.rows, first_.a.block_size, 0, second_.a.block_layout, ends, ends + 1, index, values_.data()};
    rest.template terms<Values>(0, f);
  }

 private:
  Two first_, second_;
  WorkArray<I> place_, index_;  // place_ counts from 1, and is zero between rows
  WorkArray<T> values_;
};

template <class T, class I, class Blocks>
struct Triple {
  Product<T, I, Blocks> first, second;  // L B, and its rows times R
  bool with_values;

  auto for_thread() const {
    std::optional<TripleOfThread<T, I, Blocks>> mine(std::in_place, first, second, with_values);
    if (!mine->has_memory()) mine.reset();
    return mine;
  }
};

template <class T, class I>
int multiply(int stage, const Rows<T, I>& left, const Rows<T, I>& b, const Rows<T, I>& right, Places<T, I> places) {
  const int64_t size = left.block_size, work = work_of(left, b) + work_of(b, right);
  const bool with_values = stage == OZR_SPARSE_STAGE_ALL || stage == OZR_SPARSE_STAGE_FINISH;
  const Rows<T, I> c{left.rows, left.rows, size, 0, left.block_layout & b.block_layout};
  if (size == 1) return build_stage(stage, Triple<T, I, Scalars>{{left, b}, {c, right}, with_values}, c, work, places);
  const BlockProduct<T> first(size, left.block_layout, b.block_layout, c.block_layout, size),
      second(size, c.block_layout, right.block_layout, c.block_layout, size);
  const Triple<T, I, BlockProduct<T>> triple{{left, b, first}, {c, right, second}, with_values};
  return build_stage(stage, triple, c, work, places);
}

template <class T, class I>
int sypr(int stage, int op, Rows<T, I> left, Rows<T, I> right, Descriptor db, Handle<T, I>& b, int64_t b_layout,
         Places<T, I> places) {
  if (const int status = check_middle(db)) return status;
  if (const int status = find_diagonal(*b.inner)) return status;
  const Mirror how{.upper = !is_lower(db), .conjugated = true, .unit = is_unit(db)};
  if (make_general_form(b, how)) return OZR_SPARSE_INTERNAL_ERROR;
  right.base = left.base;
  if (op != OZR_SPARSE_PLAIN) std::swap(left, right);
  return multiply(stage, left, in_blocks<T, I>(*general_form(b, how), left.block_size, b_layout), right, places);
}

}  // namespace

// clang-format off
#define SYPR(T, I, a_layout, b_layout, size)                                                                     \
  sypr<T, I>(stage, op, OZR_ROWS(a, m, size, a_layout), OZR_ROWS(at, k, size, a_layout), *db, *typed<T>(b),      \
             b_layout, {OZR_PASS_PLACES})
#define EXPORT(w, p, T, I)                                                                                       \
  OZR_DRIVER(p, csr__g_n_sypr, w)(OZR_SYPR(w, T, I)) { return SYPR(T, I, 0, 0, 1); }                             \
  OZR_DRIVER(p, bsr__g_n_sypr, w)(OZR_SYPR(w, T, I), I a_layout, I b_layout, I size) {                           \
    return SYPR(T, I, a_layout, b_layout, size);                                                                 \
  }
OZR_FOR_SPARSE(EXPORT)
// clang-format on

}  // namespace ozr::sparse
