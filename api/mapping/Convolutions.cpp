#include "api/mapping/Mapping.h"
#include "common/Log.h"

// Convolutions, fully connected layers and pools.

namespace quiren {

std::optional<Padding1D> ComputeImplicitPadding(int64_t input, int64_t stride, int64_t filter,
                                                int32_t scheme) {
  if (stride < 1 || filter > std::numeric_limits<int32_t>::max()) return std::nullopt;
  if (scheme != QUIREN_PADDING_SAME) return Padding1D();

  // Pad the input so that ceil(input / stride) windows fit into it.
  const int64_t output = (input + stride - 1) / stride;
  const int64_t total = std::max<int64_t>(filter + (output - 1) * stride - input, 0);
  const auto head = static_cast<uint32_t>(total / 2);
  return Padding1D{head, static_cast<uint32_t>(total) - head};
}

namespace {

using namespace qir;

// The first inputs of convolutions. Fully connected layers share those before kPadding. The inputs
// after kPadding depend on whether the padding is one input or four.
enum ConvolutionInput : uint32_t { kImage, kFilter, kBias, kPadding };

// The dimensions of an image. Those of a filter are at the same positions: O, H, W, I. For a
// depthwise convolution they are 1, H, W, O.
enum ImageAxis { kBatch, kHeight, kWidth, kChannels };

// The dimensions of a volume, and those of its filter: O, D, H, W, I.
enum VolumeAxis { kVolumeBatch, kVolumeDepth, kVolumeHeight, kVolumeWidth, kVolumeChannels };

// Returns dimension `axis`, or 0 if there are fewer dimensions.
uint32_t GetDimension(llvm::ArrayRef<uint32_t> dims, size_t axis) {
  return axis < dims.size() ? dims[axis] : 0;
}

// Returns the padding that a scheme gives to one axis, and refuses the operation if it has none.
Padding1D GetImplicitPadding(Operation& op, int32_t scheme, int64_t input, int64_t stride,
                             int64_t filter, int64_t dilation = 1) {
  const auto padding = ComputeImplicitPadding(input, stride, (filter - 1) * dilation + 1, scheme);
  if (!padding) op.Fail("a filter of {} with dilation {} has no padding", filter, dilation);
  return padding.value_or(Padding1D());
}

// The sizes that the padding by a scheme depends on.
struct WindowSizes {
  llvm::ArrayRef<uint32_t> image;  // N, H, W, C
  NNSize stride, filter, dilation = {1, 1};
};

// Returns the padding that the operation has at the input `position`. If `isExplicit` is true, that
// input and the next three are the numbers for the four sides. Otherwise it is a
// QuirenPaddingScheme.
NNPadding ReadPadding(Operation& op, uint32_t position, bool isExplicit, const WindowSizes& sizes) {
  if (isExplicit) {
    enum { kLeft, kRight, kTop, kBottom };
    return {.top = op.ReadCount(position + kTop, /*least=*/0),
            .right = op.ReadCount(position + kRight, /*least=*/0),
            .bottom = op.ReadCount(position + kBottom, /*least=*/0),
            .left = op.ReadCount(position + kLeft, /*least=*/0)};
  }
  const int32_t scheme = op.ReadInt(position);
  const auto& [image, stride, filter, dilation] = sizes;
  const Padding1D horizontal = GetImplicitPadding(op, scheme, GetDimension(image, kWidth),
                                                  stride.width, filter.width, dilation.width);
  const Padding1D vertical = GetImplicitPadding(op, scheme, GetDimension(image, kHeight),
                                                stride.height, filter.height, dilation.height);
  return {.top = vertical.head,
          .right = horizontal.tail,
          .bottom = vertical.tail,
          .left = horizontal.head};
}

// Returns the position of the input that follows the padding. `position` is that of the padding,
// see ReadPadding.
constexpr uint32_t GetPositionAfterPadding(uint32_t position, bool isExplicit) {
  return isExplicit ? position + 4 : position + 1;
}

// Returns the size that the inputs `position` (width) and `position` + 1 (height) give.
NNSize ReadSize(Operation& op, uint32_t position) {
  return {.width = op.ReadCount(position), .height = op.ReadCount(position + 1)};
}

NNSize GetFilterSize(const OperandRecord& filter) {
  return {.width = GetDimension(filter.dimensions, kWidth),
          .height = GetDimension(filter.dimensions, kHeight)};
}

// Returns whether the bias has a type that goes with the image and the filter, and refuses the
// operation if not.
bool RequireBiasType(Operation& op) {
  const Tensor *image = op.Input(kImage), *filter = op.Input(kFilter);
  if (op.IsRefused()) return false;
  if (!image->shape.IsQuantized()) {
    return op.RequireType(kBias, {DataType::Float32, DataType::Float16});
  }
  return !filter->shape.IsQuantized() || op.RequireType(kBias, {DataType::Int32});
}

// Returns the bias of a convolution. In a quantised one its scale has to be that of the image times
// that of the filter. Callers often leave it out or round it, so the bias gets the exact scale
// here if the filter has one of the two types below. With other filters it keeps its own.
Tensor* GetBiasTensor(Operation& op) {
  Tensor* image = op.Input(kImage);
  Tensor* filter = op.Input(kFilter);
  Tensor* given = op.Input(kBias);
  if (!RequireBiasType(op) || !image->shape.IsQuantized()) return given;

  // Compute the scale, or the scales of all channels.
  const OperandRecord& filterRecord = op.InputRecord(kFilter);
  QuantInfo quant;
  if (filterRecord.type == QUIREN_TENSOR_QUANT8_SYMM_PER_CHANNEL) {
    const std::vector<float>& scales = filterRecord.channelQuant.scales;
    if (filter->shape.quant.GetScales().size() != scales.size()) {
      LogWarning("channel quant size != filter quant scale size.");
    }
    auto products = op.context.AllocateArray<float>(scales.size());
    for (size_t i = 0; i < scales.size(); ++i) products[i] = image->shape.GetScale() * scales[i];
    quant = QuantInfo(products, /*zeroPoint=*/0);
  } else if (filterRecord.type == QUIREN_TENSOR_QUANT8_ASYMM) {
    const float expected = image->shape.GetScale() * filter->shape.GetScale();
    const float scale = op.InputRecord(kBias).scale;
    if (IsScaleEqual(scale, expected)) return given;
    LogInfo("biasScale: {}, expectedScale{}", scale, expected);
    quant = QuantInfo(expected);
  } else {
    return given;
  }

  // Create a second constant with the same data.
  const auto* constant = AsConstant(given);
  if (!constant) {
    op.Fail("the bias of a quantised convolution should be constant");
    return nullptr;
  }
  return op.context.CreateConstant(Shape(DataType::Int32Symmetric, given->shape, quant),
                                   constant->data);
}

// Depthwise and grouped convolutions have an input that repeats what the dimensions of the image
// and the filter say already: how many results each channel of the image has, or the number of
// groups. The layer doesn't need it. Refuses the operation if input `i` has another number.
void CheckGroups(Operation& op, uint32_t i, bool isDepthwise) {
  const int64_t number = op.ReadInt(i);
  const uint32_t imageChannels = GetDimension(op.InputRecord(kImage).dimensions, kChannels);
  const uint32_t filterChannels = GetDimension(op.InputRecord(kFilter).dimensions, kChannels);
  const bool fits = isDepthwise ? imageChannels * number == filterChannels
                                : filterChannels * number == imageChannels;
  if (!fits && imageChannels != 0 && filterChannels != 0 && !op.IsRefused()) {
    op.Fail("MapConv2D: input {} is {}, but the image has {} channels and the filter {}", i, number,
            imageChannels, filterChannels);
  }
}

// The inputs of a convolution are, in this order and with optional ones in brackets:
//
//   image, filter, bias, one or four for the padding, strideW, strideH, [multiplier or groups],
//   fuseCode, [nchw], [dilationW, dilationH]
//
// Operations that were added through the extension have no nchw.
template <typename Layer, bool kIsExtension>
void MapConv2D(Operation& op) {
  constexpr bool kIsDepthwise = std::is_same_v<Layer, DepthwiseConv2DLayer>;
  constexpr uint32_t kHasGroups = std::is_same_v<Layer, Conv2DLayer> ? 0 : 1;
  op.RequireConstants({kBias}, "Bias as inputs not supported");
  if (kIsDepthwise && GetDimension(op.InputRecord(kFilter).dimensions, kBatch) != 1) {
    op.DeclineWithError("MapDepthwiseConv2D: batches of filter should be 1");
  }

  // If there are enough inputs for an explicit padding, that is, one of four numbers, the type of
  // one input tells whether there is one. A stride, which is an integer, then has the position that
  // nchw, a Boolean, has otherwise.
  constexpr uint32_t kStrideOrNchw = 7 + kHasGroups;
  constexpr uint32_t kMinExplicitInputs = 10 + kHasGroups;
  const bool isExplicit =
      op.NumInputs() >= kMinExplicitInputs && op.InputRecord(kStrideOrNchw).type == QUIREN_INT32;

  uint32_t next = GetPositionAfterPadding(kPadding, isExplicit);
  const NNSize stride = ReadSize(op, next);
  next += 2;
  if (kHasGroups) CheckGroups(op, next++, kIsDepthwise);
  const QuirenFuseCode fuseCode = op.ReadFuseCode(next++);
  if (!kIsExtension) op.DeclineNchw(next++);
  const bool isDilated = op.NumInputs() == next + 2;
  const NNSize dilation = isDilated ? ReadSize(op, next) : NNSize{1, 1};
  const NNPadding padding = ReadPadding(op, kPadding, isExplicit,
                                        {op.InputRecord(kImage).dimensions, stride,
                                         GetFilterSize(op.InputRecord(kFilter)), dilation});
  const Shape result = op.ResultShape();

  Tensor* bias = GetBiasTensor(op);
  op.Create<Layer>(result, {op.Input(kImage), op.Input(kFilter), bias}, stride, padding, dilation);
  op.AppendActivation(fuseCode);
}

// The positions of a transposed convolution's inputs.
struct TransposeConv2DInputs {
  uint32_t image, filter;
  uint32_t padding;  // the scheme, or the first of four numbers
  uint32_t stride;   // the width; the height and the fuse code follow
  bool isPaddingExplicit;
};

// A transposed convolution reverses a convolution, which would turn `result` into its image. The
// padding is that of this convolution.
void CreateTransposeConv2D(Operation& op, const TransposeConv2DInputs& inputs, const Shape& result,
                           Tensor* bias) {
  if (result.IsDynamic()) op.Decline(": Not support dynamic output shape");
  if (!bias || bias->shape.dims() != Dimensions{GetDimension(result.extents(), kChannels)}) {
    op.Fail("Bias shape invalid");
  }
  const NNSize stride = ReadSize(op, inputs.stride);
  const QuirenFuseCode fuseCode = op.ReadFuseCode(inputs.stride + 2);
  const NNSize filter = GetFilterSize(op.InputRecord(inputs.filter));
  if (filter.width < stride.width || filter.height < stride.height) {
    op.DeclineWithError("Kernel dimension smaller than stride");
  }
  const NNPadding padding =
      ReadPadding(op, inputs.padding, inputs.isPaddingExplicit, {result.extents(), stride, filter});
  op.Create<TransposeConv2DLayer>(result, {op.Input(inputs.image), op.Input(inputs.filter), bias},
                                  stride, padding, /*dilation=*/NNSize{1, 1});
  op.AppendActivation(fuseCode);
}

// The inputs after the bias are either
//
//   outputShape, scheme, strideW, strideH, fuseCode, nchw    or
//   four for the padding, strideW, strideH, fuseCode, nchw
void MapTransposeConv2D(Operation& op) {
  constexpr uint32_t kExplicitInputs = 11;  // with the second list
  constexpr uint32_t kScheme = 4;           // with the first one
  op.RequireConstants({kFilter, kBias}, "Weights as inputs not supported");
  const bool isExplicit = op.NumInputs() == kExplicitInputs;
  const uint32_t stride = isExplicit ? 7 : 5;
  const uint32_t nchw = stride + 3;
  op.DeclineNchw(nchw);
  const Shape result = op.ResultShape();
  if (std::ranges::count(op.InputRecord(kFilter).dimensions, 0u)) {
    op.Decline(": Not support dynamic filter shape");
  }
  Tensor* bias = GetBiasTensor(op);
  CreateTransposeConv2D(op,
                        {.image = kImage,
                         .filter = kFilter,
                         .padding = isExplicit ? kPadding : kScheme,
                         .stride = stride,
                         .isPaddingExplicit = isExplicit},
                        result, bias);
}

// The same operation as the general-operation extension has it, with the inputs
//
//   outputShape, filter, image, [bias], scheme, strideW, strideH, fuseCode, ...
//
// It has two names there, which differ in how many inputs follow. `kInputsWithBias` is the number
// of all inputs if there is a bias.
template <uint32_t kInputsWithBias>
void MapTransposeConv2DOem(Operation& op) {
  enum { kOemOutputShape, kOemFilter, kOemImage, kOemBias };
  const uint32_t hasBias = op.NumInputs() == kInputsWithBias ? 1 : 0;
  const Shape result = op.ResultShapes()[0];
  Tensor* bias = nullptr;
  if (hasBias) {
    bias = op.Input(kOemBias);
  } else if (const Tensor* image = op.Input(kOemImage), *filter = op.Input(kOemFilter);
             image && filter) {
    bias = MakeBiasTensor(op.context, result, image, filter, /*bias=*/nullptr);
  }
  const uint32_t scheme = kOemBias + hasBias;
  CreateTransposeConv2D(op,
                        {.image = kOemImage,
                         .filter = kOemFilter,
                         .padding = scheme,
                         .stride = scheme + 1,
                         .isPaddingExplicit = false},
                        result, bias);
}

void MapFullyConnected(Operation& op) {
  constexpr uint32_t kFuseCode = 3;
  op.RequireConstants({kBias, kFuseCode}, "bias as inputs not supported");
  RequireBiasType(op);
  // Only for weights with a scale for each channel does the bias get another scale than its own.
  const bool hasManyScales = op.InputRecord(kFilter).type == QUIREN_TENSOR_QUANT8_SYMM_PER_CHANNEL;
  Tensor* bias = hasManyScales ? GetBiasTensor(op) : op.Input(kBias);
  const QuirenFuseCode fuseCode = op.ReadFuseCode(kFuseCode);
  op.Emit<FullyConnectedLayer>({op.Input(kImage), op.Input(kFilter), bias});
  op.AppendActivation(fuseCode);
}

// The inputs are
//
//   image, one or four for the padding, strideW, strideH, windowW, windowH, fuseCode, [nchw]
template <typename Layer>
void MapPool2D(Operation& op) {
  constexpr uint32_t kPoolPadding = 1;
  constexpr uint32_t kMinExplicitInputs = 10;  // with four for the padding
  const bool isExplicit = op.NumInputs() >= kMinExplicitInputs;
  const uint32_t strideInput = GetPositionAfterPadding(kPoolPadding, isExplicit);
  const uint32_t windowInput = strideInput + 2;
  const uint32_t fuseCodeInput = windowInput + 2;
  op.DeclineNchw(fuseCodeInput + 1);
  const NNSize stride = ReadSize(op, strideInput);
  const NNSize window = ReadSize(op, windowInput);
  const QuirenFuseCode fuseCode = op.ReadFuseCode(fuseCodeInput);
  const NNPadding padding = ReadPadding(op, kPoolPadding, isExplicit,
                                        {op.InputRecord(kImage).dimensions, stride, window});
  op.Emit<Layer>({op.Input(kImage)}, window, stride, padding);
  op.AppendActivation(fuseCode);
}

// ---- Operations on volumes. Their sizes are given in the order H, D, W.

constexpr uint32_t kVolume = 0;  // the first input of all these operations

// Returns the size that three inputs give, of which `position` is the first.
NNSize3D ReadSize3D(Operation& op, uint32_t position) {
  enum { kSizeHeight, kSizeDepth, kSizeWidth };
  return {.depth = op.ReadCount(position + kSizeDepth),
          .height = op.ReadCount(position + kSizeHeight),
          .width = op.ReadCount(position + kSizeWidth)};
}

// Returns the padding by the QuirenPaddingScheme at the input `schemeInput`.
NNPadding3D ReadPadding3D(Operation& op, uint32_t schemeInput, const NNSize3D& stride,
                          const NNSize3D& filter, const NNSize3D& dilation = {1, 1, 1}) {
  const std::vector<uint32_t>& volume = op.InputRecord(kVolume).dimensions;
  const int32_t scheme = op.ReadInt(schemeInput);
  const Padding1D depth = GetImplicitPadding(op, scheme, GetDimension(volume, kVolumeDepth),
                                             stride.depth, filter.depth, dilation.depth);
  const Padding1D height = GetImplicitPadding(op, scheme, GetDimension(volume, kVolumeHeight),
                                              stride.height, filter.height, dilation.height);
  const Padding1D width = GetImplicitPadding(op, scheme, GetDimension(volume, kVolumeWidth),
                                             stride.width, filter.width, dilation.width);
  return {.front = depth.head,
          .back = depth.tail,
          .top = height.head,
          .right = width.tail,
          .bottom = height.tail,
          .left = width.head};
}

template <typename Layer>
void MapPool3D(Operation& op) {
  constexpr uint32_t kScheme = 1, kStride = 2, kWindow = 5, kFuseCode = 8;
  const NNSize3D stride = ReadSize3D(op, kStride);
  const NNSize3D window = ReadSize3D(op, kWindow);
  const QuirenFuseCode fuseCode = op.ReadFuseCode(kFuseCode);
  op.Emit<Layer>({op.Input(kVolume)}, window, stride, ReadPadding3D(op, kScheme, stride, window));
  op.AppendActivation(fuseCode);
}

void MapConv3D(Operation& op) {
  constexpr uint32_t kScheme = 3, kStride = 4, kFuseCode = 7, kDilation = 8;
  op.RequireConstants({kBias}, "Bias as inputs not supported");
  const NNSize3D stride = ReadSize3D(op, kStride);
  const QuirenFuseCode fuseCode = op.ReadFuseCode(kFuseCode);
  const NNSize3D dilation = ReadSize3D(op, kDilation);
  const std::vector<uint32_t>& filter = op.InputRecord(kFilter).dimensions;
  const NNSize3D window = {.depth = GetDimension(filter, kVolumeDepth),
                           .height = GetDimension(filter, kVolumeHeight),
                           .width = GetDimension(filter, kVolumeWidth)};
  const NNPadding3D padding = ReadPadding3D(op, kScheme, stride, window, dilation);
  Tensor* bias = GetBiasTensor(op);
  op.Emit<Conv3DLayer>({op.Input(kVolume), op.Input(kFilter), bias}, stride, padding, dilation);
  op.AppendActivation(fuseCode);
}

constexpr int32_t kNone = Mapping::kNoCode;

// See Mapping.h for the columns.
constexpr Mapping kMappings[] = {
    {QUIREN_CONV_2D, "", "MapConv2D", Inputs(7, 8, 10, 11, 13),
     MapConv2D<Conv2DLayer, /*kIsExtension=*/false>},
    {QUIREN_DEPTHWISE_CONV_2D, "", "MapConv2D", Inputs(8, 9, 11, 12, 14),
     MapConv2D<DepthwiseConv2DLayer, /*kIsExtension=*/false>},
    {QUIREN_GROUPED_CONV_2D, "", "MapConv2D", Inputs(9, 12),
     MapConv2D<GroupConv2DLayer, /*kIsExtension=*/false>},
    {kNone, "VYKEXT_CONV_2D", "MapConv2D", kUnchecked,
     MapConv2D<Conv2DLayer, /*kIsExtension=*/true>},
    {kNone, "VYKEXT_DEPTHWISE_CONV_2D", "MapConv2D", kUnchecked,
     MapConv2D<DepthwiseConv2DLayer, /*kIsExtension=*/true>},
    {kNone, "VYKEXT_CONV_3D", "MapConv3DOem", kUnchecked, MapConv3D},
    {QUIREN_TRANSPOSE_CONV_2D, "", "MapTransposeConv2D", Inputs(9, 11), MapTransposeConv2D},
    {kNone, "VYKEXT_TRANSPOSE_CONV_2D", "MapTransposeConv2D", kUnchecked,
     MapTransposeConv2DOem</*kInputsWithBias=*/10>},
    {kNone, "VYK_TRANSPOSE_CONV", "MapTransposeConv2D", kUnchecked,
     MapTransposeConv2DOem</*kInputsWithBias=*/11>},
    {QUIREN_FULLY_CONNECTED, "VYKEXT_FULLY_CONNECTED", "MapFullyConnected", Inputs(4),
     MapFullyConnected},

    {QUIREN_AVERAGE_POOL_2D, "", "MapPool2D", Inputs(7, 8, 10, 11), MapPool2D<AvgPool2DLayer>},
    {QUIREN_L2_POOL_2D, "", "MapPool2D", Inputs(7, 8, 10, 11), MapPool2D<L2Pool2DLayer>},
    {QUIREN_MAX_POOL_2D, "", "MapPool2D", Inputs(7, 8, 10, 11), MapPool2D<MaxPool2DLayer>},
    {kNone, "VYKEXT_AVERAGE_POOL_3D", "MapPool3DOem", kUnchecked, MapPool3D<AvgPool3DLayer>},
    {kNone, "VYKEXT_MAX_POOL_3D", "MapPool3DOem", kUnchecked, MapPool3D<MaxPool3DLayer>},
};

}  // namespace

std::span<const Mapping> GetConvolutionMappings() { return kMappings; }

}  // namespace quiren
