#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/passes/ChannelModes.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/FunctionPass.h"
#include "proprietary/backends/zuna/v3/passes/TileGroup.h"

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
  bool linksInFlow = false;
  uint32_t maxFusedSteps = 0;  // with a convolution, behind the first flow
};

FusionSettings GetSettings(uint32_t level) {
  switch (level) {
    case 0:
      return {{.maxSteps = 1}};
    case 1:
      return {{.maxSteps = 32}, true, 1};
    case 2:
      return {{.maxSteps = 32}, true, 2};
    default:
      return {{.maxSteps = 100, .keepsHistory = true, .reusesInputs = true, .fusesResizes = true},
              true,
              25};
  }
}

Block* GetNext(Block& block) {
  const auto successors = block.getTerminator()->getSuccessors();
  return successors.empty() ? nullptr : successors.back();
}

// Moves what doesn't depend on the group from the plain block behind it to the one in front of it.
void MoveForward(Block& behind, llvm::ArrayRef<Block*> group, Block& before) {
  const auto isBound = [&](Value operand) {
    Block* const source = operand.getParentBlock();
    return source == &behind || llvm::is_contained(group, source);
  };
  for (Operation& op : llvm::make_early_inc_range(behind.without_terminator())) {
    if (!op.hasAttr(notes::IsVolatile) && llvm::none_of(op.getOperands(), isBound)) {
      op.moveBefore(before.getTerminator());
    }
  }
}

// The flow behind the group; null when there is something in between. `before` stands in front of
// the group.
Block* FindNextFlow(llvm::ArrayRef<Block*> group, Block& before) {
  Block* next = GetNext(*group.back());
  while (!GetFlow(*next)) {
    MoveForward(*next, group, before);
    auto branch = mlir::dyn_cast<BranchOp>(next->front());
    if (!branch) return nullptr;
    Block* const behind = branch.getDest();
    next->replaceAllUsesWith(behind);
    next->erase();
    next = behind;
  }
  return next;
}

bool EndsWithReshape(Block& flow) {
  for (Operation& op : llvm::reverse(flow)) {
    if (mlir::isa<SteOp, SteReshapeOp>(op)) return mlir::isa<SteReshapeOp>(op);
  }
  return false;
}

bool HasNarrowBlocks(Block* flow) {
  return llvm::any_of(*flow, [](Operation& op) {
    return op.hasAttr(notes::BlockCModeRequirement) &&
           GetIntAttr(&op, notes::BlockCModeRequirement) != 16;
  });
}

// The convolution reads the concatenation from memory.
void MergeParts(FusedConcatOp concat) {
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

// Joins flows that hand their results on without memory, and finds tiles for them.
class Fusion {
 public:
  explicit Fusion(const FusionSettings& settings) : settings_(settings), tiles_(settings.tiles) {}

  LogicalResult Run(mlir::func::FuncOp function) {
    for (Block* block = &function.front(); block; block = GetNext(*block)) {
      FlowIndicatorOp flow = GetFlow(*block);
      if (!flow || flow->hasAttr(notes::FirstTileC)) continue;
      auto concats = block->getOps<FusedConcatOp>();
      if (failed(concats.empty() ? Tile(Grow(*block)) : FuseConcat(*concats.begin()))) {
        return mlir::failure();
      }
    }
    return mlir::success();
  }

 private:
  // One part must come from another flow of the group, so the first one is copied by a flow. If the
  // two don't go together, the walk comes back to the convolution.
  LogicalResult FuseConcat(FusedConcatOp concat) {
    mlir::OpOperand& part = concat->getOpOperand(0);
    const Value tensor = part.get();
    mlir::Operation* const copy = InsertDMAFlow(part);
    if (!copy) return mlir::failure();
    const Group group = Grow(*copy->getBlock());
    if (group.size() > 1) return Tile(group);
    part.set(tensor);
    Block* const flow = copy->getBlock();
    Block* const next = GetNext(*flow);
    copy->getBlock()->getTerminator()->erase();
    flow->replaceAllUsesWith(next);
    flow->erase();
    MergeParts(concat);
    return mlir::success();
  }

  // The flow with as many of those behind it as can be tiled together. What was its block now
  // stands in front of it.
  Group Grow(Block& first) {
    Group group = {&SplitFlowBlock(first.front())};
    size_t numFlows = 1;
    bool hasCheckedBlocks = false;
    tiles_.Reset();
    const TileContext& context = tiles_.context;
    if (settings_.tiles.maxSteps == 1 || PushStep(tiles_, *group.front()) != StepStatus::Joined) {
      return group;
    }
    while (group.size() < settings_.tiles.maxSteps) {
      Block* const next = FindNextFlow(group, first);
      if (!next || EndsWithReshape(*group.back())) break;
      auto isHead = GetFlow(*next)->getAttrOfType<mlir::BoolAttr>(notes::FusionHead);
      if (isHead && isHead.getValue()) break;

      const StepStatus status = PushStep(tiles_, *next);
      if (status != StepStatus::Joined && status != StepStatus::StoredTwice) break;
      if (context.fusedSteps >= settings_.maxFusedSteps) break;
      if (!hasCheckedBlocks && context.fusedSteps == 1 && context.countedSteps <= 1) {
        hasCheckedBlocks = true;
        if (llvm::any_of(group, HasNarrowBlocks)) break;
      }
      if (status == StepStatus::Joined) {
        tiles_.context.SetLinksInFlow(settings_.linksInFlow);
        if (!DoTile(tiles_.context)) break;
      }
      group.push_back(next);
      if (status == StepStatus::Joined) numFlows = group.size();
    }
    group.resize(numFlows);
    return group;
  }

  LogicalResult Tile(const Group& group) { return TileGroup(tiles_, group, settings_.linksInFlow); }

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
