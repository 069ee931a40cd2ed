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

// Sets the weight modes of all convolutions. They tell how many outputs the engine computes at
// once. If `wanted` is Wgt2OC or Wgt4OC, the convolutions that can use it get it. All others get
// the default mode of their kind. If the last one has few output channels, it can get WgtOC4 or
// WgtOC8 instead, which compute several pixels at once.
void SetWeightModes(TileContext& context, std::optional<Mode> wanted) {
  const Mode mode = wanted.value_or(Mode::Wgt1OC);
  size_t last = 0;
  for (size_t i = 0; i < context.steps.size(); ++i) {
    const TileCtx& step = context.steps[i];
    if (!step.UsesConvolutionBuffer()) continue;
    context.weightModes[i] = GetDefaultWeightMode(step);

    // Convolutions with the default mode Wgt1OC can also use Wgt2OC and Wgt4OC, except for 3-D
    // ones.
    const bool hasChoice = context.weightModes[i] == Mode::Wgt1OC && !IsConv3D(step.kind);
    if (hasChoice && (mode == Mode::Wgt2OC || mode == Mode::Wgt4OC)) context.weightModes[i] = mode;

    last = i;
  }

  // The last convolution can get another mode, unless the network computes its filter.
  const TileCtx& step = context.steps[last];
  if (step.hasComputedFilter) return;
  if (MatchCBCtxPattern(step) && !context.avoidsWgtOC4) {
    context.weightModes[last] = Mode::WgtOC4;
  } else if (mode == Mode::WgtOC8 && MatchCBCtxPattern2(step)) {
    context.weightModes[last] = Mode::WgtOC8;
  }
}

// Sets the weight modes of convolutions, and the possible layouts of all data in the share buffer.
// Returns false if the engines that share some data have no layout in common.
bool SetUpModesAndConnections(TileContext& context) {
  context.avoidsWgtOC4 = false;  // an earlier search may have set it
  SetWeightModes(context, {});
  if (SetUpConnections(context.connections)) return true;

  // The engines behind the last convolution may not support the layout that it writes in the weight
  // mode WgtOC4. Try again without this mode.
  context.avoidsWgtOC4 = true;
  SetWeightModes(context, {});
  return SetUpConnections(context.connections);
}

