#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"

// The element-wise engine uses three kinds of constant tables: factors for each channel, slopes for
// each channel, and lookup tables of functions. Each table belongs to a configuration, a
// `zuna.CFLD_CFG`. One group of commands loads all tables of a configuration. If several flows have
// been joined to one, the joined flow has the configurations of all of them. This pass lets tables
// of different configurations use the same configuration where possible, which saves commands.

namespace quiren::zuna::V3_0 {
namespace {

using namespace mlir::zuna::V3_0;
using mlir::Operation;

constexpr llvm::StringLiteral kInputType = "eweInputDataType", kOutputType = "eweOutputDataType";

bool IsTableLoader(Operation* op) { return mlir::isa<CfldBnOp, CfldPreluOp, CfldActLutOp>(op); }

// Returns the operation of the element-wise engine that uses the first table of a configuration, or
// nullptr if the configuration has no tables for this engine.
Operation* FindConstantConsumer(CfldCfgOp cfg) {
  for (Operation* user : mlir::cast<CfgProducerInterface>(*cfg).getCfgConsumers()) {
    if (IsTableLoader(user)) return GetFirstUser(user);
  }
  return nullptr;
}

// Returns whether the tables of two loaders can share a configuration. The tables must be of
// different kinds: factors (CfldBnOp), slopes (CfldPreluOp) or a lookup table. If one table has
// factors and the other one slopes, the engine must use both tables in the same pass.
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

// Returns whether the operation that uses the table of `second` reads the result of the one that
// uses the table of `first`.
bool AreUsedInSuccession(CfldCfgOp first, CfldCfgOp second) {
  Operation* const consumer = FindConstantConsumer(first);
  Operation* const nextConsumer = FindConstantConsumer(second);
  return consumer && nextConsumer && GetFirstUser(consumer) == nextConsumer;
}

bool HaveTypes(CfldCfgOp cfg, CfldCfgOp candidate) {
  return cfg->hasAttr(kInputType) && candidate->hasAttr(kInputType);
}

// Returns whether `cfg` has room for its own element types and those of `candidate`. A
// configuration only holds one input type and one output type. So if both configurations have
// types, their tables must be for two successive operations: the engine then only needs the input
// type of the first operation and the output type of the second.
bool HasRoomForTypes(CfldCfgOp cfg, CfldCfgOp candidate) {
  return !HaveTypes(cfg, candidate) || AreUsedInSuccession(cfg, candidate) ||
         AreUsedInSuccession(candidate, cfg);
}

// Merges the element types of two configurations. Their tables are for two successive operations,
// and either configuration can belong to the operation that runs first. `cfg` gets the input type
// of the operation that runs first, and the output type of the other one. `candidate` loses its
// types.
void MergeTypes(CfldCfgOp cfg, CfldCfgOp candidate) {
  const bool comesFirst = AreUsedInSuccession(cfg, candidate);
  const llvm::StringRef missingType = comesFirst ? kOutputType : kInputType;
  if (mlir::Attribute type = candidate->getAttr(missingType)) cfg->setAttr(missingType, type);
  candidate->removeAttr(kInputType);
  candidate->removeAttr(kOutputType);
}

// Returns whether the tables of both configurations can be loaded together.
bool CanLoadTablesTogether(CfldCfgOp cfg, CfldCfgOp candidate) {
  Operation* const table = GetFirstUser(candidate);
  const bool hasSameChannels = cfg.getOc() == candidate.getOc();
  return table && hasSameChannels && llvm::all_of(cfg->getUsers(), [&](Operation* other) {
           return CanLoadTogether(other, table);
         });
}

// Lets `cfg` take over the attributes of `candidate`, such as the element types for its tables.
void TakeOverAttributes(CfldCfgOp cfg, CfldCfgOp candidate) {
  // If both have element types, MergeTypes combines them in `cfg`, and removes those of
  // `candidate`. So the loop below doesn't copy them.
  if (HaveTypes(cfg, candidate)) MergeTypes(cfg, candidate);
  for (const mlir::NamedAttribute& attribute : candidate->getAttrs()) {
    cfg->setAttr(attribute.getName(), attribute.getValue());
  }
}

// Lets the tables of `candidate` use the configuration `cfg`, which saves a command. Returns false
// if that is impossible.
bool ShareConfiguration(CfldCfgOp cfg, CfldCfgOp candidate) {
  if (!CanLoadTablesTogether(cfg, candidate) || !HasRoomForTypes(cfg, candidate)) return false;
  TakeOverAttributes(cfg, candidate);
  candidate->getResult(0).replaceAllUsesWith(cfg);
  return true;
}

bool IsLookupTableLoader(Operation* op) { return mlir::isa<CfldActLutOp>(op); }
bool IsFactorOrSlopeLoader(Operation* op) { return mlir::isa<CfldBnOp, CfldPreluOp>(op); }

// Returns whether the first configuration of a flow is for factors or slopes, and only later ones
// are for lookup tables.
bool LoadsLookupTablesLater(llvm::ArrayRef<CfldCfgOp> cfgs, mlir::Block& flow) {
  const bool hasLookupTables = !flow.getOps<CfldActLutOp>().empty();
  const auto firstLoaders = cfgs.front()->getUsers();
  return hasLookupTables && llvm::none_of(firstLoaders, IsLookupTableLoader) &&
         llvm::any_of(firstLoaders, IsFactorOrSlopeLoader);
}

// Merges successive configurations where that is possible: their tables then use the first of them.
// A later pass removes the configurations that are unused then.
void MergeSuccessiveCfgs(llvm::ArrayRef<CfldCfgOp> cfgs) {
  CfldCfgOp cfg = cfgs.front();
  for (CfldCfgOp candidate : llvm::drop_begin(cfgs)) {
    const bool isShared = ShareConfiguration(cfg, candidate);
    if (!isShared) cfg = candidate;  // the next ones can share this one
  }
}

// Annotates the configurations of a flow with the value for the field `cfld_cnt_dist` of their
// commands. The value is 2 if the first configuration is for factors or slopes, only later ones are
// for lookup tables, and tiles don't load their tables again. Otherwise, the value is 1.
void AnnotateOrderOfTables(llvm::ArrayRef<CfldCfgOp> cfgs, mlir::Block& flow) {
  const bool reloadsForEachTile = flow.back().hasAttr(annotations::UseConstReload);
  const uint32_t countDistance = !reloadsForEachTile && LoadsLookupTablesLater(cfgs, flow) ? 2 : 1;
  for (CfldCfgOp cfg : cfgs) SetAnnotations(cfg, {{annotations::CntDist, countDistance}});
}

bool HasTiles(FlowIndicatorOp flow) {
  return flow->getAttrOfType<mlir::IntegerAttr>(annotations::ActC) &&
         flow->getAttrOfType<mlir::IntegerAttr>(annotations::FirstTileC);
}

// Returns whether the tiles of a flow have all channels, and only divide the rows and columns.
bool HaveTilesAllChannels(FlowIndicatorOp flow) {
  return GetIntAttr(flow, annotations::ActC) == GetIntAttr(flow, annotations::FirstTileC);
}

// A flow, which is a block with work for engines, can load several tables of constants. Each table
// needs a configuration, a `CfldCfgOp`. Lets tables of different kinds use the same configuration
// where possible, which saves commands. Also annotates each configuration with the value of its
// field `cfld_cnt_dist`.
mlir::LogicalResult MergeAndAnnotateConfigurations(mlir::func::FuncOp function) {
  for (mlir::Block& block : function) {
    FlowIndicatorOp flow = GetFlow(block);
    if (!flow || !HasTiles(flow)) continue;  // some flows only get their tiles in a later pass
    const auto configurations = llvm::to_vector<4>(block.getOps<CfldCfgOp>());
    if (configurations.empty()) continue;  // the flow loads no tables

    // Tables only share a configuration if each tile has all channels.
    if (HaveTilesAllChannels(flow)) MergeSuccessiveCfgs(configurations);
    // MergeSuccessiveCfgs lets tables use another configuration, but erases no configuration. So
    // `configurations` can still be used here.
    AnnotateOrderOfTables(configurations, block);
  }
  return mlir::success();
}

}  // namespace

std::unique_ptr<mlir::Pass> CreateCfldCfgPostProcessingPass() {
  return std::make_unique<FunctionPass>("(anonymous namespace)::CfldCfgPostProcessingPass",
                                        MergeAndAnnotateConfigurations);
}

}  // namespace quiren::zuna::V3_0
