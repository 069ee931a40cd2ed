#include <optional>

#include "common/Log.h"
#include "compiler/directcouple/DirectCouple.h"
#include "compiler/graphite/Agents.h"

// Agents that search for plans themselves.

namespace quiren::compiler::graphite {

using qir::Dimensions;
using qir::Layer;

namespace {

using AxisFlags = std::array<bool, 4>;  // by axis: whether it can be cut

// The layers of a graph by position. Keeps for each what agents ask about again and again.
class LayerTable {
 public:
  LayerTable(const Tiler& tiler, qir::Graph& graph) {
    for (Layer& layer : graph) {
      Entry& entry = entries_.emplace_back();
      layers_.push_back(&layer);
      if (const auto* group = layer.annotations.Find("groupId")) entry.group = group->integer;
      for (const Axis axis : {Dimensions::H, Dimensions::W, Dimensions::C}) {
        entry.canTile[axis] = tiler.CanTile(layer, axis);
      }
    }
  }

  size_t size() const { return layers_.size(); }
  Layer& operator[](size_t i) const { return *layers_[i]; }
  llvm::ArrayRef<Layer*> GetLayers(size_t begin, size_t end) const {
    return llvm::ArrayRef(layers_).slice(begin, end - begin);
  }
  bool HaveSameGroup(size_t a, size_t b) const { return entries_[a].group == entries_[b].group; }

  // Clears the axes that layer `i` can't be cut along, or where it is shorter than `smallestTile`.
  // Returns false if no axis is left.
  bool Narrow(size_t i, AxisFlags& axes, const Grid& smallestTile) const {
    const Entry& entry = entries_[i];
    if (!llvm::is_contained(entry.canTile, true)) return false;
    const Dimensions& dims = layers_[i]->GetOutput()->shape;
    for (size_t axis = 0; axis < 4; ++axis) {
      axes[axis] = axes[axis] && entry.canTile[axis] && smallestTile[axis] <= dims[axis];
    }
    return llvm::is_contained(axes, true);
  }

 private:
  struct Entry {
    AxisFlags canTile = {};
    std::optional<int64_t> group = {};
  };
  std::vector<Layer*> layers_;
  std::vector<Entry> entries_;
};

// Cuts an axis into `count` tiles.
Ranges SplitAxis(uint32_t extent, uint32_t count) {
  return MakeRanges(SplitLargerFirst(extent, count));
}

// What the layers from `begin` to `end` cost in each grid.
//
// The work for a layer only depends on the layers behind it. So when a search begins again at a
// later layer, but ends at the same one, this class already knows the work for all layers.
class RunCosts {
 public:
  RunCosts(const Tiler& tiler, CostModel& model, const LayerTable& layers, size_t begin, size_t end)
      : begin(begin),
        end(end),
        node_(layers.GetLayers(begin, end)),
        model_(model),
        survey_(tiler, model, node_, SplitAxis) {
    for (size_t i = begin, member = 0; i < end; ++i) {
      members_.push_back(member);
      if (!layers[i].Is<qir::OutputLayer>()) ++member;
    }
  }

  // Returns the extents of the last layer's result.
  const Dimensions& GetResultDims() const { return node_.members.back().layer->GetOutput()->shape; }

  // Returns the latency of the layers from `first` on.
  uint64_t GetLatency(size_t first, const Grid& grid) {
    auto [works, isNew] = works_.try_emplace(grid);
    if (isNew) works->second = survey_.Describe(grid);
    if (!works->second) return kInfeasible;
    return model_.GetLatency(std::span(*works->second).subspan(members_[first - begin]));
  }

  const size_t begin, end;

