#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/flows/Decisions.h"

namespace mlir::zuna::V3_0 {

using quiren::zuna::V3_0::RBHistoryType;
using quiren::zuna::V3_0::TileCfg;
using quiren::zuna::V3_0::TileSeries;

namespace {

using Walk = quiren::zuna::TileWalkMode;

// Notes of an operation go to the one that takes its place.
void MoveNotes(Operation* from, Operation* to) {
  for (const NamedAttribute& note : from->getAttrs()) {
    if (!to->hasAttr(note.getName())) to->setAttr(note.getName(), note.getValue());
  }
}

// Removes an operation without users, and what only it has used.
void EraseUnused(Operation* op) {
  if (!op || !op->use_empty()) return;
  SmallVector<Value, 4> operands(op->getOperands());
  op->erase();
  // One of them can occur twice, or be gone with another.
  for (size_t i = 0; i < operands.size(); ++i) {
    const auto before = ArrayRef<Value>(operands).take_front(i);
    if (!llvm::is_contained(before, operands[i])) EraseUnused(operands[i].getDefiningOp());
  }
}

// What the shuffler keeps of each tile, so that a convolution finds the edges of the one before.
class History {
 public:
  History(OpBuilder& builder, CbldActOp loader, Value sharedBuffer, const TileCfg& cfg)
      : builder_(builder), loader_(loader), channels_(cfg.input.first.c) {
    const uint32_t columns = cfg.counts.w > 1 ? cfg.history.w : 0;
    const uint32_t rows = cfg.counts.h > 1 ? cfg.history.h : 0;
    if (columns == 0 && rows == 0) return;
    shuffler_ = builder.create<HsflCfgOp>(loader.getLoc(), sharedBuffer);
    MoveNotes(loader, shuffler_);
    shuffler_->removeAttr(loader.getPaddingValueAttrName());
    // The next tile lies on the right, or below. Edges on that side are wanted at once, those on
    // the other side when a whole row or column of tiles is done.
    const bool goesRight = cfg.mode == Walk::XYBC || cfg.mode == Walk::BCXY;
    const auto getLength = [](uint32_t first, uint32_t next, uint32_t count, uint32_t kept) {
      return first + kept + std::max(first, next) + (count - 1) * next;
    };
    const TileSeries& in = cfg.input;
    const uint32_t height = std::max(in.first.h, in.next.h) + rows;
    const uint32_t width = std::max(in.first.w, in.next.w) + columns;
    if (columns != 0) {
      const uint32_t length =
          goesRight ? 2 * columns : getLength(in.first.h, in.next.h, cfg.counts.h, rows);
      auto kept = goesRight ? Keep<HsflROp>(height, length, columns, length)
                            : Keep<HsflROp>(length, columns, columns, length);
      loaders.push_back(builder.create<CbldLhOp>(loader.getLoc(), loader.getCfg(), kept, columns));
    }
    if (rows != 0) {
      const uint32_t length =
          goesRight ? getLength(in.first.w, in.next.w, cfg.counts.w, columns) : 2 * rows;
      auto kept = goesRight ? Keep<HsflBOp>(rows, length, rows, length)
                            : Keep<HsflBOp>(length, width, rows, length);
      loaders.push_back(builder.create<CbldThOp>(loader.getLoc(), loader.getCfg(), kept, rows));
    }
  }

  SmallVector<Value, 2> loaders;

 private:
  // In a buffer of so many rows and columns.
  template <typename Shuffler>
  Value Keep(uint32_t height, uint32_t width, uint32_t size, uint32_t length) {
    const quiren::qir::Shape& tensor = qir::GetValueShape(loader_.getInput());
    const quiren::qir::Shape shape(
        tensor.type, quiren::qir::Dimensions{1, height, width, channels_}, tensor.quant);
    return builder_.create<Shuffler>(loader_.getLoc(),
                                     qir::ShapeType::get(loader_.getContext(), shape), shuffler_,
                                     size, length);
  }

