#include "proprietary/backends/zuna/v3/engines/Encoders.h"

// The commands of the store engine (STE), which writes results to memory.

namespace mlir::zuna::V3_0 {

using namespace quiren::zuna3;

namespace {

// Returns whether no store follows in the same flow.
bool IsLastStore(Operation* store) {
  for (Operation* op = store->getNextNode(); op; op = op->getNextNode()) {
    if (isa<HSESyncInterface>(op)) return false;
  }
  return true;
}

// Returns the convolution whose result is stored, or null if another engine has changed it.
ConvOp GetStoredConvolution(Value input) {
  auto mover = input.getDefiningOp<ConvToSbOp>();
  return mover ? mover.getInput().getDefiningOp<ConvOp>() : ConvOp();
}

// Returns whether the engine has to reshape the result to write it without gaps. Otherwise it can
// only write to a dense buffer if each pixel takes whole lines of 16 bytes. Pixels of four channels
// may lie side by side in a line: then each row has to take whole lines.
bool NeedsReshape(Operation* store, const BufferPitch& pitch) {
  if (!pitch.dense) return false;
  if (pitch.pitchW < 4) return true;
  const bool sharesLines =
      pitch.pitchW == 4 && GetIntAttr(store, notes::BufferCModeRequirement) != kDefaultCMode;
  return (sharesLines ? pitch.pitchH : pitch.pitchW) * pitch.elemBytes % kLineBytes != 0;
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

// Adds the command STE_CFG. If the engine shall give its input another shape, `input` is the shape
// that it has now; otherwise it is null.
LogicalResult EncodeStore(Operation* store, const quiren::qir::Shape* input,
                          CmdStreamAssembler& assembler) {
  const auto signals = GetUsersInOrder(store, [](Operation* user) { return isa<WakeUpOp>(user); });
  if (signals.size() > kMaxSignalsOfCommand) {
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
  // If a transposed convolution computes four pixels at once, its pixels can lie closer than 16
  // bytes. Then the pitch between them is given in bytes.
  constexpr int64_t kBlockOfFourPixels = 9;
  const bool hasClosePixels = convolution && convolution.getMode() == ConvMode::TnpsConv &&
                              GetIntAttr(convolution, notes::Blk0) == kBlockOfFourPixels;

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
  cfg.Set(STE_CFG::act_addr_3_0, GetBytesInLine(pitch));
  cfg.Set(STE_CFG::act_pitch_c, pitch.pitchW);
  cfg.Set(STE_CFG::act_pitch_w, pitch.pitchH);
  cfg.Set(STE_CFG::act_pitch_h,
          hasClosePixels ? pitch.pitchN * pitch.elemBytes : ToLines(pitch, pitch.pitchN));
  cfg.Set(STE_CFG::s2b_pitch_h,
          input || isFullyConnected ? pitch.pitchNCopy : ToLines(pitch, pitch.pitchNCopy));
  // No boundary, and no ring: the highest addresses.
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
  return EncodeStore(*this, /*input=*/nullptr, assembler);
}

LogicalResult SteReshapeOp::encode(CmdStreamAssembler& assembler) {
  const quiren::qir::Shape& input = getInputType().getShape();
  return EncodeStore(*this, &input, assembler);
}

}  // namespace mlir::zuna::V3_0
