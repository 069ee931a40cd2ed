#pragma once

#include <map>
#include <span>

#include "compiler/graphite/SuperNode.h"

namespace quiren::compiler::graphite {

// Costs only depend on sums over the tiles, and those come from sums along each axis.
struct AxisSums {
  explicit AxisSums(const Ranges& tiles);
  AxisSums() = default;

  uint32_t count = 0, smallest = 0, largest = 0;
  uint64_t total = 0;               // positions in all tiles
  uint64_t total4 = 0, total8 = 0;  // when each takes a multiple of 4, or of 8
};
using TileSums = std::array<AxisSums, 4>;

// A layer of a supernode, as cost models see it. Constants have no tiles.
struct TiledLayer {
  const qir::Layer& layer;
  const TileSums& result;
  std::span<const TileSums> operands;
};

// What a layer has to do, whatever comes before it.
struct LayerWork {
  struct Operand {
    uint64_t bytes = 0;
    uint32_t distance = 0;  // how many layers earlier its producer works, 0 for one from outside
  };

  uint64_t parameterBytes = 0;
  uint64_t resultBytes = 0, largestTile = 0;
  llvm::SmallVector<Operand, 2> operands;
  llvm::SmallVector<uint32_t, 2> readers;  // how many layers later they work
  bool isOutput = false;                   // others read it, too
  uint64_t computing = 0;                  // nanoseconds
  uint64_t alone = 0;  // the same with all transfers, when nothing stays on the chip
  const qir::Layer* layer = nullptr;
};

inline constexpr uint64_t kInfeasible = ~uint64_t{0};

// What a backend says about plans for its accelerator.
class CostModel {
 public:
  virtual ~CostModel() = default;

  // Fills in what depends on the tiles: bytes and times. False when the layer can't be computed in
  // them.
  virtual bool Describe(const TiledLayer& layer, LayerWork& work) const = 0;

  // Nanoseconds for these layers, one after the other.
  virtual uint64_t GetLatency(std::span<const LayerWork> layers) = 0;

  // How many layers from this one on run in one go.
  virtual uint32_t GetFusionLength(const qir::Layer& first) const = 0;
};

// Describes a supernode to a cost model for many ways to cut it. Each axis is looked at by itself.
class CostSurvey {
 public:
  // Makes tiles of an axis that is so long: how a number says how many, or how large.
  using Splitter = Ranges (*)(uint32_t extent, uint32_t number);

  CostSurvey(const Tiler& tiler, const CostModel& model, const SuperNode& node, Splitter split)
      : tiler_(tiler), model_(model), node_(node), split_(split) {}

  // All members, with outputs cut by these numbers. Nothing when they can't be.
  std::optional<std::vector<LayerWork>> Describe(const Grid& numbers);

 private:
  // For each member its result, then its operands.
  using MemberSums = std::vector<llvm::SmallVector<AxisSums, 3>>;
  const std::optional<MemberSums>& GetSums(Axis axis, uint32_t number);

  const Tiler& tiler_;
  const CostModel& model_;
  const SuperNode& node_;
  const Splitter split_;
  std::array<std::map<uint32_t, std::optional<MemberSums>>, 4> sums_;  // by axis and number
};

}  // namespace quiren::compiler::graphite
