#include "proprietary/backends/kipu/tiles/KernelTiles.h"

namespace quiren::kipu {
namespace {

void Copy(Extents from, Shape& to) { to.assign(from.begin(), from.end()); }

void Describe(const NetworkInfo& network, const std::vector<TensorTile>& tiles,
              std::vector<TileBufferDesc>& described) {
  described.resize(tiles.size());
  for (size_t i = 0; i < tiles.size(); ++i) {
    const TensorTile& tile = tiles[i];
    TileBufferDesc& made = described[i];
    made.handle = tile.buffer;
    Copy(GetBufferShape(tile), made.bufferShape);
    Copy(GetPitch(network, tile), made.pitch);
    Copy(tile.dataOffset, made.dataOffset);
    made.padding.assign(tile.padding.begin(), tile.padding.end());
    made.padMode = tile.padMode;
    made.padValue = tile.padValue;
    made.padEnable = tile.padEnable;
    made.fullShape = network.GetFullShape(tile.tensor);
    made.tensorHandle = tile.streamed ? tile.tensorBuffer : kNoId;
    Copy(tile.tileOffset, made.offset);
    for (size_t d = 0; d < made.offset.size(); ++d) made.offset[d] -= tile.loadData[d];
  }
}

}  // namespace

void DescribeTiles(const NetworkInfo& network, const KernelOp& kernel, KernelTiles& tiles) {
  const TileJob& job = *kernel.job;
  Describe(network, job.inputs, tiles.inputs);
  Describe(network, job.outputs, tiles.outputs);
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

// In place, rows are as long as those of the whole tensor.
Extents GetPitch(const NetworkInfo& network, const TensorTile& tile) {
  return tile.buffer == tile.tensor ? Extents(network.GetShape(tile.tensor)) : Extents(tile.pitch);
}

}  // namespace quiren::kipu
