#include <charconv>

#include "common/Log.h"
#include "common/Split.h"
#include "compiler/graphite/Agents.h"
#include "qir/Dump.h"

// An agent decides which layers to compute together, as a supernode, and how to cut them into
// tiles. Each tile then goes through all layers of the supernode by itself. The agents in this file
// only follow the caller's instructions, which are called orders, and USI in log texts.

namespace quiren::compiler::graphite {

using qir::Layer;

namespace {

// Returns the first tiling or slice in a list that names this layer's operation, or nullptr if
// there is none.
template <typename T>
const T* FindForLayer(const std::vector<T>& list, const Layer& layer) {
  const auto found =
      llvm::find_if(list, [&](const T& entry) { return entry.layerId == GetOperation(layer); });
  return found == list.end() ? nullptr : &*found;
}

// Returns the ranges into which the first tiling for a layer cuts the layer's result along an axis.
// Returns no ranges if there is no tiling for the layer.
Ranges GetOrderedRanges(const std::vector<OutputTiling>& tilings, const Layer& layer, Axis axis) {
  const OutputTiling* tiling = FindForLayer(tilings, layer);
  return tiling ? MakeRanges(tiling->sizes[axis]) : Ranges();
}

// Returns whether the tiling has more than one tile.
bool HasSeveralTiles(const OutputTiling& tiling) {
  return llvm::any_of(tiling.sizes, [](const auto& sizes) { return sizes.size() > 1; });
}

void LogMissingOrder(const char* agent) {
  LogError("GNO {} Abort: Invalid USI.", agent);
  LogInfo("GNO {} Abort", agent);
}

// Returns whether the annotation "groupId" has the same value for all layers of the supernode, or
// is missing on all. Otherwise logs an error, since layers of different groups can't be computed
// together.
bool CheckSameGroupId(const SuperNode& node, const char* agent) {
  if (HasSingleGroup(node)) return true;
  LogError("GNO {} Abort: 2+ H2O group id in one Supernode is not allowed.", agent);
  return false;
}

// Returns whether all members can be cut along these axes. Logs the first one that can't.
bool CheckTileable(const Tiler& tiler, const SuperNode& node, llvm::ArrayRef<Axis> axes) {
  for (const SuperNode::Member& member : node.members) {
    for (const Axis axis : axes) {
      if (tiler.CanTile(*member.layer, axis)) continue;
      std::ostringstream text;
      qir::PrintLayerAttributes(text, *member.layer);
      LogError("{}\n Layer is not tileable.", text.str());
      return false;
    }
  }
  return true;
}

// Returns the first layer whose result is read outside the supernode, or nullptr if there is none.
const Layer* FindFirstOutput(const SuperNode& node) {
  const auto output =
      llvm::find_if(node.members, [](const auto& member) { return member.isOutput; });
  return output == node.members.end() ? nullptr : output->layer;
}

// Returns the last layer that comes from the operation `id` of the caller's model, or nullptr if
// there is none.
Layer* FindLastLayer(qir::Graph& graph, int64_t id) {
  Layer* last = nullptr;
  for (Layer& layer : graph) {
    if (GetOperation(layer) == id) last = &layer;
  }
  return last;
}

// Returns whether an output of the supernode comes from the operation `id` of the caller's model.
bool HasOutputOfOperation(const SuperNode& node, int64_t id) {
  return llvm::any_of(node.members, [&](const SuperNode::Member& member) {
    return member.isOutput && GetOperation(*member.layer) == id;
  });
}

// Returns whether the supernode has an output for each of these tilings, which the caller has
// given. Logs the first tiling without an output.
bool CheckOutputs(const SuperNode& node, const std::vector<OutputTiling>& tilings) {
  for (const OutputTiling& tiling : tilings) {
    // The caller names a layer by the operation that it was made for.
    if (HasOutputOfOperation(node, /*id=*/tiling.layerId)) continue;
    LogError("GNO ConfigAgent Abort: Cannot find given OutputId ");
    LogError("{}", tiling.layerId);
    return false;
  }
  return true;
}

// Returns the axes along which the slice has only a part of the layer's result.
llvm::SmallVector<Axis, 4> GetCutAxes(const SliceOrder::Slice& slice, const Layer& layer) {
  const qir::Dimensions& dims = layer.GetOutput()->shape;
  llvm::SmallVector<Axis, 4> cutAxes;
  if (dims.GetRank() != 4) return cutAxes;  // Agent::Plan will refuse such a layer
  for (const Axis axis : kAxes) {
    if (slice.part[axis].size < dims[axis]) cutAxes.push_back(axis);
  }
  return cutAxes;
}

// Returns whether `order` has a slice for the first output, and all layers can be cut in the same
// way as this slice. For instance, if the slice has only 50 of 100 rows, all layers must allow cuts
// along H. Logs the first layer that doesn't.
bool CheckFirstSlice(const Tiler& tiler, const SuperNode& node, const SliceOrder& order) {
  const Layer* output = FindFirstOutput(node);
  if (!output) return false;
  const SliceOrder::Slice* slice = FindForLayer(order.slices, *output);
  if (!slice) return false;
  return CheckTileable(tiler, node, GetCutAxes(*slice, *output));
}

// Adds a tiling for every output of the graph, with `parts` tiles along each axis. Returns false
// if, for instance, an output is too small for that.
bool AddDefaultTilings(const qir::Graph& graph, const Grid& parts,
                       std::vector<OutputTiling>& tilings) {
  for (const qir::OutputLayer* output : graph.outputs) {
    const qir::Tensor& result = *output->GetInput(0);
    const Layer* producer = result.GetProducer();
    if (!producer || result.shape.GetRank() != 4) return false;

    OutputTiling& tiling = tilings.emplace_back(OutputTiling{GetOperation(*producer)});
    for (const Axis axis : kAxes) {
      const uint32_t extent = result.shape[axis];
      if (parts[axis] == 0 || parts[axis] > extent) return false;
      tiling.sizes[axis] = SplitEvenly(extent, parts[axis]);
    }
  }
  return true;
}

// Returns the tilings that `order`, the caller's instructions, has for the outputs of the graph.
// The list begins with the tilings for single outputs. The default tiling of every output comes
// behind them, and is only used for outputs without a tiling of their own. Returns an empty list if
// the default can't be used, for instance because an output is too small for it.
std::vector<OutputTiling> ListTilings(const qir::Graph& graph, const SplitOrder& order) {
  std::vector<OutputTiling> tilings = order.outputs;
  if (order.defaultSplit && !AddDefaultTilings(graph, *order.defaultSplit, tilings)) return {};
  return tilings;
}

// Returns the axes along which the tiling doesn't have exactly one tile.
llvm::SmallVector<Axis, 4> GetCutAxes(const OutputTiling& tiling) {
  llvm::SmallVector<Axis, 4> cutAxes;
  for (const Axis axis : kAxes) {
    if (tiling.sizes[axis].size() != 1) cutAxes.push_back(axis);
  }
  return cutAxes;
}

}  // namespace

std::optional<Grid> ParseTileString(const std::string& text) {
  const std::vector<std::string> parts = util::Split(text, ":");
  if (parts.size() < 4) return std::nullopt;
  Grid grid;
  for (size_t i = 0; i < 4; ++i) {
    const char* end = parts[i].data() + parts[i].size();
    if (std::from_chars(parts[i].data(), end, grid[i]).ec != std::errc()) return std::nullopt;
  }
  return grid;
}

void ConfigAgent::Run() {
  if (!orders.config) return LogMissingOrder("ConfigAgent");
  for (const ConfigOrder::Supernode& spec : orders.config->supernodes) {
    if (PlanSupernode(spec)) continue;
    return LogError("GNO ConfigAgent Abort: Illegal config to construct Supernodes");
  }
}

// Plans to compute a run of layers tile by tile, as a supernode. `spec` has the caller's
// instructions: the first and the last layer, and the sizes of the tiles of each output. Returns
// false, and mostly logs why, if these instructions can't be carried out.
bool ConfigAgent::PlanSupernode(const ConfigOrder::Supernode& spec) {
  if (spec.outputs.empty()) return false;  // the order must say how to cut the outputs
  // All outputs must have the same number of tiles, so look at the first one. If it has a single
  // tile, nothing is to be cut, and the layers stay as they are.
  if (!HasSeveralTiles(spec.outputs[0])) return true;

  // `frontId` and `backId` name operations of the caller's model. Each operation can have become
  // several layers. So begin with the first layer of `frontId`, and end with the last layer of
  // `backId`.
  Layer* front = FindLayer(spec.frontId);
  if (!front) {
    LogError("GNO ConfigAgent Abort: Cannot find front id {}", spec.frontId);
    return false;
  }
  Layer* back = FindLastLayer(graph, spec.backId);
  if (!back) {
    LogError("GNO ConfigAgent Abort: Cannot find back id {}", spec.backId);
    return false;
  }

  SuperNode node(GetLayersBetween(*front, *back));
  // Only layers with the same annotation "groupId" may run together.
  if (!CheckSameGroupId(node, "ConfigAgent")) return false;
  if (!CheckOutputs(node, spec.outputs)) return false;

  // Plan calls this lambda to find out into which ranges an output is cut along an axis. An output
  // without a tiling gets no ranges, which makes Plan return false.
  const auto getRanges = [&](const Layer& output, Axis axis) {
    return GetOrderedRanges(spec.outputs, output, axis);
  };
  return Plan(std::move(node), getRanges);
}

void SliceAgent::Run() {
  if (!orders.slice) return LogMissingOrder("SliceAgent");
  if (!PlanSlices(*orders.slice)) {
    LogError("GNO SliceAgent Abort: Illegal config to construct Supernode");
  }
}

// Plans to compute only a part of each output of the graph, for instance the upper half of an
// image. `order.slices` has a slice for each output: the range to compute along each axis. The
// whole graph becomes one supernode with a single tile, which has just these ranges.
bool SliceAgent::PlanSlices(const SliceOrder& order) {
  if (graph.empty()) return false;
  SuperNode node(GetLayersBetween(graph.front(), graph.back()));
  // Only layers with the same annotation "groupId" may run together.
  if (!CheckSameGroupId(node, "SliceAgent")) return false;

  // Check the slice of the first output. If it has, for instance, only 50 of 100 rows, all layers
  // must allow cuts along H. CheckFirstSlice logs a layer that doesn't. Plan checks the slices of
  // all outputs, but logs nothing.
  if (!CheckFirstSlice(tiler, node, order)) return false;

  // Plan calls this lambda to find out which range of an output to compute along an axis. An output
  // without a slice gets no range, which makes Plan return false.
  const auto getRange = [&](const Layer& output, Axis axis) {
    const SliceOrder::Slice* slice = FindForLayer(order.slices, output);
    return slice ? Ranges{slice->part[axis]} : Ranges();
  };
  return Plan(std::move(node), getRange, /*wantsOnlyPart=*/true);
}

void SplitAgent::Run() {
  if (!orders.split) return LogMissingOrder("SplitAgent");
  if (!PlanSplit(*orders.split)) {
    LogError("GNO SplitAgent Abort: Illegal config to construct Supernode");
  }
}

// Plans to compute the whole graph in tiles, as one supernode. Makes no plan if the caller wants
// only a single tile. Returns false if the order can't be carried out.
bool SplitAgent::PlanSplit(const SplitOrder& order) {
  if (graph.empty()) return false;
  const std::vector<OutputTiling> tilings = ListTilings(graph, order);
  if (tilings.empty()) return false;

  // All outputs must have the same number of tiles along each axis, else Plan returns false below.
  // So it is enough to look at the first tiling to see which axes are cut.
  const OutputTiling& firstTiling = tilings[0];
  if (!HasSeveralTiles(firstTiling)) return true;  // nothing to cut

  SuperNode node(GetLayersBetween(graph.front(), graph.back()));
  if (!CheckTileable(tiler, node, GetCutAxes(firstTiling))) return false;
  // Only layers with the same annotation "groupId" may run together.
  if (!CheckSameGroupId(node, "SplitAgent")) return false;

  // Plan calls this lambda to find out into which ranges an output is cut along an axis. An output
  // without a tiling gets no ranges, which makes Plan return false.
  const auto getRanges = [&](const Layer& output, Axis axis) {
    return GetOrderedRanges(tilings, output, axis);
  };
  return Plan(std::move(node), getRanges);
}

}  // namespace quiren::compiler::graphite
