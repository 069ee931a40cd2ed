#pragma once

#include <map>
#include <optional>

#include "proprietary/backends/kipu/KipuOp.h"
#include "proprietary/backends/kipu/MemCtrl.h"
#include "proprietary/backends/kipu/TileOps.h"

// How a network is cut into tiles that fit in the chip's memory, and what is done for them.

namespace quiren::kipu {

// What an operation reads or writes of one tensor in one tile. Rows above `tileOffset` come from
// the tile before, as many as `loadData` says; `saveData` rows at the end are kept for the next.
struct TensorTile {
  TensorTile() = default;
  // In a buffer of its own size, without a border.
  TensorTile(Id id, Extents shape, Extents offset);

  Id tensor = kNoId;
  // Where the tile lies while the fusion runs, and where the whole tensor does. Known once the
  // fusions have their buffers.
  Id buffer = kNoId, tensorBuffer = kNoId;
  TileExtents tileShape, tileOffset;
  TileExtents pitch, dataOffset;  // the buffer's extents; where border, rows and tile begin in it
  TileBorders padding;
  uint32_t padMode = 0;
  int32_t padValue = 0;
  bool padEnable = false;
  TileExtents loadData, saveData;
  bool streamed = false;  // moves tile by tile; known with the buffers
  bool preload = false;   // is brought in whole; until there are buffers: should be
};

struct TileJob {
  uint32_t op = 0;
  std::vector<TensorTile> inputs, outputs;  // in the operation's order, its own constants last
};

// How a tensor is cut, in the order of the tiles.
struct ATTensorCfg {
  std::vector<uint32_t> vecTileNum;
  int32_t tileDirection = -1;  // the dimension along which tiles follow each other
  std::vector<TilePart> tileCfgs;
};

// Operations that run as one, tile by tile.
struct OpFusionConfig {
  std::vector<uint32_t> ops;                  // in the order of execution
  std::vector<uint32_t> inputOps, outputOps;  // that read and write what others know, too
  std::vector<Id> inputs, outputs;
  std::vector<std::vector<TileJob>> tileJobs;  // by tile

  // How the search came to these tiles.
  std::map<Id, Shape> basicTileShapes, atTileShapes;
  struct {
    std::vector<Id> tileInputs;  // that are cut
    uint32_t tileNum = 0;
    std::vector<uint32_t> vecTileNum;  // by dimension
    std::map<Id, ATTensorCfg> atTensorCfgs;
  } atResult;

  // What the tiles need of memory. Shapes are the largest of all tiles.
  std::map<Id, Shape> opShapes, pingPitches, pongPitches, saveDataSizes;
  std::map<Id, uint64_t> preloadSizes;  // in bytes, of what may be brought in whole
  bool tiledIO = false;                 // some input or output moves tile by tile
};

struct TileJobPlan {
  std::vector<OpFusionConfig> fusions;
  std::vector<std::unique_ptr<TileOp>> copyOps;  // copies, kernels and fills, in order
};

// Cuts the groups, asks `memory` for all buffers, and lists what is done. Nothing, and the reason
// in the log, when an operation or a file of tiles doesn't fit the network.
//
// A handle in the list is the id of a graph input, a graph output or a constant, which have memory
// of their own, or that of a request: RunMemoryPlan(memory, l1Capacity, l2Capacity) places it.
//
// No library of the chip takes part. A test brings a graph and operations of its own:
//
//   NetworkInfo network(graph);                  // then AddProprietaryConst, if they make any
//   KIPURuntimeConfig config;                    // sizes and alignments of L1 and L2
//   MemCtrl memory(network, config);
//   std::vector<KipuOp> operations(network.GetLayerCount());
//   operations[0].operation.reset(&convolution);  // its Release does nothing
//   operations[0].tiling = {.tileType = 2, ...};
//   auto plan = BuildTileJobs(memory, operations, {{0}, {1, 2}});
std::optional<TileJobPlan> BuildTileJobs(MemCtrl& memory, const std::vector<KipuOp>& operations,
                                         const std::vector<std::vector<uint32_t>>& groups);

}  // namespace quiren::kipu
