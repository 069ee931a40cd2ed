#include "proprietary/backends/zuna/DilatedConvolution.h"

#include <algorithm>
#include <tuple>

#include "common/Arithmetic.h"

namespace quiren::zuna {
namespace {

using qir::Dimensions;

// Returns whether the convolution can be computed phase by phase along this axis.
bool CanSplit(const ConvolutionAxis& axis) {
  if (axis.stride == 0 || axis.stride >= axis.dilation || axis.dilation % axis.stride != 0) {
    return false;
  }
  const uint64_t window = uint64_t{axis.kernel - 1} * axis.dilation + 1;
  if (axis.before >= window || axis.after >= window) return false;
  if (axis.dilation <= axis.input) return true;  // each phase has a pixel

  if (axis.stride == 1 && axis.before != 0 && axis.after != 0) return false;
  for (uint32_t i = 0; i < axis.GetPhaseCount(); ++i) {
    if (axis.GetPhase(i).pixels == 0) return false;
  }
  return true;
}

}  // namespace

ConvolutionAxis::ConvolutionAxis(const qir::Conv2DBase& layer, Dimensions::Index axis)
    : input(layer.GetInput(0)->shape[axis]),
      output(layer.GetOutput()->shape[axis]),
      kernel(layer.GetInput(1)->shape[axis]) {
  const NNPadding& padding = layer.padding;
  if (axis == Dimensions::H) {
    stride = layer.stride.height;
    dilation = layer.dilationRate.height;
    std::tie(before, after) = std::pair(padding.top, padding.bottom);
  } else {
    stride = layer.stride.width;
    dilation = layer.dilationRate.width;
    std::tie(before, after) = std::pair(padding.left, padding.right);
  }
}

uint32_t ConvolutionAxis::GetPhaseCount() const {
  return std::min(output, DivOrZero(dilation, stride));
}

ConvolutionAxis::Phase ConvolutionAxis::GetPhase(uint32_t index) const {
  // The phase reads these positions of the padded input: start, start + dilation, and so on.
  const uint64_t start = uint64_t{index} * stride;
  const uint32_t outputs = (output - index - 1) / GetPhaseCount() + 1;
  const uint32_t positions = kernel + outputs - 1;
  const auto countPositionsBefore = [&](uint64_t end) {
    const uint64_t count = end > start ? (end - start - 1) / dilation + 1 : 0;
    return static_cast<uint32_t>(std::min<uint64_t>(positions, count));
  };
  const uint32_t inFrontPadding = countPositionsBefore(before);
  const uint32_t beforeEndPadding = countPositionsBefore(uint64_t{before} + input);
  return {.outputs = outputs,
          .firstPixel = static_cast<uint32_t>((start + dilation - before % dilation) % dilation),
          .pixels = beforeEndPadding - inFrontPadding,
          .before = inFrontPadding,
          .after = positions - beforeEndPadding};
}

bool IsSWDilatedConvSupported(const qir::Layer& layer, compiler::TargetId::Kind target) {
  if (target == compiler::TargetId::ZUNA_1_0) return false;
  if (!layer.Is<qir::Conv2DLayer, qir::DepthwiseConv2DLayer>() || layer.HasDynamicWeight()) {
    return false;
  }
  const auto& convolution = *layer.As<qir::Conv2DBase>();
  return CanSplit({convolution, Dimensions::H}) && CanSplit({convolution, Dimensions::W});
}

}  // namespace quiren::zuna
