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

// Returns the size of the second tile along one axis. All later tiles have this size, too, but the
// last one can be smaller. Normally, this is the size of the first tile. But if at most `smallRest`
// rows (or columns) would be left for a third or later tile, the second tile gets larger by these
// rows. For example, 93 rows are cut into tiles of 30, 33 and 30 rows, and not of 30, 30, 30 and 3.
uint32_t GetNextSize(uint32_t first, uint32_t whole, uint32_t smallRest) {
  const uint32_t next = std::min(first, whole - first);
  const uint32_t rest = (whole - next) % first;
  return rest <= smallRest ? next + rest : next;
}

// Returns the size of all tiles but the first one, or 0 along an axis that isn't cut. The engines
// compute 8 columns and 4 rows at once, so a smaller rest isn't worth a tile of its own.
TileSize GetNextTile(const TileCtx& step, const TileSize& first) {
  const TileSize& whole = step.output;
  TileSize next;
  if (first.w < whole.w) next.w = GetNextSize(first.w, whole.w, /*smallRest=*/7);
  if (first.h < whole.h) next.h = GetNextSize(first.h, whole.h, /*smallRest=*/3);
  if (first.c < whole.c) next.c = std::min(first.c, whole.c - first.c);

  // The columns that a transpose makes are channels of its input, which are loaded in lines of 16
  // bytes. Each tile must begin with a whole line. So the second tile can't get larger if there is
  // a third one.
  const bool hasThirdTile = first.w + next.w < whole.w;
  if (step.kind == Kind::Transpose && hasThirdTile) next.w = first.w;
  return next;
}

// Returns whether an output of the size `whole` can be cut into tiles of the size `first`. `flags`
// tells along which axes it can be cut at all.
bool IsCutAllowed(const TileSize& first, const TileSize& whole, const TilingFlags& flags) {
  if (first.w > whole.w || first.h > whole.h) return false;
  const bool cutsW = first.w < whole.w, cutsH = first.h < whole.h, cutsC = first.c < whole.c;
  return (!cutsW || flags.w) && (!cutsH || flags.h) && (!cutsC || flags.c);
}

// How many channels the first tile of a layer's input has, and how many each further tile along the
// channel axis has. A convolution or fully connected layer never cuts the channels of its input, so
// it has no further tiles there, and `next` is 0.
struct ChannelTiles {
  uint32_t first, next;
};
ChannelTiles GetInputChannels(const TileCtx& step, const TileSize& first, const TileSize& next) {
  if (step.UsesConvolutionBuffer()) return {step.input.c, 0};
  return {first.c, next.c};
}

// The input tiles of a layer along one axis, with the layer's parameters for this axis.
struct AxisTiles {
  // Returns where tile `i` begins in the input. `i` must be at least 1.
  uint64_t GetStart(uint32_t i) const { return secondStart + uint64_t{i - 1} * distance; }
  // Returns where tile `i` ends in the input. The size of tile 0 includes the leading padding,
  // which lies before the input.
  uint64_t GetEnd(uint32_t i) const {
    return i == 0 ? firstExtent - leadingPadding : GetStart(i) + nextExtent;
  }

  uint32_t firstExtent, nextExtent;  // the sizes of the first tile and of each further one
  uint32_t secondStart;              // where the second tile begins
  uint32_t distance;                 // from the start of each further tile to that of the next one
  uint32_t secondOutputStart;        // where the second tile of the output begins
  uint32_t count;
  uint32_t history;  // rows or columns that a tile gets from the previous one
  uint32_t leadingPadding, trailingPadding;
  uint32_t window, stride;
  uint32_t inputExtent;
};

// Returns which rows of its input a layer reads for each tile of `cfg`, with the layer's padding,
// window and stride.
AxisTiles GetInputRows(const TileCtx& layer, const TileCfg& cfg) {
  return {.firstExtent = cfg.input.first.h,               // the rows of the first tile
          .nextExtent = cfg.input.next.h,                 // the rows of each other tile
          .secondStart = cfg.input.secondStart.h,         // where the second tile begins
          .distance = cfg.input.step.h,                   // from there to the third tile, and so on
          .secondOutputStart = cfg.output.secondStart.h,  // where the output's second tile begins
          .count = cfg.counts.h,
          .history = cfg.history.h,  // rows kept from the previous tile, which aren't read again
          .leadingPadding = layer.padding.top,
          .trailingPadding = layer.padding.bottom,
          .window = layer.kernel.height,
          .stride = layer.stride.height,
          .inputExtent = layer.input.h};
}

