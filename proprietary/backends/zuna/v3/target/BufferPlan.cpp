#include "proprietary/backends/zuna/v3/target/BufferPlan.h"

#include <set>

#include "compiler/allocator/BufferMapping.h"
#include "proprietary/backends/zuna/v3/engines/EncodeDriver.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"

namespace quiren::zuna::V3_0 {

using namespace mlir::zuna::V3_0;

// Gives each buffer of the compiled network an id, by which commands refer to it until it gets its
// memory. `operands` has the inputs and outputs of the network, whose buffers already have ids
// there. `context` creates new ids.
void NumberBuffers(mlir::ModuleOp module, qir::Context& context, dla::IOOpndToTensorMap& operands) {
  std::set<uint64_t> takenIds;
  AssignObjectIds(module, [&](DramBufferInterface owner) {
    // Each tensor of `context` has an id of its own, so create one just for its id.
    const auto createId = [&] {
      return context.CreateTensor({qir::DataType::UInt8, {1}})->GetId();
    };
    const MemoryKind kind = owner.getMemoryKind();
    if (kind != MemoryKind::kInput && kind != MemoryKind::kOutput) return createId();

    // Find the input or output by its link, which identifies it across graphs. Use its id, or give
    // it a new one if another buffer already has this id.
    const auto link = owner->getAttrOfType<mlir::qir::IOLinkAttr>("iolink");
    auto& entries = kind == MemoryKind::kInput ? operands.mInputMap : operands.mOutputMap;
    dla::IOEntry& entry = entries.at(link->GetKey()).front();
    if (!takenIds.insert(entry.mId).second) entry.mId = createId();
    return entry.mId;
  });

  // If no operation reads an input, it may have no buffer. Mark it, so that the runtime doesn't
  // need one.
  for (auto& [link, entries] : operands.mInputMap) {
    for (dla::IOEntry& entry : entries) {
      if (!takenIds.count(entry.mId)) entry.mAttrs |= dla::IOEntry::kUnread;
    }
  }
}

// Declares the buffers in which the tensors among `values` lie, and appends their ids to `ids`.
// Returns false if one of them is for a constant of an unsupported type. Other values, such as
// those that engines pass on to each other, have no buffer.
template <typename Values>
static bool AddBuffers(Values&& values, dla::ObjectDeclTable& objects, std::vector<uint64_t>& ids) {
  bool isComplete = true;
  for (mlir::Value value : values) {
    if (!IsTensor(value)) continue;
    const std::optional<uint64_t> id = RegisterBuffer(value, objects);
    isComplete &= id.has_value();
    if (id) ids.push_back(*id);
  }
  return isComplete;
}

// Collects which buffers each flow reads and writes, and which flows run one after the other. From
// this follows which buffers can share memory. A flow is the work of the engines on one or several
// layers. The flows of a core run in their order, and cores wait for each other by signals.
std::optional<BufferPlan> PlanBuffers(mlir::ModuleOp module, uint32_t cores) {
  BufferPlan plan;
  for (uint32_t i = 0; i < cores; ++i) plan.order.AddSequence();
  bool isComplete = true;
  for (auto function : module.getOps<mlir::func::FuncOp>()) {
    llvm::DenseMap<mlir::Block*, OrderGraph::Key> keys;
    llvm::SmallVector<mlir::Block*, 4> awaited;  // the flows for which the next one waits
    for (mlir::Block& block : function) {
      FlowIndicatorOp flow = GetFlow(block);
      const bool isBetweenFlows = !flow;
      if (isBetweenFlows) {
        // Remember for which flows the next one must wait.
        for (auto wait : block.getOps<WaitOp>()) {
          for (mlir::Value signal : wait.getInputs()) awaited.push_back(signal.getParentBlock());
        }
        continue;
      }

      // Put the flow behind the others of its core, and behind those for which it waits.
      OrderGraph::Command& scheduled = plan.order.AppendInSequence(flow.getCoreId());
      keys[&block] = scheduled.key;
      for (mlir::Block* before : awaited) plan.order.Order(keys.lookup(before), scheduled.key);
      awaited.clear();

      // Collect the buffers that its operations read and write.
      for (mlir::Operation& op : block) {
        isComplete &= AddBuffers(op.getOperands(), plan.objects, scheduled.inputs);
        const bool isSignal = mlir::isa<WakeUpOp>(op);  // for other cores or accelerators
        if (!isSignal) isComplete &= AddBuffers(op.getResults(), plan.objects, scheduled.outputs);
      }
    }
  }
  if (!isComplete) return std::nullopt;
  return plan;
}

// Finds a place in memory for each buffer. The allocator can put buffers into memory on the chip
// (L1). To choose which ones, it compares the times that `cost` returns.
dla::MemoryMap PlaceBuffers(const BufferPlan& plan, const CompilerOptions& options) {
  // Returns the time that it takes to transfer all these objects once, multiplied by `weight`.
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
