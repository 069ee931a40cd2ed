#include "proprietary/backends/zuna/v3/engines/Encoders.h"

// The commands of STE, the store engine, which writes results from the share buffer to memory.

namespace mlir::zuna::V3_0 {

using namespace quiren::zuna3;

namespace {

// Returns whether this is the last store of its flow.
bool IsLastStore(Operation* store) {
  for (Operation* op = store->getNextNode(); op; op = op->getNextNode()) {
    if (isa<HSESyncInterface>(op)) return false;
  }
  return true;
}

// Returns the convolution whose result is stored, or null if the stored data comes from another
// engine.
ConvOp GetStoredConvolution(Value input) {
  auto mover = input.getDefiningOp<ConvToSbOp>();
  return mover ? mover.getInput().getDefiningOp<ConvOp>() : ConvOp();
}

// Returns whether the engine must reshape the result to write it into a buffer without gaps between
// pixels and rows. Without reshaping, it can only write whole lines of 16 bytes. So each pixel must
// fill whole lines. If a line holds several pixels of four channels, each row must fill whole lines
// instead.
bool NeedsReshape(Operation* store, const BufferPitch& pitch) {
  if (!pitch.dense) return false;
  if (pitch.pitchW < 4) return true;
  const bool sharesLines =
      pitch.pitchW == 4 && GetIntAttr(store, annotations::BufferCModeRequirement) != kDefaultCMode;
  return (sharesLines ? pitch.pitchH : pitch.pitchW) * pitch.elemBytes % kLineBytes != 0;
}

// Adds the command by which the store engine gives a tensor another shape while it writes it to
// memory. `input` is the shape in which it gets the tensor, `output` the new one.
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

// Encodes an operation that stores a tensor: the store engine writes it from the share buffer, the
// memory between engines, to memory. If the engine shall give the tensor another shape, `input` is
// the shape that it has in the share buffer. Otherwise `input` is null.
LogicalResult EncodeStore(Operation* store, const quiren::qir::Shape* input,
                          CmdStreamAssembler& assembler) {
  const auto signals = GetUsersInOrder(store, [](Operation* user) { return isa<WakeUpOp>(user); });
  if (signals.size() > kMaxSignalsOfCommand) {
    return store->emitError("too many operations wait for this result");
  }

  // Find out where the tensor lies in memory, and whether it must be reshaped to fit there.
  const Value result = store->getResult(0);
  const quiren::qir::Shape& output = qir::GetValueShape(result);
  BufferPitch pitch;
  GetPitch(result, pitch);
  if (!input &&
      (NeedsReshape(store, pitch) || store->hasAttr(annotations::EnableReshapeForOutput))) {
    input = &output;
  }
  ConvOp convolution = GetStoredConvolution(store->getOperand(0));
  const bool isFullyConnected = convolution && convolution.getMode() == ConvMode::Fc;
  // The store engine writes the result of a transposed convolution in parts, with the pixels of one
  // part between those of another. If the convolution computes four pixels at once, the command
  // tells in bytes, not in lines of 16 bytes, how far the pixels of two parts lie apart in a row.
  constexpr int64_t kBlockOfFourPixels = 9;
  const bool hasClosePixels = convolution && convolution.getMode() == ConvMode::TnpsConv &&
                              GetIntAttr(convolution, annotations::Blk0) == kBlockOfFourPixels;

  // Set where the engine reads, and which signals it gives when it has written the tensor.
  EngineCmdGroup group = assembler.NewGroup(Engine::STE);
  auto& cfg = group.Add<STE_CFG>();
  SetReadBanks(cfg, store);
  SetFromAttrs(cfg, store,
               {{STE_CFG::wakeup_ste_sbld, annotations::ste_sbld.wakeup},
                {STE_CFG::wakeup_ste_cbld_act, annotations::ste_cbld_act.wakeup},
                {STE_CFG::wakeup_ste_cbld_wt, annotations::ste_cbld_wt.wakeup},
                {STE_CFG::wakeup_ste_cfld, annotations::ste_cfld.wakeup}});
  SetSignals(cfg, STE_CFG::wakeup_ste_mrv_id_0, signals);
  if (IsLastStore(store)) {
    cfg.Set(STE_CFG::flow_end, 1);
    cfg.Set(STE_CFG::flow_end_int_en, store->getBlock()->back().hasAttr(annotations::IsLastFlow));
  }

  // Set where it writes: the address, and how far columns, rows and images lie apart.
  SetAddress(cfg, STE_CFG::act_addr, pitch);
  cfg.Set(STE_CFG::act_addr_3_0, GetBytesInLine(pitch));
  cfg.Set(STE_CFG::act_pitch_c, pitch.pitchW);
  cfg.Set(STE_CFG::act_pitch_w, pitch.pitchH);
  cfg.Set(STE_CFG::act_pitch_h,
          hasClosePixels ? pitch.pitchN * pitch.elemBytes : ToLines(pitch, pitch.pitchN));
  cfg.Set(STE_CFG::s2b_pitch_h,
          input || isFullyConnected ? pitch.pitchNCopy : ToLines(pitch, pitch.pitchNCopy));
  // The buffer has no boundary and is no ring, for which these fields hold the highest addresses.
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
