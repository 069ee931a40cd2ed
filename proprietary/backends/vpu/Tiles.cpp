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

namespace {

// Returns whether an axis must stay whole when a tensor is cut into tiles: then its bit is set in
// `keptAxes`. Axis 0 is the channels, 3 the batch.
bool IsKept(uint32_t keptAxes, int axis) { return keptAxes >> axis & 1; }

// Returns how much memory a tile needs, measured in elements. If `resultSize` isn't 0, the memory
// for the results is added. The operation then reduces the axes in `keptAxes`: it computes one
// result of the size `resultSize` from all elements along these axes. For example, if it reduces
// the columns of a tile with 3 rows and 8 columns, there are 3 results, one for each row. With a
// `resultSize` of 2, the tile needs 24 + 3 * 2 elements.
uint64_t GetTileSize(const uint32_t (&tile)[4], uint32_t keptAxes, uint32_t resultSize) {
  uint64_t elements = 1, results = 1;
  for (int axis = 0; axis < 4; ++axis) {
    elements *= tile[axis];
    if (!IsKept(keptAxes, axis)) results *= tile[axis];
  }
  return elements + results * resultSize;
}

// Cuts a tensor into tiles, so that the bank has room for two buffers of a tile's size, and for a
// table of `tableBytes` bytes. Returns std::nullopt if not even the smallest tile fits.
std::optional<TilePlan> CutForTwoBuffers(const Dims3& whole, uint32_t elementSize,
                                         uint32_t bankSize, uint32_t tableBytes) {
  constexpr uint32_t kBuffers = 2;

  // The size of each buffer is rounded up to a multiple of 64 bytes. Keep a reserve for that.
  const uint64_t available = SubtractOrZero(bankSize, kBuffers * kAlignmentReserve + tableBytes);

  // How much memory an element, a pixel and a row of a tile take in both buffers together.
  const uint64_t elementBytes = kBuffers * elementSize;
  const uint64_t columnBytes = elementBytes * whole.d;
  const uint64_t rowBytes = columnBytes * whole.w;
  const Dims3 tile = FitTile(whole, available, rowBytes, columnBytes, elementBytes);

  const uint64_t size = kBuffers * AlignBuffer(CountElements(tile) * elementSize) + tableBytes;
  if (size > bankSize) return std::nullopt;
  return TilePlan{tile, static_cast<uint32_t>(size)};
}

}  // namespace

// Returns the extents of tiles for a memory of `available` elements. If several images of the batch
// fit, a tile has as many whole images as fit. Otherwise, it has as many rows of one image as fit,
// which can be all of them. If at most one row fits, the tile has as many columns of one row as
// fit, or else as many channels of one pixel.
//
// The axes whose bits are set in `keptAxes` stay whole: bit 0 stands for the channels, bit 3 for
// the batch. An operation that reduces these axes can need memory for results as well. `resultSize`
// is the size of one result, measured in elements.
Dims4 CutTile(const Dims4& whole, uint32_t keptAxes, uint64_t available, uint32_t resultSize) {
  uint32_t tile[] = {whole.d, whole.w, whole.h, whole.n};
  for (int axis = 3; axis >= 0; --axis) {
    if (IsKept(keptAxes, axis)) continue;

    // A slice is a tile with an extent of 1 along this axis. Find out how many slices fit.
    const uint32_t wholeExtent = tile[axis];
    tile[axis] = 1;
    const uint64_t sliceSize = GetTileSize(tile, keptAxes, resultSize);
    const uint64_t slices = std::min<uint64_t>(wholeExtent, available / sliceSize);

    // If several slices fit, the tile consists of these slices. Otherwise, the tile keeps the
    // extent 1 along this axis, and the loop goes on with the next axis.
    if (slices >= 2) {
      tile[axis] = static_cast<uint32_t>(slices);
      break;
    }
  }

  // If there was no axis along which several slices fit, the tile now has the extent 1 along all
  // axes that can be cut. Even this tile can be too large, so the caller has to check its size.
  return {tile[0], tile[1], tile[2], tile[3]};
}

// Plans tiles for an operation that writes its 8-bit result over the tile that it reads. If the
// bank has room for `buffersForImage` buffers of the size of `image`, the whole image is one tile.
// Otherwise, the image is cut.
std::optional<TilePlan> PlanInPlaceTiles(const Dims3& image, uint32_t buffersForImage,
                                         uint32_t bankSize, uint32_t tableBytes) {
  const uint64_t size = buffersForImage * AlignBuffer(CountElements(image)) + tableBytes;
  if (size <= bankSize) return TilePlan{image, static_cast<uint32_t>(size)};
  return CutInPlaceTiles(image, bankSize, tableBytes);
}

// Cuts an 8-bit image into tiles for an operation that writes its result over the tile that it
// reads. The bank must have room for two tiles, so that the DSP can load one while it computes the
// other, and for a table that the operation needs, such as the 256 possible results of a sigmoid.
std::optional<TilePlan> CutInPlaceTiles(const Dims3& image, uint32_t bankSize,
                                        uint32_t tableBytes) {
  return CutForTwoBuffers(image, /*elementSize=*/1, bankSize, tableBytes);
}

// Plans tiles for an operation whose result is as large as its operand. It writes the result beside
// the tile that it reads, not over it.
std::optional<TilePlan> PlanPairedTiles(const Dims3& whole, uint32_t batch, uint32_t elementSize,
                                        const LocalMemory& memory) {
  const uint32_t smallerBankSize = memory.GetSmallerBank().size;

  // If the whole tensor is a single tile, this tile lies in one bank, and its result in the other.
  // The tile is as large as its result, so both fit if the smaller bank has room for the tile.
  const uint64_t wholeSize = AlignBuffer(CountElements(whole) * elementSize);
  if (batch == 1 && wholeSize <= smallerBankSize) {
    return TilePlan{whole, static_cast<uint32_t>(wholeSize)};
  }

  // If there are several tiles, each lies in the smaller bank, together with its result.
  return CutForTwoBuffers(whole, elementSize, smallerBankSize, /*tableBytes=*/0);
}

}  // namespace quiren::vpu
