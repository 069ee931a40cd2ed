#include <optional>

#include "common/Log.h"
#include "compiler/directcouple/DirectCouple.h"
#include "compiler/graphite/Agents.h"

// Agents that search for plans themselves. They look for runs of layers that should be computed
// together: such a run becomes a supernode, in which each tile goes through all layers. The caller
// can give them instructions, which are called orders. Log texts call these USI, or USO if they are
// for DCAgent.

namespace quiren::compiler::graphite {

using qir::Dimensions;
using qir::Layer;

namespace {

using AxisFlags = std::array<bool, 4>;  // by axis: whether it can be cut

// The layers of a graph by position. Keeps for each what agents ask about again and again.
class LayerTable {
 public:
  // A layer is only cut along axes that have at least `minSizeToCut` positions in its result.
  LayerTable(const Tiler& tiler, qir::Graph& graph, const Grid& minSizeToCut) {
    for (Layer& layer : graph) {
      Entry& entry = entries_.emplace_back();
      layers_.push_back(&layer);
      if (const auto* group = layer.annotations.Find("groupId")) entry.group = group->integer;
      for (const Axis axis : {Dimensions::H, Dimensions::W, Dimensions::C}) {
        entry.canCut[axis] =
            tiler.CanTile(layer, axis) && minSizeToCut[axis] <= layer.GetOutput()->shape[axis];
      }
    }
  }
  // Notes that the layers for which `isExcluded` returns true can't be cut.
  void Exclude(llvm::function_ref<bool(const Layer&)> isExcluded) {
    for (size_t i = 0; i < size(); ++i) {
      if (isExcluded(*layers_[i])) entries_[i].canCut = {};
    }
  }

  size_t size() const { return layers_.size(); }
  Layer& operator[](size_t i) const { return *layers_[i]; }
  llvm::ArrayRef<Layer*> GetLayers(size_t begin, size_t end) const {
    return llvm::ArrayRef(layers_).slice(begin, end - begin);
  }
  bool HaveSameGroup(size_t a, size_t b) const { return entries_[a].group == entries_[b].group; }

  // Returns those of `axes` along which layer `i` can be cut, or std::nullopt if there are none.
  std::optional<AxisFlags> KeepCuttable(AxisFlags axes, size_t i) const {
    for (size_t axis = 0; axis < 4; ++axis) axes[axis] = axes[axis] && entries_[i].canCut[axis];
    if (!llvm::is_contained(axes, true)) return std::nullopt;
    return axes;
  }

 private:
  struct Entry {
    AxisFlags canCut = {};
    std::optional<int64_t> group = {};
  };
  std::vector<Layer*> layers_;
  std::vector<Entry> entries_;
};

// A run of successive layers that can be computed together, in tiles.
struct LayerRun {
  size_t begin, end;  // positions of the first layer, and of the one behind the last layer
  AxisFlags axes;     // along which the run can be cut

  size_t GetLength() const { return end - begin; }
};

// Finds out whether the next layer of the graph can join `run`, a run of successive layers. Returns
// the axes along which all of these layers can be cut, or std::nullopt if the layer can't join.
std::optional<AxisFlags> FindAxesWithNextLayer(const LayerTable& layers, const LayerRun& run) {
  const Layer& next = layers[run.end];
  const bool isFirst = run.GetLength() == 0;

  // An OutputLayer computes nothing. It can stand within a run, but not at its beginning.
  if (!isFirst && next.Is<qir::OutputLayer>()) return run.axes;

  // A Conv2DLayer or a TransposeConv2DLayer reads all channels of its input for each tile. So if
  // there are layers before it in the run, the run can't be cut along the channels.
  AxisFlags axes = run.axes;
  if (!isFirst && next.Is<qir::Conv2DLayer, qir::TransposeConv2DLayer>()) {
    axes[Dimensions::C] = false;
  }

  if (!layers.HaveSameGroup(run.begin, run.end)) return std::nullopt;
  return layers.KeepCuttable(axes, run.end);
}

// Cuts an axis into `count` tiles, or into fewer if it has fewer positions.
Ranges SplitAxis(uint32_t extent, uint32_t count) {
  return MakeRanges(SplitLargerFirst(extent, count));
}

// Finds out how long a run of layers takes in each grid, that is, with each number of tiles along
// the axes.
//
// The same object normally also tells how long the last layers of the run take without the first
// ones. For instance, if it was made for the layers 2 to 9, it can be used for the layers 3 to 9,
// too. This works because the tiles of a layer only depend on the layers behind it, which read its
// result. IsValidFor tells the exceptions.
class RunCosts {
 public:
  RunCosts(const Tiler& tiler, CostModel& model, const LayerTable& layers, const LayerRun& run)
      : run_(run),
        node_(layers.GetLayers(run.begin, run.end)),
        model_(model),
        survey_(tiler, model, node_, SplitAxis) {
    for (size_t i = run.begin, member = 0; i < run.end; ++i) {
      members_.push_back(member);
      if (!layers[i].Is<qir::OutputLayer>()) ++member;
    }
  }

