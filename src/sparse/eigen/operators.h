// The operators of the three problems, made of the user's handles. Only here do the indices have a width.
#pragma once

#include <limits>

#include "core/eigen/calls.h"
#include "sparse/eigen/problem.h"

namespace ozr::eigen {

// A matrix of the caller behind a handle of its own, as analyses keep copies of the values.
template <class T, class I>
struct Operand {
  using With = Calls<T, I>;
  const sparse::Descriptor d;
  sparse::Owned<sparse::Opaque<I>> handle;  // null without memory

  // The handle must be checked for null before an operator is built on this, since the constructor
  // of MatrixOperator already reads the order through it.
  Operand(const sparse::Handle<T, I>& caller, sparse::Descriptor descriptor) : d(descriptor), handle(borrow(caller)) {}
  const sparse::Rows<T, I>& rows() const { return *sparse::typed<T>(handle.get())->inner; }

  // BSR refuses blocks in one of the two layouts, and has no scalar rows to cut a triangle from.
  int turn_to_csr() {
    if (handle->format == OZR_SPARSE_CSR || sparse::by_blocks(d)) return OZR_SPARSE_SUCCESS;
    sparse::Opaque<I>* made = nullptr;
    // The old handle goes only once the new one is there, so a failure leaves the matrix as it
    // was. References from rows() don't outlive the exchange, which is why cut_triangle takes them
    // afterwards.
    const int status = With::convert_csr(handle.get(), OZR_SPARSE_PLAIN, &made);
    if (!status) handle.reset(made);
    return status;
  }

  // Squares and quotients of extreme numbers leave the range of T. A matrix of such numbers gives way to a copy with
  // values near 1, times 2^exponent.
  int moderate(int& exponent) {
    sparse::Matrix<T, I>& a = *sparse::typed<T>(handle.get())->inner;
    const T largest = largest_element();
    exponent = largest > 0 && std::isfinite(largest) ? std::ilogb(largest) : 0;
    // For double the bound is 1024 / 6 = 170. A largest element near 2^200 gives exponent 200 and
    // is scaled into [1, 2), while one near 2^100 stays and reports 0. The caller has to multiply
    // eigenvalues by the matching power.
    if (std::abs(exponent) <= std::numeric_limits<T>::max_exponent / 6) exponent = 0;
    if (exponent == 0) return OZR_SPARSE_SUCCESS;
    // The end of the last row counts the stored blocks, and area() the elements of each. A matrix
    // without rows never gets here, as its largest element is 0.
    const int64_t count = a.end(a.rows - 1) * a.area();
    Array<T> scaled;
    if (!scaled.take(count)) return OZR_SPARSE_NO_MEMORY;
    for (int64_t k = 0; k < count; ++k) scaled[k] = std::ldexp(a.values[k], -exponent);
    a.own_values = std::move(scaled);
    a.values = a.own_values.data();
    return OZR_SPARSE_SUCCESS;
  }

  // One that fails only costs speed.
  void announce(int kind, int op, int layout) { With::request(handle.get(), kind, op, d, layout, expected_calls); }

  int times(int op, const T* x, T* y, int64_t columns, int layout) const {
    if (columns == 1) return With::mv(op, 1, handle.get(), d, x, 0, y);
    const bool by_rows = layout == OZR_SPARSE_BY_ROWS;
    // The strides follow the layout. For a plain 5 x 3 matrix and 2 vectors, x has stride 3 and y
    // stride 5 by columns, and both have stride 2 by rows.
    return With::mm(op, 1, handle.get(), d, layout, x, columns, by_rows ? columns : handle->cols_of(op), 0, y,
                    by_rows ? columns : handle->rows_of(op));
  }

  // Half a symmetric matrix, called general or a triangle, would give wrong eigenvalues without a word. Infinite values
  // are found later.
  int check_symmetry() const {
    if (d.type == OZR_SPARSE_SYMMETRIC) return OZR_SPARSE_SUCCESS;
    const int64_t n = handle->rows_of(OZR_SPARSE_PLAIN);
    const WorkArray<T> x(n), y(n), difference(n);
    if (!x || !y || !difference) return OZR_SPARSE_NO_MEMORY;
    Random().fill(n, x.data());
    // Compares A x with A^T x for one random x, which needs a square matrix but no search for
    // mirrored entries. For the rows (1 2), (0 1) and x = (1, 1) the products are (3, 1) and (1,
    // 3), so it fails.
    for (const auto& [op, product] : {std::pair(OZR_SPARSE_PLAIN, y.data()), {OZR_SPARSE_TRANSPOSE, difference.data()}})
      if (const int status = times(op, x.data(), product, 1, OZR_SPARSE_BY_ROWS)) return status;
    const T minus_one = -1, tolerance = std::sqrt(std::numeric_limits<T>::epsilon());
    entry::axpy(&n, &minus_one, y.data(), &unit, difference.data(), &unit);
    // With NaN in the products this comparison is false, and the matrix passes on to the later
    // check.
    const bool differ = entry::nrm2(&n, difference.data(), &unit) > tolerance * entry::nrm2(&n, y.data(), &unit);
    if (!differ) return OZR_SPARSE_SUCCESS;
    return d.type == OZR_SPARSE_GENERAL ? OZR_SPARSE_INVALID_VALUE : OZR_SPARSE_NOT_SUPPORTED;
  }

