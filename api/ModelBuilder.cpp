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

// Returns how many bytes a value of the operand has, or 0 if its type is unknown or a dimension is
// dynamic. If the number is too large for 64 bits, returns the largest one there is, which no value
// can match.
uint64_t GetExpectedLength(const OperandRecord& operand) {
  const OperandTypeInfo* info = FindOperandType(operand.type);
  if (!info) return 0;
  if (!info->isTensor) return info->elementSize;
  const bool isDynamic = std::ranges::count(operand.dimensions, 0u) != 0;
  if (isDynamic) return 0;

  uint64_t length = info->elementSize;
  for (const uint32_t dimension : operand.dimensions) {
    const bool isTooLarge = __builtin_mul_overflow(length, dimension, &length);
    if (isTooLarge) return std::numeric_limits<uint64_t>::max();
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

// Logs that a condition isn't met. Unlike LogError, writes no "ERROR: " in front of the text.
template <typename... Args>
void LogFailedCheck(fmt::format_string<Args...> text, Args&&... args) {
  LogMessage(Severity::kError).stream()
      << "Check failed: " << fmt::format(text, std::forward<Args>(args)...);
}

// Lets an operand refer to the model with this index in ModelBuilder::subgraphs. Also writes the
// index to `operand.location`, which is stored with a compiled network. `subgraphIndex` isn't
// stored.
void SetSubgraphIndex(OperandRecord& operand, int32_t index) {
  operand.subgraphIndex = index;
  operand.location.offset = static_cast<uint32_t>(index);
}

// Returns whether a filter can have these scales: a positive one for each position along the
// channels' dimension. If not, logs which condition isn't met, with its values.
bool CheckChannelScales(const OperandRecord& operand,
                        const QuirenSymmPerChannelQuantParams& channelQuant) {
  constexpr char kFunction[] = "QuirenModel_setOperandSymmPerChannelQuantParams";
  const auto& [channelDim, scaleCount, scales] = channelQuant;

  const size_t rank = operand.dimensions.size();
  if (channelDim >= rank) {
    LogFailedCheck(
        "channelQuant.channelDim < operand.dimensions.size() "
        "(channelQuant.channelDim={}, operand.dimensions.size()={}) {}",
        channelDim, rank, kFunction);
    return false;
  }
  if (!scales) {
    LogFailedCheck("channelQuant.scales != nullptr {}", kFunction);
    return false;
  }

  const uint32_t channels = operand.dimensions[channelDim];
  if (scaleCount != channels) {
    LogFailedCheck(
        "channelQuant.scaleCount == operand.dimensions[channelQuant.channelDim] "
        "(channelQuant.scaleCount={}, operand.dimensions[channelQuant.channelDim]={}) {}",
        scaleCount, channels, kFunction);
    return false;
  }
  if (channels == 0) {
    LogFailedCheck(
        "operand.dimensions[channelQuant.channelDim] != 0u "
        "(operand.dimensions[channelQuant.channelDim]=0, 0u=0) {} "
        "channel dimension {} is underspecified",
        kFunction, channelDim);
    return false;
  }

  for (uint32_t i = 0; i < scaleCount; ++i) {
    const bool isPositive = scales[i] > 0.0f;  // false for NaN, too
    if (isPositive) continue;
    LogFailedCheck(
        "channelQuant.scales[i] > 0.0f (channelQuant.scales[i]={}, 0.0f=0) {} "
        "invalid scaleArray[{}]",
        scales[i], kFunction, i);
    return false;
  }
  return true;
}

// `graphs[i]` is a copy of the graph of `models[i]`, for instance of a loop's body. An operand in
// this graph can refer to a further model, such as the body of an inner loop. This function appends
// all further models to `models`, and copies of their graphs to `graphs`. It appends no model
// twice, but doesn't check whether `models` had the model before the call.
//
// An operand refers to a model by its `subgraphIndex`. Before the call, the `subgraphIndex` of an
// operand in `graphs[i]` is an index in `models[i]->referencedModels`. This function replaces it by
// an index in `models`. For example, `models` has only the body of a loop, and an operand of this
// body refers to an inner loop's body by index 0. The inner body is appended as `models[1]`, so the
// operand's `subgraphIndex` becomes 1.
void AppendNestedModels(std::vector<SubgraphRecord>& graphs,
                        std::vector<const ModelBuilder*>& models) {
  // At first, the `subgraphIndex` of an operand in `graphs[i]` is an index in
  // `listOwners[i]->referencedModels`. The loop below replaces it by an index in `models`.
  std::vector<const ModelBuilder*> listOwners = models;
  std::map<const ModelBuilder*, int32_t> newIndexes;  // of the appended models

  // `graphs` grows during the loop, so the loop also comes to the graphs that it has appended.
  for (size_t i = 0; i < graphs.size(); ++i) {
    const ModelBuilder* listOwner = listOwners[i];
    for (size_t j = 0; j < graphs[i].operands.size(); ++j) {
      const int32_t oldIndex = graphs[i].operands[j].subgraphIndex;
      const bool refersToModel = oldIndex >= 0;
      if (!refersToModel) continue;

      const ModelBuilder* model = listOwner->referencedModels[oldIndex];
      if (!newIndexes.contains(model)) {
        newIndexes[model] = static_cast<int32_t>(graphs.size());
        // Append `model`, and the copy of its graph that is in `listOwner->subgraphs`. There,
        // `listOwner->Finish` has set each `subgraphIndex` to an index in
        // `listOwner->referencedModels`.
        graphs.push_back(listOwner->subgraphs[oldIndex]);
        listOwners.push_back(listOwner);
        models.push_back(model);
      }
      SetSubgraphIndex(graphs[i].operands[j], newIndexes[model]);
    }
  }
}

// Makes an operand an input or output, whose value is in a buffer of the caller. Remembers what the
// operand was before, for RestoreFormerValue.
void MakeInputOrOutput(OperandRecord& operand, OperandLifetime lifetime) {
  // An operand can be named twice, for instance as an input and an output.
  const bool isFirstTime = !operand.IsInputOrOutput();
  if (isFirstTime) operand.former = {operand.lifetime, operand.valuePointer};
  operand.lifetime = lifetime;
  operand.valuePointer = nullptr;
}

// Undoes MakeInputOrOutput: gives the operand the lifetime and value that it had before.
void RestoreFormerValue(OperandRecord& operand) {
  std::tie(operand.lifetime, operand.valuePointer) = operand.former;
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

// Makes an operand a constant, such as the weights of a convolution, unless it is an output
// already. Copies a short value into the model. A long one stays in the caller's memory, which must
// exist as long as the model and its compilations.
QuirenResultCode ModelBuilder::SetOperandValue(uint32_t index, const void* buffer, size_t length) {
  if (IsDebugging(kDebugModel)) LogInfo("SetOperandValue for operand {} size {}", index, length);
  if (finished) {
    LogError("QuirenModel_SetOperandValue can't modify after model finished");
    return QUIREN_OUT_OF_MEMORY;  // quiren.h names this code for a finished model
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

  const auto valueLength = static_cast<uint32_t>(length);
  if (length <= kMaxCopiedLength) {
    const std::optional<uint32_t> offset = AppendToPool(constantCopyPool, buffer, length);
    if (!offset) return QUIREN_OUT_OF_MEMORY;
    operand.lifetime = OperandLifetime::kConstantCopy;
    operand.location = {.offset = *offset, .length = valueLength};
    operand.valuePointer = nullptr;  // set in Finish, since the pool can still move in memory
  } else {
    operand.lifetime = OperandLifetime::kConstantReference;
    operand.location = {.offset = 0, .length = valueLength};
    operand.valuePointer = buffer;
  }
  operand.valueLength = valueLength;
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
    return QUIREN_OUT_OF_MEMORY;  // quiren.h names this code for a finished model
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
  operand.valuePointer = nullptr;
  operand.location.length = 0;
  SetSubgraphIndex(operand, static_cast<int32_t>(subgraphs.size() - 1));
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

  // An operand can have extension data only if its type belongs to an extension.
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
  // The inputs and outputs of a finished model can be set if it has none yet, but not changed,
  // because compilations and executions rely on them.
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

  // An earlier call may have turned operands into inputs or outputs. Turn these operands back into
  // what they were before, such as constants.
  for (OperandRecord& operand : graph.operands) {
    if (operand.IsInputOrOutput()) RestoreFormerValue(operand);
  }

  for (const uint32_t index : inputs) {
    MakeInputOrOutput(graph.operands[index], OperandLifetime::kInput);
  }
  for (const uint32_t index : outputs) {
    MakeInputOrOutput(graph.operands[index], OperandLifetime::kOutput);
  }
  graph.inputIndexes = std::move(inputs);
  graph.outputIndexes = std::move(outputs);
  return QUIREN_NO_ERROR;
}

// Gets the code that a type of an extension has in this model. An extension is a set of types that
// quiren.h doesn't list. The code has the extension's prefix in its upper 16 bits, and
// `typeWithinExtension` in its lower ones: type 5 of the extension with prefix 1 has the code
// 0x10005. Doesn't check that the extension has such a type.
QuirenResultCode ModelBuilder::GetExtensionType(const char* extensionName,
                                                uint16_t typeWithinExtension, int32_t& type) {
  if (!FindExtension(extensionName)) {
    LogError("Not Supported extension name: {}", extensionName);
    return QUIREN_OP_FAILED;
  }
  const bool logsDetails = IsDebugging(kDebugModel);
  if (logsDetails) LogInfo("GetExtensionPrefix name: {}", extensionName);

  // The prefix of an extension is its position in `extensionPrefixes`, counted from 1. At its first
  // use in this model, the extension is appended there.
  const auto entry = std::ranges::find(extensionPrefixes, extensionName);
  const auto prefix = static_cast<int32_t>(entry - extensionPrefixes.begin() + 1);
  const bool isFirstUse = entry == extensionPrefixes.end();
  if (isFirstUse) {
    extensionPrefixes.push_back(extensionName);
    if (logsDetails) LogInfo("Prefix = {}", prefix);
  }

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

  // So far, `subgraphs` and `referencedModels` only have the models that this model's own operands
  // refer to, such as the body of a loop. Add the models that those models refer to, such as the
  // body of an inner loop. Work on copies, so that this model stays as it was if there isn't enough
  // memory.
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
