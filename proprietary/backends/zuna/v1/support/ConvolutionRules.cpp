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
  report.Need(IsFloat(report.in.type) || !IsFloat(bias->shape.type),
              "bias should not be floating-point when the input is not");
}

void CheckInputFilterTypes(LayerReport& report) {
  const DataType input = report.in.type, filter = GetFilter(report).type;
  if (input == filter) return;
  constexpr const char* kMismatch = "data type mismatch for input and filter";
  if (!report.Need(IsQuantized(filter) && IsAsymmetric(input), "{}", kMismatch)) return;
  report.Need(GetDataTypeSize(input) == GetDataTypeSize(filter),
              "data size mismatch for input and filter");
  // Unsigned data can have a signed filter, which is converted while compiling. Otherwise both must
  // be signed, or both unsigned.
  const bool isMixed = BaseType(input) == DataType::UInt8 && filter == DataType::Int8Symmetric;
  const bool haveSameSign = (IsSignedInteger(input) && IsSignedInteger(filter)) ||
                            (IsUnsignedInteger(input) && IsUnsignedInteger(filter));
  report.Need(isMixed ? !report.layer.HasDynamicOutput() : haveSameSign, "{}", kMismatch);
}

// Weights that the network computes ("dynamic weights") are reordered by other layers, see
// DynamicWeightRepacking.cpp. These can only move whole rows of 32 bytes.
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

// Returns whether the accelerator can bring the sums of all channels to the scale of the result.
bool IsQuantizationSupported(const LayerReport& report) {
  const Shape &in = report.in, &filter = GetFilter(report), &out = report.out;
  if (out.IsQuantized()) {
    const auto scales = filter.quant.GetScales();
    const float largestScale = in.GetScale() * *std::max_element(scales.begin(), scales.end());
    const bool isReduced = !in.IsQuantized() || largestScale < out.GetScale();
    constexpr int32_t kMaxShift = 31;  // in the command, beside the hidden shift
    const int32_t hiddenShift = GetHiddenShift(out.type);
    const double factor = in.GetScale() * filter.GetScale() / out.GetScale();
    if (!isReduced && QuantizeMultiplier(factor, hiddenShift).shift > hiddenShift + kMaxShift) {
      return false;
    }

    // When a shift is out of range, RequantizationPass gives the result a scale just above that of
    // all sums, and converts it afterwards.
    const bool canConvert = !filter.IsPerChannelQuantized() || report.options.perChannelRequantConv;
    if (!canConvert &&
        !AreConvShiftsInRange(report.target, in.GetScale(), scales, out.GetScale())) {
      return false;
    }
  }
  return IsRequantSupported(report.target, report.layer, /*scaled=*/false);
}

void CheckQuantization(LayerReport& report) {
  report.Need(IsQuantizationSupported(report), "Unsupported quantization parameters.");
}

void CheckPadding(const Conv2DBase& layer, LayerReport& report) {
  const NNPadding& padding = layer.padding;
  // A caller may have stated another height or width of the result than this padding gives.
  const auto derived = DeriveOutputShapes(layer);
  const auto isSound = [&](Dimensions::Index axis) {
    return ConvWindowFits(axis, layer) && (layer.Is<TransposeConv2DLayer>() || !derived ||
                                           derived->front()[axis] == report.out[axis]);
  };
  report.Need(isSound(Dimensions::H), "invalid padding height: {}", padding);
  report.Need(isSound(Dimensions::W), "invalid padding width: {}", padding);
  const Shape& filter = GetFilter(report);
  report.Need(!layer.Is<Conv2DLayer>() || !padding.IsNonZero() || layer.stride == kOne ||
                  layer.dilationRate != kOne || filter[Dimensions::H] != 1 ||
                  filter[Dimensions::W] != 1,
              "strided point-wise conv2d should not have padding");
  report.NeedSmallPadding(padding);
}

void CheckStrides(const Conv2DBase& layer, LayerReport& report, const NNSize& maxStride,
                  std::initializer_list<uint32_t> allowed = {1, 2, 3, 4, 8}) {
  const auto check = [&](const char* name, uint32_t stride, uint32_t limit) {
    report.Need(llvm::is_contained(allowed, stride), "stride {} ({})", name, stride);
    report.Need(stride <= limit, "stride {} ({})", name, stride);
  };
  check("height", layer.stride.height, maxStride.height);
  check("width", layer.stride.width, maxStride.width);
}

void CheckDilation(const Conv2DBase& layer, LayerReport& report) {
  if (report.options.softwareDilatedConv && IsSWDilatedConvSupported(layer, report.target)) return;
  const auto check = [&](const char* name, uint32_t rate) {
    report.Need(Is1248(rate), "dilation rate {} ({})", name, rate);
  };
  check("width", layer.dilationRate.width);
  check("height", layer.dilationRate.height);
}

