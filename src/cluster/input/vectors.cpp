// Right sides to rank 0 and solutions back, some columns at a time; and a product with the matrix, shared by the ranks.
#include "cluster/input/ranges.h"
#include "common/road.h"
#include "common/work.h"
#include "core/solver/threaded/iterative.h"
#include "ozr/spblas.h"

namespace ozr::cluster {
namespace {

// Right sides or solutions, counted in reals. So many travel together as make about 1 MB.
struct Columns {
  int64_t n, count, at_once;
  Range own;
};
template <class R, class Arguments>
Columns columns_of(const Arguments& a) {
  const int64_t size = block_size(a.params) * reals_of_type(*a.type), n = *a.n * size;
  // With 8-byte reals and n = 50000, 131072 / 50000 gives 2 columns at a time. A column longer
  // than 1 MB still travels whole, and n = 0 can't divide by zero.
  const int64_t fit = (1 << 20) / sizeof(R) / std::max<int64_t>(n, 1);
  const Range rows = own_rows(a.params);
  return {n, *a.nrhs, std::min<int64_t>(std::max<int64_t>(fit, 1), *a.nrhs), {rows.first * size, rows.count * size}};
}

template <class I, class R>
int sum_pieces(const Comm& comm, const threaded::AssembleRhsArguments<I, R>& a) {
  const Columns c = columns_of<R>(a);
  const WorkArray<R> some(c.n * c.at_once);
  Result<R> whole = take_result<R>(comm.root() ? c.n * c.count : 0);
  // The ranks must agree before the first reduce, since one that left alone would keep the others
  // waiting in it.
  if (!comm.agree_on_success(some && whole)) return OZR_SOLVER_NO_MEMORY;
  // Zeros stand for the rows of other ranks. One fill does for all rounds, as each round
  // overwrites the same rows of the buffer.
  std::fill_n(some.data(), c.n * c.at_once, R(0));
  for (int64_t first = 0; first < c.count; first += c.at_once) {
    const int64_t count = std::min(c.at_once, c.count - first);
    for (int64_t j = 0; j < count; ++j)
      std::copy_n(a.piece + (first + j) * c.own.count, c.own.count, some.data() + j * c.n + c.own.first);
    comm.reduce(some.data(), comm.root() ? &whole[first * c.n] : nullptr, count * c.n);
  }
  // An early return would have freed the array; from here on it belongs to the caller, for
  // ozr_serv_free.
  if (comm.root()) *a.whole = whole.release();
  return OZR_SOLVER_SUCCESS;
}

template <class I, class R>
int hand_out(const Comm& comm, const threaded::DistributeArguments<I, R>& a) {
  const Columns c = columns_of<R>(a);
  // Rank 0 sends straight from the caller's array, so only the others need room.
  const WorkArray<R> room(comm.root() ? 0 : c.n * c.at_once);
  if (!comm.agree_on_success(static_cast<bool>(room))) return OZR_SOLVER_NO_MEMORY;
  for (int64_t first = 0; first < c.count; first += c.at_once) {
    const int64_t count = std::min(c.at_once, c.count - first);
    const R* const some = comm.root() ? a.whole + first * c.n : room.data();
    comm.broadcast(some, count * c.n);
    for (int64_t j = 0; j < count; ++j)
      std::copy_n(some + j * c.n + c.own.first, c.own.count, a.piece + (first + j) * c.own.count);
  }
  return OZR_SOLVER_SUCCESS;
}

template <class I, class R>
void assemble_rhs(const threaded::AssembleRhsArguments<I, R>& a) {
  const std::optional<Comm> comm = Comm::of_caller(a.comm);
  *a.error = comm ? sum_pieces(*comm, a) : OZR_CLUSTER_NO_MPI;
}
template <class I, class R>
void distribute(const threaded::DistributeArguments<I, R>& a) {
  const std::optional<Comm> comm = Comm::of_caller(a.comm);
  *a.error = comm ? hand_out(*comm, a) : OZR_CLUSTER_NO_MPI;
}

// Every rank must hold the whole matrix, with ia and ja counted from 1. Only x comes from rank 0
// and y goes back there; on the other ranks both arrays of the caller serve as work space.
template <class I, class T>
class Product {
 public:
  Product(const Comm& comm, const threaded::ProductArguments<I, T>& a)
      : comm_(comm), a_(a), n_(*a.n), ranks_(comm.size()) {}

  int run() {
    if (!comm_.agree_on_success(counts_ && starts_)) return OZR_SOLVER_NO_MEMORY;
    OZR_ROAD("cluster.product");
    *a_.nrhs == 1 ? by_rows() : by_columns();
    return OZR_SOLVER_SUCCESS;
  }

 private:
  static constexpr T zero = 0, one = 1;

