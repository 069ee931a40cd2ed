#include "proprietary/backends/zuna/v3/engines/Encoders.h"

// The commands of SBLD, which loads tensors from memory into the share buffer, together with what
// the shuffler has kept of earlier tiles.

namespace mlir::zuna::V3_0 {

using namespace quiren::zuna3;

namespace {

// Sets the fields that tell where a tensor lies in memory.
template <typename Command>
void SetTensor(CommandBuilder<Command>& command, const BufferPitch& pitch) {
  const auto [channel, pixel] = SplitLineOffset(pitch);
  command.Set(Command::front_invalid_c_size, channel);
  command.Set(Command::invalid_x_size_1c4c, pixel);
  SetAddress(command, Command::addr, pitch);
  command.Set(Command::pitch_h, ToLines(pitch, pitch.pitchN));
  command.Set(Command::pitch_w, pitch.pitchH);
  command.Set(Command::pitch_c, pitch.pitchW);
  command.Set(Command::ring_start, ~0u).Set(Command::ring_end, ~0u);
}

// Adds a command that loads the rows or columns that the shuffler has kept.
template <typename Command, typename Shuffler>
CommandBuilder<Command>& AddStrip(EngineCmdGroup& group, Shuffler shuffler) {
  const BufferPitch pitch = GetHistoryPitch(shuffler);
  auto& command = group.Add<Command>();
  SetAddress(command, Command::baddr, pitch);
  return command.Set(Command::pitch_w, pitch.pitchH)
      .Set(Command::fifo_size, shuffler.getFifoSize());
}

// Adds the command that tells a resize which pixels to read.
void AddResizePlaces(EngineCmdGroup& group, SbldBlOp op) {
  auto& command = group.Add<SBLD_BL>();
  // An `…_idf` field is 1 if the field that it belongs to holds the number of a register.
  for (const auto field :
       {SBLD_BL::sfx_layer_start_sign_35_32_idf, SBLD_BL::sfy_layer_start_sign_35_32_idf,
        SBLD_BL::sfx_layer_start_31_0_idf, SBLD_BL::sfy_layer_start_31_0_idf,
        SBLD_BL::sfx_tile_31_0_idf, SBLD_BL::sfy_tile_31_0_idf}) {
    command.Set(field, op.getScaleFactorIDF());
  }
  command.Set(SBLD_BL::sfx_layer_start_sign_35_32, op.getScaleLayerStartXHigh());
  command.Set(SBLD_BL::sfy_layer_start_sign_35_32, op.getScaleLayerStartYHigh());
  command.Set(SBLD_BL::sfx_layer_start_31_0, op.getScaleLayerStartXLow());
  command.Set(SBLD_BL::sfy_layer_start_31_0, op.getScaleLayerStartYLow());
  command.Set(SBLD_BL::sfx_tile_31_0, op.getScaleFactorXInt());
  command.Set(SBLD_BL::sfy_tile_31_0, op.getScaleFactorYInt());
  command.Set(SBLD_BL::input_act_h, op.getInputHW().height);
  command.Set(SBLD_BL::input_act_w, op.getInputHW().width);
}

// Sets the banks of the share buffer to which the first and the second tensor are written, and
// which engines read them there.
void SetBanks(CommandBuilder<SBLD_CFG>& cfg, Operation* op) {
  cfg.Set(SBLD_CFG::wsbuf_mode, 1);
  SetFromAttrs(cfg, op,
               {{SBLD_CFG::act1_wsbuf_startaddr, notes::WSBufStartAddr1},
                {SBLD_CFG::act1_wsbuf_endaddr, notes::WSBufEndAddr1},
                {SBLD_CFG::act2_wsbuf_startaddr, notes::WSBufStartAddr2},
                {SBLD_CFG::act2_wsbuf_endaddr, notes::WSBufEndAddr2}});
  // One field tells which engines read the tensors. If there are two, it tells this of the second.
  cfg.Set(SBLD_CFG::wsbuf_consumer,
          GetIntAttr(op, op->hasAttr(notes::WSBufConsumers2) ? notes::WSBufConsumers2
                                                             : notes::WSBufConsumers1));
}

}  // namespace

LogicalResult SbldCfgOp::encode(CmdStreamAssembler& assembler) {
  EngineCmdGroup group = assembler.NewGroup(Engine::SBLD);
  auto& cfg = group.Add<SBLD_CFG>();
  SetBanks(cfg, *this);
  SetFromAttrs(cfg, *this,
               {{SBLD_CFG::wait_ste_sbld, notes::ste_sbld.wait},
                {SBLD_CFG::wait_hsfl_m_sbld, notes::hsfl_m_sbld.wait},
                {SBLD_CFG::wakeup_sbld_hsfl_mid, notes::sbld_hsfl_mid.wakeup}});
  cfg.Set(SBLD_CFG::wait_hsfl_rb_sbld,
          HasAnyMark(*this, {notes::hsfl_r_sbld.wait, notes::hsfl_b_sbld.wait}));
  cfg.Set(SBLD_CFG::wakeup_sbld_hsfl_rb,
          HasAnyMark(*this, {notes::sbld_hsfl_r.wakeup, notes::sbld_hsfl_b.wakeup}));

  // Each operation that uses this configuration is one more command.
  LogicalResult result = success();
  bool loadsFirst = false, loadsSecond = false, loadsHistory = false;
  for (Operation* user : detail::GetCfgConsumers(*this)) {
    if (isa<SbldAct1Op>(user)) {
      loadsFirst = true;
      auto& command = group.Add<SBLD_ACT1>();
      SetTensor(command, GetInputPitch(user));
      command.Set(SBLD_ACT1::blk_cfg, GetIntAttr(*this, notes::Blk0));
    } else if (auto second = dyn_cast<SbldAct2Op>(user)) {
      loadsSecond = true;
      auto& command = group.Add<SBLD_ACT2>();
      SetTensor(command, GetSlicePitch(user));
      if (second.getEnableCBroadcast()) command.Set(SBLD_ACT2::broadcast_mode, Broadcast::kChannel);
      if (user->hasAttr(notes::enableNBroadcast)) command.Set(SBLD_ACT2::pitch_h, 0);
    } else if (auto columns = dyn_cast<SbldLhOp>(user)) {
      loadsHistory = true;
      cfg.Set(SBLD_CFG::lh_en, 1);
      auto& command = AddStrip<SBLD_LH>(group, columns.getInput().getDefiningOp<HsflROp>());
      command.Set(SBLD_LH::size_w, columns.getSizeW());
      SetFromAttrs(command, user,
                   {{SBLD_LH::init_offset, notes::SliceTop}, {SBLD_LH::rvd, notes::SliceBottom}});
    } else if (auto rows = dyn_cast<SbldThOp>(user)) {
      loadsHistory = true;
      cfg.Set(SBLD_CFG::th_en, 1);
      auto& command = AddStrip<SBLD_TH>(group, rows.getInput().getDefiningOp<HsflBOp>());
      command.Set(SBLD_TH::size_h, rows.getSizeH());
      SetFromAttrs(command, user,
                   {{SBLD_TH::init_offset, notes::SliceLeft}, {SBLD_TH::rvd, notes::SliceRight}});
    } else if (auto middle = dyn_cast<SbldMhOp>(user)) {
      loadsHistory = true;
      cfg.Set(SBLD_CFG::mh_en, 1);
      SetKeptTensor(group.Add<SBLD_MH>(), middle.getInput().getDefiningOp())
          .Set(SBLD_MH::pitch_c, GetHistoryPitch(middle.getInput().getDefiningOp()).pitchW);
    } else if (auto places = dyn_cast<SbldBlOp>(user)) {
      cfg.Set(SBLD_CFG::sbld_bl_en, 1);
      AddResizePlaces(group, places);
    } else {
      result = ReportNoEncoder(user);
    }
  }

  // 1 stands for the first tensor alone, 2 for both tensors, and 3 for any other combination.
  if (loadsHistory || (loadsSecond && !loadsFirst)) {
    cfg.Set(SBLD_CFG::func, 3);
  } else {
    cfg.Set(SBLD_CFG::func, loadsFirst + loadsSecond);
  }
  group.Emit();
  return result;
}

}  // namespace mlir::zuna::V3_0
