#include "proprietary/backends/kipu/tiles/TileOpWriter.h"

#include "proprietary/backends/kipu/tiles/KernelTiles.h"
#include "proprietary/backends/kipu/tiles/TilePropagation.h"

namespace quiren::kipu {
namespace {

using CopyKind = DmaCopyOp::CopyKind;

// Appends those of `others` that aren't in the list.
void Append(TileOps& list, const TileOps& others) {
  for (TileOp* other : others) {
    if (!Contains(list, other)) list.push_back(other);
  }
}
// Returns a list that only has `op`, or an empty list for nullptr.
TileOps MakeList(TileOp* op) { return op ? TileOps{op} : TileOps(); }
TileOp* FindOp(const std::map<Id, TileOp*>& ops, Id key) {
  const auto found = ops.find(key);
  return found == ops.end() ? nullptr : found->second;
}

// A block of data in a buffer.
struct Place {
  Id handle = kNoId;   // of the buffer
  TileExtents shape;   // of all data in the buffer; can include a border and unused room
  TileExtents offset;  // where the block begins in the buffer
  TileExtents pitch;   // extents of the buffer
};

// Lists the tile operations of all fusions: kernels, copies, and fills of borders. Each of them
// knows which others must have finished before it begins (`deps`).
//
// All kernels run one after the other. So do the copies that store the computed tiles of one
// tensor, and the copies of rows that one tile of a tensor keeps for the next. Apart from that,
// copies and fills can run at the same time as kernels and each other, as far as `deps` allows it.
//
// Two buffers can lie in the same memory if no layer needs both. For example, layer 2 may write its
// result where the input of layer 1 was. A copy may still read this input, to keep rows for the
// next tile. So layer 2 waits for the kernel of layer 1 and for the copy: `Kernel::done` lists
// both.
class TileOpWriter {
 public:
  TileOpWriter(const TileContext& context, MemCtrl& memory, const BufferPlanner& buffers)
      : context_(context), memory_(memory), buffers_(buffers) {}

  // Lists all tile operations of one fusion, tile by tile.
  void WriteFusion(OpFusionConfig& fusion) {
    fusion_ = &fusion;
    state_ = {};
    ++fusionIndex_;
    for (tile_ = 0; tile_ < fusion.tileJobs.size(); ++tile_) {
      for (TileJob& job : fusion.tileJobs[tile_]) WriteJob(job);
      state_.doneByTile.push_back(GetLatestDone());
    }

    // The next fusion waits for the results of this one, and for its last kernel.
    TileOps fusionDone;
    for (const Id output : fusion.outputs) {
      Append(fusionDone, MakeList(FindOp(state_.resultCopies, output)));
    }
    Append(fusionDone, lastKernel_.done);
    previousFusionDone_ = std::move(fusionDone);
  }

  std::vector<std::unique_ptr<TileOp>> ops;

 private:
  // A kernel. `done` lists the tile operations that must finish before the kernel's buffers may be
  // used for something else: the kernel itself, and copies that also read these buffers.
  //
  // Copies of streamed or preloaded results aren't in `done`, but in FusionState::readers. A later
  // kernel of the same fusion only waits for one of these copies if that kernel writes to the
  // buffer that the copy reads.
  struct Kernel {
    KernelOp* op = nullptr;
    TileOps done;
  };
  // Remembers which tile operations were already added to `ops` for the current fusion. Tile
  // operations that are added later may have to wait for some of these.
  struct FusionState {
    bool hasKernel = false;
    // For each tile, the tile operations that must finish before the buffers of its inputs may be
    // overwritten.
    std::vector<TileOps> doneByTile;
    // The latest copy operation of each kind, by the id of the tensor that it copies.
    std::map<Id, TileOp*> inputCopies, preloads, keptRowCopies, resultCopies;
    // The latest copy operation that reads a result from a buffer, by the id of this buffer.
    std::map<Id, TileOp*> readers;
    struct BorderFill {
      uint32_t op, tile;
    };
    // The operation and the tile for which a border was filled last, by buffer.
    std::map<Id, BorderFill> borderFills;
  };

  // Returns `Kernel::done` of the latest kernel. Like GetBeforeLatest(), returns
  // `previousFusionDone_` if the current fusion has no kernel yet.
  const TileOps& GetLatestDone() const {
    return state_.hasKernel ? lastKernel_.done : previousFusionDone_;
  }
  // Returns the tile operations that the latest kernel waits for. If a copy writes to memory that
  // this kernel doesn't use, the copy can wait for these tile operations instead of the kernel. The
  // copy and the kernel can then run at the same time.
  const TileOps& GetBeforeLatest() const {
    return state_.hasKernel ? lastKernel_.op->deps : previousFusionDone_;
  }

