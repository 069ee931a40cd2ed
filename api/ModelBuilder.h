#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "qir/serialization/StoredFields.h"
#include "quiren/quiren.h"

namespace quiren {

struct Extension;

enum class OperandLifetime : uint32_t {
  kTemporary = 0,
  kInput = 1,
  kOutput = 2,
  kConstantCopy = 3,       // in the model's constantCopyPool
  kConstantReference = 4,  // in the caller's memory
  kNoValue = 5,
  kSubgraph = 6
};

struct OperandRecord {
  int32_t type = 0;  // a QuirenOperandCode or an extension's type
  std::vector<uint32_t> dimensions;
  float scale = 0;
  int32_t zeroPoint = 0;
  uint32_t valueLength = 0;
  OperandLifetime lifetime = OperandLifetime::kTemporary;
  struct Location {
    uint32_t offset = 0;  // in constantCopyPool, or the index of a subgraph
    uint32_t length = 0;
    QUIREN_STORED(offset, length)
  } location;
  struct ChannelScales {
    uint32_t scaleCount = 0;
    std::vector<float> scales;
    QUIREN_STORED(scaleCount, scales)
  } channelQuant;

  const void* valuePointer = nullptr;
  uint32_t channelDim = 0;
  std::vector<uint8_t> extensionData;
  int32_t subgraphIndex = -1;  // into the subgraphs of the model that the operand belongs to
  // What an input or output was before, and is again when others take its place.
  std::pair<OperandLifetime, const void*> former;

  bool IsConstant() const {
    return lifetime == OperandLifetime::kConstantCopy ||
           lifetime == OperandLifetime::kConstantReference;
  }
  bool IsInputOrOutput() const {
    return lifetime == OperandLifetime::kInput || lifetime == OperandLifetime::kOutput;
  }

  QUIREN_STORED(type, dimensions, scale, zeroPoint, valueLength, lifetime, location, channelQuant)
};

// The type of operations that a caller added by name. Others have a QuirenOperationCode or an
// extension's type.
constexpr int32_t kNamedOperationType = 10000;

struct OperationRecord {
  int32_t type = 0;
  std::vector<uint32_t> inputs;
  std::vector<uint32_t> outputs;
  // Of a named operation only.
  std::string name;
  std::string vendor;
  std::string deviceName;
};

struct SubgraphRecord {
  std::vector<OperandRecord> operands;
  std::vector<OperationRecord> operations;
  std::vector<uint32_t> inputIndexes;
  std::vector<uint32_t> outputIndexes;

  // Operations are not stored: a stored model belongs to a network that is compiled already.
  QUIREN_STORED(operands, inputIndexes, outputIndexes)
};

// The network as a caller describes it. The operations below are those of the C interface, after
// its null checks; they answer a QuirenResultCode and leave the model as it was when they refuse.
struct ModelBuilder {
  SubgraphRecord graph;

  // Copies of the graphs of the models that operands refer to, directly or through each other once
  // the model is finished, and beside each copy the model it was made of.
  std::vector<SubgraphRecord> subgraphs;
  std::vector<const ModelBuilder*> referencedModels;

  std::vector<uint8_t> constantCopyPool;
  bool finished = false;
  bool relaxFloat32toFloat16 = false;
  bool suppressInputConversion = false;
  bool suppressOutputConversion = false;
  std::vector<std::string> extensionPrefixes;  // the first extension has prefix 1
  std::string reportPath;                      // empty for the default

  QuirenResultCode AddOperand(const QuirenOperandType& type);
  QuirenResultCode SetOperandValue(uint32_t index, const void* buffer, size_t length);
  QuirenResultCode SetOperandValueFromModel(uint32_t index, const ModelBuilder& value);
  QuirenResultCode SetOperandSymmPerChannelQuantParams(
      uint32_t index, const QuirenSymmPerChannelQuantParams& channelQuant);
  QuirenResultCode SetOperandExtensionData(uint32_t index, const void* data, size_t length);
  QuirenResultCode IdentifyInputsAndOutputs(std::vector<uint32_t> inputs,
                                            std::vector<uint32_t> outputs);
  QuirenResultCode GetExtensionType(const char* extensionName, uint16_t typeWithinExtension,
                                    int32_t& type);
  QuirenResultCode Finish();

  // The extension that this model's prefix of a type stands for, or null.
  const Extension* FindExtensionOf(int32_t type) const;
};

}  // namespace quiren

struct QuirenModel : quiren::ModelBuilder {};
