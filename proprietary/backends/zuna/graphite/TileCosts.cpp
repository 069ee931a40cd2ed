#include "proprietary/backends/zuna/graphite/TileCosts.h"

#include "common/Arithmetic.h"

namespace quiren::zuna {

using graphite::LayerWork;
using graphite::TileSums;
using qir::Dimensions;

namespace {

// Returns what `bytes` become if the channels of each pixel are padded in memory.
uint64_t AlignChannels(uint64_t bytes, uint32_t channels, bool inUnits) {
  const uint64_t unit = channels <= 4 ? 4 : inUnits ? 16 : 1;
  return channels == 0 ? bytes : bytes * AlignTo(channels, unit) / channels;
}

}  // namespace

TileCosts::TileCosts(const graphite::TiledLayer& tiled)
    : layer(tiled.layer),
      result(tiled.result),
      tiles(uint64_t{result[0].count} * result[1].count * result[2].count * result[3].count),
      elementSize(GetElementByteSize(layer.GetOutput()->shape.type)),
      channels(layer.GetOutput()->shape.Back()),
      dataClass(GetDataClass(layer.GetOutput()->shape.type).value_or(DataClass::kHalf)) {}

uint64_t TileCosts::GetBytes(const TileSums& sums, const qir::Shape& shape, bool inUnits) const {
  const uint64_t count = sums[0].total * sums[1].total * sums[2].total * sums[3].total;
  return AlignChannels(count * elementSize, shape.Back(), inUnits);
}

uint64_t TileCosts::GetLargestTile(bool inUnits) const {
  uint64_t bytes = elementSize;
  for (const graphite::AxisSums& sums : result) bytes *= sums.largest;
  return AlignChannels(bytes, channels, inUnits);
}

uint64_t TileCosts::CountAlignedPositions() const {
  return uint64_t{result[0].count} * result[3].count * result[1].total4 * result[2].total8;
}

uint64_t TileCosts::CountMultiplications() const {
  const qir::Shape& filter = layer.GetInput(1)->shape;
  const uint64_t taps = uint64_t{filter[Dimensions::H]} * filter[Dimensions::W];
  const bool is8Bit = Is8Bit(layer.GetOutput()->shape.type);

  if (layer.Is<qir::DepthwiseConv2DLayer>()) {
    const uint64_t positions =
        uint64_t{result[0].count} * result[3].count * result[1].total8 * result[2].total;
    return 4 * taps * AlignTo(channels, is8Bit ? 32 : 16) * positions;
  }

  const uint64_t inputs = AlignTo(layer.GetInput(0)->shape.Back(), is8Bit ? 2 : 1);
  return taps * AlignTo(channels, 16) * CountAlignedPositions() * inputs;
}

uint64_t GetTransferTime(uint64_t bytes, uint32_t bandwidth) {
  constexpr uint64_t kNanosecondsPerSecond = 1'000'000'000;
  const uint64_t bytesPerSecond = uint64_t{std::max(bandwidth, 1u)} << 20;
  const bool canOverflow = bytes >> 34 != 0;
  if (!canOverflow) return bytes * kNanosecondsPerSecond / bytesPerSecond;
  // Whole seconds, and the rest.
  return bytes / bytesPerSecond * kNanosecondsPerSecond +
         bytes % bytesPerSecond * kNanosecondsPerSecond / bytesPerSecond;
}

uint64_t ShareTime(uint64_t nanoseconds, uint64_t tiles, uint32_t cores) {
  return cores <= 1 ? nanoseconds : nanoseconds / tiles * DivideCeil(tiles, cores);
}

void ChipMemory::Reset(size_t numLayers) {
  planner_.Reset();
  chunks_.assign(numLayers, std::nullopt);
}

bool ChipMemory::Keep(size_t layer, const LayerWork& work) {
  if (work.isOutput || !hasRoom) return false;
  chunks_[layer] = planner_.Allocate(work.largestTile, work.readers.size());
  return chunks_[layer].has_value();
}

bool ChipMemory::Take(size_t layer, const LayerWork::Operand& operand) {
  if (operand.distance == 0 || operand.distance > layer || !hasRoom) return false;
  const auto& chunk = chunks_[layer - operand.distance];
  if (chunk) planner_.FreeOnce(*chunk);
  return chunk.has_value();
}

}  // namespace quiren::zuna
