#include "api/mapping/ModelConverter.h"

#include <algorithm>
#include <limits>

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

  // Sets `tensor` if the operand is a constant tensor. Scalars get none, because mappings read
  // their values. Returns false if the operand can't be converted, whatever its lifetime.
  bool AddConstant(const OperandRecord& operand, qir::Tensor*& tensor) {
    // Operands of extensions have no tensor, either.
    if (IsExtensionType(operand.type)) {
      if (IsDebugging(kDebugCompilation)) LogInfo("ValidateOperandType(): {}", operand.type);
      const Extension* extension = mapper_.model.FindExtensionOf(operand.type);
      if (extension &&
          std::ranges::count(extension->operandTypes, GetTypeWithinExtension(operand.type))) {
        if (IsDebugging(kDebugCompilation)) {
          LogInfo("Operand type {} is supported by {}", operand.type, extension->name);
        }
        return true;
      }
    }

    // Only scalars and models may be without dimensions.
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
    constexpr uint64_t kOverflow = ~0ull;
    if (const auto size = shape.GetByteSize64();
        !shape.IsDynamic() && size.value_or(kOverflow) > kMaxTensorSize) {
      LogError("operand takes more than {} bytes", kMaxTensorSize);
      return false;
    }

    if (!operand.IsConstant()) return true;
    tensor = CreateConstant(context(), shape, operand);
    return tensor != nullptr;
  }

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

// Converts the models that operands refer to, and sets their graphs in `subgraphs`. A model can be
// converted only after those that it refers to itself. So the outer loop goes over all models again
// and again, and converts the ones that are ready, until none is left or none has become ready.
bool ConvertSubgraphs(const ModelBuilder& model, bool allowUnknown, qir::Module& module,
                      std::vector<qir::Graph*>& subgraphs) {
  const auto isReady = [&](const SubgraphRecord& subgraph) {
    return std::ranges::none_of(subgraph.operands, [&](const OperandRecord& operand) {
      return operand.subgraphIndex >= 0 && !subgraphs[operand.subgraphIndex];
    });
  };
  std::vector<uint32_t> depths(subgraphs.size(), 1);  // how many graphs run within each other
  size_t numLeft = subgraphs.size();
  size_t numLeftBefore = numLeft + 1;
  while (numLeft > 0 && numLeft < numLeftBefore) {
    numLeftBefore = numLeft;
    for (size_t i = 0; i < subgraphs.size(); ++i) {
      if (subgraphs[i] || !isReady(model.subgraphs[i])) continue;

      for (const OperandRecord& operand : model.subgraphs[i].operands) {
        if (operand.subgraphIndex < 0) continue;
        depths[i] = std::max(depths[i], depths[operand.subgraphIndex] + 1);
      }
      if (depths[i] > kMaxNestedGraphs) {
        LogError("Models refer to each other more than {} levels deep", kMaxNestedGraphs);
        return false;
      }

      qir::Graph& graph = *module.AddGraph();
      if (!GraphConverter(*model.referencedModels[i], model.subgraphs[i], subgraphs, graph)
               .Convert(allowUnknown)) {
        LogError("Fail to map subgraph");
        return false;
      }
      subgraphs[i] = &graph;
      --numLeft;
    }
  }
  if (numLeft > 0) LogError("Models refer to each other in a circle");
  return numLeft == 0;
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
