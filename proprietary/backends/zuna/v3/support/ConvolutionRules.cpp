#include "proprietary/backends/zuna/DilatedConvolution.h"
#include "proprietary/backends/zuna/OutputStage.h"
#include "proprietary/backends/zuna/QuantizedMultiplier.h"
#include "proprietary/backends/zuna/WindowFit.h"
#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "proprietary/backends/zuna/v3/support/Rules.h"
#include "qir/LayerQueries.h"
#include "qir/ShapeDerivation.h"

// Convolutions, fully connected layers, and cells made of these.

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

// Returns whether the engine can combine these types. Constant filters of symmetric 8-bit weights
// go with inputs of any type, unsigned ones included.
bool DoTypesMatch(DataType input, DataType filter, bool isComputed) {
  if (!GetDataClass(filter)) return false;
  if (BaseType(input) == BaseType(filter) && IsQuantized(input) == IsQuantized(filter)) return true;
  // If the network computes the filter, commands can't give it another type or sign than the input.
  return !isComputed && filter == DataType::Int8Symmetric;
}

// Returns whether the engine can rescale the sums of all channels to the scale of the result.
bool AreScalesSupported(const LayerReport& report) {
  const Shape &in = report.in, &filter = GetFilter(report), &out = report.out;
  if (IsFloat(in.type)) {
    if (!IsFloat(out.type)) return CheckIntRequant(kTarget, in, filter, out);
    return !filter.IsQuantized() || CheckTwoStageRequant(kTarget, in, filter, /*scaled=*/true);
  }
  if (IsFloat(out.type)) return CheckTwoStageRequant(kTarget, in, filter);
  const bool is8Bit = GetDataTypeSize(out.type) == 1;
  const int32_t minShift = is8Bit ? 11 : 19;
  const double factor = in.GetScale() * filter.GetScale() / out.GetScale();
  // For 8-bit results, filters with a scale for each channel also have a shift for each channel,
  // which can be larger.
  return ((is8Bit && filter.IsPerChannelQuantized()) ||
          QuantizeMultiplier(factor, minShift).shift <= minShift + 31) &&
         CheckIntRequant(kTarget, in, filter, out);
}

// Returns whether sums of 16-bit products can get too large for the accumulator. Trained weights
// stay far below that. But weights that the network computes can all be large, and have one sign if
// a tensor is multiplied by itself.
bool CanExceedAccumulator(const LayerReport& report) {
  constexpr uint64_t kMaxProducts = 512;  // of 2^30 each fit into 40 bits
  const Shape& filter = GetFilter(report);
  const auto weights = filter.GetNumElements64();
  return report.layer.HasDynamicWeight() && weights > kMaxProducts * report.out.Back() &&
         ComputeAccumulatorExtraBits(report.in, filter, report.out).overflows;
}

