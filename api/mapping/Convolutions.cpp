#include "api/mapping/Mapping.h"
#include "common/Log.h"

// The functions that convert a model's convolutions, fully connected layers and pools into layers.

namespace quiren {

// Returns how much a QuirenPaddingScheme pads one axis of an image. `filter` is the length that the
// filter covers there, including the gaps of a dilated one.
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

// The first inputs of a convolution that isn't transposed. The padding is one input or four, so the
// inputs after it have no fixed positions. QUIREN_TRANSPOSE_CONV_2D and QUIREN_FULLY_CONNECTED also
// begin with the first three of these.
enum ConvolutionInput : uint32_t { kImage, kFilter, kBias, kPadding };

// The positions of an image's dimensions. A filter has the dimensions O, H, W, I, or 1, H, W, O for
// a depthwise convolution. So kHeight and kWidth are also the positions of its height and width.
enum ImageAxis { kBatch, kHeight, kWidth, kChannels };

// The positions of a volume's dimensions. A filter for volumes has the dimensions O, D, H, W, I. So
// kVolumeDepth, kVolumeHeight and kVolumeWidth are also the positions of its depth, height and
// width.
enum VolumeAxis { kVolumeBatch, kVolumeDepth, kVolumeHeight, kVolumeWidth, kVolumeChannels };

// Returns dimension `axis`, or 0 if there are fewer dimensions.
uint32_t GetDimension(llvm::ArrayRef<uint32_t> dims, size_t axis) {
  return axis < dims.size() ? dims[axis] : 0;
}

// Returns the padding that a scheme gives to one axis. Refuses the operation if that can't be
// computed.
Padding1D GetImplicitPadding(Operation& op, int32_t scheme, int64_t input, int64_t stride,
                             int64_t filter, int64_t dilation = 1) {
  const auto padding = ComputeImplicitPadding(input, stride, (filter - 1) * dilation + 1, scheme);
  if (!padding) op.MarkInvalid("a filter of {} with dilation {} has no padding", filter, dilation);
  return padding.value_or(Padding1D());
}

// The sizes from which ReadPadding computes the padding if the operation has a QuirenPaddingScheme.
struct WindowSizes {
  llvm::ArrayRef<uint32_t> image;  // N, H, W, C
  NNSize stride, filter, dilation = {1, 1};
};

// Returns the padding of an operation. If `isExplicit` is true, the four inputs from `position` on
// are the padding at the four sides. Otherwise the input at `position` is a QuirenPaddingScheme,
// and the padding follows from `sizes`.
NNPadding ReadPadding(Operation& op, uint32_t position, bool isExplicit, const WindowSizes& sizes) {
  if (isExplicit) {
    enum { kLeft, kRight, kTop, kBottom };
    return {.top = op.ReadCount(position + kTop, /*least=*/0),
            .right = op.ReadCount(position + kRight, /*least=*/0),
            .bottom = op.ReadCount(position + kBottom, /*least=*/0),
            .left = op.ReadCount(position + kLeft, /*least=*/0)};
  }

  // Compute the padding of the width and of the height from the scheme.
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

// Returns the size that the inputs `position` (width) and `position` + 1 (height) give.
NNSize ReadWidthAndHeight(Operation& op, uint32_t position) {
  return {.width = op.ReadCount(position), .height = op.ReadCount(position + 1)};
}

NNSize GetFilterSize(const OperandRecord& filter) {
  return {.width = GetDimension(filter.dimensions, kWidth),
          .height = GetDimension(filter.dimensions, kHeight)};
}

// Refuses the operation unless the bias has a suitable type: floats for an image of floats, and
// Int32 for a quantised image and filter. Returns false if the operation is refused, for this or an
// earlier reason.
bool RequireBiasType(Operation& op) {
  const Tensor *image = op.Input(kImage), *filter = op.Input(kFilter);
  if (op.IsRefused()) return false;
  if (!image->shape.IsQuantized()) {
    return op.RequireType(kBias, {DataType::Float32, DataType::Float16});
  }
  return !filter->shape.IsQuantized() || op.RequireType(kBias, {DataType::Int32});
}

// Returns the scale that the bias of a quantised convolution has to have: that of the image times
// that of the filter. If the filter has a scale for each channel, so has the bias. Returns
// std::nullopt if the bias can keep the scale that the caller has given it.
std::optional<QuantInfo> ComputeBiasScale(Operation& op, const Tensor& image,
                                          const Tensor& filter) {
  const OperandRecord& filterRecord = op.InputRecord(kFilter);
  if (filterRecord.type == QUIREN_TENSOR_QUANT8_SYMM_PER_CHANNEL) {
    // Compute a scale for each channel.
    const std::vector<float>& scales = filterRecord.channelQuant.scales;
    // If all scales are equal, `filter` has only one of them. This warning is harmless then.
    if (filter.shape.quant.GetScales().size() != scales.size()) {
      LogWarning("channel quant size != filter quant scale size.");
    }
    auto products = op.context.AllocateArray<float>(scales.size());
    for (size_t i = 0; i < scales.size(); ++i) products[i] = image.shape.GetScale() * scales[i];
    return QuantInfo(products, /*zeroPoint=*/0);
  }
  if (filterRecord.type == QUIREN_TENSOR_QUANT8_ASYMM) {
    // Compute the scale that the bias should have, and compare it with the caller's.
    const float expected = image.shape.GetScale() * filter.shape.GetScale();
    const float scale = op.InputRecord(kBias).scale;
    if (IsScaleEqual(scale, expected)) return std::nullopt;
    LogInfo("biasScale: {}, expectedScale{}", scale, expected);
    return QuantInfo(expected);
  }
  return std::nullopt;  // with other types of filters, the bias always keeps its scale
}

// Returns the bias of a convolution. The caller may have left out or rounded its scale, so the bias
// gets the one that ComputeBiasScale returns, if any.
Tensor* GetBiasTensor(Operation& op) {
  const Tensor* image = op.Input(kImage);
  const Tensor* filter = op.Input(kFilter);
  Tensor* given = op.Input(kBias);
  if (!RequireBiasType(op)) return nullptr;  // the operation is refused, so it needs no bias
  if (!image->shape.IsQuantized()) return given;
  const std::optional<QuantInfo> scale = ComputeBiasScale(op, *image, *filter);
  if (!scale) return given;

  // Create a second constant, with the same data and the new scale.
  const auto* constant = AsConstant(given);
  if (!constant) {
    op.MarkInvalid("the bias of a quantised convolution should be constant");
    return nullptr;
  }
  return op.context.CreateConstant(Shape(DataType::Int32Symmetric, given->shape, *scale),
                                   constant->data);
}

// Marks the operation as invalid if input `i` contradicts the channels of the image and the filter.
// For a depthwise convolution, the input is the number of result channels for each channel of the
// image. For a grouped one, it is the number of groups: 2 if the image has 8 channels and the
// filter has 4.
void CheckGroups(Operation& op, uint32_t i, bool isDepthwise) {
  const int64_t number = op.ReadInt(i);
  const uint32_t imageChannels = GetDimension(op.InputRecord(kImage).dimensions, kChannels);
  const uint32_t filterChannels = GetDimension(op.InputRecord(kFilter).dimensions, kChannels);
  const bool fits = isDepthwise ? imageChannels * number == filterChannels
                                : filterChannels * number == imageChannels;
  if (!fits && imageChannels != 0 && filterChannels != 0 && !op.IsRefused()) {
    op.MarkInvalid("MapConv2D: input {} is {}, but the image has {} channels and the filter {}", i,
                   number, imageChannels, filterChannels);
  }
}

// Returns whether a convolution has explicit padding, that is, an input for each of the four sides.
// Otherwise, a single input names a QuirenPaddingScheme. So there are two possible lists of inputs:
//
//   image, filter, bias, scheme, strideW, strideH, [groups], fuseCode, [nchw], ...
//   image, filter, bias, left, right, top, bottom, strideW, strideH, [groups], fuseCode, ...
//
// Plain convolutions have no `groups`. For depthwise convolutions, `groups` is the multiplier.
//
// If there are enough inputs for the second list, the type of the input `nchwOrStride` decides. In
// the first list, this input is `nchw`, a Boolean. In the second list, it is a stride, an integer.
bool HasExplicitPadding(const Operation& op, bool hasGroups) {
  const uint32_t nchwOrStride = hasGroups ? 8 : 7;
  const uint32_t minExplicitInputs = hasGroups ? 11 : 10;
  return op.NumInputs() >= minExplicitInputs && op.InputRecord(nchwOrStride).type == QUIREN_INT32;
}

// The positions of those inputs of a convolution that come after its padding. For example, the
// position `stride` = 4 means that input 4 is the width of the stride, and input 5 is its height.
struct Conv2DInputs {
  uint32_t stride;  // the stride's width; its height is the next input
  uint32_t groups;  // the number of groups, or the multiplier of a depthwise convolution
  uint32_t fuseCode;
  uint32_t nchw;
  uint32_t dilation;  // the dilation's width; its height is the next input
};

// Returns the positions of a convolution's inputs. The returned `groups` only has a meaning if
// `hasGroups` is true, and `nchw` only if `hasNchw` is true.
constexpr Conv2DInputs LocateConv2DInputs(bool isPaddingExplicit, bool hasGroups, bool hasNchw) {
  Conv2DInputs inputs = {};
  inputs.stride = kPadding + (isPaddingExplicit ? 4 : 1);  // the padding is four inputs, or one
  inputs.groups = inputs.stride + 2;
  inputs.fuseCode = hasGroups ? inputs.groups + 1 : inputs.groups;
  inputs.nchw = inputs.fuseCode + 1;
  inputs.dilation = hasNchw ? inputs.nchw + 1 : inputs.nchw;
  return inputs;
}

// The differences between the operations that MapConv2D converts.
struct Conv2DForm {
  bool isDepthwise;
  bool hasGroups;  // whether there is an input for `groups`, see Conv2DInputs
  bool hasNchw;    // whether there can be an input for `nchw`
};

struct Conv2DParameters {
  NNSize stride, dilation;
  NNPadding padding;
  QuirenFuseCode fuseCode;  // the activation
};

// Reads the parameters of a convolution from the operation's inputs. If one of them is wrong or not
// supported, refuses the operation.
Conv2DParameters ReadConv2DParameters(Operation& op, const Conv2DForm& form) {
  const bool isPaddingExplicit = HasExplicitPadding(op, form.hasGroups);
  const Conv2DInputs inputs = LocateConv2DInputs(isPaddingExplicit, form.hasGroups, form.hasNchw);

  const NNSize stride = ReadWidthAndHeight(op, inputs.stride);
  // The input `groups` is only checked. The layer doesn't need it, since it follows from the shapes
  // of the image and the filter.
  if (form.hasGroups) CheckGroups(op, inputs.groups, form.isDepthwise);
  const QuirenFuseCode fuseCode = op.ReadFuseCode(inputs.fuseCode);
  if (form.hasNchw) op.MarkUnsupportedIfNchw(inputs.nchw);

  // The width and height of the dilation are the last two inputs, and can be left out.
  const bool isDilated = op.NumInputs() == inputs.dilation + 2;
  const NNSize dilation = isDilated ? ReadWidthAndHeight(op, inputs.dilation) : NNSize{1, 1};

  const NNPadding padding = ReadPadding(op, kPadding, isPaddingExplicit,
                                        {.image = op.InputRecord(kImage).dimensions,
                                         .stride = stride,
                                         .filter = GetFilterSize(op.InputRecord(kFilter)),
                                         .dilation = dilation});
  return {.stride = stride, .dilation = dilation, .padding = padding, .fuseCode = fuseCode};
}

// Creates a layer for a plain, depthwise or grouped convolution, and one for its activation.
// `kIsExtension` is true for operations that were added by name, through an extension. These have
// no input for `nchw`.
template <typename Layer, bool kIsExtension>
void MapConv2D(Operation& op) {
  constexpr bool kIsPlain = std::is_same_v<Layer, Conv2DLayer>;
  constexpr bool kIsDepthwise = std::is_same_v<Layer, DepthwiseConv2DLayer>;
  op.RequireConstants({kBias}, "Bias as inputs not supported");

  // The filter of a depthwise convolution has the dimensions 1, H, W, O.
  if (kIsDepthwise && GetDimension(op.InputRecord(kFilter).dimensions, /*axis=*/0) != 1) {
    op.MarkUnsupportedWithError("MapDepthwiseConv2D: batches of filter should be 1");
  }

  const Conv2DParameters parameters = ReadConv2DParameters(
      op, {.isDepthwise = kIsDepthwise, .hasGroups = !kIsPlain, .hasNchw = !kIsExtension});
  const Shape result = op.ResultShape();
  Tensor* bias = GetBiasTensor(op);

  // Create the layers. Nothing is created if the operation was marked as unsupported or invalid.
  op.Create<Layer>(result, {op.Input(kImage), op.Input(kFilter), bias}, parameters.stride,
                   parameters.padding, parameters.dilation);
  op.AppendActivation(parameters.fuseCode);
}

// The positions of a transposed convolution's inputs.
struct TransposeConv2DInputs {
  uint32_t image, filter;
  bool isPaddingExplicit;
  uint32_t padding;  // the position of the scheme, or of the first of the four explicit numbers
  uint32_t stride;   // the stride's width; its height is the next input
  uint32_t fuseCode;
};

// Creates a layer for a transposed convolution, and one for its activation. Creates nothing if the
// operation is marked as unsupported or invalid, here or by the caller.
void CreateTransposeConv2D(Operation& op, const TransposeConv2DInputs& inputs, const Shape& result,
                           Tensor* bias) {
  if (result.IsDynamic()) op.MarkUnsupported(": Not support dynamic output shape");
  if (!bias || bias->shape.dims() != Dimensions{GetDimension(result.extents(), kChannels)}) {
    op.MarkInvalid("Bias shape invalid");
  }

  const NNSize stride = ReadWidthAndHeight(op, inputs.stride);
  const QuirenFuseCode fuseCode = op.ReadFuseCode(inputs.fuseCode);
  const NNSize filter = GetFilterSize(op.InputRecord(inputs.filter));
  if (filter.width < stride.width || filter.height < stride.height) {
    op.MarkUnsupportedWithError("Kernel dimension smaller than stride");
  }

  // Padding schemes are defined for plain convolutions, and depend on the size of the image. A
  // transposed convolution is the reverse, so its result takes the place of the image here.
  const NNPadding padding =
      ReadPadding(op, inputs.padding, inputs.isPaddingExplicit,
                  {.image = result.extents(), .stride = stride, .filter = filter});
  op.Create<TransposeConv2DLayer>(result, {op.Input(inputs.image), op.Input(inputs.filter), bias},
                                  stride, padding, /*dilation=*/NNSize{1, 1});
  op.AppendActivation(fuseCode);
}

// Creates a layer for a transposed convolution. The inputs of the operation are either
//
//   image, filter, bias, outputShape, scheme, strideW, strideH, fuseCode, nchw           or
//   image, filter, bias, left, right, top, bottom, strideW, strideH, fuseCode, nchw
void MapTransposeConv2D(Operation& op) {
  constexpr uint32_t kExplicitInputs = 11;  // the length of the second list
  const bool isPaddingExplicit = op.NumInputs() == kExplicitInputs;

  // The positions of the operation's inputs. They depend on whether the padding is given as a
  // scheme or explicitly, as four numbers.
  const TransposeConv2DInputs inputs = {.image = kImage,
                                        .filter = kFilter,
                                        .isPaddingExplicit = isPaddingExplicit,
                                        .padding = isPaddingExplicit ? 3u : 4u,
                                        .stride = isPaddingExplicit ? 7u : 5u,
                                        .fuseCode = isPaddingExplicit ? 9u : 7u};
  const uint32_t nchwInput = isPaddingExplicit ? 10 : 8;

  op.RequireConstants({kFilter, kBias}, "Weights as inputs not supported");
  op.MarkUnsupportedIfNchw(nchwInput);
  const Shape result = op.ResultShape();
  if (std::ranges::count(op.InputRecord(kFilter).dimensions, 0u)) {
    op.MarkUnsupported(": Not support dynamic filter shape");
  }
  Tensor* bias = GetBiasTensor(op);
  CreateTransposeConv2D(op, inputs, result, bias);
}

// Returns a bias of zeros for a convolution with this result. Returns nullptr if there can't be
// one, for instance because the operation has no filter.
Tensor* CreateZeroBias(Operation& op, const Shape& result, uint32_t imageInput,
                       uint32_t filterInput) {
  const Tensor* image = op.Input(imageInput);
  const Tensor* filter = op.Input(filterInput);
  if (!image || !filter) return nullptr;
  return MakeBiasTensor(op.context, result, image, filter, /*bias=*/nullptr);
}

// Creates a layer for a transposed convolution that was added by name, through the
// general-operation extension. If `hasBias` is true, its inputs are
//
//   outputShape, filter, image, bias, scheme, strideW, strideH, fuseCode, ...
//
// Otherwise `bias` is missing, and the inputs after it come one position earlier.
void MapTransposeConv2DOem(Operation& op, bool hasBias) {
  constexpr uint32_t kOemFilter = 1, kOemImage = 2, kOemBias = 3;
  const TransposeConv2DInputs inputs = {.image = kOemImage,
                                        .filter = kOemFilter,
                                        .isPaddingExplicit = false,
                                        .padding = hasBias ? 4u : 3u,
                                        .stride = hasBias ? 5u : 4u,
                                        .fuseCode = hasBias ? 7u : 6u};

  const Shape result = op.ResultShapes()[0];
  Tensor* bias = hasBias ? op.Input(kOemBias) : CreateZeroBias(op, result, kOemImage, kOemFilter);
  // ZUNA converts a bias of any numbers to the type that it needs, but can't convert truth values.
  if (bias && bias->shape.type == DataType::Boolean) op.MarkInvalid("Bias type invalid");
  CreateTransposeConv2D(op, inputs, result, bias);
}

// Creates the layers for a VYKEXT_TRANSPOSE_CONV_2D. It has 10 inputs if a bias is among them.
void MapVykextTransposeConv2D(Operation& op) {
  MapTransposeConv2DOem(op, /*hasBias=*/op.NumInputs() == 10);
}

// Creates the layers for a VYK_TRANSPOSE_CONV. It has 11 inputs if a bias is among them.
void MapVykTransposeConv(Operation& op) {
  MapTransposeConv2DOem(op, /*hasBias=*/op.NumInputs() == 11);
}

// Creates a fully connected layer, and one for its activation.
void MapFullyConnected(Operation& op) {
  constexpr uint32_t kFuseCodeInput = 3;
  op.RequireConstants({kBias, kFuseCodeInput}, "bias as inputs not supported");
  RequireBiasType(op);

  // If the weights have a scale for each channel, the bias gets such scales, too: GetBiasTensor
  // computes them. Otherwise the bias keeps the scale that the caller has given it.
  const bool hasChannelScales =
      op.InputRecord(kFilter).type == QUIREN_TENSOR_QUANT8_SYMM_PER_CHANNEL;
  Tensor* bias = hasChannelScales ? GetBiasTensor(op) : op.Input(kBias);

  const QuirenFuseCode fuseCode = op.ReadFuseCode(kFuseCodeInput);
  op.Emit<FullyConnectedLayer>({op.Input(kImage), op.Input(kFilter), bias});
  op.AppendActivation(fuseCode);
}

// Creates a layer for a pool on images, and one for its activation. The inputs are either
//
//   image, scheme, strideW, strideH, windowW, windowH, fuseCode, nchw                     or
//   image, left, right, top, bottom, strideW, strideH, windowW, windowH, fuseCode, nchw
//
// In both lists, `nchw` can be left out.
template <typename Layer>
void MapPool2D(Operation& op) {
  constexpr uint32_t kMinExplicitInputs = 10;  // the second list without `nchw`
  const bool isPaddingExplicit = op.NumInputs() >= kMinExplicitInputs;

  // The positions of the operation's inputs. They depend on whether the padding is given as a
  // scheme or explicitly, as four numbers.
  constexpr uint32_t kPoolPadding = 1;  // where the scheme is, or the first of four numbers
  const uint32_t strideInput = isPaddingExplicit ? 5 : 2;
  const uint32_t windowInput = isPaddingExplicit ? 7 : 4;
  const uint32_t fuseCodeInput = isPaddingExplicit ? 9 : 6;
  const uint32_t nchwInput = isPaddingExplicit ? 10 : 7;

  op.MarkUnsupportedIfNchw(nchwInput);
  const NNSize stride = ReadWidthAndHeight(op, strideInput);
  const NNSize window = ReadWidthAndHeight(op, windowInput);
  const QuirenFuseCode fuseCode = op.ReadFuseCode(fuseCodeInput);
  const NNPadding padding =
      ReadPadding(op, kPoolPadding, isPaddingExplicit,
                  {.image = op.InputRecord(kImage).dimensions, .stride = stride, .filter = window});

  op.Emit<Layer>({op.Input(kImage)}, window, stride, padding);
  op.AppendActivation(fuseCode);
}

// ---- Operations on volumes. Their inputs give sizes in the order height, depth, width.

constexpr uint32_t kVolume = 0;  // the first input of all these operations

// Returns the size that three inputs give: the height, the depth and the width. The height is the
// input at `position`, and the other two follow.
NNSize3D ReadSize3D(Operation& op, uint32_t position) {
  enum { kSizeHeight, kSizeDepth, kSizeWidth };
  return {.depth = op.ReadCount(position + kSizeDepth),
          .height = op.ReadCount(position + kSizeHeight),
          .width = op.ReadCount(position + kSizeWidth)};
}

// Returns the padding of an operation on volumes. The operation's input `schemeInput` is a
// QuirenPaddingScheme, from which this function computes the padding.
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

// Creates a layer for a convolution on volumes, and one for its activation. The inputs of the
// operation are
//
//   volume, filter, bias, padding scheme, three for the stride, fuseCode, three for the dilation
void MapConv3D(Operation& op) {
  constexpr uint32_t kScheme = 3, kStride = 4, kFuseCode = 7, kDilation = 8;
  op.RequireConstants({kBias}, "Bias as inputs not supported");

  const NNSize3D stride = ReadSize3D(op, kStride);
  const QuirenFuseCode fuseCode = op.ReadFuseCode(kFuseCode);
  const NNSize3D dilation = ReadSize3D(op, kDilation);

  // The size of the window is that of the filter.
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

// A row for each operation: its code, its name in the general-operation extension, its name in the
// log, the accepted numbers of inputs, and the function that creates its layers. The number of
// inputs isn't checked if the caller has added the operation by its name.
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
    {kNone, "VYKEXT_TRANSPOSE_CONV_2D", "MapTransposeConv2D", kUnchecked, MapVykextTransposeConv2D},
    {kNone, "VYK_TRANSPOSE_CONV", "MapTransposeConv2D", kUnchecked, MapVykTransposeConv},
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
