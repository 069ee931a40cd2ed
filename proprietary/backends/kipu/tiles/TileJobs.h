#pragma once

#include <map>
#include <optional>

#include "proprietary/backends/kipu/KipuOp.h"
#include "proprietary/backends/kipu/MemCtrl.h"
#include "proprietary/backends/kipu/TileOps.h"

// Cuts a network into tiles that should fit in the chip's memory, and lists the copies, fills and
// kernels that process them.
//
// A fusion is a group of layers that run together: all of them process one tile, then all of them
// process the next one. Three words tell how a tensor reaches the kernels of a fusion:
//   streamed   It is copied tile by tile, to or from a buffer that has room for one tile.
//   preloaded  It is copied as a whole, to or from a buffer that should lie on the chip.
//   kept       Some rows of a tile are copied to a buffer of their own, because windows of the next
//              tile need them, too.

namespace quiren::kipu {

// The part of a tensor that an operation reads or writes in one tile of its fusion.
struct TensorTile {
  TensorTile() = default;
  // A tile without a border, in a buffer of the tile's size.
  TensorTile(Id id, Extents shape, Extents offset);

  Id tensor = kNoId;
  // The kernel reads or writes the tile in `buffer`. If the tensor is streamed or preloaded, its
  // data is copied between `buffer` and `tensorBuffer`, which holds the whole tensor. Otherwise,
  // the two ids are the same. EmitTileJobOps() sets them.
  Id buffer = kNoId, tensorBuffer = kNoId;
  // Which part of the tensor the tile is. Rows that were kept from the tile before don't count.
  TileExtents tileShape, tileOffset;
  TileExtents pitch;  // planned extents of `buffer`; GetPitch() has the real ones
  // Where the data that the kernel reads or writes begins in `buffer`. This data can begin with a
  // border and with rows that were kept from the tile before. The tile itself comes after them.
  TileExtents dataOffset;
  TileBorders padding;  // the border around the tile
  uint32_t padMode = kPadWithValue;
  int32_t padValue = 0;
  bool padEnable = false;  // whether the border has to be filled before the kernel runs
  // `loadData` tells how many rows were kept from the tile before, and lie in front of this tile.
  // `saveData` tells how many rows at the end of this tile are kept for the next one. Both have a
  // number for each dimension, of which at most one isn't 0: {0, 2, 0, 0} stands for 2 rows of an
  // image.
  TileExtents loadData, saveData;
  bool streamed = false;  // set together with `buffer`
  // Whether the tensor is preloaded, that is, copied as a whole. This is only final when `buffer`
  // is set. Before that, `true` is a request, and a tensor with `false` may still be preloaded.
  bool preload = false;
};

// What one operation does in one tile.
struct TileJob {
  uint32_t op = 0;  // the index of its layer
  // What the operation reads and writes in this tile: one TensorTile for each tensor in
  // NetworkInfo::GetLayerInputs() and GetLayerOutputs(), in the same order. Proprietary constants,
  // which the operation made for itself, are the last inputs.
  std::vector<TensorTile> inputs, outputs;
};

// How a tensor is cut into tiles.
struct ATTensorCfg {
  std::vector<uint32_t> vecTileNum;  // how many tiles it has in each dimension
  int32_t tileDirection = -1;        // the dimension along which tiles follow each other, or -1
  std::vector<TilePart> tileCfgs;    // the tiles, in the order in which they are processed
};

// A group of layers that run together, tile by tile. Layers ("ops") are named by their index.
struct OpFusionConfig {
  std::vector<uint32_t> ops;  // in the order of execution
  // `inputs` are the tensors that the fusion reads but doesn't compute, including constants.
  // `outputs` are the results that no layer of the fusion reads. `inputOps` are the layers that
  // read `inputs`, and `outputOps` those that compute `outputs`.
  std::vector<uint32_t> inputOps, outputOps;
  std::vector<Id> inputs, outputs;
  // For each tile, the jobs of the layers. A layer has no job in a tile that has no data for it.
  std::vector<std::vector<TileJob>> tileJobs;

  // How the automatic search has cut the fusion into tiles ("at" stands for automatic tiling).
  // These members stay empty if the tiles come from a developer's file. If the search found no
  // tiles, only `tileNum` is set, to 1.
  std::map<Id, Shape> basicTileShapes;  // the smallest tiles that the layers accept
  std::map<Id, Shape> atTileShapes;     // the tiles that were chosen for the inputs that are cut
  struct {
    std::vector<Id> tileInputs;  // the inputs that can be cut; the others are whole in each tile
    uint32_t tileNum = 0;
    std::vector<uint32_t> vecTileNum;  // how many tiles there are in each dimension
    std::map<Id, ATTensorCfg> atTensorCfgs;
  } atResult;

  // How large the buffers of each tensor must be. A buffer serves many tiles, so each `Shape` has
  // the largest extents that any of these tiles needs.
  std::map<Id, Shape> opShapes;                  // the buffers in which kernels find a tensor
  std::map<Id, Shape> pingPitches, pongPitches;  // the buffers for even and odd tiles
  std::map<Id, Shape> saveDataSizes;             // the largest TensorTile::saveData
  std::map<Id, uint64_t> preloadSizes;           // in bytes, for tensors that may be preloaded
  bool tiledIO = false;                          // whether an input or output is streamed
};

struct TileJobPlan {
  std::vector<OpFusionConfig> fusions;
  std::vector<std::unique_ptr<TileOp>> copyOps;  // copies, kernels and fills, in order
};

// Cuts each group of layers into tiles if possible, requests all buffers from `memory`, and lists
// the copies, fills and kernels that compute the tiles. Returns std::nullopt and logs the reason on
// failure, for example if an operation returned an impossible result, or if the developer's file of
// tiles doesn't fit the network.
//
// `copyOps` refer to buffers by id. Graph inputs, graph outputs and constants have memory of their
// own and are named by their tensor's id. Any other id is a memory request, which
// RunMemoryPlan(memory, l1Capacity, l2Capacity) places.
//
// Tests can call this without the chip's libraries. They provide a graph, and operations of their
// own:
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
