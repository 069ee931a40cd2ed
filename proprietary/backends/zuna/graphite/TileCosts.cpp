#include "proprietary/backends/zuna/graphite/TileCosts.h"

#include "common/Arithmetic.h"

namespace quiren::zuna {

using graphite::LayerWork;
using graphite::TileSums;
using qir::Dimensions;

namespace {

// Returns how many bytes a tensor takes in memory, where the channels of each pixel are padded:
// fewer than four channels to four, and if `inUnits` is true, more than four to a multiple of 16.
// `bytes` is the size of the tensor without this padding.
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

// Returns the sum of height * width over all tiles of the result. The height of each tile is
// rounded up to a multiple of 4, and the width to a multiple of 8. Each tile counts once, no matter
// how many images and channels it has.
uint64_t TileCosts::CountAlignedPositions() const {
  return uint64_t{result[Dimensions::N].count} * result[Dimensions::C].count *
         result[Dimensions::H].totalAlignedTo4 * result[Dimensions::W].totalAlignedTo8;
}

// Returns the sum of height * width over all tiles of a depthwise convolution's result. The height
// of each tile is rounded up to a multiple of 8. Each tile counts once, no matter how many images
// and channels it has.
static uint64_t CountDepthwisePixels(const TileSums& tiles) {
  return uint64_t{tiles[Dimensions::N].count} * tiles[Dimensions::C].count *
         tiles[Dimensions::H].totalAlignedTo8 * tiles[Dimensions::W].total;
}

// Estimates the work for a depthwise convolution, for EstimateConvolutionWork.
static uint64_t EstimateDepthwiseWork(const TileCosts& costs, uint64_t taps, bool is8Bit) {
  constexpr uint64_t kWorkOfMultiplication = 4;  // an estimate; 1 for other convolutions
  const uint32_t channelsOfBlock = is8Bit ? 32 : 16;
  return kWorkOfMultiplication * taps * AlignTo(costs.channels, channelsOfBlock) *
         CountDepthwisePixels(costs.result);
}

// Estimates how much work a convolution is for the accelerator, in multiplications. The accelerator
// computes whole blocks of pixels and channels, so both are rounded up.
uint64_t TileCosts::EstimateConvolutionWork() const {
  constexpr uint32_t kInput = 0, kFilter = 1;  // operands
  const qir::Shape& input = layer.GetInput(kInput)->shape;
  const qir::Shape& filter = layer.GetInput(kFilter)->shape;
  const qir::Shape& output = layer.GetOutput()->shape;
  const uint64_t taps = uint64_t{filter[Dimensions::H]} * filter[Dimensions::W];
  const bool is8Bit = Is8Bit(output.type);
  if (layer.Is<qir::DepthwiseConv2DLayer>()) return EstimateDepthwiseWork(*this, taps, is8Bit);

  // Each element of the output is a sum over the taps of all input channels.
  const uint32_t inputsOfBlock = is8Bit ? 2 : 1;
  constexpr uint32_t kOutputsOfBlock = 16;
  const uint64_t productsOfSum = taps * AlignTo(input.Back(), inputsOfBlock);
  const uint64_t outputChannels = AlignTo(output.Back(), kOutputsOfBlock);
  const uint64_t outputPixels = CountAlignedPositions();
  return outputPixels * outputChannels * productsOfSum;
}

// Returns how many nanoseconds it takes to move `bytes` with a bandwidth in MB/s, where 1 MB is
// 2^20 bytes.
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

// Reserves memory on the chip for the largest tile of a layer's result. Returns false if there
// isn't enough, or if layers outside the plan read the result.
bool ChipMemory::TryKeepResult(size_t layer, const LayerWork& work) {
  if (work.isOutput || !hasRoom) return false;
  chunks_[layer] = planner_.Allocate(work.largestTile, work.readers.size());
  return chunks_[layer].has_value();
}

// Returns whether a layer finds this operand on the chip. Each call counts as one reader of the
// operand, and the last reader frees its memory.
bool ChipMemory::TryReadOperand(size_t layer, const LayerWork::Operand& operand) {
  if (operand.distance == 0 || operand.distance > layer || !hasRoom) return false;

  // The producer of the operand is `distance` layers earlier.
  const auto& chunk = chunks_[layer - operand.distance];
  if (chunk) planner_.FreeOnce(*chunk);
  return chunk.has_value();
}

}  // namespace quiren::zuna
