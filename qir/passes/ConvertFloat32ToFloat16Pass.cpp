#include "common/Log.h"
#include "common/ParallelFor.h"
#include "qir/Float16.h"
#include "qir/Graph.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

// Their coordinates need more than 11 bits.
bool IsBoxes(const InputLink& use) {
  return use.user->Is<CropAndResizeLayer>() && &use == &use.user->GetInputs()[1];
}

// Constants that become halves, all at once.
class Conversions {
 public:
  explicit Conversions(Context& context) : context_(context) {}

  // Null when the constant has no data. That of the answer comes with Run.
  Constant* Add(const Constant& constant) {
    const auto values = constant.GetValues<float>();
    if (values.empty()) return nullptr;
    const auto halves = context_.AllocateArray<uint16_t>(values.size());
    values_.push_back(values);
    halves_.push_back(halves.data());
    bytes_.push_back(values.size() * sizeof(float));
    return context_.CreateConstant({DataType::Float16, constant.shape}, halves.data());
  }

  void Run() {
    ParallelFor(bytes_, [this](size_t i) {
      Float16::FromFloats(values_[i].data(), halves_[i], values_[i].size());
    });
  }

 private:
  Context& context_;
  std::vector<llvm::ArrayRef<float>> values_;
  std::vector<uint16_t*> halves_;
  std::vector<uint64_t> bytes_;
};

void ConvertOperand(Conversions& conversions, Tensor& tensor) {
  if (tensor.IsInput()) {
    tensor.shape.type = DataType::Float16;
  } else if (const Constant* constant = AsConstant(&tensor)) {
    Constant* converted = conversions.Add(*constant);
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
  Conversions conversions(graph.GetContext());
  for (Layer& layer : graph) {
    for (const InputLink& input : layer.GetInputs()) {
      Tensor* tensor = input.Get();
      if (tensor && tensor->shape.type == DataType::Float32 && !IsBoxes(input)) {
        ConvertOperand(conversions, *tensor);
      }
    }
    for (OpResult& result : layer.GetOutputs()) {
      if (result.shape.type == DataType::Float32) result.shape.type = DataType::Float16;
    }
  }
  conversions.Run();
  return true;
}

}  // namespace quiren::qir
