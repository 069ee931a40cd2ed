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

// Sets the weight modes of all steps. Convolutions get `wanted` if they can use it. If the last one
// has few channels, it can get WgtOC4 or WgtOC8, which compute several pixels at once.
void SetWeightModes(TileContext& context, std::optional<Mode> wanted) {
  const Mode mode = wanted.value_or(Mode::Wgt1OC);
  size_t last = 0;
  for (size_t i = 0; i < context.steps.size(); ++i) {
    const TileCtx& step = context.steps[i];
    if (!step.UsesConvolutionBuffer()) continue;
    context.weightModes[i] = GetDefaultWeightMode(step);
    const bool isFree = context.weightModes[i] == Mode::Wgt1OC && !IsConv3D(step.kind);
    if (isFree && (mode == Mode::Wgt2OC || mode == Mode::Wgt4OC)) context.weightModes[i] = mode;
    last = i;
  }

  const TileCtx& step = context.steps[last];
  if (step.hasComputedFilter) return;
  if (MatchCBCtxPattern(step) && !context.avoidsWgtOC4) {
    context.weightModes[last] = Mode::WgtOC4;
  } else if (mode == Mode::WgtOC8 && MatchCBCtxPattern2(step)) {
    context.weightModes[last] = Mode::WgtOC8;
  }
}

// Sets the weight modes, and what is possible for each link. Returns false if there are engines
// that have no layout in common.
bool SetUpModesAndLinks(TileContext& context) {
  context.avoidsWgtOC4 = false;  // a search for fewer steps may have set it
  SetWeightModes(context, {});
  if (SetUpLinks(context.links)) return true;
  context.avoidsWgtOC4 = true;
  SetWeightModes(context, {});
  return SetUpLinks(context.links);
}

// Tells the engines of a link which rows and columns tiles take over. The shuffler keeps them, so
// it must read the link, too. Returns false if it should keep a tensor that it can't.
bool RefreshFromStep(EngLinkCtx& link) {
  if (link.kept && !HoldsKeptTensor(link)) return false;
  if (!link.readerCfg) return true;
  const TileCfg& cfg = *link.readerCfg;
  const auto limit = [](uint32_t value) { return std::min(value, uint32_t{UINT8_MAX}); };
  const uint32_t columns = cfg.counts.w > 1 ? limit(cfg.history.w) : 0;
  const uint32_t rows = cfg.counts.h > 1 ? limit(cfg.history.h) : 0;
  for (EngineData& data : link.sb.consumerData) {
    if (auto* convolution = std::get_if<ConvData>(&data)) {
      convolution->histX = columns;
      convolution->histY = rows;
    }
  }
  if (columns || rows) {
    link.sb.consumers |= kHsfl;
  } else if (!link.kept) {
    link.sb.consumers &= ~kHsfl;
  }
  return true;
}

// Estimates how many cycles the engines take for a tile. This must be more than it takes to start
// the next flow, or else the engines have to wait.
class TileTime {
 public:
  explicit TileTime(const TileContext& context)
      : context_(context), is8Bit_(context.steps[0].elementSize == 1) {}

