#include "compiler/graphite/Tiler.h"

#include <cmath>

namespace quiren::compiler::graphite {

using qir::Dimensions;
using qir::Layer;
using qir::Tensor;

namespace {

// Element types that costs are known for.
bool IsKnownType(qir::DataType type) {
  using enum qir::DataType;
  return llvm::is_contained(std::array{Int8, UInt8, Int16, Int32, Float16, Float32},
                            BaseType(type));
}

llvm::ArrayRef<int32_t> GetInts(const Layer& layer, uint32_t operand) {
  return qir::GetConstantValues<int32_t>(layer.GetInput(operand));
}

// Ways to answer for a kind of layer: along all axes, or only along this one.
bool CanCutWindows(const Layer& layer, Axis axis) {
  const std::optional<Window> window = GetWindow(layer, axis);
  if (!window) return true;
  if (window->stride == 0) return false;  // one window over the whole picture
  // A tile must read something of the picture.
  return window->isTransposed ? window->reach >= window->stride
                              : std::max(window->before, window->after) < window->reach;
}

bool CanCutResize(const Layer& layer, Axis axis) {
  if (axis == Dimensions::N || axis == Dimensions::C) return true;
  const Dimensions &from = layer.GetInput(0)->shape, &to = layer.GetOutput()->shape;
  return from[axis] >= 2 && to[axis] > 1 &&
         (from[Dimensions::H] > to[Dimensions::H]) == (from[Dimensions::W] > to[Dimensions::W]);
}

// Operands must be where tiles can get their part of them.
bool CanCutOperand(const Layer& layer, uint32_t operand, Axis axis) {
  const Tensor* tensor = layer.GetInput(operand);
  if (!tensor || tensor->IsInvalid() || tensor->shape.IsDynamic()) return false;
  if (axis == Dimensions::C && tensor->shape.IsPerChannelQuantized()) return false;
  const OperandRole role = GetOperandRole(layer, operand);
  if (role == OperandRole::kData) {
    const bool isOptional = layer.Is<qir::ElementWiseBase, qir::PowLayer>();
    return tensor->shape.GetRank() == 4 || (isOptional && HasSingleElement(tensor->shape));
  }
  const qir::Constant* constant = AsConstant(tensor);
  if (!constant || !constant->data) return false;
  if (role == OperandRole::kWhole) {
    return BaseType(constant->shape.type) == qir::DataType::Int32 &&
           !constant->GetValues<int32_t>().empty();
  }
  const auto channels = GetChannelAxis(layer, *constant);
  if (!channels) return true;
  const uint32_t expected = layer.GetOutput()->shape[Dimensions::C];
  const bool isFilter = layer.Is<qir::ConvolutionBase>() && operand == 1;
  return constant->shape[*channels] == expected &&
         (isFilter || constant->shape.GetNumElements64() == expected);
}

Reading ReadWindows(const Window& window, uint32_t extent, Range result) {
  const int64_t begin = int64_t{window.stride} * result.begin - window.before;
  const int64_t end = begin + window.reach + int64_t{result.size - 1} * window.stride;
  const int64_t first = std::max<int64_t>(begin, 0), last = std::min<int64_t>(end, extent);
  return {{uint32_t(first), uint32_t(last - first)}, uint32_t(first - begin), uint32_t(end - last)};
}

// Pixel i adds to the positions from i * stride - before on, as far as the window reaches. The
// padding is what this gives beyond the result.
Reading ReadTransposedWindows(const Window& window, uint32_t extent, Range result) {
  const int64_t stride = window.stride;
  const int64_t begin = int64_t{result.begin} + window.before, end = begin + result.size;
  const int64_t least = std::max<int64_t>(begin + 1 - window.reach, 0);
  const int64_t first = std::min<int64_t>((least + stride - 1) / stride, extent - 1);
  const int64_t last = std::min<int64_t>((end - 1) / stride, extent - 1);
  return {{uint32_t(first), uint32_t(last - first + 1)},
          uint32_t(begin - first * stride),
          uint32_t(last * stride + window.reach - end)};
}

constexpr int kStepBits = 23;
// Away from zero.
int64_t ToSteps(double value) {
  const double steps = value * (1 << kStepBits);
  return static_cast<int64_t>(steps > 0 ? std::ceil(steps) : std::floor(steps));
}

// Where a resize takes its pixels from, as ZUNA 3.0 counts it: in steps of 2^-23 rows or columns.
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
  int64_t GetPlace(uint32_t pixel) const { return pixel * ToSteps(scale) + ToSteps(offset); }

  double scale = 0, offset = 0;
};

}  // namespace

