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

// Writes the first commands of a batch, which tell the engines about its tiles.
void EncodeFlowConfig(FlowIndicatorOp flow, CmdStreamAssembler& assembler) {
  EngineCmdGroup group = assembler.NewGroup(Engine::CFG);
  auto& command = group.Add<CFG_FLOW>();
  command.Set(CFG_FLOW::flow_id, assembler.NumBatches());
  SetFromAttrs(command, flow,
               {{CFG_FLOW::act_n, notes::ActN},
                {CFG_FLOW::act_h, notes::ActH},
                {CFG_FLOW::act_w, notes::ActW},
                {CFG_FLOW::act_c, notes::ActC},
                {CFG_FLOW::tile_n, notes::TileN},
                {CFG_FLOW::tile_h, notes::TileH},
                {CFG_FLOW::tile_w, notes::TileW},
                {CFG_FLOW::tile_c, notes::TileC},
                {CFG_FLOW::first_tile_h, notes::FirstTileH},
                {CFG_FLOW::first_tile_w, notes::FirstTileW},
                {CFG_FLOW::first_tile_c, notes::FirstTileC},
                {CFG_FLOW::step_x, notes::StepX},
                {CFG_FLOW::step_y, notes::StepY},
                {CFG_FLOW::first_tile_step_x, notes::FirstStepX},
                {CFG_FLOW::first_tile_step_y, notes::FirstStepY},
                {CFG_FLOW::blk_walker_mode, notes::BlkWalkerMode},
                {CFG_FLOW::tile_walker_mode, notes::TileWalkerMode},
                {CFG_FLOW::pad_left, notes::PadLeft},
                {CFG_FLOW::pad_right, notes::PadRight},
                {CFG_FLOW::pad_top, notes::PadTop},
                {CFG_FLOW::pad_bottom, notes::PadBottom},
                {CFG_FLOW::data_type, notes::DataType},
                {CFG_FLOW::data_tc_en, notes::DataTcEn},
                {CFG_FLOW::wait_prev_flow_engine_id, notes::WaitPrevFlowEngineId}});
  command.Set(CFG_FLOW::dlf_const_reload, flow->hasAttr(notes::UseConstReload));
  command.Set(CFG_FLOW::dlf_lut_reload, flow->hasAttr(notes::UseLutReload));
  command.Set(CFG_FLOW::wait_prev_flow_done, flow->hasAttr(notes::WaitPrevFlowDone));
  group.Add<CFG_VER>().Set(CFG_VER::major_ver, kMajorVersion);
  group.Emit();
}

// Adds the layers that a batch computes to `origins`, each layer once. Reports expect consecutive
// keys: the first layer of a batch has the core in bits 32 and up, and the batch in bits 16 to 31.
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

}  // namespace

void AssignObjectIds(ModuleOp module, ObjectIdFunction getId) {
  uint64_t numSignals = 0;
  module.walk([&](Operation* op) {
    if (isa<WakeUpOp>(op)) SetNotes(op, {{notes::objectId, numSignals++}});
    for (Value result : op->getResults()) {
      DramBufferInterface owner =
          IsTensor(result) ? WalkToInterfaceOp(result) : DramBufferInterface();
      Operation* const root = owner ? GetRoot(result).getDefiningOp() : nullptr;
      if (root && !root->hasAttr(notes::objectId))
        SetNotes(root, {{notes::objectId, getId(owner)}});
    }
  });
}

LogicalResult EncodeModule(ModuleOp module, MutableArrayRef<CmdStreamAssembler> cores,
                           quiren::platforms::OpOriginMap* origins) {
  bool isSound = true;
  // Reports an error and returns null if the operation names a core that doesn't exist.
  const auto getCore = [&](Operation* op) -> CmdStreamAssembler* {
    const uint8_t core = GetCoreId(op);
    if (core < cores.size()) return &cores[core];
    op->emitError("there is no core ") << uint32_t{core};
    isSound = false;
    return nullptr;
  };
  for (func::FuncOp function : module.getOps<func::FuncOp>()) {
    for (Block& block : function.getBody()) {
      // All operations of a flow run on its core. In other blocks, each operation names its own.
      FlowIndicatorOp flow = GetFlow(block);
      CmdStreamAssembler* const flowCore = flow ? getCore(flow) : nullptr;
      if (flow && !flowCore) continue;
      if (flow) {
        if (origins) AddOrigins(block, flow.getCoreId(), flowCore->NumBatches(), *origins);
        EncodeFlowConfig(flow, *flowCore);
      }
      for (Operation& op : block) {
        auto interface = dyn_cast<EncodingInterface>(op);
        if (!interface) continue;
        CmdStreamAssembler* const core = flow ? flowCore : getCore(&op);
        isSound &= core && succeeded(interface.encode(*core));
      }
      if (flow) flowCore->EndBatch();
    }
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

std::optional<uint64_t> RegisterBuffer(Value value, quiren::dla::ObjectDeclTable& objects) {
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
  if (auto output = dyn_cast<OutputTensorOp>(owner.getOperation())) {
    object.dims = output.getOrigShape().getShape();
  }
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
