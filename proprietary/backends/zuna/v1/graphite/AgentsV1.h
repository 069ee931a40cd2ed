#pragma once

#include "compiler/graphite/Agent.h"
#include "proprietary/backends/zuna/v1/graphite/NodeGraph.h"

// Who makes plans for ZUNA 1.5 to 2.0. They have the names of those for ZUNA 3.0, but look for runs
// that everything enters at one end and leaves at the other.

namespace quiren::zuna::V1_X {

class AgentV1 : public graphite::Agent {
 public:
  // Null for a name that no agent has.
  static std::unique_ptr<Agent> Create(std::string_view name, const Surroundings& surroundings);

  explicit AgentV1(const Surroundings& surroundings);

 protected:
  // A supernode, and the size of its tiles when it gets cheaper in some.
  struct Candidate {
    graphite::SuperNode node;
    graphite::Grid tile;
    float gain;  // of the time that it takes in one piece
  };
  std::optional<Candidate> Evaluate(uint32_t head, uint32_t first, uint32_t last);
  bool Plan(Candidate candidate);

  // Whether it pays to look at these layers: they can be cut along H and W, and are large enough.
  bool AreWorthCutting(uint32_t first, uint32_t last) const;
  // Whether tiles can begin anywhere in these results.
  bool HaveSmallSteps(uint32_t first, uint32_t last) const;

  const NodeGraph nodes;

 private:
  std::vector<bool> isWorthCutting_, hasSmallSteps_;  // by node
};

// Plans nothing.
struct ConfigAgentV1 : AgentV1 {
  using AgentV1::AgentV1;
  void Run() override {}
};

// Each picture of a batch by itself.
struct BMPAgentV1 : AgentV1 {
  using AgentV1::AgentV1;
  void Run() override;
};

// Lets a run grow as long as it gets better with each layer.
struct NDFAgentV1 : AgentV1 {
  using AgentV1::AgentV1;
  void Run() override { PlanLayers(nodes.topLevel); }

 private:
  void PlanLayers(llvm::ArrayRef<TLayer> layers);
  // The last one of the group that begins here.
  size_t FindGroupEnd(llvm::ArrayRef<TLayer> layers, size_t first) const;
  std::optional<Candidate> EvaluateRun(const TLayer& first, const TLayer& last);
};

// Takes long chains, and cuts what gets cheaper.
struct LSAgentV1 : AgentV1 {
  using AgentV1::AgentV1;
  void Run() override { PlanLayers(nodes.topLevel); }

 private:
  void PlanLayers(llvm::ArrayRef<TLayer> layers);
  void PlanBranches(uint32_t head, const TLayer& branches);
  bool IsNextInChain(const TLayer& layer, const TLayer& previous) const;
};

// Cuts large layers into one tile for each core.
struct SMPAgentV1 : AgentV1 {
  using AgentV1::AgentV1;
  void Run() override;

 private:
  void PlanGroup(uint32_t first, uint32_t last);
  bool CanSplit(const graphite::SuperNode& node, graphite::Axis axis) const;
};

}  // namespace quiren::zuna::V1_X
