#include "proprietary/backends/vpu/engines/Convolution.h"

#include "proprietary/backends/vpu/engines/ConvolutionData.h"
#include "proprietary/backends/vpu/engines/Operands.h"

namespace quiren::vpu {
namespace {

using namespace qir;

// The input slots of a convolution's command. The first three hold the layer's operands, in their
// order. The others are for filters with a scale for each channel: each of these has its factor.
enum Slot : uint32_t { kImage, kFilter, kBias, kMultipliers, kShifts };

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

// Fills in what the records of all convolutions have in common.
template <typename Params>
Failure FillParams(const Job& job, const ConvShape& shape, FieldCheck& toField, Params& params) {
  params.input = shape.input;
  params.output = shape.output;
  params.batch = shape.batch;
  params.kernelW = toField(shape.kernelW);
  params.kernelH = toField(shape.kernelH);
  const Shape& input = job.layer.GetInput(kImage)->shape;
  const Shape& filter = job.layer.GetInput(kFilter)->shape;
  const Shape& output = job.layer.GetOutput()->shape;
  if (shape.isFloat16) {
    params.quantizedScale = 1;
    return {};
  }
  params.zeroPtInput = input.GetZeroPoint();
  params.zeroPtOutput = output.GetZeroPoint();
  // The record has room for one factor. Those of single channels are bound to slots of their own.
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
void FillOffsets(const ConvShape& shape, uint32_t middleX, uint32_t middleY, FieldCheck& toField,
                 Params& params) {
  params.stride = toField(shape.stride.width);
  params.offsetX = toField(int64_t{middleX} - shape.padding.left);
  params.offsetY = toField(int64_t{middleY} - shape.padding.top);
}

constexpr char kTooLarge[] = "ConvEngine: an attribute doesn't fit the command";

Failure PlanPlain(const Job& job, const ConvShape& shape, const FilterBytes& filter,
                  CommandRecord& record) {
  ConvParams params;
  FieldCheck toField;
  if (Failure failure = FillParams(job, shape, toField, params); !failure.empty()) return failure;
  FillOffsets(shape, shape.kernelW / 2, shape.kernelH / 2, toField, params);
  params.numGroups = shape.groups;
  if (job.activation != Activation::kNone) params.flags |= kHasActivation;
  if (shape.isFloat16) {
    params.flags |= kIsFloat16;
    const auto [low, high] = GetBounds<float>(job.activation);
    params.F32_reluMin = low;
    params.F32_reluMax = high;
  }
  if (!toField.ok) return kTooLarge;
  if (Failure failure = PlanTiles(shape, filter, job.memory, params); !failure.empty()) {
    return failure;
  }
  SetOperation(record, GetOpType(job.layer, shape), params);
  return {};
}

Failure PlanDilated(const Job& job, const ConvShape& shape, CommandRecord& record) {
  DilatedConvParams params;
  FieldCheck toField;
  if (Failure failure = FillParams(job, shape, toField, params); !failure.empty()) return failure;
  const auto getMiddle = [](uint32_t dilation, uint32_t kernel) {
    return static_cast<uint32_t>((uint64_t{dilation} * (kernel - 1) + 1) / 2);
  };
  FillOffsets(shape, getMiddle(shape.dilation.width, shape.kernelW),
              getMiddle(shape.dilation.height, shape.kernelH), toField, params);
  params.dilation = toField(shape.dilation.width);
  // Bit 0: the layer has an activation. Bit 2: it is depthwise.
  params.flags = (job.activation != Activation::kNone) | shape.isDepthwise << 2;
  if (!toField.ok) return kTooLarge;
  if (Failure failure = PlanTiles(shape, job.memory, params); !failure.empty()) return failure;
  SetOperation(record, GetOpType(job.layer, shape), params);
  return {};
}

Failure PlanTransposed(const Job& job, const ConvShape& shape, CommandRecord& record) {
  DeconvParams params;
  FieldCheck toField;
  if (Failure failure = FillParams(job, shape, toField, params); !failure.empty()) return failure;
  params.strideW = toField(shape.stride.width);
  params.strideH = toField(shape.stride.height);
  // All windows together reach over more pixels than the result has. The DSP drops the same number
  // on both sides; this is the number before the first pixel of the result.
  const auto getOffset = [](uint64_t in, uint64_t out, uint64_t kernel, uint64_t stride) {
    const uint64_t reach = (in - 1) * stride + kernel;
    return reach > out ? (reach - out) / 2 : 0;
  };
  params.offsetLeft =
      toField(getOffset(shape.input.w, shape.output.w, shape.kernelW, shape.stride.width));
  params.offsetTop =
      toField(getOffset(shape.input.h, shape.output.h, shape.kernelH, shape.stride.height));
  if (!toField.ok) return kTooLarge;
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

ConvShape::ConvShape(const Layer& layer)
    : isDepthwise(layer.Is<DepthwiseConv2DLayer>()),
      isPerChannel(layer.UsePerChannelQuant()),
      isFloat16(layer.GetInput(0)->shape.type == DataType::Float16) {
  const Shape& in = layer.GetInput(kImage)->shape;
  const Shape& filter = layer.GetInput(kFilter)->shape;
  const Shape& out = layer.GetOutput()->shape;
  if (layer.Is<FullyConnectedLayer>()) {
    const uint32_t results = filter[0], taps = filter.GetNumElements() / results;
    input = {taps, 1, 1};
    output = {results, 1, 1};
    batch = in.GetNumElements() / taps;
    kernelW = kernelH = 1;
    keepsFilterLayout =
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

Failure PlanConvolution(const Job& job, CommandRecord& record) {
  const Layer& layer = job.layer;
  const ConvShape shape(layer);
  const FilterBytes filter(layer);
  if (!shape.keepsFilterLayout) {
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
  if (layer.Is<TransposeConv2DLayer>()) {
    if (shape.isPerChannel || shape.IsDilated())
      return "Encounter unexpected convolution variants.";
    return PlanTransposed(job, shape, record);
  }
  if (!shape.IsDilated()) return PlanPlain(job, shape, filter, record);
  if (shape.groups > 1) return "Encounter unexpected convolution variants.";
  return PlanDilated(job, shape, record);
}

void BindConvolution(const Job& job, const CommandRecord& record, Operands& operands) {
  const Layer& layer = job.layer;
  const ConvShape shape(layer);
  operands.BindInput(kImage, layer.GetInput(kImage));
  const bool isPixelKernel = record.opType == OpType::CONV2D &&
                             GetKernel(record.Get<ConvParams>().flags) == ConvKernel::kPixel;
  if (shape.keepsFilterLayout || isPixelKernel) {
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

  // A table of the multipliers of all channels, and one of their shifts.
  const auto bindFactors = [&](Slot slot, int32_t FixedPoint::*part) {
    std::vector<int32_t> values;
    for (const float scale : layer.GetInput(kFilter)->shape.quant.GetScales()) {
      values.push_back(*QuantizeConvolutionMultiplier(scale,
                                                      layer.GetInput(kImage)->shape.GetScale(),
                                                      layer.GetOutput()->shape.GetScale()).*
                       part);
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
