#include "proprietary/backends/zuna/v3/engines/Encoders.h"

// The commands of HSFL, the shuffler engine, which keeps parts of a tile in memory: the right or
// the bottom edge for later tiles, or the middle part that a later operation of the same flow
// reads.

namespace mlir::zuna::V3_0 {

using namespace quiren::zuna3;

namespace {

// Returns the value of a field with the ending `…_cnt_dist`. The field stands for a number of
// signals between two engines, `count`, and holds 2 * count - 1, or 0 if there are none.
int64_t EncodeCount(int64_t count) { return count ? 2 * count - 1 : 0; }

// Adds a command that keeps an edge of each tile, for the tile beside it or below it.
template <typename Command, typename Op>
CommandBuilder<Command>& AddStrip(EngineCmdGroup& group, Op op) {
  const BufferPitch pitch = GetHistoryPitch(op);
  auto& command = group.Add<Command>();
  SetAddress(command, Command::start_addr, pitch);
  SetFromAttrs(command, op, {{Command::init_offset, annotations::FifoInitOffset}});
  return command.Set(Command::fifo_size, op.getFifoSize()).Set(Command::pitch_w, pitch.pitchH);
}

}  // namespace

// Encodes a configuration of the shuffler, the engine that keeps parts of tiles in memory for later
// tiles or operations. Also encodes the operations that use this configuration: each of them keeps
// the right edge, the bottom edge or the middle part of a tile.
LogicalResult HsflCfgOp::encode(CmdStreamAssembler& assembler) {
  // Set where the engine reads the tile, and the signals between it and the loaders.
  EngineCmdGroup group = assembler.NewGroup(Engine::HSFL);
  auto& cfg = group.Add<HSFL_CFG>();
  SetReadBanks(cfg, *this);
  SetFromAttrs(cfg, *this,
               {{HSFL_CFG::wait_sbld_hsfl_mid, annotations::sbld_hsfl_mid.wait},
                {HSFL_CFG::wakeup_hsfl_m_sbld, annotations::hsfl_m_sbld.wakeup}});
  cfg.Set(HSFL_CFG::wait_sbld_hsfl_rb,
          HasAnySignal(*this, {annotations::sbld_hsfl_r.wait, annotations::sbld_hsfl_b.wait}));
  cfg.Set(HSFL_CFG::wakeup_hsfl_rb_sbld,
          HasAnySignal(*this, {annotations::hsfl_r_sbld.wakeup, annotations::hsfl_b_sbld.wakeup}));
  cfg.Set(HSFL_CFG::wakeup_hsfl_cbld,
          HasAnySignal(*this, {annotations::hsfl_r_cbld.wakeup, annotations::hsfl_b_cbld.wakeup}));
  // Only one of these two counts is set: the one for right edges if the next tile lies to the
  // right, or the one for bottom edges if it lies below.
  const int64_t rightCount = GetIntAttr(*this, annotations::sbld_hsfl_r.count);
  cfg.Set(HSFL_CFG::hist_rb_cnt_dist,
          EncodeCount(rightCount ? rightCount : GetIntAttr(*this, annotations::sbld_hsfl_b.count)));
  cfg.Set(HSFL_CFG::hist_m_cnt_dist,
          EncodeCount(GetIntAttr(*this, annotations::sbld_hsfl_mid.count)));

  // Add a command for each part.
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
