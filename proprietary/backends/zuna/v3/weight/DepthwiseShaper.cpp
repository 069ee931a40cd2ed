#include "proprietary/backends/zuna/v3/weight/DepthwiseShaper.h"

#include <algorithm>
#include <cstring>

#include "common/Arithmetic.h"

namespace quiren::zuna::V3_0 {

uint32_t DepthwiseShaper::GetTapsPerStep() const {
  return layout_.reads16BitData && GetWeightSize(layout_.type.type) == 1 ? 8 : 4;
}

uint32_t DepthwiseShaper::GetNumRows() const {
  const FilterExtents& filter = layout_.filter;
  const uint64_t taps = uint64_t{std::max(filter.width, layout_.stride.width)} *
                        std::max(filter.height, layout_.stride.height);
  const uint64_t steps =
      DivideCeil(filter.outputs, 16) * GetNumPasses() * DivideCeil(taps, GetTapsPerStep());
  return DivideCeil(steps, 4);
}

void DepthwiseShaper::Write(const void* weights, uint8_t* destination) const {
  const FilterExtents& filter = layout_.filter;
  const WeightBytes bytes(weights, layout_.type);
  const std::vector<Tap> taps = OrderTaps(filter, layout_.stride);
  const uint32_t size = GetWeightSize(layout_.type.type), rows = GetNumRows();
  const uint32_t channelsPerPass = 4 / GetNumPasses();  // of each lane

  // Writes the weights of four taps of a channel, or padding where there are none.
  const auto writeTaps = [&](uint32_t channel, size_t firstTap, uint8_t* target) {
    const uint16_t padding = GetPadding(layout_.type, channel, filter.outputs);
    for (size_t i = firstTap; i < firstTap + 4; ++i, target += size) {
      const bool isThere = channel < filter.outputs && i < taps.size() &&
                           taps[i].x < filter.width && taps[i].y < filter.height;
      const size_t position = isThere ? size_t{taps[i].y} * filter.width + taps[i].x : 0;
      const uint8_t* weight = bytes.data() + (position * filter.outputs + channel) * size;
      if (!isThere) weight = reinterpret_cast<const uint8_t*>(&padding);
      target[0] = weight[0];
      if (size == 2) target[1] = weight[1];
    }
  };

  std::memset(destination, 0, GetSizeInBytes());
  uint32_t step = 0;
  for (uint32_t block = 0; block < filter.outputs; block += 16) {
    for (uint32_t pass = 0; pass < GetNumPasses(); ++pass) {
      for (size_t firstTap = 0; firstTap < taps.size(); firstTap += GetTapsPerStep(), ++step) {
        for (uint32_t quarter = 0; quarter < 4; ++quarter) {  // of the 16 channels
          const size_t lane = quarter * 4 + step % 4;
          uint8_t* target = destination + (lane * rows + step / 4) * kLaneRow;
          for (size_t tap = firstTap; tap < firstTap + GetTapsPerStep(); tap += 4) {
            for (uint32_t i = 0; i < channelsPerPass; ++i, target += 4 * size) {
              writeTaps(block + quarter * 4 + pass * channelsPerPass + i, tap, target);
            }
          }
        }
      }
    }
  }
}

}  // namespace quiren::zuna::V3_0
