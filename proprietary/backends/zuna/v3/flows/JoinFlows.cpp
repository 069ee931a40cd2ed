#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/flows/Decisions.h"

namespace mlir::zuna::V3_0 {

using quiren::zuna::V3_0::RBHistoryType;
using quiren::zuna::V3_0::TileCfg;
using quiren::zuna::V3_0::TileSeries;

namespace {

using Walk = quiren::zuna::TileWalkMode;

// Copies the notes of an operation to `to`, which takes its place. Notes that `to` has stay.
void CopyNotes(Operation* from, Operation* to) {
  for (const NamedAttribute& note : from->getAttrs()) {
    if (!to->hasAttr(note.getName())) to->setAttr(note.getName(), note.getValue());
  }
}

// Removes the operation if it has no users, and then the operations that only it has used.
void EraseUnused(Operation* op) {
  if (!op || !op->use_empty()) return;
  SmallVector<Value, 4> operands(op->getOperands());
  op->erase();
  for (size_t i = 0; i < operands.size(); ++i) {
    // An operand can occur twice. Its operation may be gone the second time.
    const auto before = ArrayRef<Value>(operands).take_front(i);
    if (!llvm::is_contained(before, operands[i])) EraseUnused(operands[i].getDefiningOp());
  }
}

// The windows of a convolution reach beyond the edges of a tile, into tiles before it. So the
// shuffler copies the last rows and columns of each tile to memory, and `loaders` bring them back
// for later tiles.
class History {
 public:
  History(OpBuilder& builder, CbldActOp loader, Value sharedBuffer, const TileCfg& cfg)
      : builder_(builder), loader_(loader), channels_(cfg.input.first.c) {
    const uint32_t keptColumns = cfg.counts.w > 1 ? cfg.history.w : 0;
    const uint32_t keptRows = cfg.counts.h > 1 ? cfg.history.h : 0;
    if (keptColumns == 0 && keptRows == 0) return;
    shuffler_ = builder.create<HsflCfgOp>(loader.getLoc(), sharedBuffer);
    CopyNotes(loader, shuffler_);
    shuffler_->removeAttr(loader.getPaddingValueAttrName());

    // The next tile lies either on the right of a tile or below it. It needs the edge on that side
    // at once, so there must be room for the edges of two tiles. The other edge is needed after a
    // whole row or column of tiles, so there must be room for the edges of all of them.
    const bool goesRight = cfg.mode == Walk::XYBC || cfg.mode == Walk::BCXY;
    const auto getLengthOfAll = [](uint32_t first, uint32_t next, uint32_t count, uint32_t kept) {
      return first + kept + std::max(first, next) + (count - 1) * next;
    };
    const TileSeries& in = cfg.input;
    const uint32_t height = std::max(in.first.h, in.next.h) + keptRows;
    const uint32_t width = std::max(in.first.w, in.next.w) + keptColumns;
    if (keptColumns != 0) {
      const uint32_t length = goesRight
                                  ? 2 * keptColumns
                                  : getLengthOfAll(in.first.h, in.next.h, cfg.counts.h, keptRows);
      auto kept = goesRight ? KeepEdges<HsflROp>(height, length, keptColumns, length)
                            : KeepEdges<HsflROp>(length, keptColumns, keptColumns, length);
      loaders.push_back(
          builder.create<CbldLhOp>(loader.getLoc(), loader.getCfg(), kept, keptColumns));
    }
    if (keptRows != 0) {
      const uint32_t length = goesRight
                                  ? getLengthOfAll(in.first.w, in.next.w, cfg.counts.w, keptColumns)
                                  : 2 * keptRows;
      auto kept = goesRight ? KeepEdges<HsflBOp>(keptRows, length, keptRows, length)
                            : KeepEdges<HsflBOp>(length, width, keptRows, length);
      loaders.push_back(builder.create<CbldThOp>(loader.getLoc(), loader.getCfg(), kept, keptRows));
    }
  }

  SmallVector<Value, 2> loaders;

 private:
  // Creates the operation of the shuffler that keeps edges of `edgeSize` rows or columns in a
  // buffer of `height` rows and `width` columns. The buffer is used as a ring of `length` rows or
  // columns. Returns the buffer.
  template <typename Shuffler>
  Value KeepEdges(uint32_t height, uint32_t width, uint32_t edgeSize, uint32_t length) {
    const quiren::qir::Shape& tensor = qir::GetValueShape(loader_.getInput());
    const quiren::qir::Shape shape(
        tensor.type, quiren::qir::Dimensions{1, height, width, channels_}, tensor.quant);
    return builder_.create<Shuffler>(loader_.getLoc(),
                                     qir::ShapeType::get(loader_.getContext(), shape), shuffler_,
                                     edgeSize, length);
  }

