#include "proprietary/backends/kipu/tiles/BufferNeeds.h"

namespace quiren::kipu {
namespace {

// Goes through all tiles of a fusion, and collects what they need of memory. The results go to the
// fusion itself.
class NeedsCollector {
 public:
  NeedsCollector(const TileContext& context, OpFusionConfig& fusion)
      : context_(context), fusion_(fusion) {
    AddSharedTensors(fusion.inputOps, &NetworkInfo::GetLayerInputs, fusion.inputs);
    AddSharedTensors(fusion.outputOps, &NetworkInfo::GetLayerOutputs, fusion.outputs);
  }

  // Finds out how large a buffer must be to hold any tile of a tensor that the fusion, a group of
  // operations that run together tile by tile, reads or writes. Also decides for each input and
  // output of the fusion whether it should be streamed in tiles, preloaded as a whole, or used
  // where it lies.
  void Run() {
    for (uint32_t i = 0; i < fusion_.tileJobs.size(); ++i) {
      for (const TileJob& job : fusion_.tileJobs[i]) {
        for (const TensorTile& tile : job.inputs) AddTile(i, tile);
        for (const TensorTile& tile : job.outputs) AddTile(i, tile);
      }
    }

    for (auto& [tensor, shared] : sharedTensors_) {
      if (shared.isCut) {
        fusion_.tiledIO = true;
        if (!shared.ping.empty()) fusion_.pingPitches[tensor] = std::move(shared.ping);
        if (!shared.pong.empty()) fusion_.pongPitches[tensor] = std::move(shared.pong);
      } else if (shared.isPreloaded) {
        fusion_.preloadSizes[tensor] = context_.GetByteSize(fusion_.opShapes.at(tensor), tensor);
      }
    }
  }

 private:
  // An input or output of the fusion. Constants are inputs, too.
  struct SharedTensor {
    const Shape* fullShape = nullptr;
    // Whether any tile is smaller than the tensor. The tensor is then streamed, that is, copied
    // tile by tile.
    bool isCut = false;
    bool isPreloaded = false;
    Shape ping, pong;  // the largest extents of the buffers for even and for odd tiles
  };

  // Adds inputs or outputs of the fusion to `sharedTensors_`: all tensors in the list `shared` that
  // an operation in `ops` reads or computes. `getTensors` returns the tensors that an operation
  // reads, or those that it computes.
  void AddSharedTensors(const std::vector<uint32_t>& ops,
                        const std::vector<Id>& (NetworkInfo::*getTensors)(int32_t) const,
                        const std::vector<Id>& shared) {
    for (const uint32_t op : ops) {
      for (const Id tensor : (context_.network.*getTensors)(op)) {
        if (!Contains(shared, tensor) || sharedTensors_.count(tensor) != 0) continue;
        SharedTensor& added = sharedTensors_[tensor];
        added.fullShape = &context_.network.GetFullShape(tensor);
        added.isPreloaded = IsWorthPreloading(tensor, op);
      }
    }
  }

  // Enlarges the buffers of a tensor so that this tile fits in, too.
  void AddTile(uint32_t tileIndex, const TensorTile& tile) {
    Widen(fusion_.opShapes[tile.tensor], tile.pitch);
    if (HasNonZero(tile.saveData)) Widen(fusion_.saveDataSizes[tile.tensor], tile.saveData);
    SharedTensor* shared = FindValue(sharedTensors_, tile.tensor);
    if (!shared) return;

    shared->isCut |= tile.tileShape != *shared->fullShape;
    // The whole tensor normally has no gaps between its rows. If the kernel wants gaps or a border,
    // the tensor has to be copied to another buffer.
    shared->isPreloaded |= tile.preload || tile.tileShape != tile.pitch;
    // Even and odd tiles take turns with two buffers, called ping and pong.
    Widen(tileIndex % 2 == 0 ? shared->ping : shared->pong, tile.pitch);
  }

  // Returns whether a whole input or output of `op` should get a buffer on the chip. A setting,
  // which is on by default, asks for this, but `op` can refuse, and the tensor must be small
  // enough.
  bool IsWorthPreloading(Id tensor, uint32_t op) const {
    if (!context_.keys.fusionIOToL1) return false;
    const OpInfo& info = context_.operations[op].info;
    return info.keepsIOInL1 && (info.preloadsConstants || !context_.network.IsConstant(tensor)) &&
           context_.GetByteSize(context_.network.GetFullShape(tensor), tensor) <=
               context_.keys.maxPreload;
  }

  const TileContext& context_;
  OpFusionConfig& fusion_;
  std::map<Id, SharedTensor> sharedTensors_;
};

}  // namespace

void CollectFusionBuffers(const TileContext& context, OpFusionConfig& fusion) {
  NeedsCollector(context, fusion).Run();
}

}  // namespace quiren::kipu