bool Tiler::CanTile(const Layer& layer, Axis axis) const {
  if (!HasExpectedLinks(layer) || !layer.HasSingleOutput() || layer.GetNumInputs() == 0) {
    return false;
  }
  const qir::Shape& result = layer.GetOutput()->shape;
  if (result.GetRank() != 4 || result.IsDynamic() || !IsKnownType(result.type)) return false;
  const TargetId::Kind target = GetLayerPlanInfo(layer).target;
  if (target != TargetId::UnknownTarget && target < TargetId::ZUNA_1_0) return false;
  for (uint32_t i = 0; i < layer.GetNumInputs(); ++i) {
    if (!CanCutOperand(layer, i, axis)) return false;
  }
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
      return axis != Dimensions::C || HasSingleElement(layer.GetInput(1)->shape);
    case LayerKind::PowLayer:
      return HasSingleElement(layer.GetInput(1)->shape);
    case LayerKind::TransposeLayer:
      return isBatch && GetInts(layer, 1)[0] == 0;
    case LayerKind::LoadLayer:
    case LayerKind::ReshapeLayer:
      return isBatch && from[0] == to[0];
    case LayerKind::ConcatLayer:
      return layer.As<ConcatLayer>()->axis != axis &&
             llvm::none_of(layer.GetInputTensors(), [](const Tensor* x) { return AsConstant(x); });
    case LayerKind::MeanLayer:
      return llvm::none_of(GetInts(layer, 1),
                           [&](int32_t a) { return a == int32_t(axis) || a + 4 == int32_t(axis); });
    case LayerKind::StoreLayer: {
      const auto* store = layer.As<StoreLayer>();
      return layer.GetNumInputs() == 1 && from.dims() == to.dims() &&
             store->offsets == std::vector<NNTesseract>(1) &&
             store->pitchMultipliers == std::vector<NNMultiplier>(1);
    }
    case LayerKind::ResizeLayer:
      return CanCutResize(layer, axis);
    case LayerKind::StridedSliceLayer: {
      const int32_t begin = GetInts(layer, 1)[axis], step = GetInts(layer, 2)[axis];
      return step >= 1 && int64_t{begin} + step < from[axis];
    }
    default:
      return false;
  }
}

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
  const uint32_t taps = convolution->GetInput(1)->shape[axis];
  Window window = make(*convolution, pick(convolution->dilationRate) * (taps - 1) + 1);
  window.isTransposed = convolution->Is<qir::TransposeConv2DLayer, qir::TransposeConv2DVariant>();
  if (const auto* variant = layer.As<qir::TransposeConv2DVariant>()) {
    // Its padding is that of a convolution over a picture with gaps.
    window.stride = pick(variant->deconvRate) + 1;
    window.before = window.reach - 1 - window.before;
    window.after = window.reach - 1 - window.after;
  }
  return window;
}

Reading Tiler::GetReading(const Layer& layer, const Tensor& operand, Axis axis,
                          Range result) const {
  if (operand.shape.GetRank() != 4) return {{0, 1}};  // a single number
  const uint32_t extent = operand.shape[axis];
  const std::optional<Window> window = GetWindow(layer, axis);
  if (result.size == layer.GetOutput()->shape[axis]) {
    return window ? Reading{{0, extent}, window->before, window->after} : Reading{{0, extent}};
  }
  if (window) {
    return window->isTransposed ? ReadTransposedWindows(*window, extent, result)
                                : ReadWindows(*window, extent, result);
  }
  const bool repeats = extent == 1 && layer.Is<qir::ElementWiseBase, qir::PowLayer>();
  const bool isDepthwise = layer.Is<qir::DepthwiseConv2DLayer>();
  const bool addsAll = axis == Dimensions::C && layer.Is<qir::ConvolutionBase>() && !isDepthwise;
  if (repeats || addsAll) return {{0, extent}};
  if (axis == Dimensions::N) {
    if (!layer.Is<qir::SliceFamilyBase>()) return {result};
  } else if (const auto* resize = layer.As<qir::ResizeLayer>(); resize && axis != Dimensions::C) {
    return {ReadResize(*resize, axis, result)};
  } else if (const auto* toSpace = layer.As<qir::DepthToSpaceLayer>()) {
    const uint32_t block = toSpace->blockSize;
    return {{result.begin / block, result.size / block}};
  } else if (const auto* toDepth = layer.As<qir::SpaceToDepthLayer>()) {
    const uint32_t block = toDepth->blockSize;
    return {{result.begin * block, result.size * block}};
  }
  if (layer.Is<qir::SliceFamilyBase>()) {
    const uint32_t step = layer.Is<qir::StridedSliceLayer>() ? GetInts(layer, 2)[axis] : 1;
    return {{GetInts(layer, 1)[axis] + step * result.begin, step * (result.size - 1) + 1}};
  }
  return {result};
}

// From the row that the first pixel lies in to the one behind that of the last.
Range Tiler::ReadResize(const qir::ResizeLayer& layer, Axis axis, Range result) const {
  const PixelSteps steps(layer, axis);
  const int64_t extent = layer.GetInput(0)->shape[axis];
  const int64_t first = steps.GetPlace(result.begin) >> kStepBits;
  const int64_t last = (steps.GetPlace(result.GetEnd() - 1) >> kStepBits) + 1;
  const uint32_t begin = std::clamp<int64_t>(first, 0, extent - 1);
  return {begin, uint32_t(std::clamp<int64_t>(last, 0, extent - 1)) - begin + 1};
}

void Tiler::SetResizeParameter(const qir::ResizeLayer& whole, Layer& part,
                               const std::array<Range, 4>& result) const {
  std::array<double, 4> values;
  bool isCut = false;
  for (const Axis axis : {Dimensions::W, Dimensions::H}) {
    const PixelSteps steps(whole, axis);
    const Reading reading = GetReading(whole, *whole.GetInput(0), axis, result[axis]);
    const int64_t left = steps.GetPlace(result[axis].begin) - (int64_t{reading.begin} << kStepBits);
    values[axis == Dimensions::H] = double(left) / (1 << kStepBits);
    values[2 + (axis == Dimensions::H)] = steps.scale;
    isCut |= result[axis].size != whole.GetOutput()->shape[axis];
  }
  if (!isCut) return;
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
  const bool isFilter = layer.Is<qir::ConvolutionBase>() && &constant == layer.GetInput(1);
  if (isFilter && !layer.Is<qir::DepthwiseConv2DLayer>()) return 0;
  if (!isFilter && HasSingleElement(constant.shape)) return std::nullopt;
  return constant.shape.GetRank() - 1;
}

}  // namespace quiren::compiler::graphite
