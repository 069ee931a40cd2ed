#include "proprietary/backends/kipu/MemoryPlan.h"

#include <algorithm>
#include <limits>

#include "common/Log.h"
#include "common/TuningKeys.h"

namespace quiren::kipu {
namespace {

using Place = MemoryPlan::Place;
using Level = MemoryObject::Level;

// The kinds of memory in which a request of a certain RequestType can get its buffer. The preferred
// kind comes first in `levels`, and `name` is the name of this kind. Unused entries are
// Level::kNone.
struct Preference {
  const char* name;
  std::array<Level, 3> levels;
};
constexpr Preference kPreferences[] = {
    {"UNKNOWN", {Level::kDram}},                     // any number that isn't a RequestType
    {"L1", {Level::kL1, Level::kL2, Level::kDram}},  // kL1First
    {"L2", {Level::kL2, Level::kDram}},              // kL2First
    {"DRAM", {Level::kDram}},                        // kDramOnly
    {"L1", {Level::kL1}},                            // kL1Only
    {"L2", {Level::kL2}},                            // kL2Only
    {"L2", {Level::kL2, Level::kL1, Level::kDram}},  // kL2ThenL1
};
const Preference& GetPreference(uint32_t type) {
  return kPreferences[type < std::size(kPreferences) ? type : 0];
}

// Divides one buffer of limited size, L1 or L2, among requests.
class Arena {
 public:
  // How the arena chooses a gap for a new block: the smallest gap that is large enough, the first
  // one, or the largest one. If no gap is large enough, the block goes behind all others.
  enum Algorithm { kBestFit, kFirstFit, kLargestGap };

  // `algorithm` is a number that developers can set. If it isn't an Algorithm, it counts as
  // kBestFit.
  Arena(int64_t algorithm, uint32_t capacity, uint32_t alignment)
      : algorithm_(algorithm),
        capacity_(capacity == kUnlimited ? std::numeric_limits<uint64_t>::max() : capacity),
        alignment_(std::max(alignment, 1u)) {}

  // Reserves a block of `size` bytes, in a gap between other blocks or behind them. Returns its
  // offset, or std::nullopt if there is no room.
  std::optional<uint64_t> Allocate(uint64_t size) {
    struct Gap {
      size_t nextBlock;  // the index of the block behind the gap
      uint64_t offset, width;
    };
    std::optional<Gap> chosen;
    uint64_t offset = 0;  // behind the previous block, aligned
    for (size_t i = 0; i < blocks_.size(); ++i) {
      const auto [blockBegin, blockEnd] = blocks_[i];
      if (offset + size <= blockBegin) {  // the gap in front of block i is large enough
        const Gap gap{i, offset, blockBegin - offset};
        const bool isBetter = !chosen || (algorithm_ == kLargestGap ? gap.width > chosen->width
                                                                    : gap.width < chosen->width);
        if (isBetter) chosen = gap;
        if (algorithm_ == kFirstFit) break;
      }
      offset = (blockEnd + alignment_ - 1) / alignment_ * alignment_;
    }

    // Without a gap, the new block goes behind all others.
    if (chosen) offset = chosen->offset;
    if (offset + size > capacity_) return std::nullopt;
    const size_t index = chosen ? chosen->nextBlock : blocks_.size();
    blocks_.insert(blocks_.begin() + index, {offset, offset + size});
    return offset;
  }

  void Release(uint64_t offset) {
    blocks_.erase(std::lower_bound(blocks_.begin(), blocks_.end(), std::pair(offset, uint64_t{0})));
  }

 private:
  const int64_t algorithm_;
  const uint64_t capacity_, alignment_;
  std::vector<std::pair<uint64_t, uint64_t>> blocks_;  // begin and end of each, sorted
};

// Reserves buffers in DRAM for memory requests. If an earlier request no longer needs its buffer, a
// later one can get the same buffer, which is enlarged if it is too small.
class DramBuffers {
 public:
  explicit DramBuffers(std::vector<Place>& places) : places_(places) {}

  // Reserves a buffer of at least `size` bytes. Returns its index in `places`.
  uint32_t Allocate(uint64_t size) {
    if (free_.empty()) {
      places_.push_back({Level::kDram, size});
      return places_.size() - 1;
    }
    // Takes the smallest free buffer that is large enough, or else the largest one.
    auto found = free_.lower_bound(size);
    if (found == free_.end()) found = std::prev(found);
    const uint32_t place = found->second;
    free_.erase(found);
    places_[place].size = std::max(places_[place].size, size);
    return place;
  }
  void Release(uint32_t place) { free_.emplace(places_[place].size, place); }

