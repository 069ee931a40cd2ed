#include "proprietary/backends/zuna/v3/target/BufferPlan.h"

#include <set>

#include "compiler/allocator/BufferMapping.h"
#include "proprietary/backends/zuna/v3/engines/EncodeDriver.h"
#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"

namespace quiren::zuna::V3_0 {

using namespace mlir::zuna::V3_0;

// Returns a new, unique id. Each tensor of `context` has an id of its own, so this creates a tensor
// just for its id.
static uint64_t CreateId(qir::Context& context) {
  return context.CreateTensor({qir::DataType::UInt8, {1}})->GetId();
}

// Returns the entry of `operands` for the network's input or output that lies in `buffer`. Finds it
// by the buffer's link, which identifies an input or output across graphs.
static dla::IOEntry& FindEntry(DramBufferInterface buffer, dla::IOOpndToTensorMap& operands) {
  const bool isInput = buffer.getMemoryKind() == MemoryKind::kInput;
  auto& entries = isInput ? operands.mInputMap : operands.mOutputMap;
  const auto link = buffer->getAttrOfType<mlir::qir::IOLinkAttr>("iolink");
  return entries.at(link->GetKey()).front();
}

static bool IsInputOrOutput(DramBufferInterface buffer) {
  const MemoryKind kind = buffer.getMemoryKind();
  return kind == MemoryKind::kInput || kind == MemoryKind::kOutput;
}

// Marks the inputs of the network that no operation reads. Such an input has no buffer. `usedIds`
// contains the ids of all inputs that have a buffer, so an input is unread if its id is missing
// there.
static void MarkUnreadInputs(const std::set<uint64_t>& usedIds, dla::IOOpndToTensorMap& operands) {
  for (auto& [link, entries] : operands.mInputMap) {
    for (dla::IOEntry& entry : entries) {
      if (!usedIds.count(entry.mId)) entry.mAttrs |= dla::IOEntry::kUnread;
    }
  }
}

// Returns the id of `entry`, an input or output of the network, and adds it to `usedIds`. If
// `usedIds` already contains this id, for instance because the network returns a tensor twice,
// gives `entry` a new id.
static uint64_t TakeIdOrReplaceIt(dla::IOEntry& entry, std::set<uint64_t>& usedIds,
                                  qir::Context& context) {
  const bool isIdFree = usedIds.insert(entry.mId).second;
  if (!isIdFree) entry.mId = CreateId(context);
  return entry.mId;
}

// Gives each buffer of the compiled network an id, by which commands refer to it until it gets its
// memory. Buffers of inputs and outputs normally get the ids that these have in `operands`.
void NumberBuffers(mlir::ModuleOp module, qir::Context& context, dla::IOOpndToTensorMap& operands) {
  std::set<uint64_t> usedIds;  // that buffers have got from `operands`
  const auto chooseId = [&](DramBufferInterface buffer) {
    if (!IsInputOrOutput(buffer)) return CreateId(context);
    return TakeIdOrReplaceIt(FindEntry(buffer, operands), usedIds, context);
  };
  AssignObjectIds(module, chooseId);
  MarkUnreadInputs(usedIds, operands);  // those whose ids no buffer has got
}

// Declares the buffers in which the tensors among `values` lie, and appends their ids to `ids`.
// Returns false if one of the buffers is for a constant of an unsupported type. Other values, such
// as those that engines pass on to each other, have no buffer.
template <typename Values>
static bool AddBuffers(Values&& values, dla::ObjectDeclTable& objects, std::vector<uint64_t>& ids) {
  bool areTypesSupported = true;
  for (mlir::Value value : values) {
    if (!IsTensor(value)) continue;
    const std::optional<uint64_t> id = RegisterBuffer(value, objects);
    areTypesSupported &= id.has_value();
    if (id) ids.push_back(*id);
  }
  return areTypesSupported;
}

// Declares the buffers that the operations of a flow read and write, and notes them in `scheduled`.
// Returns false if one of the buffers is for a constant of an unsupported type.
static bool AddBuffersOfFlow(mlir::Block& flow, dla::ObjectDeclTable& objects,
                             OrderGraph::Command& scheduled) {
  bool areTypesSupported = true;
  for (mlir::Operation& op : flow) {
    areTypesSupported &= AddBuffers(op.getOperands(), objects, scheduled.inputs);
    const bool isSignal = mlir::isa<WakeUpOp>(op);  // for other cores or accelerators
    if (!isSignal) areTypesSupported &= AddBuffers(op.getResults(), objects, scheduled.outputs);
  }
  return areTypesSupported;
}

namespace {

// Adds the flows of a function to an OrderGraph, which knows which flows must run before which
// others.
class FlowScheduler {
 public:
  explicit FlowScheduler(OrderGraph& order) : order_(order) {}

