#include "proprietary/backends/zuna/v3/TileCfg.h"

#include <algorithm>
#include <cmath>

#include "common/Arithmetic.h"

namespace quiren::zuna::V3_0 {
namespace {

using Kind = TileComputationKind;

// The tiles of a tensor along one axis, which a TileSeries has for all axes.
struct AxisTiles {
  uint32_t firstExtent = 0;  // of the first tile, which begins at 0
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
  double scale;  // of a resize: input rows or columns for each one of the output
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

// Returns the input tiles, along one axis, of a layer that reads one row or column for each one of
// its output, such as an element-wise one.
AxisTiles GetInputOfElementWise(AxisTiles output, uint32_t leadingPadding) {
  output.secondStart -= leadingPadding;
  return output;
}

// Returns which rows (or columns) of its input a convolution or a pool reads for each tile of its
// output. A tile is a part of the output that is computed at a time. Each tile but the first gets
// `history` rows from the tile before it, and doesn't read them again.
AxisTiles GetInputOfWindows(const AxisTiles& output, const AxisParameters& layer, bool isDilated,
                            uint32_t history) {
  // Returns how many rows or columns neighbouring windows cover together.
  const auto getCovered = [&](uint32_t windows) {
    if (windows == 0) return 0u;
    return isDilated ? windows + (layer.kernel - 1) * layer.dilation
                     : layer.kernel + (windows - 1) * layer.stride;
  };
  // The second tile begins with the first window of its output, but behind the rows that it gets
  // from the first tile.
  const int64_t firstWindow = int64_t{layer.stride} * output.secondStart - layer.leadingPadding;
  const int64_t secondStart = std::max<int64_t>(firstWindow + history, 0);

  // Each further tile reads what its windows cover, except for the rows that it gets.
  const uint32_t savedExtent = isDilated ? 0 : history;  // that isn't read again
  const uint32_t nextExtent =
      output.nextExtent == 0 ? 0 : getCovered(output.nextExtent) - savedExtent;
  return {.firstExtent = getCovered(output.firstExtent),
          .nextExtent = nextExtent,
          .secondStart = static_cast<uint32_t>(secondStart),
          .step = output.step * layer.stride};
}

// Returns the input tiles, along one axis, of a transposed convolution. It computes `stride` rows
// or columns for each one that it reads.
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

// Returns which rows (or columns) of its input a resize reads from memory for each tile of its
// output. How many rows a tile needs depends on where between two input rows it begins. So this
// always takes the largest number that it can need. `scale` is the number of input rows for each
// row of the output.
AxisTiles GetInputOfResize(const AxisTiles& output, double scale) {
  const auto getInputExtent = [&](uint32_t outputExtent) {
    if (outputExtent == 0) return 0u;
    // An output row is computed from up to two neighbouring input rows. The rows of a tile together
    // need up to `distance` + 3 input rows.
    constexpr uint32_t kRowsBesidesDistance = 3;
    const double distance = std::floor(scale * (outputExtent - 1));  // from the first to the last
    return SaturatingCast<uint32_t>(distance + kRowsBesidesDistance);
  };
  // A tile begins with the last row (or column) of the tile before it, if that has more than one.
  const auto getStep = [](uint32_t extent) { return extent > 1 ? extent - 1 : extent; };
  const uint32_t first = getInputExtent(output.firstExtent);
  const uint32_t next = getInputExtent(output.nextExtent);
  return {first, next, getStep(first), getStep(next)};
}

// Returns which rows (or columns) of its input a resize needs for each tile of its output, if
// another layer has left this input on the chip. These are just the rows between which the resize
// interpolates. `layer.scale` is the number of input rows for each row of the output.
AxisTiles GetExactInputOfResize(const AxisTiles& output, const AxisParameters& layer) {
  // Returns how many input rows the resize needs for `outputExtent` rows that begin at
  // `outputStart`.
  const auto getInputExtent = [&](uint32_t outputExtent, uint32_t outputStart) {
    if (outputExtent == 0) return 0u;
    // Find the input row before the first output row, and the one behind the last output row.
    const double lastOutputRow = outputExtent - 1.0 + outputStart;
    const double firstRow = std::floor(layer.scale * outputStart);
    const double rowBehindLast = std::floor(layer.scale * lastOutputRow) + 1;
    const double lastRow = std::min(layer.inputExtent - 1.0, rowBehindLast);

    // Take at least two rows, if the input has them.
    const auto extent = SaturatingCast<uint32_t>(lastRow - firstRow + 1);
    return std::min(std::max(extent, 2u), layer.inputExtent);
  };
  return {.firstExtent = getInputExtent(output.firstExtent, 0),
          .nextExtent = getInputExtent(output.nextExtent, output.secondStart),
          .secondStart = SaturatingCast<uint32_t>(layer.scale * output.secondStart),
          .step = SaturatingCast<uint32_t>(layer.scale * output.step)};
}

// Returns which rows (or columns) of its input the layer reads for the tiles of `output`. `axis`
// selects the height or the width. `history` is how many of them a tile gets from the tile before
// it instead of reading them.
AxisTiles GetInputAlongAxis(const TileCtx& context, const TileSeries& output,
                            uint32_t TileSize::* axis, uint32_t history) {
  const AxisTiles outputTiles = GetAxis(output, axis);
  const AxisParameters layer = GetParameters(context, axis);
  switch (context.kind) {
    case Kind::ElementWise:
    case Kind::ElementWiseOfTwo:
    case Kind::FullyConnected:
      return GetInputOfElementWise(outputTiles, layer.leadingPadding);
    case Kind::Conv:
    case Kind::Depthwise:
    case Kind::DilatedConv:
    case Kind::DilatedDepthwise:
    case Kind::Conv3D:
    case Kind::DilatedConv3D:
    case Kind::GlobalPool:
    case Kind::WholePool:
    case Kind::Pool:
      return GetInputOfWindows(outputTiles, layer, IsDilated(context.kind), history);
    case Kind::TransposedConv:
      return GetInputOfTransposedConvolution(outputTiles, layer);
    case Kind::Resize:
      return context.readsExactly ? GetExactInputOfResize(outputTiles, layer)
                                  : GetInputOfResize(outputTiles, layer.scale);
    case Kind::Transpose:
    case Kind::Unset:
      break;
  }
  return {};
}

// Returns whether a dilated convolution can be cut into these input tiles: no tile may be smaller
// than the dilation times the kernel (`leastExtent`), and what the first tile has beyond this size
// must be a multiple of the dilation. If the height isn't cut, any width is possible.
bool IsValidDilation(const TileCtx& context, const TileSeries& input) {
  for (const auto axis : {&TileSize::h, &TileSize::w}) {
    const AxisTiles tiles = GetAxis(input, axis);
    if (tiles.nextExtent == 0) return true;

    const AxisParameters layer = GetParameters(context, axis);
    const uint32_t leastExtent = layer.dilation * layer.kernel;
    if (tiles.firstExtent < leastExtent || tiles.nextExtent < leastExtent) return false;
    if ((tiles.firstExtent - leastExtent) % layer.dilation != 0) return false;
  }
  return true;
}

// Returns whether the channels of each input tile fill whole units of 16 bytes, as the transposer
// needs them. Only the last tile may have fewer channels.
bool IsValidTranspose(const TileCtx& context, const TileSeries& input, const TileSeries& output) {
  constexpr uint32_t kUnitBytes = 16;
  const auto fillsUnits = [&](uint32_t channels) {
    return context.elementSize * channels % kUnitBytes == 0;
  };
  const bool isSingleTile = input.next.c == 0;
  if (isSingleTile) return true;
  const bool hasTwoTiles = context.output.c == output.first.c + output.next.c;
  return fillsUnits(input.first.c) && (hasTwoTiles || fillsUnits(input.next.c));
}

// Returns whether a transposed convolution computes exactly the tiles of `output` from those of
// `input`. For each row that it reads, it computes `stride` rows. So it doesn't, for example, if an
// output tile begins or ends between two multiples of the stride. The output's channels can't be
// cut into tiles at all.
bool IsValidTransposedConvolution(const TileCtx& context, const TileSeries& input,
                                  const TileSeries& output) {
  for (const auto axis : {&TileSize::h, &TileSize::w}) {
    const AxisTiles in = GetAxis(input, axis), out = GetAxis(output, axis);
    const AxisParameters layer = GetParameters(context, axis);
    const auto getOutputExtent = [&](uint32_t inputExtent) {
      return inputExtent < layer.kernel ? 0 : layer.stride * (inputExtent - layer.kernel + 1);
    };
    if (out.firstExtent != getOutputExtent(in.firstExtent)) return false;

    // Compare the position and the size of the further tiles, if there are any.
    const bool isSingleTile = out.nextExtent == 0;
    const bool fitFurtherTiles =
        out.secondStart == layer.stride * (in.secondStart + layer.leadingPadding) &&
        out.step == layer.stride * in.step && out.nextExtent == getOutputExtent(in.nextExtent);
    if (!isSingleTile && !fitFurtherTiles) return false;
  }
  return output.next.c == 0;
}

// Returns whether a resize can compute the tiles of `output` from those of `input`. The first input
// tile must either have all rows (or columns), or yield exactly the first output tile. The distance
// between further tiles must be a whole number of input rows and columns. `layer.scale` is the
// number of input rows for each row of the output.
bool IsValidResize(const TileCtx& context, const TileSeries& input, const TileSeries& output) {
  for (const auto axis : {&TileSize::h, &TileSize::w}) {
    const AxisParameters layer = GetParameters(context, axis);
    const uint32_t firstInput = input.first.*axis;
    const bool hasWholeInput = firstInput == layer.inputExtent;
    // The output rows that lie before the last input row of the tile, `scale` input rows apart.
    const double outputRows = std::ceil((firstInput - 1.0) / layer.scale);
    const bool yieldsFirstOutput = outputRows == output.first.*axis;
    if (!hasWholeInput && !yieldsFirstOutput) return false;
    if (layer.scale * (output.step.*axis) != input.step.*axis) return false;
  }
  return true;
}

}  // namespace

bool TileCfg::IsComplete() const {
  const auto isNonZero = [](const TileSize& size) { return size.w && size.h && size.c; };
  return isNonZero(input.first) && isNonZero(output.first) && mode != TileWalkMode::Unset &&
         isNonZero(counts) && std::max({counts.w, counts.h, counts.c}) <= UINT16_MAX;
}

// Returns which parts of its input a layer reads to compute the tiles `output`. Their height and
// width follow from the tiles of the output. Their channels are given: `firstChannels` for the
// first tile and `nextChannels` for each further one. Only a transpose exchanges columns and
// channels, so there they follow from the width of the output. `history` is how many rows and
// columns a tile gets from the tile before it instead of reading them.
TileSeries RunTileCfgDerivation(const TileCtx& context, const TileSeries& output,
                                uint32_t firstChannels, uint32_t nextChannels,
                                const RBHistoryType& history) {
  TileSeries input;
  if (context.kind == Kind::Transpose) {  // exchanges columns and channels
    const AxisTiles rows = GetAxis(output, &TileSize::h), columns = GetAxis(output, &TileSize::w),
                    channels = GetAxis(output, &TileSize::c);
    SetAxis(input, &TileSize::h, GetInputOfElementWise(rows, context.padding.top));
    SetAxis(input, &TileSize::w, GetInputOfElementWise(channels, context.padding.left));
    SetAxis(input, &TileSize::c, columns);
    return input;
  }

  SetAxis(input, &TileSize::h, GetInputAlongAxis(context, output, &TileSize::h, history.h));
  SetAxis(input, &TileSize::w, GetInputAlongAxis(context, output, &TileSize::w, history.w));
  // The input tiles of a convolution have no step along the channels.
  const uint32_t step = IsConvolution(context.kind) ? 0 : output.step.c;
  SetAxis(input, &TileSize::c, {firstChannels, nextChannels, firstChannels, step});
  return input;
}

bool IsValidDerivation(const TileCtx& context, const TileSeries& input, const TileSeries& output) {
  if (IsDilated(context.kind)) return IsValidDilation(context, input);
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
    const AxisTiles tiles = GetAxis(output, axis);
    const uint32_t behindFirst = whole.*axis - tiles.secondStart;  // for the second tile and on
    if (tiles.nextExtent == 0) {
      cfg.counts.*axis = 1;
    } else if (behindFirst <= tiles.nextExtent) {
      cfg.counts.*axis = 2;
    } else {
      // Each tile from the third one on adds `step` rows, columns or channels.
      cfg.counts.*axis = DivOrZero(behindFirst - tiles.nextExtent - 1, tiles.step) + 3;
    }
  }
  return cfg;
}

// Returns whether the input tiles at the edges are larger than the padding there, so that they also
// have pixels of the input. Checks the first tile along each axis and, if there are only one or
// two, also the last one.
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

// Cuts a layer into tiles, which are parts of its output that are computed one after the other.
// `first` is the size of the first tile, and `next` that of all others. Computes which part of its
// input the layer reads for each of them, and counts them. Returns std::nullopt if the layer can't
// be computed in such tiles. The search for tiles calls this for the sizes that it tries.
std::optional<TileCfg> DeriveTileCfg(const TileCtx& context, const TileSize& first,
                                     const TileSize& next, uint32_t firstChannels,
                                     uint32_t nextChannels, const RBHistoryType& history) {
  const TileSeries output = {.first = first, .next = next, .secondStart = first, .step = next};
  const TileSeries input =
      RunTileCfgDerivation(context, output, firstChannels, nextChannels, history);
  TileCfg cfg = MakeTileCfg(input, output, context.output, TileWalkMode::YXBC);

  // Refuse tiles that the engine can't compute, those that are larger than the output, and those
  // that see nothing but padding.
  const bool isLargerThanOutput = first.h > context.output.h || first.w > context.output.w;
  if (!IsValidDerivation(context, input, output) || !cfg.IsComplete() || isLargerThanOutput ||
      !CoversPadding(cfg, context)) {
    return std::nullopt;
  }

  // Convolutions compute groups of 16 channels, even if the layer has fewer left.
  constexpr uint32_t kChannelGroup = 16;
  if (IsConvolution(context.kind)) {
    cfg.output.next.c = AlignTo(cfg.output.next.c, kChannelGroup);
  }
  return cfg;
}

// Two layers are computed together, tile by tile. Returns which tiles the first one must compute
// for the second one, its consumer. These are the consumer's input tiles without the padding around
// the image. Only if there are more than two tiles along an axis, the trailing padding stays: all
// tiles but the first have the same size, and the last one may reach beyond the end of the tensor.
TileSeries InitDerivationFromTileCfg(const TileCtx& context, const TileCfg& consumer) {
  TileSeries output = consumer.input;
  const auto removePadding = [&](uint32_t TileSize::* axis, uint32_t leading, uint32_t trailing) {
    AxisTiles tiles = GetAxis(output, axis);
    tiles.firstExtent -= leading;
    const uint32_t count = consumer.counts.*axis;
    if (count == 1) {
      tiles.firstExtent -= trailing;
      tiles.secondStart = 0;  // there is no second tile
    } else if (count == 2) {
      tiles.nextExtent -= trailing;
      tiles.step = 0;  // there is no third tile
    }
    // This pool computes a single pixel, which the consumer applies to its whole image.
    if (context.kind == Kind::WholePool) tiles = {.firstExtent = 1};
    SetAxis(output, axis, tiles);
  };
  const NNPadding& padding = context.outputPadding;
  removePadding(&TileSize::h, padding.top, padding.bottom);
  removePadding(&TileSize::w, padding.left, padding.right);
  return output;
}

}  // namespace quiren::zuna::V3_0
