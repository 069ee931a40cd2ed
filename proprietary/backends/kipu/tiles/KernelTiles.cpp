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

// Describes to an operation where it finds the tiles that it reads, or where it has to write those
// that it computes.
void DescribeBuffers(const NetworkInfo& network, const std::vector<TensorTile>& tiles,
                     std::vector<TileBufferDesc>& descriptions) {
  descriptions.resize(tiles.size());
  for (size_t i = 0; i < tiles.size(); ++i) {
    const TensorTile& tile = tiles[i];
    TileBufferDesc& description = descriptions[i];

    // The buffer has the extents `pitch`. In it, `bufferShape` are the extents of the tile with its
    // border and the rows that were kept from the tile before. All this begins at `dataOffset`.
    description.handle = tile.buffer;
    CopyExtents(GetPitch(network, tile), description.pitch);
    CopyExtents(GetBufferShape(tile), description.bufferShape);
    CopyExtents(tile.dataOffset, description.dataOffset);
    description.padding.assign(tile.padding.begin(), tile.padding.end());
    description.padMode = tile.padMode;
    description.padValue = tile.padValue;
    description.padEnable = tile.padEnable;

    // The whole tensor, and where in it the tile lies.
    description.tensorHandle = tile.streamed ? tile.tensorBuffer : kNoId;
    description.fullShape = network.GetFullShape(tile.tensor);
    GetDataOffsetInTensor(tile, description.offset);
  }
}

}  // namespace

void DescribeTiles(const NetworkInfo& network, const KernelOp& kernel, KernelTiles& tiles) {
  const TileJob& job = *kernel.job;
  DescribeBuffers(network, job.inputs, tiles.inputs);
  DescribeBuffers(network, job.outputs, tiles.outputs);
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
