// Calls on a handle, the plans that make announced ones faster, and the codes of both.
//
// A request leaves a plan on the handle, or changes the one that is there for the same calls. optimize has each plan
// made by the analysis of its format and kind, and made anew when the settings have changed. An entry checks its
// arguments, packs them into a Call, and runs the procedure of the plan that serves it, or else the default one.
#pragma once

#include "common/builds.h"
#include "core/sparse/matrix.h"

namespace ozr::sparse {

using Descriptor = ozr_sparse_descriptor;
inline constexpr int kinds = OZR_SPARSE_LU_SMOOTHER + 1;

inline bool valid_operation(int op) { return op >= OZR_SPARSE_PLAIN && op <= OZR_SPARSE_CONJUGATE_TRANSPOSE; }
inline bool valid_layout(int layout) { return layout == OZR_SPARSE_BY_ROWS || layout == OZR_SPARSE_BY_COLUMNS; }
// Whether the lines of a dense matrix can lie `ld` apart. A single line has no distance.
inline bool valid_dense(int layout, int64_t rows, int64_t columns, int64_t ld) {
  if (layout == OZR_SPARSE_BY_COLUMNS) std::swap(rows, columns);
  return valid_layout(layout) && ld >= 0 && (rows <= 1 || ld >= columns);
}
inline bool is_lower(Descriptor d) { return d.fill == OZR_SPARSE_LOWER; }
inline bool is_unit(Descriptor d) { return d.type != OZR_SPARSE_GENERAL && d.diagonal == OZR_SPARSE_UNIT; }
inline bool is_mirrored(Descriptor d) { return d.type == OZR_SPARSE_SYMMETRIC || d.type == OZR_SPARSE_HERMITIAN; }
inline bool is_diagonal(Descriptor d) { return d.type == OZR_SPARSE_DIAGONAL || d.type == OZR_SPARSE_BLOCK_DIAGONAL; }
inline bool by_blocks(Descriptor d) {
  return d.type == OZR_SPARSE_BLOCK_TRIANGULAR || d.type == OZR_SPARSE_BLOCK_DIAGONAL;
}
inline bool valid(Descriptor d) {
  if (d.type == OZR_SPARSE_GENERAL) return true;
  if (d.type < OZR_SPARSE_GENERAL || d.type > OZR_SPARSE_BLOCK_DIAGONAL) return false;
  if (d.diagonal != OZR_SPARSE_NON_UNIT && d.diagonal != OZR_SPARSE_UNIT) return false;
  return is_diagonal(d) || (d.fill >= OZR_SPARSE_LOWER && d.fill <= OZR_SPARSE_FULL);
}

// The checked arguments of any entry with dense operands. What it reads is x, what it updates is y: for symgs and the
// LU smoother x is the right-hand side and y the iterate. A vector is one column.
template <class T>
struct Call {
  int op = OZR_SPARSE_PLAIN;
  Descriptor descriptor{};
  T alpha = T(1), beta = T(0);
  const T* x = nullptr;
  T* y = nullptr;
  int layout = OZR_SPARSE_BY_COLUMNS;  // mm and trsm
  int64_t columns = 1, ldx = 0, ldy = 0;
  T* dot = nullptr;                              // dotmv
  T* product = nullptr;                          // symgs_mv: gets A times the new iterate
  const T *diag = nullptr, *diag_inv = nullptr;  // LU smoother

  bool by_rows() const { return layout == OZR_SPARSE_BY_ROWS; }
};

// What a call is, and what a request announces. Words that make no difference have one value, so that like calls are
// equal.
struct Purpose {
  int kind = OZR_SPARSE_MV, op = OZR_SPARSE_PLAIN, layout = OZR_SPARSE_BY_COLUMNS;
  Descriptor descriptor{OZR_SPARSE_GENERAL, OZR_SPARSE_FULL, OZR_SPARSE_NON_UNIT};

