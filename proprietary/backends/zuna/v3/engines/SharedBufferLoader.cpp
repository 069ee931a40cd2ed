#include "proprietary/backends/zuna/v3/engines/Encoders.h"

// The commands of SBLD, the engine that loads tensors from memory into the share buffer. It also
// loads parts of tiles that the shuffler engine has kept.

namespace mlir::zuna::V3_0 {

using namespace quiren::zuna3;

namespace {

// Sets the fields that tell where a tensor lies in memory, and how many channels and pixels lie
// before it in its first line of 16 bytes.
template <typename Command>
void SetTensor(CommandBuilder<Command>& command, const BufferPitch& pitch) {
  const auto [channelsBefore, pixelsBefore] = SplitLineOffset(pitch);
  command.Set(Command::front_invalid_c_size, channelsBefore);
  command.Set(Command::invalid_x_size_1c4c, pixelsBefore);
  SetAddress(command, Command::addr, pitch);
  command.Set(Command::pitch_h, ToLines(pitch, pitch.pitchN));  // to the next image
  command.Set(Command::pitch_w, pitch.pitchH);                  // to the next row
  command.Set(Command::pitch_c, pitch.pitchW);                  // to the next column
  // The buffer is no ring, so these fields hold the highest address.
  command.Set(Command::ring_start, ~0u).Set(Command::ring_end, ~0u);
}

// Adds a command that loads rows or columns of an earlier tile, which the shuffler has kept in
// memory.
template <typename Command, typename Shuffler>
CommandBuilder<Command>& AddStrip(EngineCmdGroup& group, Shuffler shuffler) {
  const BufferPitch pitch = GetHistoryPitch(shuffler);
  auto& command = group.Add<Command>();
  SetAddress(command, Command::baddr, pitch);
  return command.Set(Command::pitch_w, pitch.pitchH)
      .Set(Command::fifo_size, shuffler.getFifoSize());
}

// Sets where the first pixel of a resized image lies in the input (the start), and how far
// neighbouring pixels lie apart there (the scale).
void SetStartAndScale(CommandBuilder<SBLD_BL>& command, SbldBlOp op) {
  // Each coordinate of the start takes two fields.
  command.Set(SBLD_BL::sfx_layer_start_sign_35_32, op.getScaleLayerStartXHigh());
  command.Set(SBLD_BL::sfy_layer_start_sign_35_32, op.getScaleLayerStartYHigh());
  command.Set(SBLD_BL::sfx_layer_start_31_0, op.getScaleLayerStartXLow());
  command.Set(SBLD_BL::sfy_layer_start_31_0, op.getScaleLayerStartYLow());
  command.Set(SBLD_BL::sfx_tile_31_0, op.getScaleFactorXInt());
  command.Set(SBLD_BL::sfy_tile_31_0, op.getScaleFactorYInt());
}

// Lets the engine read the start and the scale of a resize from registers. The fields for the start
// and the scale then hold the numbers of these registers.
void ReadStartAndScaleFromRegisters(CommandBuilder<SBLD_BL>& command) {
  for (const auto field :
       {SBLD_BL::sfx_layer_start_sign_35_32_idf, SBLD_BL::sfy_layer_start_sign_35_32_idf,
        SBLD_BL::sfx_layer_start_31_0_idf, SBLD_BL::sfy_layer_start_31_0_idf,
        SBLD_BL::sfx_tile_31_0_idf, SBLD_BL::sfy_tile_31_0_idf}) {
    command.Set(field, 1);
  }
}

// Adds the command that tells which pixels of the input to load for a resize. Column 5 of the
// result, for example, is computed from the position start + 5 * scale in the input.
void AddResizePositions(EngineCmdGroup& group, CommandBuilder<SBLD_CFG>& cfg, SbldBlOp op) {
  cfg.Set(SBLD_CFG::sbld_bl_en, 1);  // announces the command
  auto& command = group.Add<SBLD_BL>();
  SetStartAndScale(command, op);
  // If the network computes start and scale, `op` has the numbers of registers where they will be.
  const bool areInRegisters = op.getScaleFactorIDF();
  if (areInRegisters) ReadStartAndScaleFromRegisters(command);

  command.Set(SBLD_BL::input_act_h, op.getInputHW().height);
  command.Set(SBLD_BL::input_act_w, op.getInputHW().width);
}

// SBLD loads one or two tensors into the share buffer. Sets where each of them begins and ends
// there, and which engines will read them.
void SetPlacesAndReaders(CommandBuilder<SBLD_CFG>& cfg, Operation* op) {
  cfg.Set(SBLD_CFG::wsbuf_mode, 1);  // the same in all commands that write there
  SetFromAttrs(cfg, op,
               {{SBLD_CFG::act1_wsbuf_startaddr, annotations::WSBufStartAddr1},
                {SBLD_CFG::act1_wsbuf_endaddr, annotations::WSBufEndAddr1},
                {SBLD_CFG::act2_wsbuf_startaddr, annotations::WSBufStartAddr2},
                {SBLD_CFG::act2_wsbuf_endaddr, annotations::WSBufEndAddr2}});
  // The command has a single field for the engines that read the tensors. If there are two tensors,
  // this field only tells which engines read the second one.
  const bool hasSecondTensor = op->hasAttr(annotations::WSBufConsumers2);
  const IntegerAnnotation& readers =
      hasSecondTensor ? annotations::WSBufConsumers2 : annotations::WSBufConsumers1;
  cfg.Set(SBLD_CFG::wsbuf_consumer, GetIntAttr(op, readers));
}

// Adds the command that loads the first tensor: the first or only operand of an operation.
void AddFirstTensor(EngineCmdGroup& group, SbldAct1Op loader) {
  auto& command = group.Add<SBLD_ACT1>();
  SetTensor(command, GetInputPitch(loader));
  Operation* const configuration = loader.getCfg().getDefiningOp();
  command.Set(SBLD_ACT1::blk_cfg, GetIntAttr(configuration, annotations::Blk0));
}

// Adds the command that loads the second tensor. It can have a single channel or a single image,
// which serves all channels or images of the first one.
void AddSecondTensor(EngineCmdGroup& group, SbldAct2Op loader) {
  auto& command = group.Add<SBLD_ACT2>();
  SetTensor(command, GetSlicePitch(loader));
  if (loader.getEnableCBroadcast()) command.Set(SBLD_ACT2::broadcast_mode, Broadcast::kChannel);
  // `pitch_h` is the distance between images. If it is 0, the engine loads the same image again and
  // again.
  if (loader->hasAttr(annotations::enableNBroadcast)) command.Set(SBLD_ACT2::pitch_h, 0);
}

// Adds the command that loads the last columns of the tile on the left. The shuffler engine has
// kept these columns in memory.
void AddLeftColumns(EngineCmdGroup& group, CommandBuilder<SBLD_CFG>& cfg, SbldLhOp loader) {
  cfg.Set(SBLD_CFG::lh_en, 1);
  auto& command = AddStrip<SBLD_LH>(group, loader.getInput().getDefiningOp<HsflROp>());
  command.Set(SBLD_LH::size_w, loader.getSizeW());
  SetFromAttrs(
      command, loader,
      {{SBLD_LH::init_offset, annotations::SliceTop}, {SBLD_LH::rvd, annotations::SliceBottom}});
}

// Adds the command that loads the last rows of the tile above. The shuffler engine has kept these
// rows in memory.
void AddTopRows(EngineCmdGroup& group, CommandBuilder<SBLD_CFG>& cfg, SbldThOp loader) {
  cfg.Set(SBLD_CFG::th_en, 1);
  auto& command = AddStrip<SBLD_TH>(group, loader.getInput().getDefiningOp<HsflBOp>());
  command.Set(SBLD_TH::size_h, loader.getSizeH());
  SetFromAttrs(
      command, loader,
      {{SBLD_TH::init_offset, annotations::SliceLeft}, {SBLD_TH::rvd, annotations::SliceRight}});
}

// Adds the command that loads a part of a tensor that the shuffler has kept for a later layer.
void AddKeptTensor(EngineCmdGroup& group, CommandBuilder<SBLD_CFG>& cfg, SbldMhOp loader) {
  cfg.Set(SBLD_CFG::mh_en, 1);
  Operation* const shuffler = loader.getInput().getDefiningOp();
  SetKeptTensor(group.Add<SBLD_MH>(), shuffler)
      .Set(SBLD_MH::pitch_c, GetHistoryPitch(shuffler).pitchW);
}

// Adds the command of `loader`, an operation that uses the configuration `cfg`. Reports an error if
// there is no encoder for it.
LogicalResult AddLoader(EngineCmdGroup& group, CommandBuilder<SBLD_CFG>& cfg, Operation* loader) {
  if (auto first = dyn_cast<SbldAct1Op>(loader)) {
    AddFirstTensor(group, first);
  } else if (auto second = dyn_cast<SbldAct2Op>(loader)) {
    AddSecondTensor(group, second);
  } else if (auto columns = dyn_cast<SbldLhOp>(loader)) {
    AddLeftColumns(group, cfg, columns);
  } else if (auto rows = dyn_cast<SbldThOp>(loader)) {
    AddTopRows(group, cfg, rows);
  } else if (auto kept = dyn_cast<SbldMhOp>(loader)) {
    AddKeptTensor(group, cfg, kept);
  } else if (auto positions = dyn_cast<SbldBlOp>(loader)) {
    AddResizePositions(group, cfg, positions);
  } else {
    return ReportNoEncoder(loader);
  }
  return success();
}

// Returns the value of the field `func`, which tells what `loaders` load:
//
//   1  only the first tensor
//   2  both tensors
//   3  only the second tensor
//
// The value is always 3 if `loaders` load something that the shuffler engine has kept in memory,
// such as the last rows of an earlier tile.
uint32_t GetLoadFunction(ArrayRef<Operation*> loaders) {
  bool loadsFirst = false, loadsSecond = false, loadsHistory = false;
  for (Operation* loader : loaders) {
    loadsFirst |= isa<SbldAct1Op>(loader);
    loadsSecond |= isa<SbldAct2Op>(loader);
    loadsHistory |= isa<SbldLhOp, SbldThOp, SbldMhOp>(loader);
  }
  if (loadsHistory || (loadsSecond && !loadsFirst)) return 3;
  return loadsFirst + loadsSecond;
}

// Sets for which signals of other engines SBLD waits, and which ones it gives. If the network
// computes a tensor, SBLD may have to wait until the store engine (STE) has written it. It also
// loads parts of tiles that the shuffler engine (HSFL) has kept: right edges (r), bottom edges (b)
// and middle parts (m, mid). So it waits until these are written, and tells the shuffler when it
// has read them.
void SetSignalsOfOtherEngines(CommandBuilder<SBLD_CFG>& cfg, Operation* op) {
  SetFromAttrs(cfg, op,
               {{SBLD_CFG::wait_ste_sbld, annotations::ste_sbld.wait},
                {SBLD_CFG::wait_hsfl_m_sbld, annotations::hsfl_m_sbld.wait},
                {SBLD_CFG::wakeup_sbld_hsfl_mid, annotations::sbld_hsfl_mid.wakeup}});
  // Each of these two fields (`rb`) is for the signals about right edges and about bottom edges.
  cfg.Set(SBLD_CFG::wait_hsfl_rb_sbld,
          HasAnySignal(op, {annotations::hsfl_r_sbld.wait, annotations::hsfl_b_sbld.wait}));
  cfg.Set(SBLD_CFG::wakeup_sbld_hsfl_rb,
          HasAnySignal(op, {annotations::sbld_hsfl_r.wakeup, annotations::sbld_hsfl_b.wakeup}));
}

}  // namespace

// Encodes a configuration of SBLD, the engine that loads tensors from memory into the share buffer.
// This yields a group of commands: first SBLD_CFG (`cfg`), with what concerns the whole group, and
// then a command for each operation that uses the configuration (`loaders`).
LogicalResult SbldCfgOp::encode(CmdStreamAssembler& assembler) {
  EngineCmdGroup group = assembler.NewGroup(Engine::SBLD);
  auto& cfg = group.Add<SBLD_CFG>();
  SetPlacesAndReaders(cfg, *this);
  SetSignalsOfOtherEngines(cfg, *this);

  // Add the command of each loader. Some commands also need a bit in `cfg`, which AddLoader sets.
  // Go on after an error, to report further ones. The caller learns of it by the returned failure.
  const SmallVector<Operation*, 4> loaders = detail::GetCfgConsumers(*this);
  LogicalResult result = success();
  for (Operation* loader : loaders) {
    if (failed(AddLoader(group, cfg, loader))) result = failure();
  }
  cfg.Set(SBLD_CFG::func, GetLoadFunction(loaders));
  group.Emit();
  return result;
}

}  // namespace mlir::zuna::V3_0
