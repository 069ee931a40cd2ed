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
  constexpr size_t kValues = 1 << 8 * sizeof(Item);
  std::vector<uint32_t> counts(kValues);
  const size_t items = bytes.size() / sizeof(Item);
  for (size_t i = 0; i < items; ++i) ++counts[GetItem<Item>(bytes, i)];
  return counts;
}

// Returns how often each 8-bit value occurs. Counts in four lists in turn, since it would be slow
// if equal values that follow each other had to change the same count.
template <>
std::vector<uint32_t> CountValues<uint8_t>(llvm::ArrayRef<uint8_t> bytes) {
  constexpr size_t kLists = 4, kValues = 256;
  uint32_t lists[kLists][kValues] = {};
  for (size_t i = 0; i < bytes.size(); ++i) ++lists[i % kLists][bytes[i]];

  std::vector<uint32_t> counts(kValues);
  for (const auto& list : lists) {
    for (size_t value = 0; value < kValues; ++value) counts[value] += list[value];
  }
  return counts;
}

// If several values occur `highestCount` times, keeps the count of only one of them, and sets the
// counts of the others to 0. Keeps the value whose last occurrence comes first. For example, this
// is 7 in the items 5 7 7 5.
template <typename Item>
void BreakTie(llvm::ArrayRef<uint8_t> bytes, uint32_t highestCount, std::vector<uint32_t>& counts) {
  // Go through the items from the last to the first. Set the count of each value that occurs
  // `highestCount` times to 0, until only one such value is left.
  auto candidates = std::count(counts.begin(), counts.end(), highestCount);
  for (size_t i = bytes.size() / sizeof(Item) - 1; candidates > 1; --i) {
    const Item value = GetItem<Item>(bytes, i);
    if (counts[value] != highestCount) continue;
    counts[value] = 0;
    --candidates;
  }
}

// Returns the value that occurs most often in the bytes of a filter, which compression normally
// leaves out. If several values occur equally often, returns the one whose last occurrence is
// nearest to the beginning. The choice changes the compressed bytes, but not what they stand for.
template <typename Item>
FrequentItem FindMostFrequent(llvm::ArrayRef<uint8_t> bytes) {
  std::vector<uint32_t> counts = CountValues<Item>(bytes);
  const uint32_t highestCount = *std::max_element(counts.begin(), counts.end());
  if (highestCount == 0) return {};  // there are no items
  BreakTie<Item>(bytes, highestCount, counts);
  const auto winner = std::find(counts.begin(), counts.end(), highestCount);
  return {static_cast<uint16_t>(winner - counts.begin()), highestCount};
}

// Which of 8 items have been copied, and where the copies end.
struct KeptItems {
  uint8_t mask;  // a bit for each item: 1 if it was copied
  uint8_t* end;
};

// Copies those of 8 items that differ from `leftOut` to `destination`, which needs room for all 8.
template <typename Item>
KeptItems CopyKeptOfEight(const uint8_t* items, Item leftOut, uint8_t* destination) {
  uint32_t mask = 0;
  for (uint32_t i = 0; i < 8; ++i) {
    Item item;
    std::memcpy(&item, items + i * sizeof(Item), sizeof(Item));
    // Copy every item, so that the loop needs no branch. If the item is to be left out,
    // `destination` doesn't move on, and the next item replaces it.
    std::memcpy(destination, &item, sizeof(Item));
    const bool isKept = item != leftOut;
    mask |= uint32_t{isKept} << i;
    destination += isKept * sizeof(Item);
  }
  return {.mask = static_cast<uint8_t>(mask), .end = destination};
}

// Copies those of `count` items that differ from `leftOut` to `destination`, and sets their bits in
// `mask`. Returns the end of the copies.
template <typename Item>
uint8_t* CopyKeptItems(const uint8_t* items, size_t count, Item leftOut, uint8_t* mask,
                       uint8_t* destination) {
  for (size_t i = 0; i < count; i += 8) {
    const KeptItems kept = CopyKeptOfEight<Item>(items + i * sizeof(Item), leftOut, destination);
    mask[i / 8] = kept.mask;
    destination = kept.end;
  }
  return destination;
}

// Fills up the last row of 16 bytes with zeros, and returns its end.
uint8_t* FillLastRow(uint8_t* begin, uint8_t* end) {
  uint8_t* const endOfRow = begin + AlignTo(end - begin, kLaneRow);
  std::memset(end, 0, endOfRow - end);
  return endOfRow;
}

