// Batches of small grids, such as pictures of 28 x 28 points. Lines as short as theirs leave lanes empty, and a call
// for the lines of one grid takes longer than they do. So each vector lane takes a grid, and a line of numbers runs
// through all. Real lines alone are grids, too.
#pragma once

#include "core/fft/grid.h"

namespace ozr::fft {

enum class Spectra { complex, half, packed };  // the last two of real data; packed without gaps

template <class R>
class SmallGrids {
 public:
  // Of a chain that has its plans: makes those that help, and gives the work memory that they need.
  static int64_t prepare(dft_node* top, bool real);
  static void forget(dft_node* top);
  // Null if the grids are better off alone.
  static const SmallGrids* of(const dft_node* top, Spectra spectra, bool backward) {
    return static_cast<const SmallGrids*>(top->small_grids[slot(spectra, backward)]);
  }
  // Whether the rows of real data, which have their real plan, need one for complex lines of their length.
  static bool needs_row_plan(const dft_node* top);

  // How many of a batch fill the lanes; the others follow them.
  int64_t suited(int64_t count) const;
  // Transforms these. In place each grid stays in memory of its own.
  void transform(const R* in, R* out, int64_t suited, void* work) const;

 private:
  static int slot(Spectra spectra, bool backward) { return 2 * (spectra == Spectra::packed) + backward; }
  SmallGrids(const dft_node* top, Spectra spectra, bool backward);
  void pack(const R* x, R* packed) const;
  void unpack(const R* packed, R* x) const;
  void group(const R* in, R* out, int64_t count, R* x) const;
  int64_t line_work_bytes(const dft_node* d) const;
  void along_columns(R* x) const;
  void rows_forward(const R* reals, int64_t step, R* x) const;
  void rows_backward(R* x, R* reals, int64_t step) const;
  int64_t rows() const { return count_ / numbers_.length[0]; }
  R* end(R* x) const { return x + Group<R>::reals(count_); }  // work memory of the plans

  const dft_node* const top_;
  const bool packed_, real_, backward_;
  const int64_t in_distance_, out_distance_;  // in reals
  Grid grid_, numbers_;                       // as the data are, and with half spectra for real ones
  int64_t count_ = 1;                         // of the numbers
  int64_t work_bytes_ = 0, enough_ = 0;       // `enough` grids are worth a group that isn't full
  R scale_ = 1;
};

// Transforms the first ones of a batch, if that is faster, and gives their number.
template <class R>
int64_t transform_small_grids(const dft_node* top, Spectra spectra, bool backward, const R* in, R* out, int64_t count,
                              void* work) {
  const SmallGrids<R>* const grids = SmallGrids<R>::of(top, spectra, backward);
  const int64_t suited = grids ? grids->suited(count) : 0;
  if (suited > 0) grids->transform(in, out, suited, work);
  return suited;
}

}  // namespace ozr::fft
