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

// Returns whether the dilation is a multiple of the stride, and larger. The outputs then fall into
// groups, the phases, each of which a plain convolution can compute. Take a kernel of 3, dilation 4
// and stride 2: output 0 reads the pixels 0 4 8, output 2 reads 4 8 12, and output 4 reads 8 12 16.
// So a plain convolution over every fourth pixel computes these outputs, and they are one phase.
bool HasPhases(const ConvolutionAxis& axis) {
  return axis.stride != 0 && axis.stride < axis.dilation && axis.dilation % axis.stride == 0;
}

// Returns whether a whole window fits into the padding on one side, where it would read no pixel.
bool FitsIntoPadding(const ConvolutionAxis& axis) {
  const uint64_t windowExtent = uint64_t{axis.kernel - 1} * axis.dilation + 1;
  return axis.before >= windowExtent || axis.after >= windowExtent;
}

// Returns whether plain convolutions can replace a dilated one along this axis (height or width).
// With dilation 2 and stride 1, for example, one plain convolution computes the even outputs, and
// another one the odd outputs. Each must read at least one pixel of the input.
bool CanSplit(const ConvolutionAxis& axis) {
  if (!HasPhases(axis) || FitsIntoPadding(axis)) return false;
  const bool hasPixelsForAllPhases = axis.input >= axis.dilation;
  if (hasPixelsForAllPhases) return true;

  // The input is smaller than the dilation. With stride 1 and padding on both sides, such a
  // convolution is never split. Otherwise, it can be split if each phase reads at least one pixel.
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
  // Returns how many of the positions lie at `begin` or behind it.
  uint32_t CountFrom(uint64_t begin) const { return count - CountBefore(begin); }
};

// Returns the rows (or columns) of the padded input that the plain convolution of one phase reads.
// The phase has `outputs` outputs, and output number `index` is the first. With a kernel of 3,
// dilation 2 and stride 1, for example, phase 0 has the outputs 0, 2, 4 and so on. The first three
// read the rows 0 2 4, 2 4 6 and 4 6 8, which are five rows together: 0 2 4 6 8.
Positions GetRowsOfPhase(const ConvolutionAxis& axis, uint32_t index, uint32_t outputs) {
  return {.start = uint64_t{index} * axis.stride,
          .step = axis.dilation,
          .count = axis.kernel + (outputs - 1)};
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

// Returns the plain convolution that computes one phase: output number `index` of the dilated
// convolution, and every GetPhaseCount()-th output after it. With a dilation of 4 and a stride of
// 2, for example, phase 0 has the outputs 0, 2, 4 and so on. The dilation must be a multiple of the
// stride.
ConvolutionAxis::Phase ConvolutionAxis::GetPhase(uint32_t index) const {
  const uint32_t outputs = DivideCeil(output - index, GetPhaseCount());

  // These outputs read evenly spaced rows of the padded input, and some of them can lie in the
  // padding. If the input has 5 rows, for example, and one row of padding on each side, the rows
  // 0 2 4 6 are a row of padding, two rows of the input, and another row of padding.
  const Positions rows = GetRowsOfPhase(*this, index, outputs);
  const uint64_t inputBegin = before, inputEnd = inputBegin + input;
  const uint32_t paddingBefore = rows.CountBefore(inputBegin);
  const uint32_t paddingAfter = rows.CountFrom(inputEnd);
  const uint32_t inputRows = rows.count - paddingBefore - paddingAfter;

  // Skip the rows that lie in the padding before the input. `rows` counts from the beginning of
  // this padding, so subtract `inputBegin` to count from the first row of the input.
  const uint64_t firstInputRow = rows.Get(paddingBefore) - inputBegin;
  return {.outputs = outputs,
          .firstPixel = static_cast<uint32_t>(firstInputRow),
          .pixels = inputRows,
          .before = paddingBefore,
          .after = paddingAfter};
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
