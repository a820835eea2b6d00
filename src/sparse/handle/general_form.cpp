// A triangle and its mirror image as one full matrix. Rows come out sorted, because they are gone through in order.
#include "sparse/scatter.h"
#include "sparse/utilities.h"

namespace ozr::sparse {
namespace {

// The diagonal block of row i, made whole from the triangle that counts.
template <class T, class I>
void mirror_diagonal(const Matrix<T, I>& a, int64_t i, Mirror how, T* to) {
  // Going through c <= r alone fills the whole block, as each step writes an element of the
  // triangle that counts and its image across the diagonal.
  for (int64_t r = 0; r < a.block_size; ++r)
    for (int64_t c = 0; c <= r; ++c) {
      // With r = 2 and c = 0, an upper triangle keeps element (0, 2) and fills (2, 0) from it;
      // what the block itself holds at (2, 0) is not read.
      const int64_t kept = how.upper ? a.in_block(c, r) : a.in_block(r, c);
      const int64_t image = how.upper ? a.in_block(r, c) : a.in_block(c, r);
      T value = 0;
      // Repeated diagonal entries are added up. Without any, the sum stays 0, and a unit diagonal
      // makes the block an identity.
      for (int64_t p = a.diagonal.lower_end[i]; p < a.diagonal.upper_start[i]; ++p) value += a.block(p)[kept];
      to[image] = how.conjugated ? conjugate(value) : value;
      // Has to come after the image: for r == c both are the same place, and the diagonal must not
      // stay conjugated.
      to[kept] = how.unit && r == c ? T(1) : value;
    }
}

// `full` is fresh, or has the pattern of that form. The diagonal of a has been found.
template <class T, class I>
bool mirror_into(Matrix<T, I>& full, const Matrix<T, I>& a, Mirror how) {
  const auto entries = [&](int64_t parts, int64_t part, auto emit) {
    const Range mine = rows_by_work(a, parts, part);
    for (int64_t i = mine.first; i < mine.end(); ++i) {
      const int64_t lower_end = a.diagonal.lower_end[i], upper_start = a.diagonal.upper_start[i];
      const auto both_ways = [&](int64_t first, int64_t end) {
        for (int64_t p = first; p < end; ++p) {
          emit(i, a.column(p), [&](T* to) { copy_block(a.block(p), to, a.area()); });
          emit(a.column(p), i, [&](T* to) { transpose_block(a.block(p), to, a.block_size, how.conjugated); });
        }
      };
      // This order keeps rows sorted. From a lower triangle, row 1 gets column 0 from its own
      // entries, then its diagonal, then column 2 as an image met in row 2. From an upper one,
      // images from earlier rows come first and the row's own entries last.
      if (!how.upper) both_ways(a.first(i), lower_end);
      if (how.unit || lower_end < upper_start) emit(i, i, [&](T* to) { mirror_diagonal(a, i, how, to); });
      if (how.upper) both_ways(upper_start, a.end(i));
    }
  };
  return scatter(full, span(a), a.values, entries);
}

}  // namespace

template <class T, class I>
Owned<Matrix<T, I>> general_form_of(Matrix<T, I>& a, Mirror how) {
  if (find_diagonal(a)) return nullptr;
  auto full = Matrix<T, I>::shaped({a.rows, a.cols, a.block_size, 0, a.block_layout});
  if (!full || !mirror_into(*full, a, how)) return nullptr;
  full->sorted = true;
  return full;
}

template <class T, class I>
int make_general_form(Handle<T, I>& h, Mirror how) {
  if (general_form(h, how)) return OZR_SPARSE_SUCCESS;
  if (!h.inner || h.rows != h.cols) return OZR_SPARSE_NOT_SUPPORTED;
  if (const int status = make_sorted_form(h)) return status;
  auto full = general_form_of(*h.sorted, how);
  // Checked before the handle takes the form, so that one without diagonal data is not kept and
  // then returned by the next call.
  if (!full || find_diagonal(*full)) return OZR_SPARSE_NO_MEMORY;
  general_form(h, how) = std::move(full);
  return OZR_SPARSE_SUCCESS;
}

template <class T, class I>
bool renew_general_form(Handle<T, I>& h, Mirror how) {
  // The form must exist already, as it is written in place. The diagonal of the sorted form has to
  // be found first, because mirror_into splits rows there.
  return !make_sorted_form(h) && !find_diagonal(*h.sorted) && mirror_into(*general_form(h, how), *h.sorted, how);
}

template <class T, class I>
int choose_matrix(Handle<T, I>& h, const Purpose& purpose, Means<T, I>& means) {
  const auto [kind, op, layout, d] = purpose;
  const bool solve = kind == OZR_SPARSE_TRSV || kind == OZR_SPARSE_TRSM;
  const bool mirrored = d.type == OZR_SPARSE_SYMMETRIC && !solve, turned = op != OZR_SPARSE_PLAIN;
  // These tests and those of the choice below must keep the same order, so that the matrix picked
  // is the one just made. A turned solve needs no sorted form, since transposes come out sorted.
  if (const int status = mirrored ? make_general_form(h, Mirror::of(d))
                         : turned ? make_transposed(h, op)
                         : solve  ? make_sorted_form(h)
                                  : 0)
    return status;
  means.matrix = mirrored ? general_form(h, Mirror::of(d)) : turned ? h.transposed : solve ? h.sorted : h.inner;
  means.op = op;
  means.side = side_of(d, op);
  return OZR_SPARSE_SUCCESS;
}

#define INSTANTIATE(w, p, T, I)                                        \
  template Owned<Matrix<T, I>> general_form_of(Matrix<T, I>&, Mirror); \
  template int make_general_form(Handle<T, I>&, Mirror);               \
  template bool renew_general_form(Handle<T, I>&, Mirror);             \
  template int choose_matrix(Handle<T, I>&, const Purpose&, Means<T, I>&);
OZR_FOR_SPARSE(INSTANTIATE)

}  // namespace ozr::sparse
