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

// The regions of the convolution buffer.
const auto kCBRegions = MakeRegions(kCBRowBytes, 256u, 512u, 256u, 512u, 512u);
// The slopes of PReLU and the second operands of the element-wise engine each have a buffer of this
// size.
const MemoryRegion kTableBuffer = MakeRegions(/*unitSize=*/16, 64u)[0];
// The buffer for the parameters of convolutions.
const MemoryRegion kConvolutionTableBuffer = MakeRegions(/*unitSize=*/16, 128u)[0];
// The regions of the share buffer.
const auto kSBRegions = MakeRegions(/*unitSize=*/4096, 2u, 2u, 2u, 2u, 4u, 4u);

// A step that uses the convolution buffer, and the rows of the buffer that its largest tile needs.
struct BufferedStep {
  const TileCtx* step;
  uint32_t index;  // of the step, among all steps
  uint64_t inputRows, filterRows;
};
using BufferedSteps = llvm::SmallVector<BufferedStep, 8>;

// Returns how many rows of the convolution buffer the input of the largest tile takes. This
// includes the rows and columns of the image that a tile takes over from the previous one.
uint64_t GetInputRows(const CBFormulaV2& formula, const TileCfg& cfg) {
  const TileSize &first = cfg.input.first, &next = cfg.input.next;
  const uint32_t tileH = std::max(first.h, next.h ? next.h + cfg.history.h : 0);
  const uint32_t tileW = std::max(first.w, next.w ? next.w + cfg.history.w : 0);
  return formula.GetRowCbAct(tileH, tileW);
}

// Returns how many rows of the convolution buffer the filter takes for the largest tile.
uint64_t GetFilterRows(const CBFormulaV2& formula, const TileCfg& cfg) {
  const uint32_t outputs = std::max(cfg.output.first.c, cfg.output.next.c);
  return CountSlices(formula.step) * formula.GetRowCbWgt(outputs);
}

