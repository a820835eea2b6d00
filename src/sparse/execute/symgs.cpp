// The symmetric Gauss-Seidel step without analysis: one thread, rows in any order of their entries. A triangle that is
// stored is gathered row by row; one that is a mirror image is spread from the rows that it mirrors.
#include "common/road.h"
#include "common/work.h"
#include "sparse/defaults.h"
#include "sparse/row_teams.h"

namespace ozr::sparse {
namespace {

bool both_triangles(Descriptor d) {
  return d.type == OZR_SPARSE_GENERAL || (!is_diagonal(d) && d.fill == OZR_SPARSE_FULL);
}

// Entries of sorted rows come in two runs with a loop each. Where and how a loop ends is hard to foretell, so short
// rows are left to one that takes any order.
template <class T, class I>
class Sweeps {
 public:
  Sweeps(const Rows<T, I>& a, Descriptor d)
      : a_(a),
        lower_(both_triangles(d) || (!is_diagonal(d) && is_lower(d))),
        upper_(both_triangles(d) || (!is_diagonal(d) && !is_lower(d))),
        mirrored_(is_mirrored(d) && !both_triangles(d)),
        conjugated_(d.type == OZR_SPARSE_HERMITIAN),
        unit_(is_unit(d)),
        long_rows_(span(a) >= 6 * a.rows),
        rest_(a.rows),
        half_(a.rows),
        diagonal_(a.rows) {}
  explicit operator bool() const { return rest_ && half_ && diagonal_; }

  // Leaves b - L*x1 in rest_, and x as it is. False at a zero on the diagonal.
  bool forward(T alpha, const T* b, const T* x) {
    const bool old = alpha != T(0), gather_old = old && upper_;
    std::copy_n(b, a_.rows, rest_.data());
    std::fill_n(half_.data(), a_.rows, T(0));  // a mirrored -U*x0, until x1 takes its place
    if (old && mirrored_ && lower_)
      for (int64_t i = 0; i < a_.rows; ++i) spread(i, alpha * x[i], half_.data());
    bool in_runs = long_rows_;
    for (int64_t i = 0; i < a_.rows; ++i) {
      T left = 0, right = 0, diagonal = 0;
      int64_t p = a_.first(i);
      const int64_t end = a_.end(i);
      if (in_runs) {
        for (; p < end && a_.column(p) < i; ++p)
          if (lower_) left += a_.values[p] * half_[a_.column(p)];
        for (; p < end && a_.column(p) == i; ++p) diagonal += a_.values[p];
        for (; p < end && a_.column(p) > i; ++p)
          if (gather_old) right += a_.values[p] * x[a_.column(p)];
        in_runs = p == end;
      }
      for (; p < end; ++p) {
        const int64_t j = a_.column(p);
        if (j == i) diagonal += a_.values[p];
        else if (j < i && lower_) left += a_.values[p] * half_[j];
        else if (j > i && gather_old) right += a_.values[p] * x[j];
      }
      diagonal_[i] = unit_ ? T(1) : diagonal;
      if (diagonal_[i] == T(0)) return false;
      rest_[i] -= left;
      half_[i] = (rest_[i] + (half_[i] - alpha * right)) / diagonal_[i];
      if (mirrored_ && upper_) spread(i, half_[i], rest_.data());
    }
    in_runs_ = in_runs;
    return true;
  }

  void backward(T* x) const {
    for (int64_t i = a_.rows - 1; i >= 0; --i) {
      T right = 0;
      if (upper_) {  // from the far end, so that the newest x comes last in a sorted row
        for (int64_t p = a_.end(i) - 1, first = a_.first(i); p >= first; --p)
          if (const int64_t j = a_.column(p); j > i) right += a_.values[p] * x[j];
          else if (in_runs_) break;
      }
      x[i] = (rest_[i] - right) / diagonal_[i];
      if (mirrored_ && lower_) spread(i, x[i], rest_.data());
    }
  }

 private:
  // to -= value * (the column that mirrors row i)
  void spread(int64_t i, T value, T* to) const {
    const auto subtract = [&](int64_t p, int64_t j) {
      to[j] -= (conjugated_ ? conjugate(a_.values[p]) : a_.values[p]) * value;
    };
    if (in_runs_ && lower_) {
      for (int64_t p = a_.first(i), end = a_.end(i); p < end && a_.column(p) < i; ++p) subtract(p, a_.column(p));
      return;
    }
    for (int64_t p = a_.first(i), end = a_.end(i); p < end; ++p)
      if (const int64_t j = a_.column(p); lower_ ? j < i : j > i) subtract(p, j);
  }

  const Rows<T, I> a_;
  const bool lower_, upper_, mirrored_, conjugated_, unit_, long_rows_;
  // Known: rows are long, and none has an entry below its diagonal behind others, or one above it before them.
  bool in_runs_ = false;
  WorkArray<T> rest_, half_, diagonal_;
};

template <class T, class I>
int sweep(const Rows<T, I>& a, const Call<T>& call) {
  Sweeps<T, I> sweeps(a, call.descriptor);
  if (!sweeps) return OZR_SPARSE_NO_MEMORY;
  if (!sweeps.forward(call.alpha, call.x, call.y)) return OZR_SPARSE_INVALID_VALUE;
  sweeps.backward(call.y);
  return OZR_SPARSE_SUCCESS;
}

template <class T, class I>
int multiply_as_swept(Handle<T, I>& h, Descriptor d, const T* x, T* y) {
  if (!both_triangles(d)) return default_product(h, {.descriptor = d, .x = x, .y = y});
  if (!is_unit(d)) return default_product(h, {.descriptor = {OZR_SPARSE_GENERAL, d.fill, d.diagonal}, .x = x, .y = y});
  // No descriptor names L + I + U; two triangles bring the ones twice.
  for (int64_t i = 0; i < h.rows; ++i) y[i] = -x[i];
  for (const int fill : {OZR_SPARSE_LOWER, OZR_SPARSE_UPPER})
    default_product(h, {.descriptor = {OZR_SPARSE_TRIANGULAR, fill, OZR_SPARSE_UNIT}, .beta = T(1), .x = x, .y = y});
  return OZR_SPARSE_SUCCESS;
}

}  // namespace

template <class T, class I>
int default_symgs(Handle<T, I>& h, const Call<T>& call) {
  OZR_ROAD("sparse.default_symgs");
  const Rows<T, I>& a = *h.inner;
  const int status = sweep(a, call);
  if (status != OZR_SPARSE_SUCCESS) return status;
  return call.product ? multiply_as_swept(h, call.descriptor, call.y, call.product) : OZR_SPARSE_SUCCESS;
}

#define INSTANTIATE(w, p, T, I) template int default_symgs(Handle<T, I>&, const Call<T>&);
OZR_FOR_SPARSE(INSTANTIATE)

}  // namespace ozr::sparse
