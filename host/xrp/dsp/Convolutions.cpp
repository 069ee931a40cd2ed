// The convolutions and pools of the simulated vision DSP, which the kernels of host/kernels/
// compute. A kernel subtracts the zero point of the image before it multiplies pixels by weights.
// Many of the DSP's programs don't do that, or subtract 128 instead. So their sums differ from
// those of the kernel, by constants that are added to the bias here.

#include <cstring>

#include "host/xrp/dsp/Compute.h"
#include "host/xrp/dsp/Filter.h"
#include "host/xrp/dsp/Operations.h"
#include "host/xrp/dsp/Tiles.h"

namespace quiren::host::xrp {
namespace {

using vpu::OpType;

// The inputs of a convolution. A convolution only has multipliers and shifts if each output channel
// has a scale of its own.
enum Input : size_t { kImage, kFilter, kBias, kMultipliers, kShifts };

// Adds a number to a 32-bit sum. If that overflows, it wraps around, as sums do in the DSP.
void AddWrapping(int32_t& sum, int64_t number) {
  sum = static_cast<int32_t>(static_cast<uint32_t>(sum) + static_cast<uint32_t>(number));
}

// What the record of a convolution says about its operands, and about what the DSP's program
// subtracts from them.
struct Convolution {
  vpu::Dims4 input, output;
  FilterShape filter;
  kernels::Attributes attributes;
  bool isPerChannel = false;  // whether each output channel has a scale of its own
  bool hasSignedWeights = true;
  // Whether the DSP's program subtracts 128 from each pixel instead of the image's zero point.
  bool subtracts128 = false;
  // Whether the DSP's program subtracts the zero points of the image and the filter. The kernel
  // that the simulator runs in place of the program always does. If the program doesn't, its sums
  // differ from those of the kernel, and Convolve8Bit adds the difference to the bias.
  bool subtractsZeroPoints = false;
};

// Returns the padding above an image and on its left. Records only tell at which pixel the middle
// of the first window lies: offsetX and offsetY. For example, if a window of 3 pixels has its
// middle at pixel 0, it begins one pixel before the image, so the padding is 1.
template <class Params>
kernels::Padding GetPadding(const Params& params, kernels::Size window) {
  return {.top = window.height / 2 - params.offsetY, .left = window.width / 2 - params.offsetX};
}

// Returns the description of a convolution, to which the caller still has to add the padding and
// other details. Plain and dilated convolutions have different records, `Params`, but the fields
// that this reads are the same.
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
                   .tile = params.tile.d};  // the output channels that the DSP computes together

  // In the names of operations, DW stands for depthwise, PC for a scale per output channel, and DI
  // for dilated.
  result.filter.isDepthwise = type == OpType::DWCONV2D || type == OpType::DIDWCONV2D ||
                              type == OpType::PCDWCONV2D || type == OpType::DIPCDWCONV2D;
  result.isPerChannel = type == OpType::PCCONV2D || type == OpType::PCDWCONV2D ||
                        type == OpType::DIPCCONV2D || type == OpType::DIPCDWCONV2D;

  // In a depthwise convolution, each output channel reads only one input channel.
  if (result.filter.isDepthwise) result.filter.inputs = 1;
  result.attributes.stride = {params.stride, params.stride};
  SetBounds(params, result.attributes);
  return result;
}

// Returns the factors by which a convolution multiplies its sums of products to get the 8-bit
// result: one for each output channel, or a single one for all.
template <class Params>
std::vector<float> GetScales(const Params& params, const Call& call, bool isPerChannel) {
  if (!isPerChannel) {
    return {static_cast<float>(FactorFromRightShift(params.quantizedScale, params.outputShift))};
  }
  std::vector<float> scales(params.output.d);
  const auto* multipliers = call.GetInput<int32_t>(kMultipliers, scales.size());
  const auto* shifts = call.GetInput<int32_t>(kShifts, scales.size());
  for (size_t i = 0; i < scales.size(); ++i) {
    scales[i] = static_cast<float>(FactorFromRightShift(multipliers[i], shifts[i]));
  }
  return scales;
}

// Converts the input `x` of a convolution from unsigned to signed numbers. The result `y` is
// computed with signed numbers, too, and becomes unsigned when this object is destroyed. XNNPACK
// needs signed numbers if each output channel has a scale of its own.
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