// Returns which columns of its input a layer reads for each tile of `cfg`, with the layer's
// padding, window and stride.
AxisTiles GetInputColumns(const TileCtx& layer, const TileCfg& cfg) {
  return {.firstExtent = cfg.input.first.w,               // the columns of the first tile
          .nextExtent = cfg.input.next.w,                 // the columns of each other tile
          .secondStart = cfg.input.secondStart.w,         // where the second tile begins
          .distance = cfg.input.step.w,                   // from there to the third tile, and so on
          .secondOutputStart = cfg.output.secondStart.w,  // where the output's second tile begins
          .count = cfg.counts.w,
          .history = cfg.history.w,  // columns kept from the previous tile, which aren't read again
          .leadingPadding = layer.padding.left,
          .trailingPadding = layer.padding.right,
          .window = layer.kernel.width,
          .stride = layer.stride.width,
          .inputExtent = layer.input.w};
}

// Returns whether the padding before the input ends within the first tile, so that no other tile
// has a part of it. There must be at least two tiles.
bool IsLeadingPaddingInFirstTile(const AxisTiles& tiles) {
  if (tiles.leadingPadding == 0) return true;
  const bool isFirstAllPadding = tiles.firstExtent <= tiles.leadingPadding;
  // The second tile gets the first `history` rows (or columns) of its window from the first tile,
  // and only loads the rows behind them. The loaded rows must not contain padding.
  const uint32_t secondWindow = tiles.secondOutputStart * tiles.stride;
  const uint32_t firstLoadedRow = secondWindow + tiles.history;
  return !isFirstAllPadding && firstLoadedRow >= tiles.leadingPadding;
}

// Returns whether the padding behind the input begins within the last tile, so that no other tile
// has a part of it. There must be at least two tiles.
bool IsTrailingPaddingInLastTile(const AxisTiles& tiles) {
  const uint32_t last = tiles.count - 1;
  const bool isLastAllPadding = tiles.GetStart(last) >= tiles.inputExtent;
  if (isLastAllPadding) return false;
  return tiles.trailingPadding == 0 || tiles.GetEnd(last - 1) <= tiles.inputExtent;
}

// Returns how many rows (or columns) the last tile loads, with the padding behind the input. There
// must be at least two tiles.
uint64_t GetLastExtent(const AxisTiles& tiles) {
  const bool isSecondTheLast = tiles.count == 2;
  if (isSecondTheLast) return tiles.nextExtent;
  return tiles.trailingPadding + tiles.inputExtent - tiles.GetStart(tiles.count - 1);
}

// Returns whether an engine that moves a window over its input can compute these tiles. It can only
// pad the beginning of the first tile and the end of the last one, and the last one must have room
// for a window.
bool IsRealisable(const AxisTiles& tiles) {
  if (tiles.count == 1) return true;
  return IsLeadingPaddingInFirstTile(tiles) && IsTrailingPaddingInLastTile(tiles) &&
         GetLastExtent(tiles) >= tiles.window;
}

// Returns how many input rows or columns all tiles together load. Rows that several tiles load
// count several times, and padding doesn't count.
uint64_t GetLoadedExtent(const AxisTiles& tiles) {
  const uint64_t sum = tiles.firstExtent + uint64_t{tiles.nextExtent} * (tiles.count - 1);

  // What lies behind the end of the input isn't loaded.
  const uint64_t end = tiles.GetEnd(tiles.count - 1);
  const uint64_t trailing = end > tiles.inputExtent ? end - tiles.inputExtent : 0;
  return sum - std::min<uint64_t>(sum, tiles.leadingPadding + trailing);
}

// Estimates how many bytes of its input a layer reads from memory if it loads each tile once.
uint64_t EstimateInputBytes(const TileCtx& step, const TileCfg& cfg) {
  // A convolution loads all channels with the first tile, and then `input.next.c` is 0.
  const uint32_t channelsPerLine = step.elementSize == 1 ? 16 : 8;  // lines of 16 bytes
  const uint64_t channels = AlignTo(cfg.input.first.c, channelsPerLine) +
                            AlignTo(cfg.input.next.c, channelsPerLine) * (cfg.counts.c - 1);
  const uint64_t pixels =
      GetLoadedExtent(GetInputRows(step, cfg)) * GetLoadedExtent(GetInputColumns(step, cfg));
  return CountSlices(step) * step.batch * step.elementSize * channels * pixels;
}

