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

// Adds the command that keeps the part of each tile that a later operation reads. The `start`
// fields hold the first column and row of this part, and the `end` fields the column and row behind
// it. For the first tile, the `first_tile` fields count instead.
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

// The shuffler copies `part`, such as the right edge of a tile, to memory. Sets how many elements
// each pixel takes there. The number is the same for all parts that `cfg` configures, and they
// share this field.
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

// SBLD gives the shuffler a signal when it has read the edge of a tile. Returns the number of these
// signals in a flow, from the annotations of `op`. Right edges have signals if the next tile lies
// to the right, and bottom edges if the next tile lies below.
int64_t CountEdgeSignals(Operation* op) {
  const int64_t rightCount = GetIntAttr(op, annotations::sbld_hsfl_r.count);
  const int64_t bottomCount = GetIntAttr(op, annotations::sbld_hsfl_b.count);
  return rightCount != 0 ? rightCount : bottomCount;
}

// Returns the code for `count` signals in the command, e.g. 5 for 3 signals.
int64_t EncodeCount(int64_t count) { return count ? 2 * count - 1 : 0; }

// The shuffler (HSFL) copies the right or the bottom edge of each tile to memory, where the loaders
// SBLD and CBLD read it for a later tile. Sets the signals between these engines. In their names,
// `r` stands for right edges, `b` for bottom edges, and `rb` for both.
void SetSignalsForEdges(CommandBuilder<HSFL_CFG>& cfg, Operation* op) {
  // Set whether the shuffler waits for SBLD before it overwrites the old edge of a tile. SBLD gives
  // a signal when it has read this edge.
  const bool waitsForSbld =
      HasAnySignal(op, {annotations::sbld_hsfl_r.wait, annotations::sbld_hsfl_b.wait});
  const int64_t numAwaitedSignals = CountEdgeSignals(op);
  cfg.Set(HSFL_CFG::wait_sbld_hsfl_rb, waitsForSbld);
  cfg.Set(HSFL_CFG::hist_rb_cnt_dist, EncodeCount(numAwaitedSignals));

  // Set whether the shuffler gives SBLD and CBLD a signal when it has written the new edge of a
  // tile. These loaders can then read the edge.
  const bool wakesSbld =
      HasAnySignal(op, {annotations::hsfl_r_sbld.wakeup, annotations::hsfl_b_sbld.wakeup});
  const bool wakesCbld =
      HasAnySignal(op, {annotations::hsfl_r_cbld.wakeup, annotations::hsfl_b_cbld.wakeup});
  cfg.Set(HSFL_CFG::wakeup_hsfl_rb_sbld, wakesSbld);
  cfg.Set(HSFL_CFG::wakeup_hsfl_cbld, wakesCbld);
}

// The shuffler can copy a middle part of each tile to memory, where the loader SBLD reads it for a
// later operation. Sets whether the shuffler must wait until SBLD has read an old part before
// overwriting this part. Also sets whether SBLD gets a signal when a new part has been written.
void SetSignalsForMiddleParts(CommandBuilder<HSFL_CFG>& cfg, Operation* op) {
  const bool waitsForSbld = HasAnySignal(op, {annotations::sbld_hsfl_mid.wait});
  const bool wakesSbld = HasAnySignal(op, {annotations::hsfl_m_sbld.wakeup});
  cfg.Set(HSFL_CFG::wait_sbld_hsfl_mid, waitsForSbld);
  cfg.Set(HSFL_CFG::wakeup_hsfl_m_sbld, wakesSbld);

  const int64_t numAwaitedSignals = GetIntAttr(op, annotations::sbld_hsfl_mid.count);
  cfg.Set(HSFL_CFG::hist_m_cnt_dist, EncodeCount(numAwaitedSignals));
}

// The shuffler copies parts of tiles to memory, where the loaders SBLD and CBLD read them. Sets the
// signals between these engines. A signal from the shuffler tells a loader that a part has been
// written. A signal from SBLD tells the shuffler that a part has been read and can be overwritten.
// CBLD gives the shuffler no signals.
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
