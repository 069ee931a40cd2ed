#include "proprietary/backends/zuna/v3/buffer/Placement.h"

#include <algorithm>
#include <bit>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/buffer/ShareBufferSize.h"

namespace quiren::zuna::V3_0 {
namespace {

using Kind = TileComputationKind;

// Returns the regions of a buffer. `counts` tells how many units each of them has.
template <typename... Counts>
constexpr auto MakeRegions(uint32_t unitSize, Counts... counts) {
  std::array<MemoryRegion, sizeof...(Counts)> regions;
  uint32_t begin = 0, i = 0;
  for (const uint32_t count : {counts...}) {
    regions[i++] = {count, unitSize, {begin, begin + count}};
    begin += count;
  }
  return regions;
}
const auto kCBRegions = MakeRegions(kCBRowBytes, 256u, 512u, 256u, 512u, 512u);
const auto kTableRegion = MakeRegions(/*unitSize=*/16, 64u);
const auto kConvolutionTableRegion = MakeRegions(/*unitSize=*/16, 128u);
const auto kSBRegions = MakeRegions(/*unitSize=*/4096, 2u, 2u, 2u, 2u, 4u, 4u);

// Returns how many images of a 3-D convolution, or tensors of a concatenation, the buffer holds for
// a tile.
uint32_t CountPlanes(const TileCtx& step) {
  return IsConv3D(step.kind) ? step.filterDepth + 1 : step.IsConcatenated() ? 2 : 1;
}

// Rows that the largest tile of a step needs for its input and for its filter.
struct Needs {
  uint32_t step;  // index
  uint64_t activations, weights;
};
using AllNeeds = llvm::SmallVector<Needs, 8>;

// Returns the needs of all steps that use the convolution buffer.
AllNeeds GetNeeds(llvm::ArrayRef<TileCtx> steps, llvm::ArrayRef<TileCfg> cfgs,
                  llvm::ArrayRef<ConvWeightMode> modes, bool hasLeadingChannels) {
  AllNeeds needs;
  for (uint32_t i = 0; i < steps.size(); ++i) {
    if (!steps[i].UsesConvolutionBuffer()) continue;
    const TileSize &first = cfgs[i].input.first, &next = cfgs[i].input.next;
    const RBHistoryType& history = cfgs[i].history;
    const CBFormulaV2 formula{steps[i], modes[i], hasLeadingChannels};
    const uint32_t tileH = std::max(first.h, next.h ? next.h + history.h : 0);
    const uint32_t tileW = std::max(first.w, next.w ? next.w + history.w : 0);
    const uint32_t outputs = std::max(cfgs[i].output.first.c, cfgs[i].output.next.c);
    needs.push_back({i, formula.GetRowCbAct(tileH, tileW),
                     CountSlices(steps[i]) * formula.GetRowCbWgt(outputs)});
  }
  return needs;
}

// Groups of requests. Inputs and filters lie in different regions.
enum Group : uint8_t { kActivations, kWeights };

bool AddRequest(MemoryRequests& requests, uint64_t rows, Group group, uint32_t copies = 1) {
  if (rows > kCBRows) return false;
  requests.insert(requests.end(), copies,
                  {.size = static_cast<uint32_t>(rows) * kCBRowBytes, .group = group});
  return true;
}

// Fills `requests`: first those for inputs, then those for filters. Returns false if one of them is
// larger than the buffer.
bool MakeRequests(llvm::ArrayRef<TileCtx> steps, const AllNeeds& needs, ActAndWgtPlacements modes,
                  MemoryRequests& requests) {
  requests.clear();
  const Needs& only = needs.front();  // in modes for a single step
  if (modes.activations == CBMode::CrossLayerPingPong) {
    std::array<uint64_t, 2> halves = {};
    for (uint32_t i = 0; i < needs.size(); ++i) {
      halves[i % 2] = std::max(halves[i % 2], needs[i].activations);
    }
    // With an odd number of layers, each of them uses the other half for the next tile.
    if (needs.size() % 2) halves.fill(std::max(halves[0], halves[1]));
    for (const uint64_t rows : halves) {
      if (!AddRequest(requests, rows, kActivations)) return false;
    }
  } else {
    // The images of a 3-D convolution go through one ring instead of two places.
    const bool isTwice = modes.activations == CBMode::PingPong && !IsConv3D(steps[only.step].kind);
    if (!AddRequest(requests, only.activations, kActivations, isTwice ? 2 : 1)) return false;
  }

  if (modes.weights != CBMode::WeightNoReload) {
    return AddRequest(requests, only.weights, kWeights, GetNumOfMemoryRequests(modes.weights));
  }
  for (const Needs& layer : needs) {
    if (!AddRequest(requests, layer.weights, kWeights)) return false;
  }
  return true;
}

CBPlace::Halves GetRing(UnitRange range) { return {range, {range.end - 1, range.end}}; }

// Returns the halves that a layer uses for its first and its second tile. It is at `position` among
// `count` layers that use them in turn.
CBPlace::Halves GetHalves(llvm::ArrayRef<UnitRange> halves, size_t position, size_t count) {
  const size_t first = position % 2, second = count % 2 ? 1 - first : first;
  return {halves[first], halves[second]};
}

// Returns the place of the step that `needs[index]` belongs to. `ranges` has a range for each
// request of MakeRequests.
CBPlace GetPlace(llvm::ArrayRef<TileCtx> steps, const AllNeeds& needs, size_t index,
                 ActAndWgtPlacements modes, llvm::ArrayRef<UnitRange> ranges) {
  const Needs& own = needs[index];
  const TileCtx& step = steps[own.step];
  const size_t count = modes.activations == CBMode::Ping || IsConv3D(step.kind) ? 1 : 2;
  const auto activations = ranges.take_front(count), weights = ranges.drop_front(count);

  CBPlace place;
  if (modes.activations == CBMode::Ping) {
    place.activations = {activations[0], activations[0]};
  } else {
    place.activations =
        count == 1 ? GetRing(activations[0]) : GetHalves(activations, index, needs.size());
  }

  if (modes.weights == CBMode::Ring) {
    place.weights = GetRing(weights[0]);
  } else if (modes.weights == CBMode::PingPong) {
    place.weights = GetHalves(weights, index, needs.size());
  } else {
    place.weights = {weights[index], weights[index]};
  }

  if (const uint32_t planes = CountPlanes(step); planes != 1) {
    place.planeRows = own.activations / planes;
  }
  if (step.kind == Kind::TransposedConv) place.sliceRows = own.weights / CountSlices(step);
  return place;
}

// Places the tables of one kind. With `isPingPong`, all of them share two places for what one tile
// needs. Otherwise whole tables lie side by side.
bool PlaceTables(TableKind kind, bool isPingPong, const TableRequests& requests,
                 TablePlaces& places) {
  constexpr uint32_t kAlignment = 16;
  const auto& tables = requests[static_cast<uint32_t>(kind)];
  auto& result = places[static_cast<uint32_t>(kind)];
  result.clear();
  if (tables.empty()) return true;
  MemoryRequests sizes;
  uint64_t largest = 0;
  for (const TableRequest& table : tables) {
    const TileCfg& cfg = *table.cfg;
    const uint64_t channels = AlignTo(std::max(cfg.output.first.c, cfg.output.next.c), kAlignment);
    const uint32_t tiles = isPingPong ? 1 : cfg.counts.c;
    const uint64_t size = table.isScalar ? 1 : table.rows * channels * tiles;
    largest = std::max(largest, size);
    if (largest > kConvolutionTableRegion[0].GetCapacity()) return false;
    sizes.push_back({.size = static_cast<uint32_t>(size), .alignment = kAlignment});
  }
  if (isPingPong) {
    sizes.assign(2, {.size = static_cast<uint32_t>(largest), .alignment = kAlignment});
  }

  const auto ranges = AllocateRequests(
      kind == TableKind::Convolution ? kConvolutionTableRegion : kTableRegion, sizes);
  if (!ranges) return false;
  // The buffer for slopes has the addresses behind the one for operands.
  const uint32_t bufferStart = kind == TableKind::Slopes ? kTableRegion[0].units : 0;
  const auto getAddress = [&](size_t i) {
    return static_cast<uint8_t>((*ranges)[i].begin + bufferStart);
  };
  for (size_t i = 0; i < tables.size(); ++i) {
    result.push_back(isPingPong ? TablePlace{getAddress(0), getAddress(1), true}
                                : TablePlace{getAddress(i), getAddress(i), false});
  }
  return true;
}

// A slot is the place in the share buffer that an engine writes to. The loader has two: one for
// second operands of the element-wise engine, and one for everything else.
constexpr uint32_t kSecondOperandSlot = 0, kLoaderSlot = 7, kSlots = 8;
constexpr uint64_t kSlotUnit = 8192;  // bytes of the smallest regions

// The bytes of each slot, or std::nullopt if no link uses it.
using Slots = std::array<std::optional<uint64_t>, kSlots>;

// Returns the engine that the link's place belongs to. If the element-wise engine takes the results
// of a convolution directly, the place is its own.
uint8_t GetWriter(const EngLinkCtx& link) {
  return link.sb.isDirectLink ? uint8_t{kEwe} : link.sb.producer;
}
uint32_t GetSlot(const EngLinkCtx& link) {
  const auto* ewe = link.sb.FindConsumerData<EweData>();
  if (link.sb.producer == kSbl && ewe && ewe->isSecondInput) return kSecondOperandSlot;
  return std::countr_zero(GetWriter(link)) + 1;
}

uint64_t GetSize(const SBCtx& sb) {
  // With a direct link before it, the element-wise engine writes like the convolution.
  if (sb.producer == kEwe) {
    const SBCtx& input = *std::get<EweData>(sb.producerData).firstInput;
    if (input.isDirectLink) return GetShareBufferSize(sb, kConv, input.producerData);
  }
  return GetShareBufferSize(sb);
}

// Returns the bytes that no slot uses, or std::nullopt if the slots don't fit into the share
// buffer.
std::optional<uint64_t> GetRest(const Slots& slots) {
  uint64_t sum = 0;
  for (const auto& size : slots) sum += size.value_or(0);
  if (sum > kShareBufferSize) return std::nullopt;
  return kShareBufferSize - sum;
}

// Adds the rest of the share buffer to the slot of the last engine whose results go to memory, so
// that this engine seldom waits for the store. Returns false if the slots don't fit any more.
bool GiveRest(const EngLinks& links, uint64_t rest, Slots& slots) {
  const EngLinkCtx* last = nullptr;
  for (const EngLinkCtx& link : links) {
    if (link.sb.consumers & kSte) last = &link;
  }
  if (!last) return true;
  // A slot that a resize reads must keep its size.
  for (const EngLinkCtx& link : links) {
    if (link.sb.consumers & kResz && link.sb.producer == last->sb.producer) return true;
  }
  *slots[GetSlot(*last)] += rest >= kSlotUnit ? rest / kSlotUnit * kSlotUnit : rest;
  return GetRest(slots).has_value();
}

}  // namespace

llvm::SmallVector<ActAndWgtPlacements, 4> GetPlacements(llvm::ArrayRef<TileCtx> steps) {
  const auto usesBuffer = [](const TileCtx& step) { return step.UsesConvolutionBuffer(); };
  const size_t count = llvm::count_if(steps, usesBuffer);
  if (count == 0) return {};
  if (count > 1) return {{CBMode::CrossLayerPingPong, CBMode::WeightNoReload}};

  const TileCtx& step = *llvm::find_if(steps, usesBuffer);
  llvm::SmallVector<ActAndWgtPlacements, 4> placements;
  for (const CBMode activations : {CBMode::PingPong, CBMode::Ping}) {
    if (activations == CBMode::Ping && CountPlanes(step) != 1) continue;
    if (step.kind == Kind::FullyConnected) {
      placements.push_back({activations, CBMode::Ring});
      continue;
    }
    for (const CBMode weights : {CBMode::PingPong, CBMode::Ping}) {
      placements.push_back({activations, weights});
    }
  }
  return placements;
}

uint32_t GetNumOfMemoryRequests(CBMode mode) {
  return mode == CBMode::PingPong || mode == CBMode::CrossLayerPingPong ? 2 : 1;
}

std::optional<CBResult> PlaceConvolutions(llvm::ArrayRef<TileCtx> steps,
                                          llvm::ArrayRef<TileCfg> cfgs,
                                          llvm::ArrayRef<ConvWeightMode> weightModes,
                                          llvm::ArrayRef<ActAndWgtPlacements> placements,
                                          llvm::MutableArrayRef<CBPlace> places) {
  llvm::SmallVector<ActAndWgtPlacements, 4> allPlacements;
  if (placements.empty()) placements = allPlacements = GetPlacements(steps);
  const bool hasLeadingChannels = llvm::any_of(
      steps, [](const TileCtx& step) { return step.parts[0].leading || step.parts[1].leading; });
  constexpr uint32_t kMaxCompressedBytes = 0x3FFFF;  // that the engine can address at once
  MemoryRequests requests;
  for (const bool dropsLeadingChannels : {false, true}) {
    if (dropsLeadingChannels && !hasLeadingChannels) break;
    const AllNeeds needs = GetNeeds(steps, cfgs, weightModes, !dropsLeadingChannels);
    if (needs.empty()) return CBResult{};
    for (const ActAndWgtPlacements& modes : placements) {
      const TileCtx& first = steps[needs[0].step];
      if (modes.weights == CBMode::Ping && first.hasCompressedFilter && IsConvolution(first.kind) &&
          needs[0].weights * kCBRowBytes > kMaxCompressedBytes) {
        return std::nullopt;
      }
      if (!MakeRequests(steps, needs, modes, requests)) continue;
      const auto ranges = AllocateRequests(kCBRegions, requests);
      if (!ranges) continue;
      for (size_t i = 0; i < needs.size(); ++i) {
        places[needs[i].step] = GetPlace(steps, needs, i, modes, *ranges);
      }
      return CBResult{modes, dropsLeadingChannels};
    }
  }
  return std::nullopt;
}

bool PlaceTables(const TableRequests& requests, TablePlaces& places) {
  // The command has one `isPingPong` bit for slopes and operands together.
  const auto placeBoth = [&](bool isPingPong) {
    return PlaceTables(TableKind::Slopes, isPingPong, requests, places) &&
           PlaceTables(TableKind::Operands, isPingPong, requests, places);
  };
  const auto placeConvolution = [&](bool isPingPong) {
    return PlaceTables(TableKind::Convolution, isPingPong, requests, places);
  };
  return (placeBoth(/*isPingPong=*/false) || placeBoth(/*isPingPong=*/true)) &&
         (placeConvolution(/*isPingPong=*/false) || placeConvolution(/*isPingPong=*/true));
}

bool PlaceLinks(const EngLinks& links, llvm::SmallVectorImpl<UnitRange>& places) {
  // Each slot must hold the largest of its links.
  Slots slots;
  std::array<uint8_t, kSlots> writers = {};
  for (const EngLinkCtx& link : links) {
    const uint64_t size = GetSize(link.sb);
    if (size > kShareBufferSize) return false;
    const uint32_t slot = GetSlot(link);
    slots[slot] = std::max(slots[slot].value_or(0), AlignTo(size, 4096));
    writers[slot] = GetWriter(link);
  }
  // What a resize reads must lie in a slot of certain sizes. Other links can have made it larger.
  for (const EngLinkCtx& link : links) {
    if (!(link.sb.consumers & kResz)) continue;
    uint64_t& size = *slots[GetSlot(link)];
    size = RoundForResize(size);
    if (size > kShareBufferSize) return false;
  }

  // If there are enough regions, slots get whole ones. Only the two slots of the loader can share
  // one.
  auto rest = GetRest(slots);
  if (!rest) return false;
  if (llvm::count_if(slots, [](const auto& slot) { return slot.has_value(); }) <=
      std::ssize(kSBRegions)) {
    for (uint32_t i = 0; i < kSlots; ++i) {
      const bool canShare =
          slots[kSecondOperandSlot] && (i == kSecondOperandSlot || i == kLoaderSlot);
      if (slots[i] && !canShare) slots[i] = AlignTo(*slots[i], kSlotUnit);
    }
    rest = GetRest(slots);
    if (!rest) return false;
  }
  if (!GiveRest(links, *rest, slots)) return false;

  MemoryRequests requests;
  std::array<uint32_t, kSlots> indices = {};
  for (uint32_t i = 0; i < kSlots; ++i) {
    if (!slots[i]) continue;
    indices[i] = requests.size();
    requests.push_back({.size = static_cast<uint32_t>(*slots[i]), .group = writers[i]});
  }
  const auto ranges = AllocateRequests(kSBRegions, requests);
  if (!ranges) return false;
  places.clear();
  for (const EngLinkCtx& link : links) places.push_back((*ranges)[indices[GetSlot(link)]]);
  return true;
}

}  // namespace quiren::zuna::V3_0
