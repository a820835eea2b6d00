// Batches of small grids, such as the blocks of a picture. Lines as short as theirs fill no vectors, and a call for the
// lines of one grid takes longer than they do. So each vector lane takes a grid, and a line of numbers runs through
// all.
#pragma once

#include "core/fft/grid.h"

namespace ozr::fft {

enum class Spectra { complex, half, packed };  // the last two of real data; packed without gaps

template <class R>
class SmallGrids {
 public:
  // Of a chain that has its plans.
  SmallGrids(const dft_node* top, Spectra spectra, bool backward);

  int64_t work_bytes() const { return work_bytes_; }  // 0 for grids that are better off alone
  // How many of a batch fill the lanes; the others follow them.
  int64_t suited(int64_t count) const;
  // Transforms these. In place each grid stays in memory of its own.
  void transform(const R* in, R* out, int64_t suited, void* work) const;

 private:
  void pack(const R* x, R* packed) const;
  void unpack(const R* packed, R* x) const;
  void group(const R* in, R* out, int64_t count, R* x) const;
  void along_columns(R* x) const;
  void rows_forward(const R* reals, int64_t step, R* x) const;
  void rows_backward(R* x, R* reals, int64_t step) const;
  int64_t rows() const { return count_ / numbers_.length[0]; }
  R* end(R* x) const { return x + Group<R>::reals(count_); }  // work memory of the plans

  const dft_node* const top_;
  const bool packed_, real_, backward_;
  const int64_t in_distance_, out_distance_;  // in reals
  const Grid grid_, numbers_;                 // as the data are, and with half spectra for real ones
  int64_t count_ = 1;                         // of the numbers
  int64_t work_bytes_ = 0, enough_ = 0;       // `enough` grids are worth a group that isn't full
  R scale_ = 1;
};

// Transforms the first ones of a batch, if that is faster, and gives their number.
template <class R>
int64_t transform_small_grids(const dft_node* top, Spectra spectra, bool backward, const R* in, R* out, int64_t count,
                              void* work) {
  if (count == 1) return 0;
  const SmallGrids<R> grids(top, spectra, backward);
  const int64_t suited = grids.suited(count);
  if (suited > 0) grids.transform(in, out, suited, work);
  return suited;
}

}  // namespace ozr::fft
