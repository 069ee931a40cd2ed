#include "proprietary/backends/zuna/v3/tiling/TileSearch.h"

#include <algorithm>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "proprietary/backends/zuna/v3/tiling/CBProposer.h"
#include "proprietary/backends/zuna/v3/tiling/TileBoxes.h"

namespace quiren::zuna::V3_0 {
namespace {

using Kind = TileComputationKind;
using Mode = ConvWeightMode;
using Placements = std::optional<ActAndWgtPlacements>;

// How many columns, rows and channels the engines normally compute at once.
constexpr TileSize kComputedAtOnce = {.w = 8, .h = 4, .c = 16};

// Returns the weight mode of a convolution, or of a fully connected layer: `wanted` if this is
// Wgt2OC or Wgt4OC and the convolution can use it, and otherwise the default mode of its kind.
Mode ChooseWeightMode(const TileCtx& step, Mode wanted) {
  const Mode defaultMode = GetDefaultWeightMode(step);
  const bool canUseOthers = defaultMode == Mode::Wgt1OC && !IsConv3D(step.kind);
  const bool wantsOther = wanted == Mode::Wgt2OC || wanted == Mode::Wgt4OC;
  return canUseOthers && wantsOther ? wanted : defaultMode;
}

// Returns the weight mode of the last convolution. With certain numbers of output channels, it can
// get WgtOC4 or WgtOC8, which compute several pixels at once.
Mode ChooseLastWeightMode(const TileCtx& step, Mode wanted, bool avoidsWgtOC4) {
  if (!step.hasComputedFilter) {
    if (CanUseWgtOC4(step) && !avoidsWgtOC4) return Mode::WgtOC4;
    if (wanted == Mode::WgtOC8 && CanUseWgtOC8(step)) return Mode::WgtOC8;
  }
  return ChooseWeightMode(step, wanted);
}

// Sets the weight modes of all convolutions, which tell how many outputs the engine computes at
// once. The last convolution gets WgtOC4 if it may use this mode. Otherwise, a convolution gets
// the mode `wanted`, or its default mode if `wanted` is std::nullopt or can't be used.
void SetWeightModes(TileContext& context, std::optional<Mode> wanted) {
  const Mode mode = wanted.value_or(Mode::Wgt1OC);
  bool isLast = true;
  for (size_t i = context.steps.size(); i-- > 0;) {
    const TileCtx& step = context.steps[i];
    if (!step.UsesConvolutionBuffer()) continue;
    context.weightModes[i] = isLast ? ChooseLastWeightMode(step, mode, context.avoidsWgtOC4)
                                    : ChooseWeightMode(step, mode);
    isLast = false;
  }
}

// Sets the weight modes of convolutions, and the possible layouts of all data in the share buffer.
// Returns false if the engines that share some data have no layout in common.
bool SetUpModesAndConnections(TileContext& context) {
  context.avoidsWgtOC4 = false;
  SetWeightModes(context, {});
  if (SetUpConnections(context.connections)) return true;

  // Other engines may not support the layout that a convolution writes in the weight mode WgtOC4.
  context.avoidsWgtOC4 = true;
  SetWeightModes(context, {});
  return SetUpConnections(context.connections);
}

// Tells the convolution that reads `connection` how many columns and rows of its input are kept
// from the previous tile. Returns whether there are any. `cfg` has the tiles of the convolution.
bool SetHistory(const TileCfg& cfg, SBCtx& connection) {
  // The fields have 8 bits, so larger numbers count as 255.
  const auto fitToField = [](uint32_t value) { return std::min(value, uint32_t{UINT8_MAX}); };
  // Along an axis with a single tile, there is no previous tile.
  const uint32_t columns = cfg.counts.w > 1 ? fitToField(cfg.history.w) : 0;
  const uint32_t rows = cfg.counts.h > 1 ? fitToField(cfg.history.h) : 0;
  for (EngineData& data : connection.consumerData) {
    if (auto* convolution = std::get_if<ConvData>(&data)) {
      convolution->histX = columns;
      convolution->histY = rows;
    }
  }
  return columns != 0 || rows != 0;
}

// Adds the shuffler engine (kHsfl) to the engines that read `connection`, if the shuffler must keep
// parts of each tile for the convolution's next tile. Removes the shuffler if it has nothing to
// keep: neither parts of tiles nor a tensor for a later layer.
void UpdateShuffler(EngLinkCtx& connection, const TileCfg& convolutionTiles) {
  const bool keepsPartsOfTiles = SetHistory(convolutionTiles, connection.sb);
  const bool keepsTensor = connection.kept.has_value();
  if (keepsPartsOfTiles) {
    connection.sb.consumers |= kHsfl;
  } else if (!keepsTensor) {
    connection.sb.consumers &= ~kHsfl;
  }
}

// Call this when layers have got new tiles. With some tiles, the shuffler engine must read the
// connection to keep parts of each tile for the next one. Adds the shuffler to the engines that
// read the connection, or removes it. The shuffler can also keep the whole tensor for a later
// layer. Returns false if the tiles that this later layer reads don't lie within the tiles of the
// connection.
bool RefreshFromStep(EngLinkCtx& connection) {
  const bool isReadAgainLater = connection.kept.has_value();
  if (isReadAgainLater && !HoldsKeptTensor(connection)) return false;

  const TileCfg* convolutionTiles = connection.readerCfg;  // nullptr if no convolution reads
  if (convolutionTiles) UpdateShuffler(connection, *convolutionTiles);
  return true;
}

// Returns whether the data of a connection is stored in memory, but its tiles leave out some rows
// or columns. They do so if the next layer doesn't need these: a convolution with a window of 1 x 1
// pixels and a stride of 3, for example, only reads every third row and column.
bool StoresWithGaps(const EngLinkCtx& connection) {
  const bool isStored = connection.sb.consumers & kSte;
  if (!isStored) return false;
  const TileSeries& tiles = connection.cfg->output;
  for (const auto axis : {&TileSize::h, &TileSize::w}) {
    const uint32_t count = connection.cfg->counts.*axis;
    const bool hasGapBehindFirst = count > 1 && tiles.first.*axis < tiles.secondStart.*axis;
    const bool hasGapBehindOthers = count > 2 && tiles.next.*axis < tiles.step.*axis;
    if (hasGapBehindFirst || hasGapBehindOthers) return true;
  }
  return false;
}

// Estimates how many cycles the engines take for a tile. If this is less than it takes to set up
// the next flow, the engines have to wait.
class TileTime {
 public:
  explicit TileTime(const TileContext& context)
      : context_(context), is8Bit_(context.steps[0].elementSize == 1) {}

