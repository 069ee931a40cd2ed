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

// All convolutions keep their weights as `wanted`, but the last one can do better with few
// channels.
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

// Whether engines understand each other at all.
bool SetUp(TileContext& context) {
  context.avoidsWgtOC4 = false;  // whatever fewer steps needed
  SetWeightModes(context, {});
  if (SetUpLinks(context.links)) return true;
  context.avoidsWgtOC4 = true;
  SetWeightModes(context, {});
  return SetUpLinks(context.links);
}

// A convolution that takes rows and columns over from its last tile needs the shuffler, which keeps
// them. False for a tensor that it can't keep.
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

// How long a tile takes, in cycles. It isn't worth while to have tiles that are done before the
// next flow has been started.
class RVBound {
 public:
  explicit RVBound(const TileContext& context)
      : context_(context), isNarrow_(context.steps[0].elementSize == 1) {}

  uint64_t Estimate() const {
    const llvm::ArrayRef<TileCtx> steps = context_.steps;
    const auto counts = [](const TileCtx& s) {
      return s.kind == Kind::Conv || s.kind == Kind::Depthwise;
    };
    const size_t convolutions = llvm::count_if(steps.drop_back(), counts);
    if (convolutions == 0) return 0;
    uint64_t cycles = convolutions <= 4 ? EstimateLoad() : 0;
    size_t left = 4;
    for (size_t i = steps.size() - 1; i-- > 0 && left > 0;) {
      if (!counts(steps[i])) continue;
      const TileSize& tile = context_.cfgs[i].output.first;
      cycles += DivideCeil(tile.c, 16) * DivideCeil(tile.h, 4) * DivideCeil(tile.w, 8) *
                EstimateBlock(steps[i]);
      --left;
    }
    return cycles;
  }

 private:
  uint64_t EstimateLoad() const {
    const TileCtx& step = context_.steps[0];
    const TileSize& tile = context_.cfgs[0].output.first;
    const uint64_t lines = DivideCeil(tile.c, isNarrow_ ? 16 : 8);
    const uint64_t words = DivideCeil(tile.c, isNarrow_ ? 4 : 2);
    const uint64_t columns = DivideCeil(tile.w, 2 * step.stride.width) * 2 * step.stride.width;
    const uint64_t rows = DivideCeil(tile.h, 8 * step.stride.height) * 8 * step.stride.height;
    return lines * tile.w * tile.h + 4 * uint64_t{step.filterRows} + columns * rows * words / 16;
  }

  uint64_t EstimateBlock(const TileCtx& step) const {
    const uint64_t floor = isNarrow_ ? 16 : 32;
    const uint64_t taps = uint64_t{std::max(step.kernel.width, step.stride.width)} *
                          std::max(step.kernel.height, step.stride.height);
    if (step.kind == Kind::Conv) {
      const uint64_t sets = DivideCeil(step.output.c, isNarrow_ ? 4 : 2);
      return std::max((isNarrow_ ? 1 : 2) * sets * taps, floor);
    }
    const uint32_t type = !isNarrow_ ? 4 : IsAsym8Bit(context_.steps[0].inputType) ? 2 : 1;
    const uint32_t stride = step.stride.width * step.stride.height;
    return std::max((2 + (taps - 1) / 2) * type * (stride == 2 ? 3 : stride == 1 ? 2 : 4), floor);
  }

  const TileContext& context_;
  const bool isNarrow_;  // elements of one byte
};

// Fills in the tiles of all steps. `tile` is the last one's first.
bool SetTiles(TileContext& context, const TileSize& tile, const TilingFlags& flags,
              Histories histories) {
  const auto cfg = MakeTileCfg(context.steps.back(), tile, flags, histories.back());
  if (!cfg) return false;
  context.cfgs.back() = *cfg;
  return DeriveTileCfgs(context, histories);
}

enum class Trial { Fits, TooLarge, Impossible };

