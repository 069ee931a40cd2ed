#include "proprietary/backends/gpu/GPUSupportChecker.h"

#include <algorithm>

#include "proprietary/backends/gpu/ArmnnLibManager.h"
#include "proprietary/backends/gpu/NetworkConversion.h"
#include "qir/LayerQueries.h"

namespace quiren::gpu {
namespace {

using namespace qir;

// Returns whether an input or output of the layer has more than `rank` dimensions.
bool HasHigherRank(const Layer& layer, uint32_t rank) {
  const auto isHigher = [rank](const Tensor* tensor) {
    return tensor && tensor->shape.GetRank() > rank;
  };
  return std::ranges::any_of(layer.GetInputTensors(), isHigher) ||
         std::ranges::any_of(layer.GetOutputs(),
                             [&](const OpResult& result) { return isHigher(&result); });
}

// Checks the rules that hold for all kinds of layers, and rejects a layer that breaks one. The
// outputs must have certain types. No input or output may have too many dimensions, or an extent
// that is only known at run time.
void CheckCommon(const Layer& layer, SupportChecker::Report& report) {
  constexpr uint32_t kMaxRank = ArmnnTensorInfo::kMaxRank;
  constexpr DataType kOutputTypes[] = {DataType::Float16, DataType::Float32, DataType::Int32,
                                       DataType::Boolean};
  for (const OpResult& output : layer.GetOutputs()) {
    const DataType type = output.shape.type;
    if (std::ranges::find(kOutputTypes, type) != std::end(kOutputTypes)) continue;
    report.Reject("unsupport data type: {}", GetBaseTypeName(type));
    break;
  }
  if (!VerifyNoDynamicShape(layer)) report.Reject("Dynamic shape not supported.");
  if (HasHigherRank(layer, kMaxRank)) report.Reject("Rank > {} is not supported.", kMaxRank);
}

bool IsFloat(const Tensor* tensor) {
  return tensor &&
         (tensor->shape.type == DataType::Float32 || tensor->shape.type == DataType::Float16);
}

// Returns why the GPU can't run the layer, as a text for the log, or nullptr if this function finds
// no reason. FindProblem checks more rules, and asks the ArmNN wrapper library, which runs layers
// on the GPU.
const char* FindKindProblem(const Layer& layer) {
  if (layer.Is<Conv2DLayer, DepthwiseConv2DLayer, GroupConv2DLayer, TransposeConv2DLayer,
               FullyConnectedLayer>()) {
    if (layer.HasDynamicWeight()) return "DynamicWeight is unsupported.";
    if (!layer.GetConstBias()) return "bias should be constant.";
  }
  if (const auto* deconvolution = layer.As<TransposeConv2DLayer>()) {
    if (deconvolution->dilationRate != NNSize{1, 1}) return "Dilation is unsupported.";
  }
  constexpr uint32_t kSlopes = 1;  // position of the operand
  if (layer.Is<PReluLayer>() && !layer.GetInput(kSlopes)->IsConstant()) {
    return "alpha should be a constant tensor.";
  }
  if (layer.Is<ArgMinMaxBase>() && layer.GetInput(0)->shape.IsQuantized()) {
    return layer.Is<ArgMaxLayer>() ? "ArgMax doesn't support the quant datatype"
                                   : "ArgMin doesn't support the quant datatype";
  }
  if (HasScaledIntegers(layer)) return "Operation doesn't support INT32 with a scale";
  constexpr uint32_t kBlockSizes = 1;  // position of the operand
  if (layer.Is<SpaceToBatchLayer>() && !AsConstant(layer.GetInput(kBlockSizes))) {
    return "Block sizes can't be dynamic.";
  }
  if (layer.Is<InstanceNormLayer>()) {
    constexpr uint32_t kGamma = 1, kBeta = 2;  // positions of operands
    if (!IsFloat(layer.GetInput(kGamma))) return "Unsupported gamma tensor type";
    if (!IsFloat(layer.GetInput(kBeta))) return "Unsupported beta tensor type";
  }
  if (layer.Is<ReshapeLayer>()) {
    if (layer.GetInput(0)->shape.empty()) return "Input Rank < 1 is not supported.";
    if (layer.GetOutput()->shape.empty()) return "Output Rank < 1 is not supported.";
  }
  if (const auto* resize = layer.As<ResizeLayer>()) {
    if (resize->alignCorners || resize->halfPixelCenters) {
      return "ArmNN doesn't support align corners and half pixel centers";
    }
  }
  return nullptr;
}

// Returns a text for the log if the ArmNN wrapper library can't take an operand, mostly because of
// its data type, or nullptr if it can take them all.
const char* FindTypeProblem(const Layer& layer, llvm::ArrayRef<const Tensor*> operands) {
  const auto hasType = [](const Tensor* operand) {
    return ToArmnnTensorInfo(operand).dataType != ArmnnDataType::kNone;
  };
  if (std::ranges::all_of(operands, hasType)) return nullptr;
  // These kinds have always had a shorter message.
  const bool hasShortMessage =
      layer.Is<ElementWiseAddLayer, ElementWiseDivLayer, LSTMLayer, QLSTMLayer>();
  return hasShortMessage ? "Invalid datatype" : "Invalid datatype for ArmNN";
}

// Returns whether a PadLayer gives its border a value that the ArmNN wrapper library can't take.
// Returns false for all other layers.
bool HasInvalidPadValue(const Layer& layer) {
  const auto* pad = layer.As<PadLayer>();
  return pad && !GetPadValue(*pad);
}

// Returns why the GPU can't run a layer that CheckCommon has accepted, as a text for the log, or
// nullptr if it can. `operands` are those of GetArmnnOperands. Only the first problem is logged.
const char* FindProblem(const Layer& layer, llvm::ArrayRef<const Tensor*> operands) {
  if (const char* problem = FindKindProblem(layer)) return problem;
  if (const char* problem = FindTypeProblem(layer, operands)) return problem;

  // These two rules follow the check of the data types, so that the log names a wrong type first.
  if (HasInvalidPadValue(layer)) return "Operation has invalid inputs: type mismatch";
  const auto* split = layer.As<SplitLayer>();
  if (split && !split->equalSize) return "Tensor should be split into equal size";

  // The layer breaks no rule, so ask the library.
  if (!ArmnnLibManager::GetInstance() || !VerifyArmnnLayer(layer)) {
    return "Unsupported operation in ArmNN";
  }
  return nullptr;
}

}  // namespace

void GPUSupportChecker::VisitLayer(const Layer& layer) {
  const auto operands = GetArmnnOperands(layer);
  if (!operands) return SupportChecker::VisitLayer(layer);
  Report report(*this);
  CheckCommon(layer, report);
  if (!report.IsSupported()) return;
  if (const char* problem = FindProblem(layer, *operands)) report.Reject("{}", problem);
}

}  // namespace quiren::gpu
