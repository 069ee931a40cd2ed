#pragma once

#include <map>
#include <span>

#include "compiler/graphite/SuperNode.h"

namespace quiren::compiler::graphite {

// What costs depend on: the sizes of all tiles along one axis, added up. A tensor's elements in all
// tiles are the product of its totals along the four axes, so nobody has to look at each tile.
struct AxisSums {
  explicit AxisSums(const Ranges& tiles);
  AxisSums() = default;

  uint32_t count = 0;                  // tiles along the axis
  uint32_t smallest = 0, largest = 0;  // size of a tile
  uint64_t total = 0;                  // sum of the sizes
  uint64_t total4 = 0, total8 = 0;     // the same, each size rounded up to a multiple of 4, or of 8
};
using TileSums = std::array<AxisSums, 4>;  // by axis

// A layer of a supernode, and the tiles of its result and of its operands. Constants have no tiles.
struct TiledLayer {
  const qir::Layer& layer;
  const TileSums& result;
  std::span<const TileSums> operands;
};

// What an accelerator has to do for a layer of a supernode, in all tiles together. This doesn't
// depend on the layers before it: CostModel::GetLatency finds out which data are on the chip
// already.
struct LayerWork {
  struct Operand {
    uint64_t bytes = 0;
    uint32_t distance = 0;  // how many layers earlier its producer is; 0: outside the supernode
  };

  uint64_t parameterBytes = 0;  // weights and whatever else is read besides operands
  uint64_t resultBytes = 0;
  uint64_t largestTile = 0;  // bytes of the result's largest tile
  llvm::SmallVector<Operand, 2> operands;
  llvm::SmallVector<uint32_t, 2> readers;  // for each reader: how many layers later it is
  bool isOutput = false;                   // layers outside the supernode read the result
  uint64_t computing = 0;                  // nanoseconds, without transfers
  uint64_t alone = 0;  // nanoseconds with all transfers, when no data stay on the chip
  const qir::Layer* layer = nullptr;
};

// The latency of a plan that can't be carried out.
inline constexpr uint64_t kInfeasible = ~uint64_t{0};

// Estimates how long an accelerator takes to compute layers in tiles. Its backend derives from this
// class: see Target::MakeCostModel.
class CostModel {
 public:
  virtual ~CostModel() = default;

  // Sets the bytes and times in `work`. Returns false if the accelerator can't compute the layer in
  // these tiles.
  virtual bool Describe(const TiledLayer& layer, LayerWork& work) const = 0;

  // Returns how many nanoseconds these layers take, one after the other.
  virtual uint64_t GetLatency(std::span<const LayerWork> layers) = 0;

  // Returns how many layers, from `first` on, the accelerator computes in one go. Of their results,
  // only the last one is stored in memory, and those that other layers read as well.
  virtual uint32_t GetFusionLength(const qir::Layer& first) const = 0;
};

// Describes a supernode to a cost model for many ways to cut it. It remembers what it has found out
// about each axis, so hundreds of grids take little more time than the few ways to cut each axis.
class CostSurvey {
 public:
  // Cuts an axis of `extent` positions. A splitter decides what `number` means: how many tiles
  // there are, or how large they are.
  using Splitter = Ranges (*)(uint32_t extent, uint32_t number);

  CostSurvey(const Tiler& tiler, const CostModel& model, const SuperNode& node, Splitter split)
      : tiler_(tiler), model_(model), node_(node), split_(split) {}

  // Lets the splitter cut all outputs, with one of the `numbers` for each axis, and returns the
  // work for each member. Returns std::nullopt if the supernode can't be computed like this.
  std::optional<std::vector<LayerWork>> Describe(const Grid& numbers);

 private:
  // For each member the sums of its result, then those of its operands. None if nobody reads the
  // result.
  using MemberSums = std::vector<llvm::SmallVector<AxisSums, 3>>;
  // Returns std::nullopt if the axis can't be cut like this.
  const std::optional<MemberSums>& GetSums(Axis axis, uint32_t number);

  const Tiler& tiler_;
  const CostModel& model_;
  const SuperNode& node_;
  const Splitter split_;
  std::array<std::map<uint32_t, std::optional<MemberSums>>, 4> sums_;  // by axis and number
};

}  // namespace quiren::compiler::graphite
