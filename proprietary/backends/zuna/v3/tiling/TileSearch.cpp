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
using Histories = llvm::ArrayRef<RBHistoryType>;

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

// Returns the weight mode of the last convolution. If it has few output channels, it can get WgtOC4
// or WgtOC8, which compute several pixels at once.
Mode ChooseLastWeightMode(const TileCtx& step, Mode wanted, bool avoidsWgtOC4) {
  if (!step.hasComputedFilter) {
    if (CanUseWgtOC4(step) && !avoidsWgtOC4) return Mode::WgtOC4;
    if (wanted == Mode::WgtOC8 && CanUseWgtOC8(step)) return Mode::WgtOC8;
  }
  return ChooseWeightMode(step, wanted);
}

// Sets the weight modes of all convolutions, which tell how many outputs the engine computes at
// once. Most of those that can use the mode `wanted` get it.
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

// Notes how many columns and rows the reader of `connection`, a convolution, takes over from
// earlier tiles because its windows need them again. Returns whether there are any.
bool SetHistory(const TileCfg& cfg, SBCtx& connection) {
  // The fields have 8 bits, so larger numbers count as 255.
  const auto fitToField = [](uint32_t value) { return std::min(value, uint32_t{UINT8_MAX}); };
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

// Makes the shuffler engine (kHsfl) a reader of a connection to a convolution, if it must keep
// parts of each tile for the next tile. Otherwise removes it, unless it keeps the tensor for a
// later layer.
void UpdateShuffler(EngLinkCtx& connection, const TileCfg& convolutionTiles) {
  const bool keepsPartsOfTiles = SetHistory(convolutionTiles, connection.sb);
  const bool keepsTensor = connection.kept.has_value();
  if (keepsPartsOfTiles) {
    connection.sb.consumers |= kHsfl;
  } else if (!keepsTensor) {
    connection.sb.consumers &= ~kHsfl;
  }
}

// Adapts the connection to the current tiles of the layers at its ends. Returns false if a later
// layer needs the tensor again, but can't use these tiles.
bool RefreshFromStep(EngLinkCtx& connection) {
  const bool isReadAgainLater = connection.kept.has_value();
  if (isReadAgainLater && !HoldsKeptTensor(connection)) return false;

  const TileCfg* convolutionTiles = connection.readerCfg;  // nullptr if no convolution reads
  if (convolutionTiles) UpdateShuffler(connection, *convolutionTiles);
  return true;
}

// Estimates how many cycles the engines take for a tile. If this is less than it takes to set up
// the next flow, the engines have to wait.
class TileTime {
 public:
  explicit TileTime(const TileContext& context)
      : context_(context), is8Bit_(context.steps[0].elementSize == 1) {}

  // Returns the cycles for a tile. Only plain and depthwise convolutions before the last step
  // count, and at most four of them.
  uint64_t EstimateCycles() const {
    constexpr size_t kMaxConvolutions = 4;
    const llvm::ArrayRef<TileCtx> steps = context_.steps;
    const auto isCounted = [](const TileCtx& step) {
      return step.kind == Kind::Conv || step.kind == Kind::Depthwise;
    };
    const size_t convolutions = llvm::count_if(steps.drop_back(), isCounted);
    if (convolutions == 0) return 0;

    uint64_t cycles = convolutions <= kMaxConvolutions ? EstimateLoading() : 0;

    // Add the time to compute the last convolutions.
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
    // Taps are the positions in the window. A window that is smaller than the stride is filled up.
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

  // Returns the cycles for a block of a depthwise convolution. They depend on its type and stride.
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

// Sets the tiles of all steps so that the first tile of the last step has the size `tile`. Returns
// false if the steps can't be computed in such tiles.
bool SetTiles(TileContext& context, const TileSize& tile, const TilingFlags& flags,
              Histories histories) {
  const auto cfg = MakeTileCfg(context.steps.back(), tile, flags, histories.back());
  if (!cfg) return false;
  context.cfgs.back() = *cfg;
  return DeriveTileCfgs(context, histories);
}

// What became of an attempt to use tiles of a certain size.
enum class Trial {
  Fits,
  TooLarge,   // there is no room for the data on the chip
  Impossible  // the steps can't be computed in such tiles
};

// Tries the tile sizes of `box` one after the other, until `attempt` returns Trial::Fits for one of
// them. Returns false if no tile fits.
template <typename Attempt>
bool FindFit(TileBox& box, Attempt&& attempt) {
  const auto isNotTooLarge = [&](const TileSize& tile) { return attempt(tile) != Trial::TooLarge; };
  constexpr uint32_t kMaxImpossible = 100'000;  // ends a search that would take too long
  uint32_t impossible = 0;
  while (!box.isExhausted() && impossible < kMaxImpossible) {
    const Trial trial = attempt(box.tile());
    if (trial == Trial::Fits) return true;
    if (trial == Trial::Impossible) {
      ++impossible;
      box.Step();
    } else {
      // StepToFit can skip many sizes at once. It calls `attempt` for a few of them to find out
      // which. The size after them can still be too large or impossible, so the loop tries it, too.
      box.StepToFit(isNotTooLarge);
    }
  }
  return false;
}

// Returns whether a tile of this size takes at most `setUpCycles` cycles, the time to set up the
// next flow. Also returns true if the steps can't be computed in such tiles.
bool FitsRVBound(TileContext& context, uint32_t setUpCycles, const TileSize& tile,
                 const TilingFlags& flags, Histories histories) {
  return !SetTiles(context, tile, flags, histories) ||
         TileTime(context).EstimateCycles() <= setUpCycles;
}

// Returns whether each tile should take more than `setUpCycles` cycles, so that the engines needn't
// wait for the next flow. The time doesn't matter if `setUpCycles` is 0, or if one of the steps is
// a WholePool, which must go through the whole image before the next step can begin.
bool ShouldOutlastSetUp(const TileContext& context, uint32_t setUpCycles) {
  return setUpCycles != 0 && llvm::none_of(context.steps, [](const TileCtx& step) {
           return step.kind == Kind::WholePool;
         });
}

// Returns whether a tile of this size takes at most `setUpCycles` cycles, the time to set up the
// next flow, so that the engines would have to wait for it. Also returns true if the steps can't be
// computed in such tiles, and false if waiting doesn't matter.
bool IsTooShort(TileContext& context, uint32_t setUpCycles, const TileSize& tile,
                const TilingFlags& flags, Histories histories) {
  return ShouldOutlastSetUp(context, setUpCycles) &&
         FitsRVBound(context, setUpCycles, tile, flags, histories);
}

// Returns the smallest tile size that the search should try. If there are tiles that take more than
// `setUpCycles` cycles, smaller ones aren't worth trying, since the engines would have to wait.
TileSize GetSmallestTile(TileContext& context, uint32_t setUpCycles, const TilingFlags& flags,
                         Histories histories) {
  const TileSize& whole = context.steps.back().output;
  const TileSize smallest = {1, 1, std::min(whole.c, kComputedAtOnce.c)};
  if (!ShouldOutlastSetUp(context, setUpCycles)) return smallest;

  // Let the width and the height grow until a tile takes long enough. `flags` tells which axes can
  // be cut; the others always have their whole extent.
  constexpr uint32_t kStepW = kComputedAtOnce.w, kStepH = kComputedAtOnce.h;
  TileSize tile = {flags.w ? std::min(whole.w, kStepW) : whole.w,
                   flags.h ? std::min(whole.h, kStepH) : whole.h, flags.c ? smallest.c : whole.c};
  while (IsTooShort(context, setUpCycles, tile, flags, histories)) {
    const bool growsW = tile.w + kStepW <= whole.w, growsH = tile.h + kStepH <= whole.h;
    if (!growsW && !growsH) return smallest;  // none takes long enough
    if (growsW) tile.w += kStepW;
    if (growsH) tile.h += kStepH;
  }
  return tile;
}

// Adds the tile sizes for layers with a global pool among them. It needs whole images, so tiles can
// only differ in their number of channels.
void AddGlobalPoolBoxes(const TileContext& context, const TileSize& largest,
                        TileCandidateSpace& space) {
  space.AddFullOutputBox();
  const bool needsAllChannels =
      llvm::any_of(context.steps, [](const TileCtx& step) { return IsConvolution(step.kind); });
  if (needsAllChannels) return;
  const uint32_t channelsPerLine = 16 / context.steps.back().elementSize;  // lines of 16 bytes
  space.AddBox(largest, {largest.w, largest.h, channelsPerLine});
}

// Returns whether the search should first try tiles of the largest width for a layer. It is a fixed
// choice to do this for convolutions with 1 or 4 output channels.
bool PrefersWideTiles(const TileCtx& layer) {
  return IsConvolution(layer.kind) && (layer.output.c == 1 || layer.output.c == 4);
}

// Adds the tile sizes that the search should try for the output of the last layer. They are given
// as boxes, which are ranges of sizes, and the search goes through one box after the other.
// Normally, sizes change by multiples of `increments`.
void AddStepSearchBoxes(const TileContext& context, const TileSize& largest,
                        const TileSize& increments, TileCandidateSpace& space) {
  const TileCtx& last = context.steps.back();
  const bool hasGlobalPool = llvm::any_of(context.steps, [](const TileCtx& step) {
    return step.kind == Kind::GlobalPool || step.kind == Kind::WholePool;
  });
  if (hasGlobalPool) {
    AddGlobalPoolBoxes(context, largest, space);
  } else if (last.kind == Kind::FullyConnected) {
    space.AddFCBox();
  } else if (PrefersWideTiles(last)) {
    space.AddHeightShrinkBox(increments);       // tiles of the largest width, ...
    space.AddWidthHeightShrinkBox(increments);  // ... then narrower ones, ...
    space.AddAllShrinkBox(increments);          // ... and then also with fewer channels
  } else {
    space.AddFullOutputBox();          // a single tile
    space.AddShrinkBoxes(increments);  // smaller tiles
  }
}

// Returns the tile sizes that the search should try for the output of the last layer, or none if
// there is no room for any tile. Most change by multiples of `increments`. If possible, each tile
// takes more than `setUpCycles` cycles, so that the engines needn't wait for the next flow.
TileBoxes BuildStepSearchBoxes(TileContext& context, Mode mode, const Placements& placements,
                               const TileSize& increments, uint32_t setUpCycles,
                               Histories histories) {
  const TileCtx& last = context.steps.back();
  const auto largest = GetCutoffLargestOTile(last, placements, mode);
  const uint32_t fewestChannels = std::min(last.output.c, kComputedAtOnce.c);
  if (!largest || largest->c < fewestChannels) return {};

  const TilingFlags flags = GetTilingFlags(context, mode);
  const TileSize smallest = GetSmallestTile(context, setUpCycles, flags, histories);
  TileCandidateSpace space(context, mode, smallest, *largest);
  AddStepSearchBoxes(context, *largest, increments, space);
  return std::move(space.boxes);
}

// How convolutions use the convolution buffer: their weight mode, and the way in which tiles share
// the buffer. If a member is std::nullopt, Allocate chooses it.
struct Sharing {
  std::optional<Mode> weightMode;
  Placements placements;
};
bool Allocate(TileContext& context, const Sharing& sharing) {
  llvm::SmallVector<ActAndWgtPlacements, 1> placements;
  if (sharing.placements) placements.push_back(*sharing.placements);
  return Allocate(context, sharing.weightMode, placements);
}

// Returns how many bytes a step reads from memory, in the better order of its tiles. ComputeTraffic
// must have computed the numbers for both orders.
uint64_t GetLeastTraffic(const TileCfg& cfg) {
  return std::min(cfg.imageFirstTraffic.total(), cfg.channelsFirstTraffic.total());
}

// Makes `cfg` the tiles of a single step, and finds places for their data, unless these tiles were
// the last ones that were tried.
bool UseTiles(TileContext& context, const TileCfg& cfg, const Sharing& sharing) {
  const bool havePlaces = context.cfgs[0] == cfg;
  if (havePlaces) return true;
  context.cfgs[0] = cfg;
  return Allocate(context, sharing);
}

// Returns along which axes the search may cut the output of the last step.
TilingFlags GetCuttableAxes(const TileContext& context) {
  // The weight mode only matters if it is WgtOC4, for which the channels can't be cut. It is for at
  // most 4 channels, which the search never cuts. So any other mode gives the right answer.
  return GetTilingFlags(context, Mode::Wgt1OC);
}

// Searches for tiles of a single step. Compares the first size of each box that fits on the chip,
// and takes the one that reads the least from memory. With `firstFit`, takes the first of all.
bool SearchBoxes(TileContext& context, TileBoxes boxes, const Sharing& sharing, bool firstFit) {
  const TilingFlags flags = GetCuttableAxes(context);
  const auto attempt = [&](const TileSize& tile) {
    const auto cfg = MakeTileCfg(context.steps[0], tile, flags, {});
    if (!cfg) return Trial::Impossible;
    context.cfgs[0] = *cfg;
    return Allocate(context, sharing) ? Trial::Fits : Trial::TooLarge;
  };

  std::optional<TileCfg> best;
  for (TileBox& box : boxes) {
    if (!FindFit(box, attempt)) continue;
    ComputeTraffic(context);
    ChooseWalkMode(context);
    if (firstFit) return true;
    const TileCfg& found = context.cfgs[0];
    if (!best || GetLeastTraffic(found) < GetLeastTraffic(*best)) best = found;
  }
  if (!best) return false;
  // The search may have tried other tiles after the best ones, so find places for the best ones
  // again.
  return UseTiles(context, *best, sharing);
}

// What SearchTileStep has found.
enum class Verdict {
  NoTiles,
  SmallTiles,  // they have fewer than 8 rows or columns
  ShortTiles,  // they take less time than it takes to set up the next flow
  GoodTiles
};

// Returns how good the tiles are that the search has found. Each of them should take more than
// `setUpCycles` cycles. If this is 0, the time doesn't matter.
Verdict JudgeTiles(const TileContext& context, uint32_t setUpCycles) {
  const TileCfg& cfg = context.cfgs.back();
  const TileSize &first = cfg.output.first, &next = cfg.output.next;
  const bool isCut = cfg.counts.w > 1 || cfg.counts.h > 1 || cfg.counts.c > 1;
  const auto isSmall = [](uint32_t size) { return size > 0 && size < 8; };
  if (isCut && (isSmall(first.w) || isSmall(first.h) || isSmall(next.w) || isSmall(next.h))) {
    return Verdict::SmallTiles;
  }
  const bool isShort = setUpCycles != 0 && TileTime(context).EstimateCycles() <= setUpCycles;
  return isShort ? Verdict::ShortTiles : Verdict::GoodTiles;
}

// Takes the first tiles that fit on the chip, and returns how good they are, or Verdict::NoTiles if
// there are none. If possible, only tries tiles that take more than `setUpCycles` cycles.
Verdict TakeFirstFit(TileContext& context, uint32_t setUpCycles, const TilingFlags& flags,
                     Histories histories) {
  const auto attempt = [&](const TileSize& tile) {
    if (!SetTiles(context, tile, flags, histories)) return Trial::Impossible;
    return Allocate(context, Sharing{}) ? Trial::Fits : Trial::TooLarge;
  };
  // Allocate chooses the weight mode of each convolution. To list the sizes, assume the usual one.
  constexpr Mode kUsualMode = k16ChannelsOfPixel;
  TileBoxes boxes = BuildStepSearchBoxes(context, kUsualMode, /*placements=*/{},
                                         /*increments=*/kComputedAtOnce, setUpCycles, histories);
  for (TileBox& box : boxes) {
    if (!FindFit(box, attempt)) continue;
    ComputeTraffic(context);
    ChooseWalkMode(context);
    return JudgeTiles(context, setUpCycles);
  }
  return Verdict::NoTiles;
}

// Searches for tiles in which several steps can be computed together. If a tile takes no longer
// than `setUpCycles`, the time to set up the next flow, the engines have to wait.
Verdict SearchTileStep(TileContext& context, uint32_t setUpCycles) {
  const auto histories = GetHistories(context);
  const TilingFlags flags = GetCuttableAxes(context);
  const TileSize& whole = context.steps.back().output;
  const bool isWholeTooShort = IsTooShort(context, setUpCycles, whole, flags, histories);

  // Begin with tiles that take long enough, unless not even the whole output does.
  if (setUpCycles != 0 && !isWholeTooShort) {
    const Verdict verdict = TakeFirstFit(context, setUpCycles, flags, histories);
    if (verdict != Verdict::NoTiles) return verdict;
  }
  return TakeFirstFit(context, /*setUpCycles=*/0, flags, histories);  // takes short ones, too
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
  // Skip proposals in which the input and the filter have a single place each. SearchMinimalTiles
  // tries these.
  if (proposal.placements == ActAndWgtPlacements{CBMode::Ping, CBMode::Ping}) return false;
  if (proposal.weightMode == Mode::Wgt2OC) return AllowsWgt2OC(step);
  if (proposal.weightMode == Mode::Wgt4OC) return !step.hasPrunedFilter;
  return true;
}

// Returns the ways in which the input and the filter of a layer can share the convolution buffer,
// as far as they are worth trying. The preferred one comes first.
llvm::SmallVector<Sharing, 16> GetSharings(const TileCtx& step) {
  if (step.kind == Kind::FullyConnected) {
    return {{/*weightMode=*/{}, ActAndWgtPlacements{CBMode::PingPong, CBMode::Ring}},
            {/*weightMode=*/{}, ActAndWgtPlacements{CBMode::Ping, CBMode::Ring}}};
  }
  llvm::SmallVector<Sharing, 16> sharings;
  for (const CBProposal& proposal : Propose(step)) {
    if (!IsWorthTrying(proposal, step)) continue;
    sharings.push_back({proposal.weightMode, proposal.placements});
  }
  const bool letAllocateChoose = sharings.empty();
  if (letAllocateChoose) sharings.emplace_back();
  return sharings;
}

// The widths, heights and channels of blocks in the share buffer, and a smaller size for layers
// that none of the blocks suits. Tiles that consist of whole blocks waste the least room there.
constexpr TileSize kBlocks[] = {{8, 1, 64}, {4, 2, 64}, {2, 4, 64}, {8, 4, 16},
                                {8, 2, 32}, {4, 4, 32}, {16, 8, 4}, {1, 1, 16}};

// Returns whether tiles of a layer can consist of blocks of the size `block` without needless
// channels. The engines compute 16 channels at once, so a block can have as many even if the output
// has fewer.
bool SuitsChannels(const TileSize& block, const TileCtx& layer) {
  return block.c <= std::max(layer.output.c, kComputedAtOnce.c);
}

// Searches for tiles of a single layer. Returns false if none of the sizes fits on the chip.
bool SearchSingleStep(TileContext& context) {
  const TileCtx& step = context.steps[0];
  const auto sharings = GetSharings(step);
  const RBHistoryType noHistory = {};
  // Tiles that consist of whole blocks waste the least room in the share buffer. Which kind of
  // block is tried first is a fixed choice.
  for (const TileSize& block : kBlocks) {
    if (!SuitsChannels(block, step)) continue;
    for (const Sharing& sharing : sharings) {
      const Mode mode = sharing.weightMode.value_or(GetDefaultWeightMode(step));
      TileBoxes boxes = BuildStepSearchBoxes(context, mode, sharing.placements,
                                             /*increments=*/block, /*setUpCycles=*/0, noHistory);
      if (SearchBoxes(context, std::move(boxes), sharing, /*firstFit=*/false)) return true;
    }
  }
  return false;
}

// Returns how the input and the filter of a layer share the convolution buffer if they shall take
// little room there: each of them normally has a single place.
Sharing GetSmallestSharing(const TileCtx& step) {
  if (!step.UsesConvolutionBuffer()) return {};
  ActAndWgtPlacements placements = {.activations = CBMode::Ping, .weights = CBMode::Ping};
  if (IsConv3D(step.kind)) placements.activations = CBMode::PingPong;
  if (step.kind == Kind::FullyConnected) placements.weights = CBMode::Ring;
  return {.weightMode = std::nullopt, .placements = placements};
}

// Returns the tile sizes to try for a layer if there is little room, in their order.
TileBoxes BuildMinimalBoxes(const TileContext& context, Mode mode, const TileSize& largest) {
  const TileSize& whole = context.steps[0].output;
  const uint32_t channels = std::min(whole.c, kComputedAtOnce.c);
  const TileSize smallest = {1, 1, channels};
  TileCandidateSpace space(context, mode, smallest, largest);
  if (context.steps[0].kind == Kind::FullyConnected) {
    space.AddFCBox();
  } else {
    // Begin with the two extremes: few channels of the whole image, and all channels of one pixel.
    const TileSize fewChannels = {whole.w, whole.h, channels}, onePixel = {1, 1, whole.c};
    space.AddBox(fewChannels, fewChannels);
    space.AddBox(onePixel, onePixel);
    // Then let all axes grow, from the smallest size to the largest one.
    space.AddBox(smallest, largest);
  }
  return std::move(space.boxes);
}

// Searches for tiles of a single layer that take little room. With `firstFit`, takes the first ones
// that fit, otherwise the ones that read the least from memory. Returns false if no tiles fit.
bool SearchMinimalTiles(TileContext& context, bool firstFit) {
  const TileCtx& step = context.steps[0];
  const Sharing sharing = GetSmallestSharing(step);
  const Mode mode = GetDefaultWeightMode(step);
  const auto largest = GetCutoffLargestOTile(step, sharing.placements, mode);
  if (!largest) return false;
  return SearchBoxes(context, BuildMinimalBoxes(context, mode, *largest), sharing, firstFit);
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
// Returns false if it doesn't fit.
static bool PlaceDataBetweenEngines(TileContext& context) {
  ConnectionList& connections = context.connections;
  // The current tiles decide which engines read a connection.
  if (!llvm::all_of(connections, RefreshFromStep)) return false;
  // The engines of a connection decide which layouts are possible for its data.
  if (!SetUpConnections(connections) || !SelectLayouts(connections)) return false;
  // The layout decides how much room the data needs.
  return PlaceConnections(connections, context.connectionPlaces);
}

// Finds places on the chip for all data that the current tiles need. Returns false if something
// doesn't fit.
bool Allocate(TileContext& context, std::optional<Mode> weightMode,
              llvm::ArrayRef<ActAndWgtPlacements> placements) {
  SetWeightModes(context, weightMode);
  if (!PlaceTables(context.tables, context.tablePlaces)) return false;

  // Find places for the inputs and filters of convolutions.
  context.cbPlaces.resize(context.steps.size());
  const auto cb = PlaceConvolutions(context.steps, context.cfgs, context.weightModes, placements,
                                    context.cbPlaces);
  if (!cb) return false;
  context.cb = *cb;

  return PlaceDataBetweenEngines(context);
}

bool MinimalTileSearch(TileContext& context, bool firstFit) {
  return SetUpModesAndConnections(context) &&
         SearchWithAndWithoutWgtOC4(context, [&] { return SearchMinimalTiles(context, firstFit); });
}

// Returns whether it pays to compute several steps together. If their tiles are small, or take
// little time, it only pays with few convolutions behind the first step.
static bool PaysToJoin(Verdict verdict, uint32_t laterConvolutions) {
  // Both limits are fixed estimates.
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
  // `flowCost` tells how many cycles it takes to set up the engines. They have to wait if a tile
  // takes less time.
  const Verdict verdict = SearchTileStep(context, /*setUpCycles=*/context.flowCost);
  // `fusedSteps` counts the convolutions and fully connected layers behind the first step.
  return PaysToJoin(verdict, /*laterConvolutions=*/context.fusedSteps);
}

// Searches for tiles in which all steps can be computed together. Returns false if there are none,
// or if it is better to compute the steps by themselves.
bool DoTile(TileContext& context) {
  if (context.steps.empty() || !SetUpModesAndConnections(context)) return false;
  for (size_t i = 1; i < context.steps.size(); ++i) {
    context.steps[i - 1].outputPadding = context.steps[i].padding;
  }

  if (context.steps.size() == 1) {
    return SearchWithAndWithoutWgtOC4(context, [&] {
      return SearchSingleStep(context) || SearchMinimalTiles(context, /*firstFit=*/false);
    });
  }
  return SearchSeveralSteps(context);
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

// Returns whether a convolution fits on the chip if it reads its input from two tensors, instead of
// from their concatenation `input`.
bool GetWgtMemoryRequests(const qir::Shape& input, const qir::Shape& filter, NNSize stride) {
  TileContext context({.maxSteps = 1});
  context.AddStep();
  TileCtx& step = context.steps[0];
  DescribeConvolution(input, filter, stride, step);
  // Both tensors get as much room as the larger one. Assume that the first tensor has all channels
  // of the concatenated one.
  step.parts[0].count = step.input.c;
  step.parts[1].count = 1;
  return DoTile(context);
}

}  // namespace quiren::zuna::V3_0