  // Estimates how many cycles a tile takes: the time to load the data of the first step, and to
  // compute all plain and depthwise convolutions before the last step. If there are more than four
  // such convolutions, only counts the last four, without the loading. Returns 0 if there are none.
  uint64_t EstimateCycles() const {
    constexpr size_t kMaxConvolutions = 4;
    const llvm::ArrayRef<TileCtx> steps = context_.steps;
    const auto isCounted = [](const TileCtx& step) {
      return step.kind == Kind::Conv || step.kind == Kind::Depthwise;
    };
    const size_t convolutions = llvm::count_if(steps.drop_back(), isCounted);
    if (convolutions == 0) return 0;

    uint64_t cycles = convolutions <= kMaxConvolutions ? EstimateLoading() : 0;

    // Add the time to compute the last `kMaxConvolutions` convolutions before the last step.
    size_t remaining = kMaxConvolutions;
    for (size_t i = steps.size() - 1; i-- > 0 && remaining > 0;) {
      if (!isCounted(steps[i])) continue;
      const TileSize& tile = context_.cfgs[i].output.first;
      const uint64_t blocks =
          DivideCeil(tile.c, 16) * DivideCeil(tile.h, 4) * DivideCeil(tile.w, 8);
      cycles += blocks * EstimateBlock(steps[i]);
      --remaining;
    }
    return cycles;
  }

 private:
  // Returns the cycles to load the input and the filter of the first step. The estimate assumes
  // that a tile of the input is as large as a tile of the output.
  uint64_t EstimateLoading() const {
    const TileCtx& step = context_.steps[0];
    const TileSize& tile = context_.cfgs[0].output.first;
    const uint64_t lines = DivideCeil(tile.c, is8Bit_ ? 16 : 8);  // of 16 bytes, in each pixel
    const uint64_t words = DivideCeil(tile.c, is8Bit_ ? 4 : 2);   // of 4 bytes
    const uint64_t columns = DivideCeil(tile.w, 2 * step.stride.width) * 2 * step.stride.width;
    const uint64_t rows = DivideCeil(tile.h, 8 * step.stride.height) * 8 * step.stride.height;
    return lines * tile.w * tile.h + 4 * uint64_t{step.filterRows} + columns * rows * words / 16;
  }

  // Returns the cycles for a block of 4 rows, 8 columns and 16 channels.
  uint64_t EstimateBlock(const TileCtx& step) const {
    // Taps are the positions in the window. If the window is narrower or lower than the stride, it
    // counts as wide or as high as the stride.
    const uint64_t taps = uint64_t{std::max(step.kernel.width, step.stride.width)} *
                          std::max(step.kernel.height, step.stride.height);
    const uint64_t cycles = step.kind == Kind::Conv ? EstimatePlainBlock(step.output.c, taps)
                                                    : EstimateDepthwiseBlock(step.stride, taps);
    const uint64_t minCycles = is8Bit_ ? 16 : 32;
    return std::max(cycles, minCycles);
  }

  // Returns the cycles for a block of a plain convolution. They grow with its output channels.
  uint64_t EstimatePlainBlock(uint32_t outputChannels, uint64_t taps) const {
    const uint64_t words = DivideCeil(outputChannels, is8Bit_ ? 4 : 2);  // of 4 bytes
    const uint64_t cyclesPerWord = is8Bit_ ? 1 : 2;
    return cyclesPerWord * words * taps;
  }

  // Returns the cycles for a block of a depthwise convolution. They depend on its window and
  // stride, and on the type of the first step's input.
  uint64_t EstimateDepthwiseBlock(const NNSize& stride, uint64_t taps) const {
    uint32_t typeFactor = 4;  // for 16-bit data
    if (is8Bit_) typeFactor = IsAsym8Bit(context_.steps[0].inputType) ? 2 : 1;

    const uint32_t strideArea = stride.width * stride.height;
    uint32_t strideFactor = 4;
    if (strideArea == 1) strideFactor = 2;
    if (strideArea == 2) strideFactor = 3;
    return (2 + (taps - 1) / 2) * typeFactor * strideFactor;
  }

