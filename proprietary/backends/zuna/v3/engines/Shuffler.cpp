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

// Adds the command that keeps the part of each tile that a later operation reads. This part goes
// from `start` to the row or column before `end`. The first tile has fields of its own.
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

// Sets how many elements a pixel takes in the memory where the shuffler keeps its part of a tile.
// All parts of a configuration have the same number, and share this field.
void SetPixelSize(CommandBuilder<HSFL_CFG>& cfg, Operation* part) {
  const int64_t distanceOfPixels = GetHistoryPitch(part).pitchW;  // in a row
  cfg.Set(HSFL_CFG::pitch_c, distanceOfPixels);
}

// Adds the command for `op`, by which the shuffler engine (HSFL) keeps a part of each tile in
// memory: the right or the bottom edge for a later tile, or a middle part for a later operation.
// `cfg` is the first command of the group, which announces the part. Reports an error if there is
// no encoder for `op`.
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
  SetPixelSize(cfg, /*part=*/op);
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

  // Also tell how many signals SBLD gives the shuffler when it has read the edges of tiles.
  const int64_t numAwaitedSignals = CountEdgeSignals(op);
  cfg.Set(HSFL_CFG::hist_rb_cnt_dist, EncodeCount(numAwaitedSignals));
}

// The shuffler can keep a middle part of each tile in memory, for a later operation. Lets it wait
// until the loader SBLD has read older parts there, and wake SBLD when the new part can be read.
void SetSignalsForMiddleParts(CommandBuilder<HSFL_CFG>& cfg, Operation* op) {
  const bool waitsForSbld = HasAnySignal(op, {annotations::sbld_hsfl_mid.wait});
  const bool wakesSbld = HasAnySignal(op, {annotations::hsfl_m_sbld.wakeup});
  cfg.Set(HSFL_CFG::wait_sbld_hsfl_mid, waitsForSbld);
  cfg.Set(HSFL_CFG::wakeup_hsfl_m_sbld, wakesSbld);

  const int64_t numAwaitedSignals = GetIntAttr(op, annotations::sbld_hsfl_mid.count);
  cfg.Set(HSFL_CFG::hist_m_cnt_dist, EncodeCount(numAwaitedSignals));
}

// Sets the signals between the shuffler and the loaders that read its parts of tiles. Loaders wait
// until new parts have been written. The shuffler waits until SBLD has read older parts, but gets
// no signals from CBLD.
void SetSignalsToAndFromLoaders(CommandBuilder<HSFL_CFG>& cfg, Operation* op) {
  SetSignalsForEdges(cfg, op);
  SetSignalsForMiddleParts(cfg, op);
}

}  // namespace

// Encodes the commands of the shuffler engine, which copies parts of each tile to memory, where
// loaders read them again for later tiles or operations. The first command is the configuration.
// Each further one copies a part.
LogicalResult HsflCfgOp::encode(CmdStreamAssembler& assembler) {
  EngineCmdGroup group = assembler.NewGroup(Engine::HSFL);
  auto& cfg = group.Add<HSFL_CFG>();
  SetReadBanks(cfg, *this);  // where the tiles lie on the chip
  SetSignalsToAndFromLoaders(cfg, *this);

  LogicalResult result = success();
  for (Operation* part : detail::GetCfgConsumers(*this)) {
    if (failed(AddPart(group, cfg, part))) result = failure();
  }
  group.Emit();
  return result;
}

}  // namespace mlir::zuna::V3_0
