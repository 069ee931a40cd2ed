#pragma once

#include <vector>

#include "proprietary/backends/zuna/v3/buffer/Placement.h"

// A flow is what the engines do for one layer. Several flows can be computed together, tile by
// tile, so that the data between them stays on the chip. Then each flow is a step of a TileContext,
// which holds all that is known and decided about them.

namespace quiren::zuna::V3_0 {

struct TileOptions {
  uint8_t maxSteps = 100;
  bool keepsHistory = false;  // tiles take over what RBHistoryType says
  bool reusesInputs = false;  // a tensor that a flow stores can stay on the chip for later flows
  bool fusesResizes = false;  // a resize can follow another step; needs `keepsHistory`
};

// Why a flow can't become the next step. The numbers are those of traces.
enum class StepStatus : uint8_t {
  Joined = 0,  // it can
  TooManySteps = 1,
  Refused = 2,       // one of its operations can't follow another step
  SharedEngine = 3,  // two links would use an engine at the same time
  StoredTwice = 4,   // two results would be stored; it can join together with the flow after it
  ReadsPart = 5,     // it doesn't read all rows and columns that the step before makes
  BehindConv3D = 6,
  BehindTransposedConv = 7,
  BehindTransposer = 8
};

struct TileContext {
  explicit TileContext(const TileOptions& tileOptions = {});
  TileContext(const TileContext&) = delete;

  void Reset();

  // To add a flow, call AddStep, describe the flow in `steps.back()` and by links, and call
  // CheckStep. Both return StepStatus::Joined, or why the flow can't join.
  StepStatus AddStep();
  StepStatus CheckStep();
  // Adds a link for data that an engine of the last step writes to the share buffer.
  EngLinkCtx& AddLink();
  // Makes an earlier link one of the last step: an engine goes on with the data before it writes
  // it.
  void MoveLink(EngLinkCtx& link);

  // Sets whether the element-wise engine may take results of convolutions without the share buffer.
  void SetLinksInFlow(bool mayBeDirect);
  // Returns whether several tables share two places, so that each tile must load its parts anew.
  bool ReloadsTables() const;

  const TileOptions options;
  uint32_t countedSteps = 0;  // steps that use the convolution buffer
  uint32_t fusedSteps = 0;    // those of them that follow another step
  // Cycles that it takes to start the last flow with a convolution, and all flows behind it.
  uint32_t flowCost = 0;

  // An element for each step. They never move in memory, since links point to them.
  std::vector<TileCtx> steps;
  std::vector<TileCfg> cfgs;
  std::vector<ConvWeightMode> weightModes;
  std::vector<CBPlace> cbPlaces;
  CBResult cb;
  // Whether the last convolution must not use the weight mode WgtOC4. The engines behind it may not
  // support the blocks of this mode, or there may be no room for several pixels at once.
  bool avoidsWgtOC4 = false;

  TableRequests tables;
  TablePlaces tablePlaces;

  EngLinks links;
  llvm::SmallVector<UnitRange, 9> linkPlaces;  // by link, in units of 4 KB of the share buffer

 private:
  uint32_t costBefore_ = 0;  // `flowCost` without the last step
};

}  // namespace quiren::zuna::V3_0
