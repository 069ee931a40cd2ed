#include "api/mapping/Mapping.h"
#include "common/Log.h"

// Convolutions, fully connected layers and pools: everything with a window or weights.

namespace quiren {

std::optional<Padding1D> ComputeImplicitPadding(int64_t input, int64_t stride, int64_t filter,
                                                int32_t scheme) {
  if (stride < 1 || filter > std::numeric_limits<int32_t>::max()) return std::nullopt;
  if (scheme != QUIREN_PADDING_SAME) return Padding1D();
  const int64_t output = (input + stride - 1) / stride;
  const int64_t total = std::max<int64_t>(filter + (output - 1) * stride - input, 0);
  const auto head = static_cast<uint32_t>(total / 2);
  return Padding1D{head, static_cast<uint32_t>(total) - head};
}

namespace {

using namespace qir;

// 0 when there are fewer.
uint32_t GetExtent(llvm::ArrayRef<uint32_t> extents, size_t i) {
  return i < extents.size() ? extents[i] : 0;
}

Padding1D GetImplicitPadding(Operation& op, int32_t scheme, int64_t input, int64_t stride,
                             int64_t filter, int64_t dilation = 1) {
  const auto padding = ComputeImplicitPadding(input, stride, (filter - 1) * dilation + 1, scheme);
  if (!padding) op.Fail("a filter of {} with dilation {} has no padding", filter, dilation);
  return padding.value_or(Padding1D());
}

// The padding that stands at `position`: four numbers, or a scheme for an image and a filter of
// N, H, W, C.
struct PaddedImage {
  llvm::ArrayRef<uint32_t> image;
  NNSize stride, filter, dilation = {1, 1};
};
NNPadding GetPadding(Operation& op, uint32_t position, bool isExplicit, const PaddedImage& sizes) {
  if (isExplicit) {
    return {.top = op.Count(position + 2, 0),
            .right = op.Count(position + 1, 0),
            .bottom = op.Count(position + 3, 0),
            .left = op.Count(position, 0)};
  }
  const int32_t scheme = op.Int(position);
  const auto& [image, stride, filter, dilation] = sizes;
  const Padding1D w = GetImplicitPadding(op, scheme, GetExtent(image, 2), stride.width,
                                         filter.width, dilation.width);
  const Padding1D h = GetImplicitPadding(op, scheme, GetExtent(image, 1), stride.height,
                                         filter.height, dilation.height);
  return {.top = h.head, .right = w.tail, .bottom = h.tail, .left = w.head};
}

NNSize GetSize(Operation& op, uint32_t width) {
  return {.width = op.Count(width), .height = op.Count(width + 1)};
}

NNSize GetFilterSize(const OperandRecord& filter) {
  return {.width = GetExtent(filter.dimensions, 2), .height = GetExtent(filter.dimensions, 1)};
}

// Whether the bias, input 2, has a type that goes with inputs 0 and 1.
bool NeedBiasType(Operation& op) {
  const Tensor *image = op.In(0), *weights = op.In(1);
  if (op.IsRefused()) return false;
  if (!image->shape.IsQuantized()) return op.NeedType(2, {DataType::Float32, DataType::Float16});
  return !weights->shape.IsQuantized() || op.NeedType(2, {DataType::Int32});
}

// Input 2, with the scale that a convolution of inputs 0 and 1 needs when it is quantised: callers
// often leave it out or round it.
Tensor* GetBiasTensor(Operation& op) {
  Tensor* image = op.In(0);
  Tensor* weights = op.In(1);
  Tensor* given = op.In(2);
  if (!NeedBiasType(op) || !image->shape.IsQuantized()) return given;

  const OperandRecord& operand = op.Operand(1);
  QuantInfo quant;
  if (operand.type == QUIREN_TENSOR_QUANT8_SYMM_PER_CHANNEL) {
    const std::vector<float>& scales = operand.channelQuant.scales;
    if (weights->shape.quant.GetScales().size() != scales.size()) {
      LogWarning("channel quant size != filter quant scale size.");
    }
    auto products = op.context.AllocateArray<float>(scales.size());
    for (size_t i = 0; i < scales.size(); ++i) products[i] = image->shape.GetScale() * scales[i];
    quant = QuantInfo(products, 0);
  } else if (operand.type == QUIREN_TENSOR_QUANT8_ASYMM) {
    const float expected = image->shape.GetScale() * weights->shape.GetScale();
    const float scale = op.Operand(2).scale;
    if (IsScaleEqual(scale, expected)) return given;
    LogInfo("biasScale: {}, expectedScale{}", scale, expected);
    quant = QuantInfo(expected);
  } else {
    return given;
  }
  const auto* constant = AsConstant(given);
  if (!constant) {
    op.Fail("the bias of a quantised convolution should be constant");
    return nullptr;
  }
  return op.context.CreateConstant(Shape(DataType::Int32Symmetric, given->shape, quant),
                                   constant->data);
}

// The layer goes by the filter alone, but the model says it once more: how many results each
// channel of the image has, or the number of groups.
void CheckGroups(Operation& op, uint32_t i, bool isDepthwise) {
  const int64_t number = op.Int(i);
  const uint32_t image = GetExtent(op.Operand(0).dimensions, 3);
  const uint32_t filter = GetExtent(op.Operand(1).dimensions, 3);
  const bool fits = isDepthwise ? image * number == filter : filter * number == image;
  if (!fits && image != 0 && filter != 0 && !op.IsRefused()) {
    op.Fail("MapConv2D: input {} is {}, but the image has {} channels and the filter {}", i, number,
            image, filter);
  }
}

//   image, filter, bias, padding, strides, [multiplier or groups], fuse, [nchw], [dilations]
// Operations of the extension have no nchw.
template <typename Layer, bool kIsExtension>
void MapConv2D(Operation& op) {
  op.NeedConstants({2}, "Bias as inputs not supported");
  if (std::is_same_v<Layer, DepthwiseConv2DLayer> && GetExtent(op.Operand(1).dimensions, 0) != 1) {
    op.DeclineWithError("MapDepthwiseConv2D: batches of filter should be 1");
  }
  constexpr uint32_t kHasGroups = std::is_same_v<Layer, Conv2DLayer> ? 0 : 1;
  // With a scheme for the padding, a flag stands here; with four numbers, a stride.
  constexpr uint32_t kFlag = 7 + kHasGroups;
  const bool isExplicit = op.NumInputs() >= kFlag + 3 && op.Operand(kFlag).type == QUIREN_INT32;

  uint32_t next = isExplicit ? 7 : 4;
  const NNSize stride = GetSize(op, next);
  next += 2;
  if (kHasGroups) CheckGroups(op, next++, std::is_same_v<Layer, DepthwiseConv2DLayer>);
  const QuirenFuseCode fuseCode = op.FuseCode(next++);
  if (!kIsExtension) op.DeclineNchw(next++);
  const bool isDilated = op.NumInputs() == next + 2;
  const NNSize dilation = isDilated ? GetSize(op, next) : NNSize{1, 1};
  const NNPadding padding =
      GetPadding(op, 3, isExplicit,
                 {op.Operand(0).dimensions, stride, GetFilterSize(op.Operand(1)), dilation});
  const Shape out = op.Out();

  Tensor* bias = GetBiasTensor(op);
  op.Create<Layer>(out, {op.In(0), op.In(1), bias}, stride, padding, dilation);
  op.Activate(fuseCode);
}

struct TransposeConv2DInputs {
  uint32_t image, filter;
  uint32_t padding, stride;  // the first of their numbers
  bool isPaddingExplicit;
};

// The padding is that of the convolution whose input is this operation's output.
void EmitTransposeConv2D(Operation& op, const TransposeConv2DInputs& inputs, const Shape& out,
                         Tensor* bias) {
  if (out.IsDynamic()) op.Decline(": Not support dynamic output shape");
  if (!bias || bias->shape.dims() != Dimensions{GetExtent(out.extents(), 3)}) {
    op.Fail("Bias shape invalid");
  }
  const NNSize stride = GetSize(op, inputs.stride);
  const QuirenFuseCode fuseCode = op.FuseCode(inputs.stride + 2);
  const NNSize filter = GetFilterSize(op.Operand(inputs.filter));
  if (filter.width < stride.width || filter.height < stride.height) {
    op.DeclineWithError("Kernel dimension smaller than stride");
  }
  const NNPadding padding =
      GetPadding(op, inputs.padding, inputs.isPaddingExplicit, {out.extents(), stride, filter});
  op.Create<TransposeConv2DLayer>(out, {op.In(inputs.image), op.In(inputs.filter), bias}, stride,
                                  padding, NNSize{1, 1});
  op.Activate(fuseCode);
}

//   image, filter, bias, (outputShape, scheme or four paddings), strides, fuse, nchw
void MapTransposeConv2D(Operation& op) {
  op.NeedConstants({1, 2}, "Weights as inputs not supported");
  const bool isExplicit = op.NumInputs() == 11;
  const uint32_t stride = isExplicit ? 7 : 5;
  op.DeclineNchw(stride + 3);
  const Shape out = op.Out();
  if (std::ranges::count(op.Operand(1).dimensions, 0u)) {
    op.Decline(": Not support dynamic filter shape");
  }
  Tensor* bias = GetBiasTensor(op);
  EmitTransposeConv2D(op, {0, 1, isExplicit ? 3u : 4u, stride, isExplicit}, out, bias);
}

//   outputShape, filter, image, [bias], scheme, strides, fuse, ...
// The two names of this operation differ in how many inputs follow.
template <uint32_t kInputsWithBias>
void MapTransposeConv2DOem(Operation& op) {
  const uint32_t hasBias = op.NumInputs() == kInputsWithBias ? 1 : 0;
  const Shape out = op.OutTypes()[0];
  Tensor* bias = nullptr;
  if (hasBias) {
    bias = op.In(3);
  } else if (const Tensor* image = op.In(2), *filter = op.In(1); image && filter) {
    bias = MakeBiasTensor(op.context, out, image, filter, nullptr);
  }
  EmitTransposeConv2D(op, {2, 1, 3 + hasBias, 4 + hasBias, false}, out, bias);
}

void MapFullyConnected(Operation& op) {
  op.NeedConstants({2, 3}, "bias as inputs not supported");
  NeedBiasType(op);
  // Other weights leave the bias the scale that the caller gave it.
  const bool hasManyScales = op.Operand(1).type == QUIREN_TENSOR_QUANT8_SYMM_PER_CHANNEL;
  Tensor* bias = hasManyScales ? GetBiasTensor(op) : op.In(2);
  const QuirenFuseCode fuseCode = op.FuseCode(3);
  op.Emit<FullyConnectedLayer>({op.In(0), op.In(1), bias});
  op.Activate(fuseCode);
}

//   image, padding, strides, window, fuse, [nchw]
template <typename Layer>
void MapPool2D(Operation& op) {
  const bool isExplicit = op.NumInputs() >= 10;
  const uint32_t next = isExplicit ? 5 : 2;
  op.DeclineNchw(next + 5);
  const NNSize stride = GetSize(op, next);
  const NNSize window = GetSize(op, next + 2);
  const QuirenFuseCode fuseCode = op.FuseCode(next + 4);
  const NNPadding padding =
      GetPadding(op, 1, isExplicit, {op.Operand(0).dimensions, stride, window});
  op.Emit<Layer>({op.In(0)}, window, stride, padding);
  op.Activate(fuseCode);
}

// ---- Volumes: N, D, H, W, C

NNSize3D GetSize3D(Operation& op, uint32_t height) {
  return {.depth = op.Count(height + 1), .height = op.Count(height), .width = op.Count(height + 2)};
}

NNPadding3D GetPadding3D(Operation& op, uint32_t scheme, const NNSize3D& stride,
                         const NNSize3D& filter, const NNSize3D& dilation = {1, 1, 1}) {
  const std::vector<uint32_t>& volume = op.Operand(0).dimensions;
  const int32_t s = op.Int(scheme);
  const Padding1D d =
      GetImplicitPadding(op, s, GetExtent(volume, 1), stride.depth, filter.depth, dilation.depth);
  const Padding1D h = GetImplicitPadding(op, s, GetExtent(volume, 2), stride.height, filter.height,
                                         dilation.height);
  const Padding1D w =
      GetImplicitPadding(op, s, GetExtent(volume, 3), stride.width, filter.width, dilation.width);
  return {.front = d.head,
          .back = d.tail,
          .top = h.head,
          .right = w.tail,
          .bottom = h.tail,
          .left = w.head};
}

//   volume, scheme, strides H D W, window H D W, fuse
template <typename Layer>
void MapPool3D(Operation& op) {
  const NNSize3D stride = GetSize3D(op, 2);
  const NNSize3D window = GetSize3D(op, 5);
  const QuirenFuseCode fuseCode = op.FuseCode(8);
  op.Emit<Layer>({op.In(0)}, window, stride, GetPadding3D(op, 1, stride, window));
  op.Activate(fuseCode);
}

//   volume, filter (O, D, H, W, I), bias, scheme, strides H D W, fuse, dilations H D W
void MapConv3D(Operation& op) {
  op.NeedConstants({2}, "Bias as inputs not supported");
  const NNSize3D stride = GetSize3D(op, 4);
  const QuirenFuseCode fuseCode = op.FuseCode(7);
  const NNSize3D dilation = GetSize3D(op, 8);
  const std::vector<uint32_t>& filter = op.Operand(1).dimensions;
  const NNSize3D window = {
      .depth = GetExtent(filter, 1), .height = GetExtent(filter, 2), .width = GetExtent(filter, 3)};
  const NNPadding3D padding = GetPadding3D(op, 3, stride, window, dilation);
  Tensor* bias = GetBiasTensor(op);
  op.Emit<Conv3DLayer>({op.In(0), op.In(1), bias}, stride, padding, dilation);
  op.Activate(fuseCode);
}

constexpr int32_t kNone = Mapping::kNoCode;

constexpr Mapping kMappings[] = {
    {QUIREN_CONV_2D, "", "MapConv2D", In(7, 8, 10, 11, 13), MapConv2D<Conv2DLayer, false>},
    {QUIREN_DEPTHWISE_CONV_2D, "", "MapConv2D", In(8, 9, 11, 12, 14),
     MapConv2D<DepthwiseConv2DLayer, false>},
    {QUIREN_GROUPED_CONV_2D, "", "MapConv2D", In(9, 12), MapConv2D<GroupConv2DLayer, false>},
    {kNone, "VYKEXT_CONV_2D", "MapConv2D", 0, MapConv2D<Conv2DLayer, true>},
    {kNone, "VYKEXT_DEPTHWISE_CONV_2D", "MapConv2D", 0, MapConv2D<DepthwiseConv2DLayer, true>},
    {kNone, "VYKEXT_CONV_3D", "MapConv3DOem", 0, MapConv3D},
    {QUIREN_TRANSPOSE_CONV_2D, "", "MapTransposeConv2D", In(9, 11), MapTransposeConv2D},
    {kNone, "VYKEXT_TRANSPOSE_CONV_2D", "MapTransposeConv2D", 0, MapTransposeConv2DOem<10>},
    {kNone, "VYK_TRANSPOSE_CONV", "MapTransposeConv2D", 0, MapTransposeConv2DOem<11>},
    {QUIREN_FULLY_CONNECTED, "VYKEXT_FULLY_CONNECTED", "MapFullyConnected", In(4),
     MapFullyConnected},

    {QUIREN_AVERAGE_POOL_2D, "", "MapPool2D", In(7, 8, 10, 11), MapPool2D<AvgPool2DLayer>},
    {QUIREN_L2_POOL_2D, "", "MapPool2D", In(7, 8, 10, 11), MapPool2D<L2Pool2DLayer>},
    {QUIREN_MAX_POOL_2D, "", "MapPool2D", In(7, 8, 10, 11), MapPool2D<MaxPool2DLayer>},
    {kNone, "VYKEXT_AVERAGE_POOL_3D", "MapPool3DOem", 0, MapPool3D<AvgPool3DLayer>},
    {kNone, "VYKEXT_MAX_POOL_3D", "MapPool3DOem", 0, MapPool3D<MaxPool3DLayer>},
};

}  // namespace

std::span<const Mapping> GetConvolutionMappings() { return kMappings; }

}  // namespace quiren
