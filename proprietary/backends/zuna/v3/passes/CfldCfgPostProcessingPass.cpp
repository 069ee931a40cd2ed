#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

// The element-wise engine uses three kinds of constant tables: factors for each channel, slopes for
// each channel, and lookup tables of functions. Loaders of tables belong to a configuration, a
// `zuna.CFLD_CFG`, and all tables of a configuration are loaded with one group of commands. When
// flows are joined, each brings a configuration of its own. This pass lets their tables share one
// if possible, which takes fewer commands.

namespace quiren::zuna::V3_0 {
namespace {

using namespace mlir::zuna::V3_0;
using mlir::Operation;

constexpr llvm::StringLiteral kInputType = "eweInputDataType", kOutputType = "eweOutputDataType";

bool IsTableLoader(Operation* op) { return mlir::isa<CfldBnOp, CfldPreluOp, CfldActLutOp>(op); }

// Returns the operation of the element-wise engine that uses the first table of a configuration, or
// nullptr if the configuration is for no table.
Operation* FindConstantConsumer(CfldCfgOp cfg) {
  for (Operation* user : mlir::cast<CfgProducerInterface>(*cfg).getCfgConsumers()) {
    if (IsTableLoader(user)) return GetFirstUser(user);
  }
  return nullptr;
}

// Returns whether two tables can share a configuration. They must be of different kinds. Factors
// and slopes must also be for the same pass of the engine.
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

// Lets the configuration `cfg` hold the element types for two operations of the element-wise
// engine, its own one and that of `candidate`, if one of them reads the result of the other. These
// are the type that the first one reads, and the type that the second one writes. Removes both
// types from `candidate`. Returns false if neither operation reads the result of the other.
bool MergeTypes(CfldCfgOp cfg, CfldCfgOp candidate) {
  Operation* const consumer = FindConstantConsumer(cfg);
  Operation* const otherConsumer = FindConstantConsumer(candidate);
  if (!consumer || !otherConsumer) return false;
  const bool isFirst = GetFirstUser(consumer) == otherConsumer;
  if (!isFirst && GetFirstUser(otherConsumer) != consumer) return false;

  const llvm::StringRef replacedType = isFirst ? kOutputType : kInputType;
  if (mlir::Attribute type = candidate->getAttr(replacedType)) cfg->setAttr(replacedType, type);
  candidate->removeAttr(kInputType);
  candidate->removeAttr(kOutputType);
  return true;
}

// Lets the tables of `candidate` use the configuration `cfg` instead. This saves a command, since
// each configuration takes one. Returns false if that is impossible.
bool ShareConfiguration(CfldCfgOp cfg, CfldCfgOp candidate) {
  // Check that both are for the same number of channels, and that their tables can be loaded
  // together.
  Operation* const candidateUser = GetFirstUser(candidate);
  if (!candidateUser || cfg.getOc() != candidate.getOc()) return false;
  const bool canLoadTogether = llvm::all_of(
      cfg->getUsers(), [&](Operation* user) { return CanLoadTogether(user, candidateUser); });
  if (!canLoadTogether) return false;

  // A configuration can hold the element types with which the engine computes. If both have some,
  // they must be merged.
  const bool bothHaveTypes = cfg->hasAttr(kInputType) && candidate->hasAttr(kInputType);
  if (bothHaveTypes && !MergeTypes(cfg, candidate)) return false;

  // Move the annotations and the tables of `candidate` to `cfg`.
  for (const mlir::NamedAttribute& attribute : candidate->getAttrs()) {
    cfg->setAttr(attribute.getName(), attribute.getValue());
  }
  candidate->getResult(0).replaceAllUsesWith(cfg);
  return true;
}

// Returns whether the first configuration of a flow is for factors or slopes, and a later one for
// lookup tables. Returns false if the flow loads its factors and slopes again for each tile.
bool LoadsLookupTablesLater(llvm::ArrayRef<CfldCfgOp> cfgs, mlir::Block& flow) {
  CfldCfgOp first = cfgs.front();
  return !flow.back().hasAttr(annotations::UseConstReload) &&
         !flow.getOps<CfldActLutOp>().empty() &&
         llvm::none_of(first->getUsers(),
                       [](Operation* user) { return isa<CfldActLutOp>(user); }) &&
         llvm::any_of(first->getUsers(),
                      [](Operation* user) { return isa<CfldBnOp, CfldPreluOp>(user); });
}

// Lets the tables of successive configurations share one, where that is possible. The others keep
// their own.
void MergeSuccessiveCfgs(llvm::ArrayRef<CfldCfgOp> cfgs) {
  CfldCfgOp cfg = cfgs.front();
  for (CfldCfgOp candidate : llvm::drop_begin(cfgs)) {
    const bool isShared = ShareConfiguration(cfg, candidate);
    if (!isShared) cfg = candidate;  // the next ones can share this one
  }
}

// Merges successive configurations of a flow if their tables can be loaded together. Each table
// that is loaded to the chip has a configuration, which takes a command. A flow is a block of
// operations that run together.
mlir::LogicalResult ProcessCfgs(mlir::func::FuncOp function) {
  for (mlir::Block& block : function) {
    // A flow has tiles if it has annotations for its channels (ActC), and for those of the first
    // tile (FirstTileC).
    FlowIndicatorOp flow = GetFlow(block);
    const bool hasTiles = flow && flow->getAttrOfType<mlir::IntegerAttr>(annotations::ActC) &&
                          flow->getAttrOfType<mlir::IntegerAttr>(annotations::FirstTileC);
    if (!hasTiles) continue;
    const auto cfgs = llvm::to_vector<4>(block.getOps<CfldCfgOp>());
    if (cfgs.empty()) continue;

    // Tables can be loaded together only if the flow isn't cut along its channels.
    const bool hasAllChannelsInFirstTile =
        GetIntAttr(flow, annotations::ActC) == GetIntAttr(flow, annotations::FirstTileC);
    if (hasAllChannelsInFirstTile) MergeSuccessiveCfgs(cfgs);

    // Annotate the value of the command's field `cfld_cnt_dist`. It is 2 if the flow loads lookup
    // tables after other tables, and otherwise 1.
    const uint32_t countDistance = LoadsLookupTablesLater(cfgs, block) ? 2 : 1;
    for (CfldCfgOp cfg : cfgs) SetAnnotations(cfg, {{annotations::CntDist, countDistance}});
  }
  return mlir::success();
}

}  // namespace

std::unique_ptr<mlir::Pass> CreateCfldCfgPostProcessingPass() {
  return std::make_unique<FunctionPass>("(anonymous namespace)::CfldCfgPostProcessingPass",
                                        ProcessCfgs);
}

}  // namespace quiren::zuna::V3_0
