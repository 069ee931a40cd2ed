#include "compiler/graphite/Tiler.h"

#include <cmath>

#include "common/Arithmetic.h"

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

// Returns whether layers with results of this type can be cut at all.
bool IsKnownType(qir::DataType type) {
  using enum qir::DataType;
  return llvm::is_contained(std::array{Int8, UInt8, Int16, Int32, Float16, Float32},
                            BaseType(type));
}

// Returns the values of a constant operand.
llvm::ArrayRef<int32_t> GetInts(const Layer& layer, uint32_t operand) {
  return qir::GetConstantValues<int32_t>(layer.GetInput(operand));
}

// Returns whether the windows of a convolution or a pooling layer allow tiles along the axis. Every
// tile must read at least one pixel. So no window may lie in the padding alone, and the windows of
// a transposed convolution must leave no gaps in the result.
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

// Returns whether a constant of role kChannels can be divided among the channels of the result.
bool CanDivideAmongChannels(const Layer& layer, uint32_t operand, const qir::Constant& constant) {
  const auto channelAxis = GetChannelAxis(layer, constant);
  if (!channelAxis) return true;  // a single value for all channels

  const uint32_t channels = layer.GetOutput()->shape[Dimensions::C];
  if (constant.shape[*channelAxis] != channels) return false;

  // A filter can have many weights for each channel. Any other constant, such as a bias, must have
  // exactly one value for each channel.
  const bool isFilter = layer.Is<qir::ConvolutionBase>() && operand == kFilter;
  return isFilter || constant.shape.GetNumElements64() == channels;
}

// Returns whether the layer can read data of this shape in tiles. Data must have four axes, like
// the result. Some layers can also read a single number.
bool CanReadInTiles(const Layer& layer, const qir::Shape& data) {
  const bool canBeSingleNumber = layer.Is<qir::ElementWiseBase, qir::PowLayer>();
  return data.GetRank() == 4 || (canBeSingleNumber && HasSingleElement(data));
}

// Returns whether GetInts can read the constant.
bool HasInts(const qir::Constant& constant) {
  return BaseType(constant.shape.type) == qir::DataType::Int32 &&
         !constant.GetValues<int32_t>().empty();
}

