#include "proprietary/backends/zuna/v3/tiling/StepTiles.h"

#include <algorithm>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/LayerTraits.h"

namespace quiren::zuna::V3_0 {
namespace {

using Kind = TileComputationKind;
using Steps = llvm::ArrayRef<TileCtx>;

// Returns whether one of the steps has one of these kinds.
bool HasKind(Steps steps, std::initializer_list<Kind> kinds) {
  return llvm::any_of(steps,
                      [&](const TileCtx& step) { return llvm::is_contained(kinds, step.kind); });
}

// Returns the size of all tiles but the first one, along one axis. It is normally that of the first
// tile. If only `smallRest` rows or columns, or fewer, would be left for the last tile, the tiles
// get larger by this rest.
uint32_t GetNextSize(uint32_t first, uint32_t whole, uint32_t smallRest) {
  const uint32_t next = std::min(first, whole - first);
  const uint32_t rest = (whole - next) % first;
  return rest <= smallRest ? next + rest : next;
}

// How many input channels the first tile has, and each further one. A convolution reads all
// channels for each tile, so the second number is 0.
struct ChannelTiles {
  uint32_t first, next;
};
ChannelTiles GetInputChannels(const TileCtx& step, const TileSize& first, const TileSize& next) {
  if (step.UsesConvolutionBuffer()) return {step.input.c, 0};
  return {first.c, next.c};
}

// The input tiles of a step along one axis, with the step's parameters for this axis.
struct AxisTiles {
  uint32_t first, next, secondStart, step;  // sizes and positions, as in TileSeries
  uint32_t secondOutputStart;               // where the second tile of the output begins
  uint32_t count, history;
  uint32_t leading, trailing;  // padding
  uint32_t window, stride;
  uint32_t whole;  // extent of the input
};

// Returns the sizes and positions of a layer's input tiles along one axis, with the layer's window,
// stride and padding there. `axis` is &TileSize::h for the height or &TileSize::w for the width.
AxisTiles GetAxis(const TileCtx& step, const TileCfg& cfg, uint32_t TileSize::* axis) {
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

// Returns whether an engine that moves a window over its input can compute these tiles. It can only
// pad the beginning of the first tile and the end of the last one.
bool IsRealisable(const AxisTiles& tiles) {
  if (tiles.count == 1) return true;

  // The leading padding must end within the first tile, before the second one begins.
  if (tiles.leading > 0) {
    const bool fillsFirstTile = tiles.first <= tiles.leading;
    // Where the rows or columns begin that the second tile loads, counted from the start of the
    // padding.
    const uint32_t secondStartWithPadding = tiles.secondOutputStart * tiles.stride + tiles.history;
    if (fillsFirstTile || secondStartWithPadding < tiles.leading) return false;
  }

  // The trailing padding must begin within the last tile.
  const uint64_t lastStart = tiles.secondStart + uint64_t{tiles.count - 2} * tiles.step;
  if (lastStart >= tiles.whole) return false;
  if (tiles.trailing > 0) {
    const uint64_t endBeforeLast =
        tiles.count == 2 ? tiles.first - tiles.leading : lastStart - tiles.step + tiles.next;
    if (endBeforeLast > tiles.whole) return false;
  }

  // The last tile must contain a whole window.
  return tiles.count == 2 ? tiles.next >= tiles.window
                          : tiles.trailing + tiles.whole - lastStart >= tiles.window;
}

// Returns how many input rows or columns all tiles together load. Rows that several tiles need
// count several times, and padding doesn't count.
uint64_t GetLoadedExtent(const AxisTiles& tiles) {
  const uint64_t sum = tiles.first + uint64_t{tiles.next} * (tiles.count - 1);

  // Find out where the last tile ends. What lies behind the end of the input is padding.
  const uint64_t end =
      tiles.count == 1 ? tiles.first - tiles.leading
                       : tiles.secondStart + uint64_t{tiles.count - 2} * tiles.step + tiles.next;
  const uint64_t trailing = end > tiles.whole ? end - tiles.whole : 0;
  return sum - std::min<uint64_t>(sum, tiles.leading + trailing);
}

// Computes how many bytes a layer reads from memory: those of its filter, and those of its input if
// no other layer computes it on the chip. Both depend on the order of the tiles, because some data
// must be loaded again for each of them. So `cfg` gets a number for each of the two orders. For 3-D
// convolutions, these numbers are 0.
void CalculateReloadSize(const TileCtx& step, TileCfg& cfg, bool isFirst) {
  cfg.imageFirstTraffic = cfg.channelsFirstTraffic = {};
  // Later layers find their input on the chip. Only an operation on two tensors counts as if it
  // loaded an input nevertheless.
  const bool isLoaded = isFirst || step.kind == Kind::ElementWiseOfTwo;
  const uint64_t tilesPerImage = uint64_t{cfg.counts.w} * cfg.counts.h;
  if (isLoaded && !IsConv3D(step.kind)) {
    const uint32_t channelsPerLine = step.elementSize == 1 ? 16 : 8;  // lines of 16 bytes
    const uint64_t channels = AlignTo(cfg.input.first.c, channelsPerLine) +
                              AlignTo(cfg.input.next.c, channelsPerLine) * (cfg.counts.c - 1);
    const uint64_t pixels = GetLoadedExtent(GetAxis(step, cfg, &TileSize::h)) *
                            GetLoadedExtent(GetAxis(step, cfg, &TileSize::w));
    const uint64_t bytes = CountSlices(step) * step.batch * step.elementSize * channels * pixels;

    // If the channels come first, the input of a tile stays on the chip until all of its output
    // channels are computed. If the image comes first and has several tiles, their input is loaded
    // again for the next channels.
    cfg.channelsFirstTraffic.activations = bytes;
    cfg.imageFirstTraffic.activations = tilesPerImage > 1 ? bytes * cfg.counts.c : bytes;
  }

  // With weights, it is the other way round: they stay if the image comes first.
  if (step.UsesConvolutionBuffer() && !IsConv3D(step.kind)) {
    cfg.imageFirstTraffic.weights = step.filterBytes;
    cfg.channelsFirstTraffic.weights = step.filterBytes * (cfg.counts.c > 1 ? tilesPerImage : 1);
  }
}

// Returns the orders in which the tiles of these steps can be computed, the best one first.
llvm::SmallVector<uint8_t, 4> BuildIndexSequenceForEngines(Steps steps,
                                                           const WalkTransferSizes& sizes) {
  LayerTraits traits;
  traits.isGlobalOnlyPool = HasKind(steps, {Kind::GlobalPool});
  traits.isPool = HasKind(steps, {Kind::Pool, Kind::Resize});
  return BuildIndexSequenceForLayer(traits, sizes);
}

}  // namespace

// Returns along which axes the output of the last step can be cut into tiles. The steps are layers
// that are computed together, tile by tile.
TilingFlags GetTilingFlags(const TileContext& context, ConvWeightMode weightMode) {
  const Steps steps = context.steps;
  const bool needsAllChannels = llvm::any_of(steps, [](const TileCtx& step) {
    return IsDepthwise(step.kind) || step.kind == Kind::TransposedConv;
  });
  TilingFlags flags;
  flags.c = !needsAllChannels &&
            !(weightMode == ConvWeightMode::WgtOC4 && MatchCBCtxPattern(steps.back()));
  if (steps.size() == 1) return flags;

  // With several steps, fewer axes can be cut. For instance, a convolution behind the first step
  // needs all channels of the previous step.
  flags.w = !HasKind(steps, {Kind::Transpose});
  flags.c &= !HasKind(steps, {Kind::FullyConnected, Kind::GlobalPool, Kind::Pool}) &&
             llvm::none_of(steps.drop_front(),
                           [](const TileCtx& step) { return IsConvolution(step.kind); });
  return flags;
}

// Returns, for each step, how many columns and rows of its input a tile gets from the previous
// tile, since the windows of neighbouring tiles overlap. The step before needn't compute them
// again. Only plain and depthwise convolutions behind the first step can have such columns and
// rows, and only with the option `keepsHistory`. For all other steps, the numbers are 0.
llvm::SmallVector<RBHistoryType, 4> GetHistories(const TileContext& context) {
  const Steps steps = context.steps;
  llvm::SmallVector<RBHistoryType, 4> histories(steps.size());
  if (!context.options.keepsHistory) return histories;

  // How many columns and rows of a step's output both of two neighbouring tiles need. The number is
  // negative if there are some between the tiles that neither of them needs.
  int32_t columns = 0, rows = 0;
  // Returns how many of them the engine keeps for the next tile. The previous step must compute the
  // rest again.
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
        // For pools, the previous step computes them again.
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
        // Neighbouring tiles of a resize both need one row or column of its input. But if they also
        // share a part of its output, the shared part of the input differs from tile to tile. Then
        // earlier steps can't keep anything.
        if (columns != 0 || rows != 0) return histories;
        columns = rows = 1;
        break;
      default:
        break;
    }
  }
  return histories;
}

