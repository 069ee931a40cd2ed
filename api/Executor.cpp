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

bool HasOpenExtent(llvm::ArrayRef<uint32_t> dims) { return llvm::is_contained(dims, 0u); }

// An output may have more extents in the compiled network than in the model. Those are 1, and the
// first of them go.
bool ReduceRank(qir::Dimensions& dims, size_t rank) {
  if (rank == 0 || dims.size() <= rank) return true;
  size_t excess = dims.size() - rank;
  qir::Dimensions reduced;
  for (uint32_t extent : dims) {
    if (extent == 1 && excess > 0) {
      --excess;
    } else {
      reduced.push_back(extent);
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
      openOutputs_(outputs_.size()) {}

Executor::~Executor() {
  if (fencedInference_) fencedInference_->Wait();
}

QuirenResultCode Executor::SetInput(uint32_t index, const QuirenOperandType* type,
                                    const void* buffer, size_t length) {
  if (Debugs(kDebugExecution)) LogInfo("SetInput: idx {}, length: {}", index, length);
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
  Keep(inputs_, index, std::move(binding));
  return QUIREN_NO_ERROR;
}

QuirenResultCode Executor::SetOutput(uint32_t index, void* buffer, size_t length) {
  if (Debugs(kDebugExecution)) LogInfo("SetOutput: idx {}", index);
  if (index >= outputs_.size()) {
    LogError("Setting output with an out of range index");
    return QUIREN_BAD_DATA;
  }
  Binding binding;
  binding.address = buffer;
  binding.length = length;
  Keep(outputs_, index, std::move(binding));
  return QUIREN_NO_ERROR;
}

QuirenResultCode Executor::SetInputFromMemory(uint32_t index, const QuirenOperandType* type,
                                              const QuirenMemory& memory, size_t offset,
                                              size_t length) {
  if (Debugs(kDebugExecution)) {
    LogInfo("SetInputFromMemory index {}, offset: {} ,length: {}", index, offset, length);
  }
  if (index >= inputs_.size()) {
    LogError("Setting input from memory with an out of range index: {}", index);
    return QUIREN_BAD_DATA;
  }
  const auto dims = GetInputDimensions(index, type);
  if (!dims || !HasWholeInput(index, *dims, length)) return QUIREN_BAD_DATA;
  std::optional<Binding> binding = OpenMemory(memory, offset, length, false);
  if (!binding) return QUIREN_BAD_DATA;
  binding->dims = *dims;
  Keep(inputs_, index, std::move(*binding));
  return QUIREN_NO_ERROR;
}

QuirenResultCode Executor::SetOutputFromMemory(uint32_t index, const QuirenMemory& memory,
                                               size_t offset, size_t length) {
  if (Debugs(kDebugExecution)) {
    LogInfo("SetOutputFromMemory index {}, offset: {} ,length: {}", index, offset, length);
  }
  if (index >= outputs_.size()) {
    LogError("Setting output from memory with an out of range index: {}", index);
    return QUIREN_BAD_DATA;
  }
  std::optional<Binding> binding = OpenMemory(memory, offset, length, true);
  if (!binding) return QUIREN_BAD_DATA;
  Keep(outputs_, index, std::move(*binding));
  return QUIREN_NO_ERROR;
}

std::optional<Executor::Binding> Executor::OpenMemory(const QuirenMemory& memory, size_t offset,
                                                      size_t length, bool isOutput) const {
  std::optional<RunTimePoolInfo> pool = RunTimePoolInfo::Create(memory, isOutput);
  if (!pool) return std::nullopt;
  if (length > pool->size || offset > pool->size - length) {
    LogError("Setting {} from memory with out of range offset and length",
             isOutput ? "output" : "input");
    if (Debugs(kDebugMemory)) {
      LogInfo("Offset: {}, length: {}, buffer length: {}", offset, length, pool->size);
    }
    return std::nullopt;
  }
  if (Debugs(kDebugExecution) && !std::ranges::binary_search(memoryFds_, pool->fd)) {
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
  if (HasOpenExtent(dims.extents())) {
    LogError("Input {} of shape {} needs a type that tells its dimensions", index, dims);
    return std::nullopt;
  }
  return dims;
}

bool Executor::HasWholeInput(uint32_t index, const qir::Dimensions& dims, size_t length) const {
  const OperandRecord& operand = model_.graph.operands[model_.graph.inputIndexes[index]];
  const OperandTypeInfo* type = FindOperandType(operand.type);
  // The device's own form has a size of its own.
  if (!type || runtime_.GetSettings().suppressInputConversion) return true;
  const std::optional<uint64_t> elements = dims.GetNumElements64();
  if (elements && *elements <= length / type->elementSize) return true;
  LogError("Input {} of shape {} was given {} bytes", index, dims, length);
  return false;
}

void Executor::Keep(std::vector<Binding>& bindings, uint32_t index, Binding binding) {
  binding.isSet = binding.isNew = true;
  bindings[index] = std::move(binding);
  memoryFds_.clear();
  for (const auto* list : {&inputs_, &outputs_}) {
    for (const Binding& kept : *list) {
      if (kept.pool) memoryFds_.push_back(kept.pool->fd);
    }
  }
  std::ranges::sort(memoryFds_);
  memoryFds_.erase(std::unique(memoryFds_.begin(), memoryFds_.end()), memoryFds_.end());
}

QuirenResultCode Executor::Compute() {
  const auto lock = TakeRuntime();
  const auto release = llvm::make_scope_exit([this] { heldMemory_.clear(); });
  const CpuAccess access = FlushDmaBuffers();
  QuirenResultCode result = Bind();
  if (result == QUIREN_NO_ERROR) result = Infer(nullptr);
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
  if (inputFence && !WaitForFence(inputFence.Get())) {
    LogError("ComputeFenced() can't wait for its input fence");
    return QUIREN_OP_FAILED;
  }
  if (inputFence && Debugs(kDebugExecution)) {
    LogInfo("Not used input fd, close it: {}", inputFence.Get());
  }
  inputFence = {};
  return Compute();
}

std::optional<QuirenResultCode> Executor::StartFenced(int inputFence,
                                                      util::FileDescriptor& outputFence,
                                                      std::shared_ptr<FenceEvent>& inference) {
  const auto lock = TakeRuntime();
  const auto release = llvm::make_scope_exit([this] { heldMemory_.clear(); });
  auto event = std::make_shared<FenceEvent>(inputFence);
  QuirenResultCode result = Bind();
  if (result == QUIREN_NO_ERROR &&
      ((inputFence >= 0 && runtime_.CopiesInputs()) || runtime_.CopiesOutputs())) {
    runtime_.PopFrame();
    return std::nullopt;
  }
  const auto memory = std::make_shared<std::vector<HeldMemory>>();  // nothing may fail later
  if (result == QUIREN_NO_ERROR) result = Infer(&event->record);
  if (event->record.outputFd > 0) outputFence = util::FileDescriptor(event->record.outputFd);
  if (result != QUIREN_NO_ERROR) return result;
  if (inputFence >= 0 && Debugs(kDebugExecution)) {
    LogInfo("ComputeFenced() close input fd: {}", inputFence);
  }
  // Mappings stay until the device is done. It knows hardware buffers by their descriptors, and the
  // next network in line has to lock them.
  std::erase_if(heldMemory_, [](const HeldMemory& held) { return held.buffer != nullptr; });
  memory->swap(heldMemory_);
  event->memory = memory;
  runtime_.SetFencedInference(event);
  fencedInference_ = event;
  inference = std::move(event);
  LogInfo("ComputeFenced() output fd: {}", outputFence.Get());
  hints_.PrintQoSInfo(runtime_.GetQoSInfo());
  return QUIREN_NO_ERROR;
}

std::unique_lock<std::mutex> Executor::TakeRuntime() {
  std::unique_lock lock = runtime_.Take();
  if (const auto running = runtime_.GetFencedInference()) running->Wait();
  hints_.Apply(runtime_.GetQoSInfo());
  return lock;
}

QuirenResultCode Executor::Bind() {
  auto dropBindings = llvm::make_scope_exit([this] { runtime_.PopFrame(); });
  const QuirenResultCode result = BindAll();
  if (result == QUIREN_NO_ERROR) dropBindings.release();  // the inference does it
  return result;
}

QuirenResultCode Executor::Infer(FenceRecord* fence) {
  uint32_t status = 0;
  const uint32_t loopTimeoutMs = fence ? 0 : GetLoopTimeoutMs();
  const bool succeeded = runtime_.Inference(0, loopTimeoutMs, &status, fence);
  KeepOutputDimensions();
  return succeeded ? QUIREN_NO_ERROR : StatusToResultCode(status);
}

uint32_t Executor::GetLoopTimeoutMs() const {
  return loopTimeoutNs_ == 0 ? 0 : std::max<uint64_t>(loopTimeoutNs_ / 1'000'000, 1);
}

QuirenResultCode Executor::BindAll() {
  for (uint32_t i = 0; i < inputs_.size(); ++i) {
    Binding& input = inputs_[i];
    // What the network has made of an input counts until the caller sets it again.
    if (!input.isNew && runtime_.HoldsState(i)) continue;
    if (!input.isSet) {
      LogError("Input {} was never set", i);
      return QUIREN_BAD_STATE;
    }
    input.isNew = false;
    if (!input.address && !input.pool) {
      if (!runtime_.ReadsInput(i)) continue;
      LogError("Input {} has no value, and the network reads it", i);
      return QUIREN_BAD_DATA;
    }
    void* address = GetAddress(input);
    if (!address) return QUIREN_OP_FAILED;
    const IoBufferDescriptor* descriptor = input.pool ? &input.descriptor : nullptr;
    if (IsOverwritten(input)) {
      const std::shared_ptr<uint8_t> copy(new uint8_t[input.length],
                                          std::default_delete<uint8_t[]>());
      address = std::memcpy(copy.get(), address, input.length);
      descriptor = nullptr;
      heldMemory_.push_back({nullptr, copy});
    }
    const OperandRecord& operand = model_.graph.operands[model_.graph.inputIndexes[i]];
    if ((HasOpenExtent(operand.dimensions) && !runtime_.SetInferenceInputShape(i, input.dims)) ||
        !runtime_.SetInferenceInput(i, address, input.length, descriptor)) {
      return QUIREN_BAD_DATA;
    }
  }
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
  // The caller may have mapped the memory object, too: who knows where the pointer leads?
  if (pool.has_value() != other.pool.has_value()) return isSet && other.isSet;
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
  const auto held = std::ranges::find_if(heldMemory_, [&pool](const HeldMemory& held) {
    return pool.hardwareBuffer && held.buffer == pool.hardwareBuffer;
  });
  const std::shared_ptr<uint8_t> memory = held != heldMemory_.end() ? held->memory : pool.Lock();
  if (!memory) return nullptr;
  heldMemory_.push_back({pool.hardwareBuffer, memory});
  return memory.get() + (binding.descriptor.offset - pool.offset);
}

std::optional<Executor::BoundMemory> Executor::Open(const Binding& binding) {
  if (!binding.isSet) return std::nullopt;
  void* const address = GetAddress(binding);
  if (!address && binding.length != 0) return std::nullopt;
  return BoundMemory{{static_cast<uint8_t*>(address), binding.length}, binding.dims};
}

// Of outputs that the model leaves open. The runtime knows them only until another execution runs.
void Executor::KeepOutputDimensions() {
  for (uint32_t i = 0; i < outputs_.size(); ++i) {
    const OperandRecord& operand = model_.graph.operands[model_.graph.outputIndexes[i]];
    if (!HasOpenExtent(operand.dimensions)) continue;
    const auto timer = util::Profiler::StartTimer(
        {"SetInferenceOutputShape", "Set Inference Output Shape", "Runtime Status (LEVEL 1)",
         /*per_inference=*/true});
    const qir::Dimensions* dims = runtime_.GetInferenceOutputShape(i);
    if (dims && !dims->IsDynamic()) openOutputs_[i] = *dims;
  }
}

QuirenResultCode Executor::GetOutputDimensions(uint32_t index, qir::Dimensions& dims) const {
  if (index >= outputs_.size()) return QUIREN_BAD_DATA;
  const OperandRecord& operand = model_.graph.operands[model_.graph.outputIndexes[index]];
  if (!HasOpenExtent(operand.dimensions)) {
    dims = qir::Dimensions(llvm::ArrayRef(operand.dimensions));
  } else if (!openOutputs_[index]) {
    LogError("The dimensions of output {} are known only after an inference", index);
    return QUIREN_BAD_STATE;
  } else {
    dims = *openOutputs_[index];
    if (!ReduceRank(dims, operand.dimensions.size())) return QUIREN_BAD_DATA;
  }
  if (Debugs(kDebugExecution)) {
    LogInfo("[Executor::GetOutputDimensions] Rank: {}", dims.GetRank());
    for (size_t i = 0; i < dims.size(); ++i) {
      LogInfo("[Executor::GetOutputDimensions] Dim[{}]: {}", i, dims[i]);
    }
  }
  return QUIREN_NO_ERROR;
}

void Executor::SetBoostHint(uint8_t percent) { hints_.boostHint = percent; }

// A device that runs behind fences works in the caller's memory.
bool Executor::CanRunFenced() const {
  constexpr uint32_t kAlignment = 128;
  const auto areShared = [this](bool isInput) {
    uint32_t i = 0;
    return std::ranges::all_of(isInput ? inputs_ : outputs_, [&](const Binding& binding) {
      const uint32_t index = i++;
      if (!binding.pool) return !binding.address;
      return binding.descriptor.offset % kAlignment == 0 &&
             runtime_.WorksInPlace(isInput, index, binding.length);
    });
  };
  return runtime_.IsFencedCapable() && areShared(true) && areShared(false) &&
         std::ranges::none_of(inputs_,
                              [this](const Binding& input) { return IsOverwritten(input); });
}

}  // namespace quiren
