// Calls on a handle, requests that announce them, and the codes of both.
//
// An analysis gets a Request and sets its procedure; optimize then links it into the list of its kind. An entry checks
// its arguments, packs them into a Call, and runs the procedure of the first request that matches, or the default one.
#pragma once

#include "core/sparse/memory.h"
#include "ozr/sparse.h"

namespace ozr::sparse {

using Descriptor = ozr_sparse_descriptor;
inline constexpr int kinds = OZR_SPARSE_LU_SMOOTHER + 1;

inline bool valid_operation(int op) { return op >= OZR_SPARSE_PLAIN && op <= OZR_SPARSE_CONJUGATE_TRANSPOSE; }
inline bool valid_layout(int layout) { return layout == OZR_SPARSE_BY_ROWS || layout == OZR_SPARSE_BY_COLUMNS; }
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

template <class T, class I>
struct Handle;

// A procedure's answer when it has written nothing and leaves the call to the default one. Users never see it.
inline constexpr int declined = -1;

template <class T, class I>
struct Request : Record {
  using Procedure = int (*)(const Request&, Handle<T, I>&, const Call<T>&);

  int kind = OZR_SPARSE_MV, op = OZR_SPARSE_PLAIN;
  Descriptor descriptor{};
  int layout = OZR_SPARSE_BY_COLUMNS;  // mm and trsm
  int64_t expected_calls = 0;

  Procedure procedure = nullptr;  // of symgs also for symgs_mv
  // A Gauss-Seidel analysis may lend its data to other calls: mv and dotmv, and trsv.
  Procedure lent_product = nullptr, lent_solve = nullptr;
  Slot data;  // what the analysis keeps for this request alone
  Owned<Request> next;

  // The block types match whatever the diagonal: their procedures read it from the call.
  bool matches(const Call<T>& call) const {
    const Descriptor d = call.descriptor;
    if (op != call.op || descriptor.type != d.type) return false;
    if ((kind == OZR_SPARSE_MM || kind == OZR_SPARSE_TRSM) && layout != call.layout) return false;
    if (d.type == OZR_SPARSE_GENERAL) return true;
    return (is_diagonal(d) || descriptor.fill == d.fill) && (by_blocks(d) || descriptor.diagonal == d.diagonal);
  }
};

template <class T, class I>
class RequestList {
 public:
  using Item = Request<T, I>;
  ~RequestList() {
    while (pop()) continue;  // one by one: a long chain would overflow the stack
  }

  void append(Owned<Item> request) {
    Item* const last = request.get();
    (head_ ? last_->next : head_) = std::move(request);
    last_ = last;
  }
  Owned<Item> pop() {
    Owned<Item> first = std::move(head_);
    if (first) head_ = std::move(first->next);
    return first;
  }
  template <class Test>
  const Item* find(Test test) const {
    const Item* request = head_.get();
    while (request && !test(*request)) request = request->next.get();
    return request;
  }

 private:
  Owned<Item> head_;
  Item* last_ = nullptr;
};

}  // namespace ozr::sparse
