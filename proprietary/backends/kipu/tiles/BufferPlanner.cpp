#include "proprietary/backends/kipu/tiles/BufferPlanner.h"

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "proprietary/backends/kipu/MemoryPlan.h"

namespace quiren::kipu {
namespace {

// Returns the lifespan that begins and ends with these two operations, whichever comes first.
Lifespan MakeLifespan(uint32_t a, uint32_t b) {
  return {static_cast<int32_t>(std::min(a, b)), static_cast<int32_t>(std::max(a, b))};
}

// Returns the lifespan of a buffer that `op` reads, and that can be filled while the operation
// before `op` runs. The lifespan includes both operations, or only `op` if it is the first one of
// the fusion.
Lifespan GetShortLifespan(const OpFusionConfig& fusion, uint32_t op) {
  const auto found = std::find(fusion.ops.begin(), fusion.ops.end(), op);
  return MakeLifespan(op, found == fusion.ops.begin() ? op : *std::prev(found));
}

// Decides which proprietary constants of a fusion are preloaded (copied to memory on the chip), and
// whether their buffers are reserved as long as the fusion runs or only for a short lifespan. That
// depends on how much of L1 and L2 is free. Proprietary constants are those that operations made
// for themselves.
class ConstantChooser {
 public:
  // `memory` holds the requests that are alive while the fusion runs.
  ConstantChooser(const TileContext& context, const MemCtrl& memory, const OpFusionConfig& fusion)
      : context_(context), fusion_(fusion) {
    const KIPURuntimeConfig& config = context.config;
    const std::vector<LayerMemory> used =
        GetMemoryByLayer(memory, RunMemoryPlan(memory, config.l1Capacity, config.l2Capacity));
    const auto subtract = [](uint64_t a, uint64_t b) { return a - std::min(a, b); };

    // What is free in L2 during all operations can hold constants for the whole fusion.
    uint64_t alwaysFreeL2 = config.l2Capacity;
    for (const uint32_t op : fusion.ops) {
      alwaysFreeL2 = std::min(alwaysFreeL2, subtract(config.l2Capacity, used[op].l2));
    }
    sharedL2_ = GetUsablePart(alwaysFreeL2, config.l2Alignment);

    // Find out how much memory is free while each operation runs. Constants with a short lifespan
    // can use it. In L2, `alwaysFreeL2` doesn't count, since it is for constants that stay there
    // for the whole fusion.
    for (const uint32_t op : fusion.ops) {
      const uint64_t l1 = subtract(config.l1Capacity, used[op].l1),
                     l2 = subtract(config.l2Capacity, used[op].l2) - alwaysFreeL2;
      free_[op] = {GetUsablePart(l1, config.l1Alignment), GetUsablePart(l2, config.l2Alignment)};
    }
  }

  // Sets `shortLifespan` and `prefersL1` of each proprietary constant in `preloads`. Removes the
  // constants for which FindRoom() returns false. Kernels then read these where they are.
  void PlaceConstants(std::map<Id, PreloadBuffer>& preloads) {
    for (const uint32_t op : fusion_.ops) {
      for (const Id tensor : context_.network.GetProprietaryConsts(op)) {
        PreloadBuffer* buffer = FindValue(preloads, tensor);
        if (buffer && !FindRoom(op, fusion_.preloadSizes.at(tensor), *buffer)) {
          preloads.erase(tensor);
        }
      }
    }
  }

 private:
  // Returns 80 % of the free memory, aligned down.
  static uint64_t GetUsablePart(uint64_t size, uint32_t alignment) {
    return size * 8 / 10 / alignment * alignment;
  }

  // Looks for room for a constant of `op`: first in the part of L2 that is free during the whole
  // fusion, then in memory that is free for a short lifespan, in L1 or else in L2. Returns false if
  // there is no room, or if only a short lifespan is left and the constant is too large to be
  // copied again for each tile.
  bool FindRoom(uint32_t op, uint64_t size, PreloadBuffer& buffer) {
    const uint64_t l1Size = AlignTo(size, context_.config.l1Alignment),
                   l2Size = AlignTo(size, context_.config.l2Alignment);
    if (l2Size <= sharedL2_) {
      sharedL2_ -= l2Size;
      return true;
    }

    if (std::max(l1Size, l2Size) > context_.keys.maxReusePreload) return false;
    const Lifespan span = GetShortLifespan(fusion_, op);
    buffer.shortLifespan = true;
    buffer.prefersL1 = TakeFree(span, &LayerMemory::l1, l1Size);
    return buffer.prefersL1 || TakeFree(span, &LayerMemory::l2, l2Size);
  }