// Goes on to the next tile of the box that fits. Larger ones than one that doesn't are left out.
template <typename Attempt>
bool FindFit(TileBox& box, Attempt&& attempt) {
  // Enough for the largest pictures. If none of so many is possible, the others aren't, either.
  constexpr uint32_t kMostImpossible = 100'000;
  for (uint32_t impossible = 0; !box.isExhausted() && impossible < kMostImpossible;) {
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

bool FitsRVBound(TileContext& context, uint32_t bound, const TileSize& tile,
                 const TilingFlags& flags, Histories histories) {
  return !SetTiles(context, tile, flags, histories) || RVBound(context).Estimate() <= bound;
}

// Bounds apply where a flow with a whole-picture pool doesn't stop the tiles anyway.
bool HasBound(const TileContext& context, uint32_t bound) {
  return bound != 0 && llvm::none_of(context.steps, [](const TileCtx& step) {
           return step.kind == Kind::WholePool;
         });
}

// The smallest tile that takes longer than the bound.
TileSize GetSmallestTile(TileContext& context, uint32_t bound, const TilingFlags& flags,
                         Histories histories) {
  const TileSize& whole = context.steps.back().output;
  const TileSize none = {1, 1, std::min(whole.c, 16u)};
  if (!HasBound(context, bound)) return none;
  TileSize tile = {flags.w ? std::min(whole.w, 8u) : whole.w,
                   flags.h ? std::min(whole.h, 4u) : whole.h, flags.c ? none.c : whole.c};
  while (FitsRVBound(context, bound, tile, flags, histories)) {
    const bool growsW = tile.w + 8 <= whole.w, growsH = tile.h + 4 <= whole.h;
    if (!growsW && !growsH) return none;
    if (growsW) tile.w += 8;
    if (growsH) tile.h += 4;
  }
  return tile;
}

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
    if (llvm::none_of(context.steps, [](const TileCtx& s) { return IsConvolution(s.kind); })) {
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

// How a single step's tiles share the convolution buffer.
struct Sharing {
  std::optional<Mode> weightMode;
  Placements placements;
};
bool Allocate(TileContext& context, const Sharing& sharing) {
  llvm::SmallVector<ActAndWgtPlacements, 1> placements;
  if (sharing.placements) placements.push_back(*sharing.placements);
  return Allocate(context, sharing.weightMode, placements);
}

// For a single step: of each box the first tile that fits, and of these the one that reads the
// least from memory, unless any will do.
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
  if (*best == context.cfgs[0]) return true;
  context.cfgs[0] = *best;
  return Allocate(context, sharing);
}

enum class Verdict { NoResult, SmallStep, NoRVBound, RVBound };

// The largest tile of several steps together, but large enough to keep the engines busy.
Verdict SearchTileStep(TileContext& context, uint32_t bound) {
  const auto histories = GetHistories(context);
  const TilingFlags flags = GetTilingFlags(context, Mode::Wgt1OC);
  const TileSize& whole = context.steps.back().output;
  if (HasBound(context, bound) && FitsRVBound(context, bound, whole, flags, histories)) bound = 0;
  const auto attempt = [&](const TileSize& tile) {
    if (!SetTiles(context, tile, flags, histories)) return Trial::Impossible;
    return Allocate(context, Sharing{}) ? Trial::Fits : Trial::TooLarge;
  };
  for (TileBox& box :
       BuildStepSearchBoxes(context, Mode::Wgt1OC, {}, {8, 4, 16}, bound, histories)) {
    if (FindFit(box, attempt)) {
      ChooseWalkMode(context);
      const TileCfg& cfg = context.cfgs.back();
      const bool isCut = cfg.counts.w > 1 || cfg.counts.h > 1 || cfg.counts.c > 1;
      const auto isSmall = [](uint32_t size) { return size > 0 && size < 8; };
      const TileSize &first = cfg.output.first, &next = cfg.output.next;
      if (isCut && (isSmall(first.w) || isSmall(first.h) || isSmall(next.w) || isSmall(next.h))) {
        return Verdict::SmallStep;
      }
      return bound != 0 && RVBound(context).Estimate() <= bound ? Verdict::RVBound
                                                                : Verdict::NoRVBound;
    }
  }
  return bound != 0 ? SearchTileStep(context, 0) : Verdict::NoResult;
}

// Two outputs a lane pay when the engine can skip weights, for which windows must not be too large.
bool AllowsWgt2OC(const TileCtx& step) {
  const auto isSmall = [](uint32_t stride, uint32_t kernel) {
    return stride < 5 ? kernel <= 5 * stride : kernel < 32;
  };
  return step.hasCompressedFilter && !IsAsym8Bit(step.inputType) &&
         isSmall(step.stride.width, step.kernel.width) &&
         isSmall(step.stride.height, step.kernel.height);
}

llvm::SmallVector<Sharing, 16> GetSharings(const TileCtx& step) {
  if (step.kind == Kind::FullyConnected) {
    return {{{}, ActAndWgtPlacements{CBMode::PingPong, CBMode::Ring}},
            {{}, ActAndWgtPlacements{CBMode::Ping, CBMode::Ring}}};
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
  // One of them divides most tiles evenly into the blocks of the share buffer.
  constexpr TileSize kSteps[] = {{8, 1, 64}, {4, 2, 64}, {2, 4, 64}, {8, 4, 16},
                                 {8, 2, 32}, {4, 4, 32}, {16, 8, 4}, {1, 1, 16}};
  const TileCtx& step = context.steps[0];
  const auto sharings = GetSharings(step);
  const RBHistoryType none = {};
  for (const TileSize& steps : kSteps) {
    if (steps.c > std::max(step.output.c, 16u)) continue;
    for (const Sharing& sharing : sharings) {
      const Mode mode = sharing.weightMode.value_or(GetDefaultWeightMode(step));
      if (SearchBoxes(context,
                      BuildStepSearchBoxes(context, mode, sharing.placements, steps, 0, none),
                      sharing, /*firstFit=*/false)) {
        return true;
      }
    }
  }
  return false;
}

// With one tile of each in the convolution buffer.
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
    for (const auto& [from, to] :
         {std::pair<TileSize, TileSize>{{whole.w, whole.h, channels}, {whole.w, whole.h, channels}},
          {{1, 1, whole.c}, {1, 1, whole.c}},
          {{1, 1, channels}, *largest}}) {
      space.AddBox(from, to);
    }
  }
  return SearchBoxes(context, std::move(space.boxes), sharing, firstFit);
}

// Few outputs are computed for several pixels at once. Where there is no room for so many, one at a
// time will do.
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
  return SetUp(context) &&
         SearchInEitherMode(context, [&] { return SearchMinimalTiles(context, firstFit); });
}

