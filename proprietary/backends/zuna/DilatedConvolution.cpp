#include "proprietary/backends/zuna/DilatedConvolution.h"

#include <algorithm>

#include "common/Arithmetic.h"

namespace quiren::zuna {
namespace {

using qir::Dimensions;

bool EachPhaseReadsPixels(const ConvolutionAxis& axis) {
  for (uint32_t i = 0; i < axis.GetPhaseCount(); ++i) {
    if (axis.GetPhase(i).pixels == 0) return false;
  }
  return true;
}

// Returns whether several plain convolutions can replace a dilated one, as far as one axis (height
// or width) is concerned. Each of them computes a phase: the outputs whose windows begin a multiple
// of the dilation apart. Together, such windows only read every `dilation`-th pixel.
bool CanSplit(const ConvolutionAxis& axis) {
  // Windows begin `stride` pixels apart. If the dilation is a multiple of that, every
  // (dilation / stride)-th window belongs to the same phase.
  const bool hasPhases =
      axis.stride != 0 && axis.stride < axis.dilation && axis.dilation % axis.stride == 0;
  if (!hasPhases) return false;

  // No window may fit into the padding, where it would read no pixel.
  const uint64_t windowExtent = uint64_t{axis.kernel - 1} * axis.dilation + 1;
  if (axis.before >= windowExtent || axis.after >= windowExtent) return false;

  // Each phase reads every `dilation`-th pixel, and must find at least one in the input. That is
  // certain if the input has `dilation` pixels or more.
  const bool isLargeInput = axis.input >= axis.dilation;
  if (isLargeInput) return true;

  // In a smaller input, a phase can step over all pixels, and only read padding. With a stride of 1
  // and padding on both sides, such inputs aren't accepted at all. Otherwise, look at each phase.
  const bool hasPaddingOnBothSides = axis.before != 0 && axis.after != 0;
  if (axis.stride == 1 && hasPaddingOnBothSides) return false;
  return EachPhaseReadsPixels(axis);
}

}  // namespace

// Gets the extents, the stride, the dilation and the padding of a convolution along one axis.
// `axis` is Dimensions::H or Dimensions::W.
ConvolutionAxis::ConvolutionAxis(const qir::Conv2DBase& layer, Dimensions::Index axis)
    : input(layer.GetInput(0)->shape[axis]),
      output(layer.GetOutput()->shape[axis]),
      kernel(layer.GetInput(1)->shape[axis]) {
  const NNPadding& padding = layer.padding;
  if (axis == Dimensions::H) {
    stride = layer.stride.height;
    dilation = layer.dilationRate.height;
    before = padding.top;
    after = padding.bottom;
  } else {
    stride = layer.stride.width;
    dilation = layer.dilationRate.width;
    before = padding.left;
    after = padding.right;
  }
}

uint32_t ConvolutionAxis::GetPhaseCount() const {
  return std::min(output, DivOrZero(dilation, stride));
}

// Returns the plain convolution that computes phase number `index` of a dilated one. The phase has
// the outputs index, index + GetPhaseCount(), and so on. From one of them to the next, the window
// moves by GetPhaseCount() * stride = dilation pixels, and the pixels that it reads lie as far
// apart. So the whole phase only reads every `dilation`-th pixel.
ConvolutionAxis::Phase ConvolutionAxis::GetPhase(uint32_t index) const {
  const uint32_t outputs = (output - index - 1) / GetPhaseCount() + 1;

  // The phase reads these positions of the padded input: start, start + dilation, and so on. The
  // first window reads `kernel` of them, and each further window one more.
  const uint64_t start = uint64_t{index} * stride;
  const uint32_t positions = kernel + outputs - 1;
  // Returns how many of the positions lie before `end`.
  const auto countPositionsBefore = [&](uint64_t end) {
    const uint64_t count = end > start ? (end - start - 1) / dilation + 1 : 0;
    return static_cast<uint32_t>(std::min<uint64_t>(positions, count));
  };

  // The first positions lie in the front padding, the next ones are pixels, and the rest lies in
  // the padding at the end.
  const uint64_t endOfInput = uint64_t{before} + input;
  const uint32_t inFrontPadding = countPositionsBefore(before);
  const uint32_t pixels = countPositionsBefore(endOfInput) - inFrontPadding;

  // Positions count from the beginning of the front padding, but `firstPixel` from that of the
  // input.
  const uint64_t firstPixelPosition = start + uint64_t{inFrontPadding} * dilation;
  return {.outputs = outputs,
          .firstPixel = static_cast<uint32_t>(firstPixelPosition - before),
          .pixels = pixels,
          .before = inFrontPadding,
          .after = positions - inFrontPadding - pixels};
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
