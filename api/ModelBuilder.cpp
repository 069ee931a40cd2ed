#include "api/ModelBuilder.h"

#include <algorithm>
#include <limits>
#include <map>
#include <tuple>

#include "api/Extensions.h"
#include "api/InterfaceFrame.h"
#include "api/ModelDump.h"
#include "api/ModelTypes.h"
#include "common/Log.h"

namespace quiren {
namespace {

constexpr uint32_t kMaxValueLength = std::numeric_limits<uint32_t>::max();
constexpr size_t kMaxCopiedLength = 128;

// The length that a value of the operand has to have; more than any value has when it overflows.
uint64_t GetExpectedLength(const OperandRecord& operand) {
  const OperandTypeInfo* info = FindOperandType(operand.type);
  if (!info) return 0;
  uint64_t length = info->elementSize;
  if (!info->isTensor) return length;
  for (const uint32_t dimension : operand.dimensions) {
    if (__builtin_mul_overflow(length, dimension, &length)) {
      length = std::numeric_limits<uint64_t>::max();
    }
  }
  return length;
}

// Whether the scales suit the operand; if not, a line says which condition they break.
bool CheckChannelScales(const OperandRecord& operand,
                        const QuirenSymmPerChannelQuantParams& channelQuant) {
  const auto refuse = [](const std::string& condition, const std::string& detail = {}) {
    LogMessage(Severity::kError).stream()
        << "Check failed: " << condition << " QuirenModel_setOperandSymmPerChannelQuantParams"
        << detail;
    return false;
  };
  const auto compare = [](const char* left, const char* op, const char* right, auto l, auto r) {
    return fmt::format("{} {} {} ({}={}, {}={})", left, op, right, left, l, right, r);
  };
  const auto& [channelDim, scaleCount, scales] = channelQuant;
  constexpr char kExtent[] = "operand.dimensions[channelQuant.channelDim]";
  const size_t rank = operand.dimensions.size();
  if (channelDim >= rank) {
    return refuse(
        compare("channelQuant.channelDim", "<", "operand.dimensions.size()", channelDim, rank));
  }
  if (!scales) return refuse("channelQuant.scales != nullptr");
  const uint32_t extent = operand.dimensions[channelDim];
  if (scaleCount != extent) {
    return refuse(compare("channelQuant.scaleCount", "==", kExtent, scaleCount, extent));
  }
  if (extent == 0) {
    return refuse(compare(kExtent, "!=", "0u", extent, 0),
                  fmt::format(" channel dimension {} is underspecified", channelDim));
  }
  for (uint32_t i = 0; i < scaleCount; ++i) {
    if (!(scales[i] > 0.0f)) {
      return refuse(compare("channelQuant.scales[i]", ">", "0.0f", scales[i], 0),
                    fmt::format(" invalid scaleArray[{}]", i));
    }
  }
  return true;
}

}  // namespace

QuirenResultCode ModelBuilder::AddOperand(const QuirenOperandType& type) {
  if (type.dimensionCount && !type.dimensions) return QUIREN_UNEXPECTED_NULL;
  OperandRecord operand;
  operand.type = type.type;
  operand.dimensions.assign(type.dimensions, type.dimensions + type.dimensionCount);
  operand.scale = type.scale;
  operand.zeroPoint = type.zeroPoint;
  graph.operands.push_back(std::move(operand));
  return QUIREN_NO_ERROR;
}

QuirenResultCode ModelBuilder::SetOperandValue(uint32_t index, const void* buffer, size_t length) {
  if (Debugs(kDebugModel)) LogInfo("SetOperandValue for operand {} size {}", index, length);
  if (finished) {
    LogError("QuirenModel_SetOperandValue can't modify after model finished");
    return QUIREN_OUT_OF_MEMORY;
  }
  if (index >= graph.operands.size()) {
    LogError("QuirenModel_setOperandValue setting operand {} of {}", index, graph.operands.size());
    return QUIREN_BAD_DATA;
  }
  OperandRecord& operand = graph.operands[index];
  if (operand.lifetime == OperandLifetime::kOutput) {
    LogWarning("QuirenModel_setOperandValue ignores a value for operand {}, an output", index);
    return QUIREN_NO_ERROR;
  }

  const uint64_t expected = IsExtensionType(operand.type) ? length : GetExpectedLength(operand);
  if (length != expected || length > kMaxValueLength) {
    LogError("QuirenModel_setOperandValue setting {} bytes for index {} when needing {}", length,
             index, expected);
    return QUIREN_BAD_DATA;
  }

  size_t offset = 0;
  const bool isCopied = length <= kMaxCopiedLength;
  if (isCopied) {
    const size_t alignment = length >= 4 ? 4 : length >= 2 ? 2 : 1;
    offset = (constantCopyPool.size() + alignment - 1) / alignment * alignment;
    if (offset + length > kMaxValueLength) return QUIREN_OUT_OF_MEMORY;
    const auto* bytes = static_cast<const uint8_t*>(buffer);
    constantCopyPool.resize(offset);
    constantCopyPool.insert(constantCopyPool.end(), bytes, bytes + length);
  }
  operand.lifetime =
      isCopied ? OperandLifetime::kConstantCopy : OperandLifetime::kConstantReference;
  operand.valuePointer = isCopied ? nullptr : buffer;  // a copy may still move with the pool
  operand.valueLength = static_cast<uint32_t>(length);
  operand.location = {static_cast<uint32_t>(offset), operand.valueLength};
  return QUIREN_NO_ERROR;
}

QuirenResultCode ModelBuilder::SetOperandValueFromModel(uint32_t index, const ModelBuilder& value) {
  if (Debugs(kDebugModel)) {
    LogInfo("SetOperandValueFromModel for operand {} model {}", index,
            static_cast<const void*>(&value));
  }
  if (finished) {
    LogError("QuirenModel_SetOperandValueFromModel can't modify after model finished");
    return QUIREN_OUT_OF_MEMORY;
  }
  if (!value.finished) {
    LogError("QuirenModel_SetOperandValueFromModel value model must be finished");
    return QUIREN_BAD_STATE;
  }
  if (index >= graph.operands.size()) {
    LogError("QuirenModel_setOperandValueFromModel setting operand {} of {}", index,
             graph.operands.size());
    return QUIREN_BAD_DATA;
  }
  referencedModels.reserve(referencedModels.size() + 1);
  subgraphs.push_back(value.graph);
  referencedModels.push_back(&value);
  OperandRecord& operand = graph.operands[index];
  operand.lifetime = OperandLifetime::kSubgraph;
  operand.subgraphIndex = static_cast<int32_t>(subgraphs.size() - 1);
  operand.location = {static_cast<uint32_t>(operand.subgraphIndex), 0};
  operand.valuePointer = nullptr;
  return QUIREN_NO_ERROR;
}

QuirenResultCode ModelBuilder::SetOperandSymmPerChannelQuantParams(
    uint32_t index, const QuirenSymmPerChannelQuantParams& channelQuant) {
  if (index >= graph.operands.size()) {
    LogError("QuirenModel_setOperandSymmPerChannelQuantParams setting operand {} of {}", index,
             graph.operands.size());
    return QUIREN_BAD_DATA;
  }
  OperandRecord& operand = graph.operands[index];
  if (operand.type != QUIREN_TENSOR_QUANT8_SYMM_PER_CHANNEL) {
    LogError("QuirenModel_setOperandSymmPerChannelQuantParams: operand {} has type {}", index,
             operand.type);
    return QUIREN_BAD_DATA;
  }
  if (!CheckChannelScales(operand, channelQuant)) return QUIREN_BAD_DATA;
  operand.channelQuant.scales.assign(channelQuant.scales,
                                     channelQuant.scales + channelQuant.scaleCount);
  operand.channelQuant.scaleCount = channelQuant.scaleCount;
  operand.channelDim = channelQuant.channelDim;
  return QUIREN_NO_ERROR;
}

QuirenResultCode ModelBuilder::SetOperandExtensionData(uint32_t index, const void* data,
                                                       size_t length) {
  if (!finished) {
    LogError("QuirenModel_setOperandExtensionData was called before QuirenModel_finish");
    return QUIREN_BAD_STATE;
  }
  if (index >= graph.operands.size()) {
    LogError("QuirenModel_setOperandExtensionData setting extension data for operand {} of {}",
             index, graph.operands.size());
    return QUIREN_BAD_DATA;
  }
  if (data && length == 0) {
    LogError("QuirenModel_setOperandExtensionData data is not nullptr but length is zero");
    return QUIREN_BAD_DATA;
  }
  OperandRecord& operand = graph.operands[index];
  if (!IsExtensionType(operand.type)) {
    LogError(
        "ANeuralNetworksModel_setOperandExtensionData setting extension data for a base "
        "operand type {}",
        operand.type);
    return QUIREN_BAD_DATA;
  }
  if (data) {
    const auto* bytes = static_cast<const uint8_t*>(data);
    operand.extensionData.assign(bytes, bytes + length);
  }
  return QUIREN_NO_ERROR;
}

QuirenResultCode ModelBuilder::IdentifyInputsAndOutputs(std::vector<uint32_t> inputs,
                                                        std::vector<uint32_t> outputs) {
  // Compilations and their executions go by these lists.
  if (finished && !(graph.inputIndexes.empty() && graph.outputIndexes.empty())) {
    LogError("QuirenModel_identifyInputsAndOutputs can't modify after model finished");
    return QUIREN_BAD_STATE;
  }
  for (const auto* indexes : {&inputs, &outputs}) {
    for (const uint32_t index : *indexes) {
      if (index < graph.operands.size()) continue;
      LogError("QuirenModel_identifyInputsAndOutputs passed operand {} of {}", index,
               graph.operands.size());
      return QUIREN_BAD_DATA;
    }
  }
  for (OperandRecord& operand : graph.operands) {
    if (!operand.IsInputOrOutput()) continue;
    std::tie(operand.lifetime, operand.valuePointer) = operand.former;
  }
  const auto assign = [&](const std::vector<uint32_t>& indexes, OperandLifetime lifetime) {
    for (const uint32_t index : indexes) {
      OperandRecord& operand = graph.operands[index];
      if (!operand.IsInputOrOutput()) operand.former = {operand.lifetime, operand.valuePointer};
      operand.lifetime = lifetime;
      operand.valuePointer = nullptr;
    }
  };
  assign(inputs, OperandLifetime::kInput);
  assign(outputs, OperandLifetime::kOutput);
  graph.inputIndexes = std::move(inputs);
  graph.outputIndexes = std::move(outputs);
  return QUIREN_NO_ERROR;
}

QuirenResultCode ModelBuilder::GetExtensionType(const char* extensionName,
                                                uint16_t typeWithinExtension, int32_t& type) {
  if (!FindExtension(extensionName)) {
    LogError("Not Supported extension name: {}", extensionName);
    return QUIREN_OP_FAILED;
  }
  const bool debugs = Debugs(kDebugModel);
  if (debugs) LogInfo("GetExtensionPrefix name: {}", extensionName);
  auto entry = std::ranges::find(extensionPrefixes, extensionName);
  if (entry == extensionPrefixes.end()) {
    entry = extensionPrefixes.insert(entry, extensionName);
    if (debugs) LogInfo("Prefix = {}", extensionPrefixes.size());
  }
  const auto prefix = static_cast<int32_t>(entry - extensionPrefixes.begin() + 1);
  type = prefix << 16 | typeWithinExtension;
  if (debugs) LogInfo("GetExtensionType Type: {:x}", type);
  return QUIREN_NO_ERROR;
}

const Extension* ModelBuilder::FindExtensionOf(int32_t type) const {
  const size_t prefix = static_cast<uint32_t>(type) >> 16;
  if (prefix == 0 || prefix > extensionPrefixes.size()) return nullptr;
  return FindExtension(extensionPrefixes[prefix - 1]);
}

QuirenResultCode ModelBuilder::Finish() {
  if (finished) {
    LogError("QuirenModel_finish was called more than once");
    return QUIREN_BAD_STATE;
  }

  // The operands in a copy refer to the subgraphs of the model that the copy was made of. Take
  // those over, and theirs in turn, each once, until every reference leads into our own list.
  std::vector<SubgraphRecord> copies = subgraphs;
  std::vector<const ModelBuilder*> models = referencedModels;
  std::vector<const ModelBuilder*> owners = referencedModels;  // whose list a copy refers to
  std::map<const ModelBuilder*, int32_t> taken;
  for (size_t i = 0; i < copies.size(); ++i) {
    const ModelBuilder* owner = owners[i];
    for (size_t j = 0; j < copies[i].operands.size(); ++j) {
      const int32_t index = copies[i].operands[j].subgraphIndex;
      if (index < 0) continue;
      const auto [entry, isNew] =
          taken.try_emplace(owner->referencedModels[index], static_cast<int32_t>(copies.size()));
      if (isNew) {
        copies.push_back(owner->subgraphs[index]);
        models.push_back(owner->referencedModels[index]);
        owners.push_back(owner);
      }
      OperandRecord& operand = copies[i].operands[j];
      operand.subgraphIndex = entry->second;
      operand.location.offset = static_cast<uint32_t>(entry->second);
    }
  }
  subgraphs = std::move(copies);
  referencedModels = std::move(models);

  for (OperandRecord& operand : graph.operands) {
    if (operand.lifetime == OperandLifetime::kConstantCopy) {
      operand.valuePointer = constantCopyPool.data() + operand.location.offset;
    }
  }
  graph.operands.shrink_to_fit();  // it stays as long as what is compiled from it
  if (Debugs(kDebugModel)) DumpModel(*this);
  finished = true;
  return QUIREN_NO_ERROR;
}

}  // namespace quiren