  const TileContext& context_;
  const bool is8Bit_;
};

// What became of an attempt to use tiles of a certain size.
enum class Trial {
  Fits,
  // Allocate finds no places on the chip for the data of the tiles. The usual reason is that there
  // is too little room.
  TooLarge,
  Impossible  // the steps can't be computed in such tiles
};

// Call this if the size `sizes.tile()` is too large. Goes on to another size, and can skip many
// that are too large as well. To find out which sizes to skip, calls `attempt` for a few of them.
// The size at which this function stops can still be too large.
template <typename Attempt>
void SkipTooLargeSizes(TileBox& sizes, Attempt& attempt) {
  sizes.StepToFit([&](const TileSize& tile) { return attempt(tile) != Trial::TooLarge; });
}

// Goes through a range of tile sizes until one fits. `attempt` tries a size. It returns `TooLarge`
// if the data of the tiles needs too much room on the chip, and `Impossible` if the engines can't
// compute such tiles at all. Returns false if it finds no size that fits.
template <typename Attempt>
bool FindFit(TileBox& sizes, Attempt&& attempt) {
  constexpr uint32_t kMaxImpossible = 100'000;  // ends a search that would take too long
  uint32_t numImpossible = 0;
  while (!sizes.isExhausted() && numImpossible < kMaxImpossible) {
    switch (attempt(sizes.tile())) {
      case Trial::Fits:
        return true;
      case Trial::TooLarge:  // so skip other sizes that are too large as well
        SkipTooLargeSizes(sizes, attempt);
        break;
      case Trial::Impossible:  // says nothing about other sizes, so just try the next one
        ++numImpossible;
        sizes.Step();
        break;
    }
  }
  return false;
}

// Returns the smallest tile size that the search normally tries for a layer: one pixel, with as
// many channels as the engines compute at once.
TileSize GetSmallestTile(const TileCtx& layer) {
  return {.w = 1, .h = 1, .c = std::min(layer.output.c, kComputedAtOnce.c)};
}

// Returns the largest tile size that the search should try for a layer, or std::nullopt if there is
// no room for any tile. `placements` and `weightMode` tell how a convolution uses its buffer.
std::optional<TileSize> GetLargestTile(const TileCtx& layer, const Placements& placements,
                                       Mode weightMode) {
  const auto largest = GetCutoffLargestOTile(layer, placements, weightMode);
  const bool hasRoom = largest && largest->c >= GetSmallestTile(layer).c;
  return hasRoom ? largest : std::nullopt;
}

// Adds the tile sizes to try if one of the layers is a global pool. The pool needs whole images, so
// all tiles have the full width and height. If one of the layers is a convolution, all tiles also
// have all channels.
void AddGlobalPoolBoxes(const TileContext& context, const TileSize& largest,
                        TileCandidateSpace& space) {
  space.AddFullOutputBox();
  const bool needsAllChannels =
      llvm::any_of(context.steps, [](const TileCtx& step) { return IsConvolution(step.kind); });
  if (needsAllChannels) return;
  const uint32_t channelsPerLine = 16 / context.steps.back().elementSize;  // lines of 16 bytes
  space.AddBox(largest, {largest.w, largest.h, channelsPerLine});
}

// Returns whether the search should first try tiles of the largest width for a layer. As a
// heuristic, it does so for convolutions with 1 or 4 output channels.
bool PrefersWideTiles(const TileCtx& layer) {
  return IsConvolution(layer.kind) && (layer.output.c == 1 || layer.output.c == 4);
}

// Returns whether one of the steps pools a whole image to a single pixel.
bool HasGlobalPool(llvm::ArrayRef<TileCtx> steps) {
  return llvm::any_of(steps, [](const TileCtx& step) {
    return step.kind == Kind::GlobalPool || step.kind == Kind::WholePool;
  });
}

// Returns the tile sizes that the search should try for the output of the last layer. A box is a
// range of tile sizes. Between its two ends, the widths, heights and numbers of channels are
// normally multiples of `increments`. `weightMode` says how many outputs of a convolution are
// computed at once.
TileBoxes BuildStepSearchBoxes(const TileContext& context, const TileSize& smallest,
                               const TileSize& largest, const TileSize& increments,
                               Mode weightMode) {
  TileCandidateSpace space(context, weightMode, smallest, largest);  // collects the boxes
  const TileCtx& last = context.steps.back();
  if (HasGlobalPool(context.steps)) {
    AddGlobalPoolBoxes(context, largest, space);
  } else if (last.kind == Kind::FullyConnected) {
    space.AddFCBox();
  } else if (PrefersWideTiles(last)) {
    // As a heuristic, begin with wide tiles for convolutions with 1 or 4 output channels.
    space.AddHeightShrinkBox(increments);       // first tiles of the largest width
    space.AddWidthHeightShrinkBox(increments);  // then narrower ones
    // This adds the same sizes again, since tiles of these convolutions always have all channels.
    space.AddAllShrinkBox(increments);
  } else {
    space.AddFullOutputBox();          // the whole output as a single tile
    space.AddShrinkBoxes(increments);  // smaller tiles
  }
  return std::move(space.boxes);
}

// How a convolution or a fully connected layer is computed. If a member is std::nullopt, Allocate
// chooses it.
struct ConvolutionSettings {
  std::optional<Mode> weightMode;  // how many outputs the engine computes at once
  Placements placements;           // how the input and the filter share the convolution buffer
};
constexpr ConvolutionSettings kLetAllocateChoose = {std::nullopt, std::nullopt};

bool Allocate(TileContext& context, const ConvolutionSettings& settings) {
  llvm::SmallVector<ActAndWgtPlacements, 1> placements;
  if (settings.placements) placements.push_back(*settings.placements);
  return Allocate(context, settings.weightMode, placements);
}

// Returns how many bytes a step reads from memory, in the better order of its tiles. ComputeTraffic
// must have computed the numbers for both orders.
uint64_t GetLeastTraffic(const TileCfg& cfg) {
  return std::min(cfg.imageFirstTraffic.total(), cfg.channelsFirstTraffic.total());
}

// Writes the tiles `cfg`, which were found earlier, back to `context`, and finds places for their
// data again. `context` must have a single step. Does nothing if `context` still holds these tiles.
// Returns false if there is no room for the data.
bool RestoreTiles(TileContext& context, const TileCfg& cfg, const ConvolutionSettings& settings) {
  const bool havePlaces = context.cfgs[0] == cfg;
  if (havePlaces) return true;
  context.cfgs[0] = cfg;
  return Allocate(context, settings);
}

// Chooses the order in which the tiles are computed, so that the steps read little from memory.
void ChooseTileOrder(TileContext& context) {
  ComputeTraffic(context);
  ChooseWalkMode(context);
}

// Returns along which axes the search may cut the output of the last step.
TilingFlags GetCuttableAxes(const TileContext& context) {
  // The weight mode only matters for outputs with at most 4 channels, which WgtOC4 can't cut. The
  // search never cuts so few channels anyway, so any mode will do here.
  return GetTilingFlags(context, Mode::Wgt1OC);
}

// Cuts a single layer into tiles whose first one has the size `tile`, and finds places on the chip
// for their data. Writes the tiles and the places to `context`.
Trial TryTiles(TileContext& context, const TileSize& tile, const TilingFlags& cuttableAxes,
               const ConvolutionSettings& settings) {
  const auto cfg = MakeTileCfg(context.steps[0], tile, cuttableAxes, /*history=*/{});
  if (!cfg) return Trial::Impossible;
  context.cfgs[0] = *cfg;
  return Allocate(context, settings) ? Trial::Fits : Trial::TooLarge;
}

// Cuts a single layer into tiles of the first size that fits on the chip. `context` then holds
// these tiles, in `cfgs[0]`, and the places of their data. Returns false if no size fits.
bool CutIntoFirstFit(TileContext& context, TileBox& sizes, const ConvolutionSettings& settings) {
  const TilingFlags cuttableAxes = GetCuttableAxes(context);
  const bool hasFound = FindFit(
      sizes, [&](const TileSize& tile) { return TryTiles(context, tile, cuttableAxes, settings); });
  if (hasFound) ChooseTileOrder(context);
  return hasFound;
}

// Searches for tiles of a single layer. Finds the first tiles that fit on the chip in each of the
// `boxes`, which are ranges of tile sizes. Takes those that read the least from memory or, with
// `firstFit`, the first ones. Returns false if no tiles fit.
bool SearchBoxes(TileContext& context, TileBoxes boxes, const ConvolutionSettings& settings,
                 bool firstFit) {
  std::optional<TileCfg> best;
  for (TileBox& sizes : boxes) {
    const bool hasFound = CutIntoFirstFit(context, sizes, settings);
    if (!hasFound) continue;
    if (firstFit) return true;  // `context` already holds these tiles
    const TileCfg& found = context.cfgs[0];
    if (!best || GetLeastTraffic(found) < GetLeastTraffic(*best)) best = found;
  }
  if (!best) return false;
  // `context` holds the tiles that were tried last. Let it hold the best ones again.
  return RestoreTiles(context, *best, settings);
}

// What SearchTileStep has found.
enum class Verdict {
  NoTiles,
  SmallTiles,  // the output is cut, and tiles have fewer than 8 rows or columns
  ShortTiles,  // they take less time than it takes to set up the next flow
  GoodTiles    // all others, some of which take little time, too
};

// Returns whether the last step is cut into tiles with fewer than 8 rows or columns.
bool HasSmallTiles(const TileContext& context) {
  const TileCfg& cfg = context.cfgs.back();
  const bool isCut = cfg.counts.w > 1 || cfg.counts.h > 1 || cfg.counts.c > 1;
  if (!isCut) return false;
  const TileSize &first = cfg.output.first, &next = cfg.output.next;
  const auto isSmall = [](uint32_t size) { return size > 0 && size < 8; };
  return isSmall(first.w) || isSmall(first.h) || isSmall(next.w) || isSmall(next.h);
}

// Returns the tile that the engines compute at once, or less if the output `whole` is smaller.
// Along an axis that can't be cut, the tile is as large as the output.
TileSize GetTileComputedAtOnce(const TileSize& whole, const TilingFlags& cuttableAxes) {
  return {.w = cuttableAxes.w ? std::min(whole.w, kComputedAtOnce.w) : whole.w,
          .h = cuttableAxes.h ? std::min(whole.h, kComputedAtOnce.h) : whole.h,
          .c = cuttableAxes.c ? std::min(whole.c, kComputedAtOnce.c) : whole.c};
}

// Returns `tile` with 8 more columns and 4 more rows. Adds no columns if the tile would become
// wider than the output `whole`, and no rows if it would become higher.
TileSize Enlarge(TileSize tile, const TileSize& whole) {
  if (tile.w + kComputedAtOnce.w <= whole.w) tile.w += kComputedAtOnce.w;
  if (tile.h + kComputedAtOnce.h <= whole.h) tile.h += kComputedAtOnce.h;
  return tile;
}

// Searches for tiles in which several steps, which are layers, can be computed together.
// TakeLongTiles looks for tiles that take more than `setUpCycles` cycles, the time to set up the
// next flow. With shorter tiles, which TakeAnyTiles accepts, the engines normally have to wait.
class JointSearch {
 public:
  JointSearch(TileContext& context, uint32_t setUpCycles)
      : context_(context),
        cuttableAxes_(GetCuttableAxes(context)),
        histories_(GetHistories(context)),
        setUpCycles_(setUpCycles),
        needsLongTiles_(llvm::none_of(
            context.steps, [](const TileCtx& step) { return step.kind == Kind::WholePool; })) {}

