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

void CommandContent::AddTensor(const NeonTensorDesc& tensor) {
  if (tensor.rank > tensor.dims.size()) {
    kChecker.LogProblem(
        fmt::format("tensor {} has too many dimensions: {}", tensor.id, tensor.rank));
    hasError_ = true;
  }

  const bool hasScales = tensor.dataType == NeonDataType::TENSOR_QUANT8_SYMM_PER_CHANNEL;
  const auto [known, isNew] = tensors_.try_emplace(tensor.id, tensor);
  if (isNew) {
    if (!hasScales) return;
    scales_[tensor.id] = {tensor.channelDim, {tensor.scales, tensor.scalesSize}};
    return;
  }

  // An earlier operation has the tensor, too: both must describe it alike.
  hasError_ |= !kChecker.CheckSameTensor(known->second, tensor);
  if (hasScales) hasError_ |= !CheckSameScales(tensor);
}

bool CommandContent::CheckSameScales(const NeonTensorDesc& tensor) const {
  const auto entry = scales_.find(tensor.id);
  if (entry == scales_.end()) {
    kChecker.LogProblem(fmt::format(
        "tensor {} is not in mTensorExtraParamTable during encode extra param", tensor.id));
    return false;
  }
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

bool CommandContent::Generate(std::span<uint8_t> destination, dla::BindingList& bindings) const {
  if (hasError_) {
    LogError("CommandWriter ontent is wrong, it cannot generate buffer");
    return false;
  }
  ByteWriter writer(destination);
  const auto optionalData = scales_.empty() ? OptionalData::NONE : OptionalData::EXTRA_PARAM;
  writer.Write(CommandHeader{.operationCount = static_cast<uint32_t>(operations_.size()),
                             .operationsSize = GetOperationsSize(),
                             .optionalData = static_cast<uint32_t>(optionalData),
                             .relaxFp32 = relaxFp32_});

  for (const Operation& operation : operations_) {
    writer.Write(operation.header);
    for (size_t i = 0; i < operation.tensorIds.size(); ++i) {
      const NeonTensor& tensor = tensors_.at(operation.tensorIds[i]);
      const bool isOutput = i >= operation.header.inputCount;
      const bool needsAddress = isOutput ? tensor.lifetime == NeonLifetime::OUTPUT
                                         : tensor.lifetime == NeonLifetime::INPUT ||
                                               tensor.lifetime == NeonLifetime::CONSTANT;
      if (needsAddress) {
        bindings.Add(writer.GetPosition() + offsetof(NeonTensor, memoryId), tensor.id,
                     dla::Binding::k64Bits);
      }
      writer.Write(tensor);
    }
  }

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
