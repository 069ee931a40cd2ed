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

// Returns whether one of an operand's dimensions is dynamic, that is, known only at the execution.
// Models have the number 0 for such a dimension.
bool HasUnknownDimension(llvm::ArrayRef<uint32_t> dims) { return llvm::is_contained(dims, 0u); }

// Replaces the dynamic dimensions in `dims` by those that the caller gives. Returns false if
// `given` contradicts the other dimensions or has another length. In both lists, the number 0
// stands for an unknown dimension.
bool FillInDimensions(qir::Dimensions& dims, llvm::ArrayRef<uint32_t> given) {
  if (given.size() != dims.size()) return false;
  for (size_t i = 0; i < given.size(); ++i) {
    const bool isDynamic = dims[i] == 0;
    if (isDynamic) {
      dims[i] = given[i];
    } else if (given[i] != 0 && given[i] != dims[i]) {
      return false;
    }
  }
  return true;
}

// The compiled network may give an output more dimensions than the model does, where the additional
// ones are 1. This function removes dimensions of 1, the first ones first, until only `rank`
// dimensions are left. Returns false if there aren't enough dimensions of 1.
bool ReduceRank(qir::Dimensions& dims, size_t rank) {
  if (dims.size() <= rank) return true;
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

// The compiled network may also give an output only four dimensions where the model has more: it
// multiplies the first ones. This function replaces `dims` by `declared`, the dimensions in the
// model, and finds out the dynamic one by the number of elements. Returns false if several are
// dynamic, or if the number of elements contradicts the others.
bool RestoreRank(qir::Dimensions& dims, llvm::ArrayRef<uint32_t> declared) {
  if (dims.size() >= declared.size()) return true;
  const std::optional<uint64_t> elements = dims.GetNumElements64();
  if (!elements || llvm::count(declared, 0u) != 1) return false;
  uint64_t dynamicDimension = *elements;
  for (const uint32_t dimension : declared) {
    if (dimension == 0) continue;
    if (dynamicDimension % dimension != 0) return false;
    dynamicDimension /= dimension;
  }
  dims = qir::Dimensions(declared);
  *llvm::find(dims, 0u) = dynamicDimension;
  return true;
}

std::shared_ptr<uint8_t> CopyBytes(const void* bytes, size_t length) {
  const std::shared_ptr<uint8_t> copy(new uint8_t[length], std::default_delete<uint8_t[]>());
  std::memcpy(copy.get(), bytes, length);
  return copy;
}

bool RangesOverlap(uint64_t begin, uint64_t length, uint64_t otherBegin, uint64_t otherLength) {
  return begin < otherBegin + otherLength && otherBegin < begin + length;
}

// Returns whether an inference can run in the background on the buffers that are bound now. It
// can't if the runtime has to copy outputs, since it would do so after the output fence has
// signalled. If there is an input fence, the runtime must not copy inputs either: it would do so
// before the fence has signalled that they are complete.
bool CanRunInBackground(const Runtime& runtime, bool hasInputFence) {
  const bool copiesInputsTooEarly = hasInputFence && runtime.CopiesInputs();
  const bool copiesOutputsTooLate = runtime.CopiesOutputs();
  return !copiesInputsTooEarly && !copiesOutputsTooLate;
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

// Remembers the caller's buffer for an input. If `buffer` is nullptr, the input has no value, and
// inferences fail if the network reads it.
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

// Remembers the caller's buffer for an output. Whether it is large enough turns out at the
// inference.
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

// Remembers a part of a memory object (a file or a hardware buffer) as the buffer for an input.
// Where possible, accelerators read the input directly from this buffer, without a copy.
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

// Remembers a part of a memory object (a file or a hardware buffer) as the buffer for an output.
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

// Returns a binding to `length` bytes at `offset` of a memory object, which is a part of a file or
// a hardware buffer. Returns std::nullopt if the memory object can't be used or isn't large enough.
// Whether the CPU can access a hardware buffer turns out only at the inference.
std::optional<Executor::Binding> Executor::CreateMemoryBinding(const QuirenMemory& memory,
                                                               size_t offset, size_t length,
                                                               bool isOutput) const {
  std::optional<RunTimePoolInfo> pool = RunTimePoolInfo::Create(memory, isOutput);
  if (!pool) return std::nullopt;

  // Check that the part lies in the memory object.
  if (length > pool->size || offset > pool->size - length) {
    LogError("Setting {} from memory with out of range offset and length",
             isOutput ? "output" : "input");
    if (IsDebugging(kDebugMemory)) {
      LogInfo("Offset: {}, length: {}, buffer length: {}", offset, length, pool->size);
    }
    return std::nullopt;
  }

  // `memoryFds_` lists the files of all memory objects in use. SetBinding will add this one.
  if (IsDebugging(kDebugExecution)) {
    const bool isNewFile = !std::ranges::binary_search(memoryFds_, pool->fd);
    const char* const kind = isOutput ? "Output" : "Input";
    if (isNewFile) LogInfo("[Set{}FromMemory] Add into map, fd: {}", kind, pool->fd);
  }

  // `descriptor` tells devices where the buffer lies: in which file, and how many bytes after the
  // beginning of this file.
  Binding binding;
  binding.length = length;
  binding.descriptor.length = static_cast<uint32_t>(length);
  binding.descriptor.fd = pool->fd;
  binding.descriptor.offset = static_cast<uint32_t>(pool->offset + offset);
  binding.pool = std::move(pool);
  return binding;
}

// Returns the dimensions of an input. They come from the model, and where a dimension is dynamic
// there, from `type`. Returns std::nullopt if `type` contradicts the model, or if a dimension is
// still unknown.
std::optional<qir::Dimensions> Executor::GetInputDimensions(uint32_t index,
                                                            const QuirenOperandType* type) const {
  const std::vector<uint32_t>& declared =
      model_.graph.operands[model_.graph.inputIndexes[index]].dimensions;
  qir::Dimensions dims{llvm::ArrayRef(declared)};

  const bool hasGivenDimensions = type && type->dimensions && type->dimensionCount != 0;
  if (hasGivenDimensions) {
    const llvm::ArrayRef<uint32_t> given(type->dimensions, type->dimensionCount);
    if (!FillInDimensions(dims, given)) {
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

// Returns the type of an input's elements, or nullptr if the input's size in bytes isn't known
// here: if the operand's type belongs to an extension, or if the caller provides inputs in the
// device's own layout, without conversion.
const OperandTypeInfo* Executor::FindElementType(uint32_t index) const {
  if (runtime_.GetSettings().suppressInputConversion) return nullptr;
  return FindOperandType(model_.graph.operands[model_.graph.inputIndexes[index]].type);
}

// Returns whether the caller's buffer of `length` bytes is large enough for an input with these
// dimensions, or true if the input's size isn't known here. Logs an error if it is too small.
bool Executor::HasWholeInput(uint32_t index, const qir::Dimensions& dims, size_t length) const {
  const OperandTypeInfo* type = FindElementType(index);
  if (!type) return true;
  const std::optional<uint64_t> elements = dims.GetNumElements64();
  if (elements && *elements <= length / type->elementSize) return true;
  LogError("Input {} of shape {} was given {} bytes", index, dims, length);
  return false;
}

// Replaces the buffer of an input or output by the one that the caller has set now.
void Executor::SetBinding(std::vector<Binding>& bindings, uint32_t index, Binding binding) {
  // If this fails for lack of memory, the old buffer stays. Nothing below can fail.
  memoryFds_.reserve(inputs_.size() + outputs_.size());
  binding.isSet = binding.isNew = true;
  bindings[index] = std::move(binding);

  // List the files of all memory objects in use, each once. FlushDmaBuffers synchronises the CPU's
  // caches with these files.
  memoryFds_.clear();
  for (const auto* allBindings : {&inputs_, &outputs_}) {
    for (const Binding& other : *allBindings) {
      if (other.pool) memoryFds_.push_back(other.pool->fd);
    }
  }
  std::ranges::sort(memoryFds_);
  memoryFds_.erase(std::unique(memoryFds_.begin(), memoryFds_.end()), memoryFds_.end());
}

// Runs the network on the buffers that the caller has set, and returns when the outputs are
// written.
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

// Runs an inference that begins when `inputFence` signals. A fence is a file descriptor that
// signals when some work is done.
//
// The inference runs in the background if the network and its buffers allow that. The caller then
// waits for the outputs by `inference`. If possible, `outputFence` signals when the devices are
// done. If the inference can't run in the background, both stay empty, and this function returns
// when the inference has ended.
QuirenResultCode Executor::ComputeFenced(util::FileDescriptor inputFence,
                                         util::FileDescriptor& outputFence,
                                         std::shared_ptr<FenceEvent>& inference) {
  const bool fallback = !CanRunFenced();
  LogInfo("ComputeFenced(), fallback: {}, input fd: {}", int{fallback}, inputFence.Get());
  if (!fallback) {
    // `result` is std::nullopt if the inference can't run in the background after all.
    const std::optional<QuirenResultCode> result =
        TryToStartFenced(inputFence.Get(), outputFence, inference);
    if (result) return *result;
  }

  // Wait for `inputFence` here, and then run the whole inference.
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

// Starts an inference in the background, which begins when `inputFence` signals. Sets `inference`,
// by which the caller can wait for the outputs, and if possible `outputFence`, which signals when
// the devices are done. Returns std::nullopt, and starts nothing, if the inference can't run in the
// background on these buffers.
std::optional<QuirenResultCode> Executor::TryToStartFenced(int inputFence,
                                                           util::FileDescriptor& outputFence,
                                                           std::shared_ptr<FenceEvent>& inference) {
  const auto lock = LockRuntime();
  // BindBuffers locks the caller's hardware buffers for the CPU. They are unlocked when this
  // function returns.
  const auto release = llvm::make_scope_exit([this] { heldMemory_.clear(); });

  // `event` stands for the running inference. Allocate it first, since nothing may fail for lack of
  // memory once the devices are running.
  auto event = std::make_shared<FenceEvent>(inputFence);
  event->memory = KeepFilesMapped();  // until the inference ends

  const QuirenResultCode bindResult = BindBuffers();
  if (bindResult != QUIREN_NO_ERROR) return bindResult;
  if (!CanRunInBackground(runtime_, /*hasInputFence=*/inputFence >= 0)) {
    runtime_.DiscardFrame();  // lets the runtime forget the buffers
    return std::nullopt;
  }
  const QuirenResultCode startResult = StartInference(*event, outputFence);
  if (startResult != QUIREN_NO_ERROR) return startResult;

  // The next inference on this runtime waits for `event`, and so does the destructor.
  runtime_.SetFencedInference(event);
  fencedInference_ = event;
  inference = std::move(event);
  LogInfo("ComputeFenced() output fd: {}", outputFence.Get());
  hints_.PrintQoSInfo(runtime_.GetQoSInfo());
  return QUIREN_NO_ERROR;
}

// Returns an object that keeps the caller's files mapped as long as it exists, even if the caller
// sets other buffers meanwhile. It doesn't lock hardware buffers, because the next network that
// uses them has to lock them itself.
std::shared_ptr<void> Executor::KeepFilesMapped() const {
  auto memoryObjects = std::make_shared<std::vector<RunTimePoolInfo>>();
  memoryObjects->reserve(inputs_.size() + outputs_.size());
  for (const auto* bindings : {&inputs_, &outputs_}) {
    for (const Binding& binding : *bindings) {
      if (binding.pool) memoryObjects->push_back(*binding.pool);
    }
  }
  return memoryObjects;
}

// Starts the inference that `event` stands for, on the buffers that are bound. If possible, sets
// `outputFence`, which signals when the devices are done.
QuirenResultCode Executor::StartInference(FenceEvent& event, util::FileDescriptor& outputFence) {
  // With a record of fences, RunInference can return while the devices are still working.
  FenceRecord& fences = event.record;
  const QuirenResultCode result = RunInference(&fences);
  if (fences.outputFd > 0) outputFence = util::FileDescriptor(fences.outputFd);
  if (result == QUIREN_NO_ERROR && fences.inputFd >= 0 && IsDebugging(kDebugExecution)) {
    LogInfo("ComputeFenced() close input fd: {}", fences.inputFd);
  }
  return result;
}

std::unique_lock<std::mutex> Executor::LockRuntime() {
  std::unique_lock lock = runtime_.LockForInference();
  // The last inference may have been started without waiting for its end. Then it can still be
  // running, although the runtime is no longer locked.
  if (const auto running = runtime_.GetFencedInference()) running->Wait();
  hints_.Apply(runtime_.GetQoSInfo());
  return lock;
}

QuirenResultCode Executor::BindBuffers() {
  auto forgetBuffers = llvm::make_scope_exit([this] { runtime_.DiscardFrame(); });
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

// Hands the buffers of the inputs to the runtime, for one inference.
QuirenResultCode Executor::BindInputs() {
  for (uint32_t i = 0; i < inputs_.size(); ++i) {
    Binding& input = inputs_[i];
    // A network can update an input itself, to keep a state from one inference to the next. Binding
    // the caller's buffer would replace this state. So skip an input that has a state, unless
    // the caller has set a new buffer for it.
    const bool keepsState = !input.isNew && runtime_.HoldsState(i);
    if (keepsState) continue;
    if (!input.isSet) {
      LogError("Input {} was never set", i);
      return QUIREN_BAD_STATE;
    }

    // An input may lack a value only if the network doesn't read it.
    if (input.HasBuffer()) {
      const QuirenResultCode result = BindInput(i);
      if (result != QUIREN_NO_ERROR) return result;
    } else if (runtime_.ReadsInput(i)) {
      LogError("Input {} has no value, and the network reads it", i);
      return QUIREN_BAD_DATA;
    }
    input.isNew = false;  // only now, so that the next inference tries again if binding has failed
  }
  return QUIREN_NO_ERROR;
}

// Hands the buffer of one input to the runtime, or a copy of it if an output may overlap the
// buffer: the network could overwrite the input there before it has read it.
QuirenResultCode Executor::BindInput(uint32_t index) {
  const Binding& input = inputs_[index];
  void* address = GetAddress(input);
  if (!address) return QUIREN_OP_FAILED;

  size_t length = input.length;
  const bool needsCopy = IsOverwritten(input);
  if (needsCopy) {
    // Don't copy what lies behind the input. That can be the rest of a large pool.
    const OperandTypeInfo* type = FindElementType(index);
    if (type) length = *input.dims.GetNumElements64() * type->elementSize;
    const std::shared_ptr<uint8_t> copy = CopyBytes(address, length);
    heldMemory_.push_back(copy);  // keeps the copy until the inference ends
    address = copy.get();
  }

  const OperandRecord& operand = model_.graph.operands[model_.graph.inputIndexes[index]];
  if (HasUnknownDimension(operand.dimensions) &&
      !runtime_.SetInferenceInputShape(index, input.dims)) {
    return QUIREN_BAD_DATA;
  }

  // The descriptor lets devices work directly in a memory object of the caller.
  const bool isMemoryObject = input.pool && !needsCopy;
  const IoBufferDescriptor* descriptor = isMemoryObject ? &input.descriptor : nullptr;
  const bool isBound = runtime_.SetInferenceInput(index, address, length, descriptor);
  return isBound ? QUIREN_NO_ERROR : QUIREN_BAD_DATA;
}

// Hands the buffers of all outputs that the caller wants to the runtime, for one inference.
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

// Returns whether two buffers of the caller have bytes in common, or true if that can't be known.
bool Executor::Binding::Overlaps(const Binding& other) const {
  const bool areBothGiven = HasBuffer() && other.HasBuffer();
  if (!areBothGiven) return false;  // the caller has given only one buffer, or none

  // A buffer is either plain memory or a part of a memory object. If there is one of each, it can't
  // be known whether they overlap: the plain memory may be a mapping of the memory object.
  const bool areSameKind = pool.has_value() == other.pool.has_value();
  if (!areSameKind) return true;

  if (pool) {
    const bool isSameFile = pool->identity == other.pool->identity;
    return isSameFile &&
           RangesOverlap(descriptor.offset, length, other.descriptor.offset, other.length);
  }
  return RangesOverlap(reinterpret_cast<uintptr_t>(address), length,
                       reinterpret_cast<uintptr_t>(other.address), other.length);
}

bool Executor::IsOverwritten(const Binding& input) const {
  return std::ranges::any_of(outputs_,
                             [&](const Binding& output) { return output.Overlaps(input); });
}

// Returns where the CPU finds a buffer of the caller, or nullptr if there is no buffer or the CPU
// can't access it. The buffer is plain memory or a part of a memory object, that is, of a file or a
// hardware buffer.
void* Executor::GetAddress(const Binding& binding) {
  const bool isPlainMemory = !binding.pool;
  if (isPlainMemory) return binding.address;

  // Let the CPU access the memory object until `heldMemory_` is cleared.
  const std::shared_ptr<uint8_t> memoryObject = binding.pool->Lock();
  if (!memoryObject) return nullptr;
  heldMemory_.push_back(memoryObject);
  // Both offsets count from the beginning of the file.
  const uint32_t offsetInMemoryObject = binding.descriptor.offset - binding.pool->offset;
  return memoryObject.get() + offsetInMemoryObject;
}

std::optional<Executor::BoundMemory> Executor::GetMemory(const Binding& binding) {
  if (!binding.isSet) return std::nullopt;
  void* const address = GetAddress(binding);
  if (!address && binding.length != 0) return std::nullopt;
  return BoundMemory{{static_cast<uint8_t*>(address), binding.length}, binding.dims};
}

// Remembers the dimensions that the outputs had in the last inference, for callers who ask for them
// later. The runtime forgets them at the next inference, which can be that of another execution.
// This is only needed for outputs with dynamic dimensions.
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

// Gets the dimensions of an output: those of the model, or if one of them is dynamic, those that
// the output had in the last inference.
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
    const bool hasRankOfModel = ReduceRank(dims, operand.dimensions.size()) &&
                                RestoreRank(dims, llvm::ArrayRef(operand.dimensions));
    if (!hasRankOfModel) return QUIREN_BAD_DATA;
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

// Returns whether ComputeFenced should try to return while the inference is still running. For
// that, devices have to work directly in the caller's buffers. Otherwise the runtime would copy
// inputs before the input fence has signalled that they are complete, and outputs after the output
// fence has signalled.
bool Executor::CanRunFenced() const {
  if (!runtime_.IsFencedCapable()) return false;

  // The network needs a copy of an input that an output may overlap.
  const bool needsCopy =
      std::ranges::any_of(inputs_, [this](const Binding& input) { return IsOverwritten(input); });
  return !needsCopy && CanWorkInPlace(/*isInput=*/true) && CanWorkInPlace(/*isInput=*/false);
}

// Returns whether devices should be able to work directly in the caller's buffers for all inputs,
// or for all outputs. Each buffer must be in a memory object, and begin at a multiple of 128 bytes
// in its file.
bool Executor::CanWorkInPlace(bool isInput) const {
  constexpr uint32_t kAlignment = 128;
  const std::vector<Binding>& bindings = isInput ? inputs_ : outputs_;
  for (uint32_t i = 0; i < bindings.size(); ++i) {
    const Binding& binding = bindings[i];
    if (!binding.HasBuffer()) continue;

    const bool isInMemoryObject = binding.pool.has_value();
    const bool isAligned = binding.descriptor.offset % kAlignment == 0;
    if (!isInMemoryObject || !isAligned) return false;
    if (!runtime_.WorksInPlace(isInput, i, binding.length)) return false;
  }
  return true;
}

}  // namespace quiren