  OpBuilder& builder_;
  CbldActOp loader_;
  const uint32_t channels_;  // of a concatenation, those that the share buffer holds
  HsflCfgOp shuffler_;
};

// The convolution reads the share buffer, and of a concatenation the other part from memory.
void ReplaceLoader(CbldActOp loader, Value sharedBuffer, const TileCfg& cfg) {
  OpBuilder builder(loader);
  const Location location = loader.getLoc();
  const History history(builder, loader, sharedBuffer, cfg);
  auto fused = builder.create<CbldFuseOp>(location, loader.getCfg(), sharedBuffer, history.loaders,
                                          loader.getPaddingValue());
  MoveNotes(loader, fused);
  Value replacement = fused;
  if (auto concat = loader.getInput().getDefiningOp<FusedConcatOp>()) {
    const auto isTaken = [&](Value part) {
      Operation* const store = part.getDefiningOp();
      return isa_and_nonnull<HSESyncInterface>(store) && store->getOperand(0) == sharedBuffer;
    };
    const bool isFirst = isTaken(concat.getFirst());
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

// The shuffler keeps a tensor where it is made, for a second operand.
void ReplaceSecondLoader(SbldAct2Op loader, Operation* store, const EngLinkCtx& link) {
  const quiren::zuna::V3_0::KeptTensor& kept = *link.kept;
  const TileSeries &made = link.cfg->output, &read = kept.reader->input;
  // Which part of each tile is wanted: of the first one, and of all others.
  const auto getNext = [&](uint32_t quiren::zuna::TileSize::*axis, uint32_t offset) {
    if (kept.reader->counts.*axis == 1) return std::pair(offset, offset + read.first.*axis);
    const uint32_t begin = offset + read.secondStart.*axis - made.secondStart.*axis;
    return std::pair(begin, begin + read.next.*axis);
  };
  const auto [left, right] = getNext(&quiren::zuna::TileSize::w, kept.left);
  const auto [top, bottom] = getNext(&quiren::zuna::TileSize::h, kept.top);
  // While one tile is read, the next one is written behind it.
  quiren::qir::Shape room = qir::GetValueShape(store->getResult(0));
  if (kept.reader->counts.h * kept.reader->counts.w > 1) {
    room[quiren::qir::Dimensions::H] =
        std::max(room[quiren::qir::Dimensions::H], 2 * link.sb.tile.h);
  }
  OpBuilder builder(store);
  auto cfg = builder.create<HsflCfgOp>(store->getLoc(), store->getOperand(0));
  MoveNotes(store, cfg);
  auto tensor = builder.create<HsflMOp>(
      store->getLoc(), qir::ShapeType::get(store->getContext(), room), cfg, kept.left, kept.top,
      kept.left + read.first.w, kept.top + read.first.h, left, top, right, bottom);
  builder.setInsertionPoint(loader);
  auto replacement =
      builder.create<SbldMhOp>(loader.getLoc(), loader.getCfg(), tensor, ValueRange());
  MoveNotes(loader, replacement);
  replacement->removeAttr(notes::Reload);
  loader.getResult().replaceAllUsesWith(replacement);
}

// Means that a pool has just made are one pixel for the whole picture.
void ReplaceValues(CfldBnOp values, Value sharedBuffer) {
  OpBuilder builder(values);
  auto tensor = builder.create<SbToEweAct2Op>(values.getLoc(), sharedBuffer);
  MoveNotes(values, tensor);
  for (Operation* op : {GetFirstUser(values), sharedBuffer.getDefiningOp()}) {
    SetMark(op, notes::enableXYBroadcast);
  }
  values.getResult().replaceAllUsesWith(tensor);
}

// The second operand of a pass that two flows make together comes with the first one.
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
  MoveNotes(cfg, firstLoader.getCfg().getDefiningOp());
  cfg->getResult(0).replaceAllUsesWith(firstLoader.getCfg());
}

// The command of a resize tells its places itself.
void DropPlaces(Block* block) {
  for (auto resize : block->getOps<ResizeOp>()) {
    if (!resize->hasAttr(notes::scaleFactorX)) continue;
    Operation* const places = resize.getBilinear().getDefiningOp();
    resize.getBilinearMutable().clear();
    EraseUnused(places);
  }
}

// The engine has room for two tables of functions.
void SelectLookupTables(Block* block) {
  const auto tables = llvm::to_vector<4>(block->getOps<CfldActLutOp>());
  for (size_t i = 0; i < tables.size(); ++i) {
    const bool place = i % 2, otherPlace = tables.size() % 2 == 0 ? place : !place;
    SetNotes(tables[i], {{notes::LutSel0, place}, {notes::LutSel1, otherPlace}});
  }
  if (tables.size() > 2) SetMark(block->getTerminator(), notes::UseLutReload);
}

void JoinBlocks(ArrayRef<Block*> blocks) {
  Block* const first = blocks.front();
  Operation* const flow = first->getTerminator();
  Operation* const last = blocks.back()->getTerminator();
  for (Block* block : blocks) {
    Attribute branch = block->getTerminator()->getAttr(notes::BranchId);
    if (!branch) continue;
    flow->setAttr(notes::BranchId, branch);
    break;
  }
  flow->setLoc(last->getLoc());
  flow->setSuccessor(last->getSuccessor(1), 1);
  for (Block* block : blocks.drop_front()) {
    first->getOperations().splice(flow->getIterator(), block->getOperations(), block->begin(),
                                  std::prev(block->end()));
  }
  // Each names the next one.
  for (Block* block : blocks.drop_front()) block->getTerminator()->erase();
  for (Block* block : blocks.drop_front()) block->erase();
}

}  // namespace

void JoinFlows(const TileContext& context, const Delegation& delegation) {
  const auto findStep = [&](Operation* op) {
    return llvm::find(delegation.flows, op->getBlock()) - delegation.flows.begin();
  };
  SmallVector<const TileCfg*, 4> cfgs;
  for (const auto& [loader, value] : delegation.takenOver) {
    cfgs.push_back(&context.cfgs[findStep(loader)]);
  }
  JoinBlocks(delegation.flows);
  for (const auto& [start, earlier] : delegation.continued) {
    JoinLoaders(cast<SbToEweAct1Op>(start), cast<EweToSbOp>(earlier));
  }
  for (const auto& [entry, cfg] : llvm::zip(delegation.takenOver, cfgs)) {
    auto [loader, value] = entry;
    if (auto input = dyn_cast<CbldActOp>(loader)) {
      ReplaceLoader(input, value, *cfg);
    } else if (auto values = dyn_cast<CfldBnOp>(loader)) {
      ReplaceValues(values, value);
    } else {
      loader->getResult(0).replaceAllUsesWith(value);
    }
  }
  for (const auto& [loader, store] : delegation.kept) {
    ReplaceSecondLoader(loader, store,
                        *delegation.links.lookup(store->getOperand(0).getDefiningOp()));
  }
  for (const auto& [start, earlier] : delegation.continued) {
    start->getResult(0).replaceAllUsesWith(earlier->getOperand(0));
    EraseUnused(start);
  }
  for (const auto& [loader, value] : delegation.takenOver) EraseUnused(loader);
  for (const auto& [loader, store] : delegation.kept) EraseUnused(loader);
  DropPlaces(delegation.flows.front());
  SelectLookupTables(delegation.flows.front());
}

}  // namespace mlir::zuna::V3_0
