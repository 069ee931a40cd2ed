#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/flows/Decisions.h"

namespace mlir::zuna::V3_0 {

using quiren::zuna::V3_0::RBHistoryType;
using quiren::zuna::V3_0::TileCfg;
using quiren::zuna::V3_0::TileSeries;

namespace {

using Walk = quiren::zuna::TileWalkMode;

// Copies the annotations of an operation to `to`, which takes its place. Doesn't change those that
// `to` already has.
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
    // An operand can occur twice. Its operation may be gone the second time.
    const auto before = ArrayRef<Value>(operands).take_front(i);
    if (!llvm::is_contained(before, operands[i])) EraseUnused(operands[i].getDefiningOp());
  }
}

// The windows of a convolution can reach beyond the edges of a tile, into earlier tiles. If the
// tiles lie in the share buffer, the shuffler engine copies the last rows and columns of each tile
// to memory, and the convolution loads them again for later tiles. This class creates the
// operations for that.
class History {
 public:
  // Creates the operations if tiles need rows or columns of earlier ones. `loader` has loaded the
  // convolution's input until now, `sharedBuffer` is this input in the share buffer, and `cfg` has
  // the convolution's tiles.
  History(OpBuilder& builder, CbldActOp loader, Value sharedBuffer, const TileCfg& cfg)
      : builder_(builder), loader_(loader), channels_(cfg.input.first.c) {
    const uint32_t keptColumns = cfg.counts.w > 1 ? cfg.history.w : 0;
    const uint32_t keptRows = cfg.counts.h > 1 ? cfg.history.h : 0;
    if (keptColumns == 0 && keptRows == 0) return;
    shuffler_ = builder.create<HsflCfgOp>(loader.getLoc(), sharedBuffer);
    CopyAnnotations(loader, shuffler_);
    shuffler_->removeAttr(loader.getPaddingValueAttrName());

    // If the next tile lies to the right, it needs the right edge of this tile at once, so the
    // buffer for right edges has room for two. The bottom edges are needed only when the whole row
    // of tiles has been computed, so their buffer has room for all of them. If the next tile lies
    // below, it is the other way round.
    const bool goesRight = cfg.mode == Walk::XYBC || cfg.mode == Walk::BCXY;
    const auto getLengthOfAll = [](uint32_t first, uint32_t next, uint32_t count, uint32_t kept) {
      return first + kept + std::max(first, next) + (count - 1) * next;
    };
    const TileSeries& in = cfg.input;
    const uint32_t height = std::max(in.first.h, in.next.h) + keptRows;
    const uint32_t width = std::max(in.first.w, in.next.w) + keptColumns;

    // Keep the right edge of each tile.
    if (keptColumns != 0) {
      Value kept;
      if (goesRight) {
        const uint32_t columns = 2 * keptColumns;
        kept = KeepEdges<HsflROp>(height, columns, keptColumns, /*length=*/columns);
      } else {
        const uint32_t rows = getLengthOfAll(in.first.h, in.next.h, cfg.counts.h, keptRows);
        kept = KeepEdges<HsflROp>(rows, keptColumns, keptColumns, /*length=*/rows);
      }
      loaders.push_back(
          builder.create<CbldLhOp>(loader.getLoc(), loader.getCfg(), kept, keptColumns));
    }

    // Keep the bottom edge of each tile.
    if (keptRows != 0) {
      Value kept;
      if (goesRight) {
        const uint32_t columns = getLengthOfAll(in.first.w, in.next.w, cfg.counts.w, keptColumns);
        kept = KeepEdges<HsflBOp>(keptRows, columns, keptRows, /*length=*/columns);
      } else {
        const uint32_t rows = 2 * keptRows;
        kept = KeepEdges<HsflBOp>(rows, width, keptRows, /*length=*/rows);
      }
      loaders.push_back(builder.create<CbldThOp>(loader.getLoc(), loader.getCfg(), kept, keptRows));
    }
  }

  SmallVector<Value, 2> loaders;  // the results of the operations that load the edges

 private:
  // Creates an operation of the shuffler that keeps the last `edgeSize` rows or columns of each
  // tile. It writes them to a buffer of `height` rows and `width` columns, which it uses as a ring
  // of `length` rows or columns. Returns the buffer.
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

