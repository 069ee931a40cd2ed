#pragma once

#include "proprietary/backends/kipu/tiles/TileContext.h"

namespace quiren::kipu {

// The buffer of a preloaded tensor, which is copied as a whole and not tile by tile.
struct PreloadBuffer {
  Id id = kNoId;
  // Whether the buffer is only reserved for the operation that reads the tensor, and for the
  // operation before that in the fusion, if there is one. Other operations can overwrite the
  // buffer, so the tensor is copied again for each tile.
  bool shortLifespan = false;
  bool prefersL1 = false;  // if false, the setting TileKeys::preloadPreference counts
};

// The ids of the buffers that one fusion (a group of layers that run together) has for itself, by
// tensor.
struct FusionBuffers {
  // Buffers for the tiles of streamed tensors, which are copied tile by tile. Tiles with an even
  // index use `ping`, the others `pong`, so that one tile can be copied while kernels work on
  // another.
  std::map<Id, Id> ping, pong;
  std::map<Id, PreloadBuffer> preload;
  // Buffers for the last rows of a tile, which the next tile needs, too. The outer key is the
  // tensor. The inner key is the dimension in which the next tile follows.
  std::map<Id, std::map<size_t, Id>> keep;
};

// Returns copies of those requests of `memory` whose lifespan overlaps `span`. The copies have new
// ids. With them, callers try out how a fusion's buffers would fit in memory.
MemCtrl CopyRequests(const MemCtrl& memory, Lifespan span);

// Requests the buffers that fusions need. Call Plan for each fusion, in the order of execution.
class BufferPlanner {
 public:
  // `leadingShifts` tells how many bytes must stay free in front of a tensor's tiles, and in front
  // of the whole tensor if it is preloaded.
  BufferPlanner(const TileContext& context, MemCtrl& memory, std::map<Id, uint8_t> leadingShifts)
      : context_(context), memory_(memory), leadingShifts_(std::move(leadingShifts)) {}

  // Returns false and logs the reason if the fusion has no operations or no tiles, or if a buffer
  // would be too large.
  bool Plan(const OpFusionConfig& fusion);

  // The id of each tensor's buffer, by the id of the tensor:
  // - If one fusion both computes and reads the tensor, this is the id of a memory request,
  //   even for a graph output. If this fusion runs tile by tile, the buffer only has room for one
  //   tile.
  // - Other graph outputs, graph inputs and constants have memory of their own. The id of this
  //   memory is the tensor's own id.
  // - For all other tensors, this is the id of a memory request with room for the whole tensor.
  // If the tensor is empty, kNoId stands in place of a memory request's id.
  std::map<Id, Id> tensorBuffers;
  std::vector<FusionBuffers> fusions;

 private:
  struct NewBuffer {
    std::string name;
    uint64_t size;                 // in bytes
    Lifespan lifespan;             // the layers during which the buffer is reserved
    uint32_t memoryType;           // a RequestType
    uint8_t freeBytesInFront = 0;  // how many bytes stay free in front of the data
  };
  // Returns the id of the buffer, or kNoId if its size is 0 or too large.
  Id Request(const NewBuffer& buffer);
  // Requests a buffer of `size` bytes that holds a layer's result as a whole.
  Id RequestTemporary(Id tensor, uint64_t size);
  // Requests a buffer of `size` bytes that holds one tile of a layer's result.
  Id RequestTile(Id tensor, uint64_t size);
  // Requests the ping or the pong buffers (see FusionBuffers). `bufferShapes` has their extents.
  void RequestStreamed(const char* pingOrPong, const std::map<Id, Shape>& bufferShapes,
                       std::map<Id, Id>& buffers);
  void RequestWholeTensor(Id tensor);
  void RequestInnerResults(const OpFusionConfig& fusion);
  void RequestKeptRows(const OpFusionConfig& fusion, FusionBuffers& buffers);
  void RequestPreloads(const OpFusionConfig& fusion, FusionBuffers& buffers);
  // Returns how many bytes must stay free in front of a tensor's data in a buffer for tiles or for
  // a preloaded tensor. Operations can ask for that.
  uint8_t GetFreeBytesInFront(Id tensor) const;

  const TileContext& context_;
  MemCtrl& memory_;
  const std::map<Id, uint8_t> leadingShifts_;
  Lifespan fusionLifespan_;        // all layers of the fusion that is being planned
  bool hasOnlyValidSizes_ = true;  // false once a buffer would be too large
};

}  // namespace quiren::kipu
