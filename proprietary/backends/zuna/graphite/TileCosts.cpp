#include "proprietary/backends/zuna/graphite/TileCosts.h"

#include "common/Arithmetic.h"

namespace quiren::zuna {

using graphite::LayerWork;
using graphite::TileSums;
using qir::Dimensions;

namespace {

// Returns how many bytes a tensor takes if the channels of each pixel are padded in memory: up to
// four channels to four, and more to a multiple of 16 if `inUnits`. `bytes` is its size without
// that.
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

// Returns how many pixels the tiles of the result have, if the height of each is rounded up to a
// multiple of 4, and the width to a multiple of 8. Images of a batch in one tile count once.
uint64_t TileCosts::CountAlignedPositions() const {
  return uint64_t{result[Dimensions::N].count} * result[Dimensions::C].count *
         result[Dimensions::H].totalAlignedTo4 * result[Dimensions::W].totalAlignedTo8;
}

// Estimates how many multiplications the accelerator does to compute all tiles of a convolution. It
// works on whole blocks of pixels and channels, so tiles and channels are rounded up to these.
uint64_t TileCosts::CountMultiplications() const {
  constexpr uint32_t kFilter = 1;  // operand
  const qir::Shape& filter = layer.GetInput(kFilter)->shape;
  const uint64_t taps = uint64_t{filter[Dimensions::H]} * filter[Dimensions::W];
  const bool is8Bit = Is8Bit(layer.GetOutput()->shape.type);

  // `totalAlignedTo8` is the sum of the tiles' extents along an axis, each rounded up to a multiple
  // of 8. Each multiplication of a depthwise convolution counts as four.
  if (layer.Is<qir::DepthwiseConv2DLayer>()) {
    const uint64_t positions = uint64_t{result[Dimensions::N].count} * result[Dimensions::C].count *
                               result[Dimensions::H].totalAlignedTo8 * result[Dimensions::W].total;
    return 4 * taps * AlignTo(channels, is8Bit ? 32 : 16) * positions;
  }

  // Any other convolution uses each weight once for each position of the result. Input channels of
  // 8 bits are multiplied in pairs.
  const uint64_t inputs = AlignTo(layer.GetInput(0)->shape.Back(), is8Bit ? 2 : 1);
  return taps * AlignTo(channels, 16) * CountAlignedPositions() * inputs;
}

// Returns how many nanoseconds it takes to move `bytes` with a bandwidth in MB/s.
uint64_t GetTransferTime(uint64_t bytes, uint32_t bandwidth) {
  constexpr uint64_t kNanosecondsPerSecond = 1'000'000'000;
  const uint64_t bytesPerSecond = uint64_t{std::max(bandwidth, 1u)} << 20;
  const bool canOverflow = bytes >> 34 != 0;
  if (!canOverflow) return bytes * kNanosecondsPerSecond / bytesPerSecond;
  // The product could overflow, so compute the whole seconds and the rest separately.
  return bytes / bytesPerSecond * kNanosecondsPerSecond +
         bytes % bytesPerSecond * kNanosecondsPerSecond / bytesPerSecond;
}

// Returns how long a layer takes if its tiles are shared among the cores. `nanoseconds` is the time
// that one core needs for all of them.
uint64_t ShareTime(uint64_t nanoseconds, uint64_t tiles, uint32_t cores) {
  return cores <= 1 ? nanoseconds : nanoseconds / tiles * DivideCeil(tiles, cores);
}

void ChipMemory::Reset(size_t numLayers) {
  planner_.Reset();
  chunks_.assign(numLayers, std::nullopt);
}

// Reserves memory on the chip for the result of a layer. Returns false if there isn't enough, or if
// the result is read outside the run of layers.
bool ChipMemory::TryKeepResult(size_t layer, const LayerWork& work) {
  if (work.isOutput || !hasRoom) return false;
  chunks_[layer] = planner_.Allocate(work.largestTile, work.readers.size());
  return chunks_[layer].has_value();
}

// Returns whether a layer finds this operand on the chip. The memory is free again once all layers
// that read the operand have taken it.
bool ChipMemory::TryReadOperand(size_t layer, const LayerWork::Operand& operand) {
  if (operand.distance == 0 || operand.distance > layer || !hasRoom) return false;

  // The producer of the operand is `distance` layers earlier.
  const auto& chunk = chunks_[layer - operand.distance];
  if (chunk) planner_.FreeOnce(*chunk);
  return chunk.has_value();
}

}  // namespace quiren::zuna
