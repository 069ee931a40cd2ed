#include "proprietary/backends/zuna/v3/engines/Encoders.h"

// The commands of STE, the store engine, which writes results from the share buffer to memory.

namespace mlir::zuna::V3_0 {

using namespace quiren::zuna3;

namespace {

// Returns whether this is the last store of its flow. Only stores have the HSESyncInterface.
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

// Returns whether the engine needs a reshape to write a tensor to memory. Without a reshape, the
// engine can only write whole lines of 16 bytes. This isn't enough, for example, if pixels of 24
// bytes must lie in memory without gaps.
bool MustPackPixels(Operation* store, const BufferPitch& pitch) {
  if (store->hasAttr(annotations::EnableReshapeForOutput)) return true;
  if (!pitch.dense) return false;
  if (pitch.pitchW < 4) return true;
  // Normally, no reshape is needed if each pixel fills whole lines. But several pixels of four
  // channels can share a line. Then it is enough if each row fills whole lines.
  const bool sharesLines =
      pitch.pitchW == 4 && GetIntAttr(store, annotations::BufferCModeRequirement) != kDefaultCMode;
  return (sharesLines ? pitch.pitchH : pitch.pitchW) * pitch.elemBytes % kLineBytes != 0;
}

// Lets the store engine change the shape of a tensor from `input` to `output` while it writes it.
void AddReshape(EngineCmdGroup& group, const quiren::qir::Shape& input,
                const quiren::qir::Shape& output) {
  using quiren::qir::Dimensions;
  const Dimensions from = NormalizeTo4D(input.dims()), to = NormalizeTo4D(output.dims());
  // The command has no fields for the height of `input` and its number of images.
  group.Add<STE_RESHAPE>()
      .Set(STE_RESHAPE::act_out_size_w, from[Dimensions::W])
      .Set(STE_RESHAPE::act_out_size_c, from[Dimensions::C])
      .Set(STE_RESHAPE::reshape_size_n, to[Dimensions::N])
      .Set(STE_RESHAPE::reshape_size_h, to[Dimensions::H])
      .Set(STE_RESHAPE::reshape_size_w, to[Dimensions::W])
      .Set(STE_RESHAPE::reshape_size_c, to[Dimensions::C]);
}

// Returns the value of the field `act_pitch_h`: normally, the distance between images in lines of
// 16 bytes.
int64_t GetActPitchH(const BufferPitch& pitch, ConvOp convolution) {
  // For a transposed convolution that computes four pixels at once, the field has `pitchN` in bytes
  // instead of lines.
  constexpr int64_t kBlockOfFourPixels = 9;
  const bool computesFourPixels = convolution && convolution.getMode() == ConvMode::TnpsConv &&
                                  GetIntAttr(convolution, annotations::Blk0) == kBlockOfFourPixels;
  return computesFourPixels ? pitch.pitchN * pitch.elemBytes : ToLines(pitch, pitch.pitchN);
}
// Returns the value of the field `s2b_pitch_h`. It is in lines of 16 bytes, or in elements for a
// reshape or a fully connected layer.
int64_t GetS2bPitchH(const BufferPitch& pitch, ConvOp convolution, bool isReshape) {
  const bool isFullyConnected = convolution && convolution.getMode() == ConvMode::Fc;
  const bool isInElements = isReshape || isFullyConnected;
  return isInElements ? pitch.pitchNCopy : ToLines(pitch, pitch.pitchNCopy);
}

// Sets how far columns, rows and images lie apart in memory. `convolution` is the one whose result
// is stored, or null.
void SetPitches(CommandBuilder<STE_CFG>& cfg, const BufferPitch& pitch, ConvOp convolution,
                bool isReshape) {
  // Each field holds a distance in memory. `act_pitch_c`, for example, normally spans the channels
  // of a pixel, so it is the distance to the next column.
  cfg.Set(STE_CFG::act_pitch_c, pitch.pitchW);                      // to the next column
  cfg.Set(STE_CFG::act_pitch_w, pitch.pitchH);                      // to the next row
  cfg.Set(STE_CFG::act_pitch_h, GetActPitchH(pitch, convolution));  // normally to the next image
  // Like `act_pitch_h`, the field `s2b_pitch_h` normally holds the distance to the next image. If
  // the store reorders elements, as for depth to space, `s2b_pitch_h` holds another distance.
  // Buffers.cpp explains this distance, under the name `pitchNCopy`.
  cfg.Set(STE_CFG::s2b_pitch_h, GetS2bPitchH(pitch, convolution, isReshape));
}

// Sets where in memory `store` writes its tensor.
void SetAddressAndPitches(CommandBuilder<STE_CFG>& cfg, Operation* store, const BufferPitch& pitch,
                          bool isReshape) {
  SetAddress(cfg, STE_CFG::act_addr, pitch);
  cfg.Set(STE_CFG::act_addr_3_0, GetBytesInLine(pitch));
  SetPitches(cfg, pitch, GetStoredConvolution(store->getOperand(0)), isReshape);
  // The buffer has no boundary and is no ring, so these fields hold the highest addresses.
  cfg.Set(STE_CFG::act_addr_boundary, ~0u).Set(STE_CFG::act_addr_boundary_3_0, 15);
  cfg.Set(STE_CFG::ring_start, ~0u).Set(STE_CFG::ring_end, ~0u);
}

// Sets where in memory the engine writes the tensor, and adds a command that reshapes the tensor if
// that is needed. `oldShape` is null if the tensor keeps its shape.
void SetDestination(EngineCmdGroup& group, CommandBuilder<STE_CFG>& cfg, Operation* store,
                    const quiren::qir::Shape* oldShape) {
  const Value result = store->getResult(0);
  BufferPitch pitch;
  GetPitch(result, pitch);
  // Without a reshape command, the engine can only write whole lines of 16 bytes. If pixels must
  // lie closer together, it needs this command even if the tensor keeps its shape.
  const bool changesShape = oldShape != nullptr;
  const bool needsReshapeCommand = changesShape || MustPackPixels(store, pitch);
  SetAddressAndPitches(cfg, store, pitch, /*isReshape=*/needsReshapeCommand);
  if (!needsReshapeCommand) return;

  cfg.Set(STE_CFG::reshape_en, 1);
  const quiren::qir::Shape& newShape = qir::GetValueShape(result);
  const quiren::qir::Shape& inputShape = changesShape ? *oldShape : newShape;
  AddReshape(group, /*input=*/inputShape, /*output=*/newShape);
}

// Sets the signals that the store engine gives when it has written the tensor: to the loaders of
// the same core, and to other cores or accelerators. `wakeUps` stand for the latter.
void SetSignalsToReaders(CommandBuilder<STE_CFG>& cfg, Operation* store,
                         ArrayRef<Operation*> wakeUps) {
  SetFromAttrs(cfg, store,
               {{STE_CFG::wakeup_ste_sbld, annotations::ste_sbld.wakeup},
                {STE_CFG::wakeup_ste_cbld_act, annotations::ste_cbld_act.wakeup},
                {STE_CFG::wakeup_ste_cbld_wt, annotations::ste_cbld_wt.wakeup},
                {STE_CFG::wakeup_ste_cfld, annotations::ste_cfld.wakeup}});
  SetSignals(cfg, STE_CFG::wakeup_ste_mrv_id_0, wakeUps);
}

// Tells the engine that its flow ends with this store, and whether this is the core's last flow.
void SetEndOfFlow(CommandBuilder<STE_CFG>& cfg, Operation* store) {
  cfg.Set(STE_CFG::flow_end, 1);
  cfg.Set(STE_CFG::flow_end_int_en, store->getBlock()->back().hasAttr(annotations::IsLastFlow));
}

// Adds the commands that write a tensor from the share buffer, which lies on the chip, to memory.
// `oldShape` is the tensor's shape in the share buffer, or null if the store doesn't change it.
LogicalResult EncodeStore(Operation* store, const quiren::qir::Shape* oldShape,
                          CmdStreamAssembler& assembler) {
  // Each of these operations stands for a signal to another core or accelerator.
  const auto wakeUps = GetUsersInOrder(store, [](Operation* user) { return isa<WakeUpOp>(user); });
  if (wakeUps.size() > kMaxSignalsOfCommand) {
    return store->emitError("too many operations wait for this result");
  }
  EngineCmdGroup group = assembler.NewGroup(Engine::STE);
  auto& cfg = group.Add<STE_CFG>();
  SetReadBanks(cfg, store);  // where the tensor lies in the share buffer
  SetSignalsToReaders(cfg, store, wakeUps);
  // A flow, which is what the engines do for one or several layers, ends with its last store.
  if (IsLastStore(store)) SetEndOfFlow(cfg, store);
  SetDestination(group, cfg, store, oldShape);
  group.Emit();
  return success();
}

}  // namespace

LogicalResult SteOp::encode(CmdStreamAssembler& assembler) {
  return EncodeStore(*this, /*oldShape=*/nullptr, assembler);
}

LogicalResult SteReshapeOp::encode(CmdStreamAssembler& assembler) {
  const quiren::qir::Shape& oldShape = getInputType().getShape();
  return EncodeStore(*this, &oldShape, assembler);
}

}  // namespace mlir::zuna::V3_0
