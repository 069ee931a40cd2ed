#include <algorithm>
#include <bit>

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/DilatedConvolution.h"
#include "proprietary/backends/zuna/OutputStage.h"
#include "proprietary/backends/zuna/QuantizedMultiplier.h"
#include "proprietary/backends/zuna/WindowFit.h"
#include "proprietary/backends/zuna/v1/HiddenShift.h"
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

// Rejects the layer if the accelerator can't combine the element types of its input and its filter.
void CheckInputFilterTypes(LayerReport& report) {
  const DataType input = report.input.type, filter = GetFilter(report).type;
  if (input == filter) return;

  constexpr const char* kMismatch = "data type mismatch for input and filter";
  if (!report.Need(IsQuantized(filter) && IsAsymmetric(input), "{}", kMismatch)) return;
  report.Need(GetDataTypeSize(input) == GetDataTypeSize(filter),
              "data size mismatch for input and filter");

  // Unsigned data can have a signed filter, which is converted while compiling, unless the result
  // has a dynamic extent. Otherwise both must be signed, or both unsigned.
  const bool isMixed = BaseType(input) == DataType::UInt8 && filter == DataType::Int8Symmetric;
  const bool haveSameSign = (IsSignedInteger(input) && IsSignedInteger(filter)) ||
                            (IsUnsignedInteger(input) && IsUnsignedInteger(filter));
  report.Need(isMixed ? !report.layer.HasDynamicOutput() : haveSameSign, "{}", kMismatch);
}

// Rejects the layer if the network computes its filter (a "dynamic weight") and the accelerator
// can't work with that. Other layers reorder such a filter, see DynamicWeightRepacking.cpp. These
// can only move whole rows of 32 bytes.
void CheckDynamicWeight(LayerReport& report) {
  const Layer& layer = report.layer;
  if (!layer.HasDynamicWeight()) return;

  const Shape& filter = GetFilter(report);
  const uint32_t rowElements = GetDataTypeSize(filter.type) == 1 ? 32 : 16;
  const bool hasWholeRows = filter.Back() % rowElements == 0;

  if (layer.Is<DepthwiseConv2DLayer>()) {
    const uint32_t multiplier = GetDepthMultiplier(layer);
    report.Need(multiplier == 1, "only support 1-1 DW dynamic weight {}", multiplier);
    report.Need(hasWholeRows, "channel size should be 32-bytes aligned for DW dynamic weight");
    return;
  }

  if (layer.Is<Conv2DLayer>()) {
    report.Need(report.target >= TargetId::ZUNA_2_0,
                "Dynamic wieght of Conv2D is only supported by ZUNA 2.0 and later");
  } else if (layer.Is<FullyConnectedLayer>()) {
    report.Need(report.target >= TargetId::ZUNA_2_0, "Unsupported FC dynamic weight in {}",
                TargetId::KindName(report.target));
  } else {
    return report.Reject("Doesn't support dynamic weight for {}", layer.GetKindName());
  }

  report.Need(filter[0] % 16 == 0, "dynamic filter batch should be 16-aligned");
  report.Need(hasWholeRows, "dynamic filter channel should be 32-bytes aligned");
}

// Returns whether the accelerator can bring the sums of a convolution, which adds up products of
// input and filter, to the scale of a quantised result, for all channels.
bool CanRescaleSums(const LayerReport& report) {
  const Shape &input = report.input, &filter = GetFilter(report), &output = report.output;
  const auto filterScales = filter.quant.GetScales();
  const float largestScale =
      input.GetScale() * *std::max_element(filterScales.begin(), filterScales.end());
  const bool isScaledDown = !input.IsQuantized() || largestScale < output.GetScale();

  // The accelerator shifts sums by a constant number of bits, the hidden shift, and by up to 31
  // further bits that the command states.
  constexpr int32_t kMaxShift = 31;
  const int32_t hiddenShift = GetHiddenShift(output.type);
  const double factor = input.GetScale() * filter.GetScale() / output.GetScale();
  const int32_t shift = QuantizeMultiplier(factor, hiddenShift).shift;
  if (!isScaledDown && shift > hiddenShift + kMaxShift) return false;

  // If a factor is too large for the accelerator, RequantizationPass gives the result of the
  // convolution a scale just above that of its sums, and converts this result afterwards.
  const bool canConvert = !filter.IsPerChannelQuantized() || report.options.perChannelRequantConv;
  return canConvert ||
         AreConvShiftsInRange(report.target, input.GetScale(), filterScales, output.GetScale());
}

bool IsQuantizationSupported(const LayerReport& report) {
  if (report.output.IsQuantized() && !CanRescaleSums(report)) return false;
  return IsRequantSupported(report.target, report.layer, /*scaled=*/false);
}

void CheckQuantization(LayerReport& report) {
  report.Need(IsQuantizationSupported(report), "Unsupported quantization parameters.");
}