// Returns the steps that use the convolution buffer, with the rows that they need there. `tiles`
// and `weightModes` have an element for each step. A weight mode says how the filter is stored.
//
// Memory is read in pieces of 16 bytes. If the input begins inside of a piece, the channels before
// it are loaded as well. With `hasLeadingChannels`, the rows have room for these channels.
BufferedSteps GetBufferedSteps(llvm::ArrayRef<TileCtx> steps, llvm::ArrayRef<TileCfg> tiles,
                               llvm::ArrayRef<ConvWeightMode> weightModes,
                               bool hasLeadingChannels) {
  BufferedSteps buffered;
  for (uint32_t i = 0; i < steps.size(); ++i) {
    if (!steps[i].UsesConvolutionBuffer()) continue;
    const CBFormulaV2 formula{steps[i], weightModes[i], hasLeadingChannels};
    buffered.push_back({.step = &steps[i],
                        .index = i,
                        .inputRows = GetInputRows(formula, tiles[i]),
                        .filterRows = GetFilterRows(formula, tiles[i])});
  }
  return buffered;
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

// Adds requests for two places in the convolution buffer, which the inputs of several steps take in
// turn. Returns false if a place would be larger than the buffer.
bool AddSharedPlacesForInputs(const BufferedSteps& steps, MemoryRequests& requests) {
  std::array<uint64_t, 2> largest = {};
  for (uint32_t i = 0; i < steps.size(); ++i) {
    largest[i % 2] = std::max(largest[i % 2], steps[i].inputRows);
  }
  // With 3 steps, for example, the inputs for the first tile go to the places 0, 1 and 0, and those
  // for the second tile to the places 1, 0 and 1. So if the number of steps is odd, each place must
  // be large enough for the largest input.
  if (steps.size() % 2) largest.fill(std::max(largest[0], largest[1]));
  return AddRequest(requests, largest[0], kActivations) &&
         AddRequest(requests, largest[1], kActivations);
}

// Returns how many places of the convolution buffer are for inputs in this mode: normally two,
// which the tiles use in turn. With CBMode::Ping, all tiles use the same place. A 3-D convolution
// also has a single place. This is a ring, where new images replace older ones.
uint32_t CountInputPlaces(const TileCtx& step, CBMode mode) {
  return mode == CBMode::Ping || IsConv3D(step.kind) ? 1 : 2;
}

// Adds requests for the places that the inputs of all steps need in the convolution buffer. Returns
// false if one place would be larger than the buffer.
bool AddPlacesForInputs(const BufferedSteps& steps, CBMode mode, MemoryRequests& requests) {
  if (mode == CBMode::CrossLayerPingPong) return AddSharedPlacesForInputs(steps, requests);
  // In the modes PingPong and Ping, a single step uses the buffer.
  const BufferedStep& single = steps.front();
  return AddRequest(requests, single.inputRows, kActivations, CountInputPlaces(*single.step, mode));
}

// Adds requests for the places that the filters of all steps need in the convolution buffer.
// Returns false if one place would be larger than the buffer.
bool AddPlacesForFilters(const BufferedSteps& steps, CBMode mode, MemoryRequests& requests) {
  // With WeightNoReload, the filters of all steps stay in the buffer.
  if (mode == CBMode::WeightNoReload) {
    return llvm::all_of(steps, [&](const BufferedStep& step) {
      return AddRequest(requests, step.filterRows, kWeights);
    });
  }
  // In the modes PingPong, Ring and Ping, a single step uses the buffer.
  return AddRequest(requests, steps.front().filterRows, kWeights, GetNumOfMemoryRequests(mode));
}

// Replaces `requests` by requests for places in the convolution buffer: first for the inputs of
// `steps`, then for their filters. The number of places depends on `modes`. Returns false if one
// place would be larger than the buffer.
bool MakeRequests(const BufferedSteps& steps, ActAndWgtPlacements modes, MemoryRequests& requests) {
  requests.clear();
  return AddPlacesForInputs(steps, modes.activations, requests) &&
         AddPlacesForFilters(steps, modes.weights, requests);
}

CBPlace::Halves GetRing(UnitRange range) { return {range, {range.end - 1, range.end}}; }

// The `count` steps put their tiles into two places in turn: first the first tile of each step,
// then the second tile of each step. Returns the places for the first and the second tile of the
// step at `index`. With 3 steps, for example, the first tiles go to the places 0, 1 and 0, and the
// second tiles to 1, 0 and 1. So the step at index 0 gets the places 0 and 1.
CBPlace::Halves GetAlternatingPlaces(llvm::ArrayRef<UnitRange> places, size_t index, size_t count) {
  const size_t first = index % 2;
  const size_t second = count % 2 ? 1 - first : first;
  return {places[first], places[second]};
}

// Returns where the input tiles of `step` lie in the convolution buffer. `ranges` begins with one
// or two places for inputs. If there are two, the `count` steps that use the buffer put their tiles
// into them in turn (see GetAlternatingPlaces). `step` is at `index` among these steps.
CBPlace::Halves GetInputPlace(const TileCtx& step, CBMode mode, llvm::ArrayRef<UnitRange> ranges,
                              size_t index, size_t count) {
  if (mode == CBMode::Ping) return {ranges[0], ranges[0]};
  if (IsConv3D(step.kind)) return GetRing(ranges[0]);
  return GetAlternatingPlaces(ranges, index, count);
}

// Returns where a filter lies in the convolution buffer. `ranges` are the places for filters. The
// layer is at `index` among the `count` layers that use the buffer.
CBPlace::Halves GetFilterPlace(CBMode mode, llvm::ArrayRef<UnitRange> ranges, size_t index,
                               size_t count) {
  if (mode == CBMode::Ring) return GetRing(ranges[0]);
  if (mode == CBMode::PingPong) return GetAlternatingPlaces(ranges, index, count);
  // In the modes WeightNoReload and Ping, each layer has a single place for its filter, which all
  // of its tiles use. So return this place twice.
  return {ranges[index], ranges[index]};
}

// Returns where the input and the filter of `step` lie in the convolution buffer. `count` steps
// share the buffer, and `step` is at `index` among them. `ranges` has the places for the inputs of
// all these steps, and then those for their filters. `modes` tell how the steps use these places.
CBPlace GetPlace(const TileCtx& step, size_t index, size_t count, ActAndWgtPlacements modes,
                 llvm::ArrayRef<UnitRange> ranges) {
  const auto filterRanges = ranges.drop_front(CountInputPlaces(step, modes.activations));
  CBPlace place;
  place.activations = GetInputPlace(step, modes.activations, ranges, index, count);
  place.weights = GetFilterPlace(modes.weights, filterRanges, index, count);
  return place;
}

// If the input or the filter of a step consists of several parts, the engine must know how many
// rows of the convolution buffer each part takes. Writes these numbers to `place`. `buffered` only
// has the number of rows that all parts take together.
void SetRowsOfParts(const BufferedStep& buffered, CBPlace& place) {
  const TileCtx& step = *buffered.step;
  // An input can consist of several images, or of two tensors.
  const uint32_t images = CountImagesInBuffer(step);
  if (images != 1) place.rowsPerImage = buffered.inputRows / images;
  // A transposed convolution computes several output pixels for each input pixel, and has a filter,
  // called a slice, for each of them.
  if (step.kind == Kind::TransposedConv) {
    place.sliceRows = buffered.filterRows / CountSlices(step);
  }
}

// Writes to `places` where the inputs and filters of `steps` lie in the convolution buffer.
// `ranges` are the parts of the buffer that were allocated for them. `modes` tell how the tiles
// share these parts.
void WritePlaces(const BufferedSteps& steps, ActAndWgtPlacements modes,
                 llvm::ArrayRef<UnitRange> ranges, llvm::MutableArrayRef<CBPlace> places) {
  for (size_t i = 0; i < steps.size(); ++i) {
    CBPlace& place = places[steps[i].index];
    place = GetPlace(*steps[i].step, i, steps.size(), modes, ranges);
    SetRowsOfParts(steps[i], place);
  }
}

// Returns whether the filter has the mode Ping, in which all its tiles use the same place in the
// convolution buffer. This mode is only possible if a single step uses the buffer.
bool HasSinglePlaceForFilter(const ActAndWgtPlacements& modes) {
  return modes.weights == CBMode::Ping;
}

// Returns whether `modes` include Ping for the filter, and a convolution has a compressed filter
// that is too large for this mode: with Ping, the part of the filter for one tile must have less
// than 256 KB. The mode PingPong needs no check. It puts two such parts into the buffer of 512 KB,
// so parts of 256 KB leave no room for the input, and never fit.
bool IsFilterTooLarge(const BufferedSteps& steps, llvm::ArrayRef<ActAndWgtPlacements> modes) {
  constexpr uint32_t kLimit = 256 * 1024;
  if (llvm::none_of(modes, HasSinglePlaceForFilter)) return false;
  const BufferedStep& single = steps.front();
  return single.step->hasCompressedFilter && IsConvolution(single.step->kind) &&
         single.filterRows * kCBRowBytes >= kLimit;
}

// Finds room in the convolution buffer for the inputs and filters of all steps, and writes to
// `places` where they lie. Each element of `modesToTry` says how the inputs share the buffer, and
// how the filters do. Returns the first one in which everything fits, or std::nullopt if there is
// none. Also returns std::nullopt if a compressed filter is too large.
std::optional<ActAndWgtPlacements> PlaceInFirstFittingMode(
    const BufferedSteps& steps, llvm::ArrayRef<ActAndWgtPlacements> modesToTry,
    llvm::MutableArrayRef<CBPlace> places) {
  if (IsFilterTooLarge(steps, modesToTry)) return std::nullopt;
  MemoryRequests requests;
  for (const ActAndWgtPlacements& modes : modesToTry) {
    if (!MakeRequests(steps, modes, requests)) continue;  // a request exceeds the whole buffer
    const auto ranges = AllocateRequests(kCBRegions, requests);
    if (!ranges) continue;  // there isn't enough room for all requests
    WritePlaces(steps, modes, *ranges, places);
    return modes;
  }
  return std::nullopt;
}

constexpr uint32_t kTableAlignment = 16;  // of tables in their buffers, in bytes

// Returns how many bytes a table takes on the chip, or the part of it for one tile. A table has one
// value, or rows with a value for each channel. Each value counts as one byte.
uint64_t GetTableBytes(const TableRequest& table, bool isForOneTile) {
  if (table.isScalar) return 1;
  const TileCfg& cfg = *table.cfg;
  const uint32_t mostChannels = std::max(cfg.output.first.c, cfg.output.next.c);  // of a tile
  const uint64_t bytesOfTile = table.rows * AlignTo(mostChannels, kTableAlignment);
  return bytesOfTile * (isForOneTile ? 1 : cfg.counts.c);
}

// Returns the size of each place that `tables` need. Normally, each table has a place of its own.
// With `isPingPong`, all tables share two places. Each of the two has room for the part of a table
// that one tile needs.
llvm::SmallVector<uint64_t, 4> GetSizesOfTablePlaces(llvm::ArrayRef<TableRequest> tables,
                                                     bool isPingPong) {
  llvm::SmallVector<uint64_t, 4> sizes;
  for (const TableRequest& table : tables) {
    sizes.push_back(GetTableBytes(table, /*isForOneTile=*/isPingPong));
  }
  if (!isPingPong) return sizes;
  const uint64_t largest = *llvm::max_element(sizes);
  return {largest, largest};
}

// Returns the places in `buffer` that the tables need. Normally, this is one for each table. With
// `isPingPong`, these are two places, which all tables share. Returns std::nullopt if the tables
// don't fit.
std::optional<llvm::SmallVector<UnitRange, 8>> AllocateTables(llvm::ArrayRef<TableRequest> tables,
                                                              bool isPingPong,
                                                              const MemoryRegion& buffer) {
  MemoryRequests requests;
  for (const uint64_t bytes : GetSizesOfTablePlaces(tables, isPingPong)) {
    if (bytes > buffer.GetFreeBytes()) return std::nullopt;
    requests.push_back({.size = static_cast<uint32_t>(bytes), .alignment = kTableAlignment});
  }
  return AllocateRequests(buffer, requests);
}

// Returns a region as large as the buffer for tables of this kind. It always begins at 0.
const MemoryRegion& GetTableBuffer(TableKind kind) {
  return kind == TableKind::Convolution ? kConvolutionTableBuffer : kTableBuffer;
}

// Returns the address of `range`, which is a part of the buffer for tables of this kind. Addresses
// and ranges are in units of 16 bytes.
uint8_t GetTableAddress(TableKind kind, const UnitRange& range) {
  // The addresses of slopes begin behind those of second operands.
  const uint32_t startOfBuffer = kind == TableKind::Slopes ? kTableBuffer.units : 0;
  return static_cast<uint8_t>(startOfBuffer + range.begin);
}

// Finds places for all tables of a kind, such as the slopes of PReLU, in the buffer for this kind.
// With `isPingPong`, each tile loads only its own part of the tables, into two places in turn.
// Returns false if they don't fit.
bool PlaceTablesOfKind(TableKind kind, bool isPingPong, const TableRequests& requests,
                       TablePlaces& places) {
  const auto& tables = requests[static_cast<uint32_t>(kind)];
  auto& placesOfKind = places[static_cast<uint32_t>(kind)];
  placesOfKind.clear();
  if (tables.empty()) return true;

  const auto ranges = AllocateTables(tables, isPingPong, GetTableBuffer(kind));
  if (!ranges) return false;
  if (isPingPong) {
    // All tables share two ranges, so they all get the same two addresses.
    const TablePlace sharedPlace = {.first = GetTableAddress(kind, (*ranges)[0]),
                                    .second = GetTableAddress(kind, (*ranges)[1]),
                                    .isPingPong = true};
    placesOfKind.assign(tables.size(), sharedPlace);
    return true;
  }
  // Each table has a range of its own, which all tiles use. So its two addresses are equal.
  for (const UnitRange& range : *ranges) {
    const uint8_t address = GetTableAddress(kind, range);
    placesOfKind.push_back({.first = address, .second = address, .isPingPong = false});
  }
  return true;
}

// A slot is the part of the share buffer that an engine writes. The loader has two slots: one for
// second operands of the element-wise engine, and one for all other tensors.
constexpr uint32_t kSecondOperandSlot = 0, kLoaderSlot = 7, kSlots = 8;
// The size of the smallest regions of the share buffer (see kSBRegions), in bytes.
constexpr uint64_t kSlotUnit = 8192;

// The bytes of each slot, or std::nullopt if no connection uses it.
using Slots = std::array<std::optional<uint64_t>, kSlots>;

size_t CountUsedSlots(const Slots& slots) {
  return llvm::count_if(slots, [](const auto& slot) { return slot.has_value(); });
}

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

// Returns the engine that writes to the slot. The loader is the only one that has two slots.
uint8_t GetWriterOfSlot(uint32_t slot) {
  return slot == kSecondOperandSlot ? uint8_t{kSbl} : static_cast<uint8_t>(1u << (slot - 1));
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

// Gives each slot the size of the largest connection that uses it. Returns false if a connection is
// larger than the share buffer.
bool ComputeSlotSizes(const ConnectionList& connections, Slots& slots) {
  constexpr uint64_t kBankBytes = 4096;
  for (const EngLinkCtx& connection : connections) {
    const uint64_t size = GetSize(connection.sb);
    if (size > kShareBufferSize) return false;
    std::optional<uint64_t>& slot = slots[GetSlot(connection)];
    slot = std::max(slot.value_or(0), AlignTo(size, kBankBytes));
  }
  return true;
}

// Rounds up the slots that a resize reads, since it can only read from slots of 4, 8, 16 or 32 KB.
// Returns false if a slot is too large for it.
bool RoundSlotsOfResizes(const ConnectionList& connections, Slots& slots) {
  for (const EngLinkCtx& connection : connections) {
    if (!(connection.sb.consumers & kResz)) continue;
    uint64_t& size = *slots[GetSlot(connection)];
    size = RoundForResize(size);
    if (size > kShareBufferSize) return false;
  }
  return true;
}

// Rounds the sizes of the slots up to multiples of 8 KB, the size of the smallest regions of the
// share buffer, since two engines can't write to the same region. If the loader has a slot for
// second operands, the loader's slots keep their sizes: these can share a region.
void RoundUpToRegions(Slots& slots) {
  const bool canLoaderShare = slots[kSecondOperandSlot].has_value();
  for (uint32_t i = 0; i < kSlots; ++i) {
    const bool isOfLoader = i == kSecondOperandSlot || i == kLoaderSlot;
    if (isOfLoader && canLoaderShare) continue;
    if (slots[i]) slots[i] = AlignTo(*slots[i], kSlotUnit);
  }
}

// Each engine that writes to the share buffer has a part of it for its results, called a slot. The
// loader can have two. Returns a place for each slot that is used, or std::nullopt if they don't
// fit. `slots` has their sizes.
std::optional<std::array<UnitRange, kSlots>> PlaceSlots(const Slots& slots) {
  // Different engines can't write to the same region of the buffer. So the requests of each engine
  // are a group, and groups get separate regions.
  MemoryRequests requests;
  for (uint32_t i = 0; i < kSlots; ++i) {
    if (!slots[i]) continue;
    requests.push_back({.size = static_cast<uint32_t>(*slots[i]), .group = GetWriterOfSlot(i)});
  }
  const auto ranges = AllocateRequests(kSBRegions, requests);
  if (!ranges) return std::nullopt;

  std::array<UnitRange, kSlots> places = {};
  size_t nextRange = 0;  // the ranges are in the order of the requests
  for (uint32_t i = 0; i < kSlots; ++i) {
    if (slots[i]) places[i] = (*ranges)[nextRange++];
  }
  return places;
}

// Returns the last connection whose data goes to memory, or nullptr if there is none.
const EngLinkCtx* FindLastStored(const ConnectionList& connections) {
  const EngLinkCtx* lastStored = nullptr;
  for (const EngLinkCtx& connection : connections) {
    if (connection.sb.consumers & kSte) lastStored = &connection;
  }
  return lastStored;
}

// Returns whether a resize reads data that the engine `producer` writes.
bool FeedsResize(uint8_t producer, const ConnectionList& connections) {
  return llvm::any_of(connections, [&](const EngLinkCtx& connection) {
    return connection.sb.consumers & kResz && connection.sb.producer == producer;
  });
}

// Finds the last connection whose data goes to memory, and adds the unused bytes of the share
// buffer to its slot. If there are 8 KB or more of them, only adds a multiple of 8 KB. Does nothing
// if no data goes to memory, or if the engine that writes this connection also writes data for a
// resize.
void GiveUnusedBytes(const ConnectionList& connections, uint64_t unusedBytes, Slots& slots) {
  const EngLinkCtx* lastStored = FindLastStored(connections);
  if (!lastStored || FeedsResize(lastStored->sb.producer, connections)) return;
  const uint64_t bytesOfWholeUnits = unusedBytes / kSlotUnit * kSlotUnit;
  *slots[GetSlot(*lastStored)] += bytesOfWholeUnits != 0 ? bytesOfWholeUnits : unusedBytes;
}

}  // namespace

// Returns the modes in which a single step can use the convolution buffer, in the order in which
// they should be tried. Each is a mode for the input and one for the filter.
static llvm::SmallVector<ActAndWgtPlacements, 4> GetPlacementsOfSingleStep(const TileCtx& step) {
  // Normally, tiles can take turns in two places (PingPong), or all use the same place (Ping).
  llvm::SmallVector<CBMode, 2> inputModes = {CBMode::PingPong, CBMode::Ping};
  llvm::SmallVector<CBMode, 2> filterModes = {CBMode::PingPong, CBMode::Ping};
  // The mode Ping isn't available for an input that consists of several images or tensors.
  const bool isOneImage = CountImagesInBuffer(step) == 1;
  if (!isOneImage) inputModes = {CBMode::PingPong};
  // All weights of a fully connected layer pass through a ring, where they replace older ones.
  if (step.kind == Kind::FullyConnected) filterModes = {CBMode::Ring};

  llvm::SmallVector<ActAndWgtPlacements, 4> placements;
  for (const CBMode activations : inputModes) {
    for (const CBMode weights : filterModes) placements.push_back({activations, weights});
  }
  return placements;
}

// Returns the modes in which these steps can share the convolution buffer, in the order in which
// they should be tried.
llvm::SmallVector<ActAndWgtPlacements, 4> GetPlacements(llvm::ArrayRef<TileCtx> steps) {
  const auto usesBuffer = [](const TileCtx& step) { return step.UsesConvolutionBuffer(); };
  const size_t count = llvm::count_if(steps, usesBuffer);
  if (count == 0) return {};
  if (count == 1) return GetPlacementsOfSingleStep(*llvm::find_if(steps, usesBuffer));
  return {{CBMode::CrossLayerPingPong, CBMode::WeightNoReload}};
}

uint32_t GetNumOfMemoryRequests(CBMode mode) {
  return mode == CBMode::PingPong || mode == CBMode::CrossLayerPingPong ? 2 : 1;
}

static bool HaveLeadingChannels(llvm::ArrayRef<TileCtx> steps) {
  return llvm::any_of(
      steps, [](const TileCtx& step) { return step.parts[0].leading || step.parts[1].leading; });
}

// Finds room in the convolution buffer for the inputs and filters of all steps, and writes to
// `places` where they lie. Tries several modes of sharing the buffer: those in `modesToTry`, or all
// if it is empty. Returns the mode that was used, or std::nullopt if none is possible.
std::optional<CBResult> PlaceConvolutions(llvm::ArrayRef<TileCtx> steps,
                                          llvm::ArrayRef<TileCfg> tiles,
                                          llvm::ArrayRef<ConvWeightMode> weightModes,
                                          llvm::ArrayRef<ActAndWgtPlacements> modesToTry,
                                          llvm::MutableArrayRef<CBPlace> places) {
  llvm::SmallVector<ActAndWgtPlacements, 4> allModes;
  if (modesToTry.empty()) {
    allModes = GetPlacements(steps);
    modesToTry = allModes;
  }

  // Memory is read in pieces of 16 bytes, so a tile can begin with channels that it doesn't need.
  // First try to find room for these leading channels as well.
  BufferedSteps buffered = GetBufferedSteps(steps, tiles, weightModes, /*hasLeadingChannels=*/true);
  if (buffered.empty()) return CBResult{};  // no step uses the buffer
  auto usedMode = PlaceInFirstFittingMode(buffered, modesToTry, places);
  if (usedMode) return CBResult{*usedMode, /*dropsLeadingChannels=*/false};

  // Then try to find room without the leading channels, if there are any. If that succeeds, an
  // input with leading channels must be copied beforehand, so that it begins at a multiple of 16
  // bytes.
  if (!HaveLeadingChannels(steps)) return std::nullopt;
  buffered = GetBufferedSteps(steps, tiles, weightModes, /*hasLeadingChannels=*/false);
  usedMode = PlaceInFirstFittingMode(buffered, modesToTry, places);
  if (usedMode) return CBResult{*usedMode, /*dropsLeadingChannels=*/true};
  return std::nullopt;
}

// Finds places for all tables of these kinds. Prefers to load whole tables. If they don't fit, each
// tile loads its own part of them (`isPingPong`). Returns false if that doesn't fit either.
static bool PlaceTablesOfKinds(std::initializer_list<TableKind> kinds,
                               const TableRequests& requests, TablePlaces& places) {
  for (const bool isPingPong : {false, true}) {
    const auto place = [&](TableKind kind) {
      return PlaceTablesOfKind(kind, isPingPong, requests, places);
    };
    if (llvm::all_of(kinds, place)) return true;
  }
  return false;
}

// Finds places on the chip for all tables, such as the slopes of PReLU. Returns false if they don't
// fit.
bool PlaceTables(const TableRequests& requests, TablePlaces& places) {
  // Either both the slopes and the operands are loaded as whole tables, or each tile loads its part
  // of both. So find places for both kinds together.
  return PlaceTablesOfKinds({TableKind::Slopes, TableKind::Operands}, requests, places) &&
         PlaceTablesOfKinds({TableKind::Convolution}, requests, places);
}

// Returns the sizes of the slots into which the share buffer is divided for these connections, or
// std::nullopt if they are too large.
static std::optional<Slots> GetSlotSizes(const ConnectionList& connections) {
  Slots slots;
  if (!ComputeSlotSizes(connections, slots)) return std::nullopt;
  // A resize can only read from slots of 4, 8, 16 or 32 KB.
  if (!RoundSlotsOfResizes(connections, slots)) return std::nullopt;
  // Normally, round the slots up to multiples of 8 KB, unless there are more slots than regions.
  if (CountUsedSlots(slots) <= std::size(kSBRegions)) RoundUpToRegions(slots);

  // Normally, the unused part of the share buffer goes to the slot of the last tensor that the
  // store engine copies to memory.
  const auto unusedBytes = GetUnusedBytes(slots);
  if (!unusedBytes) return std::nullopt;  // the slots are larger than the buffer
  GiveUnusedBytes(connections, *unusedBytes, slots);
  return slots;
}

// Divides the share buffer into slots: up to two for the loader, and one for each other engine that
// writes. `places` gets the slot of each connection. Returns false if the slots don't fit.
bool PlaceConnections(const ConnectionList& connections, llvm::SmallVectorImpl<UnitRange>& places) {
  const std::optional<Slots> slots = GetSlotSizes(connections);
  if (!slots) return false;
  const auto placesOfSlots = PlaceSlots(*slots);
  if (!placesOfSlots) return false;
  places.clear();
  for (const EngLinkCtx& connection : connections) {
    places.push_back((*placesOfSlots)[GetSlot(connection)]);
  }
  return true;
}

}  // namespace quiren::zuna::V3_0