  // The operations in `block` can wait for signals, which other flows send. Collects these flows.
  // AddFlow will then demand that the next flow runs after them.
  void LetNextFlowWait(mlir::Block& block) {
    for (auto wait : block.getOps<WaitOp>()) {
      for (mlir::Value signal : wait.getInputs()) awaited_.push_back(signal.getParentBlock());
    }
  }

  // Adds the next flow: after all earlier ones of its core, and after those for which it waits.
  OrderGraph::Command& AddFlow(FlowIndicatorOp flow) {
    // There is a sequence for each core.
    OrderGraph::Command& scheduled = order_.AppendInSequence(flow.getCoreId());
    keys_[flow->getBlock()] = scheduled.key;
    for (mlir::Block* earlier : awaited_) order_.Order(keys_.lookup(earlier), scheduled.key);
    awaited_.clear();
    return scheduled;
  }

 private:
  OrderGraph& order_;
  llvm::DenseMap<mlir::Block*, OrderGraph::Key> keys_;  // of the flows in `order_`
  llvm::SmallVector<mlir::Block*, 4> awaited_;          // the flows for which the next one waits
};

}  // namespace

// Adds the flows of a function to the plan: when each of them runs, and which buffers it uses. A
// flow is a block whose operations run on the accelerator, as one batch of commands for one core.
// Returns false if a constant has an unsupported type.
static bool AddFlows(mlir::func::FuncOp function, BufferPlan& plan) {
  bool areTypesSupported = true;
  FlowScheduler scheduler(plan.order);
  for (mlir::Block& block : function) {
    if (FlowIndicatorOp flow = GetFlow(block)) {
      OrderGraph::Command& scheduled = scheduler.AddFlow(flow);
      areTypesSupported &= AddBuffersOfFlow(block, plan.objects, scheduled);
    } else {
      scheduler.LetNextFlowWait(block);  // if the block waits for signals of other flows
    }
  }
  return areTypesSupported;
}

// Collects which buffers are used when, so that some can share memory. Returns std::nullopt if a
// buffer is for a constant of an unsupported type.
std::optional<BufferPlan> PlanBuffers(mlir::ModuleOp module, uint32_t cores) {
  BufferPlan plan;
  for (uint32_t i = 0; i < cores; ++i) plan.order.AddSequence();
  bool areTypesSupported = true;
  for (auto function : module.getOps<mlir::func::FuncOp>()) {
    areTypesSupported &= AddFlows(function, plan);
  }
  if (!areTypesSupported) return std::nullopt;
  return plan;
}

// Returns the time that it takes to transfer each of these objects once. Objects in L1, the memory
// on the chip, have another bandwidth than those in ordinary memory.
static double GetTransferTime(std::span<const compiler::ProposedObject> objects,
                              const CompilerOptions& options) {
  double time = 0;
  for (const compiler::ProposedObject& object : objects) {
    const uint32_t bandwidth = object.inL1 ? options.l1Bandwidth : options.zunaBandwidth;
    time += static_cast<double>(object.size) / std::max(1u, bandwidth);
  }
  return time;
}

// Finds a place for each buffer, in ordinary memory or in L1, the memory on the chip. Temporary
// buffers that are never in use at the same time can share a place.
dla::MemoryMap PlaceBuffers(const BufferPlan& plan, const CompilerOptions& options) {
  // Returns the cost of a proposal, which tells for each buffer whether it goes to L1. The
  // allocator prefers low costs. The cost is the time to transfer each buffer once, multiplied by
  // `weight`. This factor makes proposals more expensive if they don't fit into L1, see
  // CostFunction.
  const auto getCost = [&](std::span<const compiler::ProposedObject> buffers, uint32_t weight) {
    return weight * GetTransferTime(buffers, options);
  };
  const auto mapping =
      compiler::CreateBufferMapping({.options = options,
                                     .objects = plan.objects,
                                     .schedule = plan.order,
                                     .cost = getCost,
                                     .alignment = 128,  // bytes
                                     .mode = compiler::BufferMappingMode::kIntervalColoring});
  return compiler::BuildMemoryObjectTable(*mapping);
}

}  // namespace quiren::zuna::V3_0