// Rejects the layer if its padding is too large for a command, or doesn't fit the extents of its
// result.
void CheckPadding(const Conv2DBase& layer, LayerReport& report) {
  const NNPadding& padding = layer.padding;
  // A caller may have stated another height or width of the result than this padding gives.
  const auto derived = DeriveOutputShapes(layer);
  const bool hasFixedExtents = derived && !layer.Is<TransposeConv2DLayer>();

  const auto isSound = [&](Dimensions::Index axis) {
    const bool isAsDerived = !hasFixedExtents || derived->front()[axis] == report.output[axis];
    return ConvWindowFits(axis, layer) && isAsDerived;
  };
  report.Need(isSound(Dimensions::H), "invalid padding height: {}", padding);
  report.Need(isSound(Dimensions::W), "invalid padding width: {}", padding);

  // A plain convolution with a window of one pixel and a stride can't have padding.
  const Shape& filter = GetFilter(report);
  const bool isStrided1x1 = layer.Is<Conv2DLayer>() && filter[Dimensions::H] == 1 &&
                            filter[Dimensions::W] == 1 && layer.stride != kOne &&
                            layer.dilationRate == kOne;
  report.Need(!isStrided1x1 || !padding.IsNonZero(),
              "strided point-wise conv2d should not have padding");
  report.NeedSmallPadding(padding);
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

// Rejects the layer if the accelerator can't run a convolution with this dilation, unless several
// convolutions without dilation can replace it.
void CheckDilation(const Conv2DBase& layer, LayerReport& report) {
  if (report.options.softwareDilatedConv && IsSWDilatedConvSupported(layer, report.target)) return;
  const auto check = [&](const char* name, uint32_t rate) {
    report.Need(Is1248(rate), "dilation rate {} ({})", name, rate);
  };
  check("width", layer.dilationRate.width);
  check("height", layer.dilationRate.height);
}

// Checks how the filter's window moves over the input, and then the quantisation: the last rules
// for plain, depthwise and grouped convolutions. The stride must be one of `strides` and no larger
// than `maxStride`. With a dilation, it must be 1.
void CheckWindow(const Conv2DBase& layer, LayerReport& report, const NNSize& maxStride,
                 std::initializer_list<uint32_t> strides = {1, 2, 3, 4, 8}) {
  CheckPadding(layer, report);
  if (layer.dilationRate == kOne) {
    CheckStrides(layer, report, maxStride, strides);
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

}  // namespace

// Records in `report` why the accelerator can't run a convolution, if it can't.
void Check(const Conv2DLayer& layer, LayerReport& report) {
  if (!IsFullyConnectedLikeConv(report.target, layer)) report.NeedChannelsForConvolution(layer);
  CheckFilterSize(report, /*maxExtent=*/16);
  CheckDynamicWeight(report);
  CheckBias(report);
  CheckInputFilterTypes(report);
  CheckWindow(layer, report, /*maxStride=*/{8, 8});
}

// Records in `report` why the accelerator can't run a depthwise convolution, if it can't.
void Check(const DepthwiseConv2DLayer& layer, LayerReport& report) {
  report.NeedChannelsForConvolution(layer);
  CheckFilterSize(report, /*maxExtent=*/8);
  const uint32_t filters = GetFilter(report)[Dimensions::N];
  report.Need(filters == 1, "filter batch should be 1 ({})", filters);

  CheckDynamicWeight(report);
  CheckBias(report);
  report.Need(GetDataTypeSize(report.output.type) == GetDataTypeSize(report.input.type),
              "input and output should have the same data type size");
  CheckInputFilterTypes(report);

  // The depth multiplier says how many output channels there are for each input channel. With a
  // single input channel, the layer runs as a plain convolution. Otherwise the command has a field
  // of 8 bits for the depth multiplier, which must hold twice the multiplier for 8-bit data.
  const uint32_t multiplier = GetDepthMultiplier(layer);
  const bool staysDepthwise = report.input.Back() >= 2;
  const bool isDoubled = staysDepthwise && GetDataTypeSize(report.input.type) == 1;
  const uint32_t maxMultiplier = isDoubled ? 127 : 255;
  report.Need(multiplier >= 1 && multiplier <= maxMultiplier, "invalid multiplier ({})",
              multiplier);

  if (staysDepthwise && multiplier != 1) {
    report.Need(multiplier % 16 == 0, "multiplier must 16x ({})", multiplier % 16);
    report.Need(report.target != TargetId::ZUNA_1_5 || !IsAsymmetric(report.input.type),
                "multiplier should be 1 for asymmetric type");
  }

  CheckWindow(layer, report, GetFilterSize(report), {1, 2, 3, 4});
}

void Check(const GroupConv2DLayer& layer, LayerReport& report) {
  CheckFilterSize(report, /*maxExtent=*/16);
  CheckDynamicWeight(report);
  CheckBias(report);
  CheckInputFilterTypes(report);
  CheckWindow(layer, report, GetFilterSize(report));
}

// Records in `report` why the accelerator can't run a transposed convolution, if it can't.
void Check(const TransposeConv2DLayer& layer, LayerReport& report) {
  report.NeedBatchBelow256(layer.GetInput(kInput));
  report.NeedChannelsForConvolution(layer);
  CheckFilterSize(report, /*maxExtent=*/16);
  CheckDynamicWeight(report);
  CheckBias(report);
  CheckInputFilterTypes(report);
  CheckQuantization(report);

  report.Need(layer.dilationRate == kOne, "cannot be dliated");
  CheckPadding(layer, report);
  CheckWindow(layer, report);
  if (!report.IsSupported()) return;

  // The accelerator inserts stride - 1 zeros between two pixels.
  constexpr uint32_t kMaxInserted = 7;
  const uint32_t rows = layer.stride.height - 1, columns = layer.stride.width - 1;
  report.Need(rows <= kMaxInserted, "deconvolution rate height ({})", rows);
  report.Need(columns <= kMaxInserted, "deconvolution rate width ({})", columns);

  // The stride can't be larger than the window.
  CheckStrides(layer, report, GetFilterSize(report));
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

// Records in `report` why the accelerator can't run a fully connected layer, if it can't. The
// filter has a row of weights for each output.
void Check(const FullyConnectedLayer& layer, LayerReport& report) {
  const Shape& filter = GetFilter(report);
  // The input may have several axes: its last one can be shorter than the filter's rows.
  const uint32_t inputChannels = report.input.Back(), filterChannels = filter[1];
  const uint32_t outputChannels = filter[0];
  const uint32_t batch = report.input.IsDynamic() ? 1 : report.output[report.output.size() - 2];

  CheckBias(report);
  CheckInputFilterTypes(report);
  CheckDynamicWeight(report);

  // There are commands for a batch of 1, 2, 4 and 8. Others become convolutions.
  const bool needsManyChannels = !Is1248(batch) && report.target < TargetId::ZUNA_2_0;
  if (needsManyChannels) {
    report.Need(inputChannels > 4 && filterChannels > 4 && outputChannels > 4,
                "FullyConnectedLayer requires input/filter/output channel > 4 if batch not in "
                "{{1,2,4,8}}. Got input channel: {}, filter channel: {}, output channel: {}",
                inputChannels, filterChannels, outputChannels);
  }

  if (batch == 1 && report.target == TargetId::ZUNA_1_5) {
    // There can be up to 65535 channels, of which FCActZeroSkippingWorkaroundPass adds one.
    report.Need(filterChannels < 65535, "Filter channel size should be smaller than 65536.");
    report.Need(filterChannels == inputChannels || (filterChannels > 4 && inputChannels > 4),
                "FullyConnectedLayer requires input/filter channel > 4.");
  }

  CheckQuantization(report);
  report.Need(IsFullyConnectedReshapeSupported(report.target, layer),
              "Small input channel FullyConnectedLayer. IC: {}", filterChannels);

  constexpr uint32_t kMaxFieldValue = 0xFFFFF;  // of the command's field for input channels
  report.Need(filterChannels < kMaxFieldValue, "size of filter channel is not in the range");

  if (report.input.IsDynamic()) {
    // The runtime writes the batch of the network into the command as the number of rows. So each
    // image of the batch must be one row.
    const Dimensions image(report.input.dims().extents().drop_front());
    report.Need(image.GetNumElements64() == filterChannels,
                "pictures of an open batch should have {} elements", filterChannels);
  }

  // An input whose last axis has another length than the filter's rows is reshaped. That is only
  // possible if the input's last axis is a multiple of 16.
  report.Need(inputChannels == filterChannels || inputChannels % 16 == 0,
              "FC input reshaping is not compatible with ZUNA channel enlarging");
}

// Records in `report` why the accelerator can't run a time step of this recurrent layer, if it
// can't. Other layers replace it, among them a fully connected one with constant weights.
void Check(const QLSTMLayer& layer, LayerReport& report) {
  enum Operand : uint32_t { kFirstWeights = 1, kLastWeights = 8, kFirstBias = 9, kLastBias = 12 };
  report.NeedBatchBelow256(layer.GetInput(kInput));
  const auto areConstant = [&](uint32_t first, uint32_t last) {
    for (uint32_t i = first; i <= last; ++i) {
      if (!layer.GetInput(i)->IsConstant()) return false;
    }
    return true;
  };

  report.Need(areConstant(kFirstWeights, kLastWeights), "");
  report.Need(areConstant(kFirstBias, kLastBias), "");

  CheckStates(layer, report);

  const uint32_t batch = report.input[0];
  const uint32_t gates = 4 * report.output.Back();  // a cell computes all four gates together
  report.Need(Is1248(batch) || report.target >= TargetId::ZUNA_2_0 || gates > 4,
              "FullyConnectedLayer requires input/output channel > 4 if batch not in {{1,2,4,8}}. "
              "Got input channel: {}, output channel: {}",
              gates, gates);

  constexpr float kMaxBiasScale = 0x1p-10f;
  const float biasScale = layer.GetInput(kFirstBias)->shape.GetScale();
  report.Need(report.target >= TargetId::ZUNA_2_0 || biasScale < kMaxBiasScale,
              "Only support bias scale smaller than {:g}", kMaxBiasScale);
}

}  // namespace quiren::zuna::V1_X