  // Lists the tile operations for one operation in one tile: copies of its inputs, fills of their
  // borders, the kernel, and copies of the results.
  void WriteJob(TileJob& job) {
    op_ = job.op;
    saves_.clear();
    hasResults_ = HasResults(job);
    for (TensorTile& tile : job.inputs) SetBuffers(tile);
    for (TensorTile& tile : job.outputs) SetBuffers(tile);

    TileOps waits;
    for (const TensorTile& tile : job.inputs) Append(waits, PrepareInput(tile));
    WriteKernel(job, std::move(waits));
    for (const TensorTile& tile : job.outputs) CopyResult(tile);
  }

  // Lists the copies and fills for an input of the kernel. Returns those that the kernel has to
  // wait for.
  TileOps PrepareInput(const TensorTile& tile) {
    TileOp* copy = tile.streamed ? CopyInput(tile) : tile.preload ? PreloadInput(tile) : nullptr;
    TileOps ready = MakeList(copy);
    if (HasNonZero(tile.loadData)) Append(ready, LoadKeptRows(tile, copy));
    if (HasNonZero(tile.saveData)) SaveRows(tile, copy);
    // A tile can have too few rows for the kernel to compute any results, e.g. 1 row for a window
    // of 3. Such a tile needs no border.
    if (tile.padEnable && hasResults_ && context_.keys.padType != kPadNever) {
      ready = {FillBorder(tile, std::move(ready))};
    }
    if (tile.streamed && context_.keys.dumpsTempBuffers) {
      DumpBuffer("_DUMP_PPIN", tile,
                 {tile.buffer, tile.pitch, TileExtents(tile.pitch.size()), tile.pitch}, copy);
    }
    return ready;
  }

  // Copies a tile of a streamed input, unless another operation has needed the same tile before.
  TileOp* CopyInput(const TensorTile& tile) {
    TileOp*& latest = state_.inputCopies[tile.tensor];
    if (latest && latest->tileIndex == static_cast<int32_t>(tile_)) return latest;
    // Tiles with an even index share one buffer, and tiles with an odd index another one. So tile 2
    // waits until tile 0 is done, tile 3 until tile 1 is done, and so on. Tile 0 only waits for the
    // previous fusion, and tile 1 for the copy of tile 0, if there is one.
    const TileOps waits = tile_ >= 2 ? state_.doneByTile[tile_ - 2]
                          : latest   ? TileOps{latest}
                                     : previousFusionDone_;
    latest = AddCopy(
        CopyKind::kTileInput, tile_ % 2 == 0 ? "_PIIN" : "_POIN", tile, GetPlaceInTensor(tile),
        {tile.buffer, fusion_->opShapes.at(tile.tensor), GetTileOffsetInBuffer(tile), tile.pitch},
        tile.tileShape, waits);
    return latest;
  }

  // Copies a whole input. If its buffer has a short lifespan, this is necessary for each tile.
  TileOp* PreloadInput(const TensorTile& tile) {
    const bool isShort = GetBuffers().preload.at(tile.tensor).shortLifespan;
    TileOp*& latest = state_.preloads[tile.tensor];
    if (latest && (!isShort || latest->tileIndex == static_cast<int32_t>(tile_))) return latest;

    // A buffer with a short lifespan is only reserved while two operations run: `op_`, and the one
    // before `op_` in the fusion. If the latest kernel computes the one before `op_`, in the same
    // tile, the buffer is already reserved, and the copy can run at the same time as this kernel.
    // Otherwise, the kernel may use the same memory, so the copy waits for it.
    const auto position = std::find(fusion_->ops.begin(), fusion_->ops.end(), op_);
    const bool mayOverlap = !isShort || (position != fusion_->ops.begin() && state_.hasKernel &&
                                         lastKernel_.op->job->op == *std::prev(position) &&
                                         lastKernel_.op->tileIndex == static_cast<int32_t>(tile_));
    latest = AddCopy(CopyKind::kPreload, "_PREL", tile, GetPlaceInTensor(tile),
                     {tile.buffer, tile.tileShape, GetTileOffsetInBuffer(tile), tile.pitch},
                     tile.tileShape, mayOverlap ? GetBeforeLatest() : GetLatestDone());
    return latest;
  }

