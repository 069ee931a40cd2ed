#include "proprietary/backends/zuna/DilatedConvolution.h"
#include "proprietary/backends/zuna/OutputStage.h"
#include "proprietary/backends/zuna/QuantizedMultiplier.h"
#include "proprietary/backends/zuna/WindowFit.h"
#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "proprietary/backends/zuna/v3/support/Rules.h"
#include "qir/LayerQueries.h"
#include "qir/ShapeDerivation.h"

// Rules that decide whether ZUNA 3.0 can run a convolution, a fully connected layer or a recurrent
// cell (LSTM).

namespace quiren::zuna::V3_0 {

using namespace qir;

namespace {

enum Operand : uint32_t { kInput, kFilter, kBias };

constexpr NNSize kOne{1, 1};
constexpr auto kTarget = compiler::TargetId::ZUNA_3_0;
constexpr uint32_t kStrides[] = {1, 2, 3, 4, 8};
constexpr uint32_t kMultipliers[] = {1, 2, 4, 8, 16};  // of depthwise convolutions

const Shape& GetFilter(const LayerReport& report) { return report.layer.GetInput(kFilter)->shape; }

//===-- Types and scales --===//

// Returns whether the engine can multiply inputs and weights of these types. Symmetric 8-bit
// weights can be used with inputs of any type, unless the network computes the filter
// (`isComputed`).
bool DoTypesMatch(DataType input, DataType filter, bool isComputed) {
  if (!GetDataClass(filter)) return false;
  if (BaseType(input) == BaseType(filter) && IsQuantized(input) == IsQuantized(filter)) return true;
  // If the network computes the filter, commands can't give it another type or sign than the input.
  return !isComputed && filter == DataType::Int8Symmetric;
}

// Returns whether a command can hold the shift by which the engine brings the sums of a convolution
// to the scale of an integer result.
bool IsShiftSupported(const Shape& input, const Shape& filter, const Shape& output) {
  // Any shift is accepted for 8-bit results if the filter has a scale for each channel.
  const bool is8Bit = GetDataTypeSize(output.type) == 1;
  if (is8Bit && filter.IsPerChannelQuantized()) return true;

  // The engine shifts by at least `minShift` bits, and by up to 31 bits more.
  const int32_t minShift = is8Bit ? 11 : 19, maxShift = minShift + 31;
  const double factor = input.GetScale() * filter.GetScale() / output.GetScale();
  return QuantizeMultiplier(factor, minShift).shift <= maxShift;
}

// Returns whether a command can hold the factors that a convolution needs for a float result.
bool AreFactorsForFloatSupported(const Shape& input, const Shape& filter) {
  const bool hasFloatInput = IsFloat(input.type);
  const bool needsFactors = !hasFloatInput || filter.IsQuantized();
  return !needsFactors ||
         CheckTwoStageRequant(kTarget, input, filter, /*isFilterScaleLast=*/hasFloatInput);
}

// Returns whether the convolution engine can bring its sums to the scale of the result.
bool AreScalesSupported(const LayerReport& report) {
  const Shape &input = report.input, &filter = GetFilter(report), &output = report.output;
  if (IsFloat(output.type)) return AreFactorsForFloatSupported(input, filter);
  if (!IsFloat(input.type) && !IsShiftSupported(input, filter, output)) return false;
  return CanScaleSums(kTarget, input, filter, output);
}

// Returns whether sums of 16-bit products can become too large for the accumulator. Only checks
// filters that the network computes: their weights can all be large and have the same sign, for
// instance if a tensor is multiplied by itself.
bool CanExceedAccumulator(const LayerReport& report) {
  // A product of two 16-bit numbers is at most about 2^30. The accumulator has 40 bits, so it can
  // hold the sum of 512 such products.
  constexpr uint64_t kMaxProducts = 512;
  const Shape& filter = GetFilter(report);
  const auto weights = filter.GetNumElements64();
  return report.layer.HasDynamicWeight() && weights > kMaxProducts * report.output.Back() &&
         ComputeAccumulatorExtraBits(report.input, filter, report.output).overflows;
}

void CheckBias(LayerReport& report) {
  const Tensor* bias = report.layer.GetInput(kBias);
  if (!report.Need(AsConstant(bias), "bias should be constant")) return;
  report.Need(IsFloat(report.input.type) == IsFloat(bias->shape.type),
              "bias should be floating-point when the input is, and only then");
}

// Returns whether the engine can multiply inputs by weights of this size. If the inputs have a
// zero point, quantized weights must have as many bits.
bool DoSizesMatch(DataType input, DataType filter) {
  if (!IsAsymmetric(input) || !IsQuantized(filter)) return true;
  return GetDataTypeSize(input) == GetDataTypeSize(filter);
}

// Checks the types and scales of a convolution. Each call of `Need` tells a condition, and why ZUNA
// can't run the layer otherwise.
void CheckQuantization(LayerReport& report) {
  CheckBias(report);
  const DataType input = report.input.type, filter = GetFilter(report).type;
  report.Need(DoSizesMatch(input, filter), "data size mismatch for input and filter");
  const bool doTypesMatch = DoTypesMatch(input, filter, report.layer.HasDynamicWeight());
  if (!report.Need(doTypesMatch, "data type mismatch for input and filter")) return;

  // The types of input and filter match. Now check the scales, and whether sums can get too large.
  report.Need(AreScalesSupported(report), "Unsupported quantization parameters.");
  report.Need(!CanExceedAccumulator(report), "sums of so many 16-bit products can be cut off");
}

//===-- Windows --===//

// Checks the height and the width of a filter. Their limit depends on the stride.
void CheckFilterSize(LayerReport& report, const NNSize& stride) {
  const uint32_t maxExtent = stride == kOne ? 25 : 31;
  const auto check = [&](const char* name, uint32_t extent) {
    report.Need(extent >= 1 && extent <= maxExtent, "filter {} ({})", name, extent);
  };
  check("height", GetFilter(report)[Dimensions::H]);
  check("width", GetFilter(report)[Dimensions::W]);
}

void CheckStrides(LayerReport& report, const NNSize& stride) {
  const auto check = [&](const char* name, uint32_t step) {
    report.Need(llvm::is_contained(kStrides, step), "stride {} ({})", name, step);
  };
  check("height", stride.height);
  check("width", stride.width);
}

void CheckStridesAreOne(LayerReport& report, const NNSize& stride) {
  report.Need(stride.height == 1, "stride height should be 1 ({})", stride.height);
  report.Need(stride.width == 1, "stride width should be 1 ({})", stride.width);
}

// Checks the rules that all 2-D convolutions have in common.
void CheckConvolution(const Conv2DBase& layer, LayerReport& report) {
  CheckQuantization(report);
  CheckFilterSize(report, layer.stride);
  report.NeedInputChannels(layer);
}

void CheckComputedFilter(const Conv2DBase& layer, LayerReport& report) {
  const Shape& filter = GetFilter(report);
  report.Need(!layer.HasDynamicWeight() || (layer.stride.height <= filter[Dimensions::H] &&
                                            layer.stride.width <= filter[Dimensions::W]),
              "For Dynamic weight, stride must smaller than or equal to filter shape");
}

// Checks a convolution with more padding than the engine supports. It is only possible if the
// compiler replaces the layer by others that have less padding.
void CheckLargePadding(const NNPadding& padding, LayerReport& report) {
  const auto& expansion = report.GetExpansion();  // the layers that replace this one
  const bool isReplaced = expansion && !expansion->layers.empty();
  if (!report.Need(isReplaced, "{} is too large and cannot be legalized.", padding)) return;
  for (const Layer& part : expansion->layers) {
    const auto* convolution = part.As<Conv2DBase>();
    report.Need(!convolution || !HasLargePadding(convolution->padding), "{} is too large.",
                padding);
  }
}

bool IsStridedPointwise(const Conv2DBase& layer, const Shape& filter) {
  return layer.Is<Conv2DLayer>() && layer.stride != kOne && layer.dilationRate == kOne &&
         filter[Dimensions::H] == 1 && filter[Dimensions::W] == 1;
}

// Checks whether the padding matches the extents of the result, and whether the engine supports it
// or the compiler can replace the layer by others with less padding.
void CheckPadding(const Conv2DBase& layer, LayerReport& report) {
  const NNPadding& padding = layer.padding;
  report.Need(ConvWindowsMatch(Dimensions::H, layer), "invalid padding height: {}", padding);
  report.Need(ConvWindowsMatch(Dimensions::W, layer), "invalid padding width: {}", padding);
  report.Need(!IsStridedPointwise(layer, GetFilter(report)) || !padding.IsNonZero(),
              "strided point-wise conv2d should not have padding");
  if (HasLargePadding(padding) && report.IsSupported()) CheckLargePadding(padding, report);
}

// Checks the stride and the dilation of a convolution. The dilation tells how far apart the pixels
// of a window lie.
void CheckDilation(const Conv2DBase& layer, LayerReport& report) {
  const bool isDilated = layer.dilationRate != kOne;
  if (!isDilated) return CheckStrides(report, layer.stride);
  if (ShouldEngineDilate(layer)) return CheckStridesAreOne(report, layer.stride);

  // The compiler must be able to replace the layer by convolutions without dilation.
  report.Need(IsSWDilatedConvSupported(layer, kTarget),
              "DilationRate unsupported and cannot use SWDilated.");
  if (report.IsSupported()) CheckStrides(report, layer.stride);
}

// Checks how many output channels a depthwise convolution has for each input channel.
void CheckMultiplier(const DepthwiseConv2DLayer& layer, LayerReport& report) {
  const uint32_t multiplier = GetDepthMultiplier(layer);
  const bool runsAsPlainConvolution = report.input.Back() == 1 && !layer.HasDynamicWeight();
  report.Need(runsAsPlainConvolution || llvm::is_contained(kMultipliers, multiplier),
              "DW1ToN multiplier ({})", multiplier);
}

// Checks whether the padding of a 3-D convolution matches the extents of its result, and whether
// the engine supports it.
void CheckPadding(const Conv3DLayer& layer, LayerReport& report) {
  const NNPadding3D& padding = layer.padding;
  const auto expected = DeriveOutputShapes(layer);
  const bool matches = expected && expected->front() == report.output.dims();
  // DeriveOutputShapes also accepts a window that is a bit larger than the padded input.
  const bool fits =
      Conv3DWindowFits(VolumeAxis::kHeight, layer) && Conv3DWindowFits(VolumeAxis::kWidth, layer);
  report.Need(matches && fits, "invalid padding height: {}", padding);
  report.Need(padding.front == 0 && padding.back == 0, "not support padding depth");
  report.NeedSmallPadding({padding.top, padding.right, padding.bottom, padding.left});
}

// Returns whether the compiler keeps a fully connected layer, since the convolution engine has a
// mode for it. Otherwise, it replaces the layer by a plain convolution.
bool StaysFullyConnected(const FullyConnectedLayer& layer, const Shape& output) {
  constexpr uint32_t kSupportedRows[] = {1, 2, 4, 8};  // the only numbers that this mode has
  const uint32_t rank = output.GetRank();
  const uint32_t rows = rank < 2 ? 1 : output[rank - 2];
  return !layer.HasDynamicWeight() && llvm::is_contained(kSupportedRows, rows);
}

}  // namespace

void Check(const Conv2DLayer& layer, LayerReport& report) {
  CheckConvolution(layer, report);
  CheckComputedFilter(layer, report);
  CheckPadding(layer, report);
  CheckDilation(layer, report);
}

// Checks whether ZUNA 3.0 can run a depthwise convolution, in which each output channel depends on
// one input channel.
void Check(const DepthwiseConv2DLayer& layer, LayerReport& report) {
  CheckConvolution(layer, report);
  CheckComputedFilter(layer, report);
  CheckPadding(layer, report);
  const uint32_t filters = GetFilter(report)[Dimensions::N];
  report.Need(filters == 1, "filter batch should be 1 ({})", filters);
  report.Need(GetDataTypeSize(report.output.type) == GetDataTypeSize(report.input.type),
              "input and output should have the same data type size");
  CheckMultiplier(layer, report);
  CheckDilation(layer, report);
}

void Check(const GroupConv2DLayer& layer, LayerReport& report) {
  CheckConvolution(layer, report);
  CheckPadding(layer, report);
  if (layer.dilationRate == kOne) {
    CheckStrides(report, layer.stride);
  } else {
    CheckStridesAreOne(report, layer.stride);
  }
  report.Need(ShouldEngineDilate(layer), "Unsupported dilation rate.");
}

// Checks whether ZUNA 3.0 can run a transposed convolution.
void Check(const TransposeConv2DLayer& layer, LayerReport& report) {
  CheckConvolution(layer, report);
  report.Need(!layer.HasDynamicWeight(), "weight should be constant.");
  report.Need(layer.dilationRate == kOne, "cannot be dilated.");
  if (!report.IsSupported()) return;

  const Shape& filter = GetFilter(report);
  const auto [width, height] = layer.stride;
  report.Need(height >= 1 && height <= filter[Dimensions::H],
              "stride height should be less than or equal to filter height.");
  report.Need(width >= 1 && width <= filter[Dimensions::W],
              "stride width should be less than or equal to filter width.");
  CheckStrides(report, layer.stride);  // also, the engine only has strides of 1, 2, 3, 4 and 8
  if (report.IsSupported()) CheckWindow(layer, report);  // the padding, and the result's extents
}

// Checks whether ZUNA 3.0 can run a 3-D convolution. Each call of `Need` tells a condition, and the
// message for layers that break it.
void Check(const Conv3DLayer& layer, LayerReport& report) {
  constexpr uint32_t kBatch = 0, kDepth = 1;  // axes
  constexpr uint32_t kMaxDepth = 15;          // the command has four bits for it
  const Shape &input = report.input, &filter = GetFilter(report);
  const NNSize3D& stride = layer.stride;
  const NNSize strideInPlane{stride.width, stride.height};
  report.Need(input[kBatch] == 1, "batch size should be equal to 1");
  report.Need(!layer.UseHybridQuant() && !layer.HasDynamicWeight(),
              "not support hybrid/dynamic quant");
  report.Need(input[kDepth] <= kMaxDepth, "input depth size should be smaller than 16");
  report.Need(filter[kDepth] <= kMaxDepth, "filter depth size should be smaller than 16");
  CheckQuantization(report);
  CheckFilterSize(report, strideInPlane);  // larger filters are allowed with a stride above 1
  CheckPadding(layer, report);
  report.Need(layer.dilationRate == NNSize3D{1, 1, 1}, "not support dilation rate");
  report.Need(input.Back() == filter.Back(), "not support groups of channels");
  report.Need(stride.depth == 1, "stride depth should be 1 ({})", stride.depth);
  CheckStrides(report, strideInPlane);
}

// Checks whether ZUNA 3.0 can run a fully connected layer, as it is or as a plain convolution.
void Check(const FullyConnectedLayer& layer, LayerReport& report) {
  CheckQuantization(report);
  const uint32_t inputs = GetFilter(report)[1];   // of each output
  constexpr uint32_t kMaxInputs = (1 << 20) - 1;  // the command has 20 bits for the number
  report.Need(inputs <= kMaxInputs, "size of filter channel is not in the range {}", kMaxInputs);

  // If StaysFullyConnected returns false, the compiler replaces the layer by a plain convolution
  // with `inputs` input channels. The limit for these is lower than `kMaxInputs`.
  const bool canRunAsConvolution = inputs <= GetMaxInputChannels(report.input.type);
  report.Need(StaysFullyConnected(layer, report.output) || canRunAsConvolution,
              "filter channel ({})", inputs);
}

// Checks whether ZUNA 3.0 can run a recurrent cell (LSTM). The compiler replaces it by simpler
// layers, such as fully connected and element-wise ones.
void Check(const QLSTMLayer& layer, LayerReport& report) {
  const auto areConstant = [&](uint32_t first, uint32_t last) {
    for (uint32_t i = first; i <= last; ++i) {
      if (!AsConstant(layer.GetInput(i))) return false;
    }
    return true;
  };
  // Operands 1 to 8 are the weights of the four gates, operands 9 to 12 their biases.
  report.Need(areConstant(1, 8), "Not support dynamic weight");
  report.Need(areConstant(9, 12), "Not support dynamic bias");
  CheckStates(layer, report);
  if (!report.IsSupported()) return;
  const bool canBeReplaced = report.GetExpansion().has_value();
  report.Need(canBeReplaced, "Unsupported QLSTMLayer.");
}

}  // namespace quiren::zuna::V3_0