  template <class T>
  static Purpose of(int kind, const Call<T>& call) {
    Purpose p{.kind = kind, .op = call.op};
    if (!is_complex<T>) p.op = std::min<int>(p.op, OZR_SPARSE_TRANSPOSE);
    if (kind == OZR_SPARSE_MM || kind == OZR_SPARSE_TRSM) p.layout = call.layout;
    if (call.descriptor.type == OZR_SPARSE_GENERAL) return p;
    p.descriptor = call.descriptor;
    if (is_diagonal(p.descriptor)) p.descriptor.fill = OZR_SPARSE_LOWER;
    else if (!is_lower(p.descriptor) && kind != OZR_SPARSE_SYMGS) p.descriptor.fill = OZR_SPARSE_UPPER;
    return p;
  }

  // Whether means for this also do for the other. Procedures of block types read the diagonal's kind from the call.
  bool covers(const Purpose& other) const {
    const Descriptor d = descriptor, o = other.descriptor;
    return kind == other.kind && op == other.op && layout == other.layout && d.type == o.type && d.fill == o.fill &&
           (d.diagonal == o.diagonal || (by_blocks(d) && !is_unit(d)));
  }
  bool equals(const Purpose& other) const { return covers(other) && descriptor.diagonal == other.descriptor.diagonal; }
  // Whether op(A) is a general matrix that the handle has, or can make of a triangle.
  bool is_whole() const {
    return descriptor.type == OZR_SPARSE_GENERAL ||
           (descriptor.type == OZR_SPARSE_SYMMETRIC && !is_unit(descriptor) && op != OZR_SPARSE_CONJUGATE_TRANSPOSE);
  }
};

// What analyses make; all of these are in src/sparse.
template <class T>
struct Slices;
template <class T>
class DagMatrix;
template <class I>
struct LevelSets;
template <class T, class I>
struct PackedSides;

// What a procedure answers, with nothing done, to a call that suits the default one better.
inline constexpr int left_to_default = -1;

// What an analysis has chosen for a plan. Plans share what they can. Without a procedure the default one serves.
template <class T, class I>
struct Means {
  int (*procedure)(const Means&, const Call<T>&) = nullptr;
  int op = OZR_SPARSE_PLAIN;
  Shared<Matrix<T, I>> matrix;  // its rows are those of op(A)
  Side side = Side::lower;      // where that matrix has the descriptor's triangle
  bool uneven = false;          // mm: it has short rows of many lengths
  Shared<Slices<T>> slices;
  Shared<DagMatrix<T>> dag;
  Shared<LevelSets<I>> levels;
  Shared<PackedSides<T, I>> packed;
};

template <class T, class I>
struct Plan : Record {
  // Another one makes optimize plan anew.
  struct Setting {
    int64_t calls = -1;  // expected
    int threads = 0, memory_hint = 0;
    bool operator==(const Setting&) const = default;
  };

  Purpose purpose;
  int64_t expected_calls = 0;  // by the newest request
  Setting made_for;
  Means<T, I> means;
  Owned<Plan> next;

  // The next optimize makes it anew.
  void forget() {
    made_for = {};
    means = {};
  }
};

// At most one plan for a purpose.
template <class T, class I>
class Plans {
 public:
  using Item = Plan<T, I>;
  ~Plans() {
    while (first_) remove(first_);  // one by one: a long chain would overflow the stack
  }

  // The place of the first plan that passes, or the empty one behind the last.
  template <class Test>
  Owned<Item>& place(Test test) {
    Owned<Item>* at = &first_;
    while (*at && !test(**at)) at = &(*at)->next;
    return *at;
  }
  template <class Test>
  void keep_if(Test test) {
    for (Owned<Item>* at = &first_; *at;)
      if (test(**at)) at = &(*at)->next;
      else remove(*at);
  }
  // Null if none passes.
  template <class Test>
  const Item* find(Test test) const {
    return const_cast<Plans*>(this)->place(test).get();
  }
  const Item* serving(int kind, const Call<T>& call) const {
    const Purpose purpose = Purpose::of(kind, call);
    return find([&](const Item& plan) { return plan.means.procedure && plan.purpose.covers(purpose); });
  }

 private:
  static void remove(Owned<Item>& place) { place = Owned<Item>(std::move(place->next)); }

  Owned<Item> first_;
};

}  // namespace ozr::sparse
