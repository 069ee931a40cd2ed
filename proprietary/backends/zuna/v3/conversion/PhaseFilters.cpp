#include "proprietary/backends/zuna/v3/conversion/PhaseFilters.h"

#include <cstring>
#include <optional>
#include <vector>

#include "common/Arithmetic.h"

namespace quiren::zuna::V3_0 {

qir::Shape GetPhaseFilterShape(const qir::Shape& filter, NNSize stride) {
  qir::Shape result = filter;
  result[0] *= stride.width * stride.height;
  result[1] = DivideCeil(filter[1], stride.height);
  result[2] = DivideCeil(filter[2], stride.width);
  return result;
}

// With a stride of 2, for example, a transposed convolution computes 2 output rows for each input
// row. They are called phase 0 and phase 1. Each phase uses every second row of the filter: of 3
// filter rows, phase 0 uses row 1, and phase 1 uses the rows 2 and 0.
//
// Returns the filter rows that `phase` uses, from the last one to the first. The returned vector
// has the same length for all phases. In the example, it is {1, std::nullopt} for phase 0, where
// std::nullopt stands for a row of zeros. For columns, the function works in the same way.
static std::vector<std::optional<uint32_t>> GetRowsOfPhase(uint32_t extent, uint32_t stride,
                                                           uint32_t phase) {
  std::vector<std::optional<uint32_t>> rows(DivideCeil(extent, stride));
  for (size_t i = 0; i < rows.size(); ++i) {
    const uint64_t distanceFromEnd = (uint64_t{i} + 1) * stride - phase;
    if (distanceFromEnd <= extent) rows[i] = static_cast<uint32_t>(extent - distanceFromEnd);
  }
  return rows;
}

// Writes the weights of one pixel in a filter's window: a 0 for each input channel. In a quantized
// filter, the zero point of the output channel `output` stands for 0.
static void WriteZeros(const qir::Shape& filter, uint32_t output, uint8_t* destination) {
  const auto zeroPoints = filter.quant.GetZeroPoints();
  const int64_t zero = filter.IsQuantized() ? zeroPoints[output % zeroPoints.size()] : 0;
  const size_t elementBytes = GetDataTypeSize(filter.type);
  for (uint32_t input = 0; input < filter[3]; ++input) {
    std::memcpy(destination + input * elementBytes, &zero, elementBytes);
  }
}

// Pixels in the window of a filter, counted row by row. std::nullopt stands for an additional pixel
// whose weights are 0.
using WindowPixels = std::vector<std::optional<size_t>>;

// Returns which pixels of the filter's window the phase (`i`, `j`) uses.
static WindowPixels GetPixelsOfPhase(const qir::Shape& filter, NNSize stride, uint32_t i,
                                     uint32_t j) {
  WindowPixels pixels;
  for (const auto row : GetRowsOfPhase(filter[1], stride.height, i)) {
    for (const auto column : GetRowsOfPhase(filter[2], stride.width, j)) {
      pixels.emplace_back();
      if (row && column) pixels.back() = size_t{*row} * filter[2] + *column;
    }
  }
  return pixels;
}

// Writes a smaller filter, whose window only has the given `pixels` of the original window. A pixel
// that is std::nullopt gets zeros. Returns the end of what was written.
static uint8_t* WriteSmallerFilter(const qir::Shape& filter, const uint8_t* weights,
                                   const WindowPixels& pixels, uint8_t* destination) {
  const uint32_t outputs = filter[0], height = filter[1], width = filter[2], inputs = filter[3];
  // Each output channel has a window, whose pixels have a weight for each input channel.
  const size_t pixelBytes = inputs * GetDataTypeSize(filter.type);
  const size_t windowBytes = size_t{height} * width * pixelBytes;
  for (uint32_t output = 0; output < outputs; ++output) {
    const uint8_t* const window = weights + output * windowBytes;
    for (const std::optional<size_t> pixel : pixels) {
      if (pixel) {
        std::memcpy(destination, window + *pixel * pixelBytes, pixelBytes);
      } else {
        // In a quantized filter, the number that stands for 0 can differ between outputs.
        WriteZeros(filter, output, destination);
      }
      destination += pixelBytes;
    }
  }
  return destination;
}

// For each input pixel, a transposed convolution computes a block of stride.height x stride.width
// pixels. The positions in this block are called phases. Each phase uses a different part of the
// filter's window, so this function writes a smaller filter for each phase.
void WritePhaseFilters(const qir::Shape& filter, const uint8_t* weights, NNSize stride,
                       uint8_t* destination) {
  for (uint32_t i = 0; i < stride.height; ++i) {
    for (uint32_t j = 0; j < stride.width; ++j) {
      const WindowPixels pixels = GetPixelsOfPhase(filter, stride, i, j);
      destination = WriteSmallerFilter(filter, weights, pixels, destination);
    }
  }
}

}  // namespace quiren::zuna::V3_0
