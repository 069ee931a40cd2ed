#pragma once

#include "common/TuningKeys.h"
#include "proprietary/backends/kipu/Csv.h"
#include "proprietary/backends/kipu/tiles/TileJobs.h"

namespace quiren::kipu {

// By which developers tune tiles. Read once for each compilation.
struct TileKeys {
  bool addsExtraTile = tuning::kKIPUAddExtraTile.Get();
  bool adjustsInitTileSize = tuning::kKIPUAdjustInitTileSize.Get();
  bool autoTiling = tuning::kKIPUAutoTiling.Get();
  bool dumpsDebugInfo = tuning::kKIPUDumpDebugInfo.Get();
  bool dumpsTempBuffers = tuning::kKIPUDumpTempBuffers.Get();
  bool enableArgb = tuning::kKIPUEnableARGB.Get();
  bool fusionIOToL1 = tuning::kKIPUFusionIOToL1.Get();
  bool fillsBorders = tuning::kKIPUBEPadding.Get();
  bool keepsInL1First = tuning::kKIPUKeepBufferL1First.Get();
  bool prefersDmaTile = tuning::kKIPUPreferDMATile.Get();
  bool preloadsPropConst = tuning::kKIPUPreloadPropConst.Get();
  bool reusesPreloads = tuning::kKIPUReusePreloadPropConst.Get();
  int64_t inPitchShift = tuning::kKIPUInPitchShift.Get();
  int64_t outPitchShift = tuning::kKIPUOutPitchShift.Get();
  uint64_t initTileSize = tuning::kKIPUInitTileSize.Get();
  uint64_t maxSearches = tuning::kKIPUMaxATLoop.Get();
  uint64_t maxPreload = tuning::kKIPUMaxPreloadSize.Get();
  uint64_t maxReusePreload = tuning::kKIPUMaxReusePreloadSize.Get();
  uint64_t memoryPercent = tuning::kKIPUATMemHeuristic.Get();
  uint64_t minTileCount = tuning::kKIPUMinATNum.Get();
  uint64_t padType = tuning::kKIPUBEPadType.Get();
  uint64_t pingPongPreference = tuning::kKIPUPingPongMemPreference.Get();
  uint64_t preloadPreference = tuning::kKIPUPreloadMemPreference.Get();
  uint64_t tempL1Threshold = tuning::kKIPUTempBufferL1Threshold.Get();
};

// What all steps ask, and none of them changes.
struct TileContext {
  uint32_t GetElementBytes(Id tensor) const;
  // Of a buffer with these extents for elements of the tensor.
  uint64_t GetByteSize(Extents pitch, Id tensor) const;
  // The smallest tile that the operation takes of an input: the whole tensor when it doesn't say.
  const Shape& GetBasicTileShape(uint32_t op, size_t input) const;
  // Tells the fusion's operations how large the buffers of their inputs are.
  void SetOpShapes(const OpFusionConfig& fusion) const;

  const NetworkInfo& network;
  const std::vector<KipuOp>& operations;
  const KIPURuntimeConfig& config;
  const TileKeys keys = {};
};

template <class List, class Value>
bool Contains(const List& list, const Value& value) {
  return std::find(std::begin(list), std::end(list), value) != std::end(list);
}
// Null when there is none.
template <class Map>
auto* Find(Map& map, const typename Map::key_type& key) {
  const auto found = map.find(key);
  return found == map.end() ? nullptr : &found->second;
}

// The largest number there is when it doesn't fit.
uint64_t CountElements(Extents shape);
inline bool HasNonZero(Extents numbers) {
  return std::any_of(numbers.begin(), numbers.end(), [](int32_t number) { return number != 0; });
}
// Each extent at least as large as that of `other`.
template <class AnyShape>
void Widen(AnyShape& shape, Extents other) {
  if (shape.size() < other.size()) shape.resize(other.size());
  for (size_t i = 0; i < other.size(); ++i) shape[i] = std::max(shape[i], other[i]);
}

// Which dimension holds a picture's rows and columns; -1 when none does.
int32_t GetHeightDimIndex(uint32_t layout, size_t rank);
int32_t GetWidthDimIndex(uint32_t layout, size_t rank);

enum TileType : uint32_t { kElementWise = 1, kSlidingWindow = 2 };

// "[ 1 16 16 3 ]"
template <class List>
std::string Bracket(const List& numbers) {
  return "[ " + JoinInts(numbers) + (numbers.empty() ? "]" : " ]");
}

}  // namespace quiren::kipu
