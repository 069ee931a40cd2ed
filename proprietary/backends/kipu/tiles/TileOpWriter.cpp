#include "proprietary/backends/kipu/tiles/TileOpWriter.h"

#include "proprietary/backends/kipu/tiles/KernelTiles.h"
#include "proprietary/backends/kipu/tiles/TilePropagation.h"

namespace quiren::kipu {
namespace {

using CopyKind = DmaCopyOp::CopyKind;

void Append(TileOps& list, const TileOps& others) {
  for (TileOp* other : others) {
    if (!Contains(list, other)) list.push_back(other);
  }
}
TileOps JustOne(TileOp* op) { return op ? TileOps{op} : TileOps(); }
TileOp* FindOp(const std::map<Id, TileOp*>& ops, Id key) {
  const auto found = ops.find(key);
  return found == ops.end() ? nullptr : found->second;
}

// Where a block lies in a buffer.
struct Place {
  Id handle = kNoId;
  TileExtents shape, offset, pitch;
};

// Kernels run one after the other, and so do the copies that take a tensor's results out, and those
// that keep its rows. Buffers are used again by the layers in which they are alive: hence a kernel
// counts as done when the copies between its tensors are, too.
class TileOpWriter {
 public:
  TileOpWriter(const TileContext& context, MemCtrl& memory, const BufferPlanner& buffers)
      : context_(context), memory_(memory), buffers_(buffers) {}

  void WriteFusion(OpFusionConfig& fusion) {
    fusion_ = &fusion;
    state_ = {};
    ++fusionIndex_;
    for (tile_ = 0; tile_ < fusion.tileJobs.size(); ++tile_) {
      for (TileJob& job : fusion.tileJobs[tile_]) WriteJob(job);
      state_.doneByTile.push_back(GetLatest());
    }
    TileOps tail;
    for (const Id output : fusion.outputs) Append(tail, JustOne(FindOp(state_.results, output)));
    Append(tail, last_.done);
    tail_ = std::move(tail);
  }

  std::vector<std::unique_ptr<TileOp>> ops;

 private:
  // With the copies that belong to it.
  struct Kernel {
    KernelOp* op = nullptr;
    TileOps done;
  };
  struct FusionState {
    bool hasKernel = false;
    std::vector<TileOps> doneByTile;
    std::map<Id, TileOp*> inputs, preloads, kept, results;  // the latest copies of a tensor
    std::map<Id, TileOp*> readers;                          // the latest copy out of a buffer
    struct Border {
      uint32_t op, tile;
    };
    std::map<Id, Border> borders;  // who has filled a buffer's last
  };

  // What has to be done before anything of the fusion's may change.
  const TileOps& GetLatest() const { return state_.hasKernel ? last_.done : tail_; }
  // The same for what may happen while the latest kernel runs.
  const TileOps& GetBeforeLatest() const { return state_.hasKernel ? last_.op->deps : tail_; }

  void WriteJob(TileJob& job) {
    op_ = job.op;
    saves_.clear();
    hasResults_ = HasResults(job);
    for (TensorTile& tile : job.inputs) Locate(tile);
    for (TensorTile& tile : job.outputs) Locate(tile);
    TileOps waits;
    for (const TensorTile& tile : job.inputs) Append(waits, PrepareInput(tile));
    WriteKernel(job, std::move(waits));
    for (const TensorTile& tile : job.outputs) TakeOut(tile);
  }

  // Answers what the kernel has to wait for.
  TileOps PrepareInput(const TensorTile& tile) {
    TileOp* copy = tile.streamed ? BringIn(tile) : tile.preload ? Preload(tile) : nullptr;
    TileOps ready = JustOne(copy);
    if (HasNonZero(tile.loadData)) Append(ready, Load(tile, copy));
    if (HasNonZero(tile.saveData)) Save(tile, copy);
    // Without results, there may be fewer rows than a border repeats.
    if (tile.padEnable && hasResults_ && context_.keys.padType != 3) {
      ready = {Pad(tile, std::move(ready))};
    }
    if (tile.streamed && context_.keys.dumpsTempBuffers) {
      Dump("_DUMP_PPIN", tile,
           {tile.buffer, tile.pitch, TileExtents(tile.pitch.size()), tile.pitch}, copy);
    }
    return ready;
  }

  TileOp* BringIn(const TensorTile& tile) {
    TileOp*& latest = state_.inputs[tile.tensor];
    if (latest && latest->tileIndex == static_cast<int32_t>(tile_)) return latest;
    // The buffer was that of the tile before the last.
    const TileOps waits = tile_ >= 2 ? state_.doneByTile[tile_ - 2]
                          : latest   ? TileOps{latest}
                                     : tail_;
    latest = Copy(CopyKind::kTileInput, tile_ % 2 == 0 ? "_PIIN" : "_POIN", tile,
                  GetWhole(tile, tile.tileOffset),
                  {tile.buffer, fusion_->opShapes.at(tile.tensor), GetTilePlace(tile), tile.pitch},
                  tile.tileShape, waits);
    return latest;
  }

