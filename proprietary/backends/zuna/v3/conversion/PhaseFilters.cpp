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

void WritePhaseFilters(const qir::Shape& filter, const uint8_t* weights, NNSize stride,
                       uint8_t* destination) {
  const qir::Shape result = GetPhaseFilterShape(filter, stride);
  const uint32_t outputs = filter[0], height = filter[1], width = filter[2], inputs = filter[3];
  const size_t elementBytes = GetDataTypeSize(filter.type), tapBytes = inputs * elementBytes;
  const auto zeroPoints = filter.quant.GetZeroPoints();

  for (uint32_t row = 0; row < stride.height; ++row) {
    for (uint32_t column = 0; column < stride.width; ++column) {
      for (uint32_t output = 0; output < outputs; ++output) {
        // The stored weight that stands for the number 0. Its lowest bytes are right for all types.
        const int64_t zero = filter.IsQuantized() ? zeroPoints[output % zeroPoints.size()] : 0;
        for (uint32_t i = 0; i < result[1]; ++i) {
          for (uint32_t j = 0; j < result[2]; ++j, destination += tapBytes) {
            // A phase has every `stride`th tap, in reverse order.
            const int64_t y = int64_t{height} + row - uint64_t{i + 1} * stride.height;
            const int64_t x = int64_t{width} + column - uint64_t{j + 1} * stride.width;
            if (y >= 0 && x >= 0) {
              const uint8_t* tap = weights + ((output * height + y) * width + x) * tapBytes;
              std::memcpy(destination, tap, tapBytes);
              continue;
            }
            // Phases that have fewer taps are filled up with zeros.
            for (uint32_t c = 0; c < inputs; ++c) {
              std::memcpy(destination + c * elementBytes, &zero, elementBytes);
            }
          }
        }
      }
    }
  }
}

}  // namespace quiren::zuna::V3_0
