#include <cmath>
#include <cstring>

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

bool IsFactor(const InputLink& use) {
  return use.user->Is<ElementWiseMulLayer>() ||
         (use.user->Is<ConvolutionBase>() && &use == &use.user->GetInputs()[1]);
}
bool IsDivisor(const InputLink& use) {
  return use.user->Is<ElementWiseDivLayer>() && &use == &use.user->GetInputs()[1];
}
bool IsBound(const InputLink& use) {
  return use.user->Is<ElementWiseMaxLayer, ElementWiseMinLayer>();
}
bool IsThreshold(const InputLink& use) {
  return use.user->Is<LessLayer, LessEqualLayer, GreaterLayer, GreaterEqualLayer>();
}

// Networks multiply -1e9 by the zeros of a mask, and divide by sums that only 1e-12 keeps above 0:
// infinite halves and halves of 0 would make NaN of these. What is far too large becomes
// - 32768, as masks still have scores added to them,
// - 30720 as a threshold, which hidden scores stay beyond,
// - 65504 as a bound,
// - infinite as a divisor.
// Factors may become 0: no sum misses them, and filters are compressed by their zeros. The floats
// may lie at any address.
void AvoidNaN(const void* floats, llvm::MutableArrayRef<uint16_t> halves,
              const UseList<Tensor>& uses) {
  constexpr uint16_t kInfinite = 0x7C00, kLargest = 0x7BFF;
  const bool areFactors = llvm::all_of(uses, IsFactor);
  if (areFactors) {  // filters are large, and hardly ever hold such numbers
    uint16_t isAnyInfinite = 0;
    for (const uint16_t half : halves) isAnyInfinite |= (half & 0x7FFF) == kInfinite;
    if (!isAnyInfinite) return;
  }
  const uint16_t far = llvm::all_of(uses, IsDivisor)     ? kInfinite
                       : llvm::all_of(uses, IsBound)     ? kLargest
                       : llvm::all_of(uses, IsThreshold) ? 0x7780
                                                         : 0x7800;
  for (size_t i = 0; i < halves.size(); ++i) {
    float number;
    std::memcpy(&number, static_cast<const char*>(floats) + i * sizeof(float), sizeof(float));
    const uint16_t magnitude = halves[i] & 0x7FFF;
    const uint16_t finite = std::abs(number) < 2 * 65504 ? kLargest : far;
    halves[i] -= magnitude == kInfinite && std::isfinite(number) ? kInfinite - finite : 0;
    halves[i] += magnitude == 0 && number != 0 && !areFactors;
  }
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
      const auto halves = memory.slice(places_[i], values_[i].size());
      Float16::FromFloats(values_[i].data(), halves.data(), halves.size());
      AvoidNaN(values_[i].data(), halves, halves_[i]->uses);
      halves_[i]->data = halves.data();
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