  bool has_triangle() const {
    return d.type == OZR_SPARSE_GENERAL || (d.type == OZR_SPARSE_SYMMETRIC && d.diagonal == OZR_SPARSE_NON_UNIT &&
                                            (d.fill == OZR_SPARSE_LOWER || d.fill == OZR_SPARSE_UPPER));
  }

  // Writes the upper triangle with indices from 1, in three passes over the same entries: count
  // all, count by row, place. An entry of a lower triangle is mirrored, so (5, 2) lands in row 2,
  // column 5. Duplicates stay separate entries.
  int cut_triangle(OwnedTriangle<T>& upper) {
    if (!has_triangle()) return OZR_SPARSE_NOT_SUPPORTED;
    if (const int status = turn_to_csr()) return status;
    const sparse::Rows<T, I>& a = rows();
    const bool lower = d.type == OZR_SPARSE_SYMMETRIC && sparse::is_lower(d);
    const auto for_entries = [&](auto f) {  // backwards, as the rows are filled from their ends
      for (int64_t i = a.rows - 1; i >= 0; --i)
        for (int64_t p = a.end(i) - 1; p >= a.first(i); --p)
          if (const int64_t j = a.column(p); lower ? j <= i : j >= i) f(std::min(i, j), std::max(i, j), a.values[p]);
    };
    int64_t count = 0;
    for_entries([&](auto...) { ++count; });
    if (!upper.take(a.rows, count)) return OZR_SPARSE_NO_MEMORY;
    std::fill_n(upper.start.data(), a.rows + 1, 0);
    for_entries([&](int64_t row, auto...) { ++upper.start[row]; });
    // Turns the counts into the ends of the rows, which the last pass moves down to their starts.
    // Two rows with 2 and 1 entries give 3, 4, 4 here and 1, 3, 4 in the end. The extra last
    // element has no entries and stays.
    for (int64_t i = 0, end = 1; i <= a.rows; ++i) end = upper.start[i] += end;
    for_entries([&](int64_t row, int64_t column, T value) {
      const int64_t place = --upper.start[row] - 1;
      upper.index[place] = column + 1;
      upper.values[place] = value;
    });
    return OZR_SPARSE_SUCCESS;
  }

 private:
  // The other triangle may hold anything.
  T largest_element() const {
    const sparse::Rows<T, I>& a = rows();
    const int64_t size = a.block_size;
    T largest = 0;
    for (int64_t i = 0; i < a.rows; ++i)
      for (int64_t p = a.first(i); p < a.end(i); ++p)
        for (int64_t r = 0; r < size; ++r)
          for (int64_t c = 0; c < size; ++c) {
            // How far the element lies below the diagonal, in scalar rows. With blocks of size 2,
            // element (0, 1) of the block in row 1, column 0 gives 2 + 0 - 0 - 1 = 1. The
            // diagonal, at 0, belongs to both triangles.
            const int64_t below = i * size + r - a.column(p) * size - c;
            if (d.type == OZR_SPARSE_GENERAL || (sparse::is_lower(d) ? below >= 0 : below <= 0))
              largest = std::max(largest, std::abs(a.block(p)[a.in_block(r, c)]));
          }
    return largest;
  }
};

// op(A) for the standard problem, and the first factor of the other two.
template <class T, class I>
class MatrixOperator : public Operator<T> {
 public:
  explicit MatrixOperator(Operand<T, I>& matrix, Kind what = Kind::standard, int first_op = OZR_SPARSE_PLAIN)
      : Operator<T>(what, matrix.handle->cols_of(first_op)), a(matrix), op_(first_op) {}

  Operand<T, I>& a;

