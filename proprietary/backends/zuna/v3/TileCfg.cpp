#include "proprietary/backends/zuna/v3/TileCfg.h"

#include <algorithm>
#include <cmath>

#include "common/Arithmetic.h"

namespace quiren::zuna::V3_0 {
namespace {

using Kind = TileComputationKind;

// The tiles of a tensor along a single axis. A TileSeries describes them along all axes.
struct AxisTiles {
  uint32_t firstExtent = 0;  // of the first tile
  uint32_t nextExtent = 0;   // of each further tile, or 0 if there is only one
  uint32_t secondStart = 0;  // where the second tile begins
  uint32_t step = 0;         // from the beginning of each further tile to that of the next one
};
AxisTiles GetAxis(const TileSeries& tiles, uint32_t TileSize::* axis) {
  return {tiles.first.*axis, tiles.next.*axis, tiles.secondStart.*axis, tiles.step.*axis};
}
void SetAxis(TileSeries& tiles, uint32_t TileSize::* axis, const AxisTiles& values) {
  tiles.first.*axis = values.firstExtent;
  tiles.next.*axis = values.nextExtent;
  tiles.secondStart.*axis = values.secondStart;
  tiles.step.*axis = values.step;
}

// The parameters of a layer along one axis, which is either the height or the width.
struct AxisParameters {
  uint32_t kernel, stride, dilation;
  uint32_t leadingPadding, trailingPadding;
  double inputPerOutput;  // of a resize: input rows or columns for each one of the output
  uint32_t inputExtent;
};
AxisParameters GetParameters(const TileCtx& layer, uint32_t TileSize::* axis) {
  if (axis == &TileSize::h) {
    return {layer.kernel.height,  layer.stride.height, layer.dilation.height, layer.padding.top,
            layer.padding.bottom, layer.scaleY,        layer.input.h};
  }
  return {layer.kernel.width,  layer.stride.width, layer.dilation.width, layer.padding.left,
          layer.padding.right, layer.scaleX,       layer.input.w};
}

bool IsDilated(Kind kind) {
  return kind == Kind::DilatedConv || kind == Kind::DilatedDepthwise || kind == Kind::DilatedConv3D;
}

// Returns the input tiles, along one axis, of a layer that computes each row (or column) of its
// output from a single row of its input, such as an element-wise layer. The input tiles are as
// large as the output tiles.
AxisTiles GetInputOfElementWise(const AxisTiles& output, const AxisParameters& layer) {
  AxisTiles input = output;
  // With 1 row of padding before the input, for example, output row 8 is computed from input row 7.
  input.secondStart -= layer.leadingPadding;
  return input;
}

// Returns how many rows (or columns) of its padded input a convolution or a pool needs for
// `windows` neighbouring rows of its output. Each of these rows has a window of its own.
uint32_t CountRowsOfWindows(uint32_t windows, const AxisParameters& layer, bool isDilated) {
  if (windows == 0) return 0;
  if (!isDilated) return layer.kernel + (windows - 1) * layer.stride;
  // The rows of a dilated window lie `dilation` rows apart. The windows lie one row apart, since
  // the engine can't compute a dilated convolution with a larger stride.
  const uint32_t rowsOfOneWindow = 1 + (layer.kernel - 1) * layer.dilation;
  return rowsOfOneWindow + (windows - 1);
}

// Returns the first input row (or column) that a convolution or a pool reads for the second tile.
// The tile also needs the `keptRows` rows before this one, but these were kept from the first tile.
uint32_t GetSecondInputOfWindows(const AxisTiles& output, const AxisParameters& layer,
                                 uint32_t keptRows) {
  // From one output row to the next, the window moves by a stride. `startWithPadding` counts from
  // the start of the padding before the input.
  const int64_t startWithPadding = int64_t{layer.stride} * output.secondStart + keptRows;
  const int64_t start = startWithPadding - layer.leadingPadding;
  return static_cast<uint32_t>(std::max<int64_t>(start, 0));  // 0 if the tile begins with padding
}

// Returns how many rows (or columns) of its input a convolution or a pool reads for `outputRows`
// rows of its output, without the `keptRows` rows that it has kept from the tile before.
uint32_t CountRowsBehindKept(uint32_t outputRows, const AxisParameters& layer, bool isDilated,
                             uint32_t keptRows) {
  if (outputRows == 0) return 0;  // there is no such tile
  const uint32_t neededRows = CountRowsOfWindows(outputRows, layer, isDilated);
  return isDilated ? neededRows : neededRows - keptRows;  // dilated convolutions keep no rows
}

// Returns which rows (or columns) of its input a convolution or a pool reads for each tile of its
// output. A 3x3 convolution with a stride of 1, for example, needs 10 rows of its input for 8 rows
// of its output. If it has kept 2 of them from the tile before (`keptRows`), it only reads the
// other 8.
AxisTiles GetInputOfWindows(const AxisTiles& output, const AxisParameters& layer, bool isDilated,
                            uint32_t keptRows) {
  AxisTiles input;
  // For the first tile, read all rows that are needed, with the padding before them.
  input.firstExtent = CountRowsOfWindows(output.firstExtent, layer, isDilated);
  // A further tile doesn't read the first `keptRows` rows that it needs, since these were kept from
  // the tile before.
  input.nextExtent = CountRowsBehindKept(output.nextExtent, layer, isDilated, keptRows);
  input.secondStart = GetSecondInputOfWindows(output, layer, keptRows);
  input.step = output.step * layer.stride;  // from each further tile to the next one
  return input;
}

// Returns the input tiles, along one axis, of a transposed convolution. It computes `stride` rows
// or columns at each position of its window.
AxisTiles GetInputOfTransposedConvolution(const AxisTiles& output, const AxisParameters& layer) {
  const auto getInputExtent = [&](uint32_t outputExtent) {
    return outputExtent == 0 ? 0 : layer.kernel + outputExtent / layer.stride - 1;
  };
  const uint32_t secondStart = output.secondStart / layer.stride;
  return {.firstExtent = getInputExtent(output.firstExtent),
          .nextExtent = getInputExtent(output.nextExtent),
          .secondStart = secondStart - std::min(secondStart, layer.leadingPadding),
          .step = output.step / layer.stride};
}

// Returns a number of input rows (or columns) that is enough for any `outputExtent` neighbouring
// output rows of a resize. `scale` is the number of input rows for each output row.
uint32_t GetMaxInputOfResize(uint32_t outputExtent, double scale) {
  if (outputExtent == 0) return 0;
  // Each output row is computed from two input rows: the one at its position, rounded down, and the
  // next one. With a scale of 1.5, for example, two output rows can lie at 1.5 and 3 in the input.
  // They need the input rows 1 to 4: `wholeRows`, which is 1 here, and 3 further rows. No position
  // needs more than 3 further rows.
  constexpr uint32_t kFurtherRows = 3;
  const double wholeRows = std::floor(scale * (outputExtent - 1));
  return SaturatingCast<uint32_t>(wholeRows + kFurtherRows);
}

// Returns the input tiles, along one axis, of a resize that reads its input from memory. How many
// rows (or columns) a tile needs depends on its position. Each tile gets a number of rows that is
// enough for a tile of its size at any position.
AxisTiles GetLoadedInputOfResize(const AxisTiles& output, double scale) {
  const uint32_t firstExtent = GetMaxInputOfResize(output.firstExtent, scale);
  const uint32_t nextExtent = GetMaxInputOfResize(output.nextExtent, scale);

  // The loader finds out itself where each tile begins. The positions here are only estimates: they
  // assume that neighbouring tiles share one row. Tiles of 5 rows begin at rows 0, 4, 8 and so on.
  const uint32_t secondStart = firstExtent == 0 ? 0 : firstExtent - 1;
  const uint32_t step = nextExtent == 0 ? 0 : nextExtent - 1;
  return {.firstExtent = firstExtent,
          .nextExtent = nextExtent,
          .secondStart = secondStart,
          .step = step};
}

// Returns how many input rows (or columns) a resize needs for `outputExtent` rows of its output
// that begin at `outputStart`.
uint32_t CountRowsOfResize(uint32_t outputExtent, uint32_t outputStart,
                           const AxisParameters& layer) {
  if (outputExtent == 0) return 0;
  // An output row is computed from two input rows: the one at its position, rounded down, and the
  // next one.
  const double lastOutputRow = outputExtent - 1.0 + outputStart;
  const double firstNeeded = std::floor(layer.inputPerOutput * outputStart);
  const double lastNeeded = std::floor(layer.inputPerOutput * lastOutputRow) + 1;
  const double lastOfInput = layer.inputExtent - 1.0;
  const auto neededRows =
      SaturatingCast<uint32_t>(std::min(lastOfInput, lastNeeded) - firstNeeded + 1);

  // At the end of the input, a single row can be enough. But a resize reads at least two, if the
  // input has them.
  constexpr uint32_t kMinRows = 2;
  return std::min(std::max(neededRows, kMinRows), layer.inputExtent);
}

// Returns the input tiles, along one axis, of a resize that reads its input on the chip, where an
// earlier layer has left it. Each tile gets just the rows (or columns) that it needs.
AxisTiles GetInputOfResizeOnChip(const AxisTiles& output, const AxisParameters& layer) {
  return {.firstExtent = CountRowsOfResize(output.firstExtent, /*outputStart=*/0, layer),
          .nextExtent = CountRowsOfResize(output.nextExtent, output.secondStart, layer),
          .secondStart = SaturatingCast<uint32_t>(layer.inputPerOutput * output.secondStart),
          .step = SaturatingCast<uint32_t>(layer.inputPerOutput * output.step)};
}

// Returns the input tiles of a resize along one axis. If an earlier layer has left the input on the
// chip, each tile reads exactly the rows (or columns) that it needs. If the input comes from
// memory, each tile loads a number of rows that is enough for a tile of its size at any position.
AxisTiles GetInputOfResize(const AxisTiles& output, const AxisParameters& layer,
                           bool readsExactly) {
  return readsExactly ? GetInputOfResizeOnChip(output, layer)
                      : GetLoadedInputOfResize(output, layer.inputPerOutput);
}

// Returns which part of its input a layer reads for each tile of its output, along one axis: rows
// if `axis` is &TileSize::h, columns if it is &TileSize::w. Only convolutions and pools use
// `keptRows`: it says how many rows (or columns) a tile needn't read, since the tile before has
// read them.
AxisTiles GetInputAlongAxis(const TileCtx& context, const TileSeries& output,
                            uint32_t TileSize::* axis, uint32_t keptRows) {
  const AxisTiles outputTiles = GetAxis(output, axis);
  const AxisParameters layer = GetParameters(context, axis);
  switch (context.kind) {
    case Kind::ElementWise:
    case Kind::ElementWiseOfTwo:
    case Kind::FullyConnected:  // reads one pixel and computes one, like an element-wise layer
      return GetInputOfElementWise(outputTiles, layer);
    case Kind::TransposedConv:
      return GetInputOfTransposedConvolution(outputTiles, layer);
    case Kind::Resize:  // without `readsExactly`, a tile can read more than it needs
      return GetInputOfResize(outputTiles, layer, context.readsExactly);
    case Kind::Transpose:  // has a function of its own, GetInputOfTranspose
    case Kind::Unset:      // not a layer
      return {};
    default:  // convolutions and pools
      return GetInputOfWindows(outputTiles, layer, IsDilated(context.kind), keptRows);
  }
}

// Returns whether a dilated convolution can be cut into these input tiles along one axis. No tile
// may be smaller than the dilation times the kernel, and what the first tile has beyond this size
// must be a multiple of the dilation.
bool IsValidDilation(const AxisTiles& input, const AxisParameters& layer) {
  const uint32_t leastExtent = layer.dilation * layer.kernel;
  if (input.firstExtent < leastExtent || input.nextExtent < leastExtent) return false;
  return (input.firstExtent - leastExtent) % layer.dilation == 0;
}

// Returns whether a dilated convolution can be cut into these input tiles. Always returns true if
// the height isn't cut. If the height is cut, checks the rows of the tiles with the function above.
// If the width is cut as well, also checks the columns of the tiles.
bool IsValidDilation(const TileCtx& context, const TileSeries& input) {
  const AxisTiles rows = GetAxis(input, &TileSize::h), columns = GetAxis(input, &TileSize::w);
  const bool isHeightCut = rows.nextExtent != 0, isWidthCut = columns.nextExtent != 0;
  if (!isHeightCut) return true;
  if (!IsValidDilation(rows, GetParameters(context, &TileSize::h))) return false;
  return !isWidthCut || IsValidDilation(columns, GetParameters(context, &TileSize::w));
}

// Returns whether the transposer can read these input tiles. A single tile along the channel axis
// can have any number of channels. If there are several tiles, the channels of the first one must
// fill whole units of 16 bytes. The same holds for the further tiles, unless `output.first` and
// `output.next` together have exactly the channels of the whole output.
bool IsValidTranspose(const TileCtx& context, const TileSeries& input, const TileSeries& output) {
  constexpr uint32_t kUnitBytes = 16;
  const auto fillsUnits = [&](uint32_t channels) {
    return context.elementSize * channels % kUnitBytes == 0;
  };
  const bool isSingleTile = input.next.c == 0;
  if (isSingleTile) return true;
  const bool areTwoTilesEnough = context.output.c == output.first.c + output.next.c;
  return fillsUnits(input.first.c) && (areTwoTilesEnough || fillsUnits(input.next.c));
}

// Returns how many output rows (or columns) a transposed convolution computes from `inputExtent`
// input rows. Its window covers `kernel` input rows, and moves by one row at a time. At each
// position, it yields `stride` output rows.
uint32_t CountTransposedRows(uint32_t inputExtent, const AxisParameters& layer) {
  if (inputExtent < layer.kernel) return 0;
  const uint32_t windows = inputExtent - layer.kernel + 1;
  return layer.stride * windows;
}

// Returns the first row (or column) that a transposed convolution computes from a tile that begins
// at row `inputStart` of its input. There are `stride` rows of the output for each input row before
// the tile, and for each row of the padding before the input.
uint32_t GetTransposedStart(uint32_t inputStart, const AxisParameters& layer) {
  const uint32_t inputRowsBefore = layer.leadingPadding + inputStart;
  return layer.stride * inputRowsBefore;
}

// Returns whether a transposed convolution computes exactly the tiles `output` from the tiles
// `input`, along one axis.
bool IsValidTransposedConvolution(const AxisTiles& input, const AxisTiles& output,
                                  const AxisParameters& layer) {
  if (output.firstExtent != CountTransposedRows(input.firstExtent, layer)) return false;
  const bool isSingleTile = output.nextExtent == 0;
  return isSingleTile || (output.secondStart == GetTransposedStart(input.secondStart, layer) &&
                          output.step == layer.stride * input.step &&
                          output.nextExtent == CountTransposedRows(input.nextExtent, layer));
}

// Returns whether a transposed convolution computes exactly the tiles `output` from the tiles
// `input`. The channels of its output can't be cut into tiles.
bool IsValidTransposedConvolution(const TileCtx& context, const TileSeries& input,
                                  const TileSeries& output) {
  for (const auto axis : {&TileSize::h, &TileSize::w}) {
    const AxisParameters layer = GetParameters(context, axis);
    if (!IsValidTransposedConvolution(GetAxis(input, axis), GetAxis(output, axis), layer)) {
      return false;
    }
  }
  return output.next.c == 0;
}

// Returns how many output rows (or columns) a resize can compute from the first `inputRows` rows of
// its input. Output row i lies at i * `scale` in the input, and is computed from the input rows on
// both sides. So the resize can compute all output rows that lie before the last of the `inputRows`
// rows. With 4 input rows and a scale of 0.5, for example, these are the 6 output rows at 0 to 2.5.
double CountResizedRows(uint32_t inputRows, double scale) {
  const double lastInputRow = inputRows - 1.0;
  return std::ceil(lastInputRow / scale);
}

// Returns whether a resize computes exactly the `outputRows` rows (or columns) of its first output
// tile from the first `inputRows` rows of its input. Always returns true if the input has no
// further rows.
bool YieldsFirstTileOfResize(uint32_t inputRows, uint32_t outputRows, const AxisParameters& layer) {
  // From the whole input, a resize can compute its whole output. CountResizedRows would return too
  // small a number: if 4 rows become 8, for example, it returns 6, since it only counts the output
  // rows that lie before the last input row.
  const bool hasWholeInput = inputRows == layer.inputExtent;
  return hasWholeInput || CountResizedRows(inputRows, layer.inputPerOutput) == outputRows;
}

// Returns whether a resize can compute the tiles `output` from the tiles `input`.
bool IsValidResize(const TileCtx& context, const TileSeries& input, const TileSeries& output) {
  for (const auto axis : {&TileSize::h, &TileSize::w}) {
    const AxisParameters layer = GetParameters(context, axis);
    if (!YieldsFirstTileOfResize(input.first.*axis, output.first.*axis, layer)) return false;
    const bool isSingleTile = output.next.*axis == 0;
    if (isSingleTile) continue;

    // From the whole input, the engine computes the whole output, so there can't be a second tile.
    const bool hasWholeInput = input.first.*axis == layer.inputExtent;
    if (hasWholeInput) return false;

    // Each tile must begin with an output row (or column) that lies exactly at an input row. This
    // holds if it does for the second tile, and for the distance between further ones.
    const double exactSecondStart = layer.inputPerOutput * (output.secondStart.*axis);
    const double exactInputStep = layer.inputPerOutput * (output.step.*axis);
    if (exactSecondStart != input.secondStart.*axis) return false;
    if (exactInputStep != input.step.*axis) return false;
  }
  return true;
}

// Returns how many tiles it takes along one axis to compute `whole` rows, columns or channels. The
// second tile begins at `tiles.secondStart`, and each further one `tiles.step` later.
uint32_t CountTiles(const AxisTiles& tiles, uint32_t whole) {
  const uint32_t secondExtent = tiles.nextExtent;  // 0 if there is only one tile
  if (secondExtent == 0) return 1;
  const uint32_t behindFirst = whole - tiles.secondStart;  // for the second tile and on
  if (behindFirst <= secondExtent) return 2;

  // With a `step` of 0, there is no third tile, so the tiles don't cover the whole axis. Return 3
  // to tell the caller that two aren't enough.
  if (tiles.step == 0) return 3;
  // From the third tile on, each ends `step` rows, columns or channels behind the previous one.
  const uint32_t behindSecond = behindFirst - secondExtent;
  return static_cast<uint32_t>(2 + DivideCeil(behindSecond, tiles.step));
}

// Returns whether all tiles of a dilated convolution begin at multiples of the dilation. With a
// dilation of 2, for example, the engine computes the even rows and the odd rows of a tile as two
// parts, and the store engine writes them between each other. So each tile must begin with an even
// row.
bool BeginAtMultiplesOfDilation(const TileCtx& context, const TileSeries& output) {
  for (const auto axis : {&TileSize::h, &TileSize::w}) {
    const AxisTiles tiles = GetAxis(output, axis);
    const uint32_t count = CountTiles(tiles, context.output.*axis);
    const uint32_t dilation = GetParameters(context, axis).dilation;
    if (count > 1 && tiles.secondStart % dilation != 0) return false;
    if (count > 2 && tiles.step % dilation != 0) return false;
  }
  return true;
}

// Removes the padding before a tensor, `leading`, from the first one of its `count` tiles along an
// axis. If there are only one or two tiles, also removes the padding behind the tensor, `trailing`,
// from the last one. With more tiles, the last one keeps this padding, since all tiles but the
// first have the same size, `nextExtent`.
AxisTiles RemovePadding(AxisTiles tiles, uint32_t count, uint32_t leading, uint32_t trailing) {
  tiles.firstExtent -= leading;
  if (count == 1) {
    tiles.firstExtent -= trailing;
    tiles.secondStart = 0;  // there is no second tile
  } else if (count == 2) {
    tiles.nextExtent -= trailing;
    tiles.step = 0;  // there is no third tile
  }
  return tiles;
}

}  // namespace

bool TileCfg::IsComplete() const {
  const auto isNonZero = [](const TileSize& size) { return size.w && size.h && size.c; };
  return isNonZero(input.first) && isNonZero(output.first) && mode != TileWalkMode::Unset &&
         isNonZero(counts) && std::max({counts.w, counts.h, counts.c}) <= UINT16_MAX;
}

// Returns the input tiles of a transpose, which exchanges columns and channels.
static TileSeries GetInputOfTranspose(const TileCtx& context, const TileSeries& output) {
  const AxisTiles rows = GetAxis(output, &TileSize::h), columns = GetAxis(output, &TileSize::w),
                  channels = GetAxis(output, &TileSize::c);
  const AxisParameters height = GetParameters(context, &TileSize::h),
                       width = GetParameters(context, &TileSize::w);
  TileSeries input;
  SetAxis(input, &TileSize::h, GetInputOfElementWise(rows, height));
  SetAxis(input, &TileSize::w, GetInputOfElementWise(channels, width));
  SetAxis(input, &TileSize::c, columns);
  return input;
}

// Returns the input tiles of a layer along the channel axis, which lie one behind the other. The
// first one has `first` channels, and each further one `next`.
static AxisTiles GetInputChannels(const TileCtx& layer, const TileSeries& output, uint32_t first,
                                  uint32_t next) {
  // A convolution reads all channels of its input for each tile of its output. So its input isn't
  // cut along this axis, and there is no step from one tile to the next.
  const uint32_t step = IsConvolution(layer.kind) ? 0 : output.step.c;
  return {.firstExtent = first, .nextExtent = next, .secondStart = first, .step = step};
}

// Returns the input tiles of a layer: the part of its input that it reads for each tile of
// `output`.
TileSeries RunTileCfgDerivation(const TileCtx& context, const TileSeries& output,
                                uint32_t firstInputChannels, uint32_t nextInputChannels,
                                const RBHistoryType& history) {
  // A transpose exchanges columns and channels, so its input tiles are computed in another way.
  if (context.kind == Kind::Transpose) return GetInputOfTranspose(context, output);

  // A convolution or a pool can keep rows and columns of a tile for the next one, which then
  // needn't read them again.
  const uint32_t keptRows = history.h, keptColumns = history.w;
  const AxisTiles rows = GetInputAlongAxis(context, output, &TileSize::h, keptRows);
  const AxisTiles columns = GetInputAlongAxis(context, output, &TileSize::w, keptColumns);
  // The caller chooses how many channels the first tile along the channel axis has, and how many
  // each further one has.
  const AxisTiles channels =
      GetInputChannels(context, output, firstInputChannels, nextInputChannels);

  TileSeries input;
  SetAxis(input, &TileSize::h, rows);
  SetAxis(input, &TileSize::w, columns);
  SetAxis(input, &TileSize::c, channels);
  return input;
}

bool IsValidDerivation(const TileCtx& context, const TileSeries& input, const TileSeries& output) {
  if (IsDilated(context.kind)) {
    return IsValidDilation(context, input) && BeginAtMultiplesOfDilation(context, output);
  }
  if (context.kind == Kind::Transpose) return IsValidTranspose(context, input, output);
  if (context.kind == Kind::TransposedConv) {
    return IsValidTransposedConvolution(context, input, output);
  }
  return context.kind != Kind::Resize || !context.readsExactly ||
         IsValidResize(context, input, output);
}

// Combines the tiles of a layer's input with those of its output, and counts how many tiles it
// takes along each axis to compute the whole output. `whole` is the size of the output, and `mode`
// the order of the tiles.
TileCfg MakeTileCfg(const TileSeries& input, const TileSeries& output, const TileSize& whole,
                    TileWalkMode mode) {
  TileCfg cfg = {.input = input, .output = output, .mode = mode};
  for (const auto axis : {&TileSize::h, &TileSize::w, &TileSize::c}) {
    cfg.counts.*axis = CountTiles(GetAxis(output, axis), whole.*axis);
  }
  return cfg;
}

// Returns whether the tiles at the edges of the image are larger than the padding there. For
// example, returns false if the first tile reads 2 rows, and there are 2 rows of padding at the
// top. If there are more than two tiles along an axis, the last one isn't checked.
bool CoversPadding(const TileCfg& cfg, const TileCtx& context) {
  for (const auto axis : {&TileSize::h, &TileSize::w}) {
    const AxisTiles tiles = GetAxis(cfg.input, axis);
    const AxisParameters layer = GetParameters(context, axis);
    if (tiles.firstExtent <= layer.leadingPadding) return false;
    const uint32_t count = cfg.counts.*axis;
    if (count == 1 && tiles.firstExtent <= layer.trailingPadding) return false;
    if (count == 2 && tiles.nextExtent <= layer.trailingPadding) return false;
  }
  return true;
}

// Returns false if a layer can't be computed in these tiles. IsTileCfgRealisable has further rules.
static bool IsValidTileCfg(const TileCfg& cfg, const TileCtx& layer) {
  const TileSize& first = cfg.output.first;
  const bool isLargerThanOutput = first.h > layer.output.h || first.w > layer.output.w;
  if (isLargerThanOutput) return false;
  // The first tile must not be empty, and commands can't count more than 65,535 tiles on an axis.
  if (!cfg.IsComplete()) return false;
  // A tile at the edge must not consist of padding alone.
  if (!CoversPadding(cfg, layer)) return false;
  // Some kinds of layers have further rules for their tiles.
  return IsValidDerivation(layer, cfg.input, cfg.output);
}

// Rounds the channels of a convolution's output tiles up to a multiple of 16, but for the first
// tile. The last tile can then reach beyond the end of the output.
static void RoundUpChannels(TileSeries& output) {
  constexpr uint32_t kChannelGroup = 16;
  output.next.c = AlignTo(output.next.c, kChannelGroup);
}

// Cuts a layer into tiles. The first tile of its output has the size `first`, and each further one
// the size `next`. Returns std::nullopt if the layer can't be computed in such tiles.
std::optional<TileCfg> DeriveTileCfg(const TileCtx& context, const TileSize& first,
                                     const TileSize& next, uint32_t firstInputChannels,
                                     uint32_t nextInputChannels, const RBHistoryType& history) {
  const TileSeries output = {.first = first, .next = next, .secondStart = first, .step = next};
  const TileSeries input =
      RunTileCfgDerivation(context, output, firstInputChannels, nextInputChannels, history);
  TileCfg cfg = MakeTileCfg(input, output, context.output, TileWalkMode::YXBC);
  if (!IsValidTileCfg(cfg, context)) return std::nullopt;
  if (IsConvolution(context.kind)) RoundUpChannels(cfg.output);
  return cfg;
}

// Returns the input tiles of a layer without the padding that the layer puts around its input.
// Trailing padding can stay, see RemovePadding.
static TileSeries GetInputWithoutPadding(const TileCfg& layer, const NNPadding& padding) {
  TileSeries tiles = layer.input;
  const AxisTiles rows = GetAxis(tiles, &TileSize::h), columns = GetAxis(tiles, &TileSize::w);
  SetAxis(tiles, &TileSize::h, RemovePadding(rows, layer.counts.h, padding.top, padding.bottom));
  SetAxis(tiles, &TileSize::w, RemovePadding(columns, layer.counts.w, padding.left, padding.right));
  return tiles;
}

// Returns the output tiles that a layer must compute so that the next layer can read them.
// `consumer` has the tiles of the next layer.
TileSeries InitDerivationFromTileCfg(const TileCtx& context, const TileCfg& consumer) {
  TileSeries output = GetInputWithoutPadding(consumer, context.outputPadding);
  if (context.kind == Kind::WholePool) {
    // This layer reduces an image to one pixel, such as its average. The next layer combines this
    // pixel with each pixel of an image, which can be cut into tiles. All of these tiles need the
    // same pixel, so the output of this layer always has one row and one column.
    constexpr AxisTiles kOnePixel = {.firstExtent = 1};
    SetAxis(output, &TileSize::h, kOnePixel);
    SetAxis(output, &TileSize::w, kOnePixel);
  }
  return output;
}

}  // namespace quiren::zuna::V3_0
