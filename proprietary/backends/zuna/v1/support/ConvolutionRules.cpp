#include <algorithm>
#include <bit>

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/DilatedConvolution.h"
#include "proprietary/backends/zuna/HiddenShift.h"
#include "proprietary/backends/zuna/OutputStage.h"
#include "proprietary/backends/zuna/QuantizedMultiplier.h"
#include "proprietary/backends/zuna/WindowFit.h"
#include "proprietary/backends/zuna/v1/ci/FullyConnectedLike.h"
#include "proprietary/backends/zuna/v1/support/Rules.h"
#include "qir/LayerQueries.h"
#include "qir/ShapeDerivation.h"

namespace quiren::zuna::V1_X {

using namespace qir;
using compiler::TargetId;

namespace {

enum ConvolutionOperand : uint32_t { kInput, kFilter, kBias };
constexpr NNSize kOne{1, 1};

bool Is1248(uint32_t number) { return number <= 8 && std::has_single_bit(number); }

const Shape& GetFilter(const LayerReport& report) { return report.layer.GetInput(kFilter)->shape; }

// Rejects the layer if the height or width of its filter is 0 or more than `maxExtent`.
void CheckFilterSize(LayerReport& report, uint32_t maxExtent) {
  const Shape& filter = GetFilter(report);
  const auto check = [&](const char* name, uint32_t extent) {
    report.Need(extent >= 1 && extent <= maxExtent, "filter {} ({})", name, extent);
  };
  check("height", filter[Dimensions::H]);
  check("width", filter[Dimensions::W]);
}

void CheckBias(LayerReport& report) {
  const Tensor* bias = report.layer.GetInput(kBias);
  report.Need(bias->IsConstant(), "bias should be constant");
  report.Need(IsFloat(report.input.type) || !IsFloat(bias->shape.type),
              "bias should not be floating-point when the input is not");
}

bool HaveSameSign(DataType a, DataType b) {
  return (IsSignedInteger(a) && IsSignedInteger(b)) ||
         (IsUnsignedInteger(a) && IsUnsignedInteger(b));
}

// Returns whether the compiler can convert the filter to the type of the input. This is only
// supported for a symmetric Int8 filter and a UInt8 input, and not if the layer's result has a
// dynamic extent.
bool CanConvertFilter(const LayerReport& report) {
  return BaseType(report.input.type) == DataType::UInt8 &&
         GetFilter(report).type == DataType::Int8Symmetric && !report.layer.HasDynamicOutput();
}

// Rejects the layer if the accelerator can't combine the element types of its input and its filter.
void CheckInputFilterTypes(LayerReport& report) {
  const DataType input = report.input.type, filter = GetFilter(report).type;
  if (input == filter) return;

  // Only an asymmetric input can have a filter of another type. The filter must be quantised, too.
  constexpr const char* kMismatch = "data type mismatch for input and filter";
  if (!report.Need(IsAsymmetric(input) && IsQuantized(filter), "{}", kMismatch)) return;

  // Both types must have the same size. Both must also be signed, or both unsigned, unless the
  // filter can be converted.
  report.Need(GetDataTypeSize(input) == GetDataTypeSize(filter),
              "data size mismatch for input and filter");
  report.Need(HaveSameSign(input, filter) || CanConvertFilter(report), "{}", kMismatch);
}

void CheckDynamicDepthwiseFilter(LayerReport& report, bool hasWholeRows) {
  const uint32_t multiplier = GetDepthMultiplier(report.layer);
  report.Need(multiplier == 1, "only support 1-1 DW dynamic weight {}", multiplier);
  report.Need(hasWholeRows, "channel size should be 32-bytes aligned for DW dynamic weight");
}

// Rejects a convolution or fully connected layer whose filter the network computes, if the version
// of the accelerator is too old for that.
void CheckVersionForDynamicFilter(LayerReport& report) {
  const bool isSupported = report.target >= TargetId::ZUNA_2_0;
  if (report.layer.Is<Conv2DLayer>()) {
    report.Need(isSupported, "Dynamic wieght of Conv2D is only supported by ZUNA 2.0 and later");
  } else {
    report.Need(isSupported, "Unsupported FC dynamic weight in {}",
                TargetId::KindName(report.target));
  }
}

// Only call this if the network computes the filter of the layer. Returns whether commands must
// bring the weights into the order in which the accelerator reads them. A depthwise filter already
// has this order if its window is a single pixel, or if all of its channels form a single block.
bool MustReorderWeights(const LayerReport& report) {
  if (!report.layer.Is<DepthwiseConv2DLayer>()) return true;
  const Shape& filter = GetFilter(report);
  // If the input or the filter has zero points, the weights are converted to 16 bits.
  const bool staysInt8 = GetDataTypeSize(filter.type) == 1 && !IsAsymmetric(filter.type) &&
                         !IsAsymmetric(report.input.type);
  const uint32_t blockChannels = staysInt8 ? 32 : 16;
  const bool hasSinglePixel = filter[Dimensions::H] == 1 && filter[Dimensions::W] == 1;
  return !hasSinglePixel && filter.Back() > blockChannels;
}

// Only call this if the network computes the filter of the layer. The accelerator must reorder such
// a filter. Rejects the layer if it can't do that, for example because the channels of the filter
// don't fill whole rows of 32 bytes.
void CheckDynamicWeight(LayerReport& report) {
  const Layer& layer = report.layer;
  const Shape& filter = GetFilter(report);
  const uint32_t rowElements = GetDataTypeSize(filter.type) == 1 ? 32 : 16;
  const bool hasWholeRows = filter.Back() % rowElements == 0;

  // The runtime writes a dynamic batch into all commands, also into those that reorder the filter.
  report.Need(!layer.HasDynamicOutput() || !MustReorderWeights(report),
              "dynamic weight can't be reordered in a network with dynamic batch");
  if (layer.Is<DepthwiseConv2DLayer>()) return CheckDynamicDepthwiseFilter(report, hasWholeRows);
  if (!layer.Is<Conv2DLayer, FullyConnectedLayer>()) {
    return report.Reject("Doesn't support dynamic weight for {}", layer.GetKindName());
  }
  CheckVersionForDynamicFilter(report);
  report.Need(filter[0] % 16 == 0, "dynamic filter batch should be 16-aligned");
  report.Need(hasWholeRows, "dynamic filter channel should be 32-bytes aligned");
}

// Returns whether a command can hold the factor that brings the sums of the first output channel to
// the scale of the result. A command holds a factor as a multiplier and a shift to the right. The
// smaller the factor, the larger the shift, and a command can only hold shifts of up to 31 bits.
bool CanCommandHoldFirstFactor(const LayerReport& report) {
  constexpr int32_t kMaxShiftInCommand = 31;
  const Shape &input = report.input, &filter = GetFilter(report), &output = report.output;
  const int32_t hiddenShift = GetHiddenShift(output.type);  // added to the command's shift
  const double factor = input.GetScale() * filter.GetScale() / output.GetScale();
  return QuantizeMultiplier(factor, hiddenShift).shift <= hiddenShift + kMaxShiftInCommand;
}

// A convolution multiplies its sums by a factor to bring them to the scale of its result. Each
// output channel can have a factor of its own. Returns whether one of these factors is 1 or more.
bool HasFactorOfOneOrMore(const LayerReport& report) {
  const auto filterScales = GetFilter(report).quant.GetScales();
  const float largestSumScale =
      report.input.GetScale() * *std::max_element(filterScales.begin(), filterScales.end());
  return report.input.IsQuantized() && largestSumScale >= report.output.GetScale();
}

// Returns whether the convolution itself can multiply its sums by the factors that bring them to
// the scale of the result. On ZUNA 1.5 and 1.7, all factors must be below 1. Later versions have no
// such limit.
bool CanMultiplySums(const LayerReport& report) {
  return AreConvShiftsInRange(report.target, report.input.GetScale(),
                              GetFilter(report).quant.GetScales(), report.output.GetScale());
}

// Returns whether the compiler may add a layer that converts the result of the convolution to the
// scale of `report.output`. If each channel of the filter has a scale of its own, this is only
// allowed with the option `perChannelRequantConv`.
bool MayAnotherLayerRescale(const LayerReport& report) {
  return !GetFilter(report).IsPerChannelQuantized() || report.options.perChannelRequantConv;
}

// A convolution computes sums of products. Those of each output channel must be multiplied by a
// factor, to bring them to the scale of the quantised result. Returns whether that is possible.
bool CanRescaleSums(const LayerReport& report) {
  // Each output channel can have a factor of its own. If one of these factors is 1 or more, a
  // command must be able to hold the factor of the first channel. IsRequantSupported checks later
  // whether a command can hold the factors of all channels.
  if (HasFactorOfOneOrMore(report) && !CanCommandHoldFirstFactor(report)) return false;
  // If the convolution can't multiply its sums by their factors itself, RequantizationPass adds a
  // layer that brings the result to the right scale.
  return CanMultiplySums(report) || MayAnotherLayerRescale(report);
}

bool IsQuantizationSupported(const LayerReport& report) {
  if (report.output.IsQuantized() && !CanRescaleSums(report)) return false;
  return IsRequantSupported(report.target, report.layer, /*isFilterScaleLast=*/false);
}

void CheckQuantization(LayerReport& report) {
  report.Need(IsQuantizationSupported(report), "Unsupported quantization parameters.");
}

bool IsStrided1x1(const Conv2DBase& layer, const Shape& filter) {
  return layer.Is<Conv2DLayer>() && filter[Dimensions::H] == 1 && filter[Dimensions::W] == 1 &&
         layer.stride != kOne && layer.dilationRate == kOne;
}

// Rejects the layer if a window reaches beyond the padding, or if the model states a result with
// another height or width than the layer computes.
void CheckRowsAndColumns(const Conv2DBase& layer, LayerReport& report) {
  bool isHeightValid = ConvWindowFits(Dimensions::H, layer);
  bool isWidthValid = ConvWindowFits(Dimensions::W, layer);

  const auto computedShapes = DeriveOutputShapes(layer);  // std::nullopt if they can't be derived
  // The model may state a larger result for a transposed convolution. CheckWindow checks that.
  if (computedShapes && !layer.Is<TransposeConv2DLayer>()) {
    const Dimensions &computed = computedShapes->front(), &stated = report.output;
    isHeightValid &= stated[Dimensions::H] == computed[Dimensions::H];
    isWidthValid &= stated[Dimensions::W] == computed[Dimensions::W];
  }

  // The messages only name the padding, but the extents of the result can also be wrong.
  report.Need(isHeightValid, "invalid padding height: {}", layer.padding);
  report.Need(isWidthValid, "invalid padding width: {}", layer.padding);
}

// Rejects the layer if its padding doesn't fit the extents of its result, or if a command can't
// have such a padding.
void CheckPadding(const Conv2DBase& layer, LayerReport& report) {
  CheckRowsAndColumns(layer, report);
  if (IsStrided1x1(layer, GetFilter(report))) {
    report.Need(!layer.padding.IsNonZero(), "strided point-wise conv2d should not have padding");
  }
  report.NeedSmallPadding(layer.padding);
}

// Rejects the layer if its stride isn't one of `allowed`, or is larger than `maxStride`.
void CheckStrides(const Conv2DBase& layer, LayerReport& report, const NNSize& maxStride,
                  std::initializer_list<uint32_t> allowed = {1, 2, 3, 4, 8}) {
  const auto check = [&](const char* name, uint32_t stride, uint32_t limit) {
    report.Need(llvm::is_contained(allowed, stride), "stride {} ({})", name, stride);
    report.Need(stride <= limit, "stride {} ({})", name, stride);
  };
  check("height", layer.stride.height, maxStride.height);
  check("width", layer.stride.width, maxStride.width);
}

// Rejects the layer if the accelerator can't run a convolution with this dilation, unless the
// options let the compiler replace it by convolutions without dilation, and it can do so.
void CheckDilation(const Conv2DBase& layer, LayerReport& report) {
  if (report.options.softwareDilatedConv && IsSWDilatedConvSupported(layer, report.target)) return;
  const auto check = [&](const char* name, uint32_t rate) {
    report.Need(Is1248(rate), "dilation rate {} ({})", name, rate);
  };
  check("width", layer.dilationRate.width);
  check("height", layer.dilationRate.height);
}

// Checks the last rules for plain, depthwise and grouped convolutions: how the filter's window
// moves over the input, and then the quantisation. The stride must be one of `allowedStrides` and
// no larger than `maxStride`. With a dilation, it must be 1.
void CheckWindowAndQuantization(const Conv2DBase& layer, LayerReport& report,
                                const NNSize& maxStride,
                                std::initializer_list<uint32_t> allowedStrides = {1, 2, 3, 4, 8}) {
  CheckPadding(layer, report);
  if (layer.dilationRate == kOne) {
    CheckStrides(layer, report, maxStride, allowedStrides);
  } else {
    report.Need(layer.stride.height == 1, "stride height should be 1 ({})", layer.stride.height);
    report.Need(layer.stride.width == 1, "stride width should be 1 ({})", layer.stride.width);
  }

  CheckDilation(layer, report);
  CheckQuantization(report);
}

NNSize GetFilterSize(const LayerReport& report) {
  const Shape& filter = GetFilter(report);
  return {.width = filter[Dimensions::W], .height = filter[Dimensions::H]};
}

// Rejects a depthwise convolution if the accelerator doesn't support its multiplier, which is the
// number of output channels for each input channel.
void CheckDepthMultiplier(const DepthwiseConv2DLayer& layer, LayerReport& report) {
  const uint32_t multiplier = GetDepthMultiplier(layer);
  const bool runsAsPlainConvolution = report.input.Back() < 2;  // it has a single input channel

  // The command of a depthwise convolution has a field of 8 bits for the multiplier. For 8-bit
  // data, this field holds twice the multiplier, which can then only be up to 127. The command of a
  // plain convolution doesn't hold the multiplier, which can then be up to 255 for all data.
  const bool is8Bit = GetDataTypeSize(report.input.type) == 1;
  const uint32_t maxMultiplier = is8Bit && !runsAsPlainConvolution ? 127 : 255;
  report.Need(multiplier >= 1 && multiplier <= maxMultiplier, "invalid multiplier ({})",
              multiplier);
  if (runsAsPlainConvolution || multiplier == 1) return;

  report.Need(multiplier % 16 == 0, "multiplier must 16x ({})", multiplier % 16);
  report.Need(report.target != TargetId::ZUNA_1_5 || !IsAsymmetric(report.input.type),
              "multiplier should be 1 for asymmetric type");
}

// Rejects a transposed convolution for which the accelerator has to insert too many rows or columns
// of zeros between two pixels.
void CheckInsertedZeros(const TransposeConv2DLayer& layer, LayerReport& report) {
  constexpr uint32_t kMaxInserted = 7;
  const uint32_t rows = layer.stride.height - 1, columns = layer.stride.width - 1;
  report.Need(rows <= kMaxInserted, "deconvolution rate height ({})", rows);
  report.Need(columns <= kMaxInserted, "deconvolution rate width ({})", columns);
}

}  // namespace

// Records in `report` why the accelerator can't run a convolution, if it can't.
void Check(const Conv2DLayer& layer, LayerReport& report) {
  if (!IsFullyConnectedLikeConv(report.target, layer)) report.CheckMaxInputChannels(layer);
  CheckFilterSize(report, /*maxExtent=*/16);
  if (layer.HasDynamicWeight()) CheckDynamicWeight(report);
  CheckBias(report);
  CheckInputFilterTypes(report);
  CheckWindowAndQuantization(layer, report, /*maxStride=*/{8, 8});
}

// Records in `report` why the accelerator can't run a depthwise convolution, if it can't.
void Check(const DepthwiseConv2DLayer& layer, LayerReport& report) {
  report.CheckMaxInputChannels(layer);
  CheckFilterSize(report, /*maxExtent=*/8);
  const uint32_t filters = GetFilter(report)[Dimensions::N];
  report.Need(filters == 1, "filter batch should be 1 ({})", filters);

  // If the network computes the filter, its channels must fill whole rows of 32 bytes, and there
  // must be one output channel for each input channel.
  if (layer.HasDynamicWeight()) CheckDynamicWeight(report);
  CheckBias(report);
  report.Need(GetDataTypeSize(report.output.type) == GetDataTypeSize(report.input.type),
              "input and output should have the same data type size");
  CheckInputFilterTypes(report);
  CheckDepthMultiplier(layer, report);

  // A stride can be 1, 2, 3 or 4. But the window must not move further than its own size.
  CheckWindowAndQuantization(layer, report, /*maxStride=*/GetFilterSize(report),
                             /*allowedStrides=*/{1, 2, 3, 4});
}

void Check(const GroupConv2DLayer& layer, LayerReport& report) {
  CheckFilterSize(report, /*maxExtent=*/16);
  if (layer.HasDynamicWeight()) CheckDynamicWeight(report);
  CheckBias(report);
  CheckInputFilterTypes(report);
  CheckWindowAndQuantization(layer, report, /*maxStride=*/GetFilterSize(report));
}

// Records in `report` why the accelerator can't run a transposed convolution, if it can't.
void Check(const TransposeConv2DLayer& layer, LayerReport& report) {
  report.NeedBatchBelow256(layer.GetInput(kInput));
  report.CheckMaxInputChannels(layer);
  CheckFilterSize(report, /*maxExtent=*/16);
  if (layer.HasDynamicWeight()) CheckDynamicWeight(report);
  CheckBias(report);
  CheckInputFilterTypes(report);
  CheckQuantization(report);

  report.Need(layer.dilationRate == kOne, "cannot be dliated");
  CheckPadding(layer, report);
  CheckWindow(layer, report);
  if (!report.IsSupported()) return;  // no further reasons then

  // For a stride of 3, the accelerator inserts 2 rows and columns of zeros between two pixels of
  // the input. It can only insert a limited number. The stride must also not be larger than the
  // filter.
  CheckInsertedZeros(layer, report);
  CheckStrides(layer, report, /*maxStride=*/GetFilterSize(report));
}

// Rejects every 3-D convolution, and tells the caller its parameters.
void Check(const Conv3DLayer& layer, LayerReport& report) {
  const auto& [front, back, top, right, bottom, left] = layer.padding;
  const auto print = [](const NNSize3D& size) {
    return fmt::format("{} {} {}", size.depth, size.height, size.width);
  };
  report.Reject("Unsupported operation");
  report.Reject("padding = {} {} {} {} {} {}", front, back, top, right, bottom, left);
  report.Reject("Stride depth = {}", print(layer.stride));
  report.Reject("Dilation depth = {}", print(layer.dilationRate));
}

// Returns whether a fully connected layer with this batch needs more than 4 channels. There are
// only commands for a batch of 1, 2, 4 and 8. With any other batch, the layer becomes a
// convolution, which needs that many channels before ZUNA 2.0.
static bool NeedsManyChannels(const LayerReport& report, uint32_t batch) {
  return !Is1248(batch) && report.target < TargetId::ZUNA_2_0;
}

// The sizes of a fully connected layer. The filter has `filterChannels` weights for each output.
struct FullyConnectedSizes {
  uint32_t batch, inputChannels, filterChannels, outputChannels;
};
static FullyConnectedSizes GetSizes(const LayerReport& report) {
  const Shape& filter = GetFilter(report);
  // A dynamic batch is checked like a batch of 1. A fixed batch is the last extent but one of the
  // result.
  const uint32_t batch = report.input.IsDynamic() ? 1 : report.output[report.output.size() - 2];
  return {batch, report.input.Back(), /*filterChannels=*/filter[1], /*outputChannels=*/filter[0]};
}

// Rejects a fully connected layer if ZUNA 1.5 can't compute it with a batch of 1.
static void CheckChannelsForBatchOfOne(LayerReport& report, const FullyConnectedSizes& sizes) {
  if (sizes.batch != 1 || report.target != TargetId::ZUNA_1_5) return;
  // FCActZeroSkippingWorkaroundPass adds one more channel later. Even then, there must be fewer
  // than 65536 channels.
  report.Need(sizes.filterChannels < 65535, "Filter channel size should be smaller than 65536.");

  const bool isReshaped = sizes.filterChannels != sizes.inputChannels;
  report.Need(!isReshaped || (sizes.filterChannels > 4 && sizes.inputChannels > 4),
              "FullyConnectedLayer requires input/filter channel > 4.");
}

// Rejects a fully connected layer if the accelerator can't compute it with this batch and these
// channels.
static void CheckChannelsForBatch(LayerReport& report, const FullyConnectedSizes& sizes) {
  const auto [batch, inputChannels, filterChannels, outputChannels] = sizes;
  if (NeedsManyChannels(report, batch)) {
    report.Need(inputChannels > 4 && filterChannels > 4 && outputChannels > 4,
                "FullyConnectedLayer requires input/filter/output channel > 4 if batch not in "
                "{{1,2,4,8}}. Got input channel: {}, filter channel: {}, output channel: {}",
                inputChannels, filterChannels, outputChannels);
  }
  CheckChannelsForBatchOfOne(report, sizes);
}

// Rejects a fully connected layer with a dynamic batch if the runtime can't write the batch into
// the layer's command. The runtime writes it as a number of rows, so each image of the batch must
// be one row.
static void CheckDynamicBatch(LayerReport& report, uint32_t filterChannels) {
  const bool isBatchOpen = report.input.IsDynamic();
  report.Need(report.layer.HasDynamicOutput() == isBatchOpen,
              "input and result should both have an open batch, or neither");
  if (!isBatchOpen) return;
  const Dimensions image(report.input.dims().extents().drop_front());
  report.Need(image.GetNumElements64() == filterChannels,
              "pictures of an open batch should have {} elements", filterChannels);
}

// A command reads the input in pixels with as many channels as the filter. For example, it reads 4
// pixels of 32 channels as one pixel of 128. Rejects the layer if its pixels can't be regrouped
// like that, because there can be padding between them in memory.
static void CheckPixelsCanBeRegrouped(LayerReport& report, const FullyConnectedSizes& sizes) {
  const bool mustRegroup = sizes.inputChannels != sizes.filterChannels;
  const bool mayHavePadding = sizes.inputChannels % 16 != 0;
  report.Need(!mustRegroup || !mayHavePadding,
              "FC input reshaping is not compatible with ZUNA channel enlarging");
}

// Records in `report` why the accelerator can't run a fully connected layer, if it can't.
void Check(const FullyConnectedLayer& layer, LayerReport& report) {
  CheckBias(report);
  CheckInputFilterTypes(report);
  if (layer.HasDynamicWeight()) CheckDynamicWeight(report);
  const FullyConnectedSizes sizes = GetSizes(report);
  CheckChannelsForBatch(report, sizes);
  CheckQuantization(report);

  // The accelerator reads the input as pixels with as many channels as the filter. Versions before
  // ZUNA 2.0 can't regroup it like that if the input or the filter has 4 channels or fewer.
  report.Need(IsFullyConnectedReshapeSupported(report.target, layer),
              "Small input channel FullyConnectedLayer. IC: {}", sizes.filterChannels);
  constexpr uint32_t kMaxFieldValue = 0xFFFFF;  // of the command's field for input channels
  report.Need(sizes.filterChannels < kMaxFieldValue, "size of filter channel is not in the range");
  CheckDynamicBatch(report, sizes.filterChannels);
  CheckPixelsCanBeRegrouped(report, sizes);
}

// Returns whether the operands of the layer from `first` to `last` (inclusive) are constants.
static bool AreConstant(const Layer& layer, uint32_t first, uint32_t last) {
  for (uint32_t i = first; i <= last; ++i) {
    if (!layer.GetInput(i)->IsConstant()) return false;
  }
  return true;
}

// The accelerator computes the gates of a QLSTMLayer by a fully connected layer. This has four
// channels for each cell, one for each gate. Rejects the QLSTMLayer if these channels are too few
// for its batch.
static void CheckChannelsOfGates(LayerReport& report) {
  const uint32_t batch = report.input[0], channels = 4 * report.output.Back();
  if (!NeedsManyChannels(report, batch)) return;
  report.Need(channels > 4,
              "FullyConnectedLayer requires input/output channel > 4 if batch not in "
              "{{1,2,4,8}}. Got input channel: {}, output channel: {}",
              channels, channels);
}

// Records in `report` why the accelerator can't run a time step of this recurrent layer, if it
// can't.
void Check(const QLSTMLayer& layer, LayerReport& report) {
  enum Operand : uint32_t { kFirstWeights = 1, kLastWeights = 8, kFirstBias = 9, kLastBias = 12 };
  report.NeedBatchBelow256(layer.GetInput(0));

  // Weights and biases must be constant. If they aren't, the log gets a reason without a text.
  report.Need(AreConstant(layer, kFirstWeights, kLastWeights), "");
  report.Need(AreConstant(layer, kFirstBias, kLastBias), "");
  CheckStates(layer, report);
  CheckChannelsOfGates(report);

  constexpr float kMaxBiasScale = 0x1p-10f;  // before ZUNA 2.0
  const float biasScale = layer.GetInput(kFirstBias)->shape.GetScale();
  report.Need(report.target >= TargetId::ZUNA_2_0 || biasScale < kMaxBiasScale,
              "Only support bias scale smaller than {:g}", kMaxBiasScale);
}

}  // namespace quiren::zuna::V1_X
