#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/passes/ChannelModes.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"
#include "proprietary/backends/zuna/v3/passes/TileGroup.h"

// This pass joins flows that can be computed together, tile by tile. A flow is a block with the
// operations of ZUNA's engines for a layer. Beginning with a flow that has no tiles yet, the pass
// adds the following flows one by one to a group, as long as they can join it and there are tiles
// for the whole group. Then it makes a single flow of the group.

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
  bool mayBypassBuffer = false;  // whether results of convolutions may bypass the share buffer
  // A group of joined flows must have fewer flows than this that use the convolution buffer. Its
  // first flow isn't counted.
  uint32_t maxFusedSteps = 0;
};

// Returns under which conditions several flows may be joined on this optimization level of the
// compiler. A flow is the chain of operations for a layer. `maxSteps` is the largest number of
// flows in a group. In a group of several flows, fewer than `maxFusedSteps` of those behind the
// first one may use the convolution buffer.
FusionSettings GetSettings(uint32_t level) {
  switch (level) {
    case 0:
      return {{.maxSteps = 1}};
    case 1:
      return {.tiles = {.maxSteps = 32}, .mayBypassBuffer = true, .maxFusedSteps = 1};
    case 2:
      return {.tiles = {.maxSteps = 32}, .mayBypassBuffer = true, .maxFusedSteps = 2};
    default:
      return {.tiles = {.maxSteps = 100,
                        .keepsHistory = true,
                        .reusesInputs = true,
                        .fusesResizes = true},
              .mayBypassBuffer = true,
              .maxFusedSteps = 25};
  }
}

// Returns the block that runs after `block`, or nullptr if that is the last one.
Block* GetNextBlock(Block& block) {
  const auto successors = block.getTerminator()->getSuccessors();
  return successors.empty() ? nullptr : successors.back();
}

// Moves operations from the block after the group to the one before it, if they don't depend on the
// group. Both blocks are plain, that is, they aren't flows.
void MoveBeforeGroup(Block& after, llvm::ArrayRef<Block*> group, Block& before) {
  const auto dependsOnGroup = [&](Value operand) {
    Block* const source = operand.getParentBlock();
    return source == &after || llvm::is_contained(group, source);
  };
  for (Operation& op : llvm::make_early_inc_range(after.without_terminator())) {
    if (!op.hasAttr(annotations::IsVolatile) && llvm::none_of(op.getOperands(), dependsOnGroup)) {
      op.moveBefore(before.getTerminator());
    }
  }
}

// Returns the flow behind `group`, or nullptr if an operation must stay between. A flow is a block
// with the operations for a layer. The next flow can only join the group if no other block stands
// between, so this function moves the operations of such blocks to `before`, the block before the
// group, and removes the empty blocks.
Block* ClearWayToNextFlow(llvm::ArrayRef<Block*> group, Block& before) {
  Block* next = GetNextBlock(*group.back());
  while (!GetFlow(*next)) {
    MoveBeforeGroup(*next, group, before);
    auto branch = mlir::dyn_cast<BranchOp>(next->front());
    const bool isEmpty = branch != nullptr;  // a block ends with its branch
    if (!isEmpty) return nullptr;

    // Remove the empty block, and let the one before it lead to the next one.
    Block* const destination = branch.getDest();
    next->replaceAllUsesWith(destination);
    next->erase();
    next = destination;
  }
  return next;
}

// Returns whether the last operation that stores a tensor also reshapes it. Then the next flow
// can't join, because it would find the tensor with its old shape on the chip.
bool EndsWithReshape(Block& flow) {
  for (Operation& op : llvm::reverse(flow)) {
    if (mlir::isa<SteOp, SteReshapeOp>(op)) return mlir::isa<SteReshapeOp>(op);
  }
  return false;
}

// Returns whether the graph asks that this flow isn't joined with those before it.
bool MustBeginGroup(Block& flow) {
  auto isHead = GetFlow(flow)->getAttrOfType<mlir::BoolAttr>(annotations::FusionHead);
  return isHead && isHead.getValue();
}

// Returns whether one of the flow's operations needs its tensor in blocks that are made for few
// channels.
bool HasNarrowBlocks(Block* flow) {
  return llvm::any_of(*flow, [](Operation& op) {
    return op.hasAttr(annotations::BlockCModeRequirement) &&
           GetIntAttr(&op, annotations::BlockCModeRequirement) != kDefaultCMode;
  });
}

