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

// Returns true if a layer reads the tensor as boxes. Boxes that are constants or inputs of the
// graph normally stay Float32, because their coordinates need more than the 11 bits of precision
// that a half-precision number has.
bool IsBoxes(const InputLink& use) {
  return use.user->Is<CropAndResizeLayer>() && &use == &use.user->GetInputs()[kBoxes];
}

// The next four functions tell what a layer uses a constant for.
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

// Half-precision numbers by their bits, without the sign.
constexpr uint16_t kMagnitudeMask = 0x7FFF;
constexpr uint16_t kInfinity = 0x7C00, k65504 = 0x7BFF, k32768 = 0x7800, k30720 = 0x7780;
constexpr uint16_t kSmallest = 1;  // above 0

// Returns what replaces the elements of a constant that are far too large for half precision. It
// depends on `uses`, the operands that read the constant:
// - Divisors become infinite.
// - Bounds of a minimum or maximum become 65504, the largest finite number.
// - Thresholds of comparisons become 30720. Scores that are hidden by a mask lie near 32768, see
//   below, and so they are still beyond such a threshold.
// - All others become 32768. Most are masks, which a network adds to scores: the sum stays finite.
uint16_t GetSubstituteForLarge(const UseList<Tensor>& uses) {
  if (llvm::all_of(uses, IsDivisor)) return kInfinity;
  if (llvm::all_of(uses, IsBound)) return k65504;
  if (llvm::all_of(uses, IsThreshold)) return k30720;
  return k32768;
}

// `halves` are the elements of a constant in half precision, made from `floats`. Corrects those
// that have become infinite or 0 although their floats are neither. The network would compute NaN
// with them: many networks multiply a -1e9 by the zeros of a mask, or add 1e-12 to a divisor so
// that it isn't 0.
//
// - An infinite number becomes 65504, the largest finite one, if the float is less than twice as
//   large. GetSubstituteForLarge tells what larger ones become.
// - A 0 becomes the smallest number above 0, unless the constant holds factors. Factors that small
//   hardly matter in a sum of products, and filters compress better with more zeros.
//
// `floats` needn't be aligned.
void CorrectExtremeHalves(const void* floats, llvm::MutableArrayRef<uint16_t> halves,
                          const UseList<Tensor>& uses) {
  // Filters are large and hardly ever become infinite anywhere. So it saves time to look for
  // infinite numbers first, and to correct nothing if there are none.
  const bool areFactors = llvm::all_of(uses, IsFactor);
  if (areFactors) {
    uint16_t isAnyInfinite = 0;
    for (const uint16_t half : halves) isAnyInfinite |= (half & kMagnitudeMask) == kInfinity;
    if (!isAnyInfinite) return;
  }

  const uint16_t substitute = GetSubstituteForLarge(uses);
  for (size_t i = 0; i < halves.size(); ++i) {
    float number;
    std::memcpy(&number, static_cast<const char*>(floats) + i * sizeof(float), sizeof(float));
    const uint16_t magnitude = halves[i] & kMagnitudeMask;
    const uint16_t corrected = std::abs(number) < 2 * 65504 ? k65504 : substitute;
    const bool hasOverflowed = magnitude == kInfinity && std::isfinite(number);
    const bool hasVanished = magnitude == 0 && number != 0;
    // Change the magnitude and keep the sign, by subtracting or adding the difference between the
    // old and the new magnitude. That compiles to code without branches. For example, minus
    // infinity, 0xFC00, becomes 0xFC00 - (0x7C00 - 0x7800) = 0xF800, which stands for -32768.
    halves[i] -= hasOverflowed ? kInfinity - corrected : 0;
    halves[i] += hasVanished && !areFactors ? kSmallest : 0;
  }
}

// Collects Float32 constants, and converts all of them to half precision at the end, in parallel.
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

  // Converts the collected constants, and gives their replacements the data.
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

// Changes an operand of a layer to Float16 if it is an input or a constant. The results of layers
// are changed by Run.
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

// Changes the Float32 tensors of a graph to Float16, for callers that allow the lower precision.
bool ConvertFloat32ToFloat16Pass::Run(Graph& graph) {
  // This pass also changes inputs and outputs of the network, but the caller still passes Float32.
  // So `ioRelaxed` tells the compiler to add conversions between the two types. If the network has
  // Float16 inputs or outputs as well, nothing changes.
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
      if (!tensor || tensor->shape.type != DataType::Float32) continue;
      // Constants and inputs with boxes stay Float32, because coordinates need that precision. If a
      // constant isn't only read as boxes, its other users get a Float16 copy. An input has only
      // one type, so in that case it becomes Float16 for all of its users.
      if (IsBoxes(input)) continue;
      ConvertOperand(conversions, *tensor);
    }
    for (OpResult& result : layer.GetOutputs()) {
      if (result.shape.type == DataType::Float32) result.shape.type = DataType::Float16;
    }
  }
  conversions.Run();  // gives the new constants their data
  return true;
}

}  // namespace quiren::qir