  // Returns where the tile lies in the buffer of the whole tensor.
  Place GetPlaceInTensor(const TensorTile& tile) const {
    return {tile.tensorBuffer, context_.network.GetFullShape(tile.tensor), tile.tileOffset,
            context_.network.GetShape(tile.tensor)};
  }

  // Rows that a tile shares with the tile before or behind it.
  struct SharedRows {
    TileExtents shape;
    Place inTile;  // in the buffer of the tile
    Place kept;    // in the buffer that keeps them
  };
  // Returns the first `count` rows of a tile, or the last ones if `isAtEnd` is true. `d` is the
  // dimension in which rows are counted. If rows were kept from the previous tile, they lie in
  // front of this tile in its buffer, and count as its first rows.
  SharedRows GetSharedRows(const TensorTile& tile, size_t d, int32_t count, bool isAtEnd) const {
    SharedRows rows;
    Place& place = rows.inTile;
    place = {tile.buffer, tile.tileShape, tile.dataOffset, tile.pitch};
    rows.shape = tile.tileShape;
    // Begin with all rows in the tile's buffer: those that were kept from the previous tile, and
    // the tile itself. If these rows have a border, `place.offset` skips the border in front of
    // them, and `place.shape` includes the whole border.
    for (size_t i = 0; i < rows.shape.size(); ++i) {
      rows.shape[i] += tile.loadData[i];
      place.offset[i] += tile.padding[i].first;
      place.shape[i] = rows.shape[i] + tile.padding[i].first + tile.padding[i].second;
    }
    if (isAtEnd) place.offset[d] += rows.shape[d] - count;
    rows.shape[d] = count;
    // An image with three channels can lie in a buffer with four. With `enableArgb`, its rows are
    // then copied with all four channels.
    constexpr size_t kChannelDim = 3;  // of NHWC
    constexpr int32_t kRGBChannels = 3, kARGBChannels = 4;
    const bool isArgb = context_.keys.enableArgb && rows.shape.size() == 4 &&
                        rows.shape[kChannelDim] == kRGBChannels &&
                        tile.pitch[kChannelDim] == kARGBChannels && place.offset[kChannelDim] == 0;
    if (isArgb) rows.shape[kChannelDim] = kARGBChannels;
    const Id keepBuffer = GetBuffers().keep.at(tile.tensor).at(d);
    rows.kept = {keepBuffer, rows.shape, TileExtents(rows.shape.size()), rows.shape};
    return rows;
  }

  // Copies the rows that were kept from the previous tile to the buffer of `tile`. Until then,
  // these rows lie in a buffer of their own. `copy` is the tile operation that writes `tile` itself
  // to its buffer, or nullptr if a kernel does that.
  TileOps LoadKeptRows(const TensorTile& tile, const TileOp* copy) {
    TileOps loads;
    for (size_t d = 0; d < tile.loadData.size(); ++d) {
      if (tile.loadData[d] == 0) continue;
      const SharedRows rows = GetSharedRows(tile, d, tile.loadData[d], /*isAtEnd=*/false);
      // Kept rows are saved to their own buffer, and later loaded from there. All these copies of a
      // tensor run one after the other, so this one waits for the previous one, `latest`.
      TileOp*& latest = state_.keptRowCopies[tile.tensor];
      TileOps waits = copy ? copy->deps : GetBeforeLatest();
      Append(waits, MakeList(latest));
      latest = AddCopy(CopyKind::kLoad, "_LOAD", tile, rows.kept, rows.inTile, rows.shape, waits);
      loads.push_back(latest);
    }
    return loads;
  }

  // Copies the last rows of `tile` from its buffer to another one, which keeps them for the next
  // tile. `copy` is the tile operation that writes `tile` itself to its buffer, or nullptr if a
  // kernel does that.
  void SaveRows(const TensorTile& tile, TileOp* copy) {
    for (size_t d = 0; d < tile.saveData.size(); ++d) {
      if (tile.saveData[d] == 0) continue;
      const SharedRows rows = GetSharedRows(tile, d, tile.saveData[d], /*isAtEnd=*/true);
      TileOp*& latest = state_.keptRowCopies[tile.tensor];
      TileOps waits = copy ? TileOps{copy} : GetLatestDone();
      Append(waits, MakeList(latest));
      latest = AddCopy(CopyKind::kSave, "_SAVE", tile, rows.inTile, rows.kept, rows.shape, waits);
      saves_.push_back(latest);
    }
  }