// Estimates how many bytes of its input a layer reads from memory, for both orders of the tiles:
// image first, and channels first.
void SetInputTraffic(const TileCtx& step, TileCfg& cfg) {
  const uint64_t bytes = EstimateInputBytes(step, cfg);
  cfg.channelsFirstTraffic.activations = bytes;
  // In the order "image first", the whole image is computed for some output channels, then again
  // for the next ones, and so on. If the image is cut into tiles, this estimate assumes that the
  // whole input is loaded again each time.
  const bool isImageCut = uint64_t{cfg.counts.w} * cfg.counts.h > 1;
  cfg.imageFirstTraffic.activations = isImageCut ? bytes * cfg.counts.c : bytes;
}

// Computes how many bytes of its filter a layer reads from memory, for both orders of the tiles:
// image first, and channels first.
void SetFilterTraffic(const TileCtx& step, TileCfg& cfg) {
  cfg.imageFirstTraffic.weights = step.filterBytes;
  // In the order "channels first", all channels of one part of the image are computed, then all
  // channels of the next part, and so on. If the channels are cut into tiles, the whole filter is
  // loaded again for each part of the image.
  const uint64_t tilesPerImage = uint64_t{cfg.counts.w} * cfg.counts.h;
  const bool areChannelsCut = cfg.counts.c > 1;
  cfg.channelsFirstTraffic.weights = step.filterBytes * (areChannelsCut ? tilesPerImage : 1);
}

// Estimates how many bytes a layer reads from memory, for both orders of the tiles: image first,
// and channels first. For 3-D convolutions, the numbers are 0. `isFirst` tells whether it is the
// first one of the layers that are computed together.
void CalculateReloadSize(const TileCtx& step, TileCfg& cfg, bool isFirst) {
  cfg.imageFirstTraffic = cfg.channelsFirstTraffic = {};
  if (IsConv3D(step.kind)) return;
  // Later layers find their input on the chip, but an operation on two tensors may load one.
  if (isFirst || step.kind == Kind::ElementWiseOfTwo) SetInputTraffic(step, cfg);
  if (step.UsesConvolutionBuffer()) SetFilterTraffic(step, cfg);
}

// Returns the orders in which the tiles of these steps can be computed, the best one first. Each
// number stands for a TileWalkMode.
llvm::SmallVector<uint8_t, 4> BuildIndexSequenceForEngines(Steps steps,
                                                           const WalkTransferSizes& sizes) {
  LayerTraits traits;
  traits.isGlobalOnlyPool = HasKind(steps, {Kind::GlobalPool});
  traits.isPool = HasKind(steps, {Kind::Pool, Kind::Resize});
  return BuildIndexSequenceForLayer(traits, sizes);
}

// Returns the best order in which the tiles of these steps can be computed. `imageFirst` has the
// bytes that all steps together read from memory if the whole image is computed before the next
// channels. `channelsFirst` has these bytes for the case that all channels are computed before the
// next part of the image.
TileWalkMode FindBestWalkMode(Steps steps, const TileCfg::Traffic& imageFirst,
                              const TileCfg::Traffic& channelsFirst) {
  // The members `outer...` are for orders whose outermost loop goes over the channels. `imageFirst`
  // is such an order: the inner loops compute the whole image before the outermost loop moves on to
  // the next channels.
  const WalkTransferSizes sizes = {.outerInput = imageFirst.activations,
                                   .outerWeight = imageFirst.weights,
                                   .innerInput = channelsFirst.activations,
                                   .innerWeight = channelsFirst.weights};
  return static_cast<TileWalkMode>(BuildIndexSequenceForEngines(steps, sizes).front());
}

// How many columns and rows two neighbouring tiles share. Numbers are negative if there is a gap.
struct TileOverlap {
  int32_t columns = 0, rows = 0;
};

}  // namespace

