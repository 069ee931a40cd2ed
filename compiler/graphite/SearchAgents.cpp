#include <optional>

#include "common/Log.h"
#include "compiler/directcouple/DirectCouple.h"
#include "compiler/graphite/Agents.h"

// Agents that search for plans themselves. They look for runs of layers that should be computed
// together: such a run becomes a supernode, in which each tile goes through all layers before the
// next one begins. Log texts call a caller's orders USI or USO.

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

// Returns the grid, that is, the number of tiles along each axis, in which the layers from `first`
// on take the least time. Tries grids with more and more tiles, usually multiples of `cores`. Stops
// when no axis can be cut, when a grid isn't possible, when it has tried a number above
// kEnoughTiles, or when kPatience grids in a row were no better than the best one so far.
Grid FindGrid(RunCosts& costs, size_t first, const AxisFlags& axes, const Grid& smallestTile,
              uint32_t cores) {
  constexpr int kPatience = 10;  // how many grids in a row may be no better
  constexpr uint32_t kEnoughTiles = 12;
  Grid best = {1, 1, 1, 1};
  uint64_t bestLatency = costs.GetLatency(first, best);
  int patience = kPatience;
  uint32_t tiles = std::max(cores, 2u);
  while (patience > 0) {
    const Grid grid = ChooseGrid(costs.GetResultDims(), axes, smallestTile, tiles);
    if (CountTiles(grid) == 1) break;  // no axis can be cut
    const uint64_t latency = costs.GetLatency(first, grid);
    if (latency == kInfeasible) break;

    if (latency < bestLatency) {
      best = grid;
      bestLatency = latency;
      patience = kPatience;
    } else {
      --patience;
    }
    if (tiles > kEnoughTiles) break;
    tiles += cores;
  }
  return best;
}

// Returns the end of the longest run of layers from `begin` on that can be cut along a common axis.
// In the end, only those `axes` are true along which all layers of the run can be cut. All layers
// of the run have the same "groupId", and none is part of a plan already, which `isPlanned` tells.
// With `skipsOutputs`, the run can go on behind an OutputLayer.
size_t FindTileableEnd(const LayerTable& layers, size_t begin, uint32_t longestRun,
                       const Grid& smallestTile, bool skipsOutputs,
                       llvm::function_ref<bool(const Layer&)> isPlanned, AxisFlags& axes) {
  size_t i = begin;
  for (; i < layers.size() && i - begin < longestRun; ++i) {
    if (i != begin && skipsOutputs && layers[i].Is<qir::OutputLayer>()) continue;
    if (!layers.HaveSameGroup(begin, i) || isPlanned(layers[i])) break;
    AxisFlags narrowed = axes;
    if (!layers.Narrow(i, narrowed, smallestTile)) break;
    axes = narrowed;
  }
  return i;
}

}  // namespace

void NDFAgent::Run() {
  const NDFConfig config = orders.ndf.value_or(NDFConfig());
  const auto smallestTile = ParseTileString(config.minTile);
  if (!smallestTile) return LogError("GNO NDFAgent Abort: Invalid USI.");
  PlanGreedily(*smallestTile, config.maxFusionLength, /*skipsOutputs=*/true);
}

// Goes through the graph, and makes a supernode of each run of layers that takes less time in
// tiles. A run is as long as possible: all of its layers must allow cuts along a common axis.
void NDFAgent::PlanGreedily(const Grid& smallestTile, uint32_t longestRun, bool skipsOutputs) {
  if (!model) return;
  const LayerTable layers(tiler, graph);
  const auto isPlanned = [this](const Layer& layer) { return IsPlanned(layer); };
  std::optional<RunCosts> costs;  // of the run that was looked at last
  for (size_t begin = 0; begin < layers.size();) {
    AxisFlags axes = {false, true, true, false};
    const size_t end =
        FindTileableEnd(layers, begin, longestRun, smallestTile, skipsOutputs, isPlanned, axes);

    // Make a supernode of the run if it takes less time in several tiles. If the last run ended at
    // the same layer, its costs can be used again.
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

    // Otherwise begin the next run at the next layer. After a run of full length, the next one can
    // end later, and needs new costs. To save time, skip a hundredth of the layers then: runs that
    // begin so close to each other hardly differ.
    const bool hasFullLength = end - begin == longestRun;
    begin += hasFullLength ? std::max(longestRun / 100, 1u) : 1;
  }
}

// Makes the supernodes that the caller has ordered for direct couple: the layers that exchange
// tiles with the camera's image processor. Then looks for supernodes among the other layers, as
// NDFAgent does.
void DCAgent::Run() {
  if (!options.parsed.Given("direct-couple")) {
    return LogError(
        "DCAgent Abort: DCAgent can only enabled if and only if direct couple is enabled.");
  }
  if (!orders.directCouple) return LogError("DCAgent Abort: No found USO.");

  // Make the supernodes that the order lists. It calls them couples.
  if (!CheckCouples(*orders.directCouple) ||
      !llvm::all_of(orders.directCouple->couples,
                    [&](const auto& couple) { return PlanCouple(couple); })) {
    plans.clear();
    return LogError("DCAgentAbort: Woring configuration.");
  }

  // Look for supernodes among the layers that are left, with the settings that NDFAgent has by
  // default.
  const NDFConfig config;
  PlanGreedily(*ParseTileString(config.minTile), config.maxFusionLength, /*skipsOutputs=*/false);
}

