#pragma once

#include <llvm/ADT/DenseSet.h>

#include <memory>
#include <string_view>

#include "compiler/CompilerOptions.h"
#include "compiler/graphite/CostModel.h"
#include "compiler/graphite/Orders.h"

namespace quiren::compiler::graphite {

// An agent decides which layers of a graph to compute together, as supernodes, and in which tiles.
// It only makes plans: Graphian then changes the graph.
class Agent {
 public:
  // What an agent works with.
  struct Surroundings {
    qir::Graph& graph;
    const Tiler& tiler;
    const CompilerOptions& options;
    const Orders& orders;
    CostModel* model;  // null if no target has one
  };
  // Returns nullptr if no agent has this name.
  static std::unique_ptr<Agent> Create(std::string_view name, const Surroundings& surroundings);

  explicit Agent(const Surroundings& surroundings)
      : graph(surroundings.graph),
        context(graph.GetContext()),
        options(surroundings.options),
        orders(surroundings.orders),
        model(surroundings.model),
        tiler(surroundings.tiler) {}
  virtual ~Agent() = default;

  // Adds plans to `plans`, if the agent makes any.
  virtual void Run() = 0;

  std::vector<TiledSuperNode> plans;

 protected:
  // Adds a plan that cuts a supernode into tiles: see MakeTiles. Returns false if the supernode
  // can't be cut like this, if it has no members, or if one of them belongs to an earlier plan.
  bool Plan(SuperNode node, WantedRanges wanted, bool wantsOnlyPart = false);
  // Returns whether a layer is part of a plan.
  bool IsPlanned(const qir::Layer& layer) const;

  // Returns the first layer that was made for the operation with this number in the caller's model,
  // or nullptr if there is none.
  qir::Layer* FindLayer(int64_t operation) const;

  uint32_t GetNumCores() const { return std::max<uint32_t>(options.zunaCores, 1); }

  qir::Graph& graph;
  qir::Context& context;
  const CompilerOptions& options;
  const Orders& orders;
  CostModel* const model;
  const Tiler& tiler;

 private:
  llvm::DenseSet<const qir::Layer*> planned_;
};

// Returns the number of the operation in the caller's model that a layer comes from, or
// qir::LayerOrigin::kUnknown.
uint32_t GetOperation(const qir::Layer& layer);

}  // namespace quiren::compiler::graphite