  // This object was made for the layers in `run_`. Returns whether GetLatency is also right for the
  // layers in `later`, which begin at the same layer as `run_` or at a later one.
  bool IsValidFor(const LayerRun& later) const {
    // GetLatency cuts all layers of `run_` into tiles, even those before `later`. So GetLatency
    // can't be used if there is an axis along which `later` can be cut, but `run_` can't.
    if (later.end != run_.end || later.axes != run_.axes) return false;
    // GetLatency returns kInfeasible for a grid if an output of `run_` is too small for it. If that
    // output comes before `later`, the grid can still be possible for `later`. A cost model can
    // refuse a grid, too, but the one of ZUNA 3.0, which uses this planner, never does.
    const auto earlier = llvm::ArrayRef(node_.members).take_front(GetMember(later.begin));
    const bool hasEarlierOutput = llvm::any_of(earlier, [](const auto& m) { return m.isOutput; });
    return !hasImpossibleGrid_ || !hasEarlierOutput;
  }

  // Returns the extents of the last layer's result.
  const Dimensions& GetResultDims() const { return node_.members.back().layer->GetOutput()->shape; }

  // Returns the latency of the last layers of the run, from the position `first` on, if the run is
  // cut into the tiles of `grid`. Returns kInfeasible if the whole run can't be computed in these
  // tiles.
  uint64_t GetLatency(size_t first, const Grid& grid) {
    auto [works, isNew] = works_.try_emplace(grid);
    if (isNew) works->second = survey_.Describe(grid);
    if (!works->second) {
      hasImpossibleGrid_ = true;
      return kInfeasible;
    }
    return model_.GetLatency(std::span(*works->second).subspan(GetMember(first)));
  }

 private:
  // Returns the position in `node_` of the layer at the position `layer` of the graph.
  size_t GetMember(size_t layer) const { return members_[layer - run_.begin]; }

