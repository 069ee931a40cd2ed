// Convolutions and pools, which the kernels of host/kernels/ compute. A kernel subtracts the zero
// point of the inputs before it multiplies them with weights. Many of the DSP's programs don't, or
// subtract 128 instead. The difference between their sums is a number for each output, which is
// added to the bias here.

#include <cstring>

#include "host/xrp/dsp/Compute.h"
#include "host/xrp/dsp/Filter.h"
#include "host/xrp/dsp/Operations.h"

namespace quiren::host::xrp {
namespace {

using vpu::OpType;

// The inputs of all convolutions. Only some have the last two.
enum Input : size_t { kImage, kFilter, kBias, kMultipliers, kShifts };

// Adds a number to a sum that wraps around at 32 bits, as the DSP's do.
void AddWrapping(int32_t& sum, int64_t number) {
  sum = static_cast<int32_t>(static_cast<uint32_t>(sum) + static_cast<uint32_t>(number));
}

// How the DSP's program for a convolution works.
struct Convolution {
  vpu::Dims4 input, output;
  FilterShape filter;
  kernels::Attributes attributes;
  bool isPerChannel = false;  // whether each output has a scale of its own
  bool hasSignedWeights = true;
  bool subtracts128 = false;  // whether it subtracts 128 from the inputs, whatever their zero point
  bool subtractsZeroPoints = false;  // as the kernel does, so that the bias needs no correction
};

// Returns what plain and dilated convolutions have in common.
template <class Params>
Convolution DescribeConvolution(const Params& params, OpType type) {
  Convolution result;
  result.input = WithBatch(params.input, params.batch);
  result.output = WithBatch(params.output, params.batch);
  result.filter = {.layout = FilterLayout::kPlain,
                   .outputs = params.output.d,
                   .height = params.kernelH,
                   .width = params.kernelW,
                   .inputs = params.input.d,
                   .tile = params.tile.d};
  result.filter.isDepthwise = type == OpType::DWCONV2D || type == OpType::DIDWCONV2D ||
                              type == OpType::PCDWCONV2D || type == OpType::DIPCDWCONV2D;
  if (result.filter.isDepthwise) result.filter.inputs = 1;
  result.isPerChannel = type == OpType::PCCONV2D || type == OpType::PCDWCONV2D ||
                        type == OpType::DIPCCONV2D || type == OpType::DIPCDWCONV2D;
  result.attributes.stride = {params.stride, params.stride};
  SetBounds(params, result.attributes);
  return result;
}

// Returns the factor from sums to results for each output, or a single one for all.
template <class Params>
std::vector<float> GetScales(const Params& params, const Call& call, bool isPerChannel) {
  if (!isPerChannel) {
    return {static_cast<float>(RightShifted(params.quantizedScale, params.outputShift))};
  }
  std::vector<float> scales(params.output.d);
  const auto* multipliers = call.In<int32_t>(kMultipliers, scales.size());
  const auto* shifts = call.In<int32_t>(kShifts, scales.size());
  for (size_t i = 0; i < scales.size(); ++i) {
    scales[i] = static_cast<float>(RightShifted(multipliers[i], shifts[i]));
  }
  return scales;
}

// Makes a kernel compute with signed numbers in place of unsigned ones: XNNPACK takes a scale for
// each output with signed numbers only. The result becomes unsigned again when this object is
// destroyed.
class SignedConversion {
 public:
  explicit SignedConversion(Tensor& x, Tensor& y) : y_(y) {
    bytes_.resize(x.Count());
    Flip(x.As<uint8_t>(), bytes_.data(), bytes_.size());
    x.data = bytes_.data();
    for (Tensor* tensor : {&x, &y}) {
      tensor->type = Type::kInt8;
      tensor->zeroPoint -= 128;
    }
  }
  ~SignedConversion() { Flip(y_.As<uint8_t>(), y_.As<uint8_t>(), y_.Count()); }

