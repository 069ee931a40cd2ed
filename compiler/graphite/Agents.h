#pragma once

#include "compiler/graphite/Agent.h"

namespace quiren::compiler::graphite {

// One tile for each picture of a batch.
struct BMPAgent : Agent {
  using Agent::Agent;
  void Run() override;
};

// Plans nothing, but prints along which axes each layer can be cut.
struct CapsAgent : Agent {
  using Agent::Agent;
  void Run() override;
};

// Cuts the layers that it is told to cut.
struct ConfigAgent : Agent {
  using Agent::Agent;
  void Run() override;

 private:
  bool PlanSupernode(const ConfigOrder::Supernode& spec);
};

// Computes only a part of each output.
struct SliceAgent : Agent {
  using Agent::Agent;
  void Run() override;

 private:
  bool PlanSlices(const SliceOrder& order);
};

// Cuts every output.
struct SplitAgent : Agent {
  using Agent::Agent;
  void Run() override;

 private:
  bool PlanSplit(const SplitOrder& order);
};

// Looks for runs of layers that get cheaper when they are cut along H and W, because their results
// stay on the chip.
struct NDFAgent : Agent {
  using Agent::Agent;
  void Run() override;

 protected:
  // Does nothing without a cost model.
  void PlanGreedily(const Grid& smallestTile, uint32_t longestRun, bool skipsOutputs);
};

// Does what it is told for direct couple, and the rest as NDFAgent does.
struct DCAgent : NDFAgent {
  using NDFAgent::NDFAgent;
  void Run() override;

 private:
  bool CheckCouples(const DirectCoupleOrder& order) const;
  bool PlanCouple(const DirectCoupleOrder::Couple& couple);
};

// Cuts runs of layers into one tile for each core.
struct SMPAgent : Agent {
  using Agent::Agent;
  void Run() override;
};

}  // namespace quiren::compiler::graphite
