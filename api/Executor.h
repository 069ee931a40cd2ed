#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "api/CpuAccess.h"
#include "api/Memory.h"
#include "common/FileDescriptor.h"
#include "qir/Dimensions.h"
#include "quiren/quiren.h"
#include "runtime/MemoryManager.h"

namespace quiren {

class FenceEvent;
class HmpTimeInfo;
class Runtime;
struct FenceRecord;
struct ModelBuilder;
struct OperandRecord;
struct QoSHints;

// The buffers of one caller, and the inferences on them.
//
// Executions of one compilation share its runtime, which forgets its bindings after each inference.
// So an execution keeps its own, and hands them over anew each time, under the runtime's lock.
//
// The operations are those of the C interface, after its null checks.
class Executor {
 public:
  // All of it must outlive the execution; the runtime is prepared.
  Executor(Runtime& runtime, const ModelBuilder& model, QoSHints& hints, HmpTimeInfo& times);
  // Waits for an inference that is still under way.
  virtual ~Executor();
  Executor(const Executor&) = delete;
  Executor& operator=(const Executor&) = delete;

  // The type may be null. It is read for the dimensions that the model leaves open.
  QuirenResultCode SetInput(uint32_t index, const QuirenOperandType* type, const void* buffer,
                            size_t length);
  QuirenResultCode SetOutput(uint32_t index, void* buffer, size_t length);
  QuirenResultCode SetInputFromMemory(uint32_t index, const QuirenOperandType* type,
                                      const QuirenMemory& memory, size_t offset, size_t length);
  QuirenResultCode SetOutputFromMemory(uint32_t index, const QuirenMemory& memory, size_t offset,
                                       size_t length);

  virtual QuirenResultCode Compute();
  // Starts once the input fence has signalled, and answers a fence of its own and the inference
  // behind it. Where the network can't run behind fences, both stay empty: the outputs are written.
  QuirenResultCode ComputeFenced(util::FileDescriptor inputFence, util::FileDescriptor& outputFence,
                                 std::shared_ptr<FenceEvent>& inference);

  void SetLoopTimeout(uint64_t nanoseconds) { loopTimeoutNs_ = nanoseconds; }
  void SetBoostHint(uint8_t percent);

  QuirenResultCode GetOutputDimensions(uint32_t index, qir::Dimensions& dims) const;

 protected:
  // For an execution that doesn't run the compiled network, or looks at what that has written.
  struct BoundMemory {
    std::span<uint8_t> bytes;
    qir::Dimensions dims;  // of an input
  };
  // Nothing for what was never set. The memory stays until ReleaseMemory.
  std::optional<BoundMemory> OpenInput(uint32_t index) { return Open(inputs_[index]); }
  std::optional<BoundMemory> OpenOutput(uint32_t index) { return Open(outputs_[index]); }
  void ReleaseMemory() { heldMemory_.clear(); }
  // Before an inference. The end of the answer flushes them again.
  CpuAccess FlushDmaBuffers() const { return CpuAccess(memoryFds_); }
  void SetOutputDimensions(uint32_t index, const qir::Dimensions& dims) {
    openOutputs_[index] = dims;
  }
  // 0 is no limit; shorter ones than a millisecond become one.
  uint32_t GetLoopTimeoutMs() const;

  virtual bool CanRunFenced() const;

 private:
  // An input or output, as it was set last.
  struct Binding {
    bool isSet = false;
    bool isNew = false;       // not yet handed to the runtime
    void* address = nullptr;  // of plain memory
    size_t length = 0;
    qir::Dimensions dims;  // of an input that the model leaves open, else empty
    std::optional<RunTimePoolInfo> pool;
    IoBufferDescriptor descriptor;  // of the part of the pool

    bool Overlaps(const Binding& other) const;
  };
  struct HeldMemory {
    const AHardwareBuffer* buffer;
    std::shared_ptr<uint8_t> memory;
  };

  // The dimensions that a caller gives to an input. Nothing, and a line in the log, when they
  // contradict the model or leave something open.
  std::optional<qir::Dimensions> GetInputDimensions(uint32_t index,
                                                    const QuirenOperandType* type) const;
  bool HasWholeInput(uint32_t index, const qir::Dimensions& dims, size_t length) const;
  void Keep(std::vector<Binding>& bindings, uint32_t index, Binding binding);
  std::optional<Binding> OpenMemory(const QuirenMemory& memory, size_t offset, size_t length,
                                    bool isOutput) const;

  // Nothing when an input would be copied before its fence has signalled, or an output behind its
  // own.
  std::optional<QuirenResultCode> StartFenced(int inputFence, util::FileDescriptor& outputFence,
                                              std::shared_ptr<FenceEvent>& inference);
  // Waits for the inferences of others. As long as the answer is kept, Bind and then Infer may run.
  std::unique_lock<std::mutex> TakeRuntime();
  QuirenResultCode Bind();
  QuirenResultCode Infer(FenceRecord* fence);

  QuirenResultCode BindAll();
  // Whether results may be written before all of the input has been read.
  bool IsOverwritten(const Binding& input) const;
  void* GetAddress(const Binding& binding);
  std::optional<BoundMemory> Open(const Binding& binding);
  void KeepOutputDimensions();

  Runtime& runtime_;
  const ModelBuilder& model_;
  QoSHints& hints_;
  HmpTimeInfo& times_;

  std::vector<Binding> inputs_;
  std::vector<Binding> outputs_;
  std::vector<int> memoryFds_;                               // of all pools, in ascending order
  std::vector<std::optional<qir::Dimensions>> openOutputs_;  // of the last inference
  uint64_t loopTimeoutNs_ = Quiren_getDefaultLoopTimeout();
  std::vector<HeldMemory> heldMemory_;  // that an inference works in
  std::shared_ptr<FenceEvent> fencedInference_;
};

}  // namespace quiren

struct QuirenExecution : quiren::Executor {
  using Executor::Executor;
};
