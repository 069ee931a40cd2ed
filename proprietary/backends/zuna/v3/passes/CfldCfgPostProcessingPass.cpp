#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

// The element-wise engine uses three kinds of constant tables: factors for each channel, slopes for
// each channel, and lookup tables of functions. Loaders of tables that have the same configuration,
// a `zuna.CFLD_CFG`, are encoded as one group of commands. Each flow has brought a configuration of
// its own when it was joined with others, and this pass lets tables share one where the engine can
// do that.

namespace quiren::zuna::V3_0 {
namespace {

using namespace mlir::zuna::V3_0;
using mlir::Operation;

constexpr llvm::StringLiteral kInputType = "eweInputDataType", kOutputType = "eweOutputDataType";

bool IsTableLoader(Operation* op) { return mlir::isa<CfldBnOp, CfldPreluOp, CfldActLutOp>(op); }

// Returns the operation of the element-wise engine that uses the first table of a configuration, or
// nullptr if it loads no table.
Operation* FindConstantConsumer(CfldCfgOp cfg) {
  for (Operation* user : mlir::cast<CfgProducerInterface>(*cfg).getCfgConsumers()) {
    if (IsTableLoader(user)) return GetFirstUser(user);
  }
  return nullptr;
}

// Returns whether two tables can be loaded together. They must be of different kinds. Factors and
// slopes must also be for the same pass of the engine.
bool CanLoadTogether(Operation* loader, Operation* candidate) {
  if (loader->getName() == candidate->getName()) return false;
  if (mlir::isa<CfldBnOp>(candidate) && mlir::isa<CfldPreluOp>(loader)) {
    return FindElementwiseBatchNorm(loader) == candidate;
  }
  if (mlir::isa<CfldPreluOp>(candidate) && mlir::isa<CfldBnOp>(loader)) {
    return FindActivationPrelu(loader) == candidate;
  }
  return true;
}

// Lets the tables of `candidate` use `cfg` as well. Returns false if that is impossible.
bool ShareConfiguration(CfldCfgOp cfg, CfldCfgOp candidate) {
  Operation* const candidateUser = GetFirstUser(candidate);
  if (!candidateUser || cfg.getOc() != candidate.getOc() ||
      llvm::any_of(cfg->getUsers(),
                   [&](Operation* user) { return !CanLoadTogether(user, candidateUser); })) {
    return false;
  }

  // Both configurations tell the element types that their operation reads and writes. The
  // operations must follow on each other. The common configuration tells what the first one reads
  // and the second one writes.
  if (cfg->hasAttr(kInputType) && candidate->hasAttr(kInputType)) {
    Operation* const consumer = FindConstantConsumer(cfg);
    Operation* const otherConsumer = FindConstantConsumer(candidate);
    if (!consumer || !otherConsumer) return false;
    const bool isFirst = GetFirstUser(consumer) == otherConsumer;
    if (!isFirst && GetFirstUser(otherConsumer) != consumer) return false;
    const llvm::StringRef typeOfOther = isFirst ? kOutputType : kInputType;
    if (mlir::Attribute type = candidate->getAttr(typeOfOther)) cfg->setAttr(typeOfOther, type);
    candidate->removeAttr(kInputType);
    candidate->removeAttr(kOutputType);
  }

  for (const mlir::NamedAttribute& attribute : candidate->getAttrs()) {
    cfg->setAttr(attribute.getName(), attribute.getValue());
  }
  candidate->getResult(0).replaceAllUsesWith(cfg);
  return true;
}

// Returns whether the first configuration of a flow loads factors or slopes, and a later one the
// lookup tables.
bool LoadsLookupTablesLater(llvm::ArrayRef<CfldCfgOp> cfgs, mlir::Block& flow) {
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

    // Tables can be loaded together only if the flow isn't cut along its channels.
    if (GetIntAttr(flow, notes::ActC) == GetIntAttr(flow, notes::FirstTileC)) {
      CfldCfgOp cfg = cfgs.front();
      for (CfldCfgOp candidate : llvm::drop_begin(cfgs)) {
        if (!ShareConfiguration(cfg, candidate)) cfg = candidate;
      }
    }

    const uint32_t count = LoadsLookupTablesLater(cfgs, block) ? 2 : 1;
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
