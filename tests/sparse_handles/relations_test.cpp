// One question, asked in several ways: a handle that has served other calls answers as a fresh one does, from the
// values that its arrays have now.
#include <functional>

#include "support/run.h"
#include "support/sparse_qr.h"

namespace ozr::test {
namespace {

template <class T>
struct Answer {
  int status = 0;
  std::vector<T> numbers;
};

// What a user can ask of a handle around a square matrix, by name. Refusals are answers too.
template <class T, class I>
class Questions {
  using S = Sparse<T, I>;
  using Handle = Owner<T, I>;

 public:
  struct Question {
    std::string name;
    std::function<Answer<T>(Handle&)> ask;
  };
  const std::vector<Question>& all() const { return all_; }

  // x_ has 4 * order numbers because lu_smoother also reads it as its blocks: order 12 in blocks
  // of size 4 gives 3 blocks of 16, which is 48.
  explicit Questions(int64_t order, const std::vector<ozr_sparse_descriptor>& types = descriptors())
      : n_(order), x_(random_vector<T>(4 * order)) {
    for (const int op : operations) {
      for (const auto d : types) with_dense(op, d);
      with_sparse(op);
    }
    if constexpr (!is_complex<T>) factored();
  }

 private:
  template <class Call>
  void add(const char* name, int op, ozr_sparse_descriptor d, int64_t results, Call call) {
    const auto title = testing::PrintToString(std::tuple(name, op, d.type, d.fill, d.diagonal));
    all_.push_back({title, [=, this](Handle& a) {
                      // Results start from the same random numbers at every asking, so calls that
                      // add to y get equal input, and entries that a call does not write compare
                      // equal.
                      Answer<T> answer{0, random_vector<T>(results, 2)};
                      answer.status = call(a.handle, answer.numbers.data());
                      return answer;
                    }});
  }
  // Of a call that makes a handle.
  template <class Call>
  void make(const char* name, int op, ozr_sparse_descriptor d, Call call) {
    // The handle made by the call goes when the lambda returns, so the answer keeps its dense
    // view, in which the order of stored entries does not show. After a refusal there is nothing
    // to view and the numbers stay empty.
    all_.push_back({testing::PrintToString(std::tuple(name, op, d.fill)), [=](Handle& a) {
                      Handle c;
                      const int status = call(a.handle, &c.handle);
                      return Answer<T>{status, status ? std::vector<T>() : c.viewed().data};
                    }});
  }

  void with_dense(int op, ozr_sparse_descriptor d) {
    // The lambdas copy this pointer, not the numbers, so a question must not be asked after its
    // Questions object is gone.
    const T* const x = x_.data();
    const I n = n_, columns = 2;
    add("mv", op, d, n, [=](auto* a, T* y) { return S::mv(op, T(2), a, d, x, T(1), y); });
    // One number more than y needs, because the dot product goes to y + n.
    add("dotmv", op, d, n + 1, [=](auto* a, T* y) { return S::dotmv(op, T(1), a, d, x, T(0), y, y + n); });
    add("trsv", op, d, n, [=](auto* a, T* y) { return S::trsv(op, T(2), a, d, x, y); });
    for (const int layout : {OZR_SPARSE_BY_ROWS, OZR_SPARSE_BY_COLUMNS}) {
      // By rows, the next row starts after 2 numbers; by columns, the next column starts after n.
      const I ld = layout == OZR_SPARSE_BY_ROWS ? columns : n;
      add("mm", op, d, 2 * n,
          [=](auto* a, T* y) { return S::mm(op, T(2), a, d, layout, x, columns, ld, T(1), y, ld); });
      add("trsm", op, d, 2 * n, [=](auto* a, T* y) { return S::trsm(op, T(2), a, d, layout, x, columns, ld, y, ld); });
    }
    if (op != OZR_SPARSE_PLAIN) return;
    add("symgs", op, d, 2 * n, [=](auto* a, T* y) { return S::symgs_mv(op, a, d, T(1), x, y, y + n); });
    add("lu_smoother", op, d, n, [=](auto* a, T* y) { return S::lu_smoother(op, a, d, x, x, y, x); });
  }

