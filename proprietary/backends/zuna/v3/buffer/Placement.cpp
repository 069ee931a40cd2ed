#include "proprietary/backends/zuna/v3/buffer/Placement.h"

#include <algorithm>
#include <bit>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/buffer/ShareBufferSize.h"

namespace quiren::zuna::V3_0 {
namespace {

using Kind = TileComputationKind;

template <typename... Units>
constexpr auto MakeRegions(uint32_t unitSize, Units... units) {
  std::array<MemoryRegion, sizeof...(Units)> regions;
  uint32_t begin = 0, i = 0;
  for (const uint32_t count : {units...}) {
    regions[i++] = {count, unitSize, {begin, begin + count}};
    begin += count;
  }
  return regions;
}
const auto kCBRegions = MakeRegions(kCBRowBytes, 256u, 512u, 256u, 512u, 512u);
const auto kTableRegion = MakeRegions(16, 64u);
const auto kConvolutionTableRegion = MakeRegions(16, 128u);
const auto kSBRegions = MakeRegions(4096, 2u, 2u, 2u, 2u, 4u, 4u);

// Layers of a body, or parts of a concatenation, which lie one behind the other.
uint32_t CountPlanes(const TileCtx& step) {
  return IsConv3D(step.kind) ? step.filterDepth + 1 : step.IsConcatenated() ? 2 : 1;
}

// Rows for the largest tile and filter of a step.
struct Needs {
  uint32_t step;
  uint64_t activations, weights;
};
using AllNeeds = llvm::SmallVector<Needs, 8>;

AllNeeds GetNeeds(llvm::ArrayRef<TileCtx> steps, llvm::ArrayRef<TileCfg> cfgs,
                  llvm::ArrayRef<ConvWeightMode> modes, bool hasLeadingChannels) {
  AllNeeds needs;
  for (uint32_t i = 0; i < steps.size(); ++i) {
    if (!steps[i].UsesConvolutionBuffer()) continue;
    const TileSize &first = cfgs[i].input.first, &next = cfgs[i].input.next;
    const RBHistoryType& history = cfgs[i].history;
    const CBFormulaV2 formula{steps[i], modes[i], hasLeadingChannels};
    needs.push_back({i,
                     formula.GetRowCbAct(std::max(first.h, next.h ? next.h + history.h : 0),
                                         std::max(first.w, next.w ? next.w + history.w : 0)),
                     CountSlices(steps[i]) * formula.GetRowCbWgt(std::max(cfgs[i].output.first.c,
                                                                          cfgs[i].output.next.c))});
  }
  return needs;
}

// Both kinds of data lie in regions of their own.
enum Tag : uint8_t { kActivations, kWeights };

bool AddRequest(MemoryRequests& requests, uint64_t rows, Tag tag, uint32_t copies = 1) {
  if (rows > 2048) return false;
  requests.insert(requests.end(), copies,
                  {.size = static_cast<uint32_t>(rows) * kCBRowBytes, .group = tag});
  return true;
}

bool MakeRequests(llvm::ArrayRef<TileCtx> steps, const AllNeeds& needs, ActAndWgtPlacements modes,
                  MemoryRequests& requests) {
  requests.clear();
  const Needs& only = needs.front();
  if (modes.activations == CBMode::CrossLayerPingPong) {
    std::array<uint64_t, 2> halves = {};
    for (uint32_t i = 0; i < needs.size(); ++i) {
      halves[i % 2] = std::max(halves[i % 2], needs[i].activations);
    }
    // With an odd number of layers each comes to lie on either side.
    if (needs.size() % 2) halves.fill(std::max(halves[0], halves[1]));
    for (const uint64_t rows : halves) {
      if (!AddRequest(requests, rows, kActivations)) return false;
    }
  } else {
    // The layers of a body follow each other through one ring.
    const bool isTwice = modes.activations == CBMode::PingPong && !IsConv3D(steps[only.step].kind);
    if (!AddRequest(requests, only.activations, kActivations, isTwice ? 2 : 1)) return false;
  }
  if (modes.weights != CBMode::WeightNoReload) {
    return AddRequest(requests, only.weights, kWeights, GetNumOfMemoryRequests(modes.weights));
  }
  return llvm::all_of(
      needs, [&](const Needs& layer) { return AddRequest(requests, layer.weights, kWeights); });
}

CBPlace::Halves GetRing(UnitRange range) { return {range, {range.end - 1, range.end}}; }

// `position` among `count` layers that take turns.
CBPlace::Halves GetHalves(llvm::ArrayRef<UnitRange> halves, size_t position, size_t count) {
  const size_t first = position % 2, second = count % 2 ? 1 - first : first;
  return {halves[first], halves[second]};
}

CBPlace GetPlace(llvm::ArrayRef<TileCtx> steps, const AllNeeds& needs, size_t index,
                 ActAndWgtPlacements modes, llvm::ArrayRef<UnitRange> ranges) {
  const Needs& own = needs[index];
  const TileCtx& step = steps[own.step];
  const size_t halves = modes.activations == CBMode::Ping || IsConv3D(step.kind) ? 1 : 2;
  const auto activations = ranges.take_front(halves), weights = ranges.drop_front(halves);
  CBPlace place;
  if (modes.activations == CBMode::Ping) {
    place.activations = {activations[0], activations[0]};
  } else {
    place.activations =
        halves == 1 ? GetRing(activations[0]) : GetHalves(activations, index, needs.size());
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

// Either whole tables side by side, or two places for what one tile needs, which all tables share.
bool PlaceTables(TableKind kind, bool isPingPong, const TableRequests& requests,
                 TablePlaces& places) {
  const auto& tables = requests[static_cast<uint32_t>(kind)];
  auto& result = places[static_cast<uint32_t>(kind)];
  result.clear();
  if (tables.empty()) return true;
  MemoryRequests sizes;
  uint64_t largest = 0;
  for (const TableRequest& table : tables) {
    const TileCfg& cfg = *table.cfg;
    const uint64_t tile = AlignTo(std::max(cfg.output.first.c, cfg.output.next.c), 16);
    const uint64_t size = table.isScalar ? 1 : table.rows * tile * (isPingPong ? 1 : cfg.counts.c);
    largest = std::max(largest, size);
    if (largest > kConvolutionTableRegion[0].GetCapacity()) return false;
    sizes.push_back({.size = static_cast<uint32_t>(size), .alignment = 16});
  }
  if (isPingPong) sizes.assign(2, {.size = static_cast<uint32_t>(largest), .alignment = 16});
  const auto ranges = AllocateRequests(
      kind == TableKind::Convolution ? kConvolutionTableRegion : kTableRegion, sizes);
  if (!ranges) return false;
  const auto get = [&](size_t i) {
    return static_cast<uint8_t>((*ranges)[i].begin + (kind == TableKind::Slopes ? 64 : 0));
  };
  for (size_t i = 0; i < tables.size(); ++i) {
    result.push_back(isPingPong ? TablePlace{get(0), get(1), true}
                                : TablePlace{get(i), get(i), false});
  }
  return true;
}

constexpr uint64_t kSlotUnit = 8192;
constexpr uint32_t kSlots = 8;
using Slots = std::array<std::optional<uint64_t>, kSlots>;

// The engine that writes, as commands count them. The convolution's direct results are written by
// the element-wise engine.
uint8_t GetWriter(const EngLinkCtx& link) {
  return link.sb.isDirectLink ? uint8_t{kEwe} : link.sb.producer;
}
// Each engine writes to one place, but the loader has two.
uint32_t GetSlot(const EngLinkCtx& link) {
  const auto* ewe = link.sb.FindConsumerData<EweData>();
  if (link.sb.producer == kSbl && ewe && ewe->isSecondInput) return 0;
  return std::countr_zero(GetWriter(link)) + 1;
}

uint64_t GetSize(const SBCtx& sb) {
  if (sb.producer == kEwe) {
    const SBCtx& input = *std::get<EweData>(sb.producerData).firstInput;
    if (input.isDirectLink) return GetShareBufferSize(sb, kConv, input.producerData);
  }
  return GetShareBufferSize(sb);
}

std::optional<uint64_t> GetRest(const Slots& slots) {
  uint64_t sum = 0;
  for (const auto& size : slots) sum += size.value_or(0);
  if (sum > kShareBufferSize) return std::nullopt;
  return kShareBufferSize - sum;
}

// What is left goes to the last engine whose results are stored, so that it seldom waits.
bool GiveRest(const EngLinks& links, uint64_t rest, Slots& slots) {
  const EngLinkCtx* last = nullptr;
  for (const EngLinkCtx& link : links) {
    if (link.sb.consumers & kSte) last = &link;
  }
  if (!last) return true;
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
  llvm::SmallVector<ActAndWgtPlacements, 4> all;
  if (placements.empty()) placements = all = GetPlacements(steps);
  const bool hasLeadingChannels = llvm::any_of(
      steps, [](const TileCtx& step) { return step.parts[0].leading || step.parts[1].leading; });
  MemoryRequests requests;
  for (const bool drops : {false, true}) {
    if (drops && !hasLeadingChannels) break;
    const AllNeeds needs = GetNeeds(steps, cfgs, weightModes, !drops);
    if (needs.empty()) return CBResult{};
    for (const ActAndWgtPlacements& modes : placements) {
      // The engine can't find its way through more than that when weights are left out.
      const TileCtx& first = steps[needs[0].step];
      if (modes.weights == CBMode::Ping && first.hasCompressedFilter && IsConvolution(first.kind) &&
          needs[0].weights * kCBRowBytes > 0x3FFFF) {
        return std::nullopt;
      }
      if (!MakeRequests(steps, needs, modes, requests)) continue;
      const auto ranges = AllocateRequests(kCBRegions, requests);
      if (!ranges) continue;
      for (size_t i = 0; i < needs.size(); ++i) {
        places[needs[i].step] = GetPlace(steps, needs, i, modes, *ranges);
      }
      return CBResult{modes, drops};
    }
  }
  return std::nullopt;
}

bool PlaceTables(const TableRequests& requests, TablePlaces& places) {
  // Slopes and operands are whole together, or split together: the command has one bit for both.
  const auto placeBoth = [&](bool isPingPong) {
    return PlaceTables(TableKind::Slopes, isPingPong, requests, places) &&
           PlaceTables(TableKind::Operands, isPingPong, requests, places);
  };
  const auto placeConvolution = [&](bool isPingPong) {
    return PlaceTables(TableKind::Convolution, isPingPong, requests, places);
  };
  return (placeBoth(false) || placeBoth(true)) &&
         (placeConvolution(false) || placeConvolution(true));
}

bool PlaceLinks(const EngLinks& links, llvm::SmallVectorImpl<UnitRange>& places) {
  Slots slots;
  std::array<uint8_t, kSlots> writers = {};
  for (const EngLinkCtx& link : links) {
    const uint64_t size = GetSize(link.sb);
    if (size > kShareBufferSize) return false;
    const uint32_t slot = GetSlot(link);
    slots[slot] = std::max(slots[slot].value_or(0), AlignTo(size, 4096));
    writers[slot] = GetWriter(link);
  }
  // Only now, since what else lies in its place may be larger than what a resize reads.
  for (const EngLinkCtx& link : links) {
    if (!(link.sb.consumers & kResz)) continue;
    uint64_t& size = *slots[GetSlot(link)];
    size = RoundForResize(size);
    if (size > kShareBufferSize) return false;
  }
  auto rest = GetRest(slots);
  if (!rest) return false;
  if (llvm::count_if(slots, [](const auto& slot) { return slot.has_value(); }) <=
      std::ssize(kSBRegions)) {
    for (uint32_t i = 0; i < kSlots; ++i) {
      if (slots[i] && !(slots[0] && (i == 0 || i == 7))) {
        slots[i] = AlignTo(*slots[i], kSlotUnit);
      }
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
