#include "proprietary/backends/neon/CommandContent.h"

#include <algorithm>
#include <cstring>

#include "common/Log.h"

namespace quiren::neon {
namespace {

constexpr FormatChecker kChecker("../proprietary/backends/neon/CommandWriter");

// Writes records one behind the other into memory of a fixed size.
class ByteWriter {
 public:
  explicit ByteWriter(std::span<uint8_t> destination) : rest_(destination), size_(rest_.size()) {}

  void Write(const void* data, size_t size) {
    QUIREN_CHECK_LE(size, rest_.size());
    if (size != 0) std::memcpy(rest_.data(), data, size);
    rest_ = rest_.subspan(size);
  }
  template <typename T>
  void Write(const T& record) {
    Write(&record, sizeof(T));
  }
  uint32_t GetPosition() const { return size_ - rest_.size(); }

 private:
  std::span<uint8_t> rest_;
  size_t size_;
};

}  // namespace

// Appends an operation to the command buffer. If it has the wrong number of operands, or one of its
// tensors has too many dimensions or is described differently than in an earlier operation, this is
// logged, and Generate will fail.
void CommandContent::AddOperation(const NeonParameterBlock& parameters,
                                  llvm::ArrayRef<NeonTensorDesc> inputs,
                                  llvm::ArrayRef<NeonTensorDesc> outputs) {
  Operation& operation = operations_.emplace_back();
  operation.header = {parameters, static_cast<uint32_t>(inputs.size()),
                      static_cast<uint32_t>(outputs.size())};
  hasError_ |= !kChecker.CheckCounts(operation.header);

  for (const auto& tensors : {inputs, outputs}) {
    for (const NeonTensorDesc& tensor : tensors) {
      AddTensor(tensor);
      operation.tensorIds.push_back(tensor.id);
    }
  }
}

// Records a tensor that an operation reads or writes. If an earlier operation has the same tensor,
// both must describe it alike.
void CommandContent::AddTensor(const NeonTensorDesc& tensor) {
  if (tensor.rank > tensor.dims.size()) {
    kChecker.LogProblem(
        fmt::format("tensor {} has too many dimensions: {}", tensor.id, tensor.rank));
    hasError_ = true;
  }

  // The command buffer has room for a single scale in the record of a tensor. If there is a scale
  // for each channel, the scales come at the end of the buffer, so they are recorded separately.
  const bool hasChannelScales = tensor.dataType == NeonDataType::TENSOR_QUANT8_SYMM_PER_CHANNEL;
  const auto [known, isNew] = tensors_.try_emplace(tensor.id, tensor);
  if (!isNew) {
    hasError_ |= !kChecker.CheckSameTensor(known->second, tensor);
    if (hasChannelScales) hasError_ |= !CheckSameScales(tensor);
  } else if (hasChannelScales) {
    const llvm::ArrayRef<float> scales(tensor.scales, tensor.scalesSize);  // a view, not a copy
    scales_[tensor.id] = {tensor.channelDim, scales};
  }
}

// Checks that a tensor with a scale for each channel has the same scales as in an earlier
// operation. Logs every difference.
bool CommandContent::CheckSameScales(const NeonTensorDesc& tensor) const {
  // AddTensor() only adds a tensor to `scales_` if the first operation with this tensor described
  // it with a scale for each channel. The message calls `scales_` mTensorExtraParamTable.
  const auto entry = scales_.find(tensor.id);
  if (entry == scales_.end()) {
    kChecker.LogProblem(fmt::format(
        "tensor {} is not in mTensorExtraParamTable during encode extra param", tensor.id));
    return false;
  }

  // `entry` has the scales from the first operation with this tensor. Compare `tensor` with them.
  const auto& [channelDim, scales] = entry->second;
  const uint32_t count = scales.size();
  bool same = kChecker.CheckSame(tensor.id, "channelDim", channelDim, tensor.channelDim);
  same &= kChecker.CheckSame(tensor.id, "scalesSize", count, tensor.scalesSize);
  for (uint32_t i = 0; i < std::min(count, tensor.scalesSize); ++i) {
    same &=
        kChecker.CheckSame(tensor.id, fmt::format("Scales[{}]", i), scales[i], tensor.scales[i]);
  }
  return same;
}

uint32_t CommandContent::GetOperationsSize() const {
  uint32_t size = 0;
  for (const Operation& operation : operations_) {
    size += sizeof(OperationHeader) + operation.tensorIds.size() * sizeof(NeonTensor);
  }
  return size;
}

uint32_t CommandContent::GetScalesSize() const {
  uint32_t size = 0;
  for (const auto& [id, entry] : scales_) {
    size += sizeof(ExtraParamHeader) + entry.scales.size() * sizeof(float);
  }
  return size;
}

uint32_t CommandContent::ComputeSize() const {
  const uint32_t size = sizeof(CommandHeader) + GetOperationsSize();
  return scales_.empty() ? size : size + sizeof(OptionalDataHeader) + GetScalesSize();
}

// Returns whether the driver library needs the tensor's address. That is so wherever data enters or
// leaves the graph: where an operation reads a constant or an input of the graph, or writes an
// output of the graph. The library has memory of its own for other tensors.
static bool NeedsAddress(const NeonTensor& tensor, bool isWritten) {
  if (isWritten) return tensor.lifetime == NeonLifetime::OUTPUT;
  return tensor.lifetime == NeonLifetime::INPUT || tensor.lifetime == NeonLifetime::CONSTANT;
}

// Writes the record of an operation's input or output. If the driver library needs the tensor's
// address, adds to `bindings` that the runtime must write it to the field `memoryId` of the record.
static void WriteOperand(const NeonTensor& tensor, bool isOutput, ByteWriter& writer,
                         dla::BindingList& bindings) {
  const uint32_t recordPosition = writer.GetPosition();
  writer.Write(tensor);
  if (NeedsAddress(tensor, /*isWritten=*/isOutput)) {
    bindings.Add(recordPosition + offsetof(NeonTensor, memoryId), tensor.id, dla::Binding::k64Bits);
  }
}

// Writes the command buffer to `destination`: a header, the operations with their operands, and
// then the scales of tensors that have one for each channel. Adds to `bindings` the places where
// the runtime must write the addresses of tensors. Returns false if an operation was invalid.
bool CommandContent::Generate(std::span<uint8_t> destination, dla::BindingList& bindings) const {
  if (hasError_) {
    LogError("CommandWriter ontent is wrong, it cannot generate buffer");
    return false;
  }

  // The header says how many operations follow, and whether there are scales at the end.
  ByteWriter writer(destination);
  const auto optionalData = scales_.empty() ? OptionalData::NONE : OptionalData::EXTRA_PARAM;
  writer.Write(CommandHeader{.operationCount = static_cast<uint32_t>(operations_.size()),
                             .operationsSize = GetOperationsSize(),
                             .optionalData = static_cast<uint32_t>(optionalData),
                             .relaxFp32 = relaxFp32_});

  // Each operation has a header, followed by its inputs and then its outputs.
  for (const Operation& operation : operations_) {
    writer.Write(operation.header);
    for (size_t i = 0; i < operation.tensorIds.size(); ++i) {
      const bool isOutput = i >= operation.header.inputCount;
      WriteOperand(tensors_.at(operation.tensorIds[i]), isOutput, writer, bindings);
    }
  }

  // The scales come last. Those of each tensor follow a header of their own.
  if (scales_.empty()) return true;
  writer.Write(
      OptionalDataHeader{.count = static_cast<uint32_t>(scales_.size()), .size = GetScalesSize()});
  for (const auto& [id, entry] : scales_) {
    writer.Write(
        ExtraParamHeader{id, entry.channelDim, static_cast<uint32_t>(entry.scales.size())});
    writer.Write(entry.scales.data(), entry.scales.size() * sizeof(float));
  }
  return true;
}

}  // namespace quiren::neon