  // Searches for tiles that take more than `setUpCycles_` cycles, so that the engines needn't wait
  // until the next flow is set up. `context_` then holds the tiles that were found. These can still
  // be too short, since the search isn't exact. Returns false if `setUpCycles_` is 0, if
  // TakesLongEnough returns false for the whole output, or if no tiles fit on the chip.
  bool TakeLongTiles() {
    if (setUpCycles_ == 0) return false;  // there is nothing to wait for, so any tiles will do
    if (!TakesLongEnough(context_.steps.back().output)) return false;
    return TakeFirstFit(/*smallest=*/GetSmallestLongTile());
  }
  // Searches for any tiles that fit on the chip, even if they take so little time that the engines
  // have to wait for the next flow. `context_` then holds these tiles. Returns false if there are
  // none.
  bool TakeAnyTiles() { return TakeFirstFit(/*smallest=*/GetSmallestTile(context_.steps.back())); }

 private:
  // Returns whether a tile of this size takes more than `setUpCycles_` cycles. Also returns false
  // if the steps can't be computed in such tiles. Always returns true if `needsLongTiles_` is
  // false.
  bool TakesLongEnough(const TileSize& tile) { return !needsLongTiles_ || !FitsRVBound(tile); }

  // Returns about the smallest tile size that takes more than `setUpCycles_` cycles. With smaller
  // tiles, the engines would have to wait for the next flow. If no such size is found, or if
  // waiting doesn't matter, returns the result of GetSmallestTile.
  TileSize GetSmallestLongTile() {
    const TileCtx& last = context_.steps.back();
    if (!needsLongTiles_) return GetSmallestTile(last);

    // Let the tile grow along its width and its height until it takes more than `setUpCycles_`
    // cycles.
    TileSize tile = GetTileComputedAtOnce(last.output, cuttableAxes_);
    while (!TakesLongEnough(tile)) {
      const TileSize larger = Enlarge(tile, last.output);
      const bool canGrow = larger != tile;
      if (!canGrow) return GetSmallestTile(last);
      tile = larger;
    }
    return tile;
  }