  TileOp* Preload(const TensorTile& tile) {
    const bool isShort = GetBuffers().preload.at(tile.tensor).shortLifespan;
    TileOp*& latest = state_.preloads[tile.tensor];
    if (latest && (!isShort || latest->tileIndex == static_cast<int32_t>(tile_))) return latest;
    // One with a short life has its buffer from the operation before on.
    const auto own = std::find(fusion_->ops.begin(), fusion_->ops.end(), op_);
    const bool mayOverlap = !isShort || (own != fusion_->ops.begin() && state_.hasKernel &&
                                         last_.op->job->op == *std::prev(own) &&
                                         last_.op->tileIndex == static_cast<int32_t>(tile_));
    latest = Copy(CopyKind::kPreload, "_PREL", tile, GetWhole(tile, tile.tileOffset),
                  {tile.buffer, tile.tileShape, GetTilePlace(tile), tile.pitch}, tile.tileShape,
                  mayOverlap ? GetBeforeLatest() : GetLatest());
    return latest;
  }

  // Where the tensor lies as a whole.
  Place GetWhole(const TensorTile& tile, Extents offset) const {
    return {tile.tensorBuffer, context_.network.GetFullShape(tile.tensor), offset,
            context_.network.GetShape(tile.tensor)};
  }

  // The rows that this tile shares with its neighbours, in the tile's buffer and in that which
  // keeps them.
  struct SharedRows {
    TileExtents shape;
    Place inTile, kept;
  };
  SharedRows GetSharedRows(const TensorTile& tile, size_t d, int32_t count, bool isAtEnd) const {
    SharedRows rows;
    Place& place = rows.inTile;
    place = {tile.buffer, tile.tileShape, tile.dataOffset, tile.pitch};
    rows.shape = tile.tileShape;
    for (size_t i = 0; i < rows.shape.size(); ++i) {
      rows.shape[i] += tile.loadData[i];
      place.offset[i] += tile.padding[i].first;
      place.shape[i] = rows.shape[i] + tile.padding[i].first + tile.padding[i].second;
    }
    if (isAtEnd) place.offset[d] += rows.shape[d] - count;
    rows.shape[d] = count;
    // Pixels of three bytes in a buffer of four are copied with the gap.
    const bool isArgb = context_.keys.enableArgb && rows.shape.size() == 4 && rows.shape[3] == 3 &&
                        tile.pitch[3] == 4 && place.offset[3] == 0;
    if (isArgb) rows.shape[3] = 4;
    const Id keeper = GetBuffers().keep.at(tile.tensor).at(d);
    rows.kept = {keeper, rows.shape, TileExtents(rows.shape.size()), rows.shape};
    return rows;
  }

  TileOps Load(const TensorTile& tile, const TileOp* copy) {
    TileOps loads;
    for (size_t d = 0; d < tile.loadData.size(); ++d) {
      if (tile.loadData[d] == 0) continue;
      const SharedRows rows = GetSharedRows(tile, d, tile.loadData[d], false);
      TileOp*& latest = state_.kept[tile.tensor];
      TileOps waits = copy ? copy->deps : GetBeforeLatest();
      Append(waits, JustOne(latest));
      latest = Copy(CopyKind::kLoad, "_LOAD", tile, rows.kept, rows.inTile, rows.shape, waits);
      loads.push_back(latest);
    }
    return loads;
  }

  void Save(const TensorTile& tile, TileOp* copy) {
    for (size_t d = 0; d < tile.saveData.size(); ++d) {
      if (tile.saveData[d] == 0) continue;
      const SharedRows rows = GetSharedRows(tile, d, tile.saveData[d], true);
      TileOp*& latest = state_.kept[tile.tensor];
      TileOps waits = copy ? TileOps{copy} : GetLatest();
      Append(waits, JustOne(latest));
      latest = Copy(CopyKind::kSave, "_SAVE", tile, rows.inTile, rows.kept, rows.shape, waits);
      saves_.push_back(latest);
    }
  }

