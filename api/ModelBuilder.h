#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "qir/serialization/StoredFields.h"
#include "quiren/quiren.h"

namespace quiren {

struct Extension;

// Where an operand's value comes from.
enum class OperandLifetime : uint32_t {
  kTemporary = 0,          // normally, an operation computes it for other operations
  kInput = 1,              // the caller gives it for each inference
  kOutput = 2,             // an operation computes it for the caller
  kConstantCopy = 3,       // a constant in the model's constantCopyPool
  kConstantReference = 4,  // a constant in the caller's memory
  kNoValue = 5,            // stands for an input or output that an operation doesn't have
  kSubgraph = 6            // the operand is another model, which an operation runs
};

// An operand of a model: a tensor, a scalar or another model.
struct OperandRecord {
  int32_t type = 0;                  // a QuirenOperandCode or an extension's type
  std::vector<uint32_t> dimensions;  // 0 for a dynamic one, which is known only at execution
  float scale = 0;
  int32_t zeroPoint = 0;
  uint32_t valueLength = 0;  // of a constant, in bytes
  OperandLifetime lifetime = OperandLifetime::kTemporary;
  struct Location {
    // For a kConstantCopy, where its value begins in constantCopyPool, in bytes. For a kSubgraph,
    // the index of the subgraph.
    uint32_t offset = 0;
    uint32_t length = 0;
    QUIREN_STORED(offset, length)
  } location;
  // The scales of a tensor that is quantised per channel.
  struct ChannelScales {
    uint32_t scaleCount = 0;
    std::vector<float> scales;
    QUIREN_STORED(scaleCount, scales)
  } channelQuant;

  // The members from here on aren't stored with a compiled network.

  // Where the value of a constant begins. For a kConstantCopy, this is nullptr until the model is
  // finished.
  const void* valuePointer = nullptr;
  uint32_t channelDim = 0;  // the dimension that `channelQuant.scales` run along
  std::vector<uint8_t> extensionData;
  int32_t subgraphIndex = -1;  // in ModelBuilder::subgraphs, or -1 if it was never a kSubgraph
  // The lifetime and valuePointer that the operand had before it became an input or output. It gets
  // them back when the caller names other inputs and outputs.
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

// The type of operations that a caller adds by name, with QuirenModel_addOperationExtension.
constexpr int32_t kNamedOperationType = 10000;

struct OperationRecord {
  int32_t type = 0;  // a QuirenOperationCode, an extension's type or kNamedOperationType
  std::vector<uint32_t> inputs;   // indexes of operands
  std::vector<uint32_t> outputs;  // indexes of operands
  // What an operation of the type kNamedOperationType is known by. Empty for other types.
  std::string name;
  std::string vendor;
  std::string deviceName;
};

// The operands and operations of a model.
struct SubgraphRecord {
  std::vector<OperandRecord> operands;
  std::vector<OperationRecord> operations;
  std::vector<uint32_t> inputIndexes;   // the operands that are the model's inputs
  std::vector<uint32_t> outputIndexes;  // the operands that are the model's outputs

  // Operations aren't stored, because a stored model belongs to a network that is compiled already.
  QUIREN_STORED(operands, inputIndexes, outputIndexes)
};

// A network as a caller describes it.
//
// The functions do the work of the QuirenModel_ functions in quiren.h, which have checked their
// pointers for null. If one of them refuses a call, the model stays as it was.
struct ModelBuilder {
  SubgraphRecord graph;

  // An operand can be another model, which an operation such as QUIREN_IF runs. This other model is
  // `referencedModels[i]`, and `subgraphs[i]` is a copy of its graph, where i is the operand's
  // `subgraphIndex`.
  //
  // Operands in `subgraphs` can be models, too. Finish appends these models to both lists, and sets
  // the `subgraphIndex` of these operands to the new indexes.
  std::vector<SubgraphRecord> subgraphs;
  std::vector<const ModelBuilder*> referencedModels;

  std::vector<uint8_t> constantCopyPool;  // the values of small constants, with gaps to align them
  bool finished = false;
  // Settings, which quiren.h explains at the functions that change them.
  bool relaxFloat32toFloat16 = false;
  bool suppressInputConversion = false;
  bool suppressOutputConversion = false;
  // The names of the extensions that this model uses. The position of a name, counted from 1, is
  // the extension's prefix. The code of each of its types has this prefix in the upper 16 bits.
  std::vector<std::string> extensionPrefixes;
  std::string reportPath;  // the folder for debug reports; empty for the default one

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

  // Returns the extension that `type` belongs to in this model, or nullptr if there is none.
  const Extension* FindExtensionOf(int32_t type) const;
};

}  // namespace quiren

struct QuirenModel : quiren::ModelBuilder {};
