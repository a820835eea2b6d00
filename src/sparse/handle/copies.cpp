// Keeps what analyses have copied from a matrix true to the caller's values.
#include <atomic>
#include <cstring>

#include "core/sparse/analyses.h"
#include "sparse/products/slices.h"
#include "sparse/row_teams.h"
#include "sparse/triangular/dag.h"
#include "sparse/utilities.h"

namespace ozr::sparse {
namespace {

uint64_t mix(uint64_t a, uint64_t b) {
  const auto product = static_cast<unsigned __int128>(a ^ 0x9e3779b97f4a7c15) * (b ^ 0xd1b54a32d192ed03);
  return static_cast<uint64_t>(product) ^ static_cast<uint64_t>(product >> 64);
}

uint64_t checksum(const char* bytes, int64_t count, uint64_t seed) {
  constexpr int chains = 4;  // of their own, as a multiplication takes several cycles
  uint64_t sums[chains] = {seed, seed, seed, seed}, words[2 * chains] = {};
  const auto add_words = [&] {
    for (int k = 0; k < chains; ++k) sums[k] = mix(sums[k] ^ words[2 * k], words[2 * k + 1]);
  };
  const char* const whole_end = bytes + count / sizeof words * sizeof words;
  for (; bytes < whole_end; bytes += sizeof words) {
    std::memcpy(words, bytes, sizeof words);
    add_words();
  }
  if (const int64_t rest = count % sizeof words) {
    std::memset(words, 0, sizeof words);
    std::memcpy(words, bytes, rest);
    add_words();
  }
  return mix(mix(sums[0], sums[1]), mix(sums[2], sums[3]));
}

// Of the values. It does not depend on the team.
template <class T, class I>
uint64_t checksum(const Rows<T, I>& a) {
  constexpr int64_t piece = 1 << 14;
  if (a.rows == 0) return 0;
  const T* const values = a.block(a.first(0));
  const int64_t count = span(a) * a.area(), pieces = (count + piece - 1) / piece;
  std::atomic<uint64_t> sum{0};
  run_team(threads_for(count), [&](Team team) {
    uint64_t mine = 0;
    for (int64_t k = team.rank; k < pieces; k += team.size)
      mine += checksum(reinterpret_cast<const char*>(values + k * piece),
                       std::min(piece, count - k * piece) * int64_t{sizeof(T)}, k);
    sum += mine;
  });
  return sum;
}

// The rows may have been sorted since they were copied.
template <class T, class I>
void renew_sorted_form(Handle<T, I>& h) {
  const Rows<T, I> from = *h.inner, to = *h.sorted;
  for_rows(from, [&](int64_t i) {
    std::copy(from.col_index + from.first(i), from.col_index + from.end(i), to.col_index + to.first(i));
    std::copy(from.block(from.first(i)), from.block(from.end(i)), to.block(to.first(i)));
  });
  sort_rows(to);
}

template <class T, class I>
void drop_unused_forms(Handle<T, I>& h) {
  h.for_other_forms([](Shared<Matrix<T, I>>& form) {
    if (form.alone()) form = nullptr;
  });
}

// The forms that plans hold. False without memory.
template <class T, class I>
bool renew_forms(Handle<T, I>& h) {
  drop_unused_forms(h);
  h.for_other_forms([](Shared<Matrix<T, I>>& form) {
    if (form) form->diagonal.forget_values();
  });
  if (h.sorted && h.sorted->owns_arrays()) renew_sorted_form(h);
  if (h.transposed && !renew_transposed(h)) return false;
  for (const bool upper : {false, true})
    for (const bool conjugated : {false, true})
      for (const bool unit : {false, true}) {
        const Mirror form{upper, conjugated, unit};
        if ((is_complex<T> || !conjugated) && general_form(h, form) && !renew_general_form(h, form)) return false;
      }
  return true;
}

// Whether the new diagonal still allows what the plan does.
template <class T, class I>
bool can_divide(const Plan<T, I>& plan) {
  const int kind = plan.purpose.kind;
  const bool divides = kind == OZR_SPARSE_TRSV || kind == OZR_SPARSE_TRSM || kind == OZR_SPARSE_SYMGS;
  return !divides || !plan.means.procedure || !prepare_diagonal(*plan.means.matrix, plan.purpose.descriptor);
}

// To give a plan's copies new values takes as long as about so many calls gain, on grids with 27 entries a row.
template <class T, class I>
int64_t least_calls(const Handle<T, I>& h, const Plan<T, I>& plan) {
  const Means<T, I>& means = plan.means;
  const int kind = plan.purpose.kind;
  const bool turned = means.matrix != h.inner && means.matrix != h.sorted,
             product = kind == OZR_SPARSE_MV || kind == OZR_SPARSE_MM;
  if (means.packed) return 4;
  return turned && product ? 20 : turned || means.dag || means.slices ? 10 : 0;
}

// Gives all copies the values of the inner matrix. Where and how they lie depends on the pattern alone. False without
// memory.
template <class T, class I>
bool renew_copies(Handle<T, I>& h) {
  h.plans.keep_if([&](Plan<T, I>& plan) {
    if (plan.expected_calls < least_calls(h, plan)) plan.means = {};  // the default procedure costs nothing
    return true;
  });
  if (!renew_forms(h)) return false;
  bool renewed = true;
  h.plans.keep_if([&](Plan<T, I>& plan) {
    Means<T, I>& means = plan.means;
    const auto is_first = [&](auto shared) {
      return means.*shared && h.plans.find([&](auto& p) { return p.means.*shared == means.*shared; }) == &plan;
    };
    if (is_first(&Means<T, I>::slices)) means.slices->renew(Rows<T, I>(*means.matrix));
    if (is_first(&Means<T, I>::dag)) renewed = renewed && renew_schedule(h, *means.dag);
    if (means.packed) plan.made_for = {};  // the analysis fills them again
    if (!can_divide(plan)) plan.forget();
    return true;
  });
  return renewed;
}

template <class T, class I>
int follow_values(Handle<T, I>& h) {
  if (!h.inner || !h.has_values()) return OZR_SPARSE_SUCCESS;
  drop_unused_forms(h);  // a single step may have left one, with the values of that moment
  if (!h.copied_values) return OZR_SPARSE_SUCCESS;
  const uint64_t now = checksum(h.arrays());
  if (now == *h.copied_values) return OZR_SPARSE_SUCCESS;
  if (renew_copies(h)) h.copied_values = now;
  else h.forget_copies();
  return OZR_SPARSE_SUCCESS;
}

template <class T, class I>
int settle_copies(Handle<T, I>& h) {
  if (!h.inner || !h.has_values()) return OZR_SPARSE_SUCCESS;
  drop_unused_forms(h);
  bool copies =
      h.plans.find([](const Plan<T, I>& p) { return p.means.slices || p.means.dag || p.means.packed; }) != nullptr;
  h.for_other_forms(
      [&](const Shared<Matrix<T, I>>& form) { copies |= form && (form->owns_arrays() || form->diagonal.diag_values); });
  if (!copies) h.copied_values.reset();
  else if (!h.copied_values) h.copied_values = checksum(h.arrays());
  return OZR_SPARSE_SUCCESS;
}

}  // namespace

#define EXPORT(w, I)                                                      \
  extern "C" OZR_API int32_t ozr_sparse_follow_values_##w(Opaque<I>* a) { \
    return visit(a, [](auto& h) { return follow_values(h); });            \
  }                                                                       \
  extern "C" OZR_API int32_t ozr_sparse_settle_copies_##w(Opaque<I>* a) { \
    return visit(a, [](auto& h) { return settle_copies(h); });            \
  }
OZR_FOR_WIDTHS(EXPORT)

}  // namespace ozr::sparse