// Updates a connection when the tiles of its layers have changed. A connection is a tensor that one
// engine passes to others on the chip. A convolution may need rows and columns of a tile again for
// the next one. Then the shuffler engine, which keeps them, must read the connection, too. Returns
// false if the shuffler should keep a tensor for a later layer, but its tiles don't contain what
// this layer needs.
bool RefreshFromStep(EngLinkCtx& connection) {
  if (connection.kept && !HoldsKeptTensor(connection)) return false;
  if (!connection.readerCfg) return true;  // no convolution reads it

  // Tell the convolution how many columns and rows a tile takes over from earlier tiles.
  const TileCfg& cfg = *connection.readerCfg;
  const auto limit = [](uint32_t value) { return std::min(value, uint32_t{UINT8_MAX}); };
  const uint32_t columns = cfg.counts.w > 1 ? limit(cfg.history.w) : 0;
  const uint32_t rows = cfg.counts.h > 1 ? limit(cfg.history.h) : 0;
  for (EngineData& data : connection.sb.consumerData) {
    if (auto* convolution = std::get_if<ConvData>(&data)) {
      convolution->histX = columns;
      convolution->histY = rows;
    }
  }

  // The shuffler only reads the connection if there is something to keep.
  if (columns || rows) {
    connection.sb.consumers |= kHsfl;
  } else if (!connection.kept) {
    connection.sb.consumers &= ~kHsfl;
  }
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
  // Returns the cycles to load the input and the filter of the first step. The estimate takes the
  // size of the output's tile for that of the input's tile.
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
    const uint64_t minCycles = is8Bit_ ? 16 : 32;
    const uint64_t taps = uint64_t{std::max(step.kernel.width, step.stride.width)} *
                          std::max(step.kernel.height, step.stride.height);

    // The time of a plain convolution grows with its output channels. That of a depthwise one
    // depends on its stride instead.
    if (step.kind == Kind::Conv) {
      const uint64_t words = DivideCeil(step.output.c, is8Bit_ ? 4 : 2);
      return std::max((is8Bit_ ? 1 : 2) * words * taps, minCycles);
    }
    const uint32_t typeFactor = !is8Bit_ ? 4 : IsAsym8Bit(context_.steps[0].inputType) ? 2 : 1;
    const uint32_t stride = step.stride.width * step.stride.height;
    const uint32_t strideFactor = stride == 2 ? 3 : stride == 1 ? 2 : 4;
    return std::max((2 + (taps - 1) / 2) * typeFactor * strideFactor, minCycles);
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

// Tries the tile sizes of `box`, which is a range of sizes, one after the other, until `attempt`
// returns Trial::Fits for one of them. If a tile is too large, skips many sizes that would be too
// large as well. Returns false if no tile fits.
template <typename Attempt>
bool FindFit(TileBox& box, Attempt&& attempt) {
  // Give up after so many sizes in which the steps can't be computed.
  constexpr uint32_t kMaxImpossible = 100'000;
  for (uint32_t impossible = 0; !box.isExhausted() && impossible < kMaxImpossible;) {
    const Trial trial = attempt(box.tile());
    if (trial == Trial::Fits) return true;
    if (trial == Trial::Impossible) {
      ++impossible;
      box.Step();
    } else {
      box.StepToFit([&](const TileSize& tile) { return attempt(tile) != Trial::TooLarge; });
    }
  }
  return false;
}

// Returns whether a tile of this size takes at most `bound` cycles. Also returns true if the steps
// can't be computed in such tiles.
bool FitsRVBound(TileContext& context, uint32_t bound, const TileSize& tile,
                 const TilingFlags& flags, Histories histories) {
  return !SetTiles(context, tile, flags, histories) || TileTime(context).EstimateCycles() <= bound;
}

// Returns whether each tile should take more than `bound` cycles. A bound of 0 stands for none. No
// bound applies if one of the steps is a WholePool, which must go through the whole image before
// the next step can begin.
bool HasBound(const TileContext& context, uint32_t bound) {
  return bound != 0 && llvm::none_of(context.steps, [](const TileCtx& step) {
           return step.kind == Kind::WholePool;
         });
}

// Returns the smallest tile size that the search should try. If tiles should take more than `bound`
// cycles, lets width and height grow together until a tile does.
TileSize GetSmallestTile(TileContext& context, uint32_t bound, const TilingFlags& flags,
                         Histories histories) {
  const TileSize& whole = context.steps.back().output;
  const TileSize smallest = {1, 1, std::min(whole.c, 16u)};
  if (!HasBound(context, bound)) return smallest;

  constexpr uint32_t kStepW = 8, kStepH = 4;
  TileSize tile = {flags.w ? std::min(whole.w, kStepW) : whole.w,
                   flags.h ? std::min(whole.h, kStepH) : whole.h, flags.c ? smallest.c : whole.c};
  // FitsRVBound returns whether the tile takes at most `bound` cycles.
  while (FitsRVBound(context, bound, tile, flags, histories)) {
    const bool growsW = tile.w + kStepW <= whole.w, growsH = tile.h + kStepH <= whole.h;
    if (!growsW && !growsH) return smallest;  // there is no such tile
    if (growsW) tile.w += kStepW;
    if (growsH) tile.h += kStepH;
  }
  return tile;
}

// Returns the tile sizes that the search should try for the output of the last layer. They are
// boxes, that is, ranges of sizes. Sizes in a box change by multiples of `steps`, unless one of the
// layers is a global pool.
TileBoxes BuildStepSearchBoxes(TileContext& context, Mode mode, const Placements& placements,
                               const TileSize& steps, uint32_t bound, Histories histories) {
  const TileCtx& last = context.steps.back();
  const auto largest = GetCutoffLargestOTile(last, placements, mode);

  // Give up if there isn't even room for the smallest number of channels that tiles have.
  if (!largest || largest->c < std::min(last.output.c, 16u)) return {};

  const TilingFlags flags = GetTilingFlags(context, mode);
  TileCandidateSpace space(context, mode, GetSmallestTile(context, bound, flags, histories),
                           *largest);

  // Returns whether one of the layers has one of these kinds.
  const auto has = [&](auto... kinds) {
    return llvm::any_of(context.steps,
                        [&](const TileCtx& step) { return ((step.kind == kinds) || ...); });
  };
  if (has(Kind::GlobalPool, Kind::WholePool)) {
    // Global pools need whole images. Without convolutions, tiles can have fewer channels.
    space.AddFullOutputBox();
    const bool hasConvolution =
        llvm::any_of(context.steps, [](const TileCtx& step) { return IsConvolution(step.kind); });
    if (!hasConvolution) {
      space.AddBox(*largest, {largest->w, largest->h, 16 / last.elementSize});
    }
  } else if (last.kind == Kind::FullyConnected) {
    space.AddFCBox();
  } else if (IsConvolution(last.kind) && (last.output.c == 1 || last.output.c == 4)) {
    space.AddHeightShrinkBox(steps);
    space.AddWidthHeightShrinkBox(steps);
    space.AddAllShrinkBox(steps);
  } else {
    // Try the whole output first, and then smaller tiles.
    space.AddFullOutputBox();
    space.AddShrinkBoxes(steps);
  }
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

// Searches for tiles of a single step, in several boxes, which are ranges of tile sizes. Compares
// the first size of each box that fits on the chip, and takes the one that reads the least from
// memory. With `firstFit`, takes the first size of all that fits.
bool SearchBoxes(TileContext& context, TileBoxes boxes, const Sharing& sharing, bool firstFit) {
  const TilingFlags flags = GetTilingFlags(context, Mode::Wgt1OC);
  std::optional<TileCfg> best;
  const auto getCost = [](const TileCfg& cfg) {
    return std::min(cfg.imageFirstTraffic.total(), cfg.channelsFirstTraffic.total());
  };

  // Returns whether tiles of this size are possible, and whether they fit on the chip.
  const auto attempt = [&](const TileSize& tile) {
    const auto cfg = MakeTileCfg(context.steps[0], tile, flags, {});
    if (!cfg) return Trial::Impossible;
    context.cfgs[0] = *cfg;
    return Allocate(context, sharing) ? Trial::Fits : Trial::TooLarge;
  };

  for (TileBox& box : boxes) {
    if (!FindFit(box, attempt)) continue;
    ChooseWalkMode(context);
    if (firstFit) return true;
    if (!best || getCost(context.cfgs[0]) < getCost(*best)) best = context.cfgs[0];
  }
  if (!best) return false;

  // `context` holds the places for the tiles that were tried last. Find those of the best tiles
  // again.
  if (*best == context.cfgs[0]) return true;
  context.cfgs[0] = *best;
  return Allocate(context, sharing);
}

// What SearchTileStep has found.
enum class Verdict {
  NoTiles,
  SmallTiles,  // they have fewer than 8 rows or columns
  ShortTiles,  // they take less time than it takes to set up the next flow
  GoodTiles
};

// Searches for tiles in which several steps can be computed together. Takes the first tiles that
// fit on the chip, and usually begins with large ones. Each tile should take more than `bound`
// cycles. If there are no such tiles, searches again without this bound.
Verdict SearchTileStep(TileContext& context, uint32_t bound) {
  const auto histories = GetHistories(context);
  const TilingFlags flags = GetTilingFlags(context, Mode::Wgt1OC);
  const TileSize& whole = context.steps.back().output;
  // If even the whole output takes less time, no tile can take more.
  if (HasBound(context, bound) && FitsRVBound(context, bound, whole, flags, histories)) bound = 0;

  // Returns whether tiles of this size are possible, and whether they fit on the chip.
  const auto attempt = [&](const TileSize& tile) {
    if (!SetTiles(context, tile, flags, histories)) return Trial::Impossible;
    return Allocate(context, Sharing{}) ? Trial::Fits : Trial::TooLarge;
  };

  for (TileBox& box : BuildStepSearchBoxes(context, Mode::Wgt1OC, /*placements=*/{},
                                           /*steps=*/{8, 4, 16}, bound, histories)) {
    if (!FindFit(box, attempt)) continue;
    ChooseWalkMode(context);

    // Tell the caller how good these tiles are.
    const TileCfg& cfg = context.cfgs.back();
    const TileSize &first = cfg.output.first, &next = cfg.output.next;
    const bool isCut = cfg.counts.w > 1 || cfg.counts.h > 1 || cfg.counts.c > 1;
    const auto isSmall = [](uint32_t size) { return size > 0 && size < 8; };
    if (isCut && (isSmall(first.w) || isSmall(first.h) || isSmall(next.w) || isSmall(next.h))) {
      return Verdict::SmallTiles;
    }
    const bool isShort = bound != 0 && TileTime(context).EstimateCycles() <= bound;
    return isShort ? Verdict::ShortTiles : Verdict::GoodTiles;
  }
  return bound != 0 ? SearchTileStep(context, /*bound=*/0) : Verdict::NoTiles;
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

// Returns the ways in which the input and the filter of a layer can share the convolution buffer,
// as far as they are worth trying. The preferred one comes first.
llvm::SmallVector<Sharing, 16> GetSharings(const TileCtx& step) {
  if (step.kind == Kind::FullyConnected) {
    return {{/*weightMode=*/{}, ActAndWgtPlacements{CBMode::PingPong, CBMode::Ring}},
            {/*weightMode=*/{}, ActAndWgtPlacements{CBMode::Ping, CBMode::Ring}}};
  }
  const bool isConvolution = IsConvolution(step.kind) && !IsDepthwise(step.kind);
  llvm::SmallVector<Sharing, 16> sharings;
  for (const CBProposal& proposal : Propose(step)) {
    // Some proposals aren't worth trying, unless the convolution is depthwise. One of them has a
    // single place for the input and a single one for the filter.
    if (isConvolution) {
      if (proposal.placements == ActAndWgtPlacements{CBMode::Ping, CBMode::Ping}) continue;
      if (proposal.weightMode == Mode::Wgt2OC && !AllowsWgt2OC(step)) continue;
      if (proposal.weightMode == Mode::Wgt4OC && step.hasPrunedFilter) continue;
    }
    sharings.push_back({proposal.weightMode, proposal.placements});
  }
  if (sharings.empty()) sharings.emplace_back();
  return sharings;
}

// Searches for tiles in which a single layer runs fast. Returns false if no tiles fit on the chip.
bool SearchSingleStep(TileContext& context) {
  // Data lies in the share buffer in blocks. Tiles whose sizes are multiples of a block waste the
  // least room. So these are the sizes of blocks, as width, height and channels, and a small one
  // for layers that no block suits.
  constexpr TileSize kSteps[] = {{8, 1, 64}, {4, 2, 64}, {2, 4, 64}, {8, 4, 16},
                                 {8, 2, 32}, {4, 4, 32}, {16, 8, 4}, {1, 1, 16}};
  const TileCtx& step = context.steps[0];
  const auto sharings = GetSharings(step);
  const RBHistoryType noHistory = {};

  // Stop at the first combination for which tiles fit. Skip blocks with more channels than the
  // output.
  for (const TileSize& steps : kSteps) {
    if (steps.c > std::max(step.output.c, 16u)) continue;
    for (const Sharing& sharing : sharings) {
      const Mode mode = sharing.weightMode.value_or(GetDefaultWeightMode(step));
      TileBoxes boxes =
          BuildStepSearchBoxes(context, mode, sharing.placements, steps, /*bound=*/0, noHistory);
      if (SearchBoxes(context, std::move(boxes), sharing, /*firstFit=*/false)) return true;
    }
  }
  return false;
}

// Searches for tiles of a single layer that take little room: except for 3-D convolutions, the
// convolution buffer holds only one of them at a time. With `firstFit`, takes the first ones that
// fit, otherwise the ones that read the least from memory. Returns false if no tiles fit.
bool SearchMinimalTiles(TileContext& context, bool firstFit) {
  const TileCtx& step = context.steps[0];

  // Normally, the input and the filter have a single place each in the convolution buffer.
  Sharing sharing;
  if (step.UsesConvolutionBuffer()) {
    sharing.weightMode = Mode::Wgt1OC;
    sharing.placements =
        ActAndWgtPlacements{IsConv3D(step.kind) ? CBMode::PingPong : CBMode::Ping,
                            step.kind == Kind::FullyConnected ? CBMode::Ring : CBMode::Ping};
  }

  const Mode mode = GetDefaultWeightMode(step);
  const auto largest = GetCutoffLargestOTile(step, sharing.placements, mode);
  if (!largest) return false;

  // Try the whole image with few channels, single pixels with all channels, and then sizes that
  // grow up to `largest`.
  const TileSize& whole = step.output;
  const uint32_t channels = std::min(whole.c, 16u);
  TileCandidateSpace space(context, mode, {1, 1, channels}, *largest);
  if (step.kind == Kind::FullyConnected) {
    space.AddFCBox();
  } else {
    const TileSize fewChannels = {whole.w, whole.h, channels}, onePixel = {1, 1, whole.c};
    space.AddBox(fewChannels, fewChannels);
    space.AddBox(onePixel, onePixel);
    space.AddBox({1, 1, channels}, *largest);
  }
  return SearchBoxes(context, std::move(space.boxes), sharing, firstFit);
}

// Calls `search`, which returns whether it has found tiles. A convolution with few output channels
// computes several pixels at once. If no tiles fit then, searches again for one pixel at a time.
template <typename Search>
bool SearchInEitherMode(TileContext& context, Search search) {
  if (search()) return true;
  if (context.avoidsWgtOC4 || !MatchCBCtxPattern(context.steps[0])) return false;
  context.avoidsWgtOC4 = true;
  return search();
}

}  // namespace

// Finds places on the chip for everything that the current tiles need: tables, the inputs and
// filters of convolutions, and the data that engines pass to each other. Returns false if something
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

  // Find places for the data that engines pass to each other.
  return llvm::all_of(context.connections, RefreshFromStep) &&
         SetUpConnections(context.connections) && SelectLayouts(context.connections) &&
         PlaceConnections(context.connections, context.connectionPlaces);
}

bool MinimalTileSearch(TileContext& context, bool firstFit) {
  return SetUpModesAndConnections(context) &&
         SearchInEitherMode(context, [&] { return SearchMinimalTiles(context, firstFit); });
}

// Searches for tiles in which all steps, which are layers, can be computed together. Returns false
// if there are none, or if it is better to compute the steps by themselves.
bool DoTile(TileContext& context) {
  if (context.steps.empty() || !SetUpModesAndConnections(context)) return false;

  // Tell each step which padding the next one needs around its input.
  for (size_t i = 1; i < context.steps.size(); ++i) {
    context.steps[i - 1].outputPadding = context.steps[i].padding;
  }

  if (context.steps.size() == 1) {
    return SearchInEitherMode(context, [&] {
      return SearchSingleStep(context) || SearchMinimalTiles(context, /*firstFit=*/false);
    });
  }

  // If tiles are small, or take little time, joining only pays if few of the steps behind the first
  // one are convolutions.
  switch (SearchTileStep(context, context.flowCost)) {
    case Verdict::NoTiles:
      return false;
    case Verdict::SmallTiles:
      return context.fusedSteps <= 1;
    case Verdict::ShortTiles:
      return context.fusedSteps <= 4;
    case Verdict::GoodTiles:
      return true;
  }
  return false;
}

// Returns whether a convolution of two concatenated tensors can read both from memory by itself.
// Searches for tiles of the convolution to find out whether they fit on the chip.
bool GetWgtMemoryRequests(const qir::Shape& input, const qir::Shape& filter, NNSize stride) {
  TileContext context({.maxSteps = 1});
  context.AddStep();
  TileCtx& step = context.steps[0];
  step.kind = Kind::Conv;
  step.kernel = {filter[2], filter[1]};  // the filter has the axes N, H, W and C
  step.stride = stride;
  step.elementSize = GetElementByteSize(input.type);
  step.inputType = input.type;
  step.filterType = filter.type;

  // Compute the size of the output without padding. An input that is smaller than the window must
  // have padding, so it counts as if it were as large as the window.
  const auto count = [](uint32_t size, uint32_t kernel, uint32_t stride) {
    return size < kernel ? 1 : (size - kernel) / stride + 1;
  };
  step.input = {std::max(input[2], step.kernel.width), std::max(input[1], step.kernel.height),
                input[3]};
  step.output = {count(step.input.w, step.kernel.width, stride.width),
                 count(step.input.h, step.kernel.height, stride.height), filter[0]};
  // The input consists of two tensors, and each takes as much room in the buffer as the larger one.
  // How they share the channels isn't known here, so assume that the first one has all of them.
  step.parts = {{{step.input.c, 0}, {1, 0}}};
  return DoTile(context);
}

}  // namespace quiren::zuna::V3_0
