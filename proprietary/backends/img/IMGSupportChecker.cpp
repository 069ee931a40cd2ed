#include "proprietary/backends/img/IMGSupportChecker.h"

#include "proprietary/backends/img/IMGDnn.h"
#include "qir/LayerQueries.h"
#include "qir/ShapeDerivation.h"

namespace quiren::img {
namespace {

using namespace qir;

enum class Rule { kUnsupported, kAnyInput, kFloatInput };

Rule GetRule(LayerKind kind) {
  switch (kind) {
    case LayerKind::ReLULayer:
    case LayerKind::ReLU1Layer:
    case LayerKind::ReLU6Layer:
    case LayerKind::SigmoidLayer:
    case LayerKind::TanhLayer:
    case LayerKind::ConcatLayer:
    case LayerKind::Conv2DLayer:
    case LayerKind::DepthwiseConv2DLayer:
    case LayerKind::FullyConnectedLayer:
    case LayerKind::ElementWiseAddLayer:
    case LayerKind::ElementWiseDivLayer:
    case LayerKind::ElementWiseMaxLayer:
    case LayerKind::ElementWiseMinLayer:
    case LayerKind::ElementWiseMulLayer:
    case LayerKind::ElementWiseSubLayer:
    case LayerKind::PadLayer:
    case LayerKind::AvgPool2DLayer:
    case LayerKind::L2Pool2DLayer:
    case LayerKind::MaxPool2DLayer:
    case LayerKind::MeanLayer:
      return Rule::kAnyInput;
    case LayerKind::PReluLayer:
    case LayerKind::SoftMaxLayer:
    case LayerKind::BatchToSpaceLayer:
    case LayerKind::DepthToSpaceLayer:
    case LayerKind::DequantizeLayer:
    case LayerKind::ReshapeLayer:
    case LayerKind::ResizeLayer:
    case LayerKind::FloorLayer:
    case LayerKind::StridedSliceLayer:
    case LayerKind::SpaceToBatchLayer:
    case LayerKind::SpaceToDepthLayer:
    case LayerKind::TransposeLayer:
      return Rule::kFloatInput;
    default:
      return Rule::kUnsupported;
  }
}

bool IsPlainFloat(DataType type) { return type == DataType::Float16 || type == DataType::Float32; }

// Scales and zero points of results never reach the library.
bool CanDescribe(const Tensor& tensor) {
  return !tensor.shape.IsQuantized() && GetTensorType(tensor.shape).has_value();
}

// An operand that the layer has, and the library only takes as zeros.
bool MayBeNonZero(const Tensor* operand) {
  if (!operand || operand->IsInvalid()) return false;
  const Constant* constant = AsConstant(operand);
  return !constant || !constant->data || HasNonZeroData(*constant);
}

// The library gives a result the extents that follow from the operands; only for the kinds here it
// is told those that the graph states.
bool HasStatedExtents(const Layer& layer) {
  if (layer.Is<FullyConnectedLayer, MeanLayer, ReshapeLayer, ResizeLayer, StridedSliceLayer>()) {
    return true;
  }
  const auto results = DeriveOutputShapes(layer);
  return results && results->front() == layer.GetOutput()->shape.dims();
}

// What of the layer the library can't do, or null.
const char* FindUnsupported(const Layer& layer) {
  const auto isOpen = [&](uint32_t i) {
    return GetConstantValues<int32_t>(layer.GetInput(i)).empty();
  };
  switch (layer.GetKind()) {
    case LayerKind::PadLayer:
      if (isOpen(1)) return "paddings that aren't constant";
      return MayBeNonZero(layer.GetInput(2)) ? "pad value other than zero" : nullptr;
    case LayerKind::BatchToSpaceLayer:
      if (isOpen(1)) return "block size that isn't constant";
      return MayBeNonZero(layer.GetInput(2)) ? "crops" : nullptr;
    case LayerKind::SpaceToBatchLayer:
      return isOpen(1) || isOpen(2) ? "block size or paddings that aren't constant" : nullptr;
    case LayerKind::StridedSliceLayer:
      return isOpen(1) || isOpen(2) ? "begin or stride that isn't constant" : nullptr;
    case LayerKind::TransposeLayer:
      return isOpen(1) ? "permutation that isn't constant" : nullptr;
    case LayerKind::MeanLayer:
      return isOpen(1) ? "axes that aren't constant" : nullptr;
    case LayerKind::ResizeLayer: {
      const auto& resize = *layer.As<ResizeLayer>();
      return resize.alignCorners || resize.halfPixelCenters
                 ? "aligned corners or half pixel centers"
                 : nullptr;
    }
    default:
      return nullptr;
  }
}

}  // namespace

void IMGSupportChecker::VisitLayer(const Layer& layer) {
  Report report(*this);
  const Rule rule = GetRule(layer.GetKind());
  if (rule == Rule::kUnsupported) return report.Reject("unsupported operation");
  const auto rejectType = [&](const Tensor& tensor) {
    report.Reject("unsupported data type: {}", GetBaseTypeName(tensor.shape.type));
  };
  if (rule == Rule::kFloatInput && !IsPlainFloat(layer.GetInput(0)->shape.type)) {
    return rejectType(*layer.GetInput(0));
  }
  for (const Tensor* input : layer.GetInputTensors()) {
    if (input && !input->IsInvalid() && !CanDescribe(*input)) return rejectType(*input);
  }
  for (const Tensor& output : layer.GetOutputs()) {
    if (!CanDescribe(output)) return rejectType(output);
  }
  // The library gives a result the type of the operands.
  if (!layer.Is<DequantizeLayer>() &&
      layer.GetOutput()->shape.type != layer.GetInput(0)->shape.type) {
    return rejectType(*layer.GetOutput());
  }
  if (!VerifyNoDynamicShape(layer)) return report.Reject("unsupported dynamic shape");
  if (const char* feature = FindUnsupported(layer)) {
    return report.Reject("unsupported {}", feature);
  }
  if (!HasStatedExtents(layer)) report.Reject("unsupported extents of the result");
}

}  // namespace quiren::img