  // Fills the border around an input. `waits` are the copies of the tile and of its kept rows,
  // which must finish before.
  TileOp* FillBorder(const TensorTile& tile, TileOps waits) {
    PadOp& pad = AddOp<PadOp>(
        fmt::format("{}_BEPD_F{}_L{}_T{}_TR{}", ops.size(), fusionIndex_, op_, tile_, tile.tensor));
    pad.handle = tile.buffer;
    pad.regionShape = GetBufferShape(tile);
    pad.dataOffset = tile.dataOffset;
    pad.pitch = tile.pitch;
    pad.padding = tile.padding;
    pad.padMode = tile.padMode;
    pad.padValue = tile.padValue;
    if (const qir::Tensor* tensor = context_.network.GetTensor(tile.tensor)) {
      pad.quant = MakeQuantInfo(tensor->shape);
    }
    pad.elementBytes = context_.GetElementBytes(tile.tensor);

    // If a kernel computes the tile, a border that repeats rows of the tile can only be filled when
    // that kernel has finished. A border with a constant value doesn't depend on the kernel's
    // results.
    if (!tile.streamed && !tile.preload) {
      Append(waits, tile.padMode >= kPadWithEdge ? GetLatestDone() : GetBeforeLatest());
    }
    // The buffer may still have an old border, which was filled for another operation, `last.op`.
    // The new fill, `pad`, must then wait until the kernel of `last.op` has finished. This isn't
    // necessary if `tile` is streamed and the old border belongs to an earlier tile: the copy of
    // `tile` to this buffer has already waited for that kernel.
    FusionState::BorderFill& last =
        state_.borderFills.try_emplace(pad.handle, op_, tile_).first->second;
    if (last.op != op_ && (!tile.streamed || last.tile == tile_)) Append(waits, GetLatestDone());
    last = {op_, tile_};
    pad.deps = std::move(waits);
    return &pad;
  }

  // Lists the kernel that computes one operation in one tile. `waits` are the copies and fills that
  // prepare its inputs.
  void WriteKernel(TileJob& job, TileOps waits) {
    KernelOp& kernel =
        AddOp<KernelOp>(fmt::format("{}_KERL_F{}_L{}_T{}_{}", ops.size(), fusionIndex_, op_, tile_,
                                    context_.network.GetLayer(op_)->GetKindName()));
    kernel.job = &job;
    kernel.tileCount = fusion_->tileJobs.size();

    // The kernel also waits for the copies that still read earlier results from its output buffers,
    // and for the kernel before. The first kernel of a fusion waits for the whole previous fusion.
    for (const TensorTile& tile : job.outputs) {
      Append(waits, MakeList(FindOp(state_.readers, tile.buffer)));
    }
    if (!state_.hasKernel) Append(waits, previousFusionDone_);
    Append(waits, lastKernel_.done);
    kernel.deps = std::move(waits);

    lastKernel_ = {&kernel, {&kernel}};
    Append(lastKernel_.done, saves_);
    state_.hasKernel = true;
  }

  // Copies a tile of a result to its place in the memory of the whole tensor. Copies nothing if the
  // kernel has already written the tile there, or if only this fusion reads the tensor.
  void CopyResult(const TensorTile& tile) {
    if (CountElements(tile.tileShape) == 0) return;
    const Place made = {tile.buffer, tile.tileShape, tile.dataOffset,
                        GetPitch(context_.network, tile)};
    if (context_.keys.dumpsTempBuffers) DumpBuffer("_DUMP_TILE", tile, made, lastKernel_.op);

    // If operations of this fusion read an output of the graph, the kernel has written the output
    // to a temporary buffer. It must then be copied from there to the output's own memory.
    const bool isStored = !tile.streamed && !tile.preload &&
                          context_.network.IsGraphOutput(tile.tensor) && made.handle != tile.tensor;
    if (!tile.streamed && !tile.preload && !isStored) return;

    const CopyKind kind = tile.streamed  ? CopyKind::kTileOutput
                          : tile.preload ? CopyKind::kRemap
                                         : CopyKind::kStore;
    const char* name = tile.streamed ? "_PIOU" : tile.preload ? "_RMPT" : "_TSOU";
    Place target = GetPlaceInTensor(tile);
    if (isStored) target.handle = tile.tensor;

    // The copy waits for the kernel, and for the latest copy of the same tensor's results.
    TileOp*& latest = state_.resultCopies[tile.tensor];
    TileOps waits = {lastKernel_.op};
    Append(waits, MakeList(latest));
    latest = AddCopy(kind, name, tile, made, target, tile.tileShape, waits);
    state_.readers[made.handle] = latest;
    // With `isStored`, this copy reads a temporary buffer. The memory of this buffer is only
    // reserved until the last layer that reads the buffer has run. Later kernels can overwrite the
    // memory, so the next kernel waits for this copy.
    if (isStored) lastKernel_.done.push_back(latest);
  }

