#pragma once

#include "common/TuningKeys.h"
#include "proprietary/backends/kipu/Csv.h"
#include "proprietary/backends/kipu/tiles/TileJobs.h"

namespace quiren::kipu {

// The settings with which developers tune how networks are cut into tiles. They are read once,
// before the cutting begins. Sizes are in bytes.
struct TileKeys {
  // If a tensor is cut, makes the last element of one dimension a tile of its own.
  bool addsExtraTile = tuning::kKIPUAddExtraTile.Get();
  // Doubles `initTileSize` if fewer than three inputs are cut.
  bool adjustsInitTileSize = tuning::kKIPUAdjustInitTileSize.Get();
  // Searches for tiles that fit in L1. Without it, layers are only cut if a developer's file says
  // so.
  bool autoTiling = tuning::kKIPUAutoTiling.Get();
  bool dumpsDebugInfo = tuning::kKIPUDumpDebugInfo.Get();
  // Copies tiles to buffers that developers can look at.
  bool dumpsTempBuffers = tuning::kKIPUDumpTempBuffers.Get();
  // Uses a special command to copy images with three channels to buffers with four.
  bool enableArgb = tuning::kKIPUEnableARGB.Get();
  // Gives inputs and outputs of fusions a buffer on the chip, normally in L1, if they aren't cut
  // into tiles, are small enough, and the operation allows it.
  bool fusionIOToL1 = tuning::kKIPUFusionIOToL1.Get();
  // A developer's file can tell how tensors are cut into tiles. With this setting, the borders of
  // all these tiles are filled, even if the operation doesn't need it. They are filled with the
  // value in the file or, if the file has none, with the zero point.
  bool fillsBorders = tuning::kKIPUBEPadding.Get();
  // Prefers L1 to L2 for rows that one tile keeps for the next.
  bool keepsInL1First = tuning::kKIPUKeepBufferL1First.Get();
  // Enlarges tiles in the last dimension that is cut, even if the operation wants them to grow in
  // another one (OpTilingInfo::tileDim).
  bool prefersDmaTile = tuning::kKIPUPreferDMATile.Get();
  // Copies proprietary constants (those that an operation made for itself) to memory on the chip if
  // there is room.
  bool preloadsPropConst = tuning::kKIPUPreloadPropConst.Get();
  // Copies proprietary constants again for each tile, so that other buffers can reuse the memory of
  // these copies in between.
  bool reusesPreloads = tuning::kKIPUReusePreloadPropConst.Get();
  // How many elements are added to each row of the buffers of inputs and outputs.
  int64_t inPitchShift = tuning::kKIPUInPitchShift.Get();
  int64_t outPitchShift = tuning::kKIPUOutPitchShift.Get();
  // The search for the best tiles should begin with tiles of about this size.
  uint64_t initTileSize = tuning::kKIPUInitTileSize.Get();
  // How many sizes of tiles the search tries at most.
  uint64_t maxSearches = tuning::kKIPUMaxATLoop.Get();
  // With `fusionIOToL1`, an input or output of a fusion can get a buffer on the chip for the whole
  // tensor if it has at most this many bytes. If a tensor has more bytes and is cut into tiles, the
  // search for the best tiles normally leaves at least two tiles.
  uint64_t maxPreload = tuning::kKIPUMaxPreloadSize.Get();
  // If the chip has no room to keep a proprietary constant while its fusion runs, the constant can
  // be copied to the chip again for each tile. This is the largest size of such a constant. With
  // `reusesPreloads`, there is no such limit.
  uint64_t maxReusePreload = tuning::kKIPUMaxReusePreloadSize.Get();
  // The search stops enlarging tiles when this percentage of L1 is in use.
  uint64_t memoryPercent = tuning::kKIPUATMemHeuristic.Get();
  // If a tensor is larger than `maxPreload` and cut in only one dimension, the search stops
  // enlarging its tiles when at most this many tiles are left.
  uint64_t minTileCount = tuning::kKIPUMinATNum.Get();
  uint64_t padType = tuning::kKIPUBEPadType.Get();  // a PadUnit
  // Which memory the buffers of streamed tiles should lie in. 1: L1; 2: L2; else DRAM.
  uint64_t pingPongPreference = tuning::kKIPUPingPongMemPreference.Get();
  // Which memory preloaded tensors should lie in, unless PreloadBuffer::prefersL1 is set: kL1First,
  // kL2First or kDramOnly. Other values mean kL2First.
  uint64_t preloadPreference = tuning::kKIPUPreloadMemPreference.Get();
  // Intermediate results that are stored as a whole lie in L1 below this size, and in L2 from this
  // size on, if there is room. Results that only exist tile by tile always prefer L1.
  uint64_t tempL1Threshold = tuning::kKIPUTempBufferL1Threshold.Get();
};

// What all functions that cut a network into tiles need to know.
struct TileContext {
  uint32_t GetElementBytes(Id tensor) const;
  // Returns the size in bytes of a buffer that has the extents `pitch` and holds elements of
  // `tensor`.
  uint64_t GetByteSize(Extents pitch, Id tensor) const;
  // Returns the smallest tile that operation `op` accepts for its input number `input`. If the
  // operation doesn't specify one, this is the whole tensor.
  const Shape& GetBasicTileShape(uint32_t op, size_t input) const;
  // Tells the operations of a fusion how large the buffers of their inputs are.
  void SetOpShapes(const OpFusionConfig& fusion) const;

  const NetworkInfo& network;
  const std::vector<KipuOp>& operations;  // by the index of their layer
  const KIPURuntimeConfig& config;
  const TileKeys keys = {};
};

template <class List, class Value>
bool Contains(const List& list, const Value& value) {
  return std::find(std::begin(list), std::end(list), value) != std::end(list);
}
// Returns a pointer to the value that belongs to `key`, or nullptr if there is none.
template <class Map>
auto* FindValue(Map& map, const typename Map::key_type& key) {
  const auto found = map.find(key);
  return found == map.end() ? nullptr : &found->second;
}

// Returns how many elements a tensor with these extents has, or the largest uint64_t if there are
// even more.
uint64_t CountElements(Extents shape);
inline bool HasNonZero(Extents numbers) {
  return std::any_of(numbers.begin(), numbers.end(), [](int32_t number) { return number != 0; });
}
// Enlarges each extent of `shape` that is smaller than that of `other`.
template <class AnyShape>
void Widen(AnyShape& shape, Extents other) {
  if (shape.size() < other.size()) shape.resize(other.size());
  for (size_t i = 0; i < other.size(); ++i) shape[i] = std::max(shape[i], other[i]);
}

// Return which dimension counts the rows or the columns of an image, or -1 if there is none. `rank`
// is the image's number of dimensions, and `layout` is OpTilingInfo::layout.
int32_t GetHeightDimIndex(uint32_t layout, size_t rank);
int32_t GetWidthDimIndex(uint32_t layout, size_t rank);

// The values of OpTilingInfo::tileType that allow an operation to be cut into tiles.
enum TileType : uint32_t { kElementWise = 1, kSlidingWindow = 2 };

// Returns a list of numbers as log messages show it, such as "[ 1 16 16 3 ]".
template <class List>
std::string Bracket(const List& numbers) {
  return "[ " + JoinInts(numbers) + (numbers.empty() ? "]" : " ]");
}

}  // namespace quiren::kipu
