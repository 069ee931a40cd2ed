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

// Removes a block that only leads to the next one, which it returns.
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

// Returns the flow behind `group`. Moves the operations between the group and this flow to the
// block `before` the group, so that the flow follows the group directly. Returns nullptr if there
// is no such flow, or if an operation can't move, for instance because it needs a result of the
// group.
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
  // Descriptions of tensors stand before the flow, in a block of their own.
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
  // Handles a convolution that reads both parts of a concatenation. It can only read them
  // separately if it is computed together with a flow that makes one of them.
  LogicalResult FuseConcat(FusedConcatOp concat) {
    // Insert a flow that copies the first part, and try to join the convolution with it.
    mlir::OpOperand& part = concat->getOpOperand(0);
    const Value tensor = part.get();
    mlir::Operation* const copy = InsertDMAFlow(part);
    if (!copy) return mlir::failure();
    const Group group = FindGroup(*copy->getBlock());
    const bool canJoin = group.size() > 1;
    if (canJoin) return JoinGroup(group);

    // The convolution can't join the flow that makes the copy. So remove the copy again, and let
    // the convolution read a single tensor.
    part.set(tensor);
    RemoveFlow(*copy->getBlock());
    ConcatenateInMemory(concat);
    return mlir::success();
  }

  // Returns flows that can be computed together, beginning with the one in `first`. This flow moves
  // to a new block, so that `first` can take operations that must run before the group.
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

  // Adds `next` to the flows for which tiles are searched. Returns StepStatus::Joined if `next` can
  // join the group, and StepStatus::NeedsNextFlow if it can only join together with the flow after
  // it. Any other status says why it can't join.
  StepStatus TryJoin(Block& next, const Group& group) {
    const TileContext& context = tiles_.context;
    const bool hadConvolution = context.countedSteps > 0;
    const StepStatus status = PushStep(tiles_, next);
    // `fusedSteps` counts the convolutions behind the first flow.
    if (context.fusedSteps > settings_.maxConvolutionsBehindFirst) return StepStatus::Refused;

    // The first convolution can't join a group in which a flow has narrow blocks. These are made
    // for tensors with few channels.
    const bool isFirstConvolution = !hadConvolution && context.fusedSteps == 1;
    if (isFirstConvolution && llvm::any_of(group, HasNarrowBlocks)) return StepStatus::Refused;
    return status;
  }

  // Returns whether there are tiles for all flows that have joined, and it pays to compute these
  // flows together.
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
