#include "proprietary/backends/zuna/v3/weight/Compression.h"

#include <algorithm>
#include <cstring>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/weight/Weights.h"

namespace quiren::zuna::V3_0 {
namespace {

// Returns item number `i` of `bytes`. An item has 8 or 16 bits.
template <typename Item>
Item GetItem(llvm::ArrayRef<uint8_t> bytes, size_t i) {
  Item item;
  std::memcpy(&item, &bytes[i * sizeof(Item)], sizeof(Item));
  return item;
}

// Returns how often each value occurs in the bytes of a filter. A value has the type `Item`, which
// is uint8_t or uint16_t.
template <typename Item>
std::vector<uint32_t> CountValues(llvm::ArrayRef<uint8_t> bytes) {
  // Count 8-bit values in four lists in turn. It would be slow if equal values that follow each
  // other had to change the same count. For 16-bit values, there is only one list, a large one.
  constexpr size_t kLists = sizeof(Item) == 1 ? 4 : 1;
  constexpr size_t kValues = 1 << 8 * sizeof(Item);
  std::vector<uint32_t> counts(kLists * kValues);
  const size_t items = bytes.size() / sizeof(Item);
  for (size_t i = 0; i < items; ++i) {
    uint32_t* const list = &counts[i % kLists * kValues];
    ++list[GetItem<Item>(bytes, i)];
  }

  // Add the other lists to the first one.
  for (size_t i = kValues; i < counts.size(); ++i) counts[i % kValues] += counts[i];
  counts.resize(kValues);
  return counts;
}

// Keeps only one of the values that occur `highestCount` times: the one whose last occurrence is
// nearest to the beginning. Sets the counts of the others to 0.
template <typename Item>
void BreakTie(llvm::ArrayRef<uint8_t> bytes, uint32_t highestCount, std::vector<uint32_t>& counts) {
  // Go backwards through the items. Drop each of these values when it appears, until only one is
  // left.
  auto candidates = std::count(counts.begin(), counts.end(), highestCount);
  for (size_t i = bytes.size() / sizeof(Item) - 1; candidates > 1; --i) {
    const Item value = GetItem<Item>(bytes, i);
    if (counts[value] != highestCount) continue;
    counts[value] = 0;
    --candidates;
  }
}

// Returns the value that occurs most often in the bytes of a filter, which compression will leave
// out. If several values occur equally often, returns the one whose last occurrence is nearest to
// the beginning. The choice changes the compressed bytes, but not what they stand for.
template <typename Item>
FrequentItem FindMostFrequent(llvm::ArrayRef<uint8_t> bytes) {
  std::vector<uint32_t> counts = CountValues<Item>(bytes);
  const uint32_t highestCount = *std::max_element(counts.begin(), counts.end());
  if (highestCount == 0) return {};  // there are no items
  BreakTie<Item>(bytes, highestCount, counts);
  const auto winner = std::find(counts.begin(), counts.end(), highestCount);
  return {static_cast<uint16_t>(winner - counts.begin()), highestCount};
}

// Copies those of 8 items that differ from `leftOut`, and moves `destination` to the end of the
// copies. Returns a mask with a bit for each item: 1 if it was copied.
template <typename Item>
uint8_t CopyKeptItems(const uint8_t* items, Item leftOut, uint8_t*& destination) {
  uint32_t mask = 0;
  for (uint32_t i = 0; i < 8; ++i) {
    Item item;
    std::memcpy(&item, items + i * sizeof(Item), sizeof(Item));
    // Copy every item, but let the next one replace it if it is to be left out.
    std::memcpy(destination, &item, sizeof(Item));
    const bool isKept = item != leftOut;
    mask |= uint32_t{isKept} << i;
    destination += isKept * sizeof(Item);
  }
  return mask;
}

// Fills up the last row of 16 bytes with zeros, and returns its end.
uint8_t* FillLastRow(uint8_t* begin, uint8_t* end) {
  uint8_t* const endOfRow = begin + AlignTo(end - begin, kLaneRow);
  std::memset(end, 0, endOfRow - end);
  return endOfRow;
}

// Keeps the first item of a group of zeros, which have all been left out. Returns the end of the
// kept items.
template <typename Item>
uint8_t* KeepFirstZero(uint8_t* mask, uint8_t* items) {
  mask[0] = 1;
  std::memset(items, 0, sizeof(Item));
  return items + sizeof(Item);
}

// Writes a group of weights without the items that have the value `leftOut`: first a mask with a
// bit for each item, which is 1 if the item is kept, and then the kept items. Both take whole rows
// of 16 bytes, as the group does. Returns the end of the result.
template <typename Item>
uint8_t* CompressGroup(const uint8_t* group, size_t size, uint16_t leftOut, uint8_t* destination) {
  const size_t count = size / sizeof(Item);
  uint8_t* const mask = destination;
  uint8_t* const items = mask + AlignTo(DivideCeil(count, 8), kLaneRow);
  std::memset(mask, 0, items - mask);
  uint8_t* end = items;
  for (size_t i = 0; i < count; i += 8) {
    mask[i / 8] = CopyKeptItems<Item>(group + i * sizeof(Item), leftOut, end);
  }

  // It is a rule of the compressed format that a group keeps at least one item if zeros are left
  // out. If another value is left out, a group can be empty.
  const bool isEmpty = end == items;
  if (isEmpty && leftOut == 0) end = KeepFirstZero<Item>(mask, items);
  return FillLastRow(items, end);
}

}  // namespace

FrequentItem FindMostFrequentItem(llvm::ArrayRef<uint8_t> bytes, uint32_t itemSize) {
  return itemSize == 1 ? FindMostFrequent<uint8_t>(bytes) : FindMostFrequent<uint16_t>(bytes);
}

// Returns how many groups of outputs each tile has. The last tile can have fewer than that.
static std::vector<size_t> CountGroupsOfTiles(const LaneGroups& lanes, const FilterTiles& tiles) {
  const size_t groups = lanes.bytes.size() / kLanes / lanes.groupBytes;
  const bool isCut = lanes.outputs > tiles.firstTileC && tiles.tileC != 0;
  if (!isCut) return std::vector<size_t>(1, groups);
  const size_t otherTiles = DivideCeil(lanes.outputs - tiles.firstTileC, tiles.tileC);
  std::vector<size_t> counts(1 + otherTiles, DivideCeil(tiles.tileC, lanes.groupOutputs));
  counts[0] = DivideCeil(tiles.firstTileC, lanes.groupOutputs);
  return counts;
}

// Compresses the groups that one lane reads for one tile, and returns the end of the result.
static uint8_t* CompressGroups(llvm::ArrayRef<uint8_t> groups, size_t groupBytes, uint16_t leftOut,
                               uint32_t itemSize, uint8_t* destination) {
  const auto compress = itemSize == 1 ? CompressGroup<uint8_t> : CompressGroup<uint16_t>;
  for (; !groups.empty(); groups = groups.drop_front(groupBytes)) {
    destination = compress(groups.data(), groupBytes, leftOut, destination);
  }
  return destination;
}

// The bytes of a filter that one lane of the convolution engine reads for one tile.
using FilterPart = llvm::ArrayRef<uint8_t>;

// Cuts a filter into the parts that its lanes read: first those of lane 0 for all tiles, then those
// of lane 1, and so on. `groupsOfTiles` has the number of groups in each tile.
static std::vector<FilterPart> CutIntoParts(const LaneGroups& lanes,
                                            llvm::ArrayRef<size_t> groupsOfTiles) {
  std::vector<FilterPart> parts;
  const size_t laneBytes = lanes.bytes.size() / kLanes;
  for (uint32_t lane = 0; lane < kLanes; ++lane) {
    llvm::ArrayRef<uint8_t> rest = lanes.bytes.slice(lane * laneBytes, laneBytes);
    for (const size_t groups : groupsOfTiles) {
      // The last tile can have fewer groups than the others.
      const size_t tileBytes = std::min<uint64_t>(uint64_t{groups} * lanes.groupBytes, rest.size());
      parts.push_back(rest.take_front(tileBytes));
      rest = rest.drop_front(tileBytes);
    }
  }
  return parts;
}

// Joins the compressed parts of a filter. All parts get the size of the largest one: the others are
// filled up with `leftOut`, the value that compression has left out of the filter.
static CompressedFilter JoinParts(llvm::ArrayRef<FilterPart> parts, size_t numTiles,
                                  uint16_t leftOut, uint32_t itemSize) {
  size_t partSize = 0;
  for (const FilterPart part : parts) partSize = std::max(partSize, part.size());

  CompressedFilter result;
  result.leftOut = leftOut;
  // All lanes read their parts at the same time, so only the rows of one lane count.
  result.tileRows = partSize / kLaneRow;
  result.totalRows = result.tileRows * numTiles;
  result.bytes.resize(kLanes * numTiles * partSize);
  uint8_t* destination = result.bytes.data();
  for (const FilterPart part : parts) {
    uint8_t* const endOfCopy = std::copy(part.begin(), part.end(), destination);
    destination += partSize;
    FillItems(endOfCopy, /*end=*/destination, leftOut, itemSize);
  }
  return result;
}

// Returns enough memory to compress `bytes` bytes in groups of `groupBytes`, even if no item can be
// left out.
static std::unique_ptr<uint8_t[]> AllocateParts(size_t bytes, size_t groupBytes) {
  const size_t maxMaskBytes = AlignTo(groupBytes / 8 + 1, kLaneRow);
  constexpr size_t kSpareBytes = 16;  // that CompressGroup may overwrite
  return std::make_unique_for_overwrite<uint8_t[]>(bytes + bytes / groupBytes * maxMaskBytes +
                                                   kSpareBytes);
}

// Returns a filter without the items that have the value `leftOut`. Each lane of the convolution
// engine reads its own part of the filter for each tile, so these parts are compressed one by one.
CompressedFilter CompressLanes(const LaneGroups& lanes, const FilterTiles& tiles, uint16_t leftOut,
                               uint32_t itemSize) {
  const std::vector<size_t> groupsOfTiles = CountGroupsOfTiles(lanes, tiles);
  const std::unique_ptr<uint8_t[]> memory = AllocateParts(lanes.bytes.size(), lanes.groupBytes);
  std::vector<FilterPart> compressedParts;  // one behind the other in `memory`
  uint8_t* begin = memory.get();
  for (const FilterPart part : CutIntoParts(lanes, groupsOfTiles)) {
    uint8_t* const end = CompressGroups(part, lanes.groupBytes, leftOut, itemSize, begin);
    compressedParts.emplace_back(begin, end);
    begin = end;
  }
  return JoinParts(compressedParts, /*numTiles=*/groupsOfTiles.size(), leftOut, itemSize);
}

}  // namespace quiren::zuna::V3_0
