#include "proprietary/backends/zuna/v3/engines/Encoders.h"

// The store engine writes results to memory.

namespace mlir::zuna::V3_0 {

using namespace quiren::zuna3;

namespace {

bool IsLastStore(Operation* store) {
  for (Operation* op = store->getNextNode(); op; op = op->getNextNode()) {
    if (isa<HSESyncInterface>(op)) return false;
  }
  return true;
}

// The convolution whose result is stored as it comes, or null.
ConvOp GetStoredConvolution(Value input) {
  auto mover = input.getDefiningOp<ConvToSbOp>();
  return mover ? mover.getInput().getDefiningOp<ConvOp>() : ConvOp();
}

// Whether pixels that the engine writes side by side would leave gaps in the dense buffer.
bool NeedsReshape(Operation* store, const BufferPitch& pitch) {
  if (!pitch.dense) return false;
  if (pitch.pitchW < 4) return true;
  const bool isByFours =
      pitch.pitchW == 4 && GetIntAttr(store, notes::BufferCModeRequirement) != kDefaultCMode;
  return (isByFours ? pitch.pitchH : pitch.pitchW) * pitch.elemBytes % 16 != 0;
}

void AddReshape(EngineCmdGroup& group, const quiren::qir::Shape& input,
                const quiren::qir::Shape& output) {
  using quiren::qir::Dimensions;
  const Dimensions from = NormalizeTo4D(input.dims()), to = NormalizeTo4D(output.dims());
  group.Add<STE_RESHAPE>()
      .Set(STE_RESHAPE::act_out_size_w, from[Dimensions::W])
      .Set(STE_RESHAPE::act_out_size_c, from[Dimensions::C])
      .Set(STE_RESHAPE::reshape_size_n, to[Dimensions::N])
      .Set(STE_RESHAPE::reshape_size_h, to[Dimensions::H])
      .Set(STE_RESHAPE::reshape_size_w, to[Dimensions::W])
      .Set(STE_RESHAPE::reshape_size_c, to[Dimensions::C]);
}

// `input` is what comes in when the store engine shall give it another shape, else null.
LogicalResult EncodeStore(Operation* store, const quiren::qir::Shape* input,
                          CmdStreamAssembler& assembler) {
  const auto signals = GetUsersInOrder(store, [](Operation* user) { return isa<WakeUpOp>(user); });
  if (signals.size() > kMostSignals) {
    return store->emitError("too many operations wait for this result");
  }

  const Value result = store->getResult(0);
  const quiren::qir::Shape& output = qir::GetValueShape(result);
  BufferPitch pitch;
  GetPitch(result, pitch);
  if (!input && (NeedsReshape(store, pitch) || store->hasAttr(notes::EnableReshapeForOutput))) {
    input = &output;
  }
  ConvOp convolution = GetStoredConvolution(store->getOperand(0));
  const bool isFullyConnected = convolution && convolution.getMode() == ConvMode::Fc;
  // Four pixels at once: the pixels of a row lie closer than a unit.
  const bool hasClosePixels = convolution && convolution.getMode() == ConvMode::TnpsConv &&
                              GetIntAttr(convolution, notes::Blk0) == 9;

  EngineCmdGroup group = assembler.NewGroup(Engine::STE);
  auto& cfg = group.Add<STE_CFG>();
  SetReadBanks(cfg, store);
  SetFromAttrs(cfg, store,
               {{STE_CFG::wakeup_ste_sbld, notes::ste_sbld.wakeup},
                {STE_CFG::wakeup_ste_cbld_act, notes::ste_cbld_act.wakeup},
                {STE_CFG::wakeup_ste_cbld_wt, notes::ste_cbld_wt.wakeup},
                {STE_CFG::wakeup_ste_cfld, notes::ste_cfld.wakeup}});
  SetSignals(cfg, STE_CFG::wakeup_ste_mrv_id_0, signals);
  if (IsLastStore(store)) {
    cfg.Set(STE_CFG::flow_end, 1);
    cfg.Set(STE_CFG::flow_end_int_en, store->getBlock()->back().hasAttr(notes::IsLastFlow));
  }

  SetAddress(cfg, STE_CFG::act_addr, pitch);
  cfg.Set(STE_CFG::act_addr_3_0, GetBytesInUnit(pitch));
  cfg.Set(STE_CFG::act_pitch_c, pitch.pitchW);
  cfg.Set(STE_CFG::act_pitch_w, pitch.pitchH);
  cfg.Set(STE_CFG::act_pitch_h,
          hasClosePixels ? pitch.pitchN * pitch.elemBytes : ToUnits(pitch, pitch.pitchN));
  cfg.Set(STE_CFG::s2b_pitch_h,
          input || isFullyConnected ? pitch.pitchNCopy : ToUnits(pitch, pitch.pitchNCopy));
  cfg.Set(STE_CFG::act_addr_boundary, ~0u).Set(STE_CFG::act_addr_boundary_3_0, 15);
  cfg.Set(STE_CFG::ring_start, ~0u).Set(STE_CFG::ring_end, ~0u);
  if (input) {
    cfg.Set(STE_CFG::reshape_en, 1);
    AddReshape(group, *input, output);
  }
  group.Emit();
  return success();
}

}  // namespace

LogicalResult SteOp::encode(CmdStreamAssembler& assembler) {
  return EncodeStore(*this, nullptr, assembler);
}

LogicalResult SteReshapeOp::encode(CmdStreamAssembler& assembler) {
  const quiren::qir::Shape& input = getInputType().getShape();
  return EncodeStore(*this, &input, assembler);
}

}  // namespace mlir::zuna::V3_0
