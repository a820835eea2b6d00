// orgqr, orgql, orglq, orgrq (ung.. for complex elements): the columns or rows of Q take the place of its reflectors.
// Block after block, beginning with the shortest reflectors: they move to work memory and leave unit vectors, then
// the block is applied to these and to the vectors that are there already. Every thread has some of the vectors.
// A few long ones come at once.
#include <cstring>

#include "common/meeting.h"
#include "lapack/orthogonal/few_vectors.h"

namespace ozr::lapack {
namespace {

// The vectors are divided in two ways: by elements while threads copy and clear, by vectors while
// they apply a block. So each change from one to the other needs a meeting.
template <class T>
struct Generation {
  Factorization kind;
  int64_t vectors, order, k;  // so many columns or rows, their length, the reflectors
  T* a;
  int64_t lda;
  const T* tau;
  int64_t width;

  // Room for the triangular factors, the scratch and the panel, in the order that run lays them
  // out. generate_q divides by the same sum to find a width that fits the caller's memory.
  int64_t work_size() const { return (vectors + order + k) * width; }

  void run(int64_t threads, T* work) const {
    T *const factors = work, *const scratch = factors + k * width, *const panel = scratch + vectors * width;
    // Vectors without a reflector of their own start as plain unit vectors. They stand before the
    // reflectors if backward, else after them.
    const int64_t unreflected = vectors - k;
    const FactoredQ<T> q{kind, order, k, at(0, kind.backward ? unreflected : 0), lda, tau, width};
    std::atomic<int64_t> next{0};
    Meeting meeting;
    run_team(threads, [&](Team team) {
      // Threads claim blocks from the counter until none is left. Relaxed order is enough, since
      // the factors are not read before the meeting.
      for (int64_t b; (b = next.fetch_add(1, std::memory_order_relaxed)) < q.blocks();) q.form_factor(b, factors);
      const Range mine = block_split(order, team.size, team.rank);  // elements of every vector
      // No reflector lies here, so this may overlap with other threads still forming factors.
      set_to_unit(mine, {kind.backward ? 0 : k, unreflected});
      // The factors are computed from the reflectors in a, which the loop overwrites, so all of
      // them must be finished first.
      meeting.wait(team.size);
      for (int64_t step = 0; step < q.blocks(); ++step) {
        const int64_t b = kind.backward ? step : q.blocks() - 1 - step;
        const auto r = q.block(b);
        // With 10 vectors, k = 6 and width 4, backward blocks own vectors 4 to 7, then 8 and 9;
        // forward ones own 4 and 5, then 0 to 3.
        const Range own{b * width + (kind.backward ? unreflected : 0), r.count};
        move_to(panel, mine, own);
        set_to_unit(mine, own);
        // apply reads the whole panel and whole vectors, including the elements that other threads
        // have just written.
        meeting.wait(team.size);
        // The vectors that are no longer reflectors, this block's included. In the forward example
        // these are 4 to 9, then 0 to 9; the rest still hold reflectors and must not change.
        const Range ready = kind.backward ? Range{0, own.end()} : Range{own.first, vectors - own.first};
        Range part = block_split(ready.count, team.size, team.rank);
        part.first += ready.first;
        // Scratch takes at most part.count * width elements, so an offset of part.first * width
        // keeps the threads apart.
        apply(r, panel, factors + b * width * width, part, scratch + part.first * width);
        // The next step overwrites the panel, which slower threads may still be reading.
        meeting.wait(team.size);
      }
    });
  }

 private:
  T* at(int64_t element, int64_t vector) const {
    return kind.rowwise ? a + vector + element * lda : a + element + vector * lda;
  }
  int64_t panel_ld() const { return kind.rowwise ? width : order; }

  // Elements keep their index in the panel, so apply finds the reflectors at r.rows.first there as
  // in a.
  void move_to(T* panel, Range elements, Range own) const {
    const int64_t rows = kind.rowwise ? own.count : elements.count, columns = kind.rowwise ? elements.count : own.count;
    const T* const from = at(elements.first, own.first);
    T* const to = panel + elements.first * (kind.rowwise ? width : 1);
    for (int64_t j = 0; j < columns; ++j) std::copy_n(from + j * lda, rows, to + j * panel_ld());
  }

  void set_to_unit(Range elements, Range own) const {
    if (own.empty()) return;
    const int64_t rows = kind.rowwise ? own.count : elements.count, columns = kind.rowwise ? elements.count : own.count;
    T* const first = at(elements.first, own.first);
    for (int64_t j = 0; j < columns; ++j) std::memset(static_cast<void*>(first + j * lda), 0, rows * sizeof(T));
    for (int64_t v = own.first; v < own.end(); ++v) {
      // Backward vectors have their ones at the end: with order 12 and 10 vectors, vector 4 has it
      // at element 6. Only the thread whose range holds that element writes it.
      const int64_t element = v + (kind.backward ? order - vectors : 0);
      if (element >= elements.first && element < elements.end()) *at(element, v) = T(1);
    }
  }

