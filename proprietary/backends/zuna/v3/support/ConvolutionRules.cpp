#include "proprietary/backends/zuna/DilatedConvolution.h"
#include "proprietary/backends/zuna/OutputStage.h"
#include "proprietary/backends/zuna/QuantizedMultiplier.h"
#include "proprietary/backends/zuna/WindowFit.h"
#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "proprietary/backends/zuna/v3/support/Rules.h"
#include "qir/LayerQueries.h"
#include "qir/ShapeDerivation.h"

// Rules for convolutions, for fully connected layers, and for recurrent cells that consist of
// these.

namespace quiren::zuna::V3_0 {

using namespace qir;

namespace {

enum Operand : uint32_t { kInput, kFilter, kBias };

constexpr NNSize kOne{1, 1};
constexpr auto kTarget = compiler::TargetId::ZUNA_3_0;
constexpr uint32_t kStrides[] = {1, 2, 3, 4, 8};
constexpr uint32_t kMultipliers[] = {1, 2, 4, 8, 16};  // of depthwise convolutions
constexpr uint32_t kRows[] = {1, 2, 4, 8};             // of fully connected layers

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

// Returns whether the convolution engine can convert its sums to the scale of the result. It
// multiplies them by a factor, for which the command has limited room. The rules depend on the
// types of the input and of the result.
bool AreScalesSupported(const LayerReport& report) {
  const Shape &input = report.input, &filter = GetFilter(report), &output = report.output;
  if (IsFloat(input.type) && IsFloat(output.type)) {
    return !filter.IsQuantized() || CheckTwoStageRequant(kTarget, input, filter, /*scaled=*/true);
  }
  if (IsFloat(input.type)) return CheckIntRequant(kTarget, input, filter, output);
  if (IsFloat(output.type)) return CheckTwoStageRequant(kTarget, input, filter);

  // Input and result are integers. The engine multiplies its sums by an integer, and shifts them to
  // the right by at least `minShift` bits, and by up to 31 bits more.
  const bool is8Bit = GetDataTypeSize(output.type) == 1;
  const int32_t minShift = is8Bit ? 11 : 19, maxShift = minShift + 31;

  // This limit doesn't apply to 8-bit results if the filter has a scale for each channel.
  const bool canHaveAnyShift = is8Bit && filter.IsPerChannelQuantized();
  if (!canHaveAnyShift) {
    const double factor = input.GetScale() * filter.GetScale() / output.GetScale();
    if (QuantizeMultiplier(factor, minShift).shift > maxShift) return false;
  }
  return CheckIntRequant(kTarget, input, filter, output);
}

// Returns whether sums of 16-bit products can become too large for the accumulator. Only checks
// filters that the network computes: their weights can all be large and have the same sign, for
// instance if a tensor is multiplied by itself.
bool CanExceedAccumulator(const LayerReport& report) {
  constexpr uint64_t kMaxProducts = 512;  // of 2^30 each fit into 40 bits
  const Shape& filter = GetFilter(report);
  const auto weights = filter.GetNumElements64();
  return report.layer.HasDynamicWeight() && weights > kMaxProducts * report.output.Back() &&
         ComputeAccumulatorExtraBits(report.input, filter, report.output).overflows;
}

// Checks the types and scales of a convolution's input, filter, bias and result. `Need` records the
// text as a reason why ZUNA 3.0 can't run the layer if its condition is false, and returns the
// condition.
void CheckQuantization(LayerReport& report) {
  const Layer& layer = report.layer;
  const Tensor* bias = layer.GetInput(kBias);
  if (report.Need(AsConstant(bias), "bias should be constant")) {
    report.Need(IsFloat(report.input.type) == IsFloat(bias->shape.type),
                "bias should be floating-point when the input is, and only then");
  }

  // If the input has a zero point, quantized weights must have as many bits as the input.
  const DataType filter = GetFilter(report).type;
  report.Need(!IsAsymmetric(report.input.type) || !IsQuantized(filter) ||
                  GetDataTypeSize(report.input.type) == GetDataTypeSize(filter),
              "data size mismatch for input and filter");
  if (report.Need(DoTypesMatch(report.input.type, filter, layer.HasDynamicWeight()),
                  "data type mismatch for input and filter")) {
    report.Need(AreScalesSupported(report), "Unsupported quantization parameters.");
    report.Need(!CanExceedAccumulator(report), "sums of so many 16-bit products can be cut off");
  }
}

//===-- Windows --===//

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

// Checks whether the padding of a convolution matches the extents of its result, and whether the
// convolution engine supports it. `Need` records the text as a reason why ZUNA 3.0 can't run the
// layer if its condition is false.
void CheckPadding(const Conv2DBase& layer, LayerReport& report) {
  const NNPadding& padding = layer.padding;
  report.Need(ConvWindowsMatch(Dimensions::H, layer), "invalid padding height: {}", padding);
  report.Need(ConvWindowsMatch(Dimensions::W, layer), "invalid padding width: {}", padding);

  // A convolution with a single tap, but with a stride, can't have padding.
  const Shape& filter = GetFilter(report);
  const bool isStridedPointwise = layer.Is<Conv2DLayer>() && layer.stride != kOne &&
                                  layer.dilationRate == kOne && filter[Dimensions::H] == 1 &&
                                  filter[Dimensions::W] == 1;
  report.Need(!isStridedPointwise || !padding.IsNonZero(),
              "strided point-wise conv2d should not have padding");

  // Commands have few bits for the padding. If there is more of it, the compiler may replace the
  // layer by others.
  if (HasLargePadding(padding) && report.IsSupported()) CheckLargePadding(padding, report);
}

// Checks the dilation of a convolution together with its stride: the engine itself can't compute a
// convolution that has both. A dilated convolution leaves gaps between the pixels of a window.
void CheckDilation(const Conv2DBase& layer, LayerReport& report) {
  if (!IsDilationSupported(layer)) {
    // The compiler replaces the layer by several convolutions without dilation, if that is
    // possible.
    if (report.Need(IsSWDilatedConvSupported(layer, kTarget),
                    "DilationRate unsupported and cannot use SWDilated.") &&
        report.IsSupported()) {
      CheckStrides(report, layer.stride);
    }
  } else if (layer.dilationRate == kOne) {  // not dilated
    CheckStrides(report, layer.stride);
  } else {
    CheckStridesAreOne(report, layer.stride);
  }
}

}  // namespace

void Check(const Conv2DLayer& layer, LayerReport& report) {
  CheckConvolution(layer, report);
  CheckComputedFilter(layer, report);
  CheckPadding(layer, report);
  CheckDilation(layer, report);
}

// Checks whether ZUNA 3.0 can run a depthwise convolution, in which each output channel depends on
// one input channel. `Need` records the text as a reason against it if its condition is false.
void Check(const DepthwiseConv2DLayer& layer, LayerReport& report) {
  CheckConvolution(layer, report);
  CheckComputedFilter(layer, report);
  CheckPadding(layer, report);
  const uint32_t filters = GetFilter(report)[Dimensions::N];
  report.Need(filters == 1, "filter batch should be 1 ({})", filters);
  report.Need(GetDataTypeSize(report.output.type) == GetDataTypeSize(report.input.type),
              "input and output should have the same data type size");

  // The multiplier is the number of output channels for each input channel.
  const uint32_t multiplier = GetDepthMultiplier(layer);
  // With a constant filter and a single input channel, the layer runs as a plain convolution,
  // without this limit.
  report.Need((report.input.Back() == 1 && !layer.HasDynamicWeight()) ||
                  llvm::is_contained(kMultipliers, multiplier),
              "DW1ToN multiplier ({})", multiplier);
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
  report.Need(IsDilationSupported(layer), "Unsupported dilation rate.");
}

// Checks whether ZUNA 3.0 can run a transposed convolution. Its window must be at least as large as
// its stride. `Need` records the text as a reason against it if its condition is false.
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
  CheckStrides(report, layer.stride);
  if (report.IsSupported()) CheckWindow(layer, report);
}

