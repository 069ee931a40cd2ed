#include "compiler/graphite/Tiler.h"

#include <cmath>

namespace quiren::compiler::graphite {

using qir::Dimensions;
using qir::Layer;
using qir::Tensor;

namespace {

// Positions of operands.
constexpr uint32_t kFilter = 1;       // of convolutions
constexpr uint32_t kSlopes = 1;       // of PReluLayer
constexpr uint32_t kExponent = 1;     // of PowLayer
constexpr uint32_t kPermutation = 1;  // of TransposeLayer
constexpr uint32_t kReducedAxes = 1;  // of MeanLayer
constexpr uint32_t kBegins = 1;       // of SliceLayer and StridedSliceLayer
constexpr uint32_t kSteps = 2;        // of StridedSliceLayer

// Returns whether cost models know layers whose results have this type.
bool IsKnownType(qir::DataType type) {
  using enum qir::DataType;
  return llvm::is_contained(std::array{Int8, UInt8, Int16, Int32, Float16, Float32},
                            BaseType(type));
}

// Returns the values of a constant operand.
llvm::ArrayRef<int32_t> GetInts(const Layer& layer, uint32_t operand) {
  return qir::GetConstantValues<int32_t>(layer.GetInput(operand));
}

// Returns whether every tile of a convolution or a pooling layer reads at least one pixel. So no
// window may lie in the padding alone, and the windows of a transposed convolution must leave no
// gaps in the result.
bool CanCutWindows(const Layer& layer, Axis axis) {
  const std::optional<Window> window = GetWindow(layer, axis);
  if (!window) return true;
  if (window->stride == 0) return false;  // one window over the whole image
  return window->isTransposed ? window->reach >= window->stride
                              : std::max(window->before, window->after) < window->reach;
}

bool CanCutResize(const Layer& layer, Axis axis) {
  if (axis == Dimensions::N || axis == Dimensions::C) return true;
  const Dimensions &from = layer.GetInput(0)->shape, &to = layer.GetOutput()->shape;
  const bool getsLower = from[Dimensions::H] > to[Dimensions::H];
  const bool getsNarrower = from[Dimensions::W] > to[Dimensions::W];
  return from[axis] > 1 && to[axis] > 1 && getsLower == getsNarrower;
}

// Returns whether tiles that are cut along `axis` can get their parts of an operand. What a tile
// needs of it depends on the operand's role: its own part of the data, the parameters of its
// channels, or all of a constant.
bool CanCutOperand(const Layer& layer, uint32_t operand, Axis axis) {
  const Tensor* tensor = layer.GetInput(operand);
  if (!tensor || tensor->IsInvalid() || tensor->shape.IsDynamic()) return false;
  if (axis == Dimensions::C && tensor->shape.IsPerChannelQuantized()) return false;

  // Data must have four axes, like the result. Some layers can also read a single number.
  const OperandRole role = GetOperandRole(layer, operand);
  if (role == OperandRole::kData) {
    const bool canBeSingleNumber = layer.Is<qir::ElementWiseBase, qir::PowLayer>();
    return tensor->shape.GetRank() == 4 || (canBeSingleNumber && HasSingleElement(tensor->shape));
  }

  // All other operands must be constants whose values are known.
  const qir::Constant* constant = AsConstant(tensor);
  if (!constant || !constant->data) return false;
  if (role == OperandRole::kWhole) {
    // It is read as a list of 32-bit integers, such as the order of the axes in a transposition.
    return BaseType(constant->shape.type) == qir::DataType::Int32 &&
           !constant->GetValues<int32_t>().empty();
  }

  // A parameter has either one value for all channels, or a value or a filter for each channel.
  const auto channelAxis = GetChannelAxis(layer, *constant);
  if (!channelAxis) return true;
  const uint32_t channels = layer.GetOutput()->shape[Dimensions::C];
  const bool isFilter = layer.Is<qir::ConvolutionBase>() && operand == kFilter;
  return constant->shape[*channelAxis] == channels &&
         (isFilter || constant->shape.GetNumElements64() == channels);
}

// Returns the part of an image that the windows of `result` cover, and how much padding they cover
// at both ends. The image has `extent` rows or columns.
Reading ReadWindows(const Window& window, uint32_t extent, Range result) {
  // The windows cover the rows (or columns) from `begin` to `end`.
  const int64_t stride = window.stride;
  const int64_t begin = stride * result.begin - window.before;
  const int64_t lastWindow = begin + stride * int64_t{result.size - 1};
  const int64_t end = lastWindow + window.reach;

  // Only the rows from `imageBegin` to `imageEnd` belong to the image. The others are padding.
  const int64_t imageBegin = std::max<int64_t>(begin, 0);
  const int64_t imageEnd = std::min<int64_t>(end, extent);
  const Range part = {uint32_t(imageBegin), uint32_t(imageEnd - imageBegin)};
  return {part, uint32_t(imageBegin - begin), uint32_t(end - imageEnd)};
}

// Returns the part of an image from which a transposed convolution computes `result`. Each pixel i
// is multiplied by the filter, and the products are added to a window of the result: `reach`
// positions from i * stride - before on. The windows of the first and the last pixel can reach
// beyond `result`. What lies there is cut off, and returned as the padding.
//
// With stride 2, reach 3 and no padding, the windows of the pixels 1 to 3 are [2, 5), [4, 7) and
// [6, 9). The result [4, 8) needs these pixels, with padding 2 before it and 1 behind it.
Reading ReadTransposedWindows(const Window& window, uint32_t extent, Range result) {
  // Count the positions of the result from the start of pixel 0's window. Then the window of pixel
  // i starts at i * stride, and `result` has the positions from `begin` to `end`.
  const int64_t stride = window.stride;
  const int64_t begin = int64_t{result.begin} + window.before;
  const int64_t end = begin + result.size;

  // Find the first and the last pixel of the image whose windows overlap `result`. Such a window
  // starts at `lowestStart` or later, and before `end`.
  const int64_t lastOfImage = extent - 1;
  const int64_t lowestStart = std::max<int64_t>(begin + 1 - window.reach, 0);
  const int64_t first = std::min((lowestStart + stride - 1) / stride, lastOfImage);
  const int64_t last = std::min((end - 1) / stride, lastOfImage);

  // Find out how far the windows of these two pixels reach beyond `result`.
  const int64_t excessBefore = begin - first * stride;
  const int64_t excessAfter = last * stride + window.reach - end;
  const Range part = {uint32_t(first), uint32_t(last - first + 1)};
  return {part, uint32_t(excessBefore), uint32_t(excessAfter)};
}

// Returns whether the layer reads all positions of an operand along `axis` for each part of its
// result. The operand has `extent` positions there.
bool ReadsAllPositions(const Layer& layer, uint32_t extent, Axis axis) {
  // Element-wise layers repeat an operand that has a single position.
  if (extent == 1 && layer.Is<qir::ElementWiseBase, qir::PowLayer>()) return true;

  // Convolutions add up all channels, but for depthwise ones.
  return axis == Dimensions::C && layer.Is<qir::ConvolutionBase>() &&
         !layer.Is<qir::DepthwiseConv2DLayer>();
}

// Returns which part of its operand a slice reads to compute the part `result` of its result. A
// strided slice only takes every n-th position of this part.
Range ReadSlice(const Layer& layer, Axis axis, Range result) {
  const uint32_t step = layer.Is<qir::StridedSliceLayer>() ? GetInts(layer, kSteps)[axis] : 1;
  const uint32_t begin = GetInts(layer, kBegins)[axis] + step * result.begin;
  return {begin, step * (result.size - 1) + 1};
}

// ZUNA 3.0 finds the pixels that a resize reads in steps of 2^-23 rows or columns.
constexpr int kStepBits = 23;
// Converts a number of rows or columns to steps of 2^-23 rows or columns, and rounds away from
// zero.
int64_t ToSteps(double value) {
  const double steps = value * (1 << kStepBits);
  return static_cast<int64_t>(steps > 0 ? std::ceil(steps) : std::floor(steps));
}

// Tells where in its operand a resize reads to compute a pixel, along H or W.
struct PixelSteps {
  PixelSteps(const qir::ResizeLayer& layer, Axis axis) {
    const uint32_t from = layer.GetInput(0)->shape[axis], to = layer.GetOutput()->shape[axis];
    if (!layer.alignCorners) {
      scale = double(from) / to;
    } else if (to != 1) {
      scale = double(from - 1) / (to - 1);
    }
    if (layer.halfPixelCenters) {
      offset = scale / 2 - (layer.mode == qir::ResizeMode::kBilinear ? 0.5 : 0);
    }
  }
  // Returns where the operand is read for `pixel`, in steps of 2^-23 rows or columns.
  int64_t GetPosition(uint32_t pixel) const { return pixel * ToSteps(scale) + ToSteps(offset); }

