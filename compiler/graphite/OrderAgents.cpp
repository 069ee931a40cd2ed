#include <charconv>

#include "common/Log.h"
#include "common/Split.h"
#include "compiler/graphite/Agents.h"
#include "qir/Dump.h"

// Agents that carry out what a caller orders.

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

// Returns the WantedRanges that the caller has ordered. They are empty for a layer without a
// tiling, which makes the plan fail.
auto MakeWanted(const std::vector<OutputTiling>& tilings) {
  return [&](const Layer& layer, Axis axis) {
    const OutputTiling* tiling = FindRecord(tilings, layer);
    return tiling ? MakeRanges(tiling->sizes[axis]) : Ranges();
  };
}

// Returns whether an order asks for more than one tile. Only looks at the first output.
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

bool ConfigAgent::PlanSupernode(const ConfigOrder::Supernode& spec) {
  if (spec.outputs.empty()) return false;
  if (!HasTiles(spec.outputs)) return true;  // nothing to do

  Layer* front = FindLayer(spec.frontId);
  if (!front) {
    LogError("GNO ConfigAgent Abort: Cannot find front id {}", spec.frontId);
    return false;
  }
  Layer* back = nullptr;  // the last layer that comes from this operation
  for (Layer& layer : graph) {
    if (GetOperation(layer) == spec.backId) back = &layer;
  }
  if (!back) {
    LogError("GNO ConfigAgent Abort: Cannot find back id {}", spec.backId);
    return false;
  }

  SuperNode node(GetLayersBetween(*front, *back));
  if (!HasSingleGroup(node)) {
    LogError("GNO ConfigAgent Abort: 2+ H2O group id in one Supernode is not allowed.");
    return false;
  }
  for (const OutputTiling& tiling : spec.outputs) {
    const auto isMeant = [&](const SuperNode::Member& member) {
      return member.isOutput && GetOperation(*member.layer) == tiling.layerId;
    };
    if (llvm::any_of(node.members, isMeant)) continue;
    LogError("GNO ConfigAgent Abort: Cannot find given OutputId ");
    LogError("{}", tiling.layerId);
    return false;
  }
  return Plan(std::move(node), MakeWanted(spec.outputs));
}

void SliceAgent::Run() {
  if (!orders.slice) return LogMissingOrder("SliceAgent");
  if (!PlanSlices(*orders.slice)) {
    LogError("GNO SliceAgent Abort: Illegal config to construct Supernode");
  }
}

bool SliceAgent::PlanSlices(const SliceOrder& order) {
  if (graph.empty()) return false;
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

bool SplitAgent::PlanSplit(const SplitOrder& order) {
  std::vector<OutputTiling> tilings = order.outputs;
  if (order.defaultSplit) {
    // Add a tiling for every output of the graph. If the order has one for the same layer, that
    // stands before it and counts.
    for (const qir::OutputLayer* output : graph.outputs) {
      const qir::Tensor& result = *output->GetInput(0);
      const Layer* producer = result.GetProducer();
      if (!producer || result.shape.GetRank() != 4) return false;
      OutputTiling& tiling = tilings.emplace_back(OutputTiling{GetOperation(*producer)});
      for (const Axis axis : kAxes) {
        const uint32_t extent = result.shape[axis], parts = (*order.defaultSplit)[axis];
        if (parts == 0 || parts > extent) return false;
        tiling.sizes[axis] = SplitEvenly(extent, parts);
      }
    }
  }
  if (tilings.empty() || graph.empty()) return false;
  if (!HasTiles(tilings)) return true;  // nothing to do

  SuperNode node(GetLayersBetween(graph.front(), graph.back()));
  llvm::SmallVector<Axis, 4> cutAxes;
  for (const Axis axis : kAxes) {
    if (tilings[0].sizes[axis].size() != 1) cutAxes.push_back(axis);
  }
  if (!CheckTileable(tiler, node, cutAxes)) return false;
  if (!HasSingleGroup(node)) {
    LogError("GNO SplitAgent Abort: 2+ H2O group id in one Supernode is not allowed.");
    return false;
  }
  return Plan(std::move(node), MakeWanted(tilings));
}

}  // namespace quiren::compiler::graphite