  const LayerRun run_;
  const SuperNode node_;
  CostModel& model_;
  CostSurvey survey_;
  std::vector<size_t> members_;  // for each layer of the run: its position in `node_`
  std::map<Grid, std::optional<std::vector<LayerWork>>> works_;
  bool hasImpossibleGrid_ = false;  // whether `works_` has no work for some grid
};

// Returns the grid, that is, the number of tiles along each axis, in which the layers from `first`
// on take the least time. Tries grids with more and more tiles, usually multiples of `cores`. Stops
// when no axis can be cut, when a grid isn't possible, after it has tried to make more than
// kEnoughTiles tiles, or when kPatience grids in a row were no better than the best one so far.
Grid FindGrid(RunCosts& costs, size_t first, const AxisFlags& axes, const Grid& minSizeToCut,
              uint32_t cores) {
  constexpr int kPatience = 10;  // how many grids in a row may be no better
  constexpr uint32_t kEnoughTiles = 12;
  Grid best = {1, 1, 1, 1};
  uint64_t bestLatency = costs.GetLatency(first, best);
  int patience = kPatience;
  uint32_t tiles = std::max(cores, 2u);
  while (patience > 0) {
    const Grid grid = ChooseGrid(costs.GetResultDims(), axes, minSizeToCut, tiles);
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

// Returns the longest run of layers from `begin` on that can be computed together, cut along H or
// W. The run can only go on behind an OutputLayer if `skipsOutputs` is true.
LayerRun FindTileableRun(const LayerTable& layers, size_t begin, uint32_t longestRun,
                         bool skipsOutputs) {
  constexpr AxisFlags kHeightAndWidth = {false, true, true, false};
  LayerRun run = {.begin = begin, .end = begin, .axes = kHeightAndWidth};
  while (run.end < layers.size() && run.GetLength() < longestRun) {
    const bool isOutput = layers[run.end].Is<qir::OutputLayer>();
    if (isOutput && !skipsOutputs) break;

    // Add the next layer if it can be computed in tiles with the others. That may leave fewer axes
    // along which all of them can be cut.
    const std::optional<AxisFlags> commonAxes = FindAxesWithNextLayer(layers, run);
    if (!commonAxes) break;
    run.axes = *commonAxes;
    ++run.end;
  }
  return run;
}

}  // namespace

void NDFAgent::Run() {
  const NDFConfig config = orders.ndf.value_or(NDFConfig());
  const auto minSizeToCut = ParseTileString(config.minTile);
  if (!minSizeToCut) return LogError("GNO NDFAgent Abort: Invalid USI.");
  PlanGreedily(*minSizeToCut, config.maxFusionLength, /*skipsOutputs=*/true);
}

// Goes through the graph, and makes a supernode of each run of layers that takes less time in
// tiles. A run is as long as possible, but has at most `longestRun` layers. All of them must allow
// cuts along a common axis.
void NDFAgent::PlanGreedily(const Grid& minSizeToCut, uint32_t longestRun, bool skipsOutputs) {
  if (!model) return;
  LayerTable layers(tiler, graph, minSizeToCut);
  // Leave out layers that are in a plan already, since a layer can't be in two plans. DCAgent makes
  // plans before it calls this function.
  layers.Exclude([this](const Layer& layer) { return IsPlanned(layer); });

  std::optional<RunCosts> costs;  // of an earlier run
  size_t begin = 0;
  while (begin < layers.size()) {
    const LayerRun run = FindTileableRun(layers, begin, longestRun, skipsOutputs);
    if (run.GetLength() < 2) {  // a run needs two layers, and an OutputLayer counts
      ++begin;
      continue;
    }

    // Find the grid in which the layers of `run` take the least time. If there is a `costs`
    // already, it was made for a run that began earlier. If that run ended at the same layer as
    // `run`, it contained all layers of `run`, and `costs` can often be used again.
    const bool hasCosts = costs && costs->IsValidFor(run);
    if (!hasCosts) costs.emplace(tiler, *model, layers, run);
    const Grid grid = FindGrid(*costs, begin, run.axes, minSizeToCut, GetNumCores());

    // Make a supernode of the run if tiles save time, and go on behind it.
    const bool isFasterInTiles = CountTiles(grid) > 1;
    const bool isPlanned =
        isFasterInTiles && PlanInGrid(SuperNode(layers.GetLayers(begin, run.end)), grid);
    if (isPlanned) {
      begin = run.end;
      continue;
    }

    // Otherwise, begin the next run one layer later than `run`. If `run` has `longestRun` layers,
    // begin the next run even later to save time, e.g. 10 layers later if `longestRun` is 1000:
    // long runs hardly differ if they begin close to each other.
    const bool isLongest = run.GetLength() == longestRun;
    begin += isLongest ? std::max(longestRun / 100, 1u) : 1;
  }
}

// Plans to cut the outputs of a supernode into tiles: `grid` has their number along each axis.
// Returns false if that isn't possible.
bool NDFAgent::PlanInGrid(SuperNode node, const Grid& grid) {
  const auto cutOutput = [&](const Layer& output, Axis axis) {
    return SplitAxis(output.GetOutput()->shape[axis], grid[axis]);
  };
  return Plan(std::move(node), cutOutput);
}

// Plans supernodes for direct couple, in which a network exchanges tiles with the camera's image
// processor. The caller lists the runs of layers that do so: the couples. Each becomes a supernode.
// Then looks for supernodes among the other layers, much as NDFAgent does.
void DCAgent::Run() {
  if (!options.parsed.Given("direct-couple")) {
    return LogError(
        "DCAgent Abort: DCAgent can only enabled if and only if direct couple is enabled.");
  }
  // `orders.directCouple` has the caller's list of couples: runs of layers that exchange tiles with
  // the image processor. The log calls this list USO.
  if (!orders.directCouple) return LogError("DCAgent Abort: No found USO.");

  // Plan a supernode for each couple. If one of these supernodes isn't possible, give up all plans.
  const DirectCoupleOrder& order = *orders.directCouple;
  bool isPossible = CheckCouples(order);
  for (const DirectCoupleOrder::Couple& couple : order.couples) {
    isPossible = isPossible && PlanCouple(couple);
  }
  if (!isPossible) {
    plans.clear();
    return LogError("DCAgentAbort: Woring configuration.");
  }

  // Look for supernodes among the layers that are left, with the settings that NDFAgent has by
  // default.
  const NDFConfig config;
  PlanGreedily(*ParseTileString(config.minTile), config.maxFusionLength, /*skipsOutputs=*/false);
}

// Returns whether the order names its layers correctly. It lists couples: runs of layers, each
// given by the ids of the first and the last layer. These two must exist, and the ranges of ids of
// two couples mustn't overlap.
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

// Returns the tiles into which the caller wants to cut the result of the layer `output` along an
// axis. The layer belongs to `couple`, a run of layers that exchanges tiles with the camera's image
// processor. Returns no tiles if `couple.tilings` has no sizes for the layer.
static Ranges GetOrderedTiles(const DirectCoupleOrder::Couple& couple, const Layer& output,
                              Axis axis) {
  for (const DirectCoupleOrder::Tiling& tiling : couple.tilings) {
    if (tiling.layerId != GetOperation(output)) continue;
    if (axis == Dimensions::H) return MakeRanges(tiling.hSizes);
    if (axis == Dimensions::W) return MakeRanges(tiling.wSizes);
    return {Range{0, output.GetOutput()->shape[axis]}};  // N and C stay whole
  }
  return {};
}

// Plans a supernode that exchanges tiles with the camera's image processor. `couple` has the
// caller's instructions: the first and the last layer, and the sizes of each output's tiles along H
// and W. An output is a layer whose result is read outside the supernode. Returns false if, for
// instance, `couple` has no tile sizes for an output.
bool DCAgent::PlanCouple(const DirectCoupleOrder::Couple& couple) {
  SuperNode node(GetLayersBetween(*FindLayer(couple.frontId), *FindLayer(couple.backId)));
  // Plan calls this lambda to find out into which tiles an output of the supernode is cut along an
  // axis. Plan returns false if it gets no tiles.
  const auto getTiles = [&](const Layer& output, Axis axis) {
    return GetOrderedTiles(couple, output, axis);
  };
  return Plan(std::move(node), getTiles);
}

namespace {

// Returns how many weights a convolution has for each position of its window. Returns 0 for other
// layers, and for windows of a single pixel: these don't count for the limit in RunWeights.
uint64_t CountWeightsPerPosition(const Layer& layer) {
  if (!layer.Is<qir::Conv2DBase>()) return 0;
  constexpr uint32_t kFilter = 1;  // position of the operand
  const Dimensions& filter = layer.GetInput(kFilter)->shape;
  if (filter.GetRank() != 4) return 0;
  if (uint64_t{filter[Dimensions::H]} * filter[Dimensions::W] == 1) return 0;
  return uint64_t{filter[Dimensions::N]} * filter[Dimensions::C];
}

// Limits the weights of the convolutions in a run: two or more convolutions may have at most
// kMaxWeights together. A single convolution may have any number, and 1 x 1 convolutions don't
// count at all. The size of a window doesn't matter: a 3 x 3 convolution from 16 to 32 channels
// counts as 16 * 32 = 512 weights.
class RunWeights {
 public:
  void Add(const Layer& layer) {
    const uint64_t weights = CountWeightsPerPosition(layer);
    if (weights != 0) ++convolutions_;
    weights_ += weights;
  }
  bool AreTooMany() const { return convolutions_ >= 2 && weights_ > kMaxWeights; }

 private:
  static constexpr uint64_t kMaxWeights = 1000;
  uint64_t convolutions_ = 0, weights_ = 0;
};

// Returns the longest run of successive layers, from `begin` on, that several cores can share. For
// instance, one core computes the upper rows of each layer's result, and another core the lower
// rows. The run has at most `longestRun` layers.
LayerRun FindSharedRun(const LayerTable& layers, size_t begin, uint32_t longestRun) {
  constexpr AxisFlags kAllButBatch = {false, true, true, true};
  LayerRun run = {.begin = begin, .end = begin, .axes = kAllButBatch};
  RunWeights weights;
  while (run.end < layers.size() && run.GetLength() < longestRun) {
    // End the run before its convolutions have too many weights together.
    weights.Add(layers[run.end]);
    if (weights.AreTooMany()) break;

    // Add the next layer if it can be computed in tiles with the others. That may leave fewer axes
    // along which all of them can be cut.
    const std::optional<AxisFlags> commonAxes = FindAxesWithNextLayer(layers, run);
    if (!commonAxes) break;
    run.axes = *commonAxes;
    ++run.end;
  }
  return run;
}

// Shortens a run to those layers that the accelerator computes in one go.
void ShortenToCommand(const LayerTable& layers, const CostModel& model, LayerRun& run) {
  if (run.GetLength() < 2) return;
  const size_t commandLength = std::max(1u, model.GetFusionLength(layers[run.begin]));
  run.end = std::min(run.end, run.begin + commandLength);
}

}  // namespace

// Plans to cut a run of layers into at most one tile for each core. Returns false if that isn't
// possible.
bool SMPAgent::PlanForCores(SuperNode node, const AxisFlags& canCut, const Grid& minSizeToCut,
                            uint32_t channelGranule) {
  if (node.members.empty()) return false;
  const Dimensions& result = node.members.back().layer->GetOutput()->shape;
  const Grid grid = ChooseGrid(result, canCut, minSizeToCut, GetNumCores());
  if (CountTiles(grid) == 1) return false;

  // Plan calls this lambda to find out into which tiles an output of the supernode is cut along an
  // axis.
  return Plan(std::move(node), [&](const Layer& layer, Axis axis) {
    const uint32_t granule = axis == Dimensions::C ? channelGranule : 1;
    return MakeRanges(SplitWithGranule(layer.GetOutput()->shape[axis], granule, grid[axis]));
  });
}

// Shares the layers of the graph among the cores of an accelerator. Looks for runs of layers that
// can be cut, and makes a supernode of each, with at most one tile for each core.
void SMPAgent::Run() {
  if (GetNumCores() == 1) return;

  // Read the caller's settings, which the log calls USI.
  const SMPConfig config = orders.smp.value_or(SMPConfig());
  const std::optional<Grid> minSizeToCut = ParseTileString(config.minTile);
  if (!minSizeToCut) return LogError("GNO SMPAgent Abort: Invalid USI.");
  // Each run of layers is cut into tiles, at most one for each core. Without `fusion`, a run has
  // only one layer.
  const uint32_t longestRun = config.fusion ? config.maxFusionLength : 1;
  // If channels are cut, each tile but the last has a multiple of this number.
  const uint32_t channelGranule = config.unalignedChannels ? 1 : config.channelGranule;

  const LayerTable layers(tiler, graph, *minSizeToCut);
  size_t begin = 0;
  while (begin < layers.size()) {
    // Find layers that the cores can share. With a cost model, take no more of them than the
    // accelerator computes in one go.
    LayerRun run = FindSharedRun(layers, begin, longestRun);
    if (model) ShortenToCommand(layers, *model, run);

    // Go on behind the run. If it is empty or can't be cut, try again one layer later.
    SuperNode node(layers.GetLayers(begin, run.end));
    const bool isPlanned = PlanForCores(std::move(node), run.axes, *minSizeToCut, channelGranule);
    begin = isPlanned ? run.end : begin + 1;
  }
}

}  // namespace quiren::compiler::graphite
