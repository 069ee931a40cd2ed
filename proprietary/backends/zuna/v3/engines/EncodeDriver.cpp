#include "proprietary/backends/zuna/v3/engines/EncodeDriver.h"

#include <llvm/ADT/SmallSet.h>
#include <mlir/Dialect/Func/IR/FuncOps.h>

#include "common/Log.h"
#include "proprietary/backends/zuna/v3/engines/Encoders.h"

namespace mlir::zuna::V3_0 {

using namespace quiren::zuna3;

namespace {

// Returns the tensor that takes the whole buffer in which the tensor `value` lies.
Value GetRoot(Value value) {
  SmallVector<TensorViewInterface> views;
  WalkToInterfaceOp(value, &views);
  return views.empty() ? value : views.back().getSource();
}

// Writes the commands with which a flow begins. A flow is a chain of operations that a core
// computes tile by tile. The commands tell all engines of the core the sizes and the order of the
// tiles, which earlier passes have left as annotations of `flow`.
void EncodeFlowConfig(FlowIndicatorOp flow, CmdStreamAssembler& assembler) {
  EngineCmdGroup group = assembler.NewGroup(Engine::CFG);
  auto& command = group.Add<CFG_FLOW>();
  command.Set(CFG_FLOW::flow_id, assembler.NumBatches());
  // Set each field to the value of its annotation. "Act" is normally the tensor that the flow
  // loads, "Tile" one of its tiles, and "Step" the distance from tile to tile.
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
                {CFG_FLOW::first_tile_c, annotations::FirstTileC},
                {CFG_FLOW::step_x, annotations::StepX},
                {CFG_FLOW::step_y, annotations::StepY},
                {CFG_FLOW::first_tile_step_x, annotations::FirstStepX},
                {CFG_FLOW::first_tile_step_y, annotations::FirstStepY},
                {CFG_FLOW::blk_walker_mode, annotations::BlkWalkerMode},
                {CFG_FLOW::tile_walker_mode, annotations::TileWalkerMode},
                {CFG_FLOW::pad_left, annotations::PadLeft},
                {CFG_FLOW::pad_right, annotations::PadRight},
                {CFG_FLOW::pad_top, annotations::PadTop},
                {CFG_FLOW::pad_bottom, annotations::PadBottom},
                {CFG_FLOW::data_type, annotations::DataType},
                {CFG_FLOW::data_tc_en, annotations::DataTcEn},
                {CFG_FLOW::wait_prev_flow_engine_id, annotations::WaitPrevFlowEngineId}});

  // Tell whether each tile loads its tables again, and whether the flow must wait for the previous
  // one.
  command.Set(CFG_FLOW::dlf_const_reload, flow->hasAttr(annotations::UseConstReload));
  command.Set(CFG_FLOW::dlf_lut_reload, flow->hasAttr(annotations::UseLutReload));
  command.Set(CFG_FLOW::wait_prev_flow_done, flow->hasAttr(annotations::WaitPrevFlowDone));
  group.Add<CFG_VER>().Set(CFG_VER::major_ver, kMajorVersion);
  group.Emit();
}

// Adds the layers that a batch of commands computes to `origins`, each layer once, so that reports
// can name them. The key of a batch's first layer has the core in its bits from 32 on, and the
// batch in bits 16 to 31. The other layers have the keys that follow.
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

// Turns the operations of a block into commands, in their order. Normally, a block is a flow: a
// chain of operations that run together on one core. `cores` has an assembler for each core, which
// collects its commands. Returns false if an operation can't be encoded, but goes on with the
// others, to report further errors, too. `origins`, which can be null, gets the layers from which
// the flow was made.
bool EncodeBlock(Block& block, MutableArrayRef<CmdStreamAssembler> cores,
                 quiren::platforms::OpOriginMap* origins) {
  // Reports an error and returns null if the operation names a core that doesn't exist.
  const auto getCore = [&](Operation* op) -> CmdStreamAssembler* {
    const uint8_t core = GetCoreId(op);
    if (core < cores.size()) return &cores[core];
    op->emitError("there is no core ") << uint32_t{core};
    return nullptr;
  };

  // All operations of a flow run on its core. In other blocks, each operation has its own.
  FlowIndicatorOp flow = GetFlow(block);
  CmdStreamAssembler* const flowCore = flow ? getCore(flow) : nullptr;
  if (flow && !flowCore) return false;
  if (flow) {
    if (origins) AddOrigins(block, flow.getCoreId(), flowCore->NumBatches(), *origins);
    EncodeFlowConfig(flow, *flowCore);
  }

  // Encode the operations. The commands of a flow become one batch.
  bool isSound = true;
  for (Operation& op : block) {
    auto interface = dyn_cast<EncodingInterface>(op);
    if (!interface) continue;  // such as a view, which needs no command
    CmdStreamAssembler* const core = flow ? flowCore : getCore(&op);
    isSound &= core && succeeded(interface.encode(*core));
  }
  if (flow) flowCore->EndBatch();
  return isSound;
}

}  // namespace

