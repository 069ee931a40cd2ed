#include "proprietary/backends/zuna/v3/weight/DepthwiseShaper.h"

#include <algorithm>
#include <cstring>

#include "common/Arithmetic.h"

namespace quiren::zuna::V3_0 {

uint32_t DepthwiseShaper::GetTapsPerStep() const {
  return layout_.reads16BitData && GetWeightSize(layout_.type.type) == 1 ? 8 : 4;
}

// Returns how many rows of 256 bytes the filter takes in memory. The engine computes in steps, and
// a row has the weights for four steps. In each step, the engine computes 4 or 8 taps, which are
// positions in the filter's window. It computes them for 16 channels, or for 8 channels if the data
// has 16 bits.
uint32_t DepthwiseShaper::GetNumRows() const {
  const FilterExtents& filter = layout_.filter;
  const uint64_t taps = uint64_t{std::max(filter.width, layout_.stride.width)} *
                        std::max(filter.height, layout_.stride.height);
  const uint64_t steps =
      DivideCeil(filter.outputs, 16) * GetNumPasses() * DivideCeil(taps, GetTapsPerStep());
  return DivideCeil(steps, 4);
}

// Writes the weights of a depthwise filter in the order in which the convolution engine reads them.
// A step is what the engine computes at once: a few taps (positions in the window) of 16 channels,
// or of 8 channels if the data has 16 bits.
void DepthwiseShaper::Write(const void* weights, uint8_t* destination) const {
  const FilterExtents& filter = layout_.filter;
  const WeightBytes bytes(weights, layout_.type);
  const std::vector<Tap> taps = OrderTaps(filter, layout_.stride);
  const uint32_t weightSize = GetWeightSize(layout_.type.type), rowsPerLane = GetNumRows();
  const uint32_t channelsPerPass = 4 / GetNumPasses();  // of each lane

  // Writes the weights of four taps of a channel, or padding where the filter has none.
  const auto writeFourTaps = [&](uint32_t channel, size_t firstTap, uint8_t* target) {
    const uint16_t padding = GetPadding(layout_.type, channel, filter.outputs);
    for (size_t i = firstTap; i < firstTap + 4; ++i, target += weightSize) {
      const bool isThere = channel < filter.outputs && i < taps.size() &&
                           taps[i].x < filter.width && taps[i].y < filter.height;
      const size_t position = isThere ? size_t{taps[i].y} * filter.width + taps[i].x : 0;
      const uint8_t* weight = bytes.data() + (position * filter.outputs + channel) * weightSize;
      if (!isThere) weight = reinterpret_cast<const uint8_t*>(&padding);
      target[0] = weight[0];
      if (weightSize == 2) target[1] = weight[1];
    }
  };

  // Writes the weights of a step: one row of 16 bytes for each of four lanes. Step 0 writes the
  // first row of the lanes 0, 4, 8 and 12, and step 1 that of the lanes 1, 5, 9 and 13. After step
  // 3, all 16 lanes have their first row. Step 4 writes the second row of the lanes 0, 4, 8 and 12.
  const auto writeStep = [&](uint32_t step, uint32_t firstChannel, size_t firstTap) {
    for (uint32_t quarter = 0; quarter < 4; ++quarter) {
      const size_t lane = quarter * 4 + step % 4;
      uint8_t* target = destination + (lane * rowsPerLane + step / 4) * kLaneRow;
      const uint32_t channel = firstChannel + quarter * 4;
      for (size_t tap = firstTap; tap < firstTap + GetTapsPerStep(); tap += 4) {
        for (uint32_t i = 0; i < channelsPerPass; ++i, target += 4 * weightSize) {
          writeFourTaps(channel + i, tap, target);
        }
      }
    }
  };

  std::memset(destination, 0, GetSizeInBytes());

  // For 16 channels at a time, the engine goes through all taps, in one pass or in two.
  uint32_t step = 0;
  for (uint32_t firstChannel = 0; firstChannel < filter.outputs; firstChannel += 16) {
    for (uint32_t pass = 0; pass < GetNumPasses(); ++pass) {
      for (size_t firstTap = 0; firstTap < taps.size(); firstTap += GetTapsPerStep()) {
        writeStep(step++, firstChannel + pass * channelsPerPass, firstTap);
      }
    }
  }
}

}  // namespace quiren::zuna::V3_0
