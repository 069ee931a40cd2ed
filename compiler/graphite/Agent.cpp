#include "compiler/graphite/Agent.h"

#include "compiler/graphite/Agents.h"

namespace quiren::compiler::graphite {

std::unique_ptr<Agent> Agent::Create(std::string_view name, const Surroundings& surroundings) {
  if (name == "SMP") return std::make_unique<SMPAgent>(surroundings);
  if (name == "Caps") return std::make_unique<CapsAgent>(surroundings);
  if (name == "DC") return std::make_unique<DCAgent>(surroundings);
  if (name == "NDF") return std::make_unique<NDFAgent>(surroundings);
  if (name == "BMP") return std::make_unique<BMPAgent>(surroundings);
  if (name == "Config") return std::make_unique<ConfigAgent>(surroundings);
  if (name == "Slice") return std::make_unique<SliceAgent>(surroundings);
  if (name == "Split") return std::make_unique<SplitAgent>(surroundings);
  return nullptr;
}

// Adds a plan to compute a supernode, a run of layers, tile by tile. Returns false, and plans
// nothing, if it has no layers, if another plan has one of them already, or if they can't be cut as
// wanted.
bool Agent::Plan(SuperNode node, WantedRanges wanted, bool wantsOnlyPart) {
  const auto isPlanned = [&](const SuperNode::Member& member) { return IsPlanned(*member.layer); };
  if (node.members.empty() || llvm::any_of(node.members, isPlanned)) return false;

  auto tiled = MakeTiles(tiler, std::move(node), wanted, wantsOnlyPart);
  if (!tiled) return false;
  for (const SuperNode::Member& member : tiled->node.members) planned_.insert(member.layer);
  plans.push_back(std::move(*tiled));
  return true;
}

bool Agent::IsPlanned(const qir::Layer& layer) const { return planned_.contains(&layer); }

uint32_t GetOperation(const qir::Layer& layer) {
  return layer.origin ? layer.origin->operation : qir::LayerOrigin::kUnknown;
}

qir::Layer* Agent::FindLayer(int64_t operation) const {
  for (qir::Layer& layer : graph) {
    if (GetOperation(layer) == operation) return &layer;
  }
  return nullptr;
}

}  // namespace quiren::compiler::graphite
