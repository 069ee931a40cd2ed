#pragma once

#include "proprietary/backends/kipu/tiles/TileContext.h"

namespace quiren::kipu {

// The buffer of a preloaded tensor, which is copied as a whole and not tile by tile.
struct PreloadBuffer {
  Id id = kNoId;
  // Whether the buffer is only reserved while the operation that reads it and the one before run.
  // Then the tensor has to be copied again for each tile.
  bool shortLifespan = false;
  bool prefersL1 = false;
};

// The ids of the buffers that one fusion (a group of layers that run together) has for itself, by
// tensor.
struct FusionBuffers {
  // Buffers for the tiles of streamed tensors, which are copied tile by tile. Tiles with an even
  // index use `ping`, the others `pong`, so that one tile can be copied while kernels work on
  // another.
  std::map<Id, Id> ping, pong;
  std::map<Id, PreloadBuffer> preload;
  // Buffers for rows that the next tile needs, too. The inner key is the dimension in which these
  // rows are counted.
  std::map<Id, std::map<size_t, Id>> keep;
};

// Returns a copy of `memory` that has only the requests whose lifespan overlaps `span`. With this
// copy, callers try out how a fusion's buffers would fit in memory.
MemCtrl CopyRequests(const MemCtrl& memory, Lifespan span);

// Requests the buffers that fusions need. Call Plan for each fusion, in the order of execution.
class BufferPlanner {
 public:
  // `leadingShifts` tells how many bytes must stay free in front of a tensor's buffer.
  BufferPlanner(const TileContext& context, MemCtrl& memory, std::map<Id, uint8_t> leadingShifts)
      : context_(context), memory_(memory), leadingShifts_(std::move(leadingShifts)) {}

  // Returns false and logs the reason if the fusion has no operations or no tiles, or if a buffer
  // would be too large.
  bool Plan(const OpFusionConfig& fusion);

  // The buffer of each tensor, named by the id of a memory request. It has room for the whole
  // tensor, or for one tile if the tensor is only used inside of a fusion that is cut. Graph
  // inputs, graph outputs and constants have memory of their own, so their entry is their own id.
  // But a graph output that its own fusion also reads has a memory request.
  std::map<Id, Id> tensorBuffers;
  std::vector<FusionBuffers> fusions;

 private:
  // Requests a buffer of `size` bytes that is reserved while the layers of `span` run. `type` is a
  // RequestType, and `leadingShift` is how many bytes stay free in front of the data. Returns kNoId
  // if `size` is 0, or if it is too large for a buffer.
  Id Request(const std::string& name, uint64_t size, Lifespan span, uint32_t type,
             uint8_t leadingShift);
  // Requests the ping or the pong buffers (see FusionBuffers). `pitches` has their extents.
  void RequestStreamed(const char* name, const std::map<Id, Shape>& pitches, std::map<Id, Id>& ids);
  void RequestWholeTensor(Id tensor);
  void RequestInnerResults(const OpFusionConfig& fusion);
  void RequestKeptRows(const OpFusionConfig& fusion);
  void RequestPreloads(const OpFusionConfig& fusion);
  uint8_t GetLeadingShift(Id tensor) const;

  const TileContext& context_;
  MemCtrl& memory_;
  const std::map<Id, uint8_t> leadingShifts_;
  Lifespan fusionSpan_;            // the layers of the fusion that is being planned
  bool hasOnlyValidSizes_ = true;  // false once a buffer would be too large
};

}  // namespace quiren::kipu
