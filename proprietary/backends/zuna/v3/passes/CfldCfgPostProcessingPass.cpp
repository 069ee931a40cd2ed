#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

namespace quiren::zuna::V3_0 {
namespace {

using namespace mlir::zuna::V3_0;
using mlir::Operation;

constexpr llvm::StringLiteral kInputType = "eweInputDataType", kOutputType = "eweOutputDataType";

bool IsLoader(Operation* op) { return mlir::isa<CfldBnOp, CfldPreluOp, CfldActLutOp>(op); }

// The engine's operation that uses the first table of a configuration.
Operation* FindConstantConsumer(CfldCfgOp cfg) {
  for (Operation* user : mlir::cast<CfgProducerInterface>(*cfg).getCfgConsumers()) {
    if (IsLoader(user)) return GetFirstUser(user);
  }
  return nullptr;
}

// Whether tables of both kinds can be loaded together: one of each, for the same values.
bool GoTogether(Operation* loader, Operation* candidate) {
  if (loader->getName() == candidate->getName()) return false;
  if (mlir::isa<CfldBnOp>(candidate) && mlir::isa<CfldPreluOp>(loader)) {
    return FindElementwiseBatchNorm(loader) == candidate;
  }
  if (mlir::isa<CfldPreluOp>(candidate) && mlir::isa<CfldBnOp>(loader)) {
    return FindActivationPrelu(loader) == candidate;
  }
  return true;
}

// The configuration serves the candidate's tables as well. False when it can't.
bool Fold(CfldCfgOp cfg, CfldCfgOp candidate) {
  Operation* const candidateUser = GetFirstUser(candidate);
  if (!candidateUser || cfg.getOc() != candidate.getOc() ||
      llvm::any_of(cfg->getUsers(),
                   [&](Operation* user) { return !GoTogether(user, candidateUser); })) {
    return false;
  }
  if (cfg->hasAttr(kInputType) && candidate->hasAttr(kInputType)) {
    // Two operations in a row: the types are those at both ends.
    Operation *const consumer = FindConstantConsumer(cfg), *const other =
                                                               FindConstantConsumer(candidate);
    if (!consumer || !other) return false;
    const bool isBefore = GetFirstUser(consumer) == other;
    if (!isBefore && GetFirstUser(other) != consumer) return false;
    const llvm::StringRef taken = isBefore ? kOutputType : kInputType;
    if (mlir::Attribute type = candidate->getAttr(taken)) cfg->setAttr(taken, type);
    candidate->removeAttr(kInputType);
    candidate->removeAttr(kOutputType);
  }
  for (const mlir::NamedAttribute& attribute : candidate->getAttrs()) {
    cfg->setAttr(attribute.getName(), attribute.getValue());
  }
  candidate->getResult(0).replaceAllUsesWith(cfg);
  return true;
}

// Whether the first configuration loads factors or slopes, and another one the flow's function.
bool LoadsFunctionsLater(llvm::ArrayRef<CfldCfgOp> cfgs, mlir::Block& flow) {
  CfldCfgOp first = cfgs.front();
  return !flow.back().hasAttr(notes::UseConstReload) && !flow.getOps<CfldActLutOp>().empty() &&
         llvm::none_of(first->getUsers(),
                       [](Operation* user) { return isa<CfldActLutOp>(user); }) &&
         llvm::any_of(first->getUsers(),
                      [](Operation* user) { return isa<CfldBnOp, CfldPreluOp>(user); });
}

mlir::LogicalResult ProcessCfgs(mlir::func::FuncOp function) {
  for (mlir::Block& block : function) {
    FlowIndicatorOp flow = GetFlow(block);
    if (!flow || !flow->getAttrOfType<mlir::IntegerAttr>(notes::ActC) ||
        !flow->getAttrOfType<mlir::IntegerAttr>(notes::FirstTileC)) {
      continue;
    }
    const auto cfgs = llvm::to_vector<4>(block.getOps<CfldCfgOp>());
    if (cfgs.empty()) continue;
    // A table for all channels can be loaded once for several operations.
    if (GetIntAttr(flow, notes::ActC) == GetIntAttr(flow, notes::FirstTileC)) {
      CfldCfgOp cfg = cfgs.front();
      for (CfldCfgOp candidate : llvm::drop_begin(cfgs)) {
        if (!Fold(cfg, candidate)) cfg = candidate;
      }
    }
    const uint32_t count = LoadsFunctionsLater(cfgs, block) ? 2 : 1;
    for (CfldCfgOp cfg : cfgs) SetNotes(cfg, {{notes::CntDist, count}});
  }
  return mlir::success();
}

}  // namespace

std::unique_ptr<mlir::Pass> CreateCfldCfgPostProcessingPass() {
  return std::make_unique<FunctionPass>("(anonymous namespace)::CfldCfgPostProcessingPass",
                                        ProcessCfgs);
}

}  // namespace quiren::zuna::V3_0
