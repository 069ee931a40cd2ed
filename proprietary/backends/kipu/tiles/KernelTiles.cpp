#include "proprietary/backends/kipu/tiles/KernelTiles.h"

namespace quiren::kipu {
namespace {

void CopyExtents(Extents from, Shape& to) { to.assign(from.begin(), from.end()); }

// Gets the position in the whole tensor where the data of a tile's buffer begins. That is the first
// row that was kept from the tile before, or the tile itself if no rows were kept.
void GetDataOffsetInTensor(const TensorTile& tile, Shape& offset) {
  CopyExtents(tile.tileOffset, offset);
  for (size_t d = 0; d < offset.size(); ++d) {
    const int32_t keptRows = tile.loadData[d];
    offset[d] -= keptRows;
  }
}

// Describes the buffer that holds the tile, and the data in it. Besides the tile, the data can have
// a border and rows that were kept from the tile before.
void DescribeBuffer(const NetworkInfo& network, const TensorTile& tile,
                    TileBufferDesc& description) {
  description.handle = tile.buffer;
  CopyExtents(GetPitch(network, tile), description.pitch);     // of the whole buffer
  CopyExtents(GetBufferShape(tile), description.bufferShape);  // of the data
  CopyExtents(tile.dataOffset, description.dataOffset);        // where the data begins
}

// Describes the border around the tile: how wide it is, and what it is filled with.
void DescribeBorder(const TensorTile& tile, TileBufferDesc& description) {
  description.padding.assign(tile.padding.begin(), tile.padding.end());
  description.padMode = tile.padMode;
  description.padValue = tile.padValue;
  description.padEnable = tile.padEnable;
}

// Describes the tensor that the tile is a part of. `description.offset` tells which position of the
// tensor comes first in the tile's buffer, behind the border. For example, if the tile begins with
// row 8, and the buffer also has 2 rows that were kept from the tile before, row 6 comes first.
void DescribeTensor(const NetworkInfo& network, const TensorTile& tile,
                    TileBufferDesc& description) {
  // Only set if tiles are copied from or to the buffer of the whole tensor.
  description.tensorHandle = tile.streamed ? tile.tensorBuffer : kNoId;
  description.fullShape = network.GetFullShape(tile.tensor);
  GetDataOffsetInTensor(tile, description.offset);
}

// Tells an operation where it finds a tile that it reads, or where it has to write one that it
// computes.
void DescribeTile(const NetworkInfo& network, const TensorTile& tile, TileBufferDesc& description) {
  DescribeBuffer(network, tile, description);
  DescribeBorder(tile, description);
  DescribeTensor(network, tile, description);
}

// Fills `descriptions` with one description for each tile, in the order of `tiles`.
void DescribeTileList(const NetworkInfo& network, const std::vector<TensorTile>& tiles,
                      std::vector<TileBufferDesc>& descriptions) {
  descriptions.resize(tiles.size());
  for (size_t i = 0; i < tiles.size(); ++i) DescribeTile(network, tiles[i], descriptions[i]);
}

}  // namespace

void DescribeTiles(const NetworkInfo& network, const KernelOp& kernel, KernelTiles& tiles) {
  const TileJob& job = *kernel.job;
  DescribeTileList(network, job.inputs, tiles.inputs);
  DescribeTileList(network, job.outputs, tiles.outputs);
  for (TileBufferDesc& output : tiles.outputs) output.padding.clear();
  tiles.tileIndexes = {static_cast<uint32_t>(kernel.tileIndex)};
  tiles.tileCounts = {kernel.tileCount};
  tiles.inputTensors = network.GetLayerInputs(job.op);
  tiles.outputTensors = network.GetLayerOutputs(job.op);
}

TileExtents GetBufferShape(const TensorTile& tile) {
  TileExtents shape = tile.tileShape;
  for (size_t d = 0; d < shape.size(); ++d) {
    shape[d] += tile.loadData[d] + tile.padding[d].first + tile.padding[d].second;
  }
  return shape;
}

Extents GetPitch(const NetworkInfo& network, const TensorTile& tile) {
  // If the kernel works on the tensor's own memory, the buffer has the extents of the whole tensor.
  return tile.buffer == tile.tensor ? Extents(network.GetShape(tile.tensor)) : Extents(tile.pitch);
}

}  // namespace quiren::kipu
