#include "proprietary/backends/kipu/tiles/BufferPlanner.h"

#include "common/Log.h"
#include "proprietary/backends/kipu/MemoryPlan.h"

namespace quiren::kipu {
namespace {

Lifespan Join(uint32_t a, uint32_t b) {
  return {static_cast<int32_t>(std::min(a, b)), static_cast<int32_t>(std::max(a, b))};
}

// While the operation runs, and the one before it in the fusion.
Lifespan GetShortLifespan(const OpFusionConfig& fusion, uint32_t op) {
  const auto found = std::find(fusion.ops.begin(), fusion.ops.end(), op);
  return Join(op, found == fusion.ops.begin() ? op : *std::prev(found));
}

// Chooses which of the operations' constants are brought in, and for how long, by what the
// requests so far leave free.
class ConstantChooser {
 public:
  // `memory` has what is alive while the fusion runs.
  ConstantChooser(const TileContext& context, const MemCtrl& memory, const OpFusionConfig& fusion)
      : context_(context), fusion_(fusion) {
    const KIPURuntimeConfig& config = context.config;
    const std::vector<LayerMemory> used =
        GetMemoryByLayer(memory, RunMemoryPlan(memory, config.l1Capacity, config.l2Capacity));
    const auto subtract = [](uint64_t a, uint64_t b) { return a - std::min(a, b); };
    sharedL2_ = config.l2Capacity;
    for (const uint32_t op : fusion.ops) {
      free_[op] = {subtract(config.l1Capacity, used[op].l1),
                   subtract(config.l2Capacity, used[op].l2)};
      sharedL2_ = std::min(sharedL2_, free_[op].l2);
    }
    for (auto& [op, free] : free_) {
      free = {Reserve(free.l1, config.l1Alignment),
              Reserve(free.l2 - sharedL2_, config.l2Alignment)};
    }
    sharedL2_ = Reserve(sharedL2_, config.l2Alignment);
  }

  void Run(std::map<Id, PreloadBuffer>& preloads) {
    for (const uint32_t op : fusion_.ops) {
      for (const Id tensor : context_.network.GetProprietaryConsts(op)) {
        PreloadBuffer* buffer = Find(preloads, tensor);
        if (buffer && !Choose(op, fusion_.preloadSizes.at(tensor), *buffer)) preloads.erase(tensor);
      }
    }
  }

 private:
  static uint64_t AlignUp(uint64_t size, uint32_t alignment) {
    return (size + alignment - 1) / alignment * alignment;
  }
  // Some is left for others.
  static uint64_t Reserve(uint64_t size, uint32_t alignment) {
    return size * 8 / 10 / alignment * alignment;
  }

  // False: it stays where it is.
  bool Choose(uint32_t op, uint64_t size, PreloadBuffer& buffer) {
    const uint64_t l1 = AlignUp(size, context_.config.l1Alignment),
                   l2 = AlignUp(size, context_.config.l2Alignment);
    if (l2 <= sharedL2_) {
      sharedL2_ -= l2;
      return true;
    }
    if (std::max(l1, l2) > context_.keys.maxReusePreload) return false;
    const Lifespan span = GetShortLifespan(fusion_, op);
    buffer.shortLifespan = true;
    buffer.prefersL1 = Take(span, &LayerMemory::l1, l1);
    return buffer.prefersL1 || Take(span, &LayerMemory::l2, l2);
  }

  bool Take(Lifespan span, uint64_t LayerMemory::*level, uint64_t size) {
    uint64_t &first = free_[span.first].*level, &last = free_[span.last].*level;
    if (std::min(first, last) < size) return false;
    first -= size;
    if (span.first != span.last) last -= size;
    return true;
  }

