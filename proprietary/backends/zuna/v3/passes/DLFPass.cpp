#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/passes/ChannelModes.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"
#include "proprietary/backends/zuna/v3/passes/TileGroup.h"

// This pass walks through the flows of a function. Beginning with a flow that has no tiles, it adds
// the flows after it one by one to a group, as long as the whole group can be computed together,
// tile by tile. Then it joins the group to a single flow.

namespace quiren::zuna::V3_0 {
namespace {

using namespace mlir::zuna::V3_0;
using mlir::Block;
using mlir::LogicalResult;
using mlir::Operation;
using mlir::Value;

using Group = llvm::SmallVector<Block*, 4>;

struct FusionSettings {
  TileOptions tiles;
  bool linksInFlow = false;  // whether results of convolutions may bypass the share buffer
  // A group must have fewer flows than this that use the convolution buffer, not counting its first
  // flow.
  uint32_t maxFusedSteps = 0;
};

FusionSettings GetSettings(uint32_t level) {
  switch (level) {
    case 0:
      return {{.maxSteps = 1}};
    case 1:
      return {.tiles = {.maxSteps = 32}, .linksInFlow = true, .maxFusedSteps = 1};
    case 2:
      return {.tiles = {.maxSteps = 32}, .linksInFlow = true, .maxFusedSteps = 2};
    default:
      return {.tiles = {.maxSteps = 100,
                        .keepsHistory = true,
                        .reusesInputs = true,
                        .fusesResizes = true},
              .linksInFlow = true,
              .maxFusedSteps = 25};
  }
}

// Returns the block that runs after `block`, or nullptr if that is the last one.
Block* GetNextBlock(Block& block) {
  const auto successors = block.getTerminator()->getSuccessors();
  return successors.empty() ? nullptr : successors.back();
}

// Moves operations from `after`, the plain block after the group, to `before`, the plain block
// before the group, if they don't depend on the group.
void MoveBeforeGroup(Block& after, llvm::ArrayRef<Block*> group, Block& before) {
  const auto dependsOnGroup = [&](Value operand) {
    Block* const source = operand.getParentBlock();
    return source == &after || llvm::is_contained(group, source);
  };
  for (Operation& op : llvm::make_early_inc_range(after.without_terminator())) {
    if (!op.hasAttr(notes::IsVolatile) && llvm::none_of(op.getOperands(), dependsOnGroup)) {
      op.moveBefore(before.getTerminator());
    }
  }
}

// Returns the flow after the group, or nullptr if other operations must run between them. Empties
// and removes plain blocks between them where possible. `before` is the plain block before the
// group.
Block* FindNextFlow(llvm::ArrayRef<Block*> group, Block& before) {
  Block* next = GetNextBlock(*group.back());
  while (!GetFlow(*next)) {
    MoveBeforeGroup(*next, group, before);
    auto branch = mlir::dyn_cast<BranchOp>(next->front());
    if (!branch) return nullptr;
    Block* const destination = branch.getDest();
    next->replaceAllUsesWith(destination);
    next->erase();
    next = destination;
  }
  return next;
}

// Returns whether the last store of a flow gives the tensor another shape. The next flow can't read
// the share buffer then, where the tensor has its old shape.
bool EndsWithReshape(Block& flow) {
  for (Operation& op : llvm::reverse(flow)) {
    if (mlir::isa<SteOp, SteReshapeOp>(op)) return mlir::isa<SteReshapeOp>(op);
  }
  return false;
}

// Returns whether an operation of the flow needs blocks for few channels.
bool HasNarrowBlocks(Block* flow) {
  return llvm::any_of(*flow, [](Operation& op) {
    return op.hasAttr(notes::BlockCModeRequirement) &&
           GetIntAttr(&op, notes::BlockCModeRequirement) != kDefaultCMode;
  });
}

// Replaces a concatenation, of which the convolution would read both parts separately, by one
// tensor in memory that both parts are written into.
void ConcatenateInMemory(FusedConcatOp concat) {
  Block* const before = concat->getBlock();
  SplitFlowBlock(before->front());
  mlir::OpBuilder builder(before->getTerminator());
  const mlir::Type type = concat.getResult().getType();
  llvm::SmallVector<Value, 2> views;
  NNTesseract offset;
  for (Value part : concat->getOperands()) {
    views.push_back(builder.create<TensorStoreViewOp>(
        concat.getLoc(), type, part,
        mlir::qir::NNMultiplierAttr::get(concat.getContext(), {1, 1, 1}),
        mlir::qir::NNTesseractAttr::get(concat.getContext(), offset)));
    offset.c += mlir::qir::GetValueShape(part).Back();
  }
  concat.getResult().replaceAllUsesWith(
      builder.create<TensorMergeOp>(concat.getLoc(), type, views));
  concat.erase();
}

class Fusion {
 public:
  explicit Fusion(const FusionSettings& settings) : settings_(settings), tiles_(settings.tiles) {}