  // The distance from one pixel to the next, and the position of the first one, in rows or columns
  // of the operand.
  double scale = 0, offset = 0;
};

}  // namespace

// Returns whether a layer can be computed in tiles that are cut along `axis`.
bool Tiler::CanTile(const Layer& layer, Axis axis) const {
  // HasExpectedLinks checks the numbers of operands and results: damaged files can have wrong ones.
  if (!HasExpectedLinks(layer) || !layer.HasSingleOutput() || layer.GetNumInputs() == 0) {
    return false;
  }
  const qir::Shape& result = layer.GetOutput()->shape;
  if (result.GetRank() != 4 || result.IsDynamic() || !IsKnownType(result.type)) return false;

  // Only ZUNA computes tiles: no other target may have been chosen for the layer.
  const TargetId::Kind target = GetLayerPlanInfo(layer).target;
  const bool isZuna = target >= TargetId::ZUNA_1_0;  // the versions of ZUNA are the last targets
  if (target != TargetId::UnknownTarget && !isZuna) return false;
  for (uint32_t i = 0; i < layer.GetNumInputs(); ++i) {
    if (!CanCutOperand(layer, i, axis)) return false;
  }

  // A layer that already computes a part of a resized image can't be cut again.
  const bool isPixelAxis = axis == Dimensions::H || axis == Dimensions::W;
  return CanCutKind(layer, axis) && !(isPixelAxis && HasResizeParameter(layer));
}

bool Tiler::CanCutKind(const Layer& layer, Axis axis) const {
  using namespace qir;  // NOLINT: fifty kinds
  const bool isBatch = axis == Dimensions::N;
  const Shape &from = layer.GetInput(0)->shape, &to = layer.GetOutput()->shape;
  switch (layer.GetKind()) {
    case LayerKind::ReLULayer:
    case LayerKind::ReLU1Layer:
    case LayerKind::ReLU6Layer:
    case LayerKind::SigmoidLayer:
    case LayerKind::TanhLayer:
    case LayerKind::HardSwishLayer:
    case LayerKind::DequantizeLayer:
    case LayerKind::QuantizeLayer:
    case LayerKind::RequantizeLayer:
    case LayerKind::AbsLayer:
    case LayerKind::CeilLayer:
    case LayerKind::FloorLayer:
    case LayerKind::ExpLayer:
    case LayerKind::LogLayer:
    case LayerKind::SqrtLayer:
    case LayerKind::SliceLayer:
    case LayerKind::ChannelWiseAddLayer:
    case LayerKind::ChannelWiseMulLayer:
    case LayerKind::ChannelWiseMulAddLayer:
    case LayerKind::ElementWiseAddLayer:
    case LayerKind::ElementWiseDivLayer:
    case LayerKind::ElementWiseMaxLayer:
    case LayerKind::ElementWiseMinLayer:
    case LayerKind::ElementWiseMulLayer:
    case LayerKind::ElementWiseRSubLayer:
    case LayerKind::ElementWiseSubLayer:
    case LayerKind::SquaredDifferenceLayer:
      return true;
    case LayerKind::AvgPool2DLayer:
    case LayerKind::L2Pool2DLayer:
    case LayerKind::MaxPool2DLayer:
    case LayerKind::MinPool2DLayer:
    case LayerKind::Conv2DLayer:
    case LayerKind::TransposeConv2DLayer:
      return CanCutWindows(layer, axis);
    case LayerKind::DepthwiseConv2DLayer:
      return CanCutWindows(layer, axis) &&
             (axis != Dimensions::C || GetDepthMultiplier(layer) == 1);
    case LayerKind::DepthToSpaceLayer:
    case LayerKind::SpaceToDepthLayer:
      return axis != Dimensions::C;
    case LayerKind::EluLayer:
    case LayerKind::NegLayer:
      return isBatch;
    case LayerKind::PReluLayer:
      return axis != Dimensions::C || HasSingleElement(layer.GetInput(kSlopes)->shape);
    case LayerKind::PowLayer:
      return HasSingleElement(layer.GetInput(kExponent)->shape);
    case LayerKind::TransposeLayer:
      return isBatch && GetInts(layer, kPermutation)[0] == 0;
    case LayerKind::LoadLayer:
    case LayerKind::ReshapeLayer:
      return isBatch && from[0] == to[0];
    case LayerKind::ConcatLayer:
      return layer.As<ConcatLayer>()->axis != axis &&
             llvm::none_of(layer.GetInputTensors(), [](const Tensor* x) { return AsConstant(x); });
    case LayerKind::MeanLayer:
      // Negative axes count from the end.
      return llvm::none_of(GetInts(layer, kReducedAxes), [&](int32_t reduced) {
        return reduced == int32_t(axis) || reduced + 4 == int32_t(axis);
      });
    case LayerKind::StoreLayer: {
      // A StoreLayer can only be cut if it copies a single operand as it is.
      const auto* store = layer.As<StoreLayer>();
      return layer.GetNumInputs() == 1 && from.dims() == to.dims() &&
             store->offsets == std::vector<NNTesseract>(1) &&
             store->pitchMultipliers == std::vector<NNMultiplier>(1);
    }
    case LayerKind::ResizeLayer:
      return CanCutResize(layer, axis);
    case LayerKind::StridedSliceLayer: {
      const int32_t begin = GetInts(layer, kBegins)[axis], step = GetInts(layer, kSteps)[axis];
      return step >= 1 && int64_t{begin} + step < from[axis];
    }
    default:
      return false;
  }
}

// Returns the window that a convolution or a pooling layer moves over an image, as seen along H or
// W: its size, stride and padding. Returns std::nullopt for other layers and other axes.
std::optional<Window> GetWindow(const Layer& layer, Axis axis) {
  if (axis != Dimensions::H && axis != Dimensions::W) return std::nullopt;
  const bool isHeight = axis == Dimensions::H;
  const auto pick = [&](NNSize size) { return isHeight ? size.height : size.width; };
  const auto make = [&](const auto& moved, uint32_t reach) {
    const NNPadding& padding = moved.padding;
    return Window{pick(moved.stride), reach, isHeight ? padding.top : padding.left,
                  isHeight ? padding.bottom : padding.right};
  };
  if (const auto* pool = layer.As<qir::Pool2DBase>()) return make(*pool, pick(pool->filterShape));
  const auto* convolution = layer.As<qir::Conv2DBase>();
  if (!convolution) return std::nullopt;

  const uint32_t filterSize = convolution->GetInput(kFilter)->shape[axis];
  Window window = make(*convolution, pick(convolution->dilationRate) * (filterSize - 1) + 1);
  window.isTransposed = convolution->Is<qir::TransposeConv2DLayer, qir::TransposeConv2DVariant>();
  if (const auto* variant = layer.As<qir::TransposeConv2DVariant>()) {
    // This kind describes a transposed convolution as a plain one over an image that has
    // `deconvRate` zeros between two pixels. Convert its stride and padding to those of the
    // transposed one: a single zero stands for the stride 2. At each end, the padding of both adds
    // up to `reach` - 1.
    window.stride = pick(variant->deconvRate) + 1;
    window.before = window.reach - 1 - window.before;
    window.after = window.reach - 1 - window.after;
  }
  return window;
}

// Returns which part of an operand the layer reads along an axis to compute the part `result` of
// its result. For a layer with a window, also returns the padding that this part needs.
Reading Tiler::GetReading(const Layer& layer, const Tensor& operand, Axis axis,
                          Range result) const {
  if (operand.shape.GetRank() != 4) return {{0, 1}};  // a single number

  const uint32_t extent = operand.shape[axis];
  const Range whole = {0, extent};
  const std::optional<Window> window = GetWindow(layer, axis);

  const bool isWholeResult = result.size == layer.GetOutput()->shape[axis];
  if (isWholeResult) {
    return window ? Reading{whole, window->before, window->after} : Reading{whole};
  }
  if (window) {
    return window->isTransposed ? ReadTransposedWindows(*window, extent, result)
                                : ReadWindows(*window, extent, result);
  }
  if (ReadsAllPositions(layer, extent, axis)) return {whole};

  // Slices, resizes and layers that move blocks of pixels read other positions than they write.
  if (layer.Is<qir::SliceFamilyBase>()) return {ReadSlice(layer, axis, result)};
  if (axis == Dimensions::N) return {result};
  if (const auto* resize = layer.As<qir::ResizeLayer>(); resize && axis != Dimensions::C) {
    return {ReadResize(*resize, axis, result)};
  }
  if (const auto* toSpace = layer.As<qir::DepthToSpaceLayer>()) {
    const uint32_t block = toSpace->blockSize;
    return {{result.begin / block, result.size / block}};
  }
  if (const auto* toDepth = layer.As<qir::SpaceToDepthLayer>()) {
    const uint32_t block = toDepth->blockSize;
    return {{result.begin * block, result.size * block}};
  }

  // All other layers compute each position from the same position of the operand.
  return {result};
}

// Returns which rows (or columns) of its operand a resize reads to compute the part `result` of its
// result. A pixel is computed from at most two rows: the one that it lies in, and the one behind
// that.
//
// PixelSteps gives positions as the accelerator counts them, with 2^kStepBits steps to a row. So a
// shift to the right by kStepBits gives the row that a position lies in.
Range Tiler::ReadResize(const qir::ResizeLayer& layer, Axis axis, Range result) const {
  const PixelSteps steps(layer, axis);
  const int64_t extent = layer.GetInput(0)->shape[axis];
  const int64_t first = steps.GetPosition(result.begin) >> kStepBits;
  const int64_t last = (steps.GetPosition(result.GetEnd() - 1) >> kStepBits) + 1;

  // Positions can lie outside of the operand. The first or the last row stands for them.
  const uint32_t begin = std::clamp<int64_t>(first, 0, extent - 1);
  return {begin, uint32_t(std::clamp<int64_t>(last, 0, extent - 1)) - begin + 1};
}

// Annotates `part`, a layer that computes the part `result` of a resized image. The annotation
// tells where its first pixel lies in the operand, and how far the next one is, since a tile can
// begin between two pixels of the operand. If `part` has all rows and columns, it needs no
// annotation.
void Tiler::SetResizeParameter(const qir::ResizeLayer& whole, Layer& part,
                               const std::array<Range, 4>& result) const {
  const auto isCut = [&](Axis axis) { return result[axis].size != whole.GetOutput()->shape[axis]; };
  if (!isCut(Dimensions::H) && !isCut(Dimensions::W)) return;

  // Returns where the first pixel of the tile lies in its part of the operand, in rows or columns:
  // the pixel's position in the whole operand, minus the beginning of the part. Both are counted in
  // steps of 2^-23 rows or columns, as the accelerator does.
  const PixelSteps columnSteps(whole, Dimensions::W), rowSteps(whole, Dimensions::H);
  const auto getOffset = [&](const PixelSteps& steps, Axis axis) {
    const Reading reading = GetReading(whole, *whole.GetInput(0), axis, result[axis]);
    const int64_t pixelSteps = steps.GetPosition(result[axis].begin);
    const int64_t partSteps = int64_t{reading.begin} << kStepBits;
    return double(pixelSteps - partSteps) / (1 << kStepBits);
  };

  // The annotation has the offset of the first pixel along W and H, then the distance from one
  // pixel to the next along W and H.
  const std::array<double, 4> values = {getOffset(columnSteps, Dimensions::W),
                                        getOffset(rowSteps, Dimensions::H), columnSteps.scale,
                                        rowSteps.scale};
  std::array<const qir::AnnotationValue*, 4> elements;
  llvm::transform(values, elements.begin(), [&](double v) { return context.CreateAnnotation(v); });
  part.annotations.Set(context.InternString(qir::kResizeParameter),
                       context.CreateAnnotation(elements));
}

Range Tiler::GetComputed(const Layer& layer, Axis axis, Range result) const {
  const auto* toSpace = layer.As<qir::DepthToSpaceLayer>();
  if (!toSpace || axis == Dimensions::N || axis == Dimensions::C) return result;
  const uint32_t block = toSpace->blockSize;
  const uint32_t begin = result.begin / block * block;
  return {begin, (result.GetEnd() + block - 1) / block * block - begin};
}

OperandRole GetOperandRole(const Layer& layer, uint32_t operand) {
  if (operand == 0 || layer.Is<qir::ElementWiseBase, qir::PowLayer, qir::ConcatLayer>()) {
    return OperandRole::kData;
  }
  return layer.Is<qir::ConvolutionBase, qir::ChannelWiseBase, qir::PReluLayer>()
             ? OperandRole::kChannels
             : OperandRole::kWhole;
}

std::optional<uint32_t> GetChannelAxis(const Layer& layer, const Tensor& constant) {
  const bool isFilter = layer.Is<qir::ConvolutionBase>() && &constant == layer.GetInput(kFilter);
  if (isFilter && !layer.Is<qir::DepthwiseConv2DLayer>()) return 0;  // one filter for each channel
  if (!isFilter && HasSingleElement(constant.shape)) return std::nullopt;
  return constant.shape.GetRank() - 1;
}

}  // namespace quiren::compiler::graphite
