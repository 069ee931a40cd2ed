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

// Returns the DSP's operation for a convolution. There are different ones for depthwise and for
// dilated convolutions, and for filters with a scale for each channel.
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

// Writes into the record what all convolutions have in common: the extents, and how the DSP
// converts the sums of products to the result. Returns a message if a factor can't be stored.
template <typename Params>
Failure FillParams(const Job& job, const ConvShape& shape, CheckedNarrowing& narrow,
                   Params& params) {
  params.input = shape.input;
  params.output = shape.output;
  params.batch = shape.batch;
  params.kernelW = narrow(shape.kernelW);
  params.kernelH = narrow(shape.kernelH);

  const Shape& input = job.layer.GetInput(kImage)->shape;
  const Shape& filter = job.layer.GetInput(kFilter)->shape;
  const Shape& output = job.layer.GetOutput()->shape;

  // Numbers in half precision have no scale and no zero point, so nothing is converted.
  if (shape.isFloat16) {
    params.quantizedScale = 1;
    return {};
  }
  params.zeroPtInput = input.GetZeroPoint();
  params.zeroPtOutput = output.GetZeroPoint();

  // The record has room for one factor. If each channel has its own factor, BindConvolution() binds
  // all of them as tables, and this loop only checks that they can be stored.
  for (const float scale : filter.quant.GetScales()) {
    const auto factor = QuantizeConvolutionMultiplier(scale, input.GetScale(), output.GetScale());
    if (!factor) return "Failed multiplier quantization";
    if (shape.isPerChannel) continue;
    params.quantizedScale = factor->multiplier;
    params.outputShift = factor->shift;
    params.zeroPtCoeff = filter.GetZeroPoint();
  }

  const ActivationRange range =
      ComputeActivationRange(output.GetScale(), job.activation, output.GetZeroPoint());
  params.reluMin = range.min;
  params.reluMax = range.max;
  return {};
}

// Writes the stride, and where in the image the middle of the first window lies.
template <typename Params>
void FillOffsets(const ConvShape& shape, uint32_t middleX, uint32_t middleY,
                 CheckedNarrowing& narrow, Params& params) {
  params.stride = narrow(shape.stride.width);
  params.offsetX = narrow(int64_t{middleX} - shape.padding.left);
  params.offsetY = narrow(int64_t{middleY} - shape.padding.top);
}

constexpr char kTooLarge[] = "ConvEngine: an attribute doesn't fit the command";

