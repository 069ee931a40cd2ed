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

// Returns whether the layer's output has the shape that the library will derive from the operands.
// For some kinds, only the number of elements is checked, or nothing.
bool HasShapeThatLibraryDerives(const Layer& layer) {
  if (const auto* mean = layer.As<MeanLayer>()) return HasValidOutputSize(*mean);
  // The output shapes of these kinds aren't checked. For a ReshapeLayer, this backend passes the
  // shape of the output to the library. For a ResizeLayer, it passes the height and the width, and
  // for a StridedSliceLayer the end of the slice.
  if (layer.Is<FullyConnectedLayer, ReshapeLayer, ResizeLayer, StridedSliceLayer>()) {
    return true;
  }
  const auto results = DeriveOutputShapes(layer);
  return results && results->front() == layer.GetOutput()->shape.dims();
}

// Returns whether the window of a convolution or a pool is larger than the image with its padding.
// If it exceeds the image by less than the stride, the layer has a result of one row or column, but
// the library derives none.
bool HasWindowBeyondImage(const Layer& layer) {
  NNSize window;
  NNPadding padding;
  if (const auto* convolution = layer.As<Conv2DBase>()) {
    constexpr uint32_t kFilter = 1;  // operand
    const Dimensions& filter = layer.GetInput(kFilter)->shape;
    const NNSize& dilation = convolution->dilationRate;
    window = {.width = (filter[Dimensions::W] - 1) * dilation.width + 1,
              .height = (filter[Dimensions::H] - 1) * dilation.height + 1};
    padding = convolution->padding;
  } else if (const auto* pool = layer.As<Pool2DBase>()) {
    window = pool->filterShape;
    padding = pool->padding;
  } else {
    return false;
  }
  const Dimensions& image = layer.GetInput(0)->shape;
  return window.width > image[Dimensions::W] + padding.left + padding.right ||
         window.height > image[Dimensions::H] + padding.top + padding.bottom;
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

std::string DescribeWrongType(const Tensor& tensor) {
  return fmt::format("unsupported data type: {}", GetBaseTypeName(tensor.shape.type));
}

// Returns a message if the library doesn't support the data type or the number of dimensions of one
// of the layer's tensors. Returns an empty text if there is no problem. `takesInt32` tells whether
// the library can compute this kind of layer with Int32 data, too.
std::string FindTensorProblem(const Layer& layer, bool takesInt32) {
  const Tensor &data = *layer.GetInput(0), &output = *layer.GetOutput();
  const DataType type = data.shape.type;
  const bool isFloat = type == DataType::Float16 || type == DataType::Float32;
  const bool isSupportedInteger = type == DataType::Int32 && takesInt32;
  if (!isFloat && !isSupportedInteger) return DescribeWrongType(data);

  // Each operand must have the type of the first one, or be Int32, as axes and paddings are.
  for (const Tensor* operand : layer.GetInputTensors()) {
    if (!operand || operand->IsInvalid()) continue;  // an optional operand that is left out
    const DataType operandType = operand->shape.type;
    if (operandType != type && operandType != DataType::Int32) return DescribeWrongType(*operand);
    if (operand->shape.GetRank() > kMaxRank) return kTooManyDimensions;
  }
  if (output.shape.GetRank() > kMaxRank) return kTooManyDimensions;

  // The library gives the output the type of the first operand, unless the layer converts types.
  const bool convertsTypes = layer.Is<DequantizeLayer>();
  if (!convertsTypes && output.shape.type != type) return DescribeWrongType(output);
  return "";
}

}  // namespace

// Decides whether the GPU vendor's library can run the layer, and tells the first reason if not.
void IMGSupportChecker::VisitLayer(const Layer& layer) {
  Report report(*this);  // accepts the layer, unless Reject() is called below
  const IMGDnn::Conversion* conversion = IMGDnn::FindConversion(layer.GetKind());
  if (!conversion) return report.Reject("unsupported operation");
  const std::string tensorProblem = FindTensorProblem(layer, conversion->takesInt32);
  if (!tensorProblem.empty()) return report.Reject("{}", tensorProblem);
  if (!VerifyNoDynamicShape(layer)) return report.Reject("unsupported dynamic shape");
  if (const char* feature = FindUnsupportedFeature(layer)) {
    return report.Reject("unsupported {}", feature);
  }
  // The library derives the shape of most results itself. It must agree with the graph.
  if (!HasShapeThatLibraryDerives(layer) || HasWindowBeyondImage(layer)) {
    report.Reject("unsupported extents of the result");
  }
}

}  // namespace quiren::img
