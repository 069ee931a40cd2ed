#include "proprietary/backends/zuna/v3/weight/Compression.h"

#include <algorithm>
#include <cstring>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/weight/Weights.h"

namespace quiren::zuna::V3_0 {
namespace {

template <typename Item>
FrequentItem FindMostFrequent(llvm::ArrayRef<uint8_t> bytes) {
  const size_t count = bytes.size() / sizeof(Item);
  const auto get = [&](size_t i) {
    Item item;
    std::memcpy(&item, &bytes[i * sizeof(Item)], sizeof(Item));
    return item;
  };
  // A filter often has the same value several times in a row. Counting these in one histogram would
  // be slow, since each count has to wait for the one before. So 8-bit items have four histograms.
  constexpr uint32_t kHistograms = sizeof(Item) == 1 ? 4 : 1;
  constexpr uint32_t kValues = 1 << 8 * sizeof(Item);
  std::vector<uint32_t> counts(size_t{kValues} * kHistograms);
  size_t i = 0;
  for (; i + kHistograms <= count; i += kHistograms) {
    for (uint32_t histogram = 0; histogram < kHistograms; ++histogram)
      ++counts[histogram * kValues + get(i + histogram)];
  }
  for (; i < count; ++i) ++counts[get(i)];
  for (uint32_t histogram = 1; histogram < kHistograms; ++histogram) {
    for (uint32_t value = 0; value < kValues; ++value)
      counts[value] += counts[histogram * kValues + value];
  }

  counts.resize(kValues);
  const uint32_t highestCount = *std::max_element(counts.begin(), counts.end());
  if (highestCount == 0) return {};
  // If several values are equally frequent, the one whose last item comes first has reached this
  // number first. Drops the others, from the end on.
  auto rivals = std::count(counts.begin(), counts.end(), highestCount);
  for (i = count - 1; rivals > 1; --i) {
    if (counts[get(i)] != highestCount) continue;
    counts[get(i)] = 0;
    --rivals;
  }
  const auto winner = std::find(counts.begin(), counts.end(), highestCount);
  return {static_cast<uint16_t>(winner - counts.begin()), highestCount};
}

// Writes a group without the items that are `leftOut`: first a bit for each item, which is set if
// the item is kept, and then the kept items. Both are filled up to whole rows. Returns the end. One
// item behind it may be overwritten.
template <typename Item>
uint8_t* CompressGroup(const uint8_t* group, size_t size, Item leftOut, uint8_t* destination) {
  const size_t count = size / sizeof(Item);
  const size_t maskBytes = AlignTo(DivideCeil(count, 8), kLaneRow);
  uint8_t* mask = destination;
  uint8_t* const items = destination + maskBytes;
  std::memset(mask, 0, maskBytes);
  uint8_t* end = items;
  for (size_t i = 0; i < count; i += 8) {  // a group has whole rows, hence whole bytes of bits
    uint32_t bits = 0;
    for (uint32_t j = 0; j < 8; ++j) {
      Item item;
      std::memcpy(&item, group + (i + j) * sizeof(Item), sizeof(Item));
      std::memcpy(end, &item, sizeof(Item));
      const bool isKept = item != leftOut;
      bits |= uint32_t{isKept} << j;
      end += isKept * sizeof(Item);
    }
    *mask++ = bits;
  }
  if (end == items && leftOut == 0) {  // the accelerator wants one item to be there
    destination[0] = 1;
    std::memset(end, 0, sizeof(Item));
    end += sizeof(Item);
  }
  const size_t gap = AlignTo(end - items, kLaneRow) - (end - items);
  std::memset(end, 0, gap);
  return end + gap;
}

}  // namespace

FrequentItem FindMostFrequentItem(llvm::ArrayRef<uint8_t> bytes, uint32_t itemSize) {
  return itemSize == 1 ? FindMostFrequent<uint8_t>(bytes) : FindMostFrequent<uint16_t>(bytes);
}

CompressedFilter CompressLanes(const LaneGroups& lanes, const FilterTiles& tiles, uint16_t leftOut,
                               uint32_t itemSize) {
  const size_t laneBytes = lanes.bytes.size() / kLanes;
  const size_t groups = laneBytes / lanes.groupBytes;
  const bool isCut = lanes.outputs > tiles.firstTileC && tiles.tileC != 0;
  const size_t numTiles = isCut ? 1 + DivideCeil(lanes.outputs - tiles.firstTileC, tiles.tileC) : 1;
  const size_t firstGroups = isCut ? DivideCeil(tiles.firstTileC, lanes.groupOutputs) : groups;
  const size_t otherGroups = isCut ? DivideCeil(tiles.tileC, lanes.groupOutputs) : 0;

  // Compresses all groups. `packed` has the regions of all lanes and tiles, one behind the other.
  constexpr size_t kSpareBytes = 16;  // that CompressGroup may overwrite
  const size_t maxGroupBytes = lanes.groupBytes + AlignTo(lanes.groupBytes / 8 + 1, kLaneRow);
  const auto packed =
      std::make_unique_for_overwrite<uint8_t[]>(maxGroupBytes * groups * kLanes + kSpareBytes);
  std::vector<const uint8_t*> starts;
  starts.reserve(kLanes * numTiles + 1);
  uint8_t* end = packed.get();
  size_t largest = 0;
  for (uint32_t lane = 0; lane < kLanes; ++lane) {
    size_t group = 0;
    for (size_t tile = 0; tile < numTiles; ++tile) {
      starts.push_back(end);
      const size_t last = std::min(groups, group + (tile == 0 ? firstGroups : otherGroups));
      for (; group < last; ++group) {
        const uint8_t* source = &lanes.bytes[lane * laneBytes + group * lanes.groupBytes];
        end = itemSize == 1 ? CompressGroup<uint8_t>(source, lanes.groupBytes, leftOut, end)
                            : CompressGroup<uint16_t>(source, lanes.groupBytes, leftOut, end);
      }
      largest = std::max<size_t>(largest, end - starts.back());
    }
  }
  starts.push_back(end);

  // All regions get the size of the largest one.
  CompressedFilter result;
  result.leftOut = leftOut;
  result.tileRows = largest / kLaneRow;
  result.totalRows = result.tileRows * numTiles;
  result.bytes.resize(kLanes * numTiles * largest);
  uint8_t* region = result.bytes.data();
  for (size_t i = 0; i + 1 < starts.size(); ++i, region += largest) {
    FillItems(std::copy(starts[i], starts[i + 1], region), region + largest, leftOut, itemSize);
  }
  return result;
}

}  // namespace quiren::zuna::V3_0