// Executes a convolution of 8-bit integers.
template <class Params>
void Convolve8Bit(const Params& params, const Call& call, const Convolution& convolution) {
  const FilterShape& shape = convolution.filter;
  Tensor x = GetInput(call, kImage, convolution.input), y = GetOutput(call, 0, convolution.output);
  x.zeroPoint = params.zeroPtInput;
  y.zeroPoint = params.zeroPtOutput;

  // Bring the filter into the form that kernels take.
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

  const auto* bias = call.GetInput<int32_t>(kBias, shape.outputs);
  std::vector<int32_t> biases(bias, bias + shape.outputs);
  if (!convolution.subtractsZeroPoints) {
    // The kernel subtracts the input's zero point from each pixel, while the DSP subtracts 128 or
    // nothing. This changes the sum of products, so add the difference to each bias.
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

// Reads an input with half-precision numbers. Returns it as a tensor of 32-bit floats, which are
// stored in `floats`.
Tensor ReadFloat16Input(const Call& call, size_t slot, const vpu::Dims4& dims,
                        std::vector<float>& floats) {
  const Tensor stored = GetInput(call, slot, dims, Type::kFloat16);
  floats.resize(stored.Count());
  Float16::ToFloats(stored.As<uint16_t>(), floats.data(), floats.size());
  return {Type::kFloat32, stored.shape, floats.data()};
}

// Executes a convolution of half-precision numbers. It is computed with 32-bit floats, and rounded
// at the end.
void ConvolveFloat16(const vpu::ConvParams& params, const Call& call,
                     const Convolution& convolution) {
  const FilterShape& shape = convolution.filter;
  const vpu::Dims4 filterDims = {
      .d = shape.inputs, .w = shape.width, .h = shape.height, .n = shape.outputs};
  const vpu::Dims4 biasDims = {.d = shape.outputs, .w = 1, .h = 1, .n = 1};
  std::vector<float> imageFloats, filterFloats, biasFloats;  // memory for these three tensors
  const Tensor image = ReadFloat16Input(call, kImage, convolution.input, imageFloats);
  const Tensor filter = ReadFloat16Input(call, kFilter, filterDims, filterFloats);
  const Tensor bias = ReadFloat16Input(call, kBias, biasDims, biasFloats);

  // The kernel computes `result`, which is then rounded to `output`.
  const Tensor output = GetOutput(call, 0, convolution.output, Type::kFloat16);
  std::vector<float> resultFloats(output.Count());
  const Tensor result = {Type::kFloat32, output.shape, resultFloats.data()};

  kernels::Attributes attributes = convolution.attributes;
  Require(params.F32_reluMin <= params.F32_reluMax, "its bounds leave nothing");
  attributes.low = params.F32_reluMin;
  attributes.high = params.F32_reluMax;
  Compute({Op::kConv2D, attributes}, {&image, &filter, &bias}, result);
  Float16::FromFloats(resultFloats.data(), output.As<uint16_t>(), resultFloats.size());
}

// The DSP's programs for convolutions that are neither dilated nor transposed. The values are the
// numbers by which the field `flags` of a convolution's record names the programs. The programs
// differ in the layout of the filter, and in the convolutions that they support.
enum ConvolutionProgram : uint32_t {
  kTilesProgram = 1,
  kTwoHalvesProgram1 = 2,
  kTwoHalvesProgram2 = 3,
  kPlainProgram = 4,
  k3x3Program = 5,
  k1x1Program = 6,
  kDepthwiseProgram = 7,
  kFloat16Program = 8,
  kFirstLayerProgram = 9,
};

// Returns the number of the program that computes the convolution.
uint32_t GetProgram(const vpu::ConvParams& params) { return params.flags >> 2 & 0xF; }

// Returns whether the program supports the convolution's window, stride and number of channels.
// Some programs are made for certain convolutions only.
bool SupportsWindow(uint32_t program, const vpu::ConvParams& params) {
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
  convolution.attributes.padding =
      GetPadding(params, {.width = params.kernelW, .height = params.kernelH});
  if (type == OpType::GROUPCONV2D) {
    Require(params.numGroups > 0 && params.input.d % params.numGroups == 0,
            "its groups have no equal share");
    filter.groups = params.numGroups;
    filter.inputs /= params.numGroups;
    convolution.attributes.groups = static_cast<int32_t>(params.numGroups);
  }

  // The record's flags tell which program of the DSP computes the convolution, and whether its
  // numbers have half precision.
  const uint32_t program = GetProgram(params);
  const bool isHalfPrecision = params.flags >> 9 & 1;
  Require(isHalfPrecision == (program == kFloat16Program) &&
              filter.isDepthwise == (program == kDepthwiseProgram) &&
              (type != OpType::GROUPCONV2D || program == kTwoHalvesProgram1 ||
               program == kTwoHalvesProgram2) &&
              (type != OpType::PCCONV2D || program <= kTwoHalvesProgram2) &&
              SupportsWindow(program, params),
          "the kernel doesn't compute this convolution");
  switch (program) {
    case kTilesProgram:
    case kTwoHalvesProgram1:
    case kTwoHalvesProgram2:
      filter.layout = program == kTilesProgram ? FilterLayout::kTiles : FilterLayout::kTwoHalves;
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
      return ConvolveFloat16(params, call, convolution);
    default:
      throw Failure(Code::kInvalidArgument, "there is no such kernel");
  }
  Convolve8Bit(params, call, convolution);
}

// Executes a dilated convolution, in which there are gaps between the pixels that a window covers.
void ConvolveDilated(const vpu::DilatedConvParams& params, const Call& call) {
  Convolution convolution = DescribeConvolution(params, call.record.opType);
  convolution.attributes.dilation = {params.dilation, params.dilation};

  // With its gaps, a window of 3 x 3 weights and the dilation 2 spans 5 x 5 pixels. GetPadding
  // needs these extents.
  const kernels::Size spannedPixels = {.width = params.dilation * (params.kernelW - 1) + 1,
                                       .height = params.dilation * (params.kernelH - 1) + 1};
  convolution.attributes.padding = GetPadding(params, spannedPixels);

  // Say how the filter is stored. Depthwise filters have a layout of their own, and weights are
  // only signed if each output channel has a scale of its own.
  const bool isDepthwise = convolution.filter.isDepthwise;
  convolution.filter.layout = isDepthwise ? FilterLayout::kDenseTiles : FilterLayout::kTilesByInput;
  convolution.hasSignedWeights = convolution.isPerChannel;

  // The DSP subtracts the zero points from pixels and weights, so the bias doesn't include them.
  convolution.subtractsZeroPoints = true;
  Convolve8Bit(params, call, convolution);
}

// Executes a transposed convolution. Which weights contribute to a pixel of the result depends on
// the pixel's phase, that is, on its row and column modulo the strides. The DSP's sums of products
// include the zero point of the image. To correct that, the filter has a table with a number for
// each phase and output channel, which is added to the bias.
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
  Tensor x = GetInput(call, kImage, WithBatch(params.input, params.batch));
  Tensor y = GetOutput(call, 0, WithBatch(params.output, params.batch));
  x.zeroPoint = params.zeroPtInput;
  y.zeroPoint = params.zeroPtOutput;
  Filter stored = ReadFilter(shape, call.inputs[kFilter]);
  const Tensor filter = {
      Type::kInt8, ToShape({shape.inputs, shape.width, shape.height, shape.outputs}),
      stored.weights.data(),
      static_cast<float>(FactorFromRightShift(params.quantizedScale, params.outputShift)),
      params.zeroPtCoeff - 128};

  // The phase of a pixel is its row and column modulo the strides. Compute the bias that the kernel
  // needs for each phase: the number from the filter's table, plus the operation's own bias, plus
  // what the zero point of the image contributes to the sums of the DSP.
  const auto* bias = call.GetInput<int32_t>(kBias, shape.outputs);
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

  // Computes all pixels of the result with the biases of one phase.
  const auto compute = [&](uint64_t phase, const Tensor& result) {
    const Tensor sums = {
        Type::kInt32, {static_cast<int32_t>(shape.outputs)}, &biases[phase * shape.outputs]};
    Compute(operation, {&x, &filter, &sums}, result);
  };
  compute(0, y);

  // So far, all pixels of `y` are computed with the biases of phase 0. For each phase that has
  // other biases, compute the whole result again, and copy only the pixels of that phase to `y`.
  std::vector<uint8_t> recomputed;
  for (uint64_t phase = 1; phase < phases; ++phase) {
    if (std::equal(biases.begin(), biases.begin() + shape.outputs,
                   biases.begin() + phase * shape.outputs)) {
      continue;
    }
    recomputed.resize(y.Count());
    Tensor result = y;
    result.data = recomputed.data();
    compute(phase, result);
    const int64_t width = y.shape[2], channels = y.shape[3];
    for (int64_t row = 0; row < int64_t{y.shape[0]} * y.shape[1]; ++row) {
      if (static_cast<uint64_t>(row % y.shape[1] % strideH) != phase / strideW) continue;
      for (int64_t column = phase % strideW; column < width; column += strideW) {
        const int64_t pixel = (row * width + column) * channels;
        std::copy_n(&recomputed[pixel], channels, y.As<uint8_t>() + pixel);
      }
    }
  }
}

namespace {

// Returns the scale of a pool's input divided by the scale of its result.
float GetScaleQuotient(const vpu::PoolParams& params) {
  // qFlag is only set if the input and the result have different scales or zero points.
  if (!params.qFlag) return 1;
  // The record holds the quotient of the scales as two factors, which are multiplied here.
  const double factor = FactorFromRightShift(params.multiplierOut, params.shiftOut);
  return static_cast<float>(factor * PowerOfTwo(params.leftShift));
}

kernels::Padding GetPoolPadding(const vpu::PoolParams& params) {
  // If the stride is 1 and the only window covers the whole image, there is no padding, whatever
  // the record's offsets say.
  const bool coversImage = params.stride == 1 && params.output.w == 1 && params.output.h == 1 &&
                           params.kernelW == params.input.w && params.kernelH == params.input.h;
  if (coversImage) return {};
  return GetPadding(params, {.width = params.kernelW, .height = params.kernelH});
}

}  // namespace

// Executes a pool: each pixel of the result is the largest value, or the average, in a window of
// the input.
void Pool(const vpu::PoolParams& params, const Call& call) {
  enum PoolType { kMaximum = 0, kAverage = 1 };
  Require(params.type <= kAverage, "there is no such pool");
  Tensor x = GetInput(call, 0, WithBatch(params.input, params.batch));
  Tensor y = GetOutput(call, 0, WithBatch(params.output, params.batch));
  x.zeroPoint = params.zeroPtInput;
  y.zeroPoint = params.zeroPtOutput;
  // The record only has the quotient of the two scales. So x gets the quotient, and y keeps 1.
  x.scale = GetScaleQuotient(params);

  kernels::Attributes attributes = {.padding = GetPoolPadding(params),
                                    .stride = {params.stride, params.stride},
                                    .window = {params.kernelW, params.kernelH}};
  SetBounds(params, attributes);
  Compute({params.type == kAverage ? Op::kAveragePool : Op::kMaxPool, attributes}, {&x}, y);
}

// ---- Checks of tiles: see Tiles.h ---------------------------------------------------------------

namespace {

// Returns how many neighbouring pixels a window covers along an axis. With its gaps, a window of 3
// weights and the dilation 2 covers 5 pixels.
uint64_t GetWindowExtent(uint64_t weights, uint64_t dilation) {
  return (weights - 1) * dilation + 1;
}

// Returns how many neighbouring pixels of the input are read, along an axis, for a tile that has
// `tile` pixels of the result. For example, 2 windows of 3 pixels with the stride 1 read 4 pixels.
uint64_t CountReadPixels(uint64_t tile, uint64_t stride, uint64_t windowExtent) {
  return (tile - 1) * stride + windowExtent;
}

// The tiles of a convolution, and the buffers that each tile needs.
struct ConvolutionTiles {
  Extents counts;  // how many tiles of the result lie side by side
  bool isDepthwise = false;
  bool loadsNextFilter = true;  // whether the DSP loads a filter while it computes with another one
  // The sizes of the buffers, in bytes.
  uint64_t biases;  // of all output channels
  uint64_t image;   // the part of the input that a tile reads
  uint64_t result;
  uint64_t filter;       // the weights for the output channels of a tile
  uint64_t scratch = 0;  // for intermediate results
};

// Checks that all buffers of a convolution fit into the banks that `info` has chosen for them. In
// `others`, the caller adds buffers that only some convolutions have.
void CheckBuffers(const vpu::BanksInfo& info, const ConvolutionTiles& tiles,
                  std::initializer_list<Buffer> others, const Call& call) {
  const Extents& counts = tiles.counts;
  const bool cutsChannels = counts[kChannels] > 1;
  const bool cutsPixels = Multiply(counts[kColumns], counts[kRows], counts[kImages]) > 1;

  // While the DSP computes a tile, it stores the one before, and loads what the next one needs. If
  // the tiles only cut the output channels, all of them read the same part of the input, which is
  // loaded once. But in a depthwise convolution, other output channels read other input channels.
  const bool hasNextImage = cutsPixels || (cutsChannels && tiles.isDepthwise);
  const bool hasNextResult = cutsPixels || cutsChannels;
  // Only tiles with other output channels need another filter.
  const bool hasNextFilter = cutsChannels && tiles.loadsNextFilter;

  constexpr size_t kCommon = 7, kMostOthers = 3;  // numbers of buffers
  std::array<Buffer, kCommon + kMostOthers> buffers = {
      {{"biases", tiles.biases},
       {"image", tiles.image},
       {"next image", hasNextImage ? tiles.image : 0},
       {"result", tiles.result},
       {"next result", hasNextResult ? tiles.result : 0},
       {"filter", tiles.filter},
       {"next filter", hasNextFilter ? tiles.filter : 0}}};
  std::ranges::copy(others, &buffers[kCommon]);
  LocalMemory(call.bankSizes)
      .PlaceAsRecorded(info, std::span(buffers).first(kCommon + others.size()));
}

// Returns the size of a table with a number for each output channel, such as the multipliers of the
// channels' scales. Returns 0 if the channels have no scales of their own.
uint64_t GetScalesSize(const Convolution& convolution) {
  return convolution.isPerChannel ? Multiply(convolution.output.d, sizeof(int32_t)) : 0;
}

// Returns the tiles of a convolution, without the padding that some of the DSP's programs add to
// their buffers.
ConvolutionTiles GetUnpaddedTiles(const vpu::ConvParams& params, const Convolution& convolution) {
  const Extents tile = ToExtents(params.tile);
  const Extents counts = CountTiles("tile", ToExtents(convolution.output), tile);
  const bool isDepthwise = convolution.filter.isDepthwise;
  const uint64_t elementSize = GetProgram(params) == kFloat16Program ? 2 : 1;

  const uint64_t readColumns = CountReadPixels(tile[kColumns], params.stride, params.kernelW);
  const uint64_t readRows = CountReadPixels(tile[kRows], params.stride, params.kernelH);
  const uint64_t readChannels = isDepthwise ? tile[kChannels] : params.input.d;
  // Biases are 32-bit integers, or have half precision.
  const uint64_t biases = Multiply(params.output.d, sizeof(int32_t)) / elementSize;
  const uint64_t filter =
      Multiply(params.kernelW, params.kernelH, params.input.d, tile[kChannels], elementSize);
  const bool loadsNextFilter = params.flags >> 6 & 1;
  return {.counts = counts,
          .isDepthwise = isDepthwise,
          .loadsNextFilter = isDepthwise || loadsNextFilter,
          .biases = biases,
          .image = Multiply(readColumns, readRows, readChannels, elementSize),
          .result = Multiply(GetVolume(tile), elementSize),
          .filter = filter};
}

}  // namespace

void CheckTiles(const vpu::ConvParams& params, const Call& call) {
  const Convolution convolution = DescribeConvolution(params, call.record.opType);
  ConvolutionTiles tiles = GetUnpaddedTiles(params, convolution);
  const uint64_t outputs = params.tile.d, inputs = params.input.d;  // numbers of channels
  const uint64_t pixels = Multiply(params.tile.w, params.tile.h);
  const uint64_t windowPixels = Multiply(params.kernelW, params.kernelH);
  const uint64_t scales = GetScalesSize(convolution);

  // Most programs pad some of their buffers, or need scratch memory, such as a 32-bit sum for each
  // pixel of the tile.
  switch (GetProgram(params)) {
    case kTilesProgram:
      tiles.filter = Multiply(windowPixels, inputs, Align(outputs, 64));
      tiles.scratch = convolution.isPerChannel ? 0 : Multiply(pixels, sizeof(int32_t));
      break;
    case kTwoHalvesProgram1:
    case kTwoHalvesProgram2: {
      // The weights of an output channel are padded to a multiple of 4 in each row, and to a
      // multiple of 8 altogether.
      const uint64_t filterRow = Align(Multiply(inputs, params.kernelW), 4);
      const uint64_t filterOfOutput = Align(Multiply(filterRow, params.kernelH), 8);
      const uint64_t paddedPixels = Align(pixels, 4);
      tiles.filter = Multiply(filterOfOutput, outputs);
      tiles.result = Multiply(paddedPixels, outputs);
      tiles.scratch = Multiply(paddedPixels, sizeof(int32_t));
      // It depends on the filter which buffer has more room, and how much.
      if (windowPixels == 1 && inputs % 8 == 0) {
        tiles.image += 2 * filterOfOutput;
      } else {
        tiles.scratch += Multiply(filterOfOutput, paddedPixels);
      }
      break;
    }
    case k3x3Program:
    case k1x1Program:
    case kFirstLayerProgram: {
      ExpectEqual("banksMode", params.banks_info.banksMode, kSeparateBanks);
      // The scratch memory has room for the unpadded image, too.
      tiles.scratch = tiles.image + Multiply(pixels, sizeof(int32_t));
      const uint64_t paddedInputs = inputs | 1;  // the next odd number, if it is even
      tiles.image = tiles.image / inputs * paddedInputs;
      break;
    }
    case kPlainProgram:
    case kFloat16Program:
      // The tiles of these programs have a single pixel.
      ExpectEqual("tile.w", params.tile.w, 1);
      ExpectEqual("tile.h", params.tile.h, 1);
      break;
    case kDepthwiseProgram:
      tiles.filter = Multiply(windowPixels, Align(outputs, 64));
      // In its list of buffers, this program has no scratch memory, not even with the size 0.
      return CheckBuffers(params.banks_info, tiles, {{"multipliers", scales}, {"shifts", scales}},
                          call);
    default:
      break;
  }
  CheckBuffers(params.banks_info, tiles,
               {{"scratch memory", tiles.scratch}, {"multipliers", scales}, {"shifts", scales}},
               call);
}

void CheckTiles(const vpu::DilatedConvParams& params, const Call& call) {
  const Convolution convolution = DescribeConvolution(params, call.record.opType);
  const Extents tile = ToExtents(params.tile);
  const bool isDepthwise = convolution.filter.isDepthwise;

  const uint64_t windowWidth = GetWindowExtent(params.kernelW, params.dilation);
  const uint64_t windowHeight = GetWindowExtent(params.kernelH, params.dilation);
  const uint64_t readPixels = Multiply(CountReadPixels(tile[kColumns], params.stride, windowWidth),
                                       CountReadPixels(tile[kRows], params.stride, windowHeight));
  const uint64_t readChannels = isDepthwise ? tile[kChannels] : params.input.d;
  const ConvolutionTiles tiles = {.counts = CountTiles("tile", ToExtents(convolution.output), tile),
                                  .isDepthwise = isDepthwise,
                                  .loadsNextFilter = isDepthwise,
                                  .biases = Multiply(params.output.d, sizeof(int32_t)),
                                  .image = Multiply(readPixels, readChannels),
                                  .result = GetVolume(tile),
                                  .filter = Multiply(params.kernelW, params.kernelH,
                                                     convolution.filter.inputs, tile[kChannels])};
  const uint64_t scales = GetScalesSize(convolution);
  CheckBuffers(params.banks_info, tiles, {{"multipliers", scales}, {"shifts", scales}}, call);
}

namespace {

// Return a / b, rounded down or up. `b` must be positive.
int64_t FloorQuotient(int64_t a, int64_t b) { return a / b - (a % b < 0); }
int64_t CeilQuotient(int64_t a, int64_t b) { return a / b + (a % b > 0); }

// The rows of a transposed convolution, or its columns. Row `y` of the result reads row `i` of the
// input if y + offset - i * stride is a row of the filter.
struct TransposedRows {
  int64_t inputs, outputs, filter;  // numbers of rows
  int64_t stride, offset;
};

// Returns how many rows of the input the DSP loads for each tile of a transposed convolution. They
// can include rows of padding, which lie outside of the input. `tile` is the number of rows of a
// tile, and `field` is its name in the record. Throws a Failure if a tile reads more rows than are
// loaded, or if it has fewer rows than the DSP can compute.
int64_t CountLoadedRows(const char* field, int64_t tile, const TransposedRows& rows) {
  // The record doesn't tell how many rows the DSP loads, or how many a tile must have at least.
  // Both numbers depend on the padding above and below the input.
  const int64_t paddingAbove = CeilQuotient(rows.filter - 1 - rows.offset, rows.stride);
  const int64_t lastInput = rows.stride * (rows.inputs - 1);
  const int64_t behindLastInput = rows.offset + rows.outputs - 1 - lastInput;
  const int64_t paddingBelow = CeilQuotient(std::max<int64_t>(behindLastInput, 0), rows.stride);
  const int64_t padding = paddingAbove + paddingBelow;
  const int64_t smallestTile = rows.stride * (padding - 1) - rows.filter + 3;
  const int64_t loaded = (tile - smallestTile + rows.stride) / rows.stride + padding;

  ForEachTile(rows.outputs, tile, [&](int64_t first, int64_t last) {
    const int64_t firstRead = CeilQuotient(first + rows.offset - rows.filter + 1, rows.stride);
    const int64_t lastRead = FloorQuotient(last + rows.offset, rows.stride);
    ExpectAtLeast(field, last - first + 1, smallestTile);  // the last tile can be smaller
    ExpectAtLeast("loaded part of the image", loaded, lastRead - firstRead + 1);
  });
  return loaded;
}

}  // namespace

void CheckTiles(const vpu::DeconvParams& params, const Call& call) {
  const Extents tile = ToExtents(params.tile);
  const Extents counts = CountTiles("tile", ToExtents(params.output, params.batch), tile);
  // Throws a Failure if a stride is 0, by which CountLoadedRows would divide.
  const uint64_t phases = Multiply(params.strideW, params.strideH);
  const int64_t loadedColumns = CountLoadedRows("tile.w", params.tile.w,
                                                {.inputs = params.input.w,
                                                 .outputs = params.output.w,
                                                 .filter = params.kernelW,
                                                 .stride = params.strideW,
                                                 .offset = params.offsetLeft});
  const int64_t loadedRows = CountLoadedRows("tile.h", params.tile.h,
                                             {.inputs = params.input.h,
                                              .outputs = params.output.h,
                                              .filter = params.kernelH,
                                              .stride = params.strideH,
                                              .offset = params.offsetTop});

  // Behind the weights lies a table with a number for each phase and output channel: see
  // ConvolveTransposed.
  const uint64_t weights =
      Multiply(params.kernelW, params.kernelH, params.input.d, tile[kChannels]);
  const uint64_t table = Multiply(phases, tile[kChannels], sizeof(int32_t));
  const ConvolutionTiles tiles = {.counts = counts,
                                  .biases = Multiply(params.output.d, sizeof(int32_t)),
                                  .image = Multiply(loadedColumns, loadedRows, params.input.d),
                                  .result = GetVolume(tile),
                                  .filter = Align(weights, 4) + table};
  const uint64_t sums = Multiply(tile[kColumns], tile[kRows], sizeof(int32_t));
  CheckBuffers(params.banks_info, tiles, {{"sums", sums}}, call);
}

void CheckTiles(const vpu::PoolParams& params, const Call& call) {
  const Extents tile = ToExtents(params.tile);
  ExpectTile("tile", ToExtents(params.output, params.batch), tile);
  const uint64_t readColumns = CountReadPixels(tile[kColumns], params.stride, params.kernelW);
  const uint64_t readRows = CountReadPixels(tile[kRows], params.stride, params.kernelH);

  const size_t imageBank = params.largeInd, resultBank = 1 - imageBank;
  LocalMemory memory(call.bankSizes);
  memory.Place(imageBank, {"image", Multiply(readColumns, readRows, tile[kChannels])},
               /*copies=*/2);
  memory.Place(resultBank, {"result", GetVolume(tile)}, /*copies=*/2);
  memory.ExpectReserved("memInpTile", params.memInpTile, imageBank);
  memory.ExpectReserved("memOutpTile", params.memOutpTile, resultBank);
}

}  // namespace quiren::host::xrp
