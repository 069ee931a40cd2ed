#pragma once

#include <map>
#include <span>

#include "compiler/graphite/SuperNode.h"

namespace quiren::compiler::graphite {

// The number of tiles along one axis of a tensor, and the sums of their sizes. For instance, two
// tiles of 51 rows have a `total` of 102 rows. Cost models compute costs from these sums, without a
// look at each tile: the number of elements in all tiles is the product of `total` along the four
// axes.
struct AxisSums {
  explicit AxisSums(const Ranges& tiles);
  AxisSums() = default;

  uint32_t count = 0;                  // tiles along the axis
  uint32_t smallest = 0, largest = 0;  // of the tiles' sizes
  uint64_t total = 0;                  // sum of the sizes
  uint64_t totalAlignedTo4 = 0;        // sum of the sizes, each rounded up to a multiple of 4
  uint64_t totalAlignedTo8 = 0;        // sum of the sizes, each rounded up to a multiple of 8
};
using TileSums = std::array<AxisSums, 4>;  // by axis

// A layer of a supernode, and the tiles of its result and of its operands. Tiles of constants
// aren't counted.
struct TiledLayer {
  const qir::Layer& layer;
  const TileSums& result;
  std::span<const TileSums> operands;
};

// What an accelerator has to do for a layer of a supernode, in all tiles together. The bytes of an
// operand count even if an earlier layer has left the operand on the chip. Only
// CostModel::GetLatency takes into account which data are on the chip already.
struct LayerWork {
  struct Operand {
    uint64_t bytes = 0;
    uint32_t distance = 0;  // how many layers earlier its producer is; 0: outside the supernode
  };

  uint64_t parameterBytes = 0;  // weights and other data that are read besides `operands`
  uint64_t resultBytes = 0;
  uint64_t largestTile = 0;  // bytes of the result's largest tile
  llvm::SmallVector<Operand, 2> operands;
  llvm::SmallVector<uint32_t, 2> readers;  // for each reader: how many layers later it is
  bool isOutput = false;                   // layers outside the supernode read the result
  uint64_t computingNanoseconds = 0;       // without transfers
  // The time with all transfers, if the layer is computed by itself: no operand is on the chip yet,
  // and the result doesn't stay there. Some cost models don't set this time.
  uint64_t isolatedNanoseconds = 0;
  const qir::Layer* layer = nullptr;
};

// The latency of a plan that can't be carried out.
inline constexpr uint64_t kInfeasible = ~uint64_t{0};

// Estimates how long an accelerator takes to compute layers in tiles. Its backend derives from this
// class: see Target::MakeCostModel.
class CostModel {
 public:
  virtual ~CostModel() = default;

  // Sets the bytes and times in `work`. Returns false if the model knows that the accelerator can't
  // compute the layer in these tiles.
  virtual bool Describe(const TiledLayer& layer, LayerWork& work) const = 0;

  // Returns how many nanoseconds it takes to compute `layers` one after the other. These are all
  // layers of a supernode, or only the last ones.
  virtual uint64_t GetLatency(std::span<const LayerWork> layers) = 0;

  // Returns how many layers, from `first` on, the accelerator computes in one go. The result of the
  // last one is stored in memory. The result of an earlier one is only stored if a layer outside
  // this group reads it. Returns 0 or 1 if `first` runs alone.
  virtual uint32_t GetFusionLength(const qir::Layer& first) const = 0;
};

// Finds out what a supernode costs when it is cut in many different ways. Keeps the AxisSums that
// it has computed, since many grids cut an axis in the same way.
class CostSurvey {
 public:
  // A function that cuts an axis of `extent` positions into tiles. Some Splitters expect the number
  // of tiles as `countOrSize`, others the size of a tile.
  using Splitter = Ranges (*)(uint32_t extent, uint32_t countOrSize);

  CostSurvey(const Tiler& tiler, const CostModel& model, const SuperNode& node, Splitter split)
      : tiler_(tiler), model_(model), node_(node), split_(split) {}

  // Returns the work for each member if the supernode is cut into tiles. `countsOrSizes` has a
  // number for each axis: the number of tiles, or the size of a tile, whichever the Splitter of
  // this CostSurvey expects. All members must allow these cuts: see Tiler::CanTile. Returns
  // std::nullopt if, for instance, the cost model refuses the tiles.
  std::optional<std::vector<LayerWork>> Describe(const Grid& countsOrSizes);

 private:
  // For each layer of the supernode, the AxisSums of its tensors along one axis: first for the
  // layer's result, then for each operand. A layer has an empty list if no output of the supernode
  // depends on it.
  using SumsByLayer = std::vector<llvm::SmallVector<AxisSums, 3>>;
  // Cuts the supernode into tiles along `axis`, and returns the summed sizes of the tiles for each
  // layer. `countOrSize` is the number of tiles or the size of a tile, whichever `split_` expects.
  // Remembers the sums for the next call. Returns std::nullopt if the outputs get different numbers
  // of tiles, or no tiles.
  const std::optional<SumsByLayer>& GetSums(Axis axis, uint32_t countOrSize);
  // Computes what GetSums returns: the summed sizes of the tiles along `axis`, for each layer.
  // `cutOutput` returns the tiles of an output of the supernode.
  std::optional<SumsByLayer> ComputeSums(Axis axis, WantedRanges cutOutput) const;
  // Returns the summed sizes of the tiles for each tensor of one layer: first for the layer's
  // result, then for each operand. Each tensor has a sum for each axis.
  static llvm::SmallVector<TileSums, 4> GetSumsOfLayer(
      size_t layer, const std::array<const SumsByLayer*, 4>& sumsByAxis);

  const Tiler& tiler_;
  const CostModel& model_;
  const SuperNode& node_;
  const Splitter split_;
  std::array<std::map<uint32_t, std::optional<SumsByLayer>>, 4> sums_;  // by axis and countOrSize
};

}  // namespace quiren::compiler::graphite