bool DoTile(TileContext& context) {
  if (context.steps.empty() || !SetUp(context)) return false;
  for (size_t i = 1; i < context.steps.size(); ++i) {
    context.steps[i - 1].outputPadding = context.steps[i].padding;
  }
  if (context.steps.size() == 1) {
    return SearchInEitherMode(context, [&] {
      return SearchSingleStep(context) || SearchMinimalTiles(context, /*firstFit=*/false);
    });
  }
  switch (SearchTileStep(context, context.flowCost)) {
    case Verdict::NoResult:
      return false;
    case Verdict::SmallStep:
      return context.fusedSteps <= 1;
    case Verdict::RVBound:
      return context.fusedSteps <= 4;
    case Verdict::NoRVBound:
      return true;
  }
  return false;
}

bool GetWgtMemoryRequests(const qir::Shape& input, const qir::Shape& filter, NNSize stride) {
  TileContext context({.maxSteps = 1});
  context.AddStep();
  TileCtx& step = context.steps[0];
  step.kind = Kind::Conv;
  step.kernel = {filter[2], filter[1]};
  step.stride = stride;
  step.elementSize = GetElementByteSize(input.type);
  step.inputType = input.type;
  step.filterType = filter.type;
  // Padding at the edges changes little. A picture smaller than the window must have some.
  const auto count = [](uint32_t size, uint32_t kernel, uint32_t stride) {
    return size < kernel ? 1 : (size - kernel) / stride + 1;
  };
  step.input = {std::max(input[2], step.kernel.width), std::max(input[1], step.kernel.height),
                input[3]};
  step.output = {count(step.input.w, step.kernel.width, stride.width),
                 count(step.input.h, step.kernel.height, stride.height), filter[0]};
  // Room is for twice the larger part.
  step.parts = {{{step.input.c, 0}, {1, 0}}};
  return DoTile(context);
}

}  // namespace quiren::zuna::V3_0
