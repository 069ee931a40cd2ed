#pragma once

#include "compiler/graphite/Agent.h"

namespace quiren::compiler::graphite {

// Computes each image of a batch by itself: the whole graph becomes one supernode, with a tile for
// each image.
struct BMPAgent : Agent {
  using Agent::Agent;
  void Run() override;
};

// Makes no plans, but prints along which axes each layer can be cut.
struct CapsAgent : Agent {
  using Agent::Agent;
  void Run() override;
};

// Makes the supernodes that a ConfigOrder lists, up to the first one that isn't possible.
struct ConfigAgent : Agent {
  using Agent::Agent;
  void Run() override;

 private:
  // Plans the supernode that `spec` describes, unless it would have a single tile. Returns false if
  // it isn't possible.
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

// Looks for runs of layers that take less time when they are cut along H, W or both. That can be
// the case if the results between the layers are too large to stay on the chip as a whole, but
// tiles of them can stay.
struct NDFAgent : Agent {
  using Agent::Agent;
  void Run() override;

 protected:
  // Looks for runs of at most `longestRun` successive layers that take less time when they are cut
  // into tiles, and makes a supernode of each. Tiles are only cut further along an axis if they
  // have at least `minSizeToCut` positions there. For instance, if that is 60, 100 rows can be cut
  // into two tiles of 50 rows, but these can't be cut again. If `skipsOutputs` is true, a run can
  // go on behind an OutputLayer. Does nothing without a cost model.
  void PlanGreedily(const Grid& minSizeToCut, uint32_t longestRun, bool skipsOutputs);

 private:
  bool PlanInGrid(SuperNode node, const Grid& grid);
};

// Plans for direct couple, in which a network exchanges tiles with the camera's image processor
// while it runs. Makes the supernodes that a DirectCoupleOrder lists, and plans the other layers
// much as NDFAgent does by default.
struct DCAgent : NDFAgent {
  using NDFAgent::NDFAgent;
  void Run() override;

 private:
  // Returns false, and logs why, if the first or the last layer of a couple is missing, or if
  // couples overlap.
  bool CheckCouples(const DirectCoupleOrder& order) const;
  bool PlanCouple(const DirectCoupleOrder::Couple& couple);
};

// Lets the cores of an accelerator share the work on layers. One or more successive layers become a
// supernode, which is cut into at most one tile for each core.
struct SMPAgent : Agent {
  using Agent::Agent;
  void Run() override;

 private:
  // Plans to cut a run of layers into at most one tile for each core. Cuts only the axes that
  // `canCut` allows. If channels are cut, each tile but the last has a multiple of
  // `channelGranule`. Returns false if the run can't be cut.
  bool PlanForCores(SuperNode node, const std::array<bool, 4>& canCut, const Grid& minSizeToCut,
                    uint32_t channelGranule);
};

}  // namespace quiren::compiler::graphite