  OpBuilder& builder_;
  CbldActOp loader_;
  const uint32_t channels_;  // in the share buffer, which can hold one part of a concatenation
  HsflCfgOp shuffler_;
};

// Lets a convolution read its input from the share buffer instead of from memory. If the input is
// the concatenation of two tensors, only one of them is there, and the other one is still loaded.
void ReplaceConvolutionInput(CbldActOp loader, Value sharedBuffer, const TileCfg& cfg) {
  OpBuilder builder(loader);
  const Location location = loader.getLoc();
  const History history(builder, loader, sharedBuffer, cfg);
  auto fused = builder.create<CbldFuseOp>(location, loader.getCfg(), sharedBuffer, history.loaders,
                                          loader.getPaddingValue());
  CopyNotes(loader, fused);
  Value replacement = fused;
  if (auto concat = loader.getInput().getDefiningOp<FusedConcatOp>()) {
    const auto isInShareBuffer = [&](Value part) {
      Operation* const store = part.getDefiningOp();
      return isa_and_nonnull<HSESyncInterface>(store) && store->getOperand(0) == sharedBuffer;
    };
    const bool isFirst = isInShareBuffer(concat.getFirst());
    auto other = builder.create<CbldActOp>(location, loader.getCfg(),
                                           isFirst ? concat.getSecond() : concat.getFirst());
    if (Attribute reload = loader->getAttr(notes::Reload)) other->setAttr(notes::Reload, reload);
    SetMark(fused, notes::FuseConcatEn);
    replacement =
        builder.create<FusedCbActOp>(location, isFirst ? fused.getResult() : other.getResult(),
                                     isFirst ? other.getResult() : fused.getResult());
  }
  loader.getResult().replaceAllUsesWith(replacement);
}

// Lets the shuffler keep a tensor that an earlier flow has made, and the element-wise engine read
// it as its second operand. `link` is where the flow has written the tensor.
void ReplaceSecondOperand(SbldAct2Op loader, Operation* store, const EngLinkCtx& link) {
  const quiren::zuna::V3_0::KeptTensor& kept = *link.kept;
  const TileSeries &made = link.cfg->output, &read = kept.reader->input;

  // Tiles can be larger where they are made than where they are read. The shuffler is told which
  // part of the first tile to keep, and which part of all following tiles.
  const auto getPartOfNextTiles = [&](uint32_t quiren::zuna::TileSize::*axis, uint32_t offset) {
    if (kept.reader->counts.*axis == 1) return std::pair(offset, offset + read.first.*axis);
    const uint32_t begin = offset + read.secondStart.*axis - made.secondStart.*axis;
    return std::pair(begin, begin + read.next.*axis);
  };
  const auto [left, right] = getPartOfNextTiles(&quiren::zuna::TileSize::w, kept.left);
  const auto [top, bottom] = getPartOfNextTiles(&quiren::zuna::TileSize::h, kept.top);

  // There must be room for two tiles: while one is read, the next one is written.
  quiren::qir::Shape room = qir::GetValueShape(store->getResult(0));
  if (kept.reader->counts.h * kept.reader->counts.w > 1) {
    room[quiren::qir::Dimensions::H] =
        std::max(room[quiren::qir::Dimensions::H], 2 * link.sb.tile.h);
  }

  OpBuilder builder(store);
  auto cfg = builder.create<HsflCfgOp>(store->getLoc(), store->getOperand(0));
  CopyNotes(store, cfg);
  auto tensor = builder.create<HsflMOp>(
      store->getLoc(), qir::ShapeType::get(store->getContext(), room), cfg, kept.left, kept.top,
      kept.left + read.first.w, kept.top + read.first.h, left, top, right, bottom);
  builder.setInsertionPoint(loader);
  auto replacement =
      builder.create<SbldMhOp>(loader.getLoc(), loader.getCfg(), tensor, ValueRange());
  CopyNotes(loader, replacement);
  replacement->removeAttr(notes::Reload);
  loader.getResult().replaceAllUsesWith(replacement);
}

// Replaces a table with one value for each channel by the result of a pool in the share buffer. The
// result has a single pixel, which the element-wise engine uses for the whole image.
void ReplaceTable(CfldBnOp values, Value sharedBuffer) {
  OpBuilder builder(values);
  auto tensor = builder.create<SbToEweAct2Op>(values.getLoc(), sharedBuffer);
  CopyNotes(values, tensor);
  for (Operation* op : {GetFirstUser(values), sharedBuffer.getDefiningOp()}) {
    SetMark(op, notes::enableXYBroadcast);
  }
  values.getResult().replaceAllUsesWith(tensor);
}

// Where two flows share a pass of the element-wise engine, the later flow may load a second
// operand. Lets the loader of the pass's first operand and this one use the same configuration,
// since one command loads both.
void JoinLoaders(SbToEweAct1Op start, EweToSbOp earlier) {
  Operation* const user = GetFirstUser(start);
  auto operation = dyn_cast<EweElwOp>(user);
  auto second = operation && operation.getAct2()
                    ? operation.getAct2().getDefiningOp<SbToEweAct2Op>()
                    : SbToEweAct2Op();
  auto secondLoader = second ? second.getInput().getDefiningOp<SbldAct2Op>() : SbldAct2Op();
  auto firstLoader = FindSbToEweAct1(earlier).getInput().getDefiningOp<SbldAct1Op>();
  if (!secondLoader || !firstLoader) return;
  Operation* const cfg = secondLoader.getCfg().getDefiningOp();
  CopyNotes(cfg, firstLoader.getCfg().getDefiningOp());
  cfg->getResult(0).replaceAllUsesWith(firstLoader.getCfg());
}

// Removes the operations that tell resizes which input pixels they read, where WriteResize has
// written the scale to the resize itself.
void RemovePositions(Block* block) {
  for (auto resize : block->getOps<ResizeOp>()) {
    if (!resize->hasAttr(notes::scaleFactorX)) continue;
    Operation* const positions = resize.getBilinear().getDefiningOp();
    resize.getBilinearMutable().clear();
    EraseUnused(positions);
  }
}

// Gives the lookup tables of activations places on the chip. The element-wise engine has room for
// two tables, so more than two must be loaded again and again. With an odd number of tables, the
// second place of a table is the other one.
void SelectLookupTables(Block* block) {
  constexpr size_t kNumPlaces = 2;
  const auto tables = llvm::to_vector<4>(block->getOps<CfldActLutOp>());
  const bool swapsPlaces = tables.size() % kNumPlaces != 0;
  for (size_t i = 0; i < tables.size(); ++i) {
    const bool place = i % kNumPlaces;
    SetNotes(tables[i], {{notes::LutSel0, place}, {notes::LutSel1, swapsPlaces ? !place : place}});
  }
  if (tables.size() > kNumPlaces) SetMark(block->getTerminator(), notes::UseLutReload);
}

// Moves the operations of all blocks into the first one.
void JoinBlocks(ArrayRef<Block*> blocks) {
  Block* const first = blocks.front();
  Operation* const flow = first->getTerminator();
  Operation* const last = blocks.back()->getTerminator();

  // The branch of the graph, by which a core is chosen, is that of the first flow that has one.
  for (Block* block : blocks) {
    Attribute branch = block->getTerminator()->getAttr(notes::BranchId);
    if (!branch) continue;
    flow->setAttr(notes::BranchId, branch);
    break;
  }
  flow->setLoc(last->getLoc());
  constexpr unsigned kNextFlow = 1;  // successor 0 is the flow's own block
  flow->setSuccessor(last->getSuccessor(kNextFlow), kNextFlow);

  for (Block* block : blocks.drop_front()) {
    first->getOperations().splice(flow->getIterator(), block->getOperations(), block->begin(),
                                  std::prev(block->end()));
  }
  // A terminator refers to the next block, so all of them go before the first block does.
  for (Block* block : blocks.drop_front()) block->getTerminator()->erase();
  for (Block* block : blocks.drop_front()) block->erase();
}

}  // namespace

void JoinFlows(const TileContext& context, const Delegation& delegation) {
  // The tiles of each loader's flow, which can't be found any more when all have the same block.
  const auto findStep = [&](Operation* op) {
    return llvm::find(delegation.flows, op->getBlock()) - delegation.flows.begin();
  };
  SmallVector<const TileCfg*, 4> cfgs;
  for (const auto& [loader, value] : delegation.replacedLoaders) {
    cfgs.push_back(&context.cfgs[findStep(loader)]);
  }

  JoinBlocks(delegation.flows);
  for (const auto& [start, earlier] : delegation.continuedPasses) {
    JoinLoaders(cast<SbToEweAct1Op>(start), cast<EweToSbOp>(earlier));
  }

  // Read the share buffer instead of memory.
  for (const auto& [entry, cfg] : llvm::zip(delegation.replacedLoaders, cfgs)) {
    auto [loader, value] = entry;
    if (auto input = dyn_cast<CbldActOp>(loader)) {
      ReplaceConvolutionInput(input, value, *cfg);
    } else if (auto values = dyn_cast<CfldBnOp>(loader)) {
      ReplaceTable(values, value);
    } else {
      loader->getResult(0).replaceAllUsesWith(value);
    }
  }
  for (const auto& [loader, store] : delegation.keptTensors) {
    ReplaceSecondOperand(loader, store,
                         *delegation.links.lookup(store->getOperand(0).getDefiningOp()));
  }

  // Remove the operations that nothing uses any more.
  for (const auto& [start, earlier] : delegation.continuedPasses) {
    start->getResult(0).replaceAllUsesWith(earlier->getOperand(0));
    EraseUnused(start);
  }
  for (const auto& [loader, value] : delegation.replacedLoaders) EraseUnused(loader);
  for (const auto& [loader, store] : delegation.keptTensors) EraseUnused(loader);

  RemovePositions(delegation.flows.front());
  SelectLookupTables(delegation.flows.front());
}

}  // namespace mlir::zuna::V3_0