// Cuts a layer into tiles, the first of which computes a part of the size `first` of its output.
// `flags` says along which axes the output can be cut. Returns std::nullopt if the engine can't
// compute such tiles.
std::optional<TileCfg> MakeTileCfg(const TileCtx& step, const TileSize& first,
                                   const TilingFlags& flags, const RBHistoryType& history) {
  const TileSize& whole = step.output;
  const bool cutsW = first.w < whole.w, cutsH = first.h < whole.h, cutsC = first.c < whole.c;
  const bool isLargerThanOutput = first.w > whole.w || first.h > whole.h;
  const bool isCutAllowed = (!cutsW || flags.w) && (!cutsH || flags.h) && (!cutsC || flags.c);
  if (isLargerThanOutput || !isCutAllowed) return std::nullopt;

  // Engines compute blocks of 8 columns and 4 rows, so a smaller rest isn't worth a tile of its
  // own.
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

// Finds out which tiles the earlier steps must compute for the tiles of the last one, from the last
// step to the first. The steps are layers that are computed together. Returns false if an engine
// can't compute such tiles.
bool DeriveTileCfgs(TileContext& context, llvm::ArrayRef<RBHistoryType> histories) {
  for (size_t i = context.steps.size() - 1; i > 0; --i) {
    const TileCtx& step = context.steps[i - 1];
    const TileCfg& consumer = context.cfgs[i];
    const TileSize& read = consumer.input.first;

    // A depthwise convolution must compute all of its channels for each tile.
    if (IsDepthwise(step.kind) && read.c != step.output.c) return false;

    // A global pool computes 16 bytes of channels at once.
    constexpr uint32_t kGlobalPoolBytes = 16;
    if (step.kind == Kind::GlobalPool && read.c * step.elementSize != kGlobalPoolBytes)
      return false;

    // Find out what the step must compute for the next one, and which part of its input it reads
    // for that.
    const RBHistoryType& history = histories[i - 1];
    const TileSeries output = InitDerivationFromTileCfg(step, consumer);
    if (output.first.h > step.output.h || output.first.w > step.output.w) return false;
    const ChannelTiles channels = GetInputChannels(step, output.first, output.next);
    const TileSeries input =
        RunTileCfgDerivation(step, output, channels.first, channels.next, history);

    TileCfg& cfg = context.cfgs[i - 1];
    cfg = MakeTileCfg(input, output, step.output, consumer.mode);
    cfg.history = history;

    // The step must compute one tile for each tile of the next step.
    const bool hasSameCounts =
        cfg.counts.h == consumer.counts.h && cfg.counts.w == consumer.counts.w;
    if (!IsValidDerivation(step, input, output) || !cfg.IsComplete() || !hasSameCounts ||
        !IsTileCfgRealisable(step, cfg)) {
      return false;
    }
  }
  return true;
}

// Returns whether an engine can compute a layer in these tiles.
bool IsTileCfgRealisable(const TileCtx& step, const TileCfg& cfg) {
  const TileSeries& in = cfg.input;
  // The rows and columns that a tile keeps for the next one must be fewer than those that it reads.
  const auto keepsTooMany = [](uint32_t count, uint32_t first, uint32_t next, uint32_t kept) {
    return count > 1 && kept != 0 && kept >= std::min(first, next);
  };
  if (keepsTooMany(cfg.counts.h, in.first.h, in.next.h, cfg.history.h) ||
      keepsTooMany(cfg.counts.w, in.first.w, in.next.w, cfg.history.w)) {
    return false;
  }

  // For some layers, the tiles must also suit the window and the padding.
  if (!HasKind(step, {Kind::Conv, Kind::Depthwise, Kind::DilatedConv, Kind::DilatedDepthwise,
                      Kind::GlobalPool, Kind::Pool})) {
    return true;
  }
  return IsRealisable(GetAxis(step, cfg, &TileSize::h)) &&
         IsRealisable(GetAxis(step, cfg, &TileSize::w));
}

// Chooses the order in which the tiles are computed. It depends on how much all steps, which are
// layers, together read from memory in each order.
void ChooseWalkMode(TileContext& context) {
  // Add up what the steps read in both orders. `outer` stands for the order that goes through the
  // whole image first, and `inner` for the one that goes through all channels first.
  WalkTransferSizes sizes;
  for (size_t i = 0; i < context.steps.size(); ++i) {
    TileCfg& cfg = context.cfgs[i];
    CalculateReloadSize(context.steps[i], cfg, i == 0);
    sizes.outerInput += cfg.imageFirstTraffic.activations;
    sizes.outerWeight += cfg.imageFirstTraffic.weights;
    sizes.innerInput += cfg.channelsFirstTraffic.activations;
    sizes.innerWeight += cfg.channelsFirstTraffic.weights;
  }

  // Take the best order among those that the engines support for these steps.
  const uint8_t mode = BuildIndexSequenceForEngines(context.steps, sizes)[0];
  for (TileCfg& cfg : context.cfgs) cfg.mode = static_cast<TileWalkMode>(mode);
}

}  // namespace quiren::zuna::V3_0