// Returns whether a tile can have only some of the output's channels. `steps` are the layers that
// are computed together, tile by tile, and the tiles are parts of the last one's output.
static bool CanCutChannels(Steps steps, ConvWeightMode weightMode) {
  // The weight mode WgtOC4 is only for convolutions with at most 4 output channels. It computes all
  // of these at once, so they can't be cut.
  const bool usesWgtOC4 = weightMode == ConvWeightMode::WgtOC4 && CanUseWgtOC4(steps.back());
  if (usesWgtOC4) return false;

  // This compiler never cuts the channels if one of the layers has one of these kinds.
  if (HasKind(steps, {Kind::Depthwise, Kind::DilatedDepthwise, Kind::TransposedConv})) return false;
  const bool isSingleLayer = steps.size() == 1;
  if (isSingleLayer) return true;

  // If several layers are computed together, this compiler doesn't cut the channels for these
  // kinds either.
  if (HasKind(steps, {Kind::FullyConnected, Kind::GlobalPool, Kind::Pool})) return false;
  // The channels can't be cut if there is a convolution behind the first step. Even for a tile with
  // few channels, a convolution needs all channels of the step before it.
  const bool hasConvolutionBehindFirst = llvm::any_of(
      steps.drop_front(), [](const TileCtx& step) { return IsConvolution(step.kind); });
  return !hasConvolutionBehindFirst;
}

// Returns along which axes the output of the last step can be cut into tiles.
TilingFlags GetTilingFlags(const TileContext& context, ConvWeightMode weightMode) {
  const Steps steps = context.steps;
  const bool isSingleStep = steps.size() == 1;
  return {.w = isSingleStep || !HasKind(steps, {Kind::Transpose}),
          .h = true,
          .c = CanCutChannels(steps, weightMode)};
}

// Returns how many columns two neighbouring tiles share in the input of a layer with a window, if
// they share `overlap` columns in its output. For each output column, the window moves on by
// `stride` columns. For example, with a window of 3 columns, a stride of 1 and an `overlap` of 0,
// the tiles share 2 columns of the input.
static int32_t GetOverlapOfWindows(int32_t window, int32_t stride, int32_t overlap) {
  const int32_t sharedWithNextWindow = window - stride;
  return sharedWithNextWindow + overlap * stride;
}

// Returns by how many columns (or rows) two neighbouring tiles overlap in the input of a layer, if
// they overlap by `outputOverlap` columns in its output. Numbers are negative if there is a gap.
static int32_t GetOverlapOfInput(Kind kind, int32_t kernel, int32_t stride, int32_t dilation,
                                 int32_t outputOverlap) {
  switch (kind) {
    case Kind::Conv:
    case Kind::Depthwise:
    case Kind::Pool:
      return GetOverlapOfWindows(kernel, stride, outputOverlap);
    case Kind::DilatedConv:
    case Kind::DilatedDepthwise: {  // the engine only computes them with a stride of 1
      const int32_t window = (kernel - 1) * dilation + 1;
      return GetOverlapOfWindows(window, /*stride=*/1, outputOverlap);
    }
    case Kind::TransposedConv:
      // The window of a transposed convolution moves on by one column of the input at a time. The
      // output tiles don't overlap, since a transposed convolution is always the last step.
      return GetOverlapOfWindows(kernel, /*stride=*/1, /*overlap=*/0);
    case Kind::Resize:  // interpolates, so neighbouring tiles normally share a column
      return 1;
    default:  // such as an element-wise layer, which reads a column for each one of its output
      return outputOverlap;
  }
}

// Returns how many columns and rows of its input a layer keeps for the next tile. `overlap` tells
// how many of them neighbouring tiles share. The layer keeps none if there is a gap between the
// tiles.
static RBHistoryType GetHistory(Kind kind, const TileOverlap& overlap) {
  // This compiler only lets these two kinds of layers keep the rows and columns that two
  // neighbouring tiles share. For other kinds, the previous layer computes the shared part again
  // for each tile.
  if (kind != Kind::Conv && kind != Kind::Depthwise) return {};
  const auto fitToField = [](int32_t shared) {
    return static_cast<uint16_t>(std::clamp<int32_t>(shared, 0, UINT16_MAX));
  };
  return {.w = fitToField(overlap.columns), .h = fitToField(overlap.rows)};
}

// Returns how many columns and rows of a step's input two neighbouring tiles both need. `output`
// tells how many columns and rows of the step's output both tiles contain.
static TileOverlap GetOverlapOfInput(const TileCtx& step, const TileOverlap& output) {
  const NNSize &kernel = step.kernel, &stride = step.stride, &dilation = step.dilation;
  return {.columns = GetOverlapOfInput(step.kind, kernel.width, stride.width, dilation.width,
                                       output.columns),
          .rows = GetOverlapOfInput(step.kind, kernel.height, stride.height, dilation.height,
                                    output.rows)};
}

