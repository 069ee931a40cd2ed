#pragma once

#include "compiler/graphite/Agent.h"
#include "proprietary/backends/zuna/v1/graphite/NodeGraph.h"

// The agents that plan for ZUNA 1.5 to 2.0 which layers to compute together, in which tiles. The
// agents for ZUNA 3.0 are in compiler/graphite/Agents.h. Three of them resemble agents of this
// file: BMPAgent, NDFAgent and SMPAgent.
//
// Each plan is for a supernode: successive layers that are computed together. They read the result
// of a single earlier layer, or a single input of the graph. Later layers only use the result of
// the last one.

namespace quiren::zuna::V1_X {

// The base class of the agents for ZUNA 1.5 to 2.0.
class AgentV1 : public graphite::Agent {
 public:
  // Returns nullptr if there is no agent of this name.
  static std::unique_ptr<Agent> Create(std::string_view name, const Surroundings& surroundings);

  explicit AgentV1(const Surroundings& surroundings);

 protected:
  // A supernode with the best tiles for it.
  struct Candidate {
    graphite::SuperNode node;
    graphite::Grid tile;  // its extents; those of the whole result if no tiles are better
    float gain;           // the part of the time that the tiles save, or 0
  };
  // Finds the best tiles for the supernode that NodeGraph::MakeSuperNode makes of the arguments.
  // Returns std::nullopt if there is no such supernode.
  std::optional<Candidate> EvaluateTiles(uint32_t head, uint32_t first, uint32_t last);
  // Adds the candidate to the plans. Returns false if that is impossible.
  bool Plan(Candidate candidate);

  // Returns whether all nodes from `first` to `last` can be cut along H and W, and have results
  // large enough to gain from that.
  bool AreWorthCutting(uint32_t first, uint32_t last) const;
  // Returns whether tiles of these nodes' results can begin at any row and column.
  bool AreCuttableAtAnyPixel(uint32_t first, uint32_t last) const;

  const NodeGraph nodeGraph;  // the layers and inputs of the graph

 private:
  std::vector<bool> isWorthCutting_, canBeCutAtAnyPixel_;  // for each node
};

// Plans nothing.
struct ConfigAgentV1 : AgentV1 {
  using AgentV1::AgentV1;
  void Run() override {}
};

// Makes a tile of each element of the batch, so that it goes through the whole network alone.
struct BMPAgentV1 : AgentV1 {
  using AgentV1::AgentV1;
  void Run() override;
};

// Looks for runs: successive layers that take less time if they are computed together, tile by
// tile. Adds further layers to a run as long as this raises the part of the time that the tiles
// save, for example from 20 % to 25 %.
struct NDFAgentV1 : AgentV1 {
  using AgentV1::AgentV1;
  void Run() override { PlanLayers(nodeGraph.topLevel); }

 private:
  void PlanLayers(llvm::ArrayRef<TLayer> layers);
  // Plans to compute some layers from `first` on together, tile by tile, if that saves time.
  // Returns the index of the layer with which to go on.
  size_t PlanRun(llvm::ArrayRef<TLayer> layers, size_t first);
  // Returns the index of the last layer that runs in one command with layer `first`.
  size_t FindCommandEnd(llvm::ArrayRef<TLayer> layers, size_t first) const;
  std::optional<Candidate> EvaluateRun(const TLayer& first, const TLayer& last);
};

// Looks for chains of layers, and for branches that meet again. Plans to compute them in tiles
// where that saves time.
struct LSAgentV1 : AgentV1 {
  using AgentV1::AgentV1;
  void Run() override { PlanLayers(nodeGraph.topLevel); }

 private:
  void PlanLayers(llvm::ArrayRef<TLayer> layers);
  // Plans tiles for the chain of two or more layers that reads the result of layer `source`, if
  // there is one and tiles make it faster. Returns the index of the layer with which to go on.
  size_t PlanChainBehind(llvm::ArrayRef<TLayer> layers, size_t source);
  // Plans tiles for `branches`, which begin at the node `head`, if that saves time. If the same
  // tiles suit all layers of the branches, tries to compute all of them together. Otherwise, looks
  // for chains and inner branches among all of these layers but the last.
  void PlanBranches(uint32_t head, const TLayer& branches);
  // Returns whether these layers suit the same tiles. Doesn't check how they are connected.
  bool CanShareTiles(llvm::ArrayRef<TLayer> layers) const;
  // In a chain, each layer reads the result of the layer before it, and no other result. Returns
  // the index of the last layer of the chain that begins behind layer `source`, or `source` itself
  // if no chain begins there.
  size_t FindChainEnd(llvm::ArrayRef<TLayer> layers, size_t source) const;
  // Plans to compute the nodes from `first` to `last` together, tile by tile, if that saves time.
  // They read the result of the earlier node `head`.
  void PlanIfFaster(uint32_t head, uint32_t first, uint32_t last);
  bool IsNextInChain(const TLayer& layer, const TLayer& previous) const;
};

// Cuts large layers into tiles, at most one for each core.
struct SMPAgentV1 : AgentV1 {
  using AgentV1::AgentV1;
  void Run() override;

 private:
  // Plans a tile for each core, for the nodes from `first` to `last`, which one command computes.
  void PlanCommand(uint32_t first, uint32_t last);
  bool CanSplit(const graphite::SuperNode& node, graphite::Axis axis) const;
};

}  // namespace quiren::zuna::V1_X