  // Copies a buffer to memory that only developers look at. `maker` is the copy or the kernel that
  // filled the buffer.
  void DumpBuffer(const char* code, const TensorTile& tile, const Place& place, TileOp* maker) {
    const std::string name = GetName(code, tile, place.shape);
    const uint64_t size = context_.GetByteSize(place.shape, tile.tensor);
    const Id buffer = memory_.CreateMemoryRequest(size, 0, context_.network.GetLayerCount() - 1,
                                                  kDramOnly, kReadWrite, name, 0);
    const Place copy = {buffer, place.shape, TileExtents(place.shape.size()), place.shape};
    AddCopy(CopyKind::kDebug, code, tile, place, copy, place.shape, {maker})->name =
        "DMA_COPY_" + name;
  }

  std::string GetName(const char* code, const TensorTile& tile, Extents shape) const {
    return fmt::format("{}{}_F{}_L{}_T{}_TR{}_SZ_{}", ops.size(), code, fusionIndex_, op_, tile_,
                       tile.tensor, JoinInts(shape, 'x'));
  }

  // Adds a tile operation that copies a block with the extents `shape` from `from` to `to`. The
  // copy starts when all of `waits` have finished. `code` becomes a part of its name.
  DmaCopyOp* AddCopy(CopyKind kind, const char* code, const TensorTile& tile, const Place& from,
                     const Place& to, Extents shape, const TileOps& waits) {
    DmaCopyOp& copy = AddOp<DmaCopyOp>(GetName(code, tile, shape));
    copy.copyKind = kind;
    copy.srcHandle = from.handle;
    copy.srcShape = from.shape;
    copy.srcOffset = from.offset;
    copy.srcPitch = from.pitch;
    copy.dstHandle = to.handle;
    copy.dstShape = to.shape;
    copy.dstOffset = to.offset;
    copy.dstPitch = to.pitch;
    copy.copyShape = shape;
    copy.elementBytes = context_.GetElementBytes(tile.tensor);
    copy.deps = waits;
    return &copy;
  }

  // Adds a tile operation to the list.
  template <class Op>
  Op& AddOp(std::string name) {
    auto owned = std::make_unique<Op>();
    Op& op = *owned;
    op.name = std::move(name);
    op.fusionIndex = fusionIndex_;
    op.tileIndex = tile_;
    ops.push_back(std::move(owned));
    return op;
  }

  const FusionBuffers& GetBuffers() const { return buffers_.fusions[fusionIndex_]; }
  // Sets the buffers of an operation's input or output in the current tile.
  void SetBuffers(TensorTile& tile) const {
    const FusionBuffers& buffers = GetBuffers();
    const Id* streamed = FindValue(tile_ % 2 == 0 ? buffers.ping : buffers.pong, tile.tensor);
    const PreloadBuffer* preload = FindValue(buffers.preload, tile.tensor);
    tile.streamed = streamed;
    tile.preload = preload;
    tile.tensorBuffer = buffers_.tensorBuffers.at(tile.tensor);
    tile.buffer = streamed ? *streamed : preload ? preload->id : tile.tensorBuffer;
  }

  const TileContext& context_;
  MemCtrl& memory_;
  const BufferPlanner& buffers_;
  Kernel lastKernel_;           // may belong to the previous fusion
  TileOps previousFusionDone_;  // what has to finish until the previous fusion is done
  // The fusion, the tile and the operation for which WriteJob() lists tile operations at the
  // moment.
  const OpFusionConfig* fusion_ = nullptr;
  int32_t fusionIndex_ = -1;
  uint32_t tile_ = 0, op_ = 0;
  FusionState state_;
  TileOps saves_;  // the copies that keep rows of the job's inputs for the next tile
  bool hasResults_ = false;
};

}  // namespace

std::vector<std::unique_ptr<TileOp>> EmitTileJobOps(const TileContext& context, MemCtrl& memory,
                                                    const BufferPlanner& buffers,
                                                    std::vector<OpFusionConfig>& fusions) {
  TileOpWriter writer(context, memory, buffers);
  for (OpFusionConfig& fusion : fusions) writer.WriteFusion(fusion);
  return std::move(writer.ops);
}

}  // namespace quiren::kipu