  // `ready`: the data that comes from elsewhere.
  TileOp* Pad(const TensorTile& tile, TileOps ready) {
    PadOp& pad = Add<PadOp>(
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
    if (!tile.streamed && !tile.preload) {  // a kernel makes the data, which other modes repeat
      Append(ready, tile.padMode >= 2 ? GetLatest() : GetBeforeLatest());
    }
    // Another operation's kernel may still read what it wants around the same data. That of a
    // streamed tile is done when the next one comes into its buffer.
    FusionState::Border& last = state_.borders.try_emplace(pad.handle, op_, tile_).first->second;
    if (last.op != op_ && (!tile.streamed || last.tile == tile_)) Append(ready, GetLatest());
    last = {op_, tile_};
    pad.deps = std::move(ready);
    return &pad;
  }

  void WriteKernel(TileJob& job, TileOps waits) {
    KernelOp& kernel =
        Add<KernelOp>(fmt::format("{}_KERL_F{}_L{}_T{}_{}", ops.size(), fusionIndex_, op_, tile_,
                                  context_.network.GetLayer(op_)->GetKindName()));
    kernel.job = &job;
    kernel.tileCount = fusion_->tileJobs.size();
    for (const TensorTile& tile : job.outputs) {
      Append(waits, JustOne(FindOp(state_.readers, tile.buffer)));
    }
    if (!state_.hasKernel) Append(waits, tail_);
    Append(waits, last_.done);
    kernel.deps = std::move(waits);
    last_ = {&kernel, {&kernel}};
    Append(last_.done, saves_);
    state_.hasKernel = true;
  }

  // Copies results to where others look for them.
  void TakeOut(const TensorTile& tile) {
    if (CountElements(tile.tileShape) == 0) return;
    const Place made = {tile.buffer, tile.tileShape, tile.dataOffset,
                        GetPitch(context_.network, tile)};
    if (context_.keys.dumpsTempBuffers) Dump("_DUMP_TILE", tile, made, last_.op);
    const bool isStored = !tile.streamed && !tile.preload &&
                          context_.network.IsGraphOutput(tile.tensor) && made.handle != tile.tensor;
    if (!tile.streamed && !tile.preload && !isStored) return;

    const CopyKind kind = tile.streamed  ? CopyKind::kTileOutput
                          : tile.preload ? CopyKind::kRemap
                                         : CopyKind::kStore;
    const char* name = tile.streamed ? "_PIOU" : tile.preload ? "_RMPT" : "_TSOU";
    Place whole = GetWhole(tile, tile.tileOffset);
    if (isStored) whole.handle = tile.tensor;
    TileOp*& latest = state_.results[tile.tensor];
    TileOps waits = {last_.op};
    Append(waits, JustOne(latest));
    latest = Copy(kind, name, tile, made, whole, tile.tileShape, waits);
    state_.readers[made.handle] = latest;
    if (isStored) last_.done.push_back(latest);  // the buffer is alive as long as others read it
  }

  // For a developer, into memory that nobody else uses.
  void Dump(const char* code, const TensorTile& tile, const Place& place, TileOp* maker) {
    const std::string name = GetName(code, tile, place.shape);
    const uint64_t size = context_.GetByteSize(place.shape, tile.tensor);
    const Id buffer = memory_.CreateMemoryRequest(size, 0, context_.network.GetLayerCount() - 1,
                                                  kDramOnly, kReadWrite, name, 0);
    const Place copy = {buffer, place.shape, TileExtents(place.shape.size()), place.shape};
    Copy(CopyKind::kDebug, code, tile, place, copy, place.shape, {maker})->name =
        "DMA_COPY_" + name;
  }

  std::string GetName(const char* code, const TensorTile& tile, Extents shape) const {
    return fmt::format("{}{}_F{}_L{}_T{}_TR{}_SZ_{}", ops.size(), code, fusionIndex_, op_, tile_,
                       tile.tensor, JoinInts(shape, 'x'));
  }

  DmaCopyOp* Copy(CopyKind kind, const char* code, const TensorTile& tile, const Place& from,
                  const Place& to, Extents shape, const TileOps& waits) {
    DmaCopyOp& copy = Add<DmaCopyOp>(GetName(code, tile, shape));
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

  template <class Op>
  Op& Add(std::string name) {
    auto made = std::make_unique<Op>();
    Op& op = *made;
    op.name = std::move(name);
    op.fusionIndex = fusionIndex_;
    op.tileIndex = tile_;
    ops.push_back(std::move(made));
    return op;
  }

  const FusionBuffers& GetBuffers() const { return buffers_.fusions[fusionIndex_]; }
  void Locate(TensorTile& tile) const {
    const FusionBuffers& buffers = GetBuffers();
    const Id* streamed = Find(tile_ % 2 == 0 ? buffers.ping : buffers.pong, tile.tensor);
    const PreloadBuffer* preload = Find(buffers.preload, tile.tensor);
    tile.streamed = streamed;
    tile.preload = preload;
    tile.tensorBuffer = buffers_.tensorBuffers.at(tile.tensor);
    tile.buffer = streamed ? *streamed : preload ? preload->id : tile.tensorBuffer;
  }

  const TileContext& context_;
  MemCtrl& memory_;
  const BufferPlanner& buffers_;
  Kernel last_;   // over all fusions
  TileOps tail_;  // with these, the fusion before is done
  // Where the writer is.
  const OpFusionConfig* fusion_ = nullptr;
  int32_t fusionIndex_ = -1;
  uint32_t tile_ = 0, op_ = 0;
  FusionState state_;
  TileOps saves_;  // of the inputs of this job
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