// Returns whether each tile of a layer's result can get what it needs of one operand, such as some
// rows of an image. The tiles are cut along `axis`, and `operand` is the operand's position.
bool CanCutOperand(const Layer& layer, uint32_t operand, Axis axis) {
  const Tensor* tensor = layer.GetInput(operand);
  if (!tensor || tensor->IsInvalid() || tensor->shape.IsDynamic()) return false;
  if (axis == Dimensions::C && tensor->shape.IsPerChannelQuantized()) return false;

  const qir::Constant* constant = AsConstant(tensor);
  const bool hasValues = constant && constant->data;
  switch (GetOperandRole(layer, operand)) {
    case OperandRole::kData:
      // Each tile reads its part, for instance of an image.
      return CanReadInTiles(layer, tensor->shape);
    case OperandRole::kChannels:
      // Each tile gets the values for its own channels. For instance, a tile with the channels 0 to
      // 7 gets the first 8 biases.
      return hasValues && CanDivideAmongChannels(layer, operand, *constant);
    case OperandRole::kWhole:
      // Every tile needs the whole constant. It must be a list of integers, such as the order of a
      // transposition.
      return hasValues && HasInts(*constant);
  }
  return false;  // there are no other roles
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

// Returns the pixels of an image from which a transposed convolution computes the positions
// [begin, end). Each pixel adds to a window, and that of pixel i begins at i * stride. For
// instance, with stride 2 and reach 3, the windows are [0, 3), [2, 5), [4, 7), [6, 9) and so on. So
// the positions [4, 8) need the pixels 1 to 3.
Range FindPixels(const Window& window, uint32_t extent, int64_t begin, int64_t end) {
  const int64_t lastOfImage = extent - 1;

  // Find the first window that reaches `begin`.
  const int64_t earliestStart = std::max<int64_t>(begin + 1 - window.reach, 0);
  const int64_t firstWindow = DivideCeil(earliestStart, window.stride);
  const int64_t first = std::min(firstWindow, lastOfImage);

  // Find the last window that begins before `end`.
  const int64_t lastWindow = (end - 1) / window.stride;
  const int64_t last = std::min(lastWindow, lastOfImage);
  return {uint32_t(first), uint32_t(last - first + 1)};
}

// Returns the part of an image from which a transposed convolution computes the tile `result`, and
// the padding that it needs for this tile. The image has `extent` rows or columns.
Reading ReadTransposedWindows(const Window& window, uint32_t extent, Range result) {
  // The padding of a transposed convolution tells how much of the result it cuts off: here the
  // first `window.before` rows (or columns). `result` doesn't count these rows, but FindPixels
  // does, so add them.
  const int64_t begin = int64_t{result.begin} + window.before;
  const int64_t end = begin + result.size;
  const Range pixels = FindPixels(window, extent, begin, end);

  // For each pixel, a transposed convolution adds a window to its result. The windows of `pixels`
  // can begin before `result` and end after it. The returned padding tells how many positions to
  // cut off at both ends.
  const int64_t stride = window.stride;
  const uint32_t lastPixel = pixels.GetEnd() - 1;
  const int64_t windowsBegin = pixels.begin * stride;
  const int64_t windowsEnd = lastPixel * stride + window.reach;
  return {pixels, /*before=*/uint32_t(begin - windowsBegin), /*after=*/uint32_t(windowsEnd - end)};
}

// Returns whether the layer reads all positions of an operand along `axis` for each part of its
// result. The operand has `extent` positions there.
bool ReadsAllPositions(const Layer& layer, uint32_t extent, Axis axis) {
  // If an operand has only one row, for instance, an element-wise layer reads it for every tile.
  if (extent == 1 && layer.Is<qir::ElementWiseBase, qir::PowLayer>()) return true;

  // A convolution reads all channels of its input for every tile, unless it is depthwise. Grouped
  // convolutions are never cut.
  return axis == Dimensions::C && layer.Is<qir::ConvolutionBase>() &&
         !layer.Is<qir::DepthwiseConv2DLayer>();
}

// Returns the range of an operand from which a layer computes the range `result` of its result.
// GetReading has already dealt with windows, slices and resizes. For most other layers, the two
// ranges are the same. But a DepthToSpaceLayer with blocks of 2 x 2 pixels, for instance, computes
// the rows 4 to 7 of its result from the rows 2 and 3 of its operand.
Range GetSamePlace(const Layer& layer, Axis axis, Range result) {
  if (axis == Dimensions::N) return result;
  if (const auto* toSpace = layer.As<qir::DepthToSpaceLayer>()) {
    const uint32_t block = toSpace->blockSize;
    return {result.begin / block, result.size / block};
  }
  if (const auto* toDepth = layer.As<qir::SpaceToDepthLayer>()) {
    const uint32_t block = toDepth->blockSize;
    return {result.begin * block, result.size * block};
  }
  return result;
}

// Returns which part of its operand a slice reads to compute the part `result` of its result. A
// strided slice only takes every n-th position of this part.
Range ReadSlice(const Layer& layer, Axis axis, Range result) {
  const uint32_t step = layer.Is<qir::StridedSliceLayer>() ? GetInts(layer, kSteps)[axis] : 1;
  const uint32_t begin = GetInts(layer, kBegins)[axis] + step * result.begin;
  return {begin, step * (result.size - 1) + 1};
}

// A resize can read its operand between two pixels, for instance at row 1.5. ZUNA 3.0 counts such
// positions in steps of 2^-23 rows or columns.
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

  // Returns where the operand is read for `pixel`, counted in rows (or columns) from the row
  // `start` on. For instance, if the operand is read at 1.5 and `start` is 1, returns 0.5.
  double GetDistance(uint32_t pixel, uint32_t start) const {
    const int64_t startSteps = int64_t{start} << kStepBits;
    return double(GetPosition(pixel) - startSteps) / (1 << kStepBits);
  }

  // For the first pixel of the result, the operand is read at the position `offset`. For each
  // further pixel, it is read `scale` further on. Both numbers count rows (or columns) of the
  // operand.
  double scale = 0, offset = 0;
};

}  // namespace

