#include "proprietary/backends/neon/CommandWriter.h"

#include "common/Log.h"
#include "proprietary/backends/neon/Operations.h"

namespace quiren::neon {

bool CommandWriter::Write(const qir::Layer& layer) {
  const std::optional<NeonParameterBlock> operation = MakeOperation(layer);
  if (!operation) {
    if (layer.Is<qir::ElementWiseBase>()) {
      LogError("Not support ElementWiseBase type");
    } else if (layer.Is<qir::ResizeLayer>()) {
      LogError("Not Supported resize mode");
    } else {
      LogError("{} has no NEON operation", layer.GetKindName());
    }
    return false;
  }

  const NeonOperandLists operands = BuildNeonOperandLists(layer);
  content.AddOperation(*operation, operands.inputs, operands.outputs);

  const qir::LayerOrigin origin = layer.origin ? *layer.origin : qir::LayerOrigin();
  origins.Add(content.GetNumOperations() - 1, {origin.operation, std::string(origin.name)});
  DeclareObjects(layer);
  return true;
}

void CommandWriter::DeclareObjects(const qir::Layer& layer) {
  for (const qir::Tensor* input : layer.GetInputTensors()) {
    if (!input) continue;
    if (input->IsInput()) objects.Add(*input, input->shape.GetByteSize());
    if (const qir::Constant* constant = qir::AsConstant(input)) {
      objects.AddConstant(*constant, constant->size);
    }
  }
  for (const qir::OpResult& output : layer.GetOutputs()) {
    if (output.IsGraphOutput()) objects.Add(output, output.shape.GetByteSize());
  }
}

}  // namespace quiren::neon
