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
struct OperandTypeInfo;
struct QoSHints;

// An execution: the buffers that a caller has set for the inputs and outputs of a network, and the
// inferences that run on them.
//
// All executions of a compilation share its runtime, which forgets the buffers after each
// inference. So an execution remembers them, and hands them to the runtime before each inference
// while it holds the runtime's lock.
//
// The public functions do the work of the QuirenExecution_ functions in quiren.h, which have
// checked the required pointers for null.
class Executor {
 public:
  // The runtime has to be prepared, and all arguments must outlive the execution.
  Executor(Runtime& runtime, const ModelBuilder& model, QoSHints& hints, HmpTimeInfo& times);
  // The destructor waits for an inference that is still running.
  virtual ~Executor();
  Executor(const Executor&) = delete;
  Executor& operator=(const Executor&) = delete;

  // `type` gives the extents of dynamic dimensions. It may be nullptr if the input has none.
  QuirenResultCode SetInput(uint32_t index, const QuirenOperandType* type, const void* buffer,
                            size_t length);
  QuirenResultCode SetOutput(uint32_t index, void* buffer, size_t length);
  QuirenResultCode SetInputFromMemory(uint32_t index, const QuirenOperandType* type,
                                      const QuirenMemory& memory, size_t offset, size_t length);
  QuirenResultCode SetOutputFromMemory(uint32_t index, const QuirenMemory& memory, size_t offset,
                                       size_t length);

  // Runs the network and returns when the outputs are written.
  virtual QuirenResultCode Compute();

  // Starts an inference without waiting for its end. The devices begin once `inputFence` has
  // signalled. Sets `inference`, by which to wait for the outputs, and if possible `outputFence`,
  // which signals when the devices are done. Event.h says what a fence is.
  //
  // If the network can't run in this way, waits for `inputFence` and calls Compute instead. Then
  // `outputFence` and `inference` stay empty.
  QuirenResultCode ComputeFenced(util::FileDescriptor inputFence, util::FileDescriptor& outputFence,
                                 std::shared_ptr<FenceEvent>& inference);

  void SetLoopTimeout(uint64_t nanoseconds) { loopTimeoutNs_ = nanoseconds; }
  void SetBoostHint(uint8_t percent);

  QuirenResultCode GetOutputDimensions(uint32_t index, qir::Dimensions& dims) const;

 protected:
  // A derived class can run the network in its own way. For that, it can access the caller's
  // buffers.

  struct BoundMemory {
    std::span<uint8_t> bytes;
    qir::Dimensions dims;  // of an input that has a value; otherwise empty
  };
  // Return the buffer that the caller has set, or std::nullopt if there is none or it can't be
  // accessed. `bytes` is null for an input that was set to have no value. The bytes can be used
  // until ReleaseMemory or the end of Executor::Compute.
  std::optional<BoundMemory> GetInputMemory(uint32_t index) { return GetMemory(inputs_[index]); }
  std::optional<BoundMemory> GetOutputMemory(uint32_t index) { return GetMemory(outputs_[index]); }
  void ReleaseMemory() { heldMemory_.clear(); }
  // Returns whether the caller wants the output, that is, has set a buffer for it.
  bool IsOutputSet(uint32_t index) const { return outputs_[index].isSet; }

  // Synchronises the CPU's caches with the caller's memory objects now, and once more when the
  // returned object is destroyed. Call it before an inference, and keep the object until its end.
  CpuAccess FlushDmaBuffers() const { return CpuAccess(memoryFds_); }
  void SetOutputDimensions(uint32_t index, const qir::Dimensions& dims) {
    outputDimensions_[index] = dims;
  }
  // Returns the loop timeout in whole milliseconds, where 0 means no limit. A shorter timeout than
  // a millisecond counts as one.
  uint32_t GetLoopTimeoutMs() const;

  // Returns whether ComputeFenced should try to return while the inference is still running. The
  // network or the buffers that are set now may not allow that.
  virtual bool CanRunFenced() const;

 private:
  // The buffer of an input or output, as the caller has set it last: either plain memory at
  // `address`, or a part of the memory object `pool`. If there is neither, although `isSet` is
  // true, the caller has set an input to have no value.
  struct Binding {
    bool isSet = false;  // whether the caller has set the input or output at all
    bool isNew = false;  // of an input: true until BindInputs has handled this buffer
    void* address = nullptr;
    size_t length = 0;
    qir::Dimensions dims;  // of an input that has a value; otherwise empty
    std::optional<RunTimePoolInfo> pool;
    IoBufferDescriptor descriptor;  // where the buffer lies in the file of `pool`