  void with_sparse(int op) {
    const T* const x = x_.data();
    const I n = n_;
    constexpr int all = OZR_SPARSE_STAGE_ALL, by_rows = OZR_SPARSE_BY_ROWS;
    make("convert_csr", op, general, [=](auto* a, auto** c) { return S::convert_csr(a, op, c); });
    make("to_bsr", op, general, [=](auto* a, auto** c) { return S::to_bsr(a, op, 2, c); });
    make("multiply", op, general, [=](auto* a, auto** c) { return S::multiply(all, a, a, c); });
    make("add", op, general, [=](auto* a, auto** c) { return S::add(op, a, T(2), a, c); });
    make("syrk", op, general, [=](auto* a, auto** c) { return S::syrk(all, op, a, c); });
    for (const int fill : {OZR_SPARSE_LOWER, OZR_SPARSE_UPPER}) {
      const ozr_sparse_descriptor half{OZR_SPARSE_SYMMETRIC, fill, OZR_SPARSE_NON_UNIT};
      make("sypr", op, half, [=](auto* a, auto** c) { return S::sypr(all, op, a, half, a, c); });
    }
    add("sp2md", op, general, n * n,
        [=](auto* a, T* c) { return S::sp2md(op, general, a, op, general, a, T(1), T(0), c, by_rows, n); });
    add("syrkd", op, general, n * n, [=](auto* a, T* c) { return S::syrkd(op, a, T(1), T(0), c, by_rows, n); });
    std::vector<T> b(n * n);
    // x is shorter than n * n, so it is read in a cycle of n + 1. For n = 12, entry (0, 1) takes
    // x[1] and entry (1, 0), at i = 12, takes x[12], so b is not symmetric.
    for (I i = 0; i < n * n; ++i) b[i] = x[i % (n + 1)];
    // b is captured by value, since the question outlives this function.
    add("syprd", op, general, n * n,
        [=](auto* a, T* c) { return S::syprd(op, a, b.data(), by_rows, n, T(1), T(0), c, by_rows, n); });
  }

  void factored() {
    const T* const x = x_.data();
    const I n = n_;
    add("qr", OZR_SPARSE_PLAIN, general, n, [=](auto* a, T* y) {
      return SparseQr<T, I>::all(OZR_SPARSE_PLAIN, a, general, OZR_SPARSE_BY_COLUMNS, 1, y, n, x, n);
    });
  }

  int64_t n_;
  std::vector<T> x_;
  std::vector<Question> all_;
};

const Storage storages[] = {{},
                            {.base = 1, .untidy = true},
                            {.format = OZR_SPARSE_CSC, .untidy = true},
                            {.format = OZR_SPARSE_COO, .untidy = true},
                            {.format = OZR_SPARSE_BSR, .block_size = 4, .untidy = true},
                            {.format = OZR_SPARSE_BSR, .base = 1, .block_size = 3}};
// Divisible by the block sizes 1, 3 and 4 of the storages and by the 2 that to_bsr is asked for.
constexpr int64_t order = 12;

// A handle that serves many calls, whose values change in place.
template <class T, class I>
class Served {
 public:
  explicit Served(Storage how) : how_(how), a_(stored()), old_(a_.values) {}
  Owner<T, I>& handle() { return a_; }

  // Starts from old_, so calling it twice gives the same values, and writes in place, where the
  // handle reads them. The factors 1.25, 2.25 and 3.25 take turns, so the matrix is not merely
  // scaled.
  void take_new_values() {
    for (size_t k = 0; k < old_.size(); ++k) a_.values[k] = old_[k] * T(1.25 + k % 3);
  }
  void take_old_values() { a_.values = old_; }

  void expect_answers_of_a_fresh_one(const Questions<T, I>& questions) {
    for (const auto& question : questions.all()) {
      // A new handle for each question has no history, while a_ carries that of all calls before.
      // Handing over a_.values needs both to hold the same pattern in the same order, so nothing
      // asked of a_ may sort its rows in place.
      auto fresh = stored();
      fresh.values = a_.values;
      const auto expected = question.ask(fresh), answer = question.ask(a_);
      EXPECT_EQ(answer.status, expected.status) << question.name;
      EXPECT_LT(difference(answer.numbers, expected.numbers), tolerance<T>(100)) << question.name;
    }
  }

 private:
  Stored<T, I> stored() const { return Stored<T, I>(how_, order / how_.block_size, order / how_.block_size, 0.4); }

