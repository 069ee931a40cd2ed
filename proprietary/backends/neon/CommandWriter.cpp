#include "proprietary/backends/neon/CommandWriter.h"

#include "common/Log.h"
#include "proprietary/backends/neon/Operations.h"

namespace quiren::neon {

// Adds an operation for the layer to the command buffer, and declares its tensors that need memory.
// Returns false and logs an error if MakeOperation has no operation for the layer.
bool CommandWriter::Write(const qir::Layer& layer) {
  const std::optional<NeonParameterBlock> operation = MakeOperation(layer);
  // For some kinds of layers, the log has a text of its own.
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

  // Add the operation and descriptions of its operands to the command buffer.
  const NeonOperandLists operands = BuildNeonOperandLists(layer);
  content.AddOperation(*operation, operands.inputs, operands.outputs);

  // Remember which operation of the caller's model the layer comes from. Profiles need that.
  const qir::LayerOrigin origin = layer.origin ? *layer.origin : qir::LayerOrigin();
  origins.Add(content.GetNumOperations() - 1, {origin.operation, std::string(origin.name)});
  DeclareObjects(layer);
  return true;
}

// Declares the tensors that need memory outside of the driver library: inputs and outputs of the
// graph, and constants. The library itself has memory for the others.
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
