#pragma once

#include <vector>

#include "proprietary/backends/zuna/v3/buffer/Placement.h"

// Flows that are computed together, tile by tile, and all that is decided for them. A flow is what
// the engines do for one layer.

namespace quiren::zuna::V3_0 {

struct TileOptions {
  uint8_t maxSteps = 100;
  bool keepsHistory = false;  // tiles take rows and columns over from the one before
  bool reusesInputs = false;  // tensors that a flow stores can stay on the chip for later ones
  bool fusesResizes = false;  // resizes can follow others. Needs `keepsHistory`
};

// Why a flow can't join those before it. The numbers are those of traces.
enum class StepStatus : uint8_t {
  Joined = 0,
  TooManySteps = 1,
  Refused = 2,       // by one of its operations
  SharedEngine = 3,  // two links would use it at once
  StoredTwice = 4,   // but may join when the flow behind it does
  ReadsPart = 5,     // of what was made
  BehindConv3D = 6,
  BehindTransposedConv = 7,
  BehindTransposer = 8
};

struct TileContext {
  explicit TileContext(const TileOptions& tileOptions = {});
  TileContext(const TileContext&) = delete;

  void Reset();

  // A new last step, which operations then describe. Joined, or why there can't be one.
  StepStatus AddStep();
  // What the last step writes to the share buffer.
  EngLinkCtx& AddLink();
  // An engine of the last step goes on with what an earlier one would have written.
  void MoveLink(EngLinkCtx& link);
  // Looks whether the last step goes together with the others.
  StepStatus CheckStep();

  // Lets the element-wise engine take results of convolutions without the share buffer.
  void SetLinksInFlow(bool mayBeDirect);
  // Whether tables of values for each channel are loaded for each tile.
  bool ReloadsTables() const;

  const TileOptions options;
  uint32_t countedSteps = 0;  // that use the convolution buffer
  uint32_t fusedSteps = 0;    // those of them that have joined others
  uint32_t flowCost = 0;      // what it takes to start the last flow, in the accelerator's cycles

  // By step. They never move: links point to them.
  std::vector<TileCtx> steps;
  std::vector<TileCfg> cfgs;
  std::vector<ConvWeightMode> weightModes;
  std::vector<CBPlace> cbPlaces;
  CBResult cb;
  // Blocks for few channels don't suit the engines behind the last convolution, or don't fit.
  bool avoidsWgtOC4 = false;

  TableRequests tables;
  TablePlaces tablePlaces;

  EngLinks links;
  llvm::SmallVector<UnitRange, 9> linkPlaces;  // banks, by link

 private:
  uint32_t costBefore_ = 0;
};

}  // namespace quiren::zuna::V3_0
