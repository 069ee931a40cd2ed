#include "proprietary/backends/zuna/v3/engines/Encoders.h"

// The shuffler keeps parts of a tile in memory, for the tiles that come next.

namespace mlir::zuna::V3_0 {

using namespace quiren::zuna3;

namespace {

// How many signals may be on their way, as the command counts them.
int64_t EncodeCount(int64_t count) { return count ? 2 * count - 1 : 0; }

template <typename Command>
CommandBuilder<Command>& AddStrip(EngineCmdGroup& group, Operation* op) {
  const BufferPitch pitch = GetHistoryPitch(op);
  auto& command = group.Add<Command>();
  SetAddress(command, Command::start_addr, pitch);
  SetFromAttrs(command, op,
               {{Command::init_offset, "FifoInitOffset"}, {Command::fifo_size, "fifoSize"}});
  return command.Set(Command::pitch_w, pitch.pitchH);
}

}  // namespace

LogicalResult HsflCfgOp::encode(CmdStreamAssembler& assembler) {
  EngineCmdGroup group = assembler.NewGroup(Engine::HSFL);
  auto& cfg = group.Add<HSFL_CFG>();
  SetReadBanks(cfg, *this);
  SetFromAttrs(cfg, *this,
               {{HSFL_CFG::wait_sbld_hsfl_mid, "Wait_sbld_hsfl_mid"},
                {HSFL_CFG::wakeup_hsfl_m_sbld, "Wakeup_hsfl_m_sbld"}});
  cfg.Set(HSFL_CFG::wait_sbld_hsfl_rb, HasAnyMark(*this, {"Wait_sbld_hsfl_r", "Wait_sbld_hsfl_b"}));
  cfg.Set(HSFL_CFG::wakeup_hsfl_rb_sbld,
          HasAnyMark(*this, {"Wakeup_hsfl_r_sbld", "Wakeup_hsfl_b_sbld"}));
  cfg.Set(HSFL_CFG::wakeup_hsfl_cbld,
          HasAnyMark(*this, {"Wakeup_hsfl_r_cbld", "Wakeup_hsfl_b_cbld"}));
  const int64_t columns = GetIntAttr(*this, "sbld_hsfl_r_Count");
  cfg.Set(HSFL_CFG::hist_rb_cnt_dist,
          EncodeCount(columns ? columns : GetIntAttr(*this, "sbld_hsfl_b_Count")));
  cfg.Set(HSFL_CFG::hist_m_cnt_dist, EncodeCount(GetIntAttr(*this, "sbld_hsfl_mid_Count")));

  LogicalResult result = success();
  for (Operation* user : detail::GetCfgConsumers(*this)) {
    if (auto right = dyn_cast<HsflROp>(user)) {
      cfg.Set(HSFL_CFG::right_en, 1);
      AddStrip<HSFL_R>(group, user).Set(HSFL_R::size_w, right.sizeW());
    } else if (auto bottom = dyn_cast<HsflBOp>(user)) {
      cfg.Set(HSFL_CFG::bottom_en, 1);
      AddStrip<HSFL_B>(group, user).Set(HSFL_B::size_h, bottom.sizeH());
    } else if (isa<HsflMOp>(user)) {
      cfg.Set(HSFL_CFG::middle_en, 1);
      SetFromAttrs(SetKeptTensor(group.Add<HSFL_M>(), user), user,
                   {{HSFL_M::start_w, "startW"},
                    {HSFL_M::start_h, "startH"},
                    {HSFL_M::end_w, "endW"},
                    {HSFL_M::end_h, "endH"},
                    {HSFL_M::first_tile_start_w, "firstTileStartW"},
                    {HSFL_M::first_tile_start_h, "firstTileStartH"},
                    {HSFL_M::first_tile_end_w, "firstTileEndW"},
                    {HSFL_M::first_tile_end_h, "firstTileEndH"}});
    } else {
      result = ReportNoEncoder(user);
      continue;
    }
    cfg.Set(HSFL_CFG::pitch_c, GetHistoryPitch(user).pitchW);
  }
  group.Emit();
  return result;
}

}  // namespace mlir::zuna::V3_0
