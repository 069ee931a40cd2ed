#include "proprietary/backends/zuna/v3/target/BufferPlan.h"

#include <set>

#include "compiler/allocator/BufferMapping.h"
#include "proprietary/backends/zuna/v3/engines/EncodeDriver.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"

namespace quiren::zuna::V3_0 {

using namespace mlir::zuna::V3_0;

void NumberBuffers(mlir::ModuleOp module, qir::Context& context, dla::IOOpndToTensorMap& operands) {
  std::set<uint64_t> takenIds;
  AssignObjectIds(module, [&](DramBufferInterface owner) {
    const auto createId = [&] {
      return context.CreateTensor({qir::DataType::UInt8, {1}})->GetId();
    };
    const MemoryKind kind = owner.getMemoryKind();
    if (kind != MemoryKind::kInput && kind != MemoryKind::kOutput) return createId();
    const auto link = owner->getAttrOfType<mlir::qir::IOLinkAttr>("iolink");
    auto& entries = kind == MemoryKind::kInput ? operands.mInputMap : operands.mOutputMap;
    dla::IOEntry& entry = entries.at(link->GetKey()).front();
    if (!takenIds.insert(entry.mId).second) entry.mId = createId();
    return entry.mId;
  });
  // Inputs that no operation reads may have lost their buffer.
  for (auto& [link, entries] : operands.mInputMap) {
    for (dla::IOEntry& entry : entries) {
      if (!takenIds.count(entry.mId)) entry.mAttrs |= dla::IOEntry::kUnread;
    }
  }
}

std::optional<BufferPlan> PlanBuffers(mlir::ModuleOp module, uint32_t cores) {
  BufferPlan plan;
  for (uint32_t i = 0; i < cores; ++i) plan.order.AddSequence();
  bool isComplete = true;
  const auto addObjects = [&](auto&& values, std::vector<uint64_t>& ids) {
    for (mlir::Value value : values) {
      if (!IsTensor(value)) continue;
      const auto id = RegisterBuffer(value, plan.objects);
      isComplete &= id.has_value();
      if (id) ids.push_back(*id);
    }
  };
  for (auto function : module.getOps<mlir::func::FuncOp>()) {
    llvm::DenseMap<mlir::Block*, OrderGraph::Key> keys;
    llvm::SmallVector<mlir::Block*, 4> awaited;  // flows that the next one waits for
    for (mlir::Block& block : function) {
      FlowIndicatorOp flow = GetFlow(block);
      if (!flow) {  // a block between flows
        for (auto wait : block.getOps<WaitOp>()) {
          for (mlir::Value signal : wait.getInputs()) awaited.push_back(signal.getParentBlock());
        }
        continue;
      }

      OrderGraph::Step& step = plan.order.AppendInSequence(flow.getCoreId());
      keys[&block] = step.key;
      for (mlir::Block* before : awaited) plan.order.Order(keys.lookup(before), step.key);
      awaited.clear();

      for (mlir::Operation& op : block) {
        addObjects(op.getOperands(), step.inputs);
        if (!mlir::isa<WakeUpOp>(op)) addObjects(op.getResults(), step.outputs);
      }
    }
  }
  if (!isComplete) return std::nullopt;
  return plan;
}

dla::MemoryMap PlaceBuffers(const BufferPlan& plan, const CompilerOptions& options) {
  // Returns the time that it takes to move all objects once, times `weight` (see CostFunction).
  const auto cost = [&](std::span<const compiler::ProposedObject> proposed, uint32_t weight) {
    double time = 0;
    for (const compiler::ProposedObject& object : proposed) {
      const uint32_t bandwidth = object.inL1 ? options.l1Bandwidth : options.zunaBandwidth;
      time += static_cast<double>(object.size) / std::max(1u, bandwidth);
    }
    return time * weight;
  };
  const auto mapping =
      compiler::CreateBufferMapping({.options = options,
                                     .objects = plan.objects,
                                     .schedule = plan.order,
                                     .cost = cost,
                                     .alignment = 128,
                                     .mode = compiler::BufferMappingMode::kIntervalColoring});
  return compiler::BuildMemoryObjectTable(*mapping);
}

}  // namespace quiren::zuna::V3_0
