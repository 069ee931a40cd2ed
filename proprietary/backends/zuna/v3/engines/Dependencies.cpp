#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/engines/DependencyAnalysis.h"

// Operations tell the dependency analysis for which engines they wait, and which ones wait for
// them. The shuffler and some loaders pass their configuration operation (getCfgOp) to the analysis
// instead of themselves, because the encoders read the signals from the configuration operation.

namespace mlir::zuna::V3_0 {
namespace {

// Returns whether tiles are computed row by row, not column by column. Then the next tile needs the
// columns that the shuffler keeps of a tile, and only later tiles need the rows.
bool WalksXBeforeY(Operation* op) {
  const auto mode =
      static_cast<TileWalkMode>(GetIntAttr(&op->getBlock()->back(), annotations::TileWalkerMode));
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

// Adds the signals between the loader of factors or slopes and the element-wise engine. A pass of
// this engine can use both tables, which share a signal in each direction: the first loader waits
// until the places are free, and the second one wakes the engine. `other` loads the other table, or
// is null.
static void AddTableSignals(Operation* loader, Operation* other, DependencyAnalysis& analysis) {
  const Value table = loader->getResult(0);
  if (!other || other->isBeforeInBlock(loader)) {
    analysis.AddPendingProducer(loader, table, annotations::cfld_ewe_const);
  }
  if (!other || loader->isBeforeInBlock(other)) {
    analysis.OpenReleaseChannel(loader, table, annotations::ewe_cfld_const);
  }
}
// Lets `user`, an operation of the element-wise engine, wait for the table of `loader`, and release
// the table's place afterwards. If the engine's pass also reads a table that `other` loads, only
// the user of the table that is loaded last waits, and only the user of the table that is loaded
// first releases a place.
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

// Returns whether `loader` is the first one that loads factors with its configuration.
static bool IsFirstFactorLoader(CfldBnOp loader) {
  for (Operation* user : cast<CfgProducerInterface>(loader.getCfgOp()).getCfgConsumers()) {
    if (isa<CfldBnOp>(user)) return user == loader;
  }
  return false;
}

// Factors are the second operand of an element-wise operation, with a value for each channel or one
// for all. The same pass of the engine may also need a table with the slopes of a PReLU.
void CfldBnOp::analyzeDependency(DependencyAnalysis& analysis) {
  AddTableSignals(*this, /*other=*/FindActivationPrelu(*this), analysis);
  // The configuration waits for the factors of all its loaders. So only the first one calls this.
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
  if (!WalksXBeforeY(*this)) return;
  analysis.OpenReleaseChannel(getCfgOp(), getResult(), annotations::sbld_hsfl_r);
  analysis.OpenWakeChannel(getCfgOp(), getResult(), annotations::hsfl_r_sbld);
  analysis.OpenWakeChannel(getCfgOp(), getResult(), annotations::hsfl_r_cbld);
}
void HsflBOp::analyzeDependency(DependencyAnalysis& analysis) {
  if (WalksXBeforeY(*this)) return;
  analysis.OpenReleaseChannel(getCfgOp(), getResult(), annotations::sbld_hsfl_b);
  analysis.OpenWakeChannel(getCfgOp(), getResult(), annotations::hsfl_b_sbld);
  analysis.OpenWakeChannel(getCfgOp(), getResult(), annotations::hsfl_b_cbld);
}
void HsflMOp::analyzeDependency(DependencyAnalysis& analysis) {
  analysis.AddPendingProducer(getCfgOp(), getResult(), annotations::hsfl_m_sbld);
  analysis.OpenReleaseChannel(getCfgOp(), getResult(), annotations::sbld_hsfl_mid);
}

void SbldLhOp::analyzeDependency(DependencyAnalysis& analysis) {
  if (!WalksXBeforeY(*this)) return;
  analysis.CloseReleaseChannel(getCfgOp(), getInput(), annotations::sbld_hsfl_r);
  analysis.CloseWakeChannel(getCfgOp(), getInput(), annotations::hsfl_r_sbld);
}
void SbldThOp::analyzeDependency(DependencyAnalysis& analysis) {
  if (WalksXBeforeY(*this)) return;
  analysis.CloseReleaseChannel(getCfgOp(), getInput(), annotations::sbld_hsfl_b);
  analysis.CloseWakeChannel(getCfgOp(), getInput(), annotations::hsfl_b_sbld);
}
void SbldMhOp::analyzeDependency(DependencyAnalysis& analysis) {
  analysis.WaitForProducers(getCfgOp(), getInput(), annotations::hsfl_m_sbld);
  analysis.CloseReleaseChannel(getCfgOp(), getInput(), annotations::sbld_hsfl_mid);
}
void CbldLhOp::analyzeDependency(DependencyAnalysis& analysis) {
  if (WalksXBeforeY(*this))
    analysis.CloseWakeChannel(getCfgOp(), getInput(), annotations::hsfl_r_cbld);
}
void CbldThOp::analyzeDependency(DependencyAnalysis& analysis) {
  if (!WalksXBeforeY(*this))
    analysis.CloseWakeChannel(getCfgOp(), getInput(), annotations::hsfl_b_cbld);
}

}  // namespace mlir::zuna::V3_0
