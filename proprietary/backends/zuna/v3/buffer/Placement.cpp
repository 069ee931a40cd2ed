#include "proprietary/backends/zuna/v3/buffer/Placement.h"

#include <algorithm>
#include <bit>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/buffer/ShareBufferSize.h"

namespace quiren::zuna::V3_0 {
namespace {

using Kind = TileComputationKind;

// Returns the regions of a buffer, with `counts` units each. A unit has `unitSize` bytes.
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
// a tile. Returns 1 for any other step.
uint32_t CountPlanes(const TileCtx& step) {
  return IsConv3D(step.kind) ? step.filterDepth + 1 : step.IsConcatenated() ? 2 : 1;
}

// The rows of the convolution buffer that a step needs for its largest tile.
struct RowsOfStep {
  uint32_t step;  // index
  uint64_t activations, weights;
};
using RowsOfSteps = llvm::SmallVector<RowsOfStep, 8>;

// Several layers, the steps, are computed together, tile by tile. Returns how many rows the tiles
// and filters of each convolution or fully connected layer need in the convolution buffer, the
// memory on the chip from which the convolution engine reads. Other steps don't use this buffer.
// `cfgs` has the tiles of each step, and `modes` the layout of its filter.
RowsOfSteps GetRowsOfSteps(llvm::ArrayRef<TileCtx> steps, llvm::ArrayRef<TileCfg> cfgs,
                           llvm::ArrayRef<ConvWeightMode> modes, bool hasLeadingChannels) {
  RowsOfSteps rows;
  for (uint32_t i = 0; i < steps.size(); ++i) {
    if (!steps[i].UsesConvolutionBuffer()) continue;

    // The buffer also holds the rows and columns that a tile takes over from the previous one.
    const TileSize &first = cfgs[i].input.first, &next = cfgs[i].input.next;
    const RBHistoryType& history = cfgs[i].history;
    const uint32_t tileH = std::max(first.h, next.h ? next.h + history.h : 0);
    const uint32_t tileW = std::max(first.w, next.w ? next.w + history.w : 0);
    // The filter needs room for the output channels of one tile.
    const uint32_t outputs = std::max(cfgs[i].output.first.c, cfgs[i].output.next.c);

    const CBFormulaV2 formula{steps[i], modes[i], hasLeadingChannels};
    rows.push_back({i, formula.GetRowCbAct(tileH, tileW),
                    CountSlices(steps[i]) * formula.GetRowCbWgt(outputs)});
  }
  return rows;
}

// Groups of requests. Inputs and filters lie in different regions.
enum Group : uint8_t { kActivations, kWeights };

// Adds `copies` requests for `rows` rows each. Returns false if a single one is larger than the
// buffer.
bool AddRequest(MemoryRequests& requests, uint64_t rows, Group group, uint32_t copies = 1) {
  if (rows > kCBRows) return false;
  requests.insert(requests.end(), copies,
                  {.size = static_cast<uint32_t>(rows) * kCBRowBytes, .group = group});
  return true;
}

// Adds requests for memory in the convolution buffer, for the inputs of several layers (steps).
// They take turns in two places: the first step uses the first place, the second step the second
// one, the third step the first one again. Returns false if one place would be larger than the
// buffer.
bool AddSharedPlacesForInputs(const RowsOfSteps& rows, MemoryRequests& requests) {
  // Each place must hold the largest input that goes there.
  std::array<uint64_t, 2> largest = {};
  for (uint32_t i = 0; i < rows.size(); ++i) {
    largest[i % 2] = std::max(largest[i % 2], rows[i].activations);
  }
  // If the number of steps is odd, each step uses the other place for its next tile. So both places
  // must hold the largest input of all.
  if (rows.size() % 2) largest.fill(std::max(largest[0], largest[1]));
  for (const uint64_t count : largest) {
    if (!AddRequest(requests, count, kActivations)) return false;
  }
  return true;
}

// Several layers, the steps, share the convolution buffer. Replaces `requests` by a request for
// each place that they need there: first the places for inputs, then those for filters. `modes`
// says whether steps share places, and how many they need. Returns false if one place would be
// larger than the buffer.
bool MakeRequests(llvm::ArrayRef<TileCtx> steps, const RowsOfSteps& rows, ActAndWgtPlacements modes,
                  MemoryRequests& requests) {
  requests.clear();
  const RowsOfStep& onlyStep = rows.front();  // in the modes for a single step

  // Add the places for inputs.
  if (modes.activations == CBMode::CrossLayerPingPong) {
    if (!AddSharedPlacesForInputs(rows, requests)) return false;
  } else {
    // The images of a 3-D convolution go through one ring instead of two places.
    const bool hasTwoPlaces =
        modes.activations == CBMode::PingPong && !IsConv3D(steps[onlyStep.step].kind);
    if (!AddRequest(requests, onlyStep.activations, kActivations, hasTwoPlaces ? 2 : 1))
      return false;
  }

  // Add the places for filters. With WeightNoReload, the filters of all steps stay in the buffer.
  // In the other modes, there is only one step.
  if (modes.weights != CBMode::WeightNoReload) {
    return AddRequest(requests, onlyStep.weights, kWeights, GetNumOfMemoryRequests(modes.weights));
  }
  for (const RowsOfStep& step : rows) {
    if (!AddRequest(requests, step.weights, kWeights)) return false;
  }
  return true;
}

CBPlace::Halves GetRing(UnitRange range) { return {range, {range.end - 1, range.end}}; }

// Returns which of the two `halves` a layer uses for its first tile, and which for its second one.
// The layer is at `position` among `count` layers that use them in turn.
CBPlace::Halves GetHalves(llvm::ArrayRef<UnitRange> halves, size_t position, size_t count) {
  const size_t first = position % 2, second = count % 2 ? 1 - first : first;
  return {halves[first], halves[second]};
}

// Returns where a filter lies in the convolution buffer. `ranges` are the places for filters. The
// layer is at `index` among the `count` layers that use the buffer.
CBPlace::Halves GetFilterPlace(CBMode mode, llvm::ArrayRef<UnitRange> ranges, size_t index,
                               size_t count) {
  if (mode == CBMode::Ring) return GetRing(ranges[0]);
  if (mode == CBMode::PingPong) return GetHalves(ranges, index, count);
  // With WeightNoReload, each layer has one place for its filter. With Ping, there is only one
  // layer.
  return {ranges[index], ranges[index]};
}

// Several layers, the steps, share the convolution buffer. Returns where the step of `rows[index]`
// has its input and its filter there. `ranges` are all places that were found: first those for
// inputs, then those for filters. `modes` says whether tiles take turns in several places.
CBPlace GetPlace(llvm::ArrayRef<TileCtx> steps, const RowsOfSteps& rows, size_t index,
                 ActAndWgtPlacements modes, llvm::ArrayRef<UnitRange> ranges) {
  const RowsOfStep& own = rows[index];
  const TileCtx& step = steps[own.step];
  const bool hasOneTile = modes.activations == CBMode::Ping;  // at a time in the buffer
  const bool isRing = !hasOneTile && IsConv3D(step.kind);
  const size_t inputPlaces = hasOneTile || isRing ? 1 : 2;

  // Find the place of the input. Its tiles can all use the same place, go through a ring, or take
  // turns in two halves.
  CBPlace place;
  if (hasOneTile) {
    place.activations = {ranges[0], ranges[0]};
  } else if (isRing) {
    place.activations = GetRing(ranges[0]);
  } else {
    place.activations = GetHalves(ranges.take_front(inputPlaces), index, rows.size());
  }
  place.weights = GetFilterPlace(modes.weights, ranges.drop_front(inputPlaces), index, rows.size());

  // If there are several images or tensors in the input, or several filters, they lie at equal
  // distances.
  if (const uint32_t planes = CountPlanes(step); planes != 1) {
    place.planeRows = own.activations / planes;
  }
  if (step.kind == Kind::TransposedConv) place.sliceRows = own.weights / CountSlices(step);
  return place;
}

// Returns how many bytes a table takes in its buffer, or the part of it for one tile if
// `isForOneTile` is true. A table has one value, or rows with a value for each channel. Each value
// counts as one byte. Tiles with fewer channels than others take the same room.
uint64_t GetTableBytes(const TableRequest& table, bool isForOneTile, uint32_t alignment) {
  if (table.isScalar) return 1;
  const TileCfg& cfg = *table.cfg;
  const uint32_t mostChannels = std::max(cfg.output.first.c, cfg.output.next.c);  // of a tile
  const uint64_t bytesOfTile = table.rows * AlignTo(mostChannels, alignment);
  return bytesOfTile * (isForOneTile ? 1 : cfg.counts.c);
}

// Finds places for the tables of one kind in their configuration buffer, a memory on the chip. Most
// tables have a value for each channel, such as a slope. Normally, whole tables lie there side by
// side. With `isPingPong`, all tables share two places, which only have room for the values of one
// tile. Returns false if the tables don't fit.
bool PlaceTables(TableKind kind, bool isPingPong, const TableRequests& requests,
                 TablePlaces& places) {
  constexpr uint32_t kAlignment = 16;
  const auto& tables = requests[static_cast<uint32_t>(kind)];
  auto& result = places[static_cast<uint32_t>(kind)];
  result.clear();
  if (tables.empty()) return true;

  // Request a place for each table, or two places that are large enough for any of them.
  MemoryRequests sizes;
  uint64_t largest = 0;
  for (const TableRequest& table : tables) {
    const uint64_t size = GetTableBytes(table, /*isForOneTile=*/isPingPong, kAlignment);
    largest = std::max(largest, size);
    if (largest > kConvolutionTableRegion[0].GetCapacity()) return false;
    sizes.push_back({.size = static_cast<uint32_t>(size), .alignment = kAlignment});
  }
  if (isPingPong) {
    sizes.assign(2, {.size = static_cast<uint32_t>(largest), .alignment = kAlignment});
  }

  // Find room for them. The tables of convolutions have a larger buffer than the others.
  const auto ranges = AllocateRequests(
      kind == TableKind::Convolution ? kConvolutionTableRegion : kTableRegion, sizes);
  if (!ranges) return false;

  // Slopes and operands have a buffer each, but commands count the addresses of both together:
  // those of operands go from 0 to 63, and those of slopes begin with 64.
  const uint32_t bufferStart = kind == TableKind::Slopes ? kTableRegion[0].units : 0;
  const auto getAddress = [&](size_t i) {
    return static_cast<uint8_t>((*ranges)[i].begin + bufferStart);
  };

  // With `isPingPong`, each table uses both places in turn. Otherwise it has a single one.
  for (size_t i = 0; i < tables.size(); ++i) {
    result.push_back(isPingPong ? TablePlace{getAddress(0), getAddress(1), true}
                                : TablePlace{getAddress(i), getAddress(i), false});
  }
  return true;
}

// A slot is the part of the share buffer that an engine writes. The loader has two slots: one for
// second operands of the element-wise engine, and one for all other tensors.
constexpr uint32_t kSecondOperandSlot = 0, kLoaderSlot = 7, kSlots = 8;
constexpr uint64_t kSlotUnit = 8192;  // bytes of the smallest regions

// The bytes of each slot, or std::nullopt if no connection uses it.
using Slots = std::array<std::optional<uint64_t>, kSlots>;

// Returns the engine whose slot the connection uses. If the element-wise engine takes the results
// of a convolution directly, this is the slot of the element-wise engine.
uint8_t GetWriter(const EngLinkCtx& connection) {
  return connection.sb.isDirectLink ? uint8_t{kEwe} : connection.sb.producer;
}
uint32_t GetSlot(const EngLinkCtx& connection) {
  const auto* ewe = connection.sb.FindConsumerData<EweData>();
  if (connection.sb.producer == kSbl && ewe && ewe->isSecondInput) return kSecondOperandSlot;
  return std::countr_zero(GetWriter(connection)) + 1;
}

// Returns the bytes that the connection needs in the share buffer.
uint64_t GetSize(const SBCtx& sb) {
  // If the element-wise engine takes its input directly from the convolution engine, its result
  // needs as much room as if the convolution engine wrote it.
  if (sb.producer == kEwe) {
    const SBCtx& input = *std::get<EweData>(sb.producerData).firstInput;
    if (input.isDirectLink) return GetShareBufferSize(sb, kConv, input.producerData);
  }
  return GetShareBufferSize(sb);
}

// Returns the bytes of the share buffer that no slot uses, or std::nullopt if the slots don't fit
// into it.
std::optional<uint64_t> GetUnusedBytes(const Slots& slots) {
  uint64_t sum = 0;
  for (const auto& size : slots) sum += size.value_or(0);
  if (sum > kShareBufferSize) return std::nullopt;
  return kShareBufferSize - sum;
}

// The share buffer is the memory through which engines pass tensors to each other. Each engine that
// writes there has a slot. Gives the unused bytes of the buffer to the slot of the last tensor that
// goes to memory, in whole units of 8 KB if there are any. Does nothing if there is no such tensor,
// or if a resize reads its slot. Returns false if the slots don't fit any more.
bool GiveUnusedBytes(const ConnectionList& connections, uint64_t unusedBytes, Slots& slots) {
  // Find the last tensor that the store engine (kSte) writes to memory.
  const EngLinkCtx* lastStored = nullptr;
  for (const EngLinkCtx& connection : connections) {
    if (connection.sb.consumers & kSte) lastStored = &connection;
  }
  if (!lastStored) return true;

  // A slot that a resize reads must keep its size.
  for (const EngLinkCtx& connection : connections) {
    const bool hasSameWriter = connection.sb.producer == lastStored->sb.producer;
    if (connection.sb.consumers & kResz && hasSameWriter) return true;
  }

  const uint64_t wholeUnitBytes = unusedBytes / kSlotUnit * kSlotUnit;
  *slots[GetSlot(*lastStored)] += wholeUnitBytes != 0 ? wholeUnitBytes : unusedBytes;
  return GetUnusedBytes(slots).has_value();
}

}  // namespace

// Returns the ways in which layers that are computed together (steps) can share the convolution
// buffer, the memory on the chip for their inputs and filters, in the order in which they should be
// tried. Ways in which the tiles of a step take turns in two places (PingPong) come before those
// with a single place (Ping).
llvm::SmallVector<ActAndWgtPlacements, 4> GetPlacements(llvm::ArrayRef<TileCtx> steps) {
  const auto usesBuffer = [](const TileCtx& step) { return step.UsesConvolutionBuffer(); };
  const size_t count = llvm::count_if(steps, usesBuffer);
  if (count == 0) return {};
  // Several steps take turns in two places for their inputs, and all filters stay in the buffer.
  if (count > 1) return {{CBMode::CrossLayerPingPong, CBMode::WeightNoReload}};

  // For a single step, combine the modes for its input (the activations) with those for its filter.
  const TileCtx& step = *llvm::find_if(steps, usesBuffer);
  llvm::SmallVector<ActAndWgtPlacements, 4> placements;
  for (const CBMode activations : {CBMode::PingPong, CBMode::Ping}) {
    // An input of several images or tensors can't have a single place.
    if (activations == CBMode::Ping && CountPlanes(step) != 1) continue;
    // The filter of a fully connected layer goes through a ring.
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

// Returns whether the filter of a convolution is compressed and too large for a single place
// (CBMode::Ping) in the convolution buffer. `filterRows` is the number of rows that it takes there.
static bool IsTooLargeForOnePlace(const TileCtx& step, uint64_t filterRows) {
  constexpr uint32_t kMaxCompressedBytes = 0x3FFFF;
  return step.hasCompressedFilter && IsConvolution(step.kind) &&
         filterRows * kCBRowBytes > kMaxCompressedBytes;
}

// Finds places in the convolution buffer, the memory on the chip from which the convolution engine
// reads, for the tiles and filters of all steps. These are layers that are computed together. Tries
// one mode of sharing the buffer after another. If the steps don't fit in any mode, tries all modes
// again without leading channels: channels before the input, which are only loaded because they
// share 16 bytes with its first channels. Returns std::nullopt if nothing fits.
std::optional<CBResult> PlaceConvolutions(llvm::ArrayRef<TileCtx> steps,
                                          llvm::ArrayRef<TileCfg> cfgs,
                                          llvm::ArrayRef<ConvWeightMode> weightModes,
                                          llvm::ArrayRef<ActAndWgtPlacements> placements,
                                          llvm::MutableArrayRef<CBPlace> places) {
  llvm::SmallVector<ActAndWgtPlacements, 4> allPlacements;
  if (placements.empty()) placements = allPlacements = GetPlacements(steps);
  const bool hasLeadingChannels = llvm::any_of(
      steps, [](const TileCtx& step) { return step.parts[0].leading || step.parts[1].leading; });

  MemoryRequests requests;
  for (const bool dropsLeadingChannels : {false, true}) {
    if (dropsLeadingChannels && !hasLeadingChannels) break;
    const RowsOfSteps rows = GetRowsOfSteps(steps, cfgs, weightModes, !dropsLeadingChannels);
    if (rows.empty()) return CBResult{};

    const bool needsTwoPlaces = IsTooLargeForOnePlace(steps[rows[0].step], rows[0].weights);
    for (const ActAndWgtPlacements& modes : placements) {
      // Give up at the first mode with a single place for such a filter, even if others follow.
      if (modes.weights == CBMode::Ping && needsTwoPlaces) return std::nullopt;
      if (!MakeRequests(steps, rows, modes, requests)) continue;
      const auto ranges = AllocateRequests(kCBRegions, requests);
      if (!ranges) continue;

      for (size_t i = 0; i < rows.size(); ++i) {
        places[rows[i].step] = GetPlace(steps, rows, i, modes, *ranges);
      }
      return CBResult{modes, dropsLeadingChannels};
    }
  }
  return std::nullopt;
}

// Finds places on the chip for all tables, most of which have values for each channel: the slopes
// of activations, the second operands of element-wise operations, and the parameters of
// convolutions. Prefers to load whole tables. If they don't fit, each tile loads its own part of
// them, into one of two places in turn (`isPingPong`). Returns false if that doesn't fit either.
bool PlaceTables(const TableRequests& requests, TablePlaces& places) {
  // Slopes and operands must agree, because the command has only one `isPingPong` bit for both.
  const auto placeSlopesAndOperands = [&](bool isPingPong) {
    return PlaceTables(TableKind::Slopes, isPingPong, requests, places) &&
           PlaceTables(TableKind::Operands, isPingPong, requests, places);
  };
  const auto placeConvolution = [&](bool isPingPong) {
    return PlaceTables(TableKind::Convolution, isPingPong, requests, places);
  };
  return (placeSlopesAndOperands(/*isPingPong=*/false) ||
          placeSlopesAndOperands(/*isPingPong=*/true)) &&
         (placeConvolution(/*isPingPong=*/false) || placeConvolution(/*isPingPong=*/true));
}

// Divides the share buffer, the memory through which engines pass tensors to each other, into
// slots: two for the loader, and one for each other engine that writes. A connection is a tensor
// that one engine passes to others. All connections with the same slot use it in turn. `places`
// gets the slot of each connection, in units of 4 KB. Returns false if the slots don't fit.
bool PlaceConnections(const ConnectionList& connections, llvm::SmallVectorImpl<UnitRange>& places) {
  // Give each slot the size of its largest connection.
  Slots slots;
  std::array<uint8_t, kSlots> writers = {};
  for (const EngLinkCtx& connection : connections) {
    const uint64_t size = GetSize(connection.sb);
    if (size > kShareBufferSize) return false;
    const uint32_t slot = GetSlot(connection);
    slots[slot] = std::max(slots[slot].value_or(0), AlignTo(size, 4096));
    writers[slot] = GetWriter(connection);
  }
  // A slot that a resize reads must have one of a few sizes. Other connections can have made it
  // larger, so round it up once more.
  for (const EngLinkCtx& connection : connections) {
    if (!(connection.sb.consumers & kResz)) continue;
    uint64_t& size = *slots[GetSlot(connection)];
    size = RoundForResize(size);
    if (size > kShareBufferSize) return false;
  }

  // If the share buffer has enough regions, give each slot whole ones. Only the two slots of the
  // loader can share a region.
  auto unusedBytes = GetUnusedBytes(slots);
  if (!unusedBytes) return false;
  const auto usedSlots = llvm::count_if(slots, [](const auto& slot) { return slot.has_value(); });
  if (usedSlots <= std::ssize(kSBRegions)) {
    for (uint32_t i = 0; i < kSlots; ++i) {
      const bool canShareRegion =
          slots[kSecondOperandSlot] && (i == kSecondOperandSlot || i == kLoaderSlot);
      if (slots[i] && !canShareRegion) slots[i] = AlignTo(*slots[i], kSlotUnit);
    }
    unusedBytes = GetUnusedBytes(slots);
    if (!unusedBytes) return false;
  }
  if (!GiveUnusedBytes(connections, *unusedBytes, slots)) return false;

  // Find a place for each slot.
  MemoryRequests requests;
  std::array<uint32_t, kSlots> requestOfSlot = {};
  for (uint32_t i = 0; i < kSlots; ++i) {
    if (!slots[i]) continue;
    requestOfSlot[i] = requests.size();
    requests.push_back({.size = static_cast<uint32_t>(*slots[i]), .group = writers[i]});
  }
  const auto ranges = AllocateRequests(kSBRegions, requests);
  if (!ranges) return false;
  places.clear();
  for (const EngLinkCtx& connection : connections)
    places.push_back((*ranges)[requestOfSlot[GetSlot(connection)]]);
  return true;
}

}  // namespace quiren::zuna::V3_0
