#include <algorithm>
#include <bit>

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/DilatedConvolution.h"
#include "proprietary/backends/zuna/OutputStage.h"
#include "proprietary/backends/zuna/QuantizedMultiplier.h"
#include "proprietary/backends/zuna/WindowFit.h"
#include "proprietary/backends/zuna/v1/ci/FullyConnectedLike.h"
#include "proprietary/backends/zuna/v1/support/Rules.h"
#include "qir/LayerQueries.h"
#include "qir/ShapeDerivation.h"

// Operand 0 is the input, operand 1 the filter, operand 2 the bias.

namespace quiren::zuna::V1_X {

using namespace qir;
using compiler::TargetId;

namespace {

constexpr NNSize kOne{1, 1};

// 1, 2, 4 or 8.
bool IsPowerTo8(uint32_t number) { return number <= 8 && std::has_single_bit(number); }

const Shape& GetFilter(const LayerReport& report) { return report.layer.GetInput(1)->shape; }

void CheckFilterSize(LayerReport& report, uint32_t most) {
  const Shape& filter = GetFilter(report);
  const auto check = [&](const char* name, uint32_t extent) {
    report.Need(extent >= 1 && extent <= most, "filter {} ({})", name, extent);
  };
  check("height", filter[Dimensions::H]);
  check("width", filter[Dimensions::W]);
}

void CheckBias(LayerReport& report) {
  const Tensor* bias = report.layer.GetInput(2);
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
  const bool isMixed = BaseType(input) == DataType::UInt8 && filter == DataType::Int8Symmetric;
  report.Need(isMixed ? !report.layer.HasDynamicOutput()
                      : (IsSignedInteger(input) && IsSignedInteger(filter)) ||
                            (IsUnsignedInteger(input) && IsUnsignedInteger(filter)),
              "{}", kMismatch);
}

// Weights that the network computes aren't repacked while compiling: they must come in whole rows
// of the accelerator's memory.
void CheckDynamicWeight(LayerReport& report) {
  const Layer& layer = report.layer;
  if (!layer.HasDynamicWeight()) return;
  const Shape& filter = GetFilter(report);
  const uint32_t row = GetDataTypeSize(filter.type) == 1 ? 32 : 16;
  const bool hasWholeRows = filter.Back() % row == 0;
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

// Whether the output stage can rescale the sums of all channels.
bool IsQuantizationSupported(const LayerReport& report) {
  const Shape &in = report.in, &filter = GetFilter(report), &out = report.out;
  if (out.IsQuantized()) {
    const auto scales = filter.quant.GetScales();
    const float largest = in.GetScale() * *std::max_element(scales.begin(), scales.end());
    const bool isReduced = !in.IsQuantized() || largest < out.GetScale();
    const int32_t leastShift = GetDataTypeSize(out.type) == 1 ? 11 : 19;
    const double factor = in.GetScale() * filter.GetScale() / out.GetScale();
    if (!isReduced && QuantizeMultiplier(factor, leastShift).shift > leastShift + 31) return false;

    // Where a shift is out of range, a pass gives the result a scale just above all products, and
    // converts it afterwards.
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
  // A caller may claim more rows or columns than the windows make, or fewer.
  const auto made = DeriveOutputShapes(layer);
  const auto isSound = [&](Dimensions::Index axis) {
    return ConvWindowFits(axis, layer) &&
           (layer.Is<TransposeConv2DLayer>() || !made || made->front()[axis] == report.out[axis]);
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

void CheckStrides(const Conv2DBase& layer, LayerReport& report, const NNSize& most,
                  std::initializer_list<uint32_t> allowed = {1, 2, 3, 4, 8}) {
  const auto check = [&](const char* name, uint32_t stride, uint32_t limit) {
    report.Need(llvm::is_contained(allowed, stride), "stride {} ({})", name, stride);
    report.Need(stride <= limit, "stride {} ({})", name, stride);
  };
  check("height", layer.stride.height, most.height);
  check("width", layer.stride.width, most.width);
}

void CheckDilation(const Conv2DBase& layer, LayerReport& report) {
  if (report.options.softwareDilatedConv && IsSWDilatedConvSupported(layer, report.target)) return;
  const auto check = [&](const char* name, uint32_t rate) {
    report.Need(IsPowerTo8(rate), "dilation rate {} ({})", name, rate);
  };
  check("width", layer.dilationRate.width);
  check("height", layer.dilationRate.height);
}

// What plain, depthwise and grouped convolutions end with.
void CheckWindow(const Conv2DBase& layer, LayerReport& report, const NNSize& mostStride,
                 std::initializer_list<uint32_t> strides = {1, 2, 3, 4, 8}) {
  CheckPadding(layer, report);
  if (layer.dilationRate == kOne) {
    CheckStrides(layer, report, mostStride, strides);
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
  CheckFilterSize(report, 16);
  CheckDynamicWeight(report);
  CheckBias(report);
  CheckInputFilterTypes(report);
  CheckWindow(layer, report, {8, 8});
}

void Check(const DepthwiseConv2DLayer& layer, LayerReport& report) {
  report.NeedChannelsForConvolution(layer);
  CheckFilterSize(report, 8);
  const uint32_t filters = GetFilter(report)[Dimensions::N];
  report.Need(filters == 1, "filter batch should be 1 ({})", filters);
  CheckDynamicWeight(report);
  CheckBias(report);
  report.Need(GetDataTypeSize(report.out.type) == GetDataTypeSize(report.in.type),
              "input and output should have the same data type size");
  CheckInputFilterTypes(report);

  // A single channel becomes a plain convolution. Else commands hold less for 8-bit data.
  const uint32_t multiplier = GetDepthMultiplier(layer);
  const bool hasChannels = report.in.Back() >= 2;
  const uint32_t most = hasChannels && GetDataTypeSize(report.in.type) == 1 ? 127 : 255;
  report.Need(multiplier >= 1 && multiplier <= most, "invalid multiplier ({})", multiplier);
  if (hasChannels && multiplier != 1) {
    report.Need(multiplier % 16 == 0, "multiplier must 16x ({})", multiplier % 16);
    report.Need(report.target != TargetId::ZUNA_1_5 || !IsAsymmetric(report.in.type),
                "multiplier should be 1 for asymmetric type");
  }
  CheckWindow(layer, report, GetFilterSize(report), {1, 2, 3, 4});
}

void Check(const GroupConv2DLayer& layer, LayerReport& report) {
  CheckFilterSize(report, 16);
  CheckDynamicWeight(report);
  CheckBias(report);
  CheckInputFilterTypes(report);
  CheckWindow(layer, report, GetFilterSize(report));
}

void Check(const TransposeConv2DLayer& layer, LayerReport& report) {
  report.NeedBatchBelow256(layer.GetInput(0));
  report.NeedChannelsForConvolution(layer);
  CheckFilterSize(report, 16);
  CheckDynamicWeight(report);
  CheckBias(report);
  CheckInputFilterTypes(report);
  CheckQuantization(report);
  report.Need(layer.dilationRate == kOne, "cannot be dliated");
  CheckPadding(layer, report);
  CheckWindow(layer, report);
  if (!report.IsSupported()) return;
  const NNSize& stride = layer.stride;
  report.Need(stride.height - 1 <= 7, "deconvolution rate height ({})", stride.height - 1);
  report.Need(stride.width - 1 <= 7, "deconvolution rate width ({})", stride.width - 1);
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
  const uint32_t inputs = report.in.Back(), products = filter[1], outputs = filter[0];
  const uint32_t batch = report.in.IsDynamic() ? 1 : report.out[report.out.size() - 2];
  CheckBias(report);
  CheckInputFilterTypes(report);
  CheckDynamicWeight(report);
  if (!IsPowerTo8(batch) && report.target < TargetId::ZUNA_2_0) {
    report.Need(inputs > 4 && products > 4 && outputs > 4,
                "FullyConnectedLayer requires input/filter/output channel > 4 if batch not in "
                "{{1,2,4,8}}. Got input channel: {}, filter channel: {}, output channel: {}",
                inputs, products, outputs);
  }
  if (batch == 1 && report.target == TargetId::ZUNA_1_5) {
    // Even one less is too many, since FCActZeroSkippingWorkaroundPass adds one.
    report.Need(products < 65535, "Filter channel size should be smaller than 65536.");
    report.Need(products == inputs || (products > 4 && inputs > 4),
                "FullyConnectedLayer requires input/filter channel > 4.");
  }
  CheckQuantization(report);
  report.Need(IsFullyConnectedReshapeSupported(report.target, layer),
              "Small input channel FullyConnectedLayer. IC: {}", products);
  report.Need(products < 1'048'575, "size of filter channel is not in the range");
  if (report.in.IsDynamic()) {
    // Commands get the number of pictures, which then has to be that of rows.
    const Dimensions picture(report.in.dims().extents().drop_front());
    report.Need(picture.GetNumElements64() == products,
                "pictures of an open batch should have {} elements", products);
  }
  report.Need(inputs == products || inputs % 16 == 0,
              "FC input reshaping is not compatible with ZUNA channel enlarging");
}

void Check(const QLSTMLayer& layer, LayerReport& report) {
  report.NeedBatchBelow256(layer.GetInput(0));
  const auto areConstant = [&](uint32_t first, uint32_t last) {
    for (uint32_t i = first; i <= last; ++i) {
      if (!layer.GetInput(i)->IsConstant()) return false;
    }
    return true;
  };
  report.Need(areConstant(1, 8), "");
  report.Need(areConstant(9, 12), "");

  CheckStates(layer, report);
  const uint32_t batch = report.in[0];
  const uint32_t gates = 4 * report.out.Back();
  report.Need(IsPowerTo8(batch) || report.target >= TargetId::ZUNA_2_0 || gates > 4,
              "FullyConnectedLayer requires input/output channel > 4 if batch not in {{1,2,4,8}}. "
              "Got input channel: {}, output channel: {}",
              gates, gates);
  constexpr float kMostBiasScale = 0x1p-10f;
  report.Need(
      report.target >= TargetId::ZUNA_2_0 || layer.GetInput(9)->shape.GetScale() < kMostBiasScale,
      "Only support bias scale smaller than {:g}", kMostBiasScale);
}

}  // namespace quiren::zuna::V1_X
