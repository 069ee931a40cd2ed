#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/flows/Decisions.h"

namespace mlir::zuna::V3_0 {

using quiren::zuna::V3_0::RBHistoryType;
using quiren::zuna::V3_0::TileCfg;
using quiren::zuna::V3_0::TileSeries;

namespace {

using Walk = quiren::zuna::TileWalkMode;

// Copies all attributes of `from` to `to`, except those that `to` already has.
void CopyAnnotations(Operation* from, Operation* to) {
  for (const NamedAttribute& annotation : from->getAttrs()) {
    if (!to->hasAttr(annotation.getName()))
      to->setAttr(annotation.getName(), annotation.getValue());
  }
}

// Removes an operation that has no users, together with the operations that only it has used.
void EraseUnused(Operation* op) {
  if (!op || !op->use_empty()) return;
  SmallVector<Value, 4> operands(op->getOperands());
  op->erase();
  for (size_t i = 0; i < operands.size(); ++i) {
    // An operand can occur twice in `operands`. Skip it the second time, since the operation that
    // computes it may have been erased the first time.
    const auto before = ArrayRef<Value>(operands).take_front(i);
    if (!llvm::is_contained(before, operands[i])) EraseUnused(operands[i].getDefiningOp());
  }
}

// Lets a convolution that reads its input from the share buffer get the edges of earlier tiles,
// into which its windows can reach. The shuffler engine copies the last rows and columns of each
// tile to memory, and the loader of the convolution brings them back for later tiles.
class History {
 public:
  // Creates operations that keep the edges of tiles in memory and load them again, if the
  // convolution needs any edges. `cfg` has the convolution's tiles. `sharedBuffer` is the
  // convolution's input on the chip, or the part of the input that lies there. `loader` is the old
  // loader, which has loaded the whole input from memory. The caller will replace `loader`.
  History(OpBuilder& builder, CbldActOp loader, Value sharedBuffer, const TileCfg& cfg)
      : builder_(builder),
        loader_(loader),
        cfg_(cfg),
        keptColumns_(cfg.counts.w > 1 ? cfg.history.w : 0),
        keptRows_(cfg.counts.h > 1 ? cfg.history.h : 0) {
    if (keptColumns_ == 0 && keptRows_ == 0) return;
    shuffler_ = builder.create<HsflCfgOp>(loader.getLoc(), sharedBuffer);
    CopyAnnotations(loader, shuffler_);
    shuffler_->removeAttr(loader.getPaddingValueAttrName());
    if (keptColumns_ != 0) {
      KeepEdges<HsflROp, CbldLhOp>(GetBufferOfRightEdges(), keptColumns_);
    }
    if (keptRows_ != 0) KeepEdges<HsflBOp, CbldThOp>(GetBufferOfBottomEdges(), keptRows_);
  }

  SmallVector<Value, 2> loaders;  // the results of the operations that load the edges

 private:
  // The size of a buffer in memory, which the shuffler uses as a ring along one axis. `length` is
  // the size along this axis, so it equals either `rows` or `columns`.
  struct EdgeBuffer {
    uint32_t rows, columns, length;
  };

  // Returns whether tiles are computed row by row. If so, the right edge of a tile is needed for
  // the next tile, and the bottom edge is needed later, for the next row of tiles.
  bool GoesRight() const { return cfg_.mode == Walk::XYBC || cfg_.mode == Walk::BCXY; }

  // Returns how many rows the buffer for the right edges of a column of tiles has. The column has
  // `count` tiles: the first one has `first` rows, and each further one has `next` rows. The buffer
  // has the rows of all these tiles, those of one more tile, and `kept` rows. For example, 3 tiles
  // of 8 rows and a `kept` of 2 yield 3 * 8 + 8 + 2 = 34 rows. For the bottom edges of a row of
  // tiles, all these numbers count columns.
  static uint32_t GetLengthOfAll(uint32_t first, uint32_t next, uint32_t count, uint32_t kept) {
    return first + kept + std::max(first, next) + (count - 1) * next;
  }

