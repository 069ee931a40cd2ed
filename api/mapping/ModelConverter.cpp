#include "api/mapping/ModelConverter.h"

#include <algorithm>
#include <limits>
#include <optional>

#include "api/Extensions.h"
#include "api/InterfaceFrame.h"
#include "api/ModelTypes.h"
#include "api/mapping/OperandTensor.h"
#include "api/mapping/OperationMapper.h"
#include "runtime/ExecutionOptions.h"

namespace quiren {
namespace {

constexpr uint64_t kMaxTensorSize = std::numeric_limits<uint32_t>::max();  // bytes

// Converts the operands and operations of one model into the inputs, layers and outputs of a graph.
class GraphConverter {
 public:
  // `record` has the operands and operations of `owner`. `subgraphs` are the graphs that its
  // operations can run, see OperationMapper. `graph` is empty, and will be the result.
  GraphConverter(const ModelBuilder& owner, const SubgraphRecord& record,
                 const std::vector<qir::Graph*>& subgraphs, qir::Graph& graph)
      : record_(record),
        graph_(graph),
        mapper_{subgraphs, owner, record.operands,
                std::vector<qir::Tensor*>(record.operands.size()), qir::GraphBuilder(graph)} {}

  bool Convert(bool allowUnknown) {
    if (AddInputs() && AddConstants() && AddOperations(allowUnknown) && AddOutputs()) return true;
    LogError("Fail to convert model");
    return false;
  }

 private:
  // Adds an input to the graph for each input of the model. Returns false, and logs an error, if
  // the model names an unsuitable operand as an input, such as a constant.
  bool AddInputs() {
    for (uint32_t i = 0; i < record_.inputIndexes.size(); ++i) {
      const uint32_t index = record_.inputIndexes[i];
      const OperandRecord& operand = mapper_.operands[index];
      if (operand.IsConstant()) {
        LogError("operand {} is input {}, and was given a constant value, too", index, i);
        return false;
      }
      if (mapper_.tensors[index]) {
        LogError("operand {} is listed twice among the inputs", index);
        return false;
      }
      const qir::Shape shape = ConvertOperandType(context(), operand);
      if (shape.type == qir::DataType::Invalid) return RefuseOperand(index);
      mapper_.tensors[index] = graph_.AddInput(shape, {i, /*linkId=*/0, /*frontend=*/true});
    }
    return true;
  }

  bool AddConstants() {
    for (size_t i = 0; i < mapper_.operands.size(); ++i) {
      if (!AddConstant(mapper_.operands[i], mapper_.tensors[i])) return RefuseOperand(i);
    }
    return true;
  }

  bool RefuseOperand(size_t index) const {
    LogError("operand {} is refused: its type is {}", index, mapper_.operands[index].type);
    return false;
  }

  // Returns whether an extension defines the operand's type.
  bool HasKnownExtensionType(const OperandRecord& operand) const {
    if (!IsExtensionType(operand.type)) return false;
    if (IsDebugging(kDebugCompilation)) LogInfo("ValidateOperandType(): {}", operand.type);

    const Extension* extension = mapper_.model.FindExtensionOf(operand.type);
    const bool isKnown = extension && std::ranges::count(extension->operandTypes,
                                                         GetTypeWithinExtension(operand.type)) != 0;
    if (isKnown && IsDebugging(kDebugCompilation)) {
      LogInfo("Operand type {} is supported by {}", operand.type, extension->name);
    }
    return isKnown;
  }

  // Returns whether the operand has the scales and the zero point that its type needs, and logs an
  // error if not. Accelerators would compute different numbers from the same wrong ones.
  static bool HasValidQuantization(const OperandRecord& operand, const qir::Shape& shape) {
    if (operand.type == QUIREN_TENSOR_QUANT8_SYMM_PER_CHANNEL &&
        operand.channelQuant.scales.empty()) {
      LogError("the operand has no scales: set them for each channel");
      return false;
    }
    if (IsSymmetric(shape.type) && shape.GetZeroPoint() != 0) {
      LogError("the zero point is {}, but a symmetric type needs 0", shape.GetZeroPoint());
      return false;
    }
    return true;
  }