  // Members are built in the order declared here: stored() reads how_ to make a_, and old_ then
  // copies the values of a_.
  const Storage how_;
  Stored<T, I> a_;
  const std::vector<T> old_;
};

using RelationBuilds = testing::Types<Build<double, int32_t>, Build<cfloat, int64_t>>;
template <class B>
class Relations : public testing::Test {};
TYPED_TEST_SUITE(Relations, RelationBuilds);

TYPED_TEST(Relations, EveryCallReadsTheValuesOfItsMoment) {
  using T = TypeParam::Element;
  using I = TypeParam::Index;
  // Each question is followed by all of them, so the work grows with the square of their number,
  // and two descriptors keep it small.
  const Questions<T, I> questions(order, {general, {OZR_SPARSE_SYMMETRIC, OZR_SPARSE_LOWER, OZR_SPARSE_NON_UNIT}});
  for (const Storage& how : storages) {
    SCOPED_TRACE(&how - storages);
    for (const auto& before : questions.all()) {
      SCOPED_TRACE("after " + before.name);
      Served<T, I> a(how);
      before.ask(a.handle());
      // No optimize follows the change, so anything the first call left on the handle must not be
      // used with the new values.
      a.take_new_values();
      a.expect_answers_of_a_fresh_one(questions);
    }
  }
}

// Requests change the speed, not the result, and copies never outlive the values that they were made of.
TYPED_TEST(Relations, OptimizeFollowsValuesThereAndBack) {
  using T = TypeParam::Element;
  using I = TypeParam::Index;
  using S = Sparse<T, I>;
  const AllThreads all;
  const Threads threads(2);
  const Questions<T, I> questions(order), few(order, {general});
  for (const Storage& how : storages) {
    SCOPED_TRACE(&how - storages);
    Served<T, I> a(how);
    // Counts on the kinds being consecutive numbers. The status is not read, so combinations that
    // are refused simply leave no request.
    for (int kind = OZR_SPARSE_TRSV; kind <= OZR_SPARSE_LU_SMOOTHER; ++kind)
      for (const int op : operations)
        for (const auto d : descriptors())
          for (const int layout : {OZR_SPARSE_BY_ROWS, OZR_SPARSE_BY_COLUMNS})
            S::request(a.handle().handle, kind, op, d, layout, 100);
    EXPECT_EQ(S::optimize(a.handle().handle), 0);
    a.expect_answers_of_a_fresh_one(questions);
    // The few calls meet the new values without an optimize and may leave something made of them
    // on the handle. Then the old values return, and the answers after the next optimize must show
    // no trace of the values in between.
    a.take_new_values();
    for (const auto& question : few.all()) question.ask(a.handle());
    a.take_old_values();
    EXPECT_EQ(S::optimize(a.handle().handle), 0);
    a.expect_answers_of_a_fresh_one(questions);
    // This time optimize itself meets changed values, so copies made of the old ones have to be
    // renewed.
    a.take_new_values();
    EXPECT_EQ(S::optimize(a.handle().handle), 0);
    a.expect_answers_of_a_fresh_one(questions);
  }
}

// Also where a request needs the rows sorted.
TEST(Relations, GivenValuesLieAsThoseOfTheHandle) {
  using S = Sparse<double, int32_t>;
  using Qr = SparseQr<double, int32_t>;
  Stored<double, int32_t> a({.untidy = true}, order, order, 0.4);
  const ozr_sparse_descriptor lower{OZR_SPARSE_TRIANGULAR, OZR_SPARSE_LOWER, OZR_SPARSE_NON_UNIT};
  ASSERT_EQ(S::request(a.handle, OZR_SPARSE_TRSV, OZR_SPARSE_PLAIN, lower, 0, 100), 0);
  ASSERT_EQ(S::optimize(a.handle), 0);
  const auto given = a.values;
  // The values of the handle become ones, so a right solution can only come from given. Its
  // entries follow the caller's unsorted rows and must be matched to them, even if the handle
  // keeps sorted rows for the solve.
  std::fill(a.values.begin(), a.values.end(), 1);
  const auto b = random_matrix<double>(order, 1);
  Dense<double> x(order, 1);
  ASSERT_EQ(Qr::reorder(a.handle, general), 0);
  ASSERT_EQ(Qr::factorize(a.handle, given.data()), 0);
  ASSERT_EQ(Qr::solve(OZR_SPARSE_PLAIN, a.handle, nullptr, OZR_SPARSE_BY_COLUMNS, 1, x.ptr(), order, b.ptr(), order),
            0);
  // a.dense still holds the matrix as first made, the one that given describes, so the product has
  // to return b.
  EXPECT_LT(difference(multiply(a.dense, x), b), 1e-13);
}

}  // namespace
}  // namespace ozr::test