  void apply(const ReflectorsInPlace<T>& r, const T* panel, const T* factor, Range part, T* scratch) const {
    const int64_t ld = panel_ld(), rows = kind.rowwise ? part.count : r.rows.count;
    const int64_t columns = kind.rowwise ? r.rows.count : part.count;
    if (part.empty()) return;
    // Columns are multiplied by the block reflector from the left, rows by its adjoint from the
    // right.
    kernel::larfb(kind.rowwise ? "R" : "L", kind.rowwise ? "C" : "N", kind.backward ? "B" : "F",
                  kind.rowwise ? "R" : "C", &rows, &columns, &r.count, panel + r.rows.first * (kind.rowwise ? ld : 1),
                  &ld, factor, &width, at(r.rows.first, part.first), &lda, scratch, &part.count);
  }
};

// So few vectors take less time one reflector after the other.
template <class T>
int64_t unblocked(Factorization kind) {
  return sizeof(real_t<T>) == 4 ? 24 : kind.rowwise ? 48 : 60;
}

// For all vectors to come at once: blocks skip what is zero in short ones, and few columns are soon done one by one.
template <class T>
bool long_enough(Factorization kind, int64_t vectors, int64_t order) {
  // For double, 100 vectors need an order of at least 400, as 100 / 25 = 4; 40 vectors need 80,
  // from the lower limit of 2.
  const int64_t least = kind.rowwise ? 100 : 1000, skipped = std::is_same_v<T, cdouble> ? 12 : 25;
  return vectors <= most_at_once && order * vectors >= least &&
         order >= vectors * std::max<int64_t>(2, vectors / skipped);
}

template <class T>
void generate_q(Factorization kind, ozr_in m, ozr_in n, ozr_in k, T* a, ozr_in lda, const T* tau, T* work, ozr_in lwork,
                int64_t* info) {
  // From here on vectors and order replace m and n, so that a row kind is treated like a column
  // kind.
  const int64_t vectors = kind.rowwise ? *m : *n, order = kind.rowwise ? *n : *m;
  const double meetings = 3.0 / 64 * static_cast<double>(*k);  // for each block
  const bool at_once = long_enough<T>(kind, vectors, order);
  const int64_t threads = threads_for(microseconds_for<T>(4.0 * order * vectors * *k, 100'000),
                                      {.late = at_once ? 7 : 0.7 * vectors, .regions = at_once ? 1 : 1 + meetings});

  const int64_t least_work = std::max<int64_t>(1, vectors);
  const bool query = *lwork == -1;
  const std::string routine = std::string(is_complex<T> ? "UNG" : "ORG") + kind.name();
  *info = *m < 0                            ? -1
          : *n < 0 || vectors > order       ? -2
          : *k < 0 || *k > vectors          ? -3
          : *lda < std::max<int64_t>(1, *m) ? -5
          : *lwork < least_work && !query   ? -8
                                            : 0;
  if (rejected<T>(routine.c_str(), *info)) return;

  // Without reflectors there is nothing to multiply, so k = 0 goes on to the routes below.
  if (at_once && *k > 0) {
    T* const first = a + (kind.backward ? (vectors - *k) * (kind.rowwise ? 1 : *lda) : 0);
    const FewVectors<T> few{kind, vectors, order, *k, first, *lda, tau, a, *lda};
    const int64_t needed = few.work_size(threads);
    const WorkArray<T> own(query || *lwork >= needed ? -1 : needed);
    // If memory was needed and not obtained, the slower routes below still do the work.
    if (query || *lwork >= needed || own) {
      if (!query) {
        OZR_ROAD("lapack.orthogonal.generate");
        run_team(threads, [&](Team team) { few.run(team, own ? own.data() : work); });
      }
      // Written last, because work may have served as scratch until now.
      work[0] = work_size<T>(needed);
      return;
    }
  }
  if (vectors < unblocked<T>(kind)) {
    if (!query) kind.generate_unblocked(m, n, k, a, lda, tau, work, info);
    work[0] = work_size<T>(least_work);
    return;
  }
  Generation<T> generation{kind, vectors, order, *k, a, *lda, tau, 0};
  generation.width = std::min(*k, tuning<T>(query::block_size, "LARFB", " ", *k));
  const int64_t needed = std::max(least_work, generation.work_size());
  if (!query) {
    const WorkArray<T> own(*lwork >= needed ? -1 : needed);
    // m + n is vectors + order, so this inverts work_size: 14000 elements with m = 1000 and n = k
    // = 200 allow a width of 10.
    if (*lwork < needed && !own) generation.width = *lwork / (*m + *n + *k);  // narrow blocks in the caller's memory
    // Also reached with k = 0, where the width is 0.
    if (generation.width < 1) return kind.generate(m, n, k, a, lda, tau, work, lwork, info);
    OZR_ROAD("lapack.orthogonal.generate");
    generation.run(threads, own ? own.data() : work);
  }
  // needed dates from before any narrowing, so the caller learns the size for full width.
  work[0] = work_size<T>(needed);
}

}  // namespace

// The lambda fixes the factorization, which leaves the plain argument list of the exported
// function; its parentheses keep the commas inside one macro argument.
#define EXPORT(name, T, kind)                                                                                     \
  OZR_EXPORT(void, ozr_lapack_##name, ([](auto... a) { generate_q<T>(kind, a...); }), ozr_in, ozr_in, ozr_in, T*, \
             ozr_in, const T*, T*, ozr_in, int64_t*)
// With p = s the pieces join to sorgqr, sorgql, sorglq and sorgrq.
#define EXPORT_REAL(p, T) OZR_FOR_FACTORIZATIONS(EXPORT, p## or, g, T)
#define EXPORT_COMPLEX(p, T) OZR_FOR_FACTORIZATIONS(EXPORT, p##un, g, T)
OZR_FOR_REAL(EXPORT_REAL)
OZR_FOR_COMPLEX(EXPORT_COMPLEX)

}  // namespace ozr::lapack
