#include "proprietary/backends/zuna/v3/engines/Encoders.h"

// The commands of SBLD, the engine that loads tensors from memory into the share buffer. It also
// loads the parts of earlier tiles that the shuffler engine has kept.

namespace mlir::zuna::V3_0 {

using namespace quiren::zuna3;

namespace {

// Sets the fields that tell where a tensor lies in memory: its address, the distances between its
// columns, rows and images, and what lies before it in its first line of 16 bytes.
template <typename Command>
void SetTensor(CommandBuilder<Command>& command, const BufferPitch& pitch) {
  const auto [channel, pixel] = SplitLineOffset(pitch);
  command.Set(Command::front_invalid_c_size, channel);
  command.Set(Command::invalid_x_size_1c4c, pixel);
  SetAddress(command, Command::addr, pitch);
  command.Set(Command::pitch_h, ToLines(pitch, pitch.pitchN));
  command.Set(Command::pitch_w, pitch.pitchH);
  command.Set(Command::pitch_c, pitch.pitchW);
  // The buffer is no ring, for which these fields hold the highest address.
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

// Adds the command that tells which pixels to load for a resize: where in the input the first pixel
// of the result lies (`…_start…`), and how far neighbouring pixels of the result lie apart there
// (`…_tile…`), for x and y. These numbers are either in the command itself, or in registers whose
// values the network computes.
void AddResizePositions(EngineCmdGroup& group, SbldBlOp op) {
  auto& command = group.Add<SBLD_BL>();
  // A field with the ending `…_idf` is 1 if the field of the same name holds the number of a
  // register.
  for (const auto field :
       {SBLD_BL::sfx_layer_start_sign_35_32_idf, SBLD_BL::sfy_layer_start_sign_35_32_idf,
        SBLD_BL::sfx_layer_start_31_0_idf, SBLD_BL::sfy_layer_start_31_0_idf,
        SBLD_BL::sfx_tile_31_0_idf, SBLD_BL::sfy_tile_31_0_idf}) {
    command.Set(field, op.getScaleFactorIDF());
  }

  // A start has 37 bits, so it takes two fields.
  command.Set(SBLD_BL::sfx_layer_start_sign_35_32, op.getScaleLayerStartXHigh());
  command.Set(SBLD_BL::sfy_layer_start_sign_35_32, op.getScaleLayerStartYHigh());
  command.Set(SBLD_BL::sfx_layer_start_31_0, op.getScaleLayerStartXLow());
  command.Set(SBLD_BL::sfy_layer_start_31_0, op.getScaleLayerStartYLow());
  command.Set(SBLD_BL::sfx_tile_31_0, op.getScaleFactorXInt());
  command.Set(SBLD_BL::sfy_tile_31_0, op.getScaleFactorYInt());
  command.Set(SBLD_BL::input_act_h, op.getInputHW().height);
  command.Set(SBLD_BL::input_act_w, op.getInputHW().width);
}

// Sets to which banks of the share buffer, the memory between engines, the loader writes its first
// and its second tensor, and which engines read them there.
void SetBanks(CommandBuilder<SBLD_CFG>& cfg, Operation* op) {
  cfg.Set(SBLD_CFG::wsbuf_mode, 1);
  SetFromAttrs(cfg, op,
               {{SBLD_CFG::act1_wsbuf_startaddr, annotations::WSBufStartAddr1},
                {SBLD_CFG::act1_wsbuf_endaddr, annotations::WSBufEndAddr1},
                {SBLD_CFG::act2_wsbuf_startaddr, annotations::WSBufStartAddr2},
                {SBLD_CFG::act2_wsbuf_endaddr, annotations::WSBufEndAddr2}});
  // There is only one field for the engines that read. If there are two tensors, it is for the
  // second.
  const IntegerAnnotation& consumers = op->hasAttr(annotations::WSBufConsumers2)
                                           ? annotations::WSBufConsumers2
                                           : annotations::WSBufConsumers1;
  cfg.Set(SBLD_CFG::wsbuf_consumer, GetIntAttr(op, consumers));
}

}  // namespace

// Encodes a configuration of SBLD, the engine that loads tensors from memory into the share buffer,
// where other engines read them. Also encodes the operations that use this configuration. Most of
// them load a tensor or a part of one.
LogicalResult SbldCfgOp::encode(CmdStreamAssembler& assembler) {
  EngineCmdGroup group = assembler.NewGroup(Engine::SBLD);
  auto& cfg = group.Add<SBLD_CFG>();
  SetBanks(cfg, *this);
  SetFromAttrs(cfg, *this,
               {{SBLD_CFG::wait_ste_sbld, annotations::ste_sbld.wait},
                {SBLD_CFG::wait_hsfl_m_sbld, annotations::hsfl_m_sbld.wait},
                {SBLD_CFG::wakeup_sbld_hsfl_mid, annotations::sbld_hsfl_mid.wakeup}});
  cfg.Set(SBLD_CFG::wait_hsfl_rb_sbld,
          HasAnySignal(*this, {annotations::hsfl_r_sbld.wait, annotations::hsfl_b_sbld.wait}));
  cfg.Set(SBLD_CFG::wakeup_sbld_hsfl_rb,
          HasAnySignal(*this, {annotations::sbld_hsfl_r.wakeup, annotations::sbld_hsfl_b.wakeup}));

  // Add a command for each operation that uses this configuration.
  LogicalResult result = success();
  bool loadsFirst = false, loadsSecond = false, loadsHistory = false;
  for (Operation* user : detail::GetCfgConsumers(*this)) {
    if (isa<SbldAct1Op>(user)) {
      loadsFirst = true;
      auto& command = group.Add<SBLD_ACT1>();
      SetTensor(command, GetInputPitch(user));
      command.Set(SBLD_ACT1::blk_cfg, GetIntAttr(*this, annotations::Blk0));
    } else if (auto second = dyn_cast<SbldAct2Op>(user)) {
      loadsSecond = true;
      auto& command = group.Add<SBLD_ACT2>();
      SetTensor(command, GetSlicePitch(user));
      if (second.getEnableCBroadcast()) command.Set(SBLD_ACT2::broadcast_mode, Broadcast::kChannel);
      if (user->hasAttr(annotations::enableNBroadcast)) command.Set(SBLD_ACT2::pitch_h, 0);
    } else if (auto columns = dyn_cast<SbldLhOp>(user)) {
      loadsHistory = true;
      cfg.Set(SBLD_CFG::lh_en, 1);
      auto& command = AddStrip<SBLD_LH>(group, columns.getInput().getDefiningOp<HsflROp>());
      command.Set(SBLD_LH::size_w, columns.getSizeW());
      SetFromAttrs(command, user,
                   {{SBLD_LH::init_offset, annotations::SliceTop},
                    {SBLD_LH::rvd, annotations::SliceBottom}});
    } else if (auto rows = dyn_cast<SbldThOp>(user)) {
      loadsHistory = true;
      cfg.Set(SBLD_CFG::th_en, 1);
      auto& command = AddStrip<SBLD_TH>(group, rows.getInput().getDefiningOp<HsflBOp>());
      command.Set(SBLD_TH::size_h, rows.getSizeH());
      SetFromAttrs(command, user,
                   {{SBLD_TH::init_offset, annotations::SliceLeft},
                    {SBLD_TH::rvd, annotations::SliceRight}});
    } else if (auto middle = dyn_cast<SbldMhOp>(user)) {
      loadsHistory = true;
      cfg.Set(SBLD_CFG::mh_en, 1);
      SetKeptTensor(group.Add<SBLD_MH>(), middle.getInput().getDefiningOp())
          .Set(SBLD_MH::pitch_c, GetHistoryPitch(middle.getInput().getDefiningOp()).pitchW);
    } else if (auto positions = dyn_cast<SbldBlOp>(user)) {
      cfg.Set(SBLD_CFG::sbld_bl_en, 1);
      AddResizePositions(group, positions);
    } else {
      result = ReportNoEncoder(user);
    }
  }

  // The field `func` tells what is loaded: 1 stands for the first tensor alone and 2 for both
  // tensors. With the second tensor alone, or with parts of earlier tiles, it is 3.
  if (loadsHistory || (loadsSecond && !loadsFirst)) {
    cfg.Set(SBLD_CFG::func, 3);
  } else {
    cfg.Set(SBLD_CFG::func, loadsFirst + loadsSecond);
  }
  group.Emit();
  return result;
}

}  // namespace mlir::zuna::V3_0
