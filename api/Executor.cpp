#include "api/Executor.h"

#include <llvm/ADT/ScopeExit.h>

#include <algorithm>
#include <cstring>

#include "api/Event.h"
#include "api/HmpTimeInfo.h"
#include "api/InterfaceFrame.h"
#include "api/ModelBuilder.h"
#include "api/ModelTypes.h"
#include "api/QoSHints.h"
#include "common/Profiler.h"
#include "runtime/FenceEvent.h"
#include "runtime/Runtime.h"

namespace quiren {
namespace {

// Returns whether a dimension is left open until the execution. In a model such a dimension is 0.
bool HasUnknownDimension(llvm::ArrayRef<uint32_t> dims) { return llvm::is_contained(dims, 0u); }

// The compiled network may give an output more dimensions than the model does. The additional ones
// are 1. Removes the first dimensions of 1 until `rank` dimensions are left, or returns false if
// there aren't enough of them.
bool ReduceRank(qir::Dimensions& dims, size_t rank) {
  if (rank == 0 || dims.size() <= rank) return true;
  size_t excess = dims.size() - rank;
  qir::Dimensions reduced;
  for (uint32_t dimension : dims) {
    if (dimension == 1 && excess > 0) {
      --excess;
    } else {
      reduced.push_back(dimension);
    }
  }
  dims = reduced;
  return excess == 0;
}

}  // namespace

Executor::Executor(Runtime& runtime, const ModelBuilder& model, QoSHints& hints, HmpTimeInfo& times)
    : runtime_(runtime),
      model_(model),
      hints_(hints),
      times_(times),
      inputs_(model.graph.inputIndexes.size()),
      outputs_(model.graph.outputIndexes.size()),
      outputDimensions_(outputs_.size()) {}

Executor::~Executor() {
  if (fencedInference_) fencedInference_->Wait();
}

QuirenResultCode Executor::SetInput(uint32_t index, const QuirenOperandType* type,
                                    const void* buffer, size_t length) {
  if (IsDebugging(kDebugExecution)) LogInfo("SetInput: idx {}, length: {}", index, length);
  if (index >= inputs_.size()) {
    LogError("Setting input with an out of range index");
    return QUIREN_BAD_DATA;
  }
  Binding binding;
  if (buffer) {
    const auto dims = GetInputDimensions(index, type);
    if (!dims || !HasWholeInput(index, *dims, length)) return QUIREN_BAD_DATA;
    binding.dims = *dims;
  } else if (length != 0) {
    LogError("Setting argument as having no value but non-zero length passed.");
    return QUIREN_BAD_DATA;
  }
  binding.address = const_cast<void*>(buffer);
  binding.length = length;
  SetBinding(inputs_, index, std::move(binding));
  return QUIREN_NO_ERROR;
}

QuirenResultCode Executor::SetOutput(uint32_t index, void* buffer, size_t length) {
  if (IsDebugging(kDebugExecution)) LogInfo("SetOutput: idx {}", index);
  if (index >= outputs_.size()) {
    LogError("Setting output with an out of range index");
    return QUIREN_BAD_DATA;
  }
  Binding binding;
  binding.address = buffer;
  binding.length = length;
  SetBinding(outputs_, index, std::move(binding));
  return QUIREN_NO_ERROR;
}

QuirenResultCode Executor::SetInputFromMemory(uint32_t index, const QuirenOperandType* type,
                                              const QuirenMemory& memory, size_t offset,
                                              size_t length) {
  if (IsDebugging(kDebugExecution)) {
    LogInfo("SetInputFromMemory index {}, offset: {} ,length: {}", index, offset, length);
  }
  if (index >= inputs_.size()) {
    LogError("Setting input from memory with an out of range index: {}", index);
    return QUIREN_BAD_DATA;
  }
  const auto dims = GetInputDimensions(index, type);
  if (!dims || !HasWholeInput(index, *dims, length)) return QUIREN_BAD_DATA;
  std::optional<Binding> binding = CreateMemoryBinding(memory, offset, length, /*isOutput=*/false);
  if (!binding) return QUIREN_BAD_DATA;
  binding->dims = *dims;
  SetBinding(inputs_, index, std::move(*binding));
  return QUIREN_NO_ERROR;
}

QuirenResultCode Executor::SetOutputFromMemory(uint32_t index, const QuirenMemory& memory,
                                               size_t offset, size_t length) {
  if (IsDebugging(kDebugExecution)) {
    LogInfo("SetOutputFromMemory index {}, offset: {} ,length: {}", index, offset, length);
  }
  if (index >= outputs_.size()) {
    LogError("Setting output from memory with an out of range index: {}", index);
    return QUIREN_BAD_DATA;
  }
  std::optional<Binding> binding = CreateMemoryBinding(memory, offset, length, /*isOutput=*/true);
  if (!binding) return QUIREN_BAD_DATA;
  SetBinding(outputs_, index, std::move(*binding));
  return QUIREN_NO_ERROR;
}

std::optional<Executor::Binding> Executor::CreateMemoryBinding(const QuirenMemory& memory,
                                                               size_t offset, size_t length,
                                                               bool isOutput) const {
  std::optional<RunTimePoolInfo> pool = RunTimePoolInfo::Create(memory, isOutput);
  if (!pool) return std::nullopt;
  if (length > pool->size || offset > pool->size - length) {
    LogError("Setting {} from memory with out of range offset and length",
             isOutput ? "output" : "input");
    if (IsDebugging(kDebugMemory)) {
      LogInfo("Offset: {}, length: {}, buffer length: {}", offset, length, pool->size);
    }
    return std::nullopt;
  }
  if (IsDebugging(kDebugExecution) && !std::ranges::binary_search(memoryFds_, pool->fd)) {
    LogInfo("[Set{}FromMemory] Add into map, fd: {}", isOutput ? "Output" : "Input", pool->fd);
  }
  Binding binding;
  binding.length = length;
  binding.descriptor.length = static_cast<uint32_t>(length);
  binding.descriptor.fd = pool->fd;
  binding.descriptor.offset = static_cast<uint32_t>(pool->offset + offset);
  binding.pool = std::move(pool);
  return binding;
}

std::optional<qir::Dimensions> Executor::GetInputDimensions(uint32_t index,
                                                            const QuirenOperandType* type) const {
  const std::vector<uint32_t>& declared =
      model_.graph.operands[model_.graph.inputIndexes[index]].dimensions;
  qir::Dimensions dims{llvm::ArrayRef(declared)};

  // Fill in the open dimensions from `type`, and compare the others with it.
  if (type && type->dimensions && type->dimensionCount != 0) {
    const llvm::ArrayRef<uint32_t> given(type->dimensions, type->dimensionCount);
    bool fits = given.size() == declared.size();
    for (size_t i = 0; fits && i < given.size(); ++i) {
      if (declared[i] == 0) dims[i] = given[i];
      fits = given[i] == 0 || given[i] == dims[i];
    }
    if (!fits) {
      LogError("Input {} of shape {} was given the shape {}", index,
               qir::Dimensions(llvm::ArrayRef(declared)), qir::Dimensions(given));
      return std::nullopt;
    }
  }

  if (HasUnknownDimension(dims.extents())) {
    LogError("Input {} of shape {} needs a type that tells its dimensions", index, dims);
    return std::nullopt;
  }
  return dims;
}

bool Executor::HasWholeInput(uint32_t index, const qir::Dimensions& dims, size_t length) const {
  const OperandRecord& operand = model_.graph.operands[model_.graph.inputIndexes[index]];
  const OperandTypeInfo* type = FindOperandType(operand.type);
  // Without conversion the input has the device's own layout, whose size is unknown here.
  if (!type || runtime_.GetSettings().suppressInputConversion) return true;
  const std::optional<uint64_t> elements = dims.GetNumElements64();
  if (elements && *elements <= length / type->elementSize) return true;
  LogError("Input {} of shape {} was given {} bytes", index, dims, length);
  return false;
}

void Executor::SetBinding(std::vector<Binding>& bindings, uint32_t index, Binding binding) {
  binding.isSet = binding.isNew = true;
  bindings[index] = std::move(binding);

  memoryFds_.clear();
  for (const auto* allBindings : {&inputs_, &outputs_}) {
    for (const Binding& other : *allBindings) {
      if (other.pool) memoryFds_.push_back(other.pool->fd);
    }
  }
  std::ranges::sort(memoryFds_);
  memoryFds_.erase(std::unique(memoryFds_.begin(), memoryFds_.end()), memoryFds_.end());
}

QuirenResultCode Executor::Compute() {
  const auto lock = LockRuntime();
  const auto release = llvm::make_scope_exit([this] { heldMemory_.clear(); });
  const CpuAccess access = FlushDmaBuffers();
  QuirenResultCode result = BindBuffers();
  if (result == QUIREN_NO_ERROR) result = RunInference(/*fence=*/nullptr);
  hints_.PrintQoSInfo(runtime_.GetQoSInfo());
  if (result == QUIREN_NO_ERROR) times_.CollectQoSData(runtime_.GetQoSInfo());
  return result;
}

QuirenResultCode Executor::ComputeFenced(util::FileDescriptor inputFence,
                                         util::FileDescriptor& outputFence,
                                         std::shared_ptr<FenceEvent>& inference) {
  const bool fallback = !CanRunFenced();
  LogInfo("ComputeFenced(), fallback: {}, input fd: {}", int{fallback}, inputFence.Get());
  if (!fallback) {
    const auto result = StartFenced(inputFence.Get(), outputFence, inference);
    if (result) return *result;
  }

  // The network can't run behind fences.
  if (inputFence && !WaitForFence(inputFence.Get())) {
    LogError("ComputeFenced() can't wait for its input fence");
    return QUIREN_OP_FAILED;
  }
  if (inputFence && IsDebugging(kDebugExecution)) {
    LogInfo("Not used input fd, close it: {}", inputFence.Get());
  }
  inputFence = {};
  return Compute();
}

std::optional<QuirenResultCode> Executor::StartFenced(int inputFence,
                                                      util::FileDescriptor& outputFence,
                                                      std::shared_ptr<FenceEvent>& inference) {
  const auto lock = LockRuntime();
  const auto release = llvm::make_scope_exit([this] { heldMemory_.clear(); });
  auto event = std::make_shared<FenceEvent>(inputFence);

  // Only once the buffers are bound is it known whether the runtime would copy them.
  QuirenResultCode result = BindBuffers();
  if (result == QUIREN_NO_ERROR &&
      ((inputFence >= 0 && runtime_.CopiesInputs()) || runtime_.CopiesOutputs())) {
    runtime_.PopFrame();  // forgets the buffers
    return std::nullopt;
  }

  // Allocated now, because no step may fail while the devices are already running.
  const auto memoryInUse = std::make_shared<std::vector<HeldMemory>>();
  if (result == QUIREN_NO_ERROR) result = RunInference(&event->record);
  if (event->record.outputFd > 0) outputFence = util::FileDescriptor(event->record.outputFd);
  if (result != QUIREN_NO_ERROR) return result;
  if (inputFence >= 0 && IsDebugging(kDebugExecution)) {
    LogInfo("ComputeFenced() close input fd: {}", inputFence);
  }

  // The event keeps mapped files in place until the devices are done. Hardware buffers are unlocked
  // now: devices reach them by their descriptors, and another network that is to use them next has
  // to lock them.
  std::erase_if(heldMemory_, [](const HeldMemory& held) { return held.buffer != nullptr; });
  memoryInUse->swap(heldMemory_);
  event->memory = memoryInUse;

  runtime_.SetFencedInference(event);
  fencedInference_ = event;
  inference = std::move(event);
  LogInfo("ComputeFenced() output fd: {}", outputFence.Get());
  hints_.PrintQoSInfo(runtime_.GetQoSInfo());
  return QUIREN_NO_ERROR;
}

std::unique_lock<std::mutex> Executor::LockRuntime() {
  std::unique_lock lock = runtime_.Take();
  // An inference behind fences goes on after its execution has returned the lock.
  if (const auto running = runtime_.GetFencedInference()) running->Wait();
  hints_.Apply(runtime_.GetQoSInfo());
  return lock;
}

QuirenResultCode Executor::BindBuffers() {
  auto forgetBuffers = llvm::make_scope_exit([this] { runtime_.PopFrame(); });
  QuirenResultCode result = BindInputs();
  if (result == QUIREN_NO_ERROR) result = BindOutputs();
  if (result == QUIREN_NO_ERROR) forgetBuffers.release();  // the inference needs them
  return result;
}

QuirenResultCode Executor::RunInference(FenceRecord* fence) {
  constexpr uint32_t kNoLimit = 0;
  uint32_t status = 0;
  const uint32_t loopTimeoutMs = fence ? kNoLimit : GetLoopTimeoutMs();
  const bool succeeded = runtime_.Inference(/*timeoutMs=*/kNoLimit, loopTimeoutMs, &status, fence);
  SaveOutputDimensions();
  return succeeded ? QUIREN_NO_ERROR : StatusToResultCode(status);
}

uint32_t Executor::GetLoopTimeoutMs() const {
  constexpr uint64_t kNsPerMs = 1'000'000;
  return loopTimeoutNs_ == 0 ? 0 : std::max<uint64_t>(loopTimeoutNs_ / kNsPerMs, 1);
}

QuirenResultCode Executor::BindInputs() {
  for (uint32_t i = 0; i < inputs_.size(); ++i) {
    Binding& input = inputs_[i];
    // A network can update an input itself, to keep a state from one inference to the next. Such an
    // input is bound only when the caller has set it again.
    if (!input.isNew && runtime_.HoldsState(i)) continue;
    if (!input.isSet) {
      LogError("Input {} was never set", i);
      return QUIREN_BAD_STATE;
    }
    input.isNew = false;

    // An input without a value is left out.
    if (!input.address && !input.pool) {
      if (!runtime_.ReadsInput(i)) continue;
      LogError("Input {} has no value, and the network reads it", i);
      return QUIREN_BAD_DATA;
    }

    void* address = GetAddress(input);
    if (!address) return QUIREN_OP_FAILED;
    const IoBufferDescriptor* descriptor = input.pool ? &input.descriptor : nullptr;

    // The network reads a copy of an input that its results would overwrite.
    if (IsOverwritten(input)) {
      const std::shared_ptr<uint8_t> copy(new uint8_t[input.length],
                                          std::default_delete<uint8_t[]>());
      address = std::memcpy(copy.get(), address, input.length);
      descriptor = nullptr;
      heldMemory_.push_back({/*buffer=*/nullptr, copy});
    }

    const OperandRecord& operand = model_.graph.operands[model_.graph.inputIndexes[i]];
    if ((HasUnknownDimension(operand.dimensions) &&
         !runtime_.SetInferenceInputShape(i, input.dims)) ||
        !runtime_.SetInferenceInput(i, address, input.length, descriptor)) {
      return QUIREN_BAD_DATA;
    }
  }
  return QUIREN_NO_ERROR;
}

QuirenResultCode Executor::BindOutputs() {
  for (uint32_t i = 0; i < outputs_.size(); ++i) {
    const Binding& output = outputs_[i];
    if (!output.isSet) continue;  // the caller doesn't want it
    void* const address = GetAddress(output);
    if (!address) return QUIREN_OP_FAILED;
    if (!runtime_.SetInferenceOutput(i, address, output.length,
                                     output.pool ? &output.descriptor : nullptr)) {
      return QUIREN_BAD_DATA;
    }
  }
  return QUIREN_NO_ERROR;
}

bool Executor::Binding::Overlaps(const Binding& other) const {
  // If one buffer is plain memory and the other one a part of a memory object, they may still be
  // the same memory, since the caller can have mapped the object himself. That can't be seen from
  // here.
  if (pool.has_value() != other.pool.has_value()) return isSet && other.isSet;

  // Offsets are compared within one memory object, and addresses in plain memory.
  const auto getBegin = [](const Binding& binding) {
    return binding.pool ? uint64_t{binding.descriptor.offset}
                        : reinterpret_cast<uintptr_t>(binding.address);
  };
  const uint64_t begin = getBegin(*this), otherBegin = getBegin(other);
  return (!pool || pool->identity == other.pool->identity) && begin < otherBegin + other.length &&
         otherBegin < begin + length;
}

bool Executor::IsOverwritten(const Binding& input) const {
  return std::ranges::any_of(outputs_,
                             [&](const Binding& output) { return output.Overlaps(input); });
}

void* Executor::GetAddress(const Binding& binding) {
  if (!binding.pool) return binding.address;
  const RunTimePoolInfo& pool = *binding.pool;
  // A hardware buffer can be locked only once, so look whether another binding has locked it.
  const auto held = std::ranges::find_if(heldMemory_, [&pool](const HeldMemory& held) {
    return pool.hardwareBuffer && held.buffer == pool.hardwareBuffer;
  });
  const std::shared_ptr<uint8_t> memory = held != heldMemory_.end() ? held->memory : pool.Lock();
  if (!memory) return nullptr;
  heldMemory_.push_back({pool.hardwareBuffer, memory});
  return memory.get() + (binding.descriptor.offset - pool.offset);
}

std::optional<Executor::BoundMemory> Executor::GetMemory(const Binding& binding) {
  if (!binding.isSet) return std::nullopt;
  void* const address = GetAddress(binding);
  if (!address && binding.length != 0) return std::nullopt;
  return BoundMemory{{static_cast<uint8_t*>(address), binding.length}, binding.dims};
}

// Only outputs whose dimensions the model leaves open need this. The runtime knows their dimensions
// until the next inference, which can be that of another execution.
void Executor::SaveOutputDimensions() {
  for (uint32_t i = 0; i < outputs_.size(); ++i) {
    const OperandRecord& operand = model_.graph.operands[model_.graph.outputIndexes[i]];
    if (!HasUnknownDimension(operand.dimensions)) continue;
    const auto timer = util::Profiler::StartTimer(
        {"SetInferenceOutputShape", "Set Inference Output Shape", "Runtime Status (LEVEL 1)",
         /*per_inference=*/true});
    const qir::Dimensions* dims = runtime_.GetInferenceOutputShape(i);
    if (dims && !dims->IsDynamic()) outputDimensions_[i] = *dims;
  }
}

QuirenResultCode Executor::GetOutputDimensions(uint32_t index, qir::Dimensions& dims) const {
  if (index >= outputs_.size()) return QUIREN_BAD_DATA;
  const OperandRecord& operand = model_.graph.operands[model_.graph.outputIndexes[index]];
  if (!HasUnknownDimension(operand.dimensions)) {
    dims = qir::Dimensions(llvm::ArrayRef(operand.dimensions));
  } else if (!outputDimensions_[index]) {
    LogError("The dimensions of output {} are known only after an inference", index);
    return QUIREN_BAD_STATE;
  } else {
    dims = *outputDimensions_[index];
    if (!ReduceRank(dims, operand.dimensions.size())) return QUIREN_BAD_DATA;
  }
  if (IsDebugging(kDebugExecution)) {
    LogInfo("[Executor::GetOutputDimensions] Rank: {}", dims.GetRank());
    for (size_t i = 0; i < dims.size(); ++i) {
      LogInfo("[Executor::GetOutputDimensions] Dim[{}]: {}", i, dims[i]);
    }
  }
  return QUIREN_NO_ERROR;
}

void Executor::SetBoostHint(uint8_t percent) { hints_.boostHint = percent; }

// Behind fences, devices have to work directly in the caller's memory objects. Otherwise the
// runtime would copy inputs before the input fence has signalled, and outputs after the output
// fence has.
bool Executor::CanRunFenced() const {
  constexpr uint32_t kAlignment = 128;  // bytes, for devices that work in the caller's memory
  const auto canWorkInPlace = [this](bool isInput) {
    const std::vector<Binding>& bindings = isInput ? inputs_ : outputs_;
    for (uint32_t i = 0; i < bindings.size(); ++i) {
      const Binding& binding = bindings[i];
      if (!binding.pool && !binding.address) continue;  // has no buffer
      if (!binding.pool || binding.descriptor.offset % kAlignment != 0 ||
          !runtime_.WorksInPlace(isInput, i, binding.length)) {
        return false;
      }
    }
    return true;
  };
  return runtime_.IsFencedCapable() && canWorkInPlace(/*isInput=*/true) &&
         canWorkInPlace(/*isInput=*/false) &&
         std::ranges::none_of(inputs_,
                              [this](const Binding& input) { return IsOverwritten(input); });
}

}  // namespace quiren
