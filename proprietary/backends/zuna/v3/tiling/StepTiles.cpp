#include "proprietary/backends/zuna/v3/tiling/StepTiles.h"

#include <algorithm>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/LayerTraits.h"

namespace quiren::zuna::V3_0 {
namespace {

using Kind = TileComputationKind;
using Steps = llvm::ArrayRef<TileCtx>;

bool HasKind(Steps steps, std::initializer_list<Kind> kinds) {
  return llvm::any_of(steps, [&](const TileCtx& s) { return llvm::is_contained(kinds, s.kind); });
}

// The size of the tiles behind the first one. What would be left over joins them if it is small.
uint32_t GetNextSize(uint32_t first, uint32_t whole, uint32_t smallRest) {
  const uint32_t next = std::min(first, whole - first);
  const uint32_t rest = (whole - next) % first;
  return rest <= smallRest ? next + rest : next;
}

// Channels that a step reads for those that it makes.
struct ChannelTiles {
  uint32_t first, next;
};
ChannelTiles GetInputChannels(const TileCtx& step, const TileSize& first, const TileSize& next) {
  if (step.UsesConvolutionBuffer()) return {step.input.c, 0};
  return {first.c, next.c};
}

struct AxisCheck {
  uint32_t first, next, offset, step;  // of what is read
  uint32_t second;                     // where the results of the second tile begin
  uint32_t history, count;
  uint32_t leading, trailing, window, stride, whole;
};
bool IsRealisable(const AxisCheck& a) {
  if (a.count == 1) return true;
  // Only the first tile begins with padding.
  if (a.leading > 0 && (a.first <= a.leading || a.second * a.stride + a.history < a.leading)) {
    return false;
  }
  const uint64_t last = a.offset + uint64_t{a.count - 2} * a.step;
  if (last >= a.whole) return false;
  if (a.trailing > 0) {
    const uint64_t before = a.count == 2 ? a.first - a.leading : last - a.step + a.next;
    if (before > a.whole) return false;
  }
  return a.count == 2 ? a.next >= a.window : a.trailing + a.whole - last >= a.window;
}

// Bytes of the first step's input, or of another tensor, that all tiles of a picture load.
uint64_t GetLoadedArea(const TileCtx& step, const TileCfg& cfg) {
  const auto getExtent = [](uint32_t first, uint32_t next, uint32_t offset, uint32_t step,
                            uint32_t count, uint32_t leading, uint32_t whole) {
    const uint64_t sum = first + uint64_t{next} * (count - 1);
    const uint64_t end = count == 1 ? first - leading : offset + uint64_t{count - 2} * step + next;
    return sum - std::min<uint64_t>(sum, leading + (end > whole ? end - whole : 0));
  };
  const TileSeries& in = cfg.input;
  return getExtent(in.first.h, in.next.h, in.secondStart.h, in.step.h, cfg.counts.h,
                   step.padding.top, step.input.h) *
         getExtent(in.first.w, in.next.w, in.secondStart.w, in.step.w, cfg.counts.w,
                   step.padding.left, step.input.w);
}

void CalculateReloadSize(const TileCtx& step, TileCfg& cfg, bool isFirst) {
  cfg.picturesFirst = cfg.channelsFirst = {};
  const bool isLoaded = isFirst || step.kind == Kind::ElementWiseOfTwo;
  const uint64_t pictures = uint64_t{cfg.counts.w} * cfg.counts.h;
  if (isLoaded && !IsConv3D(step.kind)) {
    const uint32_t line = step.elementSize == 1 ? 16 : 8;
    const uint64_t channels =
        AlignTo(cfg.input.first.c, line) + AlignTo(cfg.input.next.c, line) * (cfg.counts.c - 1);
    const uint64_t once =
        CountSlices(step) * step.batch * step.elementSize * channels * GetLoadedArea(step, cfg);
    cfg.channelsFirst.activations = once;
    cfg.picturesFirst.activations = pictures > 1 ? once * cfg.counts.c : once;
  }
  if (step.UsesConvolutionBuffer() && !IsConv3D(step.kind)) {
    cfg.picturesFirst.weights = step.filterBytes;
    cfg.channelsFirst.weights = step.filterBytes * (cfg.counts.c > 1 ? pictures : 1);
  }
}

// The orders in which tiles of these steps can be walked, the best first.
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
  const bool needsAll = llvm::any_of(steps, [](const TileCtx& s) {
    return IsDepthwise(s.kind) || s.kind == Kind::TransposedConv;
  });
  TilingFlags flags;
  flags.c = !needsAll && !(weightMode == ConvWeightMode::WgtOC4 && MatchCBCtxPattern(steps.back()));
  if (steps.size() == 1) return flags;
  flags.w = !HasKind(steps, {Kind::Transpose});
  flags.c &=
      !HasKind(steps, {Kind::FullyConnected, Kind::GlobalPool, Kind::Pool}) &&
      llvm::none_of(steps.drop_front(), [](const TileCtx& s) { return IsConvolution(s.kind); });
  return flags;
}

llvm::SmallVector<RBHistoryType, 4> GetHistories(const TileContext& context) {
  const Steps steps = context.steps;
  llvm::SmallVector<RBHistoryType, 4> histories(steps.size());
  if (!context.options.keepsHistory) return histories;
  // How far each tile of what a step makes reaches back into the one before it; below 0 when nobody
  // reads what lies between them.
  int32_t columns = 0, rows = 0;
  // What a step keeps needn't be made again.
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
        // Its tiles share the place between them. How much more they share changes from tile to
        // tile, so that all before it is made anew.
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
  TileSize next;
  if (cutsW) next.w = GetNextSize(first.w, whole.w, 7);
  if (cutsH) next.h = GetNextSize(first.h, whole.h, 3);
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
    if (step.kind == Kind::GlobalPool && read.c * step.elementSize != 16) return false;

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
  const TileSeries &in = cfg.input, &out = cfg.output;
  // What is kept was read for the tile before.
  if ((cfg.counts.h > 1 && std::min(in.first.h, in.next.h) <= cfg.history.h && cfg.history.h) ||
      (cfg.counts.w > 1 && std::min(in.first.w, in.next.w) <= cfg.history.w && cfg.history.w)) {
    return false;
  }
  if (!HasKind(step, {Kind::Conv, Kind::Depthwise, Kind::DilatedConv, Kind::DilatedDepthwise,
                      Kind::GlobalPool, Kind::Pool})) {
    return true;
  }
  const NNPadding& padding = step.padding;
  return IsRealisable({in.first.h, in.next.h, in.secondStart.h, in.step.h, out.secondStart.h,
                       cfg.history.h, cfg.counts.h, padding.top, padding.bottom, step.kernel.height,
                       step.stride.height, step.input.h}) &&
         IsRealisable({in.first.w, in.next.w, in.secondStart.w, in.step.w, out.secondStart.w,
                       cfg.history.w, cfg.counts.w, padding.left, padding.right, step.kernel.width,
                       step.stride.width, step.input.w});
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
