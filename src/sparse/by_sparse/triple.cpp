// The triple product L B R into a sparse matrix. Only one row of L B exists at a time, with the thread that needs it.
#include "sparse/by_sparse/drivers.h"
#include "sparse/utilities.h"

namespace ozr::sparse {
namespace {

// Works out one row of L B at a time in arrays of its own, then hands it to the second product as
// a matrix of a single row. The arrays are reused from row to row.
template <class T, class I, class Blocks>
class TripleOfThread {
 public:
  using Two = Product<T, I, Blocks>;

  // B is square, so its number of rows is also the number of columns that a row of L B can have.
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
    // Columns get slots in the order they first appear: for 7, 2, 7 the slots are 1, 2, 1 and
    // count ends at 2.
    I *const place = place_.data(), *const index = index_.data(), count = 0;
    const auto is_new = [&](int64_t j) {
      if (place[j]) return false;
      index[count] = static_cast<I>(j);
      place[j] = ++count;
      return true;
    };
    if constexpr (Values) {
      first_.template terms<true>(row, [&, area = first_.a.area()]<class Term>(int64_t j, Term term) {
        // A slot still holds values of an older row, so it is cleared when its column is first
        // met.
        if (is_new(j)) spblas::clear_entry<Term>(values_.data(), place[j] - 1, area);
        spblas::add_term(values_.data(), place[j] - 1, area, term);
      });
    } else {
      first_.template terms<false>(row, is_new);
    }
    // Resets just the columns that were used, which is cheaper than clearing the whole array for
    // each row.
    for (I p = 0; p < count; ++p) place[index[p]] = 0;

    I ends[] = {0, count};
    // A copy, as its left factor is replaced by the row just made. That row has base 0 and borrows
    // index and values, which must stay unchanged until the terms are out.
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

  // The columns don't depend on block size or kernels, so scalars do for the pattern.
  auto pattern() const { return Triple<spblas::NoValue, I, Scalars>{first.pattern(), second.pattern(), false}; }
  // An empty result means that this thread got no memory.
  auto for_thread() const {
    std::optional<TripleOfThread<T, I, Blocks>> mine(std::in_place, first, second, with_values);
    if (!mine->has_memory()) mine.reset();
    return mine;
  }
};

}  // namespace

template <class T, class I>
int make_triple(int stage, const Rows<T, I>& left, const Rows<T, I>& triangle, Descriptor db, const Rows<T, I>& right,
                Matrix<T, I>& c) {
  if (const int status = check_middle(db)) return status;
  Matrix<T, I> sorted(triangle);
  if (const int status = find_diagonal(sorted)) return status;
  const auto middle = general_form_of(sorted, {.upper = !is_lower(db), .conjugated = true, .unit = is_unit(db)});
  if (!middle) return OZR_SPARSE_INTERNAL_ERROR;
  const Rows<T, I> b = *middle;
  // L B has the rows of L that aren't empty, and they are longer than those of B.
  const int64_t filled = std::min(left.rows, span(left));
  // With 1000 filled rows over a B of 100 rows, the work of B R counts 10 times; with 40 filled
  // rows it counts once.
  const int64_t taller = std::max<int64_t>(filled / std::max<int64_t>(b.rows, 1), 1);
  const int64_t size = b.block_size, work = (work_of(left, b) + work_of(b, right) * taller) * 3 / 4;
  const bool with_values = stage == OZR_SPARSE_STAGE_ALL || stage == OZR_SPARSE_STAGE_FINISH;
  // c stands as the left factor of the second product just for its shape and layout; each thread
  // puts its own row there.
  if (size == 1) return build_stage(stage, Triple<T, I, Scalars>{{left, b}, {c, right}, with_values}, work, c);
  // The first product writes its blocks in the layout of c, and the second reads them in the same
  // layout.
  const BlockProduct<T> first(size, left.block_layout, b.block_layout, c.block_layout, size),
      second(size, c.block_layout, right.block_layout, c.block_layout, size);
  return build_stage(stage, Triple<T, I, BlockProduct<T>>{{left, b, first}, {c, right, second}, with_values}, work, c);
}

#define INSTANTIATE(w, p, T, I) \
  template int make_triple(int, const Rows<T, I>&, const Rows<T, I>&, Descriptor, const Rows<T, I>&, Matrix<T, I>&);
OZR_FOR_SPARSE(INSTANTIATE)

}  // namespace ozr::sparse