  // Returns the size of the buffer for the right edges of tiles. If tiles are computed row by row,
  // the next tile reads the right edge, and the buffer has room for two edges. If tiles are
  // computed column by column, the edges are only read in the next column of tiles. Then the buffer
  // has room for the edges of a whole column.
  EdgeBuffer GetBufferOfRightEdges() const {
    const uint32_t first = cfg_.input.first.h, next = cfg_.input.next.h;
    if (GoesRight()) {
      const uint32_t columns = 2 * keptColumns_;
      return {std::max(first, next) + keptRows_, columns, /*length=*/columns};
    }
    const uint32_t rows = GetLengthOfAll(first, next, cfg_.counts.h, keptRows_);
    return {rows, keptColumns_, /*length=*/rows};
  }

  // Returns the size of the buffer for the bottom edges of tiles. If tiles are computed row by row,
  // the edges are only read in the next row of tiles, and the buffer has room for the edges of a
  // whole row. If tiles are computed column by column, the next tile reads the bottom edge. Then
  // the buffer has room for two edges.
  EdgeBuffer GetBufferOfBottomEdges() const {
    const uint32_t first = cfg_.input.first.w, next = cfg_.input.next.w;
    if (GoesRight()) {
      const uint32_t columns = GetLengthOfAll(first, next, cfg_.counts.w, keptColumns_);
      return {keptRows_, columns, /*length=*/columns};
    }
    const uint32_t rows = 2 * keptRows_;
    return {rows, std::max(first, next) + keptColumns_, /*length=*/rows};
  }

  // Creates the operation that keeps the last `edgeSize` rows or columns of each tile in `buffer`,
  // and the one that loads them again.
  template <typename Shuffler, typename Loader>
  void KeepEdges(const EdgeBuffer& buffer, uint32_t edgeSize) {
    const quiren::qir::Shape& tensor = qir::GetValueShape(loader_.getInput());
    const uint32_t channels = cfg_.input.first.c;  // those of the part in the share buffer
    const quiren::qir::Shape shape(
        tensor.type, quiren::qir::Dimensions{1, buffer.rows, buffer.columns, channels},
        tensor.quant);
    const Value kept = builder_.create<Shuffler>(loader_.getLoc(),
                                                 qir::ShapeType::get(loader_.getContext(), shape),
                                                 shuffler_, edgeSize, buffer.length);
    loaders.push_back(builder_.create<Loader>(loader_.getLoc(), loader_.getCfg(), kept, edgeSize));
  }

