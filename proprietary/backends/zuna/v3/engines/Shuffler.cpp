#include "proprietary/backends/zuna/v3/engines/Encoders.h"

// The commands of HSFL, the shuffler engine, which keeps parts of a tile in memory: the right or
// the bottom edge for later tiles, or the middle part that a later operation of the same flow
// reads.

namespace mlir::zuna::V3_0 {

using namespace quiren::zuna3;

namespace {

// Adds a command that keeps an edge of each tile, for the tile beside it or below it.
template <typename Command, typename Op>
CommandBuilder<Command>& AddStrip(EngineCmdGroup& group, Op op) {
  const BufferPitch pitch = GetHistoryPitch(op);
  auto& command = group.Add<Command>();
  SetAddress(command, Command::start_addr, pitch);
  SetFromAttrs(command, op, {{Command::init_offset, annotations::FifoInitOffset}});
  return command.Set(Command::fifo_size, op.getFifoSize()).Set(Command::pitch_w, pitch.pitchH);
}

// Adds the command that keeps the middle part of a tensor, which a later operation reads. `start`
// and `end` are the edges of this part.
void AddMiddlePart(EngineCmdGroup& group, HsflMOp op) {
  SetKeptTensor(group.Add<HSFL_M>(), op)
      .Set(HSFL_M::start_w, op.getStartW())
      .Set(HSFL_M::start_h, op.getStartH())
      .Set(HSFL_M::end_w, op.getEndW())
      .Set(HSFL_M::end_h, op.getEndH())
      .Set(HSFL_M::first_tile_start_w, op.getFirstTileStartW())
      .Set(HSFL_M::first_tile_start_h, op.getFirstTileStartH())
      .Set(HSFL_M::first_tile_end_w, op.getFirstTileEndW())
      .Set(HSFL_M::first_tile_end_h, op.getFirstTileEndH());
}

// Adds the command by which the shuffler keeps a part of each tile: the right edge, the bottom edge
// or a middle part. Reports an error if `op` is for none of these.
LogicalResult AddPart(EngineCmdGroup& group, CommandBuilder<HSFL_CFG>& cfg, Operation* op) {
  if (auto right = dyn_cast<HsflROp>(op)) {
    cfg.Set(HSFL_CFG::right_en, 1);
    AddStrip<HSFL_R>(group, right).Set(HSFL_R::size_w, right.getSizeW());
  } else if (auto bottom = dyn_cast<HsflBOp>(op)) {
    cfg.Set(HSFL_CFG::bottom_en, 1);
    AddStrip<HSFL_B>(group, bottom).Set(HSFL_B::size_h, bottom.getSizeH());
  } else if (auto middle = dyn_cast<HsflMOp>(op)) {
    cfg.Set(HSFL_CFG::middle_en, 1);
    AddMiddlePart(group, middle);
  } else {
    return ReportNoEncoder(op);
  }
  // Set how many elements a pixel takes in the memory where the part is kept. All parts of the
  // configuration share this field, and have the same number.
  const int64_t elementsOfPixel = GetHistoryPitch(op).pitchW;
  cfg.Set(HSFL_CFG::pitch_c, elementsOfPixel);
  return success();
}

// Returns how many signals the shuffler gets from SBLD for edges. Only one kind of edges has
// signals: the right ones if the next tile lies to the right, and the bottom ones if it lies below.
int64_t CountEdgeSignals(Operation* op) {
  const int64_t rightCount = GetIntAttr(op, annotations::sbld_hsfl_r.count);
  const int64_t bottomCount = GetIntAttr(op, annotations::sbld_hsfl_b.count);
  return rightCount != 0 ? rightCount : bottomCount;
}

// Returns a number of signals in the form that the command demands.
int64_t EncodeCount(int64_t count) { return count ? 2 * count - 1 : 0; }

// The shuffler keeps the right or the bottom edge of each tile in memory, for a later tile. Lets it
// wait until the loader SBLD has read older edges, and wake the loaders that read the new one:
// SBLD, or CBLD, which loads the inputs of convolutions.
void SetSignalsForEdges(CommandBuilder<HSFL_CFG>& cfg, Operation* op) {
  // The name of a signal begins with the engine that gives it: `sbld_hsfl_r` goes from SBLD to the
  // shuffler (HSFL), and `hsfl_r_sbld` goes back. `r` stands for right edges, `b` for bottom edges,
  // and `rb` for both.
  const bool waitsForSbld =
      HasAnySignal(op, {annotations::sbld_hsfl_r.wait, annotations::sbld_hsfl_b.wait});
  const bool wakesSbld =
      HasAnySignal(op, {annotations::hsfl_r_sbld.wakeup, annotations::hsfl_b_sbld.wakeup});
  const bool wakesCbld =
      HasAnySignal(op, {annotations::hsfl_r_cbld.wakeup, annotations::hsfl_b_cbld.wakeup});
  cfg.Set(HSFL_CFG::wait_sbld_hsfl_rb, waitsForSbld);
  cfg.Set(HSFL_CFG::wakeup_hsfl_rb_sbld, wakesSbld);
  cfg.Set(HSFL_CFG::wakeup_hsfl_cbld, wakesCbld);

  // Also tell how many signals for edges the shuffler gets from SBLD.
  const int64_t numAwaitedSignals = CountEdgeSignals(op);
  cfg.Set(HSFL_CFG::hist_rb_cnt_dist, EncodeCount(numAwaitedSignals));
}

// The shuffler can keep the middle part of a tensor in memory, for a later operation. Lets it wait
// until the loader SBLD has read older parts there, and wake SBLD when the new part can be read.
void SetSignalsForMiddleParts(CommandBuilder<HSFL_CFG>& cfg, Operation* op) {
  const bool waitsForSbld = HasAnySignal(op, {annotations::sbld_hsfl_mid.wait});
  const bool wakesSbld = HasAnySignal(op, {annotations::hsfl_m_sbld.wakeup});
  cfg.Set(HSFL_CFG::wait_sbld_hsfl_mid, waitsForSbld);
  cfg.Set(HSFL_CFG::wakeup_hsfl_m_sbld, wakesSbld);

  const int64_t numAwaitedSignals = GetIntAttr(op, annotations::sbld_hsfl_mid.count);
  cfg.Set(HSFL_CFG::hist_m_cnt_dist, EncodeCount(numAwaitedSignals));
}

}  // namespace

// Encodes a configuration of the shuffler. This engine keeps parts of each tile in memory: the
// right or the bottom edge for later tiles, or a middle part for a later operation. Each operation
// that uses the configuration keeps one part.
LogicalResult HsflCfgOp::encode(CmdStreamAssembler& assembler) {
  EngineCmdGroup group = assembler.NewGroup(Engine::HSFL);
  auto& cfg = group.Add<HSFL_CFG>();
  SetReadBanks(cfg, *this);
  // The shuffler waits until older parts in the same memory have been read. When it has written the
  // new parts, it wakes the loaders that read them.
  SetSignalsForEdges(cfg, *this);
  SetSignalsForMiddleParts(cfg, *this);

  LogicalResult result = success();
  for (Operation* part : detail::GetCfgConsumers(*this)) {
    if (failed(AddPart(group, cfg, part))) result = failure();
  }
  group.Emit();
  return result;
}

}  // namespace mlir::zuna::V3_0
