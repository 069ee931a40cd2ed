#include <charconv>

#include "common/Log.h"
#include "common/Split.h"
#include "compiler/graphite/Agents.h"
#include "qir/Dump.h"

// Agents that carry out what a caller orders. A supernode is a run of layers that are computed
// together: each tile goes through all of them before the next one begins. Log texts call orders
// USI.

namespace quiren::compiler::graphite {

using qir::Layer;

namespace {

// Returns the first record for this layer, or nullptr if there is none.
template <typename T>
const T* FindRecord(const std::vector<T>& records, const Layer& layer) {
  const auto found = llvm::find_if(
      records, [&](const T& record) { return record.layerId == GetOperation(layer); });
  return found == records.end() ? nullptr : &*found;
}

// Returns a function that tells how the caller wants a layer's result to be cut along an axis. It
// returns no ranges for a layer that the order doesn't mention, which makes the plan fail.
auto MakeWanted(const std::vector<OutputTiling>& tilings) {
  return [&](const Layer& layer, Axis axis) {
    const OutputTiling* tiling = FindRecord(tilings, layer);
    return tiling ? MakeRanges(tiling->sizes[axis]) : Ranges();
  };
}

// Returns whether an order asks for more than one tile. It is enough to look at the first output,
// since all outputs must have the same number of tiles.
bool HasTiles(const std::vector<OutputTiling>& tilings) {
  return !tilings.empty() &&
         llvm::any_of(tilings[0].sizes, [](const auto& sizes) { return sizes.size() > 1; });
}

void LogMissingOrder(const char* agent) {
  LogError("GNO {} Abort: Invalid USI.", agent);
  LogInfo("GNO {} Abort", agent);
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

// Returns whether each layer for which an order has tiles is an output of the supernode. Logs the
// first one that isn't.
bool CheckOutputs(const SuperNode& node, const std::vector<OutputTiling>& tilings) {
  for (const OutputTiling& tiling : tilings) {
    const auto isMeant = [&](const SuperNode::Member& member) {
      return member.isOutput && GetOperation(*member.layer) == tiling.layerId;
    };
    if (llvm::any_of(node.members, isMeant)) continue;
    LogError("GNO ConfigAgent Abort: Cannot find given OutputId ");
    LogError("{}", tiling.layerId);
    return false;
  }
  return true;
}

// Adds a tiling for every output of the graph, with `parts` tiles along each axis. Returns false if
// an output can't be cut like this.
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

// Plans to compute a run of layers tile by tile, as a supernode. The caller has ordered that:
// `spec` has the first and the last layer, and the sizes of the tiles of each output. Returns
// false, and mostly logs why, if the order can't be carried out.
bool ConfigAgent::PlanSupernode(const ConfigOrder::Supernode& spec) {
  if (spec.outputs.empty()) return false;
  if (!HasTiles(spec.outputs)) return true;  // nothing to do

  // Find the first and the last layer.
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

  // Layers that have to run in different groups can't be computed together. The log calls them H2O
  // groups.
  SuperNode node(GetLayersBetween(*front, *back));
  if (!HasSingleGroup(node)) {
    LogError("GNO ConfigAgent Abort: 2+ H2O group id in one Supernode is not allowed.");
    return false;
  }
  if (!CheckOutputs(node, spec.outputs)) return false;
  return Plan(std::move(node), MakeWanted(spec.outputs));
}

void SliceAgent::Run() {
  if (!orders.slice) return LogMissingOrder("SliceAgent");
  if (!PlanSlices(*orders.slice)) {
    LogError("GNO SliceAgent Abort: Illegal config to construct Supernode");
  }
}

// Plans to compute only a part of each output of the graph. `order.slices` has a record for each
// output, in which the caller names the part. To that end the whole graph becomes one supernode,
// that is, a run of layers that are computed together, with a single tile.
bool SliceAgent::PlanSlices(const SliceOrder& order) {
  if (graph.empty()) return false;

  // Layers that have to run in different groups can't be computed together. The log calls them H2O
  // groups.
  SuperNode node(GetLayersBetween(graph.front(), graph.back()));
  if (!HasSingleGroup(node)) {
    LogError("GNO SliceAgent Abort: 2+ H2O group id in one Supernode is not allowed.");
    return false;
  }

  // The slice of the first output tells which axes are cut.
  const Layer* first = FindFirstOutput(node);
  const auto* slice = first ? FindRecord(order.slices, *first) : nullptr;
  if (!slice) return false;
  llvm::SmallVector<Axis, 4> cutAxes;
  for (const Axis axis : kAxes) {
    const qir::Dimensions& dims = first->GetOutput()->shape;
    if (dims.GetRank() == 4 && slice->part[axis].size < dims[axis]) cutAxes.push_back(axis);
  }

  const auto getPart = [&](const Layer& layer, Axis axis) {
    const auto* record = FindRecord(order.slices, layer);
    return record ? Ranges{record->part[axis]} : Ranges();
  };
  return CheckTileable(tiler, node, cutAxes) && Plan(std::move(node), getPart, /*isPart=*/true);
}

void SplitAgent::Run() {
  if (!orders.split) return LogMissingOrder("SplitAgent");
  if (!PlanSplit(*orders.split)) {
    LogError("GNO SplitAgent Abort: Illegal config to construct Supernode");
  }
}

// Plans to compute the whole graph in tiles, which the caller has ordered for single outputs or for
// all of them.
bool SplitAgent::PlanSplit(const SplitOrder& order) {
  std::vector<OutputTiling> tilings = order.outputs;

  // If the order already has a tiling for an output, that one counts, because it comes first.
  if (order.defaultSplit && !AddDefaultTilings(graph, *order.defaultSplit, tilings)) return false;
  if (tilings.empty() || graph.empty()) return false;
  if (!HasTiles(tilings)) return true;  // nothing to do

  // Check that all layers can be cut along the axes that have several tiles. The first tiling tells
  // which these are, since all outputs must have the same number of tiles.
  SuperNode node(GetLayersBetween(graph.front(), graph.back()));
  llvm::SmallVector<Axis, 4> cutAxes;
  for (const Axis axis : kAxes) {
    if (tilings[0].sizes[axis].size() != 1) cutAxes.push_back(axis);
  }
  if (!CheckTileable(tiler, node, cutAxes)) return false;

  // Layers that have to run in different groups can't be computed together. The log calls them H2O
  // groups.
  if (!HasSingleGroup(node)) {
    LogError("GNO SplitAgent Abort: 2+ H2O group id in one Supernode is not allowed.");
    return false;
  }
  return Plan(std::move(node), MakeWanted(tilings));
}

}  // namespace quiren::compiler::graphite