// Lets two tensors be written into a single one in memory, which a convolution then reads.
// Convolutions can also read both tensors as if they were concatenated along their channels, but
// not in all cases.
void ConcatenateInMemory(FusedConcatOp concat) {
  // Insert a block before the flow, for operations that only describe tensors.
  Block* const before = concat->getBlock();
  SplitFlowBlock(before->front());
  mlir::OpBuilder builder(before->getTerminator());
  const mlir::Type type = concat.getResult().getType();

  // Let each tensor be stored as a part of the larger one, behind the channels of the tensor before
  // it.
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
      if (!flow || flow->hasAttr(annotations::FirstTileC)) continue;
      auto concats = block->getOps<FusedConcatOp>();
      if (failed(concats.empty() ? JoinGroup(FindGroup(*block)) : FuseConcat(*concats.begin()))) {
        return mlir::failure();
      }
    }
    return mlir::success();
  }

 private:
  // Joins a convolution that reads both parts of a concatenation with other flows. It can only read
  // them separately if one of them comes from a flow of its group. So this function inserts a flow
  // that copies the first part, and builds a group that begins with this flow. If the convolution
  // can't join the group, removes the flow again, and lets the convolution read a single tensor.
  LogicalResult FuseConcat(FusedConcatOp concat) {
    mlir::OpOperand& part = concat->getOpOperand(0);
    const Value tensor = part.get();
    mlir::Operation* const copy = InsertDMAFlow(part);
    if (!copy) return mlir::failure();

    // If the convolution can be computed together with the copy, the group has several flows.
    const Group group = FindGroup(*copy->getBlock());
    if (group.size() > 1) return JoinGroup(group);

    // Otherwise, remove the copy again, and let the convolution read a single tensor.
    part.set(tensor);
    Block* const flow = copy->getBlock();
    Block* const next = GetNextBlock(*flow);
    copy->getBlock()->getTerminator()->erase();
    flow->replaceAllUsesWith(next);
    flow->erase();
    ConcatenateInMemory(concat);
    return mlir::success();
  }

  // Returns a group of flows that can be computed together. It begins with the flow in `first`,
  // which moves to a new block. So `first` becomes a plain block, for operations that must run
  // before the group.
  Group FindGroup(Block& first) {
    Group group = {&SplitFlowBlock(first.front())};
    size_t numJoined = 1;  // flows for which there are tiles; those behind them may still leave
    bool hasCheckedBlocks = false;
    tiles_.Reset();
    const TileContext& context = tiles_.context;
    if (settings_.tiles.maxSteps == 1 || PushStep(tiles_, *group.front()) != StepStatus::Joined) {
      return group;
    }
    while (group.size() < settings_.tiles.maxSteps) {
      Block* const next = ClearWayToNextFlow(group, first);
      if (!next || EndsWithReshape(*group.back()) || MustBeginGroup(*next)) break;

      // StoredTwice means that the results of two flows would have to be stored. Then `next` can
      // only join the group together with the flow after it.
      const StepStatus status = PushStep(tiles_, *next);
      const bool needsNextFlow = status == StepStatus::StoredTwice;
      if (status != StepStatus::Joined && !needsNextFlow) break;

      // `fusedSteps` counts the flows behind the first one that use the convolution buffer.
      if (context.fusedSteps >= settings_.maxFusedSteps) break;

      // If `next` has the first convolution of the group, none of the flows before it may use
      // blocks for few channels.
      if (!hasCheckedBlocks && context.fusedSteps == 1 && context.countedSteps <= 1) {
        hasCheckedBlocks = true;
        if (llvm::any_of(group, HasNarrowBlocks)) break;
      }

      group.push_back(next);
      if (needsNextFlow) continue;

      // `next` only belongs to the group if there are tiles for all of its flows together.
      tiles_.context.SetMayBypassBuffer(settings_.mayBypassBuffer);
      if (!DoTile(tiles_.context)) break;
      numJoined = group.size();
    }
    group.resize(numJoined);
    return group;
  }

  LogicalResult JoinGroup(const Group& group) {
    return TileGroup(tiles_, group, settings_.mayBypassBuffer);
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
