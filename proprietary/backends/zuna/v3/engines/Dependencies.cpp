#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/engines/DependencyAnalysis.h"

// Operations tell the dependency analysis for which engines they wait, and which ones wait for
// them. The shuffler and some loaders pass their configuration operation (getCfgOp) to the analysis
// instead of themselves, because the encoders read the signals from the configuration operation.

namespace mlir::zuna::V3_0 {
namespace {

// Returns whether the next tile lies to the right of a tile, and not below it. The shuffler can
// keep the right and the bottom edge of each tile for later tiles. Only the edge that the next tile
// needs has signals.
bool IsNextTileOnTheRight(Operation* op) {
  Operation* const flow = &op->getBlock()->back();
  // TileW is 0 if there is a single column of tiles, and TileH if there is a single row. In both
  // cases, the order of the tiles doesn't matter.
  const bool hasSeveralColumns = GetIntAttr(flow, annotations::TileW) != 0;
  const bool hasSeveralRows = GetIntAttr(flow, annotations::TileH) != 0;
  if (hasSeveralColumns != hasSeveralRows) return hasSeveralColumns;
  const auto mode = static_cast<TileWalkMode>(GetIntAttr(flow, annotations::TileWalkerMode));
  return mode == TileWalkMode::XYBC || mode == TileWalkMode::BCXY;
}

}  // namespace

void FlowIndicatorOp::analyzeDependency(DependencyAnalysis& analysis) { analysis.EndFlow(*this); }

//===-- Loaders wait until the store engine has written what they read --===//

// Lets the loaders that read a tensor wait until the store engine has written it.
static void AddStore(Operation* store, DependencyAnalysis& analysis) {
  for (const Channel& channel : {annotations::ste_cbld_act, annotations::ste_cbld_wt,
                                 annotations::ste_sbld, annotations::ste_cfld}) {
    analysis.AddPendingProducer(store, store->getResult(0), channel);
  }
}
void SteOp::analyzeDependency(DependencyAnalysis& analysis) { AddStore(*this, analysis); }
void SteReshapeOp::analyzeDependency(DependencyAnalysis& analysis) { AddStore(*this, analysis); }

void CbldActOp::analyzeDependency(DependencyAnalysis& analysis) {
  analysis.WaitForProducers(*this, getInput(), annotations::ste_cbld_act);
}
void CbldWtOp::analyzeDependency(DependencyAnalysis& analysis) {
  analysis.WaitForProducers(*this, getInput(), annotations::ste_cbld_wt);
}
void SbldCfgOp::analyzeDependency(DependencyAnalysis& analysis) {
  SmallVector<Value, 2> inputs;
  for (Operation* user : getCfgConsumers()) {
    if (isa<SbldAct1Op, SbldAct2Op>(user)) inputs.push_back(user->getOperand(1));
  }
  analysis.WaitForProducers(*this, inputs, annotations::ste_sbld);
}

//===-- Engines wait for tables, and the loader of tables until a table has been read --===//

// Adds the signals between `loader`, which loads factors or slopes, and the element-wise engine:
// the loader waits until the engine has read the old table, and the engine waits for the new table.
//
// If the engine uses both factors and slopes in a pass, `other` is the loader of the other table.
// Otherwise, `other` is null. Of two loaders, only the one that comes first in the block waits for
// the engine, and the engine only waits for the one that comes last.
static void AddTableSignals(Operation* loader, Operation* other, DependencyAnalysis& analysis) {
  const Value table = loader->getResult(0);
  if (!other || other->isBeforeInBlock(loader)) {
    analysis.AddPendingProducer(loader, table, annotations::cfld_ewe_const);
  }
  if (!other || loader->isBeforeInBlock(other)) {
    analysis.OpenReleaseChannel(loader, table, annotations::ewe_cfld_const);
  }
}
// `user` is an operation of the element-wise engine that reads the table of `loader`. Lets `user`
// wait until the table has been loaded, and give a signal when it has read the table.
//
// If the engine uses both factors and slopes in a pass, `other` is the loader of the other table.
// Otherwise, `other` is null. Of two loaders, the engine only waits for the one that comes last in
// the block, and only gives a signal to the one that comes first.
static void UseTable(Operation* user, Operation* loader, Operation* other,
                     DependencyAnalysis& analysis) {
  const Value table = loader->getResult(0);
  analysis.WaitForProducers(user, table, annotations::cfld_ewe_const);
  if (!other || loader->isBeforeInBlock(other)) {
    analysis.CloseReleaseChannel(user, table, annotations::ewe_cfld_const);
  }
}

// Lets the loaders of `configuration` wait until the store engine has written the factors that they
// load, if the network computes them.
static void WaitForComputedFactors(CfgProducerInterface configuration,
                                   DependencyAnalysis& analysis) {
  SmallVector<Value, 2> factors;
  for (Operation* user : configuration.getCfgConsumers()) {
    if (auto loader = dyn_cast<CfldBnOp>(user)) factors.push_back(loader.getInput());
  }
  analysis.WaitForProducers(configuration, factors, annotations::ste_cfld);
}

// Several loaders can use the same configuration, a CfldCfgOp. Returns whether `loader` is the
// first of them that loads factors.
static bool IsFirstFactorLoader(CfldBnOp loader) {
  for (Operation* user : cast<CfgProducerInterface>(loader.getCfgOp()).getCfgConsumers()) {
    if (isa<CfldBnOp>(user)) return user == loader;
  }
  return false;
}

// Adds the signals for a loader of factors. Factors are the second operand of an element-wise
// operation, with a value for each channel or one for all.
void CfldBnOp::analyzeDependency(DependencyAnalysis& analysis) {
  // The element-wise engine may also compute a PReLU in the pass that uses these factors. Then
  // `other` is the loader of the PReLU's slopes.
  AddTableSignals(*this, /*other=*/FindActivationPrelu(*this), analysis);
  // Several loaders of factors can share a configuration. WaitForComputedFactors handles all of
  // them, so only call it for the first one.
  if (IsFirstFactorLoader(*this)) {
    WaitForComputedFactors(cast<CfgProducerInterface>(getCfgOp()), analysis);
  }
}
void CfldPreluOp::analyzeDependency(DependencyAnalysis& analysis) {
  AddTableSignals(*this, FindElementwiseBatchNorm(*this), analysis);
}
void CfldActLutOp::analyzeDependency(DependencyAnalysis& analysis) {
  analysis.AddPendingProducer(*this, getResult(), annotations::cfld_ewe_lut);
  analysis.OpenReleaseChannel(*this, getResult(), annotations::ewe_cfld_lut);
}
void CfldConvTablesOp::analyzeDependency(DependencyAnalysis& analysis) {
  analysis.AddPendingProducer(*this, getResult(), annotations::cfld_conv);
  analysis.OpenReleaseChannel(*this, getResult(), annotations::conv_cfld);
}

void EweElwOp::analyzeDependency(DependencyAnalysis& analysis) {
  auto factors = getAct2() ? getAct2().getDefiningOp<CfldBnOp>() : CfldBnOp();
  if (factors) UseTable(*this, factors, FindActivationPrelu(factors), analysis);
}
void EweActiOp::analyzeDependency(DependencyAnalysis& analysis) {
  if (getLut()) {
    analysis.WaitForProducers(*this, getLut(), annotations::cfld_ewe_lut);
    analysis.CloseReleaseChannel(*this, getLut(), annotations::ewe_cfld_lut);
  }
  auto slopes = getSlope() ? getSlope().getDefiningOp<CfldPreluOp>() : CfldPreluOp();
  if (slopes) UseTable(*this, slopes, FindElementwiseBatchNorm(slopes), analysis);
}
void ConvOp::analyzeDependency(DependencyAnalysis& analysis) {
  if (!getTables()) return;
  analysis.WaitForProducers(*this, getTables(), annotations::cfld_conv);
  analysis.CloseReleaseChannel(*this, getTables(), annotations::conv_cfld);
}

//===-- The shuffler and the loaders of what it keeps wait for each other --===//

void HsflROp::analyzeDependency(DependencyAnalysis& analysis) {
  if (!IsNextTileOnTheRight(*this)) return;
  analysis.OpenReleaseChannel(getCfgOp(), getResult(), annotations::sbld_hsfl_r);
  analysis.OpenWakeChannel(getCfgOp(), getResult(), annotations::hsfl_r_sbld);
  analysis.OpenWakeChannel(getCfgOp(), getResult(), annotations::hsfl_r_cbld);
}
void HsflBOp::analyzeDependency(DependencyAnalysis& analysis) {
  if (IsNextTileOnTheRight(*this)) return;
  analysis.OpenReleaseChannel(getCfgOp(), getResult(), annotations::sbld_hsfl_b);
  analysis.OpenWakeChannel(getCfgOp(), getResult(), annotations::hsfl_b_sbld);
  analysis.OpenWakeChannel(getCfgOp(), getResult(), annotations::hsfl_b_cbld);
}
void HsflMOp::analyzeDependency(DependencyAnalysis& analysis) {
  analysis.AddPendingProducer(getCfgOp(), getResult(), annotations::hsfl_m_sbld);
  analysis.OpenReleaseChannel(getCfgOp(), getResult(), annotations::sbld_hsfl_mid);
}

void SbldLhOp::analyzeDependency(DependencyAnalysis& analysis) {
  if (!IsNextTileOnTheRight(*this)) return;
  analysis.CloseReleaseChannel(getCfgOp(), getInput(), annotations::sbld_hsfl_r);
  analysis.CloseWakeChannel(getCfgOp(), getInput(), annotations::hsfl_r_sbld);
}
void SbldThOp::analyzeDependency(DependencyAnalysis& analysis) {
  if (IsNextTileOnTheRight(*this)) return;
  analysis.CloseReleaseChannel(getCfgOp(), getInput(), annotations::sbld_hsfl_b);
  analysis.CloseWakeChannel(getCfgOp(), getInput(), annotations::hsfl_b_sbld);
}
void SbldMhOp::analyzeDependency(DependencyAnalysis& analysis) {
  analysis.WaitForProducers(getCfgOp(), getInput(), annotations::hsfl_m_sbld);
  analysis.CloseReleaseChannel(getCfgOp(), getInput(), annotations::sbld_hsfl_mid);
}
void CbldLhOp::analyzeDependency(DependencyAnalysis& analysis) {
  if (IsNextTileOnTheRight(*this))
    analysis.CloseWakeChannel(getCfgOp(), getInput(), annotations::hsfl_r_cbld);
}
void CbldThOp::analyzeDependency(DependencyAnalysis& analysis) {
  if (!IsNextTileOnTheRight(*this))
    analysis.CloseWakeChannel(getCfgOp(), getInput(), annotations::hsfl_b_cbld);
}

}  // namespace mlir::zuna::V3_0