// Writes the command for a convolution without dilation, or for a fully connected layer, into
// `record`. Returns a message if this fails, for example because no tile fits into the DSP's
// memory.
Failure PlanUndilated(const Job& job, const ConvShape& shape, const FilterBytes& filter,
                      CommandRecord& record) {
  ConvParams params;
  CheckedNarrowing narrow;
  if (Failure failure = FillParams(job, shape, narrow, params); !failure.empty()) return failure;
  FillOffsets(shape, shape.kernelW / 2, shape.kernelH / 2, narrow, params);

  // Tell the DSP about groups and the fused activation. FillParams() has written the range of an
  // 8-bit result already; half precision has fields of its own for it.
  params.numGroups = shape.groups;
  if (job.activation != Activation::kNone) params.flags |= kHasActivation;
  if (shape.isFloat16) {
    params.flags |= kIsFloat16;
    const auto [low, high] = GetBounds<float>(job.activation);
    params.F32_reluMin = low;
    params.F32_reluMax = high;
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
  enum DilatedFlags : uint32_t { kHasActivationBit = 0, kIsDepthwiseBit = 2 };
  DilatedConvParams params;
  CheckedNarrowing narrow;
  if (Failure failure = FillParams(job, shape, narrow, params); !failure.empty()) return failure;

  // Returns where the middle of a window lies, counted from its first pixel.
  const auto getMiddle = [](uint32_t dilation, uint32_t kernel) {
    return static_cast<uint32_t>((uint64_t{dilation} * (kernel - 1) + 1) / 2);
  };
  FillOffsets(shape, getMiddle(shape.dilation.width, shape.kernelW),
              getMiddle(shape.dilation.height, shape.kernelH), narrow, params);
  params.dilation = narrow(shape.dilation.width);
  params.flags = (job.activation != Activation::kNone) << kHasActivationBit |
                 shape.isDepthwise << kIsDepthwiseBit;
  if (!narrow.allFit) return kTooLarge;
  if (Failure failure = PlanTiles(shape, job.memory, params); !failure.empty()) return failure;
  SetOperation(record, GetOpType(job.layer, shape), params);
  return {};
}

// Writes the command for a transposed convolution into `record`. Such a convolution adds up one
// window for each pixel of the operand. In the result, these windows lie `stride` pixels apart, so
// the result is larger than the operand. Returns a message if this fails, for example because the
// padding isn't symmetric or no tile fits into the DSP's memory.
Failure PlanTransposed(const Job& job, const ConvShape& shape, CommandRecord& record) {
  DeconvParams params;
  CheckedNarrowing narrow;
  if (Failure failure = FillParams(job, shape, narrow, params); !failure.empty()) return failure;
  params.strideW = narrow(shape.stride.width);
  params.strideH = narrow(shape.stride.height);

  // Returns how many pixels the DSP drops before the first pixel of the result. All windows
  // together can cover more pixels than the result has; half of the surplus lies before it.
  const auto getOffset = [](uint64_t in, uint64_t out, uint64_t kernel, uint64_t stride) {
    const uint64_t reach = (in - 1) * stride + kernel;
    return reach > out ? (reach - out) / 2 : 0;
  };
  params.offsetLeft =
      narrow(getOffset(shape.input.w, shape.output.w, shape.kernelW, shape.stride.width));
  params.offsetTop =
      narrow(getOffset(shape.input.h, shape.output.h, shape.kernelH, shape.stride.height));
  if (!narrow.allFit) return kTooLarge;
  if (shape.padding.left != params.offsetLeft || shape.padding.top != params.offsetTop) {
    return "ConvEngine: the padding should be the same on both sides";
  }
  if (Failure failure = PlanTiles(shape, job.memory, params); !failure.empty()) return failure;
  SetOperation(record, OpType::DECONV2D, params);
  return {};
}

bool Is8Bit(const Tensor* tensor) {
  return tensor->shape.IsQuantized() && GetDataTypeSize(tensor->shape.type) == 1;
}

}  // namespace

