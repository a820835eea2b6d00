// The product of two square blocks, with its kernel chosen once a call.
#pragma once

#include <cstdint>

namespace ozr::sparse {

// What a kernel is told. Its result lies by rows.
template <class T>
struct BlockShape {
  int64_t size, ldc;
  bool a_by_rows, b_by_rows;
  T alpha;
};

template <class T>
class BlockProduct {
 public:
  // The layouts are 0 by rows, 1 by columns. Only the result can be part of a larger matrix.
  BlockProduct(int64_t size, int a_layout, int b_layout, int c_layout, int64_t ldc, T alpha = T(1));

  // c += alpha a b
  void operator()(const T* a, const T* b, T* c) const { kernel_(shape_, swapped_ ? b : a, swapped_ ? a : b, c); }

 private:
  void (*kernel_)(const BlockShape<T>&, const T*, const T*, T*);
  bool swapped_;  // a result by columns is the product of the transposes, by rows
  BlockShape<T> shape_;
};

}  // namespace ozr::sparse