// Returns whether all neighbouring tiles overlap equally in the input of a step. In the step's
// output, all of them overlap by `output`. For a resize, the overlap in the input differs from tile
// to tile, unless `output` has 0 columns and 0 rows.
static bool HasFixedOverlapOfInput(const TileCtx& step, const TileOverlap& output) {
  const bool isEmpty = output.columns == 0 && output.rows == 0;
  return step.kind != Kind::Resize || isEmpty;
}

// Returns for each layer how many columns and rows of its input are kept for the next tile, which
// needs them again. For a convolution with a window of 3 x 3 pixels and a stride of 1, it is
// normally 2 of each.
llvm::SmallVector<RBHistoryType, 4> GetHistories(const TileContext& context) {
  const Steps layers = context.steps;
  llvm::SmallVector<RBHistoryType, 4> kept(layers.size());  // nothing yet
  if (!context.options.keepsHistory) return kept;

  // Go from the last layer to the second one. The first layer keeps no columns or rows of its
  // input for the next tile, since it reads its input from memory.
  TileOverlap outputOverlap;  // tiles of the last layer's output don't overlap
  for (size_t i = layers.size() - 1; i > 0; --i) {
    // If the overlap differs from tile to tile, this layer and all layers before it keep no columns
    // or rows for the next tile.
    if (!HasFixedOverlapOfInput(layers[i], outputOverlap)) break;
    const TileOverlap inputOverlap = GetOverlapOfInput(layers[i], outputOverlap);
    kept[i] = GetHistory(layers[i].kind, inputOverlap);

    // Layer i - 1 computes this input. It needn't compute the kept columns and rows again for the
    // next tile. So subtract them from the overlap of its output tiles.
    outputOverlap = {.columns = inputOverlap.columns - kept[i].w,
                     .rows = inputOverlap.rows - kept[i].h};
  }
  return kept;
}

// Cuts a layer into tiles. The first tile of its output has the size `first`. `history` tells how
// much of its input each tile gets from the previous one. Returns std::nullopt if the layer can't
// be computed in such tiles.
std::optional<TileCfg> MakeTileCfg(const TileCtx& step, const TileSize& first,
                                   const TilingFlags& flags, const RBHistoryType& history) {
  if (!IsCutAllowed(first, step.output, flags)) return std::nullopt;
  const TileSize next = GetNextTile(step, first);
  const ChannelTiles channels = GetInputChannels(step, first, next);
  auto cfg = DeriveTileCfg(step, first, next, channels.first, channels.next, history);
  if (!cfg || !IsTileCfgRealisable(step, *cfg)) return std::nullopt;
  cfg->history = history;
  return cfg;
}

// Returns whether a step can compute tiles with this number of channels. `channels` is the number
// that the next step reads for its first tile.
static bool CanComputeChannels(const TileCtx& step, uint32_t channels) {
  // A depthwise convolution must compute all of its channels for each tile.
  if (IsDepthwise(step.kind)) return channels == step.output.c;
  // A global pool computes 16 bytes of channels at once.
  if (step.kind == Kind::GlobalPool) return channels * step.elementSize == 16;
  return true;
}

// Returns whether a step can compute the tiles `cfg`. `consumer` has the tiles of the next step,
// which reads them.
static bool CanComputeTiles(const TileCtx& step, const TileCfg& cfg, const TileCfg& consumer) {
  const bool hasSameCounts = cfg.counts.h == consumer.counts.h && cfg.counts.w == consumer.counts.w;
  if (!hasSameCounts) return false;
  const bool yieldsOutput = IsValidDerivation(step, cfg.input, cfg.output);
  if (!yieldsOutput || !cfg.IsComplete()) return false;
  // The tiles must also suit the step's window and padding, and each tile must read more rows and
  // columns than it gets from the previous one.
  return IsTileCfgRealisable(step, cfg);
}

// Returns which tiles of its output a layer must compute, so that the next layer can read its own
// tiles, `tilesOfNext`. Returns std::nullopt if the first tile is higher or wider than the layer's
// output, or has a number of channels that the layer can't compute at once.
static std::optional<TileSeries> GetOutputTiles(const TileCtx& layer, const TileCfg& tilesOfNext) {
  if (!CanComputeChannels(layer, tilesOfNext.input.first.c)) return std::nullopt;
  const TileSeries output = InitDerivationFromTileCfg(layer, tilesOfNext);
  const bool isLargerThanWhole = output.first.h > layer.output.h || output.first.w > layer.output.w;
  if (isLargerThanWhole) return std::nullopt;
  return output;
}