  // `fused` reads the share buffer, and the edges of earlier tiles that are kept in memory.
  auto fused = builder.create<CbldFuseOp>(location, loader.getCfg(), sharedBuffer, history.loaders,
                                          loader.getPaddingValue());
  CopyAnnotations(loader, fused);
  Value replacement = fused;

  // Load the part of a concatenation that isn't in the share buffer.
  if (auto concat = loader.getInput().getDefiningOp<FusedConcatOp>()) {
    // A part is in the share buffer if the operation that would store it in memory reads it there.
    const auto isInShareBuffer = [&](Value part) {
      Operation* const store = part.getDefiningOp();
      return isa_and_nonnull<HSESyncInterface>(store) && store->getOperand(0) == sharedBuffer;
    };
    const bool isFirst = isInShareBuffer(concat.getFirst());
    auto other = builder.create<CbldActOp>(location, loader.getCfg(),
                                           isFirst ? concat.getSecond() : concat.getFirst());
    if (Attribute reload = loader->getAttr(annotations::Reload))
      other->setAttr(annotations::Reload, reload);
    SetFlag(fused, annotations::FuseConcatEn);

    // Let the convolution read both parts in their old order.
    replacement =
        builder.create<FusedCbActOp>(location, isFirst ? fused.getResult() : other.getResult(),
                                     isFirst ? other.getResult() : fused.getResult());
  }
  loader.getResult().replaceAllUsesWith(replacement);
}