    // Returns false if the caller hasn't set a buffer yet, or has set an input to have no value.
    bool HasBuffer() const { return pool || address; }
    // Returns whether the two buffers have bytes in common, or true if that can't be known.
    bool Overlaps(const Binding& other) const;
  };

  // Returns the dimensions of an input. They come from the model, and where a dimension is dynamic
  // there, from `type`. Returns std::nullopt, and logs an error, if `type` contradicts the model or
  // if a dimension is still unknown.
  std::optional<qir::Dimensions> GetInputDimensions(uint32_t index,
                                                    const QuirenOperandType* type) const;
  // Returns the type of an input's elements, or nullptr if the input's size isn't known here.
  const OperandTypeInfo* FindElementType(uint32_t index) const;
  // Returns whether `length` bytes are enough for an input of these dimensions, or true if its size
  // isn't known here. Logs an error if they are too few.
  bool HasWholeInput(uint32_t index, const qir::Dimensions& dims, size_t length) const;
  // Replaces a binding of `inputs_` or `outputs_`, and updates `memoryFds_`.
  void SetBinding(std::vector<Binding>& bindings, uint32_t index, Binding binding);
  // Returns a binding to a part of a memory object, or std::nullopt if that can't be used.
  std::optional<Binding> CreateMemoryBinding(const QuirenMemory& memory, size_t offset,
                                             size_t length, bool isOutput) const;

  // Starts an inference and returns while it is still running; see ComputeFenced. Starts nothing
  // and returns std::nullopt in two cases: if the runtime has to copy an output, or if there is an
  // `inputFence` and the runtime has to copy an input.
  std::optional<QuirenResultCode> TryToStartFenced(int inputFence,
                                                   util::FileDescriptor& outputFence,
                                                   std::shared_ptr<FenceEvent>& inference);
  // Returns an object that keeps the caller's files mapped as long as it exists.
  std::shared_ptr<void> KeepFilesMapped() const;
  // Starts the inference that `event` stands for, on the buffers that are bound. If possible, sets
  // `outputFence`, which signals when the devices are done.
  QuirenResultCode StartInference(FenceEvent& event, util::FileDescriptor& outputFence);
  // Returns whether devices should be able to work directly in the buffers of all inputs, or of all
  // outputs.
  bool CanWorkInPlace(bool isInput) const;

  // Waits until no inference uses the runtime, locks it, and passes `hints_` to it. The lock is
  // needed for BindBuffers and the RunInference that follows.
  std::unique_lock<std::mutex> LockRuntime();
  // Hands the buffers for the next inference to the runtime. If that fails, the runtime forgets all
  // of them.
  QuirenResultCode BindBuffers();
  QuirenResultCode BindInputs();
  QuirenResultCode BindInput(uint32_t index);
  QuirenResultCode BindOutputs();
  // Runs the network on the buffers that are bound. `fence` is nullptr for an inference that ends
  // before this function returns.
  QuirenResultCode RunInference(FenceRecord* fence);

  // Returns whether the buffer of an output overlaps this input, or true if that can't be known.
  // The network could then overwrite the input before it has read all of it.
  bool IsOverwritten(const Binding& input) const;
  // Returns where the CPU finds the buffer, or nullptr if there is none or it can't be accessed.
  // Memory of a pool stays accessible until `heldMemory_` is cleared.
  void* GetAddress(const Binding& binding);
  std::optional<BoundMemory> GetMemory(const Binding& binding);
  void SaveOutputDimensions();

  Runtime& runtime_;
  const ModelBuilder& model_;
  QoSHints& hints_;
  HmpTimeInfo& times_;

  std::vector<Binding> inputs_;
  std::vector<Binding> outputs_;
  std::vector<int> memoryFds_;  // the files of all pools, in ascending order and each once
  // The dimensions in the last inference, for each output with dynamic dimensions.
  std::vector<std::optional<qir::Dimensions>> outputDimensions_;
  uint64_t loopTimeoutNs_ = Quiren_getDefaultLoopTimeout();
  // Memory that the CPU can access until Compute or ComputeFenced returns.
  std::vector<std::shared_ptr<uint8_t>> heldMemory_;
  std::shared_ptr<FenceEvent> fencedInference_;  // the last one that was started without waiting
};

}  // namespace quiren

struct QuirenExecution : quiren::Executor {
  using Executor::Executor;
};
