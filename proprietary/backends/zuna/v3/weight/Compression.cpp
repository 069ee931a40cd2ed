#include "proprietary/backends/zuna/v3/weight/Compression.h"

#include <algorithm>
#include <cstring>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/weight/Weights.h"

namespace quiren::zuna::V3_0 {
namespace {

// Returns the item number `i` of `bytes`, which has 8 or 16 bits.
template <typename Item>
Item GetItem(llvm::ArrayRef<uint8_t> bytes, size_t i) {
  Item item;
  std::memcpy(&item, &bytes[i * sizeof(Item)], sizeof(Item));
  return item;
}

// Returns how often each value occurs in the bytes of a filter. An item is one or two bytes.
template <typename Item>
std::vector<uint32_t> CountValues(llvm::ArrayRef<uint8_t> bytes) {
  // A filter often has the same value several times in a row. With a single list of counts, this
  // would be slow: a count can't grow again before its last change is written. So items of 8 bits
  // use four lists in turn.
  constexpr uint32_t kLists = sizeof(Item) == 1 ? 4 : 1;
  constexpr uint32_t kValues = 1 << 8 * sizeof(Item);
  std::vector<uint32_t> counts(size_t{kValues} * kLists);
  const size_t items = bytes.size() / sizeof(Item);
  size_t i = 0;
  for (; i + kLists <= items; i += kLists) {
    for (uint32_t list = 0; list < kLists; ++list)
      ++counts[list * kValues + GetItem<Item>(bytes, i + list)];
  }
  for (; i < items; ++i) ++counts[GetItem<Item>(bytes, i)];

  // Add the other lists to the first one.
  for (uint32_t list = 1; list < kLists; ++list) {
    for (uint32_t value = 0; value < kValues; ++value)
      counts[value] += counts[list * kValues + value];
  }
  counts.resize(kValues);
  return counts;
}

// Returns the value that occurs most often in the bytes of a filter, which compression will leave
// out. If several values occur equally often, returns the one whose last item comes before those of
// the others.
template <typename Item>
FrequentItem FindMostFrequent(llvm::ArrayRef<uint8_t> bytes) {
  std::vector<uint32_t> counts = CountValues<Item>(bytes);
  const uint32_t highestCount = *std::max_element(counts.begin(), counts.end());
  if (highestCount == 0) return {};

  // Go backwards through the items, and drop each candidate when its last item appears, until only
  // one is left.
  auto candidates = std::count(counts.begin(), counts.end(), highestCount);
  for (size_t i = bytes.size() / sizeof(Item) - 1; candidates > 1; --i) {
    const Item value = GetItem<Item>(bytes, i);
    if (counts[value] != highestCount) continue;
    counts[value] = 0;
    --candidates;
  }
  const auto winner = std::find(counts.begin(), counts.end(), highestCount);
  return {static_cast<uint16_t>(winner - counts.begin()), highestCount};
}

// Writes a group of weights without the items that have the value `leftOut`. The result begins with
// a mask, which has a bit for each item: 1 if the item is kept. The kept items follow. Both parts
// are filled up to whole rows of 16 bytes. Returns the end of the result. The item behind it may be
// overwritten.
template <typename Item>
uint8_t* CompressGroup(const uint8_t* group, size_t size, Item leftOut, uint8_t* destination) {
  const size_t count = size / sizeof(Item);
  const size_t maskBytes = AlignTo(DivideCeil(count, 8), kLaneRow);
  uint8_t* mask = destination;
  uint8_t* const items = destination + maskBytes;
  std::memset(mask, 0, maskBytes);

  // Write the items that are kept, and the mask.
  uint8_t* end = items;
  for (size_t i = 0; i < count; i += 8) {  // each byte of the mask is for 8 items
    uint32_t bits = 0;
    for (uint32_t j = 0; j < 8; ++j) {
      Item item;
      std::memcpy(&item, group + (i + j) * sizeof(Item), sizeof(Item));
      // Write every item. If it is to be left out, `end` stays, so that the next one replaces it.
      std::memcpy(end, &item, sizeof(Item));
      const bool isKept = item != leftOut;
      bits |= uint32_t{isKept} << j;
      end += isKept * sizeof(Item);
    }
    *mask++ = bits;
  }

  const bool isEmpty = end == items;
  if (isEmpty && leftOut == 0) {  // the accelerator needs at least one item, so keep the first 0
    destination[0] = 1;
    std::memset(end, 0, sizeof(Item));
    end += sizeof(Item);
  }

  // Fill up the last row with zeros.
  const size_t restOfRow = AlignTo(end - items, kLaneRow) - (end - items);
  std::memset(end, 0, restOfRow);
  return end + restOfRow;
}

}  // namespace

FrequentItem FindMostFrequentItem(llvm::ArrayRef<uint8_t> bytes, uint32_t itemSize) {
  return itemSize == 1 ? FindMostFrequent<uint8_t>(bytes) : FindMostFrequent<uint16_t>(bytes);
}

// Returns a filter without the items that have the value `leftOut`. Each lane of the convolution
// engine reads its own part of the filter, tile by tile. So the part of each lane and tile is
// compressed by itself, and the engine can load it alone.
CompressedFilter CompressLanes(const LaneGroups& lanes, const FilterTiles& tiles, uint16_t leftOut,
                               uint32_t itemSize) {
  const size_t laneBytes = lanes.bytes.size() / kLanes;
  const size_t groups = laneBytes / lanes.groupBytes;

  // Find out how many tiles there are, and how many groups the first one and each other one has.
  const bool isCut = lanes.outputs > tiles.firstTileC && tiles.tileC != 0;
  const size_t numTiles = isCut ? 1 + DivideCeil(lanes.outputs - tiles.firstTileC, tiles.tileC) : 1;
  const size_t firstGroups = isCut ? DivideCeil(tiles.firstTileC, lanes.groupOutputs) : groups;
  const size_t otherGroups = isCut ? DivideCeil(tiles.tileC, lanes.groupOutputs) : 0;

  // Compress all groups. `packed` gets the results for all lanes and tiles, one behind the other,
  // and `starts` tells where each of them begins.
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

  // Copy them to the result, where each takes as much room as the largest one.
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