// Call this if compression has left out all items of a group because they are zeros. Keeps the
// first item after all: writes a zero to `items`, and marks it in `mask`. Returns the end of this
// zero.
template <typename Item>
uint8_t* KeepFirstZero(uint8_t* mask, uint8_t* items) {
  mask[0] = 1;
  std::memset(items, 0, sizeof(Item));
  return items + sizeof(Item);
}

// Writes a group of weights to `destination`, without the items that have the value `leftOut`.
// First comes a mask with a bit for each item, which is 1 if the item is kept, and then the kept
// items. Both are filled up with zeros to whole rows of 16 bytes. Returns the end of the result.
template <typename Item>
uint8_t* CompressGroup(const uint8_t* group, size_t size, uint16_t leftOut, uint8_t* destination) {
  const size_t numItems = size / sizeof(Item);
  const size_t maskBytes = AlignTo(DivideCeil(numItems, 8), kLaneRow);
  uint8_t* const mask = destination;
  uint8_t* const keptItems = destination + maskBytes;
  std::memset(mask, 0, maskBytes);
  uint8_t* end = CopyKeptItems<Item>(group, numItems, leftOut, mask, /*destination=*/keptItems);

  // It is a rule of the compressed format that a group keeps at least one item if zeros are left
  // out. If another value is left out, a group can be empty.
  const bool isEmpty = end == keptItems;
  if (isEmpty && leftOut == 0) end = KeepFirstZero<Item>(mask, keptItems);
  return FillLastRow(keptItems, end);
}

}  // namespace

FrequentItem FindMostFrequentItem(llvm::ArrayRef<uint8_t> bytes, uint32_t itemSize) {
  return itemSize == 1 ? FindMostFrequent<uint8_t>(bytes) : FindMostFrequent<uint16_t>(bytes);
}

// Returns how many groups of outputs each tile has. The last tile can be smaller, but gets the
// number of a full tile. For 5 groups in tiles of 2, for example, returns {2, 2, 2}.
static std::vector<size_t> CountGroupsOfTiles(const LaneGroups& filter, const FilterTiles& tiles) {
  const size_t groups = filter.bytes.size() / kLanes / filter.groupBytes;
  const bool isCut = filter.outputs > tiles.firstTileC && tiles.tileC != 0;
  if (!isCut) return std::vector<size_t>(1, groups);
  const size_t otherTiles = DivideCeil(filter.outputs - tiles.firstTileC, tiles.tileC);
  std::vector<size_t> counts(1 + otherTiles, DivideCeil(tiles.tileC, filter.groupOutputs));
  counts[0] = DivideCeil(tiles.firstTileC, filter.groupOutputs);
  return counts;
}

// Each of the convolution engine's 16 lanes reads its own part of a filter, tile by tile. Returns
// how many bytes a lane reads for each tile. `laneBytes` is what it reads for all tiles together.
static std::vector<size_t> GetBytesOfTiles(const LaneGroups& filter, const FilterTiles& tiles,
                                           size_t laneBytes) {
  std::vector<size_t> bytesOfTiles;
  size_t rest = laneBytes;
  // A group has the weights for the outputs that are computed at once.
  for (const size_t groups : CountGroupsOfTiles(filter, tiles)) {
    const uint64_t bytesOfFullTile = uint64_t{groups} * filter.groupBytes;
    // The last tile can be smaller than a full one, and then gets what is left.
    const size_t bytes = std::min<uint64_t>(bytesOfFullTile, rest);
    bytesOfTiles.push_back(bytes);
    rest -= bytes;
  }
  return bytesOfTiles;
}

// The bytes of a filter that one lane of the convolution engine reads for one tile. With 3 tiles,
// for example, a filter has 16 lanes * 3 tiles = 48 parts.
using FilterPart = llvm::ArrayRef<uint8_t>;

// Cuts a filter into parts, one for each lane of the engine and each tile. The parts of lane 0 for
// all tiles come first, then those of lane 1, and so on.
static std::vector<FilterPart> CutIntoParts(const LaneGroups& filter, const FilterTiles& tiles) {
  const size_t laneBytes = filter.bytes.size() / kLanes;
  const std::vector<size_t> bytesOfTiles = GetBytesOfTiles(filter, tiles, laneBytes);
  std::vector<FilterPart> parts;
  for (uint32_t lane = 0; lane < kLanes; ++lane) {
    size_t begin = lane * laneBytes;
    for (const size_t tileBytes : bytesOfTiles) {
      parts.push_back(filter.bytes.slice(begin, tileBytes));
      begin += tileBytes;
    }
  }
  return parts;
}