  // Takes the first tiles that fit on the chip. `context_` then holds these tiles and the places of
  // their data. Returns false if no tiles fit. `smallest` limits the sizes that are tried.
  bool TakeFirstFit(const TileSize& smallest) {
    const auto attempt = [this](const TileSize& tile) { return Try(tile); };
    for (TileBox& sizes : ListSizes(smallest)) {
      const bool hasFound = FindFit(sizes, attempt);
      if (!hasFound) continue;
      ChooseTileOrder(context_);
      return true;
    }
    return false;
  }

  // Returns the ranges of tile sizes to try, or none if there is no room for any tile.
  TileBoxes ListSizes(const TileSize& smallest) const {
    // Allocate chooses how many channels a convolution computes at once. Assume 16 here, as usual.
    constexpr Mode kUsualMode = k16ChannelsOfPixel;
    const auto largest =
        GetLargestTile(context_.steps.back(), /*placements=*/std::nullopt, kUsualMode);
    if (!largest) return {};
    return BuildStepSearchBoxes(context_, smallest, *largest, /*increments=*/kComputedAtOnce,
                                kUsualMode);
  }

  // Cuts all steps into tiles, so that the first tile of the last step has the size `tile`. Returns
  // false if the steps can't be computed in such tiles.
  bool SetTiles(const TileSize& tile) {
    const auto cfg = MakeTileCfg(context_.steps.back(), tile, cuttableAxes_, histories_.back());
    if (!cfg) return false;
    context_.cfgs.back() = *cfg;
    return DeriveTileCfgs(context_, histories_);
  }

  // Cuts all steps into tiles, and finds places on the chip for their data.
  Trial Try(const TileSize& tile) {
    if (!SetTiles(tile)) return Trial::Impossible;
    return Allocate(context_, kLetAllocateChoose) ? Trial::Fits : Trial::TooLarge;
  }

  // Returns whether a tile of this size takes at most `setUpCycles_` cycles. This is too short for
  // TakeLongTiles, because the engines normally have to wait for the next flow then. Also returns
  // true if the steps can't be computed in such tiles. Overwrites the tiles in `context_`.
  bool FitsRVBound(const TileSize& tile) {
    return !SetTiles(tile) || TileTime(context_).EstimateCycles() <= setUpCycles_;
  }