 private:
  static void Flip(const uint8_t* from, uint8_t* to, size_t count) {
    for (size_t i = 0; i < count; ++i) to[i] = from[i] ^ 0x80;
  }
  std::vector<uint8_t> bytes_;
  Tensor& y_;
};

// Computes a convolution of 8-bit integers.
template <class Params>
void ConvolveBytes(const Params& params, const Call& call, const Convolution& convolution) {
  const FilterShape& shape = convolution.filter;
  Tensor x = In(call, kImage, convolution.input), y = Out(call, 0, convolution.output);
  x.zeroPoint = params.zeroPtInput;
  y.zeroPoint = params.zeroPtOutput;

  // Prepare the filter as a kernel takes it.
  Filter stored = ReadFilter(shape, call.inputs[kFilter]);
  const std::vector<float> scales = GetScales(params, call, convolution.isPerChannel);
  Tensor filter = {
      convolution.hasSignedWeights ? Type::kInt8 : Type::kUInt8, {}, stored.weights.data()};
  if (convolution.isPerChannel) {
    filter.scales = scales;
    if (convolution.subtractsZeroPoints) filter.zeroPoint = params.zeroPtCoeff;
  } else {
    filter.scale = scales[0];
    filter.zeroPoint = params.zeroPtCoeff - (convolution.hasSignedWeights ? 128 : 0);
  }
  const auto extent = [](uint32_t number) { return static_cast<int32_t>(number); };
  filter.shape = {extent(shape.outputs), extent(shape.height), extent(shape.width),
                  extent(shape.inputs)};
  if (shape.isDepthwise) std::swap(filter.shape[0], filter.shape[3]);

  const auto* bias = call.In<int32_t>(kBias, shape.outputs);
  std::vector<int32_t> biases(bias, bias + shape.outputs);
  if (!convolution.subtractsZeroPoints) {
    // Add the difference between the DSP's sum of products and that of the kernel.
    const size_t taps = stored.weights.size() / shape.outputs;
    for (size_t i = 0; i < biases.size(); ++i) {
      int64_t sum = 0;
      for (size_t tap = 0; tap < taps; ++tap) {
        sum += static_cast<int8_t>(stored.weights[i * taps + tap]);
      }
      int64_t correction = x.zeroPoint * (sum - static_cast<int64_t>(taps) * filter.zeroPoint);
      if (convolution.subtracts128) correction -= 128 * sum;
      AddWrapping(biases[i], correction);
    }
  }

  const Tensor sums = {Type::kInt32, {extent(shape.outputs)}, biases.data()};
  const kernels::Operation operation = {shape.isDepthwise ? Op::kDepthwiseConv2D : Op::kConv2D,
                                        convolution.attributes};
  if (!convolution.isPerChannel) return Compute(operation, {&x, &filter, &sums}, y);
  const SignedConversion conversion(x, y);
  Compute(operation, {&x, &filter, &sums}, y);
}

// Computes a convolution of half-precision numbers. Their products are summed up as 32-bit floats.
void ConvolveHalves(const vpu::ConvParams& params, const Call& call,
                    const Convolution& convolution) {
  const FilterShape& shape = convolution.filter;
  const auto toFloats = [](const Tensor& halves, std::vector<float>& floats) {
    floats.resize(halves.Count());
    Float16::ToFloats(halves.As<uint16_t>(), floats.data(), floats.size());
    return Tensor{Type::kFloat32, halves.shape, floats.data()};
  };
  std::vector<float> data[4];
  const Tensor x = toFloats(In(call, kImage, convolution.input, Type::kFloat16), data[0]);
  const Tensor filter = toFloats(
      In(call, kFilter, {shape.inputs, shape.width, shape.height, shape.outputs}, Type::kFloat16),
      data[1]);
  const Tensor bias = toFloats(In(call, kBias, {shape.outputs, 1, 1, 1}, Type::kFloat16), data[2]);
  const Tensor result = Out(call, 0, convolution.output, Type::kFloat16);
  data[3].resize(result.Count());
  const Tensor y = {Type::kFloat32, result.shape, data[3].data()};

  kernels::Attributes attributes = convolution.attributes;
  Require(params.F32_reluMin <= params.F32_reluMax, "its bounds leave nothing");
  attributes.low = params.F32_reluMin;
  attributes.high = params.F32_reluMax;
  Compute({Op::kConv2D, attributes}, {&x, &filter, &bias}, y);
  Float16::FromFloats(data[3].data(), result.As<uint16_t>(), data[3].size());
}

// The DSP's programs for convolutions. They compute alike, but have different layouts for the
// filter.
enum ConvolutionProgram : uint32_t {
  kTilesProgram = 1,
  kHalvesProgram = 2,
  kHalvesProgramToo = 3,
  kPlainProgram = 4,
  k3x3Program = 5,
  k1x1Program = 6,
  kDepthwiseProgram = 7,
  kFloat16Program = 8,
  kFirstLayerProgram = 9,
};

// Returns whether the program takes the convolution's window. Some programs are made for one kind.
bool TakesWindow(uint32_t program, const vpu::ConvParams& params) {
  const auto isSquare = [&](uint32_t extent, uint32_t stride) {
    return params.kernelW == extent && params.kernelH == extent && params.stride == stride;
  };
  switch (program) {
    case k3x3Program:
      return isSquare(3, 1);
    case k1x1Program:
      return isSquare(1, 1);
    case kFirstLayerProgram:
      return params.input.d == 3 && (isSquare(3, 2) || (isSquare(7, 2) && params.output.d >= 64));
    default:
      return true;
  }
}

}  // namespace

void Convolve(const vpu::ConvParams& params, const Call& call) {
  const OpType type = call.record.opType;
  Convolution convolution = DescribeConvolution(params, type);
  FilterShape& filter = convolution.filter;
  convolution.attributes.padding.top = params.kernelH / 2 - params.offsetY;
  convolution.attributes.padding.left = params.kernelW / 2 - params.offsetX;
  if (type == OpType::GROUPCONV2D) {
    Require(params.numGroups > 0 && params.input.d % params.numGroups == 0,
            "its groups have no equal share");
    filter.groups = params.numGroups;
    filter.inputs /= params.numGroups;
    convolution.attributes.groups = static_cast<int32_t>(params.numGroups);
  }

  // The record's flags say which program computes the convolution, and whether it has half
  // precision.
  const uint32_t program = params.flags >> 2 & 0xF;
  const bool hasHalves = params.flags >> 9 & 1;
  Require(hasHalves == (program == kFloat16Program) &&
              filter.isDepthwise == (program == kDepthwiseProgram) &&
              (type != OpType::GROUPCONV2D || program == kHalvesProgram ||
               program == kHalvesProgramToo) &&
              (type != OpType::PCCONV2D || program <= kHalvesProgramToo) &&
              TakesWindow(program, params),
          "the kernel doesn't compute this convolution");
  switch (program) {
    case kTilesProgram:
    case kHalvesProgram:
    case kHalvesProgramToo:
      filter.layout = program == kTilesProgram ? FilterLayout::kTiles : FilterLayout::kHalves;
      convolution.subtracts128 = true;
      break;
    case k3x3Program:
    case k1x1Program:
    case kFirstLayerProgram:
      filter.layout = FilterLayout::kByInput;
      break;
    case kPlainProgram:
    case kDepthwiseProgram:
      if (program == kDepthwiseProgram) filter.layout = FilterLayout::kTiles;
      convolution.hasSignedWeights = convolution.isPerChannel;
      convolution.subtractsZeroPoints = true;
      break;
    case kFloat16Program:
      return ConvolveHalves(params, call, convolution);
    default:
      throw Failure(Code::kInvalidArgument, "there is no such kernel");
  }
  ConvolveBytes(params, call, convolution);
}

void ConvolveDilated(const vpu::DilatedConvParams& params, const Call& call) {
  Convolution convolution = DescribeConvolution(params, call.record.opType);
  const auto getPadding = [&](int32_t taps, int32_t offset) {
    return (params.dilation * (taps - 1) + 1) / 2 - offset;
  };
  convolution.attributes.padding.top = getPadding(params.kernelH, params.offsetY);
  convolution.attributes.padding.left = getPadding(params.kernelW, params.offsetX);
  convolution.attributes.dilation = {params.dilation, params.dilation};
  convolution.filter.layout =
      convolution.filter.isDepthwise ? FilterLayout::kDenseTiles : FilterLayout::kTilesByInput;
  convolution.hasSignedWeights = convolution.isPerChannel;
  convolution.subtractsZeroPoints = true;
  ConvolveBytes(params, call, convolution);
}

// In a transposed convolution, the taps that reach a pixel of the result depend on its phase: its
// row and column modulo the strides. So the filter has a table with an addend for each phase and
// output.
void ConvolveTransposed(const vpu::DeconvParams& params, const Call& call) {
  const auto [strideH, strideW] = std::pair<uint32_t, uint32_t>(params.strideH, params.strideW);
  const uint64_t phases = Count(strideH, strideW);
  Require(phases <= 1 << 16, "its stride is too large");
  const FilterShape shape = {.layout = FilterLayout::kReversed,
                             .outputs = params.output.d,
                             .height = params.kernelH,
                             .width = params.kernelW,
                             .inputs = params.input.d,
                             .tile = params.tile.d,
                             .tableRows = static_cast<uint32_t>(phases)};
  Tensor x = In(call, kImage, WithBatch(params.input, params.batch));
  Tensor y = Out(call, 0, WithBatch(params.output, params.batch));
  x.zeroPoint = params.zeroPtInput;
  y.zeroPoint = params.zeroPtOutput;
  Filter stored = ReadFilter(shape, call.inputs[kFilter]);
  const Tensor filter = {
      Type::kInt8, ToShape({shape.inputs, shape.width, shape.height, shape.outputs}),
      stored.weights.data(),
      static_cast<float>(RightShifted(params.quantizedScale, params.outputShift)),
      params.zeroPtCoeff - 128};

  // Compute the bias that the kernel needs for each phase: the addend of the table, the bias, and
  // what the zero point of the input contributes to the sums of the DSP.
  const auto* bias = call.In<int32_t>(kBias, shape.outputs);
  std::vector<int32_t>& biases = stored.table;
  for (uint32_t output = 0; output < shape.outputs; ++output) {
    const uint8_t* weight = &stored.weights[stored.weights.size() / shape.outputs * output];
    for (uint64_t phase = 0; phase < phases; ++phase) {
      AddWrapping(biases[phase * shape.outputs + output], bias[output]);
    }
    for (uint32_t row = 0; row < shape.height; ++row) {
      for (uint32_t column = 0; column < shape.width; ++column) {
        int64_t weightSum = 0;
        for (uint32_t i = 0; i < shape.inputs; ++i) {
          weightSum += static_cast<int8_t>(*weight++) - filter.zeroPoint;
        }
        const uint32_t phaseY = (row + strideH - params.offsetTop % strideH) % strideH;
        const uint32_t phaseX = (column + strideW - params.offsetLeft % strideW) % strideW;
        AddWrapping(biases[(phaseY * strideW + phaseX) * shape.outputs + output],
                    weightSum * x.zeroPoint);
      }
    }
  }

  kernels::Operation operation = {Op::kTransposeConv2D,
                                  {.padding = {.top = params.offsetTop, .left = params.offsetLeft},
                                   .stride = {params.strideW, params.strideH}}};
  SetBounds(params, operation.attributes);

  // Computes all pixels with the biases of one phase.
  const auto compute = [&](uint64_t phase, const Tensor& result) {
    const Tensor sums = {
        Type::kInt32, {static_cast<int32_t>(shape.outputs)}, &biases[phase * shape.outputs]};
    Compute(operation, {&x, &filter, &sums}, result);
  };
  compute(0, y);

  // Usually all phases have the same biases. For a phase with others, compute the result again, and
  // copy the pixels of that phase.
  std::vector<uint8_t> other;
  for (uint64_t phase = 1; phase < phases; ++phase) {
    if (std::equal(biases.begin(), biases.begin() + shape.outputs,
                   biases.begin() + phase * shape.outputs)) {
      continue;
    }
    other.resize(y.Count());
    Tensor result = y;
    result.data = other.data();
    compute(phase, result);
    const int64_t width = y.shape[2], channels = y.shape[3];
    for (int64_t row = 0; row < int64_t{y.shape[0]} * y.shape[1]; ++row) {
      if (static_cast<uint64_t>(row % y.shape[1] % strideH) != phase / strideW) continue;
      for (int64_t column = phase % strideW; column < width; column += strideW) {
        const int64_t pixel = (row * width + column) * channels;
        std::copy_n(&other[pixel], channels, y.As<uint8_t>() + pixel);
      }
    }
  }
}

void Pool(const vpu::PoolParams& params, const Call& call) {
  Require(params.type <= 1, "there is no such pool");
  Tensor x = In(call, 0, WithBatch(params.input, params.batch));
  Tensor y = Out(call, 0, WithBatch(params.output, params.batch));
  x.zeroPoint = params.zeroPtInput;
  y.zeroPoint = params.zeroPtOutput;
  if (params.qFlag) {
    x.scale = static_cast<float>(RightShifted(params.multiplierOut, params.shiftOut) *
                                 PowerOfTwo(params.leftShift));
  }
  kernels::Attributes attributes = {.padding = {.top = params.kernelH / 2 - params.offsetY,
                                                .left = params.kernelW / 2 - params.offsetX},
                                    .stride = {params.stride, params.stride},
                                    .window = {params.kernelW, params.kernelH}};
  SetBounds(params, attributes);
  // A window that covers the whole image has no padding, whatever the offsets say.
  const bool coversImage = params.stride == 1 && params.output.w == 1 && params.output.h == 1 &&
                           params.kernelW == params.input.w && params.kernelH == params.input.h;
  if (coversImage) attributes.padding = {};
  Compute({params.type == 1 ? Op::kAveragePool : Op::kMaxPool, attributes}, {&x}, y);
}

}  // namespace quiren::host::xrp