  LogicalResult Run(mlir::func::FuncOp function) {
    for (Block* block = &function.front(); block; block = GetNextBlock(*block)) {
      FlowIndicatorOp flow = GetFlow(*block);
      if (!flow || flow->hasAttr(notes::FirstTileC)) continue;
      auto concats = block->getOps<FusedConcatOp>();
      if (failed(concats.empty() ? JoinGroup(FindGroup(*block)) : FuseConcat(*concats.begin()))) {
        return mlir::failure();
      }
    }
    return mlir::success();
  }

 private:
  // Joins the convolution that reads a concatenation with other flows. The convolution can read
  // both parts separately only if one of them comes from a flow of its group. So a flow that copies
  // the first part is inserted, and a group is built from that. If the convolution isn't in the
  // group, the flow is removed again, and Run continues with the convolution, which then reads one
  // tensor.
  LogicalResult FuseConcat(FusedConcatOp concat) {
    mlir::OpOperand& part = concat->getOpOperand(0);
    const Value tensor = part.get();
    mlir::Operation* const copy = InsertDMAFlow(part);
    if (!copy) return mlir::failure();
    const Group group = FindGroup(*copy->getBlock());
    if (group.size() > 1) return JoinGroup(group);

    part.set(tensor);
    Block* const flow = copy->getBlock();
    Block* const next = GetNextBlock(*flow);
    copy->getBlock()->getTerminator()->erase();
    flow->replaceAllUsesWith(next);
    flow->erase();
    ConcatenateInMemory(concat);
    return mlir::success();
  }

  // Returns the flow in `first` and as many flows after it as can be tiled together. Moves the flow
  // to a new block, so that `first` becomes the plain block before the group.
  Group FindGroup(Block& first) {
    Group group = {&SplitFlowBlock(first.front())};
    size_t numJoined = 1;  // flows after these only stay if a later one joins
    bool hasCheckedBlocks = false;
    tiles_.Reset();
    const TileContext& context = tiles_.context;
    if (settings_.tiles.maxSteps == 1 || PushStep(tiles_, *group.front()) != StepStatus::Joined) {
      return group;
    }
    while (group.size() < settings_.tiles.maxSteps) {
      Block* const next = FindNextFlow(group, first);
      if (!next || EndsWithReshape(*group.back())) break;
      // The graph can ask that a flow begins a new group.
      auto isHead = GetFlow(*next)->getAttrOfType<mlir::BoolAttr>(notes::FusionHead);
      if (isHead && isHead.getValue()) break;

      const StepStatus status = PushStep(tiles_, *next);
      if (status != StepStatus::Joined && status != StepStatus::StoredTwice) break;
      if (context.fusedSteps >= settings_.maxFusedSteps) break;

      // The first convolution of the group can't follow on flows with blocks for few channels.
      if (!hasCheckedBlocks && context.fusedSteps == 1 && context.countedSteps <= 1) {
        hasCheckedBlocks = true;
        if (llvm::any_of(group, HasNarrowBlocks)) break;
      }

      if (status == StepStatus::Joined) {
        tiles_.context.SetLinksInFlow(settings_.linksInFlow);
        if (!DoTile(tiles_.context)) break;
      }
      group.push_back(next);
      if (status == StepStatus::Joined) numJoined = group.size();
    }
    group.resize(numJoined);
    return group;
  }

  LogicalResult JoinGroup(const Group& group) {
    return TileGroup(tiles_, group, settings_.linksInFlow);
  }

  const FusionSettings settings_;
  FlowTiles tiles_;
};

}  // namespace

std::unique_ptr<mlir::Pass> CreateDLFPass(uint32_t level) {
  return std::make_unique<FunctionPass>(
      "(anonymous namespace)::DLFPass",
      [level](mlir::func::FuncOp function) { return Fusion(GetSettings(level)).Run(function); });
}

}  // namespace quiren::zuna::V3_0
