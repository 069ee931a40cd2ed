#include "proprietary/backends/kipu/tiles/BufferNeeds.h"

namespace quiren::kipu {
namespace {

class NeedsCollector {
 public:
  NeedsCollector(const TileContext& context, OpFusionConfig& fusion)
      : context_(context), fusion_(fusion) {
    AddBorders(fusion.inputOps, &NetworkInfo::GetLayerInputs, fusion.inputs);
    AddBorders(fusion.outputOps, &NetworkInfo::GetLayerOutputs, fusion.outputs);
  }

  void Run() {
    // What is cut in one tile moves in all of them, also where a tile is as large as the tensor.
    ForEachTile([&](uint32_t, const TensorTile& tile) {
      Border* border = Find(borders_, tile.tensor);
      if (!border) return;
      border->isCut |= tile.tileShape != *border->fullShape;
      // A buffer in which rows have gaps is never the tensor's own.
      border->isPreloaded |= tile.preload || tile.tileShape != tile.pitch;
    });
    ForEachTile([&](uint32_t index, TensorTile& tile) { Add(index, tile); });
  }

 private:
  // A tensor that the fusion shares with others.
  struct Border {
    const Shape* fullShape = nullptr;
    bool isCut = false, isPreloaded = false;
  };

  template <class Function>
  void ForEachTile(const Function& function) {
    for (uint32_t i = 0; i < fusion_.tileJobs.size(); ++i) {
      for (TileJob& job : fusion_.tileJobs[i]) {
        for (TensorTile& tile : job.inputs) function(i, tile);
        for (TensorTile& tile : job.outputs) function(i, tile);
      }
    }
  }

  void AddBorders(const std::vector<uint32_t>& ops,
                  const std::vector<Id>& (NetworkInfo::*getTensors)(int32_t) const,
                  const std::vector<Id>& shared) {
    for (const uint32_t op : ops) {
      for (const Id tensor : (context_.network.*getTensors)(op)) {
        if (!Contains(shared, tensor) || borders_.count(tensor) != 0) continue;
        borders_[tensor] = {&context_.network.GetFullShape(tensor), false,
                            IsWorthPreloading(tensor, op)};
      }
    }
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

  bool IsWorthPreloading(Id tensor, uint32_t op) const {
    if (!context_.keys.fusionIOToL1) return false;
    const OpInfo& info = context_.operations[op].info;
    return info.keepsIOInL1 && (info.preloadsConstants || !context_.network.IsConstant(tensor)) &&
           context_.GetByteSize(context_.network.GetFullShape(tensor), tensor) <=
               context_.keys.maxPreload;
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
