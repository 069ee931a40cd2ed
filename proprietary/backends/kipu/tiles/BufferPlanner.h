#pragma once

#include "proprietary/backends/kipu/tiles/TileContext.h"

namespace quiren::kipu {

// For a tensor that is brought in whole.
struct PreloadBuffer {
  Id id = kNoId;
  bool shortLifespan = false;  // it comes anew for each tile, while the operation before runs
  bool prefersL1 = false;
};

// The requests behind the tensors of one fusion.
struct FusionBuffers {
  std::map<Id, Id> ping, pong;  // of tiles with an even and with an odd number
  std::map<Id, PreloadBuffer> preload;
  std::map<Id, std::map<size_t, Id>> keep;  // by dimension: rows for the next tile
};

// What is alive in a span of layers, in a book of its own: to try things out, without a look at the
// whole network.
MemCtrl CopyRequests(const MemCtrl& memory, Lifespan span);

// Asks for the buffers of fusions, in their order.
class BufferPlanner {
 public:
  // `leadingShifts`: bytes that operations want to have in front of a tensor.
  BufferPlanner(const TileContext& context, MemCtrl& memory, std::map<Id, uint8_t> leadingShifts)
      : context_(context), memory_(memory), shifts_(std::move(leadingShifts)) {}

  // Some of the operations' own constants stay where they are. False, and the reason in the
  // log, when the fusion has no tiles, or needs more than a buffer can have.
  bool Plan(const OpFusionConfig& fusion);

  // Of whole tensors, and of those that only one fusion knows. Graph inputs, graph outputs and
  // constants stand for themselves.
  std::map<Id, Id> tensorBuffers;
  std::vector<FusionBuffers> fusions;

 private:
  // Nothing is asked for when there is nothing to hold.
  Id Request(const std::string& name, uint64_t size, Lifespan span, uint32_t type, uint8_t shift);
  void RequestStreamed(const char* name, const std::map<Id, Shape>& pitches, std::map<Id, Id>& ids);
  void RequestShared(Id tensor);
  void RequestInner(const OpFusionConfig& fusion);
  void RequestKept(const OpFusionConfig& fusion);
  void RequestPreloads(const OpFusionConfig& fusion);
  uint8_t GetShift(Id tensor) const;

  const TileContext& context_;
  MemCtrl& memory_;
  const std::map<Id, uint8_t> shifts_;
  Lifespan span_;  // of the fusion
  bool isSound_ = true;
};

}  // namespace quiren::kipu
