// The engine whose drivers take nothing but the record: it fills in the fields of a call and provides their arrays.
#include "core/solver/threaded/record.h"

#include <limits>

#include "core/solver/engines/table.h"
#include "core/solver/record/services.h"

namespace ozr::solver {
namespace {

template <class I, class T>
class RecordEngine : public Engine<I, T> {
 public:
  using Engine<I, T>::Engine;

  int factor(const Exports<I, T>& exports) override {
    record_.factor = &own_;
    const bool in_core = !data_.settings.out_of_core;
    if (!data_.template take_factor<T>(in_core ? data_.l_size() : 0, in_core ? data_.u_size() : 0) ||
        !aim_schur_complement(exports))
      return OZR_SOLVER_NO_MEMORY;
    if (!in_core && !own_.file.open((data_.l_size() + data_.u_size()) * sizeof(T))) return OZR_SOLVER_FILE_ERROR;
    const I allowed = std::exchange(data_.nthreads, threads_worth(data_));
    const int error = take_factor_buffers() ? threaded::record::factor<T>(data_) : int{OZR_SOLVER_NO_MEMORY};
    data_.nthreads = allowed;
    record_.ooc = {};
    return error;
  }

  int solve(const SolveCall<T>& call) override {
    return begin_solve(call) ? solving<I, T>(data_) : int{OZR_SOLVER_NO_MEMORY};
  }

  std::optional<int> refine(const SolveCall<T>& call, int64_t most_steps, int64_t& steps_taken) override {
    if (!begin_solve(call)) return OZR_SOLVER_NO_MEMORY;
    data_.parameters[OZR_SOLVER_REFINEMENT] = most_steps;
    data_.parameters[OZR_SOLVER_STEPS_TAKEN] = 0;
    const int error = threaded::record::refine<T>(data_);
    steps_taken += data_.parameters[OZR_SOLVER_STEPS_TAKEN];
    return error;
  }

 private:
  using Engine<I, T>::data_;

  bool aim_schur_complement(const Exports<I, T>& exports) {
    record_.solution = exports.schur;
    if (!exports.schur_ia) return true;
    const int64_t entries = schur_entries(data_.method().has_u(), data_.marked, data_.marked);
    if (entries > std::numeric_limits<I>::max() || !exports.schur_ia->at_least(data_, data_.marked + 1) ||
        !exports.schur_ja->at_least(data_, entries) || !exports.schur_values->at_least(data_, entries))
      return false;
    record_.schur_ia = exports.schur_ia->data();
    record_.schur_ja = exports.schur_ja->data();
    record_.schur_values = exports.schur_values->data();
    return true;
  }

  int64_t triangles() const { return data_.method().has_u() ? 2 : 1; }
  int64_t largest_panel() const {
    const Layout<I> layout = data_.layout();
    int64_t largest = 0;
    for (int64_t k = 0; k < layout.supernode_count; ++k)
      largest = std::max(largest, layout.l_start(k + 1) - layout.l_start(k));
    return largest;
  }

  bool take_chunk_buffers(int64_t budget) {
    OutOfCoreBuffers& ooc = record_.ooc;
    ooc.capacity = std::min(budget / triangles(), data_.l_size());
    const int64_t values = std::max(ooc.capacity, largest_panel_);
    return ooc.l_buffer.at_least<T>(data_, values) && (triangles() == 1 || ooc.u_buffer.at_least<T>(data_, values));
  }

  // Earlier panels are read once for each chunk, so the chunk gets most of the memory.
  bool take_factor_buffers() {
    if (!data_.settings.out_of_core) return true;
    OutOfCoreBuffers& ooc = record_.ooc;
    const int64_t values = data_.settings.memory_bytes / sizeof(T);
    ooc.source_capacity = std::max(std::min(values / 4, data_.l_size() + data_.u_size()), triangles() * largest_panel_);
    return take_chunk_buffers(std::max<int64_t>(values - ooc.source_capacity, 0)) &&
           ooc.source_buffer.at_least<T>(data_, ooc.source_capacity) &&
           ooc.supernode_slot.take(data_, data_.supernode_count, -1);
  }

  bool begin_solve(const SolveCall<T>& call) {
    record_.factor = &own_;
    record_.solve_stage = call.stage;
    record_.nrhs = call.nrhs;
    record_.rhs = const_cast<T*>(call.b);  // the drivers' OZR_SOLVER_IN_PLACE is off
    record_.solution = call.x;
    data_.parameters[OZR_SOLVER_OPERATOR] = operator_code(call.op);
    // A sweep uses each value once, best while it is still in the cache.
    constexpr int64_t values_a_read = (1 << 20) / sizeof(T);
    return data_.take_permutation() && record_.solution_copy.template at_least<T>(data_, data_.order * call.nrhs) &&
           (!data_.settings.out_of_core || take_chunk_buffers(values_a_read));
  }

  RecordFields<I>& record_ = data_.record;
  RecordFactor own_;
  const int64_t largest_panel_ = largest_panel();
};

}  // namespace

template <class I, class T>
EnginePointer<I, T> make_record_engine(SolverData<I>& data) {
  return EnginePointer<I, T>(new RecordEngine<I, T>(data));
}

#define INSTANTIATE(I, T) template EnginePointer<I, T> make_record_engine(SolverData<I>&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
