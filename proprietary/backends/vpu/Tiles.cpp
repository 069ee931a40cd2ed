#include "proprietary/backends/vpu/Tiles.h"

namespace quiren::vpu {

Dims3 FitTile(const Dims3& whole, uint64_t available, uint64_t rowBytes, uint64_t columnBytes,
              uint64_t elementBytes) {
  return LimitTile(whole, available / rowBytes, available / columnBytes, available / elementBytes);
}

Dims3 LimitTile(const Dims3& whole, uint64_t maxRows, uint64_t maxColumns, uint64_t maxChannels) {
  const auto h = static_cast<uint32_t>(std::min<uint64_t>(whole.h, maxRows));
  if (h >= 2) return {whole.d, whole.w, h};
  const auto w = static_cast<uint32_t>(std::min<uint64_t>(whole.w, maxColumns));
  if (w >= 2) return {whole.d, w, 1};
  return {static_cast<uint32_t>(std::clamp<uint64_t>(maxChannels, 1, whole.d)), 1, 1};
}

// Returns the extents of tiles for a memory of `available` elements. Cuts the outermost axis first:
// a tile has as many images of the batch as fit. Only if fewer than two images fit, their rows are
// cut, too, then columns and channels.
//
// The axes whose bits are set in `keptAxes` stay whole: bit 0 stands for the channels, bit 3 for
// the batch. An operation that reduces these axes can need memory for results as well. `resultSize`
// is the size of one result, measured in elements.
Dims4 CutTile(const Dims4& whole, uint32_t keptAxes, uint64_t available, uint32_t resultSize) {
  const uint32_t extents[] = {whole.d, whole.w, whole.h, whole.n};
  uint32_t tile[] = {whole.d, whole.w, whole.h, whole.n};
  const auto isKept = [keptAxes](int axis) { return keptAxes >> axis & 1; };
  for (int axis = 3; axis >= 0; --axis) {
    if (isKept(axis)) continue;

    // Count the elements of a tile that has an extent of 1 along this axis, and the memory for its
    // results. An operation with a `resultSize` reduces the kept axes: all elements along them have
    // one result.
    tile[axis] = 1;
    uint64_t elementsOfStep = 1, resultsOfStep = resultSize;
    for (int i = 0; i < 4; ++i) {
      elementsOfStep *= tile[i];
      if (!isKept(i)) resultsOfStep *= tile[i];
    }

    // If several such tiles fit, join them. Otherwise the extent stays 1, and the next axis is cut,
    // too.
    const uint64_t steps =
        std::min<uint64_t>(extents[axis], available / (elementsOfStep + resultsOfStep));
    if (steps >= 2) {
      tile[axis] = static_cast<uint32_t>(steps);
      break;
    }
  }
  return {tile[0], tile[1], tile[2], tile[3]};
}

// Plans tiles for an operation that writes its 8-bit result over the tile that it reads. Two
// buffers let the DSP load the next tile while it computes one; a single image that fits as one
// tile needs only one buffer.
std::optional<TilePlan> PlanInPlaceTiles(const Dims3& whole, uint32_t batch, uint32_t bankSize,
                                         uint32_t tableBytes, bool triesWhole) {
  const uint64_t wholeSize = AlignBuffer(CountElements(whole)) * (batch > 1 ? 2 : 1) + tableBytes;
  if (triesWhole && wholeSize <= bankSize) {
    return TilePlan{whole, static_cast<uint32_t>(wholeSize)};
  }

  // Otherwise cuts the images. Each element takes a byte in both buffers.
  const uint64_t available = SubtractOrZero(bankSize, 2 * kAlignmentReserve + tableBytes);
  const uint64_t elementBytes = 2, columnBytes = elementBytes * whole.d;
  const uint64_t rowBytes = columnBytes * whole.w;
  const Dims3 tile = FitTile(whole, available, rowBytes, columnBytes, elementBytes);
  const uint64_t tiledSize = 2 * AlignBuffer(CountElements(tile)) + tableBytes;
  if (tiledSize > bankSize) return std::nullopt;
  return TilePlan{tile, static_cast<uint32_t>(tiledSize)};
}

// Plans tiles for an operation that writes its result beside the tile that it reads. The result has
// the extents of the operand.
std::optional<TilePlan> PlanPairedTiles(const Dims3& whole, uint32_t batch, uint32_t elementSize,
                                        const LocalMemory& memory) {
  const uint32_t bankSize = memory.GetSmallerBank().size;
  const auto getSize = [=](const Dims3& tile) {
    return AlignBuffer(CountElements(tile) * elementSize);
  };

  // A single tile lies in one bank, and its result in the other one. So it is enough that the tile
  // fits into the smaller bank.
  if (batch == 1 && getSize(whole) <= bankSize) {
    return TilePlan{whole, static_cast<uint32_t>(getSize(whole))};
  }

  // If there are several tiles, the smaller bank has to hold a tile together with its result.
  const uint64_t elementBytes = 2 * elementSize, columnBytes = elementBytes * whole.d;
  const uint64_t rowBytes = columnBytes * whole.w;
  const uint64_t available = SubtractOrZero(bankSize, 2 * kAlignmentReserve);
  const Dims3 tile = FitTile(whole, available, rowBytes, columnBytes, elementBytes);
  if (2 * getSize(tile) > bankSize) return std::nullopt;
  return TilePlan{tile, static_cast<uint32_t>(2 * getSize(tile))};
}

}  // namespace quiren::vpu
