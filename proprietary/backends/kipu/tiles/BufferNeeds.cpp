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
    for (uint32_t i = 0; i < fusion_.tileJobs.size(); ++i) {
      for (const TileJob& job : fusion_.tileJobs[i]) {
        for (const TensorTile& tile : job.inputs) Add(i, tile);
        for (const TensorTile& tile : job.outputs) Add(i, tile);
      }
    }
    for (auto& [tensor, border] : borders_) {
      if (border.isCut) {
        fusion_.tiledIO = true;
        if (!border.ping.empty()) fusion_.pingPitches[tensor] = std::move(border.ping);
        if (!border.pong.empty()) fusion_.pongPitches[tensor] = std::move(border.pong);
      } else if (border.isPreloaded) {
        fusion_.preloadSizes[tensor] = context_.GetByteSize(fusion_.opShapes.at(tensor), tensor);
      }
    }
  }

 private:
  // A tensor that the fusion shares with others.
  struct Border {
    const Shape* fullShape = nullptr;
    // What is cut in one tile moves in all of them, also where a tile is as large as the tensor.
    bool isCut = false, isPreloaded = false;
    Shape ping, pong;  // the largest extents of buffers in tiles with an even and an odd number
  };

  void AddBorders(const std::vector<uint32_t>& ops,
                  const std::vector<Id>& (NetworkInfo::*getTensors)(int32_t) const,
                  const std::vector<Id>& shared) {
    for (const uint32_t op : ops) {
      for (const Id tensor : (context_.network.*getTensors)(op)) {
        if (!Contains(shared, tensor) || borders_.count(tensor) != 0) continue;
        Border& border = borders_[tensor];
        border.fullShape = &context_.network.GetFullShape(tensor);
        border.isPreloaded = IsWorthPreloading(tensor, op);
      }
    }
  }

  void Add(uint32_t index, const TensorTile& tile) {
    Widen(fusion_.opShapes[tile.tensor], tile.pitch);
    if (HasNonZero(tile.saveData)) Widen(fusion_.saveDataSizes[tile.tensor], tile.saveData);
    Border* border = Find(borders_, tile.tensor);
    if (!border) return;
    border->isCut |= tile.tileShape != *border->fullShape;
    // A buffer in which rows have gaps is never the tensor's own.
    border->isPreloaded |= tile.preload || tile.tileShape != tile.pitch;
    Widen(index % 2 == 0 ? border->ping : border->pong, tile.pitch);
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
