#include "proprietary/backends/img/IMGSupportChecker.h"

#include "proprietary/backends/img/IMGDnn.h"
#include "qir/LayerQueries.h"
#include "qir/ShapeDerivation.h"

namespace quiren::img {
namespace {

using namespace qir;

constexpr uint32_t kMaxRank = TensorDescriptor::kMaxRank;
constexpr char kTooManyDimensions[] = "unsupported number of dimensions";

// An operand that the layer has, and the library only takes as zeros.
bool MayBeNonZero(const Tensor* operand) {
  if (!operand || operand->IsInvalid()) return false;
  const Constant* constant = AsConstant(operand);
  return !constant || !constant->data || HasNonZeroData(*constant);
}

// All axes are there, and the result has as many elements as the others leave. It may have any
// extents: a reshape stands behind it.
bool HasMeans(const MeanLayer& layer) {
  Dimensions kept = layer.GetInput(0)->shape;
  for (const uint32_t axis : CountAxesFromFirst(layer)) {
    if (axis >= kept.GetRank()) return false;
    kept[axis] = 1;
  }
  return kept.GetNumElements64() == layer.GetOutput()->shape.GetNumElements64();
}

// The library gives a result the extents that follow from the operands; only for the kinds here it
// is told those that the graph states.
bool HasStatedExtents(const Layer& layer) {
  if (const auto* mean = layer.As<MeanLayer>()) return HasMeans(*mean);
  if (layer.Is<FullyConnectedLayer, ReshapeLayer, ResizeLayer, StridedSliceLayer>()) {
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
  const IMGDnn::Conversion* conversion = IMGDnn::FindConversion(layer.GetKind());
  if (!conversion) return report.Reject("unsupported operation");
  const auto rejectType = [&](const Tensor& tensor) {
    report.Reject("unsupported data type: {}", GetBaseTypeName(tensor.shape.type));
  };
  const DataType type = layer.GetInput(0)->shape.type;
  if (type != DataType::Float16 && type != DataType::Float32 &&
      !(type == DataType::Int32 && conversion->takesInt32)) {
    return rejectType(*layer.GetInput(0));
  }
  for (const Tensor* operand : layer.GetInputTensors()) {
    if (!operand || operand->IsInvalid()) continue;
    const bool isKnown = operand->shape.type == type || operand->shape.type == DataType::Int32;
    if (!isKnown) return rejectType(*operand);
    if (operand->shape.GetRank() > kMaxRank) return report.Reject("{}", kTooManyDimensions);
  }
  if (layer.GetOutput()->shape.GetRank() > kMaxRank) {
    return report.Reject("{}", kTooManyDimensions);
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