// Checks whether ZUNA 3.0 can run a 3-D convolution. Many parameters that a 2-D one can have aren't
// supported. `Need` records the text as a reason against it if its condition is false.
void Check(const Conv3DLayer& layer, LayerReport& report) {
  constexpr uint32_t kMaxDepth = 15;  // the command has four bits for it
  const Shape& filter = GetFilter(report);
  const NNPadding3D& padding = layer.padding;
  const NNSize3D& stride = layer.stride;
  report.Need(report.input[0] == 1, "batch size should be equal to 1");
  report.Need(!layer.UseHybridQuant() && !layer.HasDynamicWeight(),
              "not support hybrid/dynamic quant");
  report.Need(report.input[1] <= kMaxDepth, "input depth size should be smaller than 16");
  report.Need(filter[1] <= kMaxDepth, "filter depth size should be smaller than 16");
  CheckQuantization(report);
  CheckFilterSize(report, {stride.width, stride.height});

  // The padding must lead to the extents that the result has.
  const auto expected = DeriveOutputShapes(layer);
  report.Need(expected && expected->front() == report.output.dims(), "invalid padding height: {}",
              padding);
  report.Need(padding.front == 0 && padding.back == 0, "not support padding depth");
  report.NeedSmallPadding({padding.top, padding.right, padding.bottom, padding.left});
  report.Need(layer.dilationRate == NNSize3D{1, 1, 1}, "not support dilation rate");
  report.Need(report.input.Back() == filter.Back(), "not support groups of channels");
  report.Need(stride.depth == 1, "stride depth should be 1 ({})", stride.depth);
  CheckStrides(report, {stride.width, stride.height});
}

// Checks whether ZUNA 3.0 can run a fully connected layer. Its filter has the axes outputs and
// inputs. `Need` records the text as a reason against it if its condition is false.
void Check(const FullyConnectedLayer& layer, LayerReport& report) {
  CheckQuantization(report);
  constexpr uint32_t kMaxProducts = 1'048'575;
  const Shape& filter = GetFilter(report);
  const uint32_t products = filter[1];  // that are summed up for each output
  // The rows of the input, for each of which the layer computes a row of the result.
  const uint32_t rows =
      report.output.GetRank() < 2 ? 1 : report.output[report.output.GetRank() - 2];
  report.Need(products <= kMaxProducts, "size of filter channel is not in the range {}",
              kMaxProducts);
  // If the network computes the filter, or with another number of rows, the layer runs as a plain
  // convolution, which can have fewer input channels.
  const bool runsAsItIs = !layer.HasDynamicWeight() && llvm::is_contained(kRows, rows);
  report.Need(runsAsItIs || products <= GetMaxInputChannels(report.input.type),
              "filter channel ({})", products);
}

// Checks whether ZUNA 3.0 can run a recurrent cell (LSTM). The compiler replaces it by fully
// connected and element-wise layers. `Need` records the text as a reason against it if its
// condition is false.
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
  if (report.IsSupported())
    report.Need(report.GetExpansion().has_value(), "Unsupported QLSTMLayer.");
}

}  // namespace quiren::zuna::V3_0