  TileContext& context_;
  const TilingFlags cuttableAxes_;  // along which the output of the last step can be cut
  // How many columns and rows of its input each step keeps from the previous tile.
  const llvm::SmallVector<RBHistoryType, 4> histories_;
  const uint32_t setUpCycles_;  // the time to set up the next flow
  // Whether TakeLongTiles looks for tiles that take more than `setUpCycles_` cycles. This is false
  // if one of the steps is a WholePool. TakeLongTiles then takes any tiles that fit on the chip.
  const bool needsLongTiles_;
};

// Searches for tiles in which several steps can be computed together, and returns how good they
// are. Prefers long tiles: those that take more than `setUpCycles` cycles, the time to set up the
// next flow. With shorter ones, the engines have to wait.
Verdict SearchTileStep(TileContext& context, uint32_t setUpCycles) {
  JointSearch search(context, setUpCycles);
  const bool hasLongTiles = search.TakeLongTiles();
  const bool hasTiles = hasLongTiles || search.TakeAnyTiles();
  if (!hasTiles) return Verdict::NoTiles;
  if (HasSmallTiles(context)) return Verdict::SmallTiles;
  // Tiles that TakeAnyTiles has found count as good, even if they take so little time that the
  // engines have to wait. Only tiles that TakeLongTiles has found can get the verdict ShortTiles.
  if (!hasLongTiles) return Verdict::GoodTiles;

  // TakeLongTiles can also find tiles that are too short. So check how long the found tiles take.
  const bool areShort = TileTime(context).EstimateCycles() <= setUpCycles;
  return areShort ? Verdict::ShortTiles : Verdict::GoodTiles;
}

// Returns whether the weight mode Wgt2OC is worth trying: only if the filter is compressed, its
// window small, and the input has no zero point.
bool AllowsWgt2OC(const TileCtx& step) {
  const auto isSmall = [](uint32_t stride, uint32_t kernel) {
    return stride < 5 ? kernel <= 5 * stride : kernel < 32;
  };
  return step.hasCompressedFilter && !IsAsym8Bit(step.inputType) &&
         isSmall(step.stride.width, step.kernel.width) &&
         isSmall(step.stride.height, step.kernel.height);
}

// Returns whether the search should try a proposal for a convolution.
bool IsWorthTrying(const CBProposal& proposal, const TileCtx& step) {
  if (IsDepthwise(step.kind)) return true;
  // With CBMode::Ping, the convolution buffer holds only one tile at a time. Skip proposals that
  // use this mode for both the input and the filter. SearchMinimalTiles tries this if nothing else
  // fits.
  if (proposal.placements == ActAndWgtPlacements{CBMode::Ping, CBMode::Ping}) return false;
  if (proposal.weightMode == Mode::Wgt2OC) return AllowsWgt2OC(step);
  if (proposal.weightMode == Mode::Wgt4OC) return !step.hasPrunedFilter;
  return true;
}

// Returns the settings that are worth trying for a fully connected layer, the preferred ones first.
llvm::SmallVector<ConvolutionSettings, 16> GetSettingsForFullyConnected() {
  // The tiles of the input take turns in two places of the buffer (PingPong) or, if these don't
  // fit, all use one place (Ping). The filter goes through a ring.
  constexpr ActAndWgtPlacements kTwoPlaces = {.activations = CBMode::PingPong,
                                              .weights = CBMode::Ring};
  constexpr ActAndWgtPlacements kOnePlace = {.activations = CBMode::Ping, .weights = CBMode::Ring};
  return {{.weightMode = std::nullopt, .placements = kTwoPlaces},
          {.weightMode = std::nullopt, .placements = kOnePlace}};
}

// Returns the settings that are worth trying for a layer, the preferred ones first. They say how
// many outputs the engine computes at once (`weightMode`), and how the input and the filter share
// the convolution buffer (`placements`).
llvm::SmallVector<ConvolutionSettings, 16> GetSettingsToTry(const TileCtx& layer) {
  if (layer.kind == Kind::FullyConnected) return GetSettingsForFullyConnected();

  llvm::SmallVector<ConvolutionSettings, 16> settings;
  for (const CBProposal& proposal : Propose(layer)) {
    if (!IsWorthTrying(proposal, layer)) continue;
    settings.push_back({.weightMode = proposal.weightMode, .placements = proposal.placements});
  }
  // `settings` is empty if Propose returns nothing, as for pools, or nothing that is worth trying.
  // Allocate then chooses the settings.
  if (settings.empty()) settings.push_back(kLetAllocateChoose);
  return settings;
}

// The widths, heights and channels of blocks in the share buffer, and a smaller size that is tried
// last. Tiles that consist of whole blocks waste the least room there.
constexpr TileSize kBlocks[] = {{8, 1, 64}, {4, 2, 64}, {2, 4, 64}, {8, 4, 16},
                                {8, 2, 32}, {4, 4, 32}, {16, 8, 4}, {1, 1, 16}};

// Returns false if `block` has more channels than the output of the layer. But blocks with up to 16
// channels suit any layer, because the engines compute 16 channels at once.
bool SuitsChannels(const TileSize& block, const TileCtx& layer) {
  return block.c <= std::max(layer.output.c, kComputedAtOnce.c);
}

// Searches for tiles of a single layer. Normally tries the whole output as a single tile, and
// smaller tiles whose sizes are multiples of `block`. Returns false if no tiles fit on the chip.
bool SearchTilesOfBlocks(TileContext& context, const TileSize& block,
                         const ConvolutionSettings& settings) {
  const TileCtx& layer = context.steps[0];
  const Mode weightMode = settings.weightMode.value_or(GetDefaultWeightMode(layer));
  const auto largest = GetLargestTile(layer, settings.placements, weightMode);
  if (!largest) return false;
  TileBoxes sizes = BuildStepSearchBoxes(context, GetSmallestTile(layer), *largest,
                                         /*increments=*/block, weightMode);
  return SearchBoxes(context, std::move(sizes), settings, /*firstFit=*/false);
}

// Searches for tiles of a single layer. Returns false if none of the sizes fits on the chip.
bool SearchSingleStep(TileContext& context) {
  const TileCtx& layer = context.steps[0];
  const auto settingsToTry = GetSettingsToTry(layer);
  // Tiles that consist of whole blocks waste the least room in the buffer that engines share. Take
  // the first size of blocks for which any tiles fit on the chip.
  for (const TileSize& block : kBlocks) {
    if (!SuitsChannels(block, layer)) continue;
    for (const ConvolutionSettings& settings : settingsToTry) {
      if (SearchTilesOfBlocks(context, block, settings)) return true;
    }
  }
  return false;
}

// Returns settings with which the input and the filter of a layer take little room in the
// convolution buffer. Normally, the buffer then holds one tile of each at a time (CBMode::Ping).
ConvolutionSettings GetSettingsForLittleRoom(const TileCtx& step) {
  if (!step.UsesConvolutionBuffer()) return kLetAllocateChoose;
  ActAndWgtPlacements placements = {.activations = CBMode::Ping, .weights = CBMode::Ping};
  if (IsConv3D(step.kind)) placements.activations = CBMode::PingPong;
  if (step.kind == Kind::FullyConnected) placements.weights = CBMode::Ring;
  return {.weightMode = std::nullopt, .placements = placements};
}

// Returns the tile sizes to try for a layer if there is little room. A box is a range of sizes,
// from one size to another.
TileBoxes BuildMinimalBoxes(const TileContext& context, Mode mode, const TileSize& largest) {
  const TileSize& whole = context.steps[0].output;
  const TileSize smallest = GetSmallestTile(context.steps[0]);
  TileCandidateSpace space(context, mode, smallest, largest);
  if (context.steps[0].kind == Kind::FullyConnected) {
    space.AddFCBox();
  } else {
    // Begin with two single sizes: few channels of the whole image, and all channels of one pixel.
    const TileSize fewChannels = {.w = whole.w, .h = whole.h, .c = smallest.c};
    const TileSize onePixel = {.w = 1, .h = 1, .c = whole.c};
    space.AddBox(/*from=*/fewChannels, /*to=*/fewChannels);
    space.AddBox(/*from=*/onePixel, /*to=*/onePixel);
    // Then add the sizes from `smallest` to `largest`. For each number of channels, the search goes
    // through the widths, and for each width through the heights.
    space.AddBox(/*from=*/smallest, /*to=*/largest);
  }
  return std::move(space.boxes);
}

// Searches for tiles of a single layer that take little room. With `firstFit`, takes the first ones
// that fit. Otherwise compares a few that fit, and takes those that read the least from memory.
// Returns false if no tiles fit.
bool SearchMinimalTiles(TileContext& context, bool firstFit) {
  const TileCtx& step = context.steps[0];
  const ConvolutionSettings settings = GetSettingsForLittleRoom(step);
  const Mode mode = GetDefaultWeightMode(step);
  const auto largest = GetCutoffLargestOTile(step, settings.placements, mode);
  if (!largest) return false;
  return SearchBoxes(context, BuildMinimalBoxes(context, mode, *largest), settings, firstFit);
}

// Calls `search`, which searches for tiles of a single layer and returns whether it has found some.
// Most convolutions with at most 4 output channels use the weight mode WgtOC4, which computes
// several pixels at once. If no tiles fit then, searches again without this mode.
template <typename Search>
bool SearchWithAndWithoutWgtOC4(TileContext& context, Search search) {
  if (search()) return true;
  const bool hasUsedWgtOC4 = !context.avoidsWgtOC4 && CanUseWgtOC4(context.steps[0]);
  if (!hasUsedWgtOC4) return false;
  context.avoidsWgtOC4 = true;
  return search();
}

}  // namespace

// Finds places in the share buffer for the data that engines pass to each other, over connections.
// Returns false if that is impossible.
static bool PlaceDataBetweenEngines(TileContext& context) {
  ConnectionList& connections = context.connections;
  // A connection passes data from one engine to others. Whether the shuffler engine must read this
  // data, too, can depend on the current tiles.
  if (!llvm::all_of(connections, RefreshFromStep)) return false;
  if (llvm::any_of(connections, StoresWithGaps)) return false;
  // The engines of a connection decide which layouts are possible for its data.
  if (!SetUpConnections(connections) || !SelectLayouts(connections)) return false;
  // The layouts, which SelectLayouts has chosen, decide how much room the data needs.
  return PlaceConnections(connections, context.connectionPlaces);
}

// Finds places in the convolution buffer for the inputs and filters of convolutions. Tries the ways
// to share this buffer that `placements` lists, or all if the list is empty. Returns false if the
// data doesn't fit.
static bool PlaceInputsAndFilters(TileContext& context,
                                  llvm::ArrayRef<ActAndWgtPlacements> placements) {
  context.cbPlaces.resize(context.steps.size());
  const std::optional<CBResult> result = PlaceConvolutions(
      context.steps, context.cfgs, context.weightModes, placements, context.cbPlaces);
  if (!result) return false;
  context.cb = *result;
  return true;
}

// Finds places on the chip for all data that the current tiles need. Returns false if that is
// impossible. `weightMode` says how many outputs convolutions should compute at once. `placements`
// lists in which ways their inputs and filters may share a buffer, or is empty if all are allowed.
bool Allocate(TileContext& context, std::optional<Mode> weightMode,
              llvm::ArrayRef<ActAndWgtPlacements> placements) {
  SetWeightModes(context, weightMode);
  if (!PlaceTables(context.tables, context.tablePlaces)) return false;
  if (!PlaceInputsAndFilters(context, placements)) return false;
  return PlaceDataBetweenEngines(context);
}

bool MinimalTileSearch(TileContext& context, bool firstFit) {
  return SetUpModesAndConnections(context) &&
         SearchWithAndWithoutWgtOC4(context, [&] { return SearchMinimalTiles(context, firstFit); });
}

// Returns whether it pays to compute several steps together. If their tiles are small, or take
// little time, it only pays with few convolutions behind the first step.
static bool PaysToJoin(Verdict verdict, uint32_t laterConvolutions) {
  // Heuristic limits: with more convolutions behind the first step, it doesn't pay to compute the
  // steps together.
  constexpr uint32_t kMaxConvolutionsInSmallTiles = 1, kMaxConvolutionsInShortTiles = 4;
  switch (verdict) {
    case Verdict::NoTiles:
      return false;
    case Verdict::SmallTiles:
      return laterConvolutions <= kMaxConvolutionsInSmallTiles;
    case Verdict::ShortTiles:
      return laterConvolutions <= kMaxConvolutionsInShortTiles;
    case Verdict::GoodTiles:
      return true;
  }
  return false;
}

// Searches for tiles in which several steps can be computed together. Returns false if there are
// none, or if it is better to compute the steps by themselves.
static bool SearchSeveralSteps(TileContext& context) {
  // `flowCost` is the time to set up the last convolution and the steps behind it, in cycles. The
  // search prefers tiles that take longer than that, because the engines have to wait otherwise.
  const Verdict verdict = SearchTileStep(context, /*setUpCycles=*/context.flowCost);
  // `fusedSteps` counts the convolutions and fully connected layers behind the first step.
  return PaysToJoin(verdict, /*laterConvolutions=*/context.fusedSteps);
}

// Searches for tiles of a single layer. First tries the weight mode WgtOC4 if the layer can use it:
// a convolution then computes several pixels at once. Returns false if no tiles fit on the chip.
static bool SearchTilesOfLayer(TileContext& context) {
  return SearchWithAndWithoutWgtOC4(context, [&] {
    // If nothing else fits, try tiles that take little room.
    return SearchSingleStep(context) || SearchMinimalTiles(context, /*firstFit=*/false);
  });
}

// Searches for tiles in which all steps can be computed together. Returns false if there are none,
// or if it is better to compute the steps by themselves.
bool DoTile(TileContext& context) {
  if (context.steps.empty()) return false;
  // Engines that pass data to each other must have a layout for it in common.
  const bool haveCommonLayouts = SetUpModesAndConnections(context);
  if (!haveCommonLayouts) return false;

  // Tell each step how much padding the next step puts around the tensor that passes between them.
  // The earlier step needn't compute this padding.
  for (size_t i = 1; i < context.steps.size(); ++i) {
    context.steps[i - 1].outputPadding = context.steps[i].padding;
  }

  const bool isSingleLayer = context.steps.size() == 1;
  return isSingleLayer ? SearchTilesOfLayer(context) : SearchSeveralSteps(context);
}

// Returns how many windows of `kernel` rows (or columns) fit into `size` rows if they lie `stride`
// rows apart. Returns 1 if none fits, since the input must have padding then.
static uint32_t CountWindows(uint32_t size, uint32_t kernel, uint32_t stride) {
  return size < kernel ? 1 : (size - kernel) / stride + 1;
}

// Describes a convolution for the search for tiles. Its padding isn't known here.
static void DescribeConvolution(const qir::Shape& input, const qir::Shape& filter, NNSize stride,
                                TileCtx& step) {
  step.kind = Kind::Conv;
  step.kernel = {filter[2], filter[1]};  // the filter has the axes N, H, W and C
  step.stride = stride;
  step.elementSize = GetElementByteSize(input.type);
  step.inputType = input.type;
  step.filterType = filter.type;
  // An input that is smaller than the window must have padding. Count this as a part of the input.
  step.input = {std::max(input[2], step.kernel.width), std::max(input[1], step.kernel.height),
                input[3]};
  step.output = {CountWindows(step.input.w, step.kernel.width, stride.width),
                 CountWindows(step.input.h, step.kernel.height, stride.height), filter[0]};
}

// Returns whether a convolution probably fits on the chip if it reads its input from two tensors,
// instead of from their concatenation `input`. The name is misleading: there are no requests.
bool GetWgtMemoryRequests(const qir::Shape& input, const qir::Shape& filter, NNSize stride) {
  TileContext context({.maxSteps = 1});
  context.AddStep();
  TileCtx& step = context.steps[0];
  DescribeConvolution(input, filter, stride, step);
  // It isn't known how the channels are divided between the two tensors. The larger tensor decides
  // how much room both get on the chip, so assume that it has all channels.
  step.parts[0].count = step.input.c;
  step.parts[1].count = 1;  // 0 would mean that there is no second tensor
  return DoTile(context);
}

}  // namespace quiren::zuna::V3_0