  // Takes `size` bytes of L1 or L2 for a constant with a short lifespan: while the operation that
  // reads it runs, and the one before it in the fusion, if any. `span` has the indices of these two
  // operations. Returns false if too little memory is free during one of them.
  bool TakeFree(Lifespan span, uint64_t LayerMemory::* level, uint64_t size) {
    uint64_t &first = free_[span.first].*level, &last = free_[span.last].*level;
    if (std::min(first, last) < size) return false;
    first -= size;
    if (span.first != span.last) last -= size;
    return true;
  }

  const TileContext& context_;
  const OpFusionConfig& fusion_;
  std::map<uint32_t, LayerMemory> free_;  // free bytes during each operation, without `sharedL2_`
  uint64_t sharedL2_ = 0;                 // free bytes of L2 during the whole fusion
};

}  // namespace

MemCtrl CopyRequests(const MemCtrl& memory, Lifespan span) {
  MemCtrl copy(memory.GetNetwork(), memory.GetConfig());
  for (const auto& [id, request] : memory.GetRequests()) {
    if (request.last < span.first || request.first > span.last) continue;
    copy.CreateMemoryRequest(request.size, request.first, request.last, request.type,
                             request.access, request.name, request.leadingShift);
  }
  return copy;
}

// Requests all buffers that a fusion, a group of operations that run together tile by tile, needs:
// for its inputs and outputs, for results that its operations pass to each other, and for rows that
// one tile keeps for the next. Returns false if the fusion has no operations or no tiles, or if a
// buffer would be too large.
bool BufferPlanner::Plan(const OpFusionConfig& fusion) {
  if (fusion.ops.empty() || fusion.tileJobs.empty()) {
    LogError("[KPIU Tiling] Illegal OpFusionConfig configuration. Layer List={}  Tile Size={}",
             JoinInts(fusion.ops), fusion.tileJobs.size());
    return false;
  }

  // Many buffers are reserved as long as the fusion runs, that is, from its first layer to its last
  // one.
  const auto [first, last] = std::minmax_element(fusion.ops.begin(), fusion.ops.end());
  fusionLifespan_ = MakeLifespan(*first, *last);
  FusionBuffers& buffers = fusions.emplace_back();

  // Streamed tensors are copied tile by tile between the memory of the whole tensor, requested
  // below, and two buffers for tiles, which take turns.
  RequestStreamed("PING", fusion.pingPitches, buffers.ping);
  RequestStreamed("PONG", fusion.pongPitches, buffers.pong);

  // Each input and output of the fusion has memory for the whole tensor, even if it is streamed.
  for (const Id tensor : fusion.inputs) RequestWholeTensor(tensor);
  for (const Id tensor : fusion.outputs) RequestWholeTensor(tensor);

  // Results that the operations pass to each other, and rows that one tile keeps for the next.
  RequestInnerResults(fusion);
  RequestKeptRows(fusion, buffers);
  // Each preloaded tensor has a second buffer, in which kernels read or write it. An input is
  // copied as a whole from its first buffer to the second one. An output is copied from the second
  // buffer to the first one.
  RequestPreloads(fusion, buffers);
  return hasOnlyValidSizes_;
}

// Requests a buffer, which gets its memory later, when all requests are known. Returns the id of
// the buffer, or kNoId if its size is 0 or too large.
Id BufferPlanner::Request(const NewBuffer& buffer) {
  if (buffer.size == 0) return kNoId;
  if (buffer.size > std::numeric_limits<uint32_t>::max()) {
    LogError("[KPIU Tiling] no buffer has room for {}, {} bytes", buffer.name, buffer.size);
    hasOnlyValidSizes_ = false;
    return kNoId;
  }
  return memory_.CreateMemoryRequest(buffer.size, buffer.lifespan.first, buffer.lifespan.last,
                                     buffer.memoryType, kReadWrite, buffer.name,
                                     buffer.freeBytesInFront);
}

// Requests a buffer of `size` bytes that holds a result of a layer as a whole. The buffer is
// reserved at least from this layer to the last one that reads any of its results.
Id BufferPlanner::RequestTemporary(Id tensor, uint64_t size) {
  // Small results should lie in L1, and large ones in L2.
  const uint32_t memoryType = size < context_.keys.tempL1Threshold ? kL1First : kL2First;
  return Request({.name = fmt::format("TID_{}_TEMPORARY", tensor),
                  .size = size,
                  .lifespan = memory_.GetLayerSpan(context_.network.GetProducer(tensor)),
                  .memoryType = memoryType});
}

// Requests a buffer of `size` bytes that holds one tile of a layer's result. The buffer is reserved
// from this layer to the last one that reads any of its results.
Id BufferPlanner::RequestTile(Id tensor, uint64_t size) {
  return Request({.name = fmt::format("TID_{}_TILE", tensor),
                  .size = size,
                  .lifespan = memory_.GetLayerSpan(context_.network.GetProducer(tensor)),
                  .memoryType = kL1First,
                  // Operations can ask for free bytes in front of their results.
                  .freeBytesInFront = GetFreeBytesInFront(tensor)});
}

// Returns the RequestType for the buffers of streamed tensors. `preference` is the value of the
// setting for that.
static uint32_t GetMemoryForStreamed(uint64_t preference) {
  constexpr uint64_t kPrefersL1 = 1, kPrefersL2 = 2;
  if (preference == kPrefersL1) return kL1First;
  if (preference == kPrefersL2) return kL2ThenL1;
  return kDramOnly;
}

// Requests a buffer for each streamed tensor, which is copied tile by tile, to or from this buffer.
// The tensor has two such buffers: "PING" for tiles with an even index, and "PONG" for the others.
// `pingOrPong` tells which of them to request. `bufferShapes` has the extents of the buffers, and
// `buffers` gets their ids, both by tensor.
void BufferPlanner::RequestStreamed(const char* pingOrPong, const std::map<Id, Shape>& bufferShapes,
                                    std::map<Id, Id>& buffers) {
  const uint32_t memoryType = GetMemoryForStreamed(context_.keys.pingPongPreference);
  const size_t fusionIndex = fusions.size() - 1;
  for (const auto& [tensor, shape] : bufferShapes) {
    buffers[tensor] =
        Request({.name = fmt::format("FUSION_{}_{}_TID_{}", fusionIndex, pingOrPong, tensor),
                 .size = context_.GetByteSize(shape, tensor),
                 .lifespan = fusionLifespan_,
                 .memoryType = memoryType,
                 // Operations can ask for free bytes in front of their results.
                 .freeBytesInFront = GetFreeBytesInFront(tensor)});
  }
}

// Requests a buffer for an input or output of a fusion, a group of operations that run together.
// The fusion that computes the tensor and those that read it use the same buffer. So this function
// is called several times for a tensor, but only the first call requests the buffer.
void BufferPlanner::RequestWholeTensor(Id tensor) {
  // Inputs, outputs and constants of the graph have memory of their own, which has the tensor's id.
  const NetworkInfo& network = context_.network;
  if (!network.IsIntermediate(tensor)) {
    tensorBuffers.try_emplace(tensor, /*buffer=*/tensor);
    return;
  }

  const bool isRequested = tensorBuffers.count(tensor) != 0;
  if (!isRequested) {
    const uint64_t size = context_.GetByteSize(network.GetShape(tensor), tensor);
    tensorBuffers[tensor] = RequestTemporary(tensor, size);
  }

  // All operations of the fusion run once for each tile. So the buffer is in use from the first to
  // the last of them, even if only one reads or writes the tensor.
  const Id buffer = tensorBuffers.at(tensor);
  const bool hasBuffer = buffer != kNoId;  // false if the tensor is empty or too large
  if (hasBuffer) {
    memory_.ExtendMemoryLifespan(buffer, fusionLifespan_.first, fusionLifespan_.last);
  }
}

// Requests buffers for the results that the operations of a fusion, which run together, pass to
// each other. If the fusion runs tile by tile, each buffer only needs room for one tile.
void BufferPlanner::RequestInnerResults(const OpFusionConfig& fusion) {
  const bool runsByTile = fusion.tiledIO;
  for (const uint32_t op : fusion.ops) {
    for (const Id tensor : context_.network.GetLayerOutputs(op)) {
      // Plan() has requested the buffers of the fusion's outputs already.
      if (Contains(fusion.outputs, tensor)) continue;
      const Shape& bufferShape = fusion.opShapes.at(tensor);
      const uint64_t size = context_.GetByteSize(bufferShape, tensor);
      tensorBuffers[tensor] =
          runsByTile ? RequestTile(tensor, size) : RequestTemporary(tensor, size);
    }
  }
}

// Requests buffers for the last rows of a tile, which are kept for the next tile, because sliding
// windows that begin in one tile reach into the other.
void BufferPlanner::RequestKeptRows(const OpFusionConfig& fusion, FusionBuffers& buffers) {
  const uint32_t memoryType = context_.keys.keepsInL1First ? kL1First : kL2First;
  for (const auto& [tensor, keptRows] : fusion.saveDataSizes) {
    // `keptRows[d]` tells how much of a tile is kept along dimension `d`. For example, it is 2 if
    // `d` is the height of an image, and the last 2 rows of a tile are kept.
    for (size_t d = 0; d < keptRows.size(); ++d) {
      if (keptRows[d] == 0) continue;
      // The buffer for the kept rows has the extents of a tile's buffer, except in dimension `d`.
      const Shape& tileShape = fusion.opShapes.at(tensor);
      Shape keptShape = tileShape;
      keptShape[d] = keptRows[d];
      buffers.keep[tensor][d] = Request({.name = fmt::format("TID_{}_KEEP_{}", tensor, d),
                                         .size = context_.GetByteSize(keptShape, tensor),
                                         .lifespan = fusionLifespan_,
                                         .memoryType = memoryType});
    }
  }
}

// Returns the RequestType for the buffer of a preloaded tensor. Unless the buffer prefers L1, this
// is `preference`, the value of a setting: kL1First, kL2First or kDramOnly. Other values mean
// kL2First.
static uint32_t GetMemoryForPreload(const PreloadBuffer& buffer, uint64_t preference) {
  if (buffer.prefersL1) return kL1First;
  const bool isValid = preference >= kL1First && preference <= kDramOnly;
  return isValid ? static_cast<uint32_t>(preference) : uint32_t{kL2First};
}

// Decides how long the buffers of proprietary constants are reserved, and can let these buffers
// prefer L1. Proprietary constants are those that operations made for themselves. If there is no
// room for a constant, this function can remove it from `preloads`.
static void ChooseConstantBuffers(const TileContext& context, const MemCtrl& memory,
                                  const OpFusionConfig& fusion, Lifespan fusionLifespan,
                                  std::map<Id, PreloadBuffer>& preloads) {
  // With the setting `reusesPreloads`, the buffers of proprietary constants are only reserved for a
  // short time. Other buffers can then reuse their memory, but the constants have to be copied
  // again for each tile.
  if (context.keys.reusesPreloads) {
    for (auto& [tensor, buffer] : preloads) {
      buffer.shortLifespan = context.network.IsProprietaryConst(tensor);
    }
    return;
  }
  // Without `reusesPreloads`, find out how much memory is free while the fusion runs, and look for
  // room for each proprietary constant there.
  const MemCtrl requests = CopyRequests(memory, fusionLifespan);
  ConstantChooser(context, requests, fusion).PlaceConstants(preloads);
}

// Lists the tensors that a fusion, a group of layers that run together, copies as a whole and not
// tile by tile. The result tells where the buffer of each tensor should lie, and how long it is
// reserved, but the buffers aren't requested yet.
static std::map<Id, PreloadBuffer> ChoosePreloads(const TileContext& context, const MemCtrl& memory,
                                                  const OpFusionConfig& fusion,
                                                  Lifespan fusionLifespan) {
  std::map<Id, PreloadBuffer> preloads;
  bool hasProprietaryConsts = false;
  for (const auto& [tensor, size] : fusion.preloadSizes) {
    const bool isProprietaryConst = context.network.IsProprietaryConst(tensor);
    hasProprietaryConsts |= isProprietaryConst;
    // With the setting `fusionIOToL1`, the buffers of preloaded tensors prefer L1. This doesn't
    // apply to proprietary constants, which operations made for themselves.
    preloads[tensor].prefersL1 = !isProprietaryConst && context.keys.fusionIOToL1;
  }
  if (hasProprietaryConsts) {
    ChooseConstantBuffers(context, memory, fusion, fusionLifespan, preloads);
  }
  return preloads;
}

// Requests buffers for the preloaded tensors of a fusion, a group of layers that run together.
// Preloaded tensors are copied as a whole, not tile by tile. The ids of the buffers go to
// `buffers.preload`.
void BufferPlanner::RequestPreloads(const OpFusionConfig& fusion, FusionBuffers& buffers) {
  buffers.preload = ChoosePreloads(context_, memory_, fusion, fusionLifespan_);
  for (auto& [tensor, buffer] : buffers.preload) {
    Lifespan lifespan = fusionLifespan_;
    if (buffer.shortLifespan) {
      // Reserve the buffer only while two layers run: `reader`, and the layer before `reader` in
      // the fusion, if any. The tensor can be copied to the buffer while that earlier layer runs.
      const int32_t reader = context_.network.GetOwnerLayer(tensor);
      lifespan = GetShortLifespan(fusion, reader);
    }
    buffer.id = Request({.name = fmt::format("TID_{}_PRELOAD", tensor),
                         .size = fusion.preloadSizes.at(tensor),
                         .lifespan = lifespan,
                         .memoryType = GetMemoryForPreload(buffer, context_.keys.preloadPreference),
                         // Operations can ask for free bytes in front of their results.
                         .freeBytesInFront = GetFreeBytesInFront(tensor)});
  }
}

uint8_t BufferPlanner::GetFreeBytesInFront(Id tensor) const {
  const auto found = leadingShifts_.find(tensor);
  return found == leadingShifts_.end() ? 0 : found->second;
}

}  // namespace quiren::kipu
