#include "common/Log.h"
#include "qir/Float16.h"
#include "qir/Graph.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

// Their coordinates need more than 11 bits.
bool IsBoxes(const InputLink& use) {
  return use.user->Is<CropAndResizeLayer>() && &use == &use.user->GetInputs()[1];
}

// Null when the constant has no data.
Constant* ConvertToFloat16(Context& context, const Constant& constant) {
  const auto values = constant.GetValues<float>();
  if (values.empty()) return nullptr;
  auto halves = context.AllocateArray<uint16_t>(values.size());
  Float16::FromFloats(values.data(), halves.data(), values.size());
  return context.CreateConstant({DataType::Float16, constant.shape}, halves.data());
}

void ConvertOperand(Context& context, Tensor& tensor) {
  if (tensor.IsInput()) {
    tensor.shape.type = DataType::Float16;
  } else if (const Constant* constant = AsConstant(&tensor)) {
    Constant* converted = ConvertToFloat16(context, *constant);
    if (!converted) return;
    tensor.ReplaceUsesIf(converted, [](const InputLink& use) { return !IsBoxes(use); });
  }
}

}  // namespace

bool ConvertFloat32ToFloat16Pass::Run(Graph& graph) {
  const auto* info = FindCompletedPass<ModuleInfoPass>(completedPasses);
  if (info && info->hasFloat32IO) {
    if (info->hasFloat16IO) {
      LogInfo("Disable --relax-fp32 since there are fp16 inputs or outputs");
      return true;
    }
    ioRelaxed = true;
  }
  for (Layer& layer : graph) {
    for (const InputLink& input : layer.GetInputs()) {
      Tensor* tensor = input.Get();
      if (tensor && tensor->shape.type == DataType::Float32 && !IsBoxes(input)) {
        ConvertOperand(graph.GetContext(), *tensor);
      }
    }
    for (OpResult& result : layer.GetOutputs()) {
      if (result.shape.type == DataType::Float32) result.shape.type = DataType::Float16;
    }
  }
  return true;
}

}  // namespace quiren::qir
