#include "proprietary/backends/zuna/v3/conversion/PhaseFilters.h"

#include <cstring>

#include "common/Arithmetic.h"

namespace quiren::zuna::V3_0 {

qir::Shape GetPhaseFilterShape(const qir::Shape& filter, NNSize stride) {
  qir::Shape result = filter;
  result[0] *= stride.width * stride.height;
  result[1] = DivideCeil(filter[1], stride.height);
  result[2] = DivideCeil(filter[2], stride.width);
  return result;
}

// Returns the row of the whole filter that becomes row `index` of the filter for the phase
// `phase`. The filter has `extent` rows, of which each phase gets every `stride`-th one, from the
// last one to the first. With 3 rows and a stride of 2, for example, phase 0 gets row 1, and phase
// 1 gets the rows 2 and 0. Returns a negative number if the phase has no such row, because it gets
// fewer rows than others. The same applies to columns.
static int64_t GetRowOfWholeFilter(uint32_t extent, uint32_t stride, uint32_t phase,
                                   uint32_t index) {
  const int64_t distanceFromEnd = (int64_t{index} + 1) * stride - phase;
  return extent - distanceFromEnd;
}

// A transposed convolution computes several pixels for each pixel of its input, for example 2 x 2.
// Each position in this square is called a phase. Its pixels are the result of a plain convolution
// that only has some taps of the filter. Writes the filter for the phase (`row`, `column`) to
// `destination`, and returns the end of what was written. A filter has the axes outputs, height,
// width and inputs.
static uint8_t* WritePhase(const qir::Shape& filter, const uint8_t* weights, NNSize stride,
                           uint32_t row, uint32_t column, uint8_t* destination) {
  const qir::Shape result = GetPhaseFilterShape(filter, stride);
  const uint32_t outputs = filter[0], height = filter[1], width = filter[2], inputs = filter[3];
  const size_t elementBytes = GetDataTypeSize(filter.type), tapBytes = inputs * elementBytes;
  const auto zeroPoints = filter.quant.GetZeroPoints();

  for (uint32_t output = 0; output < outputs; ++output) {
    // The weight that stands for 0. As many of its lowest bytes are copied as a weight has.
    const int64_t zero = filter.IsQuantized() ? zeroPoints[output % zeroPoints.size()] : 0;
    for (uint32_t i = 0; i < result[1]; ++i) {
      for (uint32_t j = 0; j < result[2]; ++j) {
        // Tap (i, j) of the phase is tap (y, x) of the whole filter.
        const int64_t y = GetRowOfWholeFilter(height, stride.height, row, i);
        const int64_t x = GetRowOfWholeFilter(width, stride.width, column, j);
        const bool hasTap = y >= 0 && x >= 0;
        if (hasTap) {
          const uint8_t* tap = weights + ((output * height + y) * width + x) * tapBytes;
          std::memcpy(destination, tap, tapBytes);
        } else {  // fill its place with zeros
          for (uint32_t c = 0; c < inputs; ++c) {
            std::memcpy(destination + c * elementBytes, &zero, elementBytes);
          }
        }
        destination += tapBytes;
      }
    }
  }
  return destination;
}

void WritePhaseFilters(const qir::Shape& filter, const uint8_t* weights, NNSize stride,
                       uint8_t* destination) {
  for (uint32_t row = 0; row < stride.height; ++row) {
    for (uint32_t column = 0; column < stride.width; ++column) {
      destination = WritePhase(filter, weights, stride, row, column, destination);
    }
  }
}

}  // namespace quiren::zuna::V3_0