// Annotates each operation that defines a buffer, or that gives a signal to other cores or
// accelerators, with a number. Commands refer to the buffer or the signal by it until the compiled
// network is loaded. Several tensors can lie in the same buffer, which gets a single number, from
// `getId`.
void AssignObjectIds(ModuleOp module, ObjectIdFunction getId) {
  uint64_t numSignals = 0;
  module.walk([&](Operation* op) {
    if (isa<WakeUpOp>(op)) SetAnnotations(op, {{annotations::objectId, numSignals++}});

    // Find the operation that defines the buffer in which the result lies. If the result is a part
    // of a larger tensor, this is the operation of the larger one.
    for (Value result : op->getResults()) {
      DramBufferInterface owner =
          IsTensor(result) ? WalkToInterfaceOp(result) : DramBufferInterface();
      Operation* const bufferRoot = owner ? GetRoot(result).getDefiningOp() : nullptr;
      if (bufferRoot && !bufferRoot->hasAttr(annotations::objectId))
        SetAnnotations(bufferRoot, {{annotations::objectId, getId(owner)}});
    }
  });
}

// Converts all operations of the module to commands, in their order. `cores` has an assembler for
// each core, which collects its commands. If an operation can't be converted, goes on nevertheless,
// to report further errors, too.
LogicalResult EncodeModule(ModuleOp module, MutableArrayRef<CmdStreamAssembler> cores,
                           quiren::platforms::OpOriginMap* origins) {
  bool isSound = true;
  for (func::FuncOp function : module.getOps<func::FuncOp>()) {
    for (Block& block : function.getBody()) isSound &= EncodeBlock(block, cores, origins);
  }

  // Check the commands of each core. Each flow ends a batch, so there must be no commands behind
  // the last one.
  for (const CmdStreamAssembler& core : cores) {
    isSound &= core.IsSound();
    if (!core.HasOpenBatch()) continue;
    quiren::LogError("Commands behind the last flow of core {} belong to no batch",
                     &core - cores.data());
    isSound = false;
  }
  return success(isSound);
}

// Declares the buffer in which a tensor lies, with its type, size and use, so that it gets memory.
// Returns the buffer's id, or std::nullopt if the buffer is for a constant of an unsupported type.
std::optional<uint64_t> RegisterBuffer(Value value, quiren::dla::ObjectDeclTable& objects) {
  // `root` is the tensor that takes the whole buffer. Another tensor may have declared it already.
  const Value root = GetRoot(value);
  const uint64_t id = GetObjectId(root.getDefiningOp());
  if (objects.Find(id)) return id;

  DramBufferInterface owner = WalkToInterfaceOp(value);
  const quiren::qir::Shape& shape = qir::GetValueShape(root);
  quiren::dla::ObjectDecl object;
  object.kind = owner.getMemoryKind();
  object.dataType = object.rawDataType = shape.type;
  object.size = owner.getBufferSize();
  object.dims = shape;

  // The caller of the network sees outputs in their original shape.
  if (auto output = dyn_cast<OutputTensorOp>(owner.getOperation())) {
    object.dims = output.getOrigShape().getShape();
  }

  // A constant needs a function that writes its contents when it gets its memory. For inputs and
  // outputs, the runtime must know how far apart their elements lie in the buffer.
  if (object.kind == MemoryKind::kConstant) {
    object.fill = owner.getConstantData();
    if (!object.fill) return std::nullopt;
  } else if (object.kind != MemoryKind::kTemporary) {
    object.pitch = owner.getIOPitches();
  }
  objects.Insert(id, std::move(object));
  return id;
}

}  // namespace mlir::zuna::V3_0
