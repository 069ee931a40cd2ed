#include "proprietary/backends/zuna/legalization/Constants.h"

#include <cstring>

namespace quiren::zuna {

using qir::Dimensions;

ElementWalk WalkAll(const Dimensions& dims) {
  const ptrdiff_t pixel = dims[Dimensions::C], row = dims[Dimensions::W] * pixel,
                  image = dims[Dimensions::H] * row;
  return {0, {image, row, pixel, 1}};
}

// Copies `count` elements of `size` bytes each, which lie `step` elements apart. With a step of 0,
// copies the same element again and again. Returns the end of the copies.
static char* CopyElements(const void* from, ptrdiff_t step, uint32_t count, size_t size, char* to) {
  const auto* bytes = static_cast<const char*>(from);
  if (step == 1) return std::copy_n(bytes, count * size, to);
  for (uint32_t i = 0; i < count; ++i) {
    to = std::copy_n(bytes + i * step * ptrdiff_t(size), size, to);
  }
  return to;
}

// Returns whether a position of the filter `result` lies in the rows and columns at its edges that
// are filled with zeros.
static bool IsInBorder(uint32_t row, uint32_t column, const qir::Shape& result,
                       const NNPadding& border) {
  const uint32_t height = result[Dimensions::H], width = result[Dimensions::W];
  const bool isAboveOrBelow = row < border.top || row + border.bottom >= height;
  const bool isLeftOrRight = column < border.left || column + border.right >= width;
  return isAboveOrBelow || isLeftOrRight;
}

// Returns a filter of type `result` with some elements of `source`. `walk` says which ones, and in
// which order: for example every second row and column, or all of them backwards. `border` says how
// many rows and columns at each edge of the result are filled with zeros instead.
qir::Constant* CopyFilter(qir::Context& context, const qir::Shape& result,
                          const qir::Constant& source, const ElementWalk& walk,
                          const NNPadding& border) {
  const uint32_t height = result[Dimensions::H], width = result[Dimensions::W],
                 channels = result[Dimensions::C];
  const size_t size = GetDataTypeSize(result.type);
  const auto zeroPoints = result.quant.GetZeroPoints();
  auto* const data = static_cast<char*>(context.Allocate(result.GetByteSize()));
  char* to = data;

  // In the filter of a plain convolution, the four axes are outputs, rows, columns and channels.
  for (uint32_t n = 0; n < result[Dimensions::N]; ++n) {
    // How a 0 is stored. Only the lowest `size` bytes are copied.
    const int64_t zero = result.IsQuantized() ? zeroPoints[zeroPoints.size() == 1 ? 0 : n] : 0;
    for (uint32_t y = 0; y < height; ++y) {
      for (uint32_t x = 0; x < width; ++x) {
        if (IsInBorder(y, x, result, border)) {
          to = CopyElements(&zero, /*step=*/0, channels, size, to);
          continue;
        }
        // Find the pixel in `source`, and copy its channels.
        const uint32_t row = y - border.top, column = x - border.left;
        const ptrdiff_t index =
            walk.first + n * walk.steps[0] + row * walk.steps[1] + column * walk.steps[2];
        const auto* pixel = static_cast<const char*>(source.data) + index * ptrdiff_t(size);
        to = CopyElements(pixel, walk.steps[3], channels, size, to);
      }
    }
  }
  return context.CreateConstant(result, data);
}

// Returns the scales and zero points for `length` elements. The elements that have none yet get the
// last ones of `quant`.
static qir::QuantInfo WidenQuantisation(qir::Context& context, const qir::QuantInfo& quant,
                                        uint32_t length) {
  std::vector<float> scales = quant.GetScales().vec();
  std::vector<int32_t> zeroPoints = quant.GetZeroPoints().vec();
  scales.resize(length, scales.back());
  zeroPoints.resize(length, zeroPoints.back());
  return {context.CopyArray<float>(scales), context.CopyArray<int32_t>(zeroPoints)};
}

// Returns how a constant stores the number 0 in the weights of output number `output`. There is one
// zero point for all outputs, or one for each.
static int32_t GetStoredZero(const qir::Shape& type, size_t output, uint32_t outputs) {
  if (!IsAsymmetric(type.type)) return 0;
  const auto zeroPoints = type.quant.GetZeroPoints();
  const size_t last = zeroPoints.size() - 1;
  // The zero points of a single output can belong to its elements. New ones are like the last.
  if (outputs == 1) return zeroPoints[last];
  return zeroPoints[std::min(output, last)];
}

// Returns the constant with longer rows: `length` elements along its last axis, of which the new
// ones are zeros. That gives a filter further input channels, which don't change its results.
// Returns nullptr if the constant has no data.
qir::Constant* WidenRows(qir::Context& context, const qir::Constant& source, uint32_t length) {
  if (!source.data) return nullptr;
  qir::Shape shape = source.shape;
  const uint32_t oldLength = shape.Back(), rows = shape.GetNumElements() / oldLength;
  const size_t size = GetDataTypeSize(shape.type);
  shape[shape.GetRank() - 1] = length;

  // Usually there is one scale for all outputs, or one for each: the first axis has the outputs.
  // With a single output, there can also be a scale for each element. Then the new ones need some,
  // too.
  const uint32_t outputs = shape.GetRank() > 1 ? shape[0] : 1;
  const bool hasScalePerElement =
      outputs == 1 && oldLength > 1 && source.shape.quant.GetScales().size() == oldLength;
  if (hasScalePerElement) shape.quant = WidenQuantisation(context, source.shape.quant, length);

  // Copy row by row, and append the stored value that stands for 0.
  auto bytes = context.AllocateArray<char>(size_t{rows} * length * size);
  const auto* from = static_cast<const char*>(source.data);
  char* to = bytes.data();
  for (uint32_t row = 0; row < rows; ++row, from += oldLength * size) {
    to = std::copy_n(from, oldLength * size, to);
    const uint32_t rowsPerOutput = rows / outputs;
    const int32_t zero = GetStoredZero(source.shape, row / rowsPerOutput, outputs);
    for (uint32_t i = oldLength; i < length; ++i, to += size) std::memcpy(to, &zero, size);
  }
  return context.CreateConstant(shape, bytes.data());
}

// Returns the constant with the extents of `result`. It is repeated along each axis where it has a
// single element. Returns nullptr if `result` has a dynamic extent, or more than four axes.
qir::Constant* ExpandConstant(qir::Context& context, const qir::Shape& result,
                              const qir::Constant& source) {
  if (result.IsDynamic() || result.GetRank() > 4) return nullptr;

  // The walk says how far apart neighbours lie in the source along each of four axes, the last of
  // which are those of the source. Where the source has a single element, the step stays 0, so the
  // walk reads that element again and again.
  ElementWalk walk;
  ptrdiff_t step = 1;
  for (size_t fromEnd = 1; fromEnd <= source.shape.size(); ++fromEnd) {
    const uint32_t extent = source.shape[source.shape.size() - fromEnd];
    if (extent != 1) walk.steps[4 - fromEnd] = step;
    step *= extent;
  }
  const qir::Constant* copy = CopyFilter(context, NormalizeTypeTo4D(result), source, walk);
  return context.CreateConstant(result, copy->data);
}

}  // namespace quiren::zuna
