#include "proprietary/backends/kipu/tiles/BufferNeeds.h"

namespace quiren::kipu {
namespace {

class NeedsCollector {
 public:
  NeedsCollector(const TileContext& context, OpFusionConfig& fusion)
      : context_(context), fusion_(fusion) {
    for (const Id tensor : fusion.inputs) borders_[tensor].reader = FindReader(tensor);
    for (const Id tensor : fusion.outputs) borders_[tensor];
  }

  void Run() {
    // What is cut in one tile moves in all of them, also where a tile is as large as the tensor.
    ForEachTile([&](uint32_t, const TensorTile& tile, bool isInput) {
      Border* border = Find(borders_, tile.tensor);
      if (!border) return;
      border->isCut |= tile.tileShape != context_.GetFullShape(tile.tensor);
      // A buffer in which rows have gaps is never the tensor's own.
      border->isPreloaded |= tile.preload || tile.tileShape != tile.pitch ||
                             IsWorthPreloading(tile.tensor, isInput ? border->reader : -1);
    });
    ForEachTile([&](uint32_t index, TensorTile& tile, bool) { Add(index, tile); });
  }

 private:
  // A tensor that the fusion shares with others.
  struct Border {
    int32_t reader = -1;  // the first one, of an input
    bool isCut = false, isPreloaded = false;
  };

  template <class Function>
  void ForEachTile(const Function& function) {
    for (uint32_t i = 0; i < fusion_.tileJobs.size(); ++i) {
      for (TileJob& job : fusion_.tileJobs[i]) {
        for (TensorTile& tile : job.inputs) function(i, tile, true);
        for (TensorTile& tile : job.outputs) function(i, tile, false);
      }
    }
  }

  int32_t FindReader(Id tensor) const {
    for (const uint32_t op : fusion_.inputOps) {
      if (Contains(context_.network.GetLayerInputs(op), tensor)) return op;
    }
    return -1;
  }

  void Add(uint32_t index, TensorTile& tile) {
    Widen(fusion_.opShapes[tile.tensor], tile.pitch);
    const Border* border = Find(borders_, tile.tensor);
    tile.streamed = border && border->isCut;
    if (tile.streamed) {
      fusion_.tiledIO = true;
      Widen((index % 2 == 0 ? fusion_.pingPitches : fusion_.pongPitches)[tile.tensor], tile.pitch);
    }
    tile.preload = border && !border->isCut && border->isPreloaded;
    if (tile.preload) {
      uint64_t& bytes = fusion_.preloadSizes[tile.tensor];
      bytes = std::max(bytes, context_.GetByteSize(tile.pitch, tile.tensor));
    }
    if (HasNonZero(tile.saveData)) Widen(fusion_.saveDataSizes[tile.tensor], tile.saveData);
  }

  bool IsWorthPreloading(Id tensor, int32_t reader) const {
    if (!context_.keys.fusionIOToL1) return false;
    const int32_t op = reader >= 0 ? reader : context_.network.GetProducer(tensor);
    const OpInfo& info = context_.operations[op].info;
    return info.keepsIOInL1 && (info.preloadsConstants || !context_.network.IsConstant(tensor)) &&
           context_.GetByteSize(context_.GetFullShape(tensor), tensor) <= context_.keys.maxPreload;
  }

  const TileContext& context_;
  OpFusionConfig& fusion_;
  std::map<Id, Border> borders_;
};

}  // namespace

void CollectFusionBuffers(const TileContext& context, OpFusionConfig& fusion) {
  NeedsCollector(context, fusion).Run();
}

}  // namespace quiren::kipu
