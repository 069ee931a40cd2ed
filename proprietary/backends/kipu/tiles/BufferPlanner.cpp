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

// Returns the lifespan of memory that is reserved for `op` and for the operation before it in the
// fusion, if there is one. During the latter, the memory can be filled.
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

    // The rest of L2, and L1, can hold constants for a short lifespan.
    for (const uint32_t op : fusion.ops) {
      const uint64_t l1 = subtract(config.l1Capacity, used[op].l1),
                     l2 = subtract(config.l2Capacity, used[op].l2) - alwaysFreeL2;
      free_[op] = {GetUsablePart(l1, config.l1Alignment), GetUsablePart(l2, config.l2Alignment)};
    }
  }

  // Removes the constants from `preloads` for which there is no room. Kernels then read them where
  // they are.
  void Run(std::map<Id, PreloadBuffer>& preloads) {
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

  // Decides where a constant of `op` goes: to L2 for the whole fusion; if that is full, to L1 or L2
  // for a short lifespan. Returns false if there is no room for it, or if it is too large to be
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

  // Takes `size` bytes of L1 or L2 during the first and the last layer of a short lifespan. Returns
  // false if one of them has too little left.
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
  fusionSpan_ = MakeLifespan(*first, *last);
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
  RequestKeptRows(fusion);
  // Preloaded tensors are copied as a whole, to or from a second buffer.
  RequestPreloads(fusion);
  return hasOnlyValidSizes_;
}

Id BufferPlanner::Request(const std::string& name, uint64_t size, Lifespan span, uint32_t type,
                          uint8_t leadingShift) {
  if (size == 0) return kNoId;
  if (size > std::numeric_limits<uint32_t>::max()) {
    LogError("[KPIU Tiling] no buffer has room for {}, {} bytes", name, size);
    hasOnlyValidSizes_ = false;
    return kNoId;
  }
  return memory_.CreateMemoryRequest(size, span.first, span.last, type, kReadWrite, name,
                                     leadingShift);
}

// Returns the kind of memory that buffers for streamed tensors get. `preference` is the value of
// the setting for that.
static uint32_t GetMemoryForStreamed(uint64_t preference) {
  constexpr uint64_t kPrefersL1 = 1, kPrefersL2 = 2;
  if (preference == kPrefersL1) return kL1First;
  if (preference == kPrefersL2) return kL2ThenL1;
  return kDramOnly;
}

// Requests buffers for streamed tensors, which are copied tile by tile, to or from these buffers.
// `pitches` has the extents of each tensor's buffer, and `ids` gets the buffers. This is called
// twice for a fusion, because two buffers take turns: one ("ping") for tiles with an even index,
// the other ("pong") for the rest.
void BufferPlanner::RequestStreamed(const char* name, const std::map<Id, Shape>& pitches,
                                    std::map<Id, Id>& ids) {
  const uint32_t type = GetMemoryForStreamed(context_.keys.pingPongPreference);
  for (const auto& [tensor, pitch] : pitches) {
    // The leading shift is how many bytes stay free in front of the data. Operations can ask for
    // that.
    ids[tensor] =
        Request(fmt::format("FUSION_{}_{}_TID_{}", fusions.size() - 1, name, tensor),
                context_.GetByteSize(pitch, tensor), fusionSpan_, type, GetLeadingShift(tensor));
  }
}

// Requests a buffer for a whole tensor that one fusion, a group of operations that run together,
// computes and others read. Both the fusion that computes the tensor and those that read it call
// this; the first call requests the buffer, and the others make it last longer.
void BufferPlanner::RequestWholeTensor(Id tensor) {
  const NetworkInfo& network = context_.network;
  // Inputs, outputs and constants of the graph need no request, since they have memory of their
  // own. Its id is that of the tensor.
  if (!network.IsIntermediate(tensor)) {
    tensorBuffers.try_emplace(tensor, tensor);
    return;
  }

  if (tensorBuffers.count(tensor) == 0) {
    const uint64_t size = context_.GetByteSize(network.GetShape(tensor), tensor);
    const Lifespan span = memory_.GetLayerSpan(network.GetProducer(tensor));
    const auto memoryType = size < context_.keys.tempL1Threshold ? kL1First : kL2First;
    tensorBuffers[tensor] = Request(fmt::format("TID_{}_TEMPORARY", tensor), size, span, memoryType,
                                    /*leadingShift=*/0);
  }

  // The tensor is filled or read tile by tile, so its memory has to be reserved as long as any
  // operation of the fusion runs. An empty tensor has no buffer.
  const Id buffer = tensorBuffers.at(tensor);
  if (buffer != kNoId) {
    memory_.ExtendMemoryLifespan(buffer, fusionSpan_.first, fusionSpan_.last);
  }
}

