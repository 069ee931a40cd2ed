#include <cmath>
#include <cstring>

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "common/ParallelFor.h"
#include "qir/Float16.h"
#include "qir/GraphBuilder.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

// Positions of operands: the boxes of a CropAndResizeLayer, the filter of a convolution, and the
// divisor of a division.
constexpr uint32_t kBoxes = 1, kFilter = 1, kDivisor = 1;

// Returns true if the operand holds the boxes of a CropAndResizeLayer. Such boxes normally stay
// Float32 if they are constants or inputs of the graph, because their coordinates need more than
// the 11 bits of precision that a half-precision number has.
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

// Returns the float at `index`. `floats` needn't be aligned.
float LoadFloat(const void* floats, size_t index) {
  float number;
  std::memcpy(&number, static_cast<const char*>(floats) + index * sizeof(float), sizeof(float));
  return number;
}

bool HasInfiniteNumber(llvm::ArrayRef<uint16_t> halves) {
  // Without a branch in the loop, the compiler can compare many elements at once.
  uint16_t isAnyInfinite = 0;
  for (const uint16_t half : halves) isAnyInfinite |= (half & kMagnitudeMask) == kInfinity;
  return isAnyInfinite;
}

// Replaces the halves that have become infinite although their floats are finite. They become
// 65504, the largest finite number, if the float is less than twice as large. For larger floats,
// they become `substituteForLarge`.
void ReplaceInfiniteNumbers(const void* floats, llvm::MutableArrayRef<uint16_t> halves,
                            uint16_t substituteForLarge) {
  for (size_t i = 0; i < halves.size(); ++i) {
    const float number = LoadFloat(floats, i);
    const bool isInfinite = (halves[i] & kMagnitudeMask) == kInfinity;
    if (!isInfinite || !std::isfinite(number)) continue;
    const uint16_t sign = halves[i] & ~kMagnitudeMask;
    const uint16_t magnitude = std::abs(number) < 2 * 65504 ? k65504 : substituteForLarge;
    halves[i] = sign | magnitude;
  }
}

// Replaces the halves that have become 0 although their floats aren't 0. They become the smallest
// number above 0, or the largest one below it.
void ReplaceZeros(const void* floats, llvm::MutableArrayRef<uint16_t> halves) {
  for (size_t i = 0; i < halves.size(); ++i) {
    const bool isZero = (halves[i] & kMagnitudeMask) == 0;
    const bool wasZero = LoadFloat(floats, i) == 0;
    halves[i] |= isZero && !wasZero ? kSmallest : 0;  // keeps the sign
  }
}

// `halves` are the elements of a constant in half precision, made from `floats`. Some may have
// become infinite or 0 although their floats are neither. The network could compute NaN with them:
// many networks multiply a -1e9 by the zeros of a mask, or add 1e-12 to a divisor so that it isn't
// 0. So this function replaces most of them by large or small finite numbers. `uses` are the
// operands that read the constant: divisors may stay infinite, and factors may stay 0.
void CorrectExtremeHalves(const void* floats, llvm::MutableArrayRef<uint16_t> halves,
                          const UseList<Tensor>& uses) {
  if (HasInfiniteNumber(halves)) {
    ReplaceInfiniteNumbers(floats, halves, GetSubstituteForLarge(uses));
  }

  // Numbers that have become 0 because they are too small for half precision are replaced, unless
  // the constant holds factors. Such small factors hardly matter in a sum of products, and filters
  // compress better with more zeros.
  const bool areFactors = llvm::all_of(uses, IsFactor);
  if (!areFactors) ReplaceZeros(floats, halves);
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

// Changes the Float32 inputs of the graph to Float16. An input stays Float32 if no layer reads it,
// or if it is only used as the boxes of CropAndResizeLayers.
void ConvertInputs(Graph& graph) {
  for (Layer& layer : graph) {
    for (const InputLink& operand : layer.GetInputs()) {
      Tensor* tensor = operand.Get();
      const bool isFloat32Input =
          tensor && tensor->IsInput() && tensor->shape.type == DataType::Float32;
      if (isFloat32Input && !IsBoxes(operand)) tensor->shape.type = DataType::Float16;
    }
  }
}

// Lets layers read Float16 constants instead of Float32 ones. The boxes of a CropAndResizeLayer
// stay Float32, because their coordinates need the precision.
void ConvertConstants(Graph& graph) {
  ConstantConversions conversions(graph.GetContext());
  for (Layer& layer : graph) {
    for (const InputLink& operand : layer.GetInputs()) {
      Constant* constant = AsConstant(operand.Get());
      const bool isFloat32 = constant && constant->shape.type == DataType::Float32;
      if (!isFloat32 || IsBoxes(operand)) continue;

      Constant* converted = conversions.Add(*constant);
      if (!converted) continue;  // the constant has no data
      constant->ReplaceUsesIf(converted, [](const InputLink& use) { return !IsBoxes(use); });
    }
  }
  conversions.Run();  // gives the new constants their data
}

void ConvertResults(Graph& graph) {
  for (Layer& layer : graph) {
    for (OpResult& result : layer.GetOutputs()) {
      if (result.shape.type == DataType::Float32) result.shape.type = DataType::Float16;
    }
  }
}

// An If or While layer runs `graph`, and its operands are Float16 now. So the inputs of the graph
// must be Float16, too, even if they hold the boxes of a CropAndResizeLayer. Targets need Float32
// for these, so this function lets the CropAndResizeLayer read a copy that is converted back.
void ConvertBoxesOfInnerGraph(Graph& graph) {
  for (Layer& layer : graph) {
    if (!layer.Is<CropAndResizeLayer>()) continue;
    InputLink& boxes = layer.GetInputs()[kBoxes];
    Tensor* input = boxes.Get();
    if (!input->IsInput() || !IsFloat(input->shape.type)) continue;
    input->shape.type = DataType::Float16;
    GraphBuilder builder = GraphBuilder::Before(graph.GetContext(), layer);
    boxes.Set(
        builder.Create<CastLayer>(Shape(DataType::Float32, input->shape), {input})->GetOutput());
  }
}

}  // namespace

// Changes the Float32 tensors of a graph to Float16, for callers that allow the lower precision.
// Inputs and constants that hold the coordinates of boxes can stay Float32.
bool ConvertFloat32ToFloat16Pass::Run(Graph& graph) {
  const auto* info = FindCompletedPass<ModuleInfoPass>(completedPasses);

  // If the network has both Float32 and Float16 among its inputs and outputs, it stays as it is.
  // To change it, this pass would have to set `ioRelaxed`. The compiler would then declare all
  // Float16 inputs and outputs as Float32, even those that the caller passes as Float16.
  if (info && info->ForbidsFloat16()) {
    LogInfo("Disable --relax-fp32 since there are fp16 inputs or outputs");
    return true;
  }

  // The caller still passes Float32 inputs and outputs, although they become Float16 in the graph.
  // `ioRelaxed` tells the compiler to convert them.
  if (info && info->hasFloat32IO) ioRelaxed = true;

  ConvertInputs(graph);
  ConvertConstants(graph);
  ConvertResults(graph);
  if (!graph.IsMain()) ConvertBoxesOfInnerGraph(graph);
  return true;
}

}  // namespace quiren::qir
