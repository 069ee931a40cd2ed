#pragma once

#include <llvm/ADT/DenseSet.h>

#include <memory>
#include <string_view>

#include "compiler/CompilerOptions.h"
#include "compiler/graphite/CostModel.h"
#include "compiler/graphite/Orders.h"

namespace quiren::compiler::graphite {

// Decides which layers of a graph to compute together, and in which tiles. Changes nothing itself.
class Agent {
 public:
  struct Surroundings {
    qir::Graph& graph;
    const Tiler& tiler;
    const CompilerOptions& options;
    const Orders& orders;
    CostModel* model;  // may be null
  };
  // Null for a name that no agent has.
  static std::unique_ptr<Agent> Create(std::string_view name, const Surroundings& surroundings);

  explicit Agent(const Surroundings& surroundings)
      : graph(surroundings.graph),
        context(graph.GetContext()),
        options(surroundings.options),
        orders(surroundings.orders),
        model(surroundings.model),
        tiler(surroundings.tiler) {}
  virtual ~Agent() = default;

  virtual void Run() = 0;

  std::vector<TiledSuperNode> plans;

 protected:
  // Adds a supernode with these tiles. False when it can't be cut like this, or shares layers with
  // another one.
  bool Plan(SuperNode node, WantedRanges wanted, bool isPart = false);
  bool IsPlanned(const qir::Layer& layer) const;

  // By the operation that it comes from: the first layer, or null.
  qir::Layer* FindLayer(int64_t id) const;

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

// The operation of the caller's model that a layer comes from.
uint32_t GetOperation(const qir::Layer& layer);

}  // namespace quiren::compiler::graphite
