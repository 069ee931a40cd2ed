#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/passes/ChannelModes.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"
#include "proprietary/backends/zuna/v3/passes/TileGroup.h"

// This pass joins flows that can be computed together, tile by tile. A flow is a block with the
// operations of ZUNA's engines for a layer. Beginning with a flow that has no tiles yet, the pass
// adds the following flows one by one to a group, as long as they can join it and it pays to
// compute the whole group together. Then it makes a single flow of the group.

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
  // How many flows of a group may use the convolution buffer, not counting the group's first flow.
  uint32_t maxConvolutionsBehindFirst = 0;
};

// How flows may be joined on each optimization level of the compiler.
constexpr FusionSettings kSettings[] = {
    {.tiles = {.maxSteps = 1}},
    {.tiles = {.maxSteps = 32}, .mayBypassBuffer = true},
    {.tiles = {.maxSteps = 32}, .mayBypassBuffer = true, .maxConvolutionsBehindFirst = 1},
    {.tiles = {.maxSteps = 100, .keepsHistory = true, .reusesInputs = true, .fusesResizes = true},
     .mayBypassBuffer = true,
     .maxConvolutionsBehindFirst = 24},
};

// Returns the block that runs after `block`, or nullptr if that is the last one.
Block* GetNextBlock(Block& block) {
  const auto successors = block.getTerminator()->getSuccessors();
  return successors.empty() ? nullptr : successors.back();
}

// Moves operations from the block after the group to the one before it, unless they depend on the
// group or are volatile. Both blocks are plain, that is, they aren't flows.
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

// Returns whether a block has no operation but the branch to the next block.
bool IsEmptyBlock(Block& block) { return mlir::isa<BranchOp>(block.front()); }

// Removes a block that only branches to the next block. Returns the next block.
Block* RemoveEmptyBlock(Block& block) {
  Block* const next = mlir::cast<BranchOp>(block.front()).getDest();
  block.replaceAllUsesWith(next);
  block.erase();
  return next;
}

// Removes a flow whose results nobody reads.
void RemoveFlow(Block& flow) {
  Block* const next = GetNextBlock(flow);
  flow.getTerminator()->erase();
  flow.replaceAllUsesWith(next);
  flow.erase();
}

// Returns the next flow behind `group`. If operations stand between the group and this flow, moves
// them to the block `before`, which runs before the group. Returns nullptr if there is no next
// flow. Also returns nullptr if an operation can't move, for instance because it needs a result of
// the group.
Block* ClearWayToNextFlow(llvm::ArrayRef<Block*> group, Block& before) {
  Block* next = GetNextBlock(*group.back());
  while (!GetFlow(*next)) {
    MoveBeforeGroup(*next, group, before);
    if (!IsEmptyBlock(*next)) return nullptr;
    next = RemoveEmptyBlock(*next);
  }
  return next;
}

// Returns whether the last operation of `flow` that stores a tensor also reshapes it. Then the next
// flow can't be computed together with this one, because it would find the tensor with its old
// shape on the chip.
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

// Returns whether an operation of the flow requires another channel mode than 16 for its blocks on
// the chip. Such blocks are made for tensors with few channels.
bool HasNarrowBlocks(Block* flow) {
  return llvm::any_of(*flow, [](Operation& op) {
    return op.hasAttr(annotations::BlockCModeRequirement) &&
           GetIntAttr(&op, annotations::BlockCModeRequirement) != kDefaultCMode;
  });
}

// Describes a tensor in memory that has the operands of `concat` one behind the other, along its
// channels. This copies nothing: it only tells where each operand lies.
TensorMergeOp DescribeConcatenation(mlir::OpBuilder& builder, FusedConcatOp concat) {
  const mlir::Type type = concat.getResult().getType();
  llvm::SmallVector<Value, 2> parts;
  uint32_t firstChannel = 0;  // of the next operand
  for (Value operand : concat->getOperands()) {
    parts.push_back(PlacePart(builder, concat.getLoc(), type, operand, firstChannel));
    firstChannel += mlir::qir::GetValueShape(operand).Back();
  }
  return builder.create<TensorMergeOp>(concat.getLoc(), type, parts);
}