  // The conversion has to come first, as requests are made on the handle and a new one wouldn't
  // have them. For the same reason triangles() calls this again after the cut.
  int prepare(bool blocks) {
    if (const int status = blocks ? a.turn_to_csr() : OZR_SPARSE_SUCCESS) return status;
    for (const int op : {OZR_SPARSE_PLAIN, OZR_SPARSE_TRANSPOSE}) {
      a.announce(OZR_SPARSE_MV, op, layout());
      if (blocks) a.announce(OZR_SPARSE_MM, op, layout());
      // Only a Gram operator multiplies by both A and its transpose.
      if (this->kind != Kind::gram) break;
    }
    return Calls<T, I>::optimize(a.handle.get());
  }
  int apply(const T* x, T* y, int64_t columns) override { return a.times(op_, x, y, columns, layout()); }
  int triangles(OwnedTriangle<T>& upper, Triangle<T>&) override {
    if (this->kind == Kind::gram) return OZR_SPARSE_NOT_SUPPORTED;
    const int status = a.cut_triangle(upper);
    return status ? status : prepare(false);  // blocks have given way to rows
  }

 protected:
  int layout() const { return this->symmetric() ? OZR_SPARSE_BY_ROWS : OZR_SPARSE_BY_COLUMNS; }
  const int op_;
};

// factor() must have succeeded before apply(), defect() or triangles() are of use. Both operands
// are held by reference and must outlive the operator.
template <class T, class I>
class PencilOperator : public MatrixOperator<T, I> {
 public:
  PencilOperator(Operand<T, I>& first, Operand<T, I>& b) : MatrixOperator<T, I>(first, Kind::pencil), b_(b) {}

  // NOT_SUPPORTED unless B is positive definite.
  int factor(const Triangle<T>& b) {
    triangle_ = b;
    for (int64_t p = 0; p < b.count(); ++p) weight_ = std::max(weight_, std::abs(b.values[p]));
    if (const int status = status_of_solver(factors_.analyse_and_factor(b), OZR_SPARSE_NOT_SUPPORTED)) return status;
    // Written as a negation so that a NaN pivot is refused too.
    if (!(factors_.smallest_pivot() > 8 * std::numeric_limits<T>::epsilon())) return OZR_SPARSE_NOT_SUPPORTED;
    b_.announce(OZR_SPARSE_MV, OZR_SPARSE_PLAIN, this->layout());
    return Calls<T, I>::optimize(b_.handle.get());
  }
  // Forms A x in y and then solves with B in place, so no further vector is needed here.
  int apply(const T* x, T* y, int64_t columns) override {
    if (const int status = MatrixOperator<T, I>::apply(x, y, columns)) return status;
    return status_of_solver(factors_.solve(columns, y, false));
  }
  int weigh(const T* x, T* y) override { return b_.times(OZR_SPARSE_PLAIN, x, y, 1, this->layout()); }
  double weight() const override { return weight_; }
  int triangles(OwnedTriangle<T>& upper, Triangle<T>& b) override {
    b = triangle_;
    return MatrixOperator<T, I>::triangles(upper, b);
  }
  // The inherited version would give B^-1 A x - value x. This one puts value B x into r and then
  // subtracts it from A x, without a solve. With A = 6, B = 2, x = 1 and value 3, r is first 6 and
  // then 0.
  int defect(const T* x, T value, T* r) override {
    if (const int status = Calls<T, I>::mv(OZR_SPARSE_PLAIN, value, b_.handle.get(), b_.d, x, 0, r)) return status;
    return Calls<T, I>::mv(OZR_SPARSE_PLAIN, 1, this->a.handle.get(), this->a.d, x, -1, r);
  }

 private:
  Operand<T, I>& b_;
  Triangle<T> triangle_;
  Factors<T> factors_{1, true};
  T weight_ = 0;
};

template <class T, class I>
class GramOperator : public MatrixOperator<T, I> {
 public:
  // From the left the transpose comes first, giving A A^T. For a 5 x 3 matrix the order is then 5,
  // otherwise 3.
  GramOperator(Operand<T, I>& matrix, bool left)
      : MatrixOperator<T, I>(matrix, Kind::gram, left ? OZR_SPARSE_TRANSPOSE : OZR_SPARSE_PLAIN) {}

  int apply(const T* x, T* y, int64_t columns) override {
    // The block between the two products is kept from call to call and only replaced by a wider
    // one. After a failure columns_ is 0, so the next call tries again instead of using a null
    // block.
    if (columns > columns_) {
      between_ = WorkArray<T>(this->a.handle->rows_of(this->op_) * columns);
      columns_ = between_ ? columns : 0;
      if (!between_) return OZR_SPARSE_NO_MEMORY;
    }
    if (const int status = MatrixOperator<T, I>::apply(x, between_.data(), columns)) return status;
    const int back = this->op_ == OZR_SPARSE_PLAIN ? OZR_SPARSE_TRANSPOSE : OZR_SPARSE_PLAIN;
    return this->a.times(back, between_.data(), y, columns, this->layout());
  }

 private:
  WorkArray<T> between_;
  int64_t columns_ = 0;
};

}  // namespace ozr::eigen
