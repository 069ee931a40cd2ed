#include "proprietary/backends/zuna/v3/engines/Encoders.h"

// The commands of the shuffler (HSFL), which keeps parts of a tile in memory: the right or the
// bottom edge for later tiles, or the part that a later operation of the same flow reads.

namespace mlir::zuna::V3_0 {

using namespace quiren::zuna3;

namespace {

// Returns the value of a `…_cnt_dist` field, which tells how many signals a channel may hold.
int64_t EncodeCount(int64_t count) { return count ? 2 * count - 1 : 0; }

// Adds a command that keeps an edge.
template <typename Command, typename Op>
CommandBuilder<Command>& AddStrip(EngineCmdGroup& group, Op op) {
  const BufferPitch pitch = GetHistoryPitch(op);
  auto& command = group.Add<Command>();
  SetAddress(command, Command::start_addr, pitch);
  SetFromAttrs(command, op, {{Command::init_offset, notes::FifoInitOffset}});
  return command.Set(Command::fifo_size, op.getFifoSize()).Set(Command::pitch_w, pitch.pitchH);
}

}  // namespace

LogicalResult HsflCfgOp::encode(CmdStreamAssembler& assembler) {
  EngineCmdGroup group = assembler.NewGroup(Engine::HSFL);
  auto& cfg = group.Add<HSFL_CFG>();
  SetReadBanks(cfg, *this);
  SetFromAttrs(cfg, *this,
               {{HSFL_CFG::wait_sbld_hsfl_mid, notes::sbld_hsfl_mid.wait},
                {HSFL_CFG::wakeup_hsfl_m_sbld, notes::hsfl_m_sbld.wakeup}});
  cfg.Set(HSFL_CFG::wait_sbld_hsfl_rb,
          HasAnyMark(*this, {notes::sbld_hsfl_r.wait, notes::sbld_hsfl_b.wait}));
  cfg.Set(HSFL_CFG::wakeup_hsfl_rb_sbld,
          HasAnyMark(*this, {notes::hsfl_r_sbld.wakeup, notes::hsfl_b_sbld.wakeup}));
  cfg.Set(HSFL_CFG::wakeup_hsfl_cbld,
          HasAnyMark(*this, {notes::hsfl_r_cbld.wakeup, notes::hsfl_b_cbld.wakeup}));
  // A flow has signals for the right edges or for the bottom edges, never for both.
  const int64_t rightCount = GetIntAttr(*this, notes::sbld_hsfl_r.count);
  cfg.Set(HSFL_CFG::hist_rb_cnt_dist,
          EncodeCount(rightCount ? rightCount : GetIntAttr(*this, notes::sbld_hsfl_b.count)));
  cfg.Set(HSFL_CFG::hist_m_cnt_dist, EncodeCount(GetIntAttr(*this, notes::sbld_hsfl_mid.count)));

  LogicalResult result = success();
  for (Operation* user : detail::GetCfgConsumers(*this)) {
    if (auto right = dyn_cast<HsflROp>(user)) {
      cfg.Set(HSFL_CFG::right_en, 1);
      AddStrip<HSFL_R>(group, right).Set(HSFL_R::size_w, right.getSizeW());
    } else if (auto bottom = dyn_cast<HsflBOp>(user)) {
      cfg.Set(HSFL_CFG::bottom_en, 1);
      AddStrip<HSFL_B>(group, bottom).Set(HSFL_B::size_h, bottom.getSizeH());
    } else if (auto middle = dyn_cast<HsflMOp>(user)) {
      cfg.Set(HSFL_CFG::middle_en, 1);
      SetKeptTensor(group.Add<HSFL_M>(), user)
          .Set(HSFL_M::start_w, middle.getStartW())
          .Set(HSFL_M::start_h, middle.getStartH())
          .Set(HSFL_M::end_w, middle.getEndW())
          .Set(HSFL_M::end_h, middle.getEndH())
          .Set(HSFL_M::first_tile_start_w, middle.getFirstTileStartW())
          .Set(HSFL_M::first_tile_start_h, middle.getFirstTileStartH())
          .Set(HSFL_M::first_tile_end_w, middle.getFirstTileEndW())
          .Set(HSFL_M::first_tile_end_h, middle.getFirstTileEndH());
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
