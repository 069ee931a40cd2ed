#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/engines/DependencyAnalysis.h"

// What each operation tells the analysis: analyzeDependency. A loader or the shuffler waits and
// wakes with its configuration operation (getCfgOp), since that one's command has the fields for
// signals.

namespace mlir::zuna::V3_0 {
namespace {

// Returns whether the next tile lies to the right, not below: then the shuffler keeps columns for
// it, not rows.
bool WalksXBeforeY(Operation* op) {
  const auto mode =
      static_cast<TileWalkMode>(GetIntAttr(&op->getBlock()->back(), notes::TileWalkerMode));
  return mode == TileWalkMode::XYBC || mode == TileWalkMode::BCXY;
}

}  // namespace

void FlowIndicatorOp::analyzeDependency(DependencyAnalysis& analysis) { analysis.EndFlow(*this); }

// --- Loaders wait until the store engine has written what they read ---

static void AddStore(Operation* store, DependencyAnalysis& analysis) {
  for (const Channel& channel :
       {notes::ste_cbld_act, notes::ste_cbld_wt, notes::ste_sbld, notes::ste_cfld}) {
    analysis.AddPendingProducer(store, store->getResult(0), channel);
  }
}
void SteOp::analyzeDependency(DependencyAnalysis& analysis) { AddStore(*this, analysis); }
void SteReshapeOp::analyzeDependency(DependencyAnalysis& analysis) { AddStore(*this, analysis); }

void CbldActOp::analyzeDependency(DependencyAnalysis& analysis) {
  analysis.WaitForProducers(*this, getInput(), notes::ste_cbld_act);
}
void CbldWtOp::analyzeDependency(DependencyAnalysis& analysis) {
  analysis.WaitForProducers(*this, getInput(), notes::ste_cbld_wt);
}
void SbldCfgOp::analyzeDependency(DependencyAnalysis& analysis) {
  SmallVector<Value, 2> inputs;
  for (Operation* user : getCfgConsumers()) {
    if (isa<SbldAct1Op, SbldAct2Op>(user)) inputs.push_back(user->getOperand(1));
  }
  analysis.WaitForProducers(*this, inputs, notes::ste_sbld);
}

// --- Engines wait for tables of constants, and the loader until a table has been read ---

// One pass of the element-wise engine can use two tables: factors (CFLD_BN) and slopes
// (CFLD_PRELU). They are loaded one after the other, and share one signal in each direction: the
// first loader waits for the release of the place, and the second one wakes the engine. `other` is
// the loader of the second table, or null.
static void AddConstants(Operation* loader, Operation* other, DependencyAnalysis& analysis) {
  const Value table = loader->getResult(0);
  if (!other || other->isBeforeInBlock(loader)) {
    analysis.AddPendingProducer(loader, table, notes::cfld_ewe_const);
  }
  if (!other || loader->isBeforeInBlock(other)) {
    analysis.OpenReleaseChannel(loader, table, notes::ewe_cfld_const);
  }
}
// Lets `user` wait for the table of `loader`, and release its place.
static void UseConstants(Operation* user, Operation* loader, Operation* other,
                         DependencyAnalysis& analysis) {
  const Value table = loader->getResult(0);
  analysis.WaitForProducers(user, table, notes::cfld_ewe_const);
  if (!other || loader->isBeforeInBlock(other)) {
    analysis.CloseReleaseChannel(user, table, notes::ewe_cfld_const);
  }
}

void CfldBnOp::analyzeDependency(DependencyAnalysis& analysis) {
  AddConstants(*this, FindActivationPrelu(*this), analysis);

  // The network may have computed the factors. Then the configuration waits for the tensors of all
  // its loaders at once, which the first loader arranges.
  SmallVector<Value, 2> inputs;
  for (Operation* user : cast<CfgProducerInterface>(getCfgOp()).getCfgConsumers()) {
    if (!isa<CfldBnOp>(user)) continue;
    const bool isFirst = inputs.empty();
    if (isFirst && user != *this) return;
    inputs.push_back(user->getOperand(1));
  }
  analysis.WaitForProducers(getCfgOp(), inputs, notes::ste_cfld);
}
void CfldPreluOp::analyzeDependency(DependencyAnalysis& analysis) {
  AddConstants(*this, FindElementwiseBatchNorm(*this), analysis);
}
void CfldActLutOp::analyzeDependency(DependencyAnalysis& analysis) {
  analysis.AddPendingProducer(*this, getResult(), notes::cfld_ewe_lut);
  analysis.OpenReleaseChannel(*this, getResult(), notes::ewe_cfld_lut);
}
void CfldConvTablesOp::analyzeDependency(DependencyAnalysis& analysis) {
  analysis.AddPendingProducer(*this, getResult(), notes::cfld_conv);
  analysis.OpenReleaseChannel(*this, getResult(), notes::conv_cfld);
}

void EweElwOp::analyzeDependency(DependencyAnalysis& analysis) {
  auto factors = getAct2() ? getAct2().getDefiningOp<CfldBnOp>() : CfldBnOp();
  if (factors) UseConstants(*this, factors, FindActivationPrelu(factors), analysis);
}
void EweActiOp::analyzeDependency(DependencyAnalysis& analysis) {
  if (getLut()) {
    analysis.WaitForProducers(*this, getLut(), notes::cfld_ewe_lut);
    analysis.CloseReleaseChannel(*this, getLut(), notes::ewe_cfld_lut);
  }
  auto slopes = getSlope() ? getSlope().getDefiningOp<CfldPreluOp>() : CfldPreluOp();
  if (slopes) UseConstants(*this, slopes, FindElementwiseBatchNorm(slopes), analysis);
}
void ConvOp::analyzeDependency(DependencyAnalysis& analysis) {
  if (!getTables()) return;
  analysis.WaitForProducers(*this, getTables(), notes::cfld_conv);
  analysis.CloseReleaseChannel(*this, getTables(), notes::conv_cfld);
}

// --- The shuffler, and the loaders of what it keeps, wait for each other ---

void HsflROp::analyzeDependency(DependencyAnalysis& analysis) {
  if (!WalksXBeforeY(*this)) return;
  analysis.OpenReleaseChannel(getCfgOp(), getResult(), notes::sbld_hsfl_r);
  analysis.OpenWakeChannel(getCfgOp(), getResult(), notes::hsfl_r_sbld);
  analysis.OpenWakeChannel(getCfgOp(), getResult(), notes::hsfl_r_cbld);
}
void HsflBOp::analyzeDependency(DependencyAnalysis& analysis) {
  if (WalksXBeforeY(*this)) return;
  analysis.OpenReleaseChannel(getCfgOp(), getResult(), notes::sbld_hsfl_b);
  analysis.OpenWakeChannel(getCfgOp(), getResult(), notes::hsfl_b_sbld);
  analysis.OpenWakeChannel(getCfgOp(), getResult(), notes::hsfl_b_cbld);
}
void HsflMOp::analyzeDependency(DependencyAnalysis& analysis) {
  analysis.AddPendingProducer(getCfgOp(), getResult(), notes::hsfl_m_sbld);
  analysis.OpenReleaseChannel(getCfgOp(), getResult(), notes::sbld_hsfl_mid);
}

void SbldLhOp::analyzeDependency(DependencyAnalysis& analysis) {
  if (!WalksXBeforeY(*this)) return;
  analysis.CloseReleaseChannel(getCfgOp(), getInput(), notes::sbld_hsfl_r);
  analysis.CloseWakeChannel(getCfgOp(), getInput(), notes::hsfl_r_sbld);
}
void SbldThOp::analyzeDependency(DependencyAnalysis& analysis) {
  if (WalksXBeforeY(*this)) return;
  analysis.CloseReleaseChannel(getCfgOp(), getInput(), notes::sbld_hsfl_b);
  analysis.CloseWakeChannel(getCfgOp(), getInput(), notes::hsfl_b_sbld);
}
void SbldMhOp::analyzeDependency(DependencyAnalysis& analysis) {
  analysis.WaitForProducers(getCfgOp(), getInput(), notes::hsfl_m_sbld);
  analysis.CloseReleaseChannel(getCfgOp(), getInput(), notes::sbld_hsfl_mid);
}
void CbldLhOp::analyzeDependency(DependencyAnalysis& analysis) {
  if (WalksXBeforeY(*this)) analysis.CloseWakeChannel(getCfgOp(), getInput(), notes::hsfl_r_cbld);
}
void CbldThOp::analyzeDependency(DependencyAnalysis& analysis) {
  if (!WalksXBeforeY(*this)) analysis.CloseWakeChannel(getCfgOp(), getInput(), notes::hsfl_b_cbld);
}

}  // namespace mlir::zuna::V3_0
