#include "proprietary/backends/zuna/v3/engines/EncodeDriver.h"

#include <llvm/ADT/SmallSet.h>
#include <mlir/Dialect/Func/IR/FuncOps.h>

#include "common/Log.h"
#include "proprietary/backends/zuna/v3/engines/Encoders.h"

namespace mlir::zuna::V3_0 {

using namespace quiren::zuna3;

namespace {

// The buffer in which a tensor lies.
struct TensorBuffer {
  // The operation that knows the size and the use of the buffer. Normally it computes `root`, but
  // it can also be an operation that reads `root`, such as an output of the network. Null if there
  // is none.
  DramBufferInterface owner;
  Value root;  // the tensor that takes the whole buffer; others can be parts of it
};
TensorBuffer FindBuffer(Value tensor) {
  SmallVector<TensorViewInterface> views;  // lead from `tensor` to the root
  DramBufferInterface owner = WalkToInterfaceOp(tensor, &views);
  return {owner, views.empty() ? tensor : views.back().getSource()};
}

// Sets the extents that are cut into tiles, `act_…`, and those of the tiles.
void SetTileExtents(CommandBuilder<CFG_FLOW>& command, FlowIndicatorOp flow) {
  SetFromAttrs(command, flow,
               {{CFG_FLOW::act_n, annotations::ActN},
                {CFG_FLOW::act_h, annotations::ActH},
                {CFG_FLOW::act_w, annotations::ActW},
                {CFG_FLOW::act_c, annotations::ActC},
                {CFG_FLOW::tile_n, annotations::TileN},
                {CFG_FLOW::tile_h, annotations::TileH},
                {CFG_FLOW::tile_w, annotations::TileW},
                {CFG_FLOW::tile_c, annotations::TileC},
                {CFG_FLOW::first_tile_h, annotations::FirstTileH},
                {CFG_FLOW::first_tile_w, annotations::FirstTileW},
                {CFG_FLOW::first_tile_c, annotations::FirstTileC}});
}

// Sets the distances between tiles, and the order in which engines go through them.
void SetTileOrder(CommandBuilder<CFG_FLOW>& command, FlowIndicatorOp flow) {
  SetFromAttrs(command, flow,
               {{CFG_FLOW::step_x, annotations::StepX},
                {CFG_FLOW::step_y, annotations::StepY},
                {CFG_FLOW::first_tile_step_x, annotations::FirstStepX},
                {CFG_FLOW::first_tile_step_y, annotations::FirstStepY},
                {CFG_FLOW::blk_walker_mode, annotations::BlkWalkerMode},
                {CFG_FLOW::tile_walker_mode, annotations::TileWalkerMode}});
}

// Sets the padding around the tensor, and the type of its elements.
void SetPaddingAndType(CommandBuilder<CFG_FLOW>& command, FlowIndicatorOp flow) {
  SetFromAttrs(command, flow,
               {{CFG_FLOW::pad_left, annotations::PadLeft},
                {CFG_FLOW::pad_right, annotations::PadRight},
                {CFG_FLOW::pad_top, annotations::PadTop},
                {CFG_FLOW::pad_bottom, annotations::PadBottom},
                {CFG_FLOW::data_type, annotations::DataType},
                {CFG_FLOW::data_tc_en, annotations::DataTcEn}});
}

// Sets whether tables, such as biases and lookup tables, are loaded again for each tile.
void SetReloadOfTables(CommandBuilder<CFG_FLOW>& command, FlowIndicatorOp flow) {
  command.Set(CFG_FLOW::dlf_const_reload, flow->hasAttr(annotations::UseConstReload));
  command.Set(CFG_FLOW::dlf_lut_reload, flow->hasAttr(annotations::UseLutReload));
}

// Sets whether the flow must wait until an engine is done with the previous flow, and which engine.
void SetWaitForPreviousFlow(CommandBuilder<CFG_FLOW>& command, FlowIndicatorOp flow) {
  const bool mustWait = flow->hasAttr(annotations::WaitPrevFlowDone);
  const int64_t awaitedEngine = GetIntAttr(flow, annotations::WaitPrevFlowEngineId);
  command.Set(CFG_FLOW::wait_prev_flow_done, mustWait);
  command.Set(CFG_FLOW::wait_prev_flow_engine_id, awaitedEngine);
}

// Adds the commands with which a flow begins. They tell all engines of the core which tiles to
// compute.
void EncodeFlowConfig(FlowIndicatorOp flow, CmdStreamAssembler& assembler) {
  EngineCmdGroup group = assembler.NewGroup(Engine::CFG);
  auto& command = group.Add<CFG_FLOW>();
  const uint32_t numEarlierFlows = assembler.NumBatches();  // each has become a batch of commands
  command.Set(CFG_FLOW::flow_id, numEarlierFlows);
  SetTileExtents(command, flow);
  SetTileOrder(command, flow);
  SetPaddingAndType(command, flow);
  SetReloadOfTables(command, flow);
  SetWaitForPreviousFlow(command, flow);

  group.Add<CFG_VER>().Set(CFG_VER::major_ver, kMajorVersion);
  group.Emit();
}

// Adds the layers that a batch of commands computes to `origins`, each layer once, so that reports
// can name them. The key of each layer consists of the core, the batch and a number.
void AddOrigins(Block& flow, uint32_t core, uint32_t batch,
                quiren::platforms::OpOriginMap& origins) {
  uint64_t key = uint64_t{core} << 32 | uint64_t{batch} << 16;
  llvm::SmallSet<uint32_t, 4> seen;
  for (Operation& op : flow) {
    std::string name;
    const std::optional<uint32_t> id = ParseLayerLocation(&op, &name);
    if (id && seen.insert(*id).second) origins.Add(key++, {*id, std::move(name)});
  }
}

// Returns the assembler of the core that executes `op`. `cores` has one for each core. Reports an
// error and returns null if `op` names a core that doesn't exist.
CmdStreamAssembler* FindCore(Operation* op, MutableArrayRef<CmdStreamAssembler> cores) {
  const uint8_t core = GetCoreId(op);
  if (core < cores.size()) return &cores[core];
  op->emitError("there is no core ") << uint32_t{core};
  return nullptr;
}

// Turns the operations of a flow, a chain of operations that run together on one core, into a batch
// of commands. Returns false if one of them reports an error.
bool EncodeFlow(Block& block, FlowIndicatorOp flow, CmdStreamAssembler& core,
                quiren::platforms::OpOriginMap* origins) {
  if (origins) AddOrigins(block, flow.getCoreId(), core.NumBatches(), *origins);
  EncodeFlowConfig(flow, core);
  bool isSound = true;
  for (Operation& op : block) {
    // Operations without an encoder need no command, or another operation's encoder adds it.
    if (auto encodable = dyn_cast<EncodingInterface>(op)) {
      isSound &= succeeded(encodable.encode(core));
    }
  }
  core.EndBatch();
  return isSound;
}

// Turns the operations of a block into commands for their cores. Goes on after an error on an
// operation, to report further ones, but then returns false.
bool EncodeBlock(Block& block, MutableArrayRef<CmdStreamAssembler> cores,
                 quiren::platforms::OpOriginMap* origins) {
  // Normally, a block is a flow, which runs on one core.
  if (FlowIndicatorOp flow = GetFlow(block)) {
    CmdStreamAssembler* const core = FindCore(flow, cores);
    return core && EncodeFlow(block, flow, *core, origins);
  }

  // This block isn't a flow, so each of its operations can run on a different core.
  bool isSound = true;
  for (Operation& op : block) {
    auto encodable = dyn_cast<EncodingInterface>(op);
    if (!encodable) continue;
    CmdStreamAssembler* const core = FindCore(&op, cores);
    isSound &= core && succeeded(encodable.encode(*core));
  }
  return isSound;
}

// Gives a number to the buffer in which `tensor` lies, unless the buffer already has one. `getId`
// chooses the number.
void AssignBufferId(Value tensor, ObjectIdFunction getId) {
  const TensorBuffer buffer = FindBuffer(tensor);
  if (!buffer.owner) return;
  Operation* const definingOp = buffer.root.getDefiningOp();
  if (!definingOp || definingOp->hasAttr(annotations::objectId)) return;
  SetAnnotations(definingOp, {{annotations::objectId, getId(buffer.owner)}});
}

// Returns the id that AssignBufferId has chosen for the buffer.
uint64_t GetBufferId(const TensorBuffer& buffer) {
  return GetObjectId(buffer.root.getDefiningOp());
}

// Returns the type, the size and the use of a buffer.
quiren::dla::ObjectDecl DescribeBuffer(TensorBuffer buffer) {
  const quiren::qir::Shape& shape = qir::GetValueShape(buffer.root);
  quiren::dla::ObjectDecl object;
  object.kind = buffer.owner.getMemoryKind();
  object.dataType = object.rawDataType = shape.type;
  object.size = buffer.owner.getBufferSize();
  object.dims = shape;
  // The caller of the network sees outputs in their original shape.
  if (auto output = dyn_cast<OutputTensorOp>(buffer.owner.getOperation())) {
    object.dims = output.getOrigShape().getShape();
  }
  return object;
}

}  // namespace

// Numbers the buffers, and the signals between cores. Commands refer to them by these numbers until
// the buffers have addresses, and the signals have hardware semaphores.
void AssignObjectIds(ModuleOp module, ObjectIdFunction getId) {
  uint64_t numSignals = 0;
  module.walk([&](Operation* op) {
    if (isa<WakeUpOp>(op)) SetAnnotations(op, {{annotations::objectId, numSignals++}});
    for (Value result : op->getResults()) {
      if (IsTensor(result)) AssignBufferId(result, getId);
    }
  });
}

// Converts all operations of the module to commands, which `cores` collect. Goes on after an error,
// to report further ones, too.
LogicalResult EncodeModule(ModuleOp module, MutableArrayRef<CmdStreamAssembler> cores,
                           quiren::platforms::OpOriginMap* origins) {
  bool isSound = true;
  for (func::FuncOp function : module.getOps<func::FuncOp>()) {
    for (Block& block : function.getBody()) isSound &= EncodeBlock(block, cores, origins);
  }

  for (const CmdStreamAssembler& core : cores) {
    isSound &= core.IsSound();
    if (!core.HasOpenBatch()) continue;
    quiren::LogError("Commands behind the last flow of core {} belong to no batch",
                     &core - cores.data());
    isSound = false;
  }
  return success(isSound);
}

// Declares the buffer in which the tensor `value` lies, so that it gets memory. Returns the
// buffer's id, or std::nullopt if the tensor is a constant of an unsupported type.
std::optional<uint64_t> RegisterBuffer(Value value, quiren::dla::ObjectDeclTable& objects) {
  TensorBuffer buffer = FindBuffer(value);
  const uint64_t id = GetBufferId(buffer);
  const bool isDeclared = objects.Find(id);  // by an earlier call for this buffer
  if (isDeclared) return id;

  quiren::dla::ObjectDecl object = DescribeBuffer(buffer);
  if (object.kind == MemoryKind::kInput || object.kind == MemoryKind::kOutput) {
    object.pitch = buffer.owner.getIOPitches();  // tells the network's caller where elements lie
  } else if (object.kind == MemoryKind::kConstant) {
    object.fill = buffer.owner.getConstantData();  // a function that will write the constant
    if (!object.fill) return std::nullopt;
  }
  objects.Insert(id, std::move(object));
  return id;
}

}  // namespace mlir::zuna::V3_0