  const TileContext& context_;
  const OpFusionConfig& fusion_;
  std::map<uint32_t, LayerMemory> free_;  // by operation, beyond what all of them have
  uint64_t sharedL2_ = 0;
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

bool BufferPlanner::Plan(const OpFusionConfig& fusion) {
  if (fusion.ops.empty() || fusion.tileJobs.empty()) {
    LogError("[KPIU Tiling] Illegal OpFusionConfig configuration. Layer List={}  Tile Size={}",
             JoinInts(fusion.ops), fusion.tileJobs.size());
    return false;
  }
  const auto [first, last] = std::minmax_element(fusion.ops.begin(), fusion.ops.end());
  span_ = Join(*first, *last);
  FusionBuffers& buffers = fusions.emplace_back();
  RequestStreamed("PING", fusion.pingPitches, buffers.ping);
  RequestStreamed("PONG", fusion.pongPitches, buffers.pong);
  for (const Id tensor : fusion.inputs) RequestShared(tensor);
  for (const Id tensor : fusion.outputs) RequestShared(tensor);
  RequestInner(fusion);
  RequestKept(fusion);
  RequestPreloads(fusion);
  return isSound_;
}

Id BufferPlanner::Request(const std::string& name, uint64_t size, Lifespan span, uint32_t type,
                          uint8_t shift) {
  if (size == 0) return kNoId;
  if (size > std::numeric_limits<uint32_t>::max()) {
    LogError("[KPIU Tiling] no buffer has room for {}, {} bytes", name, size);
    isSound_ = false;
    return kNoId;
  }
  return memory_.CreateMemoryRequest(size, span.first, span.last, type, kReadWrite, name, shift);
}

void BufferPlanner::RequestStreamed(const char* name, const std::map<Id, Shape>& pitches,
                                    std::map<Id, Id>& ids) {
  const uint64_t preference = context_.keys.pingPongPreference;
  const uint32_t type = preference == 1 ? kL1First : preference == 2 ? kL2ThenL1 : kDramOnly;
  for (const auto& [tensor, pitch] : pitches) {
    ids[tensor] = Request(fmt::format("FUSION_{}_{}_TID_{}", fusions.size() - 1, name, tensor),
                          context_.GetByteSize(pitch, tensor), span_, type, GetShift(tensor));
  }
}

// What several fusions know lies somewhere as a whole, without gaps.
void BufferPlanner::RequestShared(Id tensor) {
  const NetworkInfo& network = context_.network;
  const auto [found, isNew] = tensorBuffers.try_emplace(tensor, tensor);
  if (!network.IsIntermediate(tensor)) return;
  if (isNew) {
    const uint64_t size = context_.GetByteSize(network.GetShape(tensor), tensor);
    found->second = Request(fmt::format("TID_{}_TEMPORARY", tensor), size,
                            memory_.GetLayerSpan(network.GetProducer(tensor)),
                            size < context_.keys.tempL1Threshold ? kL1First : kL2First, 0);
  }
  // While one tile is copied, operations behind its producer run for the next.
  if (found->second != kNoId) {
    memory_.ExtendMemoryLifespan(found->second, span_.first, span_.last);
  }
}

// What the fusion's operations make for each other.
void BufferPlanner::RequestInner(const OpFusionConfig& fusion) {
  for (const uint32_t op : fusion.ops) {
    for (const Id tensor : context_.network.GetLayerOutputs(op)) {
      if (Contains(fusion.outputs, tensor)) continue;
      const uint64_t size = context_.GetByteSize(fusion.opShapes.at(tensor), tensor);
      const bool isTile = fusion.tiledIO;
      tensorBuffers[tensor] =
          Request(fmt::format("TID_{}_{}", tensor, isTile ? "TILE" : "TEMPORARY"), size,
                  memory_.GetLayerSpan(op),
                  isTile || size < context_.keys.tempL1Threshold ? kL1First : kL2First,
                  isTile ? GetShift(tensor) : 0);
    }
  }
}

void BufferPlanner::RequestKept(const OpFusionConfig& fusion) {
  for (const auto& [tensor, rows] : fusion.saveDataSizes) {
    for (size_t d = 0; d < rows.size(); ++d) {
      if (rows[d] == 0) continue;
      Shape shape = fusion.opShapes.at(tensor);
      shape[d] = rows[d];
      fusions.back().keep[tensor][d] =
          Request(fmt::format("TID_{}_KEEP_{}", tensor, d), context_.GetByteSize(shape, tensor),
                  span_, context_.keys.keepsInL1First ? kL1First : kL2First, 0);
    }
  }
}

void BufferPlanner::RequestPreloads(const OpFusionConfig& fusion) {
  std::map<Id, PreloadBuffer>& preloads = fusions.back().preload;
  bool hasOwnConstants = false;
  for (const auto& [tensor, size] : fusion.preloadSizes) {
    const bool isOwn = context_.network.IsProprietaryConst(tensor);
    hasOwnConstants |= isOwn;
    preloads[tensor] = {kNoId, isOwn && context_.keys.reusesPreloads,
                        !isOwn && context_.keys.fusionIOToL1};
  }
  if (hasOwnConstants && !context_.keys.reusesPreloads) {
    ConstantChooser(context_, CopyRequests(memory_, span_), fusion).Run(preloads);
  }

  const uint64_t key = context_.keys.preloadPreference;
  const auto preferred = static_cast<uint32_t>(key >= 1 && key <= 3 ? key : uint64_t{kL2First});
  for (auto& [tensor, buffer] : preloads) {
    buffer.id = Request(fmt::format("TID_{}_PRELOAD", tensor), fusion.preloadSizes.at(tensor),
                        buffer.shortLifespan
                            ? GetShortLifespan(fusion, context_.network.GetOwnerLayer(tensor))
                            : span_,
                        buffer.prefersL1 ? uint32_t{kL1First} : preferred, GetShift(tensor));
  }
}

uint8_t BufferPlanner::GetShift(Id tensor) const {
  const auto found = shifts_.find(tensor);
  return found == shifts_.end() ? 0 : found->second;
}

}  // namespace quiren::kipu