  void by_rows() {
    const int64_t share = (a_.ia[n_] - a_.ia[0]) / ranks_;
    // The cut evens out entries, not rows. With 6 rows of 4 entries and 2 ranks the share is 12,
    // so rank 0 stops after 3 rows and the last rank takes what is left. A rank gets at least one
    // row while there are any; after that it gets none.
    for (int64_t r = 0, end = 0; r < ranks_; ++r) {
      starts_[r] = end;
      while (end < n_ && (r + 1 == ranks_ || end == starts_[r] || a_.ia[end] - a_.ia[starts_[r]] < share)) ++end;
      counts_[r] = end - starts_[r];
    }
    comm_.broadcast(a_.x, n_);
    const I first = starts_[comm_.rank()], rows = counts_[comm_.rank()];
    const I* const ia = a_.ia + first;
    const auto multiply = [&](const T* beta, T* y) {
      // ia still counts from the start of the whole matrix, so values and ja are moved to the
      // first entry of this range: with ia[0] = 13 they begin 12 entries in.
      entry::csrmv("N", &rows, a_.n, &one, "GUNF", a_.values + ia[0] - 1, a_.ja + ia[0] - 1, ia, ia + 1, a_.x, beta, y);
    };
    // Odd types store whole rows, so each rank's part of y is final. It is written at the front of
    // y, which for rank 0 is already its place.
    if (*a_.type % 2 != 0) {
      multiply(&zero, a_.y);
      return comm_.gather(a_.y, rows, a_.y, counts_.data(), starts_.data());
    }
    // Other types store one triangle, so an entry off the diagonal counts twice: in this loop for
    // its mirror image, then in multiply for its own row. The mirrored terms can fall into rows of
    // other ranks, hence the sum over all of y.
    std::fill_n(a_.y, n_, zero);
    const bool hermitian = solver::is_hermitian(*a_.type);
    for (int64_t i = 0; i < rows; ++i)
      for (int64_t p = ia[i]; p < ia[i + 1] - 1; ++p)  // all but the first entry, which is the diagonal
        a_.y[a_.ja[p] - 1] += (hermitian ? conjugate(a_.values[p]) : a_.values[p]) * a_.x[first + i];
    multiply(&one, a_.y + first);
    comm_.reduce(a_.y, a_.y, n_);
  }

  // Equal shares, and then a column each for the ranks after the first, which has the sending to do.
  void by_columns() {
    const bool few = *a_.nrhs < ranks_;
    const int64_t each = few ? 1 : *a_.nrhs / ranks_, shared = few ? *a_.nrhs : each * ranks_;
    const auto round = [&](bool rest) {
      for (int64_t r = 0; r < ranks_; ++r) {
        // With 8 columns and 3 ranks each takes 2, and in the second round ranks 1 and 2 get
        // columns 6 and 7. With fewer columns than ranks the first ranks get one each and the
        // second round is empty.
        const int64_t first = rest ? shared + r - 1 : r * each;
        const bool any = first < *a_.nrhs && !(rest && r == 0);
        starts_[r] = any ? first * n_ : 0;
        counts_[r] = any ? (rest ? 1 : each) * n_ : 0;
      }
      return Range{rest && !comm_.root() ? each * n_ : 0, counts_[comm_.rank()]};
    };
    I columns = 0;
    for (const bool rest : {false, true}) {
      const Range mine = round(rest);
      comm_.scatter(a_.x, counts_.data(), starts_.data(), a_.x + mine.first, mine.count);
      columns += n_ ? mine.count / n_ : 0;
    }
    const auto [op, kind] = solver::ProductLetters::of<T>(*a_.type, solver::Op::plain, 1);
    entry::csrmm(&op, a_.n, &columns, a_.n, &one, kind, a_.values, a_.ja, a_.ia, a_.ia + 1, a_.x, a_.n, &zero, a_.y,
                 a_.n);
    for (const bool rest : {false, true}) {
      // The counts have to be worked out again for each transfer, since both rounds share counts_
      // and starts_.
      const Range mine = round(rest);
      comm_.gather(a_.y + mine.first, mine.count, a_.y, counts_.data(), starts_.data());
    }
  }

  const Comm& comm_;
  const threaded::ProductArguments<I, T>& a_;
  // ranks_ has to be declared before counts_ and starts_, which take their length from it.
  const int64_t n_, ranks_;
  const WorkArray<int64_t> counts_{ranks_}, starts_{ranks_};
};

template <class I, class T>
void product(const threaded::ProductArguments<I, T>& a) {
  const std::optional<Comm> comm = Comm::of_caller(a.comm);
  *a.error = comm ? Product<I, T>(*comm, a).run() : OZR_CLUSTER_NO_MPI;
}

}  // namespace

using threaded::AssembleRhsArguments, threaded::DistributeArguments, threaded::ProductArguments;
#define EXPORT_ONE(result, name, body, ...) OZR_EXPORT_DRIVER(result, name, cluster::body, __VA_ARGS__)
#define EXPORT(b, I, R) OZR_CQBX_VECTOR_DRIVERS(EXPORT_ONE, b, I, R)
OZR_FOR_SOLVER(EXPORT)

}  // namespace ozr::cluster
