#include "proprietary/backends/img/IMGSupportChecker.h"

#include "proprietary/backends/img/IMGDnn.h"
#include "qir/LayerQueries.h"
#include "qir/ShapeDerivation.h"

namespace quiren::img {
namespace {

using namespace qir;

constexpr uint32_t kMaxRank = TensorDescriptor::kMaxRank;
constexpr char kTooManyDimensions[] = "unsupported number of dimensions";

// Returns whether an optional operand is present and may have values other than 0.
bool MayBeNonZero(const Tensor* operand) {
  if (!operand || operand->IsInvalid()) return false;
  const Constant* constant = AsConstant(operand);
  return !constant || !constant->data || HasNonZeroData(*constant);
}

// Returns whether the axes of the layer exist, and its output has as many elements as there are
// means. The dimensions of the output don't matter, since IMGDnn reshapes the means.
bool HasValidOutputSize(const MeanLayer& layer) {
  Dimensions reduced = layer.GetInput(0)->shape;
  for (const uint32_t axis : CountAxesFromFirst(layer)) {
    if (axis >= reduced.GetRank()) return false;
    reduced[axis] = 1;
  }
  return reduced.GetNumElements64() == layer.GetOutput()->shape.GetNumElements64();
}

// Returns whether the library's output will have the shape that the graph states. For most kinds
// the library derives the shape from the operands.
bool WillHaveStatedShape(const Layer& layer) {
  if (const auto* mean = layer.As<MeanLayer>()) return HasValidOutputSize(*mean);
  // For these kinds, the library is told the shape of the output.
  if (layer.Is<FullyConnectedLayer, ReshapeLayer, ResizeLayer, StridedSliceLayer>()) {
    return true;
  }
  const auto results = DeriveOutputShapes(layer);
  return results && results->front() == layer.GetOutput()->shape.dims();
}

// Returns a feature of the layer that the GPU vendor's library doesn't support, as a text for a
// message, or nullptr if there is none. Mostly, the library needs constants where the layer has
// values that are only known at run time.
const char* FindUnsupportedFeature(const Layer& layer) {
  const auto isNotConstant = [&](uint32_t i) {  // of the operand at position `i`
    return GetConstantValues<int32_t>(layer.GetInput(i)).empty();
  };
  switch (layer.GetKind()) {
    case LayerKind::PadLayer:
      if (isNotConstant(1)) return "paddings that aren't constant";
      return MayBeNonZero(layer.GetInput(2)) ? "pad value other than zero" : nullptr;
    case LayerKind::BatchToSpaceLayer:
      if (isNotConstant(1)) return "block size that isn't constant";
      return MayBeNonZero(layer.GetInput(2)) ? "crops" : nullptr;
    case LayerKind::SpaceToBatchLayer:
      return isNotConstant(1) || isNotConstant(2) ? "block size or paddings that aren't constant"
                                                  : nullptr;
    case LayerKind::StridedSliceLayer:
      return isNotConstant(1) || isNotConstant(2) ? "begin or stride that isn't constant" : nullptr;
    case LayerKind::TransposeLayer:
      return isNotConstant(1) ? "permutation that isn't constant" : nullptr;
    case LayerKind::MeanLayer:
      return isNotConstant(1) ? "axes that aren't constant" : nullptr;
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

// Decides whether the GPU vendor's library can run the layer, and tells why if not. It checks the
// kind of the layer, then the types and ranks of its tensors, and last its parameters and shapes.
void IMGSupportChecker::VisitLayer(const Layer& layer) {
  Report report(*this);
  const IMGDnn::Conversion* conversion = IMGDnn::FindConversion(layer.GetKind());
  if (!conversion) return report.Reject("unsupported operation");

  // Each operand must have the type of the first one, or be Int32, as axes and paddings are.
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
    const bool hasValidType = operand->shape.type == type || operand->shape.type == DataType::Int32;
    if (!hasValidType) return rejectType(*operand);
    if (operand->shape.GetRank() > kMaxRank) return report.Reject("{}", kTooManyDimensions);
  }
  if (layer.GetOutput()->shape.GetRank() > kMaxRank) {
    return report.Reject("{}", kTooManyDimensions);
  }

  // The library gives the output the type of the first operand.
  if (!layer.Is<DequantizeLayer>() &&
      layer.GetOutput()->shape.type != layer.GetInput(0)->shape.type) {
    return rejectType(*layer.GetOutput());
  }

  if (!VerifyNoDynamicShape(layer)) return report.Reject("unsupported dynamic shape");
  if (const char* feature = FindUnsupportedFeature(layer)) {
    return report.Reject("unsupported {}", feature);
  }
  if (!WillHaveStatedShape(layer)) report.Reject("unsupported extents of the result");
}

}  // namespace quiren::img