  // Checks an operand, and sets `tensor` if the operand is a constant tensor. A scalar gets no
  // tensor here, because its value normally becomes a parameter of a layer. Returns false if the
  // operand, constant or not, can't be converted.
  bool AddConstant(const OperandRecord& operand, qir::Tensor*& tensor) {
    if (HasKnownExtensionType(operand)) return true;  // such operands get no tensor

    // Only two kinds of operands may have no dimensions: scalars, and models that an If or While
    // operation runs.
    if (operand.dimensions.empty()) {
      const OperandTypeInfo* info = FindOperandType(operand.type);
      if (info && (!info->isTensor || operand.type == QUIREN_SUBGRAPH)) return true;
      LogError(
          "PrepareTensors: Currently we can't support dynamic shape, the dimension size of a "
          "tensor Operand type {} should not be zero",
          operand.type);
      return false;
    }

    if (operand.lifetime > OperandLifetime::kNoValue) {
      LogError("Unsupported lifetime: {}", static_cast<uint32_t>(operand.lifetime));
      return false;
    }
    const qir::Shape shape = ConvertOperandType(context(), operand);
    constexpr uint64_t kOverflow = ~0ull;  // the size doesn't even fit into 64 bits
    const uint64_t size = shape.GetByteSize64().value_or(kOverflow);
    if (!shape.IsDynamic() && size > kMaxTensorSize) {
      LogError("operand takes more than {} bytes", kMaxTensorSize);
      return false;
    }

    if (!HasValidQuantization(operand, shape)) return false;

    if (!operand.IsConstant()) return true;
    tensor = CreateConstant(context(), shape, operand);
    return tensor != nullptr;
  }

  // Converts each operation into layers. If `allowUnknown` is true, an operation that isn't
  // supported becomes a placeholder, so that the caller can find out about the others.
  bool AddOperations(bool allowUnknown) {
    for (uint32_t i = 0; i < record_.operations.size(); ++i) {
      const OperationRecord& operation = record_.operations[i];
      mapper_.builder.origin = context().CreateOrigin(i, GetOperationName(operation.type));
      MapResult result = MapOperation(mapper_, operation, allowUnknown);
      if (result == MapResult::kNotTaken && allowUnknown) {
        result = MapUnknown(mapper_, operation.inputs, operation.outputs);
      }
      if (result != MapResult::kMapped) {
        LogError("operation {} is refused: {}, code {}, with {} inputs and {} outputs", i,
                 GetOperationName(operation.type), operation.type, operation.inputs.size(),
                 operation.outputs.size());
        return false;
      }
    }
    return true;
  }

  // Adds an output to the graph for each output of the model. Returns false, and logs an error, if
  // an output has no value.
  bool AddOutputs() {
    for (uint32_t i = 0; i < record_.outputIndexes.size(); ++i) {
      qir::Tensor* tensor = mapper_.tensors[record_.outputIndexes[i]];
      if (!tensor) {
        LogError("nothing computes output {}", i);
        return false;
      }
      graph_.AddOutput(tensor, {i, /*linkId=*/0, /*frontend=*/true});
    }
    return true;
  }

  qir::Context& context() { return mapper_.builder.context; }

