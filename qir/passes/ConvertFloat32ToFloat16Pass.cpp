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

// Operands of a CropAndResizeLayer, a convolution and a division.
constexpr uint32_t kBoxes = 1, kFilter = 1, kDivisor = 1;

// Whether a layer reads the tensor as boxes, whose coordinates stay Float32: they need more than
// the 11 bits of precision that a half has.
bool IsBoxes(const InputLink& use) {
  return use.user->Is<CropAndResizeLayer>() && &use == &use.user->GetInputs()[kBoxes];
}

// These four tell what a layer uses a constant for.
bool IsFactor(const InputLink& use) {
  return use.user->Is<ElementWiseMulLayer>() ||
         (use.user->Is<ConvolutionBase>() && &use == &use.user->GetInputs()[kFilter]);
}
bool IsDivisor(const InputLink& use) {
  return use.user->Is<ElementWiseDivLayer>() && &use == &use.user->GetInputs()[kDivisor];
}
bool IsBound(const InputLink& use) {
  return use.user->Is<ElementWiseMaxLayer, ElementWiseMinLayer>();
}
bool IsThreshold(const InputLink& use) {
  return use.user->Is<LessLayer, LessEqualLayer, GreaterLayer, GreaterEqualLayer>();
}

// Corrects the halves that became infinite or 0 although their floats are neither. They would make
// NaN of later results, because networks multiply a -1e9 by the zeros of a mask, and divide by sums
// that only an added 1e-12 keeps above 0.
//
// Each half keeps its sign, so the numbers below are magnitudes.
//
// An infinite half becomes 65504, the largest finite one, if the float is less than twice as large.
// Otherwise it depends on `uses`, the operands that read the constant:
// - Divisors stay infinite.
// - Bounds of a minimum or maximum become 65504.
// - Thresholds of comparisons become 30720, so that scores hidden by a mask still lie beyond them.
// - All others become 32768. Most are masks, to which a network adds scores: the sum stays finite.
//
// A half of 0 becomes the smallest one above 0. Factors may stay 0: a sum of products hardly
// changes without them, and filters compress better with more zeros.
//
// The floats needn't be aligned.
void CorrectExtremeHalves(const void* floats, llvm::MutableArrayRef<uint16_t> halves,
                          const UseList<Tensor>& uses) {
  // Halves by their bits, without the sign.
  constexpr uint16_t kMagnitudeMask = 0x7FFF;
  constexpr uint16_t kInfinity = 0x7C00, k65504 = 0x7BFF, k32768 = 0x7800, k30720 = 0x7780;

  // Filters are large and hardly ever hold extreme numbers, so a quick look saves time.
  const bool areFactors = llvm::all_of(uses, IsFactor);
  if (areFactors) {
    uint16_t isAnyInfinite = 0;
    for (const uint16_t half : halves) isAnyInfinite |= (half & kMagnitudeMask) == kInfinity;
    if (!isAnyInfinite) return;
  }

  const uint16_t substitute = llvm::all_of(uses, IsDivisor)     ? kInfinity
                              : llvm::all_of(uses, IsBound)     ? k65504
                              : llvm::all_of(uses, IsThreshold) ? k30720
                                                                : k32768;
  for (size_t i = 0; i < halves.size(); ++i) {
    float number;
    std::memcpy(&number, static_cast<const char*>(floats) + i * sizeof(float), sizeof(float));
    const uint16_t magnitude = halves[i] & kMagnitudeMask;
    const uint16_t corrected = std::abs(number) < 2 * 65504 ? k65504 : substitute;
    // Differences keep the sign bit, and compile to code without branches.
    halves[i] -= magnitude == kInfinity && std::isfinite(number) ? kInfinity - corrected : 0;
    halves[i] += magnitude == 0 && number != 0 && !areFactors;
  }
}

// Collects Float32 constants and converts them to halves at the end, in parallel.
class ConstantConversions {
 public:
  explicit ConstantConversions(Context& context) : context_(context) {}

  // Returns the Float16 constant that replaces this one; it has its data only after Run. Returns
  // nullptr if the constant has no data.
  Constant* Add(const Constant& constant) {
    const auto values = constant.GetValues<float>();
    if (values.empty()) return nullptr;
    values_.push_back(values);
    bytes_.push_back(values.size() * sizeof(float));
    offsets_.push_back(size_);
    size_ += AlignTo(values.size(), 4);  // each constant begins at a multiple of 8 bytes
    halves_.push_back(context_.CreateConstant({DataType::Float16, constant.shape}, values.data()));
    return halves_.back();
  }

  void Run() {
    const auto memory = context_.AllocateArray<uint16_t>(size_);
    ParallelFor(bytes_, [&](size_t i) {
      const auto halves = memory.slice(offsets_[i], values_[i].size());
      Float16::FromFloats(values_[i].data(), halves.data(), halves.size());
      CorrectExtremeHalves(values_[i].data(), halves, halves_[i]->uses);
      halves_[i]->data = halves.data();
    });
  }

 private:
  Context& context_;
  std::vector<llvm::ArrayRef<float>> values_;  // of each constant
  std::vector<uint64_t> bytes_;    // the size of each, by which ParallelFor shares out the work
  std::vector<size_t> offsets_;    // where the halves of each begin in the memory for all
  size_t size_ = 0;                // number of halves in the memory for all
  std::vector<Constant*> halves_;  // the new constants
};

// Converts a graph input or a constant. Results of layers only change their type, see Run.
void ConvertOperand(ConstantConversions& conversions, Tensor& tensor) {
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

  ConstantConversions conversions(graph.GetContext());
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