void CheckQuantization(LayerReport& report) {
  const Layer& layer = report.layer;
  const Tensor* bias = layer.GetInput(kBias);
  if (report.Need(AsConstant(bias), "bias should be constant")) {
    report.Need(IsFloat(report.in.type) == IsFloat(bias->shape.type),
                "bias should be floating-point when the input is, and only then");
  }
  const DataType filter = GetFilter(report).type;
  report.Need(!IsAsymmetric(report.in.type) || !IsQuantized(filter) ||
                  GetDataTypeSize(report.in.type) == GetDataTypeSize(filter),
              "data size mismatch for input and filter");
  if (report.Need(DoTypesMatch(report.in.type, filter, layer.HasDynamicWeight()),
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

// For all 2-D convolutions.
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

void CheckPadding(const Conv2DBase& layer, LayerReport& report) {
  const NNPadding& padding = layer.padding;
  report.Need(ConvWindowsMatch(Dimensions::H, layer), "invalid padding height: {}", padding);
  report.Need(ConvWindowsMatch(Dimensions::W, layer), "invalid padding width: {}", padding);
  const Shape& filter = GetFilter(report);
  const bool isStridedPointwise = layer.Is<Conv2DLayer>() && layer.stride != kOne &&
                                  layer.dilationRate == kOne && filter[Dimensions::H] == 1 &&
                                  filter[Dimensions::W] == 1;
  report.Need(!isStridedPointwise || !padding.IsNonZero(),
              "strided point-wise conv2d should not have padding");

  // Large padding is only possible if the compiler replaces the layer by others with less.
  if (!HasLargePadding(padding) || !report.IsSupported()) return;
  const auto& expansion = report.GetExpansion();
  if (!report.Need(expansion && !expansion->layers.empty(),
                   "{} is too large and cannot be legalized.", padding)) {
    return;
  }
  for (const Layer& part : expansion->layers) {
    const auto* convolution = part.As<Conv2DBase>();
    report.Need(!convolution || !HasLargePadding(convolution->padding), "{} is too large.",
                padding);
  }
}

void CheckDilation(const Conv2DBase& layer, LayerReport& report) {
  if (!IsDilationSupported(layer)) {
    // Several convolutions without dilation take its place.
    if (report.Need(IsSWDilatedConvSupported(layer, kTarget),
                    "DilationRate unsupported and cannot use SWDilated.") &&
        report.IsSupported()) {
      CheckStrides(report, layer.stride);
    }
  } else if (layer.dilationRate == kOne) {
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

void Check(const DepthwiseConv2DLayer& layer, LayerReport& report) {
  CheckConvolution(layer, report);
  CheckComputedFilter(layer, report);
  CheckPadding(layer, report);
  const uint32_t filters = GetFilter(report)[Dimensions::N];
  report.Need(filters == 1, "filter batch should be 1 ({})", filters);
  report.Need(GetDataTypeSize(report.out.type) == GetDataTypeSize(report.in.type),
              "input and output should have the same data type size");
  const uint32_t multiplier = GetDepthMultiplier(layer);
  // With a constant filter and a single input channel, this is a plain convolution.
  report.Need((report.in.Back() == 1 && !layer.HasDynamicWeight()) ||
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

void Check(const Conv3DLayer& layer, LayerReport& report) {
  constexpr uint32_t kMaxDepth = 15;
  const Shape& filter = GetFilter(report);
  const NNPadding3D& padding = layer.padding;
  const NNSize3D& stride = layer.stride;
  report.Need(report.in[0] == 1, "batch size should be equal to 1");
  report.Need(!layer.UseHybridQuant() && !layer.HasDynamicWeight(),
              "not support hybrid/dynamic quant");
  report.Need(report.in[1] <= kMaxDepth, "input depth size should be smaller than 16");
  report.Need(filter[1] <= kMaxDepth, "filter depth size should be smaller than 16");
  CheckQuantization(report);
  CheckFilterSize(report, {stride.width, stride.height});
  const auto expected = DeriveOutputShapes(layer);
  report.Need(expected && expected->front() == report.out.dims(), "invalid padding height: {}",
              padding);
  report.Need(padding.front == 0 && padding.back == 0, "not support padding depth");
  report.NeedSmallPadding({padding.top, padding.right, padding.bottom, padding.left});
  report.Need(layer.dilationRate == NNSize3D{1, 1, 1}, "not support dilation rate");
  report.Need(report.in.Back() == filter.Back(), "not support groups of channels");
  report.Need(stride.depth == 1, "stride depth should be 1 ({})", stride.depth);
  CheckStrides(report, {stride.width, stride.height});
}

void Check(const FullyConnectedLayer& layer, LayerReport& report) {
  CheckQuantization(report);
  constexpr uint32_t kMaxProducts = 1'048'575;
  const Shape& filter = GetFilter(report);
  const uint32_t products = filter[1];
  const uint32_t rows = report.out.GetRank() < 2 ? 1 : report.out[report.out.GetRank() - 2];
  report.Need(products <= kMaxProducts, "size of filter channel is not in the range {}",
              kMaxProducts);
  // Otherwise it runs as a plain convolution, which has fewer input channels.
  const bool runsAsItIs = !layer.HasDynamicWeight() && llvm::is_contained(kRows, rows);
  report.Need(runsAsItIs || products <= GetMaxInputChannels(report.in.type), "filter channel ({})",
              products);
}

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