// Returns the input tiles that a layer needs for the tiles `output`. `history` tells how much of
// its input each tile gets from the previous one.
static TileSeries GetInputTiles(const TileCtx& layer, const TileSeries& output,
                                const RBHistoryType& history) {
  const ChannelTiles channels = GetInputChannels(layer, output.first, output.next);
  return RunTileCfgDerivation(layer, output, channels.first, channels.next, history);
}

// Finds the tiles in which `layer` must be computed, so that the next layer can be computed in the
// tiles `tilesOfNext`. Writes the found tiles to `tiles`. Returns false if `layer` can't be
// computed in such tiles. `history` tells how many rows and columns of its input each tile of
// `layer` gets from the previous tile.
static bool SetTilesForNextLayer(const TileCtx& layer, const TileCfg& tilesOfNext,
                                 const RBHistoryType& history, TileCfg& tiles) {
  // The tiles of the next layer tell which output tiles `layer` must compute. These output tiles
  // tell which input tiles `layer` must read.
  const std::optional<TileSeries> output = GetOutputTiles(layer, tilesOfNext);
  if (!output) return false;
  const TileSeries input = GetInputTiles(layer, *output, history);

  tiles = MakeTileCfg(input, *output, /*whole=*/layer.output, tilesOfNext.mode);
  tiles.history = history;
  return CanComputeTiles(layer, tiles, tilesOfNext);
}

// Sets the tiles of all steps before the last one, in `context.cfgs`. The tiles of the last step,
// which must already be set, tell what the earlier steps must compute. Returns false if one of the
// steps can't be computed in its tiles.
bool DeriveTileCfgs(TileContext& context, llvm::ArrayRef<RBHistoryType> histories) {
  for (size_t i = context.steps.size() - 1; i > 0; --i) {
    const TileCfg& tilesOfNext = context.cfgs[i];
    if (!SetTilesForNextLayer(context.steps[i - 1], tilesOfNext, histories[i - 1],
                              context.cfgs[i - 1])) {
      return false;
    }
  }
  return true;
}

// Returns whether each tile reads more rows (or columns) than it gets from the previous tile.
static bool ReadsMoreThanHistory(const AxisTiles& tiles) {
  return tiles.count <= 1 || tiles.history == 0 ||
         tiles.history < std::min(tiles.firstExtent, tiles.nextExtent);
}

// Returns whether these tiles suit the window and the padding of a layer, and whether each tile
// reads more rows and columns than it gets from the previous one.
bool IsTileCfgRealisable(const TileCtx& step, const TileCfg& cfg) {
  const AxisTiles rows = GetInputRows(step, cfg);
  const AxisTiles columns = GetInputColumns(step, cfg);
  if (!ReadsMoreThanHistory(rows) || !ReadsMoreThanHistory(columns)) return false;

  // For some layers, the tiles must also suit the window and the padding.
  const bool hasRulesForWindow =
      IsConvolution(step.kind) || HasKind(step, {Kind::GlobalPool, Kind::Pool});
  return !hasRulesForWindow || (IsRealisable(rows) && IsRealisable(columns));
}

void ComputeTraffic(TileContext& context) {
  for (size_t i = 0; i < context.steps.size(); ++i) {
    CalculateReloadSize(context.steps[i], context.cfgs[i], /*isFirst=*/i == 0);
  }
}

// Chooses the order in which the tiles are computed, so that all steps together read little from
// memory. ComputeTraffic must have computed how much each step reads.
void ChooseWalkMode(TileContext& context) {
  TileCfg::Traffic imageFirst, channelsFirst;  // of all steps together
  for (const TileCfg& cfg : context.cfgs) {
    imageFirst.activations += cfg.imageFirstTraffic.activations;
    imageFirst.weights += cfg.imageFirstTraffic.weights;
    channelsFirst.activations += cfg.channelsFirstTraffic.activations;
    channelsFirst.weights += cfg.channelsFirstTraffic.weights;
  }

  const TileWalkMode mode = FindBestWalkMode(context.steps, imageFirst, channelsFirst);
  for (TileCfg& cfg : context.cfgs) cfg.mode = mode;
}

}  // namespace quiren::zuna::V3_0