// Returns whether the order can be carried out. It lists couples: runs of layers, each given by the
// ids of the first and the last layer. These two must exist, and no layer may belong to two
// couples.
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

// Plans a supernode that exchanges tiles with the image processor. The order has the sizes of the
// tiles along H and W for each layer whose result leaves the supernode.
bool DCAgent::PlanCouple(const DirectCoupleOrder::Couple& couple) {
  SuperNode node(GetLayersBetween(*FindLayer(couple.frontId), *FindLayer(couple.backId)));
  // Plan calls this lambda to find out into which tiles the result of a layer is cut along an axis.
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

// Returns how many weights a convolution has for each position of its window. Returns 0 for other
// layers, and for windows of a single pixel: these don't count for the limit in FindSharedEnd.
uint64_t CountWeightsPerPosition(const Layer& layer) {
  if (!layer.Is<qir::Conv2DBase>()) return 0;
  constexpr uint32_t kFilter = 1;  // position of the operand
  const Dimensions& filter = layer.GetInput(kFilter)->shape;
  if (filter.GetRank() != 4) return 0;
  if (uint64_t{filter[Dimensions::H]} * filter[Dimensions::W] == 1) return 0;
  return uint64_t{filter[Dimensions::N]} * filter[Dimensions::C];
}

// Returns the end of the longest run of layers from `begin` on that several cores can share: each
// core computes a part of all results. In the end, only those `axes` are true along which all
// layers of the run can be cut.
size_t FindSharedEnd(const LayerTable& layers, size_t begin, uint32_t longestRun,
                     const Grid& smallestTile, AxisFlags& axes) {
  constexpr uint64_t kMaxWeights = 1000;  // for each position of the windows
  uint64_t convolutions = 0, weights = 0;
  size_t i = begin;
  for (; i < layers.size() && i - begin < longestRun; ++i) {
    const Layer& layer = layers[i];

    // Rule: several convolutions in a run may have at most kMaxWeights together. Those with windows
    // of a single pixel don't count. For instance, 3 x 3 convolutions from 16 to 32 channels and
    // back have 2 * 16 * 32 = 1024, so the run ends before the second one.
    const uint64_t layerWeights = CountWeightsPerPosition(layer);
    if (layerWeights != 0) ++convolutions;
    weights += layerWeights;
    if (convolutions >= 2 && weights > kMaxWeights) break;

    // OutputLayers compute nothing. They may stand within a run, but not at its beginning.
    if (i != begin && layer.Is<qir::OutputLayer>()) continue;

    AxisFlags narrowed = axes;
    // A convolution reads all channels of the layer before it. So if that layer is in the run, no
    // core may compute only some of its channels.
    if (i != begin && layer.Is<qir::Conv2DLayer, qir::TransposeConv2DLayer>()) {
      narrowed[Dimensions::C] = false;
    }

    // Stop if no axis is left, or if the layer has to run in another group than the first one.
    if (!layers.Narrow(i, narrowed, smallestTile) || !layers.HaveSameGroup(begin, i)) break;
    axes = narrowed;
  }
  return i;
}

// Returns how many layers, from `first` on, a single command computes. SMPAgent shares no more
// layers than that among the cores at a time.
size_t CountLayersOfCommand(CostModel& model, const Layer& first) {
  return std::max(1u, model.GetFusionLength(first));
}

}  // namespace

// Shares the layers of the graph among the cores of an accelerator. Looks for runs of layers that
// can be cut, and makes a tile for each core.
void SMPAgent::Run() {
  const uint32_t cores = GetNumCores();
  if (cores == 1) return;
  const SMPConfig config = orders.smp.value_or(SMPConfig());
  const auto smallestTile = ParseTileString(config.minTile);
  if (!smallestTile) return LogError("GNO SMPAgent Abort: Invalid USI.");
  // Without `fusion`, each layer is shared by itself.
  const uint32_t longestRun = config.fusion ? config.maxFusionLength : 1;
  // If channels are cut, each tile but the last has a multiple of this number.
  const uint32_t channelGranule = config.unalignedChannels ? 1 : config.channelGranule;

  const LayerTable layers(tiler, graph);
  for (size_t begin = 0; begin < layers.size();) {
    AxisFlags axes = {false, true, true, true};
    size_t end = FindSharedEnd(layers, begin, longestRun, *smallestTile, axes);
    // Share no more layers at a time than a single command computes.
    if (config.fusion && model && end != begin) {
      end = std::min(end, begin + CountLayersOfCommand(*model, layers[begin]));
    }

    // Make at most one tile for each core.
    SuperNode node(layers.GetLayers(begin, end));
    if (!node.members.empty()) {
      const Dimensions& result = node.members.back().layer->GetOutput()->shape;
      const Grid grid = ChooseGrid(result, axes, *smallestTile, cores);
      const auto split = [&](const Layer& layer, Axis axis) {
        const uint32_t granule = axis == Dimensions::C ? channelGranule : 1;
        return MakeRanges(SplitWithGranule(layer.GetOutput()->shape[axis], granule, grid[axis]));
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