 private:
  std::vector<Place>& places_;
  std::multimap<uint64_t, uint32_t> free_;  // indices of free places, by their size
};

// Gives each request a place in the best memory that has room for it.
class Planner {
 public:
  Planner(const KIPURuntimeConfig& config, uint32_t l1Capacity, uint32_t l2Capacity)
      : l1_(tuning::kKIPUMemoryPlanAlgorithm.Get(), l1Capacity, config.l1Alignment),
        l2_(tuning::kKIPUMemoryPlanAlgorithm.Get(), l2Capacity, config.l2Alignment) {}

  // Reserves memory for a request: in the kind of memory that it prefers, or in the next one that
  // has room. Returns an index in `plan.places`, or std::nullopt if there is no room for the
  // request.
  std::optional<uint32_t> Allocate(const MemoryRequest& request) {
    const uint64_t size = uint64_t{request.size} + request.leadingShift;
    for (const Level level : GetPreference(request.type).levels) {
      if (level == Level::kDram) return dramBuffers_.Allocate(size);
      if (level == Level::kNone) break;
      if (const auto offset = GetArena(level).Allocate(size)) {
        plan.places.push_back({level, size, *offset});
        return plan.places.size() - 1;
      }
    }
    return std::nullopt;
  }
  void Release(uint32_t index) {
    const Place& place = plan.places[index];
    if (place.level == Level::kDram) return dramBuffers_.Release(index);
    GetArena(place.level).Release(place.offset);
  }

  MemoryPlan plan;

 private:
  Arena& GetArena(Level level) { return level == Level::kL1 ? l1_ : l2_; }

  Arena l1_, l2_;
  DramBuffers dramBuffers_{plan.places};
};

}  // namespace

// Finds a place for each memory request. Goes through the layers in order: a request gets its
// memory at the first layer that needs it, and gives it back after the last one.
MemoryPlan RunMemoryPlan(const MemCtrl& memory, uint32_t l1Capacity, uint32_t l2Capacity) {
  // The begin or the end of a request's lifespan. While a layer runs, it needs the memory of all
  // requests that begin or end with it. So for each layer, the begins are sorted before the ends.
  struct Event {
    int32_t layer;
    bool isEnd;
    Id id;
    const MemoryRequest* request;
    bool operator<(const Event& other) const {
      return std::tie(layer, isEnd, id) < std::tie(other.layer, other.isEnd, other.id);
    }
  };
  std::vector<Event> events;
  events.reserve(2 * memory.GetRequests().size());
  for (const auto& [id, request] : memory.GetRequests()) {
    events.push_back({request.first, false, id, &request});
    if (request.last >= request.first) events.push_back({request.last, true, id, &request});
  }
  std::sort(events.begin(), events.end());

  Planner planner(memory.GetConfig(), l1Capacity, l2Capacity);
  MemoryPlan& plan = planner.plan;
  for (const Event& event : events) {
    if (event.isEnd) {
      const auto place = plan.placeOfRequest.find(event.id);
      if (place != plan.placeOfRequest.end()) planner.Release(place->second);
      continue;
    }

    const MemoryRequest& request = *event.request;
    const auto place = request.size == 0 ? std::nullopt : planner.Allocate(request);
    if (place) plan.placeOfRequest.emplace(event.id, *place);
    plan.meetsPreference &=
        place && plan.places[*place].level == GetPreference(request.type).levels[0];
    if (place || request.size == 0) continue;
    LogError("RunMemoryPlan() fail to found buffer for tensor:{} size:{} movable:1", event.id,
             uint64_t{request.size} + request.leadingShift);
  }

  // Find out how much memory the plan needs.
  for (const Place& place : plan.places) {
    if (place.level == Level::kDram) {
      plan.dramTotal += place.size;
    } else {
      uint64_t& peak = place.level == Level::kL1 ? plan.l1Peak : plan.l2Peak;
      peak = std::max(peak, place.offset + place.size);
    }
  }
  return std::move(plan);
}

// Returns how many bytes of L1 and L2 are in use while each layer runs. For that, adds the size of
// each memory request to all layers of its lifespan.
std::vector<LayerMemory> GetMemoryByLayer(const MemCtrl& memory, const MemoryPlan& plan) {
  std::vector<LayerMemory> layers(memory.GetNetwork().GetLayerCount());
  const auto end = static_cast<int32_t>(layers.size());
  for (const auto& [id, index] : plan.placeOfRequest) {
    const Place& place = plan.places[index];
    if (place.level == Level::kDram) continue;

    // Add the size to all layers of the request's lifespan. The lifespan may begin or end outside
    // of the network.
    const MemoryRequest& request = memory.GetRequests().at(id);
    const int32_t first = std::max(request.first, 0);
    const int32_t last = std::min(request.last, end - 1);
    for (int32_t layer = first; layer <= last; ++layer) {
      auto& usedBytes = place.level == Level::kL1 ? layers[layer].l1 : layers[layer].l2;
      usedBytes += place.size;
    }
  }
  return layers;
}

const char* GetRequestTypeName(uint32_t type) { return GetPreference(type).name; }

}  // namespace quiren::kipu