  // Only plain and depthwise convolutions before the last step count, and at most four of them.
  uint64_t EstimateCycles() const {
    constexpr size_t kMaxConvolutions = 4;
    const llvm::ArrayRef<TileCtx> steps = context_.steps;
    const auto isCounted = [](const TileCtx& step) {
      return step.kind == Kind::Conv || step.kind == Kind::Depthwise;
    };
    const size_t convolutions = llvm::count_if(steps.drop_back(), isCounted);
    if (convolutions == 0) return 0;

    uint64_t cycles = convolutions <= kMaxConvolutions ? EstimateLoading() : 0;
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
  // Returns the cycles to load the first step's input and filter. The input's tile counts as large
  // as the step's output tile.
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

// Sets the tiles of all steps if the first tile of the last step is `tile`. Returns false if the
// steps can't be cut like that.
bool SetTiles(TileContext& context, const TileSize& tile, const TilingFlags& flags,
              Histories histories) {
  const auto cfg = MakeTileCfg(context.steps.back(), tile, flags, histories.back());
  if (!cfg) return false;
  context.cfgs.back() = *cfg;
  return DeriveTileCfgs(context, histories);
}

enum class Trial { Fits, TooLarge, Impossible };

// Goes to the next tile of the box for which `attempt` returns Fits. If a tile is TooLarge, all
// that are even larger are skipped. Returns false if no tile fits.
template <typename Attempt>
bool FindFit(TileBox& box, Attempt&& attempt) {
  // The search gives up after so many impossible tiles of a box. That is enough for the largest
  // images.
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

// Returns whether such tiles take `bound` cycles at most, or the steps can't be cut like that.
bool FitsRVBound(TileContext& context, uint32_t bound, const TileSize& tile,
                 const TilingFlags& flags, Histories histories) {
  return !SetTiles(context, tile, flags, histories) || TileTime(context).EstimateCycles() <= bound;
}

// Returns whether tiles must take more than `bound` cycles. There is no such limit with a
// WholePool, since the engines wait for it anyway.
bool HasBound(const TileContext& context, uint32_t bound) {
  return bound != 0 && llvm::none_of(context.steps, [](const TileCtx& step) {
           return step.kind == Kind::WholePool;
         });
}

// Returns the smallest tile to try. If there is a bound, that is the first one to take more than
// `bound` cycles while width and height grow together.
TileSize GetSmallestTile(TileContext& context, uint32_t bound, const TilingFlags& flags,
                         Histories histories) {
  const TileSize& whole = context.steps.back().output;
  const TileSize smallest = {1, 1, std::min(whole.c, 16u)};
  if (!HasBound(context, bound)) return smallest;

  constexpr uint32_t kStepW = 8, kStepH = 4;
  TileSize tile = {flags.w ? std::min(whole.w, kStepW) : whole.w,
                   flags.h ? std::min(whole.h, kStepH) : whole.h, flags.c ? smallest.c : whole.c};
  while (FitsRVBound(context, bound, tile, flags, histories)) {
    const bool growsW = tile.w + kStepW <= whole.w, growsH = tile.h + kStepH <= whole.h;
    if (!growsW && !growsH) return smallest;
    if (growsW) tile.w += kStepW;
    if (growsH) tile.h += kStepH;
  }
  return tile;
}

// Returns the tiles to try for the last step. Their sizes change by multiples of `steps`, unless
// one of the steps is a global pool.
TileBoxes BuildStepSearchBoxes(TileContext& context, Mode mode, const Placements& placements,
                               const TileSize& steps, uint32_t bound, Histories histories) {
  const TileCtx& last = context.steps.back();
  const auto largest = GetCutoffLargestOTile(last, placements, mode);
  if (!largest || largest->c < std::min(last.output.c, 16u)) return {};

  const TilingFlags flags = GetTilingFlags(context, mode);
  TileCandidateSpace space(context, mode, GetSmallestTile(context, bound, flags, histories),
                           *largest);
  const auto has = [&](auto... kinds) {
    return llvm::any_of(context.steps,
                        [&](const TileCtx& step) { return ((step.kind == kinds) || ...); });
  };
  if (has(Kind::GlobalPool, Kind::WholePool)) {
    space.AddFullOutputBox();
    if (llvm::none_of(context.steps,
                      [](const TileCtx& step) { return IsConvolution(step.kind); })) {
      space.AddBox(*largest, {largest->w, largest->h, 16 / last.elementSize});
    }
  } else if (last.kind == Kind::FullyConnected) {
    space.AddFCBox();
  } else if (IsConvolution(last.kind) && (last.output.c == 1 || last.output.c == 4)) {
    space.AddHeightShrinkBox(steps);
    space.AddWidthHeightShrinkBox(steps);
    space.AddAllShrinkBox(steps);
  } else {
    space.AddFullOutputBox();
    space.AddShrinkBoxes(steps);
  }
  return std::move(space.boxes);
}

// The weight mode of convolutions, and how their inputs and filters share the convolution buffer.
// Where a member is std::nullopt, Allocate chooses.
struct Sharing {
  std::optional<Mode> weightMode;
  Placements placements;
};
bool Allocate(TileContext& context, const Sharing& sharing) {
  llvm::SmallVector<ActAndWgtPlacements, 1> placements;
  if (sharing.placements) placements.push_back(*sharing.placements);
  return Allocate(context, sharing.weightMode, placements);
}

// Searches for tiles of a single step. Tries the first tile of each box that fits, and takes the
// one that reads the least from memory. With `firstFit`, takes the first of all that fits.
bool SearchBoxes(TileContext& context, TileBoxes boxes, const Sharing& sharing, bool firstFit) {
  const TilingFlags flags = GetTilingFlags(context, Mode::Wgt1OC);
  std::optional<TileCfg> best;
  const auto getCost = [](const TileCfg& cfg) {
    return std::min(cfg.picturesFirst.total(), cfg.channelsFirst.total());
  };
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

  // `context` has the places of the last tiles that were tried.
  if (*best == context.cfgs[0]) return true;
  context.cfgs[0] = *best;
  return Allocate(context, sharing);
}

// What SearchTileStep has found. ShortTiles take less time than it takes to start the next flow.
enum class Verdict { NoTiles, SmallTiles, ShortTiles, GoodTiles };

// Searches for the largest tile of several steps that fits. Each tile must take more than `bound`
// cycles, if possible.
Verdict SearchTileStep(TileContext& context, uint32_t bound) {
  const auto histories = GetHistories(context);
  const TilingFlags flags = GetTilingFlags(context, Mode::Wgt1OC);
  const TileSize& whole = context.steps.back().output;
  // If even the whole output takes less time, there are no such tiles.
  if (HasBound(context, bound) && FitsRVBound(context, bound, whole, flags, histories)) bound = 0;

  const auto attempt = [&](const TileSize& tile) {
    if (!SetTiles(context, tile, flags, histories)) return Trial::Impossible;
    return Allocate(context, Sharing{}) ? Trial::Fits : Trial::TooLarge;
  };
  for (TileBox& box : BuildStepSearchBoxes(context, Mode::Wgt1OC, /*placements=*/{},
                                           /*steps=*/{8, 4, 16}, bound, histories)) {
    if (!FindFit(box, attempt)) continue;
    ChooseWalkMode(context);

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

// Returns whether Wgt2OC is worth trying. It is faster only if the engine can skip weights, for
// which the filter must be compressed and its window small.
bool AllowsWgt2OC(const TileCtx& step) {
  const auto isSmall = [](uint32_t stride, uint32_t kernel) {
    return stride < 5 ? kernel <= 5 * stride : kernel < 32;
  };
  return step.hasCompressedFilter && !IsAsym8Bit(step.inputType) &&
         isSmall(step.stride.width, step.kernel.width) &&
         isSmall(step.stride.height, step.kernel.height);
}

// Returns the ways to share that are worth trying, the fastest first.
llvm::SmallVector<Sharing, 16> GetSharings(const TileCtx& step) {
  if (step.kind == Kind::FullyConnected) {
    return {{/*weightMode=*/{}, ActAndWgtPlacements{CBMode::PingPong, CBMode::Ring}},
            {/*weightMode=*/{}, ActAndWgtPlacements{CBMode::Ping, CBMode::Ring}}};
  }
  const bool isConvolution = IsConvolution(step.kind) && !IsDepthwise(step.kind);
  llvm::SmallVector<Sharing, 16> sharings;
  for (const CBProposal& proposal : Propose(step)) {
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

bool SearchSingleStep(TileContext& context) {
  // The sizes of blocks in the share buffer, and a small one for layers that none of them suits.
  // Tiles that are multiples of a block waste the least room.
  constexpr TileSize kSteps[] = {{8, 1, 64}, {4, 2, 64}, {2, 4, 64}, {8, 4, 16},
                                 {8, 2, 32}, {4, 4, 32}, {16, 8, 4}, {1, 1, 16}};
  const TileCtx& step = context.steps[0];
  const auto sharings = GetSharings(step);
  const RBHistoryType noHistory = {};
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

// Searches for tiles of which the convolution buffer needs to hold only one at a time.
bool SearchMinimalTiles(TileContext& context, bool firstFit) {
  const TileCtx& step = context.steps[0];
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

// Searches twice for a step with few output channels: for tiles that compute several pixels at
// once, and, if none of these fit, for tiles that compute one.
template <typename Search>
bool SearchInEitherMode(TileContext& context, Search search) {
  if (search()) return true;
  if (context.avoidsWgtOC4 || !MatchCBCtxPattern(context.steps[0])) return false;
  context.avoidsWgtOC4 = true;
  return search();
}

}  // namespace

bool Allocate(TileContext& context, std::optional<Mode> weightMode,
              llvm::ArrayRef<ActAndWgtPlacements> placements) {
  SetWeightModes(context, weightMode);
  if (!PlaceTables(context.tables, context.tablePlaces)) return false;
  context.cbPlaces.resize(context.steps.size());
  const auto cb = PlaceConvolutions(context.steps, context.cfgs, context.weightModes, placements,
                                    context.cbPlaces);
  if (!cb) return false;
  context.cb = *cb;
  return llvm::all_of(context.links, RefreshFromStep) && SetUpLinks(context.links) &&
         SelectLayouts(context.links) && PlaceLinks(context.links, context.linkPlaces);
}

bool MinimalTileSearch(TileContext& context, bool firstFit) {
  return SetUpModesAndLinks(context) &&
         SearchInEitherMode(context, [&] { return SearchMinimalTiles(context, firstFit); });
}

bool DoTile(TileContext& context) {
  if (context.steps.empty() || !SetUpModesAndLinks(context)) return false;
  for (size_t i = 1; i < context.steps.size(); ++i) {
    context.steps[i - 1].outputPadding = context.steps[i].padding;
  }
  if (context.steps.size() == 1) {
    return SearchInEitherMode(context, [&] {
      return SearchSingleStep(context) || SearchMinimalTiles(context, /*firstFit=*/false);
    });
  }

  // Tiles that are too small or too short are only worth while for few steps.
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
  // Padding is left out, since it changes little. But an input smaller than the window must have
  // some.
  const auto count = [](uint32_t size, uint32_t kernel, uint32_t stride) {
    return size < kernel ? 1 : (size - kernel) / stride + 1;
  };
  step.input = {std::max(input[2], step.kernel.width), std::max(input[1], step.kernel.height),
                input[3]};
  step.output = {count(step.input.w, step.kernel.width, stride.width),
                 count(step.input.h, step.kernel.height, stride.height), filter[0]};
  // The buffer has room for two parts as large as the larger one, which has all channels at most.
  step.parts = {{{step.input.c, 0}, {1, 0}}};
  return DoTile(context);
}

}  // namespace quiren::zuna::V3_0
