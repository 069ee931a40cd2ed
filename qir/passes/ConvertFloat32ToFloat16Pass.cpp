#include "common/Arithmetic.h"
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

// Constants that become halves, all at once and in one block.
class Conversions {
 public:
  explicit Conversions(Context& context) : context_(context) {}

  // Null when the constant has no data. That of the answer comes with Run.
  Constant* Add(const Constant& constant) {
    const auto values = constant.GetValues<float>();
    if (values.empty()) return nullptr;
    values_.push_back(values);
    bytes_.push_back(values.size() * sizeof(float));
    places_.push_back(size_);
    size_ += AlignTo(values.size(), 4);
    halves_.push_back(context_.CreateConstant({DataType::Float16, constant.shape}, values.data()));
    return halves_.back();
  }

  void Run() {
    const auto memory = context_.AllocateArray<uint16_t>(size_);
    ParallelFor(bytes_, [&](size_t i) {
      uint16_t* const halves = memory.data() + places_[i];
      Float16::FromFloats(values_[i].data(), halves, values_[i].size());
      halves_[i]->data = halves;
    });
  }

 private:
  Context& context_;
  std::vector<llvm::ArrayRef<float>> values_;
  std::vector<uint64_t> bytes_;
  std::vector<size_t> places_;
  size_t size_ = 0;
  std::vector<Constant*> halves_;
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