// Lets a convolution read a single tensor in memory, into which both parts of its input are
// written, instead of reading the parts separately.
void ConcatenateInMemory(FusedConcatOp concat) {
  // Move the convolution's flow to a new block. The old block then runs before the flow, and gets
  // the operations that describe the concatenated tensor.
  Block& blockBeforeFlow = EndBlockBefore(/*position=*/concat->getBlock()->front());
  mlir::OpBuilder builder(blockBeforeFlow.getTerminator());
  concat.getResult().replaceAllUsesWith(DescribeConcatenation(builder, concat));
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
  // Handles a convolution whose input is the concatenation of two tensors. The convolution can read
  // one tensor on the chip if the previous flow of its group has left it there, and load the other
  // one from memory. If that is impossible, the convolution reads a single tensor in memory, into
  // which both tensors are written.
  LogicalResult FuseConcat(FusedConcatOp concat) {
    // Insert a flow that copies the first tensor. If the convolution can join this flow, it reads
    // the copy on the chip.
    mlir::OpOperand& part = concat->getOpOperand(0);
    const Value tensor = part.get();
    mlir::Operation* const copy = InsertDMAFlow(part);
    if (!copy) return mlir::failure();
    const Group group = FindGroup(*copy->getBlock());
    const bool canJoin = group.size() > 1;
    if (canJoin) return JoinGroup(group);

    // The convolution can't join the flow that copies the first tensor. So remove this flow again.
    // Instead, let the convolution read one tensor in memory that contains both operands of
    // `concat`.
    part.set(tensor);
    RemoveFlow(*copy->getBlock());
    ConcatenateInMemory(concat);
    return mlir::success();
  }

  // Returns a group of flows that can be computed together. It begins with the flow in `first`,
  // which moves to a new block. `first` stays in front of the group as a plain block. Operations
  // that stand between the flows of the group move to `first`.
  Group FindGroup(Block& first) {
    Group group = {&MoveFlowToNewBlock(first)};
    tiles_.Reset();
    if (settings_.tiles.maxSteps == 1 || PushStep(tiles_, *group.front()) != StepStatus::Joined) {
      return group;
    }
    size_t numJoined = 1;  // flows that stay in the group; those behind them may still leave
    while (group.size() < settings_.tiles.maxSteps) {
      Block* const next = ClearWayToNextFlow(group, first);
      if (!next || EndsWithReshape(*group.back()) || MustBeginGroup(*next)) break;
      const StepStatus status = TryJoin(*next, group);
      const bool needsNextFlow = status == StepStatus::NeedsNextFlow;
      if (status != StepStatus::Joined && !needsNextFlow) break;
      group.push_back(next);
      if (needsNextFlow) continue;  // `next` can only join together with the flow after it
      if (!HasTiles()) break;
      numJoined = group.size();
    }
    group.resize(numJoined);
    return group;
  }

  // Returns StepStatus::Joined if `next` can join `group`, and StepStatus::NeedsNextFlow if `next`
  // can only join together with the flow after it. In both cases, adds `next` to `tiles_`,
  // the flows for which tiles are searched. Any other status says why `next` can't join.
  StepStatus TryJoin(Block& next, const Group& group) {
    const TileContext& context = tiles_.context;
    const bool hadConvolution = context.countedSteps > 0;
    const StepStatus status = PushStep(tiles_, next);
    // `fusedSteps` tells how many flows use the convolution buffer, not counting the group's first
    // flow.
    if (context.fusedSteps > settings_.maxConvolutionsBehindFirst) return StepStatus::Refused;

    // If `next` uses the convolution buffer, and no flow of `group` does, then no flow of `group`
    // may have narrow blocks. Such blocks are made for tensors with few channels.
    const bool isFirstConvolution = !hadConvolution && context.fusedSteps == 1;
    if (isFirstConvolution && llvm::any_of(group, HasNarrowBlocks)) return StepStatus::Refused;
    return status;
  }

  // Returns whether DoTile finds tiles in which all flows of the group can be computed together.
  // DoTile also returns false if it expects that computing them together doesn't pay.
  bool HasTiles() {
    tiles_.context.SetLinksInFlow(settings_.mayBypassBuffer);
    return DoTile(tiles_.context);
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
      "(anonymous namespace)::DLFPass", [level](mlir::func::FuncOp function) {
        return Fusion(kSettings[std::min(level, 3u)]).Run(function);
      });
}

}  // namespace quiren::zuna::V3_0