// Lets an element-wise operation read its second operand from what the shuffler engine has kept. An
// earlier flow computes this tensor. `store` would write it to memory, and `loader` would read it
// there. Instead, the shuffler keeps a part of each tile in a buffer of its own until the operation
// needs it. `connection` is the tensor's way through the share buffer.
void ReplaceSecondOperand(SbldAct2Op loader, Operation* store, const EngLinkCtx& connection) {
  const quiren::zuna::V3_0::KeptTensor& kept = *connection.kept;
  const TileSeries &written = connection.cfg->output, &read = kept.reader->input;

  // The tiles that are written can be larger than those that are read. So the shuffler must be told
  // which part of a tile to keep. Returns where this part begins and ends in each further tile,
  // along an axis. In the first tile, it begins at `offset`.
  const auto getPartOfNextTiles = [&](uint32_t quiren::zuna::TileSize::* axis, uint32_t offset) {
    if (kept.reader->counts.*axis == 1) return std::pair(offset, offset + read.first.*axis);
    const uint32_t begin = offset + read.secondStart.*axis - written.secondStart.*axis;
    return std::pair(begin, begin + read.next.*axis);
  };
  const auto [left, right] = getPartOfNextTiles(&quiren::zuna::TileSize::w, kept.left);
  const auto [top, bottom] = getPartOfNextTiles(&quiren::zuna::TileSize::h, kept.top);

  // If there are several tiles, the buffer must have room for two: while one is read, the next one
  // is written.
  quiren::qir::Shape room = qir::GetValueShape(store->getResult(0));
  if (kept.reader->counts.h * kept.reader->counts.w > 1) {
    room[quiren::qir::Dimensions::H] =
        std::max(room[quiren::qir::Dimensions::H], 2 * connection.sb.tile.h);
  }

  OpBuilder builder(store);
  auto cfg = builder.create<HsflCfgOp>(store->getLoc(), store->getOperand(0));
  CopyAnnotations(store, cfg);
  // The numbers are the edges of the kept part: left, top, right and bottom, first those in the
  // first tile, and then those in all other tiles.
  auto tensor = builder.create<HsflMOp>(
      store->getLoc(), qir::ShapeType::get(store->getContext(), room), cfg, kept.left, kept.top,
      kept.left + read.first.w, kept.top + read.first.h, left, top, right, bottom);
  builder.setInsertionPoint(loader);
  auto replacement =
      builder.create<SbldMhOp>(loader.getLoc(), loader.getCfg(), tensor, ValueRange());
  CopyAnnotations(loader, replacement);
  replacement->removeAttr(annotations::Reload);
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

// Lets the loaders of both operands of the element-wise engine use the same configuration, since
// one command configures both. This is necessary if two layers share a pass of this engine, the
// earlier one loads the first operand, and the later one loads the second operand.
void JoinLoaders(SbToEweAct1Op start, EweToSbOp earlier) {
  // Find the loader of the second operand. `user` is the later layer's operation. Only an
  // arithmetic operation has a second operand, which it may also read from a table.
  Operation* const user = GetFirstUser(start);
  auto operation = dyn_cast<EweElwOp>(user);
  auto second = operation && operation.getAct2()
                    ? operation.getAct2().getDefiningOp<SbToEweAct2Op>()
                    : SbToEweAct2Op();
  auto secondLoader = second ? second.getInput().getDefiningOp<SbldAct2Op>() : SbldAct2Op();

  // Find the loader of the first operand, which the earlier layer's part of the pass reads.
  auto firstLoader = FindSbToEweAct1(earlier).getInput().getDefiningOp<SbldAct1Op>();
  if (!secondLoader || !firstLoader) return;

  // Use the first loader's configuration for both.
  Operation* const cfg = secondLoader.getCfg().getDefiningOp();
  CopyAnnotations(cfg, firstLoader.getCfg().getDefiningOp());
  cfg->getResult(0).replaceAllUsesWith(firstLoader.getCfg());
}

// Removes the operations that tell resizes which pixels to read. They aren't needed if WriteResize
// has annotated the resize with its scale.
void RemovePositions(Block* block) {
  for (auto resize : block->getOps<ResizeOp>()) {
    if (!resize->hasAttr(annotations::scaleFactorX)) continue;
    Operation* const positions = resize.getBilinear().getDefiningOp();
    resize.getBilinearMutable().clear();
    EraseUnused(positions);
  }
}

// Chooses a place on the chip for each lookup table of an activation function. There are two
// places, so more than two tables must be loaded again for each tile. The command of a table has
// two fields for its place. They name the same place if the number of tables is even, and different
// ones if it is odd.
void SelectLookupTables(Block* block) {
  constexpr size_t kNumPlaces = 2;
  const auto tables = llvm::to_vector<4>(block->getOps<CfldActLutOp>());
  const bool hasOddCount = tables.size() % kNumPlaces != 0;
  for (size_t i = 0; i < tables.size(); ++i) {
    const bool place = i % kNumPlaces;
    SetAnnotations(tables[i], {{annotations::LutSel0, place},
                               {annotations::LutSel1, hasOddCount ? !place : place}});
  }
  if (tables.size() > kNumPlaces) SetFlag(block->getTerminator(), annotations::UseLutReload);
}

// Makes a single flow of several by moving the operations of all blocks into the first one.
void JoinBlocks(ArrayRef<Block*> blocks) {
  Block* const first = blocks.front();
  Operation* const flow = first->getTerminator();
  Operation* const last = blocks.back()->getTerminator();

  // A flow can have the number of a branch of the graph, which decides on which core the flow runs.
  // The joined flow gets the number of the first flow that has one.
  for (Block* block : blocks) {
    Attribute branch = block->getTerminator()->getAttr(annotations::BranchId);
    if (!branch) continue;
    flow->setAttr(annotations::BranchId, branch);
    break;
  }
  flow->setLoc(last->getLoc());
  constexpr unsigned kNextFlow = 1;  // successor 0 is the flow's own block
  flow->setSuccessor(last->getSuccessor(kNextFlow), kNextFlow);

  for (Block* block : blocks.drop_front()) {
    first->getOperations().splice(flow->getIterator(), block->getOperations(), block->begin(),
                                  std::prev(block->end()));
  }
  // A terminator refers to the next block. So erase all terminators before erasing any block.
  for (Block* block : blocks.drop_front()) block->getTerminator()->erase();
  for (Block* block : blocks.drop_front()) block->erase();
}

}  // namespace

// Makes one flow of several flows that are computed together, tile by tile. A flow is the chain of
// operations for a layer. Where a flow would load what an earlier one has stored, it reads the
// share buffer instead, or what the shuffler engine has kept.
void JoinFlows(const TileContext& context, const Delegation& delegation) {
  // Remember the tiles of each loader's flow. They can't be found any more when all flows have the
  // same block.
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

  // Let engines read the share buffer instead of memory.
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
                         *delegation.connections.lookup(store->getOperand(0).getDefiningOp()));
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