  const SubgraphRecord& record_;
  qir::Graph& graph_;
  OperationMapper mapper_;
};

// Returns how many levels of models there are, from `subgraph` to the innermost one. `depths` has
// this number for each model that `subgraph` refers to, by its subgraphIndex.
uint32_t GetDepth(const SubgraphRecord& subgraph, const std::vector<uint32_t>& depths) {
  uint32_t depth = 1;
  for (const OperandRecord& operand : subgraph.operands) {
    if (operand.subgraphIndex >= 0) depth = std::max(depth, depths[operand.subgraphIndex] + 1);
  }
  return depth;
}

// Returns whether all models that `subgraph` refers to have been converted into graphs already.
bool CanBeConverted(const SubgraphRecord& subgraph, const std::vector<qir::Graph*>& graphs) {
  return std::ranges::none_of(subgraph.operands, [&](const OperandRecord& operand) {
    return operand.subgraphIndex >= 0 && !graphs[operand.subgraphIndex];
  });
}

// Returns the index in `model.subgraphs` of a model that can be converted next: the first one from
// `start` on, or else from 0 on. Returns std::nullopt if there is none.
std::optional<size_t> FindNextSubgraph(const ModelBuilder& model,
                                       const std::vector<qir::Graph*>& graphs, size_t start) {
  for (size_t i = 0; i < graphs.size(); ++i) {
    const size_t index = (start + i) % graphs.size();
    const bool isConverted = graphs[index] != nullptr;
    if (!isConverted && CanBeConverted(model.subgraphs[index], graphs)) return index;
  }
  return std::nullopt;
}

// Converts the model `model.subgraphs[index]` into a new graph of `module`, and returns this graph.
// `graphs` must already have the graphs of all models that this one refers to. If `allowUnknown` is
// true, unsupported operations become placeholders. Returns nullptr, and logs an error, if the
// conversion fails.
qir::Graph* ConvertSubgraph(const ModelBuilder& model, size_t index,
                            const std::vector<qir::Graph*>& graphs, bool allowUnknown,
                            qir::Module& module) {
  // `subgraph` is a copy of the graph of the model `owner`. Only `owner` knows which extensions the
  // types in this graph belong to.
  const SubgraphRecord& subgraph = model.subgraphs[index];
  const ModelBuilder& owner = *model.referencedModels[index];
  qir::Graph& graph = *module.AddGraph();
  if (GraphConverter(owner, subgraph, graphs, graph).Convert(allowUnknown)) return &graph;
  LogError("Fail to map subgraph");
  return nullptr;
}

// Converts the models in `model.subgraphs`, such as the body of a loop, into `graphs`, which has a
// nullptr for each of them. They can refer to each other, and each is converted after those that it
// refers to. If `allowUnknown` is true, unsupported operations become placeholders. Returns false,
// and logs an error, if that fails.
bool ConvertSubgraphs(const ModelBuilder& model, bool allowUnknown, qir::Module& module,
                      std::vector<qir::Graph*>& graphs) {
  // How many levels of models there are from each model to the innermost one that it refers to.
  std::vector<uint32_t> depths(graphs.size());

  size_t start = 0;
  for (size_t numConverted = 0; numConverted < graphs.size(); ++numConverted) {
    const std::optional<size_t> next = FindNextSubgraph(model, graphs, start);
    if (!next) {
      LogError("Models refer to each other in a circle");
      return false;
    }
    const size_t index = *next;
    start = index + 1;  // where the next search begins

    depths[index] = GetDepth(model.subgraphs[index], depths);
    if (depths[index] > kMaxNestedGraphs) {
      LogError("Models refer to each other more than {} levels deep", kMaxNestedGraphs);
      return false;
    }
    graphs[index] = ConvertSubgraph(model, index, graphs, allowUnknown, module);
    if (!graphs[index]) return false;
  }
  return true;
}

}  // namespace

bool ConvertModel(const ModelBuilder& model, bool allowUnknown, qir::Module& module) {
  // The main graph has to be the first one in the module, but is converted last, since its
  // operations can run the others.
  qir::Graph& graph = *module.AddGraph();
  std::vector<qir::Graph*> subgraphs(model.subgraphs.size());
  return ConvertSubgraphs(model, allowUnknown, module, subgraphs) &&
         GraphConverter(model, model.graph, subgraphs, graph).Convert(allowUnknown);
}

}  // namespace quiren