 private:
  const SuperNode node_;
  CostModel& model_;
  CostSurvey survey_;
  std::vector<size_t> members_;  // for each layer from `begin` on: its position in `node_`
  std::map<Grid, std::optional<std::vector<LayerWork>>> works_;
};

// Returns the grid in which the layers from `first` on take the least time. Tries more and more
// tiles, in multiples of `cores`, until there are enough, or several attempts in a row have brought
// nothing.
Grid FindGrid(RunCosts& costs, size_t first, const AxisFlags& axes, const Grid& smallestTile,
              uint32_t cores) {
  constexpr int kPatience = 10;  // attempts in a row that may bring nothing
  constexpr uint32_t kEnoughTiles = 12;
  Grid best = {1, 1, 1, 1};
  uint64_t bestLatency = costs.GetLatency(first, best);
  int patience = kPatience;
  for (uint32_t tiles = 1; patience > 0 && tiles <= kEnoughTiles;) {
    tiles = (tiles + cores) / cores * cores;  // the next multiple
    const Grid grid = ChooseGrid(costs.GetResultDims(), axes, smallestTile, tiles);
    const uint64_t latency = CountTiles(grid) == 1 ? kInfeasible : costs.GetLatency(first, grid);
    if (latency == kInfeasible) break;
    if (latency < bestLatency) {
      best = grid;
      bestLatency = latency;
      patience = kPatience;
    } else {
      --patience;
    }
  }
  return best;
}

}  // namespace

void NDFAgent::Run() {
  const NDFConfig config = orders.ndf.value_or(NDFConfig());
  const auto smallestTile = ParseTileString(config.minTile);
  if (!smallestTile) return LogError("GNO NDFAgent Abort: Invalid USI.");
  PlanGreedily(*smallestTile, config.maxFusionLength, /*skipsOutputs=*/true);
}

void NDFAgent::PlanGreedily(const Grid& smallestTile, uint32_t longestRun, bool skipsOutputs) {
  if (!model) return;
  const LayerTable layers(tiler, graph);
  // Returns the end of the longest run from `begin` on that can be cut. Leaves those `axes` that
  // all of its layers can be cut along.
  const auto findEnd = [&](size_t begin, AxisFlags& axes) {
    size_t i = begin;
    for (; i < layers.size() && i - begin < longestRun; ++i) {
      if (i != begin && skipsOutputs && layers[i].Is<qir::OutputLayer>()) continue;
      AxisFlags narrowed = axes;
      if (!layers.Narrow(i, narrowed, smallestTile) || !layers.HaveSameGroup(begin, i) ||
          IsPlanned(layers[i])) {
        break;
      }
      axes = narrowed;
    }
    return i;
  };

  std::optional<RunCosts> costs;
  for (size_t begin = 0; begin < layers.size();) {
    AxisFlags axes = {false, true, true, false};
    const size_t end = findEnd(begin, axes);
    if (end - begin > 1) {
      if (!costs || costs->end != end) costs.emplace(tiler, *model, layers, begin, end);
      const Grid grid = FindGrid(*costs, begin, axes, smallestTile, GetNumCores());
      const auto split = [&](const Layer& layer, Axis axis) {
        return SplitAxis(layer.GetOutput()->shape[axis], grid[axis]);
      };
      if (CountTiles(grid) > 1 && Plan(SuperNode(layers.GetLayers(begin, end)), split)) {
        begin = end;
        continue;
      }
    }
    // Try again from a later layer. If a run has full length, the next one will also end later, and
    // its costs must be found anew for hardly different layers. Skipping a hundredth saves time.
    const bool hasFullLength = end - begin == longestRun;
    begin += hasFullLength ? std::max(longestRun / 100, 1u) : 1;
  }
}

void DCAgent::Run() {
  if (!options.parsed.Given("direct-couple")) {
    return LogError(
        "DCAgent Abort: DCAgent can only enabled if and only if direct couple is enabled.");
  }
  if (!orders.directCouple) return LogError("DCAgent Abort: No found USO.");
  if (!CheckCouples(*orders.directCouple) ||
      !llvm::all_of(orders.directCouple->couples,
                    [&](const auto& couple) { return PlanCouple(couple); })) {
    plans.clear();
    return LogError("DCAgentAbort: Woring configuration.");
  }
  const NDFConfig config;
  PlanGreedily(*ParseTileString(config.minTile), config.maxFusionLength, /*skipsOutputs=*/false);
}

bool DCAgent::CheckCouples(const DirectCoupleOrder& order) const {
  for (size_t i = 0; i < order.couples.size(); ++i) {
    const auto& [frontId, backId, tilings] = order.couples[i];
    if (!FindLayer(frontId)) {
      return Fail("DCAgent abort: Given frontId {} is not found.", frontId);
    }
    if (!FindLayer(backId)) return Fail("DCAgent abort: Given backId {} is not found.", backId);
    for (const DirectCoupleOrder::Couple& earlier : llvm::ArrayRef(order.couples).take_front(i)) {
      if (frontId <= earlier.backId && earlier.frontId <= backId) {
        return Fail("DCAent abort: Given DirectCouple configuration has overlaped.");
      }
    }
  }
  return true;
}

bool DCAgent::PlanCouple(const DirectCoupleOrder::Couple& couple) {
  SuperNode node(GetLayersBetween(*FindLayer(couple.frontId), *FindLayer(couple.backId)));
  return Plan(std::move(node), [&](const Layer& layer, Axis axis) {
    const auto tiling =
        llvm::find_if(couple.tilings, [&](const DirectCoupleOrder::Tiling& candidate) {
          return candidate.layerId == GetOperation(layer);
        });
    if (tiling == couple.tilings.end()) return Ranges();
    if (axis == Dimensions::H) return MakeRanges(tiling->hSizes);
    if (axis == Dimensions::W) return MakeRanges(tiling->wSizes);
    return MakeRanges(layer.GetOutput()->shape[axis]);  // N and C stay whole
  });
}

namespace {

// Returns how many weights a convolution has for each position of its window. When a supernode has
// several convolutions, their weights are loaded again for every tile. Returns 0 for other layers,
// and for windows of a single pixel, which don't count.
uint64_t GetReloadedWeights(const Layer& layer) {
  if (!layer.Is<qir::Conv2DBase>()) return 0;
  constexpr uint32_t kFilter = 1;  // position of the operand
  const Dimensions& filter = layer.GetInput(kFilter)->shape;
  if (filter.GetRank() != 4) return 0;
  if (uint64_t{filter[Dimensions::H]} * filter[Dimensions::W] == 1) return 0;
  return uint64_t{filter[Dimensions::N]} * filter[Dimensions::C];
}

// Returns the end of the longest run from `begin` on that several cores can share. Leaves those
// `axes` that all of its layers can be cut along.
size_t FindSharedEnd(const LayerTable& layers, size_t begin, uint32_t longestRun,
                     const Grid& smallestTile, AxisFlags& axes) {
  constexpr uint64_t kManyWeights = 1000;
  uint64_t convolutions = 0, weights = 0;
  size_t i = begin;
  for (; i < layers.size() && i - begin < longestRun; ++i) {
    const Layer& layer = layers[i];

    // Several convolutions with many weights aren't worth sharing together.
    const uint64_t reloaded = GetReloadedWeights(layer);
    convolutions += reloaded != 0;
    weights += reloaded;
    if (convolutions >= 2 && weights > kManyWeights) break;

    if (i != begin && layer.Is<qir::OutputLayer>()) continue;
    AxisFlags narrowed = axes;
    // A convolution reads all channels of the layer before it, which must not be shared out then.
    if (i != begin && layer.Is<qir::Conv2DLayer, qir::TransposeConv2DLayer>()) {
      narrowed[Dimensions::C] = false;
    }
    if (!layers.Narrow(i, narrowed, smallestTile) || !layers.HaveSameGroup(begin, i)) break;
    axes = narrowed;
  }
  return i;
}

}  // namespace

void SMPAgent::Run() {
  const uint32_t cores = GetNumCores();
  if (cores == 1) return;
  const SMPConfig config = orders.smp.value_or(SMPConfig());
  const auto smallestTile = ParseTileString(config.minTile);
  if (!smallestTile) return LogError("GNO SMPAgent Abort: Invalid USI.");
  const uint32_t longestRun = config.fusion ? config.maxFusionLength : 1;
  const uint32_t granule = config.unalignedChannels ? 1 : config.channelGranule;

  const LayerTable layers(tiler, graph);
  for (size_t begin = 0; begin < layers.size();) {
    AxisFlags axes = {false, true, true, true};
    size_t end = FindSharedEnd(layers, begin, longestRun, *smallestTile, axes);
    if (config.fusion && model && end != begin) {
      end = std::min<size_t>(end, begin + std::max(1u, model->GetFusionLength(layers[begin])));
    }

    // Make a tile for each core.
    SuperNode node(layers.GetLayers(begin, end));
    if (!node.members.empty()) {
      const Dimensions& result = node.members.back().layer->GetOutput()->shape;
      const Grid grid = ChooseGrid(result, axes, *smallestTile, cores);
      const auto split = [&](const Layer& layer, Axis axis) {
        return MakeRanges(SplitWithGranule(layer.GetOutput()->shape[axis],
                                           axis == Dimensions::C ? granule : 1, grid[axis]));
      };
      if (CountTiles(grid) > 1 && Plan(std::move(node), split)) {
        begin = end;
        continue;
      }
    }
    ++begin;
  }
}

}  // namespace quiren::compiler::graphite