  OpBuilder& builder_;
  CbldActOp loader_;
  const TileCfg& cfg_;
  const uint32_t keptColumns_, keptRows_;
  HsflCfgOp shuffler_;
};

// Returns whether `tensor`, which lies in memory, is a copy of `sharedBuffer`, a value in the share
// buffer on the chip. This is so if an operation has stored `sharedBuffer` as `tensor`.
bool IsInShareBuffer(Value tensor, Value sharedBuffer) {
  Operation* const producer = tensor.getDefiningOp();
  const bool isStore = isa_and_nonnull<HSESyncInterface>(producer);  // only stores implement it
  return isStore && producer->getOperand(0) == sharedBuffer;
}

// Creates an operation that loads `part` from memory. `wholeLoader` has loaded this part together
// with another one until now.
Value LoadPart(CbldActOp wholeLoader, Value part) {
  OpBuilder builder(wholeLoader);
  auto loader = builder.create<CbldActOp>(wholeLoader.getLoc(), wholeLoader.getCfg(), part);
  if (Attribute reload = wholeLoader->getAttr(annotations::Reload)) {
    loader->setAttr(annotations::Reload, reload);
  }
  return loader;
}

// Returns the input of a convolution that reads a concatenation of two tensors. `chipLoader` reads
// one of them from the share buffer: the first one if `isFirstOnChip` is set, or else the second.
// The other one is still loaded from memory, as `oldLoader` has loaded both until now.
Value LoadConcatenation(FusedConcatOp concat, CbldActOp oldLoader, CbldFuseOp chipLoader,
                        bool isFirstOnChip) {
  SetFlag(chipLoader, annotations::FuseConcatEn);
  const Value fromChip = chipLoader;
  const Value fromMemory =
      LoadPart(oldLoader, isFirstOnChip ? concat.getSecond() : concat.getFirst());

  const Value first = isFirstOnChip ? fromChip : fromMemory;
  const Value second = isFirstOnChip ? fromMemory : fromChip;
  return OpBuilder(oldLoader).create<FusedCbActOp>(oldLoader.getLoc(), first, second);
}

// Lets the shuffler engine copy the edges of tiles to memory, if a convolution needs them for later
// tiles. Also creates the operations that load these edges again, and returns their results.
SmallVector<Value, 2> KeepEdgesOfTiles(OpBuilder& builder, CbldActOp loader, Value sharedBuffer,
                                       const TileCfg& cfg) {
  return History(builder, loader, sharedBuffer, cfg).loaders;
}

// Creates the operation by which a convolution reads `sharedBuffer`, a tensor in the share buffer.
// `oldLoader` has loaded this tensor from memory until now.
CbldFuseOp CreateChipLoader(CbldActOp oldLoader, Value sharedBuffer, const TileCfg& cfg) {
  OpBuilder builder(oldLoader);
  // The windows of the convolution can reach into earlier tiles, so the edges of these are kept.
  const SmallVector<Value, 2> edges = KeepEdgesOfTiles(builder, oldLoader, sharedBuffer, cfg);
  auto chipLoader = builder.create<CbldFuseOp>(oldLoader.getLoc(), oldLoader.getCfg(), sharedBuffer,
                                               edges, oldLoader.getPaddingValue());
  CopyAnnotations(/*from=*/oldLoader, /*to=*/chipLoader);
  return chipLoader;
}

// Lets a convolution read its input from `sharedBuffer`, a tensor that an earlier layer has left on
// the chip. Until now, `oldLoader` has loaded the input from memory.
void ReplaceConvolutionInput(CbldActOp oldLoader, Value sharedBuffer, const TileCfg& cfg) {
  CbldFuseOp chipLoader = CreateChipLoader(oldLoader, sharedBuffer, cfg);
  Value input = chipLoader;

  // If the input is the concatenation of two tensors, only one of them is on the chip. Load the
  // other one from memory.
  if (auto concat = oldLoader.getInput().getDefiningOp<FusedConcatOp>()) {
    const bool isFirstOnChip = IsInShareBuffer(concat.getFirst(), sharedBuffer);
    input = LoadConcatenation(concat, oldLoader, chipLoader, isFirstOnChip);
  }
  oldLoader.getResult().replaceAllUsesWith(input);
}

// The rows, or columns, from `begin` to the one before `end`.
struct Range {
  uint32_t begin, end;
};

// Which rows, or columns, of each written tile a later operation reads.
struct KeptRanges {
  Range inFirstTile, inOtherTiles;
};

// An earlier layer writes a tensor in the tiles `written`. A later operation, which has the tiles
// `reader`, reads this tensor without its first `offset` rows (or columns). Returns which rows (or
// columns) of each written tile the shuffler engine must keep for the later operation. With written
// tiles of 8 rows and an offset of 2, for example, these can be rows 2 to 7 of the first tile, and
// all rows of each other tile.
KeptRanges GetKeptRanges(const TileSeries& written, const TileCfg& reader,
                         uint32_t quiren::zuna::TileSize::* axis, uint32_t offset) {
  const TileSeries& read = reader.input;
  const Range first = {offset, offset + read.first.*axis};
  const bool hasOneTile = reader.counts.*axis == 1;
  if (hasOneTile) return {first, first};
  const uint32_t secondRead = offset + read.secondStart.*axis;  // where it begins in the tensor
  const uint32_t begin = secondRead - written.secondStart.*axis;
  return {first, {begin, begin + read.next.*axis}};
}

// Returns the shape of the buffer in which the shuffler engine keeps a tensor for `reader`. If
// there are several tiles, it has room for at least two: while one is read, the next one is
// written.
quiren::qir::Shape GetShapeOfKeptTensor(Value tensor, const TileCfg& reader, uint32_t tileRows) {
  quiren::qir::Shape shape = qir::GetValueShape(tensor);
  const bool hasSeveralTiles = reader.counts.h * reader.counts.w > 1;
  if (hasSeveralTiles) {
    shape[quiren::qir::Dimensions::H] = std::max(shape[quiren::qir::Dimensions::H], 2 * tileRows);
  }
  return shape;
}

// Lets the shuffler engine read the tiles that `store` reads from the share buffer. Returns the
// operation that configures the engine for that, which stands before `store`.
HsflCfgOp ConfigureShuffler(Operation* store) {
  const Value tiles = store->getOperand(0);
  auto configuration = OpBuilder(store).create<HsflCfgOp>(store->getLoc(), tiles);
  CopyAnnotations(/*from=*/store, /*to=*/configuration);  // such as where the tiles lie
  return configuration;
}

// Which part of each tile a later operation reads.
struct KeptPart {
  KeptRanges columns, rows;
};

// Returns which part of each tile the shuffler engine must keep for a later layer. `tensor`
// describes the tiles. The later layer can leave out the first columns and rows of the tensor.
KeptPart GetKeptPart(const EngLinkCtx& tensor) {
  using quiren::zuna::TileSize;
  const TileSeries& writtenTiles = tensor.cfg->output;
  const TileCfg& readTiles = *tensor.kept->reader;
  return {
      .columns = GetKeptRanges(writtenTiles, readTiles, &TileSize::w, /*offset=*/tensor.kept->left),
      .rows = GetKeptRanges(writtenTiles, readTiles, &TileSize::h, /*offset=*/tensor.kept->top)};
}

// Lets the shuffler engine copy a part of each tile to a new buffer in memory, which has the shape
// `bufferShape`. `part` has separate ranges for the first tile, since its size can differ from that
// of the others. Returns the tensor in this buffer.
Value CopyPartOfTiles(HsflCfgOp shuffler, const quiren::qir::Shape& bufferShape,
                      const KeptPart& part) {
  OpBuilder builder(shuffler);
  builder.setInsertionPointAfter(shuffler);
  const Range &firstColumns = part.columns.inFirstTile, &otherColumns = part.columns.inOtherTiles;
  const Range &firstRows = part.rows.inFirstTile, &otherRows = part.rows.inOtherTiles;
  return builder.create<HsflMOp>(
      shuffler.getLoc(), qir::ShapeType::get(shuffler.getContext(), bufferShape), shuffler,
      /*firstTileStartW=*/firstColumns.begin, /*firstTileStartH=*/firstRows.begin,
      /*firstTileEndW=*/firstColumns.end, /*firstTileEndH=*/firstRows.end,
      /*startW=*/otherColumns.begin, /*startH=*/otherRows.begin,
      /*endW=*/otherColumns.end, /*endH=*/otherRows.end);
}

// Lets the shuffler engine copy a tensor to memory for a later layer of the same flow, and returns
// the copy. The later layer can't read what `store` writes to memory, because a loader can't wait
// for a store of its own flow. `tiles` describes the tensor on the chip.
Value KeepTensor(Operation* store, const EngLinkCtx& tiles) {
  const TileCfg& tilesOfReader = *tiles.kept->reader;
  const quiren::qir::Shape bufferShape =
      GetShapeOfKeptTensor(store->getResult(0), tilesOfReader, /*tileRows=*/tiles.sb.tile.h);
  // Copy only the part of each tile that the later layer reads.
  const KeptPart part = GetKeptPart(tiles);
  return CopyPartOfTiles(ConfigureShuffler(store), bufferShape, part);
}

// Lets an element-wise operation read its second operand, which an earlier flow computes, from what
// the shuffler engine has kept. `store` would write it to memory, and `loader` would read it there.
void ReplaceSecondOperand(SbldAct2Op loader, Operation* store, const EngLinkCtx& connection) {
  const Value keptTensor = KeepTensor(store, connection);
  OpBuilder builder(loader);
  auto replacement =
      builder.create<SbldMhOp>(loader.getLoc(), loader.getCfg(), keptTensor, ValueRange());
  CopyAnnotations(loader, replacement);
  replacement->removeAttr(annotations::Reload);  // the bytes that only `loader` would have read
  loader.getResult().replaceAllUsesWith(replacement);
}

// Lets the element-wise engine read a value for each channel from the share buffer, not from a
// table. A global pool has computed these values. Its result has a single pixel, which serves the
// whole image.
void ReplaceTable(CfldBnOp values, Value sharedBuffer) {
  OpBuilder builder(values);
  auto tensor = builder.create<SbToEweAct2Op>(values.getLoc(), sharedBuffer);
  CopyAnnotations(values, tensor);
  for (Operation* op : {GetFirstUser(values), sharedBuffer.getDefiningOp()}) {
    SetFlag(op, annotations::enableXYBroadcast);
  }
  values.getResult().replaceAllUsesWith(tensor);
}

// Returns the operation that loads the second operand of `user` into the share buffer, or null if
// there is none. Only an arithmetic operation has a second operand, which it may also read from a
// table.
SbldAct2Op FindSecondLoader(Operation* user) {
  auto operation = dyn_cast<EweElwOp>(user);
  if (!operation || !operation.getAct2()) return {};
  auto second = operation.getAct2().getDefiningOp<SbToEweAct2Op>();
  return second ? second.getInput().getDefiningOp<SbldAct2Op>() : SbldAct2Op();
}

// Two layers share a pass of the element-wise engine. `earlier` ends the earlier layer's part of
// the pass, and `start` begins the later layer's part. If the earlier layer loads the first operand
// of the pass, and the later layer loads the second one, lets both loaders use one configuration.
void ShareLoaderConfiguration(SbToEweAct1Op start, EweToSbOp earlier) {
  auto firstLoader = FindSbToEweAct1(earlier).getInput().getDefiningOp<SbldAct1Op>();
  auto secondLoader = FindSecondLoader(GetFirstUser(start));
  if (!firstLoader || !secondLoader) return;  // there aren't two configurations to join

  Operation* const firstCfg = firstLoader.getCfg().getDefiningOp();
  Operation* const secondCfg = secondLoader.getCfg().getDefiningOp();
  CopyAnnotations(/*from=*/secondCfg, /*to=*/firstCfg);
  secondCfg->getResult(0).replaceAllUsesWith(firstLoader.getCfg());
}

// Removes the operations that tell resizes which pixels to read. They aren't needed if
// AnnotateResizeOnChip has annotated the resize with its scale.
void RemoveUnneededResizePositions(Block* block) {
  for (auto resize : block->getOps<ResizeOp>()) {
    if (!resize->hasAttr(annotations::scaleFactorX)) continue;
    Operation* const positions = resize.getBilinear().getDefiningOp();
    resize.getBilinearMutable().clear();
    EraseUnused(positions);
  }
}

// Chooses one of two places on the chip, 0 or 1, for each lookup table of an activation function.
// If there are more than two tables, they are loaded again for each tile.
void ChoosePlacesOfLookupTables(Block* block) {
  constexpr size_t kNumPlaces = 2;
  const auto tables = llvm::to_vector<4>(block->getOps<CfldActLutOp>());
  // The commands that load or use a table have two fields for its place, LutSel0 and LutSel1. As
  // LutSel0, the tables get the places 0 and 1 in turn. LutSel1 is the same place if the number of
  // tables is even, and the other place if it is odd.
  const bool fieldsDiffer = tables.size() % 2 != 0;
  size_t place = 0;
  for (CfldActLutOp table : tables) {
    const size_t otherPlace = 1 - place;
    SetAnnotations(table, {{annotations::LutSel0, place},
                           {annotations::LutSel1, fieldsDiffer ? otherPlace : place}});
    place = otherPlace;  // for the next table
  }
  if (tables.size() > kNumPlaces) SetFlag(block->getTerminator(), annotations::UseLutReload);
}

// Returns the number of a branch of the graph, which decides on which core a flow runs. This is the
// number of the first one of `blocks` that has one, or null if none has.
Attribute FindBranchId(ArrayRef<Block*> blocks) {
  for (Block* block : blocks) {
    if (Attribute branch = block->getTerminator()->getAttr(annotations::BranchId)) return branch;
  }
  return {};
}

// Changes the terminator of the first block so that it can end the flow that is made of all
// `blocks`. This terminator then leads to the block behind the last one of `blocks`.
void UpdateFirstTerminator(ArrayRef<Block*> blocks) {
  Operation* const first = blocks.front()->getTerminator();
  Operation* const last = blocks.back()->getTerminator();
  if (Attribute branch = FindBranchId(blocks)) first->setAttr(annotations::BranchId, branch);
  first->setLoc(last->getLoc());
  constexpr unsigned kNextBlock = 1;  // successor 0 is the flow's own block
  first->setSuccessor(last->getSuccessor(kNextBlock), kNextBlock);
}

// Makes a single flow of several by moving their operations into the first block.
void JoinBlocks(ArrayRef<Block*> blocks) {
  // Only the first block's terminator stays. It must lead to the block behind the last one.
  UpdateFirstTerminator(blocks);
  Block* const first = blocks.front();
  const Block::iterator end = first->getTerminator()->getIterator();
  for (Block* block : blocks.drop_front()) {
    const Block::iterator terminator = std::prev(block->end());
    first->getOperations().splice(end, block->getOperations(), block->begin(), terminator);
  }

  // A terminator refers to the next block. So erase all terminators before erasing any block.
  for (Block* block : blocks.drop_front()) block->getTerminator()->erase();
  for (Block* block : blocks.drop_front()) block->erase();
}

// A loader that isn't needed, because its tensor lies in the share buffer.
struct ReplacedLoader {
  Operation* loader;
  Value sharedBuffer;  // where the tensor lies
  const TileCfg* cfg;  // the tiles of the loader's flow
};

SmallVector<ReplacedLoader, 4> FindReplacedLoaders(const TileContext& context,
                                                   const FlowPlan& plan) {
  SmallVector<ReplacedLoader, 4> replaced;
  for (const auto& [loader, sharedBuffer] : plan.replacedLoaders) {
    const auto step = llvm::find(plan.flows, loader->getBlock()) - plan.flows.begin();
    replaced.push_back({loader, sharedBuffer, &context.cfgs[step]});
  }
  return replaced;
}

// Lets the users of a loader read the share buffer instead of memory.
void ReplaceByShareBuffer(const ReplacedLoader& replaced) {
  if (auto input = dyn_cast<CbldActOp>(replaced.loader)) {
    ReplaceConvolutionInput(input, replaced.sharedBuffer, *replaced.cfg);
  } else if (auto values = dyn_cast<CfldBnOp>(replaced.loader)) {
    ReplaceTable(values, replaced.sharedBuffer);
  } else {
    replaced.loader->getResult(0).replaceAllUsesWith(replaced.sharedBuffer);
  }
}

// Lets element-wise operations read their second operands from what the shuffler engine keeps, not
// from what the store engine writes.
void ReplaceByKeptTensors(const FlowPlan& plan) {
  for (const auto& [loader, store] : plan.keptTensors) {
    Operation* const writer = store->getOperand(0).getDefiningOp();
    ReplaceSecondOperand(loader, store, *plan.connections.lookup(writer));
  }
}

// Removes the operations that the joined flow doesn't need, such as loaders that were replaced.
void RemoveReplacedOperations(const FlowPlan& plan) {
  // The operation `earlier` writes the result of a flow to the share buffer, and the operation
  // `start` reads this result for a later flow. The element-wise engine computes both flows in one
  // pass, so neither operation is needed. Let the later flow use the operand of `earlier` directly.
  for (const auto& [start, earlier] : plan.continuedPasses) {
    start->getResult(0).replaceAllUsesWith(earlier->getOperand(0));
    EraseUnused(start);
  }
  for (const auto& [loader, sharedBuffer] : plan.replacedLoaders) EraseUnused(loader);
  for (const auto& [loader, store] : plan.keptTensors) EraseUnused(loader);
}

// Replaces loaders after several flows have been joined to one. The tensors of `loaders` are
// already in the share buffer, so the engines read them there. The shuffler engine keeps the
// tensors of `plan.keptTensors` in memory, and new loaders read them there.
void ReplaceLoaders(ArrayRef<ReplacedLoader> loaders, const FlowPlan& plan) {
  // ShareLoaderConfiguration finds a loader through the operation that uses it. So call it before
  // any loader is replaced.
  for (const auto& [start, earlier] : plan.continuedPasses) {
    ShareLoaderConfiguration(cast<SbToEweAct1Op>(start), cast<EweToSbOp>(earlier));
  }
  for (const ReplacedLoader& replaced : loaders) ReplaceByShareBuffer(replaced);
  ReplaceByKeptTensors(plan);
  RemoveReplacedOperations(plan);
}

}  // namespace

// Makes one flow of several flows that are computed together, tile by tile. Then a later flow
// needn't load the result of an earlier one. It finds this result in the share buffer, or the
// shuffler engine has kept it.
void JoinFlows(const TileContext& context, const FlowPlan& plan) {
  // Find the loaders that aren't needed. Do this before joining the blocks, because only the block
  // of a loader tells to which flow it belongs.
  const SmallVector<ReplacedLoader, 4> loaders = FindReplacedLoaders(context, plan);
  JoinBlocks(plan.flows);
  ReplaceLoaders(loaders, plan);

  Block* const joinedFlow = plan.flows.front();
  RemoveUnneededResizePositions(joinedFlow);
  ChoosePlacesOfLookupTables(joinedFlow);
}

}  // namespace mlir::zuna::V3_0
