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

// Windows begin `stride` pixels apart. Returns whether some of them begin exactly `dilation` pixels
// apart, so that a plain convolution can compute their outputs.
bool HasPhases(const ConvolutionAxis& axis) {
  return axis.stride != 0 && axis.stride < axis.dilation && axis.dilation % axis.stride == 0;
}

// Returns whether a window can lie in the padding, where it would read no pixel.
bool FitsIntoPadding(const ConvolutionAxis& axis) {
  const uint64_t windowExtent = uint64_t{axis.kernel - 1} * axis.dilation + 1;
  return axis.before >= windowExtent || axis.after >= windowExtent;
}

// Returns whether plain convolutions can replace a dilated one along this axis (height or width).
// Each of them computes the outputs whose windows lie a multiple of `dilation` apart, and must read
// at least one pixel of the input.
bool CanSplit(const ConvolutionAxis& axis) {
  if (!HasPhases(axis) || FitsIntoPadding(axis)) return false;
  const bool hasPixelsForAllPhases = axis.input >= axis.dilation;
  if (hasPixelsForAllPhases) return true;

  // An input that is smaller than the dilation isn't split if the stride is 1 and there is padding
  // on both sides, even if all phases read pixels.
  const bool hasPaddingOnBothSides = axis.before != 0 && axis.after != 0;
  if (axis.stride == 1 && hasPaddingOnBothSides) return false;
  return EachPhaseReadsPixels(axis);
}

// Evenly spaced rows or columns of a padded feature map: start, start + step, and so on.
struct Positions {
  uint64_t start;
  uint32_t step, count;

  uint64_t Get(uint32_t i) const { return start + uint64_t{i} * step; }
  // Returns how many of the positions lie before `end`.
  uint32_t CountBefore(uint64_t end) const {
    const uint64_t before = end > start ? (end - start - 1) / step + 1 : 0;
    return std::min<uint64_t>(before, count);
  }
};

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

// Returns the plain convolution that computes output number `index` of a dilated one, and every
// GetPhaseCount()-th output after it. It reads only every `dilation`-th row (or column). The
// dilation must be a multiple of the stride.
ConvolutionAxis::Phase ConvolutionAxis::GetPhase(uint32_t index) const {
  const uint32_t outputs = DivideCeil(output - index, GetPhaseCount());

  // The rows that the plain convolution reads, including padding. Each of its outputs reads
  // `kernel` rows, and shares all but one of them with the next output.
  const Positions rows{
      .start = uint64_t{index} * stride, .step = dilation, .count = kernel + outputs - 1};

  // The input lies between two strips of padding. Count the rows in each of the three parts.
  const uint64_t inputBegin = before, inputEnd = inputBegin + input;
  const uint32_t rowsBeforeInput = rows.CountBefore(inputBegin);
  const uint32_t rowsInInput = rows.CountBefore(inputEnd) - rowsBeforeInput;
  const uint32_t rowsAfterInput = rows.count - rowsBeforeInput - rowsInInput;
  const uint64_t firstInputRow = rows.Get(rowsBeforeInput) - inputBegin;
  return {.outputs = outputs,
          .firstPixel = static_cast<uint32_t>(firstInputRow),
          .pixels = rowsInInput,
          .before = rowsBeforeInput,
          .after = rowsAfterInput};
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