// The last rules for plain, depthwise and grouped convolutions. The stride must be one of `strides`
// and no larger than `maxStride`.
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

void Check(const Conv2DLayer& layer, LayerReport& report) {
  if (!IsFullyConnectedLikeConv(report.target, layer)) report.NeedChannelsForConvolution(layer);
  CheckFilterSize(report, /*maxExtent=*/16);
  CheckDynamicWeight(report);
  CheckBias(report);
  CheckInputFilterTypes(report);
  CheckWindow(layer, report, /*maxStride=*/{8, 8});
}

void Check(const DepthwiseConv2DLayer& layer, LayerReport& report) {
  report.NeedChannelsForConvolution(layer);
  CheckFilterSize(report, /*maxExtent=*/8);
  const uint32_t filters = GetFilter(report)[Dimensions::N];
  report.Need(filters == 1, "filter batch should be 1 ({})", filters);
  CheckDynamicWeight(report);
  CheckBias(report);
  report.Need(GetDataTypeSize(report.out.type) == GetDataTypeSize(report.in.type),
              "input and output should have the same data type size");
  CheckInputFilterTypes(report);

  // With a single input channel, it runs as a plain convolution. Otherwise the command holds the
  // multiplier in 8 bits, and twice the multiplier for 8-bit data.
  const uint32_t multiplier = GetDepthMultiplier(layer);
  const bool staysDepthwise = report.in.Back() >= 2;
  const bool isDoubled = staysDepthwise && GetDataTypeSize(report.in.type) == 1;
  const uint32_t maxMultiplier = isDoubled ? 127 : 255;
  report.Need(multiplier >= 1 && multiplier <= maxMultiplier, "invalid multiplier ({})",
              multiplier);
  if (staysDepthwise && multiplier != 1) {
    report.Need(multiplier % 16 == 0, "multiplier must 16x ({})", multiplier % 16);
    report.Need(report.target != TargetId::ZUNA_1_5 || !IsAsymmetric(report.in.type),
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
  CheckStrides(layer, report, GetFilterSize(report));
}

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

void Check(const FullyConnectedLayer& layer, LayerReport& report) {
  const Shape& filter = GetFilter(report);
  // The input may have several axes: its last one can be shorter than the filter's rows.
  const uint32_t inputChannels = report.in.Back(), filterChannels = filter[1];
  const uint32_t outputChannels = filter[0];
  const uint32_t batch = report.in.IsDynamic() ? 1 : report.out[report.out.size() - 2];
  CheckBias(report);
  CheckInputFilterTypes(report);
  CheckDynamicWeight(report);
  if (!Is1248(batch) && report.target < TargetId::ZUNA_2_0) {
    report.Need(inputChannels > 4 && filterChannels > 4 && outputChannels > 4,
                "FullyConnectedLayer requires input/filter/output channel > 4 if batch not in "
                "{{1,2,4,8}}. Got input channel: {}, filter channel: {}, output channel: {}",
                inputChannels, filterChannels, outputChannels);
  }
  if (batch == 1 && report.target == TargetId::ZUNA_1_5) {
    // The command holds up to 65535 channels, of which FCActZeroSkippingWorkaroundPass adds one.
    report.Need(filterChannels < 65535, "Filter channel size should be smaller than 65536.");
    report.Need(filterChannels == inputChannels || (filterChannels > 4 && inputChannels > 4),
                "FullyConnectedLayer requires input/filter channel > 4.");
  }
  CheckQuantization(report);
  report.Need(IsFullyConnectedReshapeSupported(report.target, layer),
              "Small input channel FullyConnectedLayer. IC: {}", filterChannels);
  constexpr uint32_t kMaxFieldValue = 0xFFFFF;  // of the command's field for input channels
  report.Need(filterChannels < kMaxFieldValue, "size of filter channel is not in the range");
  if (report.in.IsDynamic()) {
    // The runtime writes the batch of the network into the command as the number of rows. So each
    // image of the batch must be one row.
    const Dimensions image(report.in.dims().extents().drop_front());
    report.Need(image.GetNumElements64() == filterChannels,
                "pictures of an open batch should have {} elements", filterChannels);
  }
  report.Need(inputChannels == filterChannels || inputChannels % 16 == 0,
              "FC input reshaping is not compatible with ZUNA channel enlarging");
}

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
  const uint32_t batch = report.in[0];
  const uint32_t gates = 4 * report.out.Back();  // a cell computes all four gates together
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
