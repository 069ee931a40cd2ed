#pragma once

#include <vector>

#include "proprietary/backends/zuna/v3/buffer/Placement.h"

// A flow is the work of ZUNA's engines on one layer. Several flows can be computed together, tile
// by tile, so that the data between them stays on the chip. A search looks for tiles of a size for
// which all data fits there. The TileContext is its input and its result: it describes the flows,
// which the search calls steps, and holds the decisions about them.

namespace quiren::zuna::V3_0 {

struct TileOptions {
  uint8_t maxSteps = 100;
  // Whether engines may keep rows and columns of a tile that the next tile needs again. Otherwise
  // these are computed twice.
  bool keepsHistory = false;
  // Whether the shuffler engine may copy the result of a step to memory, so that a later
  // element-wise operation can load it as its second operand. For example, if three steps compute
  // `x`, `Conv(x)` and `Conv(x) + x`, the third one needs `x` again.
  bool reusesInputs = false;
  bool fusesResizes = false;  // whether a resize can follow another step; needs `keepsHistory`
};

// Whether a flow can become the next step, or why not.
enum class StepStatus : uint8_t {
  Joined = 0,  // it has become the next step
  TooManySteps = 1,
  Refused = 2,       // it can't be computed in tiles, or it can't follow the earlier steps
  SharedEngine = 3,  // the engines can't serve all connections at the same time
  // The flow can only become a step together with the next flow. The store engine already stores
  // the result of an earlier flow, and can't store this flow's result as well. But the next flow
  // may read this flow's result on the chip. Then this result needn't be stored.
  NeedsNextFlow = 4,
  ReadsPart = 5,  // it doesn't read all rows and columns that the step before makes
  BehindConv3D = 6,
  BehindTransposedConv = 7,
  BehindTransposer = 8
};

struct TileContext {
  explicit TileContext(const TileOptions& tileOptions = {});
  TileContext(const TileContext&) = delete;

  void Reset();

  // To add a flow, call AddStep, describe the flow in `steps.back()` and by connections, and then
  // call CheckStep. Both return StepStatus::Joined, or why the flow can't become a step.
  StepStatus AddStep();
  StepStatus CheckStep();
  // Adds a connection, over which an engine of the last step passes data to other engines.
  EngLinkCtx& AddConnection();
  // Moves a connection from an earlier step to the last step. Call this if the element-wise engine
  // computes an operation of each of these two steps in one pass: for example, first an addition
  // and then a ReLU. The connection then has the result of the ReLU.
  void MoveToLastStep(EngLinkCtx& connection);

  // Sets `mayBeDirect` of all connections that were added so far. It tells whether the element-wise
  // engine may take the results of convolutions directly, without the share buffer.
  void SetLinksInFlow(bool mayBeDirect);
  // Returns whether several tables share the same two places on the chip. Each tile must then load
  // its part of these tables again.
  bool ReloadsTables() const;

  const TileOptions options;
  uint32_t countedSteps = 0;  // steps that use the convolution buffer
  uint32_t fusedSteps = 0;    // those of them that follow another step
  // How many cycles it takes to set up the last convolution or fully connected layer, and all steps
  // behind it. If no step is such a layer, this is the time to set up all steps.
  uint32_t flowCost = 0;

  // These lists have an element for each step. `cbPlaces` only gets its elements in Allocate. Those
  // of `steps` and `cfgs` never move in memory, because connections point to them.
  std::vector<TileCtx> steps;
  std::vector<TileCfg> cfgs;
  std::vector<ConvWeightMode> weightModes;
  std::vector<CBPlace> cbPlaces;
  CBResult cb;
  // Whether the last convolution must not use the weight mode WgtOC4, in which it computes several
  // pixels at once. Either the engines behind it don't support the blocks that this mode writes, or
  // no tiles fit on the chip in this mode.
  bool avoidsWgtOC4 = false;

  TableRequests tables;
  TablePlaces tablePlaces;

  ConnectionList connections;
  llvm::SmallVector<UnitRange, 9>
      connectionPlaces;  // by connection, in units of 4 KB of the share buffer

 private:
  void CountConvolution();

  // The value that `flowCost` had before the last step was added. If the last step is a convolution
  // or a fully connected layer, CountConvolution subtracts this value from `flowCost`. Then
  // `flowCost` only has the time to set up the last step.
  uint32_t flowCostBeforeLastStep_ = 0;
};

}  // namespace quiren::zuna::V3_0