// Compresses a part of a filter, and returns the end of the result. The part consists of groups of
// `groupBytes` bytes, which are compressed one by one.
static uint8_t* CompressPart(FilterPart part, size_t groupBytes, uint16_t leftOut,
                             uint32_t itemSize, uint8_t* destination) {
  const auto compress = itemSize == 1 ? CompressGroup<uint8_t> : CompressGroup<uint16_t>;
  for (; !part.empty(); part = part.drop_front(groupBytes)) {
    destination = compress(part.data(), groupBytes, leftOut, destination);
  }
  return destination;
}

static size_t GetLargestSize(llvm::ArrayRef<FilterPart> parts) {
  size_t largest = 0;
  for (const FilterPart part : parts) largest = std::max(largest, part.size());
  return largest;
}

// Returns the parts one behind the other. Each of them is filled up to `partSize` bytes with items
// of the value `filler`.
static std::vector<uint8_t> JoinParts(llvm::ArrayRef<FilterPart> parts, size_t partSize,
                                      uint16_t filler, uint32_t itemSize) {
  std::vector<uint8_t> bytes(parts.size() * partSize);
  uint8_t* destination = bytes.data();
  for (const FilterPart part : parts) {
    uint8_t* const endOfCopy = std::copy(part.begin(), part.end(), destination);
    destination += partSize;
    FillItems(endOfCopy, /*end=*/destination, filler, itemSize);
  }
  return bytes;
}

// Returns a compressed filter that consists of `parts`, one for each of the engine's 16 lanes and
// each tile. `leftOut` is the value that compression has left out.
static CompressedFilter MakeCompressedFilter(llvm::ArrayRef<FilterPart> parts, uint16_t leftOut,
                                             uint32_t itemSize) {
  // All parts take as much room as the largest one. Smaller ones are filled up with `leftOut`.
  const size_t partSize = GetLargestSize(parts);
  CompressedFilter result;
  result.bytes = JoinParts(parts, partSize, /*filler=*/leftOut, itemSize);
  result.leftOut = leftOut;

  // A lane reads a row of kLaneRow = 16 bytes at a time. All lanes read at the same time, so only
  // count the rows of one lane.
  const size_t numTiles = parts.size() / kLanes;
  result.tileRows = partSize / kLaneRow;
  result.totalRows = result.tileRows * numTiles;
  return result;
}

// Returns memory for the compressed parts of `filter`. It is large enough even if the value that
// compression leaves out never occurs in the filter.
static std::unique_ptr<uint8_t[]> AllocateParts(const LaneGroups& filter) {
  const size_t numGroups = filter.bytes.size() / filter.groupBytes;  // of all lanes
  const size_t maxMaskBytes = AlignTo(filter.groupBytes / 8 + 1, kLaneRow);
  constexpr size_t kSpareBytes = 16;  // that CompressGroup may overwrite
  return std::make_unique_for_overwrite<uint8_t[]>(filter.bytes.size() + numGroups * maxMaskBytes +
                                                   kSpareBytes);
}

// Returns a filter without the items that have the value `leftOut`. Each of the engine's 16 lanes
// reads a part of the filter for each tile. With 3 tiles, for example, the filter has 48 parts,
// which are compressed one by one.
CompressedFilter CompressLanes(const LaneGroups& filter, const FilterTiles& tiles, uint16_t leftOut,
                               uint32_t itemSize) {
  const std::unique_ptr<uint8_t[]> memory = AllocateParts(filter);
  std::vector<FilterPart> compressedParts;  // one behind the other in `memory`
  uint8_t* begin = memory.get();
  for (const FilterPart part : CutIntoParts(filter, tiles)) {
    uint8_t* const end = CompressPart(part, filter.groupBytes, leftOut, itemSize, begin);
    compressedParts.emplace_back(begin, end);
    begin = end;
  }
  return MakeCompressedFilter(compressedParts, leftOut, itemSize);
}

}  // namespace quiren::zuna::V3_0
