#include "api/ModelBuilder.h"

#include <algorithm>
#include <limits>
#include <map>
#include <optional>
#include <tuple>

#include "api/Extensions.h"
#include "api/InterfaceFrame.h"
#include "api/ModelDump.h"
#include "api/ModelTypes.h"
#include "common/Log.h"

namespace quiren {
namespace {

constexpr uint32_t kMaxValueLength = std::numeric_limits<uint32_t>::max();

// Values up to this length, in bytes, are copied into the model. Longer ones stay in the caller's
// memory.
constexpr size_t kMaxCopiedLength = 128;

// Returns how many bytes a value of the operand has, or 0 if its type is unknown. If the number is
// too large for 64 bits, returns the largest one there is, which no value can match.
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

// Appends a value to the pool of copied constants, and returns where it begins there. Returns
// std::nullopt if the pool would become too large.
std::optional<uint32_t> AppendToPool(std::vector<uint8_t>& pool, const void* value, size_t length) {
  // Numbers of 4 or 2 bytes must begin at a multiple of their size.
  const size_t alignment = length >= 4 ? 4 : length >= 2 ? 2 : 1;
  const size_t offset = (pool.size() + alignment - 1) / alignment * alignment;
  if (offset + length > kMaxValueLength) return std::nullopt;
  const auto* bytes = static_cast<const uint8_t*>(value);
  pool.resize(offset);
  pool.insert(pool.end(), bytes, bytes + length);
  return static_cast<uint32_t>(offset);
}

// Returns whether the scales suit the operand, a filter with a scale for each output channel. If
// not, logs the condition that they don't meet, as a C++ expression with its values.
bool CheckChannelScales(const OperandRecord& operand,
                        const QuirenSymmPerChannelQuantParams& channelQuant) {
  const auto refuse = [](const std::string& condition, const std::string& detail = {}) {
    LogMessage(Severity::kError).stream()
        << "Check failed: " << condition << " QuirenModel_setOperandSymmPerChannelQuantParams"
        << detail;
    return false;
  };

  // Returns a text such as "a < b (a=5, b=3)".
  const auto describe = [](const char* left, const char* comparison, const char* right,
                           auto leftValue, auto rightValue) {
    return fmt::format("{} {} {} ({}={}, {}={})", left, comparison, right, left, leftValue, right,
                       rightValue);
  };
  const auto& [channelDim, scaleCount, scales] = channelQuant;
  constexpr char kExtent[] = "operand.dimensions[channelQuant.channelDim]";

  // Check that there is a scale for each position along the channels' dimension, and that all
  // scales are positive.
  const size_t rank = operand.dimensions.size();
  if (channelDim >= rank) {
    return refuse(
        describe("channelQuant.channelDim", "<", "operand.dimensions.size()", channelDim, rank));
  }
  if (!scales) return refuse("channelQuant.scales != nullptr");
  const uint32_t extent = operand.dimensions[channelDim];
  if (scaleCount != extent) {
    return refuse(describe("channelQuant.scaleCount", "==", kExtent, scaleCount, extent));
  }
  if (extent == 0) {
    return refuse(describe(kExtent, "!=", "0u", extent, 0),
                  fmt::format(" channel dimension {} is underspecified", channelDim));
  }
  for (uint32_t i = 0; i < scaleCount; ++i) {
    if (!(scales[i] > 0.0f)) {
      return refuse(describe("channelQuant.scales[i]", ">", "0.0f", scales[i], 0),
                    fmt::format(" invalid scaleArray[{}]", i));
    }
  }
  return true;
}

// Completes the lists of the models that a model refers to, such as the bodies of its loops. At
// first, they only have the models that its own operands refer to. These can refer to further
// models, which are appended here, each once. `graphs` has a copy of the graph of each of `models`.
//
// The operands of a copied graph refer to models by indexes in the lists of another model, the
// copy's owner. These are replaced by indexes in the completed lists.
void AppendNestedModels(std::vector<SubgraphRecord>& graphs,
                        std::vector<const ModelBuilder*>& models) {
  std::vector<const ModelBuilder*> owners = models;       // one for each of `graphs`
  std::map<const ModelBuilder*, int32_t> appendedModels;  // with their indexes in `models`

  // `graphs` grows during the loop, so the loop also comes to the graphs that it has appended.
  for (size_t i = 0; i < graphs.size(); ++i) {
    const ModelBuilder* owner = owners[i];
    for (size_t j = 0; j < graphs[i].operands.size(); ++j) {
      const int32_t indexInOwner = graphs[i].operands[j].subgraphIndex;
      const bool refersToModel = indexInOwner >= 0;
      if (!refersToModel) continue;

      const ModelBuilder* model = owner->referencedModels[indexInOwner];
      const auto [entry, isNew] =
          appendedModels.try_emplace(model, static_cast<int32_t>(graphs.size()));
      if (isNew) {
        graphs.push_back(owner->subgraphs[indexInOwner]);
        models.push_back(model);
        owners.push_back(owner);
      }

      const int32_t newIndex = entry->second;
      OperandRecord& operand = graphs[i].operands[j];
      operand.subgraphIndex = newIndex;
      operand.location.offset = static_cast<uint32_t>(newIndex);
    }
  }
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

// Makes an operand a constant, such as the weights of a convolution. Copies a short value into the
// model. A long one stays in the caller's memory, which must exist as long as the model and its
// compilations.
QuirenResultCode ModelBuilder::SetOperandValue(uint32_t index, const void* buffer, size_t length) {
  if (IsDebugging(kDebugModel)) LogInfo("SetOperandValue for operand {} size {}", index, length);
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

  // A value of an extension's type may have any length.
  const uint64_t expected = IsExtensionType(operand.type) ? length : GetExpectedLength(operand);
  if (length != expected || length > kMaxValueLength) {
    LogError("QuirenModel_setOperandValue setting {} bytes for index {} when needing {}", length,
             index, expected);
    return QUIREN_BAD_DATA;
  }

  const bool isCopied = length <= kMaxCopiedLength;
  const std::optional<uint32_t> offset =
      isCopied ? AppendToPool(constantCopyPool, buffer, length) : 0;
  if (!offset) return QUIREN_OUT_OF_MEMORY;
  operand.lifetime =
      isCopied ? OperandLifetime::kConstantCopy : OperandLifetime::kConstantReference;
  // A copied value gets its pointer in Finish: until then, the pool can grow and move in memory.
  operand.valuePointer = isCopied ? nullptr : buffer;
  operand.valueLength = static_cast<uint32_t>(length);
  operand.location = {*offset, operand.valueLength};
  return QUIREN_NO_ERROR;
}

// Makes another model the value of an operand. An If or While operation runs the model that its
// operand stands for.
QuirenResultCode ModelBuilder::SetOperandValueFromModel(uint32_t index, const ModelBuilder& value) {
  if (IsDebugging(kDebugModel)) {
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

  // `subgraphs` and `referencedModels` must stay equally long. So reserve the memory for the second
  // list first: then the second push_back can't fail.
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

// Sets the scales of a filter that is quantised per channel, that is, with a scale for each output
// channel.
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

// Attaches bytes to an operand whose type belongs to an extension. The model must be finished
// before. The call changes nothing if `data` is nullptr.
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

  // Only types of extensions can have such data.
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

// Sets which operands are the model's inputs and outputs, in place of those that the caller has
// named before.
QuirenResultCode ModelBuilder::IdentifyInputsAndOutputs(std::vector<uint32_t> inputs,
                                                        std::vector<uint32_t> outputs) {
  // Compilations and executions rely on the inputs and outputs of a finished model. So the caller
  // can name them now only if he hasn't done so before.
  const bool hasInputsOrOutputs = !graph.inputIndexes.empty() || !graph.outputIndexes.empty();
  if (finished && hasInputsOrOutputs) {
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

  // An operand that is no input or output any more gets back the lifetime and value that it had
  // before it became one.
  for (OperandRecord& operand : graph.operands) {
    if (!operand.IsInputOrOutput()) continue;
    std::tie(operand.lifetime, operand.valuePointer) = operand.former;
  }

  // The caller's buffers hold the values of inputs and outputs, so these operands have none here.
  const auto setLifetime = [&](const std::vector<uint32_t>& indexes, OperandLifetime lifetime) {
    for (const uint32_t index : indexes) {
      OperandRecord& operand = graph.operands[index];
      if (!operand.IsInputOrOutput()) operand.former = {operand.lifetime, operand.valuePointer};
      operand.lifetime = lifetime;
      operand.valuePointer = nullptr;
    }
  };
  setLifetime(inputs, OperandLifetime::kInput);
  setLifetime(outputs, OperandLifetime::kOutput);
  graph.inputIndexes = std::move(inputs);
  graph.outputIndexes = std::move(outputs);
  return QUIREN_NO_ERROR;
}

// Gets the code by which this model knows a type of an extension. An extension is a set of types
// that quiren.h doesn't list. Its prefix is its number in this model, from 1 on. The code has this
// prefix in its upper half, and the number of the type within the extension in its lower half.
QuirenResultCode ModelBuilder::GetExtensionType(const char* extensionName,
                                                uint16_t typeWithinExtension, int32_t& type) {
  if (!FindExtension(extensionName)) {
    LogError("Not Supported extension name: {}", extensionName);
    return QUIREN_OP_FAILED;
  }
  const bool logsDetails = IsDebugging(kDebugModel);
  if (logsDetails) LogInfo("GetExtensionPrefix name: {}", extensionName);

  // Find the number of the extension in this model. At its first use, it gets the next one.
  auto entry = std::ranges::find(extensionPrefixes, extensionName);
  if (entry == extensionPrefixes.end()) {
    entry = extensionPrefixes.insert(entry, extensionName);
    if (logsDetails) LogInfo("Prefix = {}", extensionPrefixes.size());
  }

  const auto prefix = static_cast<int32_t>(entry - extensionPrefixes.begin() + 1);
  type = prefix << kExtensionPrefixShift | typeWithinExtension;
  if (logsDetails) LogInfo("GetExtensionType Type: {:x}", type);
  return QUIREN_NO_ERROR;
}

const Extension* ModelBuilder::FindExtensionOf(int32_t type) const {
  const size_t prefix = static_cast<uint32_t>(type) >> kExtensionPrefixShift;
  if (prefix == 0 || prefix > extensionPrefixes.size()) return nullptr;
  return FindExtension(extensionPrefixes[prefix - 1]);
}

// Ends the description of the model, which can be compiled from now on.
QuirenResultCode ModelBuilder::Finish() {
  if (finished) {
    LogError("QuirenModel_finish was called more than once");
    return QUIREN_BAD_STATE;
  }

  // List all models that this one refers to, also those that it refers to through others.
  std::vector<SubgraphRecord> allSubgraphs = subgraphs;
  std::vector<const ModelBuilder*> allModels = referencedModels;
  AppendNestedModels(allSubgraphs, allModels);
  subgraphs = std::move(allSubgraphs);
  referencedModels = std::move(allModels);

  // Copied constants get their addresses now, because the pool that holds them no longer grows.
  for (OperandRecord& operand : graph.operands) {
    if (operand.lifetime == OperandLifetime::kConstantCopy) {
      operand.valuePointer = constantCopyPool.data() + operand.location.offset;
    }
  }
  graph.operands.shrink_to_fit();  // the model stays in memory as long as its compilations
  if (IsDebugging(kDebugModel)) DumpModel(*this);
  finished = true;
  return QUIREN_NO_ERROR;
}

}  // namespace quiren
