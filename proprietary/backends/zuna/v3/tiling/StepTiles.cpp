#include "proprietary/backends/zuna/v3/tiling/StepTiles.h"

#include <algorithm>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/LayerTraits.h"

namespace quiren::zuna::V3_0 {
namespace {

using Kind = TileComputationKind;
using Steps = llvm::ArrayRef<TileCtx>;

bool HasKind(Steps steps, std::initializer_list<Kind> kinds) {
  return llvm::any_of(steps,
                      [&](const TileCtx& step) { return llvm::is_contained(kinds, step.kind); });
}

// Returns the size of the tiles behind the first one along an axis. If `smallRest` rows or columns,
// or fewer, would be left over for a last tile, the tiles get larger by them.
uint32_t GetNextSize(uint32_t first, uint32_t whole, uint32_t smallRest) {
  const uint32_t next = std::min(first, whole - first);
  const uint32_t rest = (whole - next) % first;
  return rest <= smallRest ? next + rest : next;
}

// Input channels of the first tile and of the others.
struct ChannelTiles {
  uint32_t first, next;
};
ChannelTiles GetInputChannels(const TileCtx& step, const TileSize& first, const TileSize& next) {
  if (step.UsesConvolutionBuffer()) return {step.input.c, 0};
  return {first.c, next.c};
}

// The tiles of a step along one axis.
struct AxisTiles {
  uint32_t first, next, secondStart, step;  // of the input, as in TileSeries
  uint32_t secondOutputStart;
  uint32_t count, history;
  uint32_t leading, trailing;  // padding
  uint32_t window, stride;
  uint32_t whole;  // extent of the input
};
AxisTiles GetAxis(const TileCtx& step, const TileCfg& cfg, uint32_t TileSize::*axis) {
  const bool isHeight = axis == &TileSize::h;
  return {.first = cfg.input.first.*axis,
          .next = cfg.input.next.*axis,
          .secondStart = cfg.input.secondStart.*axis,
          .step = cfg.input.step.*axis,
          .secondOutputStart = cfg.output.secondStart.*axis,
          .count = cfg.counts.*axis,
          .history = isHeight ? cfg.history.h : cfg.history.w,
          .leading = isHeight ? step.padding.top : step.padding.left,
          .trailing = isHeight ? step.padding.bottom : step.padding.right,
          .window = isHeight ? step.kernel.height : step.kernel.width,
          .stride = isHeight ? step.stride.height : step.stride.width,
          .whole = step.input.*axis};
}

bool IsRealisable(const AxisTiles& tiles) {
  if (tiles.count == 1) return true;

  // Only the first tile may begin with padding.
  if (tiles.leading > 0 &&
      (tiles.first <= tiles.leading ||
       tiles.secondOutputStart * tiles.stride + tiles.history < tiles.leading)) {
    return false;
  }

  // Only the last tile may end with padding.
  const uint64_t lastStart = tiles.secondStart + uint64_t{tiles.count - 2} * tiles.step;
  if (lastStart >= tiles.whole) return false;
  if (tiles.trailing > 0) {
    const uint64_t endBeforeLast =
        tiles.count == 2 ? tiles.first - tiles.leading : lastStart - tiles.step + tiles.next;
    if (endBeforeLast > tiles.whole) return false;
  }

  // The last tile must have a whole window.
  return tiles.count == 2 ? tiles.next >= tiles.window
                          : tiles.trailing + tiles.whole - lastStart >= tiles.window;
}

// Returns how many input rows or columns all tiles load together. Padding doesn't count, but what
// several tiles need counts for each of them.
uint64_t GetLoadedExtent(const AxisTiles& tiles) {
  const uint64_t sum = tiles.first + uint64_t{tiles.next} * (tiles.count - 1);
  const uint64_t end =
      tiles.count == 1 ? tiles.first - tiles.leading
                       : tiles.secondStart + uint64_t{tiles.count - 2} * tiles.step + tiles.next;
  const uint64_t trailing = end > tiles.whole ? end - tiles.whole : 0;
  return sum - std::min<uint64_t>(sum, tiles.leading + trailing);
}

// Sets how much a step reads from memory: its input, unless another step makes it, and its filter.
void CalculateReloadSize(const TileCtx& step, TileCfg& cfg, bool isFirst) {
  cfg.picturesFirst = cfg.channelsFirst = {};
  const bool isLoaded = isFirst || step.kind == Kind::ElementWiseOfTwo;
  const uint64_t tilesPerImage = uint64_t{cfg.counts.w} * cfg.counts.h;
  if (isLoaded && !IsConv3D(step.kind)) {
    const uint32_t line = step.elementSize == 1 ? 16 : 8;  // channels that are loaded at once
    const uint64_t channels =
        AlignTo(cfg.input.first.c, line) + AlignTo(cfg.input.next.c, line) * (cfg.counts.c - 1);
    const uint64_t pixels = GetLoadedExtent(GetAxis(step, cfg, &TileSize::h)) *
                            GetLoadedExtent(GetAxis(step, cfg, &TileSize::w));
    const uint64_t once = CountSlices(step) * step.batch * step.elementSize * channels * pixels;
    cfg.channelsFirst.activations = once;
    cfg.picturesFirst.activations = tilesPerImage > 1 ? once * cfg.counts.c : once;
  }
  if (step.UsesConvolutionBuffer() && !IsConv3D(step.kind)) {
    cfg.picturesFirst.weights = step.filterBytes;
    cfg.channelsFirst.weights = step.filterBytes * (cfg.counts.c > 1 ? tilesPerImage : 1);
  }
}

// Returns the orders in which tiles of these steps can be walked, the best one first.
llvm::SmallVector<uint8_t, 4> BuildIndexSequenceForEngines(Steps steps,
                                                           const WalkTransferSizes& sizes) {
  LayerTraits traits;
  traits.isGlobalOnlyPool = HasKind(steps, {Kind::GlobalPool});
  traits.isPool = HasKind(steps, {Kind::Pool, Kind::Resize});
  return BuildIndexSequenceForLayer(traits, sizes);
}

}  // namespace

TilingFlags GetTilingFlags(const TileContext& context, ConvWeightMode weightMode) {
  const Steps steps = context.steps;
  const bool needsAllChannels = llvm::any_of(steps, [](const TileCtx& step) {
    return IsDepthwise(step.kind) || step.kind == Kind::TransposedConv;
  });
  TilingFlags flags;
  flags.c = !needsAllChannels &&
            !(weightMode == ConvWeightMode::WgtOC4 && MatchCBCtxPattern(steps.back()));
  if (steps.size() == 1) return flags;

  // More is ruled out if there are several steps. For instance, a convolution behind the first step
  // needs all channels of the step before.
  flags.w = !HasKind(steps, {Kind::Transpose});
  flags.c &= !HasKind(steps, {Kind::FullyConnected, Kind::GlobalPool, Kind::Pool}) &&
             llvm::none_of(steps.drop_front(),
                           [](const TileCtx& step) { return IsConvolution(step.kind); });
  return flags;
}

llvm::SmallVector<RBHistoryType, 4> GetHistories(const TileContext& context) {
  const Steps steps = context.steps;
  llvm::SmallVector<RBHistoryType, 4> histories(steps.size());
  if (!context.options.keepsHistory) return histories;

  // How many columns and rows of a step's output the next tile needs again. The number is negative
  // if the next step leaves out some between its tiles.
  int32_t columns = 0, rows = 0;
  // Returns how many of these the step keeps. The others must be made again by the step before.
  const auto keep = [](int32_t& overlap) {
    const int32_t kept = std::clamp<int32_t>(overlap, 0, UINT16_MAX);
    overlap -= kept;
    return static_cast<uint16_t>(kept);
  };

  for (size_t i = steps.size() - 1; i > 0; --i) {
    const TileCtx& step = steps[i];
    const NNSize &kernel = step.kernel, &stride = step.stride, &dilation = step.dilation;
    switch (step.kind) {
      case Kind::Conv:
      case Kind::Depthwise:
      case Kind::Pool:
        columns = kernel.width + (columns - 1) * static_cast<int32_t>(stride.width);
        rows = kernel.height + (rows - 1) * static_cast<int32_t>(stride.height);
        // Only the convolution engine can load what is kept.
        if (step.kind != Kind::Pool) histories[i] = {keep(columns), keep(rows)};
        break;
      case Kind::TransposedConv:
        columns = kernel.width - 1;
        rows = kernel.height - 1;
        break;
      case Kind::DilatedConv:
      case Kind::DilatedDepthwise:
        columns += (kernel.width - 1) * dilation.width;
        rows += (kernel.height - 1) * dilation.height;
        break;
      case Kind::Resize:
        // Neighbouring tiles share one row or column. If later steps need more of them again, their
        // number changes from tile to tile, so that the steps before keep nothing.
        if (columns != 0 || rows != 0) return histories;
        columns = rows = 1;
        break;
      default:
        break;
    }
  }
  return histories;
}

std::optional<TileCfg> MakeTileCfg(const TileCtx& step, const TileSize& first,
                                   const TilingFlags& flags, const RBHistoryType& history) {
  const TileSize& whole = step.output;
  const bool cutsW = first.w < whole.w, cutsH = first.h < whole.h, cutsC = first.c < whole.c;
  if (first.w > whole.w || first.h > whole.h || (cutsW && !flags.w) || (cutsH && !flags.h) ||
      (cutsC && !flags.c)) {
    return std::nullopt;
  }

  // Engines work on blocks of 8 columns and 4 rows, so that a smaller rest isn't worth a tile.
  TileSize next;
  if (cutsW) next.w = GetNextSize(first.w, whole.w, /*smallRest=*/7);
  if (cutsH) next.h = GetNextSize(first.h, whole.h, /*smallRest=*/3);
  if (cutsC) next.c = std::min(first.c, whole.c - first.c);

  const ChannelTiles channels = GetInputChannels(step, first, next);
  auto cfg = DeriveTileCfg(step, first, next, channels.first, channels.next, history);
  if (!cfg || !IsTileCfgRealisable(step, *cfg)) return std::nullopt;
  cfg->history = history;
  return cfg;
}

bool DeriveTileCfgs(TileContext& context, llvm::ArrayRef<RBHistoryType> histories) {
  for (size_t i = context.steps.size() - 1; i > 0; --i) {
    const TileCtx& step = context.steps[i - 1];
    const TileCfg& consumer = context.cfgs[i];
    const TileSize& read = consumer.input.first;
    if (IsDepthwise(step.kind) && read.c != step.output.c) return false;
    constexpr uint32_t kGlobalPoolBytes = 16;  // channels that a global pool makes at once
    if (step.kind == Kind::GlobalPool && read.c * step.elementSize != kGlobalPoolBytes)
      return false;

    const RBHistoryType& history = histories[i - 1];
    const TileSeries output = InitDerivationFromTileCfg(step, consumer);
    if (output.first.h > step.output.h || output.first.w > step.output.w) return false;
    const ChannelTiles channels = GetInputChannels(step, output.first, output.next);
    const TileSeries input =
        RunTileCfgDerivation(step, output, channels.first, channels.next, history);

    TileCfg& cfg = context.cfgs[i - 1];
    cfg = MakeTileCfg(input, output, step.output, consumer.mode);
    cfg.history = history;
    if (!IsValidDerivation(step, input, output) || !cfg.IsComplete() ||
        cfg.counts.h != consumer.counts.h || cfg.counts.w != consumer.counts.w ||
        !IsTileCfgRealisable(step, cfg)) {
      return false;
    }
  }
  return true;
}

bool IsTileCfgRealisable(const TileCtx& step, const TileCfg& cfg) {
  const TileSeries& in = cfg.input;
  // A tile can only keep what it has read itself.
  if ((cfg.counts.h > 1 && std::min(in.first.h, in.next.h) <= cfg.history.h && cfg.history.h) ||
      (cfg.counts.w > 1 && std::min(in.first.w, in.next.w) <= cfg.history.w && cfg.history.w)) {
    return false;
  }
  if (!HasKind(step, {Kind::Conv, Kind::Depthwise, Kind::DilatedConv, Kind::DilatedDepthwise,
                      Kind::GlobalPool, Kind::Pool})) {
    return true;
  }
  return IsRealisable(GetAxis(step, cfg, &TileSize::h)) &&
         IsRealisable(GetAxis(step, cfg, &TileSize::w));
}

void ChooseWalkMode(TileContext& context) {
  WalkTransferSizes sizes;
  for (size_t i = 0; i < context.steps.size(); ++i) {
    TileCfg& cfg = context.cfgs[i];
    CalculateReloadSize(context.steps[i], cfg, i == 0);
    sizes.outerInput += cfg.picturesFirst.activations;
    sizes.outerWeight += cfg.picturesFirst.weights;
    sizes.innerInput += cfg.channelsFirst.activations;
    sizes.innerWeight += cfg.channelsFirst.weights;
  }
  const uint8_t mode = BuildIndexSequenceForEngines(context.steps, sizes)[0];
  for (TileCfg& cfg : context.cfgs) cfg.mode = static_cast<TileWalkMode>(mode);
}

}  // namespace quiren::zuna::V3_0
