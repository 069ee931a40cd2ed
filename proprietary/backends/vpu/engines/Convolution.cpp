#include "proprietary/backends/vpu/engines/Convolution.h"

#include "proprietary/backends/vpu/engines/ConvolutionData.h"
#include "proprietary/backends/vpu/engines/Operands.h"

namespace quiren::vpu {
namespace {

using namespace qir;

// The input slots of a convolution's command. The first three hold the layer's operands, in their
// order. The others are only for filters with a scale for each channel: two tables with the factor
// of each channel, as a multiplier and a shift.
enum Slot : uint32_t { kImage, kFilter, kBias, kMultipliers, kShifts };

// Returns the DSP's operation for a convolution. There are different ones, for example for
// depthwise and for dilated convolutions, and for filters with a scale for each channel.
OpType GetOpType(const Layer& layer, const ConvShape& shape) {
  if (layer.Is<TransposeConv2DLayer>()) return OpType::DECONV2D;
  if (shape.groups > 1) return OpType::GROUPCONV2D;
  if (shape.IsDilated()) {
    if (shape.isDepthwise) return shape.isPerChannel ? OpType::DIPCDWCONV2D : OpType::DIDWCONV2D;
    return shape.isPerChannel ? OpType::DIPCCONV2D : OpType::DICONV2D;
  }
  if (shape.isDepthwise) return shape.isPerChannel ? OpType::PCDWCONV2D : OpType::DWCONV2D;
  return shape.isPerChannel ? OpType::PCCONV2D : OpType::CONV2D;
}

// Writes into the record the zero point of a filter with a single scale, and the factor that
// converts the sums of products to the result. Returns false if the factor can't be stored.
template <typename Params>
bool SetOutputFactor(const Layer& layer, Params& params) {
  const Shape& filter = layer.GetInput(kFilter)->shape;
  const float inputScale = layer.GetInput(kImage)->shape.GetScale();
  const float outputScale = layer.GetOutput()->shape.GetScale();
  const auto factor = QuantizeConvolutionMultiplier(filter.GetScale(), inputScale, outputScale);
  if (!factor) return false;
  params.quantizedScale = factor->multiplier;
  params.outputShift = factor->shift;
  params.zeroPtCoeff = filter.GetZeroPoint();
  return true;
}

// Returns whether the factors of all channels can be stored as a multiplier and a shift. The factor
// of a channel converts its sums of products to the result. Only a filter with a scale for each
// channel needs such factors.
bool CanStoreFactorsOfChannels(const Layer& layer) {
  const float inputScale = layer.GetInput(kImage)->shape.GetScale();
  const float outputScale = layer.GetOutput()->shape.GetScale();
  const auto canStoreFactor = [&](float filterScale) {
    return QuantizeConvolutionMultiplier(filterScale, inputScale, outputScale).has_value();
  };
  return llvm::all_of(layer.GetInput(kFilter)->shape.quant.GetScales(), canStoreFactor);
}

// Writes into the record of a convolution how the DSP converts the sums of products to an 8-bit
// result, and to which range the fused activation limits this result. Returns false if a factor
// can't be stored.
template <typename Params>
bool SetConversion(const Job& job, const ConvShape& shape, Params& params) {
  const Shape& output = job.layer.GetOutput()->shape;
  params.zeroPtInput = job.layer.GetInput(kImage)->shape.GetZeroPoint();
  params.zeroPtOutput = output.GetZeroPoint();

  // The record has room for one factor. If each channel has its own, BindConvolution() gives them
  // to the DSP as tables.
  if (shape.isPerChannel) {
    if (!CanStoreFactorsOfChannels(job.layer)) return false;
  } else {
    if (!SetOutputFactor(job.layer, params)) return false;
  }

  const ActivationRange range =
      ComputeActivationRange(output.GetScale(), job.activation, output.GetZeroPoint());
  params.reluMin = range.min;
  params.reluMax = range.max;
  return true;
}

// Like SetConversion(), for a result in half precision. Such a result isn't rescaled, and the
// record has separate fields for its range.
void SetFloat16Conversion(Activation activation, ConvParams& params) {
  const auto [low, high] = GetBounds<float>(activation);
  params.F32_reluMin = low;
  params.F32_reluMax = high;
  params.quantizedScale = 1;
}

// Writes into the record the extents that all convolutions have.
template <typename Params>
void SetExtents(const ConvShape& shape, CheckedNarrowing& narrow, Params& params) {
  params.input = shape.input;
  params.output = shape.output;
  params.batch = shape.batch;
  params.kernelW = narrow(shape.kernelW);
  params.kernelH = narrow(shape.kernelH);
}

// Returns where the middle of a convolution's window lies along one axis, counted from the first
// pixel of the window. The `pixels` of the window are `dilation` apart. For example, three pixels
// with a dilation of 2 extend over five columns, and column 2 is in the middle.
int64_t GetMiddleOfWindow(uint32_t pixels, uint32_t dilation) {
  const uint64_t extent = uint64_t{dilation} * (pixels - 1) + 1;
  return static_cast<int64_t>(extent / 2);
}

// Writes into the record how the window of a convolution moves over the image: its stride, and the
// offset of the middle of the first window. The first window begins in the padding, if there is
// any, so the offset can be negative.
template <typename Params>
void SetStrideAndOffset(const ConvShape& shape, CheckedNarrowing& narrow, Params& params) {
  params.stride = narrow(shape.stride.width);  // the support rules demand the same for both axes
  params.offsetX =
      narrow(GetMiddleOfWindow(shape.kernelW, shape.dilation.width) - shape.padding.left);
  params.offsetY =
      narrow(GetMiddleOfWindow(shape.kernelH, shape.dilation.height) - shape.padding.top);
}

constexpr char kNoFactor[] = "Failed multiplier quantization";
constexpr char kTooLarge[] = "ConvEngine: an attribute doesn't fit the command";
constexpr char kNoSuchVariant[] = "Encounter unexpected convolution variants.";

// Writes the command for a convolution that is neither dilated nor transposed, or for a fully
// connected layer, into `record`. Returns a message if this fails, for example because no tile
// fits.
Failure PlanUndilated(const Job& job, const ConvShape& shape, const FilterBytes& filter,
                      CommandRecord& record) {
  ConvParams params;
  CheckedNarrowing narrow;
  SetExtents(shape, narrow, params);
  SetStrideAndOffset(shape, narrow, params);
  params.numGroups = shape.groups;
  if (job.activation != Activation::kNone) params.flags |= kHasActivation;
  if (shape.isFloat16) {
    params.flags |= kIsFloat16;
    SetFloat16Conversion(job.activation, params);
  } else if (!SetConversion(job, shape, params)) {
    return kNoFactor;
  }
  if (!narrow.allFit) return kTooLarge;

  // The tiles depend on the kernel, the program with which the DSP computes the convolution. So
  // PlanTiles() chooses both.
  if (Failure failure = PlanTiles(shape, filter, job.memory, params); !failure.empty()) {
    return failure;
  }
  SetOperation(record, GetOpType(job.layer, shape), params);
  return {};
}

// Writes the command for a dilated convolution into `record`: the pixels of a window are `dilation`
// columns and rows apart. Returns a message if this fails, for example because no tile fits into
// the DSP's memory.
Failure PlanDilated(const Job& job, const ConvShape& shape, CommandRecord& record) {
  constexpr uint32_t kHasActivationFlag = 1 << 0, kIsDepthwiseFlag = 1 << 2;
  DilatedConvParams params;
  CheckedNarrowing narrow;
  SetExtents(shape, narrow, params);
  SetStrideAndOffset(shape, narrow, params);
  if (!SetConversion(job, shape, params)) return kNoFactor;

  // The record has one dilation for both axes. The support rule for convolutions only allows layers
  // whose dilation is the same along both.
  params.dilation = narrow(shape.dilation.width);
  if (job.activation != Activation::kNone) params.flags |= kHasActivationFlag;
  if (shape.isDepthwise) params.flags |= kIsDepthwiseFlag;
  if (!narrow.allFit) return kTooLarge;
  if (Failure failure = PlanTiles(shape, job.memory, params); !failure.empty()) return failure;
  SetOperation(record, GetOpType(job.layer, shape), params);
  return {};
}

// Returns how many pixels the DSP drops before the result of a transposed convolution, along one
// axis. All windows together can cover more pixels than the result has. The DSP drops half of the
// surplus before the result, and the rest behind it.
//
// For example, 4 windows of 4 pixels with a stride of 2 cover 10 pixels. If the result has 8
// pixels, the DSP drops one on each side.
uint64_t CountDroppedPixels(uint64_t windows, uint64_t outputExtent, uint64_t windowExtent,
                            uint64_t stride) {
  const uint64_t coveredExtent = (windows - 1) * stride + windowExtent;
  return coveredExtent > outputExtent ? (coveredExtent - outputExtent) / 2 : 0;
}

// Writes the command for a transposed convolution into `record`. Such a convolution adds a window
// to the result for each pixel of the operand. Returns a message if this fails, for example because
// the DSP doesn't support the padding, or because no tile fits into its memory.
Failure PlanTransposed(const Job& job, const ConvShape& shape, CommandRecord& record) {
  // The windows that a transposed convolution adds to its result can cover more pixels than the
  // result has. The DSP then drops the surplus at the edges.
  const NNSize stride = shape.stride;
  const uint64_t droppedLeft =
      CountDroppedPixels(shape.input.w, shape.output.w, shape.kernelW, stride.width);
  const uint64_t droppedAbove =
      CountDroppedPixels(shape.input.h, shape.output.h, shape.kernelH, stride.height);

  DeconvParams params;
  CheckedNarrowing narrow;
  SetExtents(shape, narrow, params);
  params.strideW = narrow(stride.width);
  params.strideH = narrow(stride.height);
  params.offsetLeft = narrow(droppedLeft);
  params.offsetTop = narrow(droppedAbove);
  if (!SetConversion(job, shape, params)) return kNoFactor;
  if (!narrow.allFit) return kTooLarge;

  // `shape.padding` tells how many columns and rows the layer drops at each edge of its result. The
  // command always drops half of them (rounded down) on the left and above. So a layer that drops 3
  // columns on the left and 1 on the right isn't supported, for example.
  if (shape.padding.left != droppedLeft || shape.padding.top != droppedAbove) {
    return "ConvEngine: the padding should be the same on both sides";
  }
  if (Failure failure = PlanTiles(shape, job.memory, params); !failure.empty()) return failure;
  SetOperation(record, OpType::DECONV2D, params);
  return {};
}

bool Is8Bit(const Tensor* tensor) {
  return tensor->shape.IsQuantized() && GetDataTypeSize(tensor->shape.type) == 1;
}

// Returns whether the compiler can bring the filter of a fully connected layer into the layout that
// most of the DSP's kernels read. For that, the data must have 8 bits, and filter and bias must be
// constant.
bool CanRearrangeFilter(const Layer& layer) {
  return Is8Bit(layer.GetInput(kImage)) && !layer.HasDynamicWeight() && layer.GetConstBias();
}

// Binds the factors that convert the sums of products to the result, for a filter with a scale for
// each channel. The DSP reads them from two tables: one with the multipliers of all channels, and
// one with their shifts.
void BindFactorsOfChannels(const Layer& layer, Operands& operands) {
  const float inputScale = layer.GetInput(kImage)->shape.GetScale();
  const float outputScale = layer.GetOutput()->shape.GetScale();
  std::vector<int32_t> multipliers, shifts;
  for (const float filterScale : layer.GetInput(kFilter)->shape.quant.GetScales()) {
    // PlanConvolution() has checked that all factors can be stored.
    const FixedPoint factor = *QuantizeConvolutionMultiplier(filterScale, inputScale, outputScale);
    multipliers.push_back(factor.multiplier);
    shifts.push_back(factor.shift);
  }
  operands.BindTable(kMultipliers, multipliers);
  operands.BindTable(kShifts, shifts);
}

// Writes the extents of a fully connected layer into `shape`. For the DSP, such a layer is a
// convolution of images with a single pixel, which has `inputChannels` channels. For example, if
// `inputChannels` is 10, an operand of 20 elements is a batch of 2 images.
void SetFullyConnectedExtents(const Layer& layer, ConvShape& shape) {
  const Shape& filter = layer.GetInput(kFilter)->shape;
  const uint32_t outputChannels = filter[0];
  const uint32_t inputChannels = filter.GetNumElements() / outputChannels;
  shape.input = {inputChannels, 1, 1};
  shape.output = {outputChannels, 1, 1};
  shape.batch = layer.GetInput(kImage)->shape.GetNumElements() / inputChannels;
  shape.kernelW = shape.kernelH = 1;
}

}  // namespace

// Reads the extents and attributes of a convolution or a fully connected layer.
ConvShape::ConvShape(const Layer& layer)
    : isDepthwise(layer.Is<DepthwiseConv2DLayer>()),
      isPerChannel(layer.UsePerChannelQuant()),
      isFloat16(layer.GetInput(kImage)->shape.type == DataType::Float16) {
  if (layer.Is<FullyConnectedLayer>()) {
    SetFullyConnectedExtents(layer, *this);
    canRearrangeFilter = CanRearrangeFilter(layer);  // always true for convolutions
    return;
  }

  const Dimensions image = NormalizeTo4D(layer.GetInput(kImage)->shape);
  const Dimensions filter = NormalizeTo4D(layer.GetInput(kFilter)->shape);
  input = GetDims3(image);
  output = GetDims3(NormalizeTo4D(layer.GetOutput()->shape));
  batch = image[Dimensions::N];
  kernelW = filter[Dimensions::W];
  kernelH = filter[Dimensions::H];

  const auto& conv = static_cast<const Conv2DBase&>(layer);
  stride = conv.stride;
  dilation = conv.dilationRate;
  padding = conv.padding;
  if (const auto* group = layer.As<GroupConv2DLayer>()) groups = group->numGroups;
}

FilterBytes::FilterBytes(const Layer& layer)
    : signBit(BaseType(layer.GetInput(kFilter)->shape.type) == DataType::Int8 ? 0 : 0x80) {
  if (const Constant* constant = AsConstant(layer.GetInput(kFilter))) {
    data = constant->GetValues<uint8_t>();
  }
}

namespace {

// Returns why the DSP doesn't support the layer's tensors, or an empty text if it does.
Failure FindUnsupportedTensor(const Layer& layer, const ConvShape& shape,
                              const FilterBytes& filter) {
  // `canRearrangeFilter` is false for fully connected layers in half precision, and for fully
  // connected layers whose filter or bias isn't constant. The DSP has kernels for such layers, so
  // there is nothing to check.
  if (!shape.canRearrangeFilter) return {};

  // For all other layers, the compiler may have to rearrange the filter and to change the bias. It
  // can only do that if filter and bias are constant.
  const Constant* bias = layer.GetConstBias();
  const bool isBiasComplete = bias && bias->GetValues<int32_t>().size() == shape.output.d;
  if (filter.data.empty() || !isBiasComplete) {
    return "ConvEngine: filter and bias should be constant";
  }
  if (!Is8Bit(layer.GetInput(kImage)) || !Is8Bit(layer.GetOutput())) return kNoSuchVariant;
  return {};
}

// Returns why the DSP can't compute a convolution or a fully connected layer, or an empty text if
// it can.
Failure FindUnsupported(const Layer& layer, const ConvShape& shape, const FilterBytes& filter) {
  const Failure failure = FindUnsupportedTensor(layer, shape, filter);
  if (!failure.empty()) return failure;

  if (layer.Is<FullyConnectedLayer>() && shape.isPerChannel) {
    return "ConvEngine: a fully connected layer has one scale";
  }

  // The DSP supports no transposed convolutions with a dilation or with a scale for each channel.
  if (layer.Is<TransposeConv2DLayer>() && (shape.isPerChannel || shape.IsDilated())) {
    return kNoSuchVariant;
  }

  // The DSP supports no dilated convolutions with groups.
  if (shape.IsDilated() && shape.groups > 1) return kNoSuchVariant;
  return {};
}

}  // namespace

// Writes the command for a convolution or a fully connected layer into `record`. Returns a message
// if the DSP can't compute it.
Failure PlanConvolution(const Job& job, CommandRecord& record) {
  const ConvShape shape(job.layer);
  const FilterBytes filter(job.layer);
  if (Failure failure = FindUnsupported(job.layer, shape, filter); !failure.empty()) return failure;

  // The DSP has different commands for transposed, for dilated and for all other convolutions.
  if (job.layer.Is<TransposeConv2DLayer>()) return PlanTransposed(job, shape, record);
  if (shape.IsDilated()) return PlanDilated(job, shape, record);
  return PlanUndilated(job, shape, filter, record);
}

namespace {

// Returns whether a command reads the filter and the bias as they lie in the graph. This depends on
// its kernel, that is, on the program with which the DSP computes the convolution.
bool ReadsFilterOfGraph(const CommandRecord& record) {
  if (record.opType != OpType::CONV2D) return false;  // no other operation uses these kernels
  const ConvKernel kernel = GetKernel(record.Get<ConvParams>().flags);
  return kernel == ConvKernel::kPixel || kernel == ConvKernel::kPixelFloat16;
}

}  // namespace

// Assigns the tensors that a convolution's command reads to the input slots of the record. In most
// cases, the filter becomes a new constant, in the layout that the DSP's kernel reads.
void BindConvolution(const Job& job, const CommandRecord& record, Operands& operands) {
  const Layer& layer = job.layer;
  const ConvShape shape(layer);
  operands.BindInput(kImage, layer.GetInput(kImage));

  // Some kernels of the DSP can read the filter and the bias in the layout that they have in the
  // graph, so no new constants are needed. These kernels are only used for filters with a single
  // scale, so there are no factors of channels to bind either.
  if (ReadsFilterOfGraph(record)) {
    operands.BindInput(kFilter, layer.GetInput(kFilter));
    operands.BindInput(kBias, layer.GetInput(kBias));
    return;
  }

  // `fillFilter` and `fillBias` are functions that write the new constants later. Some kernels read
  // the bias as it is; then `fillBias` is empty.
  ConvData data(layer, shape, record);
  operands.BindInput(kFilter, data.filterSize, std::move(data.fillFilter));
  if (data.fillBias) {
    const uint64_t biasSize = uint64_t{shape.output.d} * sizeof(int32_t);
    operands.BindInput(kBias, biasSize, std::move(data.fillBias));
  } else {
    operands.BindInput(kBias, layer.GetInput(kBias));
  }
  if (shape.isPerChannel) BindFactorsOfChannels(layer, operands);
}

}  // namespace quiren::vpu