// Returns whether a layer can be computed in tiles that are cut along `axis`.
bool Tiler::CanTile(const Layer& layer, Axis axis) const {
  // A layer from a damaged file can have a wrong number of operands or results.
  if (!HasExpectedLinks(layer) || !layer.HasSingleOutput() || layer.GetNumInputs() == 0) {
    return false;
  }
  const qir::Shape& result = layer.GetOutput()->shape;
  if (result.GetRank() != 4 || result.IsDynamic() || !IsKnownType(result.type)) return false;

  // These tiles are only for ZUNA, so no other target may have been chosen for the layer.
  const TargetId::Kind target = GetLayerPlanInfo(layer).target;
  const bool isZuna = target >= TargetId::ZUNA_1_0;  // the versions of ZUNA are the last targets
  if (target != TargetId::UnknownTarget && !isZuna) return false;
  for (uint32_t i = 0; i < layer.GetNumInputs(); ++i) {
    if (!CanCutOperand(layer, i, axis)) return false;
  }

  // A resize with the annotation "ResizeParameter" is itself a tile of a larger one. Its rows and
  // columns can't be cut again.
  const bool isPixelAxis = axis == Dimensions::H || axis == Dimensions::W;
  if (isPixelAxis && HasResizeParameter(layer)) return false;

  // Each kind of layer has rules of its own. Some kinds can't be cut at all.
  return CanCutKind(layer, axis);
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

namespace {

// Returns the height of `size` for the axis H, and the width for W.
uint32_t GetSizeAlong(Axis axis, NNSize size) {
  return axis == Dimensions::H ? size.height : size.width;
}

// Returns a window that spans `reach` positions along H or W, with this stride and padding.
Window MakeWindow(Axis axis, uint32_t reach, NNSize stride, const NNPadding& padding) {
  const bool isHeight = axis == Dimensions::H;
  return {.stride = GetSizeAlong(axis, stride),
          .reach = reach,
          .before = isHeight ? padding.top : padding.left,
          .after = isHeight ? padding.bottom : padding.right};
}

// A transposed convolution can be computed as a plain one, over an image with `zeros` zeros between
// two pixels. `plain` is the window of the plain convolution. Returns the window of the transposed
// convolution, which reads the image without these zeros. For instance, if `zeros` is 1, and
// `plain` has reach 3 and padding 2, the returned window has stride 2 and padding 3 - 1 - 2 = 0.
Window ConvertToTransposed(const Window& plain, uint32_t zeros) {
  return {.stride = zeros + 1,
          .reach = plain.reach,
          .before = plain.reach - 1 - plain.before,
          .after = plain.reach - 1 - plain.after,
          .isTransposed = true};
}

// Returns the window of a convolution, as seen along H or W.
Window GetConvolutionWindow(const qir::Conv2DBase& layer, Axis axis) {
  // Dilation leaves gaps between the weights, so that the window spans more than the filter's size.
  const uint32_t filterSize = layer.GetInput(kFilter)->shape[axis];
  const uint32_t reach = GetSizeAlong(axis, layer.dilationRate) * (filterSize - 1) + 1;
  Window window = MakeWindow(axis, reach, layer.stride, layer.padding);

  // A TransposeConv2DVariant computes a transposed convolution as a plain one, over an image with
  // `deconvRate` zeros between two pixels. So far, `window` is that of the plain convolution.
  if (const auto* variant = layer.As<qir::TransposeConv2DVariant>()) {
    return ConvertToTransposed(window, /*zeros=*/GetSizeAlong(axis, variant->deconvRate));
  }

  // The stride and padding of a TransposeConv2DLayer are already those of the transposed
  // convolution, so `window` only has to be marked as transposed. All other convolutions are plain
  // ones.
  window.isTransposed = layer.Is<qir::TransposeConv2DLayer>();
  return window;
}

}  // namespace

// Returns the window that a 2-D convolution or pooling layer moves over an image, as seen along H
// or W: its size, stride and padding. Returns std::nullopt for other layers and other axes.
std::optional<Window> GetWindow(const Layer& layer, Axis axis) {
  if (axis != Dimensions::H && axis != Dimensions::W) return std::nullopt;
  if (const auto* pool = layer.As<qir::Pool2DBase>()) {
    return MakeWindow(axis, GetSizeAlong(axis, pool->filterShape), pool->stride, pool->padding);
  }
  if (const auto* convolution = layer.As<qir::Conv2DBase>()) {
    return GetConvolutionWindow(*convolution, axis);
  }
  return std::nullopt;
}

// Returns which range of an operand the layer reads along `axis` to compute one tile. `result` is
// the tile's range in the layer's result, along the same axis. If the layer has a window, also
// returns the padding that it needs for this tile.
Reading Tiler::GetReading(const Layer& layer, const Tensor& operand, Axis axis,
                          Range result) const {
  if (operand.shape.GetRank() != 4) return {{0, 1}};  // a single number

  const uint32_t extent = operand.shape[axis];
  const Range whole = {0, extent};
  const bool isWholeResult = result.size == layer.GetOutput()->shape[axis];

  // Along H and W, a convolution or a pooling layer reads what its windows cover. If the axis isn't
  // cut, it gets the whole operand, and keeps its own padding.
  if (const std::optional<Window> window = GetWindow(layer, axis)) {
    if (isWholeResult) return {whole, window->before, window->after};
    return window->isTransposed ? ReadTransposedWindows(*window, extent, result)
                                : ReadWindows(*window, extent, result);
  }

  // If the result isn't cut along this axis, the layer reads the whole operand. Some layers also do
  // so for every tile: a convolution, for instance, reads all channels.
  if (isWholeResult || ReadsAllPositions(layer, extent, axis)) return {whole};

  // In a slice or a resize, a row of the result can come from another row of the operand. For
  // instance, if a slice begins at row 10, its result's row 0 is the operand's row 10.
  if (layer.Is<qir::SliceFamilyBase>()) return {ReadSlice(layer, axis, result)};
  const auto* resize = layer.As<qir::ResizeLayer>();
  const bool isResized = resize && (axis == Dimensions::H || axis == Dimensions::W);
  if (isResized) return {ReadResize(*resize, axis, result)};
  return {GetSamePlace(layer, axis, result)};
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

// A tile of a resized image reads a part of the operand. Returns where in this part the tile's
// first row (or column) lies. For instance, if the part begins at row 1 of the operand, and the
// tile's first row lies at 1.5 in the operand, returns 0.5.
static double GetFirstPixelOffset(const Tiler& tiler, const qir::ResizeLayer& resize, Axis axis,
                                  Range tile) {
  const Reading reading = tiler.GetReading(resize, *resize.GetInput(0), axis, tile);
  return PixelSteps(resize, axis).GetDistance(/*pixel=*/tile.begin, /*start=*/reading.begin);
}

// Annotates `part`, a layer that computes only the tile `result` of a resized image. The tile's
// first pixel can lie between two pixels of the operand of `part`. The annotation tells where it
// lies, e.g. 0.5 rows behind the first row, and how far apart the tile's pixels are in the operand.
// A tile with all rows and columns needs no annotation.
void Tiler::SetResizeParameter(const qir::ResizeLayer& whole, Layer& part,
                               const std::array<Range, 4>& result) const {
  const Dimensions& dims = whole.GetOutput()->shape;
  const Range rows = result[Dimensions::H], columns = result[Dimensions::W];
  if (rows.size == dims[Dimensions::H] && columns.size == dims[Dimensions::W]) return;

  // The annotation qir::kResizeParameter has four numbers. The first two say at which column and
  // row the operand of `part` is read for the tile's first pixel. The other two say how many
  // columns and rows lie between the positions for two neighbouring pixels.
  const double columnOffset = GetFirstPixelOffset(*this, whole, Dimensions::W, columns);
  const double rowOffset = GetFirstPixelOffset(*this, whole, Dimensions::H, rows);
  const double columnDistance = PixelSteps(whole, Dimensions::W).scale;
  const double rowDistance = PixelSteps(whole, Dimensions::H).scale;
  const std::array<double, 4> values = {columnOffset, rowOffset, columnDistance, rowDistance};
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