// Reads the extents and attributes of a convolution or a fully connected layer.
ConvShape::ConvShape(const Layer& layer)
    : isDepthwise(layer.Is<DepthwiseConv2DLayer>()),
      isPerChannel(layer.UsePerChannelQuant()),
      isFloat16(layer.GetInput(0)->shape.type == DataType::Float16) {
  const Shape& in = layer.GetInput(kImage)->shape;
  const Shape& filter = layer.GetInput(kFilter)->shape;
  const Shape& out = layer.GetOutput()->shape;

  // For the DSP, a fully connected layer is a convolution of images with a single pixel. That pixel
  // has all elements of a row as its channels.
  if (layer.Is<FullyConnectedLayer>()) {
    const uint32_t results = filter[0], taps = filter.GetNumElements() / results;
    input = {taps, 1, 1};
    output = {results, 1, 1};
    batch = in.GetNumElements() / taps;
    kernelW = kernelH = 1;
    readsFilterOfGraph =
        !Is8Bit(layer.GetInput(kImage)) || layer.HasDynamicWeight() || !layer.GetConstBias();
    return;
  }

  const Dimensions input4D = NormalizeTo4D(in), filter4D = NormalizeTo4D(filter);  // N, H, W, C
  input = GetDims3(input4D);
  output = GetDims3(NormalizeTo4D(out));
  batch = input4D[0];
  kernelW = filter4D[2];
  kernelH = filter4D[1];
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

// Writes the command for a convolution or a fully connected layer into `record`. Returns a message
// if the DSP can't compute it.
Failure PlanConvolution(const Job& job, CommandRecord& record) {
  const Layer& layer = job.layer;
  const ConvShape shape(layer);
  const FilterBytes filter(layer);

  // Unless the DSP can read the filter as it lies in the graph, the compiler rearranges the 8-bit
  // weights and can change the bias. So both must be constant.
  if (!shape.readsFilterOfGraph) {
    const Constant* bias = layer.GetConstBias();
    if (filter.data.empty() || !bias || bias->GetValues<int32_t>().size() != shape.output.d) {
      return "ConvEngine: filter and bias should be constant";
    }
    if (!Is8Bit(layer.GetInput(kImage)) || !Is8Bit(layer.GetOutput())) {
      return "Encounter unexpected convolution variants.";
    }
  }
  if (layer.Is<FullyConnectedLayer>() && shape.isPerChannel) {
    return "ConvEngine: a fully connected layer has one scale";
  }

  // Transposed, dilated and other convolutions have different commands. The DSP supports neither
  // transposed convolutions with a dilation or a scale for each channel, nor dilated ones with
  // groups.
  if (layer.Is<TransposeConv2DLayer>()) {
    if (shape.isPerChannel || shape.IsDilated())
      return "Encounter unexpected convolution variants.";
    return PlanTransposed(job, shape, record);
  }
  if (!shape.IsDilated()) return PlanUndilated(job, shape, filter, record);
  if (shape.groups > 1) return "Encounter unexpected convolution variants.";
  return PlanDilated(job, shape, record);
}

// Assigns the tensors that a convolution's command reads to the input slots of the record. In most
// cases, the filter becomes a new constant, in the layout that the DSP's kernel reads.
void BindConvolution(const Job& job, const CommandRecord& record, Operands& operands) {
  const Layer& layer = job.layer;
  const ConvShape shape(layer);
  operands.BindInput(kImage, layer.GetInput(kImage));

  // Some kernels read the filter as it lies in the graph.
  const bool isPixelKernel = record.opType == OpType::CONV2D &&
                             GetKernel(record.Get<ConvParams>().flags) == ConvKernel::kPixel;
  if (shape.readsFilterOfGraph || isPixelKernel) {
    operands.BindInput(kFilter, layer.GetInput(kFilter));
    operands.BindInput(kBias, layer.GetInput(kBias));
    return;
  }

  ConvData data(layer, shape, record);
  operands.BindInput(kFilter, data.filterSize, std::move(data.fillFilter));
  if (data.fillBias) {
    operands.BindInput(kBias, uint64_t{shape.output.d} * sizeof(int32_t), std::move(data.fillBias));
  } else {
    operands.BindInput(kBias, layer.GetInput(kBias));
  }
  if (!shape.isPerChannel) return;

  // If each channel of the filter has its own scale, the DSP reads the factors of all channels from
  // two tables: one with the multipliers, and one with the shifts. bindFactors() binds one of them;
  // `part` is the member of FixedPoint that it holds.
  const auto bindFactors = [&](Slot slot, int32_t FixedPoint::* part) {
    std::vector<int32_t> values;
    for (const float scale : layer.GetInput(kFilter)->shape.quant.GetScales()) {
      const FixedPoint factor = *QuantizeConvolutionMultiplier(
          scale, layer.GetInput(kImage)->shape.GetScale(), layer.GetOutput()->shape.GetScale());
      values.push_back(factor.*part);
    }
    operands.BindInput(slot, values.size() * sizeof(int32_t),
                       [values](uint8_t* destination, uint64_t size) {
                         std::memcpy(destination, values.data(), size);
                       });
  };
  bindFactors(kMultipliers, &FixedPoint::multiplier);
  bindFactors(kShifts, &FixedPoint::shift);
}

}  // namespace quiren::vpu
