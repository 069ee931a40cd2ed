#pragma once

#include "compiler/graphite/Agent.h"

namespace quiren::compiler::graphite {

// Computes the images of a batch one after the other: the whole graph becomes one supernode, with a
// tile for each image.
struct BMPAgent : Agent {
  using Agent::Agent;
  void Run() override;
};

// Makes no plans, but prints along which axes each layer can be cut.
struct CapsAgent : Agent {
  using Agent::Agent;
  void Run() override;
};

// Makes the supernodes that a ConfigOrder lists.
struct ConfigAgent : Agent {
  using Agent::Agent;
  void Run() override;

 private:
  // Plans the supernode that `spec` describes. Returns false if that isn't possible.
  bool PlanSupernode(const ConfigOrder::Supernode& spec);
};

// Lets the graph compute only a part of each output, as a SliceOrder says.
struct SliceAgent : Agent {
  using Agent::Agent;
  void Run() override;

 private:
  bool PlanSlices(const SliceOrder& order);
};

// Makes one supernode of the whole graph, and cuts its outputs as a SplitOrder says.
struct SplitAgent : Agent {
  using Agent::Agent;
  void Run() override;

 private:
  bool PlanSplit(const SplitOrder& order);
};

// Looks for runs of layers that take less time when they are cut along H and W. That can be the
// case if the results between the layers are too large to stay on the chip as a whole, but tiles of
// them can stay.
struct NDFAgent : Agent {
  using Agent::Agent;
  void Run() override;

 protected:
  // Goes through the graph, and makes a supernode of each run of layers that takes less time in
  // tiles. Tiles that are shorter than `smallestTile` along an axis aren't cut again there. With
  // `skipsOutputs`, a run can go on behind an OutputLayer. Does nothing without a cost model.
  void PlanGreedily(const Grid& smallestTile, uint32_t longestRun, bool skipsOutputs);
};

// Plans for direct couple, in which a network exchanges tiles with the camera's image processor
// while it runs. Makes the supernodes that a DirectCoupleOrder lists, and plans the other layers as
// NDFAgent does.
struct DCAgent : NDFAgent {
  using NDFAgent::NDFAgent;
  void Run() override;

 private:
  // Returns false, and logs why, if layers are missing or belong to several couples.
  bool CheckCouples(const DirectCoupleOrder& order) const;
  bool PlanCouple(const DirectCoupleOrder::Couple& couple);
};

// Shares runs of layers among the cores of an accelerator: each core computes at most one tile of a
// run.
struct SMPAgent : Agent {
  using Agent::Agent;
  void Run() override;
};

}  // namespace quiren::compiler::graphite