// Requests buffers for the results that the operations of a fusion, which run together, pass to
// each other. If the fusion runs tile by tile, each buffer only needs room for one tile.
void BufferPlanner::RequestInnerResults(const OpFusionConfig& fusion) {
  const bool runsByTile = fusion.tiledIO;
  for (const uint32_t op : fusion.ops) {
    for (const Id tensor : context_.network.GetLayerOutputs(op)) {
      if (Contains(fusion.outputs, tensor)) continue;
      const uint64_t size = context_.GetByteSize(fusion.opShapes.at(tensor), tensor);
      const Lifespan span = memory_.GetLayerSpan(op);
      if (runsByTile) {
        // In front of a tile, the operations can ask for bytes that stay free: the leading shift.
        tensorBuffers[tensor] = Request(fmt::format("TID_{}_TILE", tensor), size, span, kL1First,
                                        GetLeadingShift(tensor));
      } else {
        const auto type = size < context_.keys.tempL1Threshold ? kL1First : kL2First;
        tensorBuffers[tensor] =
            Request(fmt::format("TID_{}_TEMPORARY", tensor), size, span, type, /*leadingShift=*/0);
      }
    }
  }
}

// Requests buffers for rows that one tile keeps for the next, because sliding windows that begin in
// one tile reach into the other.
void BufferPlanner::RequestKeptRows(const OpFusionConfig& fusion) {
  const uint32_t memoryType = context_.keys.keepsInL1First ? kL1First : kL2First;
  // `fusion` tells which rows are kept. The ids of the buffers go to the last entry of the member
  // `fusions`, which Plan has added for this fusion.
  std::map<Id, std::map<size_t, Id>>& keptRowBuffers = fusions.back().keep;
  for (const auto& [tensor, keptRows] : fusion.saveDataSizes) {
    // `keptRows` has the number of rows for each dimension, and 0 where none are kept.
    for (size_t d = 0; d < keptRows.size(); ++d) {
      if (keptRows[d] == 0) continue;
      // In the other dimensions, the buffer is as large as that of a tile.
      Shape shape = fusion.opShapes.at(tensor);
      shape[d] = keptRows[d];
      const uint64_t size = context_.GetByteSize(shape, tensor);
      keptRowBuffers[tensor][d] = Request(fmt::format("TID_{}_KEEP_{}", tensor, d), size,
                                          fusionSpan_, memoryType, /*leadingShift=*/0);
    }
  }
}

// Returns the kind of memory that a buffer for a preloaded tensor gets. `preference` is the value
// of the setting for that: the kind for L1, L2 or DRAM. Other values mean L2.
static uint32_t GetMemoryForPreload(const PreloadBuffer& buffer, uint64_t preference) {
  if (buffer.prefersL1) return kL1First;
  const bool isValid = preference >= kL1First && preference <= kDramOnly;
  return isValid ? static_cast<uint32_t>(preference) : uint32_t{kL2First};
}

// Returns the tensors that a fusion, a group of layers that run together, copies as a whole and not
// tile by tile. Decides for each one whether its buffer should lie in L1, and how long the buffer
// is reserved. `fusionSpan` are the layers of the fusion.
static std::map<Id, PreloadBuffer> ChoosePreloads(const TileContext& context, const MemCtrl& memory,
                                                  const OpFusionConfig& fusion,
                                                  Lifespan fusionSpan) {
  // Proprietary constants are those that operations made for themselves. With `reusesPreloads`,
  // they are copied again for each tile, so that other buffers can use the memory in between.
  const bool copiesConstantsForEachTile = context.keys.reusesPreloads;
  std::map<Id, PreloadBuffer> preloads;
  bool hasProprietaryConsts = false;
  for (const auto& [tensor, size] : fusion.preloadSizes) {
    PreloadBuffer& buffer = preloads[tensor];
    if (context.network.IsProprietaryConst(tensor)) {
      hasProprietaryConsts = true;
      buffer.shortLifespan = copiesConstantsForEachTile;
    } else {
      buffer.prefersL1 = context.keys.fusionIOToL1;
    }
  }

  // Without `reusesPreloads`, the free memory decides how long the buffers of proprietary constants
  // are reserved. Constants for which there is no room are removed from `preloads`.
  if (hasProprietaryConsts && !copiesConstantsForEachTile) {
    ConstantChooser(context, CopyRequests(memory, fusionSpan), fusion).Run(preloads);
  }
  return preloads;
}

// Requests buffers for "preloaded" tensors, which a fusion, a group of layers that run together,
// copies as a whole and not tile by tile.
void BufferPlanner::RequestPreloads(const OpFusionConfig& fusion) {
  // The buffers go to the last entry of the member `fusions`, which Plan has added for this fusion.
  std::map<Id, PreloadBuffer>& preloads = fusions.back().preload;
  preloads = ChoosePreloads(context_, memory_, fusion, fusionSpan_);
  for (auto& [tensor, buffer] : preloads) {
    // Most buffers are reserved as long as the fusion runs. One with a short lifespan is only
    // reserved for the layer that reads the tensor, and for the one before, when it can be filled.
    Lifespan span = fusionSpan_;
    if (buffer.shortLifespan) {
      span = GetShortLifespan(fusion, context_.network.GetOwnerLayer(tensor));
    }
    const uint64_t size = fusion.preloadSizes.at(tensor);
    const uint32_t memoryType = GetMemoryForPreload(buffer, context_.keys.preloadPreference);
    // The leading shift is how many bytes stay free in front of the data.
    buffer.id = Request(fmt::format("TID_{}_PRELOAD", tensor), size, span, memoryType,
                        GetLeadingShift(tensor));
  }
}

uint8_t BufferPlanner::GetLeadingShift(Id tensor) const {
  const auto found = leadingShifts_.find(tensor);
  return found == leadingShifts_.end() ? 0 : found->second;
}

}  // namespace quiren::kipu
