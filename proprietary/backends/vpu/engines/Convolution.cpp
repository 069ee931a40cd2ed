#include "proprietary/backends/vpu/engines/Convolution.h"

#include "proprietary/backends/vpu/engines/ConvolutionData.h"
#include "proprietary/backends/vpu/engines/Operands.h"

namespace quiren::vpu {
namespace {

using namespace qir;

// The operands of one convolution are its picture, filter and bias; the DSP also takes a multiplier
// and a shift for each channel.
enum Slot : uint32_t { kPicture, kFilter, kBias, kMultipliers, kShifts };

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

// What the records of all convolutions have in common.
template <typename Params>
Failure FillParams(const Job& job, const ConvShape& shape, FieldCheck& fit, Params& params) {
  params.input = shape.input;
  params.output = shape.output;
  params.batch = shape.batch;
  params.kernelW = fit(shape.kernelW);
  params.kernelH = fit(shape.kernelH);
  const Shape& input = job.layer.GetInput(0)->shape;
  const Shape& filter = job.layer.GetInput(1)->shape;
  const Shape& output = job.layer.GetOutput()->shape;
  if (shape.hasHalves) {
    params.quantizedScale = 1;
    return {};
  }
  params.zeroPtInput = input.GetZeroPoint();
  params.zeroPtOutput = output.GetZeroPoint();
  // The factors of single channels lie in slots of their own.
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

// The window's first tap for the first result, seen from the middle of the window.
template <typename Params>
void FillOffsets(const ConvShape& shape, uint32_t middleX, uint32_t middleY, FieldCheck& fit,
                 Params& params) {
  params.stride = fit(shape.stride.width);
  params.offsetX = fit(int64_t{middleX} - shape.padding.left);
  params.offsetY = fit(int64_t{middleY} - shape.padding.top);
}

constexpr char kTooLarge[] = "ConvEngine: an attribute doesn't fit the command";

Failure PlanPlain(const Job& job, const ConvShape& shape, const FilterBytes& filter,
                  CommandRecord& record) {
  ConvParams params;
  FieldCheck fit;
  if (Failure failure = FillParams(job, shape, fit, params); !failure.empty()) return failure;
  FillOffsets(shape, shape.kernelW / 2, shape.kernelH / 2, fit, params);
  params.numGroups = shape.groups;
  if (job.activation != Activation::kNone) params.flags |= kHasActivation;
  if (shape.hasHalves) {
    params.flags |= kHasHalves;
    const auto [low, high] = GetBounds<float>(job.activation);
    params.F32_reluMin = low;
    params.F32_reluMax = high;
  }
  if (!fit.ok) return kTooLarge;
  if (Failure failure = PlanTiles(shape, filter, job.memory, params); !failure.empty()) {
    return failure;
  }
  SetOperation(record, GetOpType(job.layer, shape), params);
  return {};
}

Failure PlanDilated(const Job& job, const ConvShape& shape, CommandRecord& record) {
  DilatedConvParams params;
  FieldCheck fit;
  if (Failure failure = FillParams(job, shape, fit, params); !failure.empty()) return failure;
  const auto getMiddle = [](uint32_t dilation, uint32_t kernel) {
    return static_cast<uint32_t>((uint64_t{dilation} * (kernel - 1) + 1) / 2);
  };
  FillOffsets(shape, getMiddle(shape.dilation.width, shape.kernelW),
              getMiddle(shape.dilation.height, shape.kernelH), fit, params);
  params.dilation = fit(shape.dilation.width);
  params.flags = (job.activation != Activation::kNone) | shape.isDepthwise << 2;
  if (!fit.ok) return kTooLarge;
  if (Failure failure = PlanTiles(shape, job.memory, params); !failure.empty()) return failure;
  SetOperation(record, GetOpType(job.layer, shape), params);
  return {};
}

Failure PlanTransposed(const Job& job, const ConvShape& shape, CommandRecord& record) {
  DeconvParams params;
  FieldCheck fit;
  if (Failure failure = FillParams(job, shape, fit, params); !failure.empty()) return failure;
  params.strideW = fit(shape.stride.width);
  params.strideH = fit(shape.stride.height);
  // Half of what the windows of all pixels reach beyond the result.
  const auto getOffset = [](uint64_t in, uint64_t out, uint64_t kernel, uint64_t stride) {
    const uint64_t reach = (in - 1) * stride + kernel;
    return reach > out ? (reach - out) / 2 : 0;
  };
  params.offsetLeft =
      fit(getOffset(shape.input.w, shape.output.w, shape.kernelW, shape.stride.width));
  params.offsetTop =
      fit(getOffset(shape.input.h, shape.output.h, shape.kernelH, shape.stride.height));
  if (!fit.ok) return kTooLarge;
  if (shape.padding.left != params.offsetLeft || shape.padding.top != params.offsetTop) {
    return "ConvEngine: the padding should be the same on both sides";
  }
  if (Failure failure = PlanTiles(shape, job.memory, params); !failure.empty()) return failure;
  SetOperation(record, OpType::DECONV2D, params);
  return {};
}

bool HasBytes(const Tensor* tensor) {
  return tensor->shape.IsQuantized() && GetDataTypeSize(tensor->shape.type) == 1;
}

}  // namespace

ConvShape::ConvShape(const Layer& layer)
    : isDepthwise(layer.Is<DepthwiseConv2DLayer>()),
      isPerChannel(layer.UsePerChannelQuant()),
      hasHalves(layer.GetInput(0)->shape.type == DataType::Float16) {
  const Shape& in = layer.GetInput(0)->shape;
  const Shape& filter = layer.GetInput(1)->shape;
  const Shape& out = layer.GetOutput()->shape;
  if (layer.Is<FullyConnectedLayer>()) {
    const uint32_t results = filter[0], taps = filter.GetNumElements() / results;
    input = {taps, 1, 1};
    output = {results, 1, 1};
    batch = in.GetNumElements() / taps;
    kernelW = kernelH = 1;
    isFilterRaw = !HasBytes(layer.GetInput(0)) || layer.HasDynamicWeight() || !layer.GetConstBias();
    return;
  }
  const Dimensions input4D = NormalizeTo4D(in), filter4D = NormalizeTo4D(filter);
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
    : flip(BaseType(layer.GetInput(1)->shape.type) == DataType::Int8 ? 0 : 0x80) {
  if (const Constant* constant = AsConstant(layer.GetInput(1))) {
    data = constant->GetValues<uint8_t>();
  }
}

Failure PlanConvolution(const Job& job, CommandRecord& record) {
  const Layer& layer = job.layer;
  const ConvShape shape(layer);
  const FilterBytes filter(layer);
  if (!shape.isFilterRaw) {
    const Constant* bias = layer.GetConstBias();
    if (filter.data.empty() || !bias || bias->GetValues<int32_t>().size() != shape.output.d) {
      return "ConvEngine: filter and bias should be constant";
    }
    if (!HasBytes(layer.GetInput(0)) || !HasBytes(layer.GetOutput())) {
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
  operands.BindInput(kPicture, layer.GetInput(0));
  const bool isPixelKernel = record.opType == OpType::CONV2D &&
                             GetKernel(record.Get<ConvParams>().flags) == ConvKernel::kPixel;
  if (shape.isFilterRaw || isPixelKernel) {
    operands.BindInput(kFilter, layer.GetInput(1));
    operands.BindInput(kBias, layer.GetInput(2));
    return;
  }
  ConvData data(layer, shape, record);
  operands.BindInput(kFilter, data.filterSize, std::move(data.fillFilter));
  if (data.fillBias) {
    operands.BindInput(kBias, uint64_t{shape.output.d} * sizeof(int32_t), std::move(data.fillBias));
  } else {
    operands.BindInput(kBias, layer.GetInput(2));
  }
  if (!shape.isPerChannel) return;
  const auto bindFactors = [&](Slot slot, int32_t FixedPoint::*part) {
    std::vector<int32_t> values;
    for (const float scale : layer.GetInput(1)->shape.quant.GetScales()) {
      values.push_back(*QuantizeConvolutionMultiplier(scale, layer.GetInput(0)->shape.GetScale(),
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
